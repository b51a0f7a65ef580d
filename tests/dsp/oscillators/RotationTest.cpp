/*
 * Compares table sines, a quadrature oscillator, a rotor and an additive oscillator with computed
 * sines, speeds and levels. The oscillators keep their phase or speed from one run to the next, so
 * a case either builds on the one before or resets first. The rotor test is one chain of speed
 * changes, each given enough frames to settle.
 */
#include "dsp/oscillators/AddOsc.h"
#include "dsp/oscillators/Listen.h"
#include "dsp/oscillators/QuadOsc.h"
#include "dsp/oscillators/SinCos.h"
#include "dsp/oscillators/SineTables.h"
#include <doctest/doctest.h>

TEST_CASE("Sine tables")
{
    const SineLutTemplate<2048u> lut;
    CHECK(lut.getValue(512.0f) == 1.0f);
    // An exact 1 means that the nearest entry, 512, is taken: an interpolated value or entry 511
    // would fall short.
    CHECK(lut.getValueFast(511.6f) == 1.0f);
    // Adding 2048 to -1e-9 rounds to 2048 in float, just past the last step, so the wrap must cope
    // with landing on its own end.
    for (const float x : { -512.0f, -5000.25f, 0.0f, 2047.5f, 1e6f, -1e-9f })
        CHECK(std::abs(lut.getValueWrap(x) - std::sin(2.0 * M_PI * x / 2048.0)) < 1e-5);
    const SineCosineLutTemplate<128u> pairs;
    CHECK(pairs.getSineValue(32) == 1.0f);
    CHECK(pairs.getCosineValue(64) == -1.0f);
    CFastSin sine(48000.0f, 1000.0f, 0.5f);
    sine.Update();
    CHECK(sine.m_dCoeff * sine.m_dPrevious - sine.m_dBefore == doctest::Approx(std::sin(0.5)));
}

TEST_CASE("Quadrature oscillator: modulation alone moves it")
{
    TRig rig;
    CQuadOsc osc(rig.m_Data);
    std::vector<float> vLinear(16), vExponential(16), vOther(512);
    osc.SetModulation(1, vLinear.data());
    osc.SetModulation(2, vExponential.data());
    osc.SetOutput(1, vOther.data());
    osc.SetSemitone(69.0f);
    osc.SetHertz(3.0f);
    osc.Reset();
    CHECK(rig.Run(osc, 512, { 512 }).back() == 0.0f);
    CHECK(vOther[511] == 1.0f);
    // A linear value of 1 moves by 1/1024 of a cycle per frame, and 12 on the exponential input
    // doubles that. The last case is 100 times 2^5.
    const struct { float m_fLinear, m_fExponential, m_fPhase; double m_dStep; } aCases[] = {
        { 1.0f, 0.0f, 0.25f, 1.0 / 1024 }, { 1.0f, 12.0f, 0.75f, 2.0 / 1024 }, { -3.5f, 0.0f, 0.0f, -3.5 / 1024 },
        { 100.0f, 60.0f, 0.1f, 0.125 },                 // 3200 table steps a frame, three cycles and an eighth
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_fLinear);
        std::fill(vLinear.begin(), vLinear.end(), c.m_fLinear);
        std::fill(vExponential.begin(), vExponential.end(), c.m_fExponential);
        osc.OnSetPhase(c.m_fPhase);
        // Output 0 starts from zero again, and the phase set above appears only as the lead of
        // output 1.
        osc.Reset();
        const auto v = rig.Run(osc, 500, { 500 });
        for (long i = 0; i < 500; ++i) {
            REQUIRE(std::abs(v[size_t(i)] - std::sin(2.0 * M_PI * c.m_dStep * double(i))) < 1e-3);
            REQUIRE(std::abs(vOther[size_t(i)] - std::sin(2.0 * M_PI * (c.m_dStep * double(i) + c.m_fPhase))) < 1e-3);
        }
    }
}

