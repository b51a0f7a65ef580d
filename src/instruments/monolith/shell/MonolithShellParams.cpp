// The parameters' names, ranges, defaults and menus
#include "instruments/monolith/shell/MonolithShell.h"
#include "params/CTRLMenu.h"
#include "params/GroupRules.h"
#include "params/CTRLMIDICtrlSelect.h"
#include "platform/Forever.h"
#include "synth/SynthMenus.h"
#include <array>
#include <string>

inline namespace vxdsp {

using namespace Monolith;
using C = CCTRLController;
using S = CCTRLMIDICtrlSelect;

// clang-format off
static constexpr std::initializer_list<TParamPoint> kElements = { { 0, 1 }, { 99, 100 }, { 149, 200 }, { 169, 400 }, { 199, 1000 } };
// The curve for times in ms, shared by the decay, the release and the segments of both kinds of
// envelope. kAmpAttackSoft spells out the same digits, exponent and linear share because it needs
// a special text as well, so a change here has to be made there too, or the two attack sliders
// would run differently.
static constexpr TParamMore kTime = { .digits = 2, .exponent = 4, .linearShare = 0.000125f }; // up to 10 s
// Both velocity curves use this list. The values are the engine's enumerators and not the places
// in the menu, so entries may be moved without altering what a number means, as long as each name
// stays with its enumerator.
static constexpr TParamEntry kVelocityCurves[] = { { "Concave", kFromConcaveVelocity }, { "Linear", kFromVelocity }, { "Convex", kFromConvexVelocity } };
// Sample&Hold comes first in the menu but has the value 1; the four mode rows in kControllers have
// the preset 0, so they start with Continuous, the second entry.
static constexpr TParamEntry kControllerModes[] = { { "Sample&Hold at Note On", 1, "S&H" }, { "Continuous", 0, "Cont" } };
// Shared by the gate modes of the three objects, each with the preset 0, so an entry that is added
// or renamed here changes in all three menus at once.
static constexpr TParamEntry kGates[] = { { "Key On" }, { "Always" }, { "Key Off" } };
// The order decides which menu offers what: object 1 takes the first kExciterTypes entries, object
// 3 the kDisturberTypes after them, and object 2 the whole list. There are eight exciters, Impulse
// to Blow, and seven disturbers, Disturb to External. An entry put into the wrong half turns up in
// the wrong menu, and a new one needs its count raised as well, or the last of its half falls out
// of its slice.
static constexpr TParamEntry kObjects[] = { // exciters, then what disturbs the string
    { "Impulse", kImpulseObject }, { "Strike", kStrikeObject }, { "GravStrike", kGravStrikeObject }, { "Pick", kPickObject }, { "Bow", kBowObject }, { "Bow wide", kWideBowObject }, { "Noise", kNoiseObject }, { "Blow", kBlowObject },
    { "Disturb", kDisturbObject }, { "Disturb 2-sided", kDisturbBothObject, "Disturb2" }, { "Bouncing", kBouncingObject }, { "Bound", kBoundObject }, { "Mass", kMassObject }, { "Damp", kDampObject }, { "External", kExternalObject }
};
// A view of the list that can be cut with first() and subspan() inside the constant rows below.
// The spans refer to kObjects without copying it, which works because the array has static
// storage.
static constexpr std::span<TParamEntry const> kAllObjects = kObjects;
// Grouped for the reader, not by number: Western Guitar 1 stands fourth and has the value 5, the
// last entry has 7. Each number from 0 to 20 occurs once. The number is what selects the model, so
// regrouping the list changes no sound, while renumbering an entry would make existing values pick
// another body. The third text, where there is one, is a short name.
static constexpr TParamEntry kBodyMenu[] = {
    { "Lo Mid Hi", 0 }, { "Acoustic Guitar 1", 1, "Ac Guit 1" }, { "Acoustic Guitar 2", 2, "Ac Guit 2" }, { "Western Guitar 1", 5, "Wst Guit 1" },
    { "Western Guitar 2", 6, "Wst Guit 2" }, { "Semiacoustic Guitar", 17, "SemiAcGuit" }, { "Dobro Guitar", 12, "Dobro Guit" }, { "Banjo", 8 },
    { "Mandolin", 16 }, { "Ukulele 1", 18 }, { "Ukulele 2", 19 }, { "Kalimba", 15, "Kalimba Bd" }, { "Double Bass 1", 13, "Dbl Bass 1" },
    { "Double Bass 2", 14, "Dbl Bass 2" }, { "Cello 1", 10 }, { "Cello 2", 11 }, { "Violin 1", 3 }, { "Violin 2", 4 }, { "Violin 3", 20 },
    { "Bass Flute", 9 }, { "Alto Flute ", 7, "Alto Flute" }
};
// Vibrato and both LFOs offer this list, so a new wave appears in three menus. All entries name
// their value through CPolyLfo, and the presets do the same with kSine, which keeps them right
// even if the list is put in another order.
static constexpr TParamEntry kLfoWaves[] = {
    { "Sine", CPolyLfo::kSine }, { "Triangle", CPolyLfo::kTriangle, "Tri" }, { "Sawtooth", CPolyLfo::kFallingRamp, "Saw" }, { "Rectangle unipolar", CPolyLfo::kUnipolarSquare, "Rect01" }, { "Rectangle bipolar", CPolyLfo::kBipolarSquare, "Rect11" },
    { "Sample&Hold", CPolyLfo::kSampleAndHold, "S/H" }, { "Sample&Hold with Lag", CPolyLfo::kSmoothRandom, "Lag S/H" }, { "Sample&Hold from CtrlA", CPolyLfo::kSampledInput, "S/H CtrlA" },
    { "Filtered Noise", CPolyLfo::kNoise, "Noise" }
};

// Positions count steps, not values: kPolyphony runs from 1 to 16 in 15 steps. kBendDown has 37
// steps from -1 to 36, and -1 reads as linked, which is what FollowBendRange sets when a range
// arrives by MIDI. kLevel breaks at -12 dB, position 36: below it 72 dB over 36 steps makes 2 dB
// each, above it 24 dB over 48 steps makes 0.5 dB. A menu's preset is the value of an entry, so 0
// gives kTranspose its third one, None.
static constexpr TParamRow kGlobal[] = {
    // index, kind, name, short, unit, min, max, positions, preset, format
    { kGlobalTitle, EParamKind::Plain, "Global Parameters", nullptr, "", 0, 0, 0, 0 },
    { kWarmth, EParamKind::Poly, "Warmth", "Warmth", "", 0, 1, 127, 0.01f, "%f", { .digits = 3, .flags = C::kFlagPlayed, .exponent = 2 } },
    { kPolyphony, EParamKind::Linear, "Voices", "Voices", "", 1, 16, 15, 4 },
    { kKeyboardMode, EParamKind::Menu, "KYBD Mode", "KYBD", "", 0, 0, 0, CSynth::kPolyRestart, "%f", { .menu = { { "Poly", CSynth::kPolyRestart }, { "Mono", CSynth::kMonoRestart }, { "Legato", CSynth::kLegatoRestart } } } },
    { kGlideTime, EParamKind::Poly, "Glide Time", "Glide", "ms", 0, 5000, 127, 0, "#3.2f", { .digits = 2, .flags = C::kFlagPlayed, .exponent = 3 } },
    { kTune, EParamKind::Linear, "Tune", "Tune", "cent", -50, 50, 100, 0, "%f", { .flags = C::kFlagSymmetric } },
    { kBendUp, EParamKind::Linear, "Bender Range Up", "Bend Up", "", 0, 12, 12, 2 },
    { kBendDown, EParamKind::Linear, "Bender Range Down", "Bend Dn", "", -1, 36, 37, 0, "%f", { .special = "linked", .specialValue = -1 } },
    { kLevel, EParamKind::TwoLinear, "Level", "Level", "dB", -84, 12, 84, 0, "%f", { .breakValue = -12, .breakPosition = 36 } },
    { kLimiterMode, EParamKind::Menu, "Limiter Mode", "LimMode", "", 0, 0, 0, 1, "%f", { .softMute = true, .menu = { { "Off" }, { "Mono" }, { "Poly" }, { "Both" } } } },
    { kTranspose, EParamKind::Menu, "Transpose", "Transpose", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagHighestFirst, .menu = { { "+2 Oct", 24 }, { "+1 Oct", 12 }, { "None", 0 }, { "-1 Oct", -12 }, { "-2 Oct", -24 } } } },
    { kRenderMode, EParamKind::Menu, "Render Mode", "Render Mode", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagUnrestricted | C::kFlagTakenOver, .menu = { { "Basic" }, { "Extended", CMonolithBackplane::kExtended, "Ext" }, { "High Definition", CMonolithBackplane::kHighDefinition, "HD" } } } },
    { kAssignmentsTitle, EParamKind::Plain, "MIDI Controller Assignments", nullptr, "", 0, 0, 0, 0 },
    { kVibratoAssign, EParamKind::MIDICtrl, "Vibrato Ctrl", "Vib Ctrl", "", 0, 0, 0, 130, "%f", { .restriction = C::kPlayersControllers, .midiSet = S::kPlayedGroups, .volumeAndPan = true } },
    { kCtrlAAssign, EParamKind::MIDICtrl, "Ctrl A Assign", "Ctrl A", "", 0, 0, 0, 1, "%f", { .restriction = C::kPlayersControllers, .midiSet = S::kPlayedGroups, .volumeAndPan = true } },
    { kCtrlBAssign, EParamKind::MIDICtrl, "Ctrl B Assign", "Ctrl B", "", 0, 0, 0, 4, "%f", { .restriction = C::kPlayersControllers, .midiSet = S::kPlayedGroups, .volumeAndPan = true } },
    { kEnv1Assign, EParamKind::MIDICtrl, "EnvCtrl 1 Assign", "E1 Ctrl", "", 0, 0, 0, 1, "%f", { .restriction = C::kPlayersControllers, .midiSet = S::kPlayedGroups, .volumeAndPan = true } },
    { kEnv2Assign, EParamKind::MIDICtrl, "EnvCtrl 2 Assign", "E2 Ctrl", "", 0, 0, 0, 4, "%f", { .restriction = C::kPlayersControllers, .midiSet = S::kPlayedGroups, .volumeAndPan = true } },
    { kMorphXAssign, EParamKind::MIDICtrl, "MorphX Assign", "Ctrl X", "", 0, 0, 0, 16, "%f", { .restriction = C::kPlayersControllers, .midiSet = S::kPlayedGroups, .volumeAndPan = true } },
    { kMorphYAssign, EParamKind::MIDICtrl, "MorphY Assign", "Ctrl Y", "", 0, 0, 0, 17, "%f", { .restriction = C::kPlayersControllers, .midiSet = S::kPlayedGroups, .volumeAndPan = true } },
    { kAssignments, EParamKind::Menu, "Ctrl Assign handling", "Ctrl Assign handling", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagMenu | C::kFlagTakenOver, .restriction = C::kPlayersSetup, .menu = { { "Use Default / Keep" }, { "Load from Setting" } } } },
};

