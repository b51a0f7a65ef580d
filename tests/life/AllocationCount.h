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

// From now on freed memory is full of NaN, so that whoever still reads it is noticed. Sanitizers notice it by
// themselves.
void SpoilFreedMemory();
