/*
 * Tests the grain player on pulses that CPulseAnalyzer computes from the position alone, so place
 * and height of each are known. For each block the tests first cut the grains around the pulses
 * and then let the player render. The pulse rate of the output must follow the step buffer, and
 * its level tells which time was played.
 */
#include "Sound.h"
#include "dsp/oscillators/GrainPlayer.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <cmath>

// Knows the pitch: a pulse every 100 samples
class CPulseAnalyzer final : public CPeriodicityAnalyzer
{
public:
    void Process() override {}
    void Reset() override {}
    int GetNumChannels() override { return 1; }
    float GetUnvoicedStep() override { return 0.01f; }
    void CopyFromInputBuffer(float** ppOut, int, int iBufferPos, int iCount) override
    {
        // Peaks at multiples of 100, by the distance of -50 to 49 from the nearest; five samples
        // away e^-1 = 0.37 is left. With m_fRise at 1e-5 the pulse at 10000 is 1.1 high, so the
        // level works as a clock.
        for (int i = 0; i < iCount; ++i)
            ppOut[0][i] = std::exp(-0.04f * std::pow(float((iBufferPos + i + 50) % 100 - 50), 2.0f)) *
                          (1.0f + m_fRise * float(iBufferPos));
    }
    void DoIdentifyNote(bool) override {}
    int GetOptOffset() override { return 0; }
    void SetGrainSize(float) override {}
    void SetDelegate(CGrainCutterDelegate*) override {}
    double TimeModifiedPosition(double dPosition) override { return dPosition + m_dMapped; }

    float m_fRise = 0.0f; // of the pulses, per sample
    double m_dMapped = 0.0;
};

TEST_CASE("Grain player: the pitch is its own, the level stays, and standing still it says nothing")
{
    for (float fStep : { 0.01f, 0.02f, 0.0f }) {
        CAPTURE(fStep);
        CProcData data(512, 48000.0f, 32L);
        CPulseAnalyzer analyzer;
        CGrainCutter cutter(data, 1, &analyzer);
        CGrainPlayer player(data, cutter, false);
        std::vector<float> vOut(512), vOnes(16, 1.0f), vSteps(64, fStep), vAll;
        player.SetStepBuffer(vSteps.data());
        player.SetModulation(3, vOnes.data());
        player.SetOutput(0, vOut.data());
        long lMark = 100;
        for (int b = 0; b < 100; ++b) {
            data.BeginBlock(512);
            // The marks go on from block to block, and each grain reaches one period to both sides
            // of its mark, so neighbours overlap by half.
            for (; lMark < long(data.m_lTotalFrames) + 200; lMark += 100)
                cutter.CutGrain(int(lMark) - 100, double(lMark), double(lMark - 100), double(lMark + 100), false);
            player.Process();
            vAll.insert(vAll.end(), vOut.begin(), vOut.end());
        }
        long lRises = 0;
        float fPeak = 0.0f;
        for (size_t i = 10001; i < 50001; ++i) {
            // Counts a pulse once, where it passes 0.5 upwards. 40000 frames give 400 pulses at a
            // step of 0.01 and 800 at 0.02, with two more or less for the ends; a step of 0 must
            // give none.
            lRises += vAll[i - 1] < 0.5f && vAll[i] >= 0.5f;
            KeepLargest(fPeak, vAll[i]);
        }
        CHECK(std::abs(double(lRises) - 40000.0 * double(fStep)) <= (fStep > 0.0f ? 2.0 : 0.0));
        if (fStep > 0.0f)
            CHECK(fPeak == doctest::Approx(1.0f).epsilon(0.02));
    }
}

TEST_CASE("Grain player: plays the past when its input or the analyser says so")
{
    // The level expected is the shift times 1e-5: -9600 samples give -0.096, and both shifts
    // together, -14400 samples, give -0.144.
    const struct { char m_aWhat[30]; float m_fShift; double m_dMapped; float m_fLevel; } aCases[] = {
        { "now",                      0.0f,      0.0,    0.0f },
        { "9600 samples ago",         -9600.0f,  0.0,    -0.096f },
        { "the analyser's time",      0.0f,      -4800.0, -0.048f },
        { "both",                     -9600.0f,  -4800.0, -0.144f },
    };
    float fNow = 0.0f;
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        CProcData data(512, 48000.0f, 32L);
        CPulseAnalyzer analyzer;
        analyzer.m_fRise = 1e-5f;
        analyzer.m_dMapped = c.m_dMapped;
        CGrainCutter cutter(data, 1, &analyzer);
        CGrainPlayer player(data, cutter, false);
        std::vector<float> vOut(512), vOnes(16, 1.0f), vSteps(64, 0.01f), vShift(16, c.m_fShift);
        player.SetStepBuffer(vSteps.data());
        player.SetModulation(2, vShift.data());
        player.SetModulation(3, vOnes.data());
        player.SetOutput(0, vOut.data());
        long lMark = 100;
        float fPeak = 0.0f;
        for (int b = 0; b < 100; ++b) {
            data.BeginBlock(512);
            for (; lMark < long(data.m_lTotalFrames) + 200; lMark += 100)
                cutter.CutGrain(int(lMark) - 100, double(lMark), double(lMark - 100), double(lMark + 100), false);
            player.Process();
            // Overwritten by each block, so only the last one counts, by which time 14400 samples
            // of past exist.
            fPeak = *std::max_element(vOut.begin(), vOut.end());
        }
        // The case without a shift has to come first, as the others are measured against its peak.
        fNow = c.m_fLevel == 0.0f ? fPeak : fNow;
        CHECK(std::abs(fPeak - fNow - c.m_fLevel) < 0.005f);
    }
}
