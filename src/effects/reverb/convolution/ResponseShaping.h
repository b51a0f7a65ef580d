#pragma once
#include "effects/reverb/convolution/Response.h"

inline namespace vxdsp {

struct TResponseSettings;

// Applies the volume and filter envelopes to all paths, and reverses them if this is set
void ShapeResponse(TResponse& response, TResponseSettings const& settings, float fFs);
}
