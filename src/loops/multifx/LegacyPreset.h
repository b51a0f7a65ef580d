#pragma once
#include <array>
#include <span>

// Presets of the two multi-effects' predecessors, and how values of theirs become ours

// The 'subtype' of a preset as a property list, whose length may be -1 when it is unknown; 0 for anything else
long LegacyPresetType(void const* pData, long lSize, long lMostUnknown);

// Version, name, number of values, and the values. Answers their number, or -1 when the block doesn't hold what it
// announces or has more than there is room for.
long ReadLegacyPreset(void const* pBlob, long lSize, float& fVersion, std::span<float> values);

inline int LegacyCode(float f) { return int(f * 100.0f + 0.0001f); } // entries of menus were hundredths
float ConvertOldFreqToNew(float f);    // a cutoff from 80 Hz to 16 kHz, now 20 Hz to 20 kHz
float ConvertOldFilterType(int iCode); // TypeAndMode; unknown ones are the first
// An LFO's shape, 0 to 6; bInverted: its depth has the other sign
int OldLfoShape(int iCode, bool& bInverted);
float ConvertOldLfoShape(int iCode, bool& bInverted); // as the number of an oscillator's waveform
