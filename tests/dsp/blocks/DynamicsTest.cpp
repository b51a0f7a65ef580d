/*
 * Feeds dynamics processors with constants, steps and sines whose result can be worked out by
 * hand, and compares single samples with it. Apart from the gate, whose helper passes a
 * TProcessInfo per 100 frames, a case builds a CProcData, wires float buffers to the node by
 * pointer, sets the frame count with BeginBlock and then calls Process or Calc. Gains glide and
 * filters need time, so the cases either run several blocks and read the end of the last one, or
 * call Reset to begin from a known state. A fixed-gain compressor takes the real one's place in
 * the tape case, which keeps the expected peaks simple.
 */
#include "Sound.h"
#include "dsp/blocks/dynamics/BoundGuard.h"
#include "dsp/blocks/TrueTapeProc.h"
#include "dsp/blocks/dynamics/DownwardCompressor.h"
#include "dsp/blocks/dynamics/DynDetect.h"
#include "dsp/blocks/dynamics/DynTarget.h"
#include "dsp/blocks/dynamics/RmsLevelDetector.h"
#include "dsp/blocks/dynamics/SlowGear.h"
#include <algorithm>
#include <cmath>
#include <doctest/doctest.h>
#include <limits>
#include <vector>

using TBuffer = std::vector<float>;

TEST_CASE("Runaway guard: fades out before the first bad sample and stays silent until a reset")
{
    const float fNaN = std::numeric_limits<float>::quiet_NaN(), fInf = std::numeric_limits<float>::infinity();
    // m_uFade is the length of the ramp to zero, counted from frame 0 of the block. The ramp has
    // to end before the bad sample: 10 gives 5 frames and 500 gives 100, while at 0 or 1 there is
    // no room and the whole block is silent. 700 stands for a block that passes unchanged.
    const struct
    {
        size_t m_uBad;
        float m_fBad;
        size_t m_uFade;
    } aCases[] = {
        { 10, 200.0f, 5 }, { 500, fNaN, 100 },   { 0, -fInf, 0 },
        { 1, -101.0f, 0 }, { 700, 100.0f, 700 }, // the last one is allowed
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_uBad);
        CProcData procData(700, 48000.0f, 32L);
        procData.BeginBlock(700);
        CBoundGuard guard(procData);
        // One element more than the block has frames, because the last row writes to index 700.
        TBuffer v(701, 1.0f);
        v[c.m_uBad] = c.m_fBad;
        guard.SetInput(0, v.data());
        guard.Process();
        // A fade of 5 expects 0.8, 0.6, 0.4, 0.2 and 0, then silence up to the end of the block,
        // so neither the bad sample nor anything after it gets out.
        for (size_t i = 0; i < 700; ++i)
            REQUIRE(v[i] == doctest::Approx(i < c.m_uFade
                                                ? c.m_uFade == 700 ? 1.0f : 1.0f - float(i + 1) / float(c.m_uFade)
                                                : 0.0f));
        CHECK(guard.IsTripped() == (c.m_uFade < 700));
        if (c.m_uFade == 700)
            continue;
        // Frame 0 comes long before the new NaN, yet it must be silent: a tripped guard mutes
        // whole blocks without looking for a new fade. Only Reset opens it again, and then from
        // the first frame.
        v.assign(701, 1.0f);
        v[500] = fNaN; // still running away
        guard.Process();
        CHECK(v[0] == 0.0f);
        CHECK(v[699] == 0.0f);
        guard.Reset();
        v.assign(701, 1.0f);
        guard.Process();
        CHECK(v[0] == 1.0f);
    }
}

// Members are built in the order of their declaration, so m_Model has to stay below m_ProcData,
// which it is constructed from. The constructor body then hands out pointers to buffers that
// already have their full size.
struct TCompressor
{
    TCompressor()
    {
        m_ProcData.BeginBlock(480);
        m_Model.SetSCInput(m_vLevel.data());
        m_Model.SetGRBuffer(m_vGain.data());
        m_Model.Coefficients(CDownwardCompressor::kThresholdDb, -20.0f);
        m_Model.Coefficients(CDownwardCompressor::kRatio, 0.5f);
        m_Model.Coefficients(CDownwardCompressor::kReleaseMs, 5.0f);
        m_Model.Reset();
    }
    float Settle(float fLevelDb) // 2 seconds
    {
        // Turns dB into a linear level, -20 dB into 0.1 for example. The level is constant over
        // the block, so after 200 blocks of 480 frames the last gain value is the settled one.
        m_vLevel.assign(480, std::pow(10.0f, 0.05f * fLevelDb));
        m_Model.SetSCInput(m_vLevel.data());
        for (int i = 0; i < 200; ++i)
            m_Model.Process();
        return m_vGain.back();
    }
    CProcData m_ProcData{ 480, 48000.0f, 32L };
    TBuffer m_vLevel = TBuffer(480), m_vGain = TBuffer(480);
    CDownwardCompressor m_Model{ m_ProcData };
};

