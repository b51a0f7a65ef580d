/*
 * Holds the tables that describe Brisk FX's parameters and turns them into controllers of the
 * shell. Each row gives a parameter's number, texts, range and preset, and groups of rows are
 * added under a heading with a common name prefix. AddModuleParams and AddLaneParams have to run
 * before AddPadParams, because the target menus built there take their entries' names from
 * controllers that must already exist. The step modulators share one set of rows, repeated at a
 * fixed distance in numbers.
 */
#include "loops/multifx/BriskFXParams.h"
#include "framework/PlugInShell.h"
#include "loops/multifx/FilterKnobs.h"
#include "loops/multifx/OutputLevelDisplay.h"
#include "loops/multifx/ParamDisplays.h"
#include "params/CTRLMenu.h"
#include <array>
#include <cstdio>

inline namespace vxdsp {

using C = CCTRLController;

namespace Brisk {
static constexpr int kTaken = C::kFlagTakenOver, kUnseen = C::kFlagTakenOver | C::kFlagHidden;

static void ShowReverbTime(C& c)
{
    // The last quarter of the travel is kept for the long times: 0 shows 200 ms, 0.75 shows 5000
    // ms and 1 shows 20000 ms.
    static constexpr float kValues[] = { 0.0f, 0.75f, 1.0f }, kMilliseconds[] = { 200.0f, 5000.0f, 20000.0f };
    c.m_pStringMapper = std::make_unique<CCTRLMapperInterpolator>(&c, kValues, kMilliseconds, 3, "%4.0f");
}
static void ShowOutput(C& c) { c.m_pStringMapper = std::make_unique<COutputLevelDisplay>(&c, 1.3f); }

static constexpr TParamEntry kDelayModes[] = { { "LP" }, { "BP" }, { "HP" }, { "LP+LoCut" } };
// The values are SchroederReverbMode
static constexpr TParamEntry kReverbModes[] = { { "Default", 0 }, { "Room", 1 },  { "Hall", 2 },
                                                { "Ambience", 3 }, { "Chamber", 4 }, { "Plate", 5 },
                                                { "Space", 8 },   { "Spring", 6 }, { "Reverse", 7 } };
// Step lengths in whole notes: the numerator, and thousandths of the denominator; 3.008 is 3/8
static constexpr TParamEntry kRates[] = {
    { "1/1", 1.001f },   { "1/2d", 3.004f },  { "1/1t", 2.003f },  { "1/2", 1.002f },    { "1/4d", 3.008f },
    { "1/2t", 1.003f },  { "1/4", 1.004f },   { "1/8d", 3.016f },  { "1/4t", 1.006f },   { "1/8", 1.008f },
    { "1/16d", 3.032f }, { "1/8t", 1.012f },  { "1/16", 1.016f },  { "1/32d", 3.064f },  { "1/16t", 1.024f },
    { "1/32", 1.032f },  { "1/64d", 3.128f }, { "1/32t", 1.048f }, { "1/64", 1.064f },   { "1/128d", 3.256f },
    { "1/64t", 1.096f }, { "1/128", 1.128f },
};

using enum EParamKind;
static constexpr TParamMore kPercent = { .finish = ShowRange<0, 100> }, kDelayTime = {
    .digits = 2, .flags = kTaken, .exponent = 4, .linearShare = 0.02f, .notes = 31, .synced = true
};

// Modulation targets that have no knob are hidden parameters
static constexpr TParamRow kTargetsOnly[] = {
    { kGateMix, Linear, "Gate Mix", "Gate Mix", "%", 0, 1, 1000, 0, "#3.1f", { .flags = kUnseen } },
    { kGateAdd, Linear, "Gate Add", "Gate Add", "%", 0, 1, 1000, 0, "#3.1f", { .flags = kUnseen } },
    { kPan,     Linear, "Pan",      "Pan",      "%", 0, 1, 1000, 0, "#3.1f", { .flags = kUnseen } },
    { kNone,    Linear, "None",     "None",     "",  0, 1, 100,  0, "%f",    { .flags = kUnseen } },
};
// A row reads: number, kind, name, short name, unit, lowest value, highest value, number of steps
// between them, preset, text format and extras. Num Steps, for instance, goes from 1 to 128 in 127
// steps, so it stops on whole numbers. The order of rows is free of the numbers: Mix comes second
// here, yet it is number 8.
static constexpr TParamRow kFilter[] = {
    { kFilterOn,        OnOff,  "On",        "On",   "",  0, 0, 0,    0 },
    { kFilterMix,       Linear, "Mix",       "Mix",  "%", 0, 1, 1000, 1,    "#3.1f", kPercent },
    { kFilterType,      Menu,   "Type",      "Type", "",  0, 0, 0,    0,    "%f",    { .flags = kTaken, .sharedMenu = kFilterTypes, .finish = DisableLines } },
    { kFilterCutoff,    Linear, "Cutoff",    "Cut",  "",  0, 1, 1000, 0.5f, "#3.0f" },
    { kFilterResonance, Linear, "Resonance", "Res",  "%", 0, 1, 1000, 0,    "#3.1f" },
};
static constexpr TParamRow kDistortion[] = {
    { kDistortionOn, OnOff,  "On",      "On",      "",  0, 0, 0,    0 },
    { kExciter,      Linear, "Exciter", "Exciter", "%", 0, 1, 1000, 0, "#3.1f", kPercent },
    { kDirt,         Linear, "Dirt",    "Dirt",    "%", 0, 1, 1000, 0, "#3.1f", kPercent },
};
// Feedback ends at 0.95, so the value stays below a loop gain of 1; the Delay module's own
// Feedback does reach 1.
static constexpr TParamRow kModFX[] = {
    { kModFXOn,       OnOff,  "On",       "On",     "",   0, 0,     0,    0 },
    { kModFXMix,      Linear, "Mix",      "Mix",    "%",  0, 1,     1000, 0.5f, "#3.1f", kPercent },
    { kModFXDelay,    Linear, "Delay",    "Delay",  "ms", 0, 1,     1000, 0.5f, "#3.2f", { .finish = ShowRange<0.1, 30> } },
    { kModFXRate,     Linear, "Rate",     "Rate",   "Hz", 0, 1,     1000, 0.1f, "%f",    { .finish = ShowModFXRate } },
    { kModFXDepth,    Linear, "Depth",    "Depth",  "%",  0, 1,     1000, 0.5f, "#3.1f", kPercent },
    { kModFXFeedback, Linear, "Feedback", "F-back", "%",  0, 0.95f, 1000, 0,    "#3.1f", kPercent },
};
static constexpr TParamRow kDelay[] = {
    { kDelayOn,       OnOff,    "On",       "On",    "",   0,  0,    0,    0 },
    { kDelayMix,      Linear,   "Mix",      "Mix",   "%",  0,  1,    1000, 0.5f,  "#3.1f", kPercent },
    { kDelayFeedback, Linear,   "Feedback", "Fback", "%",  0,  1,    1000, 0,     "#3.1f", kPercent },
    { kDelayLeft,     PolySync, "L Rate",   "LRate", "ms", 42, 6000, 1000, 0.25f, "#3.2f", kDelayTime },
    { kDelayRight,    PolySync, "R Rate",   "RRate", "ms", 42, 6000, 1000, 0.25f, "#3.2f", kDelayTime },
    { kDelaySync,     OnOff,    "Sync",     "Sync",  "",   0,  0,    0,    1,     "%f",    { .flags = kTaken } },
    { kDelayMode,     Menu,     "Mode",     "Mode",  "",   0,  0,    0,    0,     "%f",    { .flags = kTaken, .sharedMenu = kDelayModes } },
    { kDelayCutoff,   Linear,   "Cutoff",   "Cut",   "",   0,  1,    1000, 0.5f,  "#3.0f", { .finish = ShowHertz } },
};
// Time is stored as a position from 0 to 1, and ShowReverbTime only supplies its text in
// milliseconds. Mode stores the value from kReverbModes and not the place in the menu: Space is
// seventh in the list but stands for 8, so the list can be rearranged without changing what
// settings mean.
static constexpr TParamRow kReverb[] = {
    { kReverbOn,   OnOff,  "On",   "On",   "",   0, 0, 0,    0 },
    { kReverbMix,  Linear, "Mix",  "Mix",  "%",  0, 1, 1000, 0.5f, "#3.1f", kPercent },
    { kReverbTime, Linear, "Time", "Time", "ms", 0, 1, 1000, 0.5f, "#3.1f", { .flags = kTaken, .finish = ShowReverbTime } },
    { kReverbMode, Menu,   "Mode", "Mode", "",   0, 0, 0,    0,    "%f",    { .flags = kTaken, .sharedMenu = kReverbModes } },
};
// Input Gain holds decibels itself, from -30 to 30, while Output holds 0 to 1 and gets its
// decibels only in ShowOutput.
static constexpr TParamRow kMaster[] = {
    { kMix,       Linear, "Mix",        "Mix",     "%",  0,   1,  1000, 1,     "#3.1f", kPercent },
    { kOutput,    Linear, "Output",     "Output",  "dB", 0,   1,  1000, 0.77f, "%f",    { .finish = ShowOutput } },
    { kInputGain, Linear, "Input Gain", "In Gain", "dB", -30, 30, 1000, 0,     "#3.1f" },
};

// One entry per heading, in the order in which the controllers are added. m_pName titles the
// heading; the prefixes go with the names of the rows, so the filter's title can be longer than
// its prefix.
static constexpr struct
{
    int m_iHeading;
    char const *m_pName, *m_pPrefix, *m_pShortPrefix;
    std::span<TParamRow const> m_Rows;
} kModules[] = {
    { kFilterHeading, "Multimode Filter", "Filter", "Filt", kFilter },
    { kDistortionHeading, "Distortion", "Distortion", "Dist", kDistortion },
    { kModFXHeading, "Mod FX", "Mod FX", "MFX", kModFX },
    { kDelayHeading, "Delay", "Delay", "Delay", kDelay },
    { kReverbHeading, "Reverb", "Reverb", "Rev", kReverb },
    { kMasterHeading, "Master", "Master", "Mast", kMaster },
};

// The targets without a knob are added with no heading or prefix. For each module the heading's
// controller goes in before its rows, and the offset 0 leaves the rows' numbers as they are in
// EParam.
void AddModuleParams(CPlugInShell& shell)
{
    shell.AddControllers(kTargetsOnly);
    for (auto const& module : kModules) {
        shell.AddController(module.m_iHeading, 0.0f, std::make_unique<C>(module.m_pName, &shell));
        shell.AddControllers(module.m_Rows, 0, module.m_pPrefix, module.m_pShortPrefix);
    }
}

// A step modulator. AddPadParams adds the menu of its target, once all targets exist.
static constexpr TParamRow kLane[] = {
    { kLaneOn,       OnOff,  "On",            "On",       "",       0,     0,      0,    0,      "%f",    { .flags = kTaken } },
    { kDepth,        Linear, "Depth",         "Depth",    "%",      -1,    1,      1000, 0,      "#3.1f", { .flags = C::kFlagSymmetric, .finish = ShowRange<-100, 100> } },
    { kSync,         OnOff,  "Sync",          "Snc",      "",       0,     0,      0,    1,      "%f",    { .flags = kUnseen } },
    { kRate,         Menu,   "Rate",          "Rate",     "",       0,     0,      0,    1.016f, "%f",    { .flags = kTaken, .sharedMenu = kRates } },
    { kSwing,        Linear, "Swing",         "Swing",    "%",      0,     0.999f, 999,  0,      "#3.1f", { .finish = ShowRange<50, 99.9> } },
    { kAttack,       Linear, "Attack",        "Att",      "%",      0,     1,      1000, 0,      "#3.1f", kPercent },
    { kAttackCurve,  Linear, "Attack Curve",  "AttCurve", "",       -0.5f, 0.5f,   1000, 0,      "#3.3f", { .flags = kTaken } },
    { kHold,         Linear, "Hold",          "Hold",     "%",      0,     1,      1000, 0.5f,   "#3.1f", kPercent },
    { kRelease,      Linear, "Release",       "Rel",      "%",      0,     1,      1000, 0.25f,  "#3.1f", kPercent },
    { kReleaseCurve, Linear, "Release Curve", "RelCurve", "",       -0.5f, 0.5f,   1000, 0,      "#3.3f", { .flags = kTaken } },
    { kNumSteps,     Linear, "Num Steps",     "NSteps",   " steps", 1,     128,    127,  16,     "%f",    { .flags = C::kFlagPlayedChoice | kTaken } },
};
// Each row is a template for 128 parameters: its number is that of step 1, and AddLaneParams fills
// in the names. By these presets a step has full value and full length, with no tie and no rest.
static constexpr TParamRow kStep[] = {
    { kStepValue,  Linear, "Value",  "", "%", 0, 1, 1000, 1, "#3.1f", kPercent },
    { kStepTie,    OnOff,  "Tie",    "", "",  0, 0, 0,    0, "%f",    { .flags = kTaken } },
    { kStepLength, Linear, "Length", "", "%", 0, 1, 1000, 1, "#3.1f", { .flags = kTaken, .finish = ShowRange<0, 100> } },
    { kStepRest,   OnOff,  "Rest",   "", "",  0, 0, 0,    0, "%f",    { .flags = kTaken } },
};
static constexpr struct
{
    char const *m_pName, *m_pPrefix, *m_pShortPrefix;
} kLaneNames[kLanes] = { { "Step Modulator 1", "Step Mod 1", "StM1" },
                         { "Step Modulator 2", "Step Mod 2", "StM2" },
                         { "Step Modulator 3", "Step Mod 3", "StM3" } };

// "Value 1" to "Rest 128", shared by all instances
using TStepNames = std::array<std::array<char[12], kMaxSteps>, std::size(kStep)>;
// Built at the first call and kept until the program ends, so the pointers that AddLaneParams puts
// into its rows stay valid for every instance.
static TStepNames const& StepNames()
{
    static const TStepNames s_Names = [] {
        TStepNames names;
        // The remainder by 1000 limits the number to three digits. The longest text, "Length 128",
        // takes 10 characters and the closing zero, which fits the 12 of TStepNames.
        for (size_t k = 0; k < names.size(); ++k)
            for (size_t i = 0; i < kMaxSteps; ++i)
                std::snprintf(names[k][i], sizeof names[k][i], "%s %u", kStep[k].m_pName, unsigned(i + 1) % 1000);
        return names;
    }();
    return s_Names;
}

// Repeats the same tables for each step modulator, kLaneStride numbers apart: Rate is 206 in the
// first, 3806 in the second and 7406 in the third. The last number used within the first is 1880,
// the Rest of step 128, so the ranges don't meet. The Target menu is left to AddPadParams.
void AddLaneParams(CPlugInShell& shell)
{
    TStepNames const& names = StepNames();
    for (int iLane = 0; iLane < kLanes; ++iLane) {
        auto const& lane = kLaneNames[iLane];
        shell.AddController(Of(iLane, kLaneHeading), 0.0f, std::make_unique<C>(lane.m_pName, &shell));
        shell.AddControllers(kLane, iLane * kLaneStride, lane.m_pPrefix, lane.m_pShortPrefix);
        for (size_t k = 0; k < std::size(kStep); ++k) {
            // The copy is needed because the row is changed for each step. Its number goes up by
            // one per name, so Tie of step 3 in the second step modulator is 729 + 2 + 3600 =
            // 4331.
            TParamRow row = kStep[k];
            row.m_More.prefix = lane.m_pPrefix;
            row.m_More.shortPrefix = lane.m_pShortPrefix;
            for (char const* pName : names[k]) {
                row.m_pName = row.m_pShortName = pName;
                shell.AddController(Of(iLane, row.m_iIndex), row.m_fPreset, MakeController(row, &shell));
                ++row.m_iIndex;
            }
        }
        // The numbers in this range have gaps, and Target isn't there yet, so numbers without a
        // controller are skipped.
        for (int i = kLaneOn; i < kStepRest + kMaxSteps; ++i)
            if (C* const p = shell.GetController(Of(iLane, i)))
                p->m_pPath = lane.m_pName;
    }
    auto pShown = std::make_unique<CCTRLMenu>("Sequencer Select", "Step Mod Select", "", &shell, kUnseen,
                                              std::vector<char const*>{ "1", "2", "3" });
    shell.AddController(kShownLane, 0.0f, std::move(pShown));
}

static constexpr TParamMore kPadDepth = { .flags = kTaken, .finish = ShowRange<-100, 100> };
// Both axes start switched on, but with depths of 0 and, from AddPadParams, targets of kNone, so
// the pad moves nothing until a target is chosen.
static constexpr TParamRow kPad[] = {
    { kXOn,      OnOff,  "X On",      "X On",      "",  0,  0, 0,    1, "%f",    { .flags = kTaken } },
    { kYOn,      OnOff,  "Y On",      "Y On",      "",  0,  0, 0,    1, "%f",    { .flags = kTaken } },
    { kXDepth1,  Linear, "X Depth 1", "X Depth 1", "%", -1, 1, 1000, 0, "#3.0f", kPadDepth },
    { kYDepth1,  Linear, "Y Depth 1", "Y Depth 1", "%", -1, 1, 1000, 0, "#3.0f", kPadDepth },
    { kXDepth2,  Linear, "X Depth 2", "X Depth 2", "%", -1, 1, 1000, 0, "#3.0f", kPadDepth },
    { kYDepth2,  Linear, "Y Depth 2", "Y Depth 2", "%", -1, 1, 1000, 0, "#3.0f", kPadDepth },
};
// These two are added without the pad's prefix, so they need a table of their own.
static constexpr TParamRow kPadPosition[] = {
    { kX, Linear, "X", "X", "%", 0, 1, 1000, 0, "#3.1f", kPercent },
    { kY, Linear, "Y", "Y", "%", 0, 1, 1000, 0, "#3.1f", kPercent },
};

// All targets of modulation. The pad can't modulate the gate; step modulators can't modulate step modulators.
static constexpr int kTargets[] = {
    kNone,          kGateMix,        kGateAdd,      kPan,           kFilterCutoff, kFilterResonance,
    kFilterMix,     kExciter,        kDirt,         kModFXDelay,    kModFXRate,    kModFXDepth,
    kModFXFeedback, kModFXMix,       kDelayMix,     kDelayFeedback, kDelayCutoff,  kReverbMix,
    kMix,           kOutput,         Of(0, kDepth), Of(0, kRate),   Of(0, kSwing), Of(0, kAttack),
    Of(0, kHold),   Of(0, kRelease), Of(1, kDepth), Of(1, kRate),   Of(1, kSwing), Of(1, kAttack),
    Of(1, kHold),   Of(1, kRelease), Of(2, kDepth), Of(2, kRate),   Of(2, kSwing), Of(2, kAttack),
    Of(2, kHold),   Of(2, kRelease),
};
// Each entry's value is the target's parameter number, not its place in the menu, so stored
// choices survive a new order of vTargets. The short text joins prefix and name, as in "Filt Cut"
// for the filter's cutoff. Every number in vTargets must already belong to a controller, since the
// names are read from it.
static std::unique_ptr<CCTRLMenu> MakeTargetMenu(CPlugInShell& shell, char const* pName,
                                                 std::vector<int> const& vTargets)
{
    auto pMenu = std::make_unique<CCTRLMenu>(pName, pName, "", long(vTargets.size()), &shell, kTaken, true);
    int iEntry = 0;
    for (int iTarget : vTargets) {
        C const* const p = shell.GetController(iTarget);
        const std::string sGroup = p->m_pShortNamePrefix ? std::string(p->m_pShortNamePrefix) + " " : "";
        pMenu->SetSelectionName(iEntry++, p->m_pName, (sGroup + p->m_pShortName).c_str(), nullptr, float(iTarget),
                                false);
    }
    return pMenu;
}

void AddPadParams(CPlugInShell& shell)
{
    static constexpr char const *kPrefix = "XY Pad", *kShortPrefix = "XYPad";
    // Takes kGateMix to kOutput, the 19 entries after kNone; the step modulators' own parameters
    // start at index 20. A change to the order or length of kTargets must be matched in these
    // offsets.
    const std::vector<int> vOfSteps(kTargets + 1, kTargets + 20);
    // Starts at kGateAdd only to gain a slot, which kNone then takes over; so both gate targets
    // are left out and the rest follows from kPan.
    std::vector<int> vOfPad(kTargets + 2, std::end(kTargets));
    vOfPad[0] = kNone;
    static constexpr float kFirstTargets[kLanes] = { kFilterCutoff, kGateMix, kPan };
    for (int iLane = 0; iLane < kLanes; ++iLane) {
        shell.AddController(Of(iLane, kTarget), kFirstTargets[iLane], MakeTargetMenu(shell, "Target", vOfSteps));
        shell.CtrlSetNamePrefix(Of(iLane, kTarget), kLaneNames[iLane].m_pPrefix, kLaneNames[iLane].m_pShortPrefix);
        // AddLaneParams set the path of the others before this menu existed, so it is set here.
        shell.GetController(Of(iLane, kTarget))->m_pPath = kLaneNames[iLane].m_pName;
    }
    shell.AddController(kPadHeading, 0.0f, std::make_unique<C>(kPrefix, &shell));
    shell.AddControllers(kPad, 0, kPrefix, kShortPrefix);
    shell.AddControllers(kPadPosition);
    for (const auto& [iMenu, pName] : { std::pair{ kXTarget1, "X Target 1" },
                                        { kYTarget1, "Y Target 1" },
                                        { kXTarget2, "X Target 2" },
                                        { kYTarget2, "Y Target 2" } }) {
        shell.AddController(iMenu, float(kNone), MakeTargetMenu(shell, pName, vOfPad));
        shell.CtrlSetNamePrefix(iMenu, kPrefix, kShortPrefix);
    }
}
}
}
