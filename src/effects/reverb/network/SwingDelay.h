#pragma once
#include "effects/reverb/network/ReverbLine.h"
#include "effects/reverb/network/ReverbPlan.h"

inline namespace vxdsp {

// A short stereo delay, modulated like a chorus. Its output passes a long loop and comes back in on the other side.
template <class T> class CSwingDelay
{
public:
    CSwingDelay(long lMaxLoop, long lMaxSwing);
    void Begin(size_t uNow);
    // In place, up to CReverbLine::kMaxFrames frames. Depths, gains and loops fade from the old plan's to the new
    // one's.
    void Process(size_t uNow, const TReverbPlan::TSwing (&aOld)[2], const TReverbPlan::TSwing (&aNow)[2],
                 double dLowPole, double dHighPole, double dRate, const TPlanShare<T>& share, T* const (&apSides)[2],
                 long lFrames);

private:
    struct TSide
    {
        CReverbLine<T> m_Loop;    // sound that will come in on this side
        CAlignedBuffer<T> m_Ring; // the swinging delay
        double m_dSin = 0.0, m_dCos = 1.0;
        T m_Last = T(0), m_Low = T(0), m_High = T(0); // states of the loop's damping
    };
    void Swing(TSide& side, size_t uNow, const TReverbPlan::TSwing& old, const TReverbPlan::TSwing& now, double dRate,
               TPlanShare<T> share, T* pSide, long lFrames);

    TSide m_aSides[2];
};
}
