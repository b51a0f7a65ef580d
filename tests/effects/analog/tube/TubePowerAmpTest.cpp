#include "Sound.h"
#include "effects/analog/tube/TubePowerAmp.h"
#include "effects/analog/tube/TubeTables.h"
#include <doctest/doctest.h>

static constexpr float kFs = 48000.0f;

static std::vector<float> Run(CTubePowerAmp& amp, CProcData& data, std::vector<float> v, long lBlock = 512)
{
    for (size_t i = 0; i < v.size(); i += size_t(lBlock)) {
        data.BeginBlock(std::min(lBlock, long(v.size() - i)), long(i));
        amp.SetInput(0, &v[i]);
        amp.SetOutput(0, &v[i]);
        amp.Process();
    }
    return v;
}

TEST_CASE("Tube tables")
{
    CProcData data(64, 4.0f * kFs, 64L);
    const auto at = [](const auto& table, float f) {
        table.ProcessSample(f);
        return f;
    };
    // Grid current: nothing on one side, a straight line on the other
    const C6550GridCurrent power(data, 20.0f);
    const C12AU7GridCurrent splitter(data);
    CHECK(std::abs(at(power, -1.0f)) < 1e-8f);
    CHECK(at(power, 1.0f) == doctest::Approx(0.01 * (1.0 - 2.0 / 501.0)).epsilon(1e-3));
    CHECK(at(splitter, -1.0f) == doctest::Approx(-0.01).epsilon(1e-3));
    CHECK(std::abs(at(splitter, 1.0f)) < 1e-8f);
    // The capacitor discharges through its resistor
    CHECK(power.DeltaU(-0.5f, 0.0f) == doctest::Approx(-0.5 / (220e3 * 100e-9 * 4.0 * kFs)).epsilon(1e-2));

    const C6550GridToPlate push(data, 1.35f, 4.3f, 20.0f, 0.69f), pull(data, 1.35f, 6.5f, 35.0f, 0.68f);
    CHECK(push.BiasPoint() == doctest::Approx(0.5583).epsilon(1e-3));
    CHECK(pull.BiasPoint() == doctest::Approx(0.6047).epsilon(1e-3));

    CPhaseSplitterTable phase(data);
    CHECK(phase.Offset() == doctest::Approx(-0.517).epsilon(1e-2));
    CHECK(std::abs(at(phase, phase.Offset())) < 2e-6f);

    const CBiasTable bias(data);
    CHECK(at(bias, 0.15f) == 0.0f);
    CHECK(at(bias, 1.0f) == 1.0f);
    CHECK(at(bias, -1.0f) == 1.0f);

    // Limits and slopes around 0 of the first, the middle and the last curve; all rise
    CTubeAmpOutput output(data);
    const struct
    {
        float m_fModulation, m_fLimit, m_fSlope;
    } aCases[] = { { 0.0f, 0.645f, 0.91f }, { 7.0f / 13.0f, 0.669f, 0.50f }, { 1.0f, 0.69f, 0.28f } };
    for (const auto& c : aCases) {
        CAPTURE(c.m_fModulation);
        std::vector<float> vIn(64), vOut(64), vModulation(64, c.m_fModulation);
        for (int i = 0; i < 64; ++i)
            vIn[size_t(i)] = i == 63 ? 0.01f : -1.0f + float(i) / 31.0f;
        data.BeginBlock(64);
        output.SetInput(vIn.data());
        output.SetOutput(vOut.data());
        output.SetModulation(0, vModulation.data());
        output.Process();
        CHECK(vOut[0] == doctest::Approx(-c.m_fLimit).epsilon(0.02));
        CHECK(vOut[62] == doctest::Approx(c.m_fLimit).epsilon(0.02));
        CHECK(std::abs(vOut[31]) < 1e-6f);
        CHECK(vOut[63] / 0.01f == doctest::Approx(c.m_fSlope).epsilon(0.03));
        for (size_t i = 1; i < 63; ++i)
            CHECK(vOut[i] > vOut[i - 1]);
    }
}

