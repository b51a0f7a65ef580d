// The beat slicer's libraries of patterns, their menus, and what can be done with patterns
#include "effects/remix/slicer/ChopshopShell.h"
#include "effects/remix/slicer/PatternFile.h"
#include "params/CTRLMenu.h"
#include "params/DEPValueString.h"
#include "params/LinkRules.h"
#include "platform/Forever.h"
#include <algorithm>
#include <cstdio>
#include <mutex>
#include <optional>

inline namespace vxdsp {

using namespace Chopshop;

static constexpr char const* kDeleteText = "Delete Selected User Pattern";
static constexpr char const* kCustomName = "Custom"; // the menu's first entry, and the library's plain pattern
static constexpr float kCustom = 2.0f;               // its value
namespace {
// Values of the actions; 1, 3 and 8 are lines between them
enum EAction : int {
    // Menu values, not positions: the order in the menu is another one. ActBySong packs these
    // numbers together with a slot, so they have to stay below kActions.
    kSave = 0, kDelete = 2, kRecallDefault = 4, kRenameAs = 5, kSaveNew = 6, kNothing = 7, kStepBack = 9,
    kStepOn = 10, kCopy = 11, kPaste = 12
};
} // namespace

// Shared by all instances, whose bounces may copy and paste at the same time
static std::optional<Pattern> Clipboard(Pattern const* pCopied = nullptr)
{
    static std::mutex s_Mutex;
    static TForever<std::optional<Pattern>> s_Pattern;
    const std::lock_guard lock(s_Mutex);
    if (pCopied)
        *s_Pattern = *pCopied;
    // The copy is made while the lock is still held. The caller owns it, and a later copy in
    // another instance can't change it. It is empty until something was copied.
    return *s_Pattern;
}

static std::string NameOfSlot(int iSlot) { return "Pattern " + (iSlot ? std::to_string(iSlot) : std::string("Off")); }

void ChopshopShell::AddPatternParams()
{
    constexpr int kCommandFlags = C::kFlagCommand | C::kFlagTakenOver;
    AddController(kPatternHeading, 0.0f, std::make_unique<C>("Pattern", this));
    auto pSlots = std::make_unique<CCTRLMenu>("Pattern", "Pattern", "", long(kNumPatterns), this, 0, true);
    for (int i = 0; i < kNumPatterns; ++i) {
        // The stored name and the menu's text start out the same. ShowNames later brings the menu
        // in line with the stored names.
        m_aPatterns[i].m_sName = NameOfSlot(i);
        pSlots->SetSelectionName(i, NameOfSlot(i).c_str(), nullptr, nullptr, float(i), false);
    }
    AddController(kSlot, 1.0f, std::move(pSlots));

    // The menu below gets a pointer to this buffer as the text of its delete entry, and the string
    // dependency writes the chosen pattern's name into the same buffer. So it is a member, and is
    // filled before the menu is made.
    std::snprintf(m_aDeleteText, sizeof m_aDeleteText, "%s", kDeleteText);
    AddController(kAction, float(kNothing),
                  std::make_unique<CCTRLMenu>(
                      "Pattern Action", "Action", "", this, kCommandFlags | C::kFlagNotSaved | C::kFlagMomentary,
                      std::vector<std::pair<char const*, float>>{ { "Rename Pattern...", kRenameAs },
                                                                  { "Copy Pattern", kCopy },
                                                                  { "Paste Pattern", kPaste },
                                                                  { "Save Pattern", kSave },
                                                                  { "Save Pattern As...", kSaveNew },
                                                                  { "-", 3.0f },
                                                                  { "Recall Default", kRecallDefault },
                                                                  { "-", 1.0f },
                                                                  { m_aDeleteText, kDelete },
                                                                  { "-", 8.0f },
                                                                  { "Previous Pattern", kStepBack },
                                                                  { "Next Pattern", kStepOn },
                                                                  { "", kNothing } }));
    // Takes the menu back to kNothing after an action, so the same action can be chosen twice in a
    // row.
    NewDependency(std::make_unique<CDEPAutoOff>(this, long(kAction), float(kNothing), false));
    AddController(kLibrary, kCustom, MakeLibraryMenu());
    auto pName = std::make_unique<CDEPValueString>(this);
    // The dependency itself goes to the shell with NewDependency below. This plain pointer stays
    // behind for ShowDeleteAction, and has to be taken before the move.
    m_pDeleteName = pName.get();
    // Needs the library's menu and the action menu by their controllers, so both have been added
    // before.
    m_pDeleteName->RegisterStringServer(GetController(kLibrary), kDeleteText, " (", ")", m_aDeleteText,
                                        sizeof m_aDeleteText);
    m_pDeleteName->RegisterStringUser(GetController(kAction));
    NewDependency(std::move(pName));
    AddController(kPrevious, 0.0f,
                  std::make_unique<CCTRLMenuOnOff>("Previous Pattern", "Prev Pattern", this, kCommandFlags));
    AddController(kNext, 0.0f, std::make_unique<CCTRLMenuOnOff>("Next Pattern", "Next Pattern", this, kCommandFlags));
}

// The library's menu

std::unique_ptr<CCTRLMenu> ChopshopShell::MakeLibraryMenu()
{
    // The factory patterns come by category, "Default" first
    using TEntry = CPatternLibrary::TEntry;
    // A copy, because the entries get submenus, another order and new values here.
    std::vector<TEntry> vEntries = m_Library.Entries();
    // Splits the list: factory patterns stand before itUser, the user's own from there on. Without
    // user patterns itUser is the end, and the steps below cover the whole list.
    const auto itUser = std::ranges::find(vEntries, kFirstUserPattern, &TEntry::m_fValue);
    std::for_each(vEntries.begin(), itUser, [](TEntry& e) { e.m_sSubmenu = CategoryOfPattern(e.m_pPattern); });
    // "Default" goes before every other category, and the rest follow by name. The sort is stable,
    // so the patterns of one category keep the order that the library gave them.
    std::stable_sort(vEntries.begin(), itUser, [](TEntry const& a, TEntry const& b) {
        const bool bA = a.m_sSubmenu == "Default", bB = b.m_sSubmenu == "Default";
        return bA != bB ? bA : a.m_sSubmenu < b.m_sSubmenu;
    });
    // Numbers the factory patterns anew, so that their values rise with their menu positions again
    // after the sort. ChooseFromLibrary looks a pattern up by its name, so it doesn't depend on
    // the old values.
    std::for_each(vEntries.begin(), itUser, [f = kFirstFactoryPattern](TEntry& e) mutable { e.m_fValue = f++; });

    auto pMenu =
        std::make_unique<CCTRLMenu>("Patterns", "Patterns", "", long(1 + vEntries.size()), this,
                                    C::kFlagCommand | C::kFlagTakenOver | C::kFlagNotSaved | C::kFlagMomentary, true);
    pMenu->SetSelectionName(0, kCustomName, nullptr, nullptr, kCustom, false);
    // From here on an index into m_vLibrary is also a position in the menu. FindLibraryEntries and
    // ShowLibraryEntry rely on this, so both have to grow together in the loop.
    m_vLibrary.assign(1, {}); // position 0 holds no pattern
    m_iPlainEntry = 0;
    for (TEntry const& entry : vEntries) {
        // The value tells the factory's plain pattern from one of the user's with the same name.
        // If there is none, m_iPlainEntry stays 0, the entry without a pattern.
        if (entry.m_sName == kCustomName && entry.m_fValue < kFirstUserPattern)
            m_iPlainEntry = int(m_vLibrary.size());
        pMenu->SetSelectionName(int(m_vLibrary.size()), entry.m_sName.c_str(), nullptr, entry.m_sSubmenu.c_str(),
                                entry.m_fValue, false);
        m_vLibrary.push_back(ReadPattern(entry.m_pPattern));
    }
    // The engine gets a whole copy that can't be changed, so filling m_vLibrary anew doesn't
    // disturb what the engine reads.
    m_LibraryForEngine.Publish(std::make_unique<std::vector<Pattern> const>(m_vLibrary));
    return pMenu;
}

void ChopshopShell::RefreshLibraryMenu(std::string const& sSelected, long lMode)
{
    FollowSong(m_ToEngine.Count()); // the song's choices mean the old one
    {
        const CSettingOperation operation(this); // the audio thread leaves parameters alone
        ReplaceControllerAtID(kLibrary, kCustom, MakeLibraryMenu());
    }
    // A name that the user's patterns don't have gives kCustom. After a deletion the name is
    // empty, for the same result.
    const float fSelected = CPatternLibrary::ValueOfUserPattern(m_Library.Entries(), sSelected, kCustom);
    GetController(kLibrary)->SetValue(fSelected, lMode);
    // A saved or deleted pattern can shift the menu's positions, so the entries remembered for the
    // slots have to be looked up again.
    FindLibraryEntries();
    AutomationCallback(kLibrary, kHintDescriptionsChanged, -1, kSourceLibrary);
    ShowDeleteAction();
}

void ChopshopShell::FindLibraryEntries()
{
    for (size_t i = 0; i < m_aPatterns.size(); ++i) {
        std::string const& sUUID = m_aPatterns[i].m_sUUID;
        // Searches from the back and ends at 0, which means none of the library's. With three
        // patterns u starts at 3: a match at 2 stops there, no match runs down to 0. User patterns
        // come last, so they win over a factory pattern with the same identity. An empty identity
        // starts at 0 and skips the search.
        size_t u = sUUID.empty() ? 0 : m_vLibrary.size() - 1;
        while (u > 0 && m_vLibrary[u].m_sUUID != sUUID)
            --u;
        m_aiEntries[i] = int(u);
    }
}

void ChopshopShell::ShowLibraryEntry(long lEntry)
{
    GetController(kLibrary)->SetFaderPosition(lEntry, C::kSnap | C::kFilter);
}

// Shows which of the library's patterns the selected one still is
void ChopshopShell::ShowLibraryChoice()
{
    FindLibraryEntries();
    ShowLibraryEntry(m_aiEntries[size_t(m_iSlot)]);
    ShowDeleteAction();
}

// Only the user's own patterns can be deleted
void ChopshopShell::ShowDeleteAction()
{
    // With a user's pattern chosen, the entry reads "Delete Selected User Pattern (name)".
    // Otherwise the name is switched off together with the entry.
    const bool bUser = CtrlValue(kLibrary) >= kFirstUserPattern;
    m_pDeleteName->EnableStringServer(GetController(kLibrary), bUser);
    static_cast<CCTRLMenu*>(GetController(kAction))->EnableValue(float(kDelete), bUser, true, false);
}

void ChopshopShell::ShowPasteAction()
{
    // The clipboard is asked anew each time, as another instance may have filled it.
    static_cast<CCTRLMenu*>(GetController(kAction))->EnableValue(float(kPaste), Clipboard().has_value(), true, false);
}

std::string ChopshopShell::ChosenName() const
{
    char aName[1024] = "";
    C* const p = GetController(kLibrary);
    // Reads the menu's text at the present position. ChooseFromLibrary and kDelete find the
    // pattern by this text, so the menu has to show the library's names unchanged.
    p->MapFaderPosToString(aName, sizeof aName, p->GetPosition());
    return aName;
}

void ChopshopShell::ShowNames()
{
    auto* const pMenu = static_cast<CCTRLMenu*>(GetController(kSlot));
    // Starts at 1, so slot 0 keeps its text "Pattern Off".
    for (int i = 1; i < kNumPatterns; ++i)
        pMenu->SetSelectionName(i, m_aPatterns[i].m_sName.c_str(), nullptr, nullptr, float(i), true);
}

// Commands

void ChopshopShell::Command(long lIndex, int iValue)
{
    if (lIndex == kAction) {
        DoAction(iValue);
    } else if (lIndex == kLibrary) {
        ChooseFromLibrary();
    } else if (iValue == 1) { // a button
        // The button goes back to 0 before the step, so it can be pressed again. The change to 0
        // is no command, as a button counts with 1 alone.
        GetController(int(lIndex))->SetValue(0.0f);
        StepLibrary(lIndex == kNext ? 1 : -1);
    }
}

void ChopshopShell::DoAction(int iAction)
{
    // Sends the present name along as a suggestion. The pattern stays as it is until an answer
    // arrives in Notify.
    const auto ask = [this](long lNews) {
        BroadcastNotification(lNews, KolxAdopt(KolxStringCreate(ActivePattern().m_sName)).Get(), false);
    };
    switch (iAction) {
    case kSave: SavePattern(); break;
    case kDelete:
        // A null dictionary means deletion. The menu is made anew only if ChangeOrAlert reports
        // success.
        if (CtrlValue(kLibrary) >= kFirstUserPattern && m_Library.ChangeOrAlert(this, ChosenName(), nullptr))
            RefreshLibraryMenu("", C::kModeHost);
        break;
    case kRecallDefault:
        // The undo step comes first, so that it holds the pattern as it was before.
        TriggerFullSettingUndoStep();
        PutPattern(ReadPattern(m_Library.m_Factory.Find(kCustomName)));
        break;
    case kRenameAs: ask(kAskNewName); break;
    case kSaveNew: ask(kAskSaveName); break;
    case kStepBack: StepLibrary(-1); break;
    case kStepOn: StepLibrary(1); break;
    case kCopy:
        Clipboard(&ActivePattern());
        ShowPasteAction();
        break;
    case kPaste:
        if (std::optional<Pattern> pattern = Clipboard())
            PutPattern(std::move(*pattern));
        break;
    default: break;
    }
}

// Called on other threads. Actions that change the library, or copy and paste, wait for the main thread, or in a bounce
// for the next block.
void ChopshopShell::ActBySong(int iAction)
{
    // Steps and the default are handled right here. Other actions are left in m_iAction as one
    // number that also holds the slot, so the slot chosen now still counts if the song turns to
    // another before the action is done. Slot 3 with kCopy gives kActions * 3 + 11.
    if (iAction == kStepBack || iAction == kStepOn)
        DoAction(iAction);
    else if (iAction == kRecallDefault)
        ChooseBySong(m_iPlainEntry);
    else if (iAction != kNothing) // to which it goes back by itself
        m_iAction = kActions * int(CtrlValue(kSlot)) + iAction;
}

void ChopshopShell::ChooseBySong(int iEntry)
{
    // Takes the slot from the parameter, because m_iSlot can lag behind the song until FollowSong
    // has run. Slot 0 is off and takes no pattern.
    const auto uSlot = size_t(CtrlValue(kSlot));
    if (uSlot == 0)
        return;
    m_aiEntries[uSlot] = iEntry;
    ShowLibraryEntry(iEntry);
    // Hands over the position in the library, not the menu's value. The engine has the same list
    // from MakeLibraryMenu.
    TurnBySong(kLibrary, float(iEntry));
}

void ChopshopShell::StepLibrary(long lStep)
{
    C* const p = GetController(kLibrary);
    const long lEntries = p->GetMaxPosition() + 1;
    // Wraps around at both ends. With 10 entries, a step back from 0 gives (0 - 1 + 10) % 10 = 9,
    // and a step on from 9 gives 20 % 10 = 0. Without the added lEntries the step back would leave
    // -1. A negative position counts as 0.
    p->SetFaderPosition((std::max(p->GetPosition(), 0L) + lStep + lEntries) % lEntries);
}

void ChopshopShell::ChooseFromLibrary()
{
    const float fValue = CtrlValue(kLibrary);
    if (fValue != kCustom) { // kCustom: the pattern stays as it is
        TriggerFullSettingUndoStep();
        // The value decides between the factory's file and the user's, and the name finds the
        // pattern in it.
        PutPattern(ReadPattern(m_Library.FileOf(fValue).Find(ChosenName())));
    }
    ShowDeleteAction();
}

// Puts a pattern into the selected slot
void ChopshopShell::PutPattern(Pattern pattern)
{
    const int iSlot = m_iSlot;
    // First the song's turns until now, which the pattern replaces. Afterwards m_iSlot may be another one.
    FollowSong(m_ToEngine.Count());
    if (iSlot == 0)
        return;
    // Has to come before the Show calls: they read the names and identities of the stored
    // patterns.
    StorePattern(iSlot, std::move(pattern));
    ForgetTurns(iSlot);
    ShowNames();
    ShowPattern();
    ShowLibraryChoice();
    PatternChanged();
}

void ChopshopShell::StorePattern(int iPattern, Pattern pattern)
{
    // A pattern without a name takes over the one that the slot has now.
    if (pattern.m_sName.empty())
        pattern.m_sName = m_aPatterns[iPattern].m_sName;
    pattern.m_sCategory = Pattern::kNoCategory; // the library has categories
    m_aPatterns[iPattern] = std::move(pattern);
}

void ChopshopShell::RenamePattern(std::string const& sName)
{
    // The identity stays, so a renamed pattern still counts as the library's entry that it came
    // from.
    if (m_iSlot == 0 || sName.empty())
        return;
    ActivePattern().m_sName = sName;
    ShowNames();
}

// The entry gets an identity of its own, so the library's pattern and this one can part
void ChopshopShell::SavePattern()
{
    Pattern const& pattern = ActivePattern();
    // MakeUUID goes into the library's copy, not into the slot's pattern here. Whether an entry of
    // the same name may be replaced is asked earlier, in Notify for kSaveAs.
    if (m_Library.ChangeOrAlert(this, pattern.m_sName, MakePatternDictionary(pattern, MakeUUID()).Get()))
        RefreshLibraryMenu(pattern.m_sName, C::kSnap | C::kFilter | C::kUpdate | C::kReport);
}
}
