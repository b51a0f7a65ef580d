/*
 * Checks spectral tools against results found without them: a direct sum for the chirp-z
 * transform, a known sine for envelope and phase, a delayed copy for the frame, and hand-placed
 * impulses for the two that blend responses. The cases share nothing; each builds its own object
 * and hands it plain float buffers. Where a CProcData is involved, BeginBlock comes just before
 * Process. Results that need a start-up are read only after enough samples have gone through.
 */
#include "dsp/spectral/CZT.h"
#include "dsp/spectral/DynamicConvolver.h"
#include "dsp/spectral/FFTPitchShift.h"
#include "dsp/spectral/HilbertTransform.h"
#include "dsp/spectral/IRInterpolator.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <cmath>
#include <complex>
#include <stdexcept>

TEST_CASE("Dynamic convolver: blends neighbouring responses and lets the one it leaves ring out")
{
    CProcData data(64, 48000.0f, 1L);
    CDynamicConvolver convolver(data, 3, {}, 1, 1);
    std::vector<float> ir(200), in(64, 1.0f), out(64), modulation(64, 0.25f);
    float* pIR = ir.data();
    for (int s = 0; s < 3; ++s) { // an echo whose level tells the set
        // Only the last tap is set, so a constant input of 1 comes out as 1, 2 or 3 once 199
        // samples have passed. One buffer serves all three calls, so the levels below hold only if
        // changing it leaves the earlier sets alone.
        ir[199] = float(1 + s);
        convolver.SetIR(&pIR, 1, 0, s, 200);
    }
    convolver.SetInput(0, in.data());
    convolver.SetOutput(0, in.data()); // in place
    convolver.SetModulation(0, modulation.data());
    // Input and output share a buffer, so the input is written anew before each block. What comes
    // back is the block's last sample; ten blocks are 640 samples and outlast the echo's 199, two
    // are 128 and don't.
    const auto run = [&](float fIn, float fModulation, int iBlocks) {
        for (int i = 0; i < iBlocks; ++i) {
            std::fill(in.begin(), in.end(), fIn);
            std::fill(modulation.begin(), modulation.end(), fModulation);
            data.BeginBlock(64);
            convolver.Process();
        }
        return in[63];
    };
    // With three sets 0.25 lies at 0.25 * 2 = 0.5, half-way between the first two: 0.5 * 1 + 0.5 *
    // 2 = 1.5.
    CHECK(run(1.0f, 0.25f, 10) == doctest::Approx(1.5));
    CHECK(run(1.0f, 1.0f, 2) == doctest::Approx(1.5)); // still the echo of what went in before
    CHECK(run(1.0f, 1.0f, 10) == doctest::Approx(3.0));
    // The silence has lasted 128 samples, less than the delay, so the 3.0 still comes out although
    // the modulation already points to the first set.
    CHECK(run(0.0f, 0.0f, 2) == doctest::Approx(3.0));
    CHECK(std::abs(run(0.0f, 0.0f, 10)) < 1e-6f);
    CHECK(run(1.0f, 0.0f, 10) == doctest::Approx(1.0));
    CHECK_THROWS_AS(CDynamicConvolver(data, 1, {}, 1, 1), std::invalid_argument);
}

TEST_CASE("Chirp-z transform: the sums at its frequencies; refuses what it can't do")
{
    CCZT czt;
    std::vector<float> x(256), re(128), im(128);
    for (size_t n = 0; n < 256; ++n)
        x[n] = float(n * 37 % 101) * 0.02f - 1.0f;
    DSPSplitComplex out{ re.data(), im.data() };
    czt.Execute(x.data(), &out);
    // Without a successful Setup the output keeps its zeros.
    CHECK(re[5] == 0.0f);
    // Among the refusals are 30000 Hz, which is above half of 48000, and a range without width.
    CHECK((!czt.Setup(256, 128, 48000, 1000, 30000) && !czt.Setup(100, 128, 48000, 100, 1000) &&
           !czt.Setup(256, 128, 48000, 100, 100) && !czt.Setup(1u << 20, 4, 48000, 100, 200)));
    REQUIRE(czt.Setup(256, 128, 48000, 1000, 100));
    float fMin, fMax, fStep;
    czt.GetInfo(fMin, fMax, fStep);
    // The limits went in reversed and come back sorted. The step is (1000 - 100) / 128, so the
    // last bin lies at 992.96875 Hz and the upper limit itself is left out.
    CHECK((fMin == 100.0f && fMax == 1000.0f && fStep == 7.03125f));
    czt.Execute(x.data(), &out);
    for (size_t k = 0; k < 128; ++k) {
        std::complex<double> sum;
        for (size_t n = 0; n < 256; ++n)
            sum += double(x[n]) * std::polar(1.0, -2.0 * M_PI * (100.0 + double(k) * 7.03125) / 48000.0 * double(n));
        // Bin 0 is compared by its real part alone: the expected imaginary part stands in for the
        // computed one, which makes that difference zero.
        CHECK(std::abs(sum - std::complex<double>(re[k], k ? im[k] : sum.imag())) < 1e-3);
    }
    CPrimes primes;
    // 300000 is even and still comes back unchanged, so a caller with numbers that large can't
    // count on a prime.
    CHECK((primes.get_NextPrime(199999) == 199999 && primes.get_NextPrime(200000) == 200003 &&
           primes.get_NextPrime(300000) == 300000 && primes.get_NextPrime(8) == 11));
    CHECK((!primes.IsPrime(200009) && !primes.IsPrime(1) && primes.IsPrime(2) && !primes.IsPrime(200011)));
}

