/*
 * Translates six knobs into physical units and runs the block in place through input gain,
 * compressor and output gain, in this order, so the input gain also decides how far the signal
 * exceeds the threshold.
 */
#include "quasar/audio/effects/KACompressorPower.h"
#include <cmath>

namespace QuasarAudioLib2 {

void KACompressorPower::reset(float fSampleRate)
{
    m_fSampleRate = fSampleRate;
    m_Compressor.reset(fSampleRate);
    m_Input.reset();
    m_Output.reset();
}

void KACompressorPower::process(float* pLeft, float* pRight, int iFrames, const SProcessParams& params, float, double)
{
    enum { kAttack, kRelease, kThreshold, kRatio, kInputGain, kOutputGain };
    // An exponential curve from fMin to fMax
    const auto range = [](float v, float fMin, float fMax, float fBase) {
        // v = 0 gives fMin and 1 gives fMax, with fine steps at the low end: attack at 0.5 is 5 +
        // 195 * 19 / 399, about 14 ms.
        return fMin + (fMax - fMin) * (std::pow(fBase, v) - 1.0f) / (fBase - 1.0f);
    };
    // From -12 to +24 dB; a third of the way is 0 dB.
    const auto gain = [](float v) { return std::pow(10.0f, (36.0f * v - 12.0f) / 20.0f); };
    const float fAttack = range(Param(kAttack, params), 5.0f, 200.0f, 400.0f),
                fRelease = range(Param(kRelease, params), 10.0f, 2000.0f, 400.0f),
                fThreshold = 40.0f * Param(kThreshold, params) - 40.0f,
                fRatio = range(Param(kRatio, params), 1.1f, 10.0f, 200.0f);
    m_Input.Apply(gain(Param(kInputGain, params)), iFrames, pLeft, pRight);
    m_Compressor.process(SettingValue(0) > 0.0f, fAttack, fRelease, fThreshold, fRatio, 12.0f, iFrames, pLeft, pRight);
    m_Output.Apply(gain(Param(kOutputGain, params)), iFrames, pLeft, pRight);
}

} // namespace QuasarAudioLib2
