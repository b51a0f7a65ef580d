/*
 * Spreads a list of audio files over keys, velocities and round robin turns, and writes the
 * outcome into the zones of a preset. For each source, the analysis results are first sorted into
 * regionTable, by round robin group and then by key, or the table of another source is copied.
 * Only when that is done can applyResultsToSource walk the table, find or create a zone group for
 * each set of turns, and set the zones. A file's index links it all: it picks the path, the
 * analysis result and the zone.
 */
#include "quasar/preset/import/QuasarAudioFileImporter.h"
#include "quasar/audio/zones/KAZoneGroup.h"
#include "quasar/audio/zones/ZoneStartManagers.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/zones/QuasarZone.h"
#include <algorithm>

namespace QuasarSharedLib2 {

static constexpr int kFirstKey = 36, kMostFiles = 4999; // kMapSequential begins at kFirstKey

QuasarAudioFileImporter::QuasarAudioFileImporter(QuasarPreset& presetGiven, QuasarJob const& jobGiven,
                                                 Settings const& settings, ImpMapping eMapping)
    : QuasarImportManager(presetGiven, jobGiven,
                          [&] {
                              // The base class gets its settings before this constructor's body
                              // runs, so the flag has to be cleared in a copy here.
                              Settings own = settings;
                              own.flags &= ~unsigned(kImportUsesLoopRange);
                              return own;
                          }()),
      mapping(eMapping)
{}

QuasarImportError QuasarAudioFileImporter::analyse()
{
    // One key per file from 36 to 127 leaves room for 92 files; the limit keeps
    // initRegionsForSource from going beyond key 127.
    const int iMost = mapping == kMapSequential ? 128 - kFirstKey : kMostFiles;
    return analyseSources(std::min(int(files.size()), iMost));
}

QuasarImportError QuasarAudioFileImporter::analyseForSource(int iSource, int iCount)
{
    if (const QuasarImportError eError = analyseRegions(iSource, iCount); eError != kImportOK)
        return eError;
    // When copying, the table of the other source must already have been built.
    if (copyFromSource[iSource] == -1)
        initRegionsForSource(iSource, iCount);
    else
        regionTable[iSource] = regionTable[copyFromSource[iSource]];
    return kImportOK;
}

bool QuasarAudioFileImporter::shouldImportRegion(int iSource, int iRegion, ImportRegion& region) const
{
    region.path = files[size_t(iRegion)];
    region.rootKey = rootKeyOfZone(iSource, iRegion);
    return true;
}

void QuasarAudioFileImporter::initRegionsForSource(int iSource, int iCount)
{
    RegionTable& table = regionTable[iSource];
    for (int i = 0; i < iCount; ++i) {
        AnalysisResults const& r = results[iSource][size_t(i)];
        auto& keys = table[roundRobinGroups[size_t(i)]];
        // Each round robin group starts again at 36: files of groups 1, 2, 1, 2 get the keys 36,
        // 36, 37, 37. In the other mappings a file without a known root key goes to 60.
        const int iKey = mapping == kMapSequential ? (keys.empty() ? kFirstKey : keys.rbegin()->first + 1)
                         : r.rootKey == -1         ? 60
                                                   : std::clamp(r.rootKey, 0, 127);
        keys[iKey].push_back({ .loKey = iKey, .hiKey = iKey, .sortValue = r.peakLevel, .fileIndex = i });
    }
    if (mapping == kMapByPitch)
        mapRegionsByPitch(table);
}

void QuasarAudioFileImporter::mapRegionsByPitch(RegionTable& table)
{
    for (auto& [iGroup, keys] : table) {
        int iLowest = 0;
        for (auto& [iKey, vRegions] : keys) {
            std::stable_sort(vRegions.begin(), vRegions.end(),
                             [](auto const& a, auto const& b) { return a.sortValue < b.sortValue; });
            const int iCount = int(vRegions.size());
            for (int i = 0; i < iCount; ++i) {
                FileListRegion& region = vRegions[size_t(i)];
                // Three files on a key get 0 to 41, 42 to 84 and 85 to 127, the quietest first.
                // With more than 128 files some shares are empty, and the max keeps hiVel from
                // falling below loVel.
                region.loVel = i * 128 / iCount;
                region.hiVel = std::max((i + 1) * 128 / iCount - 1, region.loVel);
                // The map runs upwards, so iLowest is the key after the previous root: roots 48
                // and 60 get 0 to 48 and 49 to 127.
                region.loKey = iLowest;
                region.hiKey = iKey == keys.rbegin()->first ? 127 : iKey;
            }
            iLowest = iKey + 1;
        }
    }
}

std::vector<int> QuasarAudioFileImporter::turnsOf(int iSource, int iRoundRobin, int iKey, int iFirst) const
{
    // vTaken: turns at which a group has a recording on this key; vFree: the other turns
    std::vector<int> vTurns, vTaken, vFree;
    // The group must have a recording on iKey, or uPlace wouldn't point at its own turn. Turns of
    // groups without one are dealt out to those that have one, so no turn is silent on this key:
    // with groups 1 to 4, iFirst 1 and recordings in 1 and 3, group 1 gets turns 1 and 2, and
    // group 3 gets 3 and 4.
    size_t uPlace = 0;
    for (auto const& [iOther, keys] : regionTable[iSource]) {
        if (iOther == 0)
            continue;
        if (iOther == iRoundRobin)
            uPlace = vTaken.size();
        (mapping == kMapByPitch || keys.count(iKey) ? vTaken : vFree).push_back(iFirst++);
    }
    if (iRoundRobin == 0)
        return vTurns;
    vTurns.push_back(vTaken[uPlace]);
    for (size_t i = uPlace; i < vFree.size(); i += vTaken.size())
        vTurns.push_back(vFree[i]);
    return vTurns;
}

std::shared_ptr<KAZoneGroup> QuasarAudioFileImporter::groupFor(int iSource, int iRoundRobin,
                                                               std::vector<int> const& vTurns) const
{
    if (iRoundRobin > 0) {
        const auto pGroup = newGroupForTurns(iSource, kTriggerNoteStart, vTurns);
        pGroup->addStart(std::make_shared<KAZoneStartAlways>(), kStartAnd);
        pGroup->m_sName = "RR " + std::to_string(iRoundRobin);
        return pGroup;
    }
    if (hasFlag(kImportNewGroup)) {
        const auto pGroup = preset.addGroup(iSource, std::make_shared<KAZoneGroup>(iSource));
        pGroup->m_sName = "Group " + std::to_string(preset.getNumGroups(iSource));
        return pGroup;
    }
    const auto pTarget = targetGroup == -1 ? nullptr : preset.getGroup(iSource, targetGroup);
    return pTarget ? pTarget : preset.getDefaultGroup(iSource);
}

void QuasarAudioFileImporter::applyResultsToSource(int iSource)
{
    auto const& vResults = results[iSource];
    const bool bOne = vResults.size() == 1;
    std::string sFile;
    bool bStereo = false;
    std::map<std::vector<int>, std::shared_ptr<KAZoneGroup>> groups; // by their turns
    const int iFirstTurn = preset.roundRobinManagers[iSource]->getMaxRoundRobinPosition() + 1;
    for (auto const& [iGroup, keys] : regionTable[iSource])
        for (auto const& [iKey, vRegions] : keys) {
            const std::vector<int> vTurns = turnsOf(iSource, iGroup, iKey, iFirstTurn);
            // A round robin group is split if its turns differ between keys. Zones without round
            // robin have no turns and thus share one group.
            std::shared_ptr<KAZoneGroup>& pGroup = groups[vTurns];
            if (!pGroup && !hasFlag(kImportReanalyses))
                pGroup = groupFor(iSource, iGroup, vTurns);
            for (FileListRegion const& region : vRegions) {
                AnalysisResults const& r = vResults[size_t(region.fileIndex)];
                if (!r.missing) {
                    if (sFile.empty())
                        sFile = r.path;
                    bStereo |= r.sample->getSample()->getNumChannels() > 1;
                }
                QuasarZone* const pZone = zones[iSource][size_t(region.fileIndex)].get();
                if (!pZone)
                    continue;
                // This is set even without a group; when reanalysing, pGroup stays null and the
                // zone keeps its keys, velocities and group.
                pZone->loopMode = bOne ? r.loopMode : kLoopNone;
                if (!pGroup)
                    continue;
                if (mapping == kMapSequential)
                    pZone->rootKey = region.loKey;
                pZone->loKey = region.loKey;
                pZone->hiKey = region.hiKey;
                pZone->loVel = region.loVel;
                pZone->hiVel = region.hiVel;
                pZone->group = pGroup;
            }
        }
    preset.setParamString(kAFile + iSource, sFile, false, kSourceLibrary);
    if (bOne && hasFlag(kImportAppends))
        return;
    // When adding to a sound, stereo may be switched on but not off.
    if (bStereo || !addsToSound[iSource])
        preset.setParamInt(kAStereo + iSource, bStereo, true, kSourceLibrary);
    if (!bOne && !addsToSound[iSource])
        for (QuasarParamID eSwitch : { kAF1On, kAF2On, kAF3On })
            preset.setParamInt(eSwitch + iSource, 0, true, kSourceLibrary);
}

} // namespace QuasarSharedLib2
