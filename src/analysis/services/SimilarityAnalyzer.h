#pragma once
#include "analysis/services/FilterBank.h"
#include "dsp/spectral/Goertzel.h"
#include <memory>

inline namespace vxdsp {

// How different two equally long sounds are, window by window, from 0 to 1: by their highest samples, by the peaks of
// their bands and by their powers at single frequencies. For callers outside the library.
class CSimilarityAnalyzer : public CGen
{
public:
    CSimilarityAnalyzer(CProcData& procData, bool bPeaks, int iBands, int iResonators);

    // Both buffers belong to the caller. The window is rounded down to a multiple of 16 frames.
    void SetBufferInfo(float* pA, float* pB, float fWindowSeconds, long long llFrames);
    void SetFilterBankFrequencyRange(float fLow, float fHigh);
    void SetGoertzelFrequencyRange(float fLow, float fHigh);
    void SetFrequencyRanges(float fLow, float fHigh); // at first 100 Hz and 10 kHz
    void SetGoertzelFrequency(int iResonator, float fHz);
    void Reset() override;

    // Takes the current block of the CProcData, whose position is the one in both buffers. True: a window is complete;
    // otherwise there is no difference yet.
    bool CalcDiff(float& fDifference);
    bool Calc(float& fSimilarity);
    float CalcCompleteDiff(); // of the whole sounds: the mean; a last piece shorter than a window counts as equal
    float CalcComplete();

    float PhaseCancelBuffers() const; // the largest difference of two samples
    bool PhaseCancelBuffersWithTolerance(float fTolerance) const;

    long GetHopSize() const { return long(m_pProcData.m_lMaxFrames); }
    long GetWindow() const { return m_lWindow; }

private:
    // One of the two sounds and its measurements
    struct TSide
    {
        const float* m_pSound = nullptr;
        std::vector<float> m_vWindow, m_vBands, m_vPowers;
        std::unique_ptr<CFilterBank> m_pBank;
        std::unique_ptr<CGoertzel> m_pResonators;
    };
    long Collect(float& fSum);
    void Measure(TSide& side);

    const bool m_bPeaks;
    TSide m_aSides[2];
    long long m_llFrames = 0;
    long m_lWindow = 0, m_lFilled = 0;
};
}
