#include "Sound.h"
#include "dsp/blocks/delay/DelayFilter.h"
#include "dsp/blocks/delay/DelayFilterMultiTap.h"
#include "dsp/blocks/delay/FracDelay.h"
#include "dsp/blocks/delay/IntWriteDelay.h"
#include "dsp/blocks/delay/SimplestDelay.h"
#include <algorithm>
#include <cmath>
#include <doctest/doctest.h>
#include <vector>

using TBuffer = std::vector<float>;

// Runs a whole signal through the node, cut into blocks; before each, `change(node, first frame)` may turn something
template <class TNode, class F>
static TBuffer Run(TNode& node, CProcData& procData, const TBuffer& vIn, long lBlock, F&& change,
                   const TBuffer& vMod = {})
{
    TBuffer vOut(vIn.size());
    for (size_t uDone = 0; uDone < vIn.size(); uDone += size_t(lBlock)) {
        change(node, uDone);
        procData.BeginBlock(std::min(lBlock, long(vIn.size() - uDone)));
        node.SetInput(0, const_cast<float*>(vIn.data()) + uDone);
        node.SetOutput(0, vOut.data() + uDone);
        if (!vMod.empty())
            node.SetModulation(0, const_cast<float*>(vMod.data()) + uDone);
        node.Process();
    }
    return vOut;
}
template <class TNode> static TBuffer Run(TNode& node, CProcData& procData, const TBuffer& vIn, long lBlock)
{
    return Run(node, procData, vIn, lBlock, [](TNode&, size_t) {});
}

TEST_CASE("Delay line: sample by sample, in blocks, between samples, and grown")
{
    for (long lDelay : { 300L, 1023L, 1024L }) {
        CDelayLine line(1000, lDelay);
        CHECK(line.NumUnreadSamples() == lDelay);
        const auto vIn = Noise(5000);
        TBuffer vOut(5000);
        for (size_t i = 0; i < 2500; ++i) {
            line.WriteSample(vIn[i]);
            vOut[i] = line.ReadSample();
        }
        for (size_t i = 2500; i < 5000; i += 500) {
            line.Write(vIn.data() + i, 500);
            line.Read(vOut.data() + i, 500);
            if (lDelay > 1000)
                break; // the ring has no room for such blocks
        }
        bool bRight = true;
        for (size_t i = 0; i < (lDelay > 1000 ? 2500u : 5000u); ++i)
            bRight = bRight && vOut[i] == (long(i) < lDelay ? 0.0f : vIn[i - size_t(lDelay)]);
        CHECK(bRight);
    }

    // A parabola is followed exactly by three points, a cubic by four
    CInterpolatedDelayLine line(64);
    CHECK(line.Size() == 64);
    const struct
    {
        int m_iKind;
        float m_fLimit;
    } aKinds[] = {
        { CInterpolatedDelayLine::kLinear, 0.26f },
        { CInterpolatedDelayLine::kQuadratic, 1e-4f },
        { CInterpolatedDelayLine::kHermite, 1e-4f },
    };
    const auto parabola = [](float x) { return 0.5f * x * x - 3.0f * x; };
    for (long i = 0; i < 64; ++i)
        line.WriteSampleAtPosition(i - 32, parabola(float(i - 32)));
    for (const auto& kind : aKinds) {
        line.m_iInterpolation = kind.m_iKind;
        TBuffer vPos, vShift, vOut(200), vOut2(200);
        for (int i = 0; i < 200; ++i) {
            vPos.push_back(-25.0f + 0.25f * float(i));
            vShift.push_back(-0.75f * float(i));
        }
        line.ReadInterpolatedAtPosition(vPos.data(), vOut.data(), 200);
        line.ReadMoving(-25, vShift.data(), 1.0f, vOut2.data(), 200); // i - 0.75 i
        for (size_t i = 0; i < 200; ++i) {
            CHECK(std::abs(vOut[i] - parabola(vPos[i])) < kind.m_fLimit);
            CHECK(vOut[i] == vOut2[i]);
            CHECK(vOut[i] == doctest::Approx(line.ReadInterpolatedSampleAtPosition(vPos[i])));
        }
        TBuffer vRest(200, 0.5f); // a resting delay, and one bad shift that spoils only its own sample
        vRest[95] = NAN;
        line.ReadMoving(0, vRest.data(), 1.0f, vOut.data(), 200);
        for (long i = 0; i < 200; ++i)
            CHECK((i == 95 || vOut[size_t(i)] == doctest::Approx(line.ReadBetween(i, 0.5f))));
    }

    CDelayLine ring(8, 0);
    CHECK(ring.Size() == 8);
    for (long i = 0; i < 8; ++i)
        ring.WriteSample(float(i));
    ring.Allocate(16, 3);
    TBuffer v(16);
    ring.ReadAtPosition(0, v.data(), 16);
    CHECK(v == TBuffer{ 0, 1, 2, 0, 0, 0, 0, 0, 0, 0, 0, 3, 4, 5, 6, 7 });
}

