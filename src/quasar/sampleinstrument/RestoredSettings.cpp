/*
 * Brings the derived values of a loaded preset into line with its stored ones, then finishes in
 * one of two ways. Without a replacement recording the last steps run at once; with one they wait
 * in the import's done callback.
 */
#include "quasar/ShellInterface.h"
#include "quasar/preset/zones/QuasarZone.h"
#include "quasar/sampleinstrument/SampleImport.h"
#include "quasar/sampleinstrument/SampleQuasarPreset.h"
#include <algorithm>
#include <iterator>

namespace QuasarSharedLib2 {

// After loading a preset or a host's chunk: works out all that isn't stored. Each step reads what the steps
// before it wrote
void SampleQuasarPreset::postSetSettings(std::string const& sReplacementFile)
{
    recalculateTempoBasedInfo();
    mapQuasarFilterToQuickQuasar(kF1Type, kQAFilterType);
    for (int s = 0; s < kQuasarSources; ++s)
        mapQuasarFilterToQuickQuasar(kAF1Type + s, kQAS1FilterType + s);
    for (TShared<int>& iEffect : quick.SynthModeAdd) // no longer offered
        if (iEffect == kQuickPulseSaw || iEffect == kQuickStretch || iEffect == kQuickAutopan)
            iEffect = kQuickHarmonic;
    set(kQASelectedParamID, kQAS1SynthModeParam1);
    updateModSlotsFromCurrentCS();
    setCurrentSourceToFirstActive(true);
    updateModulationIDsAndArcs();
    setAllQQValuesFromSynthParams();

    if (motionRecordDataExists()) {
        quick.RecordingPresent = true;
        notify(kQARecordingPresent);
    }
    for (int s = 0; s < kQuasarSources; ++s) {
        storeSynthModeValues(s);
        saveSamplePositionOfTouchHandle(s);
        ensureHiddenDepthForPlayModeControlIsEnabled(s);
    }

    QuasarZone const* const pZone = findZone(*this, 0, 0);
    readTransform();
    // A tempo of 0 means that none is known, so there is nothing to sync to.
    enableSpeedSyncControl(sources[0].SSTempo != 0.0f);
    readMotion();
    if (pZone)
        quick.RootKey = pZone->rootKey;
    if (quick.PlayMode != kQuickArp)
        for (int s = 0; s < kQuasarSources; ++s)
            disconnect(signalOf(kAAmp + s), 7);
    // Leaving the loop mode switches C and D by these values, so they must come from this preset
    // and not from the one before.
    for (int s = 0; s < kQuasarSources; ++s)
        m_aLoopSavedSourceOn[s] = sources[s].On;
    notify(kQARecordDuration);
    if (LfoNum < 10)
        setDefaultLFOSettings();
    // The maps must exist before calculateClassicSyncModMap and the play modes use them.
    if (MmpNum < kNumQuickMaps)
        set(kMmpNum, kNumQuickMaps);
    calculateClassicSyncModMap();
    updatePerformModulationCache();
    buildTargetsToSourceMap();

    if (sReplacementFile.empty()) {
        // The first false keeps the zoom and skips the tempo values, which were worked out at the
        // top.
        postImportNewFile(false, false, true);
        return completeSynthModes();
    }
    // The old import ends before m_sImportPath changes, because its last steps may still read that
    // path.
    finishPendingImport();
    m_sImportPath = sReplacementFile;
    const auto pImport =
        std::make_shared<SampleImport>(SampleImport::Order{ sReplacementFile, SampleImport::kNewRecording });
    pImport->done = [this] {
        // Here the recording is new, so tempo values and zoom are renewed.
        postImportNewFile(true, false, true);
        completeSynthModes();
    };
    startImport(pImport);
}

} // namespace QuasarSharedLib2
