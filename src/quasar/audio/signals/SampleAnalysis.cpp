#include "quasar/audio/signals/SampleAnalysis.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

bool isSharpAttack(const float* pSamples, int iSamples, float fSampleRate)
{
    // Low-pass at 200 Hz with a Q of 1
    const double w = 2 * 3.14159265358979 * 200 / fSampleRate, dAlpha = std::sin(w) / 2, a0 = 1 + dAlpha;
    const float b0 = float((1 - std::cos(w)) / 2 / a0), b1 = float((1 - std::cos(w)) / a0);
    const float a1 = float(-2 * std::cos(w) / a0), a2 = float((1 - dAlpha) / a0);
    const int iHalf = iSamples / 2;
    const float fFall = 1 / fSampleRate, fMaxRise = iHalf ? 2.0f / float(iSamples) : 1000.0f; // per sample

    float z1 = 0, z2 = 0, fPeak = 0;
    for (int i = 0; i < iHalf; ++i) {
        const float x = pSamples[i], y = b0 * x + z1;
        z1 = b1 * x - a1 * y + z2;
        z2 = b0 * x - a2 * y;
        fPeak -= fFall;
        fPeak = std::max(fPeak + std::clamp(std::abs(y) - fPeak, 0.0f, fMaxRise), 0.0f);
    }
    return fPeak > 0.25f;
}

void analysePrevPeaks(const std::vector<uint16_t>& vPeaks, int iBin, bool& bBelow, bool& bAbove)
{
    bBelow = std::binary_search(vPeaks.begin(), vPeaks.end(), iBin - 1);
    bAbove = std::binary_search(vPeaks.begin(), vPeaks.end(), iBin + 1);
}
}
