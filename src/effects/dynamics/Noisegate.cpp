/*
 * Builds the gate effect inside its node and converts the linear threshold that it reports back
 * into decibels.
 */
#include "effects/dynamics/Noisegate.h"
#include "dsp/Units.h"

inline namespace vxdsp {

Noisegate::Noisegate(CProcData& procData, long lKeys, long lChannels)
    : m_Node(procData,
             std::make_unique<CNoisegateFX>(procData.m_fFs, lKeys, lChannels, long(procData.m_lMaxFrames), false))
{}

float Noisegate::GetThreshold() { return FastLinToDB(m_Node.GetFX().GetThreshold()); }
}
