/*
 * Gives effects their shared behaviour and their place in memory. Each block passes through
 * process(), which compares settings and pitch with the stored ones and has derived values worked
 * out again only after a change, then lets the effect move on in time. Effects that don't override
 * an operation get the defaults here: halved levels, plain harmonics, centred pans. A slot keeps
 * its effect while the type stays the same, so the effect's state lasts from block to block.
 */
#include "quasar/audio/sources/additive/AdditiveEffect.h"
#include "quasar/audio/sources/additive/LevelEffects.h"
#include "quasar/audio/sources/additive/PitchEffects.h"
#include "quasar/audio/sources/additive/PlaceEffects.h"
#include "quasar/audio/sources/additive/SpectrumEffects.h"
#include "quasar/audio/sources/additive/TableEffects.h"
#include <algorithm>
#include <new>
#include <type_traits>

namespace QuasarAudioLib2 {

void AdditiveEffect::process(const ValuePair* pParams, const AdditiveEffectBlock& block)
{
    // The stored pitch is -1 before the first block, so an effect's first parametersChanged also
    // sees the pitch as changed.
    const bool bPitchChanged = m_fPitchHz != block.m_fPitchHz;
    if (m_fPitchHz < 0.0f || bPitchChanged || !std::equal(m_aParams, m_aParams + 4, pParams)) {
        // Stored before the call, so that getPitchHz() already answers the new pitch inside
        // parametersChanged.
        std::copy_n(pParams, 4, m_aParams);
        m_fPitchHz = block.m_fPitchHz;
        parametersChanged(pParams, bPitchChanged, block);
    }
    advance(block);
}

void AdditiveEffect::mulAmps(bool, int iCount, float* pAmps) const
{
    for (int i = 0; i < iCount; ++i)
        pAmps[i] *= 0.5f;
}

void AdditiveEffect::getHz(bool, int iCount, const float* pDeviations, float* pHz) const
{
    // At a pitch of 100 Hz, i = 2 with a deviation of 0.01 gives 3.01 * 100 = 301 Hz.
    for (int i = 0; i < iCount; ++i)
        pHz[i] = (float(i + 1) + pDeviations[i]) * m_fPitchHz;
}

void AdditiveEffect::getPans(bool, int iCount, const float*, float* pPans) const { std::fill_n(pPans, iCount, 0.5f); }

template <class T, class... Args> AdditiveEffect* AdditiveEffectSlot::make(Args&&... args)
{
    // A new effect is built straight over the old one without a destructor call, so effects must
    // not own anything.
    static_assert(sizeof(T) <= kSize && alignof(T) <= 16 && std::is_trivially_destructible_v<T>);
    return new (m_aPlace) T(std::forward<Args>(args)...);
}

AdditiveEffect* AdditiveEffectSlot::get(AdditiveEffectType eType, VXRandomnessSource& random)
{
    if (eType <= kAdditiveNone || eType >= kNumAdditiveEffects) {
        m_eType = kAdditiveNone;
        return nullptr;
    }
    // After clear() the type is none, so even the same type is built afresh for the next note.
    if (eType == m_eType)
        return m_pEffect;
    m_eType = eType;
    const auto Make = [&]() -> AdditiveEffect* {
        switch (eType) {
        case kAdditiveAmpVA: return make<AdditiveEffectAmpVA>();
        case kAdditiveAmpNoise: return make<AdditiveEffectAmpNoise>(random);
        case kAdditiveAmpSimplify: return make<AdditiveEffectAmpSimplify>();
        case kAdditiveDissBeating: return make<AdditiveEffectDissBeating>();
        case kAdditiveDissStretch: return make<AdditiveEffectDissStretch>();
        case kAdditiveDissShift: return make<AdditiveEffectDissShift>();
        case kAdditiveDissCentroid: return make<AdditiveEffectDissCentroid>();
        case kAdditiveDissNoise: return make<AdditiveEffectDissNoise>(random);
        case kAdditiveEffSpread: return make<AdditiveEffectEffAutopan>(true, random);
        case kAdditiveEffAutopan: return make<AdditiveEffectEffAutopan>(false, random);
        case kAdditiveEffStrum: return make<AdditiveEffectEffStrum>();
        case kAdditiveEffEq: return make<AdditiveEffectEffEq>();
        case kAdditiveEffComb: return make<AdditiveEffectEffComb>();
        case kAdditiveEffFilter: return make<AdditiveEffectEffFilter>();
        case kAdditiveEffReverb: return make<AdditiveEffectEffReverb>();
        default: return make<AdditiveEffectTable>(eType);
        }
    };
    return m_pEffect = Make();
}
}
