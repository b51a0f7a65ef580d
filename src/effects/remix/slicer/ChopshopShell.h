#pragma once
#include "effects/remix/slicer/ChopshopFX.h"
#include "effects/remix/slicer/ChopshopParams.h"
#include "effects/remix/slicer/SongTurns.h"
#include "framework/PatternLibrary.h"
#include "framework/PlugInShell.h"
#include "platform/SyncValues.h"

inline namespace vxdsp {

class CCTRLMenu;
class CDEPValueString;

// Cuts a loop of its input into slices and plays them in patterns. The main thread owns the patterns, in a bounce
// together with the thread that catches up (CHold). The parameters show the selected pattern, and may round its values.
// The engine gets all patterns whenever one changes, so that the song can switch between them.
class ChopshopShell final : public CPlugInShell
{
public:
    // Properties of Chopshop
    enum EProperty : long {
        // An array with a dictionary for each slice: "y", floats from 0 to 1. All slices together have 800.
        kPropInputTime = 1001, // which place of the loop is heard
        kPropRepetitions,      // 0: none, 1: seven
        kPropVolume,           // the square root of half the gain
        kPropFilter,           // always 0.5
        kPropPan,              // always 0.5
        // Sound of one loop: the address of floats, and how many there are. They are valid until it is asked for again,
        // and announced in each IdleTick.
        kPropInputSound, kPropOutputSound
    };
    enum ECommand : long { // with dictionaries of these values
        kSplit = 1000,     // "SliceValue": the place in the loop, from 0 to 1
        kMerge = 1001,     // "SliceIndex": the slice, from 1 on, that becomes part of the one before
        kSaveAs = 1003,    // "Pattern": a name
        kRename = 1005,    // "Pattern": a name
        kReplace = 1011    // "Pattern": a name that exists
    };
    enum ENews : long {
        kAskNewName = 1007, // with the present name: answer by kRename
        kAskSaveName,       // with the present name: answer by kSaveAs
        kPatternShown,      // the parameters show another pattern
        kAskReplace         // with a name that exists: answer by kReplace
    };

    ChopshopShell();
    ~ChopshopShell() override;

    long OnSetup() override;
    void ControlChange(long lIndex) override;
    void EngineChange(long lIndex, float fValue) override;
    void ControllerChange(CCTRLController*) override;
    void CtrlSetFaderPosition(long lIndex, long lPosition, EventSource eSource) override;
    void OnReset() override { m_pFX->Reset(); }
    void OnExecute(TProcessInfo* pInfo) override;
    long OnSetBypass() override;
    long OnClrBypass() override;
    void OnIdle() override;
    void OnCatchUp() override;
    void UserIdle() override;
    void OnTickleMemory() override;
    long GetNumControllers() const override { return Chopshop::kNumParams; }
    long GetNumSavedControllers() const override { return Chopshop::kNumSavedParams; }
    int DelayedParameterChangeCapacity() override { return Chopshop::kNumParams; }
    unsigned GetPeculiarities() const override { return kIsDelay; }

    CStoredSetting MakeSetting() override;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;
    void SwapSettingsData(unsigned char* pTo, unsigned char const* pFrom, long lSize) override;
    void SetValueForKey(void const* pKey, void const* pValue) override;
    void const* GetValueForKey(void const* pKey) override;
    void const* OnGetProperty(void const* pID) override;
    void const* GetPropertyInfo(void const* pID) override;
    void const* GetSyncValueInfo(void const* pID) override;
    void Notify(long lCode, void const* pData) override;

private:
    using C = CCTRLController;

    // The selected pattern
    Chopshop::Pattern& ActivePattern() { return m_aPatterns[m_iSlot]; }
    Chopshop::SliceHandler Slices() { return Chopshop::SliceHandler(ActivePattern().m_vSlices); }
    void SelectSlot(int iSlot);
    void TurnPattern(long lIndex, float fValue);
    bool TurnValue(Chopshop::Pattern& pattern, long lIndex, float fValue) const;
    double Meant(Chopshop::Pattern& pattern, long lIndex, float fValue) const;
    bool TakeFromLibrary(Chopshop::Pattern& pattern, size_t uEntry);
    void ControlChangeBySong(long lIndex, float fValue);
    void TurnBySong(long lIndex, float fValue);
    void TellSlices(int iPattern, Chopshop::Pattern& pattern);
    void ForgetTurns(int iPattern);
    void FollowSong(uint32_t uWaiting);
    bool TakeTurns(uint32_t uWaiting);
    bool TakeParameters();
    void PatternChanged();
    void ForgetLibraryPattern();
    bool Shows(long lIndex, double dValue) const;
    void Show(long lIndex, double dValue);
    void ShowPattern();
    void ShowSlices();
    void ShowLength();
    void ShowNames();
    void TellGraphs();

    // Libraries and commands
    void AddPatternParams();
    std::unique_ptr<CCTRLMenu> MakeLibraryMenu();
    void RefreshLibraryMenu(std::string const& sSelected, long lMode);
    void FindLibraryEntries();
    void ShowLibraryEntry(long lEntry);
    void ShowLibraryChoice();
    void ShowDeleteAction();
    void ShowPasteAction();
    void Command(long lIndex, int iValue);
    void DoAction(int iAction);
    void ActBySong(int iAction);
    void ChooseBySong(int iEntry);
    void ChooseFromLibrary();
    void StepLibrary(long lStep);
    void PutPattern(Chopshop::Pattern pattern);
    void StorePattern(int iPattern, Chopshop::Pattern pattern);
    void SavePattern();
    void RenamePattern(std::string const& sName);
    std::string ChosenName() const;

    KolxRef<__KolxDictionary> MakePatternSettings();
    void LoadPatterns(__KolxArray const& patterns);

    std::unique_ptr<Chopshop::ChopshopFX> m_pFX;
    Chopshop::TPatterns m_aPatterns;
    int m_iSlot = 1;
    // Loaded patterns had slices without a length; the last cleaning found some
    bool m_bRepaired = false, m_bCleaned = false;
    bool m_bProcessed = false; // whether sound was processed when an editor looked last

    CPatternLibrary m_Library;
    std::vector<Chopshop::Pattern> m_vLibrary; // its patterns, by position in the menu
    TObjectHandOver<std::vector<Chopshop::Pattern>> m_LibraryForEngine;
    std::array<TShared<int>, Chopshop::kNumPatterns> m_aiEntries{}; // the library's entry that each pattern is; 0: none
    TShared<int> m_iPlainEntry{ 0 };                                // the entry that "Recall Default" brings
    CDEPValueString* m_pDeleteName = nullptr;
    char m_aDeleteText[64];

    // Set by other threads, or by a loaded setting, for the main thread
    TShared<bool> m_bTurned{ false };
    // The song has chosen a pattern, perhaps for a moment: the parameters may still show something of it
    TShared<bool> m_bChosen{ false };
    CSongTurns m_ToEngine, m_FromEngine;     // turns: the engine makes them by itself, and ours follow
    std::vector<CSongTurns::TTurn> m_vTurns; // the audio thread's
    uint32_t m_uKnownTurns = 0;              // the engine's, as far as our patterns have them
    uint32_t m_uWaiting = 0;                 // count of m_ToEngine at the last idle call
    static constexpr int kActions = 100;
    TShared<int> m_iAction{ -1 }; // plus kActions times the number of its pattern

    CSyncValues m_Playheads{ this };
};
}
