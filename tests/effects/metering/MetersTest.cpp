/*
 * Sends sines, noise and short hits of known level through the meters and checks loudness, true
 * peak, level, correlation and tempo against values that can be worked out. The effects are fed
 * directly, block by block, with a position that most of the tests count on themselves. The
 * plug-in tests also move the main loop forward between blocks, since the displayed values depend
 * on both. Several tests change the sound halfway, to see what a reading keeps, what it lets go
 * and which reset clears it.
 */
#include "Sound.h"
#include "effects/metering/BPMDetectorFX.h"
#include "effects/metering/CorrelationMeterFX.h"
#include "effects/metering/LevelMeterFX.h"
#include "effects/metering/LoudnessMeterFX.h"
#include "framework/TestHost.h"
#include "platform/MainLoop.h"
#include <doctest/doctest.h>
#include <stdexcept>
#include <utility>

// Parameters, by the numbers that songs store
enum : int { kCorrelation = 1 };
enum : int { kLevelMode = 1, kLevelPeak = 8, kLevelPeakMargin = 24, kLevelRMS = 41 };
enum : int { kLoudnessRun = 1, kLoudnessReset, kLoudnessMomentary = 5, kLoudnessIntegrated = 7, kLoudnessRange };

CPlugInShell* NewInstanceCLoudnessMeterShell();
CPlugInShell* NewInstanceCPeakRMSMeterShell();
CPlugInShell* NewInstanceCCorrelationMeterShell();

// Sines of 1 kHz in a row: seconds and the peak level of each, on the given channels
struct TTone
{
    double m_dSeconds, m_ddB;
};

// Plays the tones without a gap: the position runs on, so the sine keeps its phase and only its
// level changes. The last block of a tone may be shorter than 512. Channels that aren't in
// vChannels get no signal. The result refers to the meter inside fx and is valid only as long as
// fx is.
static CLoudnessMeter const& Measure(CLoudnessMeterFX& fx, float fFs, std::vector<TTone> const& vTones,
                                     std::vector<long> const& vChannels, long lChannels)
{
    fx.SetRunning(true);
    std::vector<std::vector<float>> vBuffers(size_t(lChannels), std::vector<float>(512));
    std::vector<float*> vp;
    for (auto& v : vBuffers)
        vp.push_back(v.data());
    long lPosition = 0;
    for (TTone const& tone : vTones)
        for (long lEnd = lPosition + long(tone.m_dSeconds * double(fFs)); lPosition < lEnd;) {
            const long n = std::min(512L, lEnd - lPosition);
            for (long c : vChannels)
                for (long i = 0; i < n; ++i)
                    vBuffers[size_t(c)][size_t(i)] =
                        float(std::pow(10.0, tone.m_ddB / 20.0) *
                              std::sin(2.0 * M_PI * 1000.0 * double(lPosition + i) / double(fFs)));
            TProcessInfo info(lPosition, n, vp.data(), vp.data());
            fx.Process(&info);
            lPosition += n;
        }
    return fx.Meter();
}

