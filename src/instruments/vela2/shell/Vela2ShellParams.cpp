// The parameters of the shell, and the menus of its modulation matrix
#include "instruments/vela2/Vela2Params.h"
#include "instruments/vela2/shell/Vela2EasyControls.h"
#include "instruments/vela2/shell/Vela2Rules.h"
#include "instruments/vela2/shell/Vela2Shell.h"
#include "params/CTRLMIDICtrlSelect.h"
#include "params/DEPMIDICtrlLearn.h"
#include "params/DEPValueString.h"
#include "params/LinkRules.h"
#include "params/NumberText.h"
#include "platform/Forever.h"
#include "synth/SynthMenus.h"
#include <cstring>

// Builds the parameter set of the shell from constant tables and then ties the parameters
// together. The tables hold rows of index, range, preset and options; AddParameters hands them to
// AddControllers, with an offset and a name prefix where one table serves several oscillators,
// envelopes or routes. Menus that depend on the state of the shell are made by the Create
// functions and added singly. SetSections and AddRules look parameters up by index, so they need
// AddParameters to have run. The buffers m_aacCtrlNames join both halves: the source menus show
// them, and a rule from AddRules is given them to fill.
inline namespace vxdsp {

using C = CCTRLController;
using M = TVela2Matrix;
using S = CCTRLMIDICtrlSelect;
using namespace Vela2Param;

// clang-format off
static constexpr TParamEntry kRandomGroups[] = {
    { "All" }, { "All except Mod Matrix+Pitch", kRandomAllButMatrix, "All w/o MM+P" },
    { "All except Vector Env", kRandomAllButVector, "All w/o Vec" }, { "Waves" }, { "RovuDuvis" }, { "Filters" },
    { "Envs" }, { "LFOs" }, { "Mod Matrix" }, { "FX" }, { "Vector Envelope", kRandomVector, "Vector" },
    { "Vector Env Mix Pad", kRandomVectorMix, "VectorMix" }, { "Vector Env XY Pad", kRandomVectorPad, "VectorXY" },
    { "Vector Env XY Pad X only", kRandomVectorPadX, "VectorX" },
    { "Vector Env XY Pad Y only", kRandomVectorPadY, "VectorY" },
    { "Vector Env Times", kRandomVectorTimes, "VecTimes" },
    { "Vector Env Structure", kRandomVectorStructure, "VecStruct" },
    { "Vector Env Shuffle Times", kRandomShuffledTimes, "VecShuffle" }
};
// The value of an entry is the bend itself and not its position: 21 values from -1 to 1 in steps
// of 0.1. The preset 0 of the Curve parameter therefore means "Linear", the eleventh entry, and
// not the first. The two ends are jumps rather than curves.
static constexpr TParamEntry kCurves[] = {
    { "Hold+Step", -1 }, { "Concave 9", -0.9f, "Concv9" }, { "Concave 8", -0.8f, "Concv8" },
    { "Concave 7", -0.7f, "Concv7" }, { "Concave 6", -0.6f, "Concv6" }, { "Concave 5", -0.5f, "Concv5" },
    { "Concave 4", -0.4f, "Concv4" }, { "Concave 3", -0.3f, "Concv3" }, { "Concave 2", -0.2f, "Concv2" },
    { "Concave 1", -0.1f, "Concv1" }, { "Linear", 0 }, { "Convex 1", 0.1f, "Convx1" }, { "Convex 2", 0.2f, "Convx2" },
    { "Convex 3", 0.3f, "Convx3" }, { "Convex 4", 0.4f, "Convx4" }, { "Convex 5", 0.5f, "Convx5" },
    { "Convex 6", 0.6f, "Convx6" }, { "Convex 7", 0.7f, "Convx7" }, { "Convex 8", 0.8f, "Convx8" },
    { "Convex 9", 0.9f, "Convx9" }, { "Step+Hold", 1 }
};
// Shared by both LFOs, so that a value means the same wave in either.
static constexpr TParamEntry kLfoWaves[] = {
    { "Triangle", 0, "Tri" }, { "Sawtooth Down", 1, "Saw Dn" }, { "Sawtooth Up", 2, "Saw Up" },
    { "Rectangle Unipolar", 3, "Rect Uni" }, { "Rectangle Bipolar", 4, "Rect Bi" }, { "Sample & Hold", 5, "S&H" },
    { "Smoothed Sample & Hold", 6, "Smooth S&H" }
};
// Serves the filters as well as the routes of the matrix. "Active" has to stay first, because the
// presets of both parameters are 0.
static constexpr TParamEntry kActivity[] = { { "Active" }, { "Bypassed" } };
// One hundred waves, each with its position at the front of its name. The three oscillators share
// the menu through kOscillator, so an entry inserted in the middle would shift the waves after it
// for all of them.
static constexpr TParamEntry kDigitalWaves[] = {
    { "00-sine" }, { "01-glas1" }, { "02-glas2" }, { "03-glas3" }, { "04-orgn1" }, { "05-wood" }, { "06-syn1" },
    { "07-syn2" }, { "08-clav1" }, { "09-mean1" }, { "10-vox1" }, { "11-puls1" }, { "12-puls2" }, { "13-saw1" },
    { "14-ring1" }, { "15-thin1" }, { "16-puls3" }, { "17-clav2" }, { "18-cold1" }, { "19-ring2" }, { "20-thin2" },
    { "21-sqr1" }, { "22-low1" }, { "23-puls4" }, { "24-mean2" }, { "25-reed" }, { "26-puls5" }, { "27-sax1" },
    { "28-sax2" }, { "29-saw2" }, { "30-mean3" }, { "31-mean4" }, { "32-vox2" }, { "33-orgn2" }, { "34-vox3" },
    { "35-vox4" }, { "36-saw3" }, { "37-high1" }, { "38-saw4" }, { "39-saw5" }, { "40-saw6" }, { "41-saw7" },
    { "42-bell1" }, { "43-bell2" }, { "44-orgn3" }, { "45-bell3" }, { "46-bell4" }, { "47-bell5" }, { "48-poor1" },
    { "49-bell6" }, { "50-poor2" }, { "51-high2" }, { "52-form1" }, { "53-form2" }, { "54-form3" }, { "55-bell7" },
    { "56-poor3" }, { "57-dark1" }, { "58-ring3" }, { "59-cry1" }, { "60-pno1" }, { "61-pno2" }, { "62-poor4" },
    { "63-sax3" }, { "64-rubr1" }, { "65-ring4" }, { "66-pno3" }, { "67-pno4" }, { "68-orgn4" }, { "69-clav3" },
    { "70-mel" }, { "71-orgn5" }, { "72-orgn6" }, { "73-orgn7" }, { "74-orgn8" }, { "75-orgn9" }, { "76-ring5" },
    { "77-soft" }, { "78-sept" }, { "79-cold2" }, { "80-iron1" }, { "81-thin3" }, { "82-rope" }, { "83-warm" },
    { "84-orgn0" }, { "85-dark2" }, { "86-high3" }, { "87-dark3" }, { "88-puls6" }, { "89-vox5" }, { "90-vox6" },
    { "91-vox7" }, { "92-bell8" }, { "93-form4" }, { "94-form5" }, { "95-form6" }, { "96-form7" }, { "97-form8" },
    { "98-5th" }, { "99-iron2" }
};
// The last entry has the value 0, at which the menu rests: AddRules lets CDEPAutoOff return it
// there, so that the same action can be chosen twice in a row. The paste entry is disabled in
// AddParameters.
static constexpr TParamEntry kMatrixActions[] = {
    { "Copy Matrix", kCopyMatrix }, { "Paste Matrix", kPasteMatrix }, { "-", 5 }, { "Clear Matrix", kClearMatrix },
    { "", 0 }
};
// Built like kMatrixActions, with a resting entry of value 0 at the end. The lines between the
// groups share one value, 13, since none of them is an action.
static constexpr TParamEntry kVectorActions[] = {
    { "Delete Selected Point", kDeletePoint }, { "Insert Point to the Right of Selected Point", kInsertPoint },
    { "-", 13 }, { "Copy Point" }, { "Paste Point" }, { "Paste to All Points" }, { "-", 13 },
    { "Set Segments to Average Time", kAverageTime }, { "Init to 8/8 Loop", kInit8 },
    { "Init to 16/16 Loop", kInit16 }, { "-", 13 }, { "Clear Envelope", kClearEnvelope },
    { "Copy Envelope", kCopyEnvelope }, { "Paste Envelope", kPasteEnvelope }, { "", 0 }
};

// Sources of the matrix. Entries "Ctrl" are shown with the controllers that are assigned to them.
static constexpr TParamEntry kSources[] = {
    { "LFO1", M::kLfo1 }, { "LFO2", M::kLfo2 }, { "Env1", M::kEnv1 }, { "Env2", M::kEnv2 }, { "Env3", M::kEnv3 },
    { "Pad-X", M::kPadX }, { "Pad-Y", M::kPadY }, { "Max", M::kMax }, { "Kybd", M::kKeys }, { "Velo", M::kVelocity },
    { "Bender", M::kBender }, { "ModWhl", M::kWheel }, { "Touch", M::kTouch }, { "Whl+To", M::kWheelTouch },
    { "Ctrl A", M::kCtrlA }, { "Ctrl B", M::kCtrlB }, { "Ctrl C", M::kCtrlC }, { "Ctrl D", M::kCtrlD },
    { "Ctrl E", M::kCtrlE }, { "Ctrl F", M::kCtrlF }, { "RndNO1", M::kRandom1 }, { "RndNO2", M::kRandom2 },
    { "SideCh", M::kSideChain }
};
// The sources without "Max" but with "Off", which a via needs because a route may do without one.
// The values are constants of their own (kBy...), so a number from the source menu must not be
// used here.
static constexpr TParamEntry kVias[] = {
    { "Off", M::kNone }, { "LFO1", M::kByLfo1 }, { "LFO2", M::kByLfo2 }, { "Env1", M::kByEnv1 },
    { "Env2", M::kByEnv2 }, { "Env3", M::kByEnv3 }, { "Pad-X", M::kByPadX }, { "Pad-Y", M::kByPadY },
    { "Kybd", M::kByKeys }, { "Velo", M::kByVelocity }, { "Bender", M::kByBender }, { "ModWhl", M::kByWheel },
    { "Touch", M::kByTouch }, { "Whl+To", M::kByWheelTouch }, { "Ctrl A", M::kByCtrlA }, { "Ctrl B", M::kByCtrlB },
    { "Ctrl C", M::kByCtrlC }, { "Ctrl D", M::kByCtrlD }, { "Ctrl E", M::kByCtrlE }, { "Ctrl F", M::kByCtrlF },
    { "RndNO1", M::kByRandom1 }, { "RndNO2", M::kByRandom2 }, { "SideCh", M::kBySideChain }
};
// Targets offered in both the matrix and the vector envelope. CreateModulationTargetMenu appends
// the two tables below as the case allows.
static constexpr TParamEntry kTargets[] = {
    { "Off", M::kNowhere }, { "Pitch123", M::kPitch }, { "Pitch 1", M::kPitch1 }, { "Pitch 2", M::kPitch2 },
    { "Pitch 3", M::kPitch3 }, { "Detune", M::kApart }, { "OscWaves", M::kWaves }, { "Osc1Wave", M::kWave1 },
    { "Osc2Wave", M::kWave2 }, { "Osc3Wave", M::kWave3 }, { "OscWaveB", M::kWavesB }, { "Osc1WavB", M::kWaveB1 },
    { "Osc2WavB", M::kWaveB2 }, { "Osc3WavB", M::kWaveB3 }, { "SineLevl", M::kSine }, { "OscLScle", M::kLevel },
    { "Osc1Levl", M::kLevel1 }, { "Osc2Levl", M::kLevel2 }, { "Osc3Levl", M::kLevel3 }, { "Cutoff 1", M::kCutoff1 },
    { "Cutoff 2", M::kCutoff2 }, { "Cut 1+2", M::kCutoffs }, { "Cut1inv2", M::kCutoffsApart },
    { "Reso 1", M::kReso1 }, { "Reso 2", M::kReso2 }, { "LPF FM", M::kFM }, { "FltBlend", M::kBlend },
    { "Amp", M::kAmp }, { "Pan", M::kPan }
};
// Kept apart from kTargets because "Diversity" goes between the two when the shell is a surround
// one.
static constexpr TParamEntry kLfoTargets[] = {
    { "Lfo1Rate", M::kLfo1Rate }, { "Lfo1Asym", M::kLfo1Asymmetry }, { "Lfo1Curve", M::kLfo1Curve }
};
// A vector envelope moves during the note, too late for values that are read once at its start, so
// its menus leave these out.
static constexpr TParamEntry kNoteTargets[] = { // taken as a note starts
    { "Env2Atck", M::kEnv2Attack }, { "Env2Dec", M::kEnv2Decay }, { "Env2Rel", M::kEnv2Release },
    { "Env2Time", M::kEnv2Time }, { "Env3Atck", M::kEnv3Attack }, { "Env3Dec", M::kEnv3Decay },
    { "Env3Rel", M::kEnv3Release }, { "Env3Time", M::kEnv3Time }, { "Glide", M::kGlide }
};

// Options common to the attack, decay and release times and the times of the vector points. The
// sustain time and the EG of LFO1 run in two directions and so carry options of their own.
static constexpr TParamMore kTimeMore = { .digits = 2, .flags = C::kFlagPlayed, .exponent = 4, .linearShare = 0.000125f }; // 0 to 10 s
// Macros rest in the middle: their rows run from -1 to 1 with the preset 0, hence the symmetric
// flag.
static constexpr TParamMore kMacroMore = { .plus = true, .flags = C::kFlagTakenOver | C::kFlagPlayed | C::kFlagSymmetric };
// The lambda captures nothing, which lets it stand in a constexpr table. It sets m_bLoadSetsPreset
// on the controller made from the row, something the other columns have no field for.
static constexpr TParamMore kAssign = { .restriction = C::kPlayersControllers, .midiSet = S::kGroupLearnMIDI | S::kKnobGroups, .volumeAndPan = true,
                                        .finish = [](C& c) { c.m_bLoadSetsPreset = true; } };

// "Positions" counts the steps between min and max, not the values: 1 to 32 voices need 31, and a
// tune of -50 to 50 cents needs 100. Bender Range Down starts one below zero to make room for
// "link", so it has 37 steps where Bender Range Up has 36.
static constexpr TParamRow kGlobal[] = {
    // index, kind, name, short, unit, min, max, positions, preset, format
    { kGlide, EParamKind::Poly, "Glide", "Glide", "ms", 0, 5000, 127, 0, "#3.2f", { .digits = 2, .flags = C::kFlagPlayed, .exponent = 3 } },
    { kAnalog, EParamKind::Poly, "Analog", "Analog", "", 0, 1, 127, 0, "%f", { .digits = 3, .flags = C::kFlagPlayed, .exponent = 2 } },
    { kFilterReset, EParamKind::OnOff, "Filter Reset", "FltRst", "", 0, 0, 0, 0 },
    { kOscStart, EParamKind::Menu, "Osc Start", "OscSta", "", 0, 0, 0, 0, "%f", { .menu = { { "Free" }, { "Soft" }, { "Hard" } } } },
    { kVoices, EParamKind::Linear, "Voices", "Voices", "", 1, 32, 31, 8, "%f", { .flags = C::kFlagPlayedChoice, .softMute = true } },
    { kKeyboardMode, EParamKind::Menu, "Keyboard Mode", "KybdMd", "", 0, 0, 0, 0, "%f", { .softMute = true, .menu = { { "Poly" }, { "Mono" }, { "Legato" } } } },
    { kUnison, EParamKind::OnOff, "Unison", "Unison", "", 0, 0, 0, 0, "%f", { .softMute = true } },
    { kBendUp, EParamKind::Linear, "Bender Range Up", "Bend Up", "", 0, 36, 36, 2 },
    { kBendDown, EParamKind::Linear, "Bender Range Down", "Bend Dn", "", -1, 36, 37, -1, "%f", { .special = "link", .specialValue = -1 } },
    { kTune, EParamKind::Linear, "Tune", "Tune", " c", -50, 50, 100, 0, "%f", { .flags = C::kFlagPlayed | C::kFlagSymmetric } },
    { kBeatDetune, EParamKind::Menu, "Constant Beat Detune", "CBD", "", 0, 0, 0, 0, "%f", { .menu = { { "Off" }, { "25%" }, { "50%" }, { "75%" }, { "100%" } } } },
    { kOscOn, EParamKind::OnOff, "Osc1", "Osc1", "", 0, 0, 0, 1 },
    { kOscOn + kPerOsc, EParamKind::OnOff, "Osc2", "Osc2", "", 0, 0, 0, 1 },
    { kOscOn + 2 * kPerOsc, EParamKind::OnOff, "Osc3", "Osc3", "", 0, 0, 0, 1 },
};
// The indices are those of oscillator 1. AddParameters adds multiples of kPerOsc to them, so a
// parameter added here must have its place in the block of all three oscillators.
static constexpr TParamRow kOscillator[] = { // by the numbers of the first; AddWaveforms adds the waveforms
    { kSemitone, EParamKind::Linear, "Semitone", "Semi", " s", -36, 36, 72, 0, "%f", { .flags = C::kFlagPlayed | C::kFlagSymmetric } },
    { kDetune, EParamKind::Linear, "Detune", "Dtne", " c", -50, 50, 100, 0, "%f", { .flags = C::kFlagPlayed | C::kFlagSymmetric } },
    { kTable, EParamKind::Menu, "Rovuduvi", "Digi", "", 0, 0, 0, 0, "%f", { .sharedMenu = kDigitalWaves } },
};
// OscLevelX and Y span the height 1 and the side 2/sqrt(3) = 1.1547 of an equilateral triangle;
// with a corner at X = 0, the preset (2/3, 1/sqrt(3)) is its centre, equally far from the three
// corners. Volume has its break at -12 dB on position 36 of 72: the lower half covers 72 dB in
// steps of 2 dB, the upper half 18 dB in steps of 0.5 dB. The cutoffs move in steps of 1/500 =
// 0.002 and so need the format with three decimals.
static constexpr TParamRow kMix[] = {
    { kOscX, EParamKind::Linear, "OscLevelX", "OscLvX", "", 0, 1, 200, 0.66667f },
    { kOscY, EParamKind::Linear, "OscLevelY", "OscLvY", "", 0, 1.1547f, 200, 0.57735f },
    { kFilterActivity, EParamKind::Menu, "Filter Activity", "Filter", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagCentred, .sharedMenu = kActivity } },
    { kFilterRouting, EParamKind::Menu, "Filter Routing", "FltRoute", "", 0, 0, 0, 0, "%f", { .menu = { { "Series" }, { "Parallel" } } } },
    { kFilterBlend, EParamKind::Linear, "Filter Blend", "FBlend", "", -1, 1, 100, 0, "%f", { .flags = C::kFlagPlayed | C::kFlagSymmetric } },
    { kFilter1Mode, EParamKind::Menu, "Filter 1 Mode", "Filt1 Mode", "", 0, 0, 0, 0, "%f", { .menu = { { "LP" }, { "HP" }, { "Peak" }, { "Notch" }, { "BP" } } } },
    { kCutoff1, EParamKind::Linear, "Filter 1 Cutoff", "Cutoff 1", "", 0, 1, 500, 0.5f, "%.3f", { .flags = C::kFlagPlayed } },
    { kResonance1, EParamKind::Linear, "Filter 1 Resonance", "Reso 1", "", 0, 1, 100, 0, "%f", { .flags = C::kFlagPlayed } },
    { kDrive, EParamKind::Linear, "Drive", "Drive", "", 0, 1, 100, 0, "%f", { .flags = C::kFlagPlayed } },
    { kFilter2Mode, EParamKind::Menu, "Filter 2 Mode", "Filt2 Mode", "", 0, 0, 0, 0, "%f", { .menu = { { "12 dB" }, { "18 dB" }, { "24 dB" } } } },
    { kFatness, EParamKind::OnOff, "Filter 2 Fatness", "Filt2 Fat", "", 0, 0, 0, 0 },
    { kCutoff2, EParamKind::Linear, "Filter 2 Cutoff", "Cutoff 2", "", 0, 1, 500, 0.5f, "%.3f", { .flags = C::kFlagPlayed } },
    { kResonance2, EParamKind::Linear, "Filter 2 Resonance", "Reso 2", "", 0, 1, 100, 0, "%f", { .flags = C::kFlagPlayed } },
    { kFilterFM, EParamKind::Linear, "Filter 2 FM", "Filt2 FM", "", 0, 1, 100, 0, "%f", { .flags = C::kFlagPlayed } },
    { kSineLevel, EParamKind::Poly, "Sine Level", "SineLv", "", 0, 1, 100, 0, "%f", { .digits = 3, .flags = C::kFlagPlayed, .exponent = 2 } },
    { kVolume, EParamKind::TwoLinear, "Volume", "Vol", "dB", -84, 6, 72, 0, "%f", { .flags = C::kFlagPlayed, .breakValue = -12, .breakPosition = 36 } },
    { kSurroundRange, EParamKind::Linear, "Surround Range", "SurRnge", "\u00B0", 0, 360, 72, 120, "%f", { .flags = C::kFlagUnrestricted | C::kFlagPlayed | C::kFlagSymmetric | C::kFlagNeutralIsMax, .path = "Global" } },
    { kSurroundDiversity, EParamKind::Linear, "Surround Diversity", "SurDiv", "", 0, 1, 100, 0.3f, "%f", { .flags = C::kFlagUnrestricted | C::kFlagPlayed, .path = "Global" } },
    { kLegacySurround, EParamKind::OnOff, "Legacy Surr. Level Mode", "Legacy Surround Mode", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagUnrestricted | C::kFlagTakenOver } },
};
static constexpr TParamRow kRouteAmounts[] = {
    { kAmount, EParamKind::Linear, "Amount", "Amt", "", -1, 1, 200, 0, "%f", { .flags = C::kFlagPlayed | C::kFlagSymmetric } },
    { kAmountVia, EParamKind::Linear, "Amount Via", "AmtV", "", -1, 1, 200, 0, "%f", { .flags = C::kFlagPlayed | C::kFlagSymmetric } },
};
// These two lie in a block of their own, two indices per route, and not among the kPerRoute
// indices of the other route parameters. That is why AddMatrix and its rules offset them by 2 * r.
static constexpr TParamRow kRouteSwitches[] = {
    { kRouteBypass, EParamKind::Menu, "Status", "Status", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagCentred, .sharedMenu = kActivity } },
    { kViaInvert, EParamKind::OnOff, "Via Invert", "VInv", "", 0, 0, 0, 0 },
};
// This envelope has a single time for decay and release, and the mode tells which of them it is.
// For the same reason both the decay macro and the release macro move kEnv1Decay.
static constexpr TParamRow kEnvelope1[] = {
    { kEnv1Mode, EParamKind::Menu, "Mode", "Mode", "", 0, 0, 0, 0, "%f", { .menu = { { "Decay" }, { "Release" } } } },
    { kEnv1Trigger, EParamKind::Menu, "Trigger", "Trig", "", 0, 0, 0, 0, "%f", { .menu = { { "Poly" }, { "Mono" }, { "Retrig" } } } },
    { kEnv1AttackSoft, EParamKind::Poly, "Attack @ Min Vel", "AtkMinV", "ms", 0, 10000, 127, 1, "#3.2f", kTimeMore },
    { kEnv1Attack, EParamKind::Poly, "Attack @ Max Vel", "AtkMaxV", "ms", 0, 10000, 127, 1, "#3.2f", kTimeMore },
    { kEnv1Decay, EParamKind::Poly, "Dec/Rel", "DcRe", "ms", 0, 10000, 127, 100, "#3.2f", kTimeMore },
};
// Attack is a pair of times, for the softest and the hardest note. SetupDoubleSliderDependencies
// couples the two, and their presets are equal, so the pair starts out in order.
static constexpr TParamRow kEnvelope[] = { // the second; the third follows it
    { kAttackSoft, EParamKind::Poly, "Attack @ Min Vel", "AtkMinV", "ms", 0, 10000, 127, 1, "#3.2f", kTimeMore },
    { kAttack, EParamKind::Poly, "Attack @ Max Vel", "AtkMaxV", "ms", 0, 10000, 127, 1, "#3.2f", kTimeMore },
    { kDecay, EParamKind::Poly, "Decay", "Dcay", "ms", 0, 10000, 127, 100, "#3.2f", kTimeMore },
    { kSustainTime, EParamKind::Poly2, "SusTime", "SusT", "ms", 0.01f, 10000, 126, 0, "#3.2f", { .digits = 2, .flags = C::kFlagPlayed | C::kFlagSymmetric, .exponent = 4, .reversePositive = true, .reverseNegative = true } },
    { kSustain, EParamKind::Poly, "Sustain", "Sus", "", 0, 1, 127, 1, "%f", { .digits = 3, .flags = C::kFlagPlayed, .exponent = 2 } },
    { kRelease, EParamKind::Poly, "Release", "Rel", "ms", 0, 10000, 127, 100, "#3.2f", kTimeMore },
    { kVelocity, EParamKind::Linear, "Velocity Sens", "LVel", "", 0, 1, 100, 0.5f, "%f", { .flags = C::kFlagPlayed } },
};
// The rate covers four decades, 0.01 to 100 Hz, hence the logarithmic kind: 127 steps give about
// 32 to a decade. Linear steps would be 0.79 Hz wide and jump over all the slow rates. EG differs
// from the sustain time in reversePositive, so its two sides do not run alike.
static constexpr TParamRow kLfo1[] = {
    { kLfo1Wave, EParamKind::Menu, "Waveform", "Wave", "", 0, 0, 0, 0, "%f", { .sharedMenu = kLfoWaves } },
    { kLfo1Rate, EParamKind::Log, "Rate", "Rate", "Hz", 0.01f, 100, 127, 6, "#4.3f", { .digits = -2, .flags = C::kFlagPlayed } },
    { kLfo1Delay, EParamKind::Poly2, "EG", "Env", "ms", 1, 10000, 126, 0, "#3.2f", { .digits = 2, .flags = C::kFlagPlayed | C::kFlagSymmetric, .exponent = 4, .reversePositive = false, .reverseNegative = true } },
};
// The Loop Rate in kVectorEnvelope repeats the kind, range and step count of this rate; change
// them together if the two are to feel the same.
static constexpr TParamRow kLfo2[] = {
    { kLfo2Wave, EParamKind::Menu, "Waveform", "Wave", "", 0, 0, 0, 0, "%f", { .sharedMenu = kLfoWaves } },
    { kLfo2Rate, EParamKind::SyncLfo, "Rate", "Rate", "Hz", 0.05f, 20, 105, 6, "%3.2f", { .digits = 3, .flags = C::kFlagPlayed | C::kFlagSymmetric, .scaledNotes = true } },
};
// Mod Pad X and Y are positions, the vector amounts scale what reaches the targets that
// AddParameters adds under kPadXTarget and kPadYTarget. The amounts start at 0 while the mode
// starts with mix and pad both on.
static constexpr TParamRow kPads[] = {
    { kPadX, EParamKind::Linear, "Mod Pad X", "Mod X", "", -1, 1, 200, 0, "%f", { .flags = C::kFlagPlayed | C::kFlagSymmetric } },
    { kPadY, EParamKind::Linear, "Mod Pad Y", "Mod Y", "", -1, 1, 200, 0, "%f", { .flags = C::kFlagPlayed | C::kFlagSymmetric } },
    { kPadXAmount, EParamKind::Linear, "Vector X Amount", "VXAmt", "", -1, 1, 200, 0, "%f", { .flags = C::kFlagPlayed | C::kFlagSymmetric } },
    { kPadYAmount, EParamKind::Linear, "Vector Y Amount", "VYAmt", "", -1, 1, 200, 0, "%f", { .flags = C::kFlagPlayed | C::kFlagSymmetric } },
    { kVectorMode, EParamKind::Menu, "Vector Mode", "VeMode", "", 0, 0, 0, kVectorMixAndPad, "%f", { .menu = { { "Off" }, { "Mix" }, { "XY" }, { "Mix + XY" } } } },
};
// Points are numbered 0 to 15. The presets make a short envelope: end at 2, sustain at 1, loop
// from 0. The end begins at 2, so it has 13 steps where the other point numbers have 15. Rows with
// a special text but no specialValue, such as "Infinite", rely on the default in TParamMore; only
// a special value elsewhere, as in Bender Range Down, has to be written out.
static constexpr TParamRow kVectorEnvelope[] = {
    { kEndSeg, EParamKind::Linear, "End Segment", "EndSg", "", 2, 15, 13, 2 },
    { kSustainSeg, EParamKind::Linear, "Sustain Seg", "SusSg", "", 0, 15, 15, 1 },
    { kLoopMode, EParamKind::Menu, "Loop Mode", "LpMod", "", 0, 0, 0, 0, "%f", { .menu = { { "Off" }, { "Forward", 1, "Fwd" }, { "Backward", 2, "Bwd" }, { "Alternate", 3, "Altern" } } } },
    { kLoopCount, EParamKind::Linear, "Loop Count", "LpCnt", "", 0, 10, 10, 0, "%f", { .special = "Infinite" } },
    { kLoopSeg, EParamKind::Linear, "Loop Seg", "LpSeg", "", 0, 15, 15, 0 },
    { kLoopRate, EParamKind::SyncLfo, "Loop Rate", "LpRte", "Hz", 0.05f, 20, 105, 0, "%3.2f", { .digits = 3, .flags = C::kFlagPlayed | C::kFlagSymmetric, .special = "as set", .scaledNotes = true } },
    { kStopMode, EParamKind::Menu, "Stop Mode", "StopMd", "", 0, 0, 0, 0, "%f", { .menu = { { "Normal" }, { "Finish" } } } },
    { kPointSolo, EParamKind::OnOff, "Point Solo", "PSolo", "", 0, 0, 0, 1 },
    { kSelectPoint, EParamKind::Linear, "Select Point", "SelPt", "", 0, 15, 15, 1 },
    { kTime, EParamKind::Poly, "Time", "Time", "ms", 0, 10000, 127, 500, "#3.2f", kTimeMore },
    { kRelTime, EParamKind::Poly, "RelTime", "RTime", "ms", 0, 10000, 127, 500, "#3.2f", kTimeMore },
    { kTimeScale, EParamKind::Poly, "Time Scale", "TmScl", "%", 10, 1000, 63, 100, "#3.1f", { .digits = 2, .flags = C::kFlagPlayed | C::kFlagSymmetric, .exponent = 2 } },
    { kVectorCurve, EParamKind::Menu, "Curve", "Curve", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagPlayed | C::kFlagSymmetric, .sharedMenu = kCurves } },
    { kFixTimeScale, EParamKind::Menu, "Fix Time Scl", "FixTm", "", 0, 0, 0, 0, "%f", { .menu = { { "Off" }, { "Fix" } } } },
};
static constexpr TParamRow kDistortion[] = {
    { kDistType, EParamKind::Menu, "Type", "Ty", "", 0, 0, 0, 0, "%f", { .menu = { { "Soft" }, { "Hard" } } } },
    { kDistGain, EParamKind::Linear, "Gain", "Gn", "dB", 0, 20, 100, 0, "%f", { .flags = C::kFlagPlayed } },
    { kDistTone, EParamKind::Log, "Tone", "Tn", "Hz", 2000, 20000, 100, 6000, "%f", { .digits = -2, .flags = C::kFlagPlayed } },
};
// The rate spans two decades, 0.1 to 10 Hz, in 100 logarithmic steps, which is 50 to a decade.
static constexpr TParamRow kModulation[] = {
    { kModType, EParamKind::Menu, "Type", "Typ", "", 0, 0, 0, 0, "%f", { .menu = { { "Chorus" }, { "Flanger" }, { "Phaser" } } } },
    { kModRate, EParamKind::Log, "Rate", "Rte", "Hz", 0.1f, 10, 100, 0.7f, "%f", { .digits = -2, .flags = C::kFlagPlayed } },
    { kModIntensity, EParamKind::Linear, "Intensity", "Int", "", 0, 100, 100, 0, "%f", { .flags = C::kFlagPlayed } },
};
// The presets of the Ctrl rows are MIDI controller numbers, the same kind of number that AddRules
// compares with kBrightness. All six differ, so no two of these sources follow one controller at
// first. The rows must stay without gaps from kCtrlA to kCtrlF, because AddRules loops over them
// and takes the distance from kCtrlA as the index of the name buffer.
static constexpr TParamRow kOthers[] = {
    { kRandomize, EParamKind::Menu, "RND Trigger", "RndTrg", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagTakenOver | C::kFlagMomentary, .menu = { { "Off" }, { "Randomize" } } } },
    { kRandomIntensity, EParamKind::Linear, "RND Intensity", "RndInt", "%", 1, 100, 99, 1 },
    { kRandomGroup, EParamKind::Menu, "RND Group", "RndGrp", "", 0, 0, 0, 0, "%f", { .sharedMenu = kRandomGroups } },
    { kDisplay, EParamKind::Menu, "Display", "Disply", "", 0, 0, 0, 0, "%f", { .menu = { { "Mod Matrix" }, { "Vector" } } } },
    { kCtrlA, EParamKind::MIDICtrl, "Ctrl A Assign", "Ctrl A", "", 0, 0, 0, 4, "%f", kAssign },
    { kCtrlA + 1, EParamKind::MIDICtrl, "Ctrl B Assign", "Ctrl B", "", 0, 0, 0, 2, "%f", kAssign },
    { kCtrlA + 2, EParamKind::MIDICtrl, "Ctrl C Assign", "Ctrl C", "", 0, 0, 0, 16, "%f", kAssign },
    { kCtrlA + 3, EParamKind::MIDICtrl, "Ctrl D Assign", "Ctrl D", "", 0, 0, 0, 17, "%f", kAssign },
    { kCtrlA + 4, EParamKind::MIDICtrl, "Ctrl E Assign", "Ctrl E", "", 0, 0, 0, 18, "%f", kAssign },
    { kCtrlA + 5, EParamKind::MIDICtrl, "Ctrl F Assign", "Ctrl F", "", 0, 0, 0, 19, "%f", kAssign },
};
// Added only for the plug-in with sub-ID 0, the same condition under which AddRules gives them
// clients. Other sub-IDs get CCTRLMacroVela2 objects instead.
static constexpr TParamRow kMacros[] = {
    { kMacroCutoff, EParamKind::Linear, "Macro Cutoff", "Cutoff", "", -1, 1, 200, 0, "%.2f", kMacroMore },
    { kMacroResonance, EParamKind::Linear, "Macro Resonance", "Resonance", "", -1, 1, 200, 0, "%.2f", kMacroMore },
    { kMacroModDepth, EParamKind::Linear, "Macro ModDepth", "ModDepth", "", -1, 1, 200, 0, "%.2f", kMacroMore },
    { kMacroTuning, EParamKind::Linear, "Macro Tuning", "Tuning", "", -1, 1, 200, 0, "%.2f", kMacroMore },
    { kMacroWave, EParamKind::Linear, "Macro Wave", "Wave", "", -1, 1, 200, 0, "%.2f", kMacroMore },
    { kMacroAttack, EParamKind::Linear, "Macro Attack", "Attack", "", -1, 1, 200, 0, "%.2f", kMacroMore },
    { kMacroDecay, EParamKind::Linear, "Macro Decay", "Decay", "", -1, 1, 200, 0, "%.2f", kMacroMore },
    { kMacroSustain, EParamKind::Linear, "Macro Sustain", "Sustain", "", -1, 1, 200, 0, "%.2f", kMacroMore },
    { kMacroRelease, EParamKind::Linear, "Macro Release", "Release", "", -1, 1, 200, 0, "%.2f", kMacroMore },
};
// The oscillator levels have 300 steps for 100 percent, so that an equal mix of 33.33 percent
// falls exactly on position 100. The two action menus are momentary and get an auto-off rule in
// AddRules.
static constexpr TParamRow kEditor[] = {
    { kVectorMenu, EParamKind::Menu, "Vector Envelope Actions", "Vec Env Actions", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagTakenOver | C::kFlagMomentary, .sharedMenu = kVectorActions } },
    { kMatrixMenu, EParamKind::Menu, "Mod Matrix Context Menu", "MMContext", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagsInternal | C::kFlagMomentary, .sharedMenu = kMatrixActions } },
    { kOsc1Level, EParamKind::Linear, "Osc1 Level", "Osc1", "%", 0, 100, 300, 0 },
    { kOsc1Level + 1, EParamKind::Linear, "Osc2 Level", "Osc2", "%", 0, 100, 300, 0 },
    { kOsc1Level + 2, EParamKind::Linear, "Osc3 Level", "Osc3", "%", 0, 100, 300, 0 },
    { kPage, EParamKind::Linear, "Page", "Page", "", 0, 20, 20, 0, "%f", { .flags = C::kFlagHidden | C::kFlagTakenOver, .restriction = C::kPlayersSetup } },
    { kMacroSelection, EParamKind::Menu, "MidiMacroSelection", "MiMaSel", "", 0, 0, 0, 1, "%f", { .flags = C::kFlagHidden | C::kFlagTakenOver, .restriction = C::kPlayersSetup, .menu = { { "Midi" }, { "Macro" }, { "Macro only" } } } },
    { kMidiMonoMode, EParamKind::Menu, "MIDI Mono Mode", "MIDI Mono Mode", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagUnrestricted | C::kFlagTakenOver, .restriction = C::kPlayersControllers, .sharedMenu = kMonoModeMenu } },
    { kMonoModeBendRange, EParamKind::Linear, "Mono Mode Bend Range", "Pitch Bend Range", "semi", 0, 96, 96, 48, "%f", { .flags = C::kFlagUnrestricted | C::kFlagTakenOver, .prefix = "", .shortPrefix = "Mono Mode", .restriction = C::kPlayersControllers } },
};
// clang-format on

