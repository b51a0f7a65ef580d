/*
 * Fills a buffer with random values times a level, in one of three ways. Process repeats each
 * value for m_iHold frames if that is 2 or more; otherwise ProcessNonOpt writes plain noise, or
 * filters it if a colour input is set. The filter's state and the rest of a held value last from
 * call to call, until Reset.
 */
#include "dsp/oscillators/NoiseGen.h"
#include "platform/Random.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

CNoiseGen::CNoiseGen(CProcData& procData)
    : CGen(procData), m_pOutput(m_pDummyBuf), m_Random{ PlatformRandom32() & 0x7FFFFFFF }
{}

void CNoiseGen::SetOutput(long lIndex, float* pBuffer)
{
    if (lIndex == 0)
        m_pOutput = Out(pBuffer);
}

void CNoiseGen::SetModulation(long lIndex, float* pBuffer)
{
    if (lIndex == 0)
        m_pColour = pBuffer;
}

void CNoiseGen::Reset()
{
    m_fFilter = 0.0f;
    // The next held block draws a new value at once.
    m_iHeld = 0;
}

void CNoiseGen::Process()
{
    if (!GetUsed())
        return;
    const int iHold = m_iHold;
    if (iHold < 2)
        return ProcessNonOpt(1, 0);
    const float fLevel = m_fLevel;
    for (long i = 0; i < m_pProcData.m_lFrames; ++i) {
        if (m_iHeld <= 0) {
            // The level is applied when a value is drawn, so a change of level is heard from the
            // next draw on.
            m_fHeld = fLevel * m_Random();
            m_iHeld = iHold;
        }
        --m_iHeld;
        m_pOutput[i] = m_fHeld;
    }
}

void CNoiseGen::Process(long lStride, long lCount, ICGen** ppGens)
{
    // Without a list, lCount is the offset of this generator's lane; with one, generator k writes
    // lane k.
    if (!ppGens)
        return ProcessNonOpt(lStride, lCount);
    for (long k = 0; k < lCount; ++k)
        static_cast<CNoiseGen*>(ppGens[k])->ProcessNonOpt(lStride, k);
}

namespace {
// A first-order low-pass, and how much of it and of the noise is heard
struct TColour
{
    float m_fWeight, m_fLow, m_fNoise;
};
} // namespace

// Below 0 a low-pass from 18 kHz down, above 0 a high-pass from 18 Hz up
static TColour Colour(float fColour, float fInvFs)
{
    if (!(fColour != 0.0f))
        return { 0.5f, 0.0f, 1.0f };
    const bool bBright = fColour > 0.0f;
    const float fDecades = 3.0f * std::clamp(bBright ? fColour : fColour + 1.0f, 0.0f, 1.0f);
    // Half the cutoff, in cycles per frame
    const float w = std::min(9.0f * std::pow(10.0f, fDecades) * fInvFs, 0.2499f);
    const auto sine = [](float x) { return x * (6.2831855f + x * x * (-41.061935f + x * x * 72.49548f)); };
    const float fSine = sine(w), fWeight = fSine / (fSine + sine(0.25f - w));
    // The high-pass is the noise minus its low-pass.
    return { fWeight, bBright ? -1.0f : 1.0f, bBright ? 1.0f : 0.0f };
}

void CNoiseGen::ProcessNonOpt(long lStride, long lOffset)
{
    if (!GetUsed())
        return;
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    const float fLevel = m_fLevel;
    float* pOut = m_pOutput + lOffset;
    if (!m_pColour) {
        for (long i = 0; i < lFrames; ++i)
            pOut[i * lStride] = fLevel * m_Random();
        return;
    }
    const float* pColour = m_pColour + lOffset;
    float fFilter = m_fFilter;
    for (long lStart = 0; lStart < lFrames; lStart += lBlock, pColour += lStride) {
        const TColour c = Colour(*pColour, m_pProcData.m_fInvFs);
        for (long i = std::min(lBlock, lFrames - lStart); i > 0; --i, pOut += lStride) {
            const float x = m_Random(), fMove = c.m_fWeight * (x - fFilter), fLow = fFilter + fMove;
            fFilter = fLow + fMove; // the state has the signal's size at any colour, so that a change doesn't click
            *pOut = fLevel * (c.m_fLow * fLow + c.m_fNoise * x);
        }
    }
    m_fFilter = fFilter;
}
}
