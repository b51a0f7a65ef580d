// The zones of a source
#include "platform/Paths.h"
#include "quasar/ShellInterface.h"
#include "quasar/content/QuasarSystemFeatures.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/text/AnalysisFilenames.h"
#include "quasar/preset/zones/QuasarZone.h"
#include <algorithm>

namespace QuasarSharedLib2 {

// Changes the list of zones of a source and gives access to names, loops and other values of
// single zones. A change of the list is prepared in a separate vector under m_EditMutex and then
// swapped in here, so m_Mutex is held only briefly. The swap hands the old list back to the
// caller, who declares its vector before the locks so that zones are freed after them. Removed
// zones are noted in deletedZones first. Since a new zone may have another number of markers, most
// changes end with equaliseZoneWarpMarkers.
void QuasarPreset::replaceZones(int iSource, std::vector<std::shared_ptr<KAZone>>& vZones)
{
    const std::lock_guard lock(m_Mutex);
    vZones.swap(sourceZones[iSource]);
    numZones[iSource] = int(sourceZones[iSource].size());
    if (currentZones[iSource] >= numZones[iSource])
        currentZones[iSource] = 0;
}

// Call it before the zones leave the list
void QuasarPreset::keepForNotes(int iSource, std::span<std::shared_ptr<KAZone> const> zones)
{
    const std::lock_guard lock(m_Mutex);
    // The entries don't keep their zones alive, so those of zones that are gone are dropped here,
    // or the list would grow with each deletion.
    std::erase_if(deletedZones[iSource], [](auto const& p) { return p.expired(); });
    deletedZones[iSource].insert(deletedZones[iSource].end(), zones.begin(), zones.end());
}

void QuasarPreset::setNumZones(int iSource, int iCount, bool bEqualise)
{
    std::vector<std::shared_ptr<KAZone>> vZones; // the old zones are freed last
    const std::lock_guard edit(m_EditMutex);
    auto const& vOld = sourceZones[iSource];
    // A negative count is taken as zero.
    const size_t uCount = size_t(std::max(iCount, 0));
    if (uCount != vOld.size()) {
        // Zones are cut off at the end. Going from 5 to 3 notes zones 3 and 4, while the list
        // still owns them.
        if (uCount < vOld.size())
            keepForNotes(iSource, std::span(vOld).subspan(uCount));
        vZones.reserve(uCount);
        vZones.assign(vOld.begin(), vOld.begin() + long(std::min(uCount, vOld.size())));
        while (vZones.size() < uCount)
            vZones.push_back(std::make_shared<QuasarZone>(*this, iSource));
        replaceZones(iSource, vZones);
    }
    // This also runs if the count was right already. If source 0 has no zone, the first one found
    // leads.
    if (uCount && bEqualise)
        equaliseZoneWarpMarkers(0, 0);
}

void QuasarPreset::ensureAtLeastOneZone(int iSource)
{
    const std::lock_guard edit(m_EditMutex);
    if (!sourceZones[iSource].empty())
        return;
    // Equalising is put off to the next step, where the new zone's own source leads, and is left
    // out while broadcasts are suppressed.
    setNumZones(iSource, 1, false);
    if (!getShellInterface()->isValueBroadcastSuppressed())
        equaliseZoneWarpMarkers(iSource, 0);
}

void QuasarPreset::clearZone(int iSource, int iZone, std::shared_ptr<KAZoneGroup> const& pGroup, bool bWholePreset)
{
    const std::lock_guard edit(m_EditMutex);
    if (QuasarZone* pZone = findZone(*this, iSource, iZone))
        pZone->clear(bWholePreset, pGroup, iSource, iZone, !getShellInterface()->isValueBroadcastSuppressed());
}

void QuasarPreset::deleteZone(int iSource, int iZone)
{
    std::vector<std::shared_ptr<KAZone>> vZones;
    const std::lock_guard edit(m_EditMutex);
    if (findZone(*this, iSource, iZone)) {
        // Works on a copy, so the list in use stays whole until the swap, and the old list keeps
        // the deleted zone alive until the method returns.
        vZones = sourceZones[iSource];
        keepForNotes(iSource, { &vZones[size_t(iZone)], 1 });
        vZones.erase(vZones.begin() + iZone);
        const bool bLast = vZones.empty();
        // The substitute goes in before the swap, so the list is never seen empty in between.
        if (bLast)
            vZones.push_back(std::make_shared<QuasarZone>(*this, iSource));
        replaceZones(iSource, vZones);
        if (bLast && !getShellInterface()->isValueBroadcastSuppressed())
            equaliseZoneWarpMarkers(iSource, 0);
    }
    // replaceZones has done this if a zone was deleted. It is for the case that the index named no
    // zone, and so is the call below, which fills a list that was empty.
    if (currentZones[iSource] >= numZones[iSource])
        currentZones[iSource] = 0;
    ensureAtLeastOneZone(iSource);
}

// Inserts a copy of the zone before the first one whose root key isn't lower
void QuasarPreset::insertZone(KAZone const* pZone, int iGroup)
{
    std::vector<std::shared_ptr<KAZone>> vZones;
    const std::lock_guard group(m_GroupMutex);
    const std::lock_guard edit(m_EditMutex);
    const int iSource = SCur;
    // The cast requires that the zone passed in really is a QuasarZone.
    const auto pNew = std::make_shared<QuasarZone>(static_cast<QuasarZone const&>(*pZone));
    // If the index names no group, the copy keeps the group of its original.
    if (const auto pGroup = getGroup(iSource, iGroup))
        pNew->group = pGroup;
    vZones = sourceZones[iSource];
    // This keeps the list ordered by root key if it was before. With 48, 60, 72, a new 60 goes to
    // index 1, before the old 60, and an 80 goes to the end.
    const auto it = std::find_if(vZones.begin(), vZones.end(),
                                 [&](auto const& pOther) { return pOther->rootKey >= pNew->rootKey; });
    vZones.insert(it, pNew);
    replaceZones(iSource, vZones);
    equaliseZoneWarpMarkers(0, 0);
}

// The caller shares ownership, so the zone stays valid after the lock is released even if it is
// deleted from the list. If the current index names no zone, the result is null.
std::shared_ptr<QuasarZone> QuasarPreset::getCurrentZone()
{
    const std::lock_guard edit(m_EditMutex);
    const int iZone = currentZones[SCur];
    return findZone(*this, SCur, iZone) ? std::static_pointer_cast<QuasarZone>(sourceZones[SCur][size_t(iZone)])
                                        : nullptr;
}

// Names

std::string QuasarPreset::getZoneName(int iSource, int iZone)
{
    const std::lock_guard edit(m_EditMutex);
    QuasarZone const* pZone = findZone(*this, iSource, iZone);
    return pZone ? pZone->getName() : std::string();
}

// The name of the sound that is heard: the analog element's wave, unless another element plays the zone's sound
std::string QuasarPreset::getZoneDisplayName(int iSource, int iZone)
{
    const std::lock_guard edit(m_EditMutex);
    // The parameters of the sources follow each other, so adding the source to the ID of the first
    // gives its own.
    const auto isOn = [&](QuasarParamID id) { return getParamFloat(id + iSource, true) > 0.0f; };
    const std::string sName = getZoneName(iSource, iZone);
    const bool bAnalysis = (isOn(kAAdOn) && isOn(kAAdMode)) || isOn(kASpOn);
    if (sName == kEditorData && bAnalysis)
        return sName;
    const std::string sFile = getZoneAudioFilename(iSource, iZone), sExtension = VXPathUtils::filenameExtension(sFile);
    QuasarSystemFeatures const* pSystem = getShellInterface()->getSystemFeatures();
    // A name without an extension counts as a sample and, further down, as analysis data too.
    // Without the system features no other name counts as a sample.
    const bool bSample =
        sExtension.empty() ||
        (pSystem && VXPathUtils::isValidFilenameExtension(sExtension, pSystem->m_audioFileExtensions, false));
    // The zone's name is used only if an element that can play this type of file is on. A sound
    // file with the analysis elements on but kAGrOn off therefore shows the wave's name.
    if (!sName.empty() &&
        ((isOn(kAGrOn) && bSample) || (bAnalysis && (sExtension.empty() || isAnalysisFilename(sFile)))))
        return sName;
    return VXPathUtils::nameFromPath(getParamString(kAVAShpe + iSource, -1, true));
}

// Loops

int QuasarPreset::getZoneLoopStartIndex(int iSource, int iZone)
{
    QuasarZone const* pZone = findZone(*this, iSource, iZone);
    return pZone ? pZone->markers.loopStart : 0;
}

int QuasarPreset::getZoneLoopEndIndex(int iSource, int iZone)
{
    QuasarZone const* pZone = findZone(*this, iSource, iZone);
    return pZone ? pZone->markers.loopEnd : 0;
}

static void SetLoopIndex(QuasarPreset& preset, int iSource, int iZone, int ZoneMarkers::*pIndex, int iMarker)
{
    const QuasarPreset::EditLock lock(preset);
    // With four markers, 9 becomes 3 and -1 becomes 0. The inner max keeps the upper bound from
    // falling below 0 without markers, as clamp requires. Start and end aren't compared, so either
    // may be set past the other.
    if (QuasarZone* pZone = findZone(preset, iSource, iZone))
        pZone->markers.*pIndex = std::clamp(iMarker, 0, std::max(pZone->markers.times.getNumPoints() - 1, 0));
}

void QuasarPreset::setZoneLoopStartIndex(int iSource, int iZone, int iMarker)
{
    SetLoopIndex(*this, iSource, iZone, &ZoneMarkers::loopStart, iMarker);
}

void QuasarPreset::setZoneLoopEndIndex(int iSource, int iZone, int iMarker)
{
    SetLoopIndex(*this, iSource, iZone, &ZoneMarkers::loopEnd, iMarker);
}

template <class T> static void SetZoneValue(QuasarPreset& preset, int iSource, int iZone, T KAZone::*pMember, T value)
{
    const QuasarPreset::EditLock lock(preset);
    if (QuasarZone* pZone = findZone(preset, iSource, iZone))
        pZone->*pMember = value;
}

void QuasarPreset::setZoneLoopMode(int iSource, int iZone, LoopMode eMode)
{
    // The cast is needed because the template takes its type from both the member and the value,
    // and the two must agree.
    SetZoneValue(*this, iSource, iZone, &KAZone::loopMode, int(eMode));
}

void QuasarPreset::setZoneLoopXFade(int iSource, int iZone, float fLength)
{
    SetZoneValue(*this, iSource, iZone, &KAZone::loopCrossfade, fLength);
}

void QuasarPreset::setZoneLoopXFadeEnable(int iSource, int iZone, bool bOn)
{
    SetZoneValue(*this, iSource, iZone, &KAZone::loopCrossfadeOn, bOn);
}

// Returns -1 if the zones differ, so callers must not take the result for a LoopMode unchecked. A
// source without zones counts as continuous.
int QuasarPreset::getSourceLoopMode(int iSource) const
{
    auto const& vZones = sourceZones[iSource];
    if (vZones.empty())
        return kLoopContinuous;
    const int iMode = vZones[0]->loopMode;
    const bool bSame = std::all_of(vZones.begin(), vZones.end(), [&](auto const& p) { return p->loopMode == iMode; });
    return bSame ? iMode : -1;
}

void QuasarPreset::setSourceLoopMode(int iSource, LoopMode eMode)
{
    // One lock covers all the zones, so others who take it don't see a mixture of old and new
    // modes.
    const EditLock lock(*this);
    forEachZone(*this, iSource, [&](QuasarZone& zone) { zone.loopMode = eMode; });
}

} // namespace QuasarSharedLib2
