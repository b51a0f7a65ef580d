#pragma once
#include "effects/reverb/convolution/Response.h"

struct TResponseSettings;

// Gives every path the volume and filter envelopes, and turns it round
void ShapeResponse(TResponse& response, TResponseSettings const& settings, float fFs);
