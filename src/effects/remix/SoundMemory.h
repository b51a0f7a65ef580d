#pragma once
#include "platform/AlignedBuffer.h"
#include <algorithm>
#include <limits>
#include <vector>

// What was heard, channel by channel. Frames are counted by the owner; what isn't known is silence. Beginning anew
// costs nothing, also when it takes over what another memory knows: that is copied in passing, and read there until
// then.
class CSoundMemory
{
public:
    CSoundMemory(long lChannels, long lFrames);

    void Begin(long lNow); // knows nothing
    // Knows from lFrom on what the other one knows, which has to go on remembering. It doesn't forget this beginning,
    // but what comes when it is full. bKeepsOwn: what it has heard itself since it last began stays as it is.
    void Begin(long lNow, CSoundMemory const& before, long lFrom, bool bKeepsOwn);
    void Write(float* const* ppSound, long lFrames);
    void Read(long lChannel, long lFrom, long lFrames, float* pOut) const;
    void ReadBetween(long lChannel, double const* pPositions, long lFrames, float* pOut) const;

    long KnowsFrom() const { return std::max(m_lFrom, m_lEnd - m_lSize); }
    long MissedUntil() const { return m_lHeard > m_lEnd || m_pBefore ? m_lHeard : 0; } // it was full, or too busy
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
    // From m_lCopied to m_lBegan only that one knows it
    long m_lFrom = 0, m_lCopied = 0, m_lBegan = 0, m_lEnd = 0, m_lFull = kNever;
    long m_lHeard = 0; // it came in until then, also what there was no room for
};
