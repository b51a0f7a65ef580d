#pragma once
#include "effects/reverb/convolution/Response.h"
#include "effects/reverb/convolution/ReverbSpeakers.h"
#include "platform/Collections.h"

inline namespace vxdsp {

// Gains of a recorded sound field's W, X, Y and Z for every output, as the description in the file sets them
std::vector<TResponse::TDecoder> MakeDecoders(__KolxDictionary const& description, TReverbSpeakers const& speakers);

// The response's sinks are the four components. For up to two outputs they are mixed into a response for each output at
// once; for more, the response keeps the components and the decoders.
void DecodeSoundField(TResponse& response, std::vector<TResponse::TDecoder> const& vDecoders,
                      TReverbSpeakers const& speakers);
}
