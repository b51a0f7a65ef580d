#pragma once
#include "params/DEPDependency.h"

// "Model" chooses a whole rig: amplifier, cabinet, microphone and its place. When somebody changes one of the first
// two, it shows the rig that they make, or that there is none.
class CDEPMacroModel final : public CDEPDependency
{
public:
    struct TControls // by index
    {
        long m_lModel, m_lAmp, m_lCabinet, m_lMicrophone, m_lX, m_lZ;
    };
    CDEPMacroModel(CPlugInShell* pShell, const TControls& controls);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    enum { kModel, kAmp, kCabinet, kMicrophone, kX, kZ };
};

// A switch that is on while another parameter stands elsewhere than at its default
class CDEPOffIfDefault final : public CDEPDependency
{
public:
    CDEPOffIfDefault(CPlugInShell* pShell, long lSwitch, long lWatched);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    enum { kSwitch, kWatched };
};

// A menu of microphones or their places, whose entry 0 stands for none: offers what fits the loudspeaker, and brings
// the last choice back
void OfferMicrophones(CPlugInShell& shell, int iMenu, bool bHasMicrophone, float fLast);
