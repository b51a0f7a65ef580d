// The parameters: stored settings and automation know them by their index
#include "instruments/monolith/shell/MonolithShell.h"
#include "params/CTRLMenu.h"
#include "params/GroupRules.h"
#include "synth/SynthMenus.h"
#include <array>
#include <string>

using C = CCTRLController;

// clang-format off
static constexpr std::initializer_list<TParamPoint> kElements = { { 0, 1 }, { 99, 100 }, { 149, 200 }, { 169, 400 }, { 199, 1000 } };
static constexpr TParamMore kTime = { .digits = 2, .exponent = 4, .linearShare = 0.000125f }; // up to 10 s
static constexpr TParamEntry kVelocityCurves[] = { { "Concave", 5 }, { "Linear", 1 }, { "Convex", 4 } };
static constexpr TParamEntry kControllerModes[] = { { "Sample&Hold at Note On", 1, "S&H" }, { "Continuous", 0, "Cont" } };
static constexpr TParamEntry kGates[] = { { "Key On" }, { "Always" }, { "Key Off" } };
static constexpr TParamEntry kObjects[] = { // what excites strings, then what disturbs them
    { "Impulse", 1 }, { "Strike", 2 }, { "GravStrike", 3 }, { "Pick", 4 }, { "Bow", 5 }, { "Bow wide", 6 }, { "Noise", 8 }, { "Blow", 7 },
    { "Disturb", 9 }, { "Disturb 2-sided", 10, "Disturb2" }, { "Bouncing", 11 }, { "Bound", 13 }, { "Mass", 12 }, { "Damp", 14 }, { "External", 15 }
};
static constexpr std::span<TParamEntry const> kAllObjects = kObjects;
static constexpr TParamEntry kBodyMenu[] = {
    { "Lo Mid Hi", 0 }, { "Acoustic Guitar 1", 1, "Ac Guit 1" }, { "Acoustic Guitar 2", 2, "Ac Guit 2" }, { "Western Guitar 1", 5, "Wst Guit 1" },
    { "Western Guitar 2", 6, "Wst Guit 2" }, { "Semiacoustic Guitar", 17, "SemiAcGuit" }, { "Dobro Guitar", 12, "Dobro Guit" }, { "Banjo", 8 },
    { "Mandolin", 16 }, { "Ukulele 1", 18 }, { "Ukulele 2", 19 }, { "Kalimba", 15, "Kalimba Bd" }, { "Double Bass 1", 13, "Dbl Bass 1" },
    { "Double Bass 2", 14, "Dbl Bass 2" }, { "Cello 1", 10 }, { "Cello 2", 11 }, { "Violin 1", 3 }, { "Violin 2", 4 }, { "Violin 3", 20 },
    { "Bass Flute", 9 }, { "Alto Flute ", 7, "Alto Flute" }
};
static constexpr TParamEntry kLfoWaves[] = {
    { "Sine", 7 }, { "Triangle", 0, "Tri" }, { "Sawtooth", 1, "Saw" }, { "Rectangle unipolar", 3, "Rect01" }, { "Rectangle bipolar", 4, "Rect11" },
    { "Sample&Hold", 5, "S/H" }, { "Sample&Hold with Lag", 6, "Lag S/H" }, { "Sample&Hold from CtrlA", 10, "S/H CtrlA" },
    { "Filtered Noise", 9, "Noise" }
};

static constexpr TParamRow kGlobal[] = {
    // index, kind, name, short, unit, min, max, positions, preset, format
    { 1, EParamKind::Plain, "Global Parameters", nullptr, "", 0, 0, 0, 0 },
    { 6, EParamKind::Poly, "Warmth", "Warmth", "", 0, 1, 127, 0.01f, "%f", { .digits = 3, .flags = C::kFlagPlayed, .exponent = 2 } },
    { 2, EParamKind::Linear, "Voices", "Voices", "", 1, 16, 15, 4 },
    { 3, EParamKind::Menu, "KYBD Mode", "KYBD", "", 0, 0, 0, 2, "%f", { .menu = { { "Poly", 2 }, { "Mono", 5 }, { "Legato", 6 } } } },
    { 4, EParamKind::Poly, "Glide Time", "Glide", "ms", 0, 5000, 127, 0, "#3.2f", { .digits = 2, .flags = C::kFlagPlayed, .exponent = 3 } },
    { 5, EParamKind::Linear, "Tune", "Tune", "cent", -50, 50, 100, 0, "%f", { .flags = C::kFlagSymmetric } },
    { 7, EParamKind::Linear, "Bender Range Up", "Bend Up", "", 0, 12, 12, 2 },
    { 8, EParamKind::Linear, "Bender Range Down", "Bend Dn", "", -1, 36, 37, 0, "%f", { .special = "linked", .specialValue = -1 } },
    { 9, EParamKind::TwoLinear, "Level", "Level", "dB", -84, 12, 84, 0, "%f", { .breakValue = -12, .breakPosition = 36 } },
    { 10, EParamKind::Menu, "Limiter Mode", "LimMode", "", 0, 0, 0, 1, "%f", { .softMute = true, .menu = { { "Off" }, { "Mono" }, { "Poly" }, { "Both" } } } },
    { 11, EParamKind::Menu, "Transpose", "Transpose", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagHighestFirst, .menu = { { "+2 Oct", 24 }, { "+1 Oct", 12 }, { "None", 0 }, { "-1 Oct", -12 }, { "-2 Oct", -24 } } } },
    { 14, EParamKind::Menu, "Render Mode", "Render Mode", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagUnrestricted | C::kFlagTakenOver, .menu = { { "Basic" }, { "Extended", 1, "Ext" }, { "High Definition", 2, "HD" } } } },
    { 15, EParamKind::Plain, "MIDI Controller Assignments", nullptr, "", 0, 0, 0, 0 },
    { 16, EParamKind::MIDICtrl, "Vibrato Ctrl", "Vib Ctrl", "", 0, 0, 0, 130, "%f", { .restriction = 0x17, .midiSet = 0x14600D, .volumeAndPan = true } },
    { 17, EParamKind::MIDICtrl, "Ctrl A Assign", "Ctrl A", "", 0, 0, 0, 1, "%f", { .restriction = 0x17, .midiSet = 0x14600D, .volumeAndPan = true } },
    { 18, EParamKind::MIDICtrl, "Ctrl B Assign", "Ctrl B", "", 0, 0, 0, 4, "%f", { .restriction = 0x17, .midiSet = 0x14600D, .volumeAndPan = true } },
    { 19, EParamKind::MIDICtrl, "EnvCtrl 1 Assign", "E1 Ctrl", "", 0, 0, 0, 1, "%f", { .restriction = 0x17, .midiSet = 0x14600D, .volumeAndPan = true } },
    { 20, EParamKind::MIDICtrl, "EnvCtrl 2 Assign", "E2 Ctrl", "", 0, 0, 0, 4, "%f", { .restriction = 0x17, .midiSet = 0x14600D, .volumeAndPan = true } },
    { 21, EParamKind::MIDICtrl, "MorphX Assign", "Ctrl X", "", 0, 0, 0, 16, "%f", { .restriction = 0x17, .midiSet = 0x14600D, .volumeAndPan = true } },
    { 22, EParamKind::MIDICtrl, "MorphY Assign", "Ctrl Y", "", 0, 0, 0, 17, "%f", { .restriction = 0x17, .midiSet = 0x14600D, .volumeAndPan = true } },
    { 26, EParamKind::Menu, "Ctrl Assign handling", "Ctrl Assign handling", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagMenu | C::kFlagTakenOver, .restriction = 0x13, .menu = { { "Use Default / Keep" }, { "Load from Setting" } } } },
};

