#pragma once

inline namespace vxdsp {

// A complete sound, in the engine's units
struct TLarkspurSettings
{
    enum EOscillator : int { kAnalog, kSync, kTable, kFM };
    enum EVoices : long { kLegato, kMono }; // from 2 on: the number of voices
    enum ESource : int { kVelocity, kWheel, kPressure, kControlX, kNumSources };
    enum ETarget : int { kToShape, kToLfoRate, kToCutoff, kToVibratoRate, kToVariation, kNumTargets };
    enum EGlide : int { kGlideOsc1 = 1, kGlideOsc2 = 2, kGlideOpposed = 4, kGlideFilter = 8 };
    struct TRoute
    {
        int m_iTarget = kToCutoff;
        float m_fAmount = 0.0f; // -1 to 1
    };
    struct TLfo
    {
        long m_lWave = 0;                      // CPolyLfo::EWave
        float m_fRate = 1.0f;                  // Hz
        float m_fBars = 0.0f, m_fNotes = 0.0f; // the period, when it follows the tempo
        bool m_bSynced = false;                // to the tempo
        bool m_bRestarts = true;               // with every note
        int m_iVia = 0;                        // ways of control, as bits: 1 wheel, 2 pressure, 8 velocity
        float m_fViaAmount = 0.0f;
    };
    struct TEnvelope // ms and a level
    {
        float m_fAttack = 10.0f, m_fDecay = 100.0f, m_fSustain = 0.5f, m_fRelease = 100.0f, m_fVelocity = 0.0f;
    };

    long m_lVoices = 8, m_lUnison = 0;
    float m_fTranspose = 0.0f, m_fTune = 0.0f;                   // semitones
    float m_fLevel = 0.0f;                                       // dB
    float m_fBendRange = 2.0f, m_fChannelBendRange = 48.0f;      // semitones
    long m_lBaseChannel = -1;                                    // MIDI mono mode, a channel for each note; -1: off
    float m_fDetune = 0.0f, m_fSpread = 0.0f, m_fVintage = 0.0f; // 0 to 1
    TRoute m_aRoutes[kNumSources];
    long m_lControlX = 4; // MIDI controller

    int m_iOscillator = kAnalog;
    float m_fStartPhase = -1.0f;              // see COscillator
    int m_iWave1 = 1, m_iWave2 = 2;           // CBlitOsc::EWaveform; m_iWave1 3: noise
    float m_fShape1 = 0.5f, m_fShape2 = 0.5f; // pulse widths or table positions; FM: intensity, harmonic
    float m_fSpecial = 0.0f;                  // semitones of the sync; FM: inharmonicity
    float m_fFMShape = 0.0f;
    float m_fSemitone = 0.0f, m_fCents = 0.0f; // of oscillator 2; the cents at middle C
    float m_fTimbre = 0.0f;                    // of the sync
    float m_fShapeByLfo = 0.0f, m_fShapeByEnv = 0.0f;
    float m_fShapeTarget = 0.0f; // 0 shape (or FM), 1 variation (or harmonic)
    float m_fMix = 0.0f, m_fSine = 0.0f;
    bool m_bReversed = false; // the wavetable

    int m_iGlide = 0; // EGlide bits
    bool m_bAutobend = false;
    float m_fGlideTime = 0.0f, m_fAutobend = 0.0f; // ms, semitones

    int m_iFilter = 0; // -1: none
    float m_fCutoff = 0.7f, m_fResonance = 0.2f, m_fKeyFollow = 0.0f;
    float m_fCutoffByLfo = 0.0f, m_fCutoffByEnv = 0.0f;
    float m_fFilterFM = 0.0f;  // in the modelled filters drive; above 0 scaled by the filter envelope
    bool m_bBrightness = true; // MIDI controller 74 moves the cutoff

    TLfo m_Lfo, m_Vibrato;
    float m_fVibratoDepth = 0.0f; // semitones
    TEnvelope m_FilterEnv, m_AmpEnv;
};
}
