/*
 * Offers the organ's rotary speaker as a plug-in with stereo output. OnSetup creates the engine,
 * asks it whether measured impulse responses are available and chooses the matching set of
 * controls. After that, EngineChange carries single values to the engine, while ControlChange
 * keeps the enabled controls in line with the cabinet and microphone position. An open editor
 * fetches the rotors' state through the property methods, prompted by UserIdle, and keeps
 * processing alive so that the rotors go on turning.
 */
#include "effects/EffectProperties.h"
#include "framework/PlugInShell.h"
#include "instruments/organ/rotary/LeslieFX.h"
#include "params/CTRLMenu.h"
#include "platform/FileTools.h"

inline namespace vxdsp {

namespace {
// The controllers use IDs 1 to 14; kNumParams is set by hand to 19 and does not follow from the
// last entry.
enum ERotorParam : long {
    kSpeed = 1, kCabinet, kDeflector, kMotor, kFastRate, kAccDecScale, kMicDistance, kMicAngle, kMicPosition, kHornMic,
    kHornWidth, kDrumMic, kDrumWidth, kBalance, kNumParams = 19
};
} // namespace
using RotorCabinet::kRotorState;

// The deflector's menu values run against intuition: On is 0 and Off is 1. EngineChange relies on
// this when it works out the horn mode.
static constexpr TParamRow kParams[] = {
    { kSpeed,       EParamKind::Menu,   "Rotor Speed",     "Rotor Speed",   "", 0, 0,   0,   0,    "%f", { .menu = { { "Slow" }, { "Brake" }, { "Fast" } } } },
    { kDeflector,   EParamKind::Menu,   "Horn Deflector",  "Deflector",     "", 0, 0,   0,   0,    "%f", { .flags = CCTRLController::kFlagSwitch, .menu = { { "Off", 1 }, { "On", 0 } } } },
    { kMotor,       EParamKind::Menu,   "Motor Control",   "Motor Control", "", 0, 0,   0,   0,    "%f", { .menu = { { "Normal" }, { "Inv" }, { "910" }, { "Sync" } } } },
    { kFastRate,    EParamKind::Linear, "Rotor Fast Rate", "Fst Rt",        "", 0, 8,   160, 6.2f },
    { kAccDecScale, EParamKind::Linear, "Acc/Dec Scale",   "A/DScl",        "", 0, 4,   80,  1 },
    { kMicDistance, EParamKind::Linear, "Mic Distance",    "Mic Dist.",     "", 0, 1,   100, 0.6f },
    { kMicAngle,    EParamKind::Linear, "Mic Angle",       "Mic Angle",     "", 0, 180, 18,  120 },
};

// Shared by the horn and the drum, so the order here fixes the number both microphone setters
// receive.
static constexpr TParamEntry kMics[] = { { "Dynamic" }, { "Condenser" }, { "Mid-Side Mic" } };
// Menu values are independent of their place in the list: the first cabinet has the value 20,
// which is also the default, and the second entry is a mere separator. The balance runs from 100
// down to 0, so its fader works in reverse.
static constexpr TParamRow kMeasuredParams[] = {
    { kCabinet,     EParamKind::Menu,   "Cabinet",           "Cabinet",    "",  0,   0, 0,   20, "%f", { .menu = { { "Real Cabinet", 20 }, { "-", 0 }, { "Wood", 1 }, { "Proline", 2 }, { "Single", 3 }, { "Split", 4 }, { "Wood & Horn IR", 5 }, { "Proline & Horn IR", 6 }, { "Split & Horn IR", 7 } } } },
    { kMicPosition, EParamKind::Menu,   "Mic Position",      "MicPos",     "",  0,   0, 0,   0,  "%f", { .menu = { { "Front" }, { "Rear" } } } },
    { kHornMic,     EParamKind::Menu,   "Horn Mic",          "HrnMd",      "",  0,   0, 0,   0,  "%f", { .sharedMenu = kMics } },
    { kHornWidth,   EParamKind::Linear, "Horn Stereo Width", "Horn Width", "",  0,   2, 200, 1 },
    { kDrumMic,     EParamKind::Menu,   "Drum Mic",          "DrnMd",      "",  0,   0, 0,   0,  "%f", { .sharedMenu = kMics } },
    { kDrumWidth,   EParamKind::Linear, "Drum Stereo Width", "Drum Width", "",  0,   2, 200, 1 },
    { kBalance,     EParamKind::Linear, "Balance",           "Bal",        "%", 100, 0, 100, 50 },
};
// If the measured impulse responses are missing
static constexpr TParamRow kModelParams[] = {
    { kCabinet,     EParamKind::Menu, "Cabinet",           "Cabinet",    "",  0, 0, 0, 1, "%f", { .menu = { { "Wood", 1 }, { "Proline", 2 }, { "Single", 3 }, { "Split", 4 }, { "Wood & Horn IR", 5 }, { "Proline & Horn IR", 6 }, { "Split & Horn IR", 7 } } } },
    { kMicPosition, EParamKind::Fix,  "Mic Position",      "MicPos",     "",  0, 0, 0, 0 },
    { kHornMic,     EParamKind::Fix,  "Horn Mic",          "HrnMd",      "",  0, 0, 0, 0 },
    { kHornWidth,   EParamKind::Fix,  "Horn Stereo Width", "Horn Width", "",  0, 0, 0, 1 },
    { kDrumMic,     EParamKind::Fix,  "Drum Mic",          "DrnMd",      "",  0, 0, 0, 0 },
    { kDrumWidth,   EParamKind::Fix,  "Drum Stereo Width", "Drum Width", "",  0, 0, 0, 1 },
    { kBalance,     EParamKind::Fix,  "Balance",           "Bal",        "%", 0, 0, 0, 50 },
};

namespace {
// The organ's rotary speaker for any track
class CRotorShell final : public CPlugInShell
{
public:
    CRotorShell() : CPlugInShell("Rotor Cabinet", "Rotor", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(230), kHasEditor, s_pModulationPath, nullptr);
        m_pWhat = "rotary speaker of an organ";
    }

    long GetNumControllers() const override { return kNumParams; }
    short GetCurrentSettingsVersion() override { return 2; }
    // Settings saved as version 1 still load beside the current version 2.
    bool CheckSettingVersion(short sVersion) override { return sVersion == 1 || sVersion == 2; }
    bool SupportsEditorViewControllers() override { return true; }
    tIOConfig const* const* GetIOConfigList() const override { return s_aptIntoStereo; }
    std::vector<int> GetMostImportantParameterIDs() override
    {
        // Before OnSetup has made the engine, HasResponses is false and the speed alone is
        // reported.
        return HasResponses() ? std::vector<int>{ kSpeed, kBalance } : std::vector<int>{ kSpeed };
    }

    long OnSetup() override
    {
        // The engine is created with two outputs, so other layouts are turned away before anything
        // is allocated.
        if (NumOutputChannels() != 2)
            return kErrLayout;
        NeedFiles(2); // the responses of the horn and the drum
        // Must exist before the tables are chosen: HasResponses is false without an engine, and
        // the modelled set would be taken even with the files present.
        m_pFX = std::make_unique<CLeslieFX>(GetMaxFrames(), GetSampleRate(), NumInputChannels(), 2);
        AddControllers(kParams);
        // Both tables define the same seven IDs, so the other methods can read the microphone
        // position or width in either case. Without responses those become fixed values and the
        // cabinet defaults to 1 instead of 20.
        AddControllers(HasResponses() ? std::span<TParamRow const>(kMeasuredParams) : kModelParams);
        // The index counts menu entries, not values. The test is needed because the modelled menu
        // has no separator, and its entry 1 is a real cabinet.
        if (HasResponses())
            static_cast<CCTRLMenu*>(GetController(kCabinet))->EnableSelection(1, false, false); // the separator
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void ControlChange(long lIndex) override;
    void EngineChange(long lIndex, float fValue) override;
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }
    void OnTickleMemory() override { m_pFX->TickleMemory(); }

    // The editor shows the rotors as they turn, also without sound
    void const* GetPropertyInfo(void const* pID) override
    {
        // The rotor state is answered here and other properties go to the base class;
        // OnGetProperty makes the same split, so both must know the same IDs.
        return VXPropertyIDCpp(pID).GetMainID() == kRotorState
                   ? static_cast<void const*>(VXPlugInUserDataCpp_PropertyInfo(false, true))
                   : CPlugInShell::GetPropertyInfo(pID);
    }
    void const* OnGetProperty(void const* pID) override
    {
        if (VXPropertyIDCpp(pID).GetMainID() != kRotorState)
            return CPlugInShell::OnGetProperty(pID);
        // Takes the rotors' state from the engine at the moment of asking, so the editor sees
        // where they are now.
        const CLeslie::TRotorState state = m_pFX->GetLeslie().RotorState();
        return VXPlugInUserDataCpp_Data(&state, sizeof state);
    }
    // Sends no data, just word that the state has changed; a listener then reads it through
    // OnGetProperty.
    void UserIdle() override { BroadcastPropertyChange(MakePropertyID(kRotorState), nullptr, false); }
    void PlugInUserDidConnect(long long, bool bIsUserInterface) override
    {
        // Only an editor needs rotors that turn in silence; other users leave the processing mode
        // as it is.
        if (bIsUserInterface)
            SetNeedPermanentProcess(true);
    }
    void PlugInUserWillDisconnect(long long llUser, bool bIsUserInterface) override
    {
        if (bIsUserInterface)
            SetNeedPermanentProcess(false);
        CPlugInShell::PlugInUserWillDisconnect(llUser, bIsUserInterface);
    }

private:
    // The test of m_pFX comes first because the question may be asked before OnSetup.
    bool HasResponses() const { return m_pFX && m_pFX->GetLeslie().HasResponses(); }

    std::unique_ptr<CLeslieFX> m_pFX;
};
} // namespace