// What the broadcasters' recommendation asks of a meter, with its own signals where sines make them
TEST_CASE("Loudness: signals of known loudness read as they should")
{
    struct TCase
    {
        std::string m_pWhat;
        std::vector<TTone> m_vTones;
        float m_fIntegrated, m_fMomentary, m_fRange;
    };
    // NAN marks a reading that isn't checked. For 20.1 s at -20 between two passages of 20 s at
    // -26 the mean power is (40 * 0.00251 + 20.1 * 0.01) / 60.1 = 0.00502, or -23. In the last
    // case the loud and the soft passage average -22.8, and the gate 10 below that, at -32.8,
    // drops the -34. If the pause counted, the gate would sink to about -36.8, let the soft
    // passage in and spoil the -20.
    const TCase aCases[] = {
        { "-23 dB for 20 s", { { 20, -23 } }, -23.0f, -23.0f, 0.0f },
        { "-33 dB for 20 s", { { 20, -33 } }, -33.0f, -33.0f, 0.0f },
        { "the quiet ends are gated", { { 10, -36 }, { 60, -23 }, { 10, -36 } }, -23.0f, -36.0f, NAN },
        { "so are silent ones", { { 10, -72 }, { 10, -36 }, { 60, -23 }, { 10, -36 }, { 10, -72 } }, -23.0f, NAN, NAN },
        { "20.1 s louder and softer", { { 20, -26 }, { 20.1, -20 }, { 20, -26 } }, -23.0f, -26.0f, NAN },
        { "a range of 10", { { 20, -20 }, { 20, -30 } }, NAN, -30.0f, 10.0f },
        { "a range of 5", { { 20, -20 }, { 20, -15 } }, NAN, -15.0f, 5.0f },
        { "a range of 20", { { 20, -40 }, { 20, -20 } }, NAN, -20.0f, 20.0f },
        { "a range of 15", { { 20, -50 }, { 20, -35 }, { 20, -20 }, { 20, -35 }, { 20, -50 } }, NAN, NAN, 15.0f },
        { "a pause doesn't count", { { 20, -20 }, { 60, -200 }, { 20, -34 } }, -20.0f, -34.0f, NAN },
    };
    for (float fFs : { 44100.0f, 48000.0f, 96000.0f })
        for (TCase const& c : aCases) {
            CAPTURE(fFs);
            CAPTURE(c.m_pWhat);
            CLoudnessMeterFX fx(fFs, 2, 512, kBusStereo);
            Measure(fx, fFs, c.m_vTones, { 0, 1 }, 2);
            CLoudnessMeter const& meter = fx.Meter();
            // A NAN as the expected value passes with any reading, while a NAN as the reading
            // fails, because its comparison is false.
            const auto near = [](float f, float fExpected, float fTolerance) {
                return std::isnan(fExpected) || std::abs(f - fExpected) <= fTolerance;
            };
            CHECK_MESSAGE(near(meter.GetIntegrated(), c.m_fIntegrated, 0.1f), meter.GetIntegrated());
            CHECK_MESSAGE(near(meter.GetMomentary(), c.m_fMomentary, 0.1f), meter.GetMomentary());
            CHECK_MESSAGE(near(meter.GetRange(), c.m_fRange, 1.0f), meter.GetRange());
        }
}

TEST_CASE("Loudness: speakers count by where they stand")
{
    // 5.1: left, right, left and right surround, centre, LFE
    const struct
    {
        long m_lChannel;
        float m_fExpected;
    } aCases[] = { { 0, -23.0f - 3.01f }, { 2, -23.0f - 3.01f + 1.49f }, { 4, -23.0f - 3.01f }, { 5, kNoLoudness } };
    for (auto const& c : aCases) {
        CAPTURE(c.m_lChannel);
        CLoudnessMeterFX fx(48000.0f, 6, 512, kBus51);
        CHECK(Measure(fx, 48000.0f, { { 4, -23 } }, { c.m_lChannel }, 6).GetShortTerm() ==
              doctest::Approx(c.m_fExpected).epsilon(0.002));
    }
}

// Also from the recommendation: sines that no sample catches at their top
TEST_CASE("True peaks: within 0.2 dB above and 0.4 dB below, at every sample rate")
{
    // The phase decides how far the samples miss the top. With 4 samples per cycle and 45 degrees
    // each sample is at 0.707 of the amplitude, so plain sample peaks would read 3 dB too low.
    // With an amplitude of 1.41 the samples stay just below 1 while the sine between them goes
    // well beyond.
    const struct
    {
        double m_dPerCycle, m_dDegrees, m_dAmplitude;
    } aCases[] = { { 4, 0, 0.5 }, { 4, 45, 0.5 }, { 6, 60, 0.5 }, { 8, 67.5, 0.5 }, { 4, 45, 1.41 } };
    for (float fFs : { 44100.0f, 48000.0f, 96000.0f })
        for (auto const& c : aCases) {
            const double dPerCycle = fFs > 50000.0f ? 2.0 * c.m_dPerCycle : c.m_dPerCycle; // up to 12 kHz
            CAPTURE(fFs);
            CAPTURE(dPerCycle);
            CAPTURE(c.m_dDegrees);
            CLevelMeterFX fx(fFs, 1, 512, true);
            fx.SetISP(true);
            std::vector<float> v(512);
            float* p = v.data();
            for (long b = 0; b < 20; ++b) {
                for (long i = 0; i < 512; ++i) // fades in, since the recommendation's signals begin softly too
                    v[size_t(i)] =
                        float(std::min(double(b * 512 + i) / 4800.0, 1.0) * c.m_dAmplitude *
                              std::sin(2.0 * M_PI * double(b * 512 + i) / dPerCycle + c.m_dDegrees * M_PI / 180.0));
                TProcessInfo info(b * 512, 512, &p, &p);
                fx.Process(&info);
            }
            // The margin is the distance from the highest peak up to full scale, so its negative
            // is the peak in dB, from which the true one is subtracted.
            const double dError = -double(fx.GetMargin(0)) - 20.0 * std::log10(c.m_dAmplitude);
            CHECK(dError < 0.2);
            CHECK(dError > -0.4);
        }
}

