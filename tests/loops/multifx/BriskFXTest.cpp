/*
 * Plays sound through a multi-effect plug-in in a test host and checks samples, parameter values,
 * settings and what the host is told. Parameters are set by index: Of() picks a lane's copy, and
 * the bare constant means lane 0. Frame numbers follow from 48000 frames a second and the tempo,
 * which is 120 beats a minute unless a case sets another. What is right often comes from a second
 * run that differs in one thing, such as the block length or a stopped transport. Settings are
 * often written by one instance and loaded by another, so that nothing left over in the first can
 * hide a loss.
 */
#include "Sound.h"
#include "TestHome.h"
#include "loops/multifx/BriskFXShell.h"
#include "loops/multifx/MultiFX.h"
#include <doctest/doctest.h>
#include <chrono>
#include <cstring>
#include <thread>
#include <tuple>

using namespace Brisk;

struct TBrisk : TMultiFX
{
    explicit TBrisk(long lLayout = 2) : TMultiFX(new CBriskFXShell, CBriskFXShell::kPropOrder, lLayout) {}
    // Rounded to hundredths, so that tests can compare with ==. A step that an edit leaves a hair
    // beside 0.6 becomes 60 / 100, which is the same float as the literal 0.6f.
    std::vector<float> Values(int iLane)
    {
        std::vector<float> v;
        for (int i = 0; i < int(Get(Of(iLane, kNumSteps))); ++i)
            v.push_back(std::round(100.0f * Get(Of(iLane, kStepValue + i))) / 100.0f);
        return v;
    }
};

// At 120 beats a minute a quarter note has 24000 frames, and this is a fourth of it.
static constexpr size_t kSixteenth = 6000; // frames

// The input is a constant 0.25, so four times an output sample is the gain on that side. In the
// pan case 2 and 0 mean that one side doubles while the other falls silent, and the next step
// swaps them.
TEST_CASE("Steps open and close the gate, turn the image and move effects")
{
    // The first step is 1, the second one 0, and so on
    const struct { char m_aWhat[48]; int m_iTarget; float m_fDepth, m_fLeft1, m_fLeft2, m_fRight1, m_fRight2; } aCases[] = {
        { "closes with low steps", kGateMix, 1.0f, 1, 0, 1, 0 },
        { "half way", kGateMix, 0.5f, 1, 0.5f, 1, 0.5f },
        { "turned round", kGateMix, -1.0f, 0, 1, 0, 1 },
        { "opens with high steps", kGateAdd, 1.0f, 1, 0, 1, 0 },
        { "opens half", kGateAdd, 0.5f, 0.5f, 0, 0.5f, 0 },
        { "high steps are on the left", kPan, 1.0f, 2, 0, 0, 2 },
        { "the mix", kMix, -1.0f, 1, 1, 1, 1 },
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_aWhat);
        // Play() returns a single channel, so each side needs a run of its own, on a new instance
        // that starts from the same state.
        for (size_t uChannel : { 0u, 1u }) {
            TBrisk brisk;
            brisk.Set(kOutput, 1.0f / 1.3f);
            brisk.Set(kTarget, float(c.m_iTarget));
            brisk.Set(kDepth, c.m_fDepth);
            // Holding for the whole step keeps its value flat, so the middle of a step shows the
            // value itself and not a part of the attack or release.
            brisk.Set(kHold, 1.0f);
            // Clears the odd steps only; the even ones keep their default of 1.
            for (int i = 1; i < 16; i += 2)
                brisk.Set(kStepValue + i, 0.0f);
            brisk.Set(kLaneOn, 1.0f);
            const std::vector<float> v = brisk.Play(std::vector<float>(8 * kSixteenth, 0.25f), { 512 }, uChannel);
            // Frames 39000 and 45000 are the middles of steps 6 and 7, one with the value 1 and
            // one with 0. They lie far from the edges, where the gate is still moving.
            CHECK(4.0f * v[6 * kSixteenth + 3000] ==
                  doctest::Approx(uChannel ? c.m_fRight1 : c.m_fLeft1).epsilon(0.01));
            CHECK(4.0f * v[7 * kSixteenth + 3000] ==
                  doctest::Approx(uChannel ? c.m_fRight2 : c.m_fLeft2).epsilon(0.01));
        }
    }
}

// Puts all the effects and lanes to work at once, for tests that need as much moving state as
// possible. Callers that need a plainer sound turn single parameters back afterwards.
static void SwitchAllOn(TBrisk& brisk)
{
    for (int iOn : { kFilterOn, kDistortionOn, kModFXOn, kDelayOn, kReverbOn })
        brisk.Set(iOn, 1.0f);
    brisk.Set(kExciter, 0.5f);
    brisk.Set(kDirt, 0.3f);
    for (int i = 0; i < kLanes; ++i) {
        brisk.Set(Of(i, kLaneOn), 1.0f);
        brisk.Set(Of(i, kAttack), 0.3f);
    }
    // A target is stored as the index of the parameter that it moves. This one is the depth of
    // lane 1, so the pad changes how far another modulator reaches.
    brisk.Set(kXTarget1, float(Of(1, kDepth)));
    brisk.Set(kXDepth1, -0.3f);
    brisk.Set(kX, 0.5f);
}

// The gate has to close by position in the beat, not by a count of frames fixed when the step
// began.
TEST_CASE("A step follows a new tempo")
{
    TBrisk brisk;
    for (const auto& [iParam, fValue] : { std::pair{ int(kLaneOn), 1.0f }, { kTarget, kGateMix }, { kRate, 1.004f } })
        brisk.Set(Of(1, iParam), fValue);
    brisk.Set(Of(1, kRelease), 0.0f); // open for half of a quarter note
    brisk->Reset();
    brisk.Play(std::vector<float>(6000, 0.5f)); // half of that
    // The 6000 frames so far are a quarter of a beat at 120. At 60 a beat has 48000 frames, so the
    // quarter that is left until the gate closes takes 12000, and the two checks lie 100 frames on
    // either side of that.
    brisk.m_Transport.SetTempo(60.0);
    const std::vector<float> v = brisk.Play(std::vector<float>(24000, 0.5f));
    CHECK(v[11900] > 0.4f);
    CHECK(v[12100] < 0.01f);
}