// Menus

namespace {
// The first oscillator has degrees of frequency modulation, the others widths of a pulse
struct TWaveforms
{
    // Fills the three waveform menus. An entry holds only a pointer to its name, so the numbered
    // names are printed into m_acTexts, which lives as long as the menus. A copy of this object
    // would still point into the buffer of the first, so it is to be used by reference.
    TWaveforms()
    {
        // The place where the next text goes. It moves on through both loops, which is why the
        // second set of names does not overwrite the first.
        char* pText = m_acTexts;
        // Prints one name and returns its start. It then steps past the terminating zero: "FM 7%"
        // takes 6 bytes, so the next name begins 6 further on.
        const auto next = [&](char const* pFormat, double d) {
            char const* const pThis = pText;
            // The limit of 16 is per text; the longest, "Pulse 50.0%", takes 12 with its zero.
            // Nothing here checks the end of the whole buffer.
            PrintNumber(pText, 16, pFormat, d);
            pText += std::strlen(pText) + 1;
            return pThis;
        };
        // Position and value agree in these lists. The five fixed entries take 0 to 4, so "FM 0%"
        // is 5 and "FM 99%" is 104.
        m_v1 = { { "Rovuduvi" }, { "Triangle" }, { "Sawtooth" }, { "Pulse 50%" }, { "Pulse 33%" } };
        for (int i = 0; i < 100; ++i)
            m_v1.push_back({ next("FM %.0f%%", i) });
        // Six fixed entries here, so the widths start at 6. "Rovuduvi" stays at 0 as in the first
        // menu, since AddParameters enables the digital wave by that value for all three
        // oscillators.
        m_v2 = {
            { "Rovuduvi" }, { "Ringmod" }, { "Synced Sawtooth", kSyncedSaw, "Sync Saw" }, { "Synced Pulse", kSyncedPulse, "Sync Pulse" },
            { "Triangle" }, { "Sawtooth" }
        };
        // Widths rise by half a percent from 50.0 to 99.0, at positions 6 to 104. With 99 of them
        // the list has 105 entries, as many as the first menu.
        for (int i = 0; i < 99; ++i)
            m_v2.push_back({ next("Pulse %.1f%%", 50.0 + 0.5 * i) });
        // Copies the pointers and not the texts, so both menus share the printed names.
        m_v3 = m_v2;
        // kRingOrNoise is used as index and as value, which is right only while "Ringmod" stands
        // at that position in m_v2.
        m_v3[kRingOrNoise] = { "Noise", kRingOrNoise, "Noise" };
    }
    // The FM names need 10 * 6 + 90 * 7 = 690 bytes and the pulse names 99 * 12 = 1188, together
    // 1878. Recount before adding names or decimals.
    char m_acTexts[4096];
    // The vectors may reallocate while they grow, since the texts are outside of them.
    std::vector<TParamEntry> m_v1, m_v2, m_v3;
};
} // namespace
// Gives every shell the same menus. They are built on the first call, and C++ guarantees that a
// local static is initialised once even if several threads arrive together.
static TWaveforms const& Waveforms()
{
    static const TForever<TWaveforms> s_Waveforms;
    return *s_Waveforms;
}

