/*
 * Feeds blocks that store, reverse, cut or quantise samples with signals whose values are known in
 * advance, and compares what comes out with a simple model. Noise and upward counts make a wrong
 * offset in a ring show up as a wrong value. Where a block works on a CProcData, BeginBlock sets
 * the frame count before Process runs. State carries over between the steps of a test case, so the
 * expected numbers depend on the order of the calls.
 */
#include "Sound.h"
#include "dsp/blocks/ConverterSim.h"
#include "dsp/blocks/GrainCutter.h"
#include "dsp/blocks/HistoryBuffer.h"
#include "dsp/blocks/LinRingBuffer.h"
#include "dsp/blocks/LinearBuffer.h"
#include "dsp/blocks/Magnet.h"
#include "dsp/blocks/Reverser.h"
#include "dsp/blocks/SimpleBufferFiller.h"
#include "dsp/blocks/VXDSPRingBuffer.h"
#include <algorithm>
#include <cmath>
#include <doctest/doctest.h>

using TBuffer = std::vector<float>;

TEST_CASE("Ring buffer for several readers: nothing is overwritten before the slowest has given it back")
{
    // The last argument asks for a power of two, so 1000 becomes 1024. The float form multiplies
    // seconds by the sample rate.
    CHECK(VXDSPRingBuffer(1, 1000, false).Size() == 1000);
    CHECK(VXDSPRingBuffer(1, 1000, true).Size() == 1024);
    CHECK(VXDSPRingBuffer(1, 0.5f, 44100.0, false).Size() == 22050);
    CHECK(VXDSPRingBuffer(1, 0, false).Size() == 1); // the host's mistakes
    CHECK(VXDSPRingBuffer(1, -3.0f, 44100.0, true).Size() == 1);

    const auto vIn = Noise(3000);
    VXDSPRingBuffer ring(2, 1024, false);
    long long llCount = 1000, llPos = 0;
    ring.Write(vIn.data(), llCount);
    CHECK(llCount == 1000);
    const float* p = ring.ReadAndRelease(0, llCount, llPos);
    CHECK(std::equal(p, p + 1000, vIn.data()));
    llCount = 1000;
    ring.Write(vIn.data() + 1000, llCount); // the second client has read nothing
    // Write lowers the count to what fits: client 0 has released its 1000 samples, but client 1
    // still holds them, so 1024 - 1000 = 24 remain.
    CHECK(llCount == 24);
    CHECK(ring.FullOrEmpty(1));
    CHECK(ring.TotalRead(1) == 0);
    llCount = 5000;
    p = ring.ReadAndRelease(1, llCount, llPos);
    CHECK(llCount == 1024);
    CHECK(std::equal(p, p + 1024, vIn.data()));
    llCount = 100;
    ring.Write(vIn.data() + 1024, llCount);
    CHECK(llCount == 100);

    // 1124 samples are written and the ring holds 1024, so positions 100 to 1123 are readable. A
    // read stays in one piece: from 1000 it stops at the ring's end (1024 - 1000 = 24), from 1100
    // at the newest sample (1124 - 1100 = 24). A count of 0 comes with a null pointer.
    const struct
    {
        long long m_llPos, m_llWish, m_llGiven;
    } aReads[] = {
        { 100, 10, 10 }, { 1000, 100, 24 }, { 1100, 100, 24 }, { 1124, 1, 0 },
        { 99, 10, 0 },   { -5, 10, 0 },     { 100, -1, 0 },
    };
    for (const auto& r : aReads) {
        CAPTURE(r.m_llPos);
        llCount = r.m_llWish;
        p = ring.Read(r.m_llPos, llCount);
        CHECK(llCount == r.m_llGiven);
        CHECK((p != nullptr) == (r.m_llGiven > 0));
        if (p)
            CHECK(std::equal(p, p + llCount, vIn.data() + r.m_llPos));
    }
    ring.ResetClient(0);
    ring.Release(1, 1124);
    const float aFrame[] = { 1.0f, 3.0f };
    llCount = 1;
    ring.WriteAndCombineChannels(aFrame, 2, llCount);
    CHECK(*ring.Read(1124, llCount) == 2.0f);
    CHECK(ring.TotalRead(7) == 0); // no such client
}

TEST_CASE("Buffer source: gives what is left, then nothing")
{
    CSimpleBufferFiller source;
    std::vector<std::vector<float>> vBuffers(1, std::vector<float>(512));
    CHECK(source.FillBuffer(vBuffers, 512) == 0);
    auto vIn = Noise(700);
    source.m_pBuffer = vIn.data();
    source.m_uLength = 700;
    CHECK(source.FillBuffer(vBuffers, 512) == 512);
    CHECK(source.FillBuffer(vBuffers, 512) == 188);
    CHECK(vBuffers[0][187] == vIn[699]);
    CHECK(source.FillBuffer(vBuffers, 512) == 0);
}

