/*
 * Packs tables so that any four neighbouring entries can be loaded at once, and runs a tube power
 * amplifier's sample loop on tables packed this way. AddSubTable lays out the entries, and Read4
 * and TPlace find them again with the same index arithmetic, so the three must change together.
 * The kernel takes its settings and running voltages from a record, processes all frames and
 * stores the voltages there for the next call.
 */
#include "effects/analog/tube/PackedTubeTables.h"
#include <algorithm>

inline namespace vxdsp {

void CTubePowerAmp_ASMTable::AddSubTable(float const* pData, unsigned long ulCount, unsigned long ulMinPoints)
{
    if (!ulCount)
        return;
    m_vRows.emplace_back(pData, pData + ulCount);
    // Rounded up to whole groups of four: 513 entries become 516. Earlier rows grow along with the
    // new one, and everything is packed again.
    m_iPoints = std::max(m_iPoints, int((std::max(ulCount, ulMinPoints) + 3) / 4 * 4));
    for (std::vector<float>& vRow : m_vRows)
        vRow.resize(size_t(m_iPoints), vRow.back());

    const size_t uTables = m_vRows.size(), uPoints = size_t(m_iPoints);
    m_Packed.Allocate(4 * uPoints * uTables);
    // Plane p holds each table shifted by p entries. Index 6 leads to plane 2 and group 1, whose
    // places 4 to 7 hold the entries 6 to 9.
    for (size_t uPlane = 0; uPlane < 4; ++uPlane)
        for (size_t i = 0; i < uPoints; ++i)
            for (size_t t = 0; t < uTables; ++t)
                m_Packed[uPlane * uPoints * uTables + i / 4 * 4 * uTables + 4 * t + i % 4] =
                    m_vRows[t][std::min(i + uPlane, uPoints - 1)];
}

void CTubePowerAmp_ASMTable::Read4(int iGroupOffset, unsigned long ulIndex, float* pOut) const
{
    const size_t uTables = m_vRows.size();
    const size_t uAt = ulIndex % 4 * size_t(m_iPoints) * uTables + ulIndex / 4 * 4 * uTables + size_t(iGroupOffset);
    std::copy_n(m_Packed.data() + uAt, 4, pOut);
}

namespace {
// A place between two entries of one of the kernel's tables
struct TPlace
{
    TPlace(const float* pTables, ETubeTable eTable, float fIndex, float fLast)
    {
        // NaN fails the comparison and becomes 0, so the conversion to int always gets a number
        // within the table.
        const float p = fIndex > 0.0f ? std::min(fIndex, fLast) : 0.0f;
        const int i = int(p);
        m_p = pTables + i % 4 * 512 * kNumTubeTables + i / 4 * 4 * kNumTubeTables + 4 * eTable;
        f = p - float(i);
    }
    float Linear() const { return m_p[0] + f * (m_p[1] - m_p[0]); }
    float Cubic() const
    {
        // Runs from m_p[1] at f = 0 to m_p[2] at f = 1. The slope at either end is half the
        // difference of that entry's neighbours.
        const float c1 = 0.5f * (m_p[2] - m_p[0]), c3 = 1.5f * (m_p[1] - m_p[2]) + 0.5f * (m_p[3] - m_p[0]);
        return ((c3 * f + (m_p[0] - m_p[1] + c1 - c3)) * f + c1) * f + m_p[1];
    }

    const float* m_p;
    float f;
};
}

void ZUDOrarivo_CTubePowerAmp_V2_NEON(TTubePowerAmpKernel* pKernel)
{
    // Stores through m_pOut cannot change a local copy, so its values may stay in registers.
    TTubePowerAmpKernel k = *pKernel;
    for (int64_t i = 0; i < k.m_lFrames; ++i) {
        float aSplit[2], aPlate[2];
        for (int s = 0; s < 2; ++s) {
            const float u = (s ? -k.m_pIn[i] : k.m_pIn[i]) + k.m_fTiny - k.m_aSplitter[s];
            aSplit[s] = TPlace(k.m_pTables, kSplitterCurve,
                               (u * k.m_fSplitterScale + k.m_fSplitterOffset) * k.m_fSplitterHalf + k.m_fSplitterHalf,
                               2.0f * k.m_fSplitterHalf)
                            .Cubic();
            const float fGrid =
                TPlace(k.m_pTables, kSplitterGrid, k.m_fSplitterGridScale * (u + 2.0f), k.m_fSplitterGridLast).Linear();
            k.m_aSplitter[s] += u * k.m_fSplitterLeak + fGrid * k.m_fSplitterStep;
        }
        k.m_aSplit[0] = k.m_fDrive * (aSplit[0] - aSplit[1]);
        k.m_aSplit[1] = -k.m_aSplit[0];
        const float fBias =
            TPlace(k.m_pTables, kBiasCurve, k.m_aSplit[0] * k.m_fBiasHalf + k.m_fBiasHalf, 2.0f * k.m_fBiasHalf)
                .Cubic();
        // Comes before the power stage, whose grids are moved by this frame's bias.
        k.m_aBias[0] = k.m_aBias[1] = k.m_fKept * k.m_aBias[0] + k.m_fTiny + k.m_fSmoothing * fBias;
        for (int s = 0; s < 2; ++s) {
            const float u = k.m_aSplit[s] - k.m_aPower[s];
            const float g = u - (k.m_aBiasPoint[s] + k.m_aBiasShift[s] * k.m_aBias[0]);
            const float fGrid = TPlace(k.m_pTables, s ? kPullGrid : kPushGrid,
                                       g * k.m_aGridScale[s] + k.m_aGridScale[s], k.m_aGridLast[s])
                                    .Linear();
            aPlate[s] = TPlace(k.m_pTables, s ? kPullPlate : kPushPlate, u * k.m_aPlateScale[s] + k.m_aPlateScale[s],
                               k.m_aPlateLast[s])
                            .Linear();
            // Charged last: grid and plate above both saw the voltage that the frame before had
            // left.
            k.m_aPower[s] += u * k.m_aGridLeak[s] + k.m_fTiny + fGrid * k.m_aGridStep[s];
        }
        k.m_pOut[i] = k.m_fOutputGain * (aPlate[0] - aPlate[1]) - k.m_fRest;
    }
    *pKernel = k;
}
}
