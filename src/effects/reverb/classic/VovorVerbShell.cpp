// VovorVerb, and Cloister with fewer knobs
#include "effects/reverb/classic/ReverbBaseShell.h"
#include "effects/reverb/classic/VovorVerb.h"

inline namespace vxdsp {

namespace {
// Owns the reverb core that both plug-ins share and hands audio and resets straight to it. Neither
// forwarder tests m_pFX, so OnSetup of the derived class must have called MakeCore before either
// of them runs.
class CVovorBaseShell : public CReverbBaseShell
{
public:
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

protected:
    using CReverbBaseShell::CReverbBaseShell;

    // Reads the sample rate and channel counts at the moment of the call and replaces an earlier
    // core. EngineChange dereferences m_pFX too, so this has to come before the controllers send
    // any value.
    void MakeCore() { m_pFX = std::make_unique<CVovorVerb>(GetSampleRate(), NumInputChannels(), NumOutputChannels()); }
    // The gate is worked out by a static function of the core from reflectivity and sample rate
    // alone, so this does not depend on m_pFX.
    void ShowTail(float fReflectivity) { SetRegionGate(CVovorVerb::RegionGate(fReflectivity, m_fSampleRate)); }

    std::unique_ptr<CVovorVerb> m_pFX;
};

class CVovorVerbShell final : public CVovorBaseShell
{
    // Indices start at 1, so kNumParams is 14 for 13 parameters, and GetNumControllers counts the
    // unused index 0 as well.
    enum EParam : int {
        kMix = 1, kPreDelay, kReflectivity, kRoomSize, kHighCut, kLowCut, kDensity, kRate, kIntensity, kPhase, kDry,
        kWet, kModulation, kNumParams
    };
    // Each row carries its own index, so the rows may stand in another order than the enum. The
    // predelay scale breaks at 50 ms: 50 of its 125 positions cover the first 50 ms in steps of 1
    // ms, and the other 75 cover the remaining 150 ms in steps of 2 ms.
    static constexpr TParamRow kParams[] = {
        // index         kind                   name                 short       unit  min   max    positions preset format
        { kMix,          EParamKind::Linear,    "Mix",               "Mix",      "%",  0,    100,   100, 20,   "%f", { .flags = kHiddenMix } },
        { kDry,          EParamKind::Linear,    "Dry",               "Dry",      "%",  0,    100,   100, 80 },
        { kWet,          EParamKind::Linear,    "Wet",               "Wet",      "%",  0,    100,   100, 20 },
        { kModulation,   EParamKind::OnOff,     "Modulation On/Off", "ModOnOff", "",   0,    0,     0,   1 },
        { kPreDelay,     EParamKind::TwoLinear, "Predelay",          "Predel",   "ms", 0,    200,   125, 20,   "%f", { .breakValue = 50, .breakPosition = 50 } },
        { kReflectivity, EParamKind::Linear,    "Reflectivity",      "Reflect",  "%",  0,    100,   100, 20 },
        { kRoomSize,     EParamKind::Linear,    "Room Size",         "Size",     "",   10,   200,   95,  100 },
        { kHighCut,      EParamKind::Log,       "High Cut",          "HiCut",    "Hz", 1200, 12000, 119, 6000, "%f", { .digits = -2 } },
        { kLowCut,       EParamKind::Log,       "Low Cut",           "LoCut",    "Hz", 20,   6000,  119, 400,  "%f", { .digits = -2 } },
        { kDensity,      EParamKind::Linear,    "Density/Time",      "Density",  "%",  0,    100,   100, 100 },
        { kRate,         EParamKind::Log,       "Rate",              "Rate",     "Hz", 0.1f, 100,   100, 1,    "%f", { .digits = -2, .path = "Modulation" } },
        { kIntensity,    EParamKind::Linear,    "Intensity",         "Int",      "",   0,    1,     100, 0,    "%f", { .path = "Modulation" } },
        { kPhase,        EParamKind::Linear,    "Phase",             "Phs",      "°",  -180, 180,   36,  0,    "%f", { .path = "Modulation" } },
    };

public:
    CVovorVerbShell() : CVovorBaseShell("VovorVerb", nullptr, "AspVerb", 0)
    {
        SetPluginInfo(EPlugInID(150), kHasEditor, s_pReverbPath, nullptr);
        m_pWhat = "simple reverb";
    }

    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kRoomSize, kDry, kWet }; }
    // On a bus the direct sound is taken out here by setting Dry to 0, while Wet keeps its value.
    long SetControlsForBusUsage() override
    {
        SetParam(kDry, 0.0f);
        return 1;
    }

    long OnSetup() override
    {
        MakeCore();
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    // Handles what a control does besides changing the sound. Reflectivity therefore turns up
    // twice: here for the region gate, and in EngineChange for the core.
    void ControlChange(long lIndex) override
    {
        // Mix has no case in EngineChange. It reaches the core by way of the Dry and Wet controls,
        // which FollowMix is given.
        if (lIndex == kMix)
            FollowMix(kMix, kDry, kWet);
        else if (lIndex == kReflectivity)
            ShowTail(CtrlValue(kReflectivity));
    }
    void EngineChange(long lIndex, float fValue) override
    {
        // The mapping is spelled out because the names differ between shell and core, as with High
        // Cut, which drives kDamping. An index without a case, such as kMix, is ignored.
        switch (lIndex) {
        case kPreDelay: m_pFX->Coefficients(CVovorVerb::kPreDelay, fValue); break;
        case kReflectivity: m_pFX->Coefficients(CVovorVerb::kReflectivity, fValue); break;
        case kRoomSize: m_pFX->Coefficients(CVovorVerb::kRoomSize, fValue); break;
        case kHighCut: m_pFX->Coefficients(CVovorVerb::kDamping, fValue); break;
        case kLowCut: m_pFX->Coefficients(CVovorVerb::kLowCut, fValue); break;
        case kDensity: m_pFX->Coefficients(CVovorVerb::kDensity, fValue); break;
        case kRate: m_pFX->Coefficients(CVovorVerb::kRate, fValue); break;
        case kPhase: m_pFX->Coefficients(CVovorVerb::kPhase, fValue); break;
        case kDry: m_pFX->Coefficients(CVovorVerb::kDry, fValue); break;
        case kWet: m_pFX->Coefficients(CVovorVerb::kWet, fValue); break;
        // Either control needs the values of both, so fValue is not used. With Intensity at 0.4,
        // switching modulation off sends 0 and switching it on again sends 0.4, as the control
        // itself keeps its value.
        case kIntensity:
        case kModulation:
            m_pFX->Coefficients(CVovorVerb::kIntensity, CtrlValue(kModulation) > 0.0f ? CtrlValue(kIntensity) : 0.0f);
            break;
        }
    }

    // A tenth of a second in frames, 4800 at 48 kHz, for going into bypass as well as for leaving
    // it.
    long OnSetBypass() override { return long(0.1f * m_fSampleRate); }
    long OnClrBypass() override { return long(0.1f * m_fSampleRate); }
};

class CCloisterShell final : public CVovorBaseShell
{
    enum EParam : int { kMix = 1, kPreDelay, kReflectivity, kRoomSize, kDensity, kNumParams };
    static constexpr TParamRow kParams[] = {
        // index         kind                   name            short     unit  min max  positions preset format
        { kMix,          EParamKind::Linear,    "Mix",          "Mix",    "%",  0,  100, 100, 20 },
        { kPreDelay,     EParamKind::TwoLinear, "Pre Delay",    "PreDel", "ms", 0,  200, 125, 20,  "%f", { .breakValue = 50, .breakPosition = 50 } },
        { kReflectivity, EParamKind::Linear,    "Reflectivity", "Reflct", "%",  0,  100, 100, 20 },
        { kRoomSize,     EParamKind::Linear,    "Room Size",    "Size",   "",   10, 200, 95,  100 },
        { kDensity,      EParamKind::Linear,    "Density/Time", "DnTime", "%",  0,  100, 4,   100 },
    };
    // Must list the coefficients in the order of EParam, since EngineChange looks them up with the
    // index less one: kDensity is 5 and finds the fifth entry. A new parameter needs an entry at
    // the matching place.
    static constexpr CVovorVerb::ECoefficient kCoefficients[] = { CVovorVerb::kMix, CVovorVerb::kPreDelay,
                                                                  CVovorVerb::kReflectivity, CVovorVerb::kRoomSize,
                                                                  CVovorVerb::kDensity };

public:
    CCloisterShell() : CVovorBaseShell("Cloister", nullptr, nullptr, 0)
    {
        SetPluginInfo(EPlugInID(192), kHasEditor | kLegacy, s_pLegacyPath, nullptr);
        m_pWhat = "simple reverb with few controls";
    }

    long GetNumControllers() const override { return kNumParams; }
    // There is no Dry control here, so Mix goes fully to the reverb instead.
    long SetControlsForBusUsage() override
    {
        SetParam(kMix, 100.0f);
        return 1;
    }

    long OnSetup() override
    {
        MakeCore();
        // These two have no control in this plug-in, so they are set once, directly in the new
        // core. EngineChange never touches them afterwards.
        m_pFX->Coefficients(CVovorVerb::kDamping, 2500.0f);
        m_pFX->Coefficients(CVovorVerb::kLowCut, 300.0f);
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    // Mix needs no handling here, as it goes to the core as a coefficient of its own.
    void ControlChange(long lIndex) override
    {
        if (lIndex == kReflectivity)
            ShowTail(CtrlValue(kReflectivity));
    }
    // Valid for indices 1 to 5 only; anything else would read outside the table.
    void EngineChange(long lIndex, float fValue) override { m_pFX->Coefficients(kCoefficients[lIndex - 1], fValue); }
    void OnTickleMemory() override { m_pFX->TickleMemory(); }
};
} // namespace
}

// The shell classes are in an unnamed namespace, so other files can create them only through these
// two functions. Nothing here keeps the new object.
CPlugInShell* NewInstanceCVovorVerbShell() { return new CVovorVerbShell; }
CPlugInShell* NewInstanceCCloisterShell() { return new CCloisterShell; }
