/*
 * Checks the tube power amplifier from the inside out: first the single lookup tables against
 * known figures, then CTubePowerAmp as a whole, for silence, latency, block lengths, clicks and
 * bad samples. Run plays a signal through the amplifier in place and tells the shared CProcData
 * the length and start of each block. The last test puts together by hand the tables and state
 * that ZUDOrarivo_CTubePowerAmp_V2_NEON works on, and compares its sound with that of the class.
 */
#include "Sound.h"
#include "effects/analog/tube/PackedTubeTables.h"
#include "effects/analog/tube/TubePowerAmp.h"
#include "effects/analog/tube/TubeTables.h"
#include <doctest/doctest.h>
#include <stdexcept>

static constexpr float kFs = 48000.0f;

static std::vector<float> Run(CTubePowerAmp& amp, CProcData& data, std::vector<float> v, long lBlock = 512)
{
    for (size_t i = 0; i < v.size(); i += size_t(lBlock)) {
        // The last block is cut to what is left: 9000 frames in blocks of 512 end with one of 296.
        data.BeginBlock(std::min(lBlock, long(v.size() - i)), long(i));
        amp.SetInput(0, &v[i]);
        amp.SetOutput(0, &v[i]);
        amp.Process();
    }
    return v;
}

TEST_CASE("Tube tables")
{
    // The tables are made for 192 kHz. The discharge check below thus divides by 220e3 * 100e-9 *
    // 192000 = 4224 samples, which makes -0.5 fall by about 1.18e-4 in one sample.
    CProcData data(64, 4.0f * kFs, 64L);
    // ProcessSample changes its argument in place; the copy in f lets the checks pass plain
    // numbers and get a result back.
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
    // The offset is the input at which the table gives 0, so silence has to be shifted by it to
    // stay silent.
    CHECK(std::abs(at(phase, phase.Offset())) < 2e-6f);

    const CBiasTable bias(data);
    // Exact comparisons: 0.15 must still give nothing at all, and both ends must reach full scale
    // with the same sign.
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
        // Samples 0 to 62 climb from -1 to 1 in steps of 1/31, so 31 is exactly 0. Sample 63
        // stands apart: it is a small 0.01 to measure the slope, which is why the check for rising
        // values stops before it.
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
        // So close to 0 the curve is nearly straight, and output over input is its slope: about
        // 0.0091 / 0.01 for the first case.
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
        // Goes through all 16 pairs of modes: i = 6, for instance, is splitter mode 1 with power
        // stage mode 2. Each result is kept under i + 1.
        for (int i = 0; i < 16; ++i) {
            CAPTURE(i);
            amp.SetPhaseSplitter(CTubePowerAmp::eMode(i / 4));
            amp.SetPowerStage(CTubePowerAmp::eMode(i % 4));
            CHECK(amp.CalcResetValues(i + 1));
            // Comes after CalcResetValues, so that the amplifier starts from the values just found
            // for these modes.
            amp.Reset();
            // The peak covers the very first frames too, so the amplifier must start at rest and
            // not merely settle there.
            CHECK(Peak(Run(amp, data, std::vector<float>(5000))) < 1e-7f);
        }
        // Known combinations are recalled
        amp.SetPhaseSplitter(CTubePowerAmp::eV1);
        amp.SetPowerStage(CTubePowerAmp::eV3);
        // Number 8 was stored at i = 7, with splitter 7 / 4 = 1 and power stage 7 % 4 = 3, so the
        // modes set just before have to be this same pair.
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
    // With a factor of 1 there is nothing to resample and so no delay; 0 is refused.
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
        // The output is compared with the input 48 frames earlier, the latency. A first-order
        // high-pass at 20 Hz turns 1000 Hz by about 0.02 rad, which at level 0.5 is a difference
        // of 0.01, hence the limit. The first 4800 frames are left for settling.
        CHECK(Largest(4800, 9600, [&](size_t i) { return vOut[i] - vSound[i - 48]; }) < 0.015f); // 20 Hz high-pass
    }

    amp.SetMix(0.0f);
    // Lets the change of mix run out in silence; afterwards the dry sound must come through bit
    // for bit, and without the 48 frames of delay.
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
        // Each length gets a fresh amplifier, so the three runs start from the same state.
        CProcData data(512, kFs, 64L);
        CTubePowerAmp amp(data, 1, 4, 7);
        amp.SetDrive(6.0f);
        amp.Reset();
        avOut[i] = Run(amp, data, vNoise, aBlocks[i]);
    }
    // Without this, three silent outputs would pass as equal.
    CHECK(Peak(avOut[0]) > 0.1f);
    CHECK(Difference(avOut[0], avOut[1]) < 1e-4f);
    CHECK(Difference(avOut[0], avOut[2]) < 1e-4f);
}

