// Tells the host where a fader should stand
#include "dsp/Units.h"
#include "effects/mastering/AutoGain.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

using C = CCTRLController;

namespace {
enum EAutoGainParam : int {
    kPosition = 1,
    kRange,
    kCeiling,
    kGainAttack,
    kGainRelease,
    kAttack,
    kRelease,
    kHold,
    kNumParams
};
} // namespace

static constexpr TParamMore kOfHost = { .flags = C::kFlagTakenOver | C::kFlagUnrestricted };
// The time presets equal the initial values in CAutoGain, and 0.75 is also its first position. The
// ceiling differs: -6 dB becomes a target of about 0.5, where CAutoGain starts with 1.
static constexpr TParamRow kParams[] = {
    // index        kind                name              short       unit  min   max    positions preset format
    { kPosition,    EParamKind::Linear, "GainPos",        "GainPos",  "",   0,    1,     1000,     0.75f, "%f", kOfHost },
    { kRange,       EParamKind::Linear, "GainRange",      "Range",    "dB", 0,    200,   400,      60,    "%f", kOfHost },
    { kCeiling,     EParamKind::Linear, "GainCeil",       "GainCeil", "dB", -24,  6,     30,       -6,    "%f", kOfHost },
    { kGainAttack,  EParamKind::Linear, "GainPosAttack",  "GainPosA", "ms", 2000, 20000, 18,       16000, "%f", kOfHost },
    { kGainRelease, EParamKind::Linear, "GainPosRelease", "GainPosR", "ms", 2000, 20000, 18,       6000,  "%f", kOfHost },
    { kAttack,      EParamKind::Linear, "SignalAttack",   "Attack",   "ms", 50,   500,   55,       50,    "%f", kOfHost },
    { kRelease,     EParamKind::Linear, "SignalRelease",  "Release",  "ms", 1000, 20000, 19,       6000,  "%f", kOfHost },
    { kHold,        EParamKind::Linear, "TrHoldTime",     "TrHold",   "ms", 100,  10000, 99,       1000,  "%f", kOfHost },
};

namespace {
// Settings go to the processor through EngineChange, and the fader position comes back the other
// way in OnIdle.
class CAutoGainShell final : public CPlugInShell
{
public:
    CAutoGainShell() : CPlugInShell("Auto Gain Control", nullptr, nullptr, 0)
    {
        SetPluginInfo(EPlugInID(271), kNotOffered, s_pUtilityPath, nullptr);
        m_pWhat = "tells where a fader keeps the level even";
    }
    long GetNumControllers() const override { return kNumParams; }

    long OnSetup() override
    {
        // The processor has to exist before the controls get values, because EngineChange uses
        // m_pFX without a test.
        m_pFX = std::make_unique<CAutoGain>(GetSampleRate(), NumOutputChannels());
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void EngineChange(long lIndex, float fValue) override
    {
        // kPosition and kRange have no case: the position is a result of the processor, and the
        // range isn't passed on to it.
        switch (lIndex) {
        // The control is in dB, but the processor compares linear peaks.
        case kCeiling: m_pFX->SetTarget(GainFromDb(fValue)); break;
        case kGainAttack: m_pFX->SetGainAttack(fValue); break;
        case kGainRelease: m_pFX->SetGainRelease(fValue); break;
        case kAttack: m_pFX->SetEnvAttack(fValue); break;
        case kRelease: m_pFX->SetEnvRelease(fValue); break;
        case kHold: m_pFX->SetTrHoldTime(fValue); break;
        }
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    // Clears the envelope and the transients but keeps the position, so the fader doesn't jump on
    // a reset.
    void OnReset() override { m_pFX->Reset(); }

    void OnIdle() override
    {
        // Move may have run several times since the last idle call; only the latest position is
        // passed on. The controller takes it before the callback, so a host that reads it there
        // gets the new value.
        GetController(kPosition)->SetValue(m_pFX->GetGainPosition());
        AutomationCallback(kPosition, kHintTakeOver, -1, kSourceLibrary);
    }

private:
    std::unique_ptr<CAutoGain> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCAutoGainShell() { return new CAutoGainShell; }
