/*
 * Checks a frequency shifter and ring modulator by the partials, delays and peaks that it
 * produces. New builds an effect with known settings, Run sends two sound and two side chain
 * channels through it, and Level or a peak search reads the result. Some cases pass Run a callback
 * that changes parameters between blocks, to find clicks and bursts. The last case goes through
 * the complete plug-in and its fader text instead.
 */
#include "effects/modulation/FrequencyShifter.h"
#include "Knobs.h"
#include "framework/TestHost.h"
#include <doctest/doctest.h>

using FX = CFrequencyShifter;

// Parameters, by the numbers that songs store
enum : int { kFrequency = 2 };

CPlugInShell* NewInstanceCFrequencyShifterShell();

// Stereo with a side chain, fully wet, at 100 Hz
static std::unique_ptr<FX> New(FX::EMode eMode, float fFs = 48000.0f)
{
    auto pFX = std::make_unique<FX>(fFs, 2, 2, 2, nullptr, 512);
    pFX->Coefficients(FX::kMode, float(eMode));
    // This value stands for 100 Hz, so a tone of 1 kHz is looked for at 900 and 1100 Hz.
    pFX->Coefficients(FX::kFrequency, 0.02f);
    pFX->Coefficients(FX::kStereoWidth, 0.0f);
    pFX->Coefficients(FX::kMix, 1.0f);
    // Reset comes last, so that the effect starts out with these values in place.
    pFX->Reset();
    return pFX;
}

static double Level(const std::vector<float>& v, float fHz, float fFs = 48000.0f)
{
    // Skips 8000 frames in which the filters settle and measures the 40000 after them, so the
    // sound needs at least 48000 frames.
    return std::abs(Partial(v.data() + 8000, 40000, fHz / fFs));
}

TEST_CASE("Frequency shifter: what becomes of 1 kHz")
{
    const struct
    {
        FX::EMode m_eMode;
        float m_fFs, m_fKeyHz;
        // Shares of the input's level of 0.5. A shift moves all of it to one side; a product of
        // two sines splits it into halves below and above, 0.25 each, and leaves nothing at 1000
        // Hz. Shifting apart sends the left up and the right down.
        double m_aBelow[2], m_aMiddle[2], m_aAbove[2]; // left and right at 900, 1000 and 1100 Hz
    } aCases[] = {
        { FX::kShift, 48000, 0, { 0, 0 }, { 0, 0 }, { 1, 1 } },
        { FX::kShift, 96000, 0, { 0, 0 }, { 0, 0 }, { 1, 1 } },
        { FX::kShiftApart, 48000, 0, { 0, 1 }, { 0, 0 }, { 1, 0 } },
        { FX::kRingSine, 48000, 0, { 0.5, 0.5 }, { 0, 0 }, { 0.5, 0.5 } },
        { FX::kRingSideChain, 48000, 100, { 0.5, 0.5 }, { 0, 0 }, { 0.5, 0.5 } },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_eMode);
        const std::vector<float> vSine = Sine(48000, 1000.0f, 0.5f, c.m_fFs),
                                 vKey = Sine(48000, c.m_fKeyHz, 1.0f, c.m_fFs);
        // Channels 0 and 1 are the sound, 2 and 3 the side chain. A new effect is made for each
        // case, so no state passes between them.
        const TSound out = Run(*New(c.m_eMode, c.m_fFs), { vSine, vSine, vKey, vKey });
        for (size_t i = 0; i < 2; ++i) {
            // Many expected levels are 0, where a purely relative tolerance would leave no room.
            // The scale of 1 allows about 0.02 there.
            CHECK(Level(out[i], 900, c.m_fFs) == doctest::Approx(0.5 * c.m_aBelow[i]).epsilon(0.02).scale(1));
            CHECK(Level(out[i], 1000, c.m_fFs) == doctest::Approx(0.5 * c.m_aMiddle[i]).epsilon(0.02).scale(1));
            CHECK(Level(out[i], 1100, c.m_fFs) == doctest::Approx(0.5 * c.m_aAbove[i]).epsilon(0.02).scale(1));
        }
    }
}

