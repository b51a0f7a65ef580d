#pragma once
#include "dsp/oscillators/DigiOsc.h"
#include "dsp/oscillators/FMOsc.h"
#include "dsp/oscillators/envelopes/ADSRrc.h"
#include "framework/Source.h"
#include "synth/Synth.h"

inline namespace vxdsp {

// What the voices share within a control block
struct TMurmurSynthBlock
{
    float m_fPitch = 0.0f;                  // bend and vibrato, semitones
    float m_fIndex = 0.0f;                  // of the frequency modulation
    float m_fAway1 = 0.0f, m_fAway2 = 0.0f; // distance from the waves that oscillators glide to; 1: all waves
    bool m_bFM = false;
    // Buffers for a control block: gains of the oscillators, noise, the oscillators' output, sum
    float *m_pGain1, *m_pGain2, *m_pNoise, *m_pOsc1, *m_pOsc2, *m_pSum;
};

// A note of the vocoder's synthesizer: two oscillators, or one that modulates the other, with glide and envelope.
// Rendered in whole control blocks.
class CMurmurSynthVoice : public CSynthDefines
{
public:
    struct TSettings
    {
        float m_fGlide = 0.0f, m_fAttack = 20.0f, m_fRelease = 20.0f; // milliseconds
        float m_fPitch1 = 0.0f, m_fPitch2 = 0.0f;                     // semitones from the note
        long m_lWave1 = 0, m_lWave2 = 0;
        bool m_bFree = true; // the oscillators run on from note to note
    };

    CMurmurSynthVoice(CProcData& controlBlock, TMurmurSynthBlock& block);
    void Set(TSettings const& settings);
    void Reset(float fPhase);
    void Start(float fPitch, float fVelocity, long lMode);
    void Stop() { m_Envelope.Stop(); }
    void Shutdown(long lControlBlocks) { m_Envelope.Shutdown(lControlBlocks); }
    void SetNoteDetune(float fSemitones, bool bAtOnce) { m_Detune.SetValue(fSemitones, bAtOnce); }
    bool GetSignal() const { return m_Envelope.GetStage() != CADSRrc::kIdle; }
    // Puts oscillator 2 in phase with oscillator 1, or with the carrier of FM, while the voice is silent. Only one of
    // these two runs at a time, oscillator 2 always does: without this each voice would have a timbre of its own.
    void Align();
    void Process();

private:
    CProcData& m_ControlBlock;
    TMurmurSynthBlock& m_Block;
    CSource m_Detune, m_Glide;
    CADSRrc m_Envelope;
    CDigiOsc m_Osc1, m_Osc2;
    CFMOsc m_Carrier;
    float m_fInterval = 0.0f; // from oscillator 1 to 2, semitones
    float m_fDetune = 0.0f, m_fNote = 0.0f, m_fPitch = 0.0f, m_fTarget = 0.0f, m_fLevel = 0.0f;
};
}
