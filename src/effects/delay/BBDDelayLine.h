#pragma once
#include "platform/AlignedBuffer.h"

inline namespace vxdsp {

// A chain of buckets that hand their charge on with every tick of a clock, whatever the sample rate is. What leaves the
// chain is held until the next tick: a staircase, whose steps are band-limited. A faster clock plays what the chain
// holds faster and higher, as a tape does.
class CBBDDelayLine
{
public:
    static constexpr long kMaxBuckets = 8192, kMaxFrames = 512;

    CBBDDelayLine();
    void SetBuckets(long lBuckets); // the buckets keep their sound, which spreads over added ones
    long Buckets() const { return m_lBuckets; }
    void Reset();

    // Read takes what leaves the chain, Write then gives it the input of the same frames, in which it must not tick
    // more often than it has buckets. pSteps: ticks per frame. Reading is 3 frames late, writing 1.
    void Read(const float* pSteps, float* pOut, long lFrames);
    void Write(const float* pIn, long lFrames);

private:
    static constexpr long kTaps = 8, kPhases = 129;
    const float* m_pSteps; // by phase: what makes a jump at tap 3 band-limited when it is added

    static constexpr long kFade = 256; // ticks from one length to the next

    // All buckets are written in turn; the sound is read m_lBuckets ticks after it was written
    long m_lBuckets = kMaxBuckets, m_lOldBuckets = kMaxBuckets, m_lFading = 0, m_lNext = 0;
    CAlignedBuffer<float> m_Buckets, m_Ticks; // m_Ticks: when the current block's ticks come, in frames
    long m_lTicks = 0;
    float m_fPhase = 0.0f, m_fHeld = 0.0f;
    float m_aTail[kTaps] = {}; // of the band-limited steps, for the next block
    float m_aBefore[3] = {};   // the last samples that were written
};
}
