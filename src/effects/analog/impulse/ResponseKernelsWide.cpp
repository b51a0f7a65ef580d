#include "effects/analog/impulse/ResponseKernels.h"
#if defined(__AVX512F__)
    #include <immintrin.h>
#endif

inline namespace vxdsp {

// This file is compiled for processors with registers of 64 bytes; DynIR.cpp checks for them first. Whatever this file
// defines is local, or the rest of the library might use it as well.
#if defined(__AVX512F__)
namespace {
typedef float TFloat16 __attribute__((vector_size(64)));
typedef float TFloat16U __attribute__((vector_size(64), aligned(4), may_alias));
constexpr long kLanes = 16;

// The vector that begins LATE values before vNow
template <long LATE> TFloat16 Earlier(TFloat16 vBefore, TFloat16 vNow)
{
    return TFloat16(_mm512_maskz_alignr_epi32(0xffff, __m512i(vNow), __m512i(vBefore), kLanes - LATE));
}

// Adds the response to the first eight of each group of 16 samples. A group needs the values that the one before has
// read STEP vectors earlier, so each value that is read serves all groups. The last group may end sooner than the
// others.
template <long STEP, long GROUPS>
void AddEights(float* pSums, const float* pResponse, const float* pLevels, long lEnd, long lLastEnd)
{
    constexpr long kTogether = GROUPS > 2 ? 4 : 8; // as many as the registers hold
    constexpr long kLate = STEP * (GROUPS - 1);
    for (long lFirst = 0; lFirst < 8; lFirst += kTogether) {
        TFloat16 aavLevels[GROUPS][kTogether], avLater[kLate + 1] = {}; // the next sums, as far as they are known
        TFloat16 vBefore = {};
        for (long g = 0; g < GROUPS; ++g)
            for (long k = 0; k < kTogether; ++k)
                aavLevels[g][k] = TFloat16{} + pLevels[g * kLanes + lFirst + k];
        for (long t = 0; t < lEnd; t += kLanes) {
            if (t == lLastEnd)
                for (TFloat16& v : aavLevels[GROUPS - 1])
                    v = TFloat16{};
            TFloat16 avResponse[kTogether];
            for (long k = 0; k < kTogether; ++k)
                // Volatile, or the compiler reads it anew for each use
                if (k == 0 || k > 3 || kTogether == 4)
                    avResponse[k] = *reinterpret_cast<const volatile TFloat16U*>(pResponse + t - (lFirst + k) * STEP);
            if constexpr (kTogether == 8) { // memory is slower than a few groups' arithmetic
                avResponse[1] = Earlier<STEP>(vBefore, avResponse[0]);
                avResponse[2] = Earlier<2 * STEP>(vBefore, avResponse[0]);
                avResponse[3] = Earlier<3 * STEP>(vBefore, avResponse[0]);
                vBefore = avResponse[0];
            }
            for (long g = 0; g < GROUPS; ++g)
                for (long k = 0; k < kTogether; k += 4) // short chains, so that nothing waits
                    avLater[g * STEP] += aavLevels[g][k] * avResponse[k] + aavLevels[g][k + 1] * avResponse[k + 1] +
                                         aavLevels[g][k + 2] * avResponse[k + 2] +
                                         aavLevels[g][k + 3] * avResponse[k + 3];
            *reinterpret_cast<TFloat16U*>(pSums + t) += avLater[0];
            for (long i = 0; i < kLate; ++i)
                avLater[i] = avLater[i + 1];
            avLater[kLate] = TFloat16{};
        }
        for (long i = 0; i < kLate; ++i)
            *reinterpret_cast<TFloat16U*>(pSums + lEnd + i * kLanes) += avLater[i];
    }
}

template <long STEP> void Add(float* pSums, const float* pResponse, const float* pLevels, long lCount, long lFrames)
{
    constexpr decltype(&AddEights<STEP, 1>) kAdd[] = { AddEights<STEP, 1>, AddEights<STEP, 2>, AddEights<STEP, 3>,
                                                       AddEights<STEP, 4> };
    const auto end = [=](long lSamples) { return (lFrames + (lSamples - 1) * STEP + kLanes - 1) & -kLanes; };
    const long lLastEight = (lCount - 1) & -8;
    for (long i = 0; i < kLanes && i < lCount; i += 8) {
        const long lGroup = (lCount - i - 1) / kLanes; // the last one
        const bool bLast = lGroup * kLanes + i == lLastEight;
        kAdd[lGroup](pSums + i * STEP, pResponse, pLevels + i, end(8), end(bLast ? lCount - lLastEight : 8));
    }
}
} // namespace

TAddResponse* WideAddResponse(long lStep) { return lStep == 1 ? Add<1> : lStep == 3 ? Add<3> : nullptr; }
#else
TAddResponse* WideAddResponse(long) { return nullptr; }
#endif
}
