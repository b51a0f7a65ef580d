/*
 * Convolves one input with an impulse response for each output and adds the results to what the
 * outputs already hold. The first Split() samples of a response go to m_Head and the rest to
 * m_Tail; both run on every block, and Process sums them. PrepareForIR has to come before PutIR,
 * as it readies both parts for the length and resets them.
 */
#include "dsp/spectral/ConvolverCell.h"
#include <algorithm>
#include <stdexcept>

inline namespace vxdsp {

CConvolverCell::CConvolverCell(CProcData& procData, int iOutputs)
    : CGen(procData), m_vOutputs(size_t(std::max(iOutputs, 0)), m_pDummyBuf), m_Head(procData), m_Tail(procData),
      m_uStride(size_t(procData.m_lMaxFrames))
{
    if (!procData.m_lMaxFrames)
        throw std::invalid_argument("CConvolverCell: buffer size issue");
    m_Head.BasicSetup(8, iOutputs);
    m_Tail.BasicSetup(13, iOutputs);
    // Each output has two blocks, head then tail: with m_uStride = 512, output 1 has its head at
    // 1024 and its tail at 1536.
    m_Buffers.Allocate(2 * m_uStride * m_vOutputs.size());
    for (size_t o = 0; o < m_vOutputs.size(); ++o) {
        m_Head.SetOutput(long(o), m_Buffers.data() + 2 * o * m_uStride);
        m_Tail.SetOutput(long(o), m_Buffers.data() + (2 * o + 1) * m_uStride);
    }
}

void CConvolverCell::SetInput(float* pBuffer)
{
    m_pInput = In(pBuffer);
    m_Head.SetInput(0, m_pInput);
    m_Tail.SetInput(0, m_pInput);
}

void CConvolverCell::SetOutput(long lIndex, float* pBuffer)
{
    if (lIndex >= 0 && lIndex < long(m_vOutputs.size()))
        m_vOutputs[lIndex] = Out(pBuffer);
}

long CConvolverCell::PrepareForIR(unsigned long uLength)
{
    // The tail's length is computed with signed numbers, as it is negative for a response shorter
    // than Split(). If either part fails, both go back to length 0 and the answer is 1.
    if (m_Head.PrepareIR_Memory(long(std::min(Split(), uLength))) ||
        m_Tail.PrepareIR_Memory(long(uLength) - long(Split()))) {
        m_Head.PrepareIR_Memory(0);
        m_Tail.PrepareIR_Memory(0);
        return 1;
    }
    m_Head.Reset();
    m_Tail.Reset();
    return 0;
}

void CConvolverCell::PutIR(float* pIR, unsigned long uLength, int iOutput)
{
    const unsigned long uHead = std::min(Split(), uLength);
    const auto put = [=](CFFTConvolution& part, float* p, long lLeft) {
        // One call takes a hop at most: with a hop of 256, 600 samples go in as 256, 256 and 88.
        const long lHop = part.GetLatency();
        for (; lLeft > 0; lLeft -= lHop, p += lHop)
            part.XformImpulseResponse(p, iOutput, false, std::min(lLeft, lHop));
    };
    put(m_Head, pIR, long(uHead));
    put(m_Tail, pIR + uHead, long(uLength - uHead));
}

void CConvolverCell::ResetWithSize(long lSize)
{
    m_Head.ResetWithSize(lSize);
    m_Tail.ResetWithSize(lSize);
}

void CConvolverCell::TickleMemory()
{
    m_Head.TickleMemory();
    m_Tail.TickleMemory();
}

void CConvolverCell::Process()
{
    m_Head.Process();
    m_Tail.Process();
    const long lFrames = long(m_pProcData.m_lFrames);
    for (size_t o = 0; o < m_vOutputs.size(); ++o) {
        const float* const pHead = m_Buffers.data() + 2 * o * m_uStride;
        const float* const pTail = pHead + m_uStride;
        float* const pOut = m_vOutputs[o];
        // lFrames must not exceed m_uStride, or a head would run into its tail.
        for (long i = 0; i < lFrames; ++i)
            pOut[i] += pHead[i] + pTail[i];
    }
}
}
