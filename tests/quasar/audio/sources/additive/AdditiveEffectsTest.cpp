/*
 * Runs each additive effect by itself on a note of 100 Hz and reads what it does to single
 * harmonics. Effect holds all that a process call needs; its constructor already processes one
 * block, so gains, frequencies and pans can be read straight away. Further calls of Run let time
 * pass, a millisecond for each block. Parameters, tables or the pitch can be changed in between,
 * but show only after the next Run.
 */
#include <doctest/doctest.h>
#include "AdditivePreset.h"
#include "quasar/audio/sources/additive/AdditiveEffect.h"

using namespace QuasarAudioLib2;

namespace {
// The cases ask for harmonics up to 50, and Mask in the last test keeps one bit of a uint64_t for
// each partial, so this may be neither much smaller nor any larger.
constexpr int kPartials = 64;

// An effect alone, for a note of 100 Hz
struct Effect
{
    Effect(AdditiveEffectType eType, std::array<float, 4> aParams) : m_eType(eType)
    {
        // A pair holds the values at the start and the end of a block. With both equal, nothing
        // moves because of the parameters alone.
        for (size_t i = 0; i < 4; ++i)
            m_aParams[i] = { aParams[i], aParams[i] };
        m_Slot.clear();
        Run();
    }
    void Run(int iBlocks = 1)
    {
        // The slot has to keep the same effect for as long as the type stays the same, or the
        // tests of movement would start over with each block.
        for (int i = 0; i < iBlocks; ++i)
            m_Slot.get(m_eType, m_Random)->process(m_aParams, { m_Preset, m_Random, m_fHz, 120.0f, 0.001f });
    }
    AdditiveEffect& operator*() { return *m_Slot.get(m_eType, m_Random); }
    // Of a harmonic, the first being 1
    float Gain(int n, bool bEnd = true)
    {
        // mulAmps multiplies what is there, so from ones the result is the gain itself. Harmonic n
        // is at index n - 1.
        float a[kPartials];
        std::fill_n(a, kPartials, 1.0f);
        (**this).mulAmps(bEnd, kPartials, a);
        return a[n - 1];
    }
    float Hz(int n, float fDeviation = 0.0f, bool bEnd = true)
    {
        // Deviations are counted in multiples of the fundamental: 0.05 adds 5 Hz at 100 Hz.
        float a[kPartials], aDeviations[kPartials];
        std::fill_n(aDeviations, kPartials, fDeviation);
        (**this).getHz(bEnd, kPartials, aDeviations, a);
        return a[n - 1];
    }
    float Pan(int n, bool bEnd = true)
    {
        float aHz[kPartials], a[kPartials];
        for (int i = 0; i < kPartials; ++i)
            aHz[i] = m_fHz * float(i + 1);
        (**this).getPans(bEnd, kPartials, aHz, a);
        return a[n - 1];
    }

    AdditiveEffectType m_eType;
    float m_fHz = 100.0f;
    ValuePair m_aParams[4];
    AdditivePreset m_Preset;
    VXRandomnessSource m_Random{ "Test", 7, true };
    AdditiveEffectSlot m_Slot;
};
// The table of cases stores plain function pointers, which can't carry the default arguments of
// the methods.
float GainOf(Effect& e, int n) { return e.Gain(n); }
float HzOf(Effect& e, int n) { return e.Hz(n); }
float PanOf(Effect& e, int n) { return e.Pan(n); }
}

