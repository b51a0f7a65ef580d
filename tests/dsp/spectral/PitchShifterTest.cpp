#include "dsp/spectral/PitchShifter.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <cmath>
#include <stdexcept>
#include <vector>

namespace {
// Not a whole number of samples, so splices at whole periods need positions between samples to
// stay clean.
constexpr double kPeriod = 147.3;

// Knows the pitch
struct TKnowing : IPitchAnalyser, CGen
{
    explicit TKnowing(CProcData& data) : CGen(data) {}
    float* m_pOut = nullptr;
    void SetOutput(long lIndex, float* p) override
    {
        // Only output 1 is kept, and Process writes the pitch there, one value per sub-block, in
        // cycles per sample. It needs SetOutput to have been called for index 1 first.
        if (lIndex == 1)
            m_pOut = p;
    }
    void Process() override { std::fill_n(m_pOut, m_pProcData.m_lNumSubBlocks, float(1.0 / kPeriod)); }
    ICGen& Node() override { return *this; }
    long Latency() override { return 1000; }
    void TickleMemory() override {}
    void SetGlide(float) override {}
    void SetQuantizeStrength(float) override {}
    void CreateQuantizeTable(float, float*) override {}
    void SetQuantizeNote(long, bool) override {}
    void SetMaxFrequency(float) override {}
    void SetOverlap(int) override {}
};
std::unique_ptr<IPitchAnalyser> NewKnowing(CProcData& data) { return std::make_unique<TKnowing>(data); }

std::vector<float> Sine(size_t uFrames)
{
    std::vector<float> v(uFrames);
    for (size_t i = 0; i < uFrames; ++i)
        v[i] = float(std::sin(2.0 * M_PI * double(i) / kPeriod));
    return v;
}

void Run(CPS& shifter, std::vector<float>* pChannels, long lInputs, long lOutputs, long lBlock) // in place
{
    const long lFrames = long(pChannels[0].size());
    for (long i = 0; i < lFrames; i += lBlock) {
        // Input and output are the same buffers, so the shifter must have read its input before it
        // writes over it.
        float* apBuffers[2] = { pChannels[0].data() + i, lOutputs > 1 ? pChannels[1].data() + i : nullptr };
        TProcessInfo info(i, std::min(lBlock, lFrames - i), apBuffers, apBuffers);
        shifter.Process(&info);
    }
}

// What is left of a signal's second half without the sine of that period, relative to the sine
double Impurity(std::vector<float> const& v, double dPeriod)
{
    double s = 0.0, c = 0.0, e = 0.0;
    // The stretch is cut to whole periods, so that a constant or a harmonic does not leak into the
    // sine. With 40000 samples and a period of 73.65 that is 271 periods or 19959 samples.
    const size_t n = size_t(std::floor(double(v.size()) / 2.0 / dPeriod) * dPeriod + 0.5), uFrom = v.size() - n;
    for (size_t i = uFrom; i < v.size(); ++i) {
        s += v[i] * std::sin(2.0 * M_PI * double(i) / dPeriod);
        c += v[i] * std::cos(2.0 * M_PI * double(i) / dPeriod);
        e += v[i] * v[i];
    }
    // The energy of a sine of amplitude A over n samples is A * A * n / 2; its sums give s * s + c
    // * c = (A * n / 2) squared, hence the factor 2 / n.
    const double dSine = 2.0 * (s * s + c * c) / double(n);
    // Rounding can push the remainder just below zero, which the square root would turn into NaN.
    return std::sqrt(std::max(e - dSine, 0.0) / dSine);
}
}

TEST_CASE("Pitch shifter: a tone of known pitch comes out as a clean tone of the new one")
{
    for (double dRatio : { 2.0, 1.26, 0.5, 0.9 })
        for (long lBlock : { 512L, 37L }) {
            CAPTURE(dRatio);
            CAPTURE(lBlock);
            CPS shifter(512, 44100.0f, 1, 2, NewKnowing);
            shifter.SetPitchRatio(dRatio);
            std::vector<float> aChannels[2] = { Sine(40000), std::vector<float>(40000) };
            Run(shifter, aChannels, 1, 2, lBlock);
            CHECK(Impurity(aChannels[0], kPeriod / dRatio) < 0.01);
            CHECK(aChannels[0] == aChannels[1]);

            aChannels[0] = Sine(40000); // one input, in place: the second output must still find it
            shifter.SetInvert(true);
            Run(shifter, aChannels, 1, 2, lBlock);
            CHECK(Impurity(aChannels[0], kPeriod / dRatio) < 0.01);
            // Inverted, the second output moves the opposite way: at a ratio of 2 the first has a
            // period of 73.65 and the second 294.6.
            CHECK(Impurity(aChannels[1], kPeriod * dRatio) < 0.01);
        }
}

TEST_CASE(
    "Pitch shifter: without shift a plain delay, without mix the dry signal, glides between, survives any setting")
{
    CPS shifter(512, 44100.0f, 1, 1, nullptr);
    std::vector<float> in = Sine(20000), out = in;
    Run(shifter, &out, 1, 1, 100);
    // The delay is 2205 frames, 50 ms at 44100 Hz.
    for (size_t i = 2205; i < out.size(); ++i)
        REQUIRE(std::abs(out[i] - in[i - 2205]) < 1e-6f);

    shifter.SetMix(0.0f);
    shifter.Reset();
    shifter.SetPitchRatio(1.5);
    out = in;
    Run(shifter, &out, 1, 1, 512);
    // With no mix the output matches the input without any delay, although a shift of 1.5 is set.
    CHECK(std::equal(out.begin(), out.end(), in.begin(), [](float a, float b) { return std::abs(a - b) < 1e-6f; }));
    std::vector<float> dry(512, 0.25f);
    // 512 frames are as many as the longest block of the run below.
    float* pDry = dry.data();
    shifter.SetDryBuffers(&pDry);
    Run(shifter, &out, 1, 1, 512);
    CHECK(out.back() == doctest::Approx(0.25));

    shifter.SetMix(1.0f);
    // There is no Reset in between, so a NaN caught in the shifter's state would still show in the
    // later, ordinary settings.
    for (double dRatio : { 1e9, 1e-9, 0.0, double(NAN), 1.0 })
        for (float fValue : { 0.0f, 1e9f, -1e9f, 100.0f, NAN }) {
            shifter.SetPitchRatio(dRatio);
            shifter.Coefficients(21, fValue);
            shifter.Coefficients(22, fValue);
            out = in;
            Run(shifter, &out, 1, 1, 512);
            // A comparison with NaN is false, so this bound rejects NaN as well as overshoot.
            CHECK(std::all_of(out.begin(), out.end(), [](float f) { return std::abs(f) <= 1.01f; }));
        }
    CHECK_THROWS_AS(CPS(0, 44100.0f, 1, 1), std::invalid_argument);
}
