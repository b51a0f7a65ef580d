// What players expect of every instrument. They are taken from the library's own list, so a new one is covered, and
// from the functions by which hosts make two others.
#include "../Player.h"
#include "TempSoundFile.h"
#include "TestHome.h"
#include "framework/DSPLibLoader.h"
#include "framework/SettingOf.h"
#include "instruments/clavinet/ClavinetParams.h"
#include "instruments/larkspur/LarkspurParams.h"
#include "instruments/organ/OrganParams.h"
#include "platform/MainLoop.h"
#include "platform/PlugInUsers.h"
#include "platform/Random.h"
#include "platform/VectorDSP.h"
#include "quasar/ParamIDs.h"
#include "quasar/preset/parameters/ParameterAccess.h"
#include "quasar/shell/EntryPoints.h"
#include <doctest/doctest.h>
#include <array>
#include <cstring>

// Plays instruments through short scenes and measures the sound they give. ForInstruments hands a
// test one factory after another; the test builds fresh CInstrument objects from it, so that no
// run inherits state from the one before. Consecutive PlayNotes calls on one object go on in time,
// and what is sent between two of them takes effect at that seam. The expected result mostly comes
// from a second run that differs in one step, not from stored audio. Where chance plays a part,
// the random generator is seeded anew or the limit is widened by how far two like runs differ.
CPlugInShell* NewInstanceCClavinetShell();
CPlugInShell* NewInstanceCLarkspurShell();
CPlugInShell* NewInstanceCMarlinShell();
CPlugInShell* NewInstanceCOrganShell();
CPlugInShell* NewInstanceCVelaMShell();

using namespace QuasarParams;
using C = CCTRLController;
using TFactory = CPlugInShell* (*)();

CPlugInShell* NewInstanceCVela1Shell();
CPlugInShell* NewInstanceCVela2Shell();
CPlugInShell* NewInstanceCLarkspurShell();
CPlugInShell* NewInstanceCMurmurSynthiShell();

// Each note lasts 3 s, longer than the renderings this is passed to (0.8 s at most), so the keys
// are still down when a test changes something afterwards.
static const std::vector<TTestNote> kChord = { { 0.0, 3.0, 48 }, { 0.0, 3.0, 55 }, { 0.0, 3.0, 64 } };

// One that is ready to play
class CInstrument : public CTestPlugIn
{
public:
    explicit CInstrument(TFactory pFactory, float fFs = 48000.0f) : CTestPlugIn(pFactory(), 1, fFs)
    {
        // The instruments from the library's list are ready once built; the two that hosts make by
        // function are prepared here, so that tests can treat them alike.
        if (pFactory == CreateSampleQuasarInstance) {
            // Static, so the file is made with the first such instrument and shared by the later
            // ones until the program ends. 261.6 Hz is key 60, the key that most tests play.
            static const TTempSoundFile s_File(Sine(144000, 261.6f, 0.5f));
            const KolxReleaseScope scope;
            (*this)->SetProperty(MakePropertyID(1005), KolxLend(KolxStringCreate(s_File.m_sPath)));
            // The constructor returns only after this wait, so a test's first note doesn't race
            // with the work that setting the file has started.
            Finish();
        } else if (pFactory == CreateQ2Instance) {
            (*this)->CtrlSetFaderPosition(kF1Cut, 3500, kSourceUser); // dull: its edges would hide a click
        }
    }
    // Half a second, first channel only: 24000 frames at 48 kHz. The reset test takes its peak as
    // the level that an untouched instrument has anyway.
    std::vector<float> Silence() { return PlayNotes(*this, {}, 0.5)[0]; } // a test signal sounds without notes
    void Load(const std::vector<char>& vSetting)
    {
        (*this)->SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr);
        // Audio may run in here as long as a task is pending, so time can pass for the instrument
        // between the notes before and after a load.
        Finish();
    }

private:
    void Finish() // what goes on in the background
    {
        // A negative progress means that nothing is pending, so without work this returns at once.
        // The bound keeps a stuck task from hanging the tests: 20000 times 512 frames are about
        // 213 s of sound at 48 kHz.
        for (int i = 0; i < 20000 && (*this)->GetPendingTaskProgress() < 0.0f; ++i) {
            Run(512);
            MainLoop::Run(0.001);
            (*this)->Idle();
        }
    }
};

template <class F> static void ForInstruments(F&& test)
{
    // Held to the end of the walk, so it covers the list's setup as well as each instrument that
    // the tests create.
    const CTestHome home("x");
    static const long s_lCount = CDSPLibLoader::InitPlugInsForHost(CDSPLibLoader::TDSPLibType(1));
    REQUIRE(s_lCount > 0);
    for (const auto& row : CDSPLibLoader::ExportedPlugs()) {
        // This shell only tells type and name. The test gets the factory instead, since it needs
        // several instruments in the same fresh state. Rows without a factory, and factories that
        // return null, are passed over.
        const std::unique_ptr<CPlugInShell> p(row.m_pFactory ? row.m_pFactory() : nullptr);
        if (!p || p->GetPlugInType() != kPlugInInstrument)
            continue;
        // Captured so that a failed check names the instrument; the checks themselves look the
        // same for each.
        const std::string sName = p->GetNameText();
        CAPTURE(sName);
        test(row.m_pFactory);
    }
    // These two go through the same tests after the list. Some tests leave them out by comparing
    // the factory, which is why the factory is passed and not a name.
    for (const TFactory pFactory : { CreateQ2Instance, CreateSampleQuasarInstance }) {
        CAPTURE((pFactory == CreateQ2Instance));
        test(pFactory);
    }
}