// kElements pairs a position with a number of elements, and the resolution runs evenly between the
// pairs: single steps up to 100, then steps of 2 up to 200, of 10 up to 400 and of 20 up to 1000.
// So 60 is position 59 and 180 is position 139. Apart from the resolution, the presets for low and
// high keys equal those of the morphing parameters, for instance 0.35 for both losses, so low and
// high keys start alike. The finish function gets the controller itself, to set a member of it
// directly.
static constexpr TParamRow kString[] = {
    { kStringTitle, EParamKind::Plain, "String Parameters", nullptr, "", 0, 0, 0, 0 },
    { kResolution, EParamKind::Points, "Resolution", "Resolution", "", 0, 0, 0, 60, "%.0f", { .points = kElements } },
    { kScalingTitle, EParamKind::Plain, "String Parameter Scaling", nullptr, "", 0, 0, 0, 0 },
    { kInnerLossRelease, EParamKind::Linear, "InnerLoss Release", "InnerLoss R", "", 0, 1, 100, 0.35f },
    { kMediaLossRelease, EParamKind::Linear, "MediaLoss Release", "MediaLoss R", "", 0, 1, 100, 0.35f },
    { kScaling, EParamKind::Menu, "Scaling", "StrScale", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagTakenOver, .restriction = C::kPlayersSetup, .menu = { { "Hide" }, { "Key Scale" }, { "Release" } }, .finish = [](C& c) { c.m_bLoadSetsPreset = true; } } },
    { kResolutionLow, EParamKind::Points, "Resolution Low", "Res L", "", 0, 0, 0, 180, "%.0f", { .points = kElements } },
    { kResolutionHigh, EParamKind::Points, "Resolution High", "Res H", "", 0, 0, 0, 18, "%.0f", { .points = kElements } },
    { kTensionModLow, EParamKind::Linear, "TensMod Low", "TensMod L", "", 0, 1, 100, 0 },
    { kTensionModHigh, EParamKind::Linear, "TensMod High", "TensMod H", "", 0, 1, 100, 0 },
    { kStiffnessLow, EParamKind::Linear, "Stiffness Low", "Stiffness L", "", 0, 1, 100, 0.1f },
    { kStiffnessHigh, EParamKind::Linear, "Stiffness High", "Stiffness H", "", 0, 1, 100, 0.1f },
    { kInnerLossLow, EParamKind::Linear, "InnerLoss Low", "InnerLoss L", "", 0, 1, 100, 0.35f },
    { kInnerLossHigh, EParamKind::Linear, "InnerLoss High", "InnerLoss H", "", 0, 1, 100, 0.35f },
    { kMediaLossLow, EParamKind::Linear, "MediaLoss Low", "MediaLoss L", "", 0, 1, 100, 0.35f },
    { kMediaLossHigh, EParamKind::Linear, "MediaLoss High", "MediaLoss H", "", 0, 1, 100, 0.35f },
};

// Slices of kObjects fill the type menus. Objects 1 and 2 have a velocity sensitivity and object 3
// has none; position, strength, timbre and variation aren't here because they morph and so stand
// in kMorphable. The surround rows are made for a stereo output too, where AddParameters hides
// them. kSurroundRange covers 360 degrees in 72 steps of 5, and its preset of 120 is position 24.
static constexpr TParamRow kObjectsAndPickups[] = {
    { kObject1Title, EParamKind::Plain, "Object 1 - Excite", nullptr, "", 0, 0, 0, 0 },
    { kObject1On, EParamKind::OnOff, "Object1 On/Off", "Object1 On/Off", "", 0, 0, 0, 1 },
    { kObject1Type, EParamKind::Menu, "Type", "Type", "", 0, 0, 0, 1, "%f", { .sharedMenu = kAllObjects.first(kExciterTypes) } },
    { kObject1GateMode, EParamKind::Menu, "Gate Mode", "Gate", "", 0, 0, 0, 0, "%f", { .sharedMenu = kGates } },
    { kObject1Velocity, EParamKind::Linear, "VeloSens", "VeloSens", "", 0, 1, 100, 1 },
    { kObject2Title, EParamKind::Plain, "Object 2 - Excite & Disturb", nullptr, "", 0, 0, 0, 0 },
    { kObject2On, EParamKind::OnOff, "Object2 On/Off", "Object2 On/Off", "", 0, 0, 0, 0 },
    { kObject2Type, EParamKind::Menu, "Type", "Type", "", 0, 0, 0, 7, "%f", { .sharedMenu = kAllObjects } },
    { kObject2GateMode, EParamKind::Menu, "Gate Mode", "Gate", "", 0, 0, 0, 0, "%f", { .sharedMenu = kGates } },
    { kObject2Velocity, EParamKind::Linear, "VeloSens", "VeloSens", "", 0, 1, 100, 1 },
    { kObject3Title, EParamKind::Plain, "Object 3 - Disturb", nullptr, "", 0, 0, 0, 0 },
    { kObject3On, EParamKind::OnOff, "Object3 On/Off", "Object3 On/Off", "", 0, 0, 0, 0 },
    { kObject3Type, EParamKind::Menu, "Type", "Type", "", 0, 0, 0, 11, "%f", { .sharedMenu = kAllObjects.subspan(kExciterTypes, kDisturberTypes) } },
    { kObject3GateMode, EParamKind::Menu, "Gate Mode", "Gate", "", 0, 0, 0, 0, "%f", { .sharedMenu = kGates } },
    { kPickupsTitle, EParamKind::Plain, "Pickups", nullptr, "", 0, 0, 0, 0 },
    { kPickupBPhase, EParamKind::Menu, "PickupB Phase", "PickupB Phase", "", 0, 0, 0, 0, "%f", { .menu = { { "Normal" }, { "Invers" } } } },
    { kPickupStereo, EParamKind::Linear, "Pickup Stereo", "PStereo", "", 0, 1, 100, 0, "%f", { .flags = C::kFlagSymmetric | C::kFlagNeutralIsMax } },
    { kKeyStereo, EParamKind::Linear, "Key Stereo", "KStereo", "", 0, 1, 100, 0, "%f", { .flags = C::kFlagPlayed | C::kFlagSymmetric | C::kFlagNeutralIsMax } },
    { kSurroundRange, EParamKind::Linear, "Surround Range", "SurRnge", "\u00B0", 0, 360, 72, 120, "%f", { .flags = C::kFlagUnrestricted | C::kFlagPlayed | C::kFlagSymmetric | C::kFlagNeutralIsMax } },
    { kSurroundDiversity, EParamKind::Linear, "Surround Diversity", "SurDiv", "", 0, 1, 100, 0.3f, "%f", { .flags = C::kFlagUnrestricted | C::kFlagPlayed } },
    { kLegacySurround, EParamKind::OnOff, "Legacy Surr. Level Mode", "Legacy Surround Mode", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagUnrestricted | C::kFlagTakenOver } },
};

// Parameters that morph between the centre and four corners
static constexpr TParamRow kMorphable[CMonolithBackplane::kMorphValues] = {
    { kStiffness, EParamKind::Linear, "Stiffness", "Stiffness", "", 0, 1, 100, 0.1f },
    { kInnerLoss, EParamKind::Linear, "InnerLoss", "InnerLoss", "", 0, 1, 100, 0.35f },
    { kMediaLoss, EParamKind::Linear, "MediaLoss", "MediaLoss", "", 0, 1, 100, 0.35f },
    { kTensionMod, EParamKind::Linear, "TensMod", "TensMod", "", 0, 1, 100, 0 },
    { kObject1Position, EParamKind::Linear, "Position", "Position", "", 0, 1, 100, 0.36f },
    { kObject1Strength, EParamKind::Linear, "Strength", "Strength", "", 0, 1, 100, 0.5f },
    { kObject1Timbre, EParamKind::Linear, "Timbre", "Timbre", "", -1, 1, 200, 0 },
    { kObject1Variation, EParamKind::Linear, "Variation", "Variation", "", -1, 1, 200, 0 },
    { kObject2Position, EParamKind::Linear, "Position", "Position", "", 0, 1, 100, 0.36f },
    { kObject2Strength, EParamKind::Linear, "Strength", "Strength", "", 0, 1, 100, 0.5f },
    { kObject2Timbre, EParamKind::Linear, "Timbre", "Timbre", "", -1, 1, 200, 0 },
    { kObject2Variation, EParamKind::Linear, "Variation", "Variation", "", -1, 1, 200, 0 },
    { kObject3Position, EParamKind::Linear, "Position", "Position", "", 0, 1, 100, 0.36f },
    { kObject3Strength, EParamKind::Linear, "Strength", "Strength", "", 0, 1, 100, 0.5f },
    { kObject3Timbre, EParamKind::Linear, "Timbre", "Timbre", "", -1, 1, 200, 0 },
    { kObject3Variation, EParamKind::Linear, "Variation", "Variation", "", -1, 1, 200, 0 },
    { kPickupAPosition, EParamKind::Linear, "PickupA Position", "PickupA Pos", "", 0, 1, 100, 0.21f },
    { kPickupBPosition, EParamKind::Linear, "PickupB Position", "PickupB Pos", "", 0, 1, 100, 0.61f },
    { kWaveShapeInScale, EParamKind::Linear, "InScale", "InScl", "", -1, 1, 200, 0 },
    { kWaveShapeVariation, EParamKind::Linear, "Variation", "Vari", "", -1, 1, 200, 0 },
    { kFilterCutoff, EParamKind::Linear, "Cutoff", "Cut", "", 0, 1, 100, 0 },
    { kFilterResonance, EParamKind::Linear, "Resonance", "Res", "", 0, 1, 100, 0 },
};

