#include "TempSoundFile.h"
#include "TestHome.h"
#include "framework/TestHost.h"
#include "platform/MainLoop.h"
#include "quasar/ParamIDs.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/import/QuasarAudioFileImporter.h"
#include "quasar/shell/EntryPoints.h"
#include "quasar/shell/Quasar2Shell.h"
#include <doctest/doctest.h>
#include <atomic>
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
