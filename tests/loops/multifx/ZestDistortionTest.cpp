/*
 * Sends a sine through CZestDistortion in place, block by block, while one amount per 16 samples
 * steers it, and compares the result with the dry sine or with the same run cut into other blocks.
 * Distort does the playing for both tests: it wires the buffers, picks the mode and resets before
 * the first block, then feeds, processes and collects.
 */
#include "Sound.h"
#include "loops/multifx/ZestDistortion.h"
#include <doctest/doctest.h>

// A sine through the module; the amount goes from one value to another in the middle
static std::vector<float> Distort(long lMode, float fAmount, float fLater, std::vector<long> vBlocks)
{
    CProcData data(512, 48000.0f, 16L);
    CZestDistortion distortion(data, 1, nullptr, 46.0f, 46.0f);
    std::vector<float> vAmount(size_t(data.m_lNumControlBlocks)), vBlock(512);
    std::vector<float> v = Sine(9600, 440.0f, 0.3f);
    distortion.SetInput(0, vBlock.data());
    distortion.SetOutput(0, vBlock.data());
    distortion.SetModulation(0, vAmount.data());
    distortion.SetMode(lMode);
    distortion.Reset();
    for (size_t i = 0, b = 0; i < v.size(); ++b) {
        const size_t n = std::min(size_t(vBlocks[b % vBlocks.size()]), v.size() - i);
        // The ramp follows the position in the whole sound, not in the block: it starts at sample
        // 4800 and ends at 5760, however the sound is cut.
        for (size_t k = 0; k < vAmount.size(); ++k)
            vAmount[k] = fAmount + (fLater - fAmount) * std::clamp((float(i + 16 * k) - 4800.0f) / 960.0f, 0.0f, 1.0f);
        data.BeginBlock(long(n));
        std::copy_n(v.data() + i, n, vBlock.data());
        distortion.Process();
        std::copy_n(vBlock.data(), n, v.data() + i);
        i += n;
    }
    return v;
}

TEST_CASE("Every kind of distortion changes the sound with its amount, and not with the blocks' lengths")
{
    const std::vector<float> vDry = Sine(9600, 440.0f, 0.3f);
    for (long lMode = 0; lMode < CZestDistortion::kNumModes; ++lMode) {
        CAPTURE(lMode);
        const std::vector<float> v = Distort(lMode, 0.1f, 0.8f, { 512 });
        CHECK(Peak(v) < 1.5f);
        const bool bHighs = lMode == CZestDistortion::kExciter; // there are none in this sine
        // Read != as an exclusive or: the exciter has to leave this sine within 0.01, the others
        // must not.
        CHECK((Difference(v, vDry) > 0.01f) != bHighs);
        CHECK(Difference(v, Distort(lMode, 0.1f, 0.8f, { 64 })) < 1e-4f);
        // The amount stands still here, as blocks of 500 and 33 would read a ramp off the grid of
        // 16.
        CHECK(Difference(Distort(lMode, 0.6f, 0.6f, { 512 }), Distort(lMode, 0.6f, 0.6f, { 500, 33 })) < 1e-4f);
    }
}

TEST_CASE("The lower half of the amount fades a curve in")
{
    const std::vector<float> vDry = Sine(9600, 440.0f, 0.3f);
    CHECK(Difference(Distort(CZestDistortion::kTube, 0.0f, 0.0f, { 512 }), vDry) < 1e-6f);
}
