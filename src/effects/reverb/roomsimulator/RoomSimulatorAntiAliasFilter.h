#pragma once
#include "dsp/filters/FIRFilter.h"

// The analog filters before and behind the converters of the QRS, as their circuit answers, eight samples late
class RoomSimulatorAntiAliasFilter : public CFIRFilter
{
public:
    RoomSimulatorAntiAliasFilter(CProcData& procData, long lChannels, bool bOutputStage);
};
