#pragma once

inline namespace vxdsp {

// Cubic interpolation between x0 and x1, at f from 0 to 1; x is the sample before x0, y the one after x1. T is a float
// or lanes of them.

template <class T> T Hermite(T x, T x0, T x1, T y, T f) // Catmull-Rom: the curve has no kinks at the samples
{
    const T d = x1 - x0, b = x - x0 + d; // d: slope of the straight line; b: second difference, which bends it
    return x0 + f * d - 0.5f * (f - f * f) * (b + f * (y - x1 - d - b));
}

template <class T> T Lagrange(T x, T x0, T x1, T y, T f) // the polynomial through all four samples
{
    const T f2 = f * f, f3 = f2 * f;
    return (f2 * 0.5f - f * (1.0f / 3.0f) - f3 * (1.0f / 6.0f)) * x + (1.0f - f2 + (f3 - f) * 0.5f) * x0 +
           (f + (f2 - f3) * 0.5f) * x1 + (f3 - f) * (1.0f / 6.0f) * y;
}
}
