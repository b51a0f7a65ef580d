/*
 * Range tests on parameter numbers, which hold only while the ids of a family follow one another
 * without gaps.
 */
#pragma once
#include "quasar/ParamIDs.h"

// Which family a parameter belongs to
namespace QuasarSharedLib2 {

inline bool In(long id, int iFirst, int iLast) { return id >= iFirst && id <= iLast; }
inline bool OfSources(int id, int iFirst) { return In(id, iFirst, iFirst + kQuasarSources - 1); }
inline bool IsSynthParam(int id) { return In(id, kQAS1SynthModeParam1, kQAS4SynthModeParam4); }
// Depths lie five ids apart: kMr1Depth + 5 passes, kMr1Depth + 3 doesn't.
inline bool IsSlotDepth(int id) { return In(id, kMr1Depth, kM10Depth) && (id - kMr1Depth) % 5 == 0; }

} // namespace QuasarSharedLib2