TEST_CASE("Tube power amplifier: silence gives silence, whatever the stages")
{
    for (int iRate : { 44100, 96000 }) {
        CProcData data(512, float(iRate), 64L);
        CTubePowerAmp amp(data, 1, 4, 7);
        for (int i = 0; i < 16; ++i) {
            CAPTURE(i);
            amp.SetPhaseSplitter(CTubePowerAmp::eMode(i / 4));
            amp.SetPowerStage(CTubePowerAmp::eMode(i % 4));
            CHECK(amp.CalcResetValues(i + 1));
            amp.Reset();
            CHECK(Peak(Run(amp, data, std::vector<float>(5000))) < 1e-7f);
        }
        // Known combinations are recalled
        amp.SetPhaseSplitter(CTubePowerAmp::eV1);
        amp.SetPowerStage(CTubePowerAmp::eV3);
        amp.RecallResetValues(8);
        amp.Reset();
        CHECK(Peak(Run(amp, data, std::vector<float>(5000))) < 1e-7f);
    }
}

TEST_CASE("Tube power amplifier: latency, dry path, tone")
{
    CProcData data(512, kFs, 64L);
    CTubePowerAmp amp(data, 1, 4, 7);
    CHECK(amp.GetLatency() == 48);
    CHECK(CTubePowerAmp(data, 1, 1, 7).GetLatency() == 0);
    CHECK_THROWS_AS(CTubePowerAmp(data, 1, 0, 7), std::invalid_argument);

    // Without tubes a straight wire with the resampling filters' delay; the tone control undoes itself
    amp.SetPhaseSplitter(CTubePowerAmp::eOff);
    amp.SetPowerStage(CTubePowerAmp::eOff);
    amp.CalcResetValues(1);
    for (float fTone : { 0.0f, 9.0f, -9.0f }) {
        amp.SetTone(fTone);
        amp.Reset();
        std::vector<float> vSound = Sine(9600, 1000.0f, 0.5f);
        const std::vector<float> vOut = Run(amp, data, vSound);
        CHECK(Largest(4800, 9600, [&](size_t i) { return vOut[i] - vSound[i - 48]; }) < 0.015f); // 20 Hz high-pass
    }

    amp.SetMix(0.0f);
    Run(amp, data, std::vector<float>(4800));
    const std::vector<float> vNoise = Noise(2000, 0.5f);
    CHECK(Difference(Run(amp, data, vNoise), vNoise) == 0.0f);
}

TEST_CASE("Tube power amplifier: block lengths")
{
    const std::vector<float> vNoise = Noise(9000, 0.8f);
    std::vector<float> avOut[3];
    const long aBlocks[3] = { 512, 33, 1 };
    for (size_t i = 0; i < 3; ++i) {
        CProcData data(512, kFs, 64L);
        CTubePowerAmp amp(data, 1, 4, 7);
        amp.SetDrive(6.0f);
        amp.Reset();
        avOut[i] = Run(amp, data, vNoise, aBlocks[i]);
    }
    CHECK(Peak(avOut[0]) > 0.1f);
    CHECK(Difference(avOut[0], avOut[1]) < 1e-4f);
    CHECK(Difference(avOut[0], avOut[2]) < 1e-4f);
}

TEST_CASE("Tube power amplifier: a bad sample does not stay")
{
    CProcData data(512, kFs, 64L);
    CTubePowerAmp amp(data, 1, 4, 7);
    std::vector<float> vSound = Sine(48000, 440.0f, 0.5f);
    const std::vector<float> vGood = Run(amp, data, vSound);
    vSound[1000] = NAN;
    vSound[1001] = INFINITY;
    amp.Reset();
    const std::vector<float> vOut = Run(amp, data, vSound);
    CHECK(Largest(40000, 48000, [&](size_t i) { return vOut[i] - vGood[i]; }) < 0.02f);
}
