#pragma once
#include "platform/Shared.h"
#include <cmath>

// Frequency and quality of a filter on their way to new values. Jumps would click, and a sharp filter that is thrown
// about rings up.
class CFilterGlide
{
public:
    // Of a step: it is a straight line, which must not depend on the host's blocks
    static constexpr long kMaxFrames = 64;

    // Any thread
    void SetFreq(float fHz) { m_fFreq = fHz; }
    void SetQ(float fQ) { m_fQ = fQ; }

    // The audio thread
    void Reset() { m_fPlayedFreq = 0.0f; } // starts where it is set
    bool IsReset() const { return m_fPlayedFreq == 0.0f; }
    bool Moves() const { return !IsReset() && (m_fPlayedFreq != m_fFreq || m_fPlayedQ != m_fQ); }
    bool Step(float fWeight) // one of SmoothingWeight; true: the filter has to be designed anew
    {
        const float fFreq = m_fFreq, fQ = m_fQ;
        if (m_fPlayedFreq == fFreq && m_fPlayedQ == fQ)
            return false;
        const bool bStarts = IsReset();
        // In octaves, so that filters side by side stay evenly apart
        const auto move = [=](float& f, float fTo) {
            f = bStarts || std::abs(fTo - f) < 1e-3f * fTo ? fTo : f * std::pow(fTo / f, fWeight);
        };
        move(m_fPlayedFreq, fFreq);
        move(m_fPlayedQ, fQ);
        return true;
    }
    float Freq() const { return m_fPlayedFreq; }
    float Q() const { return m_fPlayedQ; }

private:
    TShared<float> m_fFreq{ 1000.0f }, m_fQ{ 1.0f };
    float m_fPlayedFreq = 0.0f, m_fPlayedQ = 1.0f;
};
