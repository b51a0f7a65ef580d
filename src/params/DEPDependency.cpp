#include "params/DEPDependency.h"
#include "framework/PlugInShell.h"
#include <algorithm>
#include <stdexcept>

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
    m_vWatched.push_back({ pCtrl, lRules, iFlags });
    if (pCtrl && lRules)
        pCtrl->AddDependency(this, lRules);
    if (pCtrl && iFlags)
        pCtrl->SetFlag(iFlags);
    return int(m_vWatched.size()) - 1;
}

void CDEPDependency::Unwatch(int iWatched)
{
    TWatched& watched = m_vWatched[size_t(iWatched)];
    if (watched.m_pCtrl && watched.m_lRules)
        watched.m_pCtrl->RemoveDependency(this);
    watched.m_pCtrl = nullptr;
}

bool CDEPDependency::IsWatched(int iWatched, long lIndex) const { return Watched(iWatched) && Watched(iWatched)->GetIndex() == lIndex; }
long CDEPDependency::WatchedPosition(int iWatched) const { return Watched(iWatched) ? std::max(Watched(iWatched)->GetPosition(), 0L) : 0; }

void CDEPDependency::ControllerReplaced(CCTRLController* pOld, CCTRLController* pNew)
{
    for (TWatched& watched : m_vWatched)
        if (watched.m_pCtrl == pOld && pOld) {
            watched.m_pCtrl = pNew;
            if (pNew && watched.m_iFlags)
                pNew->SetFlag(watched.m_iFlags);
        }
}
