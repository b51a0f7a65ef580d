/*
 * Describes the parameters of the bass amplifier as constant tables, one row for each, with its
 * range, preset, texts and menu. The long table is the same for both variants of the device, while
 * a short one with the model, the output and the delay compensation exists in a full and a simple
 * form. BassAmp2Params() and BassAmp2HostParams() answer views of these tables without copying a
 * row, and the tables last as long as the program, so a caller may keep the views.
 */
#include "effects/amps/bass/BassAmp2Params.h"
#include "params/CTRLController.h"

inline namespace vxdsp {

using namespace BassAmp2;

using C = CCTRLController;

// Group texts, shared so that rows of one group spell it alike. Most serve as a row's .path, but
// kGraphParEQ is used as the .prefix of the equaliser's position and type, whose own names are too
// general to stand alone. kKnobs also places the output knob of the short tables beside the gain
// and tone knobs of the long one. In this declaration each further name needs its own star, or it
// would be a single char.
static constexpr char const *kDIGroup = "DI", *kKnobs = "Main Knobs", *kCompressor = "Compressor",
                            *kGraphParEQ = "Graph/Par EQ", *kGraphicEQ = "Graphic EQ", *kParametricEQ = "Parametric EQ",
                            *kMicrophones = "Microphone";
// The scale of the rows of kind Volume, which leave their minimum, maximum and positions at 0.
// kDIGain and the output rows of both short tables use it, so a change here reaches all three. The
// values rise from -100 to 15; keep them in order. As a constant at namespace level the list keeps
// its values for the whole run, so rows may refer to them.
static constexpr std::initializer_list<float> kVolumeScale = { -100, -60, -20, -10, 10, 14, 15 };

// Linear rows give a range and its number of steps: -40 to 40 in 800 steps moves by 0.1, and
// kMidRange has 2 steps for its three positions 0, 1 and 2. The other kinds leave these columns at
// 0. The seven kGraphic rows follow the frequencies in CBassAmp2GraphParEQFX::Set(), and the
// kParametric rows go gain, frequency, Q for one band and then the other, like TBand. The named
// fields at the end have to keep the order of their declaration in the struct, or the row doesn't
// compile.
static constexpr TParamRow kParams[] = {
    // index         kind                name                     short         unit  min  max positions preset format
    { kDI,           EParamKind::Plain,  "DI",                    "DI",         "",   0,   0,  0,        0 },
    { kDIGain,       EParamKind::Volume, "Gain",                  "Gain",       "",   0,   0,  0,        0,    "%f",   { .path = kDIGroup, .scale = kVolumeScale } },
    { kDIHighCut,    EParamKind::OnOff,  "HF Cut",                "HF Cut",     "",   0,   0,  0,        0,    "%f",   { .flags = C::kFlagTakenOver, .path = kDIGroup } },
    { kDIToneOn,     EParamKind::OnOff,  "Tone On/Off",           "Tone On",    "",   0,   0,  0,        0,    "%f",   { .flags = C::kFlagTakenOver, .path = kDIGroup } },
    { kDITone,       EParamKind::Menu,   "Tone",                  "Tone",       "",   0,   0,  0,        1,    "%f",   { .flags = C::kFlagTakenOver, .path = kDIGroup, .softMute = true,
        .menu = { { "1", 1 }, { "2", 2 }, { "3", 3 }, { "4", 4 }, { "5", 5 }, { "6", 6 } } } },
    { kInput,        EParamKind::Plain,  "Amp Input",             "Amp Input",  "",   0,   0,  0,        0 },
    { kPreGain,      EParamKind::Linear, "Pre Gain",              "PreG",       "dB", -40, 40, 800,      0,    "%.1f", { .flags = C::kFlagTakenOver | C::kFlagHidden } },
    { kChannel,      EParamKind::Menu,   "Channel",               "Channel",    "",   0,   0,  0,        0,    "%f",   { .flags = C::kFlagTakenOver, .softMute = true, .menu = { { "1" }, { "2" } } } },
    { kBright,       EParamKind::OnOff,  "Bright",                "Bright",     "",   0,   0,  0,        0,    "%f",   { .flags = C::kFlagTakenOver } },
    { kMainKnobs,    EParamKind::Plain,  "Main Knobs",            "Main Knobs", "",   0,   0,  0,        0 },
    { kGain,         EParamKind::Linear, "Gain",                  "Gain",       "",   0,   10, 100,      5,    "%f",   { .path = kKnobs } },
    { kToneOn,       EParamKind::OnOff,  "EQ",                    "EQ",         "",   0,   0,  0,        1,    "%f",   { .flags = C::kFlagTakenOver, .softMute = true } },
    { kBass,         EParamKind::Linear, "Bass",                  "Bass",       "",   0,   10, 100,      5,    "%f",   { .path = kKnobs } },
    { kLow,          EParamKind::Menu,   "Low",                   "Low",        "",   0,   0,  0,        0,    "%f",   { .flags = C::kFlagTakenOver, .menu = { { "Ultra Low", -1 }, { "Normal", 0 }, { "Low Cut", 1 } } } },
    { kMids,         EParamKind::Linear, "Mids",                  "Mids",       "",   0,   10, 100,      5,    "%f",   { .path = kKnobs } },
    { kMidRange,     EParamKind::Linear, "Mid Range",             "MidRange",   "",   0,   2,  2,        1,    "%f",   { .flags = C::kFlagTakenOver } },
    { kTreble,       EParamKind::Linear, "Treble",                "Treble",     "",   0,   10, 100,      5,    "%f",   { .path = kKnobs } },
    { kHigh,         EParamKind::Menu,   "High",                  "High",       "",   0,   0,  0,        0,    "%f",   { .flags = C::kFlagTakenOver, .menu = { { "Normal" }, { "Ultra High" } } } },
    { kPreampTrim,   EParamKind::Linear, "PreAmp > EQ/Comp Gain", "Pre2DIG",    "dB", -40, 40, 800,      0,    "%.1f", { .flags = C::kFlagTakenOver | C::kFlagHidden } },
    { kPowerTrim,    EParamKind::Linear, "EQ/Comp > Pow Gain",    "Pre2PowG",   "dB", -40, 40, 800,      0,    "%.1f", { .flags = C::kFlagTakenOver | C::kFlagHidden } },
    { kMaster,       EParamKind::Linear, "Master",                "Mstr",       "",   0,   10, 100,      5,    "%f",   { .path = kKnobs } },
    { kOutTrim,      EParamKind::Linear, "Out Gain",              "Out Post",   "dB", -40, 40, 800,      0,    "%.1f", { .flags = C::kFlagTakenOver | C::kFlagHidden } },
    { kToCabinet,    EParamKind::Linear, "Pow > Cab FIR Amnt",    "P2CFA",      "",   0,   2,  100,      1,    "%.2f", { .flags = C::kFlagTakenOver | C::kFlagHidden } },
    { kCompLabel,    EParamKind::Plain,  "Compressor",            "Compressor", "",   0,   0,  0,        0 },
    { kComp,         EParamKind::OnOff,  "Comp",                  "Comp",       "",   0,   0,  0,        0,    "%f",   { .flags = C::kFlagTakenOver } },
    { kCompAmount,   EParamKind::Linear, "Amount",                "Amt",        "",   0,   10, 100,      0,    "%f",   { .path = kCompressor, .prefix = "Comp", .shortPrefix = "Comp" } },
    { kCompAttack,   EParamKind::Menu,   "Attack",                "Att",        "",   0,   0,  0,        0,    "%f",   { .flags = C::kFlagTakenOver, .prefix = "Comp", .shortPrefix = "Comp", .menu = { { "Soft" }, { "Hard" } } } },
    { kCompGain,     EParamKind::Linear, "Gain",                  "Gain",       "",   0,   10, 100,      5,    "%f",   { .path = kCompressor, .prefix = "Comp", .shortPrefix = "Comp" } },
    { kEQLabel,      EParamKind::Plain,  "Graph/Par EQ",          "G/P EQ",     "",   0,   0,  0,        0 },
    { kEQ,           EParamKind::OnOff,  "Graph/Par EQ",          "G/P EQ",     "",   0,   0,  0,        0,    "%f",   { .flags = C::kFlagTakenOver } },
    { kEQPosition,   EParamKind::Menu,   "Position",              "Pos",        "",   0,   0,  0,        0,    "%f",   { .flags = C::kFlagTakenOver, .prefix = kGraphParEQ, .shortPrefix = "G/P EQ", .softMute = true,
        .menu = { { "Pre Compressor", 0, "Pre Comp" }, { "Post Compressor", 1, "Post Comp" } } } },
    { kEQType,       EParamKind::Menu,   "Type",                  "Type",       "",   0,   0,  0,        0,    "%f",   { .flags = C::kFlagTakenOver, .prefix = kGraphParEQ, .shortPrefix = "G/P EQ", .menu = { { "Graphic" }, { "Parametric" } } } },
    { kGraphic,      EParamKind::Linear, "40 Hz",                 "GrEq40Hz",   "dB", -12, 12, 240,      0,    "%f",   { .path = kGraphicEQ } },
    { kGraphic + 1,  EParamKind::Linear, "100 Hz",                "GrEq100Hz",  "dB", -12, 12, 240,      0,    "%f",   { .path = kGraphicEQ } },
    { kGraphic + 2,  EParamKind::Linear, "250 Hz",                "GrEq250Hz",  "dB", -12, 12, 240,      0,    "%f",   { .path = kGraphicEQ } },
    { kGraphic + 3,  EParamKind::Linear, "625 Hz",                "GrEq625Hz",  "dB", -12, 12, 240,      0,    "%f",   { .path = kGraphicEQ } },
    { kGraphic + 4,  EParamKind::Linear, "1560 Hz",               "GrEq1560Hz", "dB", -12, 12, 240,      0,    "%f",   { .path = kGraphicEQ } },
    { kGraphic + 5,  EParamKind::Linear, "3900 Hz",               "GrEq3900Hz", "dB", -12, 12, 240,      0,    "%f",   { .path = kGraphicEQ } },
    { kGraphic + 6,  EParamKind::Linear, "6600 Hz",               "GrEq6600Hz", "dB", -12, 12, 240,      0,    "%f",   { .path = kGraphicEQ } },
    { kParametric,   EParamKind::Linear, "LMF Gain",              "ParEq1Gain", "dB", -18, 18, 360,      0,    "%.2f", { .flags = C::kFlagHidden, .path = kParametricEQ } },
    { kParametric + 1, EParamKind::Linear, "LMF Freq",            "ParEq1Freq", "Hz", 50,  2000, 4100,   800,  "%.f",  { .flags = C::kFlagHidden, .path = kParametricEQ } },
    { kParametric + 2, EParamKind::Linear, "LMF Q",               "ParEq1Q",    "",   0.1f, 2, 120,      2,    "%.2f", { .flags = C::kFlagHidden, .path = kParametricEQ } },
    { kParametric + 3, EParamKind::Linear, "HMF Gain",            "ParEq2Gain", "dB", -18, 18, 360,      0,    "%.2f", { .flags = C::kFlagHidden, .path = kParametricEQ } },
    { kParametric + 4, EParamKind::Linear, "HMF Freq",            "ParEq2Freq", "Hz", 600, 7000, 900,    2500, "%.f",  { .flags = C::kFlagHidden, .path = kParametricEQ } },
    { kParametric + 5, EParamKind::Linear, "HMF Q",               "ParEq2Q",    "",   0.1f, 2, 120,      2,    "%.2f", { .flags = C::kFlagHidden, .path = kParametricEQ } },
    { kSelectors,    EParamKind::Plain,  "Model selectors",       "Model selectors", "", 0, 0, 0,        0 },
    { kAmp,          EParamKind::Menu,   "Amp",                   "Amp",        "",   0,   0,  0,        1,    "%f",   { .flags = C::kFlagTakenOver, .softMute = true, .menu = { { "Modern Amp", kModernAmp }, { "Classic Amp", kClassicAmp }, { "Flip-Top Amp", kFlipTopAmp } } } },
    { kSpeaker,      EParamKind::Menu,   "Speaker",               "Speaker",    "",   0,   0,  0,        0,    "%f",   { .flags = C::kFlagTakenOver,
        .menu = { { "Modern Cabinet 15\"", kModern15, "Modern 15\"" }, { "Modern Cabinet 10\"", kModern10, "Modern 10\"" }, { "Modern Cabinet  6\"", kModern6, "Modern 6\"" },
            { "Modern Cabinet Distant", kModernDistant, "Modern Distant" }, { "Classic Cabinet 8x10\"", kClassic8x10, "Classic 8x10\"" }, { "Flip Top Cabinet 1x15\"", kFlipTop1x15, "Flip Top 1x15\"" },
            { "Direct (PowerAmp Out)", kPowerAmpOut, "Direct PowerAmp" }, { "Direct (PreAmp Out)", kPreAmpOut, "Direct PreAmp" } } } },
    { kMicrophone,   EParamKind::Menu,   "Microphone Type",       "Mic Type",   "",   0,   0,  0,        1,    "%f",   { .flags = C::kFlagTakenOver, .menu = { { "Condenser 87", 1 }, { "Dynamic 20", 3 }, { "Dynamic 421", 4 } } } },
    { kPositionX,    EParamKind::Linear, "Microphone Pos X",      "Mic Pos X",  "",   0,   1,  100,      0.25f, "%f",  { .path = kMicrophones } },
    { kPositionZ,    EParamKind::Linear, "Microphone Pos Z",      "Mic Pos Z",  "",   0,   1,  100,      0.25f, "%f",  { .path = kMicrophones } },
    { kGainReduction, EParamKind::Linear, "Gain Reduction",       "Gain Reduction", "dB", 0, 50, 100,    0,    "%f",   { .flags = C::kFlagFixed | C::kFlagTakenOver | C::kFlagReadout | C::kFlagPlayed | C::kFlagNeutralIsMax | C::kFlagNotSaved } },
    { kOutputLabel,  EParamKind::Plain,  "Output",                "Output",     "",   0,   0,  0,        0 },
    { kMix,          EParamKind::Linear, "Amp/DI Mix",            "AD Mix",     "%",  0,   100, 100,     50,   "%f",   { .flags = C::kFlagSymmetric, .path = kKnobs } },
    { kPage,         EParamKind::Menu,   "Show",                  "AmpDIVisible", "", 0,   0,  0,        0,    "%f",   { .flags = C::kFlagTakenOver | C::kFlagHidden, .menu = { { "Amp" }, { "DI" } } } },
};

// The full form. Its model menu has two entries more than the simple one: "-" with the value -1
// and "Customized" with 0. The four models they share have the same values, 1 to 4, in both forms,
// and the preset 1 is the modern amplifier in both, so a stored number from 1 to 4 names the same
// model in either. The delay compensation is a switch here, off in the preset.
static constexpr TParamRow kFullParams[] = {
    { kModel,        EParamKind::Menu,   "Model",                 "Model",      "",   0,   0,  0,        1,    "%f",   { .flags = C::kFlagTakenOver,
        .menu = { { "Modern Amp", 1 }, { "Classic Amp", 2 }, { "Flip-Top Amp", 3 }, { "Direct Box", 4 }, { "-", -1 }, { "Customized", 0 } } } },
    { kOutput,       EParamKind::Volume, "Output Gain",           "OutGain",    "",   0,   0,  0,        0,    "%f",   { .path = kKnobs, .scale = kVolumeScale } },
    { kCompensation, EParamKind::OnOff,  "DI Delay Compensation", "DI Delay Comp", "", 0,  0,  0,        0,    "%f",   { .flags = C::kFlagTakenOver | C::kFlagUnrestricted } },
};
// The simple form has the same three indices in the same order as kFullParams, so a row added to
// one table probably belongs in the other too. The delay compensation keeps its place, but as kind
// Fix with the value 0 instead of a switch, and the output has a shorter name with the same scale.
static constexpr TParamRow kSimpleParams[] = {
    { kModel,        EParamKind::Menu,   "Model",                 "Model",      "",   0,   0,  0,        1,    "%f",   { .flags = C::kFlagTakenOver,
        .menu = { { "Modern Amp", 1 }, { "Classic Amp", 2 }, { "Flip-Top Amp", 3 }, { "Direct Box", 4 } } } },
    { kOutput,       EParamKind::Volume, "Output",                "Output",     "",   0,   0,  0,        0,    "%f",   { .path = kKnobs, .scale = kVolumeScale } },
    { kCompensation, EParamKind::Fix,    "DI Delay Compensation", "DI Delay Comp", "", 0,  0,  0,        0 },
};

// The view takes its length from the array, so a new row in kParams needs no count changed here.
std::span<TParamRow const> BassAmp2Params() { return kParams; }
// Chooses between the two short tables, whose rows come in addition to those of BassAmp2Params():
// none of the three indices kModel, kOutput and kCompensation has a row there.
std::span<TParamRow const> BassAmp2HostParams(bool bFull)
{
    // Naming the span type in one branch makes the other convert to it. Both tables have three
    // rows now and so the same array type, but with different lengths two bare arrays would have
    // no common type and the expression wouldn't compile.
    return bFull ? std::span<TParamRow const>(kFullParams) : kSimpleParams;
}
}
