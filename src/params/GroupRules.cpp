/*
 * Carries a change of one controller over to others: between a menu and its buttons, among linked
 * sliders, between a proxy and the chosen voice, from two buttons to a value, and from a model to
 * its targets. Constructors and register methods enter the controllers with Watch, and the order
 * of those calls matters where a rule finds its controllers again by the numbers it answers.
 * UpdateRequest then does the work; where it changes a controller that the rule itself listens to,
 * it passes this as the sender, so that the change doesn't come back.
 */
#include "params/GroupRules.h"
#include "framework/PlugInShell.h"
#include <algorithm>
#include <new>

inline namespace vxdsp {

using C = CCTRLController;
static constexpr int kLeadsAndLed = C::kFlagLeads | C::kFlagLed;

CDEPMenuToRadioButton::CDEPMenuToRadioButton(CPlugInShell* pShell, CCTRLController* pMenu, float fNoButton)
    : CDEPDependency(Need(pShell)), m_vPositions(1)
{
    Watch(pMenu, C::kUpdateRules, kLeadsAndLed | C::kFlagTakenOver | C::kFlagHidden);
    pMenu->MapValueToFaderPos(fNoButton, m_vPositions[0]);
}

void CDEPMenuToRadioButton::RegisterButton(CCTRLController* pButton, float fValue)
{
    long lPosition;
    if (!pButton || !Watched(0) || !Watched(0)->MapValueToFaderPos(fValue, lPosition))
        return;
    // Both lists grow together, so that a button's number is also its index in m_vPositions: the
    // first button is 1, after the menu at 0.
    Watch(pButton, C::kUpdateRules, kLeadsAndLed);
    m_vPositions.push_back(lPosition);
}

void CDEPMenuToRadioButton::UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource)
{
    const int iCount = int(m_vPositions.size());
    const auto Show = [&](int iButton, bool bOn) { // only reports, because a button's change does nothing by itself
        if (C* pButton = Watched(iButton))
            pButton->SetFaderPosition(bOn, C::kReport, this, lIndex, eSource, false);
    };
    if (IsWatched(0, lIndex)) {
        for (int i = 1; i < iCount; ++i)
            Show(i, m_vPositions[i] == lPosition);
        return;
    }
    int iButton = 1;
    while (iButton < iCount && !IsWatched(iButton, lIndex))
        ++iButton;
    if (iButton == iCount || C::IsLoading(lMode) || !Watched(0))
        return;
    // A button that goes on switches the others off and moves the menu to its position. One that
    // goes off moves the menu to m_vPositions[0], unless another button is still on: with buttons
    // 1 and 3 on, switching 1 off leaves the menu as it is.
    bool bOtherOn = false;
    for (int i = 1; i < iCount; ++i)
        if (i != iButton && lPosition == 1)
            Show(i, false);
        else if (i != iButton)
            bOtherOn = bOtherOn || WatchedPosition(i) == 1;
    if (!bOtherOn)
        Watched(0)->SetFaderPosition(m_vPositions[lPosition == 1 ? size_t(iButton) : 0], lMode, this, lIndex, eSource,
                                     false);
}

CDEPSliderGroup::CDEPSliderGroup(CPlugInShell* pShell, int iSlots, int* pStatus, bool bSameValue)
    : CDEPDependency(Need(pShell)), m_bSameValue(bSameValue)
{
    *pStatus = -1;
    try {
        m_vSlots.resize(size_t(std::max(iSlots, 0)));
        *pStatus = 0;
    } catch (const std::bad_alloc&) {
    }
}

bool CDEPSliderGroup::IsMember(long lID) const
{
    return std::ranges::any_of(Used(), [=](TSlot const& slot) { return slot.m_iID == lID; });
}

bool CDEPSliderGroup::AddControllerWithID(int iID)
{
    const size_t uUsed = Used().size(); // read once: if two threads come together, both stay within the slots
    if (iID == 0 || uUsed >= m_vSlots.size())
        return false;
    if (C* pCtrl = m_pShell->GetController(iID); pCtrl && m_bLinked) {
        // A slider that leaves and joins again is still watched from the first time, so it isn't
        // entered twice; its flags were cleared when it left and are set again below.
        if (std::ranges::find(m_vWatchedIDs, iID) == m_vWatchedIDs.end()) {
            Watch(pCtrl, C::kFilterRules | C::kUpdateRules, kLeadsAndLed);
            m_vWatchedIDs.push_back(iID);
        }
        pCtrl->SetFlag(kLeadsAndLed);
    }
    // The slot is filled before m_iUsed counts it, so that a thread moving sliders meanwhile
    // doesn't come upon an unfilled one.
    m_vSlots[uUsed] = { iID, 0.0f };
    m_iUsed = int(uUsed) + 1;
    CalcOffsets();
    return true;
}

