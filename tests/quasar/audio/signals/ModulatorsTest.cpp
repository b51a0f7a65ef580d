/*
 * Runs the modulators of a voice block by block and compares their points with levels worked out
 * for known times. Points joins the blocks into one curve and checks that neighbouring blocks
 * meet, which suits the sources that must not jump; Steps::Play joins them without that check,
 * since sequencer steps may jump. In both, an index is a time in milliseconds since the first
 * block of that call. The modulators keep their state between calls, so a test either triggers
 * again or goes on from where the last call stopped.
 */
#include "platform/Random.h"
#include "quasar/audio/engine/VoiceShared.h"
#include "quasar/audio/signals/Ahdsr.h"
#include "quasar/audio/signals/EnvelopeFollowerBlock.h"
#include "quasar/audio/signals/Envelope.h"
#include "quasar/audio/signals/Mseg.h"
#include "quasar/audio/signals/QuasarLfo.h"
#include "quasar/audio/signals/StepSequencer.h"
#include "quasar/audio/sources/SynthWaveform.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <cmath>
#include <functional>

using namespace QuasarAudioLib2;
using doctest::Approx;

static constexpr float kRate = 16000; // a point is a millisecond, a block four

// The points of the next blocks, each block's last one being the next one's first
static std::vector<float> Points(int iBlocks, const std::function<void(float*)>& advance)
{
    std::vector<float> vPoints;
    float aPoints[5];
    for (int i = 0; i < iBlocks; ++i) {
        advance(aPoints);
        // Only the first block adds its point 0, so the result holds four points a block and one
        // more, and index n is n milliseconds.
        if (vPoints.empty())
            vPoints.push_back(aPoints[0]);
        else
            CHECK(aPoints[0] == Approx(vPoints.back()).epsilon(1e-3)); // no jump between blocks
        vPoints.insert(vPoints.end(), aPoints + 1, aPoints + 5);
    }
    return vPoints;
}

TEST_CASE("Quasar LFO: delay, fade-in and a sine at its rate")
{
    SynthWaveform sine;
    float aCycle[2048];
    for (int i = 0; i < 2048; ++i)
        aCycle[i] = float(std::sin(i * 2 * M_PI / 2048));
    sine.generate(aCycle);
    VXRandomnessSource random("test", 1, true);

    QuasarLfo lfo;
    lfo.trigger(0.25f, 0.1f, kLfoTable, random);
    const auto vPoints = Points(250, [&](float* p) {
        lfo.advance(kRate, kLfoTable, true, 0.2f, 2, &sine, p, random); // full from 0.3 seconds on
    });
    for (int n = 0; n <= 95; ++n)
        CHECK(vPoints[n] == 0);
    // The swing grows from 0 at 100 ms to 0.5 at 300 ms, and 2 Hz add 0.002 of a cycle with each
    // point. At n = 200 the swing is 0.25 and the phase 0.25 + 0.208 = 0.458, which gives about
    // 0.065.
    for (int n = 100; n < 1000; ++n) {
        const double dSwing = std::min(0.5 * (n - 100) / 200.0, 0.5);
        const double dPhase = 0.25 + 0.002 * (n - 96); // the wave stands still until the block in which the delay ends
        CHECK(vPoints[n] == Approx(dSwing * std::sin(2 * M_PI * dPhase)).epsilon(0.02).scale(1));
    }

    // Delay and fade-in together end after 5.2 ms, between points 5 and 6, so the fade begins and
    // ends inside a single step. A fade that isn't clamped would leave the range from 0 to 1
    // there.
    lfo.trigger(0, 0.0051f, kLfoTable, random); // a short fade-in never swings beyond its end, or below its start
    for (const float f : Points(4, [&](float* p) { lfo.advance(kRate, kLfoTable, false, 1e-4f, 2, &sine, p, random); }))
        CHECK(std::abs(f - 0.5f) <= 0.5f);
    // Without a wave, the LFO rests in the middle of its range.
    lfo.trigger(0, 0, kLfoTable, random);
    CHECK(Points(1, [&](float* p) { lfo.advance(kRate, kLfoTable, false, 0, 2, nullptr, p, random); })[4] == 0.5f);
}