static void Control(CTestPlugIn& plugIn, uint8_t uStatus, int iFirst, int iSecond)
{
    // Stamped with the current position, so it falls on the first frame of the next rendering.
    // With 0xE0 the first data byte is the low one: 0, 64 is the centre, 8192, and 127, 127 the
    // top, 16383. 0xD0 has one data byte, so its second is 0.
    CMidiEvent<ZeroExtension> event(plugIn.m_lPosition, uStatus, iFirst, iSecond);
    plugIn->MidiEvent(&event);
}

// Levels in dB of the semitones from key 36 to 96
static std::vector<double> Levels(const TSound& sound, double dFrom, double dTo, double dFs)
{
    // Gives 61 values, where index is key minus 36: key 60 is at 24. The times are in seconds and
    // must lie within the sound.
    std::vector<double> v;
    for (int iKey = 36; iKey <= 96; ++iKey) {
        const double f = 440.0 * std::exp2((iKey - 69) / 12.0) / dFs;
        // The start value keeps the logarithm finite: silence comes out as about -120 dB. Powers
        // are added over the channels, not samples, so channels of opposite phase can't cancel
        // each other.
        double d = 1e-12;
        for (const auto& channel : sound)
            d += std::norm(Partial(channel.data() + long(dFrom * dFs), long((dTo - dFrom) * dFs), f));
        v.push_back(10.0 * std::log10(d));
    }
    return v;
}
static double Loudness(const std::vector<float>& v, double dFrom, double dTo, double dFs) // dB
{
    // Mean square over the span, in which the end frame is left out. Silence gives -120 dB through
    // the small addend.
    double d = 0.0;
    for (size_t i = size_t(dFrom * dFs); i < size_t(dTo * dFs); ++i)
        d += double(v[i]) * double(v[i]);
    return 10.0 * std::log10(d / ((dTo - dFrom) * dFs) + 1e-12);
}

// Of a note's partials up to 2.5 kHz, which there are at every rate
static double NoteLevel(const std::vector<float>& v, int iKey, double dFrom, double dTo, double dFs) // dB
{
    const double f = 440.0 * std::exp2((iKey - 69) / 12.0);
    // The limit of 2.5 kHz lies below 4 kHz, half of the lowest rate tested, so the same partials
    // are summed at each rate. Key 41, at 87.3 Hz, has 28 of them and key 64, at 329.6 Hz, has 7.
    double d = 1e-12;
    for (int h = 1; h * f < 2500.0; ++h)
        d += std::norm(Partial(v.data() + long(dFrom * dFs), long((dTo - dFrom) * dFs), h * f / dFs));
    return 10.0 * std::log10(d);
}

TEST_CASE("A new instrument sounds like one that has loaded its settings")
{
    ForInstruments([](TFactory pFactory) {
        std::vector<double> aLevels[2];
        for (const bool bLoads : { false, true }) {
            // The setting comes from an instrument of its own, made before the seeding. Done
            // later, its construction could use up random numbers and the two runs would no longer
            // start alike.
            const std::vector<char> vSetting = SettingOf(*CInstrument(pFactory));
            SeedPlatformRandom32(1); // what is left to chance is the same
            CInstrument plugIn(pFactory);
            if (bLoads)
                plugIn.Load(vSetting);
            // The first tenth of a second is left out, so the held tone is compared and not its
            // attack.
            aLevels[bLoads] = Levels(PlayNotes(plugIn, { { 0.0, 1.0, 60 } }, 1.0), 0.1, 0.9, 48000.0);
        }
        // Only semitones that matter are compared. With the loudest at -20 dB those above -35 dB
        // count; with the loudest at -50 dB the floor of -60 dB takes over, as faint ones scatter
        // too much.
        const double dLoudest = *std::max_element(aLevels[0].begin(), aLevels[0].end());
        for (size_t i = 0; i < aLevels[0].size(); ++i)
            if (aLevels[0][i] > std::max(dLoudest - 15.0, -60.0)) {
                CAPTURE(i);
                CHECK(std::abs(aLevels[1][i] - aLevels[0][i]) < 1.0);
            }
    });
}

static double Away(const std::vector<double>& a, const std::vector<double>& b) // dB
{
    // The mean distance per semitone. Levels under -70 dB are raised to it first, so -90 against
    // -120 counts as 0 and -90 against -64 as 6. Both lists must have the same length.
    double d = 0.0;
    for (size_t i = 0; i < a.size(); ++i)
        d += std::abs(std::max(a[i], -70.0) - std::max(b[i], -70.0));
    return d / double(a.size());
}

