// Before version 91 there was one arpeggiator, whose patterns were sequencers. It plays for the sources that ArpSrc
// names, and has the place of that arpeggiator: legacyArp
#include "quasar/preset/modulation/SlotWalk.h"
#include "quasar/preset/parameters/ParameterAccess.h"
#include "quasar/preset/text/QuasarLoadManager.h"
#include <algorithm>

namespace QuasarSharedLib2 {

// Turns one sequencer section into pattern iPattern of the arpeggiator. Without such a section it
// returns false and has changed nothing.
bool QuasarPreset::loadLegacyArp(QuasarLoadManager& loader, int iPattern, int iArp)
{
    if (!loader.readSection(kSectionSeq))
        return false;
    const int iVersion = loader.getVersion();
    ArpSettings& arp = arps[arpIndex(iArp)];
    // Takes in the attack and release signals of the sequencer, which are then dropped.
    ControlSignalCSD unused;
    int iRate = 0, iSteps = 0, iTrigger = arp.Trig[iPattern], iQuant = arp.Quant[iPattern];
    loader.readIntParamValue(iTrigger, kSeqTrig);
    loader.readIntParamValue(iQuant, kSeqQuant);
    arp.Trig[iPattern] = arp.storedTrig[iPattern] = std::clamp(iTrigger, 0, 7);
    arp.Quant[iPattern] = limitParamInt(*this, *getParameterInfoRecord(kArpQuant), iQuant);
    // Older presets hold the rate as a whole number up to 31 instead of a signal: 31 becomes 1.0.
    // Just the value is set then.
    if (iVersion >= 76)
        loader.readControlSignalParam(arp.Rat[iPattern], kSeqDur);
    else {
        loader.readIntParamValue(iRate, kSeqDur);
        arp.Rat[iPattern].m_fValue = std::clamp(float(iRate) / 31.0f, 0.0f, 1.0f);
    }
    loader.readControlSignalParam(arp.Shf[iPattern], kSeqShuff);
    loader.readControlSignalParam(unused, kSeqAttck);
    loader.readControlSignalParam(arp.Sus[iPattern], kSeqSustn);
    loader.readControlSignalParam(unused, kSeqRelse);
    loader.readIntParamValue(iSteps, kSeqNStep);
    // Limited before the steps are read, because this count is passed on with an array that is
    // used for kQuasarSteps entries.
    arp.NStep[iPattern] = std::clamp(iSteps, 0, kQuasarSteps);
    loader.readArpStepData(arp.steps[iPattern], arp.NStep[iPattern], true);
    return true;
}

static void SwapSignals(ControlSignalCSD& a, ControlSignalCSD& b)
{
    std::swap(a, b);
    // The IDs belong to the places, not to the contents, so this gives each signal its own back
    // after the full swap.
    std::swap(a.m_iParamID, b.m_iParamID);
}

// Exchanges the contents of two arpeggiators, so the settings of the target aren't lost but end up
// in the old place. A setting that isn't swapped here stays where it was; remember this when
// adding one to ArpSettings.
void QuasarPreset::switchArpLegacySource(int iArp)
{
    iArp = std::clamp(iArp, 0, kQuasarArps - 1);
    if (iArp == legacyArp)
        return;
    const std::lock_guard lock(m_Mutex);
    ArpSettings &a = arps[legacyArp], &b = arps[iArp];
    for (ControlSignalCSD ArpSettings::*p :
         { &ArpSettings::Oct, &ArpSettings::Mod, &ArpSettings::KVl, &ArpSettings::Spl, &ArpSettings::Lat })
        SwapSignals(a.*p, b.*p);
    std::swap(a.Sync, b.Sync);
    std::swap(a.CycleReset, b.CycleReset);
    std::swap(a.steps, b.steps);
    std::swap(a.NStep, b.NStep);
    std::swap(a.Quant, b.Quant);
    std::swap(a.Trig, b.Trig);
    std::swap(a.storedTrig, b.storedTrig);
    for (int p = 0; p < kQuasarArpPatterns; ++p) {
        SwapSignals(a.Rat[p], b.Rat[p]);
        SwapSignals(a.Shf[p], b.Shf[p]);
        SwapSignals(a.Sus[p], b.Sus[p]);
    }
    // Still under the lock, so others who take it see the moved contents and the new index
    // together.
    legacyArp = iArp;
}

void QuasarPreset::switchOffLegacyArpMode()
{
    if (!LegV1Arp) { // it is only on during a load
        legacyArp = 0;
        return;
    }
    const std::lock_guard lock(m_Mutex);
    // All patterns have the rate, swing and length of the first now
    ArpSettings& arp = arps[legacyArp];
    // Cur picks one of 16 patterns by rounding: 0.2 * 15 + 0.5 = 3.5 gives pattern 3. Pattern 0
    // needs no copying.
    if (const int p = std::clamp(int(arp.Cur.m_fValue * 15.0f + 0.5f), 0, 15); p > 0) {
        copySignal(arp.Rat[0], arp.Rat[p]);
        copySignal(arp.Shf[0], arp.Shf[p]);
        copySignal(arp.Sus[0], arp.Sus[p]);
        arp.Trig[0] = arp.Trig[p];
        arp.storedTrig[0] = arp.storedTrig[p];
    }
    LegV1Arp = false;
    legacyArp = 0;
}

// Evaluates a signal from its base value, performance controls and the one constant note property;
// slots with other sources add nothing. Value 0.2 with depth 0.75 and a control at 1.0 gives 0.45,
// or 0.7 where depths count double.
float QuasarPreset::getCSValueInInitialState(ControlSignal* pSignal)
{
    constexpr int kAlwaysFull = 16;                                     // note property
    const float fScale = pSignal->m_uMaxModulators == 10 ? 2.0f : 1.0f; // depths move half as far
    float fValue = pSignal->m_fValue;
    for (int n = 0; n < pSignal->m_uNumModulators; ++n) {
        const int iType = pSignal->getSlotSelector(n), iSource = pSignal->getSlotId(n);
        const bool bFull = iType == kModNoteProperty && iSource == kAlwaysFull;
        if (!pSignal->isSlotActive(n) || (iType != kModPerform && !bFull))
            continue;
        float fSource = bFull ? 1.0f : std::clamp(getPerformValue(iSource), 0.0f, 1.0f);
        // Options count maps from 1; one outside the range leaves the source unshaped.
        if (const int iMap = pSignal->getSlotOption(n); iMap >= 1 && iMap <= kQuasarModMaps)
            fSource = modMapCurves[iMap - 1].getCurveValueAt(fSource);
        ControlSignal* pDepth = pSignal->getSlotSignal(n);
        // A depth may be modulated itself, so it is evaluated the same way, down to slots that
        // have no signal of their own.
        const float fDepth = pDepth ? getCSValueInInitialState(pDepth) : pSignal->getSlotDepth(n);
        fValue += fScale * (fDepth - 0.5f) * fSource;
    }
    // Limited only after the last slot, so contributions that go beyond the range can still cancel
    // out.
    return std::clamp(fValue, 0.0f, 1.0f);
}
}