// Measured cabinets have other microphone settings than modelled ones
void CRotorShell::ControlChange(long lIndex)
{
    // Other controls have no influence on which settings apply, so they cause no update of the
    // editor.
    if (lIndex != kCabinet && lIndex != kMicPosition)
        return;
    // Reads the cabinet's current value, as the call may have come from the microphone position.
    const bool bMeasured = CLeslie::IsDynIRCabinet(long(CtrlValue(kCabinet)));
    for (long l : { kMicDistance, kMicAngle })
        SetControllerEnabled(l, !bMeasured);
    for (long l : { kMicPosition, kHornMic, kHornWidth, kDrumMic, kDrumWidth })
        SetControllerEnabled(l, bMeasured);
    // With a modelled cabinet the deflector is always available. With a measured one it needs the
    // rear position, since the front one ignores it in EngineChange.
    SetControllerEnabled(kDeflector, !bMeasured || CtrlValue(kMicPosition) != 0.0f);
    // Sent after the last change of state, so one notice covers all of them.
    AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
}

// Passes one changed value on to the rotor engine. Menu controls deliver their menu value, so the
// measured cabinet arrives as 20 and not as 0.
void CRotorShell::EngineChange(long lIndex, float fValue)
{
    CLeslie& leslie = m_pFX->GetLeslie();
    switch (lIndex) {
    case kSpeed: leslie.SetSpeed(fValue); break;
    case kCabinet: leslie.SetCabinetType(long(fValue)); break;
    case kDeflector: leslie.SetHornType(long(fValue)); break;
    case kMotor: leslie.SetRotorMode(long(fValue)); break;
    // A rate of 6.2 becomes 6.262 for the upper rotor and 6.138 for the lower one, so they slowly
    // drift against each other.
    case kFastRate: // the motors are never quite alike
        leslie.SetUpperFastRate(1.01f * fValue);
        leslie.SetLowerFastRate(0.99f * fValue);
        break;
    case kAccDecScale: leslie.SetAccDecScale(fValue); break;
    case kMicDistance: leslie.SetMicDistance(fValue); break;
    case kMicAngle: leslie.SetMicAngle(fValue); break;
    case kHornMic: leslie.SetDynIRHornMicType(int(fValue)); break;
    case kHornWidth: leslie.SetDynIRHornStereoWidth(fValue); break;
    case kDrumMic: leslie.SetDynIRDrumMicType(int(fValue)); break;
    case kDrumWidth: leslie.SetDynIRDrumStereoWidth(fValue); break;
    case kBalance: leslie.SetDynIRBalance(fValue); break;
    }
    // The horn mode depends on two controls, so a change of either computes it again from both.
    // Front gives 0; rear gives 1 with the deflector On (value 0) and 2 with it Off (value 1). The
    // microphone position has no case above and takes effect here alone.
    if (lIndex == kDeflector || lIndex == kMicPosition) { // only the rear microphones hear the deflector
        const int iPosition = int(CtrlValue(kMicPosition));
        leslie.SetDynIRDrumMode(iPosition);
        leslie.SetDynIRHornMode(iPosition == 0 ? 0 : int(CtrlValue(kDeflector)) + 1);
    }
}
}

CPlugInShell* NewInstanceCRotorShell() { return new CRotorShell; }
