/*
 * Tests single pedals in a test host, without a board around them. The first cases use one kind of
 * pedal to check what pedals have in common: the host's bypass, their own switch and the stored
 * forms they accept. The last two check the sound of Auto Swell and Noise Suppressor by feeding
 * made-up signals block by block and measuring levels. Those two come from NewPedal, the others
 * from CreateStompBox.
 */
#include "../OldSetting.h"
#include "Sound.h"
#include "effects/pedalboard/StompBoxFactory.h"
#include "framework/TestHost.h"
#include <doctest/doctest.h>
#include <tuple>

static constexpr int kPedalState = 1; // of every pedal: 1 is on

TEST_CASE("A pedal that is switched off lets its input through, after a short fade")
{
    CTestPlugIn plugIn(CStompBoxFactory::CreateStompBox(eSBBaseTypeCandyFuzz, true));
    REQUIRE(plugIn.m_lStatus == 0);
    const auto vIn = Sine(48000, 220.0f, 0.1f);
    float fBefore = 0.0f, fOwnSlope = 0.0f, fSlope = 0.0f;
    for (size_t uBlock = 0; uBlock < 60; ++uBlock) {
        if (uBlock == 20)
            plugIn->SetBypass();
        if (uBlock == 40)
            plugIn->ClrBypass();
        for (auto& v : plugIn.m_vIn)
            std::copy_n(vIn.data() + uBlock * 512, 512, v.begin());
        plugIn.Run(512);
        for (float f : plugIn.m_vOut[0]) {
            // The first 20 blocks measure how steep the pedal's own sound is, and the later ones
            // are held to 1.1 times that. fBefore runs on across blocks, so jumps at their edges
            // count.
            float& fSteepest = uBlock < 20 ? fOwnSlope : fSlope;
            fSteepest = std::max(fSteepest, std::abs(f - fBefore));
            fBefore = f;
        }
        // The bypass is set before block 20, which still contains the fade, so the output equals
        // the input exactly in blocks 21 to 39 only. Block 40 already fades back.
        CHECK((plugIn.m_vOut == plugIn.m_vIn) == (uBlock > 20 && uBlock < 40));
    }
    CHECK(fSlope < 1.1f * fOwnSlope);
    // The host's bypass is kept apart from the pedal's own switch, which stays on throughout.
    CHECK(plugIn->CtrlValue(kPedalState) == 1.0f);
}

TEST_CASE("A pedal that a song switches off with its first block is off from the first frame on")
{
    CTestPlugIn plugIn(CStompBoxFactory::CreateStompBox(eSBBaseTypeCandyFuzz, true));
    // An empty block must not count as the start of playing. If it did, the switch below would be
    // faded and the first frames would differ from the input.
    plugIn.Run(0); // some hosts send an empty block first
    plugIn->CtrlSetValue(kPedalState, 0.0f);
    for (auto& v : plugIn.m_vIn)
        std::ranges::copy(Sine(512, 220.0f, 0.1f), v.begin());
    plugIn.Run(512);
    CHECK(plugIn.m_vOut == plugIn.m_vIn);
}

TEST_CASE("Pedals take settings of their own type, in all the forms that were stored")
{
    constexpr int kDrive = 2;
    CTestPlugIn plugIn(CStompBoxFactory::CreateStompBox(eSBBaseTypeCandyFuzz, true));
    // The first number goes into byte 4 of the stored setting and the second into byte 7. With 15
    // in byte 4 both 15 and 0 are taken as the type; with 100 only 15 is, and a type of 3 is
    // refused.
    for (const auto& [iVersion, iType, bTaken] : { std::tuple(15, 15, true),
                                                   { 15, 0, true },
                                                   { 100, 15, true },
                                                   { 100, 0, false },
                                                   { 15, 3, false },
                                                   { 3, 3, false } }) {
        CAPTURE(iVersion);
        CAPTURE(iType);
        auto vBlob = Setting(*plugIn, { 0.0f, 0.0f, 7.0f, -3.0f });
        vBlob[4] = char(iVersion);
        vBlob[7] = char(iType);
        // Puts the drive back to its default of 15, so that a refused setting can be told from one
        // that was taken, which gives 7.
        plugIn->ResetAllControllersToDefaultValue();
        CHECK((plugIn->SetSettings(vBlob.data(), long(vBlob.size()), 0, nullptr) == 0) == bTaken);
        CHECK(plugIn->CtrlValue(kDrive) == (bTaken ? 7.0f : 15.0f));
        CHECK(plugIn->CtrlValue(kPedalState) == 1.0f); // the host has not switched it off
    }
}

