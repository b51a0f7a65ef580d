/*
 * Tests the auto filter's modes, its envelope trigger, resonance, LFO and the conversion of old
 * settings. Still() gives settings in which nothing moves the filter, and each test then turns on
 * just the movement that it examines. Play() handles one output channel with an optional key
 * signal; the stereo tests have loops of their own, because they need a second output buffer. The
 * test with the song also drives the global transport state and has to reset it afterwards.
 */
#include "../OldSetting.h"
#include "Sound.h"
#include "effects/filters/AutoFilter.h"
#include "framework/TestHost.h"
#include "platform/MusicalContext.h"
#include <doctest/doctest.h>

// Parameters, by the numbers that songs store
enum : int { kRate = 32 };

CPlugInShell* NewInstanceCAutoFilterShell();

using FX = CAutoFilter;

static FX::TSettings Still(int iMode, float fCutoff) // nothing moves the filter
{
    FX::TSettings s;
    s.m_iMode = iMode;
    s.m_fCutoff = fCutoff;
    s.m_fEnvelopeDepth = 0.0f;
    return s;
}

// The length has to be a multiple of 160 frames, and a key at least as long as the sound. The same
// pointers serve as input and output, so this suits effects with one output channel; a second one
// would be written into the caller's constant key.
static std::vector<float> Play(FX& fx, std::vector<float> v, const std::vector<float>& vKey = {})
{
    for (size_t i = 0; i < v.size(); i += 160) {
        float* apIn[] = { &v[i], vKey.empty() ? nullptr : const_cast<float*>(&vKey[i]) };
        TProcessInfo info(long(i), 160, apIn, apIn, nullptr);
        fx.Process(&info);
    }
    return v;
}

TEST_CASE("Auto filter: every mode where the cutoff says")
{
    const struct { char m_aWhat[16]; int m_iMode; float m_fHz, m_fLevel; } aCases[] = { // the cutoff is at 1000 Hz
        { "6 dB, low",       FX::kLP6,      20,   0 },    { "6 dB, corner",  FX::kLP6,  1000, -3 },
        { "24 dB, corner",   FX::kLP24,     1000, -12 },  { "24 dB, above",  FX::kLP24, 8000, -73 },
        { "high pass, low",  FX::kHP,       100,  -40 },  { "high pass",     FX::kHP,   10000, 0 },
        { "band pass",       FX::kBP,       1000, -1.7f }, { "low pass",     FX::kLP,   100,  0 },
        { "notch, centre",   FX::kNotch,    1000, -25 },  { "no filter",     FX::kNoFilter, 1000, 0 },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        FX fx(48000.0f, 1, 0, 1, nullptr, 512);
        // The cutoff runs over three decades from 20 Hz in 100 steps: 100 * log10(1000 / 20) / 3 =
        // 56.6 stands for 1000 Hz.
        fx.Coefficients(Still(c.m_iMode, 100.0f * std::log10(50.0f) / 3.0f));
        fx.Reset();
        std::vector<float> v(32000);
        v[0] = 0.01f;
        // The impulse of 0.01 is 40 dB down, which the 40.0 makes up for.
        const double dLevel = 40.0 + 20.0 * std::log10(std::abs(ResponseAt(Play(fx, v), c.m_fHz / 48000.0f)));
        // For the notch the level is an upper limit, as its exact depth does not matter. Elsewhere
        // 0.5 dB is allowed, and 3 dB for levels below -50 dB.
        if (c.m_iMode == FX::kNotch)
            CHECK(dLevel < c.m_fLevel);
        else
            CHECK(std::abs(dLevel - c.m_fLevel) < (c.m_fLevel < -50.0f ? 3.0 : 0.5));
    }
}

TEST_CASE("Auto filter: a loud key opens it, once for each time that it was 6 dB quieter")
{
    FX fx(48000.0f, 1, 1, 1, nullptr, 512);
    // A cutoff of 30 is 20 * 10^0.9 = 159 Hz, more than four octaves below the 3 kHz sine, so the
    // closed filter lets next to nothing through.
    FX::TSettings s = Still(FX::kLP24, 30.0f);
    s.m_fThreshold = -12.0f;
    s.m_fEnvelopeDepth = 100.0f;
    s.m_fEnvelopeDynamic = 0.0f;
    // Without sustain the filter closes again while the key is still loud, so that a second
    // opening can be told from the first.
    s.m_fSustain = 0.0f;
    fx.Coefficients(s);
    fx.Reset();
    std::vector<float> vKey(96000);
    const auto fill = [&](size_t uFrom, size_t uTo, float f) {
        std::fill(vKey.begin() + long(uFrom), vKey.begin() + long(uTo), f);
    };
    // The threshold is -12 dB, so the trigger is ready again below -18 dB. 0.5 is -6 dB and
    // triggers; 0.15 is -16.5 dB, too loud to make it ready; 0.05 is -26 dB and does.
    fill(16000, 40000, 0.5f);
    fill(40000, 48000, 0.15f); // not quiet enough
    fill(48000, 56000, 0.5f);
    fill(56000, 72000, 0.05f);
    fill(72000, 96000, 0.5f);
    const std::vector<float> v = Play(fx, Sine(96000, 3000.0f, 0.5f), vKey);
    CHECK(Peak(v, 4000, 16000) < 0.01f);
    CHECK(Peak(v, 16000, 18000) > 0.3f);
    // Covers the return of the loud key at frame 48000, which must not open the filter.
    CHECK(Peak(v, 36000, 72000) < 0.01f);
    CHECK(Peak(v, 72000, 74000) > 0.3f);
}

