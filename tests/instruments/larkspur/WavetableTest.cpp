/*
 * Turns synthetic tones into harmonic spectra, stores them and reads them back, then follows a
 * wavetable through whole plug-in instances, from a sound file to playing, saving, deleting and
 * undo. The early cases call the finder, the spectra and the dictionary file directly; the later
 * ones drive instances through properties, controls and settings. MakeTable brings a tone into an
 * instance by way of a temporary sound file. Tables are made as a pending task, so Idle has to run
 * until it is done before a test looks at the result.
 */
#include "../Player.h"
#include "TempSoundFile.h"
#include "TestHome.h"
#include "dsp/RandomSequence.h"
#include "instruments/larkspur/LarkspurParams.h"
#include "instruments/larkspur/SpectraFinder.h"
#include "platform/DictionaryFile.h"
#include "platform/FileTools.h"
#include <doctest/doctest.h>
#include <chrono>
#include <fstream>
#include <limits>
#include <thread>

using namespace Larkspur;

CPlugInShell* NewInstanceCLarkspurShell();

// Harmonics of level 1 / k up to a highest one
static std::vector<float> Tone(double dPeriod, long lFrames, int iHarmonics)
{
    // The period may be fractional: 218.2 frames at 48 kHz are about 220 Hz. Each harmonic starts
    // at phase zero, so tones that follow silence begin without a jump.
    std::vector<float> v(size_t(lFrames), 0.0f);
    for (int k = 1; k <= iHarmonics; ++k)
        for (size_t i = 0; i < v.size(); ++i)
            v[i] += float(std::sin(2.0 * M_PI * k * double(i) / dPeriod) / k);
    return v;
}
static std::vector<float> operator+(std::vector<float> a, std::vector<float> const& b)
{
    // Joins in time and doesn't mix: the second sound follows the first.
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

static std::unique_ptr<CHarmonicSpectra> Find(std::vector<float> const& vSound)
{
    CSpectraFinder finder(CSpectraFinder::LimitsFor(2));
    std::unique_ptr<CHarmonicSpectra> pFound;
    const bool bFound = finder.Find(vSound, 48000.0f, pFound) == CSpectraFinder::kFound;
    CHECK(bFound == bool(pFound));
    return pFound;
}

TEST_CASE("Larkspur: wavetables of sounds")
{
    const auto checkLevels = [](CHarmonicSpectra const& spectra, int i, int iHarmonics) {
        float af[8];
        spectra.GetHarmonicLevels(i, 8, af);
        // Levels are taken relative to the first harmonic, so loudness doesn't matter. The
        // tolerance is about 0.03 even where 0 is expected, because doctest adds 1 to the larger
        // value before it multiplies by epsilon.
        for (int k = 2; k <= 8; ++k)
            CHECK(af[k - 1] / af[0] == doctest::Approx(k <= iHarmonics ? 1.0 / k : 0.0).epsilon(0.03));
    };
    const std::vector<float> vSilence(24000, 0.0f);

    const auto pSteady = Find(Tone(218.2, 48000, 6));
    REQUIRE(pSteady);
    CHECK(pSteady->GetNumSpectra() == 1);
    checkLevels(*pSteady, 0, 6);

    const auto pTwo = Find(vSilence + Tone(300.0, 24000, 2) + vSilence + Tone(218.2, 24000, 6));
    REQUIRE(pTwo);
    // The silent stretches part the tones but must give no spectrum of their own, and the order in
    // time is kept.
    REQUIRE(pTwo->GetNumSpectra() == 2);
    checkLevels(*pTwo, 0, 2);
    checkLevels(*pTwo, 1, 6);

    for (long lPeriod : { 100, 131, 150, 200, 256, 333, 512, 2048 }) { // single cycles
        CAPTURE(lPeriod);
        // The sound is exactly one period long, so nothing in it repeats and its whole length has
        // to be taken as the cycle.
        const auto pCycle = Find(Tone(double(lPeriod), lPeriod, 4));
        REQUIRE(pCycle);
        checkLevels(*pCycle, 0, 4);
    }

    for (int iCycles : { 2, 4 }) { // several, as files hold them
        CAPTURE(iCycles);
        // If the whole file were taken for one cycle, the tone would sit at the second or fourth
        // harmonic and the first would be near zero.
        const auto pCycles = Find(Tone(2048.0, 2048 * iCycles, 4));
        REQUIRE(pCycles);
        checkLevels(*pCycles, 0, 4);
    }
    std::vector<float> vOctave = Tone(2048.0, 4096, 4); // one, though its first harmonic is weak
    for (size_t i = 0; i < vOctave.size(); ++i)
        vOctave[i] += 0.126f * float(std::sin(2.0 * M_PI * double(i) / 4096.0));
    // The added sine needs all 4096 frames for one period, so the tone's own first harmonic
    // becomes the second here and the ratio is 0.126 to 1. Read as cycles of 2048, the sound would
    // give about 2.
    const auto pOctave = Find(vOctave);
    REQUIRE(pOctave);
    float afOctave[2];
    pOctave->GetHarmonicLevels(0, 2, afOctave);
    CHECK(afOctave[0] / afOctave[1] == doctest::Approx(0.126).epsilon(0.03));

    std::vector<float> vRiff; // short notes, from a fourth to a third of a second
    for (long lNote : { 12100, 13500, 14900, 15900 })
        vRiff = vRiff + Tone(300.0, lNote, 6) + vSilence;
    const auto pRiff = Find(vRiff);
    REQUIRE(pRiff);
    checkLevels(*pRiff, 0, 6);

    std::vector<float> vNoise(96000);
    TRandomSequence random;
    for (float& f : vNoise)
        f = random();
    CHECK_FALSE(Find(vNoise));
    CHECK_FALSE(Find(vSilence));
    CHECK_FALSE(Find({}));
    CHECK_FALSE(Find({ 1.0f }));
}

TEST_CASE("Larkspur: a stored wavetable is read as far as it can be")
{
    CHarmonicSpectra spectra;
    // The level that isn't a number must read as 0 after the round trip, while its neighbour 0.25
    // and the second spectrum stay.
    spectra.Add({ { 1.0f, std::numeric_limits<float>::quiet_NaN(), 0.25f }, 0.0f, 1.0f });
    spectra.Add({ { 0.5f }, 0.0f, 1.0f });
    const auto pStored = spectra.Store();
    CHECK(CHarmonicSpectra::IsStored(pStored.Get()));
    const CHarmonicSpectra again(pStored.Get());
    CHECK(again.GetNumSpectra() == 2);
    float af[4];
    CHECK(again.GetHarmonicLevels(0, 4, af) == 3);
    CHECK(af[1] == 0.0f);
    CHECK(af[2] == 0.25f);
    CHECK(CHarmonicSpectra::AreSame(pStored.Get(), again.Store().Get()));
    CHECK_FALSE(CHarmonicSpectra::AreSame(pStored.Get(), CHarmonicSpectra().Store().Get()));
    // The version decides how the rest is read: with 1 in it, the same dictionary yields 3 spectra
    // instead of 2, so readers must keep telling versions apart.
    pStored->Put("Version", KolxNumberWithInt(1));
    CHECK(CHarmonicSpectra(pStored.Get()).GetNumSpectra() == 3);
}

TEST_CASE("Larkspur: no failure touches the user's wavetables")
{
    // The process ID keeps test runs side by side apart. The folder isn't made here, so the first
    // Change has to create it.
    const std::filesystem::path folder =
        std::filesystem::temp_directory_path() / ("larkspur-test-" + std::to_string(::getpid()));
    const std::string sFile = (folder / "Tables.plist").string();
    CHarmonicSpectra spectra;
    spectra.Add({ { 1.0f }, 0.0f, 1.0f });
    const auto pTable = spectra.Store();
    const auto open = [&] {
        CDictionaryFile store;
        store.Open(sFile.c_str());
        return store;
    };

    CDictionaryFile store = open(); // a missing file is an empty list
    CHECK(store.Change("One", pTable.Get()));
    CHECK(open().Change("Two", pTable.Get())); // by another instance
    // A null table deletes the entry. This store was opened before the other one added "Two", so
    // Change must read the file again first: with its old list it would end with no entries and
    // wipe "Two" from the file.
    CHECK(store.Change("One", nullptr));
    CHECK(store.All().Count() == 1);
    CHECK(open().All().Get("Two"));

    const std::string sDamaged = "<?xml version=\"1.0\"?><plist><dict><key>Mine</key>";
    std::ofstream(sFile) << sDamaged;
    // Neither the store that is already open nor a new one may write over a file that can't be
    // parsed, and the open one keeps its list.
    CHECK_FALSE(store.Change("Three", pTable.Get()));
    CHECK_FALSE(open().Change("Three", pTable.Get()));
    CHECK(store.All().Count() == 1);
    std::string sContent;
    CHECK(ReadFileContent(sFile, sContent));
    CHECK(sContent == sDamaged);

    std::filesystem::remove_all(folder);
    std::ofstream(folder.string()) << "no folder"; // nothing can be written below
    // The failed write must not leave the new entry in memory either.
    CHECK_FALSE(store.Change("Three", pTable.Get()));
    CHECK(store.All().Count() == 1);
    std::filesystem::remove(folder);
}

static void MakeTable(CTestPlugIn& plugIn, TTempSoundFile const& file)
{
    const auto pPath = KolxAdopt(KolxStringCreate(file.m_sPath));
    plugIn->SetProperty(MakePropertyID(1003), pPath.Get());
    // Waits while the progress is negative and lets the instance do its idle work meanwhile. After
    // 5000 rounds of at least 1 ms it gives up, so a task that hangs fails at the check below
    // instead of blocking the run.
    for (int i = 0; i < 5000 && plugIn->GetPendingTaskProgress() < 0.0f; ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        plugIn->Idle();
    }
    REQUIRE(plugIn->CtrlValue(kWavetables) == 2.0f);
}

TEST_CASE("Larkspur: a sound file becomes the wavetable that plays, and settings keep it")
{
    const TTempSoundFile file(Tone(218.2, 48000, 2)); // an octave and nothing above
    CTestPlugIn plugIn(NewInstanceCLarkspurShell(), 6, 48000.0f);
    plugIn->CtrlSetValue(kOscType, 2.0f);
    plugIn->CtrlSetValue(kFilterOn, 0.0f);
    const auto levels = [](CTestPlugIn& p) {
        p->CtrlSetValue(kAmpSustain, 1.0f);
        const TSound out = PlayNotes(p, { { 0.0, 0.9, 57 } }, 1.0);
        // The first half second is left out to get past the attack. The 12000 frames after it hold
        // exactly 55 periods of 220 Hz, so the partials don't leak into one another.
        const auto level = [&](int k) { return std::abs(Partial(out[0].data() + 24000, 12000, k * 220.0 / 48000.0)); };
        return std::pair(level(2) / level(1), level(3) / level(1));
    };
    CHECK(levels(plugIn).second > 0.05); // the default one is richer
    MakeTable(plugIn, file);

    CTestPlugIn other(NewInstanceCLarkspurShell(), 6, 48000.0f);
    std::vector<char> vSetting = SettingOf(*plugIn);
    CHECK(other->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
    CHECK(other->CtrlValue(kWavetables) == 2.0f);
    for (CTestPlugIn* p : { &plugIn, &other }) {
        const auto [fSecond, fThird] = levels(*p);
        CHECK(fSecond == doctest::Approx(0.5).epsilon(0.02));
        CHECK(fThird < 0.001);
    }
}

TEST_CASE("Larkspur: wavetables are saved under a name, found again by other instances, and deleted")
{
    const CTestHome home("Plug-In Settings");
    const TTempSoundFile file(Tone(218.2, 48000, 2));
    struct CLarkspur : CTestPlugIn
    {
        CLarkspur() : CTestPlugIn(NewInstanceCLarkspurShell(), 6, 48000.0f) { m_pPlugIn->CtrlSetValue(kOscType, 2.0f); }
        bool Choose(char const* pName)
        {
            return m_pPlugIn->GetController(kWavetables)->SetValueFromString(pName, CCTRLController::kModeHost);
        }
        std::string Chosen()
        {
            char acText[256] = "";
            m_pPlugIn->CtrlGetValueString(kWavetables, acText, sizeof acText,
                                          m_pPlugIn->CtrlGetFaderPosition(kWavetables));
            return acText;
        }
    } plugIn;
    constexpr float kSave = 1.0f, kDelete = 3.0f;
    MakeTable(plugIn, file);
    for (char const* pName : { "Zebra", "Mine" }) {
        // The action comes first, then property 1002 brings the name, and after Idle the saved
        // table is the chosen one. "Mine" is saved last, so the settings taken below refer to it.
        plugIn->CtrlSetValue(kTableAction, kSave);
        plugIn->SetProperty(MakePropertyID(1002), KolxAdopt(KolxStringCreate(pName)).Get());
        plugIn->Idle();
        CHECK(plugIn.Chosen() == pName);
    }
    const std::vector<char> vSetting = SettingOf(*plugIn);

    CLarkspur other;
    REQUIRE(other.Choose("Zebra"));
    CHECK(other->CtrlValue(kWavetables) == 20001.0f);
    CHECK(SettingOf(*other) != SettingOf(*CLarkspur()));
    other->CtrlSetValue(kTableAction, kDelete);
    CHECK(other.Chosen() == "Custom Wavetable (\"Zebra\")"); // it goes on playing
    CHECK_FALSE(CLarkspur().Choose("Zebra"));
    // The same settings are loaded twice: while "Mine" is stored they choose the stored table, and
    // once it is deleted their own copy comes in as a custom one that keeps the name.
    REQUIRE(other->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
    CHECK(other.Chosen() == "Mine");
    other->CtrlSetValue(kTableAction, kDelete);
    REQUIRE(other->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr) == 0);
    CHECK(other.Chosen() == "Custom Wavetable (\"Mine\")"); // the song still has it
}

TEST_CASE("Larkspur: undo and songs bring their own wavetables, and no other file's name")
{
    struct CUndoHost : CTestHost
    {
        long NotifyAutomation(long, TAutoCallbackHint eHint, long, EventSource) override
        {
            // The hint has to arrive before the change is made, since the settings taken here are
            // what undo goes back to.
            if (eHint == kHintUndoStep && m_pPlugIn)
                m_vBefore = SettingOf(*m_pPlugIn);
            return 0;
        }
        CPlugInShell* m_pPlugIn = nullptr;
        std::vector<char> m_vBefore;
    } host;
    const TTempSoundFile file(Tone(218.2, 48000, 2)), second(Tone(218.2, 48000, 3));
    CTestPlugIn plugIn(NewInstanceCLarkspurShell(), 6, 48000.0f), other(NewInstanceCLarkspurShell(), 6, 48000.0f);
    for (auto [p, pFile] : { std::pair(&plugIn, &file), { &other, &second } }) {
        (*p)->CtrlSetValue(kOscType, 2.0f);
        MakeTable(*p, *pFile);
    }
    const auto load = [&](std::vector<char> const& v) { plugIn->SetSettings(v.data(), long(v.size()), 0, nullptr); };
    const auto shown = [&] {
        char acText[256] = "";
        plugIn->CtrlGetValueString(kWavetables, acText, sizeof acText, plugIn->CtrlGetFaderPosition(kWavetables));
        return std::string(acText);
    };
    const std::string sOwn = shown();
    CHECK(sOwn.find(".wav") != std::string::npos);
    host.m_pPlugIn = &*plugIn;
    plugIn->SetHost(&host);
    plugIn->CtrlSetValue(kWavetables, 0.0f); // the default one
    load(host.m_vBefore);
    CHECK(shown() == sOwn);
    load(SettingOf(*other));
    // The other instance's table must not appear under the name of the file loaded here.
    CHECK(shown() == "Custom Wavetable");
    plugIn->SetHost(&plugIn.m_Host);

    // One that is still being made was for the sound before
    plugIn->SetProperty(MakePropertyID(1003), KolxAdopt(KolxStringCreate(file.m_sPath)).Get());
    // Loading has to drop the table still in the making. Once kWavetables is enabled again, the
    // settings must equal the loaded ones byte for byte, so a late result can't replace them.
    load(SettingOf(*other));
    for (int i = 0; i < 5000 && !plugIn->ControllerEnabled(kWavetables); ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        plugIn->Idle();
    }
    CHECK(plugIn->ControllerEnabled(kWavetables));
    CHECK(SettingOf(*plugIn) == SettingOf(*other));
}
