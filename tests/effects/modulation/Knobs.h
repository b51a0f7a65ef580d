#pragma once
#include "effects/dynamics/Run.h"

// Turns one setting ten times a second while a low sine plays, and answers the largest bend that it makes: a click
// stands out. `turn(settings, value from 0 to 1)` changes the setting.
template <class FX, class TSettings, class F> float BendOfKnob(FX& fx, const TSettings& settings, F&& turn)
{
    uint32_t uRandom = 1;
    fx.Coefficients(settings);
    fx.Reset();
    const TSound out = Run(fx, TSound(size_t(fx.GetNumInputs()), Sine(96000, 200.0f, 0.5f)), { 480 }, [&](long lFrame) {
        if (lFrame % 4800 || lFrame == 0)
            return;
        TSettings s = settings;
        uRandom = uRandom * 1664525u + 1013904223u;
        turn(s, float(uRandom >> 8) * 0x1p-24f);
        fx.Coefficients(s);
    });
    float fBend = 0.0f;
    for (const auto& v : out)
        KeepLargest(fBend, LargestBend(v, 4000));
    return fBend;
}
