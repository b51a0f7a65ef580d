#pragma once
#include "platform/PlugInUsers.h"
#include "platform/SyncValues.h"

// Answers an editor that asks what a live value is; lent as GetSyncValueInfo does
inline void const* MeterInfo(char const* pName, double dMin, double dMax, UISyncManager::TID id, char const* pUnit = nullptr, char const* pShortName = nullptr)
{
    const auto pNameText = KolxAdopt(KolxStringCreate(pName)), pUnitText = KolxAdopt(KolxStringCreate(pUnit)), pShortText = KolxAdopt(KolxStringCreate(pShortName));
    return VXPlugInUserDataCpp_SyncValueInfo(pNameText.Get(), dMin, dMax, id, pShortText.Get(), pUnitText.Get());
}
