/*
 * Checks arithmetic on spectra kept as separate real and imaginary arrays, and sets two Fourier
 * transforms against each other. A table pairs each operation with the same calculation in
 * std::complex and runs it twice, into a separate output and over its first input. In a packed
 * spectrum bin 0 holds two real numbers, the bins 0 and N/2, so it has an expectation of its own.
 * The phase functions are checked by going there and back.
 */
#include "dsp/spectral/LibFFT.h"
#include "dsp/spectral/SmallFFT.h"
#include "dsp/spectral/SplitComplex.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <cfloat>
#include <cmath>
#include <complex>
#include <functional>
#include <vector>

namespace {
// Owns two arrays and a DSPSplitComplex that points at them, and converts to a pointer to it. s
// has to stay declared after re and im, because its initialiser reads their data pointers. A
// copied TSplit would point into its source's arrays, so new ones are built from re and im.
struct TSplit
{
    std::vector<float> re, im;
    DSPSplitComplex s{ re.data(), im.data() };
    TSplit(std::vector<float> r, std::vector<float> i) : re(std::move(r)), im(std::move(i)) {}
    operator const DSPSplitComplex*() const { return &s; }
};
}

TEST_CASE("Split complex: products and quotients, with bins 0 and N/2 of packed spectra apart")
{
    typedef std::complex<float> C;
    typedef std::function<void(const DSPSplitComplex*, const DSPSplitComplex*, const DSPSplitComplex*)> TOp;
    // first is what bin 0 should give, each is for the other bins. With 1 + 9i and 2 + i in bin 0
    // the complex product is -7 + 19i, while the packed one keeps the parts apart: 1 * 2 = 2 and 9
    // * 1 = 9.
    const struct { const char* sName; TOp op; std::function<C(C, C)> each, first; } aCases[] = {
        {"multiply", [](auto a, auto b, auto c) { Multiply(a, b, c, 9, false); }, [](C a, C b) { return a * b; }, [](C a, C b) { return a * b; }},
        {"multiply packed", [](auto a, auto b, auto c) { ComplexMul(a, b, c, 9); }, [](C a, C b) { return a * b; }, [](C a, C b) { return C(a.real() * b.real(), a.imag() * b.imag()); }},
        {"conjugate multiply", [](auto a, auto b, auto c) { ConjMul(a, b, c, 9); }, [](C a, C b) { return std::conj(a) * b; }, [](C a, C b) { return C(a.real() * b.real(), a.imag() * b.imag()); }},
        {"divide", [](auto a, auto b, auto c) { Divide(a, b, c, 9); }, [](C a, C b) { return a / b; }, [](C a, C b) { return C(a.real() / b.real(), a.imag() / b.imag()); }},
        {"inverse", [](auto a, auto, auto c) { Inverse(a, c, 9); }, [](C a, C) { return C(1) / a; }, [](C a, C) { return C(1 / a.real(), 1 / a.imag()); }},
    };
    for (const auto& test : aCases)
        for (bool bInPlace : { false, true }) {
            CAPTURE(test.sName);
            TSplit a({ 1, 2, 3, 4, 5, 6, 7, 8, 9 }, { 9, 1, 8, 2, 7, 3, 6, 4, 5 }),
                b({ 2, -1, 3, 1, 4, 1, 5, 9, 2 }, { 1, 1, 2, 3, 5, 8, 1, 3, 2 });
            // In place the operation overwrites a, so the expectation needs the values from
            // before.
            const TSplit a0 = TSplit(a.re, a.im);
            TSplit c(std::vector<float>(9), std::vector<float>(9));
            TSplit& out = bInPlace ? a : c;
            test.op(a, b, out);
            for (size_t k = 0; k < 9; ++k) {
                const C expected = (k ? test.each : test.first)(C(a0.re[k], a0.im[k]), C(b.re[k], b.im[k]));
                CHECK(out.re[k] == doctest::Approx(expected.real()));
                CHECK(out.im[k] == doctest::Approx(expected.imag()));
            }
        }
    TSplit zero({ 0, 0 }, { 2, 0 });
    Inverse(zero, zero, 2);
    // In bin 0 the real part 1 / 0 is held at FLT_MAX and the imaginary part is inverted on its
    // own, 1 / 2. A later bin of 0 + 0i gives 0.
    CHECK(zero.re[0] == FLT_MAX);
    CHECK(zero.im[0] == 0.5f);
    CHECK(zero.re[1] == 0.0f);
}

