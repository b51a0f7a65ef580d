/*
 * Turns lines of preset text into values that take more than one line, and brings what earlier
 * versions wrote into today's numbering on the way. readControlSignalParam takes the base line of
 * a modulated value; readCSVals then reads the slots below it as StoredSlot, has translateSlot
 * renumber them and calls itself for slots that modulate a depth. The readers share one position
 * in the text, so lines whose content is dropped still have to be passed. Curves are built in a
 * local object and handed over when complete, whereas steps go straight into the caller's arrays.
 */
#include "quasar/preset/parameters/ParameterAccess.h"
#include "quasar/preset/text/LegacyNames.h"
#include "quasar/preset/text/Numbers.h"
#include "quasar/preset/text/QuasarLoadManager.h"
#include <algorithm>
#include <cmath>

// Values that take several lines: modulated ones, curves, markers and steps
namespace QuasarSharedLib2 {

static constexpr int kAftertouch = 16;   // kNoteMax, which is always 1
static constexpr int kFirstByPitch = 26; // kNoteKeyFollowPitchFixed

// --- Numbers of note properties in earlier versions

int QuasarLoadManager::notePropertyType(int iID, bool& bBipolarAftertouch, bool& bPolyAftertouch, bool bBipolar,
                                        int iVersion) const
{
    // The index is the old number, the entry the present one: old 8 becomes 11 and old 17 becomes
    // 2. Old 2, 3, 14 and 15 all become 3, so what sets them apart survives only in the two flags,
    // which must be set before iID is replaced.
    static constexpr int kBefore144[] = { 0, 1, 3, 3, 4, 5, 6, 7, 11, 12, 13, 14, 15, 16, 3, 3, 17, 2 };
    bBipolarAftertouch = bPolyAftertouch = false;
    // Before version 51, number 3 stood for what is 15 from then on. This has to come before the
    // table, which turns 15 back into 3 but with both flags set.
    if (iID == 3 && iVersion < 51)
        iID = 15;
    if (iVersion < 144 && iID >= 0 && iID < int(std::size(kBefore144))) {
        bBipolarAftertouch = iID == 14 || iID == 15;
        bPolyAftertouch = iID == 3 || iID == 15;
        iID = kBefore144[iID];
    }
    // Without kSteppedNoteProperties, newer texts number on from 8 as the old ones did, without
    // today's 8 to 10. So 8 becomes 11 here too.
    if (iVersion > 143 && iID > 7 && !m_Summary.has(QuasarPresetSummary::kSteppedNoteProperties))
        iID += 3;
    // For a target that works by pitch, 1 becomes 26 and 2 becomes 27.
    return bBipolar && (iID == 1 || iID == 2) ? iID - 1 + kFirstByPitch : iID;
}

// Makes up for a bipolar aftertouch that is now numbered like the plain one: half of its depth is
// added as a constant, through a modulator that is always 1. Depths count from 0.5, so a stored
// 0.9 gives 0.2 and a stored 0.3 gives -0.1.
void QuasarLoadManager::handleLegacyBipolarAftertouch(ControlSignal& signal, int iSlot, int iVersion)
{
    const float fDepth = (signal.getSlotDepth(iSlot) - 0.5f) * 0.5f;
    for (int n = 0; n < signal.m_uNumModulators; ++n)
        if (signal.getSlotSelector(n) == kModNoteProperty && signal.getSlotId(n) == kAftertouch) {
            // A constant slot that is there already takes the shift, which saves a slot: 0.2 on
            // top of a depth of 0.6 makes 0.8.
            const float fSum = fDepth + signal.getSlotDepth(n);
            if (fSum > 0 && fSum <= 1)
                signal.setSlotDepth(n, fSum);
            else {
                signal.clearSlot(n);
                signal.resizeNumModulators();
            }
            return;
        }
    const int iFree = signal.getFirstFreeSlot();
    // With no constant slot to add to, the shift goes into the base value itself if no slot is
    // free. Versions before 67 take this way even if one is.
    if (iVersion < 67 || iFree < 0) {
        signal.m_fValue = std::clamp(signal.m_fValue + fDepth, 0.0f, 1.0f);
        return;
    }
    signal.setSlotActive(iFree, true);
    signal.setSlotSelector(iFree, kModNoteProperty);
    signal.setSlotId(iFree, kAftertouch);
    // 0.5 is no modulation, so a shift of 0.2 is stored as 0.7.
    signal.setSlotDepth(iFree, 0.5f + fDepth);
}

// --- Modulated values

namespace {
// The first line of a modulated value
struct TSignalLine
{
    float m_fValue = 0, m_fSmoothing = 0;
    int m_iSlots = 0, m_iMovedByType = 0;

