/*
 * Turns pitch bend and pressure into smoothed signals, which Process writes to buffers of one
 * value per control block. The sources keep pointers into these buffers, so they mustn't be
 * resized later.
 */
#include "effects/remix/LiveRemixerBackplane.h"

inline namespace vxdsp {

CLiveRemixerBackplane::CLiveRemixerBackplane(CProcData& procData, long lOutputs)
    : CSynthBackplane(procData, lOutputs, 0), m_Bend(procData, 0), m_Pressure(procData, 0),
      m_vBend(size_t(procData.m_lNumControlBlocks)), m_vPressure(m_vBend.size())
{
    m_Bend.SetTime(50.0f);
    m_Pressure.SetTime(20.0f);
    m_Bend.SetOutput(0, m_vBend.data());
    m_Pressure.SetOutput(0, m_vPressure.data());
}

void CLiveRemixerBackplane::Reset()
{
    m_Bend.Reset();
    m_Pressure.Reset();
    ResetVoiceUsed();
}

void CLiveRemixerBackplane::Process(float**, float**)
{
    m_Bend.Process();
    m_Pressure.Process();
}

void CLiveRemixerBackplane::OnSetControlChange(long lController, float fValue)
{
    constexpr long kExpression = 11;
    // Does nothing until a synth with a host is attached.
    if (lController == kExpression && m_pSynth && m_pSynth->Host())
        m_pSynth->Host()->SetOutputGain(fValue);
}
}
