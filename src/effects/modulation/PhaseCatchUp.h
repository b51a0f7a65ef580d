#pragma once
#include "dsp/glide/Glide.h"
#include <cmath>

inline namespace vxdsp {

// The distance of a sweep from the song's phase, in cycles. It glides to 0 within moments, so that nothing clicks when
// the sweep is tied to the song or the song jumps.
class CPhaseCatchUp
{
public:
    void SetLength(long lFrames) { m_Away.SetLength(lFrames); }
    void Reset() { m_Away.JumpTo(0.0f); }
    void Follow(double dReached, double dSong)
    {
        const float fAway = float(std::remainder(dReached - dSong, 1.0));
        if (std::abs(fAway) > 0.001f) // more than rounding
            m_Away.JumpTo(m_Away.Value() + fAway);
    }
    TRamp Next(long lFrames) { return m_Away.To(0.0f, lFrames); }

private:
    CGlide m_Away;
};
}