    bool Parse(std::string_view sText)
    {
        if (!takeNumber(sText, m_fValue))
            return false;
        m_fValue = std::clamp(m_fValue, 0.0f, 1.0f);
        // The numbers after the first are optional, but can only be left out from the end: a line
        // of 0.5 0.1 has smoothing and no slots.
        if (takeNumber(sText, m_fSmoothing) && takeNumber(sText, m_iSlots))
            takeNumber(sText, m_iMovedByType);
        return true;
    }
};
}

void QuasarLoadManager::readControlSignalParam(ControlSignal& signal, QuasarParamID id, std::string_view sKey,
                                               int iEffectType)
{
    // The ID has to outlast reset, as the lookup below falls back to it when id is 0.
    const int iParamID = signal.m_iParamID;
    signal.reset();
    signal.m_iParamID = iParamID;

    TSignalLine line;
    std::string_view sValue;
    if (takeValue(id, sKey, sValue) && line.Parse(sValue)) {
        signal.m_fValue = line.m_fValue;
        signal.m_bMovedByType = line.m_iMovedByType != 0;
        const QuasarParamID idMeant = id ? id : QuasarParamID(iParamID);
        const QuasarParameterInfo info =
            iEffectType < 0 ? parameterInfo(*m_pPreset, idMeant) : QuasarParameterInfo(idMeant, iEffectType);
        // The cutoff flag travels through translateSlot to notePropertyType, where it picks the
        // numbers for targets that work by pitch.
        readCSVals(signal, line.m_iSlots, 0, info.flags() & kParamCutoff, line.m_fSmoothing);
    } else {
        // Reached when the value or its first number is missing. No slot lines are read then, so
        // the signal is unmodulated.
        ParameterInfoRecord const* pRecord = getParameterInfoRecord(id);
        signal.m_fValue = pRecord ? pRecord->defaultValue.m_f : 0;
    }
}

// The four lines of a slot. Those of the slots that modulate its depth follow them
struct QuasarLoadManager::StoredSlot
{
    int m_iType = kModNone, m_iID = 0, m_iModMap = 0;
    bool m_bOff = false;
    bool m_bBipolarAftertouch = false; // only earlier versions had it; translateSlot finds out
    TSignalLine m_Depth{ 0.5f };       // 0.5: no modulation

