/*
 * Lets one thread edit the zones of a preset while the test's own thread plays notes and runs the
 * audio, to show that the two get along. The editing thread goes through 60 rounds of imports, new
 * and deleted zones, markers and resets, and the audio runs until it reports the end. Afterwards a
 * single note must still be heard.
 */
#include "TestHome.h"
#include "framework/TestHost.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/zones/QuasarZone.h"
#include "quasar/shell/EntryPoints.h"
#include "quasar/shell/Quasar2Shell.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <atomic>
#include <thread>

using namespace QuasarSharedLib2;

TEST_CASE("Quasar zones: notes play on while zones come, go and get other sounds")
{
    const CTestHome home("x");
    // The comma makes sure that the features are configured before the instance is created.
    CTestPlugIn plugIn((CRuntimeFeatures::ConfigureForTryout(), CreateQ2Instance()), 0, 48000.0f);
    QuasarPreset& preset = *static_cast<QuasarPreset*>(static_cast<Quasar2Shell&>(*plugIn.m_pPlugIn).getPreset());
    std::atomic<bool> bDone{ false };
    std::thread editor([&] {
        for (int i = 0; i < 60; ++i) {
            preset.initSourceForAnalysisType(TImportAnalysisType(i % kNoImport), i % 2, 0, false, true);
            preset.setNumZones(0, 1 + i % 7, true);
            for (int z = 0; z < preset.getNumZones(0); ++z)
                preset.createEmptyAdditivePartials(0, z, 1 + i % 5, 0.2f);
            preset.addZoneWarpMarker(0, 0, 0.7);
            preset.setZoneSwitchLast(0, 0, 1);
            // The index may lie behind the last zone: in round 7 there is one zone, and number 1
            // is to be deleted.
            preset.deleteZone(0, i % 3);
            if (i % 10 == 9)
                preset.clearToInitialState();
            else if (i % 4 == 3)
                preset.clearSource(0, false, true, true);
        }
        bDone = true;
    });
    while (!bDone)
        for (int iVelocity : { 100, 0 }) {
            plugIn.Note(plugIn.m_lPosition, 60, iVelocity);
            plugIn.Run(256);
        }
    // From here on the preset is changed from this thread, so the other one must have ended.
    editor.join();
    preset.clearToInitialState();
    plugIn.Run(256); // notes that waited while the preset was busy, and may have filled their list
    plugIn.Note(plugIn.m_lPosition, 60, 100);
    for (int i = 0; i < 10; ++i)
        plugIn.Run(512);
    std::vector<float> const& vLeft = plugIn.m_vOut[0];
    CHECK(*std::max_element(vLeft.begin(), vLeft.end()) > 0.01f);
}