TEST_CASE("True peaks: bright sounds in full, and none of its own where a measurement begins while a sound plays")
{
    for (float fFs : { 44100.0f, 96000.0f, 192000.0f })
        for (long lBlock : { 1L, 64L, 512L }) {
            CAPTURE(fFs);
            CAPTURE(lBlock);
            CLevelMeterFX fx(fFs, 1, 512, true);
            // The length of v has to be a multiple of lBlock, or the last block would reach beyond
            // its end. The position starts at 0 again with each call.
            const auto play = [&](std::vector<float> v) {
                for (long l = 0; l < long(v.size()); l += lBlock) {
                    float* p = &v[size_t(l)];
                    TProcessInfo info(l, lBlock, &p, &p);
                    fx.Process(&info);
                }
            };
            // One cycle takes 2048 frames, so its top is at 512 and its lowest point at 1536.
            // Measuring begins at both places. A meter that took the time before for silence would
            // see a jump of 1 there and overshoot, and the margin would fall below 0.
            const std::vector<float> vBass = Sine(2048, 48000.0f / 2048.0f, 1.0f);
            play({ vBass.begin(), vBass.begin() + 512 }); // up to its top
            fx.SetISP(true);
            fx.Restart();
            play({ vBass.begin() + 512, vBass.end() });
            fx.Skip(512);
            play({ vBass.begin() + 1536, vBass.end() }); // from its lowest point on
            CHECK(std::abs(fx.GetMargin(0)) < 0.01f);

            std::vector<float> vBright(512);
            play(vBright);
            fx.MarginReset(0);
            // Midway between the two middle samples each of them adds 0.5 * 2 / pi, and each outer
            // one adds a third of that. Together this is 0.849, or -1.42 dB, although no sample
            // exceeds 0.5.
            const float aBright[] = { -0.5f, 0.5f, 0.5f, -0.5f }; // 2 / pi * (1 + 1 / 3) in the middle
            std::copy_n(aBright, 4, &vBright[200]);
            play(vBright);
            CHECK(fx.GetMargin(0) == doctest::Approx(1.42f).epsilon(0.05));
        }
}

TEST_CASE("Level meter: readings per channel, and the audio untouched")
{
    CLevelMeterFX fx(48000.0f, 2, 512, true);
    std::vector<float> vLeft = Sine(512, 1000.0f, 0.5f), vRight(512), vOut(512), vOut2(512);
    float *apIn[] = { vLeft.data(), vRight.data() }, *apOut[] = { vOut.data(), vOut2.data() };
    fx.GetRMS(0);
    for (long b = 0; b < 400; ++b) {
        TProcessInfo info(b * 512, 512, apIn, apOut);
        fx.Process(&info);
    }
    CHECK(vOut == vLeft);
    CHECK(fx.GetPeak(0) == doctest::Approx(-6.02).epsilon(0.01));
    CHECK(fx.GetPeak(0) == doctest::Approx(-6.02).epsilon(0.01)); // for everybody who asks
    CHECK(fx.GetMargin(0) == doctest::Approx(6.02).epsilon(0.01));
    // With two channels, 2 and -1 are both outside. Such a channel reads as having no level, and
    // its margin as the negative of that.
    CHECK(fx.GetPeak(2) == kNoLevel);
    CHECK(fx.GetMargin(-1) == -kNoLevel);
    fx.m_bRMSOn = false;
    CHECK(fx.GetRMS(0) == kNoLevel);
    CHECK_THROWS_AS(CLevelMeterFX(48000.0f, 17, 512, false), std::invalid_argument);
}

