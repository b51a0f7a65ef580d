#pragma once
#include "loops/multifx/ZestBriskFXBaseShell.h"
#include "loops/multifx/ZestFX.h"
#include "loops/multifx/ZestParams.h"

inline namespace vxdsp {

// Zest FX: the parameters, rules and texts around CZestFX. Settings, older ones too, are in ZestFXSettings.cpp.
class CZestFXShell final : public CZestBriskFXBaseShell
{
public:
    using enum Zest::EZestParam;

    // Properties of Zest FX
    enum EProperty : long {
        kPropOrder = 1000 // names of the modules, in the order of the sound. Can be set; comes with its value.
    };

    CZestFXShell();

    tIOConfig const* const* GetIOConfigList() const override;
    long GetNumControllers() const override { return kNumZestParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kMix }; }
    void GetSyncCtrlIDs(std::vector<int>& vIDs) override { vIDs.insert(vIDs.end(), { kLfo1Sync, kLfo2Sync }); }
    long OnSetBypass() override { return long(0.1f * GetSampleRate()); }
    long OnClrBypass() override { return OnSetBypass(); }
    long GetProcessDelay() override // changes at once, while the limiter is still fading
    {
        return m_pFX && long(CtrlValue(kLimiter)) == CZestFXLimiter::kSoftLimiting ? m_pFX->GetLookAhead() : 0;
    }

    unsigned GetPeculiarities() const override { return kGoesOnThroughReset; } // the modulation effect's phase

    long OnSetup() override;
    void ControlChange(long lIndex) override;
    void EngineChange(long lIndex, float fValue) override;
    void ControllerChange(CCTRLController*) override;
    void OnReset() override
    {
        m_pFX->SetOrder(GetModuleOrder());
        m_pFX->Reset();
    }
    void OnExecute(TProcessInfo* pInfo) override
    {
        if (!SettingOperation()) // a setting's order waits for its parameters
            m_pFX->SetOrder(GetModuleOrder());
        m_pFX->Process(pInfo);
    }
    void const* GetSyncValueInfo(void const* pID) override;

    using CPlugInShell::CheckCompatibility;
    using CPlugInShell::OnSetSettings;
    short GetCurrentSettingsVersion() override { return kVersion; }
    bool CheckSettingVersion(short sVersion) override { return sVersion == kVersion || sVersion == kOldVersion; }
    bool CheckCompatibility(void const* pBlob, long lSize, std::vector<TConvertAutoParam>* pConversions) override;
    bool ConvertLegacyAutomation(std::vector<TConvertAutoEvent>& vIn, std::vector<TConvertAutoEvent>& vOut,
                                 void const* pBlob, long lSize) override;
    CStoredSetting MakeSetting() override;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;
    long OnSetNonPSTSettings(void const* pBlob, long lSize, long lFlags, __KolxDictionary* pDictionary) override;
    bool TakesNonPSTSettings(void const* pBlob, long lSize, __KolxDictionary* pDictionary) override;

    // Hosts call these by name, to bring libraries of presets up to date
    bool IsLegacySettingType(tSetHeader const& header) const;
    // Answers memory to be freed with delete[]; null: pBlob isn't an old setting
    unsigned char* CreateVersion7SettingFromLegacySetting(void const* pBlob, long lSize);
    // Converts a value of a preset of the predecessor. Some depend on other values, taken from the preset that was
    // loaded last.
    float ConvertLegacyParameter(float fValue, long lIndex, bool bFirstVersion);

private:
    static constexpr short kVersion = 7, kOldVersion = 6;

    bool ConvertOldSetting(CStoredSetting& setting) override;
    void NameAxes() override;
    void ShowTail();
    void NameDrive(int iDrive, long lType);
    void PlaceLegacyExciter(float const* pValues);

    // A preset of the predecessor: its values, and the converted ones. Some depend on others.
    struct TLegacyValues
    {
        float m_afOld[53] = {}, m_afNew[53] = {};

        long Read(void const* pBlob, long lSize, bool& bFirst);
        float Convert(float f, long lParam, bool bFirst);
        float Cutoff(float f);
        float Rate(float f, bool bSynced, float fShape) const;
        float Depth(float f, float fTarget) const;
    } m_Legacy;

    CSyncValues m_Shown;
    std::unique_ptr<CZestFX> m_pFX;
};
}
