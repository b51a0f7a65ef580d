/*
 * Checks the weights and the output of a two-dimensional morph. The first case asks for the mix at
 * single positions, the second plays a block. Process reads the positions from the input buffers
 * and adds to the output buffers, which therefore have to be filled beforehand.
 */
#include "instruments/monolith/2DMorph.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <cmath>

TEST_CASE("Morph: a point counts as much as it is near")
{
    CProcData procData(512, 48000.0f, 32L);
    // The weight is 1 minus the larger of the two distances, and at least 0: from (1, 1) to (0.5,
    // 0.2) that is 1 - 0.8. A diamond measures along axes turned by 45 degrees, so (0, -1.2) gives
    // 1 - 1.2 / 1.41421.
    const struct { char m_aWhat[48]; bool m_bDiamond; float m_fAt, x, y, m_fWeight; } aCases[] = {
        { "square, inside", false, 1.0f, 0.5f, 0.2f, 0.2f },
        { "square, at its corner", false, 1.0f, 0.0f, 0.0f, 0.0f },
        { "square, on the point", false, -1.0f, -1.0f, -1.0f, 1.0f },
        { "diamond, across", true, 0.0f, 0.5f, 0.5f, 0.29289f },
        { "diamond, straight on", true, 0.0f, 0.0f, -1.2f, 0.15147f },
        { "diamond, out of reach", true, 0.0f, 1.0f, 1.0f, 0.0f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        C2DMorph morph(procData, 1, 1);
        morph.SetRelativeMode(false);
        morph.SetMorphPoint(0, c.m_fAt, c.m_fAt, 1.0f, c.m_bDiamond);
        morph.SetValue(0, 0, 2.0f);
        float f;
        morph.GetMorphResult(c.x, c.y, &f);
        CHECK(std::abs(f - 2.0f * c.m_fWeight) < 1e-4f);
    }
}

TEST_CASE("Morph: adds how the corners differ from the centre, and keeps within them")
{
    CProcData procData(512, 48000.0f, 32L);
    // There is one control value per 32 samples, so 96 samples take three.
    procData.BeginBlock(96);
    C2DMorph morph(procData, 2, 3);
    morph.SetMorphPoint(1, 1.0f, 1.0f, 1.0f, false);
    morph.SetMorphPoint(2, -1.0f, -1.0f, 1.0f, false);
    for (long i = 0; i < 2; ++i) {
        morph.SetValue(1, i, 3.0f);
        morph.SetValue(2, i, 5.0f);
        morph.SetValue(0, i, 1.0f); // last: the others follow
    }
    float aX[16] = { 0.0f, 0.5f, 2.0f }, aY[16] = { 0.0f, 1.0f, 1.5f }, aOut[2][16];
    morph.SetInput(0, aX);
    morph.SetInput(1, aY);
    morph.SetOutput(0, aOut[0]);
    morph.SetOutput(1, aOut[1]);
    const auto Play = [&] {
        std::fill_n(&aOut[0][0], 32, 10.0f);
        morph.Process();
        return aOut[1];
    };
    CHECK(Play()[0] == 10.0f);
    // The corner at (1, 1) counts half here: 10 + 0.5 * (3 - 1).
    CHECK(aOut[1][1] == 11.0f);
    CHECK(aOut[1][2] == 10.0f); // beyond the corner
    CHECK(aOut[1][3] == 10.0f); // after the block's control values
    morph.SetLimitMode(true);
    // (2, 1.5) now counts as (1, 1): 10 + (3 - 1).
    CHECK(Play()[2] == 12.0f);
    morph.SetValue(1, 1, 5.0f); // while the position rests
    CHECK(Play()[2] == 14.0f);
}
