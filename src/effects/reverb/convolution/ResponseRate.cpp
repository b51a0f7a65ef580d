#include "effects/reverb/convolution/ResponseRate.h"
#include "dsp/spectral/WavekitSRC.h"
#include "effects/reverb/convolution/Response.h"
#include <algorithm>
#include <cmath>

namespace {
class CSamples final : public CWavekitSRC_DataSource
{
public:
    explicit CSamples(std::vector<float> const& v) : m_p(v.data()), m_pEnd(v.data() + v.size()) {}
    unsigned int ChannelCount() override { return 1; }
    unsigned long FillBuffer(std::vector<std::vector<float>>& vBuffers, unsigned long uFrames) override
    {
        const auto u = std::min(uFrames, (unsigned long)(m_pEnd - m_p));
        std::copy_n(m_p, u, vBuffers[0].data());
        m_p += u;
        return u;
    }

private:
    float const *m_p, *const m_pEnd;
};
}

void ConvertRate(TResponse& response, float fFrom, float fTo)
{
    if (fFrom == fTo)
        return;
    const auto convert = [&](long lFrames) { return std::lround(double(lFrames) * fTo / fFrom); };
    for (TResponsePath& path : response.m_vPaths) {
        CSamples source(path.m_vSamples);
        std::vector<float> v(size_t(std::max(convert(long(path.m_vSamples.size())), 1L)));
        CWavekitSRC(fFrom, fTo, &source, kConverterComplexityNormal, 64).RenderOutput(v.data(), v.size());
        path.m_vSamples.swap(v);
    }
    response.m_lSplit = std::min(convert(response.m_lSplit), response.Length());
}