TEST_CASE("Sliding windows hold the newest samples in one piece")
{
    auto vIn = Noise(1000);
    CLinRingBuffer ring(20, 10);
    size_t uDone = 0;
    for (size_t uBlock : { 3u, 15u, 9u, 12u, 40u, 1u, 17u, 100u }) {
        ring.WriteData(vIn.data() + uDone, (long long)uBlock);
        uDone += uBlock;
        for (long long llWish : { 0LL, 4LL, 99LL }) {
            long long llCount = llWish;
            const float* p = ring.ReadDataLinear(llCount);
            // A wish of 0 or 99 gives the full window of 10. Missing history reads as zero: after
            // the first 3 samples, a wish of 4 gives one zero and then those three.
            CHECK(llCount == (llWish == 4 ? 4 : 10));
            for (long long i = 1; i <= llCount; ++i)
                CHECK(p[llCount - i] == (i <= (long long)uDone ? vIn[uDone - size_t(i)] : 0.0f));
        }
    }

    CProcData procData(100, 1000.0f, 32L);
    CLinearBuffer window(procData, 1, 0.2f); // 256 samples
    for (size_t i = 0; i < 700; i += 100) {
        window.SetInput(0, vIn.data() + i);
        procData.BeginBlock(100);
        window.Process();
    }
    // Positions count from the first sample written: 700 - 256 = 444 is the oldest one held.
    CHECK(*window.BufferForPosition(444, 0) == vIn[444]);
    CHECK(*window.BufferForPosition(699, 0) == vIn[699]);
    CHECK(window.BufferForPosition(443, 0) == nullptr);
    CHECK(window.BufferForPosition(700, 0) == nullptr);
}

// One channel of a signal through the reverser
struct TReverse
{
    explicit TReverse(float fSegmentMs) : m_Reverser(m_ProcData, 1)
    {
        m_Reverser.SetDry(-1, 0.0f);
        m_Reverser.SetDelay(-1, fSegmentMs);
        m_Reverser.SetDelaySmooth(-1, 0.0f);
    }
    void Run(long lFrames) // the input counts up from 1
    {
        while (lFrames > 0) {
            const long lBlock = std::min(lFrames, 333L);
            TBuffer vIn, vBlock(size_t(lBlock), 0.0f);
            for (long i = 0; i < lBlock; ++i)
                vIn.push_back(float(++m_lTime));
            m_ProcData.BeginBlock(lBlock);
            m_Reverser.SetInput(0, vIn.data());
            m_Reverser.SetOutput(0, vBlock.data());
            m_Reverser.Process();
            m_vOut.insert(m_vOut.end(), vBlock.begin(), vBlock.end());
            lFrames -= lBlock;
        }
    }
    // Must stay declared before m_Reverser, whose constructor takes it: members are built in order
    // of declaration.
    CProcData m_ProcData{ 512, 10000.0f, 32L };
    CReverser m_Reverser;
    long m_lTime = 0;
    TBuffer m_vOut;
};

TEST_CASE("Reverser: each segment plays backwards after it was heard, the first after a reset is silent")
{
    TReverse r(100.0f); // 1000 frames
    for (int iPass = 0; iPass < 2; ++iPass) {
        r.m_vOut.clear();
        const long lStart = r.m_lTime;
        r.Run(3500);
        for (size_t i = 0; i < 1000; ++i)
            REQUIRE(r.m_vOut[i] == 0.0f);
        // The last input of the first segment, lStart + 1000, belongs at i = 1000 and its first,
        // lStart + 1, at i = 1999, hence lStart + 2000 - i.
        for (size_t i = 1050; i < 1950; ++i) // fades of 50 frames at the edges
            REQUIRE(r.m_vOut[i] == float(lStart + 2000 - long(i)));
        for (size_t i = 2050; i < 2950; ++i)
            REQUIRE(r.m_vOut[i] == float(lStart + 4000 - long(i)));
        // The segments meet here. Unfaded, these frames would be lStart + 2000 and lStart + 1, so
        // a small sum shows that both are faded almost to silence.
        CHECK(std::abs(r.m_vOut[2000]) + std::abs(r.m_vOut[1999]) < 120.0f);
        // 3500 frames end in the middle of a segment, so the second pass succeeds only if Reset
        // begins a new one.
        r.m_Reverser.Reset();
    }
}

