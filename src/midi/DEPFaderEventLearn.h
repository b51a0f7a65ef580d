#pragma once
#include "params/DEPDependency.h"
#include "platform/Shared.h"
#include <vector>

inline namespace vxdsp {

class CCTRLMIDICtrlSelect;
class __KolxDictionary;

// Lets the user aim a MIDI effect at a knob of another plug-in. A selector set to its learn entry asks the host, which
// answers with a dictionary for the selector's slot; the entry after the learn entry then carries the knob's name.
class CDEPFaderEventLearn : public CDEPDependency
{
public:
    // With bMouse, the host isn't told of touches of the selectors while one of them learns
    CDEPFaderEventLearn(CPlugInShell* pShell, bool bMouse);

    void RegisterMIDICtrlSelect(CCTRLMIDICtrlSelect* pSelector, int iSlot);
    void UnregisterMIDICtrlSelect(CCTRLMIDICtrlSelect* pSelector);
    int GetIndexOfRegisteredMIDICtrlSelect(CCTRLMIDICtrlSelect* pSelector) const; // its slot, or -1

    // The main thread
    bool HandleInfoDict(int iSlot, __KolxDictionary const* pDictionary); // null: the slot has no target any more
    void HandleIdle();                                                   // gives up after 20 s without an answer

    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;
    bool MouseRequest(long lIndex, bool bDown) override { return !m_bMouse || !m_bLearning; }
    void ControllerReplaced(CCTRLController* pOld, CCTRLController* pNew) override;

private:
    enum EHint : int { kLearns = 18, kLearnsNoMore, kTargetFromSetting };
    struct TEntry
    {
        int m_iWatched, m_iSlot;
        TShared<long> m_lBefore{ -1 }; // position
        TShared<bool> m_bLearning{ false };
    };
    CCTRLMIDICtrlSelect* Selector(TEntry const& entry) const;
    void Choose(TEntry const& entry, float fNumber, CDEPDependency* pSender);
    void Tell(int iHint, long lValue);
    void FindOutWhetherLearning();

    const bool m_bMouse;
    std::vector<TEntry> m_vEntries;
    TShared<bool> m_bLearning{ false };
    TShared<double> m_dLastActivity; // seconds
};
}
