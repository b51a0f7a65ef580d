/*
 * Plays notes on four synthesizers offline and measures what comes out: pitch in cents, peaks, the
 * level at one frequency or the sharpest bend of the wave. A test sets parameters by number on a
 * fresh plug-in, renders with PlayNotes or block by block with Run, and checks the samples. The
 * plug-in keeps its state between renderings, so a second call goes on where the first one ended,
 * with held notes still sounding. Several tests use that to change a parameter in the middle of a
 * note.
 */
#include "../../effects/OldSetting.h"
#include "../Player.h"
#include <doctest/doctest.h>

CPlugInShell* NewInstanceCVela1Shell();
CPlugInShell* NewInstanceCVelaEShell();
CPlugInShell* NewInstanceCVelaMShell();
CPlugInShell* NewInstanceCVelaPShell();

// A name without a number takes the one after its neighbour: kOscMix is 3, kModEnvVelMax 7,
// kCutoff 11, kLFODestination 26. A name put in between shifts those behind it. Tests also reach
// unnamed neighbours, such as kWheelMin + 1 for 29.
enum EVela1Param : long {
    kGlide = 2, kOscMix,
    kModEnvTime = 5, kModEnvVelMin, kModEnvVelMax,
    kResonance = 8,
    kRelease,
    kAttack,
    kCutoff,
    kBlank = 14, kSubOscWave = 18,
    kAmpMode = 22, kModEnvDestination = 25, kLFODestination, kWheelMin = 28, kAnalog = 30,
    kVoices = 33,
    kRate = 35
};

TEST_CASE("Compact analog synthesizers: in tune to a cent at every rate, and silent after the release")
{
    struct TModel
    {
        CPlugInShell* (*m_pNew)();
        double m_dOctave;
        long m_lChorus; // the parameter
    };
    for (const TModel& model : { TModel{ NewInstanceCVela1Shell, 1.0, 34 },
                                 { NewInstanceCVelaEShell, 1.0, 10 },
                                 { NewInstanceCVelaMShell, 0.5, 0 },
                                 { NewInstanceCVelaPShell, 1.0, 20 } })
        for (float fFs : { 44100.0f, 96000.0f })
            for (int iKey : { 33, 69, 93 }) {
                CTestPlugIn plugIn(model.m_pNew(), 1, fFs);
                plugIn->CtrlSetValue(model.m_lChorus, 0.0f);
                CAPTURE(std::string(plugIn->GetNameText()));
                CAPTURE(fFs);
                CAPTURE(iKey);
                const TSound out = PlayNotes(plugIn, { { 0.0, 1.0, iKey } }, 1.5);
                // Key 69 is 440 Hz, so key 33, three octaves down, gives 55 Hz, or 27.5 with the
                // factor 0.5.
                const double dHz = model.m_dOctave * 440.0 * std::exp2((iKey - 69) / 12.0);
                CHECK(std::abs(CentsOff(out[0], 0.5, dHz, double(fFs))) < 1.0);
                CHECK(Peak(out[0], 0, size_t(fFs)) > 0.05f);
                // The note ends at 1 s. At 44100 the last 4000 samples begin at 62150, about 0.41
                // s after the release.
                CHECK(Peak(out[0], out[0].size() - 4000) < 1e-4f);
            }
}

