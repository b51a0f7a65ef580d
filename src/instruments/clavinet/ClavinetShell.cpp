/*
 * Joins the clavinet engine to the plug-in framework, in a full and a simple form that differ in
 * their parameter tables, restrictions and accepted settings. OnSetup builds the engine first,
 * then the controllers from the tables, then the dependencies that link them. From there a
 * parameter's change runs through ControlChange, which keeps linked parameters in step, and
 * EngineChange, which turns the value into engine units. Loading checks and converts a setting
 * before the framework applies it. MIDI events go to the engine and to the controller learning.
 */
#include "dsp/Units.h"
#include "instruments/clavinet/Clavinet.h"
#include "instruments/clavinet/ClavinetParams.h"
#include "instruments/clavinet/ClavinetSettings.h"
#include "params/CTRLMIDICtrlSelect.h"
#include "params/CTRLMenu.h"
#include "params/DEPMIDICtrlLearn.h"
#include "params/LinkRules.h"
#include "params/SyncControllers.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

using namespace ClavinetParam;

using C = CCTRLController;
using S = CCTRLMIDICtrlSelect;

// clang-format off
static constexpr TParamEntry kModels[] = {
    { "Belltone", 11 }, { "Classic I", 0 }, { "Classic II", 4 }, { "Dulcitone", 12 }, { "Funktone", 6 },
    { "Harpsitone I", 2 }, { "Harpsitone II", 7 }, { "Mellotone", 3 }, { "Plectratone I", 13 },
    { "Plectratone II", 8 }, { "Sitartone", 10 }, { "Vintage I", 1 }, { "Vintage II", 5 }, { "Woodtone", 9 }
};
// The numbers, not the places in the list, are stored and handed to SetOrder. ConvertOldSetting
// writes some of them too, so they must stay as they are, while the entries may only be reordered
// together with kFixed, which picks one by its place.
static constexpr TParamEntry kOrders[] = {
    { "Wah-Mod-Comp-Dist", 1672 }, { "Wah-Mod-Dist-Comp", 1224 }, { "Wah-Comp-Mod-Dist", 1616 },
    { "Wah-Comp-Dist-Mod", 720 }, { "Wah-Dist-Mod-Comp", 1112 }, { "Wah-Dist-Comp-Mod", 664 },
    { "Mod-Wah-Comp-Dist", 1665 }, { "Mod-Wah-Dist-Comp", 1217 }, { "Mod-Comp-Wah-Dist", 1553 },
    { "Mod-Comp-Dist-Wah", 209 }, { "Mod-Dist-Wah-Comp", 1049 }, { "Mod-Dist-Comp-Wah", 153 },
    { "Comp-Wah-Mod-Dist", 1602 }, { "Comp-Wah-Dist-Mod", 706 }, { "Comp-Mod-Wah-Dist", 1546 },
    { "Comp-Mod-Dist-Wah", 202 }, { "Comp-Dist-Wah-Mod", 538 }, { "Comp-Dist-Mod-Wah", 90 },
    { "Dist-Wah-Mod-Comp", 1091 }, { "Dist-Wah-Comp-Mod", 643 }, { "Dist-Mod-Wah-Comp", 1035 },
    { "Dist-Mod-Comp-Wah", 139 }, { "Dist-Comp-Wah-Mod", 531 }, { "Dist-Comp-Mod-Wah", 83 }
};
// Here each entry's number equals its place in the list. 0 and 1 are the two ways of playing a
// single voice, and from 2 on the number is the count of voices.
static constexpr TParamEntry kVoiceNumbers[] = {
    { "legato", 0 }, { "mono", 1 }, { "2", 2 }, { "3", 3 }, { "4", 4 }, { "5", 5 }, { "6", 6 }, { "7", 7 },
    { "8", 8 }, { "9", 9 }, { "10", 10 }, { "11", 11 }, { "12", 12 }, { "13", 13 }, { "14", 14 }, { "15", 15 },
    { "16", 16 }, { "17", 17 }, { "18", 18 }, { "19", 19 }, { "20", 20 }, { "21", 21 }, { "22", 22 }, { "23", 23 },
    { "24", 24 }
};

// The finish step of the two controller choices, for damper and wah. These are the same two that
// OnSetSettings replaces by the player's own while a sound loads.
static void Announce(C& c) { c.m_bLoadSetsPreset = true; }

