// An LFO and an envelope that turn controllers, or knobs of other plug-ins
#include "dsp/oscillators/envelopes/SegEnv.h"
#include "dsp/oscillators/modulation/PolyLfo.h"
#include "midi/DEPFaderEventLearn.h"
#include "midi/HeldNotes.h"
#include "midi/MidiEffectProperties.h"
#include "midi/MidiPlugInShell.h"
#include "midi/Neutral.h"
#include "midi/RecentValues.h"
#include "params/DEPMIDICtrlLearn.h"
#include "params/LinkRules.h"
#include "params/StringMappers.h"
#include "params/SyncControllers.h"
#include "platform/AlignedBuffer.h"
#include "platform/MusicalContext.h"
#include <climits>
#include <cmath>

inline namespace vxdsp {

using C = CCTRLController;
using S = CCTRLMIDICtrlSelect;

namespace {
// SetTimes reaches the four times as kDelay + 0 to 3, so kDelay, kAttack, kHold and kRelease must
// stay next to each other in this order. 26 has no parameter.
enum EModulatorParam : int {
    kLfoOn = 1, kEnvOn, kSync, kShape, kSymmetry, kRate, kEnvToRate, kEnvToAmp, kLfoSteps, kSmoothing, kLfoTrigger,
    kEnvTrigger, kDelay, kAttack, kHold, kRelease, kEnvSteps, kLfoLevel, kLfoTo, kEnvLevel, kEnvTo, kChannel,
    kSimilarity, kLfoOffset, kEnvOffset, kEnvSync = 27, kPhase, kNumParams
};
// The order matters: the numbers are those in the menu of kShape, they pick from kWaves in
// SetShape, and the tests for shapes with steps rely on triangle and sine coming first.
enum ELfoShape : int { kTriangleShape, kSineShape, kPulseShape, kRandomShape };
} // namespace

// The usual note values and one more before them, for rates and for times
static constexpr long kNotes = CNoteValues::kNumDefault + 1;
namespace {
// Puts one entry before the usual note values. Each table is a static local of the function that
// returns it, so it is built at the first call and the pointers in the parameter rows stay valid.
struct TNoteTable
{
    explicit TNoteTable(tSyncEntryData const& first)
    {
        m_a[0] = first;
        std::copy_n(CNoteValues::s_aDefault, kNotes - 1, m_a + 1);
    }
    tSyncEntryData m_a[kNotes];
};
} // namespace
static tSyncEntryData const* RateNotes()
{
    static const TNoteTable s_Table({ 1.0f / 128, "1/128" });
    return s_Table.m_a;
}
static tSyncEntryData const* TimeNotes()
{
    static const TNoteTable s_Table({ 0.0f, "0" });
    return s_Table.m_a;
}

static void ShowPercent(C& c) { c.m_pStringMapper = std::make_unique<CCTRLMapperDisplayPercentage>(&c); }

// The two lists number their choices differently: 0 is "Free" for the LFO but "Multi" for the
// envelope, and 1 is "Multi" for the one and "Single" for the other. A number from one parameter
// must not be compared with names of the other.
enum ELfoTrigger : int { kLfoFree, kLfoByEachNote, kLfoByFirstNote };
enum EEnvTrigger : int { kEnvByEachNote, kEnvByFirstNote, kEnvByLfo };
static constexpr TParamEntry kTriggers[] = { { "Single (First NoteOn)", kLfoByFirstNote, "Single" },
                                             { "Multi (Any NoteOn)", kLfoByEachNote, "Multi" },
                                             { "Free", kLfoFree, "Free" } };
static constexpr TParamEntry kEnvTriggers[] = { { "Single (First NoteOn)", kEnvByFirstNote, "Single" },
                                                { "Multi (Any NoteOn)", kEnvByEachNote, "Multi" },
                                                { "LFO", kEnvByLfo, "LFO" } };
// Channels count from 1 here and from 0 in m_iChannel. "Auto" is -1, so tests for a chosen channel
// ask for 1 or more.
static constexpr TParamEntry kChannels[] = {
    { "Auto", -1 }, { "1", 1 }, { "2", 2 }, { "3", 3 }, { "4", 4 }, { "5", 5 }, { "6", 6 }, { "7", 7 }, { "8", 8 },
    { "9", 9 }, { "10", 10 }, { "11", 11 }, { "12", 12 }, { "13", 13 }, { "14", 14 }, { "15", 15 }, { "16", 16 }
};

static constexpr long kTargets = S::kPlayedGroups | S::kGroupPedals | S::kGroupPitchBend | S::kGroupLearnParameter;

// The highest position of both step parameters means no steps at all, 100 for the LFO and 101 for
// the envelope. RunSlice and OnGetProperty test for these numbers, so they have to change
// together.
static constexpr TParamRow kParams[] = {
    // index     kind                   name                   short              unit  min    max   positions preset format
    { kLfoOn,      EParamKind::OnOff,     "LFO On/Off",          "LFO On",          "",   0,     0,    0,        0,    "%f", { .flags = C::kFlagSwitch } },
    { kEnvOn,      EParamKind::OnOff,     "ENV On/Off",          "ENV On",          "",   0,     0,    0,        0,    "%f", { .flags = C::kFlagSwitch } },
    { kChannel,    EParamKind::Menu,      "MIDI Channel",        "MIDI Channel",    "",   0,     0,    0,        -1,   "%f", { .flags = C::kFlagUnrestricted | C::kFlagTakenOver, .sharedMenu = kChannels } },
    { kSync,       EParamKind::OnOff,     "Sync",                "Sync",            "",   0,     0,    0,        0,    "%f", { .flags = C::kFlagSwitch, .path = "LFO" } },
    { kLfoTrigger, EParamKind::Menu,      "Trigger",             "Trigger",         "",   0,     0,    0,        0,    "%f", { .path = "LFO", .sharedMenu = kTriggers } },
    { kEnvTrigger, EParamKind::Menu,      "Trigger",             "Trigger",         "",   0,     0,    0,        0,    "%f", { .path = "ENV", .sharedMenu = kEnvTriggers } },
    { kShape,      EParamKind::Menu,      "Shape",               "Shape",           "",   0,     0,    0,        0,    "%f",
        { .path = "LFO", .menu = { { "Triangle", 0, "Tri" }, { "Sine", 1, "Sine" }, { "Pulse", 2, "Pulse" }, { "Random", 3, "Rnd" } } } },
    { kSymmetry,   EParamKind::Linear,    "Symmetry",            "Symmetry",        "",   -1,    1,    200,      0,    "%f", { .path = "LFO" } },
    { kSimilarity, EParamKind::Linear,    "Random Similarity",   "Similarity",      "",   0,     1,    100,      0,    "%f", { .path = "LFO" } },
    { kEnvToRate,  EParamKind::Linear,    "ENV to LFO Rate",     "ENV to LFO Rate", "%",  -100,  100,  200,      0 },
    { kEnvToAmp,   EParamKind::Linear,    "ENV to LFO Amp",      "ENV to LFO Amp",  "%",  -100,  100,  200,      0 },
    { kLfoSteps,   EParamKind::TwoLinear, "Steps per LFO Cycle", "Steps",           "",   2,     100,  45,       100,  "%f", { .special = "∞", .specialValue = 100, .breakValue = 32, .breakPosition = 30 } },
    { kSmoothing,  EParamKind::Linear,    "Smoothing",           "Smoothing",       "",   0,     1,    100,      0,    "%f", { .path = "LFO" } },
    { kLfoLevel,   EParamKind::Linear,    "Output Level",        "Level",           "%",  0,     1,    100,      0.5f, "%.0f", { .path = "LFO", .finish = ShowPercent } },
    { kPhase,      EParamKind::Linear,    "Trigger Phase",       "TrigPhase",       "",   0,     1,    100,      0,    "%f", { .flags = C::kFlagUnrestricted, .path = "LFO" } },
    { kLfoOffset,  EParamKind::Linear,    "Output Offset",       "Offset",          "%",  -127,  127,  254,      0,    "%.1f", { .flags = C::kFlagSymmetric, .path = "LFO", .finish = ShowPercent } },
    { kEnvSteps,   EParamKind::Linear,    "Steps per ENV pass",  "Steps",           "",   2,     101,  99,       101,  "%f", { .special = "∞", .specialValue = 101 } },
    { kLfoTo,      EParamKind::MIDICtrl,  "LFO To",              "LFO To",          "",   0,     0,    0,        -1,   "%f", { .flags = C::kFlagTakenOver, .midiSet = kTargets, .volumeAndPan = true } },
    { kEnvTo,      EParamKind::MIDICtrl,  "ENV To",              "ENV To",          "",   0,     0,    0,        -1,   "%f", { .flags = C::kFlagTakenOver, .midiSet = kTargets, .volumeAndPan = true } },
    { kEnvOffset,  EParamKind::Linear,    "Output Offset",       "Offset",          "%",  -127,  127,  254,      0,    "%.1f", { .flags = C::kFlagSymmetric, .path = "ENV", .finish = ShowPercent } },
    { kEnvLevel,   EParamKind::Linear,    "Output Level",        "Level",           "%",  0,     1,    100,      0.5f, "%.0f", { .path = "ENV", .finish = ShowPercent } },
    { kEnvSync,    EParamKind::OnOff,     "Sync",                "ENV Sync",        "",   0,     0,    0,        0,    "%f", { .flags = C::kFlagSwitch, .path = "ENV" } },
};

// A function and not a row in kParams, because OnConvertLegacyAutomation builds the same parameter
// without the longer note table to read old positions.
static TParamRow RateRow(tSyncEntryData const* pNotes, long lNotes)
{
    return { kRate,
             EParamKind::PolySync,
             "Rate",
             "Rate",
             "Hz",
             0.01f,
             100.0f,
             132,
             1.0f,
             "#3.2f",
             { .digits = 2,
               .path = "LFO",
               .exponent = 4,
               .linearShare = 0.0125f,
               .notes = lNotes,
               .noteTable = pNotes,
               .notesBackwards = true } };
}
static TParamRow TimeRow(int iIndex, char const* pName, float fPreset)
{
    return {
        iIndex,
        EParamKind::PolySync,
        pName,
        pName,
        "ms",
        0.0f,
        10000.0f,
        127,
        fPreset,
        "#3.2f",
        { .digits = 2, .path = "ENV", .exponent = 4, .linearShare = 0.005f, .notes = kNotes, .noteTable = TimeNotes() }
    };
}

namespace {
// Runs both generators in slices of kSlice frames and sends at most one value per target and
// slice, plus one when the target's own controller comes in. ProcessMidi takes slices and events
// in order of time, and a note may call Trigger, which lets a new slice begin with it. RunSlice
// works out m_fLfo and m_fEnv, Modulated puts them together with what came in, and Send leaves out
// what the target already has. The targets follow the parameters through Aim, which also brings
// back the controller that is let go.
class CMidiModulationShell final : public CMidiPlugInShell
{
public:
    CMidiModulationShell() : CMidiPlugInShell("Modulator", "Modulator", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(309), kHasEditor | kMidiEffect, "", nullptr);
        m_pWhat = "LFO and envelope that move MIDI controllers";
    }
    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kShape, kRate }; }
    bool SupportsEditorViewControllers() override { return true; }
    int GetFaderEventDictCount() const override { return 2; }
    void GetSyncCtrlIDs(std::vector<int>& vIDs) override { vIDs = { kSync, kEnvSync }; }

    long OnSetup() override;
    void ControlChange(long lIndex) override;
    void EngineChange(long lIndex, float fValue) override;
    void OnReset() override;
    void ProcessMidi(CMidiEventQueue& in, CMidiEventQueue& out, long lPosition, long lFrames) override;
    bool SetFaderEventDict(int iSlot, __KolxDictionary const* pDictionary) override
    {
        CMidiPlugInShell::SetFaderEventDict(iSlot, pDictionary); // first: the host may answer to the rule at once
        return !m_pFaderLearn || m_pFaderLearn->HandleInfoDict(iSlot, pDictionary);
    }
    void OnIdle() override;
    void UserIdle() override;
    void const* OnGetProperty(void const* pID) override;
    void const* GetPropertyInfo(void const* pID) override
    {
        // Relies on the property numbers from kLfoGraph to kEnvDuration being consecutive.
        const long lID = VXPropertyIDCpp(pID).GetMainID();
        return lID >= kLfoGraph && lID <= kEnvDuration ? VXPlugInUserDataCpp_PropertyInfo(false, true)
                                                       : CMidiPlugInShell::GetPropertyInfo(pID);
    }
    CStoredSetting MakeSetting() override;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override
    {
        if (!CMidiPlugInShell::OnSetSettings(pBlob, lSize, lFlags))
            return false;
        LoadFaderEventDicts(CStoredSetting(pBlob, lSize));
        return true;
    }
    bool CheckCompatibility(tSetHeader const& header, std::vector<TConvertAutoParam>* pConversions) override;
    using CMidiPlugInShell::CheckCompatibility;
    bool OnConvertLegacyAutomation(std::vector<TConvertAutoEvent>& vIn, std::vector<TConvertAutoEvent>& vOut,
                                   void const*, long) override;

