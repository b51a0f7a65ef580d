// The tone section of the amplifiers on its own, to try its models
#include "effects/amps/ModelEQ.h"
#include "framework/PlugInShell.h"
#include "params/CTRLMenu.h"
#include "platform/VectorDSP.h"

// Makes the tone section a plug-in of its own, with one controller for each of its parameters.
// EngineChange scales the knobs to the ranges that CModelEQ expects and recalculates the filters
// at once. OnExecute hands over the host's buffers anew for each block, and with one input and two
// outputs it feeds both channels from that input.
inline namespace vxdsp {

// Each controller has the number of its parameter plus one, which leaves 0 without a row.
// EngineChange takes the one off again.
static constexpr TParamRow kParams[] = {
    // index                      kind                name               short            unit min max positions preset
    { 1 + CModelEQ::kModel,       EParamKind::Menu,   "Model",           "Model",         "",  0,  0,  0,        0, "%f",
        { .menu = { { "JMP1" }, { "VOX" }, { "JTM" }, { "ProReverb" }, { "MBBass400" }, { "SVT" }, { "SVTPRO" }, { "U5" }, { "TNK4" },
            { "Eden" }, { "GK200MB" }, { "ProReverb2" }, { "Chieftain" }, { "B15" }, { "VH4" } } } },
    { 1 + CModelEQ::kLow,         EParamKind::Linear, "Low",             "Low",           "",  0,  10, 100,      5 },
    { 1 + CModelEQ::kLowMid,      EParamKind::Linear, "Low-Mid",         "LowMid",        "",  0,  10, 100,      5 },
    { 1 + CModelEQ::kLowMidFreq,  EParamKind::Linear, "Low-Mid Freq",    "LowMidFreq",    "",  0,  10, 100,      5 },
    { 1 + CModelEQ::kMid,         EParamKind::Linear, "Mid",             "Mid",           "",  0,  10, 100,      5 },
    { 1 + CModelEQ::kMidSwitch,   EParamKind::Linear, "Mid Freq Switch", "MidFreqSwitch", "",  0,  4,  4,        1 },
    { 1 + CModelEQ::kMidFreq,     EParamKind::Linear, "Mid Freq",        "Mid Freq",      "",  0,  10, 100,      5 },
    { 1 + CModelEQ::kMidQ,        EParamKind::Linear, "Mid Q",           "MidQ",          "",  0,  10, 100,      5 },
    { 1 + CModelEQ::kHighMid,     EParamKind::Linear, "High-Mid",        "HighMid",       "",  0,  10, 100,      5 },
    { 1 + CModelEQ::kHighMidFreq, EParamKind::Linear, "High-Mid Freq",   "HighMid",       "",  0,  10, 100,      5 },
    { 1 + CModelEQ::kHigh,        EParamKind::Linear, "High",            "High",          "",  0,  10, 100,      5 },
};

namespace {
class CModelEQShell final : public CPlugInShell
{
public:
    CModelEQShell() : CPlugInShell("Model EQ", "ModelEQ", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(335), kHasEditor, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "tone controls of guitar amps";
    }

    tIOConfig const* const* GetIOConfigList() const override { return s_aptMonoToStereo; }
    // Eleven parameters and the unused number 0 make 12.
    long GetNumControllers() const override { return 1 + CModelEQ::kNumParams; }

    long OnSetup() override
    {
        // The tone section works with this object's block data, so it has to be made first. It is
        // also declared first, and so destroyed last.
        m_pProcData = std::make_unique<CProcData>(GetMaxFrames(), GetSampleRate(), 1.0f / 1375.0f);
        m_pEQ = std::make_unique<CModelEQ>(*m_pProcData, NumOutputChannels());
        AddControllers(kParams);
        static_cast<CCTRLMenu*>(GetController(1 + CModelEQ::kModel)) // VH4 was never made
            ->EnableValue(float(CModelEQ::kNumModels), false, false, false);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    // Model and switch pass as they are. Frequencies and width go from 0..10 to 0..1, so 5 becomes
    // 0.5. The levels go to -1..1, so 5 becomes 0, the middle, and 7.5 becomes 0.5.
    void EngineChange(long lIndex, float fValue) override
    {
        const long lParam = lIndex - 1;
        switch (lParam) {
        case CModelEQ::kModel:
        case CModelEQ::kMidSwitch: break;
        case CModelEQ::kLowMidFreq:
        case CModelEQ::kMidFreq:
        case CModelEQ::kMidQ:
        case CModelEQ::kHighMidFreq: fValue *= 0.1f; break;
        default: fValue = 0.2f * fValue - 1.0f;
        }
        m_pEQ->SetParam(lParam, fValue, true);
    }
    void OnExecute(TProcessInfo* pInfo) override
    {
        // Must precede Process, which takes the number of frames from here.
        m_pProcData->BeginBlock(pInfo->m_lFrames, pInfo->m_lPosition);
        // The copy is made before any filtering, while the input is still intact.
        if (NumInputChannels() < NumOutputChannels()) // the left output may overwrite the only input
            Vec::Copy(pInfo->m_ppInputs[0], pInfo->m_ppOutputs[1], Vec::TLen(pInfo->m_lFrames));
        for (long c = 0; c < NumOutputChannels(); ++c) {
            // A channel without an input reads its own output, which holds the copy made above,
            // and is filtered in place.
            m_pEQ->SetInput(c, (c < NumInputChannels() ? pInfo->m_ppInputs : pInfo->m_ppOutputs)[c]);
            m_pEQ->SetOutput(c, pInfo->m_ppOutputs[c]);
        }
        m_pEQ->Process();
    }
    void OnReset() override { m_pEQ->Reset(); }

private:
    std::unique_ptr<CProcData> m_pProcData;
    std::unique_ptr<CModelEQ> m_pEQ;
};
} // namespace
}

// The caller owns the new object.
CPlugInShell* NewInstanceCModelEQShell() { return new CModelEQShell; }
