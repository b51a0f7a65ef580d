/*
 * Each rule here ties controllers of one plug-in together. Its constructor registers them with
 * Watch, and the order of those calls gives the slot numbers that IsWatched, Watched and
 * WatchedPosition take later. FilterRequest may change a position before it is set, UpdateRequest
 * carries a change over to the other slots, and MouseRequest hears of presses and releases. A rule
 * that moves a controller passes itself as the sender. Slots can be empty, so most uses of another
 * controller are guarded.
 */
#include "params/LinkRules.h"
#include "framework/PlugInShell.h"
#include <algorithm>
#include <stdexcept>

inline namespace vxdsp {

using C = CCTRLController;

CDEPAutoOff::CDEPAutoOff(CPlugInShell* pShell, long lButton, float fOff, bool bWaitForRelease)
    : CDEPDependency(Need(pShell)), m_bWaitForRelease(bWaitForRelease)
{
    // The button leads and is led at once, because the rule answers the button's own change by
    // moving it again.
    Watch(Need(lButton), C::kUpdateRules | C::kMouseRules,
          C::kFlagLeads | C::kFlagLed | C::kFlagMomentary | C::kFlagTakenOver);
    if (!Watched(0)->MapValueToFaderPos(fOff, m_lOffPosition))
        m_lOffPosition = -1;
}

CDEPAutoOff::CDEPAutoOff(CPlugInShell* pShell, CCTRLController* pButton, float fOff, bool bWaitForRelease)
    : CDEPDependency(Need(pShell)), m_bWaitForRelease(bWaitForRelease)
{
    // The check comes before Watch, and the mapping below calls a member of the button.
    if (!pButton)
        throw std::invalid_argument("CDEPAutoOff: pCtrl required");
    Watch(pButton, C::kUpdateRules | C::kMouseRules,
          C::kFlagLeads | C::kFlagLed | C::kFlagMomentary | C::kFlagTakenOver);
    if (!pButton->MapValueToFaderPos(fOff, m_lOffPosition))
        m_lOffPosition = -1;
}

void CDEPAutoOff::UpdateRequest(long lIndex, long, long, EventSource eSource)
{
    if (!IsWatched(0, lIndex))
        return;
    // While the button is held, the return is only noted, and MouseRequest carries it out on
    // release. In all other cases it happens right here, within the update.
    if (m_bWaitForRelease && Watched(0)->IsMouseDown())
        m_bPending = true;
    else
        Watched(0)->SetFaderPosition(m_lOffPosition, C::kModeRule, this, lIndex, eSource, false);
}

bool CDEPAutoOff::MouseRequest(long lIndex, bool bDown)
{
    // A release without a noted change leaves the button alone.
    if (!bDown && m_bPending && IsWatched(0, lIndex)) {
        m_bPending = false;
        Watched(0)->SetFaderPosition(m_lOffPosition, C::kModeRule, this, -1, kSourceLibrary, false);
    }
    return true;
}

CDEPDoubleSlider::CDEPDoubleSlider(CPlugInShell* pShell, long lLow, long lHigh, bool bPush, long lGap)
    : CDEPDependency(Need(pShell)), m_bPush(bPush), m_lGap(lGap)
{
    C *pLow = Need(lLow), *pHigh = Need(lHigh);
    // Both handles are limited by the low one's range, so the two controllers need the same number
    // of positions.
    m_lMax = pLow->GetMaxPosition();
    // Low comes first, which makes the slots match kLow and kHigh. Without bPush the rule only
    // filters and asks for no updates.
    for (C* p : { pLow, pHigh })
        Watch(p, C::kFilterRules | (bPush ? C::kUpdateRules + 0L : 0), bPush ? C::kFlagLeads | C::kFlagLed : 0);
}

long CDEPDoubleSlider::FilterRequest(long lIndex, long lPosition, long)
{
    // Somebody wants the handle here, even if it stands here already
    m_alHome[IsWatched(kLow, lIndex) ? kLow : kHigh] = kNotPushed;
    // When pushing, a handle stops only where the other has no room left: with 100 as the last
    // position and a gap of 10, low gets up to 90. Otherwise it stops at the other: with high at
    // 50, low gets up to 40. With high at 5 the limit is 0, not -5.
    if (IsWatched(kLow, lIndex))
        return std::min(lPosition, m_bPush ? m_lMax - m_lGap : std::max(WatchedPosition(kHigh) - m_lGap, 0L));
    if (IsWatched(kHigh, lIndex))
        return std::max(lPosition, std::min(m_bPush ? m_lGap : WatchedPosition(kLow) + m_lGap, m_lMax));
    return lPosition;
}

void CDEPDoubleSlider::UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource)
{
    const int iMoved = IsWatched(kLow, lIndex) ? kLow : kHigh, iOther = iMoved == kLow ? kHigh : kLow;
    if (C::IsLoading(lMode))
        m_alHome[iMoved] = kNotPushed; // loading asks no filter, which would have done this
    // Loaded positions push nothing.
    if (C::IsLoading(lMode) || !Watched(iOther))
        return;
    const bool bSong = eSource == kSourceAutomation;
    // With a gap of 10 and high at 50, automation moves low to 60: high goes to 70 and 50 is kept
    // as its home. Low at 45 puts high at 55, still measured from 50. Low at 30 needs only 40, so
    // high is back at 50 and the home is forgotten.
    const long lNow = WatchedPosition(iOther), lPushedFrom = m_alHome[iOther],
               lHome = bSong && lPushedFrom != kNotPushed ? lPushedFrom : lNow,
               lTo = iMoved == kLow ? std::max(lHome, lPosition + m_lGap) : std::min(lHome, lPosition - m_lGap);
    if (bSong || lTo != lNow) // a hand pushes for good, automation only until it moves back
        m_alHome[iOther] = bSong && lTo != lHome ? lHome : kNotPushed;
    if (lTo != lNow) // hosts that record the pushed handle hear of it, or both lanes would push each other afterwards
        Watched(iOther)->SetFaderPosition(lTo, lMode, this, lIndex, eSource, true);
}

