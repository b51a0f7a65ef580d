/*
 * Sets the sample instrument's parameters and brings whatever depends on them up to date. On the
 * audio thread, menus and switches go as pairs of id and value into m_auLater, and numbers that
 * others depend on leave a bit in m_uMoved. catchUp works through both, and tellWhatFollowed then
 * runs the sample commands, which catchUp leaves in place. Off the audio thread the same setters
 * do this work at once. Stored values are guarded by m_Mutex, and code that needs m_EditMutex too
 * has to lock that one first.
 */
#include "platform/RenderThread.h"
#include "quasar/ControlScales.h"
#include "quasar/FilterInfo.h"
#include "quasar/PlayingThread.h"
#include "quasar/ShellInterface.h"
#include "quasar/preset/parameters/ParameterAccess.h"
#include "quasar/preset/parameters/ParameterTable.h"
#include "quasar/preset/zones/QuasarZone.h"
#include "quasar/sampleinstrument/QuickParams.h"
#include "quasar/sampleinstrument/SampleQuasarPreset.h"
#include <algorithm>
#include <bit>
#include <climits>

// What happens when a parameter is set. First its value is stored, then the parameters that it stands for follow, and
// in the end the change is repeated for the other sources that are edited.
//
// The audio thread only stores. Everything else waits for the next idle work (catchUp), and so do menus, apart from
// what the next note depends on.
namespace QuasarSharedLib2 {

// Writes straight to the parameter's storage, so nothing follows and no one is told. The type of
// the id picks the cast: 5 becomes true for a switch and 5.0 for a float. An id without storage is
// passed over.
void SampleQuasarPreset::storeQuick(QuasarParamID id, int iValue)
{
    void* const p = quick.getParamStorageRecord(id)->m_pStorage;
    if (!p)
        return;
    const CStoreLock lock(m_Mutex);
    switch (getParameterType(id)) {
    case kParamBool: *static_cast<TShared<bool>*>(p) = iValue != 0; break;
    case kParamFloat: *static_cast<TShared<float>*>(p) = float(iValue); break;
    default: *static_cast<TShared<int>*>(p) = iValue; break;
    }
}

// From the audio thread

bool SampleQuasarPreset::setLater(int id, int iValue)
{
    if (!CPlayingThread::Here())
        return false;
    // The id fills the upper half and the value the lower one. The cast to 32 bits keeps a
    // negative value out of the id: id 7 with -1 becomes 0x00000007FFFFFFFF.
    const uint64_t uValue = uint64_t(uint32_t(id)) << 32 | uint32_t(iValue);
    for (std::atomic<uint64_t>& u : m_auLater) {
        uint64_t uThere = u;
        // A waiting change of the same id is overwritten, since its newest value is the one that
        // counts. The exchange fails if another thread has altered the place since it was read,
        // and the search goes on with the next one.
        if ((uThere == 0 || uThere >> 32 == uint32_t(id)) && u.compare_exchange_strong(uThere, uValue))
            break; // when all places are taken, the change is lost
    }
    return true;
}

// Numbers on which other values depend
static constexpr int kFollowed[] = { kContrl1,  kContrl2,  kContrl3,   kContrl4,           kContrl5,         kContrl6,
                                     kContrl7,  kContrl8,  kXyPad1x,   kXyPad1y,           kXyPad2x,         kXyPad2y,
                                     kMr1Depth, kMr2Depth, kMr3Depth,  kMr4Depth,          kMr8Depth,        kMr9Depth,
                                     kM10Depth, kZnTunFin, kSSTempo,   kQARecordLoopStart, kQARecordLoopEnd, kQARecordDepthX,
                                     kQARecordDepthY, kQARecordDuration };
// An entry's index is its bit in m_uMoved, which has 32; the table uses 26 of them.
static_assert(std::size(kFollowed) <= 32);

bool SampleQuasarPreset::bringsNewMode(int idMenu, int iValue, int iSource) const
{
    if (idMenu == kQAS1SynthMode + iSource)
        return iValue != quick.SynthMode[iSource];
    // Choosing an effect also chooses its mode. A granular source that gets the additive effect it
    // already has stored still changes, because its mode does.
    const auto chooses = [=, this](int idFirst, int iMode, TShared<int> const(&aEffects)[kQuasarSources]) {
        return idMenu == idFirst + iSource && (quick.SynthMode[iSource] != iMode || aEffects[iSource] != iValue);
    };
    return chooses(kQAS1SynthModeAdd, kQuickAdditive, quick.SynthModeAdd) ||
           chooses(kQAS1SynthModeSpec, kQuickSpectral, quick.SynthModeSpec) ||
           chooses(kQAS1SynthModeGran, kQuickGranular, quick.SynthModeGran);
}

// Some menus bring new values for knobs. Knobs that are set for the same beat have to come after their menu
bool SampleQuasarPreset::waitsForMenu(int id) const
{
    const bool bSynth = IsSynthParam(id);
    if (!bSynth && !IsSlotDepth(id))
        return false;
    ModRow aRows[4];
    const int iRows = bSynth ? 0 : rowsOfTarget(quick.SelectedParamID, aRows);
    return std::any_of(std::begin(m_auLater), std::end(m_auLater), [&](std::atomic<uint64_t> const& u) {
        const uint64_t uValue = u.load(std::memory_order_relaxed);
        const int idMenu = int(uValue >> 32), iValue = int(uint32_t(uValue));
        // The ids run through the sources within each knob: an offset of 6 is knob 6 / 4 = 1 of
        // source 6 % 4 = 2, both counted from zero.
        if (bSynth)
            return bringsNewMode(idMenu, iValue, (id - kQAS1SynthModeParam1) % kQuasarSources);
        return std::any_of(aRows, aRows + iRows, [&](ModRow const& row) {
            // Depths of a play mode control sit in the hidden slot, whatever row shows them.
            const int iSlot = isPlayModeControl(quick.SelectedParamID) ? int(kHiddenDepthSlot) : row.slot;
            return idMenu == kQAModSource1 + row.row && iValue != quick.ModSource[row.row] &&
                   id == QuasarModSlotParam(kMr1Depth, iSlot);
        });
    });
}

void SampleQuasarPreset::followLater(int id)
{
    int const* const p = std::find(std::begin(kFollowed), std::end(kFollowed), id);
    // The bit says that the number moved, not where to: however often kContrl3 moves before
    // catchUp, it sets bit 2, and the newest value is read then.
    if (p != std::end(kFollowed))
        m_uMoved.fetch_or(1u << (p - kFollowed), std::memory_order_relaxed);
}

void SampleQuasarPreset::catchUp()
{
    const bool bOffline = CRenderThread::IsOffline(); // nobody listens, so it waits: the next note has the new analysis
    if (bOffline)
        awaitImport();
    // While this is set, a synth menu changes its own source alone, see setIntParamValue.
    m_bCatchingUp = true;
    // With a mode and a knob sent on the same beat, the menu writes the mode's values first and
    // the knob's value then lands on top. In the other order the menu would overwrite it.
    for (const bool bNumbers : { false, true }) // numbers come after all menus
        for (std::atomic<uint64_t>& u : m_auLater) {
            uint64_t uValue = u.load(std::memory_order_relaxed);
            const int id = int(uValue >> 32), iValue = int(uint32_t(uValue));
            if (uValue == 0 || id == kQASampleCommands || (IsSynthParam(id) || IsSlotDepth(id)) != bNumbers)
                continue;
            // setLater kept the bits of the float: 0.5 waits as 0x3F000000, which as an integer
            // would be a huge number.
            if (bNumbers)
                setFloat(id, std::bit_cast<float>(iValue));
            else
                set(id, iValue);
            notify(id);
            u.compare_exchange_strong(uValue, 0); // only now, because knobs wait for it; a newer value stays
            if (bOffline)
                awaitImport();
        }
    // The bits are taken in one go, and a number that moves from now on sets its bit for the next
    // call. 101 in binary handles kContrl1 and kContrl3.
    for (uint32_t uMoved = m_uMoved.exchange(0); uMoved != 0; uMoved &= uMoved - 1) {
        const int id = kFollowed[std::countr_zero(uMoved)];
        std::unique_lock<std::recursive_mutex> zones(m_EditMutex, std::defer_lock), lock(m_Mutex, std::defer_lock);
        if (id == kZnTunFin)
            zones.lock(); // always before the other one
        lock.lock();      // the value may be changing
        const float fValue = getParamFloat(id, true);
        // Released before followFloat, so the audio thread, which tries for this mutex just for a
        // moment, isn't shut out for the whole of that longer work.
        lock.unlock();
        if (zones)
            zones.unlock();
        followFloat(id, fValue);
    }
    m_bCatchingUp = false;
}

void SampleQuasarPreset::tellWhatFollowed()
{
    catchUpMotion();
    if (std::exchange(m_bTargetsDue, false))
        buildTargetsToSourceMap();
    // The place is emptied before the command runs, so another command can be queued while a
    // dialog is open. The same id may have brought a newer value since the check, which the
    // exchange then takes.
    for (std::atomic<uint64_t>& u : m_auLater)
        if (u.load(std::memory_order_relaxed) >> 32 == kQASampleCommands) // these have dialogs
            setAndNotify(kQASampleCommands, int(uint32_t(u.exchange(0))));
}

// Integers

void SampleQuasarPreset::setIntParamValue(QuasarParamID id, int iValue)
{
    QuasarShellInterface& shell = *getShellInterface();
    // Ids below kQAS1SynthModeParam1 belong to the base and are stored at once on any thread.
    // kPbUp and kSCur are left out because their cases below first correct the value and then
    // store it through the base.
    if (id < kQAS1SynthModeParam1 && id != kPbUp && id != kSCur)
        QuasarPreset::setIntParamValue(id, iValue);
    else if (setLater(id, iValue))
        return setWhatSounds(id, iValue);

    // Whether a source changes without the other sources that are edited
    const auto alone = [this](int iSource) {
        return isLoading() || m_bCatchingUp || !sources[iSource].On || !quick.Edit[iSource];
    };
    if (OfSources(id, kQAS1SynthMode)) {
        const int s = id - kQAS1SynthMode;
        changeSynthMode(QuickSynthMode(iValue), -1, alone(s) ? s : -1);
        refreshList();
        tellProperty(kPropSynthHelp);
        shell.broadcastParameterStateChange(id + 4);
        shell.broadcastParameterStateChange(id + 8);
    } else if (In(id, kQAS1SynthModeAdd, kQAS4SynthModeGran)) {
        static constexpr QuickSynthMode kModes[] = { kQuickAdditive, kQuickSpectral, kQuickGranular };
        // i / 4 is the mode and i % 4 the source: 6 gives kQuickSpectral for the third source.
        const int i = id - kQAS1SynthModeAdd;
        changeSynthMode(kModes[i / 4], iValue, alone(i % 4) ? i % 4 : -1);
        tellProperty(kPropSynthHelp);
    } else if (id == kQAPlayMode) {
        setPlayMode(iValue);
    } else if (In(id, kQAModSource1, kQAModSource4)) {
        setModSource(id - kQAModSource1, iValue);
    } else if (OfSources(id, kQAS1FilterType) || id == kQAFilterType) {
        storeQuick(id, iValue);
        // For the main filter s has no meaning, so the uses of it below are guarded by bMain.
        const int s = id - kQAS1FilterType;
        const bool bMain = id == kQAFilterType;
        const QuasarParamID idType = bMain ? kF1Type : kAF1Type + s;
        set(idType, quickFilterType(iValue));
        shell.broadcastParameterInfoChange(idType);
        // The knobs belong to the filter that is in use, so they are announced for the main one in
        // global mode, and for a source's filter outside that mode and while it is on.
        if (bMain ? quick.FilterGlobalMode.Get() : !quick.FilterGlobalMode && sources[s].F[0].On) {
            notify(bMain ? kF1Cut : kAF1Cut + s);
            notify(bMain ? kF1Res : kAF1Res + s);
        }
        tellProperty(kPropFilterHelp);
    } else {
        switch (id) {
        case kQASelectedParamID:
            storeQuick(id, iValue);
            setSelectedTargetFromSelectedParam(iValue);
            setControlSignalFromParamID(iValue);
            setDepthIndexIfNeeded();
            updateModSlotsFromCurrentCS();
            break;
        case kQARootKey:
            storeQuick(id, iValue);
            for (int s = 0; s < kQuasarSources; ++s)
                if (QuasarZone* const pZone = findZone(*this, s, 0)) {
                    const CStoreLock lock(m_Mutex);
                    pZone->rootKey = iValue;
                }
            break;
        case kQACurrentTarget:
            storeQuick(id, iValue);
            // Goes on through kQASelectedParamID, whose case does the rest. The clamp keeps the
            // index inside the list: -3 selects the first target.
            setAndNotify(kQASelectedParamID, getModulationTargets()[std::clamp(iValue, 0, kNumTargets - 1)]);
            break;
        case kQASampleCommands: runSampleCommand(iValue); break;
        case kQASelectSource:
            quick.SelectSource = 199; // shows none
            selectTargetFromModSource(iValue);
            break;
        case kQACurrentSample: setCurrentSample(iValue); break;
        case kPbUp:
            // 30 becomes 24, and the downward range is set to -24 to match.
            iValue = std::min(iValue, 24);
            PbDown[0] = -iValue;
            QuasarPreset::setIntParamValue(id, iValue);
            break;
        case kSCur: setCurrentSource(iValue); break;
        default:
            if (id >= kQAS1SynthModeParam1)
                storeQuick(id, iValue);
            else if (OfSources(id, kMIDICtrlA) && !isLoading() && !CPlayingThread::Here())
                followPlayModeMaps(); // another controller may rest elsewhere
            else if (OfSources(id, kAF1Type) || id == kF1Type)
                for (QuasarParamID idKnob : { kF1Cut, kF1Res })
                    shell.broadcastParameterInfoChange(
                        id == kF1Type ? idKnob : (idKnob == kF1Cut ? kAF1Cut : kAF1Res) + (id - kAF1Type));
            break;
        }
    }
    checkForApplyToMultipleSources(id, float(iValue));
}

// On the audio thread: sets only what the next note depends on
void SampleQuasarPreset::setWhatSounds(int id, int iValue)
{
    if (OfSources(id, kQAS1FilterType))
        return set(kAF1Type + (id - kQAS1FilterType), quickFilterType(iValue));
    if (id == kQAFilterType)
        return set(kF1Type, quickFilterType(iValue));
    std::unique_lock<std::recursive_mutex> lock(m_Mutex, std::defer_lock);
    // If the mutex isn't free within a moment, the zones keep their old key until catchUp sets the
    // same menu again.
    if (id == kQARootKey && CPlayingThread::TryForAMoment(lock))
        for (int s = 0; s < kQuasarSources; ++s)
            if (QuasarZone* const pZone = findZone(*this, s, 0))
                pZone->rootKey = iValue;
}

void SampleQuasarPreset::setCurrentSource(int iSource)
{
    if (quick.PlayMode == kQuickLoop) { // C and D are the ends of the loops of A and B
        set(kQAS3Edit, 0);
        set(kQAS4Edit, 0);
        iSource %= 2;
    }
    // Read before the base stores the new one, since the selected parameter is moved from the old
    // source to the new.
    const int iPrevious = SCur;
    QuasarPreset::setIntParamValue(kSCur, iSource);
    if (isLoading())
        return;
    selectAppropriateHandles(iSource);
    switchCurrentSelectedParameterToNewSource(iPrevious);
    updateModulationIDsAndArcs();
    for (int i = 0; i < 4; ++i)
        getShellInterface()->broadcastParameterMenuItemsChange(kQAModSource1 + i);
    tellProperty(kPropSynthHelp);
    tellProperty(kPropFilterHelp);
}

// Switches

void SampleQuasarPreset::setBoolParamValue(QuasarParamID id, bool bValue)
{
    const bool bOwn = id >= kQAS1SynthModeParam1, bSlot = In(id, kMr1On, kM10Depth);
    const bool bFollowed = bOwn || bSlot || OfSources(id, kAOn) || OfSources(id, kLfo1Sync) || id == kF1On;
    // The instrument's own switches and the slots are stored further down, after the wait, so on
    // the audio thread they change with catchUp. A switch of the base already has its value while
    // its followers wait.
    if (!bOwn && !bSlot)
        QuasarPreset::setBoolParamValue(id, bValue);
    if (bFollowed && setLater(id, bValue))
        return;

    if (OfSources(id, kQAS1SpeedSync)) {
        storeQuick(id, bValue);
        const int s = id - kQAS1SpeedSync;
        editSignal(signalOf(kAStrtch + s),
                   [=](ControlSignal& speed) { speed.setSlotOption(0, bValue ? kMapClassicSync : kMapClassic); });
        if (!isLoading())
            assignModmapToPlayModeControlModulation(s);
        notify(kXyPad1x + s);
    } else if (bSlot) {
        // A slot's parameters take up five ids: an offset of 12 is in slot 2, the third.
        setSlotOn((id - kMr1On) / 5, bValue);
    } else if (OfSources(id, kAOn)) {
        if (!isLoading())
            followSourceSwitch(id - kAOn, bValue);
    } else if (OfSources(id, kLfo1Sync)) {
        if (quick.PlayMode == kQuickBow)
            followLfoSync(id - kLfo1Sync, bValue);
    } else {
        switch (id) {
        case kQARecordEnable:
            storeQuick(id, bValue);
            // If this returns true, the envelopes are stored before the presence flag is set
            // through setBoolParamValue. That call with false would clear them instead.
            if (armMotionRecorder(bValue)) {
                storeMotionMSEGs();
                assignModmapToPlayModeControlModulation(SCur);
                updateModulationIDsAndArcs();
                setBoolParamValue(kQARecordingPresent, true);
            }
            notify(kQARecordingPresent);
            break;
        case kQARecordingPresent:
            storeQuick(id, bValue);
            if (!bValue) {
                clearMotionEnvelopes();
                updateModulationIDsAndArcs();
                setParamToDefault(kQARecordDuration);
                notify(kQARecordDuration);
            }
            break;
        case kQAAllSources:
            storeQuick(id, bValue);
            std::fill(std::begin(quick.Edit), std::end(quick.Edit), bValue);
            break;
        case kQAFilterGlobalMode: setFilterGlobalMode(bValue); break;
        case kQAPitchLock:
        case kQASampleReverse: {
            const bool bLock = id == kQAPitchLock;
            // The transform covers both switches, so the one that isn't changing is passed with
            // its present value. An unchanged switch starts no transform.
            if ((bLock ? quick.PitchLock : quick.SampleReverse) == bValue)
                break;
            if (isLoading())
                storeQuick(id, bValue);
            else
                setSampleTransform((bLock ? bValue : quick.PitchLock.Get()) ? kPitchLockAll : kPitchLockOff,
                                   bLock ? quick.SampleReverse.Get() : bValue);
            break;
        }
        case kF1On: updateModulationIDsAndArcs(); break;
        case kFilterFreqNoteMode: notify(quick.FilterGlobalMode ? kF1Cut : kAF1Cut + SCur); break;
        default:
            if (bOwn)
                storeQuick(id, bValue);
            break;
        }
    }
    checkForApplyToMultipleSources(id, bValue);
}

// One filter for all sources, or one for each. Filters that are switched off here remember whether they were on
void SampleQuasarPreset::setFilterGlobalMode(bool bGlobal)
{
    if (bGlobal == quick.FilterGlobalMode)
        return; // the remembered switches belong to the other mode
    storeQuick(kQAFilterGlobalMode, bGlobal);
    // The array has one place more than there are sources, and the last one is the main filter's.
    bool& bMain = m_aSavedFilterOn[kQuasarSources];
    if (bGlobal) {
        setAndNotify(kF1On, bMain);
        for (int s = 0; s < kQuasarSources; ++s) {
            // Noted before the filter is switched off. With A and C on, the array holds 1, 0, 1,
            // 0, and going back switches these two on again.
            m_aSavedFilterOn[s] = sources[s].F[0].On;
            set(kAF1On + s, 0);
        }
    } else {
        bMain = mainFilters[0].On;
        set(kF1On, 0);
        for (int s = 0; s < kQuasarSources; ++s)
            setAndNotify(kAF1On + s, m_aSavedFilterOn[s]);
    }
    updateModulationIDsAndArcs();
    QuasarShellInterface& shell = *getShellInterface();
    shell.broadcastParameterInfoChange(kQAFilterType);
    for (int s = 0; s < kQuasarSources; ++s)
        shell.broadcastParameterInfoChange(kQAS1FilterType + s);
    refreshList();
    tellProperty(kPropFilterHelp);
}

// The source that is edited is one that sounds
void SampleQuasarPreset::followSourceSwitch(int iSource, bool bOn)
{
    if (quick.PlayMode == kQuickArp)
        recalculateArp();
    if (bOn) {
        setAndNotify(kSCur, iSource);
        selectAppropriateHandles(SCur);
    } else {
        // The lowest source that is still on takes over and becomes editable. When none is left,
        // the current one stays.
        if (iSource == SCur)
            for (int s = 0; s < kQuasarSources; ++s)
                if (sources[s].On) {
                    setAndNotify(kSCur, s);
                    setAndNotify(kQAS1Edit + s, 1);
                    break;
                }
        setAndNotify(kQAS1Edit + iSource, 0);
    }
    getShellInterface()->broadcastParameterStateChange(kAAmp + iSource);
    buildTargetsToSourceMap();
    refreshList();
}

void SampleQuasarPreset::followLfoSync(int iSource, bool bOn)
{
    calculateLFODepthSyncModMap();
    editSignal(depthSignalOf(kAPos + iSource, 1),
               [=](ControlSignal& depth) { depth.setSlotOption(0, bOn ? kMapLfoDepthSync : kMapLfoDepth); });
    editSignal(signalOf(kLfo1Rate + iSource),
               [=](ControlSignal& rate) { rate.setSlotOption(0, bOn ? kMapLfoRateSync : kMapLfoRate); });
    assignModmapToPlayModeControlModulation(iSource);
    for (int s = 0; s < kQuasarSources; ++s)
        getShellInterface()->broadcastParameterInfoChange(kXyPad1x + s);
    getShellInterface()->notifyParameterListChanged(-1);
    // The values go out after the new scales have been announced, so that they can be read on the
    // new scale.
    for (int s = 0; s < kQuasarSources; ++s)
        notify(kXyPad1x + s);
}

// Numbers

void SampleQuasarPreset::setFloatParamValue(QuasarParamID id, float fValue)
{
    if (quick.PlayMode != kQuickArp || !isPlayModeControl(id)) {
        QuasarPreset::setFloatParamValue(id, fValue);
        return;
    }
    // The loop calls the base for each pad and not this method, which would start over for each of
    // them without end.
    for (int s = 0; s < kQuasarSources; ++s) { // one arpeggiator for all
        QuasarPreset::setFloatParamValue(kXyPad1x + s, fValue);
        notify(kXyPad1x + s);
    }
}

void SampleQuasarPreset::setParamFloat(int id, float fValue, bool bMaster, EventSource eSource)
{
    // Only NaN differs from itself. std::clamp would let it through, because its comparisons with
    // NaN are false.
    if (!(fValue == fValue))
        return;
    fValue = std::clamp(fValue, 0.0f, 1.0f);
    if (CPlayingThread::Here()) {
        // Stored now, the knob's value would be overwritten when catchUp applies the waiting menu.
        if (waitsForMenu(id)) {
            setLater(id, std::bit_cast<int>(fValue));
            return;
        }
    } else if ((id == kQARecordLoopStart && fValue > quick.RecordLoopEnd) ||
               (id == kQARecordLoopEnd && fValue < quick.RecordLoopStart))
        return; // only automation may bring start and end in any order
    // The tempo control stands for the tempos of the sources, so it is stored in each of them.
    if (id == kSSTempo)
        for (int s = 0; s < kQuasarSources; ++s)
            QuasarPreset::setParamFloat(kASSTempo + s, fValue, true, kSourceLibrary);
    else
        QuasarPreset::setParamFloat(id, fValue, bMaster, eSource);

    if (In(id, kQAS1SynthModeParam1, kQAS4SynthModeParam4)) {
        const int i = id - kQAS1SynthModeParam1;
        // The mode of the source decides which parameter the knob moves; kNoParam means that it
        // has none for this knob. The value is stored in either case.
        if (const int idTarget = getQuickQuasarSynthIDs(i % 4).ids[i / 4]; idTarget != kNoParam)
            setFloat(idTarget, fValue);
        storeSynthModeValue(i % 4, i / 4, fValue); // a new mode begins with this value, once its sound is analysed
    } else if (OfSources(id, kAF1Cut) || id == kF1Cut)
        snapCutoffToNote(id);
    if (In(id, kContrl1, kContrl8))
        notifyMotionControlMoved(id - kContrl1);
    if (!CPlayingThread::Here())
        return followFloat(id, fValue);
    followLater(id);
    std::unique_lock<std::recursive_mutex> lock(m_Mutex, std::defer_lock);
    // The height is corrected at once if the mutex can be had in a moment; the rest of the slot's
    // work waits for catchUp.
    if (IsSlotDepth(id) && CPlayingThread::TryForAMoment(lock))
        keepHeightInMiddle((id - kMr1Depth) / 5);
}

// Filters that ring play notes
void SampleQuasarPreset::snapCutoffToNote(int id)
{
    bool bOn;
    const int iType = FilterFreqNoteMode ? getFilterTypeForParam(id, bOn) : -1;
    if (!isTuned(iType))
        return;
    // The cast cuts off the fraction: 60.7 becomes 60. The 0.001 keeps a control that rounding
    // left just below its note from falling to the one before.
    const int iNote = int(NoteOfControl(getParamFloat(id, true) + 0.001f));
    // Goes to the base, because this class's own setter would come back here without end.
    QuasarPreset::setParamFloat(id, ControlOfNote(float(iNote)), true, kSourceLibrary);
    notify(id);
}

void SampleQuasarPreset::followFloat(int id, float fValue)
{
    const SynthTargets targets = getQuickQuasarSynthIDs(SCur);
    int const* const pTarget = std::find(std::begin(targets.ids), std::end(targets.ids), id);
    const bool bTarget = pTarget != std::end(targets.ids);

    if (isPlayModeControl(id))
        assignModmapToPlayModeControlModulation(id - kXyPad1x);
    else if (In(id, kContrl1, kContrl4))
        saveSamplePositionOfTouchHandle(id - kContrl1);
    else if (id == kSSTempo) {
        followTempo();
        getShellInterface()->broadcastParameterMenuItemsChange(kQAHorizontalSnap);
        enableSpeedSyncControl(sources[0].SSTempo != 0.0f);
    } else if (id == kZnTunFin) {
        for (int s = 0; s < kQuasarSources; ++s)
            if (QuasarZone* const pZone = findZone(*this, s, 0)) {
                const CStoreLock lock(m_Mutex);
                pZone->fineTune = fValue;
            }
    } else if (IsSlotDepth(id))
        followSlotDepth((id - kMr1Depth) / 5, fValue);
    else if (id == kQARecordLoopStart || id == kQARecordLoopEnd) {
        // Automation may move a loop from 0.2 and 0.4 to 0.6 and 0.8 and send the start first. 0.6
        // lies above 0.4, so nothing happens until the end arrives, and then both are set.
        if (quick.RecordLoopStart <= quick.RecordLoopEnd) {
            setMSEGStartLoopFromParamValue(quick.RecordLoopStart);
            setMSEGEndLoopFromParamValue(quick.RecordLoopEnd);
        }
    } else if (id == kQARecordDuration)
        setMSEGDurationFromParamValue(fValue);
    else if (id == kQARecordDepthX)
        setDepthsOfMotionX();
    else if (id == kQARecordDepthY)
        assignMotionMSEGsToWaveformYTargets();

    if (In(id, kAAmp, kDTunFin) || In(id, kMr1On, kM10Depth) || bTarget || isPlayModeControl(id) ||
        In(id, kAF1Cut, kDF1Res) || In(id, kAF1On, kDF1Type) || id == kF1Cut || id == kF1Res)
        announceRange(id);
    // Places without a knob hold kNoParam, which mustn't match. Values that are just being applied
    // from the store aren't written back to it.
    if (bTarget && id != kNoParam && !m_bApplyingStoredValues)
        storeSynthModeValue(SCur, int(pTarget - targets.ids), fValue);
    checkForApplyToMultipleSources(id, fValue);
}

// Editors draw how far modulation moves a parameter
void SampleQuasarPreset::announceRange(int id)
{
    // A parameter with no index of its own announces the selected parameter, or the one which that
    // stands for.
    int i = getIndexForModulatedParam(id);
    if (i < 0) {
        const int idStandsFor = getParamIDFromSynthID(quick.SelectedParamID);
        i = getIndexForModulatedParam(idStandsFor != kNoParam ? idStandsFor : quick.SelectedParamID.Get());
    }
    if (i >= 0)
        tellProperty(kPropModRange, i);
}

void SampleQuasarPreset::postSetParam(QuasarParamID id, bool bChanged)
{
    // Here, choosing a type doesn't switch a filter on, and a sine's partials have a symmetry, which is one of the
    // knobs
    if (OfSources(id, kAF1Type) || id == kF1Type) {
        // Setting the same type again leaves the resonance as it is.
        if (bChanged)
            restResonance(*this, id == kF1Type ? mainFilters[0].Res : sources[id - kAF1Type].F[0].Res);
    } else if (!OfSources(id, kAAdShMd))
        QuasarPreset::postSetParam(id, bChanged);
}

} // namespace QuasarSharedLib2
