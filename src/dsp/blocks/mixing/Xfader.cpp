/*
 * Crossfades linearly between two inputs, with the position read per frame or per control block.
 * Process takes from RunGroup the offset at which its data starts, then hands Blend a function
 * that supplies the position for each index, so the modes share one loop. The stride is the
 * distance between successive values of one signal, 1 for plain buffers.
 */
#include "dsp/blocks/mixing/Xfader.h"
#include <algorithm>

inline namespace vxdsp {

void CXfader::SetInput(long lIndex, float* pBuffer)
{
    if (lIndex == 0 || lIndex == 1)
        m_apIn[lIndex] = In(pBuffer);
}

void CXfader::SetOutput(long lIndex, float* pBuffer)
{
    if (lIndex == 0)
        m_pOutput = Out(pBuffer);
}

void CXfader::SetModulation(long lIndex, float* pBuffer)
{
    if (lIndex == 0)
        m_pPosition = In(pBuffer);
}

// `position(i)` tells where between a and b frame i lies
template <class F>
static void Blend(const float* pA, const float* pB, float* pOut, long lStride, long lFrames, F&& position)
{
    const auto blend = [&](long lStep) {
        for (long i = 0; i < lFrames; ++i) {
            const float x = position(i);
            pOut[i * lStep] = pA[i * lStep] * (1.0f - x) + x * pB[i * lStep];
        }
    };
    if (lStride == 1)
        blend(1); // the compiler vectorises this copy
    else
        blend(lStride);
}

void CXfader::Process(long lStride, long lCount, ICGen** ppNodes)
{
    if (!GetUsed())
        return;
    const long lOffset = RunGroup(lStride, lCount, ppNodes);
    const float *pA = m_apIn[0] + lOffset, *pB = m_apIn[1] + lOffset, *pPos = m_pPosition + lOffset;
    float* pOut = m_pOutput + lOffset;
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize, lMode = m_lMode;
    // In mode 0 all three signals hold one value per block, so the count is rounded up: 10 frames
    // in blocks of 4 give 3 values.
    if (lMode == 0 || lMode == 2)
        Blend(pA, pB, pOut, lStride, lMode ? lFrames : (lFrames + lBlock - 1) / lBlock,
              [=](long i) { return pPos[i * lStride]; });
    else if (lMode == 1)
        for (long k = 0, lFrom = 0; lFrom < lFrames; ++k, lFrom += lBlock)
            Blend(pA + lFrom * lStride, pB + lFrom * lStride, pOut + lFrom * lStride, lStride,
                  std::min(lBlock, lFrames - lFrom), [x = pPos[k * lStride]](long) { return x; });
}
}
