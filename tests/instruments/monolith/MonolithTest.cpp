/*
 * Plays modelled strings through a TMonolithPlayer and judges the sound by measurement: pitch in
 * cents, peaks, bends of the waveform and the share of treble. A test sets its values, starts a
 * note and takes the frames that Play returns; each Play goes on where the last one ended, so what
 * is set between two calls acts on a sounding note. Tests of arbitrary sounds draw their settings
 * from a seed, which makes a failing case repeatable. Most other checks compare two sounds that
 * differ in one respect, so they need no stored reference.
 */
#include "MonolithPlayer.h"
#include "Tuning.h"
#include "platform/Random.h"
#include <doctest/doctest.h>
#include <random>

using namespace Monolith;

// The frequency of the fundamental, in cents from what it should be
static double CentsOff(const std::vector<float>& v, double dHz, double dFs)
{
    // Leaves out the first 0.1 seconds, where the blow disturbs the pitch, and passes the
    // frequency in cycles per frame. The sound has to reach well beyond that; the shortest one
    // passed in these tests has 0.4 seconds.
    const long lHop = long(0.1 * dFs);
    return CentsOff(v.data() + lHop, 2 * lHop, lHop, dHz / dFs);
}
// Equal temperament from key 69 at 440 Hz; key 60 gives 440 * 2^(-9/12), about 261.63 Hz.
static double Hertz(double dKey) { return 440.0 * std::exp2((dKey - 69.0) / 12.0); }

TEST_CASE("Modelled strings: in tune at every key and rate, in every render mode, and when bent")
{
    for (float fFs : { 44100.0f, 96000.0f })
        for (float fMode : { 0.0f, 1.0f, 2.0f })
            for (int iKey : { 24, 45, 69, 90, 108 }) {
                CAPTURE(fFs);
                CAPTURE(fMode);
                CAPTURE(iKey);
                TMonolithPlayer player(fFs);
                player.Set(kRenderMode, fMode);
                player.Midi(0xE0, 127, 127); // two semitones up
                player.Note(iKey);
                const std::vector<float> v = player.Play(long(0.5f * fFs))[0];
                // Silence has no pitch to measure, so the level is checked first.
                CHECK(Peak(v) > 0.02f);
                CHECK(std::abs(CentsOff(v, Hertz(iKey + 2), double(fFs))) < 1.0);
            }
}

// ---- Whatever is set

static void SetByChance(TMonolithPlayer& player, unsigned uSeed)
{
    // The sequence of mt19937 is fixed by the standard, and the plain remainders keep the values
    // independent of the library's distributions. Each draw shifts those behind it, so adding or
    // moving one changes the sounds of all seeds.
    std::mt19937 random(uSeed);
    const auto between = [&](float a, float b) { // the ends often
        // Two of six outcomes give an end of the range, where filters and losses are most extreme;
        // the others fall on a grid of a thousandth of the range.
        const unsigned u = unsigned(random()) % 6;
        return u == 0 ? a : u == 1 ? b : a + (b - a) * float(random() % 1001) / 1000.0f;
    };
    // The objects' parameters lie 12 apart. The first object is on in every sound, so something
    // excites the string, and each object draws only from its own range of types: 1 to 8, 1 to 14
    // and 9 to 14.
    for (long lObject = 0; lObject < 3; ++lObject) {
        player.Set(kObject1On + 12 * lObject, lObject == 0 || random() % 2 ? 1.0f : 0.0f);
        player.Set(kObject1Type + 12 * lObject, float(lObject == 0   ? 1 + random() % 8
                                                      : lObject == 1 ? 1 + random() % 14
                                                                     : 9 + random() % 6));
        player.Set(kObject1GateMode + 12 * lObject, float(random() % 3));
    }
    for (long k = 0; k < 22; ++k) {
        // True for 6, 7, 10, 11, 14, 15, 18 and 19, the values drawn from -1 to 1; the rest run
        // from 0 to 1.
        const bool bBothWays = (k >= 4 && k < 16 && k % 4 >= 2) || k == 18 || k == 19;
        player.SetAllPoints(k, between(bBothWays ? -1.0f : 0.0f, 1.0f));
    }
    player.Set(kResolution, between(1.0f, 300.0f));
    player.Set(kRenderMode, float(random() % 3));
    player.Set(kWaveShapeOn, float(random() % 2));
    player.Set(kFilterOn, float(random() % 2));
    player.Set(kFilterType, float(1 + random() % 5));
    player.Set(kAmpDecay, 10000.0f);
}

