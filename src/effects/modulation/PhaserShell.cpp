/*
 * Turns the phaser engine into a plug-in with two faces: the full Phaser with sub ID 0, and
 * Mothwing, which keeps the same engine but leaves few knobs free. OnSetup builds the engine, the
 * controllers, the two rates and their sync rules in that order, and then sets the defaults.
 * Afterwards a knob change ends in ControllerChange, which hands the engine one complete set of
 * coefficients. During playback OnExecute first passes on the song's tempo position for synced
 * LFOs and then lets the engine process the block.
 */
#include "effects/modulation/ModulationBaseShell.h"
#include "effects/modulation/PhaserFX.h"
#include "effects/modulation/SongRate.h"
#include "params/CTRLMenu.h"
#include "params/LinkRules.h"

inline namespace vxdsp {

using C = CCTRLController;

namespace {
// AddRate and ControllerChange compute kRate1 + k and kSync1 + k, so each second rate or sync ID
// must directly follow its first.
enum EPhaserParam : int {
    kRate1 = 1,
    kRate2,
    kLfoMix,
    kFeedback,
    kFloor,
    kCeiling,
    kStages,
    kEnvelopeToRate,
    kPhase,
    kMix,
    kEnvelope,
    kWarmth,
    kFilter,
    kHighCut,
    kLowCut,
    kIntensity,
    kPhaseMode,
    kRandomSeed,
    kSync1,
    kSync2,
    kSweepMode,
    kNumParams
};
} // namespace

// The rows both variants share. The two rates, the phase mode and the random seed are absent
// because OnSetup creates them through AddRate and AddPhaseParameters.
static constexpr TParamRow kParams[] = {
    // index           kind                name              short      unit  min   max    positions preset format
    { kLfoMix,         EParamKind::Linear, "LFO Mix",        "LfoMix",   "%",  0,    100,   100, 50,    "%f", { .flags = C::kFlagSymmetric } },
    { kFeedback,       EParamKind::Linear, "Feedback",       "Feedback", "%",  0,    100,   100, 0 },
    { kFloor,          EParamKind::Log,    "Sweep Floor",    "Floor",    "Hz", 20,   20000, 100, 40,    "%f", { .digits = -2 } },
    { kCeiling,        EParamKind::Log,    "Sweep Ceiling",  "Ceilng",   "Hz", 20,   20000, 100, 10000, "%f", { .digits = -2 } },
    { kStages,         EParamKind::Linear, "Stages",         "Stages",   "",   4,    12,    8,   4 },
    { kEnvelopeToRate, EParamKind::Linear, "LFO Env Follow", "EnvFol",   "%",  -100, 100,   100, 0 },
    { kPhase,          EParamKind::Linear, "Phase",          "Phase",    "°",  -180, 180,   36,  0, "%f", { .plus = true } },
    { kMix,            EParamKind::Linear, "Output Mix",     "OutMix",   "%",  -100, 100,   100, 50,    "%f", { .plus = true, .neutral = 0 } },
    { kEnvelope,       EParamKind::Linear, "Env Follow",     "Follow",   "%",  -100, 100,   100, 0 },
    { kWarmth,         EParamKind::OnOff,  "Warmth",         "Warmth",   "",   0,    0,     0,   0 },
    { kFilter,         EParamKind::OnOff,  "FB Filter",      "Fb Flt",   "",   0,    0,     0,   0 },
    { kHighCut,        EParamKind::Log,    "LP Cutoff",      "LP Cut",   "Hz", 20,   20000, 119, 20000, "%f", { .digits = -2 } },
    { kLowCut,         EParamKind::Log,    "HP Cutoff",      "HP Cut",   "Hz", 20,   2000,  119, 20,    "%f", { .digits = -2 } },
    { kSync2,          EParamKind::OnOff,  "LFO 2 Sync",     "LFO2Sc",   "",   0,    0,     0,   0 },
    { kSweepMode,      EParamKind::Menu,   "Sweep Mode",     "SwpMde",   "",   0,    0,     0,   0,     "%f", { .menu = { { "Squared", 0, "Squared" }, { "Exponential", 1, "Exp" } } } },
};
// The first sync switch has a table per variant because its label differs: with a single visible
// LFO the number in the name would only confuse.
static constexpr TParamRow kPhaserParams[] = {
    { kSync1, EParamKind::OnOff, "LFO 1 Sync", "LFO1Sc", "", 0, 0, 0, 0 },
};
static constexpr TParamRow kMothwingParams[] = {
    { kSync1,     EParamKind::OnOff,  "LFO Sync",  "LFOSc", "",  0, 0,   0,   0 },
    { kIntensity, EParamKind::Linear, "Intensity", "Int",   "%", 0, 100, 100, 0 },
};

namespace {
// "Mothwing" is the same with four knobs: the intensity opens the sweep downwards
class CPhaserShell final : public CModulationBaseShell
{
public:
    static constexpr long kMothwing = 34;

    explicit CPhaserShell(long lSubID)
        : CModulationBaseShell(lSubID ? "Mothwing" : "Phaser", lSubID ? "MthWing" : nullptr, EPlugInID(152), kMix,
                               lSubID)
    {
        m_pWhat = lSubID ? "simple phaser" : "swirling sweeps through the sound";
    }

    long GetNumControllers() const override { return kNumParams; }
    tIOConfig const* const* GetIOConfigList() const override { return kPhaserLayouts; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kRate1, kRate2, kIntensity, kFeedback }; }
    void GetSyncCtrlIDs(std::vector<int>& vIDs) override { vIDs.insert(vIDs.end(), { kSync1, kSync2 }); }
    using CPlugInShell::CheckCompatibility;
    bool CheckCompatibility(tSetHeader const& header) override
    {
        // Mothwing accepts only settings with its own sub type, while the full Phaser adds no
        // condition to the base check.
        return CPlugInShell::CheckCompatibility(header) && (!IsMothwing() || header.subType == kMothwing);
    }

    long OnSetup() override
    {
        // The engine comes first, since ControllerChange uses m_pFX without testing it and must
        // find it as soon as controllers report values.
        m_pFX = std::make_unique<CPhaserFX>(GetSampleRate(), NumInputChannels(), NumOutputChannels(), GetMaxFrames(),
                                            GetOutputBusFormat(0));
        AddControllers(kParams);
        // The tables are arrays of different lengths, so one side is made a span to give both
        // branches a common type.
        AddControllers(IsMothwing() ? std::span<TParamRow const>(kMothwingParams) : kPhaserParams);
        AddPhaseParameters(kPhaseMode, kRandomSeed);
        NewDependency(std::make_unique<CDEPDoubleSlider>(this, kFloor, kCeiling, true, 0));
        // Mothwing gets the second rate as well, because ControllerChange and OnExecute go through
        // both entries of m_apSong without a test.
        for (int k = 0; k < 2; ++k)
            AddRate(k);
        // Replaces the short name from the shared table, so it has to follow AddControllers.
        if (IsMothwing())
            GetController(kFeedback)->m_pShortName = "Fdback";
        ResetAllControllersToDefaultValue();
        // The fixed positions are applied after the defaults, so that the defaults are not what is
        // written last.
        if (IsMothwing())
            Restrict();
        return 0;
    }
    void ControlChange(long lIndex) override
    {
        // More intensity lowers the floor while the ceiling stays. At 0 the floor sits at position
        // 81, level with the ceiling, so nothing sweeps; at 25 it is 0.75 * 81 = 60.75, rounded to
        // 61; at 100 it is 0, which is 20 Hz. Adding 0.5 makes the cast to long round to the
        // nearest position.
        if (lIndex == kIntensity)
            GetController(kFloor)->SetFaderPosition(
                long((1.0f - 0.01f * CtrlValue(kIntensity)) * kCeilingPosition + 0.5f), C::kModeHostText);
    }
    void ControllerChange(CCTRLController*) override
    {
        // Whichever controller moved, the whole set is sent again, so the argument is not needed.
        float aRates[2];
        for (int k = 0; k < 2; ++k) {
            // The song clock receives the present setting before IsOn is asked. A rate of -1 then
            // stands in for the knob, and OnExecute supplies frequency and phase instead.
            m_apSong[k]->Set(*m_apRate[k], m_apRate[k]->GetValue());
            aRates[k] = m_apSong[k]->IsOn() ? -1.0f : CtrlValue(kRate1 + k);
        }
        // The envelope's pull on the rate is set to 0 while LFO 1 follows the song, as it would
        // drag the LFO off the beat.
        m_pFX->Coefficients({ .m_fRate1 = aRates[0],
                              .m_fRate2 = aRates[1],
                              .m_fLfoMix = CtrlValue(kLfoMix),
                              .m_fFeedback = CtrlValue(kFeedback),
                              .m_fSweepStart = CtrlValue(kFloor),
                              .m_fSweepStop = CtrlValue(kCeiling),
                              .m_fStages = CtrlValue(kStages),
                              .m_fEnvelopeToRate = m_apSong[0]->IsOn() ? 0.0f : CtrlValue(kEnvelopeToRate),
                              .m_fPhaseSpread = CtrlValue(kPhase),
                              .m_fMix = CtrlValue(kMix),
                              .m_fEnvelopeDepth = CtrlValue(kEnvelope),
                              .m_bWarmth = CtrlValue(kWarmth) != 0.0f,
                              .m_bFeedbackFilter = CtrlValue(kFilter) != 0.0f,
                              .m_fHighCut = CtrlValue(kHighCut),
                              .m_fLowCut = CtrlValue(kLowCut),
                              .m_lPhaseMode = PhaseMode(kPhaseMode),
                              .m_lRandomSeed = long(CtrlValue(kRandomSeed)),
                              .m_bExponential = CtrlValue(kSweepMode) > 0.0f });
        // Read after Coefficients, so that the gate belongs to the new settings.
        SetRegionGate(m_pFX->RegionGate());
    }
    void OnExecute(TProcessInfo* pInfo) override
    {
        for (int k = 0; k < 2; ++k)
            if (m_apSong[k]->IsOn()) {
                // BeginBlock must precede the two getters, which are meant for this block, and
                // FollowSong must precede Process. The engine counts its LFOs from 1, hence k + 1.
                m_apSong[k]->BeginBlock(*pInfo);
                m_pFX->FollowSong(k + 1, m_apSong[k]->GetHertz(), m_apSong[k]->GetPhase());
            }
        m_pFX->Process(pInfo);
    }
    void OnReset() override { m_pFX->Reset(); }

private:
    // Serves both as Mothwing's fixed ceiling and as the span of the intensity; changing it moves
    // both together. On the 100-step log scale it gives 20 * 1000^0.81, about 5400.
    static constexpr long kCeilingPosition = 81; // 5400 Hz
    bool IsMothwing() const { return m_lPlugInSubID != 0; }

    // Builds one LFO rate: a free Hz control wrapped in a syncable one, plus the rule that ties it
    // to its sync switch.
    void AddRate(int k)
    {
        m_apSong[k] = std::make_unique<CSongRate>(GetSampleRate());
        const bool bOnly = k == 0 && IsMothwing();
        char const* const pName = bOnly ? "LFO Rate" : k == 0 ? "Rate LFO 1" : "Rate LFO 2";
        char const* const pShortName = bOnly ? "LFO Rate" : k == 0 ? "Rate1" : "Rate2";
        auto* const pFree = new CCTRL2Linear(pName, pShortName, "Hz", 0.0f, 1.0f, 10.0f, 50, 100, this, false, "%f", 0);
        pFree->SetPresetValue(0.1f);
        m_apRate[k] = new CCTRLSync(pFree, 33, nullptr, 1.0f, false, false);
        AddController(kRate1 + k, 0.1f, m_apRate[k]);
        // The rule must learn its rate control before it is moved into NewDependency, because
        // pRule is empty afterwards.
        auto pRule = std::make_unique<CDEPHandlePolySync>(this, kSync1 + k);
        pRule->RegisterPolySync(m_apRate[k]);
        NewDependency(std::move(pRule));
    }
    void Restrict()
    {
        static constexpr long kFree[] = { kRate1, kFeedback, kIntensity, kSync1 };
        // These are fader positions, not values. Mix at 75 of 100 steps from -100 to 100 means 50
        // %, stages at 4 of 8 steps from 4 to 12 means 8 stages, and both envelope amounts at 50
        // mean 0. The floor is not listed because the intensity moves it.
        static constexpr EFaderRestrictions::TPosition kFixed[] = {
            { kLfoMix, 0 }, { kCeiling, kCeilingPosition }, { kStages, 4 }, { kEnvelopeToRate, 50 },
            { kPhase, 0 }, { kMix, 75 }, { kEnvelope, 50 }, { kWarmth, 0 }, { kFilter, 0 },
            { kHighCut, 119 }, { kLowCut, 0 }, { kPhaseMode, 0 }
        };
        ApplyFaderRestrictions({ std::size(kFree), kFree, std::size(kFixed), kFixed, nullptr });
    }

    std::unique_ptr<CPhaserFX> m_pFX;
    std::unique_ptr<CSongRate> m_apSong[2];
    // Plain pointers to controls handed to AddController; this class does not delete them.
    CCTRLSync* m_apRate[2] = {};
};
} // namespace
}

CPlugInShell* NewInstanceCPhaserShell() { return new CPhaserShell(0); }
CPlugInShell* NewInstanceCPhaserShell_34() { return new CPhaserShell(CPhaserShell::kMothwing); }
