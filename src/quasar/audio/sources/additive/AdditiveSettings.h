#pragma once
#include "quasar/audio/sources/additive/AdditiveEffect.h"
#include "quasar/audio/sources/additive/PartialOscillators.h"
#include <memory>

namespace QuasarAudioLib2 {
class Envelope;
class FormantVoice;
class SynthWaveform;
class ZoneAdditiveData;

// What an additive voice plays in a block
struct AdditiveSettings
{
    struct Source
    {
        float m_fWeight = 0.0f;                          // at the end of the block
        bool m_bResynth = false;                         // its recording's partials; else harmonics
        std::shared_ptr<const ZoneAdditiveData> m_pData; // null: there are none, and it is silent
        ValuePair m_Time;                                // seconds in the recording
        float m_fPitchVariation = 0.0f;                  // how much of it is left
        float m_fFormantHz = 0.0f;                       // pitch of the recording at its formants
    };
    Source m_aSources[kQuasarSources];
    bool m_bResynth = false;   // phases come from the recording
    bool m_bSamePhases = true; // of a recording's partials at its start: all 0
    float m_fPhase = 0.0f;     // of harmonics at their start; from 1 on, random ones
    ValuePair m_Count;         // of partials; a part of one is one that's softer
    ValuePair m_Level;         // volume control
    float m_fHz = 0.0f;
    const SynthWaveform* m_pWave = nullptr; // that all partials have
    bool m_bSine = false;                   // it is a sine
    bool m_bHoldPitch = false;              // for each block, in mono
    ValuePair m_Symmetry;
    const Envelope* m_pCurve = nullptr;    // gains over the pitch instead of effects on levels; null: none
    ValuePair m_CurveShift;                // 0.5: it stays where it is
    AdditiveEffectType m_aEffects[3] = {}; // on levels, on pitches, on levels and places; none where it is switched off
    ValuePair m_aaEffectParams[3][4];
    FormantVoice* m_pFormants = nullptr;
    int m_iFormantSource = 0;
    bool m_bAutoGain = false; // as loud as without formants
};

// To work in; all voices of an engine use it in turn
struct AdditiveWork
{
    Partials m_Next;
    PartialRow m_Deviations, m_Reference;
    PartialRow m_aRead[3]; // levels, deviations and pans of one source
};
}
