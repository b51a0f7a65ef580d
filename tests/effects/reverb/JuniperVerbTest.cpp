/*
 * Measures CJuniperVerb from outside, by the decay and the reflections of an impulse, by its tail
 * after the wet level returns, and by how sharply the output bends while a knob is turned. The
 * cases copy kRoom, change what they need, and call Coefficients before Reset. The last case
 * leaves the class aside and drives the exported delay kernel directly, comparing it with an
 * allpass worked out by formula.
 */
#include "effects/reverb/classic/JVDelayKernel.h"
#include "effects/reverb/classic/JuniperVerb.h"
#include "effects/modulation/Knobs.h"
#include "effects/reverb/Decay.h"
#include <doctest/doctest.h>

// Dry is 0, so the output holds nothing but reverb unless a case turns it up. Balance stands in
// the middle; cases that want the tank or the reflections alone move it to 100 or 0.
static constexpr CJuniperVerb::TSettings kRoom = { .m_fDry = 0.0f,
                                                   .m_fWet = 100.0f,
                                                   .m_fPreDelay = 10.0f,
                                                   .m_fInitialDelay = 10.0f,
                                                   .m_fRoomSize = 10.0f,
                                                   .m_fTime = 2.0f,
                                                   .m_fDensity = 50.0f,
                                                   .m_fLowRatio = 60.0f,
                                                   .m_fCrossover = 400.0f,
                                                   .m_fLowLevel = -10.0f,
                                                   .m_fBalance = 50.0f,
                                                   .m_fHighCut = 6000.0f,
                                                   .m_fSpread = 100.0f,
                                                   .m_fShape = 5.0f,
                                                   .m_fBase = 0.2f,
                                                   .m_fDiffusion = 100.0f };

// Puts a single 1 into the first frame of every input and returns the outputs. It neither sets nor
// resets fx, so the caller does both first, and the length must come to at least one frame.
static TSound Impulse(CJuniperVerb& fx, float fSeconds, float fFs)
{
    TSound sound(size_t(fx.GetNumInputs()), std::vector<float>(size_t(fSeconds * fFs)));
    for (auto& v : sound)
        v[0] = 1.0f;
    return Run(fx, sound, { 512, 100 });
}

TEST_CASE("Juniper reverb: the tank's lows decay in their share of the time, at every rate and density")
{
    // The expected time is the low ratio's share of the set time: 1.5, 2, 2.4 and 1 seconds for
    // these rows.
    const struct { float m_fFs, m_fTime, m_fLowRatio, m_fDensity, m_fSpread; } aCases[] = {
        { 44100.0f,  1.0f, 150.0f, 50.0f,  100.0f },
        { 48000.0f,  2.0f, 100.0f, 100.0f, 40.0f },
        { 96000.0f,  4.0f, 60.0f,  0.0f,   100.0f },
        { 192000.0f, 1.0f, 100.0f, 30.0f,  200.0f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_fFs);
        CJuniperVerb fx(c.m_fFs, 1, 2, 512);
        CJuniperVerb::TSettings s = kRoom;
        s.m_fTime = c.m_fTime;
        s.m_fLowRatio = c.m_fLowRatio;
        s.m_fDensity = c.m_fDensity;
        s.m_fSpread = c.m_fSpread;
        s.m_fBalance = 100.0f;
        s.m_fCrossover = 10000.0f; // nothing but lows
        s.m_fLowLevel = 0.0f;
        s.m_fHighCut = 1000.0f;
        s.m_fDiffusion = 20.0f;
        fx.Coefficients(s);
        fx.Reset();
        // Twice the set time is recorded because DecayTime sums the energy from the end backwards,
        // and a tail cut off too early would seem to fall faster. In the first row the lows have
        // fallen by 80 dB after the 2 s.
        const TSound out = Impulse(fx, 2.0f * c.m_fTime, c.m_fFs);
        for (const auto& v : out)
            CHECK(DecayTime(v, double(c.m_fFs)) == doctest::Approx(0.01f * c.m_fLowRatio * c.m_fTime).epsilon(0.05));
    }
}

TEST_CASE("Juniper reverb: reflections come as far apart as the room is large")
{
    for (const float fSize : { 5.0f, 20.0f, 200.0f }) {
        CJuniperVerb fx(48000.0f, 1, 1, 512);
        CJuniperVerb::TSettings s = kRoom;
        s.m_fRoomSize = fSize;
        // With the balance at 0 only the reflections are left, which is why the end of the sound
        // can be checked for near silence below.
        s.m_fBalance = 0.0f;
        s.m_fShape = 7.0f;
        fx.Coefficients(s);
        fx.Reset();
        const std::vector<float> v = Impulse(fx, 0.5f, 48000.0f)[0];
        // After 10 ms the wall at 1.5 sizes, and the last one at 1.8
        const auto at = [&](float fDistance) {
            // At distance 1.5 the second term vanishes, so the first reflection is due at frame
            // 480 for every size. At 1.8 it is due at frame 689 for size 5, 1317 for size 20 and
            // 8852 for size 200, all within the 24000 frames recorded.
            return size_t(480.0f + fSize * (fDistance - 1.5f) * 48000.0f / 344.0f);
        };
        CHECK(Peak(v, 0, at(1.5f)) == 0.0f);
        // Ten frames of room for rounding and for filters that smear the peak.
        CHECK(Peak(v, at(1.5f), at(1.5f) + 10) > 0.1f);
        CHECK(Peak(v, at(1.8f), at(1.8f) + 10) > 0.1f);
        CHECK(Peak(v, at(1.8f) + 100) < 1e-4f);
    }
}

