/*
 * Runs CSRConvert at speed 1 and at other speeds over a slow sine and compares each output with
 * the sine at the position it stands for. A caller goes on by moving its input by m_lConsumed and
 * passing the frames written so far. Splitting a run this way must give exactly the samples of a
 * single call.
 */
#include "dsp/spectral/SRConvert.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <cmath>
#include <vector>

TEST_CASE("Rate converter: copies, interpolates and goes on from call to call")
{
    std::vector<float> vIn(100), vOut(400), vOut2(400);
    for (size_t i = 0; i < vIn.size(); ++i)
        vIn[i] = std::sin(0.1f * float(i));

    CSRConvert copy;
    // Two of the ten frames are held back until more input arrives, yet all ten count as consumed,
    // so the next call starts at input 10.
    CHECK(copy.Process(vOut.data(), 400, 1.0, vIn.data(), 10, 1.0, 0, 1, nullptr, nullptr) == 8);
    CHECK(copy.m_lConsumed == 10);
    CHECK(copy.Process(vOut.data() + 8, 400, 1.0, vIn.data() + 10, 90, 1.0, 8, 1, nullptr, nullptr) == 90);
    for (size_t i = 0; i < 98; ++i)
        REQUIRE(vOut[i] == vIn[i]);

    for (const double dSpeed : { 0.5, 0.37, 2.3 }) {
        CAPTURE(dSpeed);
        CSRConvert whole, parts, mix, back;
        const long n = whole.Process(vOut.data(), 400, 1.0, vIn.data(), 100, dSpeed, 0, 1, nullptr, nullptr);
        // Output i lies at input position i * speed, which must stay below 99: a speed of 0.5
        // gives 198 frames, 2.3 gives 44.
        CHECK(n == long(std::ceil(99.0 / dSpeed)));
        for (long i = 3; i < n; ++i)
            REQUIRE(std::abs(vOut[size_t(i)] - std::sin(0.1 * dSpeed * double(i))) < 1e-3);
        long lRead = 0, lWritten = 0;
        for (const long lPart : { 7L, 1L, 400L }) {
            lWritten += parts.Process(vOut2.data() + lWritten, lPart, 1.0, vIn.data() + lRead, 100 - lRead, dSpeed,
                                      lWritten, 1, nullptr, nullptr);
            lRead += parts.m_lConsumed;
        }
        CHECK(lWritten == n);
        // Exact equality, since any rounding of the position at a seam would change the samples.
        CHECK(std::equal(vOut.begin(), vOut.begin() + n, vOut2.begin()));
        CHECK(mix.Process(vOut2.data(), 400, 1.0, vIn.data(), 100, dSpeed, 0, 1, nullptr, vIn.data()) == n);
        CHECK(std::equal(vOut.begin(), vOut.begin() + n, vOut2.begin()));
        // With a step of -1 the input pointer is the last frame and reading goes downwards, so
        // output 3 lies at position 99 - 3 * speed.
        CHECK(back.Process(vOut2.data(), 400, 1.0, vIn.data() + 99, 100, dSpeed, 0, -1, nullptr, nullptr) == n);
        CHECK(vOut2[3] == doctest::Approx(std::sin(9.9 - 0.3 * dSpeed)).epsilon(1e-3));
    }
}
