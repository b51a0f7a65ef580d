#include "analysis/pitch/PitchTracker.h"
#include "analysis/pitch/FrameTransform.h"
#include "framework/Smoothing.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// Feedback of a sixth-order Bessel low pass at 2 kHz, for 44.1, 48, 88.2 and 96 kHz; the newest output first
static constexpr double kFeedback[4][6] = {
    { 3.9327039281, -6.6090468543, 6.0561299283, -3.1834024751, 0.9082488044, -0.1096912506 },
    { 4.0883700035, -7.1105300039, 6.7183877012, -3.6302509928, 1.0619358643, -0.1312043852 },
    { 4.9267631561, -10.169045622, 11.252139079, -7.0376973448, 2.3584838679, -0.3307734914 },
    { 5.01120623, -10.511187945, 11.809705055, -7.4943824606, 2.5464385113, -0.3618611711 },
};

void CPitchTracker::Setup()
{
    const float fFs = m_pProcData.m_fFs;
    m_fRelease = SmoothingWeight(50.0f, fFs);
    m_pFeedback = kFeedback[fFs < 46000.0f ? 0 : fFs < 86000.0f ? 1 : fFs < 92000.0f ? 2 : 3];
}

// The weight is meant for one step per control block but applied to every sample: songs rely on glides that much faster
void CPitchTracker::SetGlide(float fMilliseconds)
{
    m_fWeight = SmoothingWeight(fMilliseconds, m_pProcData.m_fFs * m_pProcData.m_fInvControlRate);
}

void CPitchTracker::OnReset()
{
    std::fill_n(m_adIn, 6, 0.0);
    std::fill_n(m_adOut, 6, 0.0);
    m_afBefore[0] = m_afBefore[1] = 0.0f;
    m_fFiltered = m_fOffset = m_fPitch = m_fGlided = 0.0f;
    m_fEnvelope = 1.0f;
    m_lLastPeak = 0;
    m_bAbove = false;
}

// Writes the filtered input to the output
void CPitchTracker::LowPass()
{
    const double* const c = m_pFeedback;
    double *const x = m_adIn, *const y = m_adOut;
    for (long i = 0; i < m_pProcData.m_lFrames; ++i) {
        // A gain of 1 at 44.1 kHz, more at higher rates
        const double dIn = double(m_pInput[i]) * 7.9029988263e-05 + 1e-10;
        const double dOut = dIn + 6.0 * x[0] + 15.0 * x[1] + 20.0 * x[2] + 15.0 * x[3] + 6.0 * x[4] + x[5] +
                            c[0] * y[0] + c[1] * y[1] + c[2] * y[2] + c[3] * y[3] + c[4] * y[4] + c[5] * y[5];
        for (int k = 5; k > 0; --k) {
            x[k] = x[k - 1];
            y[k] = y[k - 1];
        }
        x[0] = dIn;
        y[0] = dOut;
        m_pOutput[i] = float(dOut);
    }
}

void CPitchTracker::Process()
{
    if (!GetUsed())
        return;
    LowPass();
    for (long i = 0; i < m_pProcData.m_lFrames; ++i) {
        // Steep rises stand out: there is one in each period
        const float fRise = m_pOutput[i] - m_fFiltered + 1.0f, f = fRise * fRise;
        m_fFiltered = m_pOutput[i];
        const bool bAbove = f > m_fEnvelope;
        if (bAbove) {
            m_fEnvelope = f;
        } else {
            if (m_bAbove)
                TakePeak(m_pProcData.m_lPosition + i, f);
            m_fEnvelope += m_fRelease * (1.0f - m_fEnvelope);
        }
        m_bAbove = bAbove;
        m_afBefore[1] = m_afBefore[0];
        m_afBefore[0] = f;
        m_fGlided = std::max(m_fGlided + (m_fPitch - m_fGlided + 1e-10f) * m_fWeight, 0.0f);
        m_pOutput[i] = m_fGlided;
    }
    if (!std::isfinite(m_fFiltered + m_fEnvelope))
        OnReset(); // one bad sample must not stay
}

// The sample before this one was a peak
void CPitchTracker::TakePeak(long lPosition, float fNow)
{
    const float fPeriod = float(lPosition - m_lLastPeak);
    m_lLastPeak = lPosition;
    if (!(fPeriod > 0.0f) || 1.0f / fPeriod >= m_fMaxFrequency)
        return;
    const float fOffset = std::clamp(ParabolaTop(m_afBefore[1], m_afBefore[0], fNow), -1.0f, 1.0f);
    m_fPitch = 1.0f / (fPeriod - m_fOffset + fOffset);
    m_fOffset = fOffset;
    if (m_bQuantizes)
        Quantize(m_fPitch);
}
}
