#pragma once
#include "quasar/preset/import/InstrumentLoader.h"
#include "quasar/preset/import/QuasarImportManager.h"

inline namespace vxdsp {
class KAZoneGroup;
}

namespace QuasarSharedLib2 {

// Imports an instrument of the host's sampler into a source: each region becomes a zone, and each set of start
// conditions a group
class QuasarInstrumentImporter final : public QuasarImportManager
{
public:
    // iKeyswitch: a note, or one of InstrumentLoader's two constants. The files in the settings are ignored.
    QuasarInstrumentImporter(QuasarPreset& preset, QuasarJob const& job, std::string const& sInstrument,
                             Settings settings, ImportSize eSize, int iKeyswitch);

private:
    QuasarImportError analyse() override;
    QuasarImportError analyseForSource(int iSource, int iCount) override;
    bool shouldImportRegion(int iSource, int iRegion, ImportRegion& region) const override;
    void applyResultsToSource(int iSource) override;

    void keepWhatStartsAlike();
    bool holdSamples();
    std::shared_ptr<KAZoneGroup> newGroup(int iSource, InstrRegion const& group) const;
    std::shared_ptr<KAZoneGroup> plainGroup(int iSource) const;

    InstrRegions regions, groups;
    const ImportSize importSize;
    int keyswitch;
};

} // namespace QuasarSharedLib2
