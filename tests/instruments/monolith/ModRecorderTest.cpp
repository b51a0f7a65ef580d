/*
 * Tests CModRecorder on its own. TRecording feeds it control values that carry their own frame
 * number, so a finished path shows when each of its values was taken. The first two cases drive
 * the recorder through trigger, arming and Reset; the other two hand it a ready path and check how
 * points cut it into segments, and that the straight lines and the leftover paths add up to the
 * recording again.
 */
#include "instruments/monolith/ModRecorder.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <cmath>
#include <numeric>

// Records the time of each control value, in blocks of 32 frames
struct TRecording
{
    // At 32000 Hz and 32 frames a value there are 1000 control values a second. Keeping every
    // eighth leaves 125, so recorded values are 0.008 s apart; the lengths and times expected
    // below rest on this.
    explicit TRecording(long lSegments = 4, float fMaxSeconds = 10.0f)
        : m_ProcData(512, 32000.0f, 32L), m_Recorder(m_ProcData, 1, lSegments, 8, fMaxSeconds)
    {
        m_Recorder.SetInput(0, m_afInput);
        m_Recorder.SetArmed(true);
    }
    void Play(long lFrames, long lBlock = 512)
    {
        for (long n; lFrames > 0; lFrames -= n) {
            n = std::min(lBlock, lFrames);
            m_ProcData.BeginBlock(n);
            for (long j = 0; j < m_ProcData.m_lNumSubBlocks; ++j)
                m_afInput[j] = float(m_lFrame + j * 32);
            m_Recorder.Process();
            m_lFrame += n;
        }
    }
    CProcData m_ProcData;
    CModRecorder m_Recorder;
    // One entry for each sub-block of the largest block, 512 / 32 = 16, so Play must not get an
    // lBlock above 512.
    float m_afInput[16] = {};
    long m_lFrame = 0;
};

TEST_CASE("Recorder: keeps every eighth control value by the clock, whatever the blocks")
{
    for (long lBlock : { 512L, 128L, 100L, 37L }) {
        CAPTURE(lBlock);
        TRecording r;
        r.m_Recorder.SetRecordTrigger(true);
        // 25600 frames / 256 = 100 recorded values. Blocks of 100 or 37 frames don't end on a
        // sub-block, so a time may be off by less than one control step.
        r.Play(25600, lBlock);
        r.m_Recorder.SetRecordTrigger(false);
        REQUIRE(r.m_Recorder.GetLength() == 100);
        for (long i = 0; i < 100; ++i)
            CHECK(std::abs(r.m_Recorder.GetPath(0)[i] - float(256 * i)) < 32.0f);
    }
}

TEST_CASE("Recorder: begins armed, and ends when disarmed or full")
{
    TRecording r(4, 1.0f);
    r.m_Recorder.SetArmed(false);
    r.m_Recorder.SetRecordTrigger(true);
    r.Play(2560);
    r.m_Recorder.SetArmed(true); // the start has lapsed
    r.Play(2560);
    CHECK_FALSE(r.m_Recorder.IsRecording());
    r.m_Recorder.SetRecordTrigger(true);
    r.Play(2560);
    CHECK(r.m_Recorder.IsRecording());
    // Segments can't be defined while the recording still runs.
    CHECK_FALSE(r.m_Recorder.AutoDefineSegments(true));
    r.m_Recorder.SetArmed(false);
    r.Play(512);
    CHECK(r.m_Recorder.IsRecordingFinished());
    r.m_Recorder.Reset(); // the host stops before anybody has looked
    CHECK(r.m_Recorder.GetLength() == 10);
    r.m_Recorder.SetArmed(true);
    r.m_Recorder.SetRecordTrigger(true);
    // This is two seconds, but the recorder was made for one, so it stops by itself at about 125
    // values.
    r.Play(64000);
    CHECK_FALSE(r.m_Recorder.IsRecording());
    r.m_Recorder.SetRecordTrigger(true); // the next movement doesn't record over it
    r.Play(2560);
    CHECK(r.m_Recorder.GetLength() > 120);
    CHECK(r.m_Recorder.GetLength() <= 125);
    r.m_Recorder.SetArmed(true);
    r.m_Recorder.SetRecordTrigger(true);
    r.Play(2560);
    r.m_Recorder.Reset(); // the host stops within a recording
    r.Play(2560);
    CHECK(r.m_Recorder.GetLength() == 10);
}

