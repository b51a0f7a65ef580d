/*
 * Plays noise bursts and sines through CGrotto and measures the sound that comes out against the
 * times in its settings. Each case starts from kGate, hands its settings to Coefficients, calls
 * Reset and then lets Run play the input in blocks. The last two cases also call Coefficients from
 * Run's callback, while sound is going through, to see that a changed envelope leaves no gap or
 * click.
 */
#include "effects/reverb/classic/Grotto.h"
#include "effects/dynamics/Run.h"
#include <doctest/doctest.h>

// The stages follow each other: silence to 100 ms, rise to 400, fall to 40 percent at 600, hold to
// 900, release to 1300. The first case reads its levels at times that rest on these numbers, so
// they must be changed together.
static constexpr CGrotto::TSettings kGate = { .m_fDry = 0.0f,
                                              .m_fDryDelay = 0.0f,
                                              .m_fWet = 100.0f,
                                              .m_fPreDelay = 100.0f,
                                              .m_fAttack = 300.0f,
                                              .m_fDecay = 200.0f,
                                              .m_fSustain = 40.0f,
                                              .m_fHold = 300.0f,
                                              .m_fRelease = 400.0f,
                                              .m_fDensity = 100.0f,
                                              .m_fCrossover = 500.0f,
                                              .m_fLowLevel = 0.0f,
                                              .m_fHighCut = 6000.0f,
                                              .m_fSpread = 0.0f };

TEST_CASE("Grotto: the reverb rises, falls, holds and ends as its envelope says, at every rate")
{
    for (const float fFs : { 44100.0f, 96000.0f, 192000.0f }) {
        CAPTURE(fFs);
        CGrotto fx(fFs, 1, 2);
        fx.Coefficients(kGate);
        fx.Reset();
        const size_t uBurst = size_t(0.01f * fFs), uAll = size_t(2.0f * fFs);
        std::vector<float> v = Noise(uBurst);
        v.resize(uAll);
        const TSound out = Run(fx, { v }, { 512, 100, 4096 });
        // 100 ms around a time, over the loudest moment
        const auto level = [&](const std::vector<float>& sound, float fSeconds) {
            double dSum = 0.0;
            // A time below 0.05 s would give a negative start, which has no size_t, and one above
            // 1.95 s would read past the two seconds.
            const size_t uFrom = size_t((fSeconds - 0.05f) * fFs), uTo = size_t((fSeconds + 0.05f) * fFs);
            for (size_t i = uFrom; i < uTo; ++i)
                dSum += double(sound[i]) * double(sound[i]);
            return float(std::sqrt(dSum / double(uTo - uFrom)));
        };
        for (const auto& sound : out) {
            const float fTop = level(sound, 0.42f);
            CHECK(Peak(sound, 0, size_t(0.1f * fFs)) < 1e-9f);
            // This window lies 70 to 170 ms into the 300 ms rise.
            CHECK(level(sound, 0.22f) / fTop < 0.65f);
            CHECK(level(sound, 0.8f) / fTop == doctest::Approx(0.4f).epsilon(0.2));
            CHECK(level(sound, 0.9f) / fTop == doctest::Approx(0.4f).epsilon(0.2));
            // By now 250 of the 400 ms of release are gone.
            CHECK(level(sound, 1.15f) / fTop == doctest::Approx(0.2f).epsilon(0.25));
            CHECK(level(sound, 1.6f) / fTop < 1e-3f); // over, and the allpasses ring out
        }
    }
}

