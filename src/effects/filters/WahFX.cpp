/*
 * Connects each block's buffers to the wah, with side chains last, and runs it.
 */
#include "effects/filters/WahFX.h"

inline namespace vxdsp {

CWahFX::CWahFX(float fFs, long lSideChains, long lChannels, long lMaxFrames)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_ProcData(lMaxFrames, fFs, 0.0004f),
      m_Wah(m_ProcData, lChannels)
{
    m_lNumKeys = lSideChains;
}

long CWahFX::OnProcess(TProcessInfo* pInfo)
{
    m_ProcData.BeginBlock(pInfo->m_lFrames, m_lPosition);
    for (long c = 0; c < m_lNumOutputs; ++c) {
        m_Wah.SetInput(c, pInfo->m_ppInputs[c]);
        m_Wah.SetOutput(c, pInfo->m_ppOutputs[c]);
    }
    float* const* const ppKeys = pInfo->m_ppInputs + m_lNumInputs;
    // Must follow the loop above, which connects each channel's own sound to the auto wah. A
    // single key serves both channels: min(1, 0) = 0. A null key leaves the sound itself in
    // control.
    for (long c = 0; c < m_lNumOutputs && m_lNumKeys > 0; ++c)
        if (float* const pKey = ppKeys[std::min(c, m_lNumKeys - 1)])
            m_Wah.SetInput(2 + c, pKey);
    m_Wah.Process();
    return pInfo->m_lFrames;
}
}
