/*
 * Keeps parameters consistent with one another: each class watches some of them and answers a
 * change in UpdateRequest by moving, enabling or marking others. Most take the position of a
 * watched parameter in the order of the Watch calls as its index, so that order must not change
 * carelessly. Rules that move parameters ignore a setting being loaded, since it brings its own
 * values.
 */
#include "midi/arpeggiator/ArpeggiatorRules.h"
#include "framework/PlugInShell.h"
#include "midi/arpeggiator/ArpeggiatorParameters.h"

inline namespace vxdsp {

using namespace Arpeggiator;

using C = CCTRLController;
static constexpr int kLeadsAndLed = C::kFlagLeads | C::kFlagLed;

CDEPSilentCapture::CDEPSilentCapture(CPlugInShell* pShell) : CDEPDependency(Need(pShell))
{
    Watch(Need(kSilentCapture), C::kUpdateRules, C::kFlagLeads);
    Watch(Need(kDudidava), C::kUpdateRules, kLeadsAndLed);
    Watch(Need(kLatch), 0, C::kFlagLed);
    Watch(Need(kLatchMode), 0, C::kFlagLed);
    // A start value for the case that capture is switched off before it was ever switched on here.
    m_fPlayed = Need(kDudidava)->GetPresetValue();
}

void CDEPSilentCapture::UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource)
{
    if (C::IsLoading(lMode))
        return;
    const auto set = [&](int i, float fValue) {
        m_pShell->GetController(i)->SetValue(fValue, lMode, this, lIndex, eSource);
    };
    if (lIndex == kSilentCapture && lPosition != 0) {
        // Has to be read before kDudidava is set to 0 below. Switching capture off restores this
        // value, while switching kDudidava during capture ends the capture and keeps the new
        // value.
        m_fPlayed = m_pShell->CtrlValue(kDudidava);
        set(kDudidava, 0.0f);
        set(kLatch, 1.0f);
        set(kLatchMode, kLatchAdd);
        set(kClear, 1.0f);
    } else if (lIndex == kSilentCapture) {
        set(kDudidava, m_fPlayed);
        set(kLatchMode, kLatchTranspose);
    } else if (lIndex == kDudidava && m_pShell->CtrlValue(kSilentCapture) != 0.0f) {
        set(kSilentCapture, 0.0f);
        set(kLatchMode, kLatchTranspose);
    }
}

CDEPNonOverlappingRanges::CDEPNonOverlappingRanges(CPlugInShell* pShell, long lStartA, long lEndA, long lLimitA,
                                                   long lStartB, long lEndB, long lLimitB)
    : CDEPDependency(Need(pShell)), m_alLimits{ lLimitA, lLimitB }
{
    for (long lID : { lStartA, lEndA, lStartB, lEndB })
        Need(lID);
    // The order gives the indexes 0 and 1 to range A and 2 and 3 to range B. UpdateRequest
    // computes the other end and the other range from these bits.
    for (long lID : { lStartA, lEndA, lStartB, lEndB })
        Watch(Need(lID), C::kUpdateRules, kLeadsAndLed);
}