TEST_CASE("After a reset, bender, wheel and pressure are where the player has them")
{
    // Status and two data bytes of each message: the bender at its top, controller 1 (the wheel)
    // at its top, and full channel pressure.
    static constexpr int kControls[][3] = { { 0xE0, 127, 127 }, { 0xB0, 1, 127 }, { 0xD0, 127, 0 } };
    ForInstruments([](TFactory pFactory) {
        // The control is sent 0.3 s before the reset, so the instrument has taken it in by then.
        // Without a control the same time passes.
        const auto play = [&](int const* pControl, bool bReset) {
            CInstrument plugIn(pFactory);
            if (pControl)
                Control(plugIn, uint8_t(pControl[0]), pControl[1], pControl[2]);
            PlayNotes(plugIn, {}, 0.3);
            if (bReset)
                plugIn->Reset();
            return Levels(PlayNotes(plugIn, { { 0.0, 1.0, 60 } }, 1.0), 0.3, 0.9, 48000.0);
        };
        const auto vPlain = play(nullptr, true);
        // Neither of these two runs has a control, so their distance shows what the reset and
        // chance alone change.
        const double dChance = Away(vPlain, play(nullptr, false)); // where oscillators and LFOs stand
        for (auto const& aControl : kControls) {
            CAPTURE(aControl[0]);
            const auto vKept = play(aControl, true), vHeld = play(aControl, false);
            // The note after a reset must be much nearer to the one with the control held than a
            // plain note is. With 6 dB between plain and held and 0.5 dB by chance, the limit is 3
            // + 1 + 0.1 = 4.1 dB. If the instrument ignores the control, the first term is small
            // and the other two let it pass.
            CHECK(Away(vKept, vHeld) <= 0.5 * Away(vPlain, vHeld) + 2.0 * dChance + 0.1);
        }
    });
}

TEST_CASE("A note begins with the bend that comes with it, though another one still rings")
{
    ForInstruments([](TFactory pFactory) {
        if (pFactory == CreateQ2Instance || pFactory == CreateSampleQuasarInstance)
            return; // all notes glide together
        const auto play = [&](bool bBent) {
            CInstrument plugIn(pFactory);
            // Both runs send a bend here, so they differ only in its value: 16383 at the top
            // against 8319, which is almost the centre.
            Control(plugIn, 0xE0, 127, bBent ? 127 : 64);
            // Key 36 at velocity 1 leaves a faint tail far below the next note. That tail is what
            // may still carry the old bend when the centre arrives.
            PlayNotes(plugIn, { { 0.0, 0.1, 36, 1 } }, 0.2);
            Control(plugIn, 0xE0, 0, 64);
            // From 5 to 45 ms: a bend that is smoothed from the old value would still be on its
            // way here and move the level to neighbouring semitones.
            const auto v = Levels(PlayNotes(plugIn, { { 0.0, 1.0, 72, 127 } }, 0.1), 0.005, 0.045, 48000.0);
            // Five entries, keys 70 to 74, with the new note 72 in the middle. The old note's low
            // partials stay out of the comparison.
            return std::vector<double>(v.begin() + 70 - 36, v.begin() + 75 - 36); // around the new note
        };
        // Two runs without the bend tell how much chance alone changes, and the limit grows with
        // that.
        CHECK(Away(play(true), play(false)) < 2.0 * Away(play(false), play(false)) + 3.5);
    });
}

TEST_CASE("After a rest a note begins with the bend that comes with it")
{
    ForInstruments([](TFactory pFactory) {
        // The bend is sent either before the long rest or right before the note, with no sound
        // rendered in between. If it glided only while audio runs, the second case would begin out
        // of tune.
        const auto play = [&](bool bAhead) {
            CInstrument plugIn(pFactory);
            PlayNotes(plugIn, { { 0.0, 0.1, 48 } }, 0.5);
            if (bAhead)
                Control(plugIn, 0xE0, 127, 127);
            PlayNotes(plugIn, {}, 9.0); // some ring for long
            if (!bAhead)
                Control(plugIn, 0xE0, 127, 127);
            return Levels(PlayNotes(plugIn, { { 0.0, 1.0, 72 } }, 0.1), 0.005, 0.045, 48000.0);
        };
        CHECK(Away(play(true), play(false)) < 2.0 * Away(play(true), play(true)) + 1.5); // and phases
    });
}

TEST_CASE("After a rest or a reset a note begins with the volume that the song gives it")
{
    ForInstruments([](TFactory pFactory) {
        // Kept alive for the whole test, since p points to a controller that belongs to it and the
        // runs below use its range.
        const CInstrument model(pFactory);
        if (model.m_pPlugIn->GetNameText() == std::string("Test Oscillator"))
            return; // it never rests
        for (int i = 1; i < model.m_pPlugIn->GetNumControllers(); ++i) {
            const C* const p = model.m_pPlugIn->GetController(i);
            const std::string sParameter = p ? p->m_pName : "";
            if (sParameter != "Volume" && sParameter != "Expression" && sParameter != "Level" &&
                sParameter != "Out Level" && sParameter != "Output Level")
                continue;
            CAPTURE(sParameter);
            // Two switches give four runs. bReset chooses between a reset shortly after the first
            // note and a rest of 9 s; bAhead puts the turn before or after that. The note must
            // begin the same, so a volume that is still gliding at its start shows up.
            const auto play = [&](bool bReset, bool bAhead) {
                CInstrument plugIn(pFactory);
                const auto turn = [&] {
                    // Two fifths of the way up, so a level that lags behind or was lost is clearly
                    // louder or softer: a range of 100 gives position 40.
                    plugIn->CtrlSetFaderPosition(i, p->GetMaxPosition() * 2 / 5, kSourceAutomation);
                };
                PlayNotes(plugIn, { { 0.0, 0.1, 60 } }, bReset ? 0.12 : 0.5);
                if (bAhead)
                    turn();
                if (bReset)
                    plugIn->Reset();
                else
                    PlayNotes(plugIn, {}, 9.0); // some ring for long
                if (!bAhead)
                    turn();
                const std::vector<float> v = PlayNotes(plugIn, { { 0.0, 1.0, 60 } }, 0.1)[0];
                // 480 frames at 48 kHz; a longer span would hide a short fade at the start. The
                // small addend keeps the logarithm finite for a silent start.
                return 10.0f * std::log10(Vec::MeanSquare(v.data(), 480) + 1e-12f); // the first 10 ms
            };
            for (const bool bReset : { false, true }) {
                CAPTURE(bReset);
                CHECK(std::abs(play(bReset, false) - play(bReset, true)) < 2.0f); // notes differ a little
            }
        }
    });
}

