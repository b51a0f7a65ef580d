#pragma once
#include "dsp/spectral/FFTConvolution.h"
#include "dsp/spectral/UpDownSampler.h"
#include "framework/ProcData.h"
#include <memory>
#include <vector>

inline namespace vxdsp {

// Plays a mono sound through one of several long responses. Springs carry no high tones, so it works at 40 kHz at most;
// short partitions for the beginning keep it quick, long ones for the rest keep it cheap.
class CSpringConvolver
{
public:
    CSpringConvolver(CProcData& procData, long lSlots, long lMaxLength); // frames of a response, at the inner rate

    float InnerRate() const { return m_pProcData->m_fFs; }
    // Any time: the audio thread plays as much of a response as is loaded
    void Load(long lSlot, std::vector<float> vResponse); // at the inner rate

    // All responses, for other convolvers with as many slots and the same inner rate. After Share or Borrow, Load does
    // nothing.
    struct TShared
    {
        std::shared_ptr<CFFTConvolution::TResponses const> m_pHead, m_pTail;
    };
    std::shared_ptr<TShared const> Share();
    void Borrow(std::shared_ptr<TShared const> pShared);

    // The audio thread
    void Select(long lSlot); // keeps the earlier input, which Reset clears
    void Reset();
    float* Buffer() { return m_Outer.data(); } // holds the input, and after Process the output
    void Process();
    void TickleMemory();

private:
    std::unique_ptr<CProcData> m_pInnerData; // only if the inner rate is lower, like the samplers
    CProcData* m_pProcData;                  // what the convolvers use
    std::unique_ptr<CDownSampler> m_pDown;
    std::unique_ptr<CUpSampler> m_pUp;
    std::unique_ptr<CFFTConvolution> m_pHead, m_pTail;
    std::shared_ptr<TShared const> m_pShared;
    long m_lSlots, m_lMaxLength, m_lHeadLength;
    CAlignedBuffer<float> m_Outer, m_Inner, m_Head;
};

// A response at another rate. Within 1 % it stays as it is.
std::vector<float> SpringAtRate(const float* pResponse, long lLength, float fRate, float fNewRate);
}
