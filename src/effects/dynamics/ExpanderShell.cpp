/*
 * Runs the compressor core as an upward expander and shows its levels. OnSetup creates the core,
 * links its channels, defines the meters and passes their IDs to the core, and only then adds the
 * controllers and sets their defaults. Later, EngineChange translates each controller's index into
 * a parameter of the core, and OnExecute processes the blocks. GetSyncValueInfo describes the same
 * meters to whoever displays them.
 */
#include "effects/dynamics/Compressor.h"
#include "framework/MeterInfo.h"
#include "effects/dynamics/SideChainLayouts.h"

inline namespace vxdsp {

using Param = CCompressorBase;

namespace {
enum EExpanderParam : int {
    kThreshold = 1, kRatio, kAttack, kRelease, kGain, kKnee, kDetector, kAutoGain, kOutputClip, kNumParams
};
} // namespace

// Two rows have two scales. Attack takes 40 positions up to 20 ms, 0.5 ms each, and 60 for the
// rest up to 1000 ms. Gain takes 30 positions up to -20 dB, 1 dB each, and 80 above, 0.5 dB each.
// The menus pass their position on to the core as it is, so their order has to stay.
static constexpr TParamRow kParams[] = {
    // index       kind                   name           short     unit  min   max   positions preset format
    { kThreshold,  EParamKind::Linear,    "Threshold",   "Thrhd",  "dB", -50,  0,    100, -20 },
    { kRatio,      EParamKind::Log,       "Ratio",       "Ratio",  ":1", 0.5f, 1,    100, 0.8f, "%f", { .digits = -2 } },
    { kAttack,     EParamKind::TwoLinear, "Attack",      "Att",    "ms", 0,    1000, 100, 0, "%f", { .breakValue = 20, .breakPosition = 40 } },
    { kRelease,    EParamKind::Log,       "Release",     "Rel",    "ms", 2,    2000, 119, 100, "%f", { .digits = -2 } },
    { kGain,       EParamKind::TwoLinear, "Gain",        "Gain",   "dB", -50,  20,   110, 0, "%f", { .plus = true, .breakValue = -20, .breakPosition = 30 } },
    { kKnee,       EParamKind::Linear,    "Knee",        "Knee",   "",   0,    1,    10,  1 },
    { kDetector,   EParamKind::Menu,      "Peak/RMS",    "Pk/RMS", "",   0,    0,    0,   0, "%f", { .menu = { { "Peak" }, { "RMS" } } } },
    { kAutoGain,   EParamKind::OnOff,     "Auto Gain",   "Gain",   "",   0,    0,    0,   1 },
    { kOutputClip, EParamKind::Menu,      "Output Clip", "Clip",   "",   0,    0,    0,   0, "%f", { .menu = { { "Off" }, { "Soft" }, { "Hard" } } } },
};

namespace {
// The compressor with ratios below 1: what exceeds the threshold gets louder. All channels share one gain.
class CExpanderShell final : public CPlugInShell
{
public:
    CExpanderShell() : CPlugInShell("Expander", "Expand", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(156), kHasEditor, s_pDynamicPath, nullptr);
        m_pWhat = "makes loud moments louder: more dynamics";
    }

    tIOConfig const* const* GetIOConfigList() const override { return kSideChainLayouts; }
    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kThreshold, kRatio, kAttack, kRelease }; }
    bool SupportsEditorViewControllers() override { return true; }

    long OnSetup() override
    {
        const long lChannels = NumOutputChannels();
        m_pFX = std::make_unique<CCompressor>(GetSampleRate(), GetNumChannelsOnInputBus(1), lChannels, this,
                                              GetMaxFrames(), false);
        // Neighbours are linked in a chain, which joins all channels: four need the links 0-1, 1-2
        // and 2-3. A single channel gets none.
        for (long c = 0; c + 1 < lChannels; ++c)
            m_pFX->SetLink(c, c + 1, true);
        // No controller sets the release factor, so it gets its value here.
        for (long c = 0; c < lChannels; ++c)
            m_pFX->CoefficientsForAll(c, Param::kReleaseFactor, 1.0f);
        {
            // The braces end the session as soon as the meters are defined.
            const UISyncManager::Session session(UISyncManager::SharedInstance(0));
            DefineLevels(m_Meters, kInput, "ExpanderInput", 12.0);
            DefineLevels(m_Meters, kOutput, "ExpanderOutput", 0.0);
            m_Meters.Define(kExpansion, "ExpanderExpansion", 0.0, 60.0, 0.0, kSyncMaximum);
        }
        // The core gets IDs for the first two channels only.
        for (unsigned c = 0; c < 2; ++c) {
            m_pFX->m_Meters.m_aInput[c] = m_Meters.ID(kInput + c);
            m_pFX->m_Meters.m_aOutput[c] = m_Meters.ID(kOutput + c);
        }
        // One meter is enough, because the linked channels share their gain. It uses the core's
        // slot for the reduction.
        m_pFX->m_Meters.m_ReductionDb = m_Meters.ID(kExpansion);
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }

    void EngineChange(long lIndex, float f) override
    {
        // Indexed by EExpanderParam, so both must keep the same order; the first 0 only fills the
        // place of index 0. A new parameter without an entry here would get 0 without any warning
        // from the compiler.
        static constexpr long kCoreParams[kNumParams] = { 0,
                                                          Param::kThresholdDb,
                                                          Param::kRatio,
                                                          Param::kAttackMs,
                                                          Param::kReleaseMs,
                                                          Param::kMakeUpDb,
                                                          Param::kKnee,
                                                          Param::kDetector,
                                                          Param::kAutoGainPointDb,
                                                          Param::kClipMode };
        // Keeps other indices from reading outside the table.
        if (lIndex < kThreshold || lIndex >= kNumParams)
            return;
        // The switch is turned round: on sends 0 dB, off sends 1, which is above 0 and so means
        // none.
        if (lIndex == kAutoGain)
            f = f == 0.0f ? 1.0f : 0.0f; // level in dB whose gain is made up for; above 0: none
        m_pFX->Coefficients(-1, kCoreParams[lIndex], f);
    }

    void OnExecute(TProcessInfo* pInfo) override
    {
        // Set anew before each block, so the core learns when the number of users falls to 0 or
        // rises again.
        m_pFX->m_bMetersShown = NumPlugInUsers() != 0;
        m_pFX->Process(pInfo);
    }
    void OnReset() override { m_pFX->Reset(); }

    void const* GetSyncValueInfo(void const* pID) override
    {
        const VXSyncValueIDCpp id(pID);
        const long lChannel = id.GetChannel();
        // The channel is added to a meter's first number below, so it has to be checked first.
        if (lChannel < 0 || lChannel >= NumInputChannels())
            return nullptr;
        switch (id.GetIndex()) {
        case 0: return MeterInfo("Input", -60.0, 12.0, m_Meters.ID(kInput + unsigned(lChannel)), "dB");
        case 1: return MeterInfo("Output", -60.0, 0.0, m_Meters.ID(kOutput + unsigned(lChannel)), "dB");
        // The shared gain is reported for channel 0 alone, or it would appear once for each
        // channel.
        case 2: return lChannel == 0 ? MeterInfo("Expansion", 0.0, 60.0, m_Meters.ID(kExpansion), "dB") : nullptr;
        default: return nullptr;
        }
    }

private:
    // First numbers of the groups. Steps of 16 leave room for 16 channels before the inputs would
    // run into the outputs.
    enum EMeter : unsigned { kInput = 0, kOutput = 16, kExpansion = 32 };

    std::unique_ptr<CCompressor> m_pFX;
    CSyncValues m_Meters{ this };
};
} // namespace
}

CPlugInShell* NewInstanceCExpanderShell() { return new CExpanderShell; }
