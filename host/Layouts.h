#pragma once
#include <string>
#include <vector>

class CPlugInShell;

// "stereo, side chain stereo → stereo"
std::string DescribeLayout(CPlugInShell& plugIn, long lLayout);
// Their identifiers; -1: there is none
long LayoutFromMonoToStereo(CPlugInShell& plugIn);
long LayoutForStereo(CPlugInShell& plugIn); // that a stereo sound gets
// By its identifier, or for -1 the one that suits a sound and a side chain with these numbers of channels (0: none).
// The sound's speakers are those of FileSpeakers.h, or not known. Answers the identifier, -1 where there are no
// layouts. Throws TUsageError or TFailure.
long SelectLayout(CPlugInShell& plugIn, long lID, long lChannels, long lSideChains,
                  const std::vector<unsigned>& vSpeakers);
