/*
 * Checks the voice transformer by the share of power that lies on a tone and its harmonics, and by
 * exact comparison of outputs. The direct tests set coefficients, reset, and play a sung or built
 * voice as a transposed one or as a robot. The last two go through the plug-in shell and look at
 * controls only, after MIDI notes and after switches by the user or by automation.
 */
#include "../../Material.h"
#include "../delay/RunDelay.h"
#include "effects/pitch/VoiceShifter.h"
#include "framework/TestHost.h"
#include <doctest/doctest.h>

CPlugInShell* NewInstanceCVoiceShifterShell();

using FX = CVoiceShifter;

// How much of a second of sound, from its first second on, lies on a tone of this pitch
static double ToneShare(std::vector<float> const& v, double dHz, float fFs)
{
    const size_t n = size_t(fFs);
    double dPower = 0.0, dTone = 0.0;
    for (size_t i = n; i < 2 * n; ++i)
        dPower += double(v[i]) * double(v[i]) / double(n);
    // Adds the power of the first 13 harmonics. A perfectly periodic voice with nothing above them
    // would give 1; noise, clicks or a wrong pitch lower the share.
    for (int k = 1; k < 14; ++k)
        dTone += 0.5 * std::norm(Partial(v.data() + n, long(n), dHz * k / double(fFs)));
    return dTone / dPower;
}

TEST_CASE("Vocal transformer: a voice comes out at its new pitch, whatever the block length")
{
    for (float fFs : { 48000.0f, 192000.0f })
        for (double dHz : { 80.0, 220.0 })
            for (float fSemitones : { 0.0f, 5.0f, -7.0f }) {
                CAPTURE(fFs);
                CAPTURE(dHz);
                CAPTURE(fSemitones);
                FX fx(fFs, 1, 0, 1, nullptr, 4096, CAKF_Analyzer::kAutocorrelation);
                fx.Coefficients(FX::kPitchMode, FX::kTranspose);
                fx.Coefficients(FX::kPitch, fSemitones);
                fx.Reset();
                const TSound in = { Sung(2.0, fFs, [&](double) { return dHz; }) };
                const TSound out = Play(fx, in, 4096);
                CHECK(ToneShare(out[0], dHz * std::exp2(double(fSemitones) / 12.0), fFs) > 0.92);
                fx.Reset();
                CHECK(Play(fx, in, 37) == out);
            }
}

TEST_CASE("Vocal transformer: the untouched voice lines up with its dry share")
{
    const TSound in = { Sung(2.0, 48000.0f, [](double) { return 220.0; }) };
    TSound aOut[2];
    for (float fMix : { 0.0f, 100.0f }) {
        FX fx(48000.0f, 1, 0, 1, nullptr, 512, CAKF_Analyzer::kAutocorrelation);
        fx.Coefficients(FX::kPitchMode, FX::kTranspose);
        fx.Coefficients(FX::kMix, fMix);
        fx.Reset();
        aOut[fMix > 0.0f] = Play(fx, in, 512);
    }
    // Exact equality asks for more than the right pitch: a voice that came even one frame earlier
    // or later than its dry share would fail.
    CHECK(aOut[0] == aOut[1]);
}

TEST_CASE("Vocal transformer: a robot keeps to its note, and the first note after a reset doesn't sweep up")
{
    FX fx(48000.0f, 1, 0, 1, nullptr, 512, CAKF_Analyzer::kAutocorrelation);
    fx.Coefficients(FX::kPitchMode, FX::kRobotize);
    fx.Coefficients(FX::kGlide, 1000.0f);
    fx.Reset();
    const TSound out = Play(fx, { Sung(2.0, 48000.0f, [](double) { return 290.0; }) }, 512);
    CHECK(ToneShare(out[0], 220.0, 48000.0f) > 0.97);

    // In the first waves of a low voice the vowel is heard more clearly than the pitch
    fx.Coefficients(FX::kPitchMode, FX::kTranspose);
    fx.Coefficients(FX::kPitch, 12.0f);
    fx.Reset();
    std::vector<float> vLow(96000); // 100 Hz, with a formant at 700
    // Every 480 frames a ringing at 0.0916 * 48000 / (2 pi), about 700 Hz, starts anew and decays
    // to a tenth. The pitch is 100 Hz, but inside one wave only the 700 are visible. The glide set
    // above still holds, so a wrong first guess would be heard for long.
    for (size_t i = 0; i < vLow.size(); ++i)
        vLow[i] = 0.3f * std::exp(-0.005f * float(i % 480)) * std::sin(0.0916f * float(i % 480));
    CHECK(ToneShare(Play(fx, { vLow }, 512)[0], 200.0, 48000.0f) > 0.9);
}

TEST_CASE("Vocal transformer: notes set the pitch, their release doesn't")
{
    CTestPlugIn plugIn(NewInstanceCVoiceShifterShell());
    const auto send = [&](uint8_t uStatus, int iNote, int iVelocity) {
        CMidiEvent<ZeroExtension> event(0, uStatus, iNote, iVelocity);
        plugIn->MidiEvent(&event);
    };
    send(0x90, 69, 100);
    CHECK(plugIn->CtrlValue(FX::kPitch) == 12.0f);
    // In MIDI a note-on with velocity 0 is a release. Note 57 stands for no shift, as 69 gives 12,
    // so the pitch would fall to 0 if either message were taken for a note.
    send(0x90, 57, 0);
    send(0x80, 57, 64);
    CHECK(plugIn->CtrlValue(FX::kPitch) == 12.0f);
}

TEST_CASE("Vocal transformer: a robot that the song switches off and on keeps its note and its melody")
{
    for (const EventSource eSource : { kSourceAutomation, kSourceUser }) {
        CTestPlugIn plugIn(NewInstanceCVoiceShifterShell());
        const auto robotize = [&](long l) { plugIn->CtrlSetFaderPosition(FX::kPitchMode, l, eSource); };
        robotize(1);
        plugIn->CtrlSetValue(FX::kBasePitch, 7.0f);
        plugIn->CtrlSetValue(FX::kTracking, 50.0f);
        robotize(0);
        robotize(1);
        // The values were set after the first switch, because a switch by the user puts both back
        // to 0. Automation has to leave them alone.
        const bool bSong = eSource == kSourceAutomation;
        CHECK(plugIn->CtrlValue(FX::kBasePitch) == (bSong ? 7.0f : 0.0f));
        CHECK(plugIn->CtrlValue(FX::kTracking) == (bSong ? 50.0f : 0.0f));
    }
}
