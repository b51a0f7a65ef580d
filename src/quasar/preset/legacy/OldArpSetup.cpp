// Before version 90, an arpeggiator's pattern moved anything as a modulator. One of them was heard because it moved the
// volume of all notes; or several did, and a control chose by modulation maps which one. Now the patterns have lanes
// for volume, tune, pan and two for the rest, and the arpeggiator plays the pattern that its own control chooses.
#include "quasar/audio/signals/RateSync.h"
#include "quasar/preset/modulation/SlotWalk.h"
#include <algorithm>
#include <cmath>

namespace QuasarSharedLib2 {

// The pattern that moves a value; -1: none
int QuasarPreset::findMasterArp(ControlSignal* pSignal, float& fDepth)
{
    for (int n = 0; n < pSignal->m_uNumModulators; ++n)
        if (pSignal->isSlotActive(n) && pSignal->getSlotSelector(n) == kModArpSequencer) {
            fDepth = getCSValueInInitialState(pSignal->getSlotSignal(n));
            if (fDepth != 0.5f)
                return pSignal->getSlotId(n);
        }
    return -1;
}

namespace {
struct Range
{
    float m_fStart, m_fEnd;
    int m_iPattern;
};
}

// The first range in which a map has the value 1. False: there is none.
static bool FindFullRange(Envelope const& map, float& fStart, float& fEnd)
{
    int n = 0;
    const int iPoints = map.getNumPoints();
    while (n < iPoints && map.getValue(n, 0) != 1.0f)
        ++n;
    if (n == iPoints)
        return false;
    fStart = map.getX(n);
    while (n < iPoints - 1 && map.getValue(n, 0) == 1.0f)
        ++n;
    fEnd = map.getX(n);
    return true;
}

std::vector<int> QuasarPreset::findArpSwitches(int iArp, ControlSignal* pSignal, float& fDepth)
{
    constexpr int kMostMaps = kQuasarModMaps - 1;
    std::vector<int> vPatterns;
    int iType = kModNone, iControl = 0;
    std::vector<Range> vRanges;
    for (int n = 0; n < pSignal->m_uNumModulators; ++n) {
        if (!pSignal->isSlotActive(n) || pSignal->getSlotSelector(n) != kModArpSequencer ||
            pSignal->getSlotDepth(n) != 0.5f)
            return {};
        ControlSignal& depth = *pSignal->getSlotSignal(n);
        const int iMap = depth.getSlotOption(0);
        if (depth.m_uNumModulators != 1 || iMap < 1 || iMap > kQuasarModMaps ||
            (n > 0 && depth.getSlotSelector(0) != iType))
            return {};
        if (n == 0) {
            iType = depth.getSlotSelector(0);
            iControl = depth.getSlotId(0);
        }
        fDepth = depth.getSlotDepth(0);
        const int iPattern = pSignal->getSlotId(n);
        vPatterns.push_back(iPattern);
        if (float fStart, fEnd; FindFullRange(modMapCurves[iMap - 1], fStart, fEnd))
            vRanges.push_back({ fStart, fEnd, iPattern });
    }
    if (vPatterns.size() < 2)
        return {};
    if (MmpNum >= kMostMaps)
        return vPatterns;
    // Where two ranges meet, the later one goes on
    std::stable_sort(vRanges.begin(), vRanges.end(),
                     [](Range const& a, Range const& b) { return a.m_fStart < b.m_fStart; });
    Envelope choice(2);
    for (Range const& range : vRanges)
        for (const float fPlace : { range.m_fStart, range.m_fEnd })
            choice.insert(fPlace, { float(range.m_iPattern) / 15.0f, 0.5f });
    choice.insert(0.0f);
    choice.insert(1.0f);
    clearModMap(MmpNum);
    setModMap(++MmpNum - 1, choice);
    ControlSignalCSD& pattern = arps[arpIndex(iArp)].Cur;
    connectSlot(pattern, 0, iType, iControl, 1.0f);
    pattern.setSlotOption(0, MmpNum);
    return vPatterns;
}

namespace {
// One of the arpeggiator's lanes: what moved its value, and how far
struct Lane
{
    std::vector<int> m_vSwitches;
    int m_iMaster = -1;
    float m_fDepth = 0.5f;
    bool IsMoved() const { return !m_vSwitches.empty() || m_iMaster >= 0; }
};
}

// How many steps of one pattern last as long as a step of the other, since each had its own rate. 1 if the other one is
// faster: then each step gets one of its values.
static double RatioOfSteps(ArpSettings const& arp, int iPattern, int iOther)
{
    const auto beats = [&arp](int p) {
        return getRateSyncTableEntryForValue(kRateSyncAll, arp.Rat[p].m_fValue, !arp.Sync, arp.Sync);
    };
    return std::max(double(beats(iOther)) / double(beats(iPattern)), 1.0);
}

// The step that another pattern has reached when this one's step begins
static ArpStep const& StepOf(ArpSettings const& arp, int iOther, int iPattern, int iStep)
{
    const int i = int(iStep / RatioOfSteps(arp, iPattern, iOther) + 0.001), iCount = arp.NStep[iOther];
    return arp.steps[iOther][iCount ? i % iCount : std::min(i, kQuasarSteps - 1)];
}

// Repeats a pattern until both begin together again, or as often as there is room
static void RepeatFor(ArpSettings& arp, int iOther, int iPattern)
{
    const int iCount = arp.NStep[iPattern];
    const double dOther = arp.NStep[iOther] * RatioOfSteps(arp, iPattern, iOther);
    int iAll = iCount;
    while (iCount && dOther > 0.0 && iAll + iCount <= kQuasarSteps && std::abs(std::remainder(iAll, dOther)) > 0.01)
        iAll += iCount;
    for (int k = iCount; k < iAll; ++k)
        arp.steps[iPattern][k] = arp.steps[iPattern][k - iCount];
    arp.NStep[iPattern] = iAll;
}

// A tied step keeps its tune when bHold is set
static void FillLane(ArpSettings& arp, std::vector<int> const& vPatterns, Lane const& lane, float fStart,
                     float ArpStep::*pMember, bool bHold)
{
    for (const int p : vPatterns) {
        const int iFrom = lane.m_iMaster >= 0 ? lane.m_iMaster : p;
        RepeatFor(arp, iFrom, p);
        for (int k = 0; k < arp.NStep[p]; ++k) {
            ArpStep* const pStep = &arp.steps[p][k];
            const float fMove = lane.IsMoved() ? 2.0f * (lane.m_fDepth - 0.5f) * StepOf(arp, iFrom, p, k).Amp : 0.0f;
            pStep->*pMember =
                bHold && k > 0 && pStep[-1].Tie ? pStep[-1].*pMember : std::clamp(fStart + fMove, 0.0f, 1.0f);
        }
    }
}

// Up to two patterns that move something else get a lane each, which moves it from now on
static void MoveOthersToLanes(QuasarPreset& preset, int iArp, ArpSettings& arp, std::vector<int> const& vPatterns)
{
    static constexpr float ArpStep::*kLanes[] = { &ArpStep::ArpMod1, &ArpStep::ArpMod2 };
    constexpr int kFirstLane = 18; // as note property; two for each source
    size_t uLane = 0;
    for (int i = 0; i < preset.m_iLegacyArps && uLane < std::size(kLanes); ++i) {
        std::vector<SlotPlace> vPlaces;
        preset.findRoutings(kModArpSequencer, i, vPlaces); // not of the arpeggiator itself
        if (vPlaces.empty())
            continue;
        for (const int p : vPatterns) {
            RepeatFor(arp, i, p);
            for (int k = 0; k < arp.NStep[p]; ++k)
                arp.steps[p][k].*kLanes[uLane] = StepOf(arp, i, p, k).Amp;
        }
        for (SlotPlace const& place : vPlaces) {
            place.m_pSignal->setSlotSelector(place.m_iSlot, kModNoteProperty);
            place.m_pSignal->setSlotId(place.m_iSlot, kFirstLane + 2 * std::max(iArp - 1, 0) + int(uLane));
        }
        ++uLane;
    }
}

void QuasarPreset::setupLegacyArps(int iArp)
{
    const std::lock_guard lock(m_Mutex);
    if (!isArpeggiatorOn(iArp))
        return switchOffLegacyArpMode();
    ArpSettings& arp = arps[arpIndex(iArp)];
    Lane volume, tune, pan;
    std::vector<int> vPatterns = volume.m_vSwitches = findArpSwitches(iArp, &ArpAmp, volume.m_fDepth);
    if (vPatterns.empty()) {
        volume.m_iMaster = findMasterArp(&ArpAmp, volume.m_fDepth);
        vPatterns = tune.m_vSwitches = findArpSwitches(iArp, &ArpTCrs, tune.m_fDepth);
        if (vPatterns.empty())
            vPatterns = pan.m_vSwitches = findArpSwitches(iArp, &ArpPan, pan.m_fDepth);
        if (vPatterns.empty() && volume.m_iMaster >= 0)
            vPatterns = { volume.m_iMaster };
    }
    const auto findMaster = [&](Lane& lane, ControlSignalCSD& signal) {
        if (lane.m_vSwitches.empty())
            lane.m_iMaster = findMasterArp(&signal, lane.m_fDepth);
        if (vPatterns.empty() && lane.m_iMaster >= 0)
            vPatterns = { lane.m_iMaster };
    };
    findMaster(tune, ArpTCrs);
    findMaster(pan, ArpPan);
    if (vPatterns.empty())
        vPatterns = { 0 };
    FillLane(arp, vPatterns, tune, getCSValueInInitialState(&ArpTCrs), &ArpStep::Tune, true);
    FillLane(arp, vPatterns, pan, getCSValueInInitialState(&ArpPan), &ArpStep::Pan, false);
    MoveOthersToLanes(*this, iArp, arp, vPatterns);
    if (volume.m_iMaster >= 0 && !(tune.m_vSwitches.empty() && pan.m_vSwitches.empty()))
        for (const int p : vPatterns) {
            RepeatFor(arp, volume.m_iMaster, p);
            for (int k = 0; k < arp.NStep[p]; ++k)
                arp.steps[p][k].Amp = StepOf(arp, volume.m_iMaster, p, k).Amp;
        }
    if (vPatterns.size() == 1)
        arp.Cur.m_fValue = float(vPatterns[0]) / 15.0f;
    switchOffLegacyArpMode();
}
}