// The shaper's values 1, 7, 10 and 2 follow no order in the menu, so an entry has to keep its
// number when it is moved. Attack Soft and Attack Hard have equal ranges and step counts and are
// joined by a CDEPDoubleSlider, so they should be changed together. Sustain is a share from 0 to 1
// among times in ms. Both velocity modulations have a switch, an amount in steps of 0.01 and a
// curve here; their target menus have no rows in this table.
static constexpr TParamRow kProcessing[] = {
    { kProcessingTitle, EParamKind::Plain, "Processing", nullptr, "", 0, 0, 0, 0 },
    { kWaveShapeOn, EParamKind::OnOff, "WaveShape On/Off", "WS On/Off", "", 0, 0, 0, 0 },
    { kWaveShapeType, EParamKind::Menu, "Type", "Type", "", 0, 0, 0, 1, "%f", { .menu = { { "Soft Saturation", 1, "SoftSat" }, { "Vari Drive", 7, "VariDrv" }, { "Tube-like distortion", 10, "Tube" }, { "Scream", 2 } } } },
    { kFilterOn, EParamKind::OnOff, "Filter On/Off", "Filter On/Off", "", 0, 0, 0, 0 },
    { kFilterType, EParamKind::Menu, "Type", "Type", "", 0, 0, 0, 1, "%f", { .softMute = true, .menu = { { "HP", kHighPass }, { "LP" }, { "Peak", kPeak }, { "BP", kBandPass }, { "BR", kBandReject } } } },
    { kFilterKeyTrack, EParamKind::Linear, "KeyTrack", "Key", "", 0, 1, 100, 0 },
    { kFilterVelocity, EParamKind::Linear, "VeloSens", "Vel", "", 0, 1, 100, 0 },
    { kAmpTitle, EParamKind::Plain, "Final Amplitude Stage", nullptr, "", 0, 0, 0, 0 },
    { kAmpAttackSoft, EParamKind::Poly, "Attack Soft", "AtkSoft", "ms", 0, 10000, 127, 0, "#3.2f", { .digits = 2, .special = "retrigger", .exponent = 4, .linearShare = 0.000125f } },
    { kAmpAttackHard, EParamKind::Poly, "Attack Hard", "AtkHard", "ms", 0, 10000, 127, 0, "#3.2f", kTime },
    { kAmpDecay, EParamKind::Poly, "Decay", "Dcy", "ms", 0, 10000, 127, 500, "#3.2f", kTime },
    { kAmpSustain, EParamKind::Poly, "Sustain", "Sus", "", 0, 1, 127, 1, "%f", { .digits = 3, .exponent = 2 } },
    { kAmpRelease, EParamKind::Poly, "Release", "Rel", "ms", 0, 10000, 127, 2500, "#3.2f", kTime },
    { kVelocityTitle, EParamKind::Plain, "Velocity Modulation", nullptr, "", 0, 0, 0, 0 },
    { kVeloOn1, EParamKind::OnOff, "Velo Target 1 Enable", "Velo 1 Enbl", "", 0, 0, 0, 0 },
    { kVeloAmount1, EParamKind::Linear, "Velo Amount 1", "Velo Amt1", "", -1, 1, 200, 0 },
    { kVeloCurve1, EParamKind::Menu, "Velo Curve1", "Velo Curve1", "", 0, 0, 0, 1, "%f", { .sharedMenu = kVelocityCurves } },
    { kVeloOn2, EParamKind::OnOff, "Velo Target 2 Enable", "Velo 2 Enbl", "", 0, 0, 0, 0 },
    { kVeloAmount2, EParamKind::Linear, "Velo Amount 2", "Velo Amt2", "", -1, 1, 200, 0 },
    { kVeloCurve2, EParamKind::Menu, "Velo Curve2", "Velo Curve2", "", 0, 0, 0, 1, "%f", { .sharedMenu = kVelocityCurves } },
};

// The rate is of the PolySync kind, and kVibratoSyncMode is the switch that AddSyncDependencies
// ties to it. Phase variation runs from -1 to 1 in 100 steps of 0.02, shows mono at -1 and starts
// at -0.8, which is position 10. The title of the LFOs stands at the end of this table and not in
// kLfo, because kLfo is added twice and would make a second title.
static constexpr TParamRow kVibrato[] = {
    { kVibratoTitle, EParamKind::Plain, "Vibrato", nullptr, "", 0, 0, 0, 0 },
    { kVibratoWave, EParamKind::Menu, "Waveform", "Wave", "", 0, 0, 0, CPolyLfo::kSine, "%f", { .sharedMenu = kLfoWaves } },
    { kVibratoRate, EParamKind::PolySync, "Rate", "Rate", "Hz", 0, 20, 102, 6, "#3.2f", { .digits = 2, .exponent = 4, .linearShare = 0.05f, .notesBackwards = true } },
    { kVibratoMinDepth, EParamKind::Linear, "Min Depth", "Min", "", 0, 1, 100, 0 },
    { kVibratoMaxDepth, EParamKind::Linear, "Max Depth", "Max", "", 0, 1, 100, 0.2f },
    { kVibratoPhaseVari, EParamKind::Linear, "Phase Vari", "Phase", "", -1, 1, 100, -0.8f, "%f", { .special = "mono", .specialValue = -1, .neutral = 0 } },
    { kVibratoSyncMode, EParamKind::Sync, "Sync Mode", "Sync", "", 0, 0, 0, 0 },
    { kVibratoCurve, EParamKind::Linear, "Curve", "Crv", "", -1, 1, 200, 0 },
    { kLfo1Title, EParamKind::Plain, "LFO Modulation", nullptr, "", 0, 0, 0, 0 },
};
// Each index here is used once as it is and once with kLfoStep added. For that the enum has to
// keep the parameters of LFO 2 at the same distances as those of LFO 1. The names leave out the
// LFO's number, which the prefixes in kSections bring in. The switches and amounts of both targets
// start at 0.
static constexpr TParamRow kLfo[] = { // LFO 1; LFO 2 has the same
    { kLfo1Waveform, EParamKind::Menu, "Waveform", "Wave", "", 0, 0, 0, CPolyLfo::kSine, "%f", { .sharedMenu = kLfoWaves } },
    { kLfo1Rate, EParamKind::PolySync, "Rate", "Rate", "Hz", 0, 100, 102, 10, "#3.2f", { .digits = 2, .exponent = 4, .linearShare = 0.01f, .notesBackwards = true } },
    { kLfo1RateModAmount, EParamKind::Linear, "Rate Mod Amount", "RateAmt", "", -1, 1, 200, 0 },
    { kLfo1PhaseVari, EParamKind::Linear, "Phase Vari", "Phase", "", -1, 1, 100, 1, "%f", { .special = "mono", .specialValue = -1 } },
    { kLfo1Delay, EParamKind::Poly2, "EG", "Env", "ms", 1, 10000, 126, 0, "#3.2f", { .digits = 2, .special = "Off", .exponent = 4, .reverseNegative = true } },
    { kLfo1Curve, EParamKind::Linear, "Curve", "Crv", "", -1, 1, 200, 0 },
    { kLfo1SyncMode, EParamKind::Sync, "Sync Mode", "Sync", "", 0, 0, 0, 0 },
    { kLfo1On1, EParamKind::OnOff, "Target 1 Enable", "1 Enbl", "", 0, 0, 0, 0 },
    { kLfo1Amount1, EParamKind::Linear, "Amount 1", "Amt1", "", -1, 1, 200, 0 },
    { kLfo1ViaAmount1, EParamKind::Linear, "Via Amount 1", "ViaAmt1", "", -1, 1, 200, 0 },
    { kLfo1On2, EParamKind::OnOff, "Target 2 Enable", "2 Enbl", "", 0, 0, 0, 0 },
    { kLfo1Amount2, EParamKind::Linear, "Amount 2", "Amt2", "", -1, 1, 200, 0 },
    { kLfo1ViaAmount2, EParamKind::Linear, "Via Amount 2", "ViaAmt2", "", -1, 1, 200, 0 },
};

// The bandwidths go from 0.1 to 100 Hz, three decades in 127 steps, so a step multiplies the value
// by about 1.056 and the preset of 10 Hz lies two thirds of the way up. The names carry the
// jitter's number themselves because kSections gives these rows a group without a prefix; one
// given there as well would show the number twice. The target menus do get a prefix there.
static constexpr TParamRow kRandom[] = {
    { kRandomTitle, EParamKind::Plain, "Random Variations", nullptr, "", 0, 0, 0, 0 },
    { kJitter1Bandwidth, EParamKind::Log, "Jitter 1 Bandwidth", "J1 BW", "Hz", 0.1f, 100, 127, 10, "#4.3f", { .digits = -2 } },
    { kJitter1On1, EParamKind::OnOff, "Jitter 1 Target 1 Enable", "Jit1 1 Enbl", "", 0, 0, 0, 0 },
    { kJitter1Amount1, EParamKind::Linear, "Jitter1 Amount 1", "Jit1 Amt1", "", -1, 1, 200, 0 },
    { kJitter1On2, EParamKind::OnOff, "Jitter 1 Target 2 Enable", "Jit1 2 Enbl", "", 0, 0, 0, 0 },
    { kJitter1Amount2, EParamKind::Linear, "Jitter1 Amount 2", "Jit1 Amt2", "", -1, 1, 200, 0 },
    { kJitter2Bandwidth, EParamKind::Log, "Jitter 2 Bandwidth", "J2 BW", "Hz", 0.1f, 100, 127, 10, "#4.3f", { .digits = -2 } },
    { kJitter2On1, EParamKind::OnOff, "Jitter 2 Target 1 Enable", "Jit2 1 Enbl", "", 0, 0, 0, 0 },
    { kJitter2Amount1, EParamKind::Linear, "Jitter2 Amount 1", "Jit2 Amt1", "", -1, 1, 200, 0 },
    { kJitter2On2, EParamKind::OnOff, "Jitter 2 Target 2 Enable", "Jit2 2 Enbl", "", 0, 0, 0, 0 },
    { kJitter2Amount2, EParamKind::Linear, "Jitter2 Amount 2", "Jit2 Amt2", "", -1, 1, 200, 0 },
    { kRandom1On, EParamKind::OnOff, "NoteOnRnd 1 Target Enable", "Rnd1 Enbl", "", 0, 0, 0, 0 },
    { kRandom1Amount, EParamKind::Linear, "NoteOnRnd 1 Amount", "Rnd1 Amt", "", -1, 1, 200, 0 },
    { kRandom2On, EParamKind::OnOff, "NoteOnRnd 2 Target Enable", "Rnd2 Enbl", "", 0, 0, 0, 0 },
    { kRandom2Amount, EParamKind::Linear, "NoteOnRnd 2 Amount", "Rnd2 Amt", "", -1, 1, 200, 0 },
};

