/*
 * Fills a block of samples with straight lines between successive control values and, if asked,
 * between their reciprocals. Process draws one line per control block and carries its end over in
 * m_fLast, so that neighbouring blocks join without a step. The mode decides whether a line's
 * first sample lies at its start or one step in.
 */
#include "dsp/spectral/RateConverter.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

namespace {
constexpr float kLargest = 1e10f; // for 1 / 0

float Reciprocal(float f)
{
    // Dividing by 0 gives infinity and NaN stays NaN; both become kLargest, so the lines of
    // reciprocals keep finite ends.
    const float r = 1.0f / f;
    return std::isfinite(r) ? r : kLargest;
}

// The line from one value to the next: sample lFirst of lLength comes first
void Line(float fFrom, float fTo, long lLength, long lFirst, float* pOut, long lFrames)
{
    const float fStep = (fTo - fFrom) / float(lLength);
    for (long i = 0; i < lFrames; ++i)
        pOut[i] = fFrom + float(int32_t(lFirst + i)) * fStep;
}
}

void CRateConverter::SetInput(long lIndex, float* pBuffer)
{
    if (lIndex == 0)
        m_pInput = In(pBuffer);
}

void CRateConverter::SetOutput(long lIndex, float* pBuffer)
{
    if (lIndex == 0)
        m_pOutput = Out(pBuffer);
    else if (lIndex == 1)
        m_pReciprocals = pBuffer;
}

bool CRateConverter::SetMode(long lMode)
{
    if (lMode != 1 && lMode != 2)
        return false;
    // Mode 0 can't be chosen again, so m_fLastReciprocal, which only mode 0 carries on, can't go
    // stale.
    m_lMode = lMode;
    return true;
}

void CRateConverter::Reset()
{
    m_fLast = 0.0f;
    m_fLastReciprocal = kLargest;
}

void CRateConverter::Process()
{
    if (!m_lUsed)
        return;
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    for (long k = 0; k < m_pProcData.m_lNumSubBlocks; ++k) {
        const long lStart = k * lBlock, n = std::min(lBlock, lFrames - lStart);
        const float fNext = m_pInput[k];
        if (n > 0 && m_lMode == 0) {
            // From 0 to 1 in 4 frames this gives 0.25, 0.5, 0.75, 1. A short last block gets a
            // steeper line and still arrives.
            Line(m_fLast, fNext, n, 1, m_pOutput + lStart, n);
            m_pOutput[lStart + n - 1] = fNext; // exactly, without rounding errors
            if (m_pReciprocals) {
                const float fReciprocal = Reciprocal(fNext);
                Line(m_fLastReciprocal, fReciprocal, n, 1, m_pReciprocals + lStart, n);
                m_pReciprocals[lStart + n - 1] = m_fLastReciprocal = fReciprocal;
            }
        } else if (n > 0) {
            // The same 4 frames give 0, 0.25, 0.5, 0.75 here. The slope belongs to a full block,
            // even if fewer frames are written.
            Line(m_fLast, fNext, lBlock, 0, m_pOutput + lStart, n);
            if (m_pReciprocals && m_lMode == 1)
                Line(Reciprocal(m_fLast), Reciprocal(fNext), lBlock, 0, m_pReciprocals + lStart, n);
        }
        m_fLast = fNext;
    }
}
}
