/*
 * Keeps the parameters of a delay's time in agreement, whichever of them moves. One rule object
 * converts between a time in ms and a note with its deviation, the other between that note and a
 * length in whole notes. A change of a watched parameter arrives in UpdateRequest, which works out
 * the dependent values and sets them. The first object also filters changes beforehand, so that
 * just the side that the switch puts in charge can be turned. Tempo changes and loaded settings
 * come in by methods of their own.
 */
#include "effects/delay/DelayTimeRules.h"
#include "framework/PlugInShell.h"
#include <cmath>

inline namespace vxdsp {

using C = CCTRLController;
// Set on the side that follows and cleared on the side that leads.
static constexpr int kNotInCharge = C::kFlagDisabled | C::kFlagTakenOver;

// Goes through the menu and compares divisors, not durations. A divisor of 5 lies 0.33 from 1/8
// dotted (5.333) and 1.0 from both 1/4 and 1/4 triplet, so 1/8 dotted wins. Of two equally near
// notes the earlier entry stays, and entries without a value are passed over.
static void SetNearestNote(C& note, float fDivisor, long lMode, CDEPDependency* pSender, long lCause,
                           EventSource eSource)
{
    long lNearest = 0;
    float fNearest = INFINITY, fNote = 0.0f;
    for (long i = 0; i <= note.GetMaxPosition(); ++i)
        if (note.MapFaderPosToValue(i, fNote) && std::abs(fNote - fDivisor) < fNearest) {
            lNearest = i;
            fNearest = std::abs(fNote - fDivisor);
        }
    note.SetFaderPosition(lNearest, lMode, pSender, lCause, eSource, false);
}

CDEPDelaySyncTime::CDEPDelaySyncTime(CPlugInShell* pShell, long lSync, long lNote, long lDeviation, long lTime,
                                     float fBPM)
    : CDEPDependency(Need(pShell))
{
    C* const apCtrls[] = { Need(lSync), Need(lNote), Need(lDeviation), Need(lTime) };
    // The array is in the order of the enum, so that i serves as the index of both.
    for (int i : { kSync, kNote, kDeviation, kTime })
        Watch(apCtrls[i], C::kUpdateRules | C::kFilterRules, i == kTime ? C::kFlagLed : C::kFlagLeads);
    // The tempo has to be there before the first update, because both directions calculate with
    // it.
    SetTempo(fBPM);
    Update(C::kModeHost, kSourceLibrary);
}

// Returns the position to let a change through, or -1 to refuse it. A refused value is kept with
// its moment, because automation may send it just ahead of the switch that would have allowed it.
// UpdateRequest then makes up for it.
long CDEPDelaySyncTime::FilterRequest(long lIndex, long lPosition, long lMode)
{
    if (IsWatched(kSync, lIndex) || IsInCharge(lIndex) || lMode == C::kModeReset)
        return lPosition;
    for (int i : { kNote, kDeviation, kTime })
        if (IsWatched(i, lIndex)) {
            m_aRefused[i].m_lPosition = lPosition;
            m_aRefused[i].m_Sent.Set(*m_pShell);
        }
    return -1;
}

// Acts on the switch and on values of the side in charge. Changes of the following side run
// through without effect, so what this rule sets there isn't converted back.
void CDEPDelaySyncTime::UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource)
{
    if (IsWatched(kSync, lIndex)) {
        const bool bSynced = lPosition == 1;
        if (C::IsLoading(lMode)) { // in settings the values fit each other
            m_lFreeTime = kNone;
        } else {
            // Sent as a rule's change, because linked sides don't follow those, and each side has a free time of its
            // own
            const long lFree = m_lFreeTime;
            // The time must be settled before the note is derived from it below. Going free, it's
            // either the remembered free time or the time of the note.
            if (C* const pTime = Watched(kTime); !bSynced && lFree != kNone && pTime)
                pTime->SetFaderPosition(lFree, lMode, this, lIndex, kSourceRule, false);
            else if (!bSynced)
                UpdateTime(lMode, lIndex, eSource);
            UpdateNote(lMode, lIndex, eSource); // the nearest one
        }
        // While synced, the comparison is true for the time, which gets the flags, and false for
        // note and deviation, which lose them. This also happens while settings load.
        for (int i : { kNote, kDeviation, kTime })
            if (C* const pCtrl = Watched(i))
                (i == kTime) == bSynced ? pCtrl->SetFlag(kNotInCharge) : pCtrl->ClrFlag(kNotInCharge);
        m_pShell->AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
        // Takes up the values that FilterRequest refused at this same moment, and only those of
        // the side that now leads. With a free delay, a note sent together with switching to sync
        // is thus not lost.
        for (int i : { kNote, kDeviation, kTime })
            if (C* const pCtrl = Watched(i); pCtrl && eSource == kSourceAutomation && (i == kTime) != bSynced &&
                                             m_aRefused[i].m_Sent.IsNow(*m_pShell))
                pCtrl->SetFaderPosition(m_aRefused[i].m_lPosition, lMode, nullptr, lIndex, eSource, false);
    } else if (!C::IsLoading(lMode) && IsInCharge(lIndex)) {
        if (IsWatched(kTime, lIndex)) {
            UpdateNote(lMode, lIndex, eSource);
        } else {
            // The note now decides, so switching off must not bring back an older free time.
            m_lFreeTime = kNone;
            UpdateTime(lMode, lIndex, eSource);
        }
    }
}

// A synced 1/4 goes from 500 to 600 ms when the tempo falls from 120 to 100. A free time of 500 ms
// stays, and its note becomes 1/8 dotted with a deviation of 11.1%.
void CDEPDelaySyncTime::UpdateBPM(float fBPM)
{
    SetTempo(fBPM);
    Update(C::kModeHost, kSourceMirror);
}

