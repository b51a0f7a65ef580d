#include "quasar/audio/engine/EffectRacks.h"
#include <algorithm>
#include <utility>

namespace QuasarAudioLib2 {

void EffectRacks::Prepare(EffectType eType, std::unique_ptr<KAEffect> pEffect)
{
    Slot forgotten; // nobody took it; deleted after the lock
    const std::lock_guard<std::mutex> lock(m_AsideMutex);
    if (m_vPrepared.size() >= kQuasarRacks * kQuasarRackSlots) {
        forgotten = std::move(m_vPrepared.front());
        m_vPrepared.erase(m_vPrepared.begin());
    }
    m_vPrepared.push_back({ eType, std::move(pEffect) });
}

std::unique_ptr<KAEffect> EffectRacks::TakePrepared(EffectType eType)
{
    const std::lock_guard<std::mutex> lock(m_AsideMutex);
    const auto p =
        std::find_if(m_vPrepared.begin(), m_vPrepared.end(), [=](const Slot& s) { return s.m_eType == eType; });
    if (p == m_vPrepared.end())
        return nullptr;
    auto pEffect = std::move(p->m_pEffect);
    m_vPrepared.erase(p);
    return pEffect;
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

void EffectRacks::Process(int iRack, int iSlot, bool bOn, float* pLeft, float* pRight, const SProcessParams& params,
                          float fTempo, double dSongPosition)
{
    Slot& slot = m_aSlots[iRack][iSlot];
    if (!slot.m_pEffect)
        return;
    const auto eWas = std::exchange(slot.m_eWas, bOn ? Slot::kOn : Slot::kOff);
    if (!bOn && eWas != Slot::kOn)
        return;
    if (bOn && eWas != Slot::kOff)
        return slot.m_pEffect->process(pLeft, pRight, kQuasarBlock, params, fTempo, dSongPosition);

    float* const apBuffers[2] = { pLeft, pRight };
    float aaDry[2][kQuasarBlock];
    for (int c = 0; c < 2; ++c)
        std::copy_n(apBuffers[c], kQuasarBlock, aaDry[c]);
    slot.m_pEffect->process(pLeft, pRight, kQuasarBlock, params, fTempo, dSongPosition);
    for (int c = 0; c < 2; ++c)
        for (int i = 0; i < kQuasarBlock; ++i) {
            const float f = float(i + 1) / float(kQuasarBlock), fDone = f * f * (3.0f - 2.0f * f),
                        fDry = bOn ? 1.0f - fDone : fDone;
            apBuffers[c][i] += fDry * (aaDry[c][i] - apBuffers[c][i]);
        }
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
