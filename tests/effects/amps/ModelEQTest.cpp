/*
 * Measures the tone section's impulse response for one knob position after another and compares
 * the level at a single frequency with a table. Each case gets an equalizer of its own, so no case
 * depends on the order of the table.
 */
#include "Sound.h"
#include "effects/amps/ModelEQ.h"
#include <doctest/doctest.h>

TEST_CASE("Tone sections: what the knobs do to the bass, the middle and the treble")
{
    using M = CModelEQ;
    struct TCase
    {
        char m_aWhat[50];
        float m_fModel, m_fLow, m_fMid, m_fHigh, m_fHz, m_fdB;
        // Cases that leave out the last value get switch position 2.
        float m_fSwitch = 2.0f;
    };
    static constexpr TCase kCases[] = {
        { "all in the middle is flat",                  M::kJmp1,       0,     0,  0, 1000,  0 },
        { "the bass knob boosts, less next to it",      M::kJmp1,       1,     0,  0, 55,    9.7f },
        { "treble rises behind a level of its own",      M::kVox,        -1,    0,  1, 16000, 11 },
        { "three paths add up: treble alone passes",    M::kProReverb,  -1,    -1, 1, 10000, 0 },
        { "the middle knob at the switch's frequency",  M::kSvt,        0,     1,  0, 1600,  20.5f, 3 },
        { "and elsewhere",                              M::kSvt,        0,     1,  0, 210,   20,    0 },
        { "a switch position that changes nothing",     M::kB15,        0,     1,  0, 500,   0,     3 },
        { "another voice below the middle",             M::kB15,        -0.5f, 0,  0, 20,    -3.5f, 3 },
        { "an unknown model leaves the one before",     14,             1,     0,  0, 1000,  0 },
    };
    CProcData data(8192, 48000.0f, 0.0008f);
    for (const TCase& c : kCases) {
        CAPTURE(c.m_aWhat);
        CModelEQ eq(data, 1);
        // 8192 samples last 171 ms, about 3.4 periods of 20 Hz, the lowest frequency in the table.
        std::vector<float> v(8192);
        v[0] = 1.0f;
        eq.SetInput(0, v.data());
        eq.SetOutput(0, v.data());
        // Model 14 is unknown, so that case keeps the model the equalizer was constructed with.
        eq.SetParam(M::kModel, c.m_fModel, false);
        eq.SetParam(M::kLow, c.m_fLow, false);
        eq.SetParam(M::kMid, c.m_fMid, false);
        eq.SetParam(M::kMidSwitch, c.m_fSwitch, false);
        eq.SetParam(M::kHigh, c.m_fHigh, true);
        data.BeginBlock(8192);
        eq.Process();
        // The input is a single 1, so the response is the gain itself: 9.7 dB at 55 Hz means a
        // factor of about 3.05.
        const double d = 20.0 * std::log10(std::abs(ResponseAt(v, double(c.m_fHz) / 48000.0)));
        CHECK(std::abs(d - double(c.m_fdB)) < 0.5);
    }
}
