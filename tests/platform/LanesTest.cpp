/*
 * Compares operations on vectors of four and eight floats with plain scalar code. Nine offsets
 * move the input and the output through memory, so that loads and stores meet aligned and
 * unaligned addresses. Check stores a vector among 99s, compares it lane by lane, and looks at
 * both neighbours for a store that wrote too far.
 */
#include "platform/LaneLimits.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <cmath>

TEST_CASE("Lanes: each function against its lanes one by one, from and to any place")
{
    alignas(32) float aIn[64], aOut[64];
    // As 37 is odd, the 64 inputs are all different: the quarters from -7.75 to 8, which floats
    // hold exactly, so results can be compared with ==.
    for (int i = 0; i < 64; ++i)
        aIn[i] = float((i * 37) % 64 - 31) / 4.0f;
    for (int iShift = 0; iShift < 9; ++iShift) {
        CAPTURE(iShift);
        const float *const a = aIn + iShift, *const b = aIn + 20 + iShift;
        // The extra 1 makes out[-1] exist even without a shift.
        float* const out = aOut + iShift + 1;
        const auto Check = [&](auto v, int n, auto&& plain) {
            std::fill(aOut, aOut + 64, 99.0f);
            if constexpr (sizeof v == sizeof(TFloat8))
                Store8(out, v);
            else
                Store4(out, v);
            for (int i = 0; i < n; ++i)
                REQUIRE(out[i] == plain(i));
            REQUIRE(out[-1] == 99.0f);
            REQUIRE(out[n] == 99.0f);
        };
        Check(Load4(a), 4, [=](int i) { return a[i]; });
        Check(Load8(a), 8, [=](int i) { return a[i]; });
        Check(Splat4(*a), 4, [=](int) { return *a; });
        Check(Splat8(*a), 8, [=](int) { return *a; });
        Check(kCountTo8, 8, [=](int i) { return float(i + 1); });
        Check(Min4(Load4(a), Load4(b)), 4, [=](int i) { return std::min(a[i], b[i]); });
        Check(Max4(Load4(a), Load4(b)), 4, [=](int i) { return std::max(a[i], b[i]); });
        Check(Abs4(Load4(a)), 4, [=](int i) { return std::abs(a[i]); });
        Check(Join8(Load4(a), Load4(b)), 8, [=](int i) { return i < 4 ? a[i] : b[i - 4]; });
        Check(JoinLow8(Load8(a), Load8(b)), 8, [=](int i) { return i < 4 ? a[i] : b[i - 4]; });
        Check(JoinHigh8(Load8(a), Load8(b)), 8, [=](int i) { return i < 4 ? a[i + 4] : b[i]; });
        Check(Max8(Load8(a), Load8(b)), 8, [=](int i) { return std::max(a[i], b[i]); });
        const auto farther = [](auto x, auto y) { return x * x > y * y ? x : y; };
        Check(LaneByLane(farther, Load8(a), Load8(b)), 8,
              [=](int i) { return a[i] * a[i] > b[i] * b[i] ? a[i] : b[i]; });
        REQUIRE(Sum4(Load4(a)) == a[0] + a[1] + a[2] + a[3]); // quarters add up exactly
        REQUIRE(Sum8(Load8(a)) == Sum4(Load4(a)) + Sum4(Load4(a + 4)));

        TFloat4 aRows[4];
        TFloat8 aWide[4];
        for (int i = 0; i < 4; ++i) {
            aRows[i] = Load4(a + 4 * i);
            aWide[i] = Load8(a + 8 * i);
        }
        Transpose4(aRows);
        Transpose4(aWide);
        for (int i = 0; i < 4; ++i) {
            Check(aRows[i], 4, [=](int k) { return a[4 * k + i]; });
            // The wide version transposes the lower and the upper four lanes apart: lane 5 of
            // aWide[2] is a[14], which was lane 6 of row 1.
            Check(aWide[i], 8, [=](int k) { return a[8 * (k % 4) + i + k / 4 * 4]; });
        }
    }
    CHECK_FALSE(AnyNegative8(kCountTo8));
    for (int i = 0; i < 8; ++i) {
        TFloat8 v = kCountTo8;
        // Minus zero isn't less than zero, so this passes only if the sign bit is what counts.
        // Each lane is tried alone.
        v[i] = -0.0f;
        CHECK(AnyNegative8(v));
    }
}
