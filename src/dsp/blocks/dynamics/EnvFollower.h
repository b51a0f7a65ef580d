#pragma once
#include "dsp/blocks/dynamics/LevelFollower.h"
#include "framework/Gen.h"
#include "platform/Shared.h"

// The level of up to 16 inputs as one value per control block: a peak detector that lets go within 20 ms, then
// smoothing with separate attack and release
class CEnvFollower : public CGen
{
public:
    explicit CEnvFollower(CProcData& procData);

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lIndex, float* pBuffer) override;
    void SetOutput(long lIndex, float* pBuffer) override; // without one the follower stands still
    void Reset() override; // also after a change of the context's rate; attack and release are set anew by the owner
    void Process() override;
    virtual void SetAttack(float fMilliseconds);
    virtual void SetRelease(float fMilliseconds);
    void SetInputGain(float fGain) { m_fInputGain = fGain; }
    void SetMaximum(float fMaximum) { m_fMaximum = fMaximum; } // of the level that is followed
    float GetBlockMaximum() const { return m_fBlockMax; }      // of the envelope in the last block

private:
    static constexpr long kMaxInputs = 16;

    float* m_apIn[kMaxInputs];
    long m_lInputs = 0; // up to the last connected one
    float* m_pOutput = nullptr;
    TShared<float> m_fAttack{ 1.0f }, m_fRelease{ 1.0f }; // weights per sample
    float m_fPeakRelease;
    TShared<float> m_fInputGain{ 1.0f }, m_fMaximum;
    TLevelFollower m_Follower;
    TShared<float> m_fBlockMax{ 0.0f };
};
