/*
 * Plays a phase distortion oscillator and two formant FM oscillators and measures the sound:
 * single values of a cycle, pitch in cents, levels of partials and the noise floor. The measured
 * stretches are mostly chosen to hold a whole number of cycles, which puts a partial exactly on
 * the frequency asked for. Both FM classes go through one templated body, so what is asked of one
 * is asked of the other. Settings are made before the frames that they should shape are run.
 */
#include "dsp/oscillators/FFMOsc.h"
#include "dsp/oscillators/FFMOscLight.h"
#include "dsp/oscillators/Listen.h"
#include "dsp/oscillators/PDOsc.h"
#include <doctest/doctest.h>

TEST_CASE("Phase distortion: shapes")
{
    // Output after so many frames of a cycle of 1600, from the rising zero crossing
    const struct { float m_fAsymmetry, m_fTukey, m_fSlope; long m_lFrame; float m_fValue; } aCases[] = {
        { 0.0f, 0.0f, 0.0f, 400, 1.0f },  { 0.0f, 0.0f, 0.0f, 800, 0.0f }, { 0.0f, 0.0f, 0.0f, 1200, -1.0f },
        { 0.0f, 0.0f, 0.0f, 133, 0.5f },
        { 0.5f, 0.0f, 0.0f, 200, 1.0f },                // rises in a quarter of the cycle, falls in the rest
        { 0.5f, 0.0f, 0.0f, 1400, -1.0f },
        { 0.0f, 1.0f, 0.0f, 40, 1.0f }, { 0.0f, 1.0f, 0.0f, 760, 1.0f },   // flat nearly all the way
        { 0.0f, 0.0f, 0.5f, 100, 0.728f },              // steeper than the sine's 0.383
    };
    for (const long lMode : { 0L, 1L }) {
        for (const auto& c : aCases) {
            CAPTURE(c.m_fAsymmetry);
            CAPTURE(c.m_lFrame);
            TRig rig;
            CPDOsc osc(rig.m_Data);
            osc.SetAntiAliasMode(lMode);
            osc.SetAsymmetry(c.m_fAsymmetry);
            osc.SetTukey(c.m_fTukey);
            osc.SetSlope(c.m_fSlope);
            // The pitch is expected from the Hertz alone: 48000 / 30 = 1600 frames for a cycle, so
            // frame 400 is a quarter of it and frame 133 about 30 degrees, where a sine is 0.5.
            osc.SetSemitone(-40.0f);
            osc.SetHertz(30.0f);
            osc.SetStartPhase(0.0f);
            osc.Start();
            CHECK(osc.GetPhase() == doctest::Approx(0.0).epsilon(1e-5));
            CHECK(std::abs(rig.Run(osc, c.m_lFrame, { 100 }).back() - c.m_fValue) < 0.03f);
            float aGraph[1600];
            REQUIRE(osc.GetGraphData(aGraph, 1600));
            CHECK(std::abs(aGraph[c.m_lFrame] - c.m_fValue) < 0.03f);
        }
    }
}

TEST_CASE("Phase distortion: high notes lose the sharp shapes, and stay in tune")
{
    for (const long lCycles : { 11L, 5001L }) {
        TRig rig;
        CPDOsc osc(rig.m_Data);
        osc.SetAsymmetry(0.8f);
        osc.SetTukey(1.0f);
        osc.SetSemitone(-40.0f);
        // Gives exactly lCycles periods in 32768 frames: 16 Hz for 11 and 7326 Hz for 5001. Odd
        // counts share no factor with the power of two, so no two frames of the stretch have the
        // same phase.
        osc.SetHertz(float(lCycles) * 48000.0f / 32768.0f);
        const auto v = rig.Run(osc, 32768, { 512, 3 });
        CHECK(std::abs(CentsOff(v, double(lCycles) / 32768.0)) < 0.02);
        CHECK(NoiseFloorDb(v, lCycles, 0.5) < -55.0);
    }
}

template <class TOsc> static void SetUp(TOsc& osc, float fFormant, float fModulation)
{
    osc.SetModulationBaseValue(TOsc::kFormant, fFormant);
    osc.SetModulationBaseValue(TOsc::kFMBtoA, fModulation);
    osc.SetModulationBaseValue(TOsc::kAsymmetryA, 0.3f);
    osc.SetModulationBaseValue(TOsc::kMix, 0.6f);
}