TEST_CASE("Grotto: hosts let it ring out, however short its envelope is")
{
    for (const float fFs : { 44100.0f, 96000.0f })
        for (const float fSpread : { 0.0f, 100.0f, 200.0f })
            for (const float fLength : { 10.0f, 200.0f }) {
                CAPTURE(fFs);
                CAPTURE(fSpread);
                CAPTURE(fLength);
                CGrotto::TSettings s = kGate;
                s.m_fSpread = fSpread;
                s.m_fPreDelay = s.m_fAttack = s.m_fDecay = s.m_fHold = s.m_fRelease = fLength;
                CGrotto fx(fFs, 1, 1);
                fx.Coefficients(s);
                fx.Reset();
                std::vector<float> v = Noise(size_t(0.2f * fFs));
                // RegionGate is taken as the number of frames that sound may last after the input
                // ends; the second added below is where silence is checked.
                const size_t uEnd = v.size() + size_t(CGrotto::RegionGate(s, fFs));
                v.resize(uEnd + size_t(fFs));
                const TSound out = Run(fx, { v }, { 512 });
                CHECK(Peak(out[0], uEnd) < 0.002f * Peak(out[0]));
            }
}

TEST_CASE("Grotto: another envelope is heard soon, however long the one before was, and no gap comes first")
{
    CGrotto::TSettings s = kGate;
    s.m_fPreDelay = s.m_fAttack = s.m_fDecay = s.m_fHold = s.m_fRelease = 1000.0f;
    const std::vector<float> vNoise = Noise(480000);
    TSound aOut[2];
    for (bool bTurned : { false, true }) {
        CGrotto fx(48000.0f, 1, 1);
        // Set anew in each pass, since the callback leaves its own value in s. The unturned run
        // has the hold time that the turned one arrives at.
        s.m_fHold = bTurned ? 1000.0f : 200.0f;
        fx.Coefficients(s);
        fx.Reset();
        aOut[bTurned] = Run(fx, { vNoise }, { 480 }, [&](long lFrame) {
            if (bTurned && lFrame >= 288000 && lFrame < 312000) {
                // One step per block of 480 frames, from 984 ms at frame 288000 to exactly 200 ms
                // at frame 311520.
                s.m_fHold = 1000.0f - float(lFrame - 287520) / 30.0f;
                fx.Coefficients(s);
            }
        });
    }
    for (size_t u = 288000; u < 360000; u += 4800)
        CHECK(Peak(aOut[1][0], u, u + 4800) > 0.5f * Peak(aOut[0][0], u, u + 4800));
    // The beginnings go only after the windows above were compared. What stays begins a second
    // after the turning ended, when both runs must agree.
    for (TSound& sound : aOut)
        sound[0].erase(sound[0].begin(), sound[0].begin() + 360000);
    CHECK(Difference(aOut[0], aOut[1]) < 1e-3f * Peak(aOut[0]));
}

TEST_CASE("Grotto: while the envelope is turned the dry sound goes on, and so it does without the wet one")
{
    CGrotto fx(48000.0f, 2, 2);
    CGrotto::TSettings s = kGate;
    s.m_fDry = 100.0f;
    fx.Coefficients(s);
    fx.Reset();
    const std::vector<float> vSine = Sine(96000, 200.0f, 0.5f);
    const TSound out = Run(fx, { vSine, vSine }, { 480 }, [&](long lFrame) {
        // Turns come at frames 4800, 14400 and so on, all of them block starts. The wet level is
        // first 0 at 52800, so from 60000 only the dry sine may be left.
        if (lFrame % 9600 == 4800) {
            s.m_fAttack = s.m_fAttack == 300.0f ? 20.0f : 300.0f;
            s.m_fWet = lFrame > 48000 ? 0.0f : 100.0f;
            fx.Coefficients(s);
        }
    });
    // 0.02618 is 2 pi * 200 / 48000, the sine's step in radians per frame, and its square times
    // the peak is the bend of a clean sine.
    CHECK(LargestBend(out[0], 100) < 1.3f * 0.02618f * 0.02618f * Peak(out[0])); // a sine's own bend: 1.0
    CHECK(Difference(std::vector(out[0].begin() + 60000, out[0].end()),
                     std::vector(vSine.begin() + 60000, vSine.end())) < 1e-5f);
}
