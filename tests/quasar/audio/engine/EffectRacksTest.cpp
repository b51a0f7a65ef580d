/*
 * Checks how racks of effects insert, swap, fade, pair and free what is in their slots. Rig fills
 * them with Effect, which ignores its input and writes a constant, so a sample's value tells which
 * effect made it and how far a fade has come. OneEffect and the last test use real effects, with a
 * tone, where their memory or filtering matters. Effects that were removed live on until
 * FreeRemoved, which the count m_iAlive makes visible.
 */
#include "quasar/audio/engine/EffectRacks.h"
#include "quasar/StandInPreset.h"
#include "quasar/audio/effects/NewEffect.h"
#include "quasar/audio/signals/ControlSignalRenderer.h"
#include <algorithm>
#include <doctest/doctest.h>
#include <string>

using namespace QuasarAudioLib2;

namespace {
// Counts itself in the rig's m_iAlive by reference, so the counter has to outlive the effect.
struct Effect : KAEffect
{
    explicit Effect(int& iAlive) : m_iAlive(iAlive) { ++m_iAlive; }
    ~Effect() override { --m_iAlive; }
    void reset(float) override {}
    void process(float* pLeft, float* pRight, int iFrames, const SProcessParams&, float, double) override
    {
        std::fill_n(pLeft, iFrames, m_fValue);
        std::fill_n(pRight, iFrames, m_fValue);
    }
    void setBPFilter(KAEffect* pFilter, bool) override { m_pFilter = pFilter; }

    int& m_iAlive;
    float m_fValue = 1.0f;
    KAEffect* m_pFilter = nullptr;
};

struct Rig
{
    void Insert(int iSlot, EffectType eType, bool bFades = false)
    {
        m_Racks.Insert(2, iSlot, eType, eType == kEffectNone ? nullptr : std::make_unique<Effect>(m_iAlive), bFades);
    }
    // Feeds silence into slot 0 and looks at both ends of the block. A fade from 1 to 0 is thus
    // fFirst 1 and fLast 0, and equal values mean that none took place.
    void CheckBlock(bool bOn, float fFirst, float fLast)
    {
        const float* apValues[kNumModTypes] = {};
        const bool aBipolar[kQuasarModulators] = {};
        const ModSources mods(m_Preset, 48000.0f, apValues, aBipolar);
        float aScratch[2][64], aLeft[64] = {}, aRight[64] = {};
        m_Racks.Process(2, 0, bOn, aLeft, aRight, { mods, aScratch[0], aScratch[1] }, 120.0f, 0.0);
        CHECK(std::abs(aLeft[0] - fFirst) < 0.01f);
        CHECK(std::abs(aRight[63] - fLast) < 0.01f);
    }
    // For each band reject its slot and that of its filter
    std::string Pairs() const
    {
        std::string s;
        for (int iReject = 0; iReject < kQuasarRackSlots; ++iReject) {
            if (m_Racks.GetType(2, iReject) != kEffectBandReject)
                continue;
            const KAEffect* const pFilter = static_cast<Effect*>(m_Racks.Get(2, iReject))->m_pFilter;
            s += std::to_string(iReject) + ":";
            for (int i = 0; i < kQuasarRackSlots; ++i)
                if (pFilter && m_Racks.Get(2, i) == pFilter)
                    s += std::to_string(i);
            s += " ";
        }
        return s;
    }

    StandInPreset m_Preset;
    // Declared before m_Racks and so destroyed after it: the effects still count down here when
    // the racks delete them.
    int m_iAlive = 0;
    EffectRacks m_Racks;
};

// A real one, with all its knobs in the middle
struct OneEffect : Rig
{
    explicit OneEffect(EffectType eType)
    {
        auto pEffect = NewEffect(eType, 48000.0f);
        pEffect->setPresetInterface(&m_Preset);
        pEffect->reset(48000.0f);
        m_Racks.Insert(0, 0, eType, std::move(pEffect), false);
        for (int i = 0; i < kQuasarSlotParams; ++i)
            m_Preset.Set(QuasarEffectParam(0, 0, i), 0.5f);
    }
    // The sine starts at phase 0 in each call, and only the left channel is measured. With fLevel
    // 0 the input is silent, and the peak is what the effect still remembers.
    float Play(int iBlocks, bool bOn, float fLevel) // a tone; the peak of what comes out
    {
        const float* apValues[kNumModTypes] = {};
        const bool aBipolar[kQuasarModulators] = {};
        const ModSources mods(m_Preset, 48000.0f, apValues, aBipolar);
        float fPeak = 0.0f;
        for (int b = 0; b < iBlocks; ++b) {
            alignas(32) float aScratch[2][64], aLeft[64], aRight[64];
            for (int i = 0; i < 64; ++i)
                aLeft[i] = aRight[i] = fLevel * std::sin(0.015f * float(64 * b + i));
            m_Racks.Process(0, 0, bOn, aLeft, aRight, { mods, aScratch[0], aScratch[1] }, 120.0f, 0.0);
            for (float f : aLeft)
                fPeak = std::max(fPeak, std::abs(f));
        }
        return fPeak;
    }
};
}

