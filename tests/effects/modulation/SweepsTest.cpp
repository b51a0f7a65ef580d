/*
 * Tests ensemble, spreader and flanger node by the delays they make. A rising line goes in, and
 * Delays finds the shortest and longest delay from how far the output lags behind. Sines show
 * whether a change clicks, constant input shows how voices are shared among the channels, and
 * noise shows whether blocks and strides matter. Flange drives the node, which needs its buffers
 * set for each block.
 */
#include "effects/modulation/Ensemble.h"
#include "effects/modulation/ModFlanger.h"
#include "effects/modulation/Spreader.h"
#include "Knobs.h"
#include "platform/Denormals.h"
#include "platform/SpeakerLayouts.h"
#include <doctest/doctest.h>
#include <stdexcept>
#include <string>

// A sound that rises by the same in every frame: what is missing in a delayed copy tells the delay
static constexpr float kRise = 1e-5f;
static std::vector<float> Rising(size_t uFrames)
{
    std::vector<float> v(uFrames);
    for (size_t i = 0; i < uFrames; ++i)
        v[i] = kRise * float(i);
    return v;
}
struct TRange
{
    float m_fLeast, m_fMost;
};
static TRange Delays(const std::vector<float>& out, size_t uFrom = 4000)
{
    // The limits start the wrong way round, so that the first frame sets both.
    TRange range{ 1e9f, -1e9f };
    for (size_t i = uFrom; i < out.size(); ++i) {
        const float f = float(i) - out[i] / kRise;
        range = { std::min(range.m_fLeast, f), std::max(range.m_fMost, f) };
    }
    return range;
}

TEST_CASE("Ensemble: voices swing as far as the triangles and chance are set")
{
    // The shortest delay is 2 frames. At a rate of 1 an intensity of 20 swings the first triangle
    // by 100 frames, and 50 does the same for the second; together they reach 200. Chance moves
    // around 2 * 20 = 40.
    const struct
    {
        char m_aWhat[30];
        float m_fIntensity1, m_fIntensity2, m_fRandom;
        TRange m_Delays;
    } aCases[] = {
        { "still", 0, 0, 0, { 2, 2 } },    { "first", 20, 0, 0, { 2, 102 } },  { "second", 0, 50, 0, { 2, 102 } },
        { "both", 20, 50, 0, { 2, 202 } }, { "chance", 0, 0, 20, { 30, 50 } }, // around rate times intensity
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        CEnsemble fx(48000.0f, 1, 1, 512, nullptr);
        fx.Coefficients({ .m_fMix = 100,
                          .m_fRate1 = 1,
                          .m_fIntensity1 = c.m_fIntensity1,
                          .m_fRate2 = 1,
                          .m_fIntensity2 = c.m_fIntensity2,
                          .m_fRandomRate = 2,
                          .m_fRandomIntensity = c.m_fRandom });
        fx.Reset();
        const TRange range = Delays(Run(fx, { Rising(96000) })[0]);
        const float fTolerance = c.m_fRandom > 0.0f ? 10.0f : 12.0f; // the movement is smoothed
        CHECK(std::abs(range.m_fLeast - c.m_Delays.m_fLeast) < fTolerance);
        CHECK(std::abs(range.m_fMost - c.m_Delays.m_fMost) < fTolerance);
        // The tolerance above would let a small movement pass as still. The case is found by its
        // name, so a new name has to be changed here, too.
        CHECK((range.m_fMost - range.m_fLeast > 1.0f) == (std::string(c.m_aWhat) != "still"));
    }
}

TEST_CASE("Ensemble: voices spread from side to side, and none over the LFE")
{
    TSound in(2, std::vector<float>(2000, 1.0f));
    CEnsemble fx(48000.0f, 2, 2, 512, nullptr);
    fx.Coefficients({ .m_fMix = 100, .m_fVoices = 3, .m_fSpread = 100 });
    // The input is constant, so the delays don't matter once the lines are full. One voice lies on
    // each side and the middle one gives half to both, which makes 1.5, scaled by the root of 3 to
    // 0.866.
    fx.Reset();
    for (const auto& v : Run(fx, in)) // left, middle and right: 1.5 voices of 3 on either side
        CHECK(v.back() == doctest::Approx(1.5 / std::sqrt(3.0)));

    CEnsemble surround(48000.0f, 2, 6, 512, AngleForChannelTab(kBus51));
    surround.Coefficients({ .m_fMix = 50, .m_fVoices = 3, .m_fSpread = 100 });
    surround.Reset();
    const TSound out = Run(surround, in);
    // Exactly 0 at a mix of 50, so the dry sound stays out of the LFE as well as the voices.
    CHECK(Peak(out[5]) == 0.0f);
    CHECK(Peak(out[4]) > 0.1f);
    // Six outputs need the table of angles, while two do without it, as above.
    CHECK_THROWS_AS(CEnsemble(48000.0f, 2, 6, 512, nullptr), std::invalid_argument);
}

