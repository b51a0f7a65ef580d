#pragma once
#include "dsp/blocks/dynamics/CompressorBase.h"
#include <array>

inline namespace vxdsp {

// Base of the feed-forward models whose gain is read from a table over the level; attack and release then work on the
// gain
class CTableCompressor : public CCompressorBase
{
public:
    using CCompressorBase::CCompressorBase;

    void OnReset() override;
    float GetCurrentAttenuation() override { return m_fLastGain; }
    void SetCurrentAttenuation(float fGain, float fAutoGain, float fMakeUp) override;
    void ScaleGain(float fFactor) override
    {
        CTableCompressor::SetCurrentAttenuation(fFactor * m_fLastGain, m_fOldAutoGain, m_fOldMakeUp);
    }

protected:
    virtual float Reachable(float fGain) const { return std::min(fGain, 1.0f); } // the nearest gain on the curve
    static constexpr long kLast = 1023;                                          // entry for level 1

    struct TTable
    {
        std::array<float, kLast + 2> m_a{}; // the last gain twice
        float At(float fLevel) const        // NaN reads the last one
        {
            const float p = fLevel * float(kLast);
            const float q = p < float(kLast) ? p : float(kLast);
            const int i = int(q);
            return m_a[i] + (q - float(i)) * (m_a[size_t(i) + 1] - m_a[i]);
        }
    };

    // Processes a block: the gains follow the targets that fTarget answers for each frame, in order. fRest: the gain of
    // silence.
    template <class F> void Follow(float fRest, bool bLimits, F&& fTarget);
    // Adds the limiter, make-up and auto gain to a curve
    void DrawLimited(float* pGains, float const* pLevels, long lCount) const;

    void RenewTable() { m_bNewTable.Exchange(true); } // the next block begins one, however many changes there were

    TTable m_Table; // only for the audio thread
    TShared<bool> m_bNewTable{ true };

private:
    template <bool bLimits, class F> float Follow(float fRest, F& fTarget, float& fAction);

    float m_fGain = 1.0f;
};

// "Juniper Digital": computed from threshold, ratio and knee, with a peak or RMS detector. A ratio below 1 raises
// levels above the threshold.
class CCompressorLP final : public CTableCompressor
{
public:
    explicit CCompressorLP(CProcData& procData);

    using CGen::Process;
    void Process() override;
    void OnReset() override;
    long Coefficients(long lIndex, float fValue) override;
    // Threshold in dB, ratio, attack ms, release ms, factor of the release time for levels that are hardly reduced,
    // make-up dB, knee from 0 to 1, detector (0: peak, otherwise RMS), level in dB whose reduction is made up (above 0:
    // none), sample rate (unused). Answers kOutOfRange for a threshold outside of -60 to 0 dB, which is clamped.
    long Coefficients(float fThreshold, float fRatio, float fAttack, float fRelease, float fReleaseFactor,
                      float fMakeUp, float fKnee, float fDetector, float fAutoGainPoint, float fFs);
    void GainRedCurve(float* pGains, float* pLevels, long lCount) override;
    void SetCurrentAttenuation(float fGain, float fAutoGain, float fMakeUp) override;
    void ScaleGain(float fFactor) override
    {
        CTableCompressor::SetCurrentAttenuation(fFactor * m_fLastGain, m_fOldAutoGain, m_fOldMakeUp);
    }

private:
    float Reachable(float fGain) const override;
    struct TCurve // m_fSign 1: raises levels, -1: lowers them
    {
        float m_fInvStart, m_fExponent, m_fKnee, m_fSign;
        float Gain(float fLevel) const;
    };
    TCurve Curve() const;
    template <class F> void FollowLevels(bool bLimits, F&& fLevel);
    float MakeAutoGain(float fLevel) override;

    TShared<float> m_fThreshold{ 0.0f }, m_fRatio{ 1.0f }, m_fAttackMs{ 0.0f }, m_fKnee{ 0.0f };
    TShared<bool> m_bRms{ false };
    const float m_fDetectorRelease;
    int m_iMade = 0; // finished entries of the table
    bool m_bWasRms = false;
    float m_fEnvelope = 0.0f;
};

// Three studio compressors with gains that were measured on the originals; they follow the momentary level
class CCompressorClassA final : public CTableCompressor
{
public:
    CCompressorClassA(CProcData& procData, long lVariant); // 0 to 2

    using CGen::Process;
    void Process() override;
    long Coefficients(long lIndex, float fValue) override;
    void GainRedCurve(float* pGains, float* pLevels, long lCount) override;
    void CalcRatio() { RenewTable(); } // after a new ratio position or variant

private:
    static constexpr long kRows = 50;     // 1 dB each
    float MeasuredGain(float fRow) const; // fRow: dB above the lowest measured level
    void MakeTable(float* pTable) const;

    TShared<float> m_fScale{ 1.0f }, m_fRatioPosition{ 0.0f };
    TShared<long> m_lVariant;
};
}
