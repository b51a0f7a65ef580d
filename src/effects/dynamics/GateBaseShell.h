/*
 * Connects a gate core with the plug-in's calls: a controller change has the derived class write
 * its values into the core, while blocks and resets go straight to it. MakeGate must have run
 * before any of these, as they use m_pFX unchecked.
 */
#pragma once
#include "dsp/blocks/dynamics/NoisegateFX.h"
#include "effects/dynamics/SideChainLayouts.h"

inline namespace vxdsp {

// Base of the plug-ins around the gate core, CNoisegateFX. Each sets the core's values in UpdateGate.
class CGateBaseShell : public CPlugInShell
{
public:
    using CPlugInShell::CPlugInShell;

    tIOConfig const* const* GetIOConfigList() const override { return kSideChainLayouts; }
    bool SupportsEditorViewControllers() override { return true; }
    void ControllerChange(CCTRLController*) final
    {
        UpdateGate(*m_pFX);
        SetRegionGate(m_pFX->RegionGate());
    }
    void ControlChange(long lIndex) override
    {
        // SetProcessDelayChanged follows only when the delay differs from the last one reported,
        // which starts as 0.
        if (const long lDelay = GetProcessDelay(); m_lReportedDelay.Exchange(lDelay) != lDelay)
            SetProcessDelayChanged();
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

protected:
    void MakeGate(bool bKeyMix)
    {
        m_pFX = std::make_unique<CNoisegateFX>(GetSampleRate(), GetNumChannelsOnInputBus(1), NumOutputChannels(),
                                               GetMaxFrames(), bKeyMix);
    }
    virtual void UpdateGate(CNoisegateFX& gate) = 0;

    std::unique_ptr<CNoisegateFX> m_pFX;

private:
    TShared<long> m_lReportedDelay{ 0 };
};
}
