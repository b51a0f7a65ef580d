/*
 * Measures the sound of the equalisers and compares it with the drawn curve, with known filter
 * values and with the input. CPlayedEQ sets the knobs, given as pairs of index and value, and
 * plays impulses, sines or noise. Tests that turn knobs while it plays do so in a function called
 * with the frame number, then look for bends or peaks in the output. The remaining ones check the
 * symmetry of the linear phase and the processing of single channels.
 */
#include "PlayedEQ.h"
#include <doctest/doctest.h>

// The cuts need their switches (1 and 29) turned on; the other bands come in by their gains alone.
static const std::vector<TKnob> kAllBands = { { 1, 1 },    { 2, 80 },  { 3, 4 },  { 7, 6 },  { 11, -6 },   { 15, 8 },
                                              { 19, -12 }, { 23, 10 }, { 27, 6 }, { 29, 1 }, { 30, 17000 } };

TEST_CASE("Channel EQ: what is heard is the curve that is drawn")
{
    const struct { char m_aWhat[40]; std::vector<TKnob> m_vKnobs; } aSettings[] = {
        { "all bands",                  kAllBands },
        { "peaks and shelves up high",  { { 22, 12000 }, { 23, 12 }, { 24, 2 }, { 26, 9000 }, { 27, -9 } } },
        { "steep cuts",                 { { 1, 1 }, { 2, 150 }, { 3, 8 }, { 29, 1 }, { 30, 9000 }, { 31, 6 } } },
    };
    struct TVariant
    {
        CPlugInShell* (*m_pNew)();
        float m_fOversampling;
    };
    for (const TVariant variant : { TVariant{ NewInstanceCChannelEQShell, 1 },
                                    { NewInstanceCChannelEQShell, 2 },
                                    { NewInstanceCLinearEQShell, 1 } })
        for (const float fFs : { 32000.0f, 44100.0f, 96000.0f })
            for (const auto& setting : aSettings) {
                std::vector<TKnob> vKnobs = setting.m_vKnobs;
                vKnobs.push_back({ 45, variant.m_fOversampling });
                CPlayedEQ eq(variant.m_pNew(), vKnobs, fFs, 0);
                CAPTURE(std::string(eq->GetNameText()) + ", " + setting.m_aWhat);
                CAPTURE(fFs);
                CAPTURE(variant.m_fOversampling);
                // The output for a single impulse holds the whole frequency response, so one pass
                // is enough for all frequencies below.
                const std::vector<float> v = eq.Play({ UnitImpulse(16384) })[0];
                double dWorst = 0.0;
                // Goes up in steps of 5 % and stops at 20 kHz or at 0.44 of the sample rate, which
                // is 14080 Hz at 32 kHz.
                for (double dHz = 25.0; dHz < std::min(20000.0, 0.44 * double(fFs)); dHz *= 1.05) {
                    const double dDrawn = eq.EQ().GetdBValueAtFreq(-1, float(dHz));
                    // Where the curve is drawn below -30 dB, small absolute errors would become
                    // large ones in dB, so these points are left out.
                    if (dDrawn > -30.0)
                        KeepLargest(dWorst, 20.0 * std::log10(std::abs(ResponseAt(v, dHz / double(fFs)))) - dDrawn);
                }
                CHECK(dWorst < 0.12); // levels are drawn within 0.05
            }
}

// The slope is the order of a Butterworth filter: an octave beyond the corner, order 8 gives 10 *
// log10(1 + 2^16) = 48.2 dB and order 2 gives 12.3 dB. For the peak's width the coupling is off,
// so Q is really 2; its upper edge is 1000 * (sqrt(1 + 1/16) + 1/4) = 1281 Hz.
TEST_CASE("Channel EQ: bands have the gain that they show, where they stand")
{
    const struct { char m_aWhat[30]; std::vector<TKnob> m_vKnobs; float m_fHz, m_fdB; } aCases[] = {
        { "low shelf",            { { 6, 200 }, { 7, 9 } },                         20,    9 },
        { "peak",                 { { 18, 1000 }, { 19, 12 } },                     1000,  12 },
        { "peak's width",         { { 42, 0 }, { 18, 1000 }, { 19, 24 }, { 20, 2 } }, 1281,  21 }, // 3 dB down at half the bandwidth
        { "high shelf",           { { 26, 2000 }, { 27, -9 } },                     18000, -9 },
        { "low cut's corner",     { { 1, 1 }, { 2, 200 } },                         200,   -3 },
        { "low cut, an octave",   { { 1, 1 }, { 2, 1000 }, { 3, 8 } },              500,   -48.2f },
        { "high cut, an octave",  { { 29, 1 }, { 30, 500 }, { 31, 2 } },            1000,  -12.3f },
        { "master",               { { 33, -7 } },                                   1000,  -7 },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        CPlayedEQ eq(NewInstanceCChannelEQShell(), c.m_vKnobs);
        CHECK(std::abs(eq.EQ().GetdBValueAtFreq(-1, c.m_fHz) - c.m_fdB) < 0.25f);
    }
}

