#include "dsp/blocks/dynamics/BoundGuard.h"
#include "dsp/blocks/dynamics/DownwardCompressor.h"
#include <cmath>
#include <doctest/doctest.h>
#include <limits>
#include <vector>

using TBuffer = std::vector<float>;

TEST_CASE("Runaway guard: fades out before the first bad sample and stays silent until a reset")
{
    const float fNaN = std::numeric_limits<float>::quiet_NaN(), fInf = std::numeric_limits<float>::infinity();
    const struct { size_t m_uBad; float m_fBad; size_t m_uFade; } aCases[] = {
        { 10, 200.0f, 5 }, { 500, fNaN, 100 }, { 0, -fInf, 0 }, { 1, -101.0f, 0 }, { 700, 100.0f, 700 },       // the last one is allowed
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_uBad);
        CProcData procData(700, 48000.0f, 32L);
        procData.BeginBlock(700);
        CBoundGuard guard(procData);
        TBuffer v(701, 1.0f);
        v[c.m_uBad] = c.m_fBad;
        guard.SetInput(0, v.data());
        guard.Process();
        for (size_t i = 0; i < 700; ++i)
            REQUIRE(v[i] == doctest::Approx(i < c.m_uFade ? c.m_uFade == 700 ? 1.0f : 1.0f - float(i + 1) / float(c.m_uFade) : 0.0f));
        if (c.m_uFade == 700)
            continue;
        v.assign(701, 1.0f);
        v[500] = fNaN;                                  // still running away
        guard.Process();
        CHECK(v[0] == 0.0f);
        CHECK(v[699] == 0.0f);
        guard.Reset();
        v.assign(701, 1.0f);
        guard.Process();
        CHECK(v[0] == 1.0f);
    }
}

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
    float Settle(float fLevelDb)                        // 2 seconds
    {
        m_vLevel.assign(480, std::pow(10.0f, 0.05f * fLevelDb));
        m_Model.SetSCInput(m_vLevel.data());
        for (int i = 0; i < 200; ++i)
            m_Model.Process();
        return m_vGain.back();
    }
    CProcData m_ProcData{480, 48000.0f, 32L};
    TBuffer m_vLevel = TBuffer(480), m_vGain = TBuffer(480);
    CDownwardCompressor m_Model{m_ProcData};
};

TEST_CASE("Downward compressor: the processing follows the drawn curve, make-up counts once")
{
    TCompressor c;
    c.m_Model.Coefficients(CCompressorBase::kMakeUpDb, 6.0206f);
    const struct { float m_fDb, m_fGain; } aCases[] = { { -10.0f, 1.0f }, { -20.0f, 1.0f }, { -40.0f, 0.1f }, { -90.0f, 3.162e-4f }, { -130.0f, 1e-4f } };
    for (const auto& point : aCases) {
        CAPTURE(point.m_fDb);
        CHECK(c.Settle(point.m_fDb) == doctest::Approx(point.m_fGain).epsilon(0.01));
        float fLevel = c.m_vLevel[0], aDrawn[2], aLevels[2] = { fLevel, fLevel };
        c.m_Model.GainRedCurve(aDrawn, aLevels, 2);
        CHECK(aDrawn[0] == doctest::Approx(2.0f * point.m_fGain).epsilon(0.01));
    }
    c.Settle(-10.0f);
    TBuffer vSignal(480, 1.0f);
    c.m_Model.PostProcess(vSignal.data());              // glides there from before
    CHECK(vSignal[0] == doctest::Approx(1.0f + 1.0f / 480.0f));
    CHECK(vSignal[479] == doctest::Approx(2.0f));

    c.m_Model.Reset();                                  // starts open, without a fade, and the meter with it
    c.m_Model.Process();
    CHECK(c.m_vGain[0] == 1.0f);
    CHECK(c.m_Model.GetGainReduction_dB(true) == 0.0f);
    c.m_Model.Coefficients(CCompressorBase::kAutoGainPointDb, -40.0f);
    CHECK(c.m_Model.GetAutoGain() == doctest::Approx(10.0f));
}

TEST_CASE("Circuit-model base: clip stages")
{
    const struct { long m_lMode; float m_fIn, m_fOut; } aCases[] = {
        { 0, 1.3f, 1.3f }, { 1, 0.5f, 0.6875f }, { 1, 1.2f, 1.0f }, { 2, 0.5f, 0.5820f }, { 3, -1.3f, -1.0f },
    };
    for (const auto& c : aCases) {
        TCompressor compressor;
        compressor.m_Model.SetClipMode(c.m_lMode);
        TBuffer vSignal(480, c.m_fIn);
        compressor.m_Model.PostProcess(vSignal.data());
        CHECK(vSignal[479] == doctest::Approx(c.m_fOut).epsilon(0.0001));
    }
}
