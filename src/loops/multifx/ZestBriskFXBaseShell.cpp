/*
 * Keeps the order of a multi-effect's modules, which hosts see as a property with a list of names
 * and stored settings hold as numbers. SetProperty and LoadModules both check a new order with
 * CModuleOrder::Set, so an incomplete or repeated list leaves m_Order as it was. Old settings are
 * converted before they are read or handed out, and LoadModules renumbers old filter types.
 * NameAxis names a pad's axis after what it modulates.
 */
#include "loops/multifx/ZestBriskFXBaseShell.h"
#include "platform/Collections.h"
#include <cstdio>
#include <cstring>

inline namespace vxdsp {

static constexpr uint32_t kOrderTag = 0x4453504F, kEndTag = 0x4449444F; // 'DSPO', 'DIDO'

CZestBriskFXBaseShell::CZestBriskFXBaseShell(char const* pName, char const* pShortName, char const* pMenuName,
                                             std::span<char const* const> moduleNames, long lOrderProperty)
    : CPlugInShell(pName, pShortName, pMenuName, 0), m_ModuleNames(moduleNames), m_lOrderProperty(lOrderProperty),
      m_Order(CModuleOrder(int(moduleNames.size())))
{}

KolxRef<__KolxArray> CZestBriskFXBaseShell::OrderAsNames() const
{
    // One copy serves the whole loop, so the count and the places belong to the same order even if
    // m_Order changes meanwhile.
    const CModuleOrder order = m_Order;
    auto pNames = KolxAdopt(__KolxArray::CreateMutable(order.Count()));
    for (int i = 0; i < order.Count(); ++i)
        pNames->Append(KolxAdopt(KolxStringCreate(m_ModuleNames[order[i]])).Get());
    return pNames;
}

bool CZestBriskFXBaseShell::IsOrder(void const* pID) const
{
    return VXPropertyIDCpp(pID).GetMainID() == m_lOrderProperty;
}

void const* CZestBriskFXBaseShell::OnGetProperty(void const* pID)
{
    return IsOrder(pID) ? KolxLendRef(OrderAsNames()) : CPlugInShell::OnGetProperty(pID);
}
void const* CZestBriskFXBaseShell::GetPropertyInfo(void const* pID)
{
    return IsOrder(pID) ? static_cast<void const*>(VXPlugInUserDataCpp_PropertyInfo(true, true))
                        : CPlugInShell::GetPropertyInfo(pID);
}

void CZestBriskFXBaseShell::SetProperty(void const* pID, void const* pValue)
{
    if (!IsOrder(pID))
        return CPlugInShell::SetProperty(pID, pValue);
    // If the cast gives null, the list of numbers stays empty, and Set refuses it because the
    // count is wrong.
    auto const* const pNames = KolxCast<__KolxArray>(pValue);
    std::vector<int> vNumbers;
    for (long i = 0; pNames && i < pNames->Count(); ++i) {
        char const* const pName = KolxStringUTF8(KolxCast<__KolxString>(pNames->At(i)));
        const auto it = std::find_if(m_ModuleNames.begin(), m_ModuleNames.end(),
                                     [=](char const* p) { return pName && !std::strcmp(p, pName); });
        // An unknown name becomes -1, which Set refuses, so a single wrong name rejects the whole
        // list.
        vNumbers.push_back(it == m_ModuleNames.end() ? -1 : int(it - m_ModuleNames.begin()));
    }
    CModuleOrder order = m_Order;
    if (!order.Set(std::span<int const>(vNumbers)))
        return;
    // Comes after the check, so a refused list leaves no undo step, and before the assignment,
    // while m_Order still holds the old order.
    TriggerFullSettingUndoStep();
    m_Order = order;
    SetSettingDirty(true);
}

// Hosts send one parameter after the other, so a target may come before the switch of its module, while its entry is
// still disabled
void CZestBriskFXBaseShell::CtrlSetFaderPosition(long lIndex, long lPosition, EventSource eSource)
{
    using C = CCTRLController;
    // Only automation of a listed target menu goes without kSnap; other sources and parameters
    // keep it.
    const bool bAny = eSource == kSourceAutomation &&
                      std::find(m_vTargetMenus.begin(), m_vTargetMenus.end(), lIndex) != m_vTargetMenus.end();
    CtrlSetFaderPosition(lIndex, lPosition, bAny ? C::kModeHost & ~C::kSnap : C::kModeHost, eSource);
}

void CZestBriskFXBaseShell::TakeModuleOrder(CModuleOrder const& order)
{
    // Stored first, because OrderAsNames reads m_Order for the broadcast.
    m_Order = order;
    BroadcastPropertyChange(MakePropertyID(m_lOrderProperty), OrderAsNames().Get(), false);
}

void CZestBriskFXBaseShell::AddOrder(CStoredSetting& setting) const
{
    // The record has one number for each place and no count: 2, 0, 1 means that module 2 runs
    // first. LoadModules therefore reads as many numbers as there are modules.
    const CModuleOrder order = m_Order;
    setting.AddRecord(kOrderTag);
    for (int i = 0; i < order.Count(); ++i)
        setting.AddInt32(order[i]);
}
// The mere presence of this record tells LoadModules that the filter type needs no renumbering.
void CZestBriskFXBaseShell::AddEnd(CStoredSetting& setting) { setting.AddRecord(kEndTag); }

void CZestBriskFXBaseShell::LoadModules(CStoredSetting const& setting, int iFilterType, bool bNumbersCameWithOrder)
{
    CChunkReader chunks = setting.Records();
    const bool bOrder = chunks.FindChunk(kOrderTag);
    if (bOrder) {
        CModuleOrder order = m_Order;
        std::vector<int32_t> vNumbers(size_t(order.Count()));
        if (chunks.ReadStruct(vNumbers.data(), 4 * vNumbers.size()) && order.Set(std::span<int32_t const>(vNumbers)))
            TakeModuleOrder(order);
    }
    // Without the end record, a setting that has an order is renumbered. One that has no order
    // either is renumbered only if bNumbersCameWithOrder is false.
    if (setting.HasRecord(kEndTag) || (bNumbersCameWithOrder && !bOrder))
        return;
    // Stops at the first match, so a value is replaced once at most: 25 becomes 19, while a type
    // that isn't listed stays.
    for (const auto& [fOld, fNew] : { std::pair{ 17.0f, 12.0f }, { 25.0f, 19.0f }, { 26.0f, 20.0f } })
        if (CtrlValue(iFilterType) == fOld)
            return void(GetController(iFilterType)->SetValue(fNew));
}

unsigned char* CZestBriskFXBaseShell::CopyConvertedSetting(void const* pBlob, long lSize)
{
    if (!pBlob || lSize < long(sizeof(tSetHeader)))
        return nullptr;
    CStoredSetting setting(pBlob, lSize);
    // Null also tells the caller that there is no converted copy to use.
    if (!ConvertOldSetting(setting))
        return nullptr;
    // The copy passes to the caller, who has to free it with delete[].
    auto* const p = new unsigned char[size_t(setting.Size())];
    std::memcpy(p, setting.Data(), size_t(setting.Size()));
    return p;
}

bool CZestBriskFXBaseShell::GetValueFromSetting(void const* pBlob, long lSize, long lIndex, float& fValue)
{
    if (!pBlob || lSize < long(sizeof(tSetHeader)))
        return false;
    CStoredSetting setting(pBlob, lSize);
    // The result doesn't matter here: the value is read from whatever the setting holds
    // afterwards.
    ConvertOldSetting(setting);
    return CPlugInShell::GetValueFromSetting(setting.Data(), setting.Size(), lIndex, fValue);
}

// The first target gives the name unless it is set to iNone; then the second one does. With the
// text "Cutoff", axis 1 becomes "Cutoff - Y", as 'X' + 1 is 'Y'.
void CZestBriskFXBaseShell::NameAxis(int iAxis, int iPosition, int iTarget1, int iTarget2, int iNone)
{
    CCTRLController *const pAxis = GetController(iPosition), *const pTarget = GetController(
                                                                 CtrlValue(iTarget1) == float(iNone) ? iTarget2
                                                                                                     : iTarget1);
    if (!pAxis || !pTarget)
        return;
    TAxisName name;
    char aText[60] = "";
    pTarget->MapFaderPosToString(aText, sizeof aText, pTarget->GetPosition());
    std::snprintf(name.m_aText, sizeof name.m_aText, "%s - %c", aText, 'X' + iAxis);
    char const* const pShort = pTarget->MapFaderPosToShortString(pTarget->GetPosition());
    // Without a short text the full one is used, cut to the size of the field.
    utf8_strlcpy(name.m_aShort, pShort ? pShort : aText, sizeof name.m_aShort);
    // An unchanged name must neither use up the other buffer nor bother the host.
    if (!std::strcmp(pAxis->m_pName, name.m_aText) && !std::strcmp(pAxis->m_pShortName, name.m_aShort))
        return;
    // Other threads may still read the present name
    TAxisName& next = m_aaAxisNames[iAxis][m_aiAxisName[iAxis] ^= 1];
    // The two buffers of an axis take turns: if 0 is in use, the index becomes 1, and the text is
    // complete before the pointers move there.
    next = name;
    pAxis->m_pName = next.m_aText;
    pAxis->m_pShortName = next.m_aShort;
    // Sent after the pointers have moved, so that a listener who asks at once gets the new names.
    AutomationCallback(iPosition, kHintDescriptionsChanged, -1, kSourceLibrary);
    BroadcastParameterInfoChange(iPosition, nullptr, false);
}
}
