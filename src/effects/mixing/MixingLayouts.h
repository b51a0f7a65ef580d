/*
 * Offers mono or stereo input into stereo output, as a null-terminated list.
 */
#pragma once
#include "framework/PlugInShell.h"

inline constexpr tIOConfig kMonoIntoStereo{ 7, 1, { 1 }, 1, { 2 } }, kStereoIntoStereo{ 10, 1, { 2 }, 1, { 2 } };
inline constexpr tIOConfig const* kIntoStereo[] = { &kMonoIntoStereo, &kStereoIntoStereo, nullptr };
