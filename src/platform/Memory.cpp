#include "platform/Memory.h"
#include <atomic>
#include <cstdint>
#include <sys/mman.h>
#include <unistd.h>

long PageSize()
{
    static const long s_lSize = sysconf(_SC_PAGESIZE);
    return s_lSize;
}

void TickleMemoryRange(const void* p, size_t uBytes)
{
    static std::atomic<unsigned char> s_uSink; // keeps the compiler from leaving the reads out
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
