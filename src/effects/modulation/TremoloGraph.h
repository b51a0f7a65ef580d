#pragma once
#include "effects/modulation/Tremolo.h"
#include "platform/Collections.h"

inline namespace vxdsp {

// Two cycles of the level for editors, lPoints values for every speaker but the LFE, and the places of the handles.
// Null when there is nothing to show.
KolxRef<__KolxDictionary> MakeTremoloGraph(const CTremolo::TSettings& settings, TAudioBusFormat eFormat, long lPoints);
}
