/*
 * Plays tones and noise through the dynamic equalizer, as the bare effect and as the single-band
 * and many-band plug-ins, and measures level, delay and smoothness of what comes out. The bare
 * effect gets its coefficients first and then a Reset, so that a measurement starts from known
 * settings. Where a change while running is the subject there is no Reset, and the state of one
 * Run carries over into the next.
 */
#include "effects/dynamics/DynEQFX.h"
#include "framework/TestHost.h"
#include "Run.h"
#include <doctest/doctest.h>

CPlugInShell* NewInstanceCDynEQShell();
CPlugInShell* NewInstanceCMBDynEQShell();

TEST_CASE("Dynamic EQ: gain for a level above the threshold")
{
    // The sine is at -6 dB. With the threshold at -12 it is 6 dB over, so ratio 1 gives 6 dB of
    // change (0.501), ratio 0.5 gives 3 dB (0.708), and a range of -3 stops at 3 dB again. The
    // sign of the range sets the direction: 24 turns the same 6 dB into a boost, 1.995.
    const struct { char m_aWhat[40]; float m_fThreshold, m_fRatio, m_fRange, m_fGain; bool m_bZeroLatency; } aCases[] = {
        { "one dB for each",         -12, 1,    -24, 0.501f, false },
        { "half a dB for each",      -12, 0.5f, -24, 0.708f, false },
        { "up to the range",         -12, 1,    -3,  0.708f, false },
        { "upwards",                 -12, 1,    24,  1.995f, false },
        { "below the threshold",     -3,  1,    -24, 1.0f,   false },
        { "without latency",         -12, 1,    -24, 0.501f, true },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        CDynEQFX fx(48000.0f, 0, 2, 512, 1, 0);
        fx.Coefficients(CDynEQ::kDetectorType, CDynDetect::kUnfiltered);
        fx.Coefficients(CDynEQ::kTargetType, CDynTarget::kLevel);
        fx.Coefficients(CDynEQ::kThreshold, c.m_fThreshold);
        fx.Coefficients(CDynEQ::kRatio, c.m_fRatio);
        fx.Coefficients(CDynEQ::kRange, c.m_fRange);
        fx.SetZeroLatency(c.m_bZeroLatency);
        fx.Reset();
        CHECK(fx.GetProcessDelay() == (c.m_bZeroLatency ? 0 : 480));
        const std::vector<float> v = Sine(24000, 3000.0f, 0.5012f); // -6 dB, whole periods in a control step
        const std::vector<float> out = Run(fx, { v, v }, { 512, 100, 7 })[1];
        float fError = 0.0f;
        // The first 12000 samples are left for the gain to settle. The start also keeps i minus
        // the delay, at most 480, from going below zero.
        for (size_t i = 12000; i < v.size(); ++i)
            KeepLargest(fError, out[i] - c.m_fGain * v[i - size_t(fx.GetProcessDelay())]);
        CHECK(fError < 0.01f);
    }
}

TEST_CASE("Dynamic EQ: what a low threshold left behind doesn't burst out with the next setting")
{
    const std::vector<float> v = Sine(24000, 1000.0f, 0.1f);
    for (const long lBands : { 1L, 8L }) {
        CAPTURE(lBands);
        CDynEQFX fx(48000.0f, 0, 1, 512, lBands, 0);
        fx.SetNumBandsAndRelatedParams(int(lBands), 500.0f, 2000.0f);
        const auto set = [&](float fThreshold, float fRatio) {
            fx.Coefficients(CDynEQ::kThreshold, fThreshold);
            fx.Coefficients(CDynEQ::kRatio, fRatio);
        };
        // The tone is at -20 dB, 30 dB above a threshold of -50. Ratio 0.01 makes only 0.3 dB of
        // that, but if the excess were still held when the ratio becomes 8, it would ask for 240
        // dB and be stopped only by this range, at 40 dB. The slow release would let such a
        // leftover last into the next Run.
        fx.Coefficients(CDynEQ::kRange, 40.0f);
        fx.Coefficients(CDynEQ::kRelease, 1000.0f);
        set(-50.0f, 0.01f);
        fx.Reset();
        Run(fx, { v });
        set(0.0f, 8.0f);
        CHECK(Peak(Run(fx, { v })[0]) < 0.15f);

        set(-50.0f, 8.0f); // nor do the gains of several settings add up
        Run(fx, { v });
        set(0.0f, 8.0f);
        // 64 samples are too few for the slow release to finish, so the next setting meets a gain
        // still on its way down.
        Run(fx, { Sine(64, 1000.0f, 0.1f) });
        set(-50.0f, 8.0f);
        // 0.1 raised by the full 40 dB is 10; gains that piled up would go past 11.
        CHECK(Peak(Run(fx, { v })[0]) < 11.0f);
        fx.Reset(); // nothing is left to come from
        set(0.0f, 8.0f);
        CHECK(Peak(Run(fx, { v })[0]) < 0.15f);
    }
}

