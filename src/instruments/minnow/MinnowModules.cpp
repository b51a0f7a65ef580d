// Modules, and the knobs that come with them
#include "instruments/minnow/MinnowShell.h"
#include "params/CTRLMenu.h"
#include "params/LinkRules.h"
#include "params/StringMappers.h"
#include "platform/MainLoop.h"
#include "platform/Notifications.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

using C = CCTRLController;
using K = EParamKind;

// A hidden parameter bears both flags, so LoadKnobs sets and clears them together when a module
// hides or shows a knob.
static constexpr int kAside = C::kFlagTakenOver, kHidden = kAside | C::kFlagHidden;
static constexpr long kQuietly = C::kSnap | C::kFilter; // only the editor sees the change
static constexpr float kUnused = -1.0f, kPitch = 40.0f; // values of kAttributes
static constexpr long kFewestPositions = 21;            // of a parameter that a knob may move

static constexpr TParamEntry kCategoryNames[] = {
    { "Kicks" }, { "Snares and Claps" }, { "Percussion" }, { "Hats and Cymbals" }
};
// Ten blank entries, as many as kModules, hold the places that ShowCategory names for the category
// on view.
static constexpr TParamEntry kNoModules[10] = {};
// ControlChange resets the knobs when the value becomes 0; entry 1 is the blank resting place and
// the default.
static constexpr TParamEntry kResets[] = { { "Back to Default" }, { "" } };
// The entries must stay in order and without gaps, since NameKnobs finds a name at the value plus
// one: 3 leads to index 4, "Snap".
static constexpr TParamEntry kAttributes[] = {
    { "Unused", -1 },    { "Punch", 0 },      { "Tension", 1 },    { "Attack", 2 },      { "Snap", 3 },
    { "Weight", 4 },     { "Brightness", 5 }, { "Low End", 6 },    { "Color", 7 },       { "Tone", 8 },
    { "Body", 9 },       { "Shape", 10 },     { "Size", 11 },      { "Decay", 12 },      { "Speed", 13 },
    { "Sweep", 14 },     { "Harmonic", 15 },  { "Snap", 16 },      { "Saturation", 17 }, { "Grind", 18 },
    { "Overdrive", 19 }, { "Crush", 20 },     { "Dirt", 21 },      { "Material", 22 },   { "Position", 23 },
    { "Noise", 24 },     { "Bell", 25 },      { "Character", 26 }, { "Rattle", 27 },     { "Cycles", 28 },
    { "Grain", 29 },     { "Side", 30 },      { "Edge", 31 },      { "Tuning", 32 },     { "Wooden", 33 },
    { "Glassy", 34 },    { "Metallic", 35 },  { "Spring", 36 },    { "Dissonance", 37 }, { "Chaos", 38 },
    { "Diffuse", 39 },   { "Pitch", 40 },     { "Volume", 41 },
};

static const TParamRow kChoices[] = {
    { Minnow::kCategory, K::Menu, "Sound Category", "Category", "", 0.0f, 0.0f, 3, 0.0f, "%f",
      { .flags = kAside, .sharedMenu = kCategoryNames } },
    { Minnow::kModule, K::Menu, "Sound Module", "Module", "", 0.0f, 0.0f, 9, 0.0f, "%f",
      { .flags = kAside, .sharedMenu = kNoModules } },
    { Minnow::kReset, K::Menu, "Reset", "Reset", "", 0.0f, 0.0f, 1, 1.0f, "%f", { .flags = kHidden, .sharedMenu = kResets } }
};
static void ShowPercent(C& c) { c.m_pStringMapper = std::make_unique<CCTRLMapperDisplayPercentage>(&c); }
// 48 steps span 48 semitones, so the pitch moves by whole semitones. The index 0 counts from the
// base that is given to AddControllers.
static const TParamRow kPitchRow = { 0, K::Linear, "Pitch", nullptr, "", -24.0f, 24.0f, 48, 0.0f };
// The value itself runs from 0 to 1, because MoveTargets blends between the two ends of a target's
// range with it.
static const TParamRow kKnobRow = {
    0, K::Linear, "Unused", nullptr, "%", 0.0f, 1.0f, 1000, 0.0f, "%.1f", { .finish = ShowPercent }
};
static const TParamRow kVolumeRow = { 0, K::Linear, "Volume", nullptr, "dB", -18.0f, 6.0f, 24, 0.0f };
static constexpr char const* kTargetNames[] = { "Target 1", "Target 2", "Target 3", "Target 4",
                                                "Target 5", "Target 6", "Target 7", "Target 8" };

