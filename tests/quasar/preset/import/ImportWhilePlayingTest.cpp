#include "TempSoundFile.h"
#include "TestHome.h"
#include "framework/TestHost.h"
#include "platform/MainLoop.h"
#include "quasar/AudioInterface.h"
#include "quasar/ParamIDs.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/import/QuasarAudioFileImporter.h"
#include "quasar/shell/EntryPoints.h"
#include "quasar/shell/Quasar2Shell.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <thread>

using namespace QuasarSharedLib2;

TEST_CASE("Quasar import: the instrument plays on and may be removed meanwhile")
{
    const CTestHome home("x");
    std::vector<float> v;
    for (int i = 0; i < 100000; ++i)
        v.push_back(0.3f * std::sin(0.0342f * float(i)));
    const TTempSoundFile file(v);

    CRuntimeFeatures::ConfigureForTryout();
    auto pQuasar = std::make_unique<CTestPlugIn>(CreateQ2Instance(), 0, 48000.0f);
    Quasar2Shell& shell = static_cast<Quasar2Shell&>(**pQuasar);
    QuasarPreset& preset = *static_cast<QuasarPreset*>(shell.getPreset());
    std::atomic<bool> bStop{ false }, bFinite{ true };
    std::thread audio([&] {
        for (int i = 0; !bStop; ++i) {
            if (i % 50 == 0)
                pQuasar->Note(pQuasar->m_lPosition, 48 + i / 50 % 24, i % 100 ? 0 : 100);
            pQuasar->Run(64);
            for (float f : pQuasar->m_vOut[0])
                if (!std::isfinite(f))
                    bFinite = false;
            std::this_thread::sleep_for(std::chrono::microseconds(100));
        }
    });
    for (int iMode : { kImportSampler, kImportGranular, kImportSpectral, kImportSampler }) {
        preset.setParamInt(kImpMode, iMode, true, kSourceUser);
        startAudioImport(preset, 0, file.m_sPath);
        for (int i = 0; shell.GetPendingTaskProgress() < 0.0f; ++i) {
            preset.setParamFloat(kAPos, float(i % 10) * 0.05f, true, kSourceUser);
            preset.setSourceLoopMode(0, LoopMode(i % 5));
            shell.Idle();
            MainLoop::RunOnce();
        }
        CHECK(preset.isGranularOn(0) == (iMode >= kImportGranular));
    }
    bStop = true;
    audio.join();
    CHECK(bFinite);

    startAudioImport(preset, 0, file.m_sPath);
    startAudioImport(preset, 1, "/nowhere.wav"); // which is told when nobody is there any more
    pQuasar.reset();
    MainLoop::RunOnce();
}

TEST_CASE("Quasar import: zones are heard on their own, whatever was made of the recording")
{
    const CTestHome home("x");
    std::vector<float> v;
    for (int i = 0; i < 60000; ++i) // C3 and its octave
        v.push_back(0.3f * std::sin(0.0342474f * float(i)) + 0.15f * std::sin(0.0684948f * float(i)));
    const TTempSoundFile file(v);
    for (int iMode : { kImportSampler, kImportGranular, kImportAdditive, kImportSpectral }) {
        CAPTURE(iMode);
        CRuntimeFeatures::ConfigureForTryout();
        CTestPlugIn quasar(CreateQ2Instance(), 0, 48000.0f);
        Quasar2Shell& shell = static_cast<Quasar2Shell&>(*quasar);
        QuasarPreset& preset = *static_cast<QuasarPreset*>(shell.getPreset());
        preset.setParamInt(kImpMode, iMode, true, kSourceUser);
        startAudioImport(preset, 0, file.m_sPath);
        while (shell.GetPendingTaskProgress() < 0.0f)
            std::this_thread::yield();
        preset.setSourceLoopMode(0, kLoopForwardBack);

        shell.getAudio()->previewZonesStart(0, { 0 }, 72.0f, 100);
        std::vector<float> vOut;
        for (int i = 0; i < 800; ++i) {
            quasar.Run(64);
            vOut.insert(vOut.end(), quasar.m_vOut[0].begin(), quasar.m_vOut[0].begin() + 64);
        }
        int iCycles = 0;
        for (size_t i = 12001; i < 48000; ++i) // three quarters of a second
            iCycles += vOut[i - 1] < 0.0f && vOut[i] >= 0.0f;
        CHECK(std::abs(float(iCycles) / (0.75f * 523.25f) - 1.0f) < (iMode == kImportGranular ? 0.25f : 0.02f));
        CHECK(*std::max_element(vOut.begin(), vOut.end()) > 0.02f);
        CHECK(shell.GetNumUsedVoices() == 0);
    }
}
