// JuniperVerb, and CedarVerb with fewer knobs
#include "effects/reverb/classic/JuniperVerb.h"
#include "effects/reverb/classic/ReverbBaseShell.h"
#include <cmath>

inline namespace vxdsp {

namespace {
// Base of both plug-ins: it owns the effect, passes audio and resets on to it, and creates the
// controllers from a table that the derived class supplies. A derived class sends its controller
// values to the effect in ControllerChange.
class CJuniperBaseShell : public CReverbBaseShell
{
public:
    long OnSetup() override
    {
        // The effect must be there before the controllers get values, since ControllerChange uses
        // it unchecked. Another setup replaces the effect, tail included. An exception from its
        // constructor, for channel counts it can't handle, passes through here.
        m_pFX =
            std::make_unique<CJuniperVerb>(GetSampleRate(), NumInputChannels(), NumOutputChannels(), GetMaxFrames());
        AddControllers(m_Params);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

protected:
    CJuniperBaseShell(char const* pName, char const* pShortName, std::span<TParamRow const> params)
        : CReverbBaseShell(pName, pShortName, nullptr, 0), m_Params(params)
    {}
    // Takes five times the reverb time: 2 s at 48000 Hz gives 480000 frames. As the combs fall by
    // 60 dB per reverb time, even lows at a ratio of 200 % are down by 150 dB by then.
    void ShowTail(int iTime) { SetRegionGate(CJuniperVerb::RegionGate(CtrlValue(iTime), m_fSampleRate)); }

    // Empty until OnSetup, which has to come before OnExecute and OnReset.
    std::unique_ptr<CJuniperVerb> m_pFX;

private:
    // Refers to the table without owning it, so the table must live as long as the shell. Both
    // derived classes pass a static one.
    const std::span<TParamRow const> m_Params;
};

class CJuniperVerbShell final : public CJuniperBaseShell
{
    // These numbers also find a value in a stored setting, see OnSetSettings, so existing ones
    // have to stay when a control is added. 17 and 18 have no controller.
    enum EParam : int {
        kMix = 1, kPreDelay, kRoomSize, kShape, kBase, kBalance, kInitialDelay, kSpread, kTime, kDensity, kLowRatio,
        kCrossover, kHighCut, kLowLevel, kDiffusion, kScale, kDry = 19, kWet, kNumParams
    };
    // Rows carry their own index and needn't follow the enum: Dry and Wet stand right after Mix.
    // For TwoLinear the break splits the positions into a fine and a coarse part: Predelay has 50
    // steps of 1 ms up to 50 ms, then 75 steps of 2 ms up to 200 ms. Reverb Time has 90 steps of
    // 0.05 s up to 5 s, then 30 of 0.5 s.
    static constexpr TParamRow kParams[] = {
        // index         kind                   name                 short      unit   min   max    positions preset format
        { kMix,          EParamKind::Linear,    "Mix",               "Mix",     "%",   0,    100,   100, 20 },
        { kDry,          EParamKind::Linear,    "Dry",               "Dry",     "%",   0,    100,   100, 80 },
        { kWet,          EParamKind::Linear,    "Wet",               "Wet",     "%",   0,    100,   100, 20 },
        { kPreDelay,     EParamKind::TwoLinear, "Predelay",          "PreDel",  "ms",  0,    200,   125, 10,   "%f", { .breakValue = 50, .breakPosition = 50 } },
        { kRoomSize,     EParamKind::TwoLinear, "Room Size",         "Room",    "m",   1,    200,   79,  10,   "%f", { .breakValue = 40, .breakPosition = 39 } },
        { kShape,        EParamKind::Linear,    "Room Shape",        "Shape",   "",    3,    7,     4,   5 },
        { kBase,         EParamKind::Linear,    "Stereo Base",       "Base",    "m",   0,    2,     20,  0.2f },
        { kBalance,      EParamKind::Linear,    "Balance ER/Reverb", "ER/Rev",  "%",   0,    100,   100, 50,   "%f", { .flags = CCTRLController::kFlagSymmetric } },
        { kInitialDelay, EParamKind::TwoLinear, "Initial Delay",     "Ini",     "ms",  0,    200,   125, 10,   "%f", { .breakValue = 50, .breakPosition = 50 } },
        { kSpread,       EParamKind::Linear,    "Spread",            "Spread",  "%",   0,    200,   100, 100 },
        { kTime,         EParamKind::TwoLinear, "Reverb Time",       "Time",    "sec", 0.5f, 20,    120, 2,    "%f", { .breakValue = 5, .breakPosition = 90 } },
        { kDensity,      EParamKind::Linear,    "Density",           "Dens.",   "%",   0,    100,   100, 50 },
        { kLowRatio,     EParamKind::Linear,    "Low Ratio",         "LF-R.",   "%",   20,   200,   90,  60 },
        { kCrossover,    EParamKind::Log,       "Crossover",         "Xover",   "Hz",  100,  1000,  119, 400,  "%f", { .digits = -2 } },
        // High Cut: values above 6000 Hz sound like 6000 Hz. The range stays as it is, because automation stores
        // positions in it.
        { kHighCut,      EParamKind::Log,       "High Cut",          "HiCut",   "Hz",  1200, 12000, 119, 6000, "%f", { .digits = -2 } },
        { kLowLevel,     EParamKind::TwoLinear, "Low Freq Level",    "LowLvl",  "dB",  -100, 12,    104, -10,  "%f", { .plus = true, .breakValue = -20, .breakPosition = 40 } },
        { kDiffusion,    EParamKind::Linear,    "Diffusion",         "Diff",    "%",   0,    100,   100, 100 },
        { kScale,        EParamKind::Linear,    "ER Scale",          "ERScal",  "%",   1,    100,   99,  100,  "%f", { .flags = CCTRLController::kFlagUnrestricted } },
    };

public:
    CJuniperVerbShell()
        : CJuniperBaseShell(m_bSimplifyPlugInsForSXMobix ? "Reverb" : "JuniperVerb",
                            m_bSimplifyPlugInsForSXMobix ? "Reverb" : "JnVerb", kParams)
    {
        const bool bSimple = m_bSimplifyPlugInsForSXdeskoOS;
        SetPluginInfo(EPlugInID(151), bSimple ? kHasEditor : kHasEditor | kLegacy,
                      bSimple ? s_pReverbPath : s_pLegacyPath, nullptr);
        m_pWhat = "room reverb with early reflections";
    }

    // One past the highest index, not the number of rows: 21 for 18 controllers.
    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kTime, kWet }; }
    long SetControlsForBusUsage() override
    {
        // On a bus the dry sound usually reaches the mix another way. Dry is set directly because
        // Mix would move Wet too.
        SetParam(kDry, 0.0f);
        return 1;
    }

    long OnSetup() override
    {
        // Has to come first, because it creates the controllers that are restricted below.
        CJuniperBaseShell::OnSetup();
        if (m_bSimplifyPlugInsForSXMobix) {
            static constexpr long kFree[] = { kPreDelay, kRoomSize, kShape,   kBase,
                                              kBalance,  kTime,     kHighCut, kInitialDelay,
                                              kSpread,   kWet,      kDry };
            // Positions, not values. Density at 100 means 100 %, so seven combs run; position 72
            // of 119 on the logarithmic crossover is 100 * 10^(72 / 119), about 403 Hz and close
            // to the preset of 400.
            static constexpr EFaderRestrictions::TPosition kFixed[] = { { kDensity, 100 },
                                                                        { kCrossover, 72 },
                                                                        { kDiffusion, 100 } };
            ApplyFaderRestrictions({ std::size(kFree), kFree, std::size(kFixed), kFixed, nullptr });
        }
        return 0;
    }
    void ControlChange(long lIndex) override
    {
        // Mix itself isn't sent to the effect: it acts by moving Dry and Wet, which
        // ControllerChange sends.
        if (lIndex == kMix)
            FollowMix(kMix, kDry, kWet);
        else if (lIndex == kTime)
            ShowTail(kTime);
    }
    void ControllerChange(CCTRLController*) override
    {
        // Sends the full set whichever controller changed; TakePlan starts no fade if the plan
        // comes out the same. Room Size and ER Scale multiply: 10 m at 50 % makes 5 m, while 10 m
        // at 5 % would be 0.5 m and is held at 1 m.
        m_pFX->Coefficients({ .m_fDry = CtrlValue(kDry),
                              .m_fWet = CtrlValue(kWet),
                              .m_fPreDelay = CtrlValue(kPreDelay),
                              .m_fInitialDelay = CtrlValue(kInitialDelay),
                              .m_fRoomSize = 0.01f * CtrlValue(kRoomSize) * CtrlValue(kScale),
                              .m_fTime = CtrlValue(kTime),
                              .m_fDensity = CtrlValue(kDensity),
                              .m_fLowRatio = CtrlValue(kLowRatio),
                              .m_fCrossover = CtrlValue(kCrossover),
                              .m_fLowLevel = CtrlValue(kLowLevel),
                              .m_fBalance = CtrlValue(kBalance),
                              .m_fHighCut = CtrlValue(kHighCut),
                              .m_fSpread = CtrlValue(kSpread),
                              .m_fShape = CtrlValue(kShape),
                              .m_fBase = CtrlValue(kBase),
                              .m_fDiffusion = CtrlValue(kDiffusion) });
    }

    // On mobile devices a setting must agree with every value that is fixed there
    using CPlugInShell::OnSetSettings;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override
    {
        // The check is finished before the base class gets the setting, so a refused one isn't
        // applied in part. Elsewhere the loop ends at once.
        for (int i = 1; m_bSimplifyPlugInsForSXMobix && i < GetNumControllers(); ++i) {
            CCTRLController const* const p = GetController(i);
            float fStored;
            // Skips indices without a controller, controllers that need no check, and values that
            // the setting doesn't contain: what is missing can't contradict.
            if (!p || !NeedsFixedValueCheck(p) || !GetValueFromSetting(pBlob, lSize, i, fStored))
                continue;
            const float fNow = p->GetValue(), fLarger = std::max(std::abs(fStored), std::abs(fNow));
            // The tolerance is relative for larger values and absolute below 1, so that values
            // near 0 can still match: at 400 it is 400 times m_fSameSettingTolerance, at 0.2 just
            // once.
            if (std::abs(fStored - fNow) > m_fSameSettingTolerance * std::max(fLarger, 1.0f))
                return false;
        }
        return CPlugInShell::OnSetSettings(pBlob, lSize, lFlags);
    }
};

// Drives the same effect with its low tones fixed: at a ratio of 100 % and 0 dB one set of combs
// can serve both bands, so lows decay like highs.
class CCedarVerbShell final : public CJuniperBaseShell
{
    // Numbers 1 to 10 agree with CJuniperVerbShell, but High Cut is 11 here and 13 there,
    // Diffusion 12 and 15. Settings of one therefore don't fit the other by index.
    enum EParam : int {
        kMix = 1, kPreDelay, kRoomSize, kShape, kBase, kBalance, kInitialDelay, kSpread, kTime, kDensity, kHighCut,
        kDiffusion, kNumParams
    };
    static constexpr TParamRow kParams[] = {
        // index         kind                   name                 short        unit   min   max    positions preset format
        { kMix,          EParamKind::Linear,    "Mix",               "Mix",       "%",   0,    100,   100, 20 },
        { kPreDelay,     EParamKind::TwoLinear, "Predelay",          "PreDel",    "ms",  0,    200,   125, 10,   "%f", { .breakValue = 50, .breakPosition = 50 } },
        { kRoomSize,     EParamKind::TwoLinear, "Room Size",         "Size",      "m",   1,    200,   79,  10,   "%f", { .breakValue = 40, .breakPosition = 39 } },
        { kShape,        EParamKind::Linear,    "Room Shape",        "Shape",     "",    3,    7,     4,   5 },
        { kBase,         EParamKind::Linear,    "Stereo Base",       "Base",      "m",   0,    2,     20,  0.2f },
        { kBalance,      EParamKind::Linear,    "Balance ER/Reverb", "ER/Rev",    "%",   0,    100,   100, 50,   "%f", { .flags = CCTRLController::kFlagSymmetric } },
        { kInitialDelay, EParamKind::TwoLinear, "Initial Delay",     "Ini",       "ms",  0,    200,   125, 10,   "%f", { .breakValue = 50, .breakPosition = 50 } },
        { kSpread,       EParamKind::Linear,    "Spread",            "Spread",    "%",   0,    200,   100, 100 },
        { kTime,         EParamKind::TwoLinear, "Reverb Time",       "Time",      "sec", 0.5f, 20,    120, 2,    "%f", { .breakValue = 5, .breakPosition = 90 } },
        { kDensity,      EParamKind::Linear,    "Density",           "Dens.",     "%",   0,    100,   100, 50 },
        // High Cut: values above 6000 Hz sound like 6000 Hz. The range stays as it is, because automation stores
        // positions in it.
        { kHighCut,      EParamKind::Log,       "High Cut",          "HiCut",     "Hz",  1200, 12000, 119, 6000, "%f", { .digits = -2 } },
        { kDiffusion,    EParamKind::Linear,    "Diffusion",         "Diffusion", "%",   0,    100,   100, 100,  "%f", { .flags = CCTRLController::kFlagUnrestricted } },
    };

public:
    CCedarVerbShell() : CJuniperBaseShell("CedarVerb", nullptr, kParams)
    {
        SetPluginInfo(EPlugInID(178), kHasEditor | kLegacy, s_pLegacyPath, nullptr);
        m_pWhat = "room reverb with fewer controls";
    }

    long GetNumControllers() const override { return kNumParams; }
    long SetControlsForBusUsage() override
    {
        // Mix alone sets both shares here: 100 gives dry 0 and wet 100.
        SetParam(kMix, 100.0f);
        return 1;
    }
    void ControlChange(long lIndex) override
    {
        if (lIndex == kTime)
            ShowTail(kTime);
    }
    void ControllerChange(CCTRLController*) override
    {
        // Dry and wet add up to 100: a mix of 20 gives dry 80, which matches the presets of Dry
        // and Wet in CJuniperVerbShell.
        m_pFX->Coefficients({ .m_fDry = 100.0f - CtrlValue(kMix),
                              .m_fWet = CtrlValue(kMix),
                              .m_fPreDelay = CtrlValue(kPreDelay),
                              .m_fInitialDelay = CtrlValue(kInitialDelay),
                              .m_fRoomSize = CtrlValue(kRoomSize),
                              .m_fTime = CtrlValue(kTime),
                              .m_fDensity = CtrlValue(kDensity),
                              .m_fLowRatio = 100.0f,
                              .m_fCrossover = 400.0f,
                              .m_fLowLevel = 0.0f,
                              .m_fBalance = CtrlValue(kBalance),
                              .m_fHighCut = CtrlValue(kHighCut),
                              .m_fSpread = CtrlValue(kSpread),
                              .m_fShape = CtrlValue(kShape),
                              .m_fBase = CtrlValue(kBase),
                              .m_fDiffusion = CtrlValue(kDiffusion) });
    }
};
} // namespace
}

// The way in from outside, as the classes sit in an unnamed namespace. The caller owns the new
// shell and has to set it up before sending audio.
CPlugInShell* NewInstanceCJuniperVerbShell() { return new CJuniperVerbShell; }
CPlugInShell* NewInstanceCCedarVerbShell() { return new CCedarVerbShell; }
