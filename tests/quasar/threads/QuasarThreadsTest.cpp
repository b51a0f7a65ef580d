// What goes on in a host while an instrument plays. Under the thread sanitizer it finds what threads share without
// saying so; without it, what crashes or waits for ever.
#include "TempSoundFile.h"
#include "TestHome.h"
#include "framework/TestHost.h"
#include "platform/MainLoop.h"
#include "platform/PlugInUsers.h"
#include "platform/SyncValues.h"
#include "quasar/AudioInterface.h"
#include "quasar/ParamIDs.h"
#include "quasar/audio/samples/WarpPoints.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/import/QuasarAudioFileImporter.h"
#include "quasar/preset/parameters/ParameterAccess.h"
#include "quasar/preset/parameters/ParameterTable.h"
#include "quasar/preset/text/QuasarLoadManager.h"
#include "quasar/preset/zones/KAZone.h"
#include "quasar/sampleinstrument/SampleQuasarShell.h"
#include "quasar/shell/EntryPoints.h"
#include "quasar/shell/QuasarBaseShell.h"
#include <doctest/doctest.h>
#include <atomic>
#include <chrono>
#include <cmath>
#include <cstdlib>
#include <random>
#include <thread>

using namespace QuasarSharedLib2;

namespace {

// Each thread of a run makes its own TRandom, so the generator needs no lock and a seed gives each
// thread the same numbers again, though not the same interleaving of threads.
struct TRandom
{
    // Gives 0 to iCount - 1. iCount must be above zero, because the remainder of a division by
    // zero is undefined.
    int operator()(int iCount) { return int(m_Engine() % unsigned(iCount)); }
    // Draws 0 to 1000 and scales it, so both ends, 0 and 1, can come up.
    float Value() { return float((*this)(1001)) * 0.001f; }
    std::mt19937 m_Engine;
};

// Plays one instrument in an audio thread and turns its controls from a second thread, while the
// thread that calls Run edits it, draws it and makes its idle calls. The constructor fills the
// lists of controls before any of these threads start. Afterwards they are only read, which is why
// all three may use them without a lock.
class CBusyInstrument
{
public:
    CBusyInstrument(CPlugInShell* pPlugIn, std::string const& sFolder, std::string const& sSound, bool bBounce)
        : m_PlugIn(pPlugIn, 0), m_Shell(static_cast<QuasarBaseShell&>(*m_PlugIn)),
          m_Preset(*static_cast<QuasarPreset*>(m_Shell.getPreset())), m_sFolder(sFolder), m_sSound(sSound)
    {
        const KolxReleaseScope scope;
        m_Shell.SetValueForKey(KolxLend(KolxStringCreate("OfflineRendering")), bBounce ? kKolxTrue : kKolxFalse);
        m_PlugIn.m_Host.m_bRecord = false;
        m_Shell.SetBPM(120.0f);
        // Hidden controls and commands go into neither list. What is left can be turned by the
        // user, and the part of it that a host may automate goes into m_vAutomated as well, so
        // that list is a subset of m_vOffered.
        for (long id = 1; id < m_Shell.GetNumControllers(); ++id)
            if (const long lFlags = m_Shell.CtrlGetFlags(id);
                !(lFlags & CCTRLController::kFlagHidden) && !isParamCommand(int(id))) {
                m_vOffered.push_back(id);
                if (!(lFlags & (CCTRLController::kFlagTakenOver | CCTRLController::kFlagNotAutomated)))
                    m_vAutomated.push_back(id);
            }
    }

