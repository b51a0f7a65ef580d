// Songs change sounds on the beat, together with notes, and bounces hardly ever call idle
#include "Sound.h"
#include "framework/TestHost.h"
#include "instruments/monolith/MonolithParams.h"
#include <cstring>
#include <doctest/doctest.h>

using namespace Monolith;

CPlugInShell* NewInstanceCMonolithShell();

struct TMonolithSong
{
    using TValues = std::vector<std::pair<long, float>>;

    explicit TMonolithSong(TValues const& vValues = {}) : m_PlugIn(NewInstanceCMonolithShell(), 0)
    {
        REQUIRE(m_PlugIn.m_lStatus == 0);
        Set(vValues);
    }
    void Set(TValues const& vValues, EventSource eSource = kSourceUser)
    {
        for (auto [i, f] : vValues)
            m_PlugIn->GetController(int(i))->SetValue(f, CCTRLController::kModeHost, nullptr, -1, eSource);
    }
    void Automate(TValues const& vValues) { Set(vValues, kSourceAutomation); }
    float operator[](long i) { return m_PlugIn->CtrlValue(i); }
    void Midi(int iStatus, int iData1, int iData2)
    {
        CMidiEvent<ZeroExtension> event(m_PlugIn.m_lPosition, uint8_t(iStatus), iData1, iData2);
        m_PlugIn->MidiEvent(&event);
    }
    TSound Play(double dSeconds)
    {
        TSound sound(2);
        for (long lLeft = std::lround(dSeconds * 48000.0), n; lLeft > 0; lLeft -= n) {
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

    CTestPlugIn m_PlugIn;
};

enum : int { kNoteOn = 0x90, kNoteOff = 0x80, kControl = 0xB0, kWheel = 1, kStickX = 16, kStickY = 17 };

TEST_CASE("Monolith: a song leads the morph pad without choosing the scene that its other automation edits")
{
    TMonolithSong song;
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
    song.m_PlugIn.m_Transport.Stop();
    song.Play(0.02);
    CHECK(stick(0, 127) == 1.0f);
}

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
        const bool bPressure = c.m_iStatus == 0xA0;
        TMonolithSong song({ { kKeyboardMode, c.m_fKeyboard }, { kAmpRelease, 20.0f }, { kAssignments, 1.0f } });
        song.Set({ { kEnv1Assign, bPressure ? 130.0f : 1.0f }, { kEnv1RecordTrigger, c.m_fTrigger } });
        for (int k = 0; k < 5 && c.m_eBefore == kManyNotes; ++k) {
            song.Midi(kNoteOn, 50 + k, 100);
            song.Play(0.01);
            song.Midi(kNoteOff, 50 + k, 0);
        }
        if (c.m_eBefore == kAllSoundOff)
            song.Midi(kNoteOn, 50, 100);
        song.Play(0.01);
        song.Set({ { kEnv1Record, 1.0f } });
        if (c.m_eBefore == kAllSoundOff)
            song.Midi(kControl, 120, 0);
        song.Midi(kNoteOn, 60, 100);
        for (int i = 1; i <= 10; ++i) {
            song.Midi(c.m_iStatus, bPressure ? 60 : kWheel, 12 * i);
            song.Play(0.1);
        }
        song.Midi(kNoteOff, 60, 0);
        song.Play(0.5);
        song.m_PlugIn->Idle();
        CHECK(song[kEnv1Record] == 0.0f);
        float fMs = 0.0f;
        for (long k = 0; k < 4; ++k)
            fMs += song[kEnv1Time1 + 4 * k];
        CHECK(fMs > 900.0f);
        CHECK(song[kEnv1Level2] > song[kEnv1Level1]);
    }
}

TEST_CASE("Monolith: what was recorded to the beat keeps it, and older sounds go on as they did")
{
    // The wheel leads the sound from the left to the right after 2.5 seconds
    const TMonolithSong::TValues vSound = {
        { kObject1Type, 5 }, { kEnv1On1, 1 }, { kEnv1Target1, 32 }, { kEnv1Amount1, 1 }, { kPickupStereo, 0 }
    };
    const auto place = [](TMonolithSong& song, bool bWheel) { // when, in seconds
        song.Midi(kNoteOn, 48, 100);
        TSound sound = song.Play(2.5);
        if (bWheel)
            song.Midi(kControl, kWheel, 127);
        const TSound later = song.Play(2.2); // its segments lie between the steps of their faders
        song.Midi(kNoteOff, 48, 0);
        for (size_t c = 0; c < 2; ++c)
            sound[c].insert(sound[c].end(), later[c].begin(), later[c].end());
        size_t u = 24000;
        while (u + 480 < sound[0].size() && Peak(sound[0], u, u + 480) > 0.5f * Peak(sound[1], u, u + 480))
            u += 48;
        return double(u) / 48000.0;
    };
    TMonolithSong song(vSound), loaded;
    song.Set({ { kEnv1RecordTrigger, 0 }, { kEnv1Record, 1 }, { kAmpRelease, 100 } });
    const double dPlayed = place(song, true);
    song.Play(1.0);
    song.m_PlugIn->Idle();
    song.Midi(kControl, kWheel, 0);
    REQUIRE(song[kEnv1RunMode] == 2.0f);
    CHECK(std::abs(place(song, false) - dPlayed) < 0.01);
    std::vector<unsigned char> vSetting = song.Setting();
    loaded.Load(vSetting);
    CHECK(std::abs(place(loaded, false) - dPlayed) < 0.01);

    // Those have no record of the times
    static constexpr char kTimes[] = "EMIT";
    const auto i = std::search(vSetting.begin(), vSetting.end(), kTimes, kTimes + 4);
    REQUIRE(i != vSetting.end());
    *i = 0;
    TMonolithSong old;
    old.Load(vSetting);
    const double dOld = place(old, false);
    CHECK(std::abs(dOld - dPlayed) > 0.02);
    old.Set({ { kEnv1Level4, 0.1f } });
    old.Set({ { kEnv1DataMode, 3 } }); // the recording again
    old.Play(1.0);
    CHECK(std::abs(place(old, false) - dOld) < 0.005);
}
