/*
 * Measures the tone stack from outside: an impulse goes through it and its level is read at single
 * frequencies, then a sine plays while knobs are turned. Both tests use one helper that feeds
 * CToneStack block by block and tells the shared CProcData the length of each block before
 * Process.
 */
#include "Sound.h"
#include "effects/amps/ToneStack.h"
#include <doctest/doctest.h>

using T = CToneStack;

static std::vector<float> Through(T& tone, CProcData& data, std::vector<float> v, long lBlock = 8192)
{
    // Input and output are one buffer, so blocks are processed in place, and the last may be
    // shorter: 250 samples in blocks of 100 run as 100, 100 and 50.
    for (size_t u = 0; u < v.size(); u += size_t(lBlock)) {
        tone.SetInput(0, &v[u]);
        tone.SetOutput(0, &v[u]);
        data.BeginBlock(std::min(lBlock, long(v.size() - u)));
        tone.Process();
    }
    return v;
}

TEST_CASE("Tone stack: passive at every setting, and each knob raises its own range")
{
    CProcData data(8192, 48000.0f, 0.0008f);
    struct TKnobs
    {
        float m_fBass, m_fMiddle, m_fTreble;
    };
    // Each call builds its own tone, so nothing is left from the setting before. The single 1
    // makes the output the impulse response.
    const auto level = [&](int iCircuit, TKnobs knobs, double dHz) {
        T tone(data, 1);
        tone.SetParameter(T::kCircuit, float(iCircuit), false);
        tone.SetParameter(T::kBass, knobs.m_fBass, false);
        tone.SetParameter(T::kMiddle, knobs.m_fMiddle, false);
        tone.SetParameter(T::kTreble, knobs.m_fTreble, false);
        tone.Reset();
        std::vector<float> v(48000);
        v[0] = 1.0f;
        return std::abs(ResponseAt(Through(tone, data, v), dHz / 48000.0));
    };
    for (int iCircuit : { 0, 1, 2 }) {
        CAPTURE(iCircuit);
        for (TKnobs knobs :
             { TKnobs{ 0, 0, 0 }, TKnobs{ 1, 1, 1 }, TKnobs{ 0, 1, 1 }, TKnobs{ 1, 0, 1 }, TKnobs{ 1, 1, 0 } })
            for (double dHz : { 30.0, 100.0, 500.0, 2000.0, 10000.0, 20000.0 })
                CHECK(level(iCircuit, knobs, dHz) < 1.0001);
        CHECK(level(iCircuit, { 1, 0.5f, 0.5f }, 60.0) > 2.0 * level(iCircuit, { 0, 0.5f, 0.5f }, 60.0));
        CHECK(level(iCircuit, { 0.2f, 1, 0.2f }, 400.0) > 1.3 * level(iCircuit, { 0.2f, 0, 0.2f }, 400.0));
        CHECK(level(iCircuit, { 0.5f, 0.5f, 1 }, 10000.0) > 3.0 * level(iCircuit, { 0.5f, 0.5f, 0 }, 10000.0));
    }
}

TEST_CASE("Tone stack: a turned knob glides, the same in all block lengths")
{
    CProcData data(8192, 48000.0f, 0.0008f);
    const std::vector<float> vSine = Sine(9600, 300.0f, 0.5f);
    const auto play = [&](long lBlock) {
        T tone(data, 1);
        Through(tone, data, vSine, lBlock);
        // The sine has already run once, so the knobs turn under a sounding signal, where a jump
        // would show as a sharp bend.
        tone.SetParameter(T::kBass, 1.0f, false);
        tone.SetParameter(T::kTreble, 0.0f, true);
        return Through(tone, data, vSine, lBlock);
    };
    const std::vector<float> v = play(8192);
    CHECK(LargestBend(v) < 2.0f * LargestBend(vSine));
    CHECK(Difference(v, play(100)) < 1e-6f);
}
