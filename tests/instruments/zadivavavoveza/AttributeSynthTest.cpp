/*
 * Tests the attribute data and the two synthesizers that use it, Analog and FFM. An attribute is a
 * set of offsets to voice parameters, stored in a plist in the user's home and brought into the
 * sound by a parameter, by velocity or by a MIDI controller. Cases that need certain offsets write
 * the plist first and create the plug-in afterwards. They then set parameters by name or index,
 * render notes with PlayNotes and compare pitch, peak or the level of one partial. Attributes are
 * counted from 0 in the data but chosen by ID in the plug-in, so index 2 goes with 1002.
 */
#include "../Player.h"
#include "dsp/Units.h"
#include "instruments/zadivavavoveza/AttributeVoice.h"
#include "TestHome.h"
#include <doctest/doctest.h>
#include <cstdio>
#include <cstring>

CPlugInShell* NewInstanceCZadivavavOvezaShellFFM();
CPlugInShell* NewInstanceCZadivavavOvezaShellAnalog();

// Unnumbered entries continue from the one before: kXValue is 13, kVelocityScalingA 18,
// kMidiAttribute 28 and kFirstOffset 2005. Voice parameters are found by name from kFirstBase on,
// their offsets in the edited attribute from kFirstOffset on.
enum : long {
    kUserLevel = 2,
    kUnison = 5,
    kFix = 11,
    kXAttribute,
    kXValue,
    kVelocityA = 17,
    kVelocityScalingA,
    kMidiController = 27,
    kMidiAttribute,
    kFirstBase = 1001,
    kWriteOffsets = 2003,
    kEditedAttribute,
    kFirstOffset
};

// Looks through 200 indices from iFirst on and sets the first controller of that name, passing
// over gaps and controllers without a short name. The same name can occur among the base values
// and the offsets, so iFirst decides which is meant. An unknown name ends the test case at once
// instead of leaving a value unset.
static void SetNamed(CTestPlugIn& plugIn, char const* pName, float f, int iFirst = kFirstBase)
{
    for (int i = iFirst; i < iFirst + 200; ++i)
        if (CCTRLController* const p = plugIn->GetController(i);
            p && p->m_pShortName && !std::strcmp(p->m_pName, pName)) {
            plugIn->CtrlSetValue(i, f);
            return;
        }
    FAIL(pName);
}

TEST_CASE("Attribute data: files come back as they were written, and damaged ones move nothing")
{
    const CTestHome home("Desktop");
    const CFileRef file("~/Desktop/a.plist");
    // Nothing has been written to the file yet, and the data still has its 20 attributes.
    CHECK(CZadivavavOvezaData(AnalogParameters(), file).NumAttributes() == 20);
    const auto pText = [&](char const* p) {
        const std::string sPath = file.ExpandedPath();
        FILE* const pFile = std::fopen(sPath.c_str(), "w");
        std::fputs(p, pFile);
        std::fclose(pFile);
    };
    // One good offset, one that is not a number, and a string where a second attribute should be.
    // The nan has to read as 0, and the second attribute has to get the ID that belongs to its
    // place, 1001.
    pText("<?xml version=\"1.0\"?><plist "
          "version=\"1.0\"><array><dict><key>AttName</key><string>Warm</string><key>AttID</key>"
          "<integer>7</integer><key>eParaFilterCutoffBase</key><real>-0.5</real><key>eParaNoiseLevel</key><real>nan</"
          "real></dict>"
          "<string>?</string></array></plist>");
    const CZadivavavOvezaData data(AnalogParameters(), file);
    const auto check = [](CZadivavavOvezaData const& d) {
        REQUIRE(d.GetAttributeIndex(7) == 0);
        CHECK(std::string(d.GetAttributeName(0)) == "Warm");
        CHECK(d.GetOffset(0, 21) == -0.5f);
        CHECK(d.GetOffset(0, 19) == 0.0f);
        CHECK(d.GetAttributeID(1) == 1001);
    };
    check(data);
    // The same checks have to hold after writing and reading back, so the replaced values must
    // survive as well.
    REQUIRE(data.WriteOffsets(file));
    check(CZadivavavOvezaData(AnalogParameters(), file));
}

