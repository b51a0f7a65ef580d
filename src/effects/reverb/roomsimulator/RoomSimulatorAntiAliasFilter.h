#pragma once
#include "dsp/filters/FIRFilter.h"

// The analog filters before and after the converters of the QRS: an FIR filter that has the response of their circuit,
// delayed by eight samples
class RoomSimulatorAntiAliasFilter : public CFIRFilter
{
public:
    RoomSimulatorAntiAliasFilter(CProcData& procData, long lChannels, bool bOutputStage);
};
