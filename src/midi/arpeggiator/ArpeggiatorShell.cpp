/*
 * Sets up the arpeggiator plug-in and turns its parameters into settings for the note sorter and
 * the note player. OnSetup makes the controllers from the table, then the menus put together at
 * run time, then the rules between them, and sets the defaults last. After that ControlChange
 * answers parameter changes, mostly with a flag, a counter or a task request instead of doing the
 * work itself. SorterSettings and PlayerSettings read the current values at each call, and OnIdle
 * finishes saving a pattern and serves the MIDI learn rule.
 */
#include "midi/arpeggiator/MidiArpeggiatorShell.h"
#include "params/CTRLMIDICtrlSelect.h"
#include "params/CTRLMenu.h"
#include "params/GroupRules.h"
#include "params/LinkRules.h"
#include "platform/SystemServices.h"
#include <cmath>

inline namespace vxdsp {

using namespace Arpeggiator;

using C = CCTRLController;
using S = CCTRLMIDICtrlSelect;

// A step's length as numerator + denominator / 1000
static constexpr TParamEntry kRates[] = {
    { "1/1", 1.001f },          { "1/2 Dotted", 3.004f },    { "1/1 Triplet", 2.003f },
    { "1/2", 1.002f },          { "1/4 Dotted", 3.008f },    { "1/2 Triplet", 1.003f },
    { "1/4", 1.004f },          { "1/8 Dotted", 3.016f },    { "1/4 Triplet", 1.006f },
    { "1/8", 1.008f },          { "1/16 Dotted", 3.032f },   { "1/8 Triplet", 1.012f },
    { "1/16", 1.016f },         { "1/32 Dotted", 3.064f },   { "1/16 Triplet", 1.024f },
    { "1/32", 1.032f },         { "1/64 Dotted", 3.128f },   { "1/32 Triplet", 1.048f },
    { "1/64", 1.064f },         { "1/128 Dotted", 3.256f },  { "1/64 Triplet", 1.096f },
    { "1/128", 1.128f }
};
// PlayerSettings passes these values on unchanged: 1 to 32 are lengths, -1 is By Grid and 0 is As
// Played. A preset is a value and not a position, so the preset 0 of kCycleLength means As Played,
// the last entry.
static constexpr TParamEntry kCycles[] = {
    { "By Grid", -1 }, { "1", 1 }, { "2", 2 }, { "3", 3 }, { "4", 4 }, { "5", 5 }, { "6", 6 }, { "7", 7 }, { "8", 8 },
    { "9", 9 }, { "10", 10 }, { "11", 11 }, { "12", 12 }, { "13", 13 }, { "14", 14 }, { "15", 15 }, { "16", 16 },
    { "17", 17 }, { "18", 18 }, { "19", 19 }, { "20", 20 }, { "21", 21 }, { "22", 22 }, { "23", 23 }, { "24", 24 },
    { "25", 25 }, { "26", 26 }, { "27", 27 }, { "28", 28 }, { "29", 29 }, { "30", 30 }, { "31", 31 }, { "32", 32 },
    { "As Played", 0 }
};

// In every Linear row the positions are max minus min, so one position is one whole unit: Note
// Length runs from 1 to 150 and has 149. A changed limit needs changed positions. The presets of
// the two key ranges, 41 to 108 and 36 to 40, lie side by side without sharing a key, as their
// rule in AddRules wants it.
static constexpr TParamRow kParams[] = {
    // index              kind                name                     short              unit  min   max  positions preset format
    { kDudidava,          EParamKind::Menu,   "Dudidava",              "Dudidava",        "",   0,    0,   0,        1,   "%f",
        { .menu = { { "Stop" }, { "Play" } } } },
    { kSilentCapture,     EParamKind::OnOff,  "Silent Capture",        "Capture",         "",   0,    0,   0,        0,   "%f", { .flags = C::kFlagSwitch | C::kFlagUnrestricted | C::kFlagTakenOver } },
    { kLatch,             EParamKind::OnOff,  "Latch",                 "Latch",           "",   0,    0,   0,        0,   "%f", { .flags = C::kFlagSwitch } },
    { kLatchMode,         EParamKind::Menu,   "Latch Mode",            "Latch Mode",      "",   0,    0,   0,        1,   "%f",
        { .menu = { { "Reset" }, { "Transpose" }, { "Gated Transpose" }, { "Add" }, { "Add Temporarily" }, { "Through" } } } },
    { kInputSnap,         EParamKind::Menu,   "Input Snap",            "Input Snap",      "",   0,    0,   0,        0,   "%f",
        { .flags = C::kFlagTakenOver, .menu = { { "None" }, { "Link to Rate" } } } },
    { kRate,              EParamKind::Menu,   "Rate",                  "Rate",            "",   0,    0,   0,        1.016f, "%f", { .sharedMenu = kRates } },
    { kDoubleRate,        EParamKind::Menu,   "Double Rate",           "Double Rate",     "",   0,    0,   0,        0,   "%f",
        { .flags = C::kFlagTakenOver | C::kFlagNotSaved, .menu = { { "Double" }, { "Double" } } } },
    { kHalveRate,         EParamKind::Menu,   "Halve Rate",            "Halve Rate",      "",   0,    0,   0,        0,   "%f",
        { .flags = C::kFlagTakenOver | C::kFlagNotSaved, .menu = { { "Halve" }, { "Halve" } } } },
    { kNoteLength,        EParamKind::Linear, "Note Length",           "Note Length",     "%",  1,    150, 149,      90 },
    { kNoteLengthRandom,  EParamKind::Linear, "Note Length Random",    "Note Length Rnd", "%",  0,    100, 100,      0 },
    { kSwing,             EParamKind::Linear, "Swing",                 "Swing",           "%",  50,   99,  49,       50 },
    { kCycleLength,       EParamKind::Menu,   "Cycle Length",          "Cycle Length",    "",   0,    0,   0,        0,   "%f", { .sharedMenu = kCycles } },
    { kNoteOrder,         EParamKind::Menu,   "Note Order",            "Note Order",      "",   0,    0,   0,        0,   "%f",
        { .menu = { { "Up" }, { "Down" }, { "Up & Down" }, { "Outside-In" }, { "Random" }, { "As Played" } } } },
    { kOrderVariation,    EParamKind::Linear, "Note Order Variation",  "Note Order Vari", "",   1,    4,   3,        1 },
    { kLockOrder,         EParamKind::OnOff,  "Lock As Played Order",  "Lock",            "",   0,    0,   0,        0,   "%f", { .flags = C::kFlagSwitch | C::kFlagTakenOver | C::kFlagCommand } },
    { kOctaveRange,       EParamKind::Linear, "Octave Range",          "Oct Range",       "",   1,    4,   3,        1 },
    { kOctavingMode,      EParamKind::Menu,   "Octaving Mode",         "Oct Mode",        "",   0,    0,   0,        0,   "%f",
        { .menu = { { "Octaves", 0 }, { "Inversions", 5 } } } },
    { kGridControl,       EParamKind::OnOff,  "Grid Control",          "Grid Control",    "",   0,    0,   0,        0,   "%f", { .flags = C::kFlagSwitch | C::kFlagTakenOver } },
    { kCapture,           EParamKind::OnOff,  "Capture",               "Capture",         "",   0,    0,   0,        0,   "%f", { .flags = C::kFlagSwitch | C::kFlagTakenOver | C::kFlagNotSaved | C::kFlagCommand, .path = "Grid" } },
    { kPatternLength,     EParamKind::Linear, "Length",                "Length",          "",   1,    128, 127,      1,   "%f", { .path = "Grid" } },
    { kPreviousPattern,   EParamKind::Menu,   "Previous Pattern",      "Prev Pattern",    "",   0,    0,   0,        0,   "%f",
        { .flags = C::kFlagTakenOver | C::kFlagCommand, .menu = { { "Prev" }, { "Prev" } } } },
    { kNextPattern,       EParamKind::Menu,   "Next Pattern",          "Next Pattern",    "",   0,    0,   0,        0,   "%f",
        { .flags = C::kFlagTakenOver | C::kFlagCommand, .menu = { { "Next" }, { "Next" } } } },
    { kVelocityBase,      EParamKind::Linear, "Velocity Base",         "Velo Base",       "",   1,    127, 126,      80 },
    { kVelocityRange,     EParamKind::Linear, "Velocity Range",        "Velo Range",      "%",  0,    100, 100,      100 },
    { kVelocityAlteration, EParamKind::Menu,  "Velocity Alteration",   "Velo Alteration", "",   0,    0,   0,        0,   "%f",
        { .menu = { { "Random" }, { "(De-)Crescendo" } } } },
    { kCrescendo,         EParamKind::Linear, "(De-)Crescendo",        "(De-)Crescendo",  "",   -126, 126, 252,      0,   "%f", { .flags = C::kFlagSymmetric } },
    { kVelocityRandom,    EParamKind::Linear, "Velocity Random",       "Velo Rnd",        "%",  0,    100, 100,      0 },
    { kRootNote,          EParamKind::Note,   "Root Note",             "Root",            "",   0,    0,   0,        0 },
    { kAddTie,            EParamKind::Menu,   "Add Tie",               "Add Tie",         "",   0,    0,   0,        0,   "%f", { .menu = { { "-" }, { "Add Tie" } } } },
    { kAddRest,           EParamKind::Menu,   "Add Rest",              "Add Rest",        "",   0,    0,   0,        0,   "%f", { .menu = { { "-" }, { "Add Rest" } } } },
    { kAddChord,          EParamKind::Menu,   "Add Chord Step",        "Add Chord",       "",   0,    0,   0,        0,   "%f", { .menu = { { "-" }, { "Add Chord Step" } } } },
    { kDeleteLast,        EParamKind::Menu,   "Delete Last",           "Delete Last",     "",   0,    0,   0,        0,   "%f", { .menu = { { "-" }, { "Delete Last" } } } },
    { kClear,             EParamKind::Menu,   "Clear",                 "Clear",           "",   0,    0,   0,        0,   "%f", { .menu = { { "-" }, { "Clear" } } } },
    { kSplit,             EParamKind::OnOff,  "Keyboard Split",        "Split",           "",   0,    0,   0,        0,   "%f", { .flags = C::kFlagSwitch | C::kFlagTakenOver } },
    { kArpStart,          EParamKind::Linear, "Arpeggio Range Start",  "Arp Range Start", "",   21,   108, 87,       41,  "%f", { .flags = C::kFlagTakenOver } },
    { kArpEnd,            EParamKind::Linear, "Arpeggio Range End",    "Arp Range End",   "",   21,   108, 87,       108, "%f", { .flags = C::kFlagTakenOver } },
    { kRemoteStart,       EParamKind::Linear, "Remote Range Start",    "Remote Range Start", "", 21,  108, 87,       36,  "%f", { .flags = C::kFlagTakenOver } },
    { kRemoteEnd,         EParamKind::Linear, "Remote Range End",      "Remote Range End", "",  21,   108, 87,       40,  "%f", { .flags = C::kFlagTakenOver } },
    { kViewSelect,        EParamKind::Menu,   "View Select",           "View Select",     "",   0,    0,   0,        0,   "%f",
        { .flags = C::kFlagsInternal | C::kFlagNotSaved, .menu = { { "Pattern" }, { "Options" }, { "Keyboard" }, { "Controller" } } } },
    { kRemoteZoom,        EParamKind::OnOff,  "Remote Zoom",           "Remote Zoom",     "",   0,    0,   0,        0,   "%f", { .flags = C::kFlagsInternal | C::kFlagSwitch | C::kFlagNotSaved } },
};
// Negative: a separator
static constexpr int kScales[] = { 3, -1, 1, 8, 10, 12, 13, 17, -2, 9, 11, 18, -3, 2, 6, 7, 14, 15, 16, 19 };
// The -1 separates the continuous values from the two switches. AddMenus turns it into -2, because
// -1 already stands for None in the destination menus.
static constexpr int kDestinations[] = { kNoteLength,     kNoteLengthRandom, kVelocityRange, kVelocityBase,
                                         kVelocityRandom, kCrescendo,        -1,             kLatch,
                                         kSilentCapture };

CMidiArpeggiatorShell::CMidiArpeggiatorShell() : CMidiPlugInShell("Arpeggiator", "Arp", nullptr, 0)
{
    SetPluginInfo(EPlugInID(300), kHasEditor | kMidiEffect, "", nullptr);
    m_pWhat = "plays chords note by note";
    static constexpr int kFirst[] = { kRemoteRest,  kRemoteDeleteLast, kRemoteTie,   kRemoteClear,
                                      kRemoteChord, kRemotePlay,       kRemoteLatch, kRemoteStop };
    m_GridGroove.push_back({});
    // The eight entries of kFirst are used up first; a key after them gets its own index as its
    // ID, so key 8 gets 8.
    for (int i = 0; i < kNumRemoteKeys; ++i)
        m_aiRemoteKeyIDs[i] = size_t(i) < std::size(kFirst) ? kFirst[i] : i;
}

// The order matters. AddMenus takes the names of the destinations from the controllers of the
// table, AddRules fetches the MIDI controller selectors that AddMenus has made, and the defaults
// come last so that they reach the controllers added on the way.
long CMidiArpeggiatorShell::OnSetup()
{
    m_pPlayer = std::make_unique<CMidiArpNotePlayer>(GetSampleRate());
    m_Library.Open("Plug-In Settings/Arpeggiator", "ArpeggiatorGrooves", nullptr, !AmIBeingTested());
    AddControllers(kParams);
    AddMenus();
    AddRules();
    ResetAllControllersToDefaultValue();
    return 0;
}

void CMidiArpeggiatorShell::AddMenus()
{
    std::vector<std::pair<char const*, float>> vScales;
    // Separators keep their numbers from kScales, -1, -2 and -3, as values. These have to differ,
    // since the loop below finds each separator by its value to disable it.
    for (int i : kScales)
        vScales.emplace_back(i < 0 ? "-" : CScaleHeavy::GetNameForScaleType(i), float(i));
    auto pScales = std::make_unique<CCTRLMenu>("Scale Type", "ScType", "", this, 0, vScales);
    for (int i : kScales)
        if (i < 0)
            pScales->EnableValue(float(i), false, false, false);
    AddController(kScaleType, float(kChromaticScale), std::move(pScales));

    static constexpr char const* kNames[][3] = { { "MIDI Controller A", "MIDI Ctrl A", "Destination A" },
                                                 { "MIDI Controller B", "MIDI Ctrl B", "Destination B" },
                                                 { "MIDI Controller C", "MIDI Ctrl C", "Destination C" },
                                                 { "MIDI Controller D", "MIDI Ctrl D", "Destination D" } };
    std::vector<std::pair<char const*, float>> vDestinations = { { "None", -1.0f }, { "-", -2.0f } };
    for (int i : kDestinations)
        vDestinations.emplace_back(i < 0 ? "-" : GetController(i)->m_pName, i < 0 ? -2.0f : float(i));
    // Each pass adds a selector and its destination, with IDs that lie i times kControllerStride
    // above those of pair A. AddRules works out the same selector IDs and casts what it finds to
    // S, so the type made here has to stay S.
    for (int i = 0; i < kNumMidiControllers; ++i) {
        AddController(kMidiControllerA + i * kControllerStride, -1.0f,
                      new S(kNames[i][0], kNames[i][1], false, S::kPlayedGroups | S::kGroupPedals, this,
                            C::kFlagTakenOver, true));
        auto pMenu =
            std::make_unique<CCTRLMenu>(kNames[i][2], kNames[i][2], "", this, C::kFlagTakenOver, vDestinations);
        // All separators share the value -2, so they are disabled by position, here 1 and 8. The
        // exact comparison works because the very same constant was put into the list.
        for (int k = 0; k < int(vDestinations.size()); ++k)
            if (vDestinations[k].second == -2.0f)
                pMenu->EnableSelection(k, false, false);
        AddController(kDestinationA + i * kControllerStride, -1.0f, std::move(pMenu));
    }
}

void CMidiArpeggiatorShell::AddRules()
{
    // Takes the raw pointer before the move empties pRule, and returns it with the rule's own
    // type. Ownership goes to NewDependency, so m_pMIDICtrlLearn and m_pLatchRemote must not be
    // deleted through these pointers.
    const auto add = [this](auto pRule) {
        auto* const p = pRule.get();
        NewDependency(std::move(pRule));
        return p;
    };
    // Comes first because the next two rules name kPatternSave and kPatterns, which neither
    // kParams nor AddMenus adds.
    AddPatternMenus();
    add(std::make_unique<CDEPAutoOff>(this, long(kPatternSave), float(kNoPatternAction), false));
    add(std::make_unique<CDEPPreviousNextPos>(this, kPatterns, kPreviousPattern, kNextPattern));
    add(std::make_unique<CDEPDoubleHalveValue>(this, kRate, kHalveRate, kDoubleRate, 3, -1, false));
    add(std::make_unique<CDEPTriggerUndoStepOnTouch>(this, kLockOrder));
    add(std::make_unique<CDEPEnableDisableUnlessValueX>(this, kNoteOrder, kLockOrder, float(kOrderAsPlayed), true));
    // ControlChange does nothing when one of these six goes to 0, so the way back to 0 doesn't
    // count as another press.
    for (int i : { kCapture, kAddTie, kAddRest, kAddChord, kDeleteLast, kClear })
        add(std::make_unique<CDEPAutoOff>(this, long(i), 0.0f, false));
    // The arpeggio range has no limit, but the remote range stops at kNumRemoteKeys keys, since
    // the constructor fills m_aiRemoteKeyIDs for just that many.
    add(std::make_unique<CDEPNonOverlappingRanges>(this, kArpStart, kArpEnd, -1, kRemoteStart, kRemoteEnd,
                                                   kNumRemoteKeys));
    // Has to exist before the selectors are registered with it; OnIdle counts on it as well.
    m_pMIDICtrlLearn = add(std::make_unique<CDEPMIDICtrlLearn>(this));
    for (int i = 0; i < kNumMidiControllers; ++i)
        m_pMIDICtrlLearn->RegisterMIDICtrlSelect(
            static_cast<S*>(GetController(kMidiControllerA + i * kControllerStride)));
    add(std::make_unique<CDEPSilentCapture>(this));
    m_pLatchRemote = add(std::make_unique<CDEPLatchRemote>(this));
    add(std::make_unique<CDEPGridLatchControlEnabling>(this));
}

void CMidiArpeggiatorShell::OnIdle()
{
    const CHold hold(this);
    // Saving waits until both the groove and a name are there. The exchanges empty the two members
    // as they are taken, so one request is stored once, while pGroove keeps its own reference
    // until StoreUserPattern is done.
    if (m_pGrooveToSave && !m_sNameToSave.empty()) {
        const KolxRef<__KolxDictionary const> pGroove = std::exchange(m_pGrooveToSave, {});
        StoreUserPattern(std::exchange(m_sNameToSave, {}), pGroove.Get());
    }
    m_pMIDICtrlLearn->HandleIdle();
}

void CMidiArpeggiatorShell::ControlChange(long lIndex)
{
    const float fValue = CtrlValue(lIndex);
    switch (lIndex) {
    case kDudidava:
        if (fValue != 0.0f)
            BroadcastNotification(kNewsPlaybackStarted, nullptr, false);
        break;
    case kGridControl:
    case kPatternLength: TellPattern(); break;
    case kCapture:
        if (fValue != 0.0f)
            Request(kTaskCapture);
        break;
    case kPatterns:
        // During a setting operation, or before the shell is set up, the choice is just shown;
        // kTaskChoose is requested for the other changes.
        if (SettingOperation() || !IsSetUp())
            ShowPatternChoice();
        else
            Request(kTaskChoose);
        break;
    case kPatternSave:
        // With the grid off nothing is requested. With it on, a value that is none of the three
        // actions, such as kNoPatternAction, ends as kNoTask.
        if (CtrlValue(kGridControl) != 0.0f)
            Request(fValue == float(kSavePattern)     ? kTaskSave
                    : fValue == float(kDeletePattern) ? kTaskDelete
                    : fValue == float(kRecallPattern) ? kTaskRecall
                                                      : kNoTask);
        break;
    case kOctaveRange:
    case kOctavingMode:
    case kRootNote:
    case kScaleType: m_bStateChanged = true; break;
    case kVelocityAlteration:
        // One of the two is hidden and the other shown: at 0 the crescendo goes, otherwise the
        // random amount. PlayerSettings passes on both values all the same, with m_bCrescendo
        // beside them.
        SetControllerHidden(kCrescendo, fValue == 0.0f);
        SetControllerHidden(kVelocityRandom, fValue != 0.0f);
        AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
        break;
    case kAddTie:
    case kAddRest:
    case kAddChord:
    case kDeleteLast:
    case kClear:
        if (fValue == 0.0f || !IsProcessing())
            break;
        // Clearing twice is the same as clearing once, so a flag will do. The other buttons are
        // counted: three presses of Add Tie before the counter is read leave 3 in m_iTies. The
        // conditional yields the member itself and not a copy, so ++ reaches it.
        if (lIndex == kClear)
            m_bClearRequest = true;
        else
            ++(lIndex == kAddTie     ? m_iTies
               : lIndex == kAddRest  ? m_iRests
               : lIndex == kAddChord ? m_iChords
                                     : m_iDeletes);
        break;
    }
}

CMidiArpNoteSorter::TSettings CMidiArpeggiatorShell::SorterSettings() const
{
    // The menu has two orders differently: Up & Down begins with the plain variation, As Played ends with the one that
    // leaves out the turns
    static constexpr int kUpDown[] = { 1, 0, 2, 3 }, kAsPlayed[] = { 0, 1, 3, 2 };
    // Each order takes up four numbers, one per variation. Adding 0.5 makes the cast round, and
    // the parameter's range of 1 to 4 keeps the index within 0 to 3, inside both tables. With Up &
    // Down, variation 1 is index 0 and gives the sorter's kUpDown plus 1, variation 2 gives plus
    // 0. With As Played, variation 3 gives kAsPlayed plus 3 and variation 4 plus 2.
    const int iOrder = 4 * int(CtrlValue(kNoteOrder)), iVariation = int(CtrlValue(kOrderVariation) + 0.5f) - 1;
    return { .m_iOrder = iOrder + (iOrder == CMidiArpNoteSorter::kUpDown     ? kUpDown[iVariation]
                                   : iOrder == CMidiArpNoteSorter::kAsPlayed ? kAsPlayed[iVariation]
                                                                             : iVariation),
             .m_iOctaves = int(CtrlValue(kOctaveRange) + 0.5f),
             .m_bInversions = CtrlValue(kOctavingMode) != 0.0f };
}

CMidiArpNotePlayerBase::TSettings CMidiArpeggiatorShell::PlayerSettings() const
{
    // Takes a value of kRates apart again: 3.032 for 1/16 Dotted has the floor 3, and the
    // remaining 0.032 times 1000 is 32, so 3/32. It needs lround because a float holds 3.032 only
    // nearly, and a plain cast could end at 31.
    const float fRate = CtrlValue(kRate), fNumerator = std::floor(fRate);
    // Four times the menu value is the first number of an order, as in SorterSettings. The player
    // gets the variation for Random alone; with other orders m_iRandomVariation is 0.
    const bool bRandom = 4 * int(CtrlValue(kNoteOrder)) == CMidiArpNoteSorter::kRandom;
    // Percentages become fractions: a note length of 90 gives 0.9, and the maximum of 150 gives
    // 1.5. Swing maps 50 to 0, 75 to 0.5 and 99 to 0.98, so it stays below 1.
    return { .m_lRateNumerator = long(fNumerator),
             .m_lRateDenominator = std::lround((fRate - fNumerator) * 1000.0f),
             .m_bStartsAtOnce = CtrlValue(kInputSnap) == 0.0f,
             .m_iRandomVariation = bRandom ? int(CtrlValue(kOrderVariation) + 0.5f) : 0,
             .m_iCycleLength = int(CtrlValue(kCycleLength)),
             .m_iPatternLength = int(CtrlValue(kPatternLength) + 0.5f),
             .m_fNoteLength = CtrlValue(kNoteLength) * 0.01f,
             .m_fNoteLengthRandom = CtrlValue(kNoteLengthRandom) * 0.01f,
             .m_fSwing = (CtrlValue(kSwing) - 50.0f) * 0.02f,
             .m_iVelocityBase = int(CtrlValue(kVelocityBase)),
             .m_iVelocityRange = int(CtrlValue(kVelocityRange)),
             .m_iVelocityRandom = int(CtrlValue(kVelocityRandom)),
             .m_bCrescendo = CtrlValue(kVelocityAlteration) != 0.0f,
             .m_iCrescendo = int(CtrlValue(kCrescendo)),
             .m_iScale = int(CtrlValue(kScaleType)),
             .m_iRoot = int(CtrlValue(kRootNote)) };
}
}

// The new shell has neither its player nor its rules yet; OnSetup makes them and has to run before
// OnIdle.
CPlugInShell* NewInstanceCMidiArpeggiatorShell() { return new CMidiArpeggiatorShell; }
