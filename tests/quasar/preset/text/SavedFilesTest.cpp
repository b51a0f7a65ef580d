/*
 * Saves presets into a temporary home folder and checks which sample and analysis files appear
 * there, what they are called and which zones use them afterwards. A second or third ZoneRig
 * usually loads the result, so that it is judged by what is on disk and not by what the saving
 * preset still has in memory. Sounds are told apart by their constant level and analyses by their
 * number of partials. Later tests cover the paths that a host exchanges with a preset and the
 * choice of zones for small devices.
 */
#include "TestHome.h"
#include "platform/AudioContainer.h"
#include "platform/FileTools.h"
#include "quasar/preset/parameters/ParameterAccess.h"
#include "quasar/preset/text/QuasarLoadManager.h"
#include "quasar/preset/text/QuasarSaveManager.h"
#include "quasar/preset/text/QuasarSavedFile.h"
#include "quasar/preset/zones/ZoneRig.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <iterator>

namespace fs = std::filesystem;

// Writes 2000 mono frames that all have the same level. That level serves as a mark: one sample
// read back from a copy tells which source it came from.
static void WriteSound(std::string const& sPath, short iLevel)
{
    const std::vector<short> v(2000, iLevel);
    short const* p = v.data();
    QuasarAudioLib2::AudioFileTemplate<short> sound;
    REQUIRE(sound.assign(&p, 1, int(v.size()), 44100, 0, false));
    REQUIRE(sound.saveAsFormat(sPath, kAudioFileTypeWave, 16, 0) == 0);
}

TEST_CASE("Saved samples: another file of the same name stays, the same sound is there once")
{
    // The folder named here exists from the start; the others have to be created before files are
    // written to them.
    const CTestHome home("from/a");
    const std::string sHome = home.Path();
    fs::create_directories(sHome + "/from/b");
    fs::create_directories(sHome + "/to");
    WriteSound(sHome + "/from/a/Kick.wav", 2000);
    WriteSound(sHome + "/from/b/Kick.wav", 1000);
    REQUIRE(ReplaceFileContent(sHome + "/to/Kick.wav", "somebody else's"));

    ZoneRig preset;
    AudioAssetManager& manager = preset.m_Shell.m_Assets;
    // Counts the entries directly in the folder. The iterator can be walked through just once, so
    // every call makes a new one.
    const auto count = [&] { return std::distance(fs::directory_iterator(sHome + "/to"), fs::directory_iterator()); };
    // The first pass copies, the second converts, and the third repeats the second with a new
    // saver, which has to find the existing files again instead of adding further ones.
    for (const bool bConvert : { false, true, true }) {
        CAPTURE(bConvert);
        const uint32_t uFlags = kSaveFlagCopySamples | (bConvert ? kSaveFlagConvertSamples : 0u);
        QuasarSaveManager saver(sHome + "/to/Drums.src", preset.m_p.get(), kSaveModeSource, uFlags);
        const auto save = [&](int iZone, char const* pPath) {
            const auto pFile =
                saver.computeSavedFile(0, iZone, true, manager.getSampleAsset(sHome + pPath), "", "", "");
            CHECK(saver.saveAudio(pFile, nullptr));
            const std::string s = saver.referenceFilename(pFile);
            return s.substr(s.rfind('/') + 1);
        };
        // Kick.wav is taken by a foreign file, so copies start at Kick_2.wav. No Kick.caf is there
        // yet, so converted ones start without a number.
        const std::string sName = bConvert ? "Kick.caf" : "Kick_2.wav", sOther = bConvert ? "Kick_2.caf" : "Kick_3.wav";
        CHECK(save(1, "/from/a/Kick.wav") == sName);
        CHECK(save(2, "/from/b/Kick.wav") == sOther);
        // Zone 3 plays the same sound as zone 1 and gets its file name, although zone 2 was saved
        // in between.
        CHECK(save(3, "/from/a/Kick.wav") == sName);
        // The foreign file and two copies make 3; two converted files make 5, and it stays at 5 in
        // the repeated pass.
        CHECK(count() == (bConvert ? 5 : 3));
    }
    std::string sContent;
    CHECK((ReadFileContent(sHome + "/to/Kick.wav", sContent) && sContent == "somebody else's"));
    // Sample 100 has the level of the sound from folder b, which shows that the numbered file
    // holds the right sound and that converting kept the value.
    CHECK(manager.getSampleAsset(sHome + "/to/Kick_2.caf")->getSample()->getSamples(0)[100] == 1000);
}

