/*
 * Builds small curves and checks how they are searched, evaluated, edited and have their points
 * moved. Ramp gives each point a value of ten times its place, so a value read later tells which
 * point it belonged to, while Places reads the places alone and lets a whole order be compared at
 * once. The cases that move points start from a fresh ramp each time, but the insertion test edits
 * one curve throughout, so its expected indices depend on the calls before them.
 */
#include "quasar/audio/signals/Envelope.h"
#include <doctest/doctest.h>

using doctest::Approx;
using QuasarAudioLib2::Envelope;

// Each point's value is ten times its place
static Envelope Ramp(std::initializer_list<float> places)
{
    Envelope envelope(1);
    for (float x : places)
        envelope.insert(x, 10 * x);
    return envelope;
}

static std::vector<float> Places(const Envelope& envelope)
{
    std::vector<float> vResult;
    for (int n = 0; n < envelope.getNumPoints(); ++n)
        vResult.push_back(envelope.getX(n));
    return vResult;
}

TEST_CASE("Quasar curve: searches find the same points wherever they start")
{
    // The two points at 2 have the indices 1 and 2. At 2 itself the later twin counts as before
    // and index 3 as after, but at the very first place nothing is before: -1. Halfway, at 2.5,
    // the later neighbour is the nearest.
    const Envelope envelope = Ramp({ 1, 2, 2, 3 });
    const struct
    {
        float m_fX;
        int m_iBefore, m_iAfter, m_iNearest;
    } aCases[] = { { 0, -1, 0, 0 },   { 1, -1, 0, 0 }, { 1.2f, 0, 1, 0 }, { 2, 2, 3, 2 },
                   { 2.5f, 2, 3, 3 }, { 3, 3, -1, 3 }, { 4, 3, -1, 3 } };
    for (const auto& c : aCases) {
        CAPTURE(c.m_fX);
        // Hints 4 and 5 lie behind the last index, 3, and must not change the result either.
        for (int i = 0; i <= 5; ++i) {
            int iHint = i;
            CHECK(envelope.findBefore(c.m_fX, iHint) == c.m_iBefore);
        }
        CHECK(envelope.findAfter(c.m_fX) == c.m_iAfter);
        CHECK(envelope.findNearest(c.m_fX) == c.m_iNearest);
    }
    CHECK(Envelope(1).findNearest(1) == -1);
    CHECK(Envelope(2).getCurveValueAt(1) == 0);
}

TEST_CASE("Quasar curve: a segment bends through the share that its first point names")
{
    Envelope envelope(2);
    envelope.insert(0, { 0, 0.25f });
    envelope.insert(1, { 1, 0.5f });
    envelope.insert(2, { 0, 0 });
    envelope.insert(4, { 1, 0 });
    envelope.insert(4, { 5, 0 });
    // The second value is the share of the rise reached halfway: 0.25 gives 0.25 at 0.5, and 0.5
    // is a straight line. The levels fit t / (t + k(1 - t)) with k = (1 - share) / share, so k = 3
    // gives 0.1 at t = 0.25. A share of 0 acts like 0.005, and at 4 the later of the two points
    // wins.
    const struct
    {
        float m_fX, m_fLevel;
    } aCases[] = { { -1, 0 },        { 0.25f, 0.1f }, { 0.5f, 0.25f },   { 0.75f, 0.5f },
                   { 1.25f, 0.75f }, { 3, 0.005f },   { 3.999f, 0.91f }, { 4, 5 } };
    for (const auto& c : aCases) {
        CAPTURE(c.m_fX);
        CHECK(envelope.getCurveValueAt(c.m_fX) == Approx(c.m_fLevel).epsilon(0.01));
    }
}

TEST_CASE("Quasar curve: new points keep the order, and storage that grows keeps the points")
{
    Envelope envelope = Ramp({ 1, 2, 3 });
    CHECK(envelope.insert(2) == 1); // there is one already
    CHECK(envelope.insertEvenIfExists(2) == 2);
    CHECK(envelope.insert(1, 7.0f) == 0); // the first place is the only one where the new point comes first
    CHECK(envelope.insert(3, 8.0f) == 5);
    // Without a value, a new point takes the curve's own: halfway from 20 to 30 is 25.
    CHECK(envelope.insert(2.5f) == 4);
    CHECK(envelope.getValue(4) == 25);
    CHECK(Places(envelope) == std::vector<float>{ 1, 1, 2, 2, 2.5f, 3, 3 });

    for (int i = 0; i < 3000; ++i)
        envelope.insert(4 + float(i), float(i));
    REQUIRE(envelope.getNumPoints() == 3007);
    CHECK(envelope.getValue(2) == 20);
    CHECK(envelope.getValue(3006) == 2999);
    envelope.erase(5, 3007);
    envelope.setNumValuesPerPoint(2);
    CHECK(Places(envelope) == std::vector<float>{ 1, 1, 2, 2, 2.5f });
    CHECK(envelope.getValue(4, 0) == 25);
    CHECK(envelope.getValue(4, 1) == 0);
    CHECK(Places(Envelope(envelope)) == Places(envelope));
}

TEST_CASE("Quasar curve: points that move stop at their neighbours, and take others along")
{
    typedef std::vector<float> Xs;
    // Sliding points 0 to 2 by 2 stretches them so that the last moves from 2 to 4, and the points
    // behind follow by the same 2. Around a range, moving 2 to 3 puts 1 at 1.5 and squeezes 3 to
    // 3.5, while both ends stay.
    const struct
    {
        char m_aWhat[48];
        void (*m_pMove)(Envelope&);
        Xs m_vExpected;
    } aCases[] = {
        { "past the next one", [](Envelope& e) { CHECK(!e.setX(1, 5)); }, { 0, 2, 2, 3, 4 } },
        { "with a gap", [](Envelope& e) { CHECK(!e.setX(1, 5, 0.5f)); }, { 0, 1.5f, 2, 3, 4 } },
        { "two together", [](Envelope& e) { e.movePointsX(1, 2, 0.5f, false); }, { 0, 1.5f, 2.5f, 3, 4 } },
        { "stretch", [](Envelope& e) { e.stretchPointsX(1, 3, 1, 4); }, { 0, 1, 2.5f, 4, 4 } },
        { "squeeze", [](Envelope& e) { e.stretchPointsX(0, 4, 0, 2); }, { 0, 0.5f, 1, 1.5f, 2 } },
        { "nothing but the first lies at 0", [](Envelope& e) { e.stretchPointsX(1, 3, -1, 1); }, { 0, 1, 2, 3, 4 } },
        { "slide what follows", [](Envelope& e) { e.slidePointsX(0, 2, 2); }, { 0, 2, 4, 5, 6 } },
        { "slide back", [](Envelope& e) { e.slidePointsX(0, 2, -1); }, { 0, 0.5f, 1, 2, 3 } },
        { "around a range", [](Envelope& e) { e.stretchPointsXAroundRange(0, 2, 2, 4, 1); }, { 0, 1.5f, 3, 3.5f, 4 } },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        Envelope envelope = Ramp({ 0, 1, 2, 3, 4 });
        c.m_pMove(envelope);
        CHECK(Places(envelope) == c.m_vExpected);
    }
}
