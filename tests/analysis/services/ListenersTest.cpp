/*
 * Feeds made-up sounds to a gap filler, a meter, a peak finder and a similarity analyzer, and
 * compares the results with bounds that follow from how the sounds were built. The first three
 * carry state from one call to the next, so their sound goes in from front to back. The similarity
 * analyzer gets two whole buffers and a window length instead. Each test builds its own objects
 * and shares nothing with the others.
 */
#include "Sound.h"
#include "analysis/services/GapFiller.h"
#include "analysis/services/MeteringService.h"
#include "analysis/services/PeakFinder.h"
#include "analysis/services/SimilarityAnalyzer.h"
#include <doctest/doctest.h>

TEST_CASE("Gap filler: a sine goes on through gaps that follow each other")
{
    const std::vector<float> vSine = Sine(12 * 256, 300.0f, 0.5f);
    std::vector<float> vOut = vSine;
    const auto pService = VXDSPGapFillerService::Create(256, 2);
    REQUIRE(pService);
    for (size_t b = 0; b < 12; ++b) {
        const bool bGap = b == 4 || b == 6 || b == 7; // one good block between the first two
        // Zeroed before the call, so the sine in the gap has to come from what the service heard
        // in earlier blocks.
        if (bGap)
            std::fill_n(&vOut[b * 256], 256, 0.0f);
        pService->Process(&vOut[b * 256], 256, 1, bGap);
    }
    CHECK(LargestJump(vOut) < 1.5f * LargestJump(vSine));
    // A fade into silence could pass the check for jumps, so the gap must hold sound as well.
    CHECK(Peak(vOut, 4 * 256, 5 * 256) > 0.2f);
    // Block 8, right after the last gap, may still differ; blocks 9 to 11 must be the input bit
    // for bit.
    CHECK(std::equal(vOut.begin() + 9 * 256, vOut.end(), vSine.begin() + 9 * 256));
    CHECK_FALSE(pService->SetMode(VXDSPGapFillerService::eFillMode(3)));
    VXDSPGapFillerService::Destroy(pService);
}

TEST_CASE("Metering service: loudness and the peaks between samples, whatever the block length")
{
    std::vector<float> vSine(96000); // a quarter of the rate, its samples 3 dB below its peaks
    for (size_t i = 0; i < vSine.size(); ++i)
        vSine[i] = 0.5f * float(std::sin(M_PI * (0.5 * double(i) + 0.25)));
    float* apChannels[] = { vSine.data(), vSine.data() };
    // All 96000 frames go in with one call, more than the first two of these limits.
    for (const long lMaxFrames : { 100L, 8192L, 1000000L }) {
        CAPTURE(lMaxFrames);
        VXDSPMeteringService meter(2, 48000.0f, lMaxFrames, 15);
        CHECK(meter.GetMaxTruePeakValueOfAllChannels() == -240.0f);
        std::fill_n(vSine.begin() + 90000, 6000, 0.0f); // the loudest part isn't the last one
        meter.Process(apChannels, 2, 96000);
        float afPeaks[2];
        meter.GetLastTruePeakValues(afPeaks);
        // The samples reach only 0.5 * 0.707 = 0.354, or -9 dB; the wave between them reaches 0.5,
        // or -6.02 dB.
        CHECK(afPeaks[1] == doctest::Approx(-6.02f).epsilon(0.03));
        CHECK(meter.GetMaxShortTerm() > -10.0f);
        CHECK(meter.GetIntegrated() == doctest::Approx(-2.7f).epsilon(0.05)); // 4 dB of weighting up there
        meter.Reset();
        CHECK(meter.GetMaxMomentary() == -100.0f);
    }
}

TEST_CASE("Peak finder: the strongest partial near the hint")
{
    CProcData procData(512, 48000.0f, 1L);
    CPeakFinder finder(procData, 1000, 13);
    std::vector<float> vSound = Sum(Sine(48000, 1020.0f, 0.1f), Sine(48000, 3000.0f, 0.5f));
    finder.SetHintFreq(1013.0f);
    finder.SetSearching(true);
    finder.Reset();
    for (size_t i = 0; i + 500 <= vSound.size(); i += 500) {
        // Asked before the block goes in: after 24000 samples there is no result yet, after 24500
        // there is one.
        CHECK((finder.NewPeak() > 0.0f) == (i > 24000));
        procData.BeginBlock(500);
        finder.SetInput(0, &vSound[i]);
        finder.Process();
    }
    CHECK(finder.NewPeak() == doctest::Approx(1020.0f).epsilon(0.01));
}

TEST_CASE("Similarity: by peaks, bands and resonators")
{
    std::vector<float> a = Sine(48000, 500.0f, 0.8f);
    std::vector<float> vHalf(a), vOther = Sine(48000, 3000.0f, 0.8f);
    for (float& f : vHalf)
        f *= 0.5f;
    // Peaks compare level and not pitch, so 3000 Hz scores like the same sound, and only the bands
    // tell it apart.
    const struct
    {
        bool bPeaks;
        int iBands, iResonators;
        std::vector<float>& b;
        float fLow, fHigh;
    } aCases[] = {
        { true, 0, 0, a, 1.0f, 1.0f },       { true, 0, 0, vHalf, 0.59f, 0.61f }, { true, 0, 0, vOther, 0.99f, 1.0f },
        { false, 8, 0, vOther, 0.0f, 0.1f }, { true, 8, 12, a, 1.0f, 1.0f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.iBands);
        CAPTURE(c.fLow);
        CProcData procData(1000, 48000.0f, 1L);
        CSimilarityAnalyzer analyzer(procData, c.bPeaks, c.iBands, c.iResonators);
        for (const float fWindow : { 0.25f, 0.005f }) { // longer and shorter than a block
            analyzer.SetBufferInfo(a.data(), c.b.data(), fWindow, 48000);
            const float f = analyzer.CalcComplete();
            CHECK(f >= c.fLow - 1e-4f);
            CHECK(f <= c.fHigh + 1e-4f);
        }
    }
}
