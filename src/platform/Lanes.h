#pragma once
#include <cstdint>
#include <type_traits>

inline namespace vxdsp {

// A host may be compiled for older processors than the library: no call between them passes these types
#pragma GCC diagnostic ignored "-Wpsabi"

// Lane types for portable SIMD: arithmetic and comparisons work lane by lane, `a > b ? a : b` chooses lane by lane.
// The compiler maps them to the processor's registers, on x86-64 and Arm alike. In loops that run for each sample,
// write Max8(a, b) (LaneLimits.h) or LaneByLane instead: without AVX g++ compares and chooses eight lanes one by one.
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

// Eight lanes as two vectors of four. Without registers for eight, g++ compares, chooses and shuffles such a vector
// well, but takes one of eight lanes apart into single values.
template <class T> struct THalves
{
    typedef T TFour __attribute__((vector_size(4 * sizeof(T))));
    typedef T TEight __attribute__((vector_size(8 * sizeof(T))));
    TFour m_Low, m_High;
};
template <class V> using TLaneOf = std::remove_cvref_t<decltype(V()[0])>;
// Halves and Join8 are written twice: g++ sends the cast through memory where registers hold eight lanes, and takes the
// shuffle apart where they hold four
template <class V> inline THalves<TLaneOf<V>> Halves(V v)
{
    if constexpr (kWideLanes)
        return { __builtin_shufflevector(v, v, 0, 1, 2, 3), __builtin_shufflevector(v, v, 4, 5, 6, 7) };
    else
        return __builtin_bit_cast(THalves<TLaneOf<V>>, v);
}
template <class V> inline auto Join8(V low, V high)
{
    typedef THalves<TLaneOf<V>> T;
    if constexpr (kWideLanes)
        return __builtin_shufflevector(low, high, 0, 1, 2, 3, 4, 5, 6, 7);
    else
        return __builtin_bit_cast(typename T::TEight, (T{ low, high }));
}
// The lower or higher halves of both
inline TFloat8 JoinLow8(TFloat8 a, TFloat8 b)
{
    if constexpr (kWideLanes)
        return __builtin_shufflevector(a, b, 0, 1, 2, 3, 8, 9, 10, 11);
    else
        return Join8(Halves(a).m_Low, Halves(b).m_Low);
}
inline TFloat8 JoinHigh8(TFloat8 a, TFloat8 b)
{
    if constexpr (kWideLanes)
        return __builtin_shufflevector(a, b, 4, 5, 6, 7, 12, 13, 14, 15);
    else
        return Join8(Halves(a).m_High, Halves(b).m_High);
}

inline TFloat8 Splat8(float f)
{
    if constexpr (kWideLanes)
        return TFloat8{ f, f, f, f, f, f, f, f };
    else
        return Join8(Splat4(f), Splat4(f));
}
inline float Sum8(TFloat8 v) { return Sum4(Halves(v).m_Low + Halves(v).m_High); }

// Answers f(v...), which may compare and choose, but treats each lane by itself. f takes `auto`: it gets as many lanes
// at once as a register holds.
template <class F, class... V> inline auto LaneByLane(F&& f, V... v)
{
    if constexpr (kWideLanes)
        return f(v...);
    else
        return Join8(f(Halves(v).m_Low...), f(Halves(v).m_High...));
}

inline bool AnyNegative4(TFloat4 v) // -0 counts as well
{
#if defined(__SSE__)
    return __builtin_ia32_movmskps(v) != 0;
#else
    typedef uint64_t TULong2 __attribute__((vector_size(16)));
    const auto vu = TULong2(v);
    return ((vu[0] | vu[1]) & 0x8000000080000000u) != 0;
#endif
}

inline bool AnyNegative8(TFloat8 v)
{
#if defined(__AVX__)
    return __builtin_ia32_movmskps256(v) != 0;
#else
    const auto halves = Halves(TInt8(v));
    return AnyNegative4(TFloat4(halves.m_Low | halves.m_High));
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
    if constexpr (kWideLanes) {
        const TFloat8 a = __builtin_shufflevector(p[0], p[1], 0, 8, 1, 9, 4, 12, 5, 13),
                      b = __builtin_shufflevector(p[0], p[1], 2, 10, 3, 11, 6, 14, 7, 15);
        const TFloat8 c = __builtin_shufflevector(p[2], p[3], 0, 8, 1, 9, 4, 12, 5, 13),
                      d = __builtin_shufflevector(p[2], p[3], 2, 10, 3, 11, 6, 14, 7, 15);
        p[0] = __builtin_shufflevector(a, c, 0, 1, 8, 9, 4, 5, 12, 13);
        p[1] = __builtin_shufflevector(a, c, 2, 3, 10, 11, 6, 7, 14, 15);
        p[2] = __builtin_shufflevector(b, d, 0, 1, 8, 9, 4, 5, 12, 13);
        p[3] = __builtin_shufflevector(b, d, 2, 3, 10, 11, 6, 7, 14, 15);
    } else {
        TFloat4 avLow[4], avHigh[4];
        for (int i = 0; i < 4; ++i) {
            avLow[i] = Halves(p[i]).m_Low;
            avHigh[i] = Halves(p[i]).m_High;
        }
        Transpose4(avLow);
        Transpose4(avHigh);
        for (int i = 0; i < 4; ++i)
            p[i] = Join8(avLow[i], avHigh[i]);
    }
}

// Eight vectors as the rows of a square: rows become columns
inline void Transpose8(TFloat8* p)
{
    Transpose4(p);
    Transpose4(p + 4);
    for (int i = 0; i < 4; ++i) {
        const TFloat8 a = p[i], b = p[i + 4];
        p[i] = JoinLow8(a, b);
        p[i + 4] = JoinHigh8(a, b);
    }
}
}
