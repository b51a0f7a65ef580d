#pragma once
#include "platform/Lanes.h"
#include <algorithm>
#include <cstdint>

inline namespace vxdsp {

// How impulses become a wave
enum class EBlitStage { kSaw, kPulse, kTriangle };

// Integrates a block of impulses for one voice or for four side by side; TVoices says where values come from and go to.
// The integrators leak a little, so that no error stays. A saw or triangle that starts anew has its right level
// already: until its first impulses arrive it neither leaks nor falls.
template <EBlitStage eStage, class TVoices> void IntegrateBlits(TVoices& voices, long lFrames, long lBlock)
{
    using V = typename TVoices::TValue;
    constexpr long kHeldFrames = 3;
    const V vOne = V{} + 1.0f;
    V vOnce = voices.m_vOnce, vTwice = voices.m_vTwice;
    long i = 0;
    const auto run = [&](long lEnd, V vLeak, V vRate) {
        const V vLeak2 = vLeak * vLeak, vLeak3 = vLeak * vLeak2, vLeak4 = vLeak2 * vLeak2;
        // Integrates the four frames among themselves and adds the value before them last: the next four wait for that
        // one addition only
        const auto integrate = [&](V* p, V vBefore) {
            for (long k = 1; k < 4; ++k)
                p[k] += vLeak * p[k - 1];
            p[0] += vLeak * vBefore;
            p[1] += vLeak2 * vBefore;
            p[2] += vLeak3 * vBefore;
            p[3] += vLeak4 * vBefore;
        };
        const V vFall = eStage == EBlitStage::kTriangle ? V{} : vLeak * vRate, vRise = vLeak * vRate;
        const auto next = [&](long lCount) { // always computes four: the buffers go on beyond the block
            V av[4];
            voices.Impulses(i, av);
            for (V& v : av)
                v = vLeak * v - vFall;
            integrate(av, vOnce);
            vOnce = av[lCount - 1];
            if constexpr (eStage == EBlitStage::kTriangle) {
                for (V& v : av)
                    v *= vRise;
                integrate(av, vTwice);
                vTwice = av[lCount - 1];
            }
            for (long k = 0; k < lCount; ++k)
                voices.Put(i + k, av[k]);
            i += lCount;
        };
        if constexpr (requires { voices.PutTwo(i, TFloat8{}); }) // eight at a time: frames k and k + 4 side by side
            if (i + 8 <= lEnd) {
                const auto twice = [](TFloat4 v) { return Join8(v, v); };
                const TFloat8 avPowers[] = { twice(vLeak), twice(vLeak2), twice(vLeak3), twice(vLeak4) };
                const TFloat8 vFall2 = twice(vFall), vRise2 = twice(vRise);
                const auto integrateTwo = [&](TFloat8* p, TFloat4& vBefore) {
                    for (long k = 1; k < 4; ++k)
                        p[k] += avPowers[0] * p[k - 1];
                    const TFloat4 vMiddle = __builtin_shufflevector(p[3], p[3], 0, 1, 2, 3) + vLeak4 * vBefore;
                    const TFloat8 vBoth = Join8(vBefore, vMiddle);
                    for (long k = 0; k < 4; ++k)
                        p[k] += avPowers[k] * vBoth;
                    vBefore = __builtin_shufflevector(p[3], p[3], 4, 5, 6, 7);
                };
                const TVoices local = voices; // a copy that stays in registers
                V vOnceNow = vOnce, vTwiceNow = vTwice;
                long n = i;
                for (; n + 8 <= lEnd; n += 8) {
                    TFloat8 av[4];
                    local.Impulses(n, av);
                    for (TFloat8& v : av)
                        v = avPowers[0] * v - vFall2;
                    integrateTwo(av, vOnceNow);
                    if constexpr (eStage == EBlitStage::kTriangle) {
                        for (TFloat8& v : av)
                            v *= vRise2;
                        integrateTwo(av, vTwiceNow);
                    }
                    for (long k = 0; k < 4; ++k)
                        local.PutTwo(n + k, av[k]);
                }
                i = n;
                vOnce = vOnceNow;
                vTwice = vTwiceNow;
            }
        while (i + 4 <= lEnd)
            next(4);
        if (i < lEnd)
            next(lEnd - i);
    };
    for (long lStart = 0, lEnd, j = 0; lStart < lFrames; lStart = lEnd, ++j) {
        lEnd = std::min(lStart + lBlock, lFrames);
        for (; lEnd < lFrames && voices.KeepsStep(j); ++j)
            lEnd = std::min(lEnd + lBlock, lFrames);
        const V vStep = voices.Step(j);
        const V vLeak = 1.0f - (eStage == EBlitStage::kPulse ? 0.01f : 0.1f) * vStep;
        const V vRate = eStage == EBlitStage::kPulse ? V{} : eStage == EBlitStage::kSaw ? vStep : 4.0f * vStep;
        if (eStage != EBlitStage::kPulse && lStart < kHeldFrames && lFrames > kHeldFrames && voices.IsAnyNew())
            run(std::min(lEnd, kHeldFrames), voices.m_Anew ? vOne : vLeak, voices.m_Anew ? V{} : vRate);
        run(lEnd, vLeak, vRate);
    }
    voices.m_vOnce = vOnce;
    voices.m_vTwice = vTwice;
}

// Four voices for the kernels, which update the integrators
struct TBlitOscLanes
{
    const float* m_apImpulses[4];
    const float* m_pSteps; // four per control block
    float* m_pOutput;      // four per frame
    int32_t m_iFrames, m_iControlBlockSize;
    int32_t m_iLanes;   // this many lanes are written, the others keep their values
    int32_t m_aAnew[4]; // -1 where the wave starts anew, else 0
    float m_aOnce[4], m_aTwice[4];
};
extern "C" void ZUDOrarivo_CBlitOsc_Triangle(TBlitOscLanes* pLanes);
extern "C" void ZUDOrarivo_CBlitOsc_Saw(TBlitOscLanes* pLanes);
extern "C" void ZUDOrarivo_CBlitOsc_Pulse(TBlitOscLanes* pLanes);
}
