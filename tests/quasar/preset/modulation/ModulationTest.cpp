/*
 * Checks the bookkeeping of modulation without rendering any audio: which routings exist, what
 * depth, map and source a slot holds, and what is left after a removal, a scaling or a reversal.
 * Presets are made afresh for each case, slots are filled through Connect, and the control signals
 * are then read back. A slot's depth is itself a control signal with slots, so routings can be
 * nested. The last two cases turn to the performance pad, to its weights and to the way edits
 * reach snapshots.
 */
#include "quasar/EmptyShell.h"
#include "quasar/preset/QuasarPreset.h"
#include <cmath>
#include <doctest/doctest.h>

using namespace QuasarSharedLib2;

namespace {
// Serves as the shell of its own preset. The base is complete before m_p receives this and is
// destroyed after it, so the preset has a live shell from its constructor to its destructor.
struct Preset : EmptyShell
{
    std::unique_ptr<QuasarPreset> m_p = std::make_unique<QuasarPreset>(this);
    QuasarPreset* operator->() { return m_p.get(); }

    // With both slot arguments at -1 the target is the parameter itself. iSlot0 picks the depth of
    // that slot instead, and iSlot1 goes one level further, to the depth of a slot on that depth.
    // The returned slot can serve as iSlot0 of the next call.
    int Connect(QuasarParamID id, ModType eType, int iSource, float fDepth, int iSlot0 = -1, int iSlot1 = -1)
    {
        const int iSlot = m_p->setModulatorType(id, -1, iSlot0, iSlot1, eType, iSource, -1);
        ControlSignal* pSignal = m_p->getControlSignal(id, false, -1, iSlot0, iSlot1, false);
        pSignal->setSlotDepth(iSlot, fDepth);
        return iSlot;
    }
    int Routings(ModType eType, int iSource)
    {
        RoutingList v;
        return m_p->getModulatedParams(eType, iSource, v);
    }
};
}

TEST_CASE("Quasar modulation: a removed modulator is gone from depths, too, and leaves no map behind")
{
    Preset preset;
    preset->LfoNum = preset->EfNum = 3;
    preset->MmpNum = 4;
    const int iSlot = preset.Connect(kAPan, kModEnvFollower, 1, 0.8f);
    // This routing moves the depth of the first one, and the next moves the depth of this one.
    // Together with kLfo1Rate that makes the three routings of LFO 2 counted below.
    preset.Connect(kAPan, kModLfo, 2, 0.8f, iSlot);
    preset.Connect(kAPan, kModLfo, 2, 0.8f, iSlot, 0);
    preset.Connect(kLfo1Rate, kModLfo, 2, 0.8f);
    // The map is given by its index from 0, while slots keep the index plus one and 0 for no map.
    // That is why map 3 is asked for as 4 further down.
    preset->setModmapForModulator(kLfo1Rate, -1, -1, -1, 0, 3);
    CHECK(preset.Routings(kModLfo, 2) == 3);
    CHECK(preset->isEnvFollowerInUse(1));

    // With three LFOs the last one is number 2, the one that is routed, so its routings on both
    // levels of depth have to go with it.
    CHECK(preset->deleteLastModulatorOfType(kModLfo));
    CHECK(preset->LfoNum == 2);
    CHECK(preset.Routings(kModLfo, 2) == 0);
    RoutingList vEntries;
    CHECK(preset->getModMapParams(4, vEntries) == 0);
    preset->clearModulation(kAPan, -1, -1, -1, true);
    CHECK_FALSE(preset->isEnvFollowerInUse(1));
}

TEST_CASE("Quasar modulation: modulators that are heard aren't tidied away")
{
    Preset preset;
    preset->LfoNum = 8;
    preset.Connect(kArpPan, kModLfo, 4, 0.8f);
    preset->removeUnreferencedModulators(kModLfo);
    // LFO 4 is in use, so numbers 0 to 4 have to stay and only the three above it go.
    CHECK(preset->LfoNum == 5);

    preset->AhdNum = 3;
    // Envelope 2 has no routing of its own. It is heard only through follower 0, which listens to
    // it and moves a pan, so the search has to look through followers as well.
    preset->envFollowers[0].Type = kModAhdsr;
    preset->envFollowers[0].Src = 2;
    preset.Connect(kAPan, kModEnvFollower, 0, 0.8f);
    preset->removeUnreferencedModulators(kModAhdsr);
    CHECK(preset->AhdNum == 3);
}

