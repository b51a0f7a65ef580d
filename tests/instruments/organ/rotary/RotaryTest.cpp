/*
 * Sends pulses, sines and noise through a waveguide tube and a rotary speaker effect, and measures
 * arrival time, pitch, level and smoothness of what comes out. The speaker tests share Play, which
 * cuts a sound into blocks and calls back before each, so that a test can turn a control at a
 * known frame. Where the cabinet matters, SetUp goes first and waits for its responses. The effect
 * carries its state from one Play to the next, so the test that compares two runs calls Reset
 * before both.
 */
#include "Sound.h"
#include "instruments/organ/rotary/LeslieFX.h"
#include <chrono>
#include <doctest/doctest.h>
#include <functional>
#include <thread>

static constexpr float kFs = 48000.0f;

// Block lengths are taken from vBlocks in turn: { 100, 1, 37 } starts blocks at frames 0, 100, 101
// and 138. The callback gets the first frame of a block before that block is processed. vBlocks
// must not be empty, as its size is a divisor.
static TSound Play(
    CLeslieFX& fx, const TSound& in, std::vector<long> vBlocks = { 480 },
    const std::function<void(long)>& change = [](long) {})
{
    TSound out(2, in[0]);
    const long lFrames = long(in[0].size());
    for (long i = 0, k = 0; i < lFrames; ++k) {
        change(i);
        const long n = std::min(vBlocks[size_t(k) % vBlocks.size()], lFrames - i);
        // A mono sound has one channel, so back() gives the right side the same signal as the
        // left.
        std::vector<float> vRight(in.back().begin() + i, in.back().begin() + i + n);
        float *apIn[2] = { out[0].data() + i, vRight.data() }, *apOut[2] = { out[0].data() + i, out[1].data() + i };
        TProcessInfo info(i, n, apIn, apOut); // the left side in place
        fx.Process(&info);
        i += n;
    }
    return out;
}

