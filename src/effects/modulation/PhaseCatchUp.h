#pragma once
#include "dsp/glide/Glide.h"
#include <cmath>

// How far a sweep is away from the song's phase, in cycles. It catches up within moments, so that it doesn't click when
// it is tied to the song or the song jumps.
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
