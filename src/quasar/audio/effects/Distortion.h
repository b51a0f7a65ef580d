#pragma once
#include "quasar/audio/effects/BlockGain.h"
#include "quasar/audio/effects/KAEffect.h"
#include "quasar/audio/effects/SlewFollower.h"
#include "quasar/audio/filters/KAFilterBiquad.h"

namespace QuasarAudioLib2 {

// Adds the treble above 7 kHz once more: the louder the treble, the higher its gain
class Exciter
{
public:
    Exciter() { setSampleRate(44100.0f); }
    void setSampleRate(float fSampleRate);                                          // and forgets the signal
    void process(float* pLeft, float* pRight, int iFrames, float fFrom, float fTo); // amounts; up to 64 frames

private:
    KAFilterBiquad m_aHighPass[2];
    SlewFollower m_Follower{ 0.01f, 0.1f };
};

// Exciter, bit reducer and two shapers, one after the other
class Distortion final : public KAEffect
{
public:
    struct TSettings
    {
        int m_iBits = 16;
        bool m_bLegacy = false; // negative samples come out a step closer to 0
        float m_fMechFrom = 0.0f, m_fMechTo = 0.0f, m_fTubeFrom = 0.0f, m_fTubeTo = 0.0f;
        float m_fExciterFrom = 0.0f, m_fExciterTo = 0.0f;
        float m_fPreGain = 1.0f, m_fPostGain = 1.0f; // linear
    };

    Distortion() { reset(m_fSampleRate); }
    void reset(float fSampleRate) override;
    void process(float* pLeft, float* pRight, int iFrames, const SProcessParams& params, float fTempo,
                 double dSongPosition) override;
    void process(const TSettings& settings, int iFrames, float* pLeft, float* pRight);

    static void processBitRed(float* pBuffer, int iFrames, int iBits, bool bLegacy);
    static void processMech(float* pBuffer, int iFrames, float fFrom, float fTo);
    static void processTube(float* pBuffer, int iFrames, float fFrom, float fTo);

private:
    Exciter m_Exciter;
    BlockGain m_PreGain, m_PostGain;
};

} // namespace QuasarAudioLib2
