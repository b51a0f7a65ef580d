#pragma once

// Counts what the calling thread allocates and frees while one of these lives. Always 0 in sanitizer builds, which
// bring an allocator of their own.
class CAllocationCount
{
public:
    CAllocationCount();
    ~CAllocationCount();
    long Get() const;
};
