/*
 * Checks the band-limited tables, then the band-limited oscillator. Its waves are held against
 * TIdealWave, which takes 512 tiny steps per frame and keeps its jumps hard; WorstDifference
 * compares the two only away from those jumps. Further tests measure tuning and aliasing, hard
 * sync from a master oscillator, groups of interleaved voices against single ones, and settings
 * out of range. The oscillator comes out four frames late, and the sync buffer carries 0 for
 * nothing or 1 plus the part of a frame that has passed since the sync.
 */
#include "dsp/oscillators/BlitOsc.h"
#include "dsp/oscillators/BlitService.h"
#include "dsp/oscillators/Listen.h"
#include <doctest/doctest.h>

TEST_CASE("Band-limited tables")
{
    // 129 rows of 8 points, one row for each place of the impulse between two samples.
    const float* const p = CBlitService::BlitTable(129, 8, true);
    REQUIRE(p);
    CHECK(p == CBlitService::BlitTable(129, 8, true));
    const float* const pBack = CBlitService::BlitTable(129, 8, false);
    const float* const pStep = CBlitService::BlepTable(129, 8, true);
    const float* const pRising = CBlitService::BlepResidualRisingTable(129, 8, true);
    const float* const pFalling = CBlitService::BlepResidualFallingTable(129, 8, true);
    for (int r = 0; r < 129; ++r) {
        double dSum = 0.0, dCentre = 0.0;
        for (int j = 0; j < 8; ++j) {
            const int i = r * 8 + j;
            dSum += p[i];
            dCentre += p[i] * j;
            // With false the rows come in the opposite order and each is the same: row 0 here is
            // row 128 there.
            REQUIRE(std::abs(p[i] - pBack[(128 - r) * 8 + j]) < 1e-6f);
            REQUIRE(std::abs(pStep[i] - dSum) < 1e-6);
            // The residual is what the smooth step has over a hard one that rises at point 3.
            REQUIRE(std::abs(pRising[i] - (pStep[i] - (j >= 3 ? 1.0f : 0.0f))) < 1e-6f);
            REQUIRE(pFalling[i] == -pRising[i]);
        }
        REQUIRE(dSum == doctest::Approx(1.0));
        // The centre of the impulse moves from point 4 in row 0 to point 3 in row 128, one sample
        // in 128 equal steps.
        REQUIRE(std::abs(dCentre - (4.0 - r / 128.0)) < 0.05);
    }
    CHECK(p[4] == 1.0f);
    CHECK(p[128 * 8 + 3] == 1.0f);
    // 128 rows or 7 points give null; a single row is allowed and has its impulse at point 3.
    CHECK(CBlitService::BlitTable(128, 8, true) == nullptr);
    CHECK(CBlitService::BlepResidualFallingTable(129, 7, true) == nullptr);
    CHECK(CBlitService::BlitTable(1, 8, true)[3] == 1.0f);
}

// The waves as they are meant, in steps so small that every order of events comes out by itself
struct TIdealWave
{
    static constexpr long kSteps = 512;

    // dSyncLate is the part of the frame left after the sync, and a negative value means none. 0.3
    // puts the sync at step 511 - 153 = 358, so 153 steps follow it.
    void Frame(double dStep, double dWidth, double dOffset, double dSyncLate)
    {
        for (long i = 0; i < kSteps; ++i) {
            m_dPhase += dStep / kSteps;
            const bool bSync = dSyncLate >= 0.0 && i == kSteps - 1 - long(dSyncLate * kSteps);
            if (m_dPhase >= 1.0)
                m_dPhase -= 1.0;
            // After the wrap, so that a sync in the same step has the last word. With an offset
            // the phase goes on from below 0.
            if (bSync)
                m_dPhase = -dOffset;
        }
        m_vSaw.push_back(0.5 - m_dPhase);
        // Both levels are shifted by the width, so the mean over a whole cycle is 0.
        m_vPulse.push_back(m_dPhase < dWidth ? 1.0 - dWidth : -dWidth);
        // Moves the phase into -0.25 to 0.75, where the triangle is two straight lines: from -0.5
        // at -0.25 up to 0.5 at 0.25, and down again.
        const double p = m_dPhase - std::floor(m_dPhase + 0.25);
        m_vTriangle.push_back(p < 0.25 ? 2.0 * p : 1.0 - 2.0 * p);
    }
    double m_dPhase = 0.0;
    std::vector<double> m_vSaw, m_vPulse, m_vTriangle;
};

