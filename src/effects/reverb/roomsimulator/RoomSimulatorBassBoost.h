#pragma once
#include <array>
#include <vector>

inline namespace vxdsp {

// A low shelf on all channels, always delayed by one sample. Its changes glide.
class RoomSimulatorBassBoost
{
public:
    RoomSimulatorBassBoost(float fFs, long lChannels);

    void Set(float fGainDb, float fEdgeHz); // -20 to 20, 25 to 1000
    void Reset();
    void Process(float* const* ppInOut, long lFrames);

private:
    struct TState
    {
        float m_fIn = 0.0f, m_fLow = 0.0f;
    };
    const float m_fFs;
    const long m_lGlide;
    long m_lGlideLeft = 0;
    std::array<float, 2> m_aTarget{}, m_aCurrent{}; // of the input and of the feedback
    std::vector<TState> m_vStates;
};
}
