#pragma once
#include <string>
#include <vector>

class CPlugInShell;

// "stereo, side chain stereo → stereo"
std::string DescribeLayout(CPlugInShell& plugIn, long lLayout);
long LayoutFromMonoToStereo(CPlugInShell& plugIn); // its identifier; -1: there is none
// By its identifier, or for -1 the one that suits a sound and a side chain with these numbers of channels (0: none).
// The sound's speakers are those of FileSpeakers.h, or not known. Throws TUsageError or TFailure.
void SelectLayout(CPlugInShell& plugIn, long lID, long lChannels, long lSideChains,
                  const std::vector<unsigned>& vSpeakers);
