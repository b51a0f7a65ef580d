/*
 * Goes through the channels of the formats 2 to 15 and compares the angle and elevation that the
 * host reports with what the channel's speaker allows. Center, rear center and LFE have fixed
 * values; right-hand speakers are looked up in a table of ranges, and each one found also has its
 * left partner checked.
 */
#include "platform/Host.h"
#include <doctest/doctest.h>
#include <cmath>

// Panners, meters and surround effects tell front, side and rear speakers apart by these bounds
TEST_CASE("Every speaker of a layout lies where its name says")
{
    // To the right; the left one mirrors it
    struct TBounds
    {
        int m_iSpeaker;
        float m_fFrom, m_fTo, m_fElevation;
    };
    constexpr TBounds kPairs[] = {
        { kSpeakerRc, 1.0f, 29.0f, 0.0f }, { kSpeakerR, 30.0f, 49.0f, 0.0f }, { kSpeakerRm, 60.0f, 90.0f, 0.0f }, { kSpeakerRs, 91.0f, 179.0f, 0.0f },
        { kSpeakerRt, 30.0f, 60.0f, 45.0f }, { kSpeakerRtm, 90.0f, 90.0f, 45.0f }, { kSpeakerRts, 120.0f, 150.0f, 45.0f },
    };
    CSpeakerHost host;
    for (int f = 2; f < 16; ++f) {
        const auto eFormat = TAudioBusFormat(f);
        for (long c = 0; c < NumChannelsForFormat(eFormat); ++c) {
            CAPTURE(f);
            CAPTURE(c);
            const int iSpeaker = host.GetChannelID(eFormat, c);
            const float fAngle = host.GetChannelAngle(eFormat, c), fElevation = host.GetChannelElevation(eFormat, c);
            if (iSpeaker == kSpeakerC || iSpeaker == kSpeakerCs || iSpeaker == kSpeakerLFE) {
                // An LFE has no direction, which the angle 1000 marks, far outside the range of
                // real angles.
                CHECK(fAngle == (iSpeaker == kSpeakerC ? 0.0f : iSpeaker == kSpeakerCs ? 180.0f : 1000.0f));
                CHECK(fElevation == 0.0f);
                continue;
            }
            for (const TBounds& b : kPairs)
                if (b.m_iSpeaker == iSpeaker) {
                    CHECK(fAngle >= b.m_fFrom);
                    CHECK(fAngle <= b.m_fTo);
                    CHECK(fElevation == b.m_fElevation);
                    // The left speaker comes directly before its right partner in the channel
                    // order, so an R at 30 needs an L at -30 one channel earlier.
                    CHECK(host.GetChannelAngle(eFormat, c - 1) == -fAngle);
                    CHECK(host.GetChannelElevation(eFormat, c - 1) == fElevation);
                }
        }
    }
}
