#include "midi/scripts/javascript/ScriptEngine.h"
#include "platform/Clocks.h"
#include <cmath>
#include <cstdlib>
#include <ctime>

// The engine exports these, but none of its headers declares them
extern "C" {
void JSContextGroupSetExecutionTimeLimit(JSContextGroupRef, double dSeconds, bool (*)(JSContextRef, void*), void*);
JSObjectRef JSGetMemoryUsageStatistics(JSContextRef);
JSStringRef JSContextCreateBacktrace(JSContextRef, unsigned uFrames);
int jsc_options_set_boolean(char const* pOption, int iValue);
}

// The first thing that the engine hears of this process
static JSClassRef GlobalClass(JSStaticFunction const* pFunctions)
{
    static const JSClassRef s_Class = [=] {
        jsc_options_set_boolean("usePollingTraps", 1); // else it interrupts scripts with signals, which are the host's
        JSClassDefinition definition = kJSClassDefinitionEmpty;
        definition.staticFunctions = pFunctions;
        return JSClassCreate(&definition);
    }();
    return s_Class;
}

static constexpr double kSlice = 0.005;       // seconds of processor time between two looks at a running script
static constexpr double kMostMemory = 256e6;  // bytes
static constexpr double kMemoryPeriod = 0.05; // seconds of work

static std::string Text(JSStringRef string)
{
    std::string s(JSStringGetMaximumUTF8CStringSize(string), '\0');
    s.resize(JSStringGetUTF8CString(string, s.data(), s.size()) - 1);
    return s;
}

std::string TextOf(JSContextRef context, JSValueRef value)
{
    const JSStringRef string = value ? JSValueToStringCopy(context, value, nullptr) : nullptr;
    if (!string)
        return {};
    const std::string s = Text(string);
    JSStringRelease(string);
    return s;
}
double NumberOf(JSContextRef context, JSValueRef value)
{
    return value ? JSValueToNumber(context, value, nullptr) : std::nan("");
}

static double ThreadSeconds()
{
    timespec t;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &t);
    return double(t.tv_sec) + 1e-9 * double(t.tv_nsec);
}

CScriptEngine::CScriptEngine(JSStaticFunction const* pFunctions, void* pOwner)
    : m_Class(GlobalClass(pFunctions)), m_Group(JSContextGroupCreate()),
      m_Context(JSGlobalContextCreateInGroup(m_Group, m_Class))
{
    JSObjectSetPrivate(Global(), pOwner);
    JSGlobalContextSetInspectable(m_Context, false); // nobody looks in from outside either
    JSContextGroupSetExecutionTimeLimit(m_Group, kSlice, Watch, this);
}

CScriptEngine::~CScriptEngine()
{
    JSGlobalContextRelease(m_Context);
    JSContextGroupRelease(m_Group);
}

void* CScriptEngine::OwnerOf(JSContextRef context) { return JSObjectGetPrivate(JSContextGetGlobalObject(context)); }

void CScriptEngine::Allow(double dSeconds)
{
    m_dAllowed = dSeconds;
    m_dStart = RealMonotonicSeconds();
    m_dStartCPU = ThreadSeconds();
}

JSValueRef CScriptEngine::Evaluate(std::string const& sScript, JSObjectRef self, JSValueRef* pException)
{
    if (m_pWhyStopped)
        return nullptr;
    const double dStart = RealMonotonicSeconds();
    const JSValueRef result = JSEvaluateScript(m_Context, CScriptText(sScript), self, nullptr, 1, pException);
    CheckTime(dStart);
    return result;
}

JSValueRef CScriptEngine::Call(JSObjectRef function, size_t uArguments, JSValueRef const* pArguments,
                               JSValueRef* pException)
{
    if (m_pWhyStopped)
        return nullptr;
    const double dStart = RealMonotonicSeconds();
    const JSValueRef result = JSObjectCallAsFunction(m_Context, function, nullptr, uArguments, pArguments, pException);
    CheckTime(dStart);
    return result;
}

// Many short calls take their time together. The clock on the wall is quicker to read than the thread's.
void CScriptEngine::CheckTime(double dStart)
{
    const double dNow = RealMonotonicSeconds();
    if (dNow - m_dStart > m_dAllowed && ThreadSeconds() - m_dStartCPU > m_dAllowed)
        Stop("it takes too long");
    m_dUnchecked += dNow - dStart;
    if (m_dUnchecked > kMemoryPeriod)
        CheckMemory();
}

void CScriptEngine::CheckMemory()
{
    m_dUnchecked = 0.0;
    const JSObjectRef statistics = JSGetMemoryUsageStatistics(m_Context);
    double dBytes = 0.0;
    for (char const* pName : { "heapSize", "extraMemorySize" })
        if (const double d =
                NumberOf(m_Context, JSObjectGetProperty(m_Context, statistics, CScriptText(pName), nullptr));
            d > 0.0)
            dBytes += d;
    if (dBytes > kMostMemory)
        Stop("it takes too much memory");
}

void CScriptEngine::Stop(char const* pWhy)
{
    if (m_pWhyStopped)
        return;
    m_pWhyStopped = pWhy;
    JSContextGroupSetExecutionTimeLimit(m_Group, 0.0, Watch, this);
}

// Called while the script runs: true ends it, and no script can catch that
bool CScriptEngine::Watch(JSContextRef context, void* pEngine)
{
    CScriptEngine& engine = *static_cast<CScriptEngine*>(pEngine);
    if (!engine.m_pWhyStopped) {
        if (ThreadSeconds() - engine.m_dStartCPU > engine.m_dAllowed)
            engine.Stop("it takes too long");
        else
            engine.CheckMemory();
    }
    if (!engine.m_pWhyStopped) {
        JSContextGroupSetExecutionTimeLimit(engine.m_Group, kSlice, Watch, pEngine); // look again
        return false;
    }
    if (const JSStringRef trace = JSContextCreateBacktrace(context, 1)) { // "#0 name() at :12"
        const std::string s = Text(trace);
        JSStringRelease(trace);
        if (const size_t u = s.rfind(':'); u != std::string::npos)
            engine.m_lStoppedLine = std::atol(s.c_str() + u + 1);
    }
    return true;
}
