/*
 * Checks LFOs, helpers that follow a host's transport, a router and small units that map or smooth
 * control values. A typical run sets the block length with BeginBlock, processes, and reads one
 * value per control block of 32 frames at 48 kHz; different block lengths must give the same
 * course in time. The sync tests play the host themselves: they write the transport state before
 * the helpers read it. That state outlasts a test, so those that set it put it back at their end.
 */
#include "Sound.h"
#include "dsp/oscillators/modulation/ModShaper.h"
#include "dsp/oscillators/modulation/Modifier.h"
#include "dsp/oscillators/modulation/PolyLfo.h"
#include "dsp/oscillators/modulation/RCSmoother.h"
#include "dsp/oscillators/modulation/Router.h"
#include "dsp/oscillators/modulation/TempoSync.h"
#include "platform/MusicalContext.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <cmath>
#include <vector>

static constexpr float kFs = 48000.0f;

static std::vector<float> Run(CPolyLfo& lfo, CProcData& data, long lFrames, long lCall)
{
    std::vector<float> v, vOut(64);
    lfo.SetOutput(0, vOut.data());
    for (long l = 0; l < lFrames; l += lCall) {
        data.BeginBlock(lCall);
        lfo.Process();
        v.insert(v.end(), vOut.begin(), vOut.begin() + data.m_lNumSubBlocks);
    }
    return v;
}
// Counts the steps from below zero to zero or above, one for a cycle of a wave that swings around
// zero; a value of exactly 0 isn't counted twice.
static long Rises(const std::vector<float>& v)
{
    long l = 0;
    for (size_t i = 1; i < v.size(); ++i)
        l += v[i - 1] < 0.0f && v[i] >= 0.0f;
    return l;
}

TEST_CASE("LFO: the rate holds at any block length")
{
    for (long lCall : { 32L, 100L, 17L, 512L }) {
        CAPTURE(lCall);
        CProcData data(512, kFs, 32L);
        CPolyLfo lfo(data, false);
        lfo.SetRate(7.3f);
        lfo.SetStartPhase(0.0f);
        lfo.SetWave(CPolyLfo::kSine);
        lfo.Start();
        // 7.3 Hz for 10 s are 73 cycles; one more or less depends on how the first and the last
        // zero crossing fall.
        CHECK(std::abs(Rises(Run(lfo, data, 480000, lCall)) - 73) <= 1);
    }
}

TEST_CASE("LFO: sets off from the level at which it stood still")
{
    for (bool bNegative : { false, true }) {
        CAPTURE(bNegative);
        CProcData data(512, kFs, 32L);
        CPolyLfo lfo(data, bNegative);
        lfo.SetAsymmetry(0.4f);
        lfo.SetRate(3.1f);
        Run(lfo, data, 20000, 100);
        // Rate 0 freezes the wave in mid swing. At 0.1 Hz a call of 100 frames moves by just
        // 0.0002 cycles, so the first new value has to lie at the held one.
        lfo.SetRate(0.0f);
        const float fHeld = Run(lfo, data, 100, 100).back();
        lfo.SetRate(0.1f);
        CHECK(Run(lfo, data, 100, 100).front() == doctest::Approx(fHeld).epsilon(0.01));
    }
}

TEST_CASE("LFO: a rounded square begins where it would be if it had always swung")
{
    for (long lWave : { long(CPolyLfo::kBipolarSquare), long(CPolyLfo::kUnipolarSquare) })
        for (float fPhase : { 0.1f, 0.6f, 0.9f }) {
            CAPTURE(fPhase);
            CProcData data(512, kFs, 32L);
            CPolyLfo lfo(data, false);
            lfo.SetWave(lWave);
            lfo.SetCurve(0.67f);
            lfo.SetAsymmetry(0.34f);
            lfo.SetRate(1.0f);
            lfo.SetSyncPhase(fPhase);
            lfo.Reset();
            const std::vector<float> v = Run(lfo, data, 10 * 48000, 320);
            // 320 frames give 10 values, so a second, one cycle here, is 1500 values. The value
            // nine cycles on has the same phase, long after the start.
            CHECK(v.front() == doctest::Approx(v[9 * 1500]).epsilon(0.01));
        }
}

