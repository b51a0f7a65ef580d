/*
 * Runs a noise gate that can also work as a ducker, on top of a shared gate base class. OnSetup
 * makes the gate and its parameters from one table, UpdateGate turns their values into the gate's
 * coefficients, and OnExecute processes a block and then posts the gate's activity for a meter.
 * Gate and ducker have separate depth faders, of which one is shown. Old settings and automation
 * held both depths in a single fader, so loading and automation conversion split it into a mode
 * and a depth.
 */
#include "effects/dynamics/GateBaseShell.h"
#include "framework/MeterInfo.h"
#include <cstring>

inline namespace vxdsp {

using C = CCTRLController;

namespace {
// Stored settings and automation refer to parameters by these numbers, so existing ones must stay
// and a new one goes just before kNumParams. Index 0 has no parameter, which is why kNumParams is
// 16 for 15 rows.
enum ENoisegateParam : int {
    kThreshold = 1, kHysteresis, kReduction, kAttack, kHold, kRelease, kHighCutoff, kLowCutoff, kLookahead, kMonitor,
    kActivity, kCharacteristics, kFilterOn, kMode, kDucking, kNumParams
};
} // namespace

static constexpr TParamRow kParams[] = {
    // index            kind                name               short     unit  min   max    positions preset format
    { kThreshold,       EParamKind::Linear, "Threshold",       "Thr",    "dB", -100, 0,     100, -20 },
    { kHysteresis,      EParamKind::Linear, "Hysteresis",      "Hyst",   "dB", -20,  0,     40,  -3 },
    { kReduction,       EParamKind::Linear, "Reduction",       "Red",    "dB", -100, 0,     100, -100, "%f", { .plus = true } },
    { kDucking,         EParamKind::Linear, "Ducking",         "Duck",   "dB", -100, 0,     100, -20, "%f", { .plus = true } },
    { kAttack,          EParamKind::Linear, "Attack",          "Att",    "ms", 0,    100,   100, 1 },
    { kHold,            EParamKind::Linear, "Hold",            "Hold",   "ms", 0,    1000,  100, 0 },
    { kRelease,         EParamKind::Poly,   "Release",         "Rel",    "ms", 0,    10000, 200, 3, "#5.1f", { .digits = 5, .exponent = 6, .linearShare = 0.02f } },
    { kHighCutoff,      EParamKind::Log,    "High Cutoff",     "Key Hi", "Hz", 200,  20000, 100, 20000, "%f", { .digits = -2 } },
    { kLowCutoff,       EParamKind::Log,    "Low Cutoff",      "Key Lo", "Hz", 20,   10000, 100, 20, "%f", { .digits = -2 } },
    { kLookahead,       EParamKind::Linear, "Lookahead",       "Lookad", "ms", 0,    20,    100, 0, "#3.1f", { .flags = C::kFlagTakenOver } },
    { kMonitor,         EParamKind::OnOff,  "Monitor",         "Monitr", "",   0,    0,     0,   0, "%f", { .softMute = true } },
    { kActivity,        EParamKind::Linear, "Gate Activity",   "GtAct",  "",   1,    3,     2,   1, "%f",
        { .flags = C::kFlagFixed | C::kFlagHidden | C::kFlagTakenOver | C::kFlagNotSaved } },
    { kCharacteristics, EParamKind::Menu,   "Characteristics", "FltMde", "",   0,    0,     0,   0, "%f", { .menu = { { "Bandpass" }, { "Band Reject" } } } },
    { kFilterOn,        EParamKind::OnOff,  "Filter On",       "FltrOn", "",   0,    0,     0,   0 },
    { kMode,            EParamKind::Menu,   "Mode",            "Mode",   "",   0,    0,     0,   0, "%f", { .menu = { { "Gate" }, { "Ducker" } } } },
};

namespace {
class CNoisegateShell final : public CGateBaseShell
{
public:
    CNoisegateShell() : CGateBaseShell("Noise Gate", "Gate", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(179), kHasEditor, s_pDynamicPath, nullptr);
        m_pWhat = "mutes the noise between sounds";
    }

    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kThreshold, kReduction, kDucking }; }
    short GetCurrentSettingsVersion() override { return 2; }
    // The delay follows the lookahead fader and the sample rate, so it can change while the
    // plug-in is in use.
    long GetProcessDelay() override { return CNoisegateFX::LookaheadFrames(CtrlValue(kLookahead), GetSampleRate()); }

    long OnSetup() override
    {
        MakeGate(false);
        m_Activity.Define(0, "NoiseGateActivity", 0.0, 1.0, 0.0, kSyncMaximum);
        AddControllers(kParams);
        // These presets replace those of the table, so they need the controllers that
        // AddControllers made and must be in place before the reset below applies them.
        if (m_bSimplifyPlugInsForSXMobix)
            for (const auto& [iIndex, fPreset] :
                 { std::pair{ kHysteresis, -7.0f }, { kHold, 100.0f }, { kRelease, 100.0f }, { kLookahead, 0.2f } })
                GetController(iIndex)->SetPresetValue(fPreset);
        ResetAllControllersToDefaultValue();
        if (m_bSimplifyPlugInsForSXMobix) {
            static constexpr long kFree[] = { kThreshold };
            static constexpr EFaderRestrictions::TPosition kFixed[] = {
                { kHysteresis, 28 }, { kReduction, 0 }, { kAttack, 1 }, { kHold, 16 }, { kRelease, 27 }, { kHighCutoff, 100 },
                { kLowCutoff, 0 }, { kLookahead, 3 }, { kMonitor, 0 }
            };
            ApplyFaderRestrictions({ 1, kFree, long(std::size(kFixed)), kFixed, nullptr });
        }
        return 0;
    }

    void ControlChange(long lIndex) override
    {
        CGateBaseShell::ControlChange(lIndex);
        if (lIndex != kMode)
            return;
        // Shows the one depth fader that UpdateGate reads in this mode and hides the other.
        const bool bDucks = CtrlValue(kMode) != 0.0f;
        SetControllerHidden(kReduction, bDucks);
        SetControllerHidden(kDucking, !bDucks);
        AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
    }

    // The monitor plays the key without delay
    unsigned GetPeculiarities() const override { return kEarlyMonitor; }
    void OnExecute(TProcessInfo* pInfo) override
    {
        m_pFX->Process(pInfo);
        // The envelope is read after the block has been processed, so the value belongs to the
        // block's end and is stamped with position plus frames. An envelope of 1 posts 0, and an
        // envelope of 0 posts 1.
        m_Activity.Post(0, 1.0 - m_pFX->GetEnv(), pInfo->m_lPosition + pInfo->m_lFrames);
    }

    void const* GetSyncValueInfo(void const* pID) override
    {
        return VXSyncValueIDCpp(pID).GetIndex() == 0 ? MeterInfo("Activity", 0.0, 1.0, m_Activity.ID(0)) : nullptr;
    }

    // Older settings: without the mode, a reduction above 0 dB meant ducking
    static bool IsLegacySetting(tSetHeader const& header) { return header.count < 13; }
    bool CheckSettingVersion(short sVersion) override { return sVersion <= GetCurrentSettingsVersion(); }
    using CPlugInShell::CheckCompatibility;
    bool CheckCompatibility(tSetHeader const& header, std::vector<TConvertAutoParam>* pConversions) override
    {
        const bool bFits = CheckCompatibility(header);
        // pConversions may be null, and then the fit alone is answered. 120 is the number of fader
        // positions that the old reduction had, as OnConvertLegacyAutomation assumes.
        if (bFits && pConversions && IsLegacySetting(header))
            pConversions->push_back({ kReduction, 120 });
        return bFits;
    }

    using CPlugInShell::OnSetSettings;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override
    {
        // The base loads the values first; the old reduction is split afterwards, so that loading
        // can't overwrite the mode and ducking set here.
        if (!CPlugInShell::OnSetSettings(pBlob, lSize, lFlags))
            return false;
        const CStoredSetting setting(pBlob, lSize);
        // The fallback of -100 dB means that a setting without this value isn't switched to
        // ducking. A stored 12 dB becomes mode 1 with a ducking of -12 dB, which UpdateGate turns
        // back into +12.
        const float fReduction = setting.Get(kReduction, -100.0f);
        if (IsLegacySetting(setting.Header()) && fReduction > 0.0f) {
            GetController(kMode)->SetValue(1.0f);
            GetController(kDucking)->SetValue(-fReduction);
        }
        return true;
    }

    bool OnConvertLegacyAutomation(std::vector<TConvertAutoEvent>& vIn, std::vector<TConvertAutoEvent>& vOut,
                                   void const*, long) override
    {
        // Works on a copy, which serves for two output events: first the depth, then the mode that
        // goes with it.
        for (TConvertAutoEvent event : vIn) {
            if (event.flags & 1)
                continue;
            // Position 90 gives -10 dB and stays a reduction at position 90, with mode 0. Position
            // 110 gives 10 dB and becomes a ducking of -10 dB at position 90, with mode 1.
            const float fReduction = float(event.position) - 100.0f; // 120 positions up to 20 dB
            const bool bDucks = fReduction > 0.0f;
            if (bDucks)
                event.index = kDucking;
            GetController(bDucks ? kDucking : kReduction)
                ->MapValueToFaderPos(bDucks ? -fReduction : fReduction, event.position);
            vOut.push_back(event);
            event.index = kMode;
            event.position = bDucks;
            vOut.push_back(event);
        }
        return true;
    }

