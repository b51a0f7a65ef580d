/*
 * Checks the time markers of zones and the loop they enclose, which is stored as two indices into
 * the list of times. Set puts a list into a zone, a call on the preset or the zone changes it, and
 * CheckMarkers compares times and indices. Many cases involve several sources, because their lists
 * have to stay equally long for the same index to mean the same place in each. A zone keeps a
 * second list in otherMarkers, and morphMarkersCurrent tells which of the two is in use.
 */
#include "ZoneRig.h"
#include <doctest/doctest.h>

// Inserts the times one by one with insertEvenIfExists, because several cases need two markers at
// the same time, such as 0, 0, 2.5, 2.5.
static void Set(ZoneMarkers& markers, std::vector<double> const& vTimes, int iLoopStart, int iLoopEnd)
{
    markers.set({}, iLoopStart, iLoopEnd);
    for (double d : vTimes)
        markers.times.insertEvenIfExists(d);
}

static void CheckMarkers(ZoneMarkers const& markers, std::vector<double> const& vTimes, int iLoopStart, int iLoopEnd)
{
    const std::vector<double> v = timesOf(markers.times);
    // Stops before the loop could read past the shorter list.
    REQUIRE(v.size() == vTimes.size());
    for (size_t i = 0; i < v.size(); ++i)
        CHECK(v[i] == doctest::Approx(vTimes[i]));
    CHECK(markers.loopStart == iLoopStart);
    CHECK(markers.loopEnd == iLoopEnd);
}

TEST_CASE("Quasar markers: a new one comes to all zones, as far between the same two")
{
    // A marker at 1 is halfway between 0 and 2, so the other zone gets one halfway between 0 and
    // 1, at 0.5, and both loop indices move up by one. Outside the list, the other zone repeats
    // its first or last time. At 2, where the loop starts, the new marker goes behind the old one,
    // so only the end of the loop moves.
    const struct
    {
        double m_dTime;
        std::vector<double> m_vOwn, m_vOther;
        int m_iLoopStart, m_iLoopEnd;
    } aCases[] = {
        { 1.0, { 0, 1, 2, 4 }, { 0, 0.5, 1, 3 }, 2, 3 },
        { -1.0, { -1, 0, 2, 4 }, { 0, 0, 1, 3 }, 2, 3 },
        { 5.0, { 0, 2, 4, 5 }, { 0, 1, 3, 3 }, 1, 2 },
        { 2.0, { 0, 2, 2, 4 }, { 0, 1, 1, 3 }, 1, 3 },
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_dTime);
        ZoneRig rig;
        Set(rig.zone(0, 0).markers, { 0, 2, 4 }, 1, 2);
        Set(rig.zone(1, 0).markers, { 0, 1, 3 }, 1, 2);
        rig.zone(3, 0).morphMarkersCurrent = true; // belongs to others
        Set(rig.zone(3, 0).markers, { 0, 1 }, 0, 1);
        rig->addZoneWarpMarker(0, 0, c.m_dTime);
        CheckMarkers(rig.zone(0, 0).markers, c.m_vOwn, c.m_iLoopStart, c.m_iLoopEnd);
        CheckMarkers(rig.zone(1, 0).markers, c.m_vOther, c.m_iLoopStart, c.m_iLoopEnd);
        CheckMarkers(rig.zone(3, 0).markers, { 0, 1 }, 0, 1);
    }
}

