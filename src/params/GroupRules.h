#pragma once
#include "params/DEPDependency.h"
#include "platform/Shared.h"
#include <span>

inline namespace vxdsp {

// Rules that make several parameters act as one

// Shows a menu as a row of radio buttons. The menu itself is hidden.
class CDEPMenuToRadioButton : public CDEPDependency
{
public:
    // fNoButton: the menu's value while no button is on
    CDEPMenuToRadioButton(CPlugInShell* pShell, CCTRLController* pMenu, float fNoButton);
    void RegisterButton(CCTRLController* pButton, float fValue); // a value that the menu doesn't have is ignored
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    std::vector<long> m_vPositions; // positions of the menu: first the one without a button, then one for each button
};

// Sliders that keep their distance, or share one value. A slider is named by its index, so index 0 can't join. Sliders
// may be moved on any thread. Only one thread at a time may let sliders join or leave; meanwhile others only move those
// that have joined before.
class CDEPSliderGroup : public CDEPDependency
{
public:
    CDEPSliderGroup(CPlugInShell* pShell, int iSlots, int* pStatus, bool bSameValue); // status -1: no memory
    // False: iID is 0, or every slot is taken
    bool AddControllerWithID(int iID);
    void RemoveControllerWithID(int iID);
    void LinkFaders(bool bLink);
    void CalcOffsets();
    float OffsetofIDtoID(int iA, int iB) const;
    // With LetLanesPart: a single automation lane moves all members, as a hand does. If several lanes play, each moves
    // its own member and those without a lane. Reason: when one fader is recorded, the song gets a lane for each
    // member, and the lanes together already say where all of them stand.
    void LetLanesPart() { m_bLanesPart = true; }
    void ForgetLanes(); // the song begins anew
    long FilterRequest(long lIndex, long lPosition, long lMode) override;
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    static constexpr int kNoLane = 0, kSeveralLanes = -1;
    struct TSlot
    {
        TShared<int> m_iID{ 0 };
        TShared<float> m_fOffset{ 0.0f };
        TShared<bool> m_bTold{ false }; // the host has sent it a position, even if it stood there already
    };
    std::span<TSlot> Used() { return { m_vSlots.data(), size_t(m_iUsed.Get()) }; }
    std::span<TSlot const> Used() const { return { m_vSlots.data(), size_t(m_iUsed.Get()) }; }
    bool IsMember(long lID) const;

    std::vector<TSlot> m_vSlots; // in the order of joining
    TShared<int> m_iUsed{ 0 };
    std::vector<int> m_vWatchedIDs; // also those that have left: the controllers' lists of rules don't change any more
    TShared<bool> m_bLinked{ true };
    TShared<int> m_iLane{ kNoLane }; // the member that automation moves
    bool m_bLanesPart = false;
    const bool m_bSameValue;
};

// One proxy edits the parameter of the voice that a selector chooses. Voice k is the parameter at lFirst + k * lStride.
class CDEPVoiceSelect : public CDEPDependency
{
public:
    CDEPVoiceSelect(CPlugInShell* pShell, long lSelector, long lProxy, long lFirst, long lStride);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;
    bool MouseRequest(long lIndex, bool bDown) override;
    void PresetRequest(long lIndex, float fValue) override;

private:
    enum { kSelector, kProxy, kFirstVoice };
    int Selected() const { return kFirstVoice + int(WatchedPosition(kSelector)); }
    int m_iTouched = -1; // the voice whose touch was reported
};

// Two buttons halve and double a value, or move it by iStep positions. A mode switch (negative: none) enables them.
class CDEPDoubleHalveValue : public CDEPDependency
{
public:
    CDEPDoubleHalveValue(CPlugInShell* pShell, long lValue, long lHalve, long lDouble, int iStep, long lModeSwitch,
                         bool bInvertMode);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;
    // Reports the jump between a touch and a release, so that the host records it as one gesture
    void SetValueControlPosWithTouchReleaseFrame(long lPosition, long lMode, long lCause, EventSource eSource);

private:
    enum { kValue, kHalve, kDouble, kMode };
    int m_iStep;
    long m_lMax;
    bool m_bHasMode, m_bInvert;
    TShared<bool> m_bEnabled{ true };
};

// Sets parameters to the values of the chosen model, each while its switch is on, but never the third. Missing switches
// and targets are left out.
class CDEPModelLink : public CDEPDependency
{
public:
    CDEPModelLink(CPlugInShell* pShell, long lModel, long lSwitch1, long lTarget1, long lSwitch2, long lTarget2,
                  long lSwitch3, long lTarget3, long lSwitch4, long lTarget4);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    // -1: left out
    struct TPair
    {
        int m_iSwitch, m_iTarget;
    };
    TPair m_aPairs[4];
};
}