TEST_CASE("Modelled strings: a held note never runs away, whatever acts on the string")
{
    for (unsigned uSeed = 0; uSeed < 150; ++uSeed) {
        CAPTURE(uSeed);
        // The synth's own random numbers are seeded as well, or the same settings could sound
        // different from run to run.
        SeedPlatformRandom32(uSeed);
        TMonolithPlayer player(uSeed % 2 ? 48000.0f : 96000.0f);
        SetByChance(player, uSeed);
        // Has to come off, as a limiter would hide a string whose level grows.
        player.Set(kLimiterMode, 0.0f); // no limiter
        // Keys lie from 20 to 109 and velocities from 1 to 127. Seed 3 gives 111 % 90 = 21, thus
        // key 41, and velocity 34. As 37 and 90 share no factor, the keys repeat only after 90
        // seeds.
        player.Note(20 + int(uSeed * 37 % 90), 1 + int(uSeed * 11 % 127));
        CHECK(Peak(player.Play(12000)) < 100.0f);
        CHECK(player.m_Synth.GetNumVoicesInUse() == 1); // it would have been silenced
    }
}

TEST_CASE("Modelled strings: the same in blocks of any length")
{
    const auto play = [](unsigned uSeed, const std::vector<long>& vBlocks) {
        // Both runs of a seed must start from the same random state, otherwise they would differ
        // for reasons other than the blocks. Seed 0 keeps the default sound.
        SeedPlatformRandom32(uSeed);
        TMonolithPlayer player;
        if (uSeed > 0)
            SetByChance(player, uSeed);
        player.Set(kDelayOn, 1.0f);
        player.Set(kDelayFeedback, 50.0f);
        player.Set(kLfo1On1, 1.0f); // an LFO on the pickups
        player.Set(kLfo1Target1, 28.0f);
        player.Set(kLfo1Amount1, 0.3f);
        player.Set(kLfo1Rate, 7.0f);
        const struct
        {
            long m_lFrame;
            int m_iStatus, m_iData1, m_iData2;
        } aEvents[] = {
            { 10, 0x90, 40, 100 },  { 2001, 0x90, 64, 80 }, { 2003, 0x90, 67, 90 }, { 4777, 0x80, 40, 0 },
            { 6000, 0xE0, 0, 100 }, { 7001, 0xB0, 1, 100 }, { 8001, 0x80, 64, 0 },
        };
        std::vector<float> v;
        auto pEvent = std::begin(aEvents);
        for (size_t b = 0; v.size() < 12000; ++b) {
            const long n = std::min(vBlocks[b % vBlocks.size()], 12000 - long(v.size()));
            // Sends the events that fall into the coming block, with their offset from its start.
            // Frame 2001 has offset 465 in the block from 1536 when blocks have 512 frames, and 55
            // in the one from 1946 with the odd lengths. The list must stay sorted by frame, since
            // the loop stops at the first event that lies later.
            for (; pEvent != std::end(aEvents) && pEvent->m_lFrame < player.m_lPosition + n; ++pEvent)
                player.Midi(pEvent->m_iStatus, pEvent->m_iData1, pEvent->m_iData2,
                            pEvent->m_lFrame - player.m_lPosition);
            const TSound sound = player.Play(n, n);
            v.insert(v.end(), sound[0].begin(), sound[0].end());
        }
        return v;
    };
    for (unsigned uSeed = 0; uSeed < 12; ++uSeed) {
        CAPTURE(uSeed);
        const std::vector<float> v = play(uSeed, { 512 }), vOdd = play(uSeed, { 32, 64, 441, 1, 100 });
        // The tolerance grows with the peak for loud sounds but isn't less than 1e-5 for quiet
        // ones.
        CHECK(Largest(0, v.size(), [&](size_t i) { return v[i] - vOdd[i]; }) < 1e-5f * std::max(1.0f, Peak(v)));
    }
}

// ---- Without clicks

