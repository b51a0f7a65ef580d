/*
 * Measures a frequency from the positions of upward zero crossings, optionally after a band-pass.
 * Process follows the peak level, derives a threshold from it and stores the crossings in a ring,
 * and Frequency divides the periods between the oldest usable and the newest one by their
 * distance.
 */
#include "analysis/pitch/ZeroCrossCounter.h"
#include "framework/Smoothing.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

CZeroCrossCounter::CZeroCrossCounter(CProcData& procData)
    : CGen(procData), m_pInput(m_pNullBuf), m_Around(procData, 20.0f), m_vFiltered(size_t(procData.m_lMaxFrames)),
      m_fRelease(SmoothingWeight(5000.0f, procData.m_fFs)), m_vCrossings(kMaxCrossings)
{
    m_Around.SetType(eBQBandPass);
    m_Around.SetOutput(0, m_vFiltered.data());
}

void CZeroCrossCounter::SetFrequencyEstimate(float fHz, float fQ)
{
    m_bFilters = fHz > 0.0f;
    if (m_bFilters) {
        m_Around.SetFrequency(fHz);
        m_Around.SetQ(fQ);
    }
    // Crossings found with the old filter would distort the result, so counting starts again even
    // if only the Q changes.
    Reset();
}

void CZeroCrossCounter::Reset()
{
    m_Around.Reset();
    m_fEnvelope = 0.0f;
    m_bArmed = true;
    m_uCrossings = 0;
}

void CZeroCrossCounter::Process()
{
    const long lFrames = m_pProcData.m_lFrames;
    float const* pIn = m_pInput;
    if (m_bFilters) {
        m_Around.SetInput(0, m_pInput);
        m_Around.Process();
        pIn = m_vFiltered.data();
    }
    const float fPeak = Vec::MaxMagnitude(pIn, Vec::TLen(lFrames));
    m_fEnvelope =
        fPeak >= m_fEnvelope ? fPeak : m_fEnvelope + (fPeak - m_fEnvelope) * WeightOfShare(m_fRelease, float(lFrames));
    // Hysteresis: at an envelope of 0.5 a crossing counts above 0.05, and the next one only after
    // the sound was below -0.05, so small ripples around zero don't count. In silence the
    // threshold is 0, and the strict comparisons count nothing.
    const float fThreshold = 0.1f * m_fEnvelope;
    for (long i = 0; i < lFrames; ++i) {
        if (m_bArmed && pIn[i] > fThreshold) {
            m_vCrossings[m_uCrossings++ % kMaxCrossings] = m_pProcData.m_lPosition + i;
            m_bArmed = false;
        } else if (!m_bArmed && pIn[i] < -fThreshold) {
            m_bArmed = true;
        }
    }
}

// The first crossing is left out: there the envelope was still rising
float CZeroCrossCounter::Frequency() const
{
    if (m_uCrossings < kMinCrossings)
        return 0.0f;
    const size_t uKept = std::min(m_uCrossings, kMaxCrossings);
    // After 5 crossings these are entries 1 and 4, three periods apart, hence uKept - 2 below. 300
    // frames between them at 44100 Hz give 441 Hz.
    const long lFirst = m_vCrossings[(m_uCrossings - uKept + 1) % kMaxCrossings],
               lLast = m_vCrossings[(m_uCrossings - 1) % kMaxCrossings];
    return lLast > lFirst ? m_pProcData.m_fFs * float(uKept - 2) / float(lLast - lFirst) : 0.0f;
}
}