TEST_CASE("Saved samples: another instance goes on using the file that it had")
{
    const CTestHome home("Sounds");
    const std::string sSound = home.Path() + "/Sounds/Bell.wav", sPreset = home.Path() + "/Pad.qvr";
    WriteSound(sSound, 1000);
    ZoneRig rig;
    const auto fileOf = [](QuasarPreset& preset) { return findZone(preset, 0, 0)->audioAsset->getFilename(); };
    rig->setAudioAsset(0, 0, rig.m_Shell.m_Assets.getSampleAsset(sSound));
    {
        // Shares the shell, and with it the asset manager, so both presets ask for the same
        // sample. The braces end its life before the second save.
        QuasarPreset other(&rig.m_Shell);
        other.setAudioAsset(0, 0, rig.m_Shell.m_Assets.getSampleAsset(sSound));
        REQUIRE(rig->save(sPreset, false, false, false));
        CHECK(fileOf(other) == sSound);
    }
    // Now nobody else uses the sample, and the preset goes over to the converted copy in the
    // folder named after it.
    REQUIRE(rig->save(sPreset, false, false, false));
    CHECK(fileOf(*rig.m_p) == home.Path() + "/Pad/Bell.caf");
}

// With 3 and 5 partials, which no file has
static void drawTwoZones(QuasarPreset& preset)
{
    // The number of zones is set before partials are created, because zone 1 has to exist by then.
    preset.sources[0].AdOn = true;
    preset.sources[0].AdMode = 1;
    preset.setNumZones(0, 2, false);
    preset.createEmptyAdditivePartials(0, 0, 3, 0.5f);
    preset.createEmptyAdditivePartials(0, 1, 5, 0.5f);
}

TEST_CASE("Saved analyses: a new zone doesn't take the file of one that had its number")
{
    const CTestHome home("x");
    const std::string sPath = home.Path() + "/Pad.qvr";
    ZoneRig first, second;
    drawTwoZones(*first.m_p);
    REQUIRE(first->save(sPath, false, false, false));
    // Keeps hold of the second zone while the list is replaced. It moves from index 1 to index 0
    // and takes its saved file along, so a name made from the index alone would give that file to
    // the new zone 1.
    std::vector vOnlySecond{ first->sourceZones[0][1] };
    first->replaceZones(0, vOnlySecond);
    first->setNumZones(0, 2, false);
    first->createEmptyAdditivePartials(0, 1, 9, 0.5f);
    for (int i = 0; i < 2; ++i) // the second time, names stay
        REQUIRE(first->save(sPath, false, false, false));
    // The two files of the first save and one for the 9 partials. The file with 3 partials isn't
    // used any more but stays, and the repeated save adds nothing.
    CHECK(std::distance(fs::directory_iterator(home.Path() + "/Pad"), fs::directory_iterator()) == 3);
    REQUIRE(second->load(sPath, false, nullptr) == kLoadOK);
    CHECK(second->getZoneAdditiveNumPartials(0, 0) == 5);
    CHECK(second->getZoneAdditiveNumPartials(0, 1) == 9);
}

TEST_CASE("Saved analyses: sources that share one, each with what was edited in it")
{
    const CTestHome home("x");
    const std::string sPath = home.Path() + "/Pad.qvr";
    // Either source may be the edited one. Both orders are tried, since the source that is saved
    // first could otherwise claim the shared file for its own version.
    for (const int iEdited : { 0, 1 }) {
        CAPTURE(iEdited);
        ZoneRig first, second;
        for (int s : { 0, 1 }) {
            first->sources[s].On = first->sources[s].AdOn = true;
            first->sources[s].AdMode = 1;
        }
        first->createEmptyAdditivePartials(0, 0, 9, 0.5f);
        // Source 1 gets the very asset of source 0, so a single analysis serves both until one of
        // them is edited.
        first->setAudioAsset(1, 0, first.zone(0, 0).audioAsset);
        REQUIRE(first->save(sPath, false, false, false));
        first->createEmptyAdditivePartials(iEdited, 0, 3, 0.5f);
        // The second save starts from the names that the first one gave, and must not bring the
        // two together again.
        for (int i = 0; i < 2; ++i)
            REQUIRE(first->save(sPath, false, false, false));
        REQUIRE(second->load(sPath, false, nullptr) == kLoadOK);
        CHECK(second->getZoneAdditiveNumPartials(iEdited, 0) == 3);
        CHECK(second->getZoneAdditiveNumPartials(1 - iEdited, 0) == 9);
        // Removes the analyses so that the next pass doesn't meet names left over from this one.
        fs::remove_all(home.Path() + "/Pad");
    }
}

