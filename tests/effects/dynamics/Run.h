#pragma once
#include "framework/BasicFX.h"
#include <algorithm>
#include <cmath>
#include <cstdint>
#include <vector>

using TSound = std::vector<std::vector<float>>;         // channels

// Plays a sound through an effect in blocks of the given lengths, over and over
inline TSound Run(CBasicFX& fx, TSound sound, std::vector<long> vBlocks = { 512 })
{
    TSound out(size_t(fx.GetNumOutputs()), std::vector<float>(sound[0].size()));
    const long lTotal = long(sound[0].size());
    for (long i = 0, n = 0; i < lTotal; ++n) {
        const long lFrames = std::min(vBlocks[size_t(n) % vBlocks.size()], lTotal - i);
        std::vector<float*> vIn, vOut;
        for (auto& channel : sound)
            vIn.push_back(channel.data() + i);
        for (auto& channel : out)
            vOut.push_back(channel.data() + i);
        TProcessInfo info(i, lFrames, vIn.data(), vOut.data());
        fx.Process(&info);
        i += lFrames;
    }
    return out;
}

inline std::vector<float> Sine(long lFrames, float fHz, float fLevel, float fFs = 48000.0f)
{
    std::vector<float> v(static_cast<size_t>(lFrames));
    for (size_t i = 0; i < v.size(); ++i)
        v[i] = fLevel * float(std::sin(2.0 * M_PI * fHz * double(i) / fFs));
    return v;
}

inline std::vector<float> Noise(long lFrames, float fLevel, uint32_t uSeed = 1)
{
    std::vector<float> v(static_cast<size_t>(lFrames));
    for (float& f : v) {
        uSeed = uSeed * 1664525u + 1013904223u;
        f = fLevel * (float(uSeed >> 8) / 8388608.0f - 1.0f);
    }
    return v;
}

inline float Peak(const std::vector<float>& v, size_t uFrom = 0, size_t uTo = size_t(-1))
{
    float f = 0.0f;
    for (size_t i = uFrom; i < std::min(uTo, v.size()); ++i)
        f = std::max(f, std::abs(v[i]));
    return f;
}

inline float Difference(const TSound& a, const TSound& b)
{
    float f = 0.0f;
    for (size_t c = 0; c < a.size(); ++c)
        for (size_t i = 0; i < a[c].size(); ++i)
            f = std::max(f, std::abs(a[c][i] - b[c][i]));
    return f;
}
