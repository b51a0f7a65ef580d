#pragma once

inline namespace vxdsp {

// A value that moves to a target in equal steps
struct TLinearRamp
{
    float m_fTarget = 0.0f, m_fCurrent = 0.0f, m_fIncrement = 0.0f, m_fStart = 0.0f;
    long m_lCounter = 0, m_lLength = 0; // steps taken, steps in all

    void SetTarget(float fTarget, long lSteps) // lSteps below 1: it jumps
    {
        m_fTarget = fTarget;
        m_lCounter = 0;
        m_lLength = lSteps;
        if (lSteps < 1) {
            m_fCurrent = fTarget;
            m_fIncrement = 0.0f;
        } else {
            m_fIncrement = (fTarget - m_fCurrent) * (1.0f / float(lSteps));
        }
        m_fStart = m_fCurrent;
    }
    void JumpTo(float fValue) { SetTarget(fValue, 0); }
    void Finish() { JumpTo(m_fTarget); }

    float Advance() { return m_fCurrent += m_fIncrement; }

    // Counts the steps: the last one lands exactly on the target, and the value stays there
    float AdvanceExactly(long lSteps = 1)
    {
        m_fCurrent = (m_lCounter += lSteps) < m_lLength ? m_fStart + m_fIncrement * float(m_lCounter) : m_fTarget;
        return m_fCurrent;
    }
};
}