void CDEPSliderGroup::RemoveControllerWithID(int iID)
{
    const std::span<TSlot> used = Used();
    const auto it = std::ranges::find_if(used, [&](TSlot const& slot) { return slot.m_iID == iID; });
    if (it == used.end())
        return;
    if (C* pCtrl = m_pShell->GetController(iID))
        pCtrl->ClrFlag(kLeadsAndLed);
    // The rule stays in the controller's lists; UpdateRequest turns the slider away because
    // IsMember no longer finds it.
    std::copy(it + 1, used.end(), it);
    m_iUsed = int(used.size()) - 1;
    CalcOffsets();
}

void CDEPSliderGroup::LinkFaders(bool bLink)
{
    m_bLinked = bLink;
    if (bLink)
        CalcOffsets();
}

void CDEPSliderGroup::CalcOffsets()
{
    ForgetLanes();
    for (TSlot& slot : Used()) {
        C* pCtrl = m_pShell->GetController(slot.m_iID);
        if (!pCtrl)
            return;
        // With one shared value the first slot leads and the others are set to it. Otherwise
        // m_fOffset is simply the slider's own value, since just the differences are used.
        if (m_bSameValue && &slot != m_vSlots.data())
            pCtrl->SetValue(m_vSlots[0].m_fOffset);
        else
            slot.m_fOffset = pCtrl->GetValue();
    }
}

float CDEPSliderGroup::OffsetofIDtoID(int iA, int iB) const
{
    const auto Offset = [&](int iID) {
        for (TSlot const& slot : Used())
            if (slot.m_iID == iID)
                return slot.m_fOffset.Get();
        return 0.0f;
    };
    return m_bSameValue ? 0.0f : Offset(iA) - Offset(iB);
}

void CDEPSliderGroup::ForgetLanes()
{
    m_iLane = kNoLane;
    for (TSlot& slot : Used())
        slot.m_bTold = false;
}

long CDEPSliderGroup::FilterRequest(long lIndex, long lPosition, long lMode)
{
    for (TSlot& slot : Used())
        if (slot.m_iID == lIndex && lMode == C::kModeHost)
            slot.m_bTold = true;
    return lPosition;
}

void CDEPSliderGroup::UpdateRequest(long lIndex, long, long lMode, EventSource eSource)
{
    // Lane 5 alone makes m_iLane 5; a change by lane 8 turns it into kSeveralLanes, where it stays
    // until ForgetLanes. A change from any other source calls that, so the next lane starts as a
    // single one again.
    if (eSource != kSourceAutomation)
        ForgetLanes();
    else if (m_bLanesPart)
        m_iLane = m_iLane == kNoLane || m_iLane == lIndex ? int(lIndex) : kSeveralLanes;
    C* pChanged = m_pShell->GetController(int(lIndex));
    if (C::IsLoading(lMode) || !m_bLinked || !pChanged || !IsMember(lIndex))
        return;
    const float fValue = pChanged->GetValue();
    for (TSlot const& slot : Used()) {
        const int iID = slot.m_iID;
        if (iID == lIndex || (m_iLane == kSeveralLanes && slot.m_bTold))
            continue;
        C* pCtrl = m_pShell->GetController(iID);
        if (!pCtrl)
            return;
        // With offsets of 0.75 and 0.5, moving the second slider to 0.25 sets the first to 0.5.
        // The offsets themselves aren't changed here, so the distance doesn't drift over many
        // moves.
        pCtrl->SetValue(fValue + OffsetofIDtoID(iID, int(lIndex)), lMode, this, lIndex, eSource);
    }
}

