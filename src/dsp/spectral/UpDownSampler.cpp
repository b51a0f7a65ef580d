/*
 * Changes the sample rate of one channel by a whole number, with an FFT filter running at the high
 * rate. The upsampler spreads its input over a zeroed block, which the filter reads and turns into
 * the output; the downsampler has the filter write into the block and picks samples from there.
 * Both carry m_lPhase from block to block, so the spacing of low-rate samples holds across block
 * borders. Setup wires the block and designs the filter, and Reset repeats it when a rate has
 * changed.
 */
#include "dsp/spectral/UpDownSampler.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <stdexcept>

inline namespace vxdsp {

CRateSampler::CRateSampler(CProcData& high, CProcData& low, float* pBlock, long lFFTOrder, long lMode)
    : CFFTFilter(high, 1, lFFTOrder, 0), m_LowData(low), m_pBlock(pBlock), m_fDesignFs(high.m_fFs), m_lMode(lMode)
{}

void CRateSampler::Reset()
{
    if (m_fHighFs != m_pProcData.m_fFs || m_fLowFs != m_LowData.m_fFs)
        Setup();
    m_lPhase = 0;
    m_Convolution.Reset();
}

void CRateSampler::AllocateBlock()
{
    m_fHighFs = m_pProcData.m_fFs;
    m_fLowFs = m_LowData.m_fFs;
    // Later calls of Setup find the pointer set and keep the same block.
    if (!m_pBlock && m_pProcData.m_lMaxFrames > 0) {
        m_OwnBlock.Allocate(size_t(m_pProcData.m_lMaxFrames));
        m_pBlock = m_OwnBlock.data();
    }
}

void CRateSampler::Design(float fSincDivisor, float fAttenuation)
{
    SincLowpass(0, fSincDivisor, false, true, fAttenuation);
}

// Flat up to 80 % of the low rate's Nyquist frequency, silent from 90 % on
void CRateSampler::Curve()
{
    // For a design rate of 96000 and ratio 2 this is 24000: flat up to 19200, silent from 21600.
    const float fNyquist = m_fDesignFs * 0.5f / float(m_lRatio);
    float aFreqs[] = { 0.0f, 0.8f * fNyquist, 0.9f * fNyquist }, aMags[] = { 1.0f, 1.0f, 0.0f };
    SetMagResponse(0, 3, aFreqs, aMags, false);
}

// Ratio 2 gives 2.4 and ratio 4 gives 5.2; others stay as they are.
static float SteepDivisor(long lRatio) { return float(lRatio) * (lRatio == 2 ? 1.2f : lRatio == 4 ? 1.3f : 1.0f); }

CUpSampler::CUpSampler(CProcData& low, CProcData& high, float* pBlock, long lFFTOrder, long lMode)
    : CRateSampler(high, low, pBlock, lFFTOrder, lMode)
{
    // Not possible in the base constructor, where Setup is still pure virtual.
    Setup();
}

void CUpSampler::Setup()
{
    AllocateBlock();
    m_lRatio = std::max(long(m_fHighFs / m_fLowFs), 1L);
    m_Convolution.SetInput(0, m_pBlock);
    switch (m_lMode) {
    case kSamplerCurve: Curve(); break;
    case kSamplerSteep: Design(SteepDivisor(m_lRatio), 80.0f); break;
    case kSamplerMedium: Design(1.23f * float(m_lRatio), 65.0f); break;
    case kSamplerShort: Design(float(m_lRatio), 60.0f); break;
    }
}

void CUpSampler::SetInput(long lIndex, float* pBuffer)
{
    if (lIndex == 0)
        m_pInput = In(pBuffer);
}

void CUpSampler::SetOutput(long lIndex, float* pBuffer)
{
    if (lIndex != 0)
        return;
    m_pOutput = pBuffer;
    m_Convolution.SetOutput(0, pBuffer);
}

long CUpSampler::ProcessAndGetLength()
{
    const long lFrames = long(m_pProcData.m_lFrames);
    // The block can be null here, as this Setup doesn't throw without one.
    if (!m_lUsed || !m_pOutput || m_pOutput == m_pDummyBuf || !m_pBlock)
        return 0;
    Vec::Clear(m_pBlock, Vec::TLen(lFrames));
    const float fRatio = float(m_lRatio); // keeps the level in spite of the zeros
    const float* pIn = m_pInput;
    long lSlot = m_lPhase;
    for (; lSlot < lFrames; lSlot += m_lRatio)
        m_pBlock[lSlot] = *pIn++ * fRatio;
    // Frames from the next block's start to its first sample. With ratio 4 and 10 frames, slots 0,
    // 4 and 8 are filled and 2 remains; the next block fills 2 and 6 and ends at 0. So the input
    // must supply 3 samples, then 2.
    m_lPhase = lSlot - lFrames;
    m_Convolution.Process();
    return lFrames;
}

CDownSampler::CDownSampler(CProcData& high, CProcData& low, float* pBlock, long lFFTOrder, long lMode)
    : CRateSampler(high, low, pBlock, lFFTOrder, lMode)
{
    Setup();
}

void CDownSampler::Setup()
{
    AllocateBlock();
    if (!m_pBlock)
        throw std::invalid_argument("CDownSampler: buffer size is zero");
    // The larger quotient counts, so the ratio is the same whichever rate is higher.
    m_lRatio = std::max(long(std::max(m_fHighFs / m_fLowFs, m_fLowFs / m_fHighFs)), 1L);
    m_Convolution.SetOutput(0, m_pBlock);
    switch (m_lMode) {
    case kSamplerCurve: Curve(); break;
    case kSamplerSteep: Design(SteepDivisor(m_lRatio), 80.0f); break;
    case kSamplerMedium: Design(float(m_lRatio), 60.0f); break;
    }
}

void CDownSampler::SetInput(long lIndex, float* pBuffer)
{
    if (lIndex != 0)
        return;
    m_pInput = In(pBuffer);
    m_Convolution.SetInput(0, m_pInput);
}

void CDownSampler::SetOutput(long lIndex, float* pBuffer)
{
    if (lIndex == 0)
        m_pOutput = pBuffer;
}

long CDownSampler::ProcessAndGetLength()
{
    const long lFrames = long(m_pProcData.m_lFrames);
    if (!m_lUsed || !m_pOutput || m_pOutput == m_pDummyBuf)
        return 0;
    // Has to come first, since it fills the block that the loop reads.
    m_Convolution.Process();
    long lSlot = m_lPhase, lOut = 0;
    for (; lSlot < lFrames; lSlot += m_lRatio)
        m_pOutput[lOut++] = m_pBlock[lSlot];
    // Carried over as in the upsampler, so lOut varies in the same way.
    m_lPhase = lSlot - lFrames;
    return lOut;
}
}
