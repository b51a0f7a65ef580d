// Forward real transforms of N samples into packed split form, beside FFTW3 (interleaved result, then split) where
// installed
#include "platform/AlignedBuffer.h"
#include "platform/ComplexVectors.h"
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <vector>
#ifdef BENCH_FFTW3
    #include <fftw3.h>
#endif

// Times the project's own real transform for sizes from 64 to 65536 points in single and double
// precision, and its ratio to FFTW3 when that is compiled in. TBench maps each sample type to its
// types and calls, so that one Run template serves both. Run measures the refill of the input
// alone and together with the transform, and takes the difference as the cost of the transform.
// Medians over 200 measurements keep interruptions out of the result.
template <class F> static double Time(F&& run, int iRepeats)
{
    const auto tStart = std::chrono::steady_clock::now();
    for (int i = 0; i < iRepeats; ++i)
        run();
    return std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - tStart).count() / iRepeats;
}

// Takes a copy because nth_element reorders it. An even count gives the upper of the two middle
// values; the vector must not be empty.
static double Median(std::vector<double> v)
{
    std::nth_element(v.begin(), v.begin() + long(v.size() / 2), v.end());
    return v[v.size() / 2];
}

// Only declared, so that any type other than the two below fails to compile.
template <class T> struct TBench;
template <> struct TBench<float>
{
    typedef DSPSplitComplex S;
    static constexpr const char* kName = "float ";
    static auto Create(unsigned n) { return FFTCreate(n); }
#ifdef BENCH_FFTW3
    typedef fftwf_plan P;
    typedef fftwf_complex C;
    static P Plan(int n, float* in, C* out) { return fftwf_plan_dft_r2c_1d(n, in, out, FFTW_MEASURE); }
    static void Run(P p) { fftwf_execute(p); }
#endif
};
template <> struct TBench<double>
{
    typedef DSPDoubleSplitComplex S;
    static constexpr const char* kName = "double";
    static auto Create(unsigned n) { return FFTCreateD(n); }
#ifdef BENCH_FFTW3
    typedef fftw_plan P;
    typedef fftw_complex C;
    static P Plan(int n, double* in, C* out) { return fftw_plan_dft_r2c_1d(n, in, out, FFTW_MEASURE); }
    static void Run(P p) { fftw_execute(p); }
#endif
};

template <class T> static void Run(unsigned uOrder)
{
    typedef TBench<T> B;
    const size_t N = size_t(1) << uOrder;
    CAlignedBuffer<T> samples(N), re(N / 2), im(N / 2 + 16);
    for (size_t i = 0; i < N; ++i)
        samples[i] = T(int(i * 7919 % 1000) - 500) * T(0.002);
    // Merely points into re and im, which own the memory.
    const typename B::S data{ re.data(), im.data() };
    const auto pSetup = B::Create(uOrder);
    // About 400000 points per measurement whatever the size: 6250 repeats of 64 points, 6 of
    // 65536.
    const int iRepeats = std::max(4, int(400000 / N));
    // The input is refilled each time: values would grow without end
    const auto fill = [&] { Vec::Split(samples.data(), 2, data, N / 2); };
    const auto own = [&] {
        fill();
        FFTReal(pSetup, &data, uOrder, 1);
    };
    own();
    std::vector<double> vOwn, vFill, vRatio;
#ifdef BENCH_FFTW3
    // A real transform of N samples gives N / 2 + 1 complex bins, which take N + 2 reals.
    CAlignedBuffer<T> in(N), out(N + 2);
    const auto pOut = reinterpret_cast<typename B::C*>(out.data());
    typename B::P plan = nullptr;
    double dBest = 1e30;
    for (int i = 0; i < 4; ++i) { // planning is a gamble: keep the fastest
        const auto p = B::Plan(int(N), in.data(), pOut);
        const double d = Time([&] { B::Run(p); }, iRepeats);
        if (d < dBest) {
            dBest = d;
            plan = p;
        }
    }
    // Planning with FFTW_MEASURE overwrites the arrays, so the samples go in only afterwards.
    // Running the plan leaves them intact, so no refill is needed.
    std::copy(samples.begin(), samples.end(), in.begin());
    const auto theirs = [&] {
        B::Run(plan);
        Vec::Split(out.data(), 2, data, N / 2);
    };
#endif
    for (int i = 0; i < 200; ++i) {
        vFill.push_back(Time(fill, iRepeats));
        // own refills before it transforms, so the refill measured just before is subtracted.
        vOwn.push_back(Time(own, iRepeats) - vFill.back());
#ifdef BENCH_FFTW3
        // Both times are taken next to each other, so a drift in processor speed affects them
        // alike and mostly cancels in the ratio.
        vRatio.push_back(vOwn.back() / Time(theirs, iRepeats));
#endif
    }
    std::printf("%s %7zu points  %10.1f ns", B::kName, N, Median(vOwn));
    if (!vRatio.empty())
        std::printf("   %.2f of FFTW3", Median(vRatio));
    std::printf("\n");
    FFTDestroy(pSetup);
}

int main()
{
    for (unsigned uOrder : { 6u, 8u, 10u, 12u, 14u, 16u })
        Run<float>(uOrder);
    for (unsigned uOrder : { 6u, 8u, 10u, 12u, 14u, 16u })
        Run<double>(uOrder);
}
