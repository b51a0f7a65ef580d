/*
 * Holds the filter chain of an equaliser with two groups of bands and the settings for both, which
 * Set() takes over in one call.
 */
#pragma once
#include "effects/amps/ChainStage.h"
#include "framework/BasicFX.h"

inline namespace vxdsp {

// A graphic equaliser of seven bands, or two parametric bands
class CBassAmp2GraphParEQFX final : public CBasicFX
{
public:
    static constexpr int kBands = 7, kMovingBands = 2;
    struct TSettings
    {
        // Picks the group that counts; Set() ignores the values of the other.
        bool m_bParametric = false;
        float m_aGains[kBands] = {}; // dB
        struct TBand
        {
            float m_fGaindB = 0.0f, m_fFreq = 1000.0f, m_fQ = 1.0f;
        } m_aMoving[kMovingBands];
    };

    CBassAmp2GraphParEQFX(float fFs, long lChannels, CBasicFXHost* pHost, long lMaxFrames);

    void Set(const TSettings& settings);
    void Reset() override { m_Chain.Reset(); }
    long OnProcess(TProcessInfo* pInfo) override;

private:
    CProcData m_ProcData;
    CBiquadChain m_Chain;
    TChainStage m_aApplied[kBands + kMovingBands];
};
}
