/*
 * Runs a block through a circular delay line: the frame read is interpolated with its predecessor,
 * fed back into the line along with the input, and mixed into the output.
 */
#include "effects/reverb/classic/JVDelayKernel.h"

inline namespace vxdsp {

void ZUDOrarivo_CJVDelay_Process(TJVDelayKernel const* pKernel)
{
    const TJVDelayKernel k = *pKernel;
    const size_t uSize = size_t(k.m_llSize) / sizeof(float);
    float* const pLine = k.m_pEnd - uSize;
    // m_pRead must lie within the line, while the write position is wrapped first.
    size_t uRead = size_t(k.m_pRead - pLine), uWrite = size_t(k.m_pWrite - pLine) % uSize;
    float fBefore = k.m_fBefore;
    for (uint32_t i = 0; i < k.m_uFrames; ++i) {
        const float fIn = k.m_pInput[i] + k.m_fGuard, fNow = pLine[uRead];
        const float fDelayed = fNow + k.m_fFraction * (fBefore - fNow);
        pLine[uWrite] = k.m_fFeedback * fDelayed + k.m_fInputGain * fIn;
        k.m_pOutput[i] = fDelayed + k.m_fFeedForward * fIn + k.m_fImpose * k.m_pOutput[i];
        fBefore = fNow;
        uRead = uRead + 1 < uSize ? uRead + 1 : 0;
        uWrite = uWrite + 1 < uSize ? uWrite + 1 : 0;
    }
}
}