// The drum's own parameters must exist before this runs, as their controllers are collected here
// for the target menus. OnSetup therefore calls m_Faders.Setup first.
void CMinnowShell::AddKnobs()
{
    AddControllers(kChoices);
    ShowCategory(0);
    // The value of an entry is the number of the parameter to move. 0 and 1 lie below
    // kFirstVoiceParam, so MoveTargets passes over these two.
    std::vector<TParamEntry> vTargets = { { " - ", 0.0f }, { "Learn", 1.0f } };
    for (int i = kFirstVoiceParam; i < GetNumControllers(); ++i)
        if (C const* const p = GetController(i); p && p->GetMaxPosition() >= kFewestPositions)
            vTargets.push_back({ p->m_pName, float(i) });
    for (long m = 0; m < kKnobs; ++m) {
        const bool bPitch = m == 0, bVolume = m == kVolumeKnob;
        // For the six middle knobs the attribute m is just a start value, which LoadKnobs replaces
        // with the one from the module's data.
        const TParamRow rows[] = { bPitch ? kPitchRow : bVolume ? kVolumeRow : kKnobRow,
                                   { 1, K::Menu, "MacroAttr", "Attr", "", 0.0f, 0.0f, 42,
                                     bPitch ? kPitch : bVolume ? kVolumeAttribute : float(m), "%f",
                                     { .flags = kHidden, .sharedMenu = kAttributes } } };
        AddControllers(rows, Knob(m));
        AddTargets(m, vTargets);
    }
    NewDependency(std::make_unique<CDEPAutoOff>(this, kReset, 1.0f, false));
}

// Each target takes four numbers, of which three are used: menu, Min and Max. Target 1 of knob 2
// begins at 600 + 35 * 2 + 3 + 4 * 1 = 677, so its Min is 678 and its Max 679.
void CMinnowShell::AddTargets(long m, std::span<TParamEntry const> targets)
{
    for (long t = 0; t < kTargets; ++t) {
        const TParamRow rows[] = { { 0, K::Menu, kTargetNames[t], "Target", "", 0.0f, 0.0f, long(targets.size()) - 1,
                                     0.0f, "%f", { .flags = kHidden, .sharedMenu = targets } },
                                   { 1, K::Linear, "Min", "Min", "", 0.0f, 1.0f, 1000, 0.0f, "%f", { .flags = kHidden } },
                                   { 2, K::Linear, "Max", "Max", "", 0.0f, 1.0f, 1000, 1.0f, "%f", { .flags = kHidden } } };
        AddControllers(rows, Knob(m) + kFirstTarget + kTargetParams * t);
    }
}

// Which thread may move the drum's parameters

bool CMinnowShell::TryHold()
{
    // The empty id means that nobody holds the drum. A failed exchange overwrites this variable
    // with the holder found, so each try needs a fresh one. It also fails for a thread that is
    // already the holder.
    std::thread::id nobody;
    return m_Holder.compare_exchange_strong(nobody, std::this_thread::get_id());
}

void CMinnowShell::Follow(uint32_t uTasks)
{
    // The bits must be set before trying to hold. If the try fails, the holder still finds them,
    // because it looks for tasks again after letting go.
    m_uTasks |= uTasks;
    DoTasks();
}