static constexpr TParamRow kString[] = {
    { 35, EParamKind::Plain, "String Parameters", nullptr, "", 0, 0, 0, 0 },
    { 36, EParamKind::Points, "Resolution", "Resolution", "", 0, 0, 0, 60, "%.0f", { .points = kElements } },
    { 43, EParamKind::Plain, "String Parameter Scaling", nullptr, "", 0, 0, 0, 0 },
    { 44, EParamKind::Linear, "InnerLoss Release", "InnerLoss R", "", 0, 1, 100, 0.35f },
    { 45, EParamKind::Linear, "MediaLoss Release", "MediaLoss R", "", 0, 1, 100, 0.35f },
    { 46, EParamKind::Menu, "Scaling", "StrScale", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagTakenOver, .restriction = 0x13, .menu = { { "Hide" }, { "Key Scale" }, { "Release" } }, .finish = [](C& c) { c.m_bLoadSetsPreset = true; } } },
    { 47, EParamKind::Points, "Resolution Low", "Res L", "", 0, 0, 0, 180, "%.0f", { .points = kElements } },
    { 48, EParamKind::Points, "Resolution High", "Res H", "", 0, 0, 0, 18, "%.0f", { .points = kElements } },
    { 49, EParamKind::Linear, "TensMod Low", "TensMod L", "", 0, 1, 100, 0 },
    { 50, EParamKind::Linear, "TensMod High", "TensMod H", "", 0, 1, 100, 0 },
    { 51, EParamKind::Linear, "Stiffness Low", "Stiffness L", "", 0, 1, 100, 0.1f },
    { 52, EParamKind::Linear, "Stiffness High", "Stiffness H", "", 0, 1, 100, 0.1f },
    { 53, EParamKind::Linear, "InnerLoss Low", "InnerLoss L", "", 0, 1, 100, 0.35f },
    { 54, EParamKind::Linear, "InnerLoss High", "InnerLoss H", "", 0, 1, 100, 0.35f },
    { 55, EParamKind::Linear, "MediaLoss Low", "MediaLoss L", "", 0, 1, 100, 0.35f },
    { 56, EParamKind::Linear, "MediaLoss High", "MediaLoss H", "", 0, 1, 100, 0.35f },
};

static constexpr TParamRow kObjectsAndPickups[] = {
    { 57, EParamKind::Plain, "Object 1 - Excite", nullptr, "", 0, 0, 0, 0 },
    { 58, EParamKind::OnOff, "Object1 On/Off", "Object1 On/Off", "", 0, 0, 0, 1 },
    { 59, EParamKind::Menu, "Type", "Type", "", 0, 0, 0, 1, "%f", { .sharedMenu = kAllObjects.first(8) } },
    { 60, EParamKind::Menu, "Gate Mode", "Gate", "", 0, 0, 0, 0, "%f", { .sharedMenu = kGates } },
    { 66, EParamKind::Linear, "VeloSens", "VeloSens", "", 0, 1, 100, 1 },
    { 69, EParamKind::Plain, "Object 2 - Excite & Disturb", nullptr, "", 0, 0, 0, 0 },
    { 70, EParamKind::OnOff, "Object2 On/Off", "Object2 On/Off", "", 0, 0, 0, 0 },
    { 71, EParamKind::Menu, "Type", "Type", "", 0, 0, 0, 7, "%f", { .sharedMenu = kAllObjects } },
    { 72, EParamKind::Menu, "Gate Mode", "Gate", "", 0, 0, 0, 0, "%f", { .sharedMenu = kGates } },
    { 78, EParamKind::Linear, "VeloSens", "VeloSens", "", 0, 1, 100, 1 },
    { 81, EParamKind::Plain, "Object 3 - Disturb", nullptr, "", 0, 0, 0, 0 },
    { 82, EParamKind::OnOff, "Object3 On/Off", "Object3 On/Off", "", 0, 0, 0, 0 },
    { 83, EParamKind::Menu, "Type", "Type", "", 0, 0, 0, 11, "%f", { .sharedMenu = kAllObjects.subspan(8, 6) } },
    { 84, EParamKind::Menu, "Gate Mode", "Gate", "", 0, 0, 0, 0, "%f", { .sharedMenu = kGates } },
    { 92, EParamKind::Plain, "Pickups", nullptr, "", 0, 0, 0, 0 },
    { 95, EParamKind::Menu, "PickupB Phase", "PickupB Phase", "", 0, 0, 0, 0, "%f", { .menu = { { "Normal" }, { "Invers" } } } },
    { 96, EParamKind::Linear, "Pickup Stereo", "PStereo", "", 0, 1, 100, 0, "%f", { .flags = C::kFlagSymmetric | C::kFlagNeutralIsMax } },
    { 97, EParamKind::Linear, "Key Stereo", "KStereo", "", 0, 1, 100, 0, "%f", { .flags = C::kFlagPlayed | C::kFlagSymmetric | C::kFlagNeutralIsMax } },
    { 98, EParamKind::Linear, "Surround Range", "SurRnge", "\u00B0", 0, 360, 72, 120, "%f", { .flags = C::kFlagUnrestricted | C::kFlagPlayed | C::kFlagSymmetric | C::kFlagNeutralIsMax } },
    { 99, EParamKind::Linear, "Surround Diversity", "SurDiv", "", 0, 1, 100, 0.3f, "%f", { .flags = C::kFlagUnrestricted | C::kFlagPlayed } },
    { 579, EParamKind::OnOff, "Legacy Surr. Level Mode", "Legacy Surround Mode", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagUnrestricted | C::kFlagTakenOver } },
};

// They morph between the centre and four corners
static constexpr TParamRow kMorphable[CMonolithBackplane::kMorphValues] = {
    { 38, EParamKind::Linear, "Stiffness", "Stiffness", "", 0, 1, 100, 0.1f },
    { 39, EParamKind::Linear, "InnerLoss", "InnerLoss", "", 0, 1, 100, 0.35f },
    { 40, EParamKind::Linear, "MediaLoss", "MediaLoss", "", 0, 1, 100, 0.35f },
    { 37, EParamKind::Linear, "TensMod", "TensMod", "", 0, 1, 100, 0 },
    { 61, EParamKind::Linear, "Position", "Position", "", 0, 1, 100, 0.36f },
    { 62, EParamKind::Linear, "Strength", "Strength", "", 0, 1, 100, 0.5f },
    { 63, EParamKind::Linear, "Timbre", "Timbre", "", -1, 1, 200, 0 },
    { 64, EParamKind::Linear, "Variation", "Variation", "", -1, 1, 200, 0 },
    { 73, EParamKind::Linear, "Position", "Position", "", 0, 1, 100, 0.36f },
    { 74, EParamKind::Linear, "Strength", "Strength", "", 0, 1, 100, 0.5f },
    { 75, EParamKind::Linear, "Timbre", "Timbre", "", -1, 1, 200, 0 },
    { 76, EParamKind::Linear, "Variation", "Variation", "", -1, 1, 200, 0 },
    { 85, EParamKind::Linear, "Position", "Position", "", 0, 1, 100, 0.36f },
    { 86, EParamKind::Linear, "Strength", "Strength", "", 0, 1, 100, 0.5f },
    { 87, EParamKind::Linear, "Timbre", "Timbre", "", -1, 1, 200, 0 },
    { 88, EParamKind::Linear, "Variation", "Variation", "", -1, 1, 200, 0 },
    { 93, EParamKind::Linear, "PickupA Position", "PickupA Pos", "", 0, 1, 100, 0.21f },
    { 94, EParamKind::Linear, "PickupB Position", "PickupB Pos", "", 0, 1, 100, 0.61f },
    { 103, EParamKind::Linear, "InScale", "InScl", "", -1, 1, 200, 0 },
    { 104, EParamKind::Linear, "Variation", "Vari", "", -1, 1, 200, 0 },
    { 109, EParamKind::Linear, "Cutoff", "Cut", "", 0, 1, 100, 0 },
    { 110, EParamKind::Linear, "Resonance", "Res", "", 0, 1, 100, 0 },
};