TEST_CASE("LFO: every wave stays within -1 and 1, whatever modulates it, and begins where it should")
{
    for (long lWave = 0; lWave < CPolyLfo::kNumWaves; ++lWave)
        for (float fCurve : { 0.0f, 0.8f, -0.8f }) {
            CAPTURE(lWave);
            CAPTURE(fCurve);
            CProcData data(512, kFs, 32L);
            CPolyLfo lfo(data, false);
            std::vector<float> vMod(64, 1.0f), vInput(64, 0.7f), vTable = { 0.0f, 1.0f, 0.0f, -1.0f };
            lfo.SetWave(lWave);
            lfo.SetCurve(fCurve);
            lfo.SetAsymmetry(0.3f);
            lfo.SetRate(20.0f);
            lfo.SetRateModDepth(3.0f);
            lfo.SetModulation(0, vMod.data());
            lfo.SetModulation(3, vInput.data());
            lfo.SetTableWaveshape(4, vTable.data(), false);
            lfo.Start();
            float fMost = 0.0f;
            for (float f : Run(lfo, data, 48000, 100))
                KeepLargest(fMost, f);
            CHECK(fMost <= (lWave == CPolyLfo::kNoise ? 8.0f : 1.0001f));
            CHECK(fMost > 0.0f);
            std::fill(vMod.begin(), vMod.end(), -0.8f); // a crawl, at the same level
            for (float f : Run(lfo, data, 48000, 100))
                REQUIRE(std::abs(f) <= (lWave == CPolyLfo::kNoise ? 8.0f : 1.0001f));

            // The extra element shows a write behind the 300 points. Two graphs in a row must be
            // equal, for the random waves as well, so drawing one may not change the next.
            std::vector<float> vFirst(301, 5.0f), vSecond(300);
            CHECK(lfo.GetGraphData(vFirst.data(), 300, 2.0f, 8.0f, 0.0f) == 300);
            lfo.GetGraphData(vSecond.data(), 300, 2.0f, 8.0f, 0.0f);
            CHECK(std::equal(vSecond.begin(), vSecond.end(), vFirst.begin()));
            CHECK(vFirst[300] == 5.0f);
        }
}

TEST_CASE("LFO: four voices side by side, a limit of cycles, a fade and a sync point")
{
    CProcData data(512, kFs, 32L);
    CPolyLfo a(data, false), b(data, true), c(data, false), d(data, false);
    ICGen* apNodes[] = { &a, &b, &c, &d };
    std::vector<float> vOut(64, 5.0f);
    for (ICGen* p : apNodes)
        p->SetOutput(0, vOut.data());
    data.BeginBlock(64);
    // Two control blocks times four lanes are 8 values; the ninth must keep its 5. b, the only one
    // built with true, rests at -1, the others at 1.
    a.Process(4, 4, apNodes); // no rate: constants
    for (int i = 0; i < 8; ++i)
        CHECK(vOut[size_t(i)] == (i % 4 == 1 ? -1.0f : 1.0f));
    CHECK(vOut[8] == 5.0f);

    a.SetRate(10.0f);
    a.m_lCycles = 2;
    a.SetStartPhase(0.5f);
    a.Start();
    const std::vector<float> v = Run(a, data, 48000, 100); // odd blocks: no value escapes the limit
    CHECK(Rises(v) == 2);
    CHECK(std::all_of(v.begin() + 600, v.end(), [](float f) { return f == 0.0f; }));

    c.SetRate(10.0f);
    c.SetWave(CPolyLfo::kRisingRamp);
    c.SetDelay(100.0f);
    c.SetStartPhase(-1.0f);
    c.Start();
    CHECK(std::abs(Run(c, data, 512, 512).front()) < 1e-3f);
    Run(c, data, 48000, 512);
    c.SetSyncPhase(0.0f);
    // Frame 256 begins control block 8: value 7 is still near the top of the old ramp, and value 8
    // at the bottom of the new one.
    c.SetSyncPoint(256, false);
    const std::vector<float> vSync = Run(c, data, 512, 512);
    CHECK(vSync[7] > 0.9f);
    CHECK(vSync[8] == doctest::Approx(-1.0f).epsilon(0.01));
}

