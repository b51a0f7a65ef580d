/*
 * Turns 1024 samples into a row of pitch activations by measuring how much the sound resembles
 * itself at each lag. Compute has Correlate fill m_aLikeness, collects its peaks, lets several
 * height limits vote for the period, and draws a bell curve around the pitch of each peak with
 * votes. The buffers are members that each call overwrites, so two threads can't share an object.
 * PT repeats this for 96 overlapping stretches of a longer input.
 */
#include "dsp/models/PitchModel.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr float kRate = 16000.0f, kLowestPitch = 32.7f, kCentsPerPitch = 20.0f;
static constexpr float kShortestPeriod = 7.6f, kLongestPeriod = 492.0f; // samples
static constexpr float kSilence = 1e-8f;                                // mean square
static constexpr int kMaxPeaks = 256;

namespace {
struct TPeak
{
    float m_fLag, m_fHeight;
};
} // namespace
// The top of the parabola through a maximum and its neighbours
static TPeak PeakAt(float const* p, int i)
{
    // Both neighbours must exist. For 0.5, 0.9, 0.7 the slope is 0.1 and the bend 0.6, so the top
    // lies 0.17 after i, at a height of 0.908.
    const float fSlope = 0.5f * (p[i + 1] - p[i - 1]), fBend = 2.0f * p[i] - p[i - 1] - p[i + 1];
    const float fShift = fBend > 0.0f ? std::clamp(fSlope / fBend, -0.5f, 0.5f) : 0.0f;
    return { float(i) + fShift, std::min(p[i] + 0.5f * fSlope * fShift, 1.0f) };
}

// Peaks at multiples of the period tell its length more exactly
static float RefinedLag(float const* pLikeness, TPeak peak)
{
    // An error in a later peak's place counts only 1/m in the period. From 100.3, a peak at 200.9
    // gives 100.45, within the 0.3 allowed for m = 2. Four times that passes 400, the limit that
    // keeps all reads inside the 513 lags.
    for (int m = 2; float(m) * peak.m_fLag < 400.0f; m *= 2) {
        const int iCentre = int(std::lround(float(m) * peak.m_fLag));
        float const* const pBest = std::max_element(pLikeness + iCentre - 2, pLikeness + iCentre + 3);
        const TPeak later = PeakAt(pLikeness, int(pBest - pLikeness));
        const float fLag = later.m_fLag / float(m);
        if (later.m_fHeight >= 0.8f * peak.m_fHeight && std::abs(fLag - peak.m_fLag) < 0.6f / float(m))
            peak.m_fLag = fLag;
    }
    return peak.m_fLag;
}

CPitchActivations::CPitchActivations() : m_pFFT(FFTCreate(kFFTOrder)) {}

// The normalised autocorrelation: twice the sum of x[i] x[i + lag], over the sum of both squares
void CPitchActivations::Correlate(float const* pSamples)
{
    const DSPSplitComplex split = { m_aRe, m_aIm };
    const float fMean = Vec::Mean(pSamples, kSamples);
    for (int i = 0; i < kSamples / 2; ++i) {
        m_aRe[i] = pSamples[2 * i] - fMean;
        m_aIm[i] = pSamples[2 * i + 1] - fMean;
    }
    std::fill(m_aRe + kSamples / 2, m_aRe + kSamples, 0.0f); // zeros, so that the correlation doesn't wrap around
    std::fill(m_aIm + kSamples / 2, m_aIm + kSamples, 0.0f);

    double dBoth = 0.0; // sum of the squares of both parts that overlap at a lag
    for (int i = 0; i < kSamples / 2; ++i)
        dBoth += 2.0 * (double(m_aRe[i]) * m_aRe[i] + double(m_aIm[i]) * m_aIm[i]);
    if (dBoth < 2.0 * kSilence * kSamples) {
        std::fill(m_aLikeness, m_aLikeness + kLags, 0.0f);
        return;
    }
    double aBoth[kLags];
    const auto Square = [&](int i) {
        const double d = double(pSamples[i]) - double(fMean);
        return d * d;
    };
    // Each further lag loses one sample at either end of the overlap, so the sum is updated
    // instead of added up anew: from lag 0 to 1 it drops the squares of samples 0 and 1023.
    for (int i = 0; i < kLags; ++i) {
        aBoth[i] = dBoth;
        dBoth -= Square(i) + Square(kSamples - 1 - i);
    }

    FFTReal(m_pFFT.get(), &split, kFFTOrder, 1);
    m_aRe[0] *= m_aRe[0]; // 0 Hz and Nyquist are packed together
    m_aIm[0] *= m_aIm[0];
    // The inverse transform of the power spectrum is the autocorrelation, packed like the samples
    // were: lag 5 ends up in m_aIm[2].
    for (int i = 1; i < kSamples; ++i) {
        m_aRe[i] = m_aRe[i] * m_aRe[i] + m_aIm[i] * m_aIm[i];
        m_aIm[i] = 0.0f;
    }
    FFTReal(m_pFFT.get(), &split, kFFTOrder, -1);
    constexpr double kScale = 2.0 / (4.0 * 2.0 * kSamples); // removes the transforms' own scale
    for (int i = 0; i < kLags; ++i) {
        const double dSum = kScale * double(i % 2 ? m_aIm[i / 2] : m_aRe[i / 2]);
        m_aLikeness[i] = aBoth[i] > 1e-12 * aBoth[0] ? float(dSum / aBoth[i]) : 0.0f;
    }
}

