/*
 * Imports recordings into a whole plug-in and judges the result mostly by the sound that comes
 * out. Some tests begin with startAudioImport() and render, poll or destroy the plug-in before the
 * import is done. Others use CImportingQuasar, whose Import() returns with the zones in place, so
 * that edits fall between two blocks of a held note. Pitch is measured by counting upward zero
 * crossings, which works because the recordings are sines or close to it.
 */
#include "TempSoundFile.h"
#include "TestHome.h"
#include "framework/TestHost.h"
#include "platform/MainLoop.h"
#include "quasar/AudioInterface.h"
#include "quasar/ParamIDs.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/import/QuasarAudioFileImporter.h"
#include "quasar/preset/zones/QuasarZone.h"
#include "quasar/shell/EntryPoints.h"
#include "quasar/shell/Quasar2Shell.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <functional>
#include <list>
#include <thread>

using namespace QuasarSharedLib2;

TEST_CASE("Quasar import: the instrument plays on and may be removed meanwhile")
{
    const CTestHome home("x");
    std::vector<float> v;
    for (int i = 0; i < 100000; ++i)
        v.push_back(0.3f * std::sin(0.0342f * float(i)));
    const TTempSoundFile file(v);

    CRuntimeFeatures::ConfigureForTryout();
    auto pQuasar = std::make_unique<CTestPlugIn>(CreateQ2Instance(), 0, 48000.0f);
    Quasar2Shell& shell = static_cast<Quasar2Shell&>(**pQuasar);
    QuasarPreset& preset = *static_cast<QuasarPreset*>(shell.getPreset());
    // Both threads use these, hence atomic. The audio thread only ever clears bFinite, and it is
    // read after join().
    std::atomic<bool> bStop{ false }, bFinite{ true };
    std::thread audio([&] {
        for (int i = 0; !bStop; ++i) {
            if (i % 50 == 0)
                pQuasar->Note(pQuasar->m_lPosition, 48 + i / 50 % 24, i % 100 ? 0 : 100);
            pQuasar->Run(64);
            for (float f : pQuasar->m_vOut[0])
                if (!std::isfinite(f))
                    bFinite = false;
            std::this_thread::sleep_for(std::chrono::microseconds(100));
        }
    });
    // The sampler comes again at the end to show that granular is switched off after the modes
    // that turned it on.
    for (int iMode : { kImportSampler, kImportGranular, kImportSpectral, kImportSampler }) {
        preset.setParamInt(kImpMode, iMode, true, kSourceUser);
        startAudioImport(preset, 0, file.m_sPath);
        // Progress is below zero while the import is pending. Position and loop mode change
        // meanwhile, so edits, import and audio overlap.
        for (int i = 0; shell.GetPendingTaskProgress() < 0.0f; ++i) {
            preset.setParamFloat(kAPos, float(i % 10) * 0.05f, true, kSourceUser);
            preset.setSourceLoopMode(0, LoopMode(i % 5));
            shell.Idle();
            MainLoop::RunOnce();
        }
        // Not REQUIRE: its exception would destroy a std::thread that can still be joined, which
        // ends the program.
        CHECK(preset.isGranularOn(0) == (iMode >= kImportGranular));
    }
    bStop = true;
    audio.join();
    CHECK(bFinite);

    startAudioImport(preset, 0, file.m_sPath);
    startAudioImport(preset, 1, "/nowhere.wav"); // which is told when nobody is there any more
    // shell and preset refer into the plug-in, so neither may be used from here on.
    pQuasar.reset();
    MainLoop::RunOnce();
}

