// Songs change sounds on the beat, together with notes, and bounces hardly ever call idle
#include "Sound.h"
#include "framework/TestHost.h"
#include "instruments/monolith/MonolithParams.h"
#include <cstring>
#include <doctest/doctest.h>

using namespace Monolith;

CPlugInShell* NewInstanceCMonolithShell();

// Wraps one plug-in instance and its host. Controls go in through Set or Automate, MIDI through
// Midi, and Play returns just the audio made since the call before it, so the order of calls in a
// test is the order of events in the song.
struct TMonolithSong
{
    using TValues = std::vector<std::pair<long, float>>;

    explicit TMonolithSong(TValues const& vValues = {}, float fFs = 48000.0f)
        : m_fFs(fFs), m_PlugIn(NewInstanceCMonolithShell(), 0, fFs)
    {
        REQUIRE(m_PlugIn.m_lStatus == 0);
        Set(vValues);
    }
    // Goes through the pairs in their order, one control at a time, so a later pair finds what the
    // earlier ones have done. The source tells a user's edit from the song's automation, which
    // matters for choosing a scene while the song runs.
    void Set(TValues const& vValues, EventSource eSource = kSourceUser)
    {
        for (auto [i, f] : vValues)
            m_PlugIn->GetController(int(i))->SetValue(f, CCTRLController::kModeHost, nullptr, -1, eSource);
    }
    void Automate(TValues const& vValues) { Set(vValues, kSourceAutomation); }
    float operator[](long i) { return m_PlugIn->CtrlValue(i); }
    // The event is stamped with the plug-in's current position, so messages sent between two calls
    // of Play share one frame.
    void Midi(int iStatus, int iData1, int iData2)
    {
        CMidiEvent<ZeroExtension> event(m_PlugIn.m_lPosition, uint8_t(iStatus), iData1, iData2);
        m_PlugIn->MidiEvent(&event);
    }
    TSound Play(double dSeconds)
    {
        TSound sound(2);
        // n gets its value in the body, in the call of Run, before the loop's last part subtracts
        // it. 0.02 seconds at 48000 Hz are 960 frames, thus a block of 512 and one of 448. Zero
        // seconds run no block and return two empty channels.
        for (long lLeft = std::lround(dSeconds * m_fFs), n; lLeft > 0; lLeft -= n) {
            m_PlugIn.Run(n = std::min(lLeft, 512L));
            for (size_t c = 0; c < 2; ++c)
                sound[c].insert(sound[c].end(), m_PlugIn.m_vOut[c].begin(), m_PlugIn.m_vOut[c].begin() + n);
        }
        return sound;
    }
    std::vector<unsigned char> Setting() { return SettingOf<unsigned char>(*m_PlugIn); }
    void Load(std::vector<unsigned char> const& v)
    {
        REQUIRE(m_PlugIn->SetSettings(v.data(), long(v.size()), 0, nullptr) == 0);
    }

    float m_fFs;
    CTestPlugIn m_PlugIn;
};

// The first three are status bytes for the first MIDI channel. The others are controller numbers,
// which go into the first data byte behind kControl.
enum : int { kNoteOn = 0x90, kNoteOff = 0x80, kControl = 0xB0, kWheel = 1, kStickX = 16, kStickY = 17 };

// Scene 0 is the centre, 1 the corner at x = -1, y = 1, and 2 the corner at 1, 1. While the
// transport runs, automation and the stick move the pad but must leave kSelectedPoint at 0; a
// user's move still chooses.
TEST_CASE("Monolith: a song leads the morph pad without choosing the scene that its other automation edits")
{
    TMonolithSong song;
    // Stick values from 0 to 127 stand for -1 to 1 on each axis. The short Play lets the
    // controllers act before the scene is read.
    const auto stick = [&](int iX, int iY) {
        song.Midi(kControl, kStickX, iX);
        song.Midi(kControl, kStickY, iY);
        song.Play(0.02);
        return song[kSelectedPoint];
    };
    song.m_PlugIn.m_Transport.Play();
    song.Automate({ { kMorphX, 1.0f }, { kMorphY, 1.0f } });
    CHECK(song[kSelectedPoint] == 0.0f);
    CHECK(stick(0, 0) == 0.0f);
    CHECK(song[kMorphX] == -1.0f);
    song.Automate({ { kMorphX, 0.0f } }); // finds the pad where the stick has left it
    song.Play(0.02);
    CHECK(song[kMorphX] == 0.0f);

    song.Set({ { kMorphX, 1.0f }, { kMorphY, 1.0f } });
    CHECK(song[kSelectedPoint] == 2.0f);
    // With the transport stopped the stick chooses again: 0, 127 is the corner at -1, 1, so scene
    // 1.
    song.m_PlugIn.m_Transport.Stop();
    song.Play(0.02);
    CHECK(stick(0, 127) == 1.0f);
}

