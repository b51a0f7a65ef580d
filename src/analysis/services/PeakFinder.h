#pragma once
#include "dsp/spectral/SpectrumAnalyzer.h"

inline namespace vxdsp {

// Finds the strongest frequency of a sound near a hint. SetHintFreq, SetSearching and NewPeak may be called on any
// thread. For callers outside the library.
class CPeakFinder : public CGen
{
public:
    // lPoints: frequencies from 20 Hz to 20 kHz; lOrder: of the FFT
    CPeakFinder(CProcData& procData, long lPoints, long lOrder);

    using CGen::Process;
    using CGen::SetInput;
    void SetInput(long lChannel, float* pBuffer) override // the second one may be missing
    {
        if (lChannel == 0 || lChannel == 1)
            m_apInputs[lChannel] = pBuffer;
    }
    void Reset() override;
    void Process() override;

    void SetHintFreq(float fHz);                        // at first 1 kHz
    void SetSearching(bool bOn) { m_bSearching = bOn; } // at first off; begin each search with Reset
    float NewPeak() const;                              // Hz; 0 until half a second was heard

private:
    CSpectrumAnalyzer m_Analyzer;
    std::vector<float> m_vFrequencies;
    CAlignedBuffer<float> m_Mono;
    float* m_apInputs[2] = {};
    TShared<bool> m_bSearching{ false };
    TShared<long> m_lNearest, m_lPeak{ -1 }, m_lHeard{ 0 }; // m_lNearest, m_lPeak: in m_vFrequencies
};
}
