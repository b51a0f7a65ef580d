/*
 * Feeds overlapping frames to a neural pitch tracker and turns its latest result into an
 * analyser's frequency, peak and return value. Analysis answers 0 for a usable pitch and 1 for
 * none; its frequencies are in cycles per sample.
 */
#include "analysis/pitch/NeuralAnalyzer.h"
#include <cmath>

inline namespace vxdsp {

CNeuralAnalyzer::CNeuralAnalyzer(CProcData& procData, int iChannels)
    : CPitchTrackerBase(procData, iChannels),
      m_pTracker(INeuralPitchTracker::Create(procData, iChannels, INeuralPitchTracker::kRefineAKF))
{
    SetOrder(12);
    SetWindowMode(kRectangle);
}

void CNeuralAnalyzer::OnReset()
{
    m_fLastPeak = 0.0f;
    m_fLastLevel = -100.0f;
}
void CNeuralAnalyzer::SetLastLevelFromPower(float fPower)
{
    m_fLastLevel = fPower > 0.0f ? 10.0f * std::log10(fPower) : -1000000.0f;
}

float CNeuralAnalyzer::GetLastFrequencyAndPeak(float& fPeak) const
{
    const float fHz = m_pTracker->GetLastFrequency();
    fPeak = fHz > 0.0f ? m_pTracker->GetLastPeak() : 0.0f;
    return fHz > 0.0f ? m_pProcData.m_fFs / fHz : 1.0f;
}

int CNeuralAnalyzer::Analysis(float& fFrequency, float* pFrame, long long llPosition)
{
    // Only the samples since the last position go to the tracker: a move of 512 passes the frame's
    // last 512. This comes before the silence gate, so that quiet sound reaches the tracker too.
    const long long llNew = llPosition - m_llLastPosition;
    if (llNew > 0 && llNew <= FrameLength())
        m_pTracker->Analysis(pFrame + FrameLength() - llNew, unsigned(llNew));
    m_llLastPosition = llPosition;
    if (m_fSilenceThreshold > 0.0f && MiddlePeak(pFrame) < m_fSilenceThreshold) {
        SetLastPeak(-1.0f);
        SetLastLevelFromPower(0.0f);
        return 1;
    }
    float fPeak;
    fFrequency = 1.0f / GetLastFrequencyAndPeak(fPeak);
    SetLastPeak(fPeak);
    return !(fPeak >= m_fDiscrimination && fFrequency >= m_fMinFrequency && fFrequency <= m_fMaxFrequency);
}
}
