/*
 * Checks small effects by sounds whose result can be worked out beforehand: sines at known
 * frequencies, noise, a polarity track and a single click. Play runs an effect directly and in
 * place, in blocks of changing length; the pulse counter and the pipe run as whole plug-ins
 * through CTestPlugIn. Effects keep their state between calls of Play, and some tests rely on this
 * to let a sound settle or to switch a setting amid it.
 */
#include "Sound.h"
#include "effects/utility/FunctionGenerator.h"
#include "effects/utility/VocalRemoverFX.h"
#include "framework/TestHost.h"
#include "platform/MainLoop.h"
#include <doctest/doctest.h>

// Parameters, by the numbers that songs store
enum : int { kPipeTune = 3 };
// kPulseLost follows kPulses and so is 2. The numbers must not move.
enum : int { kPulses = 1, kPulseLost, kPulseFrameRate = 7 };

CPlugInShell* NewInstanceCPipeShell();
CPlugInShell* NewInstanceCPulseDetectorShell();

// Plays a sound through an effect in blocks of odd lengths
static TSound Play(CBasicFX& fx, TSound sound)
{
    // Blocks are 37 to 337 frames long: 37 at the start, then 74, 148, 296. With one channel,
    // front and back are the same vector and both pointers meet on it.
    for (size_t i = 0; i < sound[0].size();) {
        const long lFrames = std::min(long(sound[0].size() - i), 37 + long(i % 301));
        float* ap[2] = { sound[0].data() + i, sound.back().data() + i };
        TProcessInfo info(long(i), lFrames, ap, ap);
        fx.Process(&info);
        i += size_t(lFrames);
    }
    return sound;
}

TEST_CASE("Test signals: a pure sine from its start, and partials in phase")
{
    CFunctionGenerator fx(48000.0f, 1);
    CFunctionGenerator::TSettings settings;
    settings.m_aLevels[CFunctionGenerator::kPureSine] = settings.m_aLevels[CFunctionGenerator::kOscillator] = 1.0f;
    fx.SetSettings(settings);
    fx.Reset();
    CHECK(Difference(Play(fx, { std::vector<float>(48000) })[0], Sine(48000, 1000.0f, 1.0f)) < 1e-3f);

    // Silences the sine and the oscillator, so that only the partials are left.
    settings.m_aLevels = {};
    fx.SetSettings(settings);
    for (float fStop : { 20000.0f, 0.0f }) { // the latter leaves no partial: silence
        fx.SetPartials({ .m_fStartHz = 1000.0f,
                         .m_fStopHz = fStop,
                         .m_fLevel = fStop > 0.0f ? 1.0f : 0.0f,
                         .m_lOrder = 10,
                         .m_fCrest = 0.0f });
        fx.Reset();
        // Thrown away: the next 4096 frames are measured when the partials are already running.
        Play(fx, { std::vector<float>(4096) });
        const std::vector<float> v = Play(fx, { std::vector<float>(4096) })[0];
        CHECK(Peak(v) == doctest::Approx(fStop > 0.0f ? 1.0f : 0.0f));
        // The partials must repeat every 1024 frames, so two neighbouring periods have to match.
        CHECK(Largest(0, 1024, [&](size_t i) { return v[i] - v[i + 1024]; }) < 1e-6f);
    }
}

TEST_CASE("Vocal remover: the centre cut parts what both sides share from what they don't")
{
    // In the 32768 frames measured below, 703.125 Hz makes exactly 480 cycles and 1500 Hz 1024, so
    // neither leaks into the reading of the other.
    const std::vector<float> vVoice = Sine(48000, 703.125f, 0.3f), vLeft = Sine(48000, 1500.0f, 0.2f);
    for (const bool bCenter : { false, true }) {
        CVocalRemoverFX fx(48000.0f);
        fx.SetCenterCut(true);
        fx.SetOutput(bCenter);
        fx.Reset();
        const TSound out = Play(fx, { Sum(vVoice, vLeft), vVoice });
        const auto level = [&](size_t c, double dHz) {
            return std::abs(Partial(out[c].data() + 12000, 32768, dHz / 48000.0));
        };
        // The voice is equal on both sides and so is centre: 0.3 with bCenter, nothing without.
        // The tone on the left does the opposite.
        CHECK(level(0, 703.125) == doctest::Approx(bCenter ? 0.3 : 0.0).epsilon(0.03));
        CHECK(level(1, 703.125) == doctest::Approx(bCenter ? 0.3 : 0.0).epsilon(0.03));
        CHECK(level(0, 1500.0) == doctest::Approx(bCenter ? 0.0 : 0.2).epsilon(0.03));
    }
    // What is on one side alone comes through as it is, a frame later
    CVocalRemoverFX fx(48000.0f);
    fx.SetCenterCut(true);
    const std::vector<float> v = Noise(20000, 0.5f);
    const TSound out = Play(fx, { v, std::vector<float>(20000) });
    CHECK(Largest(4096, 20000, [&](size_t i) { return out[0][i] - v[i - 4096]; }) < 1e-5f);
}

