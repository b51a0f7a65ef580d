#pragma once
#include "dsp/blocks/dynamics/LevelFollower.h"
#include "framework/Gen.h"
#include "platform/Shared.h"

inline namespace vxdsp {

// The level of up to 16 inputs as one value per control block: a peak detector with a release of 20 ms, then smoothing
// with separate attack and release
class CEnvFollower : public CGen
{
public:
    explicit CEnvFollower(CProcData& procData);

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lIndex, float* pBuffer) override;
    void SetOutput(long lIndex, float* pBuffer) override; // without one the follower stands still
    // Call it also after a change of the context's sample rate; then the owner has to set attack and release anew
    void Reset() override;
    void Process() override;
    virtual void SetAttack(float fMilliseconds);
    virtual void SetRelease(float fMilliseconds);
    void SetInputGain(float fGain) { m_fInputGain = fGain; }
    void SetMaximum(float fMaximum) { m_fMaximum = fMaximum; } // the level is clipped to it before it is followed
    float GetBlockMaximum() const { return m_fBlockMax; }      // highest envelope in the last block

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
}
