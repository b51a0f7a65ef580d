/*
 * Fills a waveform with one cycle of a shape whose phase runs from 0 to 1, taken at the middle of
 * each step so that the samples of the saw add up to zero.
 */
#pragma once
#include "quasar/audio/sources/SynthWaveform.h"
#include <cmath>

inline QuasarAudioLib2::SynthWaveform MakeWave(float (*shape)(float fPhase))
{
    float aCycle[QuasarAudioLib2::SynthWaveform::kFrameSize];
    for (int i = 0; i < QuasarAudioLib2::SynthWaveform::kFrameSize; ++i)
        aCycle[i] = shape((float(i) + 0.5f) / float(QuasarAudioLib2::SynthWaveform::kFrameSize));
    QuasarAudioLib2::SynthWaveform wave;
    wave.generate(aCycle);
    return wave;
}
inline float SawShape(float f) { return 1.0f - 2.0f * f; }
inline float SineShape(float f) { return std::sin(6.2831853f * f); }
