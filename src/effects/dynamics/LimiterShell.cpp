/*
 * Presents the limiter as a plug-in with its parameters, its meters and the conversion of older
 * settings. EngineChange passes parameter values to CLimiterFX, OnExecute runs it on a block, and
 * ControlChange updates what the user and the host see, such as hidden switches and the delay.
 * TimedIdle turns the engine's gain into the reduction readout, and UserIdle broadcasts the same
 * number. OnSetup creates the engine that the processing and idle methods use without a check, so
 * it has to come before them.
 */
#include "effects/EffectProperties.h"
#include "effects/dynamics/LimiterFX.h"
#include "framework/LayoutList.h"
#include "framework/PlugInShell.h"
#include "framework/TimedIdle.h"

inline namespace vxdsp {

using C = CCTRLController;

namespace {
// Stored settings are read by these numbers, so an existing parameter must keep its own.
enum ELimiterParam : int {
    kGain = 1, kLookahead, kSoftknee, kRelease, kOutputLevel, kGainReduction, kTruePeak, kMode, kNumParams = 13
};
} // namespace

// The gain has 400 positions over 40 dB, which makes steps of 0.1 dB. OnSetSettings and
// OnConvertLegacyAutomation rely on this; another range or count needs a new conversion there.
static constexpr TParamRow kParams[] = {
    // index          kind                name                   short             unit  min   max   positions preset format
    { kGain,          EParamKind::Linear, "Gain",                "Gain",           "dB", -20,  20,   400, 0, "%3.1f", { .plus = true, .neutral = 0 } },
    { kLookahead,     EParamKind::Linear, "Lookahead",           "Lookad",         "ms", 0,    10,   100, 2, "%f", { .plus = true, .flags = C::kFlagTakenOver } },
    { kSoftknee,      EParamKind::OnOff,  "Softknee",            "Knee",           "",   0,    0,    0,   1 },
    { kRelease,       EParamKind::Log,    "Release",             "Rel",            "ms", 2,    2000, 119, 2, "%f", { .digits = -2 } },
    { kOutputLevel,   EParamKind::Linear, "Output Level",        "Level",          "dB", -10,  1,    110, 0, "%f", { .plus = true, .neutral = 0 } },
    { kGainReduction, EParamKind::Linear, "Gain Reduction",      "Gain Reduction", "dB", 0,    50,   100, 0, "%f", { .flags = C::kFlagFixed | C::kFlagTakenOver | C::kFlagReadout | C::kFlagPlayed | C::kFlagNeutralIsMax | C::kFlagNotSaved } },
    { kTruePeak,      EParamKind::OnOff,  "True Peak Detection", "TP",             "",   0,    0,    0,   0, "%f", { .flags = C::kFlagMenu } },
    { kMode,          EParamKind::Menu,   "Limiter Mode",        "Mode",           "",   0,    0,    0,   1, "%f",
        { .flags = C::kFlagTakenOver, .menu = { { "Legacy" }, { "Precision" } } } },
};

// The first versions had fewer parameters and a coarser gain: -20 to 20 dB in 80 steps. In some settings with 11
// parameters the gain is such a step, read as one of today's 400 steps, and therefore low.
static bool HasOldGain(long lCount, float fGain) { return lCount < 11 || (lCount == 11 && fGain <= -14.2f); }

namespace {
class CLimiterShell final : public CPlugInShell, public CTimedIdleClient
{
public:
    CLimiterShell() : CPlugInShell("Limiter", "Limit", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(199), kHasEditor, s_pDynamicPath, nullptr);
        m_pWhat = "keeps peaks from clipping";
    }
    // Ends the idle calls before the members are destroyed, since TimedIdle uses m_pFX.
    ~CLimiterShell() override { UnregisterFromTimedIdle(); }

    tIOConfig const* const* GetIOConfigList() const override { return kThroughLayouts; }
    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kGain, kOutputLevel }; }
    long GetSpecialControl(TSpecialControl eWhich) const override { return eWhich == 10 ? long(kGainReduction) : -1; }
    bool SupportsEditorViewControllers() override { return true; }

    long OnSetup() override
    {
        const bool bSimple = m_bSimplifyPlugInsForSXMobix;
        // The simple variant uses the mobile path and has no true peaks, hence the same flag
        // twice, once negated.
        m_pFX = std::make_unique<CLimiterFX>(GetSampleRate(), NumOutputChannels(), 512, !bSimple, bSimple);
        TLimiterMeters::Define(m_Meters, "Limiter", kSyncMaximum, 0.0);
        m_pFX->m_pSyncValues = &m_Meters;
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        // Not before m_pFX exists, because TimedIdle uses it unchecked.
        RegisterForTimedIdle();
        if (bSimple) {
            // The simple variant is held at these values: Legacy with soft knee, 0.5 ms look-ahead
            // and 500 ms release.
            static constexpr EFaderRestrictions::TValue kFixed[] = {
                { kGain, 0.0f }, { kLookahead, 0.5f }, { kSoftknee, 1.0f }, { kRelease, 500.0f }, { kOutputLevel, 0.0f },
                { kTruePeak, 0.0f }, { kMode, 0.0f }
            };
            ApplyFaderRestrictions({ 0, nullptr, long(std::size(kFixed)), nullptr, kFixed });
        }
        return 0;
    }

    void ControlChange(long lIndex) override
    {
        if (lIndex == kMode) {
            if (!m_bSimplifyPlugInsForSXMobix) { // there both switches stay fixed
                // Each algorithm shows its own switch
                const bool bPrecision = CtrlValue(kMode) != 0.0f;
                SetControllerHidden(kSoftknee, bPrecision);
                SetControllerHidden(kTruePeak, !bPrecision);
            }
            AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
        }
        // Just these three parameters enter the delay. Exchange stores the new delay and returns
        // the last one reported, so the host is told of real changes and not of each movement.
        if (lIndex == kLookahead || lIndex == kTruePeak || lIndex == kMode)
            if (const long lDelay = GetProcessDelay(); m_lReportedDelay.Exchange(lDelay) != lDelay)
                SetProcessDelayChanged();
    }

    void EngineChange(long lIndex, float fValue) override
    {
        switch (lIndex) {
        case kGain: m_pFX->Coefficients(CLimiter::eCoeffInputGain, fValue); break;
        case kLookahead: m_pFX->Coefficients(CLimiter::eCoeffLookahead, fValue); break;
        case kSoftknee: m_pFX->Coefficients(CLimiter::eCoeffSoftKnee, fValue); break;
        case kRelease:
            m_pFX->Coefficients(CLimiter::eCoeffRelease, fValue);
            // Asked for after Coefficients has taken the new release, since the gate is the number
            // of frames which that release needs.
            SetRegionGate(m_pFX->RegionGate());
            break;
        case kOutputLevel: m_pFX->Coefficients(CLimiter::eCoeffOutputCeiling, fValue); break;
        case kTruePeak: m_pFX->Coefficients(CLimiter::eCoeffTruePeak, fValue); break;
        case kMode: m_pFX->Coefficients(CLimiter::eCoeffMode, fValue); break;
        default: break;
        }
    }

    long GetProcessDelay() override
    {
        // Computed from the controls and not from the engine's state, so ControlChange gets the
        // new delay even if EngineChange has not passed the value on yet. Before OnSetup the
        // answer is 0.
        return m_pFX ? m_pFX->DelayWith(CtrlValue(kLookahead), CtrlValue(kTruePeak) > 0.0f, long(CtrlValue(kMode))) : 0;
    }

    void OnExecute(TProcessInfo* pInfo) override
    {
        // Without users of the plug-in the output meters need not run.
        m_pFX->SetMetersActive(NumPlugInUsers() != 0);
        m_pFX->Process(pInfo);
    }
    void OnReset() override
    {
        m_pFX->Reset();
        BroadcastNotification(kNewsReset, nullptr, false);
    }

    void TimedIdle() override
    {
        // The engine keeps the gain of its last block. Without this test the readout would stay at
        // that reduction after playback stops.
        const bool bPlays = m_pFX->SecondsSinceProcess() < 0.5;
        const float fReduction = bPlays ? -m_pFX->GetGRPeakdB() : 0.0f;
        m_fReduction = fReduction;
        C* pShown = GetController(kGainReduction);
        long lPosition = 0;
        // The readout has 100 positions for 50 dB, so one step is 0.5 dB. A reduction of 0.1 dB
        // would end up at position 0; if it is above the rounding floor, it is raised to position
        // 1 and stays visible.
        if (fReduction <= m_pFX->GetGRLimitdB())
            pShown->SetValue(0.0f);
        else if (pShown->MapValueToFaderPos(fReduction, lPosition))
            pShown->SetFaderPosition(std::max(lPosition, 1L));
    }
    void UserIdle() override
    {
        // The exact value, without the floor and the steps of the readout.
        BroadcastNotification(kNewsReduction, KolxAdopt(KolxNumberWithFloat(m_fReduction)).Get(), false);
    }

    void const* GetSyncValueInfo(void const* pID) override { return TLimiterMeters::Info(m_Meters, pID); }

    // Older settings
    using CPlugInShell::CheckCompatibility;
    bool CheckCompatibility(tSetHeader const& header, std::vector<TConvertAutoParam>* pConversions) override
    {
        const bool bFits = CheckCompatibility(header);
        // Asks for gain automation to be converted from 80 steps. Settings with 11 parameters can
        // be of either kind; OnConvertLegacyAutomation decides that by the stored gain.
        if (bFits && pConversions && header.count <= 11)
            pConversions->push_back({ kGain, 80 });
        return bFits;
    }

    using CPlugInShell::OnSetSettings;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override
    {
        // Goes first, because it loads the controls that the corrections below then overwrite.
        if (!CPlugInShell::OnSetSettings(pBlob, lSize, lFlags))
            return false;
        const CStoredSetting setting(pBlob, lSize);
        const long lStored = setting.Count();
        const auto set = [this](int iIndex, float f) { GetController(iIndex)->SetValue(f, C::kModeHostText); };
        // Fewer than 8 parameters means that there was no mode yet, so Legacy without true peaks
        // is set. With exactly 8, the menu value 0 becomes Legacy, 1 Precision and 2 Precision
        // with true peaks. With 11, an old 0 dB was step 40 and reads as -20 + 40 * 0.1 = -16 dB;
        // (-16 + 20) * 10 gives 40 again, and -20 + 0.5 * 40 gives 0 dB.
        if (lStored < 8) {
            set(kMode, 0.0f);
            set(kTruePeak, 0.0f);
        } else if (lStored == 8) { // it had one menu for both
            set(kMode, setting.Get(kTruePeak) > 0.0f ? 1.0f : 0.0f);
            set(kTruePeak, setting.Get(kTruePeak) == 2.0f ? 1.0f : 0.0f);
        } else if (lStored == 11 && HasOldGain(lStored, setting.Get(kGain))) {
            set(kGain, -20.0f + 0.5f * std::trunc((setting.Get(kGain) + 20.0f) * 10.0f));
        }
        return true;
    }

    bool OnConvertLegacyAutomation(std::vector<TConvertAutoEvent>& vIn, std::vector<TConvertAutoEvent>& vOut,
                                   void const* pBlob, long lSize) override
    {
        const tSetHeader header = pBlob && lSize >= long(sizeof header) ? ReadSetHeader(pBlob) : tSetHeader{};
        float fGain = 0.0f;
        GetValueFromSetting(pBlob, lSize, kGain, fGain);
        for (TConvertAutoEvent event : vIn) {
            // Events for other parameters and those with flag 1 are left out of the result.
            if (event.index != kGain || event.flags & 1)
                continue;
            // Old positions are steps of 0.5 dB: position 50 means 5 dB, which is position 250 of
            // today's 400. The clamp keeps positions above 80 at 20 dB.
            if (HasOldGain(long(header.count), fGain))
                GetController(kGain)->MapValueToFaderPos(
                    std::clamp(-20.0f + 0.5f * float(event.position), -20.0f, 20.0f), event.position);
            vOut.push_back(event);
        }
        return true;
    }

private:
    using enum Limiter::ENews;

    // Null until OnSetup.
    std::unique_ptr<CLimiterFX> m_pFX;
    CSyncValues m_Meters{ this };
    TShared<float> m_fReduction{ 0.0f };
    // No delay is negative, so the first comparison in ControlChange differs and the delay is
    // reported.
    TShared<long> m_lReportedDelay{ -1 };
};
} // namespace
}

CPlugInShell* NewInstanceCLimiterShell() { return new CLimiterShell; }
