#pragma once
#include "quasar/audio/engine/QuasarVoiceManager.h"

namespace QuasarAudioLib2 {

struct QuasarVoiceManager::SourceSettings
{
    SourceSettings(QuasarPresetInterface& preset, int iSource); // -1: the whole instrument

    bool IsMono() const { return m_iLimit == 1; }
    bool MayTakeOver(const QuasarVoice& held, int iNote) const; // by priority
    float GlideAmount(const EngineBlock& block) const;
    float GlideTime(float fFrom, float fTo) const; // seconds

    int m_iSource;
    int m_iLimit; // voices, as the quality allows; at least 1
    PlayMode m_ePlayMode;
    VoicePriorityType m_ePriority;
    bool m_bConstantTime;  // glides to new notes take the same time; else the longer the further they go
    float m_fGlide = 0.0f; // 0 to 1, for the note at hand
};

int VoiceLimit(QuasarPresetInterface& preset, int iSource);
}