static constexpr TParamRow kProcessing[] = {
    { 100, EParamKind::Plain, "Processing", nullptr, "", 0, 0, 0, 0 },
    { 101, EParamKind::OnOff, "WaveShape On/Off", "WS On/Off", "", 0, 0, 0, 0 },
    { 102, EParamKind::Menu, "Type", "Type", "", 0, 0, 0, 1, "%f", { .menu = { { "Soft Saturation", 1, "SoftSat" }, { "Vari Drive", 7, "VariDrv" }, { "Tube-like distortion", 10, "Tube" }, { "Scream", 2 } } } },
    { 107, EParamKind::OnOff, "Filter On/Off", "Filter On/Off", "", 0, 0, 0, 0 },
    { 108, EParamKind::Menu, "Type", "Type", "", 0, 0, 0, 1, "%f", { .softMute = true, .menu = { { "HP", 2 }, { "LP" }, { "Peak", 3 }, { "BP", 4 }, { "BR", 5 } } } },
    { 111, EParamKind::Linear, "KeyTrack", "Key", "", 0, 1, 100, 0 },
    { 112, EParamKind::Linear, "VeloSens", "Vel", "", 0, 1, 100, 0 },
    { 115, EParamKind::Plain, "Final Amplitude Stage", nullptr, "", 0, 0, 0, 0 },
    { 116, EParamKind::Poly, "Attack Soft", "AtkSoft", "ms", 0, 10000, 127, 0, "#3.2f", { .digits = 2, .special = "retrigger", .exponent = 4, .linearShare = 0.000125f } },
    { 117, EParamKind::Poly, "Attack Hard", "AtkHard", "ms", 0, 10000, 127, 0, "#3.2f", kTime },
    { 118, EParamKind::Poly, "Decay", "Dcy", "ms", 0, 10000, 127, 500, "#3.2f", kTime },
    { 119, EParamKind::Poly, "Sustain", "Sus", "", 0, 1, 127, 1, "%f", { .digits = 3, .exponent = 2 } },
    { 120, EParamKind::Poly, "Release", "Rel", "ms", 0, 10000, 127, 2500, "#3.2f", kTime },
    { 123, EParamKind::Plain, "Velocity Modulation", nullptr, "", 0, 0, 0, 0 },
    { 124, EParamKind::OnOff, "Velo Target 1 Enable", "Velo 1 Enbl", "", 0, 0, 0, 0 },
    { 126, EParamKind::Linear, "Velo Amount 1", "Velo Amt1", "", -1, 1, 200, 0 },
    { 127, EParamKind::Menu, "Velo Curve1", "Velo Curve1", "", 0, 0, 0, 1, "%f", { .sharedMenu = kVelocityCurves } },
    { 128, EParamKind::OnOff, "Velo Target 2 Enable", "Velo 2 Enbl", "", 0, 0, 0, 0 },
    { 130, EParamKind::Linear, "Velo Amount 2", "Velo Amt2", "", -1, 1, 200, 0 },
    { 131, EParamKind::Menu, "Velo Curve2", "Velo Curve2", "", 0, 0, 0, 1, "%f", { .sharedMenu = kVelocityCurves } },
};

static constexpr TParamRow kVibrato[] = {
    { 27, EParamKind::Plain, "Vibrato", nullptr, "", 0, 0, 0, 0 },
    { 28, EParamKind::Menu, "Waveform", "Wave", "", 0, 0, 0, 7, "%f", { .sharedMenu = kLfoWaves } },
    { 29, EParamKind::PolySync, "Rate", "Rate", "Hz", 0, 20, 102, 6, "#3.2f", { .digits = 2, .exponent = 4, .linearShare = 0.05f, .notesBackwards = true } },
    { 30, EParamKind::Linear, "Min Depth", "Min", "", 0, 1, 100, 0 },
    { 31, EParamKind::Linear, "Max Depth", "Max", "", 0, 1, 100, 0.2f },
    { 32, EParamKind::Linear, "Phase Vari", "Phase", "", -1, 1, 100, -0.8f, "%f", { .special = "mono", .specialValue = -1, .neutral = 0 } },
    { 33, EParamKind::Sync, "Sync Mode", "Sync", "", 0, 0, 0, 0 },
    { 34, EParamKind::Linear, "Curve", "Crv", "", -1, 1, 200, 0 },
    { 132, EParamKind::Plain, "LFO Modulation", nullptr, "", 0, 0, 0, 0 },
};
static constexpr TParamRow kLfo[] = { // of the first
    { 133, EParamKind::Menu, "Waveform", "Wave", "", 0, 0, 0, 7, "%f", { .sharedMenu = kLfoWaves } },
    { 134, EParamKind::PolySync, "Rate", "Rate", "Hz", 0, 100, 102, 10, "#3.2f", { .digits = 2, .exponent = 4, .linearShare = 0.01f, .notesBackwards = true } },
    { 136, EParamKind::Linear, "Rate Mod Amount", "RateAmt", "", -1, 1, 200, 0 },
    { 137, EParamKind::Linear, "Phase Vari", "Phase", "", -1, 1, 100, 1, "%f", { .special = "mono", .specialValue = -1 } },
    { 138, EParamKind::Poly2, "EG", "Env", "ms", 1, 10000, 126, 0, "#3.2f", { .digits = 2, .special = "Off", .exponent = 4, .reverseNegative = true } },
    { 139, EParamKind::Linear, "Curve", "Crv", "", -1, 1, 200, 0 },
    { 140, EParamKind::Sync, "Sync Mode", "Sync", "", 0, 0, 0, 0 },
    { 141, EParamKind::OnOff, "Target 1 Enable", "1 Enbl", "", 0, 0, 0, 0 },
    { 144, EParamKind::Linear, "Amount 1", "Amt1", "", -1, 1, 200, 0 },
    { 145, EParamKind::Linear, "Via Amount 1", "ViaAmt1", "", -1, 1, 200, 0 },
    { 146, EParamKind::OnOff, "Target 2 Enable", "2 Enbl", "", 0, 0, 0, 0 },
    { 149, EParamKind::Linear, "Amount 2", "Amt2", "", -1, 1, 200, 0 },
    { 150, EParamKind::Linear, "Via Amount 2", "ViaAmt2", "", -1, 1, 200, 0 },
};

