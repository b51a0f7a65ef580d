/*
 * Covers three ways of changing rate: control values to audio, a variable internal rate and back,
 * and the platform converter with its file input. Most cases send in a ramp, a constant or a sine,
 * whose value at any time is known, so a wrong delay shows up as a wrong value. TSource and TFile
 * stand for inputs that deliver less than was asked, and the converters must cope with short reads
 * and the end of the data.
 */
#include "Sound.h"
#include "dsp/spectral/RateConverter.h"
#include "dsp/spectral/VariSamplerateConverter.h"
#include "dsp/spectral/WavekitSRC.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <climits>
#include <cmath>
#include <functional>

TEST_CASE("Control to audio rate: each mode meets the control values, and reciprocals stay finite")
{
    CProcData data(64, 48000.0f, 32L);
    CRateConverter converter(data);
    float aIn[2] = { 1, 3 }, aOut[64], aReciprocals[64];
    converter.SetInput(0, aIn);
    converter.SetOutput(0, aOut);
    converter.SetOutput(1, aReciprocals);
    converter.Reset();
    data.BeginBlock(64);
    converter.Process();
    // By default the ramp starts from the 0 left by Reset and meets each control value on the last
    // sample of its block: 1/32 at the start, 1 at 31, 3 at 63. Sample 47 is halfway, at 2.
    CHECK(aOut[0] == doctest::Approx(1.0 / 32));
    CHECK((aOut[31] == 1.0f && aOut[63] == 3.0f));
    CHECK(aOut[47] == doctest::Approx(2.0));
    CHECK((aReciprocals[31] == 1.0f && aReciprocals[63] == 1.0f / 3.0f));
    aIn[0] = 0.0f;
    aIn[1] = 2.0f;
    // The second control block has only 16 samples, and its ramp must be steeper to reach 2 at
    // sample 47.
    data.BeginBlock(48); // the last control block is short
    converter.Process();
    // The reciprocal of zero is held at 1e10 instead of becoming infinite.
    CHECK(aReciprocals[31] == 1e10f);
    CHECK((aOut[47] == 2.0f && aReciprocals[47] == 0.5f));

    CHECK(!converter.SetMode(0));
    for (long lMode : { 1L, 2L }) {
        CHECK(converter.SetMode(lMode));
        converter.Reset();
        aIn[0] = 32.0f;
        aIn[1] = 0.0f;
        data.BeginBlock(64);
        converter.Process();
        // These modes start on the old value and stop one step short of the new one: 0 at sample
        // 0, 32 only at sample 32, then down to 1 at 63.
        CHECK((aOut[0] == 0.0f && aOut[5] == 5.0f && aOut[32] == 32.0f && aOut[63] == 1.0f));
    }
}

TEST_CASE("Variable internal rate: a constant comes back as it was, at any ratio and block length")
{
    // 0 Hz is held at 1/1024 of the host rate, 46.9 Hz, which gives about 15.6 internal frames for
    // 16000.
    for (float fFs : { 48000.0f, 30000.0f, 6000.0f, 100.0f, 0.0f })
        for (int iBlock : { 1, 7, 64 }) {
            CAPTURE(fFs);
            CAPTURE(iBlock);
            CProcData data(64, 48000.0f, 8L);
            VariSamplerateConverter converter(data, 1, 2, 1);
            converter.SetSamplerate(fFs, 0);
            converter.Reset();
            float aIn[64], aInternal[64], aLeft[64], aRight[64];
            std::fill_n(aIn, 64, 0.5f);
            float* pIn = aIn;
            float* pInternal = aInternal;
            float* apBack[2] = { aInternal, aInternal };
            float* apOut[2] = { aLeft, aRight };
            int iTotal = 0;
            for (int i = 0; i < 16000; i += iBlock) {
                // At low rates many blocks yield no internal frame, so n may be 0. ConvertBackward
                // must follow for the same block: it reads what was just written here and is told
                // only the host's length.
                const int n = converter.ConvertForward(&pIn, &pInternal, 1, iBlock);
                iTotal += n;
                converter.ConvertBackward(apBack, apOut, 2, iBlock);
            }
            CHECK(iTotal == doctest::Approx(16000.0 * std::max(fFs / 48000.0, 1.0 / 1024.0)).epsilon(0.07));
            // Only the last block is looked at, long after the filters have settled.
            CHECK(*std::min_element(aLeft, aLeft + iBlock) == doctest::Approx(0.5).epsilon(1e-3));
            CHECK(*std::max_element(aRight, aRight + iBlock) == doctest::Approx(0.5).epsilon(1e-3));
        }
}

