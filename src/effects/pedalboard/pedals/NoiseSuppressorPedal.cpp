// A noise gate that closes while only hum is left
#include "effects/dynamics/AutoNoiseGateFX.h"
#include "effects/pedalboard/StompBoxBaseShell.h"
#include "params/LinkRules.h"

// Wraps a noise gate that can find its own threshold. Knob changes go to the gate through
// PedalChange, while during learning the flow turns round and OnIdle copies the gate's threshold
// back to the knob. SubclassSetup creates the gate that the other methods use without checking for
// null.
inline namespace vxdsp {

using C = CCTRLController;

namespace {
enum ENoiseSuppressorParam : int { kThreshold = 2, kLearn, kRelease };
} // namespace

// Learn reads "Learn" at 0, when the gate is not learning, and shows the dash at 1, while it is.
static constexpr TParamRow kParams[] = {
    // index      kind                name            short      unit  min   max positions preset format
    { kThreshold, EParamKind::Linear, "Threshold",    "Thrsh",   "dB", -100, 0,  100,      -30 },
    { kLearn,     EParamKind::Menu,   "Learn",        "Learn",   "",   0,    0,  0,        0,     "%f", { .menu = { { "Learn" }, { "\u2013" } } } },
    { kRelease,   EParamKind::Menu,   "Release Mode", "Release", "",   0,    0,  0,        2,     "%f", { .menu = { { "Fast" }, { "Slow" }, { "Auto" } } } },
};

namespace {
class StompBoxNoiseSuppressor final : public CStompBoxBaseShell
{
public:
    explicit StompBoxNoiseSuppressor(bool bStandAlone) : CStompBoxBaseShell(eSBBaseTypeNoiseSuppressor, bStandAlone) {}

    long SubclassSetup() override
    {
        m_pGate = std::make_unique<AutoNoiseGateFX>(GetSampleRate(), NumInputChannels(), NumOutputChannels(), 512);
        AddPedalState();
        AddControllers(kParams);
        // The rule takes the Learn controller, so it can only be made after AddControllers.
        NewDependency(std::make_unique<CDEPAutoOff>(this, GetController(kLearn), 0.0f, true));
        return 0;
    }
    // The Release menu's position is cast straight to the gate's mode, so the order of the menu
    // entries must match that enum; the preset of 2 is Auto.
    void PedalChange(long lIndex, float fValue) override
    {
        if (lIndex == kThreshold)
            m_pGate->SetThreshold(fValue);
        else if (lIndex == kLearn)
            fValue != 0.0f ? m_pGate->StartLearnMode() : m_pGate->StopLearnMode();
        else
            m_pGate->SetReleaseMode(FX::AutoNoiseGate::ReleaseMode(long(fValue)));
    }
    void SubclassExecute(TProcessInfo* pInfo) override { m_pGate->Process(*pInfo); }
    void OnReset() override { m_pGate->Reset(); }

    // While it learns, the knob shows the learned threshold
    void OnIdle() override
    {
        // Outside learning the knob is left alone, since then it is the knob that sets the gate.
        if (CtrlValue(kLearn) == 1.0f)
            GetController(kThreshold)->SetValue(m_pGate->GetThreshold());
    }

private:
    std::unique_ptr<FX::AutoNoiseGate> m_pGate;
};
} // namespace
}

VXDSP_PEDAL_FOR_BOARDS(StompBoxNoiseSuppressor)
