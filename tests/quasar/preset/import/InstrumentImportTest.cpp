/*
 * Follows a sampler instrument from a host's answers to regions, groups and finally zones of a
 * preset. SamplerHost plays the host: a test fills it with groups and zones, and the loader opens
 * the instrument, walks the items by handle and closes it. InstrumentRig connects it to the preset
 * and has a short way that stops at the regions and prints them as text. The last tests run the
 * whole importer and look at zones, alerts and what would start with a note. Two tests need no
 * host and hand regions straight to the loader.
 */
#include "platform/FileRef.h"
#include "platform/Host.h"
#include "platform/Random.h"
#include "quasar/audio/zones/KAZoneGroup.h"
#include "quasar/preset/import/ImportRig.h"
#include "quasar/preset/import/QuasarInstrumentImporter.h"
#include <list>
#include <map>

// A host whose sampler has one instrument. What isn't said about a group or zone is as in a new one
struct SamplerHost : CHost
{
    // Answers by query number. A query without an entry is answered with 0.
    typedef std::map<int, long long> Answers;
    // A handle is the address of one of these, so an item has to stay where it is. std::list sees
    // to that, also when more are added or the order is reversed.
    struct Item
    {
        Answers m_Answers;
        std::string m_sText; // a group's name, a zone's sample
        CFileRef m_File;
    };

    Item* group(char const* pName, Answers answers)
    {
        // merge() leaves entries alone that are there already, so the defaults fill only what the
        // test left out: a high key of 60 stays 60, a missing one becomes 127 instead of 0.
        answers.merge(Answers{
            { kSamplerGroupHighKey, 127 }, { kSamplerGroupHighVelocity, 127 }, { kSamplerGroupPlaysOnNoteOn, 1 } });
        return &m_Groups.emplace_back(Item{ std::move(answers), pName, {} });
    }
    Item* zone(Item* pGroup, std::string const& sPath, Answers answers)
    {
        // A null group gives handle 0, which means that the zone has no group. 22050 samples at
        // 44100 are the half second that write() makes.
        answers.merge(Answers{ { kSamplerZoneGroup, Handle(pGroup) },
                               { kSamplerZoneHighKey, 127 },
                               { kSamplerZoneHighVelocity, 127 },
                               { kSamplerZoneEnd, 22050 },
                               { kSamplerZoneRate, 44100 },
                               { kSamplerZoneRootKey, -1 } });
        return &m_Zones.emplace_back(Item{ std::move(answers), sPath, CFileRef(sPath.c_str()) });
    }

    long long SamplerInstrumentQuery(int iWhat, long long llHandle, long long llItem, long long) override
    {
        constexpr long long kHandle = 77;
        // With item 0 the loop doesn't run and the first entry is the answer, so first and next
        // can share this. Otherwise the iterator is already past the item when the comparison
        // stops the loop: in a list of A and B, A is answered with B. B, being the last, gives 0,
        // which ends the walk, and so does an unknown handle.
        const auto next = [&](std::list<Item>& list) {
            auto it = list.begin();
            while (llItem && it != list.end() && Handle(&*it++) != llItem) {
            }
            return it == list.end() ? 0 : Handle(&*it);
        };
        if (iWhat == kSamplerOpen) {
            // Goes up with each open and down with each close, so 0 means that nothing was left
            // open.
            ++m_iOpen;
            return kHandle;
        }
        // Queries other than an open have to carry the handle that open gave.
        REQUIRE(llHandle == kHandle);
        switch (iWhat) {
        case kSamplerClose: --m_iOpen; return 0;
        // A negative answer makes the load fail, so a host without zones has an instrument that
        // can't be read.
        case kSamplerLoadFile: return m_Zones.empty() ? -43 : 0x10000;
        case kSamplerPrepareGroups: return 0;
        case kSamplerFirstGroup:
        case kSamplerNextGroup: return next(m_Groups);
        case kSamplerFirstZone:
        case kSamplerNextZone: return next(m_Zones);
        default: break;
        }
        // From here on the query is about one item, and llItem has to be the address of one that
        // exists.
        auto* const p = reinterpret_cast<Item*>(llItem);
        // Text and file are lent as pointers into the item, good for as long as the item is there
        // and unchanged.
        if (iWhat == kSamplerGroupName)
            return reinterpret_cast<long long>(p->m_sText.c_str());
        if (iWhat == kSamplerZoneFile)
            return reinterpret_cast<long long>(&p->m_File);
        return p->m_Answers[iWhat];
    }
    static long long Handle(Item const* p) { return reinterpret_cast<long long>(p); }