TEST_CASE("Reverser: gliding to longer and shorter segments doesn't click")
{
    CProcData procData(480, 48000.0f, 32L);
    CReverser reverser(procData, 1);
    TBuffer vIn(480), vOut(480);
    reverser.SetInput(0, vIn.data());
    reverser.SetOutput(0, vOut.data());
    reverser.SetDry(-1, 0.0f);
    reverser.SetDelaySmooth(-1, 200.0f);
    float fLast = 0.0f;
    for (long lBlock = 0; lBlock < 1000; ++lBlock) {
        if (lBlock % 100 == 0)
            reverser.SetDelay(-1, lBlock % 200 ? 50.0f : 150.0f);
        for (size_t i = 0; i < 480; ++i) // moves by 0.026 a frame at most, faster while the ring shrinks
            vIn[i] = std::sin(0.0262f * float(480 * lBlock + long(i)));
        procData.BeginBlock(480);
        reverser.Process();
        for (float f : vOut) {
            // fLast outlives the block, so jumps at block edges are caught too. The limit is
            // nearly six times the sine's own largest step of 0.0262.
            REQUIRE(std::abs(f - fLast) < 0.15f);
            fLast = f;
        }
    }
}

TEST_CASE("Reverser: shorter segments, phases and sync points leave it inside its ring")
{
    TReverse r(1000.0f);
    r.Run(18000);
    r.m_Reverser.SetDelay(-1, 10.0f); // at once: the write position is far outside
    r.Run(1000);
    r.m_Reverser.SetDelay(-1, 400.0f);
    r.m_Reverser.SetDelaySmooth(-1, 300.0f);
    r.m_Reverser.SetSyncPhase(1.0f);
    r.Run(5000);
    r.m_Reverser.SetDelay(-1, 16000.0f);
    r.Run(5000);
    // Only the range is checked: the inputs run from 1 to m_lTime, so fading or blending them
    // stays within 0 and m_lTime, while stray memory need not.
    for (float f : r.m_vOut)
        REQUIRE((f >= 0.0f && f <= float(r.m_lTime)));
}

TEST_CASE("Reverser: a segment starts at the sync point, or is caught up with when that is now")
{
    for (long lWait : { 500L, 0L }) {
        CAPTURE(lWait);
        TReverse r(100.0f);
        r.Run(2300); // 300 frames into a segment
        r.m_Reverser.SetSyncPoint(lWait);
        r.Run(lWait);
        r.m_vOut.clear();
        r.Run(2000);                         // a segment starts here
        // With S = 2300 + lWait as the start of the segment, this covers S + 950 at i = 1050 down
        // to S + 351 at i = 1649.
        for (size_t i = 1050; i < 1650; ++i) // its beginning may have been hurried
            REQUIRE(r.m_vOut[i] == float(2300 + lWait + 2000 - long(i)));
    }
}

TEST_CASE("Magnet: domains flip one after the other and keep their state")
{
    CMagnet magnet(2);
    CHECK(magnet.Process(1.0f) == 0.0f); // no table yet
    float aFields[] = { 0.2f, 0.6f };
    magnet.SetSwitchingHTable(aFields, 2);
    magnet.SetSwitchingHTable(nullptr, 3); // another length: ignored
    // Each of the two domains gives half of the output and takes the sign of a field that is
    // strong enough for its threshold. 0.5 flips only the first, 0.7 both, and -0.3 turns the
    // first back, so -0.5 + 0.5 = 0. 0.1 is too weak for either.
    const struct
    {
        float m_fField, m_fExpected;
    } aSteps[] = { { 0.0f, 0.0f },  { 0.5f, 0.5f },   { 0.0f, 0.5f }, { 0.7f, 1.0f },
                   { -0.3f, 0.0f }, { -0.7f, -1.0f }, { 0.1f, -1.0f } };
    for (const auto& step : aSteps)
        CHECK(magnet.Process(step.m_fField) == step.m_fExpected);
    magnet.Clear();
    CHECK(magnet.Process(0.0f) == 0.0f);
}

TEST_CASE("Converter simulation: steps, limits and a bad bit")
{
    CProcData procData(64, 48000.0f, 32L);
    ConverterSim converter(procData, 1, 8);
    TBuffer vIn{ 0.5f, 1.0f, -1.0f, 7.0f, -7.0f, 0.0f, 0.0101f, -0.25f }, vOut(8);
    const auto run = [&] {
        converter.SetInput(0, vIn.data());
        converter.SetOutput(0, vOut.data());
        procData.BeginBlock(8);
        converter.Process();
    };
    run();
    const float aExpected[] = { 0.5f, 127.0f / 128.0f, -1.0f, 127.0f / 128.0f, -1.0f, 0.0f, 1.0f / 128.0f, -0.25f };
    for (size_t i = 0; i < 8; ++i)
        CHECK(vOut[i] == doctest::Approx(aExpected[i]));
    // Halves the weight of the top bit. The results match codes offset by 128: 0.5 is 192 = 128 +
    // 64 and becomes 64 + 64 - 128 = 0, while -0.25 is 96, which lacks the top bit and stays.
    converter.SetWeightForBit(0.5f, 7);
    run();
    CHECK(vOut[0] == doctest::Approx(0.0f));
    CHECK(vOut[7] == doctest::Approx(-0.25f));
}

