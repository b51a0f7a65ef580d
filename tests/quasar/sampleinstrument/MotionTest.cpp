/*
 * Moves knobs while a note sounds, and checks that the motion recorded from them plays back as it
 * was made. The two halves of the loaded sound differ in pitch, so what is heard tells where the
 * handle stands. A take is switched on first, runs while a note sounds and is over within a second
 * of its end; its motion is then read from the preset's envelopes, from the output, or from both.
 * Rendering, the main loop and the shell's idle call take turns in Play.
 */
#include "quasar/sampleinstrument/SampleInstrument.h"
#include <functional>

// A recording whose second half is two octaves higher; the handle scrubs through it
struct CMotionInstrument : CSampleInstrument
{
    explicit CMotionInstrument(float fTempo = 120.0f)
    {
        static const TTempSoundFile file(Tones(261.6, 1046.5));
        Load(file);
        Choose(kQAPlayMode, 2); // Scrub
        m_Preset.setFloat(kXyPad1x, 0.0f);
        m_Shell.SetBPM(fTempo);
    }
    void Hold(int id, bool bHold) // as editors tell it
    {
        const KolxReleaseScope scope;
        // 2 says that a control is being held and 3 that it was let go; the number is the
        // parameter's.
        m_Shell.Notify(bHold ? 2 : 3, KolxLend(KolxNumberWithInt(id)));
    }
    void Play(double dSeconds, std::function<void(double)> const& move = {})
    {
        // Time advances in blocks of 480 frames. The move comes before its block is rendered, so
        // that block can already follow it; the main loop and the idle call come after each block,
        // so work left to them isn't put off to the end.
        for (double d = 0.0; d < dSeconds; d += 480.0 / double(kFs)) {
            if (move)
                move(d);
            Run(480);
            MainLoop::Run(0.0);
            m_Shell.Idle();
        }
    }
    void PlayNote(double dSeconds, std::function<void(double)> const& move = {}) // and its end
    {
        Note(m_lPosition, 60, 100);
        Play(dSeconds, move);
        // A velocity of 0 ends the note; the second after it gives the take time to finish.
        Note(m_lPosition, 60, 0);
        Play(1.0);
    }
    // Low for one second, high for another
    void RecordJump()
    {
        Choose(kQARecordEnable, 1);
        // The knob is low before the note starts, so the take has no jump at its beginning. 0.2
        // lies in the first half of the sound and 0.7 in the second.
        m_Preset.setFloat(kContrl1, 0.2f);
        PlayNote(2.0, [this](double d) { m_Preset.setFloat(kContrl1, d < 1.0 ? 0.2f : 0.7f); });
    }
    std::string Hear(int iQuarters) // a letter for each half a second of a note
    {
        std::string s;
        Note(m_lPosition, 60, 100);
        // Each letter is measured over 0.4 seconds with a gap of 0.1 before it: 0.1 to 0.5, then
        // 0.6 to 1.0. A change at 1.0 thus falls into the gap before the third letter, which
        // starts at 1.1.
        Listen(0.1);
        for (int i = 0; i < iQuarters; ++i) {
            const THeard heard = Listen(0.4);
            s += heard.m_fLow > 4.0f * heard.m_fHigh ? 'l' : heard.m_fHigh > 4.0f * heard.m_fLow ? 'h' : '?';
            Listen(0.1);
        }
        Note(m_lPosition, 60, 0);
        Listen(1.0);
        return s;
    }
};

