/*
 * Plays one-second recordings through whole engine rigs, as grains (mode 0) or by a sampler (mode
 * 1), alone or with sources A and B morphed. Tests set parameters, start a note and run the
 * engine, then judge the sound in the rig's buffers or the playhead that the first voice publishes
 * as a modulator. Buffers grow with each run, so frame numbers count from the last clearing.
 * Parameters may change under a sounding note, which is what several tests are about.
 */
#include "../engine/SamplePreset.h"
#include <doctest/doctest.h>

using namespace QuasarAudioLib2;

namespace {
// A and B count as morphed only while both are on; switching one off ends the morph for the other,
// too. The preset starts half-way between them, and tests set the reversal and wave flags
// directly.
struct MorphedSamples : SamplePreset
{
    MorphedSamples()
    {
        Set(kMorAll, 1);
        Set(kMorLinMd, 0); // from A to B
        Set(kMorAllX, 0.5f);
        Set(kBOn, 1);
    }
    void SetModes(int iMode)
    {
        SetMode(0, iMode);
        SetMode(1, iMode);
    }
    bool isSourceBeingMorphed(int s, bool) const override
    {
        // isSourceOn isn't const, but the method it is needed in has to be.
        auto& self = const_cast<MorphedSamples&>(*this);
        return s < 2 && self.isSourceOn(0) && self.isSourceOn(1);
    }
    bool isSamplerReversed(int s) override { return m_aReversed[s]; }
    bool doGrainsFollowWave(int) override { return m_bFollowWave; }
    bool m_aReversed[kQuasarSources] = {}, m_bFollowWave = false;
};
struct MorphRig : EngineRig<MorphedSamples>
{
    // Modulator values lie in rows of kQuasarBlockPoints for each property, and the fifth point of
    // the row is read. There must be a voice in use, as the first one is taken unchecked.
    float Place(int iSource) const // 0 to 1, of the first voice
    {
        const float* const p = m_Audio.getVoices().usedVoices()[0]->getModValues(kModNoteProperty);
        return p[(kNotePlayheadA + iSource) * kQuasarBlockPoints + 4];
    }
    // Empties both buffers first, so earlier sound can't count; frame numbers noted before this
    // call no longer fit.
    float PeakIn(float fSeconds) // of what comes now
    {
        m_vLeft.clear();
        m_vRight.clear();
        RunSeconds(fSeconds);
        return Peak();
    }
};
}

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
            // An octave for 12 keys: 48 gives half of kToneHz, 84 four times as much. The last of
            // three seconds is measured, so the recording of one second has to be looped by then.
            const float fHz = SamplePreset::kToneHz * std::exp2(float(iNote - 60) / 12.0f);
            CHECK(std::abs(rig.Hz(96000) / fHz - 1.0f) < (iMode ? 0.003f : 0.03f));
            CHECK(rig.Peak(96000) > 0.02f);
            // A sine with peak A changes by at most 2 * pi * f * A / 48000 from one frame to the
            // next. A seam in the loop would make a larger step; a tenth more is allowed.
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

        MorphRig rig;
        rig.m_Preset.SetModes(iMode);
        rig.NoteOn(60);
        rig.RunSeconds(1.0f);
        CAPTURE(iMode);
        const float fRatio = rig.Peak(24000) / fAlone;
        CAPTURE(fRatio);
        CHECK(fRatio > 0.4f);
        CHECK(fRatio < 2.5f);

        // Also when the first of them has no sample
        rig.m_Preset.Set(kAGrOn, 0);
        // The old note has to go, and the buffers with it, or Peak(24000) would count from the
        // first note and hear A's recording.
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
        // An octave above the root key: after 0.08 s a sampler, at double speed, is at 0.16, while
        // grains change their pitch without hurrying and are at 0.08.
        rig.NoteOn(72);
        rig.RunSeconds(0.08f); // of one second; samplers go through it as fast as their pitch is high
        REQUIRE(rig.m_Audio.getNumUsedVoices() == 1);
        const float* const p = rig.m_Audio.getVoices().usedVoices()[0]->getModValues(kModNoteProperty);
        CHECK(std::abs(p[kNotePlayheadA * kQuasarBlockPoints + 4] - (iMode ? 0.16f : 0.08f)) < 0.005f);
    }
}

