/*
 * Makes the peak detector a plug-in and gives an editor access to its automation events. The shell
 * builds the effect in OnSetup and passes blocks and parameter changes on to it.
 * MakeViewDataSource creates the editor's side, which finds the shell again through
 * providingPlugIn, fetches the event list from it and turns the shell's codes into named
 * notifications.
 */
#include "effects/metering/InterSamplePeakDetectorFX.h"
#include "framework/PlugInShell.h"
#include "framework/ViewDataSourceBase.h"

inline namespace vxdsp {

// A const at namespace scope has internal linkage by default; extern lets other translation units
// link to these names.
extern char const* const VXDSPInterSamplePeakDetectorDataSourceNotificationEventsPointerChanged =
    "VXDSPInterSamplePeakDetectorDataSourceNotificationEventsPointerChanged";
extern char const* const VXDSPInterSamplePeakDetectorDataSourceNotificationLevelAutomationTypeChanged =
    "VXDSPInterSamplePeakDetectorDataSourceNotificationLevelAutomationTypeChanged";

namespace {
// The four from kLAAttack on have to keep the order of ESetting in the effect, since EngineChange
// converts one to the other by subtraction. Numbering starts at 1, so kNumParams, which is 7,
// counts index 0 too.
enum EPeakParam : int { kBarMode = 1, kLAMode, kLAAttack, kLARelease, kLAMaxAttenuation, kLAPeakAmount, kNumParams };
} // namespace

static constexpr TParamMore kAutomation = { .flags =
                                                CCTRLController::kFlagUnrestricted | CCTRLController::kFlagTakenOver };
// The positions follow from range and step: (200 - 1) / 199 is 1 ms, (3 - 0.1) / 29 is 0.1 dB and
// 1 / 100 is 0.01.
static constexpr TParamRow kParams[] = {
    // index             kind                name                 short       unit  min   max  positions preset format
    { kBarMode,          EParamKind::Menu,   "Analyzer Bar Mode", "Bar Mode", "",   0,    0,   0,   0, "%f", { .menu = { { "Peak" }, { "RMS" }, { "Peak&RMS" } } } },
    { kLAMode,           EParamKind::Menu,   "LA Mode",           "LAMode",   "",   0,    0,   0,   0, "%f",
        { .flags = CCTRLController::kFlagUnrestricted | CCTRLController::kFlagTakenOver, .menu = { { "WriteLevelAutomation" }, { "RealTimePeakLimiting" } } } },
    { kLAAttack,         EParamKind::Linear, "LA Attack",         "Attack",   "ms", 1,    200, 199, 100, "%f", kAutomation },
    { kLARelease,        EParamKind::Linear, "LA Release ",       "Release",  "ms", 1,    200, 199, 100, "%f", kAutomation },
    { kLAMaxAttenuation, EParamKind::Linear, "LA MaxAttenuation", "MaxAtt",   "dB", 0.1f, 3,   29,  2,   "%f", kAutomation },
    { kLAPeakAmount,     EParamKind::Linear, "LA Peak Amnt",      "PeakAmnt", "",   0,    1,   100, 1,   "%f", kAutomation },
};

namespace {
class CInterSamplePeakDetectorShell final : public CPlugInShell
{
public:
    CInterSamplePeakDetectorShell() : CPlugInShell("ISP Meter", "ISP Mtr", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(339), 0, s_pUtilityPath, nullptr);
        m_pWhat = "finds peaks between samples (true peaks)";
    }

    long GetNumControllers() const override { return kNumParams; }
    long OnSetup() override
    {
        // The effect is built with one channel count for both sides, so other layouts are refused.
        if (NumInputChannels() != NumOutputChannels())
            return kErrLayout;
        // Comes before the controllers because EngineChange uses m_pFX without testing it.
        m_pFX = std::make_unique<CInterSamplePeakDetectorFX>(GetSampleRate(), NumInputChannels(), 512);
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void EngineChange(long lIndex, float fValue) override
    {
        if (lIndex >= kLAAttack) {
            // kLAPeakAmount, for instance, gives 6 - 3 + 1 = 4, which is kPeakAmount.
            m_pFX->SetLA(int(lIndex) - kLAAttack + CInterSamplePeakDetectorFX::kAttack, fValue);
        } else if (lIndex == kBarMode) {
            m_pFX->SetRMSTimes(1, 100.0f, 100.0f);
            // Also forgets the peaks found so far, so the event list is empty after a change of
            // the bar mode.
            m_pFX->Reset();
        }
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }
    void* MakeViewDataSource(VXDSPViewDataSourceType) override;

    // Null until OnSetup has made the effect. The vector belongs to the effect and is filled anew
    // by each call.
    std::vector<TLevelEvent>* GetAllEventsPointer() { return m_pFX ? m_pFX->GetClippedISPListPointer() : nullptr; }
    int GetLevelAutomationType() const { return 0; }

private:
    std::unique_ptr<CInterSamplePeakDetectorFX> m_pFX;
};

class VXDSPInterSamplePeakDetectorViewDataSource final : public VXDSPViewDataSourceBase
{
public:
    explicit VXDSPInterSamplePeakDetectorViewDataSource(VXBaseViewDataSourceConnection* p) : VXDSPViewDataSourceBase(p)
    {}
    // Codes other than 1 and 2 are left to the base class.
    void handleShellNotify_arguments(int iCode, void* pArgument) override
    {
        if (iCode == 1)
            postNotificationName(VXDSPInterSamplePeakDetectorDataSourceNotificationEventsPointerChanged);
        else if (iCode == 2)
            postNotificationName(VXDSPInterSamplePeakDetectorDataSourceNotificationLevelAutomationTypeChanged);
        else
            VXDSPViewDataSourceBase::handleShellNotify_arguments(iCode, pArgument);
    }
    std::vector<TLevelEvent>* getEventsPointer()
    {
        // Held while the shell is looked up and builds the list. The caller reads the list after
        // the lock is gone, so the pointer's contents are good only until the next call.
        const std::shared_lock lock(m_rwPlugInLock);
        // Gives null for no plug-in as well as for one of another class, and the editor then gets
        // no list.
        auto* const p = dynamic_cast<CInterSamplePeakDetectorShell*>(providingPlugIn());
        return p ? p->GetAllEventsPointer() : nullptr;
    }
    int getLevelAutomationType()
    {
        const std::shared_lock lock(m_rwPlugInLock);
        auto* const p = dynamic_cast<CInterSamplePeakDetectorShell*>(providingPlugIn());
        return p ? p->GetLevelAutomationType() : 0;
    }
};
} // namespace

// Defined down here because it needs the complete data source class, which in turn needs the
// complete shell.
void* CInterSamplePeakDetectorShell::MakeViewDataSource(VXDSPViewDataSourceType)
{
    return new VXDSPInterSamplePeakDetectorViewDataSource(this);
}
}

// Outside the namespace, but the class is still found by its short name, since both the inline and
// the unnamed namespace let their names through.
CPlugInShell* NewInstanceCInterSamplePeakDetectorShell() { return new CInterSamplePeakDetectorShell; }
