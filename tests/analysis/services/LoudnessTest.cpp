/*
 * Checks loudness measuring, compression, a bank of band filters and a gain that follows a
 * reference, against levels computed by hand. Measure and bank take whole buffers, while the
 * analyzer runs block by block with its pointers set anew before each call. Results are read late
 * in the sound wherever filters or gains need time to settle. Tolerances are relative: doctest
 * scales epsilon by one plus the larger value, so 0.05 at -3 dB means 0.2 dB.
 */
#include "Sound.h"
#include "analysis/services/FilterBank.h"
#include "analysis/services/LoudnessAnalyzer.h"
#include "analysis/services/LoudnessMeasure.h"
#include <doctest/doctest.h>

TEST_CASE("Loudness measure: a sine at -23 dBFS")
{
    std::vector<float> vSine = Sine(48000 * 2, 997.0f, 0.0708f);
    std::vector<float> vInterleaved;
    for (const float f : vSine)
        vInterleaved.insert(vInterleaved.end(), { f, f });
    const long long llFrames = (long long)vSine.size();
    // A level of 0.0708 is a peak of -23 dB. One channel of it measures 3 dB less, and two add up
    // to -23, whether they come apart or interleaved.
    const struct
    {
        long lLayout;
        float *pLeft, *pRight;
        float fLoudness;
    } aCases[] = {
        { VXDSPLoudnessMeasure::kMono, vSine.data(), nullptr, -26.0f },
        { VXDSPLoudnessMeasure::kStereo, vSine.data(), vSine.data(), -23.0f },
        { VXDSPLoudnessMeasure::kInterleaved, vInterleaved.data(), nullptr, -23.0f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.lLayout);
        VXDSPLoudnessMeasure measure(48000.0f, c.lLayout, 1000);
        // Before any sound, the measure reports its floor.
        CHECK(measure.Loudness() == -70.0f);
        measure.Analyze(c.pLeft, c.pRight, llFrames);
        CHECK(measure.Loudness() == doctest::Approx(c.fLoudness).epsilon(0.003));
    }
}

TEST_CASE("Loudness measure: compression brings loud and soft passages together")
{
    std::vector<float> vLeft = Sine(96000, 500.0f, 0.5f);
    for (size_t i = 48000; i < vLeft.size(); ++i)
        vLeft[i] *= 0.1f;
    std::vector<float> vRight = vLeft;
    VXDSPLoudnessMeasure measure(48000.0f, VXDSPLoudnessMeasure::kStereo, 1024);
    measure.SetupCompressors(true);
    measure.ApplyCompression(vLeft.data(), vRight.data(), 96000, -10.0f);
    // Both peaks are taken at the end of their passage, where the compressor has had time to
    // settle. The ratio was 10 before.
    const float fRatio = Peak(vLeft, 40000, 48000) / Peak(vLeft, 88000);
    CHECK(fRatio < 6.0f);
    CHECK(fRatio > 2.0f);
    // Equal channels have to stay equal, so both get the same gain.
    CHECK(Difference(vLeft, vRight) == 0.0f);
}

TEST_CASE("Filter bank: neighbouring bands meet at -3 dB")
{
    VXDSPFilterBank bank(48000.0f, 40, 10, 10, 100.0f, 10000.0f);
    // Ten bands from 100 to 10000 Hz lie nine equal steps apart. Band 4.5, halfway between two
    // centres, is 100 * 100^(4.5 / 9) = 1000 Hz.
    const double dRatio = std::pow(100.0, 1.0 / 9.0);
    for (const auto& [dBand, dLevel] : { std::pair{ 4.0, 0.0 }, { 4.5, -3.0 }, { 6.5, -3.0 } }) {
        CAPTURE(dBand);
        std::vector<float> vSine = Sine(40 * 1024, float(100.0 * std::pow(dRatio, dBand)), 1.0f);
        // Each 1024 samples give a row of ten values; the last of the 40 rows is read.
        const float* pPeaks = bank.Process(vSine.data(), 40) + 39 * 10;
        const double dLower = 20.0 * std::log10(double(pPeaks[int(dBand)]));
        CHECK(dLower == doctest::Approx(dLevel).epsilon(0.05));
        if (dLevel < 0.0)
            CHECK(20.0 * std::log10(double(pPeaks[int(dBand) + 1])) == doctest::Approx(dLevel).epsilon(0.05));
    }
    VXDSPFilterBank slow(32000.0f, 40, 10, 10, 100.0f, 16000.0f); // the last band is where sound ends
    CHECK(Largest(0, 400, [p = slow.Process(Noise(40 * 1024).data(), 40)](size_t i) { return p[i]; }) < 2.0f);
    std::vector<float> vRow(30);
    // The 1000 samples left over don't fill a row, so there are three.
    CHECK(bank.Process(Noise(1024 * 3 + 1000).data(), 1024 * 3 + 1000, vRow.data(), 3) == 3);
}

TEST_CASE("Loudness analyzer: the gain follows the reference")
{
    const std::vector<float> vNoise = Noise(96000, 0.25f), vOther = Noise(96000, 0.25f, 5);
    // The two noises differ but are equally loud. Doubling the main one asks for about -6 dB,
    // which the range of 3 dB cuts to exactly -3.
    const struct
    {
        float fMain, fReference, fRange, fLowest, fHighest;
    } aCases[] = {
        { 1.0f, 1.0f, 12.0f, -1.0f, 1.0f }, { 2.0f, 1.0f, 24.0f, -5.0f, -2.0f }, { 2.0f, 1.0f, 3.0f, -3.0f, -3.0f },
        { 0.5f, 1.0f, 24.0f, 0.3f, 2.0f },  { 2.0f, 0.0f, 24.0f, 0.0f, 0.0f }, // no reference: nothing to follow
    };
    for (const auto& c : aCases) {
        CAPTURE(c.fMain);
        CAPTURE(c.fReference);
        CProcData procData(512, 48000.0f, 1L);
        CLoudnessAnalyzer analyzer(procData, 20);
        analyzer.SetGainRange(c.fRange);
        analyzer.SetGainTimes(50.0f, 50.0f);
        std::vector<float> vMain(vNoise), vReference(vOther), vOut(vMain.size());
        for (float& f : vMain)
            f *= c.fMain;
        for (float& f : vReference)
            f *= c.fReference;
        for (size_t i = 0; i + 333 <= vMain.size(); i += 333) { // no whole lanes either
            procData.BeginBlock(333);
            analyzer.SetInput(0, &vMain[i]);
            analyzer.SetInputA(0, &vReference[i]);
            analyzer.SetOutput(0, &vOut[i]);
            analyzer.Process();
        }
        CHECK(analyzer.GetGainDb() >= c.fLowest);
        CHECK(analyzer.GetGainDb() <= c.fHighest);
        // Where the gain is known exactly, the output has to show it: -3 dB is a factor of 0.708.
        if (c.fLowest == c.fHighest)
            CHECK(vOut[95000] / vMain[95000] == doctest::Approx(std::pow(10.0, c.fLowest / 20.0)).epsilon(0.01));
    }
}
