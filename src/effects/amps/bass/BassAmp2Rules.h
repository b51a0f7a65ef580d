#pragma once
#include "params/DEPDependency.h"

// "Model" chooses a whole rig; changes by hand show the rig that they make, or that there is none. Mobile hosts have no
// cabinets, and let only the rigs be chosen.
class CDEPMacroModelBass final : public CDEPDependency
{
public:
    CDEPMacroModelBass(CPlugInShell* pShell, bool bFull);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    long FindRig() const;

    const bool m_bFull;
};
