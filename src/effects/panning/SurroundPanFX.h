#pragma once
#include "dsp/blocks/mixing/Mixer.h"
#include "dsp/glide/Glide.h"
#include "effects/panning/SurroundPanner.h"
#include <array>

inline namespace vxdsp {

// Pans between loudspeakers on a ring
class CSurroundPanFX final : public CSurroundPanner
{
public:
    // Azimuths in degrees, one a loudspeaker; above 360: LFE
    CSurroundPanFX(float fFs, long lInputs, long lOutputs, float const* pfAzimuths);

    void SetPan(TSurroundPan const& pan) override;
    void Reset() override { m_Mixer.Reset(); }
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kMaxFrames = 512; // CBasicFX cuts longer blocks up

    CProcData m_ProcData;
    CMixer m_Mixer;
};

// Moves the balance of channels that stay on their speakers
class CSurroundBalanceFX final : public CSurroundPanner
{
public:
    CSurroundBalanceFX(float fFs, long lChannels, float const* pfAzimuths);

    void SetPan(TSurroundPan const& pan) override;
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kMaxFrames = 512, kMaxChannels = 8;

    std::array<float, kMaxChannels> m_afGains;
    CSurroundGain m_Gain;
    std::array<CGlide, kMaxChannels> m_aGlides;
};
}
