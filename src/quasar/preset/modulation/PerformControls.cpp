/*
 * Connects performance controls to their targets, and resets, inverts and swaps them along with
 * all that is stored per control: label, lock, values, active snapshot and the mod wheel's choice.
 * A control reaches a signal through a slot with the selector kModPerform and the control's index;
 * slot depths lie between 0 and 1, where 0.5 has no effect. Inverting and swapping therefore
 * change the slots and the stored values together under m_Mutex. The MIDI part looks for one of
 * four controller places that can be used, then connects it to low-pass filters.
 */
#include "quasar/preset/modulation/SlotWalk.h"
#include <algorithm>
#include <cmath>

// Performance controls: their targets and their labels. Also assigns MIDI controllers to filters.
namespace QuasarSharedLib2 {

bool QuasarPreset::assignPerformKnob(int iControl, char const* pLabel, std::vector<ControlSignal*> vTargets,
                                     float fDepth)
{
    labels[iControl] = pLabel;
    // A depth of 0 sets only the label; the division below relies on this exit.
    if (fDepth == 0.0f)
        return true;
    // The control takes over the smallest value that its targets have, as far as its depth reaches: their own values
    // become lower by as much
    float fLeast = 1.0f;
    for (ControlSignal const* pTarget : vTargets)
        fLeast = std::min<float>(fLeast, pTarget->m_fValue);
    // With a depth of 0.5 and targets at 0.3 and 0.8, the control goes to 0.6 and takes 0.3. The
    // targets drop to 0 and 0.5, and 0.6 * 0.5 from the control brings them back to 0.3 and 0.8.
    const float fKnob = std::clamp(fLeast / std::abs(fDepth), 0.0f, 1.0f);
    const float fTaken = std::abs(fDepth) * fKnob;
    writeSnapshot(iControl, std::clamp<int>(PerCur, 0, 7), fKnob);

    for (ControlSignal* pTarget : vTargets) {
        // A target without a free slot must keep its value, since nothing would add the taken part
        // again.
        const int iSlot = pTarget->getFirstFreeSlot();
        if (iSlot < 0)
            continue;
        pTarget->m_fValue = std::clamp(pTarget->m_fValue - fTaken, 0.0f, 1.0f);
        // Depths from -1 to 1 are stored as 0 to 1: 0.5 becomes 0.75.
        connectSlot(*pTarget, iSlot, kModPerform, iControl, std::clamp((fDepth + 1.0f) * 0.5f, 0.0f, 1.0f));
    }
    return true;
}

bool QuasarPreset::assignPerformKnob(int iControl, char const* pLabel, ControlSignal& target, float fDepth)
{
    return assignPerformKnob(iControl, pLabel, std::vector<ControlSignal*>{ &target }, fDepth);
}

bool QuasarPreset::isPerformKnobLabel(std::string const& sText)
{
    return std::find(labels, labels + 8, sText) != labels + 8;
}

bool QuasarPreset::isAssignedToPerformKnob(ControlSignalCSD const* pSignal)
{
    for (int s = 0; s < pSignal->m_uMaxModulators; ++s)
        if (pSignal->getSlotSelector(s) == kModPerform)
            return true;
    return false;
}

void QuasarPreset::clearPerform(bool bResetOctave, bool bFold, bool bRestoreMode)
{
    setParamToDefault(kPerNum);
    setParamToDefault(kPerCur);
    // Needs the new PerCur. With a different active snapshot, the next turn of a control in mode 2
    // of SnapUpd would count as a move to another snapshot and write the pending value into the
    // old one.
    std::fill(std::begin(m_aActiveSnapshot), std::end(m_aActiveSnapshot), PerCur);
    if (bResetOctave) {
        // A negative RmOctKey means the default; otherwise PerOctav is one higher, so 0 gives 1.
        if (RmOctKey < 0)
            setParamToDefault(kPerOctav);
        else
            PerOctav = RmOctKey + 1;
    }
    if (bRestoreMode)
        setIntParamValue(kSnapUpd, m_iDefaultSnapshotMode);
    setParamToDefault(kPerTime);
    setParamToDefault(kRemixX, kRemixY);
    setParamToDefault(kPerModWl);
    for (int k = 0; k < kPerformSources; ++k) {
        if (!performModulation(k).empty())
            removeModulation(kModPerform, k, bFold);
        if (k < 12)
            setParamToDefault(kCont1Lbl + k);
        else
            labels[k].clear();
        LblAto[k] = true;
        locks[k] = false;
        performValues[k] = {};
    }
    // The weights of the pad add up to 1, so with eight equal snapshots the volume is the same at
    // any position.
    std::fill(std::begin(performVolume.snapshot), std::end(performVolume.snapshot), 0.7943f);
    performVolume.current = performVolume.pending = 0.7943f;
    setParamToDefault(kRemxRate); // the mod wheel isn't reset: it is where the player has it
    setParamToDefault(kPad1Lbl, kPad1Lbl + 7);
    setParamToDefault(kPAhdLbl1, kPAhdLbl1 + 3);
}

// Inverts the control's effect and its values, so that the sound stays the same
void QuasarPreset::invertPerformKnob(int iControl)
{
    const std::lock_guard lock(m_Mutex);
    std::vector<SlotPlace> vPlaces;
    findRoutings(kModPerform, iControl, vPlaces);
    std::vector<ControlSignal*> vDone;
    for (SlotPlace const& place : vPlaces) {
        ControlSignal& signal = *place.m_pSignal;
        // A signal with several slots for this control can be listed more than once. The loop
        // below handles all of its slots, and a second pass would mirror their depths back.
        if (std::find(vDone.begin(), vDone.end(), &signal) != vDone.end())
            continue;
        vDone.push_back(&signal);
        const bool bDepth = place.m_iSlot0 >= 0;
        const float fScale = bDepth ? 1.0f : 2.0f;
        float fValue = signal.m_fValue;
        for (int s = 0; s < signal.m_uMaxModulators; ++s) {
            if (!signal.isSlotActive(s) || signal.getSlotSelector(s) != kModPerform || signal.getSlotId(s) != iControl)
                continue;
            const float fSlotDepth = signal.getSlotDepth(s);
            // The value takes over the full effect of the control, and the depth is mirrored. For
            // a value of 0.2 and a slot depth of 0.75, they become 0.7 and 0.25: a control at 0.4
            // gave 0.2 + 0.5 * 0.4 = 0.4, and at 0.6 now gives 0.7 - 0.5 * 0.6 = 0.4.
            fValue += fScale * (fSlotDepth - 0.5f);
            signal.setSlotDepth(s, std::clamp(1.0f - fSlotDepth, 0.0f, 1.0f));
        }
        if (!bDepth && isMultiplied(place.m_iParamID))
            continue; // the mirrored depth is all that levels need
        // If the value would leave its range, a modulator that is always at its maximum adds the rest
        signal.m_fValue = std::clamp(fValue, 0.0f, 1.0f);
        // In units of slot depth: a value of 1.3 is cut to 1, the rest is 0.3 / 2 = 0.15 and the
        // new slot gets 0.65. Without a free slot the rest is dropped.
        const float fOver = (fValue - signal.m_fValue) / fScale;
        if (const int iFree = signal.getFirstFreeSlot(); fOver != 0.0f && iFree >= 0)
            connectSlot(signal, iFree, kModNoteProperty, 16, std::clamp(fOver + 0.5f, 0.0f, 1.0f));
    }
    PerformValueBlock& block = performValues[iControl];
    for (TShared<float>& f : block.snapshot)
        f = 1.0f - f;
    block.current = 1.0f - block.current;
    block.pending = 1.0f - block.pending;
    // From here on, values of PerModWl mean that the wheel moves the control the other way
    constexpr int kInverted = 16;
    if (PerModWl == iControl)
        PerModWl = iControl + kInverted;
    else if (PerModWl == iControl + kInverted)
        PerModWl = iControl;
}

void QuasarPreset::swapPerformKnobs(int idA, int idB)
{
    if (idA == idB || idA < kContrl1 || idA > kEnvRel || idB < kContrl1 || idB > kEnvRel)
        return;
    const std::lock_guard lock(m_Mutex);
    const int iA = idA - 1, iB = idB - 1;
    swapModulator(kModPerform, iA, kModPerform, iB);

    // The envelope's controls keep their names
    const auto label = [&](int i) { return i < 12 ? labels[i].Get() : PAhdLbl[i - 12]; };
    // Both names are copied first, because labels[iA] is overwritten before labels[iB] is written.
    const std::string sA = label(iA), sB = label(iB);
    if (iA < 12)
        labels[iA] = sB;
    if (iB < 12)
        labels[iB] = sA;
    std::swap(LblAto[iA], LblAto[iB]);
    std::swap(performValues[iA], performValues[iB]);
    std::swap(m_aActiveSnapshot[iA], m_aActiveSnapshot[iB]);
    if (PerModWl == iA || PerModWl == iB)
        PerModWl = PerModWl == iA ? iB : iA;
}

void QuasarPreset::updatePerformControlsInSampleQuasarPreset()
{
    // While source A or B loops from start to end, the controls of C or D set its end
    const bool aEndControl[4] = { false, false, getSourceLoopMode(0) == kLoopStartEnd,
                                  getSourceLoopMode(1) == kLoopStartEnd };
    for (int s = 0; s < kQuasarSources; ++s) {
        if (sources[s].On || aEndControl[s])
            continue;
        // Source s owns the controls s and s + 4, so source 2 has 2 and 6.
        for (int iControl : { s, s + 4 }) {
            removeModulation(kModPerform, iControl, false);
            setParamToDefault(kCont1Lbl + iControl);
        }
        autoAssignPerformControls(false, s + 1, false, true);
    }
    initialiseSnapshots(true, nullptr, nullptr);
}

// MIDI controllers

int QuasarPreset::findSuitableMidiCtrlIndexForController(int iController)
{
    int aUses[4] = {};
    forEachSlot(*this, [&](SlotPlace const& place) {
        if (place.isActive() && place.type() == kModMidi)
            ++aUses[place.source()];
        return place.isActive();
    });
    // Followers use controllers without a slot, so they are counted separately. The cast also
    // rejects a negative Src, which would index before aUses.
    for (int i = 0; i < EfNum; ++i)
        if (isEnvFollowerInUse(i) && envFollowers[i].Type == kModMidi && unsigned(envFollowers[i].Src) < 4)
            ++aUses[envFollowers[i].Src];

    int iFound = -1;
    for (int n = 0; n < 4; ++n) {
        // MIDICtrl holds the controller's number less one, as autoAssignMidiCtrlToLPFilters stores
        // it.
        const int iFollowed = MIDICtrl[n] + 1;
        if (MIDICtrl[n] < 1)
            continue;
        // The assignment makes 71 to 78 bipolar: none of them may be in use
        if (aUses[n] && (iFollowed == iController || (iFollowed >= 71 && iFollowed <= 78)))
            return -1;
        if (iFollowed == iController && iFound == -1)
            iFound = n;
    }
    // If no place follows the controller yet, the downward loop leaves the lowest unused one; -1
    // remains if all four are in use.
    if (iFound == -1)
        for (int n = 3; n >= 0; --n)
            if (!aUses[n])
                iFound = n;
    return iFound;
}

void QuasarPreset::autoAssignMidiCtrlToLPFilters(int iController, float fAmount)
{
    const int iSource = findSuitableMidiCtrlIndexForController(iController);
    if (iSource == -1)
        return;
    constexpr int kLastLowPass = 8;
    bool bAssigned = false;
    const auto assign = [&](FilterSettings& filter) {
        if (filter.On && filter.Type >= 0 && filter.Type <= kLastLowPass)
            bAssigned |= addMidiCtrlModToCS(&filter.Cut, iSource, fAmount, true);
    };
    for (FilterSettings& filter : mainFilters)
        assign(filter);
    for (SourceSettings& source : sources)
        for (FilterSettings& filter : source.F)
            assign(filter);
    // The place changes its controller only if a filter was connected; otherwise it keeps what it
    // had.
    if (bAssigned) {
        MIDICtrl[iSource] = iController - 1;
        MIDICtrlBipolar = true;
    }
}

bool QuasarPreset::addMidiCtrlModToCS(ControlSignal* pSignal, int iSource, float fDepth, bool bSigned)
{
    const int iSlot = pSignal->getFirstFreeSlot();
    if (iSlot < 0)
        return false;
    connectSlot(*pSignal, iSlot, kModMidi, iSource, bSigned ? fDepth * 0.5f + 0.5f : fDepth);
    return true;
}

} // namespace QuasarSharedLib2