// A pedal that hosts don't get alone
static CStompBoxBaseShell* NewPedal(ESBBaseStompBoxType eType)
{
    return CStompBoxFactory::GetPedal(eType).m_pfnNew(true);
}

TEST_CASE("Auto Swell: every note begins softly and reaches its level in the set time, in any block length")
{
    std::vector<float> vIn(96000), vFirst;
    // The second note starts at frame 48000 and is the one measured, after the first has raised
    // the level once. The decay is slow: 12000 frames after the pluck the input still reaches
    // about 0.33.
    for (size_t i = 0; i < vIn.size(); ++i) // a plucked note each second
        vIn[i] = 0.5f * std::sin(0.03f * float(i % 48000)) * std::exp(-float(i % 48000) / 30000.0f);
    for (long lBlock : { 512L, 64L, 37L }) {
        CAPTURE(lBlock);
        CTestPlugIn plugIn(NewPedal(eSBBaseTypeAutoSwell));
        REQUIRE(plugIn.m_lStatus == 0);
        CHECK(plugIn->GetProcessDelay() == 2400);
        constexpr int kAttack = 3;
        plugIn->CtrlSetValue(kAttack, 200.0f);
        plugIn->Reset();
        std::vector<float> vOut;
        for (long i = 0; i + lBlock <= long(vIn.size()); i += lBlock) {
            for (auto& v : plugIn.m_vIn)
                std::copy_n(vIn.data() + i, lBlock, v.begin());
            plugIn.Run(lBlock);
            vOut.insert(vOut.end(), plugIn.m_vOut[0].begin(), plugIn.m_vOut[0].begin() + lBlock);
        }
        // Takes the highest sample in 480 frames, with lFrame counted in the input; the 2400 added
        // are the delay checked above. At 48 kHz the windows begin 0, 50 and 250 ms after the
        // second pluck.
        const auto level = [&](long lFrame) {
            return *std::max_element(vOut.begin() + 2400 + lFrame, vOut.begin() + 2400 + lFrame + 480);
        };
        CHECK(level(48000) < 0.02f);
        CHECK(level(48000 + 2400) < 0.3f);
        CHECK(level(48000 + 12000) > 0.2f);
        if (vFirst.empty())
            vFirst = vOut;
        // The run with blocks of 512 is the measure for the other two. Frames from 90000 on are
        // left out because the runs differ in length: only whole blocks are played, which makes
        // 95744 frames for 512 and 95978 for 37.
        for (size_t i = 0; i < 90000; i += 7)
            REQUIRE(std::abs(vOut[i] - vFirst[i]) < 1e-5f);
    }
}

TEST_CASE("Noise Suppressor: hum below the threshold goes, notes stay")
{
    CTestPlugIn plugIn(NewPedal(eSBBaseTypeNoiseSuppressor));
    REQUIRE(plugIn.m_lStatus == 0);
    // One pedal gets both tones in turn, first the loud one, which must keep its level, and then
    // the quiet one, which must fall from 0.003 to below 0.0001 although the pedal was open
    // before.
    for (const auto& [fLevel, fLeast, fMost] : { std::tuple(0.5f, 0.45f, 0.51f), { 0.003f, 0.0f, 1e-4f } }) {
        const auto vIn = Sine(512 * 200, 187.5f, fLevel);
        float fPeak = 0.0f;
        for (size_t i = 0; i < 200; ++i) {
            for (auto& v : plugIn.m_vIn)
                std::copy_n(vIn.data() + 512 * i, 512, v.begin());
            plugIn.Run(512);
            // Only the last 10 of 200 blocks are measured. The 190 before them, about two seconds
            // at 48 kHz, give the pedal time to open or close.
            if (i >= 190)
                fPeak = std::max(fPeak, *std::max_element(plugIn.m_vOut[0].begin(), plugIn.m_vOut[0].end()));
        }
        CHECK(fPeak >= fLeast);
        CHECK(fPeak <= fMost);
    }
}
