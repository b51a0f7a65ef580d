/*
 * Plays synthetic recordings through a sample player and a grain cloud and checks the sound by
 * numbers: levels, largest steps between frames, zero crossings, tone strength and counted hits.
 * Sample() turns functions of the frame into a recording, and PlayerRig or CloudRig holds the
 * settings that process() gets for each block and gathers what comes out. A rig keeps its state
 * between calls of Play(), so a test shapes a gesture by changing settings between calls, and the
 * order of those calls is part of the test. Expected values rest on a rate of 48000 and on blocks
 * of 64 frames, so that 750 blocks are one second. A recorded 1.0 is heard as 0.25 for one voice
 * or tap, and the limits are derived from that.
 */
#include "platform/Random.h"
#include "quasar/audio/samples/AudioFile.h"
#include "quasar/audio/sources/granular/GranularVoice.h"
#include <algorithm>
#include <cmath>
#include <doctest/doctest.h>
#include <functional>
#include <numeric>
#include <utility>
#include <vector>

using namespace QuasarAudioLib2;

// Sample() gives its files this rate, too, so at 440 Hz one recorded frame makes one frame of
// output, and frames of a file can be compared with frames heard.
static constexpr float kRate = 48000.0f;
// A block's curve has points at its quarters, from its start to its end, so the last point is the
// same moment as the first one of the next block.
static constexpr float kFull[kQuasarBlockPoints] = { 1, 1, 1, 1, 1 };

// Channels of a sample, as a function of the frame
static AudioFile Sample(int iFrames, std::vector<std::function<double(int)>> const& vChannels)
{
    // One plane for each channel. 1.0 becomes 16384, half of the 16 bit range, so a function has
    // to stay below 2.0 or the cast to short overflows.
    std::vector<std::vector<short>> vData;
    std::vector<short const*> vPlanes;
    // Each function is called once for each frame, in rising order, and one channel after the
    // other. Functions with a memory, such as those that draw noise, depend on this.
    for (auto const& value : vChannels) {
        vData.emplace_back();
        for (int i = 0; i < iFrames; ++i)
            vData.back().push_back(short(std::lrint(16384.0 * value(i))));
    }
    // Pointers are taken when the planes are full, as push_back may move a plane's memory while it
    // grows.
    for (auto const& v : vData)
        vPlanes.push_back(v.data());
    // REQUIRE ends the test case if the file can't be made, so no test goes on with an empty one.
    AudioFile file;
    REQUIRE(file.assign(vPlanes.data(), int(vPlanes.size()), iFrames, kRate, 0.575f, false));
    return file;
}

// A cycle is 100 frames, so loops whose length is a multiple of 100 join without a seam. Its
// crests are at 25, 125 and so on, its troughs at 75, 175 and so on.
static double Sine(int i) { return std::sin(2.0 * 3.141592653589793 * i / 100.0); } // 480 Hz

// Keeps one player with its settings. The settings hold pointers to the file and to m_aHz within
// the rig itself, so the file must outlive the rig, and a copied rig would still point into the
// first one.
struct PlayerRig
{
    explicit PlayerRig(AudioFile const& file)
    {
        m_Settings.m_pFile = &file;
        m_Settings.m_pVolume = kFull;
        // Key 69 is the A of 440 Hz, so SetHz(440) plays as recorded, and 440 times a ratio plays
        // that many times as fast.
        m_Settings.m_iRootKey = 69;
        // Places are in seconds: 10000 frames end at 0.2083.
        m_Settings.m_fEnd = float(file.numFrames()) / float(file.samplerate());
        SetHz(440.0f);
    }
    // The same pitch at all points of a block, so nothing glides. Calling it again between blocks
    // changes the pitch from the next block on.
    void SetHz(float fHz)
    {
        std::fill(std::begin(m_aHz), std::end(m_aHz), fHz);
        m_Settings.m_pHz = m_aHz;
    }
    // Takes frames, and hands on seconds as double, so that a loop point set at a whole frame
    // stays there. The division by kRate fits because files of Sample() have that rate.
    void SetLoop(LoopMode eMode, int iStart, int iEnd)
    {
        m_Settings.m_eLoop = eMode;
        m_Settings.m_dLoopStart = double(iStart) / double(kRate);
        m_Settings.m_dLoopEnd = double(iEnd) / double(kRate);
    }
    // Goes on where the last call ended and returns just the new blocks. Without a right channel
    // the player plays in mono.
    std::vector<float> Play(int iBlocks)
    {
        std::vector<float> v(size_t(iBlocks * kQuasarBlock));
        for (int i = 0; i < iBlocks; ++i)
            m_Player.process(kRate, m_Settings, &v[size_t(i * kQuasarBlock)], nullptr);
        return v;
    }
    SamplePlayer m_Player;
    SamplePlayer::Settings m_Settings;
    float m_aHz[kQuasarBlockPoints];
};

// The largest step between two frames, and how often the sound goes up through 0
static float LargestStep(std::vector<float> const& v)
{
    // A click is a step larger than the wave's own steepest slope, so tests compare this with the
    // slope they expect. For fewer than two frames it is 0.
    float f = 0.0f;
    for (size_t i = 1; i < v.size(); ++i)
        f = std::max(f, std::abs(v[i] - v[i - 1]));
    return f;
}
static int Cycles(std::vector<float> const& v)
{
    // The step from below 0 to 0 or above counts, so a wave that begins at 0 isn't counted for its
    // first rise. Near silence noise would count, too; use it for clear tones.
    int n = 0;
    for (size_t i = 1; i < v.size(); ++i)
        n += v[i - 1] < 0.0f && v[i] >= 0.0f;
    return n;
}

// A seam would show as a step steeper than the sine can be, or as cycles lost or won at each turn.
// Pitches that aren't whole ratios make the loop's ends fall between frames.
TEST_CASE("Quasar sampler: loops have no seam, at any pitch")
{
    const AudioFile file = Sample(10000, { Sine });
    const struct
    {
        char m_aWhat[40];
        LoopMode m_eMode;
        int m_iStart, m_iEnd; // of the loop
        float m_fXFade;       // seconds
        // The starting place depends on this: a reversed case begins at the end of the file and
        // reaches the loop from behind.
        bool m_bReverse;
    } aCases[] = {
        { "whole cycles", kLoopContinuous, 2000, 5000, -1.0f, false },
        { "whole cycles, backwards", kLoopContinuous, 2000, 5000, -1.0f, true },
        { "the whole sample", kLoopAll, 0, 0, -1.0f, false },
        { "back and forth, at the crests", kLoopForwardBack, 2025, 5075, -1.0f, false },
        { "a fade hides a bad loop", kLoopContinuous, 2000, 4950, 0.02f, false },
        { "a fade, backwards", kLoopContinuous, 2000, 4950, 0.02f, true },
        { "shorter than a block", kLoopContinuous, 2000, 2100, -1.0f, false },
        { "from its end to its start", kLoopStartEnd, 5000, 2000, -1.0f, false },
    };
    for (const auto& c : aCases)
        for (float fRatio : { 0.5f, 1.0f, 1.4983f, 3.7f }) {
            CAPTURE(c.m_aWhat);
            CAPTURE(fRatio);
            PlayerRig rig(file);
            rig.SetHz(440.0f * fRatio);
            rig.SetLoop(c.m_eMode, c.m_iStart, c.m_iEnd);
            rig.m_Settings.m_fXFade = c.m_fXFade;
            rig.m_Settings.m_bReverse = c.m_bReverse;
            rig.m_Settings.m_fPosition = c.m_bReverse ? rig.m_Settings.m_fEnd : 0.0f;
            const std::vector<float> v = rig.Play(1000);
            // A sine of level 0.25 rises by at most 0.25 * 2 pi / 100 a frame, which is 0.0157 as
            // recorded and 0.058 at a ratio of 3.7. The tenth on top and the 0.001 leave room for
            // interpolation and rounding.
            const float fSlope = 0.25f * 2.0f * 3.1415927f / 100.0f * fRatio;
            // Where the direction changes, the sound may bend, but not jump
            CHECK(LargestStep(v) < 1.1f * fSlope + 0.001f);
            // 1000 blocks are 64000 frames, which is 640 cycles as recorded. Cases with a fade are
            // left out, since mixing opposite phases may swallow a crossing.
            if (c.m_fXFade < 0.0f)
                CHECK(std::abs(Cycles(v) / (640.0f * fRatio) - 1.0f) < 0.02f);
        }
}

TEST_CASE("Quasar sampler: straight lines lead from frame to frame")
{
    // Four frames at 0, then four at 1, so a period is 8 frames and both edges are one frame wide.
    const AudioFile file = Sample(1000, { [](int i) { return i / 4 % 2 ? 1.0 : 0.0; } });
    PlayerRig rig(file);
    rig.SetHz(110.0f); // four places for each frame
    const std::vector<float> v = rig.Play(10);
    for (size_t i = 0; i < v.size(); ++i) {
        // Frame 3 is followed by a 1 and frame 7 by a 0, so these two hold the slopes. For i = 14
        // the frame is 3 and i % 4 is 2, halfway up, so 0.125 is heard. Elsewhere the whole
        // division uFrame / 4 gives 0 or 1.
        const size_t uFrame = i / 4 % 8;
        const float f = uFrame == 3 ? 0.25f * float(i % 4) : uFrame == 7 ? 1.0f - 0.25f * float(i % 4) : uFrame / 4;
        REQUIRE(std::abs(v[i] - 0.25f * f) < 1e-4f);
    }
}