TEST_CASE("Attribute synths: in tune, attributes are heard, and fixing one keeps the sound")
{
    const CTestHome home("Desktop");
    {
        CZadivavavOvezaData data(AnalogParameters(), CFileRef("~/Desktop/none"));
        // Index 2 is the attribute with ID 1002, chosen below through kXAttribute.
        data.SetOffset(2, 21, 0.5f); // cutoff
        REQUIRE(data.WriteOffsets(CFileRef("~/Desktop/ZadivavavOvezaAnalog.plist")));
    }
    CTestPlugIn plugIn(NewInstanceCZadivavavOvezaShellAnalog(), 0, 48000.0f);
    SetNamed(plugIn, "Osc A Saw Level", 0.5f);
    SetNamed(plugIn, "Filter Cutoff Base", 0.4f);
    SetNamed(plugIn, "Env 1 (Ampl) Sustain", 1.0f);
    const auto play = [&] {
        // Resetting first makes the takes comparable, whatever was played in between.
        plugIn->Reset();
        return PlayNotes(plugIn, { { 0.0, 0.8, 57, 127 } }, 1.0);
    };
    const auto bright = [](TSound const& sound) {
        // 4400 Hz is the 20th harmonic of key 57 and the 10th of key 69, so its level rises as the
        // filter opens or FM adds partials. The window ends at sample 28384, before the keys are
        // released at 0.8 seconds.
        return DbFromGain(float(std::abs(Partial(sound[0].data() + 12000, 16384, 4400.0 / 48000.0))));
    };
    const TSound plain = play();
    CHECK(std::abs(CentsOff(plain[0], 0.3, 220.0, 48000.0)) < 0.5);
    CHECK(Peak(plain[0], 45000) < 0.01f); // it ends with its key
    SetNamed(plugIn, "Env 1 (Ampl) Release", 0.8f);
    // With the long release, the earlier notes are still sounding when the same key is struck
    // again. The fourth must not add a fourth voice.
    PlayNotes(plugIn, { { 0.0, 0.1, 57 }, { 0.2, 0.1, 57 }, { 0.4, 0.1, 57 }, { 0.6, 0.1, 57 } }, 0.8);
    CHECK(plugIn->GetNumUsedVoices() == 3); // no key piles up more
    SetNamed(plugIn, "Env 1 (Ampl) Release", 0.0f);
    plugIn->CtrlSetValue(kXAttribute, 1002.0f);
    plugIn->CtrlSetValue(kXValue, 1.0f);
    const TSound open = play();
    CHECK(bright(open) > bright(plain) + 15.0f);
    // Works like a button: it falls back to 0 by itself and takes kXValue to 0 too. As the sound
    // must stay bright without the attribute, its effect has to end up in the settings, which the
    // second instance then confirms by loading them.
    plugIn->CtrlSetValue(kFix, 1.0f);
    CHECK(plugIn->CtrlValue(kXValue) == 0.0f);
    CHECK(plugIn->CtrlValue(kFix) == 0.0f);
    // Approx allows epsilon times one plus the larger magnitude, so at -40 dB this is about 0.8
    // dB.
    CHECK(bright(play()) == doctest::Approx(bright(open)).epsilon(0.02));

    std::vector<char> vBlob = SettingOf(*plugIn);
    CTestPlugIn other(NewInstanceCZadivavavOvezaShellAnalog(), 0, 48000.0f);
    REQUIRE(other->SetSettings(vBlob.data(), long(vBlob.size()), 0, nullptr) == 0);
    CHECK(bright(PlayNotes(other, { { 0.0, 0.8, 57, 127 } }, 1.0)) == doctest::Approx(bright(open)).epsilon(0.02));

    CTestPlugIn fm(NewInstanceCZadivavavOvezaShellFFM(), 0, 48000.0f);
    SetNamed(fm, "Output Level Base", 1.0f);
    SetNamed(fm, "Filter Cutoff Base", 1.0f);
    SetNamed(fm, "Env 1 (Ampl) Sustain", 1.0f);
    const TSound sine = PlayNotes(fm, { { 0.0, 0.8, 69, 100 } }, 1.0, 100);
    CHECK(std::abs(CentsOff(sine[0], 0.3, 440.0, 48000.0)) < 0.5);
    // The bend arrives while no key is down, so the next note has to take it up: two semitones
    // above 440 Hz is 493.883 Hz.
    CMidiEvent<ZeroExtension> bend(fm.m_lPosition, 0xE0, 127, 127); // up by a tone before the key
    fm->MidiEvent(&bend);
    CHECK(std::abs(CentsOff(PlayNotes(fm, { { 0.0, 0.8, 69, 100 } }, 1.0)[0], 0.0, 493.883, 48000.0)) < 2.0);
    // The bend must be gone for the next comparison, since 4400 Hz is a harmonic of 440 Hz but not
    // of 493.883 Hz.
    fm->Reset();
    SetNamed(fm, "FM Mod A to A Base", 0.5f);
    CHECK(bright(PlayNotes(fm, { { 0.0, 0.8, 69, 100 } }, 1.0)) > bright(sine) + 20.0f);
}

