/*
 * Keeps the effects of each rack and lets them come, go and change places, with fades of one
 * block. Insert leaves a mark in the slot's m_eWas, from which the next Process chooses between
 * plain processing and a fade. An effect that was replaced while it sounded runs once more beside
 * the new one, through m_pLeaving, while m_vRemoved owns it. After that block its m_bSounds turns
 * false, and FreeRemoved may delete it on another thread. Steps that no fade covers are left to
 * the seams, which FinishBlock runs after the last slot.
 */
#include "quasar/audio/engine/EffectRacks.h"
#include <algorithm>
#include <iterator>
#include <utility>

namespace QuasarAudioLib2 {

void EffectRacks::Prepare(EffectType eType, std::unique_ptr<KAEffect> pEffect)
{
    Slot forgotten; // the oldest one, which nobody took; deleted after the lock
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

void EffectRacks::Insert(int iRack, int iSlot, EffectType eType, std::unique_ptr<KAEffect> pEffect, bool bFades)
{
    Slot& slot = m_aSlots[iRack][iSlot];
    // Without the filter, a band reject no longer brings back what the filter removes, and that can't fade. So the
    // filter goes at once, and the seams cover the step
    const bool bStep = bFades && slot.m_eWas == Slot::kOn && IsBroughtBack(iRack, slot);
    if (bStep)
        BreakSeams(iRack);
    // A braced list is evaluated from left to right, so the type is chosen before pEffect is moved
    // from. Without an effect the type is kEffectNone, so PairBandRejects can use a band reject's
    // effect without a null check.
    Slot old = std::exchange(slot, { pEffect ? eType : kEffectNone, std::move(pEffect) });
    // kOff makes the next Process fade the effect in; with kNew it starts at full level.
    slot.m_eWas = bFades ? Slot::kOff : Slot::kNew;
    if (slot.m_pEffect)
        slot.m_pEffect->setEffectIndex(iRack * kQuasarRackSlots + iSlot);
    PairBandRejects(iRack);

    // An effect still waiting to fade out from an earlier change is given up: a slot has room for
    // one.
    Forget(old.m_pLeaving);
    if (!old.m_pEffect)
        return;
    auto pRemoved = std::make_unique<Removed>(std::move(old.m_pEffect), bFades && !bStep && old.m_eWas == Slot::kOn);
    if (old.m_eType == kEffectBandPass)
        for (Slot& other : m_aSlots[iRack])
            if (other.m_pLeaving) // the filter may be gone before a band reject that leaves, too
                other.m_pLeaving->m_pEffect->setBPFilter(nullptr, false);
    if (pRemoved->m_bSounds) {
        pRemoved->m_pEffect->KeepValues();
        // A plain pointer: m_vRemoved owns the effect, and m_bSounds keeps FreeRemoved from
        // deleting it before its last block.
        slot.m_pLeaving = pRemoved.get();
    }
    const std::lock_guard<std::mutex> lock(m_AsideMutex);
    m_vRemoved.push_back(std::move(pRemoved));
}

void EffectRacks::Forget(Removed*& pLeaving)
{
    // The pointer is cleared first: once m_bSounds is false, another thread may delete the object.
    if (Removed* const pOld = std::exchange(pLeaving, nullptr))
        pOld->m_bSounds = false;
}

void EffectRacks::Reset(float fSampleRate)
{
    for (int iRack = 0; iRack < kQuasarRacks; ++iRack)
        StartAnew(iRack);
    ForEach([=](KAEffect& effect) { effect.reset(fSampleRate); });
}

void EffectRacks::StartAnew(int iRack)
{
    for (CSeam& seam : m_aSeams[iRack])
        seam = {};
    for (Slot& slot : m_aSlots[iRack]) {
        Forget(slot.m_pLeaving);
        const bool bWasOff = std::exchange(slot.m_eWas, Slot::kNew) == Slot::kOff;
        if (slot.m_pEffect) {
            slot.m_pEffect->csReset();
            // After kNew, Process takes its plain path, which doesn't call forget, so it has to
            // happen here.
            if (bWasOff)
                slot.m_pEffect->forget();
            slot.m_pEffect->rest();
        }
    }
}

void EffectRacks::Swap(int iRack, int iSlotA, int iSlotB)
{
    // Whole slots change places, with m_eWas and an effect that still fades out. The indices and
    // the pairs of band rejects and filters depend on the place and are renewed below.
    std::swap(m_aSlots[iRack][iSlotA], m_aSlots[iRack][iSlotB]);
    for (int iSlot : { iSlotA, iSlotB })
        if (KAEffect* const pEffect = Get(iRack, iSlot))
            pEffect->setEffectIndex(iRack * kQuasarRackSlots + iSlot);
    PairBandRejects(iRack);
    BreakSeams(iRack);
}

void EffectRacks::BreakSeams(int iRack)
{
    for (CSeam& seam : m_aSeams[iRack])
        seam.Break();
}

void EffectRacks::FinishBlock(int iRack, float* pLeft, float* pRight)
{
    m_aSeams[iRack][0].Run(pLeft, kQuasarBlock);
    m_aSeams[iRack][1].Run(pRight, kQuasarBlock);
}

void EffectRacks::Process(int iRack, int iSlot, bool bOn, float* pLeft, float* pRight, const SProcessParams& params,
                          float fTempo, double dSongPosition)
{
    Slot& slot = m_aSlots[iRack][iSlot];
    const auto eWas = std::exchange(slot.m_eWas, bOn ? Slot::kOn : Slot::kOff);
    // m_pLeaving is null on this path: Insert sets it only together with kOff, and StartAnew drops
    // it when it sets kNew.
    if (slot.m_pEffect && bOn && eWas != Slot::kOff)
        return slot.m_pEffect->process(pLeft, pRight, kQuasarBlock, params, fTempo, dSongPosition);
    if (slot.m_pEffect && bOn)
        slot.m_pEffect->forget();

    // Adds the difference that the effect makes. For an effect that comes, the input fades in, too: else its echoes
    // would click
    float* const apBuffers[2] = { pLeft, pRight };
    // Both fades need the untouched input, but the buffers already hold the first one's difference
    // when the second runs.
    float aaDry[2][kQuasarBlock];
    for (int c = 0; c < 2; ++c)
        std::copy_n(apBuffers[c], kQuasarBlock, aaDry[c]);
    const auto fade = [&](KAEffect& effect, bool bComes) {
        alignas(32) float aaWet[2][kQuasarBlock], aaIn[2][kQuasarBlock], aFade[kQuasarBlock];
        for (int i = 0; i < kQuasarBlock; ++i) {
            // A smooth curve: f = 0.25 gives 0.15625, and 0.5 gives 0.5. The last frame reaches
            // exactly 1, so the next block can go on without a fade.
            const float f = float(i + 1) / float(kQuasarBlock), fDone = f * f * (3.0f - 2.0f * f);
            aFade[i] = bComes ? fDone : 1.0f - fDone;
            for (int c = 0; c < 2; ++c)
                aaWet[c][i] = aaIn[c][i] = bComes ? fDone * aaDry[c][i] : aaDry[c][i];
        }
        effect.process(aaWet[0], aaWet[1], kQuasarBlock, params, fTempo, dSongPosition);
        effect.fadeRejected(aFade);
        for (int c = 0; c < 2; ++c)
            for (int i = 0; i < kQuasarBlock; ++i)
                apBuffers[c][i] += aFade[i] * (aaWet[c][i] - aaIn[c][i]);
    };
    if (slot.m_pEffect && (bOn || eWas == Slot::kOn))
        fade(*slot.m_pEffect, bOn);
    if (slot.m_pLeaving) {
        fade(*slot.m_pLeaving->m_pEffect, false);
        Forget(slot.m_pLeaving);
    }
}

void EffectRacks::FreeRemoved()
{
    std::vector<std::unique_ptr<Removed>> vFree; // deleted after the lock
    const std::lock_guard<std::mutex> lock(m_AsideMutex);
    const auto firstFree = std::partition(m_vRemoved.begin(), m_vRemoved.end(),
                                          [](const auto& pRemoved) { return bool(pRemoved->m_bSounds); });
    std::move(firstFree, m_vRemoved.end(), std::back_inserter(vFree));
    m_vRemoved.erase(firstFree, m_vRemoved.end());
}

// The first band reject of a rack works with its first band-pass filter, the second with the second
template <class F> void EffectRacks::ForBandRejects(int iRack, F&& f)
{
    // Entries beyond the filters stay null: with one filter and two band rejects, the second
    // reject gets null.
    const Slot* apFilters[kQuasarRackSlots + 1] = {};
    int iFilters = 0, iRejects = 0;
    for (const Slot& slot : m_aSlots[iRack])
        if (slot.m_eType == kEffectBandPass)
            apFilters[iFilters++] = &slot;
    for (const Slot& slot : m_aSlots[iRack])
        if (slot.m_eType == kEffectBandReject)
            f(slot, apFilters[iRejects++]);
}

void EffectRacks::PairBandRejects(int iRack)
{
    ForBandRejects(iRack, [](const Slot& reject, const Slot* pFilter) {
        // Both pointers lead into the rack's slots, so the comparison tells whether the filter
        // stands after its band reject.
        reject.m_pEffect->setBPFilter(pFilter ? pFilter->m_pEffect.get() : nullptr, pFilter > &reject);
    });
}

// Whether a band reject adds what this filter removes
bool EffectRacks::IsBroughtBack(int iRack, const Slot& filter)
{
    bool bBack = false;
    ForBandRejects(iRack, [&](const Slot& reject, const Slot* pFilter) {
        // Compares addresses, so the filter has to be the rack's own slot, not a copy.
        bBack |= pFilter == &filter && reject.m_eWas == Slot::kOn && reject.m_pEffect->bringsBack();
    });
    return bBack;
}
}
