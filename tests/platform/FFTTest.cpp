/*
 * Measures the FFT against a long double recursion, in float and double, complex and real, forward
 * and backward. Further cases send an impulse through sizes up to 2^20, ask for a set-up that is
 * too large, and let four threads use one set-up. TTypes gives the templated case its
 * split-complex type, owning handle and error limits; Reference makes the expected spectrum and
 * CheckNear compares it with what a lambda reads from the result. Nothing is normalised by the
 * transforms, so the lambdas divide by N, 2 or 2N.
 */
#include "platform/FFT.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <atomic>
#include <cmath>
#include <complex>
#include <memory>
#include <random>
#include <thread>
#include <vector>

namespace {
struct TFree
{
    // A template, so that one deleter serves the set-ups of both precisions.
    template <class S> void operator()(S* p) const { FFTDestroy(p); }
};

template <class T> struct TTypes;
template <> struct TTypes<float>
{
    typedef DSPSplitComplex S;
    typedef std::unique_ptr<OpaqueFFTSetup, TFree> TSetup;
    static TSetup Create(unsigned n) { return TSetup(FFTCreate(n)); }
    // Both limits are relative to the rms of the expected values: the first bounds the rms error,
    // the second the largest single one.
    static constexpr double kRms = 1.6e-7, kPeak = 8.6e-7;
};
template <> struct TTypes<double>
{
    typedef DSPDoubleSplitComplex S;
    typedef std::unique_ptr<OpaqueFFTSetupD, TFree> TSetup;
    static TSetup Create(unsigned n) { return TSetup(FFTCreateD(n)); }
    static constexpr double kRms = 3.7e-16, kPeak = 2e-15;
};

typedef std::vector<std::complex<long double>> TSpectrum;

// The textbook recursion, as the yardstick
TSpectrum Reference(const TSpectrum& x, size_t uStart = 0, size_t uStep = 1)
{
    // A call sees only the elements uStart, uStart + uStep and so on, so the input is never
    // copied. The length must be a power of two: 8 elements at step 2 give n = 4.
    const size_t n = x.size() / uStep;
    if (n == 1)
        return { x[uStart] };
    const TSpectrum even = Reference(x, uStart, 2 * uStep), odd = Reference(x, uStart + uStep, 2 * uStep);
    TSpectrum out(n);
    // The factor for bin k + n/2 is the negative of that for bin k, so one product serves two
    // bins.
    for (size_t k = 0; k < n / 2; ++k) {
        const auto t =
            std::polar(1.0L, -2.0L * 3.14159265358979323846264338327950288L * (long double)(k) / (long double)(n)) *
            odd[k];
        out[k] = even[k] + t;
        out[k + n / 2] = even[k] - t;
    }
    return out;
}

// Root-mean-square and largest error, relative to the spectrum's rms
template <class F> void CheckNear(const TSpectrum& expected, F&& at, double dRms, double dPeak)
{
    long double sum = 0, error = 0, peak = 0;
    for (size_t k = 0; k < expected.size(); ++k) {
        // std::norm is the squared magnitude; the roots are taken only at the end.
        const long double e = std::norm(expected[k] - at(k));
        sum += std::norm(expected[k]);
        error += e;
        peak = std::max(peak, e);
    }
    CHECK(double(std::sqrt(error / sum)) < dRms);
    CHECK(double(std::sqrt(peak / (sum / (long double)(expected.size())))) < dPeak);
}
}