    explicit StoredSlot(QuasarSettingsLoader& text)
    {
        std::string_view sKey, sValue;
        // Reads one line of the slot. A wrong key or value is noted by missValues, but the line is
        // passed in any case, so a slot takes four lines whatever they hold.
        const auto line = [&](std::string_view sExpected, auto&& take) {
            if (!text.expectParam(sKey, sValue) || sKey != sExpected || !take())
                text.missValues();
            text.getNextLine();
        };
        line("Type", [&] {
            if (!takeNumber(sValue, m_iType))
                return false;
            // kModNone followed by a real type keeps the modulator and marks it off; kModNone
            // alone is an empty slot.
            if (m_iType == kModNone) // if the slot is off, its modulator's type comes next in the line
                m_bOff = takeNumber(sValue, m_iType) && m_iType != kModNone;
            return true;
        });
        line("Id", [&] { return takeNumber(sValue, m_iID); });
        line("ModMap", [&] { return takeNumber(sValue, m_iModMap); });
        line("Depth", [&] { return m_Depth.Parse(sValue); });
        m_iModMap = std::clamp(m_iModMap, 0, kQuasarModMaps);
    }
};

// Earlier versions numbered modulators differently
void QuasarLoadManager::translateSlot(StoredSlot& slot, bool bByPitch)
{
    int& iID = slot.m_iID;
    // Unknown types become empty slots, which readCSVals drops unless the plug-in keeps empty
    // ones.
    if (slot.m_iType < 0 || slot.m_iType >= kNumModTypes)
        slot.m_iType = kModNone;
    // Must come before the branches below: up to version 129 this number means kModArpSequencer,
    // and its ID must not be taken for that of a follower.
    if (slot.m_iType == kModEnvFollower && m_iVersion <= 129)
        slot.m_iType = kModArpSequencer;

    if (slot.m_iType == kModPerform) {
        int const* const pPlaces = performControlPlaces(m_iVersion);
        // The table covers IDs 0 to 7. Other IDs stay as they are, as do those of versions without
        // a table.
        if (pPlaces && iID >= 0 && iID < 8)
            iID = pPlaces[iID];
    } else if (slot.m_iType == kModNoteProperty) {
        bool bPolyAftertouch;
        iID = notePropertyType(iID, slot.m_bBipolarAftertouch, bPolyAftertouch, bByPitch, m_iVersion);
    } else if (slot.m_iType == kModEnvFollower) {
        // The number of followers grows to cover the highest one in use: ID 2 makes EfNum at least
        // 3. Texts that have no followers give a source instead, from which envFollowerForSource
        // finds the follower's ID.
        if (hasFlag(kLoadFlagNewEnvFollowers))
            m_pPreset->EfNum = std::max<int>(m_pPreset->EfNum, std::clamp(iID + 1, 1, kQuasarModulators));
        else if (!m_Summary.has(QuasarPresetSummary::kHasEnvFollowers))
            iID = m_pPreset->envFollowerForSource(iID);
    }
}

void QuasarLoadManager::readCSVals(ControlSignal& signal, int iSlots, int iLevel, bool bByPitch, float fSmoothing)
{
    // Negative smoothing counts as 0. A stored 2 becomes 1, a stored 0.5 stays 0.5.
    signal.m_fSmoothing = std::sqrt(std::max(fSmoothing, 0.0f) / 2);
    // Depths at level 0 have slots of their own, those at level 1 only since version 139, and
    // deeper ones never, which ends the recursion.
    const bool bDepthIsSignal = iLevel == 0 || (iLevel == 1 && m_iVersion > 138);
    const bool bKeepEmpty = m_pPreset->getPlugInSubID() == kSampleInstrument;
    int iBipolarAftertouch = -1;
    int iSlot = 0;
    std::string_view sKey, sValue;
    // iSlots is an upper limit: the loop also ends at the first line that isn't a Type. n counts
    // the slots of the text and iSlot those kept, so the two part once a slot is dropped.
    for (int n = 0; n < iSlots && m_pText->expectParam(sKey, sValue) && sKey == "Type"; ++n) {
        StoredSlot slot(*m_pText);
        translateSlot(slot, bByPitch);
        if (slot.m_bBipolarAftertouch && iBipolarAftertouch < 0)
            iBipolarAftertouch = iSlot;

        ControlSignalCSD surplus; // more than there is room for is read and forgotten
        const bool bKeep = (slot.m_iType != kModNone || bKeepEmpty) && iSlot < signal.m_uMaxModulators;
        // A dropped slot reads the slots of its depth into surplus, because their lines have to be
        // passed before the next slot starts.
        ControlSignal* pDepth = &surplus;
        if (bKeep) {
            // At level 0, an empty slot that is kept is inactive; within a depth it counts as
            // active.
            signal.setSlotActive(iSlot, !slot.m_bOff && (iLevel > 0 || slot.m_iType != kModNone));
            signal.setSlotSelector(iSlot, slot.m_iType);
            signal.setSlotId(iSlot, slot.m_iID);
            if (slot.m_iType == kModEnvFollower && slot.m_iID >= 0 && slot.m_iID < kQuasarModulators)
                ++m_pPreset->m_aEnvFollowerUses[slot.m_iID];
            signal.setSlotOption(iSlot, slot.m_iModMap);
            signal.setSlotDepth(iSlot, slot.m_Depth.m_fValue);
            pDepth = signal.getSlotSignal(iSlot++);
        }
        if (pDepth && bDepthIsSignal)
            readCSVals(*pDepth, slot.m_Depth.m_iSlots, iLevel + 1, false, slot.m_Depth.m_fSmoothing);
    }
    // Waits for the end of the loop, as it may fill or clear slots that the loop is still
    // numbering. If the signal was full, the remembered index equals iSlot: that slot was dropped
    // and needs no making up for.
    if (iBipolarAftertouch >= 0 && iBipolarAftertouch < iSlot)
        handleLegacyBipolarAftertouch(signal, iBipolarAftertouch, m_iVersion);
}

// --- Curves and markers

template <class T> static std::vector<T> TakeNumbers(std::string_view sText)
{
    std::vector<T> v;
    for (T value; takeNumber(sText, value);)
        v.push_back(value);
    return v;
}

// Points and rows, then a line of places and one for each row. False: numbers are missing, or there are too many rows
template <class T, class Row>
static bool ReadCurve(QuasarSettingsLoader& text, int iMaxRows, std::vector<T>& vPlaces, Row&& row)
{
    std::string_view sKey, sValue;
    int iPoints = 0, iRows = 0;
    if (text.expectParam(sKey, sValue) && takeNumber(sValue, iPoints))
        takeNumber(sValue, iRows);
    else
        text.missValues();
    text.getNextLine();
    vPlaces = TakeNumbers<T>(text.getLine());
    iRows = std::max(iRows, 1);
    // A first line of 3 2 calls for three places here, then two lines of three values. A negative
    // count needs its own check, as together with an empty line it would pass for 0 points.
    if (iRows > iMaxRows || vPlaces.size() != size_t(std::max(iPoints, 0)) || iPoints < 0)
        return false;
    text.getNextLine();
    for (int k = 0; k < iRows; ++k) {
        const std::vector<T> vValues = TakeNumbers<T>(text.getLine());
        if (vValues.size() != vPlaces.size())
            return false;
        row(k, vValues);
        text.getNextLine();
    }
    return true;
}

bool QuasarLoadManager::readEnvelope(Envelope& envelope)
{
    const int iRows = std::max(envelope.getNumValuesPerPoint(), 1);
    std::vector<float> vPlaces, vRows[2];
    // vRows has room for two rows, hence the limit.
    if (!ReadCurve(*m_pText, std::min(iRows, 2), vPlaces, [&](int k, auto const& v) { vRows[k] = v; }))
        return false;
    Envelope read(iRows);
    read.resize(int(vPlaces.size()));
    for (const float f : vPlaces)
        read.insert(f, nullptr, 0);
    for (int i = 0; i < int(vPlaces.size()); ++i) {
        read.setValue(i, vRows[0][size_t(i)], 0);
        if (iRows > 1) // straight if the text has no second row
            read.setValue(i, vRows[1].empty() ? 0.5f : vRows[1][size_t(i)], 1);
    }
    // Handed over only now, so a failed read leaves the caller's envelope as it was.
    read.transfer(envelope);
    return true;
}

bool QuasarLoadManager::readWarpPoints(WarpPoints& points)
{
    std::vector<double> vPlaces;
    // The values of the rows are dropped, but each row still needs as many as there are places.
    if (!ReadCurve(*m_pText, 2, vPlaces, [](int, auto const&) {}))
        return false;
    WarpPoints read;
    read.resize(int(vPlaces.size()));
    for (const double d : vPlaces)
        read.insert(d, nullptr, 0);
    read.transfer(points);
    return true;
}

// --- Steps: a line for each of their properties. Missing values are 0

template <class Set> static void ReadSteps(QuasarSettingsLoader& text, int iCount, Set&& set)
{
    std::string_view sKey, sValue;
    bool bMore = text.expectParam(sKey, sValue);
    for (int i = 0; i < iCount; ++i) {
        float f = 0;
        // Once a number is missing, bMore stays false and the other steps get 0: for 4 steps, a
        // line of 1 0.5 gives 1, 0.5, 0, 0.
        bMore = bMore && takeNumber(sValue, f);
        set(i, f);
    }
    if (!bMore)
        text.missValues();
    text.getNextLine();
}

// Looks at the key and leaves the line in place, so that ReadSteps can still take it.
static bool IsAtLengths(QuasarSettingsLoader& text)
{
    std::string_view sKey, sValue;
    return text.expectMore() && text.expectParam(sKey, sValue) && sKey == "Length";
}

void QuasarLoadManager::readStepSeqData(SequencerSettings& seq)
{
    // Limited before any step is read, because it bounds the writes into the arrays below.
    const int iCount = seq.NStep = std::clamp<int>(seq.NStep, 0, kQuasarSteps);
    ReadSteps(*m_pText, iCount, [&](int i, float f) { seq.values[i] = f; });
    ReadSteps(*m_pText, iCount, [&](int i, float f) { seq.ties[i] = std::abs(f) >= 1; });
    // Shorter texts end here or go on with something else; lengths and swings then keep what they
    // had.
    if (!IsAtLengths(*m_pText))
        return;
    ReadSteps(*m_pText, iCount, [&](int i, float f) { seq.lengths[i] = f; });
    ReadSteps(*m_pText, iCount, [&](int i, float f) { seq.swings[i] = f; });
}

void QuasarLoadManager::readArpStepData(ArpStep* pSteps, int iCount, bool bFromSequencer)
{
    iCount = std::min(iCount, kQuasarSteps);
    const auto line = [&](float ArpStep::*pMember) {
        ReadSteps(*m_pText, iCount, [&](int i, float f) { pSteps[i].*pMember = f; });
    };
    const auto ties = [&] { ReadSteps(*m_pText, iCount, [&](int i, float f) { pSteps[i].Tie = std::abs(f) >= 1; }); };
    // The order of calls is the order of lines. A sequencer's text starts with Amp and may end
    // after the ties; an arpeggiator's starts with the ties and has Amp and five more after Swing.
    if (bFromSequencer) {
        line(&ArpStep::Amp);
        ties();
        if (!IsAtLengths(*m_pText))
            return;
    } else
        ties();
    line(&ArpStep::Length);
    line(&ArpStep::Swing);
    if (bFromSequencer)
        return;
    for (const auto pMember :
         { &ArpStep::Amp, &ArpStep::Tune, &ArpStep::Pan, &ArpStep::ArpMod1, &ArpStep::ArpMod2, &ArpStep::StrmRat })
        line(pMember);
}
}
