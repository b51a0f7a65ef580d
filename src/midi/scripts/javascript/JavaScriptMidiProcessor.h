#pragma once
#include "midi/scripts/MidiProcessor.h"
#include "midi/scripts/javascript/ScriptEngine.h"
#include <deque>
#include <map>

inline namespace vxdsp {

class VXRealtimeLogger;

// Runs a user's script. Each text gets a processor of its own, which lives until the text is replaced. A script that
// takes too long, too much memory or sends without end is stopped; from then on events pass.
class CJavaScriptMidiProcessor final : public CMidiProcessor
{
public:
    CJavaScriptMidiProcessor(std::string const& sScript, VXRealtimeLogger* pLogger); // the main thread; runs the text
    ~CJavaScriptMidiProcessor() override { ReleaseFunctions(); }

    static constexpr unsigned long kMostParameters = 1000;
    unsigned long GetNumParameters() override { return m_uParameters; }
    void Reset() override { CallOptional("Reset"); }
    void Idle() override;
    void ParameterChanged(long lParameter, float fValue) override;
    void CallParameterChanged() override;
    bool ResetParameterDefaults() override { return m_bResetParameterDefaults; }
    bool NeedsMusicalContext() override { return m_bNeedsTimingInfo; }
    void HandleMIDI(CMidiProcessorEvent const& event) override;
    void ProcessMIDI(long lPosition, long lFrames) override;
    bool WantsEveryBlock() const override { return m_aFunctions[kProcessMIDI] && !m_bProcessMIDIDisabled; }
    std::unique_ptr<TMidiProcessorParameterInfo> CreateParameterInfo(long lParameter) override;
    void ReadParameters(); // asks the script anew, which takes a while
    void Flooded() override;

    void BeginBlock();                              // starts to count the time that the script may take for a block
    bool WantsIdle() const { return m_bWantsIdle; } // any thread
    bool LastEvaluationSuccessful() const { return m_bEvaluated; }
    void SetPlaying(bool bPlaying) { m_bPlaying = bPlaying; }

    // Names by which scripts find parameters. If two are equal, the lower parameter counts.
    void ClearParaNames() { m_ParaNames.clear(); }
    void RegisterParaNameForKey(int iParameter, std::string const& sName) { m_ParaNames.emplace(sName, iParameter); }
    int GetKeyForParaName(std::string const& sName) const; // -1: none

    // Values of the loaded setting, by parameter. They are kept as long as the script may make parameters for them.
    struct TLoaded
    {
        std::map<long, float> m_Values;
        std::vector<float> m_vfToHear; // values of all parameters after loading, until the script has heard them
        // Names of the parameters that the script made for these values; only if one was turned before it had heard
        // them
        std::vector<std::string> m_vNames;
        float const* Find(long lParameter, std::string const& sName) const; // null: there is no value for it
    } m_Loaded;
    // The script will hear the loaded values first, even if parameters are turned before the next block
    void HearLoaded();

    // False: ConsoleOutput prints nothing
    void SetConsoleEnabled(bool bEnabled) { m_bConsole = bEnabled; }
    void ConsoleOutput(std::string const& sText);
    void EvaluateCommand(std::string const& sCommand);
    void CheckJSSyntax(std::string const& sScript); // sets the error line
    bool ErrorLineNeedsUpdate();                    // it was set since the last call
    long ErrorLine() const { return m_lErrorLine; } // 0: none

    // Errors that the script's functions throw are logged, or only kept for Error()
    void SetErrorsLogged(bool bLogged) { m_bLogsErrors = bLogged; }
    std::string const& Error() const { return m_sError; } // the first one, or why the script was stopped
    bool HasFailed() const { return m_bStopReported || m_bProcessMIDIDisabled || (m_bNotesFail && !m_bNotesPass); }

private:
    friend struct TScriptCalls; // the functions that scripts call
    enum EFunction { kHandleMIDI, kProcessMIDI, kParameterChanged, kNumFunctions };

    JSObjectRef FindFunction(char const* pName) const; // null: the script has none
    void CallOptional(char const* pName);
    bool Call(char const* pName, JSObjectRef function, size_t uArguments, JSValueRef const* pArguments);
    void LogJSException(JSValueRef exception);
    void ReportException(char const* pFunction, JSValueRef exception);
    void ReportStop(); // once, and when nothing of the script is running
    void ReleaseFunctions();
    void SetErrorLine(double dLine);
    void CountParameters();
    TMidiProcessorParameterInfo DescribeParameter(unsigned long uParameter);
    bool IsTrue(char const* pName) const;
    JSValueRef Read(std::string const& sExpression, JSObjectRef self); // null when it throws
    void Trace(std::string sText);

    VXRealtimeLogger* const m_pLogger;
    CScriptEngine m_Engine;
    JSObjectRef m_aFunctions[kNumFunctions] = {}; // as they were after the evaluation
    unsigned long m_uParameters = 0;
    std::vector<TMidiProcessorParameterInfo> m_vParameters; // up to kMostParameters
    std::map<std::string, int> m_ParaNames;
    std::deque<std::string> m_Traces; // until the next Idle
    long m_lErrorLine = 0;
    bool m_bNewErrorLine = false;
    std::string m_sError;
    bool m_bLogsErrors = true, m_bNotesFail = false, m_bNotesPass = false;
    bool m_bPriming = false, m_bPlaying = true, m_bProcessMIDIDisabled = false, m_bEvaluated = true;
    bool m_bNeedsTimingInfo = false, m_bResetParameterDefaults = false, m_bStopReported = false;
    TShared<bool> m_bConsole{ true }, m_bWantsIdle{ true };
};
}
