/*
 * Drives a reverb with impulses, noise and tones and measures what comes out: where echoes land,
 * how loud they are and how sharply the signal steps or bends. A test builds its own CVovorVerb,
 * sets it up through Coefficients and passes sound through Run. Where Reset is called, settings
 * made before it are the starting state and those made after it are changes under way, so moving
 * that call changes what is tested.
 */
#include "effects/reverb/classic/VovorVerb.h"
#include "effects/dynamics/Run.h"
#include <doctest/doctest.h>
#include <numeric>

// The index counts from the start of v, not from uFrom. It finds the highest value, not the
// largest magnitude, so an inverted echo would be missed. uTo is cut to the length of v; uFrom
// must not lie beyond that end.
static size_t Loudest(const std::vector<float>& v, size_t uFrom = 0, size_t uTo = size_t(-1))
{
    return size_t(std::max_element(v.begin() + long(uFrom), v.begin() + long(std::min(uTo, v.size()))) - v.begin());
}

TEST_CASE("Vovor reverb: echoes come after pre-delay and room size, at every rate, and fall with the reflectivity")
{
    const struct { float m_fFs, m_fPreDelay, m_fSize, m_fReflectivity; } aCases[] = {
        { 44100.0f,   0.0f, 100.0f, 50.0f },
        { 48000.0f,  20.0f,  10.0f, 80.0f }, // shorter than a block
        { 48000.0f, 200.0f, 200.0f, 30.0f },
        { 192000.0f, 50.0f,  40.0f, 90.0f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_fFs);
        CVovorVerb fx(c.m_fFs, 1, 1);
        fx.Coefficients(CVovorVerb::kMix, 100.0f);
        fx.Coefficients(CVovorVerb::kPreDelay, c.m_fPreDelay);
        fx.Coefficients(CVovorVerb::kRoomSize, c.m_fSize);
        fx.Coefficients(CVovorVerb::kReflectivity, c.m_fReflectivity);
        fx.Coefficients(CVovorVerb::kDamping, 0.45f * c.m_fFs); // no density: single echoes
        fx.Coefficients(CVovorVerb::kLowCut, 20.0f);
        fx.Reset();
        // One trip through the room in frames: 2.5 ms per unit of size plus the pre-delay in
        // milliseconds. The second case gives 48000 * (0.025 + 0.02) = 2160.
        const auto uLoop = size_t(c.m_fFs * (0.0025f * c.m_fSize + 0.001f * c.m_fPreDelay));
        // Two and a half trips hold the first and second echo but not the third, and the split at
        // one and a half trips gives each of the two a window of its own.
        std::vector<float> v(5 * uLoop / 2);
        v[0] = 1.0f;
        v = Run(fx, { v }, { 512, 77, 2048 })[0];
        const size_t uFirst = Loudest(v, 0, 3 * uLoop / 2), uSecond = Loudest(v, 3 * uLoop / 2);
        // The subtraction is unsigned and wraps when the echo is early; the cast to long makes it
        // a small negative number again.
        CHECK(std::abs(long(uFirst - uLoop)) <= 1);
        CHECK(std::abs(long(uSecond - 2 * uLoop)) <= 3);
        float fFirst = 0.0f, fSecond = 0.0f; // the high cut spreads them a little
        // Twelve frames around each peak are summed, since the peak alone would drop with the
        // spreading and make the ratio too small.
        for (size_t i = 0; i < 12; ++i) {
            fFirst += v[uFirst - 1 + i];
            fSecond += v[uSecond - 2 + i];
        }
        // Approx scales its epsilon by 1 plus the larger value, so for a reflectivity of 30 the
        // ratio may be off by about 0.039, not 0.009.
        CHECK(fSecond / fFirst == doctest::Approx(0.01f * c.m_fReflectivity).epsilon(0.03));
    }
}

TEST_CASE("Vovor reverb: the same sound for every block length, and in place")
{
    // Gives every run the same input and the same changes, so that only the block lengths differ
    // between two results.
    const auto play = [](std::vector<long> vBlocks) {
        CVovorVerb fx(48000.0f, 2, 2);
        fx.Coefficients(CVovorVerb::kRoomSize, 30.0f);
        fx.Coefficients(CVovorVerb::kDensity, 100.0f);
        fx.Coefficients(CVovorVerb::kReflectivity, 70.0f);
        fx.Coefficients(CVovorVerb::kDamping, 6000.0f);
        fx.Coefficients(CVovorVerb::kLowCut, 400.0f);
        fx.Coefficients(CVovorVerb::kRate, 3.0f);
        fx.Coefficients(CVovorVerb::kIntensity, 0.7f);
        fx.Reset();
        fx.Coefficients(CVovorVerb::kMix, 40.0f); // these glide
        fx.Coefficients(CVovorVerb::kReflectivity, 30.0f);
        return Run(fx, { Noise(30000), Noise(30000, 1.0f, 2) }, std::move(vBlocks));
    };
    CHECK(Difference(play({ 512 }), play({ 1, 33, 4096 })) < 1e-4f);
}