// The rows that both forms share. kLevel, kEnvDepth and kModIntensity are left out, because
// OnSetup adds them from kOwnParams or kSimpleParams. Presets are in the unit of the range:
// kLowerLow has 79, which EngineChange makes 0.79. The positions divide the range into steps, so
// kTune with 100 positions from -50 to 50 moves by one cent.
static constexpr TParamRow kParams[] = {
    // index    kind                 name      short     unit min max positions preset format
    { kGlobalSection, EParamKind::Plain, "Global", "Global", "", 0, 0, 0, 0 },
    { kVoices, EParamKind::Menu, "Voices", "Voices", "", 0, 0, 0, 10, "%f", { .flags = C::kFlagTakenOver | C::kFlagPlayedChoice, .path = "Global", .sharedMenu = kVoiceNumbers } },
    { kTune, EParamKind::Linear, "Tune", "Tune", " c", -50, 50, 100, 0, "%f", { .flags = C::kFlagSymmetric, .path = "Global" } },
    { kWarmth, EParamKind::Poly, "Warmth", "Warmth", "", 0, 1, 127, 0.01f, "%f", { .flags = C::kFlagPlayed, .path = "Global", .exponent = 2 } },
    { kBendRange, EParamKind::Linear, "Pitch Bend Range", "PB Range", "", 1, 24, 23, 2, "%f", { .path = "Global" } },
    { kStretch, EParamKind::Linear, "Stretch Tune", "Stretch", "", 0, 1, 100, 0, "%f", { .flags = C::kFlagPlayed, .path = "Global" } },
    { kPressure, EParamKind::Linear, "Aftertouch->Freq", "Pres>Freq", "", -1, 1, 200, 0, "%f", { .flags = C::kFlagSymmetric, .path = "Global" } },
    { kDamper, EParamKind::Linear, "Damper", "Damper", "", 0, 1, 100, 0, "%f", { .flags = C::kFlagPlayed, .path = "Global" } },
    { kDamperController, EParamKind::MIDICtrl, "Damper Control", "Dmp Ctrl", "", 0, 0, 0, 1, "%f", { .flags = C::kFlagPlayedChoice, .path = "Global", .midiSet = S::kPlayedGroups | S::kGroupVelocity, .volumeAndPan = true, .finish = Announce } },
    { kModel, EParamKind::Menu, "Model", "Model", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagTakenOver | C::kFlagPlayedChoice, .path = "Global", .softMute = true, .sharedMenu = kModels } },
    { kVelocityCurve, EParamKind::Menu, "Velo Curve", "VelCrv", "", 0, 0, 0, 1, "%f", { .flags = C::kFlagTakenOver, .menu = { { "Fix 25%", -0.75f }, { "Fix 50%", -0.5f }, { "Fix 75%", -0.25f }, { "Fix 100%", 0 }, { "Convex 2", 0.5f }, { "Convex 1", 0.7f }, { "Linear", 1 }, { "Concave 1", 1.5f }, { "Concave 2", 2 } } } },
    { kPage, EParamKind::Menu, "Excite", "Excite", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagPlaceholder | C::kFlagTakenOver | C::kFlagNotSaved, .restriction = C::kPlayersSetup, .menu = { { "Main", 0 }, { "Effects", 1 }, { "Details", 2 } } } },
    { kShape, EParamKind::Linear, "Shape", "Shape", "", -1, 1, 100, 0, "%f", { .flags = C::kFlagPlayed | C::kFlagSymmetric, .path = "Excitation" } },
    { kBrilliance, EParamKind::Linear, "Brilliance", "Brilliance", "", -1, 1, 100, 0, "%f", { .flags = C::kFlagPlayed | C::kFlagSymmetric, .path = "Excitation" } },
    { kClick, EParamKind::Linear, "Intensity", "Int", "", -1, 1, 100, 0, "%f", { .flags = C::kFlagPlayed | C::kFlagSymmetric, .path = "Excitation", .prefix = "Release Click", .shortPrefix = "Click" } },
    { kClickVelocity, EParamKind::Linear, "Velocity", "Vel", "", 0, 1, 100, 0.5f, "%f", { .flags = C::kFlagPlayed, .path = "Excitation", .prefix = "Release Click", .shortPrefix = "Click" } },
    { kClickMode, EParamKind::Menu, "Velocity Mode", "VMode", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagTakenOver | C::kFlagSymmetric, .path = "Excitation", .prefix = "Release Click", .shortPrefix = "Click", .menu = { { "Key On", 0, "KeyOn" }, { "Automatic", 2, "Auto" }, { "Key Off", 1, "KeyOff" } } } },
    { kClickChance, EParamKind::Linear, "Random", "Rnd", "", 0, 1, 100, 0, "%f", { .path = "Excitation", .prefix = "Release Click", .shortPrefix = "Click" } },
    { kStringSection, EParamKind::Plain, "String", "String", "", 0, 0, 0, 0 },
    { kTensionMod, EParamKind::Linear, "Tension Mod", "Tens Mod", "", -1, 1, 100, 0, "%f", { .flags = C::kFlagPlayed | C::kFlagSymmetric, .path = "String", .prefix = "String", .shortPrefix = "" } },
    { kDamping, EParamKind::Linear, "Damping", "Damping", "", -1, 1, 100, 0, "%f", { .flags = C::kFlagPlayed | C::kFlagSymmetric, .path = "String", .prefix = "String", .shortPrefix = "" } },
    { kDecay, EParamKind::Linear, "Decay", "Decay", "", -1, 1, 100, 0, "%f", { .flags = C::kFlagPlayed | C::kFlagSymmetric, .path = "String", .prefix = "String", .shortPrefix = "" } },
    { kStiffness, EParamKind::Linear, "Stiffness", "Stiffness", "", -1, 1, 100, 0, "%f", { .flags = C::kFlagPlayed | C::kFlagSymmetric, .path = "String", .prefix = "String", .shortPrefix = "" } },
    { kInharmonicity, EParamKind::Linear, "Inharmonicity", "Inharm", "", -1, 1, 100, 0, "%f", { .flags = C::kFlagPlayed | C::kFlagSymmetric, .path = "String", .prefix = "String", .shortPrefix = "" } },
    { kRelease, EParamKind::Linear, "Release", "Release", "", -1, 1, 100, 0, "%f", { .flags = C::kFlagPlayed | C::kFlagSymmetric, .path = "String", .prefix = "String", .shortPrefix = "" } },
    { kPitchFall, EParamKind::Linear, "Pitch Fall", "Pitch Fall", "", -1, 1, 100, 0, "%f", { .flags = C::kFlagPlayed | C::kFlagSymmetric, .path = "String", .prefix = "String", .shortPrefix = "" } },
    { kPickupsSection, EParamKind::Plain, "Pickups", "Pickups", "", 0, 0, 0, 0 },
    { kPickupMode, EParamKind::Menu, "Pickup Mode", "Pickup Mode", "", 0, 0, 0, 3, "%f", { .path = "Pickups", .menu = { { "Lower", 0 }, { "Upper", 1 }, { "Lower-Upper", 2 }, { "Lower+Upper", 3 } } } },
    { kPickupAB, EParamKind::Menu, "Pickup AB", "Pickup AB", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagTakenOver, .path = "Pickups", .menu = { { "A", 0 }, { "B", 1 } } } },
    { kPickupCD, EParamKind::Menu, "Pickup CD", "Pickup CD", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagTakenOver, .path = "Pickups", .menu = { { "C", 0 }, { "D", 1 } } } },
    { kPickupStereo, EParamKind::Linear, "Pickup Stereo", "PStereo", "", 0, 1, 100, 0, "%f", { .flags = C::kFlagSymmetric | C::kFlagNeutralIsMax, .path = "Pickups" } },
    { kKeyStereo, EParamKind::Linear, "Key Stereo", "KStereo", "", 0, 1, 100, 0, "%f", { .flags = C::kFlagPlayed | C::kFlagSymmetric | C::kFlagNeutralIsMax, .path = "Pickups" } },
    { kLowerLow, EParamKind::Linear, "Pickup L Pos Low", "Pickup L PosL", "", 0, 99, 99, 79, "%f", { .path = "Pickups" } },
    { kLowerHigh, EParamKind::Linear, "Pickup L Pos High", "Pickup L PosH", "", 0, 99, 99, 82, "%f", { .path = "Pickups" } },
    { kUpperLow, EParamKind::Linear, "Pickup U Pos Low", "Pickup U PosL", "", 0, 99, 99, 98, "%f", { .path = "Pickups" } },
    { kUpperHigh, EParamKind::Linear, "Pickup U Pos High", "Pickup U PosH", "", 0, 99, 99, 95, "%f", { .path = "Pickups" } },
    { kColorSection, EParamKind::Plain, "Color Switches", "Color Switches", "", 0, 0, 0, 0 },
    { kBrilliant, EParamKind::OnOff, "Brilliant", "Brilliant", "", 0, 0, 0, 1, "%f", { .flags = C::kFlagSwitch, .path = "Filter", .softMute = true } },
    { kTreble, EParamKind::OnOff, "Treble", "Treble", "", 0, 0, 0, 1, "%f", { .flags = C::kFlagSwitch, .path = "Filter", .softMute = true } },
    { kMedium, EParamKind::OnOff, "Medium", "Medium", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagSwitch, .path = "Filter", .softMute = true } },
    { kSoft, EParamKind::OnOff, "Soft", "Soft", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagSwitch, .path = "Filter", .softMute = true } },
    { kEffectsSection, EParamKind::Plain, "Effects", "Effects", "", 0, 0, 0, 0 },
    { kOrder, EParamKind::Menu, "FX Order", "FxOrdr", "", 0, 0, 0, 720, "%f", { .flags = C::kFlagTakenOver | C::kFlagPlayedChoice, .path = "Effects", .softMute = true, .sharedMenu = kOrders } },
    { kWahRange, EParamKind::Linear, "Range", "Rng", "", 0.1f, 2, 19, 1, "%f", { .path = "Effects", .prefix = "Wah" } },
    { kWahController, EParamKind::MIDICtrl, "Ctrl Num", "Ctrl", "", 0, 0, 0, 4, "%f", { .flags = C::kFlagPlayedChoice, .path = "Effects", .prefix = "Wah", .midiSet = S::kPlayedGroups | S::kGroupVelocity, .volumeAndPan = true, .finish = Announce } },
    { kPedal, EParamKind::Linear, "Pedal Pos", "Pos", "", 0, 1, 200, 0, "%f", { .flags = C::kFlagPlayed, .path = "Effects", .prefix = "Wah" } },
    { kCompRatio, EParamKind::TwoLinear, "Ratio", "Ra", ":1", 1, 20, 70, 1, "%f", { .flags = C::kFlagPlayed, .path = "Effects", .prefix = "Comp", .breakValue = 5, .breakPosition = 40 } },
    { kDistGain, EParamKind::Linear, "Gain", "Gn", "dB", 0, 20, 100, 0, "%f", { .flags = C::kFlagPlayed, .path = "Effects", .prefix = "Dist" } },
    { kDistTone, EParamKind::Log, "Tone", "Tn", "Hz", 200, 20000, 100, 6000, "%f", { .flags = C::kFlagPlayed, .path = "Effects", .prefix = "Dist" } },
    { kModMode, EParamKind::Menu, "Mode", "Mode", "", 0, 0, 0, 3, "%f", { .flags = C::kFlagPlayedChoice, .path = "Effects", .prefix = "ModFx", .shortPrefix = "Mod", .menu = { { "Phaser", 3 }, { "Flanger", 2 }, { "Chorus", 1 } } } },
    { kModRate, EParamKind::PolySync, "Rate", "Rate", "Hz", 0.1f, 10, 100, 0.6f, "%f", { .flags = C::kFlagPlayed, .path = "Effects", .prefix = "ModFx", .shortPrefix = "Mod", .exponent = 4, .linearShare = 0.07f } },
    { kBypass, EParamKind::OnOff, "FX Bypass", "FX Bypass", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagSwitch, .path = "Effects", .softMute = true } },
    { kWahOn, EParamKind::OnOff, "Wah", "Wah", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagSwitch, .path = "Effects", .softMute = true } },
    { kDistOn, EParamKind::OnOff, "Distortion", "Dist", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagSwitch, .path = "Effects", .softMute = true } },
    { kCompOn, EParamKind::OnOff, "Compression", "Comp", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagSwitch, .path = "Effects", .softMute = true } },
    { kModOn, EParamKind::OnOff, "ModFx", "ModFx", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagSwitch, .path = "Effects", .softMute = true } },
    { kModSync, EParamKind::OnOff, "Sync", "Sync", "", 0, 0, 0, 0, "%f", { .flags = C::kFlagSwitch | C::kFlagTakenOver | C::kFlagPlayed, .path = "Effects", .prefix = "ModFx", .shortPrefix = "Mod" } },
    { kWahMode, EParamKind::Menu, "Mode", "Mode", "", 0, 0, 0, 6, "%f", { .flags = C::kFlagPlayedChoice, .prefix = "Wah", .menu = { { "Zavuzuz Ivo", 6 }, { "Retro Wah", 7 }, { "Ridoro Roz", 0 }, { "Opto Wah 1", 1 }, { "Opto Wah 2", 2 }, { "Resonant LP", 3 }, { "Resonant HP", 4 }, { "Peak", 5 } } } },
    { kMonoMode, EParamKind::Menu, "MIDI Mono Mode", "MIDI Mono Mode", "", 0, 0, 0, -1, "%f", { .flags = C::kFlagUnrestricted | C::kFlagTakenOver, .restriction = C::kPlayersControllers, .menu = { { "Off", -1 }, { "On (Common Base Channel 1)", 0, "On (Base Channel 1)" }, { "On (Common Base Channel 16)", 15, "On (Base Channel 16)" } } } },
    { kMonoBendRange, EParamKind::Linear, "Mono Mode Bend Range", "Pitch Bend Range", "semi", 0, 96, 96, 48, "%f", { .flags = C::kFlagUnrestricted | C::kFlagTakenOver, .shortPrefix = "Mono Mode", .restriction = C::kPlayersControllers } },
};
// The full form's rows for the three parameters that the simple form names differently. Ranges,
// curves and presets must stay equal to those in kSimpleParams, so that a stored value means the
// same in both forms.
static constexpr TParamRow kOwnParams[] = {
    { kLevel, EParamKind::TwoLinear, "Level", "Level", "dB", -84, 12, 84, 0, "%f", { .path = "Global", .breakValue = -12, .breakPosition = 36 } },
    { kEnvDepth, EParamKind::Poly, "Env Depth", "Env", "", 0, 100, 127, 0, "#4.3f", { .flags = C::kFlagPlayed, .path = "Effects", .prefix = "Wah", .special = "Off", .exponent = 4, .linearShare = 0.0005f } },
    { kModIntensity, EParamKind::Linear, "Intensity", "Int", "", 0, 100, 100, 0, "%f", { .flags = C::kFlagPlayed, .path = "Effects", .prefix = "ModFx", .shortPrefix = "Mod" } },
};
// The same indices as in kOwnParams under other names. "Auto Wah" is the envelope depth, which
// here also works the wah's switch, and "Phaser" is the intensity of a modulation whose mode is
// fixed to the first menu entry.
static constexpr TParamRow kSimpleParams[] = {
    { kLevel, EParamKind::TwoLinear, "Volume", "Volume", "dB", -84, 12, 84, 0, "%f", { .path = "Global", .breakValue = -12, .breakPosition = 36 } },
    { kEnvDepth, EParamKind::Poly, "Auto Wah", "Auto Wah", "", 0, 100, 127, 0, "#4.3f", { .flags = C::kFlagPlayed, .path = "Effects", .special = "Off", .exponent = 4, .linearShare = 0.0005f } },
    { kModIntensity, EParamKind::Linear, "Phaser", "Phaser", "", 0, 100, 100, 0, "%f", { .flags = C::kFlagPlayed, .path = "Effects", .special = "Off" } },
};

