/*
 * Runs the oscillators and the noise of a voice block by block, without an engine, and measures
 * levels at chosen frequencies or looks at single samples. Settings carry a value for the start
 * and one for the end of a block, so a steady tone has both equal and a moving one hands its end
 * on as the next start. The factor 0.195 that keeps returning is the amplitude of one oscillator
 * at a gain of 1.
 */
#include "Waves.h"
#include "platform/Random.h"
#include "quasar/audio/sources/analog/VAVoice.h"
#include <doctest/doctest.h>
#include <complex>
#include <vector>

using namespace QuasarAudioLib2;

static constexpr float kFs = 48000.0f;

// Starts with a fresh voice, so calls don't influence each other. A block has 64 samples, so the
// 750 blocks used for levels are exactly one second.
static std::vector<float> Play(VAVoice::Settings settings, const SynthWaveform& wave, int iBlocks)
{
    VXRandomnessSource random("Test", 1, true);
    const NoiseTable aNoNoise[kQuasarSources] = {};
    VAVoice voice;
    voice.reset(kFs, aNoNoise, random);
    settings.m_pWave = &wave;
    std::vector<float> v(size_t(iBlocks) * kQuasarBlock);
    for (int i = 0; i < iBlocks; ++i)
        voice.processOscillators(1, settings, &v[size_t(i) * kQuasarBlock], nullptr, random);
    return v;
}

// Amplitude of a frequency, seen through a window without side lobes that matter
static double Level(const std::vector<float>& v, double dHz)
{
    // Correlates with a complex sine at dHz. The cosines of the window cancel over its length and
    // leave its mean, 0.35875; dividing by that and doubling gives back the amplitude, so a sine
    // of 0.25 reads as 0.25.
    std::complex<double> sum;
    for (size_t i = 0; i < v.size(); ++i) {
        const double x = 2 * M_PI * (double(i) + 0.5) / double(v.size());
        const double dWindow = 0.35875 - 0.48829 * std::cos(x) + 0.14128 * std::cos(2 * x) - 0.01168 * std::cos(3 * x);
        sum += double(v[i]) * dWindow * std::polar(1.0, -2 * M_PI * dHz / kFs * double(i));
    }
    return 2 * std::abs(sum) / (0.35875 * double(v.size()));
}

static VAVoice::Settings Tone(float fHz)
{
    VAVoice::Settings settings;
    settings.m_Gain = { 1.0f, 1.0f };
    settings.m_Hz = { fHz, fHz };
    settings.m_fPhase = 0.0f;
    return settings;
}

TEST_CASE("Quasar oscillators: a saw has its harmonics, and nothing between them")
{
    const SynthWaveform saw = MakeWave(SawShape);
    for (const float fSymmetry : { 0.5f, 0.3f }) {
        CAPTURE(fSymmetry);
        VAVoice::Settings settings = Tone(440.0f);
        settings.m_Symmetry = { fSymmetry, fSymmetry };
        const std::vector<float> v = Play(settings, saw, 750);
        // The nth harmonic of a saw has an amplitude of 2 / (pi n), so multiplied by n they are
        // all alike.
        if (fSymmetry == 0.5f)
            for (int n : { 1, 2, 10, 30 })
                CHECK(std::abs(Level(v, 440.0 * n) * n / (0.195 * 2 / M_PI) - 1) < 0.02);
        const double dLoudest = Level(v, 440.0);
        // None of these is a multiple of 440, apart from 0, which stands for a constant offset.
        for (double dHz : { 0.0, 200.0, 1500.0, 5000.0, 9000.0, 15000.0, 20000.0 })
            CHECK_MESSAGE(Level(v, dHz) < (fSymmetry == 0.5f ? 3e-4 : 1e-3) * dLoudest, dHz);
    }
}