TEST_CASE("A reset ends notes and lifts the pedal, and volume, pan and expression are as at first")
{
    ForInstruments([](TFactory pFactory) {
        const std::string sName = CInstrument(pFactory)->GetNameText();
        if (pFactory == CreateQ2Instance || pFactory == CreateSampleQuasarInstance || sName == "Heirloom B3" ||
            sName == "Tonewheel Organ")
            return; // some keep all of them, in organs they turn parameters
        // Either way a note is sounding when the reset comes: with controls its key is up after
        // 0.1 s but the pedal holds it, without them the key stays down past the 0.3 s played.
        const auto play = [&](bool bControls) {
            CInstrument plugIn(pFactory);
            // Controllers 7, 10, 11 and 64 are volume, pan, expression and the sustain pedal, each
            // set far from where a new instrument has it.
            for (const auto& [iController, iValue] : { std::pair(7, 30), { 10, 0 }, { 11, 30 }, { 64, 127 } })
                if (bControls)
                    Control(plugIn, 0xB0, iController, iValue);
            PlayNotes(plugIn, { { 0.0, bControls ? 0.1 : 9.0, 48 } }, 0.3);
            plugIn->Reset();
            return PlayNotes(plugIn, { { 0.5, 0.3, 60 } }, 1.5);
        };
        const TSound sound = play(true), plain = play(false);
        // The new note starts 0.5 s after the reset, so these 24000 frames hold only what the
        // reset has left over.
        CHECK(Peak(sound[0], 0, 24000) <= Peak(CInstrument(pFactory).Silence(), 0, 24000) + 1e-3f);
        // The new note is released at 0.8 s. The span from 0.5 s compares loudness and pan, that
        // from 1.0 s the release: a pedal still down would keep the note sounding there.
        for (double dFrom : { 0.5, 1.0 }) // with the new note and after it
            CHECK(Away(Levels(sound, dFrom, dFrom + 0.3, 48000.0), Levels(plain, dFrom, dFrom + 0.3, 48000.0)) < 1.0);
    });
}

TEST_CASE("A note that begins as the number of voices or the model changes is heard, as loud as the player has it")
{
    ForInstruments([](TFactory pFactory) {
        CInstrument probe(pFactory);
        for (long i = 1; i < std::min(probe->GetNumControllers(), 1000L); ++i) {
            // Stays empty for a missing or fixed controller, which then matches none of the names
            // below.
            char aName[64] = "";
            if (C const* const p = probe->GetController(int(i)); p && !p->CheckFlag(C::kFlagFixed))
                p->GetName(aName, sizeof aName);
            const std::string sParam = aName;
            if (sParam != "Voices" && sParam != "Polyphony" && sParam != "Unison" && sParam != "Model")
                continue;
            CAPTURE(sParam);
            // The parameter changes in both runs. With bChanges the note follows at once, while
            // the voices may still be set up anew; otherwise 0.2 s pass first, and that run is the
            // reference.
            const auto play = [&](bool bChanges) {
                CInstrument plugIn(pFactory);
                const long lNow = plugIn->CtrlGetFaderPosition(i);
                Control(plugIn, 0xB0, 7, 64);
                PlayNotes(plugIn, {}, 0.2);
                // One position down, or up from 0, so the value really changes and stays in range:
                // 3 becomes 2, and 0 becomes 1.
                plugIn->CtrlSetFaderPosition(i, lNow > 0 ? lNow - 1 : lNow + 1, kSourceUser);
                if (!bChanges)
                    PlayNotes(plugIn, {}, 0.2);
                // The note starts 48 frames into the rendering, just after the change and not on
                // the same frame. Volume was set to 64 before, so a voice that forgets it comes
                // out louder.
                return Loudness(PlayNotes(plugIn, { { 0.001, 1.0, 60 } }, 0.6)[0], 0.1, 0.5, 48000.0);
            };
            CHECK(std::abs(play(true) - play(false)) < 8.0); // a stack may meet otherwise
        }
    });
}

// Of a low tone, in semitones: after its period it is most like itself
static double Pitch(float const* p, double dFs)
{
    // Compares 40 ms with the same span one period later. At 48 kHz the periods run from 160 to
    // 599 frames, so about 2520 frames from p must be readable.
    const size_t uFrames = size_t(0.04 * dFs);
    double dBest = 0.0, dPitch = 0.0;
    for (size_t uPeriod = size_t(dFs / 300.0); uPeriod < size_t(dFs / 80.0); ++uPeriod) {
        double dBoth = 0.0, dFirst = 1e-12, dSecond = 1e-12;
        for (size_t i = 0; i < uFrames; ++i) {
            dBoth += double(p[i]) * double(p[i + uPeriod]);
            dFirst += double(p[i]) * double(p[i]);
            dSecond += double(p[i + uPeriod]) * double(p[i + uPeriod]);
        }
        // Twice the period fits about as well as the period itself, so a longer one must be better
        // by more than 0.02 to replace it. If nothing fits, the result is 0. At 48 kHz a period of
        // 436 frames gives 45.01, key 45.
        if (const double d = dBoth / std::sqrt(dFirst * dSecond); d > dBest + 0.02) { // not its multiples
            dBest = d;
            dPitch = 69.0 + 12.0 * std::log2(dFs / (440.0 * double(uPeriod)));
        }
    }
    return dPitch;
}