    // The three threads get seeds that follow one another: with uSeed 7 the audio thread draws
    // from 7, the surface from 8 and the edits from 9. With no steps the two threads still start
    // and are stopped in the usual way.
    void Run(unsigned uSeed, int iSteps)
    {
        // Both are atomic since they cross threads. bFinite can only go from true to false, so a
        // single bad sample anywhere in the run is remembered until the check at the end.
        std::atomic<bool> bStop{ false }, bFinite{ true };
        std::thread audio([&] {
            TRandom random{ std::mt19937(uSeed) };
            while (!bStop) {
                PlayBlock(random);
                // The output is read in the thread that has just rendered it, before the next
                // block can overwrite it.
                for (float f : m_PlugIn.m_vOut[0])
                    if (!std::isfinite(f))
                        bFinite = false;
                std::this_thread::sleep_for(std::chrono::microseconds(200));
            }
        });
        std::thread surface([&] { // a remote control
            TRandom random{ std::mt19937(uSeed + 1) };
            while (!bStop) {
                TurnAndLook(random);
                std::this_thread::sleep_for(std::chrono::microseconds(100));
            }
        });
        TRandom random{ std::mt19937(uSeed + 2) };
        for (int i = 0; i < iSteps; ++i) {
            {
                // The cast gives null for the instrument that isn't a sampler. The lock then stays
                // empty, and its destructor has nothing to release.
                auto* const pSampler = dynamic_cast<SampleQuasarPreset*>(&m_Preset);
                std::unique_lock<std::recursive_mutex> change;
                if (pSampler) // as its shell does
                    change = std::unique_lock(pSampler->m_ChangeMutex);
                Edit(random);
            }
            // The block above has ended, so the change lock is free again by the time of the idle
            // call and the main loop.
            m_Shell.Idle();
            MainLoop::RunOnce();
        }
        // Progress below zero counts as work still under way, as it does in Edit before an import.
        // The other two threads keep running meanwhile, so the end of an import is also met by
        // playing and turning. There is no time limit: work that never ends shows as a test that
        // hangs.
        while (m_Shell.GetPendingTaskProgress() < 0.0f) {
            m_Shell.Idle();
            MainLoop::Run(0.001);
        }
        // Both threads use locals of this method by reference and must have ended before it
        // returns. A std::thread destroyed without a join would also end the program.
        bStop = true;
        audio.join();
        surface.join();
        CHECK(bFinite);
    }

private:
    // The list must not be empty, because random(0) would divide by zero.
    static long Any(std::vector<long> const& v, TRandom& random) { return v[size_t(random(int(v.size())))]; }
    void Turn(long id, TRandom& random, EventSource eSource)
    {
        // The range is itself a valid position, hence the + 1: a range of 3 gives 0, 1, 2 or 3.
        m_Shell.CtrlSetFaderPosition(id, random(int(m_Shell.CtrlGetRange(id)) + 1), eSource);
    }

    // Called in the audio thread alone. Note, MIDI event and automation come before Run, so the
    // block that follows has to deal with them.
    void PlayBlock(TRandom& random)
    {
        const long lNow = m_PlugIn.m_lPosition;
        // Keys 36 to 83. One draw in three has velocity 0, so notes are ended as well as begun.
        if (random(10) == 0)
            m_PlugIn.Note(lNow, 36 + random(48), random(3) ? 100 : 0);
        if (random(20) == 0) {
            // 0xB0 is a control change and 0xE0 a pitch bend, both on the first channel. For a
            // control change, 1 is the modulation wheel and 64 the sustain pedal; for a bend the
            // same byte is merely the fine part of the value.
            CMidiEvent<ZeroExtension> event(lNow, uint8_t(random(2) ? 0xB0 : 0xE0), random(2) ? 1 : 64, random(128));
            m_Shell.MidiEvent(&event);
        }
        if (random(3) == 0)
            Turn(Any(m_vAutomated, random), random, kSourceAutomation);
        // Blocks of 64, 128, 192 or 256 samples, so the length changes from call to call.
        m_PlugIn.Run(64 + 64 * random(4));
    }

    // Called in the surface thread, which doesn't take the change lock that Run holds around Edit.
    // Names, values and automation can therefore meet an edit that is half done.
    void TurnAndLook(TRandom& random)
    {
        float f;
        char aName[64];
        m_Shell.CtrlGetName(kContrl1 + random(12), aName, sizeof aName); // as the user or the sound calls it
        if (const long id = Any(m_vAutomated, random); random(2))
            Turn(id, random, kSourceAutomation);
        else
            m_Shell.CtrlGetValue(id, f);
    }

