/*
 * Feeds the expander a steady tone until its gain has settled and compares the peaks of both
 * channels with the gain expected from threshold and ratio.
 */
#include "Run.h"
#include "framework/TestHost.h"
#include <doctest/doctest.h>

// Parameters, by the numbers that songs store
enum : int { kRatio = 2, kKnee = 6, kAutoGain = 8 };

CPlugInShell* NewInstanceCExpanderShell();

TEST_CASE("Expander: what exceeds the threshold gets louder, on all channels alike")
{
    const struct
    {
        // Without a knee the gain is the excess times one minus the ratio: -4 dB is 16 dB over,
        // and 16 * 0.5 gives 8 dB. Ratio 1 leaves the level alone.
        float m_fLevel, m_fRatio, m_fGain;
    } aCases[] = {
        { -30, 0.5f, 0 }, { -10, 0.5f, 5 }, { -4, 0.5f, 8 }, { -10, 1, 0 }, // dB; the threshold is at -20
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_fLevel);
        CAPTURE(c.m_fRatio);
        CTestPlugIn expander(NewInstanceCExpanderShell());
        expander->CtrlSetValue(kRatio, c.m_fRatio);
        expander->CtrlSetValue(kKnee, 0.0f);               // no knee
        expander->CtrlSetValue(kAutoGain, 0.0f);           // no auto gain
        expander.m_vpIn[2] = expander.m_vpIn[3] = nullptr; // no side chain
        const float fLevel = std::pow(10.0f, 0.05f * c.m_fLevel), fGain = std::pow(10.0f, 0.05f * c.m_fGain);
        // 480 samples hold ten whole periods, so the block can be repeated without a jump.
        const std::vector<float> v = Sine(480, 1000.0f, fLevel);
        std::copy(v.begin(), v.end(), expander.m_vIn[0].begin());
        // At -40 dB this channel is below the threshold by itself, so a gain on it can come only
        // from the loud one.
        expander.m_vIn[1].assign(480, 0.01f);
        for (int i = 0; i < 200; ++i)
            expander.Run(480);
        CHECK(Peak(expander.m_vOut[0], 0, 480) == doctest::Approx(fGain * fLevel).epsilon(0.01));
        CHECK(Peak(expander.m_vOut[1], 0, 480) == doctest::Approx(fGain * 0.01f).epsilon(0.01));
    }
}
