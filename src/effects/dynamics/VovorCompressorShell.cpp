/*
 * Runs a CCompressor with four of its parameters open to the host and the others pinned to
 * constants, and shows its gain reduction as a needle. OnSetup builds the compressor before it
 * adds the controllers, because EngineChange uses m_pFX unchecked. Sound goes straight through
 * OnExecute. The needle has a path of its own: UserIdle announces a property change, and reading
 * that property ends in MeterPosition, which fills the gaps between measurements.
 */
#include "effects/EffectProperties.h"
#include "effects/dynamics/Compressor.h"
#include "effects/dynamics/SideChainLayouts.h"

inline namespace vxdsp {

using Param = CCompressorBase;

namespace {
// Counts from 1, so kNumParams is 5 for four parameters, and slot 0 has to stay empty in the table
// of EngineChange.
enum EVovorCompressorParam : int { kThreshold = 1, kRatio, kAttack, kRelease, kNumParams };
} // namespace

static constexpr TParamRow kParams[] = {
    { kThreshold, EParamKind::Linear,    "Threshold", "Thrhd", "dB",  -50, 0,    100, -20 },
    { kRatio,     EParamKind::Log,       "Ratio",     "Ratio", " :1", 1,   30,   119, 2,   "%f", { .digits = -2 } },
    { kAttack,    EParamKind::TwoLinear, "Attack",    "Att",   "ms",  0,   200,  100, 0,   "%f", { .breakValue = 20, .breakPosition = 40 } },
    { kRelease,   EParamKind::Log,       "Release",   "Rel",   "ms",  2,   2000, 119, 100, "#4.1f", { .digits = -2 } },
};

namespace {
// The compressor with the four parameters of old songs
class CVovorCompressorShell final : public CPlugInShell
{
public:
    CVovorCompressorShell() : CPlugInShell("Vovor Compressor", "AspComp", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(176), kHasEditor | kLegacy, s_pLegacyPath, nullptr);
        m_pWhat = "simple compressor";
    }

    tIOConfig const* const* GetIOConfigList() const override { return kSideChainLayouts; }
    long GetNumControllers() const override { return kNumParams; }
    bool SupportsEditorViewControllers() override { return true; }

    long OnSetup() override
    {
        const long lOut = NumOutputChannels();
        m_pFX = std::make_unique<CCompressor>(GetSampleRate(), GetNumChannelsOnInputBus(1), lOut, this, GetMaxFrames(),
                                              false);
        m_pFX->m_bMetersShown = false;
        // Links neighbours in a chain: four outputs give the pairs 0-1, 1-2 and 2-3, and a single
        // output gives none.
        for (long c = 1; c < lOut; ++c)
            m_pFX->SetLink(c - 1, c, true);
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        m_pFX->Coefficients(-1, Param::kMakeUpDb, 0.0f);
        m_pFX->Coefficients(-1, Param::kKnee, 1.0f);
        m_pFX->Coefficients(-1, Param::kDetector, 0.0f);
        m_pFX->Coefficients(-1, Param::kAutoGainPointDb, 0.0f);
        m_pFX->Coefficients(-1, Param::kClipMode, 0.0f);
        return 0;
    }

    void EngineChange(long lIndex, float f) override
    {
        // Must keep the order of EVovorCompressorParam, because the controller's index picks the
        // entry directly.
        static constexpr long kCoefficients[] = { 0, Param::kThresholdDb, Param::kRatio, Param::kAttackMs,
                                                  Param::kReleaseMs };
        if (lIndex > 0 && lIndex < kNumParams)
            m_pFX->Coefficients(-1, kCoefficients[lIndex], f);
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override
    {
        m_pFX->Reset();
        m_bRestartMeter = true;
    }

    // The meter: the reduction as a position of the drawn needle
    void const* GetPropertyInfo(void const* pID) override
    {
        return VXPropertyIDCpp(pID).GetMainID() == kNeedle
                   ? static_cast<void const*>(VXPlugInUserDataCpp_PropertyInfo(false, true))
                   : CPlugInShell::GetPropertyInfo(pID);
    }
    void const* OnGetProperty(void const* pID) override
    {
        if (VXPropertyIDCpp(pID).GetMainID() != kNeedle)
            return CPlugInShell::OnGetProperty(pID);
        // Each read counts as one call in MeterPosition, so the needle's speed is measured per
        // read and not per second.
        const int64_t llPosition = MeterPosition();
        return VXPlugInUserDataCpp_Data(&llPosition, sizeof llPosition);
    }
    void UserIdle() override { BroadcastPropertyChange(MakePropertyID(kNeedle), nullptr, false); }

    // Straight pieces that give small reductions the most room: -1 dB lies at 24, -3 dB at 12 + 36
    // = 48 and -6 dB at 84. From -50 dB down it stays at 216, the end of the scale.
    static float DBtoPixel(float fDB)
    {
        return fDB > 0.0f     ? 0.0f
               : fDB > -1.0f  ? -24.0f * fDB
               : fDB > -6.0f  ? 12.0f - 12.0f * fDB
               : fDB > -13.3f ? 48.0f - 6.0f * fDB
               : fDB > -50.0f ? 96.0f - 2.4f * fDB
                              : 216.0f;
    }

private:
    using enum VovorCompressor::EProperty;

    // Between two measurements the needle goes on at the speed that it had between the last two
    int64_t MeterPosition()
    {
        // OnReset only raises the flag, so that m_Needle is written nowhere but in this method.
        if (m_bRestartMeter.Take())
            m_Needle = {};
        if (!m_pFX)
            return 0;
        const bool bNew = m_pFX->Model(0).TakeMeterNew();
        const float fPosition = DBtoPixel(m_pFX->GetGainReduction(0));
        float fShown = fPosition;
        if (bNew) {
            // The right side still reads the old state. If the needle was at 0 and two calls
            // brought nothing new before 12 arrives, the slope is 12 / 3 = 4 and the interval 2.
            // The next calls then show 16 and 20, and it waits at 20 for the next measurement.
            m_Needle = { fPosition, 0.0f, m_Needle.m_fCalls,
                         (fPosition - m_Needle.m_fLast) / (m_Needle.m_fCalls + 1.0f) };
        } else {
            m_Needle.m_fCalls += 1.0f;
            fShown = m_Needle.m_fLast + m_Needle.m_fSlope * std::min(m_Needle.m_fCalls, m_Needle.m_fInterval);
        }
        // Half a second without processing sends the needle home. The clamp comes first, so the
        // value is not negative and adding 0.5 rounds to the nearest position.
        return m_pFX->SecondsSinceProcess() > 0.5 ? 0 : int64_t(std::clamp(fShown, 0.0f, 216.0f) + 0.5f);
    }

    std::unique_ptr<CCompressor> m_pFX;
    struct
    {
        float m_fLast = 0.0f, m_fCalls = 1.0f, m_fInterval = 1.0f, m_fSlope = 0.0f;
    } m_Needle;
    TShared<bool> m_bRestartMeter{ false };
};
} // namespace
}

CPlugInShell* NewInstanceCVovorCompressorShell() { return new CVovorCompressorShell; }
