/*
 * Gives effects their parameters and settings by place in their own list, read from the preset at
 * an offset that follows from the slot. After KeepValues() the same calls answer from a frozen
 * copy instead, so an effect can play its last block while its slot already belongs to another.
 */
#include "quasar/audio/effects/KAEffect.h"
#include "quasar/ParamIDs.h"
#include "quasar/PresetInterface.h"
#include "quasar/audio/signals/ControlSignalRenderer.h"
#include <algorithm>

inline namespace vxdsp {

using namespace QuasarAudioLib2;

KAEffect::KAEffect() : m_aRenderers(new ControlSignalRenderer[kMaxParams]) {}
// Defined here because the header only declares ControlSignalRenderer, and deleting the array
// needs the full type.
KAEffect::~KAEffect() = default;

void KAEffect::setEffectIndex(int iIndex)
{
    m_iFirstParam = kEffectParams + iIndex * kQuasarSlotParams;
    m_iFirstSetting = kEffectSettings + iIndex * kQuasarSlotParams;
}

void KAEffect::csReset()
{
    for (int i = 0; i < kMaxParams; ++i)
        m_aRenderers[i].reset();
}

void KAEffect::KeepValues()
{
    if (!m_pPreset)
        return;
    auto pKept = std::make_unique<KeptValues>();
    std::copy_n(m_afReached, kMaxParams, pKept->m_afParams);
    for (int i = 0; i < kMaxSettings; ++i) {
        pKept->m_afSettings[i] = SettingValue(i);
        pKept->m_aiSettings[i] = Setting(i);
    }
    // Stored only when filled: Setting() and SettingValue() read from m_pKept as soon as it is
    // set. A second call therefore copies the values kept first.
    m_pKept = std::move(pKept);
}

KAEffect::ParamRamp KAEffect::ParamOverBlock(int iParam, const SProcessParams& params)
{
    if (m_pKept)
        return { m_pKept->m_afParams[iParam], m_pKept->m_afParams[iParam] };
    const ControlSignal& signal = *m_pPreset->getCSParamValue(QuasarParamID(m_iFirstParam + iParam));
    ParamRamp ramp;
    m_aRenderers[iParam].getStartEndValues(params.mods, signal, ramp.m_fStart, ramp.m_fEnd, true);
    m_afReached[iParam] = ramp.m_fEnd;
    return ramp;
}

int KAEffect::Setting(int iSetting) const
{
    return m_pKept ? m_pKept->m_aiSettings[iSetting] : m_pPreset->getParamInt(m_iFirstSetting + iSetting, false);
}

float KAEffect::SettingValue(int iSetting) const
{
    return m_pKept ? m_pKept->m_afSettings[iSetting]
                   : m_pPreset->getFloatParamValue(QuasarParamID(m_iFirstSetting + iSetting));
}
}
