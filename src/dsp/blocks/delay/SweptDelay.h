#pragma once
#include "dsp/blocks/delay/DelayLine.h"
#include "dsp/glide/Glide.h"

inline namespace vxdsp {

// A delay whose length moves with every sample, and that may feed itself: the heart of choruses and flangers. The sound
// is written where it arrives and read at the moving place.
class CSweptDelay
{
public:
    CSweptDelay(long lLongest, long lMaxFrames);

    // The tap is smoothed with these weights of its present and its last two values
    void SetTap(float fPresent, float fLast, float fBefore);
    void Reset();
    // pOut, which must not be pIn, gets the sound of lDelay + pShifts[i] samples ago; that has to be 1 or more.
    // feedback: below 1.
    void Process(const float* pIn, long lDelay, const float* pShifts, const TRamp& feedback, float* pOut, long lFrames);
    // Like Process without an output, for blocks in which nobody hears the delay and the feedback is 0
    void Skip(const float* pIn, long lDelay, const float* pShifts, long lFrames);

private:
    void End(long lFrames);
    void Read(long lFrom, long lCount, long lDelay, const float* pShifts, float* pOut);

    CInterpolatedDelayLine m_Line;
    long m_lWrite = 0;
    float m_aWeight[3] = { 1.0f, 0.0f, 0.0f };
    CAlignedBuffer<float> m_vTap; // the block's samples as read, behind the last two of the block before
    CAlignedBuffer<float> m_vFed;
};
}