TEST_CASE("Quasar markers: all zones get equally many")
{
    // The shorter list is filled up in proportion. In the first case 3 is halfway between 2 and 4,
    // so the leader gets 1.5 between 1 and 2. In the third, 1 and 3 out of 0 to 4 become 1.5 and
    // 2.5 between 1 and 3.
    const struct
    {
        std::vector<double> m_vLeader, m_vOther, m_vLeaderAfter, m_vOtherAfter;
    } aCases[] = {
        { { 0, 1, 2 }, { 0, 2, 3, 4 }, { 0, 1, 1.5, 2 }, { 0, 2, 3, 4 } },
        { { 0, 1, 2 }, { 0, 2, 4, 6 }, { 0, 2.0 / 3.0, 1, 2 }, { 0, 2, 4, 6 } },
        { { 0, 1, 3, 4 }, { 1, 3 }, { 0, 1, 3, 4 }, { 1, 1.5, 2.5, 3 } },
        { { 0, 0.3, 0.7, 1 }, { 0, 1.0 / 3.0 }, { 0, 0.3, 0.7, 1 }, { 0, 0.1, 0.7 / 3.0, 1.0 / 3.0 } },
    };
    for (auto const& c : aCases) {
        ZoneRig rig;
        Set(rig.zone(0, 0).markers, c.m_vLeader, 0, 1);
        for (int s = 1; s < kQuasarSources; ++s)
            Set(rig.zone(s, 0).markers, c.m_vOther, 0, 1);
        rig->equaliseZoneWarpMarkers(0, 0);
        CHECK(timesOf(*rig->getZoneWarpMarkers(0, 0)).size() == c.m_vLeaderAfter.size());
        for (size_t i = 0; i < c.m_vLeaderAfter.size(); ++i) {
            CHECK(rig.zone(0, 0).markers.timeOf(int(i)) == doctest::Approx(c.m_vLeaderAfter[i]));
            CHECK(rig.zone(3, 0).markers.timeOf(int(i)) == doctest::Approx(c.m_vOtherAfter[i]));
        }
    }
}

TEST_CASE("Quasar markers: of morphed sources")
{
    ZoneRig rig;
    rig->sources[1].On = true;
    rig->MorAll = 3;
    ZoneMarkers &a = rig.zone(0, 0).markers, &b = rig.zone(1, 0).markers;
    Set(a, { 0, 1, 2, 3, 4, 5 }, 1, 4);
    Set(b, { 0, 1, 2, 3, 4, 5 }, 2, 4);
    // The loops start at index 1 and 2. Each list gets a second marker at its own start, so that
    // index 2 fits both while the loops still run from 1 to 4 and from 2 to 4 seconds.
    rig->fixAllLoopMarkers();
    CheckMarkers(a, { 0, 1, 1, 2, 3, 4, 5 }, 2, 5);
    CheckMarkers(b, { 0, 1, 2, 2, 3, 4, 5 }, 2, 5);

    Set(a, { 0, 1, 2, 3, 4 }, 1, 3);
    Set(b, { 0, 1, 2, 3, 4 }, 1, 4);
    rig->deleteZoneWarpMarker(4); // the last one stays
    // Removes the marker at 2. Loop ends behind it move down by one, from 3 to 2 and from 4 to 3,
    // and so stay at their times.
    rig->deleteZoneWarpMarker(2);
    CheckMarkers(a, { 0, 1, 3, 4 }, 1, 2);
    CheckMarkers(b, { 0, 1, 3, 4 }, 1, 3);
    rig->deleteZoneWarpMarker(2); // and so do four
    CHECK(a.times.getNumPoints() == 4);

    rig.zone(0, 0).morphMarkersCurrent = rig.zone(1, 0).morphMarkersCurrent = true;
    rig->sources[1].On = false;
    bool bAny;
    // With source 1 off nothing is morphed, so the zone changes lists: what was in markers is now
    // in otherMarkers, and the flag is cleared.
    rig->updateMorphingWarpMarkers(bAny);
    CHECK_FALSE(bAny);
    CHECK(rig.zone(0, 0).otherMarkers.times.getX(3) == 4.0);
    CHECK_FALSE(rig.zone(0, 0).morphMarkersCurrent);

    // Whoever switches sources or chooses a mode hears what a saved preset would play
    for (const auto& [id, iValue] : { std::pair(kBOn, 1), { kMorAll, 2 }, { kMorAll, 1 }, { kMorLinMd, 1 } }) {
        rig->setParamInt(id, iValue, true, kSourceUser);
        CHECK(rig.zone(0, 0).morphMarkersCurrent == rig->isSourceBeingMorphed(0, true));
    }

    // A recording that came while nothing was morphed has fewer of them, as new zones have, too. A song that is saved
    // and opened again and again has no more than after the first time
    for (const bool bRecorded : { false, true }) {
        CAPTURE(bRecorded);
        if (bRecorded)
            for (int s : { 0, 1 })
                rig.zone(s, 0).createEmptyAdditivePartials(2, 0.5f, false, false);
        rig->setParamInt(kMorLinMd, 1, true, kSourceUser);
        // Filled while they are not in use. Setting kMorLinMd back to 0 makes them the current
        // ones, and they are evened out on the way.
        Set(rig.zone(0, 0).otherMarkers, { 0, 1, 2, 8 }, 1, 2);
        Set(rig.zone(1, 0).otherMarkers, { 0, 1, 2, 3, 4, 8 }, 1, 4);
        rig->setParamInt(kMorLinMd, 0, true, kSourceUser);
        const int iCount = a.times.getNumPoints();
        CHECK(iCount >= 6);
        // Evening out a second time must not add markers, or a song would grow with each save and
        // load.
        rig->fixAllLoopMarkers();
        for (ZoneMarkers const* p : { &a, &b }) {
            CHECK(p->times.getNumPoints() == iCount);
            CHECK(p->loopStart == a.loopStart);
            CHECK(p->loopEnd == a.loopEnd);
        }
        // The indices are now the same for both sources, but each loop keeps its own times: 1 to 2
        // here, and an end at 4 in the other.
        CHECK(a.timeOf(a.loopStart) == 1.0);
        CHECK(a.timeOf(a.loopEnd) == 2.0);
        CHECK(b.timeOf(b.loopEnd) == 4.0);
    }
}