static constexpr TParamRow kRandom[] = {
    { 173, EParamKind::Plain, "Random Variations", nullptr, "", 0, 0, 0, 0 },
    { 175, EParamKind::Log, "Jitter 1 Bandwidth", "J1 BW", "Hz", 0.1f, 100, 127, 10, "#4.3f", { .digits = -2 } },
    { 182, EParamKind::OnOff, "Jitter 1 Target 1 Enable", "Jit1 1 Enbl", "", 0, 0, 0, 0 },
    { 185, EParamKind::Linear, "Jitter1 Amount 1", "Jit1 Amt1", "", -1, 1, 200, 0 },
    { 187, EParamKind::OnOff, "Jitter 1 Target 2 Enable", "Jit1 2 Enbl", "", 0, 0, 0, 0 },
    { 190, EParamKind::Linear, "Jitter1 Amount 2", "Jit1 Amt2", "", -1, 1, 200, 0 },
    { 193, EParamKind::Log, "Jitter 2 Bandwidth", "J2 BW", "Hz", 0.1f, 100, 127, 10, "#4.3f", { .digits = -2 } },
    { 200, EParamKind::OnOff, "Jitter 2 Target 1 Enable", "Jit2 1 Enbl", "", 0, 0, 0, 0 },
    { 203, EParamKind::Linear, "Jitter2 Amount 1", "Jit2 Amt1", "", -1, 1, 200, 0 },
    { 205, EParamKind::OnOff, "Jitter 2 Target 2 Enable", "Jit2 2 Enbl", "", 0, 0, 0, 0 },
    { 208, EParamKind::Linear, "Jitter2 Amount 2", "Jit2 Amt2", "", -1, 1, 200, 0 },
    { 210, EParamKind::OnOff, "NoteOnRnd 1 Target Enable", "Rnd1 Enbl", "", 0, 0, 0, 0 },
    { 212, EParamKind::Linear, "NoteOnRnd 1 Amount", "Rnd1 Amt", "", -1, 1, 200, 0 },
    { 213, EParamKind::OnOff, "NoteOnRnd 2 Target Enable", "Rnd2 Enbl", "", 0, 0, 0, 0 },
    { 215, EParamKind::Linear, "NoteOnRnd 2 Amount", "Rnd2 Amt", "", -1, 1, 200, 0 },
};

static constexpr TParamRow kEnvelope[] = { // of the first
    { 221, EParamKind::Menu, "Run Mode", "Run", "", 0, 0, 0, 1, "%f", { .menu = { { "Ctrl only", 1 }, { "Ctrl+Env", 3 }, { "Env only" } } } },
    { 222, EParamKind::OnOff, "Target 1 Enable", "1 Enbl", "", 0, 0, 0, 0 },
    { 225, EParamKind::Linear, "Amount 1", "Amt1", "", -1, 1, 200, 0 },
    { 226, EParamKind::Linear, "Via Amount 1", "ViaAmt1", "", -1, 1, 200, 0 },
    { 227, EParamKind::OnOff, "Target 2 Enable", "2 Enbl", "", 0, 0, 0, 0 },
    { 230, EParamKind::Linear, "Amount 2", "Amt2", "", -1, 1, 200, 0 },
    { 231, EParamKind::Linear, "Via Amount 2", "ViaAmt2", "", -1, 1, 200, 0 },
    { 232, EParamKind::OnOff, "Record Enable", "Rec", "", 0, 0, 0, 0 },
    { 234, EParamKind::Menu, "Record Trigger", "ReT", "", 0, 0, 0, 1, "%f", { .menu = { { "NoteOn" }, { "Note + Ctrl Movement", 1, "Note+Ctrl" }, { "Note + Sustain Pedal", 2, "Note+Sus" } } } },
    { 236, EParamKind::Sync, "Time Mode", "TMde", "", 0, 0, 0, 0 },
    { 237, EParamKind::Menu, "Data Mode", "DMd", "", 0, 0, 0, 0, "%f", { .menu = { { "Empty" }, { "Orig" }, { "Edited" }, { "Orig*" } } } },
    { 238, EParamKind::Linear, "Point 0 (Start)", "Pnt0", "", 0, 20000, 20000, 0, "%.0f" },
    { 239, EParamKind::Linear, "Point 1 (Attack)", "Pnt1", "", 0, 20000, 20000, 1, "%.0f" },
    { 240, EParamKind::Linear, "Point 2 (Loop)", "Pnt2", "", 0, 20000, 20000, 2, "%.0f" },
    { 241, EParamKind::Linear, "Point 3 (Sus)", "Pnt3", "", 0, 20000, 20000, 3, "%.0f" },
    { 242, EParamKind::Linear, "Point 4 (End)", "Pnt4", "", 0, 20000, 20000, 4, "%.0f" },
    { 243, EParamKind::Linear, "Level 0", "Lev0", "", -1, 1, 200, 0 },
    { 244, EParamKind::PolySync, "Time 1", "Tme1", "ms", 0.1f, 10000, 127, 500, "#3.2f", kTime },
    { 245, EParamKind::Linear, "Curve 1", "Crv1", "", -1, 1, 200, 0 },
    { 246, EParamKind::Linear, "Vari 1", "Var1", "", -1, 1, 200, 0 },
    { 247, EParamKind::Linear, "Level 1", "Lev1", "", -1, 1, 200, 0 },
    { 248, EParamKind::PolySync, "Time 2", "Tme2", "ms", 0.1f, 10000, 127, 500, "#3.2f", kTime },
    { 249, EParamKind::Linear, "Curve 2", "Crv2", "", -1, 1, 200, 0 },
    { 250, EParamKind::Linear, "Vari 2", "Var2", "", -1, 1, 200, 0 },
    { 251, EParamKind::Linear, "Level 2", "Lev2", "", -1, 1, 200, 0 },
    { 252, EParamKind::PolySync, "Time 3", "Tme3", "ms", 0.1f, 10000, 127, 500, "#3.2f", kTime },
    { 253, EParamKind::Linear, "Curve 3", "Crv3", "", -1, 1, 200, 0 },
    { 254, EParamKind::Linear, "Vari 3", "Var3", "", -1, 1, 200, 0 },
    { 255, EParamKind::Linear, "Level 3", "Lev3", "", -1, 1, 200, 0 },
    { 256, EParamKind::PolySync, "Time 4", "Tme4", "ms", 0.1f, 10000, 127, 500, "#3.2f", kTime },
    { 257, EParamKind::Linear, "Curve 4", "Crv4", "", -1, 1, 200, 0 },
    { 258, EParamKind::Linear, "Vari 4", "Var4", "", -1, 1, 200, 0 },
    { 259, EParamKind::Linear, "Level 4", "Lev4", "", -1, 1, 200, 0 },
    { 260, EParamKind::Menu, "Sustain Mode", "Mode", "", 0, 0, 0, 1, "%f", { .menu = { { "Sustain", 1 }, { "Finish", 0 }, { "Loop Forward" }, { "Loop Backward" }, { "Loop Alternate" } } } },
    { 261, EParamKind::Linear, "Sustain Point", "SuPt", "", 0, 4, 4, 3 },
    { 263, EParamKind::Linear, "Vari Mod Amount", "VAmt", "", -1, 1, 200, 0 },
    { 264, EParamKind::Linear, "Loop Point", "LpPt", "", 0, 4, 4, 2 },
    { 265, EParamKind::Poly, "TimeScale", "TScl", "%", 10, 1000, 75, 100, "#3.1f", { .digits = 2, .exponent = 2 } },
    { 268, EParamKind::Linear, "Attack VeloSens", "AVel", "", -1, 1, 200, 0 },
};
static constexpr TParamRow kEnvelopeViews[] = {
    { 220, EParamKind::Plain, "CtrlEnv1 - MIDI-Ctrl & Recordable Envelope", nullptr, "", 0, 0, 0, 0 },
    { 270, EParamKind::Plain, "CtrlEnv2 - MIDI-Ctrl & Recordable Envelope", nullptr, "", 0, 0, 0, 0 },
    { 602, EParamKind::OnOff, "Ctrl", "Ctrl", "", 0, 0, 0, 0 },
    { 603, EParamKind::OnOff, "Env", "Env", "", 0, 0, 0, 0 },
    { 604, EParamKind::OnOff, "Ctrl", "Ctrl", "", 0, 0, 0, 0 },
    { 605, EParamKind::OnOff, "Env", "Env", "", 0, 0, 0, 0 },
    { 635, EParamKind::Menu, "Copy/Paste", "Cp", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagsInternal | C::kFlagMomentary, .menu = { { "Copy Envelope 1", 2 }, { "Paste Envelope 1", 3 }, { "Clear Envelope 1", 1 }, { "", 0 } } } },
    { 636, EParamKind::Menu, "Copy/Paste", "Cp", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagsInternal | C::kFlagMomentary, .menu = { { "Copy Envelope 2", 2 }, { "Paste Envelope 2", 3 }, { "Clear Envelope 2", 1 }, { "", 0 } } } },
};

