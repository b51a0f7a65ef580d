#pragma once
#include <array>
#include <vector>

inline namespace vxdsp {

// One early reflection of the left input and one of the right. The pan lies between the left output (0) and the right
// one (1); a few lie beyond.
struct TReflection
{
    struct TTap
    {
        double m_dTime, m_dGain, m_dPan; // ms
    };
    TTap m_Left, m_Right;
};
constexpr int kNumRoomTypes = 23;
constexpr long kMaxReflections = 20;

// By room type. The first call computes them, so constructors make it, not the audio thread.
const std::array<std::vector<TReflection>, kNumRoomTypes>& ReflectionPatterns();
}
