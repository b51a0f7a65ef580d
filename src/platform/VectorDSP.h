/*
 * Applies elementwise arithmetic, reductions, ramps, table reads, conversions, sorting and window
 * shapes to plain arrays, through function templates that keep no state. The caller owns the
 * buffers and answers for their lengths, since the loops check no bounds. Sums, means and dot
 * products all go through SumOf, the extreme values through BestOf and the windows through
 * CosineWindow, so a change in one of these reaches its users. A gain ramp that spans several
 * blocks lives in the caller's start variable, which must be handed from call to call.
 */
#pragma once
#include "platform/Lanes.h"
#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <limits>
#include <type_traits>

inline namespace vxdsp {

// Arithmetic on whole vectors of float or double. Inputs come first, then scalars, then the output, then the length;
// the output may be any of the inputs (same start) but a table, and a length of 0 does nothing. Only SortIndices
// allocates.
namespace Vec {
using TLen = unsigned long;
// Keeps the scalar out of template deduction: T comes from the pointers alone, so a double literal
// such as 0.5 converts to float for a float vector instead of making the deduction ambiguous.
template <class T> using TArg = std::type_identity_t<T>; // scalars follow the vectors' type

// Without input vectors, and copies
template <class T> inline void Clear(T* out, TLen n)
{
    // memset must not get a null pointer even for zero bytes, so an empty vector skips the call.
    if (n)
        std::memset(out, 0, n * sizeof(T));
}
// Strides count elements, not bytes. The index is cast to long before multiplying so that a
// negative stride stays signed and walks backwards from out.
template <class T> inline void Clear(T* out, long stride, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[long(i) * stride] = T(0);
}
template <class T> inline void Fill(TArg<T> value, T* out, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[i] = value;
}
template <class T> inline void Fill(TArg<T> value, T* out, long stride, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[long(i) * stride] = value;
}
template <class T> inline void Copy(const T* in, T* out, TLen n)
{
    // memmove rather than memcpy, so the two ranges may overlap at any offset.
    if (n && in != out)
        std::memmove(out, in, n * sizeof(T));
}
template <class T> inline void Copy(const T* in, long strideIn, T* out, long strideOut, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[long(i) * strideOut] = in[long(i) * strideIn];
}

// One vector
template <class T> inline void Negate(const T* x, T* out, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[i] = -x[i];
}
template <class T> inline void Abs(const T* x, T* out, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[i] = std::abs(x[i]);
}
template <class T> inline void Scale(const T* x, TArg<T> s, T* out, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[i] = x[i] * s;
}
template <class T> inline void AddScalar(const T* x, TArg<T> s, T* out, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[i] = x[i] + s;
}
template <class T> inline void ScaleAddScalar(const T* x, TArg<T> s, TArg<T> t, T* out, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[i] = x[i] * s + t;
}
template <class T> inline void Scale(const T* x, long strideIn, TArg<T> s, T* out, long strideOut, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[long(i) * strideOut] = x[long(i) * strideIn] * s;
}
template <class T> inline void Add(const T* a, long strideA, const T* b, long strideB, T* out, long strideOut, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[long(i) * strideOut] = a[long(i) * strideA] + b[long(i) * strideB];
}
template <class T> inline void ScalarDiv(TArg<T> s, const T* x, T* out, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[i] = s / x[i];
}
template <class T> inline void Reciprocal(const T* x, T* out, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[i] = T(1) / x[i];
}
template <class T> inline void Clip(const T* x, TArg<T> lo, TArg<T> hi, T* out, TLen n)
{
    // NaN fails both comparisons and passes through unchanged.
    for (TLen i = 0; i < n; ++i)
        out[i] = x[i] < lo ? lo : x[i] > hi ? hi : x[i];
}
// Values below t become t
template <class T> inline void Threshold(const T* x, TArg<T> t, T* out, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[i] = x[i] < t ? t : x[i];
}
template <class T> inline void Square(const T* x, T* out, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[i] = x[i] * x[i];
}
template <class T> inline void Sqrt(const T* x, T* out, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[i] = std::sqrt(x[i]);
}
template <class T> inline void Floor(const T* x, T* out, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[i] = std::floor(x[i]);
}
template <class T> inline void Exp(const T* x, T* out, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[i] = std::exp(x[i]);
}
template <class T> inline void Exp2(const T* x, T* out, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[i] = std::exp2(x[i]);
}
template <class T> inline void Log(const T* x, T* out, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[i] = std::log(x[i]);
}
template <class T> inline void Log2(const T* x, T* out, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[i] = std::log2(x[i]);
}
template <class T> inline void Log10(const T* x, T* out, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[i] = std::log10(x[i]);
}
template <class T> inline void Sin(const T* x, T* out, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[i] = std::sin(x[i]);
}
template <class T> inline void Cos(const T* x, T* out, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[i] = std::cos(x[i]);
}
template <class T> inline void Tan(const T* x, T* out, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[i] = std::tan(x[i]);
}
template <class T> inline void Fraction(const T* x, T* out, TLen n)
{
    // trunc rounds towards zero, so the result keeps the sign of x: -1.25 gives -0.25, where floor
    // would give 0.75.
    for (TLen i = 0; i < n; ++i)
        out[i] = x[i] - std::trunc(x[i]);
}
template <class T> inline void AmpToDb(const T* x, TArg<T> ref, T* out, TLen n)
{
    // An amplitude of half the reference gives about -6.02 dB, zero gives minus infinity and a
    // negative ratio NaN.
    for (TLen i = 0; i < n; ++i)
        out[i] = T(20) * std::log10(x[i] / ref);
}
template <class T> inline void PowerToDb(const T* x, TArg<T> ref, T* out, TLen n)
{
    // Power grows with the square of the amplitude, hence 10 instead of 20: a quarter of the
    // reference power gives the same -6.02 dB as half the amplitude.
    for (TLen i = 0; i < n; ++i)
        out[i] = T(10) * std::log10(x[i] / ref);
}
template <class T> inline void SinCos(const T* x, T* sine, T* cosine, TLen n)
{
    for (TLen i = 0; i < n; ++i) {
        // Read before either output is written, so that sine or cosine may be x itself.
        const T v = x[i];
        sine[i] = std::sin(v);
        cosine[i] = std::cos(v);
    }
}
template <class T> inline void Reverse(T* x, TLen n) { std::reverse(x, x + n); }
template <class T> inline void Swap(T* a, T* b, TLen n) { std::swap_ranges(a, a + n, b); }

// Two and three vectors
template <class T> inline void Add(const T* a, const T* b, T* out, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[i] = a[i] + b[i];
}
template <class T> inline void Sub(const T* a, const T* b, T* out, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[i] = a[i] - b[i];
}
template <class T> inline void Mul(const T* a, const T* b, T* out, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[i] = a[i] * b[i];
}
template <class T> inline void Div(const T* a, const T* b, T* out, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[i] = a[i] / b[i];
}
template <class T> inline void Max(const T* a, const T* b, T* out, TLen n)
{
    // A comparison with NaN is false and selects b, so a NaN in a is replaced by b's value while a
    // NaN in b gets through. Swapping the operands would change that; Min behaves alike.
    for (TLen i = 0; i < n; ++i)
        out[i] = a[i] > b[i] ? a[i] : b[i];
}
template <class T> inline void Min(const T* a, const T* b, T* out, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[i] = a[i] < b[i] ? a[i] : b[i];
}
template <class T> inline void Fmod(const T* a, const T* b, T* out, TLen n)
{
    // The result takes the sign of a: -5.5 and 2 give -1.5.
    for (TLen i = 0; i < n; ++i)
        out[i] = std::fmod(a[i], b[i]);
}
// a to the power of b
template <class T> inline void Pow(const T* a, const T* b, T* out, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[i] = std::pow(a[i], b[i]);
}
// The angle of x = b and y = a
template <class T> inline void Atan2(const T* a, const T* b, T* out, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[i] = std::atan2(a[i], b[i]);
}
template <class T> inline void MulAdd(const T* a, const T* b, const T* c, T* out, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[i] = a[i] * b[i] + c[i];
}
template <class T> inline void MulSub(const T* a, const T* b, const T* c, T* out, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[i] = a[i] * b[i] - c[i];
}
template <class T> inline void AddMul(const T* a, const T* b, const T* c, T* out, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[i] = (a[i] + b[i]) * c[i];
}
template <class T> inline void ScaleAdd(const T* x, TArg<T> s, const T* y, T* out, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[i] = x[i] * s + y[i];
}

// c[0] x^degree + ... + c[degree]
template <class T> inline void Poly(const T* c, long degree, const T* x, T* out, TLen n)
{
    for (TLen i = 0; i < n; ++i) {
        const T v = x[i];
        // Horner's scheme, one multiplication and one addition per degree. With c = {2, 3, 4},
        // degree 2 and x = 2 the sum goes 2, 7, 18. The table c holds degree + 1 entries, and
        // degree 0 gives the constant c[0].
        T sum = c[0];
        for (long k = 1; k <= degree; ++k)
            sum = sum * v + c[k];
        out[i] = sum;
    }
}

// Reductions. Sums run in eight partial sums, which vectorises and keeps rounding small.
template <class T, class F> inline T SumOf(TLen n, F&& term)
{
    // Starts at zero, so an empty vector sums to 0.
    T part[8] = {};
    // For n = 19, whole is 16 and rest is 3: two full rounds of eight, then the last three terms
    // go into the first three partial sums.
    const TLen rest = n % 8, whole = n - rest;
    for (TLen i = 0; i < whole; i += 8)
        for (TLen k = 0; k < 8; ++k)
            part[k] += term(i + k);
    for (TLen k = 0; k < rest; ++k)
        part[k] += term(whole + k);
    // The order of these additions is part of the result, because floating-point addition isn't
    // associative; regrouping them can change the last bits.
    return ((part[0] + part[4]) + (part[1] + part[5])) + ((part[2] + part[6]) + (part[3] + part[7]));
}
template <class T> inline T Sum(const T* x, TLen n)
{
    return SumOf<T>(n, [=](TLen i) { return x[i]; });
}
// The test for 0 avoids 0 / 0, which would make the mean of an empty vector NaN.
template <class T> inline T Mean(const T* x, TLen n) { return n ? Sum(x, n) / T(n) : T(0); }
template <class T> inline T SumSquares(const T* x, TLen n)
{
    return SumOf<T>(n, [=](TLen i) { return x[i] * x[i]; });
}
template <class T> inline T MeanSquare(const T* x, TLen n) { return n ? SumSquares(x, n) / T(n) : T(0); }
template <class T> inline T Dot(const T* a, const T* b, TLen n)
{
    return SumOf<T>(n, [=](TLen i) { return a[i] * b[i]; });
}

// Written in lanes, because the compiler doesn't vectorise it: with NaN the order of comparisons matters
template <class T, class F> inline T BestOf(TLen n, T first, F&& better, const T* x)
{
    // Eight values per vector. The alignment is lowered to that of T because x may start at any
    // element, and may_alias permits reading the array through this type.
    typedef T TLanes __attribute__((vector_size(8 * sizeof(T)), aligned(alignof(T)), may_alias));
    // Adding a scalar to a zero vector spreads it over all lanes. Both accumulators start from
    // first, which is also the result when n is 0.
    TLanes a = TLanes{} + first, b = a;
    TLen i = 0;
    for (; i + 16 <= n; i += 16) {
        // The new value comes first and the best so far second. The functions passed as better
        // return their second argument when the comparison fails, so the order decides what NaN
        // does.
        a = LaneByLane(better, *reinterpret_cast<const TLanes*>(x + i), a);
        b = LaneByLane(better, *reinterpret_cast<const TLanes*>(x + i + 8), b);
    }
    // Folds sixteen lanes down to one: b into a, then the upper four lanes onto the lower four,
    // then lanes 2 and 3 onto 0 and 1, and finally lane 1 onto lane 0. Lanes above the part still
    // in use hold leftovers that no longer count.
    a = better(b, a);
    a = better(__builtin_shufflevector(a, a, 4, 5, 6, 7, 4, 5, 6, 7), a);
    a = better(__builtin_shufflevector(a, a, 2, 3, 2, 3, 2, 3, 2, 3), a);
    T best = better(T(a[1]), T(a[0]));
    // Up to 15 values remain. For n = 21 the loop above stops at i = 16, x moves there and i
    // becomes the countdown 5.
    for (x += i, i = n % 16; i > 0; --i)
        best = better(*x++, best);
    return best;
}
template <class T> inline T MaxValue(const T* x, TLen n)
{
    // Any finite value beats minus infinity, which is therefore the answer only for vectors
    // without a larger number, such as an empty one. The lambda is generic because BestOf calls it
    // with whole vectors as well as with single values.
    return BestOf(
        n, -std::numeric_limits<T>::infinity(), [](auto a, auto b) { return a > b ? a : b; }, x);
}
template <class T> inline T MinValue(const T* x, TLen n)
{
    return BestOf(
        n, std::numeric_limits<T>::infinity(), [](auto a, auto b) { return a < b ? a : b; }, x);
}
template <class T> inline T MaxMagnitude(const T* x, TLen n)
{
    return BestOf(
        n, T(0),
        [](auto a, auto b) {
            // Only a needs its sign removed: b is the starting 0 or an earlier result, so it isn't
            // negative. Written as a comparison because std::abs doesn't take vectors.
            a = a > -a ? a : -a;
            return a > b ? a : b;
        },
        x);
}
// First occurrence; 0 for an empty vector
template <class T> inline TLen MaxIndex(const T* x, TLen n) { return n ? TLen(std::max_element(x, x + n) - x) : 0; }
template <class T> inline TLen MinIndex(const T* x, TLen n) { return n ? TLen(std::min_element(x, x + n) - x) : 0; }

// Ramps. The index has 32 bits, because that converts to floating point in one instruction.
template <class T> inline void Ramp(TArg<T> start, TArg<T> step, T* out, TLen n)
{
    // Each value is computed from i instead of by repeated addition, so rounding errors don't pile
    // up along the ramp. n must fit into int32_t.
    for (int32_t i = 0; i < int32_t(n); ++i)
        out[i] = start + T(i) * step;
}
template <class T> inline void RampTo(TArg<T> a, TArg<T> b, T* out, TLen n) // from a to b, both included
{
    // Must come first, as n - 1 would wrap around for 0.
    if (!n)
        return;
    // n values span n - 1 steps: from 0 to 1 with n = 5 the step is 0.25. A single value has no
    // step, and the next line sets it to b.
    Ramp<T>(a, n > 1 ? (b - a) / T(n - 1) : T(0), out, n);
    // Stored directly, because a + (n - 1) * step can miss b by a rounding error.
    out[n - 1] = b;
}
// start advances by n steps, so that the next call continues the ramp
template <class T> inline void RampMul(const T* in, T& start, TArg<T> step, T* out, TLen n)
{
    // A local copy, since writes to out might otherwise alter start as far as the compiler can
    // tell. With start 0, step 0.25 and n = 4 the gains are 0, 0.25, 0.5 and 0.75, and start
    // leaves as 1.
    const T from = start;
    for (int32_t i = 0; i < int32_t(n); ++i)
        out[i] = in[i] * (from + T(i) * step);
    start = from + T(n) * step;
}
template <class T> inline void RampMulAdd(const T* in, T& start, TArg<T> step, T* out, TLen n)
{
    const T from = start;
    for (int32_t i = 0; i < int32_t(n); ++i)
        out[i] += in[i] * (from + T(i) * step);
    start = from + T(n) * step;
}
template <class T>
inline void RampMulStereo(const T* inL, const T* inR, T& start, TArg<T> step, T* outL, T* outR, TLen n)
{
    // The left channel ramps on a copy, so both channels get the same gains and start advances
    // once, in the second call.
    T from = start;
    RampMul(inL, from, step, outL, n);
    RampMul(inR, start, step, outR, n);
}
template <class T>
inline void RampMulAddStereo(const T* inL, const T* inR, T& start, TArg<T> step, T* outL, T* outR, TLen n)
{
    T from = start;
    RampMulAdd(inL, from, step, outL, n);
    RampMulAdd(inR, start, step, outR, n);
}

// Tables read at fractional positions
template <class T> inline void InterpLinear(const T* table, const T* pos, T* out, TLen n)
{
    for (TLen i = 0; i < n; ++i) {
        // The conversion cuts off the fraction: position 2.25 reads entries 2 and 3 with f = 0.25.
        // Entry j + 1 is read even when f is 0, so the table must extend one entry past the
        // highest whole position.
        const int32_t j = int32_t(pos[i]);
        const T f = pos[i] - T(j);
        out[i] = table[j] + f * (table[j + 1] - table[j]);
    }
}
// Also reads the entry before the position
template <class T> inline void InterpQuadratic(const T* table, const T* pos, T* out, TLen n)
{
    for (TLen i = 0; i < n; ++i) {
        const int32_t j = int32_t(pos[i]);
        // The parabola through the three entries. Their weights add up to 1: for f = 0.5 they are
        // -0.125, 0.75 and 0.375, and for f = 0 only table[j] counts.
        const T f = pos[i] - T(j), f2 = f * f;
        out[i] = table[j - 1] * (T(0.5) * (f2 - f)) + table[j] * (T(1) - f2) + table[j + 1] * (T(0.5) * (f2 + f));
    }
}
// Reads the table at in * scale + offset, clipped to the table
template <class T>
inline void TableLookup(const T* in, TArg<T> scale, TArg<T> offset, const T* table, long size, T* out, TLen n)
{
    // The table needs at least one entry, so size must be 1 or more.
    const T last = T(size - 1);
    for (TLen i = 0; i < n; ++i) {
        T p = in[i] * scale + offset;
        p = p > T(0) ? (p < last ? p : last) : T(0); // NaN reads the first entry
        const int32_t j = int32_t(p);
        // On the last entry there is no right neighbour, so k stays at j and the difference below
        // becomes 0.
        const int32_t k = j + 1 < size ? j + 1 : j;
        out[i] = table[j] + (p - T(j)) * (table[k] - table[j]);
    }
}
// Samples the curve through rising points (x, y) at 0, 1, ... n - 1; before the first and behind the last point their
// values hold
template <class T> inline void PiecewiseLinear(const T* x, const T* y, long points, T* out, TLen n)
{
    // Counts the points at or before p. As p only rises, k never goes back, and the whole call
    // takes about n + points steps.
    long k = 0;
    for (TLen i = 0; i < n; ++i) {
        const T p = T(i);
        // Passing equal positions together leaves x[k - 1] <= p < x[k], so the division below
        // never sees a zero width. For points (2, 10) and (6, 30), p = 3 gives k = 1 and 10 + 1 /
        // 4 * 20 = 15.
        while (k < points && x[k] <= p)
            ++k;
        if (points <= 0)
            out[i] = T(0);
        else if (k == 0 || k == points)
            out[i] = y[k ? points - 1 : 0];
        else
            out[i] = y[k - 1] + (p - x[k - 1]) / (x[k] - x[k - 1]) * (y[k] - y[k - 1]);
    }
}

// Conversions round to the nearest integer, ties to even
template <class T> inline void FloatToInt32(const T* in, int32_t* out, TLen n)
{
    // No clipping here, so the rounded values must fit into int32_t. Ties go to even in the
    // default rounding mode: 2.5 gives 2 and 3.5 gives 4.
    for (TLen i = 0; i < n; ++i)
        out[i] = int32_t(std::nearbyint(in[i]));
}
template <class T> inline void FloatToInt16(const T* in, int16_t* out, TLen n)
{
    // Clipped first, so 40000 becomes 32767 instead of overflowing. Nothing is scaled: 1.0 becomes
    // 1, not full scale.
    for (TLen i = 0; i < n; ++i)
        out[i] = int16_t(std::nearbyint(in[i] < T(-32768) ? T(-32768) : in[i] > T(32767) ? T(32767) : in[i]));
}
template <class T> inline void Int16ToFloat(const int16_t* in, T* out, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[i] = T(in[i]);
}
inline void FloatToDouble(const float* in, double* out, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[i] = in[i];
}
inline void DoubleToFloat(const double* in, float* out, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[i] = float(in[i]);
}

template <class T> inline void Sort(T* x, TLen n, bool ascending)
{
    // The values must be free of NaN, which has no consistent place in the order that std::sort
    // requires.
    if (ascending)
        std::sort(x, x + n);
    else
        std::sort(x, x + n, [](T a, T b) { return a > b; });
}
// Orders the given list of indices by the values they point to; equal values keep their order. Allocates.
template <class T> inline void SortIndices(const T* x, unsigned long* idx, TLen n, bool ascending)
{
    // The caller fills idx beforehand, and x itself stays as it is: x = {3, 1, 2} with idx = {0,
    // 1, 2} ascending gives {1, 2, 0}. Descending uses its own comparison, because reversing an
    // ascending result would also reverse equal values.
    std::stable_sort(idx, idx + n,
                     [=](unsigned long a, unsigned long b) { return ascending ? x[a] < x[b] : x[a] > x[b]; });
}

// Windows. A periodic one repeats after n samples, a symmetric one begins and ends with the same value.
template <class T> inline void CosineWindow(T* out, TLen n, bool periodic, double a0, double a1, double a2)
{
    // A symmetric window of one sample would divide by 0, so its step is 0. A periodic Hann window
    // with n = 4 and a symmetric one with n = 5 share the step pi / 2 and begin 0, 0.5, 1, 0.5;
    // the symmetric one adds the closing 0.
    const double step = n > 1 || periodic ? 2.0 * M_PI / double(periodic ? n : n - 1) : 0.0;
    for (TLen i = 0; i < n; ++i)
        out[i] = T(a0 - a1 * std::cos(step * double(i)) + a2 * std::cos(2.0 * step * double(i)));
}
template <class T> inline void Hann(T* out, TLen n, bool periodic) { CosineWindow(out, n, periodic, 0.5, 0.5, 0.0); }
template <class T> inline void Hamming(T* out, TLen n, bool periodic)
{
    // Starts at 0.54 - 0.46 = 0.08, so unlike the Hann window it doesn't fall to 0 at the edge.
    CosineWindow(out, n, periodic, 0.54, 0.46, 0.0);
}
template <class T> inline void Blackman(T* out, TLen n, bool periodic)
{
    CosineWindow(out, n, periodic, 0.42, 0.5, 0.08);
}
}
}
