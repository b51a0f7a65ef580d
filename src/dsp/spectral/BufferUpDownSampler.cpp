/*
 * Halves or doubles the sample rate with an FIR filter split into its even and odd taps. The
 * constructor designs the taps and sorts them into the two phases. Down-sampling sends the even
 * and the odd input samples through one phase each and adds the results, while up-sampling sends
 * the same input through both and interleaves them. Each channel and direction keeps its last 64
 * low-rate samples between calls, so blocks have to arrive in order, and Reset starts a new
 * stream.
 */
#include "dsp/spectral/BufferUpDownSampler.h"
#include "dsp/Units.h"
#include "platform/Lanes.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

namespace {
// With 128 taps a phase reaches back 63 low-rate samples, and the odd one 64 when down-sampling,
// so kHistory can't be smaller.
constexpr long kHistory = 64, kChunk = 256; // low-rate samples

// Computes 8 N outputs of one phase. pNow: the input at the first output, with kHistory samples before it. Each output
// is made of two sums, so that none waits for the other. That is the same for every N, so that the sound doesn't depend
// on how it is cut into blocks.
template <size_t N> inline void Filter(const TUpDownPhase& phase, const float* pNow, TFloat8 (&aOut)[N])
{
    TFloat8 aA[N]{}, aB[N]{};
    const auto add = [&](long k, TFloat8(&aTo)[N]) {
        const float* const p = pNow - phase.aDelay[k];
        const TFloat8 coeff = Splat8(phase.aCoeff[k]);
        for (size_t i = 0; i < N; ++i)
            aTo[i] += Load8(p + 8 * i) * coeff;
    };
    long k = 0;
    for (; k + 2 <= phase.lTaps; k += 2) {
        add(k, aA);
        add(k + 1, aB);
    }
    if (k < phase.lTaps)
        add(k, aA);
    for (size_t i = 0; i < N; ++i)
        aOut[i] = aA[i] + aB[i];
}

// Calls f(first, even outputs, odd outputs) for all outputs, rounded up to eights
template <class F>
void FilterBoth(const TUpDownPhase& even, const float* pEven, const TUpDownPhase& odd, const float* pOdd, long lFrames,
                F&& f)
{
    const auto run = [&]<size_t N>(long i, TFloat8(&aEven)[N], TFloat8(&aOdd)[N]) {
        Filter(even, pEven + i, aEven);
        Filter(odd, pOdd + i, aOdd);
        for (size_t k = 0; k < N; ++k)
            f(i + 8 * long(k), aEven[k], aOdd[k]);
    };
    long i = 0;
    for (TFloat8 aEven[4], aOdd[4]; i + 32 <= lFrames; i += 32)
        run(i, aEven, aOdd);
    // The last group may run past lFrames: 45 frames give groups at 0, 32 and 40, which reach to
    // 48. Callers need readable input up to there and must drop the surplus outputs.
    for (TFloat8 aEven[1], aOdd[1]; i < lFrames; i += 8)
        run(i, aEven, aOdd);
}
}

CBufferUpDownSampler::CBufferUpDownSampler(int, int iTaps, float fStopBandDB, float fCutoff)
    : m_lTaps(std::clamp(iTaps, 1, kMaxTaps))
{
    CalcOVFirCoeffs(GainFromDb(-fStopBandDB), fCutoff);
    // Zero taps are left out: the eleven-tap table gives six even taps and a single odd one, index
    // 5 with a delay of 2.
    for (long t = 0; t < m_lTaps; ++t)
        if (m_aCoeff[t] != 0.0f) {
            TUpDownPhase& phase = t & 1 ? m_Odd : m_Even;
            phase.aCoeff[phase.lTaps] = m_aCoeff[t];
            phase.aDelay[phase.lTaps++] = t / 2;
        }
    // Output n needs the inputs 2n - t. For t = 2k + 1 that is the odd sample n - k - 1, one
    // further back than t / 2 says.
    m_OddDown = m_Odd;
    for (long k = 0; k < m_OddDown.lTaps; ++k)
        ++m_OddDown.aDelay[k];
    Reset();
}

void CBufferUpDownSampler::Reset()
{
    std::fill_n(&m_aDown[0][0][0], sizeof m_aDown / sizeof(float), 0.0f);
    std::fill_n(&m_aUp[0][0][0], sizeof m_aUp / sizeof(float), 0.0f);
}

