/*
 * Reads a stream at a fractional rate by laying a parabola through the three latest input frames.
 * Process decides whether the output goes on from the last call or starts afresh, then picks the
 * Run for one channel, two, or two mixed. Run works on local copies of history, phase and
 * increment and stores them at the end, so a stream can be cut into calls anywhere.
 */
#include "dsp/spectral/SRConvert.h"
#include <algorithm>

inline namespace vxdsp {

long CSRConvert::Process(float* pOut, long lCapacity, double dPeriod, const float* pIn, long lFrames, double dIncrement,
                         long lPosition, long lStride, float* pOut2, const float* pIn2)
{
    const bool bMix = pIn2 && !pOut2;
    m_lConsumed = 0;
    // A jump in the output position drops the history. The first two input frames go to the middle
    // and newest places, so the first output is the first input frame itself; with fewer than two
    // frames the history is silence.
    if (lPosition != m_lNext) {
        const long lHeld = lFrames >= 2 ? 2 : 0;
        std::fill_n(m_aFirst, 3, 0.0);
        std::fill_n(m_aSecond, 3, 0.0);
        for (long i = 0; i < lHeld; ++i) {
            m_aFirst[i + 1] = pIn[i * lStride] + (bMix ? double(pIn2[i * lStride]) : 0.0);
            m_aSecond[i + 1] = pIn2 ? pIn2[i * lStride] : 0.0;
        }
        m_dPhase = 0.0;
        m_lConsumed = lHeld;
    }
    const long lWritten = !pIn2 ? Run<kMono>(pOut, lCapacity, dPeriod, pIn, lFrames, dIncrement, lStride, pOut2, pIn2)
                          : bMix
                              ? Run<kMix>(pOut, lCapacity, dPeriod, pIn, lFrames, dIncrement, lStride, pOut2, pIn2)
                              : Run<kStereo>(pOut, lCapacity, dPeriod, pIn, lFrames, dIncrement, lStride, pOut2, pIn2);
    m_lNext = lPosition + lWritten;
    return lWritten;
}

template <CSRConvert::EMode eMode>
long CSRConvert::Run(float* pOut, long lCapacity, double dPeriod, const float* pIn, long lFrames, double dIncrement,
                     long lStride, float* pOut2, const float* pIn2)
{
    double s0 = m_aFirst[0], s1 = m_aFirst[1], s2 = m_aFirst[2], r0 = m_aSecond[0], r1 = m_aSecond[1],
           r2 = m_aSecond[2];
    double dPhase = m_dPhase, dStep = dIncrement, dGlide = 0.0;
    long lRead = m_lConsumed, i = 0;
    // The step moves in a straight line from where the last call left it. If the input ends first,
    // m_lGlide keeps the frames still to go and the next call resumes from the step reached.
    if (m_lGlide >= 1) {
        dStep = m_dIncrement;
        dGlide = (dIncrement - m_dIncrement) / double(m_lGlide);
        lCapacity = std::min(lCapacity, m_lGlide);
    }
    const auto next = [&] {
        s0 = s1;
        s1 = s2;
        s2 = pIn[lRead * lStride];
        if constexpr (eMode == kMix)
            s2 += pIn2[lRead * lStride];
        if constexpr (eMode == kStereo) {
            r0 = r1;
            r1 = r2;
            r2 = pIn2[lRead * lStride];
        }
        ++lRead;
    };
    constexpr double dScale = eMode == kMix ? 0.5 : 1.0;

    // At equal rates and phase 0 the parabola would just return its middle frame, so frames are
    // copied, one read for each one written.
    if (dPhase == 0.0 && m_lGlide < 1 && dStep == dPeriod) {
        for (lCapacity = std::min(lCapacity, lFrames - lRead); i < lCapacity; ++i) {
            pOut[i] = float(s1 * dScale);
            if constexpr (eMode == kStereo)
                pOut2[i] = float(r1);
            next();
        }
    } else {
        const double dInvPeriod = 1.0 / dPeriod;
        for (; i < lCapacity; ++i) {
            // With period 2 and increment 3 the phase before reading is 0, 3, 4: no frame is read,
            // then one, then two, and the outputs lie at inputs 0, 1.5 and 3.
            while (dPhase >= dPeriod && lRead < lFrames) {
                dPhase -= dPeriod;
                next();
            }
            // The input has run out. The phase stays at or above the period, so the next call
            // first reads the frames still owed.
            if (dPhase >= dPeriod)
                break;
            // The weights add up to 1. For u = 0.5 they are 0.75 for s1, 0.375 for s2 and -0.125
            // for s0; at u = 0 only s1 counts.
            const double u = dPhase * dInvPeriod, a = 1.0 - u * u, b = 0.5 * u * (u + 1.0), c = 1.0 - (a + b);
            pOut[i] = float((s2 * b + s0 * c + s1 * a) * dScale);
            if constexpr (eMode == kStereo)
                pOut2[i] = float(r2 * b + r0 * c + r1 * a);
            dPhase += dStep;
            dStep += dGlide;
        }
    }

    m_aFirst[0] = s0;
    m_aFirst[1] = s1;
    m_aFirst[2] = s2;
    m_aSecond[0] = r0;
    m_aSecond[1] = r1;
    m_aSecond[2] = r2;
    m_dPhase = dPhase;
    m_dIncrement = dStep;
    m_lGlide = std::max(m_lGlide - i, 0L);
    m_lConsumed = lRead;
    return i;
}
}
