/*
 * Checks that denormal floats count as zero while a guard object lives, also when guards nest.
 * With SSE2, a second case turns on the exceptions in the control register and divides by zero
 * inside each guard and on a worker thread.
 */
#include "platform/Denormals.h"
#include "platform/Worker.h"
#include <cmath>
#include <thread>
#include <doctest/doctest.h>

TEST_CASE("Denormals are zero in a scope, and what they were behind it")
{
    // The volatile keeps the product from being computed at compile time. 1.2e-38 is just above
    // the smallest normal float, so its half is denormal.
    const auto Half = [] {
        volatile float fLeast = 1.2e-38f;
        return fLeast * 0.5f;
    };
    CHECK(Half() != 0.0f);
    {
        const CFlushDenormals outer;
        CHECK(Half() == 0.0f);
        {
            const CFlushDenormals inner;
        }
        CHECK(Half() == 0.0f);
    }
    CHECK(Half() != 0.0f);
}

#if defined(__SSE2__)
TEST_CASE("Floating-point exceptions that a host has switched on end neither blocks nor the work beside them")
{
    const auto divide = [] {
        volatile float fZero = 0.0f;
        CHECK(std::isinf(1.0f / fZero));
    };
    // Clearing the six mask bits, 0x1F80, makes floating-point exceptions trap.
    const unsigned uMode = _mm_getcsr(), uStrict = uMode & ~0x1F80u;
    for (const unsigned uHost : { uStrict, uStrict | 0x8040 }) { // some flush denormals, too
        _mm_setcsr(uHost);
        {
            const CFlushDenormals flush;
            divide();
        }
        CHECK(_mm_getcsr() == uHost);
        {
            const CNoFloatExceptions noExceptions;
            divide();
        }
        CHECK(_mm_getcsr() == uHost);
        CWorker worker("test", divide);
        worker.Request();
        while (!worker.IsIdle())
            std::this_thread::yield();
    }
    _mm_setcsr(uMode);
}
#endif