// Adds a waveform parameter through the same path as the tables. It needs a row built at run time
// because index, preset and menu differ between the oscillators and the menus are not constants.
void CVela2Shell::AddWaveforms(long lIndex, float fPreset, std::span<TParamEntry const> menu)
{
    // The array is a temporary that ends with this statement. The span in it refers to the entries
    // in Waveforms(), which remain.
    AddControllers(std::array{ TParamRow{
        int(lIndex), EParamKind::Menu, "Waveform", "Wave", "", 0, 0, 0, fPreset, "%f", { .sharedMenu = menu } } });
    GetController(int(lIndex))->ClrFlag(C::kFlagMenu); // hosts show a fader
}
// The first menu has an order of its own: "Sawtooth" is entry 2 here and entry 5 in the other two.
// Hence kSaw1 as the preset and not kSaw.
void CVela2Shell::AddControllerOsc1WaveformSelection() { AddWaveforms(kWave, kSaw1, Waveforms().m_v1); }
// True stands for the second oscillator, one kPerOsc after the first, and false for the third, two
// after it. They differ in one entry, ring modulation or noise.
void CVela2Shell::AddControllerOsc23WaveformSelection(bool bSecond)
{
    AddWaveforms(kWave + (bSecond ? 1 : 2) * kPerOsc, kSaw, bSecond ? Waveforms().m_v2 : Waveforms().m_v3);
}

