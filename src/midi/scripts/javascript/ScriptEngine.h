#pragma once
#include <JavaScriptCore/JavaScript.h>
#include <string>

inline namespace vxdsp {

// A string of the engine's
class CScriptText
{
public:
    CScriptText(char const* pText) : m_p(JSStringCreateWithUTF8CString(pText)) {}
    CScriptText(std::string const& sText) : CScriptText(sText.c_str()) {}
    ~CScriptText() { JSStringRelease(m_p); }
    CScriptText(const CScriptText&) = delete;
    operator JSStringRef() const { return m_p; }

private:
    JSStringRef m_p;
};
// As the script would print it; of a long text only the beginning
std::string TextOf(JSContextRef context, JSValueRef value);
double NumberOf(JSContextRef context, JSValueRef value); // as the script would convert it; NaN: it can't

// Runs one script, which can reach only what it is given, and stops it for good when it takes too much time or memory.
// Only one thread may use it at a time.
class CScriptEngine
{
public:
    // The global functions are the same for every script; they find their owner with OwnerOf
    CScriptEngine(JSStaticFunction const* pFunctions, void* pOwner);
    ~CScriptEngine();
    CScriptEngine(const CScriptEngine&) = delete;
    static void* OwnerOf(JSContextRef context);

    JSContextRef Context() const { return m_Context; }
    JSObjectRef Global() const { return JSContextGetGlobalObject(m_Context); }

    // Processor time that scripts may take on this thread until the next call of Allow
    void Allow(double dSeconds);
    static inline double s_dPatience = 1.0; // a factor for these times, for tests that are in a hurry
    // Both return null when the script has thrown, or is stopped
    JSValueRef Evaluate(std::string const& sScript, JSObjectRef self, JSValueRef* pException);
    JSValueRef Call(JSObjectRef function, size_t uArguments, JSValueRef const* pArguments, JSValueRef* pException);

    void Stop(char const* pWhy);                             // a running script ends soon
    char const* WhyStopped() const { return m_pWhyStopped; } // null: it isn't
    long StoppedLine() const { return m_lStoppedLine; }      // 0: unknown
    void Clear();                                            // frees all that belongs to the script; not while it runs

private:
    static bool Watch(JSContextRef context, void* pEngine);
    static JSValueRef RunJobs(JSContextRef, JSObjectRef self, JSObjectRef, size_t, JSValueRef const*, JSValueRef*);
    template <class F> JSValueRef Run(F const& run);
    void Open(void* pOwner);
    void Close();
    void HoldJobs();
    void LetJobsGo();
    void CheckTime(double dStart);
    void CheckMemory();

    JSClassRef m_Class;
    JSContextGroupRef m_Group;
    JSGlobalContextRef m_Context;
    JSObjectRef m_Jobs; // a function that runs what promises have left to do
    void* m_apJobsHold[4];
    double m_dAllowed = 0.0, m_dStart = 0.0, m_dStartCPU = 0.0;
    double m_dUnchecked = 0.0; // seconds of work since the memory was looked at
    char const* m_pWhyStopped = nullptr;
    long m_lStoppedLine = 0;
};
}
