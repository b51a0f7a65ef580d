/*
 * Holds the convolution reverb's parameter data in two constant tables, along with the small
 * display functions that rows of the first one point to. A kParams row gives a parameter's kind,
 * names, range, last fader position, preset and format. Its finish function, if it has one,
 * replaces the controller's text mapper, its formatter or both, and leaves range and value alone.
 * kModeValues adds the values that depend on whether a sampled or a synthesized response plays.
 * Both arrays are private to this file and are reached through the spans kConvReverbParams and
 * kModeValues, whose rows are matched by parameter index.
 */
#include "effects/reverb/convolution/ConvReverbParams.h"
#include "effects/reverb/PreDelayNotes.h"
#include "framework/PlugInShell.h"
#include "params/StringMappers.h"

inline namespace vxdsp {

using namespace ConvReverb;

using C = CCTRLController;

// Times are shares of the response, shown in seconds: the plug-in sets their range
static void ShowRange(C& c) { c.m_pStringMapper = std::make_unique<CCTRLMapperRangeDisplay>(&c); }
// Sets both parts of a time display: ShowRange supplies the mapper that shows another range than
// the stored one, and the formatter brings in the unit. kRampTime uses ShowRange alone, so its
// formatter stays as it was and the "s" comes from the row's format "%5.2f s".
static void ShowSeconds(C& c)
{
    ShowRange(c);
    c.m_pFormatter = std::make_unique<CCTRLPrefixNumberFormatter>("s", 1.0f, 3);
}

namespace {
// Shows seconds from the attack's end on, but none below 0: a response may end before the attack does
class CDecayDisplay final : public CCTRLMapperRangeDisplay
{
public:
    using CCTRLMapperRangeDisplay::CCTRLMapperRangeDisplay;
    // Looks for the fader position that stands for 0 and gives the text of 0 for every position
    // from the first up to that one; the rest go to the base class. If the shown range is -1 to 3
    // and "0" is found at position 250, positions 0 to 250 read as 0 and 251 is the first to show
    // its own time. Only the text is held at 0: the fader position and the stored value stay as
    // they are.
    bool MapFaderPosToString(char* pBuffer, unsigned long uSize, long p) override
    {
        long lAttackEnd = 0;
        // The search runs only for a range that starts below 0. bEnds is also false when "0" can't
        // be mapped, so lAttackEnd counts only after a successful search. The position is looked
        // up on each call because the shown range can be changed in between.
        const bool bEnds = m_fShownMin < 0.0f && MapStringToFaderPos("0", lAttackEnd);
        // A position equal to lAttackEnd doesn't go to the base class, so rounding in the search
        // can't make it show a tiny negative time.
        if (!bEnds || p < 0 || p > lAttackEnd)
            return CCTRLMapperRangeDisplay::MapFaderPosToString(pBuffer, uSize, p);
        m_pController->MakeValueString(pBuffer, uSize, 0.0f, m_pFormat);
        return true;
    }
};
} // namespace
// Meant for the two decay rows. kVolDecay runs from 0.001 to 1 over positions 0 to 999, so
// position p stands for (p + 1) / 1000 and the stored share can't reach 0. kFilterDecay starts at
// 0 and ends at position 1000, which gives the same step.
static void ShowDecay(C& c)
{
    ShowSeconds(c);
    // Has to follow ShowSeconds, which has just installed a plain range mapper: this replaces the
    // mapper and keeps the seconds formatter. In the reverse order the plain mapper would win, and
    // times below 0 would show.
    c.m_pStringMapper = std::make_unique<CDecayDisplay>(&c);
}
// Changes the formatter alone, so the controller keeps the mapper it has. kCrossover is the one
// row that uses it; the other rows in Hz have no finish function.
static void ShowHertz(C& c) { c.m_pFormatter = std::make_unique<CCTRLPrefixNumberFormatter>("Hz", 1.0f, 3); }
// Shows a stored share of 0 to 1 as 0 to 100: the preset 0.1 of kSpreadLow reads 10. Code that
// uses the spread still gets the share. Both spread rows end at fader position 100, so one
// position is one percent and "%.0f" hides no steps.
static void ShowPercent(C& c)
{
    c.m_pStringMapper = std::make_unique<CCTRLMapperRangeDisplay>(&c, 0.0f, 100.0f, "%.0f");
}
// The filter envelope's three levels are stored as 0 to 100, and this mapper shows them on a
// logarithmic range instead. Unlike ShowPercent it passes no limits, so they have to be set
// elsewhere before the text means anything.
static void ShowFrequencyRange(C& c) { c.m_pStringMapper = std::make_unique<CCTRLMapperLogRangeDisplay>(&c); }

// The two envelopes share names such as "Init Level" and "Attack Time", so the path is what tells
// their rows apart in text. A name alone doesn't identify a parameter.
static constexpr char const *kOutput = "Output", *kVolume = "Volume", *kFilter = "Filter";
// For the six kShownGains rows, which carry gains to be displayed. They aren't saved, so their
// values have to be worked out again after settings are loaded.
static constexpr int kDisplay = C::kFlagNotSaved | C::kFlagTakenOver | C::kFlagHidden;
// kDry, kWet and kCenterLevel leave min and max at 0, so this list is where their range of -100 to
// 0 dB is written. An initializer_list doesn't own its elements; declared at namespace scope, its
// array lasts as long as the program.
static constexpr std::initializer_list<float> kDecibels = { -100, -64, -40, -20, -10, 0, 0 };
static constexpr TParamEntry kOffOn[] = { { "Off" }, { "On" } };
// The numbers are the entries' values, and a preset names a value, not a place in the menu. Preset
// 1 of kLowCutOrder is thus "6dB/Oct", the first entry here, while preset 1 of kQuality is "High",
// the last of its four, and preset 2 of kProcessMode is the second of two. Entries can be
// reordered, but a new number changes what presets and saved settings mean.
static constexpr TParamEntry kSlopes[] = { { "6dB/Oct", 1 }, { "12dB/Oct", 2 } };

// Presets are those of synthesized responses
static constexpr TParamRow kParams[] = {
    // index            kind                   name                    short           unit  min     max    last  preset  format
    { kDry,             EParamKind::Volume,    "Dry",                  "Dry",          "dB", 0,      0,     0,    0,      "%2.1f", { .path = kOutput, .scale = kDecibels } },
    { kWet,             EParamKind::Volume,    "Wet",                  "Wet",          "dB", 0,      0,     0,    -10,    "%2.1f", { .path = kOutput, .scale = kDecibels } },
    { kPreDelay,        EParamKind::PolySync,  "Predelay",             "Predelay",     "ms", 0,      999,   999,  12,     "#3.0f", { .digits = 3, .exponent = 1, .linearShare = 1, .notes = std::size(kPreDelaySyncs), .noteTable = kPreDelaySyncs } },
    { kLength,          EParamKind::TwoLinear, "Length",               "Length",       "s",  0.05f,  100,   194,  2.3f,   "%f", { .breakValue = 5, .breakPosition = 99, .finish = ShowSeconds } },
    { kCompensate,      EParamKind::OnOff,     "Latency Compensation", "NoLaty",       "",   0,      0,     0,    0 },
    { kCrossfeed,       EParamKind::Linear,    "Input Crossfeed",      "In X-Feed",    "",   0,      1,     100,  1 },
    { kQuality,         EParamKind::Menu,      "Quality",              "Quality",      "",   0,      0,     0,    1,      "%f", { .menu = { { "Lo-Fi", 8 }, { "Low", 4 }, { "Medium", 2 }, { "High", 1 } } } },
    { kPreserveLength,  EParamKind::OnOff,     "Preserve Length",      "PreLth",       "",   0,      0,     0,    0,      "%f", { .flags = C::kFlagHidden } },
    { kReverse,         EParamKind::OnOff,     "Reverse ",             "Rvrs",         "",   0,      0,     0,    0 },
    { kVolInit,         EParamKind::Linear,    "Init Level",           "Initial",      "%",  0,      100,   100,  10,     "%f", { .path = kVolume } },
    { kVolAttack,       EParamKind::Linear,    "Attack Time",          "Attack",       "",   0,      1,     1000, 0,      "%5.2f s", { .path = kVolume, .finish = ShowSeconds } },
    { kVolAttackX1,     EParamKind::Linear,    "Attack X1",            "Att X1",       "",   0,      1,     1000, 0,      "%.3f", { .path = kVolume } },
    { kVolAttackY1,     EParamKind::Linear,    "Attack Y1",            "Att Y1",       "",   0,      1,     1000, 0.3f,   "%.3f", { .path = kVolume } },
    { kVolAttackX2,     EParamKind::Linear,    "Attack X2",            "Att X2",       "",   0,      1,     1000, 0,      "%.3f", { .path = kVolume } },
    { kVolAttackY2,     EParamKind::Linear,    "Attack Y2",            "Att Y2",       "",   0,      1,     1000, 0.7f,   "%.3f", { .path = kVolume } },
    { kVolDecay,        EParamKind::Linear,    "Decay Time",           "Decay",        "",   0.001f, 1,     999,  1,      "%5.2f s", { .path = kVolume, .finish = ShowDecay } },
    { kVolDecayX1,      EParamKind::Linear,    "Decay X1",             "Dec X1",       "",   0,      1,     1000, 0.4f,   "%.3f", { .path = kVolume } },
    { kVolDecayY1,      EParamKind::Linear,    "Decay Y1",             "Dec Y1",       "",   0,      1,     1000, 0.6f,   "%.3f", { .path = kVolume } },
    { kVolDecayX2,      EParamKind::Linear,    "Decay X2",             "Dec X2",       "",   0,      1,     1000, 0.6f,   "%.3f", { .path = kVolume } },
    { kVolDecayY2,      EParamKind::Linear,    "Decay Y2",             "Dec Y2",       "",   0,      1,     1000, 0.4f,   "%.3f", { .path = kVolume } },
    { kVolEnd,          EParamKind::Linear,    "End Level",            "End",          "%",  0,      100,   100,  0,      "%f", { .path = kVolume } },
    { kFilterInit,      EParamKind::Linear,    "Init Level",           "Initial",      "",   0,      100,   100,  75,     "%f", { .path = kFilter, .finish = ShowFrequencyRange } },
    { kFilterAttack,    EParamKind::Linear,    "Attack Time",          "Attack",       "",   0,      1,     1000, 0.1f,   "%5.2f s", { .path = kFilter, .finish = ShowSeconds } },
    { kFilterAttackX1,  EParamKind::Linear,    "Attack X1",            "Att X1",       "",   0,      1,     1000, 0.025f, "%.3f", { .path = kFilter } },
    { kFilterAttackY1,  EParamKind::Linear,    "Attack Y1",            "Att Y1",       "",   0,      1,     1000, 0.71f,  "%.3f", { .path = kFilter } },
    { kFilterAttackX2,  EParamKind::Linear,    "Attack X2",            "Att X2",       "",   0,      1,     1000, 0.075f, "%.3f", { .path = kFilter } },
    { kFilterAttackY2,  EParamKind::Linear,    "Attack Y2",            "Att Y2",       "",   0,      1,     1000, 0.64f,  "%.3f", { .path = kFilter } },
    { kFilterMax,       EParamKind::Linear,    "Max Level",            "Max",          "",   0,      100,   100,  60,     "%f", { .path = kFilter, .finish = ShowFrequencyRange } },
    { kFilterDecay,     EParamKind::Linear,    "Decay Time",           "Decay",        "",   0,      1,     1000, 1,      "%5.2f s", { .path = kFilter, .finish = ShowDecay } },
    { kFilterDecayX1,   EParamKind::Linear,    "Decay X1",             "Dec X1",       "",   0,      1,     1000, 0.4f,   "%.3f", { .path = kFilter } },
    { kFilterDecayY1,   EParamKind::Linear,    "Decay Y1",             "Dec Y1",       "",   0,      1,     1000, 0.4f,   "%.3f", { .path = kFilter } },
    { kFilterDecayX2,   EParamKind::Linear,    "Decay X2",             "Dec X2",       "",   0,      1,     1000, 0.6f,   "%.3f", { .path = kFilter } },
    { kFilterDecayY2,   EParamKind::Linear,    "Decay Y2",             "Dec Y2",       "",   0,      1,     1000, 0.35f,  "%.3f", { .path = kFilter } },
    { kFilterEnd,       EParamKind::Linear,    "End Level",            "End",          "",   0,      100,   100,  35,     "%f", { .path = kFilter, .finish = ShowFrequencyRange } },
    { kFilterOn,        EParamKind::Menu,      "Filter",               "Filter",       "",   0,      0,     0,    1,      "%f", { .sharedMenu = kOffOn } },
    { kFilterMode,      EParamKind::Menu,      "Filter Mode",          "FltMde",       "",   0,      0,     0,    2,      "%f", { .menu = { { "LP 6dB", 2 }, { "LP 12dB", 1 }, { "BP", 3 }, { "HP", 4 } } } },
    { kFilterResonance, EParamKind::Log,       "Filter Resonance",     "FltRes",       "",   0.6f,   60,    100,  0.6f,   "%f", { .digits = -2 } },
    { kLowShelfGain,    EParamKind::Linear,    "Low Shelf Gain",       "LSGain",       "dB", -24,    24,    96,   0 },
    { kLowShelfFreq,    EParamKind::Log,       "Low Shelf Freq",       "LSFreq",       "Hz", 20,     20000, 100,  200,    "%f", { .digits = -2 } },
    { kCrossover,       EParamKind::Log,       "X-Over Freq",          "LSFreq",       "Hz", 200,    16000, 100,  700,    "%f", { .digits = -2, .finish = ShowHertz } },
    { kSpreadLow,       EParamKind::Linear,    "Stereo Spread Low",    "Lo Spread",    "%",  0,      1,     100,  0.1f,   "%f", { .finish = ShowPercent } },
    { kDecayMode,       EParamKind::Menu,      "Volume Decay Mode",    "vldecM",       "",   0,      0,     0,    1,      "%f", { .menu = { { "Linear", 0, "Lin" }, { "Exponential", 1, "Exp" } } } },
    { kLoudness,        EParamKind::Menu,      "Rev. Vol. Comp.",      "RevCmp",       "",   0,      0,     0,    1,      "%f", { .sharedMenu = kOffOn } },
    { kInitDensity,     EParamKind::Linear,    "Init Density",         "Initdens",     "%",  0,      100,   100,  88 },
    { kEndDensity,      EParamKind::Linear,    "End Density",          "Enddens",      "%",  0,      100,   100,  99.8f },
    { kReflectionShape, EParamKind::Linear,    "Reflection Shape",     "Reflc Shape",  "%",  0,      100,   100,  2 },
    { kRampTime,        EParamKind::Linear,    "Ramp Time",            "Rmptime",      "",   0,      100,   100,  0.544f, "%5.2f s", { .finish = ShowRange } },
    { kOffset,          EParamKind::Linear,    "IR Offset",            "S P",          "",   0,      -99,   990,  0,      "%f", { .finish = ShowSeconds } },
    { kMode,            EParamKind::Menu,      "IR Mode",              "IrMode",       "",   0,      0,     0,    0,      "%f", { .menu = { { "Sampled IR", 0 }, { "Synthesized IR", 1 } } } },
    { kCreate,          EParamKind::Menu,      "Create IR",            "Create",       "",   0,      0,     0,    0,      "%f", { .flags = C::kFlagNotSaved, .menu = { { "Keep", 0 }, { "Create", 1 } } } },
    { kDecode,          EParamKind::Menu,      "Decode IR",            "Dec IR",       "",   0,      0,     0,    0,      "%f", { .flags = C::kFlagNotSaved, .menu = { { "--", 0 }, { "Decode IR", 1 } } } },
    { kResetMenu,       EParamKind::Menu,      "Reset ...",            "Res...",       "",   0,      0,     0,    0,      "%f", { .flags = C::kFlagNotSaved, .menu = { { "--", 0 }, { "EQ", 1 }, { "Volume Envelope", 2 }, { "Filter Envelope", 3 }, { "Density Envelope", 4 } } } },
    { kEnvelopeView,    EParamKind::Menu,      "Envelope Mode",        "EnvMde",       "",   0,      0,     0,    0,      "%f", { .flags = C::kFlagNotSaved, .menu = { { "Volume Env", 0 }, { "Filter Env", 1 }, { "Density Env", 2 }, { "EQ", 3 } } } },
    { kEQOn,            EParamKind::OnOff,     "EQ",                   "EQ",           "",   0,      0,     0,    1 },
    { kLowShelfOn,      EParamKind::OnOff,     "Low Shelf",            "LS",           "",   0,      0,     0,    1 },
    { kLowMidOn,        EParamKind::OnOff,     "Low Mid",              "LM",           "",   0,      0,     0,    0 },
    { kHighMidOn,       EParamKind::OnOff,     "High Mid",             "HM",           "",   0,      0,     0,    0 },
    { kHighShelfOn,     EParamKind::OnOff,     "High Shelf",           "HS",           "",   0,      0,     0,    0 },
    { kLowMidGain,      EParamKind::Linear,    "Low Mid Gain",         "LMGain",       "dB", -24,    24,    96,   0 },
    { kLowMidFreq,      EParamKind::Log,       "Low Mid Freq",         "LPFreq",       "Hz", 20,     20000, 119,  500,    "%f", { .digits = -2 } },
    { kLowMidQ,         EParamKind::Log,       "Low Mid Q",            "LMQ",          "",   0.1f,   10,    30,   0.7f,   "%f", { .digits = -2 } },
    { kHighMidGain,     EParamKind::Linear,    "High Mid Gain",        "HMGain",       "dB", -24,    24,    96,   0 },
    { kHighMidFreq,     EParamKind::Log,       "High Mid Freq",        "HMFreq",       "Hz", 20,     20000, 119,  2000,   "%f", { .digits = -2 } },
    { kHighMidQ,        EParamKind::Log,       "High Mid Q",           "HMQ",          "",   0.1f,   10,    30,   0.7f,   "%f", { .digits = -2 } },
    { kHighShelfGain,   EParamKind::Linear,    "High Shelf Gain",      "HSGain",       "dB", -24,    24,    96,   0 },
    { kHighShelfFreq,   EParamKind::Log,       "High Shelf Freq",      "HSFreq",       "Hz", 20,     20000, 119,  5000,   "%f", { .digits = -2 } },
    { kDefinition,      EParamKind::Linear,    "Definition",           "Def",          "%",  0,      100,   100,  0 },
    { kUnused,          EParamKind::Fix,       "Fix",                  "Fix",          "--", 0,      0,     0,    0 },
    { kCenterLevel,     EParamKind::Volume,    "Center Level",         "C lev",        "dB", 0,      0,     0,    0,      "%2.1f", { .scale = kDecibels } },
    { kBalanceFront,    EParamKind::Linear,    "Balance F/R",          " Bal FR",      "",   0,      1,     100,  0.5f },
    { kLowShelfY,       EParamKind::Linear,    "Low Shelf Y",          "LS_Y",         "dB", -24,    24,    48,   0 },
    { kHighShelfY,      EParamKind::Linear,    "High Shelf Y",         "HS_Y",         "dB", -24,    24,    48,   0 },
    { kProcessMode,     EParamKind::Menu,      "Process Mode",         "PrcMde",       "",   0,      0,     0,    2,      "%f", { .menu = { { "Multi Mono", 0 }, { "True Multi", 2 } } } },
    { kLFEToReverb,     EParamKind::Linear,    "LFE to Rev",           "LFERev",       "",   0,      1,     100,  0 },
    { kPreDelaySync,    EParamKind::OnOff,     "Predelay Sync",        "PredelaySync", "",   0,      0,     0,    0 },
    { kSize,            EParamKind::Log,       "Size",                 "Size",         "%",  10,     1000,  200,  100,    "%f", { .digits = -2 } },
    { kSpreadHigh,      EParamKind::Linear,    "Stereo Spread High",   "Hi Spread",    "%",  0,      1,     100,  1,      "%f", { .finish = ShowPercent } },
    { kShowHandles,     EParamKind::OnOff,     "Show Bezier Handles",  "ShBez",        "",   0,      0,     0,    0,      "%f", { .restriction = C::kPlayersSetup } },
    { kLowCutOn,        EParamKind::OnOff,     "Low Cut",              "LC",           "",   0,      0,     0,    0 },
    { kLowCutOrder,     EParamKind::Menu,      "Low Cut Order",        "LC Ord",       "",   0,      0,     0,    1,      "%f", { .sharedMenu = kSlopes } },
    { kLowCutFreq,      EParamKind::Log,       "Low Cut Freq",         "LCFreq",       "Hz", 20,     20000, 119,  50,     "%f", { .digits = -2 } },
    { kLowCutQ,         EParamKind::Log,       "Low Cut Q",            "HMQ",          "",   0.1f,   10,    30,   0.71f,  "%f", { .digits = -2 } },
    { kLowShelfQ,       EParamKind::Log,       "Low Shelf Q",          "LS Q",         "",   0.1f,   10,    30,   1,      "%f", { .digits = -2 } },
    { kHighShelfQ,      EParamKind::Log,       "High Shelf Q",         "HS Q",         "",   0.1f,   10,    30,   1,      "%f", { .digits = -2 } },
    { kHighCutOn,       EParamKind::OnOff,     "High Cut",             "HC",           "",   0,      0,     0,    0 },
    { kHighCutOrder,    EParamKind::Menu,      "High Cut Order",       "HC Ord",       "",   0,      0,     0,    1,      "%f", { .sharedMenu = kSlopes } },
    { kHighCutFreq,     EParamKind::Log,       "High Cut Freq",        "HCFreq",       "Hz", 20,     20000, 119,  12000,  "%f", { .digits = -2 } },
    { kHighCutQ,        EParamKind::Log,       "High Cut Q",           "HMQ",          "",   0.1f,   10,    30,   0.71f,  "%f", { .digits = -2 } },
    { kVolumeOn,        EParamKind::Menu,      "Volume",               "Volume",       "",   0,      0,     0,    1,      "%f", { .sharedMenu = kOffOn } },
    { kDensityOn,       EParamKind::Menu,      "Density",              "Density",      "",   0,      0,     0,    1,      "%f", { .sharedMenu = kOffOn } },
    { kShownGains,      EParamKind::Linear,    "Low Cut Gain Disp",    "LCGain",       "dB", -24,    24,    96,   0,      "%.1f", { .plus = true, .flags = kDisplay } },
    { kShownGains + 1,  EParamKind::Linear,    "Low Shelf Gain Disp",  "LSGain",       "dB", -24,    24,    96,   0,      "%.1f", { .plus = true, .flags = kDisplay } },
    { kShownGains + 2,  EParamKind::Linear,    "Low Peak Gain Disp",   "LPGain",       "dB", -24,    24,    96,   0,      "%.1f", { .plus = true, .flags = kDisplay } },
    { kShownGains + 3,  EParamKind::Linear,    "High Peak Gain Disp",  "HPGain",       "dB", -24,    24,    96,   0,      "%.1f", { .plus = true, .flags = kDisplay } },
    { kShownGains + 4,  EParamKind::Linear,    "High Shelf Gain Disp", "HSGain",       "dB", -24,    24,    96,   0,      "%.1f", { .plus = true, .flags = kDisplay } },
    { kShownGains + 5,  EParamKind::Linear,    "High Cut Gain Disp",   "HCGain",       "dB", -24,    24,    96,   0,      "%.1f", { .plus = true, .flags = kDisplay } },
};
// A row's place is not its index, because the numbering starts at 1 and has gaps: kFilterMode is
// 37 but stands at place 35. Ranges and last positions together set the fader's steps. kLength
// takes 0.05 to 5 over positions 0 to 99, in steps of 0.05, then 5 to 100 over positions 99 to
// 194, in steps of 1; its preset 2.3 is position 45. kOffset runs downwards, from 0 to -99 in 990
// steps of -0.1.
const std::span<TParamRow const> kConvReverbParams = kParams;

// The synthesized column repeats the presets of kParams, so a change to one has to be made in the
// other. In the sampled column, the volume envelope starts, bends and ends at full level and the
// filter is off, which leaves a recording's own decay unshaped. kLength changes its unit with the
// mode: 100 is percent for a recording, 2.3 is seconds. kProcessMode has the same preset in both
// modes and is listed for its waiting values, which are 0 instead of 2.
static constexpr TModeValues kValues[] = {
    // index         sampled  synthesized  sampled waiting  synthesized waiting
    { kPreDelay,    0,       12,          0,               12 },
    { kLength,      100,     2.3f,        100,             3 },
    { kVolInit,     100,     10,          100,             10 },
    { kVolAttack,   0,       0,           0.1f,            0 },
    { kVolAttackX1, 0.03f,   0,           0.03f,           0 },
    { kVolAttackY1, 1,       0.3f,        1,               0.3f },
    { kVolAttackX2, 0.07f,   0,           0.07f,           0 },
    { kVolAttackY2, 1,       0.7f,        1,               0.7f },
    { kVolDecayY1,  1,       0.6f,        1,               0.6f },
    { kVolDecayY2,  1,       0.4f,        1,               0.4f },
    { kVolEnd,      100,     0,           100,             0 },
    { kFilterOn,    0,       1,           0,               1 },
    { kSpreadLow,   1,       0.1f,        1,               0.1f },
    { kDefinition,  100,     0,           0,               100 },
    { kProcessMode, 2,       2,           0,               0 },
};
// A const object at namespace scope is normally private to its file; the extern declaration in the
// header makes this one and kConvReverbParams visible elsewhere, so that include must stay.
// Parameters without a row here, such as kVolDecayX1 with 0.4, have the same preset in both modes.
const std::span<TModeValues const> kModeValues = kValues;
}