TEST_CASE("Recorder: cuts a recording before and after the key-off; paths stray from straight lines")
{
    // Five starts bound four segments. Without a key-off, 100 values are cut evenly and the last
    // point lies on the last value, 99. A key-off at 60 with three segments before it puts point 3
    // on 59. One at 500 is held to 99 and leaves the last segment empty; one at 0 counts as none.
    const struct { long m_lKeyOff, m_lBefore; long m_alStarts[5]; } aCases[] = {
        { -1, 3, { 0, 25, 50, 75, 99 } }, { 60, 3, { 0, 20, 40, 59, 99 } },
        { 60, 0, { 0, 10, 20, 30, 99 } }, { 500, 3, { 0, 33, 66, 99, 99 } }, { 0, 3, { 0, 25, 50, 75, 99 } },
    };
    std::vector<float> v(100);
    for (size_t i = 0; i < v.size(); ++i)
        v[i] = std::sin(0.07f * float(i));
    for (const auto& c : aCases) {
        CAPTURE(c.m_lKeyOff);
        TRecording r;
        CHECK_FALSE(r.m_Recorder.SetOrigPath(50, 2, v.data(), -1, true));
        CHECK(r.m_Recorder.SetOrigPath(100, 1, v.data(), c.m_lKeyOff, true));
        r.m_Recorder.SetSegmentsBeforeKeyOff(c.m_lBefore);
        CHECK(r.m_Recorder.CalcRelPath()); // before points are defined
        CHECK(r.m_Recorder.AutoDefineSegments(true));
        CHECK_FALSE(r.m_Recorder.IsDirty());
        CHECK(r.m_Recorder.TakeNewPaths());
        CHECK_FALSE(r.m_Recorder.TakeNewPaths());
        for (long p = 0; p <= 4; ++p)
            CHECK(r.m_Recorder.GetSegmentStart(p) == c.m_alStarts[p]);
        for (long p = 1; p <= 4; ++p) {
            float *pPath, fSeconds, fLevel, fLevelBefore;
            long lLength;
            REQUIRE(r.m_Recorder.GetRelPath(p, &pPath, lLength));
            const long a = c.m_alStarts[p - 1], b = c.m_alStarts[p];
            // An empty segment still has one value, which keeps the division by lLength below
            // valid.
            CHECK(lLength == std::max(b - a, 1L));
            REQUIRE(r.m_Recorder.GetOrigSegTimeAndLevels(p - 1, fSeconds, &fLevelBefore));
            REQUIRE(r.m_Recorder.GetOrigSegTimeAndLevels(p, fSeconds, &fLevel));
            CHECK(std::abs(fSeconds - float(lLength) * 0.008f) < 1e-4f);
            for (long i = 0; i < lLength; ++i) // line and path together are the recording
                CHECK(std::abs(std::lerp(fLevelBefore, fLevel, float(i) / float(lLength)) + pPath[i] -
                               v[size_t(a + i)]) < 1e-5f);
        }
    }
}

TEST_CASE("Recorder: points stay between their neighbours; without a recording all is at rest")
{
    TRecording r;
    std::vector<float> v(100, 0.5f);
    v[3] = NAN;
    r.m_Recorder.SetOrigPath(100, 1, v.data(), -1, false);
    CHECK(r.m_Recorder.GetPath(0)[3] == 0.0f);
    r.m_Recorder.AutoDefineSegments(true);
    // A long is the index of a recorded value, a float is seconds: 0.08 / 0.008 = 10 further down.
    // Point 2 asks for 80 here but stops at point 3, on 75.
    CHECK(r.m_Recorder.SetSegmentStart(2, 80L, false));
    CHECK(r.m_Recorder.GetSegmentStart(2) == 75);
    CHECK(r.m_Recorder.AreSegmentsChanged());
    CHECK(r.m_Recorder.SetSegmentStart(4, 1000L, true));
    CHECK(r.m_Recorder.GetSegmentStart(4) == 99);
    CHECK(r.m_Recorder.SetSegmentStart(1, 0.08f, true));
    CHECK(r.m_Recorder.GetSegmentStart(1) == 10);
    CHECK_FALSE(r.m_Recorder.SetSegmentStart(5, 0L, true));

    // With an empty recording these calls must still work, and a path of one zero takes the place
    // of the missing one.
    r.m_Recorder.SetOrigPath(0, 1, static_cast<float*>(nullptr), 5, false);
    r.m_Recorder.SetSegmentStart(1, 7L, false);
    r.m_Recorder.AutoDefineSegments(true);
    r.m_Recorder.TakeNewPaths();
    float *pPath, fSeconds, fLevel;
    long lLength;
    CHECK(r.m_Recorder.GetRelPath(4, &pPath, lLength));
    CHECK(lLength == 1);
    CHECK(*pPath == 0.0f);
    CHECK_FALSE(r.m_Recorder.GetOrigSegTimeAndLevels(0, fSeconds, &fLevel));
}
