/*
 * Tests the limiter as a bare effect and as a plug-in. The bare one gets signals above its ceiling
 * and is checked for peaks, also between the samples, for delay, for clicks when a parameter
 * moves, and for recovery from values that are no numbers. The plug-in is given settings in older
 * layouts, and its display of the reduction is read after the main loop has advanced.
 */
#include "effects/dynamics/LimiterFX.h"
#include "Run.h"
#include "framework/TestHost.h"
#include "platform/MainLoop.h"
#include <doctest/doctest.h>

// Parameters, by the numbers that songs store
enum : int { kGain = 1, kGainReduction = 6, kTruePeak, kMode };

CPlugInShell* NewInstanceCLimiterShell();

using L = CLimiter;

// A limiter that is ready to run, by default in mode 1 with 2 ms of look-ahead and no true peaks.
// Reset comes last so that the coefficients apply from the first sample; a test that sets another
// one afterwards has to reset again, or it hears the transition.
struct TLimiter : CLimiterFX
{
    explicit TLimiter(float fGain = 0.0f, float fMode = 1.0f, float fTruePeak = 0.0f, float fLookahead = 2.0f,
                      float fFs = 48000.0f)
        : CLimiterFX(fFs, 2, 512, true, false)
    {
        Coefficients(L::eCoeffInputGain, fGain);
        Coefficients(L::eCoeffMode, fMode);
        Coefficients(L::eCoeffTruePeak, fTruePeak);
        Coefficients(L::eCoeffLookahead, fLookahead);
        Reset();
    }
};

// How high a signal goes between its samples: sixteen points a sample through a long sinc
static float TruePeak(const std::vector<float>& v)
{
    constexpr int kTaps = 128;
    float fPeak = 0.0f;
    for (int p = 0; p < 16; ++p) {
        // The taps for a point p sixteenths after sample i + 63. x is the distance of a tap from
        // that point and is 0 only for p = 0 and k = 63, where the sinc has to be given as 1 to
        // avoid 0 / 0. The window falls to zero at a distance of 65, just outside the taps.
        float aTaps[kTaps];
        for (int k = 0; k < kTaps; ++k) {
            const double x = k - (kTaps / 2 - 1) - p / 16.0;
            aTaps[k] = float((x == 0.0 ? 1.0 : std::sin(M_PI * x) / (M_PI * x)) *
                             std::pow(std::cos(M_PI * x / (kTaps + 2)), 2));
        }
        // Only places where the taps fit into the signal are measured. The first 63 samples and
        // about as many at the end count only as neighbours, and 128 samples or fewer give 0.
        for (size_t i = 0; i + kTaps < v.size(); ++i) {
            float f = 0.0f;
            for (size_t k = 0; k < kTaps; ++k)
                f += v[i + k] * aTaps[k];
            KeepLargest(fPeak, f);
        }
    }
    return fPeak;
}

TEST_CASE("Limiter: a single peak comes out at the ceiling, late by the latency, with its neighbours on the way down")
{
    for (const float fLookahead : { 0.0f, 1.0f, 2.0f, 10.0f }) {
        CAPTURE(fLookahead);
        TLimiter fx(0.0f, 1.0f, 0.0f, fLookahead);
        std::vector<float> v(4000, 0.1f);
        v[1000] = 4.0f;
        const TSound out = Run(fx, { v, v });
        const size_t uPeak = 1000 + size_t(fx.GetProcessDelay());
        // The latency is the look-ahead in samples, 48 for a millisecond, but at least one: a
        // look-ahead of 0 still delays by a sample.
        CHECK(fx.GetProcessDelay() == std::max(1L, long(fLookahead * 48.0f)));
        // The peak of 4 needs a gain of 0.995 / 4, about 0.249. A neighbour of 0.1 then comes out
        // near 0.025, below the 0.03 allowed.
        CHECK(out[0][uPeak] == doctest::Approx(0.995f).epsilon(1e-4));
        // Not clipped: the gain is as deep for the quiet samples around it
        CHECK(out[0][uPeak + 1] < 0.1f * 0.3f);
        // This is output sample 999, written before the peak has entered the limiter, so it can't
        // have been turned down yet.
        CHECK(out[0][uPeak - size_t(fx.GetProcessDelay()) - 1] == doctest::Approx(0.1f));
    }
}

TEST_CASE("Limiter: still turns down after a sample that is no number")
{
    for (const float fMode : { 0.0f, 1.0f })
        for (const float fBad : { NAN, INFINITY }) {
            CAPTURE(fMode);
            CAPTURE(fBad);
            TLimiter fx(0.0f, fMode);
            std::vector<float> v = Sine(48000, 300.0f, 2.0f);
            // The bad value comes first, so a level detector that kept it would be wrong for the
            // whole second. The sine peaks at 2, and 6 dB of reduction bring it back to full
            // scale.
            v[0] = fBad;
            Run(fx, { v, v });
            CHECK(fx.GetGRPeakdB() == doctest::Approx(-6.0f).epsilon(0.05));
        }
}