TEST_CASE("Quasar markers: old sounds loop as they did, with four markers")
{
    // The result is start, loop start, loop end and end, with the loop at indices 1 and 2. From
    // six markers with a loop from 2 to 4 remain 0, 2, 4, 5. Indices behind the list mean its last
    // marker, and an empty list gets default times within the 1.5 seconds of the rig's sound.
    const struct
    {
        std::vector<double> m_vBefore;
        int m_iLoopStart, m_iLoopEnd;
        std::vector<double> m_vAfter;
    } aCases[] = {
        { { 0, 2.5 }, 0, 1, { 0, 0, 2.5, 2.5 } }, // as a whole
        { { 0, 1, 2, 3 }, 0, 3, { 0, 0, 3, 3 } }, { { 0, 1, 2, 3, 4, 5 }, 2, 4, { 0, 2, 4, 5 } },
        { { 0, 1 }, 7, 100000, { 0, 1, 1, 1 } },  { {}, 1, 2, { 0, 1, 1.4923077, 1.5 } },
    };
    for (auto const& c : aCases) {
        ZoneRig rig;
        Set(rig.zone(0, 0).markers, c.m_vBefore, c.m_iLoopStart, c.m_iLoopEnd);
        rig->computeOtherWarpMarkers(0, 0, true);
        CheckMarkers(rig.zone(0, 0).markers, c.m_vAfter, 1, 2);
    }
    ZoneRig rig;
    rig->sources[1].On = true;
    rig->MorAll = 3;
    // Four seconds with a loop from 1 to 2. Source 0 is being morphed here, so the result is
    // looked for in otherMarkers.
    rig.setSample(0, 0, 176400, 44100.0f, 44100, 88200);
    rig->computeOtherWarpMarkers(0, 0, true);
    CheckMarkers(rig.zone(0, 0).otherMarkers, { 0, 1, 2, 4 }, 1, 2);
}

TEST_CASE("Quasar markers: what an import found")
{
    // A loop over the whole region needs just two markers, unless the other sources already have
    // four. Equal loop times within the region hold the sound there, but 0 and 0 with a region
    // from 3 to 9 lie outside it and count as no loop.
    const struct
    {
        int m_iPartners; // markers of the other source
        ZoneKeyMarkers m_Keys;
        std::vector<double> m_vTimes;
        int m_iLoopStart;
    } aCases[] = {
        { 2, { 0, 0, 2.5, 2.5 }, { 0, 2.5 }, 0 },         { 2, { 0, 0.5, 2, 2.5 }, { 0, 0.5, 2, 2.5 }, 1 },
        { 4, { 0, 0, 2.5, 2.5 }, { 0, 0, 2.5, 2.5 }, 1 }, { 2, { 0, 1, 1, 2.5 }, { 0, 1, 1, 2.5 }, 1 }, // held there
        { 2, { 3, 0, 0, 9 }, { 3, 3, 9, 9 }, 1 }, // no loop: all of the region
    };
    for (auto const& c : aCases) {
        ZoneRig rig;
        for (int s = 1; s < kQuasarSources; ++s)
            Set(rig.zone(s, 0).markers, std::vector<double>(size_t(c.m_iPartners)), 0, 1);
        rig->computeWarpMarkers(0, 0, c.m_Keys);
        CheckMarkers(rig.zone(0, 0).markers, c.m_vTimes, c.m_iLoopStart, c.m_iLoopStart + 1);
        // The other sources have been filled up to the same number.
        CHECK(rig->getZoneWarpMarkers(3, 0)->getNumPoints() == int(c.m_vTimes.size()));
    }
}