TEST_CASE("Vela1: the filter lets the bass through, and sings at its cutoff")
{
    const auto level = [](const std::vector<float>& v, double dHz) {
        return std::abs(Partial(v.data() + 24000, 24000, dHz / 48000.0));
    };
    CTestPlugIn closed(NewInstanceCVela1Shell());
    closed->CtrlSetValue(kCutoff, 40.0f); // about 317 Hz, and 260 for the key below the middle one
    const TSound out = PlayNotes(closed, { { 0.0, 1.0, 45 } }, 1.0);
    // 1100 Hz is the tenth partial of key 45. In a plain saw it is ten times weaker than the
    // first, so a factor of 30 needs the filter's share as well.
    CHECK(level(out[0], 110.0) > 30.0 * level(out[0], 1100.0));

    CTestPlugIn singing(NewInstanceCVela1Shell());
    singing->CtrlSetValue(kCutoff, 66.6f);
    singing->CtrlSetValue(kResonance, 80.0f);
    singing->CtrlSetValue(kOscMix, 100.0f);
    singing->CtrlSetValue(kSubOscWave, 5.0f); // nothing else
    const TSound song = PlayNotes(singing, { { 0.0, 1.0, 64 } }, 1.0);
    double dBest = 0.0, dAt = 0.0;
    for (double dHz = 500.0; dHz < 5000.0; dHz *= 1.005)
        if (level(song[0], dHz) > dBest) {
            dBest = level(song[0], dHz);
            dAt = dHz;
        }
    CHECK(dBest > 0.01);
    // Approx takes its tolerance from the larger of the two values, so this accepts about 1700 to
    // 2350 Hz.
    CHECK(dAt == doctest::Approx(2000.0).epsilon(0.15));
}

TEST_CASE("Vela1: a voice that another note takes leaves without a click")
{
    CTestPlugIn plugIn(NewInstanceCVela1Shell());
    plugIn->CtrlSetValue(kVoices, 0.0f); // a single one
    plugIn->CtrlSetValue(kCutoff, 30.0f);
    plugIn->CtrlSetValue(kAttack, 20.0f);
    // The first note is held from 0.1 to 0.5 s and the second comes at 0.25 s, so with one voice
    // it has to take over a sounding one. The low cutoff keeps the sound's own bends small, which
    // lets a click stand out.
    const TSound out = PlayNotes(plugIn, { { 0.1, 0.4, 45 }, { 0.25, 0.2, 46 } }, 0.5);
    CHECK(LargestBend(out[0]) < 0.05f * Peak(out[0])); // a fade of 3 ms
}

TEST_CASE("Vela1: the first note doesn't glide, the second one does")
{
    CTestPlugIn plugIn(NewInstanceCVela1Shell());
    plugIn->CtrlSetValue(kGlide, 300.0f);
    plugIn->CtrlSetValue(kVoices, 16.0f); // legato
    const TSound out = PlayNotes(plugIn, { { 0.0, 0.6, 57 }, { 0.5, 1.5, 66 } }, 2.0);
    CHECK(std::abs(CentsOff(out[0], 0.05, 220.0, 48000.0)) < 5.0);
    const auto level = [&](double dHz, long lAt) {
        return std::abs(Partial(out[0].data() + lAt, 4800, dHz / 48000.0));
    };
    // Sample 24000 is where the second note starts, and 86000 is about 1.3 s later. While the
    // pitch moves, little of it falls on 369.99 Hz within the window of 0.1 s.
    CHECK(level(369.99, 24000) < 0.5 * level(369.99, 86000)); // still on its way
    CHECK(std::abs(CentsOff(out[0], 1.6, 369.99, 48000.0)) < 5.0);
}

TEST_CASE("Vela1: a glide goes on from where a short note left it")
{
    CTestPlugIn plugIn(NewInstanceCVela1Shell());
    plugIn->CtrlSetValue(kGlide, 2000.0f);
    plugIn->CtrlSetValue(kVoices, 0.0f); // a single one
    plugIn->CtrlSetValue(kRelease, 0.0f);
    PlayNotes(plugIn, { { 0.0, 0.5, 48 }, { 0.6, 0.05, 72 } }, 0.8);
    const TSound out = PlayNotes(plugIn, { { 0.0, 0.5, 72 } }, 0.5);
    // From 5 to 55 ms after the start. 163 Hz is not quite four semitones above key 48, where the
    // glide began; 523.25 Hz is key 72 itself, which a voice without a memory of the glide would
    // play at once.
    const auto level = [&](double dHz) { return std::abs(Partial(out[0].data() + 240, 2400, dHz / 48000.0)); };
    CHECK(level(163.0) > 3.0 * level(523.25)); // it is still far down
}