private:
    // The gate takes both depths through m_fReduction, told apart by their sign: a ducking of -20
    // dB arrives as +20, while a reduction arrives as zero or less.
    void UpdateGate(CNoisegateFX& gate) override
    {
        // With the filter off, the gate gets the full range from 20 Hz to 20 kHz and filter mode
        // 0, while the faders keep their values.
        const bool bFilter = CtrlValue(kFilterOn) != 0.0f;
        gate.Coefficients({ .m_fThreshold = CtrlValue(kThreshold),
                            .m_fHysteresis = CtrlValue(kHysteresis),
                            .m_fReduction = CtrlValue(kMode) != 0.0f ? -CtrlValue(kDucking) : CtrlValue(kReduction),
                            .m_fAttackMs = CtrlValue(kAttack),
                            .m_fHoldMs = CtrlValue(kHold),
                            .m_fReleaseMs = CtrlValue(kRelease),
                            .m_fHighCut = bFilter ? CtrlValue(kHighCutoff) : 20000.0f,
                            .m_fLowCut = bFilter ? CtrlValue(kLowCutoff) : 20.0f,
                            .m_fLookAheadMs = CtrlValue(kLookahead),
                            .m_fKeyListen = CtrlValue(kMonitor),
                            .m_iFilterMode = bFilter ? int(CtrlValue(kCharacteristics)) : 0 });
    }

    CSyncValues m_Activity{ this };
};
} // namespace
}

CPlugInShell* NewInstanceCNoisegateShell() { return new CNoisegateShell; }
