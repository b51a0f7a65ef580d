#include "effects/eq/channel/LinearPhaseEQ.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr long kFFTOrder = 10;

// 85 to 93 ms at all usual rates
static long ResponseOrder(float fFs) { return 12 + std::max(long(std::log2(fFs / 40000.0f)), 0L); }

// Biquads bend their curves near Nyquist, so low sample rates use the curves that biquads have at double the rate
static CEQGrid BinsOf(CResponseDesign const& design, float fFs)
{
    std::vector<float> vFreqs(size_t(design.NumBins()));
    for (size_t k = 0; k < vFreqs.size(); ++k)
        vFreqs[k] = 0.5f * fFs * float(k) / float(vFreqs.size() - 1);
    return CEQGrid(std::move(vFreqs), fFs < 50000.0f ? 2.0 * double(fFs) : double(fFs));
}

CLinearPhaseEQ::CLinearPhaseEQ(float fFs, long lChannels, long lMaxFrames)
    : m_Filter(fFs, lChannels, lMaxFrames, kFFTOrder, ResponseOrder(fFs)), m_Design(unsigned(ResponseOrder(fFs))),
      m_Grid(BinsOf(m_Design, fFs)), m_vMagnitudes(size_t(m_Grid.Count()))
{}

void CLinearPhaseEQ::Design()
{
    TEQBands const& bands = m_Bands.Latest();
    std::fill(m_vMagnitudes.begin(), m_vMagnitudes.end(), 1.0f);
    for (long b = 0; b < kNumEQBands; ++b)
        m_Grid.Multiply(b, bands[b], m_vMagnitudes.data());
    m_Filter.GetFilter()->SetIR(m_Design.Length(), m_Design.LinearPhase(m_vMagnitudes.data()), false);
}
}
