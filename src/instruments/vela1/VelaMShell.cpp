/*
 * Drives the shared engine as a mono synthesizer with a single legato voice. OnSetup accepts one
 * output channel only, then builds the engine, the distortion and the controllers of kParams.
 * Sound reads the controllers and fixes what has no control, with the modulation envelope in the
 * role of a filter decay. Overdrive and volume go another way, through SetEffects, and are not
 * part of the settings.
 */
#include "instruments/vela1/VelaShell.h"
#include "params/StringMappers.h"

inline namespace vxdsp {

using C = CCTRLController;

namespace {
enum EVelaMParam : int {
    kGlide = 1, kOctave, kSawSquareMix, kCutoff, kResonance, kFilterDecay, kFilterEnvDepth, kFilterEnvVelo, kDecay,
    kVelo, kOverdrive, kVolume, kPitchBendUp, kPitchBendDown, kTune, kNumParams
};
} // namespace

static void InSeconds(C& controller)
{
    controller.m_pFormatter = std::make_unique<CCTRLPrefixNumberFormatter>("s", 0.001f, 3);
}

// Each id has its row here. Octave has 32, 16 and 8 at places 0 to 2, which is already the
// engine's numbering, so Sound passes it on without the 1 that Vela E adds.
static constexpr TParamRow kParams[] = {
    { kGlide,          EParamKind::Poly,   "Glide",          "Glide",     "ms", 0,   5000,  127, 0, "%f", { .digits = 3, .exponent = 3, .finish = InSeconds } },
    { kOctave,         EParamKind::Menu,   "Octave",         "Octave",    "",   0,   0,     0,   1, "%f", { .menu = { { "32" }, { "16" }, { "8" } } } },
    { kSawSquareMix,   EParamKind::Linear, "Saw/Square Mix", "Mix",       "%",  0,   100,   100, 0 },
    { kCutoff,         EParamKind::Linear, "Cutoff",         "Cutoff",    "%",  0,   100,   127, 60 },
    { kResonance,      EParamKind::Linear, "Resonance",      "Res",       "%",  0,   100,   127, 0 },
    { kFilterDecay,    EParamKind::Poly,   "Decay",          "Decay",     "ms", 1,   5000,  100, 1, "#3.2f", { .digits = 2, .prefix = "Filter", .exponent = 3, .finish = InSeconds } },
    { kFilterEnvDepth, EParamKind::Linear, "Env Depth",      "Env Depth", "%",  0,   100,   100, 0, "%f", { .prefix = "Filter" } },
    { kFilterEnvVelo,  EParamKind::Linear, "Env Velo",       "Env Velo",  "%",  0,   100,   100, 0, "%f", { .prefix = "Filter" } },
    { kDecay,          EParamKind::Poly,   "Decay",          "Decay",     "ms", 0,   10000, 127, 1000, "%f", { .digits = 3, .prefix = "Amp", .exponent = 4, .finish = InSeconds } },
    { kVelo,           EParamKind::Linear, "Velo",           "Velo",      "%",  0,   100,   100, 0, "%f", { .prefix = "Amp" } },
    { kOverdrive,      EParamKind::Linear, "Overdrive",      "Overdrive", "%",  0,   100,   100, 0 },
    { kVolume,         EParamKind::Linear, "Volume",         "Volume",    "dB", -20, 0,     100, 0, "%2.1f" },
    { kPitchBendUp,    EParamKind::Linear, "Up",             "Up",        "",   0,   24,    24,  12, "%f", { .flags = C::kFlagUnrestricted, .prefix = "Pitch Bend" } },
    { kPitchBendDown,  EParamKind::Linear, "Down",           "Down",      "",   -1,  24,    25,  -1, "%f", { .flags = C::kFlagUnrestricted, .prefix = "Pitch Bend", .special = "Linked", .specialValue = -1 } },
    { kTune,           EParamKind::Linear, "Tune",           "Tune",      "ct", -20, 20,    100, 0, "%2.1f", { .flags = C::kFlagSymmetric | C::kFlagUnrestricted } },
};

namespace {
// A bass and lead synthesizer: one legato voice and an overdrive
class CVelaMShell final : public CVelaShell
{
public:
    CVelaMShell()
        : CVelaShell({ "Vela M", "Vela M (Monophonic Synth)", 201, CVela1::kVelaM, kPitchBendUp, kPitchBendDown })
    {
        m_pWhat = "mono analog synth for basses and leads";
    }

    tIOConfig const* const* GetIOConfigList() const override { return s_aptMonoOut; }
    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kCutoff, kResonance }; }
    long GetNumUsedVoices() override { return -1; } // there is only one
    long GetMaxNumUsedVoices(bool) override { return -1; }

    // Refuses any layout without exactly one output channel, and does so before it creates
    // anything, because the overdrive is made for 1 channel.
    long OnSetup() override
    {
        if (NumOutputChannels() != 1)
            return kErrLayout;
        MakeEngine();
        m_pOverdrive = std::make_unique<CDistortion>(GetSampleRate(), 1L);
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }

protected:
    TVela1Settings Sound() const override
    {
        // The end of the decay range means no decay at all. At 10000 the note holds in AR mode
        // while the key is down; at 1000 it fades to the sustain of 0 even under a held key. The
        // test is for equality, so the number has to match the maximum in the row of kDecay.
        const bool bSustains = CtrlValue(kDecay) == 10000.0f;
        // The filter decay goes in as a negative modulation time, the sign that the default of -35
        // has in Vela1: 300 ms becomes -300. m_fLevel is left out and keeps its default, as the
        // volume is handled in SetEffects.
        return { .m_fGlide = CtrlValue(kGlide),
                 .m_fTune = CtrlValue(kTune),
                 .m_fOctave = CtrlValue(kOctave),
                 .m_fMix = CtrlValue(kSawSquareMix),
                 .m_fDrive = 10.0f,
                 .m_fCutoff = CtrlValue(kCutoff),
                 .m_fResonance = CtrlValue(kResonance),
                 .m_iFilterMode = TVela1Settings::k18dBFat,
                 .m_fKeyFollow = 80.0f,
                 .m_Amp = Soften(100.0f, CtrlValue(kVelo)),
                 .m_iAmpMode = bSustains ? TVela1Settings::kAR : TVela1Settings::kADSR,
                 .m_fLfoRate = 0.0f,
                 .m_fModTime = -CtrlValue(kFilterDecay),
                 .m_ModEnv = Soften(CtrlValue(kFilterEnvDepth), CtrlValue(kFilterEnvVelo)),
                 .m_iModTarget = TVela1Settings::kCutoff,
                 .m_fAttack = 10.0f,
                 .m_fDecay = CtrlValue(kDecay),
                 .m_fSustain = 0.0f,
                 .m_fRelease = 20.0f,
                 .m_fBendUp = CtrlValue(kPitchBendUp),
                 .m_fBendDown = CtrlValue(kPitchBendDown),
                 .m_fAnalog = 0.1f,
                 .m_lVoices = CVela1::kLegatoVoice };
    }
    // Volume goes along with the overdrive amount, so a change of either passes both.
    void SetEffects() override { SetOverdrive(CtrlValue(kOverdrive), CtrlValue(kVolume)); }
};
} // namespace
}

CPlugInShell* NewInstanceCVelaMShell() { return new CVelaMShell; }