static void SetUp(CLeslie& leslie, long lCabinet)
{
    leslie.SetMicDistance(0.6f);
    leslie.SetMicAngle(120.0f);
    leslie.SetHornType(0);
    leslie.SetCabinetType(lCabinet);
    // The responses arrive while this thread sleeps. Going on without them would let the result
    // depend on how fast they load.
    while (!leslie.ResponsesLoaded())
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

// This is total energy in dB, not a mean, so only sounds of equal length and channel count can be
// compared.
static double Loudness(const TSound& sound)
{
    double d = 0.0;
    for (const auto& v : sound)
        for (float f : v)
            d += double(f) * double(f);
    return 10.0 * std::log10(d);
}

TEST_CASE("Tube: sound reaches microphones on both sides in its time, higher ahead of the source than behind it")
{
    CProcData procData(4096, kFs, 1L);
    CIntWriteWaveGuide tube(procData);
    std::vector<float> vIn(4096), vMove(4096), aOut[2] = { vIn, vIn };
    vIn[50] = 1.0f;
    tube.SetModulation(0, vMove.data());
    // Positions are fractions of 1000 cells: the source sits at 300, the microphones at 100 and
    // 900. The pulse of frame 50 thus has 200 and 600 cells to go, a frame each, give or take the
    // one or two in the checks.
    tube.SetLength(1001);
    tube.SetInPosition(0.3f);
    tube.SetOutPosition(0, 0.1f);
    tube.SetOutPosition(1, 0.9f);
    tube.SetGain(-1, 0.0f); // nothing comes back
    const auto play = [&] {
        // vIn gets new contents between runs and its memory may move, so the pointer has to be set
        // again each time.
        tube.SetInput(0, vIn.data());
        for (long i = 0; i < 2; ++i) {
            std::fill(aOut[i].begin(), aOut[i].end(), 0.0f);
            tube.SetOutput(i, aOut[i].data());
        }
        tube.Reset();
        procData.BeginBlock(4096);
        tube.Process();
    };
    play();
    CHECK(aOut[0][50 + 200 + 1] == doctest::Approx(1.0f));
    CHECK(aOut[1][50 + 600 - 2] == doctest::Approx(1.0f));
    CHECK(LargestJump(aOut[0], 0, 250) + LargestJump(aOut[1], 650) == 0.0f);

    // 300 cells in 4000 frames
    vIn = Sine(4096, 1000.0f, 0.5f);
    for (size_t i = 0; i < 4096; ++i)
        vMove[i] = float(i) / 4000.0f;
    tube.SetPosModulation(300.0f);
    play();
    // The source moves 0.075 cells a frame towards the second microphone. 1000 Hz becomes 1000 /
    // 1.075 = 930 Hz behind it and 1000 / 0.925 = 1081 Hz ahead of it.
    const double dSpeed = 300.0 / 4000.0;
    const auto strength = [&](int i, double dHz) { return std::abs(Partial(aOut[i].data() + 1000, 3000, dHz / kFs)); };
    CHECK(strength(0, 1000.0 / (1.0 + dSpeed)) == doctest::Approx(0.5).epsilon(0.02));
    CHECK(strength(1, 1000.0 / (1.0 - dSpeed)) == doctest::Approx(0.5).epsilon(0.02));

    // Ends that reflect all and more: it stays where it can be borne
    tube.SetGain(-1, 2.0f);
    std::fill(vIn.begin(), vIn.end(), 1.0f);
    vIn[7] = NAN;
    play();
    CHECK(Peak(aOut[0]) < 100.0f);

    // Filters pass no resonance on their way through the range
    vIn = Noise(4096, 0.5f);
    tube.SetGain(-1, 0.9f);
    tube.SetFrequency(-1, 200.0f);
    play();
    // There is no Reset from here on, so the tube still rings from play() while the filters jump
    // between 200 Hz and 20 kHz.
    procData.BeginBlock(960);
    for (int i = 0; i < 10; ++i) {
        tube.SetFrequency(-1, i % 2 ? 200.0f : 20000.0f);
        std::fill(aOut[0].begin(), aOut[0].end(), 0.0f);
        tube.Process();
        CHECK(Peak(aOut[0]) < 3.0f);
    }
}

TEST_CASE("Rotary speaker: what the motors do")
{
    const struct
    {
        long m_lMode, m_lSpeed;
        float m_fHorn, m_fDrum;
    } aCases[] = {
        { CLeslie::kNormal, CLeslie::kSlow, 0.65f, 0.6f },   { CLeslie::kNormal, CLeslie::kFast, 6.28f, 6.16f },
        { CLeslie::kInverse, CLeslie::kFast, 6.28f, 0.6f },  { CLeslie::kInverse, CLeslie::kSlow, 0.65f, 6.16f },
        { CLeslie::kOnlyFast, CLeslie::kSlow, 0.65f, 0.0f }, { CLeslie::kOnlyFast, CLeslie::kFast, 6.28f, 6.16f },
        { CLeslie::kNormal, CLeslie::kBrake, 0.0f, 0.0f }
    };
    CLeslieFX fx(480, kFs, 1, 2);
    CLeslie& leslie = fx.GetLeslie();
    leslie.SetAccDecScale(0.1f);
    const TSound silence = { std::vector<float>(96000) };
    // The motors are not reset between cases: each case starts at the speeds of the one before and
    // has two seconds of silence to reach its own.
    for (const auto& c : aCases) {
        CAPTURE(c.m_lMode);
        CAPTURE(c.m_lSpeed);
        leslie.SetRotorMode(c.m_lMode);
        leslie.SetSpeed(float(c.m_lSpeed));
        CHECK(Peak(Play(fx, silence)) < 1e-6f);
        // The tolerance is 0.01 * (0.1 + speed): about 0.064 at 6.28, and still 0.001 for a rotor
        // that should stand still, where a purely relative one would be zero.
        CHECK(leslie.HornFreq() == doctest::Approx(c.m_fHorn).epsilon(0.01).scale(0.1));
        CHECK(leslie.DrumFreq() == doctest::Approx(c.m_fDrum).epsilon(0.01).scale(0.1));
    }
}

TEST_CASE("Rotary speaker: every cabinet is as loud as the others, in stereo and in any block length")
{
    const std::vector<float> vNoise = Noise(48000, 0.5f), vOther = Noise(48000, 0.5f, 7);
    double dWood = 0.0;
    for (const long lCabinet : { 1L, 2L, 3L, 4L, 5L, 6L, 7L, 20L }) {
        CAPTURE(lCabinet);
        CLeslieFX fx(480, kFs, 2, 2);
        SetUp(fx.GetLeslie(), lCabinet);
        REQUIRE(fx.GetLeslie().GetCabinetType() == lCabinet);
        fx.Reset();
        const TSound out = Play(fx, { vNoise, vOther });
        CHECK(Difference(out[0], out[1]) > 0.05f);
        fx.Reset();
        CHECK(Difference(out, Play(fx, { vOther, vNoise }, { 100, 1, 37 })) < 1e-4f); // both sides count alike
        const double d = Loudness(out);
        // Cabinet 1 has to stay first in the list, because the others are measured against its
        // loudness.
        dWood = lCabinet == 1 ? d : dWood;
        CHECK(std::abs(d - dWood) < (lCabinet == 20 ? 3.0 : 8.0));
    }
}

TEST_CASE("Rotary speaker: dry a second after the brake, and back with the motors")
{
    CLeslieFX fx(480, kFs, 1, 2);
    CLeslie& leslie = fx.GetLeslie();
    SetUp(leslie, CLeslie::kWood);
    leslie.SetBrakeIsDry(true);
    leslie.SetSpeed(CLeslie::kSlow);
    const TSound in = { Sine(240000, 200.0f, 0.5f) };
    const TSound out = Play(fx, in, { 480 }, [&](long lFrame) {
        // The frames compared here must be block starts, or the change never happens: 48000 and
        // 144000 are 100 and 300 blocks of 480.
        if (lFrame == 48000)
            leslie.SetSpeed(CLeslie::kBrake);
        if (lFrame == 144000)
            leslie.SetSpeed(CLeslie::kFast);
    });
    // The dry sound is the input times 0.63, so what remains after subtracting it is the speaker's
    // part.
    const auto notDry = [&](size_t i) { return out[0][i] - 0.63f * in[0][i]; };
    CHECK(Largest(90000, 96000, notDry) > 0.1f);
    // The brake comes at 48000 and the speaker is still heard just before 96000. The 5000 frames
    // in between leave room for the fade to dry.
    CHECK(Largest(101000, 144000, notDry) < 1e-6f);
    CHECK(Largest(150000, 240000, notDry) > 0.1f);
    for (const auto& v : out)
        CHECK(LargestBend(v, 4000) < 2e-3f);
}

TEST_CASE("Rotary speaker: no knob clicks")
{
    CLeslieFX fx(480, kFs, 1, 2);
    CLeslie& leslie = fx.GetLeslie();
    SetUp(leslie, CLeslie::kRealCabinet);
    const std::function<void(float)> aKnobs[] = {
        [&](float f) { leslie.SetCabinetType(1 + long(4.0f * f)); },
        [&](float f) {
            leslie.SetCabinetType(f < 0.3f ? 20 : f < 0.6f ? 1 : 5);
        },
        [&](float f) { leslie.SetMicDistance(f); },
        [&](float f) { leslie.SetMicAngle(180.0f * f); },
        [&](float f) { leslie.SetHornType(f > 0.5f); },
        [&](float f) { leslie.SetDynIRBalance(100.0f * f); },
        [&](float f) { leslie.SetLeslieOnOff(f > 0.5f); },
        [&](float f) { leslie.SetDryGain(f); },
    };
    for (size_t k = 0; k < std::size(aKnobs); ++k) {
        CAPTURE(k);
        // Knob 7 is the dry gain, which is tested with the speaker off. The index must follow if
        // the list changes. For the other knobs this also undoes what knob 6 left behind.
        leslie.SetLeslieOnOff(k != 7);
        leslie.SetCabinetType(CLeslie::kWood);
        fx.Reset();
        uint32_t uRandom = 1;
        const TSound out = Play(fx, { Sine(96000, 200.0f, 0.5f) }, { 480 }, [&](long lFrame) {
            if (lFrame % 4800 == 0 && lFrame) {
                uRandom = uRandom * 1664525u + 1013904223u;
                // The upper 24 bits give a number from 0 to just below 1, which a float holds
                // exactly. The first is about 0.236, so knob 0 picks cabinet 1 and knob 1 picks
                // 20. Each knob starts from the same seed, so a failure can be repeated.
                aKnobs[k](float(uRandom >> 8) * 0x1p-24f);
            }
        });
        for (const auto& v : out)
            CHECK(LargestBend(v, 4000) < 2e-3f); // the sine's own is 0.0004
    }
}