TEST_CASE("Channel EQ: nothing clicks when it is turned while it plays")
{
    const struct { char m_aWhat[30]; int m_iIndex; float m_fA, m_fB; std::vector<TKnob> m_vKnobs; } aCases[] = {
        { "low shelf's gain",     7,  -24, 24,    { { 6, 200 } } },
        { "shelf switched",       5,  0,   1,     { { 6, 200 }, { 7, 12 } } },
        { "peak switched",        9,  0,   1,     { { 10, 200 }, { 11, 12 } } },
        { "peak's gain",          11, -24, 24,    { { 10, 200 } } },
        { "peak's frequency",     10, 200, 5000,  { { 11, 24 } } },
        { "peak's Q",             12, 0.3f, 50,   { { 10, 300 }, { 11, 12 } } },
        { "low cut switched",     1,  0,   1,     { { 2, 200 }, { 3, 4 } } },
        { "low cut's slope",      3,  8,   1,     { { 1, 1 }, { 2, 200 } } },
        { "high cut's slope",     31, 1,   8,     { { 29, 1 }, { 30, 300 } } },
        { "low cut's frequency",  2,  20,  1000,  { { 1, 1 }, { 3, 8 } } },
        { "master gain",          33, -24, 24,    {} },
        { "stereo or middle",     46, 0,   3,     { { 10, 200 }, { 11, 12 } } },
        { "left or right",        46, 1,   2,     { { 10, 200 }, { 11, 12 } } },
        { "oversampling",         45, 1,   2,     { { 10, 200 }, { 11, 12 } } },
    };
    // The channels differ in level so that switching between stereo, middle, left and right
    // changes something.
    const std::vector<float> left = Sine(96000, 200.0f, 0.1f), right = Sine(96000, 200.0f, 0.03f);
    // The bend of the plain sine for an amplitude of 1, as a measure for sounds of any level.
    const float fBend = LargestBend(left) / 0.1f;
    for (CPlugInShell* (*pNew)() : { NewInstanceCChannelEQShell, NewInstanceCLinearEQShell })
        for (const auto& c : aCases)
            for (const long lBlock : { 16L, 480L }) {
                CAPTURE(c.m_aWhat);
                CAPTURE(lBlock);
                CPlayedEQ eq(pNew(), c.m_vKnobs);
                CAPTURE(eq->GetNameText());
                const std::vector<float> v = eq.Play({ left, right }, lBlock, [&](long lFrame) {
                    // 9600 is a multiple of both block lengths, so a block starts at each of these
                    // frames. The knob begins at m_fA and changes sides every 0.2 s.
                    if (lFrame % 9600 == 0)
                        eq->CtrlSetValue(c.m_iIndex, lFrame / 9600 % 2 ? c.m_fB : c.m_fA);
                })[0];
                // The limit grows with the output's peak, as a boost of 24 dB bends the sine more
                // without any click.
                CHECK(LargestBend(v, 12000) < 3.0f * fBend * Peak(v, 12000)); // a jump would bend it 100 times more
            }
}