// The names don't say which envelope they belong to, since the rows serve both and kSections
// supplies Env1 or Env2. Point 0 has no segment; points 1 to 4 each come with time, curve,
// variation and level for the segment that leads there. Four times of 500 ms make an envelope of 2
// s, with the sustain point at 3 and the loop point at 2, as the texts of the point rows say.
// kEnvelopes gives a count of 34 parameters from kEnv1TimeMode, which has to follow an insertion
// there in the enum.
static constexpr TParamRow kEnvelope[] = { // control envelope 1; envelope 2 has the same
    { kEnv1RunMode, EParamKind::Menu, "Run Mode", "Run", "", 0, 0, 0, 1, "%f", { .menu = { { "Ctrl only", kByCtrl }, { "Ctrl+Env", kByCtrlAndEnv }, { "Env only" } } } },
    { kEnv1On1, EParamKind::OnOff, "Target 1 Enable", "1 Enbl", "", 0, 0, 0, 0 },
    { kEnv1Amount1, EParamKind::Linear, "Amount 1", "Amt1", "", -1, 1, 200, 0 },
    { kEnv1ViaAmount1, EParamKind::Linear, "Via Amount 1", "ViaAmt1", "", -1, 1, 200, 0 },
    { kEnv1On2, EParamKind::OnOff, "Target 2 Enable", "2 Enbl", "", 0, 0, 0, 0 },
    { kEnv1Amount2, EParamKind::Linear, "Amount 2", "Amt2", "", -1, 1, 200, 0 },
    { kEnv1ViaAmount2, EParamKind::Linear, "Via Amount 2", "ViaAmt2", "", -1, 1, 200, 0 },
    { kEnv1Record, EParamKind::OnOff, "Record Enable", "Rec", "", 0, 0, 0, 0 },
    { kEnv1RecordTrigger, EParamKind::Menu, "Record Trigger", "ReT", "", 0, 0, 0, 1, "%f", { .menu = { { "NoteOn" }, { "Note + Ctrl Movement", CMonolithBackplane::kByMovement, "Note+Ctrl" }, { "Note + Sustain Pedal", CMonolithBackplane::kByPedal, "Note+Sus" } } } },
    { kEnv1TimeMode, EParamKind::Sync, "Time Mode", "TMde", "", 0, 0, 0, 0 },
    { kEnv1DataMode, EParamKind::Menu, "Data Mode", "DMd", "", 0, 0, 0, 0, "%f", { .menu = { { "Empty" }, { "Orig" }, { "Edited" }, { "Orig*" } } } },
    { kEnv1Point0, EParamKind::Linear, "Point 0 (Start)", "Pnt0", "", 0, 20000, 20000, 0, "%.0f" },
    { kEnv1Point1, EParamKind::Linear, "Point 1 (Attack)", "Pnt1", "", 0, 20000, 20000, 1, "%.0f" },
    { kEnv1Point2, EParamKind::Linear, "Point 2 (Loop)", "Pnt2", "", 0, 20000, 20000, 2, "%.0f" },
    { kEnv1Point3, EParamKind::Linear, "Point 3 (Sus)", "Pnt3", "", 0, 20000, 20000, 3, "%.0f" },
    { kEnv1Point4, EParamKind::Linear, "Point 4 (End)", "Pnt4", "", 0, 20000, 20000, 4, "%.0f" },
    { kEnv1Level0, EParamKind::Linear, "Level 0", "Lev0", "", -1, 1, 200, 0 },
    { kEnv1Time1, EParamKind::PolySync, "Time 1", "Tme1", "ms", 0.1f, 10000, 127, 500, "#3.2f", kTime },
    { kEnv1Curve1, EParamKind::Linear, "Curve 1", "Crv1", "", -1, 1, 200, 0 },
    { kEnv1Vari1, EParamKind::Linear, "Vari 1", "Var1", "", -1, 1, 200, 0 },
    { kEnv1Level1, EParamKind::Linear, "Level 1", "Lev1", "", -1, 1, 200, 0 },
    { kEnv1Time2, EParamKind::PolySync, "Time 2", "Tme2", "ms", 0.1f, 10000, 127, 500, "#3.2f", kTime },
    { kEnv1Curve2, EParamKind::Linear, "Curve 2", "Crv2", "", -1, 1, 200, 0 },
    { kEnv1Vari2, EParamKind::Linear, "Vari 2", "Var2", "", -1, 1, 200, 0 },
    { kEnv1Level2, EParamKind::Linear, "Level 2", "Lev2", "", -1, 1, 200, 0 },
    { kEnv1Time3, EParamKind::PolySync, "Time 3", "Tme3", "ms", 0.1f, 10000, 127, 500, "#3.2f", kTime },
    { kEnv1Curve3, EParamKind::Linear, "Curve 3", "Crv3", "", -1, 1, 200, 0 },
    { kEnv1Vari3, EParamKind::Linear, "Vari 3", "Var3", "", -1, 1, 200, 0 },
    { kEnv1Level3, EParamKind::Linear, "Level 3", "Lev3", "", -1, 1, 200, 0 },
    { kEnv1Time4, EParamKind::PolySync, "Time 4", "Tme4", "ms", 0.1f, 10000, 127, 500, "#3.2f", kTime },
    { kEnv1Curve4, EParamKind::Linear, "Curve 4", "Crv4", "", -1, 1, 200, 0 },
    { kEnv1Vari4, EParamKind::Linear, "Vari 4", "Var4", "", -1, 1, 200, 0 },
    { kEnv1Level4, EParamKind::Linear, "Level 4", "Lev4", "", -1, 1, 200, 0 },
    { kEnv1SustainMode, EParamKind::Menu, "Sustain Mode", "Mode", "", 0, 0, 0, 1, "%f", { .menu = { { "Sustain", kSustain }, { "Finish", kFinish }, { "Loop Forward" }, { "Loop Backward" }, { "Loop Alternate" } } } },
    { kEnv1SustainPoint, EParamKind::Linear, "Sustain Point", "SuPt", "", 0, 4, 4, 3 },
    { kEnv1VariModAmount, EParamKind::Linear, "Vari Mod Amount", "VAmt", "", -1, 1, 200, 0 },
    { kEnv1LoopPoint, EParamKind::Linear, "Loop Point", "LpPt", "", 0, 4, 4, 2 },
    { kEnv1TimeScale, EParamKind::Poly, "TimeScale", "TScl", "%", 10, 1000, 75, 100, "#3.1f", { .digits = 2, .exponent = 2 } },
    { kEnv1AttackVelocity, EParamKind::Linear, "Attack VeloSens", "AVel", "", -1, 1, 200, 0 },
};
// Rows for both envelopes that aren't made by the repetition with kEnvStep. The titles and the
// entries of the menus contain the envelope's number, which a shared row couldn't. The action
// menus keep no lasting choice: 0 is their preset, the value of their last entry and the value
// that AddMidiCtrlDependencies gives to CDEPAutoOff for them. Paste starts disabled, and OnIdle
// enables it once an envelope has been copied.
static constexpr TParamRow kEnvelopeViews[] = {
    { kEnv1Title, EParamKind::Plain, "CtrlEnv1 - MIDI-Ctrl & Recordable Envelope", nullptr, "", 0, 0, 0, 0 },
    { kEnv2Title, EParamKind::Plain, "CtrlEnv2 - MIDI-Ctrl & Recordable Envelope", nullptr, "", 0, 0, 0, 0 },
    { kEnv1ByCtrl, EParamKind::OnOff, "Ctrl", "Ctrl", "", 0, 0, 0, 0 },
    { kEnv1ByEnv, EParamKind::OnOff, "Env", "Env", "", 0, 0, 0, 0 },
    { kEnv2ByCtrl, EParamKind::OnOff, "Ctrl", "Ctrl", "", 0, 0, 0, 0 },
    { kEnv2ByEnv, EParamKind::OnOff, "Env", "Env", "", 0, 0, 0, 0 },
    { kEnv1Action, EParamKind::Menu, "Copy/Paste", "Cp", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagsInternal | C::kFlagMomentary, .menu = { { "Copy Envelope 1", kCopy }, { "Paste Envelope 1", kPaste }, { "Clear Envelope 1", kClear }, { "", 0 } } } },
    { kEnv2Action, EParamKind::Menu, "Copy/Paste", "Cp", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagsInternal | C::kFlagMomentary, .menu = { { "Copy Envelope 2", kCopy }, { "Paste Envelope 2", kPaste }, { "Clear Envelope 2", kClear }, { "", 0 } } } },
};

