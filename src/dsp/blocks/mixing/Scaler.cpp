/*
 * Applies a gain to one or two channels, gliding from control block to control block. Process
 * builds a target from one value of each connected modulation buffer per block, then ramps to it
 * from m_fGain, which carries the gain over between blocks and calls. After Reset the next block
 * starts from 0.
 */
#include "dsp/blocks/mixing/Scaler.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

void CScaler::SetInput(long lIndex, float* pBuffer)
{
    if (lIndex == 0 || lIndex == 1)
        m_apIn[lIndex] = In(pBuffer);
}

void CScaler::SetOutput(long lIndex, float* pBuffer)
{
    // Output 1 keeps the plain pointer, so null stays null and selects the mono path in Process.
    if (lIndex == 0)
        m_apOut[0] = Out(pBuffer);
    else if (lIndex == 1)
        m_apOut[1] = pBuffer;
}

void CScaler::SetModulation(long lIndex, float* pBuffer)
{
    if (lIndex >= 0 && lIndex < 3)
        m_apMod[lIndex] = pBuffer;
}

void CScaler::Process()
{
    if (!GetUsed())
        return;
    const float fDepth = m_fDepth;
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    for (long k = 0, lFrom = 0; lFrom < lFrames; ++k, lFrom += lBlock) {
        float fTarget = m_apMod[0] ? m_apMod[0][k] : 1.0f;
        if (m_apMod[1])
            fTarget /= m_apMod[1][k] + 1e-10f;
        if (fDepth != 1.0f)
            fTarget = std::pow(fTarget, fDepth);
        if (m_apMod[2])
            fTarget *= m_apMod[2][k];
        const long lLength = std::min(lBlock, lFrames - lFrom);
        const float fStep = (fTarget - m_fGain) / float(lLength);
        // The first frame is already one step on, so the last reaches the target: from 0 to 1 in 4
        // frames gives 0.25, 0.5, 0.75, 1.
        float fFirst = m_fGain + fStep;
        if (m_apOut[1])
            Vec::RampMulStereo(m_apIn[0] + lFrom, m_apIn[1] + lFrom, fFirst, fStep, m_apOut[0] + lFrom,
                               m_apOut[1] + lFrom, Vec::TLen(lLength));
        else
            Vec::RampMul(m_apIn[0] + lFrom, fFirst, fStep, m_apOut[0] + lFrom, Vec::TLen(lLength));
        m_fGain = fTarget;
    }
}
}
