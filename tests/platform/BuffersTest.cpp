/*
 * Checks low-level memory helpers: zeroed, aligned buffers, a pointer that wraps round a ring,
 * byte swapping of a record, and resident memory under mlockall. The allocator works in two steps:
 * requests are collected first, then one call allocates and sets the pointers. The cases share no
 * state.
 */
#include "platform/ContiguousAllocator.h"
#include "platform/CyclicPointer.h"
#include "platform/Memory.h"
#include "platform/SystemServices.h"
#include "platform/Worker.h"
#include <doctest/doctest.h>
#include <sys/mman.h>
#include <cstring>
#include <fstream>
#include <memory>
#include <numeric>

TEST_CASE("Contiguous allocator: all buffers apart, aligned and zeroed; a failure leaves the old ones")
{
    float* apLines[3] = {};
    int* apCounts[2] = {};
    DSPSplitComplex aSpectra[2] = {};
    CContiguousAllocator allocator;
    allocator.NeedArrayOfBuffers(apLines, 3, 1000000); // replaced by the next one
    allocator.NeedArrayOfBuffers(apLines, 3, 17);
    allocator.NeedArrayOfBuffers(apCounts, 2, 5);
    allocator.NeedArrayOfBuffers(aSpectra, 2, 33);
    // A request sets no pointer; that waits for the execute call.
    CHECK(apLines[0] == nullptr);
    allocator.ExecuteAllocationAndUpdatePointers();

    struct TBuffer
    {
        void* m_p;
        size_t m_uBytes;
    };
    std::vector<TBuffer> vAll;
    for (float* p : apLines)
        vAll.push_back({ p, 17 * 4 });
    for (int* p : apCounts)
        vAll.push_back({ p, 5 * 4 });
    for (const DSPSplitComplex& split : aSpectra)
        for (float* p : { split.re, split.im })
            vAll.push_back({ p, 33 * 4 });
    const auto Holds = [&](size_t u, unsigned char uc) {
        auto const* const p = static_cast<unsigned char const*>(vAll[u].m_p);
        return std::all_of(p, p + vAll[u].m_uBytes, [=](unsigned char c) { return c == uc; });
    };
    for (size_t u = 0; u < vAll.size(); ++u) {
        CHECK(reinterpret_cast<uintptr_t>(vAll[u].m_p) % 64 == 0);
        CHECK(Holds(u, 0));
        // Patterns 1 to 9 differ per buffer, so an overlap would show as a non-zero byte in a
        // later one.
        std::memset(vAll[u].m_p, int(u + 1), vAll[u].m_uBytes);
    }
    float* const pBefore = apLines[0];
    // 2^40 buffers of 2^20 ints make 2^62 bytes, which fits size_t but no memory. apCounts has two
    // slots, so the failure must come before any pointer is written.
    allocator.NeedArrayOfBuffers(apCounts, 1L << 40, 1 << 20);
    CHECK_THROWS_AS(allocator.ExecuteAllocationAndUpdatePointers(), std::bad_alloc);
    CHECK(apLines[0] == pBefore);
    for (size_t u = 0; u < vAll.size(); ++u)
        CHECK(Holds(u, (unsigned char)(u + 1)));
    // Clear zeroes the contents but keeps the buffers, as vAll still points into them.
    allocator.Clear();
    for (size_t u = 0; u < vAll.size(); ++u)
        CHECK(Holds(u, 0));
}

TEST_CASE("Cyclic pointer: reads and writes across the end")
{
    float aRing[10] = {}, aIn[7], aOut[7] = {};
    std::iota(aIn, aIn + 7, 1.0f);
    CyclicPointer<float> write(aRing, 10);
    write += 26;
    CHECK(write.Position() == 6);
    // From position 6, the values 1 to 4 fill slots 6 to 9 and 5 to 7 wrap to slots 0 to 2. Write
    // leaves the position alone.
    write.Write(aIn, 7);
    CHECK(aRing[9] == 4.0f);
    CHECK(aRing[0] == 5.0f);
    CyclicPointer<float> read = write;
    write += 7;
    CHECK(write.Position() == 3);
    // 3 - 17 = -14, and two turns of 10 bring it to 6.
    write -= 17;
    CHECK(write.Position() == 6);
    read.Read(aOut, 7);
    CHECK(std::equal(aIn, aIn + 7, aOut));
    CyclicPointer<float> nothing;
    nothing += 5;
    CHECK(nothing.Get() == nullptr);
}

TEST_CASE("File records of old settings: numbers are turned round, the name is not")
{
    unsigned char aFrom[70] = { 1, 2, 3, 4, 5, 6, 7, 8 }, aTo[70] = {};
    SwapEmbeddedFSSpec(aTo, aFrom);
    const unsigned char aExpected[] = { 2, 1, 6, 5, 4, 3, 7, 8 };
    CHECK(std::memcmp(aTo, aExpected, 8) == 0);
}

TEST_CASE("Where a program locks all its memory, sparse memory and the stacks of workers take up little")
{
    const auto MegabytesInUse = [] {
        long lAll = 0, lInUse = 0; // pages
        std::ifstream("/proc/self/statm") >> lAll >> lInUse;
        return double(lInUse * PageSize()) * 1e-6;
    };
    // MCL_FUTURE makes later mappings resident at once, so memory that does not opt out would
    // count in full.
    if (mlockall(MCL_CURRENT | MCL_FUTURE) != 0)
        return; // this user may not
    const double dBefore = MegabytesInUse();
    const CSparseMemory memory(300'000'000);
    std::vector<std::unique_ptr<CWorker>> vWorkers;
    for (int i = 0; i < 10; ++i)
        vWorkers.push_back(std::make_unique<CWorker>("test", [] {}));
    // Taken while the workers still live and before the loop below touches pages.
    const double dAfter = MegabytesInUse();
    munlockall();
    CHECK(dAfter - dBefore < 20);
    for (size_t u = 0; u < memory.size(); u += 100'000'000)
        CHECK(++memory.data()[u] == 1);
}
