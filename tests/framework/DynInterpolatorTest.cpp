/*
 * Checks an interpolator that holds a vector of values per breakpoint, first by lookups between
 * and beyond breakpoints, then by a round trip through its byte form. The second test reuses one
 * buffer and damages it step by step, so the checks on intact data have to come first.
 */
#include "framework/DynInterpolator.h"
#include <doctest/doctest.h>
#include <cstdlib>
#include <cstring>

TEST_CASE("Vectors between breakpoints, straight and smooth")
{
    CDynInterpolator straight(1, 0.0f);
    CDynInterpolatorSshaped smooth(1);
    for (CDynInterpolator* p : { &straight, static_cast<CDynInterpolator*>(&smooth) }) {
        CHECK(p->GetValueForPoint(0.5f) == 0.0f);
        p->SetValueForBreakPoint(9.0f, 1.0f);
        p->SetValueForBreakPoint(2.0f, 0.0f);
        p->SetValueForBreakPoint(4.0f, 1.0f); // in the place of 9
    }
    const struct
    {
        // At 0.25 the smooth weight is 3x² - 2x³ = 0.15625, giving 2 + 2 * 0.15625 = 2.3125.
        // Points outside 0 to 1 take the nearest end value.
        float x, m_fStraight, m_fSmooth;
    } aCases[] = { { -1, 2, 2 }, { 0, 2, 2 }, { 0.25f, 2.5f, 2.3125f }, { 0.5f, 3, 3 }, { 1, 4, 4 }, { 7, 4, 4 } };
    for (const auto& c : aCases) {
        CAPTURE(c.x);
        CHECK(straight.GetValueForPoint(c.x) == doctest::Approx(c.m_fStraight));
        CHECK(smooth.GetValueForPoint(c.x) == doctest::Approx(c.m_fSmooth));
    }
}

TEST_CASE("The stored form: as written, cut or filled, and damaged")
{
    CDynInterpolator first(2, 0.5f);
    const float a[] = { 1, 2 }, b[] = { 3, 4 };
    first.SetValuesForBreakPoint(a, 2, 0.0f);
    first.SetValuesForBreakPoint(b, 2, 1.0f);
    void* pData;
    unsigned long uSize;
    CHECK(first.Data(pData, uSize));
    REQUIRE(uSize == 57);
    CHECK(std::memcmp(pData, "\0\3\0\0\0\2\0\0\0\0\0\0\0", 13) == 0);

    CDynInterpolator second;
    CHECK((second.InitWithData(pData, uSize, 0) && second == first));
    CHECK((second.InitWithData(pData, uSize, 3) && second.m_lNumValues == 2 &&
           second.m_Breakpoints[1].m_Values == std::vector<float>{ 3, 4, 0 }));
    float aOut[4];
    second.GetValuesForPoint(0.5f, aOut, 4);
    // Value 1 lies midway between 2 and 4. Slot 3 is past the three values held and gets 0.5, the
    // default given to first.
    CHECK((aOut[1] == 3.0f && aOut[3] == 0.5f));

    char* pBytes = static_cast<char*>(pData);
    for (unsigned long u = 0; u <= uSize; ++u) // whatever is missing, a lookup stays inside
        for (const char c : { '\2', '\x7F' }) {
            // With 2 the counts keep their true values, so the shortened length is the only
            // damage.
            pBytes[5] = pBytes[17] = c;     // the numbers of breakpoints and of values
            pBytes[12] = c == '\2' ? 0 : c; // 2^62 breakpoints
            CHECK(second.InitWithData(pData, u, 0));
            second.GetValuesForPoint(0.5f, aOut, 4);
        }
    pBytes[1] = 1;
    CHECK(!second.InitWithData(pData, uSize, 0));
    // The buffer from Data belongs to the caller and is released with free.
    std::free(pData);
}
