#pragma once
#include "midi/scripts/MidiScriptsBaseShell.h"
#include "midi/scripts/javascript/JavaScriptMidiProcessor.h"
#include "platform/Worker.h"
#include <sched.h>
#include <optional>

inline namespace vxdsp {

class JavaScriptMidiEditorWrapper;

// Runs a program that its user writes, on every event.
//
// The script has a thread of its own, so neither a slow script nor the engine's garbage collector holds up the audio
// thread, which hands over a block and goes on. In live playing, the script's events therefore leave one block later
// (the longest one, if blocks differ). A render, which no clock drives, waits for the script: there its events are
// exactly in time.
class CMidiJavaScriptShell final : public CMidiScriptsBaseShell
{
public:
    CMidiJavaScriptShell();
    ~CMidiJavaScriptShell() override;

    long GetNumControllers() const override
    {
        return kFirstScriptController + long(CJavaScriptMidiProcessor::kMostParameters);
    }
    bool UseExtendedControlSelection() const override { return true; }
    int GetFaderEventDictCount() const override;
    long OnSetup() override;
    void ControlChange(long lIndex) override;
    void ProcessMidi(CMidiEventQueue& in, CMidiEventQueue& out, long lPosition, long lFrames) override;
    void OnReset() override;
    long GetProcessDelay() override { return IsOffline() ? 0 : m_lLiveDelay.Get(); }
    void OnOffline(bool) override { TellDelay(); } // a render has none
    void OnIdle() override;
    bool CloseEditor(long lIndex) override;
    EScript TakeScript(std::string const& sScript, void (*pfnConsole)(char const* pText)) override;
    TScriptError GetScriptError() override;
    CStoredSetting MakeSetting() override;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;

    // For the main thread
    std::string const& GetScript() const { return m_sScript; }
    bool UpdateFromScript(std::string sScript, bool bFromSetting);
    void OpenScriptInEditor(std::string const& sScript);
    void SetEditorString(std::optional<std::string> sText) { m_sEditorText = std::move(sText); }
    void EvaluateCommand(char const* pCommand); // at the next idle
    void CheckJSSyntax(std::string const& sScript);
    CJavaScriptMidiProcessor* Script() const { return static_cast<CJavaScriptMidiProcessor*>(m_pProcessor.get()); }

private:
    enum EParam : int { kGlobalHeading = 1, kScriptEditing, kScriptHeading = 19 };

    void RunBlock(); // the script's thread
    void TakeSent(CMidiEventQueue& out, long lLater);
    void ChooseDelay(CMidiEventQueue& out, long lFrames);
    void TellDelay();
    bool IsAsLoaded(CCTRLController const& controller) const; // nobody has turned it since the setting was loaded
    void DeleteControllers();
    void UpdateControllers(bool bFromSetting);
    struct TChanges
    {
        bool m_bChanged = false, m_bRearranged = false, m_bDeleted = false, m_bAffected = false, m_bReduced = false;
    };
    void CompareWithBefore(long lID, bool bFromSetting, TChanges& changes);
    void TellChanges(TChanges const& changes, bool bFromSetting);
    void RestoreValues();
    void ClearSpareTargets();
    void TellLostAutomation();
    void RebuildForScript();
    void ReadLoadedValues(CStoredSetting const& setting);
    void TellHost(long lID, TAutoCallbackHint eHint) { AutomationCallback(lID, eHint, -1, kSourceLibrary); }
    void DropAutomation(long lID)
    {
        TellHost(lID, kHintDropAutomation);
        TellHost(lID, kHintReadAutomation);
    }

    struct TOldParameter
    {
        long m_lMaxPosition, m_lPosition;
        float m_fLow, m_fHigh; // values at both ends
        long m_lID;
        bool m_bAutomatable;
        bool m_bAsLoaded;
        KolxRef<__KolxDictionary const> m_pKnob; // which a target has learned
        bool HasRangeOf(CCTRLController const& controller) const;
    };
    static TOldParameter Remember(CCTRLController const& controller);
    using TKey = std::pair<std::string, int>;      // a name, and how many parameters before it have the same
    std::map<long, TKey> m_Keys;                   // of the parameters that there are
    std::map<long, TKey> m_KeysBefore;             // of the last script that could be evaluated
    std::map<TKey, TOldParameter> m_OldParameters; // holds at least those of m_KeysBefore
    std::map<TKey, TOldParameter> m_Awaited;       // old ones that the script may make again
    bool m_bKeepsOld = false;                      // a script was run that may make the old parameters again
    bool m_bLastEvaluation = true;
    double m_dNextRebuild = 0.0; // not before this time
    int m_iRebuilds = 0;         // since the script was run
    int m_iMissedIdles = 0;      // in a row, because the script was at work

    std::string m_sScript = "// add JavaScript code here";
    std::optional<std::string> m_sEditorText, m_sCommand;
    KolxRef<JavaScriptMidiEditorWrapper> m_pEditor;
    VXRealtimeLogger* m_pLogger = nullptr;
    bool m_bEditorOpen = false;

    // Between the audio thread and the script's: a block, its events, and what the script made of them
    TBlock m_Block;
    CMidiEventQueue m_In{ 256 }, m_Sent{ 256 };
    Semaphore m_Done{ 0 };
    TShared<bool> m_bAnswered{ false };
    TShared<long> m_lLiveDelay{ 0 }; // m_lDelay as hosts know it: a render doesn't change it
    long m_lToldDelay = 0;           // used by the main thread only
    // Used by the audio thread only
    bool m_bAtWork = false;
    bool m_bForget = false; // there was a reset: what the script makes of its present block is dropped
    long m_lDelay = 0;      // frames
    int m_iShorter = 0;     // how many blocks in a row were shorter than the delay
    // The audio thread's priority, on its way to the script's thread
    bool m_bPriorityKnown = false;
    int m_iPolicy = SCHED_OTHER;
    sched_param m_Priority = {};
    std::unique_ptr<CWorker> m_pWorker; // last: it uses all the others
};
}
