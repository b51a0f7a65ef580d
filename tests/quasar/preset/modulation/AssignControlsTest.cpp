/*
 * Checks how performance controls get their targets and labels, and that random modulators stay
 * within limits. The helper Preset pairs a shell with a QuasarPreset. The assignment tests switch
 * sources, filters or effects on, call an autoAssign method, then compare labels and ask Moves
 * whether the target is tied to the control. A control number indexes labels and performValues
 * alike. The random tests set m_uRandom before they start, so that a run can be repeated.
 */
#include "quasar/EmptyShell.h"
#include "quasar/preset/QuasarPreset.h"
#include <doctest/doctest.h>
#include <cmath>
#include <functional>

using namespace QuasarSharedLib2;

namespace {
// The shell is the base class, so it exists before the preset that is given a pointer to it, and
// is destroyed after it.
struct Preset : EmptyShell
{
    std::unique_ptr<QuasarPreset> m_p = std::make_unique<QuasarPreset>(this);
    QuasarPreset* operator->() { return m_p.get(); }

    void PutEffect(int iRack, int iSlot, EffectType eType, bool bOn)
    {
        m_p->setEffectType(iRack, iSlot, eType, false);
        m_p->SltOn[iRack][iSlot] = bOn;
    }
    // An assignment is stored with the target, not with the control: one of the target's slots is
    // active, has kModPerform as its selector and the control number as its id. A selector left in
    // an inactive slot doesn't count.
    bool Moves(int iControl, ControlSignal const& signal) const
    {
        for (int s = 0; s < signal.m_uNumModulators; ++s)
            if (signal.isSlotActive(s) && signal.getSlotSelector(s) == kModPerform && signal.getSlotId(s) == iControl)
                return true;
        return false;
    }
};
}

TEST_CASE("Quasar controls: each column takes the first thing that the sound has")
{
    typedef std::function<void(Preset&)> F;
    // Where a target comes from getSlotSignal, the control moves the signal of a modulation slot,
    // not the parameter itself. Tremolo is looked for in slot 2 of Amp because a new preset has
    // its AHDSR and velocity in slots 0 and 1.
    const struct
    {
        F m_Prepare;
        int m_iControl;
        char m_aLabel[16];
        // The lambdas have to spell out this return type: a deduced one would drop the reference,
        // and the copy can't be bound to ControlSignal&.
        std::function<ControlSignal&(QuasarPreset&)> m_Target;
    } aCases[] = {
        // No filter and no effects: both are made
        { [](Preset&) {}, 1, "Cutoff", [](QuasarPreset& p) -> ControlSignal& { return p.mainFilters[0].Cut; } },
        { [](Preset&) {}, 0, "Reverb",
          [](QuasarPreset& p) -> ControlSignal& { return p.effectParams[0][1][kFxAcoMix]; } },
        { [](Preset&) {}, 9, "Delay Time",
          [](QuasarPreset& p) -> ControlSignal& { return p.effectParams[0][0][kFxDelRRate]; } },
        { [](Preset&) {}, 13, "Decay", [](QuasarPreset& p) -> ControlSignal& { return p.ahdsrs[0].Decay; } },
        { [](Preset& p) { p->sources[1].On = p->sources[1].F[2].On = true; }, 5, "Resonance",
          [](QuasarPreset& p) -> ControlSignal& { return p.sources[1].F[2].Res; } },
        { [](Preset& p) { p.PutEffect(3, 7, kEffectFilter, true); }, 1, "Cutoff",
          [](QuasarPreset& p) -> ControlSignal& { return p.effectParams[3][7][kFxFilCut]; } },
        // An effect that is on keeps the pad free for a tremolo
        { [](Preset& p) { p.PutEffect(0, 0, kEffectCompressor, true); }, 9, "Tremolo",
          [](QuasarPreset& p) -> ControlSignal& { return *p.Amp.getSlotSignal(2); } },
        { [](Preset& p) { p.PutEffect(0, 0, kEffectCompressor, true); }, 0, "Compressor",
          [](QuasarPreset& p) -> ControlSignal& { return p.effectParams[0][0][kFxComAmnt]; } },
        { [](Preset& p) { p->sources[0].GrOn = true, p->sources[0].VAOn = false; }, 3, "Grain Size",
          [](QuasarPreset& p) -> ControlSignal& { return p.sources[0].GrSize; } },
        { [](Preset& p) { p->sources[0].VAOn = false; }, 3, "Vibrato",
          [](QuasarPreset& p) -> ControlSignal& { return *p.TuneFine.getSlotSignal(0); } },
        { [](Preset& p) { p->setModulatorType(kAPan, -1, -1, -1, kModLfo, 0, -1); }, 2, "Modulation",
          [](QuasarPreset& p) -> ControlSignal& { return *p.sources[0].Pan.getSlotSignal(0); } },
        { [](Preset& p) { p->setModulatorType(kAPan, -1, -1, -1, kModLfo, 0, -1); }, 6, "LFO Rate",
          [](QuasarPreset& p) -> ControlSignal& { return p.lfos[0].Rate; } },
        { [](Preset& p) {
             // The compressor prevents the making of a delay, which would take control 9. Source 0
             // is on from the start, so three sources are on here, and their crossfade goes before
             // the tremolo that the compressor alone leads to.
             p.PutEffect(0, 0, kEffectCompressor, true);
             p->sources[1].On = p->sources[2].On = true;
         },
          9, "XFade Y", [](QuasarPreset& p) -> ControlSignal& { return p.MorAllY; } },
        { [](Preset& p) {
             p->MorAll = 5;
             p->sources[0].SpOn = p->sources[1].On = p->sources[2].On = true;
         },
          11, "Morph Y", [](QuasarPreset& p) -> ControlSignal& { return p.MorFiltY; } },
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_iControl);
        CAPTURE(c.m_aLabel);
        Preset preset;
        // This comes before m_Prepare, so that a case has no filter unless it switches one on
        // itself.
        preset->mainFilters[0].On = false;
        c.m_Prepare(preset);
        preset->autoAssignPerformControls(true, -1, false, false);
        CHECK(preset->labels[c.m_iControl] == c.m_aLabel);
        CHECK(preset.Moves(c.m_iControl, c.m_Target(*preset.m_p)));
    }
}

