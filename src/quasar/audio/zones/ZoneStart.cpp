/*
 * Decides whether a zone may start, one condition at a time: each class compares its own setting
 * with what a shared manager currently reports, or with the source's key switch value that the
 * caller passes in. The round robin conditions also work the other way: they register with their
 * manager on construction and deregister on destruction, so the manager's lists follow the
 * conditions that exist. Because of this a clone is a full condition of its own that registers
 * again with the same manager.
 */
#include "quasar/audio/zones/ZoneStart.h"
#include <algorithm>

inline namespace vxdsp {

bool KAZoneStartInterface::matchesExactly(int, int) const { return false; }

std::shared_ptr<KAZoneStartInterface> KAZoneStartAlways::clone() const { return std::make_shared<KAZoneStartAlways>(); }

KAZoneStartRoundRobin::KAZoneStartRoundRobin(std::shared_ptr<KARoundRobinManagerInterface> pManager, int iPosition)
    : m_pManager(std::move(pManager)), m_iPosition(iPosition)
{
    m_pManager->addRoundRobinPosition(m_iPosition);
}

KAZoneStartRoundRobin::~KAZoneStartRoundRobin() { m_pManager->removeRoundRobinPosition(m_iPosition); }

// The old position has to be removed before m_iPosition changes, since the destructor and this
// method remove whatever value the field holds. Between the two calls the manager doesn't count
// this condition.
void KAZoneStartRoundRobin::setPosition(int iPosition)
{
    m_pManager->removeRoundRobinPosition(m_iPosition);
    m_iPosition = iPosition;
    m_pManager->addRoundRobinPosition(m_iPosition);
}

bool KAZoneStartRoundRobin::matches(int, int) const
{
    // KARoundRobinManager answers 0 while it has no valid index, so before the first note a
    // condition for position 0 matches and the others don't.
    return m_pManager->getCurrentRoundRobinPosition() == m_iPosition;
}

bool KAZoneStartRoundRobin::matchesExactly(int iRoundRobinPosition, int) const
{
    return iRoundRobinPosition != -1 && iRoundRobinPosition == m_iPosition;
}

std::shared_ptr<KAZoneStartInterface> KAZoneStartRoundRobin::clone() const
{
    return std::make_shared<KAZoneStartRoundRobin>(m_pManager, m_iPosition);
}

KAZoneStartRandomRoundRobin::KAZoneStartRandomRoundRobin(std::shared_ptr<KARoundRobinManagerInterface> pManager)
    : m_pManager(std::move(pManager))
{
    // The address is the identity that the manager searches for later, so each clone becomes a
    // separate candidate in the draw.
    m_pManager->addRandomRoundRobinStart(this);
}

KAZoneStartRandomRoundRobin::~KAZoneStartRandomRoundRobin() { m_pManager->removeRandomRoundRobinStart(this); }

bool KAZoneStartRandomRoundRobin::matches(int, int) const
{
    const int iDrawn = m_pManager->getRandomRoundRobinIndex();
    // Without the test for -1, a condition unknown to the manager would match when nothing was
    // drawn, as both answers would be -1.
    return iDrawn != -1 && iDrawn == m_pManager->getRandomRoundRobinPosition(this);
}

std::shared_ptr<KAZoneStartInterface> KAZoneStartRandomRoundRobin::clone() const
{
    return std::make_shared<KAZoneStartRandomRoundRobin>(m_pManager);
}

bool KAZoneStartKeyswitch::matches(int, int iValue) const
{
    return matches({ m_pManager->getPerformKeyswitch(), m_pManager->getLastKeyswitch(), iValue });
}

bool KAZoneStartKeyswitch::matches(KAKeyswitches const& keyswitches) const
{
    // Brings the state onto the scale of the stored numbers. With m_iFrom = m_iTo = 78, the last
    // key switch note 60 gives 60 + 18 = 78 and matches. No note yet (-1) gives 17, which is below
    // every note range.
    int i = keyswitches.m_iValue + kFirstSourceKeyswitch;
    if (m_iFrom < kFirstSourceKeyswitch)
        i = keyswitches.m_iSnapshot;
    else if (m_iFrom >= kFirstNoteKeyswitch && m_iFrom <= kLastNoteKeyswitch)
        i = keyswitches.m_iNote + kFirstNoteKeyswitch;
    return m_iFrom <= i && i <= m_iTo;
}

bool KAZoneStartKeyswitch::matchesExactly(int, int iKeyswitchNote) const
{
    const int i = iKeyswitchNote + kFirstNoteKeyswitch;
    // -1 has to be excluded by itself: it would become 17, the number of the source's value 9.
    return iKeyswitchNote != -1 && m_iFrom == i && m_iTo == i;
}

std::shared_ptr<KAZoneStartInterface> KAZoneStartKeyswitch::clone() const
{
    return std::make_shared<KAZoneStartKeyswitch>(m_pManager, m_iFrom, m_iTo);
}

bool KAZoneStartController::matches(int, int) const
{
    // Number 0 reads performance parameter 1, and number 17 reads MIDI controller 1.
    const float f = m_eController < kFirstMidiController
                        ? m_pManager->getPerformControlValue(m_eController + 1)
                        : m_pManager->getControllerValue(m_eController - kFirstMidiController);
    // The larger bound isn't part of the range, except for the largest value there is
    const auto Bound = [](float fBound) { return fBound == 1.0f ? 1.01f : fBound; };
    // Ranges that touch don't overlap: at 0.5, the range 0.5 to 1 matches and 0 to 0.5 doesn't. At
    // 1.0 the range 0.5 to 1 still matches, because its end was raised to 1.01.
    const float fFrom = Bound(m_fFrom), fTo = Bound(m_fTo);
    return std::min(fFrom, fTo) <= f && f < std::max(fFrom, fTo);
}

std::shared_ptr<KAZoneStartInterface> KAZoneStartController::clone() const
{
    return std::make_shared<KAZoneStartController>(m_pManager, m_eController, m_fFrom, m_fTo);
}
}