TEST_CASE("Sample instrument: recorded motion plays again, and after saving, too")
{
    const CTestHome home("x");
    for (float fTempo : { 120.0f, 90.0f }) {
        CAPTURE(fTempo);
        CMotionInstrument instrument(fTempo);
        SampleQuasarPreset& preset = instrument.m_Preset;
        CHECK(instrument.Hear(4) == "llll");
        instrument.RecordJump();
        CHECK_FALSE(preset.quick.RecordEnable); // the take ended with the note
        CHECK(preset.quick.RecordingPresent);
        // The length is kept in units of 64 beats: 2 seconds are 4 beats at 120, or 0.0625, and 3
        // beats at 90, or 0.046875.
        CHECK(preset.quick.RecordDuration == doctest::Approx(2.0f * fTempo / 60.0f / 64.0f).epsilon(0.03));
        CHECK(preset.quick.RecordLoopEnd == doctest::Approx(1.0f));
        CHECK(instrument.Hear(8) == "llhhllhh");

        const auto pDictionary = KolxAdopt(__KolxDictionary::CreateMutable());
        preset.setFloat(kQARecordDepthX, 0.9f);
        // Without a buffer the call only returns the size; the second call fills the buffer.
        std::vector<char> vSettings(size_t(instrument.m_Shell.GetSettings(nullptr, pDictionary.Get())));
        instrument.m_Shell.GetSettings(vSettings.data(), pDictionary.Get());
        CMotionInstrument other(fTempo);
        constexpr long kProject = 8;
        REQUIRE(other.m_Shell.SetSettings(vSettings.data(), long(vSettings.size()), kProject, pDictionary.Get()) == 0);
        other.Finish();
        CHECK(other.m_Preset.quick.RecordingPresent);
        CHECK(other.m_Preset.quick.RecordDepthX == doctest::Approx(0.9f).epsilon(0.01));
        CHECK(other.m_Preset.quick.RecordDuration == doctest::Approx(preset.quick.RecordDuration));
        CHECK(other.Hear(8) == "llhhllhh");
        other.m_Preset.setAndNotify(kQARecordingPresent, 0);
        other.m_Preset.setFloat(kContrl1, 0.2f);
        CHECK(other.Hear(4) == "llll");
    }
}

