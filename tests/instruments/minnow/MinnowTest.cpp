/*
 * Drives a drum synthesizer in which a category and a module choose a drum, and eight knobs move
 * the many parameters behind it. TMinnow wraps an instance with short calls to choose, turn, save,
 * load and play. Many cases compare two instances: one gets its state by the way under test, often
 * from another thread, the other by plain calls or by loading the first one's settings, and then
 * parameters, settings or samples must be equal. Work that another thread leaves to the main
 * thread is done in Idle, so tests call it before they compare names or settings.
 */
#include "../Player.h"
#include "platform/Notifications.h"
#include <atomic>
#include <tuple>
#include <doctest/doctest.h>
#include <cstring>
#include <thread>

CPlugInShell* NewInstanceCMinnowShell();

enum EParam : long {
    // Knobs stand 35 numbers apart: kPitch is 600, kTone 635, and the eighth, kVolume, 600 + 7 *
    // 35 = 845. Tests reach the others by the same sum.
    kCategory = 590, kModule, kReset, kPitch = 600, kTone = 635, kKnob2 = 670, kDecay = 810, kVolume = 845,
    kKeyTracking = 1001, kFilterTracking, kMode, kCutoff = 1236
};
static constexpr double kFs = 48000.0;

struct TMinnow : CTestPlugIn
{
    explicit TMinnow(long lLayout = 1) : CTestPlugIn(NewInstanceCMinnowShell(), lLayout) { REQUIRE(m_lStatus == 0); }
    float operator[](long lIndex) const { return m_pPlugIn->CtrlValue(lIndex); }
    void Set(long lIndex, float f) { m_pPlugIn->SetParameterFloatingValue(lIndex, f); }
    void Choose(float fCategory, float fModule)
    {
        // The category goes first, because switching it brings back the module last used there,
        // which would replace one set before.
        Set(kCategory, fCategory);
        Set(kModule, fModule);
    }
    std::string Names()
    {
        const KolxReleaseScope scope;
        const VXPlugInUserDataCpp_Array names((*this)->GetProperty(MakePropertyID(1000)));
        std::string s;
        for (long i = 0; i < names.Count(); ++i)
            s += KolxCast<__KolxString>(names.At(i))->Text() + " ";
        return s;
    }
    std::string PatchName() const { return m_pPlugIn->GetPatchName() ? m_pPlugIn->GetPatchName() : ""; }
    bool CanReset() { return (*this)->GetController(kReset)->GetFaderPosEnabled(0); }
    std::vector<char> Save() { return SettingOf(**this); }
    long Load(std::vector<char> const& v) { return (*this)->SetSettings(v.data(), long(v.size()), 0, nullptr); }
    std::vector<float> Hit(int iKey, double dSeconds = 0.5)
    {
        (*this)->Reset();
        // The Reset before it lets nothing of an earlier hit sound on, so tests can compare two
        // hits sample by sample.
        return PlayNotes(*this, { { 0.0, 0.1, iKey } }, dSeconds)[0];
    }
};

static float Word(std::vector<char> const& v, long l)
{
    float f;
    // The 1400 values start at byte 2056 and end with the settings, at 2056 + 4 * 1400 = 7656. The
    // index l is the parameter's number.
    std::memcpy(&f, v.data() + 2056 + 4 * l, sizeof f);
    return f;
}
static void SetWord(std::vector<char>& v, long l, float f) { std::memcpy(v.data() + 2056 + 4 * l, &f, sizeof f); }

