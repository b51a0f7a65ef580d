/*
 * Feeds impulses, sines and noise through single delay nodes and compares the frames that come out
 * with the input moved by the expected number of samples. The crossfeed helper and the one-channel
 * Play cut a sound into blocks: they announce each block's length to the shared CProcData, point
 * the node's input and output at the same stretch of the buffer, and then call Process. Because
 * they work in place on a copy, the sound they return holds the output and the caller's input
 * stays as it was.
 */
#include "RunDelay.h"
#include "effects/delay/CrossfeedDelayMod.h"
#include "effects/delay/DelayExtFB.h"
#include "effects/delay/SampleDelay.h"
#include <algorithm>
#include <doctest/doctest.h>
#include <functional>

TEST_CASE("Sample delay: late by exactly so many samples, and a new delay doesn't click in blocks of any size")
{
    // 3 frames are fewer than the 100 samples of the first delay, 600 and 6000 are more, so the
    // echo has to be found both across blocks and within one.
    for (long lBlock : { 3L, 600L, 6000L }) {
        CAPTURE(lBlock);
        CSampleDelay delay(48000.0f, false, 2, 10000);
        // The fraction is rounded up: 99.5 is checked below as a delay of 100 samples.
        delay.Coefficients(0, 99.5f);
        delay.Coefficients(1, 10000.0f);
        const std::vector<float> vIn = Sine(24000, 300.0f, 0.5f);
        // 12000 is a multiple of 3, 600 and 6000, so a block starts exactly there at each length
        // and the equality can hold.
        const TSound out = Play(delay, { vIn, vIn }, lBlock, [&](size_t uFrame) {
            if (uFrame == 12000)
                delay.Coefficients(0, 0.0f);
        });
        CHECK(Largest(0, 12000, [&](size_t i) { return out[0][i] - (i < 100 ? 0.0f : vIn[i - 100]); }) == 0.0f);
        CHECK(Largest(13000, 24000, [&](size_t i) { return out[0][i] - vIn[i]; }) == 0.0f);
        CHECK(Largest(0, 24000, [&](size_t i) { return out[1][i] - (i < 10000 ? 0.0f : vIn[i - 10000]); }) == 0.0f);
        // The exact comparisons leave out frames 12000 to 13000, where the old delay gives way to
        // the new one. This range covers them.
        CHECK(LargestBend(out[0], 11000, 14000) < 2.0f * LargestBend(vIn, 1000));
    }
}

TEST_CASE("Sample delay: one input for two outputs, one of which is its buffer")
{
    // The shared buffer is tried as the first and as the second output, since writing one output
    // must not destroy input that the other still needs.
    for (size_t uInPlace : { 0u, 1u }) {
        CSampleDelay delay(48000.0f, true, 2, 100);
        delay.Coefficients(0, 10.0f);
        delay.Coefficients(1, 20.0f);
        std::vector<float> v(100), vOther(100);
        v[0] = 1.0f;
        float* pIn = v.data();
        float* apOut[2] = { vOther.data(), vOther.data() };
        apOut[uInPlace] = pIn;
        TProcessInfo info(0, 100, &pIn, apOut);
        delay.Process(&info);
        CHECK(apOut[0][10] == 1.0f);
        CHECK(apOut[1][20] == 1.0f);
        // The impulse stood in this very buffer, so silence at frame 0 shows that it was
        // overwritten.
        CHECK(apOut[uInPlace][0] == 0.0f);
    }
}

// A stereo crossfeed delay without dry sound; answers its left and right output for the input given
static TSound Crossfeed(const TSound& in, long lBlock, float fStraight, float fCross, float fMs)
{
    CProcData procData(lBlock, 48000.0f, 32L);
    CCrossfeedDelay delay(procData, 48000, 2, nullptr, 2, nullptr, 2, nullptr);
    delay.SetDry(0.0f);
    delay.SetWet(1.0f);
    delay.SetDelayTimeBase(fMs, CCrossfeedDelay::kMilliseconds);
    delay.SetFeedbackLPFreq(0.0f);
    delay.SetFeedbackHPFreq(0.0f);
    // Equal indices feed a side back to itself, unequal ones to the other side.
    for (long d : { 0L, 1L }) {
        delay.SetFeedback(d, d, fStraight);
        delay.SetFeedback(d, 1 - d, fCross);
    }
    TSound sound = in;
    for (size_t uDone = 0; uDone < in[0].size(); uDone += size_t(lBlock)) {
        // The last block takes what remains: 6000 frames in blocks of 64 leave 48.
        procData.BeginBlock(std::min(lBlock, long(in[0].size() - uDone)));
        for (long c : { 0L, 1L }) {
            delay.SetInput(c, sound[size_t(c)].data() + uDone);
            delay.SetOutput(c, sound[size_t(c)].data() + uDone);
        }
        delay.Process();
    }
    return sound;
}

