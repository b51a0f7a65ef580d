/*
 * Drives the base oscillator, the sine and the FM oscillator block by block and compares the
 * results with computed frequencies, phases and levels. The base oscillator turns note, cents,
 * hertz and modulation into one step per control block, and its sync output marks where cycles
 * begin. The group tests build their voices twice, once for a shared call that interleaves four
 * lanes and once to play alone, and demand nearly equal sound. Both copies need the same settings
 * and the same number of frames, since each keeps its own phase.
 */
#include "dsp/oscillators/FMOsc.h"
#include "dsp/oscillators/SineOsc.h"
#include "dsp/oscillators/Listen.h"
#include <doctest/doctest.h>

TEST_CASE("Oscillator: pitch to frequency")
{
    TRig rig;
    COscillator osc(rig.m_Data);
    osc.SetBase(1.0f);
    CHECK(osc.GetFrequency(0.0f) == doctest::Approx(8.1757989)); // note 0
    // Note, cents and modulation add up in semitones before the conversion, and hertz is added
    // after it: 60 - 0.3 + 0.25 is 59.95, which lies 9.05 below note 69, and 2 Hz come on top. A
    // note of 1e30 is held at 224, 155 above 69, and NaN leaves only the offset.
    const struct { float m_fNote, m_fCents, m_fHertz, m_fMod; double m_dFrequency; } aCases[] = {
        { 69.0f, 0.0f, 0.0f, 0.0f, 440.0 },
        { 69.0f, 50.0f, 0.0f, 0.0f, 440.0 * std::exp2(0.5 / 12.0) },
        { 60.0f, -30.0f, 2.0f, 0.25f, 440.0 * std::exp2(-9.05 / 12.0) + 2.0 },
        { 68.0f, 99.996f, 0.0f, 0.0f, 440.0 },
        { -40.0f, 0.0f, 3.0f, 0.0f, 3.0 },                                  // below the table only the offset is left
        { 1e30f, 0.0f, 0.0f, 0.0f, 440.0 * std::exp2(155.0 / 12.0) },
        { NAN, 0.0f, 5.0f, 0.0f, 5.0 },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_fNote);
        osc.SetSemitone(c.m_fNote);
        osc.SetCents(c.m_fCents);
        osc.SetHertz(c.m_fHertz);
        CHECK(osc.GetFrequency(c.m_fMod) == doctest::Approx(c.m_dFrequency).epsilon(1e-5));
    }
}

TEST_CASE("Oscillator: steps follow the modulation per control block and stay playable")
{
    TRig rig(100); // not a whole number of control blocks
    COscillator osc(rig.m_Data);
    osc.SetBase(2.0f);
    osc.SetSemitone(69.0f);
    // One value per control block: 100 frames at 32 each make four, the last only 4 frames long.
    float aMod[4] = { 0.0f, 12.0f, 200.0f, 0.0f };
    osc.SetModulation(0, aMod);
    rig.m_Data.BeginBlock(100);
    osc.Process();
    const float* pStep = osc.GetStepBuffer();
    CHECK(pStep[0] == doctest::Approx(2.0 * 440.0 / 48000.0));
    CHECK(pStep[1] == doctest::Approx(2.0 * 880.0 / 48000.0));
    // Note 269 would be far beyond the sample rate, so the step stops at 0.499 cycles a frame,
    // doubled by the base of 2.
    CHECK(pStep[2] == doctest::Approx(0.998));
    CHECK(pStep[3] == pStep[0]);
    for (int i = 0; i < 50; ++i) { // exactly: a frequency shifter at rest takes one from the other
        osc.SetCents(1.3f * float(i));
        osc.SetHertz(0.37f * float(i));
        osc.Process();
        CHECK(pStep[0] == osc.Step(0));
    }
    // Below zero the two part: the buffer stops at 0 while Step still gives the negative value.
    osc.SetHertz(-1000.0f);
    osc.Process();
    CHECK(pStep[0] == 0.0f);
    CHECK(osc.Step(0) < 0.0f);
}

