/*
 * Fits the controls of a smaller ensemble synthesizer onto the same engine settings that the Vela1
 * shell fills. OnSetup creates the engine, the chorus and the controllers, the wave menu in a loop
 * and the rest from kParams. Sound then reads the controllers, shifts the octave and the level to
 * what the engine expects, and puts constants where there is no control. SetEffects sends the
 * modulation menu to the chorus, apart from those settings.
 */
#include "instruments/vela1/VelaShell.h"
#include "params/CTRLMenu.h"
#include "params/NumberText.h"

inline namespace vxdsp {

using C = CCTRLController;

namespace {
enum EVelaEParam : int {
    kOctave = 1, kWave, kCutoff, kResonance, kFilterEnvDepth, kFilterVel, kVolumeVel, kAttack, kRelease, kModulation,
    kVolume, kLFOSpeed, kVibPWM, kBendUp, kBendDown, kTune, kNumParams
};
} // namespace

// kWave has no row, because OnSetup builds its 102 entries. The octave default of 1 is the middle
// entry, 8'.
static constexpr TParamRow kParams[] = {
    { kOctave,         EParamKind::Menu,   "Octave",           "Octave",     "",   0,     0,     0,   1, "%f", { .menu = { { "16'" }, { "8'" }, { "4'" } } } },
    { kCutoff,         EParamKind::Linear, "Cutoff",           "Cutoff",     "%",  0,     100,   127, 60 },
    { kResonance,      EParamKind::Linear, "Resonance",        "Res",        "%",  0,     100,   127, 0 },
    { kFilterEnvDepth, EParamKind::Linear, "Filter Env Depth", "EnvDepth",   "%",  -100,  100,   100, 0, "%f", { .flags = C::kFlagSymmetric } },
    { kFilterVel,      EParamKind::Linear, "Filter Vel",       "Filter Vel", "%",  0,     100,   100, 0 },
    { kVolumeVel,      EParamKind::Linear, "Volume Vel",       "Volume Vel", "%",  0,     100,   100, 0 },
    { kAttack,         EParamKind::Poly,   "Attack",           "Att",        "ms", 0,     10000, 127, 1, "%f", { .digits = 3, .exponent = 4 } },
    { kRelease,        EParamKind::Poly,   "Release",          "R",          "ms", 0,     10000, 127, 10, "%f", { .digits = 3, .exponent = 4 } },
    { kModulation,     EParamKind::Menu,   "Modulation",       "Modulation", "",   0,     0,     0,   1, "%f", { .menu = { { "Off" }, { "Chorus I" }, { "Chorus II" }, { "Ensemble" } } } },
    { kVolume,         EParamKind::Linear, "Volume",           "Volume",     "dB", -20,   0,     100, 0 },
    { kLFOSpeed,       EParamKind::Log,    "LFO Speed",        "LFO Speed",  "Hz", 0.02f, 20,    100, 6.6f, "%f", { .digits = -2 } },
    { kVibPWM,         EParamKind::Linear, "Vib / PWM",        "Vib / PWM",  "%",  0,     100,   100, 0 },
    { kBendUp,         EParamKind::Linear, "Bend Up",          "BendUp",     "",   0,     24,    24,  12, "%f", { .flags = C::kFlagUnrestricted } },
    { kBendDown,       EParamKind::Linear, "Bend Down",        "BendDn",     "",   -1,    24,    25,  -1, "%f", { .flags = C::kFlagUnrestricted, .special = "Linked", .specialValue = -1 } },
    { kTune,           EParamKind::Linear, "Tune",             "Tune",       "ct", -20,   20,    100, 0, "%f", { .flags = C::kFlagSymmetric | C::kFlagUnrestricted } },
};

namespace {
// An ensemble synthesizer: one oscillator, and a chorus that makes many of it
class CVelaEShell final : public CVelaShell
{
public:
    CVelaEShell() : CVelaShell({ "Vela E", "Vela E (Ensemble Synth)", 203, CVela1::kVelaE, kBendUp, kBendDown })
    {
        m_pWhat = "analog synth with ensemble: strings and pads";
    }

    tIOConfig const* const* GetIOConfigList() const override { return s_aptStereoOut; }
    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kCutoff, kResonance }; }

    // The wave menu has to be added before the defaults are set, or it would miss its own, which
    // is the value 1.0 of Saw.
    long OnSetup() override
    {
        MakeEngine();
        m_pChorus = std::make_unique<CModDelay>(GetSampleRate(), NumOutputChannels(), NumOutputChannels(),
                                                GetMaxFrames(), nullptr);
        AddControllers(kParams);
        auto pWaves = std::make_unique<CCTRLMenu>("Wave", "Wave", "", 102L, this, 0L, true);
        pWaves->SetSelectionName(0, "Saw", nullptr, nullptr, 1.0f, false);
        for (int i = 1; i < 102; ++i) {
            char ac[24];
            // Widths rise by 0.5 from 50.0% at entry 1 to 99.5% at entry 100; entry 101 is 100%
            // and drops the decimal.
            PrintNumber(ac, sizeof ac, i < 101 ? "PW %2.1f%%" : "PW %.0f%%", 50.0 + 0.5 * double(i - 1));
            // Values run one ahead of the places, since value 0, the triangle in Vela1, is not
            // offered. Entry 2 shows 50.5% and has value 3, which is 49.5% in Vela1: widths fall
            // there and rise here.
            pWaves->SetSelectionName(i, ac, nullptr, nullptr, float(i + 1), false);
        }
        pWaves->ClrFlag(C::kFlagMenu);
        AddController(kWave, 1.0f, std::move(pWaves));
        ResetAllControllersToDefaultValue();
        return 0;
    }

protected:
    TVela1Settings Sound() const override
    {
        const int iWave = int(CtrlValue(kWave));
        // The octave menu starts at 16' but the engine's numbering at 32', so 1 is added: 8' is 1
        // here and 2 there. The LFO depth is a pair for wheel down and wheel up, so a full wheel
        // gives 100 whatever Vib / PWM says. Waves above kPulse turn it into pulse width
        // modulation, the others into vibrato. With Volume at 0 the level is -6, the default Out
        // Level of Vela1.
        return { .m_fTune = CtrlValue(kTune),
                 .m_fOctave = CtrlValue(kOctave) + 1.0f,
                 .m_iWave = iWave,
                 .m_fCutoff = CtrlValue(kCutoff),
                 .m_fResonance = CtrlValue(kResonance),
                 .m_iFilterMode = TVela1Settings::k12dBHalfFat,
                 .m_fKeyFollow = 50.0f,
                 .m_FilterEnv = Soften(CtrlValue(kFilterEnvDepth), CtrlValue(kFilterVel)),
                 .m_Amp = Soften(100.0f, CtrlValue(kVolumeVel)),
                 .m_fLfoRate = CtrlValue(kLFOSpeed),
                 .m_LfoDepth = { CtrlValue(kVibPWM), 100.0f },
                 .m_iLfoTarget = iWave > TVela1Settings::kPulse ? TVela1Settings::kPulseWidth : TVela1Settings::kPitch,
                 .m_fAttack = CtrlValue(kAttack),
                 .m_fDecay = 0.0f,
                 .m_fRelease = CtrlValue(kRelease),
                 .m_fLevel = CtrlValue(kVolume) - 6.0f,
                 .m_fBendUp = CtrlValue(kBendUp),
                 .m_fBendDown = CtrlValue(kBendDown),
                 .m_fAnalog = 2.0f,
                 .m_lVoices = 8 };
    }
    // The menu has the same four places as the chorus menu of Vela1, from Off at 0 to Ensemble at
    // 3.
    void SetEffects() override { SetChorus(long(CtrlValue(kModulation))); }
};
} // namespace
}

CPlugInShell* NewInstanceCVelaEShell() { return new CVelaEShell; }
