/*
 * Offers the noise remover as a plug-in with six controllers. OnSetup builds the engine for the
 * sample rate and channel count, then adds the controllers and sets their defaults.
 * ControllerChange passes their values to the engine, and OnExecute hands it the audio. These two
 * and OnReset use the engine without a check, so OnSetup has to succeed first.
 */
#include "effects/mastering/Denoise.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

namespace {
enum EDenoiseParam : int {
    // Indices start at 1, so kNumParams is 7 for six rows.
    kThreshold = 1, kReduce, kNoiseType, kFreqSmoothing, kTimeSmoothing, kTransition, kNumParams
};
} // namespace

static constexpr TParamRow kParams[] = {
    // index          kind                name              short     unit  min   max   positions preset format
    { kThreshold,     EParamKind::Linear, "Threshold",      "Thrshd", "dB", -100, 0,    100, -60,  "%f", { .plus = true } },
    { kReduce,        EParamKind::Linear, "Reduce",         "Reduce", "dB", -100, 0,    100, -100, "%f", { .plus = true } },
    { kNoiseType,     EParamKind::Linear, "Noise Type",     "Type",   "",   -1,   1,    100, 0 },
    { kFreqSmoothing, EParamKind::Linear, "Freq Smoothing", "FrSmth", "Hz", 0,    1000, 100, 0 },
    { kTimeSmoothing, EParamKind::Linear, "Time Smoothing", "TmSmth", "ms", 0,    1000, 100, 0 },
    { kTransition,    EParamKind::Log,    "Transition",     "Trans.", "",   0.1f, 100,  100, 1,    "%f", { .digits = -2 } },
};

namespace {
class CDenoiseShell final : public CPlugInShell
{
public:
    CDenoiseShell() : CPlugInShell("Denoiser", "Dnoise", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(195), kHasEditor, s_pLegacyPath, nullptr);
        m_pWhat = "removes hiss, hum and other steady noise";
    }

    long GetNumControllers() const override { return kNumParams; }
    // A constant, so it can be asked before OnSetup has made the engine.
    long GetProcessDelay() override { return CDenoise::kFrame; }
    long OnSetup() override
    {
        // CDenoise takes a single count for its inputs and outputs.
        if (NumInputChannels() != NumOutputChannels())
            return kErrChannelCounts;
        m_pFX = std::make_unique<CDenoise>(GetSampleRate(), NumInputChannels());
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        SetRegionGate(m_pFX->RegionGate());
        return 0;
    }
    void ControllerChange(CCTRLController*) override
    {
        // Any change recomputes everything from all six values. The returned status is dropped;
        // the ranges in kParams lie within the limits that Coefficients clamps to, such as 0.1 to
        // 100 against 0 to 1000 for the transition.
        m_pFX->Coefficients({ .m_fThreshold = CtrlValue(kThreshold),
                              .m_fReduction = CtrlValue(kReduce),
                              .m_fSlope = CtrlValue(kNoiseType),
                              .m_fFreqSmoothing = CtrlValue(kFreqSmoothing),
                              .m_fTimeSmoothing = CtrlValue(kTimeSmoothing),
                              .m_fTransition = CtrlValue(kTransition) });
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    // The transform has a fixed length, and the threshold applies to single bins
    unsigned GetPeculiarities() const override { return kMeasuresInFrames; }
    void OnReset() override { m_pFX->Reset(); }

private:
    std::unique_ptr<CDenoise> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCDenoiseShell() { return new CDenoiseShell; }
