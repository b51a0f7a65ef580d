/*
 * Collects requests for buffers, then serves them all from one block of memory. Need only records
 * sizes and a function that knows the pointer's type; ExecuteAllocationAndUpdatePointers adds up
 * the sizes, allocates and hands out addresses in order of request. Requests are kept, so a later
 * call serves them all again, and the callers' arrays must still exist then.
 */
#include "platform/ContiguousAllocator.h"
#include <algorithm>

inline namespace vxdsp {

void CContiguousAllocator::Need(void* pArray, long lBuffers, long lLength, size_t uElement, TAssign pAssign)
{
    size_t uBytes = 0;
    // The limit per buffer also keeps the rounding below from overflowing. 100 floats take 400
    // bytes, rounded up to 448.
    if (__builtin_mul_overflow(size_t(std::max(lLength, 0L)), uElement, &uBytes) || uBytes > size_t(1) << 40)
        throw std::bad_alloc();
    const TRequest request = { pArray, std::max(lBuffers, 0L), (uBytes + 63) / 64 * 64, pAssign };
    const auto it = std::find_if(m_vRequests.begin(), m_vRequests.end(),
                                 [=](const TRequest& other) { return other.m_pArray == pArray; });
    if (it == m_vRequests.end())
        m_vRequests.push_back(request);
    else
        *it = request;
}

// The imaginary part of each buffer lies behind its real part
void CContiguousAllocator::NeedArrayOfBuffers(DSPSplitComplex* pArray, long lBuffers, long lLength)
{
    // Even indices are real parts and odd ones imaginary: index 3 is the im of element 1.
    Need(pArray, 2 * lBuffers, lLength, sizeof(float), [](void* p, long i, unsigned char* pMemory) {
        DSPSplitComplex& split = static_cast<DSPSplitComplex*>(p)[i / 2];
        (i % 2 ? split.im : split.re) = reinterpret_cast<float*>(pMemory);
    });
}

void CContiguousAllocator::ExecuteAllocationAndUpdatePointers()
{
    size_t uBytes = 0;
    for (const TRequest& request : m_vRequests)
        if (size_t uPart = 0; __builtin_mul_overflow(request.m_uBytes, size_t(request.m_lBuffers), &uPart) ||
                              __builtin_add_overflow(uBytes, uPart, &uBytes))
            throw std::bad_alloc();
    // Whatever can throw comes before the first pointer is changed.
    CAlignedBuffer<unsigned char> memory(uBytes);
    unsigned char* p = memory.data();
    for (const TRequest& request : m_vRequests)
        for (long i = 0; i < request.m_lBuffers; ++i, p += request.m_uBytes)
            request.m_pAssign(request.m_pArray, i, p);
    // The old block goes to the local variable and is freed on return, when the pointers already
    // lead to the new one.
    m_Memory.Swap(memory);
}
}
