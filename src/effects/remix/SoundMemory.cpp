/*
 * Records sound in one ring per channel and reads it back by frame number in the song's time, with
 * silence where nothing is known. A memory can begin with the past of another one: Write copies
 * that over in portions, and until this is done Read fetches the rest from the other memory, which
 * must stay alive so long.
 */
#include "effects/remix/SoundMemory.h"
#include "dsp/CubicInterpolation.h"
#include "dsp/FiniteSound.h"
#include "platform/Memory.h"
#include <cmath>

inline namespace vxdsp {

CSoundMemory::CSoundMemory(long lChannels, long lFrames) : m_lSize(lFrames)
{
    for (long c = 0; c < lChannels; ++c)
        m_vLines.emplace_back(size_t(lFrames));
}

void CSoundMemory::TickleMemory() const
{
    for (auto const& line : m_vLines)
        TickleMemoryRange(line.data(), line.size() * sizeof(float));
}

void CSoundMemory::Begin(long lNow)
{
    m_pBefore = nullptr;
    m_lFrom = m_lCopied = m_lBegan = m_lEnd = m_lHeard = lNow;
    m_lFull = kNever;
}

void CSoundMemory::Begin(long lNow, CSoundMemory const& before, long lFrom, bool bKeepsOwn)
{
    constexpr long kTolerance = 2; // frames between two ways to compute the same line
    // Taken before Begin resets the marks. While a copy is unfinished there is a gap in the own
    // sound, so it counts as empty.
    const long lOwnFrom = KnowsFrom(), lOwnTo = m_pBefore ? lOwnFrom : m_lEnd;
    Begin(lNow);
    m_pBefore = &before;
    m_lFrom = m_lCopied = std::min(std::max(lFrom, before.KnowsFrom()), lNow);
    // Own frames keep their place in the ring. With a start at 1000, own sound from 1001 to 5000
    // and now at 9000, only the frames from 5000 on are copied.
    if (bKeepsOwn && lOwnFrom <= m_lFrom + kTolerance && lOwnTo > m_lFrom + kTolerance) {
        m_lFrom = std::max(m_lFrom, lOwnFrom);
        m_lCopied = lOwnTo;
    }
    // Recording stops here, before the ring would overwrite the beginning.
    m_lFull = std::max(m_lFrom, lFrom) + m_lSize; // the beginning may be still to come
}

// Calls f(index in the ring, index of the first, count) for each stretch that lies in a row
template <class F> void CSoundMemory::ForEachStretch(long lFrom, long lFrames, F&& f) const
{
    // In a ring of 100, 30 frames from 90 on give 10 at index 90 and 20 at index 0. lFrom must not
    // be negative, or % gives a negative index.
    for (long lDone = 0, n; lDone < lFrames; lDone += n) {
        const long lAt = (lFrom + lDone) % m_lSize;
        n = std::min(lFrames - lDone, m_lSize - lAt);
        f(lAt, lDone, n);
    }
}

// The oldest sound first, because the other memory forgets it first
void CSoundMemory::CopyOld(long lFrames)
{
    m_lCopied = std::max(m_lCopied, KnowsFrom());
    const long n = std::min(lFrames, m_lBegan - m_lCopied);
    // All is copied: with the marks together, Read uses the own ring alone.
    if (n <= 0) {
        m_pBefore = nullptr;
        m_lCopied = m_lBegan;
        return;
    }
    for (size_t c = 0; c < m_vLines.size(); ++c)
        ForEachStretch(m_lCopied, n, [&](long lAt, long lDone, long lPart) {
            m_pBefore->Read(long(c), m_lCopied + lDone, lPart, m_vLines[c].data() + lAt);
        });
    m_lCopied += n;
}

void CSoundMemory::Write(float* const* ppSound, long lFrames)
{
    // Spreads the work: with blocks of 64, 48000 old frames take 24 calls at 2048 each.
    constexpr long kCatchesUp = 32; // times as fast as sound comes in
    if (m_pBefore)
        CopyOld(kCatchesUp * lFrames);
    const long n = std::min(lFrames, m_lFull - m_lEnd);
    for (size_t c = 0; c < m_vLines.size(); ++c)
        ForEachStretch(m_lEnd, n, [&](long lAt, long lDone, long lPart) {
            CopyFinite(ppSound[c] + lDone, m_vLines[c].data() + lAt, lPart);
        });
    m_lEnd += n;
    // Counts on when the ring is full and m_lEnd stands still.
    m_lHeard += lFrames;
}

void CSoundMemory::Read(long lChannel, long lFrom, long lFrames, float* pOut) const
{
    for (long lDone = 0, n; lDone < lFrames; lDone += n) {
        const long lAt = lFrom + lDone, lKnown = KnowsFrom();
        n = lFrames - lDone;
        if (lAt < lKnown || lAt >= m_lEnd) {
            if (lAt < lKnown)
                n = std::min(n, lKnown - lAt);
            std::fill_n(pOut + lDone, n, 0.0f);
        } else if (lAt >= m_lCopied && lAt < m_lBegan) {
            n = std::min(n, m_lBegan - lAt);
            m_pBefore->Read(lChannel, lAt, n, pOut + lDone);
        } else {
            // Own sound lies on both sides of the gap, so a stretch ends at m_lCopied or at
            // m_lEnd.
            n = std::min(n, (lAt < m_lCopied ? m_lCopied : m_lEnd) - lAt);
            float const* const pLine = m_vLines[lChannel].data();
            ForEachStretch(lAt, n, [&](long lRing, long lPart, long lCount) {
                std::copy_n(pLine + lRing, lCount, pOut + lDone + lPart);
            });
        }
    }
}

void CSoundMemory::ReadBetween(long lChannel, double const* pPositions, long lFrames, float* pOut) const
{
    float const* const pLine = m_vLines[lChannel].data();
    for (long i = 0; i < lFrames; ++i) {
        const double dFloor = std::floor(pPositions[i]);
        // Position 10.25 needs frames 9 to 12 and the fraction 0.25, so two frames after the floor
        // must have come in.
        const long lFirst = long(dFloor) - 1, lRing = lFirst % m_lSize;
        float a[4];
        float const* p = a;
        // Reads straight from the ring if the four frames lie in a row there; Read handles the
        // wrap, the other memory and silence.
        if (HasOwn(lFirst, lFirst + 4) && lRing + 4 <= m_lSize)
            p = pLine + lRing;
        else
            Read(lChannel, lFirst, 4, a);
        pOut[i] = Hermite(p[0], p[1], p[2], p[3], float(pPositions[i] - dFloor));
    }
}
}