static constexpr TParamRow kControllers[] = {
    { 416, EParamKind::OnOff, "CtrlA Target 1 Enable", "CtrlA 1 Enbl", "", 0, 0, 0, 0 },
    { 418, EParamKind::Linear, "CtrlA Amount 1", "CtrlA Amt1", "", -1, 1, 200, 0 },
    { 419, EParamKind::Menu, "CtrlA Mode 1", "CtrlA Md1", "", 0, 0, 0, 0, "%f", { .sharedMenu = kControllerModes } },
    { 420, EParamKind::OnOff, "CtrlA Target 2 Enable", "CtrlA 2 Enbl", "", 0, 0, 0, 0 },
    { 422, EParamKind::Linear, "CtrlA Amount 2", "CtrlA Amt2", "", -1, 1, 200, 0 },
    { 423, EParamKind::Menu, "CtrlA Mode2", "CtrlA Md2", "", 0, 0, 0, 0, "%f", { .sharedMenu = kControllerModes } },
    { 424, EParamKind::OnOff, "CtrlB Target 1 Enable", "CtrlB 1 Enbl", "", 0, 0, 0, 0 },
    { 426, EParamKind::Linear, "CtrlB Amount 1", "CtrlB Amt1", "", -1, 1, 200, 0 },
    { 427, EParamKind::Menu, "CtrlB Mode 1", "CtrlB Md1", "", 0, 0, 0, 0, "%f", { .sharedMenu = kControllerModes } },
    { 428, EParamKind::OnOff, "CtrlB Target 2 Enable", "CtrlB 2 Enbl", "", 0, 0, 0, 0 },
    { 430, EParamKind::Linear, "CtrlB Amount 2", "CtrlB Amt2", "", -1, 1, 200, 0 },
    { 431, EParamKind::Menu, "CtrlB Mode2", "CtrlB Md2", "", 0, 0, 0, 0, "%f", { .sharedMenu = kControllerModes } },
};

