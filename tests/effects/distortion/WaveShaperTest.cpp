/*
 * Checks the shaping curves as bare functions first, then the stage that plays them. The stage
 * gets its buffers by SetInput and SetOutput, and BeginBlock on the shared CProcData tells it the
 * block length before Process. The cases follow its latency through the dry path, the wet path and
 * the unshaped wire, because the three must agree for a mix to stay in phase. The last case
 * changes settings while sound is running.
 */
#include "Sound.h"
#include "effects/distortion/WaveShaper.h"
#include "effects/distortion/WaveShaperCurves.h"
#include <doctest/doctest.h>
#include <cmath>
#include <vector>

// Curves don't take raw settings: MapGain and MapShape turn them into what Set expects, and the
// curve is then called for one sample.
template <class C> static float At(float x, float fGain, float fShape)
{
    C curve;
    curve.Set(C::MapGain(fGain), C::MapShape(fShape));
    return curve(x);
}

TEST_CASE("Waveshaper curves pass through their known points")
{
    CHECK(At<CWaveShaperCore>(10.0f, 1.0f, 0.0f) == doctest::Approx(0.99994f));
    CHECK(At<CWaveShaperCore>(1.0f, 1.0f, 0.0f) == doctest::Approx(0.75803f));
    CHECK(At<CWaveShaperCore>(1e-6f, 1.0f, 0.0f) == doctest::Approx(1e-6f).epsilon(1e-4)); // amplified later
    CHECK(At<CWSCoreSine>(1.0f, 0.5f, 0.0f) == doctest::Approx(1.0f));
    CHECK(At<CWSCoreTube>(1.0f, 1.0f, 0.0f) == doctest::Approx(0.63003f).epsilon(1e-3));
    CHECK(At<CWSCoreTube>(-3.0f, 1.0f, 0.0f) == doctest::Approx(-1.16545f).epsilon(1e-3));
    CHECK(At<CWSCoreSquared>(2.0f, 1.0f, 0.0f) == 1.0f);
    CHECK(At<CWSCoreSquared>(-3.0f, 1.0f, 0.0f) == -1.0f);
    // A positive input gives a negative output: this curve folds back instead of levelling off.
    CHECK(At<CWSCoreZestTube>(2.0f, 1.0f, 0.0f) == doctest::Approx(-1.5f).epsilon(1e-3));
    CHECK(At<CWSCoreZestBit>(0.6f, 1.0f, 0.9995f) == 1.0f);
    CHECK(At<CWSLogExpKnee>(0.0f, 1.0f, 0.0f) == doctest::Approx(0.0126f).epsilon(0.02));
    // This curve isn't zero at rest, and its shape decides by how much: at -1 silence gives 0.570.
    CHECK(At<CWSLogExpKnee>(0.0f, 1.0f, -1.0f) == doctest::Approx(0.570f).epsilon(0.01));
    CHECK(At<CWSQuantec>(0.0f, 1.0f, 0.0f) == doctest::Approx(0.0f));
    CHECK(At<CWSQuantec>(9.0f, 1.0f, 0.0f) == doctest::Approx(1.0f).epsilon(1e-4));
    // The two ends differ: +9 reaches 1.0 but -9 only -0.99627, so this curve can't be replaced by
    // one that is symmetrical.
    CHECK(At<CWSQuantec>(-9.0f, 1.0f, 0.0f) == doctest::Approx(-0.99627f).epsilon(1e-4));
}

TEST_CASE(
    "Waveshaper: silence stays silent, the reference level keeps its size, and oversampling is as late as it says")
{
    for (long lType = 1; lType < CWaveShaper::kNumWSTypes; ++lType)
        for (long lOversampling : { 1L, 2L }) {
            CAPTURE(lType);
            CAPTURE(lOversampling);
            CProcData data(512, 48000.0f, 32L);
            CWaveShaper shaper(data);
            shaper.SetOversampling(lOversampling);
            shaper.SetType(CWaveShaper::eWSType(lType));
            shaper.SetInputScale(0.5f);
            shaper.SetShape(0.3f);
            std::vector<float> vIn(512), vOut(512);
            shaper.SetInput(0, vIn.data());
            shaper.SetOutput(0, vOut.data());
            data.BeginBlock(512);
            shaper.Process();
            CHECK(std::abs(vOut[400]) < 1e-5f);
            for (size_t i = 0; i < 512; ++i)
                vIn[i] = 0.05f * std::sin(0.02f * float(i));
            shaper.Process();
            float fLow = 0.0f, fHigh = 0.0f;
            for (float f : vOut) {
                fLow = std::min(fLow, f);
                fHigh = std::max(fHigh, f);
            }
            // 512 frames at 0.02 rad are 10.24 rad, more than a whole period, so both extremes
            // occur. Taking their distance, 2 * 0.05 = 0.1, leaves out any constant that a
            // lopsided curve adds.
            CHECK(fHigh - fLow == doctest::Approx(0.1f).epsilon(0.1));

            shaper.SetWetScale(0.0f);
            shaper.SetDryScale(1.0f);
            shaper.Reset();
            shaper.Process();
            const size_t uLate = size_t(shaper.GetLatency());
            CHECK(uLate == (lOversampling == 2 ? 5u : 0u));
            // With the wet path at zero only the delayed input is left. At twice the rate frame
            // 300 must show frame 295, 0.05 * sin(5.9) = -0.0187; without the delay it would be
            // -0.0140.
            CHECK(vOut[300] == doctest::Approx(vIn[300 - uLate]));
        }
}

