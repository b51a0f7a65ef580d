#pragma once
#include "analysis/pitch/CepstrumAnalyzer.h"

// The frequency of the strongest partial, near an expected one or anywhere up to 4 kHz, from a long frame. Analysis
// answers 1 when there is one; owners read GetLastFrequency.
class GaussFFT_Analyzer : public CCepstrumAnalyzer
{
public:
    GaussFFT_Analyzer(CProcData& procData, int iChannels);
    int Analysis(float& fFrequency, float* pFrame, long long llPosition) override;
    void OnReset() override { m_fLastHz = 0.0f; }
    float GetLastFrequency() const override { return m_fLastHz; } // -1: none near the expected one, though it sounds
    void SetSearchFrequency(float fHz)                            // 0: anywhere
    {
        m_fSearchHz = std::clamp(fHz, 0.0f, 0.5f * m_pProcData.m_fFs);
    }

private:
    float m_fLastHz = 0.0f, m_fSearchHz = 0.0f;
};

// The frequency of a partial that lies within three bins of the expected one, from the phases too
class ComplexQuadraticPeakInterpolator : public CCepstrumAnalyzer
{
public:
    ComplexQuadraticPeakInterpolator(CProcData& procData, int iChannels);
    int Analysis(float& fFrequency, float* pFrame, long long llPosition) override;
    float GetLastFrequency() const override { return std::max(m_fLastHz, 0.0f); }
    float GetLastNormalizedFrequency() const { return GetLastFrequency() / m_pProcData.m_fFs; }
    void SetWindowMode(eWindowMode) override {} // always a rectangle

    float m_fSearchHz = 0.0f; // set by the owner

private:
    float m_fLastHz = -1.0f; // -1: none
};

// The lag at which a sound differs least from itself, weighed over a hundred thresholds. The range of frequencies does
// not apply.
class CPYinPitchTracker : public CCepstrumAnalyzer
{
public:
    CPYinPitchTracker(CProcData& procData, int iChannels, float fThreshold, eWindowMode eMode);
    int Analysis(float& fFrequency, float* pFrame, long long llPosition) override;
    void OnSetOrder(int iOrder, bool bChanged) override;
    float GetLastFrequency() const override { return std::max(m_fLast, 0.0f) * m_pProcData.m_fFs; }

private:
    void Difference(float const* pFrame);
    long LikeliestLag(float& fProbability);

    const float m_fThreshold;   // probability that a pitch needs
    float m_fLast = -1.0f;      // cycles per sample; -1: none
    CFrameTransform m_Reversed; // of the frame's first half
    CAlignedBuffer<float> m_Difference, m_Work, m_Probabilities;
};
