/*
 * Sets, reads, swaps and clears single modulation slots, and answers which slots a modulator or a
 * modulation map is used in. A slot is addressed by its parameter and up to two slot numbers that
 * lead through the depths, which findSignal resolves. Lists are made on demand by walking the
 * slots, except for the performance controls, the followers and the arpeggiator patterns:
 * updatePerformModulationCache keeps those ready for quick queries. So code that changes routings
 * has to call it afterwards, and before it reads the cached lists.
 */
#include "quasar/AudioInterface.h"
#include "quasar/PlayingThread.h"
#include "quasar/ShellInterface.h"
#include "quasar/preset/modulation/SlotWalk.h"
#include <algorithm>

// Single modulation slots, and lists of what each modulator drives
namespace QuasarSharedLib2 {

// Answers the number of the new modulator, which is the old count: with three present it is 3. The
// answer is -1 if the kind has no count parameter (0 in the table) or the limit is reached.
int QuasarPreset::addNewModulator(ModType eType)
{
    static constexpr int kCounts[kNumModTypes] = { 0, kLfoNum, kAhdNum, kMsgNum, kSeqNum, 0, 0, kEfNum, kArpNum };
    const std::lock_guard lock(m_Mutex);
    int iNew = -1;
    if (eType >= 0 && eType < kNumModTypes && kCounts[eType]) {
        const int iCount = getParamInt(kCounts[eType], true);
        if (iCount < kQuasarModulators) {
            setParamInt(kCounts[eType], iCount + 1, true, kSourceLibrary);
            iNew = iCount;
        }
    }
    updatePerformModulationCache();
    return iNew;
}

// Kinds without a list have nothing to check against, so they count as existing.
bool QuasarPreset::modulatorExists(ModType eType, int iIndex)
{
    TShared<int> const* pCount = modulatorCount(*this, eType);
    return !pCount || iIndex < *pCount;
}

// The limits by level: 10 slots for a parameter, 5 for the depth of a slot, 1 for the depth of a
// slot in that depth. forEachSlot relies on the last, as it visits only slot 0 there.
int QuasarPreset::modSlotsForCurrentCSLevel() { return !CSCurDep ? 10 : CSCurDp2 ? 1 : 5; }

// getControlSignal goes as far as the depth of iSlot0; the second step, to the depth of iSlot1, is
// made here. Null if there is no such signal.
ControlSignal* QuasarPreset::findSignal(QuasarParamID id, int iIndex, int iSlot0, int iSlot1)
{
    ControlSignal* pSignal = getControlSignal(id, false, iIndex, iSlot0, -1, false);
    return pSignal && iSlot1 >= 0 ? pSignal->getSlotSignal(iSlot1) : pSignal;
}

// Whether an effect parameter is a cutoff depends on the effect in its slot, so the type is looked
// up there. Parameters outside the racks use type 0.
static bool isCutoff(QuasarSettings const& settings, int id)
{
    const TQuasarEffectPlace place = QuasarEffectPlaceOf(id);
    return QuasarParameterInfo(id, place.m_iRack < 0 ? 0 : settings.SltType[place.m_iRack][place.m_iSlot].Get())
               .flags() &
           kParamCutoff;
}

// Connects a modulator to a slot, or frees the slot with kModNone. iSlot -1 takes the first free
// one. Answers the slot used, or -1 if the signal or the slot doesn't exist.
int QuasarPreset::setModulatorType(QuasarParamID id, int iIndex, int iSlot0, int iSlot1, ModType eType, int iSource,
                                   int iSlot)
{
    {
        const std::lock_guard lock(m_Mutex);
        ControlSignal* pSignal = findSignal(id, iIndex, iSlot0, iSlot1);
        if (!pSignal)
            return -1;
        if (iSlot == -1)
            iSlot = pSignal->getFirstFreeSlot();
        if (iSlot < 0 || iSlot >= pSignal->m_uMaxModulators)
            return -1;

        pSignal->setSlotActive(iSlot, eType != kModNone);
        // Going from one modulator to another keeps the map and the modulation of the depth; they
        // are dropped only when the slot was empty or becomes so.
        if (eType == kModNone || pSignal->getSlotSelector(iSlot) == kModNone)
            forgetModulator(*pSignal, iSlot);
        // A control with automatic labelling takes the name of the parameter it was connected to
        // last.
        if (eType == kModPerform && iSource >= 0 && iSource < kPerformSources && LblAto[iSource])
            labels[iSource] = getParamName(id, false, false, true);
        pSignal->setSlotSelector(iSlot, eType);
        // With -1 the source isn't written. On a cutoff itself, source 1 becomes 26 and 2 becomes
        // 27; findRoutings compares through plainSource, so that callers can still ask for the
        // plain numbers.
        if (iSource != -1) {
            // Cutoffs follow keys by their pitch, but the depths of their modulators don't
            if (iSlot0 < 0 && eType == kModNoteProperty && (iSource == 1 || iSource == 2) && isCutoff(*this, id))
                iSource += 25;
            pSignal->setSlotId(iSlot, iSource);
        }
        updatePerformModulationCache();
    }
    // Called after the block above has released its lock.
    getShellInterface()->setSettingDirty(true);
    return iSlot;
}

// iSource -1 removes all modulators of the kind from this signal. Inactive slots are included.
void QuasarPreset::removeModulatorFromCS(QuasarParamID id, int iIndex, int iSlot0, int iSlot1, ModType eType,
                                         int iSource)
{
    const std::lock_guard lock(m_Mutex);
    if (ControlSignal* pSignal = findSignal(id, iIndex, iSlot0, iSlot1)) {
        for (int s = 0; s < pSignal->m_uMaxModulators; ++s)
            if (pSignal->getSlotSelector(s) == eType && (iSource == -1 || pSignal->getSlotId(s) == iSource))
                pSignal->clearSlot(s);
        pSignal->resizeNumModulators();
    }
    updatePerformModulationCache();
    // Needs the lists updated just above, as the old ones would still hold the removed routing. An
    // automatic label goes back to its default once the control drives nothing that is listed.
    if (eType == kModPerform && iSource >= 0 && iSource < 12 && LblAto[iSource] &&
        m_aPerformModulation[iSource].empty())
        setParamToDefault(kCont1Lbl + iSource);
}

// If the answer is false, the outputs are left unchanged. iModMap is the stored number, where 0
// means no map and 1 the first one.
bool QuasarPreset::getModulationSettings(QuasarParamID id, int iIndex, int iSlot0, int iSlot1, int iSlot, bool& bActive,
                                         ModType& eType, int& iSource, float& fDepth, int& iModMap, bool bNoNesting)
{
    ControlSignal* pSignal = getControlSignal(id, true, iIndex, iSlot0, iSlot1, bNoNesting);
    if (!pSignal || iSlot < 0 || iSlot >= pSignal->m_uMaxModulators)
        return false;
    bActive = pSignal->isSlotActive(iSlot);
    eType = ModType(pSignal->getSlotSelector(iSlot));
    iSource = pSignal->getSlotId(iSlot);
    fDepth = pSignal->getSlotDepth(iSlot);
    iModMap = pSignal->getSlotOption(iSlot);
    return true;
}

// Here iModMap counts from 0 and -1 means none, one less than getModulationSettings answers: -1 is
// stored as 0, and 0 as 1.
void QuasarPreset::setModmapForModulator(QuasarParamID id, int iIndex, int iSlot0, int iSlot1, int iSlot, int iModMap)
{
    const std::lock_guard lock(m_Mutex);
    if (ControlSignal* pSignal = findSignal(id, iIndex, iSlot0, iSlot1))
        pSignal->setSlotOption(iSlot, std::clamp(iModMap, -1, kQuasarModMaps - 1) + 1);
}

// The signal keeps its value. With bUpdateCache false the cached lists stay as they were, and the
// caller has to update them when it is done.
void QuasarPreset::clearModulation(QuasarParamID id, int iIndex, int iSlot0, int iSlot1, bool bUpdateCache)
{
    const std::lock_guard lock(m_Mutex);
    if (ControlSignal* pSignal = findSignal(id, iIndex, iSlot0, iSlot1))
        resetSignal(*pSignal, pSignal->m_fValue);
    if (bUpdateCache)
        updatePerformModulationCache();
}

int QuasarPreset::swapModulator(ModType eTypeA, int iSourceA, ModType eTypeB, int iSourceB)
{
    const std::lock_guard lock(m_Mutex);
    // Both lists must be complete before anything is changed. Otherwise the slots just given to B
    // would be found as B's and go straight back to A.
    std::vector<SlotPlace> vA, vB;
    findRoutings(eTypeA, iSourceA, vA);
    findRoutings(eTypeB, iSourceB, vB);
    const auto connect = [](std::vector<SlotPlace> const& v, int iType, int iSource) {
        for (SlotPlace const& place : v) {
            place.m_pSignal->setSlotSelector(place.m_iSlot, iType);
            place.m_pSignal->setSlotId(place.m_iSlot, iSource);
        }
    };
    connect(vA, eTypeB, iSourceB);
    connect(vB, eTypeA, iSourceA);
    updatePerformModulationCache();
    return int(vA.size() + vB.size());
}

// Whether a parameter's routings are listed: those of the old arpeggiator's parameters aren't
static bool IsListed(int id) { return id < kArpMode || id > kArpLatch; }

// The order is fixed: parameter, -1, the two slots that lead to the signal, then the slot itself.
// Slot 2 in the depth of slot 3 gives { id, -1, 3, -1, 2 }.
static std::vector<int> Entry(SlotPlace const& place)
{
    return { place.m_iParamID, -1, place.m_iSlot0, place.m_iSlot1, place.m_iSlot };
}

// -1 matches any type or source. Places are added to vPlaces, which isn't cleared first.
void QuasarPreset::findRoutings(int iType, int iSource, std::vector<SlotPlace>& vPlaces)
{
    forEachSlot(*this, [&](SlotPlace const& place) {
        if (!place.isActive() || !IsListed(place.m_iParamID))
            return false;
        if ((iType == -1 || iType == place.type()) &&
            (iSource == -1 || iSource == plainSource(place.type(), place.source())))
            vPlaces.push_back(place);
        // True also for slots that don't match, because the modulator may still drive their depth.
        // Inactive slots answer false above, which leaves out their depths as well.
        return true;
    });
}

int QuasarPreset::getModulatedParams(ModType eType, int iSource, RoutingList& vEntries)
{
    std::vector<SlotPlace> vPlaces;
    findRoutings(eType, iSource, vPlaces);
    vEntries.clear();
    for (SlotPlace const& place : vPlaces)
        vEntries.push_back(Entry(place));
    return int(vEntries.size());
}

// A parameter appears once for each routing, so it can be in the list several times.
int QuasarPreset::getModulatedParams(ModType eType, int iSource, std::vector<std::pair<int, int>>& vParams)
{
    std::vector<SlotPlace> vPlaces;
    findRoutings(eType, iSource, vPlaces);
    vParams.clear();
    for (SlotPlace const& place : vPlaces)
        vParams.push_back({ place.m_iParamID, -1 });
    return int(vParams.size());
}

// Takes the stored number, from 1; 0 would list the slots without a map. Inactive slots count too.
// The entries lack the slot itself, so two slots of one signal give equal entries.
int QuasarPreset::getModMapParams(int iModMap, RoutingList& vEntries)
{
    vEntries.clear();
    forEachSlot(*this, [&](SlotPlace const& place) {
        if (place.modMap() == iModMap)
            vEntries.push_back({ place.m_iParamID, -1, place.m_iSlot0, place.m_iSlot1 });
        return true;
    });
    return int(vEntries.size());
}

// Lists the parameters' signals and the depths of their active slots, but not the depths within
// those depths.
void QuasarPreset::getAllControlSignals(std::vector<ControlSignal*>& vSignals)
{
    vSignals.clear();
    forEachSignal(*this, [&](ControlSignalCSD& signal, int) {
        vSignals.push_back(&signal);
        for (int s = 0; s < signal.m_uNumModulators; ++s)
            if (signal.isSlotActive(s))
                vSignals.push_back(signal.getSlotSignal(s));
    });
}

void QuasarPreset::getModulatorDisplayData(ModType eType, int iSource, float* pValues, float* pInputs)
{
    if (QuasarAudioInterface* pAudio = getShellInterface()->getAudio())
        pAudio->getModulatorDisplayData(eType, iSource, pValues, pInputs);
}

// Collects everything in local variables first, so that the lists are exchanged in one short step.
// The counts and the pattern bits are stored even if the mutex isn't obtained; the lists then stay
// as they were.
void QuasarPreset::updatePerformModulationCache()
{
    RoutingList aDriven[kPerformSources]; // the old lists are freed after the mutex is released
    int aUses[kQuasarModulators] = {};
    unsigned uArpPatterns = 0;
    forEachSlot(*this, [&](SlotPlace const& place) {
        if (!place.isActive())
            return false;
        if (place.type() == kModEnvFollower)
            ++aUses[place.source()];
        // One bit for each pattern: if 0 and 3 modulate something, the result is 1 + 8 = 9.
        if (place.type() == kModArpSequencer)
            uArpPatterns |= 1u << place.source();
        if (place.type() == kModPerform && IsListed(place.m_iParamID))
            aDriven[place.source()].push_back(Entry(place));
        return true;
    });
    std::unique_lock lock(m_Mutex, std::defer_lock);
    // The playing thread must not wait long for another thread, so it only tries for a moment.
    // Other threads wait until the mutex is free.
    if (!CPlayingThread::Here())
        lock.lock();
    else
        m_bRoutingsDue = !CPlayingThread::TryForAMoment(lock); // if it is busy, the shell's OnCatchUp updates the lists
    std::copy(std::begin(aUses), std::end(aUses), m_aEnvFollowerUses);
    m_uModulatingArpPatterns = uArpPatterns;
    if (lock)
        std::swap(aDriven, m_aPerformModulation);
}

// Answers a copy made under the mutex, so the caller can go through it while the lists are being
// replaced.
RoutingList QuasarPreset::performModulation(int iControl) const
{
    const std::lock_guard lock(m_Mutex);
    return m_aPerformModulation[iControl];
}

bool QuasarPreset::isEnvFollowerOn(int iFollower) { return m_aEnvFollowerOn[iFollower]; }

// The follower being edited counts as used while the editor shows it, even if it drives nothing.
bool QuasarPreset::isEnvFollowerInUse(int iFollower)
{
    return m_aEnvFollowerUses[iFollower] > 0 || (m_bEditorShowsFollower && iFollower == EfCur);
}

} // namespace QuasarSharedLib2
