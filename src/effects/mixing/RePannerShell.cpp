// Stereo Pan
#include "effects/mixing/RePanner.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

namespace {
// The two pans must stay next to each other, left first, because EngineChange computes the channel
// from the number. Counting starts at 1, so kNumParams is 3 for two parameters.
enum EPanParam : int { kLeftPan = 1, kRightPan, kNumParams };
} // namespace

// 200 positions across the range from -100 to 100 make steps of 1.
static constexpr TParamRow kParams[] = {
    // index      kind                name         short    unit min   max  positions preset
    { kLeftPan,  EParamKind::Linear, "Left Pan",  "Pan L", "",  -100, 100, 200, 0 },
    { kRightPan, EParamKind::Linear, "Right Pan", "Pan R", "",  -100, 100, 200, 0 },
};

namespace {
class CRePannerShell final : public CPlugInShell
{
public:
    CRePannerShell() : CPlugInShell("Stereo Pan", "St Pan", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(295), kFlag18, s_pImagingPath, nullptr);
        m_pWhat = "pans the left and right side separately";
    }

    tIOConfig const* const* GetIOConfigList() const override { return s_aptStereo; }
    long GetNumControllers() const override { return kNumParams; }
    bool ReservedE() override { return false; }
    long GetSpecialControl(TSpecialControl eControl) const override
    {
        // Other special controls get -1, since 0 and above could be taken for an index.
        return eControl == kControlLeftPan ? kLeftPan : eControl == kControlRightPan ? kRightPan : -1;
    }

    long OnSetup() override
    {
        // The effect comes before the controllers, because EngineChange uses m_pFX unchecked and
        // may be called as soon as they receive values.
        m_pFX = std::make_unique<CRePanner>(GetSampleRate());
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }

    // Parameter 1 becomes channel 0 and parameter 2 becomes channel 1.
    void EngineChange(long lIndex, float fValue) override { m_pFX->SetPan(int(lIndex) - kLeftPan, fValue); }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

private:
    std::unique_ptr<CRePanner> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCRePannerShell() { return new CRePannerShell; }