TEST_CASE("LFO: a random step begins with its beat, also if rounding has left the one before a hair short of its end")
{
    CProcData data(512, kFs, 32L);
    CPolyLfo lfo(data, false);
    lfo.SetWave(CPolyLfo::kSampleAndHold);
    // 4800 frames at 9.9999 Hz are 0.99999 of a cycle, so the step hasn't ended by itself; the
    // sync at frame 0 must bring the new value.
    lfo.SetRate(9.9999f);
    lfo.Reset();
    const float fBefore = Run(lfo, data, 4800, 480).back();
    lfo.SetSyncPoint(0, false);
    CHECK(Run(lfo, data, 480, 480).front() != fBefore);
}

TEST_CASE("LFO: a group sounds like its voices one by one, from cycle to cycle")
{
    for (long lWave = 0; lWave < CPolyLfo::kNumWaves; ++lWave) {
        if (lWave == CPolyLfo::kTable || lWave == CPolyLfo::kSampledInput)
            continue;
        CAPTURE(lWave);
        CProcData data(512, kFs, 32L);
        std::vector<CPolyLfo> vLfos(8, CPolyLfo(data, false)); // the same chance for each pair
        std::vector<float> vGroup(64, -7.0f), vSingle(64, -7.0f);
        for (size_t i = 0; i < 8; ++i) {
            vLfos[i].SetOutput(0, (i < 4 ? vGroup : vSingle).data());
            vLfos[i].SetWave(lWave);
            vLfos[i].SetRate(3.0f + float(i % 4));
            vLfos[i].SetStartPhase(0.2f * float(i % 4));
            vLfos[i].Start();
        }
        ICGen* apNodes[] = { &vLfos[0], &vLfos[1], &vLfos[2] };
        for (long l = 0; l < 300; ++l) {
            data.BeginBlock(l % 3 == 0 ? 512 : l % 3 == 1 ? 100 : 7);
            apNodes[0]->Process(4, 3, apNodes);
            for (long k = 0; k < 3; ++k)
                vLfos[size_t(k + 4)].Process(4, k, nullptr);
            REQUIRE(std::equal(vGroup.begin(), vGroup.end(), vSingle.begin(),
                               [](float a, float b) { return std::abs(a - b) < 1e-5f; }));
        }
    }
}

// A transport at 119.7 quarter notes a minute, in 4/4
static TransportState At(long lPosition)
{
    TransportState state;
    state.lPosition = lPosition;
    state.lTempo = 119700;
    state.bPlaying = true;
    state.lSongPosition = long(double(lPosition) / double(kFs) * 119.7 / 60.0 * kSongUnitsPerQuarter);
    return state;
}

TEST_CASE("Tempo sync: no period and no step is lost or told twice, at any block length")
{
    // About 6015.04 frames: not a whole number, so the places where periods begin wander through
    // the blocks.
    const double dSixteenth = double(kFs) * 60.0 / 119.7 / 4.0;
    for (long lCall : { 1L, 32L, 37L, 256L, 512L }) {
        CAPTURE(lCall);
        SetTransportState(At(0));
        CTimeSync sync(kFs);
        sync.SetSyncPeriod(0.0f, 1.0f / 16.0f);
        CLfoSync lfo(kFs);
        lfo.SetLfoRate(8, 32.0f);
        CStepSync steps(kFs);
        steps.SetStepLength(1, 16);
        steps.SetNumSteps(5);
        long lPeriods = 0, lSteps = 0, lBars = 0;
        double dWorst = 0.0;
        for (long l = 0; l < 480000; l += lCall) {
            SetTransportState(At(l));
            long lAt, lStep, lFrame;
            sync.Process(l, lCall, lAt);
            // Below 0 nothing begins in this block; otherwise the place counts from the block's
            // start. Period k is due at k * 6015.04, and the count goes up with each one found, so
            // a period lost or told twice would put the later ones off by a sixteenth.
            if (lAt >= 0) {
                CHECK(lAt < lCall);
                KeepLargest(dWorst, double(l + lAt) - dSixteenth * double(lPeriods++));
            }
            steps.Process(l, lCall, lStep, lFrame, false, false);
            if (lStep >= 0) {
                CHECK(lStep == lSteps % 5);
                KeepLargest(dWorst, double(l + lFrame) - dSixteenth * double(lSteps++));
            }
            const long lBar = lfo.GetSyncPosition(l, lCall);
            if (lfo.m_bSyncInBlock)
                KeepLargest(dWorst, double(l + lBar) - 16.0 * dSixteenth * double(lBars++));
        }
        // 480000 / 6015.04 = 79.8, which makes 80 beginnings with the one at 0; the LFO, with 16
        // sixteenths to a period, gets 4.99 and so 5.
        CHECK(lPeriods == 80);
        CHECK(lSteps == 80);
        CHECK(lBars == 5);
        CHECK(dWorst <= 1.01);
    }
    ResetTransportState();
}