TEST_CASE("Quasar controls: what is assigned anew sounds as before, and leaves the others alone")
{
    Preset preset;
    // The value moves from the parameter to the control: the cutoff starts at 1, so control 1
    // takes the 1 and the parameter drops to 0.
    preset->autoAssignPerformControls(true, -1, false, false);
    CHECK(preset->mainFilters[0].Cut.m_fValue == 0.0f); // open, by the control
    CHECK(preset->performValues[1].current == 1.0f);

    const std::string sBefore = preset->labels[0];
    preset->mainFilters[0].On = false;
    preset->mainFilters[1].On = true;
    preset->mainFilters[1].Res.m_fValue = 0.8f;
    // This run is for the column of controls 1 and 5. Filter 1 is now the one that is on, so
    // control 1 has to let go of filter 0 and control 5 takes over the 0.8 of the new resonance.
    preset->autoAssignPerformControls(false, 2, false, true);
    CHECK(preset->performValues[5].current == doctest::Approx(0.8f)); // the column's lower control
    CHECK(preset.Moves(1, preset->mainFilters[1].Cut));
    CHECK_FALSE(preset.Moves(1, preset->mainFilters[0].Cut));
    CHECK(preset->mainFilters[0].Cut.m_fValue == 1.0f); // it has its value back
    CHECK(preset->labels[0] == sBefore);

    // One more run finds all LFOs in use, except when there is no room for another
    preset->LfoNum = kQuasarModulators;
    preset->setModulatorType(kAPan, -1, -1, -1, kModLfo, kQuasarModulators - 1, -1);
    preset->autoAssignPerformControls(true, -1, false, false);
    CHECK(preset->LfoNum == kQuasarModulators);
}

