#pragma once
#include <cstdint>

inline namespace vxdsp {

// Monotonic time in nanoseconds. Tests move it with MainLoop::Advance.
uint64_t MonotonicTicks();
inline uint64_t MonotonicTicksApprox() { return MonotonicTicks(); }
constexpr double absTimeToNsFactor() { return 1.0; } // nanoseconds a tick
double MonotonicSeconds();
double RealMonotonicSeconds();   // tests can't move it
double CoarseMonotonicSeconds(); // RealMonotonicSeconds in steps of some milliseconds, which costs next to nothing
double WallClockSeconds();       // since 1970
}
