#pragma once
#include "dsp/FastMath.h"
#include "framework/Smoothing.h"
#include <cmath>

inline float GainFromDb(float fDB) { return std::pow(10.0f, fDB * 0.05f); }
inline float DbFromGain(float fGain) { return fGain > 1e-20f ? 20.0f * std::log10(fGain) : -400.0f; }

// The same for inner loops, within 1e-6
inline float FastGainFromDb(float fDB) { return ExactExp2(0.16609640f * fDB); }

// For displays and detectors, within 0.03 dB; silence is -764.6 and -382.3
inline float FastLinToDB(float fGain) { return 6.0206003f * FastLog2(fGain); }
inline float FastPowerToDb(float fPower) { return 3.0103002f * FastLog2(fPower); }
