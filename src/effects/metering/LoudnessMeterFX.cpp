/*
 * Measures each block with the meter, passes the sound on and posts the readings, stamped with the
 * position of the block's end.
 */
#include "effects/metering/LoudnessMeterFX.h"

inline namespace vxdsp {

CLoudnessMeterFX::CLoudnessMeterFX(float fFs, long lChannels, long lMaxFrames, TAudioBusFormat eLayout)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_ProcData(lMaxFrames, fFs, 0.0004f),
      m_Meter(m_ProcData, eLayout)
{}

void CLoudnessMeterFX::Restart()
{
    // The meter's values go first: in the other order, a block in between would post the old ones
    // again.
    m_Meter.Restart();
    for (UISyncManager::TID id : { m_Integrated, m_Range })
        UISyncManager::SharedInstance(0)->ResetParameterBuffer(id);
}

long CLoudnessMeterFX::OnProcess(TProcessInfo* pInfo)
{
    m_ProcData.BeginBlock(pInfo->m_lFrames, pInfo->m_lPosition);
    for (long c = 0; c < m_lNumInputs; ++c)
        m_Meter.SetInput(c, pInfo->m_ppInputs[c]);
    m_Meter.Process();
    Bypass(pInfo, -1);
    const auto post = [=](UISyncManager::TID id, float f) {
        if (id != 0)
            UISyncManager::SharedInstance(0)->SetValueAtSamplePosition(id, double(f),
                                                                       pInfo->m_lPosition + pInfo->m_lFrames, 0.0);
    };
    post(m_Momentary, m_Meter.GetMomentary());
    post(m_ShortTerm, m_Meter.GetShortTerm());
    // At the floor there is nothing to show yet, so nothing is posted and a buffer emptied by
    // Restart stays empty.
    if (m_Meter.GetIntegrated() > kNoLoudness)
        post(m_Integrated, m_Meter.GetIntegrated());
    if (m_Meter.GetRange() > kNoLoudnessRange)
        post(m_Range, m_Meter.GetRange());
    return pInfo->m_lFrames;
}
}
