/*
 * Runs one-pole smoothing on input plus offset, with separate states for the control and audio
 * outputs. SetTime derives a weight for either rate, and Process moves each connected output's
 * state by that share of its distance to the target. The target is read once per control block, so
 * the audio output smooths a staircase.
 */
#include "dsp/oscillators/modulation/RCSmoother.h"
#include "framework/ControlSteps.h"
#include <algorithm>

inline namespace vxdsp {

void CRCSmoother::SetOutput(long lIndex, float* pBuffer)
{
    if (lIndex == 0)
        m_pControlOutput = pBuffer;
    else if (lIndex == 1)
        m_pAudioOutput = pBuffer;
}

void CRCSmoother::SetTime(float fTime)
{
    m_fControlWeight = WeightOfTime(m_pProcData, fTime);
    m_fAudioWeight = SmoothingWeight(fTime, m_pProcData.m_fFs);
}

void CRCSmoother::Reset()
{
    if (m_lResetMode == 0 || m_lResetMode == 1)
        m_fCtlValue = m_fAudioValue = m_lResetMode == 0 ? m_fOffset : m_fResetValue;
}

void CRCSmoother::Process(long lStride, long lOffset, ICGen** ppNodes)
{
    lOffset = RunGroup(lStride, lOffset, ppNodes);
    if (!GetUsed())
        return;
    const TControlSteps steps(m_pProcData);
    const float fOffset = m_fOffset, fWeight = m_fAudioWeight;
    // An output on the dummy buffer counts as unconnected, and its state then stands still.
    const bool bControl = m_pControlOutput && m_pControlOutput != m_pDummyBuf,
               bAudio = m_pAudioOutput && m_pAudioOutput != m_pDummyBuf;
    for (long j = 0, lFrame = 0; j < steps.m_lCount; ++j) {
        const long lAt = lOffset + j * lStride;
        const float fTarget = m_pInput ? fOffset + m_pInput[lAt] : fOffset;
        // The 1e-10 keeps a state that decays towards 0 out of the denormal range.
        if (bControl)
            m_pControlOutput[lAt] = m_fCtlValue +=
                WeightOfShare(m_fControlWeight, steps.Share(j)) * (fTarget - m_fCtlValue + 1e-10f);
        if (bAudio)
            for (const long lEnd = std::min(lFrame + m_pProcData.m_lControlBlockSize, m_pProcData.m_lFrames);
                 lFrame < lEnd; ++lFrame)
                m_pAudioOutput[lOffset + lFrame * lStride] = m_fAudioValue +=
                    fWeight * (fTarget - m_fAudioValue + 1e-10f);
    }
}
}
