#pragma once
#include "platform/PlugInTypes.h"

class CCTRLController;
class CPlugInShell;

// A rule between parameters. It enters itself in the lists of the controllers it watches (CCTRLController::AddDependency)
// and takes itself out in its destructor. The plug-in owns it.
class CDEPDependency
{
public:
    explicit CDEPDependency(CPlugInShell* pShell) : m_pShell(pShell) {}
    virtual ~CDEPDependency() = default;
    CDEPDependency(const CDEPDependency&) = delete;
    CDEPDependency& operator=(const CDEPDependency&) = delete;

    // lIndex: the controller that asks. The answer is the position it takes; a negative one keeps the old position.
    virtual long FilterRequest(long lIndex, long lPosition, long lMode) { return lPosition; }
    virtual void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) {}
    virtual bool MouseRequest(long lIndex, bool bDown) { return true; }     // false: the rule reports the touch itself
    virtual void PresetRequest(long lIndex, float fValue) {}
    // A controller gives way to another one, or to none. Rules that keep pointers renew them here.
    virtual void ControllerReplaced(CCTRLController* pOld, CCTRLController* pNew) {}

protected:
    CPlugInShell* m_pShell;
};
