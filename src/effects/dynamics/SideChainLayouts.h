/*
 * Defines layouts with two input buses of the same kind and one output bus, mono or stereo, so
 * that an effect can take a side chain. The three lists offer different choices of them, and a
 * nullptr marks the end of a list.
 */
#pragma once
#include "framework/PlugInShell.h"

inline namespace vxdsp {

// Channel layouts with a side chain of the same kind as the input
inline constexpr tIOConfig kMonoWithSideChain{ 5, 2, { kBusMono, kBusMono }, 1, { kBusMono } },
    kMonoToStereoWithSideChain{ 9, 2, { kBusMono, kBusMono }, 1, { kBusStereo } },
    kStereoWithSideChain{ 12, 2, { kBusStereo, kBusStereo }, 1, { kBusStereo } };
inline constexpr tIOConfig const* kSideChainLayouts[] = { &kMonoWithSideChain, &kStereoWithSideChain, nullptr };
inline constexpr tIOConfig const* kSideChainIntoStereo[] = { &kMonoToStereoWithSideChain, &kStereoWithSideChain,
                                                             nullptr };
inline constexpr tIOConfig const* kSideChainMonoToStereo[] = { &kMonoWithSideChain, &kMonoToStereoWithSideChain,
                                                               &kStereoWithSideChain, nullptr };
}