TEST_CASE("A note that begins with another sound, or with other menus, glides as any other")
{
    ForInstruments([](TFactory pFactory) {
        CInstrument probe(pFactory);
        // The entries are cases for start(): 0 loads the setting, a positive number flips that
        // menu. -1, which isn't in the list, does neither and gives the reference.
        std::vector<long> vMenus = { 0 }; // 0: the same sound is loaded
        std::vector<std::pair<long, float>> vGlides;
        for (long i = 1; i < std::min(probe->GetNumControllers(), 1000L); ++i) {
            char aName[64] = "";
            C const* const p = probe->GetController(int(i));
            if (!p || p->CheckFlag(C::kFlagFixed))
                continue;
            p->GetName(aName, sizeof aName);
            const std::string sParam = aName;
            // A glide is heard only with a glide time and, where voices can be counted, a single
            // voice, so both kinds of parameter are collected with the value to set.
            if (sParam == "Glide" || sParam == "Glide/AB Time")
                vGlides.emplace_back(i, 400.0f);
            else if (sParam == "Glide/Autobend" || sParam == "Voices" || sParam == "Polyphony")
                vGlides.emplace_back(i, 1.0f);
            else if (p->m_bSoftMute && (sParam == "Filter Type" || sParam == "Filter Boost"))
                vMenus.push_back(i);
        }
        const auto start = [&](long lMenu) {
            CInstrument plugIn(pFactory);
            for (auto [i, f] : vGlides)
                plugIn->CtrlSetValue(i, f);
            // Taken after the glide has been set up, so loading it brings the same glide back and
            // not that of a new instrument.
            const std::vector<char> vSetting = SettingOf(*plugIn);
            PlayNotes(plugIn, { { 0.0, 0.4, 45 }, { 0.5, 0.49, 57 } }, 1.0);
            // Flipping the lowest bit picks the neighbouring entry of the menu: 2 becomes 3, and 3
            // becomes 2.
            if (lMenu > 0)
                plugIn->CtrlSetFaderPosition(lMenu, plugIn->CtrlGetFaderPosition(lMenu) ^ 1, kSourceAutomation);
            else if (lMenu == 0)
                plugIn.Load(vSetting);
            // Measured from 25 ms into the last note, while it is on its way from key 57 down to
            // 45. A note that lost its starting point would be at 45 already, and one that began
            // elsewhere would be off as well.
            return Pitch(PlayNotes(plugIn, { { 0.0, 1.0, 45 } }, 0.2)[0].data() + 1200, 48000.0);
        };
        // Without at least two such parameters there is no glide to set up here, and the
        // instrument is passed over.
        if (vGlides.size() < 2)
            return;
        const double dAsAny = start(-1);
        for (long l : vMenus) {
            CAPTURE(l);
            CHECK(std::abs(start(l) - dAsAny) < 1.0);
        }
    });
}

TEST_CASE("A first note begins with what the song sets together with it")
{
    // Stands for controller 11 sent by MIDI, in the place of a parameter's number.
    constexpr long kSwellPedal = 0;
    const struct
    {
        TFactory m_pFactory;
        long m_lKnob;
    } kCases[] = {
        { NewInstanceCClavinetShell, 41 },     // "Medium"
        { NewInstanceCMarlinShell, 13 },       // "Bass"
        { NewInstanceCVelaMShell, 11 },        // "Overdrive"
        { NewInstanceCLarkspurShell, 502 },    // "Effect State"
        { NewInstanceCMurmurSynthiShell, 33 }, // "Cutoff"
        { NewInstanceCOrganShell, kSwellPedal }, { CreateQ2Instance, kVolume }, { CreateQ2Instance, kPerVol }
    };
    for (auto const& c : kCases) {
        // The knob goes up dAhead seconds before the second note. The rest is shortened by the
        // same time, so that note begins 0.8 s after the first in either run, and what oscillators
        // and random numbers do is the same.
        const auto attack = [&](double dAhead) {
            SeedPlatformRandom32(1); // what is left to chance is the same
            CInstrument plugIn(c.m_pFactory);
            const auto turn = [&](bool bUp) {
                if (c.m_lKnob == kSwellPedal)
                    Control(plugIn, 0xB0, 11, bUp ? 127 : 30);
                else
                    plugIn->CtrlSetFaderPosition(c.m_lKnob, bUp ? plugIn->CtrlGetRange(c.m_lKnob) : 0,
                                                 kSourceAutomation);
            };
            // Down before the first note, up before the second: a knob that is smoothed must cover
            // its whole range, and any lag is heard in the first 5 ms.
            turn(false);
            PlayNotes(plugIn, { { 0.0, 0.1, 60 } }, 0.8 - dAhead);
            turn(true);
            PlayNotes(plugIn, {}, dAhead);
            return Loudness(PlayNotes(plugIn, { { 0.0, 1.0, 60 } }, 0.01)[0], 0.0, 0.005, 48000.0);
        };
        CAPTURE(&c - kCases);
        CHECK(std::abs(attack(0.0) - attack(0.2)) < 0.5);
    }
}