CDEPLinkByValue::CDEPLinkByValue(CPlugInShell* pShell, long lA, long lB, bool bOneWay, bool bSyncNow)
    : CDEPDependency(Need(pShell)), m_bOneWay(bOneWay)
{
    C *pA = Need(lA), *pB = Need(lB);
    constexpr int kBoth = C::kFlagLeads | C::kFlagLed;
    // One way, A only leads and B is only led, and B's changes aren't even asked for.
    Watch(pA, C::kUpdateRules, bOneWay ? int(C::kFlagLeads) : kBoth);
    Watch(pB, bOneWay ? 0L : C::kUpdateRules, bOneWay ? int(C::kFlagLed) : kBoth);
    // A's value wins at the start, too. Both are already watched by then.
    if (bSyncNow)
        pB->SetValue(pA->GetValue(), C::kModeRule, this, -1, kSourceLibrary);
}

void CDEPLinkByValue::UpdateRequest(long lIndex, long, long lMode, EventSource eSource)
{
    const bool bFromA = IsWatched(kA, lIndex);
    // While loading, only A passes its value on, so a loaded B can't overwrite A.
    if (!bFromA && (m_bOneWay || C::IsLoading(lMode) || !IsWatched(kB, lIndex)))
        return;
    // Values are handed over, not positions, so the two may have different scales.
    if (C* pTo = Watched(bFromA ? kB : kA))
        pTo->SetValue(Watched(bFromA ? kA : kB)->GetValue(), lMode, this, lIndex, eSource);
}

CDEPEnableDisableUnlessValueX::CDEPEnableDisableUnlessValueX(CPlugInShell* pShell, long lSwitch, long lTarget, float fX,
                                                             bool bEnableOnlyAtX)
    : CDEPDependency(Need(pShell)), m_bEnableOnlyAtX(bEnableOnlyAtX)
{
    C *pSwitch = Need(lSwitch), *pTarget = Need(lTarget);
    // The value is turned into a position once, so later comparisons are between whole numbers.
    // Without such a position the rule could never switch, hence the exception.
    if (!pSwitch->MapValueToFaderPos(fX, m_lX))
        throw std::invalid_argument("No fader position for given float value found!");
    Watch(pSwitch, C::kUpdateRules, C::kFlagLeads);
    Watch(pTarget, 0, 0);
}

void CDEPEnableDisableUnlessValueX::UpdateRequest(long lIndex, long lPosition, long, EventSource)
{
    if (!IsWatched(kSwitch, lIndex))
        return;
    // Only entering or leaving X counts. With X at 2, a step from 0 to 1 does nothing and one from
    // 1 to 2 switches. The initial -1 marks the first update, which always goes through because
    // the target's flag may not fit the switch yet.
    const long lBefore = m_lBefore.Exchange(lPosition);
    const bool bAtX = lPosition == m_lX, bWasAtX = lBefore == m_lX, bFirst = lBefore == -1;
    if (bAtX == bWasAtX && !bFirst)
        return;
    // With m_bEnableOnlyAtX the target is enabled at X and disabled elsewhere; without it, the
    // other way round.
    if (C* pTarget = Watched(kTarget))
        bAtX == m_bEnableOnlyAtX ? pTarget->ClrFlag(C::kFlagDisabled) : pTarget->SetFlag(C::kFlagDisabled);
    m_pShell->AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
}