TEST_CASE("Additive effects: what each does to levels, pitches and places")
{
    // A place of 57 / 120 is 440 Hz. For the comb, harmonic 22 is 2200 Hz, exactly five times
    // that, with a gain of 1 / (1 - 0.9) = 10; harmonic 11 is two and a half times that, with 1 /
    // (1 + 0.9). The low-pass has fallen to 0.01 at harmonic 44, ten times its cutoff. The EQ
    // gives a third of 18 dB, and 6 dB are a factor of 1.9953.
    const struct
    {
        char m_aWhat[48];
        AdditiveEffectType m_eType;
        std::array<float, 4> m_aParams;
        float (*m_pOf)(Effect&, int);
        int m_iHarmonic;
        // For pitches this is in Hz. Stretching by an octave doubles the distance from the first
        // harmonic, so the third goes from 300 to 100 + 2 * 200 = 500. Shifting by an octave adds
        // one fundamental to each instead, which makes it 400. The magnet takes 200 half-way to
        // 440, to 320.
        float m_fExpected;
    } aCases[] = {
        { "Pulse/Saw: a saw", kAdditiveAmpVA, { 1, 0, 0.5f, 0.5f }, GainOf, 5, 0.2f },
        { "all alike", kAdditiveAmpVA, { 1, 0, 0.5f, 1 }, GainOf, 5, 1.0f },
        { "a square has no even ones", kAdditiveAmpVA, { 0, 0, 0.5f, 0.5f }, GainOf, 6, 0.0f },
        { "but odd ones", kAdditiveAmpVA, { 0, 0, 0.5f, 0.5f }, GainOf, 5, 0.2f },
        { "half-way to every third", kAdditiveAmpVA, { 0.35930411f, 0, 0.5f, 1 }, GainOf, 2, 0.5f },
        { "which is half there", kAdditiveAmpVA, { 0.35930411f, 0, 0.5f, 1 }, GainOf, 3, 0.5f },
        { "where both meet, nothing", kAdditiveAmpVA, { 0.35930411f, 0, 0.5f, 1 }, GainOf, 6, 0.0f },
        { "only odd ones", kAdditiveAmpVA, { 1, 0, 0, 1 }, GainOf, 3, 2.0f },
        { "sync at two octaves: every fourth", kAdditiveAmpVA, { 1, 0.5f, 0.5f, 1 }, GainOf, 8, 4.0f },
        { "and none else", kAdditiveAmpVA, { 1, 0.5f, 0.5f, 1 }, GainOf, 3, 0.0f },
        { "sync at a fifth", kAdditiveAmpVA, { 1, 7 / 48.0f, 0.5f, 1 }, GainOf, 1, 0.8684f },
        { "Saw+Noise: no noise", kAdditiveAmpNoise, { 0, 0.5f, 0, 0.5f }, GainOf, 4, 0.25f },
        { "Simplify", kAdditiveAmpSimplify, { 1, 1, 1 }, GainOf, 4, 1.0f },
        { "Beating: every third is off", kAdditiveDissBeating, { 0.75f, 0.1f, 0 }, HzOf, 3, 350.0f },
        { "the others are right", kAdditiveDissBeating, { 0.75f, 0.1f, 0 }, HzOf, 4, 400.0f },
        { "tuned: down to the next", kAdditiveDissBeating, { 0.5f, 0, 1 }, HzOf, 2, 100.0f },
        { "Stretch by an octave", kAdditiveDissStretch, { 0.575f, 0 }, HzOf, 3, 500.0f },
        { "as strings", kAdditiveDissStretch, { 0.5f, 0.02f }, HzOf, 50, 100.0f * (50 + 0.03125f) },
        { "Shift up an octave: by one pitch", kAdditiveDissShift, { 0.5f + 12 / 144.0f, 0.5f }, HzOf, 3, 400.0f },
        { "Shift up by 10 kHz", kAdditiveDissShift, { 0.5f, 1 }, HzOf, 2, 10200.0f },
        { "Magnet: half-way to 440 Hz", kAdditiveDissCentroid, { 0.5f, 57 / 120.0f }, HzOf, 2, 320.0f },
        { "Noise: low ones are right", kAdditiveDissNoise, { 1, 0.5f, 0, 0.5f }, HzOf, 32, 3200.0f },
        { "Auto Pan without an amount", kAdditiveEffAutopan, { 0, 0, 0, 1 }, PanOf, 7, 0.5f },
        { "Strum: the one that is struck", kAdditiveEffStrum, { 1, 0.25f, 0.5f, 0 }, GainOf, 17, 1.0f },
        { "and not its neighbour", kAdditiveEffStrum, { 1, 0.25f, 0.5f, 0 }, GainOf, 18, 0.0f },
        { "a wider one", kAdditiveEffStrum, { 1, 0.25f, 0.5f, 0.125f }, GainOf, 18, 0.5f },
        { "EQ: 18 dB at most, a third is heard", kAdditiveEffEq, { 0, 1, 0.5f, 0.5f }, GainOf, 3, 1.9953f },
        { "between two bands", kAdditiveEffEq, { 0, 1, 0.5f, 0.5f }, GainOf, 9, 1.4976f },
        { "the middle is flat", kAdditiveEffEq, { 0, 1, 0.5f, 0.5f }, GainOf, 20, 1.0f },
        { "Comb: without feedback", kAdditiveEffComb, { 1, 0, 0.5f, 0.5f }, GainOf, 9, 1.0f },
        { "its frequency", kAdditiveEffComb, { 1, 0, 57 / 120.0f, 1 }, GainOf, 22, 10.0f },
        { "and between", kAdditiveEffComb, { 1, 0, 57 / 120.0f, 1 }, GainOf, 11, 1 / 1.9f },
        { "damped", kAdditiveEffComb, { 1, 0.5f, 0.5f, 0.5f }, GainOf, 9, 1 / 3.0f },
        { "Filter: low-pass", kAdditiveEffFilter, { 1, 0, 57 / 120.0f, 0 }, GainOf, 3, 1.0f },
        { "above its cutoff", kAdditiveEffFilter, { 1, 0, 57 / 120.0f, 0 }, GainOf, 44, 0.01f },
        { "high-pass", kAdditiveEffFilter, { 1, 1, 57 / 120.0f, 0 }, GainOf, 44, 1.0f },
        { "resonance", kAdditiveEffFilter, { 1, 0.5f, 57 / 120.0f, 1 }, GainOf, 4, 5 * 0.8264f },
        { "Ripples: one of four is silent", kAdditiveEffReverb, { 1, 0, 0.1797f, 0 }, GainOf, 8, 0.0f },
        { "and one as loud as before", kAdditiveEffReverb, { 1, 0, 0.1797f, 0 }, GainOf, 6, 1.0f },
        { "of even harmonics", kAdditiveEffReverb, { 1, 0.3f, 0.1797f, 0 }, GainOf, 5, 1.0f },
        { "below 400 Hz", kAdditiveEffReverb, { 1, 0.6f, 0.1797f, 0 }, GainOf, 8, 1.0f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        Effect effect(c.m_eType, c.m_aParams);
        // Approx adds 1 to the larger number before it applies epsilon. Near silence the tolerance
        // is therefore about 0.002, but about 20 Hz at 10200 Hz.
        CHECK(c.m_pOf(effect, c.m_iHarmonic) == doctest::Approx(double(c.m_fExpected)).epsilon(0.002));
    }
}

TEST_CASE("Additive effects: tables of levels, pitches and places")
{
    const auto Make = [](AdditiveEffectType eType, std::array<float, 4> aParams) {
        auto pEffect = std::make_unique<Effect>(eType, aParams);
        for (int iTable = 0; iTable < 6; ++iTable)
            for (int i = 0; i < 600; ++i) {
                // The first set of rows is constant along the harmonics and tells the table that
                // was read, 0.1 for the first; the second set tells the harmonic. Each expected
                // number below thus shows which entries went into it.
                pEffect->m_Preset.m_aaRows[0][iTable][i] = 0.1f * float(iTable + 1);
                pEffect->m_Preset.m_aaRows[1][iTable][i] = float(i + 1);
            }
        // The constructor ran its block before the tables were filled, so another one is needed.
        pEffect->Run();
        return pEffect;
    };
    CHECK(Make(kAdditiveAmpHarmonic, { 0, 0, 0, 0 })->Gain(3) == doctest::Approx(0.4 * 0.5 * 0.6 * 0.2 * 8));
    // The second parameter moves one of the four factors from the first set to the second: 0.5
    // becomes 3, the number of the harmonic.
    CHECK(Make(kAdditiveAmpHarmonic, { 0, 1, 0, 0 })->Gain(3) == doctest::Approx(0.4 * 3 * 0.6 * 0.2 * 8));
    // Half of each set: 0.5 * 0.1 + 0.5 * 3.
    CHECK(Make(kAdditiveAmpBright, { 0.5f })->Gain(3) == doctest::Approx(0.05 + 1.5));
    CHECK(Make(kAdditiveAmp5Mul, {})->Gain(3) == doctest::Approx(0.3));
    // 100 Hz times the table's 0.3 plus the deviation of 0.05.
    CHECK(Make(kAdditiveDissHarm, {})->Hz(2, 0.05f) == doctest::Approx(35));
    CHECK(Make(kAdditiveDissDblOdd, {})->Hz(2) == doctest::Approx(20));
    CHECK(Make(kAdditiveDissUnison, { 1 })->Hz(2) == doctest::Approx(200));
    CHECK(Make(kAdditiveDiss1245, {})->Hz(2) == doctest::Approx(10));
    for (int i = 0; i < 3; ++i) {
        // Counts on these three types following each other in the enum, in the order of their
        // tables. They move partials only and leave the levels alone.
        const auto pEffect = Make(AdditiveEffectType(kAdditiveEffBright + i), {});
        CHECK(pEffect->Pan(2) == doctest::Approx(0.1 * (i + 1)));
        CHECK(pEffect->Gain(2) == 1.0f);
    }
}

TEST_CASE("Additive effects: what moves by itself")
{
    Effect steps(kAdditiveAmpNoise, { 1, 0.5f, 0, 1 }); // a beat: 500 blocks
    const float fFirst = steps.Gain(5);
    CHECK(steps.Gain(6) != fFirst);
    // With the constructor's block this makes 491, still inside the first beat. The 20 blocks
    // after it cross its end at 500.
    steps.Run(490);
    CHECK(steps.Gain(5) == fFirst);
    steps.Run(20);
    const float fSecond = steps.Gain(5);
    CHECK(fSecond != fFirst);
    steps.m_aParams[2] = { 1, 1 }; // glides all the time
    steps.Run(100);
    const float fNear = steps.Gain(5);
    steps.Run(100);
    // The glide is linear and counts from the start of the beat, not from when it was switched on.
    // fNear is about 110 blocks into it, so another 100 must add 100 / 110 of the way covered by
    // then.
    CHECK(steps.Gain(5) - fNear == doctest::Approx(double(fNear - fSecond) * 100 / 110).epsilon(0.05));
    CHECK(steps.Gain(5, false) != steps.Gain(5));

    Effect pitches(kAdditiveDissNoise, { 1, 0.5f, 0, 0 });
    float fMost = 0.0f;
    for (int n = 1; n <= kPartials; ++n)
        fMost = std::max(fMost, std::abs(pitches.Hz(n) - 100.0f * float(n)));
    // Partials stray by half a fundamental at most, 50 Hz here, and among 64 of them one should
    // come close to it.
    CHECK(fMost > 40.0f);
    CHECK(fMost <= 50.0f);

    // A turn in 250 ms: places go from one side to the other
    const float fRate = 0.5094f; // 219.87 v^6 + 0.13 v = 4 Hz
    for (const bool bSpread : { false, true }) {
        Effect places(bSpread ? kAdditiveEffSpread : kAdditiveEffAutopan, { 1, 0, fRate, 0 });
        float fLowest = 1.0f, fHighest = 0.0f;
        for (int i = 0; i < 250; ++i) {
            places.Run();
            fLowest = std::min(fLowest, places.Pan(1));
            fHighest = std::max(fHighest, places.Pan(1));
            // Auto Pan moves all partials together at first, whereas Spread sends the second one
            // to the opposite side of the first.
            CHECK(places.Pan(2) == doctest::Approx(double(bSpread ? 1.0f - places.Pan(1) : places.Pan(1))));
        }
        CHECK(fLowest < 0.01f);
        CHECK(fHighest > 0.99f);
        places.m_aParams[3] = { 0.05f, 0.05f }; // waves over the pitches
        places.Run();
        CHECK(std::abs(places.Pan(3) - places.Pan(1)) > 0.01f);
    }

    Effect strum(kAdditiveEffStrum, { 1, 0.25f, 0.5f, 0 }); // 0.373 s to a tenth
    // The struck harmonic fits 1 + 64 * v: 17 for 0.25 and 33 for 0.5. The move strikes 33, which
    // stays at full level as long as the place rests there, while 17 is let go and dies away.
    strum.m_aParams[1] = { 0.5f, 0.5f };
    strum.Run(373);
    CHECK(strum.Gain(17) == doctest::Approx(0.1).epsilon(0.02));
    CHECK(strum.Gain(33) == 1.0f);

    Effect ripples(kAdditiveEffReverb, { 1, 1, 0, 0.5f }); // random partials, others with each pitch
    const auto Mask = [&] {
        uint64_t u = 0;
        // Bit n - 1 says that harmonic n passes unchanged, so a single comparison covers the whole
        // choice.
        for (int n = 1; n <= kPartials; ++n)
            u |= uint64_t(ripples.Gain(n) == 1.0f) << (n - 1);
        return u;
    };
    const uint64_t uFirst = Mask();
    ripples.Run(5);
    CHECK(Mask() == uFirst);
    // A single Hertz is enough for another choice, while the five blocks at the same pitch had to
    // keep the first one.
    ripples.m_fHz = 101.0f;
    ripples.Run();
    CHECK(Mask() != uFirst);
}
