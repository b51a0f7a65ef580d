/*
 * Connects the loop recorder's engine with the parameters that a host and the views see. Parameter
 * changes reach the engine through EngineChange, which uses it without a check, so OnSetup makes
 * the engine before it adds and resets the controllers. OnExecute runs the engine for a block,
 * shows position and buttons, and leaves slower work to OnIdle by setting flags such as
 * m_bBufferChanged and m_bRefresh. OnIdle takes these flags, informs the views, marks the setting
 * as changed, and locks or frees the length and metre. Two controllers translate between beats and
 * text with the shell's current metre.
 */
#include "loops/LoopRecorderShell.h"
#include "params/CTRLMenu.h"
#include "params/LinkRules.h"
#include "params/NumberText.h"
#include "params/ScaleControllers.h"
#include "platform/MainLoop.h"
#include "platform/SystemServices.h"
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <stdexcept>

inline namespace vxdsp {

using C = CCTRLController;
using enum EParamKind;

static char const* const kHidden = "Hidden";
static char const* const kSync = "Synchronization";
static char const* const kBasic = "Basic Information";
static char const* const kOptions = "Options";
static char const* const kTransport = "Transport";
// Neither kind is saved. The first can be seen but not edited, the second is hidden.
static constexpr int kDisplay = C::kFlagNotSaved | C::kFlagFixed, kInternal = C::kFlagNotSaved | C::kFlagHidden;

// clang-format off
static const TParamEntry kGroups[] = {
    { "--" },
    { "A" }, { "B" }, { "C" }, { "D" }, { "E" }, { "F" }, { "G" }, { "H" }, { "I" }, { "J" }, { "K" }, { "L" }, { "M" },
    { "N" }, { "O" }, { "P" }, { "Q" }, { "R" }, { "S" }, { "T" }, { "U" }, { "V" }, { "W" }, { "X" }, { "Y" }, { "Z" },
};
// The position of an entry is its value. OnIdle switches entries 0 and 2 by number, and the blank
// entry 3 is the menu's resting state, so a new entry can't simply be put in between.
static const TParamEntry kActions[] = { { "Export Tape Loop..." }, { "Import Tape Loop..." }, { "Clear Tape Loop" }, { "" } };
// EngineChange passes the entry's position straight to SetMonitoringMode, so the order matters.
static const TParamEntry kMonitor[] = { { "Monitor:On" }, { "Monitor:During Record" }, { "Monitor:Off" } };
static const TParamEntry kClicks[] = { { "Rec+Play" }, { "Rec" }, { "1st Loop" } };
// These entries carry their own values, which differ from their order: "Start Playing" is third
// but has the value 4. The choice is saved, so the rows may move, but a changed number would alter
// what existing settings mean.
static const TParamEntry kWhenSelected[] = {
    { "When Patch or Set Is Selected:Do Nothing", 0 },
    { "When Patch or Set Is Selected:Clear", 1 },
    { "When Patch or Set Is Selected:Start Playing", 4 },
    { "When Patch or Set Is Selected:Start Recording", 3 },
    { "When Patch or Set Is Selected:Clear and Start Recording", 2 },
};
// An action has the same number here as in kWhenSelected.
static const TParamEntry kWhenClockStarts[] = {
    { "On Footlight Clock Start:Do Nothing", 0 },
    { "On Footlight Clock Start:Clear", 1 },
    { "On Footlight Clock Start:Start Playing", 4 },
    { "On Footlight Clock Start:Start Recording", 3 },
    { "On Footlight Clock Start:Clear and Start Recording", 2 },
};

// A row holds index, kind, name, short name, unit, lowest and highest value, steps, default and
// text format, then the optional extras. Position, time, length and the five push buttons are
// missing because they have controller classes of their own. Some defaults given here are replaced
// in AddOwnControllers, depending on m_bLive.
static const TParamRow kParams[] = {
    { kRecHost,            Linear, "Host Communication",                 nullptr,                 "",    0,  10,   10,     0,   "%f",   { .flags = kInternal, .path = kHidden } },
    { kRecPatchStopping,   OnOff,  "Patch Stopping",                     nullptr,                 "",    0,  0,    0,      0,   "%f",   { .flags = kInternal, .path = kHidden } },
    { kRecActions,         Menu,   "Action Menu",                        "Menu",                  "",    0,  0,    0,      3,   "%f",   { .flags = kInternal, .sharedMenu = kActions } },
    { kRecSyncTitle,       Plain,  "Synchronization",                    nullptr,                 "",    0,  0,    0,      0 },
    { kRecSync,            Menu,   "Sync",                               nullptr,                 "",    0,  0,    0,      0,   "%f",   { .path = kSync, .menu = { { "On", 1 }, { "Off", 0 } } } },
    { kRecSnap,            Menu,   "Snap To",                            "Snap",                  "",    0,  0,    0,      0,   "%f",   { .path = kSync, .menu = { { "Off" }, { "Beat" }, { "Bar" }, { "Loop" } } } },
    { kRecPlayFrom,        Menu,   "Play From",                          "From",                  "",    0,  0,    0,      0,   "%f",   { .path = kSync, .menu = { { "Loop Start" }, { "Relative Position" } } } },
    { kRecGroup,           Menu,   "Group",                              nullptr,                 "",    0,  0,    0,      0,   "%f",   { .path = kSync, .sharedMenu = kGroups } },
    { kRecBasicTitle,      Plain,  "Basic Information",                  nullptr,                 "",    0,  0,    0,      0 },
    { kRecSeconds,         Linear, "Length in Seconds",                  "Length",                "s",   0,  9999, 9999,   0,   "%.0f", { .plus = true, .flags = kDisplay | C::kFlagHidden, .path = kHidden } },
    { kRecBeatsOrSeconds,  OnOff,  "Beats or Seconds",                   "Beats or Secs",         "",    0,  0,    0,      0,   "%f",   { .flags = kInternal, .path = kHidden } },
    { kRecTempo,           Linear, "Tempo",                              nullptr,                 "BPM", 40, 240,  200001, 120, "%.1f", { .flags = kDisplay, .path = kBasic } },
    { kRecNumerator,       Menu,   "Meter Numerator",                    "Numerator",             "",    0,  0,    0,      4,   "%f",   { .path = kBasic, .sharedMenu = kNumerators } },
    { kRecDenominator,     Menu,   "Meter Denominator",                  "Denominator",           "",    0,  0,    0,      4,   "%f",   { .path = kBasic, .menu = { { "2", 2 }, { "4", 4 }, { "8", 8 }, { "16", 16 } } } },
    { kRecOptionsTitle,    Plain,  "Options",                            nullptr,                 "",    0,  0,    0,      0 },
    { kRecFadeTime,        Linear, "Fade Time",                          "FTime",                 "s",   0,  60,   60,     3,   "%f",   { .plus = true, .path = kOptions } },
    { kRecMonitor,         Menu,   "Monitor",                            nullptr,                 "",    0,  0,    0,      0,   "%f",   { .path = kOptions, .sharedMenu = kMonitor } },
    { kRecClick,           Menu,   "Click",                              nullptr,                 "",    0,  0,    0,      0,   "%f",   { .flags = C::kFlagHidden | C::kFlagTakenOver, .path = kHidden, .sharedMenu = kClicks } },
    { kRecCountIn,         OnOff,  "Count In",                           "Count",                 "",    0,  0,    0,      0,   "%f",   { .path = kOptions } },
    { kRecMetronome,       OnOff,  "Metronome",                          nullptr,                 "",    0,  0,    0,      0,   "%f",   { .flags = C::kFlagNotSaved, .path = kOptions } },
    { kRecOnPatchChange,   OnOff,  "Start Recording on Patch Change",    "Start on Patch Change", "",    0,  0,    0,      0,   "%f",   { .path = kOptions } },
    { kRecOnPlay,          OnOff,  "Start Recording on Play Action",     "Record on Play Action", "",    0,  0,    0,      0,   "%f",   { .path = kOptions } },
    { kRecClearOnStart,    OnOff,  "Clear on Sequencer Start",           nullptr,                 "",    0,  0,    0,      0,   "%f",   { .path = kOptions } },
    { kRecAlwaysSeconds,   OnOff,  "Always Display Time In Seconds",     "Time In Secs",          "",    0,  0,    0,      0,   "%f",   { .flags = C::kFlagHidden, .path = kHidden } },
    { kRecTransportTitle,  Plain,  "Transport",                          nullptr,                 "",    0,  0,    0,      0 },
    { kRecRecord,          Menu,   "Record",                             nullptr,                 "",    0,  0,    0,      0,   "%f",   { .flags = C::kFlagNotSaved, .path = kTransport, .menu = { { "No" }, { "Yes" } } } },
    { kRecPlayStop,        Menu,   "Play / Stop",                        nullptr,                 "",    0,  0,    0,      0,   "%f",   { .flags = C::kFlagNotSaved, .path = kTransport, .menu = { { "Stopped" }, { "Playing" } } } },
    { kRecFadeOut,         OnOff,  "Fade Out",                           "Fade",                  "",    0,  0,    0,      0,   "%f",   { .flags = C::kFlagNotSaved, .path = kTransport } },
    { kRecHostPlays,       OnOff,  "Host is playing",                    "Host playing",          "",    0,  0,    0,      0,   "%f",   { .flags = kInternal, .path = kHidden } },
    { kRecHasLength,       OnOff,  "Is Length Established",              nullptr,                 "",    0,  0,    0,      1,   "%f",   { .flags = kInternal, .path = kHidden } },
    { kRecNoLength,        OnOff,  "Is Recording With No Length",        nullptr,                 "",    0,  0,    0,      1,   "%f",   { .flags = kInternal, .path = kHidden } },
    { kRecStopBeforeSnap,  OnOff,  "Stop Before Snap",                   nullptr,                 "",    0,  0,    0,      0,   "%f",   { .flags = kInternal, .path = kHidden } },
    { kRecClearToZero,     OnOff,  "Clear To Zero",                      nullptr,                 "",    0,  0,    0,      1,   "%f",   { .flags = kInternal, .path = kHidden } },
    { kRecWhenSelected,    Menu,   "When Patch or Set Is Selected",      nullptr,                 "",    0,  0,    0,      0,   "%f",   { .path = kOptions, .sharedMenu = kWhenSelected } },
    { kRecWhenClockStarts, Menu,   "On Footlight Clock Start",           nullptr,                 "",    0,  0,    0,      0,   "%f",   { .path = kOptions, .sharedMenu = kWhenClockStarts } },
    { kRecConcertTempo,    OnOff,  "Set Concert Tempo After First Take", nullptr,                 "",    0,  0,    0,      0,   "%f",   { .path = kOptions } },
    { kRecSlot,            Linear, "Slot",                               nullptr,                 "",    0,  1000, 1000,   0,   "%f",   { .plus = true, .flags = kInternal, .path = kHidden } },
    { kRecChannel,         Linear, "Channel",                            nullptr,                 "",    0,  1000, 1000,   0,   "%f",   { .plus = true, .flags = kInternal, .path = kHidden } },
    { kRecMonitorToggle,   OnOff,  "Monitor Toggle",                     nullptr,                 "",    0,  0,    0,      1,   "%f",   { .flags = kInternal, .path = kHidden } },
};
// clang-format on

// Two numbers with one of the usual signs between them; the second may be missing
static bool ReadBarsAndBeats(char const* pText, long& lBars, long& lBeats)
{
    if (!pText)
        return false;
    char* pEnd;
    lBars = std::strtol(pText, &pEnd, 10);
    // No digits were read, so this is no number at all; a 0 that was typed gets past this test.
    if (pEnd == pText)
        return false;
    // "3.2", "3:2" and "3 2" all read as 3 and 2.
    pEnd += std::strspn(pEnd, " .:,;");
    // If nothing readable follows, the second number is 0, and the callers decide what that means.
    lBeats = std::strtol(pEnd, nullptr, 10);
    // The limits turn away negative numbers and keep the callers' products with the numerator
    // small.
    return lBars >= 0 && lBeats >= 0 && lBars <= 1000 && lBeats <= 1000;
}

namespace {
// Where the loop plays, as bar and beat counted from 1
class CCTRLRecorderPos final : public CCTRLLinear
{
public:
    // The format has to take two ints. Only its pointer is kept, so the text must outlive the
    // controller.
    CCTRLRecorderPos(CLoopRecorderShell* pShell, char const* pFormat)
        : CCTRLLinear("Position", nullptr, "", 0.0f, 1.0f, kPositions, pShell, false, "%f", 0), m_Shell(*pShell),
          m_pTextFormat(pFormat)
    {}
    bool MapFaderPosToString(char* pBuffer, unsigned long uSize, long lPosition) override
    {
        const bool bInside = lPosition >= 0 && lPosition <= kPositions;
        // With 4 beats to the bar and a length of 8, the value 0.625 gives 0.625 * 8.1 = 5.06, so
        // beat 5 counted from 0. That is shown as bar 2, beat 2.
        const long lBeat = long(double(lPosition) / double(kPositions) * double(Range())), n = m_Shell.Numerator();
        // Outside the range the format is empty, which leaves an empty text and ignores the
        // numbers.
        std::snprintf(pBuffer, uSize, bInside ? m_pTextFormat : "", int(lBeat / n + 1), int(lBeat % n + 1));
        return bInside;
    }
    bool MapStringToFaderPos(char const* pText, long& lPosition) override
    {
        long lBar, lBeat;
        if (!ReadBarsAndBeats(pText, lBar, lBeat))
            return false;
        // The reverse of the text above: "2.2" with 4 beats to the bar is 4 + 2 - 1 = 5 beats. A
        // missing beat counts as the first of its bar.
        const double dBeats = double((lBar - 1) * m_Shell.Numerator() + std::max(lBeat, 1L) - 1);
        // Rounded up, because the way back to text cuts off fractions and would otherwise show the
        // beat before. Bar 0 gives a negative number of beats, which ends up at the start.
        lPosition = std::clamp(long(std::ceil(dBeats / double(Range()) * double(kPositions))), 0L, kPositions);
        return true;
    }

private:
    // Fine enough to keep beats apart in long loops, and still within a signed 32 bit number.
    static constexpr long kPositions = 2000000000;
    // ShowPosition stores whole beats divided by the length. The extra tenth lifts the product
    // slightly above the whole beat, so a rounding error can't show the one before. It also keeps
    // the range above 0 for an empty loop, as the range is a divisor.
    float Range() const { return m_Shell.GetLength() + 0.1f; }
    CLoopRecorderShell const& m_Shell;
    char const* m_pTextFormat;
};

// Whole bars and the beats that are left
class CCTRLRecorderLengthTime final : public CCTRLLinear
{
public:
    // With 128 steps from 0 to 128, a fader position is simply a number of beats.
    explicit CCTRLRecorderLengthTime(CLoopRecorderShell* pShell)
        : CCTRLLinear("Length", nullptr, "", 0.0f, 128.0f, 128, pShell, false, "%f", 0), m_Shell(*pShell)
    {}
    bool MapFaderPosToString(char* pBuffer, unsigned long uSize, long lPosition) override
    {
        const long n = m_Shell.Numerator();
        const bool bInside = lPosition >= 0 && lPosition <= 128;
        // Ten beats with 4 to the bar read "2.2": two bars and two beats left over. Unlike the
        // position, nothing is counted from 1 here. No length at all is shown as dashes.
        if (bInside && lPosition > 0)
            std::snprintf(pBuffer, uSize, "%d.%1d", int(lPosition / n), int(lPosition % n));
        else
            CopyText(pBuffer, uSize, bInside ? "--" : "");
        return bInside;
    }
    bool MapStringToFaderPos(char const* pText, long& lPosition) override
    {
        long lBars = 0, lBeats = 0;
        // The dashes are accepted as well and mean 0, so the controller's own text can be read
        // back.
        if (pText && std::strcmp(pText, "--") != 0 && !ReadBarsAndBeats(pText, lBars, lBeats))
            return false;
        // More than the range holds is cut: 40 bars of 4 beats are 160 and become 128.
        lPosition = std::min(lBars * m_Shell.Numerator() + lBeats, 128L);
        // A null text skips the reading above and is turned away only here.
        return pText != nullptr;
    }

private:
    CLoopRecorderShell const& m_Shell;
};
} // namespace

CLoopRecorderShell::CLoopRecorderShell() : CLooperShell("Reelspin", EPlugInID(275), 1067)
{
    m_pWhat = "looper: records and layers what you play";
}
// Closing here, and not in a base destructor, means that this class's members and overrides still
// exist while it happens.
CLoopRecorderShell::~CLoopRecorderShell() { Close(); }

// Needs m_bLive to be settled, since flags and defaults depend on it.
void CLoopRecorderShell::AddOwnControllers()
{
    AddControllers(kParams);
    // Flags and path are set first, because the pointer is given away with the last call.
    const auto add = [this](long lIndex, std::unique_ptr<C> p, int iFlags, char const* pPath) {
        p->SetFlag(iFlags);
        p->m_pPath = pPath;
        AddController(int(lIndex), 0.0f, std::move(p));
    };
    add(kRecPosition, std::make_unique<CCTRLRecorderPos>(this, "%d.%1d"), kDisplay | C::kFlagReadout, kBasic);
    // The same position as kRecPosition with a wider bar number, hidden from the user.
    // ShowPosition sets both.
    add(kRecTime, std::make_unique<CCTRLRecorderPos>(this, "%3d.%1d"), kDisplay | C::kFlagReadout | C::kFlagHidden,
        kHidden);
    // No flags, so the length is saved and can be edited at first. OnIdle locks it whenever
    // IsLengthEditable says no.
    add(kRecLength, std::make_unique<CCTRLRecorderLengthTime>(this), 0, kBasic);
    for (const auto& [lIndex, pName] : { std::pair(kRecPlay, "Play"),
                                         { kRecReverse, "Reverse" },
                                         { kRecStop, "Stop" },
                                         { kRecUndo, "Undo" },
                                         { kRecClear, "Clear" } })
        add(lIndex, std::make_unique<CCTRLMenuToggle>(pName, nullptr, this, pName, pName), C::kFlagNotSaved,
            kTransport);

    // On a stage the loop may run without the song, and hosts don't record these buttons
    if (m_bLive)
        for (long l : { kRecRecord, kRecPlayStop, kRecFadeOut })
            GetController(int(l))->SetFlag(C::kFlagTakenOver);
    else
        GetController(kRecSync)->SetFlag(C::kFlagHidden | C::kFlagTakenOver);
    // On a stage the defaults are a loop free of the song that plays from its start, with the host
    // taken as playing. Elsewhere the loop follows the song's position. The reset at the end of
    // OnSetup comes after these lines, so it finds the new defaults.
    GetController(kRecSync)->SetPresetValue(m_bLive ? 0.0f : 1.0f);
    GetController(kRecPlayFrom)->SetPresetValue(m_bLive ? 0.0f : 1.0f);
    GetController(kRecHostPlays)->SetPresetValue(m_bLive ? 1.0f : 0.0f);
    GetController(kRecMetronome)->SetPresetValue(m_bMetronomePref ? 1.0f : 0.0f);
}

long CLoopRecorderShell::OnSetup()
{
    // The recorder plays its input and its loop through the same channels, so both counts have to
    // agree.
    if (NumInputChannels() != NumOutputChannels())
        throw std::invalid_argument("configuration issue");
    // Without outputs the engine still gets one channel, so that the other methods have one to
    // ask. OnExecute returns early in that case.
    m_pEngine = std::make_unique<CLoopRecorderFX>(GetSampleRate(), std::max(NumOutputChannels(), 1L), GetMaxFrames(),
                                                  m_bLive, this);
    AddOwnControllers();
    // The value 3 is the blank entry of kActions, and for the buttons below 0 is the released
    // state.
    NewDependency(std::make_unique<CDEPAutoOff>(this, kRecActions, 3.0f, false));
    for (long l : { kRecReverse, kRecPlay, kRecStop, kRecUndo, kRecClear })
        NewDependency(std::make_unique<CDEPAutoOff>(this, l, 0.0f, true));
    // Comes last, when all controllers, their changed defaults and the dependencies are in place.
    ResetAllControllersToDefaultValue();
    SetNeedPermanentProcess(true);
    return 0;
}

// Parameters without a case, such as the transport buttons and readouts, are ignored here. The
// value is cut to a whole number for menus and switches; only the fade time is passed on with its
// fraction.
void CLoopRecorderShell::EngineChange(long lIndex, float fValue)
{
    const long n = long(fValue);
    switch (lIndex) {
    case kRecSync: m_pEngine->SetSyncMode(eSyncMode(n)); break;
    case kRecSnap: m_pEngine->SetQuantizeMode(eLooperQuantizeType(n)); break;
    case kRecPlayFrom: m_pEngine->SetPlayFromMode(n); break;
    case kRecGroup: m_pEngine->SetGroup(n); break;
    case kRecNumerator: m_pEngine->SetNumerator(n); break;
    case kRecDenominator: m_pEngine->SetDenominator(n); break;
    case kRecFadeTime: m_pEngine->SetFadeTime(fValue); break;
    case kRecMonitor: m_pEngine->SetMonitoringMode(n); break;
    case kRecCountIn: m_pEngine->SetCountIn(n != 0); break;
    case kRecMetronome: m_pEngine->SetMetronome(n != 0); break;
    // Two parameters decide one engine mode. Whichever changes, the mode is asked for anew and not
    // taken from fValue.
    case kRecClearOnStart:
    case kRecWhenClockStarts:
        m_pEngine->SetWhenTransportStartsMode(CLoopRecorderFX::eWhenTransportStartsMode(WhenClockStarts()));
        break;
    case kRecConcertTempo: m_pEngine->SetShouldSetConcertTempoAfterRecord(n != 0); break;
    default: break;
    }
}

// The order counts: the state is noted before Process and compared after it, and the Take calls
// pick up what this block has caused.
void CLoopRecorderShell::OnExecute(TProcessInfo* pInfo)
{
    if (NumOutputChannels() == 0)
        return;
    CLoopRecorderFX& engine = *m_pEngine;
    const auto state = [&] { return std::pair(engine.transportMode(), engine.isFadingOut()); };
    const auto before = state();
    engine.Process(pInfo);
    if (state() != before) // at once: automation may press the same button with the next block
        ShowButtons();
    // A recorder that is armed, plays or records asks for further blocks; a stopped one does not.
    SetNeedsContinueProcess(engine.transportMode() != kLooperStopped);
    // Both flags are left for OnIdle, which informs the views and marks the setting as changed.
    if (engine.TakeWaveformChanged())
        m_bBufferChanged = m_bRefresh = true;
    ShowPosition();
    if (engine.TakeCountInStart())
        AskForCountIn();
    if (engine.TakeCountInEnd())
        EnsureCountInIsTurnOff();
    if (engine.TakeConcertTempo()) {
        // The parameter gets the new tempo before the requests below, so whoever handles them
        // finds it there.
        GetController(kRecTempo)->SetValue(float(engine.GetTempo()), C::kSnap | C::kFilter | C::kUpdate);
        if (m_bLive)
            Request(kStartWithConcertTempo);
        Request(m_bLive && engine.IsHostPlaying() ? kStartWithConcertTempo : kStartTransportHere);
    }
}

// In whole beats, so that the parameters change seldom
void CLoopRecorderShell::ShowPosition()
{
    const double dBeats = double(m_pEngine->looperLength()), dBeat = std::floor(m_pEngine->PlaybackPositionInBeats());
    // Multiplying the stored fraction by the length gives back the beat that is shown. With a
    // length of 8 and beat 5 it is 0.625, which returns 5, and nothing is set. Rounding is needed
    // because fractions such as 1/3 are not exact as floats.
    if (std::lround(double(CtrlValue(kRecPosition)) * dBeats) == long(dBeat))
        return;
    for (long l : { kRecPosition, kRecTime })
        Set(l, float(dBeat / dBeats));
}

// Sends news to views. Other threads leave them to the main thread.
void CLoopRecorderShell::Tell(EShellNews eNews)
{
    // OnIdle takes the flag and calls this again. Any news other than kBufferChanged counts as a
    // changed time signature here, so a third kind would need a flag of its own.
    if (!IsMainThread())
        (eNews == kBufferChanged ? m_bBufferChanged : m_bTimeSignatureChanged) = true;
    else if (!m_bClosing)
        m_DataSources.Iterate(eNews, nullptr);
}

// The length can be chosen only before a first take, and only with sync on. The armed modes are
// excluded too, since the engine is then about to start with the length it has.
bool CLoopRecorderShell::IsLengthEditable() const
{
    return m_pEngine->isStopped() && m_pEngine->isBufferEmpty() && CtrlValue(kRecSync) != 0.0f &&
           m_pEngine->transportMode() != kLooperArmedToPlay && m_pEngine->transportMode() != kLooperArmedToRecord;
}

// Called by OnIdle on a refresh, because takes and imported files change the length without a
// touch on these parameters.
void CLoopRecorderShell::RefreshFaderStates()
{
    Set(kRecBeatsOrSeconds, 1.0f);
    Set(kRecLength, float(m_pEngine->GetLoopLength()));
    Set(kRecSeconds, float(m_pEngine->totalSeconds()));
}

// Unlike ImportFile, this names no number of frames and leaves the amount to the engine.
void CLoopRecorderShell::OnCatchUp() { m_pEngine->AllocateMoreBuffersIfNeccesary(); }

void CLoopRecorderShell::OnIdle()
{
    CLoopRecorderFX& engine = *m_pEngine;
    if (engine.TakeOutOfMemory())
        SystemLog(1, "Reelspin ran out of buffers");
    // The exchange returns the mode of the last pass while storing the present one. A new mode can
    // lock or free the length, so it calls for a refresh.
    if (std::exchange(m_eLastMode, engine.transportMode()) != engine.transportMode())
        m_bRefresh = true;
    // Has to stand before the test of m_bRefresh below, so that a changed loop is shown in the
    // same pass.
    if (m_bBufferChanged.Take()) {
        m_bRefresh = true;
        Tell(kBufferChanged);
        // A loop that was just saved or imported already has the saved version, so it doesn't make
        // the setting look changed.
        if (engine.GetNewestLoop().m_uVersion != m_uSavedVersion)
            SetSettingDirty(true);
    }
    // Worked out in a statement of its own so that the shown numerator is updated in every pass,
    // even when the flag alone would do.
    const bool bOtherBars = std::exchange(m_lShownNumerator, Numerator()) != Numerator(); // also with the song
    if (m_bTimeSignatureChanged.Take() || bOtherBars)
        Tell(kTimeSignatureChanged);
    if (m_bRefresh.Take()) {
        Show(kRecLength, float(engine.GetLoopLength()));
        // The cast relies on kParams, which declares kRecActions as a menu.
        auto& menu = static_cast<CCTRLMenu&>(*GetController(kRecActions));
        for (float fEntry : { 0.0f, 2.0f }) // to export, and to clear
            menu.EnableValue(fEntry, !engine.isBufferEmpty(), true, false);
        // Editable and fixed are opposites, so when the two are equal the flag is out of date.
        // Flags, host and views are therefore touched only when the answer changes, not on every
        // refresh.
        if (const bool bEditable = IsLengthEditable();
            bEditable == GetController(kRecLength)->CheckFlag(C::kFlagFixed)) {
            for (long l : { kRecLength, kRecNumerator, kRecDenominator }) {
                bEditable ? GetController(int(l))->ClrFlag(C::kFlagFixed)
                          : GetController(int(l))->SetFlag(C::kFlagFixed);
                // The host may have kept the old description of the parameter, so it is told for
                // each of the three.
                AutomationCallback(l, kHintDescriptionsChanged, -1, kSourceLibrary);
            }
            Tell(kBufferChanged);
        }
        RefreshFaderStates();
    }
    // Runs in every pass, refresh or not, because it compares the values itself and skips those
    // that are up to date.
    ShowTransport();
}

// Called after a block that changed the transport and again from each idle pass.
void CLoopRecorderShell::ShowButtons()
{
    CLoopRecorderFX const& engine = *m_pEngine;
    const bool bActive = engine.IsPatchActive();
    // While commands wait, the buttons already show what was pressed, and the engine's older state
    // would flip them back for a moment. An inactive patch doesn't wait for its queue and shows as
    // stopped.
    if (bActive && !engine.CommandQueueEmpty()) // the buttons are ahead of the engine
        return;
    // Everything but stopped counts as playing here, the armed modes included.
    Show(kRecPlayStop, bActive && engine.transportMode() != kLooperStopped ? 1.0f : 0.0f);
    Show(kRecRecord, engine.isRecording() ? 1.0f : 0.0f);
    Show(kRecFadeOut, engine.isFadingOut() ? 1.0f : 0.0f);
}

void CLoopRecorderShell::ShowTransport()
{
    CLoopRecorderFX& engine = *m_pEngine;
    // Compared in tenths, as the tempo is shown with one decimal. A change from 120.01 to 120.04
    // is 1200 both times and sends nothing.
    if (const double dTempo = engine.GetTempo(); std::lround(10.0 * dTempo) != std::lround(10.0 * m_dShownTempo)) {
        m_dShownTempo = dTempo;
        // The limits are those of the parameter in kParams. A tempo outside them is remembered,
        // but the parameter keeps its last value.
        if (dTempo >= 40.0 && dTempo <= 240.0)
            UpdateUsingAutomation(kRecTempo, float(dTempo));
    }
    ShowButtons();
    if (m_bLive)
        FollowMetronomePref(kRecMetronome, kHintChangedSilently);
    // Writes only when on and off differ, so an unchanged state causes no traffic in each idle
    // pass.
    const auto status = [this](long lIndex, bool b, long lMode) {
        if ((CtrlValue(lIndex) != 0.0f) != b)
            Set(lIndex, b ? 1.0f : 0.0f, lMode);
    };
    // On a stage the host always counts as playing, whatever the engine reports.
    status(kRecHostPlays, m_bLive || engine.IsHostPlaying(), C::kModeHost);
    status(kRecClearToZero, engine.IsClearedToZero(), kSilently);
    status(kRecHasLength, engine.isLengthEstablished(), C::kModeHost);
    // True only with sync off, and only until the length is established.
    status(kRecNoLength, CtrlValue(kRecSync) == 0.0f && !engine.isLengthEstablished(), kSilently);
}
}

// The caller gets a bare pointer and with it the duty to delete the shell.
CPlugInShell* NewInstanceCLoopRecorderShell() { return new CLoopRecorderShell; }
