/*
 * Each side adds the sound from its long loop to its input and sends the sum through a short delay
 * whose length follows a sine. That is the output; a damped copy with inverted sign goes into the
 * other side's loop. The loop and the ring are both addressed by the caller's frame count, so uNow
 * must advance by the frames of each call. Process reads and swings one side after the other, then
 * damps both together and writes the loops last.
 */
#include "effects/reverb/network/SwingDelay.h"
#include "platform/Lanes.h"
#include <cmath>
#include <cstdint>

inline namespace vxdsp {

template <class T> CSwingDelay<T>::CSwingDelay(long lMaxLoop, long lMaxSwing)
{
    for (size_t i = 0; i < 2; ++i) {
        m_aSides[i].m_Loop.Allocate(lMaxLoop, i);
        // Room for the swing, the older neighbour of each read and a whole block, which is written
        // before it is read. A power of two lets a mask wrap the positions.
        m_aSides[i].m_Ring.Allocate(std::bit_ceil(size_t(lMaxSwing + 2 + CReverbLine<T>::kMaxFrames)));
    }
}

template <class T> void CSwingDelay<T>::Begin(size_t uNow)
{
    for (TSide& side : m_aSides) {
        side.m_Loop.Begin(uNow);
        side.m_Ring.Clear();
        side.m_dSin = 0.0;
        // The point must lie on the circle: from (0, 0) it would never move. Angle 0 starts the
        // delay at its middle.
        side.m_dCos = 1.0;
        side.m_Last = side.m_Low = side.m_High = T(0);
    }
}

template <class T>
void CSwingDelay<T>::Swing(TSide& side, size_t uNow, const TReverbPlan::TSwing& old, const TReverbPlan::TSwing& now,
                           double dRate, TPlanShare<T> share, T* pSide, long lFrames)
{
    constexpr long kMaxFrames = CReverbLine<T>::kMaxFrames;
    const size_t uSize = side.m_Ring.size(), uMask = uSize - 1;
    T* const pRing = side.m_Ring.data();
    const size_t uAt = uNow & uMask;
    // In a ring of 1024, 64 frames from position 1000 are split into 24 and 40.
    const long lToEnd = std::min(lFrames, long(uSize - uAt));
    std::copy_n(pSide, lToEnd, pRing + uAt);
    std::copy_n(pSide + lToEnd, lFrames - lToEnd, pRing);

    // The oscillator is a point on a circle. Four frames at once: each vector is the last one, turned by four steps.
    double adDelays[kMaxFrames + 4];
    const double dStep = 2.0 * M_PI * now.m_dHz / dRate;
    double dTurnSin = std::sin(dStep), dTurnCos = std::cos(dStep), dSin = side.m_dSin, dCos = side.m_dCos;
    const auto turn = [](auto& y, auto& x, double dSinus, double dCosinus) {
        const auto yNext = y * dCosinus + x * dSinus;
        x = x * dCosinus - y * dSinus;
        y = yNext;
    };
    TDouble4 vSin, vCos;
    for (long k = 0; k < 4; ++k) {
        vSin[k] = dSin;
        vCos[k] = dCos;
        turn(dSin, dCos, dTurnSin, dTurnCos);
    }
    for (long k = 0; k < 2; ++k) // from one step to four
        turn(dTurnSin, dTurnCos, double(dTurnSin), double(dTurnCos));
    long lEnd = 0;
    for (;; lEnd += 4) {
        for (long k = 0; k < 4; ++k)
            adDelays[lEnd + k] = vSin[k] + 1.0;
        if (lEnd + 4 > lFrames)
            break;
        turn(vSin, vCos, dTurnSin, dTurnCos);
    }
    // The last vector reaches past the block and so holds the next block's first angle: after 10
    // frames lEnd is 8, and element 2 is the one.
    dSin = vSin[lFrames - lEnd];
    dCos = vCos[lFrames - lEnd];
    // A Newton step towards one over the radius: a squared radius of 1.0002 gives a factor of
    // 0.9999.
    const double dTrim = 1.5 - 0.5 * (dSin * dSin + dCos * dCos); // rounding lets the circle grow or shrink
    side.m_dSin = dSin * dTrim;
    side.m_dCos = dCos * dTrim;

    int32_t aiWhole[kMaxFrames], iOther = 0;
    T aShares[kMaxFrames];
    const double dOldDepth = old.m_dDepth, dMore = now.m_dDepth - dOldDepth;
    for (long i = 0; i < lFrames; ++i) {
        // The sine plus 1 goes from 0 to 2, so the delay swings between 0 and twice the depth.
        const double d = adDelays[i] * (dOldDepth + double(share.At(i)) * dMore);
        aiWhole[i] = int32_t(d);
        aShares[i] = T(d - double(aiWhole[i]));
    }
    for (long i = 0; i < lFrames; ++i)
        iOther |= aiWhole[i] ^ aiWhole[0];
    // One frame is added to the delay: with 12.5, the result is halfway between the samples 13 and
    // 14 frames old.
    const size_t uFirst = (uNow - size_t(aiWhole[0]) - 2) & uMask;
    if (iOther == 0 && uFirst + size_t(lFrames) < uSize) { // all have the same whole delay, as nearly always
        T const* const p = pRing + uFirst;
        for (long i = 0; i < lFrames; ++i)
            pSide[i] = p[i + 1] + aShares[i] * (p[i] - p[i + 1]);
        return;
    }
    for (long i = 0; i < lFrames; ++i) {
        const size_t u = uNow + size_t(i - 1 - aiWhole[i]);
        const T now = pRing[u & uMask], before = pRing[(u - 1) & uMask];
        pSide[i] = now + aShares[i] * (before - now);
    }
}

template <class T>
void CSwingDelay<T>::Process(size_t uNow, const TReverbPlan::TSwing (&aOld)[2], const TReverbPlan::TSwing (&aNow)[2],
                             double dLowPole, double dHighPole, double dRate, const TPlanShare<T>& share,
                             T* const (&apSides)[2], long lFrames)
{
    constexpr long kMaxFrames = CReverbLine<T>::kMaxFrames;
    struct TDamping
    {
        T m_Mid, m_LessLow, m_LessHigh, m_Last, m_Low, m_High;
    } a[2];
    for (size_t c = 0; c < 2; ++c) {
        TSide& side = m_aSides[c];
        T* const pSide = apSides[c];
        T aLoop[kMaxFrames];
        const T* const pLoop = side.m_Loop.Read(uNow, aOld[c].m_lLoop, aNow[c].m_lLoop, share, aLoop, lFrames);
        for (long i = 0; i < lFrames; ++i)
            pSide[i] += pLoop[i];
        Swing(side, uNow, aOld[c], aNow[c], dRate, share, pSide, lFrames);

        const TLoopGains &old = aOld[c].m_Gains, &now = aNow[c].m_Gains;
        // The damping gains stay constant within the block, at the first frame's share.
        const T f = share.At(0);
        a[c] = { T(old.m_dMid) + f * T(now.m_dMid - old.m_dMid),
                 T(old.m_dLessLow) + f * T(now.m_dLessLow - old.m_dLessLow),
                 T(old.m_dLessHigh) + f * T(now.m_dLessHigh - old.m_dLessHigh),
                 side.m_Last,
                 side.m_Low,
                 side.m_High };
    }

    // Both sides in one loop: each frame depends on the one before, so the sides are computed in parallel
    const T lowPole = T(dLowPole), highPole = T(dHighPole);
    // These factors give the low pass a gain of 1 at zero frequency and the high pass 1 at half
    // the sample rate.
    const T lowIn = T(0.5) * (T(1) - lowPole), highIn = T(0.5) * (T(1) + highPole);
    T aaBack[2][kMaxFrames];
    const auto damp = [=](TDamping& d, T in) {
        d.m_Low = lowPole * d.m_Low + lowIn * (in + d.m_Last);
        d.m_High = highPole * d.m_High + highIn * (in - d.m_Last);
        d.m_Last = in;
        // With m_Mid 0.7 and m_LessLow 0.1 the gain at zero frequency is -0.6.
        return d.m_LessLow * d.m_Low + d.m_LessHigh * d.m_High - d.m_Mid * in;
    };
    TDamping left = a[0], right = a[1];
    for (long i = 0; i < lFrames; ++i) {
        aaBack[0][i] = damp(left, apSides[0][i]);
        aaBack[1][i] = damp(right, apSides[1][i]);
    }
    for (size_t c = 0; c < 2; ++c) {
        TDamping const& d = c == 0 ? left : right;
        m_aSides[c].m_Last = d.m_Last;
        m_aSides[c].m_Low = d.m_Low;
        m_aSides[c].m_High = d.m_High;
        m_aSides[c].m_Loop.Write(uNow, aaBack[1 - c], lFrames);
    }
}

template class CSwingDelay<float>;
template class CSwingDelay<double>;
}
