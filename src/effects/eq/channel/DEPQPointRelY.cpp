/*
 * Writes the level that GetHandleY computes into a band's handle whenever a watched control
 * changes.
 */
#include "effects/eq/channel/DEPQPointRelY.h"
#include "effects/eq/channel/VariEQBaseShell.h"

inline namespace vxdsp {

using C = CCTRLController;

CDEPQPointRelY::CDEPQPointRelY(CVariEQBaseShell* pShell, long lBand, long lHandle, std::initializer_list<long> vWatched)
    : CDEPDependency(Need(pShell)), m_pEQ(pShell), m_lBand(lBand)
{
    // Has to stay the first Watch, because UpdateRequest finds the handle as Watched(0). Watching
    // it without rules keeps its own changes from asking for another update.
    Watch(Need(lHandle), 0, 0);
    for (long l : vWatched)
        if (C* p = pShell->GetController(int(l)))
            Watch(p, C::kUpdateRules, C::kFlagLeads);
}

void CDEPQPointRelY::UpdateRequest(long, long, long, EventSource)
{
    if (C* pHandle = Watched(0))
        pHandle->SetValue(m_pEQ->GetHandleY(m_lBand));
}
}
