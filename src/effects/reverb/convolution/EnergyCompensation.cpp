#include "effects/reverb/convolution/EnergyCompensation.h"
#include "framework/Interpolator.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <vector>

// Correction in dB for responses that hold less than the whole spectrum, by sample rate
static constexpr float kRates[] = { 0.0f,     5512.5f,  6000.0f,  11025.0f, 12000.0f,  22050.0f,  24000.0f,
                                    44100.0f, 48000.0f, 88200.0f, 96000.0f, 176000.0f, 192000.0f, 352800.0f };
static constexpr float kCorrections[] = { 5.0f, 5.4f,  5.4f,  4.2f,  3.8f,  2.3f,  2.0f,
                                          0.0f, -0.4f, -2.8f, -3.2f, -3.2f, -3.2f, -3.2f };

float CalcEnergyCompensation3(float** ppPaths, long lPaths, long lLength, float fFs)
{
    const long lWindow = std::min(long(double(fFs) * 4096.0 / 44100.0), lLength);
    std::vector<float> vSum(size_t(std::max(lWindow, 0L))), vAlternating(vSum);
    for (long lStart = 0, k = 0; lWindow > 0 && lStart < lLength; lStart += lWindow, ++k)
        for (long p = 0; p < lPaths; ++p) {
            const float* const pPath = ppPaths[p] + lStart;
            const float fSign = k & 1 ? 1.0f : -1.0f;
            for (long i = 0; i < std::min(lWindow, lLength - lStart); ++i) {
                vSum[size_t(i)] += pPath[i];
                vAlternating[size_t(i)] += fSign * pPath[i];
            }
        }
    const float fSize = std::sqrt(Vec::SumSquares(vSum.data(), vSum.size()) +
                                  Vec::SumSquares(vAlternating.data(), vAlternating.size()));
    const float fDecibels =
        10.1f + CInterpolator::GetInterpolatedValue(kRates, kCorrections, int(std::size(kRates)), fFs);
    return std::pow(10.0f, 0.05f * fDecibels) / (fSize > 0.0f ? fSize : 1.0f);
}