TEST_CASE("Compact analog synthesizers: a note has the bend that comes with it, though another one is held")
{
    for (const auto pFactory : { NewInstanceCVela1Shell, NewInstanceCVelaEShell, NewInstanceCVelaPShell }) {
        const auto level = [&](int iBend) {
            CTestPlugIn synth(pFactory());
            const auto bend = [&](int i) {
                // The last byte is the coarse part of the bend: 64 makes 64 * 128 = 8192, the
                // centre, and 127 is nearly the upper end.
                CMidiEvent<ZeroExtension> event(synth.m_lPosition, 0xE0, 0, i);
                synth->MidiEvent(&event);
            };
            bend(iBend);
            // Key 36 lies three octaves below key 72, so its eighth partial falls on 523.25 Hz
            // too; velocity 1 against 127 keeps it out of the measurement. It lasts 1 s but 0.2 s
            // are rendered, so it is still held when the next note comes.
            PlayNotes(synth, { { 0.0, 1.0, 36, 1 } }, 0.2);
            bend(64);
            const auto v = PlayNotes(synth, { { 0.0, 1.0, 72, 127 } }, 0.05)[0];
            // The window opens 5 ms after the start and lasts 40 ms. A voice that slid back from
            // the old bend would lose level at this frequency.
            return 20.0 * std::log10(std::abs(Partial(v.data() + 240, 1920, 523.25 / 48000.0)));
        };
        CHECK(std::abs(level(127) - level(64)) < 1.0);
    }
}

TEST_CASE("Vela1: each note has noise of its own")
{
    CTestPlugIn plugIn(NewInstanceCVela1Shell());
    plugIn->CtrlSetValue(kOscMix, 100.0f);
    plugIn->CtrlSetValue(kSubOscWave, 6.0f);
    plugIn->CtrlSetValue(kVoices, 0.0f); // a single one
    plugIn->CtrlSetValue(kRelease, 0.0f);
    const TSound out = PlayNotes(plugIn, { { 0.0, 0.2, 60 }, { 0.5, 0.2, 60 } }, 1.0);
    float const *const pFirst = out[0].data() + 2400, *const pSecond = pFirst + 24000;
    REQUIRE(Peak(out[0], 2400, 7200) > 0.01f);
    double dEnergy = 0.0, dMost = 0.0;
    for (long i = 0; i < 4800; ++i)
        dEnergy += double(pFirst[i]) * double(pFirst[i]);
    // The same noise twice would reach about dEnergy at the shift where the copies match. The
    // search goes 20 samples to either side, in case the notes don't start at exactly the same
    // place, and the absolute value catches an inverted copy.
    for (long lShift = -20; lShift <= 20; ++lShift) {
        double d = 0.0;
        for (long i = 0; i < 4800; ++i)
            d += double(pFirst[i]) * double(pSecond[i + lShift]);
        dMost = std::max(dMost, std::abs(d));
    }
    CHECK(dMost < 0.3 * dEnergy);
}

TEST_CASE("Vela1: an envelope that gets another target keeps within its new range")
{
    CTestPlugIn plugIn(NewInstanceCVela1Shell());
    plugIn->CtrlSetValue(kModEnvTime, -5000.0f); // falls slowly
    plugIn->CtrlSetValue(kModEnvVelMin, 100.0f);
    plugIn->CtrlSetValue(kModEnvVelMax, 100.0f);
    PlayNotes(plugIn, { { 0.0, 9.0, 57 } }, 0.2);
    plugIn->CtrlSetValue(kModEnvDestination, 0.0f); // from the cutoff to the pitch: an octave up at most
    const TSound out = PlayNotes(plugIn, {}, 0.3);
    const auto level = [&](double dHz) { return std::abs(Partial(out[0].data() + 4800, 480, dHz / 48000.0)); };
    double dBest = 0.0, dAt = 0.0;
    // The search goes far beyond 440 Hz, the octave above key 57, so a pitch that is driven too
    // high is found where it is and fails the upper limit.
    for (double dHz = 100.0; dHz < 5000.0; dHz *= 1.02)
        if (level(dHz) > dBest) {
            dBest = level(dHz);
            dAt = dHz;
        }
    CHECK(dAt > 330.0);
    CHECK(dAt < 450.0);
}

// The small addend makes silence -120 dB instead of minus infinity.
static double dB(float f) { return 20.0 * std::log10(double(f) + 1e-6); }

