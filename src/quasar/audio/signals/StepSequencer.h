#pragma once
#include "quasar/Types.h"

namespace QuasarAudioLib2 {

// When a pattern starts again with a note. Grids count only while the song is running, else it starts at once. A note
// just behind a line still counts as on it
enum ArpTriggerMode : int {
    kTriggerOff, // never: it follows the song
    kTriggerOn,  // at the note's frame
    kTriggerRate, kTrigger16th, kTrigger8th, kTrigger4th, kTriggerHalf, kTriggerWhole // at the next line of that grid
};

// Plays the steps of a pattern: five points a block in each of its lanes
class StepSequencer
{
public:
    struct Pattern
    {
        float m_fStepBeats;
        int m_iSteps;
        int m_iLanes;                         // 0: it only keeps time
        const float* const* m_ppValues;       // of each lane, one a step. The first lane's are shaped into pulses
        const float* m_pBefore;               // value of each lane before the first step
        const bool* m_pTies;                  // into the next step
        const float* m_pLengths;              // of the pulses, as shares of the step
        const float* m_pSwings;               // when steps begin: 0.5 is on time, 0 and 1 are half a step off
        float m_fSwing;                       // makes the first step of each pair longer
        float m_fAttack, m_fHold, m_fRelease; // of the pulses, as shares of their length
        // From one step to the next, in floats and in ties: 1 when they lie side by side
        int m_iStride = 1, m_iTieStride = 1;
        bool m_bSynced = true; // m_fStepBeats is a note length

        float Value(int iLane, int iStep) const { return m_ppValues[iLane][iStep * m_iStride]; }
        float Length(int iStep) const { return m_pLengths[iStep * m_iStride]; }
        float Late(int iStep) const { return m_pSwings[iStep * m_iStride] - 0.5f; }
        bool IsTied(int iStep) const { return m_pTies[iStep * m_iTieStride]; }
    };

    // iOffset: the note's frame in the coming block. bSnap: for trigger modes that wait for their place
    void trigger(int iOffset = 0, bool bSnap = false);

    static double computePhaseFromPpq(double dPosition, double dLength); // both in beats
    // Renders the next block. bRunning: the song is running. Answers the step that plays last, -1: none. The last point
    // is the next block's first
    int advance(float fSampleRate, float fTempo, bool bRunning, double dSongPosition, ArpTriggerMode eTrigger,
                const Pattern& pattern, float* const* ppPoints);

    // Advances a pattern that isn't heard, by any time. False: it is about to begin, or follows the song, so it needs
    // advance
    bool keepTime(ArpTriggerMode eTrigger, double dPassedBeats, double dBeats)
    {
        if (eTrigger == kTriggerOff || m_iOffset || m_bSnap || !(dBeats > 0))
            return false;
        m_dPhase += dPassedBeats / dBeats;
        if (m_dPhase >= 1) {
            m_dPhase -= double(int64_t(m_dPhase));
            m_bFirstRound = false;
        }
        m_fLate = 0;
        return true;
    }

    // Moves by dBy beats within the pattern, which is dBeats long
    void move(double dBy, double dBeats)
    {
        if (dBeats > 0)
            m_dPhase = computePhaseFromPpq(m_dPhase * dBeats + dBy, dBeats);
        m_bFirstRound = false;
        m_fLate = 0;
    }

    float getPhase() const { return float(m_dPhase); }

private:
    void StartOnTime(float fSampleRate, float fTempo, bool bRunning, double dSongPosition, ArpTriggerMode eTrigger,
                     const Pattern& pattern, double dBeats);

    double m_dPhase = 0.0;      // of the whole pattern; below 0: it hasn't begun
    bool m_bFirstRound = false; // since the trigger. Ends early if the pattern is moved
    int m_iOffset = 0;
    bool m_bSnap = false;
    float m_fLate = 0.0f; // how late the pattern began, as a share of the first step
};
}
