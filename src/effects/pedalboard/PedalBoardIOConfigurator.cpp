/*
 * Works out which slots of a chain run in mono, turn stereo or are stereo throughout. The setters
 * fill a slot table that grows on demand. UpdateIoConfig then drops earlier results, keeps the
 * first kMonoStereo slot of each bus as its turning point and lets MakeStereoFrom carry stereo on
 * from there. The last-mono flags are as old as the last such update.
 */
#include "effects/pedalboard/PedalBoardIOConfigurator.h"

inline namespace vxdsp {

CPedalBoardIOConfigurator::TSlot& CPedalBoardIOConfigurator::At(long lSlot)
{
    if (size_t(lSlot) >= m_vSlots.size())
        m_vSlots.resize(size_t(lSlot) + 1);
    return m_vSlots[lSlot];
}

void CPedalBoardIOConfigurator::SetProcessSlotSBType(long lSlot, ESBBaseStompBoxType eType)
{
    TSlot& slot = At(lSlot);
    // This also puts the bus back to 0, so the bus has to be set after the type.
    if (eType == -2)
        slot = TSlot();
    else
        slot.m_eKind = eType == eSBBaseTypeSplitter ? kSplitter : eType == eSBBaseTypeMixer ? kMixer : kPedal;
}

void CPedalBoardIOConfigurator::SetProcessSlotIoConfig(long lSlot, EPBSlotIOConfig eConfig)
{
    // Empty slots ignore the setting, so the type must be set first.
    if (TSlot& slot = At(lSlot); slot.m_eKind != kEmpty)
        slot.m_eConfig = slot.m_eKind == kSplitter ? kMonoMono : eConfig;
}

EPBSlotIOConfig CPedalBoardIOConfigurator::GetIOConfiguration(long lSlot)
{
    if (!Has(lSlot))
        return kSlotNotSet;
    UpdateIoConfig();
    return m_vSlots[lSlot].m_eConfig;
}

long CPedalBoardIOConfigurator::FirstMonoToStereo(long lBus) const
{
    for (size_t i = 0; i < m_vSlots.size(); ++i)
        if (m_vSlots[i].m_eConfig == kMonoStereo && m_vSlots[i].m_lBus == lBus)
            return long(i);
    return -1;
}

void CPedalBoardIOConfigurator::UpdateIoConfig()
{
    // Both turning points are looked up before the loop below overwrites them.
    const long alFirst[2] = { FirstMonoToStereo(0), FirstMonoToStereo(1) };
    for (TSlot& slot : m_vSlots)
        if (slot.m_eKind != kEmpty) {
            slot.m_eConfig = kMonoMono;
            slot.m_bLastMono = false;
        }
    for (long lFirst : alFirst)
        MakeStereoFrom(lFirst);
    for (long lBus : { 0, 1 })
        for (size_t i = m_vSlots.size(); i-- > 0;)
            if (TSlot& slot = m_vSlots[i];
                slot.m_eConfig == kMonoMono && (slot.m_lBus == lBus || slot.m_eKind == kSplitter)) {
                slot.m_bLastMono = true;
                break;
            }
}

// Makes everything stereo that follows this slot: along its bus, behind a mixer on the mixer's bus, and behind a
// splitter everywhere
void CPedalBoardIOConfigurator::MakeStereoFrom(long lSlot)
{
    if (!Has(lSlot))
        return;
    size_t i = size_t(lSlot);
    // Stereo from the other bus may have reached this slot already; then it stays stereo.
    if (m_vSlots[i].m_eConfig != kStereoStereo)
        m_vSlots[i].m_eConfig = kMonoStereo;
    while (i + 1 < m_vSlots.size()) {
        if (m_vSlots[i].m_eKind == kSplitter) {
            for (; i < m_vSlots.size(); ++i)
                m_vSlots[i].m_eConfig = kStereoStereo;
            return;
        }
        size_t j = i + 1;
        // Slots of the other bus are passed over, but a mixer on either bus ends the search, and
        // the walk goes on along the mixer's bus.
        while (j < m_vSlots.size() && m_vSlots[j].m_lBus != m_vSlots[i].m_lBus && m_vSlots[j].m_eKind != kMixer)
            ++j;
        if (j == m_vSlots.size())
            return;
        m_vSlots[j].m_eConfig = kStereoStereo;
        i = j;
    }
}
}