TEST_CASE("Ensemble: no click when the voices change")
{
    CEnsemble fx(48000.0f, 2, 2, 512, nullptr);
    const CEnsemble::TSettings settings{
        .m_fMix = 50, .m_fVoices = 4, .m_fRate1 = 0.5f, .m_fIntensity1 = 10, .m_fSpread = 50
    };
    using T = CEnsemble::TSettings;
    CHECK(BendOfKnob(fx, settings, [](T& s, float f) { s.m_fVoices = 1 + 7 * f; }) < 0.004f);
    CHECK(BendOfKnob(fx, settings, [](T& s, float f) { s.m_fSpread = 200 * f; }) < 0.004f);
    CHECK(BendOfKnob(fx, settings, [](T& s, float f) { s.m_fMix = 100 * f; }) < 0.004f);
}

TEST_CASE("Spreader: the channels sweep against each other, farther the slower they are")
{
    for (const float fRate : { 1.0f, 2.0f }) {
        CSpreader fx(48000.0f, 1, 2);
        fx.Coefficients(CSpreader::kIntensity, 20);
        fx.Coefficients(CSpreader::kRate, fRate);
        fx.Coefficients(CSpreader::kChannelDelay, 50);
        fx.Reset();
        const TSound out = Run(fx, { Rising(96000) });
        // The swing is inversely proportional to the rate: 110.6 frames at 1 and 55.3 at 2. It
        // begins at 51, one frame above the channel delay.
        const float fDepth = 110.6f / fRate;
        for (const auto& v : out) {
            const TRange range = Delays(v);
            CHECK(std::abs(range.m_fLeast - 51.0f) < 1.0f);
            CHECK(std::abs(range.m_fMost - 51.0f - fDepth) < 1.0f);
        }
        // The two delays add up to 2 * 51 + fDepth, 212.6 frames at a rate of 1. A constant sum
        // means that one channel gains what the other loses.
        for (size_t i = 4000; i < 96000; i += 1000) // together always as far away
            CHECK(std::abs(2.0f * float(i) - (out[0][i] + out[1][i]) / kRise - 102.0f - fDepth) < 1.0f);
    }
}

TEST_CASE("Spreader: a new channel delay fades in, and so does the mix after a dry stretch")
{
    CSpreader fx(48000.0f, 1, 1);
    fx.Coefficients(CSpreader::kIntensity, 0);
    fx.Reset();
    const TSound sine{ Sine(48000, 200.0f, 0.5f) };
    // The delay jumps between 0 and 250 every 9600 frames, which would bend the sine sharply
    // without a fade.
    const TSound out = Run(fx, sine, { 64 }, [&](long lFrame) {
        fx.Coefficients(CSpreader::kChannelDelay, lFrame / 9600 % 2 ? 250.0f : 0.0f);
    });
    CHECK(LargestBend(out[0], 100) < 3.0f * LargestBend(sine[0]));
    fx.Coefficients(CSpreader::kMix, 0);
    const TSound dry = Run(fx, sine);
    // After the fade the dry sound has to be the input itself, without any rounding.
    CHECK(Largest(5000, 48000, [&](size_t i) { return dry[0][i] - sine[0][i]; }) == 0.0f);
    fx.Coefficients(CSpreader::kMix, 100);
    CHECK(LargestBend(Run(fx, sine)[0], 1, 4800) < 3.0f * LargestBend(sine[0]));
}

