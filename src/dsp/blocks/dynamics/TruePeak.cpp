#include "dsp/blocks/dynamics/TruePeak.h"
#include "platform/Bessel.h"
#include "platform/Lanes.h"
#include <algorithm>
#include <cmath>

CTruePeak::CTruePeak(float fFs, EUse eUse) : m_lPoints(fFs < 50000.0f ? 7 : 3)
{
    // Sinc through a window. Kaiser's is low enough to see peaks of the highest notes, but makes others up to 0.1 dB
    // louder; Welch's doesn't. The sum of 1 keeps a constant as it is.
    const auto window = [=](double x) {
        const double dWelch = std::max(1.0 - x * x, 0.0);
        return eUse == kToLimit ? BesselI0(2.0 * std::sqrt(dWelch)) : dWelch;
    };
    for (long p = 0; p < m_lPoints; ++p) {
        const double dPoint = double(kDelay - 1) + double(p + 1) / double(m_lPoints + 1);
        double aTaps[kTaps], dSum = 0.0;
        for (long k = 0; k < kTaps; ++k) {
            const double x = double(k) - dPoint;
            aTaps[k] = std::sin(M_PI * x) / (M_PI * x) * window(x / double(kDelay));
            dSum += aTaps[k];
        }
        for (long k = 0; k < kTaps; ++k)
            m_aaTaps[p][k] = float(aTaps[k] / dSum);
    }
}

template <long kPoints>
static void Detect(const float (*paaTaps)[CTruePeak::kTaps], const float* pIn, float* pPeaks, long lFrames)
{
    pIn -= CTruePeak::kTaps - 1;
    for (long i = 0; i < lFrames; i += 8) {
        TFloat8 aPoints[kPoints] = {};
        for (long k = 0; k < CTruePeak::kTaps; ++k) {
            const TFloat8 x = Load8(pIn + i + k);
            for (long p = 0; p < kPoints; ++p)
                aPoints[p] += paaTaps[p][k] * x;
        }
        TFloat8 vPeak = Load8(pPeaks + i);
        const auto raise = [&](TFloat8 v) {
            v = v > -v ? v : -v;
            vPeak = v > vPeak ? v : vPeak;
        };
        raise(Load8(pIn + i + CTruePeak::kDelay - 1));
        for (long p = 0; p < kPoints; ++p)
            raise(aPoints[p]);
        Store8(pPeaks + i, vPeak);
    }
}

void CTruePeak::Process(const float* pIn, float* pPeaks, long lFrames) const
{
    if (m_lPoints == 7)
        Detect<7>(m_aaTaps, pIn, pPeaks, lFrames);
    else
        Detect<3>(m_aaTaps, pIn, pPeaks, lFrames);
}