template <class TOsc> static void CheckFormantOsc(float fHarmonicOffset)
{
    TRig rig;
    { // The formant alone: harmonic 3 in full, its neighbours at a quarter, in tune
        TOsc osc(rig.m_Data);
        // Both classes should land on harmonic 3: CFFMOsc gets 3 - 0 = 3 and CFFMOscLight 3 - 1 =
        // 2, as its values start one lower.
        osc.SetModulationBaseValue(TOsc::kFormant, 3.0f - fHarmonicOffset);
        osc.SetModulationBaseValue(TOsc::kMix, 1.0f);
        if constexpr (std::is_same_v<TOsc, CFFMOscLight>)
            osc.SetModulationScale(TOsc::kFormant, 1.0f);
        osc.SetSemitone(-40.0f);
        osc.SetHertz(101.0f * 48000.0f / 32768.0f);
        rig.Run(osc, 4800);
        const auto v = rig.Run(osc, 32768, { 512, 100 });
        CHECK(std::abs(CentsOff(v, 303.0 / 32768.0)) < 0.02);
        // Approx adds 1 to the larger value before it multiplies by epsilon, so 0.02 allows 0.02
        // at level 0, 0.025 at 0.25 and 0.04 at 1.
        const float aLevels[] = { 0.0f, 0.25f, 1.0f, 0.25f, 0.0f };
        for (long n = 1; n <= 5; ++n)
            CHECK(std::abs(Partial(v.data(), 32768, double(101 * n) / 32768.0)) ==
                  doctest::Approx(aLevels[n - 1]).epsilon(0.02));
    }
    { // Wave A alone
        TOsc osc(rig.m_Data);
        osc.SetSemitone(69.0f);
        const auto v = rig.Run(osc, 48000);
        CHECK(std::abs(Partial(v.data(), 48000, 440.0 / 48000.0)) == doctest::Approx(1.0).epsilon(0.01));
        CHECK(std::abs(CentsOff(v, 440.0 / 48000.0)) < 0.02);
    }
    { // A note has its own sound from the first frame on, whatever was played before
        TOsc osc(rig.m_Data), used(rig.m_Data);
        SetUp(used, 1.5f, 0.3f);
        used.Start();
        rig.Run(used, 512);
        // Both get the same settings and start phase before Start, so anything left of the 512
        // frames played with other settings would show as a difference.
        for (TOsc* p : { &osc, &used }) {
            SetUp(*p, 0.2f, 0.1f);
            p->SetStartPhase(0.0f);
            p->Start();
        }
        CHECK(Difference(rig.Run(osc, 512), rig.Run(used, 512)) < 1e-5f);
    }
    // Four voices at once sound like one by one; the modulated phases are chaotic, so they may drift apart slowly
    for (const long lCount : { 4L, 2L }) {
        std::vector<float> vBlock(4 * 512, 7.0f), vMod(4 * 16, 0.1f);
        std::vector<std::unique_ptr<TOsc>> vOscs, vSingles;
        ICGen* apNodes[4] = {};
        for (long k = 0; k < lCount; ++k) {
            for (auto* pv : { &vOscs, &vSingles }) {
                pv->push_back(std::make_unique<TOsc>(rig.m_Data));
                SetUp(*pv->back(), 0.2f * float(k), 0.05f);
                pv->back()->SetSemitone(40.0f + 7.0f * float(k));
                pv->back()->SetModulation(TOsc::kFormant, vMod.data());
                // A voice works in the step buffer of the first one in its own row; the group and
                // the single voices don't share one.
                pv->back()->SetStepBuffer((*pv)[0]->GetStepBuffer());
                pv->back()->SetOutput(0, vBlock.data());
            }
            apNodes[k] = vOscs[size_t(k)].get();
        }
        // With a node list the second argument is the number of voices, handled in one call by the
        // first; with nullptr, as below, it is the lane of a single voice. This run has returned
        // its values before the next one reuses vBlock.
        const auto a = rig.Run(1000, { 100, 512, 1 }, vBlock.data(), 4, [&] { vOscs[0]->Process(4, lCount, apNodes); });
        const auto b = rig.Run(1000, { 100, 512, 1 }, vBlock.data(), 4, [&] {
            for (long k = 0; k < lCount; ++k)
                vSingles[size_t(k)]->Process(4, k, nullptr);
        });
        double dWorst = 0.0;
        for (size_t i = 0; i < a.size(); ++i)
            KeepLargest(dWorst, double(a[i]) - b[i]);
        CHECK(dWorst < 1e-3);
    }
    // Shapes that change suddenly bend the waves, but never burst
    for (const auto eTarget : { TOsc::kAsymmetryA, TOsc::kAsymmetryB }) {
        TOsc osc(rig.m_Data);
        osc.SetModulationBaseValue(TOsc::kMix, 0.5f);
        for (int i = 0; i < 20; ++i) {
            osc.SetModulationBaseValue(eTarget, i % 2 ? 1.0f : -1.0f);
            for (const float f : rig.Run(osc, 1000, { 32 }))
                REQUIRE(std::abs(f) < 1.5f);
        }
    }
    // The highest note with the highest formant and all modulation, and back again
    TOsc osc(rig.m_Data);
    // Note 150 is about 47.4 kHz, almost the sample rate and far beyond half of it.
    SetUp(osc, 1.0f, 5.0f);
    osc.SetSemitone(150.0f);
    for (const float f : rig.Run(osc, 10000))
        REQUIRE(std::abs(f) < 3.0f);
    SetUp(osc, 0.0f, 0.0f);
    osc.SetModulationBaseValue(TOsc::kMix, 1.0f);
    osc.SetSemitone(69.0f);
    rig.Run(osc, 4800);
    // The peak to peak check fails for silence and also for a run of NaN, so the extreme settings
    // may leave nothing of that kind behind.
    const auto v = rig.Run(osc, 4800);
    CHECK(*std::max_element(v.begin(), v.end()) - *std::min_element(v.begin(), v.end()) > 0.8f);
}

TEST_CASE("Formant FM oscillator") { CheckFormantOsc<CFFMOsc>(0.0f); }
TEST_CASE("Light formant FM oscillator") { CheckFormantOsc<CFFMOscLight>(1.0f); }