// First a stereo file that runs out, then loops of no length, then a sweep over loop points that
// make no sense. The last part also proves that process() returns for each of them.
TEST_CASE("Quasar sampler: ends, channels and damaged loops")
{
    const AudioFile file = Sample(1000, { [](int) { return 1.0; }, [](int) { return -0.5; } });
    PlayerRig rig(file);
    // 20 blocks are 1280 frames, so the 1000 frames of the file run out within this call. In mono
    // the channels give (0.25 - 0.125) / 2 = 0.0625.
    std::vector<float> v = rig.Play(20);
    CHECK(std::abs(v[500] - 0.0625f) < 1e-4f); // in mono, half of each channel
    CHECK(std::abs(v[990] - 0.0625f) < 1e-4f);
    // An exact 0, since a player that has ended must add nothing at all, not even the rest of a
    // fade.
    CHECK(v[1000] == 0.0f); // and until the next reset
    rig.m_Player.reset();
    // The same player and settings in stereo: each side must now be its own channel, 0.25 and
    // -0.125, without the halving.
    float aLeft[kQuasarBlock] = {}, aRight[kQuasarBlock] = {};
    rig.m_Player.process(kRate, rig.m_Settings, aLeft, aRight);
    CHECK(std::abs(aLeft[10] - 0.25f) < 1e-4f);
    CHECK(std::abs(aRight[10] + 0.125f) < 1e-4f);

    for (LoopMode eMode : { kLoopContinuous, kLoopForwardBack }) { // a loop without a length is an end
        PlayerRig point(file);
        point.SetLoop(eMode, 500, 500);
        // With both points at 500 there is nothing to go round in. Frame 490 still sounds and
        // frame 510 must be silent, instead of the player turning on the spot for ever.
        v = point.Play(20);
        CHECK(std::abs(v[490] - 0.0625f) < 1e-4f);
        CHECK(v[510] == 0.0f);
    }

    // Whatever a file says, playing comes to an end and reads no foreign memory
    for (LoopMode eMode : { kLoopContinuous, kLoopForwardBack, kLoopAll, kLoopStartEnd, kLoopStartLength })
        for (int iStart : { 0, 500, 999, 1000, 50000 })
            for (int iEnd : { 0, 500, 501, 503, 1000, 60000 })
                for (bool bReverse : { false, true }) {
                    PlayerRig loops(file);
                    // 50 recorded frames go by for each one heard, so a loop from 500 to 501 is
                    // passed many times within a single step. Code that subtracts the length just
                    // once would leave the loop.
                    loops.SetHz(440.0f * 50.0f);
                    loops.SetLoop(eMode, iStart, iEnd);
                    loops.m_Settings.m_bReverse = bReverse;
                    loops.m_Settings.m_fPosition = 0.01f;
                    // Half a second is 24000 frames, far longer than the file of 1000, so the fade
                    // has to be cut to what is there.
                    loops.m_Settings.m_fXFade = 0.5f;
                    for (float f : loops.Play(20))
                        REQUIRE(std::abs(f) <= 0.2501f);
                }
}

// Drives a grain cloud and moves the place from which it reads. The settings point to the window
// and to the pitches within the rig, so don't copy a rig, and keep its file alive.
struct CloudRig
{
    explicit CloudRig(AudioFile const& file)
    {
        // A raised cosine that is 0 at both its ends, hence the division by kWindow - 1. Two or
        // more of these, evenly spread, add up to a constant, on which the level tests rely.
        for (int i = 0; i < GrainCloud::kWindow; ++i)
            m_aWindow[i] = float(0.5 - 0.5 * std::cos(2.0 * 3.141592653589793 * i / (GrainCloud::kWindow - 1)));
        m_Settings.m_pFile = &file;
        m_Settings.m_pVolume = kFull;
        m_Settings.m_pHz = m_aHz;
        m_Settings.m_iRootKey = 69;
        m_Settings.m_pWindow = m_aWindow;
    }
    // As notes of a user's recordings are played
    void FollowWave()
    {
        // Five grains at once of 0.116 s, which is 5568 frames, so a new one begins about every
        // 1113 frames. It overwrites density and size, so a test that wants others has to set them
        // afterwards.
        m_Settings.m_bFollowWave = true;
        m_Settings.m_iDensity = 5;
        m_Settings.m_fSize = 0.116f;
    }
    // The root of the mean square over the whole left side, or the only one in mono, from the
    // first frame on. It must not be called before Play(), as there is nothing to divide by then.
    double Level() const
    {
        double dSum = 0.0;
        for (float f : m_avOut[0])
            dSum += double(f) * double(f);
        return std::sqrt(dSum / double(m_avOut[0].size()));
    }
    // The place moves with time, and round the loop, which is whole blocks long. Left, then right
    void Play(int iBlocks)
    {
        for (auto& v : m_avOut)
            v.resize(v.size() + size_t(iBlocks * kQuasarBlock));
        for (; iBlocks > 0; --iBlocks) {
            // The vectors already have their full size here, so a block's start is counted back
            // from the end.
            const size_t i = m_avOut[0].size() - size_t(iBlocks * kQuasarBlock);
            const ValuePair loop = m_Settings.m_Loop;
            // A loop whose end is 0 is none. The tolerance of 1e-4 s is about 5 frames, far less
            // than the 64 of a block as recorded, so rounding can't hide the end. If the loop
            // isn't a whole number of steps long, the place may jump over its end and never come
            // back.
            const auto isEnd = [&](float f) { return loop.m_fEnd > 0.0f && std::abs(f - loop.m_fEnd) < 1e-4f; };
            // The old end is the new start, so m_fEnd always tells where the place is now. Tests
            // set it before the first call to choose where a note begins, and read it to aim at
            // another place.
            m_Settings.m_fStart = isEnd(m_Settings.m_fEnd) ? loop.m_fStart : m_Settings.m_fEnd;
            m_Settings.m_fEnd = m_Settings.m_fStart + m_fSpeed * float(kQuasarBlock) / kRate;
            // Sets the end exactly, so that rounding errors don't add up from round to round.
            if (isEnd(m_Settings.m_fEnd))
                m_Settings.m_fEnd = loop.m_fEnd;
            m_Cloud.process(kRate, m_Settings, &m_avOut[0][i], m_bStereo ? &m_avOut[1][i] : nullptr, m_Random);
        }
    }
    GrainCloud m_Cloud;
    GrainCloud::Settings m_Settings;
    float m_aWindow[GrainCloud::kWindow], m_aHz[kQuasarBlockPoints] = { 440, 440, 440, 440, 440 };
    // Seconds of the recording for each second heard: 1 as recorded, 0 held, below 0 backwards. It
    // moves the place alone, while the pitch comes from m_aHz.
    float m_fSpeed = 1.0f;
    bool m_bStereo = true;
    // Starts the same in each rig, so two rigs with equal settings can be compared frame by frame.
    VXRandomnessSource m_Random{ "test", 2222, true };
    std::vector<float> m_avOut[2];
};

// The recording is a constant, so the output is the sum of the windows itself. A gap, a missing
// grain or one too many shows at once as a change of level.
TEST_CASE("Quasar grains: as many at once as asked for, without gaps")
{
    const AudioFile file = Sample(100000, { [](int) { return 1.0; } });
    // It begins at 2, because a single raised cosine after the other would fall to 0 between them.
    for (int iDensity : { 2, 3, 4, 7, 10 })
        for (int iTaps : { 1, 3, 8 })
            for (float fSize : { 0.0029f, 0.0371f, 0.23f }) {
                CAPTURE(iDensity);
                CAPTURE(iTaps);
                CAPTURE(fSize);
                CloudRig rig(file);
                rig.m_Settings.m_iDensity = iDensity;
                rig.m_Settings.m_iTaps = iTaps;
                rig.m_Settings.m_fSize = fSize;
                rig.m_Settings.m_eLoop = kLoopAll;
                rig.Play(700);
                // Windows add up to a level that stands still, from the first frame on. Grains begin at whole frames,
                // so the shortest ones come a little too often
                const float fLevel = 0.25f * float(iTaps);
                for (float f : rig.m_avOut[0])
                    REQUIRE(std::abs(f / fLevel - 1.0f) < 0.08f);
                // Exactly equal, as neither random pan nor a stereo offset is set.
                CHECK(rig.m_avOut[0] == rig.m_avOut[1]);
            }
}

// The place stands still while the pitch changes, and then the pitch stays while the sides read
// from different places.
TEST_CASE("Quasar grains: pitch and place go their own ways")
{
    const AudioFile file = Sample(96000, { Sine });
    for (float fRatio : { 0.5f, 1.0f, 2.0f }) {
        CloudRig rig(file);
        std::fill(std::begin(rig.m_aHz), std::end(rig.m_aHz), 440.0f * fRatio);
        // Held at 0.5 s for one second. If speed leaked into pitch, no cycles would be left; 480
        // times the ratio is what the key alone gives.
        rig.m_fSpeed = 0.0f;
        rig.m_Settings.m_fEnd = 0.5f;
        rig.m_Settings.m_iDensity = 1;
        rig.m_Settings.m_fSize = 0.2f;
        rig.Play(750);
        CHECK(std::abs(Cycles(rig.m_avOut[0]) - 480.0f * fRatio) < 10.0f);
    }

    // Left reads ahead by half a grain
    const AudioFile ramp = Sample(48000, { [](int i) { return double(i) / 48000.0; } });
    CloudRig rig(ramp);
    rig.m_Settings.m_fStereoOffset = -0.5f;
    rig.m_Settings.m_iDensity = 4;
    rig.m_Settings.m_fSize = 0.1f;
    rig.Play(300);
    CHECK(std::abs(rig.m_avOut[0][15000] - rig.m_avOut[1][15000] - 0.25f * 0.05f) < 0.002f);
}

// The left channel is silent and the right one has the tone, so mixing down by just taking the
// left would give silence. The halves of both must give half of what the right side has in stereo.
TEST_CASE("Quasar grains: in mono, a recording keeps its right side")
{
    const AudioFile file = Sample(96000, { [](int) { return 0.0; }, Sine });
    for (const bool bFollowWave : { false, true }) {
        CAPTURE(bFollowWave);
        double aLevels[2];
        for (const bool bStereo : { false, true }) {
            CloudRig rig(file);
            rig.m_Settings.m_iDensity = 4;
            rig.m_Settings.m_bFollowWave = bFollowWave;
            rig.m_bStereo = bStereo;
            rig.Play(700);
            // Level() reads the first side, so the right one is put there for stereo. In mono the
            // index is 0, and the swap changes nothing.
            std::swap(rig.m_avOut[0], rig.m_avOut[bStereo]);
            aLevels[bStereo] = rig.Level();
        }
        CHECK(aLevels[0] == doctest::Approx(0.5 * aLevels[1]).epsilon(0.01));
    }
}

// The loop points are stored in the file here, and many are out of range, reversed or negative.
// Finishing is a part of the test, as a search for a valid place could go round for ever.
TEST_CASE("Quasar grains: no loop of a file holds them up")
{
    AudioFile file = Sample(1000, { [](int) { return 1.0; } });
    for (int iStart : { 0, 999, 1000, 5000, -7 })
        for (int iEnd : { 1, 999, 1000, 1001, 5000 })
            for (LoopMode eMode : { kLoopNone, kLoopContinuous, kLoopForwardBack }) {
                file.setLoopStartSample(iStart);
                file.setLoopEndSample(iEnd);
                CloudRig rig(file);
                rig.m_Settings.m_bFollowWave = iStart != 999;
                // About 227 times as fast as recorded, so a single grain passes the whole file of
                // 1000 frames many times.
                std::fill(std::begin(rig.m_aHz), std::end(rig.m_aHz), 100000.0f);
                rig.m_Settings.m_eLoop = eMode;
                rig.m_Settings.m_iDensity = 10;
                rig.m_Settings.m_fRandomTime = 1.0f;
                rig.m_Settings.m_fStereoOffset = 1.0f;
                rig.Play(30);
                for (float f : rig.m_avOut[1])
                    REQUIRE(std::abs(f) <= 0.51f);
            }
}

