#pragma once
#include "dsp/spectral/FFTConvolution.h"

inline namespace vxdsp {

// Long impulse responses at a latency of 128 frames: short partitions for the beginning, long ones for the rest. The
// result is added to what the outputs hold. Responses may be loaded while Process runs.
class CConvolverCell : public CGen
{
public:
    CConvolverCell(CProcData& procData, int iOutputs); // std::invalid_argument for a context without frames

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(float* pBuffer) override;
    void SetOutput(long lIndex, float* pBuffer) override;
    void Process() override;
    long GetLatency() override { return m_Head.GetLatency(); }

    float* Input() const { return m_pInput; }
    float* Output(int iIndex) const { return m_vOutputs[iIndex]; }
    long Latency() { return m_Head.GetLatency(); }

    // PrepareForIR allocates memory for the longest response, then PutIR loads each output's. 1: there isn't enough
    // memory, and the outputs stay silent.
    long PrepareForIR(unsigned long uLength);
    void PutIR(float* pIR, unsigned long uLength, int iOutput);
    void ResetWithSize(long lSize);
    void TickleMemory();

private:
    unsigned long Split() { return (unsigned long)(m_Tail.GetLatency() - m_Head.GetLatency()); }

    float* m_pInput = m_pNullBuf;
    std::vector<float*> m_vOutputs;
    CFFTConvolution m_Head, m_Tail;
    size_t m_uStride;
    CAlignedBuffer<float> m_Buffers; // per output one for m_Head and one for m_Tail
};
}
