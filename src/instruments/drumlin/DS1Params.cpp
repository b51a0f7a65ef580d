// The parameters of the drum synthesizer, without those of its drums
#include "instruments/drumlin/DS1Params.h"
#include "instruments/drumlin/DS1Places.h"
#include "framework/PlugInShell.h"
#include "instruments/drumlin/DrumSounds.h"
#include "params/CTRLMenu.h"
#include "params/CTRLMIDICtrlSelect.h"
#include "platform/Forever.h"
#include <cstdio>

// Describes the instrument's parameters in tables and registers them with the plug-in's shell.
// Rows are static and shared by the instances; the texts they refer to come from two objects that
// are built once, TEntries for menus and TNames for numbered names. Texts that can differ between
// instances go into the caller's TDS1Texts. AddDS1Params relies on an order: it writes the output
// texts before the mixer menus that show them, and adds the global rows before it looks
// controllers up by number. Then it goes through drums, patterns and steps, and ends with the
// sample menu.
inline namespace vxdsp {

using namespace DS1;

using B = CDS1Backplane;
using C = CCTRLController;
using S = CCTRLMIDICtrlSelect;
using K = EParamKind;

// A menu row counts its positions from 0, so its count is the index of the last entry: these two
// entries go with a count of 1.
static constexpr TParamEntry kOffOn[] = { { "Off" }, { "On " } };

// The blank entries give such a menu its size when it is made. The array has the length of the
// longest of these menus, and the shorter ones below take the front part of it.
static constexpr TParamEntry kNoTexts[tDS1VoiceOffsets::kMax] = {}; // for texts that are set later
static constexpr std::span<TParamEntry const> kPatternTexts(kNoTexts, CDS1Seq::kPatterns), kOffsetTexts(kNoTexts),
    kOutputTexts(kNoTexts, B::kDrums);
// Padded to two characters, so that labels line up whether or not the note has a sharp. The third
// byte is the terminating zero.
static constexpr char kNotes[12][3] = { "C ", "C#", "D ", "D#", "E ", "F ", "F#", "G ", "G#", "A ", "A#", "B " };

namespace {
// Entries whose texts the sequencer has or that contain a number, made with the first instance
struct TEntries
{
    // The members with initializers have their texts before this body runs, so the body can append
    // to them. An entry's index is also its menu value, so the order in which entries are pushed
    // matters to whoever handles the chosen value.
    TEntries()
    {
        // Twelve keys make an octave, and octaves count from 1 here: d = 0 gives "V01  C 1", d =
        // 13 gives "V14  C#2". The text stays in a member array because it has to outlast this
        // loop.
        for (long d = 0; d < B::kDrums; ++d) {
            std::snprintf(m_aacKeys[d], sizeof m_aacKeys[d], "V%02ld  %s%ld", d + 1, kNotes[d % 12], d / 12 + 1);
            m_vKeys.push_back({ m_aacKeys[d] });
        }
        // The sequence pastes follow these three, so pattern p is pasted by entry 3 + p. The swap
        // comes behind the last pattern, and the start drums come behind the swap.
        m_vActions = { { "Copy (Voice & Seq)" }, { "Paste Voice" }, { "Paste Sequence:all" } };
        for (long p = 0; p < CDS1Seq::kPatterns; ++p) {
            std::snprintf(m_aacPaste[p], sizeof m_aacPaste[p], "Paste Sequence:%2ld", p + 1);
            m_vActions.push_back({ m_aacPaste[p] });
        }
        m_vActions.push_back({ "Swap with Clipboard" });
        for (long i = 0; i < kStartDrums; ++i)
            m_vActions.push_back({ GetStartDrumName(i) });
        // The blank has to come last, since the rows preset the last position: "Pattern CM" has a
        // count of 3 and a preset of 3, which is the blank behind three commands. Whoever adds a
        // command must raise both numbers in the row.
        for (std::vector<TParamEntry>* p :
             { &m_vActions, &m_vTrigItems, &m_vVelGateItems, &m_vOffsetItems, &m_vPatternItems })
            p->push_back({ "" }); // on which a menu of commands rests
    }
    // Turns a plain array of texts into menu entries. The array's length is deduced, so a text
    // added to the sequencer's array shows up here by itself, but not in the count of the row that
    // uses it.
    template <size_t N> static std::vector<TParamEntry> From(char const* const (&apTexts)[N])
    {
        std::vector<TParamEntry> v;
        for (char const* p : apTexts)
            v.push_back({ p });
        return v;
    }

    std::vector<TParamEntry> m_vKeys, m_vActions,
        m_vResolutions = From(CDS1Seq::ResStr), m_vTriggerModes = From(CDS1Seq::PatternTriggerModeStr),
        m_vVoiceTriggerModes = From(CDS1Seq::VoiceTriggerModeStr), m_vTrigItems = From(CDS1Seq::TrigMenuStr),
        m_vVelGateItems = From(CDS1Seq::VelGateMenuStr), m_vOffsetItems = From(CDS1Seq::OffsetMenuStr),
        m_vPatternItems = From(CDS1Seq::PatternMenuStr);
    // Storage for the numbered texts of m_vKeys and m_vActions; it has to stay in place as long as
    // menus may refer to it.
    char m_aacKeys[B::kDrums][24], m_aacPaste[CDS1Seq::kPatterns][40];
};
} // namespace
static TEntries const& Entries()
{
    // Built on the first call and then shared by all instances. The language makes this
    // initialization happen once even if two threads arrive together.
    static const TForever<TEntries> s_Entries;
    return *s_Entries;
}

// A function rather than a plain table, because the rows need the entries from Entries(), which
// don't exist before the first call.
static std::span<TParamRow const> Params()
{
    // Has to come before the table: the rows take views of these vectors. A vector that grew
    // afterwards could move its entries and leave the views dangling.
    static TEntries const& e = Entries();
    // Menu rows leave the range at 0 and give the last index as count; the others give minimum,
    // maximum and number of steps. TwoLinear has two slopes: the master level covers -84 to -12 dB
    // in 36 steps of 2 dB, and the remaining 48 steps cover 24 dB, 0.5 dB each. "Osc1 Freq"
    // likewise goes by 0.1 Hz up to 1000 Hz and by 1 Hz above.
    static const TParamRow s_aParams[] = {
    { B::kMasterLevel, K::TwoLinear, "Master Level", "Level", "dB", -84.0f, 12.0f, 84, 0.0f, "%f",
      { .flags = C::kFlagPlayed, .breakValue = -12.0f, .breakPosition = 36 } },
    { B::kVoiceSelect, K::Menu, "Voice Select", "Voice", "", 0.0f, 0.0f, 24, 0.0f, "%f",
      { .flags = C::kFlagTakenOver | C::kFlagNotSaved, .sharedMenu = e.m_vKeys } },
    { kAction, K::Menu, "Action", "Action", "", 0.0f, 0.0f, 39, 39.0f, "%f",
      { .flags = C::kFlagsInternal | C::kFlagMomentary | C::kFlagNotSaved, .sharedMenu = e.m_vActions } },
    { B::kMaxActiveVoices, K::Linear, "MaxActiveVoices", "MaxVoices", "", 0.0f, 50.0f, 50, 50.0f, "%f", { .flags = C::kFlagUnrestricted | C::kFlagTakenOver } },
    { B::kInputMapping, K::Menu, "Input Mapping", "InputMap", "", 0.0f, 0.0f, 2, 0.0f, "%f",
      { .flags = C::kFlagUnrestricted | C::kFlagTakenOver, .menu = { { "DL" }, { "GM" }, { "C1" } } } },
    { kSetting2, K::Menu, "Setting 2", "Set2", "", 0.0f, 0.0f, 1, 0.0f, "%f", { .flags = C::kFlagsInternal | C::kFlagNotSaved, .sharedMenu = kOffOn } },
    { kVoice2Select, K::Menu, "Voice2 Select", "Voice2", "", 0.0f, 0.0f, 24, 0.0f, "%f", { .flags = C::kFlagsInternal, .sharedMenu = e.m_vKeys } },
    { kEnvZoom, K::Menu, "Env Zoom", "EnvZoom", "", 0.0f, 0.0f, 4, 0.0f, "%f",
      { .flags = C::kFlagsInternal, .menu = { { "Off" }, { "Fit" }, { "A" }, { "" }, { "D" } } } },
    { kEnvZoomFactor, K::Linear, "EnvZoomFactor", "EZF", "", 0.0f, 4000.0f, 40000, 1.0f, "%f", { .flags = C::kFlagsInternal } },
    { B::kSequencer, K::Menu, "Sequencer", "Seq", "", 0.0f, 0.0f, 1, 0.0f, "%f", { .flags = C::kFlagTakenOver, .sharedMenu = kOffOn } },
    { kSeqStates, K::Menu, "SeqPlayStopStates", "SeqStates", "", 0.0f, 0.0f, 4, 0.0f, "%f",
      { .flags = C::kFlagsInternal | C::kFlagMomentary | C::kFlagNotSaved, .menu = { { "Stop", 0 }, { "StopM", 2 }, { "Change", 4 }, { "PlayM", 3 }, { "Play", 1 } } } },
    { B::kSeqEditMode, K::Menu, "Seq Edit Mode", "EditMode", "", 0.0f, 0.0f, 1, 0.0f, "%f",
      { .menu = { { "Voice" }, { "Steps" } } } },
    { B::kPattern, K::Menu, "Pattern", "Pattern", "", 0.0f, 0.0f, 23, 0.0f, "%f",
      { .flags = C::kFlagsInternal, .sharedMenu = kPatternTexts } },
    { kPatternTrigger, K::Menu, "PatternTrigger", "PTrig", "", 0.0f, 0.0f, 1, 0.0f, "%f", { .flags = C::kFlagTakenOver, .sharedMenu = kOffOn } },
    { B::kPatTrigMode, K::Menu, "PatTrigMode", "PTMode", "", 0.0f, 0.0f, 3, 0.0f, "%f",
      { .flags = C::kFlagTakenOver, .sharedMenu = e.m_vTriggerModes } },
    { B::kVoiceTrigMode, K::Menu, "VoiceTrigMode", "VoiceTrig", "", 0.0f, 0.0f, 1, 0.0f, "%f",
      { .flags = C::kFlagTakenOver, .sharedMenu = e.m_vVoiceTriggerModes } },
    { kSeqFullView, K::Menu, "SeqFullView", "SeqFull", "", 0.0f, 0.0f, 1, 0.0f, "%f",
      { .flags = C::kFlagsInternal | C::kFlagNotSaved, .menu = { { "Off" }, { "On" } } } },
    { kMirror + Place::kPanning, K::Linear, "Key Pan", "Pan", "", -1.0f, 1.0f, 200, 0.0f, "%f", { .flags = C::kFlagTakenOver } },
    { kMirror + Place::kHertz1, K::TwoLinear, "Osc1 Freq", "Osc1F", "Hz", 15.0f, 8500.0f, 17350, 0.0f, "#4.1f",
      { .flags = C::kFlagsInternal, .breakValue = 1000.0f, .breakPosition = 9850 } },
    { kMirror + Place::kFixedVelocity, K::Menu, "Fixed Velocity", "ModViaVel", "", 0.0f, 0.0f, 1, 1.0f, "%f",
      { .flags = C::kFlagNotSaved, .menu = { { "Off" }, { "Vel" } } } },
    { kGlobalModifier, K::Menu, "Global Modifier", "Modifier", "", 0.0f, 0.0f, 1, 0.0f, "%f",
      { .flags = C::kFlagsInternal | C::kFlagNotSaved, .menu = { { .name = "Select Pattern", .shortName = "Select ..." },
                                     { .name = "Copy Pattern to", .shortName = "Copy to ..." } } } },
    { kGlobalModifier2, K::Linear, "Global Modifier2 ", "Modifier2", "", 0.0f, 6.0f, 6, 0.0f, "%f", { .flags = C::kFlagsInternal | C::kFlagNotSaved } },
    { kSelectsPlayed, K::Menu, "Global Switch on Midi", "Switch", "", 0.0f, 0.0f, 1, 0.0f, "%f",
      { .flags = C::kFlagNotSaved, .sharedMenu = kOffOn } },
    { kKit2Show, K::Menu, "Global Kit2 Show", "K2", "", 0.0f, 0.0f, 1, 0.0f, "%f",
      { .flags = C::kFlagsInternal | C::kFlagNotSaved, .menu = { { "Hide" }, { "Show" } } } },
    { kShownAccent, K::Linear, "Seq Accent Amnt", "AccentAmt", "dB", 0.0f, 12.0f, 24, 0.0f, "%f", { .flags = C::kFlagsInternal } },
    { kShownSwing, K::Linear, "Seq Swing Amnt", "SwingAmnt", "%", 50.0f, 85.0f, 175, 50.0f, "#3.1", { .flags = C::kFlagsInternal } },
    { kShownLength, K::Linear, "Seq Length", "Length", "", 1.0f, 32.0f, 31, 1.0f, "%f", { .flags = C::kFlagsInternal } },
    { kShownResolution, K::Menu, "Seq Resolution", "Res", "", 0.0f, 0.0f, 4, 2.0f, "%f",
      { .flags = C::kFlagsInternal, .sharedMenu = e.m_vResolutions } },
    { kSwingSel, K::OnOff, "Seq SwingSel", "SwingSel", "", 0.0f, 0.0f, 1, 0.0f, "%f", { .flags = C::kFlagsInternal } },
    { kAccentSel, K::Menu, "Seq AccentSel", "AccSel", "", 0.0f, 0.0f, 1, 0.0f, "%f",
      { .flags = C::kFlagsInternal, .menu = { { "Off", 1 }, { "On", 0 } } } },
    { kOffsetState, K::Menu, "Seq M/S Offset", "M/S Offs", "", 0.0f, 0.0f, 3, 0.0f, "%f",
      { .flags = C::kFlagsInternal, .menu = { { "-" }, { "M" }, { "S" }, { "MS" } } } },
    { kOffsetParam, K::Menu, "Seq OffsetParamSel", "OffsParSel", "", 0.0f, 0.0f, 55, 0.0f, "%f",
      { .flags = C::kFlagsInternal, .sharedMenu = kOffsetTexts } },
    { kCorvexBank, K::Menu, "Corvex Bank", "CorvexBank", "", 0.0f, 0.0f, 5, 0.0f, "%f",
      { .flags = C::kFlagsInternal | C::kFlagNotSaved, .menu = { { "1st" }, { "2nd" }, { "3rd" }, { "4th" }, { "5th" }, { "6th" } } } },
    { kSeqPlay, K::Menu, "Seq Stop/Play", "Stop/Play", "", 0.0f, 0.0f, 1, 0.0f, "%f",
      { .flags = C::kFlagTakenOver | C::kFlagNotSaved, .menu = { { "Stop" }, { "Play" } } } },
    { kEnvSelect, K::Menu, "Env Select", "EnvSel", "", 0.0f, 0.0f, 3, 3.0f, "%f",
      { .flags = C::kFlagsInternal | C::kFlagNotSaved, .menu = { { "1" }, { "2" }, { "3" }, { "4" } } } },
    { kStepSelect, K::Linear, "Step Select", "Step", "", 0.0f, 32.0f, 32, 0.0f, "%f", { .flags = C::kFlagsInternal | C::kFlagNotSaved } },
    { kStepPreselect, K::Linear, "Step Preselect", "StepPre", "", 0.0f, 32.0f, 32, 0.0f, "%f", { .flags = C::kFlagsInternal | C::kFlagNotSaved } },
    { kTempOnOffAction, K::Menu, "TempOnOffAction", "TmpOnOffAction", "", 0.0f, 0.0f, 4, 0.0f, "%f",
      { .flags = C::kFlagsInternal | C::kFlagNotSaved, .menu = { { "noAction" }, { "On" }, { "Off" }, { "FinishOn" }, { "FinishOff" } } } },
    { kTempOnOffFrom, K::Linear, "TempOnOffFrom", "TmpOnOffFrom", "", 0.0f, 32.0f, 32, 0.0f, "%f", { .flags = C::kFlagsInternal | C::kFlagNotSaved } },
    { kTempOnOffTo, K::Linear, "TempOnOffTo", "TmpOnOffTo", "", 0.0f, 32.0f, 32, 0.0f, "%f", { .flags = C::kFlagsInternal | C::kFlagNotSaved } },
    { kTempVoice, K::Linear, "TempVoiceSelect", "TVS", "", -1.0f, 25.0f, 26, -1.0f, "%f", { .flags = C::kFlagsInternal | C::kFlagNotSaved } },
    { kTrigMenu, K::Menu, "Trig CM", "TrigCM", "", 0.0f, 0.0f, 22, 22.0f, "%f",
      { .flags = C::kFlagsInternal | C::kFlagMomentary, .sharedMenu = e.m_vTrigItems } },
    { kVelGateMenu, K::Menu, "Vel/Gate CM", "V/G CM", "", 0.0f, 0.0f, 6, 6.0f, "%f",
      { .flags = C::kFlagsInternal | C::kFlagMomentary | C::kFlagNotSaved, .sharedMenu = e.m_vVelGateItems } },
    { kOffsetMenu, K::Menu, "Offset CM", "Offs CM", "", 0.0f, 0.0f, 4, 4.0f, "%f",
      { .flags = C::kFlagsInternal | C::kFlagMomentary, .sharedMenu = e.m_vOffsetItems } },
    { kPatternMenu, K::Menu, "Pattern CM", "Pat CM", "", 0.0f, 0.0f, 3, 3.0f, "%f",
      { .flags = C::kFlagsInternal | C::kFlagMomentary, .sharedMenu = e.m_vPatternItems } },
    };
    return s_aParams;
}

// Of each drum
static const TParamRow kMixer[] = {
    { B::kLevel, K::TwoLinear, nullptr, "Level", "dB", -84.0f, 12.0f, 84, 0.0f, "%f",
      { .breakValue = -12.0f, .breakPosition = 36 } },
    { B::kPanning, K::Linear, nullptr, "Pan", "", -1.0f, 1.0f, 200, 0.0f, "%f", { .flags = C::kFlagCentred } },
    { B::kOutput, K::Menu, nullptr, "Output", "", 0.0f, 0.0f, 24, 0.0f, "%f", { .flags = C::kFlagTakenOver, .sharedMenu = kOutputTexts } },
    { B::kMute, K::Menu, nullptr, "Mute", "", 0.0f, 0.0f, 1, 0.0f, "%f", { .sharedMenu = kOffOn } },
    { B::kSolo, K::Menu, nullptr, "Solo", "", 0.0f, 0.0f, 1, 0.0f, "%f", { .sharedMenu = kOffOn } },
};
// One row stands for the whole grid; AddDS1Params adds it once for each step of each drum with a
// growing offset.
static const TParamRow kSteps[] = {
    { kGrid, K::OnOff, "Trigger", "Trig", "", 0.0f, 0.0f, 1, 0.0f, "%f", { .flags = C::kFlagsInternal } },
};
// Both names are null here and are filled in for each group by Name(), on a copy of the row.
static const TParamRow kGroups[] = {
    { B::kGroupLevel, K::TwoLinear, nullptr, nullptr, "dB", -84.0f, 12.0f, 84, 0.0f, "%f",
      { .breakValue = -12.0f, .breakPosition = 36 } },
};
// The four rows are added once for each pattern. The swing row has no name, which tells
// AddDS1Params to give it one with the pattern's number; the others keep the same name in all
// patterns.
static std::span<TParamRow const> PatternParams()
{
    static TEntries const& e = Entries();
    static const TParamRow s_aParams[] = {
    { B::kSeqLength, K::Linear, "Seq Length", "Length", "", 1.0f, 32.0f, 31, 32.0f, "%f", { .flags = C::kFlagsInternal } },
    { B::kSeqAccent, K::Linear, "Accent Amnt", "AccentAmt", "dB", 0.0f, 12.0f, 24, 6.0f, "%f", { .flags = C::kFlagsInternal } },
    { B::kSeqSwing, K::Linear, nullptr, nullptr, "%", 50.0f, 85.0f, 175, 50.0f, "#3.1" },
    { B::kSeqResolution, K::Menu, "Resolution", "Res", "", 0.0f, 0.0f, 4, 2.0f, "%f", { .flags = C::kFlagsInternal, .sharedMenu = e.m_vResolutions } },
    };
    return s_aParams;
}
// Of each step of the selected drum
static const TParamRow kRow[] = {
    { kRowTrigger, K::OnOff, "Trigger", "Trig", "", 0.0f, 0.0f, 1, 0.0f, "%f", { .flags = C::kFlagsInternal } },
    { kRowVelocity, K::Linear, "Velocity", "Vel", "", 1.0f, 127.0f, 126, 1.0f, "%f", { .flags = C::kFlagsInternal } },
    { kRowGate, K::Linear, "Gate", "Gate", "", 1.0f, 128.0f, 127, 1.0f, "%f", { .flags = C::kFlagsInternal } },
    { kRowAccent, K::OnOff, "Accent", "Acc", "", 0.0f, 0.0f, 1, 0.0f, "%f", { .flags = C::kFlagsInternal } },
    { kRowOffset, K::Linear, "Offset", "Offset", "%", -100.0f, 100.0f, 200, -100.0f, "%f", { .flags = C::kFlagsInternal } },
};

// The numbers are 1000 plus a place from Place::EPlace or Place::Env: 1014 is kLevel1, and 1155 is
// the attack of envelope 2, 133 + 21 + 1 = 155. The row's position is what GetStepOffsetParam
// takes, so inserting a row shifts the ones behind it.
static constexpr struct
{
    int m_iParam;
    char const* m_pName;
} kStepOffsetParams[] = {
    { 1014, "Osc1 Lvl" },     { 1019, "Osc1 Pitch" },    { 1024, "Osc1 FineTune" }, { 1025, "Osc1 Asym" },
    { 1030, "Osc1 Sat" },     { 1031, "Osc1 Slope" },    { 1032, "Osc1 FM Amnt" },  { 1039, "Osc2 Lvl" },
    { 1044, "Osc2 Pitch" },   { 1049, "Osc2 FineTune" }, { 1050, "Osc2 Asym" },     { 1051, "Osc2 Sat" },
    { 1056, "Osc2 Slope" },   { 1063, "Osc2 Mod Res" },  { 1083, "Noise Lvl" },     { 1088, "Noise Dirt" },
    { 1094, "Noise Cutoff" }, { 1099, "Noise Reso" },    { 1106, "Ring Lvl" },      { 1115, "Lfo1 Rate" },
    { 1116, "Lfo1 Cycles" },  { 1117, "Lfo1 Waveform" }, { 1118, "Lfo1 Delay" },    { 1124, "Lfo2 Rate" },
    { 1125, "Lfo2 Cycles" },  { 1126, "Lfo2 Waveform" }, { 1127, "Lfo2 Delay" },    { 1134, "Env1 Attack" },
    { 1135, "Env1 Decay" },   { 1155, "Env2 Attack" },   { 1156, "Env2 Decay" },    { 1176, "Env3 Attack" },
    { 1177, "Env3 Decay" },   { 1197, "Env4 Attack" },   { 1198, "Env4 Decay" },    { 1221, "BCrush Drive" },
    { 1222, "BCrush DSamp" }, { 1223, "BCrush Clip" },   { 1227, "Distort Drive" }, { 1228, "Distort Tone" },
    { 1229, "Distort Mix" },  { 1236, "Filter Cutoff" }, { 1245, "Filter Reso" },   { 1255, "EQ1 Gain" },
    { 1256, "EQ1 Freq" },     { 1257, "EQ1 Q" },         { 1262, "EQ2 Gain" },      { 1263, "EQ2 Freq" },
    { 1264, "EQ2 Q" },        { 1270, "Level" },         { 1278, "Spread Low" },    { 1279, "Spread High" }
};

// Searches the table from the front. The result points to a literal, so the caller neither frees
// it nor has to copy it.
char const* GetStepOffsetName(long lParam)
{
    for (auto const& row : kStepOffsetParams)
        if (row.m_iParam == lParam)
            return row.m_pName;
    return nullptr;
}
long GetStepOffsetParam(long lRow)
{
    // The size is cast to long so that the comparison stays signed. The table has 52 rows: row 51
    // gives 1279, row 52 and negative ones give 0, which is the number of no row.
    return lRow >= 0 && lRow < long(std::size(kStepOffsetParams)) ? kStepOffsetParams[lRow].m_iParam : 0;
}

namespace {
// Names with numbers, the same for all instances
struct TNames
{
    // Runs once, before the first controllers are made. The names are numbered from 1 while the
    // arrays count from 0.
    TNames()
    {
        for (long d = 0; d < B::kDrums; ++d) {
            char acText[40];
            // Returns a copy, because the next call overwrites the shared buffer.
            const auto text = [&](char const* pFormat) {
                std::snprintf(acText, sizeof acText, pFormat, d + 1);
                return std::string(acText);
            };
            m_asGroups[d] = text("Mix %02ld");
            // Builds "Mix 01 Level" and the like from the short names, so a row of kMixer can't do
            // without a short name: adding a null pointer to a string is undefined.
            for (size_t i = 0; i < std::size(kMixer); ++i)
                m_aasMixer[d][i] = m_asGroups[d] + " " + kMixer[i].m_pShortName;
            m_asOutputs[d] = text("Sub Group Level  %ld");
            // Named by drum here but read by pattern in AddDS1Params, so there must be at least as
            // many drums as patterns.
            m_asSwing[d] = text("Swing Amnt Pat  %ld");
            m_asDrums[d] = text("Voice %ld");
        }
    }
    // Rows hold bare pointers into these strings, so they must not be changed once they are
    // filled.
    std::string m_asGroups[B::kDrums], m_aasMixer[B::kDrums][std::size(kMixer)], m_asOutputs[B::kDrums],
        m_asSwing[B::kDrums], m_asDrums[B::kDrums];
};
} // namespace

// Stores pointers and copies nothing: sName has to outlive the row and what is made from it. A
// short name that the row already has is kept; otherwise the long one serves for both.
static void Name(TParamRow& row, std::string const& sName)
{
    row.m_pName = sName.c_str();
    if (!row.m_pShortName)
        row.m_pShortName = row.m_pName;
}

// Gives entry i the text i and the value i. The menu must already have at least N entries; N comes
// from the array's type.
template <size_t N> static void NameEntries(CCTRLMenu& menu, char (&aacTexts)[N][16])
{
    for (size_t i = 0; i < N; ++i)
        menu.SetSelectionName(int(i), aacTexts[i], nullptr, nullptr, float(i), false);
}

// Writes the long and short text of each output group, with the channels it goes to. Groups beyond
// the stereo and mono ones get no channels but still have a name, because the menu lists as many
// groups as there are drums.
static void NameOutputs(TDS1Texts& texts, long lStereo, long lMono)
{
    for (long g = 0; g < B::kDrums; ++g) {
        char acText[40];
        std::snprintf(acText, sizeof acText, "Sub %2ld", g + 1);
        texts.m_asOutputs[g][1] = acText;
        // The return value is the length so far, 12 for "Sub Group  1", so that the suffix can be
        // written behind it into the room that is left.
        const int n = std::snprintf(acText, sizeof acText, "Sub Group %2ld", g + 1);
        char* const pMore = acText + n;
        const size_t uRoom = sizeof acText - size_t(n);
        // Group 0 is the main one whatever the layout. Stereo groups take two channels each: g = 1
        // gives 3 and 4. Mono groups go on behind them: with 8 stereo groups, g = 8 gives 8 + 8 +
        // 1 = 17, the first channel after 16.
        if (g == 0)
            std::snprintf(pMore, uRoom, "  (Main)");
        else if (g < lStereo)
            std::snprintf(pMore, uRoom, "  (%2ld-%2ld)", 2 * g + 1, 2 * g + 2);
        else if (g < lStereo + lMono)
            std::snprintf(pMore, uRoom, "  (%2ld)", lStereo + g + 1);
        texts.m_asOutputs[g][0] = acText;
    }
}

// Each number should be added once, and the texts must stay at their address for as long as the
// shell's menus use them. Of texts, this fills the outputs and the patterns; drum labels, offsets
// and the sample's name are left as they are.
void AddDS1Params(CPlugInShell& shell, TDS1Texts& texts, CDS1SampleROM const& rom, long lStereo, long lMono)
{
    // One set of names for all instances, since nothing in it depends on the instance.
    static const TForever<TNames> s_Names;
    // Must precede the loop over the drums, which copies these texts into the output menus.
    NameOutputs(texts, lStereo, lMono);
    const std::span<TParamRow const> params = Params();
    shell.AddControllers(params);
    // The numbers have gaps, so a missing controller is skipped. The loop reaches what has been
    // added up to here; the rows for the controllers A to D below set the same restriction
    // themselves.
    for (int i = B::kFirstGlobal; i <= kEnvZoomFactor; ++i)
        if (C* const p = shell.GetController(i))
            p->m_uRestrictionMask = C::kInEachLoad;

    // The second oscillator's frequency takes range, break and flags from the first one's row,
    // kHertz1 = 34, so a change there applies to both. The result of the search is used at once,
    // which means that row has to stay in the table.
    TParamRow second =
        *std::find_if(params.begin(), params.end(), [](TParamRow const& row) { return row.m_iIndex == kMirror + 34; });
    // 57 is Place::kHertz2.
    second.m_iIndex = kMirror + 57;
    second.m_pName = "Osc2 Freq";
    second.m_pShortName = "Osc2F";
    shell.AddControllers(std::span(&second, 1));

    static constexpr struct
    {
        char const *m_pName, *m_pShortName;
        float m_fPreset;
    } kSources[4] = { { "Ctrl A Assign", "Ctrl A", 1.0f },
                      { "Ctrl B Assign", "Ctrl B", 131.0f },
                      { "Ctrl C Assign", "Ctrl C", 130.0f },
                      { "Ctrl D Assign", "Ctrl D", 4.0f } };
    constexpr long kEvents =
        S::kGroupLearnMIDI | S::kGroupAftertouch | S::kGroupPitchBend | S::kGroupModWheel | S::kKnobGroups;
    for (int i = 0; i < 4; ++i) {
        // The row is made on the stack for each source, with consecutive numbers from kControllerA
        // on. Its names are literals and thus outlive it.
        const TParamRow row = { int(B::kControllerA) + i, K::MIDICtrl, kSources[i].m_pName, kSources[i].m_pShortName, "",
                                0.0f, 0.0f, 0, kSources[i].m_fPreset, "%f",
                                { .flags = C::kFlagTakenOver, .restriction = C::kInEachLoad, .midiSet = kEvents,
                                  .volumeAndPan = true } };
        shell.AddControllers(std::span(&row, 1));
    }

    for (long d = 0; d < B::kDrums; ++d) {
        for (size_t i = 0; i < std::size(kMixer); ++i) {
            // A copy, because the table is shared and this drum's names go into the row.
            TParamRow row = kMixer[i];
            Name(row, s_Names->m_aasMixer[d][i]);
            row.m_More.path = s_Names->m_asGroups[d].c_str();
            // Made by hand instead of with AddControllers, since the output menu needs its entries
            // before the shell takes it over.
            auto pCtrl = MakeController(row, &shell);
            // The cast relies on kOutput being a menu row in kMixer. The entries were blank until
            // now, as the table uses kOutputTexts.
            if (row.m_iIndex == B::kOutput)
                for (long g = 0; g < B::kDrums; ++g)
                    static_cast<CCTRLMenu&>(*pCtrl).SetSelectionName(int(g), texts.m_asOutputs[g][0].c_str(),
                                                                     texts.m_asOutputs[g][1].c_str(), nullptr, float(g),
                                                                     false);
            // Ownership passes to the shell, so pCtrl is empty afterwards. Each row of kMixer
            // takes a block of numbers, one for each drum, and these blocks must not overlap.
            shell.AddController(row.m_iIndex + int(d), row.m_fPreset, std::move(pCtrl));
        }
        // A text rather than a number, so it has no row in a table. It starts as "Voice 1", "Voice
        // 2" and so on.
        shell.AddController(
            int(kVoiceName + d), 0.0f,
            std::make_unique<CCTRLText>("Voice Name", "Name", "", &shell, s_Names->m_asDrums[d].c_str()));
        TParamRow group = kGroups[0];
        Name(group, s_Names->m_asOutputs[d]);
        shell.AddControllers(std::span(&group, 1), d);
        // The grid is numbered drum by drum: with 32 steps, the first step of the second drum is
        // kGrid + 32. Changing the number of steps would move all drums but the first, and stored
        // settings with them.
        for (long s = 0; s < CDS1Seq::kSteps; ++s)
            shell.AddControllers(kSteps, CDS1Seq::kSteps * d + s);
    }
    // The row is taken by value, so naming it leaves the shared table alone. The offset p puts the
    // same parameter of all patterns side by side.
    for (long p = 0; p < CDS1Seq::kPatterns; ++p)
        for (TParamRow row : PatternParams()) {
            if (!row.m_pName)
                Name(row, s_Names->m_asSwing[p]);
            shell.AddControllers(std::span(&row, 1), p);
        }
    // The blocks of kRow start 32 numbers apart, so more than 32 steps would run from one block
    // into the next.
    for (long s = 0; s < CDS1Seq::kSteps; ++s)
        shell.AddControllers(kRow, s);

    // Keeps each label at 12 characters, so that position 11, kPatternMark, is its last one.
    // Pattern 0 gives " 1 (C -1)", 9 characters and 3 blanks; pattern 12 gives "13 (C 0)", 8
    // characters and 4 blanks.
    for (long p = 0; p < CDS1Seq::kPatterns; ++p)
        std::snprintf(texts.m_aacPatterns[p], sizeof texts.m_aacPatterns[p], "%2ld (%s%ld)%*s", p + 1, kNotes[p % 12],
                      p / 12 - 1, p < 12 ? 3 : 4, "");
    // The pattern menu came with Params() and has blank entries until this call.
    NameEntries(static_cast<CCTRLMenu&>(*shell.GetController(B::kPattern)), texts.m_aacPatterns);

    static constexpr char const* kSampleItems[kDS1SampleItems] = { "No Sample Loaded", "Load Sample", "Unload Sample",
                                                                   "Show in Spotly", "Clear All Missing" };
    const long lBuiltIn = long(rom.GetEntries().size());
    // The size is fixed here, so the sounds of the ROM have to be known before. The menu can't
    // come from a table, because its length depends on them.
    auto pSamples = std::make_unique<CCTRLMenu>("Load Sample", "LoadSmpl", "", kDS1SampleItems + lBuiltIn, &shell,
                                                C::kFlagNotSaved | C::kFlagTakenOver | C::kFlagMomentary, false);
    // The first five entries are commands and the rest are sounds: entry 5 is sound 0 of the ROM.
    // Whoever handles the menu has to subtract kDS1SampleItems again.
    for (long i = 0; i < kDS1SampleItems + lBuiltIn; ++i)
        pSamples->SetSelectionName(
            int(i), i < kDS1SampleItems ? kSampleItems[i] : rom.GetEntries()[i - kDS1SampleItems].m_pName, nullptr,
            nullptr, float(i), false);
    shell.AddController(kLoadSample, 0.0f, std::move(pSamples));
}
}
