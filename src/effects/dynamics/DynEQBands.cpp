/*
 * Splits a key signal into bands, turns the peak of each band into a gain, and adds the same bands
 * of the delayed signal, weighted with these gains, to that signal. Detect has to run before Apply
 * and with the same frames, at most kMaxStep: it moves the filters, lets FindGains work out the
 * slopes of the gains and, when monitoring, leaves the detected sum in m_aSums for Apply to
 * output. Both use the same coefficients, but each has its own filter states, m_aHearing and
 * m_aPlaying.
 */
#include "effects/dynamics/DynEQBands.h"
#include "dsp/FastMath.h"
#include "dsp/Units.h"
#include <algorithm>
#include <utility>

inline namespace vxdsp {

// The ring of levels has room for an attack of 40 ms: at 48 kHz and 16 frames a step these are
// 1920 / 16 + 2 = 122 rows, and FindGains reads 121 of them for that attack.
CDynEQBands::CDynEQBands(float fFs, long lStep, int iChannels)
    : m_fFs(fFs), m_fGlide(SmoothingWeight(30.0f, fFs / float(lStep))), m_lStep(lStep), m_iChannels(iChannels),
      m_lRows(long(0.04f * fFs) / lStep + 2)
{
    m_Levels.Allocate(size_t(m_lRows * kMaxBands));
    Reset();
}

float CDynEQBands::GetFreq(int iBand) const
{
    // Neighbours have equal ratios: five bands from 100 to 1600 Hz lie at 100, 200, 400, 800 and
    // 1600 Hz. The divisor stays at least 1, so that a single band gets the lowest frequency.
    const int iBands = m_Settings.m_iBands;
    return m_Settings.m_fLowest *
           std::pow(m_Settings.m_fHighest / m_Settings.m_fLowest, float(iBand) / float(std::max(iBands - 1, 1)));
}

// Frequencies and Q are set to 0, which makes the next MoveBands jump to the settings instead of
// gliding and compute all coefficients. The curve is taken over here, so that the first step
// starts no fade unless the settings change again.
void CDynEQBands::Reset()
{
    for (int g = 0; g < kGroups; ++g)
        m_aHearing[g] = m_aPlaying[g] = {};
    for (float* p : { m_aHz, m_aPeaks, m_aEnvelopes, m_aHeld, m_aOldGains, m_aGains, m_aSteps })
        std::fill_n(p, kMaxBands, 0.0f);
    for (int i = 0; i < kMaxBands; ++i) {
        m_aPresence[i] = i < m_Settings.m_iBands;
        m_aGaindB[i] = 0.0f;
    }
    m_fQ = 0.0f;
    m_Curve = { m_Settings.m_fThreshold, m_Settings.m_fRatio, m_Settings.m_fRange };
    m_fOldShare = 0.0f;
    std::fill_n(m_Levels.data(), m_lRows * kMaxBands, -1000.0f);
}

// Moves the bands towards their set frequencies, evenly in octaves, so that they keep apart
void CDynEQBands::MoveBands()
{
    const int iBands = std::clamp(int(m_Settings.m_iBands), 2, kMaxBands);
    const float fQ = m_Settings.m_fQ, fFirst = GetFreq(0),
                fRatio = std::pow(m_Settings.m_fHighest / fFirst, 1.0f / float(iBands - 1));
    // Goes a share of the remaining distance in octaves and lands on the target once it is within
    // 0.1 %. Without the landing the comparisons below would keep finding a difference, and the
    // coefficients would be computed at each step. A value of 0 has no past and jumps.
    const auto move = [this](float f, float fTo) {
        return f == 0.0f || std::abs(fTo - f) < 1e-3f * fTo ? fTo : f * std::pow(fTo / f, m_fGlide);
    };
    bool bMoves = m_fQ != fQ;
    float fHz = fFirst;
    for (int i = 0; i < iBands; ++i, fHz *= fRatio) {
        if (m_aHz[i] != fHz)
            bMoves = true;
        m_aHz[i] = m_aHz[i] != fHz ? move(m_aHz[i], fHz) : fHz;
    }
    m_iGroups = 0;
    // A band that is removed sounds on until its presence has faded out, and its group runs that
    // long: with band 10 as the last one left, two groups run. Then its frequency becomes 0, so
    // that it comes back at its new place without a glide.
    for (int i = 0; i < kMaxBands; ++i) {
        const float fTo = i < iBands ? 1.0f : 0.0f;
        m_aPresence[i] =
            std::abs(fTo - m_aPresence[i]) < 1e-3f ? fTo : m_aPresence[i] + m_fGlide * (fTo - m_aPresence[i]);
        if (m_aPresence[i] > 0.0f)
            m_iGroups = i / kLanes + 1;
        else
            m_aHz[i] = 0.0f;
    }
    if (!bMoves)
        return;
    // The share computed next is 2 / pi * ln 2 = 0.44 for a Q of 1 and bands an octave apart; with
    // a Q of 4 it would be 1.76 and is limited to 1.
    m_fQ = move(m_fQ, fQ);
    // Overlapping neighbours get only this share of the gain each, so that together they reach the gain that is set
    m_fShare = std::clamp(2.0f / float(M_PI) * m_fQ * std::log(m_aHz[1] / m_aHz[0]), 0.0f, 1.0f);
    for (int i = 0; i < kMaxBands; ++i) {
        // The limit of 0.49 keeps the tangent finite and positive for bands close to half the
        // sample rate or above it. The scale of 1 / Q gives each band pass a gain of 1 at its
        // centre, whatever the Q.
        const float g = std::tan(float(M_PI) * std::min(m_aHz[i] / m_fFs, 0.49f)), k = 1.0f / m_fQ,
                    a = 1.0f / (1.0f + g * (g + k));
        TCoeffs& c = m_aCoeffs[i / kLanes];
        c.m_v1[i % kLanes] = a;
        c.m_v2[i % kLanes] = g * a;
        c.m_v3[i % kLanes] = g * g * a;
        c.m_vScale[i % kLanes] = k;
    }
}

// Hands the band signals of both channels to take(group, frame, channel, signal)
template <class F> void CDynEQBands::Filter(TFilter* pFilters, float const* const* ppIn, long lFrames, F&& take)
{
    for (int g = 0; g < m_iGroups; ++g) {
        const TCoeffs c = m_aCoeffs[g];
        TFilter s = pFilters[g];
        const auto step = [&](int iChannel, float x) {
            const TFloat8 v3 = c.m_vScale * x - s.m_a2[iChannel], v1 = c.m_v1 * s.m_a1[iChannel] + c.m_v2 * v3,
                          v2 = s.m_a2[iChannel] + c.m_v2 * s.m_a1[iChannel] + c.m_v3 * v3;
            s.m_a1[iChannel] = 2.0f * v1 - s.m_a1[iChannel];
            s.m_a2[iChannel] = 2.0f * v2 - s.m_a2[iChannel];
            return v1;
        };
        if (m_iChannels == 2) {
            for (long i = 0; i < lFrames; ++i) {
                const TFloat8 vL = step(0, ppIn[0][i]), vR = step(1, ppIn[1][i]);
                take(g, i, 0, vL);
                take(g, i, 1, vR);
            }
        } else {
            for (long i = 0; i < lFrames; ++i)
                take(g, i, 0, step(0, ppIn[0][i]));
        }
        pFilters[g] = s;
    }
}

void CDynEQBands::Detect(float const* const* ppKeys, long lFrames, bool bBegins)
{
    if (bBegins)
        MoveBands();
    // One NaN or infinite sample, which reaches all filters at once, must not silence the rest
    if (!std::isfinite(m_aHearing[0].m_a1[0][0] + m_aHearing[0].m_a1[1][0] + m_aPlaying[0].m_a1[0][0] +
                       m_aPlaying[0].m_a1[1][0]))
        for (int g = 0; g < kGroups; ++g)
            m_aHearing[g] = m_aPlaying[g] = {};
    if (bBegins)
        std::fill_n(m_aPeaks, kMaxBands, 0.0f);
    // Both channels raise the same peaks, so a stereo signal gets one common gain for each band.
    // The peaks go on growing over the parts of a step.
    auto* pPeaks = reinterpret_cast<TFloat8U*>(m_aPeaks);
    if (m_Settings.m_bMonitor) {
        std::fill_n(&m_aSums[0][0], 2 * kMaxStep, TFloat8{});
        auto const* pPresence = reinterpret_cast<TFloat8U const*>(m_aPresence);
        Filter(m_aHearing, ppKeys, lFrames, [&](int g, long i, int c, TFloat8 v) {
            m_aSums[c][i] += m_fShare * pPresence[g] * v;
            v = v > -v ? v : -v;
            pPeaks[g] = v > pPeaks[g] ? v : pPeaks[g];
        });
    } else {
        Filter(m_aHearing, ppKeys, lFrames, [&](int g, long, int, TFloat8 v) {
            // A NaN fails both comparisons, so it leaves the peak as it was.
            v = v > -v ? v : -v;
            pPeaks[g] = v > pPeaks[g] ? v : pPeaks[g];
        });
    }
    FindGains(lFrames, bBegins);
}

// A peak is held for the attack. Its level is approached on a straight line within the attack and left within the
// release.
void CDynEQBands::FindGains(long lFrames, bool bBegins)
{
    const int iCount = m_iGroups * kLanes;
    // Raising a band's level acts like lowering its threshold: a tilt of 6 dB over four bands adds
    // 0, 2, 4 and 6 dB.
    const float fTilt = m_Settings.m_fTilt / float(std::max(int(m_Settings.m_iBands) - 1, 1));
    if (bBegins) {
        const TDynEQGain old =
            std::exchange(m_Curve, { m_Settings.m_fThreshold, m_Settings.m_fRatio, m_Settings.m_fRange });
        if (m_Curve != old) {
            // The gain of the last step, which may itself be in the middle of a fade, is kept and
            // blended out below, so that new settings cause no jump: with half of the share left,
            // an old gain of -6 dB and a new one of -2 dB give -4 dB.
            for (int i = 0; i < iCount; ++i) {
                m_aEnvelopes[i] = m_Curve.Over(m_aEnvelopes[i], old);
                m_aOldGains[i] = m_aGaindB[i];
            }
            m_fOldShare = 1.0f;
        }
        m_fOldShare = m_fOldShare > 1e-4f ? (1.0f - m_fGlide) * m_fOldShare : 0.0f;
    }
    const TDynEQGain curve = m_Curve;
    // Envelopes count from 12 dB below the threshold: with a threshold of -6 dB, a level of -10 dB
    // counts as 8.
    const float fThreshold = curve.m_fThreshold - 12.0f, fOldShare = m_fOldShare;
    // An attack of 480 frames in steps of 16 looks at 31 rows, the present one included. More than
    // m_lRows would read rows twice.
    const long lAttack = m_Settings.m_lAttack, lHold = std::min(lAttack / m_lStep + 1, m_lRows);
    // Later parts of a step write the same row again, with the peak so far.
    if (bBegins)
        m_lRow = (m_lRow + 1) % m_lRows;
    float* pLevel = m_Levels.data() + m_lRow * kMaxBands;
    for (int i = 0; i < iCount; ++i)
        pLevel[i] = FastLinToDB(m_aPeaks[i]) + float(i) * fTilt;
    alignas(32) float aHighest[kMaxBands];
    std::copy_n(pLevel, iCount, aHighest);
    for (long r = 1; r < lHold; ++r) {
        const float* p = m_Levels.data() + (m_lRow + m_lRows - r) % m_lRows * kMaxBands;
        for (int i = 0; i < iCount; ++i)
            aHighest[i] = p[i] > aHighest[i] ? p[i] : aHighest[i];
    }

    const float fRise = float(lFrames) / float(lAttack), fFall = float(lFrames) / float(m_Settings.m_lRelease),
                fInvFrames = 1.0f / float(lFrames);
    for (int i = 0; i < iCount; ++i) {
        const float fOver = aHighest[i] - fThreshold, p = fOver > 0.0f ? fOver : 0.0f, e = m_aEnvelopes[i],
                    h = p > m_aHeld[i] ? p : m_aHeld[i];
        // The slope depends on the height, so a rise from 0 takes the attack, however high it
        // goes: 12 dB within 480 frames are 0.4 dB for 16 frames. The target p limits both
        // directions, so that the line doesn't overshoot.
        const float fUp = e + fRise * h, fDown = e - fFall * h,
                    fNext = p < e ? (fDown > p ? fDown : p) : (fUp < p ? fUp : p);
        m_aEnvelopes[i] = fNext;
        // While falling, the height at which the fall began is kept. Using the shrinking envelope
        // instead would bend the line and stretch the release.
        m_aHeld[i] = fNext > 0.0f ? (p < e ? h : p) : 0.0f;
        const float fGain = curve.Gain(fNext), fGaindB = fGain + fOldShare * (m_aOldGains[i] - fGain);
        m_aGaindB[i] = fGaindB;
        m_aSteps[i] = fGaindB;
    }
    // Until here m_aSteps held dB. Now it becomes the slope from the present gain to the new one:
    // -6 dB is about -0.5 as gain - 1, which from 0 over 16 frames makes -0.031 a frame.
    for (int i = 0; i < iCount; ++i)
        m_aSteps[i] = fInvFrames * (m_fShare * m_aPresence[i] * (FastGainFromDb(m_aSteps[i]) - 1.0f) - m_aGains[i]);
}

void CDynEQBands::SumUp(float* const* ppOut, long lFrames)
{
    for (int c = 0; c < m_iChannels; ++c)
        for (long i = 0; i < lFrames; ++i) {
            const TFloat8 v = m_aSums[c][i];
            ppOut[c][i] += ((v[0] + v[4]) + (v[1] + v[5])) + ((v[2] + v[6]) + (v[3] + v[7]));
        }
}

void CDynEQBands::Apply(float* const* ppSignals, long lFrames)
{
    auto *pGains = reinterpret_cast<TFloat8U*>(m_aGains), *pSteps = reinterpret_cast<TFloat8U*>(m_aSteps);
    if (m_Settings.m_bMonitor) {
        for (int c = 0; c < m_iChannels; ++c)
            std::fill_n(ppSignals[c], lFrames, 0.0f);
    } else {
        // The bands are collected apart from the signal, because each group must still read it
        // without the bands of the others.
        std::fill_n(&m_aSums[0][0], 2 * kMaxStep, TFloat8{});
        Filter(m_aPlaying, ppSignals, lFrames,
               [&](int g, long i, int c, TFloat8 v) { m_aSums[c][i] += (pGains[g] + float(i + 1) * pSteps[g]) * v; });
    }
    // Also needed when monitoring, since FindGains measures the next slopes from these values.
    for (int g = 0; g < m_iGroups; ++g)
        pGains[g] += float(lFrames) * pSteps[g];
    SumUp(ppSignals, lFrames);
}
}