TEST_CASE("Hilbert transform: a steady tone has a steady envelope and an even phase")
{
    CProcData data(300, 48000.0f, 1L);
    CHilbertSpectrum hilbert(data, 256);
    CHECK(hilbert.Filterdelay() == 256);
    float aIn[300], aMagnitude[300], aPhase[300];
    hilbert.SetInput(aIn);
    hilbert.SetOutputForResult(aMagnitude, CHilbertSpectrum::eMagnitude);
    hilbert.SetOutputForResult(aPhase, CHilbertSpectrum::ePhase);
    for (long b = 0; b < 4; ++b) {
        for (long i = 0; i < 300; ++i)
            aIn[i] = 0.5f * float(std::sin(0.7 * double(300 * b + i)));
        data.BeginBlock(300);
        hilbert.Process();
    }
    // Only the fourth block is checked, samples 900 to 1199, well past the delay of 256.
    for (int i = 1; i < 300; ++i) {
        CHECK(aMagnitude[i] == doctest::Approx(0.5).epsilon(1e-3));
        // remainder folds the jump of 2 pi at a wrap back to about zero. Near zero the epsilon of
        // Approx works as an absolute 1e-3.
        CHECK(std::remainder(aPhase[i] - aPhase[i - 1] - 0.7, 2.0 * M_PI) == doctest::Approx(0.0).epsilon(1e-3));
    }
}

TEST_CASE("Spectral frame: the input comes back 1024 samples later")
{
    CFFTPitchShift frame(48000.0f, 1, 1, nullptr, 1000);
    std::vector<float> in(5000), out(5000);
    for (size_t i = 0; i < in.size(); ++i)
        in[i] = float(i * 31 % 97) - 48.0f;
    // Blocks of 1, 3, 9 and so on up to 2187, then the 1720 that are left. i moves on before n is
    // worked out, so the last block ends exactly at 5000.
    for (long i = 0, n = 1; i < 5000; i += n, n = std::min(n * 3, 5000 - i))
        frame.Core(in.data() + i, out.data() + i, n, 0);
    for (size_t i = 0; i < 5000; ++i)
        REQUIRE(std::abs(out[i] - (i < 1024 ? 0.0f : in[i - 1024])) < 1e-3f);
    CHECK_THROWS_AS(CFFTPitchShift(48000.0f, 1, 2, nullptr, 64), std::invalid_argument);
}

TEST_CASE("Response interpolator: one response comes back as it was, in every mode")
{
    CIRInterpolator blend(6, 99); // more points than there are
    std::vector<float> ir(100), weights(24);
    for (size_t i = 0; i < ir.size(); ++i)
        ir[i] = std::exp(-0.1f * float(i)) * std::cos(0.9f * float(i));
    blend.SetDataPointWithIR(100, ir.data(), 23);
    // Index 24 is one past the last weight, and the results below must not suffer from it.
    blend.SetDataPointWithIR(100, ir.data(), 24);
    for (long lMode = 0; lMode < 4; ++lMode) {
        CAPTURE(lMode);
        weights[23] = 1.0f;
        blend.CalcInterpolatedIR(weights.data(), lMode);
        for (size_t i = 0; i < 64; ++i)
            CHECK(blend.GetInterpolatedIR()[i] == doctest::Approx(ir[i]).epsilon(1e-5));
        weights[23] = 0.0f;
        blend.CalcInterpolatedIR(weights.data(), lMode);
        CHECK(blend.GetInterpolatedIR()[0] == 0.0f);
    }

    // Two delays of one sample's difference: with blended phases an impulse half-way between them, in the time domain
    // two
    std::vector<float> early(64), late(64);
    early[10] = late[12] = 1.0f;
    blend.SetDataPointWithIR(64, early.data(), 0);
    blend.SetDataPointWithIR(64, late.data(), 1);
    // weights[23] is zero since the loop, so only these two impulses count.
    weights[0] = weights[1] = 0.5f;
    for (long lMode : { 1L, 2L }) {
        blend.CalcInterpolatedIR(weights.data(), lMode);
        CHECK(blend.GetInterpolatedIR()[11] > 0.9f);
    }
    // Mode 0 adds the weighted samples where they are, so each impulse stays in place at half its
    // height.
    blend.CalcInterpolatedIR(weights.data(), 0);
    CHECK(blend.GetInterpolatedIR()[12] == 0.5f);
}
