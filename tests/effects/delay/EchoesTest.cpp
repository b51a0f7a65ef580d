// The sound of the echo engines
#include "RunDelay.h"
#include "dsp/filters/OnePole.h"
#include "effects/delay/MultiHeadTapeDelay.h"
#include "effects/delay/StereoDelay.h"
#include <doctest/doctest.h>

using TSide = CStereoDelay::TSide;

TEST_CASE("Stereo delay: echoes come when and where the routing and the feedback say")
{
    using D = CStereoDelay;
    // The source chosen for each side, and the first echo expected there for an impulse of 1 on
    // the left and 0.5 on the right. The sum is 1.5. The difference is own side minus other side:
    // 0.5 on the left, -0.5 on the right.
    const struct
    {
        long m_lLeft, m_lRight;
        float m_aEcho[2];
    } aCases[] = { { D::kLeft, D::kRight, { 1.0f, 0.5f } },
                   { D::kRight, D::kLeft, { 0.5f, 1.0f } },
                   { D::kSum, D::kOff, { 1.5f, 0.0f } },
                   { D::kDifference, D::kDifference, { 0.5f, -0.5f } } };
    const float fPass = COnePole::Weight(20000.0f, 48000.0f); // what the high cut leaves of an impulse
    for (const auto& c : aCases)
        for (long lBlock : { 100L, 30000L }) {
            CAPTURE(c.m_lLeft);
            CStereoDelay delay(48000.0f, 2, 2);
            // The second value of a side is its time in ms: 100 gives frame 4800, 150 gives 7200.
            // The third returns an echo to its own side, the fourth sends it to the other.
            delay.Coefficients({ 100.0f, 100.0f, 50.0f, 25.0f, 20000.0f, 20.0f, c.m_lLeft },
                               { 100.0f, 150.0f, 0.0f, 0.0f, 20000.0f, 20.0f, c.m_lRight }, false);
            const TSound out = Play(delay, Impulses(30000, 1.0f, 0.5f), lBlock);
            CHECK(Peak(out[0], 0, 4800) == 0.0f);
            CHECK(out[0][4800] == doctest::Approx(fPass * c.m_aEcho[0]));
            CHECK(out[1][7200] == doctest::Approx(fPass * c.m_aEcho[1]));
            // Later echoes have passed the high cut twice, hence the square. This one has gone
            // round the left side twice.
            CHECK(out[0][9600] == doctest::Approx(0.505f * fPass * fPass * c.m_aEcho[0]).epsilon(1e-3));
            // The left echo of frame 4800, sent across at 25 %, comes out of the right side 7200
            // frames later.
            CHECK(out[1][12000] == doctest::Approx(0.25f * fPass * fPass * c.m_aEcho[0]).epsilon(0.05));
        }
}

TEST_CASE("Stereo delay: follows the tempo, 120 until there is one, and new times and cuts don't click")
{
    const std::vector<float> vIn = Sine(96000, 200.0f, 0.5f);
    for (long lBlock : { 16L, 1000L }) {
        CStereoDelay delay(48000.0f, 1, 2);
        // With the last argument of Coefficients true, the time is divided by the tempo: 60000 /
        // 120 = 500 ms, or 24000 frames.
        TSide side = { 100.0f, 60000.0f, 0.0f, 0.0f, 20000.0f, 20.0f, CStereoDelay::kLeft }; // a quarter
        delay.Coefficients(side, side, true);
        delay.SetTempo(0.0f);
        // At 121 bpm the quarter shrinks to 495.9 ms, about 198 frames less. Later the low cut
        // jumps to the top of the band. Both happen while the sine sounds.
        const TSound out = Play(delay, { vIn, vIn }, lBlock, [&](size_t uFrame) {
            if (uFrame >= 48000)
                delay.SetTempo(121.0f);
            side.m_fLowCut = uFrame >= 72000 ? 20000.0f : 20.0f;
            delay.Coefficients(side, side, true);
        });
        CHECK(Peak(out[0], 0, 24000) == 0.0f);
        CHECK(Peak(out[0], 24000, 24100) > 0.1f);
        // Starts after the first echo has set in at frame 24000, since that onset is a bend of its
        // own.
        CHECK(LargestBend(out[0], 25000) < 2.0f * LargestBend(vIn));
    }
}

TEST_CASE("Stereo delay: a loop that gains is held")
{
    CStereoDelay delay(48000.0f, 2, 2);
    const TSide side = { 50.0f, 20.0f, 100.0f, 100.0f, 20000.0f, 20.0f, CStereoDelay::kSum };
    CHECK(delay.Coefficients(side, side, false) != 0); // 99 % is the most
    // 20 ms are 960 frames, so the sound goes round some 500 times. The lower bound shows that the
    // loop really did build up and wasn't just silent.
    const float fPeak = Peak(Play(delay, { Noise(480000, 0.5f, 1), Noise(480000, 0.5f, 2) }, 512));
    CHECK(fPeak > 1.0f);
    CHECK(fPeak < 20.0f);
}

