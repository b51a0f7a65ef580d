#pragma once
#include "effects/remix/LiveRemixer.h"
#include "effects/remix/RemixParams.h"
#include "framework/PlugInShell.h"
#include "params/MultiMapping.h"
#include <array>

inline namespace vxdsp {

// Key in settings: which effects the pads of a cell grid show, and which of them are locked
extern __KolxString const* const kTumbleFxState;

// "Tumble FX", played on two pads, five faders and a motion sensor. These move the parameters of the engine as the
// resource RemixMapping says.
class CLiveRemixerShell final : public CPlugInShell
{
public:
    using enum Tumble::ERemixParam;

    // Properties of Tumble FX
    enum EProperty : long {
        // Whether the pad or the fader sounds; only comes with PropertyChanged
        kPropTouchL = 1000,
        kPropTouchR,
        kPropTouchVertical1,
        kPropTouchVertical2,
        // "Columns": how many parts the pad has with its present effect; null: no parts
        kPropGridL,
        kPropGridR,
        kPropMotionMaster, // number of the user whose motions count, -1: none; can be set
        kPropAnyMotion     // whether motions move an effect; comes with its value
    };
    enum ECommand : long {
        kMotionMasterLives = 1000 // the user whose motions count is still there; send it once a second
    };

    CLiveRemixerShell();
    ~CLiveRemixerShell() override;

    tIOConfig const* const* GetIOConfigList() const override;
    long OnSetup() override;
    void ControlChange(long lIndex) override;
    void EngineChange(long lIndex, float fValue) override;
    void OnReset() override { m_pRemixer->Reset(); }
    void OnExecute(TProcessInfo* pInfo) override { m_pRemixer->Process(pInfo); }
    void OnTickleMemory() override;
    void OnCatchUp() override;
    void OnIdle() override;
    long GetNumControllers() const override { return kNumRemixParams; }
    unsigned GetPeculiarities() const override { return kLetsGoOnLoad; }
    int DelayedParameterChangeCapacity() override { return kNumRemixParams; }
    bool ReservedC() override { return true; }
    bool ReservedE() override { return !m_bSimplifyPlugInsForSXdeskoOS; }
    bool SupportsEditorViewControllers() override { return true; }

    // Settings
    short GetCurrentSettingsVersion() override { return 3; }
    bool CheckSettingVersion(short sVersion) override { return sVersion == 1 || sVersion == 3; }
    using CPlugInShell::CheckCompatibility;
    bool CheckCompatibility(tSetHeader const& header, std::vector<TConvertAutoParam>* pConversions) override;
    bool ConvertLegacyAutomation(std::vector<TConvertAutoEvent>& vIn, std::vector<TConvertAutoEvent>& vOut,
                                 void const* pBlob, long lSize) override;
    bool GetValueFromSetting(void const* pBlob, long lSize, long lIndex, float& fValue) override;
    CStoredSetting MakeSetting() override;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags, __KolxDictionary* pDictionary) override;
    void SwapSettingsData(unsigned char* pTo, unsigned char const* pFrom, long lSize) override;

    // Users
    void SetValueForKey(void const* pKey, void const* pValue) override;
    void const* GetValueForKey(void const* pKey) override;
    void SetParameterPositionValue(long lID, long lPosition) override;
    void const* OnGetProperty(void const* pID) override;
    void const* GetPropertyInfo(void const* pID) override;
    void SetProperty(void const* pID, void const* pValue) override;
    void Notify(long lCode, void const* pData) override;
    void UserIdle() override;

private:
    using C = CCTRLController;
    enum EFader {
        kVertical1Fader,
        kVertical2Fader,
        kHorizontal1Fader,
        kHorizontal2Fader,
        kHorizontal3Fader,
        kNumFaders
    };
    static constexpr int kPadEffectCount = 6;

    // Whether something sounds: rules set it on any thread, users are told on the next idle call
    struct TTouch
    {
        long m_lProperty;
        TShared<bool> m_bNow{ false };
        bool m_bTold = false;
    };

    void AddNoteMenus();
    void HideParams();
    void MapSurface();
    void ShowEngine();
    void Choose(long lIndex);
    void PlayAgain(int iRate);
    void TellChoice(long lIndex);
    void Tell(long lProperty, void const* pValue);
    void SetQuietly(int iIndex, long lPosition);
    __KolxDictionary const* GridOf(int iSelection) const;
    TTouch* FindTouch(long lKey);
    void TellTouch(TTouch& touch);
    void ReleasePad(int iLock, int iMotion, int iTouch);
    void ReleaseTouches();
    void SetMotionMaster(__KolxNumber const* pUser);
    void ShowGridState(__KolxDictionary const* pState);

    std::unique_ptr<CLiveRemixer> m_pRemixer;
    std::unique_ptr<CSharedMultiMapping> m_apPadRows[3]; // X, Y, touch
    CDEPMultiMapping* m_apFaders[kNumFaders] = {};
    const KolxRef<__KolxString> m_apRateNames[3] = { KolxAdopt(KolxStringCreate("Reverse Rate")),
                                                     KolxAdopt(KolxStringCreate("Scratcher Rate")),
                                                     KolxAdopt(KolxStringCreate("TapeStop Rate")) };
    // Choices made on other threads, of which users are still to be told: bits in the order of kChoices
    TShared<unsigned> m_uChosen{ 0 };

    TTouch m_aTouches[5] = {
        { kPropTouchL }, { kPropTouchR }, { kPropTouchVertical1 }, { kPropTouchVertical2 }, { kPropAnyMotion }
    };
    KolxRef<__KolxNumber const> m_pMotionMaster;
    long m_lMotionMasterLives = 0; // idle calls
};
}