static constexpr TParamRow kMorph[] = {
    { 320, EParamKind::Plain, "Morph Parameters", nullptr, "", 0, 0, 0, 0 },
    { 321, EParamKind::Menu, "Select Morph Scene", "Morph Scene", "", 0, 0, 0, 0, "%f", { .menu = { { "Center", 0, "Ctr" }, { "A" }, { "B" }, { "C" }, { "D" } } } },
    { 322, EParamKind::OnOff, "Auto Select", "AutoSel", "", 0, 0, 0, 1, "%f", { .flags = C::kFlagTakenOver } },
    { 323, EParamKind::Linear, "MorphX", "MorphX", "", -1, 1, 200, 0 },
    { 324, EParamKind::Linear, "MorphY", "MorphY", "", -1, 1, 200, 0 },
    { 325, EParamKind::Menu, "Point Copy/Paste", "PointCp", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagMenu | C::kFlagTakenOver | C::kFlagMomentary, .menu = { { "Copy selected Point", 1 }, { "Copy current Pad Position", 2 }, { "Paste to selected Point", 3 }, { "Exchange selected Point", 4 }, { "Paste to all Points", 5 }, { "", 0 } } } },
    { 326, EParamKind::Menu, "Random Group", "RndGrp", "", 0, 0, 0, 16, "%f", { .menu = { { "All morphable parameters", 1, "All" }, { "All except TensMod", 16, "All w/o TM" }, { "String Material & Media", 2, "String" }, { "Objects & Pickups", 4, "Obj&Pkp" }, { "WaveShaper & Filter", 8, "WS&Fltr" } } } },
    { 327, EParamKind::Menu, "Random Point", "RndPnt", "", 0, 0, 0, 0, "%f", { .menu = { { "All Points", 1 }, { "Edges", 3 }, { "Center Point" }, { "Selected Point", 0 } } } },
    { 328, EParamKind::Linear, "Random Intensity", "RndInt", "%", 1, 100, 99, 10 },
    { 329, EParamKind::Menu, "Random Trigger", "RndTrg", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagTakenOver | C::kFlagMomentary, .menu = { { "Off" }, { "Randomize" } } } },
    { 334, EParamKind::Plain, "Morph Envelope", nullptr, "", 0, 0, 0, 0 },
    { 335, EParamKind::Menu, "Run Mode", "Run", "", 0, 0, 0, 1, "%f", { .flags = C::kFlagTakenOver, .menu = { { "Off" }, { "Pad only" }, { "Env only" }, { "Env + Pad" }, { "Env + Point Set", 4, "Env + Pnt Set" }, { "Point Solo" } } } },
    { 336, EParamKind::Linear, "Seletced Point", "SlPt", "", 0, 8, 8, 0 },
    { 337, EParamKind::OnOff, "Morph Record Enable", "MrRec", "", 0, 0, 0, 0 },
    { 338, EParamKind::Menu, "Record Trigger", "ReT", "", 0, 0, 0, 1, "%f", { .menu = { { "NoteOn" }, { "Note + Move Morph Point", 1, "Note+Mve" }, { "Note + Sustain Pedal", 2, "Note+Sus" } } } },
    { 340, EParamKind::Sync, "Time Mode", "TMde", "", 0, 0, 0, 0 },
    { 352, EParamKind::Linear, "LevelX 0", "LvX0", "", -1, 1, 200, 0 },
    { 353, EParamKind::Linear, "LevelY 0", "LvY0", "", -1, 1, 200, 0 },
    { 354, EParamKind::PolySync, "Time 1", "Tme1", "ms", 0.1f, 10000, 127, 500, "#3.2f", kTime },
    { 355, EParamKind::Linear, "LevelX 1", "LvX1", "", -1, 1, 200, 0 },
    { 356, EParamKind::Linear, "LevelY 1", "LvY1", "", -1, 1, 200, 0 },
    { 357, EParamKind::PolySync, "Time 2", "Tme2", "ms", 0.1f, 10000, 127, 500, "#3.2f", kTime },
    { 358, EParamKind::Linear, "LevelX 2", "LvX2", "", -1, 1, 200, 0 },
    { 359, EParamKind::Linear, "LevelY 2", "LvY2", "", -1, 1, 200, 0 },
    { 360, EParamKind::PolySync, "Time 3", "Tme3", "ms", 0.1f, 10000, 127, 500, "#3.2f", kTime },
    { 361, EParamKind::Linear, "LevelX 3", "LvX3", "", -1, 1, 200, 0 },
    { 362, EParamKind::Linear, "LevelY 3", "LvY3", "", -1, 1, 200, 0 },
    { 363, EParamKind::PolySync, "Time 4", "Tme4", "ms", 0.1f, 10000, 127, 500, "#3.2f", kTime },
    { 364, EParamKind::Linear, "LevelX 4", "LvX4", "", -1, 1, 200, 0 },
    { 365, EParamKind::Linear, "LevelY 4", "LvY4", "", -1, 1, 200, 0 },
    { 366, EParamKind::PolySync, "Time 5", "Tme5", "ms", 0.1f, 10000, 127, 500, "#3.2f", kTime },
    { 367, EParamKind::Linear, "LevelX 5", "LvX5", "", -1, 1, 200, 0 },
    { 368, EParamKind::Linear, "LevelY 5", "LvY5", "", -1, 1, 200, 0 },
    { 369, EParamKind::PolySync, "Time 6", "Tme6", "ms", 0.1f, 10000, 127, 500, "#3.2f", kTime },
    { 370, EParamKind::Linear, "LevelX 6", "LvX6", "", -1, 1, 200, 0 },
    { 371, EParamKind::Linear, "LevelY 6", "LvY6", "", -1, 1, 200, 0 },
    { 372, EParamKind::PolySync, "Time 7", "Tme7", "ms", 0.1f, 10000, 127, 500, "#3.2f", kTime },
    { 373, EParamKind::Linear, "LevelX 7", "LvX7", "", -1, 1, 200, 0 },
    { 374, EParamKind::Linear, "LevelY 7", "LvY7", "", -1, 1, 200, 0 },
    { 375, EParamKind::PolySync, "Time 8", "Tme8", "ms", 0.1f, 10000, 127, 500, "#3.2f", kTime },
    { 376, EParamKind::Linear, "LevelX 8", "LvX8", "", -1, 1, 200, 0 },
    { 377, EParamKind::Linear, "LevelY 8", "LvY8", "", -1, 1, 200, 0 },
    { 378, EParamKind::Menu, "Sustain Mode", "Mode", "", 0, 0, 0, 1, "%f", { .menu = { { "Sustain", 1 }, { "Finish", 0 }, { "Loop Forward" }, { "Loop Backward" }, { "Loop Alternate" }, { "Scan via CtrlB", -1 } } } },
    { 379, EParamKind::Linear, "Sustain Point", "SusPt", "", 0, 8, 8, 6 },
    { 380, EParamKind::Linear, "Loop Point", "LpPt", "", 0, 8, 8, 0 },
    { 381, EParamKind::Poly, "Depth", "Dpth", "%", 0, 1000, 110, 100, "#3.1f", { .digits = 2, .exponent = 4, .linearShare = 0.085714f } },
    { 383, EParamKind::Linear, "Depth Mod Amount", "DMAmt", "", -1, 1, 200, 0 },
    { 384, EParamKind::Linear, "Time Scan", "Scan", "", 0, 1, 1000, 0, "%.2f" },
    { 385, EParamKind::Poly, "TimeScale", "TScl", "%", 10, 1000, 75, 100, "#3.1f", { .digits = 2, .exponent = 2 } },
    { 388, EParamKind::Linear, "Trans Shape", "Shpe", "", -1, 1, 200, 0, "%f", { .special = "linear" } },
    { 599, EParamKind::OnOff, "MorphControl Pad", "Morph Pad", "", 0, 0, 0, 0 },
    { 600, EParamKind::OnOff, "MorphControl Env", "Morph Env", "", 0, 0, 0, 0 },
    { 601, EParamKind::Menu, "MorphControl Pad Mode", "Morph Pad Mode", "", 0, 0, 0, 3, "%f", { .menu = { { "Offset", 3 }, { "Point Set", 4, "Pnt Set" }, { "Point Solo", 5 } } } },
    { 629, EParamKind::OnOff, "Pnt Clicked", "PC", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagsInternal } },
    { 630, EParamKind::OnOff, "Morph Ghosts", "MGhosts", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagsInternal } },
    { 631, EParamKind::OnOff, "MorphEnv Show Current Pos", "MEShCr", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagsInternal } },
    { 632, EParamKind::Linear, "MorphEnv Current LevelX", "MECrLX", "", -1, 1, 200, 0, "%f", { .flags = C::kFlagsInternal } },
    { 633, EParamKind::Linear, "MorphEnv Current LevelY", "MECrLY", "", -1, 1, 200, 0, "%f", { .flags = C::kFlagsInternal } },
    { 634, EParamKind::Menu, "Morph Env Copy/Paste", "Cp", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagsInternal | C::kFlagMomentary, .menu = { { "Copy Morph Envelope", 2 }, { "Paste Morph Envelope", 3 }, { "Clear Morph Envelope", 1 }, { "", 0 } } } },
};
static constexpr TParamRow kMorphResult[] = {
    { 607, EParamKind::Linear, "CM String Stiffness", "Stiffness", "", 0, 1, 100, 0.1f, "%f", { .flags = C::kFlagsInternal } },
    { 608, EParamKind::Linear, "CM String InnerLoss", "InnerLoss", "", 0, 1, 100, 0.35f, "%f", { .flags = C::kFlagsInternal } },
    { 609, EParamKind::Linear, "CM String MediaLoss", "MediaLoss", "", 0, 1, 100, 0.35f, "%f", { .flags = C::kFlagsInternal } },
    { 610, EParamKind::Linear, "CM String TensMod", "TensMod", "", 0, 1, 100, 0, "%f", { .flags = C::kFlagsInternal } },
    { 611, EParamKind::Linear, "CM Object1 Position", "Object1 Position", "", 0, 1, 100, 0.36f, "%f", { .flags = C::kFlagsInternal } },
    { 612, EParamKind::Linear, "CM Object1 Strength", "Object1 Strength", "", 0, 1, 100, 0.5f, "%f", { .flags = C::kFlagsInternal } },
    { 613, EParamKind::Linear, "CM Object1 Timbre", "Object1 Timbre", "", -1, 1, 200, 0, "%f", { .flags = C::kFlagsInternal } },
    { 614, EParamKind::Linear, "CM Object1 Variation", "Object1 Variation", "", -1, 1, 200, 0, "%f", { .flags = C::kFlagsInternal } },
    { 615, EParamKind::Linear, "CM Object2 Position", "Object2 Position", "", 0, 1, 100, 0.36f, "%f", { .flags = C::kFlagsInternal } },
    { 616, EParamKind::Linear, "CM Object2 Strength", "Object2 Strength", "", 0, 1, 100, 0.5f, "%f", { .flags = C::kFlagsInternal } },
    { 617, EParamKind::Linear, "CM Object2 Timbre", "Object2 Timbre", "", -1, 1, 200, 0, "%f", { .flags = C::kFlagsInternal } },
    { 618, EParamKind::Linear, "CM Object2 Variation", "Object2 Variation", "", -1, 1, 200, 0, "%f", { .flags = C::kFlagsInternal } },
    { 619, EParamKind::Linear, "CM Object3 Position", "Disturb Position", "", 0, 1, 100, 0.36f, "%f", { .flags = C::kFlagsInternal } },
    { 620, EParamKind::Linear, "CM Object3 Strength", "Disturb Strength", "", 0, 1, 100, 0.5f, "%f", { .flags = C::kFlagsInternal } },
    { 621, EParamKind::Linear, "CM Object3 Timbre", "Disturb Timbre", "", -1, 1, 200, 0, "%f", { .flags = C::kFlagsInternal } },
    { 622, EParamKind::Linear, "CM Object3 Variation", "Disturb Variation", "", -1, 1, 200, 0, "%f", { .flags = C::kFlagsInternal } },
    { 623, EParamKind::Linear, "CM PickupA Position", "PickupA Pos", "", 0, 1, 100, 0.21f, "%f", { .flags = C::kFlagsInternal } },
    { 624, EParamKind::Linear, "CM PickupB Position", "PickupB Pos", "", 0, 1, 100, 0.61f, "%f", { .flags = C::kFlagsInternal } },
    { 625, EParamKind::Linear, "CM WaveShape InScale", "WS InScl", "", -1, 1, 200, 0, "%f", { .flags = C::kFlagsInternal } },
    { 626, EParamKind::Linear, "CM WaveShape Variation", "WS Vari", "", -1, 1, 200, 0, "%f", { .flags = C::kFlagsInternal } },
    { 627, EParamKind::Linear, "CM Filter Cutoff", "FltCut", "", 0, 1, 100, 0.5f, "%f", { .flags = C::kFlagsInternal } },
    { 628, EParamKind::Linear, "CM Filter Resonance", "FltRes", "", 0, 1, 100, 0, "%f", { .flags = C::kFlagsInternal } },
};