// The names of controllers are buffers that change with their assignment, and the menus with them
std::unique_ptr<C> CVela2Shell::MakeSourceMenu(char const* pName, char const* pShortName,
                                               std::span<TParamEntry const> entries)
{
    // The menu is created with room for exactly the entries of the table, and the loop below fills
    // positions 0 to size - 1.
    auto pMenu = std::make_unique<CCTRLMenu>(pName, pShortName, "", long(entries.size()), this, 0, false);
    int i = 0;
    for (TParamEntry const& entry : entries) {
        // The letter behind "Ctrl " picks the buffer: "Ctrl C" gives 'C' - 'A' = 2. An entry whose
        // name starts this way must go on with a letter from A to F, or the index leaves the
        // array.
        const bool bController = std::strncmp(entry.name, "Ctrl ", 5) == 0;
        // For a controller the long name is the buffer that changes, and the fixed text of the
        // table serves as the short name. Other entries pass no short name. The value comes from
        // the table, so the order of entries can change without changing what a value means.
        pMenu->SetSelectionName(i++, bController ? m_aacCtrlNames[entry.name[5] - 'A'] : entry.name,
                                bController ? entry.name : nullptr, nullptr, entry.value, false);
    }
    return pMenu;
}
// There is no "Off" among the sources; a route is silenced by its target, its amount or its
// bypass.
std::unique_ptr<C> CVela2Shell::CreateModulationSourceMenu() { return MakeSourceMenu("Source", "Src", kSources); }
std::unique_ptr<C> CVela2Shell::CreateModulationViaMenu() { return MakeSourceMenu("Via", "Via", kVias); }

