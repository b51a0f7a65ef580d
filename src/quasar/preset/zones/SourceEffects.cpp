#include "quasar/AudioInterface.h"
#include "quasar/PlayingThread.h"
#include "quasar/ShellInterface.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/modulation/SlotWalk.h"
#include <algorithm>
#include <limits>

namespace QuasarSharedLib2 {

// Effects on partials and on spectra. In a morph, sources that follow another one have its effects, with values of
// their own.

// Sets a slot to its defaults. pGiven gets the same values: a slot that still has them was never set by anybody.
static void ResetEffect(ControlSignalCSD* pSignals, float* pGiven, int iSlot, auto&& defaultOf)
{
    for (int i = 0; i < 4; ++i)
        resetSignal(pSignals[4 * iSlot + i], pGiven[i] = defaultOf(4 * iSlot + i));
}

void QuasarPreset::setAdditiveEffectToDefaults(int iSource, int iSlot, int iType)
{
    const std::lock_guard lock(m_Mutex);
    ResetEffect(sources[iSource].AdEP, m_aGivenEffects[iSource][size_t(iSlot)].data(), iSlot,
                [&](int i) { return getAdditiveEffectParamDefaultValue(iSource, i, iType); });
}

void QuasarPreset::setSpectralEffectToDefaults(int iSource, int iSlot, int iType)
{
    const std::lock_guard lock(m_Mutex);
    ResetEffect(sources[iSource].SpEP, m_aGivenEffects[iSource][size_t(kAdditiveSlots + iSlot)].data(), iSlot,
                [&](int i) { return getSpectralEffectParamDefaultValue(iSource, i, iType); });
}

void QuasarPreset::setAdditiveEffectType(int iSource, int iSlot, AdditiveEffectType eType, bool bSkipSlaves)
{
    const std::lock_guard lock(m_Mutex);
    SourceSettings& source = sources[iSource];
    source.AdEfT[iSlot] = eType;
    setAdditiveEffectToDefaults(iSource, iSlot, -1);
    if (!bSkipSlaves)
        for (int s = 0; s < kQuasarSources; ++s)
            if (s != getMasterAdditiveSource(iSource) && isSourceBeingMorphed(s, true) && !sources[s].AdEfT[iSlot])
                setAdditiveEffectToDefaults(s, iSlot, eType);
    if (!bSkipSlaves)
        outdateEffectValues(iSource, iSlot);
    if (QuasarAudioInterface* pAudio = getShellInterface()->getAudio(); pAudio && source.On && source.AdOn)
        pAudio->setAdditiveEffectType(iSource, iSlot, source.AdEOn[iSlot] ? eType : kAdditiveNone);
}

void QuasarPreset::setSpectralEffectType(int iSource, int iSlot, SpectralEffectType eType)
{
    const std::lock_guard lock(m_Mutex);
    SourceSettings& source = sources[iSource];
    if (source.SpEfT[iSlot] == eType)
        return;
    source.SpEfT[iSlot] = eType;
    setSpectralEffectToDefaults(iSource, iSlot, -1);
    for (int s = 0; s < kQuasarSources; ++s)
        if (s != getMasterSpectralSource(iSource) && isSourceBeingMorphed(s, true) && !sources[s].SpEfT[iSlot])
            setSpectralEffectToDefaults(s, iSlot, eType);
    outdateEffectValues(iSource, kAdditiveSlots + iSlot);
    if (QuasarAudioInterface* pAudio = getShellInterface()->getAudio(); pAudio && source.On && source.SpOn)
        pAudio->setSpectralEffectType(iSource, iSlot, eType);
}

// The first source that is morphed and follows no other; -1: none
static int Master(QuasarPreset const& preset, int (QuasarSettings::*pMasterOf)(int) const)
{
    for (int s = 0; s < kQuasarSources; ++s)
        if (preset.isSourceBeingMorphed(s, true) && (preset.*pMasterOf)(s) == s)
            return s;
    return -1;
}

// Calls f(source, slot) for empty slots of the morphed sources that follow iMaster; iSlot -1: all slots
template <class F>
static void ForSlaveSlots(QuasarPreset const& preset, int iMaster, int iSlot, int iSlots, auto&& typesOf, F&& f)
{
    for (int s = 0; s < kQuasarSources && iMaster >= 0; ++s)
        for (int n = 0; n < iSlots && s != iMaster; ++n)
            if ((iSlot == -1 || iSlot == n) && preset.isSourceBeingMorphed(s, false) &&
                typesOf(preset.sources[s])[n] == 0)
                f(s, n);
}

void QuasarPreset::updateMorphAdditiveEffectSlaveControls(int iSlot)
{
    const std::lock_guard lock(m_Mutex);
    const int iMaster = Master(*this, &QuasarSettings::getMasterAdditiveSource);
    ForSlaveSlots(
        *this, iMaster, iSlot, 3, [](SourceSettings const& source) { return source.AdEfT; },
        [&](int s, int n) { setAdditiveEffectToDefaults(s, n, sources[iMaster].AdEfT[n]); });
}

void QuasarPreset::updateMorphSpectralEffectSlaveControls(int iSlot)
{
    const std::lock_guard lock(m_Mutex);
    const int iMaster = Master(*this, &QuasarSettings::getMasterSpectralSource);
    ForSlaveSlots(
        *this, iMaster, iSlot, 2, [](SourceSettings const& source) { return source.SpEfT; },
        [&](int s, int n) {
            const int iType = sources[iMaster].SpEfT[n];
            setSpectralEffectToDefaults(s, n, iType);
            sources[s].SpEP[4 * n].m_fValue = iType == kSpectralMetallize ? 0.5f : 0.8f;
        });
}

QuasarPreset::EffectTypes QuasarPreset::getEffectTypes(int iSource) const
{
    SourceSettings const& source = sources[iSource];
    return { source.AdEfT[0], source.AdEfT[1], source.AdEfT[2], source.SpEfT[0], source.SpEfT[1] };
}

// A source that joins a morph plays the leader's effects, for which it may have had no use so far. Where nobody has set
// the values of such a slot, they become the defaults of the leader's effect, as if it had been chosen in the morph.
void QuasarPreset::joinMorphedEffects()
{
    std::unique_lock lock(m_Mutex, std::defer_lock);
    if (!CPlayingThread::Here())
        lock.lock();
    else if (!CPlayingThread::TryForAMoment(lock))
        return; // the shell's OnCatchUp does it later
    bool bAny = false;
    for (int s = 0; s < kQuasarSources; ++s) {
        const EffectTypes own = getEffectTypes(s), additive = getEffectTypes(getMasterAdditiveSource(s)),
                          spectral = getEffectTypes(getMasterSpectralSource(s));
        for (int n = 0; n < kEffectSlots; ++n) {
            const bool bAdditive = n < kAdditiveSlots;
            const int iType = (bAdditive ? additive : spectral)[size_t(n)], iSlot = bAdditive ? n : n - kAdditiveSlots;
            if (own[size_t(n)] || !iType)
                continue;
            ControlSignalCSD const* pSignals = (bAdditive ? sources[s].AdEP : sources[s].SpEP) + 4 * iSlot;
            bool bSet = false, bNew = false;
            for (int i = 0; i < 4; ++i) {
                const float fGiven = m_aGivenEffects[s][size_t(n)][size_t(i)];
                bSet |= pSignals[i].m_fValue != fGiven || pSignals[i].m_uNumModulators;
                bNew |= fGiven != (bAdditive ? getAdditiveEffectParamDefaultValue(s, 4 * iSlot + i, iType)
                                             : getSpectralEffectParamDefaultValue(s, 4 * iSlot + i, iType));
            }
            if (bSet || !bNew)
                continue;
            bAdditive ? setAdditiveEffectToDefaults(s, iSlot, iType) : setSpectralEffectToDefaults(s, iSlot, iType);
            bAny = true;
        }
    }
    lock.unlock();
    if (bAny && !getShellInterface()->isValueBroadcastSuppressed())
        getShellInterface()->requestParameterListRefresh();
}

// For a source into which a sound was loaded. If the source leads a morph, it may have brought new effects for all.
void QuasarPreset::joinMorphedEffects(int iSource, EffectTypes const& before)
{
    findGivenEffects(iSource, false);
    const EffectTypes types = getEffectTypes(iSource);
    const bool bMorphed = isSourceBeingMorphed(iSource, true);
    for (int n = 0; n < kEffectSlots; ++n) {
        if (types[size_t(n)] == before[size_t(n)])
            continue;
        if (bMorphed && n < kAdditiveSlots && getMasterAdditiveSource(iSource) == iSource)
            updateMorphAdditiveEffectSlaveControls(n);
        if (bMorphed && n >= kAdditiveSlots && getMasterSpectralSource(iSource) == iSource)
            updateMorphSpectralEffectSlaveControls(n - kAdditiveSlots);
        outdateEffectValues(iSource, n);
    }
    joinMorphedEffects();
}

// Called when a source gets another effect. Sources outside the morph, which may join it later, have no values for this
// effect yet: their present ones belong to the effect before, and count as never set.
void QuasarPreset::outdateEffectValues(int iSource, int iSlot)
{
    const std::lock_guard lock(m_Mutex);
    for (int s = 0; s < kQuasarSources; ++s)
        for (int i = 0; i < 4 && s != iSource && !isSourceBeingMorphed(s, true); ++i)
            m_aGivenEffects[s][size_t(iSlot)][size_t(i)] =
                iSlot < kAdditiveSlots ? sources[s].AdEP[4 * iSlot + i].m_fValue
                                       : sources[s].SpEP[4 * (iSlot - kAdditiveSlots) + i].m_fValue;
}

// For a sound that was loaded: finds the effect values that count as never set. If the sound was in a morph that has an
// effect in this slot, it keeps the values that it was stored with (NaN: they count as set).
void QuasarPreset::findGivenEffects(int iSource, bool bMorphed)
{
    const std::lock_guard lock(m_Mutex);
    for (int n = 0; n < kEffectSlots; ++n) {
        const bool bStored = bMorphed && (getEffectTypes(0)[size_t(n)] || getEffectTypes(1)[size_t(n)] ||
                                          getEffectTypes(2)[size_t(n)] || getEffectTypes(3)[size_t(n)]);
        const int iFirst = 4 * (n < kAdditiveSlots ? n : n - kAdditiveSlots);
        for (int i = 0; i < 4; ++i)
            m_aGivenEffects[iSource][size_t(n)][size_t(i)] =
                bStored              ? std::numeric_limits<float>::quiet_NaN()
                : n < kAdditiveSlots ? getAdditiveEffectParamDefaultValue(iSource, iFirst + i, kAdditiveNone)
                : i == 0             ? sources[iSource].SpEP[iFirst].m_fValue.Get() // new sounds have no "Mix"
                                     : getSpectralEffectParamDefaultValue(iSource, iFirst + i, kSpectralNone);
    }
}

bool QuasarPreset::isAdditiveEffectTypeInUse(int iType) const
{
    return std::any_of(std::begin(sources), std::end(sources), [&](SourceSettings const& source) {
        return std::find(std::begin(source.AdEfT), std::end(source.AdEfT), iType) != std::end(source.AdEfT);
    });
}

} // namespace QuasarSharedLib2