private:
    using enum Modulator::EProperty;
    // At 48000 Hz a slice lasts 5.3 ms, which makes about 188 values per second. A smaller number
    // means finer movement and more MIDI events.
    static constexpr long kSlice = 256; // frames for which a value holds
    // Arrays of this size are indexed by the number of the target, so each use checks the range
    // first. Targets beyond it have neither a last input nor a last sent value.
    static constexpr int kGraphPoints = 512, kInputs = S::kPitchBend + 1;

    // Bends and knobs count to 16383, other targets to 127
    static bool IsFine(int iKind) { return iKind == S::kPitchBend || iKind == S::kLearned; }
    int LastInput(int iKind) const { return iKind >= 0 && iKind < kInputs ? m_aiInput[iKind] : -1; }

    CCTRLPolySync* Synced(int iIndex) const { return static_cast<CCTRLPolySync*>(GetController(iIndex)); }
    // Only triangle and sine can be cut into steps.
    bool IsStepped() const { return CtrlValue(kShape) <= float(kSineShape); }
    void SetShape();
    void SetTimes(CMusicalContext const& context);
    void StartLfo();
    void StartEnv();
    void Trigger(long lTime);
    float CyclesSinceTop(float fPhase) const;
    float StepValue(float fStepsPerCycle, float fFrom);
    void RunSlice(CMidiEventQueue& out, long lTime);
    void Aim(CMidiEventQueue& out, int& iTarget, int iOther, int iKind, long lTime);
    int Modulated(int iTarget, bool bLfo, bool bEnv) const;
    bool IsNews(int iTarget, int iValue);
    void SetValue(TEvent& event, int iTarget, int iValue) const;
    void Send(CMidiEventQueue& out, int iTarget, bool bLfo, bool bEnv, long lTime);
    void SendAll(CMidiEventQueue& out, long lTime);
    bool TakeInput(CMidiEventQueue& out, TEvent const& event);

    CDEPMIDICtrlLearn* m_pLearn = nullptr;
    CDEPFaderEventLearn* m_pFaderLearn = nullptr;

    // The audio thread's
    std::unique_ptr<CProcData> m_pProcData;
    std::unique_ptr<CPolyLfo> m_pLfo;
    std::unique_ptr<CSegEnv> m_pEnv;
    CAlignedBuffer<float> m_LfoOut, m_EnvOut;
    long m_lNextSlice = -1;                // the time of the next value; -1: with the next block
    long m_lLfoAhead = 0, m_lEnvAhead = 0; // frames that they have already run beyond that time
    float m_fLfo = 0.0f, m_fEnv = 0.0f;    // the LFO with the envelope's share
    int m_iLfoStep = -1;                   // -1: the next one begins at once
    float m_fSinceEnvStep = 0.0f;          // frames
    long m_lSinceEnvStart = 0;             // frames that it has run
    int m_iHeld = 0, m_iChannel = 0;
    uint8_t m_uPort = 0;
    bool m_bLfo = false, m_bEnv = false, m_bChannelChosen = false;
    int m_iLfoTarget = S::kOff, m_iEnvTarget = S::kOff;
    int m_aiInput[kInputs]; // the last value of every kind that came in, whatever was aimed at; -1: none
    int m_aiSent[kInputs];  // what last went out to a target: value << 4 | channel; -1: nothing yet, INT_MAX: unknown

    CRecentValues<16> m_LfoRecent, m_EnvRecent;
    TShared<float> m_fRate{ 1.0f }, m_fEnvMs{ 3000.0f };
    float m_fToldRate = 1.0f, m_fToldEnvMs = 3000.0f; // last told to editors
    float m_fPassMs = 0.0f;                           // the envelope without its delay; the audio thread's
    TShared<bool> m_bGraphChanged{ true };
};
} // namespace