// Collects the targets first, because the menu needs their number when it is created. Without
// surround the matrix gets 29 + 3 + 9 + 2 = 43 entries and a vector menu 34; with surround they
// are 42 and 33. A target has the same value in all four layouts, though its position differs.
std::unique_ptr<C> CVela2Shell::CreateModulationTargetMenu(char const* pName, char const* pShortName, bool bVector)
{
    // kNone is a blank line that sets the disabled "Diversity" apart at the end of the menu. Its
    // value of -1 is there so that EnableValue can address it.
    constexpr TParamEntry kNone = { "", -1, "" }, kDiversity = { "Diversity", M::kDiversity };
    std::vector<TParamEntry> v(std::begin(kTargets), std::end(kTargets));
    if (m_bSurround)
        v.push_back(kDiversity);
    v.insert(v.end(), std::begin(kLfoTargets), std::end(kLfoTargets));
    if (!bVector)
        v.insert(v.end(), std::begin(kNoteTargets), std::end(kNoteTargets));
    // Keeping the entry, though disabled, leaves a name for its value in shells without surround
    // too.
    if (!m_bSurround) // in the menu, but not to be chosen
        v.insert(v.end(), { kNone, kDiversity });
    auto pMenu = std::make_unique<CCTRLMenu>(pName, pShortName, "", long(v.size()), this, 0, false);
    for (size_t i = 0; i < v.size(); ++i)
        pMenu->SetSelectionName(int(i), v[i].name, v[i].shortName, nullptr, v[i].value, false);
    // Entries are disabled by value, after they have been set. With surround nothing may be
    // disabled: the blank line is not in the menu, and "Diversity" is a normal choice.
    for (TParamEntry const& entry : { kNone, kDiversity })
        if (!m_bSurround)
            pMenu->EnableValue(entry.value, false, true, false);
    return pMenu;
}

