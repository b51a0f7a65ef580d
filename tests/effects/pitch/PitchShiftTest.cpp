/*
 * Feeds tones, clicks and noise to the pitch shifter and checks three things: that the new pitch
 * is there and nearly alone, that the sound is as late as the reported latency says, and that
 * changes during the sound leave no click or hole. Shifted runs a fresh effect with fixed
 * settings; tests of changes call Set between blocks instead. The plug-in shell is used where
 * modes, mixing, delay compensation or old settings matter.
 */
#include "../../Material.h"
#include "../OldSetting.h"
#include "../delay/RunDelay.h"
#include "effects/pitch/PitchShift.h"
#include "framework/TestHost.h"
#include <doctest/doctest.h>
#include <tuple>

// Parameters, by the numbers that songs store
enum : int { kMix = 1, kSemitones, kMode = 11, kCompensation };

CPlugInShell* NewInstanceCPitchShiftShell();

static TSound Shifted(const TSound& in, const CPitchShift::TSettings& settings, long lBlock = 500)
{
    CPitchShift fx(48000.0f, long(in.size()));
    fx.Set(settings);
    fx.Reset();
    return Play(fx, in, lBlock);
}

TEST_CASE("Pitch shifter: a tone comes out at its new pitch, nearly alone")
{
    for (float fSemitones : { -12.0f, -3.0f, 0.2f, 4.0f, 12.0f, 24.0f })
        for (float fHz : { 110.0f, 440.0f }) {
            CAPTURE(fSemitones);
            CAPTURE(fHz);
            const TSound out = Shifted({ Sine(96000, fHz, 0.5f) }, { .m_fSemitones = fSemitones });
            // In waves per frame, as Partial wants it: 110 Hz shifted by 12 semitones gives 220 /
            // 48000.
            const double dNew = double(fHz) * std::exp2(double(fSemitones) / 12.0) / 48000.0;
            double dPower = 0.0;
            for (size_t i = 48000; i < 96000; ++i)
                dPower += double(out[0][i]) * double(out[0][i]) / 48000.0;
            const double dTone = 0.5 * std::norm(Partial(out[0].data() + 48000, 48000, dNew));
            // A tone of amplitude 0.5 has a power of 0.5 * 0.5 * 0.5 = 0.125. What is left of the
            // total power is everything that isn't the tone, and it has to stay below one percent.
            CHECK(dTone == doctest::Approx(0.125).epsilon(0.05));
            CHECK(dPower - dTone < 0.01 * dPower);
        }
}

TEST_CASE("Pitch shifter: as late as it reports, and the sides may go apart")
{
    std::vector<float> vIn(6000);
    vIn[100] = 1.0f;
    CPitchShift::TSettings settings;
    // Without a shift the pulse of frame 100 has to arrive with exactly its own value, on exactly
    // the reported frame.
    CHECK(Shifted({ vIn }, settings)[0][size_t(100 + CPitchShift::Latency(settings, 48000.0f))] == 1.0f);
    settings.m_fSemitones = 12.0f;
    settings.m_bInvert = true;
    const auto vTone = Sine(96000, 300.0f, 0.5f);
    const TSound out = Shifted({ vTone, vTone }, settings);
    CHECK(std::abs(Partial(out[0].data() + 48000, 48000, 600.0 / 48000.0)) > 0.45);
    CHECK(std::abs(Partial(out[1].data() + 48000, 48000, 150.0 / 48000.0)) > 0.45);
}

TEST_CASE("Pitch shifter: shifted up, hits behind a silence are as late as it reports, on average")
{
    for (float fSemitones : { 12.0f, 7.0f }) {
        CAPTURE(fSemitones);
        const CPitchShift::TSettings settings{ .m_fSemitones = fSemitones };
        // The odd distance lets the hits meet the shifter in ever different states. A single hit
        // may come early or late, so only the mean of the forty is compared, with 300 frames or
        // about 6 ms of room.
        constexpr size_t kHits = 40, kApart = 13579;
        std::vector<float> v(kHits * kApart);
        for (size_t i = 0; i < kHits; ++i)
            AddHit(v, double(i * kApart) / 48000.0, 48000.0f, 0.7f, 60.0f, 0.5f, 0.02, 7);
        const std::vector<float> vOut = Shifted({ v }, settings)[0];
        double dLate = 0.0;
        for (size_t i = 0; i < v.size(); i += kApart) {
            size_t u = i;
            while (std::abs(vOut[u]) < 0.1f)
                ++u;
            dLate += double(u - i) / double(kHits);
        }
        CHECK(std::abs(dLate - double(CPitchShift::Latency(settings, 48000.0f))) < 300.0);
    }
}