// Each import is started, then a block is rendered offline with the host locked. If the block
// waited for an import that waits for the host, neither would go on, so getting back from Run() is
// part of the test.
TEST_CASE("Quasar import: a bounce that begins meanwhile has the recording, and goes on if the host answers after it")
{
    struct CLockingHost : CTestHost
    {
        CFileRef* GetProjectFile() override
        {
            const std::lock_guard lock(m_Lock);
            return nullptr;
        }
        long long SamplerInstrumentQuery(int, long long, long long, long long) override
        {
            const std::lock_guard lock(m_Lock);
            return 0;
        }
        // Recursive, because the plug-in may ask the host within Run(), on the thread that has the
        // lock already. A plain mutex would block that thread on itself.
        std::recursive_mutex m_Lock; // around blocks, too
    };
    const CTestHome home("x");
    const TTempSoundFile file(std::vector<float>(100000, 0.1f));
    // Declared before the plug-in that gets its address, and so destroyed after it.
    CLockingHost host;
    CRuntimeFeatures::ConfigureForTryout();
    CTestPlugIn quasar(CreateQ2Instance(), 0, 48000.0f);
    quasar->SetHost(&host);
    QuasarPreset& preset = *static_cast<QuasarPreset*>(static_cast<Quasar2Shell&>(*quasar).getPreset());
    const KolxReleaseScope scope;
    quasar->SetValueForKey(KolxLend(KolxStringCreate("OfflineRendering")), kKolxTrue);
    for (const QuasarParamID id : { kMorAll, kMorTimeAlign }) // the second recording is brought in time with the first
        preset.setParamInt(id, 1, true, kSourceUser);
    for (int s = 0; s < 2; ++s) {
        startAudioImport(preset, s, file.m_sPath);
        // Taken after the start: a query from another thread now waits until this turn of the loop
        // ends.
        const std::lock_guard lock(host.m_Lock);
        quasar.Run(64);
        CHECK(quasar->GetPendingTaskProgress() == 100.0f);
        CHECK(hasSound(preset, s));
    }
    startAudioImport(preset, 2, home.Path() + "/an instrument of the host.corvex");
    // The last local is destroyed first, so the host is unlocked before the plug-in goes, and a
    // query that waits can still return.
    const std::lock_guard lock(host.m_Lock);
    quasar.Run(64);
}

TEST_CASE("Quasar import: zones are heard on their own, whatever was made of the recording")
{
    const CTestHome home("x");
    std::vector<float> v;
    // The sum has the shape sin x * (1 + cos x), which has the sign of sin x. So there is one
    // upward crossing for each cycle of the fundamental, in spite of the octave.
    for (int i = 0; i < 60000; ++i) // C3 and its octave
        v.push_back(0.3f * std::sin(0.0342474f * float(i)) + 0.15f * std::sin(0.0684948f * float(i)));
    const TTempSoundFile file(v);
    for (int iMode : { kImportSampler, kImportGranular, kImportAdditive, kImportSpectral }) {
        CAPTURE(iMode);
        CRuntimeFeatures::ConfigureForTryout();
        CTestPlugIn quasar(CreateQ2Instance(), 0, 48000.0f);
        Quasar2Shell& shell = static_cast<Quasar2Shell&>(*quasar);
        QuasarPreset& preset = *static_cast<QuasarPreset*>(shell.getPreset());
        preset.setParamInt(kImpMode, iMode, true, kSourceUser);
        startAudioImport(preset, 0, file.m_sPath);
        while (shell.GetPendingTaskProgress() < 0.0f)
            std::this_thread::yield();
        // An octave up, a sampler gets through the 60000 samples in 30000, but the count goes on
        // to 48000. The loop keeps it sounding.
        preset.setSourceLoopMode(0, kLoopForwardBack);

        shell.getAudio()->previewZonesStart(0, { 0 }, 72.0f, 100);
        std::vector<float> vOut;
        for (int i = 0; i < 800; ++i) {
            quasar.Run(64);
            vOut.insert(vOut.end(), quasar.m_vOut[0].begin(), quasar.m_vOut[0].begin() + 64);
        }
        int iCycles = 0;
        // The first quarter of a second is left out for the onset. Expected are 0.75 * 523.25 =
        // 392.4 cycles; 2 percent lets the count miss by 7, the 25 percent for grains by 98.
        for (size_t i = 12001; i < 48000; ++i) // three quarters of a second
            iCycles += vOut[i - 1] < 0.0f && vOut[i] >= 0.0f;
        CHECK(std::abs(float(iCycles) / (0.75f * 523.25f) - 1.0f) < (iMode == kImportGranular ? 0.25f : 0.02f));
        CHECK(*std::max_element(vOut.begin(), vOut.end()) > 0.02f);
        // The preview takes none of the voices that notes use.
        CHECK(shell.GetNumUsedVoices() == 0);
    }
}

