/*
 * Edits partials from a second thread while the main thread renders a held note, then checks what
 * is left. The edited preset is carried to a second instance through its settings and compared
 * there. After that the partials are drawn down to silence, which the note that still plays must
 * follow, and a previewed file must be heard in spite of it.
 */
#include "TempSoundFile.h"
#include "TestHome.h"
#include "framework/TestHost.h"
#include "quasar/ParamIDs.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/shell/EntryPoints.h"
#include "quasar/shell/Quasar2Shell.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <atomic>
#include <cmath>
#include <thread>

using namespace QuasarSharedLib2;

// Renders blocks of 256 frames and gives the highest absolute sample of the first output. Each
// call moves the plug-in on, so calls also serve to let time pass.
static float LoudestOf(CTestPlugIn& plugIn, int iBlocks)
{
    float fLoudest = 0.0f;
    for (int i = 0; i < iBlocks; ++i) {
        plugIn.Run(256);
        for (float f : plugIn.m_vOut[0])
            fLoudest = std::max(fLoudest, std::abs(f));
    }
    return fLoudest;
}

TEST_CASE("Quasar partials: a note that plays has what was drawn, as soon as it was")
{
    const CTestHome home("x");
    // The comma operator makes sure that the configuration is done before the instance is created.
    CTestPlugIn plugIn((CRuntimeFeatures::ConfigureForTryout(), CreateQ2Instance()), 0, 48000.0f);
    QuasarPreset& preset = *static_cast<QuasarPreset*>(static_cast<Quasar2Shell&>(*plugIn.m_pPlugIn).getPreset());
    preset.initAdditiveForSource(0, 16, false, true, false, false, false, true);
    plugIn.Note(0, 60, 100);
    // 40 blocks are 10240 frames, about 0.21 s at 48 kHz, to get past the start of the note before
    // it is measured.
    LoudestOf(plugIn, 40);
    const float fBefore = LoudestOf(plugIn, 20);
    CHECK(fBefore > 0.001f);

    std::atomic<bool> bDone{ false };
    std::thread editor([&] {
        for (int i = 0; i < 200; ++i) {
            const int iPoints = preset.getZoneAdditiveOverallEnvelope(0, 0.0f).getNumPoints();
            // Only inner points are moved: with 10 points the index runs from 1 to 8. This needs
            // more than two points.
            preset.moveZoneAdditiveOverallEnvelopePoint(1 + i % (iPoints - 2), 0.0f, 0, 0.15f + 0.001f * float(i % 9),
                                                        0.15f, true, true);
            preset.getZoneAdditivePartialWithDetail(i % 4, 0, 0.0f);
            preset.moveZoneAdditivePartialPoints(i % 4, 0, 1, 0.0f, 0, 0.05f, 0.0f, true, true);
        }
        bDone = true;
    });
    while (!bDone)
        CHECK(std::isfinite(LoudestOf(plugIn, 1)));
    // The thread uses locals by reference, and the preset is read below, so it has to end first.
    editor.join();

    // A project keeps what was drawn
    CTestPlugIn other(CreateQ2Instance(), 0, 48000.0f);
    std::vector<char> vSetting = SettingOf(*plugIn);
    other->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr);
    QuasarPreset& restored = *static_cast<QuasarPreset*>(static_cast<Quasar2Shell&>(*other.m_pPlugIn).getPreset());
    REQUIRE(restored.getZoneAdditiveNumPartials(0, 0) == preset.getZoneAdditiveNumPartials(0, 0));
    // getValueAt writes one value per row, and a partial has three.
    float aDrawn[3], aRestored[3];
    preset.getZoneAdditivePartial(0, 0, 3)->getValueAt(0.5f, aDrawn);
    restored.getZoneAdditivePartial(0, 0, 3)->getValueAt(0.5f, aRestored);
    CHECK(aRestored[0] == doctest::Approx(aDrawn[0]).epsilon(0.01));

    for (int k = 0; k < 4; ++k) {
        // The view is asked for before the edit, whose point numbers count in it.
        preset.getZoneAdditivePartialWithDetail(k, 0, 0.0f);
        preset.moveZoneAdditivePartialPoints(k, 0, 0, 0.0f, 0, 0.0f, 0.05f, true, true);
    }
    LoudestOf(plugIn, 20);
    // The note was never released, so the drop to a thousandth comes from the edit alone.
    CHECK(LoudestOf(plugIn, 20) < 0.001f * fBefore);

    std::vector<float> v;
    for (int i = 0; i < 20000; ++i)
        v.push_back(0.5f * std::sin(0.05f * float(i)));
    preset.previewAudioFile(TTempSoundFile(v).m_sPath);
    CHECK(LoudestOf(plugIn, 10) > 0.1f);
}