// How loud a tone is in half a second; one that wanders or lies beside it is less so
static double ToneLevel(std::vector<float> const& v, size_t uFrom, double dHz)
{
    constexpr size_t kLength = 24000;
    double dSin = 0.0, dCos = 0.0;
    for (size_t i = 0; i < kLength; ++i) {
        const double d = 2.0 * 3.141592653589793 * double(i), dWindow = 1.0 - std::cos(d / double(kLength));
        dSin += dWindow * double(v[uFrom + i]) * std::sin(d * dHz / double(kRate));
        dCos += dWindow * double(v[uFrom + i]) * std::cos(d * dHz / double(kRate));
    }
    return 20.0 * std::log10(std::hypot(dSin, dCos) / double(kLength));
}

// Grains that overlap out of phase cancel a part of the tone, and how much would depend on the
// key. So each key is compared with the first one, at the frequency where its fundamental has to
// be.
TEST_CASE("Quasar grains: a plucked string is in tune and as loud on each key")
{
    constexpr double kHz = 110.0;
    // Eleven partials, each a little sharper than a whole multiple, as on a stiff string: the
    // eleventh by 0.6 percent. Higher ones fade sooner. So no shift between grains can line up all
    // the partials at once.
    const auto pluck = [](int i) {
        double d = 0.0;
        for (int h = 1; h < 12; ++h)
            d += std::sin(2.0 * 3.141592653589793 * kHz * h * std::sqrt(1.0 + 0.0001 * h * h) * i / double(kRate)) / h *
                 std::exp(-(0.5 + 0.2 * h) * i / double(kRate));
        return 0.5 * d;
    };
    const AudioFile file = Sample(144000, { pluck });
    const struct
    {
        char m_aWhat[40];
        int m_iTaps;
        // m_fSteady is how many dB a key may differ from key 0. Three places at once meet in
        // changing phases, so that case gets more room.
        float m_fSpacing, m_fSpeed, m_fRandomTime, m_fSteady;
    } aCases[] = {
        { "as it comes", 1, 1.0f, 1.0f, 0.03f, 1.5f },
        { "at half speed", 1, 1.0f, 0.5f, 0.03f, 1.5f },
        { "held", 1, 1.0f, 0.0f, 0.03f, 1.5f },
        { "by whole cycles", 1, 1.0f, 1.0f, 0.1f, 1.5f },
        { "at three places", 3, 0.1f, 1.0f, 0.03f, 3.0f },
    };
    for (const auto& c : aCases) {
        double dFirst = 0.0;
        // Key 0 has to come first, because it sets dFirst for the others.
        for (int iKey : { 0, -24, -11, -1, 2, 13, 24 }) {
            CAPTURE(c.m_aWhat);
            CAPTURE(iKey);
            const double dRatio = std::exp2(iKey / 12.0);
            CloudRig rig(file);
            std::fill(std::begin(rig.m_aHz), std::end(rig.m_aHz), float(440.0 * dRatio));
            rig.FollowWave();
            rig.m_Settings.m_iTaps = c.m_iTaps;
            rig.m_Settings.m_fTapSpacing = c.m_fSpacing;
            rig.m_Settings.m_fRandomTime = c.m_fRandomTime;
            rig.m_fSpeed = c.m_fSpeed;
            rig.Play(600);
            // Skips the first 9600 frames, where the note begins. Of the 38400 frames played,
            // 33600 are then left for the 24000 that are measured.
            const double dLevel = ToneLevel(rig.m_avOut[0], 9600, kHz * dRatio);
            if (iKey == 0)
                dFirst = dLevel;
            CHECK(std::abs(dLevel - dFirst) < double(c.m_fSteady));
        }
    }
}

TEST_CASE("Quasar grains: a hit is heard once, when its place is reached, in a tone and in silence")
{
    // doctest runs the body again for different subcases. These first values hold in a run that
    // enters no subcase which changes them, so they must be set before the subcases.
    double dTone = 0.5;
    SUBCASE("tone") {}
    SUBCASE("silence") { dTone = 0.0; }
    int iHit = 48000;
    SUBCASE("far behind the start") {}
    // 7200 frames are 0.15 s. An octave up, a grain of 5568 frames reads 11136 of the recording,
    // so the very first one would reach the hit long before the place does.
    SUBCASE("within the first grain of a high note") { iHit = 7200; }
    // One millisecond that flips between 0.8 and -0.8 with each frame. Its steps are hundreds of
    // times those of the slow tone, so steps tell the hit from the tone.
    const auto struck = [&](int i) { return i >= iHit && i < iHit + 48 ? (i % 2 ? 0.8 : -0.8) : 0.0; };
    const AudioFile file = Sample(96000, { [&](int i) { return dTone * std::sin(0.006 * i) + struck(i); } });
    for (double dRatio : { 0.5, 0.97, 1.0, 1.06, 2.0 }) {
        CAPTURE(dRatio);
        CloudRig rig(file);
        std::fill(std::begin(rig.m_aHz), std::end(rig.m_aHz), float(440.0 * dRatio));
        rig.FollowWave();
        rig.m_Settings.m_fRandomTime = 0.03f;
        rig.Play(1200);
        std::vector<float> const& v = rig.m_avOut[0];
        int iFirst = 0, iLast = 0;
        for (int i = 1; i < int(v.size()); ++i)
            if (std::abs(v[size_t(i)] - v[size_t(i - 1)]) > 0.03f) {
                iFirst = iFirst ? iFirst : i;
                iLast = i;
            }
        CHECK(std::abs(iFirst - iHit) < 150);
        CHECK(iLast - iFirst < 150);
    }
}

// The place runs forwards, backwards and round loops, and the time of each hit follows from that
// path. Outside of short spans around these times all must be silent.
TEST_CASE("Quasar grains: drums are struck once and in time, wherever their place comes from")
{
    const auto drums = [](int i) { // at starts of the pieces in which hits are looked for
        double d = 0.0;
        for (int iHit : { 3893, 27940, 51014, 75895 })
            d += i >= iHit && i < iHit + 48 ? (i / 8 % 2 ? 0.8 : -0.8) : 0.0;
        return d;
    };
    const AudioFile file = Sample(96000, { drums });
    const struct
    {
        char m_aWhat[40];
        int m_iFrom;
        float m_fSpeed;
        int m_iLoopStart, m_iLoopEnd;
        // Frames of the output, not of the recording. Going back from 80000, the hit at 75895
        // comes after 80000 - 75895 = 4105 frames. In the last case the first one comes after
        // 27940 - 25600 = 2340, and then again every 24000.
        int m_aHits[4];
    } aCases[] = {
        { "behind a silence", 0, 1.0f, 0, 0, { 3893, 27940, 51014, 75895 } },
        { "back", 80000, -1.0f, 0, 0, { 4105, 28986, 52060, 76107 } },
        { "a loop from a hit on", 27940, 1.0f, 27940, 50340, { 0, 22400, 44800, 67200 } },
        { "a loop that begins before one", 25600, 1.0f, 25600, 49600, { 2340, 26340, 50340, 74340 } },
    };
    for (const auto& c : aCases)
        for (double dRatio : { 0.5, 0.94, 1.0, 1.5, 2.0 }) {
            CAPTURE(c.m_aWhat);
            CAPTURE(dRatio);
            CloudRig rig(file);
            std::fill(std::begin(rig.m_aHz), std::end(rig.m_aHz), float(440.0 * dRatio));
            rig.m_fSpeed = c.m_fSpeed;
            rig.m_Settings.m_fEnd = float(c.m_iFrom) / kRate;
            rig.m_Settings.m_Loop = { float(c.m_iLoopStart) / kRate, float(c.m_iLoopEnd) / kRate };
            // Set here for the place that goes back, and elsewhere in these tests where a handle,
            // an LFO or a lane moves or holds the place.
            rig.m_Settings.m_bLed = c.m_fSpeed < 0.0f;
            rig.FollowWave();
            rig.m_Settings.m_fRandomTime = 0.03f;
            rig.Play(1250);
            std::vector<float> const& v = rig.m_avOut[0];
            for (int i = 1; i < int(v.size()); ++i) {
                // From 149 frames before the hit to 249 behind it, as the 48 frames last 96 at
                // half pitch.
                const bool bHit = std::any_of(std::begin(c.m_aHits), std::end(c.m_aHits),
                                              [&](int iHit) { return std::abs(i - iHit - 50) < 200; });
                if (!bHit)
                    REQUIRE(std::abs(v[size_t(i)]) < 0.01f);
            }
            for (int iHit : c.m_aHits) {
                CAPTURE(iHit);
                // A hit at 0 has nothing before it, so the span is cut at the start of the output.
                const auto it = v.begin() + std::max(iHit - 150, 0);
                CHECK(*std::max_element(it, it + 400) > 0.15f); // of 0.2
            }
        }
}

// Two recordings that differ only from frame 48240 on, which is 5 ms behind the loop's end, must
// sound the same to the last bit. Grains an octave up read far enough ahead to meet the
// difference.
TEST_CASE("Quasar grains: what lies behind a loop's end doesn't move the hit that comes round it")
{
    std::vector<float> avOut[2];
    for (const bool bMore : { false, true }) { // the loop's one hit comes 30 ms behind its start
        AudioFile file = Sample(96000, { [=](int i) {
                                    const int iHit = bMore && i >= 48240 ? 48240 : 25440;
                                    return i < iHit ? 0.0 : std::exp(-(i - iHit) / 600.0) * std::sin(0.9 * (i - iHit));
                                } });
        file.setLoopStartSample(24000);
        file.setLoopEndSample(48000);
        CloudRig rig(file);
        std::fill(std::begin(rig.m_aHz), std::end(rig.m_aHz), 880.0f);
        rig.m_Settings.m_eLoop = kLoopContinuous;
        rig.m_Settings.m_Loop = { 0.5f, 1.0f };
        rig.m_Settings.m_bFollowWave = true;
        rig.m_Settings.m_iDensity = 5;
        // From 0.96 s it takes 1920 frames to the loop's end and 1440 more to the hit, so it is
        // heard at about 3360 of the 6400 frames.
        rig.m_Settings.m_fEnd = 0.96f; // where the note begins
        rig.Play(100);
        avOut[bMore] = rig.m_avOut[0];
    }
    // Two silent outputs would be equal as well, so first make sure that the hit is there.
    CHECK(*std::max_element(avOut[0].begin(), avOut[0].end()) > 0.1f);
    CHECK(avOut[0] == avOut[1]);
}

