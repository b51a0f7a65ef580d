/*
 * Runs a second-order recursion for each frequency over a faded-in slice of the input and turns
 * its last two states into a power when the slice ends. A lone resonator does this in its own
 * Process, whereas the bank weights the input once and steps its resonators as vector lanes,
 * sixteen at a time. The bank reads slice length, window, countdown and ramp from resonator 0 and
 * writes the progress back to all, so they must stay in step.
 */
#include "dsp/spectral/Goertzel.h"
#include "platform/Convert.h"
#include "platform/Lanes.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

namespace {
// Fades the input in, from the start of a slice on
void Weight(const float* pIn, float* pOut, long lFrames, long lWindow, long& lRamp)
{
    // With a window of 4, the first frames are scaled by 0.25, 0.5, 0.75 and 1. lRamp counts on
    // across calls, so a fade may span several blocks.
    const float fScale = 1.0f / float(lWindow);
    long i = 0;
    for (; i < lFrames && lRamp < lWindow; ++i)
        pOut[i] = fScale * (pIn[i] * float(++lRamp));
    std::copy(pIn + i, pIn + lFrames, pOut + i);
}

// Side by side, so that the processor has something to do while it waits for each recursion's last value
template <class TLane, int K>
void Resonate(const float* pIn, long lFrames, const TLane* pCoef, TLane* pState1, TLane* pState2)
{
    TLane aCoef[K], a1[K], a2[K];
    for (int k = 0; k < K; ++k) {
        aCoef[k] = pCoef[k];
        a1[k] = pState1[k];
        a2[k] = pState2[k];
    }
    for (long i = 0; i < lFrames; ++i)
        for (int k = 0; k < K; ++k) {
            const TLane y = aCoef[k] * a1[k] + pIn[i] - a2[k];
            // Has to come before a1 takes y, or both states would hold the new value.
            a2[k] = a1[k];
            a1[k] = y;
        }
    for (int k = 0; k < K; ++k) {
        pState1[k] = a1[k];
        pState2[k] = a2[k];
    }
}

// Squared magnitude at the resonator's frequency, not divided by the slice length. Three frames of
// 1 with a coefficient of 2 leave the states 6 and 3, hence 36 + 9 - 36 = 9.
float Power(float fCoef, float f1, float f2) { return f1 * f1 + f2 * f2 - fCoef * f2 * f1; }

constexpr long kPiece = 512; // frames weighted at a time
}

CGoertzel::CResonator::CResonator(CProcData& procData, float fFreq, float fTimeSliceMs, float fWindowMs,
                                  long lHistoryLen)
    : m_pProcData(&procData), m_Results(size_t(std::max(lHistoryLen, 1L)))
{
    SetFreq(fFreq);
    SetTimeSlice(fTimeSliceMs);
    SetWindowTime(fWindowMs);
    // Has to follow SetTimeSlice, as it loads the countdown from the slice length.
    Reset();
}

void CGoertzel::CResonator::SetFreq(float fFreq)
{
    m_fCoef = 2.0f * std::cos(fFreq * 6.2831855f * m_pProcData->m_fInvFs);
}

// A length set within a slice counts only from the next slice or after Reset, because the running
// countdown is left alone.
void CGoertzel::CResonator::SetTimeSlice(float fMilliseconds)
{
    m_lTimeSlice = std::max(ToInt32(std::round(std::max(fMilliseconds, 10.0f) * 0.001f * m_pProcData->m_fFs)), 1);
}

void CGoertzel::CResonator::SetWindowTime(float fMilliseconds)
{
    // The added 1 turns a time of 0 into a window of one frame, whose only factor is 1: no fade.
    m_lWindow = std::max(ToInt32(std::floor(fMilliseconds * 0.001f * m_pProcData->m_fFs) + 1.0f), 1);
}

void CGoertzel::CResonator::Reset()
{
    m_Results.Clear();
    m_lCountdown = m_lTimeSlice;
    m_fState1 = m_fState2 = 0.0f;
    m_lRamp = 0;
}

bool CGoertzel::CResonator::Process(float* pInput, long lResultIndex)
{
    float aWeighted[kPiece];
    const float fCoef = m_fCoef;
    for (long lLeft = std::min(m_lCountdown, long(m_pProcData->m_lFrames)); lLeft > 0;) {
        const long n = std::min(lLeft, kPiece);
        Weight(pInput, aWeighted, n, m_lWindow, m_lRamp);
        Resonate<float, 1>(aWeighted, n, &fCoef, &m_fState1, &m_fState2);
        pInput += n;
        lLeft -= n;
        m_lCountdown -= n;
    }
    if (m_lCountdown > 0)
        return false;
    // An index outside the history drops the power, but the next slice starts all the same.
    if (lResultIndex >= 0 && lResultIndex < long(m_Results.size()))
        m_Results[lResultIndex] = Power(fCoef, m_fState1, m_fState2);
    m_lCountdown = m_lTimeSlice;
    m_fState1 = m_fState2 = 0.0f;
    m_lRamp = 0;
    return true;
}

