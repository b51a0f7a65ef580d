#include "analysis/notes/NoteIdentifier.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// Finds where a glide leaves or reaches a pitch: the first frame near it, and the first turn of the curve
struct CNoteIdentifier::TGlide
{
    TGlide(float fPitch, float fStart) : m_fPitch(fPitch), m_fBefore(fStart) {}
    bool Take(TNoteFrame const& frame) // true once both are found
    {
        static constexpr float kNear = 0.1f;
        if (m_llNear < 0 && frame.m_fPitch >= m_fPitch - kNear && frame.m_fPitch < m_fPitch + kNear)
            m_llNear = frame.m_llPosition;
        const float fStep = frame.m_fPitch - m_fBefore;
        if (m_llTurn < 0 && m_fStep * fStep < 0.0f)
            m_llTurn = frame.m_llPosition;
        m_fBefore = frame.m_fPitch;
        m_fStep = fStep;
        return m_llNear >= 0 && m_llTurn >= 0;
    }
    // Both found: the turn if it is allowed, otherwise the frame near the pitch. Else the one found, or llNone.
    long long Place(bool bTurnAllowed, long long llNone) const
    {
        if (m_llNear >= 0 && m_llTurn >= 0)
            return bTurnAllowed ? m_llTurn : m_llNear;
        return m_llNear >= 0 ? m_llNear : m_llTurn >= 0 ? m_llTurn : llNone;
    }

    float m_fPitch, m_fBefore, m_fStep = 0.0f;
    long long m_llNear = -1, m_llTurn = -1;
};

void CNoteIdentifier::CheckForSlur(CPliantPitchEvent& first, CPliantPitchEvent const& second) const
{
    long long llNonTonal;
    if (m_Frames.empty() || first.Int64ValueForKey(kKey_PN_NonTonal, llNonTonal) ||
        second.Int64ValueForKey(kKey_PN_NonTonal, llNonTonal))
        return;
    first.SetValueForKey(kKey_PN_HasSlur, 0LL);

    // Between the notes the pitch stays around both, and the voice goes on
    const long long llFrom = std::min(first.End(), second.Position()), llTo = std::max(first.End(), second.Position());
    const float fLow = std::min(first.Value(), second.Value()), fHigh = std::max(first.Value(), second.Value());
    const TNoteFrames between = FramesOf(m_Frames, llFrom, llTo + 1);
    for (TNoteFrame const& frame : between)
        if (frame.m_fPitch < fLow - 1.0f || frame.m_fPitch >= fHigh + 1.0f ||
            frame.m_fConfidence < m_Settings.m_fConfidenceThreshold)
            return;

    size_t uTurn = FrameAt(m_Frames, llTo + 1); // index behind the last frame at or before llTo
    if (llFrom == llTo) {
        uTurn -= uTurn > 0;
        while (uTurn < m_Frames.size() && m_Frames[uTurn].m_llPosition <= first.Position())
            ++uTurn;
    } else {
        const float fMiddle = 0.5f * (fLow + fHigh);
        const auto nearest = std::min_element(between.begin(), between.end(), [=](auto const& a, auto const& b) {
            return std::abs(a.m_fPitch - fMiddle) < std::abs(b.m_fPitch - fMiddle);
        });
        uTurn = between.empty() ? m_Frames.size() : size_t(&*nearest - m_Frames.data());
    }
    const size_t uStart = FrameAt(m_Frames, first.Position()), uEnd = FrameAt(m_Frames, second.End());
    if (uTurn >= uEnd || uEnd >= m_Frames.size() || m_Frames[uTurn].m_llPosition >= second.End())
        return;

    const long long llTurn = m_Frames[uTurn].m_llPosition;
    TGlide leaves(first.Value(), m_Frames[uTurn].m_fPitch), arrives(second.Value(), m_Frames[uTurn].m_fPitch);
    for (size_t u = uTurn; u > uStart && !leaves.Take(m_Frames[u]); --u) {
    }
    for (size_t u = uTurn; u < uEnd && !arrives.Take(m_Frames[u]); ++u) {
    }
    first.SetValueForKey(kKey_PN_HasSlur, 1LL);
    first.SetValueForKey(kKey_PN_SlurTurningPoint, llTurn);
    first.SetValueForKey(kKey_PN_SlurStart,
                         leaves.Place(leaves.m_llTurn >= first.Position() + first.Length() / 2, llTurn));
    first.SetValueForKey(kKey_PN_SlurStop,
                         arrives.Place(arrives.m_llTurn <= second.Position() + second.Length() / 2, second.Position()));
}
}
