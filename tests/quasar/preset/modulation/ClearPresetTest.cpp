/*
 * Checks that clearToInitialState brings a changed preset back to what a new one is. The first
 * pass of the loop checks the new preset, changes it and clears it, and the second runs the same
 * checks on the result. A check added here needs a matching change further down, or the second
 * pass says nothing about it.
 */
#include "quasar/EmptyShell.h"
#include "quasar/preset/QuasarPreset.h"
#include <doctest/doctest.h>

using namespace QuasarSharedLib2;

TEST_CASE("Quasar preset: a new sound, and the way back to it")
{
    EmptyShell shell;
    const auto pPreset = std::make_unique<QuasarPreset>(&shell);
    QuasarPreset& preset = *pPreset;
    for (int i = 0; i < 2; ++i) {
        CAPTURE(i);
        CHECK(preset.Amp.getNumSlotsOn() == 2); // AHDSR 1 and velocity
        CHECK(preset.Amp.getSlotSelector(0) == kModAhdsr);
        CHECK(preset.Amp.getSlotSelector(1) == kModNoteProperty);
        CHECK(preset.Amp.getSlotDepth(1) == 0.75f);
        CHECK(preset.sources[0].On);
        CHECK_FALSE(preset.sources[1].On);
        CHECK(preset.msegs[15].envelope.getNumPoints() == 3);
        CHECK(preset.modMapCurves[31].getNumPoints() == 2);
        CHECK_FALSE(preset.isArpeggiated());
        CHECK(preset.getSimplePolyphonyMode() == 8);
        CHECK(preset.performVolume.current == 0.7943f);
        CHECK(preset.Quality == 3);
        CHECK(preset.sources[2].End.m_fValue == 1.0f);
        CHECK(preset.mainFilters[0].Cut.m_fSmoothing == 0.0f);
        CHECK(preset.lfos[0].presetName.empty());
        CHECK(preset.SrchText.empty());
        // Clearing keeps this number: it is 1 at first, then the 11 set below.
        CHECK(preset.MIDICtrl[0] == 1 + 10 * i); // asked for only

        // If left, these would upset the checks above: the LFO, for one, would be a third slot on
        // Amp.
        preset.setModulatorType(kAmp, -1, -1, -1, kModLfo, 3, -1);
        preset.arps[2].Mod.m_fValue = 1.0f;
        preset.setEffectType(1, 1, kEffectReverb, false);
        preset.sources[3].On = true;
        preset.NmVoices[0] = 1;
        preset.Quality = 1;
        preset.sources[2].End.m_fValue = preset.mainFilters[0].Cut.m_fSmoothing = 0.3f;
        preset.lfos[0].presetName = "Slow.lfo";
        preset.MIDICtrl[0] = 11;
        preset.SrchText = "bass";
        preset.setMsegEnv(15, Envelope(2));
        preset.clearToInitialState();
        CHECK(preset.SltType[1][1] == kEffectNone);
    }
}