// A gate whose steps rise, in a host that cuts its blocks where the song turns something
struct TRisingSteps : TBrisk
{
    // Frames are counted with the tempo given here, so the transport's tempo must not be changed
    // afterwards, or PlayTo() and At() would point at the wrong places.
    explicit TRisingSteps(double dTempo, float fRate = 1.004f) : m_dBeat(60.0 / dTempo * 48000.0)
    {
        m_Transport.SetTempo(dTempo);
        for (const auto& [iParam, fValue] : { std::pair{ int(kTarget), float(kGateMix) },
                                              { kRate, fRate },
                                              { kHold, 1.0f },
                                              { kRelease, 0.0f },
                                              { kOutput, 1.0f / 1.3f },
                                              { kLaneOn, 1.0f } })
            Set(iParam, fValue);
        // Each step has a level of its own, from 0.05 to 0.8. With an input of 1 the output
        // therefore tells which step is playing.
        for (int i = 0; i < 16; ++i)
            Set(kStepValue + i, 0.05f * float(i + 1));
        m_pPlugIn->Reset();
    }
    // Plays on to a beat counted from the start of the song, not from the last call. Beats must
    // not go backwards: the subtraction of sizes is unsigned and would wrap to a huge length.
    void PlayTo(double dBeat, long lBlock = 512)
    {
        // The first frame at or behind the beat. At 110 beats a minute beat 4 falls on 104727.27,
        // so 104728 frames are played by then. The small amount taken off keeps a product that is
        // whole but for rounding from being pushed up by one frame.
        const auto uTo = size_t(std::ceil(dBeat * m_dBeat - 1e-3));
        const std::vector<float> v = Play(std::vector<float>(uTo - m_vOut.size(), 1.0f), { lBlock });
        m_vOut.insert(m_vOut.end(), v.begin(), v.end());
    }
    // Works only for beats that PlayTo() has passed already.
    float At(double dBeat) const { return m_vOut[size_t(dBeat * m_dBeat)]; }

    // Frames in a beat, seldom a whole number: about 26181.8 at 110 beats a minute.
    const double m_dBeat;
    std::vector<float> m_vOut;
};

// A change made right on a bar line must already shape the step that starts there, although that
// beat falls between two frames and the block ends just behind it.
TEST_CASE("What the song turns on a beat counts for the step that begins there")
{
    // The expected level follows from the song's position alone, not from steps counted since the
    // change. With 3 steps, bar 2 begins on beat 8, and 8 % 3 = 2 gives the third step, 0.15. With
    // a rate of one step a bar, bar 3 plays step 3, which is 0.2. With the short hold the gate has
    // closed by the middle of the beat, hence 0.
    const struct { int m_iParam; float m_fValue, m_fBack; float (*m_pExpected)(int iBar); } aCases[] = {
        { kRate, 1.001f, 1.004f, [](int iBar) { return 0.05f * float(iBar + 1); } },
        { kNumSteps, 3.0f, 16.0f, [](int iBar) { return 0.05f * float(4 * iBar % 3 + 1); } },
        { kStepValue + 4, 0.9f, 0.25f, [](int iBar) { return iBar % 4 == 1 ? 0.9f : 0.05f * float(4 * iBar % 16 + 1); } },
        { kHold, 0.2f, 1.0f, [](int) { return 0.0f; } },
    };
    // At none of these tempos does a beat have a whole number of frames.
    for (auto const& c : aCases)
        for (double dTempo : { 110.0, 130.0, 97.3 })
            for (long lBlock : { 512L, 100L }) {
                CAPTURE(c.m_iParam);
                CAPTURE(dTempo);
                CAPTURE(lBlock);
                TRisingSteps brisk(dTempo);
                for (int iBar = 1; iBar < 10; ++iBar) {
                    CAPTURE(iBar);
                    brisk.PlayTo(4.0 * iBar, lBlock);
                    brisk.Set(c.m_iParam, c.m_fValue);
                    // Turned back before the next beat, so that every bar starts from the same
                    // settings and the other beats are played with the usual values.
                    brisk.PlayTo(4.0 * iBar + 0.9, lBlock);
                    brisk.Set(c.m_iParam, c.m_fBack);
                    CHECK(brisk.At(4.0 * iBar + 0.5) == doctest::Approx(c.m_pExpected(iBar)).epsilon(0.02));
                }
            }
}

TEST_CASE("Steps go on when the song stops, and the first one behind a reset is heard")
{
    for (double dStop : { 1.601, 2.7303 }) {
        CAPTURE(dStop);
        TRisingSteps stops(120.0), plays(120.0);
        // Both play the same length in the same blocks, and only one loses its transport, in the
        // middle of a step. Any difference can only come from the stop.
        for (TRisingSteps* p : { &stops, &plays }) {
            p->PlayTo(dStop, 100);
            if (p == &stops)
                p->m_Transport.Stop();
            p->PlayTo(6.0, 100);
        }
        CHECK(Difference(stops.m_vOut, plays.m_vOut) < 1e-4f);
    }
    // Resets at each bar line as a host may do between regions. The step that begins there must be
    // heard at its level and be the one that belongs to the position: bar 5 starts on beat 20, so
    // it is step 4 with 0.25.
    TRisingSteps regions(97.3);
    for (int iBar = 0; iBar < 12; ++iBar) {
        CAPTURE(iBar);
        regions.PlayTo(4.0 * iBar);
        regions->Reset();
        // Only the first beat is needed for the check; the rest of the bar is played by the next
        // round's first PlayTo().
        regions.PlayTo(4.0 * iBar + 1.0);
        CHECK(regions.At(4.0 * iBar + 0.5) == doctest::Approx(0.05f * float(4 * iBar % 16 + 1)).epsilon(0.02));
    }
}

