// Processor, memory, and alerts
#include "quasar/content/QuasarSystemFeatures.h"
#include "platform/Hardware.h"
#include "platform/Notifications.h"
#include "platform/SystemServices.h"
#include <sys/mman.h>
#include <unistd.h>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <new>

// Answers questions about the processor, hands out memory, reads pages in ahead of their use and
// shows messages. Whatever allocateMemory returns ends in free(), directly or through TFree, so a
// new way of allocating must suit that.
inline namespace vxdsp {

bool QuasarSystemFeatures::processorInfo(int& iType, int& iSubType)
{
    iType = HVHardwareUtilities().machineCpuType();
    iSubType = 0;
    return true;
}

bool QuasarSystemFeatures::processorCount(int& iPhysical, int& iThreads)
{
    return NumberOfProcessors(iPhysical, iThreads);
}

void QuasarSystemFeatures::TFree::operator()(void* p) const { std::free(p); }

void* QuasarSystemFeatures::allocateMemory(size_t uSize, size_t uAlignment, bool bZero)
{
    void* const p = uAlignment > 8 ? AllocateAligned(uSize, uAlignment, false) : std::malloc(uSize);
    // A null pointer is no failure if nothing was asked for: malloc(0) may return one.
    if (!p && uSize)
        throw std::bad_alloc();
    if (bZero && uSize)
        std::memset(p, 0, uSize);
    return p;
}

// Other threads may write there meanwhile: the values that are read don't matter
__attribute__((no_sanitize("thread"))) void QuasarSystemFeatures::pageInMemory(void const* pBegin, void const* pEnd)
{
    static std::atomic<unsigned> s_uSink{ 0 }; // so that the reads are made
    auto const* const p = static_cast<volatile unsigned char const*>(pBegin);
    const long lSize = static_cast<char const*>(pEnd) - static_cast<char const*>(pBegin), lPage = sysconf(_SC_PAGESIZE);
    if (!pBegin || lSize <= 0)
        return;
    // madvise wants the start of a page. With pages of 4096 bytes, address 10000 is rounded down
    // to 8192.
    const uintptr_t uStart = reinterpret_cast<uintptr_t>(pBegin) / uintptr_t(lPage) * uintptr_t(lPage);
    madvise(reinterpret_cast<void*>(uStart), reinterpret_cast<uintptr_t>(pEnd) - uStart, MADV_WILLNEED);
    unsigned uSum = 0;
    for (long l = 0; l < lSize; l += lPage)
        uSum += p[l];
    // The steps start at pBegin, not at a page boundary, and can miss the last page: 200 bytes
    // from offset 4000 are read at 4000 only, but end in the next page at 4199.
    uSum += p[lSize - 1];
    s_uSink.fetch_add(uSum, std::memory_order_relaxed);
}

bool QuasarSystemFeatures::showAlert(std::string const& sTitle, std::string const& sMessage)
{
    if (!IsValidUTF8(sTitle) || !IsValidUTF8(sMessage))
        return false;
    ShowAlert(AlertLevel::Note, sTitle.c_str(), sMessage.c_str(), "OK", 0.0);
    return true;
}
}
