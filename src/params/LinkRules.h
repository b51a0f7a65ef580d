#pragma once
#include "params/DEPDependency.h"
#include "params/SentMoment.h"
#include "platform/Shared.h"
#include <vector>

inline namespace vxdsp {

// The small rules that many plug-ins share. Controllers are named by their index in the plug-in; constructors throw
// std::invalid_argument when one is missing.

// A button that returns to its off value at once; with bWaitForRelease not before the mouse lets it go
class CDEPAutoOff : public CDEPDependency
{
public:
    CDEPAutoOff(CPlugInShell* pShell, long lButton, float fOff, bool bWaitForRelease);
    CDEPAutoOff(CPlugInShell* pShell, CCTRLController* pButton, float fOff, bool bWaitForRelease);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;
    bool MouseRequest(long lIndex, bool bDown) override;

private:
    long m_lOffPosition = -1;
    bool m_bPending = false, m_bWaitForRelease;
};

// Two handles of one range, at least lGap positions apart: one stops at the other, or pushes it along. A handle that
// automation has pushed comes back when the pushing one does, unless somebody has moved it meanwhile.
class CDEPDoubleSlider : public CDEPDependency
{
public:
    CDEPDoubleSlider(CPlugInShell* pShell, long lLow, long lHigh, bool bPush, long lGap);
    long FilterRequest(long lIndex, long lPosition, long lMode) override;
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    enum { kLow, kHigh };
    static constexpr long kNotPushed = -1;

    bool m_bPush;
    long m_lGap, m_lMax;
    TShared<long> m_alHome[2]{ kNotPushed, kNotPushed }; // where each handle stood before automation pushed it
};

// B takes A's value, and A takes B's unless bOneWay
class CDEPLinkByValue : public CDEPDependency
{
public:
    CDEPLinkByValue(CPlugInShell* pShell, long lA, long lB, bool bOneWay, bool bSyncNow);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    enum { kA, kB };
    bool m_bOneWay;
};

// Enables a parameter only while a switch has a certain value, or disables it then
class CDEPEnableDisableUnlessValueX : public CDEPDependency
{
public:
    CDEPEnableDisableUnlessValueX(CPlugInShell* pShell, long lSwitch, long lTarget, float fX, bool bEnableOnlyAtX);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;
    void ControllerReplaced(CCTRLController* pOld, CCTRLController* pNew) override;

private:
    enum { kSwitch, kTarget };
    long m_lX = 0;
    TShared<long> m_lBefore{ -1 };
    bool m_bEnableOnlyAtX;
};
class CDEPEnableUnlessValueX : public CDEPEnableDisableUnlessValueX
{
public:
    CDEPEnableUnlessValueX(CPlugInShell* pShell, long lSwitch, long lTarget, float fX)
        : CDEPEnableDisableUnlessValueX(pShell, lSwitch, lTarget, fX, false)
    {}
};
class CDEPDisableUnlessValueX : public CDEPEnableDisableUnlessValueX
{
public:
    CDEPDisableUnlessValueX(CPlugInShell* pShell, long lSwitch, long lTarget, float fX)
        : CDEPEnableDisableUnlessValueX(pShell, lSwitch, lTarget, fX, true)
    {}
};

// Disables parameters while others stand at certain positions: while all conditions hold, or with bAny one of them.
// Targets that don't exist are left out; a condition's missing parameter counts as standing at 0. While a condition's
// parameter is hidden, everything stays as it is.
class CDEPControlEnableState : public CDEPDependency
{
public:
    struct TCondition
    {
        long m_lIndex, m_lPosition;
        bool m_bInverted = false; // holds at every other position
    };
    CDEPControlEnableState(CPlugInShell* pShell, std::vector<TCondition> vConditions, std::vector<long> const& vTargets,
                           bool bAny = false);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    std::vector<TCondition> m_vConditions;
    int m_iTargets, m_iEnd; // numbers of the watched targets, which follow the conditions' parameters
    bool m_bAny;
};

// Switches tempo-synced parameters between free values (position 0) and note values. They keep their time or rate, as
// nearly as the new scale has it, and have the old value again when they are switched back. But a position that
// automation sends together with the switch is meant for the new scale. Settings need the switch before its parameters:
// if its index is higher than theirs, GetSyncCtrlIDs has to name it.
class CDEPHandlePolySync : public CDEPDependency
{
public:
    CDEPHandlePolySync(CPlugInShell* pShell, long lSwitch);
    CDEPHandlePolySync(CPlugInShell* pShell, CCTRLController* pSwitch, CCTRLController* pSynced = nullptr);
    void RegisterPolySync(CCTRLController* pSynced); // null is ignored
    long FilterRequest(long lIndex, long lPosition, long lMode) override;
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    void Note(long lIndex, bool bSent);

    // When the host last sent each a position; number 0 is the switch, the others are the parameters that it switches
    std::vector<CSentMoment> m_vSent = std::vector<CSentMoment>(1);
};

// B mirrors A on the same scale, counted from its other end; touches of B are reported as A's
class CDEPSurroundPanRadius : public CDEPDependency
{
public:
    CDEPSurroundPanRadius(CPlugInShell* pShell, long lA, long lB);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;
    bool MouseRequest(long lIndex, bool bDown) override;

private:
    enum { kA, kB };
};

// These tell the host when a parameter is touched: to store an undo step, or because a graph shows a preview
class CDEPTriggerUndoStepOnTouch : public CDEPDependency
{
public:
    CDEPTriggerUndoStepOnTouch(CPlugInShell* pShell, long lCtrl);
    bool MouseRequest(long lIndex, bool bDown) override;
};
class CDEPGraphPreviewOnTouch : public CDEPDependency
{
public:
    CDEPGraphPreviewOnTouch(CPlugInShell* pShell, long lCtrl);
    bool MouseRequest(long lIndex, bool bDown) override;
};
}