    std::list<Item> m_Groups, m_Zones;
    int m_iOpen = 0;
};

struct InstrumentRig : ImportRig
{
    // The shell has the address of m_Host from now on, so a rig must not be copied or moved.
    InstrumentRig() { m_Shell.m_pHost = &m_Host; }
    // What is left of it: "lokey-hikey:lovel-hivel" for each region
    std::string process(ImportSize eSize, int iKeyswitch = -1, bool bKeepControllers = false)
    {
        // Each call loads anew, so one rig can be tried at several sizes. The answer is "nothing"
        // if load() fails. Otherwise m_vRegions and m_vGroups stay filled for closer checks.
        InstrumentLoader loader;
        m_vRegions.clear();
        if (!loader.load(m_Shell, "/Instruments/Test.corvex", bKeepControllers))
            return "nothing";
        loader.process(m_vRegions, m_vGroups, iKeyswitch, false, eSize, false);
        std::string s;
        // In the order in which process() leaves the regions, which need not be that of their
        // keys.
        for (InstrRegion const& r : m_vRegions)
            s += (s.empty() ? "" : " ") + std::to_string(r.lokey) + "-" + std::to_string(r.hikey) + ":" +
                 std::to_string(r.lovel) + "-" + std::to_string(r.hivel);
        return s;
    }
    SamplerHost m_Host;
    InstrRegions m_vRegions, m_vGroups;
};

// Each case has one group with one zone, so the instrument loads just when that group can play.
TEST_CASE("Quasar instruments: groups that can't play are left out")
{
    const struct
    {
        char m_aWhat[40];
        SamplerHost::Answers m_Group;
        // They differ only for the range 64 to 127. A controller at rest stands at 0, so such a
        // group is silent until the wheel is moved, and it stays only if controllers are kept. The
        // range 0 to 63 takes in 0 and passes both ways.
        bool m_bPlays, m_bPlaysWithControllers;
    } aCases[] = {
        { "starts with notes", {}, true, true },
        { "never starts", { { kSamplerGroupPlaysOnNoteOn, 0 } }, false, false },
        { "starts with a release",
          { { kSamplerGroupPlaysOnNoteOn, 0 }, { kSamplerGroupPlaysOnNoteOff, 1 } },
          true,
          true },
        { "at 120 beats",
          { { kSamplerGroupNeedsTempo, 1 }, { kSamplerGroupLowTempo, 120 }, { kSamplerGroupHighTempo, 120 } },
          true,
          true },
        { "faster than that",
          { { kSamplerGroupNeedsTempo, 1 }, { kSamplerGroupLowTempo, 121 }, { kSamplerGroupHighTempo, 200 } },
          false,
          false },
        { "with a wheel at rest",
          { { kSamplerGroupNeedsController, 1 }, { kSamplerGroupHighController, 63 } },
          true,
          true },
        { "with a wheel turned up",
          { { kSamplerGroupNeedsController, 1 },
            { kSamplerGroupLowController, 64 },
            { kSamplerGroupHighController, 127 } },
          false,
          true },
        { "no velocity", { { kSamplerGroupHighVelocity, 0 } }, false, false },
    };
    // The tempo cases lie on both sides of 120. Both ends of a range belong to it, so 120 to 120
    // plays and 121 to 200 doesn't.
    for (auto const& c : aCases) {
        CAPTURE(c.m_aWhat);
        InstrumentRig rig;
        rig.m_Host.zone(rig.m_Host.group("A", c.m_Group), "/a.wav", {});
        CHECK((rig.process(kSizeUnlimited) != "nothing") == c.m_bPlays);
        CHECK((rig.process(kSizeUnlimited, -1, true) != "nothing") == c.m_bPlaysWithControllers);
        // The instrument is closed again after both loads, whether they worked or not.
        CHECK(rig.m_Host.m_iOpen == 0);
    }
}