TEST_CASE("Oscillator: sync output marks cycle starts to the fraction of a frame")
{
    for (const float fRange : { 1.0f, 2.0f, 1024.0f }) {
        CAPTURE(fRange);
        TRig rig;
        COscillator osc(rig.m_Data);
        osc.SetBase(fRange);
        osc.SetSemitone(0.0f);
        // Note 0 gives 8.1758 Hz, so the sum is 1000.3 Hz: a cycle takes 47.986 frames, and 4800
        // frames hold about 100 of them.
        osc.SetHertz(1000.3f - 8.1758f);
        std::vector<float> vSync(512);
        osc.SetSyncOutput(vSync.data());
        const auto v = rig.Run(4800, { 100, 1, 33, 256 }, vSync.data(), 1, [&] { osc.Process(); });
        double dLast = -1.0;
        long lCount = 0;
        for (size_t i = 0; i < v.size(); ++i) {
            if (v[i] == 0.0f)
                continue;
            REQUIRE(v[i] >= 1.0f);
            REQUIRE(v[i] < 2.0f);
            // A mark is 1 plus the part of a frame passed since the start, so 1.25 at frame 48
            // means a start at 47.75.
            const double dTime = double(i) - (v[i] - 1.0);
            if (dLast >= 0.0)
                REQUIRE(dTime - dLast == doctest::Approx(48000.0 / 1000.3).epsilon(1e-4));
            dLast = dTime;
            ++lCount;
        }
        CHECK(lCount >= 99);
        CHECK(lCount <= 101);
    }
}

TEST_CASE("Sine: in tune, clean, and the same in a group as alone")
{
    TRig rig;
    for (const long lWave : { 0L, 1L, 2L }) {
        for (const float fHz : { 16.35f, 440.0f, 9000.0f }) {
            CAPTURE(lWave);
            CAPTURE(fHz);
            CSineOsc osc(rig.m_Data);
            osc.SetWaveform(lWave);
            // Note -40 lies below the pitch table and adds nothing, which leaves exactly the hertz
            // value.
            osc.SetSemitone(-40.0f);
            osc.SetHertz(fHz);
            const auto v = rig.Run(osc, 96000, { 256, 100, 7 });
            CHECK(std::abs(CentsOff(v, fHz / 48000.0)) < 0.05);
            CHECK(std::abs(Partial(v.data(), 96000, fHz / 48000.0)) == doctest::Approx(1.0).epsilon(0.003));
        }
    }

    std::vector<float> vBlock(4 * 512, 7.0f);
    for (const long lCount : { 4L, 3L }) {
        std::vector<std::unique_ptr<CSineOsc>> vOscs, vSingles;
        ICGen* apNodes[4] = {};
        for (long k = 0; k < lCount; ++k) {
            for (auto* pv : { &vOscs, &vSingles }) {
                pv->push_back(std::make_unique<CSineOsc>(rig.m_Data));
                pv->back()->SetSemitone(50.0f + 11.0f * float(k));
                pv->back()->SetStartPhase(0.3f * float(k));
                pv->back()->Start();
            }
            apNodes[k] = vOscs[size_t(k)].get();
            vOscs[size_t(k)]->SetStepBuffer(vOscs[0]->GetStepBuffer());
            vOscs[size_t(k)]->SetOutput(0, vBlock.data());
        }
        const auto vGroup =
            rig.Run(3000, { 256, 100, 7 }, vBlock.data(), 4, [&] { vOscs[0]->Process(4, lCount, apNodes); });
        for (long k = 0; k < lCount; ++k) {
            // Other block lengths than the group's, so the sound must not depend on how it is cut.
            // Voice 2 at frame 10 stands at index 42 of the interleaved result.
            const auto vAlone = rig.Run(*vSingles[size_t(k)], 3000, { 64 });
            double dWorst = 0.0;
            for (size_t i = 0; i < vAlone.size(); ++i)
                KeepLargest(dWorst, double(vAlone[i]) - vGroup[4 * i + size_t(k)]);
            CHECK(dWorst < 1e-5);
        }
        // The round with four voices left sound in lane 3, so the marker has to be set again
        // before looking for it.
        std::fill(vBlock.begin(), vBlock.end(), 7.0f);
        vOscs[0]->Process(4, lCount, apNodes);
        CHECK((vBlock[3] == 7.0f) == (lCount == 3)); // a lane without a voice belongs to somebody else
    }
}

