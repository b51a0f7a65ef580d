#pragma once
#include "dsp/synthfilters/circuits/Saturation.h"

inline namespace vxdsp {

template <class V> struct TSteepState
{
    V s1[5], s2[5];
};

// Ten poles: five state-variable sections in series. The last two carry the resonance, as a damping, which grows with
// the driven level, so that it stays bounded. Each output is input times a factor plus what the state alone gives, so
// that the sections hardly wait for each other.
template <bool bHighPass, class V, class TC> V SteepSample(V vIn, TSteepState<V>& s, const TC& c)
{
    const auto g = c.m_fCutoff;
    V x = vIn;
    const auto finish = [&](int i, V vNorm, V vRest) { // high = vNorm x - vRest
        const V vHigh = vNorm * x - vRest;
        const V vBand = g * vHigh + s.s1[i];
        const V vLow = (g * g * vNorm) * x + (s.s2[i] + g * (s.s1[i] - g * vRest));
        s.s1[i] = g * vHigh + vBand;
        s.s2[i] = g * vBand + vLow;
        x = bHighPass ? vHigh : vLow;
    };
    constexpr float aDamping[3] = { 1.0f, 2.0f, 1.0f };
    for (int i = 0; i < 3; ++i) {
        const auto k = g + aDamping[i], fNorm = 1.0f / (1.0f + g * k);
        finish(i, V{} + fNorm, fNorm * (k * s.s1[i] + s.s2[i]));
    }
    const auto k = g + c.m_fResonance;
    for (int i = 3; i < 5; ++i) { // the damping grows by level / under
        const V s1 = s.s1[i], vDriven = c.m_fDrive * s1;
        const V vLevel = 8.0f * vDriven * vDriven, vUnder = 9.0f * vDriven * vDriven + 27.0f;
        const V vInv = 1.0f / (vUnder * (1.0f + g * k) + g * vLevel), vNorm = vUnder * vInv;
        finish(i, vNorm, vNorm * (k * s1 + s.s2[i]) + vInv * vLevel * s1);
    }
    return x;
}
}
