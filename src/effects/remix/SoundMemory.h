#pragma once
#include "platform/AlignedBuffer.h"
#include <algorithm>
#include <limits>
#include <vector>

inline namespace vxdsp {

// Records sound, channel by channel. The owner counts the frames; unknown frames are silence. Beginning anew costs
// nothing, even when the memory takes over the sound of another one: this is copied little by little, and read from the
// other one until then.
class CSoundMemory
{
public:
    CSoundMemory(long lChannels, long lFrames);

    void Begin(long lNow); // begins empty
    // Takes over the sound that another memory knows from lFrom on; that one must not begin anew before this is copied.
    // When full, this memory keeps its beginning and ignores new sound. bKeepsOwn: if its own sound reaches
    // back to lFrom, that stays, and only the rest is copied.
    void Begin(long lNow, CSoundMemory const& before, long lFrom, bool bKeepsOwn);
    void Write(float* const* ppSound, long lFrames);
    void Read(long lChannel, long lFrom, long lFrames, float* pOut) const;
    void ReadBetween(long lChannel, double const* pPositions, long lFrames, float* pOut) const;

    long KnowsFrom() const { return std::max(m_lFrom, m_lEnd - m_lSize); }
    long MissedUntil() const { return m_lHeard > m_lEnd || m_pBefore ? m_lHeard : 0; } // it was full, or still copies
    long Size() const { return m_lSize; }
    void TickleMemory() const;

private:
    static constexpr long kNever = std::numeric_limits<long>::max();

    bool HasOwn(long lFrom, long lTo) const
    {
        return lFrom >= KnowsFrom() && (lFrom >= m_lBegan ? lTo <= m_lEnd : lTo <= m_lCopied);
    }
    template <class F> void ForEachStretch(long lFrom, long lFrames, F&& f) const;
    void CopyOld(long lFrames);

    long m_lSize;
    std::vector<CAlignedBuffer<float>> m_vLines;
    CSoundMemory const* m_pBefore = nullptr;
    // Only m_pBefore knows the frames from m_lCopied to m_lBegan
    long m_lFrom = 0, m_lCopied = 0, m_lBegan = 0, m_lEnd = 0, m_lFull = kNever;
    long m_lHeard = 0; // end of all sound that came in, even if there was no room for it
};
}
