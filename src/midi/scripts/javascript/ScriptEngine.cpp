#include "midi/scripts/javascript/ScriptEngine.h"
#include "platform/Clocks.h"
#include "platform/Denormals.h"
#include "platform/SystemServices.h"
#include <algorithm>
#include <cmath>
#include <csignal>
#include <cstdlib>
#include <ctime>
#include <sys/mman.h>
#include <unistd.h>

inline namespace vxdsp {

// The engine exports these, but none of its headers declares them
extern "C" {
void JSContextGroupSetExecutionTimeLimit(JSContextGroupRef, double dSeconds, bool (*)(JSContextRef, void*), void*);
JSObjectRef JSGetMemoryUsageStatistics(JSContextRef);
JSStringRef JSContextCreateBacktrace(JSContextRef, unsigned uFrames);
int jsc_options_set_boolean(char const* pOption, int iValue);
bool JSConfigureSignalForGC(int iSignal); // false: too late, the engine has begun
// While it lives, the jobs of promises wait (JSC::VM::DrainMicrotaskDelayScope); not every version of the engine has it
[[gnu::weak]] void _ZN3JSC2VM24DrainMicrotaskDelayScopeC1ERS0_(void* pHold, JSContextGroupRef);
[[gnu::weak]] void _ZN3JSC2VM24DrainMicrotaskDelayScopeD1Ev(void* pHold);
}

// While the engine collects garbage, it stops threads with a signal. By default that is SIGUSR1, which belongs to the
// host. So the engine gets a free real-time signal instead. The search begins at the upper end, because programs take
// theirs from the lower one. The very last signal is left out: Valgrind needs it.
static int FreeSignal()
{
    struct sigaction action;
    for (int i = SIGRTMAX - 1; i >= SIGRTMIN; --i)
        if (sigaction(i, nullptr, &action) == 0 && action.sa_handler == SIG_DFL)
            return i;
    return SIGUSR1;
}

// Sets options before the engine is first used in this process. Switched off is what can't be stopped: compiled regular
// expressions, which may search without end, and WebAssembly, whose shared memory also lets a thread sleep for good.
static void SetOptions()
{
    // A host that uses the engine itself may have begun it. Then its options hold, and setting one ends the process.
    if (!JSConfigureSignalForGC(FreeSignal()))
        return;
    // Otherwise the engine interrupts scripts with signals, and these are the host's
    jsc_options_set_boolean("usePollingTraps", 1);
    // The last two are names of one option
    for (char const* pOption : { "useRegExpJIT", "useWasm", "useWebAssembly" })
        jsc_options_set_boolean(pOption, 0);
}

// Nearly every call may begin threads of the engine, which block the signals that their caller blocks. So while such an
// object exists, this thread blocks the host's.
class CNoHostSignals
{
public:
    CNoHostSignals()
    {
        pthread_sigmask(SIG_BLOCK, nullptr, &m_Before);
        BlockHostSignals();
    }
    ~CNoHostSignals() { pthread_sigmask(SIG_SETMASK, &m_Before, nullptr); }
    CNoHostSignals(const CNoHostSignals&) = delete;
    CNoHostSignals& operator=(const CNoHostSignals&) = delete;

private:
    sigset_t m_Before;
};

// Whether the program has locked all memory that it will get (mlockall). Then a new page is there before it is used.
static bool IsNewMemoryLocked()
{
    const size_t uPage = size_t(sysconf(_SC_PAGESIZE));
    void* const p = mmap(nullptr, uPage, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (p == MAP_FAILED)
        return false;
    unsigned char ucIsThere = 0;
    mincore(p, uPage, &ucIsThere);
    munmap(p, uPage);
    return ucIsThere & 1;
}

// When the engine begins, it reserves 70 GB of addresses. If new memory were locked, the system would have to fill them
// all, so the lock is lifted meanwhile.
static void BeginEngine()
{
    const CNoHostSignals noSignals;
    const bool bLocked = IsNewMemoryLocked();
    if (bLocked)
        mlockall(MCL_CURRENT | MCL_ONFAULT); // present memory stays locked
    SetOptions();
    if (bLocked) {
        JSContextGroupRelease(JSContextGroupCreate()); // reserves the addresses
        mlockall(MCL_FUTURE);
    }
}

static JSClassRef GlobalClass(JSStaticFunction const* pFunctions)
{
    static const JSClassRef s_Class = [=] {
        BeginEngine();
        JSClassDefinition definition = kJSClassDefinitionEmpty;
        definition.staticFunctions = pFunctions;
        return JSClassCreate(&definition);
    }();
    return s_Class;
}

// Seconds of processor time between two checks of a running script. They can't be much less: if the engine is asked for
// the next check while it still handles the last one, it may end the process.
static constexpr double kSlice = 0.05;
static constexpr double kMostMemory = 256e6;  // bytes
static constexpr double kMemoryPeriod = 0.05; // seconds of work

// A script's texts may be gigabytes long; nobody here needs more than the console can show
static std::string Text(JSStringRef string)
{
    constexpr size_t kMost = 4096;
    std::string s(std::min(JSStringGetMaximumUTF8CStringSize(string), kMost), '\0');
    s.resize(std::max<size_t>(JSStringGetUTF8CString(string, s.data(), s.size()), 1) - 1);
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

CScriptEngine::CScriptEngine(JSStaticFunction const* pFunctions, void* pOwner) : m_Class(GlobalClass(pFunctions))
{
    Open(pOwner);
}
CScriptEngine::~CScriptEngine() { Close(); }

void CScriptEngine::Open(void* pOwner)
{
    const CNoHostSignals noSignals;
    static const JSClassRef s_Jobs = [] {
        JSClassDefinition definition = kJSClassDefinitionEmpty;
        definition.callAsFunction = RunJobs;
        return JSClassCreate(&definition);
    }();
    m_Group = JSContextGroupCreate();
    m_Context = JSGlobalContextCreateInGroup(m_Group, m_Class);
    JSObjectSetPrivate(Global(), pOwner);
    JSGlobalContextSetInspectable(m_Context, false); // no debugger can connect either
    JSContextGroupSetExecutionTimeLimit(m_Group, kSlice, Watch, this);
    m_Jobs = JSObjectMake(m_Context, s_Jobs, this);
    JSValueProtect(m_Context, m_Jobs);
    HoldJobs();
}

void CScriptEngine::Close()
{
    const CNoHostSignals noSignals;
    JSObjectCallAsFunction(m_Context, m_Jobs, nullptr, 0, nullptr, nullptr); // otherwise the last jobs run unwatched
    JSValueUnprotect(m_Context, m_Jobs);
    JSGlobalContextRelease(m_Context);
    LetJobsGo();
    JSContextGroupRelease(m_Group);
}

void CScriptEngine::Clear()
{
    void* const pOwner = OwnerOf(m_Context);
    Close();
    Open(pOwner);
}

void* CScriptEngine::OwnerOf(JSContextRef context) { return JSObjectGetPrivate(JSContextGetGlobalObject(context)); }

void CScriptEngine::Allow(double dSeconds)
{
    m_dAllowed = dSeconds * s_dPatience;
    m_dStart = RealMonotonicSeconds();
    m_dStartCPU = ThreadSeconds();
}

// Jobs of promises run when a thread leaves the engine, each as a call of its own. With each call the engine's clock
// starts again, so a chain of jobs could go on for ever. Therefore they are held, and run within one call.
void CScriptEngine::HoldJobs()
{
    if (_ZN3JSC2VM24DrainMicrotaskDelayScopeC1ERS0_ && _ZN3JSC2VM24DrainMicrotaskDelayScopeD1Ev)
        _ZN3JSC2VM24DrainMicrotaskDelayScopeC1ERS0_(m_apJobsHold, m_Group);
}
void CScriptEngine::LetJobsGo()
{
    if (_ZN3JSC2VM24DrainMicrotaskDelayScopeC1ERS0_ && _ZN3JSC2VM24DrainMicrotaskDelayScopeD1Ev)
        _ZN3JSC2VM24DrainMicrotaskDelayScopeD1Ev(m_apJobsHold);
}
JSValueRef CScriptEngine::RunJobs(JSContextRef context, JSObjectRef self, JSObjectRef, size_t, JSValueRef const*,
                                  JSValueRef*)
{
    CScriptEngine& engine = *static_cast<CScriptEngine*>(JSObjectGetPrivate(self));
    engine.LetJobsGo();
    engine.HoldJobs();
    return JSValueMakeUndefined(context);
}

template <class F> JSValueRef CScriptEngine::Run(F const& run)
{
    const CNoFloatExceptions noExceptions; // a host may have them switched on where it loads settings
    if (m_pWhyStopped)
        return nullptr;
    const CNoHostSignals noSignals;
    const double dStart = RealMonotonicSeconds();
    const JSValueRef result = run();
    JSObjectCallAsFunction(m_Context, m_Jobs, nullptr, 0, nullptr, nullptr);
    CheckTime(dStart);
    return m_pWhyStopped ? nullptr : result;
}

JSValueRef CScriptEngine::Evaluate(std::string const& sScript, JSObjectRef self, JSValueRef* pException)
{
    return Run([&] { return JSEvaluateScript(m_Context, CScriptText(sScript), self, nullptr, 1, pException); });
}
JSValueRef CScriptEngine::Call(JSObjectRef function, size_t uArguments, JSValueRef const* pArguments,
                               JSValueRef* pException)
{
    return Run(
        [&] { return JSObjectCallAsFunction(m_Context, function, nullptr, uArguments, pArguments, pException); });
}

// The times of many short calls add up. The wall clock is asked first, because it is quicker to read than the thread's.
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
    if (!m_pWhyStopped)
        m_pWhyStopped = pWhy;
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
}
