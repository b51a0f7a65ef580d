/*
 * Runs the amplifier once for each block it is given, over that block's buffers, and passes delay
 * and reset straight on to it.
 */
#pragma once
#include "effects/analog/tube/TubePowerAmp.h"
#include "framework/BasicFX.h"

inline namespace vxdsp {

// The tube power amplifier as a block effect
class CTubePowerAmpFX final : public CBasicFX
{
public:
    CTubePowerAmpFX(float fFs, long lChannels, long lMaxFrames, long lOversampling, long lSizeExponent)
        : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_Data(lMaxFrames, fFs, 1L),
          m_Amp(m_Data, int(lChannels), int(lOversampling), int(lSizeExponent))
    {}
    long GetProcessDelay() override { return m_Amp.GetLatency(); }
    void Reset() override { m_Amp.Reset(); }
    long OnProcess(TProcessInfo* pInfo) override
    {
        Node_Processing(pInfo, m_Data, m_Amp);
        return pInfo->m_lFrames;
    }
    CTubePowerAmp& Amp() { return m_Amp; }

private:
    // Declared before m_Amp because the constructor of m_Amp takes it, and members are built in
    // this order.
    CProcData m_Data;
    CTubePowerAmp m_Amp;
};
}
