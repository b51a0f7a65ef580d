/*
 * Plays noise and sines through the four-band compressor and checks the level, the delay and the
 * smoothness of what comes out. Bands supplies the parameters, which tests alter before
 * Coefficients hands them to the effect; Run then plays the sound in blocks. Reset comes before a
 * measurement that must not carry earlier sound along. After a change made between two stretches
 * of sound it is left out, so that the running state takes part.
 */
#include "dsp/RangeCheck.h"
#include "effects/dynamics/MBCompressor.h"
#include "Run.h"
#include <doctest/doctest.h>
#include <array>

using TBands = std::array<CMBCompressor::tParameter, 4>;

static TBands Bands(float fState, float fCompRatio = 1.0f)
{
    TBands bands;
    // The highest band comes first, so bands[3] is the lowest one; tests that pick a band by index
    // rely on this order.
    const float aCrossovers[] = { 5000.0f, 800.0f, 150.0f, 20.0f };
    for (size_t b = 0; b < 4; ++b)
        bands[b] = { aCrossovers[b], 10.0f, 0.0f, 0.0f, -50.0f, 1.0f, -20.0f, fCompRatio, 0.0f, 0.0f, 50.0f, fState };
    return bands;
}

// The 1e-9f keeps the logarithm finite: silence gives -180 dB.
static float dB(const std::vector<float>& v) { return 20.0f * std::log10(Peak(v, v.size() / 2) + 1e-9f); }

TEST_CASE("bypassed bands add up to the input")
{
    CMBCompressor fx(48000.0f, 2, 512);
    TBands bands = Bands(1.0f);
    CHECK(fx.Coefficients(4, 0, 0, bands.data(), 1) == 0);
    CHECK(fx.Coefficients(4, 5, 0, bands.data(), 1) == 0);
    fx.Reset();
    const long lDelay = fx.GetProcessDelay();
    // 5 ms of lookahead at 48 kHz are 240 frames; the earlier call with 0 has been replaced.
    CHECK(lDelay == 240);
    const TSound in = { Noise(9600, 0.5f), Noise(9600, 0.5f, 7) };
    const TSound out = Run(fx, in, { 512, 1, 77 });
    float fError = 0.0f;
    // Starts at the delay, as the index into the input is unsigned and would wrap below it.
    for (size_t c = 0; c < 2; ++c)
        for (size_t i = size_t(lDelay); i < 9600; ++i)
            KeepLargest(fError, out[c][i] - in[c][i - size_t(lDelay)]);
    CHECK(fError < 1e-5f);
    CHECK(fx.Coefficients(4, 30, 0, bands.data(), 1) == kOutOfRange);
    // The call with 30 ms reports an error, yet it leaves a lookahead of 20 ms behind: 960 frames.
    CHECK(fx.GetProcessDelay() == 960);
}

TEST_CASE("each band compresses its own range, automatic make-up brings full scale back")
{
    CMBCompressor fx(48000.0f, 1, 512);
    // With a threshold of -20 dB and a ratio of 2, full scale would come out at -10 dB, so the
    // make-up is 10 dB. A sine of 0.01 is at -40 dB and lands at -30 dB.
    TBands bands = Bands(2.0f, 2.0f);
    fx.Coefficients(4, 0, 0, bands.data(), 0);
    fx.Reset();
    // What lies below the threshold comes up by 10 dB
    CHECK(dB(Run(fx, { Sine(96000, 40.0f, 0.01f) })[0]) == doctest::Approx(-30.0f).epsilon(0.02));
    fx.Reset();
    // A sine's detector reads 3 dB less than its peak: 1.5 dB more come out
    CHECK(dB(Run(fx, { Sine(96000, 40.0f, 1.0f) })[0]) == doctest::Approx(1.5f).epsilon(0.5));
    // The lowest band has no lower one to take its range over, so a sine of -40 dB in it has to
    // sink.
    bands[3].state = 0.0f;
    fx.Coefficients(4, 0, 0, bands.data(), 1);
    fx.Reset();
    CHECK(dB(Run(fx, { Sine(96000, 30.0f, 0.01f) })[0]) < -50.0f);
    // A band that is off leaves its range to the next lower one
    bands = Bands(1.0f);
    bands[0].state = 0.0f;
    fx.Coefficients(4, 0, 0, bands.data(), 1);
    fx.Reset();
    CHECK(dB(Run(fx, { Sine(48000, 12000.0f, 0.1f) })[0]) == doctest::Approx(-20.0f).epsilon(0.01));
}