TEST_CASE("Sample instrument: a second take changes what was moved, and nothing else")
{
    const CTestHome home("x");
    CMotionInstrument instrument;
    SampleQuasarPreset& preset = instrument.m_Preset;
    // Curves from 8 on are volumes relative to a source's own: with an Amp of 0.5, a curve value
    // of 0.5 is a level of 0.25. The earlier ones are taken as they are.
    const auto level = [&](int iCurve, float fTime) { // as the source hears it
        auto const& curve = preset.msegs[iCurve].envelope;
        float aValues[2];
        curve.getValueAt(fTime, aValues);
        return iCurve >= 8 ? aValues[0] * preset.sources[iCurve - 8].Amp.m_fValue : aValues[0];
    };
    preset.setFloat(kAAmp, 0.5f);
    instrument.RecordJump();
    REQUIRE(preset.quick.RecordingPresent);
    const float fDuration = preset.quick.RecordDuration;

    // The volume is held for half a second; the position isn't, though the whole motion was shifted meanwhile
    preset.setFloat(kQARecordDuration, fDuration);
    instrument.Choose(kQARecordEnable, 1);
    // The note lasts longer than the motion's 2 seconds, which mustn't change its length. A window
    // of 0.01 seconds is about one block, so the hold isn't sent over and over. 0.8 lies within
    // the hold, 0.3 and 1.5 outside it, where the volume of 0.5 has to survive.
    instrument.PlayNote(2.5, [&](double d) {
        if (d >= 0.5 && d < 0.51)
            instrument.Hold(kAAmp, true);
        if (d >= 0.6 && d < 0.9)
            preset.setFloat(kAAmp, 0.25f);
        if (d >= 1.0 && d < 1.01)
            instrument.Hold(kAAmp, false);
    });
    CHECK_FALSE(preset.quick.RecordEnable);
    CHECK(preset.quick.RecordDuration == doctest::Approx(fDuration));
    CHECK(level(8, 0.3f) == doctest::Approx(0.5f).epsilon(0.02));
    CHECK(level(8, 0.8f) == doctest::Approx(0.25f).epsilon(0.02));
    CHECK(level(8, 1.5f) == doctest::Approx(0.5f).epsilon(0.02));
    CHECK(level(0, 0.5f) == doctest::Approx(0.2f));
    CHECK(level(0, 1.5f) == doctest::Approx(0.7f));

    // What is drawn is what is heard
    instrument.Note(instrument.m_lPosition, 60, 100);
    const struct
    {
        double m_dUntil;
        float m_fPosition, m_fVolume;
    } aShown[] = { { 0.3, 0.2f, 0.5f }, { 0.8, 0.2f, 0.25f }, { 1.5, 0.7f, 0.5f } };
    for (double d = 0.0; auto const& shown : aShown) {
        instrument.Play(shown.m_dUntil - d);
        d = shown.m_dUntil;
        CHECK(preset.getMotionXPosForSource(0) == doctest::Approx(shown.m_fPosition).epsilon(0.02));
        CHECK(preset.getMotionVolumeForSource(0) == doctest::Approx(shown.m_fVolume).epsilon(0.02));
    }
    instrument.Note(instrument.m_lPosition, 60, 0);
    instrument.Play(1.0);

    // Twice as slow, and only the second half
    preset.setFloat(kQARecordDuration, 2.0f * fDuration);
    CHECK(preset.msegs[0].envelope.maxX() == doctest::Approx(4.0f).epsilon(0.03));
    preset.setFloat(kQARecordLoopStart, 0.6f);
    // The motion now takes 4 seconds and turns high at 2. The first eight letters are one full
    // pass; after that it repeats from 0.6 of its length, 2.4 seconds, and is high throughout.
    CHECK(instrument.Hear(16).substr(8) == "hhhhhhhh");
    preset.setFloat(kQARecordDuration, 0.0f); // and back from nothing
    preset.setFloat(kQARecordDuration, fDuration);
    // A length of 0 must not flatten the curve: its shape returns with the length.
    CHECK(level(0, 0.5f) == doctest::Approx(0.2f));

    // What is cleared piece by piece is gone in the end
    const KolxReleaseScope scope;
    // 99 isn't among the numbers 0 to 11 that get cleared here, and 0 takes away the position, so
    // the volume's motion is still there after both.
    instrument.m_Shell.Notify(1010, KolxLend(KolxNumberWithInt(99)));
    instrument.m_Shell.Notify(1010, KolxLend(KolxNumberWithInt(0)));
    CHECK_FALSE(preset.sources[0].Pos.isSlotActive(5));
    CHECK(preset.sources[0].Amp.isSlotActive(8));
    for (int i = 1; i < 12; ++i)
        instrument.m_Shell.Notify(1010, KolxLend(KolxNumberWithInt(i)));
    CHECK_FALSE(preset.quick.RecordingPresent);
    CHECK_FALSE(preset.sources[0].Amp.isSlotActive(8));
}