TEST_CASE("Quasar LFO: random shapes glide without jumps, or hold until the cycle ends")
{
    VXRandomnessSource random("test", 1, true);
    QuasarLfo lfo;
    for (const LfoShapeMode eMode : { kLfoRandomGlide, kLfoRandomGlideRestart }) {
        lfo.trigger(0, 0, eMode, random);
        float aPoints[5], fLast = 0, fLow = 1, fHigh = 0;
        for (int i = 0; i < 1000; ++i) {
            lfo.advance(kRate, eMode, false, 0, 10, nullptr, aPoints, random);
            for (int k = 0; k < 5; ++k) {
                // The very first point has nothing to be compared with. Later on fLast also
                // carries over from block to block, so a jump at a block's edge is noticed too.
                if (i || k)
                    CHECK(std::abs(aPoints[k] - fLast) <= 0.0101f); // a whole way in a cycle of 100 points
                fLast = aPoints[k];
                fLow = std::min(fLow, fLast);
                fHigh = std::max(fHigh, fLast);
            }
        }
        CHECK((fLow >= 0 && fLow < 0.1f && fHigh > 0.9f && fHigh <= 1));
    }
    lfo.trigger(0, 0, kLfoRandomGlide, random); // another shape is chosen while it runs
    // 24 blocks are 97 points, less than the 100 of a cycle at 10 Hz, so a held value must be the
    // same in all of them, even though the LFO was triggered with the gliding shape.
    const auto vPoints =
        Points(24, [&](float* p) { lfo.advance(kRate, kLfoRandomHold, false, 0, 10, nullptr, p, random); });
    CHECK(std::count(vPoints.begin(), vPoints.end(), vPoints[0]) == 97);
}

TEST_CASE("Quasar LFO: where a cycle is in the song")
{
    CHECK(QuasarLfo::computePhaseFromPpq(2.25, 1) == 0.25f);
    CHECK(QuasarLfo::computePhaseFromPpq(2.75, 1) == 0.75f);
    // The second argument is the length of a cycle in beats: -0.25 / 2 is -0.125, which wraps
    // upwards to 0.875, so that places before the song's start have a phase from 0 to 1 as well.
    CHECK(QuasarLfo::computePhaseFromPpq(-0.25, 2) == 0.875f);
}

TEST_CASE("Quasar AHDSR: reaches each stage on time and releases from where it is")
{
    // Up to 1 within 100 ms, held until 150, then down to 0.4 at 250. Point 200 is halfway down,
    // at 0.7, and point 300 already rests.
    const Ahdsr::Settings settings = { 0.1f, 0.05f, 0.1f, 0.4f, 0.2f, kShapeLinear, kShapeLinear, kShapeLinear };
    Ahdsr envelope;
    envelope.trigger(true);
    auto advance = [&](float* p) { envelope.advance(kRate, 120, false, settings, p); };
    const auto vHeld = Points(75, advance);
    const struct
    {
        int m_iPoint;
        float m_fLevel;
    } aHeld[] = { { 0, 0 }, { 50, 0.5f }, { 120, 1 }, { 200, 0.7f }, { 300, 0.4f } };
    for (const auto& c : aHeld)
        CHECK(vHeld[c.m_iPoint] == Approx(c.m_fLevel).epsilon(0.03).scale(1));
    // The release begins at the 0.4 reached so far and takes 0.2 seconds, so it passes 0.2 after
    // about 100 points and has ended at 220.
    envelope.release(0.002f);
    const auto vReleased = Points(60, advance);
    CHECK(vReleased[0] == Approx(0.4));
    CHECK(vReleased[100] == Approx(0.2).epsilon(0.03));
    CHECK(vReleased[220] == 0);

    envelope.trigger(true); // also after ten hours, here in large steps
    float aPoints[kQuasarBlockPoints];
    // A block has 64 frames, which last 64 ms at 1000 Hz; 562500 of them make 36000 seconds. Time
    // summed up with too little precision would show afterwards in a release that doesn't end.
    for (int i = 0; i < 562500; ++i)
        envelope.advance(1000.0f, 120, false, settings, aPoints);
    envelope.release(0.0f);
    CHECK(Points(200, advance)[790] == 0);

    // These shapes are powers rather than true roots: 0.875 is 1 - 0.5^3, 0.75 is 1 - 0.5^2 and
    // 0.125 is 0.5^3.
    CHECK(Ahdsr::getYFromXAndShape(0.5f, kShapeFourthRoot) == 0.875f);
    CHECK(Ahdsr::getYFromXAndShape(0.5f, kShapeSquareRoot) == 0.75f);
    CHECK(Ahdsr::getYFromXAndShape(0.5f, kShapeCube) == 0.125f);
}

