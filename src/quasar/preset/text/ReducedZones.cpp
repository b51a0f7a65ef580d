/*
 * Thins out the zones of a source so that a reduced preset needs fewer sounds.
 * filterSourceZonesForZPM copies the zones and has filterZPMZones pick one around the given note,
 * plus a neighbour on each side for granular sources. If those exceed the source's share of the
 * memory limit, it starts over from fresh copies with a single zone. The picked zones are
 * stretched over the keyboard, and the needsSave marks of the saved files follow the choice.
 */
#include "quasar/audio/zones/KAZoneGroup.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/text/QuasarSaveManager.h"
#include "quasar/preset/text/QuasarSavedFile.h"
#include "quasar/preset/zones/QuasarZone.h"
#include <algorithm>

// Fewer zones for presets that have to be small
namespace QuasarSharedLib2 {

using Zones = std::vector<std::shared_ptr<QuasarZone>>;

// Of the zones that start with notes of this range, the one for the highest velocity, and of several the nearest one
static std::shared_ptr<QuasarZone> BestZone(Zones const& vZones, KAZoneGroup const* pGroup, int iLow, int iHigh)
{
    std::shared_ptr<QuasarZone> pBest;
    const auto middle = [](int a, int b) { return a + (b - a) / 2; };
    const auto distance = [&](QuasarZone const& zone) {
        return std::abs(middle(zone.loKey, zone.hiKey) - middle(iLow, iHigh));
    };
    for (auto const& p : vZones) {
        // A zone takes part only if it has a group, its own or the fallback, and that group's
        // trigger has the lowest bit set.
        KAZoneGroup const* pOwn = p->group ? p->group.get() : p->fallbackGroup.get();
        if (p->loKey > iHigh || p->hiKey < iLow || (pGroup && pGroup != pOwn) || !pOwn || !(pOwn->m_eTrigger & 1))
            continue;
        // Velocity goes before distance, and on a full tie the earlier zone stays. For note 60,
        // zone 48 to 60 has its middle 6 away and zone 60 to 64 only 2, so the second wins at
        // equal velocity.
        if (!pBest || p->hiVel > pBest->hiVel || (p->hiVel == pBest->hiVel && distance(*p) < distance(*pBest)))
            pBest = p;
    }
    return pBest;
}

static std::shared_ptr<QuasarZone> Neighbour(Zones const& vZones, std::shared_ptr<QuasarZone> const& pCentre,
                                             std::initializer_list<std::pair<int, int>> ranges)
{
    KAZoneGroup const* pGroup = pCentre->group ? pCentre->group.get() : pCentre->fallbackGroup.get();
    // Ranges are tried in the order given. One whose best zone is the centre itself yields
    // nothing, and the next is tried.
    for (const auto& [iLow, iHigh] : ranges)
        if (auto p = BestZone(vZones, pGroup, iLow, iHigh); p && p != pCentre)
            return p;
    return nullptr;
}

static void CloseGap(QuasarZone& lower, QuasarZone& upper)
{
    // With 50 below and 61 above, the gap is 11: the lower zone grows to 55 and the upper one
    // starts at 56. Zones that touch don't change, and overlapping ones keep their overlap.
    const int iGap = upper.loKey - lower.hiKey;
    if (iGap > 0) {
        lower.hiKey += iGap / 2;
        upper.loKey = lower.hiKey + 1;
    }
}

// Answers which zones are left
std::vector<int> QuasarSaveManager::filterZPMZones(int iSource, Zones& vZones, int iNote, bool bNeighbours)
{
    // Filled with zeros, which is already the right answer for a single zone: index 0. Such a zone
    // keeps its keys, velocities and group.
    std::vector<int> vIndices(vZones.size());
    if (vZones.size() < 2)
        return vIndices;
    std::shared_ptr<QuasarZone> pCentre, pBelow, pAbove;
    // First the note itself, then half an octave around it, then the whole keyboard. If no zone
    // qualifies even there, none is kept.
    for (const auto& [iLow, iHigh] : { std::pair{ iNote, iNote }, { iNote - 6, iNote + 6 }, { 0, 127 } })
        if (!pCentre)
            pCentre = BestZone(vZones, nullptr, iLow, iHigh);
    if (pCentre && bNeighbours) {
        pBelow =
            Neighbour(vZones, pCentre, { { iNote - 12, iNote - 12 }, { iNote - 18, iNote - 6 }, { 0, iNote - 6 } });
        pAbove =
            Neighbour(vZones, pCentre, { { iNote + 12, iNote + 12 }, { iNote + 6, iNote + 18 }, { iNote + 6, 127 } });
    }
    if (pBelow)
        CloseGap(*pBelow, *pCentre);
    if (pAbove)
        CloseGap(*pCentre, *pAbove);
    // The outermost zones take over the rest of the keyboard, so that every key still has a sound.
    if (pCentre) {
        (pBelow ? pBelow : pCentre)->loKey = 0;
        (pAbove ? pAbove : pCentre)->hiKey = 127;
    }

    Zones vKept;
    vIndices.clear();
    for (size_t i = 0; i < vZones.size(); ++i) {
        auto const& pZone = vZones[i];
        const bool bKeep = pZone == pCentre || pZone == pBelow || pZone == pAbove;
        // Files count zones from 1. The mark is set both ways, so a second pass with another
        // choice replaces that of the first.
        if (const auto pFile = getSavedFile(iSource, int(i) + 1, true))
            pFile->needsSave = bKeep;
        if (!bKeep)
            continue;
        // This changes the zones themselves, so the caller has to pass copies.
        pZone->loVel = 0;
        pZone->hiVel = 127;
        pZone->group = m_pPreset->getDefaultGroup(iSource);
        vKept.push_back(pZone);
        // Zones and indices stay parallel: each index tells where the kept zone was in the full
        // list.
        vIndices.push_back(int(i));
    }
    vZones.swap(vKept);
    return vIndices;
}

bool QuasarSaveManager::usesAudioData(int iSource) const
{
    SourceSettings const& source = m_pPreset->sources[iSource];
    return ((source.AdOn && source.AdMode > 0) || source.SpOn || source.GrOn) && hasSound(*m_pPreset, iSource);
}

bool QuasarSaveManager::filterSourceZonesForZPM(int iSource, int iNote, Zones& vZones, std::vector<int>& vIndices)
{
    int iSources = 0;
    // Sources that are turned off count, too, as their sounds are still part of the preset.
    for (int s = 0; s < kQuasarSources; ++s)
        iSources += usesAudioData(s);
    const std::string sLetter(1, char('A' + iSource));
    if (usesAudioData(iSource) && !m_pPreset->sources[iSource].On)
        addValidationWarning("Source " + sLetter + " contains audio data but is turned off");
    const int iMegabytes = m_pPreset->ZPMAudioDataLimitMB;
    // From 100 on nothing is filtered, and false tells the caller that both lists were left
    // untouched.
    if (iMegabytes >= 100)
        return false;

    const auto copyZones = [&] { // copies, because the preset's own zones stay as they are
        vZones.clear();
        forEachZone(*m_pPreset, iSource,
                    [&](QuasarZone const& zone) { vZones.push_back(std::make_shared<QuasarZone>(zone)); });
    };
    const bool bGranular = m_pPreset->sources[iSource].GrOn;
    copyZones();
    vIndices = filterZPMZones(iSource, vZones, iNote, bGranular);
    if (!bGranular || vZones.size() < 2)
        return true;
    int64_t llBytes = 0;
    for (const int i : vIndices)
        if (const auto pFile = getSavedFile(iSource, i + 1, true))
            llBytes += estimateMemoryForZPM(*pFile);
    // Each source with audio gets an equal share: 50 MB for two sources allow 26214400 bytes each.
    // The maximum avoids a division by zero.
    if (llBytes <= iMegabytes * int64_t(1 << 20) / std::max(iSources, 1))
        return true;
    addValidationWarning("Limited source " + sLetter + " to just 1 sample zone instead of " +
                         std::to_string(vZones.size()) + " due to size");
    // The first pass has dropped zones and stretched the others, so the second one needs the
    // original ranges again. The warning above has to come first, while the list still has its old
    // size.
    copyZones();
    vIndices = filterZPMZones(iSource, vZones, iNote, false);
    return true;
}
}
