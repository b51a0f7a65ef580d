#pragma once
#include "dsp/blocks/dynamics/CompressorBase.h"

inline namespace vxdsp {

// Base of the models whose detector hears the signal after the gain. It holds their common parameters and the excess
// over the threshold, with a knee.
class CFeedbackCompressor : public CCompressorBase
{
public:
    CFeedbackCompressor(CProcData& procData, float fMinAttackMs)
        : CCompressorBase(procData), m_fMinAttackMs(fMinAttackMs)
    {}

    void OnReset() override;
    long Coefficients(long lIndex, float fValue) override;
    float GetCurrentAttenuation() override { return m_fLastGain; }
    void SetCurrentAttenuation(float fGain, float fAutoGain, float fMakeUp) override;

protected:
    virtual void SetStateFor(float fGain) = 0;
    // The excess of a level over the threshold, which is 1, with the knee and times a factor that depends on the ratio
    static float Excess(float fLevel, float fKnee, float fRatioFactor)
    {
        constexpr float kFrom = 0.6151f, kTo = 1.1925f; // range of the knee
        const float f = fLevel - kFrom, fOver = std::max(0.0f, fLevel - 1.0f), fBend = f * f * f - fKnee;
        return fRatioFactor * (fLevel > kFrom && fLevel <= kTo && fBend > fOver ? fBend : fOver);
    }
    // NaN and infinite input count as silence, and others are limited: after a very loud one the gain takes long to
    // come back
    static float Level(float fScale, float fInput)
    {
        const float f = std::abs(fInput);
        return std::min(fScale * (f < 1e30f ? f : 0.0f), 1e6f);
    }
    void FinishCurve(float* pGains, float* pLevels, long lCount) const;
    void Finish(float fMinGain);
    // Processes a block, for models whose gain is a function of m_fState. fAllowance: by how much the natural logarithm
    // of that gain falls for each 1 of the state, which keeps short attacks from going too far; 0: they don't.
    template <class F> void Follow(F&& gain, float fAllowance);

    TShared<float> m_fInvThreshold{ 1.0f }, m_fKnee{ 0.0f }, m_fRatioFactor{ 0.0f };
    float m_fState = 0.0f;
    const float m_fMinAttackMs;
};

// "Vintage VCA": the smoothed excess is the reduction, 20 dB for each 1
class CCompressorSSL final : public CFeedbackCompressor
{
public:
    explicit CCompressorSSL(CProcData& procData) : CFeedbackCompressor(procData, 0.0f) {}
    using CGen::Process;
    void Process() override;
    void GainRedCurve(float* pGains, float* pLevels, long lCount) override;

private:
    void SetStateFor(float fGain) override;
};

// "Vintage FET": the smoothed excess drives a transistor, whose gain falls no lower than -19.4 dB
class CCompressorFET final : public CFeedbackCompressor
{
public:
    explicit CCompressorFET(CProcData& procData) : CFeedbackCompressor(procData, 0.2f) {}
    using CGen::Process;
    void Process() override;
    void GainRedCurve(float* pGains, float* pLevels, long lCount) override;

private:
    void SetStateFor(float fGain) override;
};

// "Vintage Opto": the excess lights a lamp in front of a resistor that reacts quickly and recovers slowly
class CCompressorOpto final : public CFeedbackCompressor
{
public:
    explicit CCompressorOpto(CProcData& procData);
    using CGen::Process;
    void Process() override;
    void OnReset() override;
    void GainRedCurve(float* pGains, float* pLevels, long lCount) override;

private:
    void SetStateFor(float fGain) override;

    const float m_fFall, m_fRise;
    float m_fResistance = 0.0f, m_fOldExcess = 0.0f;
};
}
