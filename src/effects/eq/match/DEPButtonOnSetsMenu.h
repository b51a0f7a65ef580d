#pragma once
#include "params/DEPDependency.h"

// A button that is switched on chooses an entry of a menu. Loading a setting does not.
class CDEPButtonOnSetsMenu final : public CDEPDependency
{
public:
    CDEPButtonOnSetsMenu(CPlugInShell* pShell, long lMenu, float fEntry);
    void RegisterButton(long lButton, float fOn); // a missing one is left out
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    struct TButton
    {
        int m_iWatched;
        long m_lOn; // position
    };
    long m_lEntry = 0;
    std::vector<TButton> m_vButtons;
};
