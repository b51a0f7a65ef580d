/*
 * Connects the exciter to its parameters and draws its filter curve for the editor.
 * ControllerChange hands all four values to the engine at once. For the graph, Notify stores what
 * the editor asks for and marks a new graph as due, and Graph computes the points from the current
 * frequency, without the engine object.
 */
#include "effects/distortion/Exciter.h"
#include "framework/GraphShell.h"
#include <algorithm>

inline namespace vxdsp {

namespace {
enum EExciterParam : int { kFrequency = 1, kColor, kHarmonics, kDry, kNumParams };
} // namespace

static constexpr TParamRow kParams[] = {
    // index      kind                name          short     unit  min  max    positions preset format
    { kFrequency, EParamKind::Log,    "Frequency",  "Freq",   "Hz", 20,  20000, 119, 1000, "%f", { .digits = -2 } },
    { kColor,     EParamKind::Menu,   "Color",      "Color",  "",   0,   0,     0,   0,    "%f", { .softMute = true, .menu = { { "Color1" }, { "Color2" } } } },
    { kHarmonics, EParamKind::Poly,   "Harmonics",  "Harm",   "%",  0,   200,   100, 20,   "#3.2f", { .plus = true, .digits = 3, .exponent = 2 } },
    { kDry,       EParamKind::OnOff,  "Dry Signal", "DrySig", "",   0,   0,     0,   1 },
};

namespace {
class CExciterShell final : public CGraphShell
{
public:
    CExciterShell() : CGraphShell("Exciter", nullptr, nullptr, 0)
    {
        SetPluginInfo(EPlugInID(197), kHasEditor, s_pSpecialPath, nullptr);
        m_pWhat = "adds brilliance to dull sounds";
    }

    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kFrequency, kHarmonics, kDry }; }
    bool SupportsEditorViewControllers() override { return true; }

    long OnSetup() override
    {
        m_pFX = std::make_unique<CExciter>(GetSampleRate(), NumInputChannels(), NumOutputChannels());
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void ControllerChange(CCTRLController*) override
    {
        // The returned status can be ignored, as the ranges in kParams lie within those that the
        // engine accepts.
        m_pFX->Coefficients(CtrlValue(kFrequency), CtrlValue(kColor), CtrlValue(kHarmonics), CtrlValue(kDry));
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

    void Notify(long lCode, void const* pData) override
    {
        const VXPlugInUserDataCpp_Data data(pData);
        // A request is two 32-bit integers, the number of points and a vertical offset. Anything
        // else, or shorter data, goes to the base class.
        if (lCode != kGraph || !data.GetBytes() || data.GetLength() < sizeof m_aAsked)
            return CPlugInShell::Notify(lCode, pData);
        std::copy_n(static_cast<int32_t const*>(data.GetBytes()), 2, m_aAsked);
        m_bNewGraph = true;
    }

private:
    // The response of the filter before the curve: 20 Hz to 20 kHz, two points for a decibel
    void const* Graph() const override
    {
        // Before the first request the number is -1, which becomes 0 and gives no graph. The upper
        // limit bounds the work and memory that a request can cause.
        const int iPoints = std::clamp(m_aAsked[0], 0, 10000), iTop = 5 - m_aAsked[1];
        if (iPoints == 0)
            return nullptr;
        const float fWeight = COnePole::Weight(CtrlValue(kFrequency), m_fSampleRate);
        std::vector<int32_t> vPoints;
        for (int i = 0; i < iPoints; ++i) {
            // Equal steps on a logarithmic scale: with 300 points, point 100 is at 200 Hz. The
            // last point lies just below 20 kHz, as i never reaches iPoints.
            const float fHz = 20.0f * std::pow(10.0f, 3.0f * float(i) / float(iPoints));
            const float fDB = CExciter::GetResponse(fWeight, 2.0f * float(M_PI) * fHz / m_fSampleRate);
            // Values grow downwards: -10 dB lies 20 below iTop. The conversion cuts off towards
            // zero.
            vPoints.push_back(iTop - int32_t(2.0f * fDB));
        }
        return VXPlugInUserDataCpp_Data(vPoints.data(), unsigned(4 * iPoints));
    }

    std::unique_ptr<CExciter> m_pFX;
    // Number of points and vertical offset from the last request.
    int32_t m_aAsked[2] = { -1, -1 };
};
} // namespace
}

CPlugInShell* NewInstanceCExciterShell() { return new CExciterShell; }
