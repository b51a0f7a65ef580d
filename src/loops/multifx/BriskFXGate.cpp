/*
 * Turns the steps of up to three lanes into one gain per control block and scales the sound with
 * ramps between these gains. GainAt combines the lanes in the order of their indices, and Process
 * fades to its result from the gain held when a lane last changed. SetModulation and SetGateMode
 * start that fade by setting m_fOldGain and m_fOldShare together.
 */
#include "loops/multifx/BriskFXGate.h"
#include "framework/ControlSteps.h"
#include <utility>

inline namespace vxdsp {

static constexpr float kTakeOverMs = 10.0f;

void CBriskFXGate::SetModulation(long lIndex, float* pBuffer)
{
    if (lIndex < 0 || lIndex >= 2 * kLanes)
        return;
    TLane& lane = m_aLanes[lIndex % kLanes];
    if (lIndex >= kLanes) {
        lane.m_pDepth = In(pBuffer);
    } else if (lane.m_pSteps != pBuffer) {
        // Only a different steps buffer starts a fade; setting the same one again has no effect.
        lane.m_pSteps = pBuffer;
        m_fOldGain = m_Gain.Value();
        m_fOldShare = 1.0f;
    }
}

void CBriskFXGate::SetGateMode(long lMode, long lLane)
{
    if (lLane < 0 || lLane >= kLanes || m_aLanes[lLane].m_lMode == lMode)
        return;
    m_aLanes[lLane].m_lMode = lMode;
    m_fOldGain = m_Gain.Value();
    m_fOldShare = 1.0f;
}

// The mode of the first lane that has steps decides whether the gate is open or closed to begin with
float CBriskFXGate::GainAt(long lBlock) const
{
    float fGain = 1.0f;
    bool bFirst = true;
    for (TLane const& lane : m_aLanes) {
        if (!lane.m_pSteps)
            continue;
        const float fStep = std::clamp(lane.m_pSteps[lBlock], 0.0f, 1.0f), fDepth = lane.m_pDepth[lBlock];
        // With depth 0.5, a step of 0 leaves 1 - 0.5 * 1 = 0.5 of the gain. With depth -1, a step
        // of 1 closes the gate fully.
        if (lane.m_lMode == kClosesWithLow)
            fGain *= fDepth >= 0.0f ? 1.0f - fDepth * (1.0f - fStep) : 1.0f + fDepth * fStep;
        else
            fGain = (bFirst ? 0.0f : fGain) + (fDepth >= 0.0f ? fDepth * fStep : -fDepth * (1.0f - fStep));
        bFirst = false;
    }
    return std::clamp(fGain, 0.0f, 1.0f);
}

void CBriskFXGate::Process()
{
    const bool bConnected = m_aLanes[0].m_pSteps || m_aLanes[1].m_pSteps || m_aLanes[2].m_pSteps;
    if (m_bStarts)
        m_fOldShare = 0.0f;
    // After the last lane has left, processing goes on until the fade is over and the gain is
    // exactly 1, so the sound doesn't jump.
    if (!GetUsed() || (!bConnected && m_fOldShare == 0.0f && (m_bStarts || m_Gain.Value() == 1.0f))) {
        m_Gain.JumpTo(1.0f);
        m_bStarts = false;
        return;
    }
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    const TControlSteps steps(m_pProcData);
    // The share lost per control block: 64 frames at 48 kHz give 64000 / 480000, about 0.13, so
    // the fade takes 8 blocks.
    const float fTakeOver = 1000.0f * float(lBlock) / (kTakeOverMs * m_pProcData.m_fFs);
    for (long k = 0, lFrom = 0; k < steps.m_lCount; ++k, lFrom += lBlock) {
        const long n = std::min(lBlock, lFrames - lFrom);
        m_fOldShare = std::max(m_fOldShare - fTakeOver * steps.Share(k), 0.0f);
        const float fNew = GainAt(k), fGain = fNew + m_fOldShare * (m_fOldGain - fNew);
        // The first block after Reset begins at its own gain rather than ramping from an outdated
        // one.
        if (std::exchange(m_bStarts, false))
            m_Gain.JumpTo(fGain);
        const TRamp ramp = m_Gain.To(fGain, n);
        for (long c = 0; c < m_lChannels; ++c)
            ramp.Scale(m_apIn[c] + lFrom, m_apOut[c] + lFrom, n);
    }
}
}