TEST_CASE("Quasar oscillators: how many there are, how high they play and how loud that is")
{
    const SynthWaveform sine = MakeWave(SineShape);
    const struct
    {
        char m_aWhat[44];
        float m_fCount;
        bool m_bWide;
        float m_fHz, m_fLevel;
    } aCases[] = {
        { "one", 1.0f, false, 1000.0f, 1.0f },
        { "two and a half", 2.5f, false, 1000.0f, 2.5f },
        { "sixteen", 16.0f, false, 1000.0f, 16.0f },
        { "wide: one", 1.0f, true, 1000.0f, 1.0f },
        { "wide: two are the first pair", 2.0f, true, 1000.0f, 2.0f * 0.5f },
        { "wide: two pairs without a centre", 4.0f, true, 1000.0f, 4.0f * 0.4644f },
        { "wide: sixteen", 16.0f, true, 1000.0f, 15.0f * 0.36f },
        { "nearly too high", 1.0f, false, 14500.0f, 0.5f },
        { "too high", 1.0f, false, 15000.0f, 0.0f },
        { "too low to be heard", 1.0f, false, 12.5f, 0.5f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        VAVoice::Settings settings = Tone(c.m_fHz);
        settings.m_Gain = { 0.3f, 0.3f };
        settings.m_Count = { c.m_fCount, c.m_fCount };
        settings.m_bWide = c.m_bWide;
        // m_fLevel counts in single oscillators that add up in phase: two and a half at a gain of
        // 0.3 should read 0.3 * 0.195 * 2.5 = 0.146. 14500 Hz is halfway through the fade from 14
        // to 15 kHz, hence its 0.5.
        const double dLevel = Level(Play(settings, sine, 750), double(c.m_fHz));
        CHECK(std::abs(dLevel / (0.3 * 0.195) - double(c.m_fLevel)) < 0.02 * double(c.m_fLevel) + 1e-4);
    }

    VAVoice::Settings settings = Tone(14500.0f); // falls into the middle within a block
    settings.m_Hz.m_fEnd = 440.0f;
    // Getting louder on the way down must not overshoot the 0.195 of one oscillator.
    for (float f : Play(settings, sine, 1))
        CHECK(std::abs(f) < 0.2f);
}

TEST_CASE("Quasar oscillators: they come and go without a jump")
{
    const SynthWaveform sine = MakeWave(SineShape);
    const NoiseTable aNoNoise[kQuasarSources] = {};
    for (const bool bWide : { false, true }) {
        CAPTURE(bWide);
        VXRandomnessSource random("Test", 1, true);
        VAVoice voice;
        voice.reset(kFs, aNoNoise, random);
        VAVoice::Settings settings = Tone(100.0f);
        settings.m_pWave = &sine;
        settings.m_fPhase = 0.25f; // at the top
        settings.m_bWide = bWide;
        std::vector<float> v(40 * kQuasarBlock);
        for (size_t i = 0; i < v.size(); i += kQuasarBlock) {
            settings.m_Count.m_fStart = settings.m_Count.m_fEnd;
            settings.m_Count.m_fEnd = 4.0f + 3.0f * std::sin(0.002f * float(i));
            voice.processOscillators(0, settings, &v[i], nullptr, random);
        }
        // An oscillator that came in at full level would jump by 0.195 at the top of its sine.
        // Seven that run smoothly at 100 Hz change by at most 7 * 0.195 * 2 pi * 100 / 48000 =
        // 0.018 per sample.
        for (size_t i = 1; i < v.size(); ++i)
            REQUIRE(std::abs(v[i] - v[i - 1]) < 0.03f);
    }
}

TEST_CASE("Quasar oscillators: a new symmetry begins with the next cycle; synchronised waves begin with the slower one")
{
    const SynthWaveform sine = MakeWave(SineShape);
    const NoiseTable aNoNoise[kQuasarSources] = {};
    VXRandomnessSource random("Test", 1, true);
    VAVoice voice;
    voice.reset(kFs, aNoNoise, random);
    VAVoice::Settings settings = Tone(kFs / 96.0f); // one and a half blocks
    settings.m_pWave = &sine;
    float a[3 * kQuasarBlock] = {};
    voice.processOscillators(0, settings, a, nullptr, random);
    settings.m_Symmetry = { 0.5f, 0.25f };
    voice.processOscillators(0, settings, a + kQuasarBlock, nullptr, random);
    settings.m_Symmetry = { 0.25f, 0.25f };
    voice.processOscillators(0, settings, a + 2 * kQuasarBlock, nullptr, random);
    // With a symmetry of 0.25, a quarter of the cycle averages 2 / pi and three quarters average
    // -2 / pi, together -0.318; this is added back to keep the wave centred.
    const float fOffset = 0.5f * 2.0f / 3.1415927f; // what the short half lacks
    // The first cycle ends at 96, within the second block, so its bottom is still at 72. The next
    // has a first half of 24 samples with the top at 12, and a second half of 72 with the bottom
    // at 24 + 36 = 60.
    CHECK(std::abs(a[24] / 0.195f - 1.0f) < 0.02f);
    CHECK(std::abs(a[72] / 0.195f - (fOffset - 1.0f)) < 0.02f); // still where it was without the change
    CHECK(std::abs(a[96 + 12] / 0.195f - (fOffset + 1.0f)) < 0.02f);
    CHECK(std::abs(a[96 + 60] / 0.195f - (fOffset - 1.0f)) < 0.02f);

    settings = Tone(440.0f);
    settings.m_Sync = { 0.3f, 0.3f }; // 2.3 times as fast
    const std::vector<float> v = Play(settings, sine, 750);
    // The faster wave restarts with the 440 Hz one, so there are multiples of 440 but nothing at
    // its own 440 * 2^1.2 = 1011 Hz.
    CHECK(Level(v, 440.0) > 0.02);
    CHECK(Level(v, 880.0) > 0.05);
    CHECK(Level(v, 440.0 * std::exp2(1.2)) < 1e-3);
}

TEST_CASE("Quasar oscillators: however high they are synchronised, their harmonics don't fold back")
{
    const SynthWaveform saw = MakeWave(SawShape);
    VAVoice::Settings settings = Tone(1046.5f);
    settings.m_Sync = { 1.0f, 1.0f }; // 16 times as fast
    const std::vector<float> v = Play(settings, saw, 750);
    // The first harmonic is at 16744 Hz. The second, at 33488, would fold back to 48000 - 33488 =
    // 14512 Hz; an octave higher, the first itself would land there.
    const double dFirst = 16.0 * 1046.5;
    CHECK(Level(v, 48000.0 - 2.0 * dFirst) < 0.03 * Level(v, dFirst));
    settings.m_Hz = { 2093.0f, 2093.0f }; // nor does the first one
    CHECK(Level(Play(settings, saw, 750), 48000.0 - 32.0 * 1046.5) < 0.05 * Level(v, dFirst));
}

TEST_CASE("Quasar noise: plays its table in a circle, at any speed")
{
    constexpr int kLength = 300;
    float aLeft[kLength], aRight[kLength];
    // Ten whole cycles fit, so going round makes no jump. At the rates 2 and 0.3 the tone is at
    // 3200 and 480 Hz.
    for (int i = 0; i < kLength; ++i) {
        aLeft[i] = std::sin(6.2831853f * 10 * float(i) / kLength); // 1600 Hz
        aRight[i] = 0.5f * aLeft[i];
    }
    for (const float fRate : { 1.0f, 2.0f, 0.3f })
        for (const bool bStereo : { false, true }) {
            CAPTURE(fRate);
            VXRandomnessSource random("Test", 5, true);
            VANoise noise;
            // Without a right table both sides play the left one, so the right reads 0.25 rather
            // than 0.125.
            const NoiseTable table = { aLeft, bStereo ? aRight : nullptr, kLength };
            noise.reset(kFs, table, random);
            std::vector<float> vLeft(750 * kQuasarBlock), vRight(vLeft.size());
            for (size_t i = 0; i < vLeft.size(); i += kQuasarBlock)
                noise.process({ .m_Gain = { 0.25f, 0.25f }, .m_Rate = { fRate, fRate } }, table, &vLeft[i], &vRight[i],
                              random);
            CHECK(std::abs(Level(vLeft, 1600.0 * double(fRate)) - 0.25) < 0.01);
            CHECK(std::abs(Level(vRight, 1600.0 * double(fRate)) - (bStereo ? 0.125 : 0.25)) < 0.01);
            CHECK(Level(vLeft, 700.0) < 1e-3); // no seam
        }
}