void CDEPNonOverlappingRanges::UpdateRequest(long lIndex, long p, long lMode, EventSource eSource)
{
    if (C::IsLoading(lMode)) // a setting brings all four ends
        return;
    int iMoved = 0;
    while (iMoved < 4 && !IsWatched(iMoved, lIndex))
        ++iMoved;
    if (iMoved == 4)
        return;
    // For index 3, the end of B, this gives the start 2, the end 3, and 0 and 1 for the other
    // range.
    const int iStart = iMoved & 2, iEnd = iStart + 1, iOtherStart = iStart ^ 2, iOtherEnd = iOtherStart + 1;
    const auto position = [this](int i) { return Watched(i)->GetPosition(); }; // negative before the first value
    const long lStart = position(iStart), lEnd = position(iEnd), lOtherStart = position(iOtherStart),
               lOtherEnd = position(iOtherEnd), lLimit = m_alLimits[iStart / 2];
    const auto set = [&](int i, long l) { Watched(i)->SetFaderPosition(l, lMode, this, lIndex, eSource, false); };
    // Puts the other range just below p. With p at 60, a range from 48 to 72 becomes 48 to 59, and
    // one from 60 to 72 shrinks to 59 alone. pushUp mirrors this above p.
    const auto pushDown = [&] {
        if (lOtherStart >= p)
            set(iOtherStart, p - 1);
        set(iOtherEnd, p - 1);
    };
    const auto pushUp = [&] {
        if (lOtherEnd <= p)
            set(iOtherEnd, p + 1);
        set(iOtherStart, p + 1);
    };

    if (iMoved == iStart && p <= lEnd) {
        // The limit counts both ends: a start at 36 with the limit 12 pulls an end at 60 down to
        // 47, which leaves 12 positions. A negative limit means none.
        if (lLimit >= 0 && lEnd >= p + lLimit)
            set(iEnd, p + lLimit - 1);
        if (lEnd > lOtherEnd && lOtherEnd >= p)
            pushDown();
    } else if (iMoved == iStart) {
        // The start has passed its own end, so the range shrinks to p. Moving the start of 40 to
        // 50 up to 60 turns another range from 55 to 70 into 61 to 70. A range that lies wholly
        // between the old end and p is jumped over and stays.
        if ((lOtherStart <= lEnd || lOtherEnd >= p) && lOtherEnd > lEnd && lOtherStart <= p)
            pushUp();
        set(iEnd, p);
    } else if (lStart <= p) {
        if (lLimit >= 0 && lStart < p + 1 - lLimit)
            set(iStart, p + 1 - lLimit);
        if (lOtherStart > lStart && lOtherStart <= p)
            pushUp();
    } else {
        // The mirrored case, with the end moved below the start. The last part of the condition
        // spares a range that lies wholly between p and the old start.
        if (lStart > lOtherStart && lOtherEnd >= p && !(lOtherStart > p && lStart > lOtherEnd))
            pushDown();
        set(iStart, p);
    }
}

CDEPLatchRemote::CDEPLatchRemote(CPlugInShell* pShell) : CDEPDependency(Need(pShell))
{
    Watch(Need(kLatch), C::kUpdateRules, 0);
}

// A change of kLatch from whatever source clears the mark. HandleController therefore calls
// SetLatched after it has moved the parameter, and the other order would lose it.
void CDEPLatchRemote::UpdateRequest(long, long, long, EventSource) { m_bLatched = false; }

CDEPGridLatchControlEnabling::CDEPGridLatchControlEnabling(CPlugInShell* pShell) : CDEPDependency(Need(pShell))
{
    Watch(Need(kLatch), C::kUpdateRules, 0);
    Watch(Need(kGridControl), C::kUpdateRules, 0);
}

void CDEPGridLatchControlEnabling::UpdateRequest(long, long, long, EventSource)
{
    // The pattern controls need the grid. Steps entered by button need the opposite, a latch
    // without the grid, so the two groups are never enabled together.
    const bool bLatch = m_pShell->CtrlValue(kLatch) > 0.0f, bGrid = m_pShell->CtrlValue(kGridControl) > 0.0f;
    for (int i : { kPatternLength, kNextPattern, kPreviousPattern, kPatternSave, kPatterns })
        m_pShell->SetControllerEnabled(i, bGrid);
    for (int i : { kAddRest, kAddTie, kAddChord })
        m_pShell->SetControllerEnabled(i, bLatch && !bGrid);
    m_pShell->AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
}

CDEPPreviousNextPos::CDEPPreviousNextPos(CPlugInShell* pShell, long lTarget, long lPrevious, long lNext)
    : CDEPDependency(Need(pShell))
{
    C *pTarget = Need(lTarget), *pPrevious = Need(lPrevious), *pNext = Need(lNext);
    // Target, next, previous: UpdateRequest looks them up under kTarget, kNext and kPrevious, so
    // the calls have to keep to those indexes.
    Watch(pTarget, 0, C::kFlagLed);
    for (C* p : { pNext, pPrevious })
        Watch(p, C::kUpdateRules, kLeadsAndLed | C::kFlagMomentary | C::kFlagTakenOver);
}

void CDEPPreviousNextPos::UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource)
{
    const int iButton = IsWatched(kNext, lIndex) ? kNext : kPrevious;
    // Reacts to the press alone. The button's return to 0 at the end of this method is no press
    // and stops here.
    if (lPosition != 1 || C::IsLoading(lMode) || !IsWatched(iButton, lIndex) || !Watched(kTarget))
        return;
    const long l = WatchedPosition(kTarget) + (iButton == kNext ? 1 : -1);
    // There is no wrap-around: at the last position "next" leaves the target alone, but the button
    // is still released below.
    if (l >= 0 && l <= Watched(kTarget)->GetMaxPosition())
        Watched(kTarget)->SetFaderPosition(l, lMode, this, lIndex, eSource, false);
    Watched(iButton)->SetFaderPosition(0, C::kModeRule, this, lIndex, eSource, false);
}
}