TEST_CASE("Quasar grains: a place that goes back strikes clipped drums, too")
{
    constexpr int kHit = 27940;
    const auto drum = [](int i) { // whose first wave is no louder than those behind it
        const double dTime = double(i - kHit) / double(kRate);
        // The factor 2 keeps the first waves, for about 23 ms, cut at the same 0.8. So the loudest
        // frame alone doesn't tell where the drum begins.
        return i < kHit ? 0.0 : std::clamp(2.0 * std::exp(-40.0 * dTime) * std::cos(1500.0 * dTime), -0.8, 0.8);
    };
    const AudioFile file = Sample(96000, { drum });
    CloudRig rig(file);
    rig.m_fSpeed = -1.0f;
    rig.m_Settings.m_fEnd = float(kHit + 24000) / kRate;
    rig.m_Settings.m_bLed = true;
    rig.FollowWave();
    rig.Play(500);
    // The place starts 24000 frames behind the hit and goes back at the recorded speed. For 45 ms
    // before it arrives there must be almost nothing, and the strike has to come within 5 ms
    // before and 10 ms after.
    const auto it = rig.m_avOut[0].begin() + 24000; // when the place comes to the hit
    CHECK(std::abs(*std::max_element(it - 2400, it - 240)) < 0.02f);
    CHECK(*std::max_element(it - 240, it + 480) > 0.15f);
}

TEST_CASE("Quasar grains: a place that a handle holds before a hit isn't silent")
{
    const auto drums = [](int i) { // a bright one, and one that swells, so that it is found a little late
        const double dTime = double(i - 47955) / double(kRate);
        // The first term sounds only in the first 10 ms. The second rises for 4 ms up to the
        // falling curve exp(), which is above 1 before the drum, so the limits of clamp stay in
        // order there, too.
        return i < 480 ? (i % 2 ? 0.6 : -0.6) : std::clamp(dTime / 0.004, 0.0, std::exp(-18.0 * dTime)) * Sine(2 * i);
    };
    const AudioFile beep = Sample(96000, { [](int i) { return i >= 48000 && i < 48480 ? Sine(i) : 0.0; } });
    const AudioFile soft = Sample(96000, { drums });
    const struct
    {
        AudioFile const& m_File;
        // Seconds. 0.95 and 0.93 lie before the sound, but a grain of 0.116 s reaches it; 1.0 lies
        // 45 frames behind the soft drum's first frame.
        float m_fPlace;
    } aCases[] = { { beep, 0.95f }, { soft, 1.0f }, { soft, 0.93f } };
    for (const auto& c : aCases) {
        CAPTURE(c.m_fPlace);
        CloudRig rig(c.m_File);
        rig.m_fSpeed = 0.0f;
        rig.m_Settings.m_fEnd = c.m_fPlace;
        rig.m_Settings.m_bLed = true;
        rig.FollowWave();
        rig.Play(600);
        std::vector<float> const& v = rig.m_avOut[0];
        // Each tenth of a second has to have sound. If grains that would reach the hit were just
        // left out, the held place would fall silent.
        for (auto it = v.begin(); v.end() - it >= 4800; it += 4800)
            CHECK(*std::max_element(it, it + 4800) > 0.03f);
    }
}

// The rest is a very faint tone with noise, thousands of times softer than the drum. From 0.91 s a
// grain reaches over the drum at 1.0 s, so a trace of it would drown the rest.
TEST_CASE("Quasar grains: a place that is held in a rest before a drum sounds evenly")
{
    VXRandomnessSource noise("test", 1, true);
    const auto rest = [&](int i) {
        return 3e-4 * std::exp(-i / 48000.0) * Sine(i / 3) + 3e-5 * double(noise.Bipolar());
    };
    const auto drum = [](int i) { return i < 0 ? 0.0 : std::exp(-i / 4800.0) * Sine(i); };
    const AudioFile file = Sample(96000, { [&](int i) { return rest(i) + drum(i - 48000); } });
    CloudRig rig(file);
    rig.m_fSpeed = 0.0f;
    rig.m_Settings.m_fEnd = 0.91f;
    rig.m_Settings.m_bLed = true;
    rig.FollowWave();
    rig.Play(1500);
    std::vector<double> vLevels;
    // Sums of squares over 50 ms, not means; since all spans are equally long, their ratio is the
    // same. The first 0.2 s are skipped.
    for (auto it = rig.m_avOut[0].begin() + 9600; rig.m_avOut[0].end() - it >= 2400; it += 2400)
        vLevels.push_back(std::sqrt(std::inner_product(it, it + 2400, it, 0.0)));
    const auto [itLeast, itMost] = std::minmax_element(vLevels.begin(), vLevels.end());
    CHECK(*itLeast > 0.7 * *itMost);
}

// The place is held 4 ms before the attack, with no recording in front of it. Random time moves
// grains about, and they must still add up to an even tone, within a tenth over 30 ms.
TEST_CASE("Quasar grains: a plucked note that is held at the recording's start sounds evenly")
{
    const auto note = [](int i) { return i < 192 ? 0.0 : std::exp(-(i - 192) / 9600.0) * Sine(i - 192); };
    const AudioFile file = Sample(96000, { note }); // cut 4 ms before its attack
    CloudRig rig(file);
    rig.m_fSpeed = 0.0f;
    rig.m_Settings.m_fRandomTime = 0.03f;
    rig.FollowWave();
    rig.Play(1500);
    std::vector<double> vLevels;
    for (auto it = rig.m_avOut[0].begin() + 9600; rig.m_avOut[0].end() - it >= 1440; it += 1440)
        vLevels.push_back(std::sqrt(std::inner_product(it, it + 1440, it, 0.0)));
    const auto [itLeast, itMost] = std::minmax_element(vLevels.begin(), vLevels.end());
    CHECK(*itLeast > 0.9 * *itMost);
}

// Each second of the recording has its own pitch, so the pitches heard tell which places were
// read. On a fast way from the first to the last note, those between must not be heard.
TEST_CASE("Quasar grains: a place that leaps plays what was there and what is there, and nothing else")
{
    constexpr double kNotes[] = { 400.0, 600.0, 800.0, 1000.0 }; // one each second
    const auto record = [&](double dLength) {
        return Sample(192000, { [&](int i) {
                          const double dTime = double(i % 48000) / double(kRate), dGain = std::exp(-1.5 * dTime);
                          return dTime < dLength ? dGain * std::sin(2.0 * 3.141592653589793 * kNotes[i / 48000] * dTime)
                                                 : 0.0;
                      } });
    };
    const AudioFile tones = record(1.0), beeps = record(0.12);
    const struct
    {
        char m_aWhat[40];
        AudioFile const& m_File;
        // The whole part of a place is the number of its note: 1.44 s is in note 1, the tone of
        // 600 Hz.
        float m_fFrom, m_fTo; // seconds
        int m_iBlocks;        // in which it goes there
        int m_iBefore = 160;  // blocks
    } aCases[] = {
        { "a click", tones, 0.2f, 1.44f, 12 },
        { "a click over two notes", tones, 0.2f, 3.2f, 12 },
        { "a click just before the note begins", beeps, 0.8f, 3.02f, 12, 0 },
        { "a click to shortly before a note", tones, 0.7f, 0.86f, 12 },
        { "it stops, and is where its handle is", beeps, 1.5f, 0.98f, 1 },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        CloudRig rig(c.m_File);
        rig.m_fSpeed = 0.0f;
        rig.m_Settings.m_fEnd = c.m_fFrom;
        rig.m_Settings.m_bLed = true;
        rig.FollowWave();
        rig.Play(c.m_iBefore);
        // The speed that brings the place there in just these blocks. From 0.2 to 1.44 s in 12
        // blocks, or 16 ms, it is 77.5 times the recorded one.
        rig.m_fSpeed = (c.m_fTo - c.m_fFrom) * kRate / float(c.m_iBlocks * kQuasarBlock);
        rig.Play(c.m_iBlocks);
        rig.m_fSpeed = 0.0f;
        rig.Play(450);
        std::vector<float> const& v = rig.m_avOut[0];
        for (int iFrom = 0; iFrom + 4800 <= int(v.size()); iFrom += 1200) {
            CAPTURE(iFrom);
            // A little is added because a place just before a note plays that note: 0.98 gives 1
            // and 3.02 stays 3.
            const int iThere = int(c.m_fTo + 0.05f);
            for (int k = 0; k < 4; ++k) {
                double dSin = 0.0, dCos = 0.0;
                for (int i = 0; i < 4800; ++i) {
                    // A window of 0.1 s moves on by a quarter of itself. The notes have whole
                    // numbers of cycles in it, 40, 60, 80 and 100, so they don't leak into each
                    // other.
                    const double d = 2.0 * 3.141592653589793 * i;
                    const double dLevel = double(v[size_t(iFrom + i)]) * (1.0 - std::cos(d / 4800.0)) / 4800.0;
                    dSin += dLevel * std::sin(d * kNotes[k] / double(kRate));
                    dCos += dLevel * std::cos(d * kNotes[k] / double(kRate));
                }
                const double dLevel = std::hypot(dSin, dCos);
                // Notes of neither place are forbidden throughout. The note at the goal is
                // demanded once the way there and the change of grains are over, and the one at
                // the start is left unchecked, as it may still ring.
                if (k != int(c.m_fFrom) && k != iThere)
                    CHECK(dLevel < 0.003);
                else if (k == iThere && iFrom > 18000)
                    CHECK(dLevel > 0.02);
            }
        }
    }
}

// Grains of 0.003 s are 144 frames long, so a change that waits for the next grain or drops the
// running ones leaves a hole. At 125 times the speed, 12 blocks lead 2 s ahead.
TEST_CASE("Quasar grains: a place that leaps leaves no gap between short grains")
{
    const AudioFile file = Sample(192000, { Sine });
    CloudRig rig(file);
    rig.FollowWave();
    rig.m_Settings.m_fSize = 0.003f;
    rig.m_Settings.m_fEnd = 0.5f;
    rig.m_Settings.m_bLed = true;
    for (float fSpeed : { 0.0f, 125.0f, 0.0f }) {
        rig.m_fSpeed = fSpeed;
        rig.Play(12);
    }
    std::vector<float> const& v = rig.m_avOut[0];
    // Spans of 96 frames are nearly one cycle of 100, so each has to have a crest even though the
    // phase is free.
    for (auto it = v.begin(); v.end() - it >= 96; it += 48)
        CHECK(*std::max_element(it, it + 96) > 0.1f); // of 0.25
}

