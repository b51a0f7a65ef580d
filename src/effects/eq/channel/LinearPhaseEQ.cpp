#include "effects/eq/channel/LinearPhaseEQ.h"
#include <algorithm>
#include <cmath>

static constexpr long kFFTOrder = 10;
static constexpr unsigned kFiner = 2; // powers of two between response and transform

// 85 ms at all usual rates
static long ResponseOrder(float fFs) { return 12 + std::max(long(std::log2(fFs / 40000.0f)), 0L); }

// Sections bend their curves below half of their own rate, which is why low rates take those of the double one
static CEQGrid BinsOf(float fFs, long lOrder)
{
    std::vector<float> vFreqs((size_t(1) << lOrder) / 2 + 1);
    for (size_t k = 0; k < vFreqs.size(); ++k)
        vFreqs[k] = fFs * float(k) / float(size_t(1) << lOrder);
    return CEQGrid(std::move(vFreqs), fFs < 50000.0f ? 2.0 * double(fFs) : double(fFs));
}

CLinearPhaseEQ::CLinearPhaseEQ(float fFs, long lChannels, long lMaxFrames)
    : m_Filter(fFs, lChannels, lMaxFrames, kFFTOrder, ResponseOrder(fFs)), m_lLength(1L << ResponseOrder(fFs)),
      m_Grid(BinsOf(fFs, ResponseOrder(fFs) + kFiner)), m_FFT(unsigned(ResponseOrder(fFs)) + kFiner),
      m_vMagnitudes(size_t(m_Grid.Count())), m_vSpectrum(size_t(m_lLength) << kFiner), m_vResponse(size_t(m_lLength)),
      m_vWindow(size_t(m_lLength))
{
    // Flat for three quarters of its length, since a narrower window would smear the low frequencies
    const double dHalf = 0.5 * double(m_lLength);
    for (long i = 0; i < m_lLength; ++i) {
        const double x = std::clamp(4.0 * std::abs(double(i) / dHalf - 1.0) - 3.0, 0.0, 1.0);
        m_vWindow[size_t(i)] = float(0.5 + 0.5 * std::cos(M_PI * x));
    }
}

void CLinearPhaseEQ::Design(TEQBands const& bands)
{
    std::fill(m_vMagnitudes.begin(), m_vMagnitudes.end(), 1.0f);
    for (long b = 0; b < kNumEQBands; ++b)
        m_Grid.Multiply(b, bands[size_t(b)], m_vMagnitudes.data());

    const size_t uBins = m_vSpectrum.size() / 2;
    const DSPSplitComplex spectrum = { m_vSpectrum.data(), m_vSpectrum.data() + uBins };
    std::copy_n(m_vMagnitudes.data(), uBins, spectrum.re);
    std::fill_n(spectrum.im, uBins, 0.0f);
    spectrum.im[0] = m_vMagnitudes[uBins]; // half the sample rate
    m_FFT.InvFFT_R_IP(&spectrum);

    // The response lies around sample 0 and is even; samples alternate between the two halves
    const float fScale = 1.0f / float(2 * uBins);
    const long lMiddle = m_lLength / 2;
    for (long i = 0; i < m_lLength; ++i) {
        const size_t u = size_t(std::abs(i - lMiddle));
        m_vResponse[size_t(i)] = fScale * m_vWindow[size_t(i)] * (u & 1 ? spectrum.im : spectrum.re)[u / 2];
    }
    m_Filter.GetFilter()->SetIR(m_lLength, m_vResponse.data(), false);
}
