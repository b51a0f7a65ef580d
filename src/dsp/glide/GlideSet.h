#pragma once
#include <algorithm>
#include <array>

inline namespace vxdsp {

// Values that glide together, each on a straight line. Values that are set during a glide wait for its end.
template <size_t N> class CGlideSet
{
public:
    explicit CGlideSet(long lFrames) : m_lLength(std::max(lFrames, 1L)) {}

    void Set(size_t i, float f)
    {
        m_bNew |= m_aSet[i] != f;
        m_aSet[i] = f;
    }
    void Touch() { m_bNew = true; }   // starts a glide without a new value, for cross-fades of the owner's
    void Reset() { m_bReset = true; } // the values set until the next Begin hold at once

    // Call it before a run of frames. Answers how many of lFrames may run before the lines end; then call End with the
    // number of frames that ran.
    long Begin(long lFrames)
    {
        m_bStarts = m_bReset || (m_lLeft == 0 && m_bNew);
        if (m_bStarts) {
            m_lLeft = m_bReset ? 0 : m_lLength;
            for (size_t i = 0; i < N; ++i)
                m_aSteps[i] = m_bReset ? 0.0f : (m_aSet[i] - m_aValues[i]) / float(m_lLength);
            if (m_bReset)
                m_aValues = m_aSet;
            m_aTargets = m_aSet;
            m_bNew = m_bReset = false;
        }
        return Moves() ? std::min(lFrames, m_lLeft) : lFrames;
    }
    void End(long lFrames)
    {
        if (!Moves())
            return;
        m_lLeft -= lFrames;
        for (size_t i = 0; i < N; ++i)
            m_aValues[i] = Moves() ? m_aValues[i] + float(lFrames) * m_aSteps[i] : m_aTargets[i];
        if (!Moves())
            m_aSteps = {};
    }

    bool Starts() const { return m_bStarts; } // true: the last Begin took new values, as a glide or after Reset at once
    bool Moves() const { return m_lLeft > 0; }
    float Value(size_t i) const { return m_aValues[i]; } // at the run's first frame; each further frame adds Step
    float Step(size_t i) const { return m_aSteps[i]; }
    float Share() const { return 1.0f - float(m_lLeft) / float(m_lLength); } // share of the glide that is done
    float ShareStep() const { return Moves() ? 1.0f / float(m_lLength) : 0.0f; }

private:
    const long m_lLength;
    long m_lLeft = 0;
    bool m_bNew = false, m_bReset = true, m_bStarts = false;
    std::array<float, N> m_aSet{}, m_aTargets{}, m_aValues{}, m_aSteps{};
};
}
