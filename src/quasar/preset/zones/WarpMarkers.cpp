// Markers of zones' sounds. Zones that are morphed get new markers together, and so do the others
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/zones/QuasarZone.h"
#include <algorithm>
#include <limits>

namespace QuasarSharedLib2 {

// Adds, deletes, moves and resets the markers of zones, and keeps the loop indices that point into
// them in step. A zone holds two sets, markers and otherMarkers, and morphMarkersCurrent tells
// which kind is in use. Zones are matched marker by marker through the index, so a change of the
// count in one zone has to reach the others of its kind. updateMorphingWarpMarkers swaps the sets
// when a source starts or stops being morphed, and then evens out counts and loop indices. Methods
// call each other with the lock held, so EditLock must allow nesting in one thread.
template <class F> static void ForAllZones(QuasarSettings const& settings, F&& f)
{
    for (int s = 0; s < kQuasarSources; ++s)
        forEachZone(settings, s, f);
}

template <class F> static void ForMorphedZones(QuasarSettings const& settings, F&& f)
{
    for (int s = 0; s < kQuasarSources; ++s)
        if (settings.isSourceBeingMorphed(s, true))
            forEachZone(settings, s, f);
}

// The pointer leads into the zone itself, so it is good only as long as the zone lives, and
// changes through it reach the zone directly. It is null if there is no such zone.
WarpPoints* QuasarPreset::getZoneWarpMarkers(int iSource, int iZone)
{
    QuasarZone* pZone = findZone(*this, iSource, iZone);
    return pZone ? &pZone->markers.times : nullptr;
}

int QuasarPreset::addZoneWarpMarker(int iSource, int iZone, double dTime)
{
    const EditLock lock(*this);
    QuasarZone* pZone = findZone(*this, iSource, iZone);
    if (!pZone)
        return -1;
    WarpPoints const& times = pZone->markers.times;
    // The count is read after the insertion, so it includes the new marker.
    const int iNew = pZone->markers.insert(dTime), iCount = times.getNumPoints();

    // The other zones get the new marker at the same relative place between the same two markers
    const int iBefore = std::max(iNew - 1, 0), iAfter = std::min(iNew + 1, iCount - 1);
    // With markers 0, 2, 4 and a new one at 3, iNew is 2, the neighbours are at 2 and 4, and the
    // share is 0.5. Neighbours at the same time would mean a division by zero, so the middle is
    // taken then.
    const double dGap = times.getX(iAfter) - times.getX(iBefore);
    const double dShare = dGap != 0.0 ? (dTime - times.getX(iBefore)) / dGap : 0.5;
    ForAllZones(*this, [&](QuasarZone& zone) {
        ZoneMarkers& markers = zone.markers;
        // A zone that already has as many markers as this one has now gets none, so a zone that
        // lagged behind catches up without pushing the others ahead.
        if (&zone == pZone || zone.morphMarkersCurrent != pZone->morphMarkersCurrent ||
            markers.times.getNumPoints() >= iCount)
            return;
        // The other zone lacks the new marker as yet, so the one after it is still at iAfter - 1.
        // In the example above, a zone with 0, 1, 5 takes markers 1 and 2, and gets the new one at
        // 1 + 0.5 * 4 = 3. A marker added before the first or behind the last one doubles the
        // other zone's end marker, as both indices are the same there.
        const double dFrom = markers.timeOf(iBefore), dTo = markers.timeOf(std::max(iAfter - 1, 0));
        markers.insertAt(std::min(iNew, markers.times.getNumPoints()), dFrom + dShare * (dTo - dFrom));
    });
    return iNew;
}

// Deletes the marker of this index in the zones of all morphed sources, so that their indices go
// on matching. The first and the last marker can't be deleted.
void QuasarPreset::deleteZoneWarpMarker(int iMarker)
{
    const EditLock lock(*this);
    ForMorphedZones(*this, [&](QuasarZone& zone) {
        ZoneMarkers& markers = zone.markers;
        const int iLast = markers.times.getNumPoints() - 1;
        if (iMarker < 1 || iMarker >= iLast || iLast < 4)
            return; // four are left at least
        markers.times.erase(iMarker);
        // The second condition matters if the loop end itself is deleted and only the last marker
        // follows it. With six markers and the loop end at 4, deleting 4 makes it 3, as index 4 is
        // the last marker now. Elsewhere a deleted loop end keeps its index and so moves on to the
        // next marker.
        markers.loopEnd -= markers.loopEnd > iMarker || markers.loopEnd == iLast - 1;
        // A deleted loop start falls back to the marker before it, but a start at 1 stays at 1 and
        // so doesn't reach the first marker.
        markers.loopStart -= markers.loopStart >= iMarker && markers.loopStart >= 2;
    });
}

// Brings the zones with the same kind of markers to a common count. If the given zone doesn't
// exist, the first zone of the first source that has one leads.
void QuasarPreset::equaliseZoneWarpMarkers(int iSource, int iZone)
{
    const EditLock lock(*this);
    QuasarZone* pLeader = findZone(*this, iSource, iZone);
    for (int s = 0; !pLeader && s < kQuasarSources; ++s)
        pLeader = findZone(*this, s, 0);
    if (!pLeader)
        return;
    // This is a reference, so the count grows while the leader is filled up below.
    WarpPoints const& leading = pLeader->markers.times;
    const auto isOfThem = [&](QuasarZone const& zone) {
        return &zone != pLeader && zone.morphMarkersCurrent == pLeader->morphMarkersCurrent;
    };
    // The leader must first take over from every zone that has more. With 4 markers in the leader
    // and 6 and 5 in two others, it has to reach 6 before the second pass, or the zone with 5
    // would be matched to too low a count.
    ForAllZones(*this, [&](QuasarZone& zone) {
        if (isOfThem(zone) && zone.markers.times.getNumPoints() > leading.getNumPoints())
            pLeader->markers.fillUp(zone.markers.times);
    });
    ForAllZones(*this, [&](QuasarZone& zone) {
        if (isOfThem(zone) && zone.markers.times.getNumPoints() < leading.getNumPoints())
            zone.markers.fillUp(leading);
    });
}

void QuasarPreset::setZoneWarpMarkers(int iSource, int iZone, WarpPoints const& markers)
{
    {
        // The block ends the lock before the parameter is set, so whatever that change sets off
        // doesn't run under it.
        const EditLock lock(*this);
        if (QuasarZone* pZone = findZone(*this, iSource, iZone)) {
            pZone->markers.times = markers;
            pZone->markers.repair();
        }
    }
    if (isSourceBeingMorphed(iSource, true))
        setParamInt(kMorTimeAlign, 0, true, kSourceLibrary); // the markers are the user's own now
}

// The loop indices come from the zone but the count from the markers passed in, so both must
// describe the same list.
void QuasarPreset::reverseZoneWarpMarkers(int iSource, int iZone, WarpPoints const& markers, double dLength)
{
    const EditLock lock(*this);
    QuasarZone* pZone = findZone(*this, iSource, iZone);
    // Written this way, the test also turns away a length that is NaN.
    if (!pZone || !(dLength > 0.0))
        return;
    // The result is built apart, as the markers passed in may be the zone's own.
    ZoneMarkers reversed;
    reversed.times.clear();
    const int iLast = markers.getNumPoints() - 1;
    // Going backwards gives rising times, and equal times are kept, so marker i becomes iLast - i.
    // With length 10, markers 0, 2, 7, 10 turn into 0, 3, 8, 10.
    for (int i = iLast; i >= 0; --i)
        reversed.times.insertEvenIfExists(dLength - markers.getX(i));
    // The old end becomes the new start. In the example a loop from 1 to 2 stays from 1 to 2, but
    // runs from 3 to 8 instead of from 2 to 7.
    reversed.loopStart = iLast - pZone->markers.loopEnd;
    reversed.loopEnd = iLast - pZone->markers.loopStart;
    reversed.repair();
    pZone->markers = reversed;
}

void QuasarPreset::setWarpMarkersToNDivisions(int iDivisions)
{
    const EditLock lock(*this);
    ForAllZones(*this, [&](QuasarZone& zone) {
        ZoneMarkers& markers = zone.markers;
        // Both ends are read before set() replaces the markers.
        const double dFirst = markers.times.minX(), dLast = markers.times.maxX();
        markers.set({ dFirst }, 0, std::max(iDivisions, 1));
        // Four divisions from 0 to 8 give 0, 2, 4, 6, 8, with the loop over all of them. Each zone
        // is divided over its own range.
        for (int i = 1; i <= markers.loopEnd; ++i)
            markers.times.insertEvenIfExists(dFirst + i * (dLast - dFirst) / markers.loopEnd);
    });
}

void QuasarPreset::computeWarpMarkers(int iSource, int iZone, ZoneKeyMarkers const& keys)
{
    const EditLock lock(*this);
    if (QuasarZone* pZone = findZone(*this, iSource, iZone)) {
        pZone->markers.set(keys, needsFourMarkers(iSource));
        equaliseZoneWarpMarkers(iSource, iZone);
    }
}

// Source 0 looks at source 1, and the other sources look at source 0. Only the partner's first
// zone counts, and without one the answer is false.
bool QuasarPreset::needsFourMarkers(int iSource)
{
    const std::lock_guard edit(m_EditMutex);
    WarpPoints const* pPartner = getZoneWarpMarkers(iSource == 0 ? 1 : 0, 0);
    return pPartner && pPartner->getNumPoints() == 4;
}

void QuasarPreset::computeOtherWarpMarkers(int iSource, int iZone, bool bReset)
{
    const EditLock lock(*this);
    QuasarZone* pZone = findZone(*this, iSource, iZone);
    if (!pZone)
        return;
    if (bReset)
        pZone->otherMarkers.times.clear();
    // The second set is made only once, unless bReset asks for it anew.
    if (pZone->otherMarkers.times.empty()) {
        pZone->morphMarkersCurrent = isSourceInMorphMode(iSource);
        auto const* pSample = pZone->getSample();
        if (pZone->morphMarkersCurrent && pSample) {
            // Times are in seconds. At 44100 Hz, 88200 frames with a loop from 22050 to 66150 give
            // 0, 0.5, 1.5, 2. Without a loop they are 0, 0, 2, 2, so markers 1 and 2 span the
            // whole sound.
            const double dRate = pSample->samplerate(), dEnd = pSample->numFrames() / dRate;
            const bool bLoop = pSample->getLoopEndSample() > 0;
            pZone->otherMarkers.set({ 0.0, bLoop ? pSample->getLoopStartSample() / dRate : 0.0,
                                      bLoop ? pSample->getLoopEndSample() / dRate : dEnd, dEnd },
                                    1, 2);
        } else {
            pZone->markers.repair();
            pZone->otherMarkers = pZone->markers;
            (pZone->morphMarkersCurrent ? pZone->otherMarkers : pZone->markers).reduceToKeyMarkers();
        }
    }
    // The flag was set by the source's mode, but the set in use has to follow whether the source
    // is really being morphed.
    if (pZone->morphMarkersCurrent != isSourceBeingMorphed(iSource, true))
        pZone->swapWarpMarkers();
}

static bool HasRecording(QuasarZone const& zone)
{
    QuasarZone::QsaFile const* pQsa = zone.getQsa();
    // A file with no spectral frames and at most one partial counts as no recording.
    return pQsa ? pQsa->spectralData->getNumFrames() > 0 || pQsa->additiveData->numPartials > 1
                : zone.getSample() != nullptr;
}

void QuasarPreset::updateMorphingWarpMarkers(bool& bAnyMorphing)
{
    const std::lock_guard edit(m_EditMutex);
    std::unique_lock audio(m_Mutex, std::defer_lock); // only if there is something to do
    bAnyMorphing = false;
    for (int s = 0; s < kQuasarSources; ++s) {
        const bool bMorphed = isSourceBeingMorphed(s, true);
        bAnyMorphing |= bMorphed;
        forEachZone(*this, s, [&](QuasarZone& zone) {
            if (zone.morphMarkersCurrent == bMorphed)
                return;
            // Locked at the first zone that needs a swap and then held to the end of the method,
            // so a call that changes nothing never takes the audio mutex.
            if (!audio)
                audio.lock();
            zone.swapWarpMarkers();
        });
    }
    if (!bAnyMorphing)
        return;
    // A zone may have got another recording since the last morph, with another number of markers. If only zones
    // without a recording, as oscillators have, lack markers, they get them behind the loop, where this doesn't change
    // the sound of the others.
    int iFewest = std::numeric_limits<int>::max(), iMost = 0, iFewestRecorded = iFewest;
    ForMorphedZones(*this, [&](QuasarZone const& zone) {
        const int iCount = zone.markers.times.getNumPoints();
        iFewest = std::min(iFewest, iCount);
        iMost = std::max(iMost, iCount);
        if (HasRecording(zone))
            iFewestRecorded = std::min(iFewestRecorded, iCount);
    });
    if (iFewest == iMost)
        return;
    const EditLock lock(*this);
    // If no zone has a recording, iFewestRecorded is still the largest int, so this is skipped.
    // With 6 markers in each recorded zone and 4 in an oscillator's, it is skipped too, and the
    // loop at the end adds the rest.
    if (iFewestRecorded < iMost)
        equaliseZoneWarpMarkers(findSourceWithZones(), 0);
    fixAllLoopMarkers(); // as when the song is opened again
    // Counted again, as the two calls above may have added markers.
    ForMorphedZones(*this, [&](QuasarZone const& zone) { iMost = std::max(iMost, zone.markers.times.getNumPoints()); });
    ForMorphedZones(*this, [&](QuasarZone& zone) {
        while (zone.markers.times.getNumPoints() < iMost)
            zone.markers.insertAt(zone.markers.times.getNumPoints(), zone.markers.times.maxX());
    });
}

void QuasarPreset::resetMorphingWarpMarkers()
{
    const EditLock lock(*this);
    // This copies and doesn't swap, so otherMarkers stay as they are and the reset can be
    // repeated.
    ForMorphedZones(*this, [](QuasarZone& zone) { zone.markers = zone.otherMarkers; });
}

// Fitting markers to the sound

void QuasarPreset::updateZoneEndPoint(int iSource, int iZone, bool bFullLoop, bool bFitMarkers, bool bFromZero)
{
    const EditLock lock(*this);
    QuasarZone* pZone = findZone(*this, iSource, iZone);
    if (!pZone)
        return;
    ZoneMarkers& markers = pZone->markers;
    WarpPoints& times = markers.times;
    const double dEnd = getSoundDuration(iSource, iZone);
    if (bFitMarkers) {
        if (bFromZero && times.minX() > 0.0)
            addZoneWarpMarker(iSource, iZone, 0.0);
        // A last marker less than 0.01 before the end is near enough and stays. With an end of
        // 4.0, 3.5 gets a new marker at 4.0, 3.995 is left alone and 4.2 is pulled back to 4.0.
        // addZoneWarpMarker also gives the other zones of this kind a marker.
        if (times.maxX() < dEnd - 0.01)
            addZoneWarpMarker(iSource, iZone, dEnd);
        else
            for (int i = 0; i < times.getNumPoints(); ++i)
                if (times.getX(i) > dEnd)
                    times.setX(i, dEnd);
    } else
        times.setX(times.getNumPoints() - 1, dEnd);
    if (bFromZero && times.minX() != 0.0)
        times.setX(0, 0.0);
    if (bFullLoop) {
        // The loop indices are limited first, as the two loops below use them as bounds. Of six
        // markers with a loop from 1 to 4, marker 1 goes to 0 and marker 4 to the end, so the loop
        // covers the whole sound.
        markers.limitLoop();
        for (int i = 1; i <= markers.loopStart; ++i)
            times.setX(i, 0.0);
        for (int i = times.getNumPoints() - 2; i >= markers.loopEnd; --i)
            times.setX(i, dEnd);
    }
}

int QuasarPreset::findSourceWithZones()
{
    const std::lock_guard edit(m_EditMutex);
    for (int s = 0; s < kQuasarSources; ++s)
        if (isSourceBeingMorphed(s, true) && !sourceZones[s].empty())
            return s;
    return -1;
}

// All morphed zones loop between the same two markers
void QuasarPreset::fixAllLoopMarkers()
{
    const EditLock lock(*this);
    const int iSource = findSourceWithZones();
    if (iSource < 0)
        return;
    ZoneMarkers& first = findZone(*this, iSource, 0)->markers;
    first.limitLoop();
    int iMinStart = first.loopStart, iMaxStart = iMinStart, iMinEnd = first.loopEnd, iMaxEnd = iMinEnd;
    ForMorphedZones(*this, [&](QuasarZone& zone) {
        zone.markers.limitLoop();
        iMinStart = std::min(iMinStart, zone.markers.loopStart);
        iMaxStart = std::max(iMaxStart, zone.markers.loopStart);
        iMinEnd = std::min(iMinEnd, zone.markers.loopEnd);
        iMaxEnd = std::max(iMaxEnd, zone.markers.loopEnd);
    });
    if (iMinStart == iMaxStart && iMinEnd == iMaxEnd)
        return;
    // Each zone gets iAtStart copies of its loop start and iAtEnd copies of its loop end, so equal
    // counts stay equal. Loops 1 to 2 and 2 to 3 give iStart 2, iAtStart 1, iEnd 3 and iAtEnd 1.
    const int iStart = std::max(iMaxStart, 1), iAtStart = iStart - iMinStart, iEnd = std::max(iMaxEnd, 1);
    // If the lowest loop end is the last marker, one more copy leaves a marker behind the loop.
    const int iAtEnd = iEnd - iMinEnd + (iMinEnd == first.times.getNumPoints() - 1);
    ForMorphedZones(*this, [&](QuasarZone& zone) {
        ZoneMarkers& markers = zone.markers;
        // Both times are read before the insertions shift the indices.
        const double dStart = markers.timeOf(markers.loopStart), dEnd = markers.timeOf(markers.loopEnd);
        for (int i = 0; i < iAtStart; ++i)
            markers.times.insertEvenIfExists(dStart);
        for (int i = 0; i < iAtEnd; ++i)
            markers.times.insertEvenIfExists(dEnd);
        // The common indices fall on one of the copies in each zone, so no loop changes its times.
        // In the example, 0, 1, 5, 6 with loop 1 to 2 becomes 0, 1, 1, 5, 5, 6 with loop 2 to 4,
        // still from 1 to 5.
        markers.loopStart = iStart;
        markers.loopEnd = iAtStart + iEnd;
    });
}

} // namespace QuasarSharedLib2
