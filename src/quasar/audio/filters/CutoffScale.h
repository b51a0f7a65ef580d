#pragma once
#include <cmath>

namespace QuasarAudioLib2 {

// Cutoffs and frequencies as parameters, 0 to 1: a note from 12 to 132, the highest stretched so that 1 is 20 kHz
inline float NoteOfCutoff(float position)
{
    const float fNote = 120.0f * position + 12.0f;
    return fNote > 128.0f ? 128.0f + 1.769058f * (fNote - 128.0f) : fNote;
}
inline float CutoffOfNote(float note)
{
    return ((note > 128.0f ? 128.0f + 0.56527257f * (note - 128.0f) : note) - 12.0f) / 120.0f;
}
inline float NoteFrequency(float note) { return 440.0f * std::exp2((note - 69.0f) * 0.083333336f); }
inline float CutoffFrequency(float position) { return NoteFrequency(NoteOfCutoff(position)); } // Hz

} // namespace QuasarAudioLib2