TEST_CASE("Modelled strings: nothing that is switched while notes sound clicks")
{
    const struct
    {
        char m_aWhat[32];
        // Each change is made on a sounding note, and the 4800 frames after it are examined. What
        // a change plays itself is thrown away, so with a Play inside, only the step behind it is
        // judged. The first case changes nothing and shows that the string alone stays below the
        // limit.
        void (*m_pChange)(TMonolithPlayer&);
    } aCases[] = {
        { "nothing", [](TMonolithPlayer&) {} },
        { "a voice is taken away", [](TMonolithPlayer& p) { p.Note(36, 1); } },
        { "render mode", [](TMonolithPlayer& p) { p.Set(kRenderMode, 2.0f); } },
        { "delay on, and its first echo",
          [](TMonolithPlayer& p) {
              p.Set(kDelayBaseTime, 50.0f);
              p.Set(kDelayOn, 1.0f);
          } },
        { "wave shape",
          [](TMonolithPlayer& p) {
              p.SetAllPoints(kMorphWaveShapeInScale, 0.5f);
              p.Set(kWaveShapeOn, 1.0f);
              p.Play(4800);
              p.Set(kWaveShapeType, 2.0f);
          } },
        { "filter on", [](TMonolithPlayer& p) { p.Set(kFilterOn, 1.0f); } },
        { "velocity's target",
          [](TMonolithPlayer& p) {
              p.Set(kVeloOn1, 1.0f);
              p.Set(kVeloAmount1, 0.6f);
              p.Set(kVeloTarget1, 25.0f); // a pickup's place
              p.Play(4800);
              p.Set(kVeloTarget1, 26.0f);
          } },
        { "a corner of the morph",
          [](TMonolithPlayer& p) {
              // The pad goes to the corner of point 1 first, so that the edit of this point is
              // heard at full weight.
              p.Set(kMorphX, -1.0f);
              p.Set(kMorphY, 1.0f);
              p.Play(4800);
              p.Set(MorphParam(1, kMorphPickupAPosition), 0.9f);
          } },
        { "pickup moves", [](TMonolithPlayer& p) { p.SetAllPoints(kMorphPickupAPosition, 0.6f); } },
        { "fewer voices", [](TMonolithPlayer& p) { p.Set(kPolyphony, 1.0f); } },
        { "level", [](TMonolithPlayer& p) { p.Set(kLevel, -20.0f); } },
        { "expression", [](TMonolithPlayer& p) { p.Midi(0xB0, 11, 10); } },
        { "pan", [](TMonolithPlayer& p) { p.Set(kPickupStereo, 1.0f); } },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        TMonolithPlayer player;
        player.Set(kPolyphony, 1.0f); // a single voice, and a dull string: a click has more treble than all of it
        player.SetAllPoints(1, 0.85f);
        player.SetAllPoints(2, 0.1f);
        player.Set(kAmpRelease, 10000.0f);
        player.Note(36, 127);
        const std::vector<float> vBefore = player.Play(24000)[0];
        c.m_pChange(player);
        const std::vector<float> v = player.Play(4800)[0];
        // The second difference: zero on a straight line, while a jump of height h gives h. A sine
        // at this key's 65 Hz gives less than a ten-thousandth of its amplitude, so a jump of a
        // hundredth of the peak stands out. The range ends two frames early because i + 2 is read.
        const auto bend = [](const std::vector<float>& v, size_t uFrom) {
            return Largest(uFrom, v.size() - 2, [&](size_t i) { return v[i] - 2.0f * v[i + 1] + v[i + 2]; });
        };
        CHECK(bend(v, 0) < 0.01f * Peak(vBefore, 19200));
    }
}

// With its level at zero the delay must add nothing, and switching it on must not alter the path
// of the dry sound to the four speakers.
TEST_CASE("Modelled strings: a delay that isn't heard leaves the note as it is, in surround, too")
{
    static constexpr float kQuad[] = { -45.0f, 45.0f, -135.0f, 135.0f };
    TSound aSounds[2];
    for (const bool bDelay : { false, true }) {
        TMonolithPlayer player(48000.0f, 4, kQuad);
        player.Set(kDelayLevel, 0.0f);
        player.Set(kDelayOn, bDelay);
        player.Note(57);
        aSounds[bDelay] = player.Play(24000);
    }
    CHECK(Difference(aSounds[0], aSounds[1]) < 1e-3f * Peak(aSounds[0]));
}

// ---- What moves the sound

