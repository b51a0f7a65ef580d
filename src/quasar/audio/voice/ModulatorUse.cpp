/*
 * Finds out which modulators a signal depends on, directly or by way of others. AddSlots reads the
 * signal's slots, and those in use go to add, which marks the modulator in m_aUsed, a word of bits
 * for each type, and then follows the modulator's own parameters.
 */
#include "quasar/audio/voice/ModulatorUse.h"
#include "quasar/PresetInterface.h"

namespace QuasarAudioLib2 {

void ModulatorUse::AddSlots(QuasarPresetInterface& preset, const ControlSignal& signal)
{
    const auto& slots = *static_cast<const ControlSignalCSD&>(signal).modData(); // all parameters are of this class
    for (int n = 0; n < signal.m_uNumModulators; ++n) {
        Add(preset, slots.m_aSlots[n]);
        const ControlSignalCSD1& depth = slots.m_aDepths[n];
        // A depth can be modulated too, and the depth of that modulation once more, so slots are
        // read at three levels.
        for (int k = 0; k < depth.m_uNumModulators; ++k) {
            Add(preset, depth.modData()->m_aSlots[k]);
            Add(preset, depth.modData()->m_aDepths[k].m_Slot);
        }
    }
}

void ModulatorUse::Add(QuasarPresetInterface& preset, const ModSlot& slot)
{
    if (slot.IsUsed())
        add(preset, slot.m_uSelector, slot.m_uID);
}

void ModulatorUse::add(QuasarPresetInterface& preset, int iType, int i)
{
    // One bit for each modulator of a type, so the index has to lie between 0 and 63.
    const uint64_t uBit = uint64_t(1) << i;
    if (m_aUsed[iType] & uBit)
        return;
    // Marked before its parameters are followed: two LFOs that modulate each other's rate would
    // otherwise recurse without end.
    m_aUsed[iType] |= uBit;
    const auto Add = [&](auto... signals) { (add(preset, *signals), ...); };
    switch (iType) {
    case kModLfo: Add(preset.getLfoRate(i), preset.getLfoAttack(i)); break;
    case kModAhdsr:
        Add(preset.getAhdsrAttack(i), preset.getAhdsrHold(i), preset.getAhdsrDecay(i), preset.getAhdsrSustain(i),
            preset.getAhdsrRelease(i));
        break;
    case kModSequencer:
        Add(preset.getSeqSwing(i), preset.getSeqAttack(i), preset.getSeqHold(i), preset.getSeqRelease(i));
        break;
    case kModEnvFollower:
        Add(preset.getEnvFollowerGain(i), preset.getEnvFollowerAttack(i), preset.getEnvFollowerRelease(i));
        if (preset.getEnvFollowerType(i) != kModEnvFollower) // otherwise it follows sound
            add(preset, preset.getEnvFollowerType(i), preset.getEnvFollowerSource(i));
        break;
    default: break;
    }
}
}