// Ten moves, 0.1 seconds apart, lie between the note on and the note off, so about a second has to
// be recorded. A sum well below that would mean that the recording began late or ended with
// something played earlier.
TEST_CASE("Monolith: a recording lasts as long as what is played, whatever was played before")
{
    enum EBefore { kNothing, kManyNotes, kAllSoundOff };
    const struct
    {
        char m_aWhat[40];
        EBefore m_eBefore;
        float m_fKeyboard, m_fTrigger;
        int m_iStatus; // of what moves
    } aCases[] = {
        { "a new instance", kNothing, 2, 1, kControl },     { "a voice is taken away", kManyNotes, 2, 1, kControl },
        { "from the note on", kManyNotes, 2, 0, kControl }, { "one voice", kManyNotes, 5, 0, kControl },
        { "the host jumps", kAllSoundOff, 2, 0, kControl }, { "the key is pressed", kNothing, 2, 1, 0xA0 },
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_aWhat);
        // Polyphonic pressure carries the key and then the amount, a control change the
        // controller's number and then its value. The envelope's assignment and the first data
        // byte below must both fit the kind of message.
        const bool bPressure = c.m_iStatus == 0xA0;
        TMonolithSong song({ { kKeyboardMode, c.m_fKeyboard }, { kAmpRelease, 20.0f }, { kAssignments, 1.0f } });
        song.Set({ { kEnv1Assign, bPressure ? 130.0f : 1.0f }, { kEnv1RecordTrigger, c.m_fTrigger } });
        // Five short notes, each let go after 10 ms, leave voices in use or fading when the
        // recorded note comes. The other cases skip this loop.
        for (int k = 0; k < 5 && c.m_eBefore == kManyNotes; ++k) {
            song.Midi(kNoteOn, 50 + k, 100);
            song.Play(0.01);
            song.Midi(kNoteOff, 50 + k, 0);
        }
        if (c.m_eBefore == kAllSoundOff)
            song.Midi(kNoteOn, 50, 100);
        song.Play(0.01);
        song.Set({ { kEnv1Record, 1.0f } });
        // Controller 120 silences the held note 50 after recording has been switched on and
        // directly before the note to be recorded, so the recording must not end with that
        // silence.
        if (c.m_eBefore == kAllSoundOff)
            song.Midi(kControl, 120, 0);
        song.Midi(kNoteOn, 60, 100);
        for (int i = 1; i <= 10; ++i) {
            // 12 * i climbs from 12 to 120, within a data byte, which is why the second level must
            // come out above the first.
            song.Midi(c.m_iStatus, bPressure ? 60 : kWheel, 12 * i);
            song.Play(0.1);
        }
        song.Midi(kNoteOff, 60, 0);
        song.Play(0.5);
        // The switch, times and levels are read behind Idle, after half a second for the release
        // of 20 ms to end.
        song.m_PlugIn->Idle();
        CHECK(song[kEnv1Record] == 0.0f);
        // The envelope's four times lie four parameters apart; their sum is the length of the
        // recording in milliseconds.
        float fMs = 0.0f;
        for (long k = 0; k < 4; ++k)
            fMs += song[kEnv1Time1 + 4 * k];
        CHECK(fMs > 900.0f);
        CHECK(song[kEnv1Level2] > song[kEnv1Level1]);
    }
}

