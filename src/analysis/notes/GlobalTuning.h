#pragma once
#include "analysis/notes/SpectralPeaks.h"
#include <array>
#include <span>

inline namespace vxdsp {

// Finds the frequency that music is tuned to: the strongest partials up to 4 kHz are collected over time, and the
// heaviest one is moved by semitones next to the reference.
class CGlobalTuning
{
public:
    void Reset() { m_lCount = 0; }
    void Add(std::span<CPartialTrackerPeak const> peaks); // of one spectrum
    float Near(float fReferenceHz) const;                 // within half a semitone; 0 while nothing was heard

private:
    struct TCandidate
    {
        float m_fHz, m_fWeight;
    };
    void Add(CPartialTrackerPeak const& peak);

    std::array<TCandidate, 21> m_aCandidates;
    long m_lCount = 0;
};
}