TEST_CASE("Delay line: once it is cleared nothing of before is read, wherever and however")
{
    using TLine = CInterpolatedDelayLine;
    static constexpr long kBlock = 100;
    static constexpr struct
    {
        char m_aWhat[8];
        void (*m_pRead)(TLine& line, long lNow, float* pMoves, float* pOut); // pMoves: -1 to 1
    } kReaders[] = {
        { "block", [](TLine& line, long lNow, float*, float* pOut) { line.ReadAtPosition(lNow, pOut, kBlock); } },
        { "samples",
          [](TLine& line, long lNow, float* pMoves, float* pOut) {
              for (long i = 0; i < kBlock; ++i)
                  pOut[i] = line.ReadSampleAtPosition(lNow + i) + line.ReadBetween(lNow + i, 900.0f * pMoves[i]);
          } },
        { "near", [](TLine& line, long lNow, float* pMoves,
                     float* pOut) { line.ReadMoving(lNow, pMoves, 5.0f, pOut, kBlock); } },
        { "far", [](TLine& line, long lNow, float* pMoves,
                    float* pOut) { line.ReadMoving(lNow, pMoves, 9000.0f, pOut, kBlock); } },
        { "newest",
          [](TLine& line, long lNow, float* pMoves, float* pOut) { line.ReadDelayed(lNow, 1, pMoves, pOut, kBlock); } },
    };
    const TBuffer vNoise = Noise(30000);
    for (const auto& reader : kReaders)
        for (int iKind = TLine::kLinear; iKind <= TLine::kSixPoints; ++iKind) {
            CAPTURE(reader.m_aWhat);
            CAPTURE(iKind);
            TLine used(5000);
            used.WriteAtPosition(0, vNoise.data(), 30000);
            for (long lFrames : { 1000L, 100L, 20000L }) { // cleared again when it is hardly used, and when it is full
                used.Clear();
                TLine fresh(5000);
                used.m_iInterpolation = fresh.m_iInterpolation = iKind;
                bool bSame = true;
                for (long lNow = 0; lNow < lFrames; lNow += kBlock) {
                    TBuffer vUsed(kBlock), vFresh(kBlock), vMoves = Noise(kBlock, 1.0f, uint32_t(lNow));
                    for (TLine* p : { &used, &fresh })
                        p->WriteAtPosition(lNow, vNoise.data() + lNow, kBlock);
                    for (long lAgo : { 0L, 300L, 4321L, 8191L }) {
                        reader.m_pRead(used, lNow - lAgo, vMoves.data(), vUsed.data());
                        reader.m_pRead(fresh, lNow - lAgo, vMoves.data(), vFresh.data());
                        bSame = bSame && vUsed == vFresh;
                    }
                }
                CHECK(bSame);
            }
        }
}

