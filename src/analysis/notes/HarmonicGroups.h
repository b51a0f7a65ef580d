#pragma once
#include "analysis/notes/PartialTracker.h"
#include "platform/BoundedList.h"
#include <span>

inline namespace vxdsp {

// Sorts the partials of a spectrum into harmonic series, each perhaps a note, and follows these through time. Times are
// counted in spectra, notes as in MIDI.
class CHarmonicGroups
{
public:
    struct TGroup
    {
        float m_fHz = 0.0f, m_fLevel = 0.0f; // fundamental; its loudest partial in dB
        int64_t m_llOnset = -1;              // samples: of the earliest partial, without those of earlier notes
        long m_lAge = 0, m_lMisses = 0;      // m_lMisses: spectra since it was last heard
        long m_lPredecessor = -1;            // index in the last spectrum's list; -1: new
        int m_iNoteChange = 0;               // semitones that a tone has moved since the last spectrum
    };
    struct TCandidate : TGroup
    {
        TBoundedList<CPartialTrackerPeak const*, 64> m_Partials; // the harmonics found, in order of frequency
    };
    struct TLoudest
    {
        float m_fLevel = -1000.0f;
        int64_t m_llOnset = -1;
    };
    static constexpr size_t kMaxGroups = 48;
    using TGroups = TBoundedList<TGroup, kMaxGroups>;

    CHarmonicGroups(CPartialTracker const& tracker, float fFs) : m_llTogether(int64_t(0.1f * fFs)), m_Tracker(tracker)
    {}

    void Reset();
    void TakePartials(); // of the tracker's latest spectrum
    std::span<CPartialTrackerPeak const> Partials() const { return { m_aPartials.data(), m_aPartials.size() }; }

    // bOctaveDown: looks for each group from its second harmonic on
    void Find(bool bOctaveDown);
    // Whether there is a group at this frequency; bLenient: with one partial less. loudest: of all partials.
    bool IsAt(float fHz, bool bOctaveDown, bool bLenient, TLoudest& loudest) const;
    bool Lives(float fHz) const; // whether there is a group now, be it a tone or an overtone
    void Track(); // follows the groups found; those that are old enough and aren't overtones become tones

    TBoundedList<TCandidate, kMaxGroups> const& Candidates() const { return m_Candidates; }
    TGroups& Tones() { return m_Tones; }
    TGroups const& Tones() const { return m_Tones; }

    static bool MayBeOvertone(float fHz, float fFundamental);
    int Note(float fHz) const;
    float NoteFrequency(int iNote) const;
    float Detune(float fHz, int iNote) const; // semitones
    static float Tolerance(float fHarmonic)   // how far a partial may lie from the exact place, as a share
    {
        return fHarmonic < 5.0f ? 0.029f : 0.3f / (2.0f * fHarmonic + 1.0f);
    }

    const int64_t m_llTogether; // samples: partials that begin within them may belong to one note

    // Settings
    float m_fTuning = 440.0f;     // Hz
    long m_lAgeThreshold = 12;    // a tone is older than this
    long m_lSecondChanceTime = 4; // for which a tone may be missing
    // Partials that a new group needs at a frequency that is asked for; how many more it needs for Find; and how many
    // keep an earlier group
    long m_lMinPartials = 3, m_lExtraPartials = 2, m_lMinLivingPartials = 2;

private:
    bool Collect(size_t uFirst, bool bOctaveDown, long lNeeded, TCandidate& group) const;
    bool HasFundamental(size_t uFirst, TCandidate& group) const;
    TLoudest Loudest() const;
    void TakeTones(TGroups const& now, TGroups const& before);

    CPartialTracker const& m_Tracker;
    TBoundedList<CPartialTrackerPeak, 64> m_aPartials;
    TBoundedList<TCandidate, kMaxGroups> m_Candidates;
    TGroups m_aHistory[2], m_Tones;
    int m_iLatest = 0; // index in m_aHistory
};
}