TEST_CASE("Modelled strings: the amplitude follows its envelope")
{
    TMonolithPlayer player;
    player.SetAllPoints(1, 0.0f); // a string that hardly fades by itself
    player.SetAllPoints(2, 0.0f);
    // Soft and hard attack are equal, so the velocity has no say in the time.
    player.Set(kAmpAttackSoft, 200.0f);
    player.Set(kAmpAttackHard, 200.0f);
    player.Set(kAmpDecay, 0.0f);
    player.Set(kAmpRelease, 100.0f);
    player.Note(60, 127);
    const std::vector<float> v = player.Play(48000)[0];
    const float fFull = Peak(v, 38400);
    // 2400 frames are 50 ms of an attack of 200 ms. The full level is taken from 0.8 seconds on,
    // long after the attack.
    CHECK(Peak(v, 0, 2400) < 0.5f * fFull); // at a quarter of its attack
    player.Midi(0x80, 60, 0);
    const std::vector<float> vEnd = player.Play(9600)[0];
    // 4800 frames after the key comes up are 100 ms, the release time set above.
    CHECK(Peak(vEnd, 4800, 5000) == doctest::Approx(0.1f * fFull).epsilon(0.3)); // 90 % gone in its time
}

TEST_CASE("Modelled strings: a note that glides up or down is as loud as one that doesn't")
{
    for (float fObject : { 1.0f, 2.0f, 4.0f }) // impulse, hammer, pick
        for (int iFrom : { 36, 84 }) {
            CAPTURE(fObject);
            CAPTURE(iFrom);
            const auto level = [=](float fGlideMs) {
                TMonolithPlayer player;
                player.Set(kObject1Type, fObject);
                player.m_Synth.SetKeyboardMode(CSynth::kMonoRestart);
                player.Set(kGlideTime, fGlideMs);
                // A touch at velocity 1, followed by two seconds, gives the glide its starting key
                // but leaves little sound to be mistaken for the next note's.
                player.Note(iFrom, 1);
                player.Play(96000);
                player.Note(60, 100);
                // 0.3 seconds pass before the level is taken, so the glide of 100 ms is over and
                // both sounds are measured at key 60.
                player.Play(14400);
                return Peak(player.Play(4800)[0]);
            };
            const float fRatio = level(100.0f) / level(0.0f);
            CHECK(fRatio > 0.5f);
            CHECK(fRatio < 2.0f);
        }
}

TEST_CASE("Modelled strings: the morph pad, velocity and controllers reach their targets")
{
    // The energy of the differences between neighbouring frames, divided by that of the sound. It
    // grows with the square of the frequency and doesn't depend on loudness. Silence would give 0
    // / 0, and a NaN fails each comparison below.
    const auto brightness = [](const std::vector<float>& v) {
        double dAll = 0.0, dHigh = 0.0;
        for (size_t i = 1; i < v.size(); ++i) {
            dAll += double(v[i] * v[i]);
            dHigh += double((v[i] - v[i - 1]) * (v[i] - v[i - 1]));
        }
        return dHigh / dAll;
    };
    const auto play = [&](auto&& set) {
        TMonolithPlayer player;
        set(player);
        player.Note(48, 100);
        return brightness(player.Play(24000)[0]);
    };
    const double dPlain = play([](auto&) {});
    CHECK(play([](auto& p) { // one corner of the pad is dull
              p.Set(MorphParam(1, kMorphInnerLoss), 0.9f);
              p.Set(kMorphX, -1.0f);
              p.Set(kMorphY, 1.0f);
              p.Set(kMorphXAssign, 18.0f); // another controller for it leaves it there
          }) < 0.5 * dPlain);
    CHECK(play([](auto& p) { // the opposite one is not
              p.Set(MorphParam(1, kMorphInnerLoss), 0.9f);
              p.Set(kMorphX, 1.0f);
              p.Set(kMorphY, -1.0f);
          }) == doctest::Approx(dPlain).epsilon(0.01));
    // A route has its switch, target and amount in three parameters that follow each other, so
    // only the first index is needed.
    const auto route = [](auto& p, long lOn, float fTarget) {
        p.Set(lOn, 1.0f);
        p.Set(lOn + 1, fTarget);
        p.Set(lOn + 2, 0.5f);
    };
    CHECK(play([&](auto& p) { route(p, kVeloOn1, 3.0f); }) < 0.7 * dPlain); // velocity on the inner loss
    CHECK(play([&](auto& p) {
              route(p, kCtrlAOn1, 3.0f);
              p.Midi(0xB0, 1, 127);
          }) < 0.5 * dPlain);
    // The same route with the wheel left at rest: an amount alone must not move the target.
    CHECK(play([&](auto& p) { route(p, kCtrlAOn1, 3.0f); }) == doctest::Approx(dPlain).epsilon(0.01));
}

