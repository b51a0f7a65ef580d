/*
 * Reads how one source, or with iSource -1 the whole instrument, takes its notes, and derives
 * voice limits, takeovers and glide times from that.
 */
#include "quasar/audio/engine/SourceSettings.h"
#include "quasar/ParamIDs.h"
#include "quasar/audio/signals/ControlSignalRenderer.h"
#include "quasar/audio/voice/QuasarVoice.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

// Never below 1. A cap of 0 means none; with a cap of 8, a setting of 16 gives 8.
int VoiceLimit(QuasarPresetInterface& preset, int iSource)
{
    const int iVoices = preset.getIntParamValue(kNmVoices + (iSource + 1)), iMost = preset.getMobixMaxVoices();
    return std::max(iMost ? std::min(iVoices, iMost) : iVoices, 1);
}

QuasarVoiceManager::SourceSettings::SourceSettings(QuasarPresetInterface& preset, int iSource)
    : m_iSource(iSource), m_iLimit(VoiceLimit(preset, iSource)),
      m_ePlayMode(PlayMode(preset.getIntParamValue(kPlayMode + (iSource + 1)))),
      m_ePriority(VoicePriorityType(preset.getIntParamValue(kPriority + (iSource + 1)))),
      m_bConstantTime(preset.getIntParamValue(kPortMode + (iSource + 1)) != 0)
{}

bool QuasarVoiceManager::SourceSettings::MayTakeOver(const QuasarVoice& held, int iNote) const
{
    const int iHeldNote = held.getNote();
    if (held.givesWay() || iHeldNote == iNote) // or the key is struck again
        return true;
    // Equal notes are settled above, so these comparisons can be strict: with priority for the
    // lowest, 60 takes over from 64, but 67 doesn't.
    switch (m_ePriority) {
    case kPriorityNewest: return true;
    case kPriorityOldest: return false;
    case kPriorityLowest: return iHeldNote > iNote;
    case kPriorityHighest: return iHeldNote < iNote;
    }
    return false;
}

float QuasarVoiceManager::SourceSettings::GlideAmount(const EngineBlock& block) const
{
    const ControlSignal& glide = *block.m_Preset.getCSParamValue(QuasarGlide(m_iSource + 1));
    return ControlSignalRenderer().getEndValue(block.m_Mods, glide, true);
}

float QuasarVoiceManager::SourceSettings::GlideTime(float fFrom, float fTo) const
{
    // Without constant time the glide grows with the distance: 12 notes at 0.5 take 12 * 0.5 * 0.1
    // = 0.6, and 10 notes take just m_fGlide.
    return m_bConstantTime ? m_fGlide : std::abs(fTo - fFrom) * m_fGlide * 0.1f;
}
}
