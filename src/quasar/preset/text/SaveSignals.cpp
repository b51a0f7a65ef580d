/*
 * Appends values to the save manager's text that need more than one number. A control signal
 * becomes a line with its value, followed by indented lines for its modulation slots, whose depths
 * go through the same method again. Curves and markers become a line with two counts and then rows
 * of numbers, while steps become one named line per property. Numbers that aren't finite are
 * replaced on the way, so NaN and infinity don't reach the text. Fields are told apart by their
 * position, so their order matters.
 */
#include "quasar/preset/parameters/ParameterTable.h"
#include "quasar/preset/modulation/SlotWalk.h"
#include "quasar/preset/text/Numbers.h"
#include "quasar/preset/text/QuasarSaveManager.h"
#include <algorithm>
#include <cmath>

// Values that take several lines: modulated ones, curves, markers and steps
namespace QuasarSharedLib2 {

static float Finite(float f, float fOtherwise) { return std::isfinite(f) ? f : fOtherwise; }

void QuasarSaveManager::saveControlSignal(std::string_view sKey, ControlSignalCSD const& shared, bool bModulation)
{
    ControlSignalCSD signal = shared; // the song may be changing its slots; neither waits for the other
    saveSignalLevel(sKey, signal, 0, bModulation);
}

// With its slots, whose depths are signals again: two more blanks in front of each level
void QuasarSaveManager::saveSignalLevel(std::string_view sKey, ControlSignal& signal, int iLevel, bool bModulation)
{
    // Value and smoothing are written with four decimals, as are the plain depths at the innermost
    // level.
    const auto number = [this](float f) { appendNumber(m_sText, f, 4); };
    const bool bAllSlots = hasFlag(kSaveFlagSampleInstrument);
    // Whole presets also keep slots that are switched off. Parts of presets don't, because they don't bring the
    // modulators of such slots along.
    const bool bOffToo = m_eMode >= kSaveModePresetFile;
    const auto isKept = [&](int n) { return signal.isSlotActive(n) || (bOffToo && signal.getSlotSelector(n)); };
    // iUsed is one past the last kept slot, iActive the number of kept slots. With slots 0 and 2
    // kept they are 3 and 2. Without bModulation both stay 0, and no slot is written.
    int iUsed = 0, iActive = 0;
    for (int n = 0; bModulation && n < signal.m_uMaxModulators; ++n)
        if (isKept(n)) {
            iUsed = n + 1;
            ++iActive;
        }

    m_sText.append(size_t(2 * iLevel), ' ');
    beginLine(sKey);
    // Only the outermost signal is looked up under its own parameter. Depths inside slots ask for
    // ID 0, and without a record the fallback is 0.5.
    ParameterInfoRecord const* pRecord = getParameterInfoRecord(iLevel == 0 ? signal.m_iParamID.Get() : 0);
    number(Finite(signal.m_fValue, pRecord ? pRecord->defaultValue.m_f : 0.5f));
    // The text holds twice the square of the stored smoothing: 0.1 is written as 0.02. Getting it
    // back takes the root of half the number.
    const float fSmoothing = 2 * signal.m_fSmoothing * signal.m_fSmoothing;
    // The mark matters only while the value is exactly 0.5. Any other value is written without it.
    const bool bMoved = signal.m_bMovedByType && signal.m_fValue == 0.5f;
    // The fields after the value have no names, so each one needs those before it. A moved signal
    // without slots or smoothing therefore gets its value, then 0, 0 and 1.
    if (iActive || fSmoothing != 0 || bMoved) {
        m_sText += ' ';
        number(Finite(fSmoothing, 0));
    }
    // The count must match the slot blocks that follow: with gaps included if all slots are
    // written, otherwise only the kept ones. For slots 0 and 2 that is 3 or 2.
    if (iActive || bMoved)
        (m_sText += ' ') += std::to_string(iActive && bAllSlots ? iUsed : iActive);
    if (bMoved)
        m_sText += " 1"; // earlier versions ignore it
    endLine();

    const std::string sIndent(size_t(2 * iLevel + 2), ' ');
    for (int n = 0; iActive && n < iUsed; ++n) {
        const bool bOn = signal.isSlotActive(n);
        // With bAllSlots a gap is written too, so the slots behind it keep their positions.
        if (!isKept(n) && !bAllSlots)
            continue;
        // In parts of presets, a slot that is switched off can get here only as such a gap. It is
        // written without its type, and with ID 0 if it had one.
        const int iType = bOn || bOffToo ? signal.getSlotSelector(n) : kModNone;
        int iID = bOn || bOffToo || signal.getSlotSelector(n) == kModNone ? signal.getSlotId(n) : 0;
        // Without the flag, the text names the follower's source instead of its number. The limit
        // keeps the number from going past the last modulator.
        if (iType == kModEnvFollower && !hasFlag(kSaveFlagNewEnvFollowers))
            iID = m_pPreset->getEnvFollowerSource(std::min(iID, kQuasarModulators - 1));
        else
            iID = plainSource(iType, iID);
        m_sText += sIndent;
        // A leading 0 marks a slot that is switched off but has a type: type 3 gives "3" when on
        // and "0 3" when off.
        saveStringValue("Type", (bOn || !iType ? "" : "0 ") + std::to_string(iType)); // earlier versions drop type 0
        for (const auto& [pKey, iValue] : { std::pair{ "Id", iID }, { "ModMap", signal.getSlotOption(n) } }) {
            m_sText += sIndent;
            saveIntValue(pKey, iValue);
        }
        // Signals nest up to level 2. The slots of that innermost level write their depth as a
        // plain number, which ends the recursion.
        if (iLevel < 2)
            saveSignalLevel("Depth", *signal.getSlotSignal(n), iLevel + 1, bModulation);
        else {
            m_sText += sIndent;
            saveFloatValue("Depth", Finite(signal.getSlotDepth(n), 0.5f), 4);
        }
    }
}

template <class At> static void AppendRow(std::string& sText, int iPoints, int iDecimals, At&& at)
{
    // Each number is followed by a tab, the last one too. The caller ends the line.
    for (int i = 0; i < iPoints; ++i) {
        const double d = at(i);
        appendNumber(sText, std::isfinite(d) ? d : 0, iDecimals);
        sText += '\t';
    }
}

void QuasarSaveManager::saveEnvelope(std::string_view sKey, Envelope const& shared)
{
    std::unique_lock lock(m_pPreset->m_Mutex); // in a bounce, the song may be replacing the curve
    const Envelope envelope = shared;
    // Released before the numbers are formatted, so the song waits only for the copy.
    lock.unlock();
    const int iPoints = envelope.getNumPoints(), iRows = envelope.getNumValuesPerPoint();
    // The counts tell how much follows: "3 1" means a row of three positions and one row of three
    // values.
    saveStringValue(sKey, std::to_string(iPoints) + ' ' + std::to_string(iRows));
    AppendRow(m_sText, iPoints, 8, [&](int i) { return envelope.getX(i); });
    endLine();
    for (int k = 0; k < iRows; ++k) {
        AppendRow(m_sText, iPoints, 8, [&](int i) { return envelope.getValue(i, k); });
        endLine();
    }
}

void QuasarSaveManager::saveWarpPoints(std::string_view sKey, WarpPoints const& points)
{
    const int iPoints = points.getNumPoints();
    // Same layout as an envelope with one value per point, but with 16 decimals instead of 8.
    saveStringValue(sKey, std::to_string(iPoints) + " 1");
    AppendRow(m_sText, iPoints, 16, [&](int i) { return points.getX(i); });
    endLine();
    AppendRow(m_sText, iPoints, 16, [](int) { return 0.0; }); // markers have no values; readers expect a row
    endLine();
}

// Steps stand in columns: a line for each of their properties, whose names take eight characters
template <class At> static void AppendSteps(std::string& sText, char const* pName, int iCount, At&& at)
{
    sText += pName;
    for (int i = 0; i < iCount; ++i) {
        const auto value = at(i);
        // value is declared const, so its type is const bool. Comparing with plain bool would send
        // the flags to the number branch.
        if constexpr (std::is_same_v<decltype(value), const bool>)
            sText += value ? "1     " : "0     ";
        else {
            appendNumber(sText, Finite(value, 0), 6);
            sText += ' ';
        }
    }
    sText += "\r\n";
}

void QuasarSaveManager::saveStepSeqData(SequencerSettings const& seq)
{
    // The arrays are read only up to kQuasarSteps, even if NStep is larger.
    const int iCount = std::min<int>(seq.NStep, kQuasarSteps);
    AppendSteps(m_sText, "Value = ", iCount, [&](int i) { return seq.values[i]; });
    AppendSteps(m_sText, "Tie =   ", iCount, [&](int i) { return seq.ties[i]; });
    AppendSteps(m_sText, "Length =", iCount, [&](int i) { return seq.lengths[i]; });
    AppendSteps(m_sText, "Swing = ", iCount, [&](int i) { return seq.swings[i]; });
}

void QuasarSaveManager::saveArpStepData(ArpStep const* pSteps, int iCount)
{
    iCount = std::min(iCount, kQuasarSteps);
    // The type of the member picks the format in AppendSteps: bool members become flags, others
    // numbers.
    const auto line = [&](char const* pName, auto pMember) {
        AppendSteps(m_sText, pName, iCount, [&](int i) { return pSteps[i].*pMember; });
    };
    line("Tie =   ", &ArpStep::Tie);
    line("Length =", &ArpStep::Length);
    line("Swing = ", &ArpStep::Swing);
    line("Amp =   ", &ArpStep::Amp);
    line("Tune =  ", &ArpStep::Tune);
    line("Pan =   ", &ArpStep::Pan);
    line("ArpMod1=", &ArpStep::ArpMod1);
    line("ArpMod2=", &ArpStep::ArpMod2);
    line("StrmRat=", &ArpStep::StrmRat);
}
}
