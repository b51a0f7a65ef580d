#pragma once
#include "analysis/pitch/CepstrumAnalyzer.h"

inline namespace vxdsp {

// Finds the strongest partial in a long frame, near an expected frequency or anywhere up to 4 kHz. Unlike in other
// analysers, Analysis answers 1 when there is one; owners read GetLastFrequency.
class GaussFFT_Analyzer : public CCepstrumAnalyzer
{
public:
    GaussFFT_Analyzer(CProcData& procData, int iChannels);
    int Analysis(float& fFrequency, float* pFrame, long long llPosition) override;
    void OnReset() override { m_fLastHz = 0.0f; }
    // -1: there is sound, but no partial near the expected frequency
    float GetLastFrequency() const override { return m_fLastHz; }
    void SetSearchFrequency(float fHz) // 0: anywhere
    {
        m_fSearchHz = std::clamp(fHz, 0.0f, 0.5f * m_pProcData.m_fFs);
    }

private:
    float m_fLastHz = 0.0f, m_fSearchHz = 0.0f;
};

// Finds a partial within three bins of the expected frequency and interpolates between the complex bins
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

// Finds the lag at which the frame differs least from its delayed copy, weighted over a hundred thresholds. The range
// of frequencies does not apply.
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
    CFrameTransform m_Reversed; // the spectrum of the frame's first half, reversed in time
    CAlignedBuffer<float> m_Difference, m_Work, m_Probabilities;
};
}
