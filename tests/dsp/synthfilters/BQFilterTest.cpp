/*
 * Checks the biquad filter on two levels: the coefficients of single designs through their
 * computed frequency response, and the running CBQFilter through the sound it makes of impulses,
 * tones and damaged input. The running tests share one pattern: set mode and cutoff, point the
 * filter at input and output buffers, announce the block length with BeginBlock, then call
 * Process. The last test takes its filter from CMMFilterCache and looks at a stepped output
 * instead of a gain.
 */
#include "Sound.h"
#include "ToneProbe.h"
#include "dsp/synthfilters/BQFilter.h"
#include "dsp/synthfilters/MMFilterCache.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <complex>

static double GainDB(const CBQFilter::TSection& s, double dRel)
{
    // This is the delay of one sample, so z * z below is two samples. The frequency is in cycles
    // per sample: 1000 Hz at 48 kHz is 1/48.
    const std::complex<double> z = std::polar(1.0, -2.0 * M_PI * dRel);
    const std::complex<double> h = (s.m_dB0 + s.m_dB1 * z + s.m_dB2 * z * z) / (1.0 + s.m_dA1 * z + s.m_dA2 * z * z);
    // The small term keeps the logarithm finite at a perfect notch, where the result bottoms out
    // at -240 dB.
    return 20.0 * std::log10(std::abs(h) + 1e-12);
}

TEST_CASE("Biquad filter type: designs have the gains they are named for")
{
    const float fFs = 48000.0f;
    // Expected values follow from the parameters: a Q of 4 gives 20 * log10(4) = 12.04 dB at the
    // cutoff, a factor of 2 gives 6.02 dB, and a band two octaves wide around 1000 Hz has its
    // lower edge at 500 Hz. The cut at 14 kHz tests a design in the upper part of the range below
    // 24 kHz.
    const struct { char m_aWhat[32]; CBQFilter::TSection m_Section; double m_dFreq, m_dDB; } aCases[] = {
        { "low-pass at DC",          CBQFilter::LowPass(fFs, 1000.0f, { 1.0, true }),                 1.0,     0.0 },
        { "low-pass at Q 4",         CBQFilter::LowPass(fFs, 1000.0f, { 4.0, true }),                 1000.0, 12.04 },
        { "high-pass above",         CBQFilter::HighPass(fFs, 1000.0f, { 1.0, true }),                20000.0, 0.0 },
        { "band-pass in the middle", CBQFilter::BandPass(fFs, 1000.0f, 1.0f),                         1000.0,  0.0 },
        { "band-pass at its edge",   CBQFilter::BandPass(fFs, 1000.0f, 2.0f),                         500.0,  -3.0 },
        { "formant peak",            CBQFilter::BandPassConstantSkirt(fFs, 1000.0f, 1.0f, 2.0f),      1000.0,  6.02 },
        { "all-pass",                CBQFilter::AllPass(fFs, 1000.0f, { 1.0, false }),                3000.0,  0.0 },
        { "peak",                    CBQFilter::PeakingEQ(fFs, 1000.0f, 1.0f, 12.0f),                 1000.0, 12.0 },
        { "matched boost",           CBQFilter::PeakingEQMatched(fFs, 1000.0f, 1.0f, 12.0f, false),   1000.0, 12.0 },
        { "matched boost, far off",  CBQFilter::PeakingEQMatched(fFs, 1000.0f, 1.0f, 12.0f, false),   20.0,    0.0 },
        { "matched cut",             CBQFilter::PeakingEQMatched(fFs, 1000.0f, 1.0f, -12.0f, false),  1000.0, -12.0 },
        { "matched cut, high",       CBQFilter::PeakingEQMatched(fFs, 14000.0f, 1.0f, -12.0f, false), 14000.0, -12.0 },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        CHECK(std::abs(GainDB(c.m_Section, c.m_dFreq / fFs) - c.m_dDB) < 0.35);
    }
}