TEST_CASE("Variable internal rate: at the host's own rate the internal signal is four frames late")
{
    CProcData data(64, 48000.0f, 8L);
    VariSamplerateConverter converter(data, 1, 1, 1);
    converter.Reset();
    float aIn[64], aInternal[64];
    for (int i = 0; i < 64; ++i)
        aIn[i] = std::sin(0.2f * float(i));
    float* pIn = aIn;
    float* pInternal = aInternal;
    CHECK(converter.ConvertForward(&pIn, &pInternal, 1, 64) == 64);
    // The first frames still contain the silence from before the start.
    for (int i = 12; i < 64; ++i)
        CHECK(aInternal[i] == doctest::Approx(aIn[i - 4]).epsilon(1e-5));

    CHECK((gcd(12, 18) == 6 && gcd(0, 0) == INT_MAX && gcd(0, 5) == 5));
    // 96000 * 44100 does not fit an int, so the division by the common divisor, 300, has to come
    // first: 320 * 44100.
    CHECK((lcm(4, 6) == 12 && lcm(0, 6) == 0 && lcm(96000, 44100) == 14112000));
}

namespace {
struct TSource : CWavekitSRC_DataSource
{
    std::function<float(long)> f;
    long lNext = 0, lLength = LONG_MAX;
    unsigned long uMost = 2048;
    unsigned long FillBuffer(std::vector<std::vector<float>>& vBuffers, unsigned long uFrames) override
    {
        // Returns as many frames as were asked for, as uMost allows and as are left; at the end
        // that is 0. lNext carries on between calls, so a new run has to set it back.
        const unsigned long n = std::min({ uFrames, uMost, (unsigned long)(lLength - lNext) });
        for (unsigned long i = 0; i < n; ++i, ++lNext)
            for (size_t c = 0; c < vBuffers.size(); ++c)
                vBuffers[c][i] = c ? -f(lNext) : f(lNext);
        return n;
    }
    unsigned int ChannelCount() override { return 2; }
};

constexpr struct { double dIn, dOut; unsigned uComplexity, uQuality; } kRates[] = {
    {48000, 44100, kConverterComplexityNormal, 32}, {44100, 48000, kConverterComplexityNormal, 127}, {96000, 16000, kConverterComplexityBest, 127},
    {44100.1, 44100, kConverterComplexityNormal, 127}, {44100, 44100, kConverterComplexityBest, 0},
};
}

