// The plug-in's parameters and the rules between them
#include "framework/PlugInShell.h"
#include "platform/Bundles.h"
#include "platform/Host.h"
#include "platform/MidiControllers.h"
#include "platform/Notifications.h"
#include <algorithm>
#include <cmath>
#include <cstring>
#include <stdexcept>
#include <utility>

// Keeps the plug-in's controllers in a table by index, answers the host's calls on them and
// reports changes back. Most calls look the controller up with ControllerAt and cope with an empty
// slot; those meant for the host also ask CtrlIsHostAccessible, while the Intern and NoAccessCheck
// variants leave that check out. Reports go through AutomationCallback, which drops or rewrites
// them according to the plug-in's state, above all while a whole setting is being changed. The
// rules in m_vDependencies refer to controllers, so replacing or removing a controller has to tell
// each rule before the old one can go.
inline namespace vxdsp {

void CPlugInShell::AddController(int iIndex, float fPreset, std::unique_ptr<CCTRLController> pController)
{
    // The null test has to come first, because the error text below reads the controller's name.
    if (!pController)
        throw std::logic_error("CPlugInShell: controller needs to be non-null");
    // The test for a negative index guards the cast: -1 as size_t would be a huge number. An
    // occupied slot is refused too, so a controller can't be overwritten by accident;
    // ReplaceControllerAtID empties the slot before it calls this.
    const bool bBeyond = iIndex < 0 || size_t(iIndex) >= m_vControllers.size();
    if (bBeyond || m_vControllers[iIndex].Get())
        throw std::logic_error("parameter " + std::to_string(iIndex) + " (" + pController->m_pName + ") " +
                               (bBeyond ? "isn't below GetNumControllers()" : "has the index of another one"));
    // Index and preset value are set before the controller enters the table, so a lookup can't
    // find it without them.
    pController->SetIndex(iIndex);
    pController->SetPresetValue(fPreset);
    m_vControllers[iIndex].Exchange(std::move(pController));
}

void CPlugInShell::AddController(int iIndex, float fPreset, CCTRLController* pController)
{
    // Takes ownership of the raw pointer at once, so the controller is deleted if the other
    // overload throws.
    AddController(iIndex, fPreset, std::unique_ptr<CCTRLController>(pController));
}

void CPlugInShell::AddControllers(std::span<TParamRow const> rows, long lFirstIndex, char const* pPrefix,
                                  char const* pShortPrefix)
{
    // Row indices are relative to lFirstIndex, so one table of rows can serve several blocks of
    // parameters: row index 3 with lFirstIndex 20 becomes parameter 23. Without pPrefix,
    // pShortPrefix is ignored.
    for (TParamRow const& row : rows) {
        std::unique_ptr<CCTRLController> pController = MakeController(row, this);
        if (pPrefix) {
            pController->m_pNamePrefix = pPrefix;
            pController->m_pShortNamePrefix = pShortPrefix;
        }
        AddController(int(lFirstIndex) + row.m_iIndex, row.m_fPreset, std::move(pController));
    }
}

// The rules that watch the old controller go over to the new one, so that links stay alive
void CPlugInShell::ReplaceControllerAtID(int iIndex, float fPreset, std::unique_ptr<CCTRLController> pController)
{
    if (!pController)
        throw std::logic_error("CPlugInShell: controller needs to be non-null");
    // An index outside the table is ignored here, whereas AddController throws for it. The new
    // controller is then destroyed with the argument.
    if (iIndex < 0 || size_t(iIndex) >= m_vControllers.size())
        return;
    // The slot must be empty before AddController runs, or that would throw. Until then a lookup
    // of this index finds no controller, which the callers have to expect.
    std::unique_ptr<CCTRLController> pOld = m_vControllers[iIndex].Exchange(nullptr);
    CCTRLController* pNew = pController.get();
    AddController(iIndex, fPreset, std::move(pController));
    if (pOld) {
        // The old controller's own links move first, then each rule swaps its pointer. Both need
        // the old object alive, so it is given away only afterwards.
        pOld->MoveDependenciesTo(pNew);
        for (auto& pRule : m_vDependencies)
            pRule->ControllerReplaced(pOld.get(), pNew);
        // The old controller isn't deleted here but parked with the current block count, as a
        // block that is being processed may still use it. Entries go at a later replacement, once
        // the count has advanced by more than one: parked at 10, an entry stays at 11 and goes at
        // 12. The unsigned difference also holds when the counter wraps round.
        const uint32_t uBlocks = m_uBlocks.load(std::memory_order_acquire);
        std::erase_if(m_vReplaced, [=](TReplaced const& replaced) { return uBlocks - replaced.m_uBlocks > 1; });
        m_vReplaced.push_back({ std::move(pOld), uBlocks });
    }
    if (pNew->CheckFlag(CCTRLController::kFlagMenu))
        BroadcastParameterMenuItemsChange(iIndex, nullptr, false);
}

std::unique_ptr<CCTRLController> CPlugInShell::RemoveController(int iIndex)
{
    if (iIndex < 0 || size_t(iIndex) >= m_vControllers.size())
        return nullptr;
    // Unlike ReplaceControllerAtID, this hands the old controller to the caller, who then decides
    // how long it lives. The result is null for an empty slot or an index outside the table.
    std::unique_ptr<CCTRLController> pOld = m_vControllers[iIndex].Exchange(nullptr);
    if (pOld) {
        // Null as the successor tells the links and rules that nothing takes the controller's
        // place, so that none keeps a pointer to it.
        pOld->MoveDependenciesTo(nullptr);
        for (auto& pRule : m_vDependencies)
            pRule->ControllerReplaced(pOld.get(), nullptr);
    }
    return pOld;
}

CCTRLController* CPlugInShell::GetController(int iIndex) const
{
    // Checks against both the table's size and GetNumControllers(), since the two can differ; the
    // table may have more slots than there are parameters.
    return iIndex >= 0 && size_t(iIndex) < m_vControllers.size() && iIndex < GetNumControllers()
               ? m_vControllers[iIndex].Get()
               : nullptr;
}

void CPlugInShell::IndexCtrlList()
{
    // Starts at 1, so the controller at index 0 keeps the index it has.
    for (long i = 1; i < GetNumControllers(); ++i)
        if (CCTRLController* p = ControllerAt(i))
            p->SetIndex(i);
}

void CPlugInShell::NewDependency(std::unique_ptr<CDEPDependency> pRule)
{
    if (!pRule)
        throw std::logic_error("CPlugInShell::NewDependency: pNewDep needs to be non-null");
    m_vDependencies.push_back(std::move(pRule));
}

void CPlugInShell::ClearDependencies()
{
    // Removes the rules from the back, so the one added last is destroyed first. Clearing the
    // vector in one go wouldn't promise that order.
    while (!m_vDependencies.empty())
        m_vDependencies.pop_back();
}

void CPlugInShell::SetControllerEnabled(long lIndex, bool bEnabled)
{
    // The flag has the opposite sense of the argument: enabling clears kFlagDisabled.
    if (CCTRLController* p = ControllerAt(lIndex))
        bEnabled ? p->ClrFlag(CCTRLController::kFlagDisabled) : p->SetFlag(CCTRLController::kFlagDisabled);
}
bool CPlugInShell::ControllerEnabled(long lIndex) const
{
    CCTRLController const* p = ControllerAt(lIndex);
    // A missing controller counts as not enabled, and in ControllerHidden as not hidden, so
    // neither answer is the plain opposite of a flag test.
    return p && !p->CheckFlag(CCTRLController::kFlagDisabled);
}
void CPlugInShell::SetControllerHidden(long lIndex, bool bHidden)
{
    if (CCTRLController* p = ControllerAt(lIndex))
        bHidden ? p->SetFlag(CCTRLController::kFlagHidden) : p->ClrFlag(CCTRLController::kFlagHidden);
}
bool CPlugInShell::ControllerHidden(long lIndex) const
{
    CCTRLController const* p = ControllerAt(lIndex);
    return p && p->CheckFlag(CCTRLController::kFlagHidden);
}

bool CPlugInShell::CtrlIsHostAccessible(CCTRLController const* p)
{
    constexpr int kHiddenAndTaken = CCTRLController::kFlagHidden | CCTRLController::kFlagTakenOver;
    // Access is denied if the controller is null, or if it is both hidden and taken over without
    // kFlagAccessible. Hidden alone stays accessible, and so does a controller with all three
    // flags, because the masked value then differs from kHiddenAndTaken.
    return p && (p->GetFlags() & (kHiddenAndTaken | CCTRLController::kFlagAccessible)) != kHiddenAndTaken;
}

// The host's calls that name a parameter by its index

static void CopyText(char* pBuffer, unsigned long uSize, char const* pText)
{
    if (pBuffer)
        utf8_strlcpy(pBuffer, pText, uSize);
}

long CPlugInShell::CtrlGetRange(long l)
{
    CCTRLController const* p = ControllerAt(l);
    // Zero stands for a missing or inaccessible parameter as well as for one with a single
    // position. AutomationCallback relies on this to drop reports about them.
    return CtrlIsHostAccessible(p) ? p->GetMaxPosition() : 0;
}
long CPlugInShell::CtrlGetFlags(long l)
{
    CCTRLController const* p = ControllerAt(l);
    using C = CCTRLController;
    // There is no access check here, so the host can read the flags of a parameter that is closed
    // to it. An empty slot is described as internal, fixed and not saved.
    if (!p)
        return C::kFlagsInternal | C::kFlagFixed | C::kFlagNotSaved;
    return p->GetFlags() | (m_lInfoFlags & kHidesParameters ? C::kFlagHidden | C::kFlagNotInUse : 0);
}

static bool Highlight(CCTRLController* p, bool bOn)
{
    if (p)
        bOn ? p->SetFlag(CCTRLController::kFlagHighlighted) : p->ClrFlag(CCTRLController::kFlagHighlighted);
    return p != nullptr;
}
bool CPlugInShell::CtrlSetUIHighlightFlag(long l)
{
    // A negative index means every parameter. The two cases exclude each other through the tests
    // on l, and the result tells whether a controller was found.
    bool bAny = l >= 0 && Highlight(ControllerAt(l), true);
    for (long i = 0; l < 0 && i < GetNumControllers(); ++i)
        bAny = Highlight(ControllerAt(i), true) || bAny;
    return bAny;
}
bool CPlugInShell::CtrlClrUIHighlightFlag(long l)
{
    bool bAny = l >= 0 && Highlight(ControllerAt(l), false);
    for (long i = 0; l < 0 && i < GetNumControllers(); ++i)
        bAny = Highlight(ControllerAt(i), false) || bAny;
    return bAny;
}

void CPlugInShell::CtrlGetName(long l, char* pBuffer, unsigned long uSize)
{
    CtrlIsHostAccessible(ControllerAt(l)) ? CtrlGetNameNoAccessCheck(l, pBuffer, uSize) : CopyText(pBuffer, uSize, "");
}
void CPlugInShell::CtrlGetNameNoAccessCheck(long l, char* pBuffer, unsigned long uSize)
{
    if (CCTRLController const* p = ControllerAt(l))
        p->GetName(pBuffer, uSize);
    else
        CopyText(pBuffer, uSize, "");
}
void CPlugInShell::CtrlGetShortName(long l, char* pBuffer, unsigned long uSize)
{
    CCTRLController const* p = ControllerAt(l);
    if (!CtrlIsHostAccessible(p)) {
        CopyText(pBuffer, uSize, "");
        return;
    }
    char const* pName = p->m_pShortName ? p->m_pShortName : p->m_pName;
    char const *pPrefix = p->m_pNamePrefix, *const pShortPrefix = p->m_pShortNamePrefix;
    // The short prefix counts only if there is a long one, and the long one stands in when the
    // short one is null. With prefix "Filter", short prefix "Flt" and name "Cutoff" the result is
    // "Flt Cutoff". An empty short prefix drops the prefix and its space.
    pPrefix = !pPrefix ? "" : pShortPrefix ? pShortPrefix : pPrefix;
    CopyText(pBuffer, uSize, (*pPrefix ? std::string(pPrefix) + " " + pName : std::string(pName)).c_str());
}
void CPlugInShell::CtrlGetPath(long l, char* pBuffer, unsigned long uSize)
{
    CtrlIsHostAccessible(ControllerAt(l)) ? CtrlGetPathNoAccessCheck(l, pBuffer, uSize) : CopyText(pBuffer, uSize, "");
}
void CPlugInShell::CtrlGetPathNoAccessCheck(long l, char* pBuffer, unsigned long uSize)
{
    CCTRLController const* p = ControllerAt(l);
    CopyText(pBuffer, uSize, p && p->m_pPath ? p->m_pPath : "");
}

long CPlugInShell::CtrlGetValueString(long l, char* pBuffer, unsigned long uSize, long lPosition)
{
    // Returns 0 on success and -1 for a missing or inaccessible parameter; the buffer gets an
    // empty text in the second case.
    if (CtrlIsHostAccessible(ControllerAt(l)))
        return CtrlGetValueStringIntern(l, pBuffer, uSize, lPosition);
    CopyText(pBuffer, uSize, "");
    return -1;
}
long CPlugInShell::CtrlGetValueStringIntern(long l, char* pBuffer, unsigned long uSize, long lPosition)
{
    // The buffer is emptied first, so it holds no stale text if the controller is missing or
    // writes nothing.
    CopyText(pBuffer, uSize, "");
    CCTRLController* p = ControllerAt(l);
    if (!p)
        return -1;
    if (pBuffer && uSize > 0)
        p->MapFaderPosToString(pBuffer, uSize, lPosition);
    return 0;
}
char const* CPlugInShell::CtrlGetShortValueString(long l, long lPosition)
{
    CCTRLController const* p = ControllerAt(l);
    return p ? p->MapFaderPosToShortString(lPosition) : nullptr;
}
long CPlugInShell::CtrlGetUnitString(long l, char* pBuffer, unsigned long uSize)
{
    CopyText(pBuffer, uSize, "");
    if (CCTRLController* p = ControllerAt(l))
        p->GetUnitString(pBuffer, uSize);
    return 0;
}

bool CPlugInShell::CtrlGetValue(long l, float& fValue)
{
    return CtrlIsHostAccessible(ControllerAt(l)) && CtrlGetValueIntern(l, fValue);
}
bool CPlugInShell::CtrlGetValueIntern(long l, float& fValue) const
{
    CCTRLController const* p = ControllerAt(l);
    // fValue is left alone when there is no controller. CtrlValue depends on that and sets 0
    // beforehand.
    if (p)
        fValue = p->GetValue();
    return p != nullptr;
}
float CPlugInShell::CtrlValue(long l) const
{
    float fValue = 0.0f;
    CtrlGetValueIntern(l, fValue);
    return fValue;
}
long CPlugInShell::CtrlGetFaderPosition(long l)
{
    return CtrlIsHostAccessible(ControllerAt(l)) ? CtrlGetFaderPosIntern(l) : 0;
}
long CPlugInShell::CtrlGetFaderPosIntern(long l) const
{
    CCTRLController const* p = ControllerAt(l);
    // A negative position is reported as 0.
    return p ? std::max(p->GetPosition(), 0L) : 0;
}
float CPlugInShell::CtrlGetPresetValue(long l)
{
    CCTRLController const* p = ControllerAt(l);
    return CtrlIsHostAccessible(p) ? p->GetPresetValue() : 0.0f;
}
long CPlugInShell::CtrlGetPresetFaderPos(long l) const
{
    CCTRLController const* p = ControllerAt(l);
    long lPosition = 0;
    // The condition is evaluated before the result is chosen, so lPosition is already filled in
    // when it is read. A value that can't be mapped gives 0.
    return p && p->MapValueToFaderPos(p->GetPresetValue(), lPosition) ? lPosition : 0;
}
bool CPlugInShell::CtrlGetFaderPosEnabled(long l, long lPosition)
{
    CCTRLController const* p = ControllerAt(l);
    return CtrlIsHostAccessible(p) && p->GetFaderPosEnabled(lPosition);
}
bool CPlugInShell::CtrlMapFaderPosToValue(long l, long lPosition, float& fValue)
{
    CCTRLController const* p = ControllerAt(l);
    // The output is set before the checks, so a caller that ignores a false result reads 0 and not
    // an uninitialised value. The two mappings below do the same.
    fValue = 0.0f;
    return CtrlIsHostAccessible(p) && p->MapFaderPosToValue(lPosition, fValue);
}
bool CPlugInShell::CtrlMapValueToFaderPos(long l, float fValue, long& lPosition)
{
    CCTRLController const* p = ControllerAt(l);
    lPosition = 0;
    return CtrlIsHostAccessible(p) && p->MapValueToFaderPos(fValue, lPosition);
}
bool CPlugInShell::CtrlMapStringToFaderPos(long l, char const* pText, long& lPosition)
{
    CCTRLController* p = ControllerAt(l);
    lPosition = 0;
    return pText && CtrlIsHostAccessible(p) && p->MapTypedText(pText, lPosition);
}

void CPlugInShell::CtrlSetFaderPosition(long l, long lPosition, EventSource eSource)
{
    CtrlSetFaderPosition(l, lPosition, CCTRLController::kModeHost, eSource);
}

// Whether this thread plays automation. Parameters that follow the automated one are then reported as automated, too,
// so that no host records them.
static thread_local bool s_bAutomates = false;

void CPlugInShell::CtrlSetFaderPosition(long l, long lPosition, long lMode, EventSource eSource)
{
    CCTRLController* p = ControllerAt(l);
    // Fixed parameters don't move from here, which keeps the values set by ApplyFaderRestrictions.
    // That method calls the controller directly and so isn't stopped by this test.
    if (!CtrlIsHostAccessible(p) || p->CheckFlag(CCTRLController::kFlagFixed))
        return;
    // The flag stays on for nested calls: if a rule moves another parameter with kSourceLibrary
    // during automation, the || keeps it true and AutomationCallback reports that change as
    // automated. The former state is put back afterwards, not false, so an inner call doesn't end
    // the outer one's automation.
    const bool bBefore = std::exchange(s_bAutomates, s_bAutomates || eSource == kSourceAutomation);
    p->SetFaderPosition(lPosition, lMode, nullptr, -1, eSource, false);
    s_bAutomates = bBefore;
}

bool CPlugInShell::CtrlSetValue(long l, float fValue)
{
    CCTRLController* p = ControllerAt(l);
    // Skips the host access check, so hidden parameters that were taken over can be set as well;
    // fixed ones are still refused with false.
    return p && !p->CheckFlag(CCTRLController::kFlagFixed) && p->SetValue(fValue);
}

void CPlugInShell::CtrlSetNamePrefix(long l, char const* pPrefix, char const* pShortPrefix)
{
    if (CCTRLController* p = ControllerAt(l)) {
        p->m_pNamePrefix = pPrefix;
        p->m_pShortNamePrefix = pShortPrefix;
    }
}
void CPlugInShell::CtrlSetNamePrefix(std::vector<int> const& vIndices, char const* pPrefix, char const* pShortPrefix)
{
    for (int i : vIndices)
        CtrlSetNamePrefix(i, pPrefix, pShortPrefix);
}

// Defaults, fixed parameters, random settings

void CPlugInShell::ResetController(long l, long lMode)
{
    CCTRLController* p = ControllerAt(l);
    if (!p)
        return;
    // A placeholder with a single position is reset by position, as 0 is the only one it has.
    // Others go by their preset value.
    if (p->GetMaxPosition() == 0 && p->CheckFlag(CCTRLController::kFlagPlaceholder))
        p->SetFaderPosition(0, lMode);
    else
        p->SetValue(p->GetPresetValue(), lMode);
}

void CPlugInShell::ResetAllControllersToDefaultValue()
{
    const long lSaved = GetNumSavedControllers(), lAll = GetNumControllers();
    // Parameters that aren't saved are reset first and the saved ones after them, so the saved
    // ones have the last word on their own values. With 100 saved of 120, the order is 100 to 119,
    // then 1 to 99; index 0 is left out.
    for (long i = lSaved; i < lAll; ++i)
        ResetController(i, CCTRLController::kModeLoad);
    for (long i = 1; i < lSaved; ++i)
        ResetController(i, CCTRLController::kModeLoad);
    // Comes after the resets, which could otherwise overwrite what it sets.
    if (m_bIsOnBus)
        SetControlsForBusUsage();
}

void CPlugInShell::ApplyFaderRestrictions(EFaderRestrictions const& r)
{
    for (long i = 1; i < GetNumControllers(); ++i) {
        CCTRLController* p = ControllerAt(i);
        // A parameter missing from the allowed list gets both flags that CtrlIsHostAccessible
        // looks for, and so is closed to the host unless it has kFlagAccessible. An empty list
        // closes every one from index 1 on.
        if (p && std::find(r.m_pAllowed, r.m_pAllowed + r.m_lAllowed, i) == r.m_pAllowed + r.m_lAllowed) {
            p->SetFlag(CCTRLController::kFlagHidden | CCTRLController::kFlagTakenOver);
            p->ClrFlag(CCTRLController::kFlagUnrestricted);
        }
    }
    // Starts as false and turns true once a parameter has really been fixed, so
    // NeedsFixedValueCheck stays quiet for restrictions without any.
    m_bSameSettingTest = false;
    // The entries come either as positions or as values; positions win if both are given, and with
    // neither the loop doesn't run.
    for (long n = 0; n < r.m_lRestricted && (r.m_pPositions || r.m_pValues); ++n) {
        CCTRLController* p =
            GetController(int(r.m_pPositions ? r.m_pPositions[n].m_uParameter : r.m_pValues[n].m_uParameter));
        if (!p)
            continue;
        // The value has to be set before the mask below is cleared, because from then on SetValue
        // has no effect.
        if (r.m_pPositions)
            p->SetFaderPosition(r.m_pPositions[n].m_lPosition);
        else
            p->SetValue(r.m_pValues[n].m_fValue);
        p->SetFlag(CCTRLController::kFlagFixed);
        p->ClrFlag(CCTRLController::kFlagUnrestricted);
        p->m_uRestrictionMask = 0; // SetValue doesn't change it any more, in a load or elsewhere
        m_bSameSettingTest = true;
    }
}

bool CPlugInShell::NeedsFixedValueCheck(CCTRLController const* p) const
{
    // Asks for a check if a fixed parameter is saved with the setting but its restriction keeps a
    // loaded value out; the loaded value may then differ from the fixed one.
    return p && m_bSameSettingTest && p->CheckFlag(CCTRLController::kFlagFixed) &&
           !p->CheckFlag(CCTRLController::kFlagNotSaved) && p->ValueLoadingBlockedByRestriction();
}

void CPlugInShell::RandomizeSetting(float fPercent)
{
    // Lives until the end of the method, so that the changes in the loop count as one operation on
    // the setting and not as separate edits.
    const CSettingOperation operation(this);
    for (long i = 0; i < GetNumSavedControllers(); ++i)
        if (CCTRLController* p = ControllerAt(i))
            p->Deviate(fPercent, CCTRLController::kModeRule);
}

// Registered parameter numbers (RPN): remembers the selected one for each channel, and handles two of them
void CPlugInShell::CheckAndHandleRPN(CMidiEvent<ZeroExtension> const* pEvent, int iZoneChannel)
{
    // The upper four bits hold the message type and the lower four the channel; 0xB0 is a control
    // change.
    if ((pEvent->status & 0xF0) != 0xB0)
        return;
    const int c = pEvent->Channel(), iValue = pEvent->GetData2();
    // References into the per-channel arrays, so the selection lasts from one event to the next. A
    // negative half means that nothing is selected.
    int32_t &iMSB = m_aRPNMSB[c], &iLSB = m_aRPNLSB[c];
    switch (pEvent->index) {
    case kCCRpn: iMSB = iValue; break;
    case kCCRpnFine: iLSB = iValue; break;
    case kCCNrpnFine:
    // Selecting a non-registered number cancels the registered one. Without this, the data entry
    // that follows would be applied to the wrong parameter.
    case kCCNrpn: iMSB = iLSB = -1; break;
    case kCCDataEntry: {
        if (iMSB < 0 || iLSB < 0)
            return;
        // Both halves have seven bits, so MSB 0 and LSB 6 give 6, and MSB 1 and LSB 0 give 128.
        const int iNumber = iLSB + 128 * iMSB;
        constexpr int kBendRange = 0, kChannels = 6, kNone = 127;
        if (iNumber == kNone)
            return;
        if (iNumber == kBendRange) {
            // The second argument is true when a zone is active and the message came on a channel
            // other than the zone's own.
            SetPBRangeFromRPN(iValue, iZoneChannel >= 0 && c != iZoneChannel);
        } else if (iNumber == kChannels && (c == 0 || c == 15)) {
            const long lControl = GetSpecialControl(kControlMidiMonoMode);
            if (lControl >= 0 && iValue == 0 && c == iZoneChannel)
                CtrlSetFaderPosition(lControl, 0, kSourceLibrary);
            else if (lControl >= 0 && iValue >= 1 && c != iZoneChannel)
                CtrlSetFaderPosition(lControl, c == 0 ? 1 : 2, kSourceLibrary);
        }
        // The selection is used up by one data entry, so another one needs a new selection first.
        iMSB = iLSB = -1;
        break;
    }
    default: break;
    }
}

// Reports to the host

void CPlugInShell::AutomationCallback(long lIndex, TAutoCallbackHint eHint, long lValue, EventSource eSource)
{
    if (!m_pHost || !m_bSetUp || m_bReportsOff)
        return;
    // Relies on the order of the hints: those before kHintLatency concern a single parameter when
    // an index is given. A range of 0 ends the report, which covers inaccessible parameters too.
    if (lIndex >= 0 && eHint < kHintLatency) {
        if (CtrlGetRange(lIndex) == 0)
            return;
        // During a setting operation, single changes are still passed on but marked as silent.
        if (eHint == kHintChanged && SettingOperation())
            eHint = kHintChangedSilently;
    } else if (lIndex == -1 && eHint == kHintDescriptionsChanged && SettingOperation()) {
        m_bSettingChangedPending = true; // told at the end of SetSettings
        return;
    }
    // Runs after the hint may have been changed, so silent changes keep the source they came with.
    if (s_bAutomates && eHint == kHintChanged)
        eSource = kSourceAutomation;
    // The lambda copies the arguments, so it doesn't depend on this call's variables.
    TellHost([=, this] { m_pHost->NotifyAutomation(lIndex, eHint, lValue, eSource); });
}

void CPlugInShell::SetSettingDirty(bool bDirty)
{
    if (!bDirty)
        m_bDirty = false;
    else if (!SettingOperation() && !m_bDirty.Exchange(true))
        AutomationCallback(-1, kHintSettingDirty, -1, kSourceLibrary);
}

void CPlugInShell::SetValuesTouched(bool bTouched)
{
    m_bValuesTouched = bTouched;
    // The sticky flag isn't cleared with the other one, so it still tells that values were touched
    // at some time.
    if (bTouched)
        m_bValuesTouchedSticky = true;
}

void CPlugInShell::TriggerFullSettingUndoStep()
{
    if (!SettingOperation())
        AutomationCallback(-1, kHintUndoStep, -1, kSourceLibrary);
}

__KolxString const* CPlugInShell::LocalizedString(__KolxString const* pKey, __KolxString const*, EAlertLocMode eMode)
{
    // In other modes the key itself is the text to show. The default text in the second parameter
    // isn't used.
    if (!pKey || (eMode != kTextsOfLibrary && eMode != kTextsOfHost))
        return pKey;
    return VXLocalizedKolxStringWithDefaultValue(pKey->Text().c_str(), nullptr,
                                                 eMode == kTextsOfLibrary ? KolxBundleLibrary() : KolxBundleMain());
}

int CPlugInShell::LocalizableAlert(__KolxString const* pHeader, __KolxString const* pMessage, EAlertLocMode eMode)
{
    // Returns before any text is looked up; the 0 says nothing about a user's answer.
    if (m_bMustSuppressDialogs)
        return 0;
    const KolxReleaseScope scope;
    return ShowAlert(AlertLevel::Caution, KolxStringUTF8(LocalizedString(pHeader, nullptr, eMode)),
                     KolxStringUTF8(LocalizedString(pMessage, nullptr, eMode)), "OK", 10.0);
}

int CPlugInShell::LocalizableNotification(__KolxString const* pTitle, __KolxString const* pText, EAlertLocMode eMode)
{
    if (m_bMustSuppressDialogs)
        return 0;
    // Opened before the first string is made, so that it spans the lookups and the call that uses
    // their text.
    const KolxReleaseScope scope;
    const auto pInfo = KolxAdopt(__KolxDictionary::CreateMutable());
    pInfo->Set("keepInUserNotificationsList", kKolxFalse);
    pInfo->Set("presentNotification", kKolxTrue);
    PostUserNotification(KolxStringUTF8(LocalizedString(pTitle, nullptr, eMode)),
                         KolxStringUTF8(LocalizedString(pText, nullptr, eMode)), pInfo.Get());
    return 0;
}
}
