#pragma once
#include "analysis/notes/PartialTracker.h"
#include "platform/BoundedList.h"
#include <span>

// Sorts the partials of a spectrum into harmonic series, each perhaps a note, and follows these through time. Times are
// counted in spectra, notes as in MIDI.
class CHarmonicGroups
{
public:
    struct TGroup
    {
        float m_fHz = 0.0f, m_fLevel = 0.0f; // fundamental; its loudest partial in dB
        int64_t m_llOnset = -1;              // samples: of the first partial that came with the lowest
        long m_lAge = 0, m_lMisses = 0;      // misses: since it was last heard
        long m_lPredecessor = -1;            // its place in the list before
        int m_iNoteChange = 0;               // of a tone, since the spectrum before
    };
    struct TCandidate : TGroup
    {
        TBoundedList<CPartialTrackerPeak const*, 64> m_Partials; // the harmonics that proved it, rising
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

    // With bOctaveDown the lowest partial of a group is its second harmonic
    void Find(bool bOctaveDown);
    // Whether there is a group at this frequency, and the loudest of all partials
    bool IsAt(float fHz, bool bOctaveDown, bool bLenient, TLoudest& loudest) const;
    bool Lives(float fHz) const; // whether there is a group now, be it a tone or an overtone
    void Track(); // follows the groups found, and takes the old enough ones that aren't overtones as tones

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

    const int64_t m_llTogether; // samples: what begins within them may be one note

    // Settings
    float m_fTuning = 440.0f;     // Hz
    long m_lAgeThreshold = 12;    // a tone is older
    long m_lSecondChanceTime = 4; // for which a tone may be gone
    // Partials that a group needs: a new one; more where it must be found without a hint; one that goes on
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
    int m_iLatest = 0; // of the history
};
