#pragma once
#include "loops/multifx/BriskFXShell.h"

inline namespace vxdsp {

// Keeps the sum of some parameters at 1 at most, unless automation or a setting moves them. One that grows takes room
// from those after it, beginning with the last, and stops when they have none left.
class CBriskFXShell::CDEPNormalize : public CDEPDependency
{
public:
    CDEPNormalize(CPlugInShell* pShell, std::vector<long> const& vParams);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    int m_iLast = -1;
};
}
