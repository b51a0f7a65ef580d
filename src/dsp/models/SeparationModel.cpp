/*
 * Splits the spectrum of a stereo mix into six stems by multiplying it with masks. Predict checks
 * the arrays, has Transform fill the spectra, and takes medians of the level along time and then
 * along frequency; MakeMasks compares these, and the two channels, to divide each bin among the
 * stems. The medians along time must be complete before the second pass, as each of its frames
 * needs them for all bins. The masks are real, so the stems keep the phases of the mix.
 */
#include "dsp/models/SeparationModel.h"
#include "platform/Bundles.h"
#include "platform/FFT.h"
#include "platform/TaskQueue.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr long kFrames = CSeparationModel::kFrames, kBins = CSeparationModel::kBins;
static constexpr long kOrder = 11, kSize = 1 << kOrder, kHop = 512;
static constexpr float kBinWidth = 44100.0f / float(kSize), kBassEnd = 120.0f, kBassGone = 250.0f; // Hz
static constexpr float kSidesBegin = 80.0f; // Hz: lower sounds count as coming from the middle
// Numbers of values for the medians. Among the lowest bins, below 300 Hz, notes are as wide as drums, and only last
// longer.
static constexpr long kMedian = 17, kLowBins = long(300.0f / kBinWidth) + 1, kLowFrames = 25;

__KolxURL* ke77nsfms3_8024::URLOfModelInThisBundle()
{
    return __KolxURL::CreateFromPath("/VXDSP/Models/Separation", false); // a name, not a file
}

// Calls run(first, end) for parts of a range, on several processors at once
template <class F> static void InParts(long lCount, F&& run)
{
    static constexpr long kPart = 64;
    // The tasks hold run by reference, so Wait must come before the return. 1025 bins make 17
    // parts, the last with a single bin. Parts run in no fixed order, so run may write only what
    // belongs to its own range.
    TaskGroup group;
    for (long l = 0; l < lCount; l += kPart)
        group.Async(TaskQueue::Global(), [&run, l, lEnd = std::min(l + kPart, lCount)] { run(l, lEnd); });
    group.Wait();
}

namespace {
struct TSpectra // of both channels, frame by frame
{
    // Bin i of frame t is at t * kBins + i.
    std::vector<float> m_aRe[2], m_aIm[2];
};
} // namespace

static bool Transform(MLArray const& input, TSpectra& spectra)
{
    OpaqueFFTSetup* const pFFT = FFTCreate(kOrder);
    if (!pFFT)
        return false;
    std::vector<float> vWindow(kSize), vFrame(kSize), vRe(kSize / 2), vIm(kSize / 2);
    Vec::Hann(vWindow.data(), kSize, false);
    Vec::Scale(vWindow.data(), 0.5f, vWindow.data(), kSize); // the transform doubles
    const DSPSplitComplex split = { vRe.data(), vIm.data() };
    for (long c = 0; c < 2; ++c) {
        float const* const pIn = input.Data() + c * input.Stride(1);
        spectra.m_aRe[c].resize(size_t(kFrames * kBins));
        spectra.m_aIm[c].resize(size_t(kFrames * kBins));
        for (long t = 0; t < kFrames; ++t) {
            // Frames are centred on t * 512, so the outer ones reach past the input and keep zeros
            // there: frame 0 starts at -1024 and skips 1024 values, while frame 1150 starts at
            // 587776 and has only 1024 values left.
            const long lStart = t * kHop - kSize / 2, lSkip = std::max(-lStart, 0L);
            const long lEnd = std::min(CSeparationModel::kSamples - lStart, kSize);
            std::fill(vFrame.begin(), vFrame.end(), 0.0f);
            Vec::Mul(pIn + lStart + lSkip, vWindow.data() + lSkip, vFrame.data() + lSkip, Vec::TLen(lEnd - lSkip));
            for (long i = 0; i < kSize / 2; ++i) {
                vRe[i] = vFrame[2 * i];
                vIm[i] = vFrame[2 * i + 1];
            }
            FFTReal(pFFT, &split, kOrder, 1);
            float *const pRe = &spectra.m_aRe[c][t * kBins], *const pIm = &spectra.m_aIm[c][t * kBins];
            std::copy(vRe.begin(), vRe.end(), pRe);
            std::copy(vIm.begin(), vIm.end(), pIm);
            pRe[kBins - 1] = vIm[0]; // Nyquist is packed beside 0 Hz
            pIm[0] = pIm[kBins - 1] = 0.0f;
        }
    }
    FFTDestroy(pFFT);
    return true;
}

