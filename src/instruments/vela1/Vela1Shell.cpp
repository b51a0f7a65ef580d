/*
 * Turns a table of controls into settings for a synthesizer engine and its effects. OnSetup builds
 * the engine and the chorus, creates the controllers from kParams plus two menus made in code,
 * links the low and high sliders and then sets the defaults. From then on the controllers hold the
 * state: Sound reads them into one TVela1Settings, and SetEffects passes on the chorus and the
 * remote mode. An old control for the rate is translated on its way through ControlChange.
 */
#include "instruments/vela1/VelaShell.h"
#include "framework/SideChainTexts.h"
#include "instruments/vela1/Vela1Params.h"
#include "params/CTRLMenu.h"
#include "params/LinkRules.h"
#include "params/NumberText.h"
#include "platform/Forever.h"
#include <cmath>

inline namespace vxdsp {

using namespace Vela1Param;

using C = CCTRLController;

// Each row gives id, kind, names, unit, lowest and highest value, steps and default, then the
// format and options. kPBRangeDown runs from -1 to 24 in 25 steps, so a step is one unit and -1 is
// an extra position shown as Linked. kWaveform and kVoices have no row, since AddWaveforms and
// AddVoices create them. Menus leave range and steps at 0.
static constexpr TParamRow kParams[] = {
    { kTune,              EParamKind::Linear, "Tune",          "Tune",     "ct", -20,  20,    100, 0, "%2.1f", { .flags = C::kFlagSymmetric } },
    { kGlide,             EParamKind::Poly,   "Glide",         "Glide",    "ms", 0,    5000,  127, 0, "%f", { .digits = 3, .exponent = 3 } },
    { kOscMix,            EParamKind::Linear, "Osc Mix",       "Mix",      "%",  0,    100,   100, 0, "%f", { .flags = C::kFlagSymmetric } },
    { kDrive,             EParamKind::Linear, "Drive",         "Drive",    "%",  0,    100,   100, 0 },
    { kModEnvTime,        EParamKind::Poly2,  "Time",          "Time",     "ms", 1,    5000,  100, -35, "#3.2f", { .digits = 2, .flags = C::kFlagSymmetric, .prefix = "Mod Env", .shortPrefix = "MdEnv", .neutral = 0, .exponent = 3, .reverseNegative = true } },
    { kModEnvVelMin,      EParamKind::Linear, "Vel. Min",      "VelMin",   "%",  0,    100,   126, 0, "%f", { .flags = C::kFlagSymmetric, .prefix = "Mod Env", .shortPrefix = "MdEnv" } },
    { kModEnvVelMax,      EParamKind::Linear, "Vel. Max",      "VelMax",   "%",  0,    100,   126, 0, "%f", { .flags = C::kFlagSymmetric, .prefix = "Mod Env", .shortPrefix = "MdEnv" } },
    { kResonance,         EParamKind::Linear, "Resonance",     "Res",      "%",  0,    100,   127, 0 },
    { kRelease,           EParamKind::Poly,   "Release",       "Release",  "ms", 0,    10000, 127, 2.52f, "%f", { .digits = 3, .exponent = 4 } },
    { kAttack,            EParamKind::Poly,   "Attack",        "Attack",   "ms", 0,    10000, 127, 2.52f, "%f", { .digits = 3, .exponent = 4 } },
    { kCutoff,            EParamKind::Linear, "Cutoff",        "Cutoff",   "%",  0,    100,   127, 100 },
    { kDecay,             EParamKind::Poly,   "Decay",         "Decay",    "ms", 0,    10000, 127, 5430, "%f", { .digits = 3, .exponent = 4 } },
    { kSustain,           EParamKind::Poly,   "Sustain",       "Sustain",  "%",  0,    100,   127, 100, "%f", { .digits = 3, .exponent = 2 } },
    { kBlank,             EParamKind::Linear, "Blank",         "Blank",    "",   0,    127,   127, 0, "%f", { .flags = C::kFlagHidden | C::kFlagTakenOver } }, // the rate of older settings
    { kADSRVelMin,        EParamKind::Linear, "ADSR Vel. Min", "ADSR Min", "%",  -100, 100,   126, 0, "%f", { .flags = C::kFlagSymmetric } },
    { kADSRVelMax,        EParamKind::Linear, "ADSR Vel. Max", "ADSR Max", "%",  -100, 100,   126, 0, "%f", { .flags = C::kFlagSymmetric } },
    { kSubOscWave,        EParamKind::Menu,   "Sub Osc Wave",  "Sub Wave", "",   0,    0,     0,   0, "%f", { .menu = { { "-1 Oct (PW 50%)" }, { "-2 Oct (PW 25%)" }, { "-2 Oct (PW 50%)" }, { "-2 Oct (Wave 1)" }, { "-2 Oct (Wave 2)" }, { "Off" }, { "Noise" }, { "External" } } } },
    { kOctave,            EParamKind::Menu,   "Octave",        "Oct.",     "",   0,    0,     0,   2, "%f", { .menu = { { "32'" }, { "16'" }, { "8'" }, { "4'" }, { "2'" } } } },
    { kFilterMode,        EParamKind::Menu,   "Filter Mode",   "Mode",     "",   0,    0,     0,   2, "%f", { .softMute = true, .menu = { { "12 dB" }, { "18 dB" }, { "24 Fat" }, { "24 dB" } } } },
    { kKeyFollow,         EParamKind::Linear, "Key Follow",    "KeyFol",   "%",  0,    100,   100, 100 },
    { kAmpMode,           EParamKind::Menu,   "Mode",          "Mode",     "",   0,    0,     0,   1, "%f", { .prefix = "Amp", .menu = { { "AR" }, { "ADSR" }, { "R" } } } },
    { kAmpVelMin,         EParamKind::Linear, "Vel. Min",      "Min",      "%",  0,    100,   127, 0, "%f", { .prefix = "Amp" } },
    { kAmpVelMax,         EParamKind::Linear, "Vel. Max",      "Max",      "%",  0,    100,   127, 100, "%f", { .prefix = "Amp" } },
    { kModEnvDestination, EParamKind::Menu,   "Destination",   "Dest",     "",   0,    0,     0,   3, "%f", { .prefix = "Mod Env", .shortPrefix = "MdEnv", .softMute = true, .menu = { { "Pitch" }, { "PW" }, { "Mix" }, { "Cutoff" }, { "Res." }, { "VCA" }, { "FM" }, { "LFO" } } } },
    { kLFODestination,    EParamKind::Menu,   "Destination",   "Dst",      "",   0,    0,     0,   0, "%f", { .prefix = "LFO", .menu = { { "Pitch" }, { "PW" }, { "Mix" }, { "Cutoff" }, { "Res." }, { "VCA" } } } },
    { kLFOWave,           EParamKind::Menu,   "Wave",          "Wave",     "",   0,    0,     0,   0, "%f", { .prefix = "LFO", .menu = { { "TRI" }, { "SAW DN" }, { "SAW UP" }, { "RECT" }, { "S&H" }, { "RND" }, { "EXT" } } } },
    { kLFOWheelMin,       EParamKind::Linear, "Wheel Min",     "WhlMin",   "%",  0,    100,   127, 0, "%f", { .prefix = "LFO" } },
    { kLFOWheelMax,       EParamKind::Linear, "Wheel Max",     "WhlMax",   "%",  0,    100,   127, 32, "%f", { .prefix = "LFO" } },
    { kAnalog,            EParamKind::Linear, "Analog",        "Analog",   "%",  0,    100,   100, 1 },
    { kPBRangeUp,         EParamKind::Linear, "PB Range Up",   "PB Up",    "",   0,    24,    24,  2 },
    { kOutLevel,          EParamKind::Linear, "Out Level",     "Out",      "dB", -40,  10,    100, -6 },
    { kChorus,            EParamKind::Menu,   "Chorus",        "Chorus",   "",   0,    0,     0,   0, "%f", { .menu = { { "Off" }, { "C1" }, { "C2" }, { "Ens" } } } },
    { kRate,              EParamKind::SyncLfo, "Rate",         "Rate",     "Hz", 0.1225f, 24.5f, 200, 6.6f, "%3.2f", { .digits = 3, .flags = C::kFlagPlayed | C::kFlagSymmetric } },
    { kPBRangeDown,       EParamKind::Linear, "PB Range Down", "PB Down",  "",   -1,   24,    25,  -1, "%f", { .flags = C::kFlagUnrestricted, .special = "Linked", .specialValue = -1 } },
    { kMIDIMode,          EParamKind::Menu,   "MIDI Mode",     "MM",       "",   0,    0,     0,   0, "%f", { .flags = C::kFlagUnrestricted, .menu = { { "Off" }, { "Full Remote" } } } },
    { kFilterBoost,       EParamKind::Menu,   "Filter Boost",  "FltBst",   "",   0,    0,     0,   0, "%f", { .flags = C::kFlagUnrestricted, .softMute = true, .menu = { { "Off" }, { "On" } } } },
    { kPage,              EParamKind::Linear, "Page",          "Page",     "",   0,    20,    20,  0, "%f", { .flags = C::kFlagHidden | C::kFlagTakenOver, .restriction = C::kPlayersSetup } }, // of the editor
};

// The constructor hands pointers into these texts to the base class before the shell itself is
// built, so they have to live outside the object.
static TSideChainTexts const& Texts()
{
    static const TForever<TSideChainTexts> texts("Vela1");
    return *texts;
}

namespace {
class CVela1Shell final : public CVelaShell
{
public:
    CVela1Shell()
        : CVelaShell({ "Vela1", "Vela1 (Synthesizer 1)", 189, CVela1::kVela1, kPBRangeUp, kPBRangeDown },
                     Texts().m_sMenu.c_str(), Texts().m_sItem.c_str())
    {
        m_pWhat = "analog synth for basses, leads and pads";
    }

    tIOConfig const* const* GetIOConfigList() const override // the side chain can be an oscillator, and an LFO
    {
        // Both layouts have two input buses, the first empty and the second the mono side chain,
        // and differ in their output.
        static constexpr tIOConfig kMono = { 4, 2, { kBusNone, kBusMono }, 1, { kBusMono } },
                                   kStereo = { 8, 2, { kBusNone, kBusMono }, 1, { kBusStereo } };
        // The null pointer ends the list, so a new layout goes before it.
        static constexpr tIOConfig const* kList[] = { &kMono, &kStereo, nullptr };
        return kList;
    }
    // Ids start at 1, so this is 40 for 39 controls: one above the highest id, not the number of
    // controls.
    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kCutoff, kResonance, kOscMix }; }

    // Controllers come from the table and from two methods, and all of them have to exist before
    // the defaults are set at the end. 0 reports success.
    long OnSetup() override
    {
        MakeEngine();
        m_pChorus = std::make_unique<CModDelay>(GetSampleRate(), NumOutputChannels(), NumOutputChannels(),
                                                GetMaxFrames(), nullptr);
        AddControllers(kParams);
        AddWaveforms();
        AddVoices();
        // Ties the two ends of each range together. The first pair is spelled out because the
        // braced ones take their type from it.
        for (auto [iLow, iHigh] : { std::pair(kModEnvVelMin, kModEnvVelMax),
                                    { kADSRVelMin, kADSRVelMax },
                                    { kAmpVelMin, kAmpVelMax },
                                    { kLFOWheelMin, kLFOWheelMax } })
            NewDependency(std::make_unique<CDEPDoubleSlider>(this, iLow, iHigh, true, 0));
        ResetAllControllersToDefaultValue();
        return 0;
    }

    // Settings that still carry kBlank are brought over to kRate here, by position and not by
    // value. The base class then gets the change as well, when kRate already holds the translated
    // rate.
    void ControlChange(long lIndex) override
    {
        if (lIndex == kBlank)
            GetController(kRate)->SetValue(OldRate(GetController(kBlank)->GetPosition()));
        CVelaShell::ControlChange(lIndex);
    }

protected:
    // Reads the controllers afresh at each call and changes nothing. Menu values are floats and
    // are cut to int where the setting is a choice.
    TVela1Settings Sound() const override
    {
        // The initializers have to keep the order in which TVela1Settings declares its members;
        // one left out, such as m_Sources, keeps its default. The voice menu counts from 0, hence
        // the 1 added: value 7 gives 8 voices. Above 16 the sum is a code and no count, as the
        // entry 32 has value 18 and arrives as 19.
        return { .m_fGlide = CtrlValue(kGlide),
                 .m_fTune = CtrlValue(kTune),
                 .m_fOctave = CtrlValue(kOctave),
                 .m_iWave = int(CtrlValue(kWaveform)),
                 .m_iSubWave = int(CtrlValue(kSubOscWave)),
                 .m_fMix = CtrlValue(kOscMix),
                 .m_fDrive = CtrlValue(kDrive),
                 .m_fCutoff = CtrlValue(kCutoff),
                 .m_fResonance = CtrlValue(kResonance),
                 .m_iFilterMode = int(CtrlValue(kFilterMode)),
                 .m_fKeyFollow = CtrlValue(kKeyFollow),
                 .m_FilterEnv = { CtrlValue(kADSRVelMin), CtrlValue(kADSRVelMax) },
                 .m_bBoost = CtrlValue(kFilterBoost) > 0.0f,
                 .m_Amp = { CtrlValue(kAmpVelMin), CtrlValue(kAmpVelMax) },
                 .m_iAmpMode = int(CtrlValue(kAmpMode)),
                 .m_iLfoWave = int(CtrlValue(kLFOWave)),
                 .m_fLfoRate = CtrlValue(kRate),
                 .m_LfoDepth = { CtrlValue(kLFOWheelMin), CtrlValue(kLFOWheelMax) },
                 .m_iLfoTarget = int(CtrlValue(kLFODestination)),
                 .m_fModTime = CtrlValue(kModEnvTime),
                 .m_ModEnv = { CtrlValue(kModEnvVelMin), CtrlValue(kModEnvVelMax) },
                 .m_iModTarget = int(CtrlValue(kModEnvDestination)),
                 .m_fAttack = CtrlValue(kAttack),
                 .m_fDecay = CtrlValue(kDecay),
                 .m_fSustain = CtrlValue(kSustain),
                 .m_fRelease = CtrlValue(kRelease),
                 .m_fLevel = CtrlValue(kOutLevel),
                 .m_fBendUp = CtrlValue(kPBRangeUp),
                 .m_fBendDown = CtrlValue(kPBRangeDown),
                 .m_fAnalog = CtrlValue(kAnalog),
                 .m_lVoices = long(CtrlValue(kVoices)) + 1 };
    }
    void SetEffects() override
    {
        SetChorus(long(CtrlValue(kChorus)));
        m_pSynth->SetMidiRemote(CtrlValue(kMIDIMode) > 0.0f);
    }

private:
    // Offers 102 waves, with the value of each entry equal to its place, so m_iWave is the number
    // of the entry.
    void AddWaveforms()
    {
        auto pMenu = std::make_unique<CCTRLMenu>("Waveform", "Waveform", "", 102L, this, 0L, true);
        pMenu->SetSelectionName(0, "Triangle", nullptr, nullptr, 0.0f, false);
        pMenu->SetSelectionName(1, "Sawtooth", nullptr, nullptr, 1.0f, false);
        for (int i = 2; i < 102; ++i) {
            char ac[24];
            // Widths fall in steps of 0.5: entry 2 is 50.0%, entry 3 is 49.5% and entry 101 ends
            // at 0.5%, so no pulse reaches 0.
            PrintNumber(ac, sizeof ac, "Pulse %2.1f%%", 50.0 - 0.5 * double(i - 2));
            pMenu->SetSelectionName(i, ac, nullptr, nullptr, float(i), false);
        }
        pMenu->ClrFlag(C::kFlagMenu);
        // pMenu is empty after the move, so the menu must be complete by now. The default 1.0 is
        // Sawtooth.
        AddController(kWaveform, 1.0f, std::move(pMenu));
    }
    void AddVoices()
    {
        auto pMenu = std::make_unique<CCTRLMenu>("Voices", "Voices", "", 20L, this, 0L, true);
        for (int i = 0; i < 16; ++i)
            pMenu->SetSelectionName(i, std::to_string(i + 1).c_str(), nullptr, nullptr, float(i), false);
        int i = 16;
        // The list shows 32 and 64 before Legato and full, though their values 18 and 19 come
        // after 16 and 17. Sound uses the value and not the place: Legato stands at place 18, has
        // value 16 and gives 17.
        for (auto [pName, fValue] : { std::pair("32", 18.0f), { "64", 19.0f }, { "Legato", 16.0f }, { "full", 17.0f } })
            pMenu->SetSelectionName(i++, pName, nullptr, nullptr, fValue, false);
        pMenu->m_bSoftMute = true;
        // Value 15 is the entry named 16, so that is the default.
        AddController(kVoices, 15.0f, std::move(pMenu));
    }
    // Returns a table entry as it stands, or a point on an exponential curve. Position 35 gives
    // 0.1205, position 81, halfway, about 1.72 and position 127 the full 24.5. The row of kBlank
    // ends at 127, which bounds the result.
    static float OldRate(long lPosition) // the first 35 positions are note values, the others Hz
    {
        // The length has to stay 35, because the curve starts at 35 and would otherwise be out of
        // step with the table.
        static constexpr signed char kNotes[] = { -1,  -2,  -1,  -5,  -4,  -6,  -8,  -10, -9,  -11, -13, -12,
                                                  -14, -16, -15, -17, 0,   -18, -20, 0,   -21, -23, -24, -25,
                                                  -26, -27, -28, -29, -30, -31, -32, -33, -34, -35, 0 };
        // A negative position would index in front of the table, so it counts as the first.
        lPosition = std::max(lPosition, 0L);
        return lPosition < long(std::size(kNotes))
                   ? float(kNotes[lPosition])
                   : 0.1205f * std::pow(10.0f, float(lPosition - 35) * 2.3081791f / 92.0f); // up to 24.5
    }
};
} // namespace
}

// The class is local to its source file, so other files create the shell through this function.
// The caller owns the result.
CPlugInShell* NewInstanceCVela1Shell() { return new CVela1Shell; }
