#pragma once
#include "dsp/blocks/mixing/MixNtoM.h"
#include "effects/panning/SpatialPanning.h"
#include "effects/panning/SurroundPanner.h"

inline namespace vxdsp {

// Pans between loudspeakers all around, with heights
class CSpatialPanFX final : public CSurroundPanner
{
public:
    CSpatialPanFX(TAudioBusFormat eInput, TAudioBusFormat eOutput, float fFs);

    void SetPan(TSurroundPan const& pan) override;
    void Reset() override { m_Mixer.Reset(); }
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kMaxFrames = 512, kMaxChannels = 16; // CBasicFX cuts longer blocks up

    void SetActive(long lMask);
    void GetGains(float fAzimuth, float* pfGains) const;

    const TAudioBusFormat m_eOutput;
    const bool m_bBalancer;
    TSurroundPan m_Pan;
    CSpatialPanning m_Panning;
    std::array<long, kMaxChannels> m_alChannels{}; // of the speakers that play
    CProcData m_ProcData;
    CMixNtoM m_Mixer;
};
}