TEST_CASE("Platform converter: output lies where the input was, at its level, and what does not fit vanishes")
{
    for (const auto& rates : kRates) {
        CAPTURE(rates.dIn);
        const double dPeriod = 2.0 * M_PI / rates.dIn;
        std::vector<float> left(3000), right(3000);
        float* apOut[2] = { left.data(), right.data() };
        TSource source;
        source.f = [=](long i) { return float(std::sin(1000.0 * dPeriod * double(i))); };
        CWavekitSRC tone(rates.dIn, rates.dOut, &source, rates.uComplexity, rates.uQuality);
        // The first 100 frames are fed one at a time and the rest in large pieces; the seam must
        // not show in the result.
        source.uMost = 1;
        CHECK(tone.RenderOutput(apOut, 2, 100) == 100);
        source.uMost = 2048;
        apOut[0] += 100;
        apOut[1] += 100;
        CHECK(tone.RenderOutput(apOut, 2, 2900) == 2900);
        double dWorst = 0.0;
        // The expected sine has no offset, so any delay in the converter counts as an error. The
        // first 400 frames are left out for the filter to settle.
        for (size_t i = 400; i < 3000; ++i) {
            KeepLargest(dWorst, left[i] - std::sin(2.0 * M_PI * 1000.0 * double(i) / rates.dOut));
            KeepLargest(dWorst, left[i] + right[i]); // the same, inverted
        }
        CHECK(dWorst < 1e-3); // 0.01 dB, 0.06 degrees

        // The tone lies 10 % above the output's half rate. Closer than 0.95 it would pass the
        // input's half rate as well and fold back into the range that is kept. At 48000 to 44100
        // its 24255 Hz appear as 23745, still above 22050.
        if (rates.dOut < 0.95 * rates.dIn) {
            source.lNext = 0;
            source.f = [=](long i) { return float(std::sin(1.1 * 0.5 * rates.dOut * dPeriod * double(i))); };
            tone.Reset();
            tone.RenderOutput(left.data(), 3000);
            CHECK(Peak(left, 400) < 1e-3f);
        }
    }
}

TEST_CASE("Platform converter: phase, end of the input, priming")
{
    TSource source;
    source.lLength = 100;
    source.f = [](long i) { return float(i); };
    CWavekitSRC copy(48000, 48000, &source, kConverterComplexityNormal, 127);
    std::vector<float> out(300);
    CHECK(copy.RenderOutput(out.data(), 300) == 300);
    // After the last input frame the output is filled with zeros, and the full 300 frames are
    // still reported.
    CHECK((out[99] == 99.0f && out[100] == 0.0f && out[299] == 0.0f));
    CHECK(copy.SetupForRealtime() == 32);
    source.lNext = 0;
    copy.SetInitialPhase(0.5);
    copy.RenderOutput(out.data(), 60);
    // Half a frame of phase reads the ramp halfway between 50 and 51; below, a whole frame wraps
    // round to none.
    CHECK(out[50] == doctest::Approx(50.5).epsilon(1e-3));
    copy.SetInitialPhase(1.0);
    source.lNext = 0;
    copy.RenderOutput(out.data(), 60);
    CHECK(out[50] == 50.0f);
    CWavekitSRC empty(48000, 44100, nullptr, 0, 0);
    CHECK(empty.RenderOutput(out.data(), 10) == 0);
    // The ratio is input rate over output rate, so above 1 when going down.
    CHECK(empty.Ratio() == doctest::Approx(1.0884353));
}

TEST_CASE("File input for the converter: one channel, and silence for what could not be read")
{
    struct TFile : IFileFrames
    {
        unsigned ChannelCount() override { return 3; }
        long ReadFrames(float* p, long lStart, long lFrames) override
        {
            // 99 marks the other channels and the frames that were not read, and would show up if
            // either got through.
            std::fill_n(p, 3 * lFrames, 99.0f);
            const long n = lStart >= 2048 ? 0 : std::min(lFrames, 1000L); // a short read, then a failure
            for (long i = 0; i < n; ++i)
                p[3 * i + 1] = float(lStart + i);
            return n;
        }
    } file;
    TFileChannelInput input{ &file, 5000, 10, 1 };
    const AudioStreamDescription mono = PlanarFloatDescription(48000, 1);
    AudioConverter* const pConverter = AudioConverterNew(mono, mono);
    std::vector<float> out(4000);
    // 16000 bytes are 4000 floats.
    AudioBufferList list{ 1, { { 1, 16000, out.data() } } };
    unsigned uFrames = 4000;
    CHECK(AudioConverterFill(pConverter, FromFloatInputProcSD, &input, uFrames, list) == 0);
    CHECK(uFrames == 4000);
    // Reading starts at frame 10, and the short read ends after 1000 frames. What is missing
    // becomes silence and does not shorten the result or raise an error.
    CHECK((out[0] == 10.0f && out[999] == 1009.0f && out[1000] == 0.0f));
    CHECK(Peak(out, 1000) == 0.0f);
    AudioConverterDispose(pConverter);
}
