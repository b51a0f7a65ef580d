/*
 * Lets effects take the modulators and maps they use from one preset to another. For saving,
 * collect() lists the numbers in use, save() writes those modulators, and renumber() turns a
 * signal's references into places in the lists. For loading, read() keeps the modulators in this
 * object, append() adds them behind the preset's own, and shift() moves references by the offsets
 * that append() noted. So collect() must come before save() and renumber(), and read() and
 * append() before shift().
 */
#include "quasar/preset/text/CarriedModulators.h"
#include "quasar/preset/modulation/SlotWalk.h"
#include <algorithm>

namespace QuasarSharedLib2 {

// Needs the carried types to be consecutive. They also serve as indices of the lists and offsets,
// beside kMaps.
static bool IsCarried(int iType) { return iType >= kModLfo && iType <= kModSequencer; }

// append() pairs the signals of two modulators by their position here, so the order must be the
// same for each modulator of a type. References in a signal that isn't listed are neither
// collected nor renumbered.
static std::vector<ControlSignalCSD*> SignalsOf(LfoSettings& lfo)
{
    return { &lfo.Rate, &lfo.Delay, &lfo.Attck, &lfo.Phase };
}
static std::vector<ControlSignalCSD*> SignalsOf(AhdsrSettings& ahdsr)
{
    return { &ahdsr.Attck, &ahdsr.Hold, &ahdsr.Decay, &ahdsr.Sustn, &ahdsr.Relse };
}
static std::vector<ControlSignalCSD*> SignalsOf(MsegSettings&) { return {}; }
static std::vector<ControlSignalCSD*> SignalsOf(SequencerSettings& seq)
{
    return { &seq.Shuff, &seq.Attck, &seq.Sustn, &seq.Relse };
}

// Calls f(signal, slot) for each slot with a modulator, also for the slots of depths
template <class F> static void ForEachUsedSlot(ControlSignal& signal, F&& f)
{
    for (int n = 0; n < signal.m_uMaxModulators; ++n) {
        if (signal.getSlotSelector(n) == kModNone)
            continue;
        // The depth's slots come before the slot itself, because f may clear the slot, as it does
        // in shift().
        if (ControlSignal* pDepth = signal.getSlotSignal(n))
            ForEachUsedSlot(*pDepth, f);
        f(signal, n);
    }
}

// --- Saving

void CarriedModulators::collect(QuasarPreset& preset, int iRack)
{
    const auto add = [this](int iKind, int iNumber) {
        std::vector<int>& v = m_avNumbers[iKind];
        if (std::find(v.begin(), v.end(), iNumber) == v.end())
            v.push_back(iNumber);
    };
    const auto visit = [&](ControlSignalCSD& signal) {
        ForEachUsedSlot(signal, [&](ControlSignal& s, int n) {
            // The depths of an inactive slot are still visited, since ForEachUsedSlot() has
            // already gone through them.
            if (!s.isSlotActive(n))
                return;
            if (IsCarried(s.getSlotSelector(n)))
                add(s.getSlotSelector(n), s.getSlotId(n));
            // Option 0 means no map, so map 0 is stored as 1.
            if (s.getSlotOption(n))
                add(kMaps, s.getSlotOption(n) - 1);
        });
    };
    for (int r = 0; r < kQuasarRacks; ++r)
        if (iRack < 0 || r == iRack)
            for (auto& slot : preset.effectParams[r])
                std::for_each(std::begin(slot), std::end(slot), visit);
    // Modulators may use further ones, which are added at the end of the lists
    size_t aDone[kKinds] = {};
    // Visits the signals of the modulators that were added since the last call for this kind. A
    // visit can lengthen the very list being walked, so the size is asked anew each time and an
    // index is used, not an iterator.
    const auto visitNew = [&](int iKind, auto& modulators) {
        const bool bNew = aDone[iKind] < m_avNumbers[iKind].size();
        while (aDone[iKind] < m_avNumbers[iKind].size())
            for (ControlSignalCSD* p : SignalsOf(modulators[m_avNumbers[iKind][aDone[iKind]++]]))
                visit(*p);
        return bNew;
    };
    // Starts again with the LFOs after each find, until no kind has anything new. If an effect
    // uses LFO 5, and its rate AHDSR 2, the first call adds 2 and the next round visits it.
    // Modulators that use each other don't loop forever, since add() takes each number once. MSEGs
    // have no signals to visit.
    while (visitNew(kModLfo, preset.lfos) || visitNew(kModAhdsr, preset.ahdsrs) ||
           visitNew(kModSequencer, preset.sequencers))
        ;
    // Sorting must wait until now, as aDone counts on the order in which the numbers were added.
    for (std::vector<int>& v : m_avNumbers)
        std::sort(v.begin(), v.end());
}

void CarriedModulators::renumber(ControlSignal& signal) const
{
    // With 2, 5 and 9 in use, 5 becomes 1, the place at which save() writes it.
    const auto place = [this](int iKind, int iNumber) {
        std::vector<int> const& v = m_avNumbers[iKind];
        return int(std::find(v.begin(), v.end(), iNumber) - v.begin()); // what is off isn't in the lists, nor written
    };
    ForEachUsedSlot(signal, [&](ControlSignal& s, int n) {
        if (IsCarried(s.getSlotSelector(n)))
            s.setSlotId(n, place(s.getSlotSelector(n), s.getSlotId(n)));
        if (s.getSlotOption(n))
            s.setSlotOption(n, place(kMaps, s.getSlotOption(n) - 1) + 1);
    });
}

void CarriedModulators::save(QuasarSaveManager& saver) const
{
    static constexpr std::pair<QuasarParamID, int> kCounts[] = { { kLfoNum, kModLfo },
                                                                 { kAhdNum, kModAhdsr },
                                                                 { kMsgNum, kModMseg },
                                                                 { kSeqNum, kModSequencer },
                                                                 { kMmpNum, kMaps } };
    QuasarPreset& preset = saver.getPreset();
    saver.pushSection(kSectionModulators);
    for (const auto& [id, iKind] : kCounts)
        saver.saveIntParamValue(id, int(m_avNumbers[iKind].size()));
    SectionLines text(saver, true);
    const auto save = [&](int iKind, auto const& modulators) {
        for (const int i : m_avNumbers[iKind]) {
            // A copy, so that renumbering doesn't change the preset being saved.
            auto modulator = modulators[i];
            for (ControlSignalCSD* p : SignalsOf(modulator))
                renumber(*p);
            modulatorSection(text, modulator);
        }
    };
    save(kModLfo, preset.lfos);
    save(kModAhdsr, preset.ahdsrs);
    save(kModMseg, preset.msegs);
    save(kModSequencer, preset.sequencers);
    for (const int i : m_avNumbers[kMaps])
        preset.saveModMap(saver, i);
    saver.saveSummaryFlag(kCapNormalisedLfos, true);
    saver.saveSummaryFlag(kCapSyncedLfoAttackAndDelay, true);
}

// --- Loading

bool CarriedModulators::read(QuasarLoadManager& loader, bool bSyncedTimes)
{
    QuasarPreset& preset = loader.getPreset();
    m_bSection = loader.readSection(kSectionModulators);
    // A text without the section is valid. append() and shift() then do nothing.
    if (!m_bSection)
        return true;
    const auto readCount = [&](auto& v, QuasarParamID id, auto const& fresh, int iMost) {
        int i = 0;
        loader.readIntParamValue(i, id);
        // The count comes from the text, so it is held to what a preset can have before memory is
        // taken for it.
        v.assign(size_t(std::clamp(i, 0, iMost)), fresh);
    };
    // Values that the text doesn't have, modes of MSEGs for example, come from the preset's last modulator
    const int iLast = kQuasarModulators - 1;
    readCount(m_vLfos, kLfoNum, LoadedLfo{ preset.lfos[iLast], {} }, kQuasarModulators);
    readCount(m_vAhdsrs, kAhdNum, preset.ahdsrs[iLast], kQuasarModulators);
    readCount(m_vMsegs, kMsgNum, preset.msegs[iLast], kQuasarModulators);
    readCount(m_vSeqs, kSeqNum, preset.sequencers[iLast], kQuasarModulators);
    readCount(m_vMaps, kMmpNum, copyOfModMap(preset, kQuasarModMaps - 1), kQuasarModMaps);

    SectionLines text(loader);
    const auto readAll = [&](auto& v) {
        return std::all_of(v.begin(), v.end(), [&](auto& modulator) { return modulatorSection(text, modulator); });
    };
    // Reads the kinds in the order in which save() writes them, and stops at the first failure.
    return std::all_of(m_vLfos.begin(), m_vLfos.end(),
                       [&](LoadedLfo& lfo) { return readLfo(preset, loader, lfo, bSyncedTimes); }) &&
           readAll(m_vAhdsrs) && readAll(m_vMsegs) && readAll(m_vSeqs) && readAll(m_vMaps) &&
           !loader.getText().brokeOff();
}

void CarriedModulators::append(QuasarPreset& preset, float* pLfoPeaks)
{
    if (!m_bSection)
        return;
    // Must be done before the offsets are taken, since it can lower the counts.
    for (const ModType eType : { kModLfo, kModAhdsr, kModMseg, kModSequencer })
        preset.removeUnreferencedModulators(eType); // makes room
    preset.removeUnreferencedModMaps();
    // In the order of the kinds, because the loop below and appendAll() use the kind as index.
    TShared<int>* const apCounts[kKinds] = { &preset.MmpNum, &preset.LfoNum, &preset.AhdNum, &preset.MsgNum,
                                             &preset.SeqNum };
    // All offsets are noted before anything is appended, as a modulator may refer to a kind that
    // comes later. With 3 LFOs in the preset, the carried LFO 1 becomes 4.
    for (int k = 0; k < kKinds; ++k)
        m_aOffsets[k] = *apCounts[k];

    const auto appendAll = [&](int iKind, auto& v, int iMost, auto&& store) {
        for (auto& modulator : v)
            if (TShared<int>& iCount = *apCounts[iKind]; iCount < iMost)
                store(++iCount - 1, modulator);
    };
    const auto shifted = [&](auto& modulator) -> auto&
    {
        for (ControlSignalCSD* p : SignalsOf(modulator))
            shift(*p);
        return modulator;
    };
    // Signals get the identifiers of their new places
    const auto take = [&](auto& to, auto& from) {
        // shifted() changes the references before the copy below, so the preset gets them with
        // their new numbers.
        const auto vTo = SignalsOf(to), vFrom = SignalsOf(shifted(from));
        // The assignment overwrites the identifiers too, so those of the target are first put into
        // the source.
        for (size_t i = 0; i < vTo.size(); ++i)
            vFrom[i]->m_iParamID = vTo[i]->m_iParamID;
        to = from;
    };
    appendAll(kModLfo, m_vLfos, kQuasarModulators, [&](int i, LoadedLfo& lfo) {
        take(preset.lfos[i], lfo.m_Settings);
        pLfoPeaks[i] = preset.setLfoShape(i, lfo.m_Shape);
    });
    appendAll(kModAhdsr, m_vAhdsrs, kQuasarModulators, [&](int i, auto& ahdsr) { take(preset.ahdsrs[i], ahdsr); });
    appendAll(kModMseg, m_vMsegs, kQuasarModulators, [&](int i, auto& mseg) { take(preset.msegs[i], mseg); });
    appendAll(kModSequencer, m_vSeqs, kQuasarModulators, [&](int i, auto& seq) { take(preset.sequencers[i], seq); });
    appendAll(kMaps, m_vMaps, kQuasarModMaps, [&](int i, ModMap& map) {
        preset.modMaps[i] = map.m_Settings;
        preset.modMapCurves[i] = map.m_Curve;
    });
}

void CarriedModulators::shift(ControlSignal& signal) const
{
    if (!m_bSection)
        return;
    ForEachUsedSlot(signal, [&](ControlSignal& s, int n) {
        // Options count from 1, so kQuasarModMaps itself is still valid: option 2 with 4 maps
        // before it becomes 6. A map that found no room becomes 0, no map, and the slot keeps its
        // modulator.
        const int iType = s.getSlotSelector(n), iMap = s.getSlotOption(n) + m_aOffsets[kMaps];
        if (s.getSlotOption(n))
            s.setSlotOption(n, iMap <= kQuasarModMaps ? iMap : 0);
        if (!IsCarried(iType))
            return;
        // Modulators count from 0, unlike the options, hence the strict comparison.
        const int iNumber = s.getSlotId(n) + m_aOffsets[iType];
        if (iNumber < kQuasarModulators)
            s.setSlotId(n, iNumber);
        else {
            s.clearSlot(n); // there was no room for it
            s.resizeNumModulators();
        }
    });
}
}
