#include "dsp/filters/BiquadChainFX.h"

CBiquadChainFX::CBiquadChainFX(float fFs, long lChannels, long lMaxFrames, long lBands, bool bPerChannel)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_ProcData(lMaxFrames, fFs, 0.0004f),
      m_Chain(int(lChannels), int(lBands), m_ProcData, true, bPerChannel)
{
}

long CBiquadChainFX::OnProcess(TProcessInfo* pInfo)
{
    m_ProcData.BeginBlock(pInfo->m_lFrames, m_lPosition);
    for (long c = 0; c < m_lNumInputs; ++c) {
        m_Chain.SetInput(c, pInfo->m_ppInputs[c]);
        m_Chain.SetOutput(c, pInfo->m_ppOutputs[c]);
    }
    m_Chain.Process();
    return 0;
}
