/*
 * Element-by-element arithmetic on complex vectors whose real and imaginary parts lie in separate
 * arrays, with conversions to magnitude and phase and to interleaved pairs. Sums and real scaling
 * treat the two parts as independent real vectors, one after the other, while products need both
 * parts of an element at once. Interleaved data passes through Split, the arithmetic and then
 * Interleave; ToPolar and ToRect work on the pairs directly. No state is kept between calls.
 */
#pragma once
#include "platform/FFT.h"
#include "platform/VectorDSP.h"

inline namespace vxdsp {

// Arithmetic on split complex vectors, for DSPSplitComplex and DSPDoubleSplitComplex. Every element is an ordinary
// complex number here: with packed real spectra, the caller treats element 0 apart. Outputs may be inputs, except for
// Split and Interleave.
namespace Vec {
template <class S> inline void CAdd(const S& a, const S& b, const S& out, TLen n)
{
    // The whole of out.re is written before the imaginary parts are read, so out.re must not be
    // the im array of a or b.
    Add(a.re, b.re, out.re, n);
    Add(a.im, b.im, out.im, n);
}
template <class S> inline void CSub(const S& a, const S& b, const S& out, TLen n)
{
    Sub(a.re, b.re, out.re, n);
    Sub(a.im, b.im, out.im, n);
}

template <class S> inline void CMul(const S& a, const S& b, const S& out, TLen n, bool conjugateA)
{
    // Adding 0 makes decltype yield a value type instead of a reference. With a = 1+2i and b =
    // 3+4i the product is -5+10i, or 11-2i with conjugateA.
    const auto sign = decltype(*a.re + 0)(conjugateA ? -1 : 1);
    for (TLen i = 0; i < n; ++i) {
        // All four parts are copied before the first store, since out.im still needs the old real
        // parts when out is a or b.
        const auto ar = a.re[i], ai = sign * a.im[i], br = b.re[i], bi = b.im[i];
        out.re[i] = ar * br - ai * bi;
        out.im[i] = ar * bi + ai * br;
    }
}
template <class S> inline void CMulAdd(const S& a, const S& b, const S& c, const S& out, TLen n) // conj(a) b + c
{
    for (TLen i = 0; i < n; ++i) {
        const auto ar = a.re[i], ai = a.im[i], br = b.re[i], bi = b.im[i], cr = c.re[i], ci = c.im[i];
        // With a = 1+2i, b = 3+4i and c = 1+i this gives 1+3+8 = 12 and 1+4-6 = -1. Passing c as
        // out accumulates products over several calls.
        out.re[i] = cr + ar * br + ai * bi;
        out.im[i] = ci + ar * bi - ai * br;
    }
}
template <class S, class T> inline void CScaleReal(const S& a, const T* r, const S& out, TLen n)
{
    // r must not be out.re, because the second call reads r again after out.re was overwritten.
    Mul<T>(a.re, r, out.re, n);
    Mul<T>(a.im, r, out.im, n);
}
template <class S, class T> inline void CScaleScalar(const S& a, T re, T im, const S& out, TLen n)
{
    for (TLen i = 0; i < n; ++i) {
        const T ar = a.re[i], ai = a.im[i];
        out.re[i] = ar * re - ai * im;
        out.im[i] = ar * im + ai * re;
    }
}
template <class S, class T> inline void CMagnitudeSquared(const S& a, T* out, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[i] = a.re[i] * a.re[i] + a.im[i] * a.im[i];
}
template <class S, class T> inline void CMagnitude(const S& a, T* out, TLen n)
{
    for (TLen i = 0; i < n; ++i)
        out[i] = std::sqrt(a.re[i] * a.re[i] + a.im[i] * a.im[i]);
}
template <class S, class T> inline void CPhase(const S& a, T* out, TLen n)
{
    // Radians from -pi to pi. atan2 also accepts 0, 0, so a zero element doesn't produce NaN.
    for (TLen i = 0; i < n; ++i)
        out[i] = std::atan2(a.im[i], a.re[i]);
}

// Interleaved pairs: real and imaginary part to magnitude and phase, and back
template <class T> inline void ToPolar(const T* in, T* out, TLen pairs)
{
    for (TLen i = 0; i < pairs; ++i) {
        // Both numbers are read before either is replaced, which permits in == out. The pair 3, 4
        // becomes 5 and about 0.927.
        const T re = in[2 * i], im = in[2 * i + 1];
        out[2 * i] = std::sqrt(re * re + im * im);
        out[2 * i + 1] = std::atan2(im, re);
    }
}
template <class T> inline void ToRect(const T* in, T* out, TLen pairs)
{
    for (TLen i = 0; i < pairs; ++i) {
        const T magnitude = in[2 * i], phase = in[2 * i + 1];
        out[2 * i] = magnitude * std::cos(phase);
        out[2 * i + 1] = magnitude * std::sin(phase);
    }
}

// Interleaved pairs to split arrays and back; the stride is in numbers, 2 for pairs without gaps
template <class T, class S> inline void Split(const T* in, long stride, const S& out, TLen pairs)
{
    if (stride == 2)
        for (TLen i = 0; i < pairs; ++i) {
            out.re[i] = in[2 * i];
            out.im[i] = in[2 * i + 1];
        }
    else
        for (TLen i = 0; i < pairs; ++i) {
            // With stride 4, pair 3 comes from in[12] and in[13].
            out.re[i] = in[long(i) * stride];
            out.im[i] = in[long(i) * stride + 1];
        }
}
template <class T, class S> inline void Interleave(const S& in, T* out, long stride, TLen pairs)
{
    if (stride == 2)
        for (TLen i = 0; i < pairs; ++i) {
            const T re = in.re[i], im = in.im[i];
            out[2 * i] = re;
            out[2 * i + 1] = im;
        }
    else
        for (TLen i = 0; i < pairs; ++i) {
            // Numbers between the pairs keep their values: with stride 4, out[2] and out[3] aren't
            // touched.
            out[long(i) * stride] = in.re[i];
            out[long(i) * stride + 1] = in.im[i];
        }
}
}
}