CGoertzel::CGoertzel(CProcData& procData, long lResonators, long lTimeSliceMs, long lWindowMs, long lOutputs)
    : CGen(procData), m_lNumResonators(std::clamp(lResonators, 0L, kMaxResonators)),
      m_lNumOutputs(std::clamp(lOutputs, 1L, kMaxResonators)), m_Outputs(size_t(m_lNumResonators * m_lNumOutputs)),
      m_Weighted(size_t(procData.m_lMaxFrames))
{
    for (long i = 0; i < m_lNumResonators; ++i)
        m_apResonators[i] =
            std::make_unique<CResonator>(procData, 0.0f, float(lTimeSliceMs), float(lWindowMs), m_lNumOutputs);
}

void CGoertzel::SetInput(long lIndex, float* pBuffer)
{
    if (lIndex == 0)
        m_pInput = In(pBuffer);
}

// All resonators of a bank are at the same place of their slices, so they run as lanes
void CGoertzel::Process()
{
    if (!m_lNumResonators)
        return;
    if (m_bReset.Exchange(false)) {
        for (long i = 0; i < m_lNumResonators; ++i)
            m_apResonators[i]->Reset();
        m_Outputs.Clear();
    }
    CResonator& first = *m_apResonators[0];
    // At most one slice ends in a block: with a slice of 480 frames and blocks of 128, the fourth
    // block uses 96 frames and skips 32.
    const long lFrames = std::min(first.m_lCountdown, long(m_pProcData.m_lFrames));
    if (lFrames < 1)
        return;
    const bool bEnd = lFrames == first.m_lCountdown;
    const long lNext = bEnd ? long(first.m_lTimeSlice) : first.m_lCountdown - lFrames;
    long lRamp = first.m_lRamp;
    Weight(m_pInput, m_Weighted.data(), lFrames, first.m_lWindow, lRamp);

    constexpr int K = 4;
    constexpr long kTogether = 4 * K;
    for (long r = 0; r < m_lNumResonators; r += kTogether) {
        const long n = std::min(kTogether, m_lNumResonators - r);
        // Lanes from n on stay at zero and are not written back: with 20 resonators, the second
        // round fills 4 of 16.
        alignas(TFloat4) float aCoef[kTogether] = {}, a1[kTogether] = {}, a2[kTogether] = {};
        for (long k = 0; k < n; ++k) {
            const CResonator& resonator = *m_apResonators[r + k];
            aCoef[k] = resonator.m_fCoef;
            a1[k] = resonator.m_fState1;
            a2[k] = resonator.m_fState2;
        }
        TFloat4 avCoef[K], av1[K], av2[K];
        for (int k = 0; k < K; ++k) {
            avCoef[k] = Load4(aCoef + 4 * k);
            av1[k] = Load4(a1 + 4 * k);
            av2[k] = Load4(a2 + 4 * k);
        }
        Resonate<TFloat4, K>(m_Weighted.data(), lFrames, avCoef, av1, av2);
        for (int k = 0; k < K; ++k) {
            Store4(a1 + 4 * k, av1[k]);
            Store4(a2 + 4 * k, av2[k]);
        }
        for (long k = 0; k < n; ++k) {
            CResonator& resonator = *m_apResonators[r + k];
            resonator.m_fState1 = bEnd ? 0.0f : a1[k];
            resonator.m_fState2 = bEnd ? 0.0f : a2[k];
            resonator.m_lRamp = bEnd ? 0 : lRamp;
            resonator.m_lCountdown = lNext;
            if (bEnd)
                m_Outputs[r + k] = resonator.m_Results[0] = Power(aCoef[k], a1[k], a2[k]);
        }
    }
}

void CGoertzel::SetFreq(int iResonator, float fFreq)
{
    if (iResonator >= 0 && iResonator < m_lNumResonators)
        m_apResonators[iResonator]->SetFreq(fFreq);
}

void CGoertzel::SetFrequencyRange(float fLow, float fHigh)
{
    const int iLast = int(m_lNumResonators) - 1;
    // From 100 to 800 with four resonators the ratio is 2: 100, 200, 400, 800. The last one is set
    // to fHigh directly, free of accumulated rounding, and a lone resonator gets fHigh too. Both
    // limits must be above 0.
    const float fRatio = iLast > 0 ? std::pow(fHigh / fLow, 1.0f / float(iLast)) : 1.0f;
    for (int i = 0; i < iLast; ++i, fLow *= fRatio)
        SetFreq(i, fLow);
    SetFreq(iLast, fHigh);
}

// The factor is the twelfth root of 2, so resonator 12 lies an octave above resonator 0.
void CGoertzel::SetAllFreqsToSemitonesStartingAt(float fFreq)
{
    for (int i = 0; i < m_lNumResonators; ++i)
        SetFreq(i, fFreq * std::pow(1.0594631f, float(i)));
}

void CGoertzel::SetTimeSlice(float fMilliseconds)
{
    for (long i = 0; i < m_lNumResonators; ++i)
        m_apResonators[i]->SetTimeSlice(fMilliseconds);
    // Comes last, so that the countdowns all reload from the new length together.
    Reset();
}

void CGoertzel::SetWindowTime(float fMilliseconds)
{
    for (long i = 0; i < m_lNumResonators; ++i)
        m_apResonators[i]->SetWindowTime(fMilliseconds);
    Reset();
}
}