TEST_CASE("Correlation: alike, opposite, unrelated, and what is held")
{
    const std::vector<float> a = Noise(48000, 0.5f, 1), b = Noise(48000, 0.5f, 2);
    // Mixes the right channel from the left one's noise and an unrelated one. Each run starts at
    // the beginning of both, so lFrames can't exceed their 48000.
    const auto run = [&](CCorrelationMeterFX& fx, float fLeft, float fRight, float fOther, long lFrames) {
        std::vector<float> vLeft(512), vRight(512);
        for (long l = 0; l + 512 <= lFrames; l += 512) {
            for (size_t i = 0; i < 512; ++i) {
                vLeft[i] = fLeft * a[size_t(l) + i];
                vRight[i] = fRight * a[size_t(l) + i] + fOther * b[size_t(l) + i];
            }
            float* ap[] = { vLeft.data(), vRight.data() };
            TProcessInfo info(l, 512, ap, ap);
            fx.Process(&info);
        }
        return fx.Pair(0).GetCorrelation();
    };
    // For a correlation of one half the right channel is a + sqrt(3) * b. The shared part has
    // power 1 of 4 in all, and 1 / sqrt(1 * 4) = 0.5. A silent channel has to give a correlation
    // of 0 and not a division by zero.
    const struct
    {
        char const* m_pWhat;
        float m_fLeft, m_fRight, m_fOther, m_fCorrelation, m_fBalance;
    } aCases[] = { { "alike", 1, 1, 0, 1, 0 },
                   { "opposite", 1, -0.5f, 0, -1, -0.36f },
                   { "half", 1, 1, 1.7320508f, 0.5f, 0.36f },
                   { "left only", 1, 0, 0, 0, -1 } };
    for (auto const& c : aCases) {
        CAPTURE(c.m_pWhat);
        CCorrelationMeterFX fx(48000.0f, 2, 512, 1);
        CHECK(std::abs(run(fx, c.m_fLeft, c.m_fRight, c.m_fOther, 48000) - c.m_fCorrelation) < 0.05f);
        CHECK(std::abs(fx.Pair(0).GetBalance() - c.m_fBalance) < 0.05f);
    }
    CCorrelationMeterFX fx(48000.0f, 2, 512, 1);
    fx.ForAll([](CCorrelationMeter& meter) {
        meter.SetHoldEnabled(true);
        meter.SetRMSDecay(20.0f);
        meter.SetHoldDecay(50.0f);
    });
    run(fx, 1, 1, 0, 48000);
    fx.ResetHold();
    // About 96 ms of opposite channels leave a minimum near -1. After another 491 ms of equal ones
    // it is still held, after 832 ms more it has been let go, and only the long-time minimum
    // remembers it.
    run(fx, 1, -1, 0, 4800);
    run(fx, 1, 1, 0, 24000);
    CHECK(fx.Pair(0).GetCorrHoldMin() < -0.95f); // 600 ms
    run(fx, 1, 1, 0, 40000);
    CHECK(fx.Pair(0).GetCorrHoldMin() > 0.9f);
    CHECK(fx.Pair(0).GetCorrLongTimeMin() < -0.95f);
    CHECK_THROWS_AS(CCorrelationMeterFX(48000.0f, 6, 512, 1), std::invalid_argument);
}

TEST_CASE("Meter plug-ins show what they measure")
{
    const auto run = [](CTestPlugIn& plugIn, long lBlocks, float fLevel = 0.5f) {
        for (long b = 0; b < lBlocks; ++b) {
            for (auto& v : plugIn.m_vIn)
                for (size_t i = 0; i < 512; ++i)
                    v[i] = fLevel *
                           float(std::sin(2.0 * M_PI * 1000.0 / 48000.0 * double(size_t(plugIn.m_lPosition) + i)));
            plugIn.Run(512);
            // Five blocks are 53 ms of sound, so the main loop keeps roughly the pace of the
            // audio.
            if (b % 5 == 4)
                MainLoop::Advance(0.05);
        }
    };
    const auto text = [](CTestPlugIn& plugIn, long lIndex) {
        char a[32] = "";
        plugIn->CtrlGetValueStringIntern(lIndex, a, sizeof a, plugIn->CtrlGetFaderPosIntern(lIndex));
        return std::string(a);
    };
    CTestPlugIn loudness(NewInstanceCLoudnessMeterShell());
    CHECK(text(loudness, 5) == "-");
    loudness->CtrlSetFaderPosition(kLoudnessRun, 1, kSourceUser);
    run(loudness, 500);
    CHECK(loudness->CtrlValue(kLoudnessMomentary) == doctest::Approx(-6.0).epsilon(0.02));
    CHECK(loudness->CtrlValue(kLoudnessIntegrated) == doctest::Approx(-6.0).epsilon(0.02));
    loudness->CtrlSetFaderPosition(kLoudnessReset, 1, kSourceUser);
    run(loudness, 500, 0.01f); // nothing of the loud passage is left
    // A peak of 0.01 is -40 dB. Had the reset kept the loud passage, the quiet one would lie far
    // below the gate and the reading would still be about -6.
    CHECK(loudness->CtrlValue(kLoudnessIntegrated) == doctest::Approx(-40.0).epsilon(0.005));
    CHECK(loudness->CtrlValue(kLoudnessRange) == doctest::Approx(0.0));

    CTestPlugIn level(NewInstanceCPeakRMSMeterShell());
    run(level, 100);
    CHECK(level->CtrlValue(kLevelPeakMargin) == doctest::Approx(-6.0).epsilon(0.02)); // the highest peak
    CHECK(level->CtrlValue(kLevelPeak) < -5.9f); // falls in real time, and the machine may have been busy
    CHECK(level->CtrlValue(kLevelPeak) > -20.0f);
    CHECK(level->ControllerHidden(kLevelRMS));
    level->CtrlSetFaderPosition(kLevelMode, 2, kSourceUser);
    CHECK_FALSE(level->ControllerHidden(kLevelRMS));
    run(level, 400);
    // The RMS of a sine is 3.01 dB below its peak, so -6.02 becomes -9.03.
    CHECK(level->CtrlValue(kLevelRMS) == doctest::Approx(-9.0).epsilon(0.02));

    CTestPlugIn correlation(NewInstanceCCorrelationMeterShell());
    run(correlation, 200);
    CHECK(correlation->CtrlValue(kCorrelation) > 0.95f);
}

