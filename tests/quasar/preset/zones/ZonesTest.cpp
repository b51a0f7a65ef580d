/*
 * Edits the zones, groups and source switches of a preset and reads them back, both through its
 * getters and from the public lists behind them. Each test builds its own ZoneRig, so nothing
 * carries over between them, but steps within a test build on earlier ones. The last test shares
 * one preset between threads and relies on its mutex to keep the zone list whole during a read.
 */
#include "ZoneRig.h"
#include "quasar/audio/zones/KAZoneGroup.h"
#include <doctest/doctest.h>
#include <thread>

TEST_CASE("Quasar zones: a new preset has one for each source")
{
    ZoneRig rig;
    CHECK(rig->sources[0].On);
    for (int s = 0; s < kQuasarSources; ++s) {
        CHECK(rig->getNumZones(s) == 1);
        CHECK(rig->hasMatchingZone(s, 127));
        CHECK(rig->getZone(s, 0)->getGroup() == rig->getGroup(s, 0));
        CHECK(rig->getGroup(s, 0)->matches(60, kTriggerNoteStart, 0));
        CHECK(rig->getZoneAdditiveNumPartials(s, 0) == 1);
        CHECK(rig->getZoneAdditivePartial(s, 0, 0)->getMax(0) == 0.15f);
        CHECK(rig->getZoneWarpMarkers(s, 0)->getNumPoints() == 4);
    }
    // Without sounds, and for a voice whose zone has gone
    EmptyShell shell;
    const auto pPreset = std::make_unique<QuasarPreset>(&shell);
    for (int z : { 0, 7 }) {
        CHECK_FALSE(pPreset->getZoneAdditiveData(0, z));
        CHECK_FALSE(pPreset->getGranularData(0, z));
        CHECK(pPreset->getZoneAdditiveAnalysisPitch(0, z) == -1);
    }
}

TEST_CASE("Quasar zones: lists and their counts")
{
    ZoneRig rig;
    rig->setNumZones(0, 3, false);
    for (int z = 0; z < 3; ++z)
        rig.zone(0, z).rootKey = 48 + 12 * z;
    // Root keys stand for the zones here, and each reading also compares the reported count with
    // the length of the list.
    const auto keys = [&] {
        CHECK(rig->getNumZones(0) == int(rig->sourceZones[0].size()));
        std::vector<int> v;
        for (auto const& pZone : rig->sourceZones[0])
            v.push_back(pZone->rootKey);
        return v;
    };
    const std::unique_ptr<KAZone> pCopy(rig->copyZone(1));
    pCopy->fadeLeft = 5;
    // The test goes on owning the copy. An index of 99 is past the end, yet the new zone lands at
    // 1, in front of the one it was made from.
    rig->insertZone(pCopy.get(), 99);
    CHECK(keys() == std::vector{ 48, 60, 60, 72 });
    CHECK(rig.zone(0, 1).fadeLeft == 5);

    // Zone 3 is current when an earlier one goes; the choice falls back to 0 instead of following
    // the zone to 2.
    rig->setCurrentZone(3);
    rig->deleteZone(0);
    CHECK(keys() == std::vector{ 60, 60, 72 });
    CHECK(rig->getCurrentZoneIndex() == 0);
    rig->setCurrentZone(2);
    rig->setNumZones(0, 1, false);
    CHECK(keys() == std::vector{ 60 });
    CHECK(rig->getCurrentZone().get() == &rig.zone(0, 0));
    // The last zone can't be deleted; one is left, and its volume of 0.6309573, read as a gain, is
    // -4 dB.
    rig->deleteZone(0);
    CHECK(rig->getNumZones(0) == 1);
    CHECK(rig->getZoneVolume(0, 0) == 0.6309573f);
    rig->setNumZones(0, 0, true); // the first zone that there is leads the others
    rig->setNumZones(1, 2, true);
    // Unlike deleteZone, setNumZones can leave source 0 with none, and then nothing is current.
    CHECK_FALSE(rig->getCurrentZone());
}

TEST_CASE("Quasar zones: parameters of the current one")
{
    ZoneRig rig;
    rig->setNumZones(2, 2, true);
    // Source 2 and zone 1 are chosen first, since the kZn parameters below carry no indices and go
    // to the current zone.
    rig->SCur = 2;
    rig->setParamInt(kZnCur, 1, true, kSourceUser);
    for (QuasarParamID id : { kZnKey, kZnPitchLk, kZnSmpEnd }) {
        rig->setIntParamValue(id, 3);
        CHECK(rig->getIntParamValue(id) == 3);
    }
    for (QuasarParamID id : { kZnLoopXE, kZnReverse, kZnPitched, kZnMaskOn }) {
        rig->setBoolParamValue(id, true);
        CHECK(rig->getBoolParamValue(id));
    }
    rig->setStringParamValue(kZnFileSrc, "/a/b.wav");
    CHECK(rig.zone(2, 1).sourceFilename == "/a/b.wav");
    CHECK(rig.zone(2, 1).rootKey == 3);
    // The sample end is 3 since the first loop, and the loop end can't lie past it, so 100000
    // comes back as 3.
    rig->setParamInt(kZnLoopE, 100000, true, kSourceUser);
    CHECK(rig->getZoneLoopEndMarker(2, 1) == 3);
}

