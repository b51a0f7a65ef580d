#pragma once
#include "loops/RAMPlayer.h"
#include "platform/ObjectHandOver.h"
#include <atomic>
#include <memory>
#include <vector>

inline namespace vxdsp {

// A window of a sound around one position, in memory
class CachedAudio
{
public:
    CachedAudio(CAudioFileIO& io, long long llKey, long long llPreroll, long long llLength)
        : m_Range{ llKey - llPreroll, llLength }, m_Copy(io, m_Range), m_llKey(llKey)
    {}
    bool operator<(CachedAudio const& other) const { return m_llKey < other.m_llKey; }
    bool operator==(long long llKey) const { return m_llKey == llKey; }
    bool IsCached(Range<long long> const& range) const { return m_Copy.numFrames() > 0 && m_Range.Holds(range); }
    bool Read(float** ppTo, unsigned uChannels, unsigned uStart, unsigned uFrames)
    {
        return ppTo && m_Copy.read(ppTo, uChannels, uStart - unsigned(m_Range.start), uFrames);
    }
    void TickleMemory() const { m_Copy.TickleMemory(); }
    Range<long long> const& GetRange() const { return m_Range; }

private:
    Range<long long> m_Range;
    CRAMPlayer m_Copy;
    long long m_llKey;
};

// Stands between an engine and the stream from disk. The sound around the markers is in memory, so that a jump there
// sounds at once; the stream is still told of every read, and catches up.
class CMarkerCacheAudioProvider : public CAudioDataProvider
{
public:
    // For the thread that opens files. Streams belong to the caller; a new one is used after commitDiscStream.
    void setDiscStream(CAudioDataProvider* pStream) { m_pPending = pStream; }
    void commitDiscStream() { m_pCurrent = m_pPending.load(std::memory_order_acquire); } // the audio thread
    void setLoopInfinitely(bool bLoop) { m_bLoop = bLoop; }
    void UpdateCache(CFileRef const& file, std::vector<long long> const& vPositions); // keeps exactly these
    void ClearCache();
    void TickleMemory() const;

    unsigned numFrames() const override { return Any() ? Any()->numFrames() : 0; }
    double samplerate() const override { return Any() ? Any()->samplerate() : 0.0; }
    unsigned numChannels() const override { return Any() ? Any()->numChannels() : 0; }
    using CAudioDataProvider::read;
    // bAhead: the sound isn't to be heard yet. Such reads may come from any thread and go to the newest stream
    // directly.
    bool read(float** ppTo, unsigned uChannels, unsigned uStart, unsigned uFrames, bool bReverse, bool bAhead,
              unsigned*) override;

private:
    using TWindows = std::vector<std::shared_ptr<CachedAudio>>;
    CAudioDataProvider* Any() const { return m_pCurrent ? m_pCurrent.load() : m_pPending.load(); }
    void ReadPiece(CAudioDataProvider& stream, TWindows const* pWindows, float** ppTo, unsigned uChannels,
                   unsigned uStart, unsigned uFrames, bool bReverse, bool bAhead);
    void Publish() { m_HandOver.Publish(std::make_unique<const TWindows>(m_vWindows)); }

    std::atomic<CAudioDataProvider*> m_pCurrent{ nullptr }, m_pPending{ nullptr };
    std::atomic<bool> m_bLoop{ true };
    TWindows m_vWindows; // by position
    TObjectHandOver<TWindows> m_HandOver;
};
}
