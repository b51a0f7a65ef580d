#pragma once
#include "quasar/preset/text/ModulatorSections.h"

namespace QuasarSharedLib2 {

// Modulators that are saved with effects in a text of their own. The text counts them from 0 on, so modulation slots
// have other numbers there than in the preset.
class CarriedModulators
{
public:
    // Saving
    // The LFOs, envelopes, sequencers and maps that the effects use, and those that these use; -1: all racks
    void collect(QuasarPreset& preset, int iRack);
    template <class Signal> Signal renumbered(Signal signal) const // with the numbers of the text
    {
        renumber(signal);
        return signal;
    }
    void save(QuasarSaveManager& saver) const;

    // Loading. Old texts with effects have such modulators, too
    // False: the section can't be read to its end. Without the section there are none.
    bool read(QuasarLoadManager& loader, bool bSyncedTimes);
    bool empty() const { return !m_bSection; }
    // Adds the modulators behind the preset's own, as many as there is room for; with the preset's mutex held. After
    // that, shift() gives slots their new numbers.
    void append(QuasarPreset& preset, float* pLfoPeaks);
    void shift(ControlSignal& signal) const;

private:
    enum { kMaps, kKinds = kModSequencer + 1 }; // kinds: modulation maps, and modulators by their ModType

    void renumber(ControlSignal& signal) const;

    std::vector<int> m_avNumbers[kKinds]; // numbers in the preset, by the numbers in the text

    bool m_bSection = false;
    std::vector<LoadedLfo> m_vLfos;
    std::vector<AhdsrSettings> m_vAhdsrs;
    std::vector<MsegSettings> m_vMsegs;
    std::vector<SequencerSettings> m_vSeqs;
    std::vector<ModMap> m_vMaps;
    int m_aOffsets[kKinds] = {};
};
}