TEST_CASE("Quasar racks: band rejects find their filters, whatever moves")
{
    Rig rig;
    // A swap partner of -1 means an insertion. Pairs go by slot order, the first reject with the
    // first filter: with rejects in 0 and 5 and filters in 9 and 12 the result is "0:9 5:12 ".
    const struct { char m_aWhat[50]; int m_iSlot; EffectType m_eType; int m_iSwapWith; char m_aPairs[20]; } aSteps[] = {
        { "alone", 5, kEffectBandReject, -1, "5: " },
        { "a filter behind it", 9, kEffectBandPass, -1, "5:9 " },
        { "another reject in front takes it", 0, kEffectBandReject, -1, "0:9 5: " },
        { "another filter", 2, kEffectBandPass, -1, "0:2 5:9 " },
        { "filters change places: pairs go by their order", 2, kEffectBandPass, 9, "0:2 5:9 " },
        { "a filter moves behind the other", 2, kEffectBandPass, 12, "0:9 5:12 " },
        { "one makes room for something else", 9, kEffectPhaser, -1, "0:12 5: " },
        { "no filter is left", 12, kEffectNone, -1, "0: 5: " },
    };
    for (const auto& step : aSteps) {
        CAPTURE(step.m_aWhat);
        if (step.m_iSwapWith == -1)
            rig.Insert(step.m_iSlot, step.m_eType);
        else
            rig.m_Racks.Swap(2, step.m_iSlot, step.m_iSwapWith);
        CHECK(rig.Pairs() == step.m_aPairs);
    }
    // Five effects were made. The filter replaced by the phaser and the one taken out at the end
    // are only set aside, since Insert doesn't delete them; after FreeRemoved two rejects and the
    // phaser remain.
    CHECK(rig.m_iAlive == 5);
    rig.m_Racks.FreeRemoved();
    CHECK(rig.m_iAlive == 3);
}

TEST_CASE("Quasar racks: what was made aside is inserted once, and only as what it is")
{
    Rig rig;
    auto pEffect = std::make_unique<Effect>(rig.m_iAlive);
    const KAEffect* const pMade = pEffect.get();
    rig.m_Racks.Prepare(kEffectAmbience, std::move(pEffect));
    // A request for another type gets nothing and leaves the prepared effect where it is.
    CHECK(rig.m_Racks.TakePrepared(kEffectDelay) == nullptr);
    // The pointer that is returned dies at the end of this line and the effect with it, so the
    // count below starts from 0.
    CHECK(rig.m_Racks.TakePrepared(kEffectAmbience).get() == pMade);
    CHECK(rig.m_Racks.TakePrepared(kEffectAmbience) == nullptr);
    for (int i = 0; i < 100; ++i) // more than there are slots: nobody wants the first ones
        rig.m_Racks.Prepare(kEffectAmbience, std::make_unique<Effect>(rig.m_iAlive));
    // The store is bounded by the number of slots in all racks; what goes beyond that has to be
    // deleted at once.
    CHECK(rig.m_iAlive == kQuasarRacks * kQuasarRackSlots);
}

TEST_CASE("Quasar racks: an effect that is switched fades")
{
    Rig rig;
    rig.Insert(0, kEffectPhaser);
    rig.CheckBlock(true, 1.0f, 1.0f);
    // The block in which the switch changes is the fade: full at its first sample, silent at its
    // last. The next one is silent throughout.
    rig.CheckBlock(false, 1.0f, 0.0f);
    rig.CheckBlock(false, 0.0f, 0.0f);
    rig.CheckBlock(true, 0.0f, 1.0f);

    rig.CheckBlock(false, 1.0f, 0.0f);
    // After StartAnew there is no old state to fade from, so the effect is at full level from the
    // first sample.
    rig.m_Racks.StartAnew(2); // after silence
    rig.CheckBlock(true, 1.0f, 1.0f);
}