TEST_CASE("Waveshaper: the wet path is as late as the dry one")
{
    CProcData data(512, 48000.0f, 32L);
    CWaveShaper shaper(data);
    shaper.SetOversampling(2);
    // The linear type leaves the shape of the sine alone, so the wet path can be compared with the
    // input directly.
    shaper.SetType(CWaveShaper::kLinear);
    std::vector<float> vIn(512), vOut(512);
    for (size_t i = 0; i < 512; ++i)
        vIn[i] = std::sin(0.1f * float(i));
    shaper.SetInput(0, vIn.data());
    shaper.SetOutput(0, vOut.data());
    data.BeginBlock(512);
    shaper.Process();
    // Steps of 37 frames are 3.7 rad, so the probes land on changing phases. At a crest alone,
    // being a frame off would hardly show.
    for (size_t i = 100; i < 500; i += 37)
        CHECK(vOut[i] == doctest::Approx(vIn[i - 5]).epsilon(0.02));
}

TEST_CASE("Waveshaper: a wire too is late when it has to be, and the rate may change while it plays")
{
    CProcData data(512, 48000.0f, 32L);
    CWaveShaper shaper(data);
    const std::vector<float> vIn = Noise(512, 0.5f);
    std::vector<float> vOut(512);
    // The vector is const and only the signature needs the cast: the shaper must not write to its
    // input.
    shaper.SetInput(0, const_cast<float*>(vIn.data()));
    shaper.SetOutput(0, vOut.data());
    // Applies one change, then plays the same noise twice. The first block takes up the
    // transition; the second must equal the input, late by exactly what GetLatency reports.
    const auto late = [&](auto&& set) {
        set();
        for (int i = 0; i < 2; ++i) {
            data.BeginBlock(512);
            shaper.Process();
        }
        const size_t uLate = size_t(shaper.GetLatency());
        CHECK(Largest(uLate, 512, [&](size_t i) { return vOut[i] - vIn[i - uLate]; }) < 1e-6f);
        return uLate;
    };
    // The calls build on each other, since the shaper keeps its earlier settings. The fourth runs
    // at the normal rate again and is still 5 frames late, because SetKeepsLatency holds the delay
    // of the higher rate.
    CHECK(late([] {}) == 0);
    CHECK(late([&] { shaper.SetOversampling(2); }) == 5);
    CHECK(late([&] { shaper.SetOversampling(1); }) == 0);
    CHECK(late([&] { shaper.SetKeepsLatency(true); }) == 5);
    CHECK(late([&] { shaper.SetType(CWaveShaper::kLinear); }) == 5);
}

TEST_CASE("Waveshaper: no burst while a curve, its gain or its reference level changes")
{
    using W = CWaveShaper;
    // Each step starts from the one before. Between the two kLinCube steps the type stays, and the
    // input scale has to travel from 0.72 to -0.89.
    static constexpr struct { W::eWSType m_eType; float m_fScale, m_fShape, m_fLevel; } kSteps[] = {
        { W::kTanh, 0.0f, 0.0f, 0.05f },      { W::kDiode, -0.93f, 0.0f, 0.05f },
        { W::kLinCube, 0.72f, -0.57f, 0.5f }, { W::kLinCube, -0.89f, 0.5f, 0.5f }, // at a gain between nothing is left
        { W::kZestTube, 0.25f, 0.0f, 0.05f }, { W::kZestTube, 0.79f, 0.0f, 0.74f }, { W::kZestTube, -0.9f, 0.5f, 0.74f },
    };
    CProcData data(64, 48000.0f, 32L);
    W shaper(data);
    std::vector<float> vIn = Noise(64, 0.25f), vOut(64);
    shaper.SetInput(0, vIn.data());
    shaper.SetOutput(0, vOut.data());
    for (const auto& step : kSteps) {
        CAPTURE(step.m_eType);
        CAPTURE(step.m_fScale);
        shaper.SetType(step.m_eType);
        shaper.SetInputScale(step.m_fScale);
        shaper.SetShape(step.m_fShape);
        shaper.SetReferenceLevel(step.m_fLevel);
        float fPeak = 0.0f;
        // 30 blocks of 64 frames give each change 40 ms, and the peak is gathered over all of
        // them, so a burst in any block counts.
        for (int i = 0; i < 30; ++i) {
            data.BeginBlock(64);
            shaper.Process();
            fPeak = std::max(fPeak, Peak(vOut));
        }
        CHECK(fPeak < 3.0f);
    }
}