// The target opens the gate from closed, so a step that is missed leaves silence where the check
// expects nearly the full input.
TEST_CASE("The step on which the song starts or jumps is heard, wherever the block before ended")
{
    for (bool bPlaysOn : { false, true }) {
        CAPTURE(bPlaysOn);
        TBrisk brisk;
        for (const auto& [iParam, fValue] :
             { std::pair{ int(kTarget), float(kGateAdd) }, { kRate, 1.004f }, { kHold, 1.0f }, { kLaneOn, 1.0f } })
            brisk.Set(iParam, fValue);
        // Each round plays one block more before the jump, so that the old position ends at ever
        // other places within a step.
        for (int i = 1; i < 16; ++i) {
            CAPTURE(i);
            if (!bPlaysOn)
                brisk.m_Transport.Stop();
            brisk.Play(std::vector<float>(size_t(441 * i), 0.25f), { 441 });
            // Goes to beats 4, 8 and 0 in turn, each the start of a step. The offset is about a
            // quarter of a frame, so the position at the first frame is already a little behind
            // the step's beginning.
            brisk.m_Transport.JumpTo(4.0 * double(i % 3) + 1e-5); // between two frames
            brisk.m_Transport.Play();
            CHECK(brisk.Play(std::vector<float>(12000, 0.25f), { 441 })[6000] > 0.2f);
        }
    }
}

// The first list of blocks supplies the reference and the others are held against it, the uneven
// one with a block of a single frame included.
TEST_CASE("Blocks of any length sound the same")
{
    std::vector<float> vExpected;
    for (TBlocks const& vBlocks : { TBlocks{ 512 }, { 64 }, { 500 }, { 441, 1, 100, 512 } }) {
        CAPTURE(vBlocks[0]);
        TBrisk brisk;
        SwitchAllOn(brisk);
        brisk->Reset();
        const std::vector<float> v = brisk.Play(Sine(48000, 300.0f, 0.25f), vBlocks);
        if (vExpected.empty())
            vExpected = v;
        // Without this, silence would match silence and the test would pass with nothing playing.
        CHECK(Peak(v) > 0.1f);
        CHECK(Difference(v, vExpected) < 1e-4f);
    }
}

TEST_CASE("Steps move effects alike in blocks of any length")
{
    const struct { char m_aWhat[24]; int m_iTarget, m_iSwitch; } aCases[] = {
        { "mix", kMix, kFilterOn },        { "resonance", kFilterResonance, kFilterOn },
        { "exciter", kExciter, kDistortionOn }, { "feedback", kDelayFeedback, kDelayOn },
        { "reverb", kReverbMix, kReverbOn }, { "flanger", kModFXDelay, kModFXOn },
        { "the echoes' tone", kDelayCutoff, kDelayOn },
    };
    // Made once and shared, so that both runs get the very same noise.
    const std::vector<float> vIn = Sum(Sine(48000, 300.0f, 0.2f), Noise(48000, 0.03f));
    for (auto const& c : aCases) {
        CAPTURE(c.m_aWhat);
        const auto play = [&](std::vector<long> const& vBlocks) {
            TBrisk brisk;
            // A target can only be heard while its effect is on.
            brisk.Set(c.m_iSwitch, 1.0f);
            brisk.Set(kTarget, float(c.m_iTarget));
            brisk.Set(kDepth, 0.5f);
            brisk.Set(kHold, 1.0f);
            for (int i = 1; i < 16; i += 2)
                brisk.Set(kStepValue + i, 0.0f);
            brisk.Set(kLaneOn, 1.0f);
            brisk->Reset();
            return brisk.Play(vIn, vBlocks);
        };
        const std::vector<float> v = play({ 512 });
        // Looser than the test before: the bound is 3 percent of the peak, since a parameter that
        // jumps between steps need not move on the same frame in both runs.
        CHECK(Difference(play({ 33 }), v) < 0.03f * Peak(v));
    }
}

// Each case is played twice, with and without its change. The changed run must differ, which
// proves that the change took effect, but its sharpest bend may not be much above that of the
// steady run, as it would be with a jump in the wave.
TEST_CASE("Nothing clicks when the order, types or switches change")
{
    const struct { char m_aWhat[32]; std::vector<std::pair<int, float>> m_vChanges; bool m_bOrder = false; } aCases[] = {
        { "order", {}, true },
        { "filter type", { { kFilterType, 22.0f } } },
        { "delay mode", { { kDelayMode, 2.0f } } },
        { "reverb mode", { { kReverbMode, 2.0f } } },
        { "effects off", { { kFilterOn, 0 }, { kModFXOn, 0 }, { kDelayOn, 0 }, { kReverbOn, 0 }, { kDistortionOn, 0 } } },
        { "steps off", { { Of(0, kLaneOn), 0 }, { Of(1, kLaneOn), 0 }, { Of(2, kLaneOn), 0 } } },
        { "other targets", { { Of(0, kTarget), kPan }, { Of(1, kTarget), kFilterCutoff }, { Of(2, kTarget), kGateMix } } },
        { "pad off", { { kXOn, 0 } } },
    };
    // Takes the case as auto because its struct has no name. Returns only the last second, the
    // part behind the change.
    const auto play = [](auto const& c, bool bChange) {
        TBrisk brisk;
        SwitchAllOn(brisk);
        brisk.Set(kDirt, 0.0f);
        brisk.Set(kExciter, 0.0f);
        // Equal values, joined by ties and held throughout, leave the lanes nothing to move, so a
        // bend in the output comes from the change and not from a step.
        for (int i = 0; i < kLanes; ++i) { // steady from step to step
            brisk.Set(Of(i, kRate), 1.001f);
            brisk.Set(Of(i, kHold), 1.0f);
            for (int s = 0; s < 16; ++s) {
                brisk.Set(Of(i, kStepValue + s), 0.7f);
                brisk.Set(Of(i, kStepTie + s), 1.0f);
            }
        }
        // One sine for both parts, so that the wave runs on over the point where it is divided.
        const std::vector<float> vIn = Sine(48000 * 5, 200.0f, 0.25f);
        const auto lHalf = 48000 * 4;
        brisk.Play({ vIn.begin(), vIn.begin() + lHalf });
        if (bChange && c.m_bOrder)
            brisk.SetOrder({ "reverb", "delay", "modfx", "tube", "exciter", "filter", "pan", "gate" });
        for (auto const& [iParam, fValue] : c.m_vChanges)
            if (bChange)
                brisk.Set(iParam, fValue);
        return brisk.Play({ vIn.begin() + lHalf, vIn.end() });
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_aWhat);
        const std::vector<float> vChanged = play(c, true), vSteady = play(c, false);
        CHECK(Difference(vChanged, vSteady) > 0.001f);
        // The small constant keeps the bound from getting too tight where the steady sound hardly
        // bends.
        CHECK(LargestBend(vChanged) < 3.0f * LargestBend(vSteady) + 0.001f);
    }
}

