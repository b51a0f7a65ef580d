#pragma once
#include "platform/AlignedBuffer.h"
#include "platform/Memory.h"
#include <algorithm>
#include <bit>

inline namespace vxdsp {

// Reverbs fade from one plan, their lengths and gains, to the next. This is the new plan's share, frame by frame.
template <class T> struct TPlanShare
{
    T m_From = T(1), m_Step = T(0);
    bool Moves() const { return m_Step != T(0); }
    T At(long i) const { return m_From + m_Step * T(int(i)); } // several ints convert at once, but no longs
    T Mix(T old, T now, long i) const { return old + At(i) * (now - old); }
    TPlanShare From(long i) const { return { At(i), m_Step }; }
};

// Counts the frames of a fade from one plan to the next
class CPlanFade
{
public:
    void SetLength(long lFrames) { m_lLength = lFrames; }
    void Start() { m_lLeft = m_lLength; }
    void Stop() { m_lLeft = 0; }
    bool Moves() const { return m_lLeft > 0; }
    long Next(long lFrames) const { return Moves() ? std::min(lFrames, m_lLeft) : lFrames; } // up to the fade's end
    template <class T> TPlanShare<T> Share() const
    {
        return Moves() ? TPlanShare<T>{ T(1) - T(m_lLeft) / T(m_lLength), T(1) / T(m_lLength) } : TPlanShare<T>{};
    }
    bool Advance(long lFrames) // true: the fade has just ended
    {
        return Moves() && (m_lLeft -= lFrames) == 0;
    }

private:
    long m_lLength = 1, m_lLeft = 0;
};

// A delay line whose length is chosen when it is read. All lines of a reverb count frames with one clock, uNow. To
// clear a line, Begin only remembers the time: reads from before it find silence. The ring's first frames are repeated
// behind its end, so that the frames of a call always lie in a row, and new ones in a row with the last 2 * kMaxFrames.
template <class T> class CReverbLine
{
public:
    static constexpr long kMaxFrames = 64; // of one call

    // Lines of equal size need different shifts: otherwise they would compete for the same lines of the cache
    void Allocate(long lMaxDelay, size_t uShift = 0)
    {
        m_uSize = std::max(std::bit_ceil(size_t(lMaxDelay + kMaxFrames)), size_t(4 * kMaxFrames));
        m_Ring.Allocate(m_uSize + kRepeated + size_t(kRow));
        m_uShift = uShift * 272;
    }
    long MaxDelay() const { return long(m_uSize) - kMaxFrames; }
    void Begin(size_t uNow)
    {
        m_uBegin = uNow;
        for (long l = kRow; l > 0; l -= kMaxFrames) // a read may start before the line's beginning and reach past it
            Write(uNow - size_t(l), m_Ring.data() + m_uSize + kRepeated, kMaxFrames);
    }
    void TickleMemory() const { TickleMemoryRange(m_Ring.data(), m_Ring.size() * sizeof(T)); }

    void Write(size_t uNow, const T* pIn, long lFrames)
    {
        Fill(uNow, lFrames, [=](T* p) { std::copy_n(pIn, lFrames, p); });
    }
    // The same without a copy: fill(p) puts the frames where they belong
    template <class F> void Fill(size_t uNow, long lFrames, F&& fill)
    {
        const size_t u = Place(uNow), uEnd = u + size_t(lFrames);
        T* const p = m_Ring.data();
        fill(p + u);
        for (long i = 0; i < kMaxFrames; i += 64 / long(sizeof(T))) // next frames: not in the cache yet
            __builtin_prefetch(p + uEnd + i, 1);
        if (uEnd > m_uSize)
            Repeat(std::max(u, m_uSize), uEnd);
    }
    // The frames from lDelay before uNow on, 2 * kMaxFrames at most
    const T* Read(size_t uNow, long lDelay) const
    {
        return m_Ring.data() + (HasBegun(uNow, lDelay) ? Index(uNow - size_t(lDelay)) : m_uSize + kRepeated);
    }
    // The same for a short delay that also reads frames which Fill is writing at uNow: these follow in a row
    const T* ReadInRow(size_t uNow, long lDelay) const
    {
        const long l = long(Place(uNow)) - lDelay;
        return l < 0 || !HasBegun(uNow, lDelay) ? Read(uNow, lDelay) : m_Ring.data() + l;
    }
    // While the delay fades from lOld to lNew. Here kMaxFrames + 1 frames are allowed, too.
    const T* Read(size_t uNow, long lOld, long lNew, const TPlanShare<T>& share, T* pScratch, long lFrames) const
    {
        const T* const pNew = Read(uNow, lNew);
        if (lOld == lNew || !share.Moves())
            return pNew;
        const T* const pOld = Read(uNow, lOld);
        for (long i = 0; i < lFrames; ++i)
            pScratch[i] = share.Mix(pOld[i], pNew[i], i);
        return pScratch;
    }

private:
    static constexpr long kRow = 2 * kMaxFrames;
    static constexpr size_t kRepeated = kRow + kMaxFrames;
    [[gnu::noinline]] void Repeat(size_t uFrom, size_t uEnd) // copies frames written behind the ring's end to its start
    {
        T* const p = m_Ring.data();
        std::copy(p + uFrom, p + uEnd, p + uFrom - m_uSize);
    }
    bool HasBegun(size_t uNow, long lDelay) const { return lDelay <= long(uNow - m_uBegin) + kRow; }
    size_t Index(size_t u) const { return (u + m_uShift) & (m_uSize - 1); }
    size_t Place(size_t uNow) const // index at which new frames are written
    {
        const size_t u = Index(uNow);
        return u < size_t(kRow) ? m_uSize + u : u;
    }

    CAlignedBuffer<T> m_Ring; // followed by its repeated first frames, and by silence
    size_t m_uSize = 0, m_uBegin = 0, m_uShift = 0;
};

// An allpass whose delay and gain may fade to new ones. pOut may be pIn.
template <class T>
void RunAllpass(CReverbLine<T>& line, size_t uNow, long lOld, long lNew, T oldGain, T newGain,
                const TPlanShare<T>& share, const T* pIn, T* pOut, long lFrames)
{
    const bool bGlides = oldGain != newGain && share.Moves();
    const long lStep = std::min({ lOld, lNew, CReverbLine<T>::kMaxFrames });
    for (long lDone = 0, n; lDone < lFrames; lDone += n) {
        n = std::min(lFrames - lDone, lStep);
        T aScratch[CReverbLine<T>::kMaxFrames], aNew[CReverbLine<T>::kMaxFrames];
        const T* const pOld = line.Read(uNow + size_t(lDone), lOld, lNew, share.From(lDone), aScratch, n);
        for (long i = 0; i < n; ++i) {
            const T gain = bGlides ? share.Mix(oldGain, newGain, lDone + i) : newGain;
            const T in = pIn[lDone + i], out = pOld[i] - gain * in;
            aNew[i] = in + gain * out;
            pOut[lDone + i] = out;
        }
        line.Write(uNow + size_t(lDone), aNew, n);
    }
}

template <class T>
void RunAllpass(CReverbLine<T>& line, size_t uNow, long lOld, long lNew, T gain, const TPlanShare<T>& share,
                const T* pIn, T* pOut, long lFrames)
{
    RunAllpass(line, uNow, lOld, lNew, gain, gain, share, pIn, pOut, lFrames);
}

// What happens to a line from one plan to the next
enum class EPart { Stays, Comes, Leaves };
inline EPart PartOf(long lIndex, long lOldCount, long lNewCount)
{
    return lIndex >= lOldCount ? EPart::Comes : lIndex >= lNewCount ? EPart::Leaves : EPart::Stays;
}

// The same in place, up to kMaxFrames, for an allpass that a new plan may add or remove. The input of a new one fades
// in, because a sudden start would come out as a click.
template <class T>
void RunAllpass(EPart ePart, CReverbLine<T>& line, size_t uNow, long lOld, long lNew, T oldGain, T newGain,
                const TPlanShare<T>& share, T* pInOut, long lFrames)
{
    if (ePart == EPart::Stays)
        return RunAllpass(line, uNow, lOld, lNew, oldGain, newGain, share, pInOut, pInOut, lFrames);
    T aPassed[CReverbLine<T>::kMaxFrames] = {};
    if (ePart == EPart::Comes) {
        for (long i = 0; i < lFrames; ++i)
            aPassed[i] = share.At(i) * pInOut[i];
        RunAllpass(line, uNow, lNew, lNew, newGain, share, aPassed, aPassed, lFrames);
        for (long i = 0; i < lFrames; ++i)
            pInOut[i] += aPassed[i] - share.At(i) * pInOut[i];
    } else {
        RunAllpass(line, uNow, lOld, lOld, oldGain, share, pInOut, aPassed, lFrames);
        for (long i = 0; i < lFrames; ++i)
            pInOut[i] = share.Mix(aPassed[i], pInOut[i], i);
    }
}
}
