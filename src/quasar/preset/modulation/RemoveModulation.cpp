/*
 * Detaches modulators from what they drive, copies slots between signals, scales how strongly a
 * source acts and trims modulators that nothing uses. Work on a single source first gathers
 * SlotPlace records with forEachSlot or findRoutings and changes the signals after that walk.
 * Operations that change routings end in updatePerformModulationCache, because the lists for the
 * performance controls and the use counts of the envelope followers are derived from the slots.
 * m_Mutex is taken again by functions that already hold it, so it has to allow nested locking by
 * one thread.
 */
#include "quasar/preset/modulation/SlotWalk.h"
#include <algorithm>

// Operations on all routings of a modulator, or on whole signals
namespace QuasarSharedLib2 {

// Clears each slot that has this modulator, on the parameter itself and on both levels of depths.
// Inactive slots are cleared too, because the walk answers true for them. With bFold, an active
// slot first writes its present effect into its signal's value, so that the target stays where it
// is.
void QuasarPreset::removeModulation(ModType eType, int iSource, bool bFold)
{
    const std::lock_guard lock(m_Mutex);
    // Folding reads performValues[iSource], so it is dropped for other kinds of modulators and for
    // sources outside that array.
    bFold = bFold && eType == kModPerform && iSource >= 0 && iSource < kPerformSources;
    const auto matches = [&](SlotPlace const& place) { return place.type() == eType && place.source() == iSource; };
    // The control's current value, as it comes out of the slot's modulation map
    const auto level = [&](SlotPlace const& place) {
        const float fControl = performValues[iSource].current;
        return place.modMap() ? modMapCurves[place.modMap() - 1].getCurveValueAt(fControl) : fControl;
    };
    const auto free = [&](ControlSignal& signal, SlotPlace const& place) {
        if (bFold && place.isActive()) {
            const bool bDepth = place.m_iSlot0 >= 0;
            // A slot depth of 0.5 has no effect, and on a parameter the distance from it counts
            // double. Depth 0.75 gives 0.5; with value 0.2 and the control at 0.6 the result is
            // 0.2 + 0.5 * 0.6 = 0.5. A parameter that is multiplied is scaled instead: 0.8 with
            // the control at 0.4 becomes 0.8 * (0.5 + 0.5 * 0.4) = 0.56.
            const float fAmount = (bDepth ? 1.0f : 2.0f) * (signal.getSlotDepth(place.m_iSlot) - 0.5f);
            signal.m_fValue = std::clamp(
                modulatedValue(signal.m_fValue, fAmount, level(place), 0.0f, !bDepth && isMultiplied(place.m_iParamID)),
                0.0f, 1.0f);
        }
        signal.clearSlot(place.m_iSlot);
        if (place.m_iSlot0 >= 0 && place.m_iSlot1 < 0)
            signal.setSlotDepth(place.m_iSlot, 1.0f); // as a new slot has it
        signal.resizeNumModulators();
    };
    // The innermost first, so that depths are right when they are used
    std::vector<SlotPlace> vPlaces;
    forEachSlot(*this, [&](SlotPlace const& place) {
        if (matches(place))
            vPlaces.push_back(place);
        return true;
    });
    const auto depthOf = [](SlotPlace const& place) { return place.m_iSlot1 >= 0 ? 2 : place.m_iSlot0 >= 0 ? 1 : 0; };
    {
        const std::lock_guard lock(m_Mutex);
        // Each place is tested again just before it is freed, because the list was made before the
        // earlier slots were cleared.
        for (int iDepth = 2; iDepth >= 0; --iDepth)
            for (SlotPlace const& place : vPlaces)
                if (depthOf(place) == iDepth && matches(place))
                    free(*place.m_pSignal, place);
    }
    updatePerformModulationCache();
}

// Answers false for kinds without a list and when one modulator is left, so a count never falls
// below 1 here. With four modulators, number 3 loses its routings, the edited one becomes at most
// 2, and the count becomes 3.
bool QuasarPreset::deleteLastModulatorOfType(ModType eType)
{
    const std::lock_guard lock(m_Mutex);
    TShared<int>* pCount = modulatorCount(*this, eType);
    if (!pCount || *pCount < 2)
        return false;
    const int iLast = *pCount - 1;
    TShared<int>* pCurrent = currentModulator(*this, eType);
    *pCurrent = std::min<int>(*pCurrent, iLast - 1);
    removeModulation(eType, iLast, false);
    *pCount = iLast;
    // Followers refer to their input by number too. Those that pointed at the deleted modulator
    // move to the last one that remains.
    if (eType != kModEnvFollower)
        for (int i = 0; i < EfNum; ++i)
            if (envFollowers[i].Type == eType && envFollowers[i].Src >= iLast)
                envFollowers[i].Src = iLast - 1;
    return true;
}

// Works slot by slot and calls itself for the signals of the depths, until one side has none. The
// value of the target signal itself isn't written; depths get theirs through setSlotDepth. The
// counts of preset decide which modulators and maps can be taken over.
static void CopySlots(QuasarPreset& preset, ControlSignal& from, ControlSignal& to, bool bDepths, bool bClearSurplus)
{
    // The two signals can be of different levels, with a different number of slots; only the slots
    // that both have are copied.
    const int iSlots = std::min(from.m_uMaxModulators, to.m_uMaxModulators);
    for (int s = 0; s < iSlots; ++s) {
        const int iType = from.getSlotSelector(s), iSource = from.getSlotId(s);
        TShared<int> const* pCount = modulatorCount(preset, iType);
        if (iType == kModNone || (pCount && iSource >= *pCount)) { // the modulator doesn't exist here
            to.clearSlot(s);
            if (const float fDepth = from.getSlotDepth(s); iType == kModNone && to.getSlotDepth(s) != fDepth)
                to.setSlotDepth(s, fDepth); // the next modulator there begins with this depth
            continue;
        }
        if (bDepths)
            if (ControlSignal* pFrom = from.getSlotSignal(s), *pTo = to.getSlotSignal(s); pFrom && pTo)
                CopySlots(preset, *pFrom, *pTo, true, bClearSurplus);
        const int iModMap = from.getSlotOption(s);
        to.setSlotActive(s, from.isSlotActive(s));
        // The selector has to be set before the id, because it limits the source.
        to.setSlotSelector(s, iType);
        to.setSlotId(s, iSource);
        to.setSlotDepth(s, from.getSlotDepth(s));
        // A map number past the preset's count becomes 0, no map: with three maps, 3 is kept and 4
        // is dropped.
        to.setSlotOption(s, iModMap <= preset.MmpNum ? iModMap : 0);
    }
    // Without bClearSurplus, a target with more slots keeps its own modulators in the rest.
    if (bClearSurplus)
        for (int s = iSlots; s < to.m_uMaxModulators; ++s)
            to.clearSlot(s);
    to.resizeNumModulators();
}

void QuasarPreset::copyModulation(ControlSignal* pFrom, ControlSignal* pTo, bool bDepths, bool bClearSurplus)
{
    const std::lock_guard lock(m_Mutex);
    if (pFrom && pTo && pFrom != pTo)
        CopySlots(*this, *pFrom, *pTo, bDepths, bClearSurplus);
    updatePerformModulationCache();
}

// Scales an unmodulated depth directly, and otherwise the output of a modulation map, making or
// copying one where needed. findRoutings gives active slots only, so inactive ones keep their
// depth.
void QuasarPreset::applyFactorToDepthOfModulation(ModType eType, int iSource, float fFactor, bool bBipolar)
{
    // A bipolar source rests at 0.5, so its curve is scaled around that: with factor 0.5, 0.9
    // becomes 0.7. For a unipolar one it becomes 0.45.
    const auto scale = [&](Envelope& curve) {
        for (int n = 0; n < curve.getNumPoints(); ++n) {
            const float f = curve.getValue(n, 0);
            curve.setValue(n, bBipolar ? (f - 0.5f) * fFactor + 0.5f : f * fFactor, 0);
        }
    };
    // Asked anew for each routing, since earlier ones may have moved to a map of their own by
    // then.
    const auto isShared = [&](int iModMap, int iUsers) { return countModMapUsers(iModMap) > iUsers; };
    std::vector<SlotPlace> vPlaces;
    findRoutings(eType, iSource, vPlaces);
    for (SlotPlace const& place : vPlaces) {
        if (place.source() != iSource) // a cutoff, for which the source has another number
            continue;
        ControlSignal& signal = *place.m_pSignal;
        const int s = place.m_iSlot, iModMap = place.modMap();
        ControlSignal* pDepth = signal.getSlotSignal(s);
        if (iModMap == 0 && !(pDepth && pDepth->m_uNumModulators)) {
            // Depths are scaled around 0.5, where a slot does nothing: factor 0.5 turns 0.9 into
            // 0.7. A large factor ends at 0 or 1.
            signal.setSlotDepth(s, std::clamp(fFactor * (signal.getSlotDepth(s) - 0.5f) + 0.5f, 0.0f, 1.0f));
            continue;
        }
        // A depth that is modulated itself can't be scaled; a modulation map can, if nothing else uses it
        int iNew = iModMap - 1;
        if (iModMap == 0 && !isShared(1, 0))
            iNew = 0;
        else if (iModMap == 0 || isShared(iModMap, 1)) {
            // When all maps are taken, this routing stays as it was and the others are still
            // tried.
            if (MmpNum >= kQuasarModMaps)
                continue;
            iNew = ++MmpNum - 1;
        }
        if (iModMap == 0)
            clearModMap(iNew);
        else if (iNew != iModMap - 1)
            modMapCurves[iNew] = modMapCurves[iModMap - 1];
        scale(modMapCurves[iNew]);
        // Slots store map numbers from 1, with 0 for none, while iNew counts from 0.
        signal.setSlotOption(s, iNew + 1);
    }
}

// Whether any parameter uses a modulator, also one that getModulatedParams doesn't list, or an envelope follower does
static bool IsHeard(QuasarPreset& preset, ModType eType, int iSource)
{
    bool bHeard = false;
    // Answering isActive keeps the walk out of the depths of inactive slots, so a modulator that
    // is connected only there counts as unused.
    forEachSlot(preset, [&](SlotPlace const& place) {
        bHeard |= place.isActive() && place.type() == eType && place.source() == iSource;
        return place.isActive();
    });
    for (int i = 0; i < preset.EfNum && eType != kModEnvFollower; ++i)
        bHeard |= preset.isEnvFollowerInUse(i) && preset.envFollowers[i].Type == eType &&
                  preset.envFollowers[i].Src == iSource;
    return bHeard;
}

// Trims from the end only, as the numbers of the others must not shift. If LFOs 0 and 2 of four
// are used, 3 goes and 1 stays. The first one is kept even when unused.
void QuasarPreset::removeUnreferencedModulators(ModType eType)
{
    TShared<int> const* pCount = modulatorCount(*this, eType);
    while (pCount && *pCount > 1 && !IsHeard(*this, eType, *pCount - 1))
        deleteLastModulatorOfType(eType);
}

void QuasarPreset::removeUnusedModulation()
{
    // Signals of sources that are off lose their modulation; the ones listed here do if their element is off. A family
    // has m_iCount signals for each source.
    struct Family
    {
        int m_idFirst, m_iCount;
    };
    static constexpr Family kAdditive[] = { { kAAdVol, 7 }, { kAAdEP1, 12 } },
                            kSpectral[] = { { kASpVol, 4 }, { kASpEP1, 8 } };
    static constexpr Family kFormants[] = { { kAFmtASh, 9 } }, kGranular[] = { { kAGrVol, 5 } };
    // The identifiers run through the four sources before the next signal begins: offset 9 in a
    // family is its third signal (9 / 4 = 2) for source 1 (9 % 4).
    const auto isIn = [](int id, int iSource, auto const& families) {
        return std::any_of(std::begin(families), std::end(families), [=](Family const& family) {
            const int i = id - family.m_idFirst;
            return i >= 0 && i < 4 * family.m_iCount && i % 4 == iSource;
        });
    };
    {
        const std::lock_guard lock(m_Mutex);
        forEachSignal(*this, [&](ControlSignalCSD& signal, int id) {
            const int s = getParameterInfoRecord(id)->source;
            if (!signal.modData() || s < 0 || s >= kQuasarSources)
                return;
            SourceSettings const& source = sources[s];
            if (!source.On || (!source.AdOn && isIn(id, s, kAdditive)) || (!source.SpOn && isIn(id, s, kSpectral)) ||
                (!source.AdOn && !source.SpOn && isIn(id, s, kFormants)) || (!source.GrOn && isIn(id, s, kGranular)))
                resetSignal(signal, signal.m_fValue);
        });

        // "Max" is always 1: its targets can take over what it adds
        std::vector<SlotPlace> vPlaces;
        findRoutings(kModNoteProperty, 16, vPlaces);
        for (SlotPlace const& place : vPlaces) {
            ControlSignal& signal = *place.m_pSignal;
            ControlSignal* pDepth = signal.getSlotSignal(place.m_iSlot);
            // A depth that changes while playing has no fixed result to fold in.
            if (pDepth && pDepth->m_uNumModulators)
                continue;
            const bool bDepth = place.m_iSlot0 >= 0;
            const float fAmount = (bDepth ? 1.0f : 2.0f) * (signal.getSlotDepth(place.m_iSlot) - 0.5f);
            const float fLevel = place.modMap() ? modMapCurves[place.modMap() - 1].getCurveValueAt(1.0f) : 1.0f;
            const float fValue =
                modulatedValue(signal.m_fValue, fAmount, fLevel, 0.0f, !bDepth && isMultiplied(place.m_iParamID));
            // A sum outside the range can't be stored as the parameter's value, so the slot stays.
            // With depth 0.7 the amount is 0.4: value 0.3 becomes 0.7, but 0.8 would give 1.2.
            if (fValue < 0.0f || fValue > 1.0f)
                continue;
            signal.m_fValue = fValue;
            signal.clearSlot(place.m_iSlot);
            signal.resizeNumModulators();
        }
        // Has to come before the trimming below, because IsHeard asks isEnvFollowerInUse, which
        // reads the counts made here.
        updatePerformModulationCache();
    }
    for (ModType eType : { kModLfo, kModAhdsr, kModMseg, kModSequencer, kModEnvFollower })
        removeUnreferencedModulators(eType);
    // Comes last, since the steps above can release maps.
    removeUnreferencedModMaps();
}

} // namespace QuasarSharedLib2
