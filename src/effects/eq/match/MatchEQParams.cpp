/*
 * Describes the match EQ's controls as a table: each row ties a parameter number to its kind,
 * names, range, preset and format. The menus' entries are lists of their own, which the rows point
 * to. Code elsewhere compares the entries' values with enums and constants, so texts may change
 * freely but values may not.
 */
#include "effects/eq/match/MatchEQParams.h"
#include "params/CTRLController.h"

inline namespace vxdsp {

using namespace MatchEQ;

using C = CCTRLController;

// Each set builds on the flag for taking over: kInternal also hides a control, kGesture hides it
// and keeps it out of saved settings, and kButton is visible but not saved. Momentary controls
// need one of the latter two, or a stored setting could trigger them again.
static constexpr int kShown = C::kFlagTakenOver, kInternal = C::kFlagTakenOver | C::kFlagHidden,
                     kGesture = kInternal | C::kFlagNotSaved, kButton = C::kFlagTakenOver | C::kFlagNotSaved;
// The two menus that use this, link and smoothing, have ordered values, so they lose their menu
// flag but keep their fixed steps.
static void ShowAsSlider(C& menu) { menu.ClrFlag(C::kFlagMenu); }

static constexpr TParamEntry kPositions[] = { { "Pre" }, { "Post" } };
// The values are reversed: Off is 1 and On is 0. The row's preset of 1 therefore means that other
// channels are shown.
static constexpr TParamEntry kHide[] = { { "Off", 1 }, { "On", 0 } };
// CMatchEQFX::Set() clamps the phase to 0 to 2, so a further entry would need a change there too.
static constexpr TParamEntry kPhases[] = { { "Linear" },
                                           { "Minimal", 1, "Minimal" },
                                           { "Minimal, Zero Latency", 2, "Min Zero" } };
static constexpr TParamEntry kActions[] = { { "do nothing" }, { "Learn Template" }, { "Learn Current" } };
// The texts are percentages but the values are shares, unlike the amount, which runs in percent.
// Full link has to be exactly 1, because MakeGraph() compares with 1.0f to decide that one curve
// serves all channels.
static constexpr TParamEntry kLinks[] = { { "0", 0 },     { "10", 0.1f }, { "20", 0.2f }, { "30", 0.3f },
                                          { "40", 0.4f }, { "50", 0.5f }, { "60", 0.6f }, { "70", 0.7f },
                                          { "80", 0.8f }, { "90", 0.9f }, { "100", 1 } };
static constexpr TParamEntry kSmoothings[] = { { "0.0", 0 },   { "0.5", 0.5f }, { "1.0", 1 },  { "2.0", 2 },
                                               { "3.0", 3 },   { "4.0", 4 },    { "6.0", 6 },  { "9.0", 9 },
                                               { "12.0", 12 }, { "18.0", 18 },  { "24.0", 24 } };
// These are the numbers of EMatchEQView, which start at 1. MakeLevelGrid() picks its scale by
// comparing with kViewCurve.
static constexpr TParamEntry kViews[] = {
    { "Reference Material", 1, "Reference" },
    { "Current Material", 2, "Current" },
    { "EQ Curve", 3, "EQ Curve" },
};
static constexpr TParamEntry kModifications[] = { { "do nothing" }, { "Start" }, { "Stop" }, { "Cancel" } };
// Numbered as in EMatchEQSpectrumAction. The last entry has the value 0, which no action uses and
// which is the row's preset, so the menu rests without naming an action.
static constexpr TParamEntry kReferenceActions[] = {
    { "Clear Reference Spectrum", 1 },
    { "Copy Reference Spectrum", 2 },
    { "Paste Reference Spectrum", 3 },
    { "Load Reference Spectrum from setting file...", 4 },
    { "Generate Reference Spectrum from audio file...", 5 },
    { "", 0 },
};
// Follows the same enum, so both lists must keep the same meaning for each number.
static constexpr TParamEntry kCurrentActions[] = {
    { "Clear Current Material Spectrum", 1 },
    { "Copy Current Spectrum", 2 },
    { "Paste Current Spectrum", 3 },
    { "Load Current Material Spectrum from setting file...", 4 },
    { "Generate Current Material Spectrum from audio file...", 5 },
    { "", 0 },
};

// Rows carry their own index and needn't follow the enum's order. The size is part of the
// declaration in the header: a row too many doesn't compile, while a missing one leaves an empty
// row at the end. That declaration also gives the table external linkage, which a constexpr lacks
// by itself. The positions set the step: 300 for -100 to 200 % are 1 % each, 480 for -24 to 24 dB
// are 0.1 dB. The analyzer's top runs downwards, from 20 to -40 dB in 12 steps of 5 dB, which
// suits the level grid's lines. A Q of 0 is the bell without a shape.
constexpr TParamRow kMatchEQParams[30] = {
    // index                  kind                name                       short              unit  min  max  positions preset format
    { kMatchAnalyzer,         EParamKind::OnOff,  "Analyzer",                "Analyzer",        "",   0,   0,   0,    0 },
    { kMatchAnalyzerTop,      EParamKind::Linear, "Analyzer Top",            "Analyzer Top",    "dB", 20,  -40, 12,   0,     "%f", { .plus = true } },
    { kMatchAnalyzerPosition, EParamKind::Menu,   "Analyzer Position",       "Analyzer Pos",    "",   0,   0,   0,    0,     "%f", { .sharedMenu = kPositions } },
    { kMatchHideOthers,       EParamKind::Menu,   "Hide Other Channels",     "Hide Others",     "",   0,   0,   0,    1,     "%f", { .flags = kShown | C::kFlagSwitch, .sharedMenu = kHide } },
    { kMatchPhase,            EParamKind::Menu,   "Phase",                   "Phase",           "",   0,   0,   0,    0,     "%f", { .flags = kShown, .sharedMenu = kPhases } },
    { kMatchAction,           EParamKind::Menu,   "Action",                  "Action",          "",   0,   0,   0,    0,     "%f", { .flags = C::kFlagNotSaved, .sharedMenu = kActions } },
    { kMatchLearnReference,   EParamKind::OnOff,  "Reference Material Learn", "RefLrn",         "",   0,   0,   0,    0,     "%f", { .flags = kButton } },
    { kMatchLearnCurrent,     EParamKind::OnOff,  "Current Material Learn",  "CurrLrn",         "",   0,   0,   0,    0,     "%f", { .flags = kButton } },
    { kMatchMatch,            EParamKind::OnOff,  "Match",                   "Match",           "",   0,   0,   0,    0 },
    { kMatchLink,             EParamKind::Menu,   "Channel Link",            "ChLink",          "%",  0,   0,   0,    1,     "%f", { .sharedMenu = kLinks, .finish = ShowAsSlider } },
    { kMatchAmount,           EParamKind::Linear, "Apply Amount",            "Amount",          "%",  -100, 200, 300, 100,   "%.0f", { .plus = true, .neutral = 0 } },
    { kMatchSmoothing,        EParamKind::Menu,   "Smoothing",               "Smoothing",       "",   0,   0,   0,    4,     "%f", { .sharedMenu = kSmoothings, .finish = ShowAsSlider } },
    { kMatchView,             EParamKind::Menu,   "View",                    "View",            "",   0,   0,   0,    3,     "%f", { .flags = kShown, .sharedMenu = kViews } },
    { kMatchUseModify,        EParamKind::OnOff,  "Use Modify",              "Modify",          "",   0,   0,   0,    0,     "%f", { .flags = kInternal } },
    { kMatchModify,           EParamKind::Menu,   "Modify Action",           "Modify Action",   "",   0,   0,   0,    0,     "%f", { .flags = kGesture, .sharedMenu = kModifications } },
    { kMatchModifyGain,       EParamKind::Linear, "Modify Gain",             "Modify Gn",       "dB", -24, 24,  480,  0,     "%.1f", { .plus = true, .flags = kGesture } },
    { kMatchModifyQ,          EParamKind::Poly,   "Modify Q",                "Modify Q",        "",   0,   10,  127,  0.707f, "#3.2f", { .digits = 2, .flags = kGesture, .special = "gain only", .exponent = 2 } },
    { kMatchModifyOffset,     EParamKind::Linear, "Modify Gain Offset",      "GnOffs",          "dB", -30, 30,  600,  0,     "%.1f", { .plus = true, .flags = kGesture } },
    { kMatchMouseButton,      EParamKind::OnOff,  "Mouse Button",            "Button",          "",   0,   0,   0,    0,     "%f", { .flags = kGesture } },
    { kMatchMouseX,           EParamKind::Linear, "Mouse RelX",              "RelX",            "",   0,   1,   1000, 0,     "%.3f", { .flags = kGesture } },
    { kMatchMouseGain,        EParamKind::Linear, "Mouse RelY Gain",         "RelYGn",          "",   -1,  1,   2000, 0,     "%.3f", { .flags = kGesture } },
    { kMatchMouseQ,           EParamKind::Linear, "Mouse RelY Q",            "RelYQ",           "",   -1,  1,   2000, 0,     "%.3f", { .flags = kGesture } },
    { kMatchMouseStart,       EParamKind::Linear, "Mouse AbsNmY Start",      "AbsYS",           "",   0,   1,   1000, 0,     "%.3f", { .flags = kGesture } },
    { kMatchEase,             EParamKind::OnOff,  "Ease-In / Ease-Out",      "Ease-In/Out",     "",   0,   0,   0,    0 },
    { kMatchLimitBoost,       EParamKind::OnOff,  "Limit Boost",             "Limit Boost",     "",   0,   0,   0,    0 },
    { kMatchBoostMax,         EParamKind::Linear, "Boost Limit Max",         "Boost Limit Max", "dB", 0,   30,  300,  12,    "%.1f", { .plus = true } },
    { kMatchLimitCut,         EParamKind::OnOff,  "Limit Cut",               "Limit Cut",       "",   0,   0,   0,    0 },
    { kMatchCutMax,           EParamKind::Linear, "Cut Limit Max",           "Cut Limit Max",   "dB", -30, 0,   300,  -12,   "%.1f", { .plus = true, .neutral = 0 } },
    { kMatchReferenceActions, EParamKind::Menu,   "Reference Actions",       "Ref Actions",     "",   0,   0,   0,    0,     "%f", { .flags = kButton, .sharedMenu = kReferenceActions } },
    { kMatchCurrentActions,   EParamKind::Menu,   "Current Material Actions", "Crnt Actions",   "",   0,   0,   0,    0,     "%f", { .flags = kButton, .sharedMenu = kCurrentActions } },
};
}
