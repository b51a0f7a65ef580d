#pragma once
#include "dsp/glide/Glide.h"
#include "dsp/oscillators/NoiseGen.h"
#include "dsp/synthfilters/StateVarFilter.h"
#include "dsp/synthfilters/StateVarTV.h"
#include "effects/vocoder/MurmurLfo.h"
#include "instruments/vocoder/MurmurSynthVoice.h"
#include "synth/SynthBackplane.h"
#include <array>

struct TMurmurSynthSettings
{
    enum EKeyboard : int { kPolyphonic, kMonophonic, kLegatoKeys };
    long m_lVoices = 16;
    EKeyboard m_eKeyboard = kPolyphonic;
    bool m_bUnison = false;
    float m_fTune = 0.0f;   // semitones
    float m_fAnalog = 0.1f; // 0 to 1: how far the voices are apart; at 0 their oscillators start anew with each note
    float m_fBendRange = 5.0f;
    CMurmurSynthVoice::TSettings m_Voice; // the pitches are set here
    bool m_bFM = false;
    float m_fOctave = 0.0f; // semitones, of oscillator 1
    float m_fDetune = 0.0f,
          m_fSemitones = 0.0f; // of oscillator 2, cents and semitones; with FM its ratio, hundredths and whole
    float m_fMix = 0.0f;       // from oscillator 1 to 2, or the index of FM
    float m_fCutoff = 0.7f, m_fResonance = 1.0f;
    float m_fNoiseColour = 800.0f, m_fNoiseLevel = 0.0f; // Hz
    float m_fLfoRate = 5.0f;                             // see CMurmurLfo
    long m_lLfoWave = 0;
    float m_fMinVibrato = 0.0f, m_fMaxVibrato = 0.2f; // with the wheel down and up
};

// Renders the voices and the filter behind all of them. Works in control blocks of its own, so that notes sound the
// same however the host cuts its blocks.
class CMurmurSynthBackplane : public CSynthBackplane
{
public:
    static constexpr long kVoices = 16;

    CMurmurSynthBackplane(CProcData& procData, long lControlBlock);
    void Set(TMurmurSynthSettings const& settings);

    void Setup() override {}
    void Reset() override;
    void Start(long lVoice, float fTuning, float fPitch, float fVelocity, long lMode) override;
    void Stop(long lVoice, float) override { m_apVoices[size_t(lVoice)]->Stop(); }
    long Shutdown(long lVoice, long lFrames) override;
    bool SetNoteDetune(long lVoice, float f, bool bAtOnce) override;
    void Process(float** ppIn, float** ppOut) override;
    void SetPitchbend(float fSemitones) override { m_fBend = fSemitones; }
    void SetModWheel(float f) override { m_fWheel = f; }
    void SetExpression(float f) override { SetScalingByExpression(f); }

private:
    void Render();

    CProcData m_ControlBlock;
    TMurmurSynthSettings m_Settings;
    CAlignedBuffer<float> m_Buffers;
    TMurmurSynthBlock m_Block;
    std::array<std::unique_ptr<CMurmurSynthVoice>, kVoices> m_apVoices;
    CNoiseGen m_Noise;
    CStateVarFilter m_Colour;
    CStateVarTV m_Filter;
    CMurmurLfo m_Lfo;
    CSource m_Cutoff, m_Index;
    CGlide m_Gain1, m_Gain2, m_NoiseLevel;
    float m_fCutoff = 0.0f, m_fBend = 0.0f, m_fWheel = 0.0f;
    long m_lDone = 0; // frames of the control block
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
