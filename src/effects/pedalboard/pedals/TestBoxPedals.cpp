// Two boxes to check how a board routes its sound: a gain for each side with a delay, and one that swaps the sides
#include "dsp/blocks/delay/SimpleDelay.h"
#include "effects/pedalboard/StompBoxBaseShell.h"
#include "platform/VectorDSP.h"
#include <algorithm>

// Sound goes through the delay first, from the board's inputs into its output buffers, and the
// gain matrix then works on those same buffers. Both blocks share one processing context, which
// has to begin each block before they run. The second box reuses this whole chain, swaps the
// finished sides, and adds its own conversions between mono and stereo.
inline namespace vxdsp {

namespace {
enum ETestBoxParam : int { kGainLeft = 2, kGainRight, kDelay };
} // namespace

static constexpr TParamRow kParams[] = {
    // index      kind                name             short    unit min max    positions preset
    { kGainLeft,  EParamKind::Linear, "Gain Left",     "Left",  "",  0,  1,     100,      1 },
    { kGainRight, EParamKind::Linear, "Gain Right",    "Right", "",  0,  1,     100,      1 },
    { kDelay,     EParamKind::Linear, "Delay Samples", "Delay", "",  0,  10000, 10000,    0 },
};

namespace {
class CStompBoxTestBox : public CStompBoxBaseShell
{
public:
    explicit CStompBoxTestBox(bool bStandAlone) : CStompBoxBaseShell(eSBBaseTypeTestBox, bStandAlone) {}

    bool SupportsMonoToStereo() const override { return true; }
    // Reports the same whole number of samples that PedalChange hands to the delay line, so a
    // setting of 480 gives 480 in both places.
    long SubclassGetProcessDelay() override { return long(CtrlValue(kDelay)); }

    long SubclassSetup() override
    {
        m_pData = std::make_unique<CProcData>(GetMaxFrames(), GetSampleRate(), 1L);
        m_pGains = std::make_unique<CMixNtoM>(*m_pData, unsigned(NumInputChannels()), unsigned(NumOutputChannels()),
                                              0.0f, false);
        // 10000 is also the maximum of the Delay row, so the longest setting fits. Change the two
        // together.
        m_pDelay = std::make_unique<CSimpleDelay>(*m_pData, 10000, NumInputChannels());
        m_pDelay->SetDry(0.0f);
        m_pDelay->SetWet(1.0f);
        AddPedalState();
        // Without a second output the right gain gets no control, because PedalChange would aim it
        // at output 1.
        for (TParamRow const& row : kParams)
            if (row.m_iIndex != kGainRight || NumOutputChannels() == 2)
                AddControllers({ &row, 1 });
        return 0;
    }
    void PedalChange(long lIndex, float fValue) override
    {
        // The left gain takes input 0 to output 0. The right gain takes the last input to output
        // 1: that is input 1 in stereo, but input 0 when a single input feeds two outputs.
        if (lIndex == kGainLeft)
            m_pGains->SetLevelForInOut(fValue, 0, 0, 0.0f);
        else if (lIndex == kGainRight)
            m_pGains->SetLevelForInOut(fValue, unsigned(NumInputChannels() - 1), 1, 0.0f);
        else
            m_pDelay->SetDelayTime(long(fValue));
    }
    void SubclassExecute(TProcessInfo* pInfo) override
    {
        m_pData->BeginBlock(pInfo->m_lFrames);
        for (long c = 0; c < NumInputChannels(); ++c) {
            m_pDelay->SetInput(c, pInfo->m_ppInputs[c]);
            m_pDelay->SetOutput(c, pInfo->m_ppOutputs[c]);
            m_pGains->SetInput(c, pInfo->m_ppOutputs[c]);
        }
        // With one input and two outputs, the delay fills output 0 alone, and the matrix makes
        // output 1 from it. That is why the delay has to be processed before the gains.
        for (long c = 0; c < NumOutputChannels(); ++c)
            m_pGains->SetOutput(c, pInfo->m_ppOutputs[c]);
        m_pDelay->Process();
        m_pGains->Process();
    }
    void OnReset() override
    {
        m_pGains->Reset();
        m_pDelay->Reset();
    }

private:
    // Declared first so that it is destroyed last, after the two blocks that were built on it.
    std::unique_ptr<CProcData> m_pData;
    std::unique_ptr<CMixNtoM> m_pGains;
    std::unique_ptr<CSimpleDelay> m_pDelay;
};

class CStompBoxTestBoxCrossFeed final : public CStompBoxTestBox
{
public:
    using CStompBoxTestBox::CStompBoxTestBox;

    void SubclassExecute(TProcessInfo* pInfo) override
    {
        CStompBoxTestBox::SubclassExecute(pInfo);
        // The swap follows the gains, so Gain Left is heard on the right side. A single output is
        // left as it is.
        if (NumOutputChannels() > 1)
            std::swap_ranges(pInfo->m_ppOutputs[0], pInfo->m_ppOutputs[0] + pInfo->m_lFrames, pInfo->m_ppOutputs[1]);
    }
    void MakeInBuffersDualMono(TProcessInfo* pInfo) override
    {
        Vec::Copy(pInfo->m_ppInputs[0], pInfo->m_ppInputs[1], Vec::TLen(pInfo->m_lFrames));
    }
    void MakeOutBuffersDualMono(TProcessInfo* pInfo, bool) override
    {
        // Dividing by the sum of the gains cancels them. With equal inputs x and both gains at 1,
        // the scale is 0.25 and the result 0.25 * 2x = 0.5x; with gains 0.5 and 0 the scale is 1
        // and the result is again 0.5x. Two zero gains give silence instead of a division by zero.
        const float fSum = CtrlValue(kGainLeft) + CtrlValue(kGainRight), fScale = fSum > 0.0f ? 0.5f / fSum : 0.0f;
        for (long i = 0; i < pInfo->m_lFrames; ++i)
            pInfo->m_ppOutputs[0][i] = pInfo->m_ppOutputs[1][i] =
                fScale * (pInfo->m_ppOutputs[0][i] + pInfo->m_ppOutputs[1][i]);
    }
};
} // namespace
}

VXDSP_PEDAL_FOR_BOARDS(CStompBoxTestBox)
VXDSP_PEDAL_FOR_BOARDS(CStompBoxTestBoxCrossFeed)
