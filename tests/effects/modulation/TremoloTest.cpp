/*
 * Feeds constant signals of 1 into CTremolo, so that its output is the gain curve itself, and
 * reads levels at chosen frames of a cycle. Settings go in through Coefficients, then comes Reset,
 * then Run, whose callback gets the frame number and can change settings or the transport on the
 * way. The transport state lives outside the effect, so tests that set it call ResetTransportState
 * when they are done. CVibratoTremolo is driven by hand instead: BeginBlock sets the length, the
 * buffers are handed over for that block, then Process works on them.
 */
#include "effects/modulation/Tremolo.h"
#include "effects/modulation/VibratoTremolo.h"
#include "Knobs.h"
#include "platform/MusicalContext.h"
#include <doctest/doctest.h>

static TSound Play(const CTremolo::TSettings& settings, const TSound& sound, std::vector<long> vBlocks = { 512 })
{
    // A new effect for each call, so no cycle position carries over from one run to the next.
    CTremolo fx(48000.0f, long(sound.size()), 2, nullptr, 512, nullptr, nullptr);
    CHECK(fx.Coefficients(settings) == 0);
    fx.Reset();
    return Run(fx, sound, vBlocks);
}

TEST_CASE("Tremolo: loud for the set part of a cycle, the other side while it is not")
{
    const TSound ones(2, std::vector<float>(48000, 1.0f));
    const TSound out = Play({ .m_fDepth = 80, .m_fRate = 2, .m_fSymmetry = 30, .m_fStereoPhase = 180 }, ones);
    // 2 Hz makes a cycle of 24000 frames, 30 percent of it loud. Frame 5800 is at 0.24 of the
    // cycle, so the left side has 1.0; frame 8200 is at 0.34, so it has 1 - 0.8 = 0.2. Steps of a
    // tenth of a cycle with an offset of 1000 never hit the edges at 0 and 0.3.
    for (size_t i = 1000; i < 48000; i += 2400) { // a twentieth of the way behind each edge
        const bool bLoud = std::fmod(double(i) / 24000.0, 1.0) < 0.3;
        CHECK(out[0][i] == doctest::Approx(bLoud ? 1.0 : 0.2).epsilon(1e-3));
        // At 180 the right side is expected to be the complement, loud for the other 70 percent,
        // and not loud for 30 percent that begin half a cycle later.
        CHECK(out[1][i] == doctest::Approx(bLoud ? 0.2 : 1.0).epsilon(1e-3));
    }
    // An edge of 0.8 must be spread over more than 40 frames to stay below 0.02 for each.
    CHECK(LargestJump(out[0]) < 0.02f);
    CHECK(Difference(Play({ .m_fDepth = 80, .m_fRate = 0 }, ones), ones) == 0.0f); // stands still
}

TEST_CASE("Tremolo: silent all the time when no part of the cycle is loud")
{
    const TSound ones(2, std::vector<float>(192000, 1.0f));
    // The tempo counts in thousandths: 120000 is 120 beats per minute, which gives quarters of
    // 24000 frames, the divisor of the song position below.
    TransportState state{ .lTempo = 120000, .bPlaying = true };
    // Symmetry 0 silences the left side and 100 the right one, so uSilent is the case and the
    // index of the silent channel at once. 50 blocks of 480 make a quarter, which puts the end of
    // each cycle on a block boundary.
    for (const size_t uSilent : { 0u, 1u }) { // in quarters, which end on the frame
        CTremolo fx(48000.0f, 2, 2, nullptr, 512, nullptr, nullptr);
        fx.Coefficients({ .m_fDepth = 100,
                          .m_fRate = -14,
                          .m_fSymmetry = uSilent ? 100.0f : 0.0f,
                          .m_fSmoothing = 20,
                          .m_fStereoPhase = 180 });
        fx.Reset();
        const TSound out = Run(fx, ones, { 480 }, [&](long lFrame) {
            state.lPosition = lFrame;
            state.lSongPosition = lFrame * long(kSongUnitsPerQuarter) / 24000;
            SetTransportState(state);
        });
        ResetTransportState();
        // The first second is left out, so that the gain can settle.
        CHECK(Peak(out[uSilent], 48000) < 0.001f);
        CHECK(Largest(48000, 192000, [&](size_t i) { return 1.0f - out[1 - uSilent][i]; }) < 0.001f);
    }
}