TEST_CASE("Quasar instruments: as much of them as is wanted")
{
    // These zones have no group, so only their own ranges count.
    const auto zones = [](InstrumentRig& rig, std::vector<std::array<int, 5>> const& vZones) { // keys, velocities, root
        for (auto const& z : vZones)
            rig.m_Host.zone(nullptr, "/a.wav",
                            { { kSamplerZoneLowKey, z[0] },
                              { kSamplerZoneHighKey, z[1] },
                              { kSamplerZoneLowVelocity, z[2] },
                              { kSamplerZoneHighVelocity, z[3] },
                              { kSamplerZoneRootKey, z[4] } });
    };
    {
        InstrumentRig rig;
        zones(rig, { { 0, 127, 0, 40, 60 }, { 0, 127, 41, 90, 60 }, { 0, 127, 91, 127, 60 } });
        CHECK(rig.process(kSizeUnlimited) == "0-127:0-40 0-127:41-90 0-127:91-127");
        // Two of the three layers are left, and they share the velocities evenly: the cut is at
        // 64, not at the old bounds of 41 or 91.
        CHECK(rig.process(kSizeFourLayers) == "0-127:0-63 0-127:64-127");
        CHECK(rig.process(kSizeOneLayer) == "0-127:0-127");
    }
    {
        InstrumentRig rig; // layers that would overlap
        zones(rig, { { 0, 127, 0, 70, 60 }, { 0, 127, 71, 100, 60 }, { 0, 127, 101, 127, 60 } });
        // The same halves as above from other bounds, with no velocity in two layers or in none.
        CHECK(rig.process(kSizeFourLayers) == "0-127:0-63 0-127:64-127");
    }
    {
        InstrumentRig rig; // a zone for each third
        zones(rig, { { 36, 39, 0, 127, 37 },
                     { 40, 43, 0, 127, 41 },
                     { 44, 47, 0, 127, 45 },
                     { 48, 51, 0, 127, 49 },
                     { 52, 55, 0, 127, 53 },
                     { 56, 59, 0, 127, 57 },
                     { 60, 63, 0, 127, 61 },
                     { 72, 84, 0, 127, 73 } });
        // The bounds lie half-way between the roots 37, 49, 61 and 73, which are an octave apart:
        // (37 + 49) / 2 = 43, then 55 and 67. The middle key goes to the lower zone, and the outer
        // zones reach to 0 and 127.
        CHECK(rig.process(kSizeOctaves) == "0-43:0-127 44-55:0-127 56-67:0-127 68-127:0-127");
        CHECK(rig.process(kSizeSingleSample) == "0-127:0-127");
        // Of all the roots, 61 is nearest to 60; the next one, 57, is three keys away.
        CHECK(rig.m_vRegions[0].rootKey == 61);
    }
    {
        InstrumentRig rig; // keys that only names tell
        SamplerHost::Item* const p =
            rig.m_Host.group("A", { { kSamplerGroupLowKey, -1 }, { kSamplerGroupHighKey, -1 } });
        for (char const* pName : { "/Piano C3.wav", "/Piano C2.wav", "/Piano C4.wav" })
            rig.m_Host.zone(p, pName, { { kSamplerZoneLowKey, -1 }, { kSamplerZoneHighKey, -1 } });
        // C3 is key 60 here, so the roots are 60, 48 and 72. A recording reaches from just above
        // the next lower root up to its own, so C2 has 0 to 48 and C3 has 49 to 60. The highest
        // goes on to 127. The order stays that of the zones.
        CHECK(rig.process(kSizeUnlimited) == "49-60:0-127 0-48:0-127 61-127:0-127");
    }
    {
        InstrumentRig rig; // a zone has none of its group's keys, and the host answers anything
        constexpr long long kAbsurd = 2147483647;
        SamplerHost::Item* const p = rig.m_Host.group("A", { { kSamplerGroupHighKey, 60 },
                                                             { kSamplerGroupNeedsKeyswitch, 1 },
                                                             { kSamplerGroupKeyswitch, kAbsurd },
                                                             { kSamplerGroupNeedsController, 1 },
                                                             { kSamplerGroupController, kAbsurd },
                                                             { kSamplerGroupHighController, kAbsurd } });
        // 72 to 80 shares no key with the group's 0 to 60, so this zone is dropped. The next one,
        // 36 to 80, is cut to 36 to 60.
        rig.m_Host.zone(p, "/a.wav", { { kSamplerZoneLowKey, 72 }, { kSamplerZoneHighKey, 80 } });
        rig.m_Host.zone(p, "/a.wav", { { kSamplerZoneLowKey, 36 }, { kSamplerZoneHighKey, 80 } });
        CHECK(rig.process(kSizeUnlimited) == "36-60:0-127");
        REQUIRE(rig.m_vGroups.size() == 1);
        // A number beyond the range of keys and controllers is brought down to the highest, 127.
        CHECK(rig.m_vGroups[0].keyswitch == 127);
        CHECK(rig.m_vGroups[0].controller == 127);
    }
    {
        InstrumentRig rig; // three that take turns, and two key switches
        SamplerHost::Item* ap[3];
        // Made from the last to the first, because each one names the group that follows it, which
        // has to exist by then. The last has no such entry.
        for (int i = 3; i-- > 0;) {
            ap[i] = rig.m_Host.group("Turn", { { kSamplerGroupGoesOn, 1 } });
            if (i < 2)
                ap[i]->m_Answers[kSamplerGroupAfter] = SamplerHost::Handle(ap[i + 1]);
        }
        rig.m_Host.m_Groups.reverse(); // the first is met first
        for (SamplerHost::Item* p : ap)
            rig.m_Host.zone(p, "/a.wav", {});
        CHECK(rig.process(kSizeUnlimited) == "0-127:0-127 0-127:0-127 0-127:0-127");
        // Along the links from ap[0] the places are 1, 2 and 3.
        CHECK(rig.m_vRegions[2].seqPosition == 3);
        rig.process(kSizeFourLayers);
        // This size keeps two of the three turns.
        REQUIRE(rig.m_vRegions.size() == 2);
        CHECK(rig.m_vRegions[1].seqPosition == 2);
        CHECK(rig.process(kSizeOneLayer) == "0-127:0-127");
        for (int iNote : { 36, 24 })
            rig.m_Host.zone(
                rig.m_Host.group("Key", { { kSamplerGroupNeedsKeyswitch, 1 }, { kSamplerGroupKeyswitch, iNote } }),
                "/a.wav", {});
        // Of the key switches 36 and 24 only the lower is kept. The three that take turns need no
        // switch and stay, which makes four.
        rig.process(kSizeUnlimited, InstrumentLoader::kLowestKeyswitch);
        REQUIRE(rig.m_vRegions.size() == 4);
        CHECK(rig.m_vRegions[3].keyswitch == 24);
    }
}