TEST_CASE("Quasar granular element: samplers that are morphed loop where each of them should")
{
    MorphRig rig;
    const float aaLoops[2][2] = { { 0.0f, 0.1f }, { 0.5f, 0.9f } };
    for (int s = 0; s < 2; ++s) {
        rig.m_Preset.SetMode(s, 1);
        rig.m_Preset.m_apZones[s]->m_eLoop = kLoopStartEnd;
        rig.m_Preset.Set(kAPos + s, aaLoops[s][0]);
        rig.m_Preset.Set(kAEnd + s, aaLoops[s][1]);
    }
    rig.NoteOn(60);
    rig.RunSeconds(1.0f);
    // Each source starts with its lowest place at 1 and its highest at 0, so the first place read
    // replaces both. After a second of settling, the extremes must be the ends of the source's own
    // loop.
    float aaPlaces[2][2] = { { 1.0f, 0.0f }, { 1.0f, 0.0f } };
    for (int i = 0; i < 750; ++i) {
        rig.Run();
        for (int s = 0; s < 2; ++s) {
            const float f = rig.Place(s);
            aaPlaces[s][0] = std::min(aaPlaces[s][0], f);
            aaPlaces[s][1] = std::max(aaPlaces[s][1], f);
        }
    }
    for (int s = 0; s < 2; ++s)
        for (int i = 0; i < 2; ++i)
            CHECK(std::abs(aaPlaces[s][i] - aaLoops[s][i]) < 0.01f);
}

TEST_CASE("Quasar morphs: recordings go on, wherever the pad is and whoever is switched")
{
    MorphRig rig;
    rig.m_Preset.SetModes(0);
    for (int s = 0; s < 2; ++s) {
        rig.m_Preset.m_apZones[s]->m_eLoop = kLoopNone;
        rig.m_Preset.Set(kAPos + s, 0.2f);
    }
    for (int i = 0; i < 40; ++i) {
        CAPTURE(i);
        rig.m_Audio.clearNotes(&rig.m_Preset);
        // Goes over the pad from 0.013 to 0.964. Wherever it is, A starts at 0.2 and is at 0.3
        // after a tenth of a second. The last position stays for the steps below.
        rig.m_Preset.Set(kMorAllX, 0.013f + float(i) / 41.0f);
        rig.NoteOn(60);
        rig.RunSeconds(0.1f);
        CHECK(rig.Place(0) == doctest::Approx(0.3).epsilon(0.02));
    }
    // Each step adds 0.1 s. A source that is off keeps its last place in this table, but only
    // sources that are on are checked. One that comes back joins the other: A stops at 0.3 and
    // returns at 0.5, not at 0.4.
    const struct
    {
        QuasarParamID m_eSwitch;
        int m_iTo;
        float m_aPlaces[2]; // after a tenth of a second
    } aSteps[] = { { kAOn, 0, { 0.3f, 0.4f } },
                   { kAOn, 1, { 0.5f, 0.5f } },
                   { kBOn, 0, { 0.6f, 0.5f } },
                   { kBOn, 1, { 0.7f, 0.7f } } };
    for (const int iMode : { 0, 1 }) {
        CAPTURE(iMode);
        rig.m_Preset.SetModes(iMode);
        rig.m_Audio.clearNotes(&rig.m_Preset);
        rig.NoteOn(60);
        rig.RunSeconds(0.1f);
        for (const auto& step : aSteps) {
            CAPTURE(int(&step - aSteps));
            rig.m_Preset.Set(step.m_eSwitch, step.m_iTo);
            rig.RunSeconds(0.1f);
            for (int s = 0; s < 2; ++s)
                if (rig.m_Preset.isSourceOn(s))
                    CHECK(rig.Place(s) == doctest::Approx(double(step.m_aPlaces[s])).epsilon(0.02));
        }
    }
    rig.m_Preset.SetModes(0);

    // One that comes to a note that sounds already begins where it should, and plays
    for (int s = 0; s < 2; ++s) {
        // The oscillators alone keep the note alive, so B's recording can join after 0.5 s. It
        // then plays for 0.2 s from its start at 0.2, which makes 0.4; had it run along with the
        // note, it would be at 0.9.
        rig.m_Preset.Set(kAGrOn + s, 0);
        rig.m_Preset.Set(kAVAOn + s, 1);
    }
    rig.m_Audio.clearNotes(&rig.m_Preset);
    rig.NoteOn(60);
    rig.RunSeconds(0.5f);
    rig.m_Preset.Set(kBGrOn, 1);
    rig.RunSeconds(0.2f);
    CHECK(rig.Place(1) == doctest::Approx(0.4).epsilon(0.02));
}

