// Groups of zones, and the conditions under which they start
#include "quasar/audio/zones/KAZoneGroup.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/zones/QuasarZone.h"
#include <algorithm>

namespace QuasarSharedLib2 {

// Keeps a list of groups for each source, assigns them to zones and edits the start conditions
// they hold. Zones and lists share ownership of a group, so one taken out of a list lives on until
// its last holder lets go. m_GroupMutex covers the lists, m_EditMutex the zones, and m_Mutex is
// added just for the writes. Where several are taken one by one, the order is group, edit,
// m_Mutex, and new code must keep it to avoid a deadlock. Methods call each other with the first
// two held, so those must be recursive.
void QuasarPreset::replaceGroup(KAZone& zone, std::shared_ptr<KAZoneGroup> pGroup)
{
    const std::lock_guard lock(m_Mutex);
    zone.group.swap(pGroup); // the old group is freed after the mutex is released
}

// The caller must hold m_GroupMutex already. m_Mutex is needed as well, as push_back may move the
// whole list to other memory.
void QuasarPreset::appendGroup(int iSource, std::shared_ptr<KAZoneGroup> const& pGroup)
{
    const std::lock_guard lock(m_Mutex);
    sourceGroups[iSource].push_back(pGroup);
}

int QuasarPreset::getNumGroups(int iSource) const
{
    const std::lock_guard group(m_GroupMutex);
    return int(sourceGroups[iSource].size());
}

std::shared_ptr<KAZoneGroup> QuasarPreset::getGroup(int iSource, int iGroup) const
{
    const std::lock_guard group(m_GroupMutex);
    auto const& vGroups = sourceGroups[iSource];
    // The cast turns a negative index into a huge one, so a single comparison rejects -1 as well
    // as an index past the end.
    return size_t(iGroup) < vGroups.size() ? vGroups[size_t(iGroup)] : nullptr;
}

// Groups are compared by identity, so another group with the same settings isn't found and gives
// -1.
int QuasarPreset::getGroupIndex(int iSource, std::shared_ptr<KAZoneGroup> const& pGroup) const
{
    const std::lock_guard group(m_GroupMutex);
    auto const& vGroups = sourceGroups[iSource];
    const auto it = std::find(vGroups.begin(), vGroups.end(), pGroup);
    return it == vGroups.end() ? -1 : int(it - vGroups.begin());
}

int QuasarPreset::getZoneGroupIndex(int iSource, std::shared_ptr<KAZoneGroup> const& pGroup) const
{
    return getGroupIndex(iSource, pGroup);
}

int QuasarPreset::getZoneGroupIndex(int iSource, int iZone) const
{
    const std::lock_guard group(m_GroupMutex);
    const std::lock_guard edit(m_EditMutex);
    QuasarZone const* pZone = findZone(*this, iSource, iZone);
    return pZone && pZone->group ? getGroupIndex(iSource, pZone->group) : -1;
}

// An index that names no group, such as -1, leaves the zone without a group.
void QuasarPreset::setZoneGroupIndex(int iSource, int iZone, int iGroup)
{
    const std::lock_guard group(m_GroupMutex);
    const std::lock_guard edit(m_EditMutex);
    if (QuasarZone* pZone = findZone(*this, iSource, iZone))
        replaceGroup(*pZone, getGroup(iSource, iGroup));
}

void QuasarPreset::setZoneGroup(int iSource, int iZone, std::shared_ptr<KAZoneGroup> const& pGroup)
{
    const std::lock_guard group(m_GroupMutex);
    const std::lock_guard edit(m_EditMutex);
    // A group that isn't listed yet joins the source's list, even if the zone turns out not to
    // exist. A null group is never listed and just takes the zone's group away.
    if (pGroup && getGroupIndex(iSource, pGroup) < 0)
        appendGroup(iSource, pGroup);
    if (QuasarZone* pZone = findZone(*this, iSource, iZone))
        replaceGroup(*pZone, pGroup);
}

// Unlike setZoneGroup, this doesn't look whether the group is in the list already.
std::shared_ptr<KAZoneGroup> QuasarPreset::addGroup(int iSource, std::shared_ptr<KAZoneGroup> const& pGroup)
{
    const std::lock_guard group(m_GroupMutex);
    appendGroup(iSource, pGroup);
    return pGroup;
}

std::shared_ptr<KAZoneGroup> QuasarPreset::getDefaultGroup(int iSource)
{
    const std::lock_guard group(m_GroupMutex);
    // Only a group without any special setting will do. The number of starts is tested before
    // getStart(0), so a group without starts isn't asked for one.
    for (auto const& pGroup : sourceGroups[iSource])
        if (pGroup->m_eTrigger == kTriggerNoteStart && pGroup->m_fFadeTime == 0.0f && pGroup->m_iPolyphony == 0 &&
            pGroup->getNumStarts() == 1 && pGroup->getStart(0)->getType() == kStartAlways)
            return pGroup;
    return addGroup(iSource, std::make_shared<KAZoneGroup>(iSource));
}

std::shared_ptr<KAZoneGroup> QuasarPreset::createNewGroup(int iSource, KAZoneTrigger eTrigger, int iRoundRobin,
                                                          int iKeyswitch)
{
    return addGroup(iSource, std::make_shared<KAZoneGroup>(iSource, eTrigger, iRoundRobin, iKeyswitch,
                                                           roundRobinManagers[iSource], keyswitchManagers[iSource]));
}

std::shared_ptr<KAZoneGroup> QuasarPreset::getGroupMatching(int iSource, KAZoneTrigger eTrigger, int iRoundRobin,
                                                            int iKeyswitch)
{
    // Held over search and creation, so two threads can't both miss a group and add it twice.
    const std::lock_guard group(m_GroupMutex);
    if (eTrigger == kTriggerNoteStart && iRoundRobin == -1 && iKeyswitch == -1)
        return getDefaultGroup(iSource);
    for (auto const& pGroup : sourceGroups[iSource])
        if (pGroup->matchesOnly(eTrigger, iRoundRobin, iKeyswitch))
            return pGroup;
    return createNewGroup(iSource, eTrigger, iRoundRobin, iKeyswitch);
}

void QuasarPreset::removeGroup(int iSource, int iGroup)
{
    // Declared before the lock, so the last reference is dropped after the lock is released.
    const std::shared_ptr<KAZoneGroup> pGroup = getGroup(iSource, iGroup); // freed last
    const FullLock lock(*this);
    // The list may have changed between the first look and the lock, so the index is only trusted
    // if it still names the same group.
    if (!pGroup || getGroup(iSource, iGroup) != pGroup)
        return;
    sourceGroups[iSource].erase(sourceGroups[iSource].begin() + iGroup);
    // The zones of all sources are searched, so none of them keeps the removed group.
    for (int s = 0; s < kQuasarSources; ++s)
        forEachZone(*this, s, [&](QuasarZone& zone) {
            if (zone.group == pGroup)
                zone.group.reset();
        });
}

void QuasarPreset::clearGroups(int iSource)
{
    std::vector<std::shared_ptr<KAZoneGroup>> vListed, vOfZones; // freed last
    const std::lock_guard group(m_GroupMutex);
    const std::lock_guard edit(m_EditMutex);
    // Reserved before m_Mutex is taken, so that push_back needn't allocate memory while it is
    // held.
    vOfZones.reserve(sourceZones[iSource].size());
    const std::lock_guard lock(m_Mutex);
    vListed.swap(sourceGroups[iSource]);
    // Moving the pointers out leaves the zones without a group, and the groups are released only
    // when both vectors go, after the three locks.
    forEachZone(*this, iSource, [&](QuasarZone& zone) { vOfZones.push_back(std::move(zone.group)); });
}

void QuasarPreset::clearZones(int iSource, std::shared_ptr<KAZoneGroup> const& pGroup, bool bWholePreset)
{
    const std::lock_guard edit(m_EditMutex);
    // This puts the removed zones into deletedZones, so that list has to be emptied afterwards and
    // not before.
    setNumZones(iSource, 1, false);
    {
        const std::lock_guard lock(m_Mutex);
        deletedZones[iSource].clear(); // another sound comes, and sounding notes go on with its zones
    }
    currentZones[iSource] = 0;
    clearZone(iSource, 0, pGroup, bWholePreset);
}

// Calls f(KAZoneStartKeyswitch const&) for each key switch, until it answers true
template <class F> static bool AnyKeyswitch(std::vector<std::shared_ptr<KAZoneGroup>> const& vGroups, F&& f)
{
    for (auto const& pGroup : vGroups)
        for (int i = 0; i < pGroup->getNumStarts(); ++i) {
            const auto pStart = pGroup->getStart(i);
            // The type is tested first, as the cast is valid only for a key switch.
            if (pStart->getType() == kStartKeyswitch && f(static_cast<KAZoneStartKeyswitch const&>(*pStart)))
                return true;
        }
    return false;
}

bool QuasarPreset::hasIntKeyswitches(int iSource) const
{
    const std::lock_guard group(m_GroupMutex);
    return AnyKeyswitch(sourceGroups[iSource], [](KAZoneStartKeyswitch const& start) {
        // Only the start of the range is looked at, and ranges from kFirstNoteKeyswitch on are
        // left to getMIDIKeyswitches.
        return start.m_iFrom >= kFirstSourceKeyswitch && start.m_iFrom < kFirstNoteKeyswitch;
    });
}

void QuasarPreset::getMIDIKeyswitches(int iSource, std::vector<int>& vNotes)
{
    const std::lock_guard group(m_GroupMutex);
    AnyKeyswitch(sourceGroups[iSource], [&](KAZoneStartKeyswitch const& start) {
        // A range that sticks out at either end is skipped as a whole. One from
        // kFirstNoteKeyswitch + 36 to + 38 adds 36, 37 and 38, or just 36 and 38 if 37 is there
        // already. Notes the caller had in vNotes stay and are sorted in.
        if (start.m_iFrom >= kFirstNoteKeyswitch && start.m_iTo <= kLastNoteKeyswitch)
            for (int i = start.m_iFrom - kFirstNoteKeyswitch; i <= start.m_iTo - kFirstNoteKeyswitch; ++i)
                if (std::find(vNotes.begin(), vNotes.end(), i) == vNotes.end())
                    vNotes.push_back(i);
        // False keeps AnyKeyswitch going through all the key switches.
        return false;
    });
    std::sort(vNotes.begin(), vNotes.end());
}

// One start condition of each kind for a zone. They are kept in the zone's group, so they hold for all of its zones.

template <class T, class Make, class Set>
static void SetStart(QuasarPreset& preset, int iSource, int iZone, int iKind, Make&& make, Set&& set)
{
    const std::lock_guard group(preset.m_GroupMutex);
    const std::lock_guard edit(preset.m_EditMutex);
    QuasarZone const* pZone = findZone(preset, iSource, iZone);
    // The copy keeps the group alive until the end, whatever happens to the zone.
    const std::shared_ptr<KAZoneGroup> pGroup = pZone ? pZone->group : nullptr;
    if (!pGroup)
        return;
    std::shared_ptr<KAZoneStartInterface> pAlways;
    for (int i = 0; i < pGroup->getNumStarts(); ++i) {
        const auto pStart = pGroup->getStart(i);
        if (pStart->getType() == iKind) {
            const std::lock_guard lock(preset.m_Mutex);
            // Only the first condition of this kind is changed, and nothing is added then.
            return set(static_cast<T&>(*pStart));
        }
        if (!pAlways && pStart->getType() == kStartAlways)
            pAlways = pStart;
    }
    // Made before m_Mutex is taken, so the allocation doesn't hold up others waiting for it.
    const std::shared_ptr<KAZoneStartInterface> pNew = make();
    const std::lock_guard lock(preset.m_Mutex); // both steps at once
    if (pAlways) {
        // The new condition takes the place of the one that always holds, and that one is then
        // added again at the end.
        pGroup->replaceStart(pAlways, pNew);
        pGroup->addStart(pAlways, kStartAnd);
    } else
        pGroup->addStart(pNew, kStartAnd);
}

void QuasarPreset::setZoneSeqPosition(int iSource, int iZone, int iPosition)
{
    // The first function makes the condition if the group has none of this kind, the second
    // changes the one it has.
    SetStart<KAZoneStartRoundRobin>(
        *this, iSource, iZone, kStartRoundRobin,
        [&] { return std::make_shared<KAZoneStartRoundRobin>(roundRobinManagers[iSource], iPosition); },
        [&](KAZoneStartRoundRobin& start) { start.setPosition(iPosition); });
}

void QuasarPreset::setZoneSwitchLast(int iSource, int iZone, int iNote)
{
    // getMIDIKeyswitches takes the same offset off again, so note 24 comes back as 24.
    const int iKeyswitch = iNote + kFirstNoteKeyswitch;
    SetStart<KAZoneStartKeyswitch>(
        *this, iSource, iZone, kStartKeyswitch,
        [&] { return std::make_shared<KAZoneStartKeyswitch>(keyswitchManagers[iSource], iKeyswitch, iKeyswitch); },
        [&](KAZoneStartKeyswitch& start) { start.m_iFrom = start.m_iTo = iKeyswitch; });
}

void QuasarPreset::setZoneController(int iSource, int iZone, KAZoneStartControllerID eController, float fFrom,
                                     float fTo)
{
    SetStart<KAZoneStartController>(
        *this, iSource, iZone, kStartController,
        [&] { return std::make_shared<KAZoneStartController>(controllerManagers[iSource], eController, fFrom, fTo); },
        [&](KAZoneStartController& start) {
            // The controller is replaced along with its range, so a second call with another
            // controller doesn't add a condition but takes over the first one.
            start.m_eController = eController;
            start.m_fFrom = fFrom;
            start.m_fTo = fTo;
        });
}

} // namespace QuasarSharedLib2