TEST_CASE("A step isn't lost when steps become shorter with it")
{
    ResetTransportState();
    CStepSync steps(48000.0f);
    steps.SetStepLength(1, 1);
    steps.SetNumSteps(2);
    long lStep, lFrame;
    steps.Process(0, 48000, lStep, lFrame, false, true);
    steps.SetStepLength(1, 128);
    // If a whole note lasts 2000 ms, as in the next test, a step of 1/128 is 750 frames and frame
    // 48000 is its 64th multiple: a step is due on frame 0, although the long one before wasn't
    // over.
    steps.Process(48000, 375, lStep, lFrame, false, false);
    CHECK(lFrame == 0);
}

TEST_CASE("Tempo sync: lengths, and the phase behind a jump of the host's cycle")
{
    TransportState state;
    state.bPlaying = state.bCycling = true;
    // The cycle ends 0.01 quarters after the song position: at 500 ms a quarter that is 5 ms or
    // 240 frames. It goes on at 1.25, a quarter into the period, and reckoned back to the start of
    // the block the phase is 0.25 - 0.01 = 0.24.
    state.lCycleStart = long(1.25 * kSongUnitsPerQuarter);
    state.lCycleEnd = long(4.0 * kSongUnitsPerQuarter);
    state.lSongPosition = long(3.99 * kSongUnitsPerQuarter);
    SetTransportState(state);
    CTimeSync sync(kFs);
    sync.SetSyncPeriod(0.0f, 0.25f);
    long lSync;
    float fPhase = -1.0f;
    CHECK(sync.Process(0, 512, lSync, fPhase));
    CHECK(sync.m_fWholeNoteMs == doctest::Approx(2000.0f));
    CHECK(sync.m_fPeriodMs == doctest::Approx(500.0f));
    CHECK(sync.GetJumpOffset() == doctest::Approx(240).epsilon(0.01));
    CHECK(sync.GetJumpPhase() == doctest::Approx(0.25f));
    CHECK(fPhase == doctest::Approx(0.24f).epsilon(0.01));
    fPhase = CTimeSync::kNoJumps;
    sync.SetSyncPeriod(0.0f, 0.0f); // no length: the last one stays, and with it a finite rate
    CHECK_FALSE(sync.Process(512, 512, lSync, fPhase));
    CHECK(fPhase == -1.0f);
    CHECK(sync.GetPeriodRate() == doctest::Approx(2.0f));

    CLfoSync lfo(kFs);
    lfo.SetLfoRate(14, 32.0f);
    lfo.GetSyncPosition(0, 32);
    // A control block of 32 frames is 1/750 of the 24000 frames in 500 ms; 0.0026667 is twice
    // that, so the phase covers 2 in a cycle.
    CHECK(lfo.m_fPhaseIncrement == doctest::Approx(0.0026667f));
    CHECK(lfo.m_fPeriodMs == doctest::Approx(500.0f));
    ResetTransportState();
}

