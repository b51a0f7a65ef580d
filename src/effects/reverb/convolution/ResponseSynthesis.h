#pragma once
#include "effects/reverb/convolution/Response.h"

inline namespace vxdsp {

struct TResponseSettings;
struct TReverbSpeakers;

// A response made of noise: bursts that follow each other at a changing pace. All paths share their treble; each has
// bass of its own. The farther source and speaker are apart, the later a path begins. Throws std::bad_alloc.
TResponse SynthesizeResponse(TResponseSettings const& settings, TReverbSpeakers const& speakers, float fFs);
}
