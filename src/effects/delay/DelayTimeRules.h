#pragma once
#include "params/DEPDependency.h"
#include "params/SentMoment.h"

// The times of a delay, in a song and free. Four parameters belong together: a switch for the song's tempo, a note as
// the divisor of a whole one (1/8 dotted is 5.333), a deviation from it in %, and the resulting time.

// Keeps the time in ms with the note, whichever the switch puts in charge: neither the switch nor a new setting of the
// other side makes the delay jump. A free time that no note comes near is there again when the switch goes off. What
// automation sends together with the switch is meant for the side that it puts in charge. When the tempo changes, the
// note stays in time and the free delay as long as it is.
class CDEPDelaySyncTime final : public CDEPDependency
{
public:
    CDEPDelaySyncTime(CPlugInShell* pShell, long lSync, long lNote, long lDeviation, long lTime, float fBPM);
    long FilterRequest(long lIndex, long lPosition, long lMode) override; // what isn't in charge can't be turned
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;
    void UpdateBPM(float fBPM); // the main thread
    void UpdateAfterSettingLoad();

private:
    enum { kSync, kNote, kDeviation, kTime };

    bool IsInCharge(long lIndex) const { return (WatchedPosition(kSync) > 0) != IsWatched(kTime, lIndex); }
    void SetTempo(float fBPM) { m_fBPM = fBPM > 0.0f ? fBPM : 120.0f; } // before the host has told it
    void Update(long lMode, EventSource eSource);                       // what isn't in charge
    void UpdateTime(long lMode, long lCause, EventSource eSource);
    void UpdateNote(long lMode, long lCause, EventSource eSource);

    static constexpr long kNone = -1;

    TShared<float> m_fBPM;
    TShared<long> m_lFreeTime{ kNone }; // the position that no note comes near, until note or deviation move
    struct TRefused
    {
        TShared<long> m_lPosition{ 0 };
        CSentMoment m_Sent;
    };
    TRefused m_aRefused[kTime + 1]; // what wasn't in charge
};

// Keeps the length in whole notes, which hosts may automate as one parameter, with the note and its deviation
class CDEPDelayPseudoTime final : public CDEPDependency
{
public:
    CDEPDelayPseudoTime(CPlugInShell* pShell, long lSync, long lNote, long lDeviation, long lLength);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;
    bool MouseRequest(long lIndex, bool bDown) override;

private:
    enum { kSync, kNote, kDeviation, kLength };
};

// Milliseconds that such a note lasts, at 1 beat a minute
inline double DelayOfNote(float fDivisor, float fDeviation)
{
    return (1.0 + 0.01 * double(fDeviation)) * 240000.0 / double(fDivisor);
}