long CMidiModulationShell::OnSetup()
{
    std::fill(m_aiInput, std::end(m_aiInput), -1);
    std::fill(m_aiSent, std::end(m_aiSent), -1);
    // The generators come before the parameters: EngineChange hands values on to m_pLfo without a
    // test for null.
    m_pProcData = std::make_unique<CProcData>(kSlice, GetSampleRate(), 16L);
    const size_t uValues = size_t(m_pProcData->m_lNumControlBlocks);
    m_LfoOut.Allocate(uValues);
    m_EnvOut.Allocate(uValues);
    m_pLfo = std::make_unique<CPolyLfo>(*m_pProcData, false);
    m_pLfo->SetOutput(0, m_LfoOut.data());
    // The envelope's output is the LFO's modulation input, one buffer for both. That is why
    // RunSlice has to run the envelope first, and why it clears the buffer when the envelope is
    // off.
    m_pLfo->SetModulation(0, m_EnvOut.data());
    m_pEnv = std::make_unique<CSegEnv>(*m_pProcData, 5);
    m_pEnv->SetOutput(0, m_EnvOut.data());
    m_pEnv->SetStopMode(CSegEnv::kIgnoreStop);
    // Five levels bound four segments: delay stays at 0, attack rises to 1, hold stays at 1,
    // release falls back to 0. SetTimes gives the segments 1 to 4 their lengths.
    for (long i : { 2, 3 })
        m_pEnv->SetLevel(i, 1.0f);
    for (long i : { 0, 1, 4 })
        m_pEnv->SetLevel(i, 0.0f);

    AddControllers(kParams);
    const TParamRow aTimes[] = { RateRow(RateNotes(), kNotes), TimeRow(kDelay, "Delay", 0.0f),
                                 TimeRow(kAttack, "Attack", 1000.0f), TimeRow(kHold, "Hold", 1000.0f),
                                 TimeRow(kRelease, "Release", 1000.0f) };
    AddControllers(aTimes);
    auto pLearn = std::make_unique<CDEPMIDICtrlLearn>(this);
    auto pFaderLearn = std::make_unique<CDEPFaderEventLearn>(this, true);
    for (int i : { kLfoTo, kEnvTo }) {
        pLearn->RegisterMIDICtrlSelect(static_cast<S*>(GetController(i)));
        // Slot 0 is the LFO's and slot 1 the envelope's, as Send expects.
        pFaderLearn->RegisterMIDICtrlSelect(static_cast<S*>(GetController(i)), i == kEnvTo);
    }
    m_pLearn = pLearn.get();
    m_pFaderLearn = pFaderLearn.get();
    NewDependency(std::move(pLearn));
    NewDependency(std::move(pFaderLearn));
    // One switch syncs the rate, the other one all four times of the envelope.
    auto pSync = std::make_unique<CDEPHandlePolySync>(this, long(kSync)),
         pEnvSync = std::make_unique<CDEPHandlePolySync>(this, long(kEnvSync));
    pSync->RegisterPolySync(GetController(kRate));
    for (int i : { kDelay, kAttack, kHold, kRelease })
        pEnvSync->RegisterPolySync(GetController(i));
    NewDependency(std::move(pSync));
    NewDependency(std::move(pEnvSync));
    SetNeedPermanentProcess(true);
    ResetAllControllersToDefaultValue();
    return 0;
}