TEST_CASE("Downward compressor: the processing follows the drawn curve, make-up counts once")
{
    TCompressor c;
    c.m_Model.Coefficients(CCompressorBase::kMakeUpDb, 6.0206f);
    const struct
    {
        // With the threshold at -20 dB and a ratio of 0.5, each dB below the threshold costs one
        // more dB: -40 dB is 20 below and gets a gain of -20 dB, or 0.1. At -130 dB that would be
        // -110 dB, but the expected 1e-4 shows the reduction ending at -80 dB.
        float m_fDb, m_fGain;
    } aCases[] = { { -10.0f, 1.0f }, { -20.0f, 1.0f }, { -40.0f, 0.1f }, { -90.0f, 3.162e-4f }, { -130.0f, 1e-4f } };
    for (const auto& point : aCases) {
        CAPTURE(point.m_fDb);
        CHECK(c.Settle(point.m_fDb) == doctest::Approx(point.m_fGain).epsilon(0.01));
        // The curve contains the make-up gain of 6.0206 dB, a factor of 2, while the gain buffer
        // doesn't. That's why the drawn value is twice the one from Settle.
        float fLevel = c.m_vLevel[0], aDrawn[2], aLevels[2] = { fLevel, fLevel };
        c.m_Model.GainRedCurve(aDrawn, aLevels, 2);
        CHECK(aDrawn[0] == doctest::Approx(2.0f * point.m_fGain).epsilon(0.01));
    }
    // An infinite level must not stick in the detector's memory, or the gain would never come back
    // to 0.1.
    c.Settle(INFINITY); // doesn't stay
    CHECK(c.Settle(-40.0f) == doctest::Approx(0.1f).epsilon(0.01));
    c.Settle(-10.0f);
    TBuffer vSignal(480, 1.0f);
    // The make-up is applied here and not in Process. It was set long ago, but this is the first
    // PostProcess, so the factor still climbs from 1 to 2 in steps of 1/480.
    c.m_Model.PostProcess(vSignal.data()); // glides there from before
    CHECK(vSignal[0] == doctest::Approx(1.0f + 1.0f / 480.0f));
    CHECK(vSignal[479] == doctest::Approx(2.0f));

    c.m_Model.Reset(); // starts open, without a fade, and the meter with it
    c.m_Model.Process();
    CHECK(c.m_vGain[0] == 1.0f);
    CHECK(c.m_Model.GetGainReduction_dB(true) == 0.0f);
    // The compressor takes away 20 dB at -40 dB, so the automatic gain that makes up for it is a
    // factor of 10.
    c.m_Model.Coefficients(CCompressorBase::kAutoGainPointDb, -40.0f);
    CHECK(c.m_Model.GetAutoGain() == doctest::Approx(10.0f));
}

TEST_CASE("Circuit-model base: clip stages")
{
    // Mode 0 passes 1.3 untouched. The value for mode 1 fits 1.5x - 0.5x³: 0.75 - 0.0625 = 0.6875
    // at 0.5, with inputs beyond 1 held at 1. Mode 3 limits the negative side at -1 too.
    const struct
    {
        long m_lMode;
        float m_fIn, m_fOut;
    } aCases[] = {
        { 0, 1.3f, 1.3f }, { 1, 0.5f, 0.6875f }, { 1, 1.2f, 1.0f }, { 2, 0.5f, 0.5820f }, { 3, -1.3f, -1.0f },
    };
    for (const auto& c : aCases) {
        // A new compressor for each row, so that no glide or clip mode is left over from the row
        // before.
        TCompressor compressor;
        compressor.m_Model.SetClipMode(c.m_lMode);
        TBuffer vSignal(480, c.m_fIn);
        compressor.m_Model.PostProcess(vSignal.data());
        CHECK(vSignal[479] == doctest::Approx(c.m_fOut).epsilon(0.0001));
    }
}