// In dB
static float LevelAt(TSound const& sound, double dHz)
{
    // Measures from 0.25 to 0.45 seconds, so the note has to be held at least that long. The 9600
    // samples contain whole cycles of each multiple of 5 Hz, such as 220, 440 and 4400.
    return DbFromGain(float(std::abs(Partial(sound[0].data() + 12000, 9600, dHz / 48000.0))));
}

TEST_CASE("Attribute synths: a note sounds as it did at first, whatever was played and turned before")
{
    const CTestHome home("Desktop");
    struct TValue
    {
        char const* m_pName;
        float m_fValue;
    };
    // m_Sound has to name each value that m_Meanwhile changes, because playing it again is what
    // restores them. m_dHz is a frequency where both sources meet: an octave apart, 440 Hz is the
    // second harmonic of one and the fundamental of the other.
    const struct
    {
        char m_aWhat[30];
        CPlugInShell* (*m_pNew)();
        std::initializer_list<TValue> m_Sound, m_Meanwhile;
        double m_dHz;
    } aCases[] = {
        { "a wave is away",
          NewInstanceCZadivavavOvezaShellAnalog,
          { { "Osc A Saw Level", 0.5f }, { "Osc B Saw Level", 0.5f } },
          { { "Osc B Saw Level", 0.0f } },
          220.0 },
        { "an octave apart",
          NewInstanceCZadivavavOvezaShellAnalog,
          { { "Osc A Saw Level", 0.5f }, { "Osc B Saw Level", 0.5f }, { "Osc B Pitch Base", 0.5f } },
          { { "Osc B Saw Level", 0.0f } },
          440.0 },
        { "detuned for a while",
          NewInstanceCZadivavavOvezaShellAnalog,
          { { "Osc A Saw Level", 0.5f }, { "Osc B Saw Level", 0.5f }, { "Osc B Pitch Base", 0.0f } },
          { { "Osc B Pitch Base", 0.3f } },
          220.0 },
        { "noise alone",
          NewInstanceCZadivavavOvezaShellAnalog,
          { { "Osc A Saw Level", 0.5f }, { "Osc B Saw Level", 0.5f }, { "Noise Level", 0.0f } },
          { { "Osc A Saw Level", 0.0f }, { "Osc B Saw Level", 0.0f }, { "Noise Level", 0.5f } },
          220.0 },
        { "inharmonic FM",
          NewInstanceCZadivavavOvezaShellFFM,
          { { "Output Level Base", 1.0f },
            { "Output Mix AB Base", 0.5f },
            { "FM Mod A to B Base", 0.3f },
            { "Inharmonicity Base", 0.0f } },
          { { "Inharmonicity Base", 0.3f } },
          220.0 },
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_aWhat);
        CTestPlugIn plugIn(c.m_pNew(), 0, 48000.0f);
        const auto play = [&](std::initializer_list<TValue> values) {
            for (TValue const& value : values)
                SetNamed(plugIn, value.m_pName, value.m_fValue);
            // 0.4712 seconds are about 103.7 cycles of 220 Hz, so the next note can't match the
            // first merely because a cycle had just been completed. The release still comes after
            // the window of LevelAt.
            return LevelAt(PlayNotes(plugIn, { { 0.0, 0.4712, 57 } }, 0.6), c.m_dHz); // no whole cycles
        };
        SetNamed(plugIn, "Env 1 (Ampl) Sustain", 1.0f);
        SetNamed(plugIn, "Filter Cutoff Base", 1.0f);
        // The first take of a new instance is the reference for the three rounds below. Each of
        // them plays another key and the changed sound before it returns.
        const float fExpected = play(c.m_Sound);
        for (int i = 0; i < 3; ++i) {
            PlayNotes(plugIn, { { 0.0, 0.1, 50 + i } }, 0.2);
            play(c.m_Meanwhile);
            CHECK(std::abs(play(c.m_Sound) - fExpected) < 0.3f);
        }
    }
}

