/*
 * Turns control values into others by linear interpolation in tables. The shaper finds the segment
 * for an input value once and uses it for all its outputs; whichever SetBreakpoints ran last
 * decides if that segment is computed or searched. The crackler fills a random table once, in its
 * constructor, and adds what it reads there to its output buffer, so the signal it alters must
 * already be in that buffer.
 */
#include "dsp/oscillators/modulation/ModShaper.h"
#include "dsp/RandomSequence.h"
#include "platform/Convert.h"
#include "platform/Random.h"
#include <algorithm>

inline namespace vxdsp {

CModShaper::CModShaper(CProcData& procData, long lOutputs, long lBreakpoints)
    : CGen(procData), m_lOutputs(std::clamp(lOutputs, 1L, 20L)), m_lBreakpoints(std::max(lBreakpoints, 1L)),
      m_lActive(m_lBreakpoints), m_vPositions(size_t(m_lBreakpoints)), m_vInvWidths(size_t(m_lBreakpoints)),
      m_vValues(size_t(m_lBreakpoints * m_lOutputs), 1.0f)
{
    std::fill_n(m_apOutputs, 20, m_pDummyBuf);
    // Four breakpoints would lie at 0, 0.25, 0.5 and 0.75. As the values start at 1, the output is
    // 1 for any input until they are set.
    SetBreakpoints(0.0f, 1.0f / float(m_lBreakpoints), false);
}

void CModShaper::SetOutput(long lIndex, float* pBuffer)
{
    if (lIndex >= 0 && lIndex < 20)
        m_apOutputs[lIndex] = Out(pBuffer);
}

float CModShaper::SetBreakpoints(float fStart, float fStep, bool bActive)
{
    // The active count is read now, so SetNumActiveBreakpoints has to come before this call;
    // positions behind that count stay as they were.
    const long n = bActive ? m_lActive : m_lBreakpoints;
    for (long k = 0; k < n; ++k) {
        m_vPositions[k] = fStart + float(k) * fStep;
        m_vInvWidths[k] = 1.0f / fStep;
    }
    m_bEquallySpaced = true;
    return fStart + float(n) * fStep;
}

void CModShaper::SetBreakpoints(float* pPositions, bool bActive)
{
    const long n = bActive ? m_lActive : m_lBreakpoints;
    if (n < 2)
        return;
    std::copy_n(pPositions, n, m_vPositions.begin());
    // Two equal positions make a jump: the search in ProcessBuffers passes over a segment without
    // width, so its infinite factor isn't used.
    for (size_t k = 0; k + 1 < size_t(n); ++k)
        m_vInvWidths[k] = 1.0f / (m_vPositions[k + 1] - m_vPositions[k]);
    m_vInvWidths[size_t(n) - 1] = m_vInvWidths[size_t(n) - 2];
    m_bEquallySpaced = false;
}

void CModShaper::SetValue(long lOutput, long lBreakpoint, float fValue)
{
    if (lOutput >= 0 && lOutput < m_lOutputs && lBreakpoint >= 0 && lBreakpoint < m_lBreakpoints)
        m_vValues[lBreakpoint * m_lOutputs + lOutput] = fValue;
}
void CModShaper::SetValues(long lOutput, float* pValues, bool bActive)
{
    for (long k = 0; k < (bActive ? m_lActive : m_lBreakpoints); ++k)
        SetValue(lOutput, k, pValues[k]);
}

// Before the first breakpoint and from the last active one on, f stays 0 and the value of that
// breakpoint is held.
void CModShaper::ProcessBuffers(float* pInput, float** ppOutputs, long lCount)
{
    const long lLast = m_lActive - 1;
    for (long i = 0; i < lCount; ++i) {
        const float x = pInput[i];
        long j = 0;
        float f = 0.0f;
        if (x >= m_vPositions[lLast]) {
            j = lLast;
        } else if (x >= m_vPositions[0]) { // also false for NaN
            // Rounding may yield lLast for an x just below the last position; the clamp keeps j at
            // the start of a segment.
            if (m_bEquallySpaced)
                j = std::clamp(long(ToInt32((x - m_vPositions[0]) * m_vInvWidths[0])), 0L, lLast - 1);
            else
                while (j + 1 < lLast && x >= m_vPositions[size_t(j) + 1])
                    ++j;
            // With positions 0, 1 and 3, x = 2 gives j = 1 and f = 0.5.
            f = (x - m_vPositions[j]) * m_vInvWidths[j];
        }
        float const* const p = &m_vValues[j * m_lOutputs];
        float const* const pNext = j < lLast ? p + m_lOutputs : p;
        for (long o = 0; o < m_lOutputs; ++o)
            ppOutputs[o][i] = (1.0f - f) * p[o] + f * pNext[o];
    }
}

CModCrackler::CModCrackler(CProcData& procData, long lSize)
    : CGen(procData), m_pOutput(m_pDummyBuf), m_vValues(size_t(std::max(lSize, 2L)))
{
    TRandomSequence random{ PlatformRandom32() & 0x7FFFFFFF };
    // Leaves the first and last entry at 0, so the deviation fades out towards both ends of the
    // table.
    for (size_t k = 1; k + 1 < m_vValues.size(); ++k) {
        const float f = random();
        m_vValues[k] = f + random();
    }
    SetRange(0.0f, 1.0f);
}

void CModCrackler::SetRange(float fLow, float fHigh)
{
    m_fLow = fLow;
    m_fInvWidth = float(m_vValues.size()) / (fHigh - fLow);
}

void CModCrackler::Process()
{
    const float fLast = float(m_vValues.size() - 1);
    for (long i = 0; i < m_pProcData.m_lNumSubBlocks; ++i) {
        const float x = (m_pInput[i] - m_fLow) * m_fInvWidth;
        // Negated so that NaN is skipped too, before the conversion to an index; x below fLast
        // keeps j + 1 inside the table.
        if (!(x >= 0.0f) || x >= fLast)
            continue; // both ends of the table are 0
        const size_t j = size_t(x);
        const float f = x - float(j);
        m_pOutput[i] += m_fIntensity * ((1.0f - f) * m_vValues[j] + f * m_vValues[j + 1]);
    }
}
}
