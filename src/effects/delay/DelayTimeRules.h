#pragma once
#include "params/DEPDependency.h"
#include "params/SentMoment.h"

inline namespace vxdsp {

// The times of a delay, in a song and free. Four parameters belong together: a switch for the song's tempo, a note as
// the divisor of a whole one (1/8 dotted is 5.333), a deviation from it in %, and the resulting time.

// Keeps the time in ms and the note equal. The switch puts one side in charge, the note or the time, and the other side
// follows, so that the delay doesn't jump when the switch is turned. A free time that no note comes near is there again
// when the switch goes off. Values that automation sends together with the switch count for the side that it puts in
// charge. When the tempo changes, a synced delay keeps its note and a free one its time.
class CDEPDelaySyncTime final : public CDEPDependency
{
public:
    CDEPDelaySyncTime(CPlugInShell* pShell, long lSync, long lNote, long lDeviation, long lTime, float fBPM);
    long FilterRequest(long lIndex, long lPosition, long lMode) override; // only the side in charge can be turned
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;
    void UpdateBPM(float fBPM); // called in OnCatchUp
    void UpdateAfterSettingLoad();

private:
    enum { kSync, kNote, kDeviation, kTime };

    bool IsInCharge(long lIndex) const { return (WatchedPosition(kSync) > 0) != IsWatched(kTime, lIndex); }
    void SetTempo(float fBPM) { m_fBPM = fBPM > 0.0f ? fBPM : 120.0f; } // 0: the host hasn't told it yet
    void Update(long lMode, EventSource eSource);                       // updates the side that isn't in charge
    void UpdateTime(long lMode, long lCause, EventSource eSource);
    void UpdateNote(long lMode, long lCause, EventSource eSource);

    static constexpr long kNone = -1;

    TShared<float> m_fBPM;
    TShared<long> m_lFreeTime{ kNone }; // position of a free time that no note comes near, until note or deviation move
    struct TRefused
    {
        TShared<long> m_lPosition{ 0 };
        CSentMoment m_Sent;
    };
    TRefused m_aRefused[kTime + 1]; // refused changes, by parameter
};

// While synced, keeps the length in whole notes equal to note and deviation. Hosts may automate the length as one
// parameter.
class CDEPDelayPseudoTime final : public CDEPDependency
{
public:
    CDEPDelayPseudoTime(CPlugInShell* pShell, long lSync, long lNote, long lDeviation, long lLength);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;
    bool MouseRequest(long lIndex, bool bDown) override;

private:
    enum { kSync, kNote, kDeviation, kLength };
};

// Milliseconds that a note with its deviation lasts at 1 beat a minute
inline double DelayOfNote(float fDivisor, float fDeviation)
{
    return (1.0 + 0.01 * double(fDeviation)) * 240000.0 / double(fDivisor);
}
}
