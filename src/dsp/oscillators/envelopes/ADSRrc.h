#pragma once
#include "framework/ControlSteps.h"
#include "platform/AlignedBuffer.h"
#include "platform/Lanes.h"
#include "platform/Shared.h"
#include <algorithm>
#include <limits>

inline namespace vxdsp {

// Attack, decay, sustain, release, one value per control block. Attack and release approach a target beyond their end,
// as a capacitor is charged, and so end in finite time; a decay to a held level never ends. Times are milliseconds.
class CADSRrc : public CGen
{
public:
    enum EStage : long { kRelease, kAttack, kDecay, kSustain, kShutdown, kIdle };

    explicit CADSRrc(CProcData& procData) : CGen(procData), m_pOutput(m_pDummyBuf) {}
    using CGen::SetOutput;
    void SetOutput(long lIndex, float* pBuffer) override;
    void SetUsed(bool bUsed) override
    {
        CGen::SetUsed(bUsed);
        Changed();
    }
    void Reset() override;
    void Process() override { Process(1, 0, nullptr); }
    void Process(long lStride, long lOffset, ICGen** ppNodes) override;
    void Start() override; // goes on from the present value
    void Stop() override;
    virtual void Shutdown(long lSteps); // a linear fade to 0 in lSteps control blocks, for a stolen voice
    // As if fBlocks control blocks had been processed, for an output that nobody read meanwhile
    void CatchUp(float fBlocks);

    void SetAttack(float fTime) // of the softest notes
    {
        m_fAttackTime = fTime;
        m_bGraphChanged = true;
    }
    void SetMaxVeloAttack(float fTime) { m_fMaxVeloAttackTime = fTime; } // at full velocity; 0 until it is set
    void SetDecay(float fTime); // 90 % of the way in this time; the same for release and sustain
    void SetRelease(float fTime);
    void SetSustain(float fLevel)
    {
        m_fSustain = fLevel;
        Changed();
        m_bGraphChanged = true;
    }
    void SetSusTime(float fTime); // the sustained level rises, or with a negative time falls
    bool Rests() const            // true: the output keeps its value until a call changes something
    {
        if (m_lStage == kIdle)
            return true;
        const float f = m_Course.m_fValue, fWeight = m_Course.m_fWeight * m_fTimeMod;
        return m_pAimed && (m_lStage == kDecay || m_lStage == kSustain) && f >= 0.0f &&
               f + std::min(1.0f, fWeight * Mod()) * (m_Course.m_fTarget - f) == f;
    }
    void CalcSustain() { Changed(); }
    void SetVeloToLevel(float fAmount) { m_fVeloToLevel = fAmount; }
    void SetAttackOvershoot(float fFactor) { m_fOvershoot = fFactor > 1.0f ? fFactor : 1.0f; }
    void SetTimeMod(float f) { m_fTimeMod = ModFactor(f); } // 0 as set, 1 ten times as long
    void SetAttackMod(float f) { m_afMod[kAttack] = ModFactor(f); }
    void SetDecayMod(float f) { m_afMod[kDecay] = ModFactor(f); }
    void SetReleaseMod(float f) { m_afMod[kRelease] = ModFactor(f); }
    void SetStopOnSusNull(bool b)
    {
        m_bStopOnSusNull = b;
        Changed();
    }
    float SetStart(float fVelocity, bool bRestart); // before Start; answers the control blocks that the attack takes
    long GetGraphData(float* pOut, long lAttack, long lDecay, long lSustain, long lRelease); // points of each stage
    bool IsGraphChanged() const { return m_bGraphChanged; }
    long GetStage() const { return m_lStage; }
    float GetLevel() const { return m_Course.m_fValue; }
    void SetLevel(float f) // the envelope goes on from there
    {
        m_Course.m_fValue = f;
        Changed();
    }

protected:
    TShared<float> m_fOvershoot{ 1.1f };

private:
    // Target of stages that fall to 0
    static constexpr float kZeroLevel = -0.001f;
    static constexpr float kNever = std::numeric_limits<float>::quiet_NaN(); // the end of a stage that goes on for good

    // The current stage: the value approaches m_fTarget, by the part m_fWeight per control block (before modulation),
    // until it reaches m_fEnd
    struct TCourse
    {
        float m_fValue, m_fWeight, m_fTarget, m_fEnd;
    };

    static float ModFactor(float f);
    void Changed() { m_pAimed.Exchange(nullptr); } // called after changing a setting on which m_Course depends
    void SetStage(long lStage)
    {
        m_lStage = lStage;
        Changed();
    }
    void Aim();
    void EndStage();
    float Mod() const { return m_afMod[m_lStage]; }
    void AimLanes(long lCount, ICGen** ppNodes);
    float Step(float fShare);
    void Render(long lFirst, long lStride, long lOffset);
    void RenderEach(long lFirst, long lStride, long lCount, ICGen** ppNodes);
    void RenderLanes(long lCount, ICGen** ppNodes);

    float* m_pOutput;
    TShared<float*> m_pAimed{ nullptr }; // m_pOutput while m_Course is up to date, else null
    TCourse m_Course{};
    TShared<float> m_fTimeMod{ 1.0f };
    // From kRelease to kSustain
    TShared<float> m_afMod[4]{ 1.0f, 1.0f, 1.0f, 1.0f }, m_afWeight[4]{ 0.0f, 0.0f, 0.0f, 0.0f };
    TShared<long> m_lStage{ kIdle };
    TShared<float> m_fAttackTime{ 0.0f }, m_fMaxVeloAttackTime{ 0.0f }, m_fVeloToLevel{ 0.0f }, m_fSustain{ 0.0f },
        m_fSustainTime{ 0.0f };
    TShared<bool> m_bStopOnSusNull{ false }, m_bGraphChanged{ false };
    float m_fLevel = 0.0f, m_fAttackTarget = 0.0f;
    float m_fShutdownStep = 0.0f, m_fShutdownLeft = 0.0f;
};

// An ADSR with a curve per frame for attacks so short that steps would be heard
class CADSRrcFRAttack : public CADSRrc
{
public:
    CADSRrcFRAttack(CProcData& procData, float fMaxSteps)
        : CADSRrc(procData), m_fMaxSteps(fMaxSteps), m_vCurve(size_t(procData.m_lControlBlockSize))
    {}
    bool SetStart(float fVelocity, bool bRestart); // true: multiply the note's first control block by the curve
    float const* GetFineAttack() const { return m_vCurve.data(); }

private:
    float m_fMaxSteps;
    CAlignedBuffer<float> m_vCurve;
};
}
