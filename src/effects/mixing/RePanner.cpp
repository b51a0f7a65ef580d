/*
 * Pans two input channels independently. The constructor puts both at 0 dB and in the centre, then
 * blocks run through the mixer.
 */
#include "effects/mixing/RePanner.h"

inline namespace vxdsp {

CRePanner::CRePanner(float fFs)
    : CBasicFX(fFs, 2, 2, nullptr, kMaxFrames), m_ProcData(kMaxFrames, fFs, 1L), m_Mixer(m_ProcData, 2, 20.0f, false)
{
    for (int c = 0; c < 2; ++c) {
        m_Mixer.SetLeveldBForChannel(c, 0.0f);
        SetPan(c, 0.0f);
    }
}

long CRePanner::OnProcess(TProcessInfo* pInfo)
{
    Node_Processing(pInfo, m_ProcData, m_Mixer);
    return pInfo->m_lFrames;
}
}