// The notes start 28800 frames apart, 0.6 seconds. An LFO that ran on between them would stand
// elsewhere at each start and give each note another pitch.
TEST_CASE("Modelled strings: a movement with a fixed phase begins anew with every note, also on the same key")
{
    TMonolithPlayer player;
    const std::pair<long, float> aSettings[] = { { kLfo1Waveform, 7.0f },  { kLfo1Rate, 0.3f },
                                                 { kLfo1PhaseVari, 1.0f }, { kLfo1On1, 1.0f },
                                                 { kLfo1Target1, 1.0f },   { kLfo1Amount1, 0.1f } };
    for (const auto& [lIndex, fValue] : aSettings)
        player.Set(lIndex, fValue);
    double adCents[4];
    for (double& d : adCents) {
        player.Note(60);
        d = CentsOff(player.Play(24000)[0], 261.6256, 48000.0);
        player.Note(60, 0);
        player.Play(4800);
    }
    // Shows that the LFO does bend the pitch; without this, four unbent notes would pass the
    // comparison.
    CHECK(std::abs(adCents[0]) > 5.0);
    for (const double d : adCents)
        CHECK(std::abs(d - adCents[0]) < 2.0);
}

TEST_CASE("Modelled strings: a recorded movement is played again")
{
    TMonolithPlayer player;
    CMonolithBackplane& backplane = player.m_Synth.Backplane();
    player.Set(kEnv1Assign, 2.0f);        // breath moves the first control envelope
    player.Set(kEnv1RecordTrigger, 0.0f); // which records from the note on
    player.Set(kEnv1Record, 1.0f);
    player.Set(kEnv1On1, 1.0f); // into the pitch, up to three octaves
    player.Set(kEnv1Target1, 1.0f);
    player.Set(kEnv1Amount1, 1.0f);
    player.Note(48);
    player.Play(24000);
    // Breath jumps from 0 to 127 half a second after the note on, a step that must come back at
    // the same place when the envelope plays.
    player.Midi(0xB0, 2, 127);
    player.Play(24000);
    player.Midi(0x80, 48, 0);
    player.Midi(0xB0, 2, 0);
    // A short release lets the voice end within the next half second, which the recording needs in
    // order to be finished.
    player.Set(kAmpRelease, 1.0f);
    player.Play(24000);
    CModRecorder& recorder = *backplane.GetRecorder(0);
    REQUIRE(recorder.IsRecordingFinished());
    CHECK(backplane.FreeEnvRefresh(0));

    player.Set(kEnv1RunMode, 2.0f); // the envelope alone
    float fSeconds, fLevel;
    // Copies the recording's five points into the envelope by hand. Point 0 has a level but no
    // time of its own; for k = 1 the time goes to kEnv1Time1, and seconds become milliseconds.
    for (long k = 0; k <= 4; ++k) {
        REQUIRE(recorder.GetOrigSegTimeAndLevels(k, fSeconds, &fLevel));
        player.Set(kEnv1Level0 + 4 * k, fLevel);
        if (k > 0)
            player.Set(kEnv1Time1 - 4 + 4 * k, 1000.0f * fSeconds);
    }
    player.Set(kAmpRelease, 2500.0f);
    player.Note(48);
    const std::vector<float> v = player.Play(48000)[0];
    // The measurement begins at 0.1 seconds, ahead of the step at 0.5, so the note must still have
    // its own pitch here.
    CHECK(std::abs(CentsOff(v, Hertz(48), 48000.0)) < 5.0);
    // The last 0.4 seconds begin 0.1 seconds behind the step, where the full envelope has raised
    // the note by 36 semitones.
    const std::vector<float> vLate(v.end() - 19200, v.end());
    // The raised partial must be a real part of the sound before its deviation in cents means
    // anything.
    CHECK(std::abs(Partial(vLate.data(), long(vLate.size()), Hertz(48 + 36) / 48000.0)) > 0.2 * double(Peak(vLate)));
    CHECK(std::abs(CentsOff(vLate, Hertz(48 + 36), 48000.0)) < 5.0);
}
