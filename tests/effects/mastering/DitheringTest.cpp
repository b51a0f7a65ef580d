/*
 * Checks which depths, types and rates the dithering accepts, and what it does to the words after
 * its mode changes. Mode sets it up and answers with a result code, and Process then works on the
 * words in place. One object keeps its state from call to call, which the last two tests rely on.
 */
#include "effects/mastering/Dithering.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <cstdlib>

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

TEST_CASE("Dithering: none at a rate that the type doesn't take, whatever came before")
{
    CDithering dithering(0);
    CHECK(dithering.Mode(16, CDithering::kPowr2, 96000) == CDithering::kFine);
    // The accepted mode before it must not stay in force: after a refusal the words have to pass
    // unchanged.
    CHECK(dithering.Mode(16, CDithering::kHighNoise, 96000) == CDithering::kBadRate);
    int aiWords[] = { 1, 12345, -1234567 };
    dithering.Process(aiWords, aiWords, 3, 1);
    CHECK(aiWords[0] == 1);
    CHECK(aiWords[1] == 12345);
    CHECK(aiWords[2] == -1234567);
}

TEST_CASE("Dithering: another depth or type while it plays stays as quiet as it is")
{
    for (int iFrom : { CDithering::kPowr1, CDithering::kPowr2, CDithering::kPowr3 })
        for (int iTo : { CDithering::kPowr1, CDithering::kPowr2, CDithering::kPowr3 }) {
            CAPTURE(iFrom);
            CAPTURE(iTo);
            CDithering dithering(0);
            int aiWords[4800] = {};
            dithering.Mode(8, iFrom, 48000);
            // Fills the state with the coarse errors of 8 bits, whose step is 2^24 in a 32-bit
            // word. The output is thrown away; what counts is that none of this reaches the
            // silence at 24 bits.
            dithering.Process(aiWords, aiWords, 4800, 1);
            std::fill(std::begin(aiWords), std::end(aiWords), 0);
            dithering.Mode(24, iTo, 48000);
            dithering.Process(aiWords, aiWords, 4800, 1);
            for (int i : aiWords)
                REQUIRE(std::abs(i) < 1 << 16); // -90 dB
        }
}
