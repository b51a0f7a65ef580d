/*
 * Checks the level each of the four sources gets from a position on a line or a pad, and how
 * weights are shared out among members.
 */
#include "quasar/audio/voice/MorphWeights.h"
#include <doctest/doctest.h>

using namespace QuasarAudioLib2;
using doctest::Approx;

TEST_CASE("Quasar voice: levels of sources that aren't morphed")
{
    // A curve takes the sine of a quarter turn times the weight: 0.5 gives sin(45 degrees) =
    // 0.7071, and a pad's centre, 0.25 each, gives sin(22.5 degrees) = 0.3827.
    constexpr float r = 0.70710677f, p = 0.38268343f;
    const struct
    {
        char m_aWhat[40];
        MorphMode m_eMode;
        int m_iLine;
        float m_fX, m_fY;
        bool m_bCurved;
        float m_a[4];
    } aCases[] = {
        { "line, its end", kXFadeLine, 2, 1.0f, 0.5f, false, { 0, 0, 0, 1 } },
        { "line, half-way", kXFadeLine, 2, 0.5f, 0.5f, true, { 0, r, r, 0 } },
        { "pad, centre", kXFadePad, 0, 0.5f, 0.5f, true, { p, p, p, p } },
        { "pad, top right", kXFadePad, 0, 1.0f, 1.0f, false, { 0, 1, 0, 0 } },
        { "morphs of A and B", kMorphLine, 0, 0.25f, 0.0f, false, { 0.75f, 0.25f, 0.5f, 0.5f } },
        { "morphs of C and D", kMorphLine, 1, 0.0f, 0.0f, true, { r, r, 1, 0 } },
        { "morphs of all", kMorphLine, 2, 1.0f / 3, 0.0f, false, { 0, 1, 0, 0 } },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        const MorphWeights weights = XFadeWeights({ c.m_eMode, c.m_iLine }, c.m_fX, c.m_fY, c.m_bCurved);
        for (int s = 0; s < kQuasarSources; ++s)
            CHECK(weights[s] == Approx(c.m_a[s]).epsilon(1e-5).scale(1));
    }

    const bool aMembers[] = { false, true, true, false };
    MorphWeights weights = MorphWeights::onPad(0.0f, 1.0f); // only source A is there
    // The members' weights add up to 0 and can't be scaled, so B and C get a half each; A isn't a
    // member and loses its 1.
    weights.normalise(aMembers);
    CHECK(weights[0] == 0.0f);
    CHECK(weights[1] == 0.5f);
}
