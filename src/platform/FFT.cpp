/*
 * Builds the tables for Fourier transforms and runs the kernels on them. Creating a set-up makes
 * sure that plans exist for all sizes up to its own; the whole process shares these plans, while
 * the set-up owns a scratch buffer. A transform looks up the plan by its order, finds scratch
 * memory and hands both to the plan's kernel. Real transforms use the complex plan of half the
 * size and convert the spectrum after or before it. The lookup relies on a set-up of at least this
 * order having been created first.
 */
#include "platform/FFT.h"
#include "platform/FFTKernels.h"
#include "platform/Hardware.h"
#include <algorithm>
#include <atomic>
#include <cmath>
#include <memory>
#include <mutex>
#include <type_traits>

inline namespace vxdsp {

namespace {
#if defined(__AVX2__)
constexpr size_t kLaneBytes = 32;
#else
constexpr size_t kLaneBytes = 16;
#endif
constexpr size_t kWideBytes = 64;

// e^(-2 pi i e / n) for all n up to 2^order, from sines and cosines of the first eighth of the circle
template <class T> class CRoots
{
    typedef std::conditional_t<sizeof(T) == 4, double, long double> TPrecise;

public:
    // The order is at least 3, so that an eighth of the circle is a whole number of steps. The
    // extra element holds the sine and cosine of 45 degrees.
    explicit CRoots(unsigned uOrder)
        : m_uSize(size_t(1) << std::max(uOrder, 3u)), m_vCos(m_uSize / 8 + 1), m_vSin(m_uSize / 8 + 1)
    {
        const TPrecise step = TPrecise(6.283185307179586476925286766559005768L) / TPrecise(m_uSize);
        for (size_t i = 0; i < m_vCos.size(); ++i) {
            m_vCos[i] = T(std::cos(step * TPrecise(i)));
            m_vSin[i] = T(std::sin(step * TPrecise(i)));
        }
    }
    TPair<T> At(size_t n, size_t e) const
    {
        // n must be a power of two and at most m_uSize, as the mask and the division need it. With
        // m_uSize = 16, n = 16 and e = 3, a quarter is 4 steps and r = 3 lies beyond its middle,
        // so the cosine of 67.5 degrees is read as the sine of 22.5, m_vSin[1].
        const size_t uQuarter = m_uSize / 4, i = (e & (n - 1)) * (m_uSize / n), r = i % uQuarter;
        const bool bSwap = r > uQuarter / 2;
        const T c = bSwap ? m_vSin[uQuarter - r] : m_vCos[r], s = bSwap ? m_vCos[uQuarter - r] : m_vSin[r];
        // Each further quarter turn multiplies by -i, which makes (-s, -c) out of (c, -s).
        switch (i / uQuarter) {
        case 0: return { c, -s };
        case 1: return { -s, -c };
        case 2: return { -c, s };
        default: return { s, c };
        }
    }

private:
    size_t m_uSize;
    std::vector<T> m_vCos, m_vSin;
};

template <class T, int W> void FillPlan(TPlan<T>& plan, const CRoots<T>& roots)
{
    // MakePlan ensures M >= W * W. So L is a multiple of W, which the last pass needs, and at
    // least 2, so that there is a first radix.
    const size_t M = plan.M, L = plan.L = M / W;
    unsigned uTwos = 0;
    while ((size_t(1) << uTwos) < L)
        ++uTwos;
    if (uTwos == 1)
        plan.radices = { 2 };
    else {
        // As many radix-8 passes as possible, and these first
        const unsigned uFours = uTwos % 3 == 0 ? 0 : 3 - uTwos % 3;
        // With L = 128 there are seven twos. One is left over after the eights, so two fours
        // replace an eight and a two: 8, 4, 4.
        plan.radices.assign((uTwos - 2 * uFours) / 3, 8);
        plan.radices.insert(plan.radices.end(), uFours, 4);
    }

    plan.order.resize(L / plan.radices[0]);
    // Reverses the digits of b in the radices of the later passes. With 8, 4, 4, block 1 starts at
    // row 4 and block 4 at row 1.
    for (size_t b = 0; b < plan.order.size(); ++b) {
        size_t uRest = b, uRow = 0;
        for (size_t i = 1; i < plan.radices.size(); ++i) {
            uRow = uRow * plan.radices[i] + uRest % plan.radices[i];
            uRest /= plan.radices[i];
        }
        plan.order[b] = uint32_t(uRow);
    }

    std::vector<T> rows;
    // The nesting is the order in which Further reads the factors. k = 0 and r = 0 are left out,
    // because their factor is 1.
    for (size_t i = 1, s = plan.radices[0]; i < plan.radices.size(); s *= plan.radices[i++])
        for (size_t k = 1; k < s; ++k)
            for (size_t r = 1; r < plan.radices[i]; ++r) {
                const TPair<T> w = roots.At(plan.radices[i] * s, r * k);
                rows.push_back(w.re);
                rows.push_back(w.im);
            }
    plan.rows.Allocate(rows.size());
    std::copy(rows.begin(), rows.end(), plan.rows.begin());

    // L / W groups of W - 1 factors for W rows each. W real parts come before W imaginary ones, so
    // that Last reads whole vectors.
    plan.last.Allocate(2 * (W - 1) * L);
    T* p = plan.last.data();
    for (size_t k = 0; k < L; k += W)
        for (size_t c = 1; c < W; ++c, p += 2 * W)
            for (size_t i = 0; i < W; ++i) {
                const TPair<T> w = roots.At(M, c * (k + i));
                p[i] = w.re;
                p[i + W] = w.im;
            }
    // For wider lanes, SetWideFFTKernels has set the pointers already.
    if constexpr (W * sizeof(T) <= kLaneBytes)
        plan.complex = TKernel<T, W>::Complex;
}

template <class T, int W> void FillSplit(TPlan<T>& plan, const CRoots<T>& roots)
{
    plan.split.Allocate(plan.M);
    T* p = plan.split.data();
    // Bin 0 has no factor here, because Join and Part treat it separately. M / 2 factors of two
    // values each fill the M elements.
    for (size_t k = 1; k <= plan.M / 2; k += W, p += 2 * W)
        for (size_t i = 0; i < W; ++i) {
            const TPair<T> w = roots.At(2 * plan.M, k + i);
            p[i] = w.re;
            p[i + W] = w.im;
        }
    if constexpr (W * sizeof(T) <= kLaneBytes) {
        plan.join = TKernel<T, W>::Join;
        plan.part = TKernel<T, W>::Part;
    }
}

template <class T> std::unique_ptr<TPlan<T>> MakePlan(unsigned uOrder, const CRoots<T>& roots)
{
    constexpr int W = kLaneBytes / sizeof(T), kWide = kWideBytes / sizeof(T);
    auto pPlan = std::make_unique<TPlan<T>>();
    TPlan<T>& plan = *pPlan;
    const size_t M = plan.M = size_t(1) << uOrder;
    // SetWideFFTKernels comes last in this condition because it changes the plan. Lanes of 64
    // bytes need 256 points for float and 64 for double.
    if (M >= kWide * kWide && HasWideLanes() && SetWideFFTKernels(plan)) {
        FillPlan<T, kWide>(plan, roots);
        FillSplit<T, kWide>(plan, roots);
        return pPlan;
    }
    if (M >= W * W) {
        FillPlan<T, W>(plan, roots);
        FillSplit<T, W>(plan, roots);
        return pPlan;
    }
    // Eight lanes need 64 points, so 16 and 32 points take four lanes instead.
    if constexpr (W == 8) {
        if (M >= 16) {
            FillPlan<T, 4>(plan, roots);
            FillSplit<T, 4>(plan, roots);
            return pPlan;
        }
    }
    plan.complex = M == 1   ? SmallComplex<T, 1>
                   : M == 2 ? SmallComplex<T, 2>
                   : M == 4 ? SmallComplex<T, 4>
                            : SmallComplex<T, 8>;
    FillSplit<T, 1>(plan, roots);
    return pPlan;
}

// One plan per size for the whole process; never freed, because any set-up may use it
template <class T> const TPlan<T>* s_apPlans[kMaxFFTOrder + 1];

template <class T> void MakePlans(unsigned uOrder)
{
    static std::mutex s_Mutex;
    const std::lock_guard<std::mutex> lock(s_Mutex);
    // Plans are stored from the smallest up, so if this one exists, the smaller ones do, too.
    // After a failed allocation, the next call goes on where the last one stopped.
    if (s_apPlans<T>[uOrder])
        return;
    const CRoots<T> roots(uOrder + 1); // one order more, for the real transform of twice the size
    for (unsigned i = 0; i <= uOrder; ++i)
        if (!s_apPlans<T>[i])
            s_apPlans<T>[i] = MakePlan<T>(i, roots).release();
}

template <class T> struct TSetup
{
    unsigned uOrder;
    CAlignedBuffer<T> scratch;
    std::atomic<bool> busy{ false };
};

constexpr size_t kStackPoints = 2048; // up to this many points are computed on the stack, without the set-up's scratch
// A gap between real and imaginary parts: at a power-of-two distance both would compete for the same cache lines
template <class T> constexpr size_t kGap = 2112 / sizeof(T);

template <class T> void Run(TSetup<T>* pSetup, const TPlan<T>& plan, const T* inRe, const T* inIm, T* outRe, T* outIm)
{
    const size_t M = plan.M;
    if (M <= kStackPoints) {
        // The gap is 2112 bytes or 33 times 64, so it doesn't disturb the alignment of the
        // imaginary half.
        alignas(64) T aScratch[2 * kStackPoints + kGap<T>];
        plan.complex(plan, inRe, inIm, outRe, outIm, aScratch, aScratch + M + kGap<T>);
    } else if (!pSetup->busy.exchange(true, std::memory_order_acquire)) {
        plan.complex(plan, inRe, inIm, outRe, outIm, pSetup->scratch.data(), pSetup->scratch.data() + M + kGap<T>);
        // Pairs with the acquire in the exchange, so that the next thread to take the scratch
        // buffer starts after our last access to it.
        pSetup->busy.store(false, std::memory_order_release);
    } else { // another thread uses this set-up
        CAlignedBuffer<T> scratch(2 * M + kGap<T>);
        plan.complex(plan, inRe, inIm, outRe, outIm, scratch.data(), scratch.data() + M + kGap<T>);
    }
}

template <class T, class S> void Complex(TSetup<T>* pSetup, const S* pIn, const S* pOut, unsigned log2n, int dir)
{
    const TPlan<T>& plan = *s_apPlans<T>[log2n];
    // Swapping real and imaginary parts of both input and output turns a forward transform into an
    // inverse one, so one kernel serves both directions.
    if (dir > 0)
        Run(pSetup, plan, pIn->re, pIn->im, pOut->re, pOut->im);
    else
        Run(pSetup, plan, pIn->im, pIn->re, pOut->im, pOut->re);
}

template <class T, class S> void Real(TSetup<T>* pSetup, const S* pIn, const S* pOut, unsigned log2n, int dir)
{
    if (!log2n) { // a single sample, in re
        // Forward doubles and back copies, which keeps the rule of 2 N for N = 1.
        pOut->re[0] = dir > 0 ? T(2) * pIn->re[0] : pIn->re[0];
        return;
    }
    const TPlan<T>& plan = *s_apPlans<T>[log2n - 1];
    if (dir > 0) {
        Run(pSetup, plan, pIn->re, pIn->im, pOut->re, pOut->im);
        plan.join(plan, pOut->re, pOut->im);
    } else {
        // Part puts its result into the output arrays, where the transform then runs in place;
        // separate input arrays stay unchanged.
        plan.part(plan, pIn->re, pIn->im, pOut->re, pOut->im);
        Run(pSetup, plan, pOut->im, pOut->re, pOut->im, pOut->re);
    }
}

template <class S, class T> S* Create(unsigned log2n)
{
    if (log2n > kMaxFFTOrder)
        return nullptr;
    try {
        MakePlans<T>(log2n);
        auto pSetup = std::make_unique<S>();
        pSetup->uOrder = log2n;
        // Sized for the largest transform of this set-up; smaller ones use the beginning of the
        // buffer.
        if ((size_t(1) << log2n) > kStackPoints)
            pSetup->scratch.Allocate((size_t(2) << log2n) + kGap<T>);
        return pSetup.release();
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}
}

struct OpaqueFFTSetup : TSetup<float>
{};
struct OpaqueFFTSetupD : TSetup<double>
{};

OpaqueFFTSetup* FFTCreate(unsigned log2n) { return Create<OpaqueFFTSetup, float>(log2n); }
OpaqueFFTSetupD* FFTCreateD(unsigned log2n) { return Create<OpaqueFFTSetupD, double>(log2n); }
void FFTDestroy(OpaqueFFTSetup* pSetup) { delete pSetup; }
void FFTDestroy(OpaqueFFTSetupD* pSetup) { delete pSetup; }

void FFTReal(OpaqueFFTSetup* pSetup, const DSPSplitComplex* pIn, const DSPSplitComplex* pOut, unsigned log2n, int dir)
{
    Real<float>(pSetup, pIn, pOut, log2n, dir);
}
void FFTReal(OpaqueFFTSetupD* pSetup, const DSPDoubleSplitComplex* pIn, const DSPDoubleSplitComplex* pOut,
             unsigned log2n, int dir)
{
    Real<double>(pSetup, pIn, pOut, log2n, dir);
}
void FFTComplex(OpaqueFFTSetup* pSetup, const DSPSplitComplex* pIn, const DSPSplitComplex* pOut, unsigned log2n,
                int dir)
{
    Complex<float>(pSetup, pIn, pOut, log2n, dir);
}
void FFTComplex(OpaqueFFTSetupD* pSetup, const DSPDoubleSplitComplex* pIn, const DSPDoubleSplitComplex* pOut,
                unsigned log2n, int dir)
{
    Complex<double>(pSetup, pIn, pOut, log2n, dir);
}
}
