#pragma once
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// Length of a feedback loop's tail, for hosts: frames until the sound is 60 dB softer. fMilliseconds: longest time of
// one round; fFeedback: gain of one round. Rounded up to whole seconds, so that few turns of a knob change the length
// and hosts needn't hear of the others.
inline long RingFrames(float fMilliseconds, float fFeedback, float fFs)
{
    const float fRounds = 1.0f + std::log(0.001f) / std::log(std::clamp(fFeedback, 0.001f, 0.99f));
    return long(std::ceil(0.001f * fMilliseconds * fRounds) * fFs);
}
}