TEST_CASE("Split complex: phases wrap, unwrap and survive the polar round trip")
{
    TSplit a({ 3, 1, -2, 0 }, { -7, 1, 0, -1 });
    TSplit p(a.re, a.im);
    float aScratch[8];
    // The length of 8 means four bins, with two floats of scratch space for each.
    Polar(a, p, aScratch, 8, true);
    CHECK(p.re[0] == 3.0f);
    CHECK(p.im[0] == -7.0f);
    CHECK(p.im[2] == doctest::Approx(M_PI));
    Rectangular(p, p, aScratch, 8);
    for (size_t k = 0; k < 4; ++k) {
        CHECK(p.re[k] == doctest::Approx(a.re[k]).epsilon(1e-6));
        CHECK(p.im[k] == doctest::Approx(a.im[k]).epsilon(1e-6));
    }

    std::vector<float> line(32); // a delay: its phase falls steadily
    for (size_t k = 0; k < 32; ++k)
        line[k] = -1.3f * float(k);
    TSplit wrapped(std::vector<float>(32), line), unwrapped(std::vector<float>(32), std::vector<float>(32));
    PrincipalArgument(wrapped, wrapped, 32);
    CHECK(*std::max_element(wrapped.im.begin(), wrapped.im.end()) < 3.1416f);
    CHECK(*std::min_element(wrapped.im.begin() + 1, wrapped.im.end()) >= -3.1416f);
    // Neighbours differ by 1.3, less than pi, which is what makes unwrapping possible. At k = 3
    // the phase -3.9 was wrapped to 2.38; coming from -2.6 that is a jump of 4.98, so 2 pi is
    // taken off again.
    UnwrapPhase(wrapped, unwrapped, 32);
    for (size_t k = 0; k < 32; ++k)
        CHECK(unwrapped.im[k] == doctest::Approx(line[k]).epsilon(1e-5));

    TSplit e({ 0, -INFINITY, INFINITY, 1 }, { -0.0f, NAN, INFINITY, 2 });
    Exponential(e, 4);
    // Bin 0 is an ordinary complex number here, and its negative zero keeps its sign. The
    // infinities and the NaN follow the C rules for cexp.
    CHECK((e.re[0] == 1.0f && std::signbit(e.im[0])));
    CHECK((e.re[1] == 0.0f && e.im[1] == 0.0f));
    CHECK((std::isinf(e.re[2]) && std::isnan(e.im[2])));
    CHECK(e.im[3] == doctest::Approx(std::exp(1.0) * std::sin(2.0)));
}

TEST_CASE("FFT wrapper: sizes above the set-up's leave the data alone; the small transform has the opposite exponent")
{
    CLibFFT fft(4);
    TSplit a({ 1, 2, 3, 4, 5, 6, 7, 8, 9, 8, 7, 6, 5, 4, 3, 2 }, std::vector<float>(16)), before(a.re, a.im);
    fft.FwdFFT_C_IP(a, 5);
    // Set up for 2^4 = 16 points, it ignores a call for 2^5, which would also reach past these
    // arrays.
    CHECK(a.re == before.re);
    fft.FwdFFT_C_IP(a);

    CFFT small;
    small.Setup(16);
    // Real and imaginary parts alternate from index 1 on; element 0 is not filled, hence 2 * 16 +
    // 1 floats.
    float aData[33];
    for (size_t i = 0; i < 16; ++i) {
        aData[1 + 2 * i] = before.re[i];
        aData[2 + 2 * i] = 0.0f;
    }
    small.Calc(aData);
    for (size_t k = 0; k < 16; ++k) {
        CHECK(aData[1 + 2 * k] == doctest::Approx(a.re[k]).epsilon(1e-4));
        // The input is real, so the opposite exponent only conjugates the spectrum.
        CHECK(aData[2 + 2 * k] == doctest::Approx(-a.im[k]).epsilon(1e-4));
    }
    small.ICalc(aData);
    // There and back leaves a factor of 16, the length, so the 9 at index 8 returns as 144.
    CHECK(aData[1 + 2 * 8] == doctest::Approx(16 * 9).epsilon(1e-5));
}