TEST_CASE("Quasar MSEG: loops, and leaves its sustain without a jump")
{
    Envelope curve(2); // up to 1 within 0.1 s, down to 0.5, then to 0
    for (const auto& point : { std::pair{ 0.0f, 0.0f }, { 0.1f, 1.0f }, { 0.2f, 0.5f }, { 0.4f, 0.0f } })
        curve.insert(point.first, { point.second, 0.5f });
    Mseg mseg;
    // The returned function outlives this call, so it copies the loop's arguments; the MSEG and
    // the curve are taken by reference, and later changes to the curve count at once.
    const auto play = [&](int iLoop, int iStart, int iEnd) {
        return [&, iLoop, iStart, iEnd](float* p) { mseg.advance(kRate, 60, curve, false, iLoop, iStart, iEnd, p); };
    };
    const auto vOnce = Points(110, play(kLoopNone, 0, 0));
    CHECK(vOnce[50] == Approx(0.5));
    CHECK(vOnce[300] == Approx(0.25));
    CHECK(vOnce[440] == 0);

    mseg.trigger();
    // The loop runs between the points at 0.1 and 0.2 s, whose levels are 1 and 0.5. Once it has
    // got there, it can't come below 0.5.
    const auto vTurning = Points(110, play(kLoopForwardBack, 1, 2));
    for (int n = 100; n < 440; ++n)
        CHECK(vTurning[n] > 0.45f);

    // From 0.1 to 0.2 s and back, as often as one likes
    mseg.trigger();
    const auto vLong = Points(15000, play(kLoopForwardBack, 1, 2));
    // A round takes 200 ms, so even hundreds are at the loop's end with 0.5 and odd ones at its
    // start with 1. 59750 is halfway between the two. An error that grows with each round would
    // show here, after almost 300 of them.
    for (const int n : { 100, 200, 59900, 59800, 59750 })
        CHECK(vLong[size_t(n)] == Approx(n % 200 == 0 ? 0.5 : n % 100 == 0 ? 1.0 : 0.75).epsilon(0.01));

    // The end of the loop comes to where it has already been: back from there
    mseg.trigger();
    Points(45, play(kLoopForwardBack, 1, 2)); // at 0.18 s
    // 80 ms back from 0.18 s is 0.1 s, the peak of the curve.
    CHECK(Points(20, play(kLoopForwardBack, 0, 1)).back() == Approx(1.0).epsilon(0.05));

    // One point as loop: waits there, then goes on
    mseg.trigger();
    CHECK(Points(100, play(kLoopSustain, 2, 2)).back() == Approx(0.5));
    // The wait ended at 0.2 s with 0.5. 100 ms after the release the curve is at 0.3 s, halfway
    // down to 0.
    mseg.release(kRate, curve, kLoopSustain, 2);
    CHECK(Points(25, play(kLoopSustain, 2, 2)).back() == Approx(0.25));

    // Released early: from the level that it had to the curve behind the release point
    mseg.trigger();
    const float fLevel = Points(25, play(kLoopSustain, 2, 2)).back();
    mseg.release(kRate, curve, kLoopSustain, 2);
    const auto vReleased = Points(30, play(kLoopSustain, 2, 2));
    // After 100 ms the level is about 1, but the curve behind the release point starts at 0.5. The
    // first released point has to match the former.
    CHECK(vReleased[0] == Approx(fLevel).epsilon(0.02));
    CHECK(vReleased[100] < 0.5f);

    // A release point near 0 would ask for any gain; places of points that aren't there are the last one's
    curve.setValue(2, 1e-6f, 0);
    curve.setValue(3, 1.0f, 0);
    mseg.trigger();
    // 80 ms in, the level is about 0.8. To meet it from a release point of 1e-6 would take a gain
    // of 800000, and the next point, at 1, would then be far out of range.
    Points(20, play(kLoopSustain, 2, 99));
    mseg.release(kRate, curve, kLoopSustain, 2);
    float aPoints[5];
    for (int i = 0; i < 40; ++i) {
        play(kLoopSustain, 2, 99)(aPoints);
        CHECK((aPoints[4] >= 0 && aPoints[4] <= 1));
    }
    // Nothing is compared here: loop points beyond both ends just have to be survived.
    play(kLoopSustain, 99, -1)(aPoints);
}

