/*
 * Wraps a synthesizer filter engine as a plug-in with a menu of filter types and a few continuous
 * controls. OnSetup builds the engine, then the preparation job, then the controllers. A changed
 * value takes one of two ways: the type goes through ControlChange, which only requests the job
 * that hands it to the engine, while the others go straight to the engine in EngineChange. For
 * each block, OnExecute gives the job a chance to finish and then runs the engine.
 */
#include "dsp/synthfilters/SynthFilterFX.h"
#include "framework/PlugInShell.h"
#include "params/CTRLMenu.h"
#include "params/StringMappers.h"
#include "platform/Preparation.h"

inline namespace vxdsp {

namespace {
// Headings start at 100 so that one comparison with kLowPass tells them from the filter types in
// kTypes, which must therefore stay below 100. The order has to match kHeadings: kOther is 103,
// and 103 - 100 = 3 picks "Other Filter".
enum EHeading : int { kLowPass = 100, kHighPass, kBandPass, kOther, kLine };
} // namespace
static constexpr char const* kHeadings[] = { "Low Pass Filter", "High Pass Filter", "Band Pass Filter", "Other Filter",
                                             "-" };
// The menu from top to bottom, headings and lines included. Each entry gets its own number as
// value, so its place in the list does not decide which filter it selects.
static constexpr int kTypes[] = { kLowPass,
                                  eType_4poleTV_LP6dB,
                                  eType_StateVarTV_LP,
                                  eType_LP2_K20,
                                  eType_LP2_Bee,
                                  eType_4poleTV_LP18dB,
                                  eType_4poleTV_LP24dB,
                                  eType_4poleTV_LP24dB_fat,
                                  eType_LP4_XP,
                                  kLine,
                                  kBandPass,
                                  eType_StateVarTV_BP,
                                  eType_BP2_K20,
                                  eType_BP2_Bee,
                                  eType_BP4_XP,
                                  kLine,
                                  kHighPass,
                                  eType_HP2_K20,
                                  eType_StateVarTV_HP,
                                  eType_HP2_Bee,
                                  eType_HP4_XP,
                                  kLine,
                                  kOther,
                                  eType_StateVarTV_Notch,
                                  eType_StateVarTV_Peak };

namespace {
// EngineChange subtracts kFilterType from these to get the engine's numbers: cutoff (3) becomes 1
// and smoothing time (6) becomes 4. An entry inserted in between would shift those behind it.
enum ESynthFilterParam : int { kGlobal = 1, kFilterType, kCutoffFreq, kResonance, kDrive, kSmoothingTime, kNumParams };
} // namespace

// Changes only the display: the controller still runs from 0 to 1, and that is what the engine
// receives.
static void ShowFrequency(CCTRLController& ctrl)
{
    auto pMapper = std::make_unique<CCTRLMapperLogRangeDisplay>(&ctrl);
    pMapper->SetMinRepresentationValue(20.0f);
    pMapper->SetMaxRepresentationValue(20000.0f);
    ctrl.m_pStringMapper = std::move(pMapper);
}
static void ShowPercent(CCTRLController& ctrl)
{
    ctrl.m_pStringMapper = std::make_unique<CCTRLMapperRangeDisplay>(&ctrl, 0.0f, 100.0f);
}

// The filter type has no row here, because OnSetup fills its menu entry by entry.
static constexpr TParamRow kParams[] = {
    { kGlobal,        EParamKind::Plain,  "Global",         "Global",    "",   0.0f, 0.0f,     0,  0.0f },
    { kCutoffFreq,    EParamKind::Linear, "Cutoff Freq",    "Cutoff",    "",   0.0f, 1.0f,  1000,  0.0f, "#3.0f", { .finish = ShowFrequency } },
    { kResonance,     EParamKind::Linear, "Resonance",      "Resonance", "",   0.0f, 1.0f,   100,  0.0f },
    { kDrive,         EParamKind::Linear, "Drive",          "Drive",     "%",  0.0f, 1.0f,  1000,  0.0f, "#3.1f", { .finish = ShowPercent } },
    { kSmoothingTime, EParamKind::Linear, "Smoothing Time", "Smooth",    "ms", 0.0f, 50.0f,   50, 50.0f, "%f",
      { .flags = CCTRLController::kFlagUnrestricted | CCTRLController::kFlagTakenOver } },
};

namespace {
class CSynthFilterShell final : public CPlugInShell
{
public:
    CSynthFilterShell() : CPlugInShell("Synth Filter", "SynFilter", "Synth Filter", 0)
    {
        SetPluginInfo(EPlugInID(362), kHasEditor, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "filters of synthesizers, for any track";
    }

    long OnSetup() override
    {
        m_pFX = std::make_unique<CSynthFilterFX>(GetSampleRate(), NumInputChannels(), 512);
        // The job uses m_pFX when it runs. Both objects have to exist before the controllers are
        // added and reset, since ControlChange and EngineChange use them without a check for null.
        m_pMaking = std::make_unique<CPreparation>(
            [this] { m_pFX->Coefficients(CSynthFilterFX::kType, CtrlValue(kFilterType)); });
        auto pTypes = std::make_unique<CCTRLMenu>("Filter Type", s_pFilterPath, "", long(std::size(kTypes)), this,
                                                  CCTRLController::kFlagTakenOver, false);
        for (int i = 0; i < int(std::size(kTypes)); ++i) {
            const int iType = kTypes[i];
            pTypes->SetSelectionName(i, iType >= kLowPass ? kHeadings[iType - kLowPass] : CMMFilter::GetName(iType),
                                     nullptr, nullptr, float(iType), false);
            // Headings and lines cannot be chosen; otherwise their numbers from 100 up would reach
            // the engine as filter types.
            if (iType >= kLowPass)
                pTypes->EnableSelection(i, false, true);
        }
        AddController(kFilterType, float(eType_4poleTV_LP6dB), std::move(pTypes));
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void ControlChange(long lIndex) override
    {
        if (lIndex == kFilterType) // a new type allocates: it is prepared and handed over
            m_pMaking->Request();
    }
    void EngineChange(long lIndex, float fValue) override
    {
        // The type is skipped because the job passes it on. Resonance, for example, arrives at the
        // engine as 4 - 2 = 2.
        if (lIndex != kFilterType)
            m_pFX->Coefficients(lIndex - kFilterType, fValue);
    }
    void OnExecute(TProcessInfo* pInfo) override
    {
        // Comes before Process so that whatever it completes already counts for this block.
        m_pMaking->FinishOffline();
        m_pFX->Process(pInfo);
    }
    void OnReset() override { m_pFX->Reset(); }
    void OnTickleMemory() override { m_pFX->TickleMemory(); }
    long GetNumControllers() const override { return kNumParams; }

private:
    // Members are destroyed in reverse order, so the engine outlives the job that refers to it.
    std::unique_ptr<CSynthFilterFX> m_pFX;
    std::unique_ptr<CPreparation> m_pMaking; // last, so that it ends first
};
} // namespace
}

CPlugInShell* NewInstanceCSynthFilterShell() { return new CSynthFilterShell; }