TEST_CASE("Crossfeed delay: echoes change sides, as late as set in blocks of any length")
{
    TSound in(2, std::vector<float>(6000));
    in[0][0] = 0.5f;
    for (long lBlock : { 64L, 4096L }) {
        CAPTURE(lBlock);
        const TSound out = Crossfeed(in, lBlock, 0.0f, 0.5f, 20.0f);
        // 20 ms are 960 frames. The impulse comes back on its own side at 0.5, then crosses at
        // half the level: 0.25 on the right at 1920, 0.125 on the left at 2880.
        const float fFirst = out[0][960];
        CHECK(fFirst == doctest::Approx(0.5f));
        CHECK(out[1][1920] == doctest::Approx(0.5f * fFirst));
        CHECK(out[0][2880] == doctest::Approx(0.25f * fFirst));
        CHECK(Peak(out[0], 0, 960) < 1e-6f);
        CHECK(Peak(out[1], 0, 1920) < 1e-6f);
    }
}

TEST_CASE("Crossfeed delay: a loop that gains is held, and nothing bad stays in it")
{
    TSound in(2, Noise(48000, 0.5f));
    // Both sides get the same noise, so straight and cross add up to a gain of 2 in each round of
    // 480 frames. About 100 rounds fit in, which would grow beyond all bounds without a limit.
    CHECK(Peak(Crossfeed(in, 512, 1.0f, 1.0f, 10.0f)) < 20.0f);
    in[0][100] = NAN;
    in[1][200] = INFINITY;
    const TSound out = Crossfeed(in, 512, 0.5f, 0.2f, 10.0f);
    CHECK(Peak(out[0], 40000) < 4.0f);
}

// Runs a node of one channel over a sound, in place
static std::vector<float> Play(CGen& node, CProcData& procData, std::vector<float> v, long lBlock)
{
    for (size_t uDone = 0; uDone < v.size(); uDone += size_t(lBlock)) {
        procData.BeginBlock(std::min(lBlock, long(v.size() - uDone)));
        node.SetInput(0, v.data() + uDone);
        node.SetOutput(0, v.data() + uDone);
        node.Process();
    }
    return v;
}

// Turns the sign, so that each pass through the loop can be counted in the echoes. Both pointers
// must be set before Process.
class CInverter final : public CGen
{
public:
    using CGen::CGen;
    void SetInput(long, float* p) override { m_pIn = p; }
    void SetOutput(long, float* p) override { m_pOut = p; }
    void Process() override { std::transform(m_pIn, m_pIn + m_pProcData.m_lFrames, m_pOut, std::negate<float>()); }

private:
    float *m_pIn = nullptr, *m_pOut = nullptr;
};

TEST_CASE("Delay with other nodes in its loop: echoes are as late as set, and the nodes are heard and fed back")
{
    std::vector<float> vIn(6000);
    vIn[0] = 1.0f;
    for (bool bInverts : { false, true }) {
        CProcData procData(512, 48000.0f, 32L);
        CInverter inverter(procData);
        CGen* apChain[] = { &inverter };
        // bInverts converts to 0 or 1 here, the number of nodes taken from the chain.
        CDelayExtFB delay(procData, 1, bInverts, apChain);
        const size_t uDelay = bInverts ? 960 : 24; // alone it may be far shorter than a block
        delay.SetDelay(0, float(uDelay) / 48.0f);
        delay.SetFeedback(-1, 0.5f);
        delay.SetDry(-1, 0.0f);
        const std::vector<float> v = Play(delay, procData, vIn, 512);
        // Each round inverts once: the echoes are -1, 0.5 and -0.25, so the second has the same
        // sign with and without the node.
        const float fSign = bInverts ? -1.0f : 1.0f;
        CHECK(v[uDelay] == fSign);
        CHECK(v[2 * uDelay] == 0.5f);
        CHECK(v[3 * uDelay] == 0.25f * fSign);
        CHECK(Peak(v, 0, uDelay) == 0.0f);
    }
}

TEST_CASE("Modulated crossfeed delay: the signals set mix, times and tone")
{
    CProcData procData(512, 48000.0f, 32L);
    // 16 values are 512 / 32, one for each 32 frames of a full block.
    std::vector<float> vMix(16, 0.25f), vTime(16, 20.0f), vTone(16, 1.0f), vIn(6000);
    vIn[0] = 1.0f;
    CCrossfeedDelayMod delay(procData, 1, 48000, nullptr, 0.0f, 0.0f);
    delay.SetModulation(CCrossfeedDelayMod::kMix, vMix.data());
    delay.SetModulation(CCrossfeedDelayMod::kTimeL, vTime.data());
    delay.SetModulation(CCrossfeedDelayMod::kTimeR, vTime.data());
    delay.SetModulation(CCrossfeedDelayMod::kTone, vTone.data());
    std::vector<float> v = Play(delay, procData, vIn, 500);
    CHECK(v[0] == 1.0f); // the dry sound is whole up to the middle
    CHECK(v[960] > 0.1f);
    CHECK(Peak(v, 1, 960) < 1e-6f);
    // The delay reads the signals through the pointers it was given, so new values need no new
    // SetModulation.
    std::fill(vMix.begin(), vMix.end(), 1.0f);
    delay.Reset();
    v = Play(delay, procData, vIn, 500);
    CHECK(std::abs(v[0]) < 1e-6f);
    CHECK(v[960] > 0.4f);
}
