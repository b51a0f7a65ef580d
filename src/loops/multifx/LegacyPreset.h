#pragma once
#include <array>
#include <span>

inline namespace vxdsp {

// Reads presets of the two multi-effects' predecessors, and converts their values

// Answers the 'subtype' of a preset in the form of a property list, 0 for anything else. lSize -1: unknown; the first
// lMostUnknown bytes are searched.
long LegacyPresetType(void const* pData, long lSize, long lMostUnknown);

// Reads version, name, number of values, and the values. Answers their number; -1 if the block is shorter than it says,
// holds more values than there is room for, or holds implausible ones.
long ReadLegacyPreset(void const* pBlob, long lSize, float& fVersion, std::span<float> values);

inline int LegacyCode(float f) { return int(f * 100.0f + 0.0001f); } // menus stored hundredths
float ConvertOldFreqToNew(float f);    // a cutoff from 80 Hz to 16 kHz, now 20 Hz to 20 kHz
float ConvertOldFilterType(int iCode); // answers a TypeAndMode; unknown codes give the first
// An LFO's shape, 0 to 6; bInverted: its depth has the other sign
int OldLfoShape(int iCode, bool& bInverted);
float ConvertOldLfoShape(int iCode, bool& bInverted); // as CPolyLfo::EWave
}