TEST_CASE("Quasar racks: an effect that is switched on again has forgotten what it heard")
{
    for (const EffectType eType : { kEffectDelay, kEffectReverb, kEffectAmbience, kEffectBassEnhancer })
        for (const bool bRests : { false, true }) {
            CAPTURE(int(eType));
            CAPTURE(bRests);
            OneEffect effect(eType);
            effect.Play(500, true, 0.5f);
            // Shows that the effect has a tail at all; without that the silence expected below
            // would prove nothing.
            CHECK(effect.Play(1000, true, 0.0f) > 0.01f);
            effect.Play(500, true, 0.5f);
            // Ten blocks of silence while it is off, far fewer than the 1000 in which the tail
            // above was heard. It has to be cleared, not just to die away.
            effect.Play(10, false, 0.0f);
            if (bRests)
                effect.m_Racks.StartAnew(0);
            CHECK(effect.Play(1000, true, 0.0f) < 1e-5f);
        }
}

TEST_CASE("Quasar racks: what follows the level doesn't burst out when it is switched on again under a held note")
{
    for (const EffectType eType : { kEffectCompressor, kEffectPowerCompressor, kEffectBassEnhancer }) {
        CAPTURE(int(eType));
        OneEffect effect(eType);
        // Long enough for the gain to settle, so that fSteady is the level after compression.
        effect.Play(3000, true, 0.9f);
        const float fSteady = effect.Play(500, true, 0.9f);
        effect.Play(10, false, 0.9f);
        // A level follower that starts again from nothing would let the tone through with too much
        // gain at first. A tenth above the steady peak is allowed.
        CHECK(effect.Play(500, true, 0.9f) < 1.1f * fSteady);
    }
}

TEST_CASE("Quasar racks: another effect under a held note takes over without a step")
{
    Rig rig;
    rig.Insert(0, kEffectPhaser);
    rig.CheckBlock(true, 1.0f, 1.0f);
    rig.Insert(0, kEffectDelay, true);
    // The new effect writes 3 and the old one 1, so the next block shows the crossfade between
    // them.
    static_cast<Effect*>(rig.m_Racks.Get(2, 0))->m_fValue = 3.0f;
    rig.m_Racks.FreeRemoved(); // not yet: the old one still fades out
    CHECK(rig.m_iAlive == 2);
    rig.CheckBlock(true, 1.0f, 3.0f);
    rig.CheckBlock(true, 3.0f, 3.0f);
    rig.Insert(0, kEffectNone, true);
    // The slot is empty by type but has to be processed until the old effect has faded. Going by
    // the type alone would cut it off.
    CHECK(rig.m_Racks.IsUsed(2, 0));
    rig.CheckBlock(false, 3.0f, 0.0f);
    CHECK(!rig.m_Racks.IsUsed(2, 0));
    rig.m_Racks.FreeRemoved();
    // Once the fade is over nothing uses the effects any more, and FreeRemoved may delete both.
    CHECK(rig.m_iAlive == 0);
}

TEST_CASE("Quasar racks: effects that change places don't click")
{
    Rig rig;
    rig.Insert(0, kEffectPanner);
    rig.Insert(1, kEffectAmplifier);
    static_cast<Effect*>(rig.m_Racks.Get(2, 1))->m_fValue = 0.2f;
    const float* apValues[kNumModTypes] = {};
    const bool aBipolar[kQuasarModulators] = {};
    const ModSources mods(rig.m_Preset, 48000.0f, apValues, aBipolar);
    // Slot 1 comes last and decides the output: 0.2 before the swap and 1 after it. fLast starts
    // at 0.2 so that the first sample doesn't count as a step.
    float fLast = 0.2f, fSteepest = 0.0f;
    for (int b = 0; b < 20; ++b) {
        if (b == 10)
            rig.m_Racks.Swap(2, 0, 1);
        float aScratch[2][64], aLeft[64] = {}, aRight[64] = {};
        for (int iSlot : { 0, 1 })
            rig.m_Racks.Process(2, iSlot, true, aLeft, aRight, { mods, aScratch[0], aScratch[1] }, 120.0f, 0.0);
        // Belongs after the last slot of each block; the samples compared are those it leaves
        // behind.
        rig.m_Racks.FinishBlock(2, aLeft, aRight);
        for (float f : aLeft)
            fSteepest = std::max(fSteepest, std::abs(f - std::exchange(fLast, f)));
    }
    // From 0.2 to 1 in steps below 0.01 takes more than 80 samples, so this change has to last
    // longer than one block of 64.
    CHECK(fSteepest < 0.01f);
    CHECK(fLast == 1.0f); // what the other one makes of it
}