static constexpr TParamRow kBodyAndDelay[] = {
    { 393, EParamKind::Plain, "Spectral Shape EQ", nullptr, "", 0, 0, 0, 0 },
    { 394, EParamKind::OnOff, "EQ On/Off", "EQ On/Off", "", 0, 0, 0, 0 },
    { 395, EParamKind::Menu, "Model", "Model", "", 0, 0, 0, 0, "%f", { .sharedMenu = kBodyMenu } },
    { 396, EParamKind::Linear, "Low / Fmnt Int", "Lo/FmtInt", "", -1, 1, 200, 0, "%f", { .plus = true, .flags = C::kFlagSymmetric } },
    { 397, EParamKind::Linear, "Mid / Fmnt Shift", "Mi/FmtShft", "", -1, 1, 200, 0, "%f", { .plus = true, .flags = C::kFlagSymmetric } },
    { 398, EParamKind::Linear, "High / Fmnt Stretch", "Hi/FmtStre", "", -1, 1, 200, 0, "%f", { .plus = true, .flags = C::kFlagSymmetric } },
    { 399, EParamKind::Linear, "Mid Freq / Finestructure", "Freq/Fine", "", 0, 1, 100, 0.69f },
    { 401, EParamKind::Plain, "Stereo Delay", nullptr, "", 0, 0, 0, 0 },
    { 402, EParamKind::OnOff, "Delay On/Off", "Delay On/Off", "", 0, 0, 0, 0 },
    { 403, EParamKind::Linear, "Wet Level", "Level", "%", 0, 100, 100, 50 },
    { 404, EParamKind::Sync, "Time Mode", "TMd", "", 0, 0, 0, 1 },
    { 405, EParamKind::PolySync, "Base Time", "Time", "ms", 10, 4000, 399, 0.125f, "%f", { .digits = 3, .notes = 21, .synced = true } },
    { 406, EParamKind::Linear, "Input Balance", "InB", "", -1, 1, 200, 0 },
    { 407, EParamKind::Linear, "LR Spread", "Spread", "", -1, 1, 200, 0 },
    { 408, EParamKind::Linear, "LR Ravuze", "Ravuze", "%", -75, 75, 150, 0 },
    { 409, EParamKind::Linear, "Feedback", "Feedbk", "%", -100, 100, 200, 0 },
    { 410, EParamKind::Linear, "CrossFeed", "CrossF", "%", -100, 100, 200, 0 },
    { 411, EParamKind::Log, "Hf Damp", "HfDamp", "Hz", 20, 20000, 100, 10000, "%f", { .digits = -2 } },
    { 412, EParamKind::Log, "Lf Damp", "LfDamp", "Hz", 20, 20000, 100, 200, "%f", { .digits = -2 } },
    { 413, EParamKind::Linear, "Output Width", "Width", "", 0, 1, 100, 1 },
    { 414, EParamKind::Linear, "FrontRear Ravuze", "FR Ravuze", "%", -75, 75, 150, 0, "%f", { .flags = C::kFlagsInternal } },
    { 438, EParamKind::Menu, "Crossfeed Mode", "CFMode", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagsInternal | C::kFlagMenu | C::kFlagUnrestricted, .menu = { { "Left-Right" }, { "Front-Rear" }, { "Clockwise" }, { "Counter-clockwise" }, { "Zigzag" } } } },
    { 637, EParamKind::Menu, "Delay Actions", "Delay Actions", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagsInternal | C::kFlagMenu | C::kFlagMomentary, .menu = { { "Copy Delay Setting", 2 }, { "Paste Delay Setting", 3 }, { "Clear Delay Setting", 1 }, { "", 0 } } } },
};

static constexpr TParamRow kEditor[] = {
    { 25, EParamKind::Linear, "Page", "Page", "", 0, 20, 20, 0, "%f", { .flags = C::kFlagsInternal, .restriction = 0x13 } },
    { 432, EParamKind::Plain, "Helper Parameters", nullptr, "", 0, 0, 0, 0 },
    { 433, EParamKind::Linear, "ModulationSwitch", "ModSw", "", 0, 4, 5, 0, "%f", { .flags = C::kFlagsInternal } },
    { 434, EParamKind::Linear, "EnvelopeSwitch", "EnvSw", "", 0, 1, 2, 0, "%f", { .flags = C::kFlagsInternal } },
    { 435, EParamKind::Menu, "String Animation", "String Animation", "", 0, 0, 0, 1, "%f", { .flags = C::kFlagsInternal, .menu = { { "Disable String Animation " }, { "Enable String Animation" } } } },
    { 436, EParamKind::OnOff, "Env1/2 AutoZoom", "Env AutoZoom", "", 0, 0, 0, 1, "%f", { .flags = C::kFlagsInternal | C::kFlagNotSaved } },
    { 437, EParamKind::OnOff, "MorphEnv AutoZoom", "MorphEnv AutoZoom", "", 0, 0, 0, 1, "%f", { .flags = C::kFlagsInternal | C::kFlagNotSaved } },
};

