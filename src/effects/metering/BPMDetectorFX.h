#pragma once
#include "analysis/transients/BPMDetector.h"
#include "framework/BasicFX.h"

inline namespace vxdsp {

// Listens to the first channel for its tempo
class CBPMDetectorFX final : public CBasicFX
{
public:
    CBPMDetectorFX(float fFs, long lChannels);

    void Reset() override { m_Detector.Reset(); }
    long OnProcess(TProcessInfo* pInfo) override;

    // Any thread
    void ResetHistory() { m_bForget = true; } // before the next block
    float GetBPM() const { return m_fBPM; }   // 0: none
    float GetConfidence() const { return m_fConfidence; }
    long GetState() const; // CBPMDetector::EState

private:
    CProcData m_ProcData;
    CBPMDetector m_Detector;
    TShared<bool> m_bForget{ false };
    // The detector's readings, set after each block
    TShared<float> m_fBPM{ 0.0f }, m_fConfidence{ 0.0f };
    TShared<long> m_lState{ CBPMDetector::kNoSignal };
    TShared<double> m_dLastBeat{ 0.0 }; // clock time in seconds at which the detector last knew a recent beat
};
}
