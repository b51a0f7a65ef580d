#pragma once
#include "platform/PlugInUsers.h"
#include "platform/SyncValues.h"
#include <string>

inline namespace vxdsp {

// Defines two meters in dB, left at uIndex and right behind it
inline void DefineLevels(CSyncValues& meters, unsigned uIndex, const std::string& sName, double dMax)
{
    meters.Define(uIndex, (sName + "Left").c_str(), -60.0, dMax, -60.0, kSyncPeak, 11.8);
    meters.Define(uIndex + 1, (sName + "Right").c_str(), -60.0, dMax, -60.0, kSyncPeak, 11.8);
}

// Describes a live value to an editor that asks; lent like the answer of GetSyncValueInfo
inline void const* MeterInfo(char const* pName, double dMin, double dMax, UISyncManager::TID id,
                             char const* pUnit = nullptr, char const* pShortName = nullptr)
{
    const auto pNameText = KolxAdopt(KolxStringCreate(pName)), pUnitText = KolxAdopt(KolxStringCreate(pUnit)),
               pShortText = KolxAdopt(KolxStringCreate(pShortName));
    return VXPlugInUserDataCpp_SyncValueInfo(pNameText.Get(), dMin, dMax, id, pShortText.Get(), pUnitText.Get());
}
}
