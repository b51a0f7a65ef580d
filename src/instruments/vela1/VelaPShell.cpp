/*
 * Runs the shared engine as a polyphonic synthesizer whose sound starts from a mixer of six
 * levels. OnSetup builds the engine, an overdrive and a chorus, then the controllers, each from a
 * row of kParams. Sound translates them into TVela1Settings, with fixed values for what has no
 * control, and splits one signed control into a target and a depth. SetEffects handles overdrive,
 * volume and chorus apart from these settings, and writes the chorus coefficients itself, since a
 * continuous control takes the place of a menu of presets.
 */
#include "instruments/vela1/VelaShell.h"

inline namespace vxdsp {

using C = CCTRLController;

namespace {
enum EVelaPParam : int {
    kOctave = 1, kTriangle, kSawtooth, kSquare, kOneDown, kTwoDown, kNoise, kCutoff, kResonance, kKeytrack,
    kFilterEnvDepth, kFilterVel, kVolumeVel, kVCAMode, kAttack, kDecay, kSustain, kRelease, kOverdrive, kChorus,
    // A new control needs an id before kNumParams, which is 27 for 26 controls, and a row in
    // kParams.
    kVolume, kLFOSpeed, kVibratoWah, kBendUp, kBendDown, kTune, kNumParams
};
} // namespace

// A menu default is a value and not a place in the list: Keytrack starts at 100, the value given
// to Full. Menus without values count from 0, so VCA Mode starts at 1, which is ADSR. Sawtooth is
// the one source with a level by default, so a new instance sounds with that alone.
static constexpr TParamRow kParams[] = {
    { kOctave,         EParamKind::Menu,   "Octave",           "Octave",           "",   0,     0,     0,   1, "%f", { .menu = { { "16'" }, { "8'" }, { "4'" } } } },
    { kTriangle,       EParamKind::Linear, "Triangle",         "Tri",              "%",  0,     100,   100, 0 },
    { kSawtooth,       EParamKind::Linear, "Sawtooth",         "Saw",              "%",  0,     100,   100, 50 },
    { kSquare,         EParamKind::Linear, "Square",           "Square",           "%",  0,     100,   100, 0 },
    { kOneDown,        EParamKind::Linear, "-1 Octave",        "-1 Oct",           "%",  0,     100,   100, 0 },
    { kTwoDown,        EParamKind::Linear, "-2 Octaves",       "-2 Oct",           "%",  0,     100,   100, 0 },
    { kNoise,          EParamKind::Linear, "Noise",            "Noise",            "%",  0,     100,   100, 0 },
    { kCutoff,         EParamKind::Linear, "Cutoff",           "Cutoff",           "%",  0,     100,   127, 60 },
    { kResonance,      EParamKind::Linear, "Resonance",        "Res",              "%",  0,     100,   127, 0 },
    { kKeytrack,       EParamKind::Menu,   "Keytrack",         "Keytrack",         "",   0,     0,     0,   100, "%f", { .menu = { { "Off", 0 }, { "⅓", 100.0f / 3 }, { "⅔", 200.0f / 3 }, { "Full", 100 } } } },
    { kFilterEnvDepth, EParamKind::Linear, "Filter Env Depth", "Filter Env Depth", "%",  -100,  100,   100, 0, "%f", { .flags = C::kFlagSymmetric } },
    { kFilterVel,      EParamKind::Linear, "Filter Vel",       "Filter Vel",       "%",  0,     100,   100, 0 },
    { kVolumeVel,      EParamKind::Linear, "Volume Vel",       "Volume Vel",       "%",  0,     100,   100, 0 },
    { kVCAMode,        EParamKind::Menu,   "VCA Mode",         "VCA Mode",         "",   0,     0,     0,   1, "%f", { .menu = { { "Gate" }, { "ADSR" } } } },
    { kAttack,         EParamKind::Poly,   "Attack",           "Att",              "ms", 0,     10000, 127, 1, "%f", { .digits = 3, .exponent = 4 } },
    { kDecay,          EParamKind::Poly,   "Decay",            "D",                "ms", 0,     10000, 127, 100, "%f", { .digits = 3, .exponent = 4 } },
    { kSustain,        EParamKind::Poly,   "Sustain",          "S",                "%",  0,     100,   127, 50, "%f", { .digits = 3, .exponent = 2 } },
    { kRelease,        EParamKind::Poly,   "Release",          "R",                "ms", 0,     10000, 127, 10, "%f", { .digits = 3, .exponent = 4 } },
    { kOverdrive,      EParamKind::Linear, "Overdrive",        "Overdrive",        "%",  0,     100,   100, 0 },
    { kChorus,         EParamKind::Linear, "Chorus",           "Chorus",           "%",  0,     100,   100, 10 },
    { kVolume,         EParamKind::Linear, "Volume",           "Volume",           "dB", -20,   0,     100, 0 },
    { kLFOSpeed,       EParamKind::Log,    "LFO Speed",        "LFO Speed",        "Hz", 0.02f, 20,    100, 10, "%f", { .digits = -2 } },
    { kVibratoWah,     EParamKind::Linear, "Vibrato/Wah",      "Vib/Wah",          "%",  -100,  100,   100, 0, "%f", { .flags = C::kFlagSymmetric } },
    { kBendUp,         EParamKind::Linear, "Bend Up",          "BendUp",           "",   0,     24,    24,  12, "%f", { .flags = C::kFlagUnrestricted } },
    { kBendDown,       EParamKind::Linear, "Bend Down",        "BendDn",           "",   -1,    24,    25,  -1, "%f", { .flags = C::kFlagUnrestricted, .special = "Linked", .specialValue = -1 } },
    { kTune,           EParamKind::Linear, "Tune",             "Tune",             "ct", -20,   20,    100, 0, "%f", { .flags = C::kFlagSymmetric | C::kFlagUnrestricted } },
};

namespace {
// A polyphonic synthesizer with a mixer of six sources
class CVelaPShell final : public CVelaShell
{
public:
    CVelaPShell() : CVelaShell({ "Vela P", "Vela P (Polyphonic Synth)", 202, CVela1::kVelaP, kBendUp, kBendDown })
    {
        m_pWhat = "polyphonic analog synth for chords";
    }

    tIOConfig const* const* GetIOConfigList() const override { return s_aptStereoOut; }
    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kCutoff, kResonance }; }

    // SetEffects dereferences m_pChorus directly, so the chorus is built before the controllers
    // and their defaults, which could lead there.
    long OnSetup() override
    {
        MakeEngine();
        m_pOverdrive = std::make_unique<COverdrive>(GetSampleRate(), 1L);
        m_pChorus = std::make_unique<CModDelay>(GetSampleRate(), NumOutputChannels(), NumOutputChannels(),
                                                GetMaxFrames(), nullptr);
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }

protected:
    TVela1Settings Sound() const override
    {
        // One signed control serves two effects. At -30 the LFO moves the pitch with a depth of
        // 30, at +30 the cutoff. 0 counts as wah, so the wheel still brings in the cutoff, up to
        // 100.
        const float fVibrato = CtrlValue(kVibratoWah);
        // The leading true marks the mixer as in use, and the six levels have to follow in this
        // order; m_iWave and m_fMix keep their defaults. 16' is 0 in the octave menu and 1 in the
        // engine, hence the 1 added. Keytrack needs no conversion, as its menu holds percentages:
        // ⅓ gives about 33.3. m_fLevel is left out because the volume goes through SetEffects.
        return { .m_fTune = CtrlValue(kTune),
                 .m_fOctave = CtrlValue(kOctave) + 1.0f,
                 .m_fDrive = 10.0f,
                 .m_Sources = { true, CtrlValue(kTriangle), CtrlValue(kSawtooth), CtrlValue(kSquare),
                                CtrlValue(kOneDown), CtrlValue(kTwoDown), CtrlValue(kNoise) },
                 .m_fCutoff = CtrlValue(kCutoff),
                 .m_fResonance = CtrlValue(kResonance),
                 .m_iFilterMode = TVela1Settings::k24dB,
                 .m_fKeyFollow = CtrlValue(kKeytrack),
                 .m_FilterEnv = Soften(CtrlValue(kFilterEnvDepth), CtrlValue(kFilterVel)),
                 .m_Amp = Soften(100.0f, CtrlValue(kVolumeVel)),
                 .m_iAmpMode = CtrlValue(kVCAMode) == 0.0f ? TVela1Settings::kGate : TVela1Settings::kADSR,
                 .m_fLfoRate = CtrlValue(kLFOSpeed),
                 .m_LfoDepth = { std::abs(fVibrato), 100.0f },
                 .m_iLfoTarget = fVibrato < 0.0f ? TVela1Settings::kPitch : TVela1Settings::kCutoff,
                 .m_fAttack = CtrlValue(kAttack),
                 .m_fDecay = CtrlValue(kDecay),
                 .m_fSustain = CtrlValue(kSustain),
                 .m_fRelease = CtrlValue(kRelease),
                 .m_fBendUp = CtrlValue(kBendUp),
                 .m_fBendDown = CtrlValue(kBendDown),
                 .m_fAnalog = 2.0f,
                 .m_lVoices = 8 };
    }
    void SetEffects() override
    {
        SetOverdrive(CtrlValue(kOverdrive), CtrlValue(kVolume));
        // The default 10 gives 0.02 and the maximum 100 gives 0.2.
        const float fRate = 0.002f * CtrlValue(kChorus); // the slower, the deeper
        // At 0 the mix drops to 0 too, as a chorus that stands still would otherwise stay mixed
        // in. Any higher setting gets the whole 50 at once, so the control changes the speed and
        // not the mix.
        m_pChorus->Coefficients({ .m_fMix = fRate > 0.0f ? 50.0f : 0.0f,
                                  .m_fDepth = 10.0f,
                                  .m_Rates = { fRate, 0.0f, fRate, 0.0f },
                                  .m_bConstantMod = true,
                                  .m_fPhaseSpread = 180.0f });
    }
};
} // namespace
}

// Hands over a new shell that the caller has to delete.
CPlugInShell* NewInstanceCVelaPShell() { return new CVelaPShell; }
