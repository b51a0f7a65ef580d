/*
 * Renders random sounds in a test host and judges them by their samples. Play makes a new plug-in
 * for each call, lets the caller prepare its preset and returns a second of the first output
 * channel, so two results can be compared directly. The first case uses this to show that a sound
 * repeats, differs from the initial one and reacts to each knob; the second changes the preset on
 * one thread while another renders.
 */
#include "TestHome.h"
#include "framework/TestHost.h"
#include "platform/Preferences.h"
#include "platform/PropertyLists.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/shell/EntryPoints.h"
#include "quasar/shell/Quasar2Shell.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <atomic>
#include <cmath>
#include <functional>
#include <thread>

using namespace QuasarSharedLib2;

// A second of a chord, the same each time
static std::vector<float> Play(std::function<void(QuasarPreset&)> const& prepare)
{
    CTestPlugIn plugIn(CreateQ2Instance(), 0, 48000.0f);
    // The preset is changed before Reset and before the first note, so the whole rendering has the
    // prepared sound.
    prepare(*static_cast<QuasarPreset*>(static_cast<Quasar2Shell&>(*plugIn.m_pPlugIn).getPreset()));
    plugIn->Reset();
    plugIn.m_Transport.Play();
    std::vector<float> v;
    plugIn.Note(0, 48, 100);
    plugIn.Note(100, 55, 80);
    // 100 blocks of 480 samples are 48000, one second at this rate.
    for (int i = 0; i < 100; ++i) {
        plugIn.Run(480);
        v.insert(v.end(), plugIn.m_vOut[0].begin(), plugIn.m_vOut[0].begin() + 480);
    }
    return v;
}

static float Loudest(std::vector<float> const& v)
{
    float f = 0.0f;
    for (float x : v)
        f = std::isfinite(x) ? std::max(f, std::abs(x)) : 1e9f;
    return f;
}

TEST_CASE("Quasar chance: a new sound plays, and each of its eight knobs has a name and is heard")
{
    const CTestHome home("x");
    PrefsUseMemoryStore();
    PrefsSet("ReproducibleOutput", kKolxTrue);
    CRuntimeFeatures::ConfigureForTryout();
    for (const char* pCategory : { "Pads", "Arpeggiated" }) {
        CAPTURE(pCategory);
        const auto randomize = [&](QuasarPreset& preset) {
            std::string sCategory = pCategory;
            preset.randomize(sCategory);
        };
        const std::vector<float> vSound = Play(randomize);
        CHECK(Loudest(vSound) > 0.003f);
        CHECK(Loudest(vSound) < 4.0f);
        CHECK(Play(randomize) == vSound);
        CHECK(Play([](QuasarPreset&) {}) != vSound);
        for (int i = 0; i < 8; ++i) {
            CAPTURE(i);
            std::string sLabel;
            // Each rendering makes the same random sound again and sets all eight knobs, so that
            // two results differ by knob i alone.
            const auto turn = [&](float fValue) {
                return Play([&](QuasarPreset& preset) {
                    randomize(preset);
                    sLabel = preset.labels[i];
                    for (int n = 0; n < 8; ++n) // times need a reverb that is turned up
                        preset.setParamFloat(kContrl1 + n, n == i ? fValue : 0.5f, true, kSourceUser);
                });
            };
            const std::vector<float> vLow = turn(0.05f), vHigh = turn(0.95f);
            float fDifference = 0.0f;
            for (size_t n = 0; n < vLow.size(); ++n)
                fDifference = std::max(fDifference, std::abs(vLow[n] - vHigh[n]));
            CAPTURE(sLabel);
            CHECK_FALSE(sLabel.empty());
            CHECK(fDifference > 0.001f);
        }
    }
}

TEST_CASE("Quasar chance: notes play on while there is a new sound")
{
    const CTestHome home("x");
    // The comma makes sure that the features are configured before the instance is created.
    CTestPlugIn plugIn((CRuntimeFeatures::ConfigureForTryout(), CreateQ2Instance()), 0, 48000.0f);
    QuasarPreset& preset = *static_cast<QuasarPreset*>(static_cast<Quasar2Shell&>(*plugIn.m_pPlugIn).getPreset());
    std::atomic<bool> bDone{ false };
    // Edits run here while the main thread renders. The thread refers to preset, so it has to be
    // joined before plugIn is destroyed.
    std::thread editor([&] {
        std::string sCategory = "Pads";
        for (int i = 0; i < 10; ++i) {
            preset.randomize(sCategory);
            for (QuasarParamID id : { kS1SourceFile, kModAhdFile, kModMsgFile, kModSeqFile, kEffectFile })
                preset.setParamInt(id, id == kS1SourceFile ? 6 : 4, true, kSourceUser);
        }
        bDone = true;
    });
    while (!bDone) {
        plugIn.Note(plugIn.m_lPosition, 60, 100);
        plugIn.Run(256);
        CHECK(Loudest(plugIn.m_vOut[0]) < 100.0f);
        plugIn.Note(plugIn.m_lPosition, 60, 0);
    }
    editor.join();
}