// The median around each value; the first and last values are repeated beyond the ends
template <long kValues> static void SlidingMedian(float const* pIn, long lStride, float* pOut, long lCount)
{
    // kValues has to be odd, so that one value lies in the middle. pOut must not overlap pIn,
    // whose earlier values are read again when they leave the window.
    constexpr long kAround = kValues / 2;
    const auto at = [=](long i) { return pIn[std::clamp(i, 0L, lCount - 1) * lStride]; };
    float aSorted[kValues];
    for (long i = 0; i < kValues; ++i)
        aSorted[i] = at(i - kAround);
    std::sort(aSorted, aSorted + kValues);
    for (long i = 0; i < lCount; ++i) {
        pOut[i * lStride] = aSorted[kAround];
        const float fOld = at(i - kAround), fNew = at(i + kAround + 1);
        // The new value takes the old one's place and moves to where it belongs, which saves
        // sorting again: in 1, 3, 5 with 3 leaving and 7 coming, 5 moves down and 7 goes last. At
        // most one of the two loops moves anything.
        long k = std::lower_bound(aSorted, aSorted + kValues - 1, fOld) - aSorted;
        for (; k + 1 < kValues && aSorted[k + 1] < fNew; ++k)
            aSorted[k] = aSorted[k + 1];
        for (; k > 0 && aSorted[k - 1] > fNew; --k)
            aSorted[k] = aSorted[k - 1];
        aSorted[k] = fNew;
    }
}

// The share of percussion: what is spread over many bins, compared with what lasts; in the lowest bins what clearly
// exceeds the lasting level
static float ShareOfPercussion(float fLevel, float fLasting, float fSpread, bool bLow)
{
    // In the low bins a level equal to the lasting one gives 0, and twice that level gives 1 - 1.4
    // / 4 = 0.65. Elsewhere a spread level three times the lasting one gives 9 / 10 = 0.9. The
    // tiny term avoids a division by zero in silence.
    constexpr float kUsual = 1.4f; // how far a held note's power swings
    const float fHeld = fLasting * fLasting;
    return bLow ? std::clamp(1.0f - kUsual * fHeld / (fLevel * fLevel + 1e-20f), 0.0f, 1.0f)
                : fSpread * fSpread / (fHeld + fSpread * fSpread + 1e-20f);
}