void CDEPEnableDisableUnlessValueX::ControllerReplaced(CCTRLController* pOld, CCTRLController* pNew)
{
    // The new target has to inherit the flag, because UpdateRequest sets it only when the switch
    // crosses X. The comparison needs the old controller still in its slot, so it comes before the
    // call of the base class.
    if (pNew && pOld && pOld == Watched(kTarget) && pOld->CheckFlag(C::kFlagDisabled))
        pNew->SetFlag(C::kFlagDisabled);
    CDEPDependency::ControllerReplaced(pOld, pNew);
}

// The count is taken from the member, as the argument has been moved from by then. This relies on
// m_vConditions being declared before m_iTargets, and that before m_iEnd.
CDEPControlEnableState::CDEPControlEnableState(CPlugInShell* pShell, std::vector<TCondition> vConditions,
                                               std::vector<long> const& vTargets, bool bAny)
    : CDEPDependency(Need(pShell)), m_vConditions(std::move(vConditions)), m_iTargets(int(m_vConditions.size())),
      m_iEnd(m_iTargets), m_bAny(bAny)
{
    // A missing parameter is passed to Watch as well, because UpdateRequest takes slot i for
    // condition i.
    for (TCondition const& condition : m_vConditions)
        Watch(pShell->GetController(int(condition.m_lIndex)), C::kUpdateRules, C::kFlagLeads);
    // Without any target m_iEnd stays equal to m_iTargets, and the loop over the targets does
    // nothing.
    for (long lTarget : vTargets)
        if (C* pTarget = pShell->GetController(int(lTarget)))
            m_iEnd = Watch(pTarget, 0, C::kFlagLed) + 1;
}

void CDEPControlEnableState::UpdateRequest(long lIndex, long, long, EventSource)
{
    bool bConcerned = false, bAll = true, bOne = false;
    for (int i = 0; i < m_iTargets; ++i) {
        // Leaves before any flag is touched, whichever parameter has changed.
        if (Watched(i) && Watched(i)->CheckFlag(C::kFlagHidden))
            return;
        TCondition const& condition = m_vConditions[i];
        // The second comparison turns the result round for inverted conditions: position 3 against
        // an inverted 2 gives false != true, so it holds.
        const bool bHolds = (WatchedPosition(i) == condition.m_lPosition) != condition.m_bInverted;
        bConcerned = bConcerned || IsWatched(i, lIndex);
        bAll = bAll && bHolds;
        bOne = bOne || bHolds;
    }
    if (!bConcerned)
        return;
    const bool bDisable = m_bAny ? bOne : bAll;
    bool bNews = false;
    // The flag call stands left of the ||. On the right it would be skipped for all targets after
    // the first one that reports news.
    for (int i = m_iTargets; i < m_iEnd; ++i)
        if (C* pTarget = Watched(i))
            bNews = (bDisable ? pTarget->SetFlag(C::kFlagDisabled) : pTarget->ClrFlag(C::kFlagDisabled)) || bNews;
    if (bNews)
        m_pShell->AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
}

CDEPHandlePolySync::CDEPHandlePolySync(CPlugInShell* pShell, long lSwitch) : CDEPDependency(Need(pShell))
{
    Watch(Need(lSwitch), C::kUpdateRules, C::kFlagLeads | C::kFlagTakenOver);
}

CDEPHandlePolySync::CDEPHandlePolySync(CPlugInShell* pShell, CCTRLController* pSwitch, CCTRLController* pSynced)
    : CDEPDependency(Need(pShell))
{
    // The switch has to be watched first, since slot 0 stands for it everywhere in this class.
    Watch(pSwitch, C::kUpdateRules, C::kFlagLeads | C::kFlagTakenOver);
    RegisterPolySync(pSynced);
}

void CDEPHandlePolySync::RegisterPolySync(CCTRLController* pSynced)
{
    // Keeps m_vSent as long as the list of slots, so that entry i belongs to slot i. The first
    // parameter gets slot 1, which makes two entries.
    if (pSynced)
        m_vSent.resize(size_t(Watch(pSynced, C::kFilterRules | C::kUpdateRules, C::kFlagLed)) + 1);
}