// Also does the tasks of other threads, which found the drum taken and went on
void CMinnowShell::DoTasks()
{
    // The loop looks again after each release, since tasks may have arrived after the exchange,
    // while other threads could not get the hold.
    while (m_uTasks != 0 && TryHold()) {
        // Taking all bits at once merges repeated turns of a knob into one move, which reads the
        // knob's newest value.
        const uint32_t uTasks = m_uTasks.exchange(0);
        // The module goes first, so that knob moves use its targets. The choice may have been
        // loaded already by an earlier task or by the main thread, hence the second look at the
        // menus.
        if (uTasks & kChoice && IsOtherChosen()) {
            Choose();
            m_bTells = true;
        }
        // Bit 0 can stand for kChoice because knob 0, the pitch, moves no targets; bits 1 to 6 are
        // the middle knobs.
        for (long m = 1; m < kVolumeKnob; ++m)
            if (uTasks >> m & 1)
                MoveTargets(m);
        m_Holder = std::thread::id();
    }
}

// A CHold inside another one of the same thread neither takes nor releases anything; otherwise the
// thread would wait for itself forever.
CMinnowShell::CHold::CHold(CMinnowShell& shell) : m_Shell(shell), m_bOuter(!shell.Holds())
{
    while (m_bOuter && !shell.TryHold())
        std::this_thread::yield();
}
CMinnowShell::CHold::~CHold()
{
    if (!m_bOuter)
        return;
    // The hold must be free before DoTasks, which takes it anew to do what other threads left
    // meanwhile.
    m_Shell.m_Holder = std::thread::id();
    m_Shell.DoTasks();
}

// CHold is the first base, so the hold is taken before the setting operation begins and released
// after it ends. That is also why a plain int can count the bulks: only the holder touches it.
CMinnowShell::CBulk::CBulk(CMinnowShell& shell) : CHold(shell), CSettingOperation(&shell)
{
    if (shell.m_iBulks++ == 0)
        shell.SetAutomationReports(false);
}
CMinnowShell::CBulk::~CBulk()
{
    if (--m_Shell.m_iBulks > 0)
        return;
    // Knobs and ranges may have been set in any order, so the outermost bulk places all targets
    // once more from the final values, while reports to automation are still off.
    for (long m = 1; m < kVolumeKnob; ++m)
        m_Shell.MoveTargets(m);
    m_Shell.SetAutomationReports(true);
}

// Numbers without a controller are ignored, which lets LoadKnobs run through the gaps between the
// knobs' parameters.
void CMinnowShell::Set(long lIndex, float fValue, long lMode)
{
    if (C* const p = GetController(int(lIndex)))
        p->SetValue(fValue, lMode);
}

// Consequences of changed parameters

void CMinnowShell::ControlChange(long lIndex)
{
    if (lIndex >= kFirstVoiceParam)
        return m_Faders.HandleLegacyDependency(lIndex);
    if (lIndex == kCategory || lIndex == kModule) {
        // The holder is itself setting the menus and loads the module afterwards; loading here
        // would nest one load in another.
        if (Holds())
            return;
        // Choose waits for the hold, which is acceptable on the main thread only. Other threads
        // leave a task and go on.
        if (!IsMainThread())
            return Follow(kChoice);
        Choose();
        TellHost();
        return;
    }
    if (lIndex == kReset) {
        if (CtrlValue(kReset) == 0.0f && !Holds() && IsMainThread()) {
            LoadKnobs(ModuleKnobs());
            TellHost();
        }
        return;
    }
    // For example, 678 gives knob 78 / 35 = 2 and place 8. Then (8 - 3) % 4 = 1 marks a Min, so
    // the knob's targets move. At 677 the remainder is 0, the target menu itself, and nothing
    // moves.
    const long m = (lIndex - kFirstKnob) / kKnobParams, lPlace = (lIndex - kFirstKnob) % kKnobParams;
    const bool bKnob = lPlace == 0, bRange = lPlace >= kFirstTarget && (lPlace - kFirstTarget) % kTargetParams > 0;
    if ((bKnob || bRange) && m > 0 && m < kVolumeKnob)
        Holds() ? MoveTargets(m) : Follow(1u << m);
    // During a load this is left out, because LoadKnobs calls ShowReset once at its end.
    if (bKnob && !Holds())
        ShowReset();
}

