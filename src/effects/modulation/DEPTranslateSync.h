#pragma once
#include "params/DEPDependency.h"
#include "platform/Shared.h"

inline namespace vxdsp {

// A switch beside an LFO rate that is either in Hertz or a note value (CCTRLSyncLfo). The switch shows which of the two
// is set; turning it converts the rate into the nearest value of the other kind. Turning it back restores the rate.
class CDEPTranslateSync final : public CDEPDependency
{
public:
    CDEPTranslateSync(CPlugInShell* pShell, long lSwitch, long lRate);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;
    bool MouseRequest(long lIndex, bool bDown) override;

private:
    enum { kSwitch, kRate };
    TShared<long> m_lPositionBefore{ -1 }; // of the rate that was converted, until somebody sets another; -1: none
};
}
