#pragma once
#include "dsp/FastMath.h"
#include "framework/Smoothing.h"
#include <cmath>

inline namespace vxdsp {

inline float GainFromDb(float fDB) { return std::pow(10.0f, fDB * 0.05f); }
inline float DbFromGain(float fGain) { return fGain > 1e-20f ? 20.0f * std::log10(fGain) : -400.0f; }

// GainFromDb for inner loops, within 1e-6
inline float FastGainFromDb(float fDB) { return ExactExp2(0.16609640f * fDB); }

// MIDI notes, also between the keys; 69 is 440 Hz. Static, so that each file computes with its own compiler options:
// Quasar's preset gets the same to the last bit on every processor.
static inline float HzOfNote(float fNote) { return 440.0f * std::exp2((fNote - 69.0f) / 12.0f); }
static inline double HzOfNote(double dNote) { return 440.0 * std::exp2((dNote - 69.0) / 12.0); }
static inline float NoteOfHz(float fHz) { return 69.0f + 12.0f * std::log2(fHz / 440.0f); } // 0 Hz: minus infinity
static inline double NoteOfHz(double dHz) { return 69.0 + 12.0 * std::log2(dHz / 440.0); }

// For displays and detectors, within 0.06 dB for gains and 0.03 dB for powers. Silence gives -764.6 and -382.3 dB.
inline float FastLinToDB(float fGain) { return 6.0206003f * FastLog2(fGain); }
inline float FastPowerToDb(float fPower) { return 3.0103002f * FastLog2(fPower); }
}