// Regions with the same conditions for a start end up in group 0, named after the words they
// share. Those with other conditions must not be drawn in.
TEST_CASE("Quasar instruments: groups that start alike become one")
{
    const struct
    {
        std::vector<std::string> m_vNames;
        char m_aMerged[24];
    } aCases[] = {
        { { "Violin Sus p", "Violin Sus f" }, "Violin Sus" },
        { { "Pad A 1", "Pad B 1", "Pad C 1" }, "Pad" },
        { { "Soft Attack Long", "Hard Attack Short" }, "Attack" },
        { { "Kick", "Snare" }, "Merged Group" },
        { { "B\u00e9", "B\u00e8" }, "Merged Group" }, // half a letter is none
        { { "Caf\u00e9 1", "Caf\u00e9 2" }, "Caf\u00e9" },
    };
    // Whole words count: of "Pad A 1" and "Pad B 1" only Pad is left, as a lone 1 doesn't get into
    // the name. In UTF-8, é and è are two bytes each and the first is the same, so comparing bytes
    // alone would keep half a letter.
    for (auto const& c : aCases) {
        CAPTURE(c.m_aMerged);
        InstrRegions vGroups, vRegions;
        for (std::string const& sName : c.m_vNames) {
            InstrRegion r;
            r.name = sName;
            r.trigger = 2;
            // The index is the region's place in vGroups, so it is taken before the push.
            r.groupIndex = int(vGroups.size());
            vGroups.push_back(r);
            vRegions.push_back(r);
        }
        // Three that don't belong with the named ones: other has the first one's name and trigger
        // but waits for key 36, turn has a place in a sequence, and plain has no condition at all.
        InstrRegion other = vGroups[0], plain, turn;
        other.hasKeyswitch = turn.seqPositionSet = true;
        other.keyswitch = 36;
        for (InstrRegion* p : { &other, &plain, &turn }) {
            p->groupIndex = int(vGroups.size());
            vGroups.push_back(*p);
            vRegions.push_back(*p);
        }
        REQUIRE(InstrumentLoader::mergeInstrGroups(vRegions, vGroups));
        CHECK(vGroups[0].name == c.m_aMerged);
        const size_t uNames = c.m_vNames.size();
        for (size_t i = 0; i < uNames; ++i)
            CHECK(vRegions[i].groupIndex == 0);
        // other and turn keep the groups they had. Between them, plain needs no group and gets -1.
        CHECK(vRegions[uNames].groupIndex == int(uNames));
        CHECK(vRegions[uNames + 1].groupIndex == -1);
        CHECK(vRegions[uNames + 2].groupIndex == int(uNames + 2));
    }
    // Words of fewer than two letters are dropped, along with the spaces around them.
    CHECK(InstrumentLoader::minWordSize("a Bass  x", 2) == "Bass");
}

