#pragma once
#include "framework/LayoutList.h"
#include "framework/MeterInfo.h"
#include "framework/TimedIdle.h"
#include <algorithm>

inline namespace vxdsp {

// Base of the meters, which show readings regularly. Derived classes unregister from the timed idle calls in their own
// destructors: a call on another thread must not find only this base.
class CMeterShell : public CPlugInShell, public CTimedIdleClient
{
public:
    using CPlugInShell::CPlugInShell;

    bool SupportsEditorViewControllers() override { return true; }
    bool ReservedC() override { return true; }
    bool ReservedE() override { return false; }
    std::vector<int> GetMostImportantParameterIDs() override { return {}; }

protected:
    bool SameChannels() const { return NumInputChannels() == NumOutputChannels(); }

    // Writes a reading into the parameter that displays it
    void Show(int iIndex, double dValue)
    {
        if (CCTRLController* p = GetController(iIndex)) {
            float fMin = 0.0f, fMax = 0.0f;
            p->MapFaderPosToValue(0, fMin);
            p->MapFaderPosToValue(p->GetMaxPosition(), fMax);
            p->SetValue(std::clamp(float(dValue), fMin, fMax), CCTRLController::kReport);
        }
    }
    static double Posted(UISyncManager::TID id)
    {
        return UISyncManager::SharedInstance(0)->GetValueForNextUIScreenUpdate(id);
    }
    static void KeepLast(UISyncManager::TID id)
    {
        UISyncManager::SharedInstance(0)->SetReturnLastKnownValueForParameterWithID(id, true);
    }
};
}