TEST_CASE("Juniper reverb: a wet level that comes back finds the sound that went in meanwhile")
{
    CJuniperVerb fx(48000.0f, 1, 1, 512);
    CJuniperVerb::TSettings s = kRoom;
    s.m_fBalance = 100.0f;
    s.m_fWet = 0.0f;
    fx.Coefficients(s);
    fx.Reset();
    std::vector<float> vIn = Noise(24000, 0.3f);
    vIn.resize(28800);
    // Exactly 0 is asked for, over the 4800 silent frames after the noise.
    CHECK(Peak(Run(fx, { vIn }, { 512 })[0], 24000) == 0.0f);
    s.m_fWet = 100.0f;
    // No Reset here, as it could drop the tail this case is about. The second Run gets only zeros,
    // so whatever sounds must have been stored while the wet level was 0.
    fx.Coefficients(s);
    CHECK(Peak(Run(fx, { std::vector<float>(24000) }, { 512 })[0]) > 0.01f);
}

TEST_CASE("Juniper reverb: nothing clicks when it is turned")
{
    using T = CJuniperVerb::TSettings;
    // Each knob gets a fresh reverb, so what one turn leaves behind can't count against the next.
    const auto bend = [](auto&& turn) {
        CJuniperVerb fx(48000.0f, 2, 2, 512);
        return BendOfKnob(fx, kRoom, turn);
    };
    // A turn that changes nothing gives the bend of the untouched reverb, the measure for all
    // knobs.
    const float fStill = bend([](T&, float) {});
    // The lambdas capture nothing, as they must to become plain function pointers, and a name may
    // have at most 19 characters. Low ratio rests at 100 until f is 0.5 and goes on from there
    // without a jump; balance rests at 0 until 0.3 and then leaps to 30, so a sudden step is tried
    // too.
    const struct { char m_aWhat[20]; void (*m_pTurn)(T&, float); } aKnobs[] = {
        { "dry",           [](T& s, float f) { s.m_fDry = 100.0f * f; } },
        { "wet",           [](T& s, float f) { s.m_fWet = 100.0f * f; } },
        { "pre-delay",     [](T& s, float f) { s.m_fPreDelay = 200.0f * f; } },
        { "initial delay", [](T& s, float f) { s.m_fInitialDelay = 200.0f * f; } },
        { "room size",     [](T& s, float f) { s.m_fRoomSize = 200.0f * f; } },
        { "shape",         [](T& s, float f) { s.m_fShape = 3.0f + 4.0f * f; } },
        { "time",          [](T& s, float f) { s.m_fTime = 10.0f * f; } },
        { "density",       [](T& s, float f) { s.m_fDensity = 100.0f * f; } },
        { "low ratio",     [](T& s, float f) { s.m_fLowRatio = f < 0.5f ? 100.0f : 200.0f * f; } },
        { "crossover",     [](T& s, float f) { s.m_fCrossover = 100.0f + 900.0f * f; } },
        { "low level",     [](T& s, float f) { s.m_fLowLevel = -100.0f + 112.0f * f; } },
        { "balance",       [](T& s, float f) { s.m_fBalance = f < 0.3f ? 0.0f : 100.0f * f; } },
        { "spread",        [](T& s, float f) { s.m_fSpread = 200.0f * f; } },
        { "diffusion",     [](T& s, float f) { s.m_fDiffusion = 100.0f * f; } },
    };
    for (const auto& knob : aKnobs) {
        CAPTURE(knob.m_aWhat);
        // The small constant keeps the limit from becoming too strict when the still sound hardly
        // bends.
        CHECK(bend(knob.m_pTurn) < 4.0f * fStill + 1e-4f);
    }
}

TEST_CASE("Exported delay line: an allpass that goes on from stretch to stretch, over the line's end too")
{
    constexpr size_t kSize = 32, kDelay = 20;
    constexpr float g = 0.6f;
    float aLine[kSize] = {};
    // The output starts at 1 instead of 0, so a kernel that overwrites rather than adds is found
    // out.
    std::vector<float> vIn(96), vOut(96, 1.0f);
    vIn[5] = 1.0f;
    for (size_t i = 0; i < vIn.size(); i += 12) {
        // Reading starts at 17, 29, 9, 21 and so on, and writing 20 places further on. The stretch
        // read from 29 passes the end of the 32 places after three frames. Twelve frames are fewer
        // than the delay, so no stretch reads what it writes itself.
        const size_t uRead = (i + 17) % kSize;
        const TJVDelayKernel kernel = { 0.0f,
                                        1.0f,
                                        g,
                                        1.0f - g * g,
                                        0.0f,
                                        -g,
                                        0.0f,
                                        0.0f,
                                        sizeof aLine,
                                        aLine + kSize,
                                        aLine + kSize - 4,
                                        vIn.data() + i,
                                        vOut.data() + i,
                                        aLine + uRead,
                                        aLine + uRead + kDelay,
                                        12 };
        ZUDOrarivo_CJVDelay_Process(&kernel);
    }
    for (size_t i = 0; i < vOut.size(); ++i) {
        // For i below 5 the subtraction wraps round to a huge number, but the next line tests i <
        // 5 first and then doesn't use n.
        const size_t n = (i - 5) / kDelay; // how often it has gone round
        // With g = 0.6 the echoes are -0.6 at frame 5, 0.64 at 25, 0.384 at 45, 0.2304 at 65 and
        // 0.13824 at 85.
        const float fEcho = i < 5 || (i - 5) % kDelay ? 0.0f : n == 0 ? -g : (1.0f - g * g) * std::pow(g, float(n - 1));
        CHECK(vOut[i] == doctest::Approx(1.0f + fEcho)); // added to what was there
    }
}