// Moves the targets' faders instead of setting values, so that menus move as well
void CMinnowShell::MoveTargets(long m)
{
    const float fKnob = CtrlValue(Knob(m));
    for (long t = 0; t < kTargets; ++t) {
        const long lTarget = Knob(m) + kFirstTarget + kTargetParams * t, i = long(CtrlValue(lTarget));
        C* const p = i >= kFirstVoiceParam ? GetController(int(i)) : nullptr;
        if (!p)
            continue;
        // Min may lie above Max, which makes the target fall as the knob rises: from 1 to 0 with
        // the knob at 0.25 gives 0.75, or position 36 of 48.
        const float fFrom = CtrlValue(lTarget + 1), fAt = std::fma(CtrlValue(lTarget + 2) - fFrom, fKnob, fFrom);
        p->SetFaderPosition(long(std::max(fAt, 0.0f) * float(p->GetMaxPosition())));
    }
}

// Compares fader positions, not values, so a difference too small to move the fader does not count
// as a change.
void CMinnowShell::ShowReset()
{
    const TKnobValues values = ModuleKnobs();
    bool bMoved = false;
    for (long m = 0; m < kKnobs; ++m) {
        C const* const p = GetController(int(Knob(m)));
        long lPosition = 0;
        bMoved = bMoved || (p->MapValueToFaderPos(values[m], lPosition) && lPosition != p->GetPosition());
    }
    static_cast<CCTRLMenu*>(GetController(kReset))->EnableValue(0.0f, bMoved, true, false);
}

// Modules

void CMinnowShell::ShowCategory(long lCategory)
{
    auto* const pMenu = static_cast<CCTRLMenu*>(GetController(kModule));
    char const* apNames[kModules] = {};
    for (TDrumModuleName const& name : GetDrumModuleNames())
        if (name.m_lCategory == lCategory)
            apNames[name.m_lModule] = name.m_pName;
    // Goes through all ten places, so that names left from a category with more modules are
    // blanked and disabled.
    for (int n = 0; n < kModules; ++n) {
        pMenu->SetSelectionName(n, apNames[n] ? apNames[n] : "", nullptr, nullptr, float(n), false);
        pMenu->EnableSelection(n, apNames[n] != nullptr, false);
    }
    BroadcastParameterMenuItemsChange(kModule, nullptr, false);
    m_lCategory = lCategory;
}

bool CMinnowShell::IsOtherChosen() const
{
    return long(CtrlValue(kCategory)) != m_lCategory || long(CtrlValue(kModule)) != m_alModules[m_lCategory];
}

void CMinnowShell::Choose()
{
    const CBulk bulk(*this);
    // The module menu still holds a number from the old category here, so it must be replaced
    // before LoadModule reads it.
    if (const long c = long(CtrlValue(kCategory)); c != m_lCategory) { // the module chosen last in the new category
        ShowCategory(c);
        Set(kModule, float(m_alModules[c]), kQuietly);
    }
    m_bNamed = true;
    LoadModule(true);
    // SetRootKey may have asked for key tracking while the module had none. The wish is met here,
    // after LoadModule has updated whether the parameter is hidden.
    if (m_bTrackingWanted && CanTrackKeys())
        Set(kKeyTracking, 2.0f);
}

bool CMinnowShell::SetModule(long lCategory, long lModule)
{
    // Checked before anything is set, so a refused choice leaves both menus as they were.
    if (GetDrumModule(lCategory, lModule).empty())
        return false;
    const CBulk bulk(*this);
    Set(kCategory, float(lCategory));
    ShowCategory(long(CtrlValue(kCategory)));
    Set(kModule, float(lModule));
    return true;
}

