#pragma once
#include "framework/PatternLibrary.h"
#include "midi/HeldNotes.h"
#include "midi/MidiPlugInShell.h"
#include "midi/arpeggiator/ArpGrooves.h"
#include "midi/arpeggiator/ArpeggiatorParameters.h"
#include "midi/arpeggiator/ArpeggiatorRules.h"
#include "midi/arpeggiator/MidiArpNoteCollector.h"
#include "midi/arpeggiator/MidiArpNotePlayer.h"
#include "midi/arpeggiator/MidiArpNoteSorter.h"
#include "params/DEPMIDICtrlLearn.h"
#include "platform/HandOver.h"

inline namespace vxdsp {

class CDEPValueString;

// Plays held chords as sequences of notes
class CMidiArpeggiatorShell final : public CMidiPlugInShell
{
public:
    using enum Arpeggiator::EArpeggiatorParam;

    // Properties of Arpeggiator
    enum EProperty : long {
        // "Version", 1; "ActiveSteps", how many are played; "Steps", an array with "Type" ("Note", "Rest" or "Chord"),
        // "Length", 1: a whole step, and "Velocity" from 1 to 127 each. Can be set while "Grid Control" is on.
        kPropPattern = 1000,
        kPropRemoteKeys,  // an array of 24: what each key of the remote range does, an ERemoteKey; can be set
        kPropPatternName, // set to the name that kNewsPatternName asks for: saves the pattern
        // A cycle of notes to be dragged into the song; null: none. "Samplerate"; "Tempo"; "Regionlength" in frames;
        // "Events", an array with "Pos" and "Length" in frames, and the bytes of the note-on from "MB0" to "MB3" each.
        // Never announced.
        kPropArpeggioRegion,
        kPropHasArpeggio,     // whether there is one
        kPropCollectedRegion, // the same of the notes as they were entered
        kPropHasCollected,
        kPropPitches,  // a __KolxSet of the keys that it plays
        kPropKeyRanges // set to an array of four keys: first and last of the arpeggio's range, and of the remote range
    };
    enum ENews : long {
        kNewsStep = 1000, // the step that plays, from 0 on; -1: none
        kNewsPatternName, // with a proposal: answer by kPropPatternName
        kNewsPlaybackStarted,
        kNewsVelocity // of the step that plays, from 0 to 1; -1: none
    };

    CMidiArpeggiatorShell();

    long GetNumControllers() const override { return kNumArpeggiatorParams; }
    long GetNumSavedControllers() const override { return kNumSavedParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kRate, kNoteOrder }; }
    bool SupportsEditorViewControllers() override { return true; }
    long OnSetup() override;
    void OnCatchUp() override { DoTasks(); }
    void OnIdle() override;
    void UserIdle() override;
    void const* OnGetProperty(void const* pID) override;
    void const* GetPropertyInfo(void const* pID) override;
    void SetProperty(void const* pID, void const* pValue) override;
    using CMidiPlugInShell::OnSetSettings;
    CStoredSetting MakeSetting() override;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;

    using CMidiPlugInShell::CtrlSetFaderPosition;
    void CtrlSetFaderPosition(long lIndex, long lPosition, EventSource eSource) override;
    void ControlChange(long lIndex) override;
    void ControllerChange(CCTRLController*) override;
    void OnReset() override;
    void ProcessMidi(CMidiEventQueue& in, CMidiEventQueue& out, long lPosition, long lFrames) override;

private:
    using TPlayer = CMidiArpNotePlayerBase;
    // What a key of the remote range does, as settings store it
    enum ERemoteKey : int {
        kNoFunction = -1, kRemoteRest, kRemoteTie, kRemoteChord, kRemoteDeleteLast, kRemoteClear, kRemotePlay,
        kRemoteStop, kRemoteLatch, kRemoteUnlatch, kRemoteOrder, kRemoteOctaves = 15, kRemoteVariation = 19,
        kRemoteCapture = 23, kNumRemoteKeys
    };
    struct TKey : THeldNote
    {
        int m_iRemote = kNoFunction;
        bool m_bCollected = false, m_bSent = false; // where its beginning went, its end goes too
    };

    // What the audio thread tells the main one
    struct TState
    {
        TArpNotes m_Collected;
        TArpOrder m_Order, m_Heard; // a new order is heard with the next hand
        unsigned m_uOrdersTaken = 0;
        int m_iTranspose = 0;
    };
    struct TNextOrder
    {
        TArpOrder m_Order;
        unsigned m_uNumber = 0;
    };
    // A second arpeggiator for the main thread, with the notes of the one that plays
    struct TStudy
    {
        TArpNotes m_Notes;
        CMidiArpNoteSorter m_Sorter;
        CMidiArpNotePlayerOffline m_Player;
    };
    enum ETask : unsigned {
        kNoTask = 0, kTaskCapture = 1, kTaskChoose = 2, kTaskSave = 4, kTaskDelete = 8, kTaskRecall = 16,
        kKeepGrid = 32, kKeepLength = 64 // no tasks: grid or length were set since, and stay
    };

    void AddMenus();
    void AddRules();
    CMidiArpNoteSorter::TSettings SorterSettings() const;
    TPlayer::TSettings PlayerSettings() const;

    // The main thread: patterns
    void AddPatternMenus();
    std::unique_ptr<CCTRLController> MakePatternMenu();
    void Request(unsigned uTask); // any thread
    void PlayChosenPattern();     // other threads
    void DoTasks();
    void ChoosePattern(unsigned uTasks);
    void CapturePattern(unsigned uTasks);
    void AskForPatternName();
    void StoreUserPattern(std::string const& sName, __KolxDictionary const* pGroove); // null deletes it
    void SetUserGroove(TArpGroove groove, std::string sUUID);
    void SetUserGroove(__KolxDictionary const* pGroove); // null: the default
    void ActivateGroove(__KolxDictionary const* pGroove, unsigned uTasks = kNoTask);
    void ShowGrid(int iSteps, unsigned uTasks);
    void KeepGroove(KolxRef<__KolxDictionary const> pGroove); // "Custom" brings it back
    void ChooseCustomPattern();
    void ShowPatternChoice();
    void TellPattern();
    std::string ChosenPatternName() const;
    float FindPattern(__KolxDictionary const* pGroove) const;

    // The main thread: what the editor asks for
    TState State();
    TArpGroove LiveGroove();
    TArpOrder CustomNoteOrder();
    std::unique_ptr<TStudy> MakeStudy();
    KolxRef<__KolxDictionary> MakePatternDict();
    KolxRef<__KolxDictionary> MakeRegion(bool bCollected);
    KolxRef<__KolxSet> MakePitches();
    void SetPattern(__KolxDictionary const* pGroove);
    void SetRemoteKeys(__KolxArray const* pKeys);
    void SetKeyRanges(__KolxArray const* pRanges);
    int NoteOfRemoteKey(int iFunction) const; // -1: there is no such key

    // The audio thread
    bool IsRunning() { return IsProcessing() || (m_bLiveContext && m_pLatchRemote->IsLatched()); }
    void FollowTransport(long lPosition, long lFrames);
    void SwitchPlayback(bool bOn);
    bool IsActive() const { return m_bRunning && m_bPlayback; }
    bool TakesNotes() const { return m_bRunning && (m_bPlayback || CtrlValue(kSilentCapture) != 0.0f); }
    void TakeButtons();
    void UpdateEngine(long lTime, CMidiEventQueue& out);
    void PlayNotes(long lPosition, long lFrames, CMidiEventQueue& out);
    void ShowStep();
    void HandleNoteOn(TEvent const& event, CMidiEventQueue& out);
    void HandleNoteOff(TEvent event, CMidiEventQueue& out);
    void HandlePanic(TEvent const& event, CMidiEventQueue& out);
    void LetGo(TKey const& key, TEvent const& end);
    bool HandleController(TEvent const& event); // true: it was meant for the arpeggiator
    int FindRemoteKey(int iKey) const;          // its place in the remote range, or -1
    void HandleRemoteKey(TKey const& key, bool bOn);
    void TakeValuesNow() // values that an event has changed count from the event on, not from the next block on
    {
        if (!SettingOperation())
            ControllerChange(nullptr);
    }

    CDEPMIDICtrlLearn* m_pMIDICtrlLearn = nullptr;
    CDEPLatchRemote* m_pLatchRemote = nullptr;
    CDEPValueString* m_pValueString = nullptr;

    // The main thread's; in a bounce, the thread that renders does tasks, too (CHold)
    CPatternLibrary m_Library;
    TArpGroove m_vUserGroove = TArpGroove(1);
    std::string m_sUserGrooveUUID, m_sSourceGrooveName, m_sNameToSave;
    KolxRef<__KolxDictionary const> m_pCurrentGroove, m_pGrooveToSave;
    char m_szDeleteEntryText[64];
    TArpOrder m_OrderSet;
    unsigned m_uOrdersSet = 0;
    int m_iStepsTold = 0, m_iStartsTold = 0;
    bool m_bArpeggioAvailable = false, m_bCollectedNotesAvailable = false;

    // Between the threads
    TShared<unsigned> m_uTasks{ 0 };
    TShared<float> m_fLengthBefore{ 1.0f }; // before the first task
    TShared<bool> m_bStateChanged{ false }; // what the editor shows
    THandOver<TArpSteps> m_NextGrid;
    THandOver<TArpPattern> m_OwnPattern; // brought back by "Custom"
    THandOver<TNextOrder> m_NextOrder;
    THandOver<TState> m_State;
    TShared<bool> m_bResumeSet{ false }, m_bResumes{ false }; // in the loaded setting, the transport had started it
    TShared<int> m_iStepsPlayed{ 0 }, m_iStarts{ 0 }, m_iShownStep{ -1 }, m_iShownVelocity{ -1 };

    // The audio thread's
    CMidiArpNoteCollector m_Collector;
    CMidiArpNoteSorter m_Sorter;
    std::unique_ptr<CMidiArpNotePlayer> m_pPlayer;
    CHeldNotes<TKey> m_Keys;
    long m_lHand = 0; // time of its first key
    bool m_bPlayback = true, m_bRunning = true, m_bProcessing = true, m_bTransportWasPlaying = false;
    TShared<bool> m_bPlaybackByTransport{ false };
    bool m_bGrid = false, m_bRhythmChanged = true, m_bLockOrder = false, m_bLockChanged = false;
    TArpSteps m_GridGroove;
    TArpOrder m_Order;
    unsigned m_uOrdersTaken = 0;

    // Buttons that were pressed, and not yet taken by the audio thread
    TShared<int> m_iTies{ 0 }, m_iRests{ 0 }, m_iChords{ 0 }, m_iDeletes{ 0 };
    TShared<bool> m_bClearRequest{ false };
    std::array<TShared<int>, kNumRemoteKeys> m_aiRemoteKeyIDs; // an ERemoteKey for each key of the remote range
};
}
