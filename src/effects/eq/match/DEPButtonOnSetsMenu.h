#pragma once
#include "params/DEPDependency.h"

inline namespace vxdsp {

// Switching a button on chooses an entry of a menu, except while a setting is loaded
class CDEPButtonOnSetsMenu final : public CDEPDependency
{
public:
    CDEPButtonOnSetsMenu(CPlugInShell* pShell, long lMenu, float fEntry);
    void RegisterButton(long lButton, float fOn); // a missing button is left out
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    struct TButton
    {
        int m_iWatched;
        long m_lOn; // position at which the button is on
    };
    long m_lEntry = 0;
    std::vector<TButton> m_vButtons;
};
}
