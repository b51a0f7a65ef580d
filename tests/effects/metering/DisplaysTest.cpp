/*
 * Feeds sounds with known properties to the metering effects and compares their readings with
 * values worked out by hand; the last tests do the same for whole plug-ins, their controllers and
 * their settings. Play carries a sound through an effect block by block, and the readings are
 * fetched afterwards. Some of these fetches change what the next one returns, so the order of the
 * checks matters.
 */
#include "Sound.h"
#include "effects/metering/CorrelationPairs.h"
#include "effects/metering/GonioMeterFX.h"
#include "effects/metering/InterSamplePeakDetectorFX.h"
#include "effects/metering/MultiBandAnalyzerFX.h"
#include "effects/metering/OscilloscopeFX.h"
#include "framework/TestHost.h"
#include "platform/Host.h"
#include <doctest/doctest.h>
#include <stdexcept>
#include <string>

// Parameters, by the numbers that songs store
enum : int { kGonioPair = 11, kCorrelation = 13, kTruePeak = 23, kLevelMode };

CPlugInShell* NewInstanceCMultiMeterShell();
CPlugInShell* NewInstanceCPeakRMSMeterShell();

// Plays a sound through an effect in blocks; channels beyond the sound's repeat its last one
static void Play(CBasicFX& fx, const TSound& sound, long lBlock = 256)
{
    const long lChannels = fx.GetNumInputs();
    TSound buffers{ size_t(lChannels), std::vector<float>(size_t(lBlock)) };
    std::vector<float*> vp;
    for (auto& v : buffers)
        vp.push_back(v.data());
    for (long l = 0; l + lBlock <= long(sound[0].size()); l += lBlock) {
        for (size_t c = 0; c < size_t(lChannels); ++c)
            std::copy_n(sound[std::min(c, sound.size() - 1)].data() + l, lBlock, vp[c]);
        // Input and output are the same buffers, so they are filled anew for each block, whatever
        // the effect wrote into them. A rest shorter than a block isn't played.
        TProcessInfo info(l, lBlock, vp.data(), vp.data());
        fx.Process(&info);
    }
}

TEST_CASE("Bands: a sine stands out in its own band, at its own level")
{
    const struct
    {
        long m_lBands;
        float m_fFirst, m_fLast;
    } aLayouts[] = { { 31, 19.686f, 20158.7f }, { 63, 15.625f, 20158.7f }, { 20, 20.0f, 20000.0f } };
    for (auto const& layout : aLayouts) {
        CAPTURE(layout.m_lBands);
        CMultiBandAnalyzerFX fx(48000.0f, 2, 512, 63);
        fx.SetNumBands(layout.m_lBands);
        CHECK(fx.GetCenterFrequency(0) == doctest::Approx(layout.m_fFirst).epsilon(1e-4));
        CHECK(fx.GetCenterFrequency(layout.m_lBands - 1) == doctest::Approx(layout.m_fLast).epsilon(1e-4));
        CHECK(fx.GetCenterFrequency(layout.m_lBands) == -1.0f);
        for (long lMode : { 0L, 2L, 3L }) {
            CAPTURE(lMode);
            fx.SetInputMode(lMode);
            const long lBand = layout.m_lBands / 2;
            Play(fx, { Sine(48000, fx.GetCenterFrequency(lBand), 0.5f) });
            // A peak of 0.5 is 20 * log10(0.5) = -6.02 dB. Approx adds 1 to the value before it
            // applies epsilon, so 0.05 allows about 0.35 dB.
            CHECK(fx.GetPeak(lBand) == doctest::Approx(-6.0).epsilon(0.05));
            CHECK(fx.GetPeak(lBand - 3) < (layout.m_lBands == 20 ? -10.0f : -20.0f)); // those are broad
            CHECK(fx.GetPeak(lBand + 3) < (layout.m_lBands == 20 ? -10.0f : -20.0f));
        }
    }
    // A hit in the first block after a reset is seen, and held when bars take the place of the line
    const long lTreble = 28; // 12.7 kHz
    CMultiBandAnalyzerFX fx(48000.0f, 2, 256, 31);
    UISyncManager* const pManager = UISyncManager::SharedInstance(0);
    CSyncValues values(&fx);
    values.Define(0, "Held", -96.0, 24.0, -96.0, kSyncPeak, 75.0);
    pManager->SetHoldTimeForParameterWithID(values.ID(0), 600.0);
    // Ties the band's held peak to the value that the manager shows. This has to be done before
    // the hit is played, or the manager wouldn't hear of it.
    fx.m_aPeakHold[lTreble] = values.ID(0);
    fx.Reset();
    std::vector<float> vHit(512);
    // The hit lasts 100 of the first 256 frames, about 2 ms, and the second block is silent. The
    // temporary Sine lives until the end of this statement, long enough for the copy.
    std::copy_n(Sine(100, fx.GetCenterFrequency(lTreble), 0.5f).begin(), 100, vHit.begin());
    Play(fx, { vHit });
    CHECK(fx.GetPeak(lTreble) == doctest::Approx(-6.0).epsilon(0.2));
    CHECK(pManager->GetValueForNextUIScreenUpdate(values.ID(0)) == doctest::Approx(-6.0).epsilon(0.2));
    fx.SetRMSEnabled(false);
    Play(fx, { std::vector<float>(1024) });
    CHECK(pManager->GetValueForNextUIScreenUpdate(values.ID(0)) == doctest::Approx(-6.0).epsilon(0.2));

    fx.SetNumBands(63); // more than it has
    CHECK(fx.GetNumBands() == 31);
    CHECK_THROWS_AS(CMultiBandAnalyzerFX(48000.0f, 9, 512, 31), std::invalid_argument);
}

