/*
 * Feeds an EngineStream with events, input and song positions, and reads from its output when they
 * were heard. CPeaks takes the engine's part: it writes note numbers into the left channel and the
 * song position into the right one, so both can be checked frame by frame. Play takes the host's
 * part: it cuts a run into blocks, queues the events of a block before Process and joins up the
 * output. Tests of the queue itself call AddEvent directly.
 */
#include "quasar/shell/EngineStream.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <cmath>
#include <limits>
#include <memory>
#include <numeric>
#include <vector>

// Puts out a peak at each event, as high as its note, on the left; on the right where it is in the song
class CPeaks : public EngineStream::Engine
{
public:
    bool RenderBlock(EngineStream::TBlock& block) override
    {
        // The old count decides and is then lowered, so 3 refuses exactly three calls.
        if (m_iBusy > 0 && m_iBusy--)
            return false;
        for (int i = 0; i < kQuasarBlock; ++i) {
            block.m_pLeft[i] = block.m_apInputs[0] ? block.m_apInputs[0][i] : 0.0f;
            block.m_pRight[i] = float(block.m_dSongPosition + i * m_dBeatsPerFrame);
        }
        // Adds instead of setting: notes 1 and 2 on the same frame give 3, which the test with the
        // busy engine counts on.
        for (int i = 0; i < block.m_iEvents; ++i)
            block.m_pLeft[block.m_pEvents[i].sampleOffset] += float(block.m_pEvents[i].data1);
        return true;
    }
    int m_iBusy = 0; // blocks
    double m_dBeatsPerFrame = 0.0;
};

struct TResult
{
    // Index 0 is the run's first frame, which is host time 1000 in Play.
    std::vector<float> m_vLeft, m_vRight;
};

// The host's time line begins at 1000; its song at a beat, with one each 100 frames
static TResult Play(std::vector<int> vBlocks, int iFrames, CPeaks& engine, std::vector<int> vNoteTimes, bool bReduced,
                    bool bLatency = true, bool bInput = false, double dBeat = 8.0)
{
    constexpr int kStart = 1000;
    const auto pStream = std::make_unique<EngineStream>(bLatency);
    pStream->Reset(bReduced);
    // At the reduced rate three engine frames span four of the host's, so the song moves on by 4/3
    // as much in each.
    engine.m_dBeatsPerFrame = bReduced ? 0.01 * 4.0 / 3.0 : 0.01;
    TResult result;
    std::vector<float> vLeft, vRight;
    size_t uNote = 0;
    for (int iDone = 0, b = 0; iDone < iFrames; ++b) {
        const int n = std::min(vBlocks[size_t(b) % vBlocks.size()], iFrames - iDone);
        // Events go in before the block that contains them, and uNote runs on across blocks, so
        // vNoteTimes has to ascend. The note number is the index plus 1: the height of a peak
        // tells which event it was.
        for (; uNote < vNoteTimes.size() && vNoteTimes[uNote] < iDone + n; ++uNote)
            pStream->AddEvent(kStart + vNoteTimes[uNote], { 0, 0.0f, 0x90, 0, uint8_t(uNote + 1), 100 });
        vLeft.resize(size_t(n));
        vRight.resize(size_t(n));
        for (int i = 0; i < n; ++i)
            vLeft[size_t(i)] = float(iDone + i); // the output will lie over it
        EngineStream::THostBlock host = { kStart + iDone, n, dBeat + 0.01 * iDone, 0.01, true, {}, {} };
        host.m_apInputs[0] = bInput ? vLeft.data() : nullptr;
        host.m_apOutputs[0] = vLeft.data();
        host.m_apOutputs[1] = vRight.data();
        pStream->Process(host, engine);
        result.m_vLeft.insert(result.m_vLeft.end(), vLeft.begin(), vLeft.end());
        result.m_vRight.insert(result.m_vRight.end(), vRight.begin(), vRight.end());
        iDone += n;
    }
    return result;
}

TEST_CASE("Engine stream: however the host cuts its blocks, everything is heard 64 frames after it came")
{
    const std::vector<int> vTimes = { 0, 1, 63, 64, 99, 100, 500, 777, 778 };
    for (const std::vector<int>& vBlocks : { std::vector<int>{ 64 }, { 100 }, { 512 }, { 1 }, { 441, 3, 17 } }) {
        CAPTURE(vBlocks[0]);
        CPeaks engine;
        const TResult result = Play(vBlocks, 2000, engine, vTimes, false);
        std::vector<int> vHeard;
        // Looks for peak 1, then 2 and so on, and takes off the 64 frames of latency; a missing or
        // swapped event makes the lists differ.
        for (int i = 0; i < 2000; ++i)
            if (result.m_vLeft[size_t(i)] == float(vHeard.size() + 1))
                vHeard.push_back(i - 64);
        CHECK(vHeard == vTimes);
        float fWorst = 0.0f;
        for (int i = 64; i < 2000; ++i)
            fWorst = std::max(fWorst, std::abs(result.m_vRight[size_t(i)] - float(8.0 + 0.01 * (i - 64))));
        CHECK(fWorst < 1e-4f);
        // Song positions below zero: frame 264 sounds what came at 200, and -8 + 200 * 0.01 = -6.
        const TResult countIn = Play(vBlocks, 400, engine, {}, false, true, false, -8.0);
        CHECK(countIn.m_vRight[264] == doctest::Approx(-6.0));
        const TResult input = Play(vBlocks, 2000, engine, {}, false, true, true); // in place
        for (int i = 64; i < 2000; i += 13)
            CHECK(input.m_vLeft[size_t(i)] == float(i - 64));
    }
}

