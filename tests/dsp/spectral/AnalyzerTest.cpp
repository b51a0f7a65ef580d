/*
 * Sends known signals through the spectrum analyzer, the analyzer band and the level meter and
 * compares the readings with values that can be worked out by hand. A node reads its input through
 * the pointer given to SetInput, so for each block the buffer is filled first, then BeginBlock
 * sets the length and Process runs. Readings depend on what ran before, so the steps within a test
 * case have a fixed order.
 */
#include "dsp/spectral/AnalyzerBand.h"
#include "dsp/spectral/SpectrumAnalyzer.h"
#include "platform/Preferences.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <cfloat>
#include <cmath>

namespace {
constexpr float kFs = 48000.0f;

// Runs a sine through a node in blocks, from sample lFrom on
struct TSine
{
    float fHz, fLevel;
    // lBlock may not exceed the 512 samples of aBlock. lNext runs on across blocks and Run calls,
    // so the phase stays unbroken when fLevel changes in between.
    long lBlock = 500, lNext = 0;
    float aBlock[512] = {};
    void Run(CProcData& data, CGen& node, long lFrames)
    {
        for (long n; lFrames > 0; lFrames -= n) {
            n = std::min(lFrames, lBlock);
            for (long i = 0; i < n; ++i)
                aBlock[i] = fLevel * float(std::sin(2.0 * M_PI * fHz / kFs * double(lNext++)));
            data.BeginBlock(n);
            node.Process();
        }
    }
};
}

TEST_CASE("Spectrum analyzer: a full-scale sine reads 0 dB, peaks fall, displays follow their table")
{
    PrefsUseMemoryStore();
    CProcData data(512, kFs, 8L);
    for (long lOrder : { 12L, 10L }) {
        CAPTURE(lOrder);
        CSpectrumAnalyzer analyzer(data, 2, 5, 12);
        CHECK((analyzer.SetOrder(lOrder) && !analyzer.SetOrder(13) && !analyzer.SetOrder(0) &&
               !analyzer.SetWindowType(2)));
        const float fBin = kFs / float(1 << lOrder);
        // Exact bin centres: at order 12 a bin is 48000 / 4096 = 11.72 Hz wide, which puts the
        // sine at 1171.9 Hz.
        const float aHz[5] = { 0.0f, 99 * fBin, 100 * fBin, 101 * fBin, 30000.0f };
        analyzer.SetFrequencyTable(aHz);
        float aGraph[5];
        CHECK(analyzer.GetGraphData(0, 0, aGraph, 5) == 5);
        CHECK(aGraph[2] == -FLT_MAX); // nothing measured yet
        CHECK(analyzer.GetGraphData(0, 2, aGraph, 5) == 0);
        TSine sine{ 100 * fBin, 1.0f, lOrder == 12 ? 64 : 500 }; // in short blocks the channels take turns
        analyzer.SetInput(1, sine.aBlock);
        sine.Run(data, analyzer, 200000); // until the traces of its start have fallen
        CHECK(analyzer.HasAnalysed());
        analyzer.GetGraphData(0, 1, aGraph, 5);
        // The window in force at first halves a sine in its own bin, 20 log10(0.5) = -6.02 dB, and
        // leaves a quarter in the bin beside it, -12.04 dB.
        CHECK(aGraph[2] == doctest::Approx(-6.02).epsilon(0.01));
        CHECK(aGraph[1] == doctest::Approx(-12.04).epsilon(0.01));
        CHECK(aGraph[4] < -100.0f); // above half the sample rate: its bin
        CHECK(analyzer.GetSpectrumGraph(5, -1, 0)[2] == aGraph[2]);
        CHECK(analyzer.GetSpectrumGraph(4, -1, 0) == nullptr);

        analyzer.SetWindowType(0);
        sine.Run(data, analyzer, 1 << lOrder);
        CHECK(analyzer.GetSpectrumGraph(5, 1)[2] == doctest::Approx(0.0).epsilon(0.01));
        sine.fLevel = 0.0f;
        sine.Run(data, analyzer, (1 << lOrder) + 24000);
        // The trace falls by 30 dB per second: at order 12, (4096 + 24000) / 48000 = 0.585 s bring
        // it to -17.6 dB.
        CHECK(analyzer.GetSpectrumGraph(5, 1)[2] ==
              doctest::Approx(-30.0 * ((1 << lOrder) + 24000) / kFs).epsilon(0.03));
    }
}

