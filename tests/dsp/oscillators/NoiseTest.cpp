/*
 * Checks two noise sources by measuring their sound: the generator's seeding, hold and colour, and
 * the pitched oscillator's stability and tuning. TRig renders the blocks, and BandDb turns the
 * result into a mean level for one frequency band. The coloured runs are judged by their
 * difference from a white run, which is taken before the colour buffer is attached.
 */
#include "dsp/oscillators/Listen.h"
#include "dsp/oscillators/NoiseGen.h"
#include "dsp/oscillators/NoiseOsc.h"
#include <doctest/doctest.h>

// Mean power per bin, so bands of unlike width compare. The length must be a power of two for
// Transform; with 65536 frames, 0.0005 to 0.0025 covers bins 32 to 162.
static double BandDb(const std::vector<float>& v, double dFrom, double dTo) // cycles per sample
{
    std::vector<std::complex<double>> vSpectrum(v.begin(), v.end());
    // A Hann window, without which strong bins would leak far across the spectrum and lift the
    // quiet bands.
    for (size_t i = 0; i < v.size(); ++i)
        vSpectrum[i] *= 0.5 - 0.5 * std::cos(2.0 * M_PI * double(i) / double(v.size()));
    Transform(vSpectrum.data(), vSpectrum.size());
    double dPower = 0.0;
    const size_t a = size_t(dFrom * double(v.size())), b = size_t(dTo * double(v.size()));
    for (size_t k = a; k < b; ++k)
        dPower += std::norm(vSpectrum[k]) / double(b - a);
    return 10.0 * std::log10(dPower / double(v.size()));
}

TEST_CASE("Noise: generator, hold and colour")
{
    TRig rig;
    CNoiseGen gen(rig.m_Data);
    gen.Seed(0);
    CHECK(rig.Run(gen, 1)[0] == doctest::Approx(0.4721).epsilon(1e-3));
    gen.SetDownSampling(4);
    // Blocks of 3 and 7 frames cut through holds of 4, so a held value must outlast its block:
    // frame 3 opens the second block yet equals frame 0.
    const auto vHeld = rig.Run(gen, 64, { 3, 7 });
    for (size_t i = 0; i < vHeld.size(); ++i)
        REQUIRE(vHeld[i] == vHeld[i / 4 * 4]);
    CHECK(vHeld[0] != vHeld[4]);
    gen.SetDownSampling(-1);

    // Level of the bottom and the top of the band, against white
    const struct
    {
        float m_fColour;
        double m_dLowDb, m_dHighDb;
    } aCases[] = {
        { 0.0f, 0.0, 0.0 },
        { 0.5f, -19.0, 0.0 },
        { 9.0f, -54.0, -3.0 },
        { -0.5f, -0.5, -38.0 },
    };
    std::vector<float> vColour(16);
    const auto vWhite = rig.Run(gen, 65536);
    const double dLow = BandDb(vWhite, 0.0005, 0.0025), dHigh = BandDb(vWhite, 0.35, 0.45);
    gen.SetModulation(0, vColour.data());
    for (const auto& c : aCases) {
        CAPTURE(c.m_fColour);
        std::fill(vColour.begin(), vColour.end(), c.m_fColour);
        const auto v = rig.Run(gen, 65536, { 512, 100 });
        CHECK(std::abs(BandDb(v, 0.0005, 0.0025) - dLow - c.m_dLowDb) < 3.0);
        CHECK(std::abs(BandDb(v, 0.35, 0.45) - dHigh - c.m_dHighDb) < 3.0);
    }
    for (int i = 0; i < 200; ++i) { // from dark to bright without a click
        std::fill(vColour.begin(), vColour.end(), i % 2 ? -0.9f : 0.9f);
        for (const float f : rig.Run(gen, 512, { 512 }))
            REQUIRE(std::abs(f) < 2.0f);
    }
}

TEST_CASE("Pitched noise: on its pitch, and steady at any note and shape")
{
    for (const float fRate : { 44100.0f, 96000.0f })
        for (const float fShape : { -1.0f, 0.0f, 1.0f })
            for (const float fNote : { 0.0f, 69.0f, 105.0f, 140.0f }) {
                CAPTURE(fShape);
                CAPTURE(fNote);
                TRig rig(512, fRate);
                CNoiseOsc osc(rig.m_Data);
                osc.SetWaveShape(fShape);
                osc.SetSemitone(fNote);
                // One infinity or NaN spoils the sum, so a single check covers the whole run.
                double dSquares = 0.0;
                for (const float f : rig.Run(osc, 50000))
                    dSquares += double(f) * f;
                REQUIRE(std::isfinite(dSquares));
                CHECK(dSquares < 50000.0 * 1e6);
            }
    TRig rig;
    CNoiseOsc osc(rig.m_Data);
    osc.SetWaveShape(0.9f);
    osc.SetSemitone(81.0f); // 880 Hz
    const auto v = rig.Run(osc, 65536);
    const double dOn = BandDb(v, 860.0 / 48000.0, 900.0 / 48000.0);
    CHECK(dOn > BandDb(v, 1700.0 / 48000.0, 1800.0 / 48000.0) + 20.0);
    CHECK(dOn > BandDb(v, 420.0 / 48000.0, 460.0 / 48000.0) + 20.0);
}