    // Makes one change per call. Cases with several labels are drawn more often: parameters, for
    // instance, have 3 chances in 27, and the default has the one that is left, 26. Run calls this
    // with the sampler's change lock held.
    void Edit(TRandom& random)
    {
        const int s = random(kQuasarSources), i = random(4);
        const std::string sModule = m_sFolder + "/module";
        static constexpr EffectType kEffects[] = { kEffectNone,     kEffectDelay,       kEffectReverb,   kEffectFlanger,
                                                   kEffectAmbience, kEffectConvolution, kEffectPhaser,   kEffectFilter,
                                                   kEffectPanner,   kEffectCompressor,  kEffectWaveshaper };
        switch (random(27)) {
        case 0:
        case 1:
        case 2: // menus, editors' pages, zones, modulation slots
            for (int n = 0; n < 30; ++n) {
                ParameterInfoRecord const& record = g_parameterInfo[random(kNumQuasarParams)];
                const QuasarParamID id = QuasarParamID(record.id);
                // Commands are skipped before beginEdit, so each beginEdit keeps its endEdit.
                if (isParamCommand(record.id))
                    continue;
                m_Preset.beginEdit(record.id);
                // The lower bound of 2 keeps the draw valid for parameters that report fewer
                // values: a count of 0 still gives 0 or 1.
                if (random(2))
                    m_Preset.setParamInt(record.id, random(std::max(m_Preset.getValueCount(id), 2)), true, kSourceUser);
                else
                    m_Preset.setParamFloat(record.id, random.Value(), true, kSourceUser);
                m_Preset.endEdit(record.id);
            }
            break;
        case 3:
            // The ids of one switch for the different sources follow one another, so adding s
            // picks the source. Three draws in four switch on, which keeps something sounding for
            // the other threads to disturb.
            for (int id : { kAOn, kAAdOn, kASpOn, kAGrOn, kAVAOn, kANsOn, kAFmtAOn })
                m_Preset.setParamInt(id + s, random(4) != 0, true, kSourceUser);
            break;
        case 4:
            m_Preset.setEffectType(random(5), random(kQuasarRackSlots), kEffects[random(int(std::size(kEffects)))],
                                   false);
            break;
        case 5:
            m_Preset.setAdditiveEffectType(s, random(3), AdditiveEffectType(random(kNumAdditiveEffects)), false);
            break;
        case 6: m_Preset.setSpectralEffectType(s, random(2), SpectralEffectType(random(kNumSpectralEffects))); break;
        case 7:
            m_Preset.setModulatorType(kAF1Cut + s, -1, -1, -1, ModType(1 + random(8)), random(4), random(10));
            break;
        case 8: { // the host's undo
            // The earlier setting is copied out before the current one replaces it, so undo and
            // redo alternate. The first call, in state A, only stores A; a later one, in state B,
            // stores B and goes back to A.
            const std::vector<char> vSetting = m_vSetting;
            m_vSetting = SettingOf(m_Shell);
            if (!vSetting.empty())
                m_Shell.SetSettings(vSetting.data(), long(vSetting.size()), 0, nullptr);
            break;
        }
        case 9: m_Preset.save(m_sFolder + "/preset.qvr", false, false, false); break;
        // This may be drawn before case 9 has written anything. The first test gives all its
        // instruments the same folder, so the file may also come from an instrument of the other
        // kind.
        case 10: m_Preset.load(m_sFolder + "/preset.qvr", false, nullptr); break;
        case 11:
            // A module is loaded only if it has just been saved, and often into another place than
            // it came from, since the target is drawn anew.
            if (m_Preset.saveSource(s, sModule + ".src", true))
                m_Preset.loadSource(random(4), sModule + ".src", false);
            break;
        case 12:
            if (m_Preset.saveEffects(sModule + ".efx", true, true, random(5)))
                m_Preset.loadEffects(sModule + ".efx", random(5), 0.0f);
            break;
        case 13: {
            float f;
            if (m_Preset.saveLfo(i, sModule + ".lfo", true))
                m_Preset.loadLfo(random(4), sModule + ".lfo", f);
            if (m_Preset.saveMseg(i, sModule + ".msg"))
                m_Preset.loadMseg(random(4), sModule + ".msg");
            if (m_Preset.saveArp(i, sModule + ".arp"))
                m_Preset.loadArp(random(4), sModule + ".arp");
            break;
        }
        case 14:
        case 15:
            // No import is started while an earlier one is still pending. The mode is set first,
            // and i, from 0 to 3, picks one of the four.
            if (m_Shell.GetPendingTaskProgress() >= 0.0f) {
                static constexpr int kModes[] = { kImportSampler, kImportGranular, kImportAdditive, kImportSpectral };
                m_Preset.setParamInt(kImpMode, kModes[i], true, kSourceUser);
                m_Preset.getPlugInSubID() == kSampleInstrument ? m_Preset.importToAllSources(m_sSound, true, -1, -1)
                                                               : startAudioImport(m_Preset, s, m_sSound);
            }
            break;
        case 16:
        case 17:
        case 18: Look(random); break;
        case 19: m_Shell.reset(true); break;
        case 20:
            switch (random(6)) {
            case 0: m_Preset.randomizeSource(s); break;
            case 1: m_Preset.randomizeEffects(i); break;
            case 2: m_Preset.clearSource(s, false, false, false); break;
            case 3: m_Preset.clear({}); break;
            case 4: m_Preset.clearModulation(kAF1Cut + s, -1, -1, -1, true); break;
            default: m_Preset.storeSnapshot(random(8));
            }
            break;
        case 21: EditModulators(random, s, i); break;
        case 22: EditZones(random, s); break;
        case 23: m_Shell.triggerMidiNote(MidiTriggerEventMode(random(3)), 60, 100); break;
        case 24: m_Shell.NotifyTuningChanged(0); break;
        case 25: { // the host moves the song's files
            std::vector<CFileRef> vOld;
            m_Shell.GetUsedFiles(vOld);
            // Every file in use is replaced by the same sound, so the new list has to be as long
            // as the old one. With no files in use both are empty.
            m_Shell.SetUsedFiles(std::vector<CFileRef>(vOld.size(), CFileRef(m_sSound.c_str())), vOld, random(2));
            break;
        }
        default:
            // Unlike the other threads this one draws from all offered controls, including those a
            // host can't automate, and acts as the user.
            for (int n = 0; n < 100; ++n)
                Turn(Any(m_vOffered, random), random, kSourceUser);
        }
    }

