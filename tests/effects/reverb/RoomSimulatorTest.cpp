/*
 * Measures the room simulator's sound engine directly, without the plug-in around it. Settings
 * builds a complete setting for a mode and Burst the sound to excite it; most cases then call Set,
 * Reset and Run in that order and judge the decay, level or smoothness of what comes back. An
 * RoomSimulatorFX keeps its sound from one Run to the next, which the cases on freezing and on
 * changes rely on. The loops and the pattern signs are also tested on their own, where exact
 * values can be expected.
 */
#include "Decay.h"
#include "effects/dynamics/Run.h"
#include "effects/reverb/roomsimulator/RoomSimulatorFX.h"
#include "effects/reverb/roomsimulator/RoomSimulatorLoopYS.h"
#include "effects/reverb/roomsimulator/RoomSimulatorPatterns.h"
#include <doctest/doctest.h>

static constexpr float kQRSFs = 20000.0f;

// Gives a setting in which each output is at full level and the inputs feed the two room inputs in
// turn. The loop count follows the mode: 64 for complex, 32 for medium, 16 otherwise. One index
// serves both arrays, so m_aInputs must be at least as long as m_aOutputs.
static TRoomSettings Settings(ERoomMode eMode, float fReverbTime = 2.5f, int iRoomSize = 4)
{
    TRoomSettings settings;
    settings.m_eMode = eMode;
    settings.m_Loops.m_fReverbTime = fReverbTime;
    settings.m_Loops.m_iRoomSize = iRoomSize;
    settings.m_Loops.m_iLoops = eMode == kRoomComplex ? 64 : eMode == kRoomMedium ? 32 : 16;
    for (size_t o = 0; o < settings.m_aOutputs.size(); ++o) {
        settings.m_aOutputs[o].m_fLevel = 1.0f;
        // The first four patterns are dealt out in turn, so neighbouring outputs differ, while
        // output 4 repeats the pattern of output 0.
        settings.m_aOutputs[o].m_iPattern = DiscorValues(2, eMode)[o % 4];
        settings.m_aInputs[o].m_iRoomInput = int(o % 2);
    }
    return settings;
}

// Needs at least one frame, as an empty vector would end in 0 / 0.
static double Level(const std::vector<float>& v) // rms
{
    double dSum = 0.0;
    for (float f : v)
        dSum += double(f) * double(f);
    return std::sqrt(dSum / double(v.size()));
}

// Two channels with 0.1 s of noise, each from its own seed, and silence after it. The noise is
// copied in whole, so fSeconds must be 0.1 or more.
static TSound Burst(float fFs, float fSeconds)
{
    TSound v(2, std::vector<float>(size_t(fFs * fSeconds)));
    for (uint32_t c = 0; c < 2; ++c) {
        const auto vNoise = Noise(size_t(0.1f * fFs), 0.5f, c + 1);
        std::copy(vNoise.begin(), vNoise.end(), v[c].begin());
    }
    return v;
}

TEST_CASE("Room simulator: tails last as long as set, in every mode, room and at every rate")
{
    const struct { ERoomMode m_eMode; float m_fFs, m_fSeconds; int m_iRoomSize; } aCases[] = {
        { kRoomQRS,     20000.0f,  2.5f, 4 },
        { kRoomQRS,     20000.0f,  0.3f, 0 },
        { kRoomQRS,     20000.0f,  4.0f, 6 },
        { kRoomSimple,  48000.0f,  2.5f, 4 },
        { kRoomMedium,  44100.0f,  2.5f, 4 },
        { kRoomComplex, 48000.0f,  2.5f, 4 },
        { kRoomComplex, 96000.0f,  2.5f, 4 },
        { kRoomComplex, 192000.0f, 1.0f, 3 },
        { kRoomComplex, 48000.0f,  0.2f, 0 },
        { kRoomComplex, 48000.0f,  5.0f, 6 },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_eMode);
        CAPTURE(c.m_fFs);
        CAPTURE(c.m_iRoomSize);
        RoomSimulatorFX fx(c.m_fFs, 2, 2, c.m_eMode == kRoomQRS);
        fx.Set(Settings(c.m_eMode, c.m_fSeconds, c.m_iRoomSize));
        fx.Reset();
        // The run is half as long again as the tail plus 0.3 s, which makes 4.05 s for a time of
        // 2.5 s. The measurement begins at 0.15 s, when the burst has been over for 50 ms.
        const auto v = Run(fx, Burst(c.m_fFs, 1.5f * c.m_fSeconds + 0.3f), { 512 });
        const std::vector<float> vTail(v[0].begin() + long(0.15f * c.m_fFs), v[0].end());
        const double dRatio = DecayTime(vTail, double(c.m_fFs)) / double(c.m_fSeconds);
        CHECK(dRatio > 0.95);
        CHECK(dRatio < 1.45); // the allpasses hold some tones back
    }
}

