/*
 * Keeps audio in blocks of equal size, which streams share until one of them writes. A pool
 * allocates the blocks in batches and hands them out from a lock-free list; a stream is a row of
 * pointers to them, where a null pointer means silence. Copying a stream only counts one more
 * owner per block, and Write() gets a private copy of a shared block through Own(). Each block
 * also keeps minima and maxima of short buckets, so that its range can be found without reading
 * samples.
 */
#include "loops/LoopBuffers.h"
#include "platform/SystemServices.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <new>

inline namespace vxdsp {

// Measures each touched bucket in full, even if only a part of it was written. The range begins at
// 0 and so always includes silence.
void CLoopBuffers::LoopBuffer::MeasureBuckets(long lFrom, long lFrames)
{
    for (long b = lFrom / kBucket; b <= (lFrom + lFrames - 1) / kBucket; ++b) {
        float fMin = 0.0f, fMax = 0.0f;
        for (float const* p : m_apChannels)
            if (p) {
                fMin = std::min(fMin, Vec::MinValue(p + b * kBucket, kBucket));
                fMax = std::max(fMax, Vec::MaxValue(p + b * kBucket, kBucket));
            }
        m_afMin[b] = fMin;
        m_afMax[b] = fMax;
    }
}

// Throws if not even the first batch can be had, so a finished pool has blocks.
CLoopBuffers::CLoopBuffers(long lChannels, long lBlocksPerBatch)
    : m_lChannels(std::clamp(lChannels, 1L, kMaxChannels)), m_lBlocksPerBatch(lBlocksPerBatch)
{
    if (!AllocateSomeBuffers())
        throw std::bad_alloc();
}

// Streams must have released their blocks before, because releasing one later would touch deleted
// memory.
CLoopBuffers::~CLoopBuffers()
{
    for (auto& pBatch : m_apBatches)
        delete pBatch.load();
}

// The memory is written to here, so that the audio thread is never the first to touch a page
bool CLoopBuffers::AllocateSomeBuffers()
{
    const size_t uBlocks = size_t(m_lBlocksPerBatch), uSamples = uBlocks * size_t(m_lChannels * kFrames);
    if (m_lBatches == kMaxBatches || !HVHardwareUtilities_HasEnoughMemoryFor(uSamples * sizeof(float)))
        return false;
    // All memory is obtained before the pool is changed, so a failure leaves it as it was.
    std::unique_ptr<TBatch> pBatch;
    try {
        pBatch = std::make_unique<TBatch>();
        pBatch->m_vBlocks = std::vector<LoopBuffer>(uBlocks);
        pBatch->m_Samples.Allocate(uSamples);
    } catch (std::bad_alloc const&) {
        return false;
    }
    TBatch& batch = *pBatch;
    // Must come before the first Free(): from then on another thread may take a block and look up
    // its batch here.
    m_apBatches[m_lBatches].store(pBatch.release(), std::memory_order_release);
    for (size_t i = 0; i < uBlocks; ++i) {
        LoopBuffer& block = batch.m_vBlocks[i];
        // Numbers begin at 1, because 0 ends the free list. With 16 blocks per batch, block 3 of
        // batch 2 is number 36; GetABuffer() finds it again by 35 / 16 = 2 and 35 % 16 = 3.
        block.m_uNumber = uint32_t(m_lBatches * m_lBlocksPerBatch + long(i) + 1);
        block.m_pPool = this;
        for (long c = 0; c < m_lChannels; ++c)
            block.m_apChannels[c] = batch.m_Samples.data() + (long(i) * m_lChannels + c) * kFrames;
        Free(block);
    }
    ++m_lBatches;
    return true;
}

// Doesn't reserve anything: other threads may take the blocks before the caller does. On failure,
// batches added so far stay in the pool.
bool CLoopBuffers::AllocateMoreBuffersIfNeccesary(long lFrames)
{
    if (m_lFree * kFrames >= lFrames)
        return true;
    const std::lock_guard<std::mutex> lock(m_AllocateMutex);
    // Counts again under the lock, because another thread may have added a batch while this one
    // waited.
    while (m_lFree * kFrames < lFrames)
        if (!AllocateSomeBuffers())
            return false;
    return true;
}

static constexpr uint64_t kOneChange = uint64_t(1) << 32;
// The low half of the head is the number of the first free block, the high half counts changes.
// Change 5 with block 9 becomes change 6 with block 12. Without the count, a thread could find the
// same first block again after others had taken and returned it, and install an outdated
// successor.
static uint64_t NextHead(uint64_t uHead, uint32_t uBlock) { return (uHead & ~(kOneChange - 1)) + kOneChange + uBlock; }

void CLoopBuffers::Free(LoopBuffer& block)
{
    uint64_t uHead = m_uFree.load(std::memory_order_relaxed);
    do {
        // Inside the loop because a failed exchange loads a new head, to which the block must then
        // be linked.
        block.m_uNextFree.store(uint32_t(uHead), std::memory_order_relaxed);
    } while (!m_uFree.compare_exchange_weak(uHead, NextHead(uHead, block.m_uNumber), std::memory_order_release,
                                            std::memory_order_relaxed));
    ++m_lFree;
}

// Never allocates; answers null if the list is empty. The new block has one owner and holds a copy
// or silence. The caller must keep pCopyOf owned meanwhile.
CLoopBuffers::LoopBuffer* CLoopBuffers::GetABuffer(LoopBuffer const* pCopyOf)
{
    uint64_t uHead = m_uFree.load(std::memory_order_acquire);
    LoopBuffer* pBlock;
    do {
        const long lIndex = long(uint32_t(uHead)) - 1;
        if (lIndex < 0)
            return nullptr;
        // Another thread may take this block before its successor is read. The memory stays valid,
        // and the exchange then fails because the head has changed.
        pBlock = &m_apBatches[lIndex / m_lBlocksPerBatch]
                      .load(std::memory_order_acquire)
                      ->m_vBlocks[lIndex % m_lBlocksPerBatch];
    } while (!m_uFree.compare_exchange_weak(uHead, NextHead(uHead, pBlock->m_uNextFree.load(std::memory_order_relaxed)),
                                            std::memory_order_acquire));
    --m_lFree;
    pBlock->m_iOwners.store(1, std::memory_order_relaxed);
    for (long c = 0; c < m_lChannels; ++c)
        if (pCopyOf)
            Vec::Copy(pCopyOf->m_apChannels[c], pBlock->m_apChannels[c], kFrames);
        else
            Vec::Clear(pBlock->m_apChannels[c], kFrames);
    for (long b = 0; b < kBuckets; ++b) {
        pBlock->m_afMin[b] = pCopyOf ? pCopyOf->m_afMin[b].Get() : 0.0f;
        pBlock->m_afMax[b] = pCopyOf ? pCopyOf->m_afMax[b].Get() : 0.0f;
    }
    return pBlock;
}

// The value before the subtraction is 1 for the last owner, who returns the block to its pool. The
// memory order lets it see what the other owners did before.
void CLoopBuffers::Release(LoopBuffer* pBlock)
{
    if (pBlock && pBlock->m_iOwners.fetch_sub(1, std::memory_order_acq_rel) == 1)
        pBlock->m_pPool->Free(*pBlock);
}

// Takes each new block before it releases the old one, because others may draw the stream meanwhile
CLoopStream& CLoopStream::operator=(const CLoopStream& other)
{
    if (this == &other)
        return *this;
    const long lNew = other.m_lBlocks;
    for (long i = 0; i < lNew; ++i) {
        LoopBuffer *const pNew = other.At(i), *const pOld = At(i);
        // Already shared by both streams, so the number of owners stays right.
        if (pNew == pOld)
            continue;
        if (pNew)
            pNew->m_iOwners.fetch_add(1, std::memory_order_relaxed);
        Put(i, pNew);
        CLoopBuffers::Release(pOld);
    }
    Truncate(lNew * CLoopBuffers::kFrames);
    // Truncate() can only shorten; a stream that grew gets its length here, once its pointers are
    // in place.
    m_lBlocks = lNew;
    m_pPool = other.m_pPool;
    return *this;
}

// Rounds up: one frame more than a block keeps two blocks, 0 keeps none. Frames behind lFrames in
// the last block stay as they are.
void CLoopStream::Truncate(long lFrames)
{
    const long lKeep = (lFrames + CLoopBuffers::kFrames - 1) / CLoopBuffers::kFrames;
    for (long i = m_lBlocks; i-- > lKeep;) {
        LoopBuffer* const pOld = At(i);
        Put(i, nullptr);
        CLoopBuffers::Release(pOld);
    }
    m_lBlocks = std::min(m_lBlocks.Get(), lKeep);
}

// Each block only changes streams, so no owner is counted. Going up to the longer length also
// moves the null pointers behind the shorter one.
void CLoopStream::Exchange(CLoopStream& other)
{
    const long lBlocks = m_lBlocks, lOthers = other.m_lBlocks;
    for (long i = 0; i < std::max(lBlocks, lOthers); ++i) {
        LoopBuffer* const p = At(i);
        Put(i, other.At(i));
        other.Put(i, p);
    }
    m_lBlocks = lOthers;
    other.m_lBlocks = lBlocks;
    std::swap(m_pPool, other.m_pPool);
}

// Calls act(block's index, frame in it, frame of the request, how many) for each block that the request touches
template <class F> static void ForEachPart(long lPosition, long lFrames, F&& act)
{
    // With blocks of 1000 frames, 1500 frames from 2800 give three parts: 200 in block 2, 1000 in
    // block 3 and 300 in block 4.
    for (long lDone = 0, n; lDone < lFrames; lDone += n) {
        const long lFrom = (lPosition + lDone) % CLoopBuffers::kFrames;
        n = std::min(lFrames - lDone, CLoopBuffers::kFrames - lFrom);
        act((lPosition + lDone) / CLoopBuffers::kFrames, lFrom, lDone, n);
    }
}

void CLoopStream::Read(long lPosition, float* const* ppTo, long lFrames) const
{
    // What lies before the stream's start is silent: at position -100, a request for 256 frames
    // gets 100 of silence and 156 from frame 0.
    const long lChannels = m_pPool->GetNumChannels(), lBefore = std::clamp(-lPosition, 0L, lFrames);
    for (long c = 0; c < lChannels; ++c)
        Vec::Clear(ppTo[c], Vec::TLen(lBefore));
    ForEachPart(lPosition + lBefore, lFrames - lBefore, [&](long i, long lFrom, long lDone, long n) {
        LoopBuffer const* const pBlock = i < m_lBlocks ? At(i) : nullptr;
        for (long c = 0; c < lChannels; ++c) {
            float* const pTo = ppTo[c] + lBefore + lDone;
            pBlock ? Vec::Copy(pBlock->m_apChannels[c] + lFrom, pTo, Vec::TLen(n)) : Vec::Clear(pTo, Vec::TLen(n));
        }
    });
}

// Makes block i writable. A sole owner writes in place; else the stream gets a copy, or silence
// where it had no block. If the pool is empty it answers null and the stream keeps its old block.
CLoopStream::LoopBuffer* CLoopStream::Own(long i)
{
    LoopBuffer* const pOld = At(i);
    if (pOld && pOld->m_iOwners.load(std::memory_order_acquire) == 1)
        return pOld;
    LoopBuffer* const pNew = m_pPool->GetABuffer(pOld);
    if (pNew) {
        Put(i, pNew);
        CLoopBuffers::Release(pOld);
        m_lBlocks = std::max(m_lBlocks.Get(), i + 1);
    }
    return pNew;
}

// A range outside the limits writes nothing. If the pool runs out, the parts that found a block
// are still written, and the answer is false.
bool CLoopStream::Write(long lPosition, float const* const* ppFrom, long lFrames)
{
    if (lPosition < 0 || lPosition + lFrames > kMaxFrames)
        return false;
    bool bAll = true;
    ForEachPart(lPosition, lFrames, [&](long i, long lFrom, long lDone, long n) {
        LoopBuffer* const pBlock = Own(i);
        bAll = bAll && pBlock;
        if (!pBlock)
            return;
        for (long c = 0; c < m_pPool->GetNumChannels(); ++c)
            Vec::Copy(ppFrom[c] + lDone, pBlock->m_apChannels[c] + lFrom, Vec::TLen(n));
        pBlock->MeasureBuckets(lFrom, n);
    });
    return bAll;
}

// Only widens fMin and fMax, so the caller sets them first and can gather several ranges. lTo is
// exclusive: with buckets of 100 frames, 150 to 300 covers buckets 1 and 2 in full.
void CLoopStream::WidenRange(long lFrom, long lTo, float& fMin, float& fMax) const
{
    constexpr long kPerBlock = CLoopBuffers::kBuckets;
    const long lFirst = std::max(lFrom, 0L) / CLoopBuffers::kBucket, lLast = (lTo - 1) / CLoopBuffers::kBucket;
    for (long b = lFirst; b <= lLast && b < m_lBlocks * kPerBlock; ++b)
        if (LoopBuffer const* const pBlock = At(b / kPerBlock)) {
            fMin = std::min(fMin, pBlock->m_afMin[b % kPerBlock].Get());
            fMax = std::max(fMax, pBlock->m_afMax[b % kPerBlock].Get());
        }
}
}