namespace {
// Four steps of 100 ms at 150 beats a minute
struct Steps
{
    float m_aValues[4] = { 1, 0.5f, 0.25f, 0.75f };
    const float m_aSecond[4] = { 0.1f, 0.2f, 0.3f, 0.4f };
    const float* m_apLanes[2] = { m_aValues, m_aSecond };
    // What each lane gives until the pattern has begun.
    const float m_aBefore[2] = { 0, 0.9f };
    bool m_aTies[4] = {};
    float m_aLengths[4] = { 1, 1, 1, 1 };
    // 0.5 is on time. Each 0.1 more or less moves the step's start by a tenth of a step, so 0.8
    // comes 30 ms late and 0.2 comes 30 ms early.
    float m_aSwings[4] = { 0.5f, 0.5f, 0.5f, 0.5f };
    // The pattern points into this very object. Changes to the arrays therefore take effect at
    // once, but a copy of Steps would still read the arrays of the original.
    StepSequencer::Pattern m_Pattern = { .m_fStepBeats = 0.25f, .m_iSteps = 4, .m_iLanes = 2, .m_ppValues = m_apLanes,
                                         .m_pBefore = m_aBefore, .m_pTies = m_aTies, .m_pLengths = m_aLengths,
                                         .m_pSwings = m_aSwings, .m_fSwing = 0, .m_fAttack = 0, .m_fHold = 0.5f,
                                         .m_fRelease = 0 };

    // Both lanes at each millisecond
    std::vector<float> Play(StepSequencer& sequencer, ArpTriggerMode eTrigger, int iMs, double dSong = 0)
    {
        std::vector<float> vPulses;
        m_vSecond.clear();
        // A block is 4 ms, or 0.01 beats at 150 beats a minute, by which the song's place moves
        // on. The fifth point is left out because the next block begins with it.
        for (int i = 0; i < iMs / 4; ++i) {
            float aPoints[2][5];
            float* apPoints[] = { aPoints[0], aPoints[1] };
            m_iStep = sequencer.advance(kRate, 150, true, dSong + 0.01 * i, eTrigger, m_Pattern, apPoints);
            vPulses.insert(vPulses.end(), aPoints[0], aPoints[0] + 4);
            m_vSecond.insert(m_vSecond.end(), aPoints[1], aPoints[1] + 4);
        }
        return vPulses;
    }
    std::vector<float> m_vSecond;
    int m_iStep = -1;
};
}

