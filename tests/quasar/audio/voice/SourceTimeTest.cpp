/*
 * Follows a place in a recording from block to block. The looping tests step
 * applyLoopingToUnitSourceTimes with places and loops given as parts of the whole source, while
 * the marker test drives updateUnitSourceTimes, which turns one shared place into a time for each
 * source. The caller keeps a single SourcePlace and hands it back for the next block, because
 * place and direction carry over.
 */
#include "quasar/audio/voice/SourceTime.h"
#include <doctest/doctest.h>

using namespace QuasarAudioLib2;
using doctest::Approx;

TEST_CASE("Quasar recordings: places within loops, a tenth of the way each block")
{
    const struct
    {
        char m_aWhat[48];
        LoopMode m_eMode;
        // The end may lie below the start. From 0.8 the first block still rises to 0.9, then the
        // way leads down to 0.55, and the 0.05 too much is taken off the start: 0.75 - 0.1 = 0.65.
        double m_dLoopStart, m_dLoopEnd;
        bool m_bReverse;
        // Wanted places after each of six blocks. A block that passes the loop's end reports the
        // end itself and the next one adds the rest: 0.95 + 0.1 gives 1.0, then 0.2 + 0.05 + 0.1 =
        // 0.35. There and back mirrors instead, so 0.55 becomes 0.45 at an end of 0.5.
        double m_dFrom, m_aPlaces[6];
    } aCases[] = {
        { "no loop", kLoopNone, 0.2, 0.5, false, 0.75, { 0.85, 0.95, 1.05, 1.15, 1.25, 1.35 } },
        { "goes on behind the loop's start",
          kLoopContinuous,
          0.2,
          1.0,
          false,
          0.85,
          { 0.95, 1.0, 0.35, 0.45, 0.55, 0.65 } },
        { "there and back", kLoopForwardBack, 0.2, 0.5, false, 0.35, { 0.45, 0.45, 0.35, 0.25, 0.25, 0.35 } },
        { "all, whatever the loop", kLoopAll, 0.2, 0.5, false, 0.75, { 0.85, 0.95, 1.0, 0.15, 0.25, 0.35 } },
        { "all, backwards", kLoopAll, 0.2, 0.5, true, 0.25, { 0.15, 0.05, 0.0, 0.85, 0.75, 0.65 } },
        { "an end before the start: downwards",
          kLoopStartEnd,
          0.8,
          0.55,
          false,
          0.8,
          { 0.9, 0.8, 0.7, 0.6, 0.55, 0.65 } },
        { "by start and length", kLoopStartLength, 0.5, 0.78, false, 0.5, { 0.6, 0.7, 0.78, 0.62, 0.72, 0.78 } },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        // Must outlive the inner loop: m_dPlace alone reads 1.0 after a wrap and can't tell how
        // far the block went beyond it.
        SourcePlace place{ .m_dPlace = c.m_dFrom, .m_dDirection = c.m_bReverse ? -1.0 : 1.0 };
        for (double dPlace : c.m_aPlaces) {
            double dStart = place.m_dPlace;
            applyLoopingToUnitSourceTimes(c.m_dLoopStart, c.m_dLoopEnd, 0.1, c.m_eMode, c.m_bReverse, dStart, place);
            CHECK(place.m_dPlace == Approx(dPlace));
        }
    }
}

TEST_CASE("Quasar recordings: loops of whole blocks stay in time")
{
    constexpr int kBlocks = 375; // half a second
    for (const LoopMode eMode : { kLoopAll, kLoopContinuous, kLoopStartLength })
        for (const bool bReverse : { false, true }) {
            CAPTURE(int(eMode));
            CAPTURE(bReverse);
            SourcePlace place{ .m_dPlace = bReverse ? 1.0 : 0.0, .m_dDirection = bReverse ? -1.0 : 1.0 };
            // Losing or doubling one block per round would add up to 100 blocks here, far more
            // than Approx lets pass.
            for (int i = 0; i < 100 * kBlocks + 100; ++i) {
                double dStart = place.m_dPlace;
                applyLoopingToUnitSourceTimes(0.0, 1.0, 1.0 / kBlocks, eMode, bReverse, dStart, place);
            }
            CHECK(place.m_dPlace == Approx((bReverse ? kBlocks - 100.0 : 100.0) / kBlocks));
        }
    constexpr double kStep = 0.45 / 112.0; // there and back; the last block of a way is a rounding too much
    SourcePlace place{ .m_dPlace = 0.1 };
    // One way takes 112 blocks, so 224 make a round, and the three left over end three steps above
    // the start.
    for (int i = 0; i < 100 * 2 * 112 + 3; ++i) {
        double dStart = place.m_dPlace;
        applyLoopingToUnitSourceTimes(0.1, 0.1 + 112.0 * kStep, kStep, kLoopForwardBack, false, dStart, place);
    }
    CHECK(place.m_dPlace == Approx(0.1 + 3.0 * kStep));
}

TEST_CASE("Quasar recordings: sources of different length meet at their markers")
{
    WarpPoints first, second;
    for (double t : { 0.0, 1.0, 2.0 })
        first.insert(t);
    for (double t : { 1.0, 4.0, 5.0, 9.0 }) // one more than the other has
        second.insert(t);
    SourceMotion motion;
    // The motion keeps plain pointers, so the marker sets have to live as long as it is used.
    motion.m_apMarkers[0] = &first;
    motion.m_apMarkers[2] = &second;
    motion.m_aWeights[0] = 1.0f;
    motion.m_dSpeed = 1.0;
    motion.m_dPositionStart = motion.m_dPositionEnd = 0.25;
    motion.m_bFirstBlock = true;
    SourcePlace place;
    float aStart[kQuasarSources], aEnd[kQuasarSources];
    updateUnitSourceTimes(motion, 64.0f, place, aStart, aEnd); // a block is a second
    // A quarter of source 0's two seconds is 0.5, halfway between its first two markers, so source
    // 2 stands halfway between 1 and 4. A second later both are halfway through the next stretch,
    // 4.5 for source 2.
    CHECK(aStart[0] == Approx(0.5));
    CHECK(aStart[2] == Approx(2.5));
    CHECK(aEnd[0] == Approx(1.5));
    CHECK(aEnd[2] == Approx(4.5));

    motion.m_bFirstBlock = false;
    motion.m_dPositionStart = 0.5; // moving it takes the recording along
    motion.m_dPositionEnd = 0.0;
    updateUnitSourceTimes(motion, 64.0f, place, aStart, aEnd);
    CHECK(aEnd[2] == Approx(1.0));

    motion.m_eLoop = kLoopContinuous; // and turn together
    // The loop is given in markers, and each source gets its bounds in its own times.
    motion.m_iLoopEnd = 1;
    motion.m_dPositionStart = 0.0;
    ValuePair aLoops[kQuasarSources];
    updateUnitSourceTimes(motion, 64.0f, place, aStart, aEnd, aLoops);
    CHECK(aLoops[0] == ValuePair{ 0.0f, 1.0f });
    CHECK(aLoops[2] == ValuePair{ 1.0f, 4.0f });
    motion.m_eLoop = kLoopNone;

    const WarpPoints empty;
    motion.m_apMarkers[2] = &empty;
    motion.m_dPositionStart = 0.0;
    for (int i = 0; i < 3; ++i)
        updateUnitSourceTimes(motion, 64.0f, place, aStart, aEnd);
    // One source without markers leaves no stretch in common, so source 0 stays at zero too. The
    // comparison is exact, which a NaN would fail as well.
    CHECK(aEnd[0] == 0.0f);
    CHECK(aEnd[2] == 0.0f);
}
