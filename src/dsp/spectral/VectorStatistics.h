#pragma once
#include "platform/FFT.h"
#include <vector>

inline namespace vxdsp {

// Replaces subnormal numbers by zero, for buffers that are read where the processor does not flush them itself.
// Everything else, NaN and negative zero included, stays. Answers the buffer.
float* FlushDenormalsToZero(float* pBuffer, unsigned long uCount);
float* FlushDenormalsToZeroDbg(float* pBuffer, unsigned long uCount);

// The peak of the parabola through three values at -1, 0 and 1, and where it lies
float Maximum(float fBefore, float fMiddle, float fAfter, float* pOffset);

float median(std::vector<float> values);        // 0 without values
float mean(std::vector<float> const& values);   // of at least one value
float stddev(std::vector<float> const& values); // of a sample: divides by n - 1

class CFloatVec
{
public:
    // Cleared and 64-byte aligned memory, to be freed with free(). pCheck: whether so many bytes may be allocated;
    // null: the system's check. Null when refused. Calls wait for each other, so that two loaders are not promised the
    // same memory.
    static float* AllocateIfAvailable(unsigned int uCount, bool (*pCheck)(unsigned long long));
    static bool CheckVectorAlignment(DSPSplitComplex*) { return true; }
};
}
