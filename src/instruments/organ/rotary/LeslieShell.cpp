// Every dimension of the rotary speaker, to tune it by ear
#include "framework/PlugInShell.h"
#include "instruments/organ/rotary/LeslieFX.h"

inline namespace vxdsp {

namespace {
// EngineChange switches on these ids, so their order need not match that of the table rows. They
// run from 1 to 50, which makes kNumParams 51; 0 names nothing. A new id goes before kNumParams,
// or GetNumControllers will be too small for it.
enum ELeslieParam : long {
    kUWInPosition = 1, kUWOutPosition0, kUWOutPosition1, kUWFrequency, kUWGain, kHornRadius, kUDFrequencyFront,
    kUDGainFront, kUDFrequencyRear, kUDGainRear, kLWInPosition, kLWOutPosition0, kLWOutPosition1, kLWFrequency,
    kLWGain, kDrumRadius, kLDFrequencyFront, kLDGainFront, kLDFrequencyRear, kLDGainRear, kUpperLowerMix, kSpeed,
    kHornFastRate, kDrumFastRate, kHornSlowRate, kDrumSlowRate, kHornAcceleration, kHornDeceleration,
    kDrumAcceleration, kDrumDeceleration, kHornAmpMod, kHornAmpAngle, kDrumAmpMod, kDrumAmpAngle, kUpperMix,
    kLowerMix, kHornFrequency, kHornQ, kMic0Angle, kMic1Angle, kMicAmpMod, kMicLevel, kMicAmpForm, kXover,
    kHornResponse, kCabinetType, kHornDeflector, kMotorControl, kMicDistance, kMicAngle, kNumParams
};
} // namespace
// The numbers of a row begin with its limits and end with its start value: UW Freq runs from 200
// to 20000 and starts at 6600. Each Log row has a lower limit above zero, as a logarithmic scale
// needs. Two rows are labelled Horn AmpMod, kHornAmpMod and kMicAmpMod, so go by the id and not by
// the label. The cabinet's row is built in OnSetup, because the length of its menu is known only
// then.
static constexpr TParamRow kParams[] = {
    { kUWInPosition,     EParamKind::Linear, "UW Inpos",          "UW Inpos",      "",    0,    1,     100, 0.41f },
    { kUWOutPosition0,   EParamKind::Linear, "UW Outpos0",        "UW Outpos0",    "",    0,    1,     100, 0.07f },
    { kUWOutPosition1,   EParamKind::Linear, "UW Outpos1",        "UW Outpos1",    "",    0,    1,     100, 0.94f },
    { kUWFrequency,      EParamKind::Log,    "UW Freq",           "UW Freq",       "",    200,  20000, 100, 6600 },
    { kUWGain,           EParamKind::Linear, "UW Gain",           "UW Gain",       "",    0,    1,     100, 0.63f },
    { kHornRadius,       EParamKind::Linear, "Horn Radius",       "Horn Radius",   "m",   0,    0.2f,  100, 0.116f },
    { kUDFrequencyFront, EParamKind::Log,    "UD Freq F",         "UD Freq F",     "",    200,  20000, 100, 5000 },
    { kUDGainFront,      EParamKind::Linear, "UD Gain F",         "UD Gain F",     "",    0,    1,     100, 0.82f },
    { kUDFrequencyRear,  EParamKind::Log,    "UD Freq R",         "UD Freq R",     "",    200,  20000, 100, 8000 },
    { kUDGainRear,       EParamKind::Linear, "UD Gain R",         "UD Gain R",     "",    0,    1,     100, 0.77f },
    { kLWInPosition,     EParamKind::Linear, "LW Inpos",          "LW Inpos",      "",    0,    1,     100, 0.43f },
    { kLWOutPosition0,   EParamKind::Linear, "LW Outpos0",        "LW Outpos0",    "",    0,    1,     100, 0.16f },
    { kLWOutPosition1,   EParamKind::Linear, "LW Outpos1",        "LW Outpos1",    "",    0,    1,     100, 0.86f },
    { kLWFrequency,      EParamKind::Log,    "LW Freq",           "LW Freq",       "",    200,  20000, 100, 6000 },
    { kLWGain,           EParamKind::Linear, "LW Gain",           "LW Gain",       "",    0,    1,     100, 0.7f },
    { kDrumRadius,       EParamKind::Linear, "Drum Radius",       "Drum Radius",   "m",   0,    0.2f,  100, 0.114f },
    { kLDFrequencyFront, EParamKind::Log,    "LD Freq F",         "LD Freq F",     "",    200,  20000, 100, 6900 },
    { kLDGainFront,      EParamKind::Linear, "LD Gain F",         "LD Gain F",     "",    0,    1,     100, 0.51f },
    { kLDFrequencyRear,  EParamKind::Log,    "LD Freq R",         "LD Freq R",     "",    200,  20000, 100, 9100 },
    { kLDGainRear,       EParamKind::Linear, "LD Gain R",         "LD Gain R",     "",    0,    1,     100, 0.69f },
    { kUpperLowerMix,    EParamKind::Linear, "U/L Mix",           "U/L Mix",       "",    0,    1,     100, 0.48f },
    { kSpeed,            EParamKind::Menu,   "Leslie Speed",      "Leslie Speed",  "",    0,    0,     0,   0, "%f", { .menu = { { "Slow" }, { "Brake" }, { "Fast" } } } },
    { kHornFastRate,     EParamKind::Linear, "Horn FastRate",     "Horn Fast",     "Hz",  0.5f, 7,     100, 6.22f },
    { kDrumFastRate,     EParamKind::Linear, "Drum FastRate",     "Drum Fast",     "Hz",  0.5f, 7,     100, 6.22f },
    { kHornSlowRate,     EParamKind::Linear, "Horn SlowRate",     "Horn Slow",     "Hz",  0.5f, 7,     100, 0.955f },
    { kDrumSlowRate,     EParamKind::Linear, "Drum SlowRate",     "Drum Slow",     "Hz",  0.5f, 7,     100, 0.695f },
    { kHornAcceleration, EParamKind::Linear, "Horn Acceleration", "Horn Acc",      "sec", 0,    5,     100, 1.45f },
    { kHornDeceleration, EParamKind::Linear, "Horn Deceleration", "Horn Dec",      "sec", 0,    5,     100, 0.55f },
    { kDrumAcceleration, EParamKind::Linear, "Drum Acceleration", "Drum Acc",      "sec", 0,    20,    100, 4.8f },
    { kDrumDeceleration, EParamKind::Linear, "Drum Deceleration", "Drum Dec",      "sec", 0,    20,    100, 4.2f },
    { kHornAmpMod,       EParamKind::Linear, "Horn AmpMod",       "Horn AmpMod",   "",    0,    1,     100, 0.29f },
    { kHornAmpAngle,     EParamKind::Linear, "Horn AmpAngle",     "Horn AmpAngle", "",    0,    180,   90,  90 },
    { kDrumAmpMod,       EParamKind::Linear, "Drum AmpMod",       "Drum AmpMod",   "",    0,    1,     100, 0.23f },
    { kDrumAmpAngle,     EParamKind::Linear, "Drum AmpAngle",     "Drum AmpAngle", "",    0,    180,   90,  90 },
    { kUpperMix,         EParamKind::Linear, "Upper WD Mix",      "Upper WD Mix",  "",    0,    1,     100, 0.5f },
    { kLowerMix,         EParamKind::Linear, "Lower WD Mix",      "Lower WD Mix",  "",    0,    1,     100, 0.5f },
    { kHornFrequency,    EParamKind::Log,    "HornFreq",          "HornFreq",      "Hz",  2000, 10000, 100, 5600 },
    { kHornQ,            EParamKind::Linear, "HornQ",             "HornQ",         "",    0.7f, 10,    120, 1.552f },
    { kMic0Angle,        EParamKind::Linear, "Horn0 Angle",       "Horn0 Angle",   "",    0,    360,   180, 130 },
    { kMic1Angle,        EParamKind::Linear, "Horn1 Angle",       "Horn1 Angle",   "",    0,    360,   180, 216 },
    { kMicAmpMod,        EParamKind::Linear, "Horn AmpMod",       "Horn AmpMod",   "",    0,    1,     100, 0.29f },
    { kMicLevel,         EParamKind::Poly,   "Horn Level ",       "Horn Level",    "",    0,    1,     100, 0.144f, "%f", { .exponent = 2 } },
    { kMicAmpForm,       EParamKind::Linear, "Horn AM Form",      "Horn AM Form",  "",    0,    1,     100, 1 },
    { kXover,            EParamKind::Log,    "Xover Freq",        "Xover",         "",    80,   8000,  100, 800 },
    { kHornResponse,     EParamKind::Linear, "filter mode",       "filter",        "",    0,    1,     2,   0 },
    { kHornDeflector,    EParamKind::Menu,   "Horn Deflector",    "Deflector",     "",    0,    0,     0,   0, "%f", { .menu = { { "Off" }, { "On" } } } },
    { kMotorControl,     EParamKind::Menu,   "Motor Control",     "Motor Control", "",    0,    0,     0,   0, "%f", { .menu = { { "normal" }, { "inv" }, { "Philly" } } } },
    { kMicDistance,      EParamKind::Linear, "Mic Distance",      "Mic Dist.",     "",    0,    1,     100, 0 },
    { kMicAngle,         EParamKind::Linear, "Mic Angle",         "Mic Angle",     "",    0,    180,   18,  0 },
};

// OnSetup offers all 9 entries if the speaker has responses, otherwise the first 7, up to #Split.
// The two "real 122" entries must therefore stay last, and an entry that works without responses
// goes before them.
static constexpr TParamEntry kCabinets[] = { { "Wood", 1 },  { "Proline", 2 },  { "Single", 3 }, { "Split", 4 },
                                             { "#Wood", 5 }, { "#Proline", 6 }, { "#Split", 7 }, { "real 122", 8 },
                                             { "real 122 w/o Defl.", 9 } };

namespace {
// Wraps one CLeslieFX and turns controller values into calls on its CLeslie. EngineChange,
// OnExecute, OnReset and OnTickleMemory all dereference m_pFX, so a successful OnSetup has to come
// first.
class CLeslieShell final : public CPlugInShell
{
public:
    CLeslieShell() : CPlugInShell("Leslie", nullptr, nullptr, 0)
    {
        SetPluginInfo(EPlugInID(227), 0, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "rotary speaker with all its settings";
    }

    // The size of the id range 0 to 50, not the number of rows, which is 50: 49 in kParams and one
    // for the cabinet.
    long GetNumControllers() const override { return kNumParams; }
    tIOConfig const* const* GetIOConfigList() const override { return s_aptIntoStereo; }
    long OnSetup() override
    {
        // The speaker below is built for two outputs, so another count is refused before anything
        // is allocated. The number of inputs is free, as CLeslieFX averages them.
        if (NumOutputChannels() != 2)
            return kErrLayout;
        // Must exist before the controllers do: the cabinet menu depends on its HasResponses, and
        // EngineChange needs it as soon as a value arrives. Another setup replaces the effect, and
        // the state of the old speaker goes with it.
        m_pFX = std::make_unique<CLeslieFX>(GetMaxFrames(), GetSampleRate(), NumInputChannels(), 2);
        AddControllers(kParams);
        // The finished speaker is asked, rather than relying on responses having been requested in
        // its constructor.
        const size_t uCabinets = std::size(kCabinets) - (m_pFX->GetLeslie().HasResponses() ? 0 : 2);
        // Only the row is local. Its menu refers to kCabinets, which has static storage and so
        // outlives this call.
        const TParamRow aCabinet[] = { { kCabinetType,
                                         EParamKind::Menu,
                                         "Cabinet Type",
                                         "Cabinet",
                                         "",
                                         0,
                                         0,
                                         0,
                                         1,
                                         "%f",
                                         { .sharedMenu = { kCabinets, uCabinets } } } };
        AddControllers(aCabinet);
        // Comes after both AddControllers calls, so that the cabinet is reset along with the rows
        // of kParams.
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void EngineChange(long lIndex, float fValue) override;
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }
    void OnTickleMemory() override { m_pFX->TickleMemory(); }

private:
    // Null until OnSetup has passed its channel check. References from GetLeslie are valid only as
    // long as this effect, so EngineChange fetches a new one on each call.
    std::unique_ptr<CLeslieFX> m_pFX;
};
} // namespace

// Two switches look at the same index: the first holds settings with one target, the second those
// that go to both horn indices. Apart from kHornResponse, values are passed on unconverted, so the
// setters receive the table's own units, such as seconds and metres.
void CLeslieShell::EngineChange(long lIndex, float fValue)
{
    CLeslie& leslie = m_pFX->GetLeslie();
    switch (lIndex) {
    case kUWInPosition: leslie.SetUW_InPosition(fValue); break;
    case kUWOutPosition0: leslie.SetUW_OutPosition(0, fValue); break;
    case kUWOutPosition1: leslie.SetUW_OutPosition(1, fValue); break;
    case kUWFrequency: leslie.SetUW_Frequency(fValue); break;
    case kUWGain: leslie.SetUW_Gain(fValue); break;
    // Radii, rates, accelerations and amplitude modulation of the horn go to the Upper setters,
    // those of the drum to the Lower ones.
    case kHornRadius: leslie.SetUpperDepth(fValue); break;
    case kUDFrequencyFront: leslie.SetUD_Frequency_front(fValue); break;
    case kUDGainFront: leslie.SetUD_Gain_front(fValue); break;
    case kUDFrequencyRear: leslie.SetUD_Frequency_rear(fValue); break;
    case kUDGainRear: leslie.SetUD_Gain_rear(fValue); break;
    case kLWInPosition: leslie.SetLW_InPosition(fValue); break;
    case kLWOutPosition0: leslie.SetLW_OutPosition(0, fValue); break;
    case kLWOutPosition1: leslie.SetLW_OutPosition(1, fValue); break;
    case kLWFrequency: leslie.SetLW_Frequency(fValue); break;
    case kLWGain: leslie.SetLW_Gain(fValue); break;
    case kDrumRadius: leslie.SetLowerDepth(fValue); break;
    case kLDFrequencyFront: leslie.SetLD_Frequency_front(fValue); break;
    case kLDGainFront: leslie.SetLD_Gain_front(fValue); break;
    case kLDFrequencyRear: leslie.SetLD_Frequency_rear(fValue); break;
    case kLDGainRear: leslie.SetLD_Gain_rear(fValue); break;
    case kSpeed: leslie.SetSpeed(fValue); break;
    // In turns per second: the start value of 6.22 Hz is about 373 turns a minute for either
    // rotor, while the slow rates of 0.955 and 0.695 Hz give about 57 and 42.
    case kHornFastRate: leslie.SetUpperFastRate(fValue); break;
    case kDrumFastRate: leslie.SetLowerFastRate(fValue); break;
    case kHornSlowRate: leslie.SetUpperSlowRate(fValue); break;
    case kDrumSlowRate: leslie.SetLowerSlowRate(fValue); break;
    // Speeding up and slowing down have separate times for each rotor. The drum starts at 4.8 and
    // 4.2 seconds against the horn's 1.45 and 0.55, and its range reaches 20 seconds instead of 5.
    case kHornAcceleration: leslie.SetUpperAcceleration(fValue); break;
    case kHornDeceleration: leslie.SetUpperDeceleration(fValue); break;
    case kDrumAcceleration: leslie.SetLowerAcceleration(fValue); break;
    case kDrumDeceleration: leslie.SetLowerDeceleration(fValue); break;
    // Not the same setting as kMicAmpMod, which goes to SetHornAmpMod for both indices further
    // down.
    case kHornAmpMod: leslie.SetUpperAmpMod(fValue); break;
    case kHornAmpAngle: leslie.SetUpperAmpModAngle(fValue); break;
    case kDrumAmpMod: leslie.SetLowerAmpMod(fValue); break;
    case kDrumAmpAngle: leslie.SetLowerAmpModAngle(fValue); break;
    case kUpperMix: leslie.SetUpperWDMix(fValue); break;
    case kLowerMix: leslie.SetLowerWDMix(fValue); break;
    case kHornFrequency: leslie.SetHornFrequency(fValue); break;
    case kHornQ: leslie.SetHornQ(fValue); break;
    // The angle is set for each index separately, starting at 130 and 216, which are 86 apart.
    // Level, modulation and form are shared by both.
    case kMic0Angle: leslie.SetHornAngle(0, fValue); break;
    case kMic1Angle: leslie.SetHornAngle(1, fValue); break;
    // Only the frequency can be tuned; the second argument stays at 1.167 wherever the crossover
    // is.
    case kXover: leslie.SetXoverFrequency(fValue, 1.167f); break;
    // A continuous value picks one of two modes: 0 and 0.5 both give kTubes, and only the upper
    // limit of 1 gives kHornResponse.
    case kHornResponse: leslie.SetProcess(fValue < 1.0f ? CLeslie::kTubes : CLeslie::kHornResponse); break;
    }
    // Gives both indices the same value. No id has a case in both switches, so nothing handled
    // above is set again here.
    for (long i = 0; i < 2; ++i)
        switch (lIndex) {
        case kMicAmpMod: leslie.SetHornAmpMod(i, fValue); break;
        case kMicLevel: leslie.SetHornLevel(i, fValue); break;
        case kMicAmpForm: leslie.SetHornAmpForm(i, fValue); break;
        }
}
}

// The class sits in an unnamed namespace, so other source files make one through this function.
// The caller owns the returned object.
CPlugInShell* NewInstanceCLeslieShell() { return new CLeslieShell; }