TEST_CASE("Quasar morphs: samplers are heard in either direction, and a loop comes back with the pad")
{
    for (const bool bFirst : { false, true })
        for (const bool bSecond : { false, true }) {
            CAPTURE(bFirst);
            CAPTURE(bSecond);
            MorphRig rig;
            rig.m_Preset.SetModes(1);
            rig.m_Preset.m_aReversed[0] = bFirst;
            rig.m_Preset.m_aReversed[1] = bSecond;
            for (int s = 0; s < 2; ++s)
                rig.m_Preset.m_apZones[s]->m_eLoop = kLoopNone;
            // Only B is heard at this end of the pad, so its place and level must come out the
            // same whichever way A runs. After a quarter second B is at 0.25, or at 0.75 when it
            // started from the end.
            rig.m_Preset.Set(kMorAllX, 1.0f);
            rig.NoteOn(60);
            rig.RunSeconds(0.25f);
            CHECK(rig.Place(1) == doctest::Approx(bSecond ? 0.75 : 0.25).epsilon(0.02));
            CHECK(rig.PeakIn(0.1f) > 0.02f);
        }
    MorphRig rig;
    rig.m_Preset.SetModes(1);
    rig.m_Preset.m_apZones[1]->m_eLoop = kLoopNone;
    rig.m_Preset.Set(kMorAllX, 0.0f);
    rig.NoteOn(60);
    const float fBefore = rig.PeakIn(0.5f);
    rig.m_Preset.Set(kMorAllX, 1.0f);
    // B has no loop and is over after its one second, so the pad's far end is silent. A goes on
    // looping meanwhile and is heard again when the pad returns.
    rig.RunSeconds(1.5f);
    CHECK(rig.PeakIn(0.1f) < 1e-6f);
    rig.m_Preset.Set(kMorAllX, 0.0f);
    CHECK(rig.PeakIn(0.5f) == doctest::Approx(double(fBefore)).epsilon(0.1));
}

TEST_CASE("Quasar morphs: when both volumes rise, grains are as loud as before at once")
{
    for (const float fLow : { 0.0f, 0.4f }) {
        CAPTURE(fLow);
        MorphRig rig;
        rig.m_Preset.m_bFollowWave = true;
        rig.m_Preset.SetModes(0);
        rig.NoteOn(60);
        rig.RunSeconds(0.2f);
        const float fBefore = rig.PeakIn(0.02f);
        const float fVolume = rig.m_Preset.getCSParamValue(kAGrVol)->m_fValue;
        // Both volumes go down for 0.2 s, so that grains begin while it is quiet, and then up
        // again. The last 20 ms outlast the glide of the knobs; after that, grains that began
        // quietly must be as loud as the rest.
        for (const float f : { fLow, fVolume }) {
            for (int s = 0; s < 2; ++s)
                rig.m_Preset.Set(kAGrVol + s, f);
            rig.RunSeconds(f == fLow ? 0.2f : 0.02f); // knobs glide for 15 ms
        }
        CHECK(rig.PeakIn(0.02f) == doctest::Approx(double(fBefore)).epsilon(0.01));
    }
}

TEST_CASE("Quasar morphs: in older sounds, grains are heard from the start, too, where an envelope moves their volume")
{
    float aPeaks[2];
    for (const bool bEnvelope : { false, true }) {
        MorphRig rig;
        rig.m_Preset.SetModes(0);
        rig.m_Preset.Set(kAhd1Attck, 0.01f);
        // Without an envelope the loop does nothing, which gives the level to compare with. With
        // one, grains that begin while the 10 ms attack is still low must not keep that low volume
        // for all their length.
        for (int s = 0; s < 2 && bEnvelope; ++s) {
            ControlSignal& volume = *rig.m_Preset.getCSParamValue(QuasarParamID(kAGrVol + s));
            volume.setSlotSelector(0, kModAhdsr);
            volume.setSlotActive(0, true);
        }
        rig.NoteOn(60);
        aPeaks[bEnvelope] = rig.PeakIn(0.02f);
    }
    CHECK(aPeaks[1] > 0.5f * aPeaks[0]);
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
        // From 1.5 s on, the recording has been over for half a second. Held at its end with no
        // stretch, it must still sound.
        CHECK((rig.Peak(72000) > 0.01f) == bHeld);
    }
}

TEST_CASE("Quasar elements: switched under a note, they fade; new notes have all of their attack")
{
    for (const QuasarParamID eSwitch : { kAGrMode, kAGrWind, kAGrOn }) {
        CAPTURE(eSwitch);
        SampleRig rig;
        rig.m_Preset.SetMode(0, eSwitch == kAGrOn);
        rig.NoteOn(60);
        rig.RunSeconds(0.2f);
        const float fSteepest = rig.LargestStep(4800);
        for (int i = 0; i < 10; ++i) { // anywhere in the tone's cycle
            // kAGrOn is on at first, so it goes to 0 first; the others go to 1 first. Five blocks
            // between changes make them fall at different points of the cycle.
            rig.m_Preset.Set(eSwitch, (i + (eSwitch != kAGrOn)) % 2);
            rig.Run(5);
        }
        CHECK(rig.LargestStep(4800) < 2.0f * fSteepest);
    }

    SampleRig rig;
    rig.NoteOn(60);
    rig.Run(5);
    // The note is cut off, and its source switched off and on, before a new one starts. Its first
    // two blocks must equal those of an untouched rig exactly, so nothing of the old fade may be
    // left.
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
