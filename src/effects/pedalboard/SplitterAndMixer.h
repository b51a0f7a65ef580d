#pragma once
#include "dsp/blocks/mixing/Mixer.h"
#include "dsp/filters/BiquadChainFX.h"
#include "dsp/glide/Glide.h"
#include "effects/delay/SampleDelay.h"
#include "effects/pedalboard/StompBoxBaseShell.h"

inline namespace vxdsp {

// The two boxes that open and close a board's second bus. Their channels are those of bus A, then those of bus B.

// Sends the sound to both busses, or the part above a frequency to B and the rest to A
class CStompBoxSplitter final : public CStompBoxBaseShell
{
public:
    explicit CStompBoxSplitter(bool) : CStompBoxBaseShell(eSBBaseTypeSplitter, false) {}

    tIOConfig const* const* GetIOConfigList() const override { return s_aptConfigListSplit; }
    void MakeOutBuffersDualMono(TProcessInfo* pInfo, bool) override;
    bool SupportsVisibility() const override { return true; }
    bool IsVisible() const override { return m_bVisible; }
    void SetVisibility(bool bVisible) override; // a hidden one always sends the same to both
    void ControlChange(long lIndex) override;

    long SubclassSetup() override;
    void PedalChange(long lIndex, float fValue) override;
    void SubclassExecute(TProcessInfo* pInfo) override;
    void OnReset() override
    {
        m_pFilter->Reset();
        m_Split.Jump();
    }

private:
    void StaySimpleWhileHidden();

    static tIOConfig const* const s_aptConfigListSplit[];

    TShared<bool> m_bVisible{ true };
    std::unique_ptr<CBiquadChainFX> m_pFilter;
    CGlide m_Split; // 1: by frequency
};

// Brings the busses together, each with a pan, and delays the earlier one until the later one arrives
class CStompBoxMixer final : public CStompBoxBaseShell
{
public:
    // Properties of the mixer in Pedalboard, which is a plug-in of its own: see GetStompBoxForProcessSlot
    enum EOwnProperty : long { kPansDisabled = 1000 }; // whether "Pan A" and "Pan B" are hidden, because all is mono

    explicit CStompBoxMixer(bool) : CStompBoxBaseShell(eSBBaseTypeMixer, false) {}

    tIOConfig const* const* GetIOConfigList() const override { return s_aptConfigListMix; }
    bool SupportsMonoToStereo() const override { return true; }
    void IOConfigChanged(long lMode) override;
    void const* OnGetProperty(void const* pID) override;
    void const* GetPropertyInfo(void const* pID) override;
    void SetDelayForCompensation(long lLatencyA, long lLatencyB) { m_lDelayDifference = lLatencyA - lLatencyB; }

    long SubclassSetup() override;
    void PedalChange(long lIndex, float fValue) override;
    void SubclassExecute(TProcessInfo* pInfo) override;
    void OnReset() override;

private:
    static tIOConfig const* const s_aptConfigListMix[];

    std::unique_ptr<CProcData> m_pData;
    std::unique_ptr<CMixer> m_pMixer;
    std::unique_ptr<CSampleDelay> m_pDelay;
    bool m_bPansDisabled = false;
    TShared<long> m_lDelayDifference{ 0 }; // frames by which bus A is later than bus B
};
}