void CMidiModulationShell::ControlChange(long lIndex)
{
    if (lIndex == kSync || lIndex == kEnvSync)
        AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
    // For other changes UserIdle asks the LFO. The steps are laid over the wave only when the
    // graph is drawn, so the LFO can't know of them.
    if (lIndex == kLfoSteps || lIndex == kPhase)
        m_bGraphChanged = true;
    if (lIndex != kShape)
        return;
    const int iShape = int(CtrlValue(kShape));
    // Steps go with triangle and sine, smoothing with pulse and random. Random has similarity in
    // place of symmetry.
    SetControllerHidden(kLfoSteps, iShape > kSineShape);
    SetControllerHidden(kSmoothing, iShape <= kSineShape);
    SetControllerHidden(kSymmetry, iShape == kRandomShape);
    SetControllerHidden(kSimilarity, iShape != kRandomShape);
    AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
}

void CMidiModulationShell::SetShape()
{
    static constexpr long kWaves[] = { CPolyLfo::kTriangle, CPolyLfo::kSine, CPolyLfo::kBipolarSquare,
                                       CPolyLfo::kSmoothRandom };
    const int iShape = int(CtrlValue(kShape));
    const float fSymmetry = CtrlValue(kSymmetry), fSmoothing = CtrlValue(kSmoothing);
    m_pLfo->SetWave(kWaves[iShape & 3]);
    // The LFO has a single setting for three things: similarity for random, symmetry for pulse,
    // and symmetry with its sign reversed for triangle and sine.
    m_pLfo->SetAsymmetry(iShape == kRandomShape  ? CtrlValue(kSimilarity)
                         : iShape == kPulseShape ? fSymmetry
                                                 : -fSymmetry);
    // Random maps smoothing from 0 to 1 evenly onto -1 to 1. Pulse reaches 0 already at 0.1 and
    // uses the rest for the upper half: 0.05 gives -0.5 and 0.55 gives 0.5. Triangle and sine
    // ignore smoothing.
    m_pLfo->SetCurve(iShape <= kSineShape     ? 0.0f
                     : iShape == kRandomShape ? 2.0f * fSmoothing - 1.0f
                     : fSmoothing < 0.1f      ? fSmoothing / 0.1f - 1.0f
                                              : (fSmoothing - 0.1f) / 0.9f);
}

void CMidiModulationShell::EngineChange(long lIndex, float fValue)
{
    switch (lIndex) {
    // These four go through SetShape together, because what symmetry, similarity and smoothing do
    // depends on the shape.
    case kShape:
    case kSymmetry:
    case kSimilarity:
    case kSmoothing: SetShape(); break;
    case kEnvToRate: m_pLfo->SetRateModDepth(0.01f * fValue); break;
    case kPhase: m_pLfo->SetStartPhase(fValue); break;
    }
}

void CMidiModulationShell::OnReset()
{
    CMidiPlugInShell::OnReset();
    m_pLfo->Reset();
    m_pLfo->RandomSeed();
    StartLfo();
    m_pEnv->Reset();
    m_lNextSlice = -1;
    m_lEnvAhead = 0;
    m_fEnv = m_fLfo = 0.0f;
    m_iHeld = 0;
    // INT_MAX differs from everything that IsNews can compute, so the next value goes out even if
    // it is the same as before. It isn't negative either, so Aim still knows that the target was
    // moved and owes it a neutral value. With -1 that would be lost.
    for (int& iSent : m_aiSent) // the instrument may have forgotten them
        if (iSent >= 0)
            iSent = INT_MAX;
}

// Sets the LFO's rate and the envelope's times, in every block: tempo and parameters may have changed
void CMidiModulationShell::SetTimes(CMusicalContext const& context)
{
    // The tempo comes in thousandths of a beat per minute: 120000 is 120, and a whole note lasts
    // 240000 / 120 = 2000 ms. A bar of 3/4 is then 1500 ms. The lower limit of 1 keeps a missing
    // tempo from dividing by zero.
    const float fWhole = 240000.0f / std::max(float(context.lTempo) * 0.001f, 1.0f),
                fBar = fWhole * float(context.lNumerator) / float(context.lDenominator);
    const float fRate = CtrlValue(kRate);
    // Type 0 is a plain number in Hz, 1 counts bars, others count whole notes. A quarter at 120
    // beats is 0.25 * 2000 = 500 ms, so the rate becomes 2 Hz. With a period of 0 the last rate
    // stays, because there is nothing to divide by.
    const long lType = Synced(kRate)->GetValueType(fRate);
    const float fPeriod = fRate * (lType == 1 ? fBar : fWhole);
    if (lType == 0 || fPeriod > 0.0f) // else there is no note value yet
        m_fRate = lType == 0 ? fRate : 1000.0f / fPeriod;
    m_pLfo->SetRate(m_fRate);
    m_pEnv->SetWholeNoteDuration(fWhole);
    m_pEnv->SetBarDuration(fBar);
    float fSum = 0.0f, fDelay = 0.0f;
    for (int i = 1; i <= 4; ++i) {
        const float fTime = CtrlValue(kDelay + i - 1);
        const long lKind = Synced(kDelay + i - 1)->GetValueType(fTime);
        // The envelope numbers the note kinds the other way round: 1 becomes 2 and 2 becomes 1,
        // while 0 stays 0 for milliseconds.
        m_pEnv->SetTime(i, fTime, lKind == 0 ? 0 : 3 - lKind);
        fSum += lKind == 0 ? fTime : fTime * (lKind == 1 ? fBar : fWhole);
        if (i == 1)
            fDelay = fSum;
    }
    // The sum with the delay is shown to editors and tells when the LFO may start the envelope
    // again. The one without it is what RunSlice divides into steps, so the delay doesn't make
    // them longer.
    m_fEnvMs = fSum;
    m_fPassMs = fSum - fDelay;
}