TEST_CASE("Vela1: a note on the beat of a new envelope's destination has its sweep")
{
    // With bOnTheBeat the destination goes from 4 to 3 right before the note, with no sample in
    // between. Otherwise it is 3 from the beginning, and setting it again changes nothing.
    const auto play = [](bool bOnTheBeat, bool bOther) {
        CTestPlugIn plugIn(NewInstanceCVela1Shell());
        for (auto [lParam, f] : { std::pair<long, float>(kCutoff, 20.0f),
                                  { kModEnvTime, -500.0f },
                                  { kModEnvVelMin, 100.0f },
                                  { kModEnvVelMax, 100.0f },
                                  { kAnalog, 0.0f },
                                  { kRelease, 2000.0f } })
            plugIn->CtrlSetValue(lParam, f);
        plugIn->CtrlSetValue(kModEnvDestination, bOnTheBeat ? 4.0f : 3.0f);
        if (bOther) // which still rings
            PlayNotes(plugIn, { { 0.0, 0.1, 33 } }, 0.2);
        plugIn->CtrlSetValue(kModEnvDestination, 3.0f);
        return dB(Peak(PlayNotes(plugIn, { { 0.0, 0.5, 69 } }, 0.1)[0], 1920));
    };
    CHECK(play(true, true) > play(false, true) - 6.0);
}

TEST_CASE("Vela1: each note's first cycle is its own")
{
    CTestPlugIn plugIn(NewInstanceCVela1Shell());
    for (auto [lParam, f] : { std::pair<long, float>(kAnalog, 0.0f),
                              { kVoices, 0.0f },
                              { kOscMix, 50.0f },
                              { kRelease, 0.0f },
                              { kAttack, 0.0f } })
        plugIn->CtrlSetValue(lParam, f);
    const TSound first = PlayNotes(plugIn, { { 0.0, 0.1, 33 } }, 0.3);
    // At 55 Hz these lengths are about 5.5, 6.2 and 7 cycles, so the voice is left at different
    // phases. A phase carried over into the next note would show in the difference.
    for (double dLength : { 0.1, 0.113, 0.127 }) {
        PlayNotes(plugIn, { { 0.0, dLength, 33 } }, 0.3);
        const TSound again = PlayNotes(plugIn, { { 0.0, 0.1, 33 } }, 0.3);
        CHECK(Difference(again, first) < 0.01f * Peak(first[0]));
    }
}

TEST_CASE("Vela1: another destination of the LFO leaves the envelope's swell alone")
{
    // The destination changes dBefore seconds into a held note, and the 50 ms after that are
    // returned. With kWheelMin at 0 the LFO itself should add nothing, so a difference comes from
    // the switch.
    const auto play = [](double dBefore, float fDestination) {
        CTestPlugIn plugIn(NewInstanceCVela1Shell());
        for (auto [lParam, f] : { std::pair<long, float>(kModEnvDestination, 5.0f),
                                  { kModEnvTime, 500.0f },
                                  { kModEnvVelMin, 100.0f },
                                  { kModEnvVelMax, 100.0f },
                                  { kWheelMin, 0.0f } })
            plugIn->CtrlSetValue(lParam, f);
        PlayNotes(plugIn, { { 0.0, 9.0, 57 } }, dBefore);
        plugIn->CtrlSetValue(kLFODestination, fDestination);
        return PlayNotes(plugIn, {}, 0.05);
    };
    for (double dBefore : { 0.01, 0.3 }) { // a note that has just begun goes on, too
        CAPTURE(dBefore);
        const TSound plain = play(dBefore, 0.0f);
        CHECK(Difference(play(dBefore, 3.0f), plain) < 0.01f * Peak(plain[0]));
    }
}

