// Binaural Post-Processing: prepares a binaural mix for headphones, or for two loudspeakers
#include "dsp/filters/FIRFilter.h"
#include "effects/panning/BinauralFilters.h"
#include "framework/PlugInShell.h"
#include "params/LinkRules.h"
#include "platform/Forever.h"
#include "platform/Preparation.h"
#include <bit>

inline namespace vxdsp {

namespace {
// Settings and automation store these numbers
enum EBinauralProcessingParam : int { kMode = 1, kSpeakerAngle, kNumParams = 5 };
// The values before kSpeakers index m_avEqualizers, so another headphone mode would need an entry
// there too.
enum EBinauralMode : int { kFront, kHorizon, kAllAround, kSpeakers };
} // namespace

// The 12 steps of kSpeakerAngle end at 30 + 12 * 5 = 90 degrees. OnSetup and Load rely on the same
// 13 angles, so the table row, the loop and the index have to change together.
static constexpr float kSmallestAngle = 30.0f, kAngleStep = 5.0f; // degrees between a speaker and the front
static constexpr TParamRow kParams[] = {
    // index           kind                name                   short            unit min max positions preset format
    { kMode,          EParamKind::Menu,   "Compensation Mode",   "Mode",          "",  0,  0,  0,  kAllAround, "%f", { .flags = CCTRLController::kFlagTakenOver, .menu = {
        { .name = "Headphone FF - optimized for front direction" },
        { .name = "Headphone HB - optimized for horizontal directions", .shortName = "Headphone HB - optimized for horiz. plane" },
        { .name = "Headphone DF - averaged over all directions" },
        { .name = "Speaker CTC - Cross Talk Cancellation for speaker playback", .shortName = "Speaker CTC - Cross Talk Cancellation" } } } },
    { kSpeakerAngle,  EParamKind::Linear, "CTC - Speaker Angle", "Speaker Angle", "°", kSmallestAngle, 90, 12, 60 },
};

namespace {
// Convolves a stereo signal with a 2 by 2 matrix of responses. OnSetup designs every response that
// the controllers can select; a change then only makes a request to m_pLoading, and Load hands the
// selected responses to the filter.
class CBinauralProcessingShell final : public CPlugInShell
{
public:
    CBinauralProcessingShell() : CPlugInShell("Binaural Post-Processing", "Binaural", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(269), kHasEditor, s_pImagingPath, nullptr);
        m_pWhat = "binaural sound for headphones or speakers";
    }

    tIOConfig const* const* GetIOConfigList() const override { return s_aptStereo; }
    long GetNumControllers() const override { return kNumParams; }
    bool SupportsEditorViewControllers() override { return true; }
    long GetProcessDelay() override
    {
        // IsSetUp is asked first, because m_vCancellers is empty until OnSetup has filled it. The
        // first canceller answers for all angles, so the reported delay depends on the mode alone.
        return IsSetUp() && int(CtrlValue(kMode)) == kSpeakers ? m_vCancellers.front().m_lDelay : 0;
    }

    long OnSetup() override
    {
        // All filters are designed here, so that a change only has to choose one
        const float fFs = GetSampleRate();
        // 1 << uOrder is the smallest power of two above 20 ms: 960 samples at 48 kHz have a bit
        // width of 10, which gives 1024.
        const auto uOrder = unsigned(std::bit_width(size_t(0.02f * fFs)));
        CBinauralPanData data(fFs);
        m_avEqualizers[kFront] = DesignHeadphoneEqualizer(data.Measured(), 0.0f, 0.0f);
        m_avEqualizers[kHorizon] = DesignHeadphoneEqualizer(data.Measured(), 360.0f, 10.0f);
        m_avEqualizers[kAllAround] = DesignHeadphoneEqualizer(data.Measured(), 360.0f, 180.0f);
        // Without this a second setup would append behind the old cancellers, and Load would find
        // those of the first one.
        m_vCancellers.clear();
        // Entry i belongs to speakers 30 + 5 * i degrees from the front. The design takes the
        // angle between both speakers, hence twice that: 60 degrees for the first entry, 180 for
        // the last.
        for (long i = 0; i <= 12; ++i)
            m_vCancellers.push_back(
                DesignCrossTalkCanceller(data, 2.0f * (kSmallestAngle + kAngleStep * float(i)), uOrder));
        m_pFX = std::make_unique<CFIRFilterFX>(fFs, 2, 2, 512, 1L << uOrder, CFIRFilter::kMatrix);
        m_pFX->GetFilter()->SetAutoScaleMode(CFIRFilter::kNone);
        // Has to exist before the controllers get their values, because ControllerChange uses it
        // without a check.
        m_pLoading = std::make_unique<CPreparation>([this] { Load(); });

        AddControllers(kParams);
        NewDependency(std::make_unique<CDEPDisableUnlessValueX>(this, kMode, kSpeakerAngle, kSpeakers));
        ResetAllControllersToDefaultValue();
        return 0;
    }

    void ControlChange(long lIndex) override
    {
        if (lIndex == kMode)
            SetProcessDelayChanged();
    }
    void ControllerChange(CCTRLController*) override { m_pLoading->Request(); }
    void OnExecute(TProcessInfo* pInfo) override
    {
        // Comes before Process, so that a load completed here already applies to this block.
        m_pLoading->FinishOffline();
        m_pFX->Process(pInfo);
    }
    void OnReset() override { m_pFX->Reset(); }

private:
    void Load() // called by m_pLoading; the filters fade to their new responses
    {
        const auto iMode = int(CtrlValue(kMode));
        // An angle of 60 degrees gives entry (60 - 30) / 5 = 6. Rounding matters, as 5.9999 would
        // otherwise be cut to 5. The entry is looked up in the headphone modes too, so the angle
        // has to be in range there as well.
        TCrossTalkCanceller const& canceller =
            m_vCancellers[std::lround((CtrlValue(kSpeakerAngle) - kSmallestAngle) / kAngleStep)];
        CFIRFilter& filter = *m_pFX->GetFilter();
        // Spans all four SetIR calls, because responses of two different modes don't belong in one
        // matrix. The count has to come down again at the end.
        ++filter.m_lUpdateLock;
        for (int i = 0; i < 2; ++i)
            for (int o = 0; o < 2; ++o) {
                // Headphone modes keep left and right apart. The cross paths still get a response,
                // a single zero, to replace what a canceller may have left there.
                static const TForever s_vSilence = std::vector<float>{ 0.0f };
                std::vector<float> const& v = iMode == kSpeakers ? canceller.m_aavPaths[i][o]
                                              : i == o           ? m_avEqualizers[iMode]
                                                                 : *s_vSilence;
                filter.SetIR(i, o, long(v.size()), 0, v.data(), 1.0f);
            }
        --filter.m_lUpdateLock;
    }

    std::vector<float> m_avEqualizers[3];
    std::vector<TCrossTalkCanceller> m_vCancellers; // by angle
    std::unique_ptr<CFIRFilterFX> m_pFX;
    std::unique_ptr<CPreparation> m_pLoading; // last, so that it ends first
};
} // namespace
}

CPlugInShell* NewInstanceCBinauralProcessingShell() { return new CBinauralProcessingShell; }