// Runs the node over a sound of two channels, whose frames lie lStride floats apart
static TSound Flange(CModFlanger& node, CProcData& data, const TSound& in, long lBlock, long lStride = 1)
{
    const CFlushDenormals flush;
    const long lFrames = long(in[0].size());
    TSound out(2, std::vector<float>(in[0].size()));
    std::vector<float> avIn[2], avOut[2];
    // BeginBlock sets m_lFrames, and the step uses it after the block has run. For 9600 frames in
    // blocks of 77 the last block has 52.
    for (long i = 0; i < lFrames; i += data.m_lFrames) {
        data.BeginBlock(std::min(lBlock, lFrames - i));
        for (size_t c = 0; c < 2; ++c) {
            // The floats between the frames stay 0: with a stride of 4, frame k lies at 4 * k.
            // Since assign may move the storage, the node is given the pointers anew for every
            // block.
            avIn[c].assign(size_t(lStride * data.m_lFrames), 0.0f);
            avOut[c] = avIn[c];
            for (long k = 0; k < data.m_lFrames; ++k)
                avIn[c][size_t(k * lStride)] = in[c][size_t(i + k)];
            node.SetInput(long(c), avIn[c].data());
            node.SetOutput(long(c), avOut[c].data());
        }
        node.Process(lStride, 0, nullptr);
        for (size_t c = 0; c < 2; ++c)
            for (long k = 0; k < data.m_lFrames; ++k)
                out[c][size_t(i + k)] = avOut[c][size_t(k * lStride)];
    }
    return out;
}

TEST_CASE("Flanger node: delays, mix and modulation")
{
    // At 48 kHz two samples of 44.1 kHz are 2.18 frames, and less one 1.18. Modulation by 2 on top
    // of a delay of 0.5 ends at the same 1439 as the longest setting, so the sum is limited.
    const struct
    {
        char m_aWhat[40];
        float m_fDelay, m_fDepth, m_fMod;
        TRange m_Delays;
    } aCases[] = {
        { "the shortest delay", 0, 0, 0, { 1.2f, 1.2f } }, // two samples at 44.1 kHz, less one
        { "the longest one", 1, 0, 0, { 1439, 1439 } },
        { "with its depth", 0.5f, 1, 0, { 720, 960 } },
        { "modulated beyond its range", 0.5f, 0, 2, { 1439, 1439 } },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        CProcData data(512, 48000.0f, 0.001f);
        CModFlanger node(data, 2, nullptr, 0.0f, 0.0f);
        node.SetDelay(c.m_fDelay);
        node.SetDepth(c.m_fDepth);
        node.SetFrequency(0.5f);
        // Delays needs the delayed sound alone; any dry part would make the delay look shorter.
        node.SetMix(1.0f);
        std::vector<float> vMod(64, c.m_fMod);
        node.SetModulation(CModFlanger::kDelay, vMod.data());
        node.Reset();
        for (const auto& v : Flange(node, data, TSound(2, Rising(48000)), 512)) {
            const TRange range = Delays(v);
            CHECK(std::abs(range.m_fLeast - c.m_Delays.m_fLeast) < 1.0f);
            CHECK(std::abs(range.m_fMost - c.m_Delays.m_fMost) < 1.0f);
        }
    }
}

TEST_CASE("Flanger node: full feedback stays bounded; blocks and strides don't matter")
{
    const TSound noise{ Noise(9600, 0.3f, 1), Noise(9600, 0.3f, 2) };
    TSound aOut[3];
    for (int i = 0; i < 3; ++i) {
        CProcData data(512, 48000.0f, 0.001f);
        CModFlanger node(data, 2, nullptr, 0.0f, 0.0f);
        node.SetDelay(0.01f);
        node.SetDepth(0.1f);
        node.SetFrequency(0.3f);
        node.SetFeedback(1.0f);
        node.SetMix(0.5f);
        node.Reset();
        // Run 0 is the reference, run 1 has blocks of 77 and run 2 has a stride of 4. The stride
        // changes only where the samples lie, so its limit is the tighter one.
        aOut[i] = Flange(node, data, noise, i == 1 ? 77 : 512, i == 2 ? 4 : 1);
    }
    CHECK(Peak(aOut[0]) < 30.0f);
    CHECK(Difference(aOut[0], aOut[1]) < 1e-4f);
    CHECK(Difference(aOut[0], aOut[2]) < 1e-6f);
}