TEST_CASE("Tube power amplifier: no tick when it is mixed in again")
{
    CProcData data(512, kFs, 64L);
    CTubePowerAmp amp(data, 1, 4, 7);
    std::vector<float> vSound = Sine(9720, 100.0f, 0.2f);
    // A quarter of the 480-frame period is removed. The 9600 frames left are 20 whole periods, so
    // one run follows the other without a seam and a bend can't come from the signal.
    vSound.erase(vSound.begin(), vSound.begin() + 120); // begins at its peak
    const auto run = [&](float fMix) {
        amp.SetMix(fMix);
        return LargestBend(Run(amp, data, vSound));
    };
    // The first run is only for settling; the second gives the bend of the undisturbed sound.
    run(1.0f);
    const float fBend = run(1.0f);
    run(0.0f);
    CHECK(run(1.0f) < 1.5f * fBend);
}

TEST_CASE("Tube power amplifier: a bad sample does not stay")
{
    CProcData data(512, kFs, 64L);
    CTubePowerAmp amp(data, 1, 4, 7);
    std::vector<float> vSound = Sine(48000, 440.0f, 0.5f);
    const std::vector<float> vGood = Run(amp, data, vSound);
    vSound[1000] = NAN;
    vSound[1001] = INFINITY;
    // Both runs must begin in the same state, or they would differ even without the bad samples.
    amp.Reset();
    const std::vector<float> vOut = Run(amp, data, vSound);
    // Only the end is compared, some 39000 frames after the bad samples, so the amplifier has time
    // to recover.
    CHECK(Largest(40000, 48000, [&](size_t i) { return vOut[i] - vGood[i]; }) < 0.02f);
}