TEST_CASE("Frequency shifter: the delay, and a side chain that isn't there")
{
    std::vector<float> vImpulse(9600);
    vImpulse[100] = 1.0f;
    const std::vector<float> vOnes(9600, 1.0f);
    const auto place = [](const std::vector<float>& v) { return std::max_element(v.begin(), v.end()) - v.begin(); };
    const auto pFX = New(FX::kRingSideChain);
    // A side chain of constant ones multiplies the sound by 1, so the impulse comes out whole and
    // its place shows the delay alone.
    const long lFrame = place(Run(*pFX, { vImpulse, vImpulse, vOnes, vOnes })[1]);
    CHECK(lFrame == 100 + pFX->GetProcessDelay());
    // With the delay mix at 1 the largest peak is the echo. At 48 kHz, 50 ms are 2400 frames on
    // top of the effect's own delay; one frame is allowed for rounding.
    pFX->Coefficients(FX::kDelayMix, 1.0f);
    pFX->Coefficients(FX::kDelayMs, 50.0f);
    pFX->Reset();
    CHECK(std::abs(place(Run(*pFX, { vImpulse, vImpulse, vOnes, vOnes })[1]) - lFrame - 2400) <= 1);

    const auto pAlone = New(FX::kRingSideChain);
    std::vector<float> vLeft = Sine(9600, 1000.0f, 0.5f), vRight = vLeft;
    // The side chain pointers are null, and the sound is processed in place in a single call.
    float *apIn[] = { vLeft.data(), vRight.data(), nullptr, nullptr }, *apOut[] = { vLeft.data(), vRight.data() };
    TProcessInfo info(0, 9600, apIn, apOut);
    pAlone->Process(&info);
    // Without a side chain the sound multiplies itself: 0.5 sin times 0.5 sin is 0.125 minus 0.125
    // cos at twice the frequency. So 2000 Hz must appear with a level of 0.125.
    CHECK(std::abs(Partial(vRight.data() + 4800, 4800, 2000.0 / 48000.0)) == doctest::Approx(0.125).epsilon(0.01));
}

TEST_CASE("Frequency shifter: bounded with everything fed back, in any block length, and without clicks")
{
    // Four different seeds, so that a mix-up of channels would show as a difference.
    const TSound noise{ Noise(24000, 0.5f, 1), Noise(24000, 0.5f, 2), Noise(24000, 0.5f, 3), Noise(24000, 0.5f, 4) };
    for (const FX::EMode eMode : { FX::kRingSine, FX::kRingSideChain, FX::kShift, FX::kShiftApart }) {
        CAPTURE(eMode);
        const auto pFX = New(eMode);
        for (const auto& [eParam, fValue] : { std::pair(FX::kFeedback, 1.0f),
                                              { FX::kDelayMix, 0.5f },
                                              { FX::kDelayMs, 3.0f },
                                              { FX::kLfoOn, 1.0f },
                                              { FX::kLfoHertz, 3.0f },
                                              { FX::kLfoToFrequency, 0.01f },
                                              { FX::kEnvOn, 1.0f },
                                              { FX::kEnvAttack, 5.0f },
                                              { FX::kEnvRelease, 50.0f },
                                              { FX::kEnvToMix, -0.5f },
                                              { FX::kLfoSmoothing, 0.5f } })
            pFX->Coefficients(eParam, fValue);
        pFX->Reset();
        const TSound out = Run(*pFX, noise);
        CHECK(Peak(out) < 4.0f);
        // Both runs must start from the same state, or the comparison of block lengths would also
        // measure what the first one left behind.
        pFX->Reset();
        CHECK(Difference(out, Run(*pFX, noise, { 100, 1, 37 })) < 5e-3f);
        // What a narrow band has stored doesn't burst out of the next one
        const std::pair<float, float> aCuts[] = { { 20, 20 }, { 20, 20000 }, { 20000, 20000 }, { 500, 505 } };
        // Run calls this before each block of 480 frames, so a pair of cuts lasts for two blocks
        // and the four pairs return every 3840 frames. Setting the low cut first keeps it from
        // passing the high cut on the way: from 500 and 505 to 20 and 20, the other order would
        // put the high cut at 20 below a low cut of 500.
        const auto turn = [&](long lFrame) {
            pFX->Coefficients(FX::kLowCut, aCuts[lFrame / 960 % 4].first);
            pFX->Coefficients(FX::kHighCut, aCuts[lFrame / 960 % 4].second);
        };
        CHECK(Peak(Run(*pFX, noise, { 480 }, turn)) < 4.0f);
        // Also where the cuts reach beyond half the sample rate
        const auto pLow = New(eMode, 8000.0f);
        // Half of 8000 Hz is 4000 Hz, so the cuts at 20000 Hz lie far outside what the filters can
        // represent.
        pLow->Coefficients(FX::kFeedback, 1.0f);
        const auto turnLow = [&](long lFrame) {
            pLow->Coefficients(FX::kLowCut, aCuts[lFrame / 960 % 4].first);
            pLow->Coefficients(FX::kHighCut, aCuts[lFrame / 960 % 4].second);
        };
        CHECK(Peak(Run(*pLow, noise, { 480 }, turnLow)) < 4.0f);
    }

    const auto pFX = New(FX::kShift);
    uint32_t uRandom = 1;
    const TSound turned = Run(*pFX, TSound(4, Sine(96000, 200.0f, 0.3f)), { 480 }, [&](long lFrame) {
        // Turns one knob every 4800 frames, which is a multiple of the block length and so is met
        // exactly. Frame 0 is left out, since a change there would interrupt nothing.
        if (lFrame % 4800 || lFrame == 0)
            return;
        // A fixed start and unsigned arithmetic that wraps give the same values in each run, so a
        // failure can be repeated.
        uRandom = uRandom * 1664525u + 1013904223u;
        // The upper 24 bits fit into a float without rounding, which keeps the value below 1.
        const float f = float(uRandom >> 8) * 0x1p-24f;
        const std::pair<long, float> aKnobs[] = { { FX::kMix, f },        { FX::kFrequency, 0.02f * f },
                                                  { FX::kFeedback, f },   { FX::kStereoWidth, f },
                                                  { FX::kDelayMix, f },   { FX::kDelayMs, 5.0f * f },
                                                  { FX::kEnvToMix, f } };
        // The first change, at frame 4800, picks entry 1, the frequency. Knobs keep what they were
        // last given, so the later changes meet ever other combinations.
        const auto& [lParam, fValue] = aKnobs[lFrame / 4800 % 7];
        pFX->Coefficients(lParam, fValue);
    });
    CHECK(LargestBend(turned[1], 4000) < 3e-3f);
}

