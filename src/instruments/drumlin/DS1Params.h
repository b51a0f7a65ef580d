#pragma once
#include "instruments/drumlin/DS1Backplane.h"
#include "params/ParamTable.h"
#include <string>

inline namespace vxdsp {

class CPlugInShell;

// Numbers of the shell's own parameters. Those of the drums are in CDS1VoiceFaders, those that the engine knows in
// CDS1Backplane::EGlobal. Settings and automation store these numbers.
namespace DS1 {
enum EDS1Param : int {
    kAction = 203, kSetting2 = 210, kVoice2Select, kEnvZoom, kEnvZoomFactor, kVoiceName = 315, kSeqStates = 392,
    kPatternTrigger = 395, kSeqFullView = 398, kLoadSample = 527,
    // Mostly about the selected pattern
    kGlobalModifier = 12200, kGlobalModifier2, kSelectsPlayed, kKit2Show, kShownAccent, kShownSwing, kShownLength,
    kShownResolution, kSwingSel, kAccentSel, kOffsetState, kOffsetParam, kCorvexBank = 12213, kSeqPlay,
    kGrid, // the steps of all drums
    kEnvSelect = 13053, kStepSelect, kStepPreselect,
    // The steps of the selected drum, 32 of each
    kRowTrigger = 13056, kRowVelocity = 13088, kRowGate = 13120, kRowAccent = 13152, kRowOffset = 13184,
    kTempOnOffAction = 13216, kTempOnOffFrom, kTempOnOffTo, kTempVoice, kTrigMenu, kVelGateMenu, kOffsetMenu,
    kPatternMenu, kNumDS1Params
};
} // namespace DS1
// The first parameters of two blocks, in the order of Place::EPlace: the selected drum, and how the selected step moves
// it
inline constexpr int kMirror = 11000, kStepOffsets = 11800;

// Texts of menus that change or depend on the output layout. They live as long as the menus.
struct TDS1Texts
{
    static constexpr long kName = 32;
    char m_aacLabels[CDS1Backplane::kDrums][kName] = {};   // "01: Kick"; empty: not named yet
    char m_aacPatterns[CDS1Seq::kPatterns][16] = {};       // with a mark unless the pattern is empty
    char m_aacOffsets[tDS1VoiceOffsets::kMax][kName] = {}; // the parameters that steps move
    char m_acSample[kName] = "";                           // of the selected drum
    std::string m_asOutputs[CDS1Backplane::kDrums][2];     // of the output groups: the long name, the short one
    static constexpr long kPatternMark = 11;               // position of the mark in m_aacPatterns
};

static constexpr long kDS1SampleItems = 5; // entries of "Load Sample" before the built-in sounds

// The parameters of a drum that steps may move
char const* GetStepOffsetName(long lParam); // lParam as in 1014; null: it isn't one of them
long GetStepOffsetParam(long lRow);         // 0 behind the last one

// Adds all parameters but the drums' own. The main thread, while the plug-in is set up.
void AddDS1Params(CPlugInShell& shell, TDS1Texts& texts, CDS1SampleROM const& rom, long lStereoGroups,
                  long lMonoGroups);
}
