/*
 * Presents the reverb to the host: a parameter table, the delay to compensate, and the envelope
 * for the editor. A changed parameter goes through ControlChange, which updates what host and
 * editor must know, and through ControllerChange, which hands the complete settings to CGrotto.
 * The editor isn't told at once: a flag is set, and UserIdle sends the message later.
 */
#include "effects/EffectProperties.h"
#include "effects/reverb/classic/Grotto.h"
#include "effects/reverb/classic/ReverbBaseShell.h"

inline namespace vxdsp {

namespace {
// ControlChange relies on kPreDelay to kRelease being neighbours. Numbering starts at 1, so
// kNumParams is 16 for 15 parameters and counts the unused index 0 as well.
enum EGrottoParam : int {
    kMix = 1, kDryDelay, kPreDelay, kAttack, kDecay, kSustain, kHold, kRelease, kDensity, kCrossover, kLowLevel,
    kHighCut, kSpread, kDry, kWet, kNumParams
};
} // namespace

// Apart from High Cut, the ranges lie within the limits that CGrotto::Coefficients clamps to. The
// 99 positions from 10 to 1000 ms make steps of 10 ms.
static constexpr TParamRow kParams[] = {
    // index      kind                   name                short     unit  min   max    positions preset format
    { kMix,       EParamKind::Linear,    "Mix",              "Mix",    "%",  0,    100,   100, 50,   "%f", { .flags = kHiddenMix } },
    { kDry,       EParamKind::Linear,    "Dry",              "Dry",    "%",  0,    100,   100, 50 },
    { kWet,       EParamKind::Linear,    "Wet",              "Wet",    "%",  0,    100,   100, 50 },
    { kDryDelay,  EParamKind::Linear,    "Dry Signal Delay", "DryDel", "ms", 0,    5000,  500, 0 },
    { kPreDelay,  EParamKind::Linear,    "Predelay",         "PreDel", "ms", 10,   1000,  99,  10 },
    { kAttack,    EParamKind::Linear,    "Attack",           "Attack", "ms", 10,   1000,  99,  10 },
    { kDecay,     EParamKind::Linear,    "Decay",            "Decay",  "ms", 10,   1000,  99,  10 },
    { kSustain,   EParamKind::Linear,    "Sustain",          "Sus",    "%",  0,    100,   100, 100 },
    { kHold,      EParamKind::Linear,    "Hold",             "Hold",   "ms", 10,   1000,  99,  10 },
    { kRelease,   EParamKind::Linear,    "Release",          "Rel",    "ms", 10,   1000,  99,  20 },
    { kDensity,   EParamKind::Linear,    "Density",          "Densty", "%",  0,    100,   100, 50 },
    { kCrossover, EParamKind::Log,       "Crossover",        "Xover",  "Hz", 100,  1000,  119, 500,  "%f", { .digits = -2 } },
    { kLowLevel,  EParamKind::TwoLinear, "Low Freq Level",   "LowLvl", "dB", -100, 12,    104, 0,    "%f", { .plus = true, .breakValue = -20, .breakPosition = 40 } },
    // High Cut: values above 6000 Hz sound like 6000 Hz. The range stays as it is, because automation stores positions
    // in it.
    { kHighCut,   EParamKind::Log,       "High Cut",         "HiCut",  "Hz", 1000, 12000, 119, 5000, "%f", { .digits = -2 } },
    { kSpread,    EParamKind::Linear,    "Spread",           "Spread", "%",  0,    200,   100, 100 },
};

namespace {
class CGrottoShell final : public CReverbBaseShell
{
public:
    CGrottoShell() : CReverbBaseShell("Grotto", nullptr, "Grotto", 0)
    {
        SetPluginInfo(EPlugInID(166), kHasEditor, s_pReverbPath, nullptr);
        m_pWhat = "reverb with a shaped tail: gated, swelling";
    }

    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kDry, kWet }; }
    // Hosts compensate the delay of the dry sound, so that the reverb comes before it
    long GetProcessDelay() override { return m_lDelay; }
    unsigned GetPeculiarities() const override { return kRemembersLoudness | kEarlyMonitor; }
    // On a bus only the reverb is wanted. Dry and Wet are set after Mix, so that they have the
    // last word over what FollowMix derives from it.
    long SetControlsForBusUsage() override
    {
        SetParam(kMix, 100.0f);
        SetParam(kDry, 0.0f);
        SetParam(kWet, 100.0f);
        return 1;
    }

    long OnSetup() override
    {
        // Has to exist before the controllers get their values, because ControllerChange uses it
        // without asking.
        m_pFX = std::make_unique<CGrotto>(GetSampleRate(), NumInputChannels(), NumOutputChannels());
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void ControlChange(long lIndex) override
    {
        // Comes first, so that the settings read further down already contain the Dry and Wet that
        // follow from Mix.
        if (lIndex == kMix)
            FollowMix(kMix, kDry, kWet);
        if (lIndex >= kPreDelay && lIndex <= kRelease)
            m_bEnvelopeChanged = true;
        if (lIndex == kDryDelay) {
            // Rounded down like the dry delay in CGrotto::Coefficients, so that the host
            // compensates just what is played: 250 ms at 48 kHz are 12000 frames.
            const long lDelay = long(CtrlValue(kDryDelay) * 0.001f * m_fSampleRate);
            // The host hears of it only when the number of whole frames differs, not at each
            // movement of the control.
            if (m_lDelay.Exchange(lDelay) != lDelay) {
                SetProcessDelayChanged();
                AutomationCallback(-1, kHintProcessDelay, -1, kSourceLibrary);
            }
        }
        // With the preset values the envelope lasts 60 ms and the allpass term wins: 0.5 * (60 +
        // 450 + 100) = 305, which doubled gives 610 ms, or about 29280 frames at 48 kHz.
        SetRegionGate(CGrotto::RegionGate(Settings(), m_fSampleRate));
    }
    void ControllerChange(CCTRLController*) override { m_pFX->Coefficients(Settings()); }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

    // The editor draws the envelope
    void const* GetPropertyInfo(void const* pID) override
    {
        return VXPropertyIDCpp(pID).GetMainID() == kEnvelope
                   ? static_cast<void const*>(VXPlugInUserDataCpp_PropertyInfo(false, true))
                   : CPlugInShell::GetPropertyInfo(pID);
    }
    void const* OnGetProperty(void const* pID) override
    {
        if (VXPropertyIDCpp(pID).GetMainID() != kEnvelope)
            return CPlugInShell::OnGetProperty(pID);
        // The editor gets six floats in this order; all are in ms but the sustain, which is in %.
        const float aEnvelope[] = { CtrlValue(kPreDelay), CtrlValue(kAttack), CtrlValue(kDecay),
                                    CtrlValue(kSustain),  CtrlValue(kHold),   CtrlValue(kRelease) };
        return VXPlugInUserDataCpp_Data(aEnvelope, sizeof aEnvelope);
    }
    void UserIdle() override
    {
        // However many controls moved since the last idle call, one message is enough, as the
        // editor then asks for the whole envelope.
        if (m_bEnvelopeChanged.Take())
            BroadcastPropertyChange(MakePropertyID(kEnvelope), nullptr, false);
    }

private:
    using enum Grotto::EProperty;

    // Mix is missing here because it acts only through Dry and Wet. The initializers must keep the
    // order in which TSettings declares its members.
    CGrotto::TSettings Settings() const
    {
        return { .m_fDry = CtrlValue(kDry),
                 .m_fDryDelay = CtrlValue(kDryDelay),
                 .m_fWet = CtrlValue(kWet),
                 .m_fPreDelay = CtrlValue(kPreDelay),
                 .m_fAttack = CtrlValue(kAttack),
                 .m_fDecay = CtrlValue(kDecay),
                 .m_fSustain = CtrlValue(kSustain),
                 .m_fHold = CtrlValue(kHold),
                 .m_fRelease = CtrlValue(kRelease),
                 .m_fDensity = CtrlValue(kDensity),
                 .m_fCrossover = CtrlValue(kCrossover),
                 .m_fLowLevel = CtrlValue(kLowLevel),
                 .m_fHighCut = CtrlValue(kHighCut),
                 .m_fSpread = CtrlValue(kSpread) };
    }

    std::unique_ptr<CGrotto> m_pFX;
    // Kept in frames, so that GetProcessDelay can answer without reading a control.
    TShared<long> m_lDelay{ 0 };
    TShared<bool> m_bEnvelopeChanged{ false };
};
} // namespace
}

// The caller owns the new shell.
CPlugInShell* NewInstanceCGrottoShell() { return new CGrottoShell; }
