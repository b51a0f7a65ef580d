#pragma once
#include "platform/Shared.h"
#include <cmath>

inline namespace vxdsp {

// Glides a filter's frequency and Q to new values. Jumps would click, and the ringing of a sharp filter builds up when
// its frequency is thrown about.
class CFilterGlide
{
public:
    // Longest step. Owners cut longer blocks up, so that the course of a glide doesn't depend on the host's blocks.
    static constexpr long kMaxFrames = 64;

    // Any thread
    void SetFreq(float fHz) { m_fFreq = fHz; }
    void SetQ(float fQ) { m_fQ = fQ; }

    // The audio thread
    void Reset() { m_fPlayedFreq = 0.0f; } // the next Step jumps to the set values
    bool IsReset() const { return m_fPlayedFreq == 0.0f; }
    bool Moves() const { return !IsReset() && (m_fPlayedFreq != m_fFreq || m_fPlayedQ != m_fQ); }
    bool Step(float fWeight) // fWeight: from SmoothingWeight. True: design the filter anew.
    {
        const float fFreq = m_fFreq, fQ = m_fQ;
        if (m_fPlayedFreq == fFreq && m_fPlayedQ == fQ)
            return false;
        const bool bStarts = IsReset();
        // In octaves, so that filters side by side keep their distance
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
}
