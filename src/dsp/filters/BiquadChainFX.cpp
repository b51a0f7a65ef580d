/*
 * Wraps one interpolating chain as a block effect with as many outputs as inputs and hands it each
 * block through Node_Processing.
 */
#include "dsp/filters/BiquadChainFX.h"

inline namespace vxdsp {

CBiquadChainFX::CBiquadChainFX(float fFs, long lChannels, long lMaxFrames, long lBands, bool bPerChannel)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_ProcData(lMaxFrames, fFs, 0.0004f),
      m_Chain(int(lChannels), int(lBands), m_ProcData, true, bPerChannel)
{}

long CBiquadChainFX::OnProcess(TProcessInfo* pInfo)
{
    Node_Processing(pInfo, m_ProcData, m_Chain);
    return 0;
}
}
