/*
 * Keeps the modulation of the sources and LFOs in line with play mode and tempo, and imports the
 * recording again when its pitch or direction is to change. A tempo change enters through
 * followTempo, which recalculates the maps first and then assigns maps to the play mode controls
 * of the four sources. The arpeggiator is rebuilt on the way if its play mode is chosen. What the
 * sources do in it depends on how many of them are on.
 */
#include "quasar/ShellInterface.h"
#include "quasar/content/QuasarSystemFeatures.h"
#include "quasar/preset/parameters/ValueTexts.h"
#include "quasar/sampleinstrument/SampleImport.h"
#include "quasar/sampleinstrument/SampleQuasarPreset.h"

// The arpeggiator, in which sources take turns; LFOs 5 to 10, which the user can choose; and all that follows the tempo
namespace QuasarSharedLib2 {

void SampleQuasarPreset::recalculateArp()
{
    // "Stepped A2", a note property; those with three and four steps follow it
    constexpr int kGate = 7, kUp = 1, kTwoSteps = 28;
    const int iOn = getNumActiveSources();
    set(kSAArpMod, kUp);
    set(kSAArp1NStep, 8 * iOn);
    calculateArpSteppedModMaps();
    for (int s = 0; s < kQuasarSources; ++s)
        editSignal(signalOf(kAAmp + s), [=](ControlSignal& volume) {
            // With one source on there are no turns to take, so the gate is off. With three on,
            // the step count is 24 and the slot id is 28 + 3 - 2 = 29. Each source reads a step
            // map of its own, kMapArpStep + s.
            volume.setSlotActive(kGate, iOn != 1);
            volume.setSlotSelector(kGate, iOn == 1 ? kModNone : kModNoteProperty);
            if (iOn >= 2)
                volume.setSlotId(kGate, kTwoSteps + iOn - 2);
            volume.setSlotDepth(kGate, 1.0f);
            volume.setSlotOption(kGate, kMapArpStep + s);
        });
}

void SampleQuasarPreset::setDefaultLFOSettings()
{
    static constexpr char const* kRates[] = { "1/2", "1/4", "1/8", "1/16", "1", "1" };
    set(kLfoNum, 10);
    // Places 4 to 9 are LFOs 5 to 10; the first four rates are left alone.
    for (int i = 0; i < 6; ++i)
        setFloat(kLfo1Rate + (4 + i), convertSyncRateToParam(kRates[i]));
    set(kLfoCur, 9);
    // The shape goes to the LFO that kLfoCur points to, so 9 has to be set before this and the
    // selection returns to 0 afterwards.
    setParamString(kLfoShape, "Quasar/Libraries/WaveLfo/Basic/Random Glide.raw", true, kSourceLibrary);
    set(kLfoCur, 0);
}

void SampleQuasarPreset::setLFOTriggerMode(int iMode)
{
    for (int i = 4; i < 10; ++i)
        set(kLfo1Trig + i, iMode);
}

void SampleQuasarPreset::recalculateTempoBasedInfo()
{
    // recalculateArp writes parameters and volume slots, so it must not run in the other play
    // modes.
    if (quick.PlayMode == kQuickArp)
        recalculateArp();
    calculateLFORateModMap();
    calculateLFODepthModMap();
    calculateLFORateSyncModMap();
    calculateLFODepthSyncModMap();
    calculateArpRateSyncModMap();
    if (motionRecordDataExists()) { // the motion's length is shown in beats of the recording
        readMotionTimes();
        for (QuasarParamID id : { kQARecordLoopStart, kQARecordLoopEnd, kQARecordDuration })
            notify(id);
    }
}

void SampleQuasarPreset::followTempo()
{
    recalculateTempoBasedInfo();
    followPlayModeMaps();
}

void SampleQuasarPreset::followPlayModeMaps()
{
    for (int s = 0; s < kQuasarSources; ++s)
        assignModmapToPlayModeControlModulation(s);
}

float SampleQuasarPreset::getTempo()
{
    // The first source's tempo stands for all: 0.12 gives 120 beats per minute. Zero or less falls
    // back to 120.
    const float fTempo = sources[0].SSTempo * 1000.0f;
    return fTempo > 0.0f ? fTempo : 120.0f;
}

static void Enable(SampleQuasarPreset& preset, int idFirst, int iCount, bool bEnable)
{
    constexpr uint32_t kReadOnly = QuasarParamStorage::kReadOnly;
    for (int id = idFirst; id < idFirst + iCount; ++id) {
        TShared<uint32_t>& uState = preset.getParamStorageRecord(id)->m_uState;
        // Changes one bit and keeps the others. isParamHidden hides a parameter whose state equals
        // this flag.
        uState = bEnable ? uState & ~kReadOnly : uState | kReadOnly;
        preset.getShellInterface()->broadcastParameterStateChange(id);
    }
    preset.refreshList();
}

void SampleQuasarPreset::enableSpeedSyncControl(bool bEnable)
{
    Enable(*this, kQAS1SpeedSync, kQuasarSources, bEnable);
}
void SampleQuasarPreset::enablePitchLockControl(bool bEnable) { Enable(*this, kQAPitchLock, 1, bEnable); }

void SampleQuasarPreset::setSampleTransform(PitchLockImportMode eMode, bool bReverse)
{
    QuasarShellInterface& shell = *getShellInterface();
    const std::string sPath = getRecording();
    if (sPath.empty() || !QuasarSystemFeatures::doesPathExist(sPath, true))
        return shell.showAlert("Cannot locate original sample file to import.", false);
    // The new recording would be lost
    if (m_pImport && m_pImport->isNew() && shell.projectDirectory(kProjectFolder19).empty())
        return shell.showAlert("Samples can be reversed or brought to one pitch once they are imported, in a project "
                               "that has been saved.",
                               false);
    // The step is opened after the checks above, so a refused request leaves none behind.
    const HistoryStep step(*this);
    // The pending import is ended before the two settings change. If it was bringing in a new
    // recording, its order is started afresh with the new settings; otherwise the present
    // recording is imported again in full.
    const std::shared_ptr<SampleImport> pUnfinished = finishPendingImport();
    quick.PitchLock = eMode != kPitchLockOff;
    quick.SampleReverse = bReverse;
    if (pUnfinished && pUnfinished->isNew())
        startImport(std::make_shared<SampleImport>(pUnfinished->order));
    else
        importToAllSources(sPath, false, -1, -1);
}

} // namespace QuasarSharedLib2
