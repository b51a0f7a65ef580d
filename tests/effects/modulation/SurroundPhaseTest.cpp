/*
 * Tests how CSurroundPhase turns a mode, a spread in degrees and a channel into a phase offset.
 * Fixed rules are compared with a table, the random one with a second object that has another seed
 * or the same.
 */
#include "effects/modulation/SurroundPhase.h"
#include <cmath>
#include <stdexcept>
#include <doctest/doctest.h>

TEST_CASE("Surround phases: every rule spreads the speakers by the set angle")
{
    using T = CSurroundPhase;
    const struct
    {
        char m_aWhat[40];
        TAudioBusFormat m_eFormat;
        T::TPhaseMode m_eMode;
        // An offset of 1 is 180 degrees. From left to right, the widest speakers get -0.5 and 0.5,
        // and those at 30 degrees 0.5 * sin 30 / sin 110 = 0.266. From front to rear, a spread of
        // 90 gives at most 0.25, and 0.25 * cos 30 = 0.2165.
        float m_fSpread, m_aOffsets[6];
    } aCases[] = {
        { "stereo: the right side is away", 2, T::ePhaseCircular, 180, { 0, 1 } },
        { "stereo, none", 2, T::ePhaseNone, 180, { 0, 0 } },
        { "mono", 1, T::ePhaseLeftRight, 180, { 0 } },
        { "5.1 as the speakers stand",
          5,
          T::ePhaseCircular,
          180,
          { -30 / 180.f, 30 / 180.f, -110 / 180.f, 110 / 180.f, 0, 0 } },
        { "5.1 from left to right", 5, T::ePhaseLeftRight, 180, { -0.266f, 0.266f, -0.5f, 0.5f, 0, 0 } },
        { "5.1 from front to rear", 5, T::ePhaseFrontRear, 90, { 0.2165f, 0.2165f, -0.25f, -0.25f, 0.25f, 0 } },
        { "5.1, none", 5, T::ePhaseNone, 180, {} },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        CSurroundPhase phase(c.m_eFormat);
        phase.SetPhaseSpreadDegree(c.m_fSpread);
        phase.SetPhaseMode(c.m_eMode);
        // Six channels are asked for in mono and stereo as well; those beyond the table's values
        // have to read 0.
        for (long i = 0; i < 6; ++i)
            CHECK(std::abs(phase.GetChannelPhaseOffset(i) - c.m_aOffsets[i]) < 1e-3f);
    }
}

TEST_CASE("Surround phases: a seed always gives the same phases, another one others")
{
    CSurroundPhase a(kBus71), b(kBus71);
    for (CSurroundPhase* p : { &a, &b }) {
        p->SetPhaseMode(CSurroundPhase::ePhaseRandom);
        p->SetPhaseSpreadDegree(180.0f);
    }
    b.SetRandomSeed(7);
    CHECK(a.GetChannelPhaseOffset(3) != b.GetChannelPhaseOffset(3));
    // Object a was never given a seed, so this also shows that 0 is the seed to begin with.
    b.SetRandomSeed(0);
    for (long c = 0; c < 8; ++c) {
        CHECK(a.GetChannelPhaseOffset(c) == b.GetChannelPhaseOffset(c));
        CHECK(std::abs(a.GetChannelPhaseOffset(c)) <= 1.0f);
    }
    CHECK_THROWS_AS(CSurroundPhase(3, nullptr, nullptr), std::invalid_argument);
}
