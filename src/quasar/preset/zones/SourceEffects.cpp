#include "quasar/AudioInterface.h"
#include "quasar/ShellInterface.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/modulation/SlotWalk.h"
#include <algorithm>

namespace QuasarSharedLib2 {

// Effects on partials and on spectra. Sources that follow another one in morphing have its effects, with values of
// their own

static void ResetEffect(ControlSignalCSD* pSignals, int iSlot, auto&& defaultOf)
{
    for (int i = 4 * iSlot; i < 4 * iSlot + 4; ++i)
        resetSignal(pSignals[i], defaultOf(i));
}

void QuasarPreset::setAdditiveEffectToDefaults(int iSource, int iSlot, int iType)
{
    const std::lock_guard lock(m_Mutex);
    ResetEffect(sources[iSource].AdEP, iSlot,
                [&](int i) { return getAdditiveEffectParamDefaultValue(iSource, i, iType); });
}

void QuasarPreset::setSpectralEffectToDefaults(int iSource, int iSlot, int iType)
{
    const std::lock_guard lock(m_Mutex);
    ResetEffect(sources[iSource].SpEP, iSlot,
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

// f(source, slot) for empty slots of the others; iSlot -1: all slots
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

bool QuasarPreset::isAdditiveEffectTypeInUse(int iType) const
{
    return std::any_of(std::begin(sources), std::end(sources), [&](SourceSettings const& source) {
        return std::find(std::begin(source.AdEfT), std::end(source.AdEfT), iType) != std::end(source.AdEfT);
    });
}

} // namespace QuasarSharedLib2
