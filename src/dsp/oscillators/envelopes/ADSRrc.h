#pragma once
#include "framework/ControlSteps.h"
#include "platform/AlignedBuffer.h"
#include "platform/Lanes.h"
#include "platform/Shared.h"
#include <limits>

// Attack, decay, sustain, release, one value per control block. Every stage approaches a target beyond its end, as a
// capacitor is charged, and so ends in finite time. Times are milliseconds.
class CADSRrc : public CGen
{
public:
    enum EStage : long { kRelease, kAttack, kDecay, kSustain, kShutdown, kIdle };

    explicit CADSRrc(CProcData& procData) : CGen(procData), m_pOutput(m_pDummyBuf) {}
    using CGen::SetOutput;
    void SetOutput(long lIndex, float* pBuffer) override { m_pOutput = lIndex == 0 ? pBuffer : m_pOutput; }
    void Reset() override;
    void Process() override { Process(1, 0, nullptr); }
    void Process(long lStride, long lOffset, ICGen** ppNodes) override;
    void Start() override;                              // goes on from the present value
    void Stop() override;
    virtual void Shutdown(long lSteps);                 // a straight fade to 0, for a voice that is taken away

    void SetAttack(float fTime) { m_fAttackTime = fTime; m_bGraphChanged = true; }
    void SetMaxVeloAttack(float fTime) { m_fMaxVeloAttackTime = fTime; }    // at full velocity
    void SetDecay(float fTime);                         // 90 % of the way in this time, as release and sustain
    void SetRelease(float fTime);
    void SetSustain(float fLevel);
    void SetSusTime(float fTime);                       // the sustained level rises, or with a negative time falls
    void CalcSustain();
    void SetVeloToLevel(float fAmount) { m_fVeloToLevel = fAmount; }
    void SetAttackOvershoot(float fFactor) { m_fOvershoot = fFactor > 1.0f ? fFactor : 1.0f; }
    void SetTimeMod(float f) { m_fTimeMod = ModFactor(f); }                 // 0 as set, 1 ten times as long
    void SetAttackMod(float f) { m_aStages[kAttack].m_fMod = ModFactor(f); }
    void SetDecayMod(float f) { m_aStages[kDecay].m_fMod = ModFactor(f); }
    void SetReleaseMod(float f) { m_aStages[kRelease].m_fMod = ModFactor(f); }
    void SetStopOnSusNull(bool b) { m_bStopOnSusNull = b; CalcSustain(); }
    float SetStart(float fVelocity, bool bRestart);     // before Start; answers the steps that the attack takes
    long GetGraphData(float* pOut, long lAttack, long lDecay, long lSustain, long lRelease);    // points of each stage
    bool IsGraphChanged() const { return m_bGraphChanged; }
    long GetStage() const { return m_lStage; }
    float GetLevel() const { return m_fValue; }

protected:
    TShared<float> m_fOvershoot{1.1f};

private:
    static constexpr float kZeroLevel = -0.001f;        // where release and a falling sustain go
    static constexpr float kNever = std::numeric_limits<float>::quiet_NaN();            // the end of a stage that goes on for good

    struct TStage { TShared<float> m_fWeight{0.0f}, m_fMod{1.0f}, m_fTarget{kZeroLevel}, m_fEnd{0.0f}; };   // the weight per control block

    static float ModFactor(float f);
    void AimSustain();
    TFloat4 Course() const;                             // value, weight, target and end
    float Step(float fShare);
    void Render(TControlSteps const& steps, long lFirst, long lStride, long lOffset);
    long RenderLanes(long lSteps, long lCount, ICGen** ppNodes);

    float* m_pOutput;
    float m_fValue = 0.0f;
    TShared<long> m_lStage{kIdle};
    TStage m_aStages[4];                                // kRelease to kSustain
    TShared<float> m_fTimeMod{1.0f};
    // As shares of the note's level
    TShared<float> m_fDecayTargetFactor{0.0f}, m_fDecayEndFactor{0.0f}, m_fSustainTargetFactor{0.0f};
    TShared<float> m_fAttackTime{0.0f}, m_fMaxVeloAttackTime{0.0f}, m_fVeloToLevel{0.0f}, m_fSustain{0.0f}, m_fSustainTime{0.0f};
    TShared<bool> m_bStopOnSusNull{false}, m_bGraphChanged{false};
    float m_fLevel = 0.0f;
    float m_fShutdownStep = 0.0f, m_fShutdownLeft = 0.0f;
};

// With a curve per frame for attacks so short that steps would be heard
class CADSRrcFRAttack : public CADSRrc
{
public:
    CADSRrcFRAttack(CProcData& procData, float fMaxSteps) : CADSRrc(procData), m_fMaxSteps(fMaxSteps), m_vCurve(size_t(procData.m_lControlBlockSize)) {}
    bool SetStart(float fVelocity, bool bRestart);      // true: multiply the note's first control block by the curve
    float const* GetFineAttack() const { return m_vCurve.data(); }
private:
    float m_fMaxSteps;
    CAlignedBuffer<float> m_vCurve;
};
