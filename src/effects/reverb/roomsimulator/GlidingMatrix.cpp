/*
 * Every pair of input and output has a target gain, and a gain for the beginning and end of the
 * current piece. A change starts a new glide for all of them from where they stand. A block is
 * split where the glide ends, and its rest is mixed with fixed gains.
 */
#include "effects/reverb/roomsimulator/GlidingMatrix.h"
#include <algorithm>

inline namespace vxdsp {

CGlidingMatrix::CGlidingMatrix(long lInputs, long lOutputs, long lGlideFrames, bool bAdds)
    : m_lInputs(lInputs), m_lOutputs(lOutputs), m_lGlide(lGlideFrames), m_bAdds(bAdds),
      m_vTargets(size_t(lInputs * lOutputs)), m_vGains(m_vTargets.size()), m_vHeard(size_t(lInputs))
{
    // Mix adds at most one entry per input, so its push_back never allocates.
    m_vMix.reserve(size_t(lInputs));
}

void CGlidingMatrix::SetGain(long lInput, long lOutput, float fGain)
{
    float& fTarget = m_vTargets[Index(lInput, lOutput)];
    m_bChanged = m_bChanged || fTarget != fGain;
    fTarget = fGain;
}

void CGlidingMatrix::Reset()
{
    for (size_t i = 0; i < m_vGains.size(); ++i)
        m_vGains[i] = { m_vTargets[i], m_vTargets[i] };
    m_lGlideLeft = 0;
    m_bChanged = false;
    FindHeard();
}

void CGlidingMatrix::FindHeard()
{
    // A gain that fades to zero still counts until its piece is over.
    for (long i = 0; i < m_lInputs; ++i)
        m_vHeard[i] = std::any_of(&m_vGains[Index(i, 0)], &m_vGains[Index(i, 0)] + m_lOutputs,
                                  [](const TGain& gain) { return gain.m_fFrom != 0.0f || gain.m_fTo != 0.0f; });
}

void CGlidingMatrix::Mix(float* const* ppIn, float* const* ppOut, long lFirst, long lFrames, bool bStill)
{
    // The mixer gets a bare pointer to floats, so the pairs must have no padding.
    static_assert(sizeof(TGain) == 2 * sizeof(float));
    for (long o = 0; o < m_lOutputs;) {
        const long lCount = m_lOutputs - o > 2 ? std::min(m_lOutputs - o, 8L) : m_lOutputs - o;
        m_vMix.clear();
        for (long i = 0; i < m_lInputs; ++i)
            if (m_vHeard[i])
                m_vMix.push_back({ ppIn[i], &m_vGains[Index(i, o)].m_fFrom });
        MixFrames(m_vMix, 2, { ppOut + o, size_t(lCount) }, { lFirst, 1, lFrames, lFrames }, m_bAdds ? 1.0f : 0.0f,
                  bStill);
        o += lCount;
    }
}

void CGlidingMatrix::Process(float* const* ppIn, float* const* ppOut, long lFrames)
{
    if (m_bChanged) {
        m_bChanged = false;
        m_lGlideLeft = m_lGlide;
    }
    const long lGliding = std::min(m_lGlideLeft, lFrames);
    if (lGliding > 0) {
        // With 1000 frames left, 250 go a quarter of the way; then, with 750 left, a third of the
        // rest: another quarter.
        const float fWay = float(lGliding) / float(m_lGlideLeft);
        for (size_t i = 0; i < m_vGains.size(); ++i)
            m_vGains[i].m_fTo = m_vGains[i].m_fFrom + fWay * (m_vTargets[i] - m_vGains[i].m_fFrom);
        FindHeard();
        Mix(ppIn, ppOut, 0, lGliding, false);
        for (TGain& gain : m_vGains)
            gain.m_fFrom = gain.m_fTo;
        // Sets the exact targets, without the rounding of the steps, and drops inputs now silent.
        if ((m_lGlideLeft -= lGliding) == 0)
            Reset();
    }
    if (lGliding < lFrames)
        Mix(ppIn, ppOut, lGliding, lFrames - lGliding, true);
}
}
