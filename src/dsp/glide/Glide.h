#pragma once
#include "platform/VectorDSP.h"
#include <algorithm>

inline namespace vxdsp {

// The course of a value through one block: equal steps to a target, where it then stays. Several channels may use the
// same ramp.
struct TRamp
{
    float m_fFrom = 0.0f, m_fStep = 0.0f, m_fTo = 0.0f; // the first frame has m_fFrom + m_fStep
    long m_lMoving = 0;                                 // frames in which it moves; all later ones have m_fTo

    bool Moves() const { return m_lMoving > 0; }
    bool Is(float f) const { return m_lMoving == 0 && m_fTo == f; } // true: f all through the block
    float At(long i) const { return i < m_lMoving ? m_fFrom + m_fStep * float(i + 1) : m_fTo; }

    void Write(float* pOut, long lFrames) const
    {
        const long n = std::min(m_lMoving, lFrames);
        for (long i = 0; i < n; ++i)
            pOut[i] = m_fFrom + m_fStep * float(i + 1);
        std::fill(pOut + n, pOut + lFrames, m_fTo);
    }
    void Scale(const float* pIn, float* pOut, long lFrames) const // pOut may be pIn
    {
        const long n = std::min(m_lMoving, lFrames);
        for (long i = 0; i < n; ++i)
            pOut[i] = pIn[i] * (m_fFrom + m_fStep * float(i + 1));
        if (m_fTo == 0.0f)
            std::fill(pOut + n, pOut + lFrames, 0.0f); // also where the input is NaN or infinite
        else if (m_fTo != 1.0f)
            Vec::Scale(pIn + n, m_fTo, pOut + n, Vec::TLen(lFrames - n));
        else if (pIn != pOut)
            std::copy(pIn + n, pIn + lFrames, pOut + n);
    }
    void Add(const float* pIn, float* pOut, long lFrames) const // adds the scaled input
    {
        const long n = std::min(m_lMoving, lFrames);
        for (long i = 0; i < n; ++i)
            pOut[i] += pIn[i] * (m_fFrom + m_fStep * float(i + 1));
        if (m_fTo != 0.0f)
            for (long i = n; i < lFrames; ++i)
                pOut[i] += m_fTo * pIn[i];
    }
    void Mix(const float* pAt0, const float* pAt1, float* pOut, long lFrames) const // the value is pAt1's share
    {
        const long n = std::min(m_lMoving, lFrames);
        for (long i = 0; i < n; ++i)
            pOut[i] = pAt0[i] + (m_fFrom + m_fStep * float(i + 1)) * (pAt1[i] - pAt0[i]);
        if (m_fTo == 0.0f || m_fTo == 1.0f) { // the unheard side may hold anything, even NaN
            if (const float* p = m_fTo == 0.0f ? pAt0 : pAt1; p != pOut)
                std::copy(p + n, p + lFrames, pOut + n);
        } else {
            for (long i = n; i < lFrames; ++i)
                pOut[i] = pAt0[i] + m_fTo * (pAt1[i] - pAt0[i]);
        }
    }
};

// A value that reaches each new target in equal steps, so that a change doesn't click: a gain, a share of a mix, a
// coefficient. Call To once a block.
class CGlide
{
public:
    // lFrames: length of a glide. 0: it ends with the block in which the target changes, so its length depends on the
    // host.
    explicit CGlide(long lFrames = 0, float fValue = 0.0f) : m_lLength(lFrames), m_fValue(fValue), m_fTarget(fValue) {}
    static long Frames(float fMilliseconds, float fFs) { return std::max(long(0.001f * fMilliseconds * fFs), 1L); }

    void SetLength(long lFrames) { m_lLength = lFrames; } // for later changes
    void JumpTo(float f)
    {
        m_fValue = m_fTarget = f;
        m_lLeft = 0;
    }
    // For effects that get new values outside of their process call: Set stores a value, Next glides to it, once a
    // block, and Jump goes there at once, for example after a reset
    void Set(float f) { m_fSet = f; }
    TRamp Next(long lFrames) { return To(m_fSet, lFrames); }
    void Jump() { JumpTo(m_fSet); }

    float Value() const { return m_fValue; } // at the end of the last block
    float Target() const { return m_fTarget; }
    bool Moves() const { return m_lLeft > 0; }
    long FramesLeft() const { return m_lLeft; }

    TRamp To(float fTarget, long lFrames)
    {
        if (fTarget != m_fTarget) {
            m_fTarget = fTarget;
            m_lLeft = m_lLength > 0 ? m_lLength : lFrames;
        }
        if (m_lLeft == 0 || lFrames < 1)
            return { m_fValue, 0.0f, m_fValue, 0 };
        const float fFrom = m_fValue, fStep = (m_fTarget - fFrom) / float(m_lLeft);
        const long n = std::min(m_lLeft, lFrames);
        m_lLeft -= n;
        m_fValue = m_lLeft == 0 ? m_fTarget : fFrom + fStep * float(n);
        // The last step lands on the target itself, without rounding errors
        return { fFrom, fStep, m_fValue, m_lLeft == 0 ? n - 1 : n };
    }

private:
    long m_lLength, m_lLeft = 0;
    float m_fValue, m_fTarget, m_fSet = m_fTarget;
};
}
