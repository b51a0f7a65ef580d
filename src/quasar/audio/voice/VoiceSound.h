#pragma once
#include "quasar/Morphing.h"
#include "quasar/ParamIDs.h"
#include "quasar/audio/engine/EngineBlock.h"
#include "quasar/audio/filters/SourceFilters.h"
#include "quasar/audio/signals/PresetModulators.h"
#include "quasar/audio/sources/analog/VAVoice.h"
#include "quasar/audio/voice/ModulatorUse.h"
#include <iterator>

namespace QuasarAudioLib2 {
class Envelope;

// Controls that each voice renders for itself, since it has modulators of its own. A new element adds its controls here
// and their parameters in VoiceSound.cpp; voices then have renderers for them, and run the modulators that they need.
enum SourceControl : int {
    kSourceVolume,
    kSourcePan,
    kSourceTuneCoarse,
    kSourceTuneFine,
    kSourceSend,
    kSourceWait,
    kSourcePosition,
    kSourceSpeed,
    kSourceEnd,
    kSourcePitchVariation,
    kSourceCorrection,
    kSourceCorrectionSpeed,
    kVAVolume,
    kVACount,
    kVADetune,
    kVASymmetry,
    kVASync,
    kVAPhase,
    kNoiseVolume,
    kNoiseTune,
    kNoiseHighCut,
    kNoiseLowCut,
    kSpectralVolume,
    kSpectralCurveShift,
    kSpectralLowCut,
    kSpectralHighCut,
    kSpectralEffect1, // how much, then its three settings
    kSpectralEffect2 = kSpectralEffect1 + 4,
    kGranularVolume = kSpectralEffect2 + 4,
    kGranularSize,
    kGranularDensity,
    kGranularRandomTime,
    kGranularRandomPan,
    kGranularTaps,
    kGranularTapSpacing,
    kGranularStereoOffset,
    kSamplerVolume,
    kAdditiveVolume,
    kAdditiveCount,
    kAdditiveSymmetry,
    kAdditiveCurveShift,
    kAdditiveEffect1, // four settings of each effect
    kFormantShift = kAdditiveEffect1 + 12,
    kFormantSize,
    kFormantCenter,
    kFormantKeyTrack,
    kFormantSmooth,
    kVowelShift,
    kVowelSize,
    kVowelCenter,
    kVowel,
    kSourceFilterCutoff, // of the first filter, then its resonance and drive; the other filters follow
    kNumSourceControls = kSourceFilterCutoff + 3 * SourceFilters::kFilters
};

// The controls that a source needs if it has an oscillator element only
inline constexpr SourceControl kPlainControls[] = {
    kSourceVolume, kSourcePan, kSourceTuneCoarse, kSourceTuneFine, kSourceSend, kSourceWait,
    kVAVolume,     kVACount,   kVADetune,         kVASymmetry,     kVASync,     kVAPhase,
};

// The elements that make the sound of a source
enum SourceElement : int {
    kAdditiveElement,
    kSpectralElement,
    kGranularElement,
    kVAElement,
    kNoiseElement,
    kNumElements
};

enum VoiceControl : int {
    kVoiceVolume,
    kVoicePan,
    kVoiceTuneCoarse,
    kVoiceTuneFine,
    kVoiceSerialMix,
    kVoiceFilterSend1,
    kVoiceFilterSend2,
    kMorphAllX, // places on the morph pad: of all, then of elements with places of their own
    kMorphAllY,
    kMorphEnvelopeX,
    kMorphEnvelopeY,
    kMorphAdditiveX,
    kMorphAdditiveY,
    kMorphSpectralX,
    kMorphSpectralY,
    kMorphFormantX,
    kMorphFormantY,
    kMorphPitchX,
    kMorphPitchY,
    kMainFilterCutoff, // as for sources
    kNumVoiceControls = kMainFilterCutoff + 3 * 2
};

// Where MIDI controllers are among the modulators. Voices smooth them on their own
struct ControllerPlace
{
    ModType m_eType;
    int m_iID;
    float m_fMin, m_fMax;
};
inline constexpr ControllerPlace kControllers[] = {
    { kModMidi, 0, 0.0f, 1.0f }, // may be bipolar, as the next three
    { kModMidi, 1, 0.0f, 1.0f },
    { kModMidi, 2, 0.0f, 1.0f },
    { kModMidi, 3, 0.0f, 1.0f },
    { kModNoteProperty, kNoteAftertouch, 0.0f, 1.0f },
    { kModNoteProperty, kNotePitchBend, -0.5f, 0.5f },
    { kModPerform, kNumPerformValues - 1, 0.0f, 1.0f }, // the wheel
};

// How sources are morphed into each other, or share their levels
struct MorphWay
{
    MorphMode m_eMode = kXFadePad;
    int m_iLine = kLineAToD; // MorphLine; modes without that menu have this one
    bool m_bLegacyLineXFade = false;