TEST_CASE("Tremolo: without a depth the cycle stands still, and goes on where it was")
{
    const TSound ones(2, std::vector<float>(96000, 1.0f));
    TSound aOut[2];
    // The depth changes at 20640, 57600 and 72000, all multiples of 160 and of 480, so both runs
    // switch at the same frames and differ in block length alone.
    for (int iWay = 0; iWay < 2; ++iWay) {
        CTremolo fx(48000.0f, 2, 2, nullptr, 512, nullptr, nullptr);
        CTremolo::TSettings s{ .m_fRate = 1 };
        fx.Coefficients(s);
        fx.Reset();
        aOut[iWay] = Run(fx, ones, { iWay ? 480 : 160 }, [&](long lFrame) {
            s.m_fDepth = lFrame < 20640 || (lFrame >= 57600 && lFrame < 72000) ? 0 : 100;
            fx.Coefficients(s);
        });
    }
    CHECK(Difference(aOut[0], aOut[1]) < 1e-4f);
    CHECK(aOut[0][0][20640 + 23900] > 0.99f); // loud for half a second from the start on
    CHECK(aOut[0][0][20640 + 24500] < 0.01f);
    // The cycle of 48000 frames moved from 20640 to 57600, by 36960, and then stood. 9000 frames
    // after 72000 it is at 45960, in the silent half; after 12500 it is at 49460, past the wrap
    // and loud. Had it run on through the pause, frame 81000 would be at 12360 and loud.
    CHECK(aOut[0][0][72000 + 9000] < 0.01f); // 0.77 seconds were played
    CHECK(aOut[0][0][72000 + 12500] > 0.99f);
}

TEST_CASE("Tremolo: wherever the song starts, a synced one stands as if it had played from the beginning")
{
    const TSound ones(2, std::vector<float>(96000, 1.0f));
    // In quarters
    const CTremolo::TSettings s{ .m_fDepth = 100, .m_fRate = -14, .m_fSmoothing = 20, .m_fStereoPhase = 90 };
    TransportState state{ .lTempo = 100000, .bPlaying = true };
    const auto play = [&](long lStart, std::vector<long> vBlocks) {
        CTremolo fx(48000.0f, 2, 2, nullptr, 512, nullptr, nullptr);
        fx.Coefficients(s);
        fx.Reset();
        const TSound out = Run(fx, ones, vBlocks, [&](long lFrame) {
            state.lPosition = lFrame;
            // Only the song position contains lStart; lPosition counts from 0 in each run. A
            // quarter lasts 28800 frames at this tempo, so a start at 40000 is 1.39 quarters into
            // the song.
            state.lSongPosition = long(double(lStart + lFrame) * kSongUnitsPerQuarter * 100.0 / 60.0 / 48000.0);
            SetTransportState(state);
        });
        return out;
    };
    const TSound whole = play(0, { 512 }), later = play(40000, { 500, 37 });
    ResetTransportState();
    for (size_t c = 0; c < 2; ++c) // once the edges have settled
        CHECK(Largest(20000, 50000, [&](size_t i) { return later[c][i] - whole[c][i + 40000]; }) < 0.01f);
    // Two silent outputs would agree as well, so the sound has to be there.
    CHECK(Peak(whole) > 0.99f);
}