// The worst difference from the ideal away from jumps, where band-limiting changes nothing. The leak of the integrators
// bends the waves a little; a missing or misplaced jump shows as a fifth or more.
static double WorstDifference(const std::vector<float>& v, const std::vector<double>& vIdeal)
{
    double dWorst = 0.0, dMean = 0.0;
    std::vector<double> vDiff;
    for (size_t i = 400; i + 10 < v.size(); ++i) {
        bool bJump = false;
        // A jump within five frames rules the frame out. The steepest saw in these tests, 1900 Hz,
        // falls 0.04 per frame, so 0.05 tells a jump from a slope.
        for (size_t j = i - 5; j < i + 5; ++j)
            bJump |= std::abs(vIdeal[j + 1] - vIdeal[j]) > 0.05;
        if (!bJump)
            vDiff.push_back(v[i + 4] - vIdeal[i]);
    }
    // A constant offset is no error here; only what is left without the mean counts.
    for (double d : vDiff)
        dMean += d / double(vDiff.size());
    for (double d : vDiff)
        KeepLargest(dWorst, d - dMean);
    // With too few frames left to compare, 1.0 fails every tolerance in use, so an empty
    // comparison can't pass.
    return vDiff.size() > 100 ? dWorst : 1.0;
}

TEST_CASE("Band-limited oscillator: waveforms, with odd blocks")
{
    const float fHz = 437.3f;
    TIdealWave ideal;
    for (long i = 0; i < 4000; ++i)
        ideal.Frame(fHz / 48000.0, 0.3, 0.0, -1.0);
    const struct { long m_lWave; const std::vector<double>& m_vIdeal; double m_dTolerance; } aCases[] = {
        { CBlitOsc::kTriangle, ideal.m_vTriangle, 0.06 },
        { CBlitOsc::kSaw, ideal.m_vSaw, 0.03 },
        { CBlitOsc::kPulse, ideal.m_vPulse, 0.03 },
        { CBlitOsc::kSyncedSaw, ideal.m_vSaw, 0.03 },   // nobody syncs
        { CBlitOsc::kSyncedPulse, ideal.m_vPulse, 0.03 },
        { CBlitOsc::kSkewedTriangle, ideal.m_vTriangle, 0.06 },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_lWave);
        TRig rig;
        CBlitOsc osc(rig.m_Data);
        osc.SetWaveform(c.m_lWave);
        osc.SetPW(0.3f);
        osc.SetSemitone(-40.0f);
        osc.SetHertz(fHz);
        osc.SetStartPhase(0.0f);
        osc.Start();
        CHECK(osc.GetPhase() == 0.0f);
        CHECK(WorstDifference(rig.Run(osc, 4000, { 1, 100, 7, 33, 512 }), c.m_vIdeal) < c.m_dTolerance);
    }
}

TEST_CASE("Band-limited oscillator: in tune, and little folds back")
{
    const struct { long m_lWave, m_lCycles; double m_dFloorDb; } aCases[] = {
        { CBlitOsc::kSaw, 101, -67.0 }, { CBlitOsc::kSaw, 1501, -55.0 }, { CBlitOsc::kTriangle, 1501, -60.0 },
        { CBlitOsc::kPulse, 301, -64.0 }, { CBlitOsc::kImpulses, 301, -53.0 },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_lWave);
        CAPTURE(c.m_lCycles);
        TRig rig(512, 48000.0f);
        CBlitOsc osc(rig.m_Data);
        osc.SetWaveform(c.m_lWave);
        osc.SetPW(0.5f);
        osc.SetSemitone(-40.0f);
        // A whole number of cycles in 32768 frames, so the block measured holds no broken cycle:
        // 101 of them are about 148 Hz.
        osc.SetHertz(float(c.m_lCycles) * 48000.0f / 32768.0f);
        rig.Run(osc, 48000);
        const auto v = rig.Run(osc, 32768);
        CHECK(std::abs(CentsOff(v, double(c.m_lCycles) / 32768.0)) < 0.02);
        CHECK(NoiseFloorDb(v, c.m_lCycles, 0.25) < c.m_dFloorDb);
    }
}

