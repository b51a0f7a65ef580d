#pragma once
#include "params/DEPDependency.h"
#include "platform/Shared.h"

inline namespace vxdsp {

// Rules between the organ's parameters

// The controller that changes the rotors' speed can't move the morph or the wah too
class CDEPMorphVsLeslie final : public CDEPDependency
{
public:
    CDEPMorphVsLeslie(CPlugInShell* pShell, long lMorph, long lWah, long lSpeed);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    enum { kMorph, kWah, kSpeed };
    TShared<long> m_lBlocked{ -1 };
};

// A switch chooses one of two values for a parameter. The second one never gets smaller than the first.
class CDEPVaryToggle final : public CDEPDependency
{
public:
    CDEPVaryToggle(CPlugInShell* pShell, long lToggle, long lA, long lB, long lTarget);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    enum { kToggle, kA, kB, kTarget };
};

// When the upper manual's MIDI channel changes, lower manual and pedal get the ones that follow it
class CDEPMIDIChannel final : public CDEPDependency
{
public:
    CDEPMIDIChannel(CPlugInShell* pShell, long lUpper, long lLower, long lPedal);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    enum { kUpper, kLower, kPedal };
};
}