TEST_CASE_TEMPLATE("FFT: all sizes agree with the definition, in both directions and on any alignment", T, float,
                   double)
{
    // One set-up of order 17 serves all smaller orders too.
    const auto setup = TTypes<T>::Create(17);
    REQUIRE(setup);
    std::mt19937 random(1);
    std::normal_distribution<T> noise;
    for (unsigned uOrder = 0; uOrder <= 17; ++uOrder) {
        CAPTURE(uOrder);
        const size_t N = size_t(1) << uOrder, uHalf = std::max<size_t>(N / 2, 1);
        // The spare element lets the data start at index 1, away from the vector's own alignment.
        // The imaginary half follows at 1 + N.
        std::vector<T> in(2 * N + 1), out(2 * N + 1), back(2 * N + 1);
        for (T& x : in)
            x = noise(random);

        // Complex
        typename TTypes<T>::S a{ &in[1], &in[1 + N] }, b{ &out[1], &out[1 + N] }, c{ &back[1], &back[1 + N] };
        TSpectrum x(N);
        for (size_t i = 0; i < N; ++i)
            x[i] = { a.re[i], a.im[i] };
        // Goes from a to b, because the real part below needs the input in a once more.
        FFTComplex(setup.get(), &a, &b, uOrder, 1);
        CheckNear(
            Reference(x), [&](size_t k) { return std::complex<long double>(b.re[k], b.im[k]); }, TTypes<T>::kRms,
            TTypes<T>::kPeak);
        // Transforms b in place and gives N times the input. The limits are doubled, as the errors
        // of two transforms come together here.
        FFTComplex(setup.get(), &b, uOrder, -1);
        CheckNear(
            x, [&](size_t k) { return std::complex<long double>(b.re[k], b.im[k]) / (long double)(N); },
            2 * TTypes<T>::kRms, 2 * TTypes<T>::kPeak);

        // Real: the doubled bins, the two real ones together in element 0
        if (!uOrder)
            continue;
        // A real signal is packed with its even samples in re and its odd ones in im: sample 5 is
        // im[2].
        const auto sample = [](const typename TTypes<T>::S& v, size_t i) {
            const T* const pHalf = i & 1 ? v.im : v.re;
            return pHalf[i / 2];
        };
        for (size_t i = 0; i < N; ++i)
            x[i] = { sample(a, i), 0 };
        TSpectrum bins = Reference(x);
        // A real transform of N points returns bins 0 to N/2 - 1 here; bin N/2 is real and is
        // checked apart.
        bins.resize(uHalf);
        const long double dNyquist = Reference(x)[uHalf].real();
        FFTReal(setup.get(), &a, &b, uOrder, 1);
        // The imaginary part of bin 0 is taken as 0, since im[0] holds bin N/2 instead.
        CheckNear(
            bins, [&](size_t k) { return std::complex<long double>(b.re[k], k ? b.im[k] : 0) / 2.0L; },
            1.2 * TTypes<T>::kRms, TTypes<T>::kPeak);
        // An absolute limit this time: for noise of variance 1 a bin is about sqrt(N) in size.
        CHECK(std::abs(double(b.im[0] / 2 - dNyquist)) <= TTypes<T>::kPeak * 4 * std::sqrt(double(N)));
        // The way there doubles and the way back multiplies by N, so with N = 8 each sample
        // returns 16 times as large.
        FFTReal(setup.get(), &b, &c, uOrder, -1);
        CheckNear(
            x, [&](size_t k) { return std::complex<long double>(sample(c, k) / (2.0L * N), 0); }, 2 * TTypes<T>::kRms,
            2 * TTypes<T>::kPeak);
    }
}

TEST_CASE("FFT: an impulse gives 2 in every bin up to 2^20 points, a set-up that is too large gives none")
{
    const auto setup = TTypes<float>::Create(20);
    REQUIRE(setup);
    // 2^19 pairs hold the 2^20 real samples of the largest order.
    std::vector<float> re(1 << 19), im(1 << 19);
    const DSPSplitComplex data{ re.data(), im.data() };
    for (unsigned uOrder : { 1u, 2u, 5u, 20u }) {
        std::fill(re.begin(), re.end(), 0.0f);
        std::fill(im.begin(), im.end(), 0.0f);
        re[0] = 1.0f;
        FFTReal(setup.get(), &data, uOrder, 1);
        // An impulse has the same value in every bin, the highest too, so im[0] must be 2 while
        // the other imaginary parts are 0.
        bool bEven = im[0] == 2.0f;
        for (size_t k = 0; k < size_t(1) << (uOrder - 1); ++k)
            bEven = bEven && re[k] == 2.0f && (!k || im[k] == 0.0f);
        CHECK(bEven);
    }
    CHECK(!TTypes<float>::Create(kMaxFFTOrder + 1));
}

TEST_CASE("FFT: threads may share a set-up")
{
    const auto setup = TTypes<float>::Create(14);
    std::vector<std::thread> threads;
    std::atomic<int> iWrong{ 0 };
    for (int t = 0; t < 4; ++t)
        threads.emplace_back([&, t] {
            // Each thread has its own buffers and impulse height, so a mix-up through the shared
            // set-up would show: thread 2 expects 6 in every bin.
            std::vector<float> re(1 << 13), im(1 << 13);
            const DSPSplitComplex data{ re.data(), im.data() };
            for (int i = 0; i < 50; ++i) {
                std::fill(re.begin(), re.end(), 0.0f);
                std::fill(im.begin(), im.end(), 0.0f);
                re[0] = float(t + 1);
                FFTReal(setup.get(), &data, 14, 1);
                for (float x : re)
                    iWrong += x != 2.0f * float(t + 1);
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    CHECK(iWrong == 0);
}
