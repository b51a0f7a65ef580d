#pragma once
#include "params/CTRLController.h"
#include "params/DEPDependency.h"
#include "params/LinkRules.h"

inline namespace vxdsp {

// A macro: a value of the board and a pedal's parameter follow each other over their whole scales. A menu names the
// parameter, or waits until the user touches one.
class CDEPRemote final : public CDEPDependency
{
public:
    // fLearn: the menu's value with which the macro waits for a touch
    CDEPRemote(CPlugInShell* pShell, long lRemote, long lMenu, float fLearn);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;
    bool MouseRequest(long lIndex, bool bDown) override;

    bool LearnRequest(long lID); // a parameter was touched; true: this macro has waited for it
    bool LearnTimeoutCheck();    // after 20 s without a touch the old parameter returns

private:
    enum { kRemote, kMenu };
    void Choose(float fTarget);
    void Follow(long lFrom, long lTo, long lMode, EventSource eSource);

    long m_lRemoteID, m_lMenuID;
    TShared<long> m_lLinkedID{ -1 }, m_lSavedLinkedID{ -1 };
    int m_iLinked = -1; // the linked parameter's place among the watched ones; -1: none
    float m_fLearn;
    TShared<bool> m_bLearning{ false };
    TShared<double> m_dLearnStart{ 0.0 };
};

// A pedal's switch and the board's switch for its slot show the same
class CDEPPedalStateMirror final : public CDEPLinkByValue
{
public:
    CDEPPedalStateMirror(CPlugInShell* pShell, long lPedalState, long lSlotState)
        : CDEPLinkByValue(pShell, lPedalState, lSlotState, false, true), m_lSlotState(lSlotState)
    {}
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override
    {
        // Loaded settings contain the pedal's own switch
        if (lIndex != m_lSlotState || !CCTRLController::IsLoading(lMode))
            CDEPLinkByValue::UpdateRequest(lIndex, lPosition, lMode, eSource);
    }

private:
    long m_lSlotState;
};
}