// Two controllers with two targets each, hence four groups of switch, amount and mode. The names
// include CtrlA or CtrlB because kSections gives these rows no prefix; the target menus get theirs
// there. A prefix for the whole range would turn CtrlA Amount 1 into CtrlA CtrlA Amount 1.
static constexpr TParamRow kControllers[] = {
    { kCtrlAOn1, EParamKind::OnOff, "CtrlA Target 1 Enable", "CtrlA 1 Enbl", "", 0, 0, 0, 0 },
    { kCtrlAAmount1, EParamKind::Linear, "CtrlA Amount 1", "CtrlA Amt1", "", -1, 1, 200, 0 },
    { kCtrlAMode1, EParamKind::Menu, "CtrlA Mode 1", "CtrlA Md1", "", 0, 0, 0, 0, "%f", { .sharedMenu = kControllerModes } },
    { kCtrlAOn2, EParamKind::OnOff, "CtrlA Target 2 Enable", "CtrlA 2 Enbl", "", 0, 0, 0, 0 },
    { kCtrlAAmount2, EParamKind::Linear, "CtrlA Amount 2", "CtrlA Amt2", "", -1, 1, 200, 0 },
    { kCtrlAMode2, EParamKind::Menu, "CtrlA Mode2", "CtrlA Md2", "", 0, 0, 0, 0, "%f", { .sharedMenu = kControllerModes } },
    { kCtrlBOn1, EParamKind::OnOff, "CtrlB Target 1 Enable", "CtrlB 1 Enbl", "", 0, 0, 0, 0 },
    { kCtrlBAmount1, EParamKind::Linear, "CtrlB Amount 1", "CtrlB Amt1", "", -1, 1, 200, 0 },
    { kCtrlBMode1, EParamKind::Menu, "CtrlB Mode 1", "CtrlB Md1", "", 0, 0, 0, 0, "%f", { .sharedMenu = kControllerModes } },
    { kCtrlBOn2, EParamKind::OnOff, "CtrlB Target 2 Enable", "CtrlB 2 Enbl", "", 0, 0, 0, 0 },
    { kCtrlBAmount2, EParamKind::Linear, "CtrlB Amount 2", "CtrlB Amt2", "", -1, 1, 200, 0 },
    { kCtrlBMode2, EParamKind::Menu, "CtrlB Mode2", "CtrlB Md2", "", 0, 0, 0, 0, "%f", { .sharedMenu = kControllerModes } },
};

// The envelope has nine points for eight segments: point 0 has levels but no time, and each later
// one brings the time that leads to it. With the presets it lasts 8 times 500 ms, 4 s, with the
// sustain point at 6 and the loop point at 0. CDEPMorphEnvRunMode connects kMorphRunMode with the
// two switches and the pad mode, so their entries have to fit together. kEnvelopes counts 51
// parameters from kMorphEnvTimeMode, and a parameter inserted there in the enum changes that
// count.
static constexpr TParamRow kMorph[] = {
    { kMorphTitle, EParamKind::Plain, "Morph Parameters", nullptr, "", 0, 0, 0, 0 },
    { kSelectedPoint, EParamKind::Menu, "Select Morph Scene", "Morph Scene", "", 0, 0, 0, 0, "%f", { .menu = { { "Center", 0, "Ctr" }, { "A" }, { "B" }, { "C" }, { "D" } } } },
    { kAutoSelect, EParamKind::OnOff, "Auto Select", "AutoSel", "", 0, 0, 0, 1, "%f", { .flags = C::kFlagTakenOver } },
    { kMorphX, EParamKind::Linear, "MorphX", "MorphX", "", -1, 1, 200, 0 },
    { kMorphY, EParamKind::Linear, "MorphY", "MorphY", "", -1, 1, 200, 0 },
    { kPointAction, EParamKind::Menu, "Point Copy/Paste", "PointCp", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagMenu | C::kFlagTakenOver | C::kFlagMomentary, .menu = { { "Copy selected Point", kCopyPoint }, { "Copy current Pad Position", kCopyPosition }, { "Paste to selected Point", kPastePoint }, { "Exchange selected Point", kExchangePoint }, { "Paste to all Points", kPasteToAll }, { "", 0 } } } },
    { kRandomGroup, EParamKind::Menu, "Random Group", "RndGrp", "", 0, 0, 0, kRandomNoTensionMod, "%f", { .menu = { { "All morphable parameters", kRandomAll, "All" }, { "All except TensMod", kRandomNoTensionMod, "All w/o TM" }, { "String Material & Media", kRandomString, "String" }, { "Objects & Pickups", kRandomObjects, "Obj&Pkp" }, { "WaveShaper & Filter", kRandomTone, "WS&Fltr" } } } },
    { kRandomPoint, EParamKind::Menu, "Random Point", "RndPnt", "", 0, 0, 0, 0, "%f", { .menu = { { "All Points", kRandomAllPoints }, { "Edges", kRandomCorners }, { "Center Point" }, { "Selected Point", kRandomSelected } } } },
    { kRandomIntensity, EParamKind::Linear, "Random Intensity", "RndInt", "%", 1, 100, 99, 10 },
    { kRandomTrigger, EParamKind::Menu, "Random Trigger", "RndTrg", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagTakenOver | C::kFlagMomentary, .menu = { { "Off" }, { "Randomize" } } } },
    { kMorphEnvTitle, EParamKind::Plain, "Morph Envelope", nullptr, "", 0, 0, 0, 0 },
    { kMorphRunMode, EParamKind::Menu, "Run Mode", "Run", "", 0, 0, 0, 1, "%f", { .flags = C::kFlagTakenOver, .menu = { { "Off" }, { "Pad only" }, { "Env only" }, { "Env + Pad" }, { "Env + Point Set", kPointSet, "Env + Pnt Set" }, { "Point Solo" } } } },
    { kMorphEnvSelected, EParamKind::Linear, "Seletced Point", "SlPt", "", 0, 8, 8, 0 },
    { kMorphRecord, EParamKind::OnOff, "Morph Record Enable", "MrRec", "", 0, 0, 0, 0 },
    { kMorphRecordTrigger, EParamKind::Menu, "Record Trigger", "ReT", "", 0, 0, 0, 1, "%f", { .menu = { { "NoteOn" }, { "Note + Move Morph Point", CMonolithBackplane::kByMovement, "Note+Mve" }, { "Note + Sustain Pedal", CMonolithBackplane::kByPedal, "Note+Sus" } } } },
    { kMorphEnvTimeMode, EParamKind::Sync, "Time Mode", "TMde", "", 0, 0, 0, 0 },
    { kMorphEnvLevelX0, EParamKind::Linear, "LevelX 0", "LvX0", "", -1, 1, 200, 0 },
    { kMorphEnvLevelY0, EParamKind::Linear, "LevelY 0", "LvY0", "", -1, 1, 200, 0 },
    { kMorphEnvTime1, EParamKind::PolySync, "Time 1", "Tme1", "ms", 0.1f, 10000, 127, 500, "#3.2f", kTime },
    { kMorphEnvLevelX1, EParamKind::Linear, "LevelX 1", "LvX1", "", -1, 1, 200, 0 },
    { kMorphEnvLevelY1, EParamKind::Linear, "LevelY 1", "LvY1", "", -1, 1, 200, 0 },
    { kMorphEnvTime2, EParamKind::PolySync, "Time 2", "Tme2", "ms", 0.1f, 10000, 127, 500, "#3.2f", kTime },
    { kMorphEnvLevelX2, EParamKind::Linear, "LevelX 2", "LvX2", "", -1, 1, 200, 0 },
    { kMorphEnvLevelY2, EParamKind::Linear, "LevelY 2", "LvY2", "", -1, 1, 200, 0 },
    { kMorphEnvTime3, EParamKind::PolySync, "Time 3", "Tme3", "ms", 0.1f, 10000, 127, 500, "#3.2f", kTime },
    { kMorphEnvLevelX3, EParamKind::Linear, "LevelX 3", "LvX3", "", -1, 1, 200, 0 },
    { kMorphEnvLevelY3, EParamKind::Linear, "LevelY 3", "LvY3", "", -1, 1, 200, 0 },
    { kMorphEnvTime4, EParamKind::PolySync, "Time 4", "Tme4", "ms", 0.1f, 10000, 127, 500, "#3.2f", kTime },
    { kMorphEnvLevelX4, EParamKind::Linear, "LevelX 4", "LvX4", "", -1, 1, 200, 0 },
    { kMorphEnvLevelY4, EParamKind::Linear, "LevelY 4", "LvY4", "", -1, 1, 200, 0 },
    { kMorphEnvTime5, EParamKind::PolySync, "Time 5", "Tme5", "ms", 0.1f, 10000, 127, 500, "#3.2f", kTime },
    { kMorphEnvLevelX5, EParamKind::Linear, "LevelX 5", "LvX5", "", -1, 1, 200, 0 },
    { kMorphEnvLevelY5, EParamKind::Linear, "LevelY 5", "LvY5", "", -1, 1, 200, 0 },
    { kMorphEnvTime6, EParamKind::PolySync, "Time 6", "Tme6", "ms", 0.1f, 10000, 127, 500, "#3.2f", kTime },
    { kMorphEnvLevelX6, EParamKind::Linear, "LevelX 6", "LvX6", "", -1, 1, 200, 0 },
    { kMorphEnvLevelY6, EParamKind::Linear, "LevelY 6", "LvY6", "", -1, 1, 200, 0 },
    { kMorphEnvTime7, EParamKind::PolySync, "Time 7", "Tme7", "ms", 0.1f, 10000, 127, 500, "#3.2f", kTime },
    { kMorphEnvLevelX7, EParamKind::Linear, "LevelX 7", "LvX7", "", -1, 1, 200, 0 },
    { kMorphEnvLevelY7, EParamKind::Linear, "LevelY 7", "LvY7", "", -1, 1, 200, 0 },
    { kMorphEnvTime8, EParamKind::PolySync, "Time 8", "Tme8", "ms", 0.1f, 10000, 127, 500, "#3.2f", kTime },
    { kMorphEnvLevelX8, EParamKind::Linear, "LevelX 8", "LvX8", "", -1, 1, 200, 0 },
    { kMorphEnvLevelY8, EParamKind::Linear, "LevelY 8", "LvY8", "", -1, 1, 200, 0 },
    { kMorphEnvSustainMode, EParamKind::Menu, "Sustain Mode", "Mode", "", 0, 0, 0, 1, "%f", { .menu = { { "Sustain", kSustain }, { "Finish", kFinish }, { "Loop Forward" }, { "Loop Backward" }, { "Loop Alternate" }, { "Scan via CtrlB", kScan } } } },
    { kMorphSustainPoint, EParamKind::Linear, "Sustain Point", "SusPt", "", 0, 8, 8, 6 },
    { kMorphEnvLoopPoint, EParamKind::Linear, "Loop Point", "LpPt", "", 0, 8, 8, 0 },
    { kMorphEnvDepth, EParamKind::Poly, "Depth", "Dpth", "%", 0, 1000, 110, 100, "#3.1f", { .digits = 2, .exponent = 4, .linearShare = 0.085714f } },
    { kMorphEnvDepthModAmount, EParamKind::Linear, "Depth Mod Amount", "DMAmt", "", -1, 1, 200, 0 },
    { kMorphEnvScan, EParamKind::Linear, "Time Scan", "Scan", "", 0, 1, 1000, 0, "%.2f" },
    { kMorphEnvTimeScale, EParamKind::Poly, "TimeScale", "TScl", "%", 10, 1000, 75, 100, "#3.1f", { .digits = 2, .exponent = 2 } },
    { kMorphEnvShape, EParamKind::Linear, "Trans Shape", "Shpe", "", -1, 1, 200, 0, "%f", { .special = "linear" } },
    { kMorphByPad, EParamKind::OnOff, "MorphControl Pad", "Morph Pad", "", 0, 0, 0, 0 },
    { kMorphByEnv, EParamKind::OnOff, "MorphControl Env", "Morph Env", "", 0, 0, 0, 0 },
    { kMorphPadMode, EParamKind::Menu, "MorphControl Pad Mode", "Morph Pad Mode", "", 0, 0, 0, kEnvAndPad, "%f", { .menu = { { "Offset", kEnvAndPad }, { "Point Set", kPointSet, "Pnt Set" }, { "Point Solo", kPointSolo } } } },
    { kPointClicked, EParamKind::OnOff, "Pnt Clicked", "PC", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagsInternal } },
    { kMorphShown, EParamKind::OnOff, "Morph Ghosts", "MGhosts", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagsInternal } },
    { kPositionShown, EParamKind::OnOff, "MorphEnv Show Current Pos", "MEShCr", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagsInternal } },
    { kPositionX, EParamKind::Linear, "MorphEnv Current LevelX", "MECrLX", "", -1, 1, 200, 0, "%f", { .flags = C::kFlagsInternal } },
    { kPositionY, EParamKind::Linear, "MorphEnv Current LevelY", "MECrLY", "", -1, 1, 200, 0, "%f", { .flags = C::kFlagsInternal } },
    { kMorphEnvAction, EParamKind::Menu, "Morph Env Copy/Paste", "Cp", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagsInternal | C::kFlagMomentary, .menu = { { "Copy Morph Envelope", kCopy }, { "Paste Morph Envelope", kPaste }, { "Clear Morph Envelope", kClear }, { "", 0 } } } },
};
// The same 22 values as in kMorphable, in the same order and with equal ranges and step counts. A
// range changed in one table has to be changed in the other, or the same value would stand at
// different places in the two. The names are complete in themselves, as no entry of kSections
// names these parameters: Object1 Position here, while kMorphable has Position and gets Object1 as
// a prefix.
static constexpr TParamRow kMorphResult[] = {
    { kCurrentStiffness, EParamKind::Linear, "CM String Stiffness", "Stiffness", "", 0, 1, 100, 0.1f, "%f", { .flags = C::kFlagsInternal } },
    { kCurrentInnerLoss, EParamKind::Linear, "CM String InnerLoss", "InnerLoss", "", 0, 1, 100, 0.35f, "%f", { .flags = C::kFlagsInternal } },
    { kCurrentMediaLoss, EParamKind::Linear, "CM String MediaLoss", "MediaLoss", "", 0, 1, 100, 0.35f, "%f", { .flags = C::kFlagsInternal } },
    { kCurrentTensionMod, EParamKind::Linear, "CM String TensMod", "TensMod", "", 0, 1, 100, 0, "%f", { .flags = C::kFlagsInternal } },
    { kCurrentObject1Position, EParamKind::Linear, "CM Object1 Position", "Object1 Position", "", 0, 1, 100, 0.36f, "%f", { .flags = C::kFlagsInternal } },
    { kCurrentObject1Strength, EParamKind::Linear, "CM Object1 Strength", "Object1 Strength", "", 0, 1, 100, 0.5f, "%f", { .flags = C::kFlagsInternal } },
    { kCurrentObject1Timbre, EParamKind::Linear, "CM Object1 Timbre", "Object1 Timbre", "", -1, 1, 200, 0, "%f", { .flags = C::kFlagsInternal } },
    { kCurrentObject1Variation, EParamKind::Linear, "CM Object1 Variation", "Object1 Variation", "", -1, 1, 200, 0, "%f", { .flags = C::kFlagsInternal } },
    { kCurrentObject2Position, EParamKind::Linear, "CM Object2 Position", "Object2 Position", "", 0, 1, 100, 0.36f, "%f", { .flags = C::kFlagsInternal } },
    { kCurrentObject2Strength, EParamKind::Linear, "CM Object2 Strength", "Object2 Strength", "", 0, 1, 100, 0.5f, "%f", { .flags = C::kFlagsInternal } },
    { kCurrentObject2Timbre, EParamKind::Linear, "CM Object2 Timbre", "Object2 Timbre", "", -1, 1, 200, 0, "%f", { .flags = C::kFlagsInternal } },
    { kCurrentObject2Variation, EParamKind::Linear, "CM Object2 Variation", "Object2 Variation", "", -1, 1, 200, 0, "%f", { .flags = C::kFlagsInternal } },
    { kCurrentObject3Position, EParamKind::Linear, "CM Object3 Position", "Disturb Position", "", 0, 1, 100, 0.36f, "%f", { .flags = C::kFlagsInternal } },
    { kCurrentObject3Strength, EParamKind::Linear, "CM Object3 Strength", "Disturb Strength", "", 0, 1, 100, 0.5f, "%f", { .flags = C::kFlagsInternal } },
    { kCurrentObject3Timbre, EParamKind::Linear, "CM Object3 Timbre", "Disturb Timbre", "", -1, 1, 200, 0, "%f", { .flags = C::kFlagsInternal } },
    { kCurrentObject3Variation, EParamKind::Linear, "CM Object3 Variation", "Disturb Variation", "", -1, 1, 200, 0, "%f", { .flags = C::kFlagsInternal } },
    { kCurrentPickupAPosition, EParamKind::Linear, "CM PickupA Position", "PickupA Pos", "", 0, 1, 100, 0.21f, "%f", { .flags = C::kFlagsInternal } },
    { kCurrentPickupBPosition, EParamKind::Linear, "CM PickupB Position", "PickupB Pos", "", 0, 1, 100, 0.61f, "%f", { .flags = C::kFlagsInternal } },
    { kCurrentWaveShapeInScale, EParamKind::Linear, "CM WaveShape InScale", "WS InScl", "", -1, 1, 200, 0, "%f", { .flags = C::kFlagsInternal } },
    { kCurrentWaveShapeVariation, EParamKind::Linear, "CM WaveShape Variation", "WS Vari", "", -1, 1, 200, 0, "%f", { .flags = C::kFlagsInternal } },
    { kCurrentFilterCutoff, EParamKind::Linear, "CM Filter Cutoff", "FltCut", "", 0, 1, 100, 0.5f, "%f", { .flags = C::kFlagsInternal } },
    { kCurrentFilterResonance, EParamKind::Linear, "CM Filter Resonance", "FltRes", "", 0, 1, 100, 0, "%f", { .flags = C::kFlagsInternal } },
};