// Parameters that the simple clavinet leaves to the player, and the fixed positions of most others
static constexpr long kFree[] = { kDamper, kLevel, kModIntensity, kEnvDepth, kVoices };
// The second number is a position, not a value. kTune at 50 of 100 is 0 cents, kBendRange at 1 is
// 2 semitones, and kPressure at 109 of 200 is 0.09. In a menu it counts the entries from 0: kModel
// 11 is "Vintage I", whose number is 1, and kOrder 3 is 720. So a new entry in the middle of such
// a menu moves what is fixed here. kWahOn and kModOn are in neither list: CDEPTurnOffOnZero drives
// the first, and OnSetup switches the second on.
static constexpr CPlugInShell::EFaderRestrictions::TPosition kFixed[] = {
    { kTune, 50 }, { kWarmth, 47 }, { kBendRange, 1 }, { kStretch, 0 }, { kPressure, 109 },
    { kDamperController, 0 }, { kModel, 11 }, { kVelocityCurve, 5 }, { kShape, 82 },
    { kBrilliance, 28 }, { kClick, 62 }, { kClickVelocity, 38 }, { kClickMode, 0 },
    { kClickChance, 9 }, { kTensionMod, 62 }, { kDamping, 58 }, { kDecay, 50 },
    { kStiffness, 50 }, { kInharmonicity, 50 }, { kRelease, 49 }, { kPitchFall, 20 },
    { kPickupMode, 2 }, { kPickupAB, 0 }, { kPickupCD, 1 }, { kPickupStereo, 12 },
    { kKeyStereo, 11 }, { kLowerLow, 84 }, { kLowerHigh, 87 }, { kUpperLow, 93 },
    { kUpperHigh, 95 }, { kBrilliant, 1 }, { kTreble, 1 }, { kMedium, 0 }, { kSoft, 1 },
    { kOrder, 3 }, { kWahMode, 5 }, { kWahRange, 9 }, { kWahController, 12 }, { kPedal, 0 },
    { kCompRatio, 0 }, { kDistGain, 0 }, { kDistTone, 77 }, { kModMode, 0 }, { kModRate, 25 },
    { kBypass, 0 }
};
// clang-format on