TEST_CASE("Drum Synth: modules bring their knobs, and people find them as they left them")
{
    TMinnow drum;
    CHECK(drum.PatchName() == "Heavy Kick");
    CHECK(drum.Names() == "Pitch Tone Unused Saturation Shape Sweep Decay Volume ");
    CHECK(drum->ControllerHidden(kKnob2));
    CHECK_FALSE(drum.CanReset());

    // A knob moves parameters along their faders, rounded down
    drum.Choose(3, 0);
    CHECK(drum.PatchName() == "Crash Cymbal");
    // In this module kTone leads kCutoff from position 48 to 100, so 0.5 gives 48 + 0.5 * 52 = 74.
    // At 1 the knob is where the module has it, and there is nothing to reset.
    for (const auto& [fKnob, lPosition] : { std::pair(0.5f, 74L), { 0.0f, 48L }, { 1.0f, 100L } }) {
        drum.Set(kTone, fKnob);
        CHECK(drum->CtrlGetFaderPosIntern(kCutoff) == lPosition);
        CHECK(drum.CanReset() == (fKnob != 1.0f));
    }

    drum.Choose(0, 3);
    drum.Set(kTone, 0.9f);
    drum.Set(kVolume, -6.0f);
    drum.Set(kCategory, 2);
    CHECK(drum.PatchName() == "Deep Tom");
    CHECK(drum[kVolume] == 0.0f);
    // Each module keeps its own knobs: the tom above started with its volume at 0, and the kick
    // returns with the 0.9 and -6 it was left with.
    drum.Set(kCategory, 0);
    CHECK(drum.PatchName() == "Air Kick");
    CHECK(drum[kTone] == doctest::Approx(0.9));
    CHECK(drum[kVolume] == -6.0f);
    drum.Set(kReset, 0);
    CHECK(drum[kTone] == doctest::Approx(0.4));
    CHECK(drum[kVolume] == 0.0f);
    // Setting kReset to 0 triggers the reset, after which it goes back to 1 by itself.
    CHECK(drum[kReset] == 1.0f);
    CHECK_FALSE(drum.CanReset());

    // There are five kicks
    drum.Set(kModule, 9);
    CHECK(drum.PatchName() == "Tight Kick");

    // Songs may switch too
    std::thread([&] { drum->CtrlSetFaderPosition(kCategory, 1, kSourceAutomation); }).join();
    // The switch was made on another thread; Idle lets it reach the names shown here.
    drum->Idle();
    CHECK(drum.PatchName() == "Snappy Snare");
    CHECK(drum.Names() == "Pitch Tone Body Dirt Unused Unused Decay Volume ");
}

TEST_CASE("Drum Synth: a drum chosen while automation turns knobs is that of its setting")
{
    TMinnow drum, loaded;
    for (int i = 0; i < 40; ++i) {
        CAPTURE(i);
        // bTurns is set after the first turn of a knob, so the choice below falls among the turns;
        // bEnough then ends the thread.
        std::atomic<bool> bTurns{ false }, bEnough{ false };
        std::thread automation([&] {
            for (long k = i; !bEnough; ++k, bTurns = true)
                drum->CtrlSetFaderPosition(kTone + 35 * (k % 6), 377 * k % 1001, kSourceAutomation);
        });
        while (!bTurns)
            std::this_thread::yield();
        // Forty rounds go through all 20 pairs of 4 categories and 5 modules twice.
        drum.Choose(float(i % 4), float(i / 4 % 5));
        bEnough = true;
        automation.join();
        // The second instance builds its parameters from the settings alone. If a turn meant for
        // the former module had slipped into the new one, some parameter from 1000 to 1282 would
        // differ.
        loaded.Load(drum.Save());
        for (long k = 1000; k < 1283; ++k)
            REQUIRE(drum[k] == loaded[k]);
    }
}

TEST_CASE("Drum Synth: a module that the song chooses on another thread plays with its first note")
{
    TMinnow drum, fresh;
    drum.Hit(43);
    std::thread([&] {
        for (const auto& [lParam, lPosition] :
             { std::pair(kCategory, 2L), { kModule, 3L }, { kTone, 900L }, { kKnob2, 800L } })
            drum->CtrlSetFaderPosition(lParam, lPosition, kSourceAutomation);
    }).join();
    // Idle hasn't run yet, so the new module has to take effect in the processing itself. The
    // first Hit made sure that the old one had already been playing.
    const std::vector<float> sound = drum.Hit(43);
    fresh.Choose(2, 3); // the second knob was of no use before
    fresh->CtrlSetFaderPosition(kTone, 900, kSourceUser);
    fresh->CtrlSetFaderPosition(kKnob2, 800, kSourceUser);
    CHECK(sound == fresh.Hit(43));
    drum->Idle();
    CHECK(drum.Names() == fresh.Names());
    CHECK(drum.Save() == fresh.Save());
}