void CMinnowShell::LoadModule(bool bLastValues)
{
    const CBulk bulk(*this);
    // Keeps the knobs of the module being left, before they are overwritten. The pointer is null
    // on the first load after OnSetup, when there is nothing to keep.
    if (m_pLeft) {
        TKnobValues& values = m_pLeft->emplace();
        for (long m = 0; m < kKnobs; ++m)
            values[m] = CtrlValue(Knob(m));
    }
    if (const long l = long(CtrlValue(kModule)); !GetDrumModule(m_lCategory, l).empty())
        m_alModules[m_lCategory] = l;
    else // the module was chosen while another thread changed to this category, which has fewer
        Set(kModule, float(m_alModules[m_lCategory]), kQuietly);
    // Must come before the new fader values, or the notes still sounding would change with them.
    RememberControlChange(kModule); // the engine fades out what sounds
    m_Faders.SetFadersFromSettingData(ModuleData(), 0, true);
    // A module whose data has key tracking at 0 cannot track keys. CanTrackKeys reads this flag,
    // so it holds for the new module only from here on.
    C* const pTracking = GetController(kKeyTracking);
    CtrlValue(kKeyTracking) == 0.0f ? pTracking->SetFlag(C::kFlagHidden) : pTracking->ClrFlag(C::kFlagHidden);
    m_pLeft = &m_aaKnobs[m_lCategory][m_alModules[m_lCategory]];
    LoadKnobs(bLastValues && *m_pLeft ? **m_pLeft : ModuleKnobs());
}

void CMinnowShell::LoadKnobs(TKnobValues const& values)
{
    const CBulk bulk(*this);
    const std::span<float const> data = ModuleData();
    // Attributes, targets and ranges must be in place before the knobs are set below, since each
    // knob then moves its targets at once.
    for (long i = kFirstKnob; i < Knob(kKnobs); ++i)
        Set(i, data[i], kQuietly);
    // Overrides the module's data, because OnSetSettings accepts stored knobs only if this
    // attribute is 41.
    Set(Knob(kVolumeKnob) + 1, kVolumeAttribute, kQuietly);
    for (long m = 0; m < kKnobs; ++m) {
        // Knobs are shown or hidden at once, because the song may turn them together with the module
        C* const p = GetController(int(Knob(m)));
        CtrlValue(Knob(m) + 1) == kUnused ? p->SetFlag(kHidden) : p->ClrFlag(kHidden);
        Set(Knob(m), values[m]);
    }
    ShowReset();
}

CMinnowShell::TKnobValues CMinnowShell::ModuleKnobs() const
{
    const std::span<float const> data = ModuleData();
    TKnobValues values;
    for (long m = 0; m < kKnobs; ++m)
        values[m] = data[Knob(m)];
    return values;
}

void CMinnowShell::NameKnobs()
{
    for (long m = 0; m < kKnobs; ++m) {
        C* const p = GetController(int(Knob(m)));
        const float fAttribute = CtrlValue(Knob(m) + 1);
        p->m_pName = kAttributes[std::clamp(long(fAttribute) + 1, 0L, long(std::size(kAttributes)) - 1)].name;
        BroadcastParameterInfoChange(Knob(m), nullptr, false);
    }
}

void CMinnowShell::TellHost()
{
    // The names come first, since the host may read them through OnGetProperty as soon as it hears
    // of the change.
    NameKnobs();
    BroadcastPropertyChange(MakePropertyID(kKnobNames), nullptr, false);
    AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
    AutomationCallback(-1, kHintAllMayHaveChanged, -1, kSourceLibrary);
    if (!m_pTrackIcon)
        return;
    const auto pInfo = KolxAdopt(__KolxDictionary::CreateMutable());
    pInfo->Set("Identifier", m_pTrackIcon.Get());
    pInfo->Put("IconID", KolxNumberWithInt(m_iIcon));
    pInfo->Put("IconColor", KolxNumberWithInt(4711));
    KolxNotificationCenter::Default().Post("TrackIconShouldChange", nullptr, pInfo.Get());
}
}