TEST_CASE("Room simulator: each loop comes round after its length and keeps the sum of its gains")
{
    const struct
    {
        int m_iRoomSize, m_iLoops;
        long m_lLoop, m_lFrames;
    } aCases[] = { { 4, 64, 0, 4050 }, { 4, 64, 1, 4290 }, { 6, 32, 0, 16800 }, { 0, 16, 0, 74 }, { 0, 16, 15, 134 } };
    for (const auto& c : aCases) {
        CAPTURE(c.m_lFrames);
        RoomSimulatorLoopsYS loops(48000.0f);
        RoomSimulator::Parameter parameter;
        parameter.m_iRoomSize = c.m_iRoomSize;
        parameter.m_iLoops = c.m_iLoops;
        // Frozen and with a density of 0, a loop hands the impulse back unchanged at each round,
        // which makes the exact comparison below possible.
        parameter.m_bFreeze = parameter.m_bSubsonic = true;
        parameter.m_fDensity = 0.0f;
        loops.Set(parameter);
        loops.Reset();
        constexpr long kBlock = 60;
        std::vector<std::vector<float>> vOut(64, std::vector<float>(kBlock + 8));
        std::vector<float*> vpOut;
        for (auto& v : vOut)
            vpOut.push_back(v.data());
        std::vector<float> vHeard, vIn(kBlock);
        float* const pIn = vIn.data();
        // The impulse sits at frame 7 of the first block only, since the loop's step clears it
        // before the next one.
        for (vIn[7] = 1.0f; long(vHeard.size()) < 3 * c.m_lFrames + kBlock; vIn[7] = 0.0f) {
            loops.Process({ &pIn, 1 }, vpOut.data(), kBlock);
            vHeard.insert(vHeard.end(), vpOut[size_t(c.m_lLoop)], vpOut[size_t(c.m_lLoop)] + kBlock);
        }
        const float fFirst = vHeard[size_t(c.m_lFrames + 7)];
        CHECK(fFirst > 0.01f);
        // Only whole rounds after the impulse may sound, each as loud as the first, with silence
        // between them. With a loop of 74 frames those are frames 81 and 155; frame 7 itself must
        // be silent, as the input doesn't pass straight through.
        for (long i = 0; i < 3 * c.m_lFrames; ++i)
            if (std::abs(vHeard[size_t(i)] - (i % c.m_lFrames == 7 && i > 7 ? fFirst : 0.0f)) > 1e-5f * fFirst)
                FAIL_CHECK("frame " << i);
    }
}