TEST_CASE("Vela1: an LFO with a note value has its place in the song, wherever that begins or jumps to")
{
    // Ways to arrive at quarter note 5. At two quarter notes a second, 2.5 s from 0 lead there;
    // the cycle from 4 to 7 ends after 3.5 s, and half a second later the song is at 5 again; the
    // other ways jump. The LFO has to stand at the same place after each of them.
    enum EWay { kFromStart, kJumps, kCycles, kOtherRate, kStops };
    // The level of a note in the second bar, while the LFO falls through two bars
    const auto play = [](EWay eWay, long lBlock, float fFs) {
        CTestPlugIn plugIn(NewInstanceCVela1Shell(), 1, fFs, lBlock);
        for (auto [lParam, f] : { std::pair<long, float>(kLFODestination, 5.0f),
                                  { kLFODestination + 1, 1.0f },
                                  { kWheelMin, 50.0f },
                                  { kWheelMin + 1, 50.0f },
                                  { kRate, eWay == kOtherRate ? -25.0f : -23.0f } })
            plugIn->CtrlSetValue(lParam, f);
        // The last block is cut to what is left, so the song arrives on the exact sample: 120000
        // samples are 234 blocks of 512 and one of 192.
        const auto run = [&](double dSeconds) {
            for (long lLeft = std::lround(dSeconds * double(fFs)); lLeft > 0; lLeft -= lBlock)
                plugIn.Run(std::min(lLeft, lBlock));
        };
        CTestTransport& song = plugIn.m_Transport;
        song.JumpTo(0.0);
        song.Play();
        if (eWay == kCycles)
            song.SetCycle(4.0, 7.0);
        if (eWay == kFromStart || eWay == kOtherRate)
            run(2.5);
        if (eWay == kStops) {
            run(0.7);
            song.Stop();
            run(0.7);
            song.Play();
        }
        if (eWay == kCycles)
            run(4.0);
        if (eWay == kJumps || eWay == kStops)
            song.JumpTo(5.0);
        // The new rate comes when the way is done, so the LFO's place has to follow from the song
        // and not from cycles counted at the old rate.
        if (eWay == kOtherRate)
            plugIn->CtrlSetValue(kRate, -23.0f);
        plugIn.Note(plugIn.m_lPosition, 57, 100);
        std::vector<float> v;
        for (long lLeft = std::lround(0.3 * double(fFs)); lLeft > 0; lLeft -= lBlock) {
            plugIn.Run(lBlock);
            v.insert(v.end(), plugIn.m_vOut[0].begin(), plugIn.m_vOut[0].end());
        }
        return Peak(v, v.size() / 2);
    };
    for (auto [lBlock, fFs] : { std::pair(512L, 48000.0f), { 64L, 44100.0f } }) {
        const float fLevel = play(kFromStart, lBlock, fFs);
        for (EWay eWay : { kJumps, kCycles, kOtherRate, kStops }) {
            CAPTURE(int(eWay));
            CAPTURE(lBlock);
            CHECK(play(eWay, lBlock, fFs) == doctest::Approx(fLevel).epsilon(0.05));
        }
    }
}

TEST_CASE("Vela1: slow LFOs stay with the song at high sample rates")
{
    // The level of a note some way into a cycle of 32 bars: the song runs there, or has just jumped there
    const auto play = [](bool bRuns) {
        // 1500 blocks of 4096 samples last 32 s at 192000. At 30 quarter notes a minute that is
        // quarter note 16, an eighth of 32 bars of four. One sample is about 2e-8 of such a cycle,
        // so small rounding errors could add up on the way.
        const long lBlock = 4096, lBefore = 1500;
        CTestPlugIn plugIn(NewInstanceCVela1Shell(), 1, 192000.0f, lBlock);
        for (auto [lParam, f] : { std::pair<long, float>(kLFODestination, 5.0f),
                                  { kWheelMin, 50.0f },
                                  { kWheelMin + 1, 50.0f },
                                  { kRate, -35.0f } })
            plugIn->CtrlSetValue(lParam, f);
        CTestTransport& song = plugIn.m_Transport;
        song.SetTempo(30.0);
        // Both cases play the note at the same place: the run starts at 0 and arrives there, the
        // jump starts there. Dividing by 2 turns seconds into quarter notes at this tempo.
        song.JumpTo(bRuns ? 0.0 : double(lBefore * lBlock) / 192000.0 / 2.0);
        song.Play();
        for (long l = 0; bRuns && l < lBefore; ++l)
            plugIn.Run(lBlock);
        plugIn.Note(plugIn.m_lPosition, 57, 100);
        std::vector<float> v;
        for (int i = 0; i < 15; ++i) {
            plugIn.Run(lBlock);
            v.insert(v.end(), plugIn.m_vOut[0].begin(), plugIn.m_vOut[0].end());
        }
        return Peak(v, v.size() / 2);
    };
    CHECK(play(true) == doctest::Approx(play(false)).epsilon(0.01));
}