TEST_CASE("Biquad filter type: an exact zero in the output leaves the filter's memory alone")
{
    // A peak of 0 dB is a wire, however resonant its section
    CProcData procData(512, 48000.0f, 32L);
    CBQFilter filter(procData, 1, 20.0f, 20000.0f, false, 0);
    filter.SetMode(CBQFilter::kPeaking);
    filter.SetCutoff(0.5f);
    filter.SetResonance(0.5f);
    float aIn[512] = {}, aOut[512];
    // After this single sample the output has to be exactly zero although the memory still holds
    // the impulse. Taking that zero for silence and dropping part of the memory would unbalance
    // the terms that cancel each other, and the ringing would show in the difference.
    aIn[0] = 1.0f;
    filter.SetInput(0, aIn);
    filter.SetOutput(0, aOut);
    procData.BeginBlock(512);
    filter.Process();
    float fDifference = 0.0f;
    for (int i = 0; i < 512; ++i)
        KeepLargest(fDifference, aOut[i] - aIn[i]);
    CHECK(fDifference < 1e-4f);
}

TEST_CASE("Biquad filter type: a new cutoff is heard, in every mapping, and bad input does not stay")
{
    for (long lCompatMode : { 0L, 1L, 2L }) {
        CAPTURE(lCompatMode);
        CProcData procData(512, 48000.0f, 32L);
        CBQFilter filter(procData, 1, 20.0f, 20000.0f, false, lCompatMode);
        filter.SetMode(CBQFilter::kLowPass);
        filter.SetCutoff(1.0f);
        // The buffers are set again on each call because the caller chooses them; the frame count
        // goes unused since procData already knows it.
        const auto Process = [&](float* pIn, float* pOut, long) {
            filter.SetInput(0, pIn);
            filter.SetOutput(0, pOut);
            filter.Process();
        };
        CHECK(ToneGain(procData, 5000.0, Process) > 0.9);
        // NaN and infinity come first and zeros follow. If either stayed in the memory, the gain
        // measured afterwards would be no number and fail its comparison.
        float aBad[512] = { NAN, INFINITY }, aOut[512];
        procData.BeginBlock(512);
        Process(aBad, aOut, 512);
        // In mapping 0 this is 20 * 1000^0.4 = 317 Hz, about four octaves below the tone.
        filter.SetCutoff(0.4f);
        CHECK(ToneGain(procData, 5000.0, Process) < 0.02);
    }
}

TEST_CASE("Biquad filter type: a cutoff that drops at once doesn't bang, in any mode")
{
    for (long lMode = 0; lMode < 12; ++lMode) {
        CAPTURE(lMode);
        CProcData procData(512, 48000.0f, 32L);
        CBQFilter filter(procData, 1, 20.0f, 20000.0f, false, 0);
        filter.SetMode(lMode);
        filter.SetResonance(0.5f);
        // 2062.5 Hz makes 22 periods in 512 samples, so repeating the buffer adds no step of its
        // own.
        std::vector<float> vIn = Sine(512, 2062.5f, 1.0f), vOut(512); // whole periods
        float fPeak = 0.0f;
        filter.SetInput(0, vIn.data());
        filter.SetOutput(0, vOut.data());
        for (long b = 0; b < 100; ++b) {
            // From about 10 kHz straight to 20 Hz, with 80 blocks left for a late burst to show.
            filter.SetCutoff(b < 20 ? 0.9f : 0.0f);
            procData.BeginBlock(512);
            filter.Process();
            fPeak = std::max(fPeak, Peak(vOut));
        }
        CHECK(fPeak < 3.5f); // some modes raise it by 12 dB
    }
}

TEST_CASE("Downsampler: steps of window averages")
{
    CProcData procData(64, 48000.0f, 32L);
    CMMFilterCache cache;
    CMMFilterType* pFilter = cache.GetFilter(eType_Downsample, procData, 1, 20.0f, 20000.0f, false, 0);
    pFilter->SetCutoff(float(std::log10(6000.0 / 20.0) / 3.0)); // windows of 4 samples
    float aIn[64], aOut[64];
    for (int i = 0; i < 64; ++i)
        aIn[i] = float(i);
    pFilter->SetInput(0, aIn);
    pFilter->SetOutput(0, aOut);
    procData.BeginBlock(64);
    pFilter->Process();
    // On a ramp each window has a different average, so dropping equal neighbours leaves one value
    // per window: 64 / 4 = 16, give or take one for where the windows begin.
    std::vector<float> vSteps(aOut, aOut + 64);
    vSteps.erase(std::unique(vSteps.begin(), vSteps.end()), vSteps.end());
    CHECK(vSteps.size() >= 15);
    CHECK(vSteps.size() <= 17);
    // The last window, samples 60 to 63, averages 61.5; the tolerance is the rise from one window
    // to the next.
    CHECK(std::abs(aOut[63] - 61.5f) < 4.0f);
}
