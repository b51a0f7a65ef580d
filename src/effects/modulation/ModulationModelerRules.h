#pragma once
#include "params/DEPDependency.h"

inline namespace vxdsp {

// Two parameters that are equal while a switch is on
class CDEPLink final : public CDEPDependency
{
public:
    CDEPLink(CPlugInShell* pShell, long lSwitch, long lA, long lB);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    enum { kA, kB, kSwitch };
};

// Shows the lowest and highest frequency of a sweeping comb filter. Its delay goes from the first parameter to the sum
// of the first two, in ms.
class CDEPSweepRange final : public CDEPDependency
{
public:
    CDEPSweepRange(CPlugInShell* pShell, long lDelay, long lWidth, long lMinimum, long lMaximum);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    enum { kDelay, kWidth, kMinimum, kMaximum };
};
}
