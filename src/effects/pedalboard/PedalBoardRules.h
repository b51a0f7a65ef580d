#pragma once
#include "params/CTRLController.h"
#include "params/DEPDependency.h"
#include "platform/Shared.h"
#include <vector>

inline namespace vxdsp {

// A macro: a value of the board and a pedal's parameter follow each other over their whole scales. A menu names the
// parameter, or waits until the user touches one.
class CDEPRemote final : public CDEPDependency
{
public:
    // fLearn: the menu's value with which the macro waits for a touch
    CDEPRemote(CPlugInShell* pShell, long lRemote, long lMenu, float fLearn);
    // Each new pedal tells the macro of all its parameters, whichever is linked: a song may choose another one on the
    // audio thread while the user turns the pedal's knobs
    void Meet(CPlugInShell const& pedal);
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
    float m_fLearn;
    TShared<bool> m_bLearning{ false };
    TShared<double> m_dLearnStart{ 0.0 };
};

// A pedal's switch and the board's switch for its slot show the same. One rule for all slots, which lasts as long as
// the board: a song may automate the switches while the user moves pedals.
class CDEPPedalStates final : public CDEPDependency
{
public:
    CDEPPedalStates(CPlugInShell* pShell, long lFirstSlotState, long lSlots);
    void Meet(CCTRLController& pedalState);                   // each new pedal's switch, before it is linked
    void Link(long lSlot, CCTRLController const& pedalState); // the slot's switch takes the pedal's state
    void UnlinkAll();
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    long m_lFirstSlotState;
    std::vector<TShared<long>> m_vlPedalStates; // their IDs by slot; -1: none
};
}