TEST_CASE("Saved analyses: old ones, which don't tell their pitch, stay in tune with another root key")
{
    const CTestHome home("x");
    const std::string sPath = home.Path() + "/Pad.qvr";
    ZoneRig first, second, third;
    first->sources[0].AdOn = true;
    first->sources[0].AdMode = 1;
    first->setNumZones(0, 2, false);
    first->createEmptyAdditivePartials(0, 0, 3, 0.5f);
    // Both zones use one analysis but have different root keys. Its pitch therefore can't be
    // settled once for the asset; each zone needs its own.
    first->setAudioAsset(0, 1, first.zone(0, 0).audioAsset);
    first.zone(0, 0).rootKey = 60;
    first.zone(0, 1).rootKey = 48;
    REQUIRE(first->save(sPath, false, false, false));
    // Fetched through the second rig's manager and held, so that the load below gets this object,
    // with the version changed in memory, and not a fresh one from disk.
    const AudioAssetRef asset = second.m_Shell.m_Assets.getQsaAsset(first.zone(0, 0).audioAsset->getFilename(),
                                                                    QuasarAudioLib2::QsaLoadCallbacks::Standard());
    REQUIRE(asset);
    asset->getQsa()->version = 11;
    REQUIRE(second->load(sPath, false, nullptr) == kLoadOK);
    // Without a pitch in the analysis, the root key at the time of loading stands in for it: 60
    // and 48.
    CHECK(second->getZoneAdditiveAnalysisPitch(0, 0) == 60);
    CHECK(second->getZoneAdditiveAnalysisPitch(0, 1) == 48);
    // From here on root key and pitch differ. If saving didn't keep the pitch, the third rig would
    // derive 55 from the new root key and the sound would be out of tune.
    second.zone(0, 0).rootKey = 55;
    REQUIRE(second->save(sPath, false, false, false));
    REQUIRE(third->load(sPath, false, nullptr) == kLoadOK);
    CHECK(third.zone(0, 0).rootKey == 55);
    CHECK(third->getZoneAdditiveAnalysisPitch(0, 0) == 60);
    CHECK(third->getZoneAdditiveAnalysisPitch(0, 1) == 48);
}

TEST_CASE("Saved analyses: when one can't be written, the old preset still has the others")
{
    const CTestHome home("x");
    const std::string sPath = home.Path() + "/Pad.qvr", sSecond = home.Path() + "/Pad/PadA0001-A.qsa";
    ZoneRig first, second, third;
    drawTwoZones(*first.m_p);
    REQUIRE(first->save(sPath, false, false, false));
    // Required to succeed, which also proves that the name is the one that saving uses.
    REQUIRE(fs::remove(sSecond));
    // A folder with something in it can't be replaced by a file, so writing the second analysis
    // fails on every attempt while the first one could be written.
    fs::create_directories(sSecond + "/in the way");
    first->createEmptyAdditivePartials(0, 0, 9, 0.5f);
    CHECK_FALSE(first->save(sPath, false, false, false));
    REQUIRE(second->load(sPath, false, nullptr) == kLoadOK);
    // The failed save had 9 partials for this zone. The old preset still names a file with 3, so
    // that file must not have been overwritten.
    CHECK(second->getZoneAdditiveNumPartials(0, 0) == 3);
    fs::remove_all(sSecond);
    REQUIRE(first->save(sPath, false, false, false));
    REQUIRE(third->load(sPath, false, nullptr) == kLoadOK);
    CHECK(third->getZoneAdditiveNumPartials(0, 0) == 9);
    // After the successful save just the two files in use are left, with nothing remaining from
    // the failed attempt.
    CHECK(std::distance(fs::directory_iterator(home.Path() + "/Pad"), fs::directory_iterator()) == 2);
}

