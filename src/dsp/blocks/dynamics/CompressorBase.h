#pragma once
#include "framework/Gen.h"
#include "platform/HandOver.h"
#include "platform/Shared.h"
#include <algorithm>

inline namespace vxdsp {

// Base of the compressor's circuit models: nodes that turn a detector signal into one gain per sample. It adds what all
// of them share: make-up and auto gain, an output limiter, a clip stage, meters, and a running gain that a newly chosen
// model takes over from the last one. Parameters and meters may be used on any thread.
class CCompressorBase : public CGen
{
public:
    // Parameters of Coefficients. All models treat make-up and auto gain alike, all but CDownwardCompressor also clip
    // mode and limiter; of the others each model has only some.
    enum : long {
        kThresholdDb = 2,
        kRatio,
        kRatioPosition, // position of the ratio's control, from 0 to 1
        kAttackMs,
        kReleaseMs,
        kReleaseFactor,
        kMakeUpDb,
        kKnee,
        kDetector,
        kAutoGainPointDb,
        kClipMode = 13,
        kVariant = 23,
        kLimiterThresholdDb,
        kLimiterOn
    };

    explicit CCompressorBase(CProcData& procData) : CGen(procData) {}

    void SetSCInput(float* pBuffer) { m_pSideChain = m_pLimitIn = In(pBuffer); }
    void SetLimitInput(float* pBuffer) { m_pLimitIn = In(pBuffer); }
    void SetGRBuffer(float* pBuffer) { m_pGains = Out(pBuffer); }
    void Reset() override;

    virtual void OnReset() = 0;
    virtual long Coefficients(long, float) { return 0; } // parameter, value
    // The static curve: gains for linear levels. With a single level the call comes from the auto gain, and the curve
    // leaves out make-up and auto gain.
    virtual void GainRedCurve(float* pGains, float* pLevels, long lCount) {}
    void CalcAutoGain(); // call it after every change that the auto gain depends on
    // For a channel that the gains have been applied to: make-up, auto gain, clip stage
    virtual void PostProcess(float* pSignal);
    virtual float GetCurrentAttenuation() = 0;
    // Takes over the gains of the model that was replaced; CDownwardCompressor doesn't
    virtual void SetCurrentAttenuation(float fGain, float fAutoGain, float fMakeUp) = 0;
    // Call it before SetCurrentAttenuation: the limiter's threshold and the clip mode glide from where the replaced
    // model was
    void GoOnFrom(CCompressorBase const& old);
    // Scales the running gain after a change of the auto gain, so that the level doesn't jump
    virtual void ScaleGain(float fFactor)
    {
        SetCurrentAttenuation(fFactor * GetCurrentAttenuation(), m_fOldAutoGain, m_fOldMakeUp);
    }

    void SetClipMode(long lMode);     // 0 off, 1 soft, 2 hard, 3 clip
    void SetAutoGainPoint(float fDB); // above 0: no auto gain
    float GetAutoGain() const { return m_fAutoGain; }
    // The gain that makes up for the curve's reduction at a level (1: full scale), whether auto gain is on or off
    virtual float MakeAutoGain(float fLevel);
    float GetMadeUp() const { return m_fMadeUp; } // MakeAutoGain at the auto gain's point
    float GetAutoGainPoint() const { return m_fAutoGainPoint; }
    float GetHeardAutoGain() const { return m_fOldAutoGain; } // in the last block
    float GetHeardMakeUp() const { return m_fOldMakeUp; }
    // Lets make-up and auto gain jump to their targets. Answers the factor that keeps the level when the running gain
    // is multiplied by it: the caller then has one glide. Two, one of them upwards, would be louder on their way than
    // at both ends.
    float ArriveAtMakeUp()
    {
        const float fOld = m_fOldMakeUp * m_fOldAutoGain;
        m_fOldMakeUp = m_fMakeUp;
        m_fOldAutoGain = m_fAutoGain;
        return fOld / (m_fOldMakeUp * m_fOldAutoGain);
    }
    void SmoothNextBlock() { m_bSmooth = true; }                        // for a jump in the detector's signal
    void ScaleOldAutoGain(float fFactor) { m_fOldAutoGain *= fFactor; } // where the next block's glide begins

    // Meters: the smallest gain, and how far the limiter went below the model's own gain (1: not at all)
    void SetMeter(float fGain)
    {
        m_fMinGain = fGain;
        m_fShownGain = fGain;
        m_bMeterNew = true;
    }
    float GetMeter() const { return m_fMinGain; }
    float GetGainReduction_dB(bool bRestart);
    float GetLimiterAction(bool bRestart);
    bool TakeMeterNew() { return m_bMeterNew.Exchange(false); } // whether a block was measured since the last call

protected:
    static constexpr float kRest = 1.0f; // both meters when nothing happens

    // True: it was make-up, auto gain, clip mode or limiter
    bool SetCommonCoefficient(long lIndex, float fValue);
    void CalcRelease();
    void MeterBlock(float fMinGain);
    void MeterLargest(float fMaxGain); // in place of MeterBlock, for models that raise the level
    void MeterAction(float fAction)
    {
        if (fAction > m_fMaxAction)
            m_fMaxAction = fAction;
    }
    void ResetMeters();
    void ProcessLimiter();
    // The limiter's gain for a level relative to its threshold (1), with a knee from 4 dB below it. LimiterScale: the
    // factor from a level to that relative one.
    static float LimiterTarget(float fLevel)
    {
        const float fKnee = 1.0f - 1.0f / std::max(1.0f, 1.58f * fLevel);
        return std::min(1.0f / std::max(1.0f, fLevel), 1.0f - fKnee * fKnee);
    }
    float LimiterScale() const { return m_bLimiter ? m_fLimiterGain * m_fAutoGain * m_fMakeUp : 0.0f; }
    // LimiterScale for a block in which the threshold changes: the last sample has the new one
    struct TLimiterRamp
    {
        float m_fScale, m_fStep;
        float Next() { return m_fScale += m_fStep; }
    };
    TLimiterRamp RampLimiter();
    // For SetCurrentAttenuation: starts from the replaced model's gains
    void TakeOver(float fGain, float fAutoGain, float fMakeUp);
    void FinishBlock(); // glides if m_bSmooth asks for it, and keeps the last gain
    void LimiterGainRedCurve(float* pGains, float* pLevels, long lCount) const;
    void DoSmoothGR(float fFrom, float fTo); // overwrites the model's gains by one ramp over the block
    // Factor of a drawn curve; one level alone has none
    float Scale(long lCount) const { return lCount == 1 ? 1.0f : m_fMakeUp * m_fAutoGain; }

    float *m_pSideChain = m_pNullBuf, *m_pLimitIn = m_pNullBuf, *m_pGains = m_pDummyBuf;
    float m_fLastGain = 1.0f; // the previous block's last one
    TShared<float> m_fMakeUp{ 1.0f }, m_fAutoGain{ 1.0f }, m_fMadeUp{ 1.0f }, m_fAutoGainPoint{ 1.0f };
    TShared<float> m_fReleaseMs{ 0.0f }, m_fReleaseFactor{ 1.0f };
    TShared<float> m_fAttack{ 1.0f }, m_fRelease{ 1.0f }, m_fFastRelease{ 1.0f }; // weights per sample
    CRecompute m_NewWeights; // for the weights that follow from several parameters
    TShared<bool> m_bAutoGain{ false }, m_bLimiter{ false };
    TShared<bool> m_bSmooth{ false }; // glide over the next block, because the static curve jumped
    float m_fOldMakeUp = 1.0f, m_fOldAutoGain = 1.0f;

private:
    CRecompute m_NewAutoGain;
    TShared<float> m_fLimiterGain{ 1.0f }; // 1 / threshold
    float m_fOldLimiterGain = 1.0f;
    TShared<long> m_lClipMode{ 0 };
    long m_lOldClipMode = 0;
    float m_fLimiter = 1.0f; // the limiter's gain
    TShared<float> m_fMinGain{ 1.0f }, m_fShownGain{ 1.0f }, m_fMaxAction{ 1.0f };
    TShared<bool> m_bMeterNew{ false };
};
}