TEST_CASE("Spectrum analyzer: averages of power and of level, kept after stopping")
{
    CProcData data(512, kFs, 8L);
    CSpectrumAnalyzer analyzer(data, 1, 0, 8);
    analyzer.SetWindowType(0);
    analyzer.SetOverlap(1);
    std::vector<float> bins(129);
    float* pBins = bins.data();
    CHECK(analyzer.GetAveragedSpectrum(129, &pBins) == 0);
    for (long lMode : { 1L, 2L }) {
        analyzer.SetAverageMode(lMode);
        analyzer.StartAveraging();
        TSine sine{ kFs / 16.0f, 1.0f };
        analyzer.SetInput(0, sine.aBlock);
        sine.Run(data, analyzer, 256);
        sine.fLevel = 2.0f;
        sine.Run(data, analyzer, 256);
        analyzer.StopAveraging();
        sine.Run(data, analyzer, 256);
        CHECK(analyzer.GetAveragedSpectrum(128, &pBins) == 0);
        CHECK(analyzer.GetAveragedSpectrum(129, &pBins) == 129);
        // One spectrum of level 1 and one of level 2 went in. Mode 1 averages power, sqrt((1 + 4)
        // / 2) = 1.581 or 3.98 dB; mode 2 averages the levels in dB, sqrt(1 * 2) = 1.414 or 3.01
        // dB.
        CHECK(bins[16] == doctest::Approx(lMode == 1 ? std::sqrt(2.5) : std::sqrt(2.0)).epsilon(1e-3));
        analyzer.GetAveragedSpectrum_dB(129, &pBins);
        CHECK(bins[16] == doctest::Approx(lMode == 1 ? 3.98 : 3.01).epsilon(0.02));
    }
    analyzer.SetAverageMode(1);
    // With overlapping spectra, the first one after the restart could still reach back into the
    // loud sine. The exact 0 expected below rules that out.
    analyzer.SetOverlap(2);
    TSine loud{ kFs / 16.0f, 1.0f }, silence{ kFs / 16.0f, 0.0f };
    analyzer.SetInput(0, loud.aBlock);
    loud.Run(data, analyzer, 256);
    analyzer.StartAveraging(); // what came before is not in it
    analyzer.SetInput(0, silence.aBlock);
    silence.Run(data, analyzer, 256);
    CHECK((analyzer.GetAveragedSpectrum(129, &pBins) == 129 && bins[16] == 0.0f));
    analyzer.SetOverlap(1);
    analyzer.StartAveraging();
    std::vector<float> bad(256, NAN); // counts as silence
    analyzer.SetInput(0, bad.data());
    data.BeginBlock(256);
    analyzer.Process();
    CHECK((analyzer.GetAveragedSpectrum(129, &pBins) == 129 && bins[16] == 0.0f));
    analyzer.SetAverageMode(0);
    CHECK(analyzer.GetAveragedSpectrum(129, &pBins) == 0);
}

TEST_CASE("Spectrum analyzer: an average over hours is as exact as one over seconds")
{
    CProcData data(512, kFs, 8L);
    CSpectrumAnalyzer analyzer(data, 1, 0, 1);
    analyzer.SetWindowType(0);
    analyzer.SetOverlap(1);
    std::vector<float> block(512, 1.1f);
    analyzer.SetInput(0, block.data());
    analyzer.StartAveraging();
    data.BeginBlock(512);
    float aBins[2], *pBins = aBins;
    // Order 1 makes spectra of two samples, 256 per block. A plain float sum would drift here:
    // near 6 million its steps are 0.5, so adding 1.21 would add just 1.
    for (int i = 0; i < 20000; ++i) // 5 million spectra
        analyzer.Process();
    CHECK(analyzer.GetAveragedSpectrum(2, &pBins) == 2);
    const float fLong = aBins[0];
    analyzer.ResetAveraging();
    analyzer.Process();
    analyzer.GetAveragedSpectrum(2, &pBins);
    CHECK(fLong == doctest::Approx(aBins[0]).epsilon(1e-5));
}

