#pragma once
#include "platform/AlignedBuffer.h"
#include <cstddef>
#include <cstdint>
#include <vector>

inline namespace vxdsp {

// Several tables side by side, so that any four neighbouring entries of any of them are one aligned load of 16 bytes:
// entries i to i + 3 of table t begin at (i mod 4) planes + (i / 4) groups + 4 t.
class CTubePowerAmp_ASMTable
{
public:
    // All tables get as many entries as the longest one, and at least ulMinPoints; the last entry is repeated
    void AddSubTable(float const* pData, unsigned long ulCount, unsigned long ulMinPoints);
    void Read4(int iGroupOffset, unsigned long ulIndex, float* pOut) const; // the offset is 4 t

    const float* Ptr() const { return m_Packed.data(); }
    int NumPoints() const { return m_iPoints; }
    int NumTables() const { return int(m_vRows.size()); }

private:
    std::vector<std::vector<float>> m_vRows;
    CAlignedBuffer<float> m_Packed;
    int m_iPoints = 0;
};

enum ETubeTable : int {
    kSplitterGrid, kPushGrid, kPullGrid, kPushPlate, kPullPlate, // straight lines
    kSplitterCurve, kBiasCurve, kBiasCurve2,                     // cubic, with guard entries
    kNumTubeTables
};

// The inner loop of the tube power amplifier with both stages at eV2, for code outside the library. The record's layout
// is fixed. "Push" comes before "pull" everywhere.
struct TTubePowerAmpKernel
{
    float m_aGridStep[2];         // volts by which one ampere charges a capacitor in one frame
    float m_fOutputGain, m_fTiny; // 1.169, 1e-10
    float m_aGridScale[2], m_aPlateScale[2], m_aGridLast[2], m_aPlateLast[2]; // half the entries; the last index
    float m_aGridLeak[2]; // volts by which one volt charges it through the resistor in one frame
    float m_fSplitterScale, m_fSplitterOffset, m_fDrive, m_fMinusDrive;
    float m_fSplitterHalf, m_fBiasHalf; // half the entries of these curves
    float m_aBiasShift[2];              // how far the smoothed bias moves the grids
    float m_fSplitterLeak, m_fSplitterStep;
    float m_aBiasPoint[2];
    float m_fSplitterGridScale, m_fSplitterGridLast;
    float m_fSmoothing, m_fKept; // share of the new bias, and of the old one
    float m_fRest, m_fHalf;      // the output without a signal; 0.5
    // In and out
    float m_aPower[2], m_aSplitter[2], m_aBias[2], m_aSplit[2];
    const float* m_pIn;
    float* m_pOut;          // may be the input
    const float* m_pTables; // eight packed tables of 512 entries, in the order of ETubeTable
    int64_t m_lFrames;
};
static_assert(offsetof(TTubePowerAmpKernel, m_aPower) == 128 && offsetof(TTubePowerAmpKernel, m_pIn) == 160);

extern "C" void ZUDOrarivo_CTubePowerAmp_V2_NEON(TTubePowerAmpKernel* pKernel);
}
