#include "platform/Memory.h"
#include <atomic>
#include <cstdint>
#include <sys/mman.h>
#include <unistd.h>

inline namespace vxdsp {

long PageSize()
{
    static const long s_lSize = sysconf(_SC_PAGESIZE);
    return s_lSize;
}

void TickleMemoryRange(const void* p, size_t uBytes)
{
    static std::atomic<unsigned char> s_uSink; // keeps the compiler from removing the reads
    if (!p || !uBytes)
        return;
    const uintptr_t uStart = reinterpret_cast<uintptr_t>(p), uEnd = uStart + uBytes, uPage = uintptr_t(PageSize());
    const uintptr_t uFirst = uStart / uPage * uPage;
    madvise(reinterpret_cast<void*>(uFirst), uEnd - uFirst, MADV_WILLNEED);
    unsigned char uSum = 0;
    for (uintptr_t u = uStart; u < uEnd; u = u / uPage * uPage + uPage)
        uSum = static_cast<unsigned char>(uSum + *reinterpret_cast<const volatile unsigned char*>(u));
    s_uSink.store(uSum, std::memory_order_relaxed);
}

void PrepareMemoryForWriting(const void* p, size_t uBytes)
{
#ifdef MADV_POPULATE_WRITE // on older systems the first writer gets the page faults
    const uintptr_t uStart = reinterpret_cast<uintptr_t>(p), uFirst = uStart - uStart % uintptr_t(PageSize());
    madvise(reinterpret_cast<void*>(uFirst), uStart + uBytes - uFirst, MADV_POPULATE_WRITE);
#endif
}

CSparseMemory::CSparseMemory(size_t uBytes)
{
    // In a program that locks all its memory, the system would fill a large piece at once. So it begins as a single
    // page, whose lock is lifted: what is added to that isn't locked, either.
    const size_t uPage = size_t(PageSize());
    void* const pPage =
        mmap(nullptr, uPage, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (pPage == MAP_FAILED)
        return;
    munlock(pPage, uPage);
    void* const p = mremap(pPage, uPage, uBytes, MREMAP_MAYMOVE);
    if (p == MAP_FAILED) {
        munmap(pPage, uPage);
        return;
    }
#ifdef MADV_NOHUGEPAGE
    madvise(p, uBytes, MADV_NOHUGEPAGE); // otherwise a single byte takes up 2 MB
#endif
    m_p = static_cast<unsigned char*>(p);
    m_uBytes = uBytes;
}

CSparseMemory::~CSparseMemory()
{
    if (m_p)
        munmap(m_p, m_uBytes);
}

void CSparseMemory::Forget(size_t uFrom, size_t uBytes) { madvise(m_p + uFrom, uBytes, MADV_DONTNEED); }
}
