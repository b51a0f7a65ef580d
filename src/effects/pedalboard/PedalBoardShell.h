#pragma once
#include "dsp/filters/BiquadChainFX.h"
#include "effects/pedalboard/PedalBoardIOConfigurator.h"
#include "effects/pedalboard/PedalBoardRules.h"
#include "effects/pedalboard/StompBoxFactory.h"
#include "platform/FileRef.h"
#include "platform/HandOver.h"
#include "platform/Host.h"
#include <array>
#include <memory>
#include <string>
#include <vector>

inline namespace vxdsp {

class CCTRLMenu;

// A board of up to 14 pedals, splitters and mixers included, on two busses. Each pedal lives in a module; a slot, a
// place in the chain, names its module. Controllers describe the board: edits, automation and settings only set them.
// In the next idle call, or when a setting is loaded or saved, IdleUpdateStompBoxConfig builds the chain that they
// describe and hands it to the audio thread, which fades out, takes it and fades in.
//   PedalBoardShell.cpp     set-up, what the controllers do, questions
//   PedalBoardChain.cpp     building the chain, and playing it
//   PedalBoardSettings.cpp  settings, and pedals taken from other settings
//   PedalBoardEditing.cpp   drag and drop
//   PedalBoardEditor.cpp    properties, menus, editors of pedals
class CPedalBoardShell final : public CPlugInShell
{
public:
    // Properties of Pedalboard. Never announced: kBoardChanged and kLayoutChanged tell when to ask again. Most are for
    // a slot, a place in the chain from 0 on: its number is the identifier's custom data (MakeCustomPropertyID).
    enum EBoardProperty : long {
        kCanDelete = 1000,
        // Whether a pedal fits there. Custom data: a dictionary of "destIndex", the slot, and "type" for a new pedal,
        // else "sourceIndex", the slot of the pedal that is moved or copied
        kCanInsert,
        kCanInsertCopy,
        kCanMove,
        kCanReplace,
        kCanReplaceWithCopy,
        kHasPedal,
        kTypeInSlot,        // an ESBBaseStompBoxType; -1: the slot is empty
        kMixerOf,           // the slot of the mixer that belongs to a splitter; -1: the slot has no splitter
        kSplitterOf,        // the slot of the splitter that belongs to a mixer; -1: the slot has no mixer
        kSelected,          // the selected slot, -1: none; can be set
        kDescription,       // a text about a type, which is the custom data
        kImportName,        // of the file whose pedals can be taken over, or "- No Setting Loaded -"
        kImportType = 1014, // the type of such a pedal, -1: none; custom data: which, from 0 to 9
        kBusParam,          // the parameter that chooses the slot's bus; 0: none
        kIOParam,           // the parameter that chooses the slot's channels; 0: none
        kHasPedalToo,
        kUsesBusB,        // whether the board has a splitter
        kInSection,       // whether the slot is between a splitter and its mixer
        kCanMoveSplitter, // also of a mixer. Custom data: "splitterIndex" and "targetIndex", slots
        kPedalInfo,       // "type", "name" and "visible"; null: the slot is empty
        kPedalEditor,     // the pedal's view, which is made if there is none yet; null: the slot is empty
        kOwnType = 1024,  // as kTypeInSlot, but -2: the slot is empty
        kVisible          // whether the pedal is shown; can be set for splitters
    };
    // While pedals of a file can be taken over: remembers the selected pedal, and brings it back
    enum ECommand : long { kTryBegins = 1002, kTryEnds };
    enum ENews : long {
        // Also when pedals of a file can be taken over: kImportName and kImportType are new
        kImportBegins = kNewsSettingWillChange,
        kImportChanged = kNewsSettingDidChange,
        kBoardChanged = 1000, // other pedals, or one is shown or hidden
        kLayoutChanged        // pedals have moved, or another one is selected
    };

    static constexpr long kMaxSlots = 14, kMacros = 8, kPool = 10;
    enum EParam : int {
        kPoolFilter = 2,
        kSelectState,
        kImportMode,
        kImportSetting,
        kShowRouting,
        kFullView,
        kMacroHeading = 50,
        kMacroTarget = 51,
        kMacroValue = 52,
        kPoolSource = 101,
        kImportSource,
        kPedalSource,
        kDropTarget,
        kDropAction,
        kTypesHeading = 200,
        kSlotType,
        kStatesHeading = 300,
        kSlotState,
        kRoutingHeading = 1000,
        kSlotModule = 1002,
        kSlotBus,
        kSlotIO,
        kPedalsHeading = 2000,
        kModuleHeading,
        kModuleType,
        kFirstPedalParam = 2011,
        kNumParams = 3401
    };
    static constexpr int Slot(int iFirst, long lSlot) { return iFirst + 20 * int(lSlot); }        // of routing values
    static constexpr int Module(int iFirst, long lModule) { return iFirst + 100 * int(lModule); } // from 2000 on

    using TSetting = std::shared_ptr<std::vector<char> const>;

    CPedalBoardShell();
    ~CPedalBoardShell() override;

    // Questions
    CStompBoxBaseShell* GetStompBoxForProcessSlot(long lSlot) const;
    CStompBoxBaseShell* GetStompBoxForModuleSlot(long lModule) const;
    ESBBaseStompBoxType GetStompboxTypeForController(CCTRLController const* pController) const; // -1 none, -2 unknown
    ESBBaseStompBoxType GetStompboxTypeForModuleSlot(long lModule) const;
    ESBBaseStompBoxType GetStompboxTypeForProcessSlot(long lSlot) const; // -2: empty
    // The module of a pedal's parameter; -1: none. iIndex: its number in the pedal.
    int GetStompBoxIndex(int iID, int& iIndex) const;
    long GetFirstFaderIDOfStompBoxAtProcessSlot(long lSlot) const;
    long GetProcessSlotOfStopBoxWithFaderID(long lID) const;
    bool IsValidStompboxType(long lType) const;
    bool BusBActive(int iSlot) const { return GetMixBoxForSlot(iSlot) >= 0; }
    bool BusBActive() const;
    bool ImportDataIsEmpty() const { return m_aImportPool[0].m_eType == -1; }
    void SetDCBlockerBypass(bool bBypass) { m_pDCBlocker->SetBypass(bBypass); }
    void SetPassThrough(bool bPass); // the input is heard instead of the pedals

    // Edits, and the tests that editors ask first. A refused edit changes nothing.
    bool IsProcessSlotInUse(long lSlot) const;
    int FindMatchingMixForSplit(int iSlot) const;
    int FindMatchingSplitForMix(int iSlot) const;
    int GetMixBoxForSlot(int iSlot) const; // the mixer that closes the section around a pedal, or -1
    bool TestAddSplitMixPairAllowed() const;
    int GetSplitBoxPosForNewMix(int iSlot) const;
    int GetMixBoxPosForNewSplit(int iSlot) const;
    int GetPosOfSelectedStompbox() const;
    bool TestInsertStompBoxAtProcessSlot(int iSlot, ESBBaseStompBoxType eType) const;
    bool TestInsertStompBoxCopyAtProcessSlot(int iSlot, int iSource) const;
    bool TestMoveStompBoxToProcessSlot(int iFrom, int iTo) const;
    bool TestReplaceStompBoxAtProcessSlot(int iSlot, ESBBaseStompBoxType eType) const;
    bool TestReplaceStompBoxAtProcessSlotWithCopy(int iSlot, int iSource) const;
    bool TestDeleteStompBoxFromProcessSlot(int iSlot) const;
    bool InsertStompBoxAtProcessSlot(int iSlot, ESBBaseStompBoxType eType, TSetting pSetting, bool bTest, bool bBusB);
    bool InsertSplitMixAtProcessSlot(int iSplit, int iMix, bool bHidden); // -1: where it fits
    bool InsertSplitMixAroundProcessSlot(int iSlot);
    bool InsertSplitPointAtProcessSlot(int iSlot) { return InsertSplitMixAtProcessSlot(iSlot, -1, true); }
    bool MoveStompBoxToProcessSlot(int iFrom, int iTo);
    bool ReplaceStompBoxAtProcessSlot(int iSlot, ESBBaseStompBoxType eType, TSetting pSetting);
    bool DeleteStompBoxFromProcessSlot(int iSlot);
    bool DeleteSplitMixFromProcessSlot(int iSplit, int iMix);
    TSetting CopyStompboxSetting(int iSlot) const;
    void SelectStompboxAtPos(int iSlot);
    bool SnapshotStateAtSelection(); // before an imported setting is tried on the selected pedal
    bool RevertToSnapshot();

    // Pedals of another board's setting
    bool SettingImportFileDialog();
    void SetImportMode(bool bOn) { m_bImportMode = bOn; } // without opening the dialog
    bool ImportSettings(CStoredSetting const& setting, bool bPreview);
    ESBBaseStompBoxType GetStompboxTypeForImportPoolSlot(long lPosition) const;
    __KolxString* CopyImportSettingName() const;

    void IdleAllStompBoxes();
    bool HasOpenStompBoxViewControllers() const;
    void CloseEditorsOfAllStompBoxeShells() const;
    void CloseEditorsOfStompBoxShell(CStompBoxBaseShell* pPedal) const;
    void SetVisibilityOfStompboxAtProcessSlot(long lSlot, bool bVisible);
    // Additional menus for an editor. lID: a parameter number that is still free.
    void CreatePedalBoardStompBoxTypeSelectionMenu(long lID, char const* pName, long lFlags);
    void CreateStompBoxPositionMenu(long lID, char const* pName, long lFirst, long lLast, bool bBefore,
                                    char const* pNone, float fNone, long lFlags);

    // CPlugInShell
    long GetNumControllers() const override { return kNumParams; }
    long GetNumSavedControllers() const override { return kPedalsHeading + 1; }
    CCTRLController* GetController(int iIndex) const override;
    tIOConfig const* const* GetIOConfigList() const override { return s_aptMonoToStereo; }
    long GetProcessDelay() override { return m_lProcessDelay; }
    bool SupportsEditorViewControllers() override { return true; }
    short GetCurrentSettingsVersion() override { return 1000; }
    void ControlChange(long lIndex) override;
    void AutomationCallback(long lIndex, TAutoCallbackHint eHint, long lValue, EventSource eSource) override;
    void OnIdle() override;
    void OnCatchUp() override;
    void OnTickleMemory() override;
    long OnSetup() override;
    void OnReset() override;
    void OnExecute(TProcessInfo* pInfo) override;
    void ControllerChange(CCTRLController*) override;
    void SoftMuteReset() override;
    CStoredSetting MakeSetting() override;
    using CPlugInShell::OnSetSettings;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;
    void SwapSettingsData(unsigned char* pTo, unsigned char const* pFrom, long lSize) override;
    void const* OnGetProperty(void const* pID) override;
    void const* GetPropertyInfo(void const* pID) override;
    void SetProperty(void const* pID, void const* pValue) override;
    void Notify(long lCode, void const* pData) override;
    void BroadcastParameterValueChange(long lID, void const* pValue, bool bDelayed) override;
    bool BroadcastParameterValueChangeAlwaysDelayed(long lID) const override { return lID == kPoolFilter; }
    bool IsParameterUsed(long lID) const override;
    void* MakeViewDataSource(VXDSPViewDataSourceType eType) override;
    bool CloseEditorWithID(void const* pID) override;
    bool CloseEditorViewController(void* pController) override;
    void* GetEditorViewControllerWithView(void* pView) override;

private:
    struct TModule
    {
        ESBBaseStompBoxType m_eType = ESBBaseStompBoxType(-1);
        std::atomic<CStompBoxBaseShell*> m_pPedal{ nullptr }; // a song finds it there to automate its knobs
        TSetting m_pPending;                                  // the pedal gets it with the next chain
        bool m_bSwitchOn = false;
        long m_lAnnounced = 0; // parameters that the host knows
        ESBBaseStompBoxType m_eAnnounced = ESBBaseStompBoxType(-1);
    };
    struct TPedal
    {
        std::unique_ptr<CStompBoxBaseShell> m_pPedal;
        double m_dLeft = 0.0; // when it was taken from the board, in seconds
    };
    struct TPoolEntry
    {
        ESBBaseStompBoxType m_eType = ESBBaseStompBoxType(-1);
        TSetting m_pSetting;
    };
    // What the audio thread plays
    struct TPlace
    {
        CStompBoxBaseShell* m_pPedal;
        bool m_bBusB, m_bMono, m_bLastMono;
    };
    struct TChain
    {
        std::array<TPlace, kMaxSlots> m_aPlaces{};
        long m_lCount = 0;
        bool m_bUsesBusB = false;
        unsigned m_uNumber = 0;
        bool Plays(CStompBoxBaseShell const* pPedal) const;
    };
    class CEdit // while one exists, the chain is not built
    {
    public:
        explicit CEdit(CPedalBoardShell& board) : m_Board(board) { ++board.m_lEdits; }
        ~CEdit() { --m_Board.m_lEdits; }

    private:
        CPedalBoardShell& m_Board;
    };

    // Controllers
    char const* Name(std::string sName);
    void AddMenu(int iID, char const* pName, char const* pShortName, float fPreset, long lFlags,
                 std::vector<std::pair<char const*, float>> vEntries, char const* pGroup = nullptr);
    void AddSwitch(int iID, char const* pName, char const* pShortName, long lFlags, char const* pOff, char const* pOn,
                   float fPreset);
    void AddTypeMenu(int iID, char const* pName, long lFlags, char const* pGroup = nullptr);
    void AddSlotMenu(int iID, char const* pName);
    void RefreshFavouriteControlSelectMenu(int iID);
    long ModuleAt(long lSlot) const; // -1: none
    void FilterPool();
    void DropPedal(long lAction);
    bool IsMonoToStereo() const { return NumInputChannels() == 1 && NumOutputChannels() == 2; }

    // Building the chain
    bool IdleUpdateStompBoxConfig(bool bAnnounce); // false: an edit is in progress, or another thread builds
    bool CreateAndConfigureStompBox(long lModule, ESBBaseStompBoxType eType, bool bAnnounce);
    std::unique_ptr<CStompBoxBaseShell> NewPedal(long lOffset, ESBBaseStompBoxType eType) const;
    void PrepareSplitterDefaultSettings();
    void ForgetMacrosOf(long lModule);
    void UpdateSlotModes();
    void UpdateProcessDelayForCompensation();
    void ShowSlots();
    void LinkExpressionPedal();
    void HandleDeletionQueue();
    void HandOverChain();
    void TakeChain();
    void RunChain(TProcessInfo* pInfo);
    void PassThrough(TProcessInfo* pInfo) const;
    void EnqueueSetting(long lModule, TSetting pSetting, bool bSwitchOn);

    // Settings
    static TSetting SettingOf(CStompBoxBaseShell& pedal);
    bool IsValidSetting(CStoredSetting const& setting, bool bImport);
    void LoadController(CStoredSetting const& setting, int iID);
    static int PreviewImport(void* pContext, CFileRef* pFile, eAudioFileDialogFlags eFlags);
    CStoredSetting ReadSettingFile(CFileRef const& file);

    long m_lSlots = kMaxSlots;
    std::vector<std::unique_ptr<std::string>> m_vNames; // of controllers
    std::array<TModule, kMaxSlots> m_aModules;
    std::array<CDEPRemote*, kMacros> m_apMacros{};
    CDEPPedalStates* m_pPedalStates = nullptr;
    CPedalBoardIOConfigurator m_IOConfigurator;
    TSetting m_apSplitterSettings[2]; // hidden, visible
    long m_lPreferredModule = -1, m_lSelectedModule = -1;
    TPoolEntry m_Snapshot;
    std::array<TPoolEntry, kPool> m_aImportPool;
    std::array<ESBBaseStompBoxType, kPool> m_aePreview;
    bool m_bPreview = false, m_bImportMode = false;
    CFileRef m_Bank;

    TShared<long> m_lEdits{ 0 };
    TShared<bool> m_bUpdatesIO{ false };
    TShared<bool> m_bLoads{ false }, m_bRequested{ true }, m_bRouted{ false }, m_bTellsLayout{ false },
        m_bBuilds{ false };
    TShared<bool> m_bPassThrough{ false };
    TShared<long> m_lProcessDelay{ 0 };

    std::vector<TPedal> m_vPedals;                 // also those that only the audio thread still plays
    std::vector<TChain> m_vHandedOver{ TChain() }; // the last one, and the one that plays
    THandOver<TChain> m_Chain;
    std::atomic<unsigned> m_uPlaying{ 0 }; // number of the chain that plays
    std::atomic<bool> m_bTaking{ false };

    // The audio thread's
    TChain m_Playing;
    bool m_bMayTake = true; // true while there is nothing to fade out
    std::unique_ptr<CBiquadChainFX> m_pDCBlocker;
    std::vector<CAlignedBuffer<float>> m_vBusB;
    bool m_bPasses = false, m_bRested = false;
};
}
