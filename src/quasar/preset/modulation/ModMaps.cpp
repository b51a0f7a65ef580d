/*
 * Replaces, resets, evaluates and deletes modulation curves and counts what uses them. The maps in
 * use are the first MmpNum; they go only from the end, so the numbers that slots hold stay valid.
 * setModMap and clearModMap take an index from 0, the other methods that take a map its number
 * from 1.
 */
#include "quasar/preset/modulation/SlotWalk.h"

// Modulation maps: curves between modulators and their targets. Slots count them from 1, 0 is none
namespace QuasarSharedLib2 {

void QuasarPreset::replaceCurve(Envelope& curve, Envelope&& by)
{
    Envelope old; // freed after the mutex is released
    const std::lock_guard lock(m_Mutex);
    curve.transfer(old);
    by.transfer(curve);
}

float QuasarPreset::getModMapValue(int iModMap, float f) const
{
    const std::lock_guard lock(m_Mutex); // in a bounce, the song may be replacing the curve
    return modMapCurves[iModMap - 1].getCurveValueAt(f);
}

void QuasarPreset::setModMap(int iModMap, Envelope const& curve)
{
    replaceCurve(modMapCurves[iModMap], Envelope(curve));
}

void QuasarPreset::clearModMap(int iModMap)
{
    const std::lock_guard lock(m_Mutex);
    setParamToDefault(kMmp1SnapX + iModMap);
    setParamToDefault(kMmp1SnapY + iModMap);
    setParamToDefault(kMmp1Mode + iModMap);
    Envelope& curve = modMapCurves[iModMap];
    curve.clear();
    curve.insert(0.0f, { 0.0f, 0.5f });
    curve.insert(1.0f, { 1.0f, 0.5f });
}

void QuasarPreset::removeModMap(int iModMap)
{
    forEachSlot(*this, [&](SlotPlace const& place) {
        if (place.modMap() == iModMap)
            place.m_pSignal->setSlotOption(place.m_iSlot, 0);
        return true;
    });
}

bool QuasarPreset::deleteLastModMap()
{
    const std::lock_guard lock(m_Mutex);
    if (MmpNum < 2)
        return false;
    // Must come before the count drops: MmpNum is still the number by which slots know this map.
    removeModMap(MmpNum);
    --MmpNum;
    MmpCur = MmpNum - 1;
    return true;
}

int QuasarPreset::countModMapUsers(int iModMap)
{
    RoutingList vEntries;
    int iUsers = getModMapParams(iModMap, vEntries);
    // Sources may use the curve itself as a volume envelope, found by its address.
    for (int s = 0; s < kQuasarSources; ++s)
        for (Envelope const* pVolumes : { getAdditiveEnvelope(s), getSpectralEnvelope(s) })
            iUsers += pVolumes == &modMapCurves[iModMap - 1];
    return iUsers;
}

void QuasarPreset::removeUnreferencedModMaps()
{
    // Stops at the first map in use: if only 2 of 4 is, 4 and 3 go but 1 stays.
    while (MmpNum > 1 && !countModMapUsers(MmpNum))
        deleteLastModMap();
}

} // namespace QuasarSharedLib2