TEST_CASE("Tape delay: late by the time, in the middle of the band as loud as the feedback says")
{
    for (float fMs : { 100.0f, 1000.0f }) {
        CTapeDelay tape(48000.0f, 2, 512, CTapeDelay::EFeedbackLaw::Straight);
        // Both cuts at 1000 Hz leave a narrow band with the sine in its middle.
        tape.Set({ .m_fTime = fMs, .m_fFeedback = 50.0f, .m_fHighCut = 1000.0f, .m_fLowCut = 1000.0f });
        const auto uTime = size_t(48.0f * fMs);
        std::vector<float> vIn = Sine(uTime * 4, 1000.0f, 0.001f); // hardly clipped
        // The burst lasts exactly as long as the delay, so the echoes follow one another without
        // overlap and each has a stretch of uTime frames to itself.
        std::fill(vIn.begin() + long(uTime), vIn.end(), 0.0f);
        const TSound out = Play(tape, { vIn, vIn }, 500);
        const auto level = [&](size_t uEcho) { // where the narrow filter has settled
            return Peak(out[1], uEcho * uTime + uTime - 100, uEcho * uTime + uTime);
        };
        CHECK(Peak(out[0], 0, uTime) == 0.0f);
        // The sine starts from zero, so the first frame of the echo says nothing. A few frames on
        // it must be there.
        CHECK(out[0][uTime + 4] != 0.0f);
        if (fMs == 1000.0f) {
            CHECK(level(1) == doctest::Approx(0.0015f).epsilon(0.02));
            CHECK(level(2) == doctest::Approx(0.5f * level(1)).epsilon(0.02));
        }
    }
}

TEST_CASE("Tape delay: the low cut is where it was set, however far away the high cut is")
{
    for (float fHighCut : { 5000.0f, 12000.0f, 20000.0f }) {
        CAPTURE(fHighCut);
        CTapeDelay tape(44100.0f, 1, 512, CTapeDelay::EFeedbackLaw::Straight);
        tape.Set({ .m_fTime = 10.0f, .m_fHighCut = fHighCut, .m_fLowCut = 100.0f });
        std::vector<float> vImpulse(20000);
        vImpulse[0] = 0.001f; // hardly clipped
        const std::vector<float> v = Play(tape, { vImpulse }, 500)[0];
        const auto level = [&](double dHz) { return std::abs(ResponseAt(v, dHz / 44100.0)); };
        // The ratio of two levels removes the impulse's size. At its cutoff a filter lets through
        // 0.707 of the level.
        CHECK(level(100.0) / level(1000.0) == doctest::Approx(0.707).epsilon(0.05));
        CHECK(level(5000.0) / level(1000.0) > 0.65);
    }
}

TEST_CASE("Tape delay: a diffuse head smears the echo around its time, and doesn't click when it is chosen")
{
    CTapeDelay::TSettings settings = { .m_fTime = 200.0f, .m_fHighCut = 20000.0f, .m_fLowCut = 20.0f };
    CTapeDelay tape(48000.0f, 2, 512, CTapeDelay::EFeedbackLaw::Straight);
    settings.m_bDiffuse = true;
    tape.Set(settings);
    const TSound out = Play(tape, Impulses(20000, 0.5f, 0.5f), 500);
    CHECK(out[0] == out[1]);
    // The mean of the frame numbers, weighted by energy, is the time at which the smeared echo is
    // centred: 200 ms are frame 9600, give or take 10 ms.
    double dSum = 0.0, dTime = 0.0;
    for (size_t i = 0; i < out[0].size(); ++i) {
        dSum += double(out[0][i] * out[0][i]);
        dTime += double(i) * double(out[0][i] * out[0][i]);
    }
    CHECK(dSum > 0.01);
    CHECK(std::abs(dTime / dSum - 9600.0) < 480.0);
    // A single sharp echo would have all its energy in its peak. Less than 80 % shows that it is
    // spread out.
    CHECK(double(Peak(out[0]) * Peak(out[0])) < 0.8 * dSum);

    settings.m_bDiffuse = false;
    tape.Set(settings);
    tape.Reset();
    const std::vector<float> vIn = Sine(96000, 200.0f, 0.25f);
    const TSound turned = Play(tape, { vIn, vIn }, 500, [&](size_t uFrame) {
        // The head changes every 24000 frames, first from sharp to diffuse, then back.
        settings.m_bDiffuse = uFrame / 24000 % 2 == 1;
        tape.Set(settings);
    });
    CHECK(LargestJump(turned[0], 12000) < 4.0f * LargestJump(vIn)); // the head moves
}

