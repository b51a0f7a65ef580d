/*
 * Splits a sound into bands and reports the peak of each band per block. Each band is a chain of
 * three biquad sections, designed from a centre frequency and a relative bandwidth, either one by
 * one or spread evenly in pitch over a range. VXDSPFilterBank wraps this for callers with plain
 * buffers: it cuts their input into blocks of a fixed power of two and collects the peaks in one
 * of two layouts.
 */
#include "analysis/services/FilterBank.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr float kClosest = 1.01f; // least ratio of neighbouring frequencies

// The width between the edges f / sqrt(r) and f * sqrt(r), relative to f. Neighbours at this ratio
// thus meet at their edges: a ratio of 2 gives 1.414 - 0.707 = 0.707.
static float BandwidthFromRatio(float fRatio) { return std::sqrt(fRatio) - 1.0f / std::sqrt(fRatio); }

float BandwidthFromWidth(float fWidth)
{
    // A negative width is a fraction of an octave: -3 means a third, a ratio of 1.26 and a
    // bandwidth of 0.23. Others go by the square root: 0.01 gives 0.2.
    return fWidth < 0.0f ? BandwidthFromRatio(std::exp2(1.0f / -fWidth)) : 2.0f * std::sqrt(fWidth);
}

void DesignBandPass(CBiquadChain& chain, int iChannel, float fHz, float fRelativeBandwidth)
{
    fHz = std::min(fHz, 0.49f * chain.SampleRate()); // stay below Nyquist
    const double dAngle = M_PI * double(fHz) / double(chain.SampleRate());
    // The correction grows with the frequency: at a quarter of the sample rate the angle is 0.785
    // and its tangent 1, so the width is multiplied by 1.27. fHz must be above 0, because the
    // angle is a divisor.
    const float fWidth = fRelativeBandwidth * float(std::tan(dAngle) / dAngle); // pre-warped for the bilinear transform
    float a1, b1, a2, b2, fGain;
    chain.GetAiBiLP2BP(1.0f, 1.0f, fWidth, a1, b1, a2, b2, fGain);
    // A low-pass of third order turned into a band-pass: its first-order part becomes the first
    // section, its second-order part the other two, whose common gain sits in the second.
    const float aSections[3][3] = { { fWidth, 1.0f, fWidth }, { a1, b1, fGain }, { a2, b2, 1.0f } }; // ai, bi, gain
    for (int s = 0; s < 3; ++s) {
        chain.SetType(iChannel, s, eBQBandPass2, false);
        chain.SetFrequency(iChannel, s, fHz, false);
        chain.SetAiBi(iChannel, s, aSections[s][0], aSections[s][1], false);
        chain.SetGain(iChannel, s, aSections[s][2], true);
    }
}

CFilterBank::CFilterBank(CProcData& procData, long lBands)
    : CGen(procData), m_Chain(int(lBands), 3, procData, false, true), m_vFrequencies(size_t(lBands)),
      m_vPeaks(size_t(lBands))
{
    for (long b = 0; b < lBands; ++b) {
        m_vOutputs.emplace_back(size_t(procData.m_lMaxFrames));
        m_Chain.SetOutput(b, m_vOutputs.back().data());
    }
}

void CFilterBank::Reset()
{
    m_Chain.Reset();
    for (auto& output : m_vOutputs)
        output.Clear();
}

void CFilterBank::Process()
{
    m_Chain.Process();
    for (size_t b = 0; b < m_vPeaks.size(); ++b)
        m_vPeaks[b] = Vec::MaxMagnitude(m_vOutputs[b].data(), (unsigned long)m_pProcData.m_lFrames);
}

void CFilterBank::SetFilter(long lBand, float fHz, float fWidth) { Design(lBand, fHz, BandwidthFromWidth(fWidth)); }

