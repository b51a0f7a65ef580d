#pragma once
#include <array>
#include <memory>
#include <vector>

inline namespace vxdsp {

struct TBodyBand
{
    long m_lType = -1;                                 // a type of BiquadDesign.h; -1: none
    float m_fFreq = 0.0f, m_fQ = 1.0f, m_fGain = 0.0f; // Hz, dB
};

// The sound of an instrument's body
struct TBodyModel
{
    char const* m_pName;
    long m_lLength, m_lPeak; // impulse response at 44.1 kHz: frames, and the frame of the direct sound
    TBodyBand m_aBands[6];   // formants
};
inline constexpr long kBodyModels = 21; // the first one is no body, but an equalizer
extern const TBodyModel kBodies[kBodyModels];

// A body's impulse response
struct TBodyResponse
{
    std::vector<float> m_v;
    long m_lPeak = 0;
};
using TBodyResponses = std::array<TBodyResponse, kBodyModels>;
std::shared_ptr<TBodyResponses const> GetBodyResponses(float fFs); // shared by all at that rate
}
