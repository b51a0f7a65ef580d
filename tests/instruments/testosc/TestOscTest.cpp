/*
 * Plays the test oscillator as an effect and as an instrument, and measures level, spectrum, pitch
 * and silence of the result. Sound comes from Play, which continues where the last call stopped,
 * so the order of calls within a test is its timeline. Changes made by the audio side, such as a
 * finished sweep or a played key, show in the parameters only after Idle. Several checks therefore
 * look before and after that call, or leave it out on purpose.
 */
#include "../Player.h"
#include "dsp/Units.h"
#include "instruments/testosc/TestOscillator.h"
#include <doctest/doctest.h>

CPlugInShell* NewInstanceCTestOscShell();
CPlugInShell* NewInstanceCTestOscShell_1();
using O = CTestOscillator;

static TSound Play(CTestPlugIn& plugIn, double dSeconds, long lBlock = 512)
{
    return PlayNotes(plugIn, {}, dSeconds, lBlock);
}
// The level is in dB over the whole sound, which must not be empty, as its size is the divisor.
static float Rms(std::vector<float> const& v)
{
    double d = 0.0;
    for (float f : v)
        d += double(f) * double(f);
    return DbFromGain(float(std::sqrt(d / double(v.size()))));
}

TEST_CASE("Test Oscillator: a sine without distortion, at its level")
{
    CTestPlugIn plugIn(NewInstanceCTestOscShell(), 1, 48000.0f);
    const TSound out = Play(plugIn, 1.0, 300);
    // 24000 frames hold 500 whole periods of 1000 Hz and 1500 of 3000 Hz, so the strong partial
    // does not leak into the weak one. The first 4800 frames are left out.
    const double dLevel = std::abs(Partial(out[0].data() + 4800, 24000, 1000.0 / 48000.0));
    CHECK(DbFromGain(float(dLevel)) == doctest::Approx(-12.0f).epsilon(0.001));
    CHECK(DbFromGain(float(std::abs(Partial(out[0].data() + 4800, 24000, 3000.0 / 48000.0)) / dLevel)) < -120.0f);
    CHECK(out[1] == out[0]);
}

TEST_CASE("Test Oscillator: pink noise falls by 3 dB an octave, and channels may differ")
{
    CTestPlugIn plugIn(NewInstanceCTestOscShell(), 1, 48000.0f);
    plugIn->CtrlSetValue(O::kWaveform, O::kPinkNoise);
    plugIn->CtrlSetValue(O::kDecorrelated, 1.0f);
    const TSound out = Play(plugIn, 20.0);
    // Adds up five partials within 48 Hz of the centre over windows of 4096 frames. Noise varies a
    // lot from window to window, which is why 20 seconds are played.
    const auto band = [&](double dHz) { // power of partials around it
        double d = 0.0;
        for (long l = 8192; l + 4096 < long(out[0].size()); l += 4096)
            for (int i = -2; i <= 2; ++i)
                d += std::norm(Partial(out[0].data() + l, 4096, (dHz + 24.0 * i) / 48000.0));
        return 10.0 * std::log10(d);
    };
    // Both bands are equally wide in Hz, and from 1000 to 8000 Hz is three octaves, so 3 * 3 dB
    // are expected.
    CHECK(band(1000.0) - band(8000.0) == doctest::Approx(9.0).epsilon(0.1));
    double dBoth = 0.0, dOne = 0.0;
    for (size_t i = 0; i < out[0].size(); ++i) {
        dBoth += double(out[0][i]) * double(out[1][i]);
        dOne += double(out[0][i]) * double(out[0][i]);
    }
    // The ratio would be 1 for equal channels and comes close to 0 for independent ones.
    CHECK(std::abs(dBoth / dOne) < 0.05);
}

