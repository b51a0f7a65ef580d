/*
 * Plays made-up samples through the sample oscillator and checks which layers sound, how loud, at
 * what speed and from which place. The samples are constants, cosines or ramps, so that output
 * values tell the layer, the channel or the position. Buffers and velocity ranges are set before
 * the number of layers, and the note is started after that and then rendered. The buffers are
 * handed over as bare pointers, so the tests keep them alive for as long as the oscillator plays.
 */
#include "dsp/oscillators/Listen.h"
#include "dsp/oscillators/SampleOsc.h"
#include <doctest/doctest.h>

// Interleaved frames of a cosine, with dStep in radians. The second channel is inverted and half
// as loud, so swapped or mixed channels show up.
static std::vector<float> Tone(long lFrames, double dStep, long lChannels = 1)
{
    std::vector<float> v;
    for (long i = 0; i < lFrames; ++i)
        for (long c = 0; c < lChannels; ++c)
            v.push_back(float((c ? -0.5 : 1.0) * std::cos(dStep * double(i))));
    return v;
}

TEST_CASE("Samples: velocity chooses and weights the layers")
{
    // Layer 0 holds 1 and layer 1 holds 10, so the sum shows both gains: velocity 0.45 with a fade
    // of 0.1 gives 1 + 10 * 0.05 = 1.5, and 0.55 gives 0.05 + 10 = 10.05. Without a fade, 0.5 on
    // the border goes to the lower layer.
    const struct { float m_fVelocity, m_fWidth, m_fGain0, m_fGain1; } aCases[] = {
        { 0.2f, 0.0f, 1.0f, 0.0f }, { 0.5f, 0.0f, 1.0f, 0.0f }, { 0.8f, 0.0f, 0.0f, 1.0f },
        { 0.45f, 0.1f, 1.0f, 0.05f }, { 0.55f, 0.1f, 0.05f, 1.0f },
    };
    TRig rig;
    for (const auto& c : aCases) {
        CAPTURE(c.m_fVelocity);
        CSampleOsc osc(rig.m_Data, 99);
        CHECK(osc.m_vLayers.size() == 16);
        const std::vector<float> v0(1000, 1.0f), v1(1000, 10.0f);
        osc.SetLayerSampleBuffer(CSampleOsc::kMono, 0, v0.data(), 1000);
        osc.SetLayerSampleBuffer(CSampleOsc::kMono, 1, v1.data(), 1000);
        osc.SetLayerSampleBuffer(CSampleOsc::kNone, 2, v1.data(), 1000);
        osc.SetLayerVelRange(0, 0.1f, 0.4f);
        osc.SetLayerVelRange(1, 0.5f, 0.9f);
        osc.SetLayerMax(3, true); // 0 to 0.5 and 0.5 to 0.9
        osc.m_vLayers[0].m_fXFade = osc.m_vLayers[1].m_fXFade = c.m_fWidth;
        osc.StartWithVelAndDelay(c.m_fVelocity, 0.0f);
        CHECK(rig.Run(osc, 64)[10] == doctest::Approx(c.m_fGain0 + 10.0f * c.m_fGain1));
        osc.StartWithVelAndDelay(0.0f, 0.0f); // the last velocity again
        CHECK(rig.Run(osc, 64)[10] == doctest::Approx(c.m_fGain0 + 10.0f * c.m_fGain1));
        osc.SetLayerVelocities(0.0f, 0.0f); // always the softest layer
        osc.StartWithVelAndDelay(c.m_fVelocity, 0.0f);
        CHECK(rig.Run(osc, 64)[10] == 1.0f);
    }
}