// The input is a single impulse, so the loudest sample marks the delay. At 240 beats a minute a
// quarter note has 12000 frames, an eighth triplet 4000, and two bars of three quarters 6 * 12000
// = 72000. Without sync 100 milliseconds are 4800 frames.
TEST_CASE("Echoes come in notes, bars or milliseconds, each side in its own")
{
    const struct { char m_aWhat[32]; float m_fSync; char m_aLeft[8], m_aRight[8]; size_t m_uLeft, m_uRight; } aCases[] = {
        { "notes", 1.0f, "1/4", "1/8t", 12000, 4000 },
        { "a note and bars of 3/4", 1.0f, "1/4", "2 Bars", 12000, 72000 },
        { "milliseconds", 0.0f, "100", "1000", 4800, 48000 },
    };
    for (auto const& c : aCases)
        for (size_t uChannel : { 0u, 1u }) {
            CAPTURE(c.m_aWhat);
            CAPTURE(uChannel);
            TBrisk brisk;
            brisk.m_Transport.SetTempo(240.0);
            brisk.m_Transport.SetMetre(3, 4);
            brisk.Play(std::vector<float>(512));
            brisk.Set(kDelayOn, 1.0f);
            // Leaves out the direct sound, which would otherwise be the largest sample, at frame
            // 0.
            brisk.Set(kDelayMix, 1.0f);
            brisk.Set(kDelayCutoff, 1.0f);
            // The two times are read as notes or as milliseconds according to this, and it is set
            // before their texts are.
            brisk.Set(kDelaySync, c.m_fSync);
            brisk->GetController(kDelayLeft)->SetValueFromString(c.m_aLeft, CCTRLController::kModeHost);
            brisk->GetController(kDelayRight)->SetValueFromString(c.m_aRight, CCTRLController::kModeHost);
            brisk->Reset();
            // Long enough for the latest echo, at frame 72000.
            std::vector<float> vIn(80000);
            vIn[0] = 1.0f;
            const std::vector<float> v = brisk.Play(vIn, { 512 }, uChannel);
            const auto it = std::max_element(v.begin(), v.end());
            CHECK(*it > 0.5f);
            CHECK(double(it - v.begin()) == doctest::Approx(uChannel ? c.m_uRight : c.m_uLeft).epsilon(0.01));
        }
}

// The rate is a menu, so the pad's depth moves it by whole entries. The two depths add up and are
// scaled by the pad's position: 0.3 at half way gives 0.15, and 0.3 - 0.1 = 0.2 still lands on the
// same entry as 0.15. Beyond the end of the menu the rate stays at the longest step, a whole bar.
TEST_CASE("The pad moves the step modulators' rates along their menu")
{
    const struct { char m_aWhat[32]; float m_fDepth1, m_fDepth2, m_fX, m_fOn; size_t m_uStep; } aCases[] = {
        { "as set", 0.0f, 0.0f, 1.0f, 1.0f, kSixteenth },
        { "3 entries on", 0.15f, 0.0f, 1.0f, 1.0f, kSixteenth / 2 },
        { "3 entries back", -0.15f, 0.0f, 1.0f, 1.0f, 2 * kSixteenth },
        { "both together", 0.3f, -0.1f, 1.0f, 1.0f, kSixteenth / 2 },
        { "half way", 0.3f, 0.0f, 0.5f, 1.0f, kSixteenth / 2 },
        { "the longest at most", -1.0f, 0.0f, 1.0f, 1.0f, 16 * kSixteenth },
        { "switched off", 0.3f, 0.0f, 1.0f, 0.0f, kSixteenth },
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_aWhat);
        TBrisk brisk;
        brisk.Set(kTarget, kGateMix);
        // Two steps, one open and one closed, make the length of a step audible.
        brisk.Set(kNumSteps, 2.0f);
        brisk.Set(kStepValue + 1, 0.0f);
        brisk.Set(kHold, 1.0f);
        brisk.Set(kLaneOn, 1.0f);
        for (const auto& [iTarget, iDepth, fDepth] :
             { std::tuple{ kXTarget1, kXDepth1, c.m_fDepth1 }, { kXTarget2, kXDepth2, c.m_fDepth2 } }) {
            brisk.Set(iTarget, kRate);
            brisk.Set(iDepth, fDepth);
        }
        brisk.Set(kXOn, c.m_fOn);
        brisk.Set(kX, c.m_fX);
        // In the slowest case a step has 16 sixteenths and the last check lies at 3.5 steps, which
        // is 56 of the 66 played.
        const std::vector<float> v = brisk.Play(std::vector<float>(66 * kSixteenth, 0.25f));
        // The middles of the third and fourth steps, open and closed. With a wrong step length
        // they would not both fit.
        CHECK(v[2 * c.m_uStep + c.m_uStep / 2] > 0.2f);
        CHECK(v[3 * c.m_uStep + c.m_uStep / 2] < 0.01f);
    }
}

