#pragma once
#include "framework/ProcData.h"
#include "quasar/audio/sources/additive/AdditiveSettings.h"
#include "quasar/audio/sources/formant/FormantVoice.h"
#include "quasar/audio/sources/spectral/SpectralSettings.h"
#include "quasar/audio/voice/MorphWeights.h"
#include "quasar/audio/voice/RetiredZones.h"

inline namespace vxdsp {
class QuasarShellInterface;
}

namespace QuasarAudioLib2 {

// Objects that all voices of an engine use in turn, so that each voice needn't have its own. This outlives the voices
// and is never moved.
struct VoiceShared
{
    explicit VoiceShared(QuasarShellInterface* pShell) : m_pShell(pShell) {}
    void SetSampleRate(float fSampleRate)
    {
        m_FollowsAudio.SetFs(fSampleRate);
        m_FollowsPoints.SetFs(fSampleRate / 16.0f);
    }

    QuasarShellInterface* const m_pShell;
    VoiceSound m_Sound; // of the current block
    XFadeCache m_XFades;
    RetiredZones m_RetiredZones;

    // Contexts of all envelope followers: for followers of sound, 64 frames at a time, and for followers of a
    // modulator's points
    CProcData m_FollowsAudio{ kQuasarBlock, 44100.0f, 16L };
    CProcData m_FollowsPoints{ 4, 44100.0f / 16.0f, 1L };

    SpectralWork m_SpectralWork;
    AdditiveWork m_AdditiveWork;
    FormantWork m_FormantWork;
};
}
