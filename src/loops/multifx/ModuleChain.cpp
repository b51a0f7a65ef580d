/*
 * Runs modules one after the other and holds back changes of their order or settings until the
 * fades are over. SetOrder and Change just note what is wanted and start the fades; Update, in the
 * header, applies it later, or at once on demand. A module whose bit is set in m_uMoving stays
 * faded while the order waits.
 */
#include "loops/multifx/ModuleChain.h"
#include <algorithm>

inline namespace vxdsp {

void CModuleChain::Add(CGen& module)
{
    m_vModules.push_back({ &module, dynamic_cast<CGenXFade*>(&module) });
    m_vSettings.reserve(2 * CModuleOrder::kMostModules);
    // Starts over in numerical order, so an order set before the last Add is lost.
    m_Order = m_Wanted = CModuleOrder(int(m_vModules.size()));
}

bool CModuleChain::IsMoverHeard() const
{
    return std::any_of(m_vModules.begin(), m_vModules.end(), [this](const TModule& m) {
        return m.m_pFading && m.m_pFading->GetActive() && Moves(*m.m_pFading);
    });
}

bool CModuleChain::Moves(CGenXFade const& module) const
{
    for (size_t i = 0; i < m_vModules.size(); ++i)
        if (m_vModules[i].m_pFading == &module)
            return m_uMoving >> i & 1;
    return false;
}

// Lets modules fade in again that neither move nor have a change waiting
void CModuleChain::Release()
{
    for (const TModule& m : m_vModules)
        if (m.m_pFading && !Moves(*m.m_pFading) &&
            std::none_of(m_vSettings.begin(), m_vSettings.end(),
                         [&](const TSetting& setting) { return setting.m_bWaits && setting.m_pModule == m.m_pFading; }))
            m.m_pFading->SetActiveInternal(true);
}

void CModuleChain::SetOrder(CModuleOrder order)
{
    if (order == m_Wanted || order.Count() != int(m_vModules.size()))
        return;
    m_Wanted = order;
    // From 0 1 2 3 to 0 2 1 3, places 1 and 2 differ, so modules 1 and 2 fade while 0 and 3 play
    // on. If the wish goes back to the running order, iFirst meets iEnd and no bit is set.
    int iFirst = 0, iEnd = order.Count();
    while (iFirst < iEnd && order[iFirst] == m_Order[iFirst])
        ++iFirst;
    while (iFirst < iEnd && order[iEnd - 1] == m_Order[iEnd - 1])
        --iEnd;
    m_uMoving = 0;
    for (int i = iFirst; i < iEnd; ++i) {
        m_uMoving |= 1u << order[i];
        if (CGenXFade* const p = m_vModules[order[i]].m_pFading)
            p->SetActive(false);
    }
    // Brings back modules that an earlier wish had faded out and that now keep their places.
    Release();
}

void CModuleChain::Change(long lID, float fValue, CGenXFade& module)
{
    auto it = std::find_if(m_vSettings.begin(), m_vSettings.end(),
                           [=](const TSetting& setting) { return setting.m_lID == lID; });
    if (it == m_vSettings.end())
        it = m_vSettings.insert(it, { lID, fValue, &module, true });
    else if (!it->m_bWaits && it->m_fValue == fValue)
        return;
    it->m_fValue = fValue;
    it->m_bWaits = m_bChangesWait = true;
    module.SetActive(false);
}

void CModuleChain::Process()
{
    for (int i = 0; i < m_Order.Count(); ++i)
        m_vModules[m_Order[i]].m_pModule->Process();
}

void CModuleChain::Reset()
{
    for (const TModule& m : m_vModules)
        m.m_pModule->Reset();
}
}