TEST_CASE("Dynamic EQ: all bands are heard")
{
    CDynEQFX fx(48000.0f, 0, 1, 512, 4, 800);
    fx.Coefficients(CDynEQ::kThreshold, -30.0f);
    fx.Coefficients(CDynEQ::kRange, -12.0f);
    // Four bands at equal ratios from 100 to 12500 Hz lie a factor of 5 apart, the cube root of
    // 125, which gives the tones below.
    fx.SetNumBandsAndRelatedParams(4, 100.0f, 12500.0f);
    fx.Reset();
    for (const float fHz : { 100.0f, 500.0f, 2500.0f, 12500.0f }) {
        CAPTURE(fHz);
        const std::vector<float> out = Run(fx, { Sine(48000, fHz, 0.5f) })[0];
        CHECK(Peak(out, 24000) == doctest::Approx(0.125f).epsilon(0.15));
    }
    // Many that overlap do about what one is asked for
    CDynEQFX many(48000.0f, 0, 1, 512, 64, 800);
    many.Coefficients(CDynEQ::kThreshold, -60.0f);
    many.Coefficients(CDynEQ::kRange, -12.0f);
    many.Coefficients(CDynEQ::kDetectorQ, 5.0f);
    many.Coefficients(CDynEQ::kTargetQ, 5.0f);
    many.SetNumBandsAndRelatedParams(64, 20.0f, 20000.0f);
    many.Reset();
    std::vector<float> v = Sine(48000, 200.0f, 0.1f);
    for (const float fHz : { 632.0f, 2000.0f })
        for (size_t i = 0; i < v.size(); ++i)
            v[i] += 0.1f * float(std::sin(2.0 * M_PI * fHz * double(i) / 48000.0));
    const std::vector<float> out = Run(many, { v })[0];
    // Three tones are compared by energy, over the second half only. If the gains of overlapping
    // bands simply multiplied, the result would fall far below -12 dB.
    double dIn = 0.0, dOut = 0.0;
    for (size_t i = 24000; i < v.size(); ++i) {
        dIn += double(v[i]) * v[i];
        dOut += double(out[i]) * out[i];
    }
    CHECK(10.0 * std::log10(dOut / dIn) == doctest::Approx(-12.0).epsilon(0.2));
}

TEST_CASE("Dynamic EQ: what the detector hears doesn't click when its type or the number of bands changes")
{
    for (const long lBands : { 1L, 64L }) {
        CAPTURE(lBands);
        CDynEQFX fx(48000.0f, 0, 1, 512, lBands, 800);
        fx.Coefficients(CDynEQ::kMonitor, 1.0f);
        fx.SetNumBandsAndRelatedParams(14, 30.0f, 15000.0f);
        fx.Reset();
        // 9840 samples are 10.25 periods of 960. The reversed copy starts at the value where this
        // one ends, so the joined input has no jump of its own.
        const std::vector<float> vIn = Sine(9840, 50.0f, 0.5f); // ends with a peak, from which the next one falls
        std::vector<float> vOut;
        for (int i = 0; i < 8; ++i) {
            std::vector<float> v = vIn;
            if (i % 2)
                std::reverse(v.begin(), v.end());
            const std::vector<float> out = Run(fx, { v })[0];
            vOut.insert(vOut.end(), out.begin(), out.end());
            fx.Coefficients(CDynEQ::kDetectorType,
                            float(i % 2 ? CDynDetect::kLowPass + i / 2 : CDynDetect::kUnfiltered));
            fx.SetNumBandsAndRelatedParams(i % 2 ? 14 : 50, 0.0f, 0.0f);
        }
        // Silence would pass the check for bends, so a level is asked for first.
        CHECK(Peak(vOut) > 0.1f);
        CHECK(LargestBend(vOut, 4800) < 0.05f);
    }
}

TEST_CASE("Dynamic EQ plug-ins: coupled controls, curves, frequencies apart, latency")
{
    enum { kDetectFreq = 3, kEQFreq = 7, kCouple = 15, kZeroLatency = 18, kFreqLow, kFreqHigh };
    CTestPlugIn one(NewInstanceCDynEQShell()), many(NewInstanceCMBDynEQShell());
    CHECK(one->GetProcessDelay() == 480);
    one->CtrlSetValue(kCouple, 1.0f);
    one->CtrlSetValue(kDetectFreq, 2000.0f);
    CHECK(one->CtrlValue(kEQFreq) == doctest::Approx(2000.0f));
    one->CtrlSetValue(kZeroLatency, 1.0f);
    CHECK(one->GetProcessDelay() == 0);

    many->CtrlSetValue(kFreqLow, 10000.0f);
    CHECK(many->CtrlValue(kFreqHigh) == doctest::Approx(15000.0f));
    for (CTestPlugIn* p : { &one, &many }) {
        const std::vector<float> vNoise = Noise(512, 0.9f);
        for (auto& v : p->m_vIn)
            std::copy(vNoise.begin(), vNoise.end(), v.begin());
        for (int i = 0; i < 40; ++i)
            p->Run(i % 2 ? 512 : 77);
        CHECK(Peak(p->m_vOut[0]) > 0.01f);
        CHECK(Peak(p->m_vOut[0]) < 4.0f);
        const KolxReleaseScope scope;
        auto const* pCurve = KolxCast<__KolxDictionary>((*p)->GetProperty(MakePropertyID(1001)));
        REQUIRE(pCurve);
        auto const* pY = KolxCast<__KolxData>(pCurve->Get("y"));
        // 800 floats of 4 bytes. The search below reads 800 values, so REQUIRE ends the test if
        // the length is another.
        REQUIRE(pY->Length() == 3200);
        CHECK(*std::min_element(static_cast<float const*>(pY->Bytes()), static_cast<float const*>(pY->Bytes()) + 800) <
              0.49f);
    }
    const KolxReleaseScope scope;
    CHECK(many->GetProperty(MakePropertyID(1002)));
}