    // What lies behind the parameters: curves, steps, slots
    void EditModulators(TRandom& random, int s, int i)
    {
        QuasarPreset::Envelope curve(2);
        // The limit is drawn again on each pass, so short curves are the likelier ones. There are
        // at least two points and at most nine. They lie 0.25 apart, the third at 0.5, and thus
        // are inserted in rising order.
        for (int n = 0; n < 2 + random(8); ++n)
            curve.insert(0.25f * float(n), { random.Value(), random.Value() });
        const int iRack = random(kQuasarRacks), iSlot = random(kQuasarRackSlots);
        switch (random(14)) {
        case 0: m_Preset.setMsegEnv(i, curve); break;
        case 1: m_Preset.setModMap(i, curve); break;
        case 2: m_Preset.setConvRevEnv(iRack, iSlot, curve); break;
        case 3: m_Preset.setWaveshaperEnv(iRack, iSlot, curve, false); break;
        case 4:
            for (int n = 0; n < kQuasarSteps; ++n) {
                m_Preset.setSeqValue(i, n, random.Value(), SeqMode(random(3)));
                m_Preset.setSeqTie(i, n, random(2));
            }
            break;
        case 5: m_Preset.clearSeq(i), m_Preset.clearMseg(i); break;
        case 6: m_Preset.clearLfo(i), m_Preset.clearAhdsr(i), m_Preset.clearEnvFollower(i); break;
        case 7: m_Preset.clearArp(i), m_Preset.clearArpSteps(i, random(4), 8); break;
        case 8: m_Preset.randomizeArp(i, ArpStepModes(random(7))); break;
        case 9: m_Preset.swapEffects(iRack, iSlot, random(kQuasarRackSlots)); break;
        case 10: m_Preset.swapModulator(kModLfo, i, kModLfo, random(4)); break;
        case 11: m_Preset.removeUnusedModulation(); break;
        case 12: m_Preset.removeModulation(kModPerform, i, true); break;
        default: m_Preset.swapSnapshots(s, random(8));
        }
    }

