#pragma once
#include "effects/reverb/network/ReverbLine.h"

inline namespace vxdsp {

// A delay that plays each moment of the sound exactly once, however its length changes. The length counts when sound is
// written, so sound that is already in the line keeps its time. After a change to a shorter delay old and new sound
// overlap, after one to a longer delay there is a pause.
class CPreDelay
{
public:
    void Allocate(long lMaxDelay, long lMaxFrames) { m_Ring.Allocate(std::bit_ceil(size_t(lMaxDelay + lMaxFrames))); }
    void TickleMemory() const { TickleMemoryRange(m_Ring.data(), m_Ring.size() * sizeof(float)); }
    void Reset()
    {
        Visit(0, m_lWaiting, [](float* p, long, long n) { std::fill_n(p, n, 0.0f); });
        m_lWaiting = 0;
    }

    // Fades from delay lOld to lNew; pOut may be pIn
    void Process(const float* pIn, float* pOut, long lOld, long lNew, const TPlanShare<float>& share, long lFrames)
    {
        if (lOld == lNew || !share.Moves()) {
            Put(lNew, lFrames, [=](long i) { return pIn[i]; });
        } else {
            Put(lOld, lFrames, [&](long i) { return pIn[i] * (1.0f - share.At(i)); });
            Put(lNew, lFrames, [&](long i) { return pIn[i] * share.At(i); });
        }
        Visit(0, lFrames, [=](float* p, long lDone, long n) {
            std::copy_n(p, n, pOut + lDone);
            std::fill_n(p, n, 0.0f);
        });
        m_uNow += size_t(lFrames);
        m_lWaiting -= lFrames;
    }

private:
    template <class F> void Put(long lDelay, long lFrames, F&& sound)
    {
        m_lWaiting = std::max(m_lWaiting, lDelay + lFrames);
        Visit(lDelay, lFrames, [&](float* p, long lDone, long n) {
            for (long i = 0; i < n; ++i)
                p[i] += sound(lDone + i);
        });
    }
    template <class F> void Visit(long lDelay, long lFrames, F&& visit) // in two calls if the ring ends on the way
    {
        for (long lDone = 0, n; lDone < lFrames; lDone += n) {
            const size_t u = (m_uNow + size_t(lDelay + lDone)) & (m_Ring.size() - 1);
            n = std::min(lFrames - lDone, long(m_Ring.size() - u));
            visit(m_Ring.data() + u, lDone, n);
        }
    }

    CAlignedBuffer<float> m_Ring; // zeros, except the m_lWaiting frames from now on
    size_t m_uNow = 0;
    long m_lWaiting = 0;
};
}