TEST_CASE("Pulse counter: changes of polarity, and one that is missing")
{
    for (const bool bMissing : { false, true }) {
        CTestPlugIn plugIn(NewInstanceCPulseDetectorShell(), 1, 44100.0f);
        plugIn->CtrlSetValue(kPulseFrameRate, 24.0f); // 1837.5 frames a pulse
        const long lPulses = 24 * 60;
        for (long l = 0; l < lPulses * 3675 / 2;) {
            for (long i = 0; i < 490; ++i, ++l) {
                // A pulse lasts 3675 / 2 frames, so doubling l keeps this in whole numbers: frame
                // 1837 is still in pulse 0, frame 1838 in pulse 1.
                const long lPulse = 2 * l / 3675;
                // From pulse 701 on the parity is shifted by one. Pulses 700 and 701 are then both
                // low, and the change between them is gone.
                const bool bHigh = (lPulse + (bMissing && lPulse > 700)) % 2; // one change is left out
                plugIn.m_vIn[0][size_t(i)] = plugIn.m_vIn[1][size_t(i)] = bHigh ? 0.5f : -0.5f;
            }
            plugIn.Run(490);
        }
        MainLoop::Advance(1.1);
        CHECK(plugIn->CtrlValue(kPulses) == doctest::Approx(lPulses - bMissing).epsilon(0.002));
        CHECK(plugIn->CtrlValue(kPulseLost) == float(bMissing));
    }
}

TEST_CASE("Pipe: a click makes the strings ring at their note")
{
    for (float fNote : { 48.0f, 72.0f }) {
        CTestPlugIn pipe(NewInstanceCPipeShell(), 0);
        pipe->CtrlSetValue(kPipeTune, fNote);
        std::vector<float> v;
        for (int i = 0; i < 48; ++i) {
            std::fill(pipe.m_vIn[0].begin(), pipe.m_vIn[0].end(), 0.0f);
            pipe.m_vIn[0][0] = float(i == 0);
            pipe.Run(512);
            v.insert(v.end(), pipe.m_vOut[0].begin(), pipe.m_vOut[0].end());
        }
        // Cycles per frame, as Partial takes them: note 48 is 130.8 Hz, note 72 is 523.3 Hz.
        const double dPitch = 440.0 * std::exp2((double(fNote) - 69.0) / 12.0) / 48000.0;
        const auto strength = [&](double d) { return std::abs(Partial(v.data(), long(v.size()), d * dPitch)); };
        // 3 % is about half a semitone, and 1.5 lies between the note and its octave.
        for (double dAway : { 0.97, 1.03, 1.5 })
            CHECK(strength(1.0) > 5.0 * strength(dAway));
    }
}

TEST_CASE("Vocal remover: the centre cut begins amid sound without an edge")
{
    CVocalRemoverFX fx(48000.0f);
    std::vector<float> vTone = Sine(24000, 200.0f, 0.5f);
    vTone.erase(vTone.begin(), vTone.begin() + 60); // begins at its highest
    const TSound sound{ vTone, std::vector<float>(vTone.size()) };
    // Runs with the cut off and there is no Reset after it, so the cut is switched on in an effect
    // that has already heard sound.
    Play(fx, sound);
    fx.SetCenterCut(true);
    // Allows twice the largest step that the tone makes by itself.
    CHECK(LargestJump(Play(fx, sound)[0]) < 2.0f * LargestJump(vTone));
}