TEST_CASE("Pitch shifter: back at no shift the sound is in time again, without a click")
{
    CPitchShift fx(48000.0f, 1);
    fx.Set({ .m_fSemitones = 5.0f });
    fx.Reset();
    const TSound in = { Sine(96000, 440.0f, 0.5f) };
    Play(fx, in, 500);
    fx.Set({});
    // Two seconds hold 880 whole waves of 440 Hz, so the tone goes on without a seam from the
    // first Play to this one. A sharp bend can then only come from the change of the settings.
    const TSound out = Play(fx, in, 500);
    const size_t uLate = size_t(CPitchShift::Latency({}, 48000.0f));
    CHECK(Largest(48000, 96000, [&](size_t i) { return out[0][i] - in[0][i - uLate]; }) == 0.0f);
    CHECK(LargestBend(out[0]) < 2.0f * LargestBend(in[0]));
}

TEST_CASE("Pitch shifter: without a shift it changes nothing, and a held tone keeps its level when one begins")
{
    CTestPlugIn plugIn(NewInstanceCPitchShiftShell());
    plugIn->CtrlSetValue(kCompensation, 1.0f);
    CHECK(plugIn->GetProcessDelay() == 0);
    const auto vNoise = Noise(512, 0.5f);
    for (auto& v : plugIn.m_vIn)
        std::copy(vNoise.begin(), vNoise.end(), v.begin());
    for (int i = 0; i < 10; ++i)
        plugIn.Run(512);
    CHECK(Difference(plugIn.m_vOut, plugIn.m_vIn) < 1e-6f); // half of it is the dry sound

    for (float fSemitones : { -7.0f, -0.1f, 0.1f, 7.0f }) {
        CAPTURE(fSemitones);
        CPitchShift fx(48000.0f, 1);
        fx.Set({ .m_fCrossfade = 1.0f });
        fx.Reset();
        const TSound out = Play(fx, { Sine(48000, 300.0f, 0.5f) }, 500, [&](size_t i) {
            // The callback gets the first frame of a block, and 24000 is a multiple of 500, so the
            // change happens exactly once.
            if (i == 24000)
                fx.Set({ .m_fSemitones = fSemitones, .m_fCrossfade = 1.0f });
        });
        // Each window is 160 frames, one wave of 300 Hz, and they overlap by half. Seven semitones
        // down the wave is about 240 frames long with a peak every 120, so each window still holds
        // one. A hole in the crossfade would show as a lower peak.
        for (size_t i = 23000; i < 30000; i += 80) // half waves
            CHECK(Peak(out[0], i, i + 160) > 0.48f);
    }
}

TEST_CASE("Pitch shifter: a shift downwards that begins under a held tone is no later than it reports")
{
    const CPitchShift::TSettings settings = { .m_fSemitones = -5.0f, .m_fGrain = 60.0f, .m_fCrossfade = 1.0f };
    double dLate = 0.0; // frames that the tone goes on behind its end, wherever the taps stand then
    // Eight ends, 1440 frames or half a grain apart, catch the shifter in different positions. The
    // tone has a mean power of 0.125, so dividing the energy behind its end by 0.125 * 8 gives the
    // mean number of frames for which it goes on.
    for (size_t uEnd = 60000; uEnd < 71520; uEnd += 1440) {
        CPitchShift fx(48000.0f, 1);
        // No settings are given before this, so the effect starts without a shift. It begins only
        // at frame 24000, under the sounding tone.
        fx.Reset();
        std::vector<float> vTone = Sine(84000, 300.0f, 0.5f);
        std::fill(vTone.begin() + long(uEnd), vTone.end(), 0.0f);
        const TSound out = Play(fx, { vTone }, 500, [&](size_t i) {
            if (i == 24000)
                fx.Set(settings);
        });
        for (size_t i = uEnd; i < vTone.size(); ++i)
            dLate += double(out[0][i]) * double(out[0][i]) / (0.125 * 8.0);
    }
    CHECK(dLate < double(CPitchShift::Latency(settings, 48000.0f)));
}

