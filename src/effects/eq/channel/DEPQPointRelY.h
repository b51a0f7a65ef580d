#pragma once
#include "params/DEPDependency.h"

inline namespace vxdsp {

class CVariEQBaseShell;

// Keeps the height of a band's handle on the graph at the level that the band has at its own frequency. That level does
// not depend on the frequency, which is why only the other controls are watched.
class CDEPQPointRelY final : public CDEPDependency
{
public:
    CDEPQPointRelY(CVariEQBaseShell* pShell, long lBand, long lHandle, std::initializer_list<long> vWatched);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    CVariEQBaseShell* m_pEQ;
    long m_lBand;
};
}