TEST_CASE("Sine: voices join, leave and change lanes while their pitches move")
{
    TRig rig(100, 48000.0f, 16);
    std::vector<float> vSound(400), vSteps(28), vSync(400), vAlone(100), vSyncAlone(100);
    std::vector<std::unique_ptr<CSineOsc>> vOscs, vSingles;
    for (int k = 0; k < 5; ++k) {
        for (auto* pv : { &vOscs, &vSingles })
            pv->push_back(std::make_unique<CSineOsc>(rig.m_Data));
        vOscs.back()->SetOutput(0, vSound.data());
        vOscs.back()->SetStepBuffer(vSteps.data());
        vOscs.back()->SetSyncOutput(vSync.data());
        vSingles.back()->SetOutput(0, vAlone.data());
        vSingles.back()->SetSyncOutput(vSyncAlone.data());
    }
    double dWorst = 0.0;
    for (long n = 0; n < 2000; ++n) {
        // Lengths cover 1 to 100, and counts go 1, 2, 1, 3, 3, 1, 2 and round again.
        const long lFrames = 1 + n * 37 % 100, lCount = 1 + n * n % 7 % 4;
        rig.m_Data.BeginBlock(lFrames);
        ICGen* apNodes[4] = {};
        for (long k = 0; k < lCount; ++k) {
            // Every third block the choice moves on by one voice: voice 1 belongs to lane 1 for n
            // from 0 to 2 and to lane 0 for n from 3 to 5.
            const size_t uOsc = size_t(n / 3 + k) % 5;
            apNodes[k] = vOscs[uOsc].get();
            // Only the voices that play get new pitches, in both copies, so a voice that rests
            // comes back with the same state on each side.
            for (auto* pOsc : { vOscs[uOsc].get(), vSingles[uOsc].get() }) {
                pOsc->SetSemitone(40.0f + 11.0f * float(uOsc) + float(n / 50 % 3));
                pOsc->SetHertz(float(n / 20 % 2));
            }
        }
        // A voice by itself takes the plain call with stride 1 and no node list, so oscillators
        // keep changing between both ways of processing.
        const long lStride = lCount > 1 ? 4 : 1;
        apNodes[0]->Process(lStride, lCount > 1 ? lCount : 0, lCount > 1 ? apNodes : nullptr);
        for (long k = 0; k < lCount; ++k) {
            // The singles share one output buffer, so each is compared before the next overwrites
            // it.
            vSingles[size_t(n / 3 + k) % 5]->Process();
            for (long i = 0; i < lFrames; ++i) {
                KeepLargest(dWorst, double(vSound[size_t(i * lStride + k)]) - vAlone[size_t(i)]);
                KeepLargest(dWorst, double(vSync[size_t(i * lStride + k)]) - vSyncAlone[size_t(i)]);
            }
        }
    }
    CHECK(dWorst < 1e-5);
}

TEST_CASE("Sine: start phases")
{
    TRig rig;
    const struct
    {
        float m_fStart, m_fFirst;
    } aCases[] = { { 0.0f, 0.0f }, { 0.25f, 1.0f }, { 0.75f, -1.0f }, { -2.0f, 1.0f }, { -1.0f, 0.0f } };
    // A start of -2 begins on the crest, where a wrapped phase would give 0. One frame at note 0
    // moves the sine by about 0.001, which is within the tolerance.
    for (const auto& c : aCases) {
        CAPTURE(c.m_fStart);
        CSineOsc osc(rig.m_Data); // at note 0 it hardly moves in one frame
        osc.SetStartPhase(c.m_fStart);
        osc.Start();
        CHECK(rig.Run(osc, 1)[0] == doctest::Approx(c.m_fFirst).epsilon(0.002));
    }
    std::vector<float> vSync(512);
    for (const float fStart : { 3.25f, 1e9f, INFINITY }) { // the sync output comes to an end too
        CSineOsc osc(rig.m_Data);
        osc.SetSyncOutput(vSync.data());
        osc.SetStartPhase(fStart);
        osc.Start();
        CHECK(std::abs(rig.Run(osc, 512)[0]) <= 1.0f);
    }
}