// The key goes down at 0.1 seconds. A pedal pressed at 0.11 and released at 1.0 gives 890 ms; one
// pressed at 0.05 waits for the key and gives 900. Where the pedal comes up at or shortly after
// the key, the next press counts: from 0.34 to 1.0 are 660 ms.
TEST_CASE("Monolith: a recording by key and pedal begins with both, whichever was first")
{
    constexpr int kPedal = 64;
    const struct
    {
        char m_aWhat[48];
        std::vector<std::pair<double, int>> m_vPedal; // seconds, and its value
        // Zero stands for no recording: key and pedal are never down together, so kEnv1Record has
        // to stay on.
        float m_fMs;                                  // of the recording
    } aCases[] = {
        { "the key first", { { 0.11, 127 }, { 1.0, 0 } }, 890.0f },
        { "the pedal first", { { 0.05, 127 }, { 1.0, 0 } }, 900.0f },
        { "the pedal changes behind the key", { { 0.01, 127 }, { 0.19, 0 }, { 0.34, 127 }, { 1.0, 0 } }, 660.0f },
        { "the pedal comes up with the key", { { 0.01, 127 }, { 0.1, 0 }, { 0.34, 127 }, { 1.0, 0 } }, 660.0f },
        { "the pedal is up again", { { 0.01, 127 }, { 0.05, 0 } }, 0.0f }
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_aWhat);
        TMonolithSong song({ { kAssignments, 1.0f }, { kEnv1Assign, 1.0f }, { kEnv1RecordTrigger, 2.0f } });
        song.Set({ { kEnv1Record, 1.0f } });
        for (int i = 0; i < 150; ++i) { // by hundredths of a second
            // The note goes ahead of the pedal within the same step. The case in which the pedal
            // comes up with the key depends on this, as its change at 0.1 seconds then reaches a
            // key that is already down.
            if (i == 10)
                song.Midi(kNoteOn, 60, 100);
            for (auto [dTime, iValue] : c.m_vPedal)
                if (std::lround(100.0 * dTime) == i)
                    song.Midi(kControl, kPedal, iValue);
            // The wheel rises by one in every second step, up to 74, so there is movement to
            // record wherever the recording begins.
            song.Midi(kControl, kWheel, i / 2);
            song.Play(0.01);
        }
        song.m_PlugIn->Idle();
        CHECK((song[kEnv1Record] == 0.0f) == (c.m_fMs > 0.0f));
        float fMs = 0.0f;
        for (long k = 0; k < 4; ++k)
            fMs += song[kEnv1Time1 + 4 * k];
        // The tolerance is about 45 ms at 900, enough to tell 660 from 900 but not 890 from 900.
        if (c.m_fMs > 0.0f)
            CHECK(fMs == doctest::Approx(c.m_fMs).epsilon(0.05));
    }
}

