/*
 * Wraps what the library needs from the operating system: clocks, aligned memory, a check for free
 * memory, thread set-up, a log and byte swapping, besides a few switches for the whole process.
 * Most functions stand alone and share only file-level statics. The switches are plain stored
 * values that one function sets and another reads. Both log functions pass through one formatter,
 * which prints a line and keeps it until TakeLog empties the list. The byte-swapping functions all
 * end in one helper that reverses bytes in place.
 */
#include "platform/SystemServices.h"
#include "platform/Clocks.h"
#include "platform/Forever.h"
#include "platform/KolxObject.h"
#include "platform/MainLoop.h"
#include "platform/Shared.h"
#include <cerrno>
#include <csignal>
#include <sched.h>
#include <time.h>
#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>

inline namespace vxdsp {

#ifndef CLOCK_MONOTONIC_COARSE
    #define CLOCK_MONOTONIC_COARSE CLOCK_MONOTONIC
#endif

static double Seconds(clockid_t clock)
{
    timespec t;
    clock_gettime(clock, &t);
    return double(t.tv_sec) + 1e-9 * double(t.tv_nsec);
}
double RealMonotonicSeconds() { return Seconds(CLOCK_MONOTONIC); }
double CoarseMonotonicSeconds() { return Seconds(CLOCK_MONOTONIC_COARSE); }
double MonotonicSeconds() { return MainLoop::Now(); }
uint64_t MonotonicTicks() { return uint64_t(MonotonicSeconds() * 1e9); }
double WallClockSeconds() { return Seconds(CLOCK_REALTIME); }

void* AllocateAligned(size_t uBytes, size_t uAlignment, bool bClear)
{
    // Rounds up to a multiple of the alignment, as aligned_alloc expects: 100 bytes at 64 become
    // 128, and 0 bytes become 64.
    const size_t uSize = (std::max<size_t>(uBytes, 1) + uAlignment - 1) / uAlignment * uAlignment;
    // If the addition above wraps round for a huge request, uSize ends up smaller than uBytes, and
    // the caller gets null instead of a tiny block.
    void* p = uSize >= uBytes ? std::aligned_alloc(uAlignment, uSize) : nullptr;
    if (p && bClear)
        std::memset(p, 0, uSize);
    return p;
}

static TShared<bool> s_bLowMemory{ false };
void SimulateLowMemory(bool bLow) { s_bLowMemory = bLow; }
bool HVHardwareUtilities_HasEnoughMemoryFor(unsigned long long uBytes)
{
    static TShared<double> s_dLastRead{ -10.0 };
    // The default is for other threads that ask during the first reading
    static TShared<unsigned long long> s_uAvailable{ ~0ull };
    static TShared<unsigned long long> s_uAskedSince{ 0 }; // since the last reading, and probably used by now
    constexpr unsigned long long kMostAsked = 1 << 26;
    if (s_bLowMemory)
        return false;
    const double dNow = RealMonotonicSeconds();
    s_uAskedSince += uBytes;
    // Reads again after a second, or sooner once more than 64 MB have been asked for; refused
    // requests count, too. Between readings the answer rests on the stored figure.
    if (dNow - s_dLastRead > 1.0 || s_uAskedSince > kMostAsked) {
        s_dLastRead = dNow;
        s_uAskedSince = 0;
        unsigned long long uKB = 0, uAll = 0;
        if (FILE* pFile = std::fopen("/proc/meminfo", "r")) {
            char aLine[200];
            // MemTotal stands before MemAvailable in this file, so uAll is known when the loop
            // stops.
            while (std::fgets(aLine, sizeof aLine, pFile) && std::sscanf(aLine, "MemAvailable: %llu", &uKB) != 1)
                std::sscanf(aLine, "MemTotal: %llu", &uAll);
            std::fclose(pFile);
        }
        const unsigned long long uSpare = std::min(uAll / 32, 128ull * 1024); // KB that stay free, however many ask
        // With 16 GB in all and 1 GB available, 128 MB are set aside and 896 MB remain, so
        // requests below 448 MB pass. The inner min keeps the subtraction from wrapping below
        // zero. Without a reading, practically every request passes.
        s_uAvailable = uKB ? (uKB - std::min(uKB, uSpare)) * 1024 : ~0ull;
    }
    return uBytes < s_uAvailable / 2;
}

int setupThread(pthread_t& thread)
{
    sched_param param = {};
    param.sched_priority = 63;
    return pthread_setschedparam(thread, SCHED_RR, &param);
}

// Only the pointer is kept, so the flag must outlive the thread's use of it. On threads that gave
// none, IsGivenUp answers false.
static thread_local std::atomic<bool> const* s_pGivenUp = nullptr;
bool IsGivenUp() { return s_pGivenUp && *s_pGivenUp; }

void BeginThread(std::string const& sName, std::atomic<bool> const* pGivenUp)
{
    s_pGivenUp = pGivenUp;
    pthread_setname_np(pthread_self(), sName.substr(0, 15).c_str()); // the system allows no longer name
    BlockHostSignals();
}

void BlockHostSignals()
{
    sigset_t signals;
    sigemptyset(&signals);
    // Not SIGUSR1: if the host has begun a script engine, it may stop threads with this signal
    for (int i : { SIGHUP, SIGINT, SIGQUIT, SIGTERM, SIGCHLD, SIGALRM, SIGUSR2 })
        sigaddset(&signals, i);
    // Adds to the signals already blocked; new threads inherit this mask from the one that creates
    // them.
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

static std::mutex s_LogMutex;
static TForever<std::vector<std::string>> s_vLog;

static void Log(char const* pFormat, va_list args)
{
    // %@ takes the next object from the arguments; the rest is left to printf, item by item
    std::string sLine;
    while (*pFormat) {
        if (*pFormat != '%') {
            sLine += *pFormat++;
            continue;
        }
        std::string sItem;
        // Collects one item up to its conversion letter, such as "%5.2f". The first step takes the
        // percent sign unseen, so "%%" ends at the second one.
        do
            sItem += *pFormat++;
        while (*pFormat && !std::strchr("diouxXeEfFgGcsp%@", *pFormat));
        // A format that ends within an item prints a percent sign here, and the pointer stays on
        // the terminator.
        const char c = *pFormat ? *pFormat++ : '%';
        sItem += c;
        char aText[1024];
        // Each branch must fetch the type that the caller passed, or all later arguments are
        // misread. Items are cut at 1023 characters.
        if (c == '%')
            std::strcpy(aText, "%");
        else if (c == '@')
            std::snprintf(aText, sizeof aText, "%s", KolxDescription(va_arg(args, void const*)).c_str());
        else if (std::strchr("eEfFgG", c))
            std::snprintf(aText, sizeof aText, sItem.c_str(), va_arg(args, double));
        else if (c == 's' || c == 'p')
            std::snprintf(aText, sizeof aText, sItem.c_str(), va_arg(args, void*));
        else if (sItem.find('l') != std::string::npos || sItem.find('z') != std::string::npos)
            std::snprintf(aText, sizeof aText, sItem.c_str(), va_arg(args, long));
        else
            std::snprintf(aText, sizeof aText, sItem.c_str(), va_arg(args, int));
        sLine += aText;
    }
    std::fprintf(stderr, "%s%s", sLine.c_str(), sLine.ends_with("\n") ? "" : "\n");
    // The lock guards only the list; formatting and printing are done before it is taken.
    const std::lock_guard<std::mutex> lock(s_LogMutex);
    s_vLog->push_back(std::move(sLine));
    if (s_vLog->size() > 1000)
        s_vLog->erase(s_vLog->begin());
}
void SystemLog(int, char const* pFormat, ...)
{
    va_list args;
    va_start(args, pFormat);
    Log(pFormat, args);
    va_end(args);
}
void ConsoleLog(char const* pFormat, ...)
{
    va_list args;
    va_start(args, pFormat);
    Log(pFormat, args);
    va_end(args);
}
std::vector<std::string> TakeLog()
{
    const std::lock_guard<std::mutex> lock(s_LogMutex);
    return std::exchange(*s_vLog, {});
}

static void Reverse(void* p, size_t uBytes)
{
    std::reverse(static_cast<uint8_t*>(p), static_cast<uint8_t*>(p) + uBytes);
}
void SwapInt32(void* p) { Reverse(p, 4); }
void PSwapInt16(void* p, long lCount)
{
    for (long i = 0; i < lCount; ++i)
        Reverse(static_cast<uint8_t*>(p) + 2 * i, 2);
}
void PSwapInt32(void* p, long lCount)
{
    for (long i = 0; i < lCount; ++i)
        Reverse(static_cast<uint8_t*>(p) + 4 * i, 4);
}
void PSwapCopyInt32(void* pTo, void const* pFrom, long lCount)
{
    // Allows the two ranges to overlap or to be the same.
    std::memmove(pTo, pFrom, size_t(4 * lCount));
    PSwapInt32(pTo, lCount);
}
void SwapData(void* p, int const* pWidths, long lCount)
{
    uint8_t* pField = static_cast<uint8_t*>(p);
    // The step adds the width of the field just reversed and then moves to the next: widths 2 and
    // 4 reverse bytes 0 to 1, then 2 to 5.
    for (long i = 0; i < lCount; pField += pWidths[i++])
        Reverse(pField, size_t(pWidths[i]));
}

void SwapEmbeddedFSSpec(void* pTo, void const* pFrom)
{
    static constexpr int kWidths[] = { 2, 4 }; // the numbers of volume and folder; the name follows
    std::memmove(pTo, pFrom, 70);
    SwapData(pTo, kWidths, 2);
}

static TShared<bool> s_bOneByOne{ false }, s_bDesko{ false }, s_bMobix{ false }, s_bTested{ false };
int VUraDER::ID() { return s_bOneByOne ? 2 : 0; }
void VUraDER::SetOneByOne(bool b) { s_bOneByOne = b; }
static TShared<unsigned long> s_uEventFlags{ 0 };
// One held key of the mask is enough.
bool VXCGEventCheckFlags(unsigned long uMask) { return (s_uEventFlags & uMask) != 0; }
void SetEventFlags(unsigned long uFlags) { s_uEventFlags = uFlags; }
bool GlobalIsSkiffleDesko() { return s_bDesko; }
bool GlobalIsSkiffleMobix() { return s_bMobix; }
void SetSkiffleHost(bool bDesktop, bool bMobile)
{
    s_bDesko = bDesktop;
    s_bMobix = bMobile;
}
bool AmIBeingTested() { return s_bTested; }
void SetBeingTested(bool b) { s_bTested = b; }
}
