#include "effects/analog/impulse/ResponseKernels.h"

// This file alone is compiled for processors with registers of 64 bytes; DynIR.cpp asks first. Whatever it defines is
// local, or the rest of the library might get it as well.
#if defined(__AVX512F__)
namespace {
typedef float TFloat16 __attribute__((vector_size(64)));
typedef float TFloat16U __attribute__((vector_size(64), aligned(4), may_alias));
constexpr long kLanes = 16, kTogether = 4;

// Four neighbours of each group of 16 samples. What a group reads is what the one before read STEP vectors earlier, so
// each value serves all groups. The last group may end sooner than the others.
template <long STEP, long GROUPS>
void AddGroups(float* pSums, const float* pResponse, const float* pLevels, long lEnd, long lLastEnd)
{
    constexpr long kLate = STEP * (GROUPS - 1);
    TFloat16 aavLevels[GROUPS][kTogether], avLater[kLate + 1] = {}; // what is known of the next sums
    for (long g = 0; g < GROUPS; ++g)
        for (long k = 0; k < kTogether; ++k)
            aavLevels[g][k] = TFloat16{} + pLevels[g * kLanes + k];
    for (long t = 0; t < lEnd; t += kLanes) {
        if (t == lLastEnd)
            for (TFloat16& v : aavLevels[GROUPS - 1])
                v = TFloat16{};
        TFloat16 avResponse[kTogether];
        for (long k = 0; k < kTogether; ++k)
            // Volatile, or the compiler reads it anew for each use
            avResponse[k] = *reinterpret_cast<const volatile TFloat16U*>(pResponse + t - k * STEP);
        for (long g = 0; g < GROUPS; ++g) {
            TFloat16 v = aavLevels[g][0] * avResponse[0];
            for (long k = 1; k < kTogether; ++k)
                v += aavLevels[g][k] * avResponse[k];
            avLater[g * STEP] += v;
        }
        *reinterpret_cast<TFloat16U*>(pSums + t) += avLater[0];
        for (long i = 0; i < kLate; ++i)
            avLater[i] = avLater[i + 1];
        avLater[kLate] = TFloat16{};
    }
    for (long i = 0; i < kLate; ++i)
        *reinterpret_cast<TFloat16U*>(pSums + lEnd + i * kLanes) += avLater[i];
}

template <long STEP> void Add(float* pSums, const float* pResponse, const float* pLevels, long lCount, long lFrames)
{
    // Each eight samples end together
    const auto end = [=](long lSamples) { return (lFrames + (lSamples - 1) * STEP + kLanes - 1) & -kLanes; };
    const long lLastEight = (lCount - 1) & -8, lEnd = end(8), lLastEnd = end(lCount - lLastEight);
    for (long i = 0; i < kLanes && i < lCount; i += kTogether) {
        const long lLate = i & 4, lGroups = (lCount - i + kLanes - 1) / kLanes;
        const bool bLast = (lGroups - 1) * kLanes + i - lLate == lLastEight;
        constexpr decltype(&AddGroups<STEP, 1>) kAdd[] = { AddGroups<STEP, 1>, AddGroups<STEP, 2>, AddGroups<STEP, 3>,
                                                           AddGroups<STEP, 4> };
        kAdd[lGroups - 1](pSums + (i - lLate) * STEP, pResponse - lLate * STEP, pLevels + i, lEnd,
                          bLast ? lLastEnd : lEnd);
    }
}
} // namespace

TAddResponse* WideAddResponse(long lStep) { return lStep == 1 ? Add<1> : lStep == 3 ? Add<3> : nullptr; }
#else
TAddResponse* WideAddResponse(long) { return nullptr; }
#endif