namespace {
// "Auto Wah" switches the wah on, and at 0 off
class CDEPTurnOffOnZero final : public CDEPDependency
{
public:
    // Both controllers must exist already, so OnSetup creates this after the two AddControllers
    // calls.
    CDEPTurnOffOnZero(CPlugInShell* pShell, long lTarget, long lSource) : CDEPDependency(Need(pShell))
    {
        // The order must be that of the enum below, whose names index this array and the watched
        // controllers.
        C* const ap[] = { Need(lTarget), Need(lSource) };
        Watch(ap[kTarget], 0, C::kFlagLed);
        Watch(ap[kSource], C::kUpdateRules, C::kFlagLeads);
    }
    // Follows the source only; a change of the target is ignored and not written back. Any depth
    // other than 0 switches the target on: 0.5 gives 1, and 0 gives 0. The mode and the source of
    // the event are passed on with the new value.
    void UpdateRequest(long lIndex, long, long lMode, EventSource eSource) override
    {
        if (IsWatched(kSource, lIndex) && Watched(kTarget))
            Watched(kTarget)->SetValue(Watched(kSource)->GetValue() != 0.0f ? 1.0f : 0.0f, lMode, this, lIndex,
                                       eSource);
    }

private:
    enum { kTarget, kSource };
};

// The shell owns the engine, which exists only from OnSetup on. The voice counts, the detune
// target and MidiEvent allow for its absence, while OnExecute, OnReset and EngineChange use it
// unchecked and so must come after OnSetup.
class CClavinetShell final : public CPlugInShell
{
public:
    // Both forms have the same plug-in number and differ in the sub-number, 30 for the simple one.
    // CheckCompatibility relies on that to keep the simple form from taking the full one's
    // settings. Only the full form announces an editor.
    explicit CClavinetShell(bool bSimple)
        : CPlugInShell(bSimple ? "Vararuza Voza" : "Heirloom Clav", "Clav", nullptr, bSimple ? 30 : 0),
          m_bSimple(bSimple)
    {
        if (bSimple)
            SetPluginInfo(EPlugInID(223), kInstrument | kLegacy, s_pLegacyPath, nullptr);
        else
            SetPluginInfo(EPlugInID(223), kHasEditor | kInstrument, s_pVintageInstPath, "");
        m_pWhat = bSimple ? "simple electric clavichord" : "electric clavichord for funk";
    }

