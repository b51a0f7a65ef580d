/*
 * Decides whether a zone may start, from a trigger mask and a list of start conditions that are
 * joined by logic operators. Changes to the list go through Edit, which alters a copy and then
 * puts it in place of the old one, so a reader sees a complete list from before or after the
 * change. matches evaluates the list for a note, while matchesOnly compares the group with the
 * plain form that one of the constructors builds.
 */
#include "quasar/audio/zones/KAZoneGroup.h"
#include <algorithm>

inline namespace vxdsp {

template <class F> auto KAZoneGroup::Edit(F&& change)
{
    // The lock keeps two writers from starting with the same copy, as the later one would undo the
    // other's change. The copy shares the condition objects with the old list; only the list and
    // its operators are new. It is put in place even if the change reports failure.
    const std::lock_guard<std::mutex> lock(m_Mutex);
    auto pStarts = m_Starts.Read(
        [](const Starts* pOld) { return pOld ? std::make_unique<Starts>(*pOld) : std::make_unique<Starts>(); });
    const auto result = change(*pStarts);
    m_Starts.Replace(std::move(pStarts));
    return result;
}

KAZoneGroup::KAZoneGroup(int iSource) : KAZoneGroup(iSource, kTriggerNoteStart, 0.0f, 0) {}

KAZoneGroup::KAZoneGroup(int iSource, KAZoneTrigger eTrigger, float fFadeTime, int iPolyphony)
    : m_eTrigger(eTrigger), m_fFadeTime(fFadeTime), m_iPolyphony(iPolyphony), m_iSource(iSource)
{
    addStart(std::make_shared<KAZoneStartAlways>(), kStartAnd);
}

KAZoneGroup::KAZoneGroup(int iSource, KAZoneTrigger eTrigger, int iRoundRobinPosition, int iKeyswitchNote,
                         std::shared_ptr<KARoundRobinManagerInterface> pRoundRobin,
                         std::shared_ptr<KAKeyswitchManagerInterface> pKeyswitch)
    : m_eTrigger(eTrigger), m_iSource(iSource)
{
    // -1 leaves a condition out. Without either, a condition that always holds takes their place,
    // so the list isn't empty. One keyswitch note becomes a range whose two ends are equal.
    if (iRoundRobinPosition != -1)
        addStart(std::make_shared<KAZoneStartRoundRobin>(std::move(pRoundRobin), iRoundRobinPosition), kStartAnd);
    if (iKeyswitchNote != -1) {
        const int iKeyswitch = iKeyswitchNote + kFirstNoteKeyswitch;
        addStart(std::make_shared<KAZoneStartKeyswitch>(std::move(pKeyswitch), iKeyswitch, iKeyswitch), kStartAnd);
    }
    if (getNumStarts() == 0)
        addStart(std::make_shared<KAZoneStartAlways>(), kStartAnd);
}

KAZoneGroup::KAZoneGroup(int iSource, std::shared_ptr<KAZoneGroup> const& pOther)
    : m_sName(pOther->m_sName), m_eTrigger(pOther->m_eTrigger), m_fFadeTime(pOther->m_fFadeTime),
      m_iPolyphony(pOther->m_iPolyphony), m_iSource(iSource)
{
    // The entries are copied out first, so the conditions are cloned outside the read. Clones keep
    // later edits of a condition in one group from reaching the other.
    const Starts starts = pOther->m_Starts.Read([](const Starts* p) { return p ? *p : Starts(); });
    for (const Entry& entry : starts)
        addStart(entry.m_pStart->clone(), entry.m_eOp);
}

KAZoneGroup::~KAZoneGroup() = default;

std::shared_ptr<KAZoneStartInterface> KAZoneGroup::addStart(std::shared_ptr<KAZoneStartInterface> pStart,
                                                            KAZoneStartLogicOp eOp)
{
    return Edit([&](Starts& starts) {
        starts.push_back({ pStart, eOp });
        return pStart;
    });
}

std::shared_ptr<KAZoneStartInterface> KAZoneGroup::replaceStart(std::shared_ptr<KAZoneStartInterface> const& pOld,
                                                                std::shared_ptr<KAZoneStartInterface> pNew)
{
    // The condition is found by identity, and the new one takes over its position and operator. A
    // null pointer tells that the old one isn't in the list.
    return Edit([&](Starts& starts) {
        for (Entry& entry : starts)
            if (entry.m_pStart == pOld)
                return entry.m_pStart = pNew;
        return std::shared_ptr<KAZoneStartInterface>();
    });
}

bool KAZoneGroup::removeStart(std::shared_ptr<KAZoneStartInterface> const& pStart)
{
    return Edit([&](Starts& starts) {
        const auto p =
            std::find_if(starts.begin(), starts.end(), [&](auto& entry) { return entry.m_pStart == pStart; });
        if (p == starts.end())
            return false;
        starts.erase(p);
        return true;
    });
}

bool KAZoneGroup::removeStart(int iStart)
{
    return Edit([&](Starts& starts) {
        if (iStart < 0 || iStart >= int(starts.size()))
            return false;
        starts.erase(starts.begin() + iStart);
        return true;
    });
}

void KAZoneGroup::setLogicOp(int iStart, KAZoneStartLogicOp eOp)
{
    // An index outside the list changes nothing, and the caller isn't told.
    Edit([&](Starts& starts) {
        if (iStart < 0 || iStart >= int(starts.size()))
            return false;
        starts[size_t(iStart)].m_eOp = eOp;
        return true;
    });
}

void KAZoneGroup::clear()
{
    m_sName = "Group 1";
    m_eTrigger = kTriggerNoteStart;
    m_fFadeTime = 0.0f;
    m_iPolyphony = 0;
    // Leaves no condition at all, unlike the constructors. matches treats an empty list as met, so
    // the trigger alone decides then.
    Edit([](Starts& starts) {
        starts.clear();
        return true;
    });
}

int KAZoneGroup::getNumStarts() const
{
    return m_Starts.Read([](const Starts* p) { return p ? int(p->size()) : 0; });
}

std::shared_ptr<KAZoneStartInterface> KAZoneGroup::getStart(int iStart) const
{
    // An index outside the list throws std::out_of_range, also if there is no list yet. The caller
    // gets a shared pointer of its own, so the condition outlives a later change of the list.
    return m_Starts.Read([&](const Starts* p) { return (p ? *p : Starts()).at(size_t(iStart)).m_pStart; });
}

KAZoneStartLogicOp KAZoneGroup::getLogicOp(int iStart) const
{
    return m_Starts.Read([&](const Starts* p) { return (p ? *p : Starts()).at(size_t(iStart)).m_eOp; });
}

bool KAZoneGroup::matches(int iNote, KAZoneTrigger eTrigger, int iValue, KAKeyswitches const* pKeyswitches) const
{
    // One common bit is enough: a release doesn't match a group that has only the bit for note
    // starts.
    if (!(m_eTrigger & eTrigger))
        return false;
    // If the caller passes keyswitches, a keyswitch condition is tested against these. Without
    // them, it gets the note and the value like the other kinds. The cast relies on the type that
    // the condition reports.
    const auto isMet = [&](const Entry& entry) {
        return pKeyswitches && entry.m_pStart->getType() == kStartKeyswitch
                   ? static_cast<const KAZoneStartKeyswitch&>(*entry.m_pStart).matches(*pKeyswitches)
                   : entry.m_pStart->matches(iNote, iValue);
    };
    return m_Starts.Read([&](const Starts* p) {
        if (!p || p->empty())
            return true;
        bool bResult = isMet(p->front());
        // Works from left to right without precedence, each operator joining its entry with the
        // next one. "A or B and C" is thus (A or B) and C: with A met and the others not, the
        // result is false. The operator of the last entry has no effect.
        for (size_t i = 1; i < p->size(); ++i) {
            const bool b = isMet((*p)[i]);
            switch ((*p)[i - 1].m_eOp) {
            case kStartAnd: bResult = bResult && b; break;
            case kStartOr: bResult = bResult || b; break;
            case kStartAndNot: bResult = bResult && !b; break;
            }
        }
        return bResult;
    });
}

bool KAZoneGroup::hasNoteKeyswitch(int iNote) const
{
    return m_Starts.Read([&](const Starts* p) {
        return p && std::any_of(p->begin(), p->end(), [&](const Entry& entry) {
                   if (entry.m_pStart->getType() != kStartKeyswitch)
                       return false;
                   const auto& keyswitch = static_cast<const KAZoneStartKeyswitch&>(*entry.m_pStart);
                   // Both ends must lie among the note keyswitches before the offset is taken off.
                   // A range from kFirstNoteKeyswitch + 24 to + 26 covers the notes 24 to 26.
                   // Operators aren't looked at, so a condition that excludes a keyswitch counts
                   // too.
                   return keyswitch.m_iFrom >= kFirstNoteKeyswitch && keyswitch.m_iTo <= kLastNoteKeyswitch &&
                          keyswitch.m_iFrom - kFirstNoteKeyswitch <= iNote &&
                          iNote <= keyswitch.m_iTo - kFirstNoteKeyswitch;
               });
    });
}

bool KAZoneGroup::matchesOnly(KAZoneTrigger eTrigger, int iRoundRobinPosition, int iKeyswitchNote) const
{
    // The masks must be equal here, while matches is content with one common bit.
    if (m_eTrigger != eTrigger)
        return false;
    // The list must have as many entries as there are conditions asked for, so a further one makes
    // the answer false.
    const size_t uConditions = size_t(iRoundRobinPosition != -1) + size_t(iKeyswitchNote != -1);
    return m_Starts.Read([&](const Starts* p) {
        if (!p || p->empty() || p->size() != uConditions)
            return false;
        for (const Entry& entry : *p)
            if (!entry.m_pStart->matchesExactly(iRoundRobinPosition, iKeyswitchNote))
                return false;
        // Two entries must be of different types and joined by "and". Otherwise two conditions of
        // the same kind would pass for a round robin position together with a keyswitch.
        return p->size() == 1 ||
               (p->front().m_eOp == kStartAnd && p->front().m_pStart->getType() != p->back().m_pStart->getType());
    });
}
}