// Set-up of all parameters

void CVela2Shell::AddParameters()
{
    // Long and short prefixes, indexed by oscillator. They tell apart parameters that come from
    // the same row and would otherwise share a name.
    static constexpr char const *kOscs[] = { "Osc1", "Osc2", "Osc3" }, *kShortOscs[] = { "O1", "O2", "O3" };
    AddControllers(kGlobal);
    // The waveforms come before the loop, which sets their prefixes and makes rules that refer to
    // them.
    AddControllerOsc1WaveformSelection();
    AddControllerOsc23WaveformSelection(true);
    AddControllerOsc23WaveformSelection(false);
    // For the third oscillator i is 2, so the rows of kOscillator land 2 * kPerOsc above their own
    // indices.
    for (long i = 0; i < 3; ++i) {
        const long lFirst = i * kPerOsc;
        AddControllers(kOscillator, lFirst, kOscs[i], kShortOscs[i]);
        CtrlSetNamePrefix(kWave + lFirst, kOscs[i], kShortOscs[i]);
        // The digital wave matters only while the waveform is "Rovuduvi", value 0 in all three
        // menus. With any other waveform its control is disabled.
        NewDependency(std::make_unique<CDEPDisableUnlessValueX>(this, kWave + lFirst, kTable + lFirst, 0.0f));
    }
    AddControllers(kMix);
    // The surround parameters are added in either case and only hidden here, so the same indices
    // exist in both kinds of shell. kLegacySurround has kFlagTakenOver from its row already and
    // needs only the hidden flag.
    if (!m_bSurround) {
        GetController(kSurroundRange)->SetFlag(C::kFlagHidden | C::kFlagTakenOver);
        GetController(kSurroundDiversity)->SetFlag(C::kFlagHidden | C::kFlagTakenOver);
        GetController(kLegacySurround)->SetFlag(C::kFlagHidden);
    }
    AddMatrix();
    AddControllers(kEnvelope1, 0, "Env1", "E1");
    AddControllers(kEnvelope, 0, "Env2", "E2");
    // The same table again for the third envelope. The offset kPerEnv must match the spacing of
    // the indices, which the attack pairs in SetupDoubleSliderDependencies use too.
    AddControllers(kEnvelope, kPerEnv, "Env3", "E3");
    AddControllers(kPads);
    AddControllers(kVectorEnvelope, 0, "VecEnv", "VE");
    // This one has a class of its own and no table row, so the flag and the prefix that a row
    // would bring are set by hand afterwards.
    AddController(kLoopSmooth, 500.0f, std::make_unique<CCTRLLoopSmooth>(this, *m_pSynth));
    GetController(kLoopSmooth)->SetFlag(C::kFlagPlayed);
    CtrlSetNamePrefix(kLoopSmooth, "VecEnv", "VE");
    // The argument true leaves out the targets that are read at the start of a note.
    AddController(kPadXTarget, 0.0f, CreateModulationTargetMenu("Vector X Target", "VeXTgt", true));
    AddController(kPadYTarget, 0.0f, CreateModulationTargetMenu("Vector Y Target", "VeYTgt", true));
    AddControllers(kLfo1, 0, "LFO1", "L1");
    AddControllers(kLfo2, 0, "LFO2", "L2");
    AddControllers(kDistortion, 0, "FX Dist", "Dist");
    AddControllers(kModulation, 0, "FX Mod", "Mod");
    AddControllers(kOthers);
    // Either all macros of the table, or those of m_tMacroPara that are active for this sub-ID.
    // Code that uses a macro index therefore cannot count on the parameter being there.
    if (GetPlugInSubID() == 0)
        AddControllers(kMacros);
    else
        for (TMacroPara const& para : m_tMacroPara)
            if (GetEasyControlActive(GetPlugInSubID(), para.m_iIndex))
                AddController(para.m_iIndex, para.m_fPreset, std::make_unique<CCTRLMacroVela2>(para, this, this));
    AddControllers(kEditor);
    // Runs after kEditor has been added, since the menus must exist before their entries can be
    // disabled. The first pair fixes the type of the list with a float as second member, and the
    // braces after it are converted to that.
    for (auto [lMenu, fEntry] : { std::pair(kMatrixMenu, float(kPasteMatrix)),
                                  { kVectorMenu, kPastePoint },
                                  { kVectorMenu, kPasteToAllPoints },
                                  { kVectorMenu, kPasteEnvelope } })
        EnableEntry(lMenu, fEntry, false); // there is nothing to paste
}

