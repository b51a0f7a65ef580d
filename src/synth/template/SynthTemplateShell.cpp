/*
 * Sets up the parameters of a synth plug-in and passes their changes on to its engine. OnSetup
 * makes the engine first, then the controllers, then the restrictions and the dependency that
 * refer to those controllers, and sets the defaults last. EngineChange turns the shell's parameter
 * numbers into the engine's own through a table, so the enum, the rows and that table have to
 * agree.
 */
#include "params/LinkRules.h"
#include "synth/SynthMenus.h"
#include "synth/template/SynthTemplateShell.h"

inline namespace vxdsp {

namespace {
// Numbers start at 1, so kNumParams is 10 and counts the unused 0. kFXParams is read by these
// numbers, so a new entry needs its place there too.
enum ETemplateParam : int {
    kGlobal = 1, kVoices, kUnison, kTranspose, kTune, kMainLevel, kGlide, kMidiMonoMode, kMonoModeBendRange,
    kNumParams
};
} // namespace

// What a host may do with them
static constexpr int kModulated = CCTRLController::kFlagPlayed,
                     kModulatedSymmetric = CCTRLController::kFlagPlayed | CCTRLController::kFlagSymmetric;
static constexpr int kPerformance = CCTRLController::kFlagUnrestricted | CCTRLController::kFlagTakenOver;

// kTranspose has no row, as OnSetup adds it with a menu made at run time. Main Level has 84 steps
// with its break at 36: the 72 dB up to -12 dB take 2 dB a step, the 24 dB above it 0.5 dB.
static constexpr TParamRow kParams[] = {
    { kGlobal,     EParamKind::Plain,     "Global",     "Global",     "",     0.0f,   0.0f,   0,   0.0f },
    { kVoices,     EParamKind::Menu,      "Voices",     "Voices",     "",     0.0f,   0.0f,   0,   8.0f, "%f", { .flags = kModulated, .softMute = true, .sharedMenu = kVoicesMenu } },
    { kUnison,     EParamKind::Menu,      "Unison",     "Unison",     "",     0.0f,   0.0f,   0,   0.0f, "%f",
      { .flags = kModulated | CCTRLController::kFlagSwitch, .softMute = true, .sharedMenu = kOnOffMenu } },
    { kTune,       EParamKind::Linear,    "Tune",       "Tune",       "c",  -50.0f,  50.0f, 100,   0.0f, "%f", { .flags = kModulatedSymmetric } },
    { kMainLevel,  EParamKind::TwoLinear, "Main Level", "Main Level", "dB", -84.0f,  12.0f,  84,   0.0f, "%f", { .flags = kModulated, .breakValue = -12.0f, .breakPosition = 36 } },
    { kGlide,      EParamKind::Poly,      "Glide",      "Glide",      "ms",   0.0f, 5000.0f, 127,  0.0f, "#3.2f", { .flags = kModulated, .exponent = 3.0f } },
    { kMidiMonoMode, EParamKind::Menu,    "MIDI Mono Mode", "MIDI Mono Mode", "", 0.0f, 0.0f, 0,  -1.0f, "%f", { .flags = kPerformance, .sharedMenu = kMonoModeMenu } },
    { kMonoModeBendRange, EParamKind::Linear, "Mono Mode Bend Range", "Mono Mode Bend Range", "semi", 0.0f, 96.0f, 96, 48.0f, "%f", { .flags = kPerformance } },
};

long CSynthTemplateShell::GetNumControllers() const { return kNumParams; }

long CSynthTemplateShell::GetSpecialControl(TSpecialControl e) const
{
    return e == kControlMidiMonoMode ? kMidiMonoMode : e == kControlMonoModeBendRange ? kMonoModeBendRange : -1;
}

long CSynthTemplateShell::OnSetup()
{
    // EngineChange uses m_pSynth without a test, so the engine has to exist before a controller's
    // value is sent to it.
    m_pSynth = MakeSynth();
    AddControllers(kParams);
    AddController(kTranspose, 0.0f, MakeTransposeMenu(this));
    for (int i : { int(kMidiMonoMode), int(kMonoModeBendRange) })
        GetController(i)->m_uRestrictionMask = CCTRLController::kPlayersControllers;
    NewDependency(
        std::make_unique<CDEPEnableDisableUnlessValueX>(this, kMidiMonoMode, kMonoModeBendRange, -1.0f, false));
    ResetAllControllersToDefaultValue();
    return 0;
}

void CSynthTemplateShell::EngineChange(long lIndex, float fValue)
{
    // The position is the shell's number: 5, kTune, gives CSynthTemplate::kTune. An entry left out
    // at the end would silently become 0, not -1.
    static constexpr long kFXParams[kNumParams] = { -1,
                                                    -1,
                                                    CSynthTemplate::kVoices,
                                                    CSynthTemplate::kUnison,
                                                    CSynthTemplate::kTranspose,
                                                    CSynthTemplate::kTune,
                                                    CSynthTemplate::kMainLevel,
                                                    CSynthTemplate::kGlide,
                                                    CSynthTemplate::kMidiMonoMode,
                                                    CSynthTemplate::kMonoModeBendRange };
    if (lIndex >= 0 && lIndex < kNumParams)
        m_pSynth->Coefficients(kFXParams[lIndex], fValue);
}
}

CPlugInShell* NewInstanceCSynthTemplateShell() { return new CSynthTemplateShell("Veviv Odezi", EPlugInID(334)); }