TEST_CASE("Drum Synth: a song that is loaded on any thread stays as it is")
{
    TMinnow song, drum;
    song.Choose(1, 2);
    song.Set(kKeyTracking, 0);
    song.Set(kFilterTracking, 0.5f);
    song.Set(kMode, 1);
    const std::vector<char> v = song.Save();
#ifndef VXDSP_DEBUG // there loading insists on the main thread
    std::thread([&] { CHECK(drum.Load(v) == 0); }).join();
    drum->Idle();
    CHECK(drum.Save() == v);
#endif

    // Also while another thread chooses modules: in the end all is of one of them
    for (int i = 0; i < 40; ++i) {
        CAPTURE(i);
        std::thread automation([&] {
            for (long k = i; k < i + 50; ++k)
                drum->CtrlSetFaderPosition(k % 3 ? kModule : kCategory, k % 4, kSourceAutomation);
        });
        for (int k = 0; k < 5; ++k)
            drum.Load(v);
        automation.join();
        drum->Idle();
        // Either thread may come last, so no particular module is expected. The parameters just
        // have to be those that the saved choice and knobs lead to, not a mix of two modules.
        TMinnow loaded;
        loaded.Load(drum.Save());
        for (long k = 1000; k < 1283; ++k)
            REQUIRE(drum[k] == loaded[k]);
    }
}

TEST_CASE("Drum Synth: settings")
{
    TMinnow drum, fresh, used;
    drum.Choose(1, 2);
    for (long m = 0; m < 8; ++m)
        drum->CtrlSetFaderPosition(kPitch + 35 * m, 7 + m, kSourceUser);
    drum.Set(kMode, 1);
    drum.Set(kFilterTracking, 0.3f);
    const std::vector<char> v = drum.Save();
    REQUIRE(v.size() == 7656);
    const tSetHeader header = ReadSetHeader(v.data());
    CHECK((header.size == 7656 && header.version == 2 && header.count == 1400 && header.plugInID == 281));
    const std::vector<float> words = { Word(v, 1),  Word(v, 3),   Word(v, 6),   Word(v, 7),          Word(v, 37),
                                       Word(v, 38), Word(v, 590), Word(v, 591), Word(v, kVolume + 1) };
    CHECK(words == std::vector<float>{ 1, 355, 37, 94, 100, 1000, 1, 2, 41 });

    // This instance starts with another module, tracking and pitch, so anything that loading
    // leaves behind would show against the fresh one.
    used.Choose(3, 2);
    used.Set(kKeyTracking, 0);
    used.Set(kPitch, 5);
    for (TMinnow* p : { &fresh, &used }) {
        REQUIRE(p->Load(v) == 0);
        CHECK(p->Save() == v);
        CHECK(p->PatchName() == ""); // the setting has a name of its own
        CHECK(p->Hit(60) == drum.Hit(60));
    }
    float f = 0.0f;
    CHECK((fresh->GetValueFromSetting(v.data(), long(v.size()), kModule, f) && f == 2.0f));

    // What doesn't fit
    std::vector<char> bad = v;
    SetWord(bad, kCategory, 4.0f);
    SetWord(bad, kPitch, NAN);
    fresh.Choose(2, 1);
    CHECK(fresh.Load(bad) == 0);
    // Loading succeeds, but a category out of range is passed over together with its module: the
    // instance keeps 2 and 1, though the settings say 2 for the module.
    CHECK(fresh[kCategory] == 2.0f);
    CHECK(fresh[kModule] == 1.0f);
    bad = v;
    const uint32_t uOther = 238, uShort = 24 + 5600;
    std::memcpy(bad.data() + 20, &uOther, 4); // the large drum synthesizer
    CHECK(fresh.Load(bad) == 0);
    CHECK(fresh.PatchName() == "Heavy Kick");
    bad = v;
    bad.resize(uShort);
    // The size in the header is made to match the shortened data, so it's the missing 2032 bytes
    // between header and values that must be refused, not a wrong size.
    std::memcpy(bad.data(), &uShort, 4);
    CHECK(fresh.Load(bad) != 0);
}

