#pragma once
#include "quasar/preset/import/QuasarImportManager.h"
#include <map>

inline namespace vxdsp {
class KAZoneGroup;
}

namespace QuasarSharedLib2 {

enum ImpMapping : int {
    kMapByPitch,    // keys between two samples belong to the upper one; several on a key share the velocities
    kMapSequential, // one key after another, from 36 on
    kMapAtRoot      // each on its own key alone
};

// Imports audio files, each of which becomes a zone
class QuasarAudioFileImporter final : public QuasarImportManager
{
public:
    QuasarAudioFileImporter(QuasarPreset& preset, QuasarJob const& job, Settings const& settings, ImpMapping eMapping);

private:
    struct FileListRegion
    {
        int loKey, hiKey, loVel = 0, hiVel = 127;
        float sortValue; // peak level, which orders the velocity layers
        int fileIndex;
    };
    // By round robin group, then by key
    typedef std::map<int, std::map<int, std::vector<FileListRegion>>> RegionTable;

    QuasarImportError analyse() override;
    QuasarImportError analyseForSource(int iSource, int iCount) override;
    bool shouldImportRegion(int iSource, int iRegion, ImportRegion& region) const override;
    void applyResultsToSource(int iSource) override;

    void initRegionsForSource(int iSource, int iCount);
    static void mapRegionsByPitch(RegionTable& table);
    // The turns, counted from iFirst on, at which a round robin group plays on this key
    std::vector<int> turnsOf(int iSource, int iRoundRobin, int iKey, int iFirst) const;
    std::shared_ptr<KAZoneGroup> groupFor(int iSource, int iRoundRobin, std::vector<int> const& vTurns) const;

    const ImpMapping mapping;
    RegionTable regionTable[kQuasarSources];
};

// Imports a file into a source without a dialog, in the preset's import mode, while the instrument plays on
void startAudioImport(QuasarPreset& preset, int iSource, std::string const& sPath);
void importAudio(QuasarPreset& preset, int iSource, std::string const& sPath); // returns when it is done

} // namespace QuasarSharedLib2