TEST_CASE("Quasar instruments: the sample that is heard before an import")
{
    InstrRegion low, soft, loud;
    low.rootKey = 48;
    // Two regions share the root 60, so velocity decides between them: soft ends at 80, and loud
    // is taken.
    soft.rootKey = loud.rootKey = 60;
    soft.hivel = 80;
    loud.path = "/loud.wav";
    loud.sampleStart = 100;
    // The end is a position in the file, not a length: 22150 - 100 = 22050 samples, half a second
    // at 44100.
    loud.sampleEnd = 100 + 22050;
    int64_t llStart = 0;
    float fSeconds = 0.0f;
    CHECK(InstrumentLoader::getPreviewPath({ low, soft, loud }, llStart, fSeconds) == "/loud.wav");
    CHECK(llStart == 100);
    CHECK(fSeconds == doctest::Approx(0.5f));
    // (441000 - 100) / 44100 is almost ten seconds, which is cut to five.
    loud.sampleEnd = 441000;
    InstrumentLoader::getPreviewPath({ loud }, llStart, fSeconds);
    CHECK(fSeconds == 5.0f);
    CHECK(InstrumentLoader::getPreviewPath({}, llStart, fSeconds).empty());
}

TEST_CASE("Quasar instruments: one becomes a source")
{
    InstrumentRig rig;
    const std::string sFile = rig.write("All.wav", 220.0);
    SamplerHost& host = rig.m_Host;
    // An import replaces the zones of the source unless the flags append. finalise() runs before
    // the return, also after an error, so alerts can be checked right after the call.
    const auto import = [&](int iGroup, unsigned uFlags, TImportAnalysisType eType = kImportSampler) {
        auto s = rig.settings({}, eType);
        s.targetGroup = iGroup;
        s.flags = uFlags;
        QuasarInstrumentImporter importer(*rig.m_p, {}, rig.m_sFolder + "/Test.corvex", s, kSizeUnlimited,
                                          InstrumentLoader::kAllKeyswitches);
        const QuasarImportError eError = importer.import();
        importer.finalise(eError);
        return eError;
    };
    // The host has no zones yet, so the load fails.
    CHECK(import(-1, 0) == kImportUnreadable);
    CHECK(rig.m_Shell.m_sAlert.find("Test.corvex cannot be read") != std::string::npos);

    // Two parts of one file, with loops of their own; the third zone waits for a key, and a wheel
    host.zone(nullptr, "All.wav",
              { { kSamplerZoneHighKey, 59 },
                { kSamplerZoneEnd, 11025 },
                { kSamplerZoneLoops, 1 },
                { kSamplerZoneLoopStart, 4410 },
                { kSamplerZoneLoopEnd, 8820 },
                { kSamplerZoneLoopCrossfade, 88200 },
                { kSamplerZoneRootKey, 57 },
                { kSamplerZoneCoarseTune, 12 },
                { kSamplerZonePan, -100 } });
    host.zone(nullptr, "All.wav",
              { { kSamplerZoneLowKey, 60 },
                { kSamplerZoneStart, 11025 },
                { kSamplerZoneLoops, 1 },
                { kSamplerZoneLoopStart, 13230 },
                { kSamplerZoneLoopEnd, 17640 },
                { kSamplerZoneRootKey, 200 } });
    SamplerHost::Item* const pGroup = host.group("Stacc", { { kSamplerGroupNeedsKeyswitch, 1 },
                                                            { kSamplerGroupKeyswitch, 24 },
                                                            { kSamplerGroupNeedsController, 1 },
                                                            { kSamplerGroupController, 1 },
                                                            { kSamplerGroupHighController, 127 } });
    host.zone(pGroup, "none.wav", { { kSamplerZoneRootKey, 64 } });
    host.zone(pGroup, "none.wav", { { kSamplerZoneRootKey, 65 } });

    for (TImportAnalysisType eType : { kImportSampler, kImportSpectral }) {
        CAPTURE(int(eType));
        // Cleared, so that each pass is judged by its own alert.
        rig.m_Shell.m_sAlert.clear();
        REQUIRE(import(-1, kImportSwitchesOn, eType) == kImportOK);
        // Zones whose file isn't found are kept and marked as missing, with their keys and their
        // group.
        REQUIRE(rig->getNumZones(0) == 4);
        QuasarZone const &a = rig.zone(0, 0), &b = rig.zone(0, 1), &missing = rig.zone(0, 2);
        CHECK(a.hiKey == 59);
        CHECK(a.rootKey == 57);
        CHECK(a.coarseTune == doctest::Approx(0.625));
        CHECK(a.volume == doctest::Approx(0.631).epsilon(0.001));
        CHECK(a.pan == 0.0f);
        CHECK(a.loopMode == kLoopContinuous);
        CHECK(a.markers.timeOf(a.markers.loopStart) == doctest::Approx(0.1).epsilon(0.001));
        // The loop lasts (8820 - 4410) / 44100 = 0.1 seconds, and the crossfade of 88200 that was
        // asked for is cut to that.
        CHECK(a.loopCrossfade == doctest::Approx(0.1).epsilon(0.001)); // of its loop
        CHECK(b.sampleOffset == 11025);
        CHECK(b.sampleEnd == 22050);
        // There is no key 200, so the highest one is used.
        CHECK(b.rootKey == 127);
        // Time counts from the start of the part, not of the file: (13230 - 11025) / 44100 = 0.05.
        CHECK(b.markers.timeOf(b.markers.loopStart) == doctest::Approx(0.05).epsilon(0.001));
        CHECK(a.group == rig->getDefaultGroup(0));
        CHECK(missing.audioAsset->hasFlag(AudioAsset::kMissing));
        CHECK(missing.rootKey == 64);
        CHECK(missing.group->m_sName == "Stacc");
        CHECK(missing.group == rig.zone(0, 3).group);
        // One for the key switch and one for the controller.
        CHECK(missing.group->getNumStarts() == 2);
        CHECK(rig->getParamInt(kAStereo, true) == 1);
        std::string const& sAlert = rig.m_Shell.m_sAlert; // once, however many zones play it
        CHECK(sAlert.find("none.wav") != std::string::npos);
        // The first and the last place where the name is found are the same, so it is there once.
        CHECK(sAlert.find("none.wav") == sAlert.rfind("none.wav"));
    }

    // The same part with another loop
    host.m_Zones.front().m_Answers[kSamplerZoneLoopStart] = 2205;
    REQUIRE(import(-1, 0) == kImportOK);
    CHECK(rig.zone(0, 0).markers.timeOf(rig.zone(0, 0).markers.loopStart) == doctest::Approx(0.05).epsilon(0.001));

    // Into one group, only what starts alike comes: no silent zones that notes would start in place of others
    REQUIRE(import(-1, kImportAppends | kImportNewGroup) == kImportOK);
    REQUIRE(rig->getNumZones(0) == 6);
    // The appended zones share a group, and it isn't the one that zone 0 is in.
    CHECK(rig.zone(0, 4).group == rig.zone(0, 5).group);
    CHECK(rig.zone(0, 4).group != rig.zone(0, 0).group);
}

