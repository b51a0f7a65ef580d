/*
 * Writes a block into a delay line, reads it back at a place that moves per sample, and smooths
 * what was read with a three-point filter. Without feedback the whole block is written first and
 * read in one go; with feedback, reading and writing alternate in short pieces. Process and Skip
 * both finish with End, which carries the filter's last two values and the write position into the
 * next block.
 */
#include "dsp/blocks/delay/SweptDelay.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// The line has room for a block on top of the longest delay, because a block may be written
// completely before its first sample is read.
CSweptDelay::CSweptDelay(long lLongest, long lMaxFrames)
    : m_Line(lLongest + lMaxFrames + 8), m_vTap(size_t(lMaxFrames) + 2), m_vFed(size_t(lMaxFrames))
{}

void CSweptDelay::SetTap(float fPresent, float fLast, float fBefore)
{
    m_aWeight[0] = fPresent;
    m_aWeight[1] = fLast;
    m_aWeight[2] = fBefore;
}

void CSweptDelay::Reset()
{
    m_Line.Clear();
    m_vTap.Clear();
    m_lWrite = 0;
}

void CSweptDelay::Read(long lFrom, long lCount, long lDelay, const float* pShifts, float* pOut)
{
    // Two places in, so that pTap[-1] and pTap[-2] are the last values of the block before.
    float* const pTap = m_vTap.data() + 2;
    m_Line.ReadDelayed(m_lWrite + lFrom - lDelay, lDelay - 1, pShifts + lFrom, pTap + lFrom, lCount);
    const float w0 = m_aWeight[0], w1 = m_aWeight[1], w2 = m_aWeight[2];
    for (long i = lFrom; i < lFrom + lCount; ++i)
        pOut[i] = w0 * pTap[i] + w1 * pTap[i - 1] + w2 * pTap[i - 2];
}

void CSweptDelay::Process(const float* pIn, long lDelay, const float* pShifts, const TRamp& feedback, float* pOut,
                          long lFrames)
{
    if (feedback.Is(0.0f)) {
        m_Line.WriteAtPosition(m_lWrite, pIn, lFrames);
        Read(0, lFrames, lDelay, pShifts, pOut);
    } else {
        // Pieces so short that all they read has been written: interpolation reaches 3 samples beyond the read position
        const float fShortest = float(lDelay) + Vec::MinValue(pShifts, Vec::TLen(lFrames));
        // A shortest delay of 10.5 gives pieces of 11 - 3 = 8 samples. The lower bound of 1 keeps
        // the loop moving.
        const long lPiece = std::max(long(std::ceil(fShortest)) - 3, 1L);
        float* const pFed = m_vFed.data();
        for (long lFrom = 0; lFrom < lFrames; lFrom += lPiece) {
            const long lCount = std::min(lPiece, lFrames - lFrom);
            Read(lFrom, lCount, lDelay, pShifts, pOut);
            for (long i = lFrom; i < lFrom + lCount; ++i)
                pFed[i] = KeptSample(pIn[i] + feedback.At(i) * pOut[i]);
            m_Line.WriteAtPosition(m_lWrite + lFrom, pFed + lFrom, lCount);
        }
    }
    End(lFrames);
}

void CSweptDelay::Skip(const float* pIn, long lDelay, const float* pShifts, long lFrames)
{
    m_Line.WriteAtPosition(m_lWrite, pIn, lFrames);
    const long lFrom = std::max(lFrames - 2, 0L); // the tap's last values
    m_Line.ReadDelayed(m_lWrite + lFrom - lDelay, lDelay - 1, pShifts + lFrom, m_vTap.data() + 2 + lFrom,
                       lFrames - lFrom);
    End(lFrames);
}

void CSweptDelay::End(long lFrames)
{
    // Index lFrames comes first: in a block of one sample it is m_vTap[1], which the next line
    // overwrites.
    m_vTap[0] = m_vTap[lFrames];
    m_vTap[1] = m_vTap[size_t(lFrames) + 1];
    m_lWrite += lFrames;
}
}
