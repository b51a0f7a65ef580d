/*
 * Keeps linked parameters in step: a macro with the parameter its menu names, and a slot's switch
 * with that of the pedal in it. Changes arrive in UpdateRequest, which hands them to the partner
 * and names the rule itself as sender. Partners are held as IDs and looked up at each change, so a
 * pedal that has gone is met as a null controller. Learning writes the macro's menu rather than
 * the link, which is set in Choose.
 */
#include "effects/pedalboard/PedalBoardRules.h"
#include "framework/PlugInShell.h"
#include "platform/MainLoop.h"
#include <algorithm>

inline namespace vxdsp {

using C = CCTRLController;

CDEPRemote::CDEPRemote(CPlugInShell* pShell, long lRemote, long lMenu, float fLearn)
    : CDEPDependency(Need(pShell)), m_lRemoteID(lRemote), m_lMenuID(lMenu), m_fLearn(fLearn)
{
    // The order of these calls has to match kRemote and kMenu, the numbers by which Watched finds
    // the two.
    Watch(Need(lRemote), C::kUpdateRules | C::kMouseRules, C::kFlagLeads | C::kFlagLed);
    Watch(Need(lMenu), C::kUpdateRules, C::kFlagLeads);
}

void CDEPRemote::Meet(CPlugInShell const& pedal)
{
    for (int i = 0; i < pedal.GetNumControllers(); ++i)
        if (C* const p = pedal.GetController(i))
            p->AddDependency(this, C::kUpdateRules);
}

void CDEPRemote::UpdateRequest(long lIndex, long, long lMode, EventSource eSource)
{
    if (lIndex == m_lMenuID)
        Choose(Watched(kMenu)->GetValue());
    else if (m_lLinkedID >= 0 && lIndex == m_lRemoteID)
        Follow(m_lRemoteID, m_lLinkedID, lMode, eSource);
    else if (m_lLinkedID >= 0 && lIndex == m_lLinkedID)
        Follow(m_lLinkedID, m_lRemoteID, lMode, eSource);
}

void CDEPRemote::Choose(float fTarget)
{
    const long lOld = m_lLinkedID;
    // Rounds to the nearest ID; negative menu values, such as -1 for none, give -1 and thereby no
    // link.
    const long lNew = fTarget >= 0.0f ? long(fTarget + 0.5f) : -1;
    const bool bLearns = fTarget == m_fLearn;
    if (bLearns) {
        m_lSavedLinkedID = lOld;
        m_dLearnStart = MainLoop::Now();
    }
    m_lLinkedID = lNew;
    // The flag follows the saved link and the start time, because LearnTimeoutCheck relies on both
    // once it sees the flag.
    m_bLearning = bLearns;
    if (bLearns)
        return;
    if (lNew < 0) {
        Watched(kRemote)->SetValue(Watched(kRemote)->GetPresetValue(), C::kModeHost, this, -1, kSourceLibrary);
    } else if (C* const pLinked = m_pShell->GetController(int(lNew))) {
        pLinked->SetFlag(C::kFlagLeads | C::kFlagLed);
        // A new link moves the macro to the parameter's position and not the other way round, so
        // choosing a target leaves the pedal's setting as it is.
        Follow(lNew, m_lRemoteID, C::kModeHost, kSourceLibrary);
    }
}

// Positions, not values: a macro spans the whole scale of any parameter
void CDEPRemote::Follow(long lFrom, long lTo, long lMode, EventSource eSource)
{
    C const* const pFrom = m_pShell->GetController(int(lFrom));
    C* const pTo = m_pShell->GetController(int(lTo));
    // A maximum below 1 would lead to a division by zero in the next step.
    if (!pFrom || !pTo || pFrom->GetMaxPosition() < 1)
        return;
    // Position 3 of 4 gives 0.75; a partner with the maximum 10 then goes to long(7.5 + 0.5) = 8.
    const double dShare = double(std::max(pFrom->GetPosition(), 0L)) / double(pFrom->GetMaxPosition());
    pTo->SetFaderPosition(long(dShare * double(pTo->GetMaxPosition()) + 0.5), lMode, this, lFrom, eSource, false);
}

// Touching the macro also touches its parameter
bool CDEPRemote::MouseRequest(long lIndex, bool bDown)
{
    if (lIndex == m_lRemoteID && m_lLinkedID >= 0)
        if (C* const pLinked = m_pShell->GetController(int(m_lLinkedID)))
            pLinked->ChangeMouseState(bDown, this, m_lRemoteID);
    return true;
}

bool CDEPRemote::LearnRequest(long lID)
{
    long lPosition = 0;
    C* const pMenu = Watched(kMenu);
    if (!m_bLearning || !pMenu->MapValueToFaderPos(float(lID), lPosition) || !pMenu->GetFaderPosEnabled(lPosition))
        return false;
    float fValue = 0.0f;
    // The position must lead back to the very same ID; a neighbouring entry of the menu doesn't
    // count.
    if (!pMenu->MapFaderPosToValue(lPosition, fValue) || long(fValue + 0.5f) != lID)
        return false;
    pMenu->SetFaderPosition(lPosition);
    return true;
}

bool CDEPRemote::LearnTimeoutCheck()
{
    // Take comes last so that it is reached after the 20 s have passed and a wait still running is
    // left alone.
    if (!m_bLearning || MainLoop::Now() - m_dLearnStart <= 20.0 || !m_bLearning.Take())
        return false;
    Watched(kMenu)->SetValue(float(m_lSavedLinkedID));
    return true;
}

CDEPPedalStates::CDEPPedalStates(CPlugInShell* pShell, long lFirstSlotState, long lSlots)
    : CDEPDependency(Need(pShell)), m_lFirstSlotState(lFirstSlotState), m_vlPedalStates(size_t(lSlots), -1L)
{
    // Watched in slot order, as Link passes the slot number to Watched.
    for (long s = 0; s < lSlots; ++s)
        Watch(Need(lFirstSlotState + s), C::kUpdateRules, C::kFlagLeads | C::kFlagLed);
}

void CDEPPedalStates::Meet(C& pedalState)
{
    pedalState.AddDependency(this, C::kUpdateRules);
    pedalState.SetFlag(C::kFlagLeads | C::kFlagLed);
}

void CDEPPedalStates::Link(long lSlot, C const& pedalState)
{
    m_vlPedalStates[size_t(lSlot)] = pedalState.GetIndex();
    Watched(int(lSlot))->SetValue(pedalState.GetValue(), C::kModeRule, this, -1, kSourceLibrary);
}

void CDEPPedalStates::UnlinkAll() { std::fill(m_vlPedalStates.begin(), m_vlPedalStates.end(), -1L); }

void CDEPPedalStates::UpdateRequest(long lIndex, long, long lMode, EventSource eSource)
{
    // IDs below the first switch wrap round to huge numbers, so the one comparison below rules out
    // both sides. With 5 slots, the offsets 0 to 4 pass and -1 doesn't.
    const size_t uSlot = size_t(lIndex - m_lFirstSlotState);
    const bool bSlot = uSlot < m_vlPedalStates.size();
    const long lPedalState = bSlot ? m_vlPedalStates[uSlot].Get() : lIndex;
    C const* const pFrom = m_pShell->GetController(int(lIndex));
    if (!pFrom || lPedalState < 0 || (bSlot && C::IsLoading(lMode))) // loaded settings contain the pedal's own switch
        return;
    const auto tell = [&](long lTo) {
        if (C* const pTo = lTo == lIndex ? nullptr : m_pShell->GetController(int(lTo)))
            pTo->SetValue(pFrom->GetValue(), lMode, this, lIndex, eSource);
    };
    // If the pedal's own switch has changed, this does nothing, as tell skips the sender, and the
    // loop below informs the board's switch. If a slot's switch has changed, this call informs the
    // pedal.
    tell(lPedalState);
    for (size_t s = 0; s < m_vlPedalStates.size(); ++s) // damaged settings may have a pedal in two slots
        if (m_vlPedalStates[s] == lPedalState)
            tell(m_lFirstSlotState + long(s));
}
}
