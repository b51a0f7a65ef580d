#pragma once
#include "quasar/Types.h"

namespace QuasarAudioLib2 {

// Attack, hold, decay, sustain, release: five points a block, from 0 to 1
class Ahdsr
{
public:
    struct Settings
    {
        float m_fAttack, m_fHold, m_fDecay; // seconds
        float m_fSustain;                   // level
        float m_fRelease;
        AhdsrShape m_eAttackShape, m_eDecayShape, m_eReleaseShape;
    };

    // False: within two blocks the current level falls to the start of the attack, if there is one. Presets rely on it.
    void trigger(bool bResetLevel);
    void release(float fSeconds); // fSeconds: from the start of the next block
    bool isReleased() const { return m_dReleaseTime != -1.0; }

    // Renders the next block. bSynced: only changes how getDisplayTime counts
    void advance(float fSampleRate, float fTempo, bool bSynced, const Settings& settings, float* pPoints);

    float getDisplayTime() const { return m_fDisplayTime; }
    static float getYFromXAndShape(float fX, AhdsrShape eShape);

private:
    double m_dTime = 0.0;         // seconds since the trigger; notes may last for hours
    float m_fReleaseLevel = 1.0f; // where the release starts
    float m_fLevel = 0.0f;
    double m_dReleaseTime = -1.0; // -1: not released
    float m_fDisplayTime = 0.0f;
};
}