TEST_CASE("Quasar modulation: cutoffs follow keys by pitch, under the same source")
{
    Preset preset;
    preset.Connect(kAF1Cut, kModNoteProperty, 2, 1.0f);
    preset.Connect(kAF1Res, kModNoteProperty, 2, 1.0f);
    // On a cutoff, note property 2 is stored 25 higher, as 27; on a resonance it stays 2. Routings
    // has to find both under source 2.
    CHECK(preset->sources[0].F[0].Cut.getSlotId(0) == 27);
    CHECK(preset->sources[0].F[0].Res.getSlotId(0) == 2);
    CHECK(preset.Routings(kModNoteProperty, 2) == 2);

    // The same from the host's parameters; and a freed slot forgets its map, and what moved its depth
    preset->setParamInt(kCSCur, kBF1Cut, true, kSourceUser);
    // The LFO gets a map and a modulator on its depth, then the slot is emptied and filled again.
    // Neither may pass to the note property that comes last.
    for (ModType eType : { kModLfo, kModNone, kModNoteProperty }) {
        preset->setParamInt(kMr1Type, eType, true, kSourceUser);
        if (eType == kModLfo) {
            preset->setParamInt(kMr1On, 1, true, kSourceUser);
            preset->setParamInt(kMr1ModMp, 1, true, kSourceUser);
            preset.Connect(kBF1Cut, kModMidi, 1, 1.0f, 0);
        }
    }
    preset->setParamInt(kMr1Id, 2, true, kSourceUser);
    CHECK(preset->sources[1].F[0].Cut.getSlotId(0) == 27);
    CHECK(preset->sources[1].F[0].Cut.getSlotOption(0) == 0);
    CHECK(preset->sources[1].F[0].Cut.getSlotSignal(0)->m_uNumModulators == 0);
}

