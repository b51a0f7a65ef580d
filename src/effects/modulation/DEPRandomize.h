#pragma once
#include "params/DEPDependency.h"

// Turns one entry of a menu into a command: it moves other parameters by chance and sets the menu to another entry
class CDEPRandomize final : public CDEPDependency
{
public:
    // lAmount: a parameter that says how far they may go, in percent of half their range; -1: all of it
    CDEPRandomize(CPlugInShell* pShell, long lMenu, long lCommand, long lAfterwards, long lAmount);
    void RegisterControl(CCTRLController* pControl); // null is ignored
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    enum { kMenu, kAmount, kFirstControl };
    long m_lCommand, m_lAfterwards;
    bool m_bAmount;
    int m_iEnd = kFirstControl;
};