TEST_CASE("Goniometer: what both channels share is up, what they don't is to the side")
{
    const std::vector<float> v = Noise(4800, 0.8f);
    std::vector<float> vMinus = v;
    for (float& f : vMinus)
        f = -f;
    for (const bool bSide : { false, true }) {
        CGonioMeterFX fx(48000.0f, 2, 512, 10000);
        Play(fx, { v, bSide ? vMinus : v });
        const long n = fx.GetXYPathNumPoints();
        CHECK(n == 255); // the oldest are gone
        // The path holds n horizontal values and then n vertical ones, with 0.5 as the middle.
        // Equal channels leave the first half still and move the second; opposite ones do the
        // reverse. Fetching the path also empties it, as the last check of the loop shows.
        float const* const p = fx.GetXYPath(n);
        const float *const pStill = bSide ? p + n : p, *const pMoves = bSide ? p : p + n;
        CHECK(Largest(0, size_t(n), [&](size_t i) { return pStill[i] - 0.5f; }) < 1e-6f);
        CHECK(Largest(0, size_t(n), [&](size_t i) { return pMoves[i] - 0.5f; }) > 0.2f);
        CHECK(fx.GetXYPathNumPoints() == 0);
    }
    CGonioMeterFX fx(48000.0f, 2, 512, 10000);
    Play(fx, { std::vector<float>(4800, 0.5f) });
    CHECK(fx.GetXYPathNumPoints() == 1); // it doesn't move any more
    CHECK_THROWS_AS(CGonioMeterFX(48000.0f, 1, 512, 10), std::invalid_argument);
}

TEST_CASE("Oscilloscope: one period from trigger to trigger, and a picture that stays")
{
    COscilloscopeFX fx(48000.0f, 1, 512, 512);
    std::vector<float> vX(512), vY(512), vFrozen(512);
    fx.SetTriggerMode(COscilloscopeFX::kRising);
    fx.GetXYPath(512, vX.data(), vY.data());
    Play(fx, { Sine(4800, 480.0f, 1.0f) });
    fx.GetXYPath(512, vX.data(), vY.data());
    CHECK(vX[256] == 0.5f);
    // At 480 Hz a period is 100 frames. The picture starts about two frames after the crossing, at
    // 0.5 + 0.5 * sin(2 * pi * 0.02) = 0.56, so the top comes at 23 and not at 25, and the bottom
    // at 73. From point 100 on the line rests in the middle.
    CHECK(vY[0] == doctest::Approx(0.55).epsilon(0.07)); // the crossing
    CHECK(vY[23] == doctest::Approx(1.0).epsilon(0.01));
    CHECK(vY[73] == doctest::Approx(0.0).epsilon(0.01));
    CHECK(vY[100] == 0.5f);
    fx.SetFreeze(true);
    fx.GetXYPath(512, vX.data(), vFrozen.data());
    Play(fx, { Sine(4800, 960.0f, 0.3f) });
    fx.GetXYPath(512, vX.data(), vY.data());
    CHECK(vY == vFrozen);
}