TEST_CASE("Fractional delay: after Forget it is as a new one, whatever its length becomes")
{
    const TBuffer vNoise = Noise(20000);
    for (long lBlock : { 1L, 64L, 512L })
        for (uint32_t uSeed = 1; uSeed < 20; ++uSeed) {
            CAPTURE(lBlock);
            CAPTURE(uSeed);
            CFracDelay used(4096), fresh(4096);
            used.SetDelay(3000.3f, 0);
            for (long i = 0; i < 5000; ++i) {
                if (i == 4990)
                    used.SetDelay(700.0f, 100); // Forget ends the fade
                used.ProcessOneStep(vNoise[size_t(i)]);
            }
            used.Forget();
            const TBuffer vLengths = Noise(100, 0.5f, uSeed);
            bool bSame = true;
            for (long i = 0; i < 10000; ++i) {
                if (i % lBlock == 0) {
                    if (i % 512 == 0)
                        for (long l : { 0L, 1L }) // the second fade waits for the first one
                            for (CFracDelay* p : { &used, &fresh })
                                p->SetDelay(4095.0f * (vLengths[size_t(i / 512 + 50 * l)] + 0.5f), i ? 200 : 0);
                    used.BeginBlock(lBlock);
                }
                bSame = bSame && used.ProcessOneStep(vNoise[size_t(i)]) == fresh.ProcessOneStep(vNoise[size_t(i)]);
            }
            CHECK(bSame);
        }
}

// The filter's definition, sample by sample, with room for everything
static TBuffer Reference(const TBuffer& vIn, long lDelay, float fFeedback, float fFeedForward)
{
    TBuffer vMemory(vIn.size()), vOut(vIn.size());
    for (size_t i = 0; i < vIn.size(); ++i) {
        vOut[i] = (long(i) < lDelay ? 0.0f : vMemory[i - size_t(lDelay)]) + fFeedForward * vIn[i];
        vMemory[i] = vIn[i] + fFeedback * vOut[i];
    }
    return vOut;
}

TEST_CASE("Filtered delay: delay, comb and allpass at any delay and block length")
{
    const auto vIn = Noise(6000);
    for (long lDelay : { 1L, 3L, 9L, 100L, 1023L, 2048L })
        for (long lBlock : { 1L, 64L, 2048L })
            for (int iMode = 0; iMode < 3; ++iMode) {
                CAPTURE(lDelay);
                CAPTURE(lBlock);
                CAPTURE(iMode);
                CProcData procData(2048, 48000.0f, 32L);
                CDelayFilter delay(procData, 1000.0f * 2048.0f / 48000.0f, 1);
                delay.SetFilterMode(CDelayFilter::FilterMode(iMode));
                delay.m_fFeedback = iMode ? 0.5f : 0.0f;
                delay.m_fFeedForward = iMode == 2 ? -0.5f : 0.0f;
                delay.SetDelayTime(lDelay, -1);
                CHECK(Difference(Run(delay, procData, vIn, lBlock),
                                 Reference(vIn, lDelay, delay.m_fFeedback, delay.m_fFeedForward)) < 1e-4f);
            }
}

TEST_CASE("Delays that feed themselves: one bad sample doesn't go round for ever")
{
    for (float fBad : { INFINITY, NAN }) {
        TBuffer vIn(20000);
        vIn[300] = fBad;
        vIn[15000] = 1.0f;
        CProcData procData(512, 48000.0f, 32L);
        for (long lDelay : { 2L, 100L }) {
            CDelayFilter delay(procData, 10.0f, 1);
            delay.SetFilterMode(CDelayFilter::kAllpass);
            delay.m_fFeedback = 0.5f;
            delay.SetDelayTime(lDelay, -1);
            CHECK(Run(delay, procData, vIn, 512)[15000 + size_t(lDelay)] == doctest::Approx(1.0f));
        }
        CFracDelay fractional(1024);
        fractional.SetDelay(100.5f, 0);
        float fSum = 0.0f;
        for (size_t i = 0; i < vIn.size(); ++i) {
            const float f = fractional.ProcessOneStep(vIn[i]);
            fSum += i < 15000 ? 0.0f : f;
        }
        CHECK(fSum == doctest::Approx(1.0f).epsilon(1e-3));
    }
}