TEST_CASE("Patterns are written, edited and browsed")
{
    TBrisk brisk;
    const auto choose = [&](int iMenu, float fValue) { brisk.Set(iMenu, fValue); };
    using V = std::vector<float>;
    choose(kPattern, 5.0f); // square
    CHECK(brisk.Values(0) == V{ 1, 1, 1, 1, 1, 1, 1, 1, 0, 0, 0, 0, 0, 0, 0, 0 });
    CHECK(brisk.Get(kHold) == 1.0f);
    // Can only be 2 if steps 6 and 8 are tied and step 7 is not: the square stays flat within its
    // halves but falls at once at the edge between them.
    CHECK(brisk.Get(kStepTie + 6) + brisk.Get(kStepTie + 8) - brisk.Get(kStepTie + 7) == 2.0f);

    // The third step has half its length, so doubling splits it into a sounding 0.6 and a silent
    // 0.0, while the full steps before it become two equal ones. Inverting takes each value from
    // 1, so 0.2 becomes 0.8.
    const struct { char m_aWhat[32]; float m_fEdit; V m_vValues; } aCases[] = {
        { "shift left", 3, { 0.4f, 0.6f, 0.2f } },
        { "shift right", 4, { 0.6f, 0.2f, 0.4f } },
        { "double", 5, { 0.2f, 0.2f, 0.4f, 0.4f, 0.6f, 0.0f } },
        { "reverse", 6, { 0.6f, 0.4f, 0.2f } },
        { "invert", 7, { 0.8f, 0.6f, 0.4f } },
        { "append", 8, { 0.2f, 0.4f, 0.6f, 0.2f, 0.4f, 0.6f } },
        { "append reversed", 9, { 0.2f, 0.4f, 0.6f, 0.6f, 0.4f, 0.2f } },
    };
    // Edits work on the lane that is shown, and the rest of the loop reads that lane. The pattern
    // and file menus of the lanes follow each other directly, hence the + 1, whereas steps are
    // found with Of().
    choose(kShownLane, 1.0f);
    for (auto const& c : aCases) {
        CAPTURE(c.m_aWhat);
        choose(kFile + 1, 1.0f); // the default
        brisk.Set(Of(1, kNumSteps), 3.0f);
        for (int i = 0; i < 3; ++i)
            brisk.Set(Of(1, kStepValue + i), 0.2f * float(i + 1));
        brisk.Set(Of(1, kStepLength + 2), 0.5f);
        choose(kEdit, c.m_fEdit);
        CHECK(brisk.Values(1) == c.m_vValues);
        // The menu is a command, not a state: it returns to 0 so that the same edit can be chosen
        // again.
        CHECK(brisk.Get(kEdit) == 0.0f);
        brisk->GetController(kPattern + 1)->SetValueFromString("Custom", CCTRLController::kModeHostText);
        CHECK(brisk.Values(1) == V{ 0.2f, 0.4f, 0.6f }); // as they were
        // Repeats the edit that "Custom" took back, so that after the last round the lane holds
        // the six steps of "append reversed" for the copy below.
        choose(kEdit, c.m_fEdit);
    }
    choose(kFile + 1, 3.0f); // copy
    choose(kFile + 2, 4.0f); // paste
    CHECK(brisk.Values(2) == aCases[6].m_vValues);
    // The pasted pattern has six steps, so the sixth is visible and the seventh is not.
    CHECK((brisk->CtrlGetFlags(Of(2, kStepValue + 5)) & CCTRLController::kFlagHidden) == 0);
    CHECK((brisk->CtrlGetFlags(Of(2, kStepValue + 6)) & CCTRLController::kFlagHidden) != 0);

    choose(kBrowse, 0.0f); // from "Custom" to the last
    CHECK(brisk.Text(kPattern + 1) != "Custom");
    choose(kBrowse, 1.0f);
    CHECK(brisk.Text(kPattern + 1) == "Custom");
}

// The three are shares of one step. Turning up the attack takes room from the release first and
// then from the hold: 0.7 with a hold of 0.3 leaves no release, and 0.9 cuts the hold to 0.1.
TEST_CASE("Attack, hold and release never exceed a step")
{
    TBrisk brisk;
    const auto is = [&](float fAttack, float fHold, float fRelease) {
        CHECK(brisk.Get(kAttack) == doctest::Approx(fAttack));
        CHECK(brisk.Get(kHold) == doctest::Approx(fHold));
        CHECK(brisk.Get(kRelease) == doctest::Approx(fRelease));
    };
    brisk.Set(kHold, 0.3f);
    brisk.Set(kRelease, 0.2f);
    brisk.Set(kAttack, 0.7f);
    is(0.7f, 0.3f, 0.0f);
    brisk.Set(kAttack, 0.9f);
    is(0.9f, 0.1f, 0.0f);
    // Attack and hold fill the step already, so the release gets nothing and does not push them
    // back.
    brisk.Set(kRelease, 0.5f);
    is(0.9f, 0.1f, 0.0f);
}

