#pragma once
#include "dsp/blocks/delay/DelayLine.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// A read head of a delay line. Its delay glides to a target, with the same precision however long the delay is. Call
// Move once a block, then Read for pieces of the block, each before its samples are written.
class CDelayHead
{
public:
    static constexpr double kShortest = 4.0; // frames: interpolation needs samples on either side

    void JumpTo(double dDelay) { m_dDelay = dDelay; }
    double Delay() const { return m_dDelay; } // at the end of the last block

    // pShifts: added to the target, frame by frame, or null. pWay: receives the head's course if it moves, and has to
    // stay valid until the next call. dWeight: share of the distance to the target that is covered in a frame;
    // dFastest: largest step in a frame.
    void Move(double dTarget, float* pShifts, float* pWay, double dWeight, double dFastest, double dLongest,
              long lFrames)
    {
        dTarget = std::clamp(dTarget, kShortest, dLongest);
        m_dDelay = std::clamp(m_dDelay, kShortest, dLongest);
        m_lDelay = long(m_dDelay);
        m_pWay = nullptr;
        if (!pShifts && m_dDelay == dTarget)
            return;
        m_pWay = pWay;
        double d = m_dDelay;
        for (long i = 0; i < lFrames; ++i) {
            const double dStep = dWeight * (dTarget + (pShifts ? double(pShifts[i]) : 0.0) - d);
            d = std::clamp(d + std::clamp(dStep, -dFastest, dFastest), kShortest, dLongest);
            pWay[i] = float(d - double(m_lDelay));
        }
        m_dDelay = !pShifts && std::abs(d - dTarget) < 1e-3 ? dTarget : d;
    }

    // How many frames from lFrom on may be read before the first of them is written, for feedback loops: 1 to lFrames
    long Ahead(long lFrom, long lFrames) const
    {
        const long lShortest =
            m_pWay ? m_lDelay + long(std::floor(Vec::MinValue(m_pWay + lFrom, Vec::TLen(lFrames)))) - 3 : m_lDelay;
        return std::clamp(lShortest, 1L, lFrames);
    }
    // lWrite: where the first of the frames will be written
    void Read(CInterpolatedDelayLine& line, long lWrite, long lFrom, float* pOut, long lFrames) const
    {
        if (m_pWay)
            line.ReadDelayed(lWrite - m_lDelay, m_lDelay - 1, m_pWay + lFrom, pOut, lFrames);
        else
            line.ReadAtPosition(lWrite - m_lDelay, pOut, lFrames);
    }
    // Like Read, but all that was written before lSince counts as silence: that costs less than to clear a long line
    void ReadSince(long lSince, CInterpolatedDelayLine& line, long lWrite, long lFrom, float* pOut, long lFrames) const
    {
        Read(line, lWrite, lFrom, pOut, lFrames);
        const long lOld = lSince - (lWrite - m_lDelay); // frames, if the head stands still
        if (!m_pWay)
            std::fill_n(pOut, std::clamp(lOld, 0L, lFrames), 0.0f);
        else if (lOld + long(Vec::MaxValue(m_pWay + lFrom, Vec::TLen(lFrames))) + 4 > 0)
            for (long i = 0; i < lFrames; ++i)
                if (float(i - lOld - 3) < m_pWay[lFrom + i])
                    pOut[i] = 0.0f;
    }

private:
    double m_dDelay = kShortest;
    long m_lDelay = 0;             // whole samples of the delay at the start of the block
    const float* m_pWay = nullptr; // added to m_lDelay, frame by frame; null: the head stands still
};
}
