/*
 * Compares a delay, an overlapping sum and an envelope follower with results worked out directly
 * from their definitions. The delay and the follower get their buffers and settings first, then
 * BeginBlock announces the frame count and Process does the work. They keep their state between
 * blocks, so the loops feed one long signal in pieces and compare by absolute sample position.
 */
#include "Sound.h"
#include "dsp/blocks/SumBuffer.h"
#include "dsp/blocks/delay/SimpleDelay.h"
#include "dsp/blocks/dynamics/EnvFollower.h"
#include <algorithm>
#include <cmath>
#include <doctest/doctest.h>
#include <vector>

TEST_CASE("Simple delay: any delay up to the maximum, any block length, in place or not, interleaved or not")
{
    const auto vIn = Noise(3000);
    for (long lDelay : { 0L, 1L, 10L, 100L, 1023L, 1024L })
        for (long lBlock : { 1L, 7L, 300L, 2048L })
            for (int iLayout = 0; iLayout < 3; ++iLayout) {
                CAPTURE(lDelay);
                CAPTURE(lBlock);
                CAPTURE(iLayout);
                CProcData procData(2048, 48000.0f, 32L);
                CSimpleDelay delay(procData, 1024, 1);
                delay.SetDry(0.5f);
                delay.SetWet(2.0f);
                delay.SetDelayTime(lDelay);
                bool bRight = true;
                for (size_t uDone = 0; uDone < vIn.size(); uDone += size_t(lBlock)) {
                    // Layout 0 writes to a separate buffer, 1 works in place, and 2 works in place
                    // on the last of three interleaved channels, where sample i sits at 3 * i + 2.
                    const size_t uCount = std::min(size_t(lBlock), vIn.size() - uDone), uStride = iLayout == 2 ? 3 : 1;
                    std::vector<float> vBlock(uStride * uCount), vOut(uStride * uCount);
                    for (size_t i = 0; i < uCount; ++i)
                        vBlock[i * uStride + uStride - 1] = vIn[uDone + i];
                    float* pOut = iLayout ? vBlock.data() : vOut.data();
                    delay.SetInput(0, vBlock.data());
                    delay.SetOutput(0, pOut);
                    procData.BeginBlock(long(uCount));
                    delay.Process(long(uStride), long(uStride) - 1, nullptr);
                    for (size_t i = 0; i < uCount; ++i) {
                        const long lThen = long(uDone + i) - lDelay;
                        // Uses vIn, because in layouts 1 and 2 the delay overwrites vBlock.
                        const float fExpected = 0.5f * vIn[uDone + i] + 2.0f * (lThen < 0 ? 0.0f : vIn[size_t(lThen)]);
                        bRight = bRight && std::abs(pOut[i * uStride + uStride - 1] - fExpected) < 1e-5f;
                    }
                }
                CHECK(bRight);
            }
}

TEST_CASE("Simple delay: the peak within the delay, also when the delay changes")
{
    const auto vIn = Noise(5000);
    CProcData procData(512, 48000.0f, 32L);
    CSimpleDelay delay(procData, 1000, 1);
    delay.SetPeakMode(true);
    bool bRight = true;
    size_t uDone = 0;
    // From 3 to 900 the window regains samples that had already left it; from 900 to 40 it must
    // drop older peaks at once.
    for (long lDelay : { 3L, 3L, 900L, 900L, 900L, 40L, 0L, 1000L, 1000L, 1000L }) {
        std::vector<float> vOut(500);
        delay.SetDelayTime(lDelay);
        delay.SetInput(0, const_cast<float*>(vIn.data()) + uDone);
        delay.SetOutput(0, vOut.data());
        procData.BeginBlock(500);
        delay.Process();
        for (size_t i = 0; i < 500; ++i, ++uDone) {
            float fPeak = 0.0f;
            // The window has lDelay + 1 samples, and std::min keeps the unsigned index from going
            // below 0.
            for (size_t j = uDone - std::min(uDone, size_t(lDelay)); j <= uDone; ++j)
                KeepLargest(fPeak, vIn[j]);
            bRight = bRight && vOut[i] == fPeak;
        }
    }
    CHECK(bRight);
}

