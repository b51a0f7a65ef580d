/*
 * Works out gains that make responses about equally loud. CalcEnergyCompensation reduces a
 * response to one signal and has CalcEnergyCompensation3 measure it, while CalcSumGain compares
 * levels around the split to find the gain for the sum of the inputs. Nothing is stored between
 * calls, and silent responses get finite gains.
 */
#include "effects/reverb/convolution/EnergyCompensation.h"
#include "effects/reverb/convolution/Response.h"
#include "effects/reverb/convolution/ReverbSpeakers.h"
#include "framework/Interpolator.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <bit>
#include <cmath>
#include <vector>

inline namespace vxdsp {

// Correction in dB for responses that hold less than the whole spectrum, by sample rate
static constexpr float kRates[] = { 0.0f,     5512.5f,  6000.0f,  11025.0f, 12000.0f,  22050.0f,  24000.0f,
                                    44100.0f, 48000.0f, 88200.0f, 96000.0f, 176000.0f, 192000.0f, 352800.0f };
// Matches kRates by index, so both need the same number of entries: 22050 Hz gets 2.3 dB and 44100
// Hz none.
static constexpr float kCorrections[] = { 5.0f, 5.4f,  5.4f,  4.2f,  3.8f,  2.3f,  2.0f,
                                          0.0f, -0.4f, -2.8f, -3.2f, -3.2f, -3.2f, -3.2f };

float CalcEnergyCompensation3(float** ppPaths, long lPaths, long lLength, float fFs)
{
    // 4096 samples at 44.1 kHz and 4458 at 48 kHz, but no more than the response has. If it is
    // empty, the window is 0 and the loop must not run, as it would never advance.
    const long lWindow = std::min(long(double(fFs) * 4096.0 / 44100.0), lLength);
    std::vector<float> vSum(size_t(std::max(lWindow, 0L))), vAlternating(vSum);
    for (long lStart = 0, k = 0; lWindow > 0 && lStart < lLength; lStart += lWindow, ++k)
        for (long p = 0; p < lPaths; ++p) {
            const float* const pPath = ppPaths[p] + lStart;
            const float fSign = k & 1 ? 1.0f : -1.0f;
            for (long i = 0; i < std::min(lWindow, lLength - lStart); ++i) {
                vSum[i] += pPath[i];
                vAlternating[i] += fSign * pPath[i];
            }
        }
    // Products of even and odd windows drop out of this sum. If they hold 3 and 4 at the same
    // position, it is 7 * 7 + 1 * 1 = 50, twice 9 + 16.
    const float fSize = std::sqrt(Vec::SumSquares(vSum.data(), vSum.size()) +
                                  Vec::SumSquares(vAlternating.data(), vAlternating.size()));
    const float fDecibels =
        10.1f + CInterpolator::GetInterpolatedValue(kRates, kCorrections, int(std::size(kRates)), fFs);
    // A single sample of 1 at 44.1 kHz has the size 1.414, so the gain is 3.2 / 1.414, about 2.26.
    return std::pow(10.0f, 0.05f * fDecibels) / (fSize > 0.0f ? fSize : 1.0f);
}

// Compares the correlation with -0.5 without dividing, so a constant signal, which has no
// variance, gives false. b needs at least as many samples as a. For { 1, -1 } and { -1, 1 }, dAB
// is -4 and the limit -2: they cancel out.
static bool CancelOut(std::vector<float> const& a, std::vector<float> const& b)
{
    const double n = double(a.size()), dSumA = Vec::Sum(a.data(), a.size()), dSumB = Vec::Sum(b.data(), b.size());
    const double dAB = n * Vec::Dot(a.data(), b.data(), a.size()) - dSumA * dSumB,
                 dAA = n * Vec::SumSquares(a.data(), a.size()) - dSumA * dSumA,
                 dBB = n * Vec::SumSquares(b.data(), b.size()) - dSumB * dSumB;
    return dAA > 0.0 && dBB > 0.0 && dAB < -0.5 * std::sqrt(dAA * dBB);
}

float CalcEnergyCompensation(TResponse const& response, float fFs)
{
    const auto loudness = [fFs](std::vector<float> v) {
        float* const p = v.data();
        return CalcEnergyCompensation3(const_cast<float**>(&p), 1, long(v.size()), fFs);
    };
    std::vector<TResponsePath> const& vPaths = response.m_vPaths;
    // Added up, such a pair would nearly vanish and get far too high a gain. The smaller gain
    // belongs to the louder half.
    if (vPaths.size() == 2 && CancelOut(vPaths[0].m_vSamples, vPaths[1].m_vSamples))
        return std::min(loudness(vPaths[0].m_vSamples), loudness(vPaths[1].m_vSamples));
    std::vector<float> vSum = response.m_Unheard.m_vSamples; // as loud as all that the paths leave out
    vSum.resize(size_t(response.Length()));
    for (TResponsePath const& path : vPaths)
        Vec::Add(path.m_vSamples.data(), vSum.data(), vSum.data(), path.m_vSamples.size());
    return loudness(std::move(vSum));
}

// 44100 Hz gives 4410, rounded up to 8192.
long SumWindow(float fFs) { return long(std::bit_ceil(size_t(std::max(0.1f * fFs, 1.0f)))); }

float CalcSumGain(TResponse const& response, TReverbSpeakers const& speakers, float fFs)
{
    if (!response.m_vDecoders.empty())
        return speakers.IsUpmix() ? 0.5f : 1.0f;
    // Six inputs that share one response are averaged with 1/6 each; one or two are added as they
    // are.
    if (!response.m_bPerSource)
        return speakers.Inputs() > 2 ? 1.0f / float(speakers.Inputs()) : 1.0f;

    // Around the split: what each output gets from its own source, and what from all
    const long lLength = response.Length(), lWindow = SumWindow(fFs);
    // Centred on the split, but moved to stay inside the response: with 20000 samples and a window
    // of 8192, a split at 18000 starts at 11808 instead of 13904. The start is negative only if
    // the response is shorter than the window.
    const long lStart = std::min(std::max(response.m_lSplit - lWindow / 2, 0L), lLength - lWindow);
    if (lStart < 0)
        return 1.0f;
    float fOwn = 0.0f, fAll = 0.0f;
    std::vector<float> vOwn(static_cast<size_t>(lWindow)), vAll(vOwn);
    for (long j = 0; j < speakers.Outputs(); ++j) {
        std::fill(vOwn.begin(), vOwn.end(), 0.0f);
        std::fill(vAll.begin(), vAll.end(), 0.0f);
        for (TResponsePath const& path : response.m_vPaths) {
            if (path.m_lSink != j)
                continue;
            const float* const p = path.m_vSamples.data() + lStart;
            Vec::Add(vAll.data(), p, vAll.data(), vAll.size());
            if (path.m_lSource == speakers.SourceOf(j))
                Vec::Add(vOwn.data(), p, vOwn.data(), vOwn.size());
        }
        fOwn += std::sqrt(Vec::SumSquares(vOwn.data(), vOwn.size()));
        fAll += std::sqrt(Vec::SumSquares(vAll.data(), vAll.size()));
    }
    // If two sources reach each output equally loud but unrelated, all together are 1.41 times as
    // loud as the own one, and the gain is about 0.71.
    return fAll > 0.0f ? fOwn / fAll : 1.0f;
}
}
