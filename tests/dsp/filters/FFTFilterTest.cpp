/*
 * Sends impulses and constant signals through an FFT filter, its fading wrapper and two kinds of
 * crossover, in blocks. Impulse outputs are read as frequency responses and delays, constant ones
 * as the curve of a fade. Split connects the buffers anew for each block, as they move along the
 * signal, and SumOf adds up the bands to compare them with a delayed input or an all pass. Where a
 * new setting must hold from the first frame, Reset follows it before the next block.
 */
#include "Response.h"
#include "dsp/filters/FFTFilter.h"
#include "dsp/filters/LinearPhaseCrossover.h"
#include "dsp/filters/MinimalPhaseCrossover.h"
#include <doctest/doctest.h>

TEST_CASE("FFT filter: each output has its own response, late by half the FFT size")
{
    CProcData procData(512, 48000.0f, 0.0004f);
    // 8 and 10 are powers of two: an FFT of 256 frames gives the delay of 128, and the impulse
    // response has 1024.
    CFFTFilter filter(procData, 2, 8, 10);
    CHECK(filter.GetLatency() == 128);
    CHECK(filter.GetIRLength() == 1024);
    float aFreqs[] = { 100.0f, 1000.0f, 10000.0f }, aMags[] = { 1.0f, 0.25f, 1.0f };
    filter.SetMagResponse(0, 3, aFreqs, aMags, false);
    filter.SincLowpass(1, 4.0f, false, true, 60.0f);
    std::vector<float> v(2048, 0.0f), vLow(2048, 0.0f);
    v[0] = 1.0f;
    for (long i = 0; i < 2048; i += 256) {
        // Output 0 overwrites the input, so output 1 comes out right only if the filter has taken
        // in the input before it writes.
        filter.SetInput(0, v.data() + i);
        filter.SetOutput(0, v.data() + i);
        filter.SetOutput(1, vLow.data() + i);
        procData.BeginBlock(256);
        filter.Process();
    }
    // A magnitude of 0.25 is -12.04 dB.
    CHECK(std::abs(ResponsedB(v, 1000.0) + 12.04) < 0.6); // the window rounds the kink
    CHECK(std::abs(ResponsedB(v, 15000.0)) < 0.1);
    // The response is symmetric, so its peak comes half of its 1024 frames after the delay of 128.
    CHECK(std::max_element(v.begin(), v.end()) - v.begin() == 128 + 512);
    CHECK(std::abs(ResponsedB(vLow, 3000.0)) < 0.01);
    CHECK(ResponsedB(vLow, 7000.0) < -58.0);
}

TEST_CASE("FFT filter with fades: silent at first, at once after a reset, else without a click or a hole")
{
    CFFTFilterFX fx(48000.0f, 2, 512, 8, 10);
    // Gives both channels a constant and returns what became of the first, processed in place.
    const auto Block = [&](float fIn) {
        std::vector<float> v(512, fIn), vRest(512, fIn);
        float* ap[] = { v.data(), vRest.data() };
        TProcessInfo info(0, 512, ap, ap);
        fx.Process(&info);
        return v;
    };
    CHECK(Block(1.0f)[511] == 0.0f);
    float fOne = 1.0f;
    fx.GetFilter()->SetIR(1, &fOne, false); // the first one comes in from silence
    std::vector<float> vFirst;
    for (int b = 0; b < 4; ++b)
        for (const float f : Block(1.0f))
            vFirst.push_back(f);
    // From 0 to 1 in steps below 0.0015 the fade has to take more than 666 frames, longer than a
    // block.
    CHECK(LargestJump(vFirst) < 0.0015f);
    CHECK(vFirst.back() == doctest::Approx(1.0));

    std::vector<float> vIR(1024, 0.0f);
    // The two halves sound 900 frames apart. After a delay of 128 the first is there at frame 200,
    // the second from frame 1028 on, in the third block.
    vIR[0] = vIR[900] = 0.5f;
    fx.GetFilter()->SetIR(1024, vIR.data(), false);
    // Reset brings in the waiting response at once; with a fade frame 200 would still be below
    // 0.5.
    fx.Reset();
    CHECK(Block(1.0f)[200] == doctest::Approx(0.5));
    Block(1.0f);
    Block(1.0f);
    CHECK(Block(1.0f)[511] == doctest::Approx(1.0));

    // fBefore lives on from block to block, so a jump between two blocks is measured too.
    float fHalf = 0.5f, fQuarter = 0.25f, fBefore = 1.0f, fStep = 0.0f;
    fx.GetFilter()->SetIR(1, &fHalf, false);
    for (int b = 0; b < 10; ++b) {
        if (b == 1)
            fx.GetFilter()->SetIR(1, &fQuarter, false); // waits for the fade to end
        // Four blocks after the first change the level rests at 0.5, although 0.25 was asked for
        // in the meantime.
        if (b == 4)
            CHECK(fBefore == doctest::Approx(0.5));
        for (const float f : Block(1.0f)) {
            KeepLargest(fStep, f - fBefore);
            fBefore = f;
        }
    }
    CHECK(fBefore == doctest::Approx(0.25));
    CHECK(fStep < 0.001f);
}