    bool operator==(const MorphWay&) const = default;
};

// The sound as it is in one block, read once for all voices: asking the preset costs as much as a settled control
struct VoiceSound
{
    struct Control
    {
        const ControlSignal* m_pSignal = nullptr;
        float m_fStill = 0.0f; // its value; not a number: something modulates it
    };
    struct Source
    {
        bool m_bOn = false;     // the rest isn't read when it is off
        bool m_bGoesOn = false; // false: it was switched off, and fades out in this block
        ValuePair m_Fade = { 1.0f, 1.0f };
        bool m_aElementGoesOn[kNumElements] = {}; // the same for its elements
        ValuePair m_aElementFades[kNumElements];
        bool m_bMorphed, m_bStereo;
        bool m_bAdditive, m_bSpectral, m_bGranular, m_bVA, m_bNoise;
        bool m_bResynth; // the additive element plays a recording
        // The granular element plays the sample as a sampler does, now and in the last block
        bool m_bSampler, m_bWasSampler;
        int m_iKeyTrack;               // 0: none, 1: with bends, 2: without
        int m_iRouting, m_iOldRouting; // m_iOldRouting: in the last block
        float m_fTempo;                // of the recording; 0: it doesn't follow the song's
        Control m_aControls[kNumSourceControls];
        const SynthWaveform* m_pWave;
        VAVoice::Spread m_Spread;
        bool m_bWide;
        bool m_bCentred; // with a single oscillator both sides are the same
        NoiseTable m_Noise;
        const float *m_pGrainWindow, *m_pOldGrainWindow; // m_pOldGrainWindow: in the last block
        bool m_bGrainsFollowWave;
        SourceFilters::TSettings m_Filters;
        struct Spectral
        {
            int m_iMode; // 1: noise
            bool m_bKeyTrack, m_bLegacyNoiseGain;
            SpectralEffectType m_aEffects[2]; // none: switched off
            const Envelope* m_pCurve;         // null: none
        };
        Spectral m_Spectral;
        struct Additive
        {
            const SynthWaveform* m_pWave;     // null: none is loaded
            const Envelope* m_pCurve;         // null: none
            bool m_bSine, m_bSamePhases;      // the wave is a sine; partials of recordings begin at phase 0
            bool m_bHoldPitch;                // in mono, sines don't glide within a block
            AdditiveEffectType m_aEffects[3]; // none: switched off
        };
        Additive m_Additive;
        // An oscillator element alone, none of whose controls is modulated: settings for voices in which the controls
        // have settled
        struct Plain
        {
            VAVoice::Settings m_Settings; // but for the pitch
            float m_fLevel, m_aSides[2];  // gains in mono and stereo, without the source's level on the morph pad
            float m_aStills[std::size(kPlainControls)];
        };
        bool m_bPlain = false;
        Plain m_Plain;
        bool m_bFormants, m_bVowels; // partials and spectra have their formants moved, or others put in

        bool HasFormants() const { return (m_bFormants | m_bVowels) && (m_bAdditive | m_bSpectral); }
        bool HasRecording() const { return m_bAdditive | m_bSpectral | m_bGranular; }
        bool IsAnalog() const { return m_bVA | m_bNoise; }
    };

    void Read(QuasarPresetInterface& preset, float fTempo);
    void ReadPlain(Source& source);
    void LookForModulators(QuasarPresetInterface& preset, int iControls);
    bool IsCentred() const;
    bool IsPanned() const;
    void Forget() { m_pPreset = nullptr; } // another one may come
    static NoiseTable ReadNoise(QuasarPresetInterface& preset, int iSource);
    float NoteHz(float fNote) const // 0 to 127
    {
        const int i = int(fNote);
        const float f = fNote - float(i);
        return (1.0f - f) * m_pNoteHz[i] + f * m_pNoteHz[i + 1];
    }

    QuasarPresetInterface* m_pPreset = nullptr;
    Source m_aSources[kQuasarSources];
    unsigned m_uPlain = 1;      // another number whenever a source becomes plain, or one of its controls changes
    bool m_bCentred;            // both sides of all voices are the same, unless a voice has a place of its own
    bool m_bPanned;             // a pan is off the centre, so voices with only one side need both
    bool m_bRecordings = false; // some sources play more than oscillators and noise
    Control m_aControls[kNumVoiceControls];
    const float* m_pNoteHz; // 129
    MorphWay m_Morph;
    bool m_bLegacyMorph, m_bLegacyNoiseVolume, m_bMonoRecordings, m_bMorphKeepsPitch;
    bool m_bMorphAutoGain, m_bLegacySpectralGain;
    int m_iQuality; // 0: for small devices, to 4
    struct MainFilter
    {
        bool m_bOn = false, m_bSwitched = false; // m_bSwitched: since the last block
        TMMFilterSettings m_Settings;
    };
    MainFilter m_aMainFilters[2];
    bool m_bClipFilters;
    int m_iMaxGrains, m_iMaxTaps; // of the granular element
    bool m_bLegacyGrains;
    int m_iMaxPartials;
    int m_aFilterSends[2] = {}, m_aOldFilterSends[2]; // 0: "FX Main", then A to D; in the last block
    ModulatorUse m_Use;                               // by all controls
    // Also by controls of elements that are off: found little by little
    static constexpr int kAllControls = kQuasarSources * kNumSourceControls + kNumVoiceControls;
    ModulatorUse m_OfAll, m_Found;
    int m_iLookedAt = 0;                                                  // controls since m_Found began anew
    unsigned m_uControllers;                                              // a bit for each that is used
    int m_aBendsUp[kQuasarSources + 1], m_aBendsDown[kQuasarSources + 1]; // semitones: of all sources, then of each
    int m_iLfos, m_iAhdsrs, m_iMsegs, m_iSequencers;
    StillAhdsr m_aStillAhdsrs[kQuasarModulators]; // of those that are used
    // A bit for each follower that is used, by what it hears: sources A to D, main filters, other modulators
    static constexpr int kHearsModulators = 6;
    unsigned m_aFollowers[kHearsModulators + 1];
    int m_iShownLfo, m_iShownAhdsr, m_iShownSequencer, m_iShownFollower; // in the editor
};
}
