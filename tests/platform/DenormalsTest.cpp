#include "platform/Denormals.h"
#include <doctest/doctest.h>

TEST_CASE("Denormals are zero in a scope, and what they were behind it")
{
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
