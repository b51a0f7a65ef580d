#pragma once
#include "dsp/RandomSequence.h"
#include "dsp/oscillators/GrainPlayer.h"
#include "dsp/oscillators/envelopes/ADSRrc.h"
#include "framework/Source.h"
#include "synth/Synth.h"

// What the singer does at the moment, and what all voices of the choir are told
struct TChoirBlock
{
    float m_fPitch = 0.0f;                  // of the singer, in cycles per sample
    float m_fVoicing = 0.0f;                // 0: none
    float m_fBend = 0.0f, m_fOffset = 0.0f; // semitones; samples into the past
    // Settings, 0 to 1
    bool m_bHarmonizes = false; // voices sing the notes that are played, instead of the singer's
    float m_fFormantFollow = 0.0f, m_fFluctuation = 0.0f, m_fRandomTime = 0.0f, m_fScooping = 0.0f;
};

// One singer of the choir: the input again, made of its own periods, while a key is held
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
    float Interval(); // to the singer's pitch, in semitones

    CProcData& m_ControlBlock;
    TChoirBlock const& m_Block;
    const uint32_t m_uSeed;
    CSource m_Glide, m_Offset;
    CADSRrc m_Envelope;
    CGrainPlayer m_Player;
    CAlignedBuffer<float> m_Out;
    TRandomSequence m_Random;
    float m_fBend = 0.0f, m_fShift = 0.0f, m_fTarget = 0.0f, m_fLevel = 0.0f; // what the nodes put out; the last level
    float m_fStep = 0.0f, m_fRatio = 1.0f, m_fVoicing = 0.0f;                 // what the player is told
    float m_fNote = 69.0f, m_fDetune = 0.0f, m_fScoop = 0.0f;                 // semitones; the latter 1 at first
    float m_fWander = 0.0f, m_fWanderTo = 0.0f;                               // -1 to 1
    long m_lWanderLeft = 0;                                                   // control blocks
    float m_fLateness;                                                        // 0 to 1, its own
};
