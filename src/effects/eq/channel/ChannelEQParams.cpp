/*
 * Describes the equaliser's controllers as constant tables and runs no code itself. Each row gives
 * an index, a kind, the texts, the range, the number of positions, the preset and, where needed, a
 * format and extras. The menus and frequency points at the top are shared by the rows below. The
 * large table holds the bands, the master gain and the analyser; the smaller ones hold options for
 * which a partner table gives the same index a fixed value instead of a control.
 */
#include "effects/eq/channel/ChannelEQParams.h"
#include "params/CTRLController.h"

inline namespace vxdsp {

using namespace ChannelEQ;

using C = CCTRLController;

// kInternal is kShown with the hidden flag added. The rows for on/off, frequency and slope of the
// bands carry none of these flags, and kEQWarp carries all three.
static constexpr int kModulated = C::kFlagPlayed, kInternal = C::kFlagTakenOver | C::kFlagHidden,
                     kShown = C::kFlagTakenOver;
// Pairs of a position and its frequency in Hz, used by the eight frequency rows, which therefore
// leave minimum, maximum and positions at 0. An octave gets about 100 positions: 50 to 100 Hz
// takes 100, and 200 to 500 Hz, about 1.3 octaves, takes 150. Both numbers must rise from point to
// point. Presets need not be points: 75 Hz lies between positions 150 and 250.
static constexpr std::initializer_list<TParamPoint> kFreqs = { { 0, 20 },      { 150, 50 },   { 250, 100 },
                                                               { 350, 200 },   { 500, 500 },  { 600, 1000 },
                                                               { 700, 2000 },  { 850, 5000 }, { 950, 10000 },
                                                               { 1050, 20000 } };
// The text is the slope in dB per octave and the value is that number divided by 6, the order of
// the filter. The presets in the rows are such values and not places in the list: 4 is "24" for
// the low cut, and 2 is "12" for the high cut. The steepest, of order 8, needs four biquads, which
// is what CChannelEQ reserves for each cut.
static constexpr TParamEntry kSlopes[] = {
    { "6", 1 }, { "12", 2 }, { "18", 3 }, { "24", 4 }, { "36", 6 }, { "48", 8 }
};
// The whole part of the value is the power of two in the text: 2^11 = 2048, 2^12 = 4096 and 2^13 =
// 8192. The preset of the row repeats the value 12.2f, so change both together.
static constexpr TParamEntry kResolutions[] = { { "Low (2048 points)", 11.1f, "Low" },
                                                { "Medium (4096 points)", 12.2f, "Medium" },
                                                { "High (8192 points)", 13.3f, "High" } };
// The same numbers as kTapBefore and kTapBehind in CChannelEQ::ETap. Off is not in this menu,
// because kEQAnalyzer is a switch of its own.
static constexpr TParamEntry kPositions[] = { { "Pre EQ", 1 }, { "Post EQ", 2 } };
// These entries carry no value, so only their order tells them apart, and a new one belongs at the
// end.
static constexpr TParamEntry kAnalyzerModes[] = { { "Peak" }, { "RMS" } };
// The value is the height of the display in dB. Its upper end comes from kEQAnalyzerTop, whose
// range runs downwards from 20 to -40 in 12 steps of 5 dB, so the preset of 0 is four steps from
// the start.
static constexpr TParamEntry kRanges[] = { { "60 dB", 60 }, { "120 dB", 120 } };
// The size of the value is the strength and a negative sign marks the asymmetric kind, while 10
// stands apart for the proportional one. The list is not sorted by value: the preset 1 means
// "Medium", although the entry at place 1 is "Light".
static constexpr TParamEntry kCouplings[] = {
    { "Proportional", 10 }, { "Light", 0.5f }, { "Medium", 1 }, { "Strong", 2 },
    { "Asymmetric Light", -0.5f, "Asym Light" }, { "Asymmetric Medium", -1, "Asym Medium" }, { "Asymmetric Strong", -2, "Asym Strong" }
};
// Off is 1 and On is 2, unlike the rows of kind OnOff, whose presets are 0 or 1. Code that reads
// kEQOversampling must not test it against zero.
static constexpr TParamEntry kSwitch12[] = { { "Off", 1 }, { "On", 2 } };
// The linear scales have their range in dB as the value. The warped one has a negative value, so
// its sign is enough to tell it from the others.
static constexpr TParamEntry kScales[] = {
    { "Linear 12 dB", 12 }, { "Linear 30 dB", 30 }, { "Linear 60 dB", 60 }, { "Warped", -50 }
};
// Must stay in the order of CChannelEQ::EProcessing, from kStereo = 0 to kSideOnly = 4, since the
// entries have no values of their own.
static constexpr TParamEntry kProcessings[] = {
    { "Stereo" }, { "Left Only" }, { "Right Only" }, { "Mid Only" }, { "Side Only" }
};
// The first entry has the value 1 and the second 0, so place and value must not be mixed up here.
static constexpr TParamEntry kWindows[] = { { "Raised Cosine", 1 }, { "Rectangular", 0 } };
// Shared by the gains of the two shelves and the four peaks and by the master gain. Their 48 dB
// over 480 positions make steps of 0.1 dB, which the format "%.1f" shows exactly, with 0 dB in the
// middle at position 240. Designated members have to follow the order of their declaration, so
// .plus stays in front of .flags here and in the rows.
static constexpr TParamMore kGain = { .plus = true, .flags = kModulated | C::kFlagSymmetric };

// The size is fixed: with more rows it doesn't compile, but with fewer it does, and the missing
// ones become zero rows at the end. The 55 are 16 for cuts and shelves, 20 for the peaks, then 1
// master gain, 7 analyser, 2 coupling, 1 selection and 8 handle rows. The presets give a flat
// sound, because the cuts are off and the other bands are on at 0 dB. Only peaks have a second Q:
// both run from 0.1 to 100, but a step is about 5.6% with 127 positions and 0.8% with 900.
constexpr TParamRow kChannelEQParams[55] = {
    // index kind               name                    short              unit      min   max  positions preset format
    { EQParam(kEQLowCut, kEQOn),      EParamKind::OnOff,  "Low Cut On/Off",       "Low Cut",         "",       0,    0,   0,   0 },
    { EQParam(kEQLowCut, kEQFreq),    EParamKind::Points, "Low Cut Frequency",    "Low Cut Freq",    "Hz",     0,    0,   0,   20, "#3.2f", { .points = kFreqs } },
    { EQParam(kEQLowCut, kEQGain),    EParamKind::Menu,   "Low Cut Slope",        "Low Cut Slope",   "dB/Oct", 0,    0,   0,   4, "%f", { .sharedMenu = kSlopes } },
    { EQParam(kEQLowCut, kEQQ),       EParamKind::Log,    "Low Cut Q-Factor",     "Low Cut Q",       "",       0.1f, 100, 127, 0.707f, "#3.2f", { .digits = 2, .flags = kModulated } },
    { EQParam(kEQLowShelf, kEQOn),    EParamKind::OnOff,  "Low Shelf On/Off",     "Low Shelf",       "",       0,    0,   0,   1 },
    { EQParam(kEQLowShelf, kEQFreq),  EParamKind::Points, "Low Shelf Frequency",  "Low Shelf Freq",  "Hz",     0,    0,   0,   75, "#3.2f", { .points = kFreqs } },
    { EQParam(kEQLowShelf, kEQGain),  EParamKind::Linear, "Low Shelf Gain",       "Low Shelf Gain",  "dB",     -24,  24,  480, 0, "%.1f", kGain },
    { EQParam(kEQLowShelf, kEQQ),     EParamKind::Log,    "Low Shelf Q-Factor",   "Low Shelf Q",     "",       0.1f, 2,   52,  1, "#3.2f", { .digits = 2, .flags = kModulated } },
    { EQParam(kEQPeak1, kEQOn),       EParamKind::OnOff,  "Peak 1 On/Off",        "Peak1 Cut",       "",       0,    0,   0,   1 },
    { EQParam(kEQPeak1, kEQFreq),     EParamKind::Points, "Peak 1 Frequency",     "Peak 1 Freq",     "Hz",     0,    0,   0,   100, "#3.2f", { .points = kFreqs } },
    { EQParam(kEQPeak1, kEQGain),     EParamKind::Linear, "Peak 1 Gain",          "Peak 1 Gain",     "dB",     -24,  24,  480, 0, "%.1f", kGain },
    { EQParam(kEQPeak1, kEQQ),        EParamKind::Log,    "Peak 1 Q-Factor",      "Peak 1 Q",        "",       0.1f, 100, 127, 0.6f, "#3.2f", { .digits = 2, .flags = kModulated | C::kFlagSymmetric } },
    { EQRealQ(kEQPeak1),              EParamKind::Log,    "Peak 1 Real Q",        "Peak 1 Real Q",   "",       0.1f, 100, 900, 0.6f, "%f", { .flags = kInternal } },
    { EQParam(kEQPeak2, kEQOn),       EParamKind::OnOff,  "Peak 2 On/Off",        "Peak2 Cut",       "",       0,    0,   0,   1 },
    { EQParam(kEQPeak2, kEQFreq),     EParamKind::Points, "Peak 2 Frequency",     "Peak 2 Freq",     "Hz",     0,    0,   0,   250, "#3.2f", { .points = kFreqs } },
    { EQParam(kEQPeak2, kEQGain),     EParamKind::Linear, "Peak 2 Gain",          "Peak 2 Gain",     "dB",     -24,  24,  480, 0, "%.1f", kGain },
    { EQParam(kEQPeak2, kEQQ),        EParamKind::Log,    "Peak 2 Q-Factor",      "Peak 2 Q",        "",       0.1f, 100, 127, 0.6f, "#3.2f", { .digits = 2, .flags = kModulated | C::kFlagSymmetric } },
    { EQRealQ(kEQPeak2),              EParamKind::Log,    "Peak 2 Real Q",        "Peak 2 Real Q",   "",       0.1f, 100, 900, 0.6f, "%f", { .flags = kInternal } },
    { EQParam(kEQPeak3, kEQOn),       EParamKind::OnOff,  "Peak 3 On/Off",        "Peak3 Cut",       "",       0,    0,   0,   1 },
    { EQParam(kEQPeak3, kEQFreq),     EParamKind::Points, "Peak 3 Frequency",     "Peak 3 Freq",     "Hz",     0,    0,   0,   750, "#3.2f", { .points = kFreqs } },
    { EQParam(kEQPeak3, kEQGain),     EParamKind::Linear, "Peak 3 Gain",          "Peak 3 Gain",     "dB",     -24,  24,  480, 0, "%.1f", kGain },
    { EQParam(kEQPeak3, kEQQ),        EParamKind::Log,    "Peak 3 Q-Factor",      "Peak 3 Q",        "",       0.1f, 100, 127, 0.6f, "#3.2f", { .digits = 2, .flags = kModulated | C::kFlagSymmetric } },
    { EQRealQ(kEQPeak3),              EParamKind::Log,    "Peak 3 Real Q",        "Peak 3 Real Q",   "",       0.1f, 100, 900, 0.6f, "%f", { .flags = kInternal } },
    { EQParam(kEQPeak4, kEQOn),       EParamKind::OnOff,  "Peak 4 On/Off",        "Peak4 Cut",       "",       0,    0,   0,   1 },
    { EQParam(kEQPeak4, kEQFreq),     EParamKind::Points, "Peak 4 Frequency",     "Peak 4 Freq",     "Hz",     0,    0,   0,   2500, "#3.2f", { .points = kFreqs } },
    { EQParam(kEQPeak4, kEQGain),     EParamKind::Linear, "Peak 4 Gain",          "Peak 4 Gain",     "dB",     -24,  24,  480, 0, "%.1f", kGain },
    { EQParam(kEQPeak4, kEQQ),        EParamKind::Log,    "Peak 4 Q-Factor",      "Peak 4 Q",        "",       0.1f, 100, 127, 0.6f, "#3.2f", { .digits = 2, .flags = kModulated | C::kFlagSymmetric } },
    { EQRealQ(kEQPeak4),              EParamKind::Log,    "Peak 4 Real Q",        "Peak 4 Real Q",   "",       0.1f, 100, 900, 0.6f, "%f", { .flags = kInternal } },
    { EQParam(kEQHighShelf, kEQOn),   EParamKind::OnOff,  "High Shelf On/Off",    "High Shelf",      "",       0,    0,   0,   1 },
    { EQParam(kEQHighShelf, kEQFreq), EParamKind::Points, "High Shelf Frequency", "High Shelf Freq", "Hz",     0,    0,   0,   7500, "#3.2f", { .points = kFreqs } },
    { EQParam(kEQHighShelf, kEQGain), EParamKind::Linear, "High Shelf Gain",      "High Shelf Gain", "dB",     -24,  24,  480, 0, "%.1f", kGain },
    { EQParam(kEQHighShelf, kEQQ),    EParamKind::Log,    "High Shelf Q-Factor",  "High Shelf Q",    "",       0.1f, 2,   52,  1, "#3.2f", { .digits = 2, .flags = kModulated } },
    { EQParam(kEQHighCut, kEQOn),     EParamKind::OnOff,  "High Cut On/Off",      "High Cut",        "",       0,    0,   0,   0 },
    { EQParam(kEQHighCut, kEQFreq),   EParamKind::Points, "High Cut Frequency",   "High Cut Freq",   "Hz",     0,    0,   0,   20000, "#3.2f", { .points = kFreqs } },
    { EQParam(kEQHighCut, kEQGain),   EParamKind::Menu,   "High Cut Slope",       "High Cut Slope",  "dB/Oct", 0,    0,   0,   2, "%f", { .sharedMenu = kSlopes } },
    { EQParam(kEQHighCut, kEQQ),      EParamKind::Log,    "High Cut Q-Factor",    "High Cut Q",      "",       0.1f, 100, 127, 0.707f, "#3.2f", { .digits = 2, .flags = kModulated } },
    { kEQMasterGain,                  EParamKind::Linear, "Master  Gain",         "Master  Gain",    "dB",     -24,  24,  480, 0, "%.1f", kGain },
    { kEQAnalyzer,                    EParamKind::OnOff,     "Analyzer On/Off",     "Analyzer",            "",     0,   0,   0,  0, "%f", { .flags = kShown } },
    { kEQAnalyzerPosition,            EParamKind::Menu,      "Analyzer Position",   "Analyzer Pos",        "",     0,   0,   0,  2, "%f", { .flags = kShown, .sharedMenu = kPositions } },
    { kEQAnalyzerResolution,          EParamKind::Menu,      "Analyzer Resolution", "Analyzer Resolution", "",     0,   0,   0,  12.2f, "%f", { .flags = kShown, .sharedMenu = kResolutions } },
    { kEQAnalyzerMode,                EParamKind::Menu,      "Analyzer Mode",       "AnlMode",             "",     0,   0,   0,  0, "%f", { .flags = kShown, .sharedMenu = kAnalyzerModes } },
    { kEQAnalyzerDecay,               EParamKind::TwoLinear, "Analyzer Decay",      "AnlDcy",              "dB/s", 0,   30,  20, 10, "%f", { .plus = true, .flags = kShown | C::kFlagUnrestricted, .breakValue = 10, .breakPosition = 10 } },
    { kEQAnalyzerTop,                 EParamKind::Linear,    "Analyzer Top",        "Analyzer Top",        "",     20,  -40, 12, 0, "%f", { .plus = true, .flags = kShown } },
    { kEQAnalyzerRange,               EParamKind::Menu,      "Analyzer Range",      "Analyzer Range",      "",     0,   0,   0,  60, "%f", { .flags = kShown, .sharedMenu = kRanges } },
    { kEQGainQ,                       EParamKind::OnOff,     "Gain-Q Coupling",     "Gain-Q",              "",     0,   0,   0,  1, "%f", { .flags = kShown } },
    { kEQGainQMode,                   EParamKind::Menu,      "Gain-Q Couple Mode",  "GainQ Mode",          "",     0,   0,   0,  1, "%f", { .flags = kShown, .sharedMenu = kCouplings } },
    { kEQBandSelect,                  EParamKind::Linear,    "Band Select",         "Band",                "",     -1,  8,   9,  0, "%f", { .plus = true, .flags = kInternal | C::kFlagNotSaved } },
    { EQHandleY(kEQLowCut),           EParamKind::Linear, "Q Circle RelY 0", "Q Circle RelY 0", "", -1, 2, 600, 0, "%.2f", { .flags = kInternal } },
    { EQHandleY(kEQLowShelf),         EParamKind::Linear, "Q Circle RelY 1", "Q Circle RelY 1", "", -1, 2, 600, 0, "%.2f", { .flags = kInternal } },
    { EQHandleY(kEQPeak1),            EParamKind::Linear, "Q Circle RelY 2", "Q Circle RelY 2", "", -1, 2, 600, 0, "%.2f", { .flags = kInternal } },
    { EQHandleY(kEQPeak2),            EParamKind::Linear, "Q Circle RelY 3", "Q Circle RelY 3", "", -1, 2, 600, 0, "%.2f", { .flags = kInternal } },
    { EQHandleY(kEQPeak3),            EParamKind::Linear, "Q Circle RelY 4", "Q Circle RelY 4", "", -1, 2, 600, 0, "%.2f", { .flags = kInternal } },
    { EQHandleY(kEQPeak4),            EParamKind::Linear, "Q Circle RelY 5", "Q Circle RelY 5", "", -1, 2, 600, 0, "%.2f", { .flags = kInternal } },
    { EQHandleY(kEQHighShelf),        EParamKind::Linear, "Q Circle RelY 6", "Q Circle RelY 6", "", -1, 2, 600, 0, "%.2f", { .flags = kInternal } },
    { EQHandleY(kEQHighCut),          EParamKind::Linear, "Q Circle RelY 7", "Q Circle RelY 7", "", -1, 2, 600, 0, "%.2f", { .flags = kInternal } },
};

// Options of the display, together with the oversampling. Warp moves in steps of 0.05 (2 over 40
// positions) and the shift in whole steps from -5 to 5. The presets of warp, oversampling and gain
// display are repeated in kChannelEQViewFixed and should be changed in both tables.
constexpr TParamRow kChannelEQViewParams[5] = {
    { kEQWarp,          EParamKind::Linear, "dB Warp",               "dB Warp",        "", 0,  2, 40, 0, "%f", { .plus = true, .flags = kModulated | kInternal } },
    { kEQScaleMode,     EParamKind::Menu,   "EQ dB Scale Mode",      "EQ Scale",       "", 0,  0, 0,  60, "%f", { .flags = kShown, .sharedMenu = kScales } },
    { kEQScaleShift,    EParamKind::Linear, "EQ Scale Shift",        "EQ Shift",       "", -5, 5, 10, 0, "%f", { .plus = true, .flags = kShown } },
    { kEQOversampling,  EParamKind::Menu,   "Oversampling",          "Oversampling",   "", 0,  0, 0,  1, "%f", { .flags = kShown | C::kFlagSwitch, .sharedMenu = kSwitch12 } },
    { kEQVisualizeGain, EParamKind::OnOff,  "Visualize Master Gain", "Visualize Gain", "", 0,  0, 0,  1, "%f", { .flags = kShown } },
};
// Rows of kind Fix have no texts and no range; only the last number, the value, counts. Here it
// equals the preset in kChannelEQViewParams: no warp, oversampling off (1) and the master gain
// shown. Scale mode and shift have no row here, so this table gives no value for them.
constexpr TParamRow kChannelEQViewFixed[3] = {
    { kEQWarp,          EParamKind::Fix, "", "", "", 0, 0, 0, 0 },
    { kEQOversampling,  EParamKind::Fix, "", "", "", 0, 0, 0, 1 },
    { kEQVisualizeGain, EParamKind::Fix, "", "", "", 0, 0, 0, 1 },
};
// The choice of what is equalised, which needs two channels. The preset 0 is "Stereo", the first
// entry of kProcessings.
constexpr TParamRow kChannelEQStereoParams[1] = {
    { kEQProcessing,
      EParamKind::Menu,
      "Channel Processing",
      "Processing",
      "",
      0,
      0,
      0,
      0,
      "%f",
      { .flags = kShown, .sharedMenu = kProcessings } },
};
// The counterpart for one channel, fixed at the value of kStereo. CChannelEQ::FindShares also
// takes kStereo whenever there is a single output, so the two agree.
constexpr TParamRow kChannelEQMonoFixed[1] = { { kEQProcessing, EParamKind::Fix, "", "", "", 0, 0, 0, 0 } };
// A table of its own, so that the window can be offered or fixed independently of the other
// options. The preset 1 is a value and means "Raised Cosine".
constexpr TParamRow kChannelEQWindow[1] = {
    { kEQWindowType,
      EParamKind::Menu,
      "Window Type",
      "Window Type",
      "",
      0,
      0,
      0,
      1,
      "%f",
      { .flags = kShown | C::kFlagUnrestricted, .sharedMenu = kWindows } },
};
// Fixes the window at 1, "Raised Cosine", the same as the preset of the menu above, so both tables
// start from the same window.
constexpr TParamRow kChannelEQWindowFixed[1] = { { kEQWindowType, EParamKind::Fix, "", "", "", 0, 0, 0, 1 } };
}