TEST_CASE("Peaks between the samples become dips of the level")
{
    CInterSamplePeakDetectorFX fx(48000.0f, 1, 512);
    fx.SetLA(CInterSamplePeakDetectorFX::kAttack, 10.0f);
    fx.SetLA(CInterSamplePeakDetectorFX::kRelease, 20.0f);
    fx.SetLA(CInterSamplePeakDetectorFX::kMaxAttenuation, 2.0f);
    fx.SetLA(CInterSamplePeakDetectorFX::kPeakAmount, 1.0f);
    // At a quarter of the rate and between two samples: 0.95 at each, 1.34 between them
    std::vector<float> v(48000);
    // Two samples of 0.8 and two of -0.8 take turns, as in a sine whose top lies midway between
    // two equal samples: 0.8 * sqrt(2) = 1.13, or 1.07 dB above full scale. Hence the dip below
    // -0.9 further down.
    for (size_t i = 24000; i < 24400; ++i)
        v[i] = (i / 2 % 2 ? -0.8f : 0.8f);
    CHECK(fx.GetClippedISPListPointer()->empty());
    Play(fx, { v });
    const std::vector<TLevelEvent>& events = *fx.GetClippedISPListPointer();
    REQUIRE(events.size() == 3);
    CHECK(+events[1].m_llPosition >= 23900);
    CHECK(+events[1].m_llPosition < 24500);
    // The dip is framed by an event where the attack starts, 10 ms or 480 frames earlier, and one
    // where the release ends, 20 ms or 960 frames later.
    CHECK(+events[0].m_llPosition == events[1].m_llPosition - 480);
    CHECK(+events[2].m_llPosition == events[1].m_llPosition + 960);
    CHECK(events[1].m_fLevel < -0.9f);
    CHECK(events[1].m_fLevel >= -2.0f);
    fx.SetLA(CInterSamplePeakDetectorFX::kPeakAmount, 0.0f);
    CHECK(fx.GetClippedISPListPointer()->size() == 1);
}

TEST_CASE("Pairs of a surround layout")
{
    CSpeakerHost host;
    const auto names = [&](TAudioBusFormat eLayout) {
        const TCorrelationPairs pairs(host, eLayout);
        std::string s;
        for (long p = 0; p < pairs.m_lCount; ++p)
            s += std::string(pairs.m_aPairs[size_t(p)].m_acName) + (p == pairs.m_lFeatured ? "*" : "") + " ";
        return s;
    };
    CHECK(names(2) == "L-R* ");
    // The lone asterisk is a seventh pair with an empty name, which is the featured one. The
    // layout below has no featured pair among those it lists.
    CHECK(names(5) == "L-R Ls-Rs L-C C-R R-Rs Ls-L * "); // 5.1
    CHECK(names(3) == "L-R Ls-Rs R-Rs Ls-L ");
}

TEST_CASE("The combined meter answers its editor")
{
    CTestPlugIn plugIn(NewInstanceCMultiMeterShell(), 4); // 5.1
    CHECK(plugIn.m_lStatus == 0);
    CHECK(plugIn->GetController(kGonioPair));
    CHECK_FALSE(plugIn->GetController(kCorrelation));
    plugIn->CtrlSetFaderPosition(kTruePeak, 1, kSourceUser);
    CHECK(plugIn->CtrlValue(kLevelMode) == 4.0f);
    const KolxReleaseScope scope;
    auto const* const pPairs = KolxCast<__KolxDictionary>(plugIn->GetProperty(MakePropertyID(1001)));
    REQUIRE(pPairs);
    CHECK(plugIn->GetProperty(MakePropertyID(1000)) == nullptr);
}

TEST_CASE("Meters: settings of smaller layouts leave what those lacked as it begins")
{
    const struct { char m_aFrom[24]; CPlugInShell* (*m_pNew)(); long m_lLayout; bool m_bOld; } aCases[] = {
        { "mono",             NewInstanceCMultiMeterShell,   0, false },
        { "quad",             NewInstanceCMultiMeterShell,   3, false },
        { "mono, older",      NewInstanceCMultiMeterShell,   0, true },
        { "stereo, older",    NewInstanceCMultiMeterShell,   1, true },
        { "stereo, levels",   NewInstanceCPeakRMSMeterShell, 1, false },
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_aFrom);
        // A setting from the small layout goes into a surround instance, which must then save the
        // same bytes as one that was never given a setting.
        CTestPlugIn small(c.m_pNew(), c.m_lLayout), surround(c.m_pNew(), 4), fresh(c.m_pNew(), 4); // 5.1
        const std::vector<char> vSmall = SettingOf(*small);
        CStoredSetting setting(vSmall.data(), long(vSmall.size()));
        // For the older cases the current values are written into the setting one by one, from
        // index 1 on; index 0 is left as it was saved.
        for (long i = 1; i < setting.Count() && c.m_bOld; ++i)
            setting.Set(i, small->CtrlValue(i));
        REQUIRE(surround->SetSettings(setting.Data(), setting.Size(), 0, nullptr) == 0);
        CHECK(SettingOf(*surround) == SettingOf(*fresh));
    }

    // In 7.1, which has all channels, they may all be off
    CTestPlugIn off(NewInstanceCMultiMeterShell(), 6);
    for (int i = 15; i < kTruePeak; ++i)
        off->CtrlSetValue(i, 0.0f);
    const std::vector<char> vOff = SettingOf(*off);
    // The plug-in gets its own setting back. Zeros from a layout with all channels are a choice
    // and must stay, and not be taken for something that was lacking.
    REQUIRE(off->SetSettings(vOff.data(), long(vOff.size()), 0, nullptr) == 0);
    CHECK(SettingOf(*off) == vOff);
}
