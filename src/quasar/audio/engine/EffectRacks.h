#pragma once
#include "dsp/glide/Seam.h"
#include "quasar/Types.h"
#include "quasar/audio/effects/KAEffect.h"
#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

namespace QuasarAudioLib2 {

// The effects of the five racks, by rack and slot. They change with the preset's mutex held, never while a block is
// processed.
class EffectRacks
{
public:
    // Effects are created without the mutex, because reverbs take milliseconds, and are kept here until they are
    // inserted
    void Prepare(EffectType eType, std::unique_ptr<KAEffect> pEffect);
    std::unique_ptr<KAEffect> TakePrepared(EffectType eType); // null: there is none

    // pEffect: ready to play; null: the slot becomes empty. bFades: the new effect fades in, and the old one fades out,
    // so this comes before the slot's parameters change
    void Insert(int iRack, int iSlot, EffectType eType, std::unique_ptr<KAEffect> pEffect, bool bFades);
    void Swap(int iRack, int iSlotA, int iSlotB); // the effects keep their sound and read their new slots' parameters
    void FreeRemoved();                           // any thread but the audio thread, without the mutex

    EffectType GetType(int iRack, int iSlot) const { return m_aSlots[iRack][iSlot].m_eType; }
    KAEffect* Get(int iRack, int iSlot) const { return m_aSlots[iRack][iSlot].m_pEffect.get(); } // null: none
    bool IsUsed(int iRack, int iSlot) const
    {
        return m_aSlots[iRack][iSlot].m_pEffect || m_aSlots[iRack][iSlot].m_pLeaving;
    }
    void Reset(float fSampleRate);
    void StartAnew(int iRack); // after silence, so nothing fades
    // One block of a slot. The effect fades in and out when it is switched, and brings back no old echoes
    void Process(int iRack, int iSlot, bool bOn, float* pLeft, float* pRight, const SProcessParams& params,
                 float fTempo, double dSongPosition);
    // Call it after the last slot, so that a new order of effects doesn't click
    void FinishBlock(int iRack, float* pLeft, float* pRight);
    template <class F> void ForEach(F&& f)
    {
        for (auto& rack : m_aSlots)
            for (Slot& slot : rack)
                if (slot.m_pEffect)
                    f(*slot.m_pEffect);
    }

private:
    struct Removed
    {
        std::unique_ptr<KAEffect> m_pEffect;
        std::atomic<bool> m_bSounds; // still heard in the next block
    };
    struct Slot
    {
        EffectType m_eType = kEffectNone;
        std::unique_ptr<KAEffect> m_pEffect;
        enum : char { kNew, kOff, kOn } m_eWas = kNew; // in the last block
        Removed* m_pLeaving = nullptr;                 // the slot's old effect, which fades out in the next block
    };

    static void Forget(Removed*& pLeaving);
    template <class F> void ForBandRejects(int iRack, F&& f); // f(reject, its filter or null)
    void PairBandRejects(int iRack);
    bool IsBroughtBack(int iRack, const Slot& filter);
    void BreakSeams(int iRack);

    Slot m_aSlots[kQuasarRacks][kQuasarRackSlots];
    CSeam m_aSeams[kQuasarRacks][2]; // left and right
    std::mutex m_AsideMutex;         // guards the following
    std::vector<Slot> m_vPrepared;
    std::vector<std::unique_ptr<Removed>> m_vRemoved; // deleting a reverb takes too long under the preset's mutex
};
}
