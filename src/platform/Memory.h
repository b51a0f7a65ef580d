#pragma once
#include <cstddef>

inline namespace vxdsp {

long PageSize();

// Before the audio thread reads a large buffer: asks the system for its pages and touches each of them, so that the
// audio thread meets no page fault
void TickleMemoryRange(const void* p, size_t uBytes);

// The same for memory to which the audio thread will be the first to write. Others may use that memory meanwhile.
void PrepareMemoryForWriting(const void* p, size_t uBytes);

// Room for a lot of data of which little may ever be used: it takes up memory only where it was written, and reads as
// zeros elsewhere
class CSparseMemory
{
public:
    explicit CSparseMemory(size_t uBytes); // if the system refuses, size() is 0
    ~CSparseMemory();
    CSparseMemory(const CSparseMemory&) = delete;

    unsigned char* data() const { return m_p; } // at the start of a page
    size_t size() const { return m_uBytes; }
    void Forget(size_t uFrom, size_t uBytes); // of whole pages: the system gets them back, and they read as zeros

private:
    unsigned char* m_p = nullptr;
    size_t m_uBytes = 0;
};
}