TEST_CASE("Pitch shifter: operating mode and preset of older settings become one mode")
{
    for (const auto& [fMode, fPreset, fNew] :
         { std::tuple(0.0f, 2.0f, 2.0f), { 0.0f, 3.0f, 4.0f }, { 1.0f, 0.0f, 3.0f }, { 2.0f, 0.0f, 4.0f } }) {
        CTestPlugIn plugIn(NewInstanceCPitchShiftShell());
        std::vector<float> v(12);
        // The preset decides in operating mode 0, where 2 stays 2 and 3 becomes 4. The operating
        // modes 1 and 2 give 3 and 4.
        v[4] = fPreset;
        v[5] = fMode;
        const auto vBlob = Setting(*plugIn, v);
        CHECK(plugIn->SetSettings(vBlob.data(), long(vBlob.size()), 0, nullptr) == 0);
        CHECK(plugIn->CtrlValue(kMode) == fNew);
    }
}

TEST_CASE("Pitch shifter: one engine fades into the other when the mode changes")
{
    CTestPlugIn plugIn(NewInstanceCPitchShiftShell());
    REQUIRE(plugIn.m_lStatus == 0);
    plugIn->CtrlSetValue(kMix, 100.0f);
    plugIn->CtrlSetValue(kSemitones, 5.0f);
    plugIn->Reset();
    const auto vTone = Sine(2 * 96000, 200.0f, 0.5f);
    float fBefore = 0.0f, fSharpest = 0.0f, fWas = 0.0f;
    for (size_t uBlock = 0; uBlock < 300; ++uBlock) {
        // Mode 5 is chosen in blocks 50, 170 and 290 and mode 3 in 110 and 230, so each fade has
        // 60 blocks, or 0.64 seconds, before the next one.
        if (uBlock % 60 == 50)
            plugIn->CtrlSetValue(kMode, uBlock % 120 == 50 ? 5.0f : 3.0f);
        for (auto& v : plugIn.m_vIn)
            std::copy_n(vTone.data() + uBlock * 512, 512, v.begin());
        plugIn.Run(512);
        for (float f : plugIn.m_vOut[0]) {
            if (uBlock > 10) // the delay line is full
                fSharpest = std::max(fSharpest, std::abs(f - 2.0f * fBefore + fWas));
            // The two last frames are kept up during the skipped blocks too, and in this order, so
            // that the first bend that counts has its true neighbours.
            fWas = fBefore;
            fBefore = f;
        }
    }
    // Five semitones up, 200 Hz become 267, whose sharpest bend is 0.5 * (2 pi * 267 / 48000)^2 =
    // 0.0006.
    CHECK(fSharpest < 0.01f); // of the tone itself: 0.0006
}

TEST_CASE("Pitch shifter: the tracking mode is as late as it reports, at every rate")
{
    for (float fFs : { 32000.0f, 44100.0f, 96000.0f }) {
        CAPTURE(fFs);
        CTestPlugIn plugIn(NewInstanceCPitchShiftShell(), 0, fFs);
        plugIn->CtrlSetValue(kMode, 5.0f);
        plugIn->CtrlSetValue(kCompensation, 1.0f);
        plugIn->CtrlSetValue(kMix, 100.0f);
        plugIn->CtrlSetValue(kSemitones, 3.0f);
        plugIn->Reset();
        double dAt = 0.0, dEnergy = 0.0;
        // The tone swells and fades symmetrically around 0.6 seconds. The centre of the output's
        // energy, dAt / dEnergy, therefore lies behind this middle by just the delay, whatever the
        // pitch. At 1.2 seconds the bell is 7.5 widths from its middle and practically silent.
        const double dMiddle = 0.6 * double(fFs), dWidth = 0.08 * double(fFs);
        for (long i = 0; i < long(1.2f * fFs); i += 512) {
            for (size_t k = 0; k < 512; ++k) {
                const double t = double(i) + double(k), d = (t - dMiddle) / dWidth;
                plugIn.m_vIn[0][k] = float(0.5 * std::exp(-d * d) * std::sin(2.0 * M_PI * 220.0 * t / double(fFs)));
            }
            plugIn.Run(512);
            for (size_t k = 0; k < 512; ++k) {
                const double e = double(plugIn.m_vOut[0][k]) * double(plugIn.m_vOut[0][k]);
                dEnergy += e;
                dAt += e * (double(i) + double(k));
            }
        }
        CHECK(std::abs(dAt / dEnergy - dMiddle - double(plugIn->GetProcessDelay())) < 0.003 * double(fFs));
    }
}