    tIOConfig const* const* GetIOConfigList() const override { return s_aptMonoAndStereoOut; }
    bool SupportsEditorViewControllers() override { return true; }
    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kDamper, kBrilliance }; }
    unsigned GetPeculiarities() const override { return kOwnTimeGrid; } // because MIDI controllers turn parameters
    // Answers -1 for a control that the clavinet doesn't have.
    long GetSpecialControl(TSpecialControl e) const override
    {
        return e == kControlMidiMonoMode ? kMonoMode : e == kControlMonoModeBendRange ? kMonoBendRange : -1;
    }
    void GetSyncCtrlIDs(std::vector<int>& vIDs) override { vIDs = { kModSync }; }
    // CheckCompatibility passes old settings off as version 4, so the two numbers must change
    // together.
    short GetCurrentSettingsVersion() override { return 4; }
    using CPlugInShell::CheckCompatibility;
    bool CheckCompatibility(tSetHeader const& header) override;
    CStoredSetting MakeSetting() override;
    using CPlugInShell::OnSetSettings;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;
    long GetNumUsedVoices() override { return m_pClavinet ? m_pClavinet->GetNumVoicesInUse() : -1; }
    long GetMaxNumUsedVoices(bool bReset) override
    {
        return m_pClavinet ? m_pClavinet->GetMaxNumVoicesInUse(bReset) : -1;
    }
    CMIDINoteDetuneTarget* GetMIDIDetuneTarget() override { return m_pClavinet.get(); }

    long OnSetup() override;
    void OnExecute(TProcessInfo* pInfo) override { m_pClavinet->Process(pInfo); }
    void OnReset() override { m_pClavinet->Reset(); }
    void RememberControlChange(long lIndex) override;
    void ControlChange(long lIndex) override;
    void EngineChange(long lIndex, float fValue) override;
    void ControllerChange(CCTRLController*) override;
    long MidiEvent(CMidiEvent<ZeroExtension>* pEvent) override;
    // Goes through Put, so a MIDI message can't move a bend range that is fixed, and a repeated
    // one with the same range changes nothing.
    void SetPBRangeFromRPN(int iRange, bool bMono) override { Put(bMono ? kMonoBendRange : kBendRange, float(iRange)); }
    void OnIdle() override { m_pLearn->HandleIdle(); }

private:
    // Sets a parameter from within the shell, unless it is fixed or has the value already. The
    // second test also ends the mutual updates of kPickupMode and its two switches in
    // ControlChange, which would otherwise call each other without end. The controller must exist,
    // as its pointer isn't tested.
    void Put(int iIndex, float fValue)
    {
        C* const p = GetController(iIndex);
        if (!p->CheckFlag(C::kFlagFixed) && p->GetValue() != fValue)
            p->SetValue(fValue);
    }
    void SetRate();
    bool IsOtherSound(CStoredSetting const& setting);

    // Chosen once by the factory function. It selects the parameter rows and restrictions in
    // OnSetup and makes the loading of settings stricter.
    const bool m_bSimple;
    bool m_bNewModulation = false; // for the audio thread
    std::unique_ptr<CClavinet> m_pClavinet;
    // Not owned: the object belongs to the dependencies, to which OnSetup hands it. MidiEvent and
    // OnIdle use it.
    CDEPMIDICtrlLearn* m_pLearn = nullptr;
    // They start with the presets of kDamperController and kWahController in kParams, and should
    // change with them.
    float m_fDamperPedal = 1.0f, m_fWahPedal = 4.0f; // the controllers chosen last, except the velocity
};
} // namespace

