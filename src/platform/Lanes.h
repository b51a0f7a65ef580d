#pragma once
#include <cstdint>

inline namespace vxdsp {

// A host may be compiled for older processors than the library: no call between them passes these types
#pragma GCC diagnostic ignored "-Wpsabi"

// Lane types for portable SIMD: arithmetic and comparisons work lane by lane, `a > b ? a : b` chooses lane by lane.
// The compiler maps them to the processor's registers, on x86-64 and Arm alike.
typedef float TFloat4 __attribute__((vector_size(16)));
typedef float TFloat8 __attribute__((vector_size(32)));
typedef double TDouble2 __attribute__((vector_size(16)));
typedef double TDouble4 __attribute__((vector_size(32)));
typedef int32_t TInt4 __attribute__((vector_size(16)));
typedef int32_t TInt8 __attribute__((vector_size(32)));
typedef uint32_t TUInt4 __attribute__((vector_size(16)));
typedef uint32_t TUInt8 __attribute__((vector_size(32)));

// Whether this is compiled for registers of 32 bytes; without them two vectors of 16 bytes are faster than one of 32
#if defined(__AVX__)
inline constexpr bool kWideLanes = true;
#else
inline constexpr bool kWideLanes = false;
#endif

// The same types for memory of any alignment, and for float arrays that are read as lanes
typedef float TFloat4U __attribute__((vector_size(16), aligned(4), may_alias));
typedef float TFloat8U __attribute__((vector_size(32), aligned(4), may_alias));

inline TFloat4 Load4(const float* p) { return *reinterpret_cast<const TFloat4U*>(p); }
inline void Store4(float* p, TFloat4 v) { *reinterpret_cast<TFloat4U*>(p) = v; }
inline TFloat8 Load8(const float* p) { return *reinterpret_cast<const TFloat8U*>(p); }
inline void Store8(float* p, TFloat8 v) { *reinterpret_cast<TFloat8U*>(p) = v; }
// For code that is compiled for one vector of four and for two at once
template <class V> V LoadLanes(const float* p)
{
    if constexpr (sizeof(V) == sizeof(TFloat8))
        return Load8(p);
    else
        return Load4(p);
}
inline void StoreLanes(float* p, TFloat4 v) { Store4(p, v); }
inline void StoreLanes(float* p, TFloat8 v) { Store8(p, v); }
inline TFloat4 Splat4(float f) { return TFloat4{ f, f, f, f }; }
inline TFloat8 Splat8(float f) { return TFloat8{ f, f, f, f, f, f, f, f }; }
inline constexpr TFloat8 kCountTo8 = { 1.0f, 2.0f, 3.0f, 4.0f, 5.0f, 6.0f, 7.0f, 8.0f };
// The smaller and the larger value; b if one of them is NaN. The built-in functions are used because the compiler makes
// three instructions of the plain expression if a bound is a constant.
#if defined(__SSE__)
inline TFloat4 Min4(TFloat4 a, TFloat4 b) { return __builtin_ia32_minps(a, b); }
inline TFloat4 Max4(TFloat4 a, TFloat4 b) { return __builtin_ia32_maxps(a, b); }
#else
inline TFloat4 Min4(TFloat4 a, TFloat4 b) { return a < b ? a : b; }
inline TFloat4 Max4(TFloat4 a, TFloat4 b) { return a > b ? a : b; }
#endif
inline TFloat4 Abs4(TFloat4 a) { return Max4(a, -a); }
inline float Sum4(TFloat4 v) { return (v[0] + v[1]) + (v[2] + v[3]); }
inline TFloat8 Join8(TFloat4 a, TFloat4 b) { return __builtin_shufflevector(a, b, 0, 1, 2, 3, 4, 5, 6, 7); }
inline bool AnyNegative8(TFloat8 v) // -0 counts as well
{
#if defined(__AVX__)
    return __builtin_ia32_movmskps256(v) != 0;
#else
    typedef uint64_t TULong4 __attribute__((vector_size(32)));
    const auto vu = TULong4(v);
    return ((vu[0] | vu[1] | vu[2] | vu[3]) & 0x8000000080000000u) != 0;
#endif
}

inline bool AnyNegative4(TFloat4 v)
{
#if defined(__SSE__)
    return __builtin_ia32_movmskps(v) != 0;
#else
    typedef uint64_t TULong2 __attribute__((vector_size(16)));
    const auto vu = TULong2(v);
    return ((vu[0] | vu[1]) & 0x8000000080000000u) != 0;
#endif
}

// Four vectors as the rows of a square: rows become columns
inline void Transpose4(TFloat4* p)
{
    const TFloat4 a = __builtin_shufflevector(p[0], p[1], 0, 4, 1, 5),
                  b = __builtin_shufflevector(p[0], p[1], 2, 6, 3, 7);
    const TFloat4 c = __builtin_shufflevector(p[2], p[3], 0, 4, 1, 5),
                  d = __builtin_shufflevector(p[2], p[3], 2, 6, 3, 7);
    p[0] = __builtin_shufflevector(a, c, 0, 1, 4, 5);
    p[1] = __builtin_shufflevector(a, c, 2, 3, 6, 7);
    p[2] = __builtin_shufflevector(b, d, 0, 1, 4, 5);
    p[3] = __builtin_shufflevector(b, d, 2, 3, 6, 7);
}

// The same in both halves of eight lanes
inline void Transpose4(TFloat8* p)
{
    const TFloat8 a = __builtin_shufflevector(p[0], p[1], 0, 8, 1, 9, 4, 12, 5, 13),
                  b = __builtin_shufflevector(p[0], p[1], 2, 10, 3, 11, 6, 14, 7, 15);
    const TFloat8 c = __builtin_shufflevector(p[2], p[3], 0, 8, 1, 9, 4, 12, 5, 13),
                  d = __builtin_shufflevector(p[2], p[3], 2, 10, 3, 11, 6, 14, 7, 15);
    p[0] = __builtin_shufflevector(a, c, 0, 1, 8, 9, 4, 5, 12, 13);
    p[1] = __builtin_shufflevector(a, c, 2, 3, 10, 11, 6, 7, 14, 15);
    p[2] = __builtin_shufflevector(b, d, 0, 1, 8, 9, 4, 5, 12, 13);
    p[3] = __builtin_shufflevector(b, d, 2, 3, 10, 11, 6, 7, 14, 15);
}

// Eight vectors as the rows of a square: rows become columns
inline void Transpose8(TFloat8* p)
{
    Transpose4(p);
    Transpose4(p + 4);
    for (int i = 0; i < 4; ++i) {
        const TFloat8 a = p[i], b = p[i + 4];
        p[i] = __builtin_shufflevector(a, b, 0, 1, 2, 3, 8, 9, 10, 11);
        p[i + 4] = __builtin_shufflevector(a, b, 4, 5, 6, 7, 12, 13, 14, 15);
    }
}
}
