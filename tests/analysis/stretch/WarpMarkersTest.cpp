/*
 * Checks the maps between original and warped time, the checker that watches for range changes,
 * and the resampler that can be given such a map. A range is four numbers: original start and
 * length, then warped start and length. The map tests compare ranges or positions with values
 * worked out by hand. The resampler test plays a ramp whose samples are their own positions, so a
 * gap or a repetition shows up as a wrong value.
 */
#include "analysis/stretch/SFResampler.h"
#include "analysis/stretch/WarpMarkerProviders.h"
#include <doctest/doctest.h>

static bool Is(tMarkerRange const& r, int64_t a, int64_t b, int64_t c, int64_t d)
{
    return r.SamePositions({ a, b, c, d });
}

TEST_CASE("Time maps: a loop's transients at one factor")
{
    CQuillonLoopHQWarpMarkerProvider map({ 0, 1000, 3000 }, 1.5);
    CHECK(Is(map.RangeAt(1499), 0, 1000, 0, 1500));
    // From transient 1000 to 3000 are 2000 original frames, which take 3000 at factor 1.5.
    CHECK(Is(map.RangeAt(1500), 1000, 2000, 1500, 3000));
    CHECK(Is(map.RangeAt(5000), 3000, 100000, 4500, 100000));
    // After the last transient come ranges of 100000 at factor 1. This is the third one: 3000 +
    // 200000 and 4500 + 200000.
    CHECK(Is(map.RangeAt(204500), 203000, 100000, 204500, 100000)); // silence, behind the file's end
    map.SetTransientsAndFactor({ 0 }, 2.0);                         // nothing to go by
    CHECK(map.Factor() == 1.5);
}

TEST_CASE("Time maps: made while playing")
{
    CRealTimeWarpMarkerProvider map;
    map.Reset(44100);
    map.SetStretchFactorAtPosition(2.0, 10000);
    CHECK(map.RangeAt(10000).OriginalPosForWarpPos(10000) == 10000.0); // no jump
    CHECK(map.RangeAt(12000).OriginalPosForWarpPos(12000) == 11000.0);
    CHECK(Is(map.RangeAt(9999), 0, 10000, 0, 10000)); // the part before stays
    map.SetStretchFactorAtPosition(2.0, 8000);        // earlier than announced
    // The factor now counts from 8000, so 4000 warped frames are 2000 original ones: 8000 + 2000.
    CHECK(map.RangeAt(12000).OriginalPosForWarpPos(12000) == 10000.0);
    for (long l = 10000; l < 1000000; l += 100) // more than it keeps
        map.SetStretchFactorAtPosition(l % 200 ? 0.5 : 2.0, l);
    // At 10000 the original position is 9000. Each 200 warped frames then cover 100 / 2 + 100 /
    // 0.5 = 250 original ones, or 1.25 per frame, and the sum has to survive the dropping of old
    // ranges.
    CHECK(map.RangeAt(999999).OriginalPosForWarpPos(1000000) == 9000.0 + 1.25 * 990000.0);

    map.Reset(44100);
    map.SetStretchFactorAtPosition(1.0, 0);
    map.SetOriginalTransientPosition(10000);
    map.SetStretchFactorAtPosition(2.0, 50000);
    map.SetStretchFactorAtPosition(0.0005, 50000); // no factor
    map.SetOriginalTransientPosition(15000);
    CHECK(Is(map.RangeAt(9999), 0, 10000, 0, 10000));
    // With transients known, the factor set at 50000 works from the transient at 10000: the 5000
    // frames up to the next transient become 10000. The tiny factor set after it changes nothing.
    CHECK(Is(map.RangeAt(10000), 10000, 5000, 10000, 10000));
}

TEST_CASE("Marker checker: new ranges, and those that begin before the source")
{
    CWarpMarkerChecker checker;
    tMarkerRange range = { -100, 1100, 0, 2200 };
    CHECK(checker.SetAndCheckNewMarker(range, true));
    // The range runs at factor 2, so cutting the 100 frames before the source takes 200 from the
    // warped side.
    CHECK(Is(range, 0, 1000, 200, 2000));
    CHECK(checker.SetPhaseLock());
    // The lock is granted once per range; the new range further down makes it available again.
    CHECK(!checker.SetPhaseLock());
    range = { -100, 1100, 0, 2200 };
    CHECK(!checker.SetAndCheckNewMarker(range, false));
    CHECK(Is(range, -100, 1100, 0, 2200));
    range = { 1000, 50, 2200, 70 };
    CHECK(checker.SetAndCheckNewMarker(range, true));
    CHECK(checker.SetPhaseLock());
}

namespace {
// Plays a ramp, in its own time
struct TRamp final : CSFResamplerClient
{
    void getData(double dPosition, unsigned uFrames, float** ppTo) override
    {
        m_uMost = std::max(m_uMost, uFrames);
        for (unsigned i = 0; i < uFrames; ++i)
            ppTo[0][i] = float(dPosition + i);
    }
    unsigned m_uMost = 0;
};
} // namespace

TEST_CASE("Resampler: the client's time goes on without a gap")
{
    const struct
    {
        char m_acWhat[40];
        double m_dFactor, m_dThen; // from a third on
    } aCases[] = {
        { "straight", 1.0, 1.0 },
        { "faster", 1.5, 1.5 },
        { "from straight to slow", 1.0, 0.7 },
        { "and back", 0.7, 1.0 },
        { "beyond its buffers", 2.0, 37.0 },
    };
    WarpMarkerProvider_Dummy endless;
    // Contains ranges of only three frames and one frame, shorter than a block. The expected ramp
    // is the same for all four maps, since only the resample factor moves the client's time.
    CQuillonLoopHQWarpMarkerProvider ranges({ 0, 333, 1000, 1003, 1004, 2500, 6000 }, 1.0);
    CRealTimeWarpMarkerProvider live;
    for (WarpMarkerProvider* pMap : std::initializer_list<WarpMarkerProvider*>{ nullptr, &endless, &ranges, &live })
        for (const auto& c : aCases) {
            // The positions given to the live map start at 0 again in each case.
            live.Reset(0);
            CAPTURE(c.m_acWhat);
            TRamp ramp;
            CSFResampler resampler(1, 64, &ramp);
            resampler.SetWarpMarkerProvider(pMap);
            resampler.setResampleFactor(c.m_dFactor, true);
            resampler.reset();
            float afOut[64], *pOut = afOut;
            double dExpected = 0.0, dWorst = 0.0;
            for (int i = 0; i < 5000; i += 50) {
                // 1650 is a multiple of 50, so the factor changes exactly between two blocks.
                const double dFactor = i < 1650 ? c.m_dFactor : c.m_dThen;
                resampler.setResampleFactor(dFactor, true);
                live.SetStretchFactorAtPosition(1.0 + 1e-4 * i, i);
                resampler.resample(i, 50, &pOut, false);
                for (int k = 0; k < 50; ++k, dExpected += dFactor)
                    if (i + k > 1) // the first sees the silence before it
                        dWorst = std::max(dWorst, std::abs(double(afOut[k]) - dExpected));
            }
            // The tolerance grows with the position because the ramp is played in floats. At
            // factor 37 it ends near 127250, where neighbouring floats are already 0.008 apart.
            CHECK(dWorst < 1e-6 * dExpected + 0.01);
            // A block of 50 at factor 37 needs about 1850 client frames, which have to be fetched
            // in portions no larger than the resampler announces.
            CHECK(ramp.m_uMost <= resampler.MaxClientFrames());
        }
}