void CMidiModulationShell::StartLfo()
{
    m_pLfo->Start();
    // No step has this number, so the next slice takes a new value even if the wave is in the same
    // step as before.
    m_iLfoStep = -1;
    m_lLfoAhead = 0;
}

void CMidiModulationShell::StartEnv()
{
    m_pEnv->Start();
    // Longer than a step, so the next slice takes the envelope's value at once and doesn't wait
    // for the step at hand to end.
    m_fSinceEnvStep = 1e9f;
    m_lEnvAhead = m_lSinceEnvStart = 0;
}

// Called for a note-on after it has been counted in m_iHeld, so a count of 1 means that no other
// key was down. A free LFO and an envelope that follows the LFO aren't touched.
void CMidiModulationShell::Trigger(long lTime)
{
    const int iLfo = int(CtrlValue(kLfoTrigger)), iEnv = int(CtrlValue(kEnvTrigger));
    const bool bLfo = m_bLfo && (iLfo == kLfoByEachNote || (iLfo == kLfoByFirstNote && m_iHeld == 1)),
               bEnv = m_bEnv && (iEnv == kEnvByEachNote || (iEnv == kEnvByFirstNote && m_iHeld == 1));
    if (!bLfo && !bEnv)
        return;
    // The values begin with the note, before it is sent. Both were run to the end of the slice at hand.
    m_lLfoAhead += m_lNextSlice - lTime;
    m_lEnvAhead += m_lNextSlice - lTime;
    // Say slices began at 0 and 256 and a note comes at 300. Both generators have run up to 512,
    // so both are 212 frames ahead of the new slice at 300. One that starts again sets its lead
    // back to 0. The other one runs only 256 - 212 = 44 frames in that slice and stands at 556,
    // just where the slice ends. The leads must therefore be added before StartLfo and StartEnv
    // clear them.
    m_lNextSlice = lTime;
    if (bLfo)
        StartLfo();
    if (bEnv)
        StartEnv();
}

// The part of a triangle's or sine's cycle since its top, 0 to below 1. The LFO's own phase begins where the wave rises
// through the middle.
float CMidiModulationShell::CyclesSinceTop(float fPhase) const
{
    // The top lies at a quarter of the cycle with symmetry 0, at its begin with -1 and at its half
    // with 1. With symmetry 0 a phase of 0.1 gives -0.15, which the floor below turns into 0.85.
    const float f = fPhase - 0.25f * (1.0f + CtrlValue(kSymmetry));
    return f - std::floor(f);
}

// The wave's value where the newest step has begun. The LFO was just run from fFrom on.
float CMidiModulationShell::StepValue(float fStepsPerCycle, float fFrom)
{
    // Measures how much of the cycle the slice covered, plus 1 if it went past the top, and how
    // far the wave is beyond the begin of its step. From 0.48 to 0.52 with 10 steps, the step
    // began at 0.5, so 0.02 of 0.04 have passed since.
    const float fTo = CyclesSinceTop(m_pLfo->GetPhase()), fSlice = fTo - fFrom + (fTo < fFrom ? 1.0f : 0.0f),
                fSinceStep = fTo - float(int(fTo * fStepsPerCycle)) / fStepsPerCycle;
    const long lValues = m_pProcData->m_lNumSubBlocks;
    // In that example the value comes from the middle of the slice. A step that began before the
    // slice, as after a start, gives the first value, and so does an LFO that didn't run.
    const float fAt = fSlice > 0.0f ? std::clamp(1.0f - fSinceStep / fSlice, 0.0f, 1.0f) : 0.0f;
    // A step that begins right at the end would point one behind the last value, hence the limit.
    return m_LfoOut[size_t(std::min(std::lround(fAt * float(lValues)), lValues - 1))];
}

