/*
 * Shows peak, RMS and their margins for each channel as a plug-in. OnSetup builds the effect and
 * defines a sync value for each reading, whose ID it writes into the effect. The effect posts
 * under these IDs, TimedIdle copies the posted values into the readout controllers, and
 * GetSyncValueInfo describes the same values to an editor. A change of mode takes two ways:
 * ControlChange hides or shows readouts, EngineChange sets what is measured.
 */
#include "effects/EffectProperties.h"
#include "effects/metering/LevelMeterFX.h"
#include "effects/metering/MeterShell.h"
#include "params/ScaleControllers.h"
#include "params/LinkRules.h"
#include "platform/Host.h"

inline namespace vxdsp {

using C = CCTRLController;

namespace {
// Each of the four readouts has an index for every channel
enum ELevelParam : int {
    // 16 indices are kept for each readout: kPeak has 8 to 23, kPeakMargin 24 to 39, kRMS 41 to 56
    // and kRMSMargin 57 to 72. A new parameter mustn't fall into these ranges.
    kMode = 1, kTarget, kTargetCenter, kTargetLFE, kResetMargins = 6, kPeakHeading, kPeak, kPeakMargin = 24,
    kRMSHeading = 40, kRMS, kRMSMargin = 57, kNumParams = 73
};
// The values are those of the Mode menu below. Both true peak modes have to stay last, since they
// are recognised by >= kShowTruePeak.
enum EDisplayMode : int { kShowPeak, kShowRMS, kShowBoth, kShowTruePeak, kShowTruePeakAndRMS };
} // namespace

static constexpr TParamRow kParams[] = {
    // index          kind                name            short        unit  min  max positions preset format
    { kMode,         EParamKind::Menu,   "Mode",          "Mode",       "",   0,   0, 0,  0, "%f",
        { .menu = { { "Peak", 0, "Peak" }, { "RMS", 1, "RMS" }, { "Peak & RMS", 2, "Peak & RMS" }, { "True Peak", 3, "TP" },
                    { "True Peak & RMS", 4, "TP & RMS" } } } },
    { kTarget,       EParamKind::Linear, "Target Level",  "Target",     "dB", -30, 0, 30, -12 },
    { kResetMargins, EParamKind::Menu,   "Reset Margins", "Reset",      "",   0,   0, 0,  0, "%f", { .flags = C::kFlagNotSaved, .menu = { { "" }, { "" } } } },
    { kPeakHeading,  EParamKind::Plain,  "Peak",          nullptr,      "",   0,   0, 0,  0 },
    { kRMSHeading,   EParamKind::Plain,  "RMS",           nullptr,      "",   0,   0, 0,  0 },
};
static constexpr TParamRow kSurroundParams[] = {
    { kTargetCenter, EParamKind::Linear, "Target Level Center", "Target C",   "dB", -30, 0, 30, -12 },
    { kTargetLFE,    EParamKind::Linear, "Target Level LFE",    "Target LFE", "dB", -30, 0, 30, -12 },
};

namespace {
class CPeakRMSMeterShell final : public CMeterShell
{
public:
    CPeakRMSMeterShell() : CMeterShell("Level Meter", "Level Mtr", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(255), kHasEditor, s_pMeteringPath, nullptr);
        m_pWhat = "peak and RMS level of each channel";
    }
    // Done here, while the members still exist, because TimedIdle uses m_pFX and m_Meters.
    ~CPeakRMSMeterShell() override { UnregisterFromTimedIdle(); }

    tIOConfig const* const* GetIOConfigList() const override
    {
        // Static, so the returned pointer stays valid; the null at the end marks where the list
        // stops.
        static constexpr tIOConfig const* kLayouts[] = {
            &kThroughMono, &kThroughStereo,   &kThroughLCRS, &kThroughQuad, &kThrough51,  &kThrough61,  &kThrough71,
            &kThroughSDDS, &kThrough71Legacy, &kThrough512,  &kThrough514,  &kThrough712, &kThrough714, nullptr
        };
        return kLayouts;
    }
    long GetNumControllers() const override { return kNumParams; }
    // Indices 0 to 4, that is up to kTargetLFE. The reset and the readouts carry kFlagNotSaved.
    long GetNumSavedControllers() const override { return 5; }
    CStoredSetting MakeSetting() override { return PlainSetting(CStoredSetting::kMissing); }
    std::vector<int> GetMostImportantParameterIDs() override { return { kTarget }; }
    long GetNumEditors() const override
    {
        // No editor if the base class has none, one for surround, and two for mono and stereo,
        // which GetEditorName calls Horizontal and Vertical.
        return CMeterShell::GetNumEditors() == 0 ? 0 : NumOutputChannels() > 2 ? 1 : 2;
    }
    char const* GetEditorName(long lIndex) override
    {
        if (NumOutputChannels() > 2)
            return lIndex == 0 ? "Editor" : nullptr;
        return lIndex == 0 ? "Horizontal" : lIndex == 1 ? "Vertical" : nullptr;
    }

    long OnSetup() override
    {
        if (!SameChannels())
            return kErrLayout;
        const long lChannels = NumInputChannels();
        // Has to exist before DefineMeters, which writes the IDs into it, and before the
        // controllers, whose changes use it without a test.
        m_pFX = std::make_unique<CLevelMeterFX>(GetSampleRate(), lChannels, 512, true);
        m_pFX->SetRMSTimes(1, 100.0f, 100.0f);
        DefineMeters(lChannels);
        AddControllers(kParams);
        // From 5.1 with its 6 channels upwards. LCRS and quad have 4 and get the common target
        // alone.
        if (lChannels > 5)
            AddControllers(kSurroundParams);
        // The largest layout, 7.1.4, has 12 channels, so each readout stays within its 16 indices.
        for (int iReadout : { kPeak, kPeakMargin, kRMS, kRMSMargin })
            for (long c = 0; c < lChannels; ++c)
                AddReadout(iReadout + int(c), GetHost()->GetChannelName(GetInputBusFormat(0), c),
                           iReadout == kPeakMargin || iReadout == kRMSMargin);
        NewDependency(std::make_unique<CDEPAutoOff>(this, kResetMargins, 0.0f, false));
        ResetAllControllersToDefaultValue();
        // Last, because TimedIdle needs the effect, the sync values and the readouts.
        RegisterForTimedIdle();
        return 0;
    }

    void ControlChange(long lIndex) override
    {
        if (lIndex == kMode)
            ShowReadouts(EDisplayMode(int(CtrlValue(kMode))));
        else if (lIndex == kResetMargins)
            ResetMargins(-1, true, true);
    }
    void EngineChange(long lIndex, float fValue) override
    {
        if (lIndex != kMode)
            return;
        // Mode 4, for example, switches on both the peaks between samples and RMS; mode 1 switches
        // on RMS alone.
        m_pFX->SetISP(int(fValue) >= kShowTruePeak);
        m_pFX->m_bRMSOn = HasRMS(EDisplayMode(int(fValue)));
        // Held peaks and margins from the old mode could be higher than anything the new one
        // measures, so they start again.
        m_pFX->Restart();
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

    void Notify(long lCode, void const* pData) override
    {
        using enum LevelMeter::ECommand;
        // kResetMargins clears both margins, and each of the other two codes leaves out the
        // opposite one. m_pFX is null until OnSetup has run. The base class gets the code in any
        // case.
        if (m_pFX && (lCode == kResetMargins || lCode == kResetPeakMargin || lCode == kResetRMSMargin))
            ResetMargins(-1, lCode != kResetRMSMargin, lCode != kResetPeakMargin);
        CMeterShell::Notify(lCode, pData);
    }

    void TimedIdle() override
    {
        for (unsigned c = 0; c < unsigned(NumInputChannels()); ++c) {
            // Sync values are numbered 16 times the EValue plus the channel, so RMS of channel 2
            // is number 18. Peak is 0 and needs no offset.
            Show(kPeak + int(c), Posted(m_Meters.ID(c)));
            Show(kPeakMargin + int(c), Posted(m_Meters.ID(16 * kPeakMarginValue + c)));
            if (m_pFX->m_bRMSOn) {
                Show(kRMS + int(c), Posted(m_Meters.ID(16 * kRMSValue + c)));
                Show(kRMSMargin + int(c), Posted(m_Meters.ID(16 * kRMSMarginValue + c)));
            }
        }
    }
    void const* GetSyncValueInfo(void const* pID) override
    {
        // In the order of EValue, as the index from the ID picks both the name and the sync value.
        // The range test comes before either is used.
        static constexpr char const* kNames[] = { "Peak", "RMS", "PeakHold", "PeakMargin", "RMSMargin" };
        const VXSyncValueIDCpp id(pID);
        const long lChannel = id.GetChannel(), lIndex = id.GetIndex();
        return lIndex < 0 || lIndex > 4 || lChannel < 0 || lChannel >= NumInputChannels()
                   ? nullptr
                   : MeterInfo(kNames[lIndex], -60.0, 12.0, m_Meters.ID(unsigned(16 * lIndex + lChannel)), "dB");
    }

    // Surround layouts have one editor, whatever is asked for
    void* MakeEditorViewControllerWithID(void const* pID, VXPlugInUserCommunicationChannel eChannel) override
    {
        return CMeterShell::MakeEditorViewControllerWithID(EditorID(pID), eChannel);
    }
    void* GetEditorViewControllerWithID(void const* pID) override
    {
        return CMeterShell::GetEditorViewControllerWithID(EditorID(pID));
    }

private:
    // The order is shared by kNames, by aValues in DefineMeters and by the numbers of the sync
    // values, so all have to change together.
    enum EValue : unsigned { kPeakValue, kRMSValue, kPeakHoldValue, kPeakMarginValue, kRMSMarginValue };

    static bool HasRMS(EDisplayMode e) { return e != kShowPeak && e != kShowTruePeak; }
    // Replaces any ID by number 2 on layouts with more than two channels, so making and finding an
    // editor agree on the same one.
    void const* EditorID(void const* pID) const { return NumOutputChannels() > 2 ? KolxNumberWithLong(2) : pID; }

    void AddReadout(int iIndex, char const* pName, bool bMargin)
    {
        auto p = std::make_unique<CCTRLLinear>(pName ? pName : "", pName ? pName : "", "dB", -60.0f, 12.0f, 612, this,
                                               false, "%.1f", 0);
        p->SetFlag(C::kFlagFixed | C::kFlagTakenOver | C::kFlagReadout | C::kFlagNotSaved);
        p->m_pSpecialText = "-";
        // The bottom of the range shows as a dash. It is the starting value too, so a readout
        // shows no number before the first reading.
        p->m_fSpecialValue = -60.0f;
        if (bMargin)
            p->m_pNamePrefix = "Margin";
        AddController(iIndex, -60.0f, std::move(p));
    }

    void ShowReadouts(EDisplayMode eMode)
    {
        // Turns the heading into "True Peak" for modes 3 and 4; null takes the prefix away again.
        GetController(kPeakHeading)->m_pNamePrefix = eMode >= kShowTruePeak ? "True" : nullptr;
        SetControllerHidden(kRMSHeading, !HasRMS(eMode));
        for (int c = 0; c < int(NumInputChannels()); ++c) {
            SetControllerHidden(kRMS + c, !HasRMS(eMode));
            SetControllerHidden(kRMSMargin + c, !HasRMS(eMode));
        }
        AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
    }

    void ResetMargins(long lChannel, bool bPeak, bool bRMS)
    {
        if (bPeak)
            m_pFX->MarginReset(lChannel);
        if (bRMS)
            m_pFX->RMSMarginReset(lChannel);
    }

    void DefineMeters(long lChannels)
    {
        UISyncManager* const pManager = UISyncManager::SharedInstance(0);
        // Lives to the end of the function, so all the definitions below fall into one session.
        const UISyncManager::Session session(pManager);
        struct TValue
        {
            char const* m_pName;
            UIPostProcessAlg m_eAlg;
            CLevelMeterFX::TIDs* m_pIDs;
        };
        // Each row ties a value to the table in the effect that takes its IDs. The loop compares
        // the row number with EValue, so the order counts.
        const TValue aValues[] = { { "PeakRMSMeterPeak", kSyncPeak, &m_pFX->m_aPeak },
                                   { "PeakRMSMeterRMS", kSyncMaximum, &m_pFX->m_aRMS },
                                   { "PeakRMSMeterPeakHold", kSyncPeak, &m_pFX->m_aPeakHold },
                                   { "PeakRMSMeterPeakMargin", kSyncMaximum, &m_pFX->m_aPeakMargin },
                                   { "PeakRMSMeterRMSMargin", kSyncMaximum, &m_pFX->m_aRMSMargin } };
        for (unsigned i = 0; i < 5; ++i)
            for (unsigned c = 0; c < unsigned(lChannels); ++c) {
                const unsigned uIndex = 16 * i + c;
                m_Meters.Define(uIndex, aValues[i].m_pName, -60.0, 12.0, -60.0, aValues[i].m_eAlg,
                                aValues[i].m_eAlg == kSyncPeak ? 11.8 : 0.0);
                // One ID for both sides: the effect posts under it, and TimedIdle and the editor
                // find it through m_Meters. The effect skips IDs that are 0.
                const UISyncManager::TID id = (*aValues[i].m_pIDs)[c] = m_Meters.ID(uIndex);
                // The effect posts the plain peak under this ID as well, so the hold comes from
                // the time set here.
                if (i == kPeakHoldValue)
                    pManager->SetHoldTimeForParameterWithID(id, 0.8);
                // Covers both margins, as they are the last two of EValue.
                if (i >= kPeakMarginValue)
                    KeepLast(id);
            }
    }

    std::unique_ptr<CLevelMeterFX> m_pFX;
    CSyncValues m_Meters{ this };
};
} // namespace
}

CPlugInShell* NewInstanceCPeakRMSMeterShell() { return new CPeakRMSMeterShell; }
