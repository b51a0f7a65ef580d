/*
 * Presents CAutoFilter as a plug-in: declares its parameters, turns their values into the engine's
 * settings and reports LFO and envelope to meters. OnSetup creates the engine and the controllers
 * that the other methods rely on. EngineChange stores modes and switches in members, and
 * ControllerChange combines these with the controllers' values into one complete TSettings. The
 * rest keeps older data usable, where the LFO's rate was a coarse and a fine parameter, and serves
 * a simplified variant with a few free parameters.
 */
#include "effects/EffectProperties.h"
#include "effects/dynamics/SideChainLayouts.h"
#include "effects/filters/AutoFilter.h"
#include "framework/MeterInfo.h"
#include "framework/PlugInShell.h"
#include "params/NumberText.h"
#include "params/ScaleControllers.h"

inline namespace vxdsp {

using C = CCTRLController;

namespace {
// The numbers index stored settings and automation, so existing entries must keep theirs. 29 is
// left out. kOldRateCoarse and kOldRateFine must stay neighbours, because
// OnConvertLegacyAutomation uses their difference as an array index.
enum EAutoFilterParam : int {
    kPreDistortion = 1,
    kPostDistortion,
    kCutoff,
    kResonance,
    kFatness,
    kMode,
    kOldRateCoarse,
    kOldRateFine,
    kRateByEnvelope,
    kStereoPhase,
    kWaveform,
    kPulseWidth,
    kLfoDepth,
    kRetrigger,
    kFixed15,
    kThreshold,
    kAttack,
    kDecay,
    kSustain,
    kRelease,
    kEnvelopeDepth,
    kEnvelopeDynamic,
    kOutput,
    kRegionGate,
    kBeatSync,
    kSyncRate,
    kSyncPhase,
    kDry,
    kLfoFade = 30,
    kStereoSpread,
    kRate,
    kPreMode,
    kFilterOn,
    kEnvelopeOn,
    kLfoOn,
    kDistortionOn,
    kSideChainLink,
    kPostMode,
    kNumParams
};
} // namespace

// The values are the engine's curve numbers, 0, 4 and 6, and not positions in the menu, so
// SetDistortions can take them as they are.
static constexpr TParamEntry kDistortions[] = { { "Classic", CAutoFilter::kClassic },
                                                { "Tube", CAutoFilter::kTube },
                                                { "Scream", CAutoFilter::kScream } };
// Gives short times a finer grid: the first 50 positions cover 0 to 200 ms in steps of 4 ms, the
// other 50 go on to 1000 ms in steps of 16 ms.
static constexpr TParamMore kSegments = { .breakValue = 200, .breakPosition = 50 };
// For switches whose change would click; their new values arrive in EngineChange.
static constexpr TParamMore kBrief = { .softMute = true };

// Rows that are the same in both variants. kRate is missing because OnSetup adds it with a table
// of its own. The entries of the mode menu follow CAutoFilter::EMode from kLP6 to kPeak, so a
// position is also the engine's mode. Resonance ends at 100 although the engine accepts 200.
static constexpr TParamRow kParams[] = {
    // index           kind                   name                      short         unit  min   max  positions preset format
    { kPreDistortion,  EParamKind::Linear,    "Pre Filter Distortion",  "Pre Filter", "%",  0,    400,  100, 0 },
    { kPostDistortion, EParamKind::Linear,    "Post Filter Distortion", "Post Filter", "%", 0,    400,  100, 0 },
    { kResonance,      EParamKind::Linear,    "Resonance",              "Res",        "%",  0,    100,  100, 0 },
    { kFatness,        EParamKind::Linear,    "Fatness",                "Fat",        "%",  0,    100,  100, 0 },
    { kMode,           EParamKind::Menu,      "Filter Mode",            "Mode",       "",   0,    0,    0,   3,   "%f", { .softMute = true,
        .menu = { { "LP 6dB" }, { "LP 12dB" }, { "LP 18dB" }, { "LP 24dB" }, { "MM HP" }, { "MM BP" }, { "MM LP" }, { "Peak" } } } },
    { kOldRateFine,    EParamKind::Linear,    "LFO Rate Fine",          "LfoFne",     "%",  87,   113,  127, 100 },
    { kRateByEnvelope, EParamKind::Fix,       "",                       "",           "",   0,    0,    0,   0 },
    { kStereoPhase,    EParamKind::Linear,    "Stereo Phase",           "Phase",      "\u00B0", -180, 180, 36, 0 },
    { kPulseWidth,     EParamKind::Linear,    "Pulsewidth",             "PW",         "%",  0,    100,  100, 50 },
    { kRetrigger,      EParamKind::OnOff,     "Retrigger",              "Retrig",     "",   0,    0,    0,   0 },
    { kFixed15,        EParamKind::Fix,       "",                       "",           "",   0,    0,    0,   0 },
    { kThreshold,      EParamKind::Linear,    "Threshold",              "Thrshd",     "dB", -100, 0,    100, -20 },
    { kAttack,         EParamKind::TwoLinear, "Attack",                 "Attack",     "ms", 0,    1000, 100, 0,   "%f", kSegments },
    { kDecay,          EParamKind::TwoLinear, "Decay",                  "Decay",      "ms", 0,    1000, 100, 50,  "%f", kSegments },
    { kSustain,        EParamKind::Linear,    "Sustain",                "Sus",        "%",  0,    100,  100, 50 },
    { kRelease,        EParamKind::TwoLinear, "Release",                "Rel",        "ms", 0,    1000, 100, 50,  "%f", kSegments },
    { kEnvelopeDepth,  EParamKind::Linear,    "Env Cutoff Mod",         "Env Mod",    "%",  0,    100,  100, 50 },
    { kEnvelopeDynamic, EParamKind::Linear,   "Env Dynamic",            "Env Dyn",    "%",  0,    100,  100, 50 },
    { kOutput,         EParamKind::Linear,    "Main Out",               "Main",       "dB", -50,  6,    112, 0 },
    { kRegionGate,     EParamKind::Fix,       "",                       "",           "",   0,    0,    0,   1 },
    { kBeatSync,       EParamKind::OnOff,     "Beat Sync",              "Beat",       "",   0,    0,    0,   0 },
    { kSyncRate,       EParamKind::SyncLfo,   "Rate",                   "Rate",       "Hz", 0,    0,    1,   0 },
    { kSyncPhase,      EParamKind::Linear,    "Sync Phase",             "Sync",       "\u00B0", -180, 180, 32, 180 },
    { kDry,            EParamKind::Poly,      "Dry Signal",             "DrySig",     "%",  0,    200,  150, 0,   "#4.3", { .exponent = 2 } },
    { kLfoFade,        EParamKind::Fix,       "",                       "",           "",   0,    0,    0,   0 },
    { kStereoSpread,   EParamKind::Linear,    "Stereo Spread",          "S Sprd",     "",   -1,   1,    200, 0 },
    { kPreMode,        EParamKind::Menu,      "Pre Filter Distortion Mode", "Mode",   "",   0,    0,    0,   0,   "%f", { .softMute = true, .sharedMenu = kDistortions } },
    { kFilterOn,       EParamKind::OnOff,     "Filter",                 "Filter",     "",   0,    0,    0,   1,   "%f", kBrief },
    { kEnvelopeOn,     EParamKind::OnOff,     "Envelope",               "Env",        "",   0,    0,    0,   1 },
    { kLfoOn,          EParamKind::OnOff,     "LFO",                    "LFO",        "",   0,    0,    0,   1 },
    { kDistortionOn,   EParamKind::OnOff,     "Distortion",             "Dist",       "",   0,    0,    0,   1 },
    { kSideChainLink,  EParamKind::OnOff,     "Side Chain Link",        "SCLink",     "",   0,    0,    0,   0 },
    { kPostMode,       EParamKind::Menu,      "Post Filter Distortion Mode", "Mode",  "",   0,    0,    0,   0,   "%f", { .softMute = true, .sharedMenu = kDistortions } },
};
// The same four indices as in kMobile, with other names and ranges. OnSetup adds one of the two
// tables, never both.
static constexpr TParamRow kDesktop[] = {
    { kCutoff,         EParamKind::Linear,    "Cutoff",                 "Cutoff",     "%",  0,    100,  100, 50 },
    { kOldRateCoarse,  EParamKind::Log,       "LFO Rate Coarse",        "LfoCrs",     "Hz", 0.01f, 10000, 100, 1 },
    { kWaveform,       EParamKind::Menu,      "Waveform",               "Wave",       "",   0,    0,    0,   3,   "%f", { .menu = { { "Saw Up" }, { "Saw Down" }, { "Triangle" }, { "Pulse" }, { "Random" } } } },
    { kLfoDepth,       EParamKind::Linear,    "LFO Cutoff Mod",         "Mod.",       "%",  0,    100,  100, 0 },
};
// The shorter menu still matches CAutoFilter::EWaveform, as its entries are the first three
// waveforms.
static constexpr TParamRow kMobile[] = {
    { kCutoff,         EParamKind::Linear,    "Frequency",              "Frq",        "%",  0,    100,  100, 50 },
    { kOldRateCoarse,  EParamKind::Log,       "Rate",                   "Rate",       "Hz", 0.1f, 20,   100, 1 },
    { kWaveform,       EParamKind::Menu,      "Waveform",               "Wave",       "",   0,    0,    0,   0,   "%f", { .menu = { { "Up" }, { "Down" }, { "Up & Down" } } } },
    { kLfoDepth,       EParamKind::Linear,    "Intensity",              "Int.",       "%",  0,    100,  100, 0 },
};

static constexpr uint32_t kCountWithRate = 34; // settings with fewer values have the old rate

namespace {
class CAutoFilterShell final : public CPlugInShell
{
public:
    CAutoFilterShell() : CPlugInShell("AutoFilter", "AutoFlt", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(162), kHasEditor, s_pFilterPath, nullptr);
        m_pWhat = "filter sweeps and auto-wah, also in rhythm";
    }

    tIOConfig const* const* GetIOConfigList() const override { return kSideChainMonoToStereo; }
    long GetNumControllers() const override { return kNumParams; }
    // Names both rates, since ControlChange shows one of them at a time.
    std::vector<int> GetMostImportantParameterIDs() override
    {
        return { kCutoff, kResonance, kSyncRate, kRate, kEnvelopeDepth };
    }
    bool SupportsEditorViewControllers() override { return true; }
    unsigned GetPeculiarities() const override { return kRemembersLoudness; } // a trigger may come earlier or later

    // Creates the engine first, then the controllers, then adapts them to the host and the layout.
    // Flags and presets need controllers that exist, so they come after the tables.
    long OnSetup() override
    {
        // Bus 1 is the side chain. The engine's constructor throws for layouts that it can't
        // process.
        m_pFX = std::make_unique<CAutoFilter>(GetSampleRate(), NumInputChannels(), GetNumChannelsOnInputBus(1),
                                              NumOutputChannels(), this, GetMaxFrames());
        // The numbers 0 and 1 are used again in OnExecute and GetSyncValueInfo.
        m_Meters.Define(0, "AutoFilterLFO", 0.0, 1.0, 0.0, kSyncLatest);
        m_Meters.Define(1, "AutoFilterEnv", 0.0, 1.0, 0.0, kSyncLatest);
        AddControllers(kParams);
        AddControllers(m_bSimplifyPlugInsForSXMobix ? std::span(kMobile) : std::span(kDesktop));
        AddController(kRate, 1000.0f, CCTRLTable::CreateAutoFilterTable(this, GetSampleRate()));

        const auto hide = [this](int iIndex) { GetController(iIndex)->SetFlag(C::kFlagHidden | C::kFlagTakenOver); };
        // Without tempo and position from the host, there is nothing to synchronise to.
        if (!m_bMusicalContextIsProvided)
            hide(kBeatSync);
        // The old rate parameters stay in existence though hidden: older settings, automation and
        // RateText still need them.
        hide(kOldRateCoarse);
        hide(kOldRateFine);
        if (NumInputChannels() != 2 || NumOutputChannels() != 2)
            hide(kSideChainLink);
        // Must come before the reset below, which brings the controllers to these presets. Beat
        // sync is on here and the envelope has no effect on the cutoff.
        if (m_bSimplifyPlugInsForSXMobix)
            for (const auto& [iIndex, fPreset] : { std::pair{ kEnvelopeDepth, 0.0f },
                                                   { kEnvelopeDynamic, 0.0f },
                                                   { kBeatSync, 1.0f },
                                                   { kSyncRate, -20.0f } })
                GetController(iIndex)->SetPresetValue(fPreset);
        ResetAllControllersToDefaultValue();
        if (m_bSimplifyPlugInsForSXMobix)
            Simplify();
        return 0;
    }

    // Shows the rate in hertz or the one in note values, depending on beat sync, and tells the
    // host that the descriptions have changed.
    void ControlChange(long lIndex) override
    {
        if (lIndex != kBeatSync)
            return;
        const bool bSynced = CtrlValue(kBeatSync) != 0.0f;
        SetControllerHidden(kRate, bSynced);
        SetControllerHidden(kSyncRate, !bSynced);
        SetControllerEnabled(kSyncPhase, bSynced);
        AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
    }
    // Parameters that change while the output is muted
    void EngineChange(long lIndex, float fValue) override
    {
        // Only stores the values; ControllerChange hands them to the engine. m_iMode survives
        // while the filter is off, so switching it on again restores the mode.
        switch (lIndex) {
        case kMode: m_iMode = int(fValue); break;
        case kFilterOn: m_bFilter = fValue != 0.0f; break;
        case kPreMode: m_iPreMode = int(fValue); break;
        case kPostMode: m_iPostMode = int(fValue); break;
        }
    }
    // Builds all settings anew, whichever controller has changed, so the argument isn't needed.
    // m_fLfoScale isn't set and keeps its default of 100.
    void ControllerChange(CCTRLController*) override
    {
        const auto on = [this](int iIndex) { return CtrlValue(iIndex) != 0.0f; };
        CAutoFilter::TSettings s;
        // The switches are 0 or 1, so multiplying by them turns an amount off without losing the
        // controller's value. At 0, the engine bypasses the curve.
        s.m_fPreDistortion = CtrlValue(kPreDistortion) * CtrlValue(kDistortionOn);
        s.m_fPostDistortion = CtrlValue(kPostDistortion) * CtrlValue(kDistortionOn);
        s.m_fCutoff = CtrlValue(kCutoff);
        s.m_fResonance = CtrlValue(kResonance);
        s.m_fFatness = CtrlValue(kFatness);
        // Switching the filter off leaves distortions, output gain and dry signal at work.
        s.m_iMode = m_bFilter ? m_iMode : CAutoFilter::kNoFilter;
        s.m_fOutput = CtrlValue(kOutput);
        s.m_fLfoHz = CtrlValue(kRate);
        s.m_fLfoRateByEnvelope = CtrlValue(kRateByEnvelope);
        s.m_fStereoPhase = CtrlValue(kStereoPhase);
        s.m_iWaveform = int(CtrlValue(kWaveform));
        s.m_fPulseWidth = CtrlValue(kPulseWidth);
        // With the LFO off, its depth is 0 but its phase runs on, so it doesn't start from the
        // beginning when it is switched on again.
        s.m_fLfoDepth = CtrlValue(kLfoDepth) * CtrlValue(kLfoOn);
        // The engine detects triggers even when the envelope's depth is 0, so retriggering has to
        // be switched off here as well.
        s.m_bRetrigger = on(kRetrigger) && on(kEnvelopeOn);
        s.m_fLfoFadeMs = CtrlValue(kLfoFade);
        s.m_fThreshold = CtrlValue(kThreshold);
        s.m_fAttackMs = CtrlValue(kAttack);
        s.m_fDecayMs = CtrlValue(kDecay);
        s.m_fSustain = CtrlValue(kSustain);
        s.m_fReleaseMs = CtrlValue(kRelease);
        s.m_fEnvelopeDepth = CtrlValue(kEnvelopeDepth) * CtrlValue(kEnvelopeOn);
        s.m_fEnvelopeDynamic = CtrlValue(kEnvelopeDynamic);
        s.m_bRegionGate = on(kRegionGate);
        s.m_bSynced = on(kBeatSync);
        s.m_iNoteValue = int(CtrlValue(kSyncRate));
        s.m_fSyncPhase = CtrlValue(kSyncPhase);
        s.m_fDry = CtrlValue(kDry);
        s.m_fStereoSpread = CtrlValue(kStereoSpread);
        s.m_bLinked = on(kSideChainLink);
        // In the simplified variant the LFO keeps the 10 ms smoothing that the engine's
        // constructor set for 1 Hz.
        m_pFX->Coefficients(s, m_bSimplifyPlugInsForSXMobix);
        // Follows Coefficients because it reads the new amounts from the engine's settings. Before
        // it, Coefficients has applied them with the previous curves.
        m_pFX->SetDistortions(m_iPreMode, m_iPostMode);
        // The time that the filter rings on depends on the resonance, so it is reported after each
        // change.
        SetRegionGate(m_pFX->RegionGate());
    }
    void OnExecute(TProcessInfo* pInfo) override
    {
        m_pFX->Process(pInfo);
        // The engine's meter values are those at the end of the block, so they are posted for that
        // position.
        const long lEnd = pInfo->m_lPosition + pInfo->m_lFrames;
        m_Meters.Post(0, m_pFX->GetLfo(), lEnd);
        m_Meters.Post(1, m_pFX->GetEnvelope(), lEnd);
    }
    void OnReset() override { m_pFX->Reset(); }

    // Describes the two meters by the numbers from OnSetup; other indices give null.
    void const* GetSyncValueInfo(void const* pID) override
    {
        const long lIndex = VXSyncValueIDCpp(pID).GetIndex();
        return lIndex == 0   ? MeterInfo("LFO", 0.0, 1.0, m_Meters.ID(0))
               : lIndex == 1 ? MeterInfo("Envelope", 0.0, 1.0, m_Meters.ID(1))
                             : nullptr;
    }

    // Adds two properties of its own and leaves the others to the base class. OnGetProperty must
    // answer the same two.
    void const* GetPropertyInfo(void const* pID) override
    {
        const long lMain = VXPropertyIDCpp(pID).GetMainID();
        return lMain == kHasTempo || lMain == kRateText
                   ? static_cast<void const*>(VXPlugInUserDataCpp_PropertyInfo(false, true))
                   : CPlugInShell::GetPropertyInfo(pID);
    }
    void const* OnGetProperty(void const* pID) override
    {
        switch (VXPropertyIDCpp(pID).GetMainID()) {
        case kHasTempo: return KolxNumberWithBool(m_bMusicalContextIsProvided);
        case kRateText: return RateText();
        default: return CPlugInShell::OnGetProperty(pID);
        }
    }

    // Older settings and automation have the rate in two parameters: hertz, times percent
    using CPlugInShell::CheckCompatibility;
    // The counts are the numbers of positions in the old parameters' rows, 100 and 127, which is
    // what automation of older settings refers to. pConversions may be null if the caller just
    // wants to know whether the settings fit.
    bool CheckCompatibility(tSetHeader const& header, std::vector<TConvertAutoParam>* pConversions) override
    {
        const bool bFits = CheckCompatibility(header);
        if (bFits && pConversions && header.count < kCountWithRate) {
            pConversions->push_back({ kOldRateCoarse, 100 });
            pConversions->push_back({ kOldRateFine, 127 });
        }
        return bFits;
    }
    using CPlugInShell::OnSetSettings;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override
    {
        // The base class loads the values first, as the corrections below would otherwise be
        // overwritten.
        if (!CPlugInShell::OnSetSettings(pBlob, lSize, lFlags))
            return false;
        const CStoredSetting setting(pBlob, lSize);
        // Needs settings long enough to contain both old values, but from before kRate was stored.
        // A coarse rate of 2 Hz and a fine one of 105 % become 0.01 * 2 * 105 = 2.1 Hz.
        if (setting.Count() > kOldRateFine && setting.Count() < kCountWithRate)
            GetController(kRate)->SetValue(0.01f * setting.Get(kOldRateCoarse) * setting.Get(kOldRateFine),
                                           C::kModeLoad);
        // A setting stored with beat sync would leave it on although its switch is hidden, so it
        // is turned off.
        if (!m_bMusicalContextIsProvided && CtrlValue(kBeatSync) != 0.0f) {
            GetController(kBeatSync)->SetValue(0.0f, C::kModeLoad);
            ResetControllerToDefaultValue(kOldRateCoarse);
            ResetControllerToDefaultValue(kOldRateFine);
        }
        return true;
    }
    // Turns events of the two old parameters into events of kRate. Each old event changes one
    // factor, so the other one's latest value is kept in aRate and the events must come in order
    // of time.
    bool OnConvertLegacyAutomation(std::vector<TConvertAutoEvent>& vIn, std::vector<TConvertAutoEvent>& vOut,
                                   void const* pBlob, long lSize) override
    {
        // Starts with the presets of the two parameters, 1 Hz and 100 %, and then asks the
        // settings for their values.
        float aRate[2] = { 1.0f, 100.0f };
        GetValueFromSetting(pBlob, lSize, kOldRateCoarse, aRate[0]);
        GetValueFromSetting(pBlob, lSize, kOldRateFine, aRate[1]);
        for (TConvertAutoEvent event : vIn) {
            // Events of other parameters and those with the lowest flag bit set are not copied to
            // vOut.
            if ((event.index != kOldRateCoarse && event.index != kOldRateFine) || event.flags & 1)
                continue;
            // Updates one element of aRate, 0 for coarse and 1 for fine. The old controllers
            // translate the position, so they must exist.
            GetController(int(event.index))->MapFaderPosToValue(event.position, aRate[event.index - kOldRateCoarse]);
            event.index = kRate;
            // Replaces the old position with that of the product on kRate's own scale: 2 Hz and
            // 110 % are stored as the position for 2.2 Hz.
            GetController(kRate)->MapValueToFaderPos(0.01f * aRate[0] * aRate[1], event.position);
            vOut.push_back(event);
        }
        return true;
    }

private:
    using enum AutoFilter::EProperty;

    // Leaves five parameters to the user and holds the listed others at fixed positions.
    void Simplify()
    {
        static constexpr long kFree[] = { kCutoff, kResonance, kWaveform, kLfoDepth, kSyncRate };
        // These are fader positions and not values. Position 18 of 36 is a stereo phase of 0
        // degrees, 100 of 112 is an output of 0 dB and 32 of 32 is a sync phase of 180 degrees. A
        // change to a row's range or number of positions in kParams has to be repeated here.
        static constexpr EFaderRestrictions::TPosition kFixed[] = {
            { kPreDistortion, 0 }, { kPostDistortion, 0 }, { kFatness, 100 }, { kMode, 3 }, { kRateByEnvelope, 0 },
            { kStereoPhase, 18 }, { kPulseWidth, 50 }, { kRetrigger, 0 }, { kFixed15, 50 }, { kEnvelopeDepth, 0 },
            { kOutput, 100 }, { kRegionGate, 1 }, { kBeatSync, 1 }, { kSyncPhase, 32 }, { kDry, 0 }, { kLfoFade, 100 }
        };
        ApplyFaderRestrictions({ std::size(kFree), kFree, std::size(kFixed), kFixed, nullptr });
    }

    // For editors with a coarse and a fine knob. The fine one turns without end: when it jumps to its other end, the
    // coarse one moves on.
    void const* RateText()
    {
        char aText[64];
        // With beat sync the text is that of the note value, and the knobs' positions are left
        // alone.
        if (CtrlValue(kBeatSync) != 0.0f) {
            CtrlGetValueString(kSyncRate, aText, sizeof aText, CtrlGetFaderPosition(kSyncRate));
            return KolxLend(KolxStringCreate(aText));
        }
        // Stores the new position while taking the old one, so a jump is counted once even if the
        // text is asked for again.
        const long lFine = CtrlGetFaderPosition(kOldRateFine), lMoved = lFine - std::exchange(m_lFinePosition, lFine);
        // A move over more than four fifths of the range counts as a jump from end to end. With a
        // range of 127, that is 102 positions or more.
        if (5 * std::abs(lMoved) > 4 * CtrlGetRange(kOldRateFine)) {
            // A jump upwards means that the knob was turned down past its lower end, so the coarse
            // rate falls. Two coarse positions of the desktop table are a factor of about 1.32,
            // close to the fine range of 113 / 87 = 1.30, so the rate moves on almost without a
            // gap. This changes a parameter while a text is being read.
            const long lCoarse = CtrlGetFaderPosition(kOldRateCoarse) + (lMoved > 0 ? -2 : 2);
            CtrlSetFaderPosition(kOldRateCoarse, std::clamp(lCoarse, 0L, CtrlGetRange(kOldRateCoarse)), kSourceLibrary);
        }
        PrintNumber(aText, sizeof aText, "%5.3fHz",
                    double(0.01f * CtrlValue(kOldRateCoarse) * CtrlValue(kOldRateFine)));
        return KolxLend(KolxStringCreate(aText));
    }

    // Created in OnSetup; processing, reset and controller changes use it without a test for null.
    std::unique_ptr<CAutoFilter> m_pFX;
    CSyncValues m_Meters{ this };
    // Values from EngineChange, kept until ControllerChange needs them. They start like the
    // presets in kParams.
    int m_iMode = CAutoFilter::kLP24, m_iPreMode = 0, m_iPostMode = 0;
    bool m_bFilter = true;
    // Position of the fine rate when RateText last looked at it.
    long m_lFinePosition = 0;
};
} // namespace
}

// The caller owns the new object.
CPlugInShell* NewInstanceCAutoFilterShell() { return new CAutoFilterShell; }
