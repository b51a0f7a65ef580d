#pragma once
#include "params/DEPDependency.h"
#include "platform/Shared.h"

inline namespace vxdsp {

// What the arpeggiator's parameters do to one another

// While "Silent Capture" is on, notes are collected and the arpeggio rests; it goes on afterwards
class CDEPSilentCapture : public CDEPDependency
{
public:
    explicit CDEPSilentCapture(CPlugInShell* pShell);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    TShared<float> m_fPlayed; // the play switch before that
};

// Two ranges of keys that push each other along. With a limit a range has that many keys at most.
class CDEPNonOverlappingRanges : public CDEPDependency
{
public:
    CDEPNonOverlappingRanges(CPlugInShell* pShell, long lStartA, long lEndA, long lLimitA, long lStartB, long lEndB,
                             long lLimitB); // -1: no limit
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    long m_alLimits[2];
};

// Remembers whether a MIDI controller has switched the latch on
class CDEPLatchRemote : public CDEPDependency
{
public:
    explicit CDEPLatchRemote(CPlugInShell* pShell);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;
    void SetLatched() { m_bLatched = true; }
    bool IsLatched() const { return m_bLatched; }

private:
    TShared<bool> m_bLatched{ false };
};

// Patterns can be chosen while the grid is on; without it steps can be entered while the latch is on
class CDEPGridLatchControlEnabling : public CDEPDependency
{
public:
    explicit CDEPGridLatchControlEnabling(CPlugInShell* pShell);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;
};

// Two buttons step through a menu
class CDEPPreviousNextPos : public CDEPDependency
{
public:
    CDEPPreviousNextPos(CPlugInShell* pShell, long lTarget, long lPrevious, long lNext);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    enum { kTarget, kNext, kPrevious };
};
}