TEST_CASE("Filtered delay: a new delay fades in once across a block, also when the filter needs its own output")
{
    const TBuffer vIn(3000, 1.0f);
    for (bool bComb : { false, true }) {
        CProcData procData(1000, 48000.0f, 32L);
        CDelayFilter delay(procData, 100.0f, 1);
        delay.SetFilterMode(bComb ? CDelayFilter::kComb : CDelayFilter::kDelay);
        delay.SetDelayTime_ms(100.1f / 48.0f, -1); // 100 samples
        // A constant input: only the fade from silence (delay 2500) back to the signal is seen
        const auto vOut = Run(delay, procData, vIn, 1000,
                              [](CDelayFilter& d, size_t uDone) { d.SetDelayTime(uDone == 0 ? 2500 : 100, -1); });
        CHECK(vOut[999] == 0.0f);
        for (size_t i = 1000; i < 2000; ++i)
            CHECK(vOut[i] == doctest::Approx(float(i - 1000) / 1000.0f).epsilon(0.0001));
        CHECK(vOut[2000] == 1.0f);
    }
    CProcData procData(1000, 48000.0f, 32L);
    CDelayFilter delay(procData, 100.0f, 1);
    const auto vOut = Run(delay, procData, TBuffer(2000, 1.0f), 1000,
                          [](CDelayFilter& d, size_t uDone) { d.m_fDelayedGain = uDone ? 0.0f : 1.0f; });
    CHECK(vOut[999] == 1.0f);
    for (size_t i = 1000; i < 2000; ++i) // so does a new gain
        CHECK(vOut[i] == doctest::Approx(1.0f - float(i - 1000) / 1000.0f).epsilon(0.0001));
}

TEST_CASE("Filtered delay: modulation")
{
    // A sine read at a swinging position, in blocks and sample by sample
    CProcData procData(512, 44100.0f, 32L);
    TBuffer vIn(4000), vMod(4000);
    const auto sine = [](double t) { return float(std::sin(0.05 * t)); };
    for (size_t i = 0; i < vIn.size(); ++i) {
        vIn[i] = sine(double(i));
        vMod[i] = float(std::sin(0.003 * double(i)));
    }
    for (long lDelay : { 5L, 60L, 105L, 150L, 2000L })
        for (int iMode : { CDelayFilter::kReadLinear, CDelayFilter::kReadQuadratic, CDelayFilter::kReadHermite })
            for (auto eFilter : { CDelayFilter::kDelay, CDelayFilter::kComb }) {
                CAPTURE(lDelay);
                CAPTURE(iMode);
                CDelayFilter delay(procData, 50.0f, 1);
                delay.SetFilterMode(eFilter);
                delay.SetModulationMode(CDelayFilter::ModulationMode(iMode));
                delay.SetModulationParameters(-1, 0.9f, true);
                delay.SetDelayTime(lDelay, -1);
                const auto vOut = Run(
                    delay, procData, vIn, 300, [](CDelayFilter&, size_t) {}, vMod);
                float fWorst = 0.0f;
                for (size_t i = 2200; i < vIn.size(); ++i)
                    KeepLargest(fWorst, vOut[i] - sine(double(i) - double(lDelay) -
                                                       0.9 * vMod[i] * double(std::min(lDelay - 3, 100L))));
                CHECK(fWorst < (iMode == CDelayFilter::kReadLinear ? 4e-4f : 1e-4f));
            }

    // The allpass coefficient from the input; the modulation buffer is only read
    const TBuffer vCoeff(4000, 0.5f), vNoise = Noise(4000);
    for (long lDelay : { 1L, 40L }) {
        CDelayFilter delay(procData, 50.0f, 1);
        delay.SetFilterMode(CDelayFilter::kAllpass);
        delay.SetModulationMode(CDelayFilter::kCoefficient);
        delay.SetDelayTime(lDelay, -1);
        const auto vOut = Run(
            delay, procData, vNoise, 300, [](CDelayFilter&, size_t) {}, vCoeff);
        CHECK(Difference(vOut, Reference(vNoise, lDelay, -0.5f, 0.5f)) < 1e-4f);
        TBuffer vTap(100);
        delay.GetDelayTap(lDelay, 0, vTap.data(), 100); // the newest: what the memory took in
        CHECK(vTap[99] == doctest::Approx(vNoise.back() - 0.5f * vOut.back()));
    }
}