TEST_CASE("Quasar racks: a filter comes and goes without a click, whether a band reject brings back what it takes")
{
    enum Change { kFilterOff, kFilterOn, kFilterOnAgain, kFilterRemoved, kFilterReplaced, kRejectRemoved };
    // m_fMix is how much of the filtered band the reject gives back, and m_fClick the sharpest
    // bend allowed. With half of it the bound is ten times wider.
    const struct
    {
        char m_aWhat[40];
        bool m_bOn;
        float m_fMix, m_fClick;
    } aCases[] = {
        { "all comes back", true, 1.0f, 0.002f },
        { "half of it", true, 0.5f, 0.02f },
        { "nothing", true, 0.0f, 0.002f },
        { "the reject is off", false, 1.0f, 0.002f },
    };
    for (const auto& c : aCases)
        for (const Change eChange :
             { kFilterOff, kFilterOn, kFilterOnAgain, kFilterRemoved, kFilterReplaced, kRejectRemoved }) {
            CAPTURE(c.m_aWhat);
            CAPTURE(int(eChange));
            StandInPreset preset;
            EffectRacks racks;
            const auto insert = [&](int iSlot, EffectType eType, bool bFades) {
                auto pEffect = NewEffect(eType, 48000.0f);
                // kEffectNone makes no effect, and the null pointer goes on to Insert, which
                // empties the slot.
                if (pEffect) {
                    pEffect->setPresetInterface(&preset);
                    pEffect->reset(48000.0f);
                }
                racks.Insert(0, iSlot, eType, std::move(pEffect), bFades);
            };
            insert(1, kEffectBandPass, false);
            insert(2, kEffectBandReject, false);
            preset.Set(QuasarEffectParam(0, 1, 0), 0.6f); // far above the tone
            preset.Set(QuasarEffectParam(0, 1, 1), 1.0f);
            preset.Set(QuasarEffectParam(0, 2, 0), c.m_fMix);
            // Slot 0 stays empty, 1 is the filter and 2 the reject. The filter starts switched off
            // only where switching it on for the first time is the change.
            bool aOn[3] = { true, eChange != kFilterOn, c.m_bOn };

            const float* apValues[kNumModTypes] = {};
            const bool aBipolar[kQuasarModulators] = {};
            const ModSources mods(preset, 48000.0f, apValues, aBipolar);
            float aLast[3] = {}, fSharpest = 0.0f;
            for (int b = 0; b < 200; ++b) {
                // Off at block 50 and on again at 100, so the filter comes back with a past,
                // unlike in kFilterOn.
                if (b == 50 && eChange == kFilterOnAgain)
                    aOn[1] = false;
                if (b == 100)
                    switch (eChange) {
                    case kFilterOff: aOn[1] = false; break;
                    case kFilterOn:
                    case kFilterOnAgain: aOn[1] = true; break;
                    case kFilterRemoved: insert(1, kEffectNone, true); break;
                    case kFilterReplaced: insert(1, kEffectPhaser, true); break;
                    case kRejectRemoved: insert(2, kEffectNone, true); break;
                    }
                alignas(32) float aScratch[2][64], aLeft[64], aRight[64];
                for (int i = 0; i < 64; ++i)
                    aLeft[i] = aRight[i] = std::sin(0.03f * float(64 * b + i));
                // A removed effect keeps its slot in use while it fades, so it still has to be
                // processed; slot 0 is skipped.
                for (int iSlot = 0; iSlot < 3; ++iSlot)
                    if (racks.IsUsed(0, iSlot))
                        racks.Process(0, iSlot, aOn[iSlot], aLeft, aRight, { mods, aScratch[0], aScratch[1] }, 120.0f,
                                      0.0);
                racks.FinishBlock(0, aLeft, aRight);
                for (float f : aLeft) { // the third difference
                    // Each turn subtracts the previous value of its order, three times over. The
                    // tone nearly vanishes, to about 0.03 cubed or 0.00003, while a jump of 0.01
                    // leaves up to 0.02. aLast runs on across blocks, so their borders are
                    // covered.
                    for (float& fLast : aLast)
                        f -= std::exchange(fLast, f);
                    // Leaves out the start, where filters settle and aLast is still filling, and
                    // begins shortly before the change at block 100.
                    if (b > 90)
                        fSharpest = std::max(fSharpest, std::abs(f));
                }
            }
            CHECK(fSharpest < c.m_fClick);
        }
}
