/*
 * Plays gains that move in straight lines and checks when they arrive, how large their steps are
 * and that block lengths make no difference. A CGlide keeps the position between calls; To hands
 * out the ramp for the next block, which then scales, adds or mixes sound.
 */
#include "Sound.h"
#include "dsp/glide/Glide.h"
#include <doctest/doctest.h>

// A gain that goes from 1 to 0.2, back to 0.8 on the way, and to 0; each change at the same frame, whatever the blocks
static std::vector<float> Render(long lGlide, long lBlock)
{
    CGlide gain(lGlide, 1.0f);
    const std::vector<float> vIn(1000, 1.0f);
    std::vector<float> vOut(1000);
    for (long l = 0; l < 1000; l += lBlock) {
        const float fTarget = l < 100 ? 1.0f : l < 200 ? 0.2f : l < 600 ? 0.8f : 0.0f;
        gain.To(fTarget, lBlock).Scale(vIn.data() + l, vOut.data() + l, lBlock);
    }
    return vOut;
}

TEST_CASE("A gliding value takes its set time, stays where it was sent and knows no blocks")
{
    for (long lGlide : { 1L, 99L, 150L, 200L }) {
        CAPTURE(lGlide);
        const std::vector<float> v = Render(lGlide, 100);
        CHECK(v[99] == 1.0f);
        // The target changes at frame 200, so the glide ends lGlide frames later. With 200 frames
        // the first glide is only halfway then, and the new one still takes its full time.
        CHECK(v[size_t(199 + lGlide)] == 0.8f);
        CHECK(v[599] == 0.8f);
        CHECK(v[size_t(599 + lGlide)] == 0.0f);
        CHECK(LargestJump(v) <= 0.801f / float(lGlide));
        for (long lBlock : { 1L, 10L, 50L })
            CHECK(Difference(v, Render(lGlide, lBlock)) < 1e-5f);
    }
    CHECK(Render(0, 100)[199] == 0.2f); // by the end of the block
}

TEST_CASE("A ramp does the same to every kind of call")
{
    const std::vector<float> a = Noise(40, 1.0f, 1), b = Noise(40, 1.0f, 2);
    CGlide share(25, 0.25f);
    // The list is evaluated from left to right, so the glide goes on from ramp to ramp: flat, the
    // first 10 of 25 frames up, the remaining 15 and a hold, then down to 0.
    for (const TRamp& ramp : { share.To(0.25f, 40), share.To(1.0f, 10), share.To(1.0f, 40), share.To(0.0f, 40) }) {
        std::vector<float> vScaled(40), vAdded = b, vMixed(40), vValues(40), vError(40);
        ramp.Write(vValues.data(), 40);
        ramp.Scale(a.data(), vScaled.data(), 40);
        ramp.Add(a.data(), vAdded.data(), 40);
        ramp.Mix(a.data(), b.data(), vMixed.data(), 40);
        for (size_t i = 0; i < 40; ++i) {
            const float f = ramp.At(long(i));
            vError[i] = std::abs(vValues[i] - f) + std::abs(vScaled[i] - f * a[i]) +
                        std::abs(vAdded[i] - b[i] - f * a[i]) + std::abs(vMixed[i] - a[i] - f * (b[i] - a[i]));
        }
        CHECK(Peak(vError) < 1e-6f);
    }
    float aNoNumber[3] = { NAN, INFINITY, 1.0f };
    // An empty ramp has to write zeros rather than multiply, since NaN times 0 is still NaN.
    TRamp{}.Scale(aNoNumber, aNoNumber, 3);
    CHECK(aNoNumber[0] == 0.0f);
}