// The knobs under the model have double names, as m_BodyKnobs handles them together with the
// choice in kEQModel. kDelayBaseTime has the preset 0.125 although its range is 10 to 4000: it
// starts synchronised, in keeping with the preset 1 of kDelayTimeMode, and the number is then a
// share of a whole note, 0.25 s at 120 BPM, as TellTail reckons. Changing one of the two presets
// calls for changing the other. Unsynchronised, the 399 steps make 10 ms each.
static constexpr TParamRow kBodyAndDelay[] = {
    { kEQTitle, EParamKind::Plain, "Spectral Shape EQ", nullptr, "", 0, 0, 0, 0 },
    { kEQOn, EParamKind::OnOff, "EQ On/Off", "EQ On/Off", "", 0, 0, 0, 0 },
    { kEQModel, EParamKind::Menu, "Model", "Model", "", 0, 0, 0, 0, "%f", { .sharedMenu = kBodyMenu } },
    { kEQLow, EParamKind::Linear, "Low / Fmnt Int", "Lo/FmtInt", "", -1, 1, 200, 0, "%f", { .plus = true, .flags = C::kFlagSymmetric } },
    { kEQMid, EParamKind::Linear, "Mid / Fmnt Shift", "Mi/FmtShft", "", -1, 1, 200, 0, "%f", { .plus = true, .flags = C::kFlagSymmetric } },
    { kEQHigh, EParamKind::Linear, "High / Fmnt Stretch", "Hi/FmtStre", "", -1, 1, 200, 0, "%f", { .plus = true, .flags = C::kFlagSymmetric } },
    { kEQMidFreq, EParamKind::Linear, "Mid Freq / Finestructure", "Freq/Fine", "", 0, 1, 100, 0.69f },
    { kDelayTitle, EParamKind::Plain, "Stereo Delay", nullptr, "", 0, 0, 0, 0 },
    { kDelayOn, EParamKind::OnOff, "Delay On/Off", "Delay On/Off", "", 0, 0, 0, 0 },
    { kDelayLevel, EParamKind::Linear, "Wet Level", "Level", "%", 0, 100, 100, 50 },
    { kDelayTimeMode, EParamKind::Sync, "Time Mode", "TMd", "", 0, 0, 0, 1 },
    { kDelayBaseTime, EParamKind::PolySync, "Base Time", "Time", "ms", 10, 4000, 399, 0.125f, "%f", { .digits = 3, .notes = 21, .synced = true } },
    { kDelayInputBalance, EParamKind::Linear, "Input Balance", "InB", "", -1, 1, 200, 0 },
    { kDelaySpread, EParamKind::Linear, "LR Spread", "Spread", "", -1, 1, 200, 0 },
    { kDelaySideGroove, EParamKind::Linear, "LR Ravuze", "Ravuze", "%", -75, 75, 150, 0 },
    { kDelayFeedback, EParamKind::Linear, "Feedback", "Feedbk", "%", -100, 100, 200, 0 },
    { kDelayCrossfeed, EParamKind::Linear, "CrossFeed", "CrossF", "%", -100, 100, 200, 0 },
    { kDelayHighDamp, EParamKind::Log, "Hf Damp", "HfDamp", "Hz", 20, 20000, 100, 10000, "%f", { .digits = -2 } },
    { kDelayLowDamp, EParamKind::Log, "Lf Damp", "LfDamp", "Hz", 20, 20000, 100, 200, "%f", { .digits = -2 } },
    { kDelayWidth, EParamKind::Linear, "Output Width", "Width", "", 0, 1, 100, 1 },
    { kDelayDepthGroove, EParamKind::Linear, "FrontRear Ravuze", "FR Ravuze", "%", -75, 75, 150, 0, "%f", { .flags = C::kFlagsInternal } },
    { kDelayCrossfeedMode, EParamKind::Menu, "Crossfeed Mode", "CFMode", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagsInternal | C::kFlagMenu | C::kFlagUnrestricted, .menu = { { "Left-Right" }, { "Front-Rear" }, { "Clockwise" }, { "Counter-clockwise" }, { "Zigzag" } } } },
    { kDelayAction, EParamKind::Menu, "Delay Actions", "Delay Actions", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagsInternal | C::kFlagMenu | C::kFlagMomentary, .menu = { { "Copy Delay Setting", kCopy }, { "Paste Delay Setting", kPaste }, { "Clear Delay Setting", kClear }, { "", 0 } } } },
};

