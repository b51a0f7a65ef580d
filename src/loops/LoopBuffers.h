#pragma once
#include "platform/AlignedBuffer.h"
#include "platform/Shared.h"
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

inline namespace vxdsp {

// Memory for recorded sound, in blocks that several streams may share. The audio thread takes blocks and gives them
// back without waiting; other threads add memory, and may take blocks for sounds of their own. The memory only grows.
class CLoopBuffers
{
public:
    static constexpr long kFrames = 32768, kBucket = 128, kBuckets = kFrames / kBucket, kMaxChannels = 2;

    struct LoopBuffer
    {
        std::atomic<int32_t> m_iOwners{ 0 };
        std::atomic<uint32_t> m_uNextFree{ 0 };
        uint32_t m_uNumber = 0; // from 1 on
        CLoopBuffers* m_pPool = nullptr;
        float* m_apChannels[kMaxChannels] = {};
        TShared<float> m_afMin[kBuckets], m_afMax[kBuckets]; // of all channels

        void MeasureBuckets(long lFrom, long lFrames);
    };

    CLoopBuffers(long lChannels, long lBlocksPerBatch); // with the first batch
    ~CLoopBuffers();
    CLoopBuffers(const CLoopBuffers&) = delete;
    CLoopBuffers& operator=(const CLoopBuffers&) = delete;

    // Not for the audio thread: adds memory until lFrames are free. False: there isn't enough.
    bool AllocateMoreBuffersIfNeccesary(long lFrames);
    LoopBuffer* GetABuffer(LoopBuffer const* pCopyOf = nullptr); // silent, or a copy; null when none is free
    static void Release(LoopBuffer* pBlock);                     // by one of its owners
    long GetNumChannels() const { return m_lChannels; }

private:
    struct TBatch
    {
        std::vector<LoopBuffer> m_vBlocks;
        CAlignedBuffer<float> m_Samples;
    };
    static constexpr long kMaxBatches = 511;
    bool AllocateSomeBuffers();
    void Free(LoopBuffer& block);

    const long m_lChannels, m_lBlocksPerBatch;
    std::mutex m_AllocateMutex;
    std::atomic<TBatch*> m_apBatches[kMaxBatches] = {};
    long m_lBatches = 0;
    // The number of the newest free block, and above it a count of changes, by which a thread that takes the block
    // notices that others have taken or freed blocks meanwhile
    std::atomic<uint64_t> m_uFree{ 0 };
    std::atomic<long> m_lFree{ 0 };
};

// Sound of any length. A copy shares the blocks; a shared block is copied before it is written to. One thread at a time
// changes a stream, others may draw it.
class CLoopStream
{
public:
    static constexpr long kMaxBlocks = 4096, kMaxFrames = kMaxBlocks * CLoopBuffers::kFrames;

    CLoopStream() = default;
    explicit CLoopStream(CLoopBuffers& pool) : m_pPool(&pool) {}
    CLoopStream(const CLoopStream& other) { *this = other; }
    CLoopStream& operator=(const CLoopStream& other);
    ~CLoopStream() { Clear(); }

    void Clear() { Truncate(0); }
    void Truncate(long lFrames); // gives back the blocks after lFrames
    void Exchange(CLoopStream& other);
    bool IsEmpty() const { return m_lBlocks == 0; }
    // What was never written, also before the start, is silence
    void Read(long lPosition, float* const* ppTo, long lFrames) const;
    bool Write(long lPosition, float const* const* ppFrom, long lFrames); // false: some or all is lost
    // Widens fMin and fMax by the samples between two frames, in whole buckets
    void WidenRange(long lFrom, long lTo, float& fMin, float& fMax) const;

private:
    using LoopBuffer = CLoopBuffers::LoopBuffer;
    void Put(long i, LoopBuffer* pBlock) { m_apBlocks[i].store(pBlock, std::memory_order_release); }
    LoopBuffer* At(long i) const { return m_apBlocks[i].load(std::memory_order_acquire); }
    LoopBuffer* Own(long i); // a block of its own to write into

    CLoopBuffers* m_pPool = nullptr;
    TShared<long> m_lBlocks{ 0 };
    std::atomic<LoopBuffer*> m_apBlocks[kMaxBlocks] = {}; // null: silence
};
}
