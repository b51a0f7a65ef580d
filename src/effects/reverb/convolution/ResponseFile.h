#pragma once
#include "effects/reverb/convolution/Response.h"

inline namespace vxdsp {

class CFileRef;
struct TResponseSettings;
struct TReverbSpeakers;

// A recorded response from a sound file. Files with more than two channels may have a chunk that tells where each
// channel was played and recorded. The response has no paths if the file can't be read or no channel fits the speakers.
// Throws std::bad_alloc.
TResponse ReadResponse(CFileRef const& file, TResponseSettings const& settings, TReverbSpeakers const& speakers,
                       float fFs);
}
