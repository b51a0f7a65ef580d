/*
 * Presents the spreader as a plug-in: it describes the parameters, builds the effect for the
 * current sample rate and channel counts, and hands values, audio and resets on to it. Three
 * parameters come from a table of linear ranges, while the rate has a list of its own values.
 */
#include "effects/modulation/ModulationBaseShell.h"
#include "effects/modulation/Spreader.h"
#include "params/ScaleControllers.h"

inline namespace vxdsp {

// The ids begin at 1, so the highest one plus 1 makes 5.
static constexpr int kNumParams = CSpreader::kMix + 1;

static constexpr TParamRow kParams[] = {
    // index                    kind                name             short      unit       min max  positions preset
    { CSpreader::kIntensity,    EParamKind::Linear, "LFO Intensity", "LFO Int", "%",       0,  100, 100, 20 },
    { CSpreader::kChannelDelay, EParamKind::Linear, "Channel Delay", "ChaDel",  "Samples", 0,  250, 250, 0 },
    { CSpreader::kMix,          EParamKind::Linear, "Mix",           "Mix",     "%",       0,  100, 100, 100 },
};

namespace {
class CSpreaderShell final : public CModulationBaseShell
{
public:
    CSpreaderShell() : CModulationBaseShell("Spreader", "Spreader", EPlugInID(258), CSpreader::kMix)
    {
        m_pWhat = "wider stereo, with a touch of chorus";
    }

    long GetNumControllers() const override { return kNumParams; }
    tIOConfig const* const* GetIOConfigList() const override { return s_aptMonoToStereo; }
    std::vector<int> GetMostImportantParameterIDs() override
    {
        return { CSpreader::kRate, CSpreader::kIntensity, CSpreader::kMix };
    }

    long OnSetup() override
    {
        // The effect comes first, because EngineChange uses m_pFX without a check and a
        // controller's value must find it there.
        m_pFX = std::make_unique<CSpreader>(GetSampleRate(), NumInputChannels(), NumOutputChannels());
        AddControllers(kParams);
        AddController(CSpreader::kRate, 1.0f, MakeRates());
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void EngineChange(long lIndex, float fValue) override { m_pFX->Coefficients(lIndex, fValue); }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

private:
    std::unique_ptr<CCTRLController> MakeRates() // 0.25 to 25 Hz, closer together at the lower end
    {
        std::vector<float> vRates;
        // Equal steps of i give rising rates with growing gaps: 200 gives 0.25 Hz, 199 gives
        // 0.2525, 21 gives 22.68 and 20 gives 25. i = 100 gives exactly the default of 1 Hz.
        for (int i = 200; i >= 20; --i)
            vRates.push_back(10000.0f / float(i * i));
        return std::make_unique<CCTRLTable>("LFO Rate", "LFO Rte", "Hz", long(vRates.size()) - 1, this, false, "%2.3f",
                                            vRates, GetSampleRate());
    }

    std::unique_ptr<CSpreader> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCSpreaderShell() { return new CSpreaderShell; }
