#pragma once
#include "params/DEPDependency.h"

inline namespace vxdsp {

// Turns one entry of a menu into a command: choosing it moves other parameters by chance, then sets the menu to another
// entry
class CDEPRandomize final : public CDEPDependency
{
public:
    // lCommand and lAfterwards: positions of the two entries. lAmount: the parameter that limits how far the others
    // move, in percent of half their range; -1: 100 %.
    CDEPRandomize(CPlugInShell* pShell, long lMenu, long lCommand, long lAfterwards, long lAmount);
    void RegisterControl(CCTRLController* pControl); // null is ignored
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    enum { kMenu, kAmount, kFirstControl };
    long m_lCommand, m_lAfterwards;
    bool m_bAmount;
    int m_iEnd = kFirstControl;
};
}