TEST_CASE("Quasar sequencer: steps, ties, lengths, swing and early steps")
{
    // A step sounds for m_fHold of its duration, times its own length: 0.5 of 100 ms ends at 50,
    // and with a length of 0.5 after 25. A tie uses the rest of the step to glide to the next
    // level, from 1 at 50 ms over 0.75 at 75 to 0.5 at 100. General swing of 0.5 delays the second
    // step to 150 ms, which also lengthens the first one's pulse to 75.
    const struct
    {
        char m_aWhat[40];
        std::function<void(Steps&)> m_Change;
        int m_aMs[4];
        float m_aLevels[4];
    } aCases[] = {
        { "half of each step", [](Steps&) {}, { 40, 60, 140, 340 }, { 1, 0, 0.5f, 0.75f } },
        { "a longer step", [](Steps& s) { s.m_Pattern.m_fHold = 1; }, { 40, 90, 190, 201 }, { 1, 1, 0.5f, 0.25f } },
        { "a short step", [](Steps& s) { s.m_aLengths[1] = 0.5f; }, { 40, 120, 130, 240 }, { 1, 0.5f, 0, 0.25f } },
        { "a tie", [](Steps& s) { s.m_aTies[0] = true; }, { 40, 75, 99, 140 }, { 1, 0.75f, 0.51f, 0.5f } },
        { "a tied rest",
          [](Steps& s) {
              // A rest doesn't glide to its successor, even when tied: at 190 it is still 0.
              s.m_aValues[1] = 0;
              s.m_aTies[1] = true;
          },
          { 40, 140, 190, 205 },
          { 1, 0, 0, 0.25f } },
        { "a tie into a late step",
          [](Steps& s) {
              // The second step now starts at 130 ms, so the first lasts 130: it holds until 65
              // and glides from there. At 115 it has covered 50 of 65 ms, which gives 1 - 0.5 * 50
              // / 65 = 0.615.
              s.m_aTies[0] = true;
              s.m_aSwings[1] = 0.8f;
          },
          { 60, 98, 115, 135 },
          { 1, 0.75f, 0.615f, 0.5f } },
        { "swing", [](Steps& s) { s.m_Pattern.m_fSwing = 0.5f; }, { 70, 110, 145, 155 }, { 1, 0, 0, 0.5f } },
        { "an early step", [](Steps& s) { s.m_aSwings[1] = 0.2f; }, { 30, 65, 75, 205 }, { 1, 0, 0.5f, 0.25f } },
        { "a late step", [](Steps& s) { s.m_aSwings[1] = 0.8f; }, { 60, 75, 125, 135 }, { 1, 0, 0, 0.5f } },
        { "a late step that follows itself",
          [](Steps& s) {
              // The only step starts at 30, 130, 230 ms and so on, and must not sound before its
              // first start.
              s.m_Pattern.m_iSteps = 1;
              s.m_aSwings[0] = 0.8f;
          },
          { 25, 31, 75, 131 },
          { 0, 1, 1, 1 } },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        Steps steps;
        c.m_Change(steps);
        StepSequencer sequencer;
        const auto vPulses = steps.Play(sequencer, kTriggerOn, 800);
        for (int i = 0; i < 4; ++i) {
            CAPTURE(c.m_aMs[i]);
            CHECK(vPulses[c.m_aMs[i]] == Approx(c.m_aLevels[i]).epsilon(0.02));
            CHECK(vPulses[c.m_aMs[i] + 400] == Approx(c.m_aLevels[i]).epsilon(0.02)); // and again
        }
    }
}

