/*
 * Teaches the gate a quiet tone as noise, then measures its gain with tones above and below the
 * learned threshold. The same gate runs through the whole case, so each step relies on the state
 * before it.
 */
#include "effects/dynamics/AutoNoiseGateFX.h"
#include "Run.h"
#include "dsp/Units.h"
#include <doctest/doctest.h>

TEST_CASE("Automatic gate: learns the noise, passes what is louder, and releases by how much louder it was")
{
    const auto play = [](AutoNoiseGateFX& gate, float fLevel, long lBlocks) {
        // 750 Hz has 64 frames to a period, so 512 frames repeat without a seam.
        std::vector<float> v = Sine(512, 750.0f, fLevel), vOut(512); // whole periods
        float *pIn = v.data(), *pOut = vOut.data();
        for (long i = 0; i < lBlocks; ++i)
            gate.Process(TProcessInfo(i * 512, 512, &pIn, &pOut));
        return Peak(vOut) / fLevel;
    };
    AutoNoiseGateFX gate(48000.0f, 1, 1, 512);
    gate.StartLearnMode();
    play(gate, 0.001f, 20);
    gate.StopLearnMode();
    // 0.001 is -60 dB; the threshold lands 13 dB above it.
    CHECK(gate.GetThreshold() == doctest::Approx(-47.0f).epsilon(0.002));
    CHECK(play(gate, 0.001f, 500) < 0.01f);
    for (const float fAbove : { 30.0f, 4.0f }) {
        CHECK(play(gate, GainFromDb(-47.0f + fAbove), 200) == doctest::Approx(1.0f));
        // A tone of -120 dB lies far below the threshold but isn't zero, so the gain can still be
        // measured.
        const float fAfter = play(gate, 1e-6f, 20); // 200 ms later
        CAPTURE(fAfter);
        CHECK((fAbove > 6.0f ? fAfter < 0.01f : fAfter > 0.5f));
    }

    // After a reset it knows the level, too, when the automatic mode is chosen while something plays
    gate.Reset();
    gate.SetReleaseMode(AutoNoiseGateFX::kFast);
    play(gate, GainFromDb(-37.0f), 400);
    gate.SetReleaseMode(AutoNoiseGateFX::kAutomatic);
    play(gate, GainFromDb(-37.0f), 2);
    CHECK(play(gate, 1e-6f, 20) < 0.01f);
}
