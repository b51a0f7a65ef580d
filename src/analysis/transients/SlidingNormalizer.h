#pragma once
#include "dsp/blocks/SumBuffer.h"
#include "framework/Gen.h"
#include <vector>

inline namespace vxdsp {

// Gives every channel the same level everywhere: the output is the sum of overlapping windows, each scaled to the same
// peak. It comes one window late. For callers outside the library.
class CSlidingNormalizer final : public CGen
{
public:
    CSlidingNormalizer(CProcData& procData, int iChannels, int iWindow); // at least 2 frames

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override { m_vInputs[lChannel] = pBuffer; }
    void SetOutput(long lChannel, float* pBuffer) override { m_vOutputs[lChannel] = pBuffer; }
    void Reset() override;
    void Process() override; // does nothing while a buffer is missing
    long GetLatency() override { return m_lWindow; }
    void SetHopFrames(int iHop); // from window to window; half a window at first

private:
    void AddWindow(long lOffset);

    long m_lWindow, m_lHop;
    long m_lFill; // frames of the window that is being collected
    float m_fGain = 1.0f;
    CSumBuffer m_Sum;
    std::vector<float*> m_vInputs, m_vOutputs, m_vScaledPointers;
    std::vector<std::vector<float>> m_vFrames, m_vScaled;
    std::vector<float> m_vHann;
};
}
