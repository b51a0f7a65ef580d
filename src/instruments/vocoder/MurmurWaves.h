#pragma once

inline namespace vxdsp {

// The waves of the vocoder's synthesizer, as CDigiOsc plays them. In the order in which they are offered.
namespace MurmurWaves {
inline constexpr long kCount = 50;
float const* Table(); // made when first asked for: never on the audio thread
}
}