TEST_CASE("Vovor reverb: the second channel's delay swings with the phase, and as far at every rate")
{
    for (const long lScale : { 1L, 2L, 4L })
        for (float fPhase : { -180.0f, 180.0f }) {
            CAPTURE(lScale);
            CVovorVerb fx(48000.0f * float(lScale), 2, 2);
            fx.SetDualMono(true);
            fx.Coefficients(CVovorVerb::kMix, 100.0f);
            fx.Coefficients(CVovorVerb::kRoomSize, 10.0f);
            fx.Coefficients(CVovorVerb::kDamping, 20000.0f * float(lScale));
            fx.Coefficients(CVovorVerb::kLowCut, 20.0f);
            fx.Coefficients(CVovorVerb::kRate, 0.7f);
            fx.Coefficients(CVovorVerb::kIntensity, 1.0f);
            fx.Coefficients(CVovorVerb::kPhase, fPhase);
            fx.Reset();
            // An impulse every 0.1 s at each rate, 20 in all, so the delay is sampled at different
            // points of its swing. A delay must stay below this distance, or its echo falls into
            // the next window.
            const size_t uApart = size_t(4800 * lScale);
            std::vector<float> v(20 * uApart);
            for (size_t i = 0; i < v.size(); i += uApart)
                v[i] = 1.0f;
            const TSound out = Run(fx, { v, v });
            // The first and the last impulse are left out, which leaves 18 windows. Each delay is
            // counted from its own impulse.
            for (size_t i = uApart; i + uApart < v.size(); i += uApart) {
                const long a = long(Loudest(out[0], i, i + uApart) - i), b = long(Loudest(out[1], i, i + uApart) - i);
                // Half a cycle apart: one is as far out as the other is in
                CHECK(std::abs(a + b - (2 * 1200 + 200) * lScale) <= 4 * lScale);
            }
        }
}

TEST_CASE("Vovor reverb: no clicks when everything is turned, in short blocks too")
{
    CVovorVerb fx(48000.0f, 2, 2);
    std::vector<float> v = Sine(96000, 110.0f, 0.5f);
    // Fades the tone in over 0.1 s, so that its start adds no bend of its own.
    for (size_t i = 0; i < 4800; ++i)
        v[i] *= float(i) / 4800.0f;
    fx.Coefficients(CVovorVerb::kMix, 50.0f);
    fx.Coefficients(CVovorVerb::kRoomSize, 60.0f);
    fx.Coefficients(CVovorVerb::kDensity, 60.0f);
    fx.Coefficients(CVovorVerb::kReflectivity, 60.0f);
    fx.Coefficients(CVovorVerb::kDamping, 6000.0f);
    fx.Coefficients(CVovorVerb::kLowCut, 40.0f);
    fx.Reset();
    float fBend = 0.0f, fLast[2] = {};
    for (long i = 0; i < 150; ++i) {
        // 20 matches no case, so nothing is turned up to block 40. After that one setting changes
        // in every second block from remainder 0 to 10: block 42 sets the mix to 0, block 60 the
        // size to 70, block 62 the mix to 70.
        switch (i > 40 ? i % 20 : 20) {
        case 0: fx.Coefficients(CVovorVerb::kRoomSize, float(10 + i)); break;
        case 2: fx.Coefficients(CVovorVerb::kMix, i % 40 == 2 ? 0.0f : 70.0f); break;
        case 4: fx.Coefficients(CVovorVerb::kDensity, float(i % 100)); break;
        case 6: fx.Coefficients(CVovorVerb::kReflectivity, float(i % 100)); break;
        case 8: fx.Coefficients(CVovorVerb::kLowCut, float(20 + i)); break;
        case 10: fx.Coefficients(CVovorVerb::kDamping, float(1200 + 50 * i)); break;
        }
        std::vector<float> vBlock(v.begin() + i * 512, v.begin() + (i + 1) * 512);
        TSound out = Run(fx, { vBlock, vBlock }, { 32 });
        // Puts the last two frames of the block before in front, so that a bend across the seam is
        // measured too. The first block has no predecessor and is not measured.
        out[0].insert(out[0].begin(), fLast, fLast + 2);
        if (i > 0)
            fBend = std::max(fBend, LargestBend(out[0]));
        std::copy_n(out[0].end() - 2, 2, fLast);
    }
    // The 110 Hz tone at 0.5 has a second difference of about 0.0001 by itself, which the limit
    // has to leave room for.
    CHECK(fBend < 0.0015f);
}