TEST_CASE("Limiter: nothing passes the ceiling")
{
    const struct { char m_aWhat[40]; float m_fMode, m_fTruePeak, m_fFs, m_fLookahead = 2.0f; } aCases[] = {
        { "legacy", 0, 0, 48000 }, { "precision", 1, 0, 48000 }, { "between the samples", 1, 1, 48000 }, { "between the samples, 96 kHz", 1, 1, 96000 },
        { "between the samples, at once", 1, 1, 48000, 0 }
    };
    // Noise has its true peaks anywhere; a sine at a quarter of the rate hits none of them with its samples
    std::vector<float> vSine = Sine(6000, 0.0f, 0.0f);
    // The samples fall at 45, 135, 225 and 315 degrees, so they are all 0.707 in size while the
    // wave between them reaches 1. A limiter that looks only at samples would let it through 3 dB
    // too high.
    for (size_t i = 0; i < vSine.size(); ++i)
        vSine[i] = std::sin(float(M_PI) * (0.5f * float(i % 4) + 0.25f));
    const std::vector<float> vNoise = Noise(6000, 0.9f);
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        TLimiter fx(9.0f, c.m_fMode, c.m_fTruePeak, c.m_fLookahead, c.m_fFs);
        fx.Coefficients(L::eCoeffOutputCeiling, -6.0f);
        // The ceiling was set after the constructor's reset and needs one of its own. -6 dB is
        // 0.5012, the bound below.
        fx.Reset();
        const TSound out = Run(fx, { vSine, vNoise });
        CHECK(Peak(out[0]) <= 0.5012f);
        CHECK(Peak(out[1]) <= 0.5012f);
        // A limiter that turned down too far would pass the other checks. With true peaks at the
        // ceiling the samples of this sine still reach 0.5012 * 0.707 = 0.354.
        CHECK(Peak(out[0], 1000) > 0.28f);
        if (c.m_fTruePeak > 0.0f) {
            CHECK(TruePeak({ out[0].begin() + 300, out[0].end() }) <= 0.5012f);
            CHECK(TruePeak({ out[1].begin() + 300, out[1].end() }) <= 0.5012f);
        }
    }
}

TEST_CASE("Limiter: the length of the blocks is not heard")
{
    std::vector<float> v = Noise(20000, 1.0f);
    // The level swells between 0 and 3, so the limiter has to start and stop its work many times,
    // at places that fall differently in the blocks of a and b.
    for (size_t i = 0; i < v.size(); ++i)
        v[i] *= 1.5f + 1.5f * std::sin(float(i) / 900.0f);
    for (const float fMode : { 0.0f, 1.0f, 2.0f }) {
        // The value 2 also turns on the true peaks, as the comparison becomes 1.
        TLimiter a(0.0f, fMode, fMode == 2.0f), b(0.0f, fMode, fMode == 2.0f);
        CHECK(Difference(Run(a, { v, v }), Run(b, { v, v }, { 1, 64, 37, 300, 7 })) < 1e-5f);
    }
}

TEST_CASE("Limiter: no click when a parameter moves")
{
    const struct { char m_aWhat[40]; L::eCoeffIndex m_eIndex; float m_fFrom, m_fTo; } aCases[] = {
        { "gain", L::eCoeffInputGain, -12, 0 }, { "ceiling", L::eCoeffOutputCeiling, 0, -10 }, { "look-ahead", L::eCoeffLookahead, 2, 9 },
        { "true peak", L::eCoeffTruePeak, 0, 1 }, { "algorithm", L::eCoeffMode, 1, 0 },
    };
    const std::vector<float> v = Sine(16384, 100.0f, 0.7f);
    const float fSlope = 0.7f * 2.0f * float(M_PI) * 100.0f / 48000.0f; // the steepest that the sine gets
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        TLimiter fx;
        fx.Coefficients(c.m_eIndex, c.m_fFrom);
        fx.Reset();
        // The second half continues the sine where the first one ended, so the input adds no jump
        // at the moment when the parameter moves.
        const auto half = [&](long lFrom) { return std::vector<float>(v.begin() + lFrom, v.begin() + lFrom + 8192); };
        TSound out = Run(fx, { half(0), half(0) });
        fx.Coefficients(c.m_eIndex, c.m_fTo);
        const TSound after = Run(fx, { half(8192), half(8192) });
        out[0].insert(out[0].end(), after[0].begin(), after[0].end());
        // The search starts 192 samples before the change at 8192, which leaves out the start of
        // the sound. The sine itself moves by up to 0.0092 a sample, and twice that is allowed.
        CHECK(LargestJump(out[0], 8000) < 2.0f * fSlope);
    }
}