// Where parameters stand, and what is said before their names
static constexpr struct TSection
{
    int m_iFirst, m_iLast;
    char const *m_pPath, *m_pPrefix = nullptr, *m_pShortPrefix = nullptr;
} kSections[] = {
    { 1, 12, "Global" }, { 13, 13, "Global", "", "Mono Mode" }, { 14, 14, "Global" }, { 15, 22, "MIDI Ctrl Assign" }, { 26, 26, "MIDI Ctrl Assign" },
    { 27, 27, "Vibrato" }, { 28, 34, "Vibrato", "Vibrato", "Vib" },
    { 36, 40, "String", "String", "" }, { 44, 45, "String", "String", "" }, { 46, 46, nullptr, "String", "" }, { 47, 56, "String", "String", "" },
    { 58, 58, "Object1" }, { 59, 66, "Object1", "Object1", "Object1" }, { 70, 70, "Object2" }, { 71, 78, "Object2", "Object2", "Object2" },
    { 82, 82, "Object3" }, { 83, 88, "Object3", "Object3", "Object3" }, { 93, 96, "Pickups" }, { 97, 99, "Global" },
    { 101, 101, "WaveShaper" }, { 102, 104, "WaveShaper", "WaveShape", "WS" }, { 107, 107, "Filter" }, { 108, 112, "Filter", "Filter", "Flt" },
    { 115, 115, "Amp Env" }, { 116, 120, "Amp Env", "AmplEnv", "Amp" },
    { 123, 124, "VeloMod" }, { 125, 125, "VeloMod", "Velo", "Velo" }, { 126, 128, "VeloMod" }, { 129, 129, "VeloMod", "Velo", "Velo" }, { 130, 131, "VeloMod" },
    { 133, 150, "LFO1", "LFO1" }, { 151, 158, nullptr, "LFO2" }, { 159, 159, "LFO2", "LFO2" }, { 160, 163, nullptr, "LFO2" }, { 164, 164, "LFO2", "LFO2" }, { 165, 168, nullptr, "LFO2" },
    { 175, 182, "Jitter" }, { 183, 183, "Jitter", "Jitter 1", "Jit1" }, { 185, 187, "Jitter" }, { 188, 188, "Jitter", "Jitter 1", "Jit1" }, { 190, 200, "Jitter" },
    { 201, 201, "Jitter", "Jitter 2", "Jit2" }, { 203, 205, "Jitter" }, { 206, 206, "Jitter", "Jitter 2", "Jit2" }, { 208, 208, "Jitter" }, { 210, 215, "NoteOn Random" },
    { 220, 220, "Envelope1" }, { 221, 269, "Envelope1", "Env1", "E1" }, { 602, 603, "Envelope1", "Env1", "E1" },
    { 270, 270, "Envelope2" }, { 271, 319, "Envelope2", "Env2", "E2" }, { 604, 605, "Envelope2", "Env2", "E2" },
    { 320, 329, "Morph" }, { 334, 334, "MorphEnv" }, { 335, 336, "MorphEnv", "MorphEnv", "ME" }, { 337, 337, "MorphEnv" }, { 338, 388, "MorphEnv", "MorphEnv", "ME" },
    { 599, 601, "MorphEnv" }, { 629, 631, "MorphEnv" },
    { 393, 394, "BodyEQ" }, { 395, 399, "BodyEQ", "EQ" }, { 401, 402, "Delay" }, { 403, 414, "Delay", "Delay", "Dly" }, { 438, 438, "Delay", "Delay", "Dly" },
    { 416, 416, "CtrlA/CtrlB" }, { 417, 417, "CtrlA/CtrlB", "CtrlA", "CtrlA" }, { 418, 420, "CtrlA/CtrlB" }, { 421, 421, "CtrlA/CtrlB", "CtrlA", "CtrlA" }, { 422, 424, "CtrlA/CtrlB" },
    { 425, 425, "CtrlA/CtrlB", "CtrlB", "CtrlB" }, { 426, 428, "CtrlA/CtrlB" }, { 429, 429, "CtrlA/CtrlB", "CtrlB", "CtrlB" }, { 430, 431, "CtrlA/CtrlB" },
};
// clang-format on

void CMonolithShell::AddParameters()
{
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
    AddControllers(kLfo, 18);
    AddControllers(kEnvelope, 50);
    GetController(313)->m_pShortName = "VMAmt";
    for (int i = 238; i <= 242; ++i) // the second envelope's can be automated
        GetController(i)->SetFlag(C::kFlagTakenOver);
    AddMonoMode();
    AddModulationMenus();
    for (int iEnv : { 0, 1 })
        AddController(kCompare1 + iEnv, 0.0f,
                      std::make_unique<CCTRLMenuToggle>("Compare", "Compare", this, m_aacCompareTexts[iEnv], "Edited",
                                                        C::kFlagHidden | C::kFlagTakenOver));
    if (m_bMultiChannelOut) {
        GetController(96)->m_pName = "Pickup Spread";
        GetController(96)->m_pShortName = "PSpread";
        GetController(97)->m_pName = "Key Spread";
        GetController(97)->m_pShortName = "KSpread";
    } else {
        for (int i : { 98, 99, 579 })
            GetController(i)->SetFlag(C::kFlagHidden | C::kFlagTakenOver);
    }
    for (TSection const& section : kSections)
        for (int i = section.m_iFirst; i <= section.m_iLast; ++i)
            if (C* const p = GetController(i)) {
                p->m_pPath = section.m_pPath;
                p->m_pNamePrefix = section.m_pPrefix;
                p->m_pShortNamePrefix = section.m_pShortPrefix;
            }
    AddMorphPoints();
    for (int i = GetNumSavedControllers(); i < GetNumControllers(); ++i)
        if (C* const p = GetController(i))
            p->SetFlag(C::kFlagNotSaved);
    for (int iMenu : { 325, 634, 635, 636, 637 }) // nothing is there to paste
        for (int iEntry : { 3, 4, 5 })
            static_cast<CCTRLMenu*>(GetController(iMenu))->EnableValue(float(iEntry), false, false, false);
}

// Hosts that can't switch the mode always have it
void CMonolithShell::AddMonoMode()
{
    const int iFlags = C::kFlagTakenOver | (m_bSupportsSwitchableMIDIMonoMode ? C::kFlagUnrestricted : C::kFlagFixed);
    // clang-format off
    const TParamRow aRows[] = {
        { kMonoMode, EParamKind::Menu, "MIDI Mono Mode", "MIDI Mono Mode", "", 0, 0, 0,
          m_bSupportsSwitchableMIDIMonoMode ? -1.0f : 0.0f, "%f", { .flags = iFlags, .restriction = 0x17, .sharedMenu = kMonoModeMenu } },
        { kMonoBendRange, EParamKind::Linear, "Mono Mode Bend Range", "Pitch Bend Range", "semi", 0, 96, 96, 48, "%f", { .flags = iFlags, .restriction = 0x17 } },
    };
    // clang-format on
    AddControllers(aRows);
}

// The same parameters once more for the centre and each corner. The panel shows and edits those that are selected.
void CMonolithShell::AddMorphPoints()
{
    struct TNames
    {
        std::string m_sName, m_sShortName, m_sPath;
    };
    static constexpr size_t kPoints = kMorphPoints, kValues = kMorphValues;
    static const auto s_Names = [this] { // parameters keep pointers to them
        std::array<std::array<TNames, kValues>, kPoints> names;
        for (size_t k = 0; k < kValues; ++k) {
            C const& panel = *GetController(kMorphable[k].m_iIndex);
            const auto with = [](char const* pPrefix, char const* pName) {
                return pPrefix && *pPrefix ? std::string(pPrefix) + " " + pName : std::string(pName);
            };
            for (size_t p = 0; p < kPoints; ++p)
                names[p][k] = { std::string("MorphPnt ") + "0ABCD"[p] + "  " + with(panel.m_pNamePrefix, panel.m_pName),
                                std::string("MP ") + "0ABCD"[p] + " " +
                                    with(panel.m_pShortNamePrefix, panel.m_pShortName),
                                std::string(panel.m_pPath) + ":" + panel.m_pName };
        }
        return names;
    }();
    for (size_t p = 0; p < kPoints; ++p)
        for (size_t k = 0; k < kValues; ++k) {
            TParamRow row = kMorphable[k];
            row.m_iIndex = int(MorphValue(long(p), long(k)));
            row.m_pName = s_Names[p][k].m_sName.c_str();
            row.m_pShortName = s_Names[p][k].m_sShortName.c_str();
            row.m_More.path = s_Names[p][k].m_sPath.c_str();
            AddControllers(std::span(&row, 1));
        }
    for (size_t k = 0; k < kValues; ++k)
        NewDependency(std::make_unique<CDEPVoiceSelect>(this, kSelectedPoint, kMorphable[k].m_iIndex,
                                                        MorphValue(0, long(k)), MorphValue(1, 0) - MorphValue(0, 0)));
}
