/*
 * Offers helpers for blocks of floats: clearing subnormals, finding a peak between samples, simple
 * statistics and aligned memory. The functions keep no state between calls except for the lock
 * around the allocation.
 */
#include "dsp/spectral/VectorStatistics.h"
#include "platform/OfProcess.h"
#include "platform/SystemServices.h"
#include <algorithm>
#include <cfloat>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <mutex>

inline namespace vxdsp {

float* FlushDenormalsToZero(float* pBuffer, unsigned long uCount)
{
    if (!pBuffer)
        return pBuffer;
    for (unsigned long i = 0; i < uCount; ++i) {
        uint32_t uBits; // compared as bits: right whatever mode the processor is in
        std::memcpy(&uBits, pBuffer + i, 4);
        // Subtracting 1 wraps zero to the largest number, so only magnitudes from 1 to 0x7fffff
        // pass the test and a negative zero keeps its sign.
        uBits = (uBits & 0x7fffffffu) - 1u < 0x7fffffu ? 0u : uBits;
        std::memcpy(pBuffer + i, &uBits, 4);
    }
    return pBuffer;
}

float* FlushDenormalsToZeroDbg(float* pBuffer, unsigned long uCount) { return FlushDenormalsToZero(pBuffer, uCount); }

float Maximum(float fBefore, float fMiddle, float fAfter, float* pOffset)
{
    const float s = (fAfter - fBefore) * 0.5f, q = (fBefore + fAfter) * 0.5f - fMiddle;
    // 1, 3, 2 give s = 0.5 and q = -1.5, so the peak of 3.04 lies at 0.167. Three values on a line
    // have no peak; the middle one is answered.
    const float x = q == 0.0f ? 0.0f : s * -0.5f / q;
    if (pOffset)
        *pOffset = x;
    return std::fma(q * x, x, std::fma(s, x, fMiddle));
}

float median(std::vector<float> values)
{
    if (values.empty())
        return 0.0f;
    std::sort(values.begin(), values.end());
    const size_t n = values.size();
    return n & 1 ? values[n / 2] : (values[n / 2 - 1] + values[n / 2]) * 0.5f;
}

float mean(std::vector<float> const& values)
{
    double dSum = 0.0;
    for (float x : values)
        dSum += x;
    return float(dSum / double(values.size()));
}

float stddev(std::vector<float> const& values)
{
    double dSum = 0.0, dSquares = 0.0;
    for (float x : values) {
        dSum += x;
        dSquares += x * x;
    }
    const double n = double(values.size()), m = float(dSum / n);
    const double dVariance = dSquares / (n - 1.0) - m * m * n / (n - 1.0);
    // Also 0 for fewer than two values, where the variance is NaN, and where rounding made it
    // negative.
    return dVariance > 0.0 ? float(std::sqrt(dVariance)) : 0.0f;
}

// A forked child has a lock of its own, because another thread of its parent may have held the parent's
static std::mutex& AllocationMutex()
{
    struct TAllocation
    {
        std::mutex m_Mutex;
    };
    return OfProcess<TAllocation>().m_Mutex;
}

float* CFloatVec::AllocateIfAvailable(unsigned int uCount, bool (*pCheck)(unsigned long long))
{
    const std::lock_guard<std::mutex> lock(AllocationMutex());
    const unsigned long long uBytes = uCount * 4ull;
    if (!(pCheck ? pCheck(uBytes) : HVHardwareUtilities_HasEnoughMemoryFor(uBytes)) || !uCount)
        return nullptr;
    // aligned_alloc wants a multiple of the alignment: 100 floats, 400 bytes, become 448.
    const size_t uRounded = size_t(uBytes + 63) / 64 * 64;
    float* const p = static_cast<float*>(std::aligned_alloc(64, uRounded));
    if (p)
        std::memset(p, 0, uRounded);
    return p;
}
}
