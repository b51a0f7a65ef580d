#pragma once
#include "dsp/blocks/LazyClearBuffer.h"
#include <cstdint>

inline namespace vxdsp {

// For memories with feedback: NaN, infinite and huge samples become 0, since they would go round for ever
inline float KeptSample(float f) { return -1e15f < f && f < 1e15f ? f : 0.0f; }

// For feedback loops whose gain may exceed 1: clips at fBound, 18 dB above full scale, where no normal sound is
// touched. NaN becomes 0.
inline float BoundedSample(float f, float fBound = 8.0f)
{
    return f > -fBound ? (f < fBound ? f : fBound) : (f == f ? -fBound : 0.0f);
}

// A ring of samples that its owner writes, reads and steps through. Positions are counters that may be negative or run
// past the end: every access folds them into the ring. Nothing keeps the reader behind the writer. However long the
// line is, emptying it takes no time.
class CDelayLine
{
public:
    // The ring's size is the next power of two from lMaxLength on, or from lDelay + 1 if that is larger, so that a
    // sample may be written before it is read. Feedback loops rely on this size: with a delay of 0 and reading before
    // writing, a sample comes back after a whole ring.
    CDelayLine(long lMaxLength, long lDelay);

    // Gives the ring exactly the size uSize, a power of two. If it grows, samples before uSplit stay where they are and
    // the others keep their distance from the end; otherwise, or with uSplit 0, it is silent.
    void Allocate(unsigned long uSize, unsigned long uSplit);
    void Reset();                            // silence; the read position is again m_lDelay behind the write position
    void SetDelayTimeInSamples(long lDelay); // also empties the line
    void Clear() { m_Ring.Clear(); }
    void TickleMemory() const;

    float ReadSample()
    {
        const float f = ReadSampleAtPosition(m_lRead);
        MoveReadPosition(1);
        return f;
    }
    float ReadSampleAtPosition(long lPosition) { return *m_Ring.Use(size_t(lPosition) & m_uMask, 1); }
    void Read(float* pOut, long lCount)
    {
        ReadAtPosition(m_lRead, pOut, lCount);
        MoveReadPosition(lCount);
    }
    void ReadAtPosition(long lPosition, float* pOut, long lCount);
    void WriteSample(float f)
    {
        WriteSampleAtPosition(m_lWrite, f);
        MoveWritePosition(1);
    }
    void WriteSampleAtPosition(long lPosition, float f) { *m_Ring.Use(size_t(lPosition) & m_uMask, 1) = f; }
    void Write(const float* pIn, long lCount)
    {
        WriteAtPosition(m_lWrite, pIn, lCount);
        MoveWritePosition(lCount);
    }
    void WriteAtPosition(long lPosition, const float* pIn, long lCount);

    void MoveReadPosition(long lCount) { m_lRead = MovePosition(m_lRead, lCount); }
    void MoveWritePosition(long lCount) { m_lWrite = MovePosition(m_lWrite, lCount); }
    long MovePosition(long lPosition, long lCount) const
    {
        const long l = lPosition + lCount;
        return l < Size() ? l : l & long(m_uMask);
    }
    // Calls f(samples, index of the first, count) for the stretches that lie together in the ring
    template <class F> void ForEachStretch(long lPosition, long lCount, F&& f)
    {
        for (long lDone = 0; lDone < lCount;) {
            const size_t uFrom = size_t(lPosition + lDone) & m_uMask;
            const long lPart = lCount - lDone < Size() - long(uFrom) ? lCount - lDone : Size() - long(uFrom);
            f(m_Ring.Use(uFrom, size_t(lPart)), lDone, lPart);
            lDone += lPart;
        }
    }
    long NumUnreadSamples() const
    {
        const long l = m_lWrite - m_lRead;
        return l < 0 ? l + Size() : l;
    }
    long GetReadPosition() const { return m_lRead; }
    long GetWritePosition() const { return m_lWrite; }
    long Size() const { return long(m_uMask + 1); }

protected:
    explicit CDelayLine(long lLength); // the next power of two

    // Copies of the first samples behind the last one: 8 outputs are interpolated at once, each from up to 6 samples
    static constexpr size_t kGuard = 8 + 4;

    CLazyClearBuffer m_Ring;
    size_t m_uMask;
    long m_lDelay = 0, m_lRead = 0, m_lWrite = 0;
};

// Adds reads between the samples
class CInterpolatedDelayLine : public CDelayLine
{
public:
    // kSixPoints interpolates between 3 samples on either side, the others between up to 2. Only kSixPoints keeps the
    // treble of a sound whose read position moves.
    enum : int { kLinear, kQuadratic, kHermite, kSixPoints };

    explicit CInterpolatedDelayLine(long lLength) : CDelayLine(lLength) {} // a ring of the next power of two

    float ReadInterpolatedSampleAtPosition(float fPosition) { return ReadBetween(0, fPosition); }
    void ReadInterpolatedAtPosition(float const* pPositions, float* pOut, long lCount);
    // Reads at lPosition + fShift. With the whole part apart the fraction stays exact however long the line is.
    float ReadBetween(long lPosition, float fShift);
    // pOut[i]: the sound at lPosition + i + fScale * pShifts[i]
    void ReadMoving(long lPosition, float const* pShifts, float fScale, float* pOut, long lCount);

    // pOut[i]: the sound pDelays[i] samples before lPosition + i, interpolated as well as possible: from six points, or
    // from fewer near the newest sample, which lies at lPosition + i + lAhead. All kinds agree at whole samples, so
    // that a sweep goes from one to the other without a step. pDelays: -lAhead or more.
    void ReadDelayed(long lPosition, long lAhead, float const* pDelays, float* pOut, long lCount);

    int m_iInterpolation = kLinear;

private:
    template <class T> float Between(T interpolate, long lPosition, float fShift) const;
    template <class F> void ClearOld(long lPosition, F&& shift, long lCount);
    template <class F> void ReadBlock(long lPosition, F&& shift, float* pOut, long lCount);
};
}
