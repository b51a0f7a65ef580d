#pragma once
#include <span>
#include <vector>

inline namespace vxdsp {

// A spring's response, scaled to the usual loudness
struct TSpringRecord
{
    float m_fFs;
    std::vector<float> m_vSamples;
};

// Four springs that need no file: bright, mellow, vintage, and a boutique one at the full rate. Made at the first call,
// which takes a while.
std::span<const TSpringRecord> BuiltInSprings();
}
