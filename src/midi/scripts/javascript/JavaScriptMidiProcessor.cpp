/*
 * Runs a script over MIDI events and reports to the console what it prints and throws. The
 * constructor evaluates the class file, the prelude and the script, keeps the functions that are
 * called often, and then calls Initialize. For a block, BeginBlock grants the processor time
 * before HandleMIDI, ParameterChanged and ProcessMIDI use it, while Idle and EvaluateCommand grant
 * their own. When the engine has stopped a script, ReportStop releases its functions, and
 * HandleMIDI sends events on unchanged. Traces wait in m_Traces until Idle prints them.
 */
#include "midi/scripts/javascript/JavaScriptMidiProcessor.h"
#include "framework/BundleTools.h"
#include "midi/scripts/javascript/ScriptClasses.h"
#include "midi/scripts/javascript/ScriptFunctions.h"
#include "platform/Collections.h"
#include "platform/FileTools.h"
#include "platform/RealtimeLogger.h"
#include <algorithm>
#include <cmath>
#include <cstdio>

inline namespace vxdsp {

// Seconds of processor time. The audio thread doesn't wait for a script, so a script may take much longer for a block
// than the block lasts.
static constexpr double kBlockTime = 0.1, kMainTime = 1.0, kLoadTime = 1.0;

// Gives an empty text if the bundle doesn't have the file.
static std::string ClassFile()
{
    CFileRef file;
    std::string sText;
    if (SetFileRefToDataFileInBundle(file, "MIDIClass", "js", nullptr))
        ReadFileContent(file.GetPath(), sText);
    return sText;
}

CJavaScriptMidiProcessor::CJavaScriptMidiProcessor(std::string const& sScript, VXRealtimeLogger* pLogger)
    : m_pLogger(pLogger), m_Engine(kGlobalFunctions, this)
{
    m_Engine.Allow(kLoadTime);
    ConsoleOutput("\n\n***Creating a new MIDI engine with script***\n\n");
    // The constructors come before the class file and the prelude, and these before the script, so
    // that the later ones can use what the earlier ones define.
    ScriptClasses::AddConstructors(m_Engine.Context());
    Read(ClassFile(), nullptr);
    Read(kScriptPrelude, nullptr);

    // Takes an old mark away before the script runs. If it throws with a line, LogJSException sets
    // a new one.
    SetErrorLine(0.0);
    ConsoleOutput("Evaluating MIDI-processing script...\n");
    JSValueRef exception = nullptr;
    m_bEvaluated = m_Engine.Evaluate(sScript, m_Engine.Global(), &exception);
    ConsoleOutput(m_bEvaluated ? "Script evaluated successfully!\n" : "Script failed to evaluate:\n");
    if (!m_bEvaluated)
        LogJSException(exception);

    // The position of a name is its index in m_aFunctions, so the order has to match the constants
    // used there.
    static constexpr char const* kNames[] = { "HandleMIDI", "ProcessMIDI", "ParameterChanged" };
    // The garbage collector doesn't look into m_aFunctions, so each function is protected until
    // ReleaseFunctions. They are looked up once here, and a script that later assigns another
    // function to the name doesn't change which one is called.
    for (int i = 0; i < kNumFunctions; ++i)
        if ((m_aFunctions[i] = FindFunction(kNames[i])))
            JSValueProtect(m_Engine.Context(), m_aFunctions[i]);
    // Read when the script's top level has run but before Initialize, so values that Initialize
    // assigns come too late for this.
    m_bNeedsTimingInfo = IsTrue("NeedsTimingInfo");
    m_bResetParameterDefaults = IsTrue("ResetParameterDefaults");
    CountParameters();
    CallOptional("Initialize");
    ReadParameters();

    // The first call takes much longer than all others
    m_Engine.Allow(kLoadTime);
    // An empty event takes the slow first call here instead of in a block. The flag is set just
    // around that call, and what the script throws in it isn't logged.
    m_bPriming = true;
    if (m_aFunctions[kHandleMIDI]) {
        const JSValueRef event =
            ScriptClasses::MakeEvent(m_Engine.Context(), ScriptClasses::kEvent, CMidiProcessorEvent());
        m_Engine.Call(m_aFunctions[kHandleMIDI], 1, &event, &exception);
    }
    m_bPriming = false;
    // Evaluating the script doesn't report a stop by itself, so one that happened while loading is
    // reported here at the latest.
    if (m_Engine.WhyStopped())
        ReportStop();
}

void CJavaScriptMidiProcessor::ReleaseFunctions()
{
    // The entry is set to null before the function is unprotected, so a second call can't
    // unprotect it twice.
    for (JSObjectRef& function : m_aFunctions)
        if (const JSObjectRef old = std::exchange(function, nullptr))
            JSValueUnprotect(m_Engine.Context(), old);
}

// Looking things up

JSObjectRef CJavaScriptMidiProcessor::FindFunction(char const* pName) const
{
    const CScriptText name(pName);
    const JSContextRef c = m_Engine.Context();
    if (!JSObjectHasProperty(c, m_Engine.Global(), name))
        return nullptr;
    const JSValueRef value = JSObjectGetProperty(c, m_Engine.Global(), name, nullptr);
    // A number or a text under this name gives null, just like a missing one.
    return value && JSValueIsObject(c, value) ? JSValueToObject(c, value, nullptr) : nullptr;
}

bool CJavaScriptMidiProcessor::IsTrue(char const* pName) const
{
    const JSContextRef c = m_Engine.Context();
    const JSValueRef value = JSObjectGetProperty(c, m_Engine.Global(), CScriptText(pName), nullptr);
    // Only the boolean true counts, so a script that assigns 1 or "true" gets false.
    return value && JSValueIsBoolean(c, value) && JSValueToBoolean(c, value);
}

JSValueRef CJavaScriptMidiProcessor::Read(std::string const& sExpression, JSObjectRef self)
{
    JSValueRef exception = nullptr;
    const JSValueRef result = m_Engine.Evaluate(sExpression, self, &exception);
    if (exception)
        LogJSException(exception);
    return result;
}

int CJavaScriptMidiProcessor::GetKeyForParaName(std::string const& sName) const
{
    const auto it = m_ParaNames.find(sName);
    // The map may still hold keys beyond the present number of parameters. With 4 parameters, key
    // 5 gives -1, and the cast makes a negative key too large as well.
    return it != m_ParaNames.end() && (unsigned long)it->second < m_uParameters ? it->second : -1;
}

// Calls

bool CJavaScriptMidiProcessor::Call(char const* pName, JSObjectRef function, size_t uArguments,
                                    JSValueRef const* pArguments)
{
    JSValueRef exception = nullptr;
    m_Engine.Call(function, uArguments, pArguments, &exception);
    // Asked before the exception, so that a script that was stopped is reported as stopped and not
    // as one that threw. The result is false in both cases.
    if (m_Engine.WhyStopped()) {
        ReportStop();
        return false;
    }
    if (exception)
        ReportException(pName, exception);
    return !exception;
}

// Looks the name up at each call, so a function that was made later, by a command for example, is
// found too.
void CJavaScriptMidiProcessor::CallOptional(char const* pName)
{
    if (!m_Engine.WhyStopped())
        if (const JSObjectRef function = FindFunction(pName))
            Call(pName, function, 0, nullptr);
}

// The calls of a block don't ask for time themselves, so they share what is granted here.
void CJavaScriptMidiProcessor::BeginBlock() { m_Engine.Allow(kBlockTime); }

void CJavaScriptMidiProcessor::HandleMIDI(CMidiProcessorEvent const& event)
{
    const JSObjectRef function = m_aFunctions[kHandleMIDI];
    // Without a function to change them, events go straight through.
    if (!function || m_Engine.WhyStopped()) {
        Send(event);
        return;
    }
    if (event.m_pOriginal) // the script gets null, which it can't send
        Send(event);
    const ScriptClasses::EClass eClass = ScriptClasses::ClassOf(event);
    const JSContextRef c = m_Engine.Context();
    // kNumClasses stands for an event that fits none of the script's classes.
    const JSValueRef argument =
        eClass == ScriptClasses::kNumClasses ? JSValueMakeNull(c) : ScriptClasses::MakeEvent(c, eClass, event);
    const bool bPasses = Call("HandleMIDI", function, 1, &argument);
    // Each flag stays set once it is, so both can be true: one after a note-on call that returned
    // normally, the other after one that threw or was stopped.
    if (eClass == ScriptClasses::kNoteOn)
        (bPasses ? m_bNotesPass : m_bNotesFail) = true;
}

void CJavaScriptMidiProcessor::ProcessMIDI(long, long)
{
    if (WantsEveryBlock() && !Call("ProcessMIDI", m_aFunctions[kProcessMIDI], 0, nullptr))
        m_bProcessMIDIDisabled = true; // it would throw in every block
}

void CJavaScriptMidiProcessor::ParameterChanged(long lParameter, float fValue)
{
    if (!m_aFunctions[kParameterChanged] || m_Engine.WhyStopped())
        return;
    const JSContextRef c = m_Engine.Context();
    const JSValueRef aArguments[] = { JSValueMakeNumber(c, double(lParameter)), JSValueMakeNumber(c, fValue) };
    Call("ParameterChanged", m_aFunctions[kParameterChanged], 2, aArguments);
}

void CJavaScriptMidiProcessor::HearLoaded()
{
    // A snapshot of the values as loaded. CallParameterChanged compares it with the values of its
    // own time to find those turned since.
    m_Loaded.m_vfToHear.resize(std::min(m_uParameters, kMostParameters));
    for (size_t i = 0; i < m_Loaded.m_vfToHear.size(); ++i)
        m_Loaded.m_vfToHear[i] = GetParameterValue(long(i));
}

// Which parameters exist may depend on the values of others. If such a value was turned before the script has heard the
// loaded ones, the script hears those first. Only then is it known to which parameters the loaded values belong.
void CJavaScriptMidiProcessor::CallParameterChanged()
{
    // Taking the snapshot empties it, so later calls find nothing to compare and just do the usual
    // work at the end.
    const std::vector<float> vfLoaded = std::exchange(m_Loaded.m_vfToHear, {});
    std::vector<std::pair<long, float>> vTurned;
    for (size_t i = 0; i < std::min(vfLoaded.size(), m_vParameters.size()); ++i)
        if (const float f = GetParameterValue(long(i));
            f != vfLoaded[i] && m_vParameters[i].m_iType != TMidiProcessorParameterInfo::kMomentary) {
            // The loaded value is put back for now and the turned one kept aside. If parameter 1
            // was loaded as 5 and turned to 7, the first call below tells the script 5, and the
            // one at the end tells it 7.
            vTurned.push_back({ long(i), f });
            CacheParameterValue(long(i), vfLoaded[i]);
        }
    if (!vTurned.empty()) {
        CMidiProcessor::CallParameterChanged();
        // Compared as double, so a huge length is cut to kMostParameters before it becomes an
        // index. If the length is NaN, std::min returns it and the loop doesn't run.
        const double dCount = NumberOf(m_Engine.Context(), Read("PluginParameters.length", nullptr));
        for (unsigned long i = 0; double(i) < std::min(dCount, double(kMostParameters)); ++i)
            m_Loaded.m_vNames.push_back(
                TextOf(m_Engine.Context(), Read("PluginParameters[" + std::to_string(i) + "].name", nullptr)));
        for (auto [lParameter, fValue] : vTurned)
            if (GetParameterValue(lParameter) == vfLoaded[size_t(lParameter)]) // else it was turned again
                CacheParameterValue(lParameter, fValue);
    }
    CMidiProcessor::CallParameterChanged();
}

float const* CJavaScriptMidiProcessor::TLoaded::Find(long lParameter, std::string const& sName) const
{
    const auto it = m_Values.find(lParameter);
    // A loaded value belongs to an index and, once names are known, to a name. If parameter 2 was
    // "Rate" then and is "Depth" now, its value isn't used. An index without a known name is
    // accepted as it is.
    const bool bOther = size_t(lParameter) < m_vNames.size() && m_vNames[size_t(lParameter)] != sName;
    return it == m_Values.end() || bOther ? nullptr : &it->second;
}

void CJavaScriptMidiProcessor::Idle()
{
    m_Engine.Allow(kMainTime);
    for (std::string const& sText : m_Traces)
        ConsoleOutput(sText);
    m_Traces.clear();
    // Cleared before the script runs, so that a Trace in its Idle function can ask for another
    // round.
    m_bWantsIdle = false;
    CallOptional("Idle");
    // Looked up again after the call, as the function may have removed itself or the script may
    // have been stopped.
    if (FindFunction("Idle") && !m_Engine.WhyStopped())
        m_bWantsIdle = true;
}

// This just stops the engine. Call finds the reason when the running call returns, and ReportStop
// shows this text.
void CJavaScriptMidiProcessor::Flooded() { m_Engine.Stop("it sends too many events"); }

// The console

void CJavaScriptMidiProcessor::ConsoleOutput(std::string const& sText)
{
    constexpr size_t kRecord = 1024;
    // Text that isn't valid UTF-8 is dropped without a message.
    if (!m_bConsole || !IsValidUTF8(sText))
        return;
    // A record has to hold the closing 0 too, so 1023 bytes fit, and from 1024 on the error
    // message goes out instead of the text.
    const std::string_view s =
        sText.size() < kRecord ? std::string_view(sText) : "Error: Trace() failed.  Try a shorter string.\n";
    char acRecord[kRecord];
    acRecord[s.copy(acRecord, kRecord - 1)] = 0;
    VXRealtimeLogBytes(m_pLogger, acRecord, kRecord);
}

void CJavaScriptMidiProcessor::Trace(std::string sText)
{
    constexpr size_t kMostTraces = 24;
    // Between two calls of Idle 24 texts are kept, and further ones are dropped.
    if (m_Traces.size() < kMostTraces)
        m_Traces.push_back(std::move(sText));
    m_bWantsIdle = true;
}

void CJavaScriptMidiProcessor::SetErrorLine(double dLine)
{
    // The limit keeps the conversion to long in range. Infinity and NaN become 0, which stands for
    // no line.
    m_lErrorLine = std::isfinite(dLine) ? long(std::min(std::abs(dLine), 1e9)) : 0;
    m_bNewErrorLine = true;
    m_bWantsIdle = true;
}
// Asking takes the flag back, so each change is reported once.
bool CJavaScriptMidiProcessor::ErrorLineNeedsUpdate() { return std::exchange(m_bNewErrorLine, false); }

static JSValueRef PropertyOf(JSContextRef c, JSObjectRef object, char const* pName)
{
    const CScriptText name(pName);
    // A null object is allowed and gives null, so callers can pass on what they got for an
    // exception that isn't an object.
    return object && JSObjectHasProperty(c, object, name) ? JSObjectGetProperty(c, object, name, nullptr) : nullptr;
}

static std::string NumberText(double d)
{
    char acText[32];
    std::snprintf(acText, sizeof acText, "%.15g", d);
    return acText;
}

// The line where it was thrown; 0: unknown
static double LineOf(JSContextRef c, JSValueRef exception)
{
    const JSValueRef line = exception && JSValueIsObject(c, exception)
                                ? PropertyOf(c, JSValueToObject(c, exception, nullptr), "line")
                                : nullptr;
    return line ? NumberOf(c, line) : 0.0;
}

void CJavaScriptMidiProcessor::ReportException(char const* pFunction, JSValueRef exception)
{
    if (m_sError.empty()) {
        const double dLine = LineOf(m_Engine.Context(), exception);
        m_sError = (dLine > 0.0 ? "line " + NumberText(dLine) + ": " : "") + TextOf(m_Engine.Context(), exception);
    }
    if (!m_bLogsErrors)
        return;
    ConsoleOutput("Exception calling " + std::string(pFunction) + "() function:\n");
    LogJSException(exception);
}

// What a script throws without a line (a text, say) isn't logged
void CJavaScriptMidiProcessor::LogJSException(JSValueRef exception)
{
    const JSContextRef c = m_Engine.Context();
    const JSObjectRef object =
        exception && JSValueIsObject(c, exception) ? JSValueToObject(c, exception, nullptr) : nullptr;
    const JSValueRef line = PropertyOf(c, object, "line");
    if (!line)
        return;
    const double dLine = NumberOf(c, line);
    ConsoleOutput("[JS Exception] " + TextOf(c, exception) + " line:" + NumberText(dLine) + "\n");
    // The mark follows the latest logged exception, while m_sError keeps the first.
    SetErrorLine(dLine);
    if (const JSValueRef stack = PropertyOf(c, object, "stack")) // for the command "stack"
        JSObjectSetProperty(c, m_Engine.Global(), CScriptText("stack"), stack, kJSPropertyAttributeNone, nullptr);
}

void CJavaScriptMidiProcessor::ReportStop()
{
    // Several callers can find the same stop, but only the first gets past this line.
    if (std::exchange(m_bStopReported, true))
        return;
    m_bGaveUp = true;
    // Replaces an earlier exception text, because the stop is what ended the script.
    m_sError = m_Engine.WhyStopped();
    if (m_bLogsErrors)
        ConsoleOutput("Script stopped: " + std::string(m_Engine.WhyStopped()) + ". Events pass unchanged now.\n");
    if (m_Engine.StoppedLine() > 0)
        SetErrorLine(double(m_Engine.StoppedLine()));
    // Unprotecting needs the context, and the reason and the line are read from the engine, so
    // clearing it comes last.
    ReleaseFunctions();
    m_Engine.Clear();
}

void CJavaScriptMidiProcessor::EvaluateCommand(std::string const& sCommand)
{
    m_Engine.Allow(kMainTime);
    const JSValueRef result = Read(sCommand, m_Engine.Global());
    if (m_Engine.WhyStopped())
        ReportStop();
    m_bWantsIdle = true; // it may have made an Idle function
    // Null means that it threw, which Read has already logged. A command without a value, such as
    // an assignment with var, prints nothing.
    if (!result || JSValueIsUndefined(m_Engine.Context(), result))
        return;
    if (const std::string sText = TextOf(m_Engine.Context(), result); !sText.empty())
        ConsoleOutput(sText + "\n");
}

void CJavaScriptMidiProcessor::CheckJSSyntax(std::string const& sScript)
{
    const JSContextRef c = m_Engine.Context();
    JSValueRef exception = nullptr;
    // This only parses the script and runs none of it. Counting starts at 1, like the lines of the
    // editor, and a script without errors takes the mark away.
    if (JSCheckScriptSyntax(c, CScriptText(sScript), nullptr, 1, &exception))
        SetErrorLine(0.0);
    else
        SetErrorLine(LineOf(c, exception));
}
}