// Unlike a turn by the user, automation may leave a sum above the whole, here 0.9 + 0.5 + 0.25.
// Cutting the others down would lose their values for good once the attack comes back, and loading
// must not do it either.
TEST_CASE("A song that turns the attack up and back leaves hold and release as they are, and so do settings")
{
    TBrisk brisk;
    brisk.Set(kHold, 0.5f);
    brisk.Set(kRelease, 0.25f);
    const auto automate = [&](float f) {
        long lPosition;
        // Automation carries fader positions, not values, so the value is mapped first.
        brisk->GetController(kAttack)->MapValueToFaderPos(f, lPosition);
        brisk->CtrlSetFaderPosition(kAttack, lPosition, kSourceAutomation);
    };
    automate(0.9f);
    TBrisk other;
    REQUIRE(other.Load(brisk.Settings()) == 0);
    CHECK(other.Get(kAttack) == doctest::Approx(0.9f));
    automate(0.0f);
    for (TBrisk* p : { &brisk, &other }) {
        CHECK(p->Get(kHold) == doctest::Approx(0.5f));
        CHECK(p->Get(kRelease) == doctest::Approx(0.25f));
    }
}

TEST_CASE("A host that recalls one parameter after the other brings every target back")
{
    TBrisk brisk;
    brisk.Set(kReverbOn, 1.0f);
    for (int i : { int(kTarget), int(kXTarget1) })
        brisk.Set(i, float(kReverbMix));
    // Switched off after the targets were chosen: the other instance gets only the target, never a
    // switched-on reverb, and must still accept it.
    brisk.Set(kReverbOn, 0.0f);
    TBrisk other;
    for (int i : { int(kTarget), int(kXTarget1) }) {
        other->CtrlSetFaderPosition(i, brisk->GetController(i)->GetPosition(), kSourceAutomation);
        CHECK(other.Get(i) == float(kReverbMix));
    }
}

TEST_CASE("User patterns are kept for all, and settings find them again")
{
    const CTestHome home("Plug-In Settings");
    TBrisk brisk;
    // Saving takes two steps: the menu entry asks for it, and the notification brings the name.
    const auto save = [&](int iLane, char const* pName) {
        brisk.Set(kFile + iLane, 0.0f);
        brisk->Notify(CBriskFXShell::kSavePattern, KolxAdopt(KolxStringCreate(pName)).Get());
    };
    brisk.Set(kStepValue, 0.25f);
    save(0, "Mine");
    CHECK(brisk.Text(kPattern) == "Mine");
    // Taken while "Mine" is the only user pattern. Once "First" is sorted in before it, its place
    // in the menu changes, so the setting must find it by more than its position.
    const std::vector<unsigned char> vSetting = brisk.Settings();

    brisk.Set(Of(1, kStepValue), 0.5f);
    save(1, "First"); // comes before the other one
    CHECK(brisk.Text(kPattern) == "Mine");
    CHECK(brisk.Text(kPattern + 1) == "First");

    TBrisk other;
    CHECK(other.Load(vSetting) == 0);
    CHECK(other.Text(kPattern) == "Mine");
    // The setting is older than the pattern saved on lane 1, so that lane has none.
    CHECK(other.Text(kPattern + 1) == "Custom");
    CHECK(other.Get(kStepValue) == 0.25f);

    brisk.Set(kFile, 6.0f); // deletes it
    CHECK(brisk.Text(kPattern) == "Custom");
    CHECK(brisk.Text(kPattern + 1) == "First");
    // Deleting a pattern removes the name from the menu but leaves the steps in the lane.
    CHECK(brisk.Get(kStepValue) == 0.25f);
    brisk.Set(kFile, 6.0f); // nothing to delete
    // A setting whose pattern has been deleted since must still load.
    CHECK(TBrisk().Load(vSetting) == 0);
}

TEST_CASE("Settings keep the order, and the host hears of them once")
{
    TBrisk brisk;
    brisk.SetOrder({ "reverb", "delay", "modfx", "tube", "exciter", "filter", "pan", "gate" });
    const std::string sOrder = brisk.Order();
    CHECK(sOrder == "reverb delay modfx tube exciter filter pan gate ");
    // Has "reverb" twice and no "delay". Such an order is refused as a whole, and the one before
    // stays.
    brisk.SetOrder({ "reverb", "reverb", "modfx", "tube", "exciter", "filter", "pan", "gate" });
    CHECK(brisk.Order() == sOrder);
    brisk.Set(kPattern, 1.0f); // a sine
    brisk.Set(kStepValue, 0.9f);

    TBrisk other;
    // The fixture turns recording off, so it has to be on before the load that is to be watched.
    other.m_Host.m_bRecord = true;
    CHECK(other.Load(brisk.Settings()) == 0);
    CHECK(other.m_Host.TakeReports() == "-1:11 ");
    CHECK(other.Order() == sOrder);
    CHECK(other.Text(kPattern) == "Sine");
    // The sine would begin with 0.5. Loading the pattern's number must not write its shape over
    // the stored steps.
    CHECK(other.Get(kStepValue) == 0.9f); // as it was, not as the shape would have it

    std::vector<unsigned char> vBad = brisk.Settings();
    vBad[4] = 6; // a later version
    CHECK(other.Load(vBad) != 0);
    // A setting that is refused leaves everything as it was.
    CHECK(other.Text(kPattern) == "Sine");
}

TEST_CASE("Whatever was played before, a loaded preset tells how long it sounds")
{
    TBrisk echoes, brisk;
    echoes.Set(kDelayOn, 1.0f);
    brisk.m_Host.m_bRecord = true;
    CHECK(brisk.Load(echoes.Settings()) == 0);
    // One report more than in the test before, where no delay was on. The loading instance has
    // played nothing, so the report must come from the load itself.
    CHECK(brisk.m_Host.TakeReports() == "-1:5 -1:11 ");
}