// State of the editor rather than of the sound, such as the page and the zoom. The auto-zoom rows
// carry kFlagNotSaved themselves, so they have it whether or not their index lies in the range
// that AddParameters flags at its end.
static constexpr TParamRow kEditor[] = {
    { kPage, EParamKind::Linear, "Page", "Page", "", 0, 20, 20, 0, "%f", { .flags = C::kFlagsInternal, .restriction = C::kPlayersSetup } },
    { kHelpersTitle, EParamKind::Plain, "Helper Parameters", nullptr, "", 0, 0, 0, 0 },
    { kModulationSwitch, EParamKind::Linear, "ModulationSwitch", "ModSw", "", 0, 4, 5, 0, "%f", { .flags = C::kFlagsInternal } },
    { kEnvelopeSwitch, EParamKind::Linear, "EnvelopeSwitch", "EnvSw", "", 0, 1, 2, 0, "%f", { .flags = C::kFlagsInternal } },
    { kStringAnimation, EParamKind::Menu, "String Animation", "String Animation", "", 0, 0, 0, 1, "%f", { .flags = C::kFlagsInternal, .menu = { { "Disable String Animation " }, { "Enable String Animation" } } } },
    { kEnvAutoZoom, EParamKind::OnOff, "Env1/2 AutoZoom", "Env AutoZoom", "", 0, 0, 0, 1, "%f", { .flags = C::kFlagsInternal | C::kFlagNotSaved } },
    { kMorphEnvAutoZoom, EParamKind::OnOff, "MorphEnv AutoZoom", "MorphEnv AutoZoom", "", 0, 0, 0, 1, "%f", { .flags = C::kFlagsInternal | C::kFlagNotSaved } },
};

// Parameters' groups in the host's list, and prefixes of their names
static constexpr struct TSection
{
    // Both ends belong to the range, and the range runs over the indices of the enum, not over the
    // rows of a table, so an inserted parameter takes the group of the section it falls into.
    // Indices without a controller are passed over.
    int m_iFirst, m_iLast;
    // A null path is written to the controller too, as for kScaling. A null prefix and an empty
    // one both add nothing in AddMorphPoints. The parameters of kMorphable need a path here,
    // because AddMorphPoints makes a std::string of it, which must not be given a null pointer.
    char const *m_pPath, *m_pPrefix = nullptr, *m_pShortPrefix = nullptr;
} kSections[] = {
    { kGlobalTitle, kMonoMode, "Global" }, { kMonoBendRange, kMonoBendRange, "Global", "", "Mono Mode" }, { kRenderMode, kRenderMode, "Global" }, { kAssignmentsTitle, kMorphYAssign, "MIDI Ctrl Assign" }, { kAssignments, kAssignments, "MIDI Ctrl Assign" },
    { kVibratoTitle, kVibratoTitle, "Vibrato" }, { kVibratoWave, kVibratoCurve, "Vibrato", "Vibrato", "Vib" },
    { kResolution, kMediaLoss, "String", "String", "" }, { kInnerLossRelease, kMediaLossRelease, "String", "String", "" }, { kScaling, kScaling, nullptr, "String", "" }, { kResolutionLow, kMediaLossHigh, "String", "String", "" },
    { kObject1On, kObject1On, "Object1" }, { kObject1Type, kObject1Velocity, "Object1", "Object1", "Object1" }, { kObject2On, kObject2On, "Object2" }, { kObject2Type, kObject2Velocity, "Object2", "Object2", "Object2" },
    { kObject3On, kObject3On, "Object3" }, { kObject3Type, kObject3Variation, "Object3", "Object3", "Object3" }, { kPickupAPosition, kPickupStereo, "Pickups" }, { kKeyStereo, kSurroundDiversity, "Global" },
    { kWaveShapeOn, kWaveShapeOn, "WaveShaper" }, { kWaveShapeType, kWaveShapeVariation, "WaveShaper", "WaveShape", "WS" }, { kFilterOn, kFilterOn, "Filter" }, { kFilterType, kFilterVelocity, "Filter", "Filter", "Flt" },
    { kAmpTitle, kAmpTitle, "Amp Env" }, { kAmpAttackSoft, kAmpRelease, "Amp Env", "AmplEnv", "Amp" },
    { kVelocityTitle, kVeloOn1, "VeloMod" }, { kVeloTarget1, kVeloTarget1, "VeloMod", "Velo", "Velo" }, { kVeloAmount1, kVeloOn2, "VeloMod" }, { kVeloTarget2, kVeloTarget2, "VeloMod", "Velo", "Velo" }, { kVeloAmount2, kVeloCurve2, "VeloMod" },
    { kLfo1Waveform, kLfo1ViaAmount2, "LFO1", "LFO1" }, { kLfo2Waveform, kLfo2SyncMode, nullptr, "LFO2" }, { kLfo2On1, kLfo2On1, "LFO2", "LFO2" }, { kLfo2Target1, kLfo2ViaAmount1, nullptr, "LFO2" }, { kLfo2On2, kLfo2On2, "LFO2", "LFO2" }, { kLfo2Target2, kLfo2ViaAmount2, nullptr, "LFO2" },
    { kJitter1Bandwidth, kJitter1On1, "Jitter" }, { kJitter1Target1, kJitter1Target1, "Jitter", "Jitter 1", "Jit1" }, { kJitter1Amount1, kJitter1On2, "Jitter" }, { kJitter1Target2, kJitter1Target2, "Jitter", "Jitter 1", "Jit1" }, { kJitter1Amount2, kJitter2On1, "Jitter" },
    { kJitter2Target1, kJitter2Target1, "Jitter", "Jitter 2", "Jit2" }, { kJitter2Amount1, kJitter2On2, "Jitter" }, { kJitter2Target2, kJitter2Target2, "Jitter", "Jitter 2", "Jit2" }, { kJitter2Amount2, kJitter2Amount2, "Jitter" }, { kRandom1On, kRandom2Amount, "NoteOn Random" },
    { kEnv1Title, kEnv1Title, "Envelope1" }, { kEnv1RunMode, kEnv1LevelVelocity, "Envelope1", "Env1", "E1" }, { kEnv1ByCtrl, kEnv1ByEnv, "Envelope1", "Env1", "E1" },
    { kEnv2Title, kEnv2Title, "Envelope2" }, { kEnv2RunMode, kEnv2LevelVelocity, "Envelope2", "Env2", "E2" }, { kEnv2ByCtrl, kEnv2ByEnv, "Envelope2", "Env2", "E2" },
    { kMorphTitle, kRandomTrigger, "Morph" }, { kMorphEnvTitle, kMorphEnvTitle, "MorphEnv" }, { kMorphRunMode, kMorphEnvSelected, "MorphEnv", "MorphEnv", "ME" }, { kMorphRecord, kMorphRecord, "MorphEnv" }, { kMorphRecordTrigger, kMorphEnvShape, "MorphEnv", "MorphEnv", "ME" },
    { kMorphByPad, kMorphPadMode, "MorphEnv" }, { kPointClicked, kPositionShown, "MorphEnv" },
    { kEQTitle, kEQOn, "BodyEQ" }, { kEQModel, kEQMidFreq, "BodyEQ", "EQ" }, { kDelayTitle, kDelayOn, "Delay" }, { kDelayLevel, kDelayDepthGroove, "Delay", "Delay", "Dly" }, { kDelayCrossfeedMode, kDelayCrossfeedMode, "Delay", "Delay", "Dly" },
    { kCtrlAOn1, kCtrlAOn1, "CtrlA/CtrlB" }, { kCtrlATarget1, kCtrlATarget1, "CtrlA/CtrlB", "CtrlA", "CtrlA" }, { kCtrlAAmount1, kCtrlAOn2, "CtrlA/CtrlB" }, { kCtrlATarget2, kCtrlATarget2, "CtrlA/CtrlB", "CtrlA", "CtrlA" }, { kCtrlAAmount2, kCtrlBOn1, "CtrlA/CtrlB" },
    { kCtrlBTarget1, kCtrlBTarget1, "CtrlA/CtrlB", "CtrlB", "CtrlB" }, { kCtrlBAmount1, kCtrlBOn2, "CtrlA/CtrlB" }, { kCtrlBTarget2, kCtrlBTarget2, "CtrlA/CtrlB", "CtrlB", "CtrlB" }, { kCtrlBAmount2, kCtrlBMode2, "CtrlA/CtrlB" },
};
// clang-format on