TEST_CASE("Monolith: what was recorded to the beat keeps it, and older sounds go on as they did")
{
    // The wheel leads the sound from the left to the right after 2.5 seconds
    const TMonolithSong::TValues vSound = {
        { kObject1Type, 5 }, { kEnv1On1, 1 }, { kEnv1Target1, 32 }, { kEnv1Amount1, 1 }, { kPickupStereo, 0 }
    };
    // Plays one note of 4.7 seconds and finds where it crosses from left to right. With bWheel the
    // wheel makes the move at 2.5 seconds; without it the recorded envelope has to.
    const auto place = [](TMonolithSong& song, bool bWheel) { // when, in seconds
        song.Midi(kNoteOn, 48, 100);
        TSound sound = song.Play(2.5);
        if (bWheel)
            song.Midi(kControl, kWheel, 127);
        const TSound later = song.Play(2.2); // its segments lie between the steps of their faders
        song.Midi(kNoteOff, 48, 0);
        for (size_t c = 0; c < 2; ++c)
            sound[c].insert(sound[c].end(), later[c].begin(), later[c].end());
        // Starts behind the blow, at 0.5 seconds for 48000 Hz, and moves a window of 480 frames on
        // by 48 until the left is no louder than half the right. Counts are in frames, so at 96000
        // Hz the steps are half as long, and the division by the rate makes results comparable. If
        // nothing crosses, the result is near the end of the sound.
        size_t u = 24000;
        while (u + 480 < sound[0].size() && Peak(sound[0], u, u + 480) > 0.5f * Peak(sound[1], u, u + 480))
            u += 48;
        return double(u) / double(song.m_fFs);
    };
    TMonolithSong song(vSound), loaded;
    song.Set({ { kEnv1RecordTrigger, 0 }, { kEnv1Record, 1 }, { kAmpRelease, 100 } });
    const double dPlayed = place(song, true);
    song.Play(1.0);
    song.m_PlugIn->Idle();
    // The wheel goes back to zero, so that in the next pass only the envelope can move the sound.
    song.Midi(kControl, kWheel, 0);
    REQUIRE(song[kEnv1RunMode] == 2.0f);
    CHECK(std::abs(place(song, false) - dPlayed) < 0.01);
    std::vector<unsigned char> vSetting = song.Setting();
    loaded.Load(vSetting);
    CHECK(std::abs(place(loaded, false) - dPlayed) < 0.01);

    // Also at other rates, and as it was recorded behind an edit
    for (float fFs : { 44100.0f, 96000.0f }) {
        CAPTURE(fFs);
        TMonolithSong other({}, fFs);
        other.Load(vSetting);
        CHECK(std::abs(place(other, false) - dPlayed) < 0.01);
        // Editing a level departs from the recording and data mode 3 brings it back; its timing
        // must survive that as well.
        other.Set({ { kEnv1Level4, 0.1f } });
        other.Set({ { kEnv1DataMode, 3 } });
        other.Play(1.0);
        CHECK(std::abs(place(other, false) - dPlayed) < 0.01);
    }

    // Those have no record of the times
    static constexpr char kTimes[] = "EMIT";
    // Overwriting the tag's first byte makes the setting look like one without these times. The
    // REQUIRE comes first because writing through the end iterator would be undefined.
    const auto i = std::search(vSetting.begin(), vSetting.end(), kTimes, kTimes + 4);
    REQUIRE(i != vSetting.end());
    *i = 0;
    TMonolithSong old;
    old.Load(vSetting);
    const double dOld = place(old, false);
    // The difference is demanded on purpose: an older setting must keep the timing it has had,
    // even where that is more than 20 ms from what was played.
    CHECK(std::abs(dOld - dPlayed) > 0.02);
    old.Set({ { kEnv1Level4, 0.1f } });
    old.Set({ { kEnv1DataMode, 3 } }); // the recording again
    old.Play(1.0);
    CHECK(std::abs(place(old, false) - dOld) < 0.005);
}

