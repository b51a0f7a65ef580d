/*
 * Runs a CModulationDelay as a flanger, with a sweep that is free or locked to the song. OnSetup
 * creates the song clock, the delay and the controllers, among them a rate control that can switch
 * between Hertz and song time. ControllerChange turns the controls into one set of coefficients
 * and renews the ring-out time. In OnExecute the song clock, if it is on, first corrects the
 * sweep's rate and phase, and then the delay processes the block.
 */
#include "effects/modulation/ModulationBaseShell.h"
#include "effects/modulation/ModulationDelay.h"
#include "effects/modulation/SongRate.h"
#include "params/LinkRules.h"

inline namespace vxdsp {

namespace {
enum EFlangerParam : int {
    kMix = 1, kIntensity, kRate, kFeedback, kRateSync, kPhaseMode, kRandomSeed, kNumParams
};
} // namespace

// Rate, phase mode and random seed have no row here, since OnSetup adds them by other means.
// Intensity spends 40 of its 120 positions on the range up to 20 %, which makes 0.5 % a step there
// and 1 % above.
static constexpr TParamRow kParams[] = {
    // index      kind                   name         short  unit  min  max positions preset format
    { kMix,       EParamKind::Linear,    "Mix",       "Mix",  "%",  0,   100, 100, 50 },
    { kIntensity, EParamKind::TwoLinear, "Intensity", "Int",  "%",  0,   100, 120, 10, "%f", { .breakValue = 20, .breakPosition = 40 } },
    { kFeedback,  EParamKind::Linear,    "Feedback",  "FB",   "%",  -99, 99,  99,  0 },
    { kRateSync,  EParamKind::OnOff,     "Rate Sync", "Sync", "",   0,   0,   0,   0 },
};

namespace {
// A very short delay that sweeps, with feedback, in time with the song if wished
class CFlangerShell final : public CModulationBaseShell
{
public:
    CFlangerShell() : CModulationBaseShell("Flanger", nullptr, EPlugInID(146), kMix)
    {
        m_pWhat = "jet-like sweeps with a metallic ring";
    }

    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kRate, kIntensity, kMix }; }
    void GetSyncCtrlIDs(std::vector<int>& vIDs) override { vIDs.push_back(kRateSync); }

    long OnSetup() override
    {
        m_pSong = std::make_unique<CSongRate>(GetSampleRate());
        m_pFX = std::make_unique<CModulationDelay>(GetSampleRate(), NumInputChannels(), NumOutputChannels(),
                                                   GetMaxFrames(), 200.0f, GetOutputBusFormat(0), true);
        m_pFX->SetLfoSyncPhase(0, 0.0f, 1, -1);
        AddControllers(kParams);
        // The free half of the rate control: 2 Hz sits at position 60 of 120, so slow sweeps get
        // half of the travel.
        auto* const pFree = new CCTRL2Linear("Rate", "Rate", "Hz", 0.0f, 2.0f, 20.0f, 60, 120, this, false, "%f", 0);
        pFree->SetPresetValue(0.1f);
        AddController(kRate, 0.1f, m_pRate = new CCTRLSync(pFree, 33, nullptr, 1.0f, false, false));
        AddPhaseParameters(kPhaseMode, kRandomSeed);
        auto pRule = std::make_unique<CDEPHandlePolySync>(this, kRateSync);
        pRule->RegisterPolySync(m_pRate);
        NewDependency(std::move(pRule));
        // ControllerChange dereferences m_pSong, m_pFX and m_pRate, so all three are set before
        // the defaults go out.
        ResetAllControllersToDefaultValue();
        if (m_bSimplifyPlugInsForSXMobix) {
            // Static, so that the pointers handed over stay valid after OnSetup has returned.
            static constexpr long kFree[] = { kMix, kIntensity, kRate, kFeedback };
            static constexpr EFaderRestrictions::TPosition kFixed[] = { { kPhaseMode, 0 } };
            ApplyFaderRestrictions({ std::size(kFree), kFree, std::size(kFixed), kFixed, nullptr });
        }
        return 0;
    }
    void ControllerChange(CCTRLController*) override
    {
        // The clock takes the new setting first, because IsOn and GetHertz below answer from it.
        m_pSong->Set(*m_pRate, m_pRate->GetValue());
        const float fRate = m_pSong->IsOn() ? m_pSong->GetHertz() : CtrlValue(kRate);
        m_pFX->Coefficients({ .m_fMix = CtrlValue(kMix),
                              .m_fDelay = 2,
                              .m_fWidth = CtrlValue(kIntensity),
                              .m_Rates = { fRate, 1, fRate, 1 },
                              .m_fFeedback = CtrlValue(kFeedback),
                              .m_lPhaseMode = PhaseMode(kPhaseMode),
                              .m_lRandomSeed = long(CtrlValue(kRandomSeed)) });
        // The longest delay counts as the base of 2 plus the sweep's width, 12 at the preset
        // intensity of 10. More feedback lets it ring longer, so the gate is renewed with every
        // change.
        SetRegionGate(m_pFX->RegionGate(2.0f + CtrlValue(kIntensity), CtrlValue(kFeedback), GetSampleRate()));
    }
    void OnExecute(TProcessInfo* pInfo) override
    {
        // BeginBlock moves the clock to this block before its phase is read, and FollowSong has to
        // come before Process to act on the same block. A free sweep skips this and runs on by
        // itself.
        if (m_pSong->IsOn()) {
            m_pSong->BeginBlock(*pInfo);
            m_pFX->FollowSong(0, m_pSong->GetHertz(), m_pSong->GetPhase());
        }
        m_pFX->Process(pInfo);
    }
    void OnReset() override { m_pFX->Reset(); }

private:
    std::unique_ptr<CSongRate> m_pSong;
    std::unique_ptr<CModulationDelay> m_pFX;
    CCTRLSync* m_pRate = nullptr;
};
} // namespace
}

CPlugInShell* NewInstanceCFlangerShell() { return new CFlangerShell; }