TEST_CASE("Auto filter: full resonance rings and stays bounded, also above what the plug-in offers")
{
    for (int iMode : { FX::kLP24, FX::kBP, FX::kPeak })
        for (float fResonance : { 100.0f, 200.0f }) {
            CAPTURE(iMode);
            FX fx(48000.0f, 1, 0, 1, nullptr, 512);
            FX::TSettings s = Still(iMode, 60.0f);
            s.m_fResonance = fResonance;
            fx.Coefficients(s);
            // Follows from the settings alone, before any sound is played: at full resonance the
            // tail is reported as the longest possible.
            CHECK(fx.RegionGate() == std::numeric_limits<long>::max());
            fx.Reset();
            const std::vector<float> v = Play(fx, Noise(96000, 0.5f));
            CHECK(Peak(v) < 100.0f);
        }
}

TEST_CASE("Auto filter: the right channel's LFO runs ahead, and the cutoffs spread")
{
    FX fx(48000.0f, 1, 0, 2, nullptr, 512);
    FX::TSettings s = Still(FX::kLP24, 40.0f);
    s.m_fLfoHz = 2.0f;
    s.m_fLfoDepth = 20.0f;
    s.m_fStereoPhase = 180.0f;
    fx.Coefficients(s);
    fx.Reset();
    std::vector<float> vLeft = Sine(96000, 1000.0f, 0.5f), vRight(96000);
    for (size_t i = 0; i < vLeft.size(); i += 160) {
        // The left output overwrites the input block, while the right one has its own buffer.
        float *pIn = &vLeft[i], *apOut[] = { &vLeft[i], &vRight[i] };
        TProcessInfo info(long(i), 160, &pIn, apOut, nullptr);
        fx.Process(&info);
    }
    // Half a period of 0.5 s lies between them
    const auto level = [](const std::vector<float>& v, size_t u) { return Peak(v, u, u + 480); };
    // The period is 24000 frames, so 180 degrees are 12000. Ten points, 2400 frames apart, cover
    // one whole period.
    for (size_t u = 48000; u < 72000; u += 2400)
        CHECK(level(vLeft, u) == doctest::Approx(level(vRight, u + 12000)).epsilon(0.05));
    // Guards the loop above, which a filter that stands still would pass as well.
    CHECK(Largest(48000, 72000, [&](size_t i) { return vLeft[i] - vRight[i]; }) > 0.1f);
}

TEST_CASE("Auto filter: slow LFOs keep their rate at high sample rates")
{
    for (const float fHz : { 0.001f, 0.01f }) {
        CAPTURE(fHz);
        FX fx(96000.0f, 1, 0, 1, nullptr, 512);
        FX::TSettings s = Still(FX::kNoFilter, 50.0f);
        s.m_iWaveform = FX::kSawUp;
        s.m_fLfoHz = fHz;
        fx.Coefficients(s);
        fx.Reset();
        Play(fx, std::vector<float>(960000));
        // 960000 frames are 10 s, and the rising saw shows the part of the period that has passed:
        // 0.01 at 0.001 Hz. One frame adds only about 1e-8, so rounding in a running float sum
        // would show.
        CHECK(fx.GetLfo() / fHz == doctest::Approx(10.0).epsilon(0.01));
    }
}

TEST_CASE("Auto filter: random cutoffs are the same left and right, free and with the song")
{
    for (const bool bSynced : { false, true }) {
        CAPTURE(bSynced);
        FX fx(48000.0f, 1, 0, 2, nullptr, 512);
        FX::TSettings s = Still(FX::kLP24, 40.0f);
        s.m_iWaveform = FX::kRandom;
        s.m_fLfoHz = 7.0f;
        s.m_fLfoDepth = 50.0f;
        s.m_bSynced = bSynced;
        s.m_iNoteValue = -10;
        fx.Coefficients(s);
        fx.Reset();
        std::vector<float> vLeft = Noise(192000, 0.5f), vRight(192000);
        TransportState state{ .lTempo = 120000, .bPlaying = true };
        for (size_t i = 0; i < vLeft.size(); i += 160) {
            state.lPosition = long(i);
            // At 120 beats per minute a quarter note lasts half a second, which is 24000 frames.
            state.lSongPosition = long(double(i) * kSongUnitsPerQuarter / 24000.0);
            SetTransportState(state);
            float *pIn = &vLeft[i], *apOut[] = { &vLeft[i], &vRight[i] };
            TProcessInfo info(long(i), 160, &pIn, apOut, nullptr);
            fx.Process(&info);
        }
        // The transport state is shared by the whole program, and later tests would otherwise find
        // a song playing.
        ResetTransportState();
        CHECK(Difference(vLeft, vRight) == 0.0f);
    }
}

TEST_CASE("Auto filter: old settings have the LFO's rate in two parameters")
{
    CTestPlugIn filter(NewInstanceCAutoFilterShell());
    // The old rate is the value in 7 times the percentage in 8: 2.0 * 110 / 100 = 2.2, which has
    // to arrive in kRate.
    std::vector<float> vValues(33);
    vValues[7] = 2.0f;
    vValues[8] = 110.0f;
    const std::vector<char> vSetting = Setting(*filter, vValues);
    REQUIRE(filter->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
    CHECK(filter->CtrlValue(kRate) == doctest::Approx(2.2));
}
