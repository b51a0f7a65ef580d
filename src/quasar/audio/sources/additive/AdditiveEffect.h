#pragma once
#include "platform/Random.h"
#include "quasar/Types.h"
#include "quasar/audio/sources/analog/ValuePair.h"

class QuasarPresetInterface;

namespace QuasarAudioLib2 {

struct AdditiveEffectBlock
{
    QuasarPresetInterface& m_Preset;
    VXRandomnessSource& m_Random;
    float m_fPitchHz, m_fTempo, m_fSeconds;
};

// An effect on the partials of a source: on their levels, frequencies or places between left and right. It is asked for
// all partials at once, at the start or at the end of a block; it never sees sound. The first partial has number 0.
// Audio thread only. Effects live in an AdditiveEffectSlot, which just forgets them.
class AdditiveEffect
{
public:
    // Before anything is asked. pParams: four settings, 0 to 1
    void process(const ValuePair* pParams, const AdditiveEffectBlock& block);

    // Half of it where an effect is about something else
    virtual void mulAmps(bool bEnd, int iCount, float* pAmps) const;
    // pDeviations: how far partials are from their harmonics, in multiples of the pitch
    virtual void getHz(bool bEnd, int iCount, const float* pDeviations, float* pHz) const;
    virtual void getPans(bool bEnd, int iCount, const float* pHz, float* pPans) const;

protected:
    // Also for the first block
    virtual void parametersChanged(const ValuePair* pParams, bool bPitchChanged, const AdditiveEffectBlock& block) = 0;
    virtual void advance(const AdditiveEffectBlock&) {} // each block, after the above
    float getPitchHz() const { return m_fPitchHz; }

private:
    ValuePair m_aParams[4];
    float m_fPitchHz = -1.0f; // none yet
};

// Picks the value for the start or the end of a block
inline float At(bool bEnd, ValuePair pair) { return bEnd ? pair.m_fEnd : pair.m_fStart; }

// Place of one effect of a note. Nothing is allocated; memory that no effect needs is never touched.
class AdditiveEffectSlot
{
public:
    void clear() { m_eType = kAdditiveNone; }
    // The effect of this type, a new one if there was another before. Null: none
    AdditiveEffect* get(AdditiveEffectType eType, VXRandomnessSource& random);

private:
    static constexpr int kSize = 4928; // of the largest effect
    template <class T, class... Args> AdditiveEffect* make(Args&&... args);

    AdditiveEffectType m_eType;
    AdditiveEffect* m_pEffect;
    alignas(16) unsigned char m_aPlace[kSize];
};
}
