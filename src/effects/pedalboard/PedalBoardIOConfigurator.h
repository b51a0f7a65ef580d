#pragma once
#include "effects/pedalboard/StompBoxBaseShell.h"
#include <vector>

inline namespace vxdsp {

// How a slot runs on a board with mono input and stereo output
enum EPBSlotIOConfig : int32_t { kSlotNotSet = -1, kMonoMono, kMonoStereo, kStereoStereo };

// Finds out where such a board turns stereo: on each bus the sound is mono up to the first pedal that is set from mono
// to stereo
class CPedalBoardIOConfigurator
{
public:
    void SetProcessSlotSBType(long lSlot, ESBBaseStompBoxType eType); // -2: empty
    void SetProcessSlotBus(long lSlot, long lBus) { At(lSlot).m_lBus = lBus; }
    void SetProcessSlotIoConfig(long lSlot, EPBSlotIOConfig eConfig);
    void UpdateIoConfig();
    EPBSlotIOConfig GetIOConfiguration(long lSlot); // updates the configuration first
    bool IsLastMonoSbOnBusForSlot(long lSlot) const { return Has(lSlot) && m_vSlots[lSlot].m_bLastMono; }
    bool IsSplitter(long lSlot) const { return Has(lSlot) && m_vSlots[lSlot].m_eKind == kSplitter; }
    bool IsMixer(long lSlot) const { return Has(lSlot) && m_vSlots[lSlot].m_eKind == kMixer; }

private:
    enum EKind { kEmpty = -1, kPedal, kMixer, kSplitter };
    struct TSlot
    {
        EKind m_eKind = kEmpty;
        EPBSlotIOConfig m_eConfig = kSlotNotSet;
        long m_lBus = 0;
        bool m_bLastMono = false;
    };
    bool Has(long lSlot) const { return lSlot >= 0 && size_t(lSlot) < m_vSlots.size(); }
    TSlot& At(long lSlot);
    long FirstMonoToStereo(long lBus) const;
    void MakeStereoFrom(long lSlot);

    std::vector<TSlot> m_vSlots;
};
}
