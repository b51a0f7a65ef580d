#pragma once
#include "analysis/pitch/FrameTransform.h"
#include "analysis/pitch/PitchTrackerBase.h"

inline namespace vxdsp {

// Finds the period as a peak of the cepstrum, and checks it against the other strong peaks. Base of the analysers that
// need a spectrum too.
class CCepstrumAnalyzer : public CPitchTrackerBase
{
public:
    CCepstrumAnalyzer(CProcData& procData, int iChannels) : CPitchTrackerBase(procData, iChannels) {}

    int Analysis(float& fFrequency, float* pFrame, long long llPosition) override;
    void OnSetOrder(int iOrder, bool bChanged) override
    {
        if (bChanged)
            m_Transform.SetOrder(iOrder);
    }
    void TickleMemory() override;
    long Latency() const { return FrameLength() / 2; }

    // Finds the strongest partial between two frequencies, in cycles per sample; below 0: from the first bin on, up to
    // 500 Hz. With bCountHarmonics the peaks below it tell which harmonic it is, and the frequency is that of the
    // fundamental. True: there is none.
    bool FFT_Search(float& fFrequency, float const* pFrame, bool bCountHarmonics, float fLow, float fHigh);

    // Set by owners
    float m_fCepstrumMargin = 12.0f;  // how far below the loudest a bin still counts; 1 is 3 dB
    float m_fSilenceThreshold = 0.0f; // magnitude; 0: no gate. Only some derived analysers have one
    long m_lRegions = 8;              // groups of neighbouring loud bins that count, from the lowest on

protected:
    bool IsSilent(float const* pFrame) const
    {
        return m_fSilenceThreshold > 0.0f && MiddlePeak(pFrame) < m_fSilenceThreshold;
    }
    CFrameTransform m_Transform;

private:
    void FlattenSpectrum();
    long FindLag(float const* pCepstrum, long lLags) const; // 0: none
};
}