TEST_CASE("RMS detector: reads the level in volts or dB, rises fast and falls by 125 dB a second")
{
    CProcData procData(480, 48000.0f, 32L);
    procData.BeginBlock(480);
    CRmsLevelDetector detector(procData);
    TBuffer vIn(480, 0.0f), vOut(480);
    detector.SetInput(vIn.data());
    detector.SetOutput(vOut.data());
    const auto run = [&](float fLevel, int iBlocks) {
        vIn.assign(480, fLevel);
        for (int i = 0; i < iBlocks; ++i)
            detector.Process();
        return vOut.back();
    };
    CHECK(run(0.0f, 10) == doctest::Approx(-0.6f).epsilon(0.01));
    detector.SetScaleTodB(true);
    CHECK(std::abs(run(0.1f, 50) + 20.0f) < 0.2f);
    // The two values are initialised from left to right, which the test relies on. The second is
    // read 10 blocks after the first, or 0.1 s, and 125 dB a second make 12.5 dB of it.
    const float fBefore = run(1e-4f, 1), fAfter = run(1e-4f, 10);
    CHECK(fBefore - fAfter == doctest::Approx(12.5f).epsilon(0.01));
    // Passes if Process gets along without any buffers; there is nothing to compare.
    detector.SetInput(nullptr);
    detector.SetOutput(nullptr);
    detector.Process();
}

TEST_CASE("Dynamic EQ: the detector hears its band")
{
    CProcData procData(4800, 48000.0f, 32L);
    // Two channels, of which the first is silent: it must not pull down the reading of the one
    // with the tone.
    CDynDetect detect(procData, 2, nullptr);
    TBuffer vSilence(4800), vTone(4800);
    detect.SetInput(0, vSilence.data());
    detect.SetInput(1, vTone.data());
    // An amplitude of 0.5 is -6 dB, which the low-pass, high-pass and unfiltered types have to
    // report as it is. The band-pass reads 12 dB more at its centre.
    const struct { int m_iType; float m_fHz, m_fDb; } aCases[] = {
        { CDynDetect::kLowPass, 50.0f, -6.0f }, { CDynDetect::kHighPass, 15000.0f, -6.0f }, { CDynDetect::kBandPass, 1000.0f, 6.0f },
        { CDynDetect::kUnfiltered, 7000.0f, -6.0f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_iType);
        detect.SetType(c.m_iType);
        detect.SetFreq(1000.0f);
        detect.Reset();
        for (size_t i = 0; i < vTone.size(); ++i) // 50 Hz and its multiples go on from block to block
            vTone[i] = 0.5f * std::sin(2.0f * float(M_PI) * c.m_fHz / 48000.0f * float(i));
        procData.BeginBlock(4800);
        // The first call lets the filter settle and its result is dropped. The tone fits a whole
        // number of periods into 4800 frames, so the second call carries on without a jump.
        detect.Calc();
        CHECK(std::abs(detect.Calc() - c.m_fDb) < 0.5f);
    }
    vTone.assign(4800, 0.0f);
    detect.Reset();
    detect.Calc();
    CHECK(detect.Calc() < -700.0f);
}

