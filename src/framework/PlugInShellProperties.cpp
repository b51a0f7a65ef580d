// What editors and other users of the plug-in read and change: parameters by identifier (the controller's index),
// properties, notifications
#include "framework/PlugInShell.h"
#include "framework/BundleTools.h"
#include "platform/Bundles.h"
#include "platform/FileRef.h"
#include "platform/Host.h"
#include <algorithm>
#include <cstring>

// Answers what editors ask about parameters and properties, and carries out their changes. An
// identifier is looked up with ControllerAt; several methods turn to the host's Ctrl calls if
// there is no controller, others return null. OnGetProperty chooses the answer by the main part of
// the property identifier and leaves unknown ones to the base class. Changes to positions, texts,
// states and the bypass count only while AcceptUserSideChanges() is true, which Notify turns off
// while it spreads news.
inline namespace vxdsp {

// The returned reference owns the string. Text(...).Get() as an argument is therefore valid until
// the end of that statement and no longer.
static KolxRef<__KolxString> Text(char const* p) { return KolxAdopt(KolxStringCreate(p)); }
static __KolxString const* Lent(char const* p)
{
    return static_cast<__KolxString const*>(KolxLend(KolxStringCreate(p)));
}

// The text of a position. Its buffer is on the stack, because several users may ask at once.
static KolxRef<__KolxString> PositionText(CCTRLController& ctrl, long lPosition)
{
    char aText[100];
    ctrl.MapFaderPosToString(aText, sizeof aText, lPosition);
    return Text(aText);
}

// Parameters with more positions don't list their texts, because the list would fill the memory
static constexpr long kMostListed = 100000;

static long PresetPosition(CCTRLController const& ctrl)
{
    long lPosition = 0;
    // A preset value that has no position counts as position 0.
    return ctrl.MapValueToFaderPos(ctrl.GetPresetValue(), lPosition) ? lPosition : 0;
}

void const* CPlugInShell::GetParameterInfo(long lID)
{
    CCTRLController const* p = ControllerAt(lID);
    if (!p)
        return nullptr;
    // These are the values at the first and the last position, so a fader that runs downwards has
    // fMin above fMax. A failed mapping leaves 0.
    float fMin = 0.0f, fMax = 0.0f;
    p->MapFaderPosToValue(0, fMin);
    p->MapFaderPosToValue(p->GetMaxPosition(), fMax);
    // The first rule that applies wins: an explicit position from 0 up, then the preset position
    // for symmetric parameters, then the maximum, then 0. With an explicit position of -1, a
    // maximum of 127 and only kFlagNeutralIsMax set, the result is 127.
    const long lNeutral = p->GetNeutralPosition() >= 0                       ? p->GetNeutralPosition()
                          : p->CheckFlag(CCTRLController::kFlagSymmetric)    ? PresetPosition(*p)
                          : p->CheckFlag(CCTRLController::kFlagNeutralIsMax) ? p->GetMaxPosition()
                                                                             : 0;
    return VXPlugInUserDataCpp_ParameterInfo(
        Text(p->m_pName).Get(), Text(p->m_pShortName ? p->m_pShortName : p->m_pName).Get(),
        Text(p->m_pNamePrefix).Get(), PresetPosition(*p), 0, lNeutral, p->GetMaxPosition(), fMin, fMax,
        !p->CheckFlag(CCTRLController::kFlagNotAutomated), p->CheckFlag(CCTRLController::kFlagSwitch),
        p->CheckFlag(CCTRLController::kFlagMenu), p->CheckFlag(CCTRLController::kFlagCentred));
}

// Plug-ins without controllers answer for their parameters through the host's calls
long CPlugInShell::GetParameterPositionValue(long lID)
{
    return ControllerAt(lID) ? CtrlGetFaderPosIntern(lID) : CtrlGetFaderPosition(lID);
}
float CPlugInShell::GetParameterFloatingValue(long lID)
{
    // Stays 0 if neither the controller nor the host's call supplies a value.
    float fValue = 0.0f;
    if (!CtrlGetValueIntern(lID, fValue))
        CtrlGetValue(lID, fValue);
    return fValue;
}

__KolxString const* CPlugInShell::GetParameterStringValue(long lID)
{
    CCTRLController* p = ControllerAt(lID);
    if (!p) {
        // Starts empty, so that a call that writes nothing gives an empty text instead of random
        // bytes from the stack.
        char aText[100] = "";
        CtrlGetValueString(lID, aText, sizeof aText, CtrlGetFaderPosition(lID));
        return Lent(aText);
    }
    const long lPosition = CtrlGetFaderPosIntern(lID);
    // Menus prefer the short text. If the position has none, the full text below is used.
    if (char const* pShort =
            p->CheckFlag(CCTRLController::kFlagMenu) ? p->MapFaderPosToShortString(lPosition) : nullptr)
        return Lent(pShort);
    return KolxLendRef(PositionText(*p, lPosition));
}

__KolxString const* CPlugInShell::GetParameterUnit(long lID)
{
    char aUnit[100] = "";
    CtrlGetUnitString(lID, aUnit, sizeof aUnit);
    return Lent(aUnit);
}

void const* CPlugInShell::GetParameterValue(long lID)
{
    // The text comes before the unit, because a special text leaves the unit out
    const long lPosition = GetParameterPositionValue(lID);
    const float fValue = GetParameterFloatingValue(lID);
    // Fetched in a statement of its own, because C++ doesn't fix the order in which the arguments
    // of one call are evaluated. Inside the call below, the unit could be asked for first.
    __KolxString const* pText = GetParameterStringValue(lID);
    return VXPlugInUserDataCpp_ParameterValue(lPosition, fValue, pText, GetParameterUnit(lID));
}

void const* CPlugInShell::GetParameterValueStrings(long lID)
{
    CCTRLController* p = ControllerAt(lID);
    if (!p)
        return nullptr;
    VXPlugInUserDataCpp_ParameterValueStrings strings;
    // The limit stands in the loop's condition, so the list is either complete or empty: a last
    // position of 100000 gives 100001 texts, one of 100001 gives none.
    for (long i = 0, lLast = p->GetMaxPosition(); i <= lLast && lLast <= kMostListed; ++i)
        strings.Add(PositionText(*p, i).Get());
    return strings;
}

void const* CPlugInShell::GetParameterMenuItems(long lID)
{
    CCTRLController* p = ControllerAt(lID);
    if (!p)
        return nullptr;
    VXPlugInUserDataCpp_ParameterMenuItems items;
    const long lCurrent = CtrlGetFaderPosIntern(lID);
    // Recognized by the texts themselves: exactly two positions, "Off" at 0 and "On" at 1. Other
    // spellings, or the reverse order, give an ordinary menu with two items.
    if (p->GetMaxPosition() == 1 && PositionText(*p, 0)->Text() == "Off" && PositionText(*p, 1)->Text() == "On") {
        // A switch is one item that can carry a mark
        const VXPlugInUserDataCpp_ParameterInfo info(GetParameterInfo(lID));
        // One item stands for both positions, so its path and its enabled state come from position
        // 0, and its mark shows whether the current position is above 0.
        items.Add({ 0, info.GetName(), info.GetShortName(), nullptr, nullptr, Text(p->GetMenuPathForFaderPos(0)).Get(),
                    false, p->GetPosition() > 0, p->GetFaderPosEnabled(0), true });
        return items;
    }
    // As in GetParameterValueStrings, a parameter with too many positions gets no items at all
    // rather than a shortened menu.
    for (long i = 0, lLast = p->GetMaxPosition(); i <= lLast && lLast <= kMostListed; ++i) {
        const KolxRef<__KolxString> pText = PositionText(*p, i);
        if (pText->Text().empty()) { // ends the menu; later entries are hidden
            items.Add(VXPlugInUserDataCpp_ParameterMenuItem::VXPlugInUserDataCpp_ParameterMenuEndItem(i == lCurrent));
            break;
        }
        char const* pShort = p->MapFaderPosToShortString(i);
        // The first field is the position, which ties the item to the parameter even though the
        // texts may repeat. A text of "-" sets the field after the path, and a missing short text
        // is replaced by the full one.
        items.Add({ int(i), pText.Get(), pShort ? Text(pShort).Get() : pText.Get(), nullptr,
                    Text(p->GetUnitString()).Get(), Text(p->GetMenuPathForFaderPos(i)).Get(), pText->Text() == "-",
                    i == lCurrent, p->GetFaderPosEnabled(i), true });
    }
    return items;
}

void const* CPlugInShell::GetParameterState(long lID)
{
    CCTRLController const* p = ControllerAt(lID);
    if (!p)
        return nullptr;
    constexpr int kHiddenAndTaken = CCTRLController::kFlagHidden | CCTRLController::kFlagTakenOver;
    // The last argument needs a range above 0 and is false if both flags of the mask are set. One
    // of them alone doesn't matter: with only kFlagHidden, the masked flags differ from the mask
    // and the range decides.
    return VXPlugInUserDataCpp_ParameterState(
        p->CheckFlag(CCTRLController::kFlagDisabled), p->CheckFlag(CCTRLController::kFlagFixed),
        p->CheckFlag(CCTRLController::kFlagHidden),
        (p->GetFlags() & kHiddenAndTaken) != kHiddenAndTaken && CtrlGetRange(lID) > 0);
}

static bool MayBeSet(CCTRLController const* p)
{
    // Includes the test for null, so callers may use the controller as soon as this is true.
    return p && !p->CheckFlag(CCTRLController::kFlagFixed | CCTRLController::kFlagDisabled);
}

void CPlugInShell::SetParameterPositionValue(long lID, long lPosition)
{
    CCTRLController* p = ControllerAt(lID);
    if (AcceptUserSideChanges() && MayBeSet(p))
        p->SetFaderPosition(lPosition);
}
void CPlugInShell::SetParameterFloatingValue(long lID, float fValue) { CtrlSetValue(lID, fValue); }
void CPlugInShell::SetParameterStringValue(long lID, __KolxString const* pText)
{
    CCTRLController* p = ControllerAt(lID);
    // An empty text is ignored and not parsed, so clearing a text field leaves the value alone.
    if (AcceptUserSideChanges() && MayBeSet(p) && pText && !pText->Text().empty())
        p->SetValueFromString(pText->Text().c_str(), CCTRLController::kModeHostText);
}
void CPlugInShell::SetParameterState(long lID, void const* pState)
{
    CCTRLController* p = ControllerAt(lID);
    const VXPlugInUserDataCpp_ParameterState state(pState);
    if (!AcceptUserSideChanges() || !state.IsValid() || !p)
        return;
    // Sets or clears, so that each of the three flags ends up as the state says, whatever it was
    // before. Other flags stay untouched.
    const auto Apply = [=](int iFlag, bool b) { b ? p->SetFlag(iFlag) : p->ClrFlag(iFlag); };
    Apply(CCTRLController::kFlagDisabled, state.IsDisabled());
    Apply(CCTRLController::kFlagFixed, state.IsReadOnly());
    Apply(CCTRLController::kFlagHidden, state.IsHidden());
}

void CPlugInShell::OnSettingWillChange() { BroadcastNotification(kNewsSettingWillChange, nullptr, false); }
void CPlugInShell::OnSettingDidChange() { BroadcastNotification(kNewsSettingDidChange, nullptr, false); }

// Properties

void const* CPlugInShell::GetPropertyInfo(void const* pID)
{
    // Only the main part of the identifier counts. The numbers 1 to 15, 17 and 18 all get the same
    // description; others, such as 16 or 19, get null.
    const long l = VXPropertyIDCpp(pID).GetMainID();
    return (l >= 1 && l <= 15) || l == 17 || l == 18
               ? static_cast<void const*>(VXPlugInUserDataCpp_PropertyInfo(false, true))
               : nullptr;
}

// kPropPositionEnabled: whether a position is enabled. kPropMapPosition, kPropMapValue and kPropMapText: the value that
// belongs to a position, a value or a text. The controller answers, since editors show more than hosts may reach; if
// there is none, the host's calls do.
void const* CPlugInShell::AnswerParameterQuestion(long lQuestion, void const* pCustomData)
{
    const VXPlugInUserDataCpp_Dictionary arguments(pCustomData);
    const long lID = arguments.IsValid() ? arguments.GetLong("parameterID") : -1;
    CCTRLController* const p = ControllerAt(lID);
    // Without a controller, the host's call supplies the range, but a negative identifier never
    // gets there: its range is 0 and the answer null. A controller may have a maximum of 0 and
    // still answer.
    const long lRange = p ? p->GetMaxPosition() : lID < 0 ? 0 : CtrlGetRange(lID);
    if (!p && lRange < 1)
        return nullptr;
    long lPosition = arguments.GetLong("position");
    float fValue = arguments.GetFloat("floating");
    if (lQuestion == kPropPositionEnabled)
        return KolxNumberWithBool(p ? p->GetFaderPosEnabled(lPosition) : CtrlGetFaderPosEnabled(lID, lPosition));

    __KolxString const* pText = arguments.GetString("string");
    // Stays true for kPropMapPosition, where the caller gives the position itself and nothing
    // needs to be searched.
    bool bMapped = true;
    if (lQuestion == kPropMapValue) {
        bMapped = p ? p->MapValueToFaderPos(fValue, lPosition) : CtrlMapValueToFaderPos(lID, fValue, lPosition);
    } else if (lQuestion == kPropMapText) {
        // A missing text is treated like an empty one.
        char const* const pTyped = pText ? pText->Text().c_str() : "";
        bMapped = p ? p->MapTypedText(pTyped, lPosition) : CtrlMapStringToFaderPos(lID, pTyped, lPosition);
    }
    // Checks both a position from the caller and one found by mapping. With a range of 127,
    // position 128 gives null.
    if (!bMapped || lPosition < 0 || lPosition > lRange)
        return nullptr;
    // For kPropMapValue the caller's own number is returned, not the value of the position found.
    // If 0.503 leads to a position whose value is 0.5, the answer still says 0.503.
    if (lQuestion != kPropMapValue &&
        !(p ? p->MapFaderPosToValue(lPosition, fValue) : CtrlMapFaderPosToValue(lID, lPosition, fValue)))
        return nullptr;
    char aText[201] = "", aUnit[101] = "";
    if (lQuestion != kPropMapText && p)
        p->MapFaderPosToString(aText, sizeof aText, lPosition);
    else if (lQuestion != kPropMapText)
        CtrlGetValueString(lID, aText, sizeof aText, lPosition);
    CtrlGetUnitString(lID, aUnit, sizeof aUnit); // after the text: a special one has no unit
    const KolxRef<__KolxString> pShown = Text(aText);
    // Likewise a typed text goes back as it was typed. pShown is empty in that case and serves
    // only if there was no text.
    return VXPlugInUserDataCpp_ParameterValue(
        lPosition, fValue, lQuestion == kPropMapText && pText ? pText : pShown.Get(), Text(aUnit).Get());
}

KolxRef<__KolxArray> CPlugInShell::BuildParameterTree(bool bWithSyncValues)
{
    const KolxReleaseScope scope;
    VXPlugInParameterTreeCreator creator;
    // Counts from 1, so controller 0 never appears in the tree, and gaps in the numbering are
    // skipped. The index serves as the parameter's identifier.
    for (long i = 1; i < GetNumControllers(); ++i)
        if (CCTRLController const* p = ControllerAt(i))
            creator.AddParameter(Text(p->m_pName).Get(), i, p->GetFlags());
    // The first invalid entry ends the search, so sync values must be numbered without gaps: if 0
    // and 1 are valid and 2 is not, 3 is never asked for.
    for (long i = 0; bWithSyncValues && i < 100; ++i) {
        const VXPlugInUserDataCpp_SyncValueInfo info(GetSyncValueInfo(MakeSyncValueID(i, 0)));
        if (!info.IsValid())
            break;
        creator.AddSyncValue(info.GetName(), i);
    }
    // The creator ends with this method, so the result is a copy with a reference of its own.
    return KolxAdopt(__KolxArray::CreateMutableCopy(creator.ParameterTree()));
}

void const* CPlugInShell::OnGetProperty(void const* pID)
{
    const VXPropertyIDCpp id(pID);
    switch (const long lMain = id.GetMainID()) {
    case kPropBypass: return KolxNumberWithBool(GetBypass());
    case kPropLayout: return VXPlugInUserDataCpp_IOConfiguration(GetInputBusFormat(0), GetOutputBusFormat(0));
    case kPropHasMusicalContext: return KolxNumberWithBool(m_bMusicalContextIsProvided);
    case kPropPlugIn:
        return VXPlugInUserDataCpp_PlugInInfo(m_ePlugInID, m_lPlugInSubID, Text(m_pName).Get(), GetPlugInType(), false);
    case kPropPositionEnabled:
    case kPropMapPosition:
    case kPropMapValue:
    case kPropMapText: return AnswerParameterQuestion(lMain, id.GetCustomData());
    case kPropTempo: return KolxLend(KolxNumberWithFloat(m_fBPM));
    case kPropSampleRate: return KolxLend(KolxNumberWithFloat(m_fSampleRate));
    case kPropHasSideChains: return KolxNumberWithBool(m_bSidechainsAreSupported);
    case kPropChannelMap: {
        const TAudioBusFormat eFormat = GetOutputBusFormat(0);
        // CreateChannelMapUItoDSP hands over an array from new[], which this pointer frees with
        // delete[] at the end of the case.
        const std::unique_ptr<long[]> pMap(CreateChannelMapUItoDSP(eFormat));
        // Counts 8 bytes per entry, which fits a long of 64 bits. Stereo gives 16 bytes.
        return VXPlugInUserDataCpp_Data(pMap.get(), unsigned(8 * NumChannelsForFormat(eFormat)));
    }
    case kPropExtParsVisible: return KolxNumberWithBool(m_bExtParsVisible);
    case kPropProject: {
        // Without a host, or without a valid project file, the answer is null.
        const std::unique_ptr<CFileRef> pFile(m_pHost ? m_pHost->GetProjectFile() : nullptr);
        return pFile && pFile->IsValid() ? KolxLend(pFile->CreateURL()) : nullptr;
    }
    case kPropParameterTree: {
        // A tree stored in the library comes first, then the one from the bundle, and only if both
        // are missing is one built from the controllers. That one has no sync values, unlike the
        // tree that Notify stores. Detach() passes its reference on to KolxLend.
        __KolxArray* pTree = PlugInPListHandler::ReadLibraryPlist(m_pName);
        if (!pTree)
            pTree = PlugInPListHandler::ReadPlist(m_pName, GetCurrentBundle());
        return KolxLend(pTree ? pTree : BuildParameterTree(false).Detach());
    }
    case kPropMainParameters: {
        __KolxArray* pList = __KolxArray::CreateMutable();
        // The list keeps the order of GetMostImportantParameterIDs. Identifiers without a
        // controller are left out.
        for (int i : GetMostImportantParameterIDs())
            if (CCTRLController const* p = GetController(i)) {
                const auto pEntry = KolxAdopt(__KolxDictionary::CreateMutable());
                pEntry->Set("name", Text(p->m_pName).Get());
                pEntry->Put("parameterID", KolxNumberWithInt(i));
                pEntry->Put("preferredControlType",
                            KolxNumberWithLong(VXPlugInParameterTreeCreator::PreferredControlForFlags(p->GetFlags())));
                pList->Append(pEntry.Get());
            }
        return KolxLend(pList);
    }
    default: return VXProxyPlugIn::GetProperty(pID);
    }
}

void CPlugInShell::SetProperty(void const* pID, void const* pValue)
{
    // Main identifier 3 is the only one that can be written here. Others are ignored without a
    // message.
    if (AcceptUserSideChanges() && VXPropertyIDCpp(pID).GetMainID() == 3)
        BoolFromKolxNumber(pValue) ? SetBypass() : ClrBypass();
}

void CPlugInShell::Notify(long lCode, void const* pData)
{
    // kStoreTree follows kTreeChanged and is therefore 16.
    enum { kTellUsers = 1, kTreeChanged = 15, kStoreTree };
    const KolxReleaseScope scope;
    switch (lCode) {
    case kTellUsers: { // news for all users, who must not answer with changes
        const bool bAccepted = AcceptUserSideChanges();
        SetAcceptUserSideChanges(false);
        BroadcastPropertyChange(MakeCustomPropertyID(1, 0, pData), nullptr, false);
        // Puts back the former state instead of true, so that a block that was already in force
        // outlasts the news.
        SetAcceptUserSideChanges(bAccepted);
        break;
    }
    case kNewsTouchBegins:
    case kNewsTouchEnds: {
        const long lID = LongFromKolxNumber(pData);
        // Identifiers below 1 count as having no controller, so their touches are ignored.
        CCTRLController* p = lID >= 1 ? ControllerAt(lID) : nullptr;
        if (p)
            p->ChangeMouseState(lCode == kNewsTouchBegins, nullptr, -1);
        break;
    }
    // Written before the news goes out, because users who then read kPropParameterTree get the
    // stored tree first.
    case kStoreTree: PlugInPListHandler::WriteLibraryPlist(BuildParameterTree(true).Get(), m_pName); [[fallthrough]];
    case kTreeChanged: BroadcastPropertyChange(MakePropertyID(kPropParameterTree), nullptr, false); break;
    default: break;
    }
}

void CPlugInShell::ExtParsVisibilityChange(bool bVisible)
{
    // Set before the hook and the news, so that whoever asks for kPropExtParsVisible in response
    // already gets the new value.
    m_bExtParsVisible = bVisible;
    OnExtParsVisibilityChange(bVisible);
    BroadcastPropertyChange(MakePropertyID(kPropExtParsVisible), bVisible ? kKolxTrue : kKolxFalse, false);
}

void CPlugInShell::ShowInScout(CFileRef& file)
{
    if (CFileUtilIsShowInScoutAllowed(file))
        RevealFile(file);
}
}
