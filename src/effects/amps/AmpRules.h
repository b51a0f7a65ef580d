#pragma once
#include "params/DEPDependency.h"

inline namespace vxdsp {

// "Model" chooses a whole rig: amplifier, cabinet, microphone and its place. When somebody changes the amplifier or the
// cabinet, "Model" shows the rig that both belong to, or entry 0 if there is none.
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

// Turns a switch on while the watched parameter differs from its default
class CDEPOffIfDefault final : public CDEPDependency
{
public:
    CDEPOffIfDefault(CPlugInShell* pShell, long lSwitch, long lWatched);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    enum { kSwitch, kWatched };
};

// For a menu of microphones or of their places, whose entry 0 means none: enables only entry 0 for a loudspeaker
// without a microphone, and only the others for one with a microphone. If the chosen entry is no longer enabled, it
// changes to 0 or back to fLast.
void OfferMicrophones(CPlugInShell& shell, int iMenu, bool bHasMicrophone, float fLast);
}