TEST_CASE("Notes are as loud, and die away as fast, at every rate")
{
    // Levels are averaged over four keys, so that one string or filter that falls badly on a rate
    // weighs less.
    static constexpr int kKeys[] = { 41, 48, 55, 64 };
    // At 8 kHz filters and strings have little room. Strings of few elements swing wider there; a chorus may reach back
    // by so many samples.
    static constexpr struct
    {
        char m_aName[16];
        // The row with the empty name ends the search and holds the limits for instruments not
        // listed: 2 dB at 8 kHz and 1 dB at 96 kHz.
        double m_adMost[2]; // dB, at 8 and 96 kHz
    } kMost[] = { { "Monolith", { 7, 1 } },
                  { "Vararuza Voza", { 8, 2 } },
                  { "Vela P", { 5, 4 } },
                  { "Analog Swirl", { 6, 1 } },
                  { "", { 2, 1 } } };
    ForInstruments([](TFactory pFactory) {
        // First index: 0 for 48 kHz, the reference, 1 for 8 kHz and 2 for 96 kHz. Second index:
        // early in the note, and a second later, which shows how fast it dies away.
        double aaLevels[3][2] = {};
        auto const* pMost = kMost;
        for (const auto& [i, fFs] : { std::pair(0, 48000.0f), { 1, 8000.0f }, { 2, 96000.0f } })
            for (const int iKey : kKeys) {
                CInstrument plugIn(pFactory, fFs);
                const int iPlayed =
                    pFactory == CreateSampleQuasarInstance ? 60 : iKey; // its grains meet by chance else
                const TSound sound = PlayNotes(plugIn, { { 0.0, 2.0, iPlayed } }, 1.6);
                // A quarter for each of the four keys makes this a mean in dB. The spans, 0.05 to
                // 0.55 s and 1.05 to 1.55 s, lie within the 1.6 s rendered, and the key is held
                // for 2 s, so no release is measured.
                for (int iTime : { 0, 1 })
                    aaLevels[i][iTime] += 0.25 * NoteLevel(sound[0], iPlayed, 0.05 + iTime, 0.55 + iTime, double(fFs));
                pMost = kMost;
                while (*pMost->m_aName && plugIn->GetNameText() != std::string(pMost->m_aName))
                    ++pMost;
            }
        for (int i : { 1, 2 })
            for (int iTime : { 0, 1 }) {
                CAPTURE(i);
                CAPTURE(iTime);
                // If the reference is this quiet, the instrument has died away or made no such
                // partials, and the difference would say nothing. Rate i uses limit i - 1, as the
                // reference needs none.
                if (aaLevels[0][iTime] > -50.0)
                    CHECK(std::abs(aaLevels[i][iTime] - aaLevels[0][iTime]) < pMost->m_adMost[i - 1]);
            }
    });
}

TEST_CASE("The same settings again aren't heard under a chord")
{
    ForInstruments([](TFactory pFactory) {
        if (pFactory == CreateQ2Instance || pFactory == CreateSampleQuasarInstance)
            return; // a new sound ends its notes
        TSound aSounds[2];
        for (const bool bLoads : { false, true }) {
            CInstrument plugIn(pFactory);
            // Taken before the volume is turned to 64 by MIDI. The chord must stay as loud as it
            // was after the same settings are loaded.
            const std::vector<char> v = SettingOf(*plugIn);
            Control(plugIn, 0xB0, 7, 64);
            PlayNotes(plugIn, kChord, 0.8);
            if (bLoads)
                plugIn.Load(v);
            aSounds[bLoads] = PlayNotes(plugIn, {}, 0.4);
        }
        const double dKept = Loudness(aSounds[0][0], 0.05, 0.35, 48000.0),
                     dLoaded = Loudness(aSounds[1][0], 0.05, 0.35, 48000.0);
        // The level is compared only if the chord still sounds by then. The check below for a
        // click applies in any case.
        if (dKept > -70.0)
            CHECK(std::abs(dLoaded - dKept) < 3.0);
        CHECK(LargestBend(aSounds[1][0]) < 2.0f * LargestBend(aSounds[0][0]) + 1e-3f);
    });
}

TEST_CASE("Switches and levels turned from and to 0 under a chord make no step")
{
    ForInstruments([](TFactory pFactory) {
        CInstrument probe(pFactory);
        // Where neither of the first two controllers is there as an object, parameters are reached
        // by number alone, and numbers up to 20000 are tried instead of 1000.
        const bool bHasObjects = probe->GetController(1) || probe->GetController(2);
        for (long i = 1; i < std::min(probe->GetNumControllers(), bHasObjects ? 1000L : 20000L); ++i) {
            // Starts at 1, so only a mapping that writes 0 lets the parameter through. Position 0
            // must mean the value 0, as with a switch or a level.
            float fLowest = 1.0f;
            if (probe->CtrlGetRange(i) <= 0 || probe->CtrlGetFlags(i) & (C::kFlagHidden | C::kFlagFixed) ||
                !probe->CtrlMapFaderPosToValue(i, 0, fLowest) || fLowest != 0.0f)
                continue;
            if (!bHasObjects && (QuasarSharedLib2::isParamCommand(int(i)) || i == kQAS1SynthMode)) // these end notes
                continue;
            CInstrument plugIn(pFactory);
            // The far end from where it stands: 0, or the top if it is at 0. With a range of 127,
            // a parameter at 90 goes 90, 0, 90.
            const long lNow = plugIn->CtrlGetFaderPosition(i), lOther = lNow == 0 ? plugIn->CtrlGetRange(i) : 0;
            PlayNotes(plugIn, kChord, 0.4);
            float fMusic = 0.0f, fStep = 0.0f;
            // The first round sets the value that is there already; the other two turn it away and
            // back, since switching on can click as well as switching off.
            for (long lTo : { lNow, lOther, lNow }) {
                plugIn->CtrlSetFaderPosition(i, lTo, kSourceUser);
                const TSound sound = PlayNotes(plugIn, {}, 0.3);
                for (const auto& v : sound) {
                    // The first 100 ms after each turn may hold the step, and the 200 ms that
                    // follow show how steep the music itself is.
                    KeepLargest(fMusic, LargestJump(v, 4800));
                    KeepLargest(fStep, LargestJump(v, 1, 4800));
                }
            }
            CAPTURE(i);
            CHECK(fStep < 2.5f * fMusic + 1e-3f);
        }
    });
}

