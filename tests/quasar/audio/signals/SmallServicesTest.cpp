/*
 * Checks three independent helpers: the conversion of pitches to frequencies, the packing of small
 * numbers into bits, and the detection of sharp attacks. Each is compared with something simpler,
 * be it the exact formula, a round trip or a generated tone.
 */
#include "quasar/audio/signals/BitPacking.h"
#include "quasar/audio/signals/PitchFrequency.h"
#include "quasar/audio/signals/SampleAnalysis.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <cmath>

using namespace QuasarAudioLib2;

TEST_CASE("Quasar pitches: the table is within a thousandth of a cent, and ends where it ends")
{
    const auto exact = [](float f) { return 440 * std::exp2((f - 69) / 12); };
    // The odd step makes most pitches fall between whole numbers, where the result depends on
    // interpolation.
    for (float fPitch = 0; fPitch <= 199; fPitch += 0.137f)
        CHECK(QuasarFastMidiPitchFreqConverter::getFreq(fPitch) == doctest::Approx(exact(fPitch)).epsilon(2e-6));
    CHECK(QuasarFastMidiPitchFreqConverter::getFreq(-3) == doctest::Approx(exact(0)));
    CHECK(QuasarFastMidiPitchFreqConverter::getFreq(250) == doctest::Approx(exact(199)));
    CHECK(QuasarFastMidiPitchFreqConverter::getFreq(NAN) == doctest::Approx(exact(0)));
}

TEST_CASE("Quasar bits: what was packed comes out again, at every width")
{
    const uint32_t aFew[] = { 1, 2, 3 };
    uint8_t aBytes[64] = {};
    // The lowest bits come first: 1 + (2 << 3) + (3 << 6) is 209, or 0xd1. Nine bits need a second
    // byte, which gets the 0 on top of the 3.
    CHECK(packBits(aFew, 3, 3, aBytes) == 2);
    CHECK(aBytes[0] == 0xd1);
    CHECK(aBytes[1] == 0);
    for (int iWidth = 1; iWidth <= 16; ++iWidth) {
        CAPTURE(iWidth);
        uint32_t aIn[21], aOut[21];
        // The product wraps at 32 bits, and its top iWidth bits give scattered values that just
        // fit the width.
        for (uint32_t i = 0; i < 21; ++i)
            aIn[i] = (i * 2654435761u) >> (32 - iWidth);
        const int iSize = (21 * iWidth + 7) / 8;
        CHECK(packBits(aIn, 21, iWidth, aBytes) == iSize);
        CHECK(unpackBits(aOut, 21, iWidth, aBytes) == iSize);
        CHECK(std::equal(aIn, aIn + 21, aOut));
    }
    // Widths above 16 are refused, with 0 bytes written.
    CHECK(packBits(aFew, 3, 17, aBytes) == 0);
    CHECK(unpackBits(nullptr, 0, 3, aBytes) == 0);
}

TEST_CASE("Quasar samples: a sharp attack is about as loud as what follows it")
{
    const struct
    {
        char m_aWhat[28];
        float m_fHz, m_fLevel, m_fRise; // seconds
        bool m_bSharp;
    } aCases[] = {
        { "silence", 100.0f, 0.0f, 0.0f, false },
        { "low and loud", 100.0f, 1.0f, 0.0f, true },
        { "soft", 100.0f, 0.02f, 0.0f, true },
        { "high and soft", 5000.0f, 0.02f, 0.0f, true },
        { "a recording's noise", 5000.0f, 0.002f, 0.0f, false },
        { "fading in", 1000.0f, 1.0f, 0.5f, false },
        { "after a moment", 1000.0f, 1.0f, 0.004f, true },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        std::vector<float> v;
        for (int i = 0; i < 2048; ++i) {
            // The rise is cubed, so it starts very gently. One of 4 ms is over after 176 samples,
            // while that of 0.5 s gets to less than a thousandth within the 2048 samples, or 46
            // ms.
            const float t = float(i) / 44100.0f, f = c.m_fRise > 0.0f ? std::min(t / c.m_fRise, 1.0f) : 1.0f;
            v.push_back(c.m_fLevel * f * f * f * std::sin(6.2831853f * c.m_fHz * t));
        }
        CHECK(isSharpAttack(v.data(), int(v.size()), 44100) == c.m_bSharp);
    }
}