// The order matters. The engine comes first, since setting a controller can lead to EngineChange,
// which needs it. The dependencies look up their controllers and so follow the tables. The
// defaults come after both, so that the links between parameters already work when the values
// arrive.
long CClavinetShell::OnSetup()
{
    const bool bStereo = NumOutputChannels() > 1;
    m_pClavinet = std::make_unique<CClavinet>(GetSampleRate(), bStereo ? 2 : 1, this);
    AddControllers(kParams);
    AddControllers(m_bSimple ? kSimpleParams : kOwnParams);
    // Without switchable mono mode the two parameters stay in the list, so that the indices keep
    // their meaning, but are fixed. Put then leaves them alone, even when a MIDI message sets the
    // range.
    if (!m_bSupportsSwitchableMIDIMonoMode)
        for (const int i : { int(kMonoMode), int(kMonoBendRange) }) {
            GetController(i)->ClrFlag(C::kFlagUnrestricted);
            GetController(i)->SetFlag(C::kFlagFixed);
        }
    // With one output channel there is nothing to spread, so the two stereo knobs become internal.
    if (!bStereo)
        for (const int i : { int(kPickupStereo), int(kKeyStereo) })
            GetController(i)->SetFlag(C::kFlagsInternal);

    // -1 is the menu's "Off", and with it the bend range of the mono mode is disabled.
    NewDependency(std::make_unique<CDEPEnableUnlessValueX>(this, kMonoMode, kMonoBendRange, -1.0f));
    auto pSync = std::make_unique<CDEPHandlePolySync>(this, long(kModSync));
    pSync->RegisterPolySync(GetController(kModRate));
    NewDependency(std::move(pSync));
    if (m_bSimple)
        NewDependency(std::make_unique<CDEPTurnOffOnZero>(this, kWahOn, kEnvDepth));
    auto pLearn = std::make_unique<CDEPMIDICtrlLearn>(this);
    // The cast works because the rows of both parameters are of the kind MIDICtrl.
    for (const int i : { int(kDamperController), int(kWahController) })
        pLearn->RegisterMIDICtrlSelect(dynamic_cast<CCTRLMIDICtrlSelect*>(GetController(i)));
    // The plain pointer must be taken before the move, which empties pLearn.
    m_pLearn = pLearn.get();
    NewDependency(std::move(pLearn));

    ResetAllControllersToDefaultValue();
    // Both switches have the preset 0, which together means mode 0, "Lower", but the preset of the
    // mode is 3. Setting 3 again makes ControlChange turn both switches to 1.
    Put(kPickupMode, 3.0f); // the default again: those of the two switches have moved it
    if (m_bSimple) {
        Put(kModOn, 1.0f); // always on: "Phaser" sets its intensity
        // Done last, after the defaults and the two calls of Put, because Put has no effect on a
        // parameter that is already fixed.
        ApplyFaderRestrictions({ long(std::size(kFree)), kFree, long(std::size(kFixed)), kFixed, nullptr });
    }
    return 0;
}

// The modulation's mode, too, changes while the output is faded out, but only if it is heard
void CClavinetShell::RememberControlChange(long lIndex)
{
    CPlugInShell::RememberControlChange(lIndex);
    // The row of kModMode has no softMute, unlike those of kModel and kOrder, so the mute is
    // requested here. With the modulation off or the effects bypassed the change can't be heard,
    // and the sound goes on without a gap.
    if (lIndex == kModMode && CtrlValue(kModOn) != 0.0f && CtrlValue(kBypass) == 0.0f)
        SetMute();
}

// Keeps in step what depends on a parameter within the shell: the remembered controllers, and the
// pickup mode with its two switches. The engine's values are set in EngineChange instead.
void CClavinetShell::ControlChange(long lIndex)
{
    CPlugInShell::ControlChange(lIndex);
    // The velocity isn't remembered, because OnSetSettings uses these two values to give the
    // player's own pedal back after a sound that used the velocity. The comparison cuts off the
    // fraction, as OnSetSettings does.
    if (lIndex == kDamperController || lIndex == kWahController)
        if (const float f = CtrlValue(lIndex); int(f) != CClavinetBackplane::kVelocity)
            (lIndex == kWahController ? m_fWahPedal : m_fDamperPedal) = f;
    // The three pickup controllers are added one after the other, so a change may arrive before
    // all of them exist. Put and CtrlValue below need them.
    if (!GetController(kPickupMode) || !GetController(kPickupAB) || !GetController(kPickupCD))
        return;
    // Read once, before the switches move. Suppose the mode goes from 0 to 3 and setting a switch
    // leads straight back here: after the first Put the pair is 1 and 0, which sets the mode to 1
    // for a moment. The second Put still uses the 3 from here, and the pair 1 and 1 brings the
    // mode back to 3.
    const int iMode = int(CtrlValue(kPickupMode));
    if (lIndex == kPickupMode) {
        Put(kPickupAB, float(iMode & 1));
        Put(kPickupCD, float(iMode >> 1));
        // A pickup that isn't heard has its two position knobs disabled. Mode 1, upper only,
        // disables the lower ones, and mode 0 the upper ones. Modes 2 and 3 use both pickups and
        // leave all four enabled.
        for (const auto& [iParam, iOff] :
             { std::pair(int(kLowerLow), 1), { int(kLowerHigh), 1 }, { int(kUpperLow), 0 }, { int(kUpperHigh), 0 } })
            if (GetController(iParam))
                SetControllerEnabled(iParam, iMode != iOff);
        AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
    } else if (lIndex == kPickupAB || lIndex == kPickupCD) {
        // The reverse of the split above: B counts 1 and D counts 2, so B with C gives 1, "Upper",
        // and A with D gives 2, "Lower-Upper".
        Put(kPickupMode, (CtrlValue(kPickupAB) != 0.0f ? 1.0f : 0.0f) + (CtrlValue(kPickupCD) != 0.0f ? 2.0f : 0.0f));
    }
}

// Shows the framework a copy of the header in which the old versions 1 and 3 look current, so that
// its own check lets them through to the conversion. The simple form also demands its own
// sub-number, while the full form makes no such demand here.
bool CClavinetShell::CheckCompatibility(tSetHeader const& header)
{
    tSetHeader current = header;
    if (clavinet::IsOldVersion(short(header.version))) {
        current.version = 4;
        if (header.magic2 == 0x53414D50) // 'SAMP', in the very first settings
            current.magic2 = 0x50505354;
    }
    return CPlugInShell::CheckCompatibility(current) && (!m_bSimple || header.subType == GetPlugInSubID());
}

// The mark shows that the release already has today's meaning. Without it HasLongRelease would be
// true at the next loading, and the release of models 12 and 13 would be shortened once more each
// time a setting is saved and loaded.
CStoredSetting CClavinetShell::MakeSetting()
{
    CStoredSetting setting = PlainSetting(CStoredSetting::kMissing);
    // Index 0 belongs to no parameter; they start at 1.
    setting.Set(0, CStoredSetting::kMissing);
    setting.AddRecord(clavinet::kMark);
    return setting;
}

