/*
 * Checks the distortion and overdrive engines by sound and their plug-ins by stored settings.
 * Constants sent through the engine reveal the curve, the gains and the mix as plain numbers;
 * sines show the tone filter and the gain from the first frame on. Each engine run calls
 * Coefficients before Reset, so that it starts with its values in place. The last case edits a
 * stored setting in memory to make it look older and loads it back.
 */
#include "effects/distortion/Distortion.h"
#include "../dynamics/Run.h"
#include "framework/TestHost.h"
#include <doctest/doctest.h>
#include <cstring>

CPlugInShell* NewInstanceCDistortionShell();
CPlugInShell* NewInstanceCOverdriveShell();

TEST_CASE("Distortion: a constant shows the curves, the gains and the mix")
{
    using P = CDistortion;
    const struct
    {
        P::ECurve m_eCurve;
        // With 50 dB of drive 0.5 is far over the limit, so the curve gives 1 and the output is
        // the compensation alone: -5.4 dB is 0.537. At a wet share of 0.25, 0.4 becomes 0.25 * 1 +
        // 0.75 * 0.4 = 0.55.
        float m_fDrive, m_fOutput, m_fCompensation, m_fWet, m_fIn, m_fOut;
    } aCases[] = {
        { P::kHard, 0.0f, 0.0f, 0.0f, 1.0f, 0.2f, 0.44f },     // x^2 + 2x
        { P::kHard, 0.0f, 0.0f, 0.0f, 1.0f, 0.9f, 1.0f },      // clips hard above
        { P::kHard, 0.0f, 0.0f, 0.0f, 1.0f, -2.0f, -1.0f },    // and softly below
        { P::kSoft, 0.0f, 0.0f, 0.0f, 1.0f, -0.5f, -0.6875f }, // 1.5x - 0.5x^3
        { P::kSoft, 20.0f, -20.0f, 0.0f, 1.0f, 0.5f, 0.1f },
        { P::kHard, 50.0f, 0.0f, 1.0f, 1.0f, 0.5f, 0.537f },  // -5.4 dB
        { P::kHard, 50.0f, 0.0f, 2.0f, 1.0f, 0.5f, 0.3311f }, // -9.6 dB
        { P::kSoft, 24.0f, 0.0f, 2.0f, 1.0f, 0.5f, 0.1778f }, // -15 dB
        { P::kHard, 50.0f, 0.0f, 0.0f, 0.25f, 0.4f, 0.55f },
        { P::kHard, 50.0f, 0.0f, 0.0f, 0.0f, 0.4f, 0.4f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_fIn);
        CAPTURE(c.m_fOut);
        P fx(48000.0f, 1, c.m_eCurve);
        CHECK(fx.Coefficients(c.m_fDrive, 20000.0f, c.m_fOutput, c.m_fCompensation) == 0);
        fx.SetWet(c.m_fWet);
        fx.Reset();
        const TSound out = Run(fx, { std::vector<float>(1000, c.m_fIn) });
        // The last of 1000 frames is read, when the filters have come to rest on the constant.
        CHECK(out[0][999] == doctest::Approx(c.m_fOut).epsilon(1e-3));
    }
}

TEST_CASE("Distortion: the tone is down by 3 dB at its frequency, and the level is right from the first sample on")
{
    COverdrive fx(48000.0f, 1);
    const auto play = [&](float fHz, float fOutput, float fCompensation) {
        fx.Coefficients(-20.0f, 1000.0f, fOutput, fCompensation); // hardly bends
        fx.Reset();
        return Run(fx, { Sine(9600, fHz, 0.1f) })[0];
    };
    const auto level = [&](float fHz) {
        // Leaves out the first half, where the filter still settles. The other 4800 frames hold
        // whole periods of both tones, 100 of 1000 Hz and 2 of 20 Hz.
        return std::abs(Partial(play(fHz, 0.0f, 0.0f).data() + 4800, 4800, fHz / 48000.0));
    };
    CHECK(level(1000.0f) / level(20.0f) == doctest::Approx(std::sqrt(0.5)).epsilon(0.01));

    fx.Coefficients(24.0f, 1000.0f, 0.0f, 0.0f);
    fx.Reset();
    const std::vector<float> vLoud = Run(fx, { Sine(2000, 200.0f, 0.5f) })[0];
    fx.Coefficients(24.0f, 1000.0f, 0.0f, 2.0f);
    fx.Reset();
    const std::vector<float> vHeld = Run(fx, { Sine(2000, 200.0f, 0.5f) })[0];
    // The two runs differ only in the compensation of -15 dB, a factor of 0.17783. They are
    // compared from frame 0, so a gain that glides in after Reset would fail.
    CHECK(Largest(0, 2000, [&](size_t i) { return vHeld[i] - 0.17783f * vLoud[i]; }) < 1e-4f);
}

TEST_CASE("Distortion: settings from before the compensation had a choice keep their sound and show the choice")
{
    constexpr int kCompensationMode = 5;
    for (auto* pNew : { NewInstanceCDistortionShell, NewInstanceCOverdriveShell }) {
        CTestPlugIn plugIn(pNew());
        CHECK(plugIn->ControllerHidden(kCompensationMode));
        std::vector<char> vBlob = SettingOf(*plugIn);
        const auto load = [&](float fMode, bool bOld) {
            std::vector<char> v = vBlob;
            // The controls follow the header as floats of four bytes each.
            std::memcpy(v.data() + sizeof(tSetHeader) + 4 * kCompensationMode, &fMode, 4);
            tSetHeader header = ReadSetHeader(v.data());
            // An older setting is the same data with one control, or four bytes, less in its
            // header. The length passed to SetSettings is taken from there too, so both agree.
            header.count -= bOld;
            header.size -= 4 * bOld;
            std::memcpy(v.data(), &header, sizeof header);
            CHECK(plugIn->SetSettings(v.data(), long(header.size), 0, nullptr) == 0);
        };
        // Loaded first so that the mode stands at 1. The 0 found after the older setting can then
        // only come from loading it.
        load(1.0f, false);
        CHECK((plugIn->CtrlValue(kCompensationMode) == 1.0f && plugIn->ControllerHidden(kCompensationMode)));
        load(0.0f, true);
        CHECK((plugIn->CtrlValue(kCompensationMode) == 0.0f && !plugIn->ControllerHidden(kCompensationMode)));
    }
}
