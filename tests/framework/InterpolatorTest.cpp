/*
 * Reads a curve of straight lines at chosen places and compares it with values worked out by hand,
 * with x values given or spread evenly over 0 to 1. It then changes points afterwards and tries
 * the inputs that constructors refuse.
 */
#include "framework/Interpolator.h"
#include <doctest/doctest.h>
#include <cmath>
#include <stdexcept>

TEST_CASE("Curve through points: inside, at and beyond its ends, by search and evenly spaced")
{
    const float aX[] = { 0, 1, 3 }, aY[] = { 2, 4, 0 }, aEven[] = { 2, 4, 0 };
    CInterpolator search(aX, aY, 3), held(aX, aY, 3), even{ std::span<float const>(aEven) };
    // The outer lines go on and are limited to -1 and 3. The last one falls by 2 per unit, so 3.25
    // gives -0.5, and 9 would give -12 but stops at -1.
    search.SetKeepSlope(true, -1.0f, 3.0f);
    const struct { const CInterpolator& curve; float x, y; } aCases[] = {
        {held, 0.5f, 3}, {held, 1, 4}, {held, 2, 2}, {held, 3, 0}, {held, 9, 0}, {held, -1, 2}, {held, NAN, 2},
        {search, 1, 4},                                 // only what lies beyond is limited
        {search, 3.25f, -0.5f}, {search, 9, -1}, {search, INFINITY, -1}, {search, -0.5f, 1}, {search, -9, -1},
        {even, 0.25f, 3}, {even, 0.5f, 4}, {even, 1, 0}, {even, 2, 0}, {even, 1e30f, 0},
        {even, -0.25f, 1}, {even, -0.5f, 2}, {even, -1e30f, 2}, {even, NAN, 2},        // goes on for less than a step
    };
    for (const auto& c : aCases) {
        CAPTURE(c.x);
        CHECK(c.curve.GetValue(c.x) == doctest::Approx(c.y));
        if (&c.curve == &held)
            CHECK(CInterpolator::GetInterpolatedValue(aX, aY, 3, c.x) == doctest::Approx(c.y));
    }
}

TEST_CASE("Curve through points: changed later, refused when too short")
{
    const float aX[] = { 0, 1, 2, 3 }, aY[] = { 5, 7, 1, 1 };
    CInterpolator curve(nullptr, 3);
    curve.SetBreakpoints(aX, 4); // one too many
    curve.SetValues(aY, 0);      // all
    CHECK(curve.GetNumPoints() == 3);
    CHECK(curve.GetValue(1.5f) == doctest::Approx(4.0));
    // Two points remain, x 1 and 2 with the values 5 and 7: 1.5 gives 6, and 9 holds 7.
    curve.SetBreakpoints(aX + 1, 2);
    curve.SetValue(2, 99.0f); // not in use
    CHECK((curve.GetValue(1.5f) == 6.0f && curve.GetValue(9.0f) == 7.0f));
    CHECK_THROWS_AS(CInterpolator(aX, 1), std::invalid_argument);
    CHECK_THROWS_AS(CInterpolator(nullptr, aY, 3), std::invalid_argument);
    CHECK_THROWS_AS(CInterpolator(std::span<float const>(aX, 1)), std::invalid_argument);
}
