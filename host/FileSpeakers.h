#pragma once
#include "platform/SpeakerLayouts.h"
#include <vector>

// Sound files have the channels of a layout in another order than the library: L R C LFE ... instead of L R Ls Rs ...
// A speaker of a file is a bit of the channel mask that WAV files have.

// vMap: SF_CHANNEL_MAP_... of libsndfile; empty: not known
std::vector<unsigned> SpeakersOf(const std::vector<int>& vMap);

// The speaker of each channel of the layout, in the library's order. In files, channels are sorted by these numbers.
std::vector<unsigned> FileSpeakersFor(TAudioBusFormat eLayout);
unsigned MaskOf(const std::vector<unsigned>& vSpeakers); // 0 if the mask has no bit for one of them
bool HasSpeakersOf(TAudioBusFormat eLayout, const std::vector<unsigned>& vFileSpeakers);

// For each channel of the layout, the file's channel with its sound. A file that doesn't name its speakers has the
// usual order; if it has other speakers than the layout, its channels are taken in their order.
std::vector<long> ChannelsFor(TAudioBusFormat eLayout, std::vector<unsigned> vFileSpeakers, long lChannels);