// The place swings between 0.5 and 3.5 s, so it turns in the first and in the last tone. The two
// in the middle are only passed, at up to 150 times the recorded speed, and have to be heard as
// well.
TEST_CASE("Quasar grains: a fast LFO plays all that it passes, not only where it turns")
{
    const auto tones = [](int i) { return std::sin(2.0 * 3.141592653589793 * 400.0 * (1 + i / 48000) * i / kRate); };
    const AudioFile file = Sample(192000, { tones });
    CloudRig rig(file);
    rig.m_Settings.m_fEnd = 2.0f;
    rig.m_Settings.m_bLed = true;
    rig.FollowWave();
    for (int i = 1; i < 1500; ++i) {
        const float fPlace = 2.0f + 1.5f * std::sin(2.0f * 3.1415927f * 16.0f * float(i * kQuasarBlock) / kRate);
        // Play() moves on from m_fEnd, so this speed ends the block just at fPlace.
        rig.m_fSpeed = (fPlace - rig.m_Settings.m_fEnd) * kRate / float(kQuasarBlock);
        rig.Play(1);
    }
    for (double dHz : { 400.0, 800.0, 1200.0, 1600.0 })
        CHECK(ToneLevel(rig.m_avOut[0], 48000, dHz) > -50.0);
}

// Guessing where the place will be from its last quick move would choose wrong grains here. The
// first case gets to 0.872 s, from where a grain ends at 0.988, before the beep at 1.0 s. The
// second gets to 0.971 s, so a grain reaches the beep.
TEST_CASE("Quasar grains: a short click or a quick way there doesn't tell where a slow handle goes")
{
    const AudioFile file = Sample(96000, { [](int i) { return i >= 48000 && i < 52800 ? Sine(i) : 0.0; } });
    const struct
    {
        char m_aWhat[40];
        float m_fFrom, m_fFast; // seconds; the speed on the way there
        int m_iBlocks;          // of it
        float m_fSlow;          // the speed then
        bool m_bHeard;          // in the end: the beep begins within a grain
    } aCases[] = {
        { "clicked near a beep, and dragged", 0.6f, 14.0f, 12, 0.3f, false },
        { "back before a beep, and creeping", 1.6f, -1.0f, 487, 0.05f, true },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        CloudRig rig(file);
        rig.m_fSpeed = 0.0f;
        rig.m_Settings.m_fEnd = c.m_fFrom;
        rig.m_Settings.m_bLed = true;
        rig.FollowWave();
        rig.Play(150);
        rig.m_fSpeed = c.m_fFast;
        rig.Play(c.m_iBlocks);
        rig.m_fSpeed = c.m_fSlow;
        // The case that has to be heard gets 0.4 s for the creeping. The other one stops after
        // 0.16 s, before the place comes close enough to the beep.
        rig.Play(c.m_bHeard ? 300 : 120);
        std::vector<float> const& v = rig.m_avOut[0];
        // Compares being heard with being expected in one check, over the last tenth of a second.
        CHECK((*std::max_element(v.end() - 4800, v.end()) > 0.03f) == c.m_bHeard);
    }
}

// How many hits are heard, with rests of 10 ms between them
static int Strikes(std::vector<float> const& v)
{
    // Far enough before 0 that a hit in the very first frame counts as new. A sound that stays
    // above the threshold counts once, however long it is.
    int iStruck = 0, iLast = -2400;
    for (int i = 0; i < int(v.size()); ++i)
        if (std::abs(v[size_t(i)]) > 0.05f) {
            iStruck += i - iLast > 480;
            iLast = i;
        }
    return iStruck;
}

// In 16 blocks the place first jumps to the lane and then runs on by itself for 15 blocks, 20 ms
// ahead, while the lane moves by only 10.7 ms. So each jump after the first goes back, and a drum
// can be passed twice.
TEST_CASE("Quasar grains: where a lane pulls the place along in steps, each drum is struck once")
{
    const AudioFile file = Sample(96000, { [](int i) { return i % 12000 < 48 ? (i / 8 % 2 ? 0.8 : -0.8) : 0.0; } });
    CloudRig rig(file);
    rig.m_Settings.m_fEnd = 0.1f;
    rig.FollowWave();
    for (int i = 0; i < 100; ++i) { // between the steps it goes by itself
        const float fLane = 0.1f + 0.5f * float(16 * i * kQuasarBlock) / kRate;
        rig.m_fSpeed = (fLane - rig.m_Settings.m_fEnd) * kRate / float(kQuasarBlock);
        rig.m_Settings.m_bLed = true;
        rig.Play(1);
        rig.m_fSpeed = 1.0f;
        rig.m_Settings.m_bLed = false;
        rig.Play(15);
    }
    // The drums passed are those at 0.25, 0.5, 0.75 and 1.0 s.
    CHECK(Strikes(rig.m_avOut[0]) == 4); // from 0.1 to 1.17 s
}

// The loop is 60 blocks long, shorter than a grain, so the same drum comes round while grains of
// the last round still sound. 600 blocks are 10 rounds.
TEST_CASE("Quasar grains: a short loop strikes its drum each time round")
{
    const AudioFile file = Sample(96000, { [](int i) { return i % 12000 < 48 ? (i / 8 % 2 ? 0.8 : -0.8) : 0.0; } });
    CloudRig rig(file);
    rig.m_Settings.m_fEnd = 0.48f;
    rig.m_Settings.m_Loop = { 0.48f, 0.56f }; // with one at 0.5 s
    rig.FollowWave();
    rig.Play(600);
    CHECK(Strikes(rig.m_avOut[0]) == 10);
}

// Under the kicks lies a steady hiss. Grains that are cut or kept away before a kick would make it
// dip just there, so the last 50 ms before each kick are compared with the 50 ms before those.
TEST_CASE("Quasar grains: a cymbal is as loud until the next drum")
{
    const auto drums = [](int i) { // a kick each quarter of a second
        return 0.1 * std::sin(1e4 * i * i) + 0.8 * std::exp(-(i % 12000) / 960.0) * std::sin(i % 12000 / 80.0);
    };
    const AudioFile file = Sample(96000, { drums });
    CloudRig rig(file);
    rig.FollowWave();
    rig.m_Settings.m_fRandomTime = 0.03f;
    rig.Play(1500);
    const auto level = [&](int iFrom) {
        const auto it = rig.m_avOut[0].begin() + iFrom;
        return std::sqrt(std::inner_product(it, it + 2400, it, 0.0));
    };
    for (int i = 12000; i < 96000; i += 12000)
        CHECK(level(i - 2600) > 0.9 * level(i - 5000));
}

// At the seam two drums are near: the one at the loop's start and one right behind its end. Only
// the first belongs to the loop, even where the ends were set a little late.
TEST_CASE("Quasar grains: a loop plays the drum that it begins with, and not the one behind its end")
{
    const auto drums = [](int i) { // a low one, and half a second later a high one
        const int k = i % 24000;
        return 0.8 * std::exp(-k / 1440.0) * std::sin(2.0 * 3.141592653589793 * (i < 24000 ? 400 : 4000) * k / kRate);
    };
    const AudioFile file = Sample(96000, { drums });
    const struct
    {
        char m_aWhat[48];
        int m_iStart, m_iEnd; // frames
        bool m_bDrum;         // it begins with the low one
    } aCases[] = {
        { "from the recording's start", 0, 24000, true },
        { "from silence", 24000 - 192 * kQuasarBlock, 24000, false },
        { "from silence, its end set a little late", 24192 - 192 * kQuasarBlock, 24192, false },
        { "both ends set a little late", 336, 24336, true },
        { "a short one, begun a little behind its drum", 192, 192 + 150 * kQuasarBlock, true },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        CloudRig rig(file);
        rig.m_Settings.m_Loop = { float(c.m_iStart) / kRate, float(c.m_iEnd) / kRate };
        rig.m_Settings.m_fEnd = rig.m_Settings.m_Loop.m_fStart;
        rig.m_Settings.m_eLoop = kLoopStartEnd;
        rig.FollowWave();
        rig.Play(3000);
        std::vector<float> const& v = rig.m_avOut[0];
        const int iRound = c.m_iEnd - c.m_iStart;
        // Begins with the second round, so that each one measured has a seam before it. The first
        // 240 and the last 600 frames of a round are left out, as at the seam itself both drums
        // are close.
        for (int i = iRound; i + iRound < int(v.size()); i += iRound) {
            const std::vector<float> vHeard(v.begin() + i + 240, v.begin() + i + iRound - 600);
            CHECK((*std::max_element(vHeard.begin(), vHeard.end()) > 0.1f) == c.m_bDrum);
            // At a level of 0.2, 400 Hz rises by about 0.01 a frame and 4000 Hz by 0.1, so 0.02
            // tells them apart.
            CHECK(LargestStep(vHeard) < 0.02f); // high ones: 0.1
        }
    }
}

// After 600 blocks the place is at 1.05 s, behind the new end of 0.7. Play() then brings it to
// that end, and the next block starts from the loop's start.
TEST_CASE("Quasar grains: a loop whose end is drawn before the place goes on with its first drum")
{
    const auto drums = [](int i) { // each fourth of a second a higher one
        const int k = i % 12000;
        return 0.8 * std::exp(-k / 960.0) * std::sin(2.0 * 3.141592653589793 * 500.0 * (1 + i / 12000) * k / kRate);
    };
    const AudioFile file = Sample(96000, { drums });
    CloudRig rig(file);
    rig.m_Settings.m_Loop = { 0.25f, 1.5f };
    rig.m_Settings.m_fEnd = 0.25f;
    rig.FollowWave();
    rig.Play(600);
    rig.m_Settings.m_Loop.m_fEnd = 0.7f;
    // The place goes to that end in a block
    rig.m_fSpeed = (0.7f - rig.m_Settings.m_fEnd) * kRate / float(kQuasarBlock);
    rig.Play(1);
    rig.m_fSpeed = 1.0f;
    rig.Play(150);
    std::vector<float> const& v = rig.m_avOut[0];
    const std::vector<float> vHeard(v.begin() + 601 * kQuasarBlock, v.end());
    CHECK(*std::max_element(vHeard.begin(), vHeard.end()) > 0.1f);
    // The drum at 0.25 s has 1000 Hz, which gives 200 cycles in 0.2 s. The next one, with 1500,
    // would give 300.
    CHECK(std::abs(Cycles(vHeard) - 1000.0 * 0.2) < 10.0);
}

// Thirty rounds, so that a small drift between taps or an uneven pitch would show in time. With
// four taps on a loop of a second, a drum is due every 12000 frames.
TEST_CASE("Quasar grains: each tap strikes each drum on another key, too")
{
    const AudioFile file = Sample(48000, { [](int i) { return i < 480 ? (i / 8 % 2 ? 0.8 : -0.8) : 0.0; } });
    CloudRig rig(file);
    std::fill(std::begin(rig.m_aHz), std::end(rig.m_aHz), 587.3f);
    rig.m_Settings.m_Loop = { 0.0f, 1.0f };
    rig.m_Settings.m_eLoop = kLoopAll;
    rig.m_Settings.m_iTaps = 4;
    rig.FollowWave();
    rig.Play(30 * 750);
    std::vector<float> const& v = rig.m_avOut[0];
    for (int i = 30000; i + 12000 <= int(v.size()); i += 12000)                 // between two of them
        CHECK(*std::max_element(v.begin() + i, v.begin() + i + 12000) > 0.15f); // of 0.2
}