TEST_CASE("Tremolo of amplifiers: levels, and phases that the vibrato fades between")
{
    // 320 Hz has a period of 150 frames. The 300 frames measured at a time hold two whole periods,
    // so the partial doesn't depend on where the window begins.
    const std::vector<float> vSine = Sine(48000, 320.0f, 0.5f);
    const struct
    {
        char m_aWhat[40];
        long m_lModel;
        float m_fDepth, m_fLeast, m_fMost, m_fTurn; // levels, and how far the phase swings, in radians
    } aCases[] = {
        { "full tremolo", 0, 1.0f, 0.0f, 1.0f, 0.0f },  { "half of it", 0, -0.5f, 0.5f, 1.0f, 0.0f },
        { "none", 0, 0.0f, 1.0f, 1.0f, 0.0f },          { "vibrato", 1, 1.0f, 0.77f, 1.0f, 0.6f },
        { "deep vibrato", 2, 1.0f, 0.23f, 1.0f, 1.5f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        TSound aOut[2];
        for (int iWay = 0; iWay < 2; ++iWay) { // two block lengths
            CProcData data(512, 48000.0f, 0.001f);
            CVibratoTremolo node(data, 2);
            node.SetModel(c.m_lModel);
            node.SetDepth(c.m_fDepth);
            node.SetRate(5.0f);
            // Half a cycle at 5 Hz is 4800 frames, the distance at which the right side is
            // compared with the left.
            node.SetLfoPhaseOffset(1, 0.5f);
            node.Reset();
            aOut[iWay].assign(2, vSine);
            for (long i = 0; i < 48000; i += data.m_lFrames) {
                data.BeginBlock(std::min(iWay ? 512L : 77L, 48000 - i));
                for (long ch = 0; ch < 2; ++ch) { // in place
                    node.SetInput(ch, &aOut[iWay][size_t(ch)][size_t(i)]);
                    node.SetOutput(ch, &aOut[iWay][size_t(ch)][size_t(i)]);
                }
                node.Process();
            }
        }
        CHECK(Difference(aOut[0], aOut[1]) < 1e-5f);
        double dLeast = 9.0, dMost = 0.0, dTurn = 0.0;
        const auto At = [&](size_t uChannel, size_t i) {
            // Divided by the partial of the dry sine, what remains is a complex gain: its
            // magnitude is the level, its argument the phase shift.
            return Partial(&aOut[0][uChannel][i], 300, 1.0 / 150.0) / Partial(&vSine[i], 300, 1.0 / 150.0);
        };
        for (size_t i = 9600; i + 300 < 48000; i += 300) {
            const auto partial = At(0, i);
            dLeast = std::min(dLeast, std::abs(partial));
            dMost = std::max(dMost, std::abs(partial));
            dTurn = std::max(dTurn, std::abs(std::arg(partial / At(0, 9600))));
            if (i + 4800 + 300 < 48000) // the right side is half a cycle away
                CHECK(std::abs(At(1, i + 4800) - partial) < 1e-3);
        }
        CHECK(std::abs(dLeast - double(c.m_fLeast)) < 0.02);
        CHECK(std::abs(dMost - double(c.m_fMost)) < 0.02);
        // At full depth the plain tremolo falls to silence, where the phase of a partial has no
        // meaning, so that case is exempt from the limit of 0.05.
        CHECK((c.m_lModel ? dTurn > double(c.m_fTurn) : dTurn < 0.05 || c.m_fDepth == 1.0f));
    }
}

TEST_CASE("Tremolo of amplifiers: follows a song that jumps, without a click")
{
    CProcData data(512, 48000.0f, 0.001f);
    CVibratoTremolo node(data, 1);
    node.SetDepth(1.0f);
    node.SetRate(1.0f);
    std::vector<float> v(24000, 1.0f);
    for (size_t i = 0; i < v.size(); i += 480) {
        // A quarter of the 1 Hz cycle, and the start of block 25. With a block length that doesn't
        // divide 12000 this condition would never be met.
        if (i == 12000)
            node.FollowPhase(0.75f); // from loud to silent
        data.BeginBlock(480);
        node.SetInput(0, &v[i]);
        node.SetOutput(0, &v[i]);
        node.Process();
    }
    CHECK(v[11999] > 0.95f);
    CHECK(v[13200] < 0.05f);
    // From above 0.95 to below 0.05 within 1201 frames is 0.00075 a frame on average. The limit of
    // 0.002 leaves room for a curved fade, not for a step.
    CHECK(LargestJump(v) < 0.002f);
}
