#pragma once
#include "analysis/pitch/CepstrumAnalyzer.h"
#include "dsp/spectral/Autocorrelation.h"
#include <memory>

inline namespace vxdsp {

class INeuralPitchTracker;

// The standard pitch analyser: the strongest peak of the autocorrelation is the period. In neural mode a pitch model
// (INeuralPitchTracker) finds the pitch instead.
class CAKF_Analyzer : public CCepstrumAnalyzer
{
public:
    enum akfMode : int { kAutocorrelation, kNeural };

    CAKF_Analyzer(CProcData& procData, int iChannels, akfMode eMode = kAutocorrelation);
    ~CAKF_Analyzer() override;

    void OnReset() override;
    int Analysis(float& fFrequency, float* pFrame, long long llPosition) override;
    void OnSetOrder(int iOrder, bool bChanged) override;
    void TickleMemory() override
    {
        CPitchTrackerBase::TickleMemory();
        m_Autocorrelation.TickleMemory();
    }
    float GetLastPeak() const override { return m_fLastPeak; }
    void SetLastPeak(float f) override { m_fLastPeak = f; }
    float GetLastLevel() const override { return m_fLastLevel; }
    void SetLastLevelFromPower(float fPower) override;

    void SetDiscrimination(float f); // how clear a pitch has to be; 1: as usual. Not for neural mode.
    void SetOfflineProcessing(bool bOffline);
    long Latency() const; // frames

    // The period in an autocorrelation with iLags lags; fPeak: how high its peak is. In neural mode DetectPeriod
    // answers the model's last period and confidence instead.
    float DetectPeriod(float const* pCorrelation, int iLags, float& fPeak);
    float DetectPeriodAKF(float const* pCorrelation, int iLags, float& fPeak);

private:
    float Detect(float const* pCorrelation, int iStart, int iLags, float& fPeak);
    void FeedTracker(float const* pFrame, long long llPosition);

    CAutocorrelation m_Autocorrelation;
    CAlignedBuffer<float> m_WindowCorrelation;
    float m_fDiscrimination = 0.45f, m_fLastPeak = 0.0f, m_fLastLevel = -100.0f;
    long long m_llLastPosition = 0;
    std::unique_ptr<INeuralPitchTracker> m_pTracker; // in neural mode
};
}