TEST_CASE("Sum buffer: blocks overlap, wrap and are cleared by reading; what doesn't fit is dropped")
{
    CSumBuffer sums(1, 4); // 8 samples
    float aIn[16], aOut[16];
    for (int i = 0; i < 16; ++i)
        aIn[i] = float(i + 1);
    const auto read = [&](unsigned uCount) {
        // A -1 in the result betrays a sample that Read didn't write.
        std::fill_n(aOut, 16, -1.0f);
        sums.Read(aOut, uCount);
        return std::vector<float>(aOut, aOut + uCount);
    };
    using V = std::vector<float>;
    sums.Sum(aIn, 4, 0);
    // Overlaps the first block by two samples, which become 3 + 1 = 4 and 4 + 2 = 6.
    sums.Sum(aIn, 4, 2);
    CHECK(read(6) == V{ 1, 2, 4, 6, 3, 4 });
    sums.Sum(aIn, 4, 0); // crosses the end of the ring
    CHECK(read(6) == V{ 1, 2, 3, 4, 0, 0 });
    sums.Sum(aIn, 8, -3); // three would be too late
    CHECK(read(8) == V{ 4, 5, 6, 7, 8, 0, 0, 0 });
    sums.Sum(aIn, 4, 6); // two would land on the samples that are read next
    CHECK(read(8) == V{ 0, 0, 0, 0, 0, 0, 1, 2 });
    for (int iOffset : { 8, 9, -4, -5, 100000, -100000 })
        sums.Sum(aIn, 4, iOffset);
    CHECK(read(8) == V(8, 0.0f));
}

TEST_CASE("Envelope follower: times, limits and one value per control block")
{
    CProcData procData(300, 48000.0f, 128L);
    CEnvFollower follower(procData);
    std::vector<float> vIn(300, -0.5f), vQuiet(300, 0.1f), vOut(4, -1.0f);
    follower.SetInput(0, vQuiet.data());
    follower.SetInput(3, vIn.data());
    follower.SetInputGain(2.0f);
    follower.SetMaximum(0.8f);
    follower.SetAttack(10.0f);
    follower.SetRelease(100.0f);
    procData.BeginBlock(300);
    follower.Process(); // no output: stands still
    follower.SetOutput(0, vOut.data());
    for (int i = 0; i < 2; ++i)
        follower.Process();
    // 300 frames make control blocks of 128, 128 and 44, so the fourth value stays untouched.
    CHECK(vOut[3] == -1.0f);
    // The louder input gives 0.5 * 2 = 1, limited to 0.8. The attack covers 90% of the way in 10
    // ms or 480 frames, and two blocks are 600 frames.
    CHECK(vOut[2] == doctest::Approx(0.8f * (1.0f - std::pow(0.1f, 600.0f / 480.0f))).epsilon(0.01));
    CHECK(follower.GetBlockMaximum() == vOut[2]);
    follower.SetAttack(0.0f);
    follower.SetMaximum(1e30f);
    follower.SetInputGain(1.6f);
    vIn[100] = INFINITY;
    follower.Process();
    // The infinite sample falls into this control block, yet the level is 0.5 * 1.6 = 0.8.
    CHECK(vOut[0] == doctest::Approx(0.8f));
    follower.SetInput(3, nullptr);
    follower.SetInput(0, nullptr);
    follower.SetRelease(0.0f); // the peak detector still takes 20 ms
    for (int i = 0; i < 3; ++i)
        follower.Process();
    follower.Process();
    // Three blocks and one control block are 3 * 300 + 128 = 1028 frames without input, and 20 ms
    // are 960.
    CHECK(vOut[0] == doctest::Approx(0.8f * std::pow(0.1f, 1028.0f / 960.0f)).epsilon(0.01));
}
