// Quasar's reverbs: nanoseconds a frame, in blocks of 64
#include "Timing.h"
#include "quasar/audio/effects/AmbienceReverb.h"
#include "quasar/audio/effects/QuasarConvolver.h"
#include <cmath>
#include <cstdio>
#include <vector>

using namespace QuasarAudioLib2;

int main()
{
    float aaf[2][kQuasarBlock];
    unsigned uSeed = 1;
    // The seed goes on from call to call, so each block gets other noise. A signed 32-bit number
    // times 2^-33 lies between -0.25 and 0.25.
    const auto fill = [&] {
        for (auto& af : aaf)
            for (float& f : af)
                f = float(int(uSeed = uSeed * 1664525u + 1013904223u)) * 0x1p-33f;
    };
    // The settings come by value: a moving time changes this copy and not the caller's. It grows
    // by 0.01 a call, and 30 runs of 400 calls add up to about 120.
    const auto measure = [&](char const* pWhat, AmbienceReverb::TSettings settings, bool bMoving = false) {
        AmbienceReverb reverb;
        reverb.reset(48000.0f);
        const double dTime = Nanoseconds(
            [&] {
                // The reverb works in place, so it needs new input for each call. The time for
                // that is part of the result.
                fill();
                if (bMoving)
                    settings.m_Room.m_fTime += 0.01f;
                reverb.process(settings, kQuasarBlock, aaf[0], aaf[1]);
            },
            400);
        std::printf("%-44s %6.1f ns\n", pWhat, dTime / kQuasarBlock);
    };
    AmbienceReverb::TSettings s;
    s.m_Room.m_fSize = 21.0f;
    for (const int iPairs : { 1, 33, 64 }) {
        s.m_Room.m_iPairs = iPairs;
        // The room decides how many frames can be computed at once
        for (int iSeed = 3966889; iSeed < 3966899; iSeed += 3) {
            char aText[64];
            std::snprintf(aText, sizeof aText, "%d lines, room %d", 2 * iPairs, iSeed);
            s.m_Room.m_iSeed = iSeed;
            measure(aText, s);
        }
        // Starts from s again for each variant, so the gate is measured at size 21 and not at 192.
        // The seed is the last one of the loop, 3966898.
        auto other = s;
        other.m_Room.m_fSize = 192.0f;
        measure("  as long as possible", other);
        other = s;
        other.m_fGate = 0.3f;
        measure("  gate", other);
        measure("  time moves", s, true);
    }

    for (const int iSeconds : { 2, 6 }) {
        std::vector<float> v(size_t(48000 * iSeconds), 0.001f);
        QuasarConvolver convolver(v.data(), v.data(), int(v.size()), 48000.0f);
        float aaOut[2][kQuasarBlock];
        const double dTime = Nanoseconds(
            [&] {
                fill();
                convolver.process_frames(aaf[0], aaf[1], aaOut[0], aaOut[1], kQuasarBlock);
            },
            2000);
        std::printf("convolution, %d s %27.1f ns\n", iSeconds, dTime / kQuasarBlock);
    }
    // The buffer last got noise of at most 0.25, so this is false and main returns 0.
    return aaf[0][0] == 1e9f;
}
