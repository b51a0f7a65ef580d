// The distortion of the pedal "Grit" on its own, to try it
#include "effects/distortion/ProconRat.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

namespace {
enum EProconRatParam : int { kDrive = 1, kTone, kOutput, kDiodesOnly, kMix, kNumParams };
} // namespace

// Drive, tone and output stay within the engine's wider limits, so its clamping doesn't act on
// them. As the drive starts at 0 dB, gains below 1 don't occur here.
static constexpr TParamRow kParams[] = {
    // index       kind                name               short        unit  min  max    positions preset format
    { kDrive,      EParamKind::Linear, "Drive",           "Drive",     "dB", 0,   70,    96,       6,     "%f", { .plus = true } },
    { kTone,       EParamKind::Log,    "Tone",            "Tone",      "Hz", 500, 20000, 119,      1000,  "%f", { .digits = -2 } },
    { kOutput,     EParamKind::Linear, "Output",          "Output",    "dB", -40, 20,    120,      0,     "%f", { .plus = true } },
    { kDiodesOnly, EParamKind::OnOff,  "Diode Clip Only", "DiodeOnly", "",   0,   0,     0,        0 },
    { kMix,        EParamKind::Linear, "Mix",             "Mix",       "",   0,   1,     1000,     1,     "%f", { .plus = true } },
};

namespace {
class CProconRatShell final : public CPlugInShell
{
public:
    CProconRatShell() : CPlugInShell(">>Proco Rat<<", "Proco Rat", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(330), 0, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "gritty distortion pedal";
    }
    // The indexes start at 1, so this is 6 for five parameters.
    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kDrive, kTone }; }

    long OnSetup() override
    {
        // With true the dry sound is as late as the wet one. A mix between 0 and 1 then adds the
        // two in step, where an offset would cancel some frequencies.
        m_pFX = std::make_unique<CProconRat>(GetSampleRate(), NumOutputChannels(), GetMaxFrames(), true);
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    // The latency belongs to the engine's oversampling, so it is 0 until OnSetup has created the
    // engine.
    long GetProcessDelay() override { return m_pFX ? m_pFX->GetProcessDelay() : 0; }
    void ControllerChange(CCTRLController*) override
    {
        // The engine takes these four together, so a change of any one sends them all, and the
        // amplifier is designed anew each time.
        m_pFX->Coefficients(CtrlValue(kDrive), CtrlValue(kTone), CtrlValue(kOutput), CtrlValue(kDiodesOnly));
        // SetMix doesn't clamp. The table's range of 0 to 1 is what keeps the dry share, 1 minus
        // the mix, from going negative.
        m_pFX->SetMix(CtrlValue(kMix));
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

private:
    std::unique_ptr<CProconRat> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCProconRatShell() { return new CProconRatShell; }
