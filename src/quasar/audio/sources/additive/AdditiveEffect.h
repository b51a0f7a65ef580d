#pragma once
#include "platform/Random.h"
#include "quasar/Types.h"
#include "quasar/audio/sources/analog/ValuePair.h"

inline namespace vxdsp {
class QuasarPresetInterface;
}

namespace QuasarAudioLib2 {

struct AdditiveEffectBlock
{
    QuasarPresetInterface& m_Preset;
    VXRandomnessSource& m_Random;
    float m_fPitchHz, m_fTempo, m_fSeconds;
};

// An effect on the partials of a source: on their levels, frequencies or pans. It is called for all partials at once,
// for the start or the end of a block; it never sees sound. The first partial has number 0. Audio thread only. Effects
// live in an AdditiveEffectSlot, which never calls their destructors.
class AdditiveEffect
{
public:
    // Called in each block before the operations below. pParams: four settings, 0 to 1
    void process(const ValuePair* pParams, const AdditiveEffectBlock& block);

    // Halves all levels, unless an effect does something else with them
    virtual void mulAmps(bool bEnd, int iCount, float* pAmps) const;
    // pDeviations: how far partials are from their harmonics, in multiples of the pitch
    virtual void getHz(bool bEnd, int iCount, const float* pDeviations, float* pHz) const;
    virtual void getPans(bool bEnd, int iCount, const float* pHz, float* pPans) const;

protected:
    // Called when settings or the pitch have changed, and in the first block
    virtual void parametersChanged(const ValuePair* pParams, bool bPitchChanged, const AdditiveEffectBlock& block) = 0;
    virtual void advance(const AdditiveEffectBlock&) {} // in each block, after parametersChanged
    float getPitchHz() const { return m_fPitchHz; }

private:
    ValuePair m_aParams[4];
    float m_fPitchHz = -1.0f; // -1: no block yet
};

// Picks the value for the start or the end of a block
inline float At(bool bEnd, ValuePair pair) { return bEnd ? pair.m_fEnd : pair.m_fStart; }

// Memory for one effect of a note. Nothing is allocated; bytes that no effect needs are never touched.
class AdditiveEffectSlot
{
public:
    void clear() { m_eType = kAdditiveNone; }
    // The effect of this type: a new one, unless the slot holds it already. Null: there is no such effect
    AdditiveEffect* get(AdditiveEffectType eType, VXRandomnessSource& random);

private:
    static constexpr int kSize = 4928; // bytes, enough for the largest effect
    template <class T, class... Args> AdditiveEffect* make(Args&&... args);

    AdditiveEffectType m_eType;
    AdditiveEffect* m_pEffect;
    alignas(16) unsigned char m_aPlace[kSize];
};
}
