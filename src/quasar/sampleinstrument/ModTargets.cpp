/*
 * Keeps the editor's selection consistent: the selected parameter, its position in the target
 * menu, the current source SCur and the edited signal CSCur. Targets stand in one fixed list whose
 * positions encode family and source. Slots are read back into menu numbers by modSourceOfSlot,
 * both for the rows on show and for m_avTargets, which holds the modulators of each target.
 * checkForApplyToMultipleSources repeats a change on the sources marked in quick.Edit; for a
 * modulator row it uses repeatModRow, which makes another source current for a moment and then
 * restores the first.
 */
#include "quasar/PlayingThread.h"
#include "quasar/ShellInterface.h"
#include "quasar/preset/parameters/ParameterTable.h"
#include "quasar/sampleinstrument/QuickParams.h"
#include "quasar/sampleinstrument/SampleQuasarPreset.h"
#include <algorithm>
#include <iterator>

// The editor shows one target of modulation at a time, with rows for its modulators. Changes of one source can be
// repeated on others
namespace QuasarSharedLib2 {

// Twelve families with a member for each source, and the main filter
int const* SampleQuasarPreset::getModulationTargets()
{
    // Built at compile time, so an array too short for the list would stop the build. The position
    // is the family's number times 4 plus the source: kAPan + 2 stands at 3 * 4 + 2 = 14. The main
    // filter's two parameters follow at 48 and 49.
    struct Targets
    {
        int ids[kNumTargets];
        constexpr Targets() : ids()
        {
            constexpr int kFamilies[] = { kAAmp,
                                          kAPos,
                                          kXyPad1x,
                                          kAPan,
                                          kATunCrs,
                                          kATunFin,
                                          kQAS1SynthModeParam1,
                                          kQAS1SynthModeParam2,
                                          kQAS1SynthModeParam3,
                                          kQAS1SynthModeParam4,
                                          kAF1Cut,
                                          kAF1Res };
            int i = 0;
            // Relies on consecutive ids for the sources of a family. Other code counts on this
            // order too: getSourceForTarget with 48, and getParamItemValues with 9 to 11 for the
            // arp.
            for (int idFirst : kFamilies)
                for (int s = 0; s < kQuasarSources; ++s)
                    ids[i++] = idFirst + s;
            ids[i++] = kF1Cut;
            ids[i] = kF1Res;
        }
    };
    static constexpr Targets s_Targets;
    return s_Targets.ids;
}

// -1 means that the id isn't a target; setSelectedTargetFromSelectedParam then leaves the
// selection alone.
int SampleQuasarPreset::getTargetPosition(int id)
{
    int const* const p = getModulationTargets();
    int const* const pFound = std::find(p, p + kNumTargets, id);
    return pFound == p + kNumTargets ? -1 : int(pFound - p);
}

// Position 14 gives 14 % 4 = 2. From 48 on come the main filter's parameters, which belong to no
// source.
int SampleQuasarPreset::getSourceForTarget(int iPosition) { return iPosition >= 48 ? -1 : iPosition % kQuasarSources; }

// Rows and slots

int SampleQuasarPreset::rowsOfTarget(int id, ModRow (&aRows)[4]) const
{
    // The single row of a play mode's control is number 2 but stands at index 0 of aRows, so
    // callers have to use the row field and not the index.
    if (isPlayModeControl(id)) {
        aRows[0] = { 2, kPlayModeModSlot };
        return 1;
    }
    const bool bPosition = OfSources(id, kAPos); // the instrument itself uses the first slots of positions
    // Row 1 of a position uses slot 8. Four entries are filled in either case, so the returned
    // count decides: for positions the fourth entry isn't a row.
    for (int i = 0; i < 4; ++i)
        aRows[i] = { i, bPosition ? i + 7 : i };
    return bPosition ? 3 : 4;
}

// The reverse of kModulators in setModSource: LFO id 6 gives 18, the menu's "LFO Sine 1/8". 0
// stands for "None", and -1 for a modulator that the menu has no entry for.
int SampleQuasarPreset::modSourceOfSlot(ControlSignal const& signal, int iSlot)
{
    const int i = signal.getSlotId(iSlot);
    switch (signal.getSlotSelector(iSlot)) {
    case kModNone: return 0;
    case kModAhdsr: return i < 2 ? 13 + i : -1;
    case kModNoteProperty:
        switch (i) {
        case kNoteVelocity: return 3;
        // Two note properties share menu entry 4, although kModulators holds a single id for it.
        case kNoteKeyFollow:
        case kNoteKeyFollowPitch: return 4;
        case kNoteAftertouch: return 5;
        case kNoteHeld: return 9;
        case kNoteFlipFlop: return 10;
        case kNoteRandom1: return 11;
        case kNotePitchBend: return 6;
        default: return -1;
        }
    // A waveform gives 1 whichever source it belongs to, so the source can't be recovered from the
    // menu number.
    case kModPerform: return i == 16 ? 7 : 1;
    case kModMidi: return 21 + i;
    case kModLfo: return In(i, 4, 7) ? 12 + i : i == 8 ? 15 : i == 9 ? 20 : -1;
    default: return -1;
    }
}

void SampleQuasarPreset::updateModSlotsFromCurrentCS()
{
    const int idSelected = quick.SelectedParamID;
    // setModSource gives the signals behind a control the same modulator, so the first can stand
    // for them.
    ControlSignal const* const pSignal =
        isPlayModeControl(idSelected) ? getControlSignalsForPlayModeControl(SCur).signals[0] : signalOf(CSCur);
    ModRow aRows[4];
    // A row whose slot holds something the menu can't name keeps its former number.
    for (int i = 0, iRows = pSignal ? rowsOfTarget(idSelected, aRows) : 0; i < iRows; ++i)
        if (const int iFrom = modSourceOfSlot(*pSignal, aRows[i].slot); iFrom >= 0)
            quick.ModSource[aRows[i].row] = iFrom;
    // The rows have been updated by now; m_iQuiet suppresses just the notifications.
    if (m_iQuiet)
        return;
    QuasarShellInterface& shell = *getShellInterface();
    for (int n = 0; n < 10; ++n) {
        for (QuasarParamID id : { kMr1On, kMr1Type, kMr1Id, kMr1Depth })
            notify(QuasarModSlotParam(id, n));
        const int id = kQAModSource1 + n;
        shell.broadcastParameterMenuItemsChange(id);
        notify(id);
        shell.broadcastParameterInfoChange(id);
    }
}

void SampleQuasarPreset::buildTargetsToSourceMap()
{
    // While CTellingLater is in effect the rebuild is only marked as due, and the map keeps its
    // old contents.
    if (CTellingLater::Here()) {
        m_bTargetsDue = true;
        return;
    }
    for (int t = 0; t < kNumTargets; ++t) {
        m_avTargets[t].clear();
        const int id = getModulationTargets()[t];
        // Synth parameters have to be resolved to a real parameter first. If that gives kNoParam,
        // the target has no signal and its list stays empty.
        const int idTarget = IsSynthParam(id) ? int(getParamIDFromSynthID(id)) : id;
        ControlSignal const* const pSignal = isPlayModeControl(id)
                                                 ? getControlSignalsForPlayModeControl(id - kXyPad1x).signals[0]
                                             : idTarget == kNoParam ? nullptr
                                                                    : signalOf(idTarget);
        ModRow aRows[4];
        for (int i = 0, iRows = pSignal ? rowsOfTarget(id, aRows) : 0; i < iRows; ++i)
            if (const int iFrom = modSourceOfSlot(*pSignal, aRows[i].slot); iFrom > 0)
                m_avTargets[t].push_back({ iFrom, -1 });
    }
    if (m_iQuiet)
        return;
    getShellInterface()->broadcastParameterMenuItemsChange(kQACurrentTarget);
    getShellInterface()->broadcastParameterMenuItemsChange(kQASelectSource);
}

// The selected target

void SampleQuasarPreset::setControlSignalFromParamID(int id)
{
    if (IsSynthParam(id))
        setCurrentCSFromQQSynthParam(id);
    else
        set(kCSCur, isPlayModeControl(id) ? int(getModulatedParamIDForPlayModeControl()) : id);
}

void SampleQuasarPreset::setCurrentCSFromQQSynthParam(int id)
{
    if (!IsSynthParam(id))
        return;
    // The ids run through the sources first and the parameters second: offset 6 is source 6 % 4 =
    // 2 and parameter index 6 / 4 = 1.
    const int i = id - kQAS1SynthModeParam1;
    const SynthTargets targets = getQuickQuasarSynthIDs(i % 4);
    int idTarget = targets.ids[i / 4];
    // If the source lacks this parameter, the selection falls back to the first one of the same
    // source: offset 6 becomes offset 2. The target menu has to be told, as its position changes
    // with it.
    if (idTarget == kNoParam) {
        idTarget = targets.ids[0];
        quick.SelectedParamID = kQAS1SynthModeParam1 + i % 4;
        quick.CurrentTarget = getTargetPosition(quick.SelectedParamID);
        notify(kQACurrentTarget);
    }
    setAndNotify(kCSCur, idTarget);
}

QuasarAudioLib2::ControlSignal* SampleQuasarPreset::getSynthControlSignalForSource(int iSource)
{
    const int id = getQuickQuasarSynthIDs(iSource).ids[0];
    return id == kNoParam ? nullptr : signalOf(id);
}

// Finds the numbers that getParamItemValues gave out last. After a rebuild of the map the entries
// hold -1, so an item is found again only once that list has been fetched.
int SampleQuasarPreset::getTargetIndexForModSource(int iItem)
{
    for (int t = 0; t < kNumTargets; ++t)
        for (auto const& [iFrom, iNumber] : m_avTargets[t])
            if (iNumber == iItem)
                return t;
    return -1;
}

void SampleQuasarPreset::selectTargetFromModSource(int iItem)
{
    // A negative item is refused before the search, because entries without a number hold -1 and
    // would match it.
    const int t = iItem < 0 ? -1 : getTargetIndexForModSource(iItem);
    if (t < 0)
        return;
    setAndNotify(kQASelectedParamID, getModulationTargets()[t]);
    quick.CurrentTarget = t;
    notify(kQACurrentTarget);
}

void SampleQuasarPreset::setSelectedTargetFromSelectedParam(int id)
{
    const int t = getTargetPosition(id);
    if (t < 0)
        return;
    quick.CurrentTarget = t;
    notify(kQACurrentTarget);
    const int iSource = getSourceForTarget(t);
    // Volumes can be selected without changing the current source, which is why setModSource takes
    // their source from the id. The main filter has no source to change to, and with the arp the
    // first source's control leaves the current one alone too.
    if (OfSources(id, kAAmp) || iSource < 0 || (id == kXyPad1x && quick.PlayMode == kQuickArp))
        return;
    if (iSource != SCur)
        setAndNotify(kSCur, iSource);
}

// SCur must already hold the new source. The same kind of parameter stays selected: with iPrevious
// 0 and SCur 2, kAPan becomes kAPan + 2. Positions aren't in the list below and remain selected as
// they are.
void SampleQuasarPreset::switchCurrentSelectedParameterToNewSource(int iPrevious)
{
    const int idSelected = quick.SelectedParamID;
    if (SCur == iPrevious || idSelected == kF1Cut || idSelected == kF1Res)
        return;
    if (isPlayModeControl(idSelected))
        set(kQASelectedParamID, getPerformControlForPlayMode(SCur));
    for (int idFirst : { kAAmp, kAPan, kATunCrs, kATunFin, kAF1Cut, kAF1Res })
        if (idSelected == idFirst + iPrevious)
            set(kQASelectedParamID, idFirst + SCur);
    // The parameter is found by its real id among those of the old source, and its index is kept
    // for the new one: index 1 with SCur 3 gives offset 4 * 1 + 3 = 7.
    if (IsSynthParam(idSelected)) {
        const SynthTargets targets = getQuickQuasarSynthIDs(iPrevious);
        const int idTarget = getParamIDFromSynthID(idSelected);
        for (int k = 0; k < 4; ++k)
            if (idTarget != kNoParam && targets.ids[k] == idTarget)
                set(kQASelectedParamID, kQAS1SynthModeParam1 + (4 * k + SCur));
    }
    notify(kQASelectedParamID);
}

// Parameters whose live values editors draw

void SampleQuasarPreset::setModulatedParamIDs()
{
    const int c = SCur;
    const SynthTargets targets = getQuickQuasarSynthIDs(c);
    const bool bMain = quick.FilterGlobalMode;
    // The order fixes the index that goes with kPropModRange and that getIndexForModulatedParam
    // returns. The volumes of the four sources are at 3 to 6 whichever source is current, the
    // synth parameters at 7 to 10, and the filter at 11 and 12, where FilterGlobalMode puts the
    // main filter in place of the source's own.
    const int aIDs[kNumModulatedParams] = { kAPan + c,
                                            kATunCrs + c,
                                            kATunFin + c,
                                            kAAmp,
                                            kBAmp,
                                            kCAmp,
                                            kDAmp,
                                            targets.ids[0],
                                            targets.ids[1],
                                            targets.ids[2],
                                            targets.ids[3],
                                            bMain ? int(kF1Cut) : kAF1Cut + c,
                                            bMain ? int(kF1Res) : kAF1Res + c,
                                            getPerformControlForPlayMode(c) };
    // The ids are worked out before locking, so the mutex is held for the copy alone.
    const CStoreLock lock(m_Mutex); // the shell reads them for each block
    std::copy(std::begin(aIDs), std::end(aIDs), m_aModulatedParamIDs);
}

void SampleQuasarPreset::updateModulationIDsAndArcs()
{
    if (isLoading())
        return;
    // Has to come first: the properties are told by index, and the index has a meaning only with
    // the new list.
    setModulatedParamIDs();
    for (int i = 0; i < kNumModulatedParams; ++i)
        tellProperty(kPropModRange, i);
}

int SampleQuasarPreset::getIndexForModulatedParam(int id) const
{
    int const* const pFound = std::find(std::begin(m_aModulatedParamIDs), std::end(m_aModulatedParamIDs), id);
    // kNoParam is refused even if found, because the list contains it for synth parameters that
    // the source lacks.
    return id == kNoParam || pFound == std::end(m_aModulatedParamIDs) ? -1 : int(pFound - m_aModulatedParamIDs);
}

void SampleQuasarPreset::assignPerformYAxisToFirstSynthParam(int iSource)
{
    ControlSignal* const pSignal = getSynthControlSignalForSource(iSource);
    if (!pSignal)
        return;
    // Slot 0 takes the source's own waveform at full depth: source 3 gets id 4 + 3 = 7, the same
    // sum as in setModSource. The extra slot that Waveform Y needs is switched on in the same
    // edit.
    editSignal(pSignal, [=](ControlSignal& signal) {
        signal.setSlotActive(0, true);
        signal.setSlotSelector(0, kModPerform);
        signal.setSlotId(0, 4 + iSource);
        signal.setSlotDepth(0, 1.0f);
        signal.setSlotActive(kMaxSlot, true);
        signal.setSlotSelector(kMaxSlot, kModNoteProperty);
        signal.setSlotId(kMaxSlot, 16);
    });
    setMaxPropertyDepthForWaveformYModulator(pSignal, 0);
}

// Editing several sources at once

void SampleQuasarPreset::checkForApplyToMultipleSources(int id, float fValue)
{
    if (CPlayingThread::Here() || m_bCatchingUp || m_bRepeating || isLoading() ||
        std::none_of(std::begin(quick.Edit), std::end(quick.Edit), [](bool b) { return b; }))
        return;
    // These are set as floats, the ones in kMenus as integers. The volumes are in neither list, so
    // a volume's own value isn't repeated, though its modulator rows are.
    static constexpr int kNumbers[] = { kXyPad1x,
                                        kAPos,
                                        kAPan,
                                        kATunCrs,
                                        kATunFin,
                                        kQAS1SynthModeParam1,
                                        kQAS1SynthModeParam2,
                                        kQAS1SynthModeParam3,
                                        kQAS1SynthModeParam4,
                                        kAF1Cut,
                                        kAF1Res };
    static constexpr int kMenus[] = { kAF1On, kQAS1FilterType };
    const int c = SCur;
    // Lives until the end of the method, so that values set on other sources don't start repeats
    // of their own.
    const OnlyHere guard(*this);
    const auto repeat = [&](auto const& aFamilies, auto&& setValue) {
        // With source 0 current and sources 0 and 2 marked, a change of kAPan is repeated on kAPan
        // + 2 alone.
        for (int idFirst : aFamilies)
            if (OfSources(id, idFirst))
                for (int s = 0; s < kQuasarSources; ++s)
                    if (s != c && quick.Edit[s]) {
                        setValue(idFirst + s);
                        notify(idFirst + s);
                    }
    };
    repeat(kNumbers, [&](int idOther) { setFloat(idOther, fValue); });
    repeat(kMenus, [&](int idOther) { set(idOther, int(fValue)); });

    // Each slot has five parameters: offset 39 is slot 39 / 5 = 7 and part 39 % 5 = 4. Just the
    // first and last parts are repeated, and slots 4 to 6 are left out, as in followSlotDepth.
    const int iPart = (id - kMr1On) % 5, iSlot = (id - kMr1On) / 5;
    if (In(id, kQAModSource1, kQAModSource4) ||
        (In(id, kMr1On, kM10Depth) && (iPart == 0 || iPart == 4) && (iSlot < 4 || iSlot > 6)))
        repeatModRow(id, fValue);
}

void SampleQuasarPreset::repeatModRow(int id, float fValue)
{
    // SCur and CSCur change during the loop, so their values are kept here and put back at the
    // end.
    const int c = SCur, iTarget = CSCur, idSelected = quick.SelectedParamID;
    // Not always the current source: positions stay selected when that changes
    const int iOwn = getSourceForTarget(getTargetPosition(idSelected));
    if (iOwn < 0) // the main filter
        return;
    const bool bVolume = OfSources(idSelected, kAAmp), bControl = isPlayModeControl(idSelected);
    const auto chooseSource = [this](int s) { // without telling anybody
        const CStoreLock lock(m_Mutex);
        SCur = s;
    };
    const bool bSeveral = std::count(std::begin(quick.Edit), std::end(quick.Edit), true) >= 2;
    for (int s = 0; s < kQuasarSources; ++s) {
        // For a volume, two marks are enough to reach the other sources, marked or not. Other
        // targets need the mark of source s itself, and if that is the sole mark, s mustn't be the
        // current source.
        if (s == iOwn || !(bVolume ? bSeveral : quick.Edit[s] && (bSeveral || s != c)))
            continue;
        // The same parameter in source s: kAPan + 1 with s = 3 gives kAPan + 3. A control's target
        // is looked up later, after the source has been switched.
        const int idTarget = bControl ? int(kNoParam)
                             : IsSynthParam(idSelected)
                                 ? getQuickQuasarSynthIDs(s).ids[(idSelected - kQAS1SynthModeParam1) / 4]
                                 : idSelected - iOwn + s;
        if (!bControl && idTarget == kNoParam)
            continue;
        // getModulatedParamIDForPlayModeControl isn't given a source, so SCur has to be switched
        // before it's called.
        chooseSource(s);
        set(kCSCur, bControl ? int(getModulatedParamIDForPlayModeControl()) : idTarget);
        // Makes setModSource use SCur; the selected id still names the first source's volume.
        m_bApplyingToSource = true;
        // Choices and switches are set as integers, while a depth has to go through setFloat to
        // keep its fraction.
        if (getParameterType(id) <= kParamBool)
            set(id, int(fValue));
        else
            setFloat(id, fValue);
        m_bApplyingToSource = false;
    }
    set(kCSCur, iTarget);
    chooseSource(c);
    // The list of drawn parameters is built from SCur, so it's renewed once the first source is
    // back.
    updateModulationIDsAndArcs();
}

} // namespace QuasarSharedLib2