TEST_CASE("a threshold that goes up while the attack still works makes no burst")
{
    CMBCompressor fx(48000.0f, 1, 512);
    TBands bands = Bands(2.0f, 20.0f);
    for (auto& band : bands) {
        band.compThreshold = -50.0f;
        band.attack = band.release = 200.0f;
    }
    fx.Coefficients(4, 0, 0, bands.data(), 1);
    fx.Reset();
    // 2400 frames are 50 ms, so the gain is still on its way down when the threshold jumps from
    // -50 to 0 dB. Without a Reset the second run starts from that gain.
    Run(fx, { Sine(2400, 1000.0f, 0.5f) });
    for (auto& band : bands)
        band.compThreshold = 0.0f;
    fx.Coefficients(4, 0, 0, bands.data(), 1);
    CHECK(Peak(Run(fx, { Sine(9600, 1000.0f, 0.5f) })[0]) < 0.6f);
}

TEST_CASE("neither changes nor block lengths are heard")
{
    // m_before prepares the setting that the first stretch is played with, m_change then alters
    // bands, lookahead or gain; entries without an m_before start from the common setting.
    struct { void (*m_change)(TBands&, float&, float&); void (*m_before)(TBands&) = [](TBands&) {}; } const kChanges[] = {
        { [](TBands& b, float&, float&) { for (auto& band : b) band.state = 0.0f; } }, { [](TBands& b, float&, float&) { b[3].compThreshold = -50.0f; } },
        { [](TBands& b, float&, float&) { b[3].makeUp = 12.0f; } }, { [](TBands& b, float&, float&) { b[2].crossover = 30.0f; } },
        { [](TBands& b, float&, float&) { b[2].crossover = 5000.0f; }, [](TBands& b) { b[2].crossover = 20.0f; b[3].compThreshold = -50.0f; } }, { [](TBands&, float& fLookahead, float&) { fLookahead = 7.0f; } }, { [](TBands&, float&, float& fGain) { fGain = -10.0f; } }
    };
    for (auto const& change : kChanges) {
        CAPTURE(&change - kChanges);
        CMBCompressor fx(48000.0f, 1, 512);
        TBands bands = Bands(2.0f, 3.0f);
        change.m_before(bands);
        float fLookahead = 5.0f, fGain = 0.0f;
        fx.Coefficients(4, fLookahead, fGain, bands.data(), 1);
        fx.Reset();
        // 9600 frames hold ten whole periods of 50 Hz, so the second sine continues the first
        // without a step of its own. A bend near frame 9600 therefore comes from the change.
        std::vector<float> vOut = Run(fx, { Sine(9600, 50.0f, 0.25f) })[0];
        change.m_change(bands, fLookahead, fGain);
        fx.Coefficients(4, fLookahead, fGain, bands.data(), 1);
        const std::vector<float> vAfter = Run(fx, { Sine(9600, 50.0f, 0.25f) })[0];
        vOut.insert(vOut.end(), vAfter.begin(), vAfter.end());
        CHECK(LargestBend(vOut, 9000, 14000) < 0.005f);
    }
    CMBCompressor a(48000.0f, 2, 512), b(48000.0f, 2, 512);
    TBands bands = Bands(2.0f, 5.0f);
    a.Coefficients(4, 3, 0, bands.data(), 1);
    b.Coefficients(4, 3, 0, bands.data(), 1);
    const TSound in = { Noise(20000, 0.8f), Noise(20000, 0.5f, 3) };
    // Two equal instances get the same noise; blocks of 1, 300 and 17 frames must give what blocks
    // of 512 give.
    CHECK(Difference(Run(a, in), Run(b, in, { 1, 300, 17 })) < 1e-6f);
}