TEST_CASE("Multi-tap delay: taps add up, also the longest with the longest block")
{
    const auto vIn = Noise(5000);
    CProcData procData(1024, 48000.0f, 32L);
    CDelayFilterMultiTap delay(procData, 1000.0f * 1024.0f / 48000.0f, 1, 3);
    const struct
    {
        long m_lDelay;
        float m_fGain;
    } aTaps[] = { { 0, 1.0f }, { 20, 0.5f }, { 1024, -2.0f } };
    for (long t = 0; t < 3; ++t) {
        delay.SetDelayTimeOfTap(aTaps[t].m_lDelay, t, -1);
        delay.SetTapGainOfTap(aTaps[t].m_fGain, t, 0);
    }
    const auto vOut = Run(delay, procData, vIn, 1024);
    TBuffer vExpected(5000);
    for (size_t i = 0; i < 5000; ++i)
        for (const auto& tap : aTaps)
            vExpected[i] +=
                long(i) < std::max(tap.m_lDelay, 1L) ? 0.0f : tap.m_fGain * vIn[i - size_t(std::max(tap.m_lDelay, 1L))];
    CHECK(Difference(vOut, vExpected) < 1e-5f);

    // From silence to a constant within one block
    delay.Reset();
    delay.SetNumTaps(1, -1);
    const auto vFade = Run(delay, procData, TBuffer(1500, 1.0f), 500,
                           [](CDelayFilterMultiTap& d, size_t uDone) { d.SetDelayTimeOfTap(uDone ? 10 : 1000, 0, 0); });
    CHECK(vFade[499] == 0.0f);
    CHECK(vFade[750] == doctest::Approx(0.5f));
    CHECK(vFade[1000] == 1.0f);
    const auto vGain = Run(delay, procData, TBuffer(1000, 1.0f), 500,
                           [](CDelayFilterMultiTap& d, size_t uDone) { d.SetTapGainOfTap(uDone ? 0.0f : 1.0f, 0, 0); });
    CHECK(vGain[499] == 1.0f);
    CHECK(vGain[750] == doctest::Approx(0.5f));
}

TEST_CASE("Fractional delay: every fraction delays a low tone by its length, and a change does not click")
{
    const auto sine = [](double t) { return float(std::sin(0.02 * t)); };
    for (float fDelay : { 0.5f, 1.0f, 1.05f, 1.5f, 10.0f, 10.05f, 10.5f, 1023.0f }) {
        CAPTURE(fDelay);
        CFracDelay delay(1024);
        delay.SetDelay(fDelay, 0);
        CHECK(delay.GetDelay() == fDelay);
        float fWorst = 0.0f;
        for (int i = 0; i < 3000; ++i) {
            const float f = delay.ProcessOneStep(sine(i));
            if (i > 1500)
                KeepLargest(fWorst, f - sine(double(i) - double(fDelay)));
        }
        CHECK(fWorst < 1e-3f);
    }
    CFracDelay delay(1024);
    delay.Setup();
    for (int i = 0; i < 1100; ++i)
        delay.ProcessOneStep(1.0f);
    float fWorst = 0.0f;
    const auto run = [&](int iSteps) {
        for (int i = 0; i < iSteps; ++i)
            KeepLargest(fWorst, delay.ProcessOneStep(1.0f) - 1.0f);
    };
    for (float fDelay : { 10.3f, 700.7f, 1.0f }) {
        delay.SetDelay(fDelay, 0);
        run(10);
    }
    delay.SetDelay(12.0f, 100);
    run(50);
    delay.SetDelay(13.7f, 100); // waits for the first fade
    run(50);
    CHECK(delay.GetDelay() == 12.0f);
    run(100);
    CHECK(delay.GetDelay() == 13.7f);
    delay.PreloadAPInput(1.0f);
    run(10);
    CHECK(fWorst < 1e-4f);
    const float aShape[] = { 0.0f, 0.5f, 0.25f }; // starts at rest
    delay.SetDelay(10.5f, 0);
    delay.AddDisplacement(const_cast<float*>(aShape), 3);
    float fSum = 0.0f;
    for (int i = 0; i < 30; ++i)
        fSum += delay.ProcessOneStep(1.0f) - 1.0f;
    CHECK(std::abs(fSum) < 1e-3f); // the shape and its mirror image cancel

    CFracDelay shortened(1024);
    for (int i = 700; i > 0; --i)
        shortened.Write(float(i));
    shortened.SetMaxDelay(300); // a ring of 512
    CHECK(shortened.GetDelay() == 511.0f);
    CHECK(shortened.Tap(1) == 1.0f);
    CHECK(shortened.Tap(511) == 511.0f);
    shortened.SetMaxDelay(2000); // all of it again
    CHECK(shortened.Tap(1) == 1.0f);
    CHECK(shortened.Tap(511) == 511.0f);
    CHECK(shortened.Tap(600) == 0.0f);
    shortened.Reset();
    shortened.SetMaxDelay(300);
    shortened.SetDelay(200.5f, 0);
    float fCentre = 0.0f;
    for (int i = 0; i < 450; ++i)
        fCentre += float(i) * shortened.ProcessOneStep(i == 0 ? 1.0f : 0.0f);
    CHECK(fCentre == doctest::Approx(200.5f).epsilon(0.001));

    // A loop reads before it knows what to write
    CFracDelay whole(64), halves(64);
    for (float fDelay : { 40.7f, 21.1f, 1.5f }) {
        whole.SetDelay(fDelay, 50);
        halves.SetDelay(fDelay, 50);
        for (int i = 0; i < 100; ++i) {
            const float fRead = halves.ReadAllpassOutput();
            halves.Write(sine(i));
            CHECK(fRead == whole.ProcessOneStep(sine(i)));
            CHECK(halves.Tap(1) == sine(i));
        }
    }
}

