/*
 * Finds one effect parameter that a performance knob can take over, and connects it. Two tables
 * hold the candidates: kMixes is tried first across all slots, and only if nothing there can be
 * assigned are the slots walked again with kCharacters. A call fills at most the one control it is
 * given, and parameters that already have a knob are passed over.
 */
#include "quasar/preset/modulation/SlotWalk.h"
#include <algorithm>

// Which parameters of effects are assigned to performance controls automatically
namespace QuasarSharedLib2 {

namespace {
// Tried first, in this order, for effects that are on; each label is used once
struct TMix
{
    EffectType m_eType;
    const char* m_pLabel;
    int m_iPlace;
    float m_fDepth;
};
constexpr TMix kMixes[] = {
    { kEffectDelay, "Delay", kFxDelMix, 0.5f },       { kEffectAmbience, "Reverb", kFxAcoMix, 0.5f },
    { kEffectReverb, "Reverb", kFxRevMix, 0.5f },     { kEffectFlanger, "Mod Effects", kFxModMix, 0.5f },
    { kEffectFilter, "Filter Mix", kFxFilMix, 1.0f },
};

// Other parameters of each effect, in order of preference
struct TCharacter
{
    EffectType m_eType;
    const char* m_pLabel;
    int m_aPlaces[2]; // moved together; -1: only one
    int m_iSwitch;    // a setting that has to be on; -1: none
};
constexpr TCharacter kCharacters[] = {
    { kEffectDelay, "Delay Time", { kFxDelLRate, kFxDelRRate }, -1 },
    { kEffectDelay, "Delay F-back", { kFxDelFback, kFxDelFbaR }, -1 },
    { kEffectDelay, "Delay Filt 1", { kFxDelF1Cut, -1 }, kFxDelF1On },
    { kEffectDelay, "Delay Filter", { kFxDelF2Cut, -1 }, kFxDelF2On },
    { kEffectDelay, "Delay Offset", { kFxDelLOff, -1 }, -1 },
    { kEffectReverb, "Reverb Tone", { kFxRevLoCut, -1 }, -1 },
    { kEffectReverb, "Reverb Hi Cut", { kFxRevHiCut, -1 }, -1 },
    { kEffectFlanger, "Mod FX Delay", { kFxModDelay, -1 }, -1 },
    { kEffectFlanger, "Mod FX Depth", { kFxModDepth, -1 }, -1 },
    { kEffectFlanger, "Mod FX Rate", { kFxModRate, -1 }, -1 },
    { kEffectFlanger, "ModFX F-back", { kFxModFback, -1 }, -1 },
    { kEffectDistortion, "Distortion", { kFxDisMech, -1 }, -1 },
    { kEffectDistortion, "Tube", { kFxDisTube, -1 }, -1 },
    { kEffectDistortion, "Crush", { kFxDisCrush, -1 }, -1 },
    { kEffectDistortion, "Exciter", { kFxDisXcita, -1 }, -1 },
    { kEffectBandPass, "Low Cut", { kFxBpfLoCut, -1 }, -1 },
    { kEffectBandPass, "High Cut", { kFxBpfHiCut, -1 }, -1 },
    { kEffectCompressor, "Compressor", { kFxComAmnt, -1 }, -1 },
    { kEffectBassEnhancer, "Bass Enhance", { kFxBEnhAmnt, -1 }, -1 },
    { kEffectAmbience, "Reverb Time", { kFxAcoTime, -1 }, -1 },
    { kEffectAmbience, "Reverb P-Dly", { kFxAcoPreDe, -1 }, -1 },
};
}

// Returns true once something is assigned to iControl, false if no candidate is left. The lock
// covers search and assignment, so no slot changes its effect in between.
bool QuasarPreset::autoAssignPerformEffectsParam(int iControl)
{
    const std::lock_guard lock(m_Mutex);
    const auto forEachEffect = [&](auto&& f) {
        for (int r = 0; r < kQuasarRacks; ++r)
            for (int s = 0; s < kQuasarRackSlots; ++s)
                if (f(r, s))
                    return true;
        return false;
    };
    // The table is the outer loop, so its order outweighs the place in the racks: with a reverb in
    // the first slot and a delay in the last, the delay's mix is taken.
    for (TMix const& mix : kMixes)
        if (forEachEffect([&](int r, int s) {
                ControlSignalCSD& signal = effectParams[r][s][mix.m_iPlace];
                return SltOn[r][s] && SltType[r][s] == mix.m_eType && !isPerformKnobLabel(mix.m_pLabel) &&
                       !isAssignedToPerformKnob(&signal) &&
                       assignPerformKnob(iControl, mix.m_pLabel, signal, mix.m_fDepth);
            }))
            return true;

    return forEachEffect([&](int r, int s) {
        for (TCharacter const& character : kCharacters) {
            if (character.m_eType != SltType[r][s] ||
                (character.m_iSwitch >= 0 && effectSettings[r][s][character.m_iSwitch] == 0.0f))
                continue;
            std::vector<ControlSignal*> vTargets;
            bool bFree = true;
            for (int iPlace : character.m_aPlaces)
                if (iPlace >= 0) {
                    ControlSignalCSD& signal = effectParams[r][s][iPlace];
                    // Both places have to be free: if one of the delay's two rates already has a
                    // knob, the whole row is skipped.
                    bFree &= !isAssignedToPerformKnob(&signal);
                    vTargets.push_back(&signal);
                }
            // A distortion stage at zero is passed over: with kFxDisMech at 0 and kFxDisTube at
            // 0.3, the knob gets "Tube". vTargets[0] exists because only the second place of a row
            // is ever -1.
            const bool bHeard = character.m_eType != kEffectDistortion || vTargets[0]->m_fValue > 0.0f;
            // The result is returned even when false, which ends this slot's rows and moves on to
            // the next slot.
            if (bFree && bHeard)
                return assignPerformKnob(iControl, character.m_pLabel, vTargets, 1.0f);
        }
        return false;
    });
}

} // namespace QuasarSharedLib2
