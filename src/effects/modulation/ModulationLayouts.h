#pragma once
#include "framework/PlugInShell.h"

inline namespace vxdsp {

// Every layout into itself, and mono and stereo into all larger ones; the lists end with null. Hosts show the layouts
// in the order of the list.
extern tIOConfig const* const* const kMonoToSurround;
extern tIOConfig const* const* const kPhaserLayouts;   // the same, sorted by the input
extern tIOConfig const* const* const kEnsembleLayouts; // mono and stereo into layouts without height speakers
extern tIOConfig const* const* const kMonoToStereoOnly;
}