TEST_CASE("Router: amounts, the via and the ways to add")
{
    CProcData data(512, kFs, 32L);
    CRouter router(data);
    float afSource[] = { 1.0f, 2.0f }, afVia[] = { 0.0f, 1.0f }, afOut[2] = {}, afSecond[2] = {};
    router.SetInput(0, afSource);
    router.SetOutput(0, afOut);
    router.SetOutput(1, afSecond);
    router.SetOutput(3, afSecond);
    // Outputs 0, 1 and 3 are set but two are counted: the gap at 2 ends the row.
    CHECK(router.GetNumActiveOutputs() == 2);
    router.SetScaling(1, 10.0f);
    router.SetMin(0.5f);
    router.SetMax(1.0f);
    router.SetModulation(0, afVia);
    data.BeginBlock(64);
    router.Process();
    // The via picks the amount between 0.5 and 1: 1 * 0.5 and 2 * 1, the latter times 10 on the
    // second output.
    CHECK(afOut[0] == 0.5f);
    CHECK(afOut[1] == 2.0f);
    CHECK(afSecond[1] == 20.0f);
    router.SetViaInvert(true);
    // Inverted, the via values 0 and 1 give the amounts 1 and 0.5, so both products are 1; mode 2
    // adds them to what the output holds already, 0.5 and 2.
    router.SetAddMode(2);
    router.Process();
    CHECK(afOut[0] == 1.5f);
    CHECK(afOut[1] == 3.0f);

    struct TCase
    {
        float m_fIn, m_fOut;
    };
    for (const TCase c :
         { TCase{ 0.0f, 0.0f }, { 0.284f, 1.0f }, { -0.5f, -5.5f }, { 1.0f, 36.0f }, { 7.0f, 36.0f }, { 0.2f, 0.5f } })
        CHECK(CRouter::PitchAmount(c.m_fIn) == doctest::Approx(c.m_fOut));
}

TEST_CASE("Modifier, shaper and smoother map control values")
{
    CProcData data(512, kFs, 32L);
    float afIn[] = { 0.25f, 0.5f, -1.0f, 2.0f, NAN }, afOut[5] = {};
    data.BeginBlock(5 * 32);
    CModifier modifier(data);
    modifier.SetInput(0, afIn);
    modifier.SetOutput(0, afOut);
    modifier.SetAdd(0.5f);
    modifier.SetScale(2.0f);
    modifier.Process();
    CHECK(afOut[1] == 2.0f);
    // The order matters: (0.5 + 0.5) * 2 = 2 before, 0.5 * 2 + 0.5 = 1.5 now.
    modifier.m_bScaleThenAdd = true;
    modifier.Process();
    CHECK(afOut[1] == 1.5f);

    // A start with an even distance, or a list of places, describes the same triangle: 0.25 gives
    // 0.5, inputs outside take the value of the nearest end, and NaN gives 0.
    for (bool bEqual : { true, false }) {
        CModShaper shaper(data, 1, 3);
        float afPlaces[] = { 0.0f, 0.5f, 1.0f }, afValues[] = { 0.0f, 1.0f, 0.0f }, *apOut[] = { afOut };
        if (bEqual)
            shaper.SetBreakpoints(0.0f, 0.5f, false);
        else
            shaper.SetBreakpoints(afPlaces, false);
        shaper.SetValues(0, afValues, false);
        shaper.ProcessBuffers(afIn, apOut, 5);
        for (int i = 0; i < 5; ++i)
            CHECK(afOut[i] == (i == 0 ? 0.5f : i == 1 ? 1.0f : 0.0f));
    }

    CRCSmoother smoother(data);
    std::vector<float> vAudio(512), vOnes(16, 1.0f);
    smoother.SetInput(0, vOnes.data());
    smoother.SetOutput(1, vAudio.data());
    smoother.SetTime(10.0f);
    smoother.Reset();
    data.BeginBlock(480);
    smoother.Process();
    // 10 ms are 480 frames, and the smoother's time is that of 90 % of the way from 0 to 1.
    CHECK(vAudio[479] == doctest::Approx(0.9f).epsilon(0.01));
}