TEST_CASE("Saved analyses: what is off for the moment is saved, too")
{
    const CTestHome home("x");
    const std::string sPath = home.Path() + "/Pad.qvr";
    ZoneRig first;
    SourceSettings& source = first->sources[0];
    source.AdMode = 1;
    first->createEmptyAdditivePartials(0, 0, 3, 0.5f);
    Envelope& formants = first.zone(0, 0).getQsa()->formantEnvelope;
    // Set before the insert, as each point has to bring as many values as the envelope expects,
    // here 30.
    formants.setNumValuesPerPoint(30);
    formants.insert(0.5f, std::vector(30, 0.25f));
    // Goes through both off, only partials on, and both on. The data is the same each time, so the
    // counts below mustn't depend on the switches.
    for (const auto& [bPartials, bFormants] : { std::pair{ false, false }, { true, false }, { true, true } }) {
        source.AdOn = bPartials;
        source.FmtAOn = bFormants;
        REQUIRE(first->save(sPath, false, false, false));
        ZoneRig second;
        REQUIRE(second->load(sPath, false, nullptr) == kLoadOK);
        CHECK(second->getZoneAdditiveNumPartials(0, 0) == 3);
        CHECK(second.zone(0, 0).getQsa()->formantEnvelope.getNumPoints() == 1);
    }
}

TEST_CASE("Saved analyses: a consolidated preset needs no other's files, also for what is off; who saved it keeps his")
{
    const CTestHome home("First");
    const std::string sFirst = home.Path() + "/First/Pad.qvr", sSecond = home.Path() + "/Copy.qvr";
    ZoneRig first, second, third;
    first->sources[0].AdMode = 1;
    first->createEmptyAdditivePartials(0, 0, 3, 0.5f);
    REQUIRE(first->save(sFirst, false, false, false));
    REQUIRE(second->load(sFirst, false, nullptr) == kLoadOK);
    // Switched off before saving, so a save that gathers only what is audible would leave this
    // analysis behind.
    second->sources[0].AdOn = false;
    const std::string sFile = second.zone(0, 0).audioAsset->getFilename();
    REQUIRE(second->save(sSecond, true, false, true));
    // The copy belongs to the saved preset alone; the one in memory still points to the file it
    // was loaded from.
    CHECK(second.zone(0, 0).audioAsset->getFilename() == sFile);
    // Takes the original away, so the third rig can succeed only with files saved next to the
    // copy.
    fs::remove_all(home.Path() + "/First");
    REQUIRE(third->load(sSecond, false, nullptr) == kLoadOK);
    CHECK(third->getZoneAdditiveNumPartials(0, 0) == 3);
}

TEST_CASE("Saved analyses: a song keeps its sound when the preset that it came from is replaced")
{
    const CTestHome home("x");
    const std::string sPath = home.Path() + "/Pad.qvr";
    ZoneRig first, second, preset;
    // Two unrelated rigs save to the same path, one after the other. The second has never loaded
    // the first's preset and still must not write over its analysis.
    for (auto [pRig, iPartials] : { std::pair{ &first, 3 }, { &second, 5 } }) {
        (*pRig)->sources[0].AdOn = true;
        (*pRig)->sources[0].AdMode = 1;
        (*pRig)->createEmptyAdditivePartials(0, 0, iPartials, 0.5f);
        REQUIRE((*pRig)->save(sPath, false, false, false));
    }
    ZoneRig song;
    const std::string sFile = first.zone(0, 0).audioAsset->getFilename(); // which songs name
    // Opens the analysis by its path, as a song does, without going through the preset, which by
    // now names another file.
    song->setAudioAsset(0, 0, song.m_Shell.m_Assets.getQsaAsset(sFile, QuasarAudioLib2::QsaLoadCallbacks::Standard()));
    CHECK(song->getZoneAdditiveNumPartials(0, 0) == 3);
    REQUIRE(preset->load(sPath, false, nullptr) == kLoadOK);
    CHECK(preset->getZoneAdditiveNumPartials(0, 0) == 5);
}

TEST_CASE("Saved files: names from presets don't leave their folder")
{
    // Slashes and leading dots each become an underscore, so the length stays the same. The dots
    // further inside remain, because without a slash they are ordinary characters.
    CHECK(QuasarSaveManager::fileNameFrom("../../x") == "___.._x");
    CHECK(QuasarSaveManager::fileNameFrom("Pad 1.2\n") == "Pad 1.2_");
}

TEST_CASE("Saved files: folders of the library that small devices share")
{
    const struct
    {
        // The flag chooses the direction of the mapping. A leading slash is dropped in the result,
        // folders inside the path may go as well, and a path outside the known folders gives an
        // empty string.
        char const *m_pPath, *m_pMapped;
        bool m_bToOld;
    } aCases[] = {
        { "Application Support/Tessera/Samples/a.wav", "Application Support/Rozerorazo Didozad/Samples/a.wav", false },
        { "/Audio/Quillon Loops/Quillon/x/b.caf", "Audio/Quillon Loops/x/b.caf", false },
        { "Application Support/Rozerorazo Didozad/Sampler/Sampler Files/c.wav",
          "Application Support/Tessera/Corvex Factory Samples/c.wav", true },
        { "Music/d.wav", "", false },
    };
    for (const auto& c : aCases)
        CHECK(QuasarSaveManager::mapDirPrefix(c.m_pPath, c.m_bToOld) == c.m_pMapped);
}