TEST_CASE("Sample instrument: recorded heights do what they did while they were played")
{
    const CTestHome home("x");
    CMotionInstrument instrument;
    SampleQuasarPreset& preset = instrument.m_Preset;
    constexpr int kWaveformY = 1;
    const auto swell = [&](std::function<void(double)> const& move) { // how loud a note's two halves are
        double aLevels[2] = {};
        instrument.Note(instrument.m_lPosition, 60, 100);
        // Each step is one block, provided that 480 frames last at least 0.005 seconds. Of each
        // half only steps 30 to 79 are summed, which leaves out the change between them. The sums
        // of squares become decibels at the end.
        for (int i = 0; i < 200; ++i) {
            instrument.Play(0.005, [&](double) { move(0.01 * i); });
            for (size_t n = 0; n < 480 && i % 100 >= 30 && i % 100 < 80; ++n)
                aLevels[i / 100] += double(instrument.m_vOut[0][n] * instrument.m_vOut[0][n]);
        }
        instrument.Note(instrument.m_lPosition, 60, 0);
        instrument.Play(1.0);
        return std::pair(10.0 * std::log10(aLevels[0]), 10.0 * std::log10(aLevels[1]));
    };
    preset.set(kQASelectedParamID, kAAmp);
    preset.set(kQAModSource2, kWaveformY);
    instrument.Choose(kQARecordEnable, 1);
    const auto [dSoft, dLoud] = swell([&](double d) { preset.setFloat(kContrl5, d < 1.0 ? 0.3f : 0.9f); });
    CHECK(dLoud > dSoft + 20.0);
    // Plays the motion with nothing moved by hand and compares the loud half: above 0 means
    // quieter than during the take, and less than 3 dB either way counts as equal.
    const auto softer = [&, fLoud = dLoud] { return fLoud - swell([](double) {}).second; }; // than it was played
    CHECK(std::abs(softer()) < 3.0);

    // Songs from before the handle left its share to the motion go on as they were
    auto& volume = preset.sources[0].Amp;
    for (const bool bOld : { false, true }) {
        CAPTURE(bOld);
        constexpr int kSlot = 1;
        if (bOld)
            volume.getSlotSignal(kSlot)->clearSlot(0);
        // With the slot cleared, the saved settings are like an old song's. Going to another play
        // mode and back must not fill it again, so the loud half stays more than 6 dB softer
        // there.
        const std::vector<char> vSong = SettingOf(instrument.m_Shell);
        REQUIRE(instrument.m_Shell.SetSettings(vSong.data(), long(vSong.size()), 0, nullptr) == 0);
        instrument.Finish();
        preset.set(kQAPlayMode, kQuickClassic);
        preset.set(kQAPlayMode, kQuickScrub);
        CHECK((volume.getSlotSignal(kSlot)->getSlotSelector(0) == kModNone) == bOld);
        CHECK((softer() > 6.0) == bOld);
    }
    preset.set(kQASelectedParamID, kAAmp);
    // The last pass left the slot empty; switching the modulation on fills it.
    preset.set(kMr2On, 1); // by hand
    CHECK(volume.getSlotSignal(1)->getSlotSelector(0) != kModNone);

    // A play mode's control has a curve, and they share it
    preset.set(kQAPlayMode, kQuickClassic);
    preset.set(kQASelectedParamID, kXyPad1x);
    preset.set(kQAModSource3, kWaveformY);
    auto const& speed = preset.sources[0].Strtch;
    for (int i = 0; i < 2; ++i) {
        constexpr int kHandle = SampleQuasarPreset::kPlayModeModSlot, kMotion = 5;
        CHECK(speed.getSlotOption(kMotion) == speed.getSlotOption(kHandle));
        CHECK(speed.getSlotDepth(kMotion) == 1.0f);
        CHECK(speed.modData()->m_aDepths[kHandle].getSlotDepth(0) == 0.0f);
        preset.set(kQAPlayMode, kQuickBow);
        preset.set(kQAPlayMode, kQuickClassic);
    }
}

TEST_CASE("Sample instrument: a handle that is pressed with the take leaves the rest of its motion, and its length")
{
    const CTestHome home("x");
    CMotionInstrument instrument;
    SampleQuasarPreset& preset = instrument.m_Preset;
    instrument.RecordJump();
    auto const &curve = preset.msegs[0].envelope, &other = preset.msegs[1].envelope;
    // Play stops before 2.5 seconds, so with that value the release never comes and 0.9 covers the
    // whole curve; the third take repeats this on a curve that is flat already. Let go at 0.5, the
    // rest keeps the first recording's 0.2 and 0.7.
    for (const double dHeld : { 0.5, 2.5, 2.5 }) {
        instrument.Choose(kQARecordEnable, 1);
        preset.setFloat(kContrl1, 0.9f);
        preset.notifyTouchedNote(true, 0);
        instrument.PlayNote(2.5, [&](double d) {
            if (d >= dHeld && d < dHeld + 0.01)
                preset.notifyTouchedNote(false, 0);
        });
        CHECK_FALSE(preset.quick.RecordEnable);
        CHECK(curve.getCurveValueAt(0.3f) == doctest::Approx(0.9f));
        CHECK(curve.getCurveValueAt(0.8f) == doctest::Approx(dHeld < 1.0 ? 0.2f : 0.9f));
        CHECK(curve.getCurveValueAt(1.5f) == doctest::Approx(dHeld < 1.0 ? 0.7f : 0.9f));
        CHECK(curve.maxX() == other.maxX());
    }
}