void CPitchActivations::Compute(float const* pSamples, float* pActivations)
{
    std::fill(pActivations, pActivations + kPitches, 0.0f);
    Correlate(pSamples);

    // Candidate periods: peaks behind the main lobe, which ends at the first negative value
    TPeak aPeaks[kMaxPeaks];
    int iPeaks = 0;
    float fHighest = 0.0f;
    int iLag = int(std::find_if(m_aLikeness, m_aLikeness + kLags, [](float f) { return f < 0.0f; }) - m_aLikeness);
    for (iLag = std::max(iLag, 2); iLag + 1 < kLags && iPeaks < kMaxPeaks; ++iLag) {
        // The uneven comparison counts two equal neighbours as a single peak, at the first.
        if (m_aLikeness[iLag] <= m_aLikeness[iLag - 1] || m_aLikeness[iLag] < m_aLikeness[iLag + 1])
            continue;
        const TPeak peak = PeakAt(m_aLikeness, iLag);
        if (peak.m_fLag < kShortestPeriod || peak.m_fLag > kLongestPeriod)
            continue;
        aPeaks[iPeaks++] = peak;
        fHighest = std::max(fHighest, peak.m_fHeight);
    }
    // A height of 0.45 gives 0, 0.675 gives 0.5, and 0.9 or more gives 1. Past the return below
    // there is at least one peak, without which the search for votes wouldn't end.
    const float fConfidence = std::clamp((fHighest - 0.45f) / 0.45f, 0.0f, 1.0f);
    if (!(fConfidence > 0.0f))
        return;

    // The period is the first peak that is high enough. Several heights vote, as each errs in another way.
    int aVotes[kMaxPeaks] = {}, iMostVotes = 0;
    // With peaks of 0.85 and 0.95, the two lowest limits, 0.76 and 0.8075, pick the first and the
    // other four the second, so their weights are 0.5 and 1 times the confidence.
    for (float fShare : { 0.80f, 0.85f, 0.90f, 0.93f, 0.96f, 0.98f }) {
        int i = 0;
        while (aPeaks[i].m_fHeight < fShare * fHighest)
            ++i;
        iMostVotes = std::max(iMostVotes, ++aVotes[i]);
    }
    for (int i = 0; i < iPeaks; ++i) {
        if (aVotes[i] == 0)
            continue;
        const float fWeight = fConfidence * float(aVotes[i]) / float(iMostVotes);
        const float fPitch =
            1200.0f / kCentsPerPitch * std::log2(kRate / (RefinedLag(m_aLikeness, aPeaks[i]) * kLowestPitch));
        constexpr float kWidth = 25.0f / kCentsPerPitch;
        const int iFirst = std::max(int(fPitch - 7.0f * kWidth), 0),
                  iEnd = std::min(int(fPitch + 7.0f * kWidth), kPitches);
        for (int k = iFirst; k < iEnd; ++k) {
            const float f = (float(k) - fPitch) / kWidth;
            // Taking the larger value, not the sum, keeps overlapping curves from exceeding the
            // confidence.
            pActivations[k] = std::max(pActivations[k], fWeight * std::exp(-0.5f * f * f));
        }
    }
}

bool PT::Predict(MLArray const& input, MLPredictOptions const& options)
{
    // The last row begins at 95 * 160 = 15200 and ends at 16224, exactly the input's length.
    constexpr long kRows = 96, kHop = 160;
    const auto output = options.m_Outputs.find("Identity");
    if (!input.HasShape({ 1, 1, 16224, 1 }) || output == options.m_Outputs.end() ||
        !output->second->HasShape({ kRows, CPitchActivations::kPitches }))
        return false;
    for (long i = 0; i < kRows; ++i)
        m_Activations.Compute(input.Data() + kHop * i, output->second->Data() + output->second->Stride(0) * i);
    return true;
}
}