// Notes, a key switch and a controller are sent straight to the preset's managers. After each
// step, the groups are asked whether they would start.
TEST_CASE("Quasar instruments: a kit's recordings take turns on each key, and each place of the wheel has its layer")
{
    InstrumentRig rig;
    const std::string sFile = rig.write("All.wav", 220.0);
    const auto chain = [&](int iKey, int iTurns) {
        // Built from the last turn back to the first: pAfter is the group made just before. It is
        // null for the last turn, which gives handle 0 and ends the chain.
        for (SamplerHost::Item* pAfter = nullptr; iTurns-- > 0;) {
            SamplerHost::Item* const p = rig.m_Host.group("Turn", { { kSamplerGroupGoesOn, 1 },
                                                                    { kSamplerGroupAfter, SamplerHost::Handle(pAfter) },
                                                                    { kSamplerGroupNeedsKeyswitch, iKey == 38 },
                                                                    { kSamplerGroupKeyswitch, 24 } });
            rig.m_Host.zone(p, sFile, { { kSamplerZoneLowKey, iKey }, { kSamplerZoneHighKey, iKey } });
            pAfter = p;
        }
    };
    chain(36, 3);
    chain(37, 5);
    chain(38, 2);
    // The ranges have no gap and don't overlap, so each value from 0 to 127 belongs to exactly one
    // group.
    for (const auto& [iFrom, iTo] : { std::pair(0, 0), { 1, 63 }, { 64, 127 } })
        rig.m_Host.zone(rig.m_Host.group("Wheel", { { kSamplerGroupNeedsController, 1 },
                                                    { kSamplerGroupController, 1 },
                                                    { kSamplerGroupLowController, iFrom },
                                                    { kSamplerGroupHighController, iTo } }),
                        sFile, { { kSamplerZoneLowKey, 40 }, { kSamplerZoneHighKey, 40 } });
    rig.m_Host.m_Groups.reverse(); // the first of each chain is met first
    auto s = rig.settings({}, kImportSampler);
    QuasarInstrumentImporter importer(*rig.m_p, {}, rig.m_sFolder + "/Test.corvex", s, kSizeUnlimited,
                                      InstrumentLoader::kAllKeyswitches);
    REQUIRE(importer.import() == kImportOK);
    importer.finalise(kImportOK);

    VXRandomnessSource random("test", 1, true);
    // Counts the zones on a key whose group would start with a note now. 1 means that the key is
    // neither silent nor doubled.
    const auto countAt = [&](int iKey) {
        int iCount = 0;
        for (int z = 0; z < rig->getNumZones(0); ++z)
            iCount += rig.zone(0, z).loKey == iKey && rig.zone(0, z).group->matches(iKey, kTriggerNoteStart, 0);
        return iCount;
    };
    // Twenty notes go four times round the chain of five and more than six times round the chain
    // of three, so the step from the last turn to the first is covered for both.
    for (int iNote = 0; iNote < 20; ++iNote) {
        CAPTURE(iNote);
        // Key 60 has no zone here, and the chains on the other keys still have to be left with one
        // turn each.
        rig->roundRobinManagers[0]->noteOn(60, 100, random);
        // Until this note, key 38 is silent. From here on, one of its two turns plays.
        if (iNote == 10)
            rig->keyswitchManagers[0]->noteOn(24, 100, random);
        CHECK(countAt(36) == 1);
        CHECK(countAt(37) == 1);
        CHECK(countAt(38) == (iNote >= 10)); // waits for its key
    }
    for (int i = 0; i < 128; ++i) {
        CAPTURE(i);
        // At 0 the first range plays, from 1 on the second and from 64 on the third.
        rig->controllerManagers[0]->controllerChanged(1, i);
        CHECK(countAt(40) == 1);
    }
}