TEST_CASE("Quasar zones: an analysis that several have changes for one of them only")
{
    ZoneRig rig;
    const std::unique_ptr<KAZone> pCopy(rig->copyZone(0));
    rig->insertZone(pCopy.get(), -1);
    REQUIRE(rig.zone(0, 0).audioAsset == rig.zone(0, 1).audioAsset);
    Envelope partial(3);
    partial.insert(7.0f, { 1.0f, 0.0f, 0.5f });
    // Both zones share one asset until this write, which gives zone 1 its own: there the duration
    // grows to 7, while zone 0 keeps 1.5.
    rig->setZoneAdditivePartial(0, 1, 5, partial);
    CHECK(rig->getZoneAdditiveDuration(0, 0) == 1.5f);
    CHECK(rig->getZoneAdditiveDuration(0, 1) == 7.0f);
    CHECK(rig.zone(0, 1).audioAsset->hasFlag(AudioAsset::kEdited));

    // Nor does a file that one zone misses go missing for others
    const AudioAssetRef asset = rig.m_Shell.m_Assets.newAudioAsset(kAssetSample);
    asset->setFlag(AudioAsset::kLoaded, true);
    rig->setAudioAsset(0, 0, asset);
    rig->setMissingAudioAsset(0, 0, "/none/Bell.wav", kAssetSample);
    CHECK_FALSE(asset->hasFlag(AudioAsset::kMissing));
    CHECK(rig->hasMissingData(0));
    CHECK(rig->getZoneName(0, 0) == "Bell");
    rig->Name = "Bell";
    // A leading "Bell-" goes because the preset has that name, but "XBell-" doesn't start with it
    // and stays. In the third path the part up to A0005 and the ending AS_2 go, though the preset
    // isn't called Pad.
    CHECK(rig.zone(0, 0).extractFilenameRoot("/a/Bell-Soft.wav") == "Soft");
    CHECK(rig.zone(0, 0).extractFilenameRoot("/a/XBell-Soft.wav") == "XBell-Soft");
    CHECK(rig.zone(0, 0).extractFilenameRoot("/a/PadA0005-Warm Pad-AS_2.qsa") == "Warm Pad");
}

TEST_CASE("Quasar zones: groups")
{
    ZoneRig rig;
    rig->clearGroups(0);
    const auto pRobin = rig->createNewGroup(0, kTriggerNoteStart, 3, -1);
    const auto pDefault = rig->getDefaultGroup(0); // no new zone may land in a round robin
    CHECK(pDefault != pRobin);
    CHECK(rig->getDefaultGroup(0) == pDefault);
    CHECK(rig->getGroupMatching(0, kTriggerNoteStart, -1, -1) == pDefault);
    CHECK(rig->getGroupMatching(0, kTriggerNoteStart, 3, -1) == pRobin);
    // Nothing matches position 3 with key 40, so a group is made on the spot, the third one
    // counted next.
    CHECK(rig->getGroupMatching(0, kTriggerNoteStart, 3, 40) != pRobin);
    CHECK(rig->getNumGroups(0) == 3);

    rig->setZoneGroup(0, 0, pDefault);
    CHECK(rig->getZoneGroupIndex(0, 0) == 1);
    // These setters act on the zone's group. The second position replaces the first, so one round
    // robin start remains, in front of the keyswitch, with the start that always applies at the
    // end.
    rig->setZoneSeqPosition(0, 0, 2);
    rig->setZoneSeqPosition(0, 0, 5);
    rig->setZoneSwitchLast(0, 0, 36);
    REQUIRE(pDefault->getNumStarts() == 3);
    CHECK(pDefault->getStart(0)->getType() == kStartRoundRobin);
    CHECK(pDefault->getStart(1)->getType() == kStartKeyswitch);
    CHECK(pDefault->getStart(2)->getType() == kStartAlways);
    CHECK(rig->roundRobinManagers[0]->getMaxRoundRobinPosition() == 5);
    CHECK(rig->roundRobinManagers[0]->getNumRoundRobinPositions() == 3); // 3 twice, and 5
    std::vector<int> vNotes{ 100 };
    rig->getMIDIKeyswitches(0, vNotes);
    CHECK(vNotes == std::vector{ 36, 40, 100 });
    CHECK_FALSE(rig->hasIntKeyswitches(0));

    rig->removeGroup(0, 1);
    CHECK_FALSE(rig.zone(0, 0).group);
    CHECK(rig->getZoneGroupIndex(0, 0) == -1);
}

