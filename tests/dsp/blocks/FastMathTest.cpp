/*
 * Sweeps exponents from -125 to 126, where 2^x stays a normal float, and keeps the worst error:
 * relative for powers, absolute for logarithms smaller than 1.
 */
#include "Sound.h"
#include "dsp/FastMath.h"
#include <doctest/doctest.h>

TEST_CASE("Fast powers and logarithms keep to the exact ones")
{
    double dExp = 0.0, dLog = 0.0;
    for (int i = -125000; i <= 126000; i += 7) {
        const float x = float(i) * 0.001f, y = std::exp2(x);
        KeepLargest(dExp, ExactExp2(x) / std::exp2(double(x)) - 1.0);
        KeepLargest(dLog, (ExactLog2(y) - std::log2(double(y))) / std::max(1.0, std::abs(std::log2(double(y)))));
    }
    CHECK(dExp < 3e-7);
    CHECK(dLog < 3e-7);
    CHECK(ExactExp2(-1000.0f) < 1e-37f);
}