TEST_CASE("Sample instrument: a take ends with the last note, whatever ends it")
{
    const CTestHome home("x");
    const struct
    {
        char m_aWhat[32];
        int m_iController; // -1: the host stops
    } aCases[] = { { "the pedal", 64 }, { "all notes off", 123 }, { "all sound off", 120 }, { "the song", -1 } };
    for (int iMode : { kQuickClassic, kQuickArp })
        for (auto const& c : aCases) {
            CAPTURE(iMode);
            CAPTURE(c.m_aWhat);
            CMotionInstrument instrument;
            const auto control = [&](int iController, int iValue) {
                CMidiEvent<ZeroExtension> event(instrument.m_lPosition, 0xB0, iController, iValue);
                instrument.m_Shell.MidiEvent(&event);
            };
            instrument.m_Preset.set(kQAPlayMode, iMode);
            instrument.Choose(kQARecordEnable, 1);
            // The pedal goes down before the note, so the note still sounds when the key is
            // released halfway, and the take goes on.
            if (c.m_iController == 64)
                control(64, 127);
            instrument.Note(instrument.m_lPosition, 60, 100);
            instrument.Play(0.5);
            if (c.m_iController == 64)
                instrument.Note(instrument.m_lPosition, 60, 0);
            instrument.Play(0.5);
            CHECK(instrument.m_Preset.isRecordingMotion());
            // A value of 0 lifts the pedal; where there is no controller, Reset stands for the
            // host's stop.
            c.m_iController < 0 ? instrument.m_Shell.Reset() : control(c.m_iController, 0);
            instrument.Play(1.0);
            CHECK_FALSE(instrument.m_Preset.quick.RecordEnable);
            // Half a second twice makes 1 second; what is played after the end isn't part of it.
            CHECK(instrument.m_Preset.msegs[0].envelope.maxX() == doctest::Approx(1.0f).epsilon(0.05));
        }
}

TEST_CASE("Sample instrument: when a take begins and ends")
{
    const CTestHome home("x");
    const struct
    {
        char m_aWhat[48];
        int m_iTrigger, m_iMode;
        bool m_bTouched, m_bSwitchedOff, m_bThere; // by hand, while the note is held
    } aCases[] = {
        { "with a note", 0, 0, false, false, true },
        { "with a note and a touch", 1, 0, true, false, true },
        { "there was no touch", 1, 0, false, false, false },
        { "switched off while the note is held", 0, 0, false, true, true },
        { "nothing to be trimmed", 0, 1, false, false, false },
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_aWhat);
        CMotionInstrument instrument;
        SampleQuasarPreset& preset = instrument.m_Preset;
        preset.set(kQARecordTrigger, c.m_iTrigger);
        preset.set(kQARecordMode, c.m_iMode);
        preset.setFloat(kQARecordDuration, 1.0f); // of no motion
        instrument.Choose(kQARecordEnable, 1);
        instrument.Play(0.5); // nothing happens before the note
        instrument.Note(instrument.m_lPosition, 60, 100);
        instrument.Play(1.0, [&](double d) {
            // The touch comes halfway through the note, yet the curve is 1 second long here too,
            // counted from the note.
            if (c.m_bTouched && d >= 0.5 && d < 0.51)
                preset.notifyTouchedNote(true, 0);
        });
        // True even where no touch came; whether anything is kept shows only after the take has
        // ended.
        CHECK(preset.isRecordingMotion());
        if (c.m_bSwitchedOff)
            instrument.Choose(kQARecordEnable, 0);
        instrument.Note(instrument.m_lPosition, 60, 0);
        instrument.Play(1.0);
        CHECK_FALSE(preset.quick.RecordEnable);
        CHECK(preset.quick.RecordingPresent == c.m_bThere);
        if (c.m_bThere)
            CHECK(preset.msegs[0].envelope.maxX() == doctest::Approx(1.0f).epsilon(0.05));
    }
}