TEST_CASE("FM: index, modulator and ramps, alone and in a group")
{
    TRig rig(512, 48000.0f, 32);
    std::vector<float> vMod(4 * 512), vOffset(4 * 16), vAmount(4 * 16), vBlock(4 * 512);
    for (size_t i = 0; i < vMod.size(); ++i)
        vMod[i] = std::sin(0.01f * float(i));
    for (size_t i = 0; i < vOffset.size(); ++i) {
        vOffset[i] = 0.1f * float(i % 7);
        vAmount[i] = 0.02f * float(i % 5);
    }
    std::vector<std::unique_ptr<CFMOsc>> vOscs, vSingles;
    ICGen* apNodes[4] = {};
    for (long k = 0; k < 4; ++k) {
        for (auto* pv : { &vOscs, &vSingles }) {
            pv->push_back(std::make_unique<CFMOsc>(rig.m_Data));
            CFMOsc& osc = *pv->back();
            osc.SetSemitone(40.0f + 13.0f * float(k));
            osc.m_fIndexOffset = 0.2f * float(k);
            osc.m_fIndexAmount = 0.1f;
            // Voice 2 differs from its neighbours here, so the group cannot apply one setting to
            // all lanes.
            osc.m_bSmoothing = k != 2;
            osc.SetModulation(1, vOffset.data());
            osc.SetModulation(2, vMod.data());
            osc.SetModulation(3, vAmount.data());
            osc.SetOutput(0, vBlock.data());
        }
        apNodes[k] = vOscs[size_t(k)].get();
        vOscs[size_t(k)]->SetStepBuffer(vOscs[0]->GetStepBuffer());
        vSingles[size_t(k)]->SetStepBuffer(vSingles[0]->GetStepBuffer());
    }
    const auto vGroup = rig.Run(2000, { 100, 512, 1 }, vBlock.data(), 4, [&] { vOscs[0]->Process(4, 4, apNodes); });
    // With no node list the second argument is the lane to fill, so four calls build the same
    // interleaved block. The block lengths must match the group's, because the modulation buffers
    // are read from their beginning again in every block.
    const auto vAlone = rig.Run(2000, { 100, 512, 1 }, vBlock.data(), 4, [&] {
        for (long k = 0; k < 4; ++k)
            vSingles[size_t(k)]->Process(4, k, nullptr);
    });
    double dWorst = 0.0;
    for (size_t i = 0; i < vAlone.size(); ++i)
        KeepLargest(dWorst, double(vAlone[i]) - vGroup[i]);
    CHECK(dWorst < 1e-4);

    CFMOsc osc(rig.m_Data); // a quarter of a cycle ahead: a cosine
    // Index 1 times a modulator of 0.25 shifts the phase by a quarter cycle, and the sine there is
    // 1.
    osc.m_fIndexOffset = 1.0f;
    std::fill(vMod.begin(), vMod.end(), 0.25f);
    osc.SetModulation(2, vMod.data());
    osc.SetStartPhase(0.0f);
    osc.Start();
    CHECK(rig.Run(osc, 1)[0] == doctest::Approx(1.0));
    std::fill(vMod.begin(), vMod.end(), 1e30f); // a runaway modulator stays a sound
    for (const float f : rig.Run(osc, 512))
        REQUIRE(std::abs(f) <= 1.0001f);
    float aGraph[64];
    CHECK(osc.GetGraphData(aGraph, 64, 1e30f));
    CHECK_FALSE(osc.GetGraphData(nullptr, 64, 1.0f));
}
