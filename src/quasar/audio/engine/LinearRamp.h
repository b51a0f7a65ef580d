#pragma once
#include "quasar/Types.h"

namespace QuasarAudioLib2 {

// A control value that reaches each new target in the same time
struct LinearRamp
{
    // fSeconds: time to each new target; fStepSeconds: length of a step
    void SetTime(float fSeconds, float fStepSeconds)
    {
        m_fRate = fStepSeconds / fSeconds;
        m_fStep = m_fRate * (m_fTarget - m_fCurrent);
    }
    void SetTarget(float f)
    {
        if (m_fTarget == f)
            return;
        m_fTarget = f;
        m_fStep = (f - m_fCurrent) * m_fRate;
    }
    void Snap(float f)
    {
        m_fCurrent = m_fTarget = f;
        m_fStep = 0.0f;
    }
    float Step()
    {
        m_fCurrent += m_fStep;
        if (m_fStep > 0.0f ? m_fCurrent >= m_fTarget : m_fStep < 0.0f && m_fCurrent <= m_fTarget)
            Snap(m_fTarget);
        return m_fCurrent;
    }
    void StepBlock(float* pPoints) // one block's points: four steps
    {
        const bool bMoves = m_fStep != 0.0f;
        if (!bMoves && pPoints[0] == m_fCurrent && pPoints[kQuasarBlockPoints - 1] == m_fCurrent)
            return; // all points have this value already
        pPoints[0] = m_fCurrent;
        for (int k = 1; k < kQuasarBlockPoints; ++k)
            pPoints[k] = bMoves ? Step() : m_fCurrent;
    }

    float m_fCurrent = 0.0f, m_fTarget = 0.0f, m_fStep = 0.0f;
    float m_fRate = 1.0f; // the part of the way to a target that one step takes
};
}