TEST_CASE("Quasar markers: what a sample says")
{
    ZoneRig rig;
    QuasarZone& zone = rig.zone(0, 0);
    CHECK(rig->getSoundDuration(0, 0) == 1.5f);
    rig.setSample(0, 0, 96000, 48000.0f);
    CHECK(rig->getSoundDuration(0, 0) == 2.0f);
    // 80 is what two beats in 1.5 seconds come to: 2 * 60 / 1.5.
    CHECK(rig->inferSampleTempo(0) == doctest::Approx(80.0)); // 1.5 s
    CHECK(rig->getZonePitchOffset(0, 0) == nullptr);
    zone.setLoopMarkersFromSample(); // there is no loop
    CheckMarkers(zone.markers, { 0, 1, 1.4923077, 1.5 }, 1, 2);

    rig.setSample(0, 0, 132300, 44100.0f, 44100, 88200);
    // The file's loop runs from 1 to 2 seconds. There is a marker at 1 already, so only the one at
    // 2 is added.
    zone.setLoopMarkersFromSample();
    CheckMarkers(zone.markers, { 0, 1, 1.4923077, 1.5, 2 }, 1, 4);
    // In a sound of 3 seconds each time t becomes 3 - t. The order turns round too, so the loop
    // from index 1 to 4 of five markers becomes 0 to 3.
    rig->reverseZoneWarpMarkers(0, 0, *rig->getZoneWarpMarkers(0, 0), rig->getSoundDuration(0, 0));
    CheckMarkers(zone.markers, { 1, 1.5, 1.5076923, 2, 3 }, 0, 3);
    rig->updateZoneEndPoint(0, 0, true, true, true);
    CHECK(timesOf(zone.markers.times).front() == 0.0);

    // Markers outside the new region move to its nearer edge, and the region itself is limited to
    // the 3 seconds of the sound. From 1.5 to 2, the times 0 and 1 become 1.5, and 2.9 and 3
    // become 2.
    const struct
    {
        double m_dStart, m_dEnd;
        std::vector<double> m_vTimes;
    } aTrims[] = {
        { 0.5, 10.0, { 0.5, 1, 2.9, 3 } },
        { 1.5, 2.0, { 1.5, 1.5, 2, 2 } },
        { 7.0, 9.0, { 3, 3, 3, 3 } }, // behind the end
    };
    for (auto const& c : aTrims) {
        Set(zone.markers, { 0, 1, 2.9, 3 }, 1, 2);
        rig->trimZone(0, 0, c.m_dStart, c.m_dEnd);
        CheckMarkers(zone.markers, c.m_vTimes, 1, 2);
    }
    long lStart, lEnd, lFrames;
    // At 44100 Hz, 0.5 and 2.25 seconds are frames 22050 and 99225. The length is that of the
    // whole file, not of the region.
    Set(zone.markers, { 0.5, 2.25 }, 0, 1);
    CHECK(rig->getZoneSamplePositions(0, 0, lStart, lEnd, lFrames));
    CHECK(lStart == 22050);
    CHECK(lEnd == 99225);
    CHECK(lFrames == 132300);

    // Old presets: to whole frames, and to the file's loop when it is next to them
    for (int iLoopStart : { 22059, 22061 }) {
        rig.setSample(0, 0, 132300, 44100.0f, iLoopStart, 60000);
        Set(zone.markers, { 0, 0.5002, 1.2, 1.5 }, 1, 2);
        zone.adjustLoopMarkersForLegacyPreset();
        // 0.5002 seconds are frame 22058.82. A file loop at 22059 is near enough to be taken,
        // while 22061 is too far away and the marker drops to the whole frame 22058.
        CHECK(zone.markers.timeOf(1) * 44100.0 == doctest::Approx(iLoopStart == 22059 ? 22059 : 22058).epsilon(1e-9));
    }
}