TEST_CASE("Used files: they are told in one order, and follow where the host moves them")
{
    const CTestHome home("a");
    const std::string sHome = home.Path();
    for (char const* p : { "/a/1.wav", "/a/2.wav", "/a/3.wav" })
        WriteSound(sHome + p, 1000);
    ZoneRig preset;
    preset->setNumZones(0, 2, false);
    preset->setAudioAsset(0, 0, preset.m_Shell.m_Assets.getSampleAsset(sHome + "/a/1.wav"));
    preset->setAudioAsset(2, 0, preset.m_Shell.m_Assets.getSampleAsset(sHome + "/a/2.wav"));
    std::vector<std::string> v;
    preset->getAllFilePaths(v);
    // The position in this list is what ties a path to its use, so the order must be the same at
    // each call: by source, then by zone.
    REQUIRE(v == std::vector{ sHome + "/a/1.wav", sHome + "/a/2.wav" }); // zones without a file aren't counted

    // With true the new path is taken over although no such file exists, since the host may move
    // it later.
    CHECK(preset->setAllFilePaths({ "/b/1.wav", v[1] }, v, true));
    CHECK(preset.zone(0, 0).audioAsset->getFilename() == "/b/1.wav");
    // With false the files are looked for. The first entry is the same in both lists, so it
    // doesn't fail the call even though /b/1.wav isn't there. The old list has to name the paths
    // as they are now.
    CHECK(preset->setAllFilePaths({ "/b/1.wav", sHome + "/a/3.wav" }, { "/b/1.wav", v[1] }, false));
    CHECK(preset.zone(2, 0).audioAsset->getFilename() == sHome + "/a/3.wav");
    CHECK_FALSE(preset->setAllFilePaths({ "/b/1.wav", "/nowhere.wav" }, { "/b/1.wav", sHome + "/a/3.wav" }, false));
    // A file that isn't found doesn't leave the zone with its former sound: the new asset is
    // marked as missing.
    CHECK(preset.zone(2, 0).audioAsset->hasFlag(AudioAsset::kMissing));
    CHECK_FALSE(preset->setAllFilePaths({}, {}, true));
}

TEST_CASE("Used files: when the host moves those of one song, others that play the same sounds keep theirs")
{
    const CTestHome home("a");
    const std::string sSample = home.Path() + "/a/1.wav", sAnalysis = home.Path() + "/a/2.qsa";
    WriteSound(sSample, 1000);
    ZoneRig original, song;
    original->createEmptyAdditivePartials(0, 0, 7, 0.5f);
    REQUIRE(original.zone(0, 0).getQsa()->save(sAnalysis, sSample, nullptr, true, true, true, 0, false, false));
    song.m_Shell.m_lPlugIn = kSampleInstrument; // which also names what was analysed
    AudioAssetManager& assets = song.m_Shell.m_Assets;
    QuasarPreset other(&song.m_Shell);
    for (QuasarPreset* p : { song.m_p.get(), &other }) {
        // Sources 0 and 1 play the sample itself, the others its analysis. Each analysis adds two
        // paths, its own and the sample's, and the convolution adds one: 2 + 2 * 2 + 1 = 7.
        for (int s = 0; s < kQuasarSources; ++s)
            p->setAudioAsset(s, 0,
                             s < 2 ? assets.getSampleAsset(sSample)
                                   : assets.getQsaAsset(sAnalysis, QuasarAudioLib2::QsaLoadCallbacks::Standard()));
        REQUIRE(p->convolutionWaveformLoad(0, 0, sSample, ""));
    }
    const auto filesOf = [](QuasarPreset& preset) {
        std::vector<std::string> v;
        preset.getAllFilePaths(v);
        return v;
    };
    const std::vector<std::string> vFirst = { sSample, sSample, sAnalysis, sSample, sAnalysis, sSample, sSample };
    REQUIRE(filesOf(*song.m_p) == vFirst);
    std::vector<std::string> vOld = vFirst, vNew = vFirst;
    for (std::string const& sMoved : { sSample, sAnalysis }) {
        // Replaces all places at once: the sample's path stands in the list five times, the
        // analysis's twice.
        std::replace(vNew.begin(), vNew.end(), sMoved, "/b/" + sMoved);
        CHECK(song->setAllFilePaths(vNew, vOld, true));
        CHECK(filesOf(*song.m_p) == vNew);
        CHECK(filesOf(other) == vFirst);
        // The next round has to start from the paths that the preset has now.
        vOld = vNew;
    }
    CHECK(song.zone(0, 0).getSample() == findZone(other, 0, 0)->getSample()); // in memory once, and notes play on
    CHECK(assets.findAudioAsset(vNew[0], -1, kAssetSample, 0, 0, 0.0f));      // undo needn't read it again
}

