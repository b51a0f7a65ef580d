/*
 * Runs a step sequencer without a plug-in around it and checks its control values frame by frame.
 * Play() hands it blocks of given lengths and spreads each control value over the frames that it
 * covers, so the tests can look up a time directly.
 */
#include "loops/multifx/StepSequencer.h"
#include <doctest/doctest.h>
#include <vector>

// The sequencer's value at every frame of a song that stands, at 120 beats a minute
static std::vector<float> Play(CStepSequencer& sequencer, CProcData& data, long lFrames, std::vector<long> vBlocks)
{
    // Process() writes into this row through the pointer handed over below, so it must live as
    // long as blocks are run.
    std::vector<float> vRow(size_t(data.m_lNumControlBlocks)), vOut;
    sequencer.SetOutput(0, vRow.data());
    sequencer.Reset();
    // Goes round the list of lengths until enough frames are there; the last block may overshoot.
    for (size_t b = 0; long(vOut.size()) < lFrames; ++b) {
        const long n = vBlocks[b % vBlocks.size()];
        data.BeginBlock(n, long(vOut.size()));
        sequencer.Process();
        for (long i = 0; i < n; ++i)
            vOut.push_back(vRow[size_t(i / data.m_lControlBlockSize)]);
    }
    return vOut;
}

TEST_CASE("Steps begin in time, whatever the blocks' lengths and the swing")
{
    constexpr long kStep = 6000; // 1/16
    for (const std::vector<long>& vBlocks : std::vector<std::vector<long>>{ { 512 }, { 64 }, { 512, 88 }, { 100, 7 } })
        for (float fSwing : { 0.0f, 0.3f, 0.95f }) {
            CAPTURE(vBlocks.size());
            CAPTURE(vBlocks[0]);
            CAPTURE(fSwing);
            CProcData data(512, 48000.0f, 16L);
            CStepSequencer sequencer(data);
            sequencer.SetRate(1.016f);
            sequencer.SetNumSteps(4);
            sequencer.SetHold(1.0f);
            sequencer.SetSwing(fSwing);
            for (long i = 0; i < 4; ++i)
                sequencer.SetStepAmp(i, 0.2f * float(i + 1));
            const std::vector<float> v = Play(sequencer, data, 9 * kStep, vBlocks);
            for (long i = 1; i < 9; ++i) {
                // Swing delays every odd step by its share of a step: with 0.3 step 1 begins at
                // 6000 + 1800 = 7800. Even steps stay in place.
                const long lStart = i * kStep + (i & 1 ? long(fSwing * float(kStep)) : 0);
                CAPTURE(i);
                // With a swing of 0.95 an odd step lasts only 300 frames, so 40 on either side
                // still hits the right one.
                CHECK(v[size_t(lStart - 40)] == doctest::Approx(0.2f * float((i - 1) % 4 + 1)));
                CHECK(v[size_t(lStart + 40)] == doctest::Approx(0.2f * float(i % 4 + 1)));
            }
        }
}

TEST_CASE("Each step is an envelope")
{
    // Tied, the value goes from 0.8 to the next step's 0.2 in the half behind the hold, so it is
    // 0.5 midway. Bipolar maps 0.8 to 2 * 0.8 - 1 = 0.6.
    const struct { char m_aWhat[40]; float m_fAttack, m_fHold, m_fRelease; bool m_bTied, m_bBipolar; float m_fAt, m_fValue; } aCases[] = {
        { "half way up", 0.5f, 0.25f, 0.25f, false, false, 0.25f, 0.4f },
        { "held", 0.5f, 0.25f, 0.25f, false, false, 0.6f, 0.8f },
        { "half way down", 0.5f, 0.25f, 0.25f, false, false, 0.875f, 0.4f },
        { "silent after a short one", 0.1f, 0.1f, 0.1f, false, false, 0.5f, 0.0f },
        { "shares above the whole are scaled", 1.0f, 1.0f, 1.0f, false, false, 0.5f, 0.8f },
        { "tied: on its way to the next", 0.0f, 0.5f, 0.0f, true, false, 0.75f, 0.5f },
        { "bipolar", 0.0f, 1.0f, 0.0f, false, true, 0.5f, 0.6f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        CProcData data(512, 48000.0f, 16L);
        CStepSequencer sequencer(data);
        sequencer.SetRate(1, 4);
        sequencer.SetNumSteps(2);
        sequencer.SetAttack(c.m_fAttack);
        sequencer.SetHold(c.m_fHold);
        sequencer.SetRelease(c.m_fRelease);
        sequencer.SetBipolar(c.m_bBipolar);
        sequencer.SetStepAmp(0, 0.8f);
        sequencer.SetStepAmp(1, 0.2f);
        sequencer.SetStepTie(0, c.m_bTied);
        // Exactly one step, so the share of it times 24000 is the frame.
        const std::vector<float> v = Play(sequencer, data, 24000, { 500 });
        CHECK(v[size_t(c.m_fAt * 24000.0f)] == doctest::Approx(c.m_fValue).epsilon(0.01));
    }
}