TEST_CASE("Attribute synths: notes and songs take up their attributes from where the player is")
{
    const CTestHome home("Desktop");
    {
        CZadivavavOvezaData data(AnalogParameters(), CFileRef("~/Desktop/none"));
        data.SetOffset(2, 21, 0.9f); // cutoff
        REQUIRE(data.WriteOffsets(CFileRef("~/Desktop/ZadivavavOvezaAnalog.plist")));
    }
    CTestPlugIn plugIn(NewInstanceCZadivavavOvezaShellAnalog(), 0, 48000.0f),
        song(NewInstanceCZadivavavOvezaShellAnalog(), 0, 48000.0f);
    SetNamed(plugIn, "Osc A Saw Level", 0.5f);
    SetNamed(plugIn, "Env 1 (Ampl) Sustain", 1.0f);
    SetNamed(plugIn, "Filter Cutoff Base", 0.45f);
    plugIn->CtrlSetValue(kVelocityA, 1002.0f);
    plugIn->CtrlSetValue(kVelocityScalingA, 1.0f);
    const TSound notes = PlayNotes(plugIn, { { 0.0, 0.3, 45, 127 }, { 0.5, 0.3, 45, 8 }, { 1.0, 0.3, 45, 8 } }, 1.5);
    // Compares the first 5 ms of the two soft notes. The third follows a soft note and serves as
    // reference; if the second began with the filter still open from velocity 127, its peak would
    // be higher.
    CHECK(Peak(notes[0], 24000, 24240) < 1.5f * Peak(notes[0], 48000, 48240)); // no trace of the loud one

    // Takes velocity out, so that from here on only controller 11 moves the attribute.
    plugIn->CtrlSetValue(kVelocityScalingA, 0.0f);
    plugIn->CtrlSetValue(kMidiController, 11.0f);
    plugIn->CtrlSetValue(kMidiAttribute, 1002.0f);
    const auto bright = [](CTestPlugIn& p) { return LevelAt(PlayNotes(p, { { 0.0, 0.5, 57 } }, 0.6), 4400.0); };
    // Measured before controller 11 has sent anything, when the attribute is fully heard. A value
    // of 0 then closes the filter, and Reset must bring back this first state.
    const float fOpen = bright(plugIn);
    CMidiEvent<ZeroExtension> pedal(plugIn.m_lPosition, 0xB0, 11, 0);
    plugIn->MidiEvent(&pedal);
    const float fClosed = bright(plugIn);
    CHECK(fClosed < fOpen - 10.0f);
    plugIn->Reset();
    CHECK(bright(plugIn) == doctest::Approx(fOpen).epsilon(0.02));
    // Both are taken before the next load replaces the controller assignment in plugIn.
    const std::vector<char> vSong = SettingOf(*plugIn), vOther = SettingOf(*song);
    // Loads only the player's part of the untouched instance. The filter must then be as closed as
    // with the pedal at 0, since the attribute no longer has a controller.
    REQUIRE(plugIn->SetSettings(vOther.data(), long(vOther.size()), VXDSPPlugIn::kLoadPlayersPart, nullptr) == 0);
    CHECK(bright(plugIn) == doctest::Approx(fClosed).epsilon(0.02)); // without the pedal, but the same sound
    REQUIRE(song->SetSettings(vSong.data(), long(vSong.size()), 0, nullptr) == 0);
    CHECK(bright(song) == doctest::Approx(fOpen).epsilon(0.02));
}

