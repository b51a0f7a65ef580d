#include "dsp/blocks/dynamics/TruePeak.h"
#include "platform/Bessel.h"
#include "platform/Lanes.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

CTruePeak::CTruePeak(float fFs, EUse eUse) : m_lPoints(fFs < 50000.0f ? 7 : 3)
{
    // Sinc through a window. Kaiser's is low enough to see peaks of the highest notes, but makes others up to 0.1 dB
    // louder; Welch's doesn't. The sum of 1 keeps a constant as it is.
    const auto window = [=](double x) {
        const double dWelch = std::max(1.0 - x * x, 0.0);
        return eUse == kToLimit ? BesselI0(2.0 * std::sqrt(dWelch)) : dWelch;
    };
    for (long p = 0; p <= m_lPoints / 2; ++p) {
        const double dPoint = double(kDelay - 1) + double(p + 1) / double(m_lPoints + 1);
        double aTaps[kTaps], dSum = 0.0;
        for (long k = 0; k < kTaps; ++k) {
            const double x = double(k) - dPoint;
            aTaps[k] = std::sin(M_PI * x) / (M_PI * x) * window(x / double(kDelay));
            dSum += aTaps[k];
        }
        for (long k = 0; k < kDelay; ++k) {
            const double dFirst = 0.5 * aTaps[k] / dSum, dLast = 0.5 * aTaps[kTaps - 1 - k] / dSum;
            m_aaEven[p][k] = float(dFirst + dLast);
            m_aaOdd[p][k] = float(dFirst - dLast);
        }
    }
}

static TFloat8 Magnitude(TFloat8 v) { return v > -v ? v : -v; }

// Two points equally far from the middle between two samples have the same taps in reverse order: the sum and the
// difference of an even and an odd part. The higher of both magnitudes is the sum of the parts' own.
template <long kPoints>
static void Detect(const float (*paaEven)[CTruePeak::kDelay], const float (*paaOdd)[CTruePeak::kDelay],
                   const float* pIn, float* pPeaks, long lFrames)
{
    constexpr long kPairs = kPoints / 2; // pairs of points; the middle one is alone
    pIn -= CTruePeak::kTaps - 1;
    for (long i = 0; i < lFrames; i += 8) {
        TFloat8 aEven[kPairs + 1] = {}, aOdd[kPairs] = {};
        for (long k = 0; k < CTruePeak::kDelay; ++k) {
            const TFloat8 first = Load8(pIn + i + k), last = Load8(pIn + i + CTruePeak::kTaps - 1 - k);
            const TFloat8 sum = first + last, difference = first - last;
            for (long p = 0; p <= kPairs; ++p)
                aEven[p] += paaEven[p][k] * sum;
            for (long p = 0; p < kPairs; ++p)
                aOdd[p] += paaOdd[p][k] * difference;
        }
        TFloat8 vPeak = Load8(pPeaks + i);
        const auto raise = [&](TFloat8 v) { vPeak = v > vPeak ? v : vPeak; };
        raise(Magnitude(Load8(pIn + i + CTruePeak::kDelay - 1)));
        for (long p = 0; p < kPairs; ++p)
            raise(Magnitude(aEven[p]) + Magnitude(aOdd[p]));
        raise(Magnitude(aEven[kPairs]));
        Store8(pPeaks + i, vPeak);
    }
}

void CTruePeak::Process(const float* pIn, float* pPeaks, long lFrames) const
{
    if (m_lPoints == 7)
        Detect<7>(m_aaEven, m_aaOdd, pIn, pPeaks, lFrames);
    else
        Detect<3>(m_aaEven, m_aaOdd, pIn, pPeaks, lFrames);
}
}
