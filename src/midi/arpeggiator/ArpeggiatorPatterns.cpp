// The arpeggiator's patterns: their libraries, their menu, and what settings keep of them
#include "midi/arpeggiator/MidiArpeggiatorShell.h"
#include "params/CTRLMenu.h"
#include "params/DEPValueString.h"
#include "platform/MainLoop.h"
#include "platform/PropertyLists.h"
#include <cstring>

inline namespace vxdsp {

using C = CCTRLController;
using enum Arpeggiator::EPatternAction;

static constexpr char const* kDeleteText = "Delete Selected User Pattern";
// A menu value, not a position: this entry sits at position 0 but has the value 2. Code that
// compares with kCustom has to read the value, and code that indexes the menu has to read the
// position.
static constexpr float kCustom = 2.0f; // in the pattern menu

namespace {
// Has the libraries' patterns at hand, so that an automated one plays without the main thread
struct CPatternMenu final : CCTRLMenu
{
    using CCTRLMenu::CCTRLMenu;
    // Indexed by menu position, so it needs one element for each entry in the same order. Element
    // 0 is a placeholder for "Custom", whose steps PlayChosenPattern takes from m_OwnPattern
    // instead.
    std::vector<TArpPattern> m_vPatterns;
};
} // namespace

static TArpSteps StepsOf(TArpGroove const& groove)
{
    TArpSteps steps;
    for (CArpStep const& step : groove)
        steps.push_back(step); // steps without room are more than a pattern has
    return steps;
}

// A null or unreadable groove becomes one default step, and the length is raised to at least 1. A
// length of 0 therefore can't come from here, and PlayChosenPattern takes it to mean that no
// pattern has been kept yet.
static TArpPattern PatternOf(__KolxDictionary const* pGroove)
{
    const TArpGroove groove = ReadGrooveDict(pGroove).value_or(TArpGroove());
    return { StepsOf(groove.empty() ? TArpGroove(1) : groove), std::max(ActiveStepsOfGroove(pGroove), 1) };
}

// Builds names and patterns side by side. The vector's size before each push_back is the position
// of the next name: after "Custom" it is 1, so the first library entry goes to position 1. A
// push_back that is left out or moved would make the menu play the wrong patterns.
std::unique_ptr<CCTRLController> CMidiArpeggiatorShell::MakePatternMenu()
{
    const auto vEntries = m_Library.Entries();
    auto pMenu = std::make_unique<CPatternMenu>(
        "Patterns", "Patterns", "", long(1 + vEntries.size()), this,
        C::kFlagCommand | C::kFlagTakenOver | C::kFlagDisabled | C::kFlagMomentary, true);
    pMenu->SetSelectionName(0, "Custom", nullptr, nullptr, kCustom, false);
    pMenu->m_vPatterns.push_back(PatternOf(nullptr));
    for (auto const& entry : vEntries) {
        pMenu->SetSelectionName(int(pMenu->m_vPatterns.size()), entry.m_sName.c_str(), nullptr,
                                entry.m_sSubmenu.c_str(), entry.m_fValue, false);
        pMenu->m_vPatterns.push_back(PatternOf(entry.m_pPattern));
    }
    return pMenu;
}

void CMidiArpeggiatorShell::AddPatternMenus()
{
    // Comes first because the value string below is registered with the controller that this call
    // adds.
    AddController(kPatterns, kCustom, MakePatternMenu());
    constexpr int kFlags =
        C::kFlagDisabled | C::kFlagTakenOver | C::kFlagMomentary | C::kFlagNotSaved | C::kFlagCommand;
    std::strcpy(m_szDeleteEntryText, kDeleteText);
    // The numbers are the actions of EPatternAction, not positions. In the short menu "Reset
    // Pattern" is at position 0 but still has the value of kRecallPattern, and in the long one the
    // separators take the values 1 and 3 that the enum leaves free.
    std::vector<std::pair<char const*, float>> vEntries = { { "Reset Pattern", kRecallPattern },
                                                            { "", kNoPatternAction } };
    if (!m_bSimplifyPlugInsForSXMobix)
        vEntries = { { "Save Pattern as ...", kSavePattern },
                     { "-", 1.0f },
                     { m_szDeleteEntryText, kDeletePattern },
                     { "-", 3.0f },
                     { "Recall Default", kRecallPattern },
                     { "", kNoPatternAction } };
    char const* const pName = m_bSimplifyPlugInsForSXMobix ? "Reset Pattern" : "Pattern Save";
    AddController(kPatternSave, kNoPatternAction, new CCTRLMenu(pName, pName, "", this, kFlags, vEntries));

    auto pRule = std::make_unique<CDEPValueString>(this);
    // The shell keeps a plain pointer for ShowPatternChoice, while NewDependency below takes the
    // ownership. The pointer has to be fetched before the move empties pRule.
    m_pValueString = pRule.get();
    m_pValueString->RegisterStringServer(GetController(kPatterns), kDeleteText, " (", ")", m_szDeleteEntryText,
                                         sizeof m_szDeleteEntryText);
    if (!m_bSimplifyPlugInsForSXMobix)
        m_pValueString->RegisterStringUser(GetController(kPatternSave));
    NewDependency(std::move(pRule));
}

// Only the user's own patterns can be deleted
void CMidiArpeggiatorShell::ShowPatternChoice()
{
    // User patterns have the menu values from kFirstUserPattern upwards, so one comparison tells
    // them from "Custom" and from the other patterns. The text with the pattern's name and the
    // delete entry are switched together.
    const bool bUser = CtrlValue(kPatterns) >= kFirstUserPattern;
    m_pValueString->EnableStringServer(GetController(kPatterns), bUser);
    static_cast<CCTRLMenu*>(GetController(kPatternSave))->EnableValue(kDeletePattern, bUser, true, false);
}

// For "Custom" the name is that of the pattern the steps came from, or "untitled" when there is
// none. Other entries give the text at their menu position, which is also the name under which
// their library file is searched.
std::string CMidiArpeggiatorShell::ChosenPatternName() const
{
    char aName[256] = "";
    C* const p = GetController(kPatterns);
    if (p->GetValue() == kCustom)
        return m_sSourceGrooveName.empty() ? "untitled" : m_sSourceGrooveName;
    p->MapFaderPosToString(aName, sizeof aName, p->GetPosition());
    return aName;
}

void CMidiArpeggiatorShell::ChooseCustomPattern()
{
    SetParam(kPatterns, kCustom, C::kSnap | C::kFilter);
    ShowPatternChoice();
}

void CMidiArpeggiatorShell::TellPattern() { BroadcastPropertyChange(MakePropertyID(kPropPattern), nullptr, false); }

// Keeps m_vUserGroove from being empty by putting in one default step. The steps are published
// before ControllerChanged is called, because ControllerChange is where the audio side looks for a
// new grid.
void CMidiArpeggiatorShell::SetUserGroove(TArpGroove groove, std::string sUUID)
{
    if (groove.empty())
        groove.push_back({});
    m_vUserGroove = std::move(groove);
    m_sUserGrooveUUID = std::move(sUUID);
    m_NextGrid.Publish(StepsOf(m_vUserGroove));
    ControllerChanged();
    SetSettingDirty(true);
}

// A groove that has no UUID gets a new one, but for null none is made. Unreadable content ends as
// an empty groove, which the other overload turns into one default step.
void CMidiArpeggiatorShell::SetUserGroove(__KolxDictionary const* pGroove)
{
    const std::string sUUID = UUIDOfGroove(pGroove);
    SetUserGroove(ReadGrooveDict(pGroove).value_or(TArpGroove()), pGroove && sUUID.empty() ? MakeUUID() : sUUID);
}

void CMidiArpeggiatorShell::ActivateGroove(__KolxDictionary const* pGroove, unsigned uTasks)
{
    SetUserGroove(pGroove);
    ShowGrid(ActiveStepsOfGroove(pGroove), uTasks);
    TellPattern();
}

// The keep flags in uTasks protect a grid switch or a length that was automated after the pattern
// was requested. The number of steps is clamped, so a groove without active steps still gets a
// length of 1.
void CMidiArpeggiatorShell::ShowGrid(int iSteps, unsigned uTasks)
{
    if (!(uTasks & kKeepGrid))
        SetParam(kGridControl, 1.0f);
    if (!(uTasks & kKeepLength))
        SetParam(kPatternLength, float(std::clamp(iSteps, 1, int(kMaxArpSteps))));
}

// "Custom" needs the pattern in two forms: m_OwnPattern for PlayChosenPattern and the dictionary
// for ChoosePattern. The first is made before the move, after which pGroove would be empty.
void CMidiArpeggiatorShell::KeepGroove(KolxRef<__KolxDictionary const> pGroove)
{
    m_OwnPattern.Publish(PatternOf(pGroove.Get()));
    m_pCurrentGroove = std::move(pGroove);
}

// Patterns allocate and write files: what another thread asks for waits for the main one, or for a bounce's next block
void CMidiArpeggiatorShell::Request(unsigned uTask)
{
    // Values that were automated before this request don't count against it, so the flags start
    // afresh.
    m_uTasks &= ~(kKeepGrid | kKeepLength);
    // Remembers the length that belongs to m_vUserGroove, and does so for the first waiting
    // request alone. If 16 steps play and a choice sets the length to 8 at once, a second choice
    // before DoTasks must not take the 8 for the length of the old groove.
    if (m_uTasks == kNoTask)
        m_fLengthBefore = CtrlValue(kPatternLength);
    m_uTasks |= uTask;
    // On another thread a choice is the one task with a part that can be done at once. The others
    // just stay in m_uTasks until DoTasks runs.
    if (IsMainThread())
        DoTasks();
    else if (uTask == kTaskChoose)
        PlayChosenPattern();
}

// Plays a pattern at once, so that an automated one is in time for its bar. DoTasks sets it again later, and keeps it.
void CMidiArpeggiatorShell::PlayChosenPattern()
{
    auto const* const pMenu = static_cast<CPatternMenu const*>(GetController(kPatterns));
    const long l = pMenu ? pMenu->GetPosition() : 0; // null: a new menu is on its way
    // Both sources hold finished steps, so no dictionary has to be read here. Position 0 is
    // "Custom" and leads to the pattern that KeepGroove published last.
    TArpPattern const& pattern = l > 0 ? pMenu->m_vPatterns[size_t(l)] : m_OwnPattern.Latest();
    if (pattern.m_iLength == 0)
        return;
    m_NextGrid.Publish(pattern.m_Steps);
    ShowGrid(pattern.m_iLength, kNoTask);
    ControllerChanged();
}

// Grid and length that are automated after a pattern keep their values, although the pattern is set later
void CMidiArpeggiatorShell::CtrlSetFaderPosition(long lIndex, long lPosition, EventSource eSource)
{
    if (m_uTasks != kNoTask)
        m_uTasks |= lIndex == kGridControl ? kKeepGrid : lIndex == kPatternLength ? kKeepLength : kNoTask;
    CMidiPlugInShell::CtrlSetFaderPosition(lIndex, lPosition, eSource);
}

void CMidiArpeggiatorShell::DoTasks()
{
    // Takes the whole mask in one go, so a request that comes in during the work stays for the
    // next call. The order below matters when several tasks wait: choosing, capturing and
    // recalling each replace the groove, the last one wins, and saving then sees the result.
    const unsigned uTasks = m_uTasks.Exchange(0);
    // Taken before anything changes, since these three tasks overwrite the current pattern.
    if (uTasks & (kTaskCapture | kTaskChoose | kTaskRecall))
        TriggerFullSettingUndoStep();
    const CHold hold(this);
    if (uTasks & kTaskChoose)
        ChoosePattern(uTasks);
    if (uTasks & kTaskCapture)
        CapturePattern(uTasks);
    if (uTasks & kTaskRecall) {
        ActivateGroove(nullptr, uTasks);
        // The default becomes the own pattern too. Without this, choosing "Custom" later would
        // bring back the groove from before the recall.
        KeepGroove(MakeGrooveDict(m_vUserGroove, CountGrooveSteps(m_vUserGroove)));
        ChooseCustomPattern();
    }
    if (uTasks & kTaskSave)
        AskForPatternName();
    // The value is tested again here because a task above may have switched the menu to "Custom"
    // since the deletion was asked for. The null groove is what tells StoreUserPattern to delete.
    if (uTasks & kTaskDelete && CtrlValue(kPatterns) >= kFirstUserPattern)
        StoreUserPattern(ChosenPatternName(), nullptr);
}

void CMidiArpeggiatorShell::ChoosePattern(unsigned uTasks)
{
    // "Custom" brings back what played last and is in no library
    const auto pPlayed = MakeGrooveDict(m_vUserGroove, int(m_fLengthBefore), m_sUserGrooveUUID);
    if (FindPattern(pPlayed.Get()) == kCustom)
        KeepGroove(pPlayed);
    const float fValue = CtrlValue(kPatterns);
    if (fValue == kCustom) {
        if (m_pCurrentGroove)
            ActivateGroove(m_pCurrentGroove.Get(), uTasks);
        // Has to follow ActivateGroove, which can set a UUID. With it cleared, FindPattern answers
        // kCustom at the next choice, and the groove is kept rather than taken for a library's.
        m_sUserGrooveUUID.clear(); // no longer one of a library's
    } else {
        const std::string sName = ChosenPatternName();
        // The value selects the library file and the name selects the pattern in it. If the name
        // isn't found, the groove that plays stays as it is.
        if (__KolxDictionary const* p = m_Library.FileOf(fValue).Find(sName)) {
            ActivateGroove(p, uTasks);
            m_sSourceGrooveName = sName;
        }
    }
    ShowPatternChoice();
}

// The rhythm that was played becomes the grid's
void CMidiArpeggiatorShell::CapturePattern(unsigned uTasks)
{
    // Works on one copy of the live rhythm, so the count and the steps agree. The empty UUID marks
    // the result as belonging to no library, and the dictionary is built from m_vUserGroove
    // because that has at least one step even when nothing was played.
    const TArpGroove live = LiveGroove();
    const int iSteps = CountGrooveSteps(live);
    SetUserGroove(live, "");
    KeepGroove(MakeGrooveDict(m_vUserGroove, iSteps));
    m_sSourceGrooveName = "untitled";
    ShowGrid(iSteps, uTasks);
    ChooseCustomPattern();
    TellPattern();
}

// The editor answers with the name, and Idle stores the pattern
void CMidiArpeggiatorShell::AskForPatternName()
{
    // The groove is fixed now, so changes made while the editor waits for a name don't get into
    // the saved pattern. It gets a UUID of its own, which keeps FindPattern from confusing it with
    // the pattern it came from.
    m_pGrooveToSave = MakeGrooveDict(m_vUserGroove, int(CtrlValue(kPatternLength)), MakeUUID());
    m_sNameToSave.clear();
    const float fValue = CtrlValue(kPatterns);
    std::string sProposal = ChosenPatternName();
    if (fValue == kCustom || fValue >= kFirstUserPattern)
        sProposal = m_Library.FreeName(sProposal);
    BroadcastNotification(kNewsPatternName, KolxAdopt(KolxStringCreate(sProposal)).Get(), false);
}

// Stores the groove under the name, or deletes that pattern when the groove is null. Either way
// the menu is built anew from the library, even if writing the file failed.
void CMidiArpeggiatorShell::StoreUserPattern(std::string const& sName, __KolxDictionary const* pGroove)
{
    const CHold hold(this);
    // Must happen before StoreGroove, while the pattern can still be found. The menu goes to
    // "Custom" at the end, and this makes "Custom" stand for the deleted pattern.
    if (!pGroove)
        if (__KolxDictionary const* p = m_Library.m_User.Find(sName.c_str()))
            KeepGroove(KolxRef<__KolxDictionary const>(p)); // it goes on playing
    if (!StoreGroove(m_Library.m_User, sName, pGroove))
        LocalizableAlert(KolxAdopt(KolxStringCreate("The user patterns could not be written.")).Get(),
                         KolxAdopt(KolxStringCreate("Check the disk and the folder's access rights.")).Get(),
                         kTextsAsTheyAre);

    std::unique_ptr<CCTRLController> pMenu = MakePatternMenu();
    // MakePatternMenu returns a disabled menu, so the old menu's state is carried over while that
    // menu still exists.
    if (!GetController(kPatterns)->CheckFlag(C::kFlagDisabled))
        pMenu->ClrFlag(C::kFlagDisabled);
    {
        const CSettingOperation operation(this); // the audio thread leaves parameters alone
        ReplaceControllerAtID(kPatterns, kCustom, std::move(pMenu));
    }
    // The value is looked up by name in the renewed entries, as the one from before the change may
    // not fit them. It falls back to kCustom if the name is missing.
    SetParam(kPatterns,
             pGroove ? CPatternLibrary::ValueOfUserPattern(m_Library.Entries(), sName, kCustom) : float(kCustom));
    AutomationCallback(kPatterns, kHintDescriptionsChanged, -1, kSourceLibrary);
}

// The menu's value for a pattern that a library still has
float CMidiArpeggiatorShell::FindPattern(__KolxDictionary const* pGroove) const
{
    // Patterns are matched by UUID, so a renamed one is still found. An empty UUID matches
    // nothing, or two patterns that both lack one would pass for the same.
    const std::string sUUID = UUIDOfGroove(pGroove);
    for (auto const& entry : m_Library.Entries())
        if (!sUUID.empty() && UUIDOfGroove(entry.m_pPattern) == sUUID)
            return entry.m_fValue;
    return kCustom;
}

// Settings hold the values, then the pattern, the order and the functions of the remote keys

static constexpr uint32_t kFormatTag = 0x54313361, kGrooveTag = 0x55474344, kOrderTag = 0x55444E4F,
                          kKeysTag = 0x4B455952, kTransportTag = 0x484F5354;

// Writes the records that OnSetSettings looks up by tag, so a change to one needs the same change
// in the other. An order of fewer than two notes is left out, and the reader ignores one that
// short.
CStoredSetting CMidiArpeggiatorShell::MakeSetting()
{
    DoTasks(); // the pattern belongs to the values
    CStoredSetting setting = PlainSetting(CStoredSetting::kMissing);
    setting.AddRecord(kFormatTag);
    const auto pGroove = MakeGrooveDict(m_vUserGroove, int(CtrlValue(kPatternLength)), m_sUserGrooveUUID);
    if (const auto pData = KolxAdopt(KolxPListCreateData(pGroove.Get(), kPListBinary)))
        setting.AddRecord(kGrooveTag, pData->Bytes(), size_t(pData->Length()));
    if (const TArpOrder order = CustomNoteOrder(); order.size() >= 2)
        setting.AddRecord(kOrderTag, order.data(), order.size());
    setting.AddRecord(kKeysTag);
    // The count goes ahead of the keys, which lets the reader cope with a setting that has more or
    // fewer of them.
    setting.AddInt32(kNumRemoteKeys);
    for (int i : m_aiRemoteKeyIDs)
        setting.AddInt32(i);
    // The two resume flags cover a setting that is saved again before the audio side has acted on
    // its transport record.
    if ((m_bPlaybackByTransport || m_bResumeSet || m_bResumes) && CtrlValue(kDudidava) != 0.0f)
        setting.AddRecord(kTransportTag);
    return setting;
}

bool CMidiArpeggiatorShell::OnSetSettings(void const* pBlob, long lSize, long)
{
    const CStoredSetting setting(pBlob, lSize);
    CChunkReader reader = setting.Records();
    // A chunk counts as found only if the reader hasn't run past the end of the data, which rules
    // out a cut-off one.
    const auto find = [&](uint32_t uTag) { return reader.FindChunk(uTag) && reader.GetBytesLeft() >= 0; };
    if (!CheckCompatibility(setting.Header()) || !find(kFormatTag))
        return false;
    const auto groove = setting.Record(kGrooveTag);
    const auto pTree = ReadPList(groove.data(), long(groove.size()));
    auto const* const pGroove = KolxCast<__KolxDictionary>(pTree.Get());
    // Refused before any parameter or pattern has changed. A setting whose groove gives no tree at
    // all goes on loading, with the menu at "Custom".
    if (pTree && !HasGrooveVersion(pGroove))
        return false;
    if (pGroove) {
        KeepGroove(KolxRef<__KolxDictionary const>(pGroove));
        SetUserGroove(pGroove);
    }
    // The groove's steps come from the setting itself, so it plays even when no library has it any
    // more. The menu then shows "Custom".
    SetParam(kPatterns, pGroove ? FindPattern(pGroove) : kCustom, C::kModeLoad);
    m_sSourceGrooveName = CtrlValue(kPatterns) == kCustom ? "" : ChosenPatternName();

    // Indexes without a parameter give null and are skipped. So are fixed parameters and those
    // that are both momentary and not saved, while one flag of the two isn't enough. The pattern
    // menu was set above from the groove.
    for (int i = 1; i < kNumSavedParams; ++i) {
        C const* const p = GetController(i);
        if (p && i != kPatternSave && i != kPatterns && !p->CheckFlag(C::kFlagFixed) &&
            !(p->CheckFlag(C::kFlagNotSaved) && p->CheckFlag(C::kFlagMomentary)))
            LoadValue(i, setting.Get(i));
    }

    // Published even when it is empty, so that the order of the previous setting doesn't live on.
    // The number comes back in m_State once the audio side has taken the order.
    TNextOrder order = { {}, ++m_uOrdersSet };
    if (const auto stored = setting.Record(kOrderTag); stored.size() >= 2)
        for (const uint8_t u : stored)
            order.m_Order.push_back(u);
    m_OrderSet = order.m_Order;
    m_NextOrder.Publish(order);
    if (find(kKeysTag)) {
        // Surplus keys in the setting are ignored, and keys it lacks keep their functions. With 0
        // or a negative count the loop doesn't run.
        const int iStored = std::min(reader.ReadInt32(), int(kNumRemoteKeys));
        for (int i = 0; i < iStored; ++i)
            m_aiRemoteKeyIDs[i] = reader.ReadInt32();
        BroadcastPropertyChange(MakePropertyID(kPropRemoteKeys), nullptr, false);
    }
    m_bPlaybackByTransport = m_bResumes = false;
    // Needs the value of kDudidava that the loop above has loaded. ControllerChange hands the flag
    // on to m_bResumes, which FollowTransport evaluates.
    m_bResumeSet = find(kTransportTag) && CtrlValue(kDudidava) != 0.0f;
    m_uTasks = kNoTask; // they were meant for the song before
    ControllerChanged();
    return true;
}
}
