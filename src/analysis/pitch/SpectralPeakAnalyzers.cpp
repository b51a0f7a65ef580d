/*
 * Turns a frame into one frequency in three ways: from the strongest peak of the power spectrum,
 * from the complex bins around an expected frequency, or from the lag at which the frame repeats.
 * Each Analysis leaves its result in a member that GetLastFrequency reads afterwards. The two
 * spectral searches depend on a search frequency that must be set before the frame is processed.
 */
#include "analysis/pitch/SpectralPeakAnalyzers.h"
#include <array>
#include <cmath>
#include <complex>

inline namespace vxdsp {

GaussFFT_Analyzer::GaussFFT_Analyzer(CProcData& procData, int iChannels) : CCepstrumAnalyzer(procData, iChannels)
{
    SetOverlap(4);
    SetOrder(14);
    SetWindowMode(kGauss);
}

int GaussFFT_Analyzer::Analysis(float& fFrequency, float* pFrame, long long)
{
    const long n = FrameLength(), lLast = n / 2 - 1;
    const float fBinHz = m_pProcData.m_fFs / float(n);
    Vec::Mul(pFrame, m_Window.data(), pFrame, Vec::TLen(n));
    m_Transform.Forward(pFrame, n);
    m_Transform.MakePowers();
    float const* const p = m_Transform.m_Bins.re;
    long lFrom = 0, lTo = std::min(long(4000.0f / fBinHz), lLast);
    const float fLeast = 1e-6f * Vec::MaxValue(p, Vec::TLen(lTo)); // weaker peaks are leakage of louder partials
    if (m_fSearchHz > 0.0f) {
        m_fLastHz = fLeast > 0.0f ? -1.0f : 0.0f; // until it is found
        // The search spans half to one and a half times the expected frequency. With 2^14 samples
        // at 48 kHz a bin is 2.93 Hz wide, so 440 Hz searches bins 75 to 224.
        lFrom = std::lround(0.5f * m_fSearchHz / fBinHz);
        lTo = std::lround(1.5f * m_fSearchHz / fBinHz);
    }
    lTo = std::min(lTo, lLast);
    if (lFrom >= lTo)
        return 0;
    const long b = lFrom + long(Vec::MaxIndex(p + lFrom, Vec::TLen(lTo - lFrom)));
    // The strongest bin of the range may only be the slope of a louder peak outside it, which the
    // comparison with both neighbours rejects. Bin 0 goes first because it has no lower neighbour.
    if (b == 0 || !(p[b] > fLeast) || p[b] < std::max(p[b - 1], p[b + 1])) // the edge of the search is no partial
        return 0;
    // The peak of a Gaussian window is nearly a parabola on a logarithmic scale, so three levels
    // suffice to place its top between bins. The small addend keeps the logarithm of an empty bin
    // finite.
    const auto level = [p](long k) { return std::log(double(p[k]) + 1e-30); };
    m_fLastHz = fBinHz * float(double(b) + ParabolaTop(level(b - 1), level(b), level(b + 1)));
    fFrequency = m_fLastHz / m_pProcData.m_fFs;
    return 1;
}

static bool IsTooQuiet(float const* p, long n) // below -100 dB
{
    // The negated comparison also counts a frame with NaN as too quiet.
    return !(Vec::MeanSquare(p, Vec::TLen(n)) >= 1e-10f);
}

ComplexQuadraticPeakInterpolator::ComplexQuadraticPeakInterpolator(CProcData& procData, int iChannels)
    : CCepstrumAnalyzer(procData, iChannels)
{
    SetOrder(13);
}

int ComplexQuadraticPeakInterpolator::Analysis(float&, float* pFrame, long long)
{
    const long n = FrameLength();
    if (IsSilent(pFrame))
        return 1;
    // A silent frame has left before this and keeps the last frequency readable. From here on, a
    // failure reads as 0.
    m_fLastHz = -1.0f;
    const float fBinHz = m_pProcData.m_fFs / float(n);
    const long lExpected = std::lround(m_fSearchHz / fBinHz);
    // All seven bins from three below to three above must exist: 3 to 4092 for 8192 samples.
    if (IsTooQuiet(pFrame, n) || lExpected < 3 || lExpected > n / 2 - 4)
        return 1;
    m_Transform.Forward(pFrame, n);
    const auto at = [this](long k) { return std::complex<float>(m_Transform.m_Bins.re[k], m_Transform.m_Bins.im[k]); };
    long b = lExpected + 3;
    for (long k = lExpected + 2; k >= lExpected - 3; --k)
        b = std::norm(at(k)) > std::norm(at(b)) ? k : b;
    if (b < 2 || b >= n / 2 - 2)
        return 1;
    // Without a window, the bins around a partial fall off as 1 / distance with alternating sides,
    // and this ratio gives the offset. A partial 0.25 above b yields about 0.8, 4 and -1.33, so
    // 2.13 / 8.53 = 0.25.
    const float f = std::real((at(b - 1) - at(b + 1)) / (2.0f * at(b) - at(b - 1) - at(b + 1)));
    if (!(std::abs(f) < 1.5f))
        return 1;
    m_fLastHz = (float(b) + f) * fBinHz;
    return 0;
}

CPYinPitchTracker::CPYinPitchTracker(CProcData& procData, int iChannels, float fThreshold, eWindowMode eMode)
    : CCepstrumAnalyzer(procData, iChannels), m_fThreshold(fThreshold)
{
    SetOrder(13);
    SetWindowMode(eMode);
}

void CPYinPitchTracker::OnSetOrder(int iOrder, bool bChanged)
{
    CCepstrumAnalyzer::OnSetOrder(iOrder, bChanged);
    if (!bChanged)
        return;
    m_Reversed.SetOrder(iOrder);
    for (auto* p : { &m_Difference, &m_Work, &m_Probabilities })
        *p = CAlignedBuffer<float>(size_t(FrameLength()));
}

// The squared difference between the frame's first half and as many samples from every lag on, divided by its mean over
// all lags up to this one
void CPYinPitchTracker::Difference(float const* pFrame)
{
    const long n = FrameLength(), lLags = n / 2;
    // Convolving the reversed half with the frame gives the correlation for lag t at index lLags -
    // 1 + t. The result is longer than n and wraps around, but only onto indices below lLags - 1,
    // which aren't read.
    std::reverse_copy(pFrame, pFrame + lLags, m_Work.begin());
    m_Reversed.Forward(m_Work.data(), lLags);
    m_Transform.Forward(pFrame, n);
    ComplexMul(&m_Transform.m_Bins, &m_Reversed.m_Bins, &m_Transform.m_Bins, unsigned(lLags));
    m_Transform.Inverse(m_Work.data(), n);
    const double dScale = 0.25 / double(n);
    double dEnergy = 0.0;
    for (long i = 0; i < lLags; ++i)
        dEnergy += double(pFrame[i]) * double(pFrame[i]);
    const double dFirst = dEnergy;
    double dSum = 0.0;
    m_Difference[0] = 1.0f;
    for (long t = 1; t < lLags; ++t) {
        // The energy of the delayed half follows by adding the sample that enters and taking away
        // the one that leaves, instead of summing again for every lag.
        dEnergy += double(pFrame[t - 1 + lLags]) * double(pFrame[t - 1 + lLags]) -
                   double(pFrame[t - 1]) * double(pFrame[t - 1]);
        // Rounding can push a perfect match slightly below zero, hence the limit.
        const double d = std::max(dFirst + dEnergy - 2.0 * dScale * double(m_Work[lLags - 1 + t]), 0.0);
        dSum += d;
        m_Difference[t] = dSum > 0.0 ? float(d * double(t) / dSum) : 1.0f;
    }
}

// How likely each threshold is: a beta distribution with its mean at 0.1
static std::array<float, 100> const& ThresholdWeights()
{
    static std::array<float, 100> const s_afWeights = [] {
        std::array<double, 100> ad;
        double dSum = 0.0;
        for (size_t k = 0; k < ad.size(); ++k) {
            // x (1 - x)^17 is a beta distribution with parameters 2 and 18. The threshold of 1
            // gets no weight, and dividing by the sum makes the weights add up to 1.
            const double x = 0.01 * double(k + 1);
            dSum += ad[k] = x * std::pow(1.0 - x, 17.0);
        }
        std::array<float, 100> af;
        for (size_t k = 0; k < ad.size(); ++k)
            af[k] = float(ad[k] / dSum);
        return af;
    }();
    return s_afWeights;
}

long CPYinPitchTracker::LikeliestLag(float& fProbability)
{
    const long lLags = FrameLength() / 2;
    float const* const c = m_Difference.data();
    float* const p = m_Probabilities.data();
    std::fill_n(p, lLags, 0.0f);
    const long lSmallest = 1 + long(Vec::MinIndex(c + 1, Vec::TLen(lLags - 1)));
    // From the highest threshold down, the first dip below a threshold can only move to later lags
    long lDip = 1;
    for (int k = 99; k >= 0; --k) {
        const float fThreshold = 0.01f * float(k + 1), fWeight = ThresholdWeights()[k];
        while (lDip < lLags && !(c[lDip] < fThreshold))
            ++lDip;
        // No dip is this deep, and lower thresholds end here too. The smallest difference gets a
        // hundredth of their weight, so a frame without clear dips stays improbable.
        if (lDip == lLags) {
            p[lSmallest] += 0.01f * fWeight;
            continue;
        }
        long lBottom = lDip;
        while (lBottom + 1 < lLags && c[lBottom + 1] < c[lBottom])
            ++lBottom;
        // Thresholds that meet the same dip add up at its bottom. If the difference dips to 0.155
        // at lag 100 and later to 0.025 at lag 200, thresholds from 0.16 up count for 100 and
        // those from 0.03 to 0.15 for 200.
        p[lBottom] += fWeight;
    }
    const long lBest = long(Vec::MaxIndex(p, Vec::TLen(lLags)));
    fProbability = p[lBest];
    return lBest;
}

int CPYinPitchTracker::Analysis(float&, float* pFrame, long long)
{
    const long n = FrameLength();
    if (IsSilent(pFrame))
        return 1;
    m_fLast = -1.0f;
    if (n < 8 || IsTooQuiet(pFrame, n))
        return 1;
    Difference(pFrame);
    float fProbability = 0.0f;
    const long lLag = LikeliestLag(fProbability);
    // The interpolation below reads one lag on either side, so the last lag can't be used.
    if (lLag < 1 || lLag + 1 >= n / 2 || fProbability < m_fThreshold)
        return 1;
    float const* const c = m_Difference.data() + lLag;
    m_fLast = 1.0f / (float(lLag) + ParabolaTop(c[-1], c[0], c[1]));
    return 0;
}
}
