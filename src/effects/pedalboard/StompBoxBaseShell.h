#pragma once
#include "dsp/blocks/mixing/MixNtoM.h"
#include "dsp/oscillators/modulation/TempoSync.h"
#include "framework/PlugInShell.h"
#include "framework/ProcData.h"
#include "platform/AlignedBuffer.h"
#include <string>

inline namespace vxdsp {

// Songs and settings store these numbers
enum ESBBaseStompBoxType : int32_t {
    eSBBaseTypePhaserSecondary = 0, // the type that old phasers store
#define PEDAL(iType, Name, ...) eSBBaseType##Name = iType,
#include "effects/pedalboard/PedalTable.inc"
#undef PEDAL
};

// Base of every pedal: a plug-in of its own, or a module in a slot of the pedalboard. It switches the pedal on and off
// with a short fade, follows the song's tempo, and stores settings. A pedal's names and number of parameters stand in
// PedalTable.inc.
//
// A pedal adds its parameters and makes its engine in SubclassSetup, gets its knobs in PedalChange and writes its sound
// into the block's outputs, which may be the inputs, in SubclassExecute. VXDSP_PEDAL at the end of its file makes it
// known. A small one to copy is pedals/CandyFuzzPedal.cpp.
class CStompBoxBaseShell : public CPlugInShell
{
public:
    static constexpr int kState = 1;                                     // "Bypassed" or "Active"
    static constexpr tSyncEntryData m_pPolySyncEntryData16up[] = {       // note values of synced rates and times
        { 1.0f / 24, "1/16t" }, { 0.046875f, "1/32d" }, { 0.0625f, "1/16" }, { 1.0f / 12, "1/8t" }, { 0.09375f, "1/16d" },
        { 0.125f, "1/8" },      { 1.0f / 6, "1/4t" },   { 0.1875f, "1/8d" }, { 0.25f, "1/4" },      { 1.0f / 3, "1/2t" },
        { 0.375f, "1/4d" },     { 0.5f, "1/2" },        { 0.75f, "1/2d" },   { 1.0f, "1 Bar" },     { 1.5f, "1.5 Bars" },
        { 2.0f, "2 Bars" },     { 3.0f, "3 Bars" },     { 4.0f, "4 Bars" },  { 5.0f, "5 Bars" },    { 6.0f, "6 Bars" },
        { 8.0f, "8 Bars" },     { 10.0f, "10 Bars" },   { 12.0f, "12 Bars" }, { 16.0f, "16 Bars" }, { 20.0f, "20 Bars" },
        { 24.0f, "24 Bars" },   { 28.0f, "28 Bars" },   { 32.0f, "32 Bars" }
    };

    CStompBoxBaseShell(ESBBaseStompBoxType eType, bool bStandAlone, float fRampTime_ms = 10.0f);
    ~CStompBoxBaseShell() override;

    // Implemented by the pedal
    virtual long SubclassSetup() = 0;                      // 0, or the status that Setup answers
    virtual void PedalChange(long lIndex, float fValue) {} // audio thread: a knob's newest value, by local index
    virtual void SubclassExecute(TProcessInfo* pInfo) = 0; // audio thread
    virtual long SubclassGetProcessDelay() { return 0; }   // while it is on, from the parameters' values
    virtual long SubclassGetRegionGate() { return CPlugInShell::GetRegionGate(); } // also from their values
    virtual bool GetNeedsProcessingWhenInactive() { return false; } // true: it also listens while it is off
    virtual void OnSyncDurationChange() {}                          // audio thread, as the next two
    virtual void OnSyncPositionReceived(long lOffset) {}            // a period starts at this frame of the block
    virtual void OnSyncPhaseInit(float fPhase) {} // phase 0 to 1 at the start, or after the song has jumped

    // Called by boards
    virtual void MakeInBuffersDualMono(TProcessInfo*) {}
    virtual void MakeOutBuffersDualMono(TProcessInfo* pInfo, bool bCopy);
    virtual CCTRLController* GetBypassController() const { return GetController(kState); }
    virtual CCTRLController* GetPedalPositionController() const { return nullptr; }
    virtual bool SupportsVisibility() const { return false; }
    virtual bool IsVisible() const { return true; }
    virtual void SetVisibility(bool) {}
    virtual bool SupportsMonoToStereo() const { return false; }
    virtual void IOConfigChanged(long) {}
    void Rest() { m_bRan = false; } // audio thread: a block bypasses the pedal, which then begins anew

    ESBBaseStompBoxType GetStompBoxType() const { return m_eStompBoxType; }
    static ESBBaseStompBoxType GetSecondaryStompBoxType(ESBBaseStompBoxType eType); // the phaser's other number
    void SetDSPIndexOffset(long lOffset) { m_lDSPIndexOffset = lOffset; }
    long GetDSPIndexOffset() const { return m_lDSPIndexOffset; }
    void SetParentShell(CPlugInShell* pShell) { m_pParentShell = pShell; }
    void SetControllerNamePathPrefix(char const* pPrefix); // "Slot A"
    void ConfigureForModuleSlot();                         // parameters take the numbers and the path of a new slot

    long GetNumControllers() const override { return m_lNumControllers; }
    long GetProcessDelay() override { return IsActive() ? SubclassGetProcessDelay() : 0; }
    long GetRegionGate() override { return IsActive() ? SubclassGetRegionGate() : 0; }
    long GetSpecialControl(TSpecialControl eControl) const override;
    tIOConfig const* const* GetIOConfigList() const override;
    bool SupportsEditorViewControllers() override { return true; }
    void ControlChange(long lIndex) override; // overrides must call it; lIndex: the host's number
    void SoftMuteReset() override;

protected:
    void AddPedalState(); // parameter 1, the pedal's switch
    // "Sync", which switches a rate or time, or two, to note values
    void AddSync(int iSync, int iSynced, int iSecond = 0);
    // For PedalChange of a parameter that can be synced: answers its value while it runs free. Else it answers 0 and
    // sets the song's clock to this period, or to fPeriods of it, and OnSyncDurationChange tells when its length
    // changes.
    float FollowSync(int iSynced, float fValue, float fPeriods = 1.0f);
    bool IsSynced() const { return m_bTimeSyncEnabled; }               // the audio thread's, as the next three
    float GetSyncRate() const { return m_pTimeSync->GetPeriodRate(); } // Hertz
    float GetSyncTime() const { return m_pTimeSync->m_fPeriodMs; }
    float GetSyncPhase() const { return m_pTimeSync->GetBlockPhase(); } // of the block's first frame, 0 to 1
    long Local(long lIndex) const { return lIndex - m_lDSPIndexOffset; }
    bool IsActive() const;                           // by the value of its switch
    void NeedEqualChannels(char const* pName) const; // throws if they differ, and the set-up fails

    // The audio thread's: gains of the sound and of the input while the pedal is on
    void SetWetScale(float fScale);
    void SetDryScale(float fScale);
    bool IsOn() const { return m_bActive; }
    bool IsHeard() const { return m_pWetDryMixer->ActiveForInOut(0, 0); } // also while it fades out

    bool IsStandAlone() const { return m_bStandAlone; }
    using CPlugInShell::OnSetSettings;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;

private:
    long LocalIndex(long lIndex) const override { return Local(lIndex); }
    long OnSetup() override;
    void EngineChange(long lIndex, float fValue) override;
    void OnExecute(TProcessInfo* pInfo) override;
    void SetLevels();
    void Follow(TProcessInfo const& info, bool bGoesOn);
    long OnSetBypass() override;
    long OnClrBypass() override;
    void AutomationCallback(long lIndex, TAutoCallbackHint eHint, long lValue, EventSource eSource) override;
    void BroadcastParameterInfoChange(long lID, void const* pValue, bool bDelayed) override;
    void BroadcastParameterMenuItemsChange(long lID, void const* pValue, bool bDelayed) override;
    void BroadcastParameterStateChange(long lID, void const* pValue, bool bDelayed) override;
    void BroadcastParameterValueChange(long lID, void const* pValue, bool bDelayed) override;
    void BroadcastParameterValueStringsChange(long lID, void const* pValue, bool bDelayed) override;
    long ToldIndex(long lID) const { return m_lDSPIndexOffset < lID ? lID - m_lDSPIndexOffset : lID; }
    short GetCurrentSettingsVersion() override { return short(m_eStompBoxType); }
    using CPlugInShell::CheckCompatibility;
    bool CheckCompatibility(tSetHeader const& header) override;
    CStoredSetting MakeSetting() override;

    ESBBaseStompBoxType m_eStompBoxType;
    long m_lNumControllers;
    long m_lDSPIndexOffset; // the host's number of a parameter is its local number plus this
    CPlugInShell* m_pParentShell = nullptr;
    bool m_bStandAlone;
    std::string m_sControllerPath;
    TShared<long> m_lReportedDelay{ 0 }, m_lReportedTail{ 0 };

    // The audio thread's
    float m_fRampTime_ms, m_fWetScale = 1.0f, m_fDryScale = 0.0f;
    bool m_bActive = true, m_bRan = true, m_bTimeSyncEnabled = false;
    TShared<long> m_lNextBlockPosition{ -1 };
    std::unique_ptr<CTimeSync> m_pTimeSync;
    std::unique_ptr<CProcData> m_pProcData;
    std::unique_ptr<CMixNtoM> m_pWetDryMixer;
    std::vector<CAlignedBuffer<float>> m_vDryBuffers;
};
}

// Makes a pedal known to the factory and, with its number, to hosts. Without a number it is no plug-in of its own.
#define VXDSP_PEDAL_FOR_BOARDS(Class) \
    CStompBoxBaseShell* New##Class(bool bStandAlone) { return new Class(bStandAlone); }
#define VXDSP_PEDAL(Class, iType) \
    VXDSP_PEDAL_FOR_BOARDS(Class) \
    CPlugInShell* NewInstanceCPedalBoardShell_##iType() { return new Class(true); }
