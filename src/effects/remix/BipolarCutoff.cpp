/*
 * Splits one value into smoothed cutoffs for a low-pass and a high-pass, with targets that leave
 * at least one of them fully open.
 */
#include "effects/remix/BipolarCutoff.h"

inline namespace vxdsp {

CBipolarCutoff::CBipolarCutoff(CProcData& procData)
    : m_Low(procData, 0), m_High(procData, 0), m_Resonance(procData, 0), m_vLow(size_t(procData.m_lNumControlBlocks)),
      m_vHigh(m_vLow.size()), m_vResonance(m_vLow.size())
{
    m_Low.SetOutput(0, m_vLow.data());
    m_High.SetOutput(0, m_vHigh.data());
    m_Resonance.SetOutput(0, m_vResonance.data());
    for (CSource* p : { &m_Low, &m_High, &m_Resonance })
        p->SetTime(50.0f);
}

void CBipolarCutoff::Set(float f)
{
    // -0.25 sets the low-pass to 0.75 and the high-pass to 0; 0.25 sets them to 1 and 0.25; 0
    // opens both.
    m_Low.SetValue(f > 0.0f ? 1.0f : 1.0f + f, false);
    m_High.SetValue(f > 0.0f ? f : 0.0f, false);
}

void CBipolarCutoff::Reset()
{
    for (CSource* p : { &m_Low, &m_High, &m_Resonance })
        p->Reset();
}

void CBipolarCutoff::Process()
{
    for (CSource* p : { &m_Low, &m_High, &m_Resonance })
        p->Process();
}
}
