#pragma once
#include "platform/AlignedBuffer.h"
#include "platform/FFT.h"
#include <vector>

inline namespace vxdsp {

// Many buffers in one piece of memory, each 64-byte aligned:
//     m_Allocator.NeedArrayOfBuffers(m_apLines, lChannels, lFrames);
//     m_Allocator.NeedArrayOfBuffers(m_aSpectra, lChannels, lBins);
//     m_Allocator.ExecuteAllocationAndUpdatePointers();
class CContiguousAllocator
{
public:
    CContiguousAllocator() = default;
    CContiguousAllocator(const CContiguousAllocator&) = delete;
    CContiguousAllocator& operator=(const CContiguousAllocator&) = delete;

    // The array of pointers stays the caller's, and is filled by ExecuteAllocationAndUpdatePointers. A second request
    // for the same array replaces the first.
    template <class T> void NeedArrayOfBuffers(T** ppArray, long lBuffers, long lLength)
    {
        Need(ppArray, lBuffers, lLength, sizeof(T),
             [](void* p, long i, unsigned char* pMemory) { static_cast<T**>(p)[i] = reinterpret_cast<T*>(pMemory); });
    }
    void NeedArrayOfBuffers(DSPSplitComplex* pArray, long lBuffers, long lLength);

    // Zeroes all buffers. The old memory is freed after the new one was allocated. If that fails, it throws
    // std::bad_alloc and changes nothing.
    void ExecuteAllocationAndUpdatePointers();
    void Clear() { m_Memory.Clear(); } // also on the audio thread

private:
    using TAssign = void (*)(void* pArray, long lBuffer, unsigned char* pMemory);
    struct TRequest
    {
        void* m_pArray;
        long m_lBuffers;
        size_t m_uBytes; // for one buffer, including padding
        TAssign m_pAssign;
    };
    void Need(void* pArray, long lBuffers, long lLength, size_t uElement, TAssign pAssign);

    std::vector<TRequest> m_vRequests;
    CAlignedBuffer<unsigned char> m_Memory;
};
}
