#pragma once
#include "dsp/RandomSequence.h"
#include "framework/Gen.h"
#include "platform/Shared.h"
#include <vector>

inline namespace vxdsp {

// Low-frequency oscillator with one value per control block; one node per voice, and a group fills one interleaved
// buffer
class CPolyLfo : public CGen
{
public:
    enum ERateModMode : int32_t { kExponentialRate, kLinearRate };          // octave-like, or Hertz per unit
    enum EWave : long {
        kTriangle, kFallingRamp, kRisingRamp, kUnipolarSquare, kBipolarSquare, kSampleAndHold, kSmoothRandom, kSine,
        kConstant, kNoise, kSampledInput, kTable, kRandomRamps, kNumWaves
    };

    CPolyLfo(CProcData& procData, bool bNegativeConstant);
    using CGen::SetOutput;
    void SetOutput(long lIndex, float* pBuffer) override { m_pOutput = lIndex == 0 ? pBuffer : m_pOutput; }
    void Reset() override;
    void Process() override; // also counts the cycles, if they are limited
    void Process(long lStride, long lOffset, ICGen** ppNodes) override;
    // Instead of Process if nobody reads the output; false: call Process, since more than the phase would change
    bool Skip();
    void CatchUp(double dBlocks); // the same for many control blocks and any wave, then Forget
    // 0 rate, 1 asymmetry, 2 curve, 3 the input of kSampledInput
    void SetModulation(long lIndex, float* pBuffer) override;
    void Start() override;
    void Forget() { m_bSettled = false; } // squares and kSampledInput begin as if they had been running for long

    void SetRate(float fHertz);
    void SetStep(float fCyclesPerFrame);
    float GetRate() const { return m_fIncrement; } // cycles per control block
    void SetDelay(float fTime);                    // milliseconds to fade in after a start; negative: to fade out
    void SetWave(long lWave)
    {
        m_lWave = lWave;
        ShapeChanged();
    }
    void SetAsymmetry(float f)
    {
        m_fAsymmetry = f;
        ShapeChanged();
    }
    void SetCurve(float f)
    {
        m_fCurve = f;
        m_bGraphDirty = true;
    }
    void SetRateModDepth(float f) { m_fRateModDepth = f; }
    void SetRateModMode(ERateModMode e) { m_eRateModMode = e; }
    // The place of phase 0. lMode 0: where triangle and sine rise from 0, and the cycle's start of other waves; 1: the
    // cycle's start; 2: its middle.
    void SetPhaseMode(long lMode);
    void SetStartPhase(float fPhase) { m_fStartPhase = fPhase; } // -1 runs on, -2 phase 0, -3 the start of a cycle
    void SetPhase(float fPhase);                                 // from the next block on
    // SetPhase unless the phase is there already: rounding errors would add up in short blocks
    void FollowPhase(float fPhase);
    float GetPhase() const; // at the start of the next block
    float CalcOscFromPhase(float fPhase) const;
    void SetSyncPhase(float fPhase) { m_fSyncPhase = fPhase; }
    // At frame lFrame of the next block the oscillator has to be at the sync phase, or with bRecorded at the phase that
    // it had at the first sync point
    void SetSyncPoint(long lFrame, bool bRecorded)
    {
        m_bSyncRecorded = bRecorded;
        m_lSyncPoint = lFrame;
    }
    // False: its rate is modulated, so that sync points don't count
    bool KeepsStep() const { return !m_pRateMod || m_fRateModDepth == 0.0f || !m_bRateModUsed; }
    // bReference: the table isn't copied and must stay valid
    void SetTableWaveshape(long lLength, float* pTable, bool bReference);
    void RandomSeed();
    void CycleWatch(float* pValue);
    long GetGraphData(float* pOut, long lPoints, float fRate, float fRandomRate, float fPhase);
    bool IsGraphDirty() const { return m_bGraphDirty; }

    // Owners set and read these
    long m_lCycles = 101, m_lCyclesLeft = 101, m_lCyclesUnlimited = 101;
    long m_lCycleStartIndex = -1; // the last control block of the call that began a cycle; -1: none

private:
    struct TStates
    {
        float m_fHeld = 0.0f, m_fLow = 0.0f, m_fBand = 0.0f, m_fGain = 0.0f, m_fSmooth = 0.0f;
    };
    void ShapeChanged() { m_bGraphDirty = true; }
    void SetIncrement(float fCyclesPerBlock, float fPeriodMs);
    float Shape(float p, float fCurve) const; // waves without a state
    float SettledSquare(float p, float fLow, float fWeight) const;
    float Square(float p, float fTarget, float fWeight, float fAsymmetry, float& fState) const;
    void RunPhases(long lOffset, long lStride);
    bool IsPlain() const; // nothing but the rate input may change it, and its wave has no state
    bool ProcessLanes(long lCount, ICGen** ppNodes);
    void RunNoise(float* pOut, long lStride, long lCount, float fStep, float fCurve, TRandomSequence& random,
                  TStates& states) const;

    TRandomSequence m_Random, m_GraphRandom; // the second one is for graphs, so that drawing doesn't change the sound
    float* m_pOutput;
    float *m_pRateMod = nullptr, *m_pAsymmetryMod = nullptr, *m_pCurveMod = nullptr, *m_pSampled = nullptr;
    std::vector<float> m_vOwnTable;
    TShared<float*> m_pTable{ nullptr };
    TShared<long> m_lTableLength{ 0 };
    std::vector<uint8_t> m_vCycleStarts; // by control block, and the one behind the last
    TStates m_States;
    double m_dPhase = 0.0; // -1 to 1
    TShared<float> m_fIncrement{ 0.0f }, m_fPeriodWeight{ 0.0f }, m_fFastWeight{ 0.0f };
    TShared<float> m_fAsymmetry{ 0.0f }, m_fCurve{ 0.0f }, m_fRateModDepth{ 1.0f }, m_fStartPhase{ -3.0f },
        m_fSyncPhase{ 0.0f }, m_fNewPhase{ 0.0f };
    TShared<float> m_fFadeWeight{ 0.0f }, m_fFadeStart{ 1.0f }, m_fFadeTarget{ 1.0f };
    TShared<long> m_lFadeMode{ 2 }, m_lWave{ kTriangle }, m_lPhaseMode{ 0 }, m_lSyncPoint{ -1 };
    TShared<ERateModMode> m_eRateModMode{ kExponentialRate };
    TShared<bool> m_bSyncRecorded{ false }, m_bNewPhase{ false }, m_bGraphDirty{ false };
    float m_fFade = 0.0f, m_fRecordedPhase = 0.0f, m_fWatched = 0.0f;
    bool m_bRecordedPhase = false, m_bRateModUsed = false, m_bNegativeConstant;
    bool m_bSettled = true; // false: the next block begins with a settled state, see Forget
};
}
