/*
 * Tests three nodes that look at a signal through a sliding window or for sudden rises. Each case
 * gets its own CProcData and node, so no state passes from one to the next. Run feeds a whole
 * signal through in blocks, announcing each block's length before the node processes it. Results
 * must not depend on the block length, which is why the same signal goes through in several sizes.
 */
#include "Sound.h"
#include "analysis/transients/AttackDetector.h"
#include "analysis/transients/SlidingNormalizer.h"
#include "analysis/transients/SlidingWindowMaximum.h"
#include <doctest/doctest.h>

static constexpr long kMaxFrames = 1024;

// One channel through a node, in blocks
static std::vector<float> Run(CProcData& data, CGen& node, std::vector<float> v, long lBlock)
{
    std::vector<float> vOut(v.size());
    for (size_t u = 0; u < v.size(); u += size_t(lBlock)) {
        // The last block is cut to what is left. No block may be longer than kMaxFrames, which the
        // data was made for.
        data.BeginBlock(std::min(lBlock, long(v.size() - u)));
        node.SetInput(0, &v[u]);
        node.SetOutput(0, &vOut[u]);
        node.Process();
    }
    return vOut;
}

TEST_CASE("Sliding maximum: as the plain search, for any window and block")
{
    const std::vector<float> v = Noise(3000);
    for (const int iWindow : { 1, 2, 5, 64, 480 })
        for (const long lBlock : { 7L, 1000L }) {
            CAPTURE(iWindow);
            CProcData data(kMaxFrames, 48000.0f, 16L);
            CSlidingWindowMaximum node(data, 1, 480);
            // A window of n samples lasts n / 48 ms at 48 kHz. The extra 0.001 ms is about 0.05
            // samples, enough that rounding in the conversion cannot lose one.
            node.SetWindowTime_ms(float(iWindow) / 48.0f + 0.001f);
            const std::vector<float> vOut = Run(data, node, v, lBlock);
            // The window ends with the current sample and reaches iWindow - 1 samples back, or to
            // the start of the signal: with a window of 5, sample 3 sees samples 0 to 3.
            for (size_t u = 0; u < v.size(); u += 13)
                CHECK(vOut[u] == Peak(v, u - std::min(u, size_t(iWindow - 1)), u + 1));
        }
}

TEST_CASE("Sliding normaliser: soft and loud come out alike, in blocks of any length")
{
    std::vector<float> v = Sine(24000, 441.0f, 0.5f);
    std::fill(v.begin() + 20000, v.end(), 0.0f);
    // Leaves three parts: amplitude 0.5 up to 10000, 0.005 up to 20000, then silence. The peaks
    // are taken 4000 samples after a change of level, when the window has settled.
    for (size_t u = 10000; u < v.size(); ++u)
        v[u] *= 0.01f;
    std::vector<float> vFirst;
    for (const long lBlock : { 512L, 100L, 1000L }) {
        CProcData data(kMaxFrames, 48000.0f, 16L);
        CSlidingNormalizer node(data, 1, 1024);
        const std::vector<float> vOut = Run(data, node, v, lBlock);
        CHECK(Peak(vOut, 4000, 8000) == doctest::Approx(1.0).epsilon(0.02));
        CHECK(Peak(vOut, 14000, 18000) == doctest::Approx(1.0).epsilon(0.02));
        // Silence has to come out as silence, although there is no level to divide by.
        CHECK(Peak(vOut, 23100) == 0.0f);
        if (vFirst.empty())
            vFirst = vOut;
        // Exact equality with the result for blocks of 512, which serves as the reference.
        CHECK(vOut == vFirst);
    }
}

TEST_CASE("Attacks: a step of more than 5.4 dB is marked, slow rises and falls are not")
{
    const struct { char const* m_pName; float m_fFrom, m_fTo; float m_fMark; } aCases[] = {
        { "from silence", 0.0f, 1.0f, 1.0f },
        { "by 12 dB",     0.1f, 0.4f, 1.0f },
        { "by 3 dB",      0.1f, 0.14f, 0.0f },
        { "down",         0.4f, 0.1f, 0.0f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_pName);
        CProcData data(kMaxFrames, 44100.0f, 16L);
        CAttackDetector node(data);
        std::vector<float> v(1000, c.m_fFrom);
        std::fill(v.begin() + 500, v.end(), c.m_fTo);
        data.BeginBlock(1000);
        node.SetInput(v.data());
        // Input and output are the same buffer, so the node must also work in place.
        node.SetOutput(v.data());
        node.Process();
        CHECK(v[500] == c.m_fMark);
        // One mark per step, on its first sample. What comes before 500 is left unchecked, since a
        // signal that starts at 0.1 or 0.4 is itself a step out of nothing.
        CHECK(Peak(v, 501) == 0.0f);
    }
}