TEST_CASE("Attribute synths: attributes are made in an editor, heard at once, and written to the user's file")
{
    const CTestHome home("Desktop");
    const auto make = [] { return CTestPlugIn(NewInstanceCZadivavavOvezaShellAnalog(), 0, 48000.0f); };
    // Reads the file anew at each call: attribute 1003, parameter 3, which is the saw level set
    // below.
    const auto written = [] {
        return CZadivavavOvezaData(AnalogParameters(), CFileRef("~/Desktop/ZadivavavOvezaAnalog.plist"))
            .GetOffset(3, 3);
    };
    CTestPlugIn plugIn = make();
    SetNamed(plugIn, "Env 1 (Ampl) Sustain", 1.0f);
    SetNamed(plugIn, "Filter Cutoff Base", 0.5f);
    // The saw has no base level here, so a note is heard only if attribute 1003 gains an offset
    // for it.
    plugIn->CtrlSetValue(kXAttribute, 1003.0f);
    plugIn->CtrlSetValue(kXValue, 1.0f);
    VXPlugInUser editor;
    long long llUser = 0;
    for (const bool bEditor : { false, true }) { // automation alone changes neither attributes nor files
        if (bEditor)
            llUser = plugIn->ConnectUser(&editor, true);
        plugIn->CtrlSetValue(kEditedAttribute, 1003.0f);
        // In the second pass the parameter may already stand at 0.5. Going through 0 makes sure
        // that 0.5 arrives as a change.
        SetNamed(plugIn, "Osc A Saw Level", 0.0f, kFirstOffset);
        SetNamed(plugIn, "Osc A Saw Level", 0.5f, kFirstOffset);
        plugIn->CtrlSetValue(kWriteOffsets, 1.0f);
        // Idle has to run before the file and the switch are looked at. The switch falls back to 0
        // in both passes, even when nothing was written.
        plugIn->Idle();
        CHECK((Peak(PlayNotes(plugIn, { { 0.0, 0.3, 57 } }, 0.2)) > 0.05f) == bEditor);
        CHECK(written() == (bEditor ? 0.5f : 0.0f));
        CHECK(plugIn->CtrlValue(kWriteOffsets) == 0.0f);
    }
    // The editor is declared after plugIn and so is destroyed first; it has to be disconnected
    // before that.
    plugIn->DisconnectUser(llUser);

    CTestPlugIn other = make();
    // The offset of parameter 3 is at kFirstOffset + 4. It shows the attribute chosen by
    // kEditedAttribute, hence 0 until 1003 is selected and 0.5 from the file afterwards.
    const auto shown = [&] { return other->CtrlValue(kFirstOffset + 4); };
    CHECK(shown() == 0.0f);
    other->CtrlSetValue(kEditedAttribute, 1003.0f);
    CHECK(shown() == 0.5f);
}

TEST_CASE("Attribute synths: a note has its own level and its own times from its beginning on")
{
    const CTestHome home("Desktop");
    const std::vector<TVoiceParameter> vParameters = FFMParameters();
    // Gives the place of a parameter in the list, as SetOffset expects it. An unknown name would
    // give the size of the list, which is no valid place.
    const auto number = [&](char const* pName) {
        return int(
            std::find_if(vParameters.begin(), vParameters.end(), [=](auto const& p) { return p.m_sName == pName; }) -
            vParameters.begin());
    };
    {
        CZadivavavOvezaData data(FFMParameters(), CFileRef("~/Desktop/none"));
        data.SetOffset(2, number("Output Level Base"), 0.5f);
        REQUIRE(data.WriteOffsets(CFileRef("~/Desktop/ZadivavavOvezaFFM.plist")));
    }
    CTestPlugIn fm(NewInstanceCZadivavavOvezaShellFFM(), 0, 48000.0f),
        analog(NewInstanceCZadivavavOvezaShellAnalog(), 0, 48000.0f);
    SetNamed(fm, "Env 1 (Ampl) Sustain", 1.0f);
    SetNamed(fm, "Output Level Base", 0.5f);
    fm->CtrlSetValue(kVelocityA, 1002.0f);
    fm->CtrlSetValue(kVelocityScalingA, 1.0f);
    const TSound notes = PlayNotes(fm, { { 0.0, 0.3, 45, 127 }, { 0.8, 0.3, 45, 8 }, { 1.6, 0.3, 45, 8 } }, 2.2);
    CHECK(Peak(notes[0], 0, 9600) > 4.0f * Peak(notes[0], 76800, 86400));
    // The soft notes begin at 0.8 and 1.6 seconds, samples 38400 and 76800. About 21 ms of each
    // are compared, so a level left over from the loud note would show in the first of them.
    CHECK(Peak(notes[0], 38400, 39400) < 1.2f * Peak(notes[0], 76800, 77800)); // no trace of the loud one

    SetNamed(analog, "Osc A Saw Level", 0.5f);
    SetNamed(analog, "Env 1 (Ampl) Sustain", 1.0f);
    SetNamed(analog, "Filter Cutoff Base", 1.0f);
    analog.Note(0, 40, 100); // sounds on meanwhile
    PlayNotes(analog, {}, 0.3);
    // Changed while key 40 is sounding, so the new note must take up the longer attack although
    // another voice is active.
    SetNamed(analog, "Env 1 (Ampl) Attack", 0.7f);
    const std::vector<float> v = PlayNotes(analog, { { 0.0, 2.0, 76 } }, 2.0)[0];
    const double dHz = 659.255 / 48000.0;
    // Compares the level at about 0.1 seconds with that near the end of the note. Key 40 is three
    // octaves below key 76, so its eighth harmonic lies at the same 659.255 Hz and is part of both
    // measurements.
    CHECK(std::abs(Partial(v.data() + 2400, 4800, dHz)) < 0.3 * std::abs(Partial(v.data() + 88000, 4800, dHz)));
}