void CMidiModulationShell::RunSlice(CMidiEventQueue& out, long lTime)
{
    // A generator that is ahead keeps its values until the slice gets past them
    const long lEnvFrames = kSlice - std::exchange(m_lEnvAhead, 0), lLfoFrames = kSlice - std::exchange(m_lLfoAhead, 0);
    // Zeros and not old values, because the LFO reads this buffer for its rate.
    if (!m_bEnv) {
        m_EnvOut.Clear();
    } else if (lEnvFrames > 0) {
        m_pProcData->BeginBlock(lEnvFrames, lTime);
        m_pEnv->Process();
        float* const pEnd = m_EnvOut.begin() + m_pProcData->m_lNumSubBlocks;
        std::fill(pEnd, m_EnvOut.end(), pEnd[-1]); // the LFO may run for longer
    }
    // Read before the LFO runs: StepValue needs to know where the slice began.
    const float fFrom = CyclesSinceTop(m_pLfo->GetPhase());
    // No frames are left if a second note at the same time has moved the slice back to its begin.
    // A generator that wasn't started again then keeps the output it has.
    const bool bRunLfo = m_bLfo && lLfoFrames > 0;
    if (bRunLfo) {
        m_pProcData->BeginBlock(lLfoFrames, lTime);
        m_pLfo->Process();
    }
    // A cycle starts the envelope with its slice, so that one of the same length is over when the next cycle begins,
    // give or take the steps that it is made of
    m_lSinceEnvStart += lEnvFrames;
    // The envelope isn't cut short by a fast LFO: a new cycle starts it only if it is at rest or
    // has run for its whole length. 3000 ms at 48000 Hz are 144000 frames, and both sides are
    // multiplied out to avoid a division.
    if (bRunLfo && m_bEnv && CtrlValue(kEnvTrigger) == float(kEnvByLfo) && m_pLfo->m_lCycleStartIndex >= 0 &&
        (!m_pEnv->GetSignal() || float(m_lSinceEnvStart) * 1000.0f >= m_fEnvMs * GetSampleRate())) {
        StartEnv();
        // Runs the slice again from its begin, so that the new envelope replaces the values of the
        // old one in the buffer.
        m_pProcData->BeginBlock(kSlice, lTime);
        m_pEnv->Process();
        // StartEnv has set this to 0, but the slice just run counts already.
        m_lSinceEnvStart = kSlice;
    }

    const float fSteps = CtrlValue(kEnvSteps);
    m_fSinceEnvStep += float(lEnvFrames);
    // Without steps there is a new value in each slice. With 10 steps and 3000 ms, a step is 300
    // ms or 14400 frames at 48000 Hz. As this is checked once per slice, the change comes after 57
    // slices, which are 14592 frames.
    if (fSteps > 100.0f || m_fSinceEnvStep * 1000.0f >= m_fPassMs * GetSampleRate() / fSteps) {
        // The highest value of the slice, so that a peak shorter than the slice still shows.
        m_fEnv = m_bEnv ? *std::max_element(m_EnvOut.begin(), m_EnvOut.end()) : 0.0f;
        m_fSinceEnvStep = 0.0f;
    }
    // With steps, m_fLfo changes only when the number of the step does, and is held in between.
    // The envelope's share is a factor on it: at -100 % a full envelope silences the LFO, at 100 %
    // it doubles the swing, and Modulated cuts off what goes too far.
    const float fLfoSteps = CtrlValue(kLfoSteps);
    const bool bSteps = IsStepped() && fLfoSteps < 100.0f;
    const int iStep = bSteps ? int(CyclesSinceTop(m_pLfo->GetPhase()) * fLfoSteps) : -1;
    if (!m_bLfo)
        m_fLfo = 0.0f;
    else if (std::exchange(m_iLfoStep, iStep) != iStep || !bSteps)
        m_fLfo = (bSteps ? StepValue(fLfoSteps, fFrom) : m_LfoOut[0]) * (1.0f + 0.01f * m_fEnv * CtrlValue(kEnvToAmp));
    // In bypass the generators still move on, so that they are in the right place when it ends.
    if (IsProcessing())
        SendAll(out, lTime);
}

int CMidiModulationShell::Modulated(int iTarget, bool bLfo, bool bEnv) const
{
    const bool bFine = IsFine(iTarget);
    const int iIn = LastInput(iTarget);
    // Without any input so far, a bend is taken to rest in the middle and everything else at 0.
    const float fMax = bFine ? 16383.0f : 127.0f, fIn = float(iIn >= 0 ? iIn : iTarget == S::kPitchBend ? 8192 : 0);
    float f = fIn, fOffset = 0.0f;
    if (bLfo) {
        const float fLevel = CtrlValue(kLfoLevel);
        // The LFO takes the place of a part of the input. At level 0.5 with 100 coming in, the
        // value swings between 50 and 63.5 + 50, rounded to 114. At level 1 the input no longer
        // counts.
        f = std::round(fMax * fLevel * 0.5f * (m_fLfo + 1.0f) + (1.0f - fLevel) * fIn);
        fOffset += CtrlValue(kLfoOffset);
    }
    if (bEnv) {
        // The envelope adds to what is there and takes nothing away from it: 127 at level 0.5 and
        // full height add 64.
        f += std::round(fMax * CtrlValue(kEnvLevel) * m_fEnv);
        fOffset += CtrlValue(kEnvOffset);
    }
    // Offsets are given in steps of 127. For fine targets each one counts 129, so that 127 becomes
    // the full 16383. The offsets of both generators add up before the limits apply.
    return int(std::clamp(f + (bFine ? 129.0f : 1.0f) * fOffset, 0.0f, fMax));
}

// Whether a value differs from the last one that went to a target, from either generator
bool CMidiModulationShell::IsNews(int iTarget, int iValue)
{
    if (iTarget < 0 || iTarget >= kInputs)
        return true;
    // The channel is part of it, so that the same value on another channel counts as new: 100 on
    // channel index 2 is 1602. The last value is replaced even if the event then isn't sent.
    const int i = iValue << 4 | m_iChannel;
    return std::exchange(m_aiSent[iTarget], i) != i;
}

void CMidiModulationShell::Send(CMidiEventQueue& out, int iTarget, bool bLfo, bool bEnv, long lTime)
{
    // Editors get 7 bits for all targets, and they get values that aren't sent, too, since the
    // test for news comes later.
    const int i = Modulated(iTarget, bLfo, bEnv), iShown = IsFine(iTarget) ? i >> 7 : i;
    if (bLfo)
        m_LfoRecent.Add(iShown);
    if (bEnv)
        m_EnvRecent.Add(iShown);
    TEvent event;
    if (iTarget == S::kLearned) { // always: the user may have moved the knob
        // If both generators aim at the same knob, the LFO's slot stands for them.
        if (!GetFaderEventPrototype(bLfo ? 0 : 1, &event))
            return;
        event.m_fFaderValue = float(i) / 16383.0f;
    } else if (!IsNews(iTarget, i) || !MakeNeutral(iTarget, lTime, event)) {
        // MakeNeutral tells whether the target has events at all, and "Off" ends here. SetValue
        // then replaces the neutral value.
        return;
    } else {
        SetValue(event, iTarget, i);
    }
    event.m_lTime = lTime;
    event.m_uPort = m_uPort;
    out.In(event, false);
}

void CMidiModulationShell::SetValue(TEvent& event, int iTarget, int i) const
{
    if (iTarget == S::kPitchBend)
        event.SetMidi1Message(0xE0, i & 127, i >> 7);
    else if (iTarget == S::kAftertouch)
        event.SetMidi1Message(0xD0, i, 0);
    else
        event.SetMidi1Message(0xB0, iTarget, i);
    event.status |= uint8_t(m_iChannel);
}

