#pragma once
#include <array>

inline namespace vxdsp {

// The band limit of one channel: two equal low passes, always delayed by two samples. A new cutoff glides.
class RoomSimulatorBWFilter
{
public:
    explicit RoomSimulatorBWFilter(float fFs);

    void SetCutoff(float fHz); // 2500 to 16000; above, everything passes; 0: nothing does
    void Reset();
    void Process(float* pInOut, long lFrames);

private:
    using TCoeffs = std::array<float, 5>; // for the last three inputs and the last two outputs
    static constexpr TCoeffs kPass = { 0.0f, 1.0f, 0.0f, 0.0f, 0.0f };

    void Pass(float* p, long lFrames); // the same for kPass, quicker

    float m_fFs;
    long m_lGlide;
    long m_lGlideLeft = 0;
    TCoeffs m_aTarget, m_aCurrent;
    std::array<float, 6> m_aState{}; // the last two samples before, between and behind the filters
};
}
