/*
 * Builds the state of a new sound and supplies the small tools with which the preset edits itself
 * and reports changes. Clearing drops work meant for the old sound, writes the defaults within a
 * quiet edit, lays the routes of the classic play mode on top, and announces again only after that
 * edit has ended. Routes are slots of control signals, and the helpers at the end change them
 * through editSignal. Two scope objects count nesting: one keeps notifications quiet, the other
 * joins several changes into one history step. The notifying functions look at this state and at
 * the current thread before they tell the shell anything.
 */
#include "quasar/sampleinstrument/SampleQuasarPreset.h"
#include "platform/PlugInUsers.h"
#include "quasar/PlayingThread.h"
#include "quasar/ShellInterface.h"
#include "quasar/sampleinstrument/MotionRecorder.h"
#include "quasar/sampleinstrument/SampleImport.h"
#include <algorithm>

// A new sound, and functions that all files of the preset use
namespace QuasarSharedLib2 {

// clear writes these values and sourceOffAndUnchangedFromDefault compares with them, so both have
// to keep using this table.
static constexpr float kHandlesInNewSounds[kQuasarSources] = { 0.0f, 0.25f, 0.5f, 0.75f }; // spread over the sample

SampleQuasarPreset::SampleQuasarPreset(QuasarShellInterface* pShell)
    : QuasarPreset(pShell), m_pMotion(std::make_shared<MotionRecorder>())
{
    for (int s = 0; s < kQuasarSources; ++s)
        initStoredSynthModeValues(s);
    std::fill(std::begin(m_aModulatedParamIDs), std::end(m_aModulatedParamIDs), -1);
}

SampleQuasarPreset::~SampleQuasarPreset()
{
    // Both calls belong in the destructor's body, where the members still exist. The import is
    // given up first, as in clear, and only then finished.
    abandonImport();
    finishPendingImport();
}

QuasarParamStorage* SampleQuasarPreset::getParamStorageRecord(int id)
{
    // The quick parameters are searched first, so an identifier known to both places means the
    // quick one.
    QuasarParamStorage* const p = quick.getParamStorageRecord(id);
    return p ? p : QuasarPreset::getParamStorageRecord(id);
}

void SampleQuasarPreset::clear(ClearOptions const& options)
{
    // This comes before anything is reset, so that the import is given up while the old sound is
    // still in place.
    abandonImport();
    for (std::atomic<uint64_t>& u : m_auLater) // these changes were meant for the sound before
        u = 0;
    m_uMoved = 0;
    std::fill(std::begin(m_aPlayModeModulation), std::end(m_aPlayModeModulation), StoredSlot());
    {
        // The quiet edit ends with this block, so the calls after it can notify again.
        const QuietEdit quiet(*this); // hundreds of parameters change, and none of it is a user's edit
        set(kLfoCur, 0);
        set(kMmpCur, 0);
        QuasarPreset::clear(options);
        set(kLfoNum, 10);
        set(kAhdNum, 2);
        set(kMmpNum, kNumQuickMaps);
        set(kMsgNum, 12);
        setFloat(kVolume, 1.0f);
        // A new sound plays the first source only; the other three are off but still get complete
        // settings below.
        for (int s = 0; s < kQuasarSources; ++s) {
            set(kAOn + s, s == 0);
            set(kAVAOn + s, 0);
        }
        for (int s = 0; s < kQuasarSources; ++s) {
            setFloat(kXyPad1x + s, 0.5f);
            setFloat(kContrl1 + s, kHandlesInNewSounds[s]);
            setFloat(kContrl5 + s, 0.5f);
        }
        calculateClassicModMap();
        calculateClassicSyncModMap();
        calculateScrubModMap();
        calculateLFORateModMap();
        calculateLFODepthModMap();
        calculateLFORateSyncModMap();
        calculateLFODepthSyncModMap();
        calculateArpRateSyncModMap();
        calculateTrimFadeModMap();
        setDefaultConfiguration();
        // The synth settings are written per source, after the common configuration, and for
        // silent sources too.
        for (int s = 0; s < kQuasarSources; ++s) {
            clearQuickQuasarSourceParameters(s);
            setDefaultSynthParamsForSource(s);
        }

        constexpr int kNoControl = 32;
        set(kPerModWl, kNoControl);
        storeQuick(kQAPlayMode, kQuickClassic);
        std::fill(std::begin(quick.SpeedSync), std::end(quick.SpeedSync), false);
        setParamToDefault(kQAHorizontalSnap);
        setParamToDefault(kQAFilterType);
        std::fill(std::begin(quick.ModSource), std::end(quick.ModSource), 0);
        m_aSavedFilterOn[kQuasarSources] = quick.FilterGlobalMode = false; // the main filter takes over, and is off
        setParamToDefault(kQAFilterGlobalMode);
        quick.RecordEnable = false;
        armMotionRecorder(false);
        set(kQASelectedParamID, kQAS1SynthModeParam1);
        for (QuasarParamID id :
             { kQARecordingPresent, kQARecordTrigger, kQARecordMode, kQAAllSources, kQARecordDuration,
               kQARecordLoopStart, kQARecordLoopEnd, kQARecordDepthX, kQARecordDepthY, kQASamplePreviewRootKey,
               kQARootKey, kQAPitchLock, kQAShowZoom, kQAZoomSampleStart, kQAZoomSampleEnd })
            setParamToDefault(id);

        routePlayMode(kQuickClassic);
        for (int s = 0; s < kQuasarSources; ++s)
            setLabelForPlayModeControl(s);
        setDefaultLFOSettings();
        connect(&Amp, 0, kModAhdsr, 0, 1.0f);
        reassignVelocityToSourceAmps();
        // This writes the envelope controls from their snapshot values, so attack and release have
        // to be set after it or they would be overwritten.
        assignEnvelopeControls();
        setFloat(kEnvAtt, 0.008f);
        setFloat(kEnvRel, 0.5f);
        preSaveCustom(); // low keys choose snapshots, so all of them have to hold this sound
        for (QuasarParamID id : { kAhd1AttcS, kAhd1DecaS, kAhd1RelsS })
            set(id + 1, kShapeLinear);
        set(kPortMode, 1);
        set(kSCur, 0);
        updateModSlotsFromCurrentCS();
        clearMotionEnvelopes();
        quick.SampleReverse = false;
        for (int s = 0; s < kQuasarSources; ++s)
            quick.Edit[s] = s == 0;
        updatePerformModulationCache();
    }
    // These calls stand outside the block on purpose: inside it, the notifications they cause
    // would be suppressed.
    updateModulationIDsAndArcs();
    enablePitchLockControl(true);
    enableSpeedSyncControl(false);
}

// The last four controls are the envelope that all sources have in common
void SampleQuasarPreset::assignEnvelopeControls()
{
    static constexpr struct
    {
        char const* label;
        QuasarParamID id;
    } kEnvelope[] = {
        { "Attack", kAhd1Attck }, { "Decay", kAhd1Decay }, { "Sustain", kAhd1Sustn }, { "Release", kAhd1Relse }
    };
    // The mutex is recursive, so functions called in the loop may lock it again on this thread.
    const std::lock_guard<std::recursive_mutex> lock(m_Mutex);
    for (int i = 0; i < 4; ++i) {
        const int iControl = kEnvAtt - kContrl1 + i;
        // Whatever the control drove before is removed first, so that it moves nothing but its
        // envelope stage.
        removeModulation(kModPerform, iControl, true);
        assignPerformKnob(iControl, kEnvelope[i].label, *signalOf(kEnvelope[i].id), 1.0f);
        // The value that the control took over
        setFloat(kContrl1 + iControl, performValues[iControl].snapshot[std::clamp<int>(PerCur, 0, 7)]);
    }
    // The cache is renewed once, after all four controls have their new routes.
    updatePerformModulationCache();
}

// The state on which the play modes build
void SampleQuasarPreset::setDefaultConfiguration()
{
    set(kMmpNum, kNumQuickMaps);
    // Trims and loops go back to nothing, and the routes of controls 8 to 11, counted from 0, are
    // removed.
    for (int s = 0; s < kQuasarSources; ++s) {
        setFloat(kAStrtch + s, 0.0f);
        setFloat(kAEnd + s, 0.0f);
        set(kALoop + s, kLoopNone);
        removeModulation(kModPerform, 8 + s, false);
    }
    {
        const std::lock_guard<std::recursive_mutex> lock(m_Mutex);
        // The first four labels are positions and the next four expressions, each lettered by
        // source: index 6 gives "Expression C". The lock covers only the labels and is released
        // before the sources are set up.
        for (int i = 0; i < 8; ++i)
            labels[i] = std::string(i < 4 ? "Position " : "Expression ") + char('A' + i % 4);
    }
    for (int s = 0; s < kQuasarSources; ++s)
        setDefaultConfigurationForSource(s);

    switchSlot(signalOf(kSAArpRat), 0, false);
    set(kArpSourc, 0);
    setFloat(kSAArpSus, 1.0f);
    set(kSAArpTrig, 2);
    setFloat(kSAArpRat, 0.0f);
    set(kSAArpMod, 0);
    set(kSAArp1NStep, 8 * getNumActiveSources());

    for (int s = 0; s < kQuasarSources; ++s)
        editSignal(signalOf(kAPos + s), [s](ControlSignal& position) {
            position.setSlotActive(1, false);
            position.setSlotId(0, s);
        });
    for (int i = 0; i < 2; ++i) { // ends of loops follow the handles of C and D, once they are switched on
        connect(signalOf(kAEnd + i), 0, kModPerform, 2 + i, 1.0f);
        // connect switches the slot on, so it has to be switched off again afterwards. Source and
        // depth stay in the slot, ready for a later switchSlot.
        switchSlot(signalOf(kAEnd + i), 0, false);
        switchSlot(signalOf(kCPos + i), 0, true);
    }
    for (QuasarParamID id : { kAhd1AttcS, kAhd1DecaS, kAhd1RelsS })
        set(id + 1, kShapeLinear);
}

void SampleQuasarPreset::setDefaultConfigurationForSource(int iSource)
{
    // The handle says where the source plays
    ControlSignal* const pPosition = signalOf(kAPos + iSource);
    switchSlot(pPosition, 9, false);
    // Slot 0 is filled in full except for its option, which connect would have reset as well.
    editSignal(pPosition, [iSource](ControlSignal& position) {
        position.setSlotActive(0, true);
        position.setSlotSelector(0, kModPerform);
        position.setSlotId(0, iSource);
        position.setSlotDepth(0, 1.0f);
    });
    // The second position slot's depth and the stretch both lose their modulation, but only by
    // switching it off; the slot keeps its source.
    for (ControlSignal* p : { depthSignalOf(kAPos + iSource, 1), signalOf(kAStrtch + iSource) })
        editSignal(p, [](ControlSignal& signal) {
            signal.setSlotOption(0, 0);
            signal.setSlotActive(0, false);
        });

    removeModulation(kModLfo, iSource, false);
    // Base value and modulation have to go together, since a slot left on could still move a rate
    // of 0.
    setFloat(kLfo1Rate + iSource, 0.0f);
    switchSlot(signalOf(kLfo1Rate + iSource), 0, false);
    setFloat(kLfo1Phase + iSource, 0.0f);
    disconnect(signalOf(kAAmp + iSource), 7);
    setTrimFadeModulation(iSource);
    {
        const std::lock_guard<std::recursive_mutex> lock(m_Mutex);
        // The envelopes lie in three groups of four, one for each source: source 2 has the entries
        // 2, 6 and 10.
        for (int i = 0; i < 3; ++i)
            msegs[4 * i + iSource].Trig = 0;
    }
    clearPlayModeControlModulation(iSource);
}

bool SampleQuasarPreset::sourceOffAndUnchangedFromDefault(int iSource) const
{
    // The comparison is exact, so the smallest move of either control counts as a change. A source
    // that is on never counts as unchanged.
    return !sources[iSource].On && performValues[iSource].current == kHandlesInNewSounds[iSource] &&
           performValues[4 + iSource].current == 0.5f;
}

// Functions that all files use

bool SampleQuasarPreset::isLoading() { return getShellInterface()->isValueBroadcastSuppressed(); }

// The earlier state is read before suppression begins, which makes nesting work. The outer object
// remembers false and the inner one true, so the end of the inner one leaves broadcasts suppressed
// and only the outer one allows them again.
SampleQuasarPreset::QuietEdit::QuietEdit(SampleQuasarPreset& preset)
    : m_Preset(preset), m_bWasLoading(preset.isLoading())
{
    ++preset.m_iQuiet;
    preset.getShellInterface()->setValueBroadcastSuppressed(true);
}

SampleQuasarPreset::QuietEdit::~QuietEdit()
{
    --m_Preset.m_iQuiet;
    m_Preset.getShellInterface()->setValueBroadcastSuppressed(m_bWasLoading);
}

SampleQuasarPreset::HistoryStep::HistoryStep(SampleQuasarPreset& preset) : m_Preset(preset)
{
    // The counter goes up even while loading, because it stands on the left of the test. Only the
    // outermost step begins an edit, and -1 is passed in place of a parameter.
    if (preset.m_iHistorySteps++ == 0 && !preset.isLoading())
        preset.beginEdit(-1);
}

SampleQuasarPreset::HistoryStep::~HistoryStep()
{
    // The count falls in any case, and the last step out closes the edit. Loading has to be in the
    // same state here as when the outermost step began, or beginning and end would not pair up.
    if (--m_Preset.m_iHistorySteps == 0 && !m_Preset.isLoading())
        m_Preset.endEdit(-1);
}

void SampleQuasarPreset::notify(int id)
{
    // On the playing thread the notification goes out even during a quiet edit, as that edit is
    // not its own. Elsewhere it is dropped while quiet, and it counts as automation while an
    // import is ending.
    const bool bPlays = CPlayingThread::Here(); // then quiet edits and imports are another thread's
    if (bPlays || !m_iQuiet)
        getShellInterface()->notifyControlChanged(id, !bPlays && m_bEndingImport ? kSourceAutomation : kSourceLibrary,
                                                  -1);
}

void SampleQuasarPreset::refreshList()
{
    if (!isLoading())
        getShellInterface()->requestParameterListRefresh();
}

void SampleQuasarPreset::tellProperty(long lProperty, long lSub)
{
    // Unlike notify, this never broadcasts from the playing thread.
    if (isLoading() || CPlayingThread::Here())
        return;
    const KolxReleaseScope scope;
    // A negative lSub means the property as a whole; 0 and above name one part of it.
    getShellInterface()->broadcastPropertyChange(lSub < 0 ? MakePropertyID(lProperty)
                                                          : MakeCompletePropertyID(lProperty, lSub));
}

void SampleQuasarPreset::connect(ControlSignal* pSignal, int iSlot, ModType eType, int iSource, float fDepth,
                                 int iModMap)
{
    // All five settings of the slot are replaced in one edit, so nothing of an earlier route
    // remains in them.
    editSignal(pSignal, [=](ControlSignal& signal) {
        signal.setSlotActive(iSlot, true);
        signal.setSlotSelector(iSlot, eType);
        signal.setSlotId(iSlot, iSource);
        signal.setSlotOption(iSlot, iModMap);
        signal.setSlotDepth(iSlot, fDepth);
    });
}

void SampleQuasarPreset::disconnect(ControlSignal* pSignal, int iSlot)
{
    // Depth and option are left as they are, but source and kind are lost, so only connect or
    // similar code can restore the route.
    editSignal(pSignal, [=](ControlSignal& signal) {
        signal.setSlotActive(iSlot, false);
        signal.setSlotSelector(iSlot, kModNone);
        signal.setSlotId(iSlot, 0);
    });
}

void SampleQuasarPreset::switchSlot(ControlSignal* pSignal, int iSlot, bool bOn)
{
    // Only the switch changes, so the same route comes back when the slot is switched on again.
    editSignal(pSignal, [=](ControlSignal& signal) { signal.setSlotActive(iSlot, bOn); });
}

} // namespace QuasarSharedLib2
