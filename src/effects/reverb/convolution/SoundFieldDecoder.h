#pragma once
#include "effects/reverb/convolution/Response.h"
#include "effects/reverb/convolution/ReverbSpeakers.h"
#include "platform/Collections.h"

// What every output gets of a recorded sound field (W, X, Y and Z), as the description in the file wants it
std::vector<TResponse::TDecoder> MakeDecoders(__KolxDictionary const& description, TReverbSpeakers const& speakers);

// The response's sinks are the four components. Up to two outputs get responses of their own at once; for more, the
// response keeps the components and the decoders.
void DecodeSoundField(TResponse& response, std::vector<TResponse::TDecoder> const& vDecoders,
                      TReverbSpeakers const& speakers);
