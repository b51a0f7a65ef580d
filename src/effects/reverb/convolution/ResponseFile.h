#pragma once
#include "effects/reverb/convolution/Response.h"

class CFileRef;
struct TResponseSettings;
struct TReverbSpeakers;

// A recorded response from a sound file. Files with more than two channels may say in a chunk of their own where each
// was played and recorded. Without paths when it can't be read or none of them fits the speakers. Throws
// std::bad_alloc.
TResponse ReadResponse(CFileRef const& file, TResponseSettings const& settings, TReverbSpeakers const& speakers,
                       float fFs);