TEST_CASE("Drum Synth: keys, modes and the preview")
{
    TMinnow drum;
    // By its number key 43 would be 98 Hz, but as the root key it plays the module's own 49 Hz.
    // Later checks subtract dOwn, so the module's small deviation doesn't count.
    const auto pitch = [&](int iKey) { return CentsOff(drum.Hit(iKey), 0.15, 49.0, kFs); };
    // The root key plays the module as it was made, at G1
    char acLabel[20] = "";
    drum->GetKeyLabel(44, acLabel, sizeof acLabel);
    CHECK(std::string(acLabel) == "");
    drum->GetKeyLabel(43, acLabel, sizeof acLabel);
    CHECK(std::string(acLabel) == "Root Key");
    CHECK(drum->GetRootKey() == 43);
    const double dOwn = pitch(43);
    CHECK(std::abs(dOwn) < 5.0);
    CHECK(pitch(44) - dOwn == doctest::Approx(100.0).epsilon(0.02));
    drum.Set(kPitch, 1);
    CHECK(pitch(43) - dOwn == doctest::Approx(100.0).epsilon(0.02));
    drum.Set(kPitch, 0);
    // A root key of 255 turns key tracking off, so keys 43 and 70 give the same samples.
    drum->SetRootKey(255, false);
    CHECK(drum[kKeyTracking] == 0.0f);
    const std::vector<float> own = drum.Hit(43);
    CHECK(drum.Hit(70) == own);
    drum->SetRootKey(255, true);
    CHECK(drum.Hit(43) == own);

    // The preview plays it too, whatever is played beside
    drum.Set(kMode, 2);
    drum->Reset();
    drum->Notify(1010, kKolxTrue);
    CHECK(drum->GetNeedPermanentProcess());
    const std::vector<float> preview = PlayNotes(drum, {}, 0.5)[0];
    CHECK(std::abs(CentsOff(preview, 0.15, 49.0, kFs) - dOwn) < 5.0);
    drum->Notify(1010, nullptr);
    // The preview may fade for 20 ms; after that the output must be exactly zero.
    PlayNotes(drum, {}, 0.02);
    CHECK(Peak(PlayNotes(drum, {}, 0.1)[0]) == 0.0f); // gated

    // A second key chokes the first one or not
    drum.Choose(2, 1);
    for (const float fMode : { 0.0f, 1.0f, 2.0f }) {
        drum.Set(kMode, fMode);
        drum->Reset();
        PlayNotes(drum, { { 0.0, 0.3, 60 }, { 0.1, 0.3, 67 } }, 0.2);
        // Both keys are still held here. Modes 0 and 2 let the second key end the first, while
        // mode 1 keeps two voices. After the release mode 2 has none left, while in modes 0 and 1
        // the drums ring on.
        CHECK(drum->GetNumUsedVoices() == (fMode == 1.0f ? 2 : 1));
        for (const int iKey : { 60, 67 })
            drum.Note(drum.m_lPosition, iKey, 0);
        PlayNotes(drum, {}, 0.1);
        CHECK(drum->GetNumUsedVoices() == (fMode == 1.0f ? 2 : fMode == 0.0f ? 1 : 0));
    }
}

TEST_CASE("Drum Synth: knobs turn without a click")
{
    const auto play = [](long lKnob, float fFrom, float fTo) {
        TMinnow drum;
        drum.Choose(2, 0);
        // The drum has to ring past 0.3 seconds, or the turn would fall into silence and no click
        // could be heard.
        drum.Set(kDecay, 1.0f);
        drum.Set(lKnob, fFrom);
        PlayNotes(drum, { { 0.0, 1.0, 60 } }, 0.3);
        drum.Set(lKnob, fTo);
        return LargestBend(PlayNotes(drum, {}, 0.1)[0]);
    };
    for (const auto& [lKnob, fFrom, fTo] : { std::tuple(long(kPitch), -12.0f, 12.0f), { long(kTone), 0.0f, 1.0f } }) {
        CAPTURE(lKnob);
        // The measure is the same drum with the knob at its final place from the start, since its
        // own sound bends too. Turning may add at most half of that.
        CHECK(play(lKnob, fFrom, fTo) < 1.5f * play(lKnob, fTo, fTo));
    }
}

TEST_CASE("Drum Synth: the track's icon follows the module")
{
    TMinnow drum;
    std::string sNews;
    const long lEntry = KolxNotificationCenter::Default().AddObserver(
        &drum, "TrackIconShouldChange", nullptr,
        [&](Notification const& news) { sNews += KolxDescription(news.userInfo->Get("IconID")) + " "; });
    const auto pKey = KolxAdopt(KolxStringCreate("TrackIconNotificationDict"));
    const auto pTrack = KolxAdopt(__KolxDictionary::CreateMutable());
    drum.Set(kModule, 1);
    drum->SetValueForKey(pKey.Get(), pTrack.Get());
    drum.Set(kModule, 2);
    drum->Notify(1011, KolxAdopt(KolxNumberWithInt(7)).Get());
    drum.Set(kModule, 3);
    drum->SetValueForKey(pKey.Get(), nullptr);
    drum.Set(kModule, 4);
    // After the 7 given through 1011 nothing more is sent: module 3 doesn't replace that icon, and
    // module 4 comes when the track's dictionary is already gone.
    CHECK(sNews == "4096 7 ");
    // The observer refers to the local sNews and must go before it does.
    KolxNotificationCenter::Default().RemoveObserver(lEntry);
}