CDEPVoiceSelect::CDEPVoiceSelect(CPlugInShell* pShell, long lSelector, long lProxy, long lFirst, long lStride)
    : CDEPDependency(Need(pShell))
{
    // All controllers are looked up before the first Watch, since Need throws and the flags set by
    // Watch would remain. With lFirst 100, lStride 10 and a highest selector position of 3, the
    // voices are 100, 110, 120 and 130.
    C *pSelector = Need(lSelector), *pProxy = Need(lProxy);
    std::vector<C*> vpVoices;
    for (long k = 0; k <= pSelector->GetMaxPosition(); ++k)
        vpVoices.push_back(Need(lFirst + k * lStride));
    // The order must match the enum: selector 0, proxy 1, then the voices from 2, so that Selected
    // finds voice k at 2 + k.
    Watch(pSelector, C::kUpdateRules, C::kFlagLeads | C::kFlagNotSaved);
    Watch(pProxy, C::kUpdateRules | C::kMouseRules, kLeadsAndLed | C::kFlagNotSaved | C::kFlagTakenOver);
    for (C* pVoice : vpVoices)
        Watch(pVoice, C::kUpdateRules | C::kPresetRules, kLeadsAndLed | C::kFlagHidden);
}

void CDEPVoiceSelect::UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource)
{
    C *pProxy = Watched(kProxy), *pVoice = Watched(Selected());
    if (IsWatched(kSelector, lIndex)) {
        // If the selector moves while the proxy is held, the voice that got the touch is released
        // here, because the proxy's own release will go to the new voice.
        if (m_iTouched >= 0 && m_iTouched != Selected()) {
            if (C* pTouched = Watched(m_iTouched))
                pTouched->ChangeMouseState(false, this, lIndex);
            m_iTouched = -1;
        }
        if (pProxy && pVoice)
            pProxy->SetFaderPosition(WatchedPosition(Selected()), C::kSnap | C::kFilter | C::kUpdate | C::kReport, this,
                                     lIndex, eSource, false);
    } else if (IsWatched(kProxy, lIndex)) {
        if (!pVoice || C::IsLoading(lMode))
            return;
        pVoice->SetFaderPosition(lPosition, lMode, this, lIndex, eSource, false);
        if (const long lTaken = pVoice->GetPosition(); lTaken != lPosition) // other rules may have changed the position
            pProxy->SetFaderPosition(lTaken, C::kSnap | C::kFilter | C::kUpdate, this, lIndex, eSource, false);
    } else if (pProxy && IsWatched(Selected(), lIndex)) {
        pProxy->SetFaderPosition(lPosition, C::kSnap | C::kFilter | C::kUpdate, this, lIndex, eSource, false);
    }
}

bool CDEPVoiceSelect::MouseRequest(long lIndex, bool bDown)
{
    if (!IsWatched(kProxy, lIndex))
        return true;
    m_iTouched = bDown ? Selected() : -1;
    if (C* pVoice = Watched(Selected()))
        pVoice->ChangeMouseState(bDown, this, lIndex);
    return false;
}

void CDEPVoiceSelect::PresetRequest(long lIndex, float fValue)
{
    if (Watched(kProxy) && IsWatched(Selected(), lIndex))
        Watched(kProxy)->SetPresetValue(fValue, this);
}

CDEPDoubleHalveValue::CDEPDoubleHalveValue(CPlugInShell* pShell, long lValue, long lHalve, long lDouble, int iStep,
                                           long lModeSwitch, bool bInvertMode)
    : CDEPDependency(Need(pShell)), m_iStep(iStep), m_bHasMode(lModeSwitch >= 0), m_bInvert(bInvertMode)
{
    C *pValue = Need(lValue), *pHalve = Need(lHalve), *pDouble = Need(lDouble),
      *pMode = m_bHasMode ? Need(lModeSwitch) : nullptr;
    m_lMax = pValue->GetMaxPosition();
    Watch(pValue, 0, C::kFlagLed);
    for (C* pButton : { pHalve, pDouble })
        Watch(pButton, C::kUpdateRules, kLeadsAndLed | C::kFlagMomentary | C::kFlagTakenOver);
    if (pMode) {
        Watch(pMode, C::kUpdateRules, C::kFlagLeads);
        m_bEnabled = (WatchedPosition(kMode) >= 1) != m_bInvert;
    }
}

