#pragma once
#include "dsp/oscillators/envelopes/SegEnv.h"
#include "dsp/oscillators/modulation/TempoSync.h"
#include "platform/AlignedBuffer.h"

inline namespace vxdsp {

// Runs through a sequence of values in time with the song. Each step is an envelope: it rises to the step's value,
// holds it and falls back to 0; a tied step goes on towards the next one's value instead. One value per control block.
// For the audio thread only.
class CStepSequencer : public CGen
{
public:
    static constexpr long kMaxSteps = 128;

    explicit CStepSequencer(CProcData& procData);

    using CGen::SetOutput;
    void SetOutput(long lIndex, float* pBuffer) override { m_pOutput = lIndex == 0 ? pBuffer : m_pOutput; }
    void SetModulation(long lIndex, float* pBuffer) override // lIndex 1: attack, 2: hold, 3: release, 4: swing; added
    {
        if (lIndex >= 0 && lIndex < kNumModulations)
            m_apModulation[lIndex] = pBuffer;
    }
    void Reset() override;
    void Process() override { Process(1, 0, nullptr); }
    void Process(long lStride, long lIndex, ICGen** ppNodes) override; // lIndex: of the first value of the modulations

    // A step's length as a part of a whole note; 1.016 is 1/16, 3.008 is 3/8. Without one no step begins.
    void SetRate(float fRate);
    void SetRate(int iNumerator, int iDenominator);
    // Attack, hold and release are shares of a step; a sum above 1 is scaled down to it
    void SetAttack(float f) { m_fAttack = f; }
    void SetAttackCurve(float f) { m_fAttackCurve = f; } // -1 to 1
    void SetHold(float f) { m_fHold = f; }
    void SetRelease(float f) { m_fRelease = f; }
    void SetReleaseCurve(float f) { m_fReleaseCurve = f; }
    void SetSwing(float f) { m_fSwing = std::clamp(f, 0.0f, kMostSwing); } // odd steps are late by this share of a step
    void SetBipolar(bool b) { m_bBipolar = b; }                            // true: 0 to 1 becomes -1 to 1
    void SetStepAmp(long lStep, float f) { m_aSteps[lStep].m_fValue = f; } // 0 to 1
    void SetStepLength(long lStep, float f) { m_aSteps[lStep].m_fLength = f; }
    void SetStepTie(long lStep, float f) { m_aSteps[lStep].m_bTied = f > 0.5f; }
    void SetStepRest(long lStep, float f) { m_aSteps[lStep].m_bRest = f > 0.5f; }
    void SetNumSteps(long lSteps);
    long GetStep() const { return m_lStep; } // the one that sounds

private:
    static constexpr float kMostSwing = 0.99999f;
    static constexpr long kNumModulations = 5;

    struct TStep
    {
        float m_fValue = 0.0f, m_fLength = 1.0f;
        bool m_bTied = false, m_bRest = false;
    };
    struct TShape
    {
        float m_fAttack, m_fHold, m_fRelease, m_fSwing;
    };
    float ValueOf(long lStep) const;
    float Modulated(float fValue, long lModulation, long lIndex, float fMost) const;
    void RunPiece(long lFrom, long lFrames, long lIndex);
    void RunEnvelope(long lTo);
    void FollowTempo();
    void Begin(long lStep, TShape shape);

    CProcData m_Data; // the envelope's own: it runs from one step's start to the next
    CStepSync m_Clock;
    CSegEnv m_Envelope;
    CAlignedBuffer<float> m_vEnvelope;
    float* m_pOutput;
    float* m_apModulation[kNumModulations] = {};
    float m_fAttack = 0.0f, m_fAttackCurve = 0.0f, m_fHold = 0.0f, m_fRelease = 0.0f, m_fReleaseCurve = 0.0f,
          m_fSwing = 0.0f;
    float m_fRate = 0.0f; // whole notes a step
    std::array<TStep, kMaxSteps> m_aSteps;
    long m_lNumSteps = 16, m_lStep = 0;
    // The next step to begin, which swing may delay (-1: none), and the frames until then
    long m_lLate = -1, m_lLateFrames = 0;
    long m_lRun = 0; // frames of the block that the envelope has gone through
    float m_fLast = 0.0f;
    bool m_bBipolar = false;
};
}