TEST_CASE("Dynamic EQ: the target sets its gain, and a drawn curve leaves the sound alone")
{
    CProcData procData(480, 48000.0f, 32L);
    procData.BeginBlock(480);
    // Four doubles for each of the three frequencies, filled by a temporary filter chain. The
    // table is declared ahead of the target that receives its pointer and so outlives it.
    std::vector<double> vSines(4 * 3);
    float aFreqs[] = { 50.0f, 1000.0f, 15000.0f };
    CBiquadChain(1, 1, procData, false, false).FillResponseLUT(3, aFreqs, vSines.data());
    CDynTarget target(procData, 1, vSines.data());
    target.SetFreq(1000.0f);
    const struct
    {
        int m_iType;
        float m_aDb[3];
    } aCases[] = {
        { CDynTarget::kLowShelf, { 6.0f, 3.0f, 0.0f } },
        { CDynTarget::kBell, { 0.0f, 6.0f, 0.0f } },
        { CDynTarget::kHighShelf, { 0.0f, 3.0f, 6.0f } },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_iType);
        target.SetType(c.m_iType);
        float aCurve[3];
        target.GetGraphData(aCurve, 3, 1.0f, 6.0f);
        // The curve comes out at half the dB value, hence the factor 2: a bell of 6 dB gives 3.0
        // at 1000 Hz. The shelves reach half their gain at that corner frequency.
        for (int i = 0; i < 3; ++i)
            CHECK(std::abs(2.0f * aCurve[i] - c.m_aDb[i]) < 0.2f);
    }
    // A constant through the low shelf, while a wild curve is drawn
    target.SetType(CDynTarget::kLowShelf);
    TBuffer v;
    target.Reset();
    // A constant is 0 Hz and lies fully inside the low shelf, so -6.0206 dB must halve it. The 40
    // dB curve drawn after each block would spoil this if it touched the filter that plays.
    for (int i = 0; i < 20; ++i) {
        v.assign(480, 1.0f);
        target.SetInput(0, v.data());
        target.SetOutput(0, v.data());
        target.Calc(-6.0206f);
        float aCurve[3];
        target.GetGraphData(aCurve, 3, 1.0f, 40.0f);
    }
    CHECK(v.back() == doctest::Approx(0.5f).epsilon(0.001));
    target.SetType(CDynTarget::kLevel);
    target.Reset();
    // Assigning the same size keeps the vector's memory, so the pointers that were set in the loop
    // are still good. The gain glides from 1 to 2 in this block and the next one starts at 2.
    v.assign(480, 1.0f);
    target.Calc(6.0206f);
    CHECK(v[0] == 1.0f);
    CHECK(v[479] == doctest::Approx(2.0f));
    v.assign(480, 1.0f);
    target.Calc(6.0206f);
    CHECK(v[0] == doctest::Approx(2.0f));
}

// Halves the signal
class CHalver final : public CTapeCompressor
{
public:
    using CGen::Process;
    using CTapeCompressor::CTapeCompressor;
    void SetInput(long, float* p) override { m_pIn = p; }
    void SetOutput(long, float* p) override { m_pOut = p; }
    void Process() override
    {
        std::transform(m_pIn, m_pIn + m_pProcData.m_lFrames, m_pOut, [](float f) { return 0.5f * f; });
    }
    void SetGain(float) override {}
    void SetClipCoefs(float, float, float, float, float, float, float, float) override {}
    void SetCompCoefs(float, float, float, float, float, float, float, float, float, float, float, float) override {}
    void SetCompCoef(long, float) override {}
    float *m_pIn = nullptr, *m_pOut = nullptr;
};

TEST_CASE("Tape: the result is in the outputs, compressed or not, and the inputs stay as they are")
{
    CProcData procData(4800, 48000.0f, 32L);
    procData.BeginBlock(4800);
    CTrueTapeProc tape(procData, 1, std::make_unique<CHalver>(procData));
    // The centre is the geometric mean, sqrt(100 * 10000) = 1000, where the test tone sits and the
    // band edges take least from it.
    tape.SetBandpass(100.0f, 10000.0f); // centre 1000 Hz
    TBuffer vIn = Sine(4800, 1000.0f, 0.01f), vOut(4800);
    const TBuffer vCopy = vIn;
    tape.SetInput(0, vIn.data());
    tape.SetOutput(0, vOut.data());
    const auto peak = [&] {
        tape.Process();
        return Peak(vOut, 2400);
    };
    // 0.01 is halved by CHalver and lifted by 1.5, which makes 0.0075. Without the compressor it
    // is 0.015.
    CHECK(peak() == doctest::Approx(0.0075f).epsilon(0.01)); // the clipper lifts small signals by half
    tape.SetCompBypass(true);
    CHECK(peak() == doctest::Approx(0.015f).epsilon(0.01));
    // -60 dB is 0.001, a tenth of the sine's peak, so the clipper has to hold the output down.
    tape.SetDistScale(-60.0f); // now they are ten times too loud
    CHECK(peak() < 0.0013f);
    CHECK(vIn == vCopy);
    tape.SetInput(0, nullptr);
    CHECK(std::abs(peak()) < 1e-6f);
}

