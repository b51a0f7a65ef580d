#pragma once
#include "effects/modulation/ModulationLayouts.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

// What the modulation effects have in common
class CModulationBaseShell : public CPlugInShell
{
public:
    tIOConfig const* const* GetIOConfigList() const override { return kMonoToSurround; }
    bool SupportsEditorViewControllers() override { return true; }
    long SetControlsForBusUsage() override; // for effects on a bus: sets the mix to 100 %

protected:
    // iMix: index of the mix parameter, 0 for none
    CModulationBaseShell(char const* pName, char const* pShortName, EPlugInID eID, int iMix, long lSubID = 0);

    // "Phase Mode" and "Random Seed", for CSurroundPhase. The mode is hidden for up to two channels, the seed always.
    void AddPhaseParameters(int iMode, int iSeed);
    long PhaseMode(int iMode) const { return long(CtrlValue(iMode) + 0.5f); }

private:
    int m_iMix;
};
}