TEST_CASE("Quasar sequencer: when a pattern begins")
{
    Steps steps;
    StepSequencer sequencer;
    sequencer.trigger(40);
    // Point 2 is frame 32 and point 3 frame 48, so the start at frame 40 falls between them. Until
    // then both lanes give their values from m_aBefore.
    const auto vLate = steps.Play(sequencer, kTriggerOn, 8); // 40 frames are two and a half points
    CHECK(vLate[2] == 0);
    CHECK(steps.m_vSecond[2] == 0.9f);
    CHECK(vLate[3] == 1);

    sequencer.trigger(0, true); // beat 3.1: the next quarter is 0.9 beats away, 360 ms
    const auto vNext = steps.Play(sequencer, kTrigger4th, 400, 3.1);
    CHECK(vNext[355] == 0);
    CHECK(vNext[365] == 1);
    sequencer.trigger(0, true); // in the count-in
    // The next quarter after -0.9 is beat 0, again 360 ms away.
    const auto vCountIn = steps.Play(sequencer, kTrigger4th, 400, -0.9);
    CHECK(vCountIn[355] == 0);
    CHECK(vCountIn[365] == 1);

    steps.m_aSwings[0] = 0.8f; // nothing plays before a late first step, later on the last one goes on until then
    steps.m_aTies[3] = true;
    steps.m_Pattern.m_fStepBeats = 1; // 400 ms. By rounding, the second round begins a little before 1600
    sequencer.trigger();
    // The first step is 0.3 of 400 ms late, so it begins at 120 and in the second round at 1720.
    // The tied last step of 0.75 fills the time from 1200 until then, already gliding up to 1
    // during the range checked below.
    const auto vFirstLate = steps.Play(sequencer, kTriggerOn, 2000);
    CHECK(vFirstLate[115] == 0);
    CHECK(vFirstLate[125] == 1);
    CHECK(*std::min_element(vFirstLate.begin() + 1590, vFirstLate.begin() + 1710) > 0.75f);

    steps.m_Pattern.m_fStepBeats = 0.25f;
    // Without a trigger the song's place decides: 0.3 beats / 0.25 is 1.2, so step 1 is on, 20 ms
    // into its pulse of 50.
    CHECK(steps.Play(sequencer, kTriggerOff, 4, 0.3)[0] == 0.5f); // the second step of the song's pattern
    CHECK(steps.m_iStep == 1);

    steps.m_Pattern.m_fStepBeats = 0; // without a length it stands still
    CHECK(std::isfinite(steps.Play(sequencer, kTriggerOff, 40)[39]));
    steps.m_Pattern.m_iSteps = 0;
    CHECK(steps.Play(sequencer, kTriggerOn, 40)[39] == 0);
}

TEST_CASE("Quasar envelope follower: points 1 to 4 of audio, or of a modulator")
{
    VoiceShared shared(nullptr);
    shared.SetSampleRate(kRate);
    EnvelopeFollowerBlock follower(shared);
    std::vector<float> vTone(64, 0.5f), vQuiet(64, 0.1f);
    float aPoints[4];
    // The louder of the two channels counts, and without attack or release the level is there at
    // once.
    follower.processStereo64(aPoints, vQuiet.data(), vTone.data(), 1, 0, 0);
    CHECK(aPoints[0] == Approx(0.5));
    follower.processStereo64(aPoints, vQuiet.data(), nullptr, 1, 0, 0.1f);
    CHECK(aPoints[3] > 0.3f);
    // Carried on from the audio, the slow release would still hold the level above 0.3. Changing
    // to the other kind of input starts at its own level instead: 0.1 times a gain of 2.
    follower.processMono4(aPoints, vQuiet.data(), 2, 0, 0.1f); // it begins anew
    CHECK(aPoints[3] == Approx(0.2));
    follower.processMono4(aPoints, vTone.data(), 1, 0.004f, 0.1f); // covers nine tenths of the way in its time
    CHECK(aPoints[3] == Approx(0.2 + 0.9 * 0.3).epsilon(0.01));

    // Only the first 16 frames, one point's worth, stay loud. Here the channels are averaged: (0.5
    // + 0.1) / 2 = 0.3, then (0 + 0.1) / 2 = 0.05.
    std::fill(vTone.begin() + 16, vTone.end(), 0.0f);
    EnvelopeFollowerBlock::MeasureLevels(vTone.data(), vQuiet.data(), aPoints);
    CHECK(aPoints[0] == Approx(0.3));
    CHECK(aPoints[1] == Approx(0.05));
}
