#pragma once
#include "framework/Gen.h"
#include <vector>

inline namespace vxdsp {

// The largest magnitude in all channels over the last frames, up to and including each one.
// For callers outside the library.
class CSlidingWindowMaximum final : public CGen
{
public:
    CSlidingWindowMaximum(CProcData& procData, long lChannels, long lMaxWindow);

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override;
    void SetOutput(long lIndex, float* pBuffer) override { m_pOutput = lIndex == 0 ? pBuffer : m_pOutput; }
    void Reset() override;
    void Process() override;

    void SetWindowFrames(int iFrames); // at least 1; below 0 nothing changes
    void SetWindowTime_ms(float fMs) { SetWindowFrames(int(fMs * 0.001f * m_pProcData.m_fFs)); }

private:
    long m_lMaxWindow, m_lWindow = 1;
    std::vector<float*> m_vInputs;
    float* m_pOutput = nullptr;
    std::vector<float> m_vMagnitudes, m_vMaxima; // the longest window's, then the block's
};
}
