#pragma once
#include "analysis/pitch/NeuralPitchTracker.h"
#include "analysis/pitch/PitchTrackerBase.h"

inline namespace vxdsp {

// Makes the pitch model an analyser like the others, with frames, notes and the same outputs, but without the level.
// For callers outside the library.
class CNeuralAnalyzer : public CPitchTrackerBase
{
public:
    CNeuralAnalyzer(CProcData& procData, int iChannels);
    int Analysis(float& fFrequency, float* pFrame, long long llPosition) override;
    void OnReset() override;
    float GetLastPeak() const override { return m_fLastPeak; }
    void SetLastPeak(float f) override { m_fLastPeak = f; }
    float GetLastLevel() const override { return m_fLastLevel; }
    void SetLastLevelFromPower(float fPower) override;
    void SetDiscrimination(float f) { m_fDiscrimination = std::clamp(0.45f * f, 0.0f, 1.0f); }
    float GetLastFrequencyAndPeak(float& fPeak) const; // the period in samples; 1 when there is none
    long Latency() const { return FrameLength() / 2; }

    float m_fSilenceThreshold = 0.0f; // set by owners; 0: no gate

private:
    float m_fLastPeak = 0.0f, m_fLastLevel = -100.0f, m_fDiscrimination = 0.45f;
    long long m_llLastPosition = 0;
    std::unique_ptr<INeuralPitchTracker> m_pTracker;
};
}
