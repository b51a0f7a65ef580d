/*
 * Judges from samples whether a sound starts abruptly, and looks up spectral peaks beside a bin.
 */
#include "quasar/audio/signals/SampleAnalysis.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

bool isSharpAttack(const float* pSamples, int iSamples, float fSampleRate)
{
    constexpr float kSeconds = 0.006f, kLeast = 0.003f;
    const int iHalf = iSamples / 2, iFirst = std::min(int(kSeconds * fSampleRate), iHalf);
    float fFirst = 0.0f, fPeak = 0.0f;
    for (int i = 0; i < iHalf; ++i) {
        fPeak = std::max(fPeak, std::abs(pSamples[i]));
        // At 48 kHz fFirst follows the running peak for about 288 samples and then stays.
        if (i < iFirst)
            fFirst = fPeak;
    }
    // The floor makes silence and near-silence answer false.
    return fFirst > kLeast && fFirst > 0.25f * fPeak;
}

void analysePrevPeaks(const std::vector<uint16_t>& vPeaks, int iBin, bool& bBelow, bool& bAbove)
{
    bBelow = std::binary_search(vPeaks.begin(), vPeaks.end(), iBin - 1);
    bAbove = std::binary_search(vPeaks.begin(), vPeaks.end(), iBin + 1);
}
}
