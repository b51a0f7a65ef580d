// Ziredi Dud: the reverb of a spring
#include "effects/pedalboard/StompBoxBaseShell.h"
#include "effects/reverb/spring/SpringReverb.h"
#include "params/MenuOf.h"

// Plays one of fifteen spring responses, a pairing of five styles with three lengths, and blends
// it with the dry sound. SubclassSetup loads them all in advance, so Style and Time only have to
// select one. In each block the shared processing data is started first, then the buffers are
// attached, and then the reverb runs.
inline namespace vxdsp {

namespace {
enum ESpringPedalParam : int { kStyle = 2, kTime, kTone, kMix };
} // namespace

// The row number is both the menu position and part of the response number, so the order of rows
// matters. Each tag must have four characters, as setup reads exactly four.
static constexpr struct
{
    char const *m_pName, *m_pTag;
} kStyles[] = { { "Boutique", "mcsp" },
                { "Simple", "sisp" },
                { "Vintage", "visp" },
                { "Bright", "brsp" },
                { "Resonant", "resp" } };
static constexpr struct
{
    char const* m_pName;
    float m_fPart, m_fFade; // of the response: the part that is played, and how much of that fades
} kTimes[] = { { "Short", 0.33f, 0.8f }, { "Medium", 0.67f, 0.65f }, { "Long", 1.0f, 0.5f } };

static constexpr TParamRow kParams[] = {
    // index  kind                name     short    unit min   max  positions preset format
    { kStyle, EParamKind::Menu,   "Style", "Style", "",  0,    0,   0,        0,     "%f", { .flags = CCTRLController::kFlagTakenOver, .sharedMenu = kMenuOf<kStyles> } },
    { kTime,  EParamKind::Menu,   "Time",  "Time",  "",  0,    0,   0,        1,     "%f", { .flags = CCTRLController::kFlagTakenOver, .sharedMenu = kMenuOf<kTimes> } },
    { kTone,  EParamKind::Linear, "Tone",  "Tone",  "",  -100, 100, 200,      0 },
    { kMix,   EParamKind::Linear, "Mix",   "Mix",   "",  0,    100, 100,      50,    "%f", { .plus = true } },
};

namespace {
class CStompBoxSpringBox final : public CStompBoxBaseShell
{
public:
    explicit CStompBoxSpringBox(bool bStandAlone) : CStompBoxBaseShell(eSBBaseTypeSpringBox, bStandAlone) {}
    std::vector<int> GetMostImportantParameterIDs() override { return { kTime, kMix }; }

    long SubclassSetup() override
    {
        NeedEqualChannels(GetNameText());
        m_pData = std::make_unique<CProcData>(GetMaxFrames(), GetSampleRate(), 0.0004f);
        m_pSpring = std::make_unique<CSpringReverb>(*m_pData, NumOutputChannels(),
                                                    long(std::size(kStyles) * std::size(kTimes)), IsRenderQualityOne());
        std::vector<CSpringReverb::TSpring> vSprings;
        // Styles form the outer loop and times the inner one; SelectIR in PedalChange counts on
        // this order. Bright with Long is 3 * 3 + 2 = 11.
        for (const auto& [pName, p] : kStyles)
            for (const auto& time : kTimes)
                vSprings.push_back({ { p[0], p[1], p[2], p[3] }, time.m_fPart, time.m_fFade });
        m_pSpring->LoadSprings("Pedal", vSprings);
        AddPedalState();
        AddControllers(kParams);
        SetRegionGate(CSpringNode::RegionGate(GetSampleRate()));
        return 0;
    }
    void PedalChange(long lIndex, float fValue) override
    {
        if (lIndex == kTone)
            m_pSpring->SetTone(0.01f * fValue);
        else if (lIndex == kMix) {
            // The wet share grows with the square of the knob, and the scale keeps the squares of
            // both gains adding up to 1. At 50 the shares are 0.25 and 0.75, scaled to about 0.32
            // wet and 0.95 dry. As the shares sum to 1, the root cannot be zero.
            const float fWet = 0.0001f * fValue * fValue, fDry = 1.0f - fWet,
                        fScale = 1.0f / std::sqrt(fWet * fWet + fDry * fDry);
            m_pSpring->SetDry(fScale * fDry);
            m_pSpring->SetWet(fScale * fWet);
        } else
            m_pSpring->SelectIR(long(CtrlValue(kStyle)) * long(std::size(kTimes)) + long(CtrlValue(kTime)));
    }
    void SubclassExecute(TProcessInfo* pInfo) override
    {
        m_pData->BeginBlock(pInfo->m_lFrames, pInfo->m_lPosition);
        for (long c = 0; c < NumOutputChannels(); ++c) {
            m_pSpring->SetInput(c, pInfo->m_ppInputs[c]);
            m_pSpring->SetOutput(c, pInfo->m_ppOutputs[c]);
        }
        m_pSpring->Process();
    }
    void OnReset() override { m_pSpring->Reset(); }
    void OnTickleMemory() override { m_pSpring->TickleMemory(); }

private:
    // The reverb is built on a reference to this data, so it is declared first and thereby
    // destroyed last.
    std::unique_ptr<CProcData> m_pData;
    std::unique_ptr<CSpringReverb> m_pSpring;
};
} // namespace
}

VXDSP_PEDAL(CStompBoxSpringBox, 29)