TEST_CASE("Used files: partials that were looked at while they were missing are shown in full once they are found")
{
    const CTestHome home("a");
    const std::string sMissing = home.Path() + "/a/missing.qsa", sFound = home.Path() + "/a/found.qsa";
    ZoneRig original, preset;
    // Counts the points in the drawn curve, which serves as a measure of how much detail is shown.
    const auto pointsOf = [](ZoneRig& rig) {
        QuasarAudioLib2::Envelope points(1);
        rig->setZoneAdditiveOverallEnvelopePointPositions(0, 0, points, 1.0f, 0, 3);
        return points.getNumPoints();
    };
    original->createEmptyAdditivePartials(0, 0, 7, 0.5f);
    auto& partial = original.zone(0, 0).getQsa()->additiveData->partialEnvelopes[3];
    partial.clear();
    // A zigzag of 101 points, which can't be drawn with a few points without losing its shape.
    for (int i = 0; i <= 100; ++i)
        partial.insert(0.01f * float(i), { 0.1f * float(i % 7), 0.0f, 0.5f });
    REQUIRE(original.zone(0, 0).getQsa()->save(sFound, "", nullptr, true, true, true, 0, false, false));
    preset->setMissingAudioAsset(0, 0, sMissing, kAssetAnalysis);
    // Also has a purpose as a call: the curve is asked for while the file is missing, so anything
    // remembered from that would spoil the comparison at the end.
    CHECK(pointsOf(preset) < pointsOf(original));
    REQUIRE(preset->setAllFilePaths({ sFound }, { sMissing }, false));
    CHECK(pointsOf(preset) == pointsOf(original));
}

TEST_CASE("Presets for small devices: the zones around a note take the place of all others")
{
    ZoneRig preset;
    preset->setNumZones(0, 5, false);
    for (int i = 0; i < 5; ++i) {
        QuasarZone& zone = preset.zone(0, i);
        // Gives the ranges 24-31, 36-43, 48-55, 60-67 and 72-79, with four free keys between
        // neighbours.
        zone.loKey = 24 + 12 * i;
        zone.hiKey = zone.loKey + 7;
    }
    preset->ZPMAudioDataLimitMB = 50;
    preset->sources[0].GrOn = true;
    QuasarSaveManager saver("", preset.m_p.get(), kSaveModeSource, 0);
    std::vector<std::shared_ptr<QuasarZone>> vZones;
    std::vector<int> vIndices;
    REQUIRE(saver.filterSourceZonesForZPM(0, 50, vZones, vIndices));
    // Note 50 lies in zone 2, which is kept together with one neighbour on either side.
    REQUIRE(vIndices == std::vector{ 1, 2, 3 });
    // The outer zones are stretched to 0 and 127, so that every key still plays something after
    // the others are gone.
    CHECK(vZones[0]->loKey == 0);
    // The free keys are 44 to 47: the lower zone gets 44 and 45, the upper one 46 and 47.
    CHECK(vZones[0]->hiKey == 45); // the gap from 43 to 48 is shared
    CHECK(vZones[1]->loKey == 46);
    CHECK(vZones[2]->hiKey == 127);
    // The ranges are changed in copies; the zones of the preset itself keep theirs.
    CHECK(preset.zone(0, 1).loKey == 36);

    preset->sources[0].GrOn = false;
    CHECK(saver.filterSourceZonesForZPM(0, 50, vZones, vIndices));
    // Without GrOn the zone at the note is enough. The index list is filled anew, not added to.
    CHECK(vIndices == std::vector{ 2 });
    preset->ZPMAudioDataLimitMB = 100;
    // With the higher limit there is nothing to filter, which the result false tells the caller.
    CHECK_FALSE(saver.filterSourceZonesForZPM(0, 50, vZones, vIndices));
}
