/*
 * Fills, stores and swaps the eight snapshots of the performance controls, and estimates how high
 * a signal can get with the first one. Each control has a block with its current value and one
 * value for each snapshot, and the volume has a block of the same kind. Storing copies current
 * values into a snapshot; swapping exchanges stored values and then reads the current ones again.
 */
#include "quasar/preset/modulation/SlotWalk.h"
#include <algorithm>
#include <cmath>

// Snapshots of the performance controls
namespace QuasarSharedLib2 {

// The values of the current snapshot are the starting point. Without bRandomise they are copied to
// all eight; with it, the other seven get random values around them. A null pControls chooses all
// controls. When it is given, a control without a label is reset if chosen and otherwise left
// alone.
void QuasarPreset::initialiseSnapshots(bool bRandomise, bool const* pControls, bool const* pSnapshots)
{
    const int iCurrent = std::clamp<int>(PerCur, 0, 7);
    for (int k = 0; k < kPerformSources; ++k) {
        PerformValueBlock& block = performValues[k];
        const float fValue = block.snapshot[iCurrent];
        const bool bChosen = !pControls || pControls[k];
        const std::string sLabel = labels[k];
        if (pControls && sLabel.empty()) {
            if (bChosen)
                block = {};
            continue;
        }
        if (!bRandomise) {
            if (bChosen)
                std::fill(std::begin(block.snapshot), std::end(block.snapshot), block.pending = fValue);
            continue;
        }
        double dDeviation = k == 1 || k == 5 ? 0.1f : k >= 12 && k <= 15 ? 0.05f : 0.5f;
        float fLow = 0.0f, fHigh = 1.0f;
        // These limits go by the exact text of the label. Delay Time at 0.4 can't fall below 0.3,
        // and Delay F-back at 0.4 can't rise above 0.5.
        if (sLabel == "Arp Mode") { // off stays off, and on stays on
            if (fValue == 0.0f)
                dDeviation = 0.0;
            else
                fLow = 0.125f;
        } else if (sLabel == "Delay Time")
            fLow = std::clamp(fValue - 0.1f, 0.0f, 1.0f);
        else if (sLabel == "Delay F-back")
            fHigh = std::clamp(fValue + 0.1f, 0.0f, 1.0f);
        // Controls that aren't chosen vary only in the snapshots that pSnapshots marks.
        for (int i = 0; i < 8; ++i)
            if (i != iCurrent && (bChosen || (pSnapshots && pSnapshots[i])))
                writeSnapshot(k, i, std::min(std::max(float(fValue + dDeviation * gaussian()), fLow), fHigh));
    }
}

void QuasarPreset::storeSnapshot(int iSnapshot)
{
    if (iSnapshot < 0 || iSnapshot > 7)
        iSnapshot = std::clamp<int>(PerCur, 0, 7);
    // Has to come before the writes, after which iSnapshot itself holds the current values.
    findNearestSnapshot();
    for (int i = 0; i <= kVolumeBlock; ++i)
        writeSnapshot(i, iSnapshot, performBlock(i).current);
    PadLbl[iSnapshot] = PadLbl[labelledSnapshot];
}

void QuasarPreset::swapSnapshots(int iA, int iB)
{
    if (iA < 0 || iA > 7 || iB < 0 || iB > 7)
        return;
    for (int i = 0; i <= kVolumeBlock; ++i) {
        std::swap(performBlock(i).snapshot[iA], performBlock(i).snapshot[iB]);
        // When 2 and 5 are swapped, an active 2 becomes 5, 5 becomes 2, and 3 stays.
        TShared<int>& iActive = m_aActiveSnapshot[i]; // the value that an edit has replaced moves along
        iActive = iActive == iA ? iB : iActive == iB ? iA : iActive.Get();
    }
    std::swap(PadLbl[iA], PadLbl[iB]);
    for (int k = 0; k < kPerformSources; ++k)
        performValues[k].current = getPerformValue(k);
    performVolume.current = getPerformVolumeValue();
}

// Takes performance controls at their value in the first snapshot and other modulators at full
// level. Depths are worked out first by the same function, with bBipolar handed down from the slot
// they belong to. Value 0.2, depth 0.7 and a control at 0.5 give 0.2 + 0.4 * 0.5 = 0.4.
float QuasarPreset::getMaxValueForSnapshotOne(ControlSignal* pSignal, bool bBipolar) const
{
    // Only a parameter's own signal has 10 slots. Its amounts count double and can multiply; those
    // of depths do neither.
    const bool bParameter = pSignal->m_uMaxModulators == 10;
    float fValue = pSignal->m_fValue;
    for (int s = 0; s < pSignal->m_uNumModulators; ++s) {
        const int iType = pSignal->getSlotSelector(s), iSource = pSignal->getSlotId(s);
        if (!pSignal->isSlotActive(s) || iType == kModNone)
            continue;
        const bool bSlotBipolar = bParameter ? isModBiPolar(iType, iSource) : bBipolar;
        ControlSignal* pDepth = pSignal->getSlotSignal(s);
        const float fDepth = pDepth ? getMaxValueForSnapshotOne(pDepth, bSlotBipolar) : pSignal->getSlotDepth(s);
        const float fMiddle = bSlotBipolar ? 0.5f : 0.0f;
        float fSource = fMiddle + (iType == kModPerform ? performValues[iSource].snapshot[0].Get() : 1.0f);
        if (const int iModMap = pSignal->getSlotOption(s); iModMap >= 1 && iModMap <= kQuasarModMaps)
            fSource = modMapCurves[iModMap - 1].getCurveValueAt(fSource);
        fValue = modulatedValue(fValue, (bParameter ? 2.0f : 1.0f) * (fDepth - 0.5f), fSource, fMiddle,
                                bParameter && isMultiplied(pSignal->m_iParamID));
    }
    return std::clamp(fValue, 0.0f, 1.0f);
}

} // namespace QuasarSharedLib2
