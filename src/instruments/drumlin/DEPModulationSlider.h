#pragma once
#include "params/DEPDependency.h"
#include "platform/Shared.h"

inline namespace vxdsp {

// Links a parameter with its modulation amounts. Amounts are shown as the value that the parameter reaches: they keep
// their distance when it moves, and stand at the same position when there is no modulation. lVia may be the same
// parameter as lMod.
class CDEPModulationSlider : public CDEPDependency
{
public:
    CDEPModulationSlider(CPlugInShell* pShell, long lMain, long lMod, long lVia);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

    void TakePositions(); // measures the distances again, after all positions have come from a setting
    // The distances, in fader positions
    void ModViaAmnt(float& fMod, float& fVia) const;
    void InitModViaAmnt(long lMod, long lVia);
    // Both distances as one number for settings; 0: the positions tell them, because no amount is held at an end of its
    // scale
    float HiddenDistances() const;
    void TakeHiddenDistances(float f); // after TakePositions

private:
    enum { kMain, kMod, kVia, kNumFaders };
    TShared<long> m_alOffset[kNumFaders];
    int m_iFaders;
};
}
