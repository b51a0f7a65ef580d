#pragma once
#include <algorithm>
#include <array>

// Values that belong together, each on a straight line to its new one. What is set on the way waits for its end.
template <size_t N> class CGlideSet
{
public:
    explicit CGlideSet(long lFrames) : m_lLength(std::max(lFrames, 1L)) {}

    void Set(size_t i, float f)
    {
        m_bNew |= m_aSet[i] != f;
        m_aSet[i] = f;
    }
    void Touch() { m_bNew = true; }   // something else of the owner's has to cross over
    void Reset() { m_bReset = true; } // what is set before the next frame counts at once

    // Answers for how many of the frames the lines go on as they are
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

    bool Starts() const { return m_bStarts; } // on a new way, with the frames begun
    bool Moves() const { return m_lLeft > 0; }
    float Value(size_t i) const { return m_aValues[i]; } // the first frame's; the next ones have a step more each
    float Step(size_t i) const { return m_aSteps[i]; }
    float Share() const { return 1.0f - float(m_lLeft) / float(m_lLength); } // of the way, which is done
    float ShareStep() const { return Moves() ? 1.0f / float(m_lLength) : 0.0f; }

private:
    const long m_lLength;
    long m_lLeft = 0;
    bool m_bNew = false, m_bReset = true, m_bStarts = false;
    std::array<float, N> m_aSet{}, m_aTargets{}, m_aValues{}, m_aSteps{};
};
