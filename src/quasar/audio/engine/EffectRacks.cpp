#include "quasar/audio/engine/EffectRacks.h"

namespace QuasarAudioLib2 {

void EffectRacks::Prepare(EffectType eType, std::unique_ptr<KAEffect> pEffect)
{
    Slot slot{ eType, std::move(pEffect) }; // goes with the one before, after the lock
    const std::lock_guard<std::mutex> lock(m_AsideMutex);
    std::swap(m_Prepared, slot);
}

std::unique_ptr<KAEffect> EffectRacks::TakePrepared(EffectType eType)
{
    const std::lock_guard<std::mutex> lock(m_AsideMutex);
    return m_Prepared.m_eType == eType ? std::move(m_Prepared.m_pEffect) : nullptr;
}

void EffectRacks::Insert(int iRack, int iSlot, EffectType eType, std::unique_ptr<KAEffect> pEffect)
{
    Slot slot{ pEffect ? eType : kEffectNone, std::move(pEffect) };
    if (slot.m_pEffect)
        slot.m_pEffect->setEffectIndex(iRack * kQuasarRackSlots + iSlot);
    std::swap(m_aSlots[iRack][iSlot], slot);
    PairBandRejects(iRack);
    if (slot.m_pEffect) {
        const std::lock_guard<std::mutex> lock(m_AsideMutex);
        m_vRemoved.push_back(std::move(slot.m_pEffect));
    }
}

void EffectRacks::Swap(int iRack, int iSlotA, int iSlotB)
{
    std::swap(m_aSlots[iRack][iSlotA], m_aSlots[iRack][iSlotB]);
    for (int iSlot : { iSlotA, iSlotB })
        if (KAEffect* const pEffect = Get(iRack, iSlot))
            pEffect->setEffectIndex(iRack * kQuasarRackSlots + iSlot);
    PairBandRejects(iRack);
}

void EffectRacks::FreeRemoved()
{
    std::vector<std::unique_ptr<KAEffect>> vRemoved;
    const std::lock_guard<std::mutex> lock(m_AsideMutex);
    vRemoved.swap(m_vRemoved);
}

// The first band reject of a rack works with its first band-pass filter, the second with the second
void EffectRacks::PairBandRejects(int iRack)
{
    KAEffect* apFilters[kQuasarRackSlots + 1] = {};
    int iFilters = 0, iRejects = 0;
    for (const Slot& slot : m_aSlots[iRack])
        if (slot.m_eType == kEffectBandPass)
            apFilters[iFilters++] = slot.m_pEffect.get();
    for (const Slot& slot : m_aSlots[iRack])
        if (slot.m_eType == kEffectBandReject)
            slot.m_pEffect->setBPFilter(apFilters[iRejects++]);
}
}
