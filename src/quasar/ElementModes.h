#pragma once

inline namespace vxdsp {

// Numbers of the menus that choose how a source's elements sound. Presets store them: never renumber.
enum AdditiveMode : int { kAdditiveVA, kAdditiveResynthesis };
enum SpectralMode : int { kSpectralPitch, kSpectralNoise };
enum GranularMode : int { kGranularGrains, kGranularSampler };
}
