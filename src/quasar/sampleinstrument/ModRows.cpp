/*
 * Carries the choice in a modulator row, its switch and its depth into the modulation slots of the
 * signals concerned. The methods work on the signal of CSCur or, for a play mode's control, on the
 * signals that it drives, and rowsOfTarget translates between rows and slots. Waveform Y needs an
 * extra slot, kMaxSlot, besides the row's own, so edits of a row also renew that slot and the
 * routing of heights and motion.
 */
#include "quasar/sampleinstrument/QuickParams.h"
#include "quasar/sampleinstrument/SampleQuasarPreset.h"
#include <algorithm>

// The rows of the editor: which modulators the selected parameter has, and how much they do. If a play mode's control
// is selected, the rows belong to the parameter that it drives
namespace QuasarSharedLib2 {

void SampleQuasarPreset::setModSource(int iRow, int iValue)
{
    struct Modulator
    {
        ModType type;
        int source;
    };
    // Indexed by the menu's number, in the order of kModSources; the empty entries are the
    // separators. modSourceOfSlot is the reverse and has to change together with this table.
    static constexpr Modulator kModulators[25] = {
        { kModNone, 0 },
        { kModPerform, 4 },
        {},
        { kModNoteProperty, 0 },
        { kModNoteProperty, 2 },
        { kModNoteProperty, 3 },
        { kModNoteProperty, 15 },
        { kModPerform, 16 },
        {},
        { kModNoteProperty, 5 },
        { kModNoteProperty, 6 },
        { kModNoteProperty, 11 },
        {},
        { kModAhdsr, 0 },
        { kModAhdsr, 1 },
        { kModLfo, 8 },
        { kModLfo, 4 },
        { kModLfo, 5 },
        { kModLfo, 6 },
        { kModLfo, 7 },
        { kModLfo, 9 },
        { kModMidi, 0 },
        { kModMidi, 1 },
        { kModMidi, 2 },
        { kModMidi, 3 },
    };
    constexpr int kWaveformY = 1;
    // Has to be read before the next line overwrites it, because a step away from "None" is
    // recognised by it further down.
    const int iBefore = quick.ModSource[iRow], idSelected = quick.SelectedParamID;
    quick.ModSource[iRow] = iValue;
    const bool bSeparator = iValue == 2 || iValue == 8 || iValue == 12;
    ModRow aRows[4];
    const int iRows = rowsOfTarget(idSelected, aRows);
    ModRow const* const pRow = std::find_if(aRows, aRows + iRows, [=](ModRow const& row) { return row.row == iRow; });
    // A row can be absent: a play mode's control has just row 2, and positions have rows 0 to 2.
    // In these cases the number stays in quick.ModSource, but no slot is touched.
    if (iValue < 0 || iValue >= 25 || bSeparator || pRow == aRows + iRows)
        return;

    const bool bControl = isPlayModeControl(idSelected);
    // Selecting a volume leaves SCur alone, so the source comes from the id: kAAmp + 2 gives 2.
    // While repeatModRow applies a change to another source, the selected id still names the first
    // one and SCur is the one to use.
    const int iSource = OfSources(idSelected, kAAmp) && !m_bApplyingToSource ? idSelected - kAAmp : SCur.Get();
    const int iSlot = pRow->slot;
    Modulator modulator = kModulators[iValue];
    // The waveform's id is 4 plus the source, so source 2 gets 6.
    if (iValue == kWaveformY)
        modulator.source += iSource;
    const DrivenSignals signals =
        bControl ? getControlSignalsForPlayModeControl(iSource) : DrivenSignals{ { signalOf(CSCur) }, 1 };
    for (ControlSignal* pSignal : signals) {
        if (!pSignal) // no target is chosen
            continue;
        editSignal(pSignal, [&](ControlSignal& signal) {
            // The extra slot serves the whole signal, not one row. It goes off here and is
            // switched on again below if some slot still has an active Waveform Y.
            signal.setSlotActive(kMaxSlot, false);
            signal.setSlotSelector(iSlot, modulator.type);
            signal.setSlotId(iSlot, modulator.source);
        });
        if (iValue == kWaveformY)
            setMaxPropertyDepthForWaveformYModulator(pSignal, iSlot);
    }
    renewHeightRouting();
    assignMotionMSEGsToWaveformYTargets();
    if (iValue != 0) {
        {
            const OnlyHere guard(*this); // each source switches its own on
            setAndNotify(QuasarModSlotParam(kMr1On, iSlot), 1);
        }
        // Going from "None" to a modulator starts at full depth; changing from one modulator to
        // another keeps the depth that was set.
        if (iBefore == 0) { // other sources that are edited follow
            const QuasarParamID idDepth = QuasarModSlotParam(kMr1Depth, bControl ? int(kHiddenDepthSlot) : iSlot);
            setFloat(idDepth, 1.0f);
            notify(idDepth);
        }
    }
    assignModmapToPlayModeControlModulation(iSource);
    if (const int i = slotWithActiveWaveformYModulation(); i != -1)
        setOnForWaveformYMaxModulation(iSource, i, true);
    updatePerformModulationCache();
    updateModulationIDsAndArcs();
    buildTargetsToSourceMap();
}

void SampleQuasarPreset::setSlotOn(int iSlot, bool bOn)
{
    renewHeightRouting();
    if (isPlayModeControl(quick.SelectedParamID)) {
        // The driven signals can differ in their number of slots, so the limit is tested for each.
        for (ControlSignal* pSignal : getControlSignalsForPlayModeControl(SCur))
            if (iSlot < pSignal->m_uMaxModulators)
                switchSlot(pSignal, iSlot, bOn);
        updatePerformModulationCache();
    } else
        QuasarPreset::setBoolParamValue(QuasarModSlotParam(kMr1On, iSlot), bOn);
    assignModmapToPlayModeControlModulation(SCur);
    assignMotionMSEGsToWaveformYTargets();
    ModRow aRows[4];
    // The slot is turned back into a row, for a position slot 8 into row 1. A slot without a row
    // leaves the arcs as they are.
    const int iRows = rowsOfTarget(quick.SelectedParamID, aRows);
    for (int i = 0; i < iRows; ++i)
        if (aRows[i].slot == iSlot) {
            setOnForWaveformYMaxModulation(SCur, aRows[i].row, bOn);
            updateModulationIDsAndArcs();
        }
}

void SampleQuasarPreset::followSlotDepth(int iSlot, float fValue)
{
    // Slots 4 to 6 belong to no ordinary row or position row, and the subtraction of 7 below would
    // give a negative index for them.
    if (iSlot > 3 && iSlot < 7)
        return;
    const bool bControl = isPlayModeControl(quick.SelectedParamID);
    const DrivenSignals signals =
        bControl ? getControlSignalsForPlayModeControl(SCur) : DrivenSignals{ { signalOf(CSCur) }, 1 };
    const bool bWaveformY = quick.ModSource[iSlot < 4 ? iSlot : iSlot - 7] == 1;
    renewHeightRouting();
    for (ControlSignal* pSignal : signals) {
        if (!pSignal || iSlot >= pSignal->m_uMaxModulators)
            continue;
        editSignal(pSignal, [=](ControlSignal& signal) {
            // The depth is written here for driven signals only. For Waveform Y the extra slot is
            // set up again in the same edit, whichever kind of target is selected.
            if (bControl)
                signal.setSlotDepth(iSlot, fValue);
            if (bWaveformY) {
                signal.setSlotSelector(kMaxSlot, kModNoteProperty);
                signal.setSlotId(kMaxSlot, 16);
            }
        });
        if (bWaveformY)
            setMaxPropertyDepthForWaveformYModulator(pSignal, iSlot);
    }
    assignMotionMSEGsToWaveformYTargets();
    assignModmapToPlayModeControlModulation(SCur);
}

// On the audio thread, with the preset's mutex: when the depth of a height changes, so does the constant that takes
// back its middle
void SampleQuasarPreset::keepHeightInMiddle(int iSlot)
{
    constexpr int kWaveformY = 1;
    ControlSignal* const pSignal = signalOf(CSCur);
    // The test for slots 4 to 6 must come before the lookup: slot 8 reads row 1, but slot 4 would
    // read index -3.
    if (!pSignal || isPlayModeControl(quick.SelectedParamID) || In(iSlot, 4, 6) ||
        quick.ModSource[iSlot < 4 ? iSlot : iSlot - 7] != kWaveformY)
        return;
    setMaxPropertyDepthForWaveformYModulator(pSignal, iSlot);
    if (!OfSources(pSignal->m_iParamID, kAPos)) // positions have another motion in that slot
        routeHeightMotion(*pSignal);
}

} // namespace QuasarSharedLib2
