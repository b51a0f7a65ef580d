/*
 * Connects the note finder's engine with the host: it declares the parameters, passes their values
 * on and swaps engines. Downsampling is fixed when an engine is built, so OnIdle makes a new one
 * for another value and publishes it through m_Engines; OnExecute takes it at the start of a
 * block. The other settings reach the running engine through Settings, which reads m_vEngine, the
 * audio thread's own copy of the values. OnSetup has to come first, as later calls use m_pActive
 * without a test for null.
 */
#include "instruments/notefinder/NoteFinderSynthShell.h"
#include <cmath>

inline namespace vxdsp {

namespace {
// The numbers start at 1, so kNumParams is one more than the highest. That lets m_vEngine be
// indexed by parameter number directly.
enum ENoteFinderParam : int {
    kAnalysis = 1, kDelay, kThreshold, kAge, kSecondChance, kAveraging, kGrouping, kPartials, kLivingPartials,
    kDownSampling, kView, kScale, kChords, kChordHold, kNoPowerChords, kOvertones, kResynthesis, kEvents,
    kNumParams
};
} // namespace

static constexpr int kFlags = CCTRLController::kFlagUnrestricted | CCTRLController::kFlagTakenOver;
static constexpr int kSwitch = kFlags | CCTRLController::kFlagSwitch;
static constexpr TParamMore kChoice = { .flags = kFlags };

// The numbers in a row are the two ends of the range, the steps and the default. The threshold
// runs downwards, from -32 to -120 dB, the same limits to which the engine clamps it. Menu entries
// with a number yield that number as their value, so "8" partials means 8 and not the fifth entry.
static constexpr TParamRow kParams[] = {
    { kAnalysis,       EParamKind::OnOff,  "Analyis Start",      "Analysis",     "",        0,   0,    0,   0,   "%f", { .flags = kSwitch } },
    { kDelay,          EParamKind::Linear, "Hardware Delay",     "hardwaredly",  "ms",      -25, 25,   50,  0,   "%f", kChoice },
    { kThreshold,      EParamKind::Linear, "Threshold",          "Threshold",    "dB",      -32, -120, 88,  -70, "%f", kChoice },
    { kAge,            EParamKind::Linear, "Peak Min Age",       "min_peak_age", " frames", 1,   20,   20,  12,  "%.0f", kChoice },
    { kSecondChance,   EParamKind::Linear, "Second chance time", "2nd_chance",   " frames", 1,   20,   20,  4,   "%.0f", kChoice },
    { kAveraging,      EParamKind::Linear, "Averaging",          "Averaging",    "%",       0,   100,  100, 0,   "%f", kChoice },
    { kGrouping,       EParamKind::Menu,   "Grouping Type",      "GroupingType", "",        0,   0,    0,   0,   "%f",
      { .flags = kFlags, .menu = { { "Harmonic\t- type 1" }, { "Harmonic\t- type 2" }, { "Inharmonic\t- type 2" },
                                   { "Harmonic\t- type 1 (with subtraction)" }, { "Ircam" } } } },
    { kPartials,       EParamKind::Menu,   "Min Partials Per Group", "minpartialspergroup", "", 0, 0,   0,   3,   "%f",
      { .flags = kFlags, .menu = { { "3", 3 }, { "4", 4 }, { "5", 5 }, { "6", 6 }, { "8", 8 }, { "10", 10 }, { "12", 12 } } } },
    { kLivingPartials, EParamKind::Menu,   "Min Partials Per Living Group", "minpartialsperlivinggroup", "", 0, 0, 0, 2, "%f",
      { .flags = kFlags, .menu = { { "1", 1 }, { "2", 2 }, { "3", 3 }, { "4", 4 }, { "5", 5 }, { "6", 6 } } } },
    { kDownSampling,   EParamKind::Menu,   "Downsampling",       "DS",           "",        0,   0,    0,   4,   "%f",
      { .flags = kFlags, .menu = { { "No", 1 }, { "2", 2 }, { "4", 4 }, { "8", 8 } } } },
    // These are for editors
    { kView,           EParamKind::Menu,   "View",               "view",         "",        0,   0,    0,   1,   "%f", { .flags = kFlags, .menu = { { "Notes" }, { "Partials" } } } },
    { kScale,          EParamKind::Menu,   "Scale",              "scale",        "",        0,   0,    0,   0,   "%f", { .flags = kFlags, .menu = { { "Lin" }, { "Log" } } } },
    { kChords,         EParamKind::OnOff,  "Show Chords",        "chords",       "",        0,   0,    0,   1,   "%f", { .flags = kSwitch } },
    { kChordHold,      EParamKind::Linear, "Chord Hold Time",    "chordsholdtime", "ms",    10,  500,  490, 200, "%f", kChoice },
    { kNoPowerChords,  EParamKind::OnOff,  "No Power Chords",    "nopowerchords", "",       0,   0,    0,   1,   "%f", { .flags = kSwitch } },
    { kOvertones,      EParamKind::OnOff,  "Show Overtones",     "overtones",    "",        0,   0,    0,   0,   "%f", { .flags = kSwitch } },

    { kResynthesis,    EParamKind::OnOff,  "Resynthesis",        "resynthesis",  "",        0,   0,    0,   0,   "%f", { .flags = kSwitch } },
    { kEvents,         EParamKind::Menu,   "Events Mode",        "evmode",       "",        0,   0,    0,   3,   "%f",
      { .flags = kFlags, .menu = { { "None" }, { "Note On" }, { "Note On/Off" }, { "All" } } } },
};

CNoteFinderSynthShell::CNoteFinderSynthShell()
    : CPlugInShell("Note Finder (Synth)", "VU1 (Synth)", "Note Finder (looks for midi note in audio stream)", 0),
      m_vEngine(kNumParams)
{
    SetPluginInfo(EPlugInID(323), kInstrument | kHasEditor, s_pUnderDevelopmentPath, nullptr);
    m_pWhat = "plays the notes that it hears";
}

tIOConfig const* const* CNoteFinderSynthShell::GetIOConfigList() const
{
    // The first input bus is empty and the second, the side chain, is mono. Both the layout and
    // the list are static because the caller receives pointers to them; nullptr ends the list.
    static constexpr tIOConfig kMono = { 4, 2, { kBusNone, kBusMono }, 1, { kBusMono } };
    static constexpr tIOConfig const* kList[] = { &kMono, nullptr };
    return kList;
}
long CNoteFinderSynthShell::GetNumControllers() const { return kNumParams; }

long CNoteFinderSynthShell::OnSetup()
{
    // The engine writes a single output channel, so other layouts are refused before anything is
    // made.
    if (NumOutputChannels() != 1)
        return kErrLayout;
    AddControllers(kParams);
    // Has to precede MakeEngine, which reads the downsampling from its controller.
    ResetAllControllersToDefaultValue();
    MakeEngine();
    TakeEngine(); // nothing plays yet
    return 0;
}

void CNoteFinderSynthShell::MakeEngine()
{
    // Remembered so that OnIdle can tell when the controller has moved away from the newest
    // engine.
    m_lDownSampling = long(CtrlValue(kDownSampling));
    m_Engines.Publish(std::make_unique<TEngine const>(new CNoteFinderSynth(GetSampleRate(), this, m_lDownSampling)));
}
void CNoteFinderSynthShell::TakeEngine()
{
    // m_pActive only borrows the engine, which stays owned by the unique_ptr inside m_Engines.
    // After the setup this belongs to the audio thread, at the start of a block.
    TEngine const* const pEngine = m_Engines.TakeNew();
    m_pActive = pEngine ? pEngine->get() : nullptr;
}

void CNoteFinderSynthShell::OnIdle()
{
    // Engines that the audio thread has given back are deleted here, away from audio processing.
    // However often the menu changed since the last call, at most one new engine is made, for the
    // latest value.
    m_Engines.DeleteReturned();
    if (long(CtrlValue(kDownSampling)) != m_lDownSampling)
        MakeEngine();
}

// A note that lives on can't need more partials than a new one
void CNoteFinderSynthShell::ControlChange(long lIndex)
{
    // With 4 partials for new notes, a living value of 6 is lowered to 4. This happens whichever
    // of the two was moved. It can only hit 3, 4 or 5, which the menu for living notes has too.
    // Equal values pass, so a repeated call changes nothing.
    CCTRLController* const pLiving = GetController(kLivingPartials);
    if ((lIndex == kPartials || lIndex == kLivingPartials) && pLiving && pLiving->GetValue() > CtrlValue(kPartials))
        pLiving->SetValue(CtrlValue(kPartials));
    else if (lIndex == kAge)
        GetController(kAge)->SetPresetValue(std::round(CtrlValue(kAge)));
}

TNoteFinderSynthSettings CNoteFinderSynthShell::Settings() const
{
    // The values are floats, so switches, counts and menu choices are rounded rather than cut off.
    const auto whole = [this](int i) { return std::lround(m_vEngine[i]); };
    TNoteFinderSynthSettings s;
    s.m_bAnalyses = whole(kAnalysis) != 0;
    s.m_bPlays = whole(kResynthesis) != 0;
    s.m_fDelay = m_vEngine[kDelay];
    s.m_fThreshold = m_vEngine[kThreshold];
    s.m_lAge = whole(kAge);
    s.m_lSecondChance = whole(kSecondChance);
    s.m_fAveraging = m_vEngine[kAveraging];
    s.m_lPartials = whole(kPartials);
    s.m_lLivingPartials = whole(kLivingPartials);
    // The events mode adds one kind per step: 1 is note-ons, 2 adds note-offs and 3 adds pressure.
    s.m_bNoteOns = whole(kEvents) > 0;
    s.m_bNoteOffs = whole(kEvents) > 1;
    s.m_bPressure = whole(kEvents) > 2;
    return s;
}

// Any change sends the complete settings. That is cheap enough to repeat, as the engine resets its
// finder only when the analysis or event switches differ.
void CNoteFinderSynthShell::ControllerChange(CCTRLController*) { m_pActive.Get()->Set(Settings()); }

void CNoteFinderSynthShell::OnExecute(TProcessInfo* pInfo)
{
    // A new engine starts with default settings, in which analysis and sound are off, so it needs
    // the present ones before its first block.
    if (m_Engines.HasNew()) {
        TakeEngine();
        m_pActive.Get()->Set(Settings());
    }
    m_pActive.Get()->Process(pInfo);
    // Keeps the peak across blocks until GetMaxNumUsedVoices is called with bReset, which sets it
    // back to -1.
    m_lMostVoices = std::max(m_lMostVoices.Get(), m_pActive.Get()->GetNumVoicesInUse());
}

// An engine still waiting in m_Engines needs no reset, since its constructor has done one.
void CNoteFinderSynthShell::OnReset() { m_pActive.Get()->Reset(); }
}

CPlugInShell* NewInstanceCNoteFinderSynthShell() { return new CNoteFinderSynthShell; }
