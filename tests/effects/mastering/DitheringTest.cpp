#include "effects/mastering/Dithering.h"
#include <doctest/doctest.h>

TEST_CASE("Dithering: what it takes")
{
    const struct { int m_iBits, m_iType, m_iRate, m_iResult; } aCases[] = {
        { 20, CDithering::kPowr2, 96000, CDithering::kFine },
        { 25, CDithering::kPowr2, 96000, CDithering::kBadBits },
        { 16, CDithering::kHighNoise, 48000, CDithering::kFine },
        { 16, CDithering::kHighNoise, 51000, CDithering::kBadRate },
        { 24, CDithering::kHighNoise, 48000, CDithering::kBadBits },
        { 16, 5, 48000, CDithering::kBadType },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_iBits);
        CAPTURE(c.m_iType);
        CAPTURE(c.m_iRate);
        CHECK(CDithering::Supported(c.m_iBits, c.m_iType, c.m_iRate) == c.m_iResult);
    }
}
