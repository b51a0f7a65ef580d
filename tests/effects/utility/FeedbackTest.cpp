/*
 * Feeds made-up sounds to a feedback detector and a sinusoidal model and checks the state or the
 * level that results. Listen runs an effect directly, in place and in short blocks; the last test
 * goes through a whole plug-in instead, with its controls and its offline setting. State builds up
 * from block to block, so each sound gets a new effect or a Reset before it.
 */
#include "Sound.h"
#include "effects/utility/FeedbackDetectFX.h"
#include "effects/utility/SinusoidalModeling.h"
#include "framework/TestHost.h"
#include <doctest/doctest.h>

// Parameters, by the numbers that songs store
enum : int { kShownState = 3 };

// Takes v by value and overwrites it block by block, so the caller's sound stays as it was. Only
// one channel pointer is passed, so the effect must be mono.
static std::vector<float> Listen(CBasicFX& fx, std::vector<float> v)
{
    for (size_t i = 0; i < v.size(); i += 300) {
        float* p = v.data() + i;
        TProcessInfo info(long(i), std::min(300L, long(v.size() - i)), &p, &p);
        fx.Process(&info);
    }
    return v;
}

CPlugInShell* NewInstanceCFeedbackDetectShell();

TEST_CASE("Feedback: lonely tones that last, and highs that clip, but no music")
{
    using FX = CFeedbackDetectFX;
    const size_t n = 48000;
    const auto shaped = [](std::vector<float> v, auto&& shape) {
        for (size_t i = 0; i < v.size(); ++i)
            v[i] = shape(v[i], float(i) / 48000.0f);
        return v;
    };
    const auto clipped = [](float f, float) { return std::clamp(f, -0.5f, 0.5f); };
    // From 0.5 to 0.52 s the note gives way to a square wave at 0.7 of about 3.2 kHz, as 20000 is
    // in radians per second.
    const auto bright = [](float f, float t) { // for a moment
        return t < 0.5f || t > 0.52f ? f : std::sin(20000.0f * t) > 0.0f ? 0.7f : -0.7f;
    };
    const std::vector<float> vNote = Sum(Sum(Sine(n, 440, 0.3f), Sine(n, 880, 0.2f)), Sine(n, 1320, 0.15f));
    // Apart from the first, the cases each break one trait of feedback or add clipping. Clipping
    // counts as feedback only when the clipped sound is high: 3000 Hz does, 400 Hz doesn't.
    const struct
    {
        char m_aWhat[40];
        std::vector<float> m_vSound;
        FX::EState m_eState;
    } aCases[] = {
        { "a tone", Sine(n, 1000, 0.3f), FX::kFeedback },
        { "a low one", Sine(n, 150, 0.3f), FX::kOK },
        { "a quiet one", Sine(n, 1000, 0.003f), FX::kOK },
        { "a short one", shaped(Sine(n, 1000, 0.3f), [](float f, float t) { return t < 0.25f ? f : 0.0f; }), FX::kOK },
        { "one that fades", shaped(Sine(n, 1000, 0.5f), [](float f, float t) { return f * std::exp(-8.0f * t); }),
          FX::kOK },
        { "a note with harmonics", vNote, FX::kOK },
        { "one with a bright hit that clips", shaped(vNote, bright), FX::kClipping },
        { "noise", Noise(n, 0.3f), FX::kOK },
        { "lows that clip", shaped(Sum(Sine(n, 400, 3.0f), Noise(n, 0.3f)), clipped), FX::kClipping },
        { "highs that clip", shaped(Sum(Sine(n, 3000, 3.0f), Noise(n, 0.3f)), clipped), FX::kFeedback },
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_aWhat);
        FX fx(48000.0f, 1);
        fx.SetMode(FX::kDetect);
        Listen(fx, c.m_vSound);
        CHECK(fx.GetState() == c.m_eState);
    }

    // Protected, the tone ends within half a second, and neither that nor the return clicks
    FX fx(48000.0f, 1);
    fx.SetMode(FX::kProtect);
    const std::vector<float> vTone = Sine(n, 1000, 0.3f), vOut = Listen(fx, vTone);
    CHECK(fx.GetState() == FX::kBlocked);
    CHECK(Peak(vOut, n / 2) == 0.0f);
    // Reset lifts the block, so the same tone must pass again at full level until it is detected
    // anew; the window from 2000 to 9000 lies before that.
    fx.Reset();
    const std::vector<float> vBack = Listen(fx, vTone);
    // The tone's own bend is the measure, with a fifth on top for the fades.
    CHECK(std::max(LargestBend(vOut), LargestBend(vBack)) < 1.2f * LargestBend(vTone));
    CHECK(Peak(vBack, 2000, 9000) == doctest::Approx(0.3f).epsilon(0.01));
}

TEST_CASE("Partials that last are played again as loud as they were")
{
    CSinusoidalModelingFX fx(48000.0f, 1, 512, 20);
    // The crests of both partials add up to 0.5, and only the last half second is measured.
    const std::vector<float> v = Listen(fx, Sum(Sine(96000, 1000, 0.4f), Sine(96000, 2700, 0.1f)));
    CHECK(Peak(v, 72000) == doctest::Approx(0.5f).epsilon(0.05));
}

TEST_CASE("Feedback that a fast render has met is known when it ends")
{
    CTestPlugIn plugIn(NewInstanceCFeedbackDetectShell(), 0);
    plugIn->SetValueForKey(KolxAdopt(KolxStringCreate("OfflineRendering")).Get(), kKolxTrue);
    const std::vector<float> vTone = Sine(512 * 1000, 1500.0f, 0.9f);
    // Each pass hands the next 512 frames to all inputs, so the tone runs on without a break over
    // the 1000 blocks.
    for (size_t i = 0; i < 1000; ++i) {
        for (auto& v : plugIn.m_vIn)
            std::copy_n(vTone.begin() + long(512 * i), 512, v.begin());
        plugIn.Run(512);
    }
    CHECK(plugIn->CtrlValue(kShownState) == 3.0f);
}