TEST_CASE("Interpolated-write delay: a standing point delays, a moving one neither explodes nor touches its inputs")
{
    CProcData procData(1000, 48000.0f, 32L);
    CIntWriteDelay delay(procData, 1000);
    delay.SetInPosition(10.25f);
    TBuffer vIn(100);
    vIn[50] = 1.0f;
    const auto vOut = Run(delay, procData, vIn, 100);
    CHECK(vOut[61] == doctest::Approx(0.75f));
    CHECK(vOut[62] == doctest::Approx(0.25f));
    CHECK(std::abs(vOut[60]) + std::abs(vOut[63]) < 1e-6f);

    // Drops by 1 and by 1.01 samples between two frames: a division by 0 and by nearly 0, if nothing held the speed
    TBuffer vMod(4000, 1.0f);
    for (size_t i = 1; i < vMod.size(); ++i)
        vMod[i] = i >= 2000 ? 1.0f : vMod[i - 1] - (i % 10 ? 0.0f : i % 20 ? 1.0f / 900.0f : 1.01f / 900.0f);
    delay.Reset();
    delay.SetInPosition(0.0f);
    delay.SetPosModulation(900.0f);
    delay.SetAmpModAngle(90.0f);
    delay.SetLevel(0.5f);
    const TBuffer vOnes(4000, 1.0f);
    const auto vMoved = Run(
        delay, procData, vOnes, 1000, [](CIntWriteDelay&, size_t) {}, vMod);
    for (float f : vMoved)
        CHECK(std::abs(f) < 1.6f);
    CHECK(vMoved.back() == doctest::Approx(0.5f));
    CHECK(vOnes[0] == 1.0f);
    delay.SetInput(0, nullptr); // the shared silence stays silent
    delay.SetOutput(0, nullptr);
    delay.Process();
    CHECK(CGen::m_pNullBuf[0] == 0.0f);
}

TEST_CASE("Block delay: taps come back in one piece, wrapped or not")
{
    CProcData procData(128, 48000.0f, 32L);
    CSimplestDelay delay(procData, 2, 1000, 2);
    CHECK(delay.Empty());
    delay.Set(0, 256);
    delay.Set(1, 5000);
    CHECK(delay.Size(1) == 1000);
    auto vIn = Noise(12800);
    bool bRight = true;
    for (size_t i = 0; i < vIn.size(); i += 128) {
        const float* pOldest = delay.Read(1, 1, 128); // the whole length, before the block is written
        bRight = bRight && (i < 1000 || std::equal(pOldest, pOldest + 128, vIn.data() + i - 1000));
        CHECK(delay.Write(1, vIn.data() + i, 128));
        const float* pTap = delay.Read(0, 1, 128);
        bRight = bRight && (i < 256 || std::equal(pTap, pTap + 128, vIn.data() + i - 256));
        delay.Update(128);
    }
    CHECK(bRight);
    CHECK_FALSE(delay.Empty());
    CHECK(delay.MaxMagnitude(0) == 0.0f);
    CHECK(delay.Read(0, 0, 1001) == nullptr);
    CHECK_FALSE(delay.Write(0, vIn.data(), 1001));
    delay.Reset();
    CHECK(delay.Empty());
}
