#pragma once
#include "dsp/spectral/FFTConvolution.h"
#include <memory>

inline namespace vxdsp {

// Crossfades, sample by sample, between the convolutions with several sets of impulse responses. A modulation from 0 to
// 1 moves through the sets; a set that it leaves rings out and then costs nothing. SetIR mustn't run at the same time
// as Process. For callers outside the library.
class CDynamicConvolver : public CGen
{
public:
    enum eMode : int32_t {};

    // At least 2 sets, else std::invalid_argument
    CDynamicConvolver(CProcData& procData, int iSets, eMode eMode, int iInputs, int iOutputs);

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lIndex, float* pBuffer) override;
    void SetOutput(long lIndex, float* pBuffer) override;
    void SetModulation(long, float* pBuffer) override { m_pModulation = pBuffer; } // one value per control block
    void Reset() override;
    void Process() override;
    long GetLatency() override { return kHop; }
    void SetIR(float** ppIR, int iCount, int, int iSet, int iLength); // a response per output, the same for all inputs
    void TickleMemory();

private:
    static constexpr long kFFTOrder = 7, kHop = 64;

    struct TSet
    {
        std::vector<std::unique_ptr<CFFTConvolution>> vConvolutions; // one per input
        float fCentre = 0.0f;
        long lTail = 0, lRemaining = 0; // frames for which the set rings out; frames left of them
    };

    std::vector<TSet> m_vSets;
    float m_fSlope; // slope of a set's weight on both sides of its centre
    std::vector<float*> m_vInputs, m_vOutputs;
    // Copies of inputs, which the outputs may overwrite; results of one convolution
    std::vector<CAlignedBuffer<float>> m_vCopies, m_vWet;
    CAlignedBuffer<float> m_Ramp, m_Weighted;
    float* m_pModulation = nullptr;
    float m_fLast = 0.0f;
};
}