void CDEPDoubleHalveValue::UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource)
{
    if (m_bHasMode && IsWatched(kMode, lIndex)) {
        m_bEnabled = (lPosition >= 1) != m_bInvert;
        return;
    }
    const bool bDouble = IsWatched(kDouble, lIndex);
    C* pValue = Watched(kValue);
    if (!m_bEnabled || lPosition != 1 || C::IsLoading(lMode) || !pValue || (!bDouble && !IsWatched(kHalve, lIndex)))
        return;
    long p = WatchedPosition(kValue) + (bDouble ? m_iStep : -m_iStep);
    // Steps that would leave the range are dropped rather than clamped: at position 5 a step of
    // -12 does nothing. With iStep below 1 the sum is unused, and MapValueToFaderPos fills p from
    // the doubled or halved value.
    if (m_iStep >= 1 ? p >= 0 && p <= m_lMax
                     : pValue->MapValueToFaderPos(pValue->GetValue() * (bDouble ? 2.0f : 0.5f), p))
        SetValueControlPosWithTouchReleaseFrame(p, lMode, lIndex, eSource);
    // The button goes back to 0 even if the value couldn't move, so it can be pressed again.
    Watched(bDouble ? kDouble : kHalve)->SetFaderPosition(0, C::kModeRule, this, lIndex, eSource, false);
}

void CDEPDoubleHalveValue::SetValueControlPosWithTouchReleaseFrame(long lPosition, long lMode, long lCause,
                                                                   EventSource eSource)
{
    C* pValue = Watched(kValue);
    if (!pValue)
        return;
    m_pShell->AutomationCallback(pValue->GetIndex(), kHintTouchBegins, -1, kSourceLibrary);
    pValue->SetFaderPosition(lPosition, lMode, this, lCause, eSource, false);
    m_pShell->AutomationCallback(pValue->GetIndex(), kHintTouchEnds, -1, kSourceLibrary);
}

CDEPModelLink::CDEPModelLink(CPlugInShell* pShell, long lModel, long lSwitch1, long lTarget1, long lSwitch2,
                             long lTarget2, long lSwitch3, long lTarget3, long lSwitch4, long lTarget4)
    : CDEPDependency(Need(pShell))
{
    Watch(Need(lModel), C::kUpdateRules, C::kFlagLeads);
    const long aIDs[4][2] = {
        { lSwitch1, lTarget1 }, { lSwitch2, lTarget2 }, { lSwitch3, lTarget3 }, { lSwitch4, lTarget4 }
    };
    for (int i = 0; i < 4; ++i) {
        C *pSwitch = pShell->GetController(int(aIDs[i][0])), *pTarget = pShell->GetController(int(aIDs[i][1]));
        m_aPairs[i] = { -1, -1 };
        // Switch and target are watched without rules: turning a switch on changes nothing until
        // the model is next set, and a target set by this rule doesn't come back to it.
        if (pSwitch && pTarget) {
            m_aPairs[i].m_iSwitch = Watch(pSwitch, 0, 0);
            m_aPairs[i].m_iTarget = Watch(pTarget, 0, C::kFlagLed);
        }
    }
}

void CDEPModelLink::UpdateRequest(long lIndex, long, long lMode, EventSource)
{
    // The values of the four pairs' targets, by model; the third pair has none
    constexpr int kModels = 9;
    static constexpr float kValues[4][kModels] = {
        { 0, 0, 0, 0, 0, 0, 0, 0, 1 }, { 3, 2, 2, 0, 0, 1, 3, 4, 5 }, {}, { 6, 3, 3, 1, 1, 1, 6, 6, 6 }
    };
    if (C::IsLoading(lMode) || !IsWatched(0, lIndex))
        return;
    // Clamped before the cast, because converting a float beyond int's range is undefined. The
    // ends -1 and 9 lie outside the table and make the next test return.
    const int iModel = int(std::clamp(Watched(0)->GetValue(), -1.0f, float(kModels)));
    if (iModel < 0 || iModel >= kModels)
        return;
    // Model 8 sets the first target to 1, the second to 5 and the fourth to 6, each provided that
    // its switch isn't 0.
    for (int i : { 0, 1, 3 }) {
        TPair const& pair = m_aPairs[i];
        if (pair.m_iSwitch >= 0 && Watched(pair.m_iSwitch) && Watched(pair.m_iTarget) &&
            Watched(pair.m_iSwitch)->GetValue() != 0.0f)
            Watched(pair.m_iTarget)->SetValue(kValues[i][iModel], lMode);
    }
}
}