// One event where both aim at the same
void CMidiModulationShell::SendAll(CMidiEventQueue& out, long lTime)
{
    // Two learned targets have the same number even if they are different knobs, so the slots have
    // to be compared as well. Two separate events for one target would overwrite each other in
    // every slice.
    const bool bSame = m_bLfo && m_bEnv && m_iLfoTarget == m_iEnvTarget && m_iLfoTarget != S::kOff &&
                       (m_iLfoTarget != S::kLearned || HasSameFaderTarget(0, 1));
    if (m_bLfo)
        Send(out, m_iLfoTarget, true, bSame, lTime);
    if (m_bEnv && !bSame)
        Send(out, m_iEnvTarget, false, true, lTime);
}

// A new target, or none: the old one gets back what came in last, or its neutral value (volume, pan and expression
// always), unless the other generator still turns it
void CMidiModulationShell::Aim(CMidiEventQueue& out, int& iTarget, int iOther, int iKind, long lTime)
{
    if (iKind == iTarget)
        return;
    const bool bPlain = iTarget == S::kVolume || iTarget == S::kPan || iTarget == 11;
    // Nothing is owed to a target that never got a value or that the other generator still moves.
    // This uses m_iChannel, so a change of channel has to let go of the targets first.
    if (TEvent event; iTarget >= 0 && iTarget < kInputs && iTarget != iOther && m_aiSent[iTarget] >= 0 &&
                      MakeNeutral(iTarget, lTime, event)) {
        if (const int i = LastInput(iTarget); i >= 0 && !bPlain)
            SetValue(event, iTarget, i);
        event.status |= uint8_t(m_iChannel);
        event.m_uPort = m_uPort;
        out.In(event, false);
        // Marks the debt as paid. Without it the same target could be brought back twice.
        m_aiSent[iTarget] = -1;
    }
    iTarget = iKind;
}

// Keeps the value that came in. True if the LFO or the envelope turns the same controller: then the value goes out with
// their share.
bool CMidiModulationShell::TakeInput(CMidiEventQueue& out, TEvent const& event)
{
    const uint8_t uKind = event.Kind();
    if (uKind != 0xB0 && uKind != 0xD0 && uKind != 0xE0)
        return false;
    // With "Auto", values go out on the channel that last sent a controller, pressure or bend.
    // With a chosen channel, events of the others are neither kept nor changed.
    const int iChannel = int(CtrlValue(kChannel));
    if (iChannel < 1)
        m_iChannel = event.Channel();
    else if (event.Channel() != iChannel - 1)
        return false;
    const int iKind = uKind == 0xB0 ? event.GetData1() : uKind == 0xD0 ? int(S::kAftertouch) : int(S::kPitchBend);
    // Bends are put together from both bytes, low 7 bits first, and so count up to 16383, like
    // IsFine says.
    const int iValue = uKind == 0xB0   ? event.GetData2()
                       : uKind == 0xD0 ? event.GetData1()
                                       : event.GetData1() | event.GetData2() << 7;
    if (iKind < 0 || iKind >= kInputs) // no controller has such a number
        return false;
    m_aiInput[iKind] = iValue;
    const bool bOurs = m_iLfoTarget == iKind || m_iEnvTarget == iKind;
    // Sends at the time of the event and doesn't wait for the next slice, so that a turned
    // controller is heard at once. The caller then holds back the original, which would undo the
    // modulation.
    if (bOurs)
        SendAll(out, event.m_lTime);
    return bOurs;
}

void CMidiModulationShell::ProcessMidi(CMidiEventQueue& in, CMidiEventQueue& out, long lPosition, long lFrames)
{
    const bool bLfo = CtrlValue(kLfoOn) != 0.0f, bEnv = CtrlValue(kEnvOn) != 0.0f;
    // m_bLfo and m_bEnv still have the state of the last block here. Switching the LFO on starts
    // it, while an envelope that is switched on waits for its trigger.
    if (bLfo && !m_bLfo)
        StartLfo();
    if (!bEnv && m_bEnv) {
        m_pEnv->Reset();
        m_fEnv = 0.0f;
    }
    m_bLfo = bLfo;
    m_bEnv = bEnv;
    // The LFO comes first, and the envelope's call already sees its new target. If the LFO leaves
    // a controller that the envelope keeps, no neutral value is sent in between.
    const auto aim = [&](int iLfo, int iEnv) {
        Aim(out, m_iLfoTarget, m_iEnvTarget, iLfo, lPosition);
        Aim(out, m_iEnvTarget, m_iLfoTarget, iEnv, lPosition);
    };
    const int iChosen = int(CtrlValue(kChannel)), iChannel = std::max(iChosen, 1) - 1;
    // The exchange stands first so that it happens in every block. The condition also holds in the
    // one block after a return to "Auto", which sets the channel back to 0. From then on TakeInput
    // chooses it, and this must not interfere.
    if ((std::exchange(m_bChannelChosen, iChosen >= 1) || iChosen >= 1) && iChannel != m_iChannel) {
        aim(S::kOff, S::kOff); // the old channel gets back what it had
        m_iChannel = iChannel;
    }
    // While the user is still learning a target, there is none.
    const auto aimOf = [this](bool bOn, int iParam) { // bypassed, both run on
        const int i = bOn && IsProcessing() ? int(CtrlValue(iParam)) : int(S::kOff);
        return i == S::kLearnParameter || i == S::kLearnMIDI ? int(S::kOff) : i;
    };
    aim(aimOf(bLfo, kLfoTo), aimOf(bEnv, kEnvTo));
    SetTimes(CMusicalContext(lPosition, lFrames, GetSampleRate()));    // editors show them, whatever is on
    // Slices may reach past the end of a block: with blocks of 64 frames, one begins in every
    // fourth block. So the next one is due between now and kSlice frames from now. Anything else,
    // also the -1 after a reset, lets it begin with the block.
    if (m_lNextSlice < lPosition || m_lNextSlice > lPosition + kSlice) // the host has jumped
        m_lNextSlice = lPosition;

    // Runs the slices that begin before lEnd. The time moves on even if both generators are off,
    // so that it doesn't fall behind.
    const auto runTo = [&](long lEnd) {
        for (; m_lNextSlice < lEnd; m_lNextSlice += kSlice)
            if (m_bLfo || m_bEnv)
                RunSlice(out, m_lNextSlice);
    };
    for (TEvent event; in.Out(event, true) == CMidiEventQueue::kDone;) {
        // Events outside the block, as after a jump, count all the same, but the generators don't run up to them
        const long lTime = std::clamp(event.m_lTime, lPosition, lPosition + lFrames);
        // Brings the values up to the event, so that what goes out stays in order of time.
        runTo(lTime);
        m_pLearn->HandleMidiEvent(event);
        m_uPort = event.m_uPort;
        if (IsNoteOn(event)) {
            // Counted before Trigger, which looks for the first key.
            ++m_iHeld;
            Trigger(lTime);
            // Runs the slice that Trigger has moved to the note, so that its value is queued
            // before the note is. Without the extra frame that slice would come only after it.
            runTo(std::min(lTime + 1, lPosition + lFrames));
        } else if (IsNoteOff(event)) {
            // An end without a beginning, as after a reset, must not push the count below 0, or
            // the next first note would not be seen as one.
            m_iHeld = std::max(m_iHeld - 1, 0);
        }
        if (!TakeInput(out, event)) // bypassed, nothing is aimed at
            out.In(event, false);
    }
    runTo(lPosition + lFrames);
}

