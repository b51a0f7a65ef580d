/*
 * Builds the controls of a loop player, passes their values to the playback engine and shows in
 * them what the engine does. OnSetup() has to run first, because the other methods use m_pEngine
 * without testing it. OnExecute() processes a block and keeps the position as a fraction of the
 * file in m_fFraction, from which UpdateTimeFaders() works out the time displays. OnIdle() does
 * the slower work: it takes flags left by other methods, compares modes and values with those it
 * saw last, and sends news to the views. Tell() collects news in the bits of m_uNews when it can't
 * send them at once.
 */
#include "loops/LoopPlayerShell.h"
#include "loops/LoopPlayerDisplays.h"
#include "params/CTRLMenu.h"
#include "params/LinkRules.h"
#include "platform/MainLoop.h"
#include "platform/Preferences.h"
#include <algorithm>
#include <cmath>
#include <stdexcept>
#include <tuple>

inline namespace vxdsp {

using C = CCTRLController;
using enum EParamKind;

static char const* const kHidden = "Hidden";
static char const* const kSync = "Synchronization";
static char const* const kFile = "File Information";
static char const* const kOptions = "Play Options";
static char const* const kTransport = "Transport";
static char const* const kStatus = "Status";
static constexpr int kFlagStatus = C::kFlagReadout; // hosts see that it is only a display
// For displays worked out from the playback: a setting has no use for them and the user can't move
// them.
static constexpr int kTells = C::kFlagNotSaved | C::kFlagFixed | kFlagStatus;

// clang-format off
static const TParamRow kParams[] = {
    { kPlayerHost,            Linear, "Patch Starting",                       nullptr,                           "",    0,    10,   10,    0,   "%f", { .flags = C::kFlagNotSaved | C::kFlagHidden, .path = kHidden } },
    { kPlayerPatchStopping,   Linear, "Patch Stopping",                       nullptr,                           "",    0,    10,   10,    0,   "%f", { .flags = C::kFlagNotSaved | C::kFlagHidden, .path = kHidden } },
    { kPlayerActions,         Menu,   "Action Menu",                          "Menu",                            "",    0,    0,    0,     2,   "%f", { .flags = C::kFlagNotSaved, .menu = { { "Open File..." }, { "Remove File" }, { "" } } } },
    { kPlayerMarkerCommands,  Menu,   "Marker Commands",                      nullptr,                           "",    0,    0,    0,     4,   "%f", { .flags = C::kFlagNotSaved | C::kFlagHidden, .path = kHidden, .menu = { { "Add Marker" }, { "Remove Marker" }, { "Rename Marker" }, { "Remove All Markers" }, { "" } } } },
    { kPlayerSyncTitle,       Plain,  "Synchronization",                      nullptr,                           "",    0,    0,    0,     0 },
    { kPlayerSync,            Menu,   "Sync",                                 nullptr,                           "",    0,    0,    0,     0,   "%f", { .path = kSync, .menu = { { "On", 1 }, { "Off", 0 } } } },
    { kPlayerSnap,            Menu,   "Snap to",                              "Snap",                            "",    0,    0,    0,     0,   "%f", { .path = kSync, .menu = { { "Off", 0 }, { "Beat", 1 }, { "Bar", 2 }, { "-", 0 }, { "Wait for Marker", 3, "Marker" } } } },
    { kPlayerPlayFrom,        Menu,   "Play from",                            "From",                            "",    0,    0,    0,     0,   "%f", { .path = kSync, .menu = { { "Current Position" }, { "Start" }, { "Current Marker" }, { "Relative Position" } } } },
    { kPlayerFileTitle,       Plain,  "File Information",                     nullptr,                           "",    0,    0,    0,     0 },
    { kPlayerNumerator,       Menu,   "Number of Beats",                      "Numerator",                       "",    0,    0,    0,     4,   "%f", { .path = kFile, .sharedMenu = kNumerators } },
    { kPlayerDenominator,     Menu,   "Beat Value",                           "Denominator",                     "",    0,    0,    0,     4,   "%f", { .path = kFile, .menu = { { "2", 2 }, { "4", 4 }, { "8", 8 }, { "16", 16 } } } },
    { kPlayerOptionsTitle,    Plain,  "Play Options",                         nullptr,                           "",    0,    0,    0,     0 },
    { kPlayerMode,            Menu,   "Pliant Mode",                          nullptr,                           "",    0,    0,    0,     0,   "%f", { .path = kOptions, .menu = { { "Pliant Mode:Slicer" }, { "Pliant Mode:Rhythmic" }, { "Pliant Mode:Speed" }, { "Pliant Mode:Polyphonic" }, { "Pliant Mode:Monophonic" } } } },
    { kPlayerFadeTime,        Linear, "Fade Time",                            "FTime",                           "s",   0,    60,   60,    2,   "%f", { .path = kOptions } },
    { kPlayerPitchCoarse,     Linear, "Pitch Coarse",                         "PCoarse",                         "",    -24,  24,   48,    0,   "%f", { .plus = true, .path = kOptions } },
    { kPlayerPitchFine,       Linear, "Pitch Fine",                           "PFine",                           "",    -100, 100,  200,   0,   "%f", { .plus = true, .path = kOptions } },
    { kPlayerCountIn,         OnOff,  "Count In",                             "Count",                           "",    0,    0,    0,     0,   "%f", { .path = kOptions } },
    { kPlayerMetronome,       OnOff,  "Metronome",                            nullptr,                           "",    0,    0,    0,     0,   "%f", { .flags = C::kFlagNotSaved, .path = kOptions } },
    { kPlayerCycle,           OnOff,  "Cycle",                                nullptr,                           "",    0,    0,    0,     0,   "%f", { .path = kOptions } },
    { kPlayerOnPatchChange,   OnOff,  "Start on Patch/Set Change",            nullptr,                           "",    0,    0,    0,     0,   "%f", { .path = kOptions } },
    { kPlayerOnPlay,          OnOff,  "Start with Play Action",               "Start with Beat Clock Start",     "",    0,    0,    0,     0,   "%f", { .path = kOptions } },
    { kPlayerTransportTitle,  Plain,  "Transport",                            nullptr,                           "",    0,    0,    0,     0 },
    { kPlayerSwitch,          Menu,   "Play/Stop (Switchable)",               nullptr,                           "",    0,    0,    0,     0,   "%f", { .flags = C::kFlagNotSaved, .path = kTransport, .menu = { { "Stopped" }, { "Playing" } } } },
    { kPlayerSwitchHere,      Menu,   "Play/Stop (Current Position)",         nullptr,                           "",    0,    0,    0,     0,   "%f", { .flags = C::kFlagNotSaved, .path = kTransport, .menu = { { "Paused" }, { "Playing" } } } },
    { kPlayerSwitchStart,     Menu,   "Play/Stop (From Start)",               "Play / Stop (From Start)",        "",    0,    0,    0,     0,   "%f", { .flags = C::kFlagNotSaved, .path = kTransport, .menu = { { "Stopped" }, { "Playing" } } } },
    { kPlayerSwitchMarker,    Menu,   "Play/Stop (Current Marker)",           "Play / Stop (Current Marker)",    "",    0,    0,    0,     0,   "%f", { .flags = C::kFlagNotSaved, .path = kTransport, .menu = { { "Stopped" }, { "Playing" } } } },
    { kPlayerSwitchRelative,  Menu,   "Play/Stop (Relative Position)",        "Play / Stop (Relative Position)", "",    0,    0,    0,     0,   "%f", { .flags = C::kFlagNotSaved, .path = kTransport, .menu = { { "Stopped" }, { "Playing" } } } },
    { kPlayerFadeOut,         OnOff,  "Stop with Fade Out",                   "Fade",                            "",    0,    0,    0,     0,   "%f", { .flags = C::kFlagNotSaved, .path = kTransport } },
    { kPlayerMarkersTitle,    Plain,  "Markers",                              nullptr,                           "",    0,    0,    0,     0 },
    { kPlayerStatusTitle,     Plain,  "Status",                               nullptr,                           "",    0,    0,    0,     0 },
    { kPlayerTempo,           Linear, "Tempo",                                nullptr,                           "BPM", 0,    240,  24000, 120, "%f", { .flags = C::kFlagFixed | kFlagStatus, .path = kStatus } },
    { kPlayerMarkerNear,      OnOff,  "Marker Approaching",                   nullptr,                           "",    0,    0,    0,     0,   "%f", { .flags = C::kFlagHidden | C::kFlagTakenOver, .path = kStatus } },
    { kPlayerBeatsOrSeconds,  OnOff,  "Beats or Seconds",                     "Beats or Secs",                   "",    0,    0,    0,     0,   "%f", { .flags = C::kFlagHidden | C::kFlagTakenOver, .path = kHidden } },
    { kPlayerRAM,             Linear, "RAM Usage",                            "RAM",                             "MB",  0,    4096, 4096,  0,   "%f", { .flags = C::kFlagNotSaved | C::kFlagHidden | C::kFlagTakenOver, .path = kHidden } },
    { kPlayerEdited,          OnOff,  "Project in Edited State",              "Project Dirty",                   "",    0,    0,    0,     0,   "%f", { .flags = C::kFlagNotSaved | C::kFlagHidden | C::kFlagTakenOver, .path = kHidden } },
    { kPlayerPatchStarts,     OnOff,  "Host Notification PatchStarting",      "PatchStarting",                   "",    0,    0,    0,     0,   "%f", { .flags = C::kFlagNotSaved | C::kFlagHidden, .path = kHidden } },
    { kPlayerPatchStops,      OnOff,  "Host Notification PatchStopping",      "PatchStopping",                   "",    0,    0,    0,     0,   "%f", { .flags = C::kFlagNotSaved | C::kFlagHidden, .path = kHidden } },
    { kPlayerTransportStarts, OnOff,  "Host Notification TransportWillStart", "TransportWillStart",              "",    0,    0,    0,     0,   "%f", { .flags = C::kFlagNotSaved | C::kFlagHidden, .path = kHidden } },
    { kPlayerPlayOnPatch,     OnOff,  "Play (PatchStart)",                    nullptr,                           "",    0,    0,    0,     0,   "%f", { .flags = C::kFlagNotSaved | C::kFlagHidden, .path = kHidden } },
    { kPlayerPlayOnTransport, OnOff,  "Play (TransportWillStart)",            nullptr,                           "",    0,    0,    0,     0,   "%f", { .flags = C::kFlagNotSaved | C::kFlagHidden, .path = kHidden } },
    { kPlayerFix,             Fix,    "Fix",                                  nullptr,                           "",    0,    0,    0,     0 },
    { kPlayerLargeBuffer,     OnOff,  "Needs Large Buffer",                   "NLB",                             "",    0,    0,    0,     1,   "%f", { .flags = C::kFlagNotSaved | C::kFlagHidden, .path = kHidden } },
};
// clang-format on

CLoopPlayerShell::CLoopPlayerShell() : CLooperShell("Dudidava", EPlugInID(276), 1083)
{
    m_pWhat = "plays loops in time with the song";
    bool bExists;
    PrefsSynchronize();
    // The preference is in milliseconds, so 400 becomes 0.4 seconds. If it doesn't exist, the
    // member keeps its initial value.
    if (const long lMs = PrefsGetInt("PlaybackDoubleClick", bExists); bExists)
        m_dDoubleClick = 0.001 * double(lMs);
}

CLoopPlayerShell::~CLoopPlayerShell()
{
    // Called here while the members, the engine among them, still exist.
    Close();
    // The flag is shared, so removing one player lets the others warn once more.
    m_sbWarnedAboutMultipleTempoMarkers = false;
}

// Plain controls come from the table. Those that need a class of their own, or a menu filled by a
// loop, are made one by one below, with flags and path set before ownership passes to the shell.
void CLoopPlayerShell::AddOwnControllers()
{
    AddControllers(kParams);
    const auto add = [this](long lIndex, std::unique_ptr<C> p, int iFlags, char const* pPath) {
        p->SetFlag(iFlags);
        p->m_pPath = pPath;
        AddController(int(lIndex), 0.0f, std::move(p));
    };
    auto pGroups = std::make_unique<CCTRLMenu>("Group", nullptr, "", 101L, this, 0L, true);
    // Entry and value are the same number from 0 to 100, so EngineChange() can pass the value
    // straight on as the group. Group 0 is shown as "--".
    for (int i = 0; i <= 100; ++i)
        pGroups->SetSelectionName(i, i ? std::to_string(i).c_str() : "--", nullptr, nullptr, float(i), false);
    add(kPlayerGroup, std::move(pGroups), 0, kSync);
    for (const auto& [lIndex, pName, pShort, pText] :
         { std::tuple(kPlayerPlay, "Play from Start", (char const*)nullptr, "Play"),
           { kPlayerStop, "Stop Immediately", "Stop", "Stop" },
           { kPlayerReturn, "Return to Start", nullptr, "Return to Start" },
           { kPlayerPrevious, "Go to Previous Marker", nullptr, "Go to Previous Marker" },
           { kPlayerNext, "Go to Next Marker", nullptr, "Go to Next Marker" } })
        add(lIndex, std::make_unique<CCTRLMenuToggle>(pName, pShort, this, pText, pText), C::kFlagNotSaved, kTransport);
    add(kPlayerStopBeforeSnap, std::make_unique<CCTRLMenuToggle>("Stop Before Snap", nullptr, this, "Stop", "Stop"),
        C::kFlagNotSaved | C::kFlagHidden | C::kFlagTakenOver, kHidden);

    add(kPlayerFilename, std::make_unique<CCTRLPlayerFilename>(this), C::kFlagFixed | C::kFlagTakenOver, kFile);
    add(kPlayerLength, std::make_unique<CCTRLPlayerLengthTime>(this), C::kFlagFixed, kFile);
    add(kPlayerSeconds, std::make_unique<CCTRLPlayerSeconds>(this), C::kFlagNotSaved | C::kFlagFixed, kStatus);
    add(kPlayerGotoMarker, std::make_unique<CCTRLPlayerGotoMarker>(this, 127), C::kFlagNotSaved, kTransport);
    add(kPlayerMarkerName, std::make_unique<CCTRLPlayerMarker>(this, "Marker Name", 127), C::kFlagHidden, kHidden);
    // The range has to take in 998, which ShowMarkers() sets when no marker is found for the
    // position.
    add(kPlayerCurrentMarker, std::make_unique<CCTRLPlayerMarker>(this, "Current Marker Name", 999), kTells, kStatus);
    add(kPlayerUpcomingMarker, std::make_unique<CCTRLPlayerMarker>(this, "Upcoming Marker Name", 999), kTells, kStatus);
    add(kPlayerPosition, std::make_unique<CCTRLPlayerTime>(this, "Position"), kTells, kStatus);
    add(kPlayerPositionInput, std::make_unique<CCTRLPlayerTime>(this, "Position"), C::kFlagNotSaved | C::kFlagHidden,
        kHidden);
    add(kPlayerPlace, std::make_unique<CCTRLPlayerPos>(this, "Position"), C::kFlagNotSaved | C::kFlagHidden, kHidden);
    add(kPlayerPositionSeconds, std::make_unique<CCTRLPlayerTimeSeconds>(this, "Position In Seconds", "Position Sec"),
        kTells, kStatus);
    add(kPlayerToEnd, std::make_unique<CCTRLPlayerTime>(this, "Time To End"), kTells, kStatus);
    add(kPlayerToEndSeconds,
        std::make_unique<CCTRLPlayerTimeSeconds>(this, "Time To End In Seconds", "Time To End Sec"), kTells, kStatus);
    add(kPlayerFromMarker, std::make_unique<CCTRLPlayerMarkerTime>(this, "Time From Last Marker", "Time From Marker"),
        kTells, kStatus);
    add(kPlayerFromMarkerSeconds,
        std::make_unique<CCTRLPlayerMarkerTimeSeconds>(this, "Time From Last Marker In Seconds",
                                                       "Time From Marker Sec"),
        kTells, kStatus);
    add(kPlayerToMarker, std::make_unique<CCTRLPlayerMarkerTime>(this, "Time To Next Marker", "Next Marker Time"),
        kTells, kStatus);
    add(kPlayerToMarkerSeconds,
        std::make_unique<CCTRLPlayerMarkerTimeSeconds>(this, "Time To Next Marker In Seconds", "Next Marker Time Sec"),
        kTells, kStatus);
    // The 3 is the place in the menu, not the value: the separator is the fourth entry, while the
    // value 3 belongs to "Wait for Marker" after it.
    static_cast<CCTRLMenu&>(*GetController(kPlayerSnap)).EnableSelection(3, false, false); // a separator
    // The metronome isn't saved with settings, so its preset value is taken from the preference.
    GetController(kPlayerMetronome)->SetPresetValue(m_bMetronomePref ? 1.0f : 0.0f);
}

long CLoopPlayerShell::OnSetup()
{
    // Input and output are processed in place of each other channel by channel, so unequal counts
    // are refused before the engine exists.
    if (NumInputChannels() != NumOutputChannels())
        throw std::invalid_argument("configuration issue");
    // The engine gets one channel even when there are no outputs; OnExecute() then returns before
    // it processes anything.
    m_pEngine = std::make_unique<CLoopPlaybackFX>(GetSampleRate(), std::max(NumOutputChannels(), 1L), GetMaxFrames(),
                                                  m_bLive, this);
    AddOwnControllers();
    // The value to fall back to is the empty entry at the end of the menu, 2 here and 4 for the
    // marker commands. It must follow when entries are added, or the control would come to rest on
    // a real command.
    NewDependency(std::make_unique<CDEPAutoOff>(this, kPlayerActions, 2.0f, false));
    NewDependency(std::make_unique<CDEPAutoOff>(this, kPlayerMarkerCommands, 4.0f, true));
    // These are commands rather than states. They return to 0 after use, so that the same command
    // can be given again.
    for (long l : { kPlayerNext, kPlayerPrevious, kPlayerReturn, kPlayerPlay, kPlayerStop, kPlayerStopBeforeSnap,
                    kPlayerPlayOnTransport, kPlayerPlayOnPatch })
        NewDependency(std::make_unique<CDEPAutoOff>(this, l, 0.0f, true));
    {
        // While this object lives, the changes count as loading a setting, so Tell() only collects
        // its news. The block ends that state before setup goes on.
        const CSettingOperation defaults(this);
        ResetAllControllersToDefaultValue();
    }
    SetNeedPermanentProcess(true);
    return 0;
}

// Turns a control's value into the engine call that belongs to it; controls not listed need
// nothing from the engine here. Menu values are cast to the engine's enums, so the values in the
// table and the order of the mode entries must stay in step with them.
void CLoopPlayerShell::EngineChange(long lIndex, float fValue)
{
    CLoopPlaybackFX& engine = *m_pEngine;
    // The fraction is cut off, which suits menus, switches and whole steps. The fade time uses
    // fValue instead: 2.5 seconds would otherwise become 2.
    const long n = long(fValue);
    switch (lIndex) {
    case kPlayerSync: engine.SetSyncMode(n ? kSyncToHost : kSyncOff); break;
    case kPlayerSnap: engine.SetQuantizeMode(eLooperQuantizeType(n)); break;
    case kPlayerGroup: engine.SetGroup(n); break;
    case kPlayerNumerator: engine.SetFileNumerator(n); break;
    case kPlayerDenominator: engine.SetFileDenominator(n); break;
    case kPlayerMode: engine.SetElasticAudioMode(EPliantMode(n)); break;
    case kPlayerFadeTime: engine.SetFadeTime(fValue); break;
    case kPlayerPitchCoarse: engine.SetPitchSemitones(n); break;
    case kPlayerPitchFine: engine.SetPitchCents(n); break;
    case kPlayerCountIn: engine.SetCountIn(n != 0); break;
    case kPlayerMetronome: engine.SetMetronome(n != 0); break;
    case kPlayerOnPlay: engine.SetStartWithTransport(n != 0); break;
    default: break;
    }
}

void CLoopPlayerShell::OnExecute(TProcessInfo* pInfo)
{
    if (NumOutputChannels() == 0)
        return;
    CLoopPlaybackFX& engine = *m_pEngine;
    // Taken before and after the block, so that a start, a stop or a coming end within it is
    // noticed.
    const auto state = [&] { return std::pair(engine.transportMode(), engine.EndsSoon()); };
    const auto before = state();
    engine.Process(pInfo);
    // Asks to be processed further until the engine has really stopped, which keeps a fade out
    // going to its end.
    SetNeedsContinueProcess(engine.transportMode() != kLooperStopped);
    if (engine.isPlaying()) {
        // Written only while playing, so after a stop the displays hold the last position until a
        // seek changes it.
        m_fFraction = float(engine.PlaybackPositionAsFraction());
        UpdateTimeFaders();
    }
    // The engine only leaves a mark during the block; the shell takes it afterwards and deals with
    // the count-in.
    if (engine.TakeCountInStart())
        AskForCountIn();
    if (engine.TakeCountInEnd())
        EnsureCountInIsTurnOff();
    if (state() != before) // at once: automation may turn them again with the next block
        ShowButtons();
}

// Sends news to views. Other threads leave them to the main thread.
void CLoopPlayerShell::Tell(EShellNews eNews)
{
    // One bit stands for one kind of news, so news that comes several times before the next idle
    // call is sent once. The kind with the number 3 sets the bit with the value 8. OnIdle() passes
    // the bits back in here.
    if (!IsMainThread() || SettingOperation()) {
        m_uNews |= 1u << eNews;
        return;
    }
    // The list for going to a marker is rebuilt first, so that views which ask for it on this news
    // find the new one.
    if (eNews == kMarkersChanged)
        MakeGotoMarker();
    m_DataSources.Iterate(eNews, nullptr);
}

// ---- What plays

CLoopPlayerShell::TRegion CLoopPlayerShell::MarkerRegion(double dPosition, bool bBeats) const
{
    return m_pEngine->WithFile([=](TLoopFile const* pFile) {
        if (!pFile)
            return TRegion();
        CLoopPlaybackFXMarkers const& markers = *pFile->m_pMarkers;
        const TRegion region = { double(markers.timeForPrevMarker(float(dPosition), bBeats)),
                                 double(markers.timeForNextMarker(float(dPosition), bBeats)) };
        // If the times found leave no stretch between them, the whole file from 0 takes its place.
        // Times of 4 and 8 are used as they are; 4 and 4 give the whole file.
        return region.Length() > 0.0 ? region
                                     : TRegion{ 0.0, bBeats ? markers.LengthInBeats() : markers.LengthInSeconds() };
    });
}

int CLoopPlayerShell::NumMarkers() const
{
    return m_pEngine->WithFile(
        [](TLoopFile const* pFile) { return pFile ? pFile->m_pMarkers->GetNumberOfMarkers() : 0; });
}

std::string CLoopPlayerShell::MarkerText(long lIndex) const
{
    const KolxReleaseScope scope;
    return m_pEngine->WithFile([=](TLoopFile const* pFile) {
        if (!pFile || pFile->m_pMarkers->GetNumberOfMarkers() == 0)
            return std::string();
        // Copied into a string here, because the text belongs to an object that may go when the
        // release scope ends.
        char const* const p = KolxStringUTF8(pFile->m_pMarkers->MarkerName(int(lIndex)));
        return std::string(p ? p : "");
    });
}

std::string CLoopPlayerShell::FileName(bool bExtension) const
{
    return m_pEngine->WithFile([=](TLoopFile const* pFile) {
        // Without a file, or when no name can be made, the pointer is null and the answer an empty
        // string. KolxAdopt() takes over the copied name, so it is released on return.
        const auto pName = KolxAdopt(!pFile       ? nullptr
                                     : bExtension ? pFile->m_File.CopyFileName()
                                                  : pFile->m_File.CopyFileNameWithoutExtension());
        return pName ? pName->Text() : std::string();
    });
}

// ---- What is shown of it

void CLoopPlayerShell::UpdateTimeFaders()
{
    const float fFraction = std::clamp(m_fFraction.Get(), 0.0f, 1.0f);
    for (long l : { kPlayerPlace, kPlayerPositionInput, kPlayerPosition, kPlayerPositionSeconds })
        Set(l, fFraction);
    for (long l : { kPlayerToEnd, kPlayerToEndSeconds })
        Set(l, 1.0f - fFraction);
    float fFrom = 0.0f, fTo = 0.0f;
    if (NumMarkers() > 0) {
        // The fraction becomes a position in the unit of the display. In a file of 16 beats,
        // 0.3125 is beat 5; between markers at 4 and 8 that gives 0.25 from the last marker and
        // 0.75 to the next. Without markers both stay 0.
        const double dPosition = double(fFraction) * Length();
        const TRegion region = ShownRegion(dPosition, isUsingBeats());
        if (region.Length() > 0.0) {
            fFrom = float(std::clamp((dPosition - region.m_dStart) / region.Length(), 0.0, 1.0));
            fTo = 1.0f - fFrom;
        }
    }
    for (long l : { kPlayerFromMarker, kPlayerFromMarkerSeconds })
        Set(l, fFrom);
    for (long l : { kPlayerToMarker, kPlayerToMarkerSeconds })
        Set(l, fTo);
}

void CLoopPlayerShell::RefreshFaderStates()
{
    // 0 stands for beats and 1 for seconds.
    Set(kPlayerBeatsOrSeconds, isUsingBeats() ? 0.0f : 1.0f);
    const bool bSync = CtrlValue(kPlayerSync) != 0.0f;
    // Without sync the modes can't be chosen, so the whole menu is switched along with it.
    for (int i = 0; i < kPliantModes; ++i)
        static_cast<CCTRLMenu&>(*GetController(kPlayerMode)).EnableSelection(i, bSync, true);
    Set(kPlayerLength, float(m_pEngine->fileTotalBeats()));
    Set(kPlayerSeconds, float(m_pEngine->fileTotalSeconds()));
}

// Only stretched sound can be transposed without changing its speed
void CLoopPlayerShell::UpdatePitchFaders()
{
    const bool bCan = CtrlValue(kPlayerSync) != 0.0f && long(CtrlValue(kPlayerMode)) != kPliantSpeed;
    for (long l : { kPlayerPitchCoarse, kPlayerPitchFine }) {
        C& controller = *GetController(int(l));
        if (bCan) {
            controller.ClrFlag(C::kFlagFixed);
        } else {
            // Set back to 0 before it is fixed; otherwise a transposition would remain that the
            // user can no longer change.
            Set(l, 0.0f, C::kModeHost);
            controller.SetFlag(C::kFlagFixed);
        }
        // The flag belongs to the control's description, not its value, so hosts must be told to
        // read it again.
        AutomationCallback(l, kHintDescriptionsChanged, -1, kSourceLibrary);
    }
}

void CLoopPlayerShell::OnIdle()
{
    CLoopPlaybackFX& engine = *m_pEngine;
    engine.KeepReady();
    // Take() comes first and uses up the request even when no file is open, so it isn't carried
    // over to a file opened later.
    if (m_bPitchWanted.Take() && engine.GetFile())
        engine.GetFile()->FindPitch();
    // The exchange gives the mode seen at the last idle call and stores the present one, so
    // changes made on the audio thread are told from here.
    if (std::exchange(m_eLastMode, engine.transportMode()) != engine.transportMode())
        Tell(kTransportChanged);
    if (!engine.isPlaying())
        UpdateTimeFaders();
    if (std::exchange(m_lShownNumerator, Numerator()) != Numerator()) // also with the song
        Tell(kTimeSignatureChanged);
    // Set whenever a file or setting was loaded or removed. File news goes out before marker news,
    // and the controls that depend on the file are refreshed after both.
    if (m_bFileChanged.Take()) {
        Tell(kFileChanged);
        Tell(kMarkersChanged);
        RefreshFaderStates();
        AutomationCallback(kPlayerFilename, kHintChangedSilently, -1, kSourceLibrary);
    }
    // Takes all bits at once and works on the copy. News that Tell() has to put back during a
    // setting operation waits for the next idle call and can't keep this loop running. A value of
    // 5 sends the kinds 0 and 2.
    for (unsigned uNews = m_uNews.Exchange(0), u = 0; uNews; uNews >>= 1, ++u)
        if (uNews & 1)
            Tell(EShellNews(u));
    // Goes back to the start only after the file ran out by itself. The mode is tested again
    // because playback may have been started anew since, and a retained play keeps its position.
    if (engine.TakeStoppedAtEnd() && engine.transportMode() == kLooperStopped && !engine.IsPlayRetained())
        SeekAndShow(0.0);
    FollowMetronomePref(kPlayerMetronome, kHintChanged);
    CheckMarkerEnableState();
    ShowButtons();
    ShowTransport();
    ShowMarkers();
}

void CLoopPlayerShell::ShowButtons()
{
    CLoopPlaybackFX const& engine = *m_pEngine;
    // False: the buttons show commands that the engine hasn't taken yet
    const bool bHeard = engine.CommandQueueEmpty() || !engine.IsPatchActive();
    // While commands wait in an active engine, its state is older than what the user asked for;
    // showing it would make the buttons jump back for a moment.
    if (bHeard) {
        // An engine that hasn't processed for more than half a second counts as not running, even
        // if its mode still says so. One that is about to end is already shown as stopped.
        const bool bRuns =
            engine.transportMode() != kLooperStopped && !engine.EndsSoon() && engine.SecondsSinceProcess() <= 0.5;
        // Relies on the play and stop switches having consecutive numbers from the first to the
        // last one named here. They differ in where they start, but show the same state.
        for (long l = kPlayerSwitch; l <= kPlayerSwitchRelative; ++l)
            Show(l, bRuns ? 1.0f : 0.0f);
    }
    // Once stopped, the fade button is shown as the engine has it even if commands still wait.
    if (bHeard || engine.isStopped())
        Show(kPlayerFadeOut, engine.IsFadingOut() ? 1.0f : 0.0f);
}

void CLoopPlayerShell::ShowTransport()
{
    CLoopPlaybackFX const& engine = *m_pEngine;
    // A file without beats has no tempo of its own, so 120 stands in for it.
    const double dFileTempo = engine.GetFile() && engine.GetFile()->HasBeats() ? engine.GetFile()->m_dTempo : 120.0;
    // The small addition keeps a tempo just under a step from showing a tenth too low: 119.9999
    // would be cut to 119.9, but 120.0004 gives 120.0.
    const float fTempo = CtrlValue(kPlayerSync) != 0.0f ? float(engine.HostTempo()) + 0.0005f : float(dFileTempo);
    // Set only when the tenths differ. From 120.04 to 120.08 both sides are 1200 and nothing is
    // sent, which keeps tiny changes of the host tempo from causing a stream of updates.
    if (std::floor(10.0f * fTempo) != std::floor(10.0f * CtrlValue(kPlayerTempo)))
        Set(kPlayerTempo, fTempo);
}

// A marker shows a little before it is reached
void CLoopPlayerShell::ShowMarkers()
{
    // Stands for a negative index, which the control can't hold. A file without markers, or no
    // file at all, gives 0 instead.
    constexpr int kNone = 998;
    const auto indexAt = [&](double dPosition) {
        return m_pEngine->WithFile([&](TLoopFile const* pFile) {
            return !pFile || pFile->m_pMarkers->GetNumberOfMarkers() == 0 ? 0 : MarkerAt(*pFile, dPosition);
        });
    };
    const int iFound = indexAt(CurrentPosition() + kAhead), i = iFound < 0 ? kNone : iFound;
    // Compared before the new value is set below, as the control still holds the marker shown
    // last.
    if (i != int(CtrlValue(kPlayerCurrentMarker)))
        Tell(kCurrentMarkerChanged);
    Set(kPlayerCurrentMarker, float(i), C::kModeHost);
    // In a cycle the same marker comes round again, otherwise the one after it.
    int iNext = m_pEngine->IsCycleActive() ? i : i + 1;
    // A waiting seek decides what comes next, so the marker is looked up at its target rather than
    // after the present position.
    if (m_pEngine->isPlaying() && m_pEngine->PendingSeek() >= 0.0)
        iNext = indexAt(NextPosition() + kAhead);
    // A negative index leaves the upcoming marker as it was.
    if (iNext >= 0)
        Set(kPlayerUpcomingMarker, float(iNext), C::kModeHost);
}
}

// The caller owns the new object. It has no engine and no controls of its own until OnSetup() has
// run.
CPlugInShell* NewInstanceCLoopPlayerShell() { return new CLoopPlayerShell; }