TEST_CASE("Quasar modulation: a control that goes leaves its targets where it had put them")
{
    // A depth from 0 to 1 stands for an amount from -1 to 1. Pan adds amount times control: depth
    // 0.75 is amount 0.5, and 0.3 + 0.5 * 0.4 = 0.5. Levels are multiplied: amount 1 gives 0.8 *
    // 0.5 and amount -1 gives 0.8 * (1 - 0.5), both 0.4. The last case would reach 1.9 and is cut
    // to 1.
    const struct { char m_aWhat[30]; QuasarParamID m_id; float m_fValue, m_fDepth, m_fControl, m_fLeft; } aCases[] = {
        { "adds",                 kAPan, 0.3f, 0.75f, 0.4f, 0.5f },
        { "scales levels",        kAAmp, 0.8f, 1.0f,  0.5f, 0.4f },
        { "takes levels back",    kAAmp, 0.8f, 0.0f,  0.5f, 0.4f },
        { "stops at the end",     kAPan, 0.9f, 1.0f,  1.0f, 1.0f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        Preset preset;
        ControlSignal* pSignal = preset->getCSParamValue(c.m_id);
        pSignal->m_fValue = c.m_fValue;
        preset.Connect(c.m_id, kModPerform, 2, c.m_fDepth);
        preset->performValues[2].current = c.m_fControl;
        preset->removeModulation(kModPerform, 2, true);
        CHECK(pSignal->m_fValue == doctest::Approx(c.m_fLeft));
        CHECK(pSignal->m_uNumModulators == 0);
    }
}

TEST_CASE("Quasar modulation: scaled depths, by way of a map where the depth is modulated")
{
    Preset preset;
    preset.Connect(kAPan, kModLfo, 0, 0.9f);
    preset.Connect(kBPan, kModLfo, 0, 0.9f);
    preset.Connect(kBPan, kModAhdsr, 0, 1.0f, 0);
    // Scaling works on the signed amount: depth 0.9 is 0.8, half of it is 0.4, and that is stored
    // as 0.7. Where the depth has a modulator of its own, the stored depth stays at 0.9 and a map
    // whose curve ends at 0.5 does the work.
    preset->applyFactorToDepthOfModulation(kModLfo, 0, 0.5f, false);
    CHECK(preset->sources[0].Pan.getSlotDepth(0) == doctest::Approx(0.7f));
    CHECK(preset->sources[1].Pan.getSlotDepth(0) == 0.9f);
    CHECK(preset->sources[1].Pan.getSlotOption(0) == 1);
    CHECK(preset->modMapCurves[0].getCurveValueAt(1.0f) == doctest::Approx(0.5f));

    // Shared by now: the next scaling takes a copy
    preset->setModmapForModulator(kCPan, -1, -1, -1, 0, 0);
    // Changing map 0 in place would alter its second user, too. So it keeps its end at 0.5, and
    // the slot moves to map 1, which ends at 0.5 * 0.5 = 0.25.
    preset->applyFactorToDepthOfModulation(kModLfo, 0, 0.5f, false);
    CHECK(preset->modMapCurves[0].getCurveValueAt(1.0f) == doctest::Approx(0.5f));
    CHECK(preset->modMapCurves[1].getCurveValueAt(1.0f) == doctest::Approx(0.25f));
    CHECK(preset->sources[1].Pan.getSlotOption(0) == 2);

    // So does one for a map that shapes the volumes of partials
    preset->setAdditiveFormantModmap(1);
    preset->applyFactorToDepthOfModulation(kModLfo, 0, 0.5f, false);
    CHECK(preset->modMapCurves[1].getCurveValueAt(1.0f) == doctest::Approx(0.25f));
    CHECK(preset->sources[1].Pan.getSlotOption(0) == 3);
}

TEST_CASE("Quasar modulation: a reversed control sounds the same at the other end")
{
    const auto heard = [](QuasarPreset& preset, QuasarParamID id, float fControl) {
        preset.performValues[1].snapshot[0] = fControl;
        return preset.getMaxValueForSnapshotOne(preset.getCSParamValue(id), false);
    };
    for (QuasarParamID id : { kAPan, kAAmp })
        for (float fDepth : { 0.0f, 0.3f, 0.75f, 1.0f }) {
            CAPTURE(int(id));
            CAPTURE(fDepth);
            Preset preset;
            preset->getCSParamValue(id)->m_fValue = 0.8f;
            preset.Connect(id, kModPerform, 1, fDepth);
            float aBefore[5];
            for (int i = 0; i < 5; ++i)
                aBefore[i] = heard(*preset.m_p, id, 0.25f * float(i));
            preset->invertPerformKnob(1);
            // What was heard at 0.25 is now expected at 0.75. Turning the depth round isn't
            // enough: at depth 0.3 the pan ran from 0.8 down to 0.4, so the reversed control has
            // to start from 0.4.
            for (int i = 0; i < 5; ++i)
                CHECK(heard(*preset.m_p, id, 1.0f - 0.25f * float(i)) == doctest::Approx(aBefore[i]));
        }
}

TEST_CASE("Quasar modulation: the transform pad")
{
    Preset preset;
    // The snapshots lie in two rows of four, 0 to 3 at Y = 1 and 4 to 7 at Y = 0. X = 0.5 is 1.5
    // of three steps, halfway between 1 and 2, and Y = 0.25 gives the upper row a quarter. NAN
    // counts as X = 0, and Y = 7 is limited to 1.
    const struct { float m_fX, m_fY; int m_iFirst; float m_fFirst; int m_iSecond; float m_fSecond; } aCases[] = {
        { 0.5f,        1.0f, 1, 0.5f, 2, 0.5f }, { 1.0f / 3.0f, 0.25f, 1, 0.25f, 5, 0.75f },
        { 1.0f,        0.0f, 7, 1.0f, 0, 0.0f }, { NAN,         7.0f,  0, 1.0f,  4, 0.0f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_fX);
        float aWeights[8], fSum = 0.0f;
        preset->computePerformWeightsFromXY(aWeights, c.m_fX, c.m_fY);
        for (float f : aWeights)
            fSum += f;
        CHECK(fSum == doctest::Approx(1.0f));
        CHECK(aWeights[c.m_iFirst] == doctest::Approx(c.m_fFirst));
        CHECK(aWeights[c.m_iSecond] == doctest::Approx(c.m_fSecond));
    }
}

TEST_CASE("Quasar modulation: edits of a control and its snapshots")
{
    for (int iMode : { 1, 2 }) {
        CAPTURE(iMode);
        Preset preset;
        PerformValueBlock& block = preset->performValues[3];
        // The value has to be in current before the call, which takes it from there into the
        // snapshot.
        const auto edit = [&](float fValue) {
            block.current = fValue;
            preset->setRemixPadPerformValueFromCurrentValue(3);
        };
        const auto go = [&](int iSnapshot) {
            preset->PerCur = iSnapshot;
            preset->computePerXYFromCur(true, -1);
        };
        preset->SnapUpd = iMode;
        edit(0.7f);
        CHECK(block.snapshot[0] == doctest::Approx(0.7f));
        go(5);
        CHECK(block.current == 0.0f);
        CHECK(block.snapshot[0] == doctest::Approx(iMode == 1 ? 0.7f : 0.0f)); // mode 2 forgets

        edit(0.6f);
        preset->storeSnapshot(-1);
        go(0);
        CHECK(block.snapshot[5] == doctest::Approx(0.6f)); // stored is stored
        preset->swapSnapshots(5, 1);
        CHECK(block.snapshot[1] == doctest::Approx(0.6f));

        edit(0.9f);
        // In mode 2 the unstored 0.9 is dropped before the swap, so snapshot 2 receives the 0 that
        // snapshot 0 had before the edit.
        preset->swapSnapshots(0, 2);
        CHECK(block.snapshot[2] == doctest::Approx(iMode == 1 ? 0.9f : 0.0f)); // edits aren't stored that way
    }
}