TEST_CASE("Analyzer band: passes its band, whatever it was before")
{
    CProcData data(512, kFs, 8L);
    // A bandwidth of -n means 1/n octave around 1000 Hz. A third octave ends at 1000 * 2^(1/6) =
    // 1122.46 Hz and a full one at 1000 * 2^(1/2) = 1414.21 Hz, both at half power, -3.01 dB.
    const struct { CAnalyzerBand::TFilterType eType; float fBandwidth, fHz, fdB; } aCases[] = {
        {CAnalyzerBand::eBandPass, -3.0f, 1000.0f, 0.0f}, {CAnalyzerBand::eBandPass, -3.0f, 1122.46f, -3.01f}, {CAnalyzerBand::eBandPass, -3.0f, 2000.0f, -48.8f},
        {CAnalyzerBand::eBandPass, -1.0f, 1414.21f, -3.01f},
        {CAnalyzerBand::eLowPass, -3.0f, 100.0f, 0.0f}, {CAnalyzerBand::eLowPass, -3.0f, 1000.0f, -3.01f}, {CAnalyzerBand::eLowPass, -3.0f, 2000.0f, -24.3f},
        {CAnalyzerBand::eHighPass, -3.0f, 10000.0f, 0.0f}, {CAnalyzerBand::eHighPass, -3.0f, 1000.0f, -3.01f}, {CAnalyzerBand::eHighPass, -3.0f, 500.0f, -24.2f},
    };
    CAnalyzerBand band(data, 3); // one for all: earlier settings must not shine through
    for (const auto& test : aCases) {
        CAPTURE(test.fHz);
        CAPTURE(int(test.eType));
        band.SetRelBandwidth(test.fBandwidth);
        band.SetFilterType(test.eType);
        band.SetRMSMode(1);
        band.Reset();
        band.GetRMS();
        // A peak of sqrt(2) gives the sine an RMS of 1, which reads 0 dB. The NaN level turns
        // every sample of the other block into NaN.
        TSine bad{ test.fHz, NAN }, sine{ test.fHz, float(M_SQRT2) };
        band.SetInput(0, bad.aBlock); // does not stay
        band.SetInput(2, sine.aBlock);
        bad.Run(data, band, 500);
        band.SetInput(0, sine.aBlock);
        sine.Run(data, band, 24000);
        CHECK(band.GetRMS() == doctest::Approx(test.fdB).epsilon(0.01).scale(10));
    }
    band.SetFilterType(CAnalyzerBand::eBandPass);
    band.SetCenterFrequency(0.6f * kFs); // the highest band that there is, and stable
    // The buffers bound inside the loop no longer exist, so inputs 0 and 2 need new ones before
    // the band runs again.
    TSine sine{ 1000.0f, 1.0f };
    band.SetInput(0, sine.aBlock);
    band.SetInput(2, sine.aBlock);
    sine.Run(data, band, 24000);
    CHECK(band.GetAndResetPeak() < 6.0f);
}

TEST_CASE("Level meter: decay, hold, restarts and margins")
{
    constexpr long kBlock = 2000; // 0.1 s
    CProcData data(kBlock, 20000.0f, 8L);
    CLevelMeter meter(data, 2, true);
    std::vector<float> block(kBlock);
    meter.SetInput(0, block.data());
    CHECK(meter.GetMargin() == 1e30f);
    // In a block of 0.1 s the peak falls by 2 dB and the hold value by 1 dB, the latter one block
    // later: peak -6.02, -8.02, -10.02, hold -6.02, -6.02, -7.02.
    meter.m_fPeakDecay = 20.0f;
    meter.m_fHoldTime = 0.0f;
    meter.m_fHoldDecay = 10.0f;
    const auto run = [&](float f) {
        block[100] = f;
        data.BeginBlock(kBlock);
        meter.Process();
    };
    run(-0.5f);
    CHECK(meter.GetMargin() == doctest::Approx(6.0206));
    CHECK(meter.GetPeak() == doctest::Approx(-6.0206));
    run(0.0f);
    CHECK(meter.GetPeak() == doctest::Approx(-8.0206));
    CHECK(meter.GetPeakHold() == doctest::Approx(-6.0206));
    run(0.0f);
    CHECK(meter.GetPeakHold() == doctest::Approx(-7.0206));
    CHECK(meter.GetAndResetPeak() == doctest::Approx(-10.0206));
    CHECK(meter.GetAndResetPeak() == -1e30f);
    run(0.0f);
    CHECK(meter.GetPeak() == -1e30f);

    run(INFINITY); // falls like any other peak
    const float fHigh = meter.GetPeak();
    run(0.0f);
    // This needs a finite reading: infinity less 2 is still infinity, and the difference of two
    // infinities is NaN, which fails.
    CHECK(meter.GetPeak() == doctest::Approx(fHigh - 2.0f));
    meter.GetAndResetPeak();

    // A sine at a quarter of the rate whose samples all miss its peaks
    for (size_t i = 0; i < block.size(); ++i)
        block[i] = float(std::sin(M_PI / 2 * double(i) + M_PI / 4));
    data.BeginBlock(kBlock);
    meter.Process();
    // The samples are all +0.707 or -0.707, and 20 log10(0.707) = -3.01 dB, although the wave
    // itself reaches 1.
    CHECK(meter.GetAndResetPeak() == doctest::Approx(-3.01).epsilon(0.01));
    meter.SetISP(true);
    data.BeginBlock(kBlock);
    meter.Process();
    data.BeginBlock(kBlock);
    // Drops the peak of the first block measured between samples, where the signal sets in
    // abruptly. The block holds 500 whole periods, so its repetition joins on without a jump.
    meter.GetAndResetPeak();
    meter.Process();
    CHECK(std::abs(meter.GetPeak()) < 0.3f);
}
