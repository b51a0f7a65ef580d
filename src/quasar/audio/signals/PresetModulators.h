#pragma once
#include "quasar/audio/signals/Ahdsr.h"
#include "quasar/audio/signals/ControlSignalRenderer.h"
#include "quasar/audio/signals/EnvelopeFollowerBlock.h"
#include "quasar/audio/signals/Mseg.h"
#include "quasar/audio/signals/QuasarLfo.h"
#include "quasar/audio/signals/StepSequencer.h"

// Modulators as the preset has set them. The engine has a set of them, and so has each voice; i is the modulator's
// number in the preset. bReport: the editor shows what its settings are modulated to.

namespace QuasarAudioLib2 {

float ModulatorSeconds(float fValue); // of a knob for times, 0 to 20

struct PresetLfo
{
    void trigger(const ModSources& sources, int i, float fTempo, bool bReport, VXRandomnessSource& random);
    void advance(const ModSources& sources, int i, float fTempo, double dSongPosition, bool bReport, float* pPoints,
                 VXRandomnessSource& random);

    QuasarLfo m_Lfo;
    ControlSignalRenderer m_Rate, m_Delay, m_Attack, m_Phase;
};

struct PresetAhdsr
{
    void advance(const ModSources& sources, int i, float fTempo, bool bReport, float* pPoints);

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
    void advance(const ModSources& sources, int i, float fTempo, double dSongPosition, bool bReport, float* pPoints);

    StepSequencer m_Sequencer;
    ControlSignalRenderer m_Swing, m_Attack, m_Hold, m_Release;
};

// In each block: readParams, then one of the others as soon as there is what it follows
struct PresetFollower
{
    explicit PresetFollower(VoiceShared& shared) : m_Follower(shared) {}

    void readParams(const ModSources& sources, int i, bool bReport);
    void followModulator(const ModSources& sources, int i, float* pPoints);
    void followAudio(const float* pLeft, const float* pRight, float* pPoints);

    EnvelopeFollowerBlock m_Follower;
    ControlSignalRenderer m_Gain, m_Attack, m_Release;
    float m_fGain = 0.0f, m_fAttackTime = 0.0f, m_fReleaseTime = 0.0f; // of this block
};
}
