/*
 * Converts all paths of a response from one sample rate to another and moves its split along with
 * them.
 */
#include "effects/reverb/convolution/ResponseRate.h"
#include "dsp/blocks/SimpleBufferFiller.h"
#include "effects/reverb/convolution/Response.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

void ConvertRate(TResponse& response, float fFrom, float fTo)
{
    if (fFrom == fTo)
        return;
    const auto convert = [&](long lFrames) { return std::lround(double(lFrames) * fTo / fFrom); };
    for (TResponsePath& path : response.m_vPaths) {
        // Keeps at least one frame, as a very short path could round to none.
        std::vector<float> v(size_t(std::max(convert(long(path.m_vSamples.size())), 1L)));
        ConvertRate(path.m_vSamples.data(), long(path.m_vSamples.size()), double(fFrom), v.data(), long(v.size()),
                    double(fTo), kConverterComplexityNormal);
        path.m_vSamples.swap(v);
    }
    // Limited, because the split and the paths are rounded separately.
    response.m_lSplit = std::min(convert(response.m_lSplit), response.Length());
}
}
