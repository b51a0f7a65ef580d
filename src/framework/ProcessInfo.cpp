/*
 * Copies and frees the records of processing calls and walks through a block in consecutive
 * pieces. The counts in a record decide how deep a copy goes and what is freed, so arrays and
 * counts must always change together. Pieces copy no samples: their pointers lead into the block's
 * own buffers, which must outlive them.
 */
#include "framework/ProcessInfo.h"
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>
#include <utility>

inline namespace vxdsp {

static float** CopyChannels(float** ppSource, uint64_t lCount, uint64_t lFrames)
{
    // Without a count the record owns nothing, so the copy shares the array.
    if (!lCount)
        return ppSource;
    float** ppCopy = static_cast<float**>(std::calloc(lCount, sizeof(float*)));
    if (!ppCopy)
        throw std::bad_alloc();
    for (uint64_t c = 0; c < lCount; ++c) {
        float* pSource = ppSource ? ppSource[c] : nullptr;
        if (!lFrames) {
            ppCopy[c] = pSource;
            continue;
        }
        ppCopy[c] = static_cast<float*>(std::calloc(lFrames, sizeof(float)));
        if (!ppCopy[c])
            throw std::bad_alloc();
        // A null channel stays a zeroed buffer in the copy, so it is silent there instead of
        // missing.
        if (pSource)
            std::memcpy(ppCopy[c], pSource, lFrames * sizeof(float));
    }
    return ppCopy;
}

static void FreeChannels(float** ppChannels, uint64_t lCount, uint64_t lFrames)
{
    if (!lCount || !ppChannels)
        return;
    for (uint64_t c = 0; lFrames && c < lCount; ++c)
        std::free(ppChannels[c]);
    std::free(ppChannels);
}

// The arrays are declared before the counts and so initialised first; the counts must therefore
// come from other.
TProcessInfo::TProcessInfo(const TProcessInfo& other)
    : m_lPosition(other.m_lPosition), m_lFrames(other.m_lFrames),
      m_ppInputs(CopyChannels(other.m_ppInputs, other.m_lNumInputs, other.m_lOwnedFrames)),
      m_ppOutputs(CopyChannels(other.m_ppOutputs, other.m_lNumOutputs, other.m_lOwnedFrames)),
      m_pEventSink(other.m_pEventSink), m_lNumInputs(other.m_lNumInputs), m_lNumOutputs(other.m_lNumOutputs),
      m_lOwnedFrames(other.m_lOwnedFrames)
{}

TProcessInfo& TProcessInfo::operator=(const TProcessInfo& other)
{
    // If an allocation throws here, this record is still unchanged. After the swaps, copy's
    // destructor frees the old buffers.
    TProcessInfo copy(other);
    std::swap(m_lPosition, copy.m_lPosition);
    std::swap(m_lFrames, copy.m_lFrames);
    std::swap(m_ppInputs, copy.m_ppInputs);
    std::swap(m_ppOutputs, copy.m_ppOutputs);
    std::swap(m_pEventSink, copy.m_pEventSink);
    std::swap(m_lNumInputs, copy.m_lNumInputs);
    std::swap(m_lNumOutputs, copy.m_lNumOutputs);
    std::swap(m_lOwnedFrames, copy.m_lOwnedFrames);
    return *this;
}

void TProcessInfo::FreeOwned()
{
    FreeChannels(m_ppInputs, m_lNumInputs, m_lOwnedFrames);
    FreeChannels(m_ppOutputs, m_lNumOutputs, m_lOwnedFrames);
}

CBlockPieces::CBlockPieces(TProcessInfo const& block, long lInputs, long lOutputs)
    : m_Block(block), m_lInputs(block.m_ppInputs ? std::min(lInputs, kMaxPointers) : 0),
      m_lOutputs(block.m_ppOutputs ? std::min(lOutputs, kMaxPointers) : 0),
      m_Piece(block.m_lPosition, 0, m_apInputs, m_apOutputs, block.m_pEventSink)
{}

TProcessInfo* CBlockPieces::Next(long lFrames)
{
    // The piece starts with length 0, so the first call adds nothing. For 100 frames, Next(64)
    // gives 64 frames at 0, then 36 at 64, then null.
    m_lDone += m_Piece.m_lFrames;
    const auto point = [this](float** ppFrom, float** ppTo, long lChannels) {
        for (long c = 0; c < lChannels; ++c)
            ppTo[c] = ppFrom[c] ? ppFrom[c] + m_lDone : nullptr;
    };
    point(m_Block.m_ppInputs, m_apInputs, m_lInputs);
    point(m_Block.m_ppOutputs, m_apOutputs, m_lOutputs);
    m_Piece.m_lPosition = m_Block.m_lPosition + m_lDone;
    m_Piece.m_lFrames = std::min(lFrames, m_Block.m_lFrames - m_lDone);
    return m_Piece.m_lFrames > 0 ? &m_Piece : nullptr;
}
}