// Adds the parameters of all routes and, per route, the rules that disable what has no effect
// without a via.
void CVela2Shell::AddMatrix()
{
    // The array is sized by kRoutes: with more routes than names the rest would be null pointers,
    // so extend both together.
    static constexpr char const* kNames[kRoutes] = { "MM1", "MM2", "MM3", "MM4", "MM5",
                                                     "MM6", "MM7", "MM8", "MM9", "MM10" };
    for (long r = 0; r < kRoutes; ++r) {
        // Two spacings are in use. For MM3, r is 2: its menus and amounts are shifted by 2 *
        // kPerRoute, its switches by 4.
        const long l = r * kPerRoute;
        AddControllers(kRouteSwitches, 2 * r, kNames[r], kNames[r]);
        AddController(int(kSource + l), 5.0f, CreateModulationSourceMenu());
        AddController(int(kTarget + l), 0.0f, CreateModulationTargetMenu("Target", "Trgt", false));
        AddController(int(kVia + l), 0.0f, CreateModulationViaMenu());
        AddControllers(kRouteAmounts, l, kNames[r], kNames[r]);
        // AddControllers takes the prefix along, but the three menus were added singly and get it
        // here, once they exist.
        CtrlSetNamePrefix({ int(kTarget + l), int(kSource + l), int(kVia + l) }, kNames[r], kNames[r]);
        // With the via at "Off", value 0, the via amount and the inversion have nothing to act on
        // and are disabled. As 0 is also the preset, both start out that way.
        NewDependency(std::make_unique<CDEPEnableUnlessValueX>(this, kVia + l, kAmountVia + l, 0.0f));
        NewDependency(std::make_unique<CDEPEnableUnlessValueX>(this, kVia + l, kViaInvert + 2 * r, 0.0f));
    }
}

// The sections in which editors show the parameters
void CVela2Shell::SetSections()
{
    // A run of neighbouring indices that belongs to one section. The indices do not follow the
    // sections, so a section may need several runs: kBendDown, for instance, lies right behind the
    // switches of the matrix and has a row to itself.
    struct TSection
    {
        // Points to a literal; the parameters are given the same pointer as their path.
        char const* m_pName;
        // Both ends are included. Ends such as kOscX - 1 take in whatever lies before the next
        // block, so a parameter inserted there joins the section by itself. Indices without a
        // parameter are skipped by the null test in the loop.
        int m_iFirst, m_iLast;
    };
    // clang-format off
    static constexpr TSection kSections[] = {
        { "Global", kVoices, kBeatDetune },        { "Global", kVolume, kVolume },
        { "Global", kRandomize, kDisplay },        { "Global", kBendDown, kBendDown },
        { "Oscillators", kOscOn, kOscX - 1 },      { "Mix+Filter", kOscX, kSineLevel },
        { "Mix+Filter", kFilterActivity, kFilterActivity },
        { "Mod Matrix", kTarget, kLfo1Wave - 1 },  { "Mod Matrix", kRouteBypass, kBendDown - 1 },
        { "LFOs", kLfo1Wave, kLfo2Rate },          { "Envelopes", kEnv1Mode, kFilterActivity - 1 },
        { "Vector Envelope", kPadX, kVectorMode }, { "Vector Envelope", kVectorCurve, kVectorCurve },
        { "Effects", kDistType, kModIntensity },   { "MIDI Ctrl Assign", kCtrlA, kCtrlF },
    };
    // clang-format on
    for (TSection const& section : kSections)
        for (int i = section.m_iFirst; i <= section.m_iLast; ++i)
            if (C* const p = GetController(i))
                p->m_pPath = section.m_pName;
}