TEST_CASE("Limiter: the mobile host's small one keeps its delay in odd blocks and full scale")
{
    CLimiterFX fx(48000.0f, 2, 512, false, true);
    fx.Reset();
    std::vector<float> v = Sine(5000, 300.0f, 0.5f), vLoud = Sine(5000, 300.0f, 3.0f);
    const TSound out = Run(fx, { v, v }, { 30, 64, 7 });
    CHECK(fx.GetProcessDelay() == 20);
    // Below full scale the signal has to come out unchanged, 20 samples late, whatever the length
    // of the blocks. REQUIRE stops at the first sample that is wrong instead of listing thousands.
    for (size_t i = 20; i < v.size(); ++i)
        REQUIRE(out[0][i] == doctest::Approx(v[i - 20]).epsilon(1e-4));
    CHECK(Peak(Run(fx, { vLoud, vLoud })[1]) <= 1.0f);
    for (const float fBad : { NAN, INFINITY }) { // doesn't stay
        v[0] = fBad;
        Run(fx, { v, v });
        // The bad value goes in once only. The ten clean runs after it, 50000 samples, give the
        // gain time to return before the level is measured.
        v[0] = 0.0f;
        for (int i = 0; i < 10; ++i)
            Run(fx, { v, v });
        CHECK(Peak(Run(fx, { v, v })[0]) == doctest::Approx(0.5f).epsilon(0.02));
    }
}

TEST_CASE("Limiter plug-in: settings of older versions, and the reduction shown")
{
    // With 8 values, number 7 was a menu that held both choices: 1 stands for precision, 2 for
    // precision with true peaks, so it has to be split into mode and true peak. With 11 values the
    // same place holds the true peaks alone.
    const struct { char m_aWhat[48]; uint32_t m_uCount; float m_fGain, m_fSeventh; float m_fExpectedGain, m_fMode, m_fTruePeak; } aCases[] = {
        { "before the modes",                    7,  3,   0, 3,  0, 0 },
        { "one menu: off",                       8,  3,   0, 3,  0, 0 },
        { "one menu: precision",                 8,  3,   1, 3,  1, 0 },
        { "one menu: precision and true peaks",  8,  3,   2, 3,  1, 1 },
        { "coarse gain",                         11, -16, 1, 0,  1, 1 },
        { "fine gain",                           11, -10, 0, -10, 1, 0 },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        CTestPlugIn limiter(NewInstanceCLimiterShell());
        std::vector<char> vBlob = SettingOf(*limiter);
        // A current setting is cut or extended to the older number of values, and then size and
        // count in its header are made to agree with that.
        vBlob.resize(sizeof(tSetHeader) + 4 * c.m_uCount);
        auto* pHeader = reinterpret_cast<tSetHeader*>(vBlob.data());
        pHeader->size = uint32_t(vBlob.size());
        pHeader->count = c.m_uCount;
        auto* pValues = reinterpret_cast<float*>(vBlob.data() + sizeof(tSetHeader));
        pValues[1] = c.m_fGain;
        // A setting of 7 values ends at number 6, so writing number 7 would go past the end of the
        // buffer.
        if (c.m_uCount > 7)
            pValues[7] = c.m_fSeventh;
        CHECK(limiter->SetSettings(vBlob.data(), long(vBlob.size()), 0, nullptr) == 0);
        CHECK(limiter->CtrlValue(kGain) == doctest::Approx(c.m_fExpectedGain));
        CHECK(limiter->CtrlValue(kMode) == c.m_fMode);
        CHECK(limiter->CtrlValue(kTruePeak) == c.m_fTruePeak);

        std::vector<TConvertAutoEvent> vIn(1), vOut; // 50 of 80 positions once were 5 dB
        vIn[0].index = 1;
        vIn[0].position = 50;
        CHECK(limiter->ConvertLegacyAutomation(vIn, vOut, vBlob.data(), long(vBlob.size())));
        REQUIRE(vOut.size() == 1);
        // The setting passed along decides the scale of the automation: the case with a gain of
        // -10 already has the fine one and keeps its position, while the others are moved to 250.
        CHECK(vOut[0].position == (c.m_fGain == -10.0f ? 50 : 250));
    }

    CTestPlugIn limiter(NewInstanceCLimiterShell());
    for (auto& v : limiter.m_vIn)
        v.assign(512, 2.0f);
    MainLoop::Advance(1.1); // the timer's start
    limiter.Run(512);
    MainLoop::Advance(0.1);
    // An input of 2 needs 6 dB of reduction. The control shows it as a positive number, whereas
    // GetGRPeakdB of the effect gives -6.
    CHECK(limiter->CtrlValue(kGainReduction) == doctest::Approx(6.0f).epsilon(0.05));
}