TEST_CASE("An effect doesn't repeat what a change of the voices has cut off")
{
    const struct
    {
        char m_aMenu[16];
        TFactory m_pFactory;
        long m_lMenu;
        std::vector<std::pair<long, float>> m_vSound; // with the effect, and dull: edges would hide a click
    } aCases[] = {
        { "Filter Boost", NewInstanceCVela1Shell, 38, { { 34, 2.0f }, { 11, 45.0f } } },
        { "Filter Type", NewInstanceCLarkspurShell, 403, { { 502, 1.0f }, { 404, 0.4f } } },
        { "Voices", NewInstanceCVela2Shell, 1, { { 121, 100.0f }, { 32, 0.3f } } },
        { "Voices", NewInstanceCMurmurSynthiShell, 20, { { 33, 0.4f } } },
    };
    // Two block lengths, as a change is taken in between blocks and a fade tied to the block gets
    // shorter with it.
    for (const auto& c : aCases)
        for (const long lBlock : { 64L, 512L }) {
            CAPTURE(c.m_aMenu);
            CAPTURE(lBlock);
            float fStep = 0.0f, fHalfway = 0.0f;
            // Moves the change by 10 ms each time, from 0.30 to 0.37 s into the chord. The largest
            // values of the eight runs count.
            for (int i = 0; i < 8; ++i) { // at some moments there is little to cut off
                CTestPlugIn plugIn(c.m_pFactory(), 1, 48000.0f, lBlock);
                for (const auto& [lParam, fValue] : c.m_vSound)
                    plugIn->CtrlSetValue(lParam, fValue);
                PlayNotes(plugIn, kChord, 0.3 + 0.01 * i, lBlock);
                plugIn->CtrlSetFaderPosition(c.m_lMenu, 8, kSourceUser);
                const std::vector<float> v = PlayNotes(plugIn, {}, 0.2, lBlock)[0];
                KeepLargest(fStep, LargestBend(v));
                // From half to three quarters of the first block: frames 32 to 48 of 64, or 256 to
                // 384 of 512. Sound must still be there, or the voices were cut and not faded.
                KeepLargest(fHalfway, Peak(v, size_t(lBlock / 2), size_t(lBlock * 3 / 4)));
            }
            CHECK(fStep < 0.012f);
            CHECK(fHalfway > 0.01f); // the voices fade as long as the output
        }
}

// How a note begins: levels in dB of its first four times 5 ms, and of their brightness
static std::array<double, 8> Beginning(const TSound& sound)
{
    // Entries 0 to 3 are levels, 4 to 7 the levels of the differences between neighbouring frames,
    // which grow with high partials. A window is 240 frames, 5 ms at 48 kHz, so each channel needs
    // 960.
    std::array<double, 8> a;
    for (size_t w = 0; w < 4; ++w) {
        double dLevel = 0.0, dBright = 0.0;
        // Starting at 240 * w + 1 keeps v[i - 1] inside the window, and inside the sound for the
        // first one.
        for (const auto& v : sound)
            for (size_t i = 240 * w + 1; i < 240 * (w + 1); ++i) {
                dLevel += double(v[i]) * double(v[i]);
                dBright += double(v[i] - v[i - 1]) * double(v[i] - v[i - 1]);
            }
        // The addend makes -70 dB the floor, so a start that is nearly silent in both runs doesn't
        // give large differences.
        a[w] = 10.0 * std::log10(dLevel / 240.0 + 1e-7);
        a[w + 4] = 10.0 * std::log10(dBright / 240.0 + 1e-7);
    }
    return a;
}

