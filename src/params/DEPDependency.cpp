/*
 * Keeps the table of controllers that a rule watches, and takes the rule out of their lists when
 * it ends. A derived rule holds the number that Watch answers instead of a pointer, so
 * ControllerReplaced can exchange the pointer behind it. The number is an index into m_vWatched,
 * which is why entries are freed and filled again but not erased.
 */
#include "params/DEPDependency.h"
#include "framework/PlugInShell.h"
#include <algorithm>
#include <stdexcept>

inline namespace vxdsp {

CDEPDependency::~CDEPDependency()
{
    for (TWatched const& watched : m_vWatched)
        if (watched.m_pCtrl)
            watched.m_pCtrl->RemoveDependency(this);
}

CPlugInShell* CDEPDependency::Need(CPlugInShell* pShell)
{
    if (!pShell)
        throw std::invalid_argument("pShell required");
    return pShell;
}

CCTRLController* CDEPDependency::Need(long lID) const
{
    CCTRLController* pCtrl = m_pShell->GetController(int(lID));
    if (!pCtrl)
        throw std::invalid_argument("pCtrl required");
    return pCtrl;
}

int CDEPDependency::Watch(CCTRLController* pCtrl, long lRules, int iFlags)
{
    // Takes the first free entry, else appends one: after numbers 0, 1 and 2, Unwatch(1) makes the
    // next Watch answer 1 again.
    auto it =
        std::find_if(m_vWatched.begin(), m_vWatched.end(), [](TWatched const& watched) { return watched.m_bFree; });
    if (it == m_vWatched.end())
        it = m_vWatched.insert(it, TWatched());
    *it = { pCtrl, lRules, iFlags, false };
    if (pCtrl && lRules)
        pCtrl->AddDependency(this, lRules);
    if (pCtrl && iFlags)
        pCtrl->SetFlag(iFlags);
    return int(it - m_vWatched.begin());
}

void CDEPDependency::Unwatch(int iWatched)
{
    TWatched& watched = m_vWatched[iWatched];
    if (watched.m_pCtrl && watched.m_lRules)
        watched.m_pCtrl->RemoveDependency(this);
    watched = {};
}

bool CDEPDependency::IsWatched(int iWatched, long lIndex) const
{
    return Watched(iWatched) && Watched(iWatched)->GetIndex() == lIndex;
}
long CDEPDependency::WatchedPosition(int iWatched) const
{
    // A position can be negative while it was never set, and counts as 0 here.
    return Watched(iWatched) ? std::max(Watched(iWatched)->GetPosition(), 0L) : 0;
}

void CDEPDependency::ControllerReplaced(CCTRLController* pOld, CCTRLController* pNew)
{
    for (TWatched& watched : m_vWatched)
        if (watched.m_pCtrl == pOld && pOld) {
            watched.m_pCtrl = pNew;
            if (pNew && watched.m_iFlags)
                pNew->SetFlag(watched.m_iFlags);
        }
}
}
