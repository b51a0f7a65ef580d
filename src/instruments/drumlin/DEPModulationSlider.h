#pragma once
#include "params/DEPDependency.h"
#include "platform/Shared.h"

// Modulation amounts that are shown as the value that the main parameter reaches: they keep their distance when it
// moves, and without modulation stand where it stands. The via amount may be the same parameter as the other one.
class CDEPModulationSlider : public CDEPDependency
{
public:
    CDEPModulationSlider(CPlugInShell* pShell, long lMain, long lMod, long lVia);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

    void TakePositions(); // all have come from a setting
    // The distances, in fader positions
    void ModViaAmnt(float& fMod, float& fVia) const;
    void InitModViaAmnt(long lMod, long lVia);
    // Both as one number for settings; 0 where the positions tell them, as no amount is held at an end of its scale
    float HiddenDistances() const;
    void TakeHiddenDistances(float f); // after TakePositions

private:
    enum { kMain, kMod, kVia, kNumFaders };
    TShared<long> m_alOffset[kNumFaders];
    int m_iFaders;
};