TEST_CASE("Vela1: an LFO that follows a jump of the song doesn't tick under a held note")
{
    for (double dTo : { 0.0, 0.05, 8.0 }) { // cycles of 4 bars begin at 0 and 16 quarter notes
        CAPTURE(dTo);
        CTestPlugIn plugIn(NewInstanceCVela1Shell());
        for (auto [lParam, f] : { std::pair<long, float>(kLFODestination, 5.0f),
                                  { kWheelMin, 60.0f },
                                  { kWheelMin + 1, 60.0f },
                                  { kCutoff, 30.0f },
                                  { kRate, -25.0f } })
            plugIn->CtrlSetValue(lParam, f);
        plugIn.m_Transport.JumpTo(4.0);
        plugIn.m_Transport.Play();
        PlayNotes(plugIn, { { 0.0, 9.0, 33 } }, 1.0);
        plugIn.m_Transport.JumpTo(dTo);
        const TSound out = PlayNotes(plugIn, {}, 0.1);
        // Key 33 with a low cutoff is smooth by itself, which permits a limit 25 times stricter
        // than that for a voice taken by another note.
        CHECK(LargestBend(out[0]) < 0.002f * Peak(out[0]));
    }
}

TEST_CASE("Vela M, Vela P: nothing thumps when the overdrive is switched on or off")
{
    for (auto [pFactory, lOverdrive] : { std::pair(&NewInstanceCVelaMShell, 11L), { &NewInstanceCVelaPShell, 19L } }) {
        CAPTURE(lOverdrive);
        CTestPlugIn plugIn(pFactory());
        plugIn->CtrlSetValue(lOverdrive == 11 ? 12 : 21, -20.0f);
        const std::vector<float> first = PlayNotes(plugIn, { { 0.0, 9.0, 45 } }, 0.5)[0];
        float fHeld = Peak(first, 12000);
        CHECK(Peak(first) < 2.5f * fHeld); // the volume is there as soon as the note
        // On, then off again. The switch may change the steady level, so the limit goes by the
        // louder of the levels before and after, with half as much again to spare.
        for (float f : { 50.0f, 0.0f }) {
            plugIn->CtrlSetValue(lOverdrive, f);
            const std::vector<float> v = PlayNotes(plugIn, {}, 0.5)[0];
            const float fAfter = Peak(v, 12000);
            CHECK(Peak(v) < 1.5f * std::max(fHeld, fAfter));
            fHeld = fAfter;
        }
    }
}

TEST_CASE("Vela1: the LFO's rate of older settings becomes the new one")
{
    CTestPlugIn plugIn(NewInstanceCVela1Shell());
    // Moving the control at kBlank writes kRate. The positions take in both ends and the pair 33
    // and 34, between which the rate jumps from -35 to 0. Approx adds 1 to the scale of its
    // tolerance, so even 0 has a margin of 0.02.
    for (const auto& [lPosition, fRate] : { std::pair(33L, -35.0f), { 34L, 0.0f }, { 127L, 24.5f }, { 0L, -1.0f } }) {
        plugIn->GetController(kBlank)->SetFaderPosition(lPosition);
        CHECK(plugIn->CtrlValue(kRate) == doctest::Approx(fRate).epsilon(0.02));
    }
    // The indices end at 34 and kRate is 35, so this setting has no value for it: the rate has to
    // come from the one at kBlank.
    std::vector<float> vValues(35); // as many as there were
    vValues[kBlank] = 127.0f;
    const auto vBlob = Setting(*plugIn, vValues);
    CHECK(plugIn->SetSettings(vBlob.data(), long(vBlob.size()), 0, nullptr) == 0);
    CHECK(plugIn->CtrlValue(kRate) == doctest::Approx(24.5f).epsilon(0.02));
}
