#pragma once
#include "Sound.h"
#include "framework/BasicFX.h"

// Runs a sound through an effect in place, cut into blocks; before each, change(first frame) may turn something
template <class F> TSound Play(CBasicFX& fx, TSound sound, long lBlock, F&& change)
{
    for (size_t uDone = 0; uDone < sound[0].size(); uDone += size_t(lBlock)) {
        change(uDone);
        std::vector<float*> vp;
        for (auto& v : sound)
            vp.push_back(v.data() + uDone);
        TProcessInfo info(long(uDone), std::min(lBlock, long(sound[0].size() - uDone)), vp.data(), vp.data());
        fx.Process(&info);
    }
    return sound;
}
inline TSound Play(CBasicFX& fx, const TSound& sound, long lBlock)
{
    return Play(fx, sound, lBlock, [](size_t) {});
}

inline TSound Impulses(size_t uFrames, float fLeft, float fRight)
{
    TSound sound(2, std::vector<float>(uFrames));
    sound[0][0] = fLeft;
    sound[1][0] = fRight;
    return sound;
}
