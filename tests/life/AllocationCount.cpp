/*
 * Takes the place of the C library's allocation functions, so that a call can be counted before it
 * goes on to its __libc_ counterpart. Count and switch belong to each thread: a counter object
 * clears and opens its own thread's, and its destructor closes it. Spoiling is process-wide: free
 * then fills memory and keeps it.
 */
#include "AllocationCount.h"
#include <malloc.h>
#include <cerrno>
#include <cstddef>
#include <cstring>

static __thread long s_lCount;
static __thread bool s_bCounting;
static bool s_bSpoiling;

CAllocationCount::CAllocationCount()
{
    // One at a time per thread: a second would clear the first one's count.
    s_lCount = 0;
    s_bCounting = true;
}
CAllocationCount::~CAllocationCount() { s_bCounting = false; }
long CAllocationCount::Get() const { return s_lCount; }
void SpoilFreedMemory() { s_bSpoiling = true; }

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
extern "C" {
void* __libc_malloc(size_t);
void* __libc_calloc(size_t, size_t);
void* __libc_realloc(void*, size_t);
void* __libc_memalign(size_t, size_t);
void __libc_free(void*);

// These take the place of the C library's for the whole process
void* malloc(size_t n)
{
    s_lCount += s_bCounting;
    return __libc_malloc(n);
}
void* calloc(size_t n, size_t m)
{
    s_lCount += s_bCounting;
    return __libc_calloc(n, m);
}
void* realloc(void* p, size_t n)
{
    s_lCount += s_bCounting;
    return __libc_realloc(p, n);
}
void* memalign(size_t a, size_t n)
{
    s_lCount += s_bCounting;
    return __libc_memalign(a, n);
}
void* aligned_alloc(size_t a, size_t n)
{
    s_lCount += s_bCounting;
    return __libc_memalign(a, n);
}
int posix_memalign(void** pp, size_t a, size_t n)
{
    s_lCount += s_bCounting;
    *pp = __libc_memalign(a, n);
    return *pp ? 0 : ENOMEM;
}
void free(void* p)
{
    // Freeing null does nothing, so it adds 0.
    s_lCount += s_bCounting && p;
    if (s_bSpoiling && p)
        std::memset(p, 0xFF, malloc_usable_size(p)); // and nobody gets it again
    else
        __libc_free(p);
}
}
#endif