TEST_CASE("Band-limited oscillator: hard sync in every order of edge, wrap and sync")
{
    // The slave at 301.3 Hz is synced close to its own wrap, and 1900 Hz against 211 Hz wraps nine
    // times between syncs.
    const struct
    {
        float m_fMaster, m_fSlave, m_fOffset;
    } aCases[] = {
        { 300.0f, 470.0f, 0.0f },  { 300.0f, 301.3f, 0.0f }, { 1000.7f, 1601.1f, 0.0f },
        { 211.0f, 1900.0f, 0.0f }, { 300.0f, 470.0f, 0.2f },
    };
    for (const auto& c : aCases) {
        for (const long lWave : { long(CBlitOsc::kSyncedSaw), long(CBlitOsc::kSyncedPulse) }) {
            CAPTURE(c.m_fSlave);
            CAPTURE(lWave);
            TRig rig;
            COscillator master(rig.m_Data);
            CBlitOsc osc(rig.m_Data);
            master.SetBase(1.0f);
            std::vector<float> vSync(512), vBlock(512), vAllSync;
            master.SetSyncOutput(vSync.data());
            master.SetSemitone(-40.0f);
            master.SetHertz(c.m_fMaster);
            osc.SetWaveform(lWave);
            CHECK(osc.GetSyncUsed());
            osc.SetSyncInput(vSync.data());
            osc.SetSyncOffset(c.m_fOffset);
            osc.SetPW(0.4f);
            osc.SetSemitone(-40.0f);
            osc.SetHertz(c.m_fSlave);
            osc.SetStartPhase(0.0f);
            osc.Start();
            osc.SetOutput(0, vBlock.data());
            const auto v = rig.Run(6000, { 100, 1, 256 }, vBlock.data(), 1, [&] {
                // The master goes first, as the slave reads the sync of the same block. The syncs
                // are gathered for the ideal wave, which then needs no knowledge of the master's
                // phase.
                master.Process();
                vAllSync.insert(vAllSync.end(), vSync.begin(), vSync.begin() + rig.m_Data.m_lFrames);
                osc.Process();
            });
            TIdealWave ideal;
            for (const float f : vAllSync)
                ideal.Frame(c.m_fSlave / 48000.0, 0.4, c.m_fOffset, f - 1.0);
            CHECK(WorstDifference(v, lWave == CBlitOsc::kSyncedSaw ? ideal.m_vSaw : ideal.m_vPulse) <
                  (c.m_fOffset > 0.0f ? 0.1 : 0.06));
        }
    }
}

