#pragma once
#include "params/DEPDependency.h"

inline namespace vxdsp {

// "Model" chooses a whole rig. When somebody changes a part by hand, "Model" shows the rig that the parts belong to, or
// entry 0 if there is none. Mobile hosts have no cabinets, and let only whole rigs be chosen.
class CDEPMacroModelBass final : public CDEPDependency
{
public:
    CDEPMacroModelBass(CPlugInShell* pShell, bool bFull);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    long FindRig() const;

    const bool m_bFull;
};
}
