/*
 * Plays a precomputed sweep in a loop. SetOrder only stores the length and requests Make, which
 * works in the background: it writes a flat spectrum with quadratic phase, turns it into samples
 * with Synthesize and hands over the result. Process takes a finished sweep at the start of a
 * block and stays silent as long as the sweep it holds doesn't have the order that was asked for.
 */
#include "dsp/oscillators/ChirpOscillator.h"
#include "platform/VectorDSP.h"

inline namespace vxdsp {

CChirpOscillator::CChirpOscillator(CProcData& procData)
    : CGen(procData), m_Start(CGlide::Frames(5.0f, procData.m_fFs), 1.0f), m_vReal(size_t(1) << kMaxOrder),
      m_vImag(size_t(1) << kMaxOrder)
{}

// An inverse FFT without scaling, in place: spectrum in, samples out
static void Synthesize(double* pReal, double* pImag, long lLength)
{
    // Sorts into bit-reversed order: j is i with its bits mirrored, so for length 8, i = 1 and 3
    // go with j = 4 and 6. Testing i < j swaps each pair just once. The length has to be a power
    // of two.
    for (long i = 1, j = 0; i < lLength; ++i) {
        long lBit = lLength / 2;
        for (; j & lBit; lBit /= 2)
            j ^= lBit;
        j ^= lBit;
        if (i < j) {
            std::swap(pReal[i], pReal[j]);
            std::swap(pImag[i], pImag[j]);
        }
    }
    for (long lHalf = 1; lHalf < lLength; lHalf *= 2)
        for (long k = 0; k < lHalf; ++k) {
            const double dCos = std::cos(M_PI * double(k) / double(lHalf)),
                         dSin = std::sin(M_PI * double(k) / double(lHalf));
            for (long i = k, j = k + lHalf; j < lLength; i += 2 * lHalf, j += 2 * lHalf) {
                const double re = pReal[j] * dCos - pImag[j] * dSin, im = pReal[j] * dSin + pImag[j] * dCos;
                pReal[j] = pReal[i] - re;
                pImag[j] = pImag[i] - im;
                pReal[i] += re;
                pImag[i] += im;
            }
        }
}

void CChirpOscillator::SetOrder(long lOrder)
{
    // An order below 2 would leave the spectrum without a single bin, and its peak, by which Make
    // divides, at 0.
    if (lOrder >= 2 && lOrder <= kMaxOrder && m_lOrder.Exchange(lOrder) != lOrder)
        m_Making.Request();
}

void CChirpOscillator::Make()
{
    // Read once, so that a SetOrder during the computation can't change the length halfway.
    m_pNext->m_lOrder = m_lOrder;
    const long lLength = 1L << m_pNext->m_lOrder, lBins = lLength / 2;
    m_vReal.Clear();
    m_vImag.Clear();
    for (long b = 1; b < lBins; ++b) { // quadratic phase: each bin sounds a little before the one below it
        // With 16 frames, bin b sounds near frame 8 - 2b, modulo 16.
        const double u = double(b) / double(lBins), dPhase = (1.0 - u) * -3.1415 * u * double(lBins);
        m_vReal[b] = std::cos(dPhase);
        m_vImag[b] = std::sin(dPhase);
    }
    Synthesize(m_vReal.data(), m_vImag.data(), lLength);
    const double dPeak = Vec::MaxMagnitude(m_vReal.data(), Vec::TLen(lLength));
    for (long i = 0; i < lLength; ++i)
        m_pNext->m_vFrames[i] = float(m_vReal[i] / dPeak);
    m_Made.Put(m_pNext);
}

void CChirpOscillator::Reset()
{
    m_lPosition = 0;
    m_Start.JumpTo(1.0f);
}

void CChirpOscillator::Process()
{
    m_Making.FinishOffline();
    if (m_Made.HasNew())
        m_Made.Take(m_pPlaying);
    if (!m_pOutput)
        return;
    const long lFrames = m_pProcData.m_lFrames;
    if (m_pPlaying->m_lOrder != m_lOrder || m_lOrder == 0) {
        Vec::Clear(m_pOutput, Vec::TLen(lFrames));
        // From 0, the sweep fades in once it arrives. Before the first SetOrder there is nothing
        // to wait for, so the level stays at 1.
        m_Start.JumpTo(m_lOrder == 0 ? 1.0f : 0.0f);
        return;
    }
    const long lLength = 1L << m_pPlaying->m_lOrder;
    const float fLevel = m_fLevel;
    // The new sweep may be shorter: position 1000 becomes 232 in a sweep of 256 frames.
    long lPosition = m_lPosition % lLength;
    for (long i = 0; i < lFrames;) {
        const long lPart = std::min(lFrames - i, lLength - lPosition);
        Vec::Scale(m_pPlaying->m_vFrames.data() + lPosition, fLevel, m_pOutput + i, Vec::TLen(lPart));
        i += lPart;
        lPosition = (lPosition + lPart) % lLength;
    }
    m_lPosition = lPosition;
    if (const TRamp start = m_Start.To(1.0f, lFrames); !start.Is(1.0f))
        start.Scale(m_pOutput, m_pOutput, lFrames);
}
}