// Creates the dependencies between parameters. It uses what GetController returns without a test,
// so the parameters must have been added before.
void CVela2Shell::AddRules()
{
    // Both rules are filled first and handed over to the shell afterwards, since the unique
    // pointers are empty once moved.
    auto pLearn = std::make_unique<CDEPMIDICtrlLearn>(this);
    auto pNames = std::make_unique<CDEPValueString>(this);
    static constexpr char const* kCtrls[] = { "Ctrl A", "Ctrl B", "Ctrl C", "Ctrl D", "Ctrl E", "Ctrl F" };
    std::vector<long> vAssignments;
    // Goes over the six assignments once and registers them for learning, for naming and for the
    // brightness rules. The cast holds because the rows from kCtrlA to kCtrlF are of the kind
    // MIDICtrl.
    for (long l = kCtrlA; l <= kCtrlF; ++l) {
        vAssignments.push_back(l);
        C* const p = GetController(int(l));
        pLearn->RegisterMIDICtrlSelect(static_cast<CCTRLMIDICtrlSelect*>(p));
        // The pieces make a name such as "Ctrl A (...)", with the assigned controller in the
        // brackets. It goes into the buffer that MakeSourceMenu handed to the menus, and the size
        // passed is that of one buffer, not of the whole array.
        pNames->RegisterStringServer(p, kCtrls[l - kCtrlA], " (", ")", m_aacCtrlNames[l - kCtrlA],
                                     sizeof m_aacCtrlNames[0]);
    }
    // Registers the source and the via menu of each route as users of those names. l + kVia -
    // kSource is the via of the same route.
    for (long l = kSource; l < kSource + kRoutes * kPerRoute; l += kPerRoute) {
        pNames->RegisterStringUser(GetController(int(l)));
        pNames->RegisterStringUser(GetController(int(l + kVia - kSource)));
    }
    // The plain pointer is taken before ownership moves to the shell. It stays valid as long as
    // the shell keeps the rule.
    m_pLearn = pLearn.get();
    NewDependency(std::move(pLearn));
    NewDependency(std::move(pNames));

    // If controller 74 is assigned, it moves no filter. Else it moves the second filter, and the first one if that
    // is a low-pass.
    constexpr float kBrightness = 74.0f;
    // The listed modes 1 to 4 are high-pass, peak, notch and band-pass, so of the five modes only
    // the low-pass, 0, lets the controller move this filter.
    NewDependency(std::make_unique<CDEPSelectionAndModeBasedSwitch>(this, vAssignments, kBrightness, kFilter1Mode,
                                                                    std::vector{ 1.0f, 2.0f, 3.0f, 4.0f },
                                                                    KolxAdopt(KolxStringCreate(kFilter1Key)).Get()));
    // The second filter has no such condition, hence -1 in place of a mode parameter and an empty
    // list.
    NewDependency(std::make_unique<CDEPSelectionAndModeBasedSwitch>(
        this, vAssignments, kBrightness, -1, std::vector<float>{}, KolxAdopt(KolxStringCreate(kFilter2Key)).Get()));
    if (GetPlugInSubID() == 0)
        AddMacroRules();
    // The menus are set to their resting value before the rule that watches them exists, so the
    // reset does not pass through the rule.
    for (long l : { kVectorMenu, kMatrixMenu }) {
        ResetControllerToDefaultValue(l);
        NewDependency(std::make_unique<CDEPAutoOff>(this, l, 0.0f, false));
    }
    NewDependency(std::make_unique<CDEPOscMixTriangle>(this));
    NewDependency(std::make_unique<CDEPEnableUnlessValueX>(this, kMidiMonoMode, kMonoModeBendRange, -1.0f));
    SetupDoubleSliderDependencies();
}

// Connects each macro with the parameters it moves. The macros come from kMacros, so this may run
// only for sub-ID 0.
void CVela2Shell::AddMacroRules()
{
    // The type_identity argument carries nothing but the class of the rule, so one lambda can
    // create both kinds and return a pointer of the right type.
    const auto add = [this]<class TRule>(std::type_identity<TRule>, long lMacro, std::vector<long> const& vClients) {
        auto pRule = std::make_unique<TRule>(this, lMacro);
        TRule* const p = pRule.get();
        NewDependency(std::move(pRule));
        // The rule already belongs to the shell at this point; p remains valid because moving a
        // unique pointer does not move the object.
        for (long l : vClients) {
            p->RegisterClientControl(l);
            if (l == kWave || l == kWave + kPerOsc || l == kWave + 2 * kPerOsc)
                p->RestrictClientRange(l, 1, -1); // the digital waves have a menu of their own
        }
        // Most callers ignore the result; decay and release keep it in members.
        return p;
    };
    constexpr std::type_identity<CDEPGenericMacro> kPlain;
    std::vector<long> vAmounts;
    // Two amounts per route plus the two of the vector envelope: with ten routes the depth macro
    // has 22 clients.
    for (long l = kAmount; l < kAmount + kRoutes * kPerRoute; l += kPerRoute)
        vAmounts.insert(vAmounts.end(), { l, l + 1 });
    vAmounts.insert(vAmounts.end(), { kPadXAmount, kPadYAmount });

    add(kPlain, kMacroCutoff, { kCutoff1, kCutoff2 });
    add(kPlain, kMacroResonance, { kResonance1, kResonance2 });
    add(kPlain, kMacroModDepth, vAmounts);
    // Analog is moved along with the three detunes, though it is a global parameter and not one
    // per oscillator.
    add(kPlain, kMacroTuning, { kDetune, kDetune + kOsc2, kDetune + kOsc3, kAnalog });
    // The clients are of two sorts, waveforms and digital waves, which is why this macro has a
    // rule class of its own.
    add(std::type_identity<CDEPGenericMacroVela2Wave>(), kMacroWave,
        { kWave, kWave + kOsc2, kWave + kOsc3, kTable, kTable + kOsc2, kTable + kOsc3 });
    add(kPlain, kMacroAttack,
        { kEnv1AttackSoft, kEnv1Attack, kAttackSoft, kAttack, kAttackSoft + kEnv3, kAttack + kEnv3 });
    // Envelope 1 has one time for decay and release, so kEnv1Decay is a client here and in the
    // release macro below.
    m_pMacroDecay = add(kPlain, kMacroDecay, { kEnv1Decay, kDecay, kDecay + kEnv3 });
    add(kPlain, kMacroSustain, { kSustain, kSustain + kEnv3 });
    m_pMacroRelease = add(kPlain, kMacroRelease, { kEnv1Decay, kRelease, kRelease + kEnv3 });
}

// Couples pairs of parameters that editors can show as one slider with two ends.
void CVela2Shell::SetupDoubleSliderDependencies()
{
    // The order of arguments matters: the first is the lower end, the second the upper one.
    const auto add = [this](long lLower, long lUpper) {
        NewDependency(std::make_unique<CDEPDoubleSlider>(this, lLower, lUpper, true, 0));
    };
    // The two amounts of a route are neighbours, so l + 1 is the amount via of the same route.
    for (long l = kAmount; l < kAmount + kRoutes * kPerRoute; l += kPerRoute)
        add(l, l + 1);
    // The time at maximum velocity is the lower end. If it is 20 ms, the time at minimum velocity
    // belongs at 20 ms or above.
    add(kEnv1Attack, kEnv1AttackSoft); // hard notes begin at least as fast
    add(kAttack, kAttackSoft);
    add(kAttack + kPerEnv, kAttackSoft + kPerEnv);
}
}