TEST_CASE("Samples: every way of rendering plays the right place at the right speed")
{
    // Cosines of 0.02 a frame, at a source rate of half the output's where the factor says so
    const struct { const char* m_pWhat; float m_fPitch, m_fMod; bool m_bStereo, m_bUnlike, m_bReverse; } aCases[] = {
        { "copied", 0, 0, false, false, false },           { "copied, stereo", 0, 0, true, false, false },
        { "mixed and resampled", 12, 0, false, false, false }, { "mixed and resampled, stereo", -5, 0, true, false, false },
        { "modulated", 0, 7, false, false, false },        { "modulated, stereo", 3, -7, true, false, false },
        { "layer by layer", 4, 0, false, true, false },    { "layer by layer, modulated stereo", 4, 5, true, true, false },
        { "backwards", 3, 0, false, false, true },         { "backwards, modulated stereo", 3, 2, true, false, true },
    };
    const std::vector<long> vOdd = { 100, 33, 1, 512 }; // with control blocks of 32
    for (const auto& c : aCases) {
        CAPTURE(c.m_pWhat);
        TRig rig;
        const long lChannels = c.m_bStereo ? 2 : 1, lType = c.m_bStereo ? CSampleOsc::kStereo : CSampleOsc::kMono;
        // Marked as 24000 Hz, the second tone moves half a frame per output frame, and half of
        // 0.04 is 0.02, so both layers give the same cosine.
        const auto v = Tone(20001, 0.02, lChannels), vHalfRate = Tone(20001, 0.04, lChannels);
        CSampleOsc osc(rig.m_Data, 2);
        osc.SetLayerSampleBuffer(lType, 0, v.data(), 20001);
        osc.SetLayerSampleBuffer(lType, 1, (c.m_bUnlike ? vHalfRate : v).data(), 20001);
        if (c.m_bUnlike)
            osc.SetLayerSampleRate(1, 24000.0f);
        osc.SetLayerMax(c.m_bReverse ? 1 : 2, false);
        // Layer 0 at 0.25 and layer 1 at full level add up to 1.25; the reversed cases play one
        // layer.
        osc.m_vLayers[0].m_aGain[0] = osc.m_vLayers[0].m_aGain[1] = c.m_bReverse ? 1.0f : 0.25f;
        osc.SetPitch(c.m_fPitch);
        osc.SetReverse(c.m_bReverse);
        std::vector<float> vMod(16, c.m_fMod), vLeft(600, 7.0f), vRight(600, 7.0f);
        osc.SetModulation(0, c.m_fMod != 0.0f ? vMod.data() : nullptr);
        osc.SetOutput(0, vLeft.data());
        osc.SetOutput(1, vRight.data());
        osc.StartWithVelAndDelay(0.7f, 0.0f);
        // Pitch and modulation add up in semitones: 4 and 5 give 2^(9/12), about 1.68 times the
        // speed. Backwards, the note begins at the last frame, 20000.
        const double dSpeed = std::exp2((c.m_fPitch + c.m_fMod) / 12.0), dGain = c.m_bReverse ? 1.0 : 1.25;
        const double dStart = c.m_bReverse ? 0.02 * 20000.0 : 0.0,
                     dStep = c.m_bReverse ? -0.02 * dSpeed : 0.02 * dSpeed;
        long lDone = 0;
        for (const long lBlock : { 100L, 33L, 1L, 512L, 512L, 77L }) {
            rig.m_Data.BeginBlock(lBlock);
            osc.Process();
            // Counted over the whole note, so only its first three frames are left out and later
            // blocks are checked from 0.
            for (long i = std::max(0L, 3 - lDone); i < lBlock; ++i) {
                REQUIRE(std::abs(vLeft[size_t(i)] - dGain * std::cos(dStart + dStep * double(lDone + i))) < 2e-3);
                if (c.m_bStereo)
                    REQUIRE(std::abs(vRight[size_t(i)] + 0.5 * dGain * std::cos(dStart + dStep * double(lDone + i))) <
                            2e-3);
            }
            CHECK(vLeft[512] == 7.0f); // nothing behind the block
            lDone += lBlock;
        }
    }
}

