/*
 * Plays strings, hum and mixed tones to CTuner and checks the note, the deviation in cents and
 * whether a reading is shown at all. Listen() passes the sound on in blocks and calls back after
 * each, so a test can follow a reading as it appears and fades. The tuner keeps its state from one
 * Listen() to the next, while the seconds given to the callback start from 0 again.
 */
#include "analysis/pitch/Tuner.h"
#include "Material.h"
#include "platform/MainLoop.h"
#include <doctest/doctest.h>

// Feeds a tuner and calls look(seconds so far) after each block
template <class F> static void Listen(CTuner& tuner, std::vector<float> v, long lBlock, float fFs, F&& look)
{
    // The same channel pointer is given twice, so the tuner works on this copy of the sound.
    for (long l = 0; l + lBlock <= long(v.size()); l += lBlock) {
        float* p = v.data() + l;
        TProcessInfo info(l, lBlock, &p, &p);
        tuner.Process(&info);
        look(double(l + lBlock) / double(fFs));
    }
}

// As in MIDI
static int ShownNote(CTuner const& tuner) { return int(tuner.Note() + 12.0f * tuner.Octave()) + 24; }

static std::vector<float> String(double dNote, double dSeconds, float fFs)
{
    return Sung(dSeconds, fFs, [=](double) { return NoteHz(dNote); });
}

TEST_CASE("Tuner: names strings and their deviation, whatever the block")
{
    for (float fFs : { 44100.0f, 96000.0f })
        for (long lBlock : { 64L, 1000L, 4096L })
            for (int iNote : { 28, 40, 45, 50, 55, 59, 64, 76, 82, 94 })
                for (double dCents : { -30.0, 0.0, 12.0 }) {
                    CAPTURE(fFs);
                    CAPTURE(lBlock);
                    CAPTURE(iNote);
                    CAPTURE(dCents);
                    CTuner tuner(fFs, 1, 4096);
                    // Hundredths of a semitone are cents: note 45 with 12 cents is sung as 45.12.
                    Listen(tuner, String(iNote + 0.01 * dCents, 1.0, fFs), lBlock, fFs, [](double) {});
                    CHECK(tuner.IsValid());
                    CHECK(ShownNote(tuner) == iNote);
                    CHECK(std::abs(tuner.Cent() - float(dCents)) <= 1.0f);
                }
}

TEST_CASE("Tuner: a note stays for a moment, and mains hum is none")
{
    static constexpr float kFs = 48000.0f;
    CTuner tuner(kFs, 1, 512);
    std::vector<float> v = String(45, 1.0, kFs);
    // Adds 3 s of silence after the string. The reading has to outlast the sound by 1.2 s and be
    // gone 1.8 s after its end.
    v.resize(size_t(4.0f * kFs));
    Listen(tuner, v, 512, kFs, [&](double dNow) {
        if (dNow > 0.6 && dNow < 2.2)
            CHECK(tuner.IsValid());
        if (dNow > 2.8)
            CHECK(!tuner.IsValid());
    });
    Listen(tuner, Sine(size_t(2.0f * kFs), 50.0f, 0.3f), 512, kFs,
           [&](double dNow) { CHECK((dNow < 0.6 || !tuner.IsValid())); });

    // Gone after a reset and after a pause, also from what the first blocks then find
    for (bool bReset : { true, false }) {
        CAPTURE(bReset);
        Listen(tuner, String(45, 1.0, kFs), 512, kFs, [](double) {});
        CHECK(tuner.IsValid());
        if (bReset)
            tuner.Reset();
        else
            MainLoop::Advance(10.0);
        // Even the first block must show nothing. Without the reset or the pause the note would
        // still stand, as the start of this test shows.
        Listen(tuner, std::vector<float>(size_t(kFs)), 512, kFs, [&](double) { CHECK(!tuner.IsValid()); });
    }

    // A reference of 380 Hz is refused with -1, and 442 accepted with 0. After that 442 Hz is an A
    // without deviation. Against 440 it would be 8 cents sharp.
    CHECK(tuner.Coefficients(380.0f) == -1);
    CHECK(tuner.Coefficients(442.0f) == 0);
    Listen(tuner, Sine(size_t(2.0f * kFs), 442.0f, 0.3f), 512, kFs, [](double) {});
    CHECK(ShownNote(tuner) == 69);
    CHECK(std::abs(tuner.Cent()) <= 1.0f);
}

TEST_CASE("Tuner: names a tone without a fundamental, also after another note")
{
    static constexpr float kFs = 48000.0f;
    CTuner tuner(kFs, 1, 512);
    // 220, 330 and 440 Hz are multiples 2, 3 and 4 of 110 Hz, which isn't in the sound. The
    // expected note is therefore 45 and not 57, the lowest one present.
    std::vector<float> v = Sine(size_t(2.0f * kFs), 220.0f, 0.2f);
    for (float fHz : { 330.0f, 440.0f })
        v = Sum(v, Sine(v.size(), fHz, 0.2f));
    Listen(tuner, String(52, 1.0, kFs), 512, kFs, [](double) {});
    Listen(tuner, v, 512, kFs, [](double) {});
    CHECK(ShownNote(tuner) == 45);
    CHECK(std::abs(tuner.Cent()) <= 2.0f);
}
