// Passes its input through and shows a host every kind of parameter, with the texts and rules that plug-ins use
#include "framework/PlugInShell.h"
#include "framework/ProcessInfo.h"
#include "params/CTRLMenu.h"
#include "params/LinkRules.h"
#include "params/StringMappers.h"
#include "params/SyncControllers.h"
#include "params/CTRLMIDICtrlSelect.h"
#include <algorithm>

// Builds an effect whose 34 parameters have no influence on the samples that OnExecute copies. The
// base class drives it: TrySetup makes room for GetNumControllers controllers and calls OnSetup,
// and blocks reach OnExecute only after that has succeeded. OnSetup first adds the rows of
// kParams, then four controllers built by hand, then the rules that tie some of them together, and
// at last sets the presets. Rules look controllers up by index, so this order has to stay.
inline namespace vxdsp {

using C = CCTRLController;
using S = CCTRLMIDICtrlSelect;

namespace {
// Indices into the base class's list of controllers. They start at 1, so kNumParams is 35 for 34
// parameters and nothing here fills slot 0; DoControlChange skips empty slots. New entries belong
// before kNumParams.
enum EParam : int {
    kNumbers = 1, kLinear, kTwoLinear, kLog, kPoly, kPoly2, kSquare, kVolume, kPoints, kRenard, kTable,
    kTempo, kSync, kTime, kRate, kLfo,
    kChoices, kMenu, kOnOff, kReset, kNote, kRootNote, kMIDI, kAdapting, kText,
    kTexts, kPercent, kHertz, kSignificant, kCurve, kPrefix, kKey, kDecibel, kFix, kNumParams
};
} // namespace

// The row of kMenu refers to this array instead of listing its entries itself.
static constexpr TParamEntry kModes[] = { { "Clean" }, { "Warm" }, { "Hard" } };

// Each row names its own index, so rows may stand in another order than EParam. In linear rows the
// range divided by the positions gives the step: 24 dB / 48 is 0.5 dB, and 1.99 / 199 is 0.01. A
// finish function gets the controller and replaces its string mapper or its formatter, which
// changes the text and leaves the row's range alone.
static constexpr TParamRow kParams[] = {
    // index       kind                  name             short      unit   min   max     positions preset format
    { kNumbers,    EParamKind::Plain,     "Numbers",       nullptr,   "",    0,    0,      0,    0 },
    { kLinear,     EParamKind::Linear,    "Linear",        "Lin",     "dB",  -12,  12,     48,   0,     "%f", { .plus = true, .neutral = 0 } },
    { kTwoLinear,  EParamKind::TwoLinear, "Two Linear",    "2Lin",    "ms",  0,    200,    100,  20,    "%f", { .breakValue = 20, .breakPosition = 40 } },
    { kLog,        EParamKind::Log,       "Logarithmic",   "Log",     "Hz",  20,   20000,  1000, 1000,  "%.0f", { .digits = 3 } },
    { kPoly,       EParamKind::Poly,      "Power",         "Pow",     "ms",  0,    5000,   200,  100,   "#4.1", { .exponent = 4, .linearShare = 0.1f } },
    { kPoly2,      EParamKind::Poly2,     "Two-sided",     "2Sided",  "ms",  1,    5000,   100,  0,     "#3.2", { .digits = 2, .exponent = 3, .reverseNegative = true } },
    { kSquare,     EParamKind::Square,    "Square",        "Sqr",     "%",   0,    100,    100,  25,    "%.0f" },
    { kVolume,     EParamKind::Volume,    "Volume",        "Vol",     "dB",  0,    0,      0,    0,     "%f", { .scale = { -144, -96, -60, -30, -12, -6, 6 } } },
    { kPoints,     EParamKind::Points,    "Points",        "Points",  "%",   0,    0,      0,    50,    "#3.2", { .points = { { 0, 0 }, { 25, 50 }, { 50, 75 }, { 115, 100 } } } },
    { kRenard,     EParamKind::Renard,    "Preferred",     "Pref",    "kHz", 2.5f, 20,     0,    20,    "%f", { .special = "None", .specialValue = 20, .series = 1 } },
    { kTempo,      EParamKind::Plain,     "Tempo",         nullptr,   "",    0,    0,      0,    0 },
    { kSync,       EParamKind::Sync,      "Sync Mode",     "Sync",    "",    0,    0,      0,    0,     "%f", { .path = "Tempo" } },
    { kTime,       EParamKind::PolySync,  "Time",          "Time",    "ms",  5,    2000,   250,  500,   "#4.1", { .path = "Tempo", .exponent = 2 } },
    { kLfo,        EParamKind::SyncLfo,   "LFO Rate",      "LFO",     "Hz",  0.1f, 20,     100,  1,     "%.2f", { .digits = 3, .path = "Tempo" } },
    { kChoices,    EParamKind::Plain,     "Choices",       nullptr,   "",    0,    0,      0,    0 },
    { kMenu,       EParamKind::Menu,      "Mode",          "Mode",    "",    0,    0,      0,    1,     "%f", { .softMute = true, .sharedMenu = kModes } },
    { kOnOff,      EParamKind::OnOff,     "On",            "On",      "",    0,    0,      0,    1 },
    { kReset,      EParamKind::Menu,      "Reset",         "Reset",   "",    0,    0,      0,    0,     "%f", { .menu = { { "-" }, { "Reset" } } } },
    { kNote,       EParamKind::Note,      "Note",          "Note",    "",    0,    0,      0,    9 },
    { kRootNote,   EParamKind::RootNote,  "Root Note",     "Root",    "",    0,    0,      0,    0 },
    { kMIDI,       EParamKind::MIDICtrl,  "Controller",    "Ctrl",    "",    0,    0,      0,    1,     "%f", { .midiSet = S::kAllGroups } },
    { kTexts,      EParamKind::Plain,     "Texts",         nullptr,   "",    0,    0,      0,    0 },
    { kPercent,    EParamKind::Linear,    "Percentage",    "Perc",    "",    -1,   1,      200,  0.5f,  "%.0f",
        { .finish = [](C& c) { c.m_pStringMapper = std::make_unique<CCTRLMapperDisplayPercentage>(&c); } } },
    { kHertz,      EParamKind::Linear,    "Hertz",         "Hz",      "",    0,    1,      100,  0.5f,  "%f",
        { .finish = [](C& c) {
            // The mapper has to be in place before the next two lines, which reach it through the
            // controller. The parameter itself still runs from 0 to 1; only the mapper is told of
            // 20 to 20000.
            c.m_pStringMapper = std::make_unique<CCTRLMapperLogRangeDisplay>(&c);
            c.m_pStringMapper->SetMinRepresentationValue(20.0f);
            c.m_pStringMapper->SetMaxRepresentationValue(20000.0f);
        } } },
    { kSignificant, EParamKind::Log,      "Significant",   "Sig",     "Hz",  0.01f, 1e6f,  800,  1500,  "%f",
        { .finish = [](C& c) { c.m_pStringMapper = std::make_unique<CCTRLMapperFloatDisplay>(&c); } } },
    { kCurve,      EParamKind::Linear,    "Curve",         "Curve",   "",    0,    10,     100,  5,     "%f",
        { .finish = [](C& c) {
            // Static, so that the arrays outlive this call if the mapper keeps the pointers. They
            // belong together by position: 0 goes with 1, 5 with 2 and 10 with 10. The count of 3
            // below has to fit both.
            static constexpr float kValues[] = { 0, 5, 10 }, kShown[] = { 1, 2, 10 };
            c.m_pStringMapper = std::make_unique<CCTRLMapperInterpolator>(&c, kValues, kShown, 3, "%.1f");
        } } },
    { kPrefix,     EParamKind::Log,       "Prefix",        "Prefix",  "Hz",  1,    100000, 500,  1500,  "%f",
        { .finish = [](C& c) { c.m_pFormatter = std::make_unique<CCTRLPrefixNumberFormatter>("Hz", 1.0f, 3); } } },
    { kKey,        EParamKind::Linear,    "Key",           "Key",     "",    0,    127,    127,  60,    "%f",
        { .finish = [](C& c) { c.m_pFormatter = std::make_unique<CCTRLNoteNumberFormatter>(true); } } },
    { kDecibel,    EParamKind::Linear,    "Decibel",       "Decibel", "",    0.01f, 2,     199,  1,     "%f",
        { .finish = [](C& c) { c.m_pFormatter = std::make_unique<CCTRLDecibelNumberFormatter>(1.0f); } } },
    { kFix,        EParamKind::Fix,       "Fix",           "Fix",     "",    0,    0,      0,    42 },
};

namespace {
// Has no fields: the parameters live in the base class's controllers, and what the base class does
// to the output, such as gain and soft mute, comes after OnExecute.
class CParameterTestShell final : public CPlugInShell
{
public:
    // Without a menu name GetMenuName falls back on GetName. The full name has 14 characters, so a
    // buffer of 15 bytes gets it and one of 14 gets "ParTest".
    CParameterTestShell() : CPlugInShell("Parameter Test", "ParTest", nullptr, 0)
    {
        // With no flags set, GetPlugInType answers that this is an effect.
        SetPluginInfo(EPlugInID(32764), 0, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "for testing hosts: parameters of every kind";
    }

    // Runs inside a setting operation, with a list of empty slots even after a failed attempt. Any
    // result but 0 ends the set-up and becomes its status.
    long OnSetup() override
    {
        AddControllers(kParams);
        // Parameters that a table row can't describe
        AddController(kTable, 1000.0f, CCTRLTable::CreateTestOscTable(this, GetSampleRate()));
        // Only the outer controller gets the slot kRate. The linear one inside it covers 0 to 20
        // Hz in 200 positions, steps of 0.1 Hz.
        AddController(kRate, 2.0f,
                      new CCTRLSync(new CCTRLLinear("Rate", "Rate", "Hz", 0.0f, 20.0f, 200, this, false, "%f", 0), 0,
                                    nullptr, 1.0f, true, false));
        // Does by hand what .path does in the rows, so the controller has to be added before.
        GetController(kRate)->m_pPath = "Tempo";
        // Held in a local pointer until its three selections are named, because the move into
        // AddController leaves the pointer null.
        auto pAdapting = std::make_unique<CCTRLMenuAutoAdapt>("Adapting", "Adapt", "", 3, this, 0, 2, "%g bits", "%g");
        pAdapting->SetSelectionName(0, "16 bits", "16", nullptr, 16.0f, false);
        pAdapting->SetSelectionName(1, "24 bits", "24", nullptr, 24.0f, false);
        pAdapting->SetSelectionName(2, "Other", nullptr, nullptr, -1.0f, false);
        pAdapting->EnableSelection(2, false, false);
        // The preset is the number given with a selection, not its index: 24 stands for selection
        // 1.
        AddController(kAdapting, 24.0f, std::move(pAdapting));
        AddController(kText, 0.0f, new CCTRLText("Text", "Text", "", this, "Piano"));

        // Both controllers must exist by now, since they are looked up here, and both must be
        // registered before the rule is moved away.
        auto pSync = std::make_unique<CDEPHandlePolySync>(this, kSync);
        pSync->RegisterPolySync(GetController(kTime));
        pSync->RegisterPolySync(GetController(kRate));
        NewDependency(std::move(pSync));
        NewDependency(std::make_unique<CDEPAutoOff>(this, kReset, 0.0f, true));
        NewDependency(std::make_unique<CDEPEnableUnlessValueX>(this, kOnOff, kMenu, 0.0f));
        // Comes last, so that controllers from the table and those added by hand all get their
        // presets.
        ResetAllControllersToDefaultValue();
        return 0;
    }

    // PlayBlock calls this only if HasBus0 has found a buffer for every channel of the first
    // busses, so the pointers need no check here.
    void OnExecute(TProcessInfo* pInfo) override
    {
        // The smaller count keeps both arrays within their bounds: with 2 inputs and 1 output only
        // channel 0 is copied. Where the host uses one buffer for input and output, the sound is
        // already in place.
        for (long c = 0; c < std::min(NumInputChannels(), NumOutputChannels()); ++c)
            if (pInfo->m_ppInputs[c] != pInfo->m_ppOutputs[c])
                std::copy_n(pInfo->m_ppInputs[c], pInfo->m_lFrames, pInfo->m_ppOutputs[c]);
    }
    // Nothing to clear, since no sound is kept from one block to the next.
    void OnReset() override {}
    // TrySetup sizes the list by this before OnSetup runs, so it must exceed the highest index in
    // use.
    long GetNumControllers() const override { return kNumParams; }
};
} // namespace
}

// The only way to the class from outside, as its namespace is unnamed. The caller owns the new
// object.
CPlugInShell* NewInstanceCParameterTestShell() { return new CParameterTestShell; }
