#pragma once

inline namespace vxdsp {

// The modified Bessel function of order 0, for Kaiser windows. The standard library's version isn't thread-safe: it
// writes a variable that all threads share.
inline double BesselI0(double x)
{
    double dSum = 1.0, dTerm = 1.0;
    for (double dOrder = 1.0; dTerm > 1e-17 * dSum; ++dOrder) {
        const double d = 0.5 * x / dOrder;
        dTerm *= d * d;
        dSum += dTerm;
    }
    return dSum;
}
}