TEST_CASE("Undo after a choice of pattern brings back the steps and the choice")
{
    // Takes a snapshot of the settings whenever the plug-in announces an undo step. The snapshot
    // is the state that undo returns to, so the announcement has to come before the new pattern is
    // written.
    struct TUndoHost : CTestHost
    {
        long NotifyAutomation(long, TAutoCallbackHint eHint, long, EventSource) override
        {
            if (eHint == kHintUndoStep)
                m_vStep = m_pBrisk->Settings();
            return 0;
        }
        TBrisk* m_pBrisk = nullptr;
        std::vector<unsigned char> m_vStep;
    } host;
    // Declared after the host and so destroyed before it, which keeps the host pointer valid as
    // long as the plug-in lives.
    TBrisk brisk;
    // Has to come before SetHost(), because a notification uses this pointer without checking it.
    host.m_pBrisk = &brisk;
    brisk->SetHost(&host);
    brisk.Set(kStepValue, 0.25f);
    // The first round goes from "Custom" to the sine and ends there, which is where the second one
    // starts.
    for (char const* pBefore : { "Custom", "Sine" }) {
        CAPTURE(pBefore);
        const float fStep = brisk.Get(kStepValue);
        CHECK(brisk.Text(kPattern) == pBefore);
        brisk.Set(kPattern, pBefore[0] == 'C' ? 1.0f : 2.0f);
        CHECK(brisk.Load(host.m_vStep) == 0);
        CHECK(brisk.Text(kPattern) == pBefore);
        CHECK(brisk.Get(kStepValue) == fStep);
        brisk.Set(kPattern, 1.0f); // again
        CHECK(brisk.Text(kPattern) == "Sine");
        CHECK(brisk.Get(kStepValue) == 0.5f);
    }
}

// Both play the same noise and then silence, so the second part is nothing but echoes. An instance
// that cleared its delay on loading would fall silent there. The comparison needs Noise() to
// return the same samples on both calls.
TEST_CASE("Echoes go on while a setting with the same types is loaded and modules before them change places")
{
    TBrisk brisk, undisturbed;
    std::vector<std::vector<float>> vOut;
    for (TBrisk* p : { &brisk, &undisturbed }) {
        p->Set(kFilterOn, 1.0f);
        p->Set(kFilterType, 7.0f);
        p->Set(kDelayOn, 1.0f);
        p->Set(kDelayFeedback, 0.8f);
        (*p)->Reset();
        p->Play(Noise(9600, 0.3f));
        if (p == &brisk) {
            CHECK(brisk.Load(brisk.Settings()) == 0);
            brisk.SetOrder({ "gate", "pan", "tube", "exciter", "filter", "modfx", "delay", "reverb" });
        }
        vOut.push_back(p->Play(std::vector<float>(48000)));
    }
    // Shows that echoes are still there after half a second, so that the comparison is not one of
    // silence.
    CHECK(Peak(vOut[1], 24000) > 0.01f);
    CHECK(Difference(vOut[0], vOut[1]) < 0.05f * Peak(vOut[1])); // the filter rings a little
}

TEST_CASE("Settings of version 4 find their parameters")
{
    TBrisk brisk;
    // Builds an old setting by hand: the header of a current one with another version, count and
    // size, followed by plain floats. The places filled are old parameter numbers, so 0.25 at 13
    // must arrive as the cutoff.
    std::vector<float> vOld(28855);
    const std::pair<int, float> aOld[] = {
        { 12, 25.0f }, { 13, 0.25f }, { 54, 76.0f }, { 71, 5.0f }, { 76, 13.0f }, { 86, 0.5f }, { 3682, 0.75f },
        { 7268, 62.0f }, { 28843, 28847.0f },
    };
    for (const auto& [i, f] : aOld)
        vOld[size_t(i)] = f;
    std::vector<unsigned char> vSetting = brisk.Settings();
    tSetHeader header = ReadSetHeader(vSetting.data());
    header.version = 4;
    header.count = uint32_t(vOld.size());
    header.size = uint32_t(sizeof header + 4 * vOld.size());
    // Resized before copying, so that both copies stay within the buffer.
    vSetting.resize(header.size);
    std::memcpy(vSetting.data(), &header, sizeof header);
    std::memcpy(vSetting.data() + sizeof header, vOld.data(), 4 * vOld.size());
    float fCutoff = 0.0f; // asked for without a load
    CHECK(brisk->GetValueFromSetting(vSetting.data(), long(vSetting.size()), kFilterCutoff, fCutoff));
    // Version 4 knows no order. The order is changed after this, so the check behind the load
    // shows that the load brings back the default instead of leaving the current one.
    const std::string sOrder = brisk.Order(); // the only one that there was
    brisk.SetOrder({ "reverb", "delay", "modfx", "tube", "exciter", "filter", "pan", "gate" });
    CHECK(fCutoff == 0.25f);
    auto& shell = static_cast<CBriskFXShell&>(*brisk); // or brought up to date without one
    CHECK(shell.IsLegacySettingType(header));
    // The caller owns the returned array, so it is kept in a unique_ptr for arrays.
    const std::unique_ptr<unsigned char[]> pNew(
        shell.CreateVersion7SettingFromLegacySetting(vSetting.data(), long(vSetting.size())));
    REQUIRE(pNew);
    const tSetHeader now = ReadSetHeader(pNew.get());
    CHECK(now.version == 5);
    CHECK(now.size == 116100);
    // A setting that is up to date already gives null instead of a copy.
    CHECK(!shell.CreateVersion7SettingFromLegacySetting(pNew.get(), long(now.size)));
    TBrisk other;
    CHECK(other.Load({ pNew.get(), pNew.get() + now.size }) == 0);
    CHECK(other.Get(kFilterCutoff) == 0.25f);
    CHECK(other.Get(kFilterType) == 19.0f);
    REQUIRE(brisk.Load(vSetting) == 0);
    CHECK(brisk.Order() == sOrder);
    // Values that are parameter numbers are translated too: the 13 stored as the target was the
    // old number of the cutoff and becomes kFilterCutoff.
    const std::pair<int, float> aNew[] = {
        { kFilterType, 19.0f }, // and the types had other numbers
        { kFilterCutoff, 0.25f }, { kXTarget1, kNone }, { kNumSteps, 5.0f }, { kTarget, kFilterCutoff },
        { kStepValue, 0.5f }, { Of(1, kStepValue), 0.75f }, { kXTarget2, kNone },
    };
    for (const auto& [i, f] : aNew) {
        CAPTURE(i);
        CHECK(brisk.Get(i) == f);
    }
}