TEST_CASE("Samples: one output gets both channels of a stereo sample, at every pitch")
{
    for (float fPitch : { 0.0f, 0.01f, 12.0f }) {
        CAPTURE(fPitch);
        TRig rig;
        // 10000 stereo frames, left 1 and right 0.5, whose mean is the 0.75 expected. Pitch 0
        // steps by exactly one frame, 0.01 by a little more and 12 by two.
        std::vector<float> v(20000, 1.0f);
        for (size_t i = 1; i < v.size(); i += 2)
            v[i] = 0.5f;
        CSampleOsc osc(rig.m_Data, 1);
        osc.SetLayerSampleBuffer(CSampleOsc::kStereo, 0, v.data(), 10000);
        osc.SetLayerMax(1, false);
        osc.SetPitch(fPitch);
        osc.StartWithVelAndDelay(1.0f, 0.0f);
        CHECK(rig.Run(osc, 512)[500] == doctest::Approx(0.75f));
    }
}

TEST_CASE("Samples: a mono layer beside a stereo one stands in the middle")
{
    for (const bool bReverse : { false, true }) {
        CAPTURE(bReverse);
        TRig rig;
        const std::vector<float> v(20000, 1.0f);
        std::vector<float> vRight(512);
        CSampleOsc osc(rig.m_Data, 2);
        // Both layers use the same memory: 10000 floats as mono, all 20000 as stereo. At velocity
        // 0.3 the mono layer plays without the other and must reach both outputs at full level.
        osc.SetLayerSampleBuffer(CSampleOsc::kMono, 0, v.data(), 10000);
        osc.SetLayerSampleBuffer(CSampleOsc::kStereo, 1, v.data(), 10000);
        osc.SetLayerVelRange(0, 0.0f, 0.5f);
        osc.SetLayerVelRange(1, 0.5f, 1.0f);
        osc.SetLayerMax(2, true);
        osc.SetReverse(bReverse);
        osc.SetOutput(1, vRight.data());
        osc.StartWithVelAndDelay(0.3f, 0.0f);
        CHECK(rig.Run(osc, 512)[500] == doctest::Approx(1.0f));
        CHECK(vRight[20] == doctest::Approx(1.0f));
    }
}

TEST_CASE("Samples: a note goes on when its pitch falls by octaves at once")
{
    TRig rig;
    // Even at 16 times the speed throughout, 5000 frames would use 80000 of these 100000, so
    // silence could not come from the sample's end.
    const std::vector<float> v(100000, 1.0f);
    CSampleOsc osc(rig.m_Data, 1);
    osc.SetLayerSampleBuffer(CSampleOsc::kMono, 0, v.data(), long(v.size()));
    osc.SetLayerMax(1, false);
    std::vector<float> vMod(16);
    // Neighbouring control blocks lie six octaves apart, at 16 times the speed and at a quarter of
    // it.
    for (size_t i = 0; i < vMod.size(); ++i)
        vMod[i] = i % 2 ? -24.0f : 48.0f;
    osc.SetModulation(0, vMod.data());
    osc.StartWithVelAndDelay(1.0f, 0.0f);
    CHECK(rig.Run(osc, 5000, { 512, 64, 33 }).back() == doctest::Approx(1.0f));
}

TEST_CASE("Samples: velocities on the border of two layers are heard")
{
    TRig rig;
    const std::vector<float> v(100, 1.0f);
    for (int i = 2; i < 30; ++i) { // from 2 on; the gap from 1 closes
        CAPTURE(i);
        CSampleOsc osc(rig.m_Data, 2);
        for (long k = 0; k < 2; ++k)
            osc.SetLayerSampleBuffer(CSampleOsc::kMono, k, v.data(), 100);
        osc.SetLayerVelRange(0, 0.0f, 1.0f / 127.0f);
        osc.SetLayerVelRange(1, float(i) / 127.0f, 1.0f);
        osc.SetLayerMax(2, true);
        osc.StartWithVelAndDelay(float(i) / 127.0f, 0.0f);
        // Exactly 1 means that one layer plays: none would give 0 and both would give 2.
        CHECK(rig.Run(osc, 10)[5] == 1.0f);
    }
}

