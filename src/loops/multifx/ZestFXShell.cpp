/*
 * Builds the parameter side of an effect whose sound is made by CZestFX: constexpr tables describe
 * the controllers, and the shell turns them into controllers, rules between them and texts.
 * OnSetup defines the meter values, creates the engine with a pointer to them, then adds
 * controllers and finally the rules that look those controllers up, so its order matters. After
 * that a change reaches the shell by three routes: ControlChange refreshes names, delay and tail,
 * EngineChange hands plain values to the engine, and ControllerChange works out the two LFO rates
 * including the pad's influence. GetSyncValueInfo describes the meter values that OnSetup defined.
 */
#include "loops/multifx/ZestFXShell.h"
#include "dsp/Units.h"
#include "effects/dynamics/SideChainLayouts.h"
#include "framework/MeterInfo.h"
#include "loops/multifx/DEPMenuItemState.h"
#include "loops/multifx/FilterKnobs.h"
#include "loops/multifx/NumberDisplay.h"
#include "loops/multifx/OutputLevelDisplay.h"
#include "loops/multifx/ParamDisplays.h"
#include "params/CTRLMenu.h"
#include "params/LinkRules.h"
#include "params/SyncControllers.h"
#include "platform/Preferences.h"
#include <cmath>

// The namespace is inline, so code outside it, such as the factory function at the end, can name
// its classes without a qualifier.
inline namespace vxdsp {

using namespace Zest;

using C = CCTRLController;

// Turns typed milliseconds into the logarithmic 0 to 1 value of the release: 5 ms gives log10(1) /
// 3 = 0, 500 ms gives 2 / 3 and 5000 ms gives 1. Raising the input to at least 5 keeps zero and
// negative input away from the logarithm. There is no upper limit here, so more than 5000 ms gives
// a value above 1.
static float ValueOfRelease(float fMs) { return std::log10(0.2f * std::max(fMs, 5.0f)) / 3.0f; }
// Inverse of a curve made of two straight lines that meet at 0.5, which gives short times half of
// the fader. The unit is guessed from the size of the number, as the text may be typed either way:
// 0.5 is read as 500 ms, 250 as 250 ms.
static float ValueOfEnvelope(float f) // f: seconds up to 10, milliseconds above
{
    // Exactly 10 still counts as seconds and becomes 10000 ms, the top of the range; anything just
    // above it, such as 11, is 11 ms and lands near the bottom.
    const float fMs = f <= 10.0f ? 1000.0f * f : f;
    // 10 ms gives 0, 500 ms gives 490 / 1980 = 0.247, 1000 ms gives 0.5 by either formula, and 10
    // s gives 0.5 + 9000 / 18000 = 1. Input below 10 ms comes out slightly negative, as nothing is
    // limited here.
    return fMs <= 1000.0f ? (fMs - 10.0f) / 1980.0f : 0.5f + (fMs - 1000.0f) / 18000.0f;
}

// The parameter holds 1 minus the gain, so a higher value means more reduction: 0.5 is shown as
// about -6 dB, and a typed -20 becomes 1 - 0.1 = 0.9. The row of kCompressorAmount ends at 0.99,
// which is -40 dB; at 1 the gain would be 0, which has no finite level in dB.
static constexpr CNumberDisplay::TScale kReductionScale = { "%.0f", [](float v) { return DbFromGain(1.0f - v); },
                                                            [](float fDB) { return 1.0f - GainFromDb(fDB); } };
// The text comes from the compressor's own conversion, so it follows what the compressor does.
// ValueOfRelease has to stay the inverse of that function, or a typed time would read back as a
// different one.
static constexpr CNumberDisplay::TScale kReleaseScale = { "%.0f", CZestCompressor::ConvertReleaseUnitToMs,
                                                          ValueOfRelease };
// Shows seconds, hence the factor of 0.001 on the milliseconds. If the curve behind EnvelopeMsOf
// changes, ValueOfEnvelope has to change with it.
static constexpr CNumberDisplay::TScale kEnvelopeScale = { "%2.2f", [](float v) { return 0.001f * EnvelopeMsOf(v); },
                                                           ValueOfEnvelope };

// The scale is a template argument so that each scale yields an ordinary function taking just the
// controller, which is what the finish entry of a constexpr row can hold. This needs scales with
// static storage, as a reference to a local one can't be a template argument.
template <const CNumberDisplay::TScale& kScale> static void ShowAs(C& c)
{
    // The controller owns the new mapper, and assigning it destroys the one that was there before.
    c.m_pStringMapper = std::make_unique<CNumberDisplay>(&c, kScale);
}
// Has the same signature as ShowAs, so that the row of kOutput can name it as its finish function.
static void ShowOutput(C& c) { c.m_pStringMapper = std::make_unique<COutputLevelDisplay>(&c, 1.0f); }

// Listed in the order of the menu, while the number is the value that the parameter holds: Tube is
// third but has the value 7. Entries can be moved freely, but a changed number would give stored
// values another meaning, and kDistortionTargets is indexed by the same numbers.
static constexpr TParamEntry kDistortionTypes[] = {
    { "Soft Saturation", 8, "Sat" }, { "Diode", 1, "Diode" }, { "Tube", 7, "Tube" }, { "Scream", 4, "Scream" },
    { "Vari Drive", 2, "Drive" }, { "Squared", 5, "Squared" }, { "Dirt", 6, "Dirt" }, { "Grit", 3, "Grit" },
    { "Bit Crusher", 0, "Bit Crush" }, { "Downsampler", 9, "Downsmp" }, { "Exciter", 10, "Excite" }
};
static constexpr TParamEntry kBandPassTypes[] = { { "Classic", 0 }, { "Smooth", 1 }, { "Edgy", 2 },
                                                  { "Rich", 3 },    { "Sharp", 4 },  { "Gritty", 5 } };
static constexpr TParamEntry kModFXModes[] = {
    { "Classic", 0, "Classic" }, { "Soft", 1, "Soft" }, { "Doubler", 2, "Doubler" }, { "Heavy", 3, "Heavy" }
};
// Warm comes first and has the value 2, which is also the default in the row of kBassMode.
static constexpr TParamEntry kBassModes[] = { { "Warm", 2 }, { "Classic", 0 }, { "Clip", 1 } };
// The values are the compressor's own constants, so this list can be put in another order without
// touching the compressor.
static constexpr TParamEntry kCompressorModes[] = {
    { "Classic", CZestCompressor::kClassic },
    { "Clip", CZestCompressor::kClip },
    { "Juniper", CZestCompressor::kJuniper },
    { "Studio VCA", CZestCompressor::kStudioVCA },
    { "Divuvi DID", CZestCompressor::kDivuviDID },
    { "Classic VCA", CZestCompressor::kClassicVCA },
    { "Vintage VCA", CZestCompressor::kVintageVCA },
    { "Vintage FET", CZestCompressor::kVintageFET },
    { "Vintage Opto", CZestCompressor::kVintageOpto }
};
// GetProcessDelay compares the chosen value with CZestFXLimiter's constants, so the numbers here
// have to agree with them.
static constexpr TParamEntry kLimiterModes[] = { { "Off", 0 },
                                                 { "Hard Clipping", 1, "Clip" },
                                                 { "Soft Limiting", 2, "Soft" } };
// The order is for reading and the values have gaps. The default of 0 in the rows of both LFOs
// therefore means Triangle, not the first item.
static constexpr TParamEntry kLfoShapes[] = {
    { "Sine", 7 }, { "Triangle", 0 }, { "Ramp Up", 2 }, { "Ramp Down", 1 }, { "Square", 4 }, { "Random Hold", 5 },
    { "Random Glide", 12 }
};

// Names of distortions as targets, by their mode
static constexpr TParamEntry kDistortionTargets[] = {
    { "Distortion Bit Crusher", 0, "Dist Bit Crusher" }, { "Distortion Diode", 1, "Dist Diode" },
    { "Distortion Vari Drive", 2, "Dist Vari Drive" }, { "Distortion Grit", 3, "Dist Grit" },
    { "Distortion Scream", 4, "Dist Scream" }, { "Distortion Squared", 5, "Dist Squared" },
    { "Distortion Dirt", 6, "Dist Dirt" }, { "Distortion Tube", 7, "Dist Tube" },
    { "Distortion Soft Saturation", 8, "Dist Soft Saturation" }, { "Distortion Downsampler", 9, "Dist Downsampler" },
    { "Distortion Exciter", 10, "Dist Exciter" }
};

// The order matters beyond the menu, because kLfoTargets is cut out of this table by position:
// None has to stay first and the four LFO entries last. Each value is the ID of the parameter to
// be moved, which lets ControllerChange compare a chosen target directly with an ID.
static constexpr TParamEntry kPadTargets[] = {
    { "None", kNoTarget, "None" }, { "Bandpass Low Cutoff", kLowCutoff, "BP Low Cut" },
    { "Bandpass High Cutoff", kHighCutoff, "BP High Cut" }, { "Bandpass Low Resonance", kLowResonance, "BP Low Res" },
    { "Bandpass High Resonance", kHighResonance, "BP High Res" },
    { "Bandpass Reject Mix", kRejectMix, "BP Reject Mix" }, { "Distortion Drive 1", kDrive1, "Dist Drive 1" },
    { "Distortion Drive 2", kDrive2, "Dist Drive 2" }, { "Distortion Drive 3", kDrive3, "Dist Drive 3" },
    { "Envelope Attack", kAttack, "Env Attack" }, { "Envelope Release", kRelease, "Env Release" },
    { "Envelope Depth", kEnvelopeDepth, "Env Depth" }, { "Filter Cutoff", kCutoff, "Filt Cut" },
    { "Filter Resonance", kResonance, "Filt Res" }, { "Filter Drive", kFilterDrive, "Filt Drive" },
    { "Filter Mix", kFilterMix, "Filt Mix" }, { "Mod FX Mix", kModFXMix, "ModFX Mix" },
    { "Mod FX Rate", kModFXRate, "ModFX Rate" }, { "Bass Enhancer Amount", kBassAmount, "Bass Amount" },
    { "Bass Enhancer Tune", kBassTune, "Bass Tune" }, { "Compressor Amount", kCompressorAmount, "Comp Amount" },
    { "Compressor Release", kCompressorRelease, "Comp Rel" }, { "Master Mix", kMix, "Mast Mix" },
    { "Master Output", kOutput, "Mast Output" }, { "LFO 1 Rate", kLfo1Rate, "LFO1 Rate" },
    { "LFO 1 Depth", kLfo1Depth, "LFO1 Depth" }, { "LFO 2 Rate", kLfo2Rate, "LFO2 Rate" },
    { "LFO 2 Depth", kLfo2Depth, "LFO2 Depth" }
};
// A view of entries 1 to 23, from Bandpass Low Cutoff to Master Output. It leaves out None and the
// four LFO entries, so an LFO can't be aimed at an LFO. A target added to the middle of
// kPadTargets needs a larger count here, or Master Output drops off the end.
static constexpr std::span<TParamEntry const> kLfoTargets(kPadTargets + 1, 23);
static constexpr auto kEnvelopeTargets = [] { // it can't modulate itself
    // 23 targets less attack, release and depth leave 20. The size has to follow kLfoTargets: as
    // this runs at compile time, one entry too many fails to compile, but one too few leaves a
    // blank item at the end of the menu.
    std::array<TParamEntry, 20> a;
    // The test is a range of IDs, so it relies on attack, release and depth lying next to each
    // other, with no ID of another target between kAttack and kEnvelopeDepth.
    std::copy_if(kLfoTargets.begin(), kLfoTargets.end(), a.begin(),
                 [](TParamEntry const& e) { return int(e.value) < kAttack || int(e.value) > kEnvelopeDepth; });
    return a;
}();

// The default of a menu is a value, not a position: the targets' 29 and 73 lie beyond the 28
// entries of kPadTargets. Other code relies on neighbouring IDs: a drive follows its distortion
// type, a pad depth follows its target, and both LFO blocks have the same layout. kNoTarget has a
// hidden row of its own, so None in a menu is the ID of an existing parameter. A finish function
// changes how a value is written, while the parameter itself keeps the range given in its row.
static constexpr TParamRow kParams[] = {
    { kBandPass,          EParamKind::Plain,    "Bandpass",       "",            "",   0,     0,     0,    0 },
    { kBandPassOn,        EParamKind::OnOff,    "On",             "On",          "",   0,     0,     0,    0, "%f", { .prefix = "Bandpass", .shortPrefix = "BP" } },
    { kLowCutoff,         EParamKind::Linear,   "Low Cutoff",     "Low Cut",     "",   0,     1,     1000, 0, "#3.0f", { .prefix = "Bandpass", .shortPrefix = "BP", .finish = ShowHertz } },
    { kHighCutoff,        EParamKind::Linear,   "High Cutoff",    "High Cut",    "",   0,     1,     1000, 1, "#3.0f", { .prefix = "Bandpass", .shortPrefix = "BP", .finish = ShowHertz } },
    { kLowResonance,      EParamKind::Linear,   "Low Resonance",  "Low Res",     "%",  0,     1,     1000, 0.5f, "#3.1f", { .prefix = "Bandpass", .shortPrefix = "BP", .finish = ShowRange<0, 100> } },
    { kHighResonance,     EParamKind::Linear,   "High Resonance", "High Res",    "%",  0,     1,     1000, 0.5f, "#3.1f", { .prefix = "Bandpass", .shortPrefix = "BP", .finish = ShowRange<0, 100> } },
    { kRejectMix,         EParamKind::Linear,   "Reject Mix",     "Reject Mix",  "%",  0,     1,     1000, 0, "#3.1f", { .prefix = "Bandpass", .shortPrefix = "BP", .finish = ShowRange<0, 100> } },
    { kBandPassType,      EParamKind::Menu,     "Type",           "Type",        "",   0,     0,     0,    0, "%f", { .flags = C::kFlagTakenOver, .prefix = "Bandpass", .shortPrefix = "BP", .sharedMenu = kBandPassTypes } },
    { kDistortion,        EParamKind::Plain,    "Distortion",     "",            "",   0,     0,     0,    0 },
    { kDistortionOn,      EParamKind::OnOff,    "On",             "On",          "",   0,     0,     0,    0, "%f", { .prefix = "Distortion", .shortPrefix = "Dist" } },
    { kDistortionType1,   EParamKind::Menu,     "Type 1",         "Type 1",      "",   0,     0,     0,    0, "%f", { .flags = C::kFlagTakenOver, .prefix = "Distortion", .shortPrefix = "Dist", .sharedMenu = kDistortionTypes } },
    { kDrive1,            EParamKind::Linear,   "Drive 1",        "Drive 1",     "%",  0,     1,     1000, 0, "#3.1f", { .prefix = "Distortion", .shortPrefix = "Dist", .finish = ShowRange<0, 100> } },
    { kDistortionType2,   EParamKind::Menu,     "Type 2",         "Type 2",      "",   0,     0,     0,    3, "%f", { .flags = C::kFlagTakenOver, .prefix = "Distortion", .shortPrefix = "Dist", .sharedMenu = kDistortionTypes } },
    { kDrive2,            EParamKind::Linear,   "Drive 2",        "Drive 2",     "%",  0,     1,     1000, 0, "#3.1f", { .prefix = "Distortion", .shortPrefix = "Dist", .finish = ShowRange<0, 100> } },
    { kDistortionType3,   EParamKind::Menu,     "Type 3",         "Type 3",      "",   0,     0,     0,    6, "%f", { .flags = C::kFlagTakenOver, .prefix = "Distortion", .shortPrefix = "Dist", .sharedMenu = kDistortionTypes } },
    { kDrive3,            EParamKind::Linear,   "Drive 3",        "Drive 3",     "%",  0,     1,     1000, 0, "#3.1f", { .prefix = "Distortion", .shortPrefix = "Dist", .finish = ShowRange<0, 100> } },
    { kFilter,            EParamKind::Plain,    "Filter",         "",            "",   0,     0,     0,    0 },
    { kFilterOn,          EParamKind::OnOff,    "On",             "On",          "",   0,     0,     0,    0, "%f", { .prefix = "Filter", .shortPrefix = "Filt" } },
    { kFilterType,        EParamKind::Menu,     "Type",           "Type",        "",   0,     0,     0,    0, "%f", { .flags = C::kFlagTakenOver, .prefix = "Filter", .shortPrefix = "Filt", .sharedMenu = kFilterTypes, .finish = DisableLines } },
    { kCutoff,            EParamKind::Linear,   "Cutoff",         "Cutoff",      "",   0,     1,     1000, 0.5f, "#3.0f", { .prefix = "Filter", .shortPrefix = "Filt" } },
    { kResonance,         EParamKind::Linear,   "Resonance",      "Res",         "%",  0,     1,     1000, 0, "#3.1f", { .prefix = "Filter", .shortPrefix = "Filt" } },
    { kFilterDrive,       EParamKind::Linear,   "Drive",          "Drive",       "%",  0,     1,     1000, 0, "#3.1f", { .prefix = "Filter", .shortPrefix = "Filt", .finish = ShowRange<0, 100> } },
    { kFilterMix,         EParamKind::Linear,   "Mix",            "Mix",         "%",  0,     1,     1000, 1, "#3.1f", { .prefix = "Filter", .shortPrefix = "Filt", .finish = ShowRange<0, 100> } },
    { kModFX,             EParamKind::Plain,    "Mod FX",         "",            "",   0,     0,     0,    0 },
    { kModFXOn,           EParamKind::OnOff,    "On",             "On",          "",   0,     0,     0,    0, "%f", { .prefix = "Mod FX", .shortPrefix = "ModFX" } },
    { kModFXMix,          EParamKind::Linear,   "Mix",            "Mix",         "%",  0,     1,     1000, 0.5f, "#3.1f", { .prefix = "Mod FX", .shortPrefix = "ModFX", .finish = ShowRange<0, 100> } },
    { kModFXRate,         EParamKind::Linear,   "Rate",           "Rate",        "Hz", 0,     1,     1000, 0.1f, "#3.2f", { .prefix = "Mod FX", .shortPrefix = "ModFX", .finish = ShowModFXRate } },
    { kModFXMode,         EParamKind::Menu,     "Mode",           "Mode",        "",   0,     0,     0,    0, "%f", { .flags = C::kFlagTakenOver, .prefix = "Mod FX", .shortPrefix = "ModFX", .sharedMenu = kModFXModes } },
    { kBass,              EParamKind::Plain,    "Bass Enhancer",  "",            "",   0,     0,     0,    0 },
    { kBassOn,            EParamKind::OnOff,    "On",             "On",          "",   0,     0,     0,    0, "%f", { .prefix = "Bass Enhancer", .shortPrefix = "Bass" } },
    { kBassAmount,        EParamKind::Linear,   "Amount",         "Amount",      "%",  0,     1,     1000, 0.5f, "#3.1f", { .prefix = "Bass Enhancer", .shortPrefix = "Bass", .finish = ShowRange<0, 100> } },
    { kBassTune,          EParamKind::Linear,   "Tune",           "Tune",        "Hz", 0,     1,     1000, 0.5f, "#3.0f", { .prefix = "Bass Enhancer", .shortPrefix = "Bass", .finish = ShowRange<30, 150> } },
    { kBassMode,          EParamKind::Menu,     "Mode",           "Mode",        "",   0,     0,     0,    2, "%f", { .flags = C::kFlagTakenOver, .prefix = "Bass Enhancer", .shortPrefix = "Bass", .sharedMenu = kBassModes } },
    { kCompressor,        EParamKind::Plain,    "Compressor",     "",            "",   0,     0,     0,    0 },
    { kCompressorOn,      EParamKind::OnOff,    "On",             "On",          "",   0,     0,     0,    0, "%f", { .prefix = "Compressor", .shortPrefix = "Comp" } },
    { kCompressorAmount,  EParamKind::Linear,   "Amount",         "Amount",      "dB", 0,     0.99f, 1000, 0.5f, "%f", { .prefix = "Compressor", .shortPrefix = "Comp", .finish = ShowAs<kReductionScale> } },
    { kCompressorRelease, EParamKind::Linear,   "Release",        "Rel",         "ms", 0,     1,     1000, 0.5f, "%f", { .prefix = "Compressor", .shortPrefix = "Comp", .finish = ShowAs<kReleaseScale> } },
    { kCompressorMode,    EParamKind::Menu,     "Mode",           "Mode",        "",   0,     0,     0,    0, "%f", { .flags = C::kFlagTakenOver, .prefix = "Compressor", .shortPrefix = "Comp", .sharedMenu = kCompressorModes } },
    { kMaster,            EParamKind::Plain,    "Master",         "",            "",   0,     0,     0,    0 },
    { kInputGain,         EParamKind::Linear,   "Input Gain",     "Input",       "dB", -30,   30,    1000, 0, "#3.1f", { .prefix = "Master", .shortPrefix = "Mast" } },
    { kMix,               EParamKind::Linear,   "Mix",            "Mix",         "%",  0,     1,     1000, 1, "#3.1f", { .prefix = "Master", .shortPrefix = "Mast", .finish = ShowRange<0, 100> } },
    { kOutput,            EParamKind::Linear,   "Output",         "Output",      "dB", 0,     1,     1000, 1, "%f", { .prefix = "Master", .shortPrefix = "Mast", .finish = ShowOutput } },
    { kLimiter,           EParamKind::Menu,     "Limiter",        "Limiter",     "",   0,     0,     0,    1, "%f", { .flags = C::kFlagTakenOver, .prefix = "Master", .shortPrefix = "Mast", .sharedMenu = kLimiterModes } },
    { kNoTarget,          EParamKind::Linear,   "None",           "None",        "",   0,     1,     100,  0, "%f", { .flags = C::kFlagTakenOver | C::kFlagHidden } },
    { kPad,               EParamKind::Plain,    "XY Pad",         "",            "",   0,     0,     0,    0 },
    { kXOn,               EParamKind::OnOff,    "X On",           "X On",        "",   0,     0,     0,    1, "%f", { .flags = C::kFlagTakenOver, .prefix = "XY Pad", .shortPrefix = "XYPad" } },
    { kYOn,               EParamKind::OnOff,    "Y On",           "Y On",        "",   0,     0,     0,    1, "%f", { .flags = C::kFlagTakenOver, .prefix = "XY Pad", .shortPrefix = "XYPad" } },
    { kX,                 EParamKind::Linear,   "X",              "X",           "%",  0,     1,     1000, 0, "#3.1f", { .finish = ShowRange<0, 100> } },
    { kY,                 EParamKind::Linear,   "Y",              "Y",           "%",  0,     1,     1000, 0, "#3.1f", { .finish = ShowRange<0, 100> } },
    { kXTarget1,          EParamKind::Menu,     "X Target 1",     "X Target 1",  "",   0,     0,     0,    29, "%f", { .flags = C::kFlagTakenOver, .prefix = "XY Pad", .shortPrefix = "XYPad", .sharedMenu = kPadTargets } },
    { kXDepth1,           EParamKind::Linear,   "X Depth 1",      "X Depth 1",   "%",  -1,    1,     1000, 0, "#3.0f", { .flags = C::kFlagTakenOver, .prefix = "XY Pad", .shortPrefix = "XYPad", .finish = ShowRange<-100, 100> } },
    { kXTarget2,          EParamKind::Menu,     "X Target 2",     "X Target 2",  "",   0,     0,     0,    73, "%f", { .flags = C::kFlagTakenOver, .prefix = "XY Pad", .shortPrefix = "XYPad", .sharedMenu = kPadTargets } },
    { kXDepth2,           EParamKind::Linear,   "X Depth 2",      "X Depth 2",   "%",  -1,    1,     1000, 0, "#3.0f", { .flags = C::kFlagTakenOver, .prefix = "XY Pad", .shortPrefix = "XYPad", .finish = ShowRange<-100, 100> } },
    { kYTarget1,          EParamKind::Menu,     "Y Target 1",     "Y Target 1",  "",   0,     0,     0,    30, "%f", { .flags = C::kFlagTakenOver, .prefix = "XY Pad", .shortPrefix = "XYPad", .sharedMenu = kPadTargets } },
    { kYDepth1,           EParamKind::Linear,   "Y Depth 1",      "Y Depth 1",   "%",  -1,    1,     1000, 0, "#3.0f", { .flags = C::kFlagTakenOver, .prefix = "XY Pad", .shortPrefix = "XYPad", .finish = ShowRange<-100, 100> } },
    { kYTarget2,          EParamKind::Menu,     "Y Target 2",     "Y Target 2",  "",   0,     0,     0,    73, "%f", { .flags = C::kFlagTakenOver, .prefix = "XY Pad", .shortPrefix = "XYPad", .sharedMenu = kPadTargets } },
    { kYDepth2,           EParamKind::Linear,   "Y Depth 2",      "Y Depth 2",   "%",  -1,    1,     1000, 0, "#3.0f", { .flags = C::kFlagTakenOver, .prefix = "XY Pad", .shortPrefix = "XYPad", .finish = ShowRange<-100, 100> } },
    { kEnvelope,          EParamKind::Plain,    "Envelope",       "",            "",   0,     0,     0,    0 },
    { kEnvelopeOn,        EParamKind::OnOff,    "On",             "On",          "",   0,     0,     0,    1, "%f", { .flags = C::kFlagTakenOver, .prefix = "Envelope", .shortPrefix = "Env" } },
    { kEnvelopeTarget,    EParamKind::Menu,     "Target",         "Targ",        "",   0,     0,     0,    29, "%f", { .flags = C::kFlagTakenOver, .prefix = "Envelope", .shortPrefix = "Env", .sharedMenu = kEnvelopeTargets } },
    { kAttack,            EParamKind::Linear,   "Attack",         "Attack",      "s",  0,     1,     1000, 0.5f, "%f", { .prefix = "Envelope", .shortPrefix = "Env", .finish = ShowAs<kEnvelopeScale> } },
    { kRelease,           EParamKind::Linear,   "Release",        "Release",     "s",  0,     1,     1000, 0.5f, "%f", { .prefix = "Envelope", .shortPrefix = "Env", .finish = ShowAs<kEnvelopeScale> } },
    { kEnvelopeDepth,     EParamKind::Linear,   "Depth",          "Depth",       "%",  -1,    1,     1000, 0, "#3.1f", { .prefix = "Envelope", .shortPrefix = "Env", .finish = ShowRange<-1000, 1000> } },
    { kInputScale,        EParamKind::Poly,     "Input Scale",    "Input Scale", "",   0,     100,   127,  10, "#3.2f", { .digits = 2, .flags = C::kFlagTakenOver | C::kFlagHidden, .prefix = "Envelope", .shortPrefix = "Env", .exponent = 4.0f, .linearShare = 0.000125f } },
    { kLfo1,              EParamKind::Plain,    "LFO 1",          "",            "",   0,     0,     0,    0 },
    { kLfo1On,            EParamKind::OnOff,    "On",             "On",          "",   0,     0,     0,    0, "%f", { .flags = C::kFlagTakenOver, .prefix = "LFO 1", .shortPrefix = "LFO1" } },
    { kLfo1Target,        EParamKind::Menu,     "Target",         "Targ",        "",   0,     0,     0,    29, "%f", { .flags = C::kFlagTakenOver, .prefix = "LFO 1", .shortPrefix = "LFO1", .sharedMenu = kLfoTargets } },
    { kLfo1Shape,         EParamKind::Menu,     "Shape",          "Shape",       "",   0,     0,     0,    0, "%f", { .flags = C::kFlagTakenOver, .prefix = "LFO 1", .shortPrefix = "LFO1", .sharedMenu = kLfoShapes } },
    { kLfo1Sync,          EParamKind::OnOff,    "Sync",           "Sync",        "",   0,     0,     0,    1, "%f", { .flags = C::kFlagTakenOver, .prefix = "LFO 1", .shortPrefix = "LFO1" } },
    { kLfo1Rate,          EParamKind::PolySync, "Rate",           "Rate",        "Hz", 0.01f, 200,   1000, 0.25f, "#3.2f", { .digits = 2, .prefix = "LFO 1", .shortPrefix = "LFO1", .exponent = 4.0f, .linearShare = 0.02f, .notes = 29, .notesBackwards = true, .synced = true } },
    { kLfo1Depth,         EParamKind::Linear,   "Depth",          "Depth",       "%",  -1,    1,     1000, 0, "#3.1f", { .prefix = "LFO 1", .shortPrefix = "LFO1", .finish = ShowRange<-100, 100> } },
    { kLfo2,              EParamKind::Plain,    "LFO 2",          "",            "",   0,     0,     0,    0 },
    { kLfo2On,            EParamKind::OnOff,    "On",             "On",          "",   0,     0,     0,    0, "%f", { .flags = C::kFlagTakenOver, .prefix = "LFO 2", .shortPrefix = "LFO2" } },
    { kLfo2Target,        EParamKind::Menu,     "Target",         "Targ",        "",   0,     0,     0,    30, "%f", { .flags = C::kFlagTakenOver, .prefix = "LFO 2", .shortPrefix = "LFO2", .sharedMenu = kLfoTargets } },
    { kLfo2Shape,         EParamKind::Menu,     "Shape",          "Shape",       "",   0,     0,     0,    0, "%f", { .flags = C::kFlagTakenOver, .prefix = "LFO 2", .shortPrefix = "LFO2", .sharedMenu = kLfoShapes } },
    { kLfo2Sync,          EParamKind::OnOff,    "Sync",           "Sync",        "",   0,     0,     0,    1, "%f", { .flags = C::kFlagTakenOver, .prefix = "LFO 2", .shortPrefix = "LFO2" } },
    { kLfo2Rate,          EParamKind::PolySync, "Rate",           "Rate",        "Hz", 0.01f, 200,   1000, 0.25f, "#3.2f", { .digits = 2, .prefix = "LFO 2", .shortPrefix = "LFO2", .exponent = 4.0f, .linearShare = 0.02f, .notes = 29, .notesBackwards = true, .synced = true } },
    { kLfo2Depth,         EParamKind::Linear,   "Depth",          "Depth",       "%",  -1,    1,     1000, 0, "#3.1f", { .prefix = "LFO 2", .shortPrefix = "LFO2", .finish = ShowRange<-100, 100> } },
};

// For tuning the particles that the editor draws. Only there if the preference ShowZestFXEmitterParams is on.
static constexpr TParamRow kEmitterParams[] = {
    { kOpacity,   EParamKind::Linear, "Opacity Scale",   "Opacity Scale",   "", -10, 10,  1000, 4, "#3.2f", { .flags = C::kFlagTakenOver | C::kFlagUnrestricted } },
    { kLifetime,  EParamKind::Linear, "Lifetime Scale",  "Lifetime Scale",  "", 0,   5,   1000, 1, "#3.2f", { .flags = C::kFlagTakenOver | C::kFlagUnrestricted } },
    { kVelocity,  EParamKind::Linear, "Velocity Scale",  "Velocity Scale",  "", 0,   5,   1000, 0.6f, "#3.2f", { .flags = C::kFlagTakenOver | C::kFlagUnrestricted } },
    { kBirthrate, EParamKind::Linear, "Birthrate Scale", "Birthrate Scale", "", 0,   100, 1000, 10, "#3.2f", { .flags = C::kFlagTakenOver | C::kFlagUnrestricted } },
    { kHalo,      EParamKind::Linear, "Halo Distance",   "Halo Distance",   "", 0,   50,  1000, 5, "#3.2f", { .flags = C::kFlagTakenOver | C::kFlagUnrestricted } },
};

// Every menu that lists targets belongs here, as NameDrive and the rules made in OnSetup reach the
// menus through this list. NameDrive casts each one to CCTRLMenu, so only IDs of menu rows may be
// added.
static constexpr int kTargetMenus[] = { kLfo1Target, kLfo2Target, kEnvelopeTarget, kXTarget1,
                                        kYTarget1,   kXTarget2,   kYTarget2 };

// Only the description is set here. The engine and the controllers don't exist until OnSetup has
// run, which is why GetProcessDelay checks m_pFX first.
CZestFXShell::CZestFXShell()
    : CZestBriskFXBaseShell("Zest FX", "Zest FX", "Zest FX", kZestModules, kPropOrder), m_Shown(this)
{
    // The simplifying switch only adds the flag kNotOffered; the ID and the editor flag are the
    // same either way.
    SetPluginInfo(EPlugInID(288), kHasEditor | (m_bSimplifyPlugInsForSXdeskoOS ? long(kNotOffered) : 0L),
                  s_pMultiEffectsPath, nullptr);
    m_pWhat = "filter, distortion and more, moved by LFOs";
}

// The side chain is input bus 1, whose number of channels OnSetup passes to the engine.
tIOConfig const* const* CZestFXShell::GetIOConfigList() const { return kSideChainMonoToStereo; }

// The engine is made before the controllers because EngineChange and ControllerChange use m_pFX
// without a check. The rules come after the controllers, as they refer to them by ID.
long CZestFXShell::OnSetup()
{
    {
        // The session lasts until the closing brace, so all seven definitions fall into one
        // session, and it has ended before the engine is built.
        const UISyncManager::Session session(UISyncManager::SharedInstance(0));
        // Left and right have to be neighbours, here and for the output, because GetSyncValueInfo
        // finds the right channel by adding 1 to the index of the left. The range is repeated
        // there too and has to be changed in both places. The level starts at -100, the bottom of
        // the range.
        m_Shown.Define(CZestFX::kShownInput, "ZestFXInputLeft", -100.0, 12.0, -100.0, kSyncPeak, 100.0);
        m_Shown.Define(CZestFX::kShownInput + 1, "ZestFXInputRight", -100.0, 12.0, -100.0, kSyncPeak, 100.0);
        m_Shown.Define(CZestFX::kShownOutput, "ZestFXOutputLeft", -100.0, 12.0, -100.0, kSyncPeak, 150.0);
        m_Shown.Define(CZestFX::kShownOutput + 1, "ZestFXOutputRight", -100.0, 12.0, -100.0, kSyncPeak, 150.0);
        // The LFOs swing around 0, so they are combined by mean, where the levels use the peak.
        // GetSyncValueInfo reaches the second LFO as kShownLfo1 + 1, so these two indices have to
        // be neighbours as well.
        m_Shown.Define(CZestFX::kShownLfo1, "ZestFXLFO1", -0.5, 0.5, 0.0, kSyncMean);
        m_Shown.Define(CZestFX::kShownLfo2, "ZestFXLFO2", -0.5, 0.5, 0.0, kSyncMean);
        m_Shown.Define(CZestFX::kShownEnvelope, "ZestFXEnvelope", 0.0, 1.0, 0.0, kSyncMean);
    }
    // The engine keeps company with m_Shown through a plain pointer. m_Shown is declared before
    // m_pFX in the class, so it is destroyed after it and outlives the engine.
    m_pFX = std::make_unique<CZestFX>(GetSampleRate(), NumInputChannels(), GetNumChannelsOnInputBus(1),
                                      NumOutputChannels(), 512, &m_Shown);
    AddControllers(kParams);
    bool bExists;
    // Only the returned value decides; bExists is there because the call asks for it and isn't
    // read.
    if (PrefsGetBool("ShowZestFXEmitterParams", bExists))
        AddControllers(kEmitterParams);

    NewDependency(std::make_unique<CDEPDoubleSlider>(this, kLowCutoff, kHighCutoff, true, 0));
    // The IDs of sync and rate are found by their distance from the heading of LFO 1: for kLfo2, i
    // + kLfo1Sync - kLfo1 is kLfo2Sync only as long as both blocks of IDs have the same order.
    for (int i : { kLfo1, kLfo2 }) {
        auto pRule = std::make_unique<CDEPHandlePolySync>(this, i + kLfo1Sync - kLfo1);
        // The rate has to be registered before the rule is handed over, since pRule is empty after
        // the move.
        pRule->RegisterPolySync(GetController(i + kLfo1Rate - kLfo1));
        NewDependency(std::move(pRule));
    }
    // The assignment yields the member itself, so vMenus is another name for m_vTargetMenus and
    // not a copy. The range constructor widens the int IDs to long.
    std::vector<long> const& vMenus = m_vTargetMenus = { std::begin(kTargetMenus), std::end(kTargetMenus) };
    // This rule gets the target menus too, because cutoff, resonance and drive of the filter are
    // listed there by name as well.
    NewDependency(std::make_unique<CDEPFilterParameterName>(this, kFilterType, kFilterOn, kCutoff, kResonance,
                                                            kFilterDrive, vMenus));
    // Pairs each module's switch with those of its parameters that can be targets. None, Master
    // Mix and Master Output are missing because they belong to no switch. A new target in a module
    // that can be switched off needs an entry here as well as in kPadTargets.
    const struct { long m_lSwitch; std::vector<long> m_vItems; } aModules[] = {
        { kBandPassOn, { kLowCutoff, kHighCutoff, kLowResonance, kHighResonance, kRejectMix } },
        { kFilterOn, { kCutoff, kResonance, kFilterDrive, kFilterMix } },
        { kDistortionOn, { kDrive1, kDrive2, kDrive3 } },
        { kModFXOn, { kModFXMix, kModFXRate } },
        { kBassOn, { kBassAmount, kBassTune } },
        { kCompressorOn, { kCompressorAmount, kCompressorRelease } },
        { kEnvelopeOn, { kAttack, kRelease, kEnvelopeDepth } },
        { kLfo1On, { kLfo1Rate, kLfo1Depth } },
        { kLfo2On, { kLfo2Rate, kLfo2Depth } },
    };
    // Each rule gets all seven menus, though some of them lack some of its items: the LFO menus,
    // for example, have no LFO rates.
    for (const auto& module : aModules)
        NewDependency(std::make_unique<CDEPMenuItemState>(this, module.m_lSwitch, vMenus, module.m_vItems));
    // Comes last, so that the defaults are set when the engine, the controllers and the rules are
    // all in place.
    ResetAllControllersToDefaultValue();
    return 0;
}

// Names a drive in the menus of targets after its type of distortion
void CZestFXShell::NameDrive(int iDrive, long lType)
{
    // A value outside 0 to 10 changes nothing, and the menus keep the names they had.
    if (lType < 0 || lType >= long(std::size(kDistortionTargets)))
        return;
    // kDistortionTargets is sorted by value, so the type is its index: 7 gives Distortion Tube.
    // kDistortionTypes can't be used this way, as it is in the order of the menu.
    TParamEntry const& name = kDistortionTargets[lType];
    for (int iMenu : kTargetMenus) {
        // The cast isn't checked at run time; it holds because the rows of these IDs are all of
        // the kind Menu.
        auto* const pMenu = static_cast<CCTRLMenu*>(GetController(iMenu));
        // The item is searched by its value because its position differs: Drive 1 is at 6 in the
        // menus of the pad, but at 5 in those of the LFOs and the envelope, which have no None.
        // GetMaxPosition is itself a valid position, hence the <=. The values are small whole
        // numbers, so comparing floats for equality is exact.
        for (long p = 0; p <= pMenu->GetMaxPosition(); ++p)
            if (float f = 0.0f; pMenu->MapFaderPosToValue(p, f) && f == float(iDrive))
                pMenu->SetSelectionName(int(p), name.name, name.shortName, nullptr, f, true);
    }
}

void CZestFXShell::NameAxes()
{
    // Each axis has two targets that can contribute to its name, and kNoTarget tells NameAxis
    // which value stands for an unused one.
    NameAxis(0, kX, kXTarget1, kXTarget2, kNoTarget);
    NameAxis(1, kY, kYTarget1, kYTarget2, kNoTarget);
}

// Tells the host the tail's length. Without a comb everything rings about as long as a plain filter.
void CZestFXShell::ShowTail()
{
    // The chosen type counts only while the filter is on. Otherwise a comb that is switched off
    // would still lengthen the tail, so a plain low-pass stands in for it.
    const long lType = CtrlValue(kFilterOn) > 0.0f ? long(CtrlValue(kFilterType)) : long(eType_LP2_SVF);
    SetRegionGate(FilterTail(lType, CtrlValue(kResonance), GetSampleRate()));
}

// Updates what depends on a parameter outside the engine; the values themselves reach the engine
// through EngineChange and ControllerChange.
void CZestFXShell::ControlChange(long lIndex)
{
    switch (lIndex) {
    case kDistortionType1:
    case kDistortionType2:
    // Adding 1 leads from a distortion type to its drive, as their IDs alternate. The drive is
    // renamed in the menus first and the axes after that, since an axis may be aimed at that
    // drive.
    case kDistortionType3: NameDrive(int(lIndex) + 1, long(CtrlValue(lIndex))); return NameAxes();
    // GetProcessDelay answers the look-ahead for soft limiting and 0 for the other modes, so the
    // host has to be told that the delay may have changed.
    case kLimiter: return SetProcessDelayChanged();
    // These three parameters are what ShowTail reads, so a change to any of them may alter the
    // tail.
    case kFilterOn:
    case kFilterType:
    case kResonance: return ShowTail();
    case kXTarget1:
    case kXTarget2:
    case kYTarget1:
    case kYTarget2: return NameAxes();
    default: return;
    }
}

void CZestFXShell::EngineChange(long lIndex, float fValue)
{
    // The two rates are held back because the bare value lacks the pad's offset. ControllerChange
    // sends them through SetLfoRate instead, and passing them on here as well would bring in the
    // unmoved value.
    if (lIndex != kLfo1Rate && lIndex != kLfo2Rate)
        m_pFX->Coefficients(lIndex, fValue);
}

// The pad moves a rate along its fader, which may hold note values
void CZestFXShell::ControllerChange(C*)
{
    // For each axis: its switch, its position and its two target menus. The depth isn't listed, as
    // its ID is that of the target plus 1.
    static constexpr struct
    {
        int m_iOn, m_iPosition, m_aiTargets[2];
    } kAxes[] = { { kXOn, kX, { kXTarget1, kXTarget2 } }, { kYOn, kY, { kYTarget1, kYTarget2 } } };
    // Both rates are worked out anew whichever controller has changed; the argument isn't used.
    // That way changes to the pad, its switches, targets and depths are covered as well as those
    // to the rate itself.
    for (int iLfo = 0; iLfo < 2; ++iLfo) {
        const int iRate = iLfo ? kLfo2Rate : kLfo1Rate;
        // The cast relies on both rates being PolySync rows in kParams.
        auto const& rate = *static_cast<CCTRLPolySync const*>(GetController(iRate));
        float fOffset = 0.0f, fValue = rate.GetValue();
        long lPosition = 0;
        // If several positions have this value, it is the one that settings lead to
        rate.MapValueToFaderPos(fValue, lPosition);
        // Up to four contributions are added, as both axes may have both targets on the same rate.
        // An axis that is switched off adds nothing.
        for (const auto& axis : kAxes)
            for (int iTarget : axis.m_aiTargets)
                if (CtrlValue(iTarget) == float(iRate) && CtrlValue(axis.m_iOn) > 0.0f)
                    fOffset += float(CtrlGetFaderPosIntern(axis.m_iPosition)) * CtrlValue(iTarget + 1); // its depth
        // Without an offset the value goes on untouched, not by way of a fader position. Otherwise
        // the offset is cut to whole steps and the sum held at the ends of the fader: with the pad
        // at 500 and a depth of -0.5 the offset is -250, so a rate at 400 moves to 150, and one at
        // 100 stops at 0.
        if (fOffset != 0.0f)
            rate.MapFaderPosToValue(std::clamp(lPosition + long(fOffset), 0L, rate.GetMaxPosition()), fValue);
        // The controller goes along with the value, because the number alone doesn't tell whether
        // it is a frequency or a note value.
        m_pFX->SetLfoRate(iLfo, rate, fValue);
    }
}

// Translates the index and channel in the ID into one of the values defined in OnSetup. The answer
// is null if there is no such value.
void const* CZestFXShell::GetSyncValueInfo(void const* pID)
{
    const VXSyncValueIDCpp id(pID);
    const long lIndex = id.GetIndex();
    // The envelope is a single value for all channels, so it is answered before the channel is
    // checked.
    if (lIndex == 3)
        return MeterInfo("Envelope", 0.0, 1.0, m_Shown.ID(CZestFX::kShownEnvelope));
    // Everything else comes in pairs. Checking for negative numbers here also makes the conversion
    // to unsigned below valid.
    if (id.GetChannel() < 0 || id.GetChannel() > 1)
        return nullptr;
    const auto uChannel = unsigned(id.GetChannel());
    switch (lIndex) {
    case 0: return MeterInfo("Input", -100.0, 12.0, m_Shown.ID(CZestFX::kShownInput + uChannel));
    case 1: return MeterInfo("Output", -100.0, 12.0, m_Shown.ID(CZestFX::kShownOutput + uChannel));
    // Here the channel isn't a side of the signal but selects the LFO: 0 is the first, 1 the
    // second.
    case 2: return MeterInfo("LFO", -0.5, 0.5, m_Shown.ID(CZestFX::kShownLfo1 + uChannel));
    default: return nullptr;
    }
}
}

// The caller gets a plain pointer to a new object and has to take over its ownership.
CPlugInShell* NewInstanceCZestFXShell() { return new CZestFXShell; }