// Whether a setting has another sound than the simple clavinet, which then refuses it: more than a tenth of the fixed
// parameters differ. Four of them don't count.
bool CClavinetShell::IsOtherSound(CStoredSetting const& setting)
{
    static constexpr int kUncounted[] = { kWahRange, kModMode, kModRate, kWahMode };
    int iCompared = 0, iDifferent = 0;
    // A setting may have fewer values than there are parameters today; those it lacks at the end
    // aren't compared.
    for (int i = 1; i < std::min(long(kNumParams), setting.Count()); ++i) {
        if (!NeedsFixedValueCheck(GetController(i)) || std::ranges::find(kUncounted, i) != std::end(kUncounted))
            continue;
        const float f = setting.Get(i), fNow = CtrlValue(i), fFar = std::abs(f - fNow);
        ++iCompared;
        // The tolerance grows with the larger of the two values, but below 1 it stays that for 1,
        // so that values near 0 aren't judged too strictly. Written as a negation, the test also
        // counts a value that is not a number as different.
        iDifferent += !(fFar <= m_fSameSettingTolerance * std::max({ std::abs(f), std::abs(fNow), 1.0f }));
    }
    // With 40 compared parameters, 4 different ones still pass and 5 don't. If nothing could be
    // compared, the setting isn't refused.
    return 10 * iDifferent > iCompared;
}

// Works on its own copy of the setting and refuses before any parameter changes. The order of the
// steps counts: check, convert, refuse foreign sounds, adapt the release, put in the player's
// controllers, fill the gaps, and only then let the framework apply the result.
bool CClavinetShell::OnSetSettings(void const* pBlob, long lSize, long lFlags)
{
    CStoredSetting setting(pBlob, lSize);
    if (!CheckCompatibility(setting.Header()))
        return false;
    if (clavinet::IsOldVersion(short(setting.Header().version))) {
        CStoredSetting current = NewSetting(kNumParams);
        // The converted setting runs through this method a second time, where its mark leads to
        // the shorter release. The header from NewSetting must not have one of the old versions,
        // or this would never end.
        return clavinet::ConvertOldSetting(setting, current) && OnSetSettings(current.Data(), current.Size(), lFlags);
    }
    if (clavinet::IsForeign(setting) || (m_bSimple && IsOtherSound(setting)))
        return false;
    // Must come before the gaps are filled below. Otherwise a missing release would get the
    // present value, which already has today's meaning, and that would be shortened. The model is
    // taken from the setting, not from the present sound, as the release belongs to it.
    if (const float f = setting.Get(kRelease); clavinet::HasLongRelease(setting) && f != CStoredSetting::kMissing)
        setting.Set(kRelease, clavinet::ShorterRelease(int(std::lround(setting.Get(kModel))), f));
    // A loaded sound leaves the player's controllers for damper and wah as they are, unless it uses the velocity
    if (lFlags & kLoadSound)
        for (const auto& [i, fOwn] :
             { std::pair(int(kDamperController), m_fDamperPedal), { int(kWahController), m_fWahPedal } })
            if (std::trunc(setting.Get(i)) != float(CClavinetBackplane::kVelocity))
                setting.Set(i, fOwn);
    // A parameter that the setting doesn't have keeps its present value. Indices without a
    // controller stay missing.
    for (int i = 0; i < kNumParams; ++i)
        if (setting.Get(i) == CStoredSetting::kMissing && GetController(i))
            setting.Set(i, CtrlValue(i));
    return CPlugInShell::OnSetSettings(setting.Data(), setting.Size(), lFlags);
}

// Each event goes three ways: to the detection of RPN messages, which can end in
// SetPBRangeFromRPN, to the engine, and to the learning of controllers. The caller gets the
// engine's result, or -1 if there is no engine yet.
long CClavinetShell::MidiEvent(CMidiEvent<ZeroExtension>* pEvent)
{
    if (!m_pClavinet)
        return -1;
    CheckAndHandleRPN(pEvent, int(CtrlValue(kMonoMode)));
    const long lResult = m_pClavinet->MidiEvent(pEvent, false);
    m_pLearn->HandleMidiEvent(*pEvent);
    return lResult;
}

// Called for the rate and for its sync switch, so it reads the rate itself: the value that
// EngineChange gets may be that of the switch. Depending on the type of the value, the rate is
// free, in Hz, or goes to SetSyncedRate as one of its two arguments, with 0 for the other. The
// cast needs the row of kModRate to be of the kind PolySync.
void CClavinetShell::SetRate()
{
    auto const& rate = static_cast<CCTRLPolySync const&>(*GetController(kModRate));
    const float f = CtrlValue(kModRate);
    switch (rate.GetValueType(f)) {
    case 0: m_pClavinet->SetRate(f); break;
    case 1: m_pClavinet->SetSyncedRate(f / rate.GetBarValue(), 0.0f); break;
    case 2: m_pClavinet->SetSyncedRate(0.0f, f); break;
    }
}