namespace {
struct CImportingQuasar : CTestPlugIn
{
    // The comma operator has the features configured before the instance is created, and both
    // before the base class is built.
    CImportingQuasar() : CTestPlugIn((CRuntimeFeatures::ConfigureForTryout(), CreateQ2Instance()), 0, 48000.0f) {}
    void Import(std::vector<double> const& vKeys, TImportAnalysisType eType, LoopMode eLoop, int iSource = 0)
    {
        QuasarImportManager::Settings settings;
        // Keeps the files until the importer is through. A list, so that adding one doesn't move
        // those before it.
        std::list<TTempSoundFile> files;
        for (const double dKey : vKeys) {
            std::vector<float> v;
            // Key 69 gives 440 Hz, key 60 gives 440 * 2^(-9/12) = 261.6 Hz. 80000 samples last
            // 1.67 seconds at 48 kHz, more than the 1.1 seconds that are played without a loop.
            for (int i = 0; i < 80000; ++i)
                v.push_back(float(0.3 * std::sin(2 * M_PI * 440 / 48000 * std::exp2((dKey - 69) / 12) * i)));
            settings.files.push_back(files.emplace_back(v).m_sPath);
        }
        QuasarImportManager::initImportModesForSource(iSource, settings, eType, false);
        // Set after the call above, so the switches hold whatever it put into the settings.
        settings.flags = kImportSwitchesOn;
        QuasarAudioFileImporter importer(m_Preset, {}, settings, kMapByPitch);
        importer.finalise(importer.import());
        m_Preset.setSourceLoopMode(iSource, eLoop);
    }
    void Play(double dSeconds)
    {
        m_v.clear();
        // Whole blocks: 0.5 seconds are 375 of them, or 24000 samples. As m_v starts empty,
        // positions given to Peak() count from the latest Play().
        for (int i = int(dSeconds * 48000 / 64); i > 0; --i) {
            Run(64);
            m_v.insert(m_v.end(), m_vOut[0].begin(), m_vOut[0].begin() + 64);
        }
    }
    // The highest sample, not the highest magnitude. uFrom must be below the number of samples
    // played.
    float Peak(size_t uFrom) const { return *std::max_element(m_v.begin() + long(uFrom), m_v.end()); }
    double Key() const // what was played
    {
        // 880 crossings in 48000 samples are 880 Hz, so 69 + 12 = 81; one cycle more is 0.02 of a
        // semitone there. Silence counts as one cycle, since log2(0) is no finite number.
        int iCycles = 0;
        for (size_t i = 1; i < m_v.size(); ++i)
            iCycles += m_v[i - 1] < 0.0f && m_v[i] >= 0.0f;
        return 69 + 12 * std::log2(double(std::max(iCycles, 1)) * 48000 / double(m_v.size()) / 440);
    }
    QuasarPreset& m_Preset = *static_cast<QuasarPreset*>(static_cast<Quasar2Shell&>(*m_pPlugIn).getPreset());
    std::vector<float> m_v;
};
}

