#pragma once
#include "Sound.h"
#include "framework/BasicFX.h"

// Plays a sound through an effect in blocks of the given lengths, over and over. `change(first frame)` may turn
// something before each block.
template <class F> TSound Run(CBasicFX& fx, TSound sound, std::vector<long> vBlocks, F&& change)
{
    TSound out(size_t(fx.GetNumOutputs()), std::vector<float>(sound[0].size()));
    const long lTotal = long(sound[0].size());
    for (long i = 0, n = 0; i < lTotal; ++n) {
        change(i);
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
inline TSound Run(CBasicFX& fx, TSound sound, std::vector<long> vBlocks = { 512 })
{
    return Run(fx, std::move(sound), std::move(vBlocks), [](long) {});
}