TEST_CASE("Room simulator: a frozen room keeps its sound and hears nothing new, and a clear empties it")
{
    for (ERoomMode eMode : { kRoomQRS, kRoomComplex }) {
        CAPTURE(eMode);
        const float fFs = eMode == kRoomQRS ? kQRSFs : 48000.0f;
        RoomSimulatorFX fx(fFs, 2, 2, eMode == kRoomQRS);
        TRoomSettings settings = Settings(eMode);
        fx.Set(settings);
        fx.Reset();
        const auto vBurst = Burst(fFs, 0.5f);
        // Plays half a second of burst or silence into the same room and gives the level of the
        // first output. The sound left by one call is still there in the next, so the order of the
        // calls below matters.
        const auto play = [&](bool bBurst) {
            return Level(Run(fx, bBurst ? vBurst : TSound(2, std::vector<float>(vBurst[0].size())))[0]);
        };
        play(true);
        settings.m_Loops.m_bFreeze = true;
        fx.Set(settings);
        const double dFrozen = play(false);
        CHECK(dFrozen > 1e-3);
        CHECK(play(true) == doctest::Approx(dFrozen).epsilon(0.1));
        // Ten more passes make 5 s, twice the reverb time of 2.5 s, so a room that still decayed
        // would have lost about 120 dB.
        for (int i = 0; i < 10; ++i)
            play(false);
        CHECK(play(false) == doctest::Approx(dFrozen).epsilon(0.1));
        settings.m_bClear = true;
        fx.Set(settings);
        // The clear needs some sound to be processed while it is set; only then are it and the
        // freeze released, to show that the room is empty and takes in new sound again.
        play(false);
        settings.m_bClear = settings.m_Loops.m_bFreeze = false;
        fx.Set(settings);
        CHECK(play(false) < 1e-6);
        CHECK(play(true) > 1e-3);
    }
}

TEST_CASE("Room simulator: changes sound the same in blocks of any length, and don't click")
{
    for (ERoomMode eMode : { kRoomQRS, kRoomMedium }) {
        CAPTURE(eMode);
        const float fFs = eMode == kRoomQRS ? kQRSFs : 48000.0f;
        // Each call starts with a fresh effect, settles it with the first settings and returns
        // only the run after the change, so two calls differ in nothing but their blocks.
        const auto play = [&](std::vector<long> vBlocks) {
            RoomSimulatorFX fx(fFs, 2, 2, eMode == kRoomQRS);
            TRoomSettings settings = Settings(eMode, 1.0f, 2);
            fx.Set(settings);
            fx.Reset();
            // 60 whole periods at 48 kHz, so that the second run carries on from the first without
            // a step of its own.
            const TSound vIn(2, Sine(19200, 150.0f, 0.5f));
            Run(fx, vIn, vBlocks);
            settings.m_Loops.m_fReverbTime = 0.2f;
            settings.m_aOutputs[0].m_iPattern = DiscorValues(2, eMode)[5];
            settings.m_aOutputs[0].m_fDelay = 30.0f;
            settings.m_aOutputs[1].m_fFirstLevel = 1.0f;
            settings.m_aOutputs[1].m_fFirstDelay = 20.0f;
            settings.m_aOutputs[1].m_fCutHz = 4000.0f;
            fx.Set(settings);
            return Run(fx, vIn, vBlocks);
        };
        const auto v = play({ 512 });
        // Blocks of 1, 33 and 1000 frames put the block borders elsewhere, so a change that was
        // stepped or ramped per block would show up as a difference.
        CHECK(Difference(v, play({ 1, 33, 1000 })) < 1e-4f);
        for (const auto& vChannel : v)
            CHECK(LargestBend(vChannel) < 0.01f);
    }
}

TEST_CASE("Room simulator: outputs with different patterns hear uncorrelated sums of the loops")
{
    for (auto [eMode, lLoops] : { std::pair(kRoomMedium, 32L), { kRoomComplex, 64L } }) {
        const auto patterns = DiscorValues(2, eMode);
        CHECK(long(patterns.back()) == lLoops);
        for (size_t a = 0; a < patterns.size(); ++a)
            for (size_t b = 0; b < patterns.size(); ++b) {
                float fSum = 0.0f;
                // A pattern times itself gives 1 for each loop, 32 or 64 in all, while two
                // different ones agree and disagree equally often and cancel out. The last value
                // is the silent choice, whose sum is 0 even with itself.
                for (long i = 0; i < lLoops; ++i)
                    fSum += PatternSign(lLoops, patterns[a], i) * PatternSign(lLoops, patterns[b], i);
                CHECK(fSum == (a == b && a + 1 < patterns.size() ? float(lLoops) : 0.0f));
            }
    }
    // The sums above would be the same if the patterns changed places, so this pins one value to
    // its pattern.
    CHECK(PatternSign(32, 16, 3) == 1.0f); // 7: three bits set, two of them in 3
}
