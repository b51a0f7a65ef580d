#include "effects/reverb/network/SwingDelay.h"
#include <cmath>

template <class T> CSwingDelay<T>::CSwingDelay(long lMaxLoop, long lMaxSwing)
{
    for (size_t i = 0; i < 2; ++i) {
        m_aSides[i].m_Loop.Allocate(lMaxLoop, i);
        m_aSides[i].m_Ring.Allocate(std::bit_ceil(size_t(lMaxSwing + 2 + CReverbLine<T>::kMaxFrames)));
    }
}

template <class T> void CSwingDelay<T>::Begin(size_t uNow)
{
    for (TSide& side : m_aSides) {
        side.m_Loop.Begin(uNow);
        side.m_Ring.Clear();
        side.m_dSin = 0.0;
        side.m_dCos = 1.0;
        side.m_Last = side.m_Low = side.m_High = T(0);
    }
}

template <class T>
void CSwingDelay<T>::Process(size_t uNow, const TReverbPlan::TSwing (&aOld)[2], const TReverbPlan::TSwing (&aNow)[2],
                             double dLowPole, double dHighPole, double dRate, const TPlanShare<T>& share,
                             T* const (&apSides)[2], long lFrames)
{
    constexpr long kMaxFrames = CReverbLine<T>::kMaxFrames;
    T aaBack[2][kMaxFrames];
    for (size_t c = 0; c < 2; ++c) {
        TSide& side = m_aSides[c];
        T* const pSide = apSides[c];
        const size_t uMask = side.m_Ring.size() - 1;
        T aLoop[kMaxFrames];
        const T* const pLoop = side.m_Loop.Read(uNow, aOld[c].m_lLoop, aNow[c].m_lLoop, share, aLoop, lFrames);
        for (long i = 0; i < lFrames; ++i)
            side.m_Ring[(uNow + size_t(i)) & uMask] = pSide[i] + pLoop[i];

        const double dStep = 2.0 * M_PI * aNow[c].m_dHz / dRate, dTurnCos = std::cos(dStep), dTurnSin = std::sin(dStep);
        const double dDepth = aNow[c].m_dDepth, dOldDepth = aOld[c].m_dDepth;
        double dSin = side.m_dSin, dCos = side.m_dCos;
        for (long i = 0; i < lFrames; ++i) {
            const double dSwing = (dSin + 1.0) * (dOldDepth + double(share.At(i)) * (dDepth - dOldDepth));
            const long lWhole = long(dSwing);
            const T f = T(dSwing - double(lWhole));
            const size_t u = uNow + size_t(i - 1 - lWhole);
            const T now = side.m_Ring[u & uMask], before = side.m_Ring[(u - 1) & uMask];
            pSide[i] = now + f * (before - now);
            const double dNext = dSin * dTurnCos + dCos * dTurnSin;
            dCos = dCos * dTurnCos - dSin * dTurnSin;
            dSin = dNext;
        }
        const double dTrim = 1.5 - 0.5 * (dSin * dSin + dCos * dCos); // rounding lets the circle grow or shrink
        side.m_dSin = dSin * dTrim;
        side.m_dCos = dCos * dTrim;

        const TLoopGains &old = aOld[c].m_Gains, &now = aNow[c].m_Gains;
        const T f = share.At(0);
        const T mid = T(old.m_dMid) + f * T(now.m_dMid - old.m_dMid);
        const T lessLow = T(old.m_dLessLow) + f * T(now.m_dLessLow - old.m_dLessLow);
        const T lessHigh = T(old.m_dLessHigh) + f * T(now.m_dLessHigh - old.m_dLessHigh);
        const T lowPole = T(dLowPole), highPole = T(dHighPole);
        const T lowIn = T(0.5) * (T(1) - lowPole), highIn = T(0.5) * (T(1) + highPole);
        T last = side.m_Last, low = side.m_Low, high = side.m_High;
        for (long i = 0; i < lFrames; ++i) {
            const T in = pSide[i];
            low = lowPole * low + lowIn * (in + last);
            high = highPole * high + highIn * (in - last);
            last = in;
            aaBack[c][i] = lessLow * low + lessHigh * high - mid * in;
        }
        side.m_Last = last;
        side.m_Low = low;
        side.m_High = high;
    }
    for (size_t c = 0; c < 2; ++c)
        m_aSides[c].m_Loop.Write(uNow, aaBack[1 - c], lFrames);
}

template class CSwingDelay<float>;
template class CSwingDelay<double>;