TEST_CASE("Quasar sources: alone, and back again")
{
    ZoneRig rig;
    const auto on = [&] {
        std::string s;
        for (SourceSettings const& source : rig->sources)
            s += source.On ? 'x' : '-';
        return s;
    };
    const auto set = [&](QuasarParamID id, bool b) { rig->setParamInt(id, b, true, kSourceUser); };
    set(kCOn, true);
    set(kS2Solo, false); // nobody was: nothing to bring back
    CHECK(on() == "x-x-");
    set(kS2Solo, true);
    CHECK(on() == "-x--");
    set(kS1Solo, true);
    CHECK(on() == "x---");
    set(kS1Solo, false);
    // What comes back is the state before the first of the two solos, not the one in between.
    CHECK(on() == "x-x-");
    set(kS1Solo, true);
    const auto lane = [&](QuasarParamID id, bool b) { rig->setParamInt(id, b, true, kSourceAutomation); };
    // Changes that arrive by automation during a solo alter only the remembered state: x-x- turns
    // into x--x, which shows when the solo ends.
    lane(kAOn, true);
    lane(kCOn, false);
    lane(kDOn, true);
    lane(kS2Solo, false);
    CHECK(on() == "x---"); // the song goes on, but isn't heard yet
    set(kS1Solo, false);
    CHECK(on() == "x--x");
    set(kS1Solo, true);
    rig->setParamInt(kS2SourceFile, 5, true, kSourceUser); // a source that is cleared is on, and ends it for all
    CHECK(on() == "xx-x");
    set(kS1Solo, true);
    set(kBOn, true); // ends it
    CHECK(on() == "x---");
    CHECK_FALSE(rig->sources[0].Solo);
}

TEST_CASE("Quasar sources: prepared for an import")
{
    ZoneRig rig;
    rig->sources[1].SpVol.m_fValue = 0.7943f;
    for (int i = 0; i < kNoImport; ++i) {
        rig->initSourceForAnalysisType(TImportAnalysisType(i), true, 1, false, true);
        bool bFormants;
        CHECK(rig->analysisTypeForSource(1, bFormants) == i);
        CHECK(bFormants);
        CHECK_FALSE(rig->sources[1].VAOn);
    }
    rig->initSourceForAnalysisType(kImportSpectral, true, 1, true, true);
    // Read as gains, 0.7943 was -2 dB and this is about -1.5 dB.
    CHECK(rig->sources[1].SpVol.m_fValue == doctest::Approx(0.8413).epsilon(1e-3));
    CHECK(rig->initAdditiveForSource(1, 60, false, false, false, false, false, true)); // to be drawn
    CHECK(rig->getZoneName(1, 0) == "EditorData");
    CHECK(rig->getParamInt(kBAdNOsc, false) == 60);
    rig->clearSource(1, false, true, true);
    CHECK(rig->sources[1].AdEfT[0] == kAdditiveAmpVA);
    CHECK(rig->getZoneName(1, 0).empty());
}

TEST_CASE("Quasar preset: several threads may edit it")
{
    ZoneRig rig;
    struct Reader : ZoneDataReaderFunctor
    {
        void operator()(ZoneDataReader& zones) override { m_iGroup = zones.getZoneGroupIndex(0); }
        int m_iGroup = 0;
    };
    std::thread threads[] = {
        std::thread([&] {
            for (int i = 0; i < 100; ++i) {
                // Every fifth pass asks for no zones, so the next line may then address a zone
                // that isn't there.
                rig->setNumZones(0, i % 5, true);
                rig->setZoneSeqPosition(0, 0, i);
            }
        }),
        std::thread([&] {
            Reader reader;
            for (int i = 0; i < 100; ++i) {
                rig->callZoneDataReaderFunctor(reader);
                rig->updateZoneEndPoint(0, 0, false, true, true);
                rig->getZoneDisplayName(0, 0);
            }
        }),
        std::thread([&] {
            for (int i = 0; i < 10; ++i)
                rig->clearToInitialState();
        }),
    };
    for (int i = 0; i < 1000; ++i) { // as the shell does for each block
        // Doesn't wait: if another thread has the mutex, this round is skipped. Holding it keeps
        // the list from changing between the count and the zones read by it.
        const std::unique_lock lock(rig->m_Mutex, std::try_to_lock);
        if (lock)
            for (int z = 0; z < rig->getNumZones(0); ++z)
                CHECK(rig->getZone(0, z)->isInKeyAndVelocityRange(60, 100));
    }
    for (std::thread& thread : threads)
        thread.join();
    // Which thread wrote last is open, but the counts set are 0 to 4 and a reset gives one, so 4
    // is the limit.
    CHECK(rig->getNumZones(0) <= 4);
}