TEST_CASE("Presets of the predecessor become ours, damaged ones nothing")
{
    TBrisk brisk;
    // The old format is a flat list of floats. Patterns begin at 52 and lie 33 values apart, so 52
    // + 2 * 33 + 4 is the fifth step of the third pattern, which must arrive in the first lane.
    std::vector<float> vOld(340);
    vOld[7] = 1.0f;             // filter on
    vOld[9] = 0.06f;            // peaking
    vOld[11] = 0.5f;            // resonance
    vOld[12] = vOld[13] = 1.0f; // the first step modulator plays its third pattern
    vOld[315 + 2] = 1.0f;
    vOld[52 + 2 * 33 + 4] = 0.75f;
    vOld[1] = 1.0f; // the third one a falling ramp, upside down
    vOld[3] = 0.10f;
    vOld[4] = 0.5f;
    // The length is given because the bytes begin with zeros, at which a plain C string would end.
    std::string s(reinterpret_cast<char const*>("\0\0\x80\x3F"), 4);
    s += std::string("Old") + '\0';
    const auto uCount = uint32_t(vOld.size());
    s.append(reinterpret_cast<char const*>(&uCount), 4);
    s.append(reinterpret_cast<char const*>(vOld.data()), 4 * vOld.size());
    const auto load = [&](std::string const& sPreset) {
        return brisk->SetSettings(sPreset.data(), long(sPreset.size()), 0, nullptr);
    };
    const std::string sOrder = brisk.Order();
    brisk.SetOrder({ "reverb", "delay", "modfx", "tube", "exciter", "filter", "pan", "gate" });
    REQUIRE(load(s) == 0);
    CHECK(brisk.Order() == sOrder);
    const std::pair<int, float> aNew[] = {
        { kFilterOn, 1.0f }, { kFilterType, 37.0f }, { kFilterResonance, 0.75f }, { kLaneOn, 1.0f },
        { kNumSteps, 16.0f }, { kStepValue + 4, 0.75f }, { kStepValue + 5, 0.0f }, { Of(2, kTarget), kPan },
        { kPattern + 2, 4.0f }, { Of(2, kDepth), -0.5f }, { Of(1, kLaneOn), 0.0f }, { kDelayMode, 3.0f },
    };
    for (const auto& [i, f] : aNew) {
        CAPTURE(i);
        CHECK(brisk.Get(i) == doctest::Approx(f));
    }
    // The 12 bytes before the values are the first four, the name with its zero, and the count.
    // Cut at 200 the data ends among the values, cut at 6 within the name.
    CHECK(load(s.substr(0, 200)) == kErrSetting);
    CHECK(load(s.substr(0, 6)) == kErrSetting);
    // Before the set-up a song is saved with what it will play
    const std::vector<char> vSong = SettingOf(*TBrisk());
    // Not set up, so it can only keep what it is given. Of the three settings the second must come
    // back byte for byte: it replaces the first, and the damaged third does not replace it.
    CBriskFXShell early;
    for (std::string const& sSetting : { std::string(vSong.begin(), vSong.end()), s, s.substr(0, 200) })
        early.SetSettings(sSetting.data(), long(sSetting.size()), 0, nullptr);
    CHECK(SettingOf(early) == std::vector<char>(s.begin(), s.end()));
    s[3] = 0x40; // version 2
    CHECK(load(s) == kErrSetting);

    // Their automation comes with a preset that tells whose it is
    const std::string sOwner = "<?xml version=\"1.0\"?><plist version=\"1.0\"><dict><key>manufacturer</key><integer>" +
                               std::to_string('K' << 24 | 'e' << 16 | 's' << 8 | 'A') +
                               "</integer><key>subtype</key><integer>" +
                               std::to_string('K' << 24 | 'e' << 16 | 'S' << 8 | '1') + "</integer></dict></plist>";
    std::vector<TConvertAutoParam> vParams;
    CHECK(brisk->CheckCompatibility(sOwner.data(), long(sOwner.size()), &vParams));
    CHECK(vParams.size() == 51);
    // Of the 51 parameters the last has index 50, so the event with 51 belongs to none and is
    // dropped. The other keeps its position and only changes its index.
    std::vector<TConvertAutoEvent> vEvents = { { .index = 10, .position = 7 }, { .index = 51 } }, vConverted;
    CBriskFXShell fresh; // hosts may ask before the set-up
    CHECK(fresh.ConvertLegacyAutomation(vEvents, vConverted, sOwner.data(), long(sOwner.size())));
    REQUIRE(vConverted.size() == 1);
    CHECK(vConverted[0].index == kFilterCutoff);
    CHECK(vConverted[0].position == 7);
}

// Nothing is played, so the value has to reach the editors without any processing.
TEST_CASE("Editors see an envelope that is turned while nothing plays, for as long as that lasts")
{
    TBrisk brisk;
    brisk.Set(Of(0, kAttack), 0.5f);
    UISyncManager& values = *UISyncManager::SharedInstance(0);
    int iFound = 0;
    // Names count lanes from 1, so this is the attack of lane 0.
    for (UISyncManager::DefinedValue const& value : values.List())
        if (value.m_sName == "BriskFXAttack1") {
            // The pause is in the loop's step, so the second reading comes 600 milliseconds after
            // the first and shows that the value does not fade.
            for (int i = 0; i < 2; ++i, std::this_thread::sleep_for(std::chrono::milliseconds(600)))
                CHECK(values.GetValueForNextUIScreenUpdate(value.m_ID) == doctest::Approx(0.5));
            ++iFound;
        }
    // Without a matching entry the loop above would check nothing and the test would pass.
    CHECK(iFound > 0);
}