TEST_CASE("Engine stream: without latency events come at once, or with the next block of the engine")
{
    CPeaks engine;
    // The first 100 frames make the engine render 0 to 64 and 64 to 128. The event at 120 comes
    // with the second host block and has to wait for 128; the one at 195 is there before 192 to
    // 256 is rendered and keeps its place.
    const TResult result = Play({ 100 }, 400, engine, { 0, 120, 195 }, false, false);
    CHECK(result.m_vLeft[0] == 1.0f);
    CHECK(result.m_vLeft[128] == 2.0f); // from 64 to 128 was rendered before it came
    CHECK(result.m_vLeft[195] == 3.0f);
}

TEST_CASE("Engine stream: while the engine is busy there is silence, and the events wait")
{
    CPeaks engine;
    engine.m_iBusy = 3;
    // With 64 frames of latency the events are due at 74 and 154, in blocks that are refused; they
    // are kept and fall together on 192, as 1 + 2.
    const TResult result = Play({ 100 }, 1000, engine, { 10, 90 }, false);
    CHECK(result.m_vLeft[192] == 3.0f); // both at the start of the fourth block
    CHECK(result.m_vRight[191] == 0.0f);
    CHECK(result.m_vRight[192] == doctest::Approx(8.0 + 0.01 * (192 - 64)));
}

TEST_CASE("Engine stream: when there is no room, note-offs come first")
{
    const auto pStream = std::make_unique<EngineStream>(true);
    pStream->Reset(false);
    // Ten more events than there is room for, the first five of them note-offs. With the ten added
    // below, 15 ends must come out while the total stays at kMaxEvents.
    for (int i = 0; i < EngineStream::kMaxEvents + 10; ++i)
        pStream->AddEvent(i, { 0, 0.0f, uint8_t(i < 5 ? 0x80 : 0x90), 0, 1, 1 });
    for (int i = 0; i < 10; ++i)
        pStream->AddEvent(0, { 0, 0.0f, 0x80, 0, 2, 0 });
    int iEvents = 0, iEnds = 0;
    pStream->TakeEvents([&](QuasarMidiEvent const& event) {
        ++iEvents;
        iEnds += event.status == 0x80;
    });
    CHECK(iEvents == EngineStream::kMaxEvents);
    CHECK(iEnds == 15);
}

TEST_CASE("Engine stream: late events come at once, and any number for later leaves room for the next note")
{
    constexpr int64_t kHour = 172800000;
    // The smallest int64_t tries the arithmetic, too: taking a positive position from it would
    // overflow. It lies in the past, so its events are heard at once, and 1000 events of note 1
    // add up to 1000.
    for (const bool bReduced : { false, true })
        for (const int64_t lTime :
             { std::numeric_limits<int64_t>::min(), kHour, std::numeric_limits<int64_t>::max() }) {
            CAPTURE(bReduced);
            CAPTURE(lTime);
            const auto pStream = std::make_unique<EngineStream>(true);
            pStream->Reset(bReduced);
            CPeaks engine;
            int64_t lPosition = 0;
            const auto heard = [&] { // the sum of all peaks in a block
                std::vector<float> vLeft(512);
                pStream->Process({ lPosition, 512, 0.0, 0.0, false, {}, { vLeft.data(), nullptr } }, engine);
                lPosition += 512;
                return std::accumulate(vLeft.begin(), vLeft.end(), 0.0f);
            };
            for (int b = 0; b < 5; ++b) {
                for (int i = 0; i < 1000; ++i)
                    pStream->AddEvent(lTime, { 0, 0.0f, uint8_t(i % 2 ? 0x80 : 0x90), 0, 1, 100 });
                CHECK((heard() > 999.0f) == (lTime < 0));
            }
            // In two of the three cases 5000 events for later were sent by now; this note must
            // still find room.
            pStream->AddEvent(lPosition, { 0, 0.0f, 0x90, 0, 60, 100 });
            CHECK(heard() > 59.0f);
        }
}

TEST_CASE("Engine stream: at the reduced rate the sound goes on without a step, as late as it is reported")
{
    for (const std::vector<int>& vBlocks : { std::vector<int>{ 512 }, { 100 }, { 1 }, { 3, 2, 441 } }) {
        CAPTURE(vBlocks[0]);
        CPeaks engine;
        const TResult result = Play(vBlocks, 3000, engine, { 100, 1501 }, true);
        const int iLatency = EngineStream(true).EventLatency(true);
        float fWorst = 0.0f;
        for (int i = iLatency + 8; i < 3000; ++i)
            fWorst = std::max(fWorst, std::abs(result.m_vRight[size_t(i)] - float(8.0 + 0.01 * (i - iLatency))));
        CHECK(fWorst < 0.011f); // a frame
        for (const int iTime : { 100, 1501 }) {
            float fSum = 0.0f;
            // Resampling spreads a peak over its neighbours, so the seven frames around the
            // expected one are summed.
            for (int i = iTime + iLatency - 3; i <= iTime + iLatency + 3; ++i)
                fSum += result.m_vLeft[size_t(i)];
            CHECK(fSum > 0.9f * (iTime == 100 ? 1.0f : 2.0f));
        }
    }
}