// An analyser whose input is all ones
class COnesAnalyzer final : public CPeriodicityAnalyzer
{
public:
    void Process() override {}
    void Reset() override {}
    int GetNumChannels() override { return 1; }
    float GetUnvoicedStep() override { return 0.0f; }
    // With ones as input, the data of a grain is the bare window.
    void CopyFromInputBuffer(float** ppOut, int, int, int iCount) override { std::fill_n(ppOut[0], iCount, 1.0f); }
    void DoIdentifyNote(bool) override {}
    int GetOptOffset() override { return 0; }
    void SetGrainSize(float) override {}
    void SetDelegate(CGrainCutterDelegate*) override {}
};

TEST_CASE("Grain cutter: windows, the nearest grain, and memory that goes round")
{
    CProcData procData(64, 100.0f, 32L); // room for 1024 samples
    COnesAnalyzer analyzer;
    CGrainCutter cutter(procData, 1, &analyzer);
    CGrainCutter::tGrain grain;
    CHECK_FALSE(cutter.GetAndLockGrain(grain, 0.0, false));
    // Centre 10, start 2 and end 14 give an uneven window: 8 samples rise, 4 fall, and the peak is
    // at index 8.
    cutter.CutGrain(0, 10.0, 2.0, 14.0, true);
    REQUIRE(cutter.GetAndLockGrain(grain, 0.0, false));
    CHECK(grain.m_iLength == 12);
    CHECK(grain.m_bUnvoiced);
    const float aWindow[] = { 0.0f, 0.038f, 0.146f, 0.309f, 0.5f, 0.691f, 0.854f, 0.962f, 1.0f, 0.854f, 0.5f, 0.146f };
    for (int i = 0; i < 12; ++i)
        CHECK(std::abs(grain.m_apData[0][i] - aWindow[i]) < 0.001f);

    // Between samples, two neighbours still add up to 1
    cutter.CutGrain(0, 20.3, 10.3, 30.3, false);
    cutter.GetAndLockGrain(grain, 30.0, false);
    const auto first = grain;
    cutter.CutGrain(0, 30.3, 20.3, 40.3, false);
    cutter.GetAndLockGrain(grain, 41.0, false);
    // The grains' data begin at positions 10 and 20, so both indices mean position i, where the
    // first grain fades out and the second fades in.
    for (int i = 21; i < 31; ++i)
        CHECK(first.m_apData[0][i - 10] + grain.m_apData[0][i - 20] == doctest::Approx(1.0f));

    for (int i = 0; i < 1000; ++i)
        cutter.CutGrain(0, 50.0 + 10.0 * i, 40.0 + 10.0 * i, 60.0 + 10.0 * i, false);
    // Grains are matched by their end: 9003 is nearest to 9000, the end of the grain centred at
    // 8990.
    REQUIRE(cutter.GetAndLockGrain(grain, 9003.0, false));
    CHECK(grain.m_dEnd == 9000.0);
    REQUIRE(cutter.GetAndLockGrain(grain, 1e9, false));
    CHECK(grain.m_apData[0][10] == doctest::Approx(1.0f));
    CHECK_FALSE(cutter.GetAndLockGrain(grain, 3000.0, false)); // its memory has been taken by others
    cutter.m_bOutputOff = true;
    CHECK_FALSE(cutter.GetAndLockGrain(grain, 9003.0, false));
}

TEST_CASE("History buffer: the past lies before the newest block, also where it was changed")
{
    constexpr long kHistory = 1000, kMaxBlock = 64;
    for (const long lChangeable : { 0L, 300L, kHistory }) {
        CAPTURE(lChangeable);
        CHistoryBuffer history(kHistory, kMaxBlock, lChangeable);
        std::vector<float> vAll(kHistory); // what it should hold
        long lWrong = 0;
        for (long b = 0; b < 2000; ++b) {
            const long lFrames = b % 7 ? 1 + b * 31 % kMaxBlock : kMaxBlock;
            float* const pNew = history.Append(lFrames);
            for (long i = 0; i < lFrames; ++i) {
                vAll.push_back(float(b * kMaxBlock + i));
                pNew[i] = vAll.back();
            }
            // Changes the same sample in the buffer and in the model, whose newest block starts at
            // vAll.size() - lFrames. Comparing later blocks as well shows whether the change
            // lasts.
            if (lChangeable)
                pNew[-lChangeable] = vAll[vAll.size() - size_t(lFrames + lChangeable)] = -float(b);
            lWrong += !std::equal(pNew - kHistory, pNew + lFrames, vAll.end() - lFrames - kHistory);
        }
        CHECK(lWrong == 0);
    }
}