TEST_CASE("Tube power amplifier: the exported loop plays the same")
{
    CProcData data(512, kFs, 64L);
    C12AU7GridCurrent splitterGrid(data);
    C6550GridCurrent pushGrid(data, 20.0f), pullGrid(data, 35.0f);
    C6550GridToPlate pushPlate(data, 1.35f, 4.3f, 20.0f, 0.69f), pullPlate(data, 1.35f, 6.5f, 35.0f, 0.68f);
    CPhaseSplitterTable splitter(data);
    CBiasTable bias(data);
    CTubePowerAmp_ASMTable tables;
    // The order counts, since the kernel gets one joined table and finds the parts by their place
    // in it. The check with kPullGrid below depends on pullGrid being third.
    for (CLinearTableLookUp* p :
         { (CLinearTableLookUp*)&splitterGrid, (CLinearTableLookUp*)&pushGrid, (CLinearTableLookUp*)&pullGrid,
           (CLinearTableLookUp*)&pushPlate, (CLinearTableLookUp*)&pullPlate }) {
        int iSize;
        tables.AddSubTable(p->Table(iSize), 502, 512);
    }
    // The bias table goes in twice, which makes eight parts in all.
    for (CHermiteTableLookUp* p :
         { (CHermiteTableLookUp*)&splitter, (CHermiteTableLookUp*)&bias, (CHermiteTableLookUp*)&bias })
        tables.AddSubTable(p->TableSpan().data(), p->TableSpan().size(), 512);
    int iSize;
    float aFour[4];
    // Four neighbouring values read from the joined table must be those of pullGrid's own table,
    // from entry 263 on.
    tables.Read4(4 * kPullGrid, 263, aFour);
    CHECK(std::equal(aFour, aFour + 4, pullGrid.Table(iSize) + 263));

    // InvRange turns the bias point and the shift into the scale of the plate table's input.
    const float fRange = pushPlate.InvRange(), fPoint = pushPlate.BiasPoint() * fRange, fShift = 0.428f * fRange;
    // One-pole smoothing over 15 ms: that is 720 samples, so each step covers about 0.0014 of the
    // way.
    const float fSmoothing = 1.0f - std::exp(-1.0f / (0.015f * kFs));
    std::vector<float> vSound = Noise(9600, 0.8f);
    // The values go in by position and must follow the order of the struct's fields. In the pairs
    // push comes before pull.
    TTubePowerAmpKernel kernel{ { pushGrid.CurrentStep(), pullGrid.CurrentStep() },
                                1.169f,
                                1e-10f,
                                { 250, 250 },
                                { 250, 250 },
                                { 500, 500 },
                                { 500, 500 },
                                { pushGrid.ResistorStep(), pullGrid.ResistorStep() },
                                splitter.Scale(),
                                splitter.Offset(),
                                2.0f,
                                -2.0f,
                                29,
                                100,
                                { fShift, fShift },
                                splitterGrid.ResistorStep(),
                                splitterGrid.CurrentStep(),
                                { fPoint, fPoint },
                                250,
                                500,
                                fSmoothing,
                                1.0f - fSmoothing,
                                0.0f,
                                0.5f,
                                {},
                                {},
                                {},
                                {},
                                vSound.data(),
                                vSound.data(),
                                tables.Ptr(),
                                0 };
    // The amplifier starts at rest
    std::vector<float> vRest(48000);
    // A second of silence, played in place, brings the kernel's state to rest before any sound.
    kernel.m_pIn = kernel.m_pOut = vRest.data();
    kernel.m_lFrames = 48000;
    ZUDOrarivo_CTubePowerAmp_V2_NEON(&kernel);
    // The last output is the level the silent kernel has settled at; it has to be stored before
    // the sound is played.
    kernel.m_fRest = vRest.back();

    // A factor of 1 means no resampling, so both outputs line up frame by frame.
    CTubePowerAmp amp(data, 1, 1, 7);
    // Must come before the kernel runs, which overwrites vSound; Run works on a copy.
    const std::vector<float> vExpected = Run(amp, data, vSound);
    kernel.m_pIn = kernel.m_pOut = vSound.data();
    // 1 + 9599 frames are the whole sound. The cut after the first frame shows that the state
    // carries over from call to call.
    for (long lFrames : { 1L, 9599L }) {
        kernel.m_lFrames = lFrames;
        ZUDOrarivo_CTubePowerAmp_V2_NEON(&kernel);
        kernel.m_pIn = kernel.m_pOut += lFrames;
    }
    // The amplifier ends in a 20 Hz high-pass that the kernel doesn't have, so it is added here
    // before the two are compared.
    CBiquadChain highPass(1, 1, data, false, false);
    highPass.SetType(0, 0, eBQHighPass1, false);
    highPass.SetFrequency(0, 0, 20.0f, true);
    for (size_t i = 0; i < vSound.size(); i += 480) {
        data.BeginBlock(480);
        highPass.SetInput(0, &vSound[i]);
        highPass.SetOutput(0, &vSound[i]);
        highPass.Process();
    }
    CHECK(Peak(vSound) > 0.1f);
    CHECK(Difference(vSound, vExpected) < 1e-4f);
}