// The first tap never meets the drum at 1.75 s; the second begins its loop there. The last 10
// blocks are left out, so that a sixth strike at the next turn can't be counted.
TEST_CASE("Quasar grains: a tap whose loop passes the recording's end strikes its drum in each round")
{
    const AudioFile file =
        Sample(96000, { [](int i) { return i >= 84000 && i < 84480 ? (i / 8 % 2 ? 0.8 : -0.8) : 0.0; } });
    CloudRig rig(file);
    rig.m_Settings.m_fEnd = 0.75f;
    rig.m_Settings.m_Loop = { 0.75f, 1.25f }; // the other tap goes from 1.75 to 0.25 s
    rig.m_Settings.m_iTaps = 2;
    rig.FollowWave();
    rig.Play(5 * 375 - 10);
    CHECK(Strikes(rig.m_avOut[0]) == 5);
}

// Both taps meet equal drums at the same moment, one of them at frame 0, where no recording lies
// in front. The strike at the note's start is the measure for the later ones.
TEST_CASE("Quasar grains: at the recording's start, a tap's drum comes together with the same one of another tap")
{
    const AudioFile file = Sample(96000, { [](int i) {
                                      const int k = i % 48000;
                                      return k < 4800 ? 0.8 * std::sin(0.03 * k) * std::exp(-k / 800.0) : 0.0;
                                  } });
    CloudRig rig(file);
    rig.m_Settings.m_Loop = { 0.0f, 2.0f };
    rig.m_Settings.m_eLoop = kLoopAll;
    rig.m_Settings.m_iTaps = 2;
    rig.FollowWave();
    rig.Play(5 * 750);
    std::vector<float> const& v = rig.m_avOut[0];
    const auto struck = [&](int i) { return *std::max_element(v.begin() + i, v.begin() + i + 480); };
    for (int i = 48000; i < 5 * 48000; i += 48000)
        CHECK(std::abs(struck(i) / struck(0) - 1.0f) < 0.1f);
}

// The loop runs to 2.4 s in a recording of 2 s. Read round the end, its last 0.4 s would bring the
// drum from frame 0, and six strikes would be counted instead of three.
TEST_CASE("Quasar grains: where a loop goes on behind the recording, its first drum isn't heard")
{
    const AudioFile file = Sample(96000, { [](int i) { return i % 48000 < 480 ? (i / 8 % 2 ? 0.8 : -0.8) : 0.0; } });
    CloudRig rig(file);
    rig.m_Settings.m_fEnd = 0.9f;
    rig.m_Settings.m_Loop = { 0.9f, 2.4f }; // with the second one
    rig.m_Settings.m_eLoop = kLoopStartLength;
    rig.FollowWave();
    rig.Play(3 * 1125);
    CHECK(Strikes(rig.m_avOut[0]) == 3);
}

// With a spacing of 0 the four taps read the same place. At 48000 the tone changes and is struck,
// and grains that start there together would add up more than those spread in time.
TEST_CASE("Quasar grains: where taps play the same chord, it is struck as loud as it goes on")
{
    const auto tones = [](int i) {
        return 0.5 * std::sin(2.0 * 3.141592653589793 * (i < 48000 ? 480.0 : 640.0) * i / kRate);
    };
    const AudioFile file =
        Sample(96000, { [&](int i) { return tones(i) + (i >= 48000 && i < 48048 ? (i % 2 ? 0.4 : -0.4) : 0.0); } });
    CloudRig rig(file);
    rig.m_Settings.m_iTaps = 4;
    rig.m_Settings.m_fTapSpacing = 0.0f;
    rig.FollowWave();
    rig.Play(1200);
    std::vector<float> const& v = rig.m_avOut[0];
    // Starts 10 ms behind the strike, so that the click itself isn't measured.
    const float fStruck = *std::max_element(v.begin() + 48480, v.begin() + 49440);
    CHECK(std::abs(fStruck / *std::max_element(v.begin() + 60000, v.begin() + 70000) - 1.0f) < 0.1f);
}

// The first snare, the kick and the second snare take 12000 frames each. Levels fitted to how
// alike the taps are at the kick must not be carried over to the second snare.
TEST_CASE("Quasar grains: where taps play the same drums, a snare after a kick is as loud as before it")
{
    VXRandomnessSource random{ "snares", 1, true };
    const auto snare = [&](int i) {
        // Draws a number only within the snare, so each of the two gets its own noise.
        return i < 0 || i >= 12000 ? 0.0 : std::exp(-i / 4000.0) * double(random.Uniform() - 0.5f);
    };
    const AudioFile file = Sample(48000, { [&](int i) {
                                      const int iKick = i - 24000;
                                      const bool bKick = iKick >= 0 && iKick < 12000;
                                      return bKick ? std::sin(0.0065 * iKick) * std::exp(-iKick / 8000.0)
                                                   : snare(i - 12000) + snare(i - 36000);
                                  } });
    CloudRig rig(file);
    rig.m_Settings.m_iTaps = 4;
    rig.m_Settings.m_fTapSpacing = 0.0f;
    rig.FollowWave();
    rig.Play(1200);
    std::vector<float> const& v = rig.m_avOut[0];
    const auto struck = [&](int i) { return *std::max_element(v.begin() + i - 100, v.begin() + i + 480); };
    CHECK(std::abs(struck(36000) / struck(12000) - 1.0f) < 0.1f);
}

// Place and pitch change in the same block, so grains of the old pitch at the old place overlap
// with new ones. Each leap of 12 blocks at 125 times the speed goes 2 s forth, and the next one
// back.
TEST_CASE("Quasar grains: where place and pitch leap together, nothing clicks")
{
    const AudioFile file = Sample(192000, { Sine });
    CloudRig rig(file);
    rig.FollowWave();
    rig.m_Settings.m_fEnd = 0.5f;
    rig.m_Settings.m_bLed = true;
    for (int i = 0; i < 20; ++i) {
        std::fill(std::begin(rig.m_aHz), std::end(rig.m_aHz), i % 2 ? 220.0f : 880.0f);
        rig.m_fSpeed = i % 2 ? -125.0f : 125.0f;
        rig.Play(12);
        rig.m_fSpeed = 0.0f;
        rig.Play(150);
    }
    CHECK(LargestStep(rig.m_avOut[0]) < 0.04f); // the higher tone: 0.03
}

// At four times the speed a grain of 5568 frames reads 22272, far beyond the high drum at 6000. It
// is due 6000 frames after each turn, and the check ends 600 before that.
TEST_CASE("Quasar grains: two octaves up the second drum isn't heard beforehand where the loop begins anew")
{
    const auto drums = [](int i) { // a low one, and a high one
        const int k = i % 6000;
        return i < 12000 ? 0.8 * std::exp(-k / 384.0) *
                               std::sin(2.0 * 3.141592653589793 * (i < 6000 ? 200 : 3000) * k / kRate)
                         : 0.0;
    };
    const AudioFile file = Sample(48000, { drums });
    CloudRig rig(file);
    std::fill(std::begin(rig.m_aHz), std::end(rig.m_aHz), 1760.0f);
    rig.m_Settings.m_Loop = { 0.0f, 1.0f };
    rig.m_Settings.m_eLoop = kLoopAll;
    rig.FollowWave();
    rig.Play(5 * 750);
    std::vector<float> const& v = rig.m_avOut[0];
    // The low drum steps by about 0.02 a frame two octaves up, and the high one by far more than
    // 0.05.
    for (int i = 48000; i < 5 * 48000; i += 48000)
        CHECK(LargestStep({ v.begin() + i, v.begin() + i + 5400 }) < 0.05f);
}

// Drums could be played by grains of their own that skip the random settings. Here they must move
// to the sides with random pan, and lose level with random time because their grains no longer
// fall together.
TEST_CASE("Quasar grains: drums are spread by random pan and random time, as all else is")
{
    const AudioFile file = Sample(96000, { [](int i) { return i % 12000 < 480 ? (i / 8 % 2 ? 0.8 : -0.8) : 0.0; } });
    const auto play = [&](float fPan, float fTime) { // the mean of what is loudest
        CloudRig rig(file);
        rig.m_Settings.m_Loop = { 0.0f, 2.0f };
        rig.m_Settings.m_eLoop = kLoopAll;
        rig.m_Settings.m_fRandomPan = fPan;
        rig.m_Settings.m_fRandomTime = fTime;
        rig.FollowWave();
        rig.Play(3000);
        ValuePair mean;
        // Each span has one drum in its middle, and from 6000 on there are 15 of them in 3000
        // blocks, hence the division by 15.
        for (int i = 6000; i + 12000 <= int(rig.m_avOut[0].size()); i += 12000) {
            const float fLeft = *std::max_element(&rig.m_avOut[0][size_t(i)], &rig.m_avOut[0][size_t(i) + 12000]),
                        fRight = *std::max_element(&rig.m_avOut[1][size_t(i)], &rig.m_avOut[1][size_t(i) + 12000]);
            mean.m_fStart += fLeft / 15.0f;                  // the level
            mean.m_fEnd += std::abs(fLeft - fRight) / 15.0f; // how far it is at a side
        }
        return mean;
    };
    CHECK(play(0.0f, 0.0f).m_fEnd == 0.0f);
    CHECK(play(1.0f, 0.0f).m_fEnd > 0.05f);
    CHECK(play(0.0f, 1.0f).m_fStart < 0.7f * play(0.0f, 0.0f).m_fStart);
}

// At a lower speed a grain reads more than the place passes in its time, so the next hit could
// sound too early and the last one again.
TEST_CASE(
    "Quasar grains: where the place goes slower than recorded, hits are in time, and nothing is struck between them")
{
    for (int iGap : { 6000, 5100 }) { // a little longer than a grain, and shorter
        VXRandomnessSource noise("test", 1, true);
        double dLast = 0.0;
        const auto hats = [&](int i) {
            // The difference of two neighbouring values makes the noise bright. dLast carries over
            // from frame to frame, so the frames have to be made in order.
            const double dNoise = double(noise.Bipolar()), d = dNoise - std::exchange(dLast, dNoise);
            return 0.5 * std::exp(-(i % iGap) / 1440.0) * d;
        };
        const AudioFile file = Sample(192000, { hats });
        for (float fSpeed : { 0.35f, 0.5f, 0.7f }) {
            CAPTURE(iGap);
            CAPTURE(fSpeed);
            CloudRig rig(file);
            rig.m_fSpeed = fSpeed;
            rig.FollowWave();
            rig.m_Settings.m_fRandomTime = 0.03f;
            rig.Play(2000);
            const auto loudest = [&](int iHit, double dFrom, double dTo) { // frames of the recording behind it
                const auto at = [&](double d) {
                    // A frame of the recording is heard at itself divided by the speed: hit 1 with
                    // a gap of 6000 at half speed comes at 12000.
                    return rig.m_avOut[0].begin() + int((iGap * iHit + d) / double(fSpeed));
                };
                return *std::max_element(at(dFrom), at(dTo));
            };
            // Hit 0 is left out, since the spans before it would begin before the output. The last
            // span ends at 41500 / 0.35, about 118571, within the 128000 frames played.
            for (int iHit = 1; iHit < 7; ++iHit) {
                const float fHit = loudest(iHit, -200, 500);
                CHECK(loudest(iHit, 1500, iGap - 500) < 0.3f * fHit);
                CHECK(loudest(iHit, -1500, -130) < 0.3f * fHit); // nor too early
            }
        }
    }
}

