#pragma once
#include "framework/PlugInShell.h"
#include "loops/multifx/ModuleOrder.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// Base of the two multi-effects: the order of their modules as a property and in settings, names of knobs that follow
// what the knobs do at the time, and the conversion of old settings, whose parameters had other numbers
class CZestBriskFXBaseShell : public CPlugInShell
{
public:
    class CDEPFilterParameterName;

    bool SupportsEditorViewControllers() override { return true; }
    void const* OnGetProperty(void const* pID) override;
    void const* GetPropertyInfo(void const* pID) override;
    void SetProperty(void const* pID, void const* pValue) override;
    bool GetValueFromSetting(void const* pBlob, long lSize, long lIndex, float& fValue) override;
    using CPlugInShell::CtrlSetFaderPosition;
    void CtrlSetFaderPosition(long lIndex, long lPosition, EventSource eSource) override;

protected:
    // moduleNames: by the modules' numbers. lOrderProperty: the property that holds an array of the names in the
    // modules' order.
    CZestBriskFXBaseShell(char const* pName, char const* pShortName, char const* pMenuName,
                          std::span<char const* const> moduleNames, long lOrderProperty);

    CModuleOrder GetModuleOrder() const { return m_Order; } // any thread
    // For presets from before the order could be chosen
    void ResetModuleOrder() { TakeModuleOrder(CModuleOrder(int(m_ModuleNames.size()))); }

    // Behind the parameters' values, settings hold records: the order, what a plug-in adds, and an end
    void AddOrder(CStoredSetting& setting) const;
    static void AddEnd(CStoredSetting& setting);
    // Takes over the modules' order. Settings without an end have older numbers for three types of the filter; with
    // bNumbersCameWithOrder, as in Zest FX, only if they hold an order.
    void LoadModules(CStoredSetting const& setting, int iFilterType, bool bNumbersCameWithOrder);

    // Brings a setting whose parameters had other numbers to the present version. False: it isn't one, and stays.
    virtual bool ConvertOldSetting(CStoredSetting& setting) = 0;
    // Answers the converted setting, to be freed with delete[]; null: it isn't an old one
    unsigned char* CopyConvertedSetting(void const* pBlob, long lSize);
    // Does the conversion for ConvertOldSetting. Parameters that the old setting doesn't hold get their presets; false:
    // it isn't of version uVersion. newIndex: answers an old parameter's present index, below 1 for none. targets:
    // menus whose values are parameters' indices, too. A target that is gone becomes iNone; where the menu has no such
    // entry, its modulator is switched off.
    struct TTargetMenu
    {
        int m_iMenu, m_iSwitch; // m_iSwitch 0: the menu has an entry for iNone
    };
    template <class F>
    bool ConvertSetting(CStoredSetting& setting, uint16_t uVersion, F&& newIndex, std::span<TTargetMenu const> targets,
                        int iNone);

    // Names an axis of the pad, 0 X or 1 Y, after its first target, or after the second one without a first
    void NameAxis(int iAxis, int iPosition, int iTarget1, int iTarget2, int iNone);
    virtual void NameAxes() = 0; // called whenever a target's name may have changed

    std::vector<long> m_vTargetMenus; // menus of targets, which offer parameters of modules that are on

private:
    void TakeModuleOrder(CModuleOrder const& order); // and tells editors
    struct TAxisName
    {
        char m_aText[64], m_aShort[64];
    };
    KolxRef<__KolxArray> OrderAsNames() const;
    bool IsOrder(void const* pID) const;

    const std::span<char const* const> m_ModuleNames;
    const long m_lOrderProperty;
    TShared<CModuleOrder> m_Order;
    TAxisName m_aaAxisNames[2][2] = {}; // for each axis two, which take turns: others may still read the last name
    int m_aiAxisName[2] = {};
};

// Names a filter's knobs after what they do with its present type, in menus of targets too, and hides those that do
// nothing
class CZestBriskFXBaseShell::CDEPFilterParameterName : public CDEPDependency
{
public:
    // lDrive: -1 for none. While the switch is off, the menus' entries stay disabled.
    CDEPFilterParameterName(CZestBriskFXBaseShell* pShell, long lType, long lSwitch, long lCutoff, long lResonance,
                            long lDrive, std::vector<long> const& vMenus);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    enum { kType, kSwitch, kCutoff, kResonance, kDrive, kFirstMenu };
    void RestResonance(long lType, bool bBipolar, EventSource eSource);

    CZestBriskFXBaseShell& m_Shell;
    int m_iLast = 0;
    // Both are cleared when the resonance is turned. m_bInMiddle: RestResonance has put it in the middle. m_uTried: the
    // bipolar types that the user has chosen by hand, a bit for each position in the menu.
    TShared<bool> m_bInMiddle{ false };
    TShared<uint64_t> m_uTried{ 0 };
};

template <class F>
bool CZestBriskFXBaseShell::ConvertSetting(CStoredSetting& setting, uint16_t uVersion, F&& newIndex,
                                           std::span<TTargetMenu const> targets, int iNone)
{
    const tSetHeader header = setting.Header();
    if (GetPlugInIDFromSetting(setting.Data()) != uint32_t(m_ePlugInID) || header.version != uVersion ||
        header.swapped || header.size < sizeof header || setting.Count() < long(header.count))
        return false;
    CStoredSetting present = NewSetting(GetNumSavedControllers());
    for (long i = 1; i < present.Count(); ++i)
        if (CCTRLController const* p = GetController(int(i)))
            present.Set(i, p->GetPresetValue());
    for (long i = 1; i < setting.Count(); ++i) {
        const long lIndex = newIndex(i);
        if (lIndex < 1 || lIndex >= present.Count() || !GetController(int(lIndex)))
            continue;
        float f = setting.Get(i);
        if (std::any_of(targets.begin(), targets.end(), [=](TTargetMenu t) { return t.m_iMenu == int(lIndex); }) &&
            f >= 1.0f && f == std::floor(f)) {
            const long lTarget = f < 1e6f ? newIndex(long(f)) : 0;
            f = float(lTarget >= 1 && GetController(int(lTarget)) ? lTarget : iNone);
        }
        present.Set(lIndex, f);
    }
    for (const auto& [iMenu, iSwitch] : targets)
        if (iSwitch > 0 && present.Get(iMenu) == float(iNone)) {
            present.Set(iMenu, GetController(iMenu)->GetPresetValue());
            present.Set(iSwitch, 0.0f);
        }
    setting = present;
    return true;
}
}