    void EditZones(TRandom& random, int s)
    {
        // Read before the choice, as it bounds the draws below: deleting needs a second zone, so
        // that one remains, and the cases that name zone 0 need it to exist.
        const int iZones = m_Preset.numZones[s];
        switch (random(8)) {
        case 0: m_Preset.setNumZones(s, 1 + random(4), true); break;
        case 1:
            if (iZones > 1)
                m_Preset.deleteZone(s, random(iZones));
            break;
        case 2: m_Preset.createNewGroup(s, KAZoneTrigger(0), random(3), -1); break;
        case 3: m_Preset.initAdditiveForSource(s, 8, false, false, false, false, false, true); break;
        case 4: m_Preset.initSpectralForSource(s, false, false, false, false, true); break;
        case 5:
            if (iZones > 0)
                m_Preset.setZoneSoundIsPitched(s, 0, random(2));
            break;
        case 6: m_Preset.previewAudioFile(m_sSound); break;
        default:
            // Start and end are drawn independently, so an end may come with no preview running
            // and a start may follow another start.
            if (iZones > 0 && random(2))
                m_Preset.previewZonesStart(s, { 0 }, 60.0f, 100);
            else
                m_Preset.previewZonesEnd();
        }
    }

    // What an editor draws, and turns in what it shows
    void Look(TRandom& random)
    {
        QuasarAudioInterface& audio = *m_Shell.getAudio();
        audio.watch();
        // The display calls get bare pointers and no length, so these buffers must hold whatever
        // such a call writes.
        std::vector<float> v(4096), w(4096);
        const int s = random(kQuasarSources);
        int iCount = 0, iOther = 0;
        float const* p = nullptr;
        m_Preset.getRealTimeDisplayData(s, &iCount, &p, &iOther, v.data(), w.data());
        for (int i = 0; i < 4; ++i)
            for (int t = 1; t < kNumModTypes; ++t) {
                m_Preset.getModulatorDisplayData(ModType(t), i, v.data(), w.data());
                audio.getCurrentModValue(ModType(t), i);
            }
        audio.getZoneTime();
        audio.getAhdsrTime();
        audio.getMsegTime();
        audio.getSequencerPhase();
        audio.getArpSequencerPhase(0);
        audio.getCurrentVoiceTime(s);
        audio.getSignalLevel(0);
        m_Shell.GetNumUsedVoices();
        m_Shell.GetMaxNumUsedVoices(true);
        for (int n = 0; n < 30; ++n) {
            const long id = Any(m_vOffered, random);
            const KolxReleaseScope scope;
            m_Shell.GetParameterInfo(id);
            m_Shell.GetParameterValue(id);
            m_Shell.GetParameterState(id);
            m_Shell.GetParameterMenuItems(id);
            m_Preset.getParamModulatedDisplayValue(int(id), true);
        }
        const KolxReleaseScope scope;
        for (long l = 1000; l <= 1010; ++l)
            m_Shell.GetProperty(MakePropertyID(l));
        for (long l = 0; l < 6; ++l)
            if (void const* const pInfo = m_Shell.GetSyncValueInfo(MakeSyncValueID(l, random(4))))
                UISyncManager::SharedInstance(0)->GetValueForNextUIScreenUpdate(
                    UISyncManager::TID(VXPlugInUserDataCpp_SyncValueInfo(pInfo).GetID()));
        constexpr long kTouchBegins = 2, kTouchEnds = 3;
        // Begin and end of the touch name the same control, so no touch is left open.
        void const* const pID = KolxLend(KolxNumberWithLong(Any(m_vAutomated, random)));
        m_Shell.Notify(kTouchBegins, pID);
        m_Shell.Notify(kTouchEnds, pID);
        if (m_Preset.getPlugInSubID() == kSampleInstrument) {
            // Clear, copy and paste, motion, tempo
            static constexpr long kCommands[] = { 1002, 1007, 1009, 1010, 1013 };
            m_Shell.Notify(kCommands[random(5)], KolxLend(KolxNumberWithLong(random(5))));
        }

        struct : ZoneDataReaderFunctor
        {
            // The zones are reached through the reader that the preset hands in. The copies belong
            // to the caller, so each is deleted at once.
            void operator()(ZoneDataReader& zones) override
            {
                for (int z = 0; z < zones.getNumZones(); ++z)
                    delete zones.copyZone(z);
            }
        } read;
        m_Preset.callZoneDataReaderFunctor(read);
        struct : ZoneDataWriterFunctor
        {
            void operator()(ZoneDataWriter& zones) override
            {
                zones.setCurrentZone(0);
                zones.setZoneVolume(0, m_f);
                // A value of 0 gives key 48, 0.5 gives 54 and 1 gives 60.
                zones.setZoneRootKey(0, 48 + int(12.0f * m_f));
            }
            float m_f;
        } write;
        // m_f has no initial value and must be set before the functor is handed over. The functor
        // writes to zone 0, hence the check for zones that follows.
        write.m_f = random.Value();
        if (m_Preset.getNumZones() > 0)
            m_Preset.callZoneDataWriterFunctor(write);
        struct : WarpMarkerDataFunctor
        {
            void operator()(WarpMarkerDataProvider& markers) override
            {
                // Without markers in the current zone there is nothing to set, so the crossfade is
                // left alone.
                if (markers.getCurrentZoneWarpMarkers())
                    markers.setZoneLoopCrossfade(m_f);
            }
            float m_f;
        } warp;
        warp.m_f = random.Value();
        m_Preset.callWarpMarkerDataWriterFunctor(warp);
        if (m_Preset.isAdditiveResynthOn() && m_Preset.getZoneAdditiveNumPartials() > 0) {
            m_Preset.getZoneAdditiveOverallEnvelope(0, 0.5f);
            m_Preset.insertZoneAdditivePartialPoint(0, 0.1f * random.Value(), 0, random.Value());
        }
    }