void CMonolithShell::AddParameters()
{
    // The first span has its type written out because nested braces give the compiler nothing to
    // deduce from; the others follow it. The tables come before the steps below, as many of these
    // look up a controller and use it without a test.
    for (std::span<TParamRow const> rows : { std::span<TParamRow const>(kGlobal),
                                             { kString },
                                             { kObjectsAndPickups },
                                             { kMorphable },
                                             { kProcessing },
                                             { kVibrato },
                                             { kLfo },
                                             { kRandom },
                                             { kEnvelope },
                                             { kEnvelopeViews },
                                             { kControllers },
                                             { kMorph },
                                             { kMorphResult },
                                             { kBodyAndDelay },
                                             { kEditor } })
        AddControllers(rows);
    // Adds the rows a second time with kLfoStep on each index, so the enum decides whether a row
    // lands on its counterpart: kLfo1Rate + kLfoStep has to be kLfo2Rate.
    AddControllers(kLfo, Monolith::kLfoStep);
    // AddViewDependencies relies on the same step when it finds the data mode of envelope 2 at
    // kEnv1DataMode + kEnvStep.
    AddControllers(kEnvelope, Monolith::kEnvStep);
    // The shared row says VAmt for both envelopes; this changes it for the second alone, and has
    // to follow the repetition, which makes the controller. The pointer goes to a literal, which
    // lasts as long as the program.
    GetController(kEnv2VariModAmount)->m_pShortName = "VMAmt";
    // Set here and not in kEnvelope, where the flag would reach envelope 2 as well. The loop
    // counts through neighbouring indices, so nothing else may stand between the five points in
    // the enum.
    for (int i = kEnv1Point0; i <= kEnv1Point4; ++i) // those of envelope 2 can be automated
        GetController(i)->SetFlag(C::kFlagTakenOver);
    // These two rows depend on the host and so can't stand in a constant table. They have to exist
    // before the sections are handed out below, which put them into the group Global.
    AddMonoMode();
    // The target menus, such as kVeloTarget1, also have to be there before the loop over
    // kSections, since that skips an index without a controller and the menu would miss its
    // prefix.
    AddModulationMenus();
    // Each envelope's toggle is given the text buffer that AddViewDependencies hands to its
    // CDEPEnvCompare rule together with the size, so that both work on one text. The sum kCompare1
    // + iEnv needs the two toggles side by side in the enum.
    for (int iEnv : { 0, 1 })
        AddController(kCompare1 + iEnv, 0.0f,
                      std::make_unique<CCTRLMenuToggle>("Compare", "Compare", this, m_aacCompareTexts[iEnv], "Edited",
                                                        C::kFlagHidden | C::kFlagTakenOver));
    // OnSetup has set this flag from the bus format just before. Either branch leaves the same set
    // of controllers, so the indices and the number of saved parameters don't depend on the
    // speakers.
    if (m_bMultiChannelOut) {
        // Where the output isn't stereo, the two controls are called spread instead. Replacing the
        // pointers is enough, as the names are literals; range, preset and index stay as they are.
        GetController(kPickupStereo)->m_pName = "Pickup Spread";
        GetController(kPickupStereo)->m_pShortName = "PSpread";
        GetController(kKeyStereo)->m_pName = "Key Spread";
        GetController(kKeyStereo)->m_pShortName = "KSpread";
    } else {
        // The three still exist for a stereo output, so code that looks them up gets a controller;
        // they merely gain the flags here.
        for (int i : { kSurroundRange, kSurroundDiversity, kLegacySurround })
            GetController(i)->SetFlag(C::kFlagHidden | C::kFlagTakenOver);
    }
    // Runs after the controllers of the panel have been made and before AddMorphPoints, which
    // builds its names from the prefixes and groups set here. Where two sections cover one index,
    // the later one wins.
    for (TSection const& section : kSections)
        for (int i = section.m_iFirst; i <= section.m_iLast; ++i)
            if (C* const p = GetController(i)) {
                // The three assignments overwrite whatever stood there, null included, so a
                // section without a prefix removes one that an earlier section gave.
                p->m_pPath = section.m_pPath;
                p->m_pNamePrefix = section.m_pPrefix;
                // Short names have a prefix of their own: Vibrato becomes Vib, AmplEnv becomes
                // Amp, and the string's parameters get an empty one, so nothing is put before
                // their short names.
                p->m_pShortNamePrefix = section.m_pShortPrefix;
            }
    // Needs the finished panel parameters, prefixes and groups included, and has to come before
    // the loop below so that points with an index beyond the saved ones get the flag as well.
    AddMorphPoints();
    // Indices from kLegacySurround + 1 on are those that ResetToDefaultValue restores first,
    // without the reset mode of the saved ones. An index may have no controller, hence the test
    // for null.
    for (int i = GetNumSavedControllers(); i < GetNumControllers(); ++i)
        if (C* const p = GetController(i))
            p->SetFlag(C::kFlagNotSaved);
    // Nothing is there to paste yet. kPastePoint and kPaste are the same number.
    for (int iMenu : { kPointAction, kMorphEnvAction, kEnv1Action, kEnv2Action, kDelayAction })
        for (int iEntry : { kPastePoint, kExchangePoint, kPasteToAll })
            static_cast<CCTRLMenu*>(GetController(iMenu))->EnableValue(float(iEntry), false, false, false);
}

// In hosts that can't switch MIDI mono mode it is always on
void CMonolithShell::AddMonoMode()
{
    // kFlagFixed also stops SetPBRangeFromRPN from changing the mono bend range. The preset of the
    // mode goes with the flag: it is 0 where the mode is fixed and -1 elsewhere, and -1 is the
    // value at which CDEPEnableUnlessValueX disables kMonoBendRange. So where the mode can be
    // switched, the range starts disabled until the player turns the mode on.
    const int iFlags = C::kFlagTakenOver | (m_bSupportsSwitchableMIDIMonoMode ? C::kFlagUnrestricted : C::kFlagFixed);
    // clang-format off
    const TParamRow aRows[] = {
        { kMonoMode, EParamKind::Menu, "MIDI Mono Mode", "MIDI Mono Mode", "", 0, 0, 0,
          m_bSupportsSwitchableMIDIMonoMode ? -1.0f : 0.0f, "%f", { .flags = iFlags, .restriction = C::kPlayersControllers, .sharedMenu = kMonoModeMenu } },
        { kMonoBendRange, EParamKind::Linear, "Mono Mode Bend Range", "Pitch Bend Range", "semi", 0, 96, 96, 48, "%f", { .flags = iFlags, .restriction = C::kPlayersControllers } },
    };
    // clang-format on
    AddControllers(aRows);
}

// The morphing parameters once more for the centre and each corner. The panel shows and edits the selected point's.
void CMonolithShell::AddMorphPoints()
{
    // Owns the texts to which the controllers of the morph points keep pointers. A short
    // std::string may hold its characters inside the object, so moving or changing one of these
    // after the controllers exist would leave them with dangling pointers.
    struct TNames
    {
        // For kMediaLoss at corner A these are MorphPnt A, two spaces and String MediaLoss, then
        // MP A MediaLoss, then String:MediaLoss. The colon joins the parameter's group and its
        // name, so the five points of a value share one path.
        std::string m_sName, m_sShortName, m_sPath;
    };
    // The constants of the class are long; as size_t they serve as sizes of std::array and as
    // bounds for the unsigned loop counters without mixed comparisons.
    static constexpr size_t kPoints = kMorphPoints, kValues = kMorphValues;
    // The first instance builds the names, once and guarded against two threads by the language,
    // and later ones reuse them. That is right because no name in kMorphable depends on the
    // instance: the renaming in AddParameters touches kPickupStereo and kKeyStereo, which don't
    // morph. A text that depended on the host or the bus would be wrong here.
    static const TForever s_Names = [this] { // parameters keep pointers to them
        std::array<std::array<TNames, kValues>, kPoints> names;
        for (size_t k = 0; k < kValues; ++k) {
            // A reference without a null test: AddParameters has added kMorphable by now. The
            // prefixes and the group are read from the controller and not from the row, because
            // the loop over kSections sets them there.
            C const& panel = *GetController(kMorphable[k].m_iIndex);
            const auto with = [](char const* pPrefix, char const* pName) {
                // Null and empty both count as no prefix, which avoids a leading blank. Null is
                // tested first, as the test for an empty text reads a character.
                return pPrefix && *pPrefix ? std::string(pPrefix) + " " + pName : std::string(pName);
            };
            // The letter is picked from a literal of five characters, 0 for the centre and A to D
            // for the corners; a sixth point would need a longer one. The menu of kSelectedPoint
            // calls the centre Center instead.
            for (size_t p = 0; p < kPoints; ++p)
                names[p][k] = { std::string("MorphPnt ") + "0ABCD"[p] + "  " + with(panel.m_pNamePrefix, panel.m_pName),
                                std::string("MP ") + "0ABCD"[p] + " " +
                                    with(panel.m_pShortNamePrefix, panel.m_pShortName),
                                std::string(panel.m_pPath) + ":" + panel.m_pName };
        }
        // No pointer into names has been taken yet; c_str() is called below on what s_Names holds,
        // so it doesn't matter that the array leaves the function.
        return names;
    }();
    // Unlike the names, the controllers belong to this instance, so this part runs at each set-up.
    for (size_t p = 0; p < kPoints; ++p)
        for (size_t k = 0; k < kValues; ++k) {
            // The copy keeps kind, range, steps and preset, and the lines below replace the index
            // and the texts. One change to a row of kMorphable therefore reaches six parameters:
            // the one on the panel, the centre and four corners.
            TParamRow row = kMorphable[k];
            // The row's place in kMorphable serves as the number of the value, so the order of
            // that table has to be the one Monolith::MorphParam uses. Swapping two rows would give
            // a point's parameter the name and range of the other.
            row.m_iIndex = int(MorphValue(long(p), long(k)));
            // The pointer stays good after row has gone, since it leads into s_Names and not into
            // row.
            row.m_pName = (*s_Names)[p][k].m_sName.c_str();
            row.m_pShortName = (*s_Names)[p][k].m_sShortName.c_str();
            // Goes in through the row because the loop over kSections has already run and dealt
            // with the panel's parameters.
            row.m_More.path = (*s_Names)[p][k].m_sPath.c_str();
            AddControllers(std::span(&row, 1));
        }
    // Each rule gets the panel parameter, the centre's parameter and the distance from one point
    // to the next, so corner C of a value is the centre's index plus 3 times that distance. The
    // distance is measured on value 0 and used for all values, which requires the points to be
    // equally spaced in the enum. As the loop runs over the whole of kMorphable, a value that is
    // added there gets its rule too.
    for (size_t k = 0; k < kValues; ++k)
        NewDependency(std::make_unique<CDEPVoiceSelect>(this, kSelectedPoint, kMorphable[k].m_iIndex,
                                                        MorphValue(0, long(k)), MorphValue(1, 0) - MorphValue(0, 0)));
}
}
