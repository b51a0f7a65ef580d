#pragma once
#include "dsp/filters/FFTFilterInt.h"
#include "dsp/filters/ImpulseResponse.h"
#include "platform/Preparation.h"

inline namespace vxdsp {

// Splits each channel into bands that add up to the input again, delayed. Or, in minimum-phase mode, into the bands of
// a fourth-order Linkwitz-Riley crossover with a shorter delay. Silent until a first parameter is set. Any thread may
// set them; the filters are made aside (CPreparation), and all bands change together.
class CLinearPhaseCrossover : public CGen
{
public:
    CLinearPhaseCrossover(CProcData& procData, long lChannels, long lBands);

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override { m_Filter.SetInput(lChannel, pBuffer); }
    void SetOutputForBand(long lChannel, long lBand, float* pBuffer)
    {
        m_Filter.SetOutputForBand(lChannel, lBand, pBuffer);
    }
    void Reset() override
    {
        m_Design.FinishOffline();
        m_Filter.Reset();
    }
    void Process() override
    {
        m_Design.FinishOffline();
        m_Filter.Process();
    }

    void SetFrequencyForIdx(int iBoundary, float fHz); // boundary i lies between the bands i and i + 1
    void SetSlopeForIdx(int iBoundary, float fSlope);  // linear phase: above 0 to 1, 12 to 24 dB per octave
    void SetGainForIdx(int iBand, float fGain);        // minimum phase: linear
    void SetMinPhase(bool bMinPhase);
    bool MinPhase() const { return m_bMinPhase; }
    float FrequencyForIdx(int i) const { return At(m_vFrequency, i); }
    float SlopeForIdx(int i) const { return At(m_vSlope, i); }
    float GainForIdx(int i) const { return At(m_vGain, i); }
    long GetDelay() const { return DelayAt(m_pProcData.m_fFs, m_bMinPhase); }
    static long DelayAt(float fFs, bool bMinPhase); // frames

private:
    static long OrderForFs(float fFs) { return fFs < 60000.0f ? 10 : fFs < 120000.0f ? 11 : 12; }
    static float At(const std::vector<TShared<float>>& v, int i)
    {
        return i >= 0 && size_t(i) < v.size() ? v[i].Get() : 0.0f;
    }
    void Set(std::vector<TShared<float>>& v, int i, float fValue);
    void Design();
    void DesignLinearPhase();
    void DesignMinPhase();

    const long m_lBands;
    CFFTFilterInt m_Filter;
    std::vector<TShared<float>> m_vFrequency, m_vSlope, m_vGain;
    TShared<bool> m_bMinPhase{ false };

    // The members of the thread that designs
    CImpulseResponse m_IR;
    std::vector<CAlignedBuffer<float>> m_vBandIRs;
    std::vector<float*> m_vpBandIRs;
    std::vector<float> m_vLeft, m_vMags;        // linear phase
    std::vector<std::complex<double>> m_vAbove; // minimum phase
    std::vector<std::complex<float>> m_vBand;
    CPreparation m_Design{ [this] { Design(); } }; // last, so that it ends first
};
}
