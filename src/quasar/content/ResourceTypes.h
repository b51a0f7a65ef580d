#pragma once
#include "quasar/Types.h"

// Kinds of files in the library: their folder, and their extension. Those from kResourceLfo on are presets of single
// modules and lie below "Subsettings"
struct TQuasarResourceType
{
    char const* m_pFolder;
    char const* m_pExtension;
    char const* m_pOtherExtension = nullptr; // of the second half of a pair
};

// clang-format off
constexpr TQuasarResourceType kQuasarResourceTypes[kNumResourceTypes] = {
    { "WaveOsc", "raw" }, { "Window", "csv" }, { "WaveNoise", "wav" }, { "Formant", "csv" }, { "WaveLfo", "raw" },
    { "OscillatorAmp", "csv", "csv2" }, { "OscillatorPitch", "csv", "csv2" }, { "OscillatorPan", "csv", "csv2" },
    { "Lfo", "lfo" }, { "Ahdsr", "ahd" }, { "Mseg", "mse" }, { "Sequencer", "seq" }, { "EnvFollow", "ef" },
    { "Arp", "arp" }, { "ModMap", "mma" }, { "Effects", "eff" }, { "Compressor", "vcp" }, { "Delay", "dly" },
    { "ModFx", "mfx" }, { "Phaser", "phs" }, { "AcousticReverb", "acr" }, { "ClassicReverb", "cvb" },
    { "ConvolutionReverb", "cvr" }, { "Waveshaper", "shp" },
};
// clang-format on