// Translates one parameter into the engine's units. kPage, kPickupAB and kPickupCD have no case:
// the switches act through kPickupMode, which ControlChange sets.
void CClavinetShell::EngineChange(long lIndex, float f)
{
    // From a knob's -1 to 1 to a factor, which is 1 in the middle
    const auto around = [](float x) { return (1.0f + x) * (0.3333f * (1.0f + x) * (1.0f + x) + 0.6667f); };
    // Both functions give 0 at -1 and 1 at 0, but at 1 "around" gives about 4 and this one 8.
    // Knobs that pass -f run the other way: kDecay at 1 makes the media loss 0, and at -1 makes it
    // 8.
    const auto cube = [](float x) { return (1.0f + x) * (1.0f + x) * (1.0f + x); };
    CClavinet& clavinet = *m_pClavinet;
    CClavinetBackplane& keys = clavinet.Keys();
    using E = CClavinet;
    switch (lIndex) {
    case kVoices: clavinet.SetVoices(int(f)); break;
    // From cents to semitones: 50 gives 0.5.
    case kTune: clavinet.m_fTune = 0.01f * f; break;
    case kWarmth: clavinet.m_fUnisonDetune = 2.0f * f; break;
    case kBendRange: clavinet.m_fBendUp = clavinet.m_fBendDown = f; break;
    case kStretch: clavinet.m_fStretchBelow = clavinet.m_fStretchAbove = 4.0f * f; break;
    case kPressure: keys.m_fPressureToPitch = f; break;
    case kDamper: keys.SetDamper(f); break;
    case kDamperController:
    case kWahController:
        // The engine takes both numbers together, so either change sends the pair.
        keys.SetControllers(long(CtrlValue(kDamperController)), long(CtrlValue(kWahController)));
        break;
    // The level is the shell's output gain and not a matter of the engine; 0 dB gives 1.
    case kLevel: SetOutputGain(GainFromDb(f)); break;
    case kModel: clavinet.SetModel(int(f)); break;
    case kVelocityCurve: keys.m_fVelocityCurve = f; break;
    case kShape: keys.Change().m_fHardness = around(f); break;
    case kBrilliance: keys.Change().m_fNoise = around(f); break;
    case kClick: keys.Change().m_fClick = around(f); break;
    case kClickVelocity: keys.Change().m_fClickVelocity = f; break;
    // The menu's numbers differ from the engine's: Key On, 0, becomes 2, Key Off, 1, becomes 0,
    // and Automatic, 2, becomes 1.
    case kClickMode: clavinet.m_lReleaseVelocityMode = f == 0.0f ? 2 : f == 1.0f ? 0 : 1; break;
    case kClickChance: keys.Change().m_fChance = f; break;
    case kTensionMod: keys.Change().m_fTension = around(f); break;
    case kDamping: keys.Change().m_fInnerLoss = cube(f); break;
    case kDecay: keys.Change().m_fMediaLoss = cube(-f); break;
    case kStiffness: keys.Change().m_fStiffness = around(f); break;
    case kInharmonicity: keys.Change().m_fSpread = around(-f); break;
    case kRelease: keys.Change().m_fDamping = cube(-f); break;
    case kPitchFall: keys.Change().m_fPitchFall = around(f); break;
    case kPickupMode: keys.Change().m_iPickups = int(f); break;
    case kPickupStereo: keys.Change().m_fPickupStereo = f; break;
    case kKeyStereo: keys.Change().m_fKeyStereo = f; break;
    // From 0 to 99 to a fraction of 1. The first index is the pickup, lower or upper, and the
    // second the low or high strings, as in TVoicing.
    case kLowerLow: keys.Change().m_aafPlaces[0][0] = 0.01f * f; break;
    case kLowerHigh: keys.Change().m_aafPlaces[0][1] = 0.01f * f; break;
    case kUpperLow: keys.Change().m_aafPlaces[1][0] = 0.01f * f; break;
    case kUpperHigh: keys.Change().m_aafPlaces[1][1] = 0.01f * f; break;
    case kBrilliant:
    case kTreble:
    case kMedium:
    case kSoft: {
        // The four switches form one number from 0 to 15, so a change of one reads them all. The
        // presets, Brilliant and Treble, give 8 + 4 = 12.
        const auto on = [this](int i, int iBit) { return CtrlValue(i) != 0.0f ? iBit : 0; };
        clavinet.SetColor(on(kBrilliant, 8) | on(kTreble, 4) | on(kMedium, 2) | on(kSoft, 1));
        break;
    }
    case kOrder: clavinet.SetOrder(int(f)); break;
    case kWahRange:
        clavinet.Wah().SetRangeScale(f);
        // The offset balances the scale: 0.5 * f plus this is 0.5 for each f. A range of 2 gives
        // -0.5, and 1 gives 0.
        clavinet.Wah().SetPosOffset(0.5f * (1.0f - f));
        break;
    case kPedal: clavinet.Wah().SetPedalPosition(f); break;
    case kEnvDepth: clavinet.Wah().SetAutoWahDepth(f); break;
    // The numbers in the menu of kWahMode must be those of CWah's types, as they are cast without
    // a check.
    case kWahMode: clavinet.Wah().SetWahType(CWah::eWahType(int(f))); break;
    case kWahOn: clavinet.SetOn(E::kWah, f != 0.0f); break;
    case kCompRatio: clavinet.SetRatio(f); break;
    case kCompOn: clavinet.SetOn(E::kCompressor, f != 0.0f); break;
    case kDistGain:
    case kDistTone: clavinet.SetDistortion(CtrlValue(kDistGain), CtrlValue(kDistTone)); break;
    case kDistOn: clavinet.SetOn(E::kDistortion, f != 0.0f); break;
    case kModMode:
    // Only noted here; ControllerChange then sets mode and intensity together.
    case kModIntensity: m_bNewModulation = true; break;
    case kModOn: clavinet.SetOn(E::kModulation, f != 0.0f); break;
    case kModRate:
    case kModSync: SetRate(); break;
    case kBypass: clavinet.SetBypass(f != 0.0f); break;
    // "Off" is -1 in the menu and 255 for the engine. The channels count from 0, so 15 is channel
    // 16.
    case kMonoMode: clavinet.SetBaseChannel(f < 0.0f ? 255 : long(f)); break;
    case kMonoBendRange: clavinet.m_fChannelBendRange = f; break;
    }
}

// Applies a change that EngineChange has noted. The exchange clears the flag as it reads it, so
// changes of both mode and intensity before this call lead to a single SetModulation with the
// latest values.
void CClavinetShell::ControllerChange(CCTRLController*)
{
    if (std::exchange(m_bNewModulation, false))
        m_pClavinet->SetModulation(CClavinet::EModulation(int(CtrlValue(kModMode))), CtrlValue(kModIntensity));
}
}

// The two ways to create the plug-in; the caller gets a new object. The second makes the simple
// form, with the sub-number 30.
CPlugInShell* NewInstanceCClavinetShell() { return new CClavinetShell(false); }
CPlugInShell* NewInstanceCClavinetShell_30() { return new CClavinetShell(true); }