void CDEPHandlePolySync::Note(long lIndex, bool bSent)
{
    // Starts behind the switch. An index that isn't among the parameters changes nothing.
    for (int i = 1; i < int(m_vSent.size()); ++i)
        if (IsWatched(i, lIndex))
            bSent ? m_vSent[size_t(i)].Set(*m_pShell) : m_vSent[size_t(i)].Forget();
}

// True if the value comes from a host, editor or setting, which mean it as it is. A value set by a rule follows from
// another parameter.
static bool ComesFromOutside(long lMode) { return (lMode & C::kModeHost) == C::kModeHost || C::IsLoading(lMode); }

// Notes also positions where the parameter stands already
long CDEPHandlePolySync::FilterRequest(long lIndex, long lPosition, long lMode)
{
    // Moves made by other rules leave the note as it is here; UpdateRequest decides about them.
    if (ComesFromOutside(lMode))
        Note(lIndex, true);
    return lPosition;
}

void CDEPHandlePolySync::UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource)
{
    const bool bAutomated = eSource == kSourceAutomation;
    // Here the source is known, so a change that isn't automation takes back what the filter has
    // noted.
    if (!IsWatched(0, lIndex))
        return Note(lIndex, bAutomated);
    for (int i = 1; i < int(m_vSent.size()); ++i) {
        C* const pSynced = Watched(i);
        // This concerns a parameter that was sent just before its switch. One that arrives after
        // it finds the new scale in place already.
        const bool bMeant = bAutomated && m_vSent[size_t(i)].IsNow(*m_pShell);
        if (pSynced)
            pSynced->SetSync(lPosition != 0, ComesFromOutside(lMode) && !bMeant);
        // Must follow SetSync, so that the unchanged position number is set again on the new
        // scale.
        if (pSynced && bMeant)
            pSynced->SetFaderPosition(pSynced->GetPosition(), C::kModeHostText, this, lIndex, eSource, false);
    }
}

CDEPSurroundPanRadius::CDEPSurroundPanRadius(CPlugInShell* pShell, long lA, long lB) : CDEPDependency(Need(pShell))
{
    C *pA = Need(lA), *pB = Need(lB);
    Watch(pA, C::kUpdateRules, C::kFlagLeads | C::kFlagLed | C::kFlagHidden);
    Watch(pB, C::kUpdateRules | C::kMouseRules, C::kFlagLeads | C::kFlagLed | C::kFlagTakenOver);
}

void CDEPSurroundPanRadius::UpdateRequest(long lIndex, long, long lMode, EventSource eSource)
{
    const bool bFromA = IsWatched(kA, lIndex);
    C *pA = Watched(kA), *pTo = Watched(bFromA ? kB : kA);
    // The same formula serves both directions: with 100 as the last position, A at 30 puts B at
    // 70, and B at 70 puts A at 30. Loading mirrors nothing.
    if (!C::IsLoading(lMode) && pA && pTo && (bFromA || IsWatched(kB, lIndex)))
        pTo->SetFaderPosition(pA->GetMaxPosition() - WatchedPosition(bFromA ? kA : kB), lMode, this, lIndex, eSource,
                              false);
}

bool CDEPSurroundPanRadius::MouseRequest(long lIndex, bool bDown)
{
    if (!IsWatched(kB, lIndex))
        return true;
    if (C* pA = Watched(kA))
        pA->ChangeMouseState(bDown, this, lIndex);
    // The touch has been handed to A, so it isn't to count as B's own.
    return false;
}

CDEPTriggerUndoStepOnTouch::CDEPTriggerUndoStepOnTouch(CPlugInShell* pShell, long lCtrl) : CDEPDependency(Need(pShell))
{
    Watch(Need(lCtrl), C::kMouseRules, 0);
}
bool CDEPTriggerUndoStepOnTouch::MouseRequest(long lIndex, bool bDown)
{
    // Only the press counts, so one touch gives one undo step.
    if (bDown && IsWatched(0, lIndex))
        m_pShell->AutomationCallback(-1, kHintUndoStep, -1, kSourceLibrary);
    return true;
}

CDEPGraphPreviewOnTouch::CDEPGraphPreviewOnTouch(CPlugInShell* pShell, long lCtrl) : CDEPDependency(Need(pShell))
{
    Watch(Need(lCtrl), C::kMouseRules, 0);
}
bool CDEPGraphPreviewOnTouch::MouseRequest(long lIndex, bool bDown)
{
    // Releases send nothing.
    if (bDown && IsWatched(0, lIndex))
        m_pShell->AutomationCallback(-1, kHintTouchBegins, -1, kSourceLibrary);
    return true;
}
}