void CFilterBank::Design(long lBand, float fHz, float fRelativeBandwidth)
{
    if (lBand < 0 || lBand >= NumBands())
        return;
    // Keeps the frequency that was asked for, even where DesignBandPass limits its own copy to
    // 0.49 of the sample rate.
    m_vFrequencies[lBand] = fHz;
    DesignBandPass(m_Chain, int(lBand), fHz, fRelativeBandwidth);
}

void CFilterBank::SetFrequencyRange(float fLow, float fHigh)
{
    // Five bands from 100 to 1600 Hz have a ratio of 2: 100, 200, 400, 800 and 1600. This call
    // must precede the loop, which multiplies by the m_fRatio it sets. A single band would
    // otherwise divide by 0.
    const float fWidth = SetBandSpreadFactor(std::pow(fHigh / fLow, 1.0f / float(std::max(NumBands() - 1, 1L))));
    float fHz = fLow;
    for (long b = 0; b < NumBands(); ++b, fHz *= m_fRatio)
        Design(b, fHz, fWidth);
}

float CFilterBank::SetBandSpreadFactor(float fRatio)
{
    // Without a least ratio, equal limits would give bands of no width. When it applies, the
    // highest band ends up above fHigh.
    m_fRatio = std::max(fRatio, kClosest);
    return BandwidthFromRatio(m_fRatio);
}

VXDSPFilterBank::VXDSPFilterBank(float fFs, unsigned uMaxBlocks, unsigned uBlockOrder, int iBands, float fLow,
                                 float fHigh)
    : m_ProcData(1L << std::min(uBlockOrder, 31u), fFs, 1.0f / 44100.0f), m_Bank(m_ProcData, iBands),
      m_vResult(size_t(uMaxBlocks) * size_t(iBands))
{
    SetFrequencyRange(fLow, fHigh);
}

const float* VXDSPFilterBank::ProcessBlock(const float* pInput)
{
    m_Bank.SetInput(0, const_cast<float*>(pInput)); // only read
    // A block always has the full length, so pInput must hold m_lMaxFrames samples.
    m_ProcData.BeginBlock(m_ProcData.m_lMaxFrames);
    m_Bank.Process();
    return m_Bank.GetPeaks();
}

float* VXDSPFilterBank::Process(float* pInput, unsigned uBlocks)
{
    const size_t uBands = size_t(m_Bank.NumBands());
    // Peaks lie block after block, with all bands of a block together. uBlocks may not exceed the
    // uMaxBlocks of the constructor, which sized m_vResult. The next call overwrites the result.
    for (size_t b = 0; b < uBlocks; ++b)
        std::copy_n(ProcessBlock(pInput + b * size_t(m_ProcData.m_lMaxFrames)), uBands, &m_vResult[b * uBands]);
    return m_vResult.data();
}

unsigned VXDSPFilterBank::Process(const float* pInput, unsigned uFrames, float* pOutput, unsigned uStride)
{
    // A remainder is not read: of 1000 frames in blocks of 256, three blocks are used and 232
    // frames are left to the caller.
    const unsigned uBlocks = unsigned(uFrames / m_ProcData.m_lMaxFrames);
    for (size_t b = 0; b < uBlocks; ++b) {
        const float* pPeaks = ProcessBlock(pInput + b * size_t(m_ProcData.m_lMaxFrames));
        // Here each band has its own row: with a stride of 10, block 3 of band 2 goes to index 23.
        // The stride must be at least the number of blocks, or rows overlap.
        for (size_t j = 0; j < size_t(m_Bank.NumBands()); ++j)
            pOutput[b + j * uStride] = pPeaks[j];
    }
    return uBlocks;
}

void VXDSPFilterBank::SetFrequencyRange(float fLow, float fHigh) { m_Bank.SetFrequencyRange(fLow, fHigh); }
void VXDSPFilterBank::SetFilter(long lBand, float fHz, float fWidth) { m_Bank.SetFilter(lBand, fHz, fWidth); }
VXDSPFilterBank::~VXDSPFilterBank() = default;
}