TEST_CASE("Monolith: what comes together with a note counts for it, also where its string still rings")
{
    enum EMove { kByWheel, kByWheelBehindIt, kByPressure, kByStick, kByAutomation };
    // In the scene cases both corners at x = 1, 2 and 4, get the same strength, so moving only x
    // to 1 is enough, wherever y stands between them.
    const TMonolithSong::TValues vWheel = { { kCtrlAOn1, 1 }, { kCtrlATarget1, 6 }, { kCtrlAAmount1, 0.9f } },
                                 vPressure = { { kAssignments, 1 },
                                               { kCtrlAAssign, 130 },
                                               { kCtrlAOn1, 1 },
                                               { kCtrlATarget1, 6 },
                                               { kCtrlAAmount1, 0.9f } },
                                 vScene = { { MorphParam(2, kMorphObject1Strength), 1 },
                                            { MorphParam(4, kMorphObject1Strength), 1 } };
    const struct
    {
        char m_aWhat[40];
        EMove m_eMove;
        TMonolithSong::TValues m_vSound, m_vAutomation = {};
    } aCases[] = {
        { "the wheel", kByWheel, vWheel },
        { "the wheel, behind the note", kByWheelBehindIt, vWheel },
        { "pressure, once keys have their own", kByPressure, vPressure },
        { "the joystick", kByStick, vScene },
        { "the morph pad", kByAutomation, vScene, { { kMorphX, 1 } } },
        { "the amount of a route", kByAutomation, { { kVeloOn1, 1 }, { kVeloTarget1, 6 } }, { { kVeloAmount1, 1 } } },
        { "the scene", kByAutomation, { { kMorphX, 1 } }, vScene },
    };
    for (auto const& c : aCases)
        for (int iBefore : { 60, 64 }) {
            CAPTURE(c.m_aWhat);
            CAPTURE(iBefore);
            const auto play = [&](bool bAhead) {
                // The weak strength leaves room for the change to be heard, and without the
                // limiter the peaks aren't evened out.
                TMonolithSong song({ { kObject1Strength, 0.1f }, { kLimiterMode, 0 }, { kAutoSelect, 0 } });
                song.Set(c.m_vSound);
                // Called once for each side of the note on; it acts only on the side that belongs
                // to the case, so each play makes its move exactly once.
                const auto move = [&](bool bBehind) {
                    if (bBehind != (c.m_eMove == kByWheelBehindIt))
                        return;
                    if (c.m_eMove == kByPressure)
                        song.Midi(0xD0, 127, 0);
                    else if (c.m_eMove != kByAutomation)
                        song.Midi(kControl, c.m_eMove == kByStick ? kStickX : kWheel, 127);
                    song.Automate(c.m_vAutomation);
                };
                song.Midi(kNoteOn, iBefore, 60);
                // Only the pressure case sends an amount of 1 here, which gives the key a pressure
                // of its own before channel pressure arrives; the others send 0.
                song.Midi(0xA0, iBefore, c.m_eMove == kByPressure);
                song.Play(0.1);
                song.Midi(0xA0, iBefore, 0);
                song.Midi(kNoteOff, iBefore, 0);
                song.Play(0.1);
                if (bAhead) {
                    move(false);
                    move(true);
                    song.Play(0.3);
                } else {
                    song.Play(0.3);
                    move(false);
                }
                // Both ways reach this note after 0.5 seconds, so what is left of the earlier note
                // is equally old. With iBefore at 60 it is the same string, with 64 another.
                song.Midi(kNoteOn, 60, 100);
                if (!bAhead)
                    move(true);
                return Peak(song.Play(0.1));
            };
            CHECK(play(false) == doctest::Approx(play(true)).epsilon(0.1));
        }
}

// The second blow has velocity 1, so nearly all that is heard is the ringing string being moved.
// The same blow without a move gives the bend that is allowed, and from 0.1 seconds on the sound
// must have reached the right.
TEST_CASE("Monolith: a string that rings goes over softly to where the next blow puts it")
{
    const auto play = [](bool bPan, bool bWheel, bool bStrikes) {
        TMonolithSong song({ { kLimiterMode, 0 }, { kCtrlAOn1, 1 }, { kCtrlATarget1, 32 }, { kCtrlAAmount1, 1 } });
        song.Midi(kNoteOn, 48, 127);
        song.Play(0.3);
        song.Midi(kNoteOff, 48, 0);
        if (bPan)
            song.Midi(kControl, 10, 127);
        if (bWheel)
            song.Midi(kControl, kWheel, 127);
        if (bStrikes)
            song.Midi(kNoteOn, 48, 1);
        return song.Play(0.2);
    };
    const float fClick = LargestBend(play(false, false, true)[0]);
    for (bool bPan : { false, true }) {
        const TSound sound = play(bPan, !bPan, true);
        CHECK(LargestBend(sound[0]) < 1.5f * fClick);
        CHECK(Peak(sound[0], 4800) < 0.1f * Peak(sound[1], 4800));
    }
}

// No key is let go, so notes 50 and 52 are tied to the first. The mode changes directly before 50,
// and the peak is taken at 52, where a voice lost in the change would leave silence.
TEST_CASE("Monolith: tied notes go on after a change of the render mode")
{
    for (bool bHigh : { false, true }) {
        TMonolithSong song({ { kKeyboardMode, 6 }, { kObject1Type, 5 }, { kRenderMode, bHigh ? 2 : 0 } });
        song.Midi(kNoteOn, 48, 100);
        song.Play(0.5);
        song.Automate({ { kRenderMode, bHigh ? 0 : 2 } });
        song.Midi(kNoteOn, 50, 100);
        song.Play(0.5);
        song.Midi(kNoteOn, 52, 100);
        CHECK(Peak(song.Play(0.5)) > 0.1f);
    }
}

