#pragma once
#include "Sound.h"
#include "framework/ProcessInfo.h"

// Magnitude of an impulse response at a frequency, in dB
inline double ResponsedB(const std::vector<float>& vImpulse, double dFreq, double dFs = 48000.0)
{
    return 20.0 * std::log10(std::abs(ResponseAt(vImpulse, dFreq / dFs)));
}

// The first output's answer to an impulse on the first input of a block effect with lChannels channels in place
template <class TFX>
std::vector<float> ImpulseOf(TFX& fx, long lFrames, long lChannels = 1, long lBlock = 300, long lPosition = 0)
{
    std::vector<float> vOut(size_t(lFrames), 0.0f), vRest(size_t(lFrames), 0.0f);
    vOut[0] = 1.0f;
    for (long i = 0; i < lFrames; i += lBlock) {
        std::vector<float*> vp(size_t(lChannels), vRest.data() + i);
        vp[0] = vOut.data() + i;
        TProcessInfo info(lPosition + i, std::min(lBlock, lFrames - i), vp.data(), vp.data());
        fx.Process(&info);
    }
    return vOut;
}
