/*
 * Table of note lengths in rising order, with 0 for no sync. A "t" has two thirds of the plain
 * length and a "d" one and a half: 1/8t is 1/12, 1/8d is 0.1875.
 */
#pragma once
#include "params/SyncEntry.h"

inline namespace vxdsp {

// The lengths that a pre-delay may follow the tempo with, in whole notes
inline constexpr tSyncEntryData kPreDelaySyncs[] = {
    { 0,            "None" },
    { 0.0078125f,   "1/128" },
    { 1.0f / 96.0f, "1/64t" },
    { 0.015625f,    "1/64" },
    { 1.0f / 48.0f, "1/32t" },
    { 0.0234375f,   "1/64d" },
    { 0.03125f,     "1/32" },
    { 1.0f / 24.0f, "1/16t" },
    { 0.046875f,    "1/32d" },
    { 0.0625f,      "1/16" },
    { 1.0f / 12.0f, "1/8t" },
    { 0.09375f,     "1/16d" },
    { 0.125f,       "1/8" },
    { 1.0f / 6.0f,  "1/4t" },
    { 0.1875f,      "1/8d" },
    { 0.25f,        "1/4" },
    { 1.0f / 3.0f,  "1/2t" },
    { 0.375f,       "1/4d" },
    { 0.5f,         "1/2" },
};
}