TEST_CASE("Channel EQ: no burst while another preset or another Q is on its way")
{
    const struct { char m_aWhat[40]; std::vector<TKnob> m_vA, m_vB; float m_fMost; } aCases[] = {
        { "high cut: slope and corner", { { 29, 1 }, { 30, 100 }, { 31, 1 } },  { { 30, 800 }, { 31, 2 } }, 0.13f },
        { "another slope and corner",   { { 29, 1 }, { 30, 1000 }, { 31, 2 } }, { { 30, 125 }, { 31, 3 } }, 0.13f },
        { "low cut: slope and corner",  { { 1, 1 }, { 2, 30 }, { 3, 1 } },      { { 2, 240 }, { 3, 2 } },   0.4f },
        { "low cut: critical to steep", { { 1, 1 }, { 2, 100 }, { 3, 8 }, { 4, 0.5f } }, { { 4, 0.55f } },  0.4f },
        { "high cut: the same", { { 29, 1 }, { 30, 9000 }, { 31, 8 }, { 32, 0.5f } }, { { 32, 0.52f } },    0.4f },
    };
    const std::vector<float> vNoise = Noise(96000, 0.2f);
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        CPlayedEQ eq(NewInstanceCChannelEQShell(), c.m_vA);
        const std::vector<float> v = eq.Play({ vNoise, vNoise }, 64, [&](long lFrame) {
            // Settings change every 1920 frames, which is 30 blocks or 40 ms. m_vB names only what
            // differs from m_vA, so going back to m_vA restores everything.
            if (lFrame % 1920 == 0)
                for (TKnob const& knob : lFrame / 1920 % 2 ? c.m_vB : c.m_vA)
                    eq->CtrlSetValue(knob.m_iIndex, knob.m_fValue);
        })[0];
        // The noise has a level of 0.2. The low high cuts take much of it away, hence their
        // tighter limit of 0.13; the others may reach twice the input.
        CHECK(Peak(v) < c.m_fMost);
    }
}

TEST_CASE("Linear Phase EQ: no frequency is later than another")
{
    CPlayedEQ eq(NewInstanceCLinearEQShell(), kAllBands);
    CHECK(eq->GetProcessDelay() == 2560);
    const std::vector<float> v = eq.Play({ UnitImpulse(8192), UnitImpulse(8192) })[0];
    float fUneven = 0.0f;
    // A linear phase means that the impulse response is the same on both sides of its centre,
    // which lies at the delay of 2560. Frames 560 to 4560 are compared.
    for (size_t i = 0; i < 2000; ++i)
        KeepLargest(fUneven, v[2560 - i] - v[2560 + i]);
    CHECK(fUneven < 1e-5f);
    CHECK(Peak(v) == v[2560]);
}

TEST_CASE("Channel EQ: one channel, the middle or the side alone; the rest passes as late as it")
{
    for (CPlugInShell* (*pNew)() : { NewInstanceCChannelEQShell, NewInstanceCLinearEQShell })
        for (const float fOversampling : { 1.0f, 2.0f })
            for (const long lProcessing : { 1L, 2L, 3L, 4L }) {
                CAPTURE(lProcessing);
                CAPTURE(fOversampling);
                CPlayedEQ eq(pNew(),
                             { { 1, 1 }, { 2, 5000 }, { 3, 8 }, { 45, fOversampling }, { 46, float(lProcessing) } });
                CAPTURE(eq->GetNameText());
                const TSound in = { Sine(24000, 200.0f, 0.5f), Sine(24000, 300.0f, 0.3f) }, out = eq.Play(in);
                // Asked from the plug-in, since the delay depends on the variant and the
                // oversampling; the untouched part must be late by the same amount.
                const size_t uLate = size_t(eq->GetProcessDelay());
                // Both are low, so that what is equalised vanishes
                float fError = 0.0f;
                // Starts late enough for the low cut to have settled, and far behind the delay, so
                // that the index does not wrap.
                for (size_t i = 12000; i < 24000; ++i) {
                    const float fLeft = in[0][i - uLate], fRight = in[1][i - uLate];
                    const float fMiddle = 0.5f * (fLeft + fRight), fSide = 0.5f * (fLeft - fRight);
                    // One row for each value of knob 46: left, right, middle, side. What is chosen
                    // lies far below the cut at 5 kHz and counts as 0. Without the middle, the
                    // side remains with opposite signs; without the side, both channels carry the
                    // middle.
                    const float aExpected[4][2] = {
                        { 0, fRight }, { fLeft, 0 }, { fSide, -fSide }, { fMiddle, fMiddle }
                    };
                    KeepLargest(fError, out[0][i] - aExpected[lProcessing - 1][0]);
                    KeepLargest(fError, out[1][i] - aExpected[lProcessing - 1][1]);
                }
                CHECK(fError < 1e-3f);
            }
}