TEST_CASE("Quasar controls: effects offer their mix first, then what is typical of them")
{
    Preset preset;
    CHECK_FALSE(preset->autoAssignPerformEffectsParam(0));
    preset.PutEffect(0, 0, kEffectReverb, true);
    preset.PutEffect(1, 3, kEffectAmbience, true);
    preset.PutEffect(2, 0, kEffectDelay, true);
    preset.PutEffect(4, 5, kEffectFlanger, false); // off: no mix
    // The argument is the control to fill and also the place in this list: 0 and 1 get mixes, 2 to
    // 7 the typical parameters. Reverb and ambience are both on, yet there is one "Reverb" mix,
    // that of the ambience in rack 1.
    const char* const aLabels[] = { "Delay",       "Reverb",       "Reverb Tone", "Reverb Hi Cut",
                                    "Reverb Time", "Reverb P-Dly", "Delay Time",  "Delay F-back" };
    for (int i = 0; i < 8; ++i) {
        CHECK(preset->autoAssignPerformEffectsParam(i));
        CHECK(preset->labels[i] == aLabels[i]);
    }
    CHECK(preset.Moves(1, preset->effectParams[1][3][kFxAcoMix]));
    CHECK(preset.Moves(6, preset->effectParams[2][0][kFxDelRRate]));
}

TEST_CASE("Quasar chance: modulators stay within what can be edited")
{
    Preset preset;
    for (uint32_t u = 0; u < 50; ++u) {
        preset->m_uRandom = u * 77777u;
        preset->randomizeSeq(0);
        SequencerSettings const& seq = preset->sequencers[0];
        const int n = seq.NStep;
        // So 3, 8 or 10 steps pass, but 2, 7 or 11 don't.
        CHECK((n == 1 || n % 3 == 0 || n % 4 == 0 || n % 5 == 0));
        // The limits apply to the whole array, including steps behind NStep.
        for (int i = 0; i < kQuasarSteps; ++i) {
            CHECK(seq.lengths[i] >= 0.01f);
            CHECK(seq.swings[i] <= 0.99f);
        }

        // 0.1 is shorter than one step of the 0.125 grid, 2.0 is 16 of them. The end has to stay
        // where it was in both cases, and LoopE must be the index of a point at the end even if
        // the number of points changes.
        for (float fLength : { 0.1f, 2.0f }) {
            Envelope curve(2);
            curve.insert(0.0f, { 1.0f, 0.5f });
            curve.insert(fLength, { 0.0f, 0.5f });
            preset->setMsegEnv(0, curve);
            preset->msegs[0].Sync = true;
            preset->msegs[0].Snap = 37; // "1/40"
            preset->msegs[0].LoopS = 0;
            preset->msegs[0].LoopE = 1;
            preset->randomizeMseg(0);
            Envelope const& made = preset->msegs[0].envelope;
            CHECK(made.getX(0) == 0.0f);
            CHECK(made.maxX() == fLength);
            CHECK(made.getX(preset->msegs[0].LoopE) == fLength);
            for (int i = 0; i < made.getNumPoints(); ++i) {
                // Multiples of 0.125 are exact in binary, so comparing with 0 works. The last
                // point is exempt, as a length of 0.1 is off the grid.
                CHECK((i == made.getNumPoints() - 1 || std::fmod(made.getX(i), 0.125f) == 0.0f));
                // 1/40 isn't exact, so this takes the distance to the nearest multiple. With fmod,
                // 0.074999 would leave almost 0.025 instead of a tiny negative number.
                CHECK(std::abs(std::remainder(made.getValue(i, 0), 1.0f / 40.0f)) < 1e-5f);
            }
        }
    }
    // Starts at 1 so that a step left as it was fails the check. A semitone is 1/96 and 0.5 the
    // middle, so 0.625 is 12 semitones up.
    preset->arps[0].steps[2][5].Tune = 1.0f;
    preset->randomizeArp(2, ArpStepModes(1));
    CHECK(preset->arps[0].steps[2][5].Tune <= 0.625f);

    // What is off takes no chance from the others
    preset->m_uRandom = 1;
    preset->randomizeSource(3);
    const uint32_t uAfter = preset->m_uRandom;
    const float fSize = preset->sources[3].GrSize.m_fValue;
    preset->sources[3].GrOn = true;
    // Back to the same seed: with the grains on, other draws are made, so the state ends
    // elsewhere.
    preset->m_uRandom = 1;
    preset->randomizeSource(3);
    CHECK(preset->m_uRandom != uAfter);
    CHECK(preset->sources[3].GrSize.m_fValue != fSize);
}