// Its first 20 ms. Oscillators, LFOs and noise go on: where they make the difference, it is gone on average.
TEST_CASE("A note's beginning takes nothing over from the note before, nor from what was turned in the rest")
{
    ForInstruments([](TFactory pFactory) {
        CInstrument probe(pFactory);
        std::vector<long> vTurned = { 0 }; // none
        for (long i = 1; i < std::min(probe->GetNumControllers(), 1000L); ++i) {
            char acName[64] = "";
            probe->CtrlGetName(i, acName, sizeof acName);
            if (probe->CtrlGetRange(i) > 0 && !(probe->CtrlGetFlags(i) & (C::kFlagHidden | C::kFlagFixed)) &&
                !std::strstr(acName, "Rot")) // a rotor takes its time
                vTurned.push_back(i);
        }
        // Each parameter costs up to 48 runs, so long lists are thinned to 40 entries at most: 100
        // entries give a step of 3. Entry 0, with nothing turned, is taken in any case.
        for (size_t k = 0; k < vTurned.size(); k += 1 + vTurned.size() / 40) {
            // Half the range further, wrapping past the top: at 100 with a range of 127 it is (100
            // + 63) % 128 = 35. For a switch the half is raised to 1, so it flips.
            const long i = vTurned[k], lRange = probe->CtrlGetRange(i),
                       lTo = (probe->CtrlGetFaderPosition(i) + std::max(lRange / 2, 1L)) % (lRange + 1);
            // The loudest sound just before a note, over all runs. If an instrument isn't silent
            // by then, what rings on would be taken for the note's beginning, so the tries end and
            // nothing is checked.
            float fRest = 0.0f;
            // After a soft note or none, with the parameter turned long ago; or after a loud one that was bent
            const auto begin = [&](bool bLoud, int iTry) {
                SeedPlatformRandom32(1);
                CInstrument plugIn(pFactory);
                const auto control = [&](int iValue) {
                    Control(plugIn, 0xE0, 0, 64 + iValue / 2);
                    Control(plugIn, 0xD0, iValue, 0);
                };
                if (bLoud)
                    control(127);
                else if (i > 0)
                    plugIn->CtrlSetFaderPosition(i, lTo, kSourceUser);
                // Each try lengthens the earlier note and the rest by 20.3 ms more, so that
                // oscillators and LFOs stand elsewhere when the measured note begins.
                const double dLonger = 0.0203 * iTry;
                if (bLoud || iTry > 0)
                    PlayNotes(plugIn, { { 0.0, (bLoud ? 0.3 : 0.1) + dLonger, 60, bLoud ? 127 : 20 } }, 1.0);
                // Bender to the centre and pressure to 0 in both runs, 2 s or more before the
                // measured note: whatever of them is left there was carried over.
                control(0);
                PlayNotes(plugIn, {}, 1.5);
                if (bLoud && i > 0)
                    plugIn->CtrlSetFaderPosition(i, lTo, kSourceUser);
                PlayNotes(plugIn, {}, 0.5 + dLonger);
                KeepLargest(fRest, Peak(PlayNotes(plugIn, {}, 0.02)));
                return Beginning(PlayNotes(plugIn, { { 0.0, 1.0, 60 } }, 0.02));
            };
            double dGap = INFINITY;
            std::array<double, 8> sum = {};
            // At least one try is made, as the gap starts at infinity. It ends early once each of
            // the eight averages is under 1.5 dB; after 24 tries up to 4 dB are accepted.
            for (int iTry = 0; iTry < 24 && !(dGap < 1.5) && fRest < 1e-5f; ++iTry) {
                const auto loud = begin(true, iTry), soft = begin(false, iTry);
                dGap = 0.0;
                for (size_t n = 0; n < sum.size(); ++n) {
                    // Differences keep their sign, so those by chance cancel: +3 and then -2 leave
                    // 0.5 on average. Try 0 is judged alone and try 1 starts the sum afresh, so
                    // the divisor is the number of pairs added.
                    sum[n] = (iTry > 1 ? sum[n] : 0.0) + loud[n] - soft[n]; // the very first note stands alone
                    dGap = std::max(dGap, std::abs(sum[n]) / std::max(iTry, 1));
                }
            }
            char acName[64] = "";
            probe->CtrlGetName(i, acName, sizeof acName);
            CAPTURE(i);
            CAPTURE(acName);
            if (fRest < 1e-5f)
                CHECK(dGap < 4.0);
        }
    });
}

CPlugInShell* NewInstanceCClavinetShell();
CPlugInShell* NewInstanceCLarkspurShell();
CPlugInShell* NewInstanceCOrganShell();

TEST_CASE("What plays goes on while a song sets up a filter or an effect that is off")
{
    const struct
    {
        TFactory m_pFactory;
        long m_lSwitch, m_lMenu;
    } aCases[] = { { NewInstanceCLarkspurShell, Larkspur::kFilterOn, Larkspur::kFilterType },
                   { NewInstanceCLarkspurShell, Larkspur::kFXOn, Larkspur::kFXType },
                   { NewInstanceCClavinetShell, ClavinetParam::kWahOn, ClavinetParam::kWahMode },
                   { NewInstanceCClavinetShell, ClavinetParam::kModOn, ClavinetParam::kModMode },
                   { NewInstanceCOrganShell, organ::kWahOn, organ::kWahMode } };
    for (const auto& c : aCases) {
        CAPTURE(c.m_lMenu);
        TSound aSounds[2];
        // Both runs share seed, blocks and note; only the flip of the menu differs.
        for (const bool bSetsUp : { false, true }) {
            SeedPlatformRandom32(1);
            CInstrument plugIn(c.m_pFactory);
            // Switched off 0.1 s before the note, so that any fade this causes is over when the
            // sound begins.
            plugIn->CtrlSetValue(c.m_lSwitch, 0.0f);
            PlayNotes(plugIn, {}, 0.1);
            plugIn.Note(plugIn.m_lPosition, 48, 100);
            PlayNotes(plugIn, {}, 0.2);
            if (bSetsUp)
                plugIn->CtrlSetFaderPosition(c.m_lMenu, plugIn->CtrlGetFaderPosition(c.m_lMenu) ^ 1, kSourceAutomation);
            aSounds[bSetsUp] = PlayNotes(plugIn, {}, 0.1);
        }
        // Compared frame by frame without tolerance: a menu of something that is off may not even
        // dip the output for a moment.
        CHECK(aSounds[0] == aSounds[1]);
    }
}