// The note is held for the whole second, so the silence from sample 40000 (0.83 s) on comes from
// the last marker, at 0.372 s or earlier, and not from a release.
TEST_CASE("Quasar import: a recording that isn't looped ends at its last marker, wherever that is")
{
    const CTestHome home("x");
    for (const auto eType : { kImportAdditive, kImportSpectral }) {
        CImportingQuasar quasar;
        quasar.Import({ 60 }, eType, kLoopNone);
        for (int i = 0; i < 8; ++i) {
            CAPTURE(i);
            QuasarAudioLib2::WarpPoints markers;
            // Steps of 0.0103 s are 494.4 samples or 7.725 blocks, so the marker lies at another
            // place within a block in each turn.
            for (const double d : { 0.0, 0.3 + 0.0103 * i })
                markers.insertEvenIfExists(d);
            quasar.m_Preset.setZoneWarpMarkers(0, 0, markers);
            quasar.Note(quasar.m_lPosition, 60, 100);
            quasar.Play(1.0);
            CHECK(quasar.Peak(0) > 0.01f);
            CHECK(quasar.Peak(40000) < 0.0001f);
            quasar.Note(quasar.m_lPosition, 60, 0);
            quasar.Play(0.5);
        }
    }
}

// A recording of key 81.3 has to sound as 81.0 when key 81 is played, and one of 80.75 as well.
// The import makes up for the difference.
TEST_CASE("Quasar import: recordings that lie beside their key are in tune, whatever is done with them")
{
    const CTestHome home("x");
    const struct
    {
        char m_aWhat[40];
        std::vector<std::pair<QuasarParamID, float>> m_vSettings;
        double m_dSecond = 0.0;  // key of another one, morphed with it
        double m_dByHand = 0.0;  // semitones
        bool m_bSamples = false; // the other one is a sampler
    } aCases[] = {
        { "alone", {} },
        { "corrected", { { kAPCorOn, 1 } } },
        { "flat", { { kAAdPVar, 0 } } },
        { "tuned by hand", {}, 0.0, 0.2 },
        { "with its harmonics", { { kAAdOn, 1 }, { kAAdMode, 0 }, { kAAdNOsc, 0 }, { kASpOn, 0 }, { kAGrOn, 0 } } },
        { "half-way to one in tune", { { kMorAll, 3 }, { kMorAllX, 0.5f }, { kMorAllY, 0.5f } }, 81.0 },
        { "the other one", { { kMorAll, 3 }, { kMorAllX, 1 }, { kMorAllY, 1 } }, 80.75 },
        { "half-way to samples",
          { { kMorAll, 3 }, { kMorAllX, 0.5f }, { kMorAllY, 0.5f }, { kBAmp, 0 } },
          80.75,
          0.0,
          true },
    };
    for (const auto& c : aCases)
        for (const auto eType : { kImportAdditive, kImportSpectral, kImportSampler }) {
            CAPTURE(c.m_aWhat);
            CAPTURE(int(eType));
            CImportingQuasar quasar;
            quasar.Import({ 81.3 }, eType, kLoopNone);
            if (c.m_dSecond > 0.0)
                quasar.Import({ c.m_dSecond }, c.m_bSamples ? kImportSampler : eType, kLoopNone, 1);
            // Set after the imports, so that nothing they set overrides the case.
            for (const auto& [id, f] : c.m_vSettings)
                quasar.m_Preset.setParamFloat(id, f, true, kSourceUser);
            // Half a unit is a semitone: 0.2 by hand adds 0.1, and 81.2 is expected. It is added,
            // so what the import put there stays.
            findZone(quasar.m_Preset, 0, 0)->fineTune += 0.5f * float(c.m_dByHand);
            quasar.Note(0, 81, 100);
            // The next Play() drops this, which keeps the onset out of the measurement.
            quasar.Play(0.1);
            quasar.Play(1.0);
            // Key() gives a number for silence, too, so the sound is checked first.
            CHECK(quasar.Peak(24000) > 0.01f);
            CHECK(std::abs(quasar.Key() - 81.0 - c.m_dByHand) < 0.05);
        }
}

