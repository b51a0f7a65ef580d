/*
 * Averages the states of all domains, which remember earlier calls, so the result depends on the
 * order of the fields passed in.
 */
#include "dsp/blocks/Magnet.h"

inline namespace vxdsp {

float CMagnet::Process(float fField)
{
    if (!m_pFields || m_vStates.empty())
        return 0.0f;
    int iSum = 0;
    for (std::size_t i = 0; i < m_vStates.size(); ++i) {
        const float fSwitch = m_pFields[i];
        // Both comparisons are strict: a field of exactly the switching field flips nothing.
        m_vStates[i] = fSwitch < fField ? int8_t(1) : fField < -fSwitch ? int8_t(-1) : m_vStates[i];
        iSum += m_vStates[i];
    }
    return float(iSum) / float(m_vStates.size());
}
}
