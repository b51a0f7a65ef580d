#pragma once
#include "framework/PlugInShell.h"

// Mono or stereo with a side chain of the same kind
inline constexpr tIOConfig kMonoWithSideChain{ 5, 2, { 1, 1 }, 1, { 1 } },
    kStereoWithSideChain{ 12, 2, { 2, 2 }, 1, { 2 } };
inline constexpr tIOConfig const* kSideChainLayouts[] = { &kMonoWithSideChain, &kStereoWithSideChain, nullptr };