TEST_CASE("Quasar import: held notes sound on when their recordings are brought in time for a morph")
{
    const CTestHome home("x");
    std::vector<float> v;
    for (int i = 0; i < 100000; ++i)
        v.push_back(0.3f * std::sin(0.0342f * float(i)));
    const TTempSoundFile file(v);
    CImportingQuasar quasar;
    for (int s : { 0, 1 })
        importAudio(quasar.m_Preset, s, file.m_sPath);
    quasar.m_Preset.setParamInt(kMorAll, 3, true, kSourceUser);
    quasar.Note(0, 60, 100);
    quasar.Play(0.5);
    QuasarTimeAligner aligner(quasar.m_Preset, {});
    aligner.finalise(aligner.import());
    // If no markers had come, the check below would prove nothing.
    REQUIRE(quasar.m_Preset.getZoneWarpMarkers(0, 0)->getNumPoints() > 4);
    quasar.Play(0.5);
    // The last quarter of a second only: a voice that fades out after the change doesn't pass.
    CHECK(quasar.Peak(12000) > 0.01f);
}

// Key 72 is at index 2 of four zones. Deleting index 0 moves it to 1, and cutting the list to two
// removes it.
TEST_CASE("Quasar import: held notes stay with their zones, whatever comes or goes in the list")
{
    const CTestHome home("x");
    const auto insert = [](QuasarPreset& preset) { preset.insertZone(&*preset.sourceZones[0][0], 0); };
    const auto copy = [](QuasarPreset& preset) { // into itself
        for (const int iCommand : { 3, 4 })
            preset.setParamInt(kS1SourceFile, iCommand, true, kSourceUser);
    };
    const struct
    {
        char m_aWhat[30];
        std::function<void(QuasarPreset&)> m_Change;
        bool m_bSounds;
    } aCases[] = {
        { "one before it goes", [](QuasarPreset& preset) { preset.deleteZone(0, 0); }, true },
        { "one comes before it", insert, true },
        { "all are pasted", copy, true },
        { "it goes itself", [](QuasarPreset& preset) { preset.deleteZone(0, 2); }, false },
        { "it goes with the last ones", [](QuasarPreset& preset) { preset.setNumZones(0, 2, true); }, false },
    };
    for (const auto& c : aCases)
        for (const auto eType : { kImportSampler, kImportSpectral }) {
            CAPTURE(c.m_aWhat);
            CAPTURE(int(eType));
            CImportingQuasar quasar;
            quasar.Import({ 48, 60, 72, 84 }, eType, kLoopContinuous);
            quasar.Note(0, 72, 100);
            quasar.Play(0.5);
            // Read before the change, as the next Play() clears m_v.
            const float fPeak = quasar.Peak(12000), fLast = quasar.m_v.back();
            c.m_Change(quasar.m_Preset);
            quasar.Play(0.5);
            // A sine at key 72 moves by up to 2 pi * 523.25 / 48000 = 0.07 of its peak between two
            // samples, so a tenth leaves room for little but the wave itself.
            CHECK(std::abs(quasar.m_v[0] - fLast) < 0.1f * fPeak); // no click
            CHECK(quasar.Peak(12000) == doctest::Approx(c.m_bSounds ? fPeak : 0.0f).epsilon(0.1));
            // Approx allows 0.005 * (1 + 72), about 0.37 of a semitone, so the next key doesn't
            // pass.
            if (c.m_bSounds)
                CHECK(quasar.Key() == doctest::Approx(72).epsilon(0.005));
            // With a single voice, the new note has to take over the held one, even where that
            // one's zone is gone.
            quasar.m_Preset.setParamInt(kNmVoices, 1, true, kSourceUser);
            quasar.Note(quasar.m_lPosition, 60, 100); // over the old key
            quasar.Play(0.5);
            CHECK(quasar.Peak(12000) > 0.5f * fPeak);
        }
}
