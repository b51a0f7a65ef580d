/*
 * Enables or disables the menus' entries each time the switch reports a change. The constructor
 * watches the switch first and the menus after it, so UpdateRequest can take number 0 as the
 * switch and 1 to m_iLast as menus.
 */
#include "loops/multifx/DEPMenuItemState.h"
#include "framework/PlugInShell.h"
#include "params/CTRLMenu.h"

inline namespace vxdsp {

CDEPMenuItemState::CDEPMenuItemState(CPlugInShell* pShell, long lSwitch, std::vector<long> const& vMenus,
                                     std::vector<long> vItems)
    : CDEPDependency(Need(pShell)), m_vItems(std::move(vItems))
{
    // Every lookup comes before the first Watch, so a missing menu throws before anything is
    // registered.
    CCTRLController* const pSwitch = Need(lSwitch);
    std::vector<CCTRLController*> vpMenus;
    for (long lMenu : vMenus)
        vpMenus.push_back(Need(lMenu));
    Watch(pSwitch, CCTRLController::kUpdateRules, CCTRLController::kFlagLeads);
    for (CCTRLController* pMenu : vpMenus)
        m_iLast = Watch(pMenu, 0, 0);
}

void CDEPMenuItemState::UpdateRequest(long lIndex, long, long, EventSource)
{
    if (!IsWatched(0, lIndex))
        return;
    const bool bOn = Watched(0)->GetValue() > 0.0f;
    for (int i = 1; i <= m_iLast; ++i)
        if (auto* const pMenu = static_cast<CCTRLMenu*>(Watched(i)))
            for (long lItem : m_vItems) {
                // A parameter that doesn't exist counts like a hidden one: its entry is disabled.
                CCTRLController const* const pItem = m_pShell->GetController(int(lItem));
                pMenu->EnableValue(float(lItem), bOn && pItem && !pItem->CheckFlag(CCTRLController::kFlagHidden), true,
                                   false);
            }
}
}