TEST_CASE("Tape delay: the head glides to exactly the new time")
{
    // From 300 ms the head has to go a short way down and a long way up.
    for (float fMs : { 20.0f, 4900.0f }) {
        CTapeDelay tape(48000.0f, 1, 512, CTapeDelay::EFeedbackLaw::Soft);
        CTapeDelay::TSettings settings = { .m_fTime = 300.0f, .m_fHighCut = 20000.0f, .m_fLowCut = 20.0f };
        tape.Set(settings);
        std::vector<float> vIn(480000);
        // The impulse comes about 190000 frames after the change, nearly 4 seconds. By then the
        // head must have arrived, though the same setting is given again with each block.
        vIn[200000] = 0.1f;
        settings.m_fTime = fMs;
        const std::vector<float> vGlided = Play(tape, { vIn }, 512, [&](size_t uFrame) {
            if (uFrame > 10000)
                tape.Set(settings);
        })[0];
        const auto uEcho = 200000 + size_t(48.0f * fMs);
        CHECK(Peak(vGlided, 0, uEcho) < 1e-4f);
        CHECK(vGlided[uEcho] > 0.02f);
    }
}

TEST_CASE("Tape delay: a frozen tape goes round unchanged, also after a reset")
{
    CTapeDelay tape(48000.0f, 2, 512, CTapeDelay::EFeedbackLaw::Straight);
    CTapeDelay::TSettings settings = { .m_fTime = 100.0f, .m_fFeedback = 100.0f };
    tape.Set(settings);
    // Fills the tape. After freezing, another run lets the switch settle before the sound is
    // judged.
    Play(tape, { Noise(10000), Noise(10000) }, 512);
    settings.m_bFreeze = true;
    tape.Set(settings);
    Play(tape, { Noise(10000), Noise(10000) }, 512);
    const TSound out = Play(tape, { Noise(480000), Noise(480000) }, 500);
    CHECK(Peak(out[0]) > 0.01f);
    // The loop is 4800 frames long, so after nearly 100 rounds each frame must still equal the one
    // a round earlier. The new noise must not get in.
    CHECK(Largest(470000, 480000, [&](size_t i) { return out[0][i] - out[0][i - 4800]; }) < 1e-5f);
    tape.Reset();
    // Reset must leave a frozen tape alone. Only EraseTape empties it.
    CHECK(Peak(Play(tape, { Noise(10000), Noise(10000) }, 512)) > 0.01f);
    tape.EraseTape();
    CHECK(Peak(Play(tape, { Noise(10000), Noise(10000) }, 512)[0], 5000) < 1e-4f); // the filter rings out
}

TEST_CASE("Tape delay: the loudest feedback stays below its clip, whatever comes in")
{
    CTapeDelay tape(48000.0f, 2, 512, CTapeDelay::EFeedbackLaw::Straight);
    tape.Set({ .m_fTime = 10.0f, .m_fFeedback = 600.0f, .m_fFlutterRate = 10.0f, .m_fFlutter = 100.0f });
    TSound in = { Noise(480000, 0.5f, 1), Noise(480000, 0.5f, 2) };
    // Neither value may stay in the loop, where feedback would otherwise carry it round for good.
    in[0][100] = NAN;
    in[1][200] = INFINITY;
    CHECK(Peak(Play(tape, in, 512)) < 3.0f);
}

TEST_CASE("Four heads: each at its multiple of the time, and their sum swells")
{
    for (float fSwell : { 0.0f, 100.0f }) {
        CMultiHeadTapeDelay tape(48000.0f, 2);
        // The second and fourth head are on: 50 ms are 2400 frames, so echoes come at 4800 and
        // 9600. 7200, the place of the third, must stay quiet.
        tape.Set({ .m_fTime = 50.0f, .m_fSwell = fSwell, .m_aHeads = { false, true, false, true } });
        const TSound out = Play(tape, Impulses(30000, 1.0f, 1.0f), 500);
        // Compares the 100 frames from a point on with the 100 before it. The small constant
        // avoids a division by zero after silence.
        const auto energy = [&](size_t uAt) { // just there, for the filters ring
            return Peak(out[0], uAt, uAt + 100) / (1e-6f + Peak(out[0], uAt - 100, uAt));
        };
        CHECK(Peak(out[0], 0, 4800) < 1e-6f);
        CHECK(energy(4800) > 10.0f);
        CHECK(energy(9600) > 10.0f);
        CHECK(energy(7200) < 2.0f);
        // With swell the echo of the second head is fed in again and leaves the fourth 9600 frames
        // later, plus 64 for the way round.
        CHECK((energy(4800 + 64 + 9600) > 10.0f) == (fSwell > 0.0f)); // once more round
    }
}
