#pragma once
#include <cstdint>

// Monotonic time in nanoseconds. Tests move it with MainLoop::Advance.
uint64_t MonotonicTicks();
inline uint64_t MonotonicTicksApprox() { return MonotonicTicks(); }
constexpr double absTimeToNsFactor() { return 1.0; } // nanoseconds a tick
double MonotonicSeconds();
double RealMonotonicSeconds();   // never moved
double CoarseMonotonicSeconds(); // the same in steps of some milliseconds, for next to no time
double WallClockSeconds();       // since 1970