// UpdateRequest converts nothing while settings load, so the following side is brought into line
// here.
void CDEPDelaySyncTime::UpdateAfterSettingLoad() { Update(C::kModeHost, kSourceMirror); }

void CDEPDelaySyncTime::Update(long lMode, EventSource eSource)
{
    if (WatchedPosition(kSync) > 0)
        UpdateTime(lMode, -1, eSource);
    else
        UpdateNote(lMode, -1, eSource);
}

// 1/8 dotted without deviation lasts 45000 ms at one beat a minute, at 120 beats 375 ms.
void CDEPDelaySyncTime::UpdateTime(long lMode, long lCause, EventSource eSource)
{
    C *const pNote = Watched(kNote), *const pDeviation = Watched(kDeviation), *const pTime = Watched(kTime);
    if (pNote && pDeviation && pTime)
        pTime->SetValue(float(DelayOfNote(pNote->GetValue(), pDeviation->GetValue()) / double(m_fBPM)), lMode, this,
                        lCause, eSource);
}

void CDEPDelaySyncTime::UpdateNote(long lMode, long lCause, EventSource eSource)
{
    C *const pNote = Watched(kNote), *const pDeviation = Watched(kDeviation), *const pTime = Watched(kTime);
    if (!pNote || !pDeviation || !pTime)
        return;
    // A whole note lasts 240000 ms at one beat a minute. 500 ms at 120 give the divisor 4. A time
    // of 0 can't be divided by and takes 1024, far beyond the shortest note.
    const float fTime = pTime->GetValue(), fDivisor = fTime > 0.0f ? 240000.0f / fTime / m_fBPM : 1024.0f;
    SetNearestNote(*pNote, fDivisor, lMode, this, lCause, eSource);
    // A time that no note comes near leaves no deviation: the note that is chosen next would be off the beat
    constexpr float kRounding = 2.0f; // %, because short times may be whole milliseconds
    // Reads the note just chosen, so this can't move above SetNearestNote.
    const double dNotes = double(fTime * pNote->GetValue() * m_fBPM) / 240000.0;
    const float fDeviation = float(dNotes - 1.0) * 100.0f;
    long lReached = 0;
    float fReached = 0.0f;
    // Mapping to a position and back shows how much of the deviation the parameter can hold. If 2%
    // or more get lost, the time counts as near no note.
    pDeviation->MapValueToFaderPos(fDeviation, lReached);
    pDeviation->MapFaderPosToValue(lReached, fReached);
    const bool bNear = std::abs(fDeviation - fReached) < kRounding;
    m_lFreeTime = bNear ? kNone : pTime->GetPosition();
    pDeviation->SetValue(bNear ? fDeviation : 0.0f, lMode, this, lCause, eSource);
}

CDEPDelayPseudoTime::CDEPDelayPseudoTime(CPlugInShell* pShell, long lSync, long lNote, long lDeviation, long lLength)
    : CDEPDependency(Need(pShell))
{
    C *const pSync = Need(lSync), *const pNote = Need(lNote), *const pDeviation = Need(lDeviation),
             *const pLength = Need(lLength);
    Watch(pSync, C::kUpdateRules, C::kFlagLeads);
    Watch(pNote, C::kUpdateRules, C::kFlagLeads | C::kFlagLed);
    Watch(pDeviation, C::kUpdateRules, C::kFlagLeads | C::kFlagLed);
    // The length leads and is led, as changes go both ways. It needs mouse rules too, because
    // dragging it moves note and deviation.
    Watch(pLength, C::kUpdateRules | C::kMouseRules, C::kFlagLeads | C::kFlagLed | C::kFlagTakenOver);
}

// With the switch off the length is hidden and nothing is converted. Turning it on ends in the
// last branch, which takes the length from the note.
void CDEPDelayPseudoTime::UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource)
{
    C *const pNote = Watched(kNote), *const pDeviation = Watched(kDeviation), *const pLength = Watched(kLength);
    if (!pNote || !pDeviation || !pLength)
        return;
    if (IsWatched(kSync, lIndex)) {
        lPosition > 0 ? pLength->ClrFlag(C::kFlagHidden) : pLength->SetFlag(C::kFlagHidden);
        m_pShell->AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
    }
    if (WatchedPosition(kSync) == 0)
        return;
    if (IsWatched(kLength, lIndex)) {
        if (C::IsLoading(lMode)) // settings bring the note itself
            return;
        // A length of 0.3 gives the divisor 3.33, nearest to 1/2 triplet (3.0), and the deviation
        // (0.3 * 3 - 1) * 100 = -10%. The length scales begin at 1/36, which keeps the division
        // finite.
        const float fLength = pLength->GetValue();
        SetNearestNote(*pNote, 1.0f / fLength, lMode, this, lIndex, eSource);
        pDeviation->SetValue((fLength * pNote->GetValue() - 1.0f) * 100.0f, lMode, this, lIndex, eSource);
    } else {
        // The way back: (-10 + 100) * 0.01 / 3 = 0.3.
        pLength->SetValue((pDeviation->GetValue() + 100.0f) * 0.01f / pNote->GetValue(), lMode, this, -1,
                          kSourceLibrary);
    }
}

// Passes pressing and releasing the length on to note and deviation, but only while synced, when
// the length moves them.
bool CDEPDelayPseudoTime::MouseRequest(long lIndex, bool bDown)
{
    if (IsWatched(kLength, lIndex) && WatchedPosition(kSync) > 0)
        for (int i : { kNote, kDeviation })
            if (C* const pCtrl = Watched(i))
                pCtrl->ChangeMouseState(bDown, this, lIndex);
    return true;
}
}
