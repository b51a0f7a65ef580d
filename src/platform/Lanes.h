#pragma once
#include <cstdint>

// Lane types for portable SIMD: arithmetic and comparisons work lane by lane, `a > b ? a : b` chooses lane by lane.
// The compiler maps them to the processor's registers, on x86-64 and Arm alike.
typedef float   TFloat4  __attribute__((vector_size(16)));
typedef float   TFloat8  __attribute__((vector_size(32)));
typedef double  TDouble2 __attribute__((vector_size(16)));
typedef double  TDouble4 __attribute__((vector_size(32)));
typedef int32_t TInt4    __attribute__((vector_size(16)));
typedef int32_t TInt8    __attribute__((vector_size(32)));

// The same types for memory of any alignment and for float arrays seen as lanes
typedef float   TFloat4U __attribute__((vector_size(16), aligned(4), may_alias));
typedef float   TFloat8U __attribute__((vector_size(32), aligned(4), may_alias));

inline TFloat4 Load4(const float* p) { return *reinterpret_cast<const TFloat4U*>(p); }
inline void Store4(float* p, TFloat4 v) { *reinterpret_cast<TFloat4U*>(p) = v; }
inline TFloat4 Splat4(float f) { return TFloat4{f, f, f, f}; }
inline TFloat4 Min4(TFloat4 a, TFloat4 b) { return a < b ? a : b; }
inline TFloat4 Max4(TFloat4 a, TFloat4 b) { return a > b ? a : b; }
inline TFloat4 Abs4(TFloat4 a) { return Max4(a, -a); }
inline float Sum4(TFloat4 v) { return (v[0] + v[1]) + (v[2] + v[3]); }