TEST_CASE("Band-limited oscillator: a group renders what its members would alone")
{
    for (const long lWave : { 0L, 1L, 2L, 3L, 4L }) {
        for (const long lCount : { 4L, 3L }) {
            CAPTURE(lWave);
            TRig rig;
            // Four lanes are interleaved in these buffers; the 7 in the output shows where nobody
            // wrote.
            std::vector<float> vWidth(4 * 16), vSync(4 * 512), vBlock(4 * 512, 7.0f);
            for (size_t i = 0; i < vWidth.size(); ++i)
                vWidth[i] = 0.05f * float(i % 5);
            // 149 is 4 * 37 + 1, so the syncs go round the lanes: lane 0 in frame 0, lane 1 in
            // frame 37, lane 2 in frame 74.
            for (size_t i = 0; i < vSync.size(); i += 149)
                vSync[i] = 1.3f;
            std::vector<std::unique_ptr<CBlitOsc>> vGroup, vSingles;
            ICGen* apNodes[4] = {};
            for (long k = 0; k < lCount; ++k) {
                for (auto* pv : { &vGroup, &vSingles }) {
                    pv->push_back(std::make_unique<CBlitOsc>(rig.m_Data));
                    CBlitOsc& osc = *pv->back();
                    osc.SetWaveform(lWave);
                    osc.SetSemitone(60.0f + 9.0f * float(k));
                    osc.SetPW(0.3f);
                    osc.SetModulation(1, vWidth.data());
                    osc.SetSyncInput(vSync.data());
                    osc.SetStepBuffer((*pv)[0]->GetStepBuffer());
                    osc.SetOutput(0, vBlock.data());
                }
                apNodes[k] = vGroup[size_t(k)].get();
            }
            // The first member renders the whole group in one call; the single ones are called one
            // by one, each for its own lane k.
            const auto a =
                rig.Run(3000, { 512, 100, 2 }, vBlock.data(), 4, [&] { vGroup[0]->Process(4, lCount, apNodes); });
            const auto b = rig.Run(3000, { 512, 100, 2 }, vBlock.data(), 4, [&] {
                for (long k = 0; k < lCount; ++k)
                    vSingles[size_t(k)]->Process(4, k, nullptr);
            });
            double dWorst = 0.0;
            for (size_t i = 0; i < a.size(); ++i)
                KeepLargest(dWorst, double(a[i]) - b[i]);
            CHECK(dWorst < 1e-5);
            // The last value belongs to lane 3, which must stay untouched when there are three
            // members.
            CHECK((a.back() == 7.0f) == (lCount == 3));
        }
    }
}

TEST_CASE("Band-limited oscillator: settings at the edge")
{
    TRig rig;
    CBlitOsc osc(rig.m_Data);
    // Both numbers are out of range and leave the wave as it was.
    osc.SetWaveform(-1);
    osc.SetWaveform(8);
    CHECK(osc.GetWaveform() == CBlitOsc::kTriangle);
    osc.OnSetPhase(0.3f);
    CHECK(osc.GetPhase() == 0.3f);
    rig.Run(osc, 64);
    osc.SetWaveform(CBlitOsc::kSaw); // the phase goes on
    const float fStep = 440.0f / 48000.0f;
    osc.SetSemitone(69.0f);
    const float fPhase = osc.GetPhase();
    CHECK(std::abs(fPhase - 0.3f) < 0.02f);
    rig.Run(osc, 10);
    CHECK(osc.GetPhase() == doctest::Approx(fPhase + 10.0f * fStep).epsilon(1e-3));

    for (const long lWave : { 2L, 4L }) // a pulse never vanishes
        for (const float fWidth : { -3.0f, 0.0f, 1.0f, 3.0f }) {
            osc.SetWaveform(lWave);
            osc.SetPW(fWidth);
            const auto v = rig.Run(osc, 2000);
            CHECK(*std::max_element(v.begin() + 1000, v.end()) - *std::min_element(v.begin() + 1000, v.end()) > 0.5f);
        }
    std::vector<float> vSkew(16);
    osc.SetModulation(1, vSkew.data());
    osc.SetWaveform(CBlitOsc::kSkewedTriangle); // keeps its mean while the skew moves
    for (int i = 0; i < 300; ++i) {
        std::fill(vSkew.begin(), vSkew.end(), i % 3 ? -0.9f : 0.8f);
        for (const float f : rig.Run(osc, 200))
            REQUIRE(std::abs(f) < 1.0f);
    }
    osc.SetModulation(1, nullptr);
    osc.SetHertz(-1e9f); // stands still at an edge
    for (const long lWave : { 0L, 1L, 2L, 3L, 4L, 5L, 6L, 7L }) {
        osc.SetWaveform(lWave);
        osc.OnSetPhase(1.0f);
        for (const float f : rig.Run(osc, 200))
            REQUIRE(std::abs(f) <= 1.0f);
    }
    std::vector<float> vBlock(4 * 512, 7.0f); // no sound is silence, not the last block again
    osc.SetOutput(0, vBlock.data());
    // Lane 1 alone: the call clears its own value and leaves lane 0 as it was.
    osc.Process(4, 1, nullptr);
    CHECK(vBlock[1] == 0.0f);
    CHECK(vBlock[0] == 7.0f);
}
