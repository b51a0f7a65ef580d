#pragma once
#include "framework/MeterInfo.h"
#include "framework/PlugInShell.h"
#include "framework/TimedIdle.h"
#include <algorithm>

// Base of the meters: the sound passes through, in any layout, and what was measured is shown again and again. The last
// class unregisters in its own destructor: a call on another thread must not find only this base.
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
            p->SetValue(std::clamp(float(dValue), fMin, fMax), CCTRLController::kReport, nullptr, -1, kSourceLibrary);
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

// Layouts with the same bus on either side
constexpr tIOConfig MeterLayout(long lID, TAudioBusFormat eFormat) { return { lID, 1, { eFormat }, 1, { eFormat } }; }
inline constexpr tIOConfig kMeterMono = MeterLayout(3, 1), kMeterStereo = MeterLayout(10, 2),
                           kMeterLCRS = MeterLayout(23, 4), kMeterQuad = MeterLayout(17, 3),
                           kMeter51 = MeterLayout(29, 5), kMeter61 = MeterLayout(35, 6), kMeter71 = MeterLayout(41, 9),
                           kMeterSDDS = MeterLayout(47, 8), kMeter71Legacy = MeterLayout(53, 7),
                           kMeter512 = MeterLayout(59, 10), kMeter514 = MeterLayout(65, 11),
                           kMeter712 = MeterLayout(71, 12), kMeter714 = MeterLayout(77, 13),
                           kMeter716 = MeterLayout(83, 14);