TEST_CASE("Monolith: wobbles keep the beat wherever the song begins")
{
    // From the middle to the right, and then to the left, in each quarter note
    for (float fVariation : { -1.0f, -0.8f })
        for (double dStart : { 0.0, 2.4 })
            for (double dStands : { 0.0, 0.6171, 0.8 }) {
                CAPTURE(fVariation);
                CAPTURE(dStart);
                CAPTURE(dStands);
                TMonolithSong song({ { kObject1Type, 5 },
                                     { kLfo1SyncMode, 1 },
                                     { kLfo1PhaseVari, fVariation },
                                     { kLfo1On1, 1 },
                                     { kLfo1Target1, 32 },
                                     { kLfo1Amount1, 1 } });
                song.m_PlugIn->GetController(kLfo1Rate)->SetValueFromString("1/4", CCTRLController::kModeHost);
                song.m_PlugIn.m_Transport.Stop();
                // The stopped time lets the LFO stand anywhere when the song jumps; the beat must
                // decide its phase all the same.
                song.Play(dStands);
                song.m_PlugIn.m_Transport.JumpTo(dStart);
                song.m_PlugIn.m_Transport.Play();
                song.Midi(kNoteOn, 48, 100);
                const TSound sound = song.Play(1.5);
                for (double dBeat = std::floor(dStart) + 1.0; dBeat < dStart + 2.0; dBeat += 1.0)
                    for (double dPart : { 0.25, 0.75 }) {
                        // A quarter note is 24000 frames here, half a second at 48000 Hz. The
                        // window reaches 0.02 beats to both sides of the point: for a start at 2.4
                        // and beat 3, the point 3.25 gives frames 19920 to 20880. Counting begins
                        // at the next whole beat, so the one already under way isn't judged.
                        const size_t uFrom = size_t((dBeat + dPart - 0.02 - dStart) * 24000.0), uTo = uFrom + 960;
                        CHECK((Peak(sound[1], uFrom, uTo) > Peak(sound[0], uFrom, uTo)) == (dPart == 0.25));
                    }
            }
}

TEST_CASE("Monolith: what isn't heard doesn't knock, and what moved in a rest has arrived")
{
    // The pad stands in a corner, so the centre's values don't count
    const auto play = [](long lValue) {
        TMonolithSong song({ { kAutoSelect, 0 },
                             { kObject2On, 1 },
                             { kObject2Type, 9 },
                             { kObject2GateMode, 1 },
                             { kWaveShapeOn, 1 },
                             { kFilterOn, 1 },
                             { MorphParam(4, kMorphFilterCutoff), 0.7f } });
        song.Set({ { kMorphX, 1 }, { kMorphY, -1 } });
        song.Midi(kNoteOn, 48, 100);
        song.Play(0.1);
        // -1 plays the reference without a change. Otherwise one of the centre's 22 values moves
        // while the pad stands in scene 4, along with the amount of an LFO route that this sound
        // doesn't switch on.
        if (lValue >= 0)
            song.Automate({ { MorphParam(0, int(lValue)), 0.9f }, { kLfo1Amount1, 0.5f } });
        return song.Play(0.1);
    };
    const TSound still = play(-1);
    for (long lValue = 0; lValue < 22; ++lValue) {
        CAPTURE(lValue);
        CHECK(Difference(play(lValue), still) < 0.05f * Peak(still));
    }

    for (int iExpression : { 20, 127 }) {
        TMonolithSong song({ { kAmpRelease, 20 } });
        // 147 - iExpression swaps 20 and 127, so the level goes up in one pass and down in the
        // other. The change comes after the rest, directly before the second note, whose first 5
        // ms must already match the third note's.
        song.Midi(kControl, 11, 147 - iExpression);
        float afLevel[3];
        for (float& f : afLevel) {
            song.Midi(kNoteOn, 60, 100);
            f = Peak(song.Play(0.005));
            song.Play(0.1);
            song.Midi(kNoteOff, 60, 0);
            song.Play(0.3);
            song.Midi(kControl, 11, iExpression);
        }
        CHECK(afLevel[1] == doctest::Approx(afLevel[2]).epsilon(0.02));
    }
}