TEST_CASE("Frequency shifter: another mode clicks neither at once nor in the echo")
{
    const auto pFX = New(FX::kShift);
    pFX->Coefficients(FX::kDelayMix, 0.5f);
    pFX->Coefficients(FX::kDelayMs, 50.0f);
    pFX->Reset();
    const TSound sound = Run(*pFX, TSound(4, Sine(96000, 200.0f, 0.3f)), { 480 }, [&](long lFrame) {
        // The factor 3 walks through the modes as 0, 3, 2, 1 and again 0. The echo comes 2400
        // frames after a change, halfway to the next one, so both moments are heard apart.
        if (lFrame % 4800 == 0)
            pFX->Coefficients(FX::kMode, float(lFrame / 4800 * 3 % 4));
    });
    for (const auto& v : sound)
        CHECK(LargestBend(v, 4000) < 3e-3f);
}

TEST_CASE("Frequency shifter: the fader reads in Hertz and takes them")
{
    CTestPlugIn plugIn(NewInstanceCFrequencyShifterShell());
    CCTRLController* const pFrequency = plugIn->GetController(kFrequency);
    const auto text = [&](float fValue) {
        plugIn->CtrlSetValue(kFrequency, fValue);
        char ac[64];
        // The text is made from the fader position that the value leads to, so the way from value
        // to position is tested along with it.
        pFrequency->m_pStringMapper->MapFaderPosToString(ac, sizeof ac, plugIn->CtrlGetFaderPosition(kFrequency));
        return std::string(ac);
    };
    CHECK(text(-0.7f) == "-158.1 Hz");
    CHECK(text(0.0f) == "0.000 Hz");
    long lPosition = 0;
    // The position is used below, so the test can't go on if the text isn't understood.
    REQUIRE(pFrequency->m_pStringMapper->MapStringToFaderPos("100 Hz", lPosition));
    plugIn->CtrlSetFaderPosition(kFrequency, lPosition, kSourceUser);
    // The fader has whole-number positions and can't hit every frequency, hence a tolerance of
    // about 2 Hz.
    CHECK(FX::ShiftOfValue(plugIn->CtrlValue(kFrequency), 5000.0f, true) == doctest::Approx(100).epsilon(0.02));
}
