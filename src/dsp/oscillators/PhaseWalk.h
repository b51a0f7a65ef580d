#pragma once
#include <cmath>
#include <limits>

inline namespace vxdsp {

// Follows a phase through frames with a constant step by jumping from edge to edge, so that a cycle costs a few
// operations however long it is, and the phase does not drift with the rounding of every frame.
class CPhaseWalk
{
public:
    // dPhase: phase of the frame before the first one. fStep 0: no edge is ever met.
    CPhaseWalk(double dPhase, float fStep)
        : m_dPhase(dPhase), m_dStep(fStep > 0.0f ? fStep : 0.0f), m_dInvStep(fStep > 0.0f ? 1.0 / double(fStep) : 0.0),
          m_dLeast(fStep > 0.0f ? 1.0 : std::numeric_limits<double>::infinity())
    {}

    // Goes to the first frame at or past the edge and returns true, or to the last frame before lEnd.
    // An edge that lies behind the phase is met at the next frame (or at this one, if another edge was just met here).
    bool GoTo(double dEdge, long lEnd)
    {
        const double dLeft = double(lEnd - 1 - m_lFrame);
        const double dWay = (dEdge - m_dPhase) * m_dInvStep;
        const double dFrames = std::ceil(dWay > m_dLeast ? dWay : m_dLeast);
        if (!(dFrames <= dLeft)) {
            m_dPhase += dLeft * m_dStep;
            m_lFrame = lEnd - 1;
            m_dLeast = m_dLeast > 1.0 ? m_dLeast : 1.0;
            return false;
        }
        m_dPhase += dFrames * m_dStep;
        m_lFrame += long(dFrames);
        m_dLeast = 0.0;
        m_fLate = float(dFrames - dWay);
        return true;
    }

    // Goes to the next frame, also past an edge
    void Advance()
    {
        m_dPhase += m_dStep;
        ++m_lFrame;
    }

    double m_dPhase; // at frame m_lFrame
    long m_lFrame = -1;
    float m_fLate = 0.0f; // frames from the last edge to the frame that met it

private:
    double m_dStep, m_dInvStep, m_dLeast;
};
}
