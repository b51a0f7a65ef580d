#pragma once
#include "dsp/glide/Glide.h"
#include "dsp/oscillators/NoiseGen.h"
#include "dsp/synthfilters/StateVarFilter.h"
#include "dsp/synthfilters/StateVarTV.h"
#include "effects/vocoder/MurmurLfo.h"
#include "instruments/vocoder/MurmurSynthVoice.h"
#include "synth/GridBackplane.h"

inline namespace vxdsp {

struct TMurmurSynthSettings
{
    enum EKeyboard : int { kPolyphonic, kMonophonic, kLegatoKeys };
    long m_lVoices = 16;
    EKeyboard m_eKeyboard = kPolyphonic;
    bool m_bUnison = false;
    float m_fTune = 0.0f;   // semitones
    float m_fAnalog = 0.1f; // 0 to 1: how far the voices are detuned; at 0 their oscillators restart with each note
    float m_fBendRange = 5.0f;
    CMurmurSynthVoice::TSettings m_Voice; // its pitches and m_bFree are computed from the other settings
    bool m_bFM = false;
    float m_fOctave = 0.0f; // semitones, of oscillator 1
    // m_fDetune: cents, oscillator 1 down and 2 up; m_fSemitones: of oscillator 2. With FM both are the frequency ratio
    // of oscillator 2, in hundredths and whole numbers.
    float m_fDetune = 0.0f, m_fSemitones = 0.0f;
    float m_fMix = 0.0f; // from oscillator 1 to 2, or the index of FM
    float m_fCutoff = 0.7f, m_fResonance = 1.0f;
    float m_fNoiseColour = 800.0f, m_fNoiseLevel = 0.0f; // Hz
    float m_fLfoRate = 5.0f;                             // see CMurmurLfo
    long m_lLfoWave = 0;
    float m_fMinVibrato = 0.0f, m_fMaxVibrato = 0.2f; // with the modulation wheel down and up
};

// Renders the voices and the filter behind all of them
class CMurmurSynthBackplane : public TGridBackplane<CMurmurSynthVoice, 16>
{
public:
    explicit CMurmurSynthBackplane(CProcData& procData);
    void Set(TMurmurSynthSettings const& settings);

    void Reset() override;
    void Start(long lVoice, float fTuning, float fPitch, float fVelocity, long lMode) override;
    void SetPitchbend(float fSemitones) override { m_fBend = fSemitones; }
    void SetModWheel(float f) override { m_fWheel = f; }
    void SetExpression(float f) override { SetScalingByExpression(f); }

private:
    void BeginStretch(long lNextControlBlock) override
    {
        m_Lfo.BeginBlock(m_pProcData.m_lPosition, m_pProcData.m_lFrames, lNextControlBlock);
    }
    void Render() override;
    void EndGlides();

    TMurmurSynthSettings m_Settings;
    CAlignedBuffer<float> m_Buffers;
    TMurmurSynthBlock m_Block;
    CNoiseGen m_Noise;
    CStateVarFilter m_Colour;
    CStateVarTV m_Filter;
    CMurmurLfo m_Lfo;
    CSource m_Cutoff, m_Index;
    CGlide m_Gain1, m_Gain2, m_NoiseLevel, m_Wave1, m_Wave2;
    float m_fCutoff = 0.0f, m_fBend = 0.0f, m_fWheel = 0.0f;
};

// The synthesizer that is the vocoder's carrier. Mono.
class CMurmurSynth : public CSynth
{
public:
    CMurmurSynth(float fFs, CBasicFXHost* pHost, long lMaxFrames);
    void Set(TMurmurSynthSettings const& settings);
    void SetBendRange(float fSemitones) { m_fBendUp = m_fBendDown = fSemitones; } // any thread

private:
    CMurmurSynthBackplane& Backplane() { return static_cast<CMurmurSynthBackplane&>(*m_pBackplane); }
    long m_lVoices = -1, m_lKeyboard = -1, m_lUnisonSet = -1;
};
}
