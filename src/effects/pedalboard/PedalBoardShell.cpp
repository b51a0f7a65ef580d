/*
 * Builds the board's parameters and turns their changes into work on the chain. A pedal lives in a
 * module and runs in a process slot; each slot's module choice links the two. IDs form a grid with
 * twenty per slot for routing and a hundred per module, and the lookups here translate between
 * IDs, modules and slots. ControlChange mostly just requests a new configuration, which
 * IdleUpdateStompBoxConfig carries out later, while drag and drop goes through DropPedal to the
 * methods that insert, move or delete. OnSetup has to run first, as the lookups read the menus it
 * makes.
 */
#include "effects/pedalboard/PedalBoardShell.h"
#include "params/CTRLMenu.h"
#include "params/LinkRules.h"
#include "params/ScaleControllers.h"
#include "platform/Preferences.h"
#include <cmath>
#include <tuple>

inline namespace vxdsp {

using C = CCTRLController;

static ESBBaseStompBoxType TypeOf(float fValue)
{
    // Values from 48 up or below -1.1 become -2, so the menu's -1 for none survives; 29.6 becomes
    // 30.
    return ESBBaseStompBoxType(fValue >= 48.0f || fValue < -1.1f ? -2 : std::lround(fValue));
}

CPedalBoardShell::CPedalBoardShell() : CPlugInShell("Pedalboard", "Pedals", nullptr, 0)
{
    SetPluginInfo(EPlugInID(273), kHasEditor | kHasSimpleEditor, s_pAmpModelingPath, nullptr);
    m_pWhat = "guitar pedals in any order";
    // Fixed here because OnSetup makes its menus and parameters from this number.
    if (m_bSimplifyPlugInsForSXMobix)
        m_lSlots = 5;
    m_aePreview.fill(ESBBaseStompBoxType(-1));
}

CPedalBoardShell::~CPedalBoardShell()
{
    // The editors are closed while all pedals still exist.
    for (TPedal const& pedal : m_vPedals)
        pedal.m_pPedal->CloseAllEditorViewControllers();
    ClearDependencies(); // last: the pedals tell them of their changes
}

// Set-up

char const* CPedalBoardShell::Name(std::string sName)
{
    // Controllers are given bare pointers, so run-time names are kept here for as long as the
    // board lives. Each string has its own allocation: short texts are stored inside the string
    // object, and a growing vector of plain strings would move them and leave the pointers
    // dangling.
    m_vNames.push_back(std::make_unique<std::string>(std::move(sName)));
    return m_vNames.back()->c_str();
}

void CPedalBoardShell::AddMenu(int iID, char const* pName, char const* pShortName, float fPreset, long lFlags,
                               std::vector<std::pair<char const*, float>> vEntries, char const* pGroup)
{
    auto pMenu = std::make_unique<CCTRLMenu>(pName, pShortName, "", this, lFlags, std::move(vEntries));
    pMenu->m_pPath = pGroup;
    AddController(iID, fPreset, std::move(pMenu));
}

void CPedalBoardShell::AddSwitch(int iID, char const* pName, char const* pShortName, long lFlags, char const* pOff,
                                 char const* pOn, float fPreset)
{
    AddMenu(iID, pName, pShortName, fPreset, lFlags, { { pOff, 0.0f }, { pOn, 1.0f } });
}

void CPedalBoardShell::AddSlotMenu(int iID, char const* pName)
{
    std::vector<std::pair<char const*, float>> vSlots;
    // Slots count from 1 in the text and from 0 in the value.
    for (long s = 0; s < m_lSlots; ++s)
        vSlots.emplace_back(Name("Slot " + std::to_string(s + 1)), float(s));
    AddMenu(iID, pName, iID == kDropTarget ? "Target" : "Source", 0.0f, m_bSimplifyPlugInsForSXMobix ? 0x80 : 0xA0,
            std::move(vSlots));
}

static std::string Localized(char const* pName)
{
    // "Show All" becomes the key ChineseOnly_PedalboardPoolFilter_Show_All; the name itself is the
    // default text if there is no translation.
    std::string sKey = "ChineseOnly_PedalboardPoolFilter_" + std::string(pName);
    std::replace(sKey.begin(), sKey.end(), ' ', '_');
    return KolxStringUTF8(VXLocalizedKolxStringWithDefaultValue(sKey.c_str(), pName));
}

long CPedalBoardShell::OnSetup()
{
    const bool bFull = !m_bSimplifyPlugInsForSXMobix;
    const long lSeen = bFull ? C::kFlagTakenOver | C::kFlagHidden : C::kFlagTakenOver,
               lView = C::kFlagNotSaved | C::kFlagTakenOver | C::kFlagHidden;
    // The folders are tried in this order, and the first that makes m_Bank valid is kept.
    for (const auto& [iDomain, iKind, pPath] : { std::tuple(1, 0, "Plug-In Settings/Pedalboard/Stompbox Banks"),
                                                 { 1, 0, "Plug-In Settings/Pedalboard" },
                                                 { 0, 3, "Plug-In Settings/Pedalboard" } })
        if (!m_Bank.IsValid())
            StandardFolder(iDomain, iKind, pPath, m_Bank);
    PrepareSplitterDefaultSettings();

    // A high-pass at 20 Hz takes out any constant offset and leaves the guitar's range alone; a Q
    // of 0.707 gives it a flat response without a peak.
    m_pDCBlocker = std::make_unique<CBiquadChainFX>(GetSampleRate(), NumInputChannels(), 512, 1, false);
    m_pDCBlocker->GetChain()->SetType(-1, 0, eBQHighPass, false);
    m_pDCBlocker->GetChain()->SetFrequency(-1, 0, 20.0f, false);
    m_pDCBlocker->GetChain()->SetQ(-1, 0, 0.707f, -3.0f, true);
    // Emptied first, so a repeated set-up doesn't add further buffers to the old ones.
    m_vBusB.clear();
    for (long c = 0; c < NumOutputChannels(); ++c)
        m_vBusB.emplace_back(size_t(GetMaxFrames()));

    const auto heading = [this](int iID, char const* pName) {
        AddController(iID, 0.0f, std::make_unique<C>(pName, this));
    };
    if (bFull) {
        // The values are the categories that FilterPool compares with, apart from -1 for all and
        // -2 for the divider, whose "-" is not translated.
        std::vector<std::pair<char const*, float>> vFilters;
        for (const auto& [pName, fCategory] : { std::pair("Show All", -1.0f),
                                                { "-", -2.0f },
                                                { "Distortion", 0.0f },
                                                { "Pitch", 6.0f },
                                                { "Modulation", 1.0f },
                                                { "Delay", 3.0f },
                                                { "Filter", 2.0f },
                                                { "Dynamics", 4.0f },
                                                { "Utility", 5.0f } })
            vFilters.emplace_back(*pName == '-' ? pName : Name(Localized(pName)), fCategory);
        AddMenu(kPoolFilter, "Pool Filter", "Pool Filter", -1.0f, lSeen, std::move(vFilters));
        // Position 1 is the divider and can't be chosen.
        static_cast<CCTRLMenu*>(GetController(kPoolFilter))->EnableSelection(1, false, false);
        GetController(kPoolFilter)->m_uRestrictionMask = C::kPlayersSetup;
    }
    // From -1 to the last slot in m_lSlots steps, so that each step is one whole slot: with five
    // slots, -1 to 4 in 5 steps. The value -1 is shown as "none".
    auto pSelected = std::make_unique<CCTRLLinear>("Select State", "Select", "", -1.0f, float(m_lSlots - 1), m_lSlots,
                                                   this, false, "%f", 0);
    pSelected->m_pSpecialText = "none";
    pSelected->m_fSpecialValue = -1.0f;
    pSelected->SetFlag(int(lSeen));
    AddController(kSelectState, -1.0f, std::move(pSelected));
    if (bFull) {
        AddSwitch(kImportMode, "Import Mode", "Import", lView, "Off", "On", 0.0f);
        AddSwitch(kImportSetting, "Import Setting", "Import Setting", lView | C::kFlagMomentary, "-", "Select", 0.0f);
        NewDependency(new CDEPAutoOff(this, long(kImportSetting), 0.0f, false));
    }
    AddSwitch(kShowRouting, "Show Routing Area", "Show Routing Area", lView, "Off", "On", 1.0f);
    AddSwitch(kFullView, "Full View", "View", lView, "Off", "On", 1.0f);

    heading(kMacroHeading, "--- Macro Controls ---");
    // Value and target take turns in the numbering, hence the 2 * k.
    for (int k = 0; k < kMacros; ++k) {
        const std::string sMacro = std::string("Macro ") + char('A' + k);
        char const *const pValue = Name(sMacro + " Value"), *const pTarget = Name(sMacro + " Target");
        auto pMacro = std::make_unique<CCTRLLinear>(pValue, pValue, "", 0.0f, 1.0f, 1000, this, false, "%.3f", 0);
        pMacro->SetFlag(C::kFlagNotSaved | C::kFlagTakenOver | C::kFlagUnrestricted);
        pMacro->m_pPath = "Macro Controls";
        AddController(kMacroValue + 2 * k, 0.0f, std::move(pMacro));
        auto pMenu = std::make_unique<CCTRLMenu>(pTarget, pTarget, "", 1000, this,
                                                 C::kFlagTakenOver | C::kFlagUnrestricted, true);
        pMenu->m_pPath = "Macro Controls";
        AddController(kMacroTarget + 2 * k, -1.0f, std::move(pMenu));
        RefreshFavouriteControlSelectMenu(kMacroTarget + 2 * k);
        // Made after the macro's value and menu, because the constructor needs both. The pointer
        // is kept for touches and timeouts, and -2 is the menu value with which the macro waits
        // for a touch.
        NewDependency(m_apMacros[k] = new CDEPRemote(this, kMacroValue + 2 * k, kMacroTarget + 2 * k, -2.0f));
    }

    AddTypeMenu(kPoolSource, "Pool Drag Source", lSeen);
    std::vector<std::pair<char const*, float>> vImports;
    for (int i = 0; i < kPool; ++i)
        vImports.emplace_back(Name("Slot " + std::to_string(i + 1)), float(i));
    // The preset, with which DropPedal finds no pedal to import.
    vImports.emplace_back("- none -", -1.0f);
    AddMenu(kImportSource, "Import Drag Source", "Source", -1.0f, lSeen, std::move(vImports));
    AddSlotMenu(kPedalSource, "Pedal Drag Source");
    AddSlotMenu(kDropTarget, "Drop Target");
    // These values have to match the order of the enum in DropPedal.
    AddMenu(kDropAction, "Drop Action", "Drop", 0.0f, lSeen,
            { { "- none -", 0.0f },
              { "Insert from Pool", 1.0f },
              { "Replace from Pool", 2.0f },
              { "Move inside Pedal Area", 3.0f },
              { "Delete from Pedal Area", 4.0f },
              { "Append from Pool", 5.0f },
              { "Insert Copy", 6.0f },
              { "Replace With Copy", 7.0f } });
    NewDependency(new CDEPAutoOff(this, long(kDropAction), 0.0f, false));
    NewDependency(new CDEPTriggerUndoStepOnTouch(this, kDropAction));

    heading(kTypesHeading, "--- Stompbox Type Read-Outs by Slot ---");
    for (long s = 0; s < m_lSlots; ++s)
        AddTypeMenu(kSlotType + int(s), Name("Slot " + std::to_string(s + 1) + " Stompbox Type"),
                    C::kFlagNotSaved | C::kFlagTakenOver | C::kFlagFixed, "Stompbox Type Read-Outs by Slot");
    heading(kStatesHeading, "--- Stompbox State Switches by Slot ---");
    for (long s = 0; s < m_lSlots; ++s) {
        char const* const pName = Name("Slot " + std::to_string(s + 1) + " Stompbox State");
        AddMenu(kSlotState + int(s), pName, pName, 1.0f, C::kFlagNotSaved | C::kFlagTakenOver,
                { { "Bypassed", 0.0f }, { "Active", 1.0f } }, "Stompbox State Switches by Slot");
    }
    // One rule for all slots, made after the loop because its constructor needs every slot's
    // switch.
    NewDependency(m_pPedalStates = new CDEPPedalStates(this, kSlotState, m_lSlots));
    heading(kRoutingHeading, "--- Routing Parameters by Slot ---");
    for (long s = 0; s < m_lSlots; ++s) {
        const std::string sSlot = "Slot " + std::to_string(s + 1);
        std::vector<std::pair<char const*, float>> vModules{ { "- none -", -1.0f } };
        // Modules go by letters and slots by numbers, so a user can tell where a pedal lives from
        // where it runs.
        for (long m = 0; m < m_lSlots; ++m)
            vModules.emplace_back(Name(std::string("Stompbox ") + char('A' + m)), float(m));
        AddMenu(Slot(kSlotModule, s), Name(sSlot + " Stompbox Select"), "Select", -1.0f,
                C::kFlagTakenOver | C::kFlagFixed, std::move(vModules), "Routing Controls");
        AddMenu(Slot(kSlotBus, s), Name(sSlot + " Bus Select"), "Bus", 0.0f, C::kFlagTakenOver,
                { { "A", 0.0f }, { "B", 1.0f } }, "Routing Controls");
        NewDependency(new CDEPTriggerUndoStepOnTouch(this, Slot(kSlotBus, s)));
        // With equal channel counts on both sides there is nothing to choose, so GetController
        // finds no parameter at these IDs.
        if (IsMonoToStereo()) {
            AddMenu(Slot(kSlotIO, s), Name(sSlot + " IO Select"), "IO", 0.0f, C::kFlagTakenOver,
                    { { "MonoMono", 0.0f }, { "MonoStereo", 1.0f }, { "StereoStereo", 2.0f } }, "Routing Controls");
            // At first MonoMono is the one choice open to the user.
            for (int i : { 1, 2 })
                static_cast<CCTRLMenu*>(GetController(Slot(kSlotIO, s)))->EnableSelection(i, false, false);
            NewDependency(new CDEPTriggerUndoStepOnTouch(this, Slot(kSlotIO, s)));
        }
    }
    heading(kPedalsHeading, "--- Stomp-Box Parameters ---");
    for (long m = 0; m < m_lSlots; ++m) {
        const std::string sModule = std::string("Stompbox ") + char('A' + m);
        heading(Module(kModuleHeading, m), Name(sModule));
        AddTypeMenu(Module(kModuleType, m), Name(sModule + " Type"), C::kFlagTakenOver | C::kFlagFixed,
                    "Stompbox Type Read-Outs by Module");
    }
    ResetAllControllersToDefaultValue();
    for (int i = 1; i < kNumParams; ++i)
        if (C* const p = GetController(i))
            p->SetFlag(C::kFlagTakenOver);
    // Has the first idle update build the chain for the values just set.
    m_bRequested = true;
    return 0;
}

// The order of the pedals in menus, which pool and board show too
void CPedalBoardShell::AddTypeMenu(int iID, char const* pName, long lFlags, char const* pGroup)
{
    struct TEntry
    {
        char const* m_pName;
        int m_iType;
    };
    // Entries may change places, but their numbers must stay, as settings store them as the
    // pedals' types.
    static constexpr TEntry kFull[] = { { "Revudud Oravi", 1 },
                                        { "Didoru Rozozo", 16 },
                                        { "Grinder", 2 },
                                        { "Hi-Drive", 18 },
                                        { "Zozo! Zazazoveze", 17 },
                                        { "Dovuzaru", 12 },
                                        { "Fuzz Machine", 3 },
                                        { "Dared Odud Evod", 13 },
                                        { "Monster Fuzz", 14 },
                                        { "Candy Fuzz", 15 },
                                        { "Duvo Duviva", 32 },
                                        { "Grit", 37 },
                                        { "Sir Octave", 34 },
                                        { "Dude", 36 },
                                        { "Amber Chorus", 4 },
                                        { "Lumen Chorus", 21 },
                                        { "Gizmo Flanger", 5 },
                                        { "The Quiver", 6 },
                                        { "Phase Jogger", 30 },
                                        { "Duo Sweep", 23 },
                                        { "Whirl Phase", 20 },
                                        { "Flange Mill", 31 },
                                        { "Vedo-d-arud", 22 },
                                        { "Grand Tremolo", 25 },
                                        { "Comet Ringer", 24 },
                                        { "Twirl Cab", 19 },
                                        { "Ruza Rori", 7 },
                                        { "Zavuzuz Ivo", 26 },
                                        { "Ridoro Roz", 27 },
                                        { "Graphic EQ", 35 },
                                        { "Slate Echo", 8 },
                                        { "Real-Reel Delay", 28 },
                                        { "Batik Delay", 33 },
                                        { "Ziredi Dud", 29 },
                                        { "Vevuru Verizozuvi", 9 },
                                        { "Splitter", 10 },
                                        { "Mixer", 11 } };
    // The choice for simple hosts has no splitter or mixer. Its numbers are those of the full
    // list, so a pedal is the same type on both boards.
    static constexpr TEntry kSmall[] = { { "Phase Jogger", 30 },     { "Revudud Oravi", 1 }, { "Hi-Drive", 18 },
                                         { "Fuzz Machine", 3 },      { "Lumen Chorus", 21 }, { "Gizmo Flanger", 5 },
                                         { "The Quiver", 6 },        { "Ruza Rori", 7 },     { "Slate Echo", 8 },
                                         { "Vevuru Verizozuvi", 9 }, { "Ridoro Roz", 27 } };
    // The same length on every board, so that the menu's scale doesn't depend on which entries
    // exist. The full list takes 38 places with "- none -", or 40 with the test boxes, and the
    // rest is filled up below.
    constexpr int kEntries = 49;
    auto pMenu = std::make_unique<CCTRLMenu>(pName, "Type", "", kEntries, this, lFlags | C::kFlagTakenOver, false);
    int i = 0;
    const auto add = [&](char const* p, float fType) {
        pMenu->SetSelectionName(i++, p, nullptr, nullptr, fType, false);
    };
    add("- none -", -1.0f);
    for (const TEntry& entry :
         m_bSimplifyPlugInsForSXMobix ? std::span<TEntry const>(kSmall) : std::span<TEntry const>(kFull))
        add(entry.m_pName, float(entry.m_iType));
    bool bExists = false;
    // The test boxes appear if the preference exists and is switched on.
    if (!m_bSimplifyPlugInsForSXMobix && PrefsGetBool("RoutingTest", bExists) && bExists) {
        add("Test Box", float(eSBBaseTypeTestBox));
        add("Test Box CF", float(eSBBaseTypeTestBoxCrossFeed));
    }
    while (i < kEntries) {
        // Comes before add, which moves i on to the next place.
        pMenu->EnableSelection(i, false, false);
        // The value -2 keeps fillers apart from "- none -" with its -1; FilterPool and
        // IsValidStompboxType both turn negative types away.
        add("", -2.0f);
    }
    pMenu->m_pPath = pGroup;
    AddController(iID, -1.0f, std::move(pMenu));
}

void CPedalBoardShell::CreatePedalBoardStompBoxTypeSelectionMenu(long lID, char const* pName, long lFlags)
{
    // The name is copied, so the caller's text need not outlast the call.
    AddTypeMenu(int(lID), Name(pName), lFlags);
}
void CPedalBoardShell::CreateStompBoxPositionMenu(long lID, char const* pName, long lFirst, long lLast, bool bBefore,
                                                  char const* pNone, float fNone, long lFlags)
{
    std::vector<std::pair<char const*, float>> vSlots{ { Name(pNone), fNone } };
    // lLast is included: 0 to 2 with bBefore gives "before Slot 1" to "before Slot 3" with the
    // values 0 to 2.
    for (long s = lFirst; s <= lLast; ++s)
        vSlots.emplace_back(Name((bBefore ? "before Slot " : "Slot ") + std::to_string(s + 1)), float(s));
    char const* const pLasting = Name(pName);
    AddMenu(int(lID), pLasting, pLasting, fNone, lFlags | C::kFlagTakenOver, std::move(vSlots));
}

// Questions

C* CPedalBoardShell::GetController(int iIndex) const
{
    int i = 0;
    // IDs in the range of an existing pedal are answered by that pedal. If it has fewer parameters
    // the result is null, without a second look among the board's own.
    if (CStompBoxBaseShell const* const p = GetStompBoxForModuleSlot(GetStompBoxIndex(iIndex, i)))
        return i < p->GetNumControllers() ? p->GetController(i) : nullptr;
    return iIndex >= 0 && iIndex < kNumParams ? CPlugInShell::GetController(iIndex) : nullptr;
}

int CPedalBoardShell::GetStompBoxIndex(int iID, int& iIndex) const
{
    iIndex = 0;
    // An ID 215 above kModuleHeading is parameter 5 of module 2: 215 / 100 = 2 and 215 % 100 - 10
    // = 5. The first ten IDs of each hundred belong to the board, such as heading and type, and
    // give a negative i.
    const int m = (iID - kModuleHeading) / 100, i = (iID - kModuleHeading) % 100 - 10;
    if (iID < kModuleHeading || i < 0 || !GetStompBoxForModuleSlot(m))
        return -1;
    iIndex = i;
    return m;
}

CStompBoxBaseShell* CPedalBoardShell::GetStompBoxForModuleSlot(long lModule) const
{
    // Null stands both for a module without a pedal and for a number outside the board, so callers
    // can pass the -1 of ModuleAt or GetStompBoxIndex straight on.
    return lModule >= 0 && lModule < m_lSlots ? m_aModules[lModule].m_pPedal.load() : nullptr;
}
CStompBoxBaseShell* CPedalBoardShell::GetStompBoxForProcessSlot(long lSlot) const
{
    return GetStompBoxForModuleSlot(ModuleAt(lSlot));
}

long CPedalBoardShell::ModuleAt(long lSlot) const
{
    C const* const p = lSlot >= 0 && lSlot < m_lSlots ? GetController(Slot(kSlotModule, lSlot)) : nullptr;
    // The menu's value is the module number, with -1 for none; numbers beyond this board's modules
    // are also turned into -1.
    const long m = p ? std::lround(p->GetValue()) : -1;
    return m >= 0 && m < m_lSlots ? m : -1;
}

ESBBaseStompBoxType CPedalBoardShell::GetStompboxTypeForController(C const* pController) const
{
    return pController ? TypeOf(pController->GetValue()) : ESBBaseStompBoxType(-2);
}
ESBBaseStompBoxType CPedalBoardShell::GetStompboxTypeForModuleSlot(long lModule) const
{
    // A module that doesn't exist gives -2, while an existing one set to none gives the menu's -1.
    return lModule >= 0 && lModule < m_lSlots
               ? GetStompboxTypeForController(GetController(Module(kModuleType, lModule)))
               : ESBBaseStompBoxType(-2);
}
ESBBaseStompBoxType CPedalBoardShell::GetStompboxTypeForProcessSlot(long lSlot) const
{
    // A slot without a module gives -2 as well, because ModuleAt then returns -1.
    return GetStompboxTypeForModuleSlot(ModuleAt(lSlot));
}

long CPedalBoardShell::GetFirstFaderIDOfStompBoxAtProcessSlot(long lSlot) const
{
    const long m = ModuleAt(lSlot);
    return m >= 0 ? Module(kFirstPedalParam, m) : -1;
}

long CPedalBoardShell::GetProcessSlotOfStopBoxWithFaderID(long lID) const
{
    int i = 0;
    const int m = GetStompBoxIndex(int(lID), i);
    C const* const p = m >= 0 ? GetController(int(lID)) : nullptr;
    // Parameters are left out if they are both hidden and taken over; one of the flags alone
    // doesn't matter.
    if (!p || (p->GetFlags() & (C::kFlagHidden | C::kFlagTakenOver)) == (C::kFlagHidden | C::kFlagTakenOver))
        return -1;
    // The pedal's ID tells its module, and the slot has to be searched for. A pedal that no slot
    // has chosen gives -1.
    for (long s = 0; s < m_lSlots; ++s)
        if (ModuleAt(s) == m)
            return s;
    return -1;
}

bool CPedalBoardShell::IsValidStompboxType(long lType) const
{
    // The type menu of the first module decides, so a type is valid if this board offers it.
    C const* const pMenu = GetController(kModuleType);
    const auto has = [pMenu](long l) {
        long lPosition = 0;
        float fValue = -2.0f;
        // The way back from position to value must give the same number, so a neighbouring entry
        // isn't taken for the type.
        return pMenu && l > 0 && pMenu->MapValueToFaderPos(float(l), lPosition) &&
               pMenu->MapFaderPosToValue(lPosition, fValue) && fValue == float(l);
    };
    // A type missing from the menu is still valid if its counterpart is listed, as with the
    // secondary phaser.
    return has(lType) || has(CStompBoxBaseShell::GetSecondaryStompBoxType(ESBBaseStompBoxType(lType)));
}

bool CPedalBoardShell::BusBActive() const
{
    for (int s = 0; s < m_lSlots; ++s)
        if (BusBActive(s))
            return true;
    return false;
}

// What the board's parameters do

void CPedalBoardShell::ControlChange(long lIndex)
{
    const float fValue = CtrlValue(lIndex);
    // 41 above kSlotModule is entry 1, the bus, of slot 2: 41 % 20 = 1 and 41 / 20 = 2. Both are
    // worked out for every ID and mean something just inside the range that the branches below
    // check.
    const long lRouting = (lIndex - kSlotModule) % 20, lSlot = (lIndex - kSlotModule) / 20;
    if (lIndex == kPoolFilter) {
        FilterPool();
    } else if (lIndex == kImportMode) {
        m_bImportMode = fValue != 0.0f;
        // Import mode without any imported pedals asks for a file at once, but not while the board
        // is still being set up.
        if (m_bImportMode && ImportDataIsEmpty() && IsSetUp())
            SettingImportFileDialog();
    } else if (lIndex == kImportSetting && fValue != 0.0f) {
        SettingImportFileDialog();
    } else if (lIndex == kDropAction) {
        DropPedal(std::lround(fValue));
    } else if (lIndex >= kModuleType && (lIndex - kModuleType) % 100 == 0) {
        // The pedal isn't made here; the request is left for IdleUpdateStompBoxConfig.
        m_bRequested = true;
    } else if (lIndex >= kSlotModule && lIndex < kPedalsHeading && (lRouting == 0 || lRouting == 2)) {
        // A changed module choice alters the order of the pedals, which is noted in addition to
        // the request.
        if (lRouting == 0)
            m_bRouted = true;
        m_bRequested = true;
    } else if (lIndex >= kSlotModule && lIndex < kPedalsHeading && lRouting == 1 && !m_bLoads) {
        // Bus B needs a splitter and a mixer around the slot. If there are none and none can be
        // inserted, the slot goes back to bus A.
        if (fValue != 0.0f && !BusBActive(int(lSlot)) && !InsertSplitMixAroundProcessSlot(int(lSlot)))
            SetParam(int(lIndex), 0.0f, C::kSnap | C::kFilter);
        else
            m_bRequested = true;
    }
}

// Only pedals of the chosen category can be dragged; -1: all
void CPedalBoardShell::FilterPool()
{
    auto* const pPool = static_cast<CCTRLMenu*>(GetController(kPoolSource));
    const long lCategory = long(CtrlValue(kPoolFilter));
    // OnSetup makes the filter before the pool's menu, so the menu may not be there yet.
    for (int i = 0; pPool && i <= pPool->GetMaxPosition(); ++i) {
        float fType = -2.0f;
        pPool->MapFaderPosToValue(i, fType);
        const long lOwn = fType < 0.0f ? -1 : CStompBoxFactory::GetCategoryForStompBoxType(TypeOf(fType));
        // Showing all needs its own test: "- none -" and the fillers have -1 as their category too
        // and would pass the comparison with -1.
        pPool->EnableSelection(i, lCategory == -1 ? fType >= 0.0f : lOwn == lCategory, true);
    }
}

void CPedalBoardShell::DropPedal(long lAction)
{
    enum { kNone, kInsert, kReplace, kMove, kDelete, kAppend, kInsertCopy, kReplaceWithCopy };
    const auto choice = [this](int iID) { return int(std::lround(CtrlValue(iID))); };
    const int iSource = choice(kPedalSource), iTarget = choice(kDropTarget);
    auto eType = ESBBaseStompBoxType(-2);
    TSetting pSetting;
    if (m_bImportMode) {
        // Without a chosen pool entry the type stays -2 and the setting empty.
        if (const int i = choice(kImportSource); i >= 0 && i < kPool) {
            eType = m_aImportPool[i].m_eType;
            pSetting = m_aImportPool[i].m_pSetting;
        }
    } else
        eType = GetStompboxTypeForController(GetController(kPoolSource));
    const bool bBox = eType == eSBBaseTypeSplitter || eType == eSBBaseTypeMixer;

    switch (lAction) {
    case kInsert:
        // A splitter or mixer comes with its partner, so one end is given as the target and -1
        // leaves the other open.
        if (bBox)
            InsertSplitMixAtProcessSlot(eType == eSBBaseTypeSplitter ? iTarget : -1,
                                        eType == eSBBaseTypeMixer ? iTarget : -1, eType == eSBBaseTypeMixer);
        else
            InsertStompBoxAtProcessSlot(iTarget, eType, pSetting, true, false);
        break;
    case kReplace: ReplaceStompBoxAtProcessSlot(iTarget, eType, pSetting); break;
    case kMove: MoveStompBoxToProcessSlot(iSource, iTarget); break;
    case kDelete:
        // The position goes to the end that was dragged, and -1 stands for its partner.
        if (GetStompboxTypeForProcessSlot(iSource) == eSBBaseTypeSplitter)
            DeleteSplitMixFromProcessSlot(iSource, -1);
        else if (GetStompboxTypeForProcessSlot(iSource) == eSBBaseTypeMixer)
            DeleteSplitMixFromProcessSlot(-1, iSource);
        else
            DeleteStompBoxFromProcessSlot(iSource);
        break;
    case kAppend: {
        // Finds the place behind the last used slot. With five slots of which 0 and 1 are in use,
        // iEnd goes from 4 down to 2; on a full board it stays at 4.
        int iEnd = int(m_lSlots) - 1;
        while (iEnd > 0 && !IsProcessSlotInUse(iEnd - 1))
            --iEnd;
        // Splitters and mixers aren't appended, as they need pedals to enclose.
        if (!bBox)
            InsertStompBoxAtProcessSlot(iEnd, eType, pSetting, true, false);
        break;
    }
    case kInsertCopy:
        // Setting, type and bus of the source are all read before the insertion, which may shift
        // the source to another slot. The copy stays on the source's bus.
        if (const TSetting pCopy = CopyStompboxSetting(iSource))
            InsertStompBoxAtProcessSlot(iTarget, GetStompboxTypeForProcessSlot(iSource), pCopy, true,
                                        CtrlValue(Slot(kSlotBus, iSource)) != 0.0f);
        break;
    case kReplaceWithCopy:
        if (const TSetting pCopy = CopyStompboxSetting(iSource))
            ReplaceStompBoxAtProcessSlot(iTarget, GetStompboxTypeForProcessSlot(iSource), pCopy);
        break;
    }
}

// Also called for the pedals
void CPedalBoardShell::AutomationCallback(long lIndex, TAutoCallbackHint eHint, long lValue, EventSource eSource)
{
    int i = 0;
    // A setting being loaded would cause one update per pedal; OnSetSettings does it once at the
    // end instead.
    if ((eHint == kHintProcessDelay || eHint == kHintRegionGate) && IsSetUp() && !m_bLoads)
        UpdateProcessDelayForCompensation();
    // Touches count for parameters of pedals, not for the board's own, so a macro can't learn
    // itself or another macro. Every macro is asked, and those not waiting refuse.
    if (eHint == kHintTouchBegins && GetStompBoxIndex(int(lIndex), i) >= 0)
        for (CDEPRemote* const pMacro : m_apMacros)
            pMacro->LearnRequest(lIndex);
    CPlugInShell::AutomationCallback(lIndex, eHint, lValue, eSource);
}

void CPedalBoardShell::OnCatchUp()
{
    // Left out during an operation on settings, because OnSetSettings and MakeSetting bring the
    // chain up to date themselves at the point where they need it.
    if (!SettingOperation())
        IdleUpdateStompBoxConfig(true);
}

void CPedalBoardShell::OnIdle()
{
    for (CDEPRemote* const pMacro : m_apMacros)
        pMacro->LearnTimeoutCheck();
    IdleAllStompBoxes();
}
void CPedalBoardShell::IdleAllStompBoxes()
{
    for (const TModule& module : m_aModules)
        if (CStompBoxBaseShell* const p = module.m_pPedal)
            p->Idle();
}
}

CPlugInShell* NewInstanceCPedalBoardShell() { return new CPedalBoardShell; }
