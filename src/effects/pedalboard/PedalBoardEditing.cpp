// Drag and drop. The pedals in use stand without a gap from slot 0 on. A splitter is followed by its mixer with at
// least one pedal between them; there are at most two such sections, side by side, and only in them pedals may be on
// bus B. Every edit sets controllers and leaves the rest to the next idle call.
#include "effects/pedalboard/PedalBoardShell.h"
#include <algorithm>
#include <cmath>

// Decides whether the pedal chain may be changed and then changes it by rewriting slot
// controllers. Each slot stores the number of a module along with its bus and stereo mode, while
// the pedal type belongs to the module, so moving a pedal only shifts slot values. The questions
// search the chain for sections, the tests build on them, and the edits run a test or get their
// positions from the questions. Edits may call each other, which is how a section that has lost
// its last pedal disappears.
inline namespace vxdsp {

using C = CCTRLController;

static constexpr long kQuiet = C::kSnap | C::kFilter | C::kReport; // the host hears of it, the board does not react

static bool IsBox(ESBBaseStompBoxType eType) { return eType == eSBBaseTypeSplitter || eType == eSBBaseTypeMixer; }
// Negative types mean that there is no pedal, so walks over regular pedals stop at the end of the
// chain as well as at a box.
static bool IsRegular(ESBBaseStompBoxType eType) { return eType >= 0 && !IsBox(eType); }

// Questions

bool CPedalBoardShell::IsProcessSlotInUse(long lSlot) const { return GetStompboxTypeForProcessSlot(lSlot) >= 0; }

int CPedalBoardShell::FindMatchingMixForSplit(int iSlot) const
{
    if (GetStompboxTypeForProcessSlot(iSlot) != eSBBaseTypeSplitter)
        return -1;
    // The first mixer behind the splitter is the right one only because sections are never nested.
    // A free slot ends the chain and the search.
    for (int i = iSlot; i < m_lSlots && IsProcessSlotInUse(i); ++i)
        if (GetStompboxTypeForProcessSlot(i) == eSBBaseTypeMixer)
            return i;
    return -1;
}
int CPedalBoardShell::FindMatchingSplitForMix(int iSlot) const
{
    if (GetStompboxTypeForProcessSlot(iSlot) != eSBBaseTypeMixer)
        return -1;
    // Without a splitter in front the index runs down to -1, which is already the answer for
    // "none".
    while (iSlot >= 0 && GetStompboxTypeForProcessSlot(iSlot) != eSBBaseTypeSplitter)
        --iSlot;
    return iSlot;
}
int CPedalBoardShell::GetMixBoxForSlot(int iSlot) const
{
    if (!IsRegular(GetStompboxTypeForProcessSlot(iSlot)))
        return -1;
    // The first slot that isn't a regular pedal decides. With a splitter in 0, pedals in 1 and 2
    // and a mixer in 3, slot 1 gives 3; a pedal in slot 4 reaches the end or a splitter and gives
    // -1.
    while (iSlot < m_lSlots && IsRegular(GetStompboxTypeForProcessSlot(iSlot)))
        ++iSlot;
    return GetStompboxTypeForProcessSlot(iSlot) == eSBBaseTypeMixer ? iSlot : -1;
}

bool CPedalBoardShell::TestAddSplitMixPairAllowed() const
{
    int iSplitters = 0, iMixers = 0;
    for (int s = 0; s < m_lSlots; ++s) {
        iSplitters += GetStompboxTypeForProcessSlot(s) == eSBBaseTypeSplitter;
        iMixers += GetStompboxTypeForProcessSlot(s) == eSBBaseTypeMixer;
    }
    // The kinds are counted apart, so a box whose partner is absent also uses up one of the two
    // places.
    return iSplitters < 2 && iMixers < 2;
}

// Where the splitter for a new mixer goes, as far to the front as possible: at the start, or behind the section before.
// -1: there is no place.
int CPedalBoardShell::GetSplitBoxPosForNewMix(int iSlot) const
{
    if (iSlot <= 0 || !IsProcessSlotInUse(iSlot - 1))
        return -1;
    // With a section in slots 0 to 2 and pedals in 3 and 4, iSlot 5 starts at 4, steps to 3 and
    // stops there because slot 2 is a mixer. Inside a section the walk ends on its splitter,
    // directly behind one on its mixer, and both give -1.
    int i = iSlot - 1;
    while (i > 0 && !IsBox(GetStompboxTypeForProcessSlot(i)) &&
           GetStompboxTypeForProcessSlot(i - 1) != eSBBaseTypeMixer)
        --i;
    return IsBox(GetStompboxTypeForProcessSlot(i)) ? -1 : i; // sections can't be nested or empty
}
// Where the mixer for a new splitter goes: at the end, or before the next section. -1: there is no place.
int CPedalBoardShell::GetMixBoxPosForNewSplit(int iSlot) const
{
    if (!IsProcessSlotInUse(iSlot))
        return -1;
    // Pedals in 0 and 1 with slot 2 free give 2. A full chain gives -1. If iSlot itself holds a
    // splitter, it comes back unchanged, which is why the insert test checks that case separately.
    while (iSlot < m_lSlots && IsRegular(GetStompboxTypeForProcessSlot(iSlot)))
        ++iSlot;
    return iSlot < m_lSlots && GetStompboxTypeForProcessSlot(iSlot) != eSBBaseTypeMixer ? iSlot : -1;
}

int CPedalBoardShell::GetPosOfSelectedStompbox() const
{
    // The selection is kept as a module number, so it follows the pedal when slots shift. Without
    // the check for a negative selection, "none" could match an empty slot.
    for (int s = 0; s < m_lSlots && m_lSelectedModule >= 0; ++s)
        if (ModuleAt(s) == m_lSelectedModule)
            return s;
    return -1;
}

// Tests

bool CPedalBoardShell::TestInsertStompBoxAtProcessSlot(int iSlot, ESBBaseStompBoxType eType) const
{
    // The last slot must be free, because everything from iSlot on moves back by one. The slot
    // before iSlot must be in use, or a gap would appear.
    if (iSlot < 0 || iSlot >= m_lSlots || !IsValidStompboxType(eType) || IsProcessSlotInUse(m_lSlots - 1) ||
        (iSlot > 0 && !IsProcessSlotInUse(iSlot - 1)))
        return false;
    if (IsBox(eType) && !TestAddSplitMixPairAllowed())
        return false;
    // A box is only accepted where its partner would find a place too.
    if (eType == eSBBaseTypeMixer && GetSplitBoxPosForNewMix(iSlot) < 0)
        return false;
    if (eType == eSBBaseTypeSplitter &&
        (GetStompboxTypeForProcessSlot(iSlot) == eSBBaseTypeSplitter || GetMixBoxPosForNewSplit(iSlot) < 0))
        return false;
    // Counted over modules, since a new pedal needs a free one. Boxes don't count towards the
    // limit: with nine regular pedals a tenth is accepted, with ten no further one, unless
    // m_bSimplifyPlugInsForSXMobix lifts the limit.
    long lUsed = 0, lRegular = 0;
    for (long m = 0; m < m_lSlots; ++m) {
        lUsed += GetStompboxTypeForModuleSlot(m) != -1;
        lRegular += IsRegular(GetStompboxTypeForModuleSlot(m));
    }
    return lUsed < m_lSlots && (IsBox(eType) || m_bSimplifyPlugInsForSXMobix || lRegular < 10);
}
bool CPedalBoardShell::TestInsertStompBoxCopyAtProcessSlot(int iSlot, int iSource) const
{
    const ESBBaseStompBoxType eType = GetStompboxTypeForProcessSlot(iSource);
    return IsRegular(eType) && TestInsertStompBoxAtProcessSlot(iSlot, eType);
}
bool CPedalBoardShell::TestReplaceStompBoxAtProcessSlot(int iSlot, ESBBaseStompBoxType eType) const
{
    // Boxes are excluded on both sides, because replacing one would tear its pair apart.
    return IsRegular(eType) && IsRegular(GetStompboxTypeForProcessSlot(iSlot));
}
bool CPedalBoardShell::TestReplaceStompBoxAtProcessSlotWithCopy(int iSlot, int iSource) const
{
    return TestReplaceStompBoxAtProcessSlot(iSlot, GetStompboxTypeForProcessSlot(iSource));
}
bool CPedalBoardShell::TestDeleteStompBoxFromProcessSlot(int iSlot) const { return ModuleAt(iSlot) >= 0; }

// Moved splitters and mixers must keep their order, with at least one pedal between a pair
bool CPedalBoardShell::TestMoveStompBoxToProcessSlot(int iFrom, int iTo) const
{
    if (iFrom < 0 || iTo < 0 || iFrom >= m_lSlots || iTo >= m_lSlots)
        return false;
    if (iFrom == iTo)
        return true;
    if (!IsProcessSlotInUse(iFrom) || !IsProcessSlotInUse(iTo))
        return false;
    const ESBBaseStompBoxType eType = GetStompboxTypeForProcessSlot(iFrom);
    const auto passes = [&](ESBBaseStompBoxType e) {
        for (int i = std::min(iFrom, iTo); i <= std::max(iFrom, iTo); ++i)
            if (i != iFrom && GetStompboxTypeForProcessSlot(i) == e)
                return true;
        return false;
    };
    // With the splitter in 0, pedals in 1 and 2 and the mixer in 3, target 1 is allowed (1 < 2)
    // and leaves one pedal inside; target 2 would leave none. Towards the front it must not pass
    // the mixer of the section before.
    if (eType == eSBBaseTypeSplitter) {
        const int iMix = FindMatchingMixForSplit(iFrom);
        return iTo < iFrom ? !passes(eSBBaseTypeMixer) : iMix < 0 || iTo < iMix - 1;
    }
    if (eType == eSBBaseTypeMixer) {
        const int iSplit = FindMatchingSplitForMix(iFrom);
        return iTo > iFrom ? !passes(eSBBaseTypeSplitter) : iSplit < 0 || iTo > iSplit + 1;
    }
    // A regular pedal may even leave its section empty; the move then deletes the two boxes.
    return true;
}

// Edits

bool CPedalBoardShell::InsertStompBoxAtProcessSlot(int iSlot, ESBBaseStompBoxType eType, TSetting pSetting, bool bTest,
                                                   bool bBusB)
{
    if (bTest && !TestInsertStompBoxAtProcessSlot(iSlot, eType))
        return false;
    const CEdit edit(*this);
    // The preferred module is taken if it is in range and free, otherwise the first free one.
    long m = m_lPreferredModule;
    if (m < 0 || m >= m_lSlots || GetStompboxTypeForModuleSlot(m) != -1)
        for (m = 0; m < m_lSlots && GetStompboxTypeForModuleSlot(m) != -1; ++m) {
        }
    if (m == m_lSlots)
        return false;
    // Callers can skip the test, so a position behind the end is pulled forward to the first free
    // slot here.
    while (iSlot > 0 && !IsProcessSlotInUse(iSlot - 1))
        --iSlot;
    m_bRouted = true;
    SetParam(Module(kModuleType, m), float(eType));
    // Runs from the back so that each value is copied before it is overwritten: for iSlot 1, slot
    // 3 takes slot 2, then slot 2 takes slot 1.
    for (long s = m_lSlots - 1; s > iSlot; --s) {
        SetParam(Slot(kSlotModule, s), CtrlValue(Slot(kSlotModule, s - 1)));
        SetParam(Slot(kSlotBus, s), CtrlValue(Slot(kSlotBus, s - 1)), kQuiet);
        SetParam(Slot(kSlotIO, s), CtrlValue(Slot(kSlotIO, s - 1)), C::kReport);
    }
    SetParam(Slot(kSlotModule, iSlot), float(m));
    // Must follow the module's entry into the slot, because GetMixBoxForSlot starts from the type
    // found there. Outside a section the pedal goes to bus 0 whatever was asked.
    SetParam(Slot(kSlotBus, iSlot), bBusB && GetMixBoxForSlot(iSlot) >= 0, kQuiet);
    SetParam(Slot(kSlotIO, iSlot), 0.0f, C::kReport);
    if (pSetting)
        EnqueueSetting(m, std::move(pSetting), true);
    m_bRequested = true;
    m_bTellsLayout = true;
    return true;
}

bool CPedalBoardShell::InsertSplitMixAtProcessSlot(int iSplit, int iMix, bool bHidden)
{
    const CEdit edit(*this);
    if ((iSplit < 0 && iMix < 0) || !TestAddSplitMixPairAllowed())
        return false;
    if (iSplit < 0)
        iSplit = GetSplitBoxPosForNewMix(iMix);
    // At most one position may be negative; it is worked out from the other. If that fails, the
    // order check below catches it.
    if (iMix < 0)
        iMix = GetMixBoxPosForNewSplit(iSplit);
    // The mixer goes in first so that iSplit stays valid. For pedals in 0 and 1 with iSplit 0 and
    // iMix 2, the mixer enters slot 2 and the splitter then pushes it to 3.
    if (iSplit < 0 || iMix <= iSplit || !InsertStompBoxAtProcessSlot(iMix, eSBBaseTypeMixer, nullptr, true, false))
        return false;
    // Inserted without the test, which would find the new mixer and refuse. It can then only fail
    // for want of a free module, and the mixer is taken out again so that no half pair remains.
    if (!InsertStompBoxAtProcessSlot(iSplit, eSBBaseTypeSplitter, m_apSplitterSettings[!bHidden], false, false)) {
        DeleteStompBoxFromProcessSlot(iMix);
        return false;
    }
    return true;
}

bool CPedalBoardShell::InsertSplitMixAroundProcessSlot(int iSlot)
{
    const CEdit edit(*this);
    // The section takes in the whole run of regular pedals around iSlot: with pedals in 0 to 3 and
    // iSlot 2, the mixer goes to 4 and the splitter to 0.
    const int iMix = GetMixBoxPosForNewSplit(iSlot);
    return iMix >= 0 && InsertSplitMixAtProcessSlot(-1, iMix, true);
}

bool CPedalBoardShell::MoveStompBoxToProcessSlot(int iFrom, int iTo)
{
    if (!TestMoveStompBoxToProcessSlot(iFrom, iTo))
        return false;
    const CEdit edit(*this);
    const ESBBaseStompBoxType eType = GetStompboxTypeForProcessSlot(iFrom);
    // Read before the loop, whose first step overwrites slot iFrom.
    const float fModule = CtrlValue(Slot(kSlotModule, iFrom)), fBus = CtrlValue(Slot(kSlotBus, iFrom)),
                fIO = CtrlValue(Slot(kSlotIO, iFrom));
    m_bRouted = true;
    const int iStep = iTo < iFrom ? -1 : 1;
    // Pedals that a box has passed are outside its section now
    const bool bLeave = eType == (iStep < 0 ? eSBBaseTypeMixer : eSBBaseTypeSplitter);
    // From 3 to 1, slot 3 takes slot 2, slot 2 takes slot 1, and the saved values go to slot 1.
    for (int s = iFrom; s != iTo; s += iStep) {
        SetParam(Slot(kSlotModule, s), CtrlValue(Slot(kSlotModule, s + iStep)), kQuiet);
        SetParam(Slot(kSlotBus, s), bLeave ? 0.0f : CtrlValue(Slot(kSlotBus, s + iStep)), kQuiet);
        SetParam(Slot(kSlotIO, s), CtrlValue(Slot(kSlotIO, s + iStep)), C::kReport);
    }
    SetParam(Slot(kSlotModule, iTo), fModule, kQuiet);
    SetParam(Slot(kSlotIO, iTo), fIO, C::kReport);
    // Set last, because the new surroundings decide: a pedal pulled out of a section loses bus B.
    SetParam(Slot(kSlotBus, iTo), fBus > 0.0f && GetMixBoxForSlot(iTo) >= 0, kQuiet);
    for (int s = 0; s + 1 < m_lSlots; ++s) // deletes a section that has become empty
        if (GetStompboxTypeForProcessSlot(s) == eSBBaseTypeSplitter &&
            GetStompboxTypeForProcessSlot(s + 1) == eSBBaseTypeMixer)
            DeleteSplitMixFromProcessSlot(s, s + 1);
    m_bRequested = true;
    m_bTellsLayout = true;
    return true;
}

bool CPedalBoardShell::ReplaceStompBoxAtProcessSlot(int iSlot, ESBBaseStompBoxType eType, TSetting pSetting)
{
    if (!TestReplaceStompBoxAtProcessSlot(iSlot, eType))
        return false;
    const CEdit edit(*this);
    // The module stays in its slot, so position, bus, stereo mode and selection survive the
    // replacement.
    const long m = ModuleAt(iSlot);
    m_bRouted = true;
    // Choosing the type that is already there, without a setting, brings back its defaults.
    if (CStompBoxBaseShell* const p = GetStompBoxForModuleSlot(m); p && !pSetting && p->GetStompBoxType() == eType)
        p->ResetAllControllersToDefaultValue();
    SetParam(Module(kModuleType, m), float(eType), C::kModeHostText);
    if (pSetting)
        EnqueueSetting(m, std::move(pSetting), true);
    return true;
}

bool CPedalBoardShell::DeleteStompBoxFromProcessSlot(int iSlot)
{
    const long m = ModuleAt(iSlot);
    if (m < 0)
        return false;
    const CEdit edit(*this);
    m_bRouted = true;
    // The module number becomes free for the next insertion; a selection left on it would pass to
    // that new pedal.
    if (m == m_lSelectedModule)
        m_lSelectedModule = -1;
    for (long s = iSlot; s < m_lSlots; ++s) {
        const bool bLast = s + 1 == m_lSlots;
        SetParam(Slot(kSlotModule, s), bLast ? -1.0f : CtrlValue(Slot(kSlotModule, s + 1)));
        SetParam(Slot(kSlotBus, s), bLast ? 0.0f : CtrlValue(Slot(kSlotBus, s + 1)), kQuiet);
        SetParam(Slot(kSlotIO, s), bLast ? 0.0f : CtrlValue(Slot(kSlotIO, s + 1)), C::kReport);
    }
    SetParam(Module(kModuleType, m), -1.0f);
    // After the shift iSlot holds the former follower, so a splitter right before a mixer means
    // the last pedal of the section has gone.
    if (iSlot > 0 && GetStompboxTypeForProcessSlot(iSlot - 1) == eSBBaseTypeSplitter &&
        GetStompboxTypeForProcessSlot(iSlot) == eSBBaseTypeMixer)
        DeleteSplitMixFromProcessSlot(iSlot - 1, iSlot);
    m_bRequested = true;
    m_bTellsLayout = true;
    return true;
}

bool CPedalBoardShell::DeleteSplitMixFromProcessSlot(int iSplit, int iMix)
{
    const CEdit edit(*this);
    // Either position may be negative and is then looked up from the other. A box without a
    // partner is still deleted.
    if (iSplit < 0)
        iSplit = FindMatchingSplitForMix(iMix);
    if (iMix < 0)
        iMix = FindMatchingMixForSplit(iSplit);
    if (iSplit < 0 && iMix < 0)
        return false;
    m_bRouted = true;
    for (int s = std::max(iSplit, 0); s < iMix; ++s)
        SetParam(Slot(kSlotBus, s), 0.0f, kQuiet);
    // Found by module, because a deletion moves the slots behind it
    const long alModules[2] = { ModuleAt(iMix), ModuleAt(iSplit) };
    for (long lModule : alModules)
        for (int s = 0; s < m_lSlots && lModule >= 0; ++s)
            if (ModuleAt(s) == lModule) {
                DeleteStompBoxFromProcessSlot(s);
                break;
            }
    m_bRequested = true;
    return true;
}

// What the editor has chosen

CPedalBoardShell::TSetting CPedalBoardShell::CopyStompboxSetting(int iSlot) const
{
    CStompBoxBaseShell* const p = GetStompBoxForProcessSlot(iSlot);
    return p ? SettingOf(*p) : nullptr;
}

void CPedalBoardShell::SelectStompboxAtPos(int iSlot)
{
    if (const long m = ModuleAt(iSlot); m != m_lSelectedModule) {
        m_lSelectedModule = m;
        m_bTellsLayout = true;
    }
}

bool CPedalBoardShell::SnapshotStateAtSelection()
{
    const int iSlot = GetPosOfSelectedStompbox();
    // Without a selection an empty entry replaces the old one, so a later revert can't bring back
    // an outdated pedal.
    if (m_bImportMode)
        m_Snapshot =
            iSlot < 0 ? TPoolEntry() : TPoolEntry{ GetStompboxTypeForProcessSlot(iSlot), CopyStompboxSetting(iSlot) };
    return m_bImportMode;
}
bool CPedalBoardShell::RevertToSnapshot()
{
    // Applies to the pedal selected now. The setting is passed as a copy, so the snapshot remains.
    return m_bImportMode && m_Snapshot.m_pSetting &&
           ReplaceStompBoxAtProcessSlot(GetPosOfSelectedStompbox(), m_Snapshot.m_eType, m_Snapshot.m_pSetting);
}
}
