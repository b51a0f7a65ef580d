/*
 * Wraps CDeEsser as a plug-in with seven parameters and two meters. A controller change rebuilds
 * the whole settings structure and hands it to the effect, which also gets a pointer to the meter
 * values that this object owns. The editor's two graphic faders don't reach the effect directly:
 * Notify moves the matching controller instead. OnSetup creates the effect, defines the meters and
 * connects them before it sets the controllers to their defaults.
 */
#include "effects/EffectProperties.h"
#include "effects/dynamics/DeEsser.h"
#include "framework/MeterInfo.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

using C = CCTRLController;

namespace {
// The numbers have gaps, so kNumParams is 11, one more than the highest index, although the table
// has seven rows. Code that needs the rows has to go through kParams.
enum EDeEsserParam : int {
    kMaxReduction = 1, kThreshold, kFrequency = 4, kFilterSolo = 6, kRange, kFilterMode = 9, kThresholdMode, kNumParams
};
} // namespace

static constexpr TParamRow kParams[] = {
    // index          kind                name                  short        unit  min   max    positions preset format
    { kMaxReduction,  EParamKind::Linear, "Max Reduction",      "Sup",       "dB", 25,   0,     250,  20, "%2.1f", { .digits = 3 } },
    { kThreshold,     EParamKind::Linear, "Threshold",          "Thr",       "dB", -60,  0,     600,  -50, "%.1f" },
    { kFrequency,     EParamKind::Log,    "Detector Frequency", "Frequency", "Hz", 1200, 12000, 2000, 6000, "%.0f" },
    { kFilterSolo,    EParamKind::OnOff,  "Filter Solo",        "FltSlo",    "",   0,    0,     0,    0, "%f", { .softMute = true } },
    { kRange,         EParamKind::Menu,   "Range",              "Range",     "",   0,    0,     0,    0, "%f", { .softMute = true, .menu = { { "Split" }, { "Wide" } } } },
    { kFilterMode,    EParamKind::Menu,   "Filter Mode",        "FltMde",    "",   0,    0,     0,    0, "%f",
        { .softMute = true, .menu = { { "Shelving" }, { "Band Stop" } } } },
    { kThresholdMode, EParamKind::Menu,   "Threshold Mode",     "ThrMde",    "",   0,    0,     0,    0, "%f",
        { .softMute = true, .menu = { { "Relative" }, { "Absolute" } } } },
};

namespace {
class CDeEsserShell final : public CPlugInShell
{
public:
    CDeEsserShell() : CPlugInShell("DeEsser 2", "DeEss2", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(291), kHasEditor, s_pDynamicPath, nullptr);
        m_pWhat = "softens sharp s sounds of a voice";
    }

    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override
    {
        return { kThreshold, kFrequency, kMaxReduction, kRange };
    }
    bool SupportsEditorViewControllers() override { return true; }

    long OnSetup() override
    {
        m_pFX =
            std::make_unique<CDeEsser>(GetSampleRate(), NumInputChannels(), NumOutputChannels(), this, GetMaxFrames());
        {
            // The session ends with the inner braces, before the controllers are added.
            const UISyncManager::Session session(UISyncManager::SharedInstance(0));
            // The meters' ranges are repeated in GetSyncValueInfo and have to be changed together
            // with it. The 25 dB is also the largest Max Reduction.
            m_Meters.Define(CDeEsser::kReduction, "DeEsserGainReduction", 0.0, 25.0, 0.0, kSyncMaximum, 20.0);
            m_Meters.Define(CDeEsser::kLevel, "DeEsserDetectorLevel", -100.0, 60.0, -100.0, kSyncMaximum);
        }
        m_pFX->m_pSyncValues = &m_Meters;
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }

    void ControllerChange(C*) override
    {
        // The controller counts the reduction upwards from 0 while the effect expects at most 0,
        // so 20 dB is passed as -20. The filter mode is cast directly, so the menu's values have
        // to match eFilterMode: 0 for shelving, 1 for band stop.
        m_pFX->Coefficients({ .m_fMaxReduction = -CtrlValue(kMaxReduction),
                              .m_fThreshold = CtrlValue(kThreshold),
                              .m_fFrequency = CtrlValue(kFrequency),
                              .m_fFilterSolo = CtrlValue(kFilterSolo),
                              .m_bWide = CtrlValue(kRange) > 0.0f,
                              .m_eMode = CDeEsser::eFilterMode(unsigned(CtrlValue(kFilterMode))),
                              .m_bAbsolute = CtrlValue(kThresholdMode) > 0.0f },
                            GetSampleRate());
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

    void const* GetSyncValueInfo(void const* pID) override
    {
        // These indices are the plug-in's own numbering, 0 and 1; the effect's EMeter values are 0
        // and 16.
        switch (VXSyncValueIDCpp(pID).GetIndex()) {
        case 0: return MeterInfo("Reduction", 0.0, 25.0, m_Meters.ID(CDeEsser::kReduction), "dB", "GR");
        case 1: return MeterInfo("Detection", -100.0, 60.0, m_Meters.ID(CDeEsser::kLevel), nullptr, "Detect");
        default: return nullptr;
        }
    }

    // From the editor: its size, and movements of its two graphic faders
    void Notify(long lCode, void const* pData) override
    {
        using enum DeEsser2::ECommand;
        if (lCode == kEditorSize)
            return; // nothing here depends on it
        if (lCode != kDragsReduction && lCode != kDragsThreshold)
            return CPlugInShell::Notify(lCode, pData);
        // Controllers are added only in OnSetup, hence the test before one is fetched. The number
        // is a fader position, not dB: both parameters are linear, with 250 positions for 25 dB
        // and 600 for 60 dB, so one position is 0.1 dB in either case.
        if (IsSetUp() && KolxCast<__KolxNumber>(pData))
            GetController(lCode == kDragsReduction ? kMaxReduction : kThreshold)
                ->SetFaderPosition(LongFromKolxNumber(pData));
    }

private:
    std::unique_ptr<CDeEsser> m_pFX;
    CSyncValues m_Meters{ this };
};
} // namespace
}

CPlugInShell* NewInstanceCDeEsserShell() { return new CDeEsserShell; }
