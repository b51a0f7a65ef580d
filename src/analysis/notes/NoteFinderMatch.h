#pragma once
#include "analysis/notes/NoteFinderAlgo.h"

inline namespace vxdsp {

// Follows a performance of known notes: each reference that was played becomes an event flagged as matched, each note
// that no reference explains one flagged as extra
class CNoteFinderMatch final : public CNoteFinderAlgo
{
public:
    CNoteFinderMatch(CProcData& procData, long lDecimation, bool bTransients)
        : CNoteFinderAlgo(procData, lDecimation, bTransients)
    {}

private:
    using TEvents = TBoundedList<VXDSPEvent, CHarmonicGroups::kMaxGroups>;

    void OnSpectrum() override;
    void OnReset() override;

    void ReportMatches();
    bool FindOnset();
    int64_t HalfWayTo(int iDirection) const;
    bool IsPlayed(VXDSPEvent const& reference, int64_t& llOnset);
    bool IsWindowBehind(int64_t llOnset) const;
    void FindExtraNotes();
    void Judge(int iNote, int64_t llBegin);
    bool IsExplained(int iNote, int64_t llPosition, size_t uNow) const; // uNow: the reference at that time
    void ReportExtraNotes(unsigned uPitchClasses);                      // of what sounds, a bit for each
    bool MayBeOvertone(VXDSPEvent const& candidate) const;              // of another candidate
    bool IsLoudEnough(float fLevel, float fBelowMean);                  // and remembers the level

    std::array<float, 12> m_afLevels; // of the latest notes, dB
    size_t m_uLevel = 0;
    int64_t m_llGroup = -1, m_llOnset = -1; // positions of the current reference chord, and of its onset
    bool m_bOnset = false;
    float m_fStrength = 0.0f;                 // of that onset
    TEvents m_Candidates, m_Matched, m_Extra; // notes that may be extra ones; reported notes
};
}
