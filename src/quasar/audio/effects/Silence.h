#pragma once
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

// For effects with a tail: once in- and output have been silent for as long as the effect remembers, it may rest
inline bool IsSilent(const float* pLeft, const float* pRight, int iFrames)
{
    float f = 0.0f;
    for (int i = 0; i < iFrames; ++i)
        f = std::max({ f, std::abs(pLeft[i]), std::abs(pRight[i]) });
    return f < 1e-8f;
}

} // namespace QuasarAudioLib2