TEST_CASE("Samples: start position, delay, end and repeat")
{
    TRig rig;
    std::vector<float> vRamp(1000);
    // The value is the position plus 1, so 0 can only mean silence.
    for (size_t i = 0; i < vRamp.size(); ++i)
        vRamp[i] = float(i + 1);
    CSampleOsc osc(rig.m_Data, 1);
    CHECK(rig.Run(osc, 10)[0] == 0.0f);
    osc.SetLayerSampleBuffer(CSampleOsc::kMono, 0, vRamp.data(), 1000);
    osc.SetLayerMax(1, false);
    osc.SetStartPosVelMax(0.5f);
    // Frame 480 lies inside the block from 448 to 511, so the sound begins at 512. The start at
    // half of 1000 frames makes the first value 501 and leaves 500 frames, up to 1011.
    osc.StartWithVelAndDelay(1.0f, 10.0f); // 480 frames: blocks that begin before are silent
    auto v = rig.Run(osc, 1200, { 64 });
    CHECK(v[511] == 0.0f);
    CHECK(v[512] == 501.0f);
    CHECK(v[1011] == 1000.0f);
    CHECK(v[1012] == 0.0f);

    osc.SetRepeat(true);
    osc.SetPitch(12.0f);
    osc.StartWithVelAndDelay(1.0f, 0.0f);
    osc.SetReverse(false); // as it was: the note goes on
    v = rig.Run(osc, 60000, { 100 });
    const auto sounds = [&](size_t i) { return v[i] > 100.0f; };
    // At twice the speed the remaining 500 frames last 250. The repeat begins about one second
    // after that end, so 48000 is still silent and 48450 sounds.
    CHECK(sounds(100));
    CHECK_FALSE(sounds(260));
    CHECK_FALSE(sounds(48000));
    CHECK(sounds(48450));

    // Each again with its own velocity, whatever others play
    CSampleOsc other(rig.m_Data, 1);
    other.SetLayerSampleBuffer(CSampleOsc::kMono, 0, vRamp.data(), 1000);
    other.SetLayerMax(1, false);
    osc.SetPitch(0.0f);
    for (const bool bReverse : { false, true }) {
        CAPTURE(bReverse);
        osc.SetReverse(bReverse);
        osc.StartWithVelAndDelay(1.0f, 0.0f);
        other.StartWithVelAndDelay(0.1f, 0.0f);
        v = rig.Run(osc, 51200, { 512 });
        const auto isSilent = [](float f) { return f == 0.0f; };
        const auto itEnd = std::find_if(v.begin() + 10, v.end(), isSilent),
                   itAgain = std::find_if_not(itEnd, v.end(), isSilent);
        // Guards the reads below: with no repeat, itAgain would be the end of the vector. The
        // ramp's value then shows that the repeat began at the same place as the first time.
        REQUIRE(v.end() - itAgain > 10);
        CHECK(itAgain - itEnd > 47000);
        CHECK(itAgain[5] == doctest::Approx(v[5]));
    }
    osc.SetReverse(false);

    osc.SetStartPosVelMax(1.0f); // nothing left to play: the old note stays as it is
    // A start with nothing to play does not stop the old note, so it has to be ended here to get
    // silence.
    osc.Reset();
    osc.StartWithVelAndDelay(1.0f, 0.0f);
    CHECK(rig.Run(osc, 10)[5] == 0.0f);

    float aGraph[10];
    CHECK(osc.GetGraphData(aGraph, 10, 0));
    // The graph's last point is the sample's last frame, and in reverse its first.
    CHECK(aGraph[9] == 1000.0f);
    osc.SetReverse(true);
    CHECK(osc.GetGraphData(aGraph, 10, 1));
    CHECK(aGraph[9] == 1.0f);
    osc.ClearAllLayerInfo();
    CHECK_FALSE(osc.GetGraphData(aGraph, 10, 0));
    osc.StartWithVelAndDelay(1.0f, 0.0f);
    CHECK(rig.Run(osc, 10)[5] == 0.0f);
}