TEST_CASE("Rotor: speeds, times and the stop position")
{
    TRig rig(1000, 48000.0f);
    CSinCos rotor(rig.m_Data);
    std::vector<float> vCos(1000), vAngle(1000);
    rotor.SetOutput(1, vCos.data());
    rotor.SetOutput(2, vAngle.data());
    const auto turn = [&](long lFrames) {
        return rig.Run(lFrames, { 1000 }, vAngle.data(), 1, [&] { rotor.Process(); });
    };

    rotor.SetDeceleration(1.0f);
    rotor.ChooseSpeed(CSinCos::kFast); // no acceleration time: at once
    turn(1);
    CHECK(rotor.Frequency() == doctest::Approx(6.2));
    rotor.ChooseSpeed(CSinCos::kStop);
    turn(48000);
    // The time set is the one for a fall to a tenth: 6.2 Hz comes down to 0.62 in one second.
    CHECK(rotor.Frequency() == doctest::Approx(0.62).epsilon(0.01));

    rotor.SetSlowFrequency(1.0f);
    rotor.SetFastFrequency(6.0f);
    rotor.SetStopAtPosition(true);
    for (const float fStop : { 0.0f, 1.0f, 0.682328f, 0.5f }) {
        CAPTURE(fStop);
        rotor.SetStopPosition(fStop);
        rotor.ChooseSpeed(CSinCos::kFast);
        turn(48000);
        rotor.ChooseSpeed(CSinCos::kStop);
        // Falling to a tenth per second, 6 Hz reaches 0.5 Hz after about 1.1 seconds, and one turn
        // at 0.5 Hz takes two more, so four seconds suffice.
        for (const float f : turn(48000 * 4)) // down to a crawl of 0.5 Hz, then at most one turn
            REQUIRE((f >= 0.0f && f < 1.0f));
        // Stop position 1 and angle 0 are the same place, so whole turns are taken off before
        // comparing.
        const float fAway = vAngle[999] - fStop;
        CHECK(std::abs(fAway - std::round(fAway)) < 1e-4f);
        CHECK(vCos[999] == doctest::Approx(std::cos(2.0 * M_PI * fStop)).epsilon(1e-3));
        CHECK(rotor.Frequency() < 1e-3f);
        rotor.ChooseSpeed(CSinCos::kStop); // stands already: no further turn
        turn(1000);
        CHECK(rotor.Frequency() < 1e-3f);
    }
    rotor.ChooseSpeed(CSinCos::kSlow);
    turn(48000);
    CHECK(rotor.Frequency() == doctest::Approx(1.0));
}

TEST_CASE("Additive oscillator")
{
    for (const long lGenerator : { 0L, 1L, 2L, 3L }) {
        CAPTURE(lGenerator);
        TRig rig;
        CAddOsc osc(rig.m_Data, 60);
        osc.SetWaveform(lGenerator);
        osc.SetSemitone(-40.0f);
        // Exactly 401 cycles fit into 32768 frames, so each partial falls on one bin and no window
        // is needed. Of the 60 partials the 40th is the last below half the sample rate; the 41st
        // would fold to bin 16327, which is no multiple of 401.
        osc.SetHertz(401.0f * 48000.0f / 32768.0f);
        osc.SetStartPhase(0.0f);
        osc.Start();
        rig.Run(osc, 512);
        for (int i = 0; i < 20; ++i) { // starts while it runs, from any phase
            osc.SetStartPhase(-1.0f);
            const float fPhase = osc.GetPhase();
            osc.Start();
            CHECK(std::abs(std::remainder(osc.GetPhase() - fPhase, 1.0f)) < 1e-5f);
            rig.Run(osc, 37);
        }
        const auto v = rig.Run(osc, 32768, { 512, 100 });
        CHECK(std::abs(CentsOff(v, 401.0 / 32768.0)) < 0.02);
        for (const long n : { 1L, 2L, 10L, 40L }) // as loud at the top as they should be
            CHECK(std::abs(Partial(v.data(), 32768, double(401 * n) / 32768.0)) ==
                  doctest::Approx(1.0 / double(n)).epsilon(0.01));
        CHECK(NoiseFloorDb(v, 401, 0.5) < -70.0); // nothing folds
    }

    TRig rig;
    CAddOsc osc(rig.m_Data, 4);
    // A ratio input of 0.5 shifts the partials to 1.5, 2.5, 3.5 and 4.5 times 440 Hz. Index 99 is
    // beyond the four partials and must change nothing.
    std::vector<float> vRatio(16, 0.5f), vTilt(16);
    osc.SetModulation(1, vRatio.data());
    osc.SetModulation(3, vTilt.data());
    osc.SetSemitone(69.0f);
    osc.SetActive(2, false);
    osc.SetActive(99, false);
    const auto v = rig.Run(osc, 48000);
    const double aLevels[] = { 1.0, 0.5 * 0.75, 0.0, 0.0 };
    for (int n = 0; n < 4; ++n)
        CHECK(std::abs(std::abs(Partial(v.data(), 48000, 440.0 * (n + 1.5) / 48000.0)) - aLevels[n]) < 0.01);
    osc.SetWaveformByValue(1.0f);
    CHECK(rig.Run(osc, 64).back() == 0.0f);
}
