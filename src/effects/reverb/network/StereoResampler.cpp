#include "effects/reverb/network/StereoResampler.h"
#include "dsp/CubicInterpolation.h"
#include <algorithm>
#include <cmath>

void CStereoResampler::SetRates(double dIn, double dOut)
{
    m_dStep = dIn / dOut;
    // Second order, a little above Butterworth, at half the lower rate
    const double t = std::tan(M_PI * std::min(0.499, 0.5 / m_dStep)), d = 1.0 + 0.8 * t + t * t;
    m_aCoeff[0] = t * t / d;
    m_aCoeff[1] = 2.0 * (t * t - 1.0) / d;
    m_aCoeff[2] = (1.0 - 0.8 * t + t * t) / d;
    Reset();
}

void CStereoResampler::Reset()
{
    m_dPhase = 2.0;
    for (long c = 0; c < 2; ++c) {
        std::fill_n(m_aaHistory[c], 4, 0.0f);
        m_aaState[c][0] = m_aaState[c][1] = 0.0;
    }
}

void CStereoResampler::LowPass(float* p, double (&aState)[2], long lFrames) const
{
    const double b = m_aCoeff[0], a1 = m_aCoeff[1], a2 = m_aCoeff[2];
    double z1 = aState[0], z2 = aState[1];
    for (long i = 0; i < lFrames; ++i) {
        const double x = b * double(p[i]), y = x + z1;
        z1 = 2.0 * x - a1 * y + z2;
        z2 = x - a2 * y;
        p[i] = float(y);
    }
    aState[0] = z1;
    aState[1] = z2;
}

long CStereoResampler::Process(const float* const (&apIn)[2], float* const (&apOut)[2], long lFrames)
{
    if (m_dStep == 1.0) {
        for (long c = 0; c < 2; ++c)
            std::copy_n(apIn[c], lFrames, apOut[c]);
        return lFrames;
    }
    // Every place that has two samples behind it
    const long lCount = std::max(long(std::floor((double(lFrames) + 1.0 - m_dPhase) / m_dStep)) + 1, 0L);
    for (long c = 0; c < 2; ++c) {
        float* const pHistory = m_aaHistory[c];
        std::copy_n(apIn[c], lFrames, pHistory + 4);
        if (m_dStep > 1.0)
            LowPass(pHistory + 4, m_aaState[c], lFrames);
        for (long k = 0; k < lCount; ++k) {
            const double dAt = m_dPhase + double(k) * m_dStep;
            const int i = int(dAt);
            const float* const p = pHistory + i;
            apOut[c][k] = Hermite(p[-1], p[0], p[1], p[2], float(dAt - double(i)));
        }
        std::copy_n(pHistory + lFrames, 4, pHistory);
    }
    m_dPhase += double(lCount) * m_dStep - double(lFrames);
    return lCount;
}
