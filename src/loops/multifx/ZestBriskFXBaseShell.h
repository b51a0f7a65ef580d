#pragma once
#include "framework/PlugInShell.h"
#include "loops/multifx/ModuleOrder.h"
#include <algorithm>
#include <cmath>

class CChunkReader;
class CChunkWriter;

// Base of the two multi-effects: the order of their modules as a property and in settings, texts that tell what a knob
// does at the time, and settings whose parameters had other numbers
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
    // The modules' names by number, and the property that holds an array of them in their order
    CZestBriskFXBaseShell(char const* pName, char const* pShortName, char const* pMenuName,
                          std::span<char const* const> moduleNames, long lOrderProperty);

    CModuleOrder GetModuleOrder() const { return m_Order; } // any thread
    // For presets from before there was a choice
    void ResetModuleOrder() { TakeModuleOrder(CModuleOrder(int(m_ModuleNames.size()))); }

    // Settings end with records behind the parameters' values: the order, what a plug-in adds, and an end
    static constexpr long kEndChunkSize = 8;
    long GetOrderChunkSize() const { return 8 + 4 * m_Order.Get().Count(); }
    void WriteOrderChunk(CChunkWriter& writer) const;
    static void WriteEndChunk(CChunkWriter& writer);
    static CChunkReader ChunksOf(void const* pBlob, long lSize); // of a setting that was loaded
    // Takes the order over. Settings without an end have older numbers for three types of the filter, those of Zest FX
    // only when they have an order.
    void LoadModules(void const* pBlob, long lSize, int iFilterType, bool bNumbersCameWithOrder);

    // A setting whose parameters had other numbers as one of the present version; empty when it is none
    virtual std::vector<unsigned char> ConvertOldSetting(void const* pBlob, long lSize) = 0;
    // The same, to be freed with delete[]; or null
    unsigned char* CopyConvertedSetting(void const* pBlob, long lSize);
    // Does it, with presets for what it doesn't hold; empty when it isn't of that version. newIndex: a parameter's
    // present index, below 1 for none. targets: menus whose values are indices too; iNone is the one that stands for
    // no target. Where the menu doesn't have that, its modulator is switched off.
    struct TTargetMenu
    {
        int m_iMenu, m_iSwitch; // the latter 0: the menu has iNone
    };
    template <class F>
    std::vector<unsigned char> ConvertSetting(void const* pBlob, long lSize, uint16_t uVersion, F&& newIndex,
                                              std::span<TTargetMenu const> targets, int iNone);

    // Names an axis of the pad, 0 X or 1 Y, after its first target, or after the second one without a first
    void NameAxis(int iAxis, int iPosition, int iTarget1, int iTarget2, int iNone);
    virtual void NameAxes() = 0; // whenever a target's name may be a new one

    std::vector<long> m_vTargetMenus; // they offer what can be moved in the modules that are on

private:
    void TakeModuleOrder(CModuleOrder const& order); // and tells editors
    struct TAxisName
    {
        char m_aText[64], m_aShort[64];
    };
    KolxRef<__KolxArray> OrderAsNames() const;
    bool IsOrder(void const* pID) const;
    bool ReadOldSetting(void const* pBlob, long lSize, uint16_t uVersion, std::vector<float>& vOld) const;
    std::vector<unsigned char> MakeSetting(std::vector<float> const& vValues);

    const std::span<char const* const> m_ModuleNames;
    const long m_lOrderProperty;
    TShared<CModuleOrder> m_Order;
    TAxisName m_aaAxisNames[2][2] = {}; // the present one, and the one that comes next
    int m_aiAxisName[2] = {};
};

// Knobs of a filter are named after what they do with its present type, in menus of targets too, and hidden when they
// do nothing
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
    // Since somebody has turned the resonance: whether it was put in the middle, and for which types, by position
    TShared<bool> m_bInMiddle{ false };
    TShared<uint64_t> m_uTried{ 0 };
};

template <class F>
std::vector<unsigned char> CZestBriskFXBaseShell::ConvertSetting(void const* pBlob, long lSize, uint16_t uVersion,
                                                                 F&& newIndex, std::span<TTargetMenu const> targets,
                                                                 int iNone)
{
    std::vector<float> vOld, vNew;
    vNew.resize(size_t(GetNumSavedControllers()));
    if (!ReadOldSetting(pBlob, lSize, uVersion, vOld))
        return {};
    for (size_t i = 1; i < vNew.size(); ++i)
        if (CCTRLController const* p = GetController(int(i)))
            vNew[i] = p->GetPresetValue();
    for (size_t i = 1; i < vOld.size(); ++i) {
        const long lIndex = newIndex(long(i));
        if (lIndex < 1 || lIndex >= long(vNew.size()) || !GetController(int(lIndex)))
            continue;
        float f = vOld[i];
        if (std::any_of(targets.begin(), targets.end(), [=](TTargetMenu t) { return t.m_iMenu == int(lIndex); }) &&
            f >= 1.0f && f == std::floor(f)) {
            const long lTarget = f < 1e6f ? newIndex(long(f)) : 0;
            f = float(lTarget >= 1 && GetController(int(lTarget)) ? lTarget : iNone);
        }
        vNew[lIndex] = f;
    }
    for (const auto& [iMenu, iSwitch] : targets)
        if (iSwitch > 0 && vNew[iMenu] == float(iNone)) {
            vNew[iMenu] = GetController(iMenu)->GetPresetValue();
            vNew[iSwitch] = 0.0f;
        }
    return MakeSetting(vNew);
}
