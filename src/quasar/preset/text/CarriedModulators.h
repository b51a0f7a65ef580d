#pragma once
#include "quasar/preset/text/ModulatorSections.h"

namespace QuasarSharedLib2 {

// Modulators that effects bring along when they have a text of their own. It counts them from its first one on, so
// modulation slots have other numbers there than in the preset.
class CarriedModulators
{
public:
    // Saving
    void collect(QuasarPreset& preset, int iRack); // all that the effects use, and what modulates those; -1: all racks
    template <class Signal> Signal renumbered(Signal signal) const // as the text has it
    {
        renumber(signal);
        return signal;
    }
    void save(QuasarSaveManager& saver) const;

    // Loading. Old texts with effects have them, too
    bool read(QuasarLoadManager& loader, bool bSyncedTimes); // false: the text breaks off. Without a section: none
    bool empty() const { return !m_bSection; }
    // With the preset's mutex held: as many as there is room for, behind those that are there. Then slots can follow
    void append(QuasarPreset& preset, float* pLfoPeaks);
    void shift(ControlSignal& signal) const;

private:
    enum { kMaps, kKinds = kModSequencer + 1 }; // the others by their ModType

    void renumber(ControlSignal& signal) const;

    std::vector<int> m_avNumbers[kKinds]; // in the preset, by those of the text

    bool m_bSection = false;
    std::vector<LoadedLfo> m_vLfos;
    std::vector<AhdsrSettings> m_vAhdsrs;
    std::vector<MsegSettings> m_vMsegs;
    std::vector<SequencerSettings> m_vSeqs;
    std::vector<ModMap> m_vMaps;
    int m_aOffsets[kKinds] = {};
};
}