// The place goes from 0.5 s to the end and back again. Near the end grains read beyond it, and if
// they went round to frame 0 there, the drum would be heard.
TEST_CASE("Quasar grains: a place that turns at the recording's end doesn't strike the drum at its start")
{
    const AudioFile file = Sample(48000, { [](int i) { return i < 480 ? (i / 8 % 2 ? 0.8 : -0.8) : 0.0; } });
    CloudRig rig(file);
    rig.FollowWave();
    rig.m_Settings.m_eLoop = kLoopForwardBack;
    rig.m_Settings.m_fEnd = 0.5f;
    for (float fSpeed : { 1.0f, -1.0f }) {
        rig.m_fSpeed = fSpeed;
        rig.Play(375);
    }
    CHECK(Strikes(rig.m_avOut[0]) == 0);
}

// Noise and tones in files of 1 s, 0.1 s and 10 ms, the last two shorter than a grain. The turn
// comes every 750, 75 and 7 blocks, as 480 / 64 is cut to 7.
TEST_CASE("Quasar grains: where the place turns at the recording's end, all goes on as loud")
{
    VXRandomnessSource random("test", 1, true);
    const auto noise = [&](int) { return 0.5 * double(random.Bipolar()); };
    const AudioFile aFiles[] = { Sample(48000, { noise }), Sample(4800, { Sine }), Sample(480, { Sine }) };
    for (const AudioFile& file : aFiles) {
        const int iBlocks = int(file.numFrames()) / kQuasarBlock;
        CAPTURE(iBlocks);
        CloudRig rig(file);
        rig.FollowWave();
        rig.m_Settings.m_eLoop = kLoopForwardBack;
        for (int i = 0; i < 1500 / iBlocks; ++i) {
            rig.m_fSpeed = i % 2 ? -1.0f : 1.0f;
            rig.Play(iBlocks);
        }
        const double dLevel = rig.Level();
        std::vector<float> const& v = rig.m_avOut[0];
        // 5760 frames are a little more than one grain. After that each 20 ms has to stay between
        // 0.6 and 1.5 times the mean level.
        for (auto it = v.begin() + 5760; v.end() - it >= 960; it += 960) { // a note's start is louder
            const double dThere = std::sqrt(std::inner_product(it, it + 960, it, 0.0) / 960.0);
            CHECK(dThere > 0.6 * dLevel);
            CHECK(dThere < 1.5 * dLevel);
        }
    }
}

// The loop ends at 47040, 960 frames before the hit. Grains near the end would reach it, and
// shortening or dropping them must not leave a dip in the steady tone.
TEST_CASE("Quasar grains: a loop that ends shortly before a hit is as loud behind its turn")
{
    const AudioFile file =
        Sample(96000, { [](int i) { return 0.5 * Sine(i) + (i % 48000 < 48 ? (i % 2 ? 0.4 : -0.4) : 0.0); } });
    CloudRig rig(file);
    rig.m_Settings.m_fEnd = 0.5f;
    rig.m_Settings.m_Loop = { 0.5f, 0.98f };
    rig.FollowWave();
    rig.Play(1500);
    std::vector<float> const& v = rig.m_avOut[0];
    for (auto it = v.begin(); v.end() - it >= 960; it += 960)
        CHECK(*std::max_element(it, it + 960) > 0.11f); // of 0.125
}

// Held at 1.95 s, a place has the next consonant 2400 frames ahead, within a grain. At -3 it runs
// over the consonants from behind, from 3.9 to 0.9 s.
TEST_CASE("Quasar grains: a vowel before or behind a consonant is as loud where a handle holds it or goes back")
{
    const auto speech = [](int i) { // a consonant each half a second, and a vowel that swells behind it
        const int k = i % 24000;
        return k < 480 ? (k % 2 ? 0.3 : -0.3)
                       : std::min(k / 6000.0, 1.0) * std::sin(2.0 * 3.141592653589793 * i / 99.4);
    };
    const AudioFile file = Sample(192000, { speech });
    for (float fSpeed : { 0.0f, -3.0f }) {
        CAPTURE(fSpeed);
        CloudRig rig(file);
        rig.m_fSpeed = fSpeed;
        rig.m_Settings.m_fEnd = fSpeed < 0.0f ? 3.9f : 1.95f;
        rig.m_Settings.m_bLed = true;
        rig.FollowWave();
        rig.Play(750);
        // A full tone of level 0.25 has 0.25 / sqrt(2), about 0.18.
        CHECK(rig.Level() > 0.15); // of 0.18
    }
}

// At twice the speed the loop of 0.256 s is 96 blocks long, so it goes round ten times. A fifth of
// it is silence, which is why even a perfect result stays below 0.18.
TEST_CASE("Quasar grains: a short loop plays the vowel behind a consonant, too")
{
    const auto speech = [](int i) { // silence, a consonant, and a vowel
        const int k = i - 24000;
        return k < 0 ? 0.0 : k < 480 ? (k % 2 ? 0.3 : -0.3) : std::min(k / 3000.0, 1.0) * Sine(i);
    };
    const AudioFile file = Sample(96000, { speech });
    CloudRig rig(file);
    std::fill(std::begin(rig.m_aHz), std::end(rig.m_aHz), 293.7f);
    rig.m_fSpeed = 2.0f;
    rig.m_Settings.m_fEnd = 0.45f;
    rig.m_Settings.m_Loop = { 0.45f, 0.45f + 0.256f };
    rig.FollowWave();
    rig.Play(960);
    CHECK(rig.Level() > 0.12); // of 0.15
}

// At a tenth of the speed the place gets just 3840 frames into a rise of 16000. All that time the
// sound grows, which must not be taken for a hit that is still to come.
TEST_CASE("Quasar grains: a pad that swells from its first frame on has no hole where it is played slowly")
{
    const auto pad = [](int i) {
        double d = 0.0;
        for (double dHz : { 130.8, 164.8, 196.0, 246.9 })
            for (double dTune : { 0.997, 1.0, 1.0035 })
                for (int h = 1; h < 6; ++h)
                    d +=
                        std::sin(2.0 * 3.141592653589793 * dHz * dTune * h * i / double(kRate) + dHz * dTune) / (h * h);
        return 0.08 * std::min(i / 16000.0, 1.0) * d;
    };
    const AudioFile file = Sample(192000, { pad });
    CloudRig rig(file);
    rig.m_fSpeed = 0.1f;
    rig.FollowWave();
    rig.Play(600);
    std::vector<float> const& v = rig.m_avOut[0];
    for (auto it = v.begin(); v.end() - it >= 2400; it += 2400)
        CHECK(*std::max_element(it, it + 2400) > 0.005f);
}

// Repeating one piece of noise in each grain gives a buzz. The output is compared with itself one
// grain earlier: if grains were alike, dAlike would come near dEnergy.
TEST_CASE("Quasar grains: noise before a hit stays noise where it plays higher and slower")
{
    VXRandomnessSource noise("test", 1, true);
    const AudioFile file = Sample(
        96000,
        { [&](int i) { return i >= 48000 && i < 48048 ? (i % 2 ? 0.8 : -0.8) : 0.05 * double(noise.Bipolar()); } });
    CloudRig rig(file);
    std::fill(std::begin(rig.m_aHz), std::end(rig.m_aHz), 880.0f);
    rig.m_fSpeed = 0.5f;
    rig.FollowWave();
    rig.Play(1500);
    std::vector<float> const& v = rig.m_avOut[0];
    // A fifth of 5568 frames, cut to a whole one.
    constexpr int kSpacing = 1113; // of the grains
    double dAlike = 0.0, dEnergy = 0.0;
    // At half speed these are frames 39000 to 43000 of the recording, before the hit at 48000.
    for (size_t i = 78000; i < 86000; ++i) {
        dAlike += double(v[i] * v[i - kSpacing]);
        dEnergy += double(v[i] * v[i]);
    }
    // Silence would pass the next check for no good reason.
    CHECK(dEnergy > 0.0);
    CHECK(dAlike < 0.5 * dEnergy);
}

// The file's loop ends at 0.75 s and five taps are spread from 0.3 s on. The limit is all five at
// the drums' full 0.2 at once.
TEST_CASE("Quasar grains: where the place stands still, taps behind the end of a loop are no louder")
{
    AudioFile file = Sample(96000, { [](int i) { return i % 9600 < 48 ? (i % 2 ? 0.8 : -0.8) : 0.5 * Sine(i); } });
    file.setLoopStartSample(12000);
    file.setLoopEndSample(36000);
    CloudRig rig(file);
    rig.m_fSpeed = 0.0f;
    rig.m_Settings.m_fEnd = 0.3f;
    rig.m_Settings.m_eLoop = kLoopContinuous;
    rig.m_Settings.m_bFollowWave = true;
    rig.m_Settings.m_iDensity = rig.m_Settings.m_iTaps = 5;
    rig.Play(600);
    for (float f : rig.m_avOut[0])
        REQUIRE(std::abs(f) < 1.0f);
}

// Eight taps on noise have no common phase, so their powers add up, not their levels. Following
// the wave must not change this by more than 1.5 dB.
TEST_CASE("Quasar grains: taps without a wave in common add up as they do in older sounds")
{
    VXRandomnessSource noise("test", 1, true);
    const AudioFile file = Sample(192000, { [&](int) { return double(noise.Bipolar()); } });
    double aLevels[2];
    for (bool bFollowWave : { false, true }) {
        CloudRig rig(file);
        rig.m_Settings.m_bFollowWave = bFollowWave;
        rig.m_Settings.m_iDensity = 5;
        rig.m_Settings.m_iTaps = 8;
        rig.m_Settings.m_fRandomTime = 0.03f;
        rig.Play(1200);
        aLevels[bFollowWave] = 20.0 * std::log10(rig.Level());
    }
    CHECK(std::abs(aLevels[1] - aLevels[0]) < 1.5);
}