// A sinc under a Chebyshev window with the given ripple
void CBufferUpDownSampler::CalcOVFirCoeffs(float fStopBand, float fCutoff)
{
    if (m_lTaps == 11 && fCutoff == 0.5f) { // 60 dB, whatever was asked for
        static constexpr float kEleven[11] = { 0.0070445668f, 0.0f, -0.0520454012f, 0.0f, 0.29501909f,  0.499963492f,
                                               0.29501909f,   0.0f, -0.0520454012f, 0.0f, 0.0070445668f };
        std::copy_n(kEleven, 11, m_aCoeff);
        return;
    }
    const long lHalf = m_lTaps / 2, M = lHalf + (lHalf & 1), L = 2 * M + 1;
    // Chosen so that the Chebyshev polynomial of order 2M is 1 / fStopBand at fX0. A single tap
    // gives M = 0, which must not become a divisor.
    const float fX0 = M ? std::cosh(std::acosh(1.0f / fStopBand) * (1.0f / float(2 * M))) : 1.0f;
    double dTotal = 0.0;
    for (long n = 0; n < m_lTaps; ++n) {
        const long k = n - lHalf;
        // This 1 is the term for i = 0: fStopBand times the polynomial at fX0.
        float fWindow = 1.0f;
        for (long i = 1; i <= M; ++i) {
            const double u = fX0 * std::cos(double(i) * M_PI / double(L));
            // The angle stays below pi / 2, so u is positive and acosh gets no argument below 1.
            const double T =
                std::abs(u) <= 1.0 ? std::cos(double(2 * M) * std::acos(u)) : std::cosh(double(2 * M) * std::acosh(u));
            fWindow = float(fWindow + 2.0 * fStopBand * T * std::cos(2.0 * double(i) * M_PI * double(k) / double(L)));
        }
        const double x = M_PI * double(k) * double(fCutoff), dTap = (k ? std::sin(x) / x : 1.0) * (fWindow / float(L));
        m_aCoeff[n] = float(dTap);
        dTotal += dTap;
    }
    // Brings the sum of the taps, the gain at 0 Hz, to 1. The sinc's zeros come out as tiny
    // rounding errors, and only an exact 0 lets the constructor drop them.
    for (long n = 0; n < m_lTaps; ++n) {
        m_aCoeff[n] = float(m_aCoeff[n] * (1.0 / dTotal));
        if (std::abs(m_aCoeff[n]) < 1e-10f)
            m_aCoeff[n] = 0.0f;
    }
}

// Makes lFrames / 2 outputs. An odd last input sample would be ignored and not reach the history
// either.
void ZUDOrarivo_CBufferUpDownSampler_Down(TUpDownLanes* pLanes)
{
    alignas(64) float aEven[kHistory + kChunk + 8], aOdd[kHistory + kChunk + 8];
    float* const pEven = aEven + kHistory;
    float* const pOdd = aOdd + kHistory;
    Vec::Copy(pLanes->pHistory[0], aEven, kHistory);
    Vec::Copy(pLanes->pHistory[1], aOdd, kHistory);
    const float* pIn = pLanes->pIn;
    float* pOut = pLanes->pOut;
    for (long lLeft = pLanes->lFrames / 2, n; lLeft > 0; lLeft -= n, pIn += 2 * n, pOut += n) {
        n = std::min(lLeft, kChunk);
        for (long i = 0; i < n; ++i) {
            pEven[i] = pIn[2 * i];
            pOdd[i] = pIn[2 * i + 1];
        }
        // FilterBoth reads up to 7 samples beyond n, which would otherwise be uninitialised or
        // left from the chunk before.
        std::fill_n(pEven + n, 8, 0.0f);
        std::fill_n(pOdd + n, 8, 0.0f);
        FilterBoth(*pLanes->pEven, pEven, *pLanes->pOdd, pOdd, n, [&](long i, TFloat8 vEven, TFloat8 vOdd) {
            const TFloat8 v = vEven + vOdd;
            // A group that reaches past n is stored sample by sample, so that nothing is written
            // behind the last output.
            if (i + 8 <= n)
                Store8(pOut + i, v);
            else
                for (long k = 0; i + k < n; ++k)
                    pOut[i + k] = v[k];
        });
        Vec::Copy(aEven + n, aEven, kHistory);
        Vec::Copy(aOdd + n, aOdd, kHistory);
    }
    Vec::Copy(aEven, pLanes->pHistory[0], kHistory);
    Vec::Copy(aOdd, pLanes->pHistory[1], kHistory);
}

