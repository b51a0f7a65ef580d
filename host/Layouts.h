#pragma once
#include "framework/DSPLibLoader.h"
#include <string>
#include <vector>

// "stereo, side chain stereo → stereo"
std::string DescribeLayout(CPlugInShell& plugIn, long lLayout);
// Identifiers of layouts; -1: there is none
long LayoutFromMonoToStereo(CPlugInShell& plugIn);
long LayoutForStereo(CPlugInShell& plugIn); // the layout that a stereo sound gets
// Selects a layout by its identifier, or for -1 the one that suits a sound and a side chain with these numbers of
// channels (0: none). vSpeakers: the sound's speakers as in FileSpeakers.h; empty: not known. Answers the identifier;
// -1: the plug-in has no layouts. Throws TUsageError or TFailure.
long SelectLayout(CPlugInShell& plugIn, long lID, long lChannels, long lSideChains,
                  const std::vector<unsigned>& vSpeakers);
