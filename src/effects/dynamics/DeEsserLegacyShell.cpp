/*
 * Wraps the de-esser as a plug-in with six parameters and supplies its editor with curves and an
 * activity light. A controller change sends the complete set of values to the effect, and audio
 * blocks are passed straight on to it. The editor reports its size through Notify; a later request
 * for the curves property uses that size and the controllers' present values, not the gliding
 * state of the audio thread. OnSetup has to come before processing, as it creates the effect.
 */
#include "effects/EffectProperties.h"
#include "effects/dynamics/DeEsserLegacy.h"
#include "framework/PlugInShell.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

namespace {
enum EDeEsserLegacyParam : int {
    kSuppression = 1, kSensitivity, kSuppressionFrequency, kDetectorFrequency, kSmoothing, kMonitor, kNumParams
};
} // namespace

// The Monitor menu's values are cast to CDeEsserLegacy::EMonitor in the effect, so the two have to
// agree.
static constexpr TParamRow kParams[] = {
    // index                  kind                name                    short     unit  min   max    positions preset format
    { kSuppression,           EParamKind::Linear, "Supression",           "Sup",    "dB", 0,    -20,   40,   0, "%2.1f", { .digits = 3 } },
    { kSensitivity,           EParamKind::Log,    "Sensivity",            "Sens",   "%",  1,    1000,  200,  50, "%f", { .digits = -2 } },
    { kSuppressionFrequency,  EParamKind::Log,    "Supression Frequency", "SupFrq", "Hz", 100,  12000, 2000, 6000, "%.0f" },
    { kDetectorFrequency,     EParamKind::Log,    "Detector-Frequency",   "DetFrq", "Hz", 1200, 12000, 2000, 6000, "%.0f" },
    { kSmoothing,             EParamKind::Linear, "Smoothing",            "Smooth", "ms", 0,    50,    100,  10 },
    { kMonitor,               EParamKind::Menu,   "Monitor",              "Monitr", "",   0,    0,     0,    0, "%f",
        { .softMute = true, .menu = { { "Off" }, { "Detector", 1, "Det." }, { "Suppressor", 2, "Sup." }, { "Sensitivity", 3, "Sens." } } } },
};

namespace {
class CDeEsserLegacyShell final : public CPlugInShell
{
public:
    CDeEsserLegacyShell() : CPlugInShell("DeEsser", "DeEss", nullptr, 0)
    {
        const bool bSimple = m_bSimplifyPlugInsForSXdeskoOS;
        SetPluginInfo(EPlugInID(160), bSimple ? long(kHasEditor) : kHasEditor | kLegacy,
                      bSimple ? s_pDynamicPath : s_pLegacyPath, nullptr);
        m_pWhat = "simple de-esser for sharp s sounds";
    }

    long GetNumControllers() const override { return kNumParams; }
    bool SupportsEditorViewControllers() override { return true; }

    long OnSetup() override
    {
        // With a size of 0 the curves have no points until the editor has sent its size.
        m_lWidth = m_lHeight = 0;
        // The effect has to exist before the controllers get their values, because
        // ControllerChange uses m_pFX without testing it.
        m_pFX = std::make_unique<CDeEsserLegacy>(GetSampleRate(), NumInputChannels(), NumOutputChannels(), this,
                                                 GetMaxFrames());
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void ControllerChange(CCTRLController*) override { m_pFX->Coefficients(Values(), GetSampleRate()); }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

    void UserIdle() override
    {
        if (!m_pFX)
            return;
        // The effect keeps the state of its last block, so without the time limit the light would
        // stay on after processing stops in the middle of a cut.
        const bool bActive = m_pFX->GetActivity() && m_pFX->SecondsSinceProcess() < 0.5;
        BroadcastPropertyChange(MakePropertyID(kActivity), KolxAdopt(KolxNumberWithInt(bActive)).Get(), false);
    }
    void Notify(long lCode, void const* pData) override
    {
        if (lCode != kEditorSize)
            return CPlugInShell::Notify(lCode, pData);
        if (auto const* pSize = KolxCast<__KolxDictionary>(pData)) {
            // The width decides how many points MakeCurves allocates, so the upper limit also
            // bounds the memory.
            m_lWidth = std::clamp(LongFromKolxNumber(pSize->Get("width")), 0L, 16384L);
            m_lHeight = std::clamp(LongFromKolxNumber(pSize->Get("height")), 0L, 16384L);
        }
    }
    void const* OnGetProperty(void const* pID) override
    {
        return VXPropertyIDCpp(pID).GetMainID() == kCurves ? MakeCurves() : CPlugInShell::OnGetProperty(pID);
    }

private:
    using enum DeEsser::EProperty;
    using enum DeEsser::ECommand;

    CDeEsserLegacy::TValues Values() const
    {
        // The order has to be that of TValues. All its members are floats, so the compiler
        // wouldn't notice two that are swapped.
        return { CtrlValue(kSuppression),       CtrlValue(kSensitivity), CtrlValue(kSuppressionFrequency),
                 CtrlValue(kDetectorFrequency), CtrlValue(kSmoothing),   CtrlValue(kMonitor) };
    }

    // Makes one point per pixel, with 4 pixels taken off the width and the height. The frequencies
    // span two decades from 200 Hz: with a width of 404 there are 400 points, and point 200 lies
    // at 2 kHz. The detector is drawn at 4 units per dB above an offset that depends on the
    // height, the suppressor at 3, so -20 dB becomes 60. The byte counts use 4 bytes for each
    // int32_t.
    void const* MakeCurves()
    {
        const long lPoints = std::max(m_lWidth - 4, 0L), lHeight = std::max(m_lHeight - 4, 0L);
        const CDeEsserLegacy::TDesign design = CDeEsserLegacy::Design(Values(), GetSampleRate());
        std::vector<int32_t> vDetector, vSuppressor;
        for (long i = 0; i < lPoints; ++i) {
            const float fAngle =
                2.0f * float(M_PI) * 200.0f * std::pow(10.0f, 2.0f * float(i) / float(lPoints)) / GetSampleRate();
            vDetector.push_back(int32_t(10 - lHeight) -
                                int32_t(4.0f * CDeEsserLegacy::GetResponse(design, false, fAngle)));
            vSuppressor.push_back(int32_t(-3.0f * CDeEsserLegacy::GetResponse(design, true, fAngle)));
        }
        __KolxDictionary* pCurves = __KolxDictionary::CreateMutable();
        pCurves->Put("Detector", __KolxData::Create(vDetector.data(), 4 * lPoints));
        pCurves->Put("Suppressor", __KolxData::Create(vSuppressor.data(), 4 * lPoints));
        return KolxLend(pCurves);
    }

    std::unique_ptr<CDeEsserLegacy> m_pFX;
    long m_lWidth = 0, m_lHeight = 0;
};
} // namespace
}

CPlugInShell* NewInstanceCDeEsserLegacyShell() { return new CDeEsserLegacyShell; }