// Runs an impulse through a crossover and answers the bands of channel 0
template <class TCrossover>
static std::vector<std::vector<float>> Split(CProcData& procData, TCrossover& crossover, long lBands,
                                             size_t uFrames = 8192)
{
    std::vector<float> vIn(uFrames, 0.0f);
    vIn[0] = 1.0f;
    std::vector<std::vector<float>> vBands{ size_t(lBands), std::vector<float>(uFrames) };
    // Runs in whole blocks, so uFrames must be a multiple of 256.
    for (size_t i = 0; i < uFrames; i += 256) {
        crossover.SetInput(0, vIn.data() + i);
        for (long b = 0; b < lBands; ++b)
            crossover.SetOutputForBand(0, b, vBands[size_t(b)].data() + i);
        procData.BeginBlock(256);
        crossover.Process();
    }
    return vBands;
}

static std::vector<float> SumOf(const std::vector<std::vector<float>>& vBands)
{
    // Needs at least one band, and bands no longer than the first.
    std::vector<float> vSum(vBands[0].size());
    for (const auto& v : vBands)
        for (size_t i = 0; i < v.size(); ++i)
            vSum[i] += v[i];
    return vSum;
}

TEST_CASE("Linear-phase crossover: bands add up to the delayed input and meet at -6 dB")
{
    CProcData procData(256, 48000.0f, 0.0004f);
    CLinearPhaseCrossover crossover(procData, 1, 3);
    crossover.SetFrequencyForIdx(0, 400.0f);
    crossover.SetFrequencyForIdx(1, 4000.0f);
    crossover.SetSlopeForIdx(0, 1.0f);
    crossover.SetSlopeForIdx(1, 1.0f);
    const auto vBands = Split(procData, crossover, 3);
    CHECK(std::abs(ResponsedB(vBands[0], 400.0) + 6.0) < 0.4);
    CHECK(std::abs(ResponsedB(vBands[2], 4000.0) + 6.0) < 0.4);
    // Three octaves above the boundary: 20 log10(1 + 8^4) = 72.2 dB. The same formula gives 6 dB
    // at the boundary itself.
    CHECK(std::abs(ResponsedB(vBands[0], 3200.0) + 72.2) < 6.0);
    const std::vector<float> vSum = SumOf(vBands);
    CHECK(crossover.GetDelay() == 576);
    std::vector<float> vDelayed(vSum.size(), 0.0f);
    vDelayed[576] = 1.0f;
    CHECK(Difference(vSum, vDelayed) < 1e-5f);

    crossover.SetMinPhase(true);
    crossover.SetGainForIdx(1, 2.0f);
    // The new mode and gain have to be in force from the first frame of the next impulse.
    crossover.Reset();
    const auto vMin = Split(procData, crossover, 3);
    CHECK(crossover.GetDelay() == 128);
    CHECK(std::abs(ResponsedB(vMin[0], 400.0) + 6.0) < 0.2);
    // 1265 Hz is the geometric middle of 400 and 4000 Hz. A gain of 2 adds 6 dB, and each
    // boundary, a factor of 3.16 away, takes 20 log10(1 + 1 / 100) = 0.086 dB, together 0.17.
    CHECK(std::abs(ResponsedB(vMin[1], 1265.0) - 6.0 + 0.17) < 0.2);
    CHECK(std::abs(ResponsedB(vMin[2], 12000.0)) < 0.3);
}

TEST_CASE("IIR crossover: bands meet at their level, and their sum is the all pass for parallel paths")
{
    using namespace MinimalPhaseCrossoverFilterTypes;
    for (const TOrder eOrder : { eSecondOrder, eFourthOrder })
        for (const float fFreq : { 0.0f, 1000.0f, 15000.0f }) {
            CAPTURE(int(eOrder));
            CAPTURE(fFreq);
            CProcData procData(256, 48000.0f, 0.0004f);
            CMinimalPhaseCrossoverFilter crossover(procData, 2, 2, eOrder);
            crossover.SetFrequencyForIdx(0, fFreq); // 0 is refused: the boundary stays at the bottom
            const auto vBands = Split(procData, crossover, 2);
            if (fFreq > 0.0f)
                CHECK(std::abs(ResponsedB(vBands[0], fFreq) + 6.02) < 0.05);
            const std::vector<float> vSum = SumOf(vBands);
            // A path beside the crossover gets the same impulse through ProcessAllpass and must
            // match the sum of the bands in phase as well as in level.
            std::vector<float> vPath(vSum.size(), 0.0f);
            vPath[0] = 1.0f;
            std::vector<float> vOther(256);
            for (size_t i = 0; i < vPath.size(); i += 256) {
                procData.BeginBlock(256);
                crossover.ProcessAllpass(0, vPath.data() + i, vPath.data() + i);
                crossover.ProcessAllpass(1, vOther.data(), vOther.data()); // leaves the first channel alone
            }
            CHECK(Difference(vSum, vPath) < 2e-6f);
            crossover.SetBypass(true);
            crossover.Reset();
            // Bypassed, the impulse comes out of the upper band unchanged and without delay.
            CHECK(Split(procData, crossover, 2)[1][0] == 1.0f);
        }
}