TEST_CASE("Vovor reverb: the room goes on at level 0, and outlasts a new size")
{
    CVovorVerb fx(48000.0f, 1, 1);
    fx.Coefficients(CVovorVerb::kMix, 0.0f);
    fx.Coefficients(CVovorVerb::kRoomSize, 60.0f);
    fx.Coefficients(CVovorVerb::kDensity, 60.0f);
    fx.Coefficients(CVovorVerb::kReflectivity, 60.0f);
    fx.Coefficients(CVovorVerb::kDamping, 6000.0f);
    fx.Coefficients(CVovorVerb::kLowCut, 40.0f);
    fx.Reset();
    Run(fx, { Noise(24000) });
    fx.Coefficients(CVovorVerb::kMix, 100.0f);
    fx.Coefficients(CVovorVerb::kRoomSize, 61.0f);
    // The input is silent here, so whatever is heard after 0.1 s was stored while the mix stood at
    // 0 and has survived the change from 60 to 61.
    CHECK(Peak(Run(fx, { std::vector<float>(9600) })[0], 4800) > 0.1f);
}

TEST_CASE("Vovor reverb: what is played right behind a turn of the size rings on")
{
    // The hit starts at 0.6 s and lasts 0.05 s. The turn is over at 0.5 s, so the hit enters a
    // room that has just reached its final size.
    std::vector<float> v(28800), vHit = Noise(2400);
    v.insert(v.end(), vHit.begin(), vHit.end());
    v.resize(120000);
    const auto tail = [&](float fFrom) {
        CVovorVerb fx(48000.0f, 1, 1);
        fx.Coefficients(CVovorVerb::kMix, 100.0f);
        fx.Coefficients(CVovorVerb::kDensity, 100.0f);
        fx.Coefficients(CVovorVerb::kReflectivity, 80.0f);
        fx.Coefficients(CVovorVerb::kDamping, 6000.0f);
        fx.Coefficients(CVovorVerb::kLowCut, 400.0f);
        const auto turn = [&](long i) {
            // Goes in a straight line to 160: from 60 it is at 110 when i is 12000. With fFrom at
            // 160 the size stands still, which gives the tail to compare with.
            fx.Coefficients(CVovorVerb::kRoomSize, fFrom + (160.0f - fFrom) * std::min(float(i) / 24000.0f, 1.0f));
        };
        return Peak(Run(fx, { v }, { 512 }, turn)[0], 96000);
    };
    CHECK(tail(60.0f) > 0.3f * tail(160.0f));
}

TEST_CASE("Vovor reverb: after a rest another room begins without a step")
{
    CVovorVerb fx(48000.0f, 1, 1);
    fx.Coefficients(CVovorVerb::kMix, 100.0f);
    fx.Coefficients(CVovorVerb::kDamping, 20000.0f);
    fx.Coefficients(CVovorVerb::kLowCut, 20.0f);
    fx.Coefficients(CVovorVerb::kRoomSize, 100.0f);
    fx.SetUsed(false);
    fx.Reset();
    const std::vector<float> vTone = Sine(24000, 100.0f, 0.3f);
    Run(fx, { vTone });
    fx.SetUsed(true);
    fx.Coefficients(CVovorVerb::kRoomSize, 50.0f);
    // 120 frames are a quarter period of 100 Hz, so the input starts at 0.3. The tone itself moves
    // by at most 0.004 a frame; a bare start would jump far beyond the limit.
    CHECK(LargestJump(Run(fx, { { vTone.begin() + 120, vTone.end() } })[0]) < 0.02f); // from a crest on
}

TEST_CASE("Vovor reverb: without wet sound the input passes untouched, and the diffuser keeps its energy")
{
    CVovorVerb fx(48000.0f, 1, 2);
    fx.Coefficients(CVovorVerb::kMix, 0.0f);
    fx.Reset();
    const std::vector<float> v = Noise(1000);
    CHECK(Difference(Run(fx, { v }), { v, v }) == 0.0f);
    fx.Coefficients(CVovorVerb::kDensity, 30.0f);
    fx.Reset();
    std::vector<float> vImpulse(96000);
    vImpulse[0] = 1.0f;
    // Diffuse works in place, so the impulse and its whole tail stay in one buffer across 192
    // calls, and the squares can be summed afterwards. The 0.0 makes that sum run in double.
    for (size_t u = 0; u < vImpulse.size(); u += 500)
        fx.Diffuse(vImpulse.data() + u, 500, 0);
    const double dEnergy = std::inner_product(vImpulse.begin(), vImpulse.end(), vImpulse.begin(), 0.0);
    CHECK(dEnergy == doctest::Approx(1.0).epsilon(1e-3));
}
