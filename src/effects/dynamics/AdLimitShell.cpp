/*
 * Wraps CAdLimit as a plug-in: kParams describes the controls, and the class carries their values
 * to the limiter and its levels back. ControllerChange and EngineChange feed the limiter,
 * OnExecute runs the audio through it, TimedIdle writes the two readout controls, and UserIdle
 * sends levels and peak texts to the editor. Except for UserIdle, the methods use m_pFX unchecked,
 * so OnSetup has to succeed first.
 */
#include "effects/EffectProperties.h"
#include "effects/dynamics/AdLimit.h"
#include "framework/PlugInShell.h"
#include "framework/TimedIdle.h"
#include "params/CTRLMenu.h"
#include "params/LinkRules.h"
#include "params/NumberText.h"
#include <algorithm>

inline namespace vxdsp {

using C = CCTRLController;

namespace {
enum EAdLimitParam : int {
    kInputScale = 1, kGain, kOutCeiling, kFixed, kLookahead, kRemoveDC, kOptimalLookahead, kGainReduction, kTruePeak,
    // Index 10 stays free, so kNumParams is 12 and counts index 0 and index 10 too, which have no
    // row in kParams.
    kApplyLookahead = 11, kNumParams
};
} // namespace

// kApplyLookahead has no row because OnSetup builds it as a menu toggle. The kFixed row has no
// name and no range; it just fills index 4.
static constexpr TParamRow kParams[] = {
    // index             kind                name                   short             unit  min  max  positions preset format
    { kInputScale,       EParamKind::Linear, "Input Scale",         "Input",          "dB", -10, 10,  100, 0, "%f", { .plus = true } },
    { kGain,             EParamKind::Linear, "Gain",                "Gain",           "dB", 0,   12,  120, 3, "%f", { .plus = true } },
    { kOutCeiling,       EParamKind::Linear, "Out Ceiling",         "Ceilng",         "dB", -2,  0,   20,  0 },
    { kFixed,            EParamKind::Fix,    "",                    "",               "",   0,   0,   0,   1 },
    { kLookahead,        EParamKind::Linear, "Lookahead",           "Lookahead",      "ms", 20,  200, 180, 50, "%f", { .flags = C::kFlagTakenOver } },
    { kRemoveDC,         EParamKind::OnOff,  "Remove DC",           "Rem DC",         "",   0,   0,   0,   1, "%f", { .softMute = true } },
    { kOptimalLookahead, EParamKind::Linear, "Optimal Lookahead",   "Lookahead",      "ms", 0,   200, 200, 0, "%f", { .flags = C::kFlagFixed | C::kFlagTakenOver | C::kFlagReadout | C::kFlagPlayed | C::kFlagNeutralIsMax | C::kFlagNotSaved } },
    { kGainReduction,    EParamKind::Linear, "Gain Reduction",      "Gain Reduction", "dB", 0,   50,  100, 0, "%f", { .flags = C::kFlagFixed | C::kFlagTakenOver | C::kFlagReadout | C::kFlagPlayed | C::kFlagNeutralIsMax | C::kFlagNotSaved } },
    { kTruePeak,         EParamKind::OnOff,  "True Peak Detection", "TP Detection",   "",   0,   0,   0,   0 },
};

namespace {
class CAdLimitShell final : public CPlugInShell, public CTimedIdleClient
{
public:
    CAdLimitShell() : CPlugInShell("Adaptive Limiter", "AdLimit", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(193), kHasEditor, s_pDynamicPath, nullptr);
        m_pWhat = "makes a mix louder by rounding its peaks";
    }
    // Unregisters before the members go, since TimedIdle uses m_pFX.
    ~CAdLimitShell() override { UnregisterFromTimedIdle(); }

    long GetNumControllers() const override { return kNumParams; }
    // Covers indices 0 to 9, which leaves out kApplyLookahead.
    long GetNumSavedControllers() const override { return kTruePeak + 1; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kGain, kOutCeiling }; }
    long GetSpecialControl(TSpecialControl eWhich) const override
    {
        return eWhich == kControlGainReduction ? long(kGainReduction) : -1;
    }
    bool SupportsEditorViewControllers() override { return true; }
    // The look-ahead is the whole delay reported: 50 ms at 48 kHz gives 2400 frames.
    long GetProcessDelay() override { return long(CtrlValue(kLookahead) * 0.001f * GetSampleRate()); }

    long OnSetup() override
    {
        // CAdLimit takes a single channel count for both sides, so they have to agree before it is
        // built.
        if (NumInputChannels() != NumOutputChannels())
            return kErrChannelCounts;
        m_pFX = std::make_unique<CAdLimit>(GetSampleRate(), NumInputChannels(), 512, true);
        TLimiterMeters::Define(m_Meters, "AdLimiter", kSyncPeak, 11.8);
        // The limiter keeps a plain pointer to this member, so m_Meters must be defined by now and
        // stay in place while audio runs.
        m_pFX->m_pSyncValues = &m_Meters;
        AddControllers(kParams);
        auto pApply = std::make_unique<CCTRLMenuToggle>("Apply Lookahead", "Apply", this, "", "");
        pApply->SetFlag(C::kFlagTakenOver | C::kFlagMomentary | C::kFlagNotSaved);
        AddController(kApplyLookahead, 0.0f, std::move(pApply));
        NewDependency(std::make_unique<CDEPAutoOff>(this, kApplyLookahead, 0.0f, false));
        ResetAllControllersToDefaultValue();
        // Comes last, as TimedIdle needs both m_pFX and the readout controllers.
        RegisterForTimedIdle();
        return 0;
    }

    void EngineChange(long lIndex, float fValue) override
    {
        // TSettings has no field for DC removal, so this switch takes its own way to the limiter.
        if (lIndex == kRemoveDC)
            m_pFX->SetDCRemoval(fValue == 1.0f);
    }
    void ControllerChange(C*) override
    {
        // Any change sends the complete settings, so it doesn't matter which controller has moved.
        m_pFX->Coefficients({ .m_fInputScale = CtrlValue(kInputScale),
                              .m_fGain = CtrlValue(kGain),
                              .m_fCeiling = CtrlValue(kOutCeiling),
                              .m_fLookaheadMs = CtrlValue(kLookahead),
                              .m_bTruePeak = CtrlValue(kTruePeak) > 0.0f },
                            GetSampleRate());
        const float fRing = CtrlValue(kRemoveDC) != 0.0f ? 0.15f : 0.0f; // s, of the high pass
        // Look-ahead plus ring: with 50 ms and Remove DC on, 48 kHz gives 2400 + 7200 = 9600
        // frames.
        SetRegionGate(GetProcessDelay() + long(fRing * GetSampleRate()));
    }

    void ControlChange(long lIndex) override
    {
        switch (lIndex) {
        case kLookahead: SetProcessDelayChanged(); break;
        // Writes the look-ahead's present value back to it, so the number stays and only the
        // kModeHostText update takes place.
        case kTruePeak: GetController(kLookahead)->SetValue(CtrlValue(kLookahead), C::kModeHostText); break;
        case kApplyLookahead:
            // The toggle's return to 0 also arrives here and must not copy the value again.
            if (CtrlValue(kApplyLookahead) != 0.0f)
                GetController(kLookahead)->SetValue(CtrlValue(kOptimalLookahead));
            break;
        }
    }

    void OnExecute(TProcessInfo* pInfo) override
    {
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
        // Without audio the limiter's last value would stand still, so after a second the readout
        // goes to 0.
        const float fPeak = m_pFX->SecondsSinceProcess() > 1.0 ? 0.0f : m_pFX->GetShownPeak();
        GetController(kGainReduction)->SetValue(fPeak, C::kSnap | C::kFilter | C::kReport);
        // A longest half-wave of 1440 frames at 48 kHz is 30 ms; GetOptimalOffset adds 1 ms, and
        // the true-peak limiter's delay another 10, which makes 41. The clamp matches the range of
        // kLookahead, so Apply Lookahead can take the value over as it is.
        const float fOptimal = 1000.0f * m_pFX->GetOptimalOffset() + (CtrlValue(kTruePeak) != 0.0f ? 10.0f : 0.0f);
        GetController(kOptimalLookahead)->SetValue(std::clamp(fOptimal, 20.0f, 200.0f), C::kSnap | C::kFilter);
    }

    void UserIdle() override
    {
        // The idle call may come before OnSetup has made the limiter.
        if (!m_pFX)
            return;
        // Each call starts the highest levels afresh, so they are fetched once per idle and worked
        // on as a copy.
        CAdLimit::TLevels levels = *m_pFX->GetLevelsForUI();
        if (levels.m_fSecondsAgo > 1.0f)
            levels.m_aInput[0] = levels.m_aInput[1] = levels.m_aOutput[0] = levels.m_aOutput[1] = -100.0f;
        // A mono instance fills channel 0 only; the copy makes both editor meters show it.
        if (NumOutputChannels() == 1) {
            levels.m_aInput[1] = levels.m_aInput[0];
            levels.m_aOutput[1] = levels.m_aOutput[0];
        }
        // The four indicators are cleared once, at the first idle with a limiter; after that, Show
        // only turns them on.
        if (!m_bIndicatorsCleared)
            for (long i = 0; i < 4; ++i)
                Tell(kFirstClears + i, kKolxFalse);
        m_bIndicatorsCleared = true;
        Show(levels.m_aInput, kInputLevel, kInputOver, kInputPeakText, m_fHeldInput);
        Show(levels.m_aOutput, kOutputLevel, kOutputOver, kOutputPeakText, m_fHeldOutput);
    }

    void Notify(long lCode, void const* pData) override
    {
        // The held value drops below any real level, so the next one above -100 dB writes a new
        // peak text.
        if (lCode == kClearInputPeak)
            m_fHeldInput = -1e10f;
        else if (lCode == kClearOutputPeak)
            m_fHeldOutput = -1e10f;
        else
            CPlugInShell::Notify(lCode, pData);
    }

    void const* GetPropertyInfo(void const* pID) override
    {
        return IsOwnProperty(pID) ? static_cast<void const*>(VXPlugInUserDataCpp_PropertyInfo(false, true))
                                  : CPlugInShell::GetPropertyInfo(pID);
    }
    void const* OnGetProperty(void const* pID) override
    {
        // Own properties can't be read here: their values go out only as broadcasts from Tell.
        return IsOwnProperty(pID) ? nullptr : CPlugInShell::OnGetProperty(pID);
    }

    void const* GetSyncValueInfo(void const* pID) override { return TLimiterMeters::Info(m_Meters, pID); }

private:
    using enum AdaptiveLimiter::EProperty;
    using enum AdaptiveLimiter::ECommand;
    using enum AdaptiveLimiter::ENews;

    static bool IsOwnProperty(void const* pID)
    {
        const long lMain = VXPropertyIDCpp(pID).GetMainID();
        return lMain >= kInputLevel && lMain <= kLastProperty;
    }
    void Tell(long lProperty, void const* pValue) { BroadcastPropertyChange(MakePropertyID(lProperty), pValue, false); }

    // The IDs of the two channels are consecutive, so lLevel + 1 and lOver + 1 belong to the
    // second one.
    void Show(float const* pLevels, long lLevel, long lOver, long lText, TShared<float>& fHeld)
    {
        for (long c = 0; c < 2; ++c) {
            if (pLevels[c] >= 0.0f)
                Tell(lOver + c, kKolxTrue);
            Tell(lLevel + c, KolxAdopt(KolxNumberWithFloat(pLevels[c])).Get());
        }
        const float fHighest = std::max(pLevels[0], pLevels[1]);
        // The text only climbs: with -3.2 held, -5.0 changes nothing and -1.0 prints "-1.0 dB".
        // The -100 that UserIdle puts in for stopped audio never counts as a peak.
        if (fHighest > -100.0f && fHighest > fHeld) {
            fHeld = fHighest;
            char acText[32];
            PrintNumber(acText, sizeof acText, "%2.1f dB", double(fHighest));
            Tell(lText, KolxAdopt(KolxStringCreate(acText)).Get());
        }
    }

    std::unique_ptr<CAdLimit> m_pFX;
    CSyncValues m_Meters{ this };
    TShared<float> m_fHeldInput{ -1e10f }, m_fHeldOutput{ -1e10f };
    bool m_bIndicatorsCleared = false;
};
} // namespace
}

CPlugInShell* NewInstanceCAdLimitShell() { return new CAdLimitShell; }
