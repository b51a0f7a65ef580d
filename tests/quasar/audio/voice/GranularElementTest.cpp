#include "../engine/SamplePreset.h"
#include <doctest/doctest.h>

using namespace QuasarAudioLib2;

TEST_CASE("Quasar granular element: recordings follow the keys and hold as long as a note")
{
    for (int iMode : { 0, 1 })
        for (int iNote : { 48, 60, 67, 84 }) {
            CAPTURE(iMode);
            CAPTURE(iNote);
            SampleRig rig;
            rig.m_Preset.SetMode(0, iMode);
            rig.NoteOn(iNote);
            rig.RunSeconds(3.0f);
            const float fHz = SamplePreset::kToneHz * std::exp2(float(iNote - 60) / 12.0f);
            CHECK(std::abs(rig.Hz(96000) / fHz - 1.0f) < (iMode ? 0.003f : 0.03f));
            CHECK(rig.Peak(96000) > 0.02f);
            if (iMode == 1) // no seam
                CHECK(rig.LargestStep(4800) < 1.1f * rig.Peak(4800) * 2.0f * 3.1416f * fHz / 48000.0f);
            rig.NoteOff(iNote);
            rig.RunSeconds(1.0f);
            CHECK(rig.m_Audio.getNumUsedVoices() == 0);
        }
}

TEST_CASE("Quasar granular element: sources that are morphed are about as loud as one")
{
    for (int iMode : { 1, 0 }) {
        SampleRig one;
        one.m_Preset.SetMode(0, iMode);
        one.NoteOn(60);
        one.RunSeconds(1.0f);
        const float fAlone = one.Peak(24000);

        struct Morphed : SamplePreset
        {
            bool isSourceBeingMorphed(int s, bool) const override { return s < 2; }
        };
        EngineRig<Morphed> rig;
        rig.m_Preset.Set(kMorAll, 1);
        rig.m_Preset.Set(kMorAllX, 0.5f);
        rig.m_Preset.Set(kBOn, 1);
        rig.m_Preset.SetMode(0, iMode);
        rig.m_Preset.SetMode(1, iMode);
        rig.NoteOn(60);
        rig.RunSeconds(1.0f);
        CAPTURE(iMode);
        const float fRatio = rig.Peak(24000) / fAlone;
        CAPTURE(fRatio);
        CHECK(fRatio > 0.4f);
        CHECK(fRatio < 2.5f);

        // Also when the first of them has no sample
        rig.m_Preset.Set(kAGrOn, 0);
        rig.m_Audio.clearNotes(&rig.m_Preset);
        rig.m_vLeft.clear();
        rig.m_vRight.clear();
        rig.NoteOn(60);
        rig.RunSeconds(1.0f);
        CHECK(rig.Peak(24000) > 0.1f * fAlone);
    }
}

TEST_CASE("Quasar granular element: where a recording plays is a modulator")
{
    for (int iMode : { 0, 1 }) {
        CAPTURE(iMode);
        SampleRig rig;
        rig.m_Preset.SetMode(0, iMode);
        rig.NoteOn(72);
        rig.RunSeconds(0.08f); // of one second; samplers go through it as fast as their pitch is high
        REQUIRE(rig.m_Audio.getNumUsedVoices() == 1);
        const float* const p = rig.m_Audio.getVoices().usedVoices()[0]->getModValues(kModNoteProperty);
        CHECK(std::abs(p[kNotePlayheadA * kQuasarBlockPoints + 4] - (iMode ? 0.16f : 0.08f)) < 0.005f);
    }
}

TEST_CASE("Quasar granular element: samplers that are morphed loop where each of them should")
{
    struct Morphed : SamplePreset
    {
        bool isSourceBeingMorphed(int s, bool) const override { return s < 2; }
    };
    EngineRig<Morphed> rig;
    rig.m_Preset.Set(kMorAll, 1);
    rig.m_Preset.Set(kMorAllX, 0.5f);
    rig.m_Preset.Set(kBOn, 1);
    const float aaLoops[2][2] = { { 0.0f, 0.1f }, { 0.5f, 0.9f } };
    for (int s = 0; s < 2; ++s) {
        rig.m_Preset.SetMode(s, 1);
        rig.m_Preset.m_apZones[s]->m_eLoop = kLoopStartEnd;
        rig.m_Preset.Set(kAPos + s, aaLoops[s][0]);
        rig.m_Preset.Set(kAEnd + s, aaLoops[s][1]);
    }
    rig.NoteOn(60);
    rig.RunSeconds(1.0f);
    float aaPlaces[2][2] = { { 1.0f, 0.0f }, { 1.0f, 0.0f } };
    for (int i = 0; i < 750; ++i) {
        rig.Run();
        const float* const p = rig.m_Audio.getVoices().usedVoices()[0]->getModValues(kModNoteProperty);
        for (int s = 0; s < 2; ++s) {
            const float f = p[(kNotePlayheadA + s) * kQuasarBlockPoints + 4];
            aaPlaces[s][0] = std::min(aaPlaces[s][0], f);
            aaPlaces[s][1] = std::max(aaPlaces[s][1], f);
        }
    }
    for (int s = 0; s < 2; ++s)
        for (int i = 0; i < 2; ++i)
            CHECK(std::abs(aaPlaces[s][i] - aaLoops[s][i]) < 0.01f);
}

TEST_CASE("Quasar granular element: without a loop, a recording ends; a place at its end can be held")
{
    for (const bool bHeld : { false, true }) {
        CAPTURE(bHeld);
        SampleRig rig;
        rig.m_Preset.m_apZones[0]->m_eLoop = kLoopNone;
        rig.m_Preset.SetMode(0, 0);
        if (bHeld) {
            rig.m_Preset.Set(kAStrtch, 0.0f);
            rig.m_Preset.Set(kAPos, 1.0f);
        }
        rig.NoteOn(60);
        rig.RunSeconds(2.0f);
        CHECK((rig.Peak(72000) > 0.01f) == bHeld);
    }
}

TEST_CASE("Quasar elements: switched under a note, they fade; new notes have all of their attack")
{
    SampleRig rig;
    rig.NoteOn(60);
    rig.RunSeconds(0.2f);
    const float fSteepest = rig.LargestStep(4800);
    for (int i = 0; i < 10; ++i) { // anywhere in the tone's cycle
        rig.m_Preset.Set(kAGrOn, i % 2);
        rig.Run(5);
    }
    CHECK(rig.LargestStep(4800) < 2.0f * fSteepest);

    rig.m_Audio.clearNotes(&rig.m_Preset);
    rig.m_Preset.Set(kAGrOn, 0);
    rig.Run(5);
    rig.m_Preset.Set(kAGrOn, 1);
    rig.m_vLeft.clear();
    rig.m_vRight.clear();
    rig.NoteOn(60);
    rig.Run(2);
    SampleRig fresh;
    fresh.NoteOn(60);
    fresh.Run(2);
    CHECK(rig.m_vLeft == fresh.m_vLeft);
}
