#pragma once
#include "dsp/RandomSequence.h"
#include "dsp/oscillators/GrainPlayer.h"
#include "dsp/oscillators/envelopes/ADSRrc.h"
#include "framework/Source.h"
#include "synth/Synth.h"

inline namespace vxdsp {

// What all voices of the choir share: the singer's pitch at the moment, bend and offset, and settings
struct TChoirBlock
{
    float m_fPitch = 0.0f;                  // of the singer, in cycles per sample
    float m_fVoicing = 0.0f;                // of the singer; 0: no pitch
    float m_fBend = 0.0f, m_fOffset = 0.0f; // semitones; samples into the past
    // Settings, 0 to 1
    bool m_bHarmonizes = false; // voices sing the notes that are played, instead of the singer's
    float m_fFormantFollow = 0.0f, m_fFluctuation = 0.0f, m_fRandomTime = 0.0f, m_fScooping = 0.0f;
};

// One voice of the choir: while a key is held, it plays grains of the input, one period after the other, at its own
// pitch
class CUnisonChoirVoice : public CSynthDefines
{
public:
    CUnisonChoirVoice(CProcData& controlBlock, CGrainCutter& cutter, TChoirBlock const& block, uint32_t uSeed);
    void Reset();
    void Start(float fPitch, float fVelocity, long lMode);
    void Stop() { m_Envelope.Stop(); }
    void Shutdown(long lControlBlocks) { m_Envelope.Shutdown(lControlBlocks); }
    void SetNoteDetune(float fSemitones, bool) { m_fDetune = fSemitones; }
    bool GetSignal() const { return m_Envelope.GetStage() != CADSRrc::kIdle; }
    void Process(); // one control block
    float* Output() { return m_Out.data(); }

private:
    float Interval(); // distance from the singer's pitch, in semitones

    CProcData& m_ControlBlock;
    TChoirBlock const& m_Block;
    const uint32_t m_uSeed;
    CSource m_Glide, m_Offset;
    CADSRrc m_Envelope;
    CGrainPlayer m_Player;
    CAlignedBuffer<float> m_Out;
    TRandomSequence m_Random;
    // Outputs of glide, offset, envelope; last level
    float m_fBend = 0.0f, m_fShift = 0.0f, m_fTarget = 0.0f, m_fLevel = 0.0f;
    float m_fStep = 0.0f, m_fRatio = 1.0f, m_fVoicing = 0.0f; // inputs of m_Player
    float m_fNote = 69.0f, m_fDetune = 0.0f, m_fScoop = 0.0f; // semitones; the last falls from 1 to 0
    float m_fWander = 0.0f, m_fWanderTo = 0.0f;               // random pitch and its next goal, -1 to 1
    long m_lWanderLeft = 0;                                   // control blocks until the next goal
    float m_fLateness;                                        // 0 to 1, another for each voice
};
}
