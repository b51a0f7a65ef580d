/*
 * Walks through the input in steps of the rate ratio and reads a curve through four neighbouring
 * samples at each stop. Each piece is placed behind the last four samples of the one before, so
 * the curve can cross the border, and the position carries over too. When the rate falls, the new
 * samples pass a low pass first. Equal rates bypass all this.
 */
#include "effects/reverb/network/StereoResampler.h"
#include "dsp/CubicInterpolation.h"
#include "platform/Lanes.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr long kPiece = 64;

void CStereoResampler::SetRates(double dIn, double dOut)
{
    // With 96 kHz in and 48 kHz out the step is 2 and the cutoff a quarter of the input rate. The
    // limit of 0.499 keeps the tangent finite when the step is 1 or less.
    m_dStep = dIn / dOut;
    // Second-order low pass at half the lower rate, with a higher Q than a Butterworth filter
    const double t = std::tan(M_PI * std::min(0.499, 0.5 / m_dStep)), d = 1.0 + 0.8 * t + t * t;
    m_aCoeff[0] = t * t / d;
    m_aCoeff[1] = 2.0 * (t * t - 1.0) / d;
    m_aCoeff[2] = (1.0 - 0.8 * t + t * t) / d;
    Reset();
}

void CStereoResampler::Reset()
{
    // Two frames before the first new sample at index 4: the stream comes out two input frames
    // late.
    m_dPhase = 2.0;
    for (long c = 0; c < 2; ++c) {
        std::fill_n(m_aaHistory[c], 4, 0.0f);
        m_aaState[c][0] = m_aaState[c][1] = 0.0;
    }
}

void CStereoResampler::LowPass(float* pLeft, float* pRight, long lFrames)
{
    const double b = m_aCoeff[0], a1 = m_aCoeff[1], a2 = m_aCoeff[2];
    TDouble2 z1 = { m_aaState[0][0], m_aaState[1][0] }, z2 = { m_aaState[0][1], m_aaState[1][1] };
    for (long i = 0; i < lFrames; ++i) {
        const TDouble2 x = b * TDouble2{ double(pLeft[i]), double(pRight[i]) }, y = x + z1;
        z1 = (2.0 * x + z2) - a1 * y;
        z2 = x - a2 * y;
        pLeft[i] = float(y[0]);
        pRight[i] = float(y[1]);
    }
    for (long c = 0; c < 2; ++c) {
        m_aaState[c][0] = z1[c];
        m_aaState[c][1] = z2[c];
    }
}

long CStereoResampler::Process(const float* const (&apIn)[2], float* const (&apOut)[2], long lFrames)
{
    if (m_dStep == 1.0) {
        for (long c = 0; c < 2; ++c)
            std::copy_n(apIn[c], lFrames, apOut[c]);
        return lFrames;
    }
    // Outputs at all positions that have two samples behind them
    const long lCount = std::max(long(std::floor((double(lFrames) + 1.0 - m_dPhase) / m_dStep)) + 1, 0L);
    for (long c = 0; c < 2; ++c)
        std::copy_n(apIn[c], lFrames, m_aaHistory[c] + 4);
    if (m_dStep > 1.0)
        LowPass(m_aaHistory[0] + 4, m_aaHistory[1] + 4, lFrames);
    // 64 frames at step 0.5 from position 2 give 127 outputs; the last, at 65, reads samples 64 to
    // 67, the end of the piece.
    for (long lDone = 0; lDone < lCount; lDone += kPiece) {
        const long n = std::min(lCount - lDone, kPiece);
        int aiFrom[kPiece]; // the first of four samples
        float afShares[kPiece];
        for (long k = 0; k < n; ++k) {
            const double dAt = m_dPhase + double(int(lDone + k)) * m_dStep;
            aiFrom[k] = int(dAt) - 1;
            afShares[k] = float(dAt - double(int(dAt)));
        }
        for (long c = 0; c < 2; ++c) {
            const float* const p = m_aaHistory[c];
            float* const pOut = apOut[c] + lDone;
            long k = 0;
            for (; k + 4 <= n; k += 4) {
                TFloat4 av[4] = { Load4(p + aiFrom[k]), Load4(p + aiFrom[k + 1]), Load4(p + aiFrom[k + 2]),
                                  Load4(p + aiFrom[k + 3]) };
                Transpose4(av);
                Store4(pOut + k, Hermite(av[0], av[1], av[2], av[3], Load4(afShares + k)));
            }
            for (; k < n; ++k) {
                const float* const q = p + aiFrom[k];
                pOut[k] = Hermite(q[0], q[1], q[2], q[3], afShares[k]);
            }
        }
    }
    for (long c = 0; c < 2; ++c)
        std::copy_n(m_aaHistory[c] + lFrames, 4, m_aaHistory[c]);
    // The next position lies beyond the last one usable here, so above 1. If rounding took it
    // lower, the curve would start before the history.
    m_dPhase = std::max(m_dPhase + double(lCount) * m_dStep - double(lFrames), 1.0); // rounding
    return lCount;
}
}
