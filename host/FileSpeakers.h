#pragma once
#include "platform/SpeakerLayouts.h"
#include <vector>

// Sound files hold the channels of one layout in another order than the library: L R C LFE ... instead of L R Ls Rs ...
// A speaker of a file is a bit of the channel mask that WAV files have.

std::vector<unsigned> SpeakersOf(const std::vector<int>& vMap); // as libsndfile names them; empty: not known

// For each channel of the layout, in the library's order, its speaker. In the order of their numbers they lie in files.
std::vector<unsigned> FileSpeakersFor(TAudioBusFormat eLayout);
unsigned MaskOf(const std::vector<unsigned>& vSpeakers); // 0 when it has no bit for one of them
bool HasSpeakersOf(TAudioBusFormat eLayout, const std::vector<unsigned>& vFileSpeakers);

// Which of the file's channels each channel of the layout is. A file that doesn't say has the usual order; one with
// other speakers is taken as it lies.
std::vector<long> ChannelsFor(TAudioBusFormat eLayout, std::vector<unsigned> vFileSpeakers, long lChannels);