TEST_CASE("Test Oscillator: a single sweep ends by itself and lets go of its trigger")
{
    CTestPlugIn plugIn(NewInstanceCTestOscShell(), 1, 48000.0f);
    plugIn->CtrlSetValue(O::kSweep, 1.0f);
    plugIn->CtrlSetValue(O::kLogarithmic, 1.0f);
    plugIn->CtrlSetValue(O::kSweepTime, 1.0f);
    CHECK(Peak(Play(plugIn, 0.2)) < 0.3f); // it fades from what was before
    // Sweep mode without a trigger is silent once the fade is over.
    CHECK(Peak(Play(plugIn, 0.2)) == 0.0f);
    plugIn->CtrlSetValue(O::kSweepTrigger, 1.0f);
    const TSound out = Play(plugIn, 1.1);
    // Half way it is at the geometric mean
    CHECK(std::abs(Partial(out[0].data() + 24000 - 256, 512, 632.5 / 48000.0)) > 0.2);
    // The sweep lasts 48000 frames, so ten frames later there must be complete silence.
    CHECK(Peak(out[1], 48010) == 0.0f);
    CHECK(plugIn->CtrlValue(O::kSweepTrigger) == 1.0f);
    plugIn->Idle();
    CHECK(plugIn->CtrlValue(O::kSweepTrigger) == 0.0f);

    plugIn->CtrlSetValue(O::kSweepTime, 5.0f); // also where it is made shorter than it has lasted
    plugIn->CtrlSetValue(O::kSweepTrigger, 1.0f);
    CHECK(Peak(Play(plugIn, 3.0)) > 0.1f);
    plugIn->CtrlSetValue(O::kSweepTime, 2.0f);
    // Three seconds have been played, so with the new length of two the sweep is already over and
    // not a single frame may sound.
    CHECK(Peak(Play(plugIn, 0.5)) == 0.0f);
    for (const float f : { 0.0f, 1.0f }) // automated, before anybody has heard of the end
        plugIn->CtrlSetValue(O::kSweepTrigger, f);
    Play(plugIn, 0.1);
    // The end of the old sweep is still waiting to be reported. This Idle must not take back the
    // trigger that has been set since.
    plugIn->Idle();
    CHECK(Peak(Play(plugIn, 0.5)) > 0.1f);
    Play(plugIn, 2.0);
    plugIn->Idle();
    CHECK(plugIn->CtrlValue(O::kSweepTrigger) == 0.0f);
}

TEST_CASE("Test Oscillator: as an instrument it plays the last key, which its frequency shows later")
{
    CTestPlugIn plugIn(NewInstanceCTestOscShell_1(), 1, 48000.0f);
    const TSound out = PlayNotes(plugIn, { { 0.0, 0.1, 69 }, { 0.1, 0.1, 81 } }, 1.0);
    // Both notes are over after 0.2 s, yet the pitch is measured from 0.6 s on: the last key, an
    // octave above 440 Hz, keeps sounding.
    CHECK(std::abs(CentsOff(out[0], 0.6, 880.0, 48000.0)) < 0.01);
    plugIn->Idle();
    CHECK(plugIn->CtrlValue(O::kFrequency) == doctest::Approx(880.0f));
    // A sine with a peak of -12 dB has an RMS level 3 dB lower.
    CHECK(Rms(out[0]) == doctest::Approx(-15.0f).epsilon(0.01));
}

TEST_CASE("Test Oscillator: in a song each bar has its sweep, and its frequency behind a key, without idle calls, too")
{
    CTestPlugIn sweeps(NewInstanceCTestOscShell(), 1, 48000.0f), tone(NewInstanceCTestOscShell_1(), 1, 48000.0f);
    sweeps->CtrlSetValue(O::kSweep, 1.0f);
    sweeps->CtrlSetValue(O::kSweepTime, 1.0f); // a bar
    for (int i = 0; i < 4; ++i) {
        // The trigger is sent as 1 each time with no 0 in between, and without Idle to clear it,
        // so the repeated value alone has to start a sweep.
        sweeps->CtrlSetFaderPosition(O::kSweepTrigger, 1, kSourceAutomation);
        // 0.992 s is 384 frames short of a sweep, so the next trigger comes while it still runs.
        // After 1.008 s it comes 384 frames past the end.
        CHECK(Peak(Play(sweeps, i % 2 ? 1.008 : 0.992)) > 0.2f); // the block before the line ends on it, or behind it
    }
    sweeps->CtrlSetFaderPosition(O::kSweepTrigger, 1, kSourceAutomation);
    Play(sweeps, 0.992);
    sweeps->Reset(); // stopped just before the next line, and played from there
    sweeps->CtrlSetFaderPosition(O::kSweepTrigger, 1, kSourceAutomation);
    CHECK(Peak(Play(sweeps, 1.008)) > 0.2f);
    CHECK(Peak(Play(sweeps, 0.5)) == 0.0f); // one sweep for one trigger
    tone->CtrlSetValue(O::kFrequency, 440.0f);
    const auto cents = [&](double dHz) { return std::abs(CentsOff(Play(tone, 0.5)[0], 0.0, dHz, 48000.0)); };
    CHECK(cents(440.0) < 0.1); // from the first frame on
    for (int i = 0; i < 2; ++i) {
        tone.Note(tone.m_lPosition, 69 + 12 * i, 100);
        Play(tone, 0.5);
        long lPosition = 0;
        tone->CtrlMapValueToFaderPos(O::kFrequency, 700.0f, lPosition);
        tone->CtrlSetFaderPosition(O::kFrequency, lPosition, kSourceAutomation);
        Play(tone, 0.5);
        // In the second round the frequency parameter already stands at 700 Hz, as no Idle has
        // moved it to the key. Automation that repeats this value must still take over from the
        // key.
        CHECK(cents(double(tone->CtrlValue(O::kFrequency))) < 0.1);
        // Fader positions come in steps, so 700 Hz is met only roughly. That is why the pitch
        // above is compared with the value read back.
        CHECK(tone->CtrlValue(O::kFrequency) == doctest::Approx(700.0f).epsilon(0.01));
    }
}
