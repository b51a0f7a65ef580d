#pragma once
#include "dsp/filters/BiquadChain.h"
#include "framework/BasicFX.h"

inline namespace vxdsp {

// A chain as a block effect; the owner sets the bands on the chain itself
class CBiquadChainFX : public CBasicFX
{
public:
    CBiquadChainFX(float fFs, long lChannels, long lMaxFrames, long lBands, bool bPerChannel);

    void Reset() override { m_Chain.Reset(); }
    long OnProcess(TProcessInfo* pInfo) override;
    void TickleMemory() override { m_Chain.TickleMemory(); }
    CBiquadChain* GetChain() { return &m_Chain; }

private:
    CProcData m_ProcData;
    CBiquadChain m_Chain;
};
}