// One frame's mask for each stem, kBins each; the masks add up to 1
static void MakeMasks(TSpectra const& spectra, float const* pLevel, float const* pLasting, float const* pSpread, long t,
                      float* pMasks)
{
    constexpr long kNear = 2; // frames on both sides that help to find a sound's direction
    const long lFirst = std::max(t - kNear, 0L), lEnd = std::min(t + kNear + 1, kFrames);
    for (long i = 0; i < kBins; ++i) {
        float fLeft = 0.0f, fRight = 0.0f, fBoth = 0.0f;
        for (long n = lFirst; n < lEnd; ++n) {
            const size_t u = size_t(n * kBins + i);
            const float fLRe = spectra.m_aRe[0][u], fLIm = spectra.m_aIm[0][u];
            const float fRRe = spectra.m_aRe[1][u], fRIm = spectra.m_aIm[1][u];
            fLeft += fLRe * fLRe + fLIm * fLIm;
            fRight += fRRe * fRRe + fRIm * fRIm;
            fBoth += fLRe * fRRe + fLIm * fRIm;
        }
        const float fPower = fLeft + fRight + 1e-20f;
        // Equal channels give fAlike 1 and fSide 0; a sound in one channel alone gives 0 and -1 or
        // 1. With the right channel at half the left, the powers are 1 and 0.25 and fBoth is 0.5,
        // which gives 0.8 and -0.6.
        const float fAlike = std::clamp(2.0f * fBoth / fPower, 0.0f, 1.0f), fSide = (fRight - fLeft) / fPower;
        const float fPercussion = ShareOfPercussion(pLevel[i], pLasting[i], pSpread[i], i < kLowBins);
        // 1 up to 120 Hz and 0 from 250 Hz on, with 0.5 halfway at 185 Hz.
        const float fLow = std::clamp((kBassGone - float(i) * kBinWidth) / (kBassGone - kBassEnd), 0.0f, 1.0f);
        const float fToSide = float(i) * kBinWidth > kSidesBegin ? (1.0f - fPercussion) * std::abs(fSide) : 0.0f;
        // fInside can't fall below 0, as fToSide takes at most 1 - fPercussion. For a right
        // channel at half the left, above 250 Hz and without percussion, the left stem gets 0.6,
        // the centre 0.4 * 0.64 = 0.256 and the ambience the other 0.144.
        const float fInside = 1.0f - fPercussion - fToSide, fBass = fInside * fLow, fRest = fInside * (1.0f - fLow);
        const float fCentre = fRest * fAlike * fAlike;
        // The order of EStem decides the row here and, through it, the output channels 2 * s + c
        // in Predict.
        const auto set = [=](EStem eStem, float f) { pMasks[long(eStem) * kBins + i] = f; };
        set(EStem::Bass, fBass);
        set(EStem::Percussion, fPercussion);
        set(EStem::Centre, fCentre);
        set(EStem::Left, fSide < 0.0f ? fToSide : 0.0f);
        set(EStem::Right, fSide < 0.0f ? 0.0f : fToSide);
        set(EStem::Ambience, fRest - fCentre);
    }
}

bool CSeparationModel::Predict(MLArray const& input, MLPredictOptions const& options)
{
    const auto real = options.m_Outputs.find("var_11707"), imaginary = options.m_Outputs.find("var_11751");
    const auto fits = [&](auto it) {
        return it != options.m_Outputs.end() && it->second->HasShape({ 1, 2 * kStems, kFrames, kBins });
    };
    TSpectra spectra;
    if (!input.HasShape({ 1, 2, kSamples }) || !fits(real) || !fits(imaginary) || !Transform(input, spectra))
        return false;

    std::vector<float> vLevel(size_t(kFrames * kBins)), vLasting(vLevel.size()), vSpread(vLevel.size());
    // The magnitudes are added, not the channels, so that sounds of opposite phase don't cancel
    // out.
    for (size_t i = 0; i < vLevel.size(); ++i)
        vLevel[i] = std::sqrt(spectra.m_aRe[0][i] * spectra.m_aRe[0][i] + spectra.m_aIm[0][i] * spectra.m_aIm[0][i]) +
                    std::sqrt(spectra.m_aRe[1][i] * spectra.m_aRe[1][i] + spectra.m_aIm[1][i] * spectra.m_aIm[1][i]);
    // Neighbouring frames of a bin are kBins apart, so each task filters whole bins through all
    // frames.
    InParts(kBins, [&](long lFirst, long lEnd) {
        for (long i = lFirst; i < lEnd; ++i)
            (i < kLowBins ? SlidingMedian<kLowFrames> : SlidingMedian<kMedian>)(&vLevel[i], kBins, &vLasting[i],
                                                                                kFrames);
    });
    InParts(kFrames, [&](long lFirst, long lEnd) {
        std::vector<float> vMasks(size_t(kStems * kBins));
        for (long t = lFirst; t < lEnd; ++t) {
            const size_t u = size_t(t * kBins);
            SlidingMedian<kMedian>(&vLevel[u], 1, &vSpread[u], kBins);
            MakeMasks(spectra, &vLevel[u], &vLasting[u], &vSpread[u], t, vMasks.data());
            for (long s = 0; s < kStems; ++s)
                for (long c = 0; c < 2; ++c)
                    for (auto const& [pOut, pPart] : { std::pair(real->second, &spectra.m_aRe[c][u]),
                                                       std::pair(imaginary->second, &spectra.m_aIm[c][u]) })
                        Vec::Mul(&vMasks[s * kBins], pPart,
                                 pOut->Data() + (2 * s + c) * pOut->Stride(1) + t * pOut->Stride(2), Vec::TLen(kBins));
        }
    });
    return true;
}
}
