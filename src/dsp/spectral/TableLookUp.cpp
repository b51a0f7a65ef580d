/*
 * Waveshaping through tables that the owner fills and finalises before use. Both classes turn a
 * sample into a table position with the same scale, split it into a whole cell and a fraction, and
 * interpolate; out-of-range samples are held at the ends. Guard entries behind the table, and for
 * the cubic also before it, let the lookups read neighbours without testing for the edges, so they
 * must be renewed after each change of the entries.
 */
#include "dsp/spectral/TableLookUp.h"
#include "dsp/CubicInterpolation.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

namespace {
constexpr long kChunk = 256;

// Interpolates between the second and the third of four entries
inline float Curve(const float* t, float f) { return Hermite(t[0], t[1], t[2], t[3], f); }

// Maps -1 to 1 onto 0 to size - 1: with 5 entries the scale is 2, so -1, 0 and 1 land on 0, 2 and
// 4.
inline float Position(float x, float fScale)
{
    const float p = x * fScale + fScale;
    return p > 0.0f ? (p < 2.0f * fScale ? p : 2.0f * fScale) : 0.0f; // also for NaN
}
}

CLinearTableLookUp::CLinearTableLookUp(CProcData& procData, int iSize)
    : CGen(procData), m_iTableSize(std::max(iSize, 1)), m_fIndexScale(float(0.5 * (m_iTableSize - 1))),
      m_vTable(size_t(m_iTableSize) + 1)
{}

void CLinearTableLookUp::ProcessBuffers(int iFrames, float* pIn, float* pOut)
{
    Vec::TableLookup(pIn, m_fIndexScale, m_fIndexScale, m_vTable.data(), m_iTableSize, pOut,
                     Vec::TLen(std::max(iFrames, 0)));
}

void CLinearTableLookUp::ProcessSample(float& f) const
{
    const float p = Position(f, m_fIndexScale);
    const int i = int(p);
    // At the highest position i is the last entry and i + 1 the guard.
    f = m_vTable[i] + (p - float(i)) * (m_vTable[size_t(i) + 1] - m_vTable[i]);
}

CHermiteTableLookUp::CHermiteTableLookUp(CProcData& procData, int iSize, int iTables)
    : CGen(procData), m_iNumTables(std::max(iTables, 1)), m_iTableSize(std::max(iSize, 1)),
      m_fIndexScale(float(0.5 * (m_iTableSize - 1))), m_vTables(size_t(m_iNumTables) * (size_t(m_iTableSize) + 3))
{}

void CHermiteTableLookUp::FinalizeTable()
{
    for (int t = 0; t < m_iNumTables; ++t) {
        float* const p = Cells(t);
        // Entry e sits in cell e + 1, so four cells from j on surround the stretch between entries
        // j and j + 1. At the last position j + 3 reaches the second guard behind.
        p[0] = p[1];
        p[m_iTableSize + 1] = p[m_iTableSize + 2] = p[m_iTableSize];
    }
}

void CHermiteTableLookUp::Process()
{
    const int iFrames = int(m_pProcData.m_lFrames);
    // One bad sample: the whole block takes the middle of the table rather than jump to its end
    if (std::isnan(Vec::Sum(m_pInput, Vec::TLen(iFrames))) &&
        std::any_of(m_pInput, m_pInput + iFrames, [](float f) { return std::isnan(f); })) {
        float aMiddle[kChunk] = {};
        for (int i = 0, n; i < iFrames; i += n) {
            n = std::min(iFrames - i, int(kChunk));
            ProcessBuffers(n, aMiddle, m_pOutput + i);
        }
        return;
    }
    if (m_iNumTables < 2 || !m_pModulation)
        return ProcessBuffers(iFrames, m_pInput, m_pOutput);

    const float fLast = float(m_iNumTables - 1);
    for (int i = 0; i < iFrames; ++i) {
        // With 3 tables a modulation of 0.75 gives 1.5: tables 1 and 2, half each.
        const float p = Position(m_pInput[i], m_fIndexScale), m = m_pModulation[i] * fLast;
        const float fTable = m > 0.0f ? (m < fLast ? m : fLast) : 0.0f;
        const int iTable = int(fTable), iCell = int(p);
        const float f = p - float(iCell), g = fTable - float(iTable);
        const float y0 = Curve(Cells(iTable) + iCell, f),
                    y1 = Curve(Cells(std::min(iTable + 1, m_iNumTables - 1)) + iCell, f);
        m_pOutput[i] = (1.0f - g) * y0 + g * y1;
    }
}

void CHermiteTableLookUp::ProcessBuffers(int iFrames, float* pIn, float* pOut)
{
    const float* const pTable = m_vTables.data();
    const float fScale = m_fIndexScale;
    float aOut[kChunk]; // a local array cannot overlap the table: the loop runs in lanes
    for (int i = 0, n; i < iFrames; i += n) {
        n = std::min(iFrames - i, int(kChunk));
        for (int k = 0; k < n; ++k) {
            const float p = Position(pIn[i + k], fScale);
            const int j = int(p);
            aOut[k] = Curve(pTable + j, p - float(j));
        }
        // Written after the chunk's input has been read, so pOut may equal pIn.
        std::copy_n(aOut, n, pOut + i);
    }
}

void CHermiteTableLookUp::ProcessSample(float& f) const
{
    const float p = Position(f, m_fIndexScale);
    const int i = int(p);
    f = Curve(m_vTables.data() + i, p - float(i));
}
}