TEST_CASE("Sample instrument: a handle's recorded height moves what the handle drives")
{
    const CTestHome home("x");
    CMotionInstrument instrument;
    SampleQuasarPreset& preset = instrument.m_Preset;
    constexpr int kWaveformY = 1;
    preset.set(kQASelectedParamID, kAPan);
    preset.set(kQAModSource1, kWaveformY);
    preset.setFloat(kAPan, 0.5f);
    instrument.Choose(kQARecordEnable, 1);
    instrument.PlayNote(2.0, [&](double d) { preset.setFloat(kContrl5, d < 1.0 ? 0.1f : 0.9f); });
    // Sums the size of both channels over 40 times 512 frames and takes their difference as a
    // share of the whole; there has to be sound, or it would divide 0 by 0.
    const auto side = [&] { // -1 to 1
        double dLeft = 0.0, dRight = 0.0;
        for (int n = 0; n < 40; ++n) {
            instrument.Run(512);
            for (size_t i = 0; i < 512; ++i) {
                dLeft += std::abs(double(instrument.m_vOut[0][i]));
                dRight += std::abs(double(instrument.m_vOut[1][i]));
            }
        }
        return (dRight - dLeft) / (dRight + dLeft);
    };
    // The first reading has to end before the motion's change at 1 second, and the next has to
    // start after it. At full depth 0.1 and 0.9 lie equally far from the middle, so the two
    // readings cancel; at depth 0 both stay in the middle and hardly differ.
    for (float fDepth : { 1.0f, 0.0f }) {
        preset.setFloat(kQARecordDepthY, fDepth);
        instrument.Note(instrument.m_lPosition, 60, 100);
        instrument.Play(0.3);
        const double dFirst = side();
        instrument.Play(0.6);
        const double dThen = side();
        CHECK(std::abs(dThen + dFirst) < 0.1);
        CHECK((dThen - dFirst > 0.5) == (fDepth == 1.0f));
        instrument.Note(instrument.m_lPosition, 60, 0);
        instrument.Play(1.0);
    }
    constexpr int kSlot = 5;
    preset.setFloat(kQARecordDepthY, 1.0f);

    // The first knob has it in each effect, and none that was left
    instrument.Choose(kQAS1SynthMode, kQuickSpectral);
    instrument.Finish();
    // The first effect comes twice, so the slot has to move over and back, with one of the two
    // active at a time.
    for (int iEffect : { kQuickLowHighCut, kQuickMetalize, kQuickLowHighCut }) {
        preset.set(kQAS1SynthModeSpec, iEffect);
        instrument.Finish();
        CHECK(preset.sources[0].SpHp.isSlotActive(kSlot) == (iEffect == kQuickLowHighCut));
        CHECK(preset.sources[0].SpEP[0].isSlotActive(kSlot) == (iEffect == kQuickMetalize));
    }

    // Until something else does
    CHECK(preset.sources[0].Pan.isSlotActive(kSlot));
    preset.set(kQAModSource1, 0);
    CHECK_FALSE(preset.sources[0].Pan.isSlotActive(kSlot));
    preset.set(kQAPlayMode, kQuickClassic);
    preset.set(kQASelectedParamID, kXyPad1x); // the speed
    preset.set(kQAModSource3, kWaveformY);
    CHECK(preset.sources[0].Strtch.isSlotActive(kSlot));
    preset.set(kQAPlayMode, kQuickScrub);
    CHECK_FALSE(preset.sources[0].Strtch.isSlotActive(kSlot));
}
