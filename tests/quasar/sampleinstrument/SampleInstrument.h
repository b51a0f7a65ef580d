/*
 * Puts the sample instrument under a test host and gives tests the means to load a recording, move
 * controls, wait for work in the background and measure what sounds. Load sets the path as a
 * property and then waits in Finish, which renders, runs the main loop and idles in turn. Listen
 * renders on from where the last call stopped, so successive calls hear successive stretches of
 * the same performance.
 */
#pragma once
#include "TempSoundFile.h"
#include "TestHome.h"
#include "framework/TestHost.h"
#include "platform/MainLoop.h"
#include "platform/PlugInUsers.h"
#include "quasar/sampleinstrument/SampleQuasarShell.h"
#include "quasar/shell/EntryPoints.h"
#include <cmath>
#include <doctest/doctest.h>

using namespace QuasarSharedLib2;

inline constexpr float kFs = 48000.0f;

// A second each
inline std::vector<float> Tones(double dFirstHz, double dSecondHz)
{
    std::vector<float> v(size_t(2 * kFs));
    for (size_t i = 0; i < v.size(); ++i)
        v[i] =
            0.5f * float(std::sin(6.283185307 * (i < v.size() / 2 ? dFirstHz : dSecondHz) * double(i) / double(kFs)));
    return v;
}

class CSampleInstrument : public CTestPlugIn
{
public:
    CSampleInstrument()
        : CTestPlugIn((CRuntimeFeatures::ConfigureForTryout(), CreateSampleQuasarInstance()), 0, kFs),
          m_Shell(static_cast<SampleQuasarShell&>(*m_pPlugIn)),
          m_Preset(*static_cast<SampleQuasarPreset*>(m_Shell.getPreset()))
    {
        m_Shell.SetBPM(120.0f);
    }
    void Load(TTempSoundFile const& file)
    {
        const KolxReleaseScope scope;
        m_Shell.SetProperty(MakePropertyID(1005), KolxLend(KolxStringCreate(file.m_sPath)));
        Finish();
        m_Preset.set(kQARootKey, 60);
    }
    void Choose(int id, long lPosition) { m_Shell.CtrlSetFaderPosition(id, lPosition, kSourceUser); }
    void Finish() // what goes on in the background
    {
        // Progress below zero means pending work; the bound makes a stuck task fail the check
        // below instead of hanging.
        for (int i = 0; i < 20000 && m_Shell.GetPendingTaskProgress() < 0.0f; ++i) {
            Run(512);
            MainLoop::Run(0.001);
            m_Shell.Idle();
        }
        REQUIRE(m_Shell.GetPendingTaskProgress() == 100.0f);
    }
    struct THeard
    {
        float m_fLow = 0.0f, m_fHigh = 0.0f; // levels of the two tones
    };
    THeard Listen(double dSeconds) // block by block: grains don't keep their phase
    {
        THeard heard;
        const int iBlocks = int(dSeconds * double(kFs)) / 512;
        for (int n = 0; n < iBlocks; ++n) {
            Run(512);
            const auto level = [&](double dHz) {
                double dSin = 0.0, dCos = 0.0;
                for (int i = 0; i < 512; ++i) {
                    const double d = 6.283185307 * dHz * double(i) / double(kFs);
                    const double dSample =
                        double(m_vOut[0][size_t(i)]) * (1.0 - std::cos(6.283185307 * double(i) / 512.0));
                    dSin += dSample * std::sin(d);
                    dCos += dSample * std::cos(d);
                }
                // The window has a mean of 1, so a steady tone of amplitude 0.5 sums to about 128
                // over 512 samples, and 128 / 256 gives 0.5 again, whatever its phase.
                return float(std::hypot(dSin, dCos) / 256.0) / float(iBlocks);
            };
            heard.m_fLow += level(261.6);
            heard.m_fHigh += level(1046.5);
        }
        return heard;
    }
    SampleQuasarShell& m_Shell;
    SampleQuasarPreset& m_Preset;
};