void CMidiModulationShell::OnIdle()
{
    CMidiPlugInShell::OnIdle();
    m_pLearn->HandleIdle();
    m_pFaderLearn->HandleIdle();
}

void CMidiModulationShell::UserIdle()
{
    // Before OnSetup there is no LFO to ask.
    if (!IsSetUp())
        return;
    const auto tell = [this](long lProperty) { BroadcastPropertyChange(MakePropertyID(lProperty), nullptr, false); };
    if (m_bGraphChanged.Take() || m_pLfo->IsGraphDirty())
        tell(kLfoGraph);
    if (m_LfoRecent.HasNews())
        tell(kLfoValues);
    if (m_EnvRecent.HasNews())
        tell(kEnvValues);
    // Reads the shared value once, so that what is compared is also what is remembered. The audio
    // thread may change it in between.
    if (const float f = m_fRate; std::exchange(m_fToldRate, f) != f)
        tell(kLfoRate);
    if (const float f = m_fEnvMs; std::exchange(m_fToldEnvMs, f) != f)
        tell(kEnvDuration);
}

void const* CMidiModulationShell::OnGetProperty(void const* pID)
{
    const auto list = [](auto& recent) {
        const auto pValues = KolxAdopt(__KolxArray::CreateMutable());
        recent.Take([&](int i) { pValues->Append(KolxAdopt(KolxNumberWithLong(i)).Get()); });
        return VXPlugInUserDataCpp_Array(pValues.Get());
    };
    switch (VXPropertyIDCpp(pID).GetMainID()) {
    case kLfoGraph: {
        float af[kGraphPoints] = {};
        const bool bRandom = CtrlValue(kShape) == float(kRandomShape);
        // Two cycles from the trigger phase on, so that editors see the wave as a note starts it.
        // Random is drawn from 0.
        m_pLfo->GetGraphData(af, kGraphPoints, 2.0f, 12.0f, bRandom ? 0.0f : CtrlValue(kPhase));
        if (const float fSteps = CtrlValue(kLfoSteps); IsStepped() && fSteps < 100.0f) {
            const auto stepAt = [&](int i) { // as they are heard
                const float f = CtrlValue(kPhase) + 2.0f * float(i) / float(kGraphPoints);
                return int(CyclesSinceTop(f) * fSteps);
            };
            // Each step keeps the value of its first point. A cycle has 256 points, so 8 steps are
            // 32 points wide. Going upwards matters: the point before already has the value of its
            // step.
            for (int i = 1; i < kGraphPoints; ++i)
                if (stepAt(i) == stepAt(i - 1))
                    af[i] = af[i - 1];
        }
        return VXPlugInUserDataCpp_Data(af, sizeof af);
    }
    case kLfoValues: return list(m_LfoRecent);
    case kEnvValues: return list(m_EnvRecent);
    case kLfoRate: return KolxLend(KolxNumberWithFloat(m_fRate));
    case kEnvDuration: return KolxLend(KolxNumberWithFloat(m_fEnvMs));
    default: return CMidiPlugInShell::OnGetProperty(pID);
    }
}

CStoredSetting CMidiModulationShell::MakeSetting()
{
    CStoredSetting setting = PlainSetting(CStoredSetting::kMissing);
    // Two slots, so this part always takes 64 bytes, with targets or zeros.
    AddFaderEventDicts(setting, true);
    return setting;
}

// Older settings had one note value less for rates
bool CMidiModulationShell::CheckCompatibility(tSetHeader const& header, std::vector<TConvertAutoParam>* pConversions)
{
    if (!CheckCompatibility(header))
        return false;
    // Asks for the conversion of Rate below, with the 132 positions that it had then.
    if (pConversions && header.count < 27)
        pConversions->push_back({ kRate, 132, true });
    return true;
}

bool CMidiModulationShell::OnConvertLegacyAutomation(std::vector<TConvertAutoEvent>& vIn,
                                                     std::vector<TConvertAutoEvent>& vOut, void const*, long)
{
    const std::unique_ptr<C> pOld = MakeController(RateRow(nullptr, 0), this);
    // The old parameter must be synced like the present one, since the same position means a note
    // value in one case and a number in Hz in the other.
    static_cast<CCTRLPolySync*>(pOld.get())->SetSync(Synced(kRate)->IsSynced(), false);
    long lLast = -1;
    // Each position becomes a value in the old table and then the position of that value in the
    // new one. Events without a counterpart are dropped, and so are those that land on the
    // position of the one before.
    for (TConvertAutoEvent event : vIn) {
        float fValue;
        if (!pOld->MapFaderPosToValue(event.position, fValue) ||
            !GetController(kRate)->MapValueToFaderPos(fValue, event.position) ||
            std::exchange(lLast, event.position) == event.position)
            continue;
        event.index = kRate;
        event.flags = 0;
        vOut.push_back(event);
    }
    return true;
}
}

CPlugInShell* NewInstanceCMidiModulationShell() { return new CMidiModulationShell; }