    // Must stay the first member: the two references below are initialised from it, and members
    // are initialised in the order of their declaration.
    CTestPlugIn m_PlugIn;
    QuasarBaseShell& m_Shell;
    QuasarPreset& m_Preset;
    const std::string m_sFolder, m_sSound;
    std::vector<long> m_vOffered, m_vAutomated;
    // The setting that the undo in Edit goes back to, empty until the first one. Only the editing
    // thread touches it, so it needs no lock.
    std::vector<char> m_vSetting;
};

// For longer runs: VXDSP_THREAD_STEPS=1000 VXDSP_THREAD_SEED=7 test-quasar-threads
int Steps()
{
    // Without the variable 100 steps are made. Text that isn't a number counts as 0, which means
    // no edits.
    char const* const p = std::getenv("VXDSP_THREAD_STEPS");
    return p ? std::atoi(p) : 100;
}
unsigned Seed()
{
    char const* const p = std::getenv("VXDSP_THREAD_SEED");
    return p ? unsigned(std::atoi(p)) : 1u;
}

}

TEST_CASE("Quasar plays on while everything around it is changed and looked at")
{
    const CTestHome home("x");
    std::vector<float> v;
    // A sine of amplitude 0.3 with a period of about 184 samples, so the file holds some 163
    // periods for the imports to analyse.
    for (int i = 0; i < 30000; ++i)
        v.push_back(0.3f * std::sin(0.0342f * float(i)));
    const TTempSoundFile file(v);
    // Four rounds, each with a new instrument and the same seed. The sound file and the folder are
    // made outside the loops and outlive all of them.
    for (const bool bBounce : { false, true })
        for (const bool bSample : { false, true }) {
            CAPTURE(bBounce);
            CAPTURE(bSample);
            CRuntimeFeatures::ConfigureForTryout();
            CBusyInstrument instrument(bSample ? CreateSampleQuasarInstance() : CreateQ2Instance(), home.Path(),
                                       file.m_sPath, bBounce);
            instrument.Run(Seed(), Steps());
        }
}