TEST_CASE("Tempo: there is a signal between beats that are far apart, and none when they have ended")
{
    CBPMDetectorFX fx(48000.0f, 1);
    // A beat every 2.5 s. The noise falls to 1/e in 1200 frames, or 25 ms, so nearly all of that
    // time is as good as silent.
    std::vector<float> v = Noise(size_t(2.5 * 48000.0));
    for (size_t i = 0; i < v.size(); ++i)
        v[i] *= std::exp(-float(i) / 1200.0f);
    long lPosition = 0;
    const auto play = [&](float fLevel) {
        for (size_t i = 0; i < v.size(); i += 480, lPosition += 480) {
            std::vector<float> vBlock(&v[i], &v[i] + 480);
            for (float& f : vBlock)
                f *= fLevel;
            float* p = vBlock.data();
            TProcessInfo info(lPosition, 480, &p, &p);
            fx.Process(&info);
            MainLoop::Advance(0.01);
            if (fLevel > 0.0f && i > 24000)
                CHECK(fx.GetState() != CBPMDetector::kNoSignal);
        }
    };
    for (float fLevel : { 0.8f, 0.8f, 0.8f, 0.0f, 0.0f })
        play(fLevel);
    CHECK(fx.GetState() == CBPMDetector::kNoSignal);
}

TEST_CASE("Loudness: a drum hit has one, too")
{
    CLoudnessMeterFX fx(48000.0f, 1, 512, kBusMono);
    // The sound is shorter than one gating block of 400 ms. One channel of a sine at -10 dB reads
    // -13.01, and 150 of 400 ms take off another 10 * log10(150 / 400) = -4.26, which makes
    // -17.27.
    Measure(fx, 48000.0f, { { 0.15, -10.0 }, { 0.1, -200.0 } }, { 0 }, 1);
    CHECK(fx.Meter().GetIntegrated() == doctest::Approx(-17.3f).epsilon(0.02)); // 150 of 400 ms
}

TEST_CASE("Correlation: a pause forgets what is held, not the lowest value")
{
    CProcData data(512, 48000.0f, 1L);
    CCorrelationMeter meter(data);
    meter.SetHoldEnabled(true);
    meter.Reset();
    std::vector<float> v = Noise(512, 0.5f), vInverse = v;
    for (float& f : vInverse)
        f = -f;
    const auto play = [&](std::vector<float>& vRight) {
        for (int i = 0; i < 100; ++i) {
            data.BeginBlock(512);
            meter.SetInput(0, v.data());
            meter.SetInput(1, vRight.data());
            meter.Process();
        }
    };
    play(vInverse);
    // This is the pause: it clears the held minimum but keeps the long-time one, which only
    // ResetHold further down clears.
    meter.ResetNoProcess();
    play(v);
    CHECK(meter.GetCorrLongTimeMin() < -0.95f);
    CHECK(meter.GetCorrHoldMin() > -0.1f);
    meter.ResetHold();
    play(v);
    CHECK(meter.GetCorrLongTimeMin() > 0.9f);
}
