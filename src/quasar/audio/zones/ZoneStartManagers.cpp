/*
 * Tracks what start conditions ask about: the round robin position and random draw of the latest
 * note, the last key switch note, and the controller values. Registered conditions sit in snapshot
 * lists, which are read without the mutex and changed by putting an edited copy in place. noteOn
 * moves indices into these lists, and the getters translate them back, checking the range each
 * time because the lists may have changed since.
 */
#include "quasar/audio/zones/ZoneStartManagers.h"
#include "platform/Random.h"
#include "quasar/ParamIDs.h"
#include "quasar/PresetInterface.h"
#include <algorithm>

inline namespace vxdsp {

using namespace QuasarParams;

template <class T> static int Count(const TSnapshot<std::vector<T>>& list)
{
    return list.Read([](const std::vector<T>* p) { return p ? int(p->size()) : 0; });
}

// Changes a copy that then takes the list's place
template <class T, class F> static void Edit(TSnapshot<std::vector<T>>& list, F&& change)
{
    // A list that was never set counts as empty. Callers hold the mutex from this copy until
    // Replace; otherwise two edits could start from the same list and one would be lost.
    auto pNew = list.Read([](const std::vector<T>* p) {
        return p ? std::make_unique<std::vector<T>>(*p) : std::make_unique<std::vector<T>>();
    });
    change(*pNew);
    list.Replace(std::move(pNew));
}

// Takes out a single entry even if equal ones follow, because each stands for another condition. A
// value that isn't there changes nothing.
template <class T> static void RemoveFirst(std::vector<T>& v, T value)
{
    const auto p = std::find(v.begin(), v.end(), value);
    if (p != v.end())
        v.erase(p);
}

bool KARoundRobinManager::noteOn(int, int, VXRandomnessSource& random)
{
    // Goes on to the next different position, and from the last one to the first
    m_iCurrent = m_Positions.Read([&](const Positions* p) {
        // With positions 0, 0, 1, 3 and index 0, the second 0 is skipped and index 2 (position 1)
        // comes next; after index 3 it starts over at 0. An index left beyond the end of a
        // shortened list also leads to 0.
        const int iCount = p ? int(p->size()) : 0;
        const int iOld = m_iCurrent >= 0 && m_iCurrent < iCount ? (*p)[size_t(m_iCurrent)] : -1;
        int i = m_iCurrent + 1;
        while (i < iCount && (*p)[size_t(i)] == iOld)
            ++i;
        return i < iCount ? i : 0;
    });
    const uint32_t uStarts = uint32_t(getNumRandomRoundRobinStarts());
    // Scales 16 random bits to an index. With 3 conditions, 0x8000 gives 98304 / 65535 = 1, while
    // 0xffff gives 3, which std::min brings back to the last index, 2.
    m_iRandom = uStarts ? int(std::min((random.Next() & 0xffff) * uStarts / 0xffff, uStarts - 1)) : -1;
    return true;
}

int KARoundRobinManager::getMaxRoundRobinPosition() const
{
    // The last entry is the largest because additions keep the list ascending.
    return m_Positions.Read([](const Positions* p) { return p && !p->empty() ? p->back() : -1; });
}

int KARoundRobinManager::getNumRoundRobinPositions() const { return Count(m_Positions); }

int KARoundRobinManager::getCurrentRoundRobinPosition() const
{
    return m_Positions.Read([&](const Positions* p) {
        // Without a valid index the answer is 0 and not -1, so it can't be told apart from a
        // registered position 0.
        return p && m_iCurrent >= 0 && m_iCurrent < int(p->size()) ? (*p)[size_t(m_iCurrent)] : 0;
    });
}

void KARoundRobinManager::addRoundRobinPosition(int iPosition)
{
    const std::lock_guard<std::mutex> lock(m_Mutex);
    // Inserting in order keeps equal positions side by side, which noteOn needs to skip them in
    // one go.
    Edit(m_Positions, [&](Positions& v) { v.insert(std::upper_bound(v.begin(), v.end(), iPosition), iPosition); });
}

void KARoundRobinManager::removeRoundRobinPosition(int iPosition)
{
    const std::lock_guard<std::mutex> lock(m_Mutex);
    Edit(m_Positions, [&](Positions& v) { RemoveFirst(v, iPosition); });
}

int KARoundRobinManager::getNumRandomRoundRobinStarts() const { return Count(m_RandomStarts); }

int KARoundRobinManager::getRandomRoundRobinPosition(KAZoneStartRandomRoundRobin const* pStart) const
{
    return m_RandomStarts.Read([&](const RandomStarts* p) {
        if (!p)
            return -1;
        const auto i = std::find(p->begin(), p->end(), pStart);
        // This index is comparable with m_iRandom, which counts in the same list. Removing a
        // condition moves those after it down by one.
        return i == p->end() ? -1 : int(i - p->begin());
    });
}

void KARoundRobinManager::addRandomRoundRobinStart(KAZoneStartRandomRoundRobin* pStart)
{
    const std::lock_guard<std::mutex> lock(m_Mutex);
    Edit(m_RandomStarts, [&](RandomStarts& v) { v.push_back(pStart); });
}

void KARoundRobinManager::removeRandomRoundRobinStart(KAZoneStartRandomRoundRobin* pStart)
{
    const std::lock_guard<std::mutex> lock(m_Mutex);
    // The type is given explicitly because the list holds pointers to const and pStart isn't one,
    // so deduction would find two different types.
    Edit(m_RandomStarts, [&](RandomStarts& v) { RemoveFirst<KAZoneStartRandomRoundRobin const*>(v, pStart); });
}

bool KAKeyswitchManager::noteOn(int iNote, int, VXRandomnessSource&)
{
    // The preset decides whether the note is a key switch of this source. Other notes leave
    // m_iLast alone, so a key switch stays in force until the next one or a reset.
    if (!m_pPreset->hasMatchingKeyswitch(m_iSource, iNote))
        return true;
    m_iLast = iNote;
    return false;
}

int KAKeyswitchManager::getPerformKeyswitch() const { return m_pPreset->getIntParamValue(kPerCur); }

void KAControllerManager::controllerChanged(int iController, int iValue)
{
    // Numbers outside the array are ignored here and read as 0 in getControllerValue. The value
    // 127 becomes exactly 1.0, and 64 about 0.504.
    if (iController >= 0 && iController < kControllers)
        m_aValues[iController] = float(iValue) / 127.0f;
}

void KAControllerManager::reset() { std::fill_n(m_aValues, kControllers, 0.0f); }

float KAControllerManager::getControllerValue(int iController) const
{
    return iController >= 0 && iController < kControllers ? m_aValues[iController] : 0.0f;
}

float KAControllerManager::getPerformControlValue(int id) const
{
    return m_pPreset->getFloatParamValue(QuasarParamID(id));
}
}
