// The parameters of a drum, and the headings between them in editors
#include "instruments/drumlin/DS1VoiceFaders.h"
#include "instruments/drumlin/DS1Places.h"

// Holds the fixed tables from which a drum's parameters are built in a shell: for each parameter a
// row with its place, kind, names, range, steps, preset and number format, and the menus that
// several rows share. One table describes the drum as a whole; a shorter one has the curve rows
// that each of the four envelopes repeats, counted from that envelope's first place. The headings
// use the same count of places, so editors can set them between the rows. Nothing here changes at
// run time. The order of menu entries matters beyond the text, since the voice tests sources and
// modes by number.
inline namespace vxdsp {

using namespace Place;

using K = EParamKind;
// The menus that pick a modulation source or a via source carry this flag, and so do some faders,
// such as "Osc2 Stiffness" and the two amounts of "Noise Level"; the amounts of the oscillators'
// levels go without it. It belongs in .flags of a row, and a row that leaves .flags out goes
// without it.
static constexpr int kAside = CCTRLController::kFlagTakenOver; // hosts don't record its changes

// Two entries, so a row that uses this menu has 1 step. The blank behind "On " is part of the
// text. "Key Tracking" has a menu of its own instead, since its "On" stands for 2 and not for 1.
static constexpr TParamEntry kOffOn[] = { { "Off" }, { "On " } };
static constexpr TParamEntry kTrigger[] = { { "Single" }, { "Multi" } };
// Nine entries, hence the 8 steps of the row "Group ". With "Off" in front, the text of each other
// entry is also its position, so a group can be added at the end, while an entry put in between
// would shift the ones behind it.
static constexpr TParamEntry kGroups[] = { { "Off" }, { "1" }, { "2" }, { "3" }, { "4" },
                                           { "5" },   { "6" }, { "7" }, { "8" } };
// The voice fixes this order. It keeps a bit for each source it has to run, at the source's
// number, and looks for the LFOs at 2u << i and for the envelopes at 8u << i. So "Lfo1" has to
// stay number 1, "Env1" number 3 and "Env4" number 6. The presets count the same way: 3 picks
// "Env1", 4 picks "Env2", and the pan's 1 picks "Lfo1". Eight entries make the 7 steps of the
// rows.
static constexpr TParamEntry kModSources[] = { { "Off" },  { "Lfo1" }, { "Lfo2" }, { "Env1" },
                                               { "Env2" }, { "Env3" }, { "Env4" }, { "Max" } };
// Here too the voice relies on the order. It takes a number above 1 for a controller and subtracts
// 2: "CtrlA" is number 2 and becomes the first controller, "CtrlD" is number 5 and becomes the
// fourth. "Off" and "Vel" ask for no controller. Six entries make the 5 steps of the rows.
static constexpr TParamEntry kViaSources[] = {
    { "Off" }, { "Vel" }, { "CtrlA" }, { "CtrlB" }, { "CtrlC" }, { "CtrlD" }
};
// "HP" is third and "BP" fourth, while the main filter's menu has "BP" second and no bypass. The
// numbers of the two menus therefore mean different things, and neither can stand in for the
// other. The preset 1 of "Noise Filter Mode" is "LP".
static constexpr TParamEntry kNoiseModes[] = { { "byp" }, { "LP" }, { "HP" }, { "BP" } };
// "HP" has to stay third: the voice compares its filter mode with 2 to find the high pass, whose
// sound it clips behind each filter stage. Moving the entry would clip another mode and leave the
// high pass as it is.
static constexpr TParamEntry kFilterModes[] = { { "LP" }, { "BP" }, { "HP" }, { "BR" } };

namespace {
// "C -1" is note 12
struct TNoteNames
{
    // Puts each text together from a pair of letters and an octave digit while the program is
    // compiled. Position 0 gives "C -1", 13 gives "C#0", 48 gives "C 3" and the last one, 107,
    // gives "B 7". So one digit is enough for the octave over the whole range.
    constexpr TNoteNames()
    {
        // Two characters for each of the twelve keys, with a blank behind the natural ones, so
        // that i % 12 * 2 finds the pair: position 6 reads characters 12 and 13, "F#". A missing
        // blank would shift the names of the keys behind it.
        constexpr char kNames[] = "C C#D D#E F F#G G#A A#B ";
        for (int i = 0; i < 108; ++i) {
            char* p = m_aacText[i];
            *p++ = kNames[i % 12 * 2];
            *p++ = kNames[i % 12 * 2 + 1];
            // The first twelve notes lie in the octave below 0, so they get a minus sign and the
            // digit 1. From 12 on, i / 12 - 1 is 0 or more and goes straight into the digit; for
            // the lower notes it would be -1, which gives the character in front of '0'.
            if (i < 12)
                *p++ = '-';
            *p++ = char('0' + (i < 12 ? 1 : i / 12 - 1));
        }
    }
    // The longest texts, such as "C#-1", have four characters and fit into eight with room to
    // spare. The braces clear the array first. That puts the zero at the end of each text, which
    // the constructor doesn't write itself.
    char m_aacText[108][8] = {};
};
} // namespace
// Must stand before kNoteEntries, whose constructor reads these texts while compiling. As a static
// object it lives as long as the program, so a menu that refers to its texts can do so at any
// time.
static constexpr TNoteNames kNoteNames;
namespace {
// The same 108 notes as menu entries, each with its number beside the text. The presets of the
// pitch rows are such numbers and not positions: 60 is the entry at position 48, "C 3", while
// position 60 would be "C 4" with the number 72.
struct TNoteEntries
{
    constexpr TNoteEntries()
    {
        // A note's number is its position plus 12, so the menu covers 12 to 119. This has to agree
        // with the texts, which start at "C -1" for note 12; a change to one offset without the
        // other would show the wrong name for a pitch.
        for (int i = 0; i < 108; ++i)
            m_a[i] = { kNoteNames.m_aacText[i], float(i + 12) };
    }
    // One entry for each name. The size also shows up in the pitch rows as 107 steps, one less
    // than the entries, so a longer or shorter list has to change the names, this array and those
    // rows together.
    TParamEntry m_a[108] = {};
};
} // namespace
// The compiler works out the whole menu, so it is ready before code in other source files runs at
// start-up, whatever order their static objects are built in.
static constexpr TNoteEntries kNoteEntries;
// A view of the array for .sharedMenu. Six rows use it: "Osc1 Pitch", "Osc2 Pitch" and the two
// amounts of each. A pitch and its amounts thus have the same numbers for the same notes and can
// be compared directly.
static constexpr std::span<TParamEntry const> kNotes(kNoteEntries.m_a);

// Lengths as parts of a whole note, sorted from short to long, with their texts. A "t" is two
// thirds of the plain length and a "d" one and a half: "1/8t" is 1/8 * 2/3 = 1/12 and "1/8d" is
// 3/16. The rate rows of both LFOs give the size again as .notes = 20 and use the table backwards,
// so a new length has to go to its sorted place and both rows need the new count.
static constexpr tSyncEntryData kNoteValues[20] = {
    { 1 / 96.0f, "1/64t" }, { 1 / 64.0f, "1/64" },  { 1 / 48.0f, "1/32t" }, { 3 / 128.0f, "1/64d" }, { 1 / 32.0f, "1/32" },
    { 1 / 24.0f, "1/16t" }, { 3 / 64.0f, "1/32d" }, { 1 / 16.0f, "1/16" },  { 1 / 12.0f, "1/8t" },   { 3 / 32.0f, "1/16d" },
    { 1 / 8.0f, "1/8" },    { 1 / 6.0f, "1/4t" },   { 3 / 16.0f, "1/8d" },  { 1 / 4.0f, "1/4" },     { 1 / 3.0f, "1/2t" },
    { 3 / 8.0f, "1/4d" },   { 1 / 2.0f, "1/2" },    { 3 / 4.0f, "1/2d" },   { 1.0f, "1/1" },         { 2.0f, "2/1" }
};

// The columns are place, kind, long and short name, unit, both ends of the range, steps, preset
// and format, then extras by name, in the order TParamRow declares them, as the language demands.
// Menus have 0 at both ends and one step less than entries. "Osc1 Level" has 66 steps from -60 to
// 6, so 1 dB each; "EQ1 Gain" has 36 / 72 = 0.5 dB. A modulated value is followed by source,
// amount, via source and via amount. Its amounts repeat its range and preset, so they start out
// equal to it. Names such as "Mod Src" recur; the place tells rows apart.
static const TParamRow kParams[] = {
    { kKeyTracking, K::Menu, "Key Tracking", "KeyTr", "", 0.0f, 0.0f, 1, 2.0f, "%f",
      { .menu = { { "Off", 0.0f }, { "On", 2.0f } } } },
    { kFilterTracking, K::Linear, "FilterKeyTrackAmt", "FKeyTrAmnt", "", 0.0f, 1.0f, 100, 0.0f, "%f" },
    { kPlayMode, K::Menu, "Mode", "Mode", "", 0.0f, 0.0f, 2, 0.0f, "%f", { .menu = { { "Mono" }, { "Poly" }, { "Gate" } } } },
    { kKeyOffset, K::Linear, "PitchOffset", "PitchOffset", "", -48.0f, 48.0f, 96, 0.0f, "%f" },
    { kTriggerMode, K::Menu, "Trigger Mode", "Trig", "", 0.0f, 0.0f, 1, 0.0f, "%f",
      { .flags = kAside, .sharedMenu = kTrigger } },
    { kGroup, K::Menu, "Group ", "Group", "", 0.0f, 0.0f, 8, 0.0f, "%f", { .flags = kAside, .sharedMenu = kGroups } },
    { kGate, K::Menu, "Gate", "Gate", "", 0.0f, 0.0f, 1, 0.0f, "%f", { .flags = kAside, .sharedMenu = kOffOn } },
    { kOsc1, K::Menu, "Osc1", "Osc1", "", 0.0f, 0.0f, 1, 1.0f, "%f", { .sharedMenu = kOffOn } },
    { kFilter1, K::Menu, "Osc1 Filter/FX", "FiltFX1", "", 0.0f, 0.0f, 1, 1.0f, "%f", { .sharedMenu = kOffOn } },
    { kType1, K::Menu, "Osc1 Type", "Type1", "", 0.0f, 0.0f, 2, 0.0f, "%f",
      { .flags = kAside, .menu = { { "Shaper" }, { "FM" }, { "Ext" } } } },
    { kLevel1, K::Linear, "Osc1 Level", "Lvl1", "dB", -60.0f, 6.0f, 66, -6.0f, "%f" },
    { kLevel1 + kFrom, K::Menu, "Lvl Mod Src", "LvlModSrc", "", 0.0f, 0.0f, 7, 3.0f, "%f",
      { .flags = kAside, .sharedMenu = kModSources } },
    { kLevel1 + kTo, K::Linear, "Osc1 LvlModAmnt", "LvlModAmnt1", "dB", -60.0f, 6.0f, 66, -6.0f, "%f" },
    { kLevel1 + kVia, K::Menu, "Via Src", "ViaSrc", "", 0.0f, 0.0f, 5, 0.0f, "%f",
      { .flags = kAside, .sharedMenu = kViaSources } },
    { kLevel1 + kViaTo, K::Linear, "Osc1 LvlViaAmnt", "LvlViaAmnt1", "dB", -60.0f, 6.0f, 66, -6.0f, "%f" },
    { kPitch1, K::Menu, "Osc1 Pitch", "Pitch1", "", 0.0f, 0.0f, 107, 60.0f, "%f", { .sharedMenu = kNotes } },
    { kPitch1 + kFrom, K::Menu, "Mod Src", "Mod Src", "", 0.0f, 0.0f, 7, 3.0f, "%f",
      { .flags = kAside, .sharedMenu = kModSources } },
    { kPitch1 + kTo, K::Menu, "Osc1 Pitch ModAmnt", "PitchModAmnt1", "", 0.0f, 0.0f, 107, 60.0f, "%f",
      { .sharedMenu = kNotes } },
    { kPitch1 + kVia, K::Menu, "Via Src", "ViaSrc", "", 0.0f, 0.0f, 5, 0.0f, "%f",
      { .flags = kAside, .sharedMenu = kViaSources } },
    { kPitch1 + kViaTo, K::Menu, "Osc1 Pitch ViaAmnt", "PitchViaAmnt1", "", 0.0f, 0.0f, 107, 60.0f, "%f",
      { .sharedMenu = kNotes } },
    { kDetune1, K::Linear, "Osc1 Detune", "Detune1", "c", -50.0f, 50.0f, 100, 0.0f, "%f" },
    { kAsym1, K::Linear, "Osc1 Asymmetry", "Asym1", "", 0.0f, 1.0f, 100, 0.0f, "%f" },
    { kAsym1 + kFrom, K::Menu, "Mod Src", "Mod Src", "", 0.0f, 0.0f, 7, 4.0f, "%f",
      { .flags = kAside, .sharedMenu = kModSources } },
    { kAsym1 + kTo, K::Linear, "Osc1 Asym ModAmnt", "AsmModAmnt1", "", 0.0f, 1.0f, 100, 0.0f, "%f" },
    { kAsym1 + kVia, K::Menu, "Via Src", "ViaSrc", "", 0.0f, 0.0f, 5, 0.0f, "%f",
      { .flags = kAside, .sharedMenu = kViaSources } },
    { kAsym1 + kViaTo, K::Linear, "Osc1 Asym ViaAmnt", "AsmViaAmnt1", "", 0.0f, 1.0f, 100, 0.0f, "%f" },
    { kSat1, K::Linear, "Osc1 Saturation", "Sat1", "", 0.0f, 1.0f, 100, 0.0f, "#3.2" },
    { kSlope1, K::Linear, "Osc1 Slope", "Slope1", "", 0.0f, -0.5f, 100, 0.0f, "#3.2" },
    { kFM1, K::Linear, "Osc1 FM", "FM1", "", 0.0f, 1.0f, 100, 0.0f, "#3.2" },
    { kOsc2, K::Menu, "Osc2", "Osc2", "", 0.0f, 0.0f, 1, 0.0f, "%f", { .sharedMenu = kOffOn } },
    { kFilter2, K::Menu, "Osc2 Filter/FX", "FiltFX2", "", 0.0f, 0.0f, 1, 0.0f, "%f", { .sharedMenu = kOffOn } },
    { kType2, K::Menu, "Osc2 Type", "Type2", "", 0.0f, 0.0f, 2, 0.0f, "%f",
      { .flags = kAside, .menu = { { "Shaper" }, { "Sampler" }, { "Model" } } } },
    { kLevel2, K::Linear, "Osc2 Level", "Lvl2", "dB", -60.0f, 6.0f, 66, -6.0f, "%f" },
    { kLevel2 + kFrom, K::Menu, "Lvl Mod Src", "LvlModSrc", "", 0.0f, 0.0f, 7, 3.0f, "%f",
      { .flags = kAside, .sharedMenu = kModSources } },
    { kLevel2 + kTo, K::Linear, "Osc2 LvlModAmnt", "LvlModAmnt2", "dB", -60.0f, 6.0f, 66, -6.0f, "%f" },
    { kLevel2 + kVia, K::Menu, "Via Src", "ViaSrc", "", 0.0f, 0.0f, 5, 0.0f, "%f",
      { .flags = kAside, .sharedMenu = kViaSources } },
    { kLevel2 + kViaTo, K::Linear, "Osc2 LvlViaAmnt", "LvlViaAmnt2", "dB", -60.0f, 6.0f, 66, -6.0f, "%f" },
    { kPitch2, K::Menu, "Osc2 Pitch", "Pitch2", "", 0.0f, 0.0f, 107, 60.0f, "%f", { .sharedMenu = kNotes } },
    { kPitch2 + kFrom, K::Menu, "Mod Src", "Mod Src", "", 0.0f, 0.0f, 7, 3.0f, "%f",
      { .flags = kAside, .sharedMenu = kModSources } },
    { kPitch2 + kTo, K::Menu, "Osc2 Pitch ModAmnt", "PitchModAmnt2", "", 0.0f, 0.0f, 107, 60.0f, "%f",
      { .sharedMenu = kNotes } },
    { kPitch2 + kVia, K::Menu, "Via Src", "ViaSrc", "", 0.0f, 0.0f, 5, 0.0f, "%f",
      { .flags = kAside, .sharedMenu = kViaSources } },
    { kPitch2 + kViaTo, K::Menu, "Osc2 Pitch ViaAmnt", "PitchViaAmnt2", "", 0.0f, 0.0f, 107, 60.0f, "%f",
      { .sharedMenu = kNotes } },
    { kDetune2, K::Linear, "Osc2 Detune", "Detune2", "c", -50.0f, 50.0f, 100, 0.0f, "%f" },
    { kAsym2, K::Linear, "Osc2 Asymmetry", "Asym2", "", 0.0f, 1.0f, 100, 0.0f, "%f" },
    { kSat2, K::Linear, "Osc2 Saturation", "Sat2", "", 0.0f, 1.0f, 100, 0.0f, "#3.2" },
    { kSat2 + kFrom, K::Menu, "Mod Src", "Mod Src", "", 0.0f, 0.0f, 7, 4.0f, "%f",
      { .flags = kAside, .sharedMenu = kModSources } },
    { kSat2 + kTo, K::Linear, "Osc2 Sat ModAmnt", "SatModAmnt1", "", 0.0f, 1.0f, 100, 0.0f, "%f" },
    { kSat2 + kVia, K::Menu, "Via Src", "ViaSrc", "", 0.0f, 0.0f, 5, 0.0f, "%f",
      { .flags = kAside, .sharedMenu = kViaSources } },
    { kSat2 + kViaTo, K::Linear, "Osc2 Sat ViaAmnt", "SatViaAmnt1", "", 0.0f, 1.0f, 100, 0.0f, "%f" },
    { kSlope2, K::Linear, "Osc2 Slope", "Slope2", "", 0.0f, -0.5f, 100, 0.0f, "#3.2" },
    { kStiff, K::Linear, "Osc2 Stiffness", "Stiffness", "", 0.0f, 1.0f, 100, 0.5f, "#3.2", { .flags = kAside } },
    { kLoss, K::Linear, "Osc2 InnerLoss", "InnerLoss", "", 0.0f, 1.0f, 100, 0.5f, "#3.2", { .flags = kAside } },
    { kElements, K::Linear, "Osc2 Resolution", "StringRes", "", 3.0f, 30.0f, 27, 15.0f, "%f", { .flags = kAside } },
    { kExciter, K::Menu, "Osc2 Exciter Type", "ExciterType", "", 0.0f, 0.0f, 1, 0.0f, "%f",
      { .flags = kAside, .menu = { { "Impulse" }, { "GravStrike" } } } },
    { kSample, K::Linear, "Osc2 SampleROM", "ROM", "", 0.0f, 3.0f, 3, 0.0f, "%f", { .flags = kAside } },
    { kStartFull, K::Linear, "Osc2 SampleStart VelFull", "Start Full", "", 0.0f, 1.0f, 1000, 0.0f, "%.6f",
      { .flags = kAside } },
    { kStartSoft, K::Linear, "Osc2 SampleStart VelMin", "StartVel0", "", 0.0f, 1.0f, 1000, 0.0f, "%.6f",
      { .flags = kAside } },
    { kReverse, K::Menu, "Osc2 Sample Reverse", "SmplRev", "", 0.0f, 0.0f, 1, 0.0f, "%f",
      { .flags = kAside, .sharedMenu = kOffOn } },
    { kLayerMin, K::Linear, "Osc2 SampleLayer VelMin", "Vel Min", "", 0.0f, 1.0f, 100, 0.0f, "#3.2", { .flags = kAside } },
    { kLayerMax, K::Linear, "Osc2 SampleLayer VelMax", "Vel Max", "", 0.0f, 1.0f, 100, 1.0f, "#3.2", { .flags = kAside } },
    { kNoise, K::Menu, "Noise", "Noise", "", 0.0f, 0.0f, 1, 0.0f, "%f", { .sharedMenu = kOffOn } },
    { kFilter3, K::Menu, "Noise Filter/FX", "FiltFX 3", "", 0.0f, 0.0f, 1, 0.0f, "%f", { .sharedMenu = kOffOn } },
    { kLevel3, K::Linear, "Noise Level", "Lvl3", "dB", -60.0f, 6.0f, 66, -6.0f, "%f" },
    { kLevel3 + kFrom, K::Menu, "Lvl Mod Src", "LvlModSrc", "", 0.0f, 0.0f, 7, 3.0f, "%f",
      { .flags = kAside, .sharedMenu = kModSources } },
    { kLevel3 + kTo, K::Linear, "Noise LvlModAmnt", "LvlModAmnt3", "dB", -60.0f, 6.0f, 66, -6.0f, "%f", { .flags = kAside } },
    { kLevel3 + kVia, K::Menu, "Via Src", "ViaSrc", "", 0.0f, 0.0f, 5, 0.0f, "%f",
      { .flags = kAside, .sharedMenu = kViaSources } },
    { kLevel3 + kViaTo, K::Linear, "Noise LvlViaAmnt", "LvlViaAmnt3", "dB", -60.0f, 6.0f, 66, -6.0f, "%f", { .flags = kAside } },
    { kDirt, K::Linear, "Noise Dirt", "Dirt", "", 0.0f, 1.0f, 100, 0.0f, "%f" },
    { kDirt + kFrom, K::Menu, "Mod Src", "Mod Src", "", 0.0f, 0.0f, 7, 3.0f, "%f",
      { .flags = kAside, .sharedMenu = kModSources } },
    { kDirt + kTo, K::Linear, "Noise Dirt ModAmnt", "DirtModAmnt", "", 0.0f, 1.0f, 100, 0.0f, "%f" },
    { kDirt + kVia, K::Menu, "Via Src", "ViaSrc", "", 0.0f, 0.0f, 5, 0.0f, "%f",
      { .flags = kAside, .sharedMenu = kViaSources } },
    { kDirt + kViaTo, K::Linear, "Noise Dirt ViaAmnt", "DirtViaAmnt", "", 0.0f, 1.0f, 100, 0.0f, "%f" },
    { kNoiseMode, K::Menu, "Noise Filter Mode", "NoiseMode", "", 0.0f, 0.0f, 3, 1.0f, "%f",
      { .flags = kAside, .sharedMenu = kNoiseModes } },
    { kNoiseCut, K::Linear, "Noise Cutoff", "Cutoff", "", 0.0f, 1.0f, 100, 1.0f, "%f" },
    { kNoiseCut + kFrom, K::Menu, "Mod Src", "Mod Src", "", 0.0f, 0.0f, 7, 4.0f, "%f",
      { .flags = kAside, .sharedMenu = kModSources } },
    { kNoiseCut + kTo, K::Linear, "Noise CutOff ModAmnt", "CutModAmnt", "", 0.0f, 1.0f, 100, 1.0f, "%f" },
    { kNoiseCut + kVia, K::Menu, "Via Src", "ViaSrc", "", 0.0f, 0.0f, 5, 0.0f, "%f",
      { .flags = kAside, .sharedMenu = kViaSources } },
    { kNoiseCut + kViaTo, K::Linear, "Noise CutOff ViaAmnt", "CutViaAmnt", "", 0.0f, 1.0f, 100, 1.0f, "%f" },
    { kNoiseReso, K::Linear, "Noise Reso", "Reso", "", 0.0f, 1.0f, 100, 0.0f, "%f" },
    { kNoiseSeed, K::Linear, "TimeVar Seed", "Seed", "", 0.0f, 99.0f, 99, 0.0f, "%f" },
    { kRing, K::Menu, "RingMod12", "R12", "", 0.0f, 0.0f, 1, 0.0f, "%f", { .sharedMenu = kOffOn } },
    { kFilterR, K::Menu, "RingMod12 Filter/FX", "FiltFXR12", "", 0.0f, 0.0f, 1, 0.0f, "%f", { .sharedMenu = kOffOn } },
    { kLevelR, K::Linear, "RingMod12 Level", "LvlR12", "dB", -60.0f, 6.0f, 66, -6.0f, "%f" },
    { kLevelR + kFrom, K::Menu, "Lvl Mod Src", "LvlModSrc", "", 0.0f, 0.0f, 7, 3.0f, "%f",
      { .flags = kAside, .sharedMenu = kModSources } },
    { kLevelR + kTo, K::Linear, "RingMod12 LvlModAmnt", "LvlModAmntR12", "dB", -60.0f, 6.0f, 66, -6.0f, "%f" },
    { kLevelR + kVia, K::Menu, "Via Src", "ViaSrc", "", 0.0f, 0.0f, 5, 0.0f, "%f",
      { .flags = kAside, .sharedMenu = kViaSources } },
    { kLevelR + kViaTo, K::Linear, "RingMod12 LvlViaAmnt", "LvlViaAmntR12", "dB", -60.0f, 6.0f, 66, -6.0f, "%f" },
    { kLfoSelect, K::Menu, "Lfo Select", "LfoSel", "", 0.0f, 0.0f, 1, 0.0f, "%f",
      { .flags = kAside, .menu = { { "1" }, { "2" } } } },
    { kLfo1On, K::Menu, "Lfo1", nullptr, "", 0.0f, 0.0f, 1, 1.0f, "%f", { .sharedMenu = kOffOn } },
    { kSync1, K::Sync, "Mode", "Mode", "", 0.0f, 0.0f, 1, 0.0f, "%f" },
    { kRate1, K::PolySync, "Lfo1 Rate", "Rate1", "Hz", 0.0f, 100.0f, 102, 10.0f, "#4.2f",
      { .digits = 2, .exponent = 4.0f, .linearShare = 0.01f, .notes = 20, .noteTable = kNoteValues,
        .notesBackwards = true } },
    { kCycles1, K::Linear, "Lfo1 Cycles", "Cycles1", "", 1.0f, 101.0f, 100, 101.0f, "%f",
      { .special = "inf", .specialValue = 101.0f } },
    { kWave1, K::Linear, "Lfo1 Waveform", "Wave1", "", -2.0f, 3.0f, 250, 0.0f, "#3.2" },
    { kRamp1, K::Poly2, "Lfo1 Ramp", "Ramp1", "", 1.0f, 10000.0f, 126, 1.0f, "#3.2f",
      { .digits = 2, .exponent = 4.0f, .reverseNegative = true } },
    { kLfo2On, K::Menu, "Lfo2", nullptr, "", 0.0f, 0.0f, 1, 1.0f, "%f", { .sharedMenu = kOffOn } },
    { kSync2, K::Sync, "Mode", "Mode", "", 0.0f, 0.0f, 1, 0.0f, "%f" },
    { kRate2, K::PolySync, "Lfo2 Rate", "Rate2", "Hz", 0.0f, 100.0f, 102, 10.0f, "#4.2f",
      { .digits = 2, .exponent = 4.0f, .linearShare = 0.01f, .notes = 20, .noteTable = kNoteValues,
        .notesBackwards = true } },
    { kCycles2, K::Linear, "Lfo2 Cycles", "Cycles2 ", "", 1.0f, 101.0f, 100, 101.0f, "%f",
      { .special = "inf", .specialValue = 101.0f } },
    { kWave2, K::Linear, "Lfo2 Wave", "Wave2", "", -2.0f, 3.0f, 250, 0.0f, "%f" },
    { kRamp2, K::Poly2, "Lfo2 Ramp", "Ramp2", "", 1.0f, 10000.0f, 126, 1.0f, "#3.2f",
      { .digits = 2, .exponent = 4.0f, .reverseNegative = true } },
    { Env(1, kAttack), K::Square, "Env1 Attack", "Attack1", "", 0.0f, 1.0f, 10000, 0.0001f, "%.4f", { .digits = -2 } },
    { Env(1, kDecay), K::Square, "Env1 Decay", "Decay1", "", 0.0f, 1.0f, 10000, 0.1f, "%.4f", { .digits = -2 } },
    { Env(1, kSustain), K::Square, "Env1 Sustain", "Sustain1", "", 0.0f, 1.0f, 10000, 0.05f, "%.4f",
      { .digits = -2, .flags = kAside } },
    { Env(2, kAttack), K::Square, "Env2 Attack", "Attack2", "", 0.0f, 1.0f, 10000, 0.0001f, "%.4f", { .digits = -2 } },
    { Env(2, kDecay), K::Square, "Env2 Decay", "Decay2", "", 0.0f, 1.0f, 10000, 0.1f, "%.4f", { .digits = -2 } },
    { Env(2, kSustain), K::Square, "Env2 Sustain", "Sustain2", "", 0.0f, 1.0f, 10000, 0.05f, "%.4f",
      { .digits = -2, .flags = kAside } },
    { Env(3, kAttack), K::Square, "Env3 Attack", "Attack3", "", 0.0f, 1.0f, 10000, 0.0001f, "%.4f", { .digits = -2 } },
    { Env(3, kDecay), K::Square, "Env3 Decay", "Decay3", "", 0.0f, 1.0f, 10000, 0.1f, "%.4f", { .digits = -2 } },
    { Env(3, kSustain), K::Square, "Env3 Sustain", "Sustain3", "", 0.0f, 1.0f, 10000, 0.05f, "%.4f",
      { .digits = -2, .flags = kAside } },
    { Env(4, kAttack), K::Square, "Env4 Attack", "Attack4", "", 0.0f, 1.0f, 10000, 0.0001f, "%.4f", { .digits = -2 } },
    { Env(4, kDecay), K::Square, "Env4 Decay", "Decay4", "", 0.0f, 1.0f, 10000, 0.1f, "%.4f", { .digits = -2 } },
    { Env(4, kSustain), K::Square, "Env4 Sustain", "Sustain4", "", 0.0f, 1.0f, 10000, 0.05f, "%.4f",
      { .digits = -2, .flags = kAside } },
    { kEffectFirst, K::Menu, "Filter/FX Order", "F/FX", "", 0.0f, 0.0f, 1, 0.0f, "%f",
      { .flags = kAside, .menu = { { "Filter->FX" }, { "FX->Filter" } } } },
    { kEffect, K::Menu, "FX Select", "FX", "", 0.0f, 0.0f, 2, 0.0f, "%f",
      { .flags = kAside, .menu = { { "Off" }, { "Crush" }, { "Dist" } } } },
    { kCrush, K::Linear, "Crush Drive", "Drive", "dB", 0.0f, 50.0f, 100, 0.0f, "%f", { .plus = true } },
    { kDown, K::Linear, "Crush Downsampl", "Down", "x", 1.0f, 40.0f, 39, 1.0f, "%f" },
    { kCrushClip, K::Linear, "Crush Clip Lvl", "ClipLv", "dB", -10.0f, 0.0f, 50, 0.0f, "%f", { .plus = true } },
    { kDrive, K::Linear, "Distort Drive", "Drive", "", -0.5f, 1.0f, 150, 0.0f, "%f", { .plus = true } },
    { kTone, K::Log, "Distort Tone", "Tone", "Hz..", 20.0f, 10000.0f, 98, 100.0f, "%f", { .digits = -2 } },
    { kWet, K::Linear, "Distort Dry/Wet", "DryWetLvl", "", 0.1f, 1.0f, 90, 0.5f, "%f" },
    { kFilterOn, K::Menu, "Filter", "Filter", "", 0.0f, 0.0f, 1, 1.0f, "%f", { .sharedMenu = kOffOn } },
    { kMode, K::Menu, "Filter Mode", "Mode", "", 0.0f, 0.0f, 3, 0.0f, "%f",
      { .flags = kAside, .sharedMenu = kFilterModes } },
    { kSlope, K::Menu, "Filter Slope", "Slope", "dB", 0.0f, 0.0f, 1, 0.0f, "%f",
      { .flags = kAside, .menu = { { "12" }, { "24" } } } },
    { kCutoff, K::Linear, "Filter Cutoff", "Cutoff", "", 0.0f, 1.0f, 100, 1.0f, "%f" },
    { kCutoff + kFrom, K::Menu, "Mod Src", "Mod Src", "", 0.0f, 0.0f, 7, 3.0f, "%f",
      { .flags = kAside, .sharedMenu = kModSources } },
    { kCutoff + kTo, K::Linear, "Filter Cutoff ModAmnt", "CutoffModAmnt", "", 0.0f, 1.0f, 100, 1.0f, "%f" },
    { kCutoff + kVia, K::Menu, "Via Src", "ViaSrc", "", 0.0f, 0.0f, 5, 0.0f, "%f",
      { .flags = kAside, .sharedMenu = kViaSources } },
    { kCutoff + kViaTo, K::Linear, "Filter Cutoff ViaAmnt", "CutoffViaAmnt", "", 0.0f, 1.0f, 100, 1.0f, "%f" },
    { kReso, K::Linear, "Filter Reso", "Reso", "", 0.0f, 1.0f, 100, 0.0f, "%f" },
    { kReso + kFrom, K::Menu, "Mod Src", "Mod Src", "", 0.0f, 0.0f, 7, 4.0f, "%f",
      { .flags = kAside, .sharedMenu = kModSources } },
    { kReso + kTo, K::Linear, "Filter Reso ModAmnt", "ResoModAmnt", "", 0.0f, 1.0f, 100, 0.0f, "%f" },
    { kReso + kVia, K::Menu, "Via Src", "ViaSrc", "", 0.0f, 0.0f, 5, 0.0f, "%f",
      { .flags = kAside, .sharedMenu = kViaSources } },
    { kReso + kViaTo, K::Linear, "Filter Reso ViaAmnt", "ResoViaAmnt", "", 0.0f, 1.0f, 100, 0.0f, "%f" },
    { kEQ1, K::Menu, "EQ1", "EQ1", "", 0.0f, 0.0f, 1, 0.0f, "%f", { .sharedMenu = kOffOn } },
    { kShelf1, K::Menu, "EQ Type", "EQType", "", 0.0f, 0.0f, 1, 0.0f, "%f",
      { .flags = kAside, .menu = { { "Param" }, { "Shelv" } } } },
    { kGain1, K::Linear, "EQ1 Gain", "Gain1", "dB", -18.0f, 18.0f, 72, 0.0f, "%f", { .plus = true } },
    { kFreq1, K::Log, "EQ1 Freq", "Freq1", "", 20.0f, 20000.0f, 119, 200.0f, "%f", { .digits = -2 } },
    { kQ1, K::Linear, "EQ1 Q", "EQQ1", "", 1.0f, 10.0f, 9, 1.0f, "%f" },
    { kEQ2, K::Menu, "EQ2", "EQ2", "", 0.0f, 0.0f, 1, 0.0f, "%f", { .sharedMenu = kOffOn } },
    { kShelf2, K::Menu, "EQ Type", "EQType", "", 0.0f, 0.0f, 1, 0.0f, "%f",
      { .flags = kAside, .menu = { { "Param" }, { "Shelv" } } } },
    { kGain2, K::Linear, "EQ2 Gain", "Gain2", "dB", -18.0f, 18.0f, 72, 0.0f, "%f", { .plus = true } },
    { kFreq2, K::Log, "EQ2 Freq", "Freq2", "", 20.0f, 20000.0f, 119, 2000.0f, "%f", { .digits = -2 } },
    { kQ2, K::Linear, "EQ2 Q", "EQQ2", "", 1.0f, 10.0f, 9, 1.0f, "%f" },
    { kAmp, K::Linear, "Level", "Level", "dB", -60.0f, 6.0f, 66, 0.0f, "%f" },
    { kAmpFrom, K::Menu, "Lvl Mod Src", "LvlModSrc", "", 0.0f, 0.0f, 7, 3.0f, "%f",
      { .flags = kAside, .sharedMenu = kModSources } },
    { kLevel, K::Linear, "Level", "Level", "dB", -60.0f, 6.0f, 66, 0.0f, "%f" },
    { kAmpVia, K::Menu, "Via Src", "ViaSrc", "", 0.0f, 0.0f, 5, 0.0f, "%f",
      { .flags = kAside, .sharedMenu = kViaSources } },
    { kLevelVia, K::Linear, "Level Via", "LvlVia", "dB", -60.0f, 6.0f, 66, 0.0f, "%f" },
    { kPanFrom, K::Menu, "Mod Src", "Mod Src", "", 0.0f, 0.0f, 7, 1.0f, "%f",
      { .flags = kAside, .sharedMenu = kModSources } },
    { kPanTo, K::Linear, "Level Pan ModAmnt", "ModAmnt", "", -1.0f, 1.0f, 200, 0.0f, "%f" },
    { kPanVia, K::Menu, "Via Src", "ViaSrc", "", 0.0f, 0.0f, 5, 0.0f, "%f",
      { .flags = kAside, .sharedMenu = kViaSources } },
    { kPanViaTo, K::Linear, "Level Pan ViaAmnt", "ViaAmnt", "", -1.0f, 1.0f, 200, 0.0f, "%f" },
    { kPanMode, K::Menu, "Level PanMod / Spread", "Pan/Spread", "", 0.0f, 0.0f, 2, 0.0f, "%f",
      { .flags = kAside, .menu = { { "Off" }, { "Spread" }, { "PanMod" } } } },
    { kSpreadLow, K::Linear, "Level Spread Low", "SpLow", "", 0.0f, 100.0f, 100, 0.0f, "%f" },
    { kSpreadHigh, K::Linear, "Level Spread High", "SpHigh", "", 0.0f, 100.0f, 100, 0.0f, "%f" },
};
// Of each envelope; the numbers count from its heading
static const TParamRow kEnvelope[] = {
    { kAttackX1, K::Linear, "Attack X1", "A X1", "x1", 0.0f, 1.0f, 10000, 0.5f, "%.4f" },
    { kAttackY1, K::Linear, "Attack Y1", "A Y1", "y1", 0.0f, 1.0f, 1000, 0.5f, "%.6f" },
    { kAttackX2, K::Linear, "Attack X2", "A X2", "x2", 0.0f, 1.0f, 10000, 0.5f, "%.4f" },
    { kAttackY2, K::Linear, "Attack Y2", "A Y2", "y2", 0.0f, 1.0f, 1000, 0.5f, "%.6f" },
    { kX1, K::Linear, "Decay X1", "D X1", "x1", 0.0f, 1.0f, 10000, 0.5f, "%.4f" },
    { kY1, K::Linear, "Decay Y1", "D Y1", "y1", 0.0f, 1.0f, 1000, 0.5f, "%.6f" },
    { kX2, K::Linear, "Decay X2", "D X2", "x2", 0.0f, 1.0f, 10000, 0.5f, "%.4f" },
    { kY2, K::Linear, "Decay Y2", "D Y2", "y2", 0.0f, 1.0f, 1000, 0.5f, "%.6f" },
    { kSustains, K::Menu, "1Shot/Sust", "1ShotSust", "", 0.0f, 0.0f, 1, 0.0f, "%f",
      { .flags = kAside, .menu = { { "OneShot" }, { "Sustain" } } } },
    { kTouches, K::Menu, "EnvModDest", "EnvModDest", "", 0.0f, 0.0f, 3, 0.0f, "%f",
      { .flags = kAside, .menu = { { "A Time" }, { "A Shape" }, { "D Time" }, { "D Shape" } } } },
    { kTouch, K::Linear, "Mod Amnt", "Mod Amnt", "", 0.0f, 3.0f, 300, 0.0f, "%f", { .flags = kAside } },
};

// The span takes its length from the array, so a new row needs no count to be changed. Readers of
// the rows have to expect some special ones: "Osc1 Slope" and "Osc2 Slope" run downwards, from 0
// to -0.5, "Lfo1" and "Lfo2" have a null pointer as short name, and 101 cycles are shown as "inf".
std::span<TParamRow const> const CDS1VoiceFaders::s_Params = kParams;
// Envelope n from 1 to 4 has these rows from place 133 + 21 * (n - 1) on, which is 133, 154, 175
// and 196, the places of the envelopes' headings. Attack, decay and sustain are in the other table
// by way of Env(n, ...), since their names contain the envelope's number, while the names here are
// the same for each envelope.
std::span<TParamRow const> const CDS1VoiceFaders::s_Envelope = kEnvelope;

// Sorted by place, with places counted within a block like those of the parameters: "LFO 2 : " at
// 121 belongs to number 1000 + 1200 + 121 = 2321 in block 3. The last one, 267, is well within the
// 400 of a block. kNumHeadings has to match the list: with more entries it doesn't compile, and
// with fewer the rest would be headings at place 0 with a null name.
CDS1VoiceFaders::THeading const CDS1VoiceFaders::s_aHeadings[kNumHeadings] = {
    { 0, "ASSIGN" },
    { 10, "OSC 1 : WS / FM" },
    { 35, "OSC 2: WS / MODEL / SAMPLER" },
    { 60, "CASE OSC 2: MODEL" },
    { 80, "OSC 3: NOISE" },
    { 103, "RINGMODULATION: OSC 1 <-> OSC 2" },
    { 111, "LFO 1: " },
    { 121, "LFO 2 : " },
    { 133, "ENV ONE" },
    { 154, "ENV TWO" },
    { 175, "ENV THREE <-> FILTER" },
    { 196, "ENV FOUR <-> AMP" },
    { 217, "FX & FILTER SELECT" },
    { 220, "FX 1 : CRUSH" },
    { 226, "FX 2 : DISTORT" },
    { 232, "FX FILTER" },
    { 252, "VOICE EQ :  BANDS 1 & 2" },
    { 267, "VOICE LEVEL" },
};
}