TEST_CASE("Gate: thresholds, hold, look-ahead and keys")
{
    // A step up and down again, on the main signal or on a key
    const auto run = [](CNoisegateFX& gate, const TBuffer& vMain, const TBuffer& vKey, bool bKey) {
        TBuffer vL = vMain, vR = vMain;
        float *apIn[] = { vL.data(), vR.data(), bKey ? const_cast<float*>(vKey.data()) : nullptr, nullptr },
              *apOut[] = { vL.data(), vR.data() };
        for (size_t i = 0; i < vL.size(); i += 100) {
            TProcessInfo info(long(i), 100, apIn, apOut);
            gate.Process(&info);
            // Moves on to the next 100 frames. An absent key has to stay null, since it means that
            // there is no key.
            for (float*& p : apIn)
                p += p ? 100 : 0;
            for (float*& p : apOut)
                p += 100;
        }
        CHECK(vL == vR);
        return vL;
    };
    // The step is -40, -6 and then -26 dB. The last part lies between the two closing thresholds
    // of -20 and -30 dB, so the hysteresis alone decides whether the gate stays open there.
    TBuffer vStep(4000, 0.01f);
    std::fill(vStep.begin() + 1000, vStep.begin() + 2000, 0.5f);
    std::fill(vStep.begin() + 2000, vStep.end(), 0.05f);
    const TBuffer vOnes(4000, 1.0f);

    // Opens above -20 dB, closes below -20 or -30 dB, released at once
    const auto set = [](CNoisegateFX& gate, float fHysteresis, float fReduction, float fLookAhead) {
        gate.Coefficients({ .m_fThreshold = -20.0f,
                            .m_fHysteresis = fHysteresis,
                            .m_fReduction = fReduction,
                            .m_fHoldMs = 10.0f,
                            .m_fReleaseMs = 0.0f,
                            .m_fLookAheadMs = fLookAhead });
        gate.Reset();
    };
    CSlowGear gate(48000.0f, 2, 2, 128, false); // without a peak follower the moments are exact
    set(gate, 0.0f, -40.0f, 0.0f);
    auto v = run(gate, vOnes, vStep, true);
    CHECK(v[999] == doctest::Approx(0.01f));
    // A closed gate lets through -40 dB, or 0.01, so half way to 1 is 0.505. The attack takes 50
    // samples.
    CHECK(v[1000 + 24] == doctest::Approx(0.505f).epsilon(0.03)); // half way up after half the attack
    CHECK(v[1000 + 49] == 1.0f);
    // The last loud sample is 1999 and 10 ms of hold are 480 samples. With a release of 0 the very
    // next sample is already closed.
    CHECK(v[1999 + 480] == 1.0f); // held
    CHECK(v[1999 + 481] == doctest::Approx(0.01f));
    set(gate, -10.0f, -40.0f, 0.0f);
    CHECK(run(gate, vOnes, vStep, true).back() == 1.0f);
    set(gate, 0.0f, 20.0f, 0.0f); // ducks
    // A positive reduction turns the gate round: the signal passes while the key is low and drops
    // by 20 dB, to 0.1, while it is high.
    v = run(gate, vOnes, vStep, true);
    CHECK(v[999] == 1.0f);
    CHECK(v[1500] == doctest::Approx(0.1f));

    CNoisegateFX own(48000.0f, 0, 2, 128, false); // the signal is its own key; it opens before the step arrives
    set(own, 0.0f, -100.0f, 2.0f);
    v = run(own, vStep, vStep, false);
    // 2 ms of look-ahead are 96 samples, and the region is twice as long. The step comes out at
    // 1000 + 96. The quiet 0.01 just before it shows that the gate is open by then, because closed
    // it takes away 100 dB.
    CHECK(own.RegionGate() == 192);
    CHECK(v[1095] == doctest::Approx(0.01f));
    CHECK(v[1096] == 0.5f);

    CNoisegateFX mix(48000.0f, 2, 2, 128, true); // the key is added
    set(mix, 0.0f, 0.0f, 1.0f);
    v = run(mix, vOnes, vStep, true);
    // No reduction, so only the timing counts: the added key comes 48 samples late, which is 1 ms.
    // The direct mix adds it without that delay, at 1000.
    CHECK(v[1047] == doctest::Approx(1.01f));
    CHECK(v[1048] == 1.5f);
    mix.DoDirectMix(true);
    CHECK(run(mix, vOnes, vStep, true)[1000] == 1.5f);
}
