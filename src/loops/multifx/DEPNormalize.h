#pragma once
#include "loops/multifx/BriskFXShell.h"

// Parameters that never exceed 1 together. Whichever grows takes room from the last ones first, and stops where no more
// can be had.
class CBriskFXShell::CDEPNormalize : public CDEPDependency
{
public:
    CDEPNormalize(CPlugInShell* pShell, std::vector<long> const& vParams);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    int m_iLast = -1;
};