TEST_CASE("A controller that sets a parameter while the sample instrument is edited doesn't keep the song waiting")
{
    CTestPlugIn plugIn(CreateSampleQuasarInstance(), 0);
    auto& preset = *static_cast<SampleQuasarPreset*>(static_cast<QuasarBaseShell&>(*plugIn).getPreset());
    // Taken before the audio thread starts, so its events are sure to meet a held lock. The mutex
    // is recursive, but only for its owner, so another thread that asked for it would wait.
    std::unique_lock change(preset.m_ChangeMutex); // an import may take seconds
    std::atomic<bool> bPlayed{ false };
    std::thread audio([&] {
        // As keyboards with a channel per note
        constexpr int kMostChannels[][2] = { { 101, 0 }, { 100, 6 }, { 6, 15 } };
        for (auto const [iController, iValue] : kMostChannels) {
            CMidiEvent<ZeroExtension> event(0, 0xBF, iController, iValue);
            plugIn->MidiEvent(&event);
        }
        bPlayed = true;
    });
    // Waits about two seconds at most. If the audio thread is stuck the check fails, and the
    // unlock before the join lets it go on, so the test ends instead of hanging.
    for (int i = 0; i < 2000 && !bPlayed; ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    CHECK(bPlayed);
    change.unlock();
    audio.join();
    CHECK(preset.MidiMonoMode == 16);
}

TEST_CASE("A reset doesn't wait for a sound that is being loaded, and ends all that played before it")
{
    const CTestHome home("x");
    for (const bool bSample : { false, true }) {
        CAPTURE(bSample);
        CRuntimeFeatures::ConfigureForTryout();
        CTestPlugIn plugIn(bSample ? CreateSampleQuasarInstance() : CreateQ2Instance(), 0);
        auto& preset = *static_cast<QuasarPreset*>(static_cast<QuasarBaseShell&>(*plugIn).getPreset());
        // Motion recording is switched on for the sample instrument alone, before the first note,
        // so that the reset has a recording to end.
        if (bSample)
            plugIn->CtrlSetFaderPosition(kQARecordEnable, 1, kSourceUser);
        plugIn.Note(0, 48, 100);
        plugIn.Run(512);
        CHECK(preset.isRecordingMotion() == bSample);
        // Held from here on by this thread, as a load would hold it. The reset, the new note and
        // the block after them must all get by without it.
        std::unique_lock loading(preset.m_Mutex);
        std::atomic<bool> bPlayed{ false };
        std::thread audio([&] {
            // Raises key 69 by 100 cents before the reset, so the reset has a new tuning to take
            // up. The last check looks for it: 440 Hz times 1.0594631 is about 466.16 Hz.
            plugIn.m_Host.m_aNoteTuning[69] = 100.0f;
            plugIn->Reset();
            plugIn.Note(plugIn.m_lPosition, 60, 100);
            plugIn.Run(512);
            bPlayed = true;
        });
        for (int i = 0; i < 2000 && !bPlayed; ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        CHECK(bPlayed);
        // The block rendered under the held lock must be 512 exact zeros: neither the old note nor
        // the new one may sound.
        CHECK(plugIn.m_vOut[0] == std::vector<float>(512));
        loading.unlock();
        audio.join();
        // With the lock free, one more block lets the instrument catch up with what it put off.
        plugIn.Run(512);
        // The bool counts as a number: one voice is expected for key 60, and none may be left over
        // from key 48.
        CHECK(plugIn->GetNumUsedVoices() == !bSample); // the new note; the sample instrument has no recording to play
        CHECK_FALSE(preset.isRecordingMotion());
        CHECK(preset.getNoteFrequencyTable()[69] == doctest::Approx(440.0 * 1.0594631));
    }
}

TEST_CASE("A bounce goes on while the sample instrument has a dialog open")
{
    CTestPlugIn plugIn(CreateSampleQuasarInstance(), 0);
    const KolxReleaseScope scope;
    plugIn->SetValueForKey(KolxLend(KolxStringCreate("OfflineRendering")), kKolxTrue);
    auto& preset = *static_cast<SampleQuasarPreset*>(static_cast<QuasarBaseShell&>(*plugIn).getPreset());
    // Held until the test ends, so each of the blocks is rendered while another thread owns the
    // lock.
    const std::lock_guard change(preset.m_ChangeMutex); // as the command that has opened it
    const auto start = std::chrono::steady_clock::now();
    std::thread([&] {
        for (int i = 0; i < 40; ++i)
            plugIn.Run(64);
    }).join();
    // A block may wait a little, but not for long: 8 seconds for 40 blocks is 200 ms each on
    // average. A block that waited for the lock without a limit would never get as far as this
    // check, as the join comes first.
    CHECK(std::chrono::steady_clock::now() - start < std::chrono::seconds(8));
}

TEST_CASE("The sample instrument's idle calls don't wait for a change in another thread")
{
    CTestPlugIn plugIn(CreateSampleQuasarInstance(), 0);
    auto& preset = *static_cast<SampleQuasarPreset*>(static_cast<QuasarBaseShell&>(*plugIn).getPreset());
    std::atomic<bool> bChanges{ false }, bIdled{ false }, bWaited{ false };
    std::thread other([&] {
        const std::lock_guard change(preset.m_ChangeMutex);
        bChanges = true;
        // Keeps the lock until the idle call has returned, or for about five seconds. Giving up
        // frees an idle call that does wait, so the test fails through bWaited instead of locking
        // up.
        for (int i = 0; i < 5000 && !bIdled; ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        bWaited = !bIdled;
    });
    // The idle call must not come before the other thread owns the lock, or it would prove
    // nothing.
    while (!bChanges)
        std::this_thread::yield();
    plugIn->Idle();
    bIdled = true;
    other.join();
    CHECK_FALSE(bWaited);
}

TEST_CASE("Automation of a recording's tune, while another thread changes its zones, blocks neither")
{
    CTestPlugIn plugIn(CreateSampleQuasarInstance(), 0);
    auto& preset = *static_cast<SampleQuasarPreset*>(static_cast<QuasarBaseShell&>(*plugIn).getPreset());
    // The automation comes from a thread of its own, as from a host's audio thread, and is joined
    // at once. What it leaves to be done is then waiting when the idle call below comes.
    std::thread([&] {
        plugIn.Run(64);
        plugIn->CtrlSetFaderPosition(QuasarParams::kZnTunFin, 1, kSourceAutomation);
    }).join();
    std::atomic<bool> bChanges{ false }, bChanged{ false };
    std::thread other([&] {
        // Two locks are at stake. This thread owns m_EditMutex and then wants m_Mutex; an idle
        // call that held m_Mutex while waiting for m_EditMutex would block both.
        const std::lock_guard zones(preset.m_EditMutex);
        bChanges = true;
        // Gives the idle call time to start. Without the pause the first try could succeed before
        // there was anything to collide with.
        std::this_thread::sleep_for(std::chrono::milliseconds(100)); // the idle call has come
        for (int i = 0; i < 2000 && !bChanged; ++i) {
            // Trying instead of waiting keeps the test finite. After about two seconds without
            // success the thread ends, m_EditMutex is freed, the idle call can return and the
            // check fails.
            std::unique_lock lock(preset.m_Mutex, std::try_to_lock);
            bChanged = bool(lock);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    });
    while (!bChanges)
        std::this_thread::yield();
    plugIn->Idle();
    other.join();
    CHECK(bChanged);
}