// Both phases read the same samples, so one history is enough. Beyond 256 frames pOut must not
// start at pIn, as the first chunk's 512 outputs would cover input still to be read.
void ZUDOrarivo_CBufferUpDownSampler_Up(TUpDownLanes* pLanes)
{
    alignas(64) float aIn[kHistory + kChunk + 8], aPairs[16];
    float* const pNow = aIn + kHistory;
    Vec::Copy(pLanes->pHistory[0], aIn, kHistory);
    const float* pIn = pLanes->pIn;
    float* pOut = pLanes->pOut;
    for (long lLeft = pLanes->lFrames, n; lLeft > 0; lLeft -= n, pIn += n, pOut += 2 * n) {
        n = std::min(lLeft, kChunk);
        Vec::Scale(pIn, 2.0f, pNow, Vec::TLen(n)); // half the samples are zeros: doubling keeps the level
        std::fill_n(pNow + n, 8, 0.0f);
        FilterBoth(*pLanes->pEven, pNow, *pLanes->pOdd, pNow, n, [&](long i, TFloat8 vEven, TFloat8 vOdd) {
            const TFloat8 vLow = __builtin_shufflevector(vEven, vOdd, 0, 8, 1, 9, 2, 10, 3, 11);
            const TFloat8 vHigh = __builtin_shufflevector(vEven, vOdd, 4, 12, 5, 13, 6, 14, 7, 15);
            // With n = 20, the group at 16 has 4 valid frames: it goes to aPairs, and only 8 of
            // its 16 values on to pOut.
            float* const pTo = i + 8 <= n ? pOut + 2 * i : aPairs;
            Store8(pTo, vLow);
            Store8(pTo + 8, vHigh);
            if (pTo == aPairs)
                std::copy_n(aPairs, 2 * (n - i), pOut + 2 * i);
        });
        Vec::Copy(aIn + n, aIn, kHistory);
    }
    Vec::Copy(aIn, pLanes->pHistory[0], kHistory);
}

// lChannel isn't checked here and has to be below kMaxChannels.
void CBufferUpDownSampler::DownSampleChannel(long lChannel, long lFrames, const float* pIn, float* pOut)
{
    TUpDownLanes lanes{ &m_Even, &m_OddDown, m_aDown[lChannel], pIn, pOut, lFrames };
    ZUDOrarivo_CBufferUpDownSampler_Down(&lanes);
}

void CBufferUpDownSampler::UpSampleChannel(long lChannel, long lFrames, const float* pIn, float* pOut)
{
    TUpDownLanes lanes{ &m_Even, &m_Odd, m_aUp[lChannel], pIn, pOut, lFrames };
    ZUDOrarivo_CBufferUpDownSampler_Up(&lanes);
}

// A channel left out for a null pointer keeps its old history, which sounds into the first outputs
// when it returns, unless Reset comes between.
void CBufferUpDownSampler::DownSampleBuffers(int iChannels, int iFrames, float** ppIn, float** ppOut)
{
    for (int c = 0; c < std::min(iChannels, kMaxChannels) && iFrames > 0; ++c)
        if (ppIn[c] && ppOut[c])
            DownSampleChannel(c, iFrames, ppIn[c], ppOut[c]);
}

void CBufferUpDownSampler::UpSampleBuffers(int iChannels, int iFrames, float** ppIn, float** ppOut)
{
    for (int c = 0; c < std::min(iChannels, kMaxChannels) && iFrames > 0; ++c)
        if (ppIn[c] && ppOut[c])
            UpSampleChannel(c, iFrames, ppIn[c], ppOut[c]);
}

void CBufferUpDownSampler::UpSampleBuffersWithoutFiltering(int iChannels, int iFrames, float** ppIn, float** ppOut)
{
    // Puts the sample where the filter's centre tap would. Of 11 taps that is index 5, so the zero
    // goes first and the sample second; of 13 taps it is index 6, and the order is reversed.
    const long lZero = (m_lTaps + 1) % 4 ? 1 : 0;
    for (int c = 0; c < iChannels; ++c)
        if (ppIn[c] && ppOut[c])
            for (int i = 0; i < iFrames; ++i) {
                ppOut[c][2 * i + lZero] = 0.0f;
                ppOut[c][2 * i + 1 - lZero] = 2.0f * ppIn[c][i];
            }
}
}
