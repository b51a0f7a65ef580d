/*
 * Computes Fourier transforms from prepared tables. A plan carries the radices, the row order, the
 * factors and pointers to the functions of one TKernel. Complex reads the input in the first row
 * pass, works in scratch memory, and writes the output in the last pass, so input and output may
 * be the same arrays. Join and Part convert between the spectrum of N/2 complex points and that of
 * N real ones. The kernels walk through the factors with moving pointers and check nothing, so
 * their loops and those that fill the tables must change together.
 */
#pragma once
#include "platform/AlignedBuffer.h"
#include <cstdint>
#include <vector>

inline namespace vxdsp {

// The passes of the Fourier transform, for one element type T and W lanes. M complex points are seen as L = M / W rows
// of W consecutive values: a transform down the rows works in all lanes at once, then one pass joins the lanes.
// Included by FFT.cpp and FFTWide.cpp only.

// Factors and orders for M points, in the order in which the kernels read them, and the kernels themselves
template <class T> struct TFFTPlan
{
    // For the lane kernels, L must be a multiple of W. The kernels for a few points leave L at 0
    // and don't read it.
    size_t M = 0, L = 0;
    std::vector<uint8_t> radices; // of the row passes; their product is L
    std::vector<uint32_t> order;  // first row that each block of the first pass reads
    // Factors as real and imaginary parts: rows has single pairs for the passes after the first,
    // last and split have W real parts followed by W imaginary ones. The lane width is baked into
    // the last two, so tables and kernels must be made for the same W.
    CAlignedBuffer<T> rows, last, split;
    // sRe and sIm are scratch arrays of M values each, aligned for the lanes, and must not overlap
    // the input or output.
    void (*complex)(const TFFTPlan&, const T* inRe, const T* inIm, T* outRe, T* outIm, T* sRe, T* sIm) = nullptr;
    void (*join)(const TFFTPlan&, T* re, T* im) = nullptr; // spectrum of N/2 complex points to that of N real ones
    void (*part)(const TFFTPlan&, const T* inRe, const T* inIm, T* outRe, T* outIm) = nullptr; // the way back
};

// Sets the kernels for lanes of 64 bytes, which the processor must support; false: there are none
bool SetWideFFTKernels(TFFTPlan<float>& plan);
bool SetWideFFTKernels(TFFTPlan<double>& plan);

namespace {
// The unnamed namespace gives each source file that includes this its own copy of the kernels.
// Otherwise the linker could merge copies that were compiled for different processors. TFFTPlan
// stays outside, because it is passed between the files.
template <class T> using TPlan = TFFTPlan<T>;
// The butterflies get their loads and stores as lambdas. Forced inlining turns each pass into one
// straight loop body, without calls that pass vectors through memory.
#define FFT_INLINE inline __attribute__((always_inline))
#define FFT_INLINE_LAMBDA __attribute__((always_inline))

// Types of W lanes. V: values; A: aligned memory; U: memory of any alignment.
template <class T, int W> struct TLanes;
// With one lane everything is a plain number, so Join and Part also work for sizes that are too
// small for vectors.
template <class T> struct TLanes<T, 1>
{
    typedef T V;
    typedef T A;
    typedef T U;
};
// may_alias lets the kernels read arrays of T as vectors without breaking the aliasing rules. U
// lowers the alignment to that of one element, since callers may pass arrays at any address; A
// must be aligned to the full vector.
#define FFT_LANES(T, W)                                                                         \
    template <> struct TLanes<T, W>                                                             \
    {                                                                                           \
        typedef T V __attribute__((vector_size(W * sizeof(T))));                                \
        typedef T A __attribute__((vector_size(W * sizeof(T)), may_alias));                     \
        typedef T U __attribute__((vector_size(W * sizeof(T)), aligned(sizeof(T)), may_alias)); \
    }
FFT_LANES(float, 4);
FFT_LANES(float, 8);
FFT_LANES(double, 2);
FFT_LANES(double, 4);
FFT_LANES(float, 16);
FFT_LANES(double, 8);

// V is a vector in the kernels and a single number in the tables.
template <class V> struct TPair
{
    V re, im;
};

// Replaces four values by their transform, in natural order. The factor -i needs no
// multiplication, just a swap and a sign: for the input 0, 1, 0, 0, d1r is 1, and b becomes (0,
// -1), which is -i.
template <class V> FFT_INLINE void Dft4(TPair<V>& a, TPair<V>& b, TPair<V>& c, TPair<V>& d)
{
    const V s0r = a.re + c.re, s0i = a.im + c.im, d0r = a.re - c.re, d0i = a.im - c.im;
    const V s1r = b.re + d.re, s1i = b.im + d.im, d1r = b.re - d.re, d1i = b.im - d.im;
    a = { s0r + s1r, s0i + s1i };
    b = { d0r + d1i, d0i - d1r };
    c = { s0r - s1r, s0i - s1i };
    d = { d0r - d1i, d0i + d1r };
}

// A transform of R points, which it reads by load(0 ... R - 1) and writes by store(0 ... R - 1, value). Everything is
// loaded before the first store. The even half is computed before the odd one is loaded, which saves registers.
template <class T, class V, int R, class FLoad, class FStore> FFT_INLINE void Dft(FLoad load, FStore store)
{
    typedef TPair<V> P;
    if constexpr (R == 2) {
        const P a = load(0), b = load(1);
        store(0, P{ a.re + b.re, a.im + b.im });
        store(1, P{ a.re - b.re, a.im - b.im });
    } else if constexpr (R == 4) {
        P a = load(0), b = load(1), c = load(2), d = load(3);
        Dft4(a, b, c, d);
        store(0, a);
        store(1, b);
        store(2, c);
        store(3, d);
    } else if constexpr (R == 16) {
        constexpr T c = T(0.92387953251128675613), s = T(0.38268343236508977173), h = T(0.70710678118654752440);
        // Cosine and sine of i sixteenths of the circle, the factors for the odd half.
        constexpr T aCos[] = { 1, c, h, s, 0, -s, -h, -c }, aSin[] = { 0, s, h, c, 1, c, h, s };
        P aEven[8], aOdd[8];
        // The halves go to local arrays instead of to store, so that here, too, everything is
        // loaded before the first store.
        Dft<T, V, 8>([&](size_t i) FFT_INLINE_LAMBDA { return load(2 * i); },
                     [&](size_t i, P v) FFT_INLINE_LAMBDA { aEven[i] = v; });
        Dft<T, V, 8>([&](size_t i) FFT_INLINE_LAMBDA { return load(2 * i + 1); },
                     [&](size_t i, P v) FFT_INLINE_LAMBDA { aOdd[i] = v; });
#pragma GCC unroll 8
        for (size_t i = 0; i < 8; ++i) {
            const P e = aEven[i], o = aOdd[i];
            // Multiplies by e^(-2 pi i i / 16). The cases 0 and 4 are factors of 1 and -i and save
            // the multiplications. Output i + 8 has the opposite factor, hence the minus below.
            const P t = i == 0   ? o
                        : i == 4 ? P{ o.im, -o.re }
                                 : P{ o.re * aCos[i] + o.im * aSin[i], o.im * aCos[i] - o.re * aSin[i] };
            store(i, P{ e.re + t.re, e.im + t.im });
            store(i + 8, P{ e.re - t.re, e.im - t.im });
        }
    } else {
        static_assert(R == 8);
        constexpr T h = T(0.70710678118654752440);
        P e0 = load(0), e1 = load(2), e2 = load(4), e3 = load(6);
        Dft4(e0, e1, e2, e3);
        // The odd results are turned by 0, 45, 90 and 135 degrees before they are added to the
        // even ones or subtracted from them.
        P o0 = load(1), o1 = load(3), o2 = load(5), o3 = load(7);
        Dft4(o0, o1, o2, o3);
        store(0, P{ e0.re + o0.re, e0.im + o0.im });
        store(4, P{ e0.re - o0.re, e0.im - o0.im });
        // For output 1 the factor is h (1 - i), which gives ((re + im) h, (im - re) h): two
        // additions and two multiplications instead of a full complex product.
        const V p = o1.im + o1.re, q = o1.im - o1.re;
        store(1, P{ e1.re + p * h, e1.im + q * h });
        store(5, P{ e1.re - p * h, e1.im - q * h });
        store(2, P{ e2.re + o2.im, e2.im - o2.re });
        store(6, P{ e2.re - o2.im, e2.im + o2.re });
        // For output 3 the factor is h (-1 - i), so the real part is (im - re) h and the imaginary
        // one -(im + re) h.
        const V u = o3.im - o3.re, v = o3.im + o3.re;
        store(3, P{ e3.re + u * h, e3.im - v * h });
        store(7, P{ e3.re - u * h, e3.im + v * h });
    }
}

template <class T, int W> struct TKernel
{
    typedef typename TLanes<T, W>::V V;
    typedef typename TLanes<T, W>::A A;
    typedef typename TLanes<T, W>::U U;
    typedef TPair<V> P;

    // Goes through U, so p needs no more alignment than a T. Scratch memory and factors are
    // accessed through A instead.
    static FFT_INLINE V Load(const T* p) { return *reinterpret_cast<const U*>(p); }
    static FFT_INLINE void Store(T* p, V v) { *reinterpret_cast<U*>(p) = v; }

    // Join and Part need this because the mirrored bins M - k run downwards while k runs upwards.
    static FFT_INLINE V Reverse(V v)
    {
        if constexpr (W == 1)
            return v;
        else if constexpr (W == 2)
            return __builtin_shufflevector(v, v, 1, 0);
        else if constexpr (W == 4)
            return __builtin_shufflevector(v, v, 3, 2, 1, 0);
        else if constexpr (W == 8)
            return __builtin_shufflevector(v, v, 7, 6, 5, 4, 3, 2, 1, 0);
        else
            return __builtin_shufflevector(v, v, 15, 14, 13, 12, 11, 10, 9, 8, 7, 6, 5, 4, 3, 2, 1, 0);
    }

    // Turns W rows of W lanes around: afterwards v[i] holds lane i of all former rows. In the
    // shuffles, indices below W choose from the first operand and the others from the second. With
    // W = 2, rows (a0, a1) and (b0, b1) become (a0, b0) and (a1, b1).
    static FFT_INLINE void Transpose(V* v)
    {
        if constexpr (W == 2) {
            const V a = v[0], b = v[1];
            v[0] = __builtin_shufflevector(a, b, 0, 2);
            v[1] = __builtin_shufflevector(a, b, 1, 3);
        } else if constexpr (W == 4 && sizeof(T) == 8) { // halves of 128 bits first, because they are cheap as loads
            const V a = __builtin_shufflevector(v[0], v[2], 0, 1, 4, 5),
                    b = __builtin_shufflevector(v[0], v[2], 2, 3, 6, 7);
            const V c = __builtin_shufflevector(v[1], v[3], 0, 1, 4, 5),
                    d = __builtin_shufflevector(v[1], v[3], 2, 3, 6, 7);
            v[0] = __builtin_shufflevector(a, c, 0, 4, 2, 6);
            v[1] = __builtin_shufflevector(a, c, 1, 5, 3, 7);
            v[2] = __builtin_shufflevector(b, d, 0, 4, 2, 6);
            v[3] = __builtin_shufflevector(b, d, 1, 5, 3, 7);
        } else if constexpr (W == 4) {
            const V a = __builtin_shufflevector(v[0], v[1], 0, 4, 1, 5),
                    b = __builtin_shufflevector(v[0], v[1], 2, 6, 3, 7);
            const V c = __builtin_shufflevector(v[2], v[3], 0, 4, 1, 5),
                    d = __builtin_shufflevector(v[2], v[3], 2, 6, 3, 7);
            v[0] = __builtin_shufflevector(a, c, 0, 1, 4, 5);
            v[1] = __builtin_shufflevector(a, c, 2, 3, 6, 7);
            v[2] = __builtin_shufflevector(b, d, 0, 1, 4, 5);
            v[3] = __builtin_shufflevector(b, d, 2, 3, 6, 7);
        } else if constexpr (W == 16) { // transposes squares of four, then these squares among themselves
            // After this loop, quarter q of a[i + j] holds column j + 4 q of rows i to i + 3. With
            // i = 4, j = 1 and q = 2, these are the elements 9 of rows 4 to 7.
            V a[16];
            for (int i = 0; i < 16; i += 4) {
                const V p = __builtin_shufflevector(v[i], v[i + 1], 0, 16, 1, 17, 4, 20, 5, 21, 8, 24, 9, 25, 12, 28,
                                                    13, 29),
                        q = __builtin_shufflevector(v[i], v[i + 1], 2, 18, 3, 19, 6, 22, 7, 23, 10, 26, 11, 27, 14, 30,
                                                    15, 31);
                const V r = __builtin_shufflevector(v[i + 2], v[i + 3], 0, 16, 1, 17, 4, 20, 5, 21, 8, 24, 9, 25, 12,
                                                    28, 13, 29),
                        s = __builtin_shufflevector(v[i + 2], v[i + 3], 2, 18, 3, 19, 6, 22, 7, 23, 10, 26, 11, 27, 14,
                                                    30, 15, 31);
                a[i] = __builtin_shufflevector(p, r, 0, 1, 16, 17, 4, 5, 20, 21, 8, 9, 24, 25, 12, 13, 28, 29);
                a[i + 1] = __builtin_shufflevector(p, r, 2, 3, 18, 19, 6, 7, 22, 23, 10, 11, 26, 27, 14, 15, 30, 31);
                a[i + 2] = __builtin_shufflevector(q, s, 0, 1, 16, 17, 4, 5, 20, 21, 8, 9, 24, 25, 12, 13, 28, 29);
                a[i + 3] = __builtin_shufflevector(q, s, 2, 3, 18, 19, 6, 7, 22, 23, 10, 11, 26, 27, 14, 15, 30, 31);
            }
            // Collects the same quarter of four vectors: quarter 0 gives column i, quarter 1
            // column i + 4, and so on. p and r carry the lower two quarters, q and s the upper
            // two.
            for (int i = 0; i < 4; ++i) {
                const V p = __builtin_shufflevector(a[i], a[i + 4], 0, 1, 2, 3, 4, 5, 6, 7, 16, 17, 18, 19, 20, 21, 22,
                                                    23),
                        q = __builtin_shufflevector(a[i], a[i + 4], 8, 9, 10, 11, 12, 13, 14, 15, 24, 25, 26, 27, 28,
                                                    29, 30, 31);
                const V r = __builtin_shufflevector(a[i + 8], a[i + 12], 0, 1, 2, 3, 4, 5, 6, 7, 16, 17, 18, 19, 20, 21,
                                                    22, 23),
                        s = __builtin_shufflevector(a[i + 8], a[i + 12], 8, 9, 10, 11, 12, 13, 14, 15, 24, 25, 26, 27,
                                                    28, 29, 30, 31);
                v[i] = __builtin_shufflevector(p, r, 0, 1, 2, 3, 8, 9, 10, 11, 16, 17, 18, 19, 24, 25, 26, 27);
                v[i + 4] = __builtin_shufflevector(p, r, 4, 5, 6, 7, 12, 13, 14, 15, 20, 21, 22, 23, 28, 29, 30, 31);
                v[i + 8] = __builtin_shufflevector(q, s, 0, 1, 2, 3, 8, 9, 10, 11, 16, 17, 18, 19, 24, 25, 26, 27);
                v[i + 12] = __builtin_shufflevector(q, s, 4, 5, 6, 7, 12, 13, 14, 15, 20, 21, 22, 23, 28, 29, 30, 31);
            }
        } else {
            // Swaps halves first: a[0] to a[3] get the lower halves of all rows, a[4] to a[7] the
            // upper ones. The second loop then transposes squares of four inside the halves, so i
            // = 0 yields columns 0 to 3 and i = 4 columns 4 to 7.
            V a[8];
            for (int i = 0; i < 4; ++i) {
                a[i] = __builtin_shufflevector(v[i], v[i + 4], 0, 1, 2, 3, 8, 9, 10, 11);
                a[i + 4] = __builtin_shufflevector(v[i], v[i + 4], 4, 5, 6, 7, 12, 13, 14, 15);
            }
            for (int i = 0; i < 8; i += 4) {
                const V p = __builtin_shufflevector(a[i], a[i + 1], 0, 8, 1, 9, 4, 12, 5, 13),
                        q = __builtin_shufflevector(a[i], a[i + 1], 2, 10, 3, 11, 6, 14, 7, 15);
                const V r = __builtin_shufflevector(a[i + 2], a[i + 3], 0, 8, 1, 9, 4, 12, 5, 13),
                        s = __builtin_shufflevector(a[i + 2], a[i + 3], 2, 10, 3, 11, 6, 14, 7, 15);
                v[i] = __builtin_shufflevector(p, r, 0, 1, 8, 9, 4, 5, 12, 13);
                v[i + 1] = __builtin_shufflevector(p, r, 2, 3, 10, 11, 6, 7, 14, 15);
                v[i + 2] = __builtin_shufflevector(q, s, 0, 1, 8, 9, 4, 5, 12, 13);
                v[i + 3] = __builtin_shufflevector(q, s, 2, 3, 10, 11, 6, 7, 14, 15);
            }
        }
    }

    // Row passes: first from the caller's arrays to scratch, in digit-reversed order, ...
    template <int R> static void First(const TPlan<T>& plan, const T* inRe, const T* inIm, A* sRe, A* sIm)
    {
        // The stride counts elements, while sRe and sIm advance by whole vectors. With L = 32, R =
        // 8 and W = 8 it is 32 elements or 4 rows, so block 1 reads rows 1, 5, 9 up to 29 and
        // writes rows 8 to 15.
        const size_t uStride = plan.L / R * W, uBlocks = plan.L / R;
        for (size_t b = 0; b < uBlocks; ++b, sRe += R, sIm += R) {
            const T* pRe = inRe + plan.order[b] * size_t(W);
            const T* pIm = inIm + plan.order[b] * size_t(W);
            Dft<T, V, R>(
                [&](size_t t) FFT_INLINE_LAMBDA {
                    return P{ Load(pRe + t * uStride), Load(pIm + t * uStride) };
                },
                [&](size_t d, P v) FFT_INLINE_LAMBDA {
                    sRe[d] = v.re;
                    sIm[d] = v.im;
                });
        }
    }

    // ... then in place; stretches of s rows are transformed already
    template <int R> static const T* Further(size_t L, size_t s, const T* factors, A* sRe, A* sIm)
    {
        // Each round combines R neighbouring transforms of s rows into one of R * s rows. Working
        // in place is possible because Dft loads its R values before it stores one.
        for (size_t uBlock = 0; uBlock < L; uBlock += R * s) {
            A* pRe = sRe + uBlock;
            A* pIm = sIm + uBlock;
            // Captures pRe and pIm by reference. So when the loop below advances them, this lambda
            // writes to the new position without being made again.
            const auto store = [&](size_t d, P v) FFT_INLINE_LAMBDA {
                pRe[d * s] = v.re;
                pIm[d * s] = v.im;
            };
            Dft<T, V, R>([&](size_t r) FFT_INLINE_LAMBDA { return P{ pRe[r * s], pIm[r * s] }; }, store);
            // Every block starts again at the same factors, because they depend on k and r but not
            // on the block.
            const T* w = factors;
            // k = 0 was done above without factors, so the table starts at k = 1, with R - 1 pairs
            // for each k.
            for (size_t k = 1; k < s; ++k, w += 2 * (R - 1)) {
                ++pRe;
                ++pIm;
                Dft<T, V, R>(
                    [&](size_t r) FFT_INLINE_LAMBDA {
                        const V re = pRe[r * s], im = pIm[r * s];
                        if (r == 0)
                            return P{ re, im };
                        // One factor for all lanes, since each lane holds a separate transform at
                        // this stage. n is the imaginary part with its sign, so this is an
                        // ordinary complex product.
                        const T c = w[2 * r - 2], n = w[2 * r - 1];
                        return P{ re * c - im * n, im * c + re * n };
                    },
                    store);
            }
        }
        // The end of what this pass has read, where the factors of the next pass begin. With R = 4
        // and s = 8 that is 42 values further on.
        return factors + 2 * (R - 1) * (s - 1);
    }

    // The last pass: across the lanes, to natural order
    static void Last(const TPlan<T>& plan, const A* sRe, const A* sIm, T* outRe, T* outIm)
    {
        const size_t L = plan.L;
        const A* w = reinterpret_cast<const A*>(plan.last.data());
        // Takes W rows at a time. After the transposition, aRe[c] holds lane c of rows k to k + W
        // - 1, so the butterfly over c runs for W bins at once.
        for (size_t k = 0; k < L; k += W, w += 2 * (W - 1)) {
            V aRe[W], aIm[W];
            for (int i = 0; i < W; ++i)
                aRe[i] = sRe[k + i];
            Transpose(aRe);
            for (int i = 0; i < W; ++i)
                aIm[i] = sIm[k + i];
            Transpose(aIm);
            Dft<T, V, W>(
                [&](size_t c) FFT_INLINE_LAMBDA {
                    if (c == 0)
                        return P{ aRe[0], aIm[0] };
                    // Here each bin has its own factor, so these are whole vectors. Lane i belongs
                    // to bin k + i, in the order in which FillPlan wrote them.
                    const V x = w[2 * c - 2], n = w[2 * c - 1];
                    return P{ aRe[c] * x - aIm[c] * n, aIm[c] * x + aRe[c] * n };
                },
                [&](size_t d, P v) FFT_INLINE_LAMBDA {
                    // Output d of the butterfly is bin k + L d. With M = 64 and W = 8 there is one
                    // round, which writes bins 8 d to 8 d + 7 for each d.
                    Store(outRe + k + L * d, v.re);
                    Store(outIm + k + L * d, v.im);
                });
        }
    }

    static void Complex(const TPlan<T>& plan, const T* inRe, const T* inIm, T* outRe, T* outIm, T* scratchRe,
                        T* scratchIm)
    {
        A* sRe = reinterpret_cast<A*>(scratchRe);
        A* sIm = reinterpret_cast<A*>(scratchIm);
        // The number of rows that are transformed so far; it grows with each pass until it reaches
        // L.
        size_t s = plan.radices[0];
        if (s == 8)
            First<8>(plan, inRe, inIm, sRe, sIm);
        else if (s == 4)
            First<4>(plan, inRe, inIm, sRe, sIm);
        else
            First<2>(plan, inRe, inIm, sRe, sIm);
        const T* factors = plan.rows.data();
        // A radix of 2 occurs alone, for L = 2, so the further passes know just 8 and 4.
        for (size_t i = 1; i < plan.radices.size(); ++i) {
            factors = plan.radices[i] == 8 ? Further<8>(plan.L, s, factors, sRe, sIm)
                                           : Further<4>(plan.L, s, factors, sRe, sIm);
            s *= plan.radices[i];
        }
        Last(plan, sRe, sIm, outRe, outIm);
    }

    // Handles bins k and M - k together. The last vector meets its own mirror image at M / 2 and writes that value
    // twice, with the same result.
    static void Join(const TPlan<T>& plan, T* re, T* im)
    {
        const size_t M = plan.M;
        // Kept aside, because both results for element 0 need both values. The loop doesn't touch
        // this element: k starts at 1 and m never falls below M / 2.
        const T fRe = re[0], fIm = im[0];
        const A* w = reinterpret_cast<const A*>(plan.split.data());
        for (size_t k = 1; k <= M / 2; k += W, w += 2) {
            // The lowest index of the mirrored vector. With M = 16, W = 4 and k = 1 it is 12: the
            // bins 12 to 15, reversed, face the bins 1 to 4.
            const size_t m = M - k - (W - 1);
            // Both vectors must be loaded before the first store, because they share bin M / 2 in
            // the last round.
            const V aRe = Load(re + k), aIm = Load(im + k), bRe = Reverse(Load(re + m)), bIm = Reverse(Load(im + m));
            // With b conjugated, the sum e is twice the spectrum of the even samples, and the
            // difference d is twice that of the odd ones times i.
            const V eRe = aRe + bRe, eIm = aIm - bIm, dRe = aRe - bRe, dIm = aIm + bIm;
            // Multiplies d by -i and by the factor of bin k. Then e + p is twice bin k, and the
            // conjugate of e - p is twice bin M - k.
            const V pRe = dIm * w[0] + dRe * w[1], pIm = dIm * w[1] - dRe * w[0];
            Store(re + k, eRe + pRe);
            Store(im + k, eIm + pIm);
            Store(re + m, Reverse(eRe - pRe));
            Store(im + m, Reverse(pIm - eIm));
        }
        // Bins 0 and N/2 are real and share element 0. For the samples 3 and 1, with M = 1, this
        // gives 8 and 4, twice the sums 4 and 2.
        re[0] = T(2) * (fRe + fIm);
        im[0] = T(2) * (fRe - fIm);
    }

    static void Part(const TPlan<T>& plan, const T* inRe, const T* inIm, T* outRe, T* outIm)
    {
        const size_t M = plan.M;
        // Read before the loop and used after it; input and output may be the same arrays.
        const T fRe = inRe[0], fIm = inIm[0];
        const A* w = reinterpret_cast<const A*>(plan.split.data());
        for (size_t k = 1; k <= M / 2; k += W, w += 2) {
            const size_t m = M - k - (W - 1);
            const V aRe = Load(inRe + k), aIm = Load(inIm + k), bRe = Reverse(Load(inRe + m)),
                    bIm = Reverse(Load(inIm + m));
            const V eRe = aRe + bRe, eIm = aIm - bIm, dRe = aRe - bRe, dIm = aIm + bIm;
            // Multiplies d by the conjugate of the factor that Join used, which undoes its
            // rotation.
            const V qRe = dRe * w[0] + dIm * w[1], qIm = dIm * w[0] - dRe * w[1];
            // Adds i times q to e, which puts the odd samples back into the imaginary part. The
            // mirrored bin gets the conjugate of e - i q.
            Store(outRe + k, eRe - qIm);
            Store(outIm + k, eIm + qRe);
            Store(outRe + m, Reverse(eRe + qIm));
            Store(outIm + m, Reverse(qRe - eIm));
        }
        // No factor of 2 here, unlike in Join. From 8 and 4 come 12 and 4, four times the samples
        // 3 and 1, in line with 2 N for N = 2.
        outRe[0] = fRe + fIm;
        outIm[0] = fRe - fIm;
    }
};

// For too few points for lanes: one butterfly does it all
template <class T, int M> void SmallComplex(const TPlan<T>&, const T* inRe, const T* inIm, T* outRe, T* outIm, T*, T*)
{
    typedef TPair<T> P;
    if constexpr (M == 1) {
        const P v{ inRe[0], inIm[0] };
        outRe[0] = v.re;
        outIm[0] = v.im;
    } else {
        Dft<T, T, M>(
            [&](size_t i) FFT_INLINE_LAMBDA {
                return P{ inRe[i], inIm[i] };
            },
            [&](size_t i, P v) FFT_INLINE_LAMBDA {
                outRe[i] = v.re;
                outIm[i] = v.im;
            });
    }
}
}
}
