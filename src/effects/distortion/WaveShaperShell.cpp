/*
 * Wraps CWaveShaper as a plug-in with a table of parameters. OnSetup creates the engine and then
 * the controllers; after that, EngineChange translates each parameter value into a call of the
 * shaper, and OnExecute hands it the buffers of the current block and runs it. The oversampling
 * parameter also decides the delay that the plug-in reports, so a change of it is announced
 * separately in ControlChange.
 */
#include "effects/distortion/WaveShaper.h"
#include "effects/distortion/WaveShaperTypes.h"
#include "framework/PlugInShell.h"
#include "platform/VectorDSP.h"

inline namespace vxdsp {

namespace {
// Numbering starts at 1, so kNumParams is 10 although the table has nine rows. The values link the
// rows of kParams with the cases in EngineChange.
enum EWaveShaperParam : int {
    kType = 1, kInputScale, kRefLevel, kShape, kDry, kWet, kOversampling, kOptimizedCore, kLevelCompensation, kNumParams
};
} // namespace

static constexpr TParamRow kParams[] = {
    // index              kind                name                  short       unit min max positions preset format
    { kType,              EParamKind::Menu,   "Type",               "Type",     "",  0,  0,   0,   0,     "%f", { .softMute = true, .sharedMenu = kWaveShaperTypes } },
    { kInputScale,        EParamKind::Linear, "Input Scale",        "InScale",  "",  -1, 1,   200, 0 },
    { kRefLevel,          EParamKind::Linear, "Ref Level",          "RefLevel", "",  -1, 1,   200, 0.05f },
    { kShape,             EParamKind::Linear, "Shape",              "Shape",    "",  -1, 1,   200, 0 },
    { kDry,               EParamKind::Linear, "Dry",                "Dry",      "",  0,  100, 100, 0 },
    { kWet,               EParamKind::Linear, "Wet",                "Wet",      "",  0,  100, 100, 100 },
    { kOversampling,      EParamKind::Menu,   "Oversampling",       "OV",       "",  0,  0,   0,   2,     "%f", kOversamplingSwitch },
    { kOptimizedCore,     EParamKind::OnOff,  "Optimized Core",     "Opt",      "",  0,  0,   0,   0 }, // does nothing
    { kLevelCompensation, EParamKind::Linear, "Level Compensation", "LevComp",  "",  0,  1,   100, 1 },
};

namespace {
class CWaveShaperShell final : public CPlugInShell
{
public:
    CWaveShaperShell() : CPlugInShell("WaveShaper", "WaveShaper", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(336), kHasEditor, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "distortion by one of 18 curves";
    }

    tIOConfig const* const* GetIOConfigList() const override { return s_aptMonoToStereo; }
    long GetNumControllers() const override { return kNumParams; }
    // Has to agree with CWaveShaper::GetLatency. It does so because the shell leaves
    // SetKeepsLatency alone, which makes oversampling the sole source of latency: a menu value of
    // 2 gives 5 samples, 1 gives none.
    long GetProcessDelay() override { return CtrlValue(kOversampling) > 1.0f ? CWaveShaper::kLatency : 0; }

    long OnSetup() override
    {
        // The shaper is constructed with a reference to the process data, so that comes first.
        // Both exist before the defaults are set, so that an EngineChange caused by this finds its
        // engine.
        m_pProcData = std::make_unique<CProcData>(GetMaxFrames(), GetSampleRate(), 32.0f / 44000.0f);
        m_pShaper = std::make_unique<CWaveShaper>(*m_pProcData);
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }

    void ControlChange(long lIndex) override
    {
        if (lIndex == kOversampling)
            SetProcessDelayChanged();
    }
    void EngineChange(long lIndex, float fValue) override
    {
        switch (lIndex) {
        // The nameless last menu entry has the value -1. Raised to 0 it selects kOff; passed on as
        // -1, SetType would ignore it and the previous curve would go on playing.
        case kType: m_pShaper->SetType(CWaveShaper::eWSType(std::max(fValue, 0.0f))); break;
        case kInputScale: m_pShaper->SetInputScale(fValue); break;
        case kRefLevel: m_pShaper->SetReferenceLevel(fValue); break;
        case kShape: m_pShaper->SetShape(fValue); break;
        // Dry and wet are percentages here and factors in the engine: 50 becomes 0.5.
        case kDry: m_pShaper->SetDryScale(0.01f * fValue); break;
        case kWet: m_pShaper->SetWetScale(0.01f * fValue); break;
        case kOversampling: m_pShaper->SetOversampling(long(fValue)); break;
        case kLevelCompensation: m_pShaper->SetLevelCompAmount(fValue); break;
        }
    }
    void OnExecute(TProcessInfo* pInfo) override
    {
        m_pProcData->BeginBlock(pInfo->m_lFrames, pInfo->m_lPosition);
        // Counts inputs, not outputs: setting a second output would switch the shaper to stereo.
        // With mono in and stereo out it therefore shapes one channel, and the result is copied to
        // the other side once Process has run.
        for (long c = 0; c < NumInputChannels(); ++c) {
            m_pShaper->SetInput(c, pInfo->m_ppInputs[c]);
            m_pShaper->SetOutput(c, pInfo->m_ppOutputs[c]);
        }
        m_pShaper->Process();
        if (NumOutputChannels() > NumInputChannels())
            Vec::Copy(pInfo->m_ppOutputs[0], pInfo->m_ppOutputs[1], Vec::TLen(pInfo->m_lFrames));
    }
    void OnReset() override { m_pShaper->Reset(); }

private:
    // Declared before the shaper and thus destroyed after it, since the shaper was built on this
    // object.
    std::unique_ptr<CProcData> m_pProcData;
    std::unique_ptr<CWaveShaper> m_pShaper;
};
} // namespace
}

CPlugInShell* NewInstanceCWaveShaperShell() { return new CWaveShaperShell; }
