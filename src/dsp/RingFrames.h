#pragma once
#include <algorithm>
#include <cmath>

// Frames until what goes round in at most that many milliseconds is 60 dB softer. In whole seconds: hosts needn't hear
// of every turn of a knob.
inline long RingFrames(float fMilliseconds, float fFeedback, float fFs)
{
    const float fRounds = 1.0f + std::log(0.001f) / std::log(std::clamp(fFeedback, 0.001f, 0.99f));
    return long(std::ceil(0.001f * fMilliseconds * fRounds) * fFs);
}
