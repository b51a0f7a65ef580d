#include "quasar/ShellInterface.h"
#include "quasar/preset/zones/QuasarZone.h"
#include "quasar/sampleinstrument/SampleImport.h"
#include "quasar/sampleinstrument/SampleQuasarPreset.h"
#include <algorithm>
#include <iterator>

namespace QuasarSharedLib2 {

// A cleared curve has three points
static bool HasMotion(QuasarSettings const& settings, int iMseg)
{
    return settings.msegs[iMseg].envelope.getNumPoints() > 3;
}

static float MiddleOf(QuasarAudioLib2::Envelope const& curve)
{
    return curve.getMin(0) + (curve.getMax(0) - curve.getMin(0)) * 0.5f;
}

// After a preset, a host's chunk or a clipboard: what no setting keeps is worked out again. Each step reads what the
// ones before it wrote
void SampleQuasarPreset::postSetSettings(std::string const& sReplacementFile)
{
    recalculateTempoBasedInfo();
    mapQuasarFilterToQuickQuasar(kF1Type, kQAFilterType);
    for (int s = 0; s < kQuasarSources; ++s)
        mapQuasarFilterToQuickQuasar(kAF1Type + s, kQAS1FilterType + s);
    for (int& iEffect : quick.SynthModeAdd) // no longer offered
        if (iEffect == kQuickPulseSaw || iEffect == kQuickStretch || iEffect == kQuickAutopan)
            iEffect = kQuickHarmonic;
    set(kQASelectedParamID, kQAS1SynthModeParam1);
    updateModSlotsFromCurrentCS();
    setCurrentSourceToFirstActive(true);
    updateModulationIDsAndArcs();
    setAllQQValuesFromSynthParams();

    bool bMotion = false;
    for (int i = 0; i < 12; ++i)
        bMotion |= HasMotion(*this, i);
    if (bMotion) {
        quick.RecordingPresent = true;
        notify(kQARecordingPresent);
    }
    for (int s = 0; s < kQuasarSources; ++s) {
        const SynthTargets targets = getQuickQuasarSynthIDs(s);
        for (int k = 0; k < 4; ++k)
            if (targets.ids[k] != kNoParam)
                storeSynthModeValue(s, k, getParamFloat(targets.ids[k], true));
        saveSamplePositionOfTouchHandle(s);
        if (s >= 2) // their handles are the ends of loops
            editSignal(signalOf(kAEnd + (s - 2)), [&](ControlSignal& end) {
                if (!HasMotion(*this, s)) {
                    end.setSlotActive(5, false);
                    end.setSlotActive(6, false);
                    return;
                }
                if (end.getSlotSelector(5) != kModMseg) {
                    end.setSlotActive(5, true);
                    end.setSlotSelector(5, kModMseg);
                    end.setSlotId(5, s);
                    end.setSlotDepth(5, 0.5f + 0.5f * quick.RecordDepthX);
                }
                end.setSlotDepth(6, 0.5f - 0.5f * quick.RecordDepthY * MiddleOf(msegs[s].envelope));
                if (end.getSlotSelector(6) != kModNoteProperty) {
                    end.setSlotActive(6, true);
                    end.setSlotSelector(6, kModNoteProperty);
                    end.setSlotId(6, 16);
                }
            });
        ensureHiddenDepthForPlayModeControlIsEnabled(s);
    }

    QuasarZone const* const pZone = findZone(*this, 0, 0);
    readTransform();
    enableSpeedSyncControl(sources[0].SSTempo != 0.0f);
    if (MsegSettings const& motion = msegs[0]; bMotion && !motion.envelope.empty()) {
        const float fBeats = getTempo() / 60.0f; // a second
        quick.RecordDuration = std::clamp(motion.envelope.maxX() * fBeats / 64.0f, 0.0f, 1.0f);
        const float fLength = 64.0f * quick.RecordDuration;
        const auto share = [&](int iPoint) {
            const int n = std::clamp(iPoint, 0, motion.envelope.getNumPoints() - 1);
            return std::clamp(motion.envelope.getX(n) * fBeats / fLength, 0.0f, 1.0f);
        };
        if (fLength > 0.0f) {
            quick.RecordLoopStart = share(motion.LoopS);
            quick.RecordLoopEnd = share(motion.LoopE);
        }
    }
    if (pZone)
        quick.RootKey = pZone->rootKey;
    if (quick.PlayMode != kQuickArp)
        for (int s = 0; s < kQuasarSources; ++s)
            disconnect(signalOf(kAAmp + s), 7);
    for (int s = 0; s < kQuasarSources; ++s)
        m_aLoopSavedSourceOn[s] = sources[s].On;
    notify(kQARecordDuration);
    if (LfoNum < 10)
        setDefaultLFOSettings();
    if (MmpNum < kNumQuickMaps)
        set(kMmpNum, kNumQuickMaps);
    calculateClassicSyncModMap();
    updatePerformModulationCache();
    buildTargetsToSourceMap();

    if (sReplacementFile.empty())
        return postImportNewFile(false, false, true, false);
    finishPendingImport();
    const auto pImport = std::make_shared<SampleImport>();
    pImport->path = m_sImportPath = sReplacementFile;
    pImport->sources = 15;
    pImport->fresh = true;
    pImport->done = [this](bool) { postImportNewFile(true, false, true, false); };
    startImport(pImport);
}

} // namespace QuasarSharedLib2
