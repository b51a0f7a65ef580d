#pragma once
#include "effects/reverb/network/SchroederReverb.h"
#include "framework/BasicFX.h"

inline namespace vxdsp {

// The network reverb as a block effect, with its settings as built: half a second, fully wet.
// For callers outside the library.
class CSchroederReverbFX final : public CBasicFX
{
public:
    CSchroederReverbFX(float fFs, long lInputs, long lOutputs)
        : CBasicFX(fFs, lInputs, CheckedOutputs(lInputs, lOutputs), nullptr, kMaxFrames),
          m_ProcData(kMaxFrames, fFs, 0.0004f),
          m_Reverb(m_ProcData, lOutputs, { .m_iQuality = 1, .m_fPreDelay = 100.0f })
    {}
    void Reset() override { m_Reverb.Reset(); }
    long OnProcess(TProcessInfo* pInfo) override
    {
        if (m_lNumInputs < m_lNumOutputs) // one input for both sides
            m_Reverb.SetInput(1, pInfo->m_ppInputs[0]);
        Node_Processing(pInfo, m_ProcData, m_Reverb);
        return pInfo->m_lFrames;
    }

private:
    static constexpr long kMaxFrames = 256;
    static long CheckedOutputs(long lInputs, long lOutputs); // throws std::invalid_argument

    CProcData m_ProcData;
    CSchroederReverb m_Reverb;
};
}
