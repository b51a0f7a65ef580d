#pragma once
#include "framework/PlugInShell.h"

// Mono and stereo into every layout, and every surround layout into itself; the lists end with null. Hosts show them in
// their order.
extern tIOConfig const* const* const kMonoToSurround;
extern tIOConfig const* const* const kPhaserLayouts;   // the same, sorted by the input
extern tIOConfig const* const* const kEnsembleLayouts; // mono and stereo into those without heights
extern tIOConfig const* const* const kMonoToStereoOnly;
