#pragma once
#include "quasar/audio/signals/Ahdsr.h"
#include "quasar/audio/signals/ControlSignalRenderer.h"
#include "quasar/audio/signals/EnvelopeFollowerBlock.h"
#include "quasar/audio/signals/Mseg.h"
#include "quasar/audio/signals/QuasarLfo.h"
#include "quasar/audio/signals/StepSequencer.h"

// Modulators with the settings of the preset. The engine has a set of them, and so has each voice; i is the modulator's
// number in the preset. bReport: the editor shows the modulated settings. pPoints null, for LFOs and sequencers: the
// modulator isn't used and only keeps time.

namespace QuasarAudioLib2 {

struct PresetLfo
{
    void trigger(const ModSources& sources, int i, float fTempo, bool bReport, VXRandomnessSource& random);
    // pSongPosition: where a synchronised one has to be; null: it goes on from its trigger
    void advance(const ModSources& sources, int i, float fTempo, const double* pSongPosition, bool bReport,
                 float* pPoints, VXRandomnessSource& random);

    QuasarLfo m_Lfo;
    ControlSignalRenderer m_Rate, m_Delay, m_Attack, m_Phase;
};

// The settings of an envelope that nothing modulates, computed once for all voices
struct StillAhdsr
{
    void Read(QuasarPresetInterface& preset, int i, float fTempo);

    bool m_bStill = false; // nothing modulates them
    float m_aStills[5];
    bool m_bSynced;
    Ahdsr::Settings m_Settings;
};

struct PresetAhdsr
{
    void advance(const ModSources& sources, int i, float fTempo, bool bReport, float* pPoints);
    void advance(const ModSources& sources, int i, float fTempo, bool bReport, float* pPoints, const StillAhdsr& still)
    {
        const float* const p = still.m_aStills;
        if (still.m_bStill && m_Attack.isSettledAt(p[0]) && m_Hold.isSettledAt(p[1]) && m_Decay.isSettledAt(p[2]) &&
            m_Sustain.isSettledAt(p[3]) && m_Release.isSettledAt(p[4]))
            m_Ahdsr.advance(sources.m_fSampleRate, fTempo, still.m_bSynced, still.m_Settings, pPoints);
        else
            advance(sources, i, fTempo, bReport, pPoints);
    }

    Ahdsr m_Ahdsr;
    ControlSignalRenderer m_Attack, m_Hold, m_Decay, m_Sustain, m_Release;
};

struct PresetMseg
{
    void advance(const ModSources& sources, int i, float fTempo, float* pPoints);
    void release(const ModSources& sources, int i);

    Mseg m_Mseg;
};

struct PresetSequencer
{
    void advance(const ModSources& sources, int i, float fTempo, bool bReport, float* pPoints);

    StepSequencer m_Sequencer;
    ControlSignalRenderer m_Swing, m_Attack, m_Hold, m_Release;
};

// In each block: readParams, then followModulator or followAudio as soon as their input is there
struct PresetFollower
{
    explicit PresetFollower(VoiceShared& shared) : m_Follower(shared) {}

    void readParams(const ModSources& sources, int i, bool bReport);
    void followModulator(const ModSources& sources, int i, float* pPoints);
    void followAudio(const float* pLeft, const float* pRight, float* pPoints);
    void letGo(float fSampleRate, float* pPoints) const; // falls to 0, because its input is gone

    EnvelopeFollowerBlock m_Follower;
    ControlSignalRenderer m_Gain, m_Attack, m_Release;
    float m_fGain = 0.0f, m_fAttackTime = 0.0f, m_fReleaseTime = 0.0f; // of this block
};
}
