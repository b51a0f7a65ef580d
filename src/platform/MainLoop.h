#pragma once
#include "platform/KolxObject.h"
#include <functional>

inline namespace vxdsp {

// The process has one main run loop. It belongs to the thread that initialises the library for its host, in tests to
// the one that runs the test. Nothing on it happens unless that thread pumps it.

class __KolxRunLoopTimer final : public KolxObject
{
public:
    KolxType Type() const override { return KolxType::Timer; }
    using TCallback = void (*)(__KolxRunLoopTimer*, void*);

private:
    friend struct TLoop;
    friend __KolxRunLoopTimer* KolxTimerCreate(double, double, double, TCallback, void*);
    friend void KolxTimerInvalidate(__KolxRunLoopTimer*);
    double m_dNext = 0.0, m_dInterval = 0.0;
    TCallback m_pCallback = nullptr;
    void* m_pInfo = nullptr;
    std::atomic<bool> m_bValid{ true };
    long m_lOrder = 0; // the order in which timers were added
};

// Times are seconds of the loop's clock (MainLoop::Now); interval 0 fires once. A late timer fires once, not once for
// every missed interval. The caller owns a reference; Add, Remove and Invalidate may come from any thread.
__KolxRunLoopTimer* KolxTimerCreate(double dFirstFire, double dInterval, double dTolerance,
                                    __KolxRunLoopTimer::TCallback pCallback, void* pInfo);
void KolxTimerAdd(__KolxRunLoopTimer* pTimer);
void KolxTimerRemove(__KolxRunLoopTimer* pTimer);     // the timer keeps its schedule
void KolxTimerInvalidate(__KolxRunLoopTimer* pTimer); // for good; safe inside the callback

namespace MainQueue {
void Async(std::function<void()> task); // tasks run in order, on the main thread, never inside this call itself
void AsyncAfter(double dSeconds, std::function<void()> task);
}
namespace MainLoop {
double Now();
double CoarseNow();            // Now() in steps of some milliseconds, which costs next to nothing
void Run(double dSeconds);     // pumps in real time
void RunOnce();                // runs whatever is due; hosts call it some times a second
void Advance(double dSeconds); // tests: moves the loop's clock and runs what is due on the way, without sleeping
void Claim();                  // makes the calling thread the main thread
}
bool IsMainThread();
}
