#pragma once
#include "params/DEPDependency.h"

// A switch beside an LFO rate that holds both rates and note values (CCTRLSyncLfo): it shows which of them stands
// there, and turns one into the nearest of the other
class CDEPTranslateSync final : public CDEPDependency
{
public:
    CDEPTranslateSync(CPlugInShell* pShell, long lSwitch, long lRate);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;
    bool MouseRequest(long lIndex, bool bDown) override;

private:
    enum { kSwitch, kRate };
};
