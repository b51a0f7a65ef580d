#pragma once
#include "dsp/filters/FIRFilter.h"

inline namespace vxdsp {

// The analog filters before and after the converters of the QRS: an FIR filter that has the response of their circuit,
// delayed by eight samples. bOutputStage: true for the one before the converters.
class RoomSimulatorAntiAliasFilter : public CFIRFilter
{
public:
    RoomSimulatorAntiAliasFilter(CProcData& procData, long lChannels, bool bOutputStage);
};
}
