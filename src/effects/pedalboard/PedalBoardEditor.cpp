// What editors ask, change and hear; menus that follow the chain
#include "effects/pedalboard/PedalBoardDataSource.h"
#include "effects/pedalboard/PedalBoardShell.h"
#include "params/CTRLMenu.h"
#include "platform/Collections.h"
#include <cmath>

// Connects editors with the board: properties, notifications and data source calls end up in the
// slot questions, the selection, the visibility of pedals and the snapshot. A property ID carries
// a slot number or a dictionary describing a drag, and codes that aren't handled here go on to the
// base class. The data source reaches the board through one helper that takes a lock and checks
// that the board is still there. The menu of macro targets is rebuilt from the pedals in chain
// order, and closing a board editor also closes those of the pedals.
inline namespace vxdsp {

using C = CCTRLController;

void const* CPedalBoardShell::OnGetProperty(void const* pID)
{
    const VXPropertyIDCpp id(pID);
    const long lID = id.GetMainID();
    // Relies on the order of the IDs: below kCanInsert the custom data is never read as a
    // dictionary.
    const VXPlugInUserDataCpp_Dictionary drag(lID < kCanInsert ? nullptr : id.GetCustomData());
    // -1 stands for a drag dictionary or for no custom data at all. For some IDs the number isn't
    // a slot but a pedal type or a place in the import pool.
    const int iSlot = drag.IsValid() || !id.GetCustomData() ? -1 : int(LongFromKolxNumber(id.GetCustomData()));
    const auto from = [&] { return int(drag.GetLong("sourceIndex")); };
    const auto to = [&] { return int(drag.GetLong("destIndex")); };
    const auto type = [&] { return ESBBaseStompBoxType(drag.GetLong("type")); };
    // Without a valid dictionary the answer is false and the test doesn't run. The lambdas above
    // read the dictionary only when called, so they stay behind this check.
    const auto test = [&](auto&& f) { return KolxNumberWithBool(drag.IsValid() && f()); };
    CStompBoxBaseShell* const pPedal = GetStompBoxForProcessSlot(iSlot);
    // Gives the ID of the slot's parameter, or 0 if the slot is negative or has no such
    // controller.
    const auto paramOf = [&](int iFirst) {
        return KolxLend(KolxNumberWithLong(iSlot >= 0 && GetController(Slot(iFirst, iSlot)) ? Slot(iFirst, iSlot) : 0));
    };

    switch (lID) {
    case kCanDelete: return KolxNumberWithBool(TestDeleteStompBoxFromProcessSlot(iSlot));
    case kCanInsert: return test([&] { return TestInsertStompBoxAtProcessSlot(to(), type()); });
    case kCanInsertCopy: return test([&] { return TestInsertStompBoxCopyAtProcessSlot(to(), from()); });
    case kCanMove: return test([&] { return TestMoveStompBoxToProcessSlot(from(), to()); });
    case kCanReplace: return test([&] { return TestReplaceStompBoxAtProcessSlot(to(), type()); });
    case kCanReplaceWithCopy: return test([&] { return TestReplaceStompBoxAtProcessSlotWithCopy(to(), from()); });
    // The same test as for kCanMove, but the dictionary names its two positions differently.
    case kCanMoveSplitter:
        return test([&] {
            return TestMoveStompBoxToProcessSlot(int(drag.GetLong("splitterIndex")), int(drag.GetLong("targetIndex")));
        });
    case kHasPedal:
    case kHasPedalToo: return KolxNumberWithBool(pPedal != nullptr);
    // A slot of the board without a module is reported as -1 here, whereas the data source passes
    // on the answer of GetStompboxTypeForProcessSlot unchanged.
    case kTypeInSlot:
        return KolxLend(KolxNumberWithInt(
            iSlot >= 0 && iSlot < m_lSlots && ModuleAt(iSlot) < 0 ? -1 : GetStompboxTypeForProcessSlot(iSlot)));
    case kMixerOf: return KolxLend(KolxNumberWithInt(FindMatchingMixForSplit(iSlot)));
    case kSplitterOf: return KolxLend(KolxNumberWithInt(FindMatchingSplitForMix(iSlot)));
    case kSelected: return KolxLend(KolxNumberWithInt(GetPosOfSelectedStompbox()));
    case kDescription: return CStompBoxFactory::GetDescriptionForStompBoxType(ESBBaseStompBoxType(iSlot));
    case kImportName: return KolxLend(CopyImportSettingName());
    case kImportType: return KolxLend(KolxNumberWithInt(GetStompboxTypeForImportPoolSlot(iSlot)));
    case kBusParam: return paramOf(kSlotBus);
    case kIOParam: return paramOf(kSlotIO);
    case kUsesBusB: return KolxNumberWithBool(BusBActive());
    case kInSection: return KolxNumberWithBool(BusBActive(iSlot));
    case kPedalInfo: {
        if (!pPedal)
            return nullptr;
        VXPlugInUserDataCpp_Dictionary info;
        info.SetValueForKey(KolxAdopt(KolxNumberWithInt(pPedal->GetStompBoxType())).Get(), "type");
        info.SetValueForKey(CStompBoxFactory::GetSimpleNameForStompBoxType(pPedal->GetStompBoxType()), "name");
        info.SetValueForKey(KolxNumberWithBool(pPedal->IsVisible()), "visible");
        return info;
    }
    case kPedalEditor: {
        if (!pPedal)
            return nullptr;
        // An existing view with this ID is reused; a new one is only made if there is none.
        const auto pViewID = KolxAdopt(KolxNumberWithInt(1));
        void* const pView = pPedal->GetEditorViewWithID(pViewID.Get());
        return pView ? pView : pPedal->MakeEditorViewWithID(pViewID.Get(), kChannelEditor);
    }
    case kOwnType: return KolxLend(KolxNumberWithInt(pPedal ? int(pPedal->GetStompBoxType()) : -2));
    case kVisible: return KolxNumberWithBool(pPedal && pPedal->IsVisible());
    default: return CPlugInShell::OnGetProperty(pID);
    }
}

// Answers for the IDs from kCanDelete to kVisible, except kPedalEditor and the one after it. A new
// property outside this range would get the base class's answer. The first argument is true just
// for the two IDs that SetProperty handles.
void const* CPedalBoardShell::GetPropertyInfo(void const* pID)
{
    const long lID = VXPropertyIDCpp(pID).GetMainID();
    return lID < kCanDelete || lID > kVisible || lID == kPedalEditor || lID == kPedalEditor + 1
               ? CPlugInShell::GetPropertyInfo(pID)
               : static_cast<void const*>(VXPlugInUserDataCpp_PropertyInfo(lID == kSelected || lID == kVisible, true));
}

void CPedalBoardShell::SetProperty(void const* pID, void const* pValue)
{
    const VXPropertyIDCpp id(pID);
    // For the selection the slot is the value itself, and an empty slot clears it. For the
    // visibility the slot comes with the ID and the value is the switch.
    if (id.GetMainID() == kSelected)
        SelectStompboxAtPos(int(LongFromKolxNumber(pValue)));
    else if (id.GetMainID() == kVisible)
        SetVisibilityOfStompboxAtProcessSlot(LongFromKolxNumber(id.GetCustomData()), BoolFromKolxNumber(pValue));
    else
        CPlugInShell::SetProperty(pID, pValue);
}

void CPedalBoardShell::Notify(long lCode, void const* pData)
{
    // Trying out pedals is framed by these two codes: the first stores the selected pedal, the
    // second puts it back. Outside import mode both have no effect.
    if (lCode == kTryBegins)
        SnapshotStateAtSelection();
    else if (lCode == kTryEnds)
        RevertToSnapshot();
    else
        CPlugInShell::Notify(lCode, pData);
}

void CPedalBoardShell::SetVisibilityOfStompboxAtProcessSlot(long lSlot, bool bVisible)
{
    // Pedals that don't support visibility are left alone, and nothing is broadcast for them.
    if (CStompBoxBaseShell* const p = GetStompBoxForProcessSlot(lSlot); p && p->SupportsVisibility()) {
        p->SetVisibility(bVisible);
        BroadcastNotification(kBoardChanged, nullptr, false);
    }
}

// Stereo modes of slots are only broadcast by the board itself, in UpdateSlotModes
void CPedalBoardShell::BroadcastParameterValueChange(long lID, void const*, bool bDelayed)
{
    // Slot parameters repeat every 20 IDs. kSlotIO + 40 is therefore held back unless m_bUpdatesIO
    // is set, while kSlotIO + 41 passes.
    if (m_bUpdatesIO || lID < kSlotIO || lID >= kPedalsHeading || (lID - kSlotIO) % 20 != 0)
        CPlugInShell::BroadcastParameterValueChange(lID, nullptr, bDelayed);
}
bool CPedalBoardShell::IsParameterUsed(long lID) const
{
    // Of each block of 20 only offsets 1 and 2 count: kSlotModule + 21 is accepted, kSlotModule +
    // 20, a module number, is not.
    return HasPlugInUser() && lID >= kSlotModule && lID < kPedalsHeading && (lID - kSlotModule) % 20 > 0 &&
           (lID - kSlotModule) % 20 < 3 && GetController(int(lID));
}

// The parameters that a macro can move
void CPedalBoardShell::RefreshFavouriteControlSelectMenu(int iID)
{
    auto* const pMenu = static_cast<CCTRLMenu*>(GetController(iID));
    const float fOld = pMenu->GetPosition() < 0 ? -1.0f : pMenu->GetValue();
    int i = 0;
    const auto add = [&](char const* pName, float fValue) {
        pMenu->SetSelectionName(i, pName, pName, nullptr, fValue, false);
        pMenu->EnableSelection(i++, true, false);
    };
    add("- none -", -1.0f);
    add("- Auto-assign -", -2.0f);
    // Follows the chain and stops adding when the menu is full. Parameters with a single position
    // and those that are fixed, taken over or momentary are left out. Names are cut to 63
    // characters.
    for (long s = 0; s < m_lSlots; ++s)
        if (CStompBoxBaseShell const* const p = GetStompBoxForProcessSlot(s))
            for (int k = 0; k < p->GetNumControllers() && i <= pMenu->GetMaxPosition(); ++k)
                if (C const* const pParam = p->GetController(k);
                    pParam && pParam->GetMaxPosition() > 0 &&
                    !pParam->CheckFlag(C::kFlagFixed | C::kFlagTakenOver | C::kFlagMomentary))
                    add((std::string(pParam->m_pPath ? pParam->m_pPath : "") + " - " + pParam->m_pName)
                            .substr(0, 63)
                            .c_str(),
                        float(pParam->GetIndex()));
    // Blanks what a longer list has left behind. If ten entries shrink to eight, positions 8 and 9
    // are cleared and the loop stops at 10, which holds -1000. This needs the empty entries to
    // stay together at the end.
    for (; i <= pMenu->GetMaxPosition(); ++i) {
        float fValue = 0.0f;
        if (pMenu->MapFaderPosToValue(i, fValue) && fValue == -1000.0f)
            break; // this entry and all behind it are empty already
        pMenu->SetSelectionName(i, "", "", nullptr, -1000.0f, false);
        pMenu->EnableSelection(i, false, false);
    }
    long lPosition = 0;
    float fNew = 0.0f;
    // Mapping to a position and back must return exactly the old value, otherwise a neighbouring
    // entry could be taken for it. If the chosen parameter has gone with its pedal, the menu falls
    // back to "- none -".
    const bool bThere =
        pMenu->MapValueToFaderPos(fOld, lPosition) && pMenu->MapFaderPosToValue(lPosition, fNew) && fNew == fOld;
    SetParam(iID, bThere ? fOld : -1.0f, C::kSnap | C::kFilter | C::kUpdate);
    // Sent last, so that whoever reads the menu in response finds the new names and the final
    // value.
    CPlugInShell::AutomationCallback(iID, kHintDescriptionsChanged, -1, kSourceLibrary);
}

// Editors of the pedals

bool CPedalBoardShell::HasOpenStompBoxViewControllers() const
{
    // Goes through the modules, not the slots, so the order of the chain doesn't matter.
    for (const TModule& module : m_aModules)
        if (CStompBoxBaseShell const* const p = module.m_pPedal; p && p->NumberOfEditorViewControllers() > 0)
            return true;
    return false;
}
void CPedalBoardShell::CloseEditorsOfAllStompBoxeShells() const
{
    for (const TModule& module : m_aModules)
        if (CStompBoxBaseShell* const p = module.m_pPedal)
            p->CloseAllEditorViewControllers();
}
void CPedalBoardShell::CloseEditorsOfStompBoxShell(CStompBoxBaseShell* pPedal) const
{
    if (pPedal)
        pPedal->CloseAllEditorViewControllers();
}
bool CPedalBoardShell::CloseEditorWithID(void const* pID)
{
    return CloseEditorViewController(GetEditorViewControllerWithID(pID));
}
bool CPedalBoardShell::CloseEditorViewController(void* pController)
{
    // A controller that isn't the board's own is refused before any pedal editor is closed.
    if (!HasEditorViewController(pController))
        return false;
    // The pedals' editors go first, and all of them, even if another editor of the board stays
    // open.
    CloseEditorsOfAllStompBoxeShells();
    return CPlugInShell::CloseEditorViewController(pController);
}
void* CPedalBoardShell::GetEditorViewControllerWithView(void* pView)
{
    void* pController = CPlugInShell::GetEditorViewControllerWithView(pView);
    // The board's own controllers take precedence; after that the first pedal that knows the view
    // supplies the answer.
    for (const TModule& module : m_aModules)
        if (CStompBoxBaseShell* const p = module.m_pPedal; p && !pController)
            pController = p->GetEditorViewControllerWithView(pView);
    return pController;
}

extern char const* const VXDSPPedalBoardDataSourceSlotsChangedNotification =
    "VXDSPPedalBoardDataSourceSlotsChangedNotification";

using VSource = VXDSPPedalBoardDataSource;

VSource::VXDSPPedalBoardDataSource(CPedalBoardShell* pBoard) : VXDSPViewDataSourceBase(pBoard), m_pBoard(pBoard) {}

// All access to m_pBoard goes through here. The shared lock covers both the check and the call, so
// a thread that needs the lock exclusively has to wait until the answer is there. Callers must not
// hold the lock already. The fallback fixes the return type, hence the explicit pointer types
// below.
template <class T, class F> T VSource::Ask(T none, F&& ask)
{
    const std::shared_lock lock(m_rwPlugInLock);
    return providingPlugIn() ? ask(*m_pBoard) : none;
}

void VSource::handleShellNotify_arguments(int iCode, void* pArgument)
{
    // Code 1 becomes the notification about changed slots, without the argument.
    if (iCode == 1)
        postNotificationName(VXDSPPedalBoardDataSourceSlotsChangedNotification);
    else
        VXDSPViewDataSourceBase::handleShellNotify_arguments(iCode, pArgument);
}
void VSource::bypass(bool bBypass)
{
    // The 0 is there only because Ask has to return a value.
    Ask(0, [=](CPedalBoardShell& board) { return board.SetPassThrough(bBypass), 0; });
}
void* VSource::editorForStompBoxAtIndex(unsigned uSlot)
{
    // Asks the board, not the pedal, for the view, with an ID made of the type "stompbox" and the
    // slot.
    return Ask<void*>(nullptr, [=](CPedalBoardShell& board) {
        VXPlugInUserDataCpp_Dictionary id;
        id.SetValueForKey(KolxAdopt(KolxStringCreate("stompbox")).Get(), "type");
        id.SetValueForKey(KolxAdopt(KolxNumberWithLong(uSlot)).Get(), "index");
        return board.MakeEditorViewWithID(id, kChannelEditor);
    });
}
VXProxyPlugIn* VSource::plugIn()
{
    // The lock ends with the call and no ownership is passed on, so the caller must not use the
    // pointer beyond the board's life.
    return Ask<VXProxyPlugIn*>(nullptr, [](CPedalBoardShell& board) { return &board; });
}
CStompBoxBaseShell* VSource::plugInOfStompBoxAtIndex(unsigned uSlot)
{
    return Ask<CStompBoxBaseShell*>(nullptr,
                                    [=](CPedalBoardShell& board) { return board.GetStompBoxForProcessSlot(uSlot); });
}
std::vector<int> VSource::stompBoxTypes()
{
    std::vector<int> vTypes;
    // Takes no lock itself, because typeOfStompBoxAtIndex does so for each slot. If the board goes
    // away midway, the list is shorter or ends with a -1.
    for (unsigned s = 0; s < 5 && providingPlugIn(); ++s)
        vTypes.push_back(typeOfStompBoxAtIndex(s));
    return vTypes;
}
int VSource::typeOfStompBoxAtIndex(unsigned uSlot)
{
    // -1 means that the board is gone, unlike the -2 of an empty slot.
    return Ask(-1, [=](CPedalBoardShell& board) { return int(board.GetStompboxTypeForProcessSlot(uSlot)); });
}
long VSource::firstFaderIDOfStompBoxAtIndex(unsigned uSlot)
{
    return Ask(-1L, [=](CPedalBoardShell& board) { return board.GetFirstFaderIDOfStompBoxAtProcessSlot(uSlot); });
}
long VSource::stompBoxIndexForFaderID(long lID)
{
    return Ask(-1L, [=](CPedalBoardShell& board) { return board.GetProcessSlotOfStopBoxWithFaderID(lID); });
}
long VSource::maxFaderIDsPerStompbox() const { return 100; }

void* CPedalBoardShell::MakeViewDataSource(VXDSPViewDataSourceType eType)
{
    // Each call makes a new source; other view types get null.
    return eType == kViewPedalboard ? new VXDSPPedalBoardDataSource(this) : nullptr;
}
}
