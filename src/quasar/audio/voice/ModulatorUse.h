#pragma once
#include "quasar/audio/signals/ControlSignal.h"

inline namespace vxdsp {
class QuasarPresetInterface;
}

namespace QuasarAudioLib2 {

// Finds which modulators are used at all: most sounds have some that are routed to nothing. Counts modulators of depths
// and of other modulators, too.
class ModulatorUse
{
public:
    void clear() { *this = {}; }
    void add(QuasarPresetInterface& preset, const ControlSignal& signal) // a parameter's, not a depth
    {
        if (signal.m_uNumModulators)
            AddSlots(preset, signal);
    }
    void add(QuasarPresetInterface& preset, int iType, int i);
    bool isUsed(ModType eType, int i) const { return m_aUsed[eType] >> i & 1; }
    bool isAnyUsed(ModType eType) const { return m_aUsed[eType] != 0; }
    // Those of the first iCount modulators that are used, one bit each
    unsigned ofFirst(int iCount, ModType eType) const { return unsigned(m_aUsed[eType]) & ((1u << iCount) - 1); }

private:
    void AddSlots(QuasarPresetInterface& preset, const ControlSignal& signal);
    void Add(QuasarPresetInterface& preset, const ModSlot& slot);

    uint64_t m_aUsed[kNumModTypes] = {}; // a bit for each modulator
};
}
