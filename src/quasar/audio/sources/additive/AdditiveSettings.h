#pragma once
#include "quasar/audio/sources/additive/AdditiveEffect.h"
#include "quasar/audio/sources/additive/PartialOscillators.h"
#include <memory>

namespace QuasarAudioLib2 {
class Envelope;
class FormantVoice;
class SynthWaveform;
class ZoneAdditiveData;

// Settings of an additive voice for a block
struct AdditiveSettings
{
    struct Source
    {
        float m_fWeight = 0.0f;                          // share in the partials, at the end of the block
        bool m_bResynth = false;                         // plays the partials of its recording; false: harmonics
        std::shared_ptr<const ZoneAdditiveData> m_pData; // only if m_bResynth; null: no partials, so it is silent
        ValuePair m_Time;                                // seconds in the recording
        float m_fPitchVariation = 0.0f;                  // how much of the partials' deviations is left
        float m_fFormantHz = 0.0f;                       // pitch of the recording, to find its formants; 0: not known
    };
    Source m_aSources[kQuasarSources];
    bool m_bResynth = false;   // the leading source plays a recording
    bool m_bSamePhases = true; // partials of a recording begin at phase 0; false: at phases as recorded
    float m_fPhase = 0.0f;     // at which harmonics begin, in cycles; from 1 on, random phases
    ValuePair m_Count;         // of partials; a fraction makes the last one softer
    ValuePair m_Level;         // volume control; its cube is the gain
    float m_fHz = 0.0f;
    const SynthWaveform* m_pWave = nullptr; // the wave of each partial
    bool m_bSine = false;                   // m_pWave is a sine
    bool m_bHoldPitch = false;              // in mono, sines don't glide within a block
    ValuePair m_Symmetry;
    const Envelope* m_pCurve = nullptr;    // a level over the pitch, in place of effects on levels; null: none
    ValuePair m_CurveShift;                // 0.5: the curve stays where it is
    AdditiveEffectType m_aEffects[3] = {}; // on levels, on pitches, on levels and pans; none: switched off
    ValuePair m_aaEffectParams[3][4];
    FormantVoice* m_pFormants = nullptr;
    int m_iFormantSource = 0;
    bool m_bAutoGain = false; // as loud as without formants
};

// Work buffers, which all voices of an engine use in turn
struct AdditiveWork
{
    Partials m_Next;
    PartialRow m_Deviations, m_Reference;
    PartialRow m_aRead[3]; // levels, deviations and pans of one source
};
}
