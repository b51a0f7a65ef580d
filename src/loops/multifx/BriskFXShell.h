#pragma once
#include "framework/PatternLibrary.h"
#include "loops/multifx/BriskFX.h"
#include "loops/multifx/BriskFXParams.h"
#include "loops/multifx/ZestBriskFXBaseShell.h"
#include "platform/SyncValues.h"

inline namespace vxdsp {

class CCTRLMenu;
class CDEPValueString;

// Eight effects, modulated by three step modulators and an XY pad. The main thread looks after the step modulators'
// patterns, which are dictionaries; the steps in use are ordinary parameters.
class CBriskFXShell final : public CZestBriskFXBaseShell
{
public:
    class CDEPNormalize;

    // Properties of Brisk FX
    enum EProperty : long {
        kPropOrder = 1014 // names of the modules, in the order of the sound. Can be set; comes with its value.
    };
    enum ECommand : long {
        kPatternTurned = 1000, // with a step modulator's number, from 0 on: the user has turned its steps
        kSavePattern = 1002,   // with the name that kAskPatternName asks for
        kAskFileName           // with a name: kFileName answers
    };
    enum ENews : long {
        kAskPatternName = 1001, // with a proposal: answer by kSavePattern
        kFileName = 1004        // the name without characters that files can't have
    };

    CBriskFXShell();
    ~CBriskFXShell() override;

    tIOConfig const* const* GetIOConfigList() const override;
    long OnSetup() override;
    void ControlChange(long lIndex) override;
    void EngineChange(long lIndex, float fValue) override;
    void ControllerChange(CCTRLController*) override;
    void OnReset() override
    {
        m_pFX->SetDSPOrder(GetModuleOrder());
        m_pFX->Reset();
    }
    void OnExecute(TProcessInfo* pInfo) override;
    void OnTickleMemory() override;
    long OnSetBypass() override { return long(0.1f * m_fSampleRate); }
    long OnClrBypass() override { return long(0.1f * m_fSampleRate); }
    long GetNumControllers() const override { return Brisk::kNumParams; }
    void GetSyncCtrlIDs(std::vector<int>& vIDs) override { vIDs.push_back(Brisk::kDelaySync); }
    std::vector<int> GetMostImportantParameterIDs() override { return { Brisk::kX, Brisk::kY }; }

    unsigned GetPeculiarities() const override { return kGoesOnThroughReset; } // the Mod FX's phase

    void const* GetSyncValueInfo(void const* pID) override;
    void Notify(long lCode, void const* pData) override;

    // Settings, also those of version 4 and presets of the predecessor
    short GetCurrentSettingsVersion() override { return kVersion; }
    bool CheckSettingVersion(short sVersion) override { return sVersion == kVersion || sVersion == kOldVersion; }
    using CZestBriskFXBaseShell::CheckCompatibility;
    bool CheckCompatibility(void const* pBlob, long lSize, std::vector<TConvertAutoParam>* pConversions) override;
    CStoredSetting MakeSetting() override;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;
    void SwapSettingsData(unsigned char* pTo, unsigned char const* pFrom, long lSize) override;
    long OnSetNonPSTSettings(void const* pBlob, long lSize, long lFlags, __KolxDictionary* pDictionary) override;
    bool TakesNonPSTSettings(void const* pBlob, long lSize, __KolxDictionary* pDictionary) override;
    bool ConvertLegacyAutomation(std::vector<TConvertAutoEvent>& vIn, std::vector<TConvertAutoEvent>& vOut,
                                 void const* pBlob, long lSize) override;

    // Hosts call these by name, to update libraries of presets. CreateVersion7SettingFromLegacySetting answers a
    // setting of the present version, to be freed with delete[]; null: pBlob isn't one of the old version.
    bool IsLegacySettingType(tSetHeader const& header) const;
    unsigned char* CreateVersion7SettingFromLegacySetting(void const* pBlob, long lSize);

private:
    static constexpr short kVersion = 5, kOldVersion = 4;
    using C = CCTRLController;
    using TPattern = KolxRef<__KolxDictionary const>;

    bool ConvertOldSetting(CStoredSetting& setting) override;
    void NameAxes() override;
    void AddRules();
    float RateOf(int iLane) const;
    std::array<std::pair<int, float>, 3> ShapeOf(int iLane) const; // attack, hold and release, cut to fit into a step
    void ShowSteps(int iLane);
    void ShowTail();
    void DefineSyncValues();
    void PostSyncValues(long lPosition);
    void PostShape(int iLane, long lIndex);

    // While it lives, the host isn't told of changes of single parameters; at the end, once that all may have changed
    struct CQuiet
    {
        explicit CQuiet(CBriskFXShell* p) : m_p(p), m_lTail(p->GetRegionGate()) { p->SetAutomationReports(false); }
        ~CQuiet()
        {
            m_p->SetAutomationReports(true);
            m_p->AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
            if (m_p->GetRegionGate() != m_lTail)
                m_p->AutomationCallback(-1, kHintRegionGate, -1, kSourceLibrary);
        }
        CBriskFXShell* m_p;
        const long m_lTail;
    };

    // Patterns
    struct TStep
    {
        float m_fValue, m_fLength;
        bool m_bTied, m_bRest;
    };
    void AddPatternParams();
    std::unique_ptr<CCTRLMenu> MakeLibraryMenu();
    void RefreshLibraryMenus(int iLane, std::string const& sNewUUID); // iLane: goes to the new pattern; -1: none
    void KeepChoice(int iLane);
    void ChangeLibrary(int iLane, std::string const& sName, TPattern const& pPattern); // null removes it
    static std::string UUIDOf(TPattern const& pPattern);
    std::string ChosenName(int iLane) const; // empty for "Custom"
    float ChoiceOfUUID(std::string const& sUUID) const;

    std::vector<TStep> ReadSteps(int iLane) const;
    void WriteSteps(int iLane, std::vector<TStep> const& vSteps, int iActive);
    void WriteEnvelope(int iLane, float fAttack, float fHold, float fRelease);
    TPattern ReadPattern(int iLane, std::string const& sUUID) const;
    void WritePattern(int iLane, __KolxDictionary const& pattern);
    void WriteLFO(int iLane, int iShape, long lSteps);
    void NormalizeEnvelopes();
    void KeepSteps(int iLane);                            // as a pattern with a new UUID
    void LoadChoice(int iLane, std::string const& sUUID); // after the steps; sUUID empty: the setting has none

    void ChoosePattern(int iLane);
    void DoFileAction(int iLane, int iAction);
    void EditPattern(int iLane, int iAction);
    void BrowsePatterns(int iLane, int iDirection);

    struct TImport;
    float ImportLane(int iLane, TImport const& import, int iFirst, int iPatterns);
    void ImportRate(int iLane, int iShape, float fRate, bool bSynced);

    std::unique_ptr<CBriskFX> m_pFX;
    CSyncValues m_SyncValues{ this };
    long m_lSincePost = 0; // frames

    CPatternLibrary m_Library;
    struct TLane
    {
        TPattern m_pPattern; // choosing "Custom" restores it; settings find the library's pattern by its UUID
        CDEPValueString* m_pDeleteName = nullptr;
        char m_aDeleteText[64] = "";
        float m_fChoice = 0.0f; // the pattern menu's value that was last carried out
    };
    TLane m_aLanes[Brisk::kLanes];
    TPattern m_pClipboard, m_pToSave;
    int m_iToSave = 0; // the step modulator that m_pToSave comes from
};
}