// One generator is a step ahead, so equal outputs prove that no random number reaches the sound.
// The noise comes from an unsigned product that wraps, and is scaled to -1 up to below 1.
TEST_CASE("Quasar grains: without random time a note sounds the same each time")
{
    uint32_t uNoise = 1;
    const AudioFile file =
        Sample(96000, { [&](int) { return double(int32_t(uNoise = uNoise * 1664525u + 1013904223u)) / 0x1p31; } });
    CloudRig first(file), second(file);
    second.m_Random.Next();
    for (CloudRig* pRig : { &first, &second }) {
        pRig->m_Settings.m_bFollowWave = true;
        pRig->m_Settings.m_iDensity = 5;
        pRig->Play(300);
    }
    CHECK(first.m_avOut[0] == second.m_avOut[0]);
}

// Each case sets up its own gesture on a fresh rig. Then the whole level and the softest 30 ms are
// compared with what the recording itself would give.
TEST_CASE("Quasar grains: however a recording is played, it is as loud as it is itself, and without holes")
{
    VXRandomnessSource noise("test", 1, true);
    const auto tick = [](int i) { return i >= 0 && i < 48 ? (i % 2 ? 0.5 : -0.5) : 0.0; };
    const auto drum = [](int i, double dLength) { return std::exp(-i / dLength) * Sine(i); };
    const AudioFile tone = Sample(96000, { [](int i) { return 0.5 * Sine(i); } });
    const AudioFile beep = Sample(96000, { [](int i) { return i / 480 == 100 ? 0.5 * Sine(i) : 0.0; } });
    const AudioFile hiss = Sample(96000, { [&](int) { return double(noise.Bipolar()); } });
    const AudioFile drums = Sample(96000, { [&](int i) { return 0.2 * Sine(i) + drum(i % 12000, 480.0); } });
    const AudioFile roll = Sample(96000, { [&](int i) { return drum(i % 4500, 2000.0); } });
    const AudioFile plucks = Sample(96000, { [&](int i) { return drum(i % 9000, 2000.0); } });
    const AudioFile lastTick = Sample(48000, { [&](int i) { return 0.5 * Sine(i) + tick(i - 44500); } });
    AudioFile looped = Sample(96000, { [&](int i) { return 0.5 * Sine(i) + tick(i % 9600); } });
    looped.setLoopStartSample(12000);
    looped.setLoopEndSample(36000);
    const struct
    {
        char m_aWhat[48];
        AudioFile const& m_File;
        // A sine of 0.5 is heard at 0.125, and its mean level is 0.088, or -21 dB. Two taps
        // without a common phase add 3 dB and eight of them 9.
        double m_dLevel; // dB, where it is played; the cloud halves it
        std::function<void(CloudRig&)> m_Play;
    } aCases[] = {
        { "an LFO of 16 Hz sweeps over drums", drums, -27.0,
          [](CloudRig& rig) {
              rig.m_Settings.m_bLed = true;
              rig.m_Settings.m_fEnd = 1.0f;
              for (int i = 1; i <= 750; ++i) {
                  const float fTo = 1.0f + 0.9f * std::sin(2.0f * 3.1415927f * 16.0f * float(i * kQuasarBlock) / kRate);
                  rig.m_fSpeed = (fTo - rig.m_Settings.m_fEnd) * kRate / float(kQuasarBlock);
                  rig.Play(1);
              }
          } },
        { "noise, by one grain at a time", hiss, -15.0,
          [](CloudRig& rig) {
              rig.m_Settings.m_iDensity = 1;
              rig.m_Settings.m_fSize = 0.02f;
              rig.Play(750);
          } },
        { "eight taps of one tone: 9 dB louder than one", tone, -12.0,
          [](CloudRig& rig) {
              rig.m_Settings.m_iTaps = 8;
              rig.Play(750);
          } },
        { "held between drums nearer than a grain", roll, -22.0,
          [](CloudRig& rig) {
              rig.m_fSpeed = 0.0f;
              rig.m_Settings.m_bLed = true;
              rig.m_Settings.m_fEnd = (8.0f * 4500.0f + 3000.0f) / kRate;
              rig.Play(750);
          } },
        { "held where a note is struck, before its hit", plucks, -25.0,
          [&](CloudRig& rig) {
              rig.m_fSpeed = 0.0f;
              rig.m_Settings.m_bLed = true;
              // Takes the place from the hits that the file found, so it lies 70 frames before the
              // fifth one wherever that was found exactly.
              rig.m_Settings.m_fEnd = float(plucks.getHits()[4] - 70) / kRate;
              rig.Play(750);
          } },
        { "one of two taps is behind the file's loop", looped, -18.0,
          [](CloudRig& rig) {
              rig.m_fSpeed = 0.25f;
              rig.m_Settings.m_fEnd = 0.3f;
              rig.m_Settings.m_eLoop = kLoopContinuous;
              rig.m_Settings.m_iTaps = 2;
              rig.Play(750);
          } },
        { "a loop of 8 ms, set by hand within a beep", beep, -21.0,
          [](CloudRig& rig) {
              // 384 frames are 6 blocks, so the rig meets the loop's end, and they lie wholly
              // within the beep of 480 frames.
              rig.m_Settings.m_Loop = { 48064.0f / kRate, 48448.0f / kRate };
              rig.m_Settings.m_fEnd = rig.m_Settings.m_Loop.m_fStart;
              rig.Play(750);
          } },
        { "one long grain, then a dense cloud", tone, -21.0,
          [](CloudRig& rig) {
              rig.m_Settings.m_iDensity = 1;
              rig.m_Settings.m_fSize = 0.23f;
              rig.Play(200);
              rig.m_Settings.m_iDensity = 10;
              rig.m_Settings.m_fSize = 0.05f;
              rig.Play(1200);
          } },
        { "the place turns shortly behind the last hit", lastTick, -21.0,
          [](CloudRig& rig) {
              // 1500 blocks at half speed pass one second, the whole file, so the place turns 3500
              // frames behind the tick at 44500.
              for (float fSpeed : { 0.5f, -0.5f, 0.5f, -0.5f }) {
                  rig.m_Settings.m_eLoop = kLoopForwardBack;
                  rig.m_fSpeed = fSpeed;
                  rig.Play(1500);
              }
          } },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        CloudRig rig(c.m_File);
        rig.FollowWave();
        c.m_Play(rig);
        const auto level = [](auto it, auto itEnd) {
            return 10.0 * std::log10(std::inner_product(it, itEnd, it, 0.0) / double(itEnd - it));
        };
        // The first quarter of a second, where the note starts, isn't measured.
        const auto it = rig.m_avOut[0].begin() + 12000, itEnd = rig.m_avOut[0].end();
        CHECK(std::abs(level(it, itEnd) - c.m_dLevel) < 2.0);
        // Starts at full level, above all that is expected. A silent span gives minus infinity and
        // fails the check.
        double dLeast = 0.0;
        for (auto i = it; itEnd - i >= 1440; i += 480)
            dLeast = std::min(dLeast, level(i, i + 1440));
        CHECK(dLeast > c.m_dLevel - 10.0);
    }
}

// A gain that is fixed when a grain starts would keep the drum as soft as the volume was then. So
// the volume must act on the sound itself, and its rise may not add steps of its own.
TEST_CASE("Quasar grains: a drum that comes while the volume rises is as loud as the volume gets")
{
    const AudioFile file =
        Sample(96000, { [](int i) { return i < 24000 ? 0.0 : std::exp(-(i - 24000) / 4000.0) * Sine(i - 24000); } });
    CloudRig open(file), rising(file);
    float aVolume[kQuasarBlockPoints];
    rising.m_Settings.m_pVolume = aVolume;
    for (CloudRig* pRig : { &open, &rising }) {
        pRig->FollowWave();
        for (int i = 0; i < 450; ++i) {
            // The drum is at block 375. The rise begins at block 369 and ends at 384, and point 4
            // of a block equals point 0 of the next, so the curve has no steps.
            for (int k = 0; k < kQuasarBlockPoints; ++k) // from 8 ms before the drum until 12 ms behind it
                aVolume[k] = std::clamp((float(i) + 0.25f * float(k) - 369.0f) / 15.0f, 0.0f, 1.0f);
            pRig->Play(1);
        }
    }
    const auto level = [](const CloudRig& rig) {
        // The volume is full from frame 24576 on, so both rigs are compared from 24600, while the
        // drum still sounds.
        return *std::max_element(rig.m_avOut[0].begin() + 24600, rig.m_avOut[0].end());
    };
    CHECK(std::abs(level(rising) / level(open) - 1.0f) < 0.01f);
    CHECK(LargestStep(rising.m_avOut[0]) <= LargestStep(open.m_avOut[0]));
}

// The cloud has to keep up with the place while nothing can be heard. After a short rest the
// result must even be the same to the last bit; after a long one, or with no open time before,
// equal loudness is enough.
TEST_CASE("Quasar grains: a drum on which a gate opens is as loud as without the gate")
{
    static constexpr float kClosed[kQuasarBlockPoints] = {};
    // 94 blocks are 6016 frames, a whole number, so the gate opens just where a drum begins. The
    // longest case takes 41 of the file's 60 beats.
    static constexpr int kBeat = 94; // blocks, 125 ms
    const auto drum = [](int i) { return std::exp(-(i % (kBeat * kQuasarBlock)) / 1500.0) * Sine(i); };
    const AudioFile file = Sample(60 * kBeat * kQuasarBlock, { drum });
    const struct
    {
        char m_aWhat[40];
        int m_iOpen, m_iClosed; // beats before the drum
        bool m_bSame;           // as if the gate had been open all the time
    } aCases[] = { { "closed since the note began", 0, 10, false },
                   { "closed for a beat", 10, 1, true },
                   { "closed for a bar", 10, 16, true },
                   { "closed for so long that the cloud rests", 10, 30, false } };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        CloudRig open(file), gated(file);
        for (CloudRig* pRig : { &open, &gated }) {
            pRig->FollowWave();
            pRig->Play(c.m_iOpen * kBeat);
            pRig->m_Settings.m_pVolume = pRig == &gated ? kClosed : kFull;
            pRig->Play(c.m_iClosed * kBeat);
            pRig->m_Settings.m_pVolume = kFull;
            // Throws away what was heard so far, so that Level() and the comparison see only the
            // beat after the gate opens. The cloud itself isn't reset.
            pRig->m_avOut[0].clear();
            pRig->Play(kBeat);
        }
        CHECK(gated.Level() / open.Level() == doctest::Approx(1.0).epsilon(0.01));
        CHECK((gated.m_avOut[0] == open.m_avOut[0]) == c.m_bSame);
    }
}
