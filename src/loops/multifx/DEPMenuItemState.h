#pragma once
#include "params/DEPDependency.h"

inline namespace vxdsp {

// Offers a module's parameters as targets in menus only while the module is on. Parameters that are hidden, because
// they have no function at the time, stay disabled.
class CDEPMenuItemState : public CDEPDependency
{
public:
    // vItems: the parameters' indices, which are the entries' values too. Throws std::invalid_argument when the switch
    // or a menu is missing.
    CDEPMenuItemState(CPlugInShell* pShell, long lSwitch, std::vector<long> const& vMenus, std::vector<long> vItems);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    int m_iLast = 0; // the last watched parameter: number 0 is the switch, the others are menus
    std::vector<long> m_vItems;
};
}
