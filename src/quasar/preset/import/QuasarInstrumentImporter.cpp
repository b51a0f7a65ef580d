/*
 * Turns an instrument of the host's sampler into zones and groups. analyse() gets regions and
 * groups from InstrumentLoader, thins them out if they must fit into one group, loads their files
 * into heldSamples and hands over to analyseSources(). The base class asks shouldImportRegion()
 * what to cut from the files, and later applyResultsToSource() gives the new zones their ranges,
 * tuning, crossfades and groups. Regions, results and zones share one index, so regions mustn't
 * change once analyseSources() has been called.
 */
#include "quasar/preset/import/QuasarInstrumentImporter.h"
#include "quasar/audio/zones/KAZoneGroup.h"
#include "quasar/audio/zones/ZoneStartManagers.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/zones/QuasarZone.h"
#include <algorithm>
#include <cmath>
#include <map>

namespace QuasarSharedLib2 {

QuasarInstrumentImporter::QuasarInstrumentImporter(QuasarPreset& presetGiven, QuasarJob const& jobGiven,
                                                   std::string const& sInstrument, Settings settings, ImportSize eSize,
                                                   int iKeyswitch)
    : QuasarImportManager(presetGiven, jobGiven,
                          [&] {
                              // Changes the importer's own copy of the settings before the base
                              // class reads it. The instrument becomes the only entry of files,
                              // which is why analyse() finds it at files[0].
                              settings.files = { sInstrument };
                              settings.firstZone = -1;
                              // Makes loadRegion() use the bounds and the loop of a region even if
                              // its file isn't among heldSamples.
                              settings.flags |= kImportUsesLoopRange;
                              return settings;
                          }()),
      importSize(eSize), keyswitch(iKeyswitch)
{}

QuasarImportError QuasarInstrumentImporter::analyse()
{
    InstrumentLoader loader(this);
    preset.m_bImportAsksHost = true;
    const bool bLoaded = loader.load(*preset.getShellInterface(), files[0], importSize == kSizeUnlimited);
    // Reset before the result is looked at, so that the flag doesn't stay set when loading fails.
    preset.m_bImportAsksHost = false;
    if (!bLoaded) {
        addIssue("The Corvex instrument " + files[0] + " cannot be read by Quasar");
        return kImportUnreadable;
    }
    loader.process(regions, groups, keyswitch, true, importSize, !hasFlag(kImportAppends));
    if (targetGroup != -1 || hasFlag(kImportNewGroup))
        keepWhatStartsAlike();
    // Checked after the regions were thinned out, since that may leave none.
    if (regions.empty())
        return kImportFailed;
    return holdSamples() ? analyseSources(int(regions.size())) : kImportCancelled;
}

// Loads each file once, since many regions may be cut from it. False: cancelled.
bool QuasarInstrumentImporter::holdSamples()
{
    // These point into regions, which therefore must stay as it is until the loop has ended.
    std::vector<std::string const*> vPaths;
    for (InstrRegion const& r : regions)
        vPaths.push_back(&r.path);
    const auto less = [](auto const* a, auto const* b) { return *a < *b; };
    // Brings equal paths together, so that a look at the one before is enough to skip repeats: A,
    // B, A becomes A, A, B and loads two files.
    std::sort(vPaths.begin(), vPaths.end(), less);
    for (size_t i = 0; i < vPaths.size(); ++i) {
        if (i > 0 && *vPaths[i] == *vPaths[i - 1])
            continue;
        if (job.isCancelled())
            return false;
        // If a file doesn't get into heldSamples, loadRegion() tries its path again for each
        // region that needs it.
        assetManager->getMultiSampleAsset(*vPaths[i], heldSamples);
    }
    return true;
}

QuasarImportError QuasarInstrumentImporter::analyseForSource(int iSource, int iCount)
{
    return analyseRegions(iSource, iCount);
}

// For an import into a single group, which has only one set of start conditions: keeps the first of the regions that
// take turns, and none that need a key switch. The others get no zones, because a note can only start a few zones, and
// silent ones would take their places.
void QuasarInstrumentImporter::keepWhatStartsAlike()
{
    // The test below needs the complete list, while erase_if is already moving the elements of
    // regions.
    const InstrRegions all = regions;
    std::erase_if(regions, [&](InstrRegion const& r) {
        // If the loader gives 1 as the first position for a key and velocity range, the region at
        // 1 stays and the one at 2 goes. A region without a position stays unless it needs a key
        // switch.
        return r.hasKeyswitch || (r.seqPositionSet && r.seqPosition != InstrumentLoader::getFirstSeqPosition(
                                                                           all, r.lokey, r.hikey, r.lovel, r.hivel));
    });
}

bool QuasarInstrumentImporter::shouldImportRegion(int, int iRegion, ImportRegion& region) const
{
    // The answer doesn't depend on the source, so results copied from one source to another fit.
    InstrRegion const& r = regions[size_t(iRegion)];
    region.path = r.path;
    region.samples = { r.sampleStart, r.sampleEnd };
    region.loop = { r.loopStart, r.loopEnd };
    region.rootKey = r.rootKey;
    return true;
}

std::shared_ptr<KAZoneGroup> QuasarInstrumentImporter::plainGroup(int iSource) const
{
    // The wish for a new group goes before targetGroup. A target that doesn't exist falls back to
    // the default group.
    if (hasFlag(kImportNewGroup)) {
        const auto pGroup = preset.addGroup(iSource, std::make_shared<KAZoneGroup>(iSource));
        pGroup->m_sName = "Group " + std::to_string(preset.getNumGroups(iSource));
        return pGroup;
    }
    const auto pTarget = targetGroup == -1 ? nullptr : preset.getGroup(iSource, targetGroup);
    return pTarget ? pTarget : preset.getDefaultGroup(iSource);
}

std::shared_ptr<KAZoneGroup> QuasarInstrumentImporter::newGroup(int iSource, InstrRegion const& group) const
{
    const int iKeyswitch = group.hasKeyswitch ? group.keyswitch : -1;
    std::shared_ptr<KAZoneGroup> pGroup;
    if (group.seqPositionSet) {
        // Of the groups that the source has already
        int iMost = preset.roundRobinManagers[iSource]->getMaxRoundRobinPosition();
        // The longest round sets the length, so that shorter ones are repeated until they fill it.
        for (InstrRegion const& r : regions)
            iMost = std::max(iMost, r.seqPositionSet ? r.seqPosition : 0);
        std::vector<int> vTurns = { group.seqPosition };
        // With position 2, a count of 3 and 7 as the highest position, the group plays at turns 2
        // and 5, as 8 would be beyond the end. The count has to be at least 1 for the loop to end.
        while (vTurns.back() + group.seqCount <= iMost)
            vTurns.push_back(vTurns.back() + group.seqCount);
        pGroup = newGroupForTurns(iSource, KAZoneTrigger(group.trigger), vTurns);
        // Joined with kStartAnd, so the key switch has to be on as well as the turn being right.
        // Without turns createNewGroup() gets the key switch directly.
        if (const int i = iKeyswitch + kFirstNoteKeyswitch; iKeyswitch != -1)
            pGroup->addStart(std::make_shared<KAZoneStartKeyswitch>(preset.keyswitchManagers[iSource], i, i),
                             kStartAnd);
    } else
        pGroup = preset.createNewGroup(iSource, KAZoneTrigger(group.trigger), -1, iKeyswitch);
    pGroup->m_sName = group.name;
    if (group.hasController) { // half-way between two values, since the upper bound isn't part of the range
        // A range from 64 to 100 becomes 63.5 / 127 = 0.5 to 100.5 / 127 = 0.79. The clamp matters
        // at the ends, where 0 would give a negative bound and 127 one above 1.
        const auto bound = [](float fValue) { return std::clamp(fValue / 127.0f, 0.0f, 1.0f); };
        pGroup->addStart(std::make_shared<KAZoneStartController>(
                             preset.controllerManagers[iSource],
                             KAZoneStartControllerID(group.controller + kFirstMidiController),
                             bound(float(group.controllerLo) - 0.5f), bound(float(group.controllerHi) + 0.5f)),
                         kStartAnd);
    }
    return pGroup;
}

void QuasarInstrumentImporter::applyResultsToSource(int iSource)
{
    constexpr float kLoudest = 3.981072f; // 12 dB
    // Collects the groups by their index for this source, so regions with the same index share
    // one. A group is only made when a zone needs it; index -1 stands for the plain group, which
    // is also fetched just once.
    std::map<int, std::shared_ptr<KAZoneGroup>> newGroups;
    bool bStereo = false;
    for (size_t i = 0; i < results[iSource].size(); ++i) {
        AnalysisResults const& result = results[iSource][i];
        InstrRegion const& r = regions[i];
        // An empty path shows that this region was never analysed.
        if (result.path.empty())
            continue;
        QuasarZone& zone = *zones[iSource][i];
        // A missing sample is null, so whatever reads it has to stay inside this block. The zone
        // still gets its keys, tuning and group below.
        if (!result.missing) {
            if (result.sample->getType() == kAssetSegment) {
                zone.sampleOffset = unsigned(r.sampleStart);
                // The sample may end earlier
                zone.sampleEnd = zone.sampleOffset + result.sample->getSample()->numFrames();
            }
            // The crossfade is turned from frames into seconds and can't be longer than the loop:
            // 4410 frames at 44100 Hz are 0.1 s, but a loop of 0.05 s cuts that to 0.05. Without a
            // loop the smaller value is 0 and the crossfade isn't switched on.
            const auto fLoop = float(result.markers.m_dLoopEnd - result.markers.m_dLoopStart);
            const float fFade = float(r.loopCrossfade) / result.sample->getSample()->getSampleRate();
            if (std::min(fFade, fLoop) > 0.0f) {
                zone.loopCrossfade = std::min(fFade, fLoop);
                zone.loopCrossfadeOn = true;
            }
        }
        // With -2 the zone keeps the loop mode that it has already.
        if (r.loopMode != -2)
            zone.loopMode = r.loopMode;
        zone.loKey = std::clamp(r.lokey, 0, 127);
        zone.hiKey = std::clamp(r.hikey, 0, 127);
        zone.loVel = std::clamp(r.lovel, 0, 127);
        zone.hiVel = std::clamp(r.hivel, 0, 127);
        zone.fadeMode = 1;
        // The zone's volume is the cube root of the gain, relative to the loudest one: 12 dB give
        // 1, and 0 dB give about 0.63.
        zone.volume = std::cbrt(std::pow(10.0f, r.volume / 20.0f) / kLoudest);
        // These three have their neutral value at 0.5. A fine tune of 50 gives 0.75, a coarse tune
        // of 12 gives 0.625, and a pan of -100 gives 0.
        zone.fineTune = r.fineTune * 0.005f + 0.5f;
        zone.coarseTune = r.coarseTune / 96.0f + 0.5f;
        zone.pan = r.pan * 0.005f + 0.5f;

        std::shared_ptr<KAZoneGroup>& pGroup = newGroups[r.groupIndex];
        if (!pGroup)
            pGroup = r.groupIndex == -1 ? plainGroup(iSource) : newGroup(iSource, groups[size_t(r.groupIndex)]);
        zone.group = pGroup;
        bStereo |= r.stereo || r.pan != 0.0f;
    }
    preset.setParamString(kAFile + iSource, files[0], false, kSourceLibrary);
    // When zones join an existing sound, stereo may be switched on but not off, since the zones
    // that were there before may need it.
    if (bStereo || !addsToSound[iSource])
        preset.setParamInt(kAStereo + iSource, bStereo, true, kSourceLibrary);
    // The three switches below are only turned off for a new sound; one that is added to keeps its
    // own.
    if (addsToSound[iSource])
        return;
    for (QuasarParamID eSwitch : { kAF1On, kAF2On, kAF3On })
        preset.setParamInt(eSwitch + iSource, 0, true, kSourceLibrary);
}

} // namespace QuasarSharedLib2
