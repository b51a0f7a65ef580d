#pragma once
#include "dsp/Units.h"
#include <cmath>

inline namespace vxdsp {

// The values that controls from 0 to 1 stand for: in the engine, in the preset's texts and in old files.
//
// Static, so that each file has its own copy: the preset's files are compiled to give the same bits on every processor.

namespace QuasarParams {

constexpr float kStretchedNote = 128, kNoteStretch = 1.769058f; // notes above it are stretched, so that 1 is 20 kHz

// Cutoffs and frequencies: a note from 12 to 135
static inline float NoteOfControl(float f)
{
    const float fNote = 12 + 120 * f;
    return fNote > kStretchedNote ? kStretchedNote + (fNote - kStretchedNote) * kNoteStretch : fNote;
}
static inline float ControlOfNote(float fNote)
{
    const float fEven = fNote > kStretchedNote ? kStretchedNote + (fNote - kStretchedNote) * (1 / kNoteStretch) : fNote;
    return (fEven - 12) / 120;
}
static inline float HzOfControl(float f) { return HzOfNote(NoteOfControl(f)); }

// From -10 to 10 kHz, nearly linear around the middle
static inline float HzOfBipolarControl(float f)
{
    const float fSide = 2 * f - 1;
    return fSide * HzOfNote(std::abs(fSide) * 123.07623f); // the note of 10 kHz
}

// Times and rates: the first 10 % of the way are nearly linear, the last ones steep
static inline float SixthPower(float f) { return f * f * f * f * f * f; }
static inline float SecondsOfControl(float f) { return 19.875f * SixthPower(f) + 0.125f * f; } // to 20
static inline float RateOfControl(float f) { return 219.87f * SixthPower(f) + 0.13f * f; }     // to 220 Hz

} // namespace QuasarParams
}

namespace QuasarAudioLib2 {
using namespace QuasarParams;
}
namespace QuasarSharedLib2 {
using namespace QuasarParams;
}
