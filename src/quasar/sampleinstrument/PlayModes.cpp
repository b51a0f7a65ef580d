/*
 * Turns the chosen play mode into modulation slots, with getControlSignalsForPlayModeControl
 * telling which signals a source's control drives. Slot 0 of such a signal links the control,
 * kPlayModeModSlot holds a modulator put in its place, and kHiddenDepthSlot keeps the depth chosen
 * for that modulator. setPlayMode stores the modulators, switches the mode, clears and routes the
 * new signals, recalls the modulators and finally fits their maps. The order matters, because the
 * lookup goes by quick.PlayMode and gives other signals once that has changed.
 */
#include "quasar/ShellInterface.h"
#include "quasar/preset/parameters/ValueTexts.h"
#include "quasar/sampleinstrument/SampleQuasarPreset.h"
#include <algorithm>

// Play modes are modulation: each connects the sources' controls to other parameters. A modulator that the user gives a
// control takes the control's place, and stays when the mode changes
namespace QuasarSharedLib2 {

// The first signal stands for the control wherever just one is read, as in
// isPlayModeControlModulated and storePlayModeControlModulation. A signal's place in the list also
// decides the number of its own map, so the order must stay.
SampleQuasarPreset::DrivenSignals SampleQuasarPreset::getControlSignalsForPlayModeControl(int iSource)
{
    switch (quick.PlayMode) {
    case kQuickClassic:
    case kQuickLoop: return { { signalOf(kAStrtch + iSource) }, 1 };
    case kQuickScrub: return { { depthSignalOf(kAPos + iSource, 1) }, 1 };
    case kQuickBow: return { { signalOf(kLfo1Rate + iSource), depthSignalOf(kAPos + iSource, 1) }, 2 };
    // The same signal comes back for each iSource, so a loop over the sources meets it four times.
    default: return { { signalOf(kSAArpRat) }, 1 }; // of all sources
    }
}

// Compares addresses, so pSignal must be the preset's own signal and not a copy. The answer holds
// for the present mode only.
bool SampleQuasarPreset::isControlSignalForPlayModeControl(ControlSignal const* pSignal)
{
    for (int s = 0; s < kQuasarSources; ++s)
        for (ControlSignal const* p : getControlSignalsForPlayModeControl(s))
            if (p == pSignal)
                return true;
    return false;
}

// id must be one of the controls from kXyPad1x on, one for each source; kXyPad1x + 2 asks about
// source C.
bool SampleQuasarPreset::isPlayModeControlModulated(int id)
{
    return getControlSignalsForPlayModeControl(id - kXyPad1x).signals[0]->isSlotActive(kPlayModeModSlot);
}

QuasarParamID SampleQuasarPreset::getPerformControlForPlayMode(int iSource) const
{
    return quick.PlayMode == kQuickArp ? kXyPad1x : kXyPad1x + iSource;
}

// For Scrub this is the position, although the control drives the depth of its slot 1;
// setDepthIndexIfNeeded makes up the difference. For Bow it is the rate, the first of the two
// signals.
QuasarParamID SampleQuasarPreset::getModulatedParamIDForPlayModeControl()
{
    switch (quick.PlayMode) {
    case kQuickArp: return kSAArpRat;
    case kQuickBow: return kLfo1Rate + SCur;
    case kQuickScrub: return kAPos + SCur;
    default: return kAStrtch + SCur;
    }
}

// Choosing a mode

void SampleQuasarPreset::setPlayMode(int iMode)
{
    // Must come before the new mode is stored, since it reads the signals of the old one.
    storePlayModeControlModulation();
    setDefaultConfiguration();
    // The arpeggiator sets this to 1 again in routePlayMode.
    setLFOTriggerMode(0);

    // Gives C and D the switches they had before the loop mode. The edit flags and the current
    // source are kept aside and written back, so that switching sources on leaves the user's
    // selection alone.
    if (quick.PlayMode == kQuickLoop && iMode != kQuickLoop) { // the loop mode had two sources at most
        bool aEdit[kQuasarSources];
        std::copy(std::begin(quick.Edit), std::end(quick.Edit), aEdit);
        const int iCurrent = SCur;
        for (int s = 2; s < kQuasarSources; ++s)
            setAndNotify(kAOn + s, m_aLoopSavedSourceOn[s]);
        set(kSCur, iCurrent);
        for (int s = 0; s < kQuasarSources; ++s)
            setAndNotify(kQAS1Edit + s, aEdit[s]);
    }
    // Read before routePlayMode switches C and D off. Choosing Loop again while in Loop must not
    // save, or the two would be remembered as off.
    if (iMode == kQuickLoop && quick.PlayMode != kQuickLoop)
        for (int s = 0; s < kQuasarSources; ++s)
            m_aLoopSavedSourceOn[s] = sources[s].On;
    // From here on the lookup gives the signals of the new mode.
    storeQuick(kQAPlayMode, iMode);
    for (int s = 0; s < kQuasarSources; ++s) // parameters that the new mode drives may still have modulators
        clearPlayModeControlModulation(s);
    routePlayMode(iMode);
    for (int s = 0; s < kQuasarSources; ++s)
        setLabelForPlayModeControl(s);
    // Comes after the clearing, which would otherwise remove the recalled modulators again.
    recallPlayModeControlModulation();
    updatePerformModulationCache();
    set(kLfoCur, SCur);
    if (isPlayModeControl(quick.SelectedParamID)) {
        set(kCSCur, getModulatedParamIDForPlayModeControl());
        setDepthIndexIfNeeded();
    }
    updateModulationIDsAndArcs();
    buildTargetsToSourceMap();
    assignMotionMSEGsToWaveformYTargets();
    // Needs both the maps that routePlayMode put into slot 0 and the recalled modulators, because
    // it joins them.
    for (int s = 0; s < kQuasarSources; ++s)
        assignModmapToPlayModeControlModulation(s);
    // The selection follows the number of controls: with source C current, the arpeggiator selects
    // kXyPad1x, another mode kXyPad1x + 2.
    if (isPlayModeControl(quick.SelectedParamID))
        set(kQASelectedParamID, getPerformControlForPlayMode(SCur));

    QuasarShellInterface& shell = *getShellInterface();
    shell.broadcastParameterInfoChange(quick.SelectedParamID);
    for (int s = 0; s < kQuasarSources; ++s)
        shell.broadcastParameterInfoChange(kXyPad1x + s);
    shell.notifyParameterListChanged(-1);
    for (int s = 0; s < kQuasarSources; ++s)
        notify(kXyPad1x + s);
    if (!m_iQuiet)
        for (int id : { kQACurrentTarget, kQASelectSource, kQAModSource1, kQAModSource2, kQAModSource3, kQAModSource4 })
            shell.broadcastParameterMenuItemsChange(id);
    refreshList();
}

void SampleQuasarPreset::routePlayMode(int iMode)
{
    // Sources A to D thus have controls 8 to 11, the same numbers as their entries in labels.
    constexpr int kFirstControl = 8; // as a modulator's number; 0 to 3 are the handles
    const auto speedMap = [this](int s) { return quick.SpeedSync[s] ? kMapClassicSync : kMapClassic; };
    // An LFO moves the source through the recording, as far as its control says
    const auto moveByLfo = [this](int s, float fRate, char const* pShape, bool bBipolar, int iDepthMap) {
        set(kLfoCur, s);
        // The LFO parameters act on the LFO that kLfoCur has just chosen. The loop leaves the last
        // one chosen, so setPlayMode sets kLfoCur back to the current source.
        setFloat(kLfoRate, fRate);
        setParamString(kLfoShape, pShape, true, kSourceLibrary);
        set(kLfoBiPol, bBipolar);
        // A depth of 0.5 moves nothing. The control then drives this depth through iDepthMap, and
        // so decides how far the LFO reaches.
        connect(signalOf(kAPos + s), 1, kModLfo, s, 0.5f);
        connect(depthSignalOf(kAPos + s, 1), 0, kModPerform, kFirstControl + s, 1.0f, iDepthMap);
    };
    switch (iMode) {
    case kQuickClassic:
        for (int s = 0; s < kQuasarSources; ++s)
            connect(signalOf(kAStrtch + s), 0, kModPerform, kFirstControl + s, 1.0f, speedMap(s));
        break;
    case kQuickScrub:
        for (int s = 0; s < kQuasarSources; ++s)
            moveByLfo(s, convertRateToParam(4.0f), "Quasar/Libraries/WaveLfo/Basic/Random Glide.raw", true, kMapScrub);
        break;
    case kQuickLoop:
        for (int i = 0; i < 2; ++i) {
            set(kALoop + i, kLoopStartEnd);
            switchSlot(signalOf(kAEnd + i), 0, true);
        }
        // The current source is about to be switched off, so another one has to take over first.
        if (SCur >= 2) {
            if (quick.Edit[1])
                setAndNotify(kSCur, 1);
            else
                setCurrentSourceToFirstActive(true);
        }
        // C and D are routed as well, although they are switched off below; their signals then
        // already fit when they are looked up.
        for (int s = 0; s < kQuasarSources; ++s)
            connect(signalOf(kAStrtch + s), 0, kModPerform, kFirstControl + s, 1.0f, speedMap(s));
        { // their handles are the ends of the loops
            const std::lock_guard<std::recursive_mutex> lock(m_Mutex);
            sources[2].On = sources[3].On = false;
        }
        break;
    case kQuickBow:
        for (int s = 0; s < kQuasarSources; ++s) {
            const bool bSync = lfos[s].Sync;
            // The rate starts at 0 because the control adds to it through the connection below.
            // The same control also drives the depth, with maps that depend on the sync switch.
            moveByLfo(s, 0.0f, "Quasar/Libraries/WaveLfo/Basic/Triangle.raw", false,
                      bSync ? kMapLfoDepthSync : kMapLfoDepth);
            // Reaches the right LFO because moveByLfo has left kLfoCur at s.
            setFloat(kLfoPhase, 0.75f);
            connect(signalOf(kLfo1Rate + s), 0, kModPerform, kFirstControl + s, 1.0f,
                    bSync ? kMapLfoRateSync : kMapLfoRate);
        }
        break;
    case kQuickArp:
        setLFOTriggerMode(1);
        recalculateArp();
        connect(signalOf(kSAArpRat), 0, kModPerform, kFirstControl, 1.0f, kMapArpRateSync);
        // No control drives the stretch in this mode, so it gets a fixed value.
        for (int s = 0; s < kQuasarSources; ++s)
            setFloat(kAStrtch + s, 0.5f);
        {
            const std::lock_guard<std::recursive_mutex> lock(m_Mutex);
            for (int i = 0; i < 12; ++i)
                msegs[i].Trig = 1; // motion goes on from note to note
        }
        // A lower limit for the release: 0.05 becomes 0.19, while 0.4 stays.
        if (getParamFloat(kEnvRel, true) < 0.19f) {
            setFloat(kEnvRel, 0.19f);
            notify(kEnvRel);
        }
        break;
    default: break;
    }
}

void SampleQuasarPreset::setLabelForPlayModeControl(int iSource)
{
    static constexpr char const* kLabels[] = { "Dudidava Speed ", "Scrub Jitter ", "Loop Speed ", "Bow Rate ",
                                               "Arp Rate " };
    const int iMode = quick.PlayMode;
    // Mode 1 with source 2 gives "Scrub Jitter C". A mode outside 0 to 4 gives the letter alone.
    std::string sLabel = std::string(iMode >= 0 && iMode < 5 ? kLabels[iMode] : "") + char('A' + iSource);
    const std::lock_guard<std::recursive_mutex> lock(m_Mutex);
    labels[8 + iSource] = sLabel;
}

void SampleQuasarPreset::setDepthIndexIfNeeded()
{
    const bool bDepth = quick.PlayMode == kQuickScrub && isPlayModeControl(quick.SelectedParamID);
    // 2 belongs to Scrub, whose control drives the depth of slot 1; the other modes drive a
    // parameter's own value.
    QuasarPreset::setIntParamValue(kCSCurDep, bDepth ? 2 : 0);
}

// A modulator in place of a control

void SampleQuasarPreset::assignModmapToPlayModeControlModulation(int iSource)
{
    // Afterwards either the control or the modulator drives each signal, never both.
    iSource = getPerformControlForPlayMode(iSource) - kXyPad1x; // the arpeggiator has one control for all
    const int iControl = 8 + iSource;
    int j = -1;
    for (ControlSignal* pSignal : getControlSignalsForPlayModeControl(iSource)) {
        ++j;
        if (!pSignal)
            continue;
        // The mode's curve, counted from 1; 0 means none. It is read from slot 0 even when a
        // modulator has replaced the control, so the option has to outlast the disconnecting of
        // that slot.
        const int iMap = pSignal->getSlotOption(0);
        const bool bDepth = pSignal == depthSignalOf(kAPos + iSource, 1); // a depth of 0.5 is none
        if (!pSignal->isSlotActive(kPlayModeModSlot) || iMap < 1 ||
            pSignal->getSlotSelector(kPlayModeModSlot) == kModNone) {
            // The control is still linked, so there is nothing to restore.
            if (pSignal->isSlotActive(0) && pSignal->getSlotSelector(0) != kModNone)
                continue;
            // The modulator is gone and the control takes its place again. The option of slot 0
            // isn't touched, so the mode's curve applies as before.
            editSignal(pSignal, [=](ControlSignal& signal) {
                signal.setSlotActive(0, true);
                signal.setSlotSelector(0, kModPerform);
                signal.setSlotId(0, iControl);
                signal.m_fValue = bDepth ? 0.5f : 0.0f;
                signal.setSlotDepth(0, 1.0f);
            });
            setLabelForPlayModeControl(iSource);
            updatePerformModulationCache();
            continue;
        }

        // Otherwise control and modulator would add up. The label goes too, as the control no
        // longer does what it says.
        if (pSignal->isSlotActive(0)) {
            disconnect(pSignal, 0);
            {
                const std::lock_guard<std::recursive_mutex> lock(m_Mutex);
                labels[iControl].clear();
            }
            updatePerformModulationCache();
        }
        const bool bBipolar =
            isModBiPolar(pSignal->getSlotSelector(kPlayModeModSlot), pSignal->getSlotId(kPlayModeModSlot));
        // The slot has no source and moves nothing itself; it is active just to hold the user's
        // depth. The value starts in the middle if the modulator swings both ways or the signal is
        // a depth, else at 0.
        editSignal(pSignal, [=](ControlSignal& signal) {
            signal.setSlotSelector(kHiddenDepthSlot, kModNone);
            signal.setSlotActive(kHiddenDepthSlot, true);
            signal.m_fValue = bBipolar || bDepth ? 0.5f : 0.0f;
        });
        Envelope map(2);
        // Folds the mode's curve, the control's position and the user's depth into one map. That
        // is why the modulator's own slot can stay at full depth below.
        computeModMapForModulatorAppliedToPlayModeControl(
            modMapCurves[iMap - 1], getParamFloat(getPerformControlForPlayMode(iSource), true),
            pSignal->getSlotDepth(kHiddenDepthSlot), bBipolar, bDepth, map);
        // Each pair of source and signal has its own map, so none overwrites another: for source B
        // in Bow, the rate gets kMapApplied + 1 and the depth kMapApplied + 5. setModMap counts
        // from 0, slot options from 1.
        const int iOwnMap = kMapApplied + iSource + 4 * j;
        if (!map.empty())
            setModMap(iOwnMap - 1, map);
        editSignal(pSignal, [=](ControlSignal& signal) {
            signal.setSlotOption(kPlayModeModSlot, iOwnMap);
            signal.setSlotDepth(kPlayModeModSlot, 1.0f);
        });
        routeHeightMotion(*pSignal); // height motion goes through the same map
    }
}

void SampleQuasarPreset::ensureHiddenDepthForPlayModeControlIsEnabled(int iSource)
{
    // The arpeggiator's single signal is dealt with at source 0.
    if (quick.PlayMode == kQuickArp && iSource >= 1)
        return;
    // The same condition as in assignModmapToPlayModeControlModulation, but here the stored depth
    // and map stay as they were loaded.
    for (ControlSignal* pSignal : getControlSignalsForPlayModeControl(iSource))
        if (pSignal->isSlotActive(kPlayModeModSlot) && pSignal->getSlotOption(0) >= 1 &&
            pSignal->getSlotSelector(kPlayModeModSlot) != kModNone)
            editSignal(pSignal, [](ControlSignal& signal) {
                signal.setSlotSelector(kHiddenDepthSlot, kModNone);
                signal.setSlotActive(kHiddenDepthSlot, true);
            });
}

void SampleQuasarPreset::storePlayModeControlModulation()
{
    // recallPlayModeControlModulation stops here too, so modulators remembered from earlier don't
    // get into a preset that is being loaded.
    if (isLoading())
        return;
    // In the arpeggiator only entry 0 is written. The entries of B to D keep what they had and
    // come back with the next mode that has four controls.
    for (int s = 0; s < (quick.PlayMode == kQuickArp ? 1 : kQuasarSources); ++s) {
        ControlSignal const& signal = *getControlSignalsForPlayModeControl(s).signals[0];
        // The depth comes from the hidden slot, because the modulator's own slot is set to 1 once
        // its map is fitted.
        m_aPlayModeModulation[s] = { signal.isSlotActive(kPlayModeModSlot), signal.getSlotSelector(kPlayModeModSlot),
                                     signal.getSlotId(kPlayModeModSlot), signal.getSlotDepth(kHiddenDepthSlot) };
    }
}

void SampleQuasarPreset::clearPlayModeControlModulation(int iSource)
{
    for (ControlSignal* pSignal : getControlSignalsForPlayModeControl(iSource)) {
        for (int iSlot : { kPlayModeModSlot, kMaxSlot }) {
            disconnect(pSignal, iSlot);
            // 0.5 is the neutral depth, so a modulator connected later starts without effect.
            editSignal(pSignal, [=](ControlSignal& signal) { signal.setSlotDepth(iSlot, 0.5f); });
        }
        routeHeightMotion(*pSignal); // no height drives it any more
    }
}

void SampleQuasarPreset::recallPlayModeControlModulation()
{
    if (isLoading())
        return;
    for (int s = 0; s < (quick.PlayMode == kQuickArp ? 1 : kQuasarSources); ++s) {
        StoredSlot const& stored = m_aPlayModeModulation[s];
        // Bow has two signals for a source, and both get the same modulator.
        for (ControlSignal* pSignal : getControlSignalsForPlayModeControl(s))
            editSignal(pSignal, [&](ControlSignal& signal) {
                signal.setSlotActive(kPlayModeModSlot, stored.active);
                signal.setSlotSelector(kPlayModeModSlot, stored.type);
                signal.setSlotId(kPlayModeModSlot, stored.sourceIn(s));
                signal.setSlotDepth(kHiddenDepthSlot, stored.depth);
                // Controls 4 to 7 need kMaxSlot as a second slot; for other modulators it stays
                // disconnected, as clearPlayModeControlModulation left it.
                if (stored.type == kModPerform && stored.source >= 4 && stored.source <= 7) {
                    signal.setSlotActive(kMaxSlot, true);
                    signal.setSlotSelector(kMaxSlot, kModNoteProperty);
                    signal.setSlotId(kMaxSlot, 16);
                }
            });
    }
}

} // namespace QuasarSharedLib2
