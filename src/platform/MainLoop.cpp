/*
 * Runs queued tasks, delayed tasks and timers of one shared loop, whose lists are guarded by one
 * mutex. RunOnce, Run and Advance all work through TLoop::RunNext, which picks one piece of work
 * under the lock and runs it after unlocking, so that it may itself add or remove work. Run sleeps
 * on m_Wake until something is due or added; Advance moves the clock forward instead of sleeping.
 * After each turn or step, the root release scope is emptied.
 */
#include "platform/MainLoop.h"
#include "platform/Clocks.h"
#include "platform/OfProcess.h"
#include "platform/Shared.h"
#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>
#include <vector>

inline namespace vxdsp {

namespace {
struct TDelayed
{
    double m_dTime;
    // Decides between equal times: what was added first runs first.
    long m_lOrder;
    std::function<void()> m_Task;
};
} // namespace

struct TLoop
{
    std::mutex m_Mutex;
    std::condition_variable m_Wake;
    std::vector<KolxRef<__KolxRunLoopTimer>> m_vTimers;
    std::vector<TDelayed> m_vDelayed;
    std::deque<std::function<void()>> m_Tasks;
    // The thread that creates the loop counts as the main thread until MainLoop::Claim is called.
    std::thread::id m_Thread = std::this_thread::get_id();
    TShared<double> m_dSkipped{ 0.0 }; // time that Advance has added to real time
    long m_lOrder = 0;

    double Now() const { return RealMonotonicSeconds() + m_dSkipped; }

    // The caller must hold m_Mutex. A waiting task gives -1e300, which is earlier than any real
    // time, and an idle loop 1e300; callers limit that to their own end.
    double NextTime() const
    {
        double dNext = 1e300;
        for (const auto& pTimer : m_vTimers)
            dNext = std::min(dNext, pTimer->m_dNext);
        for (const TDelayed& delayed : m_vDelayed)
            dNext = std::min(dNext, delayed.m_dTime);
        return m_Tasks.empty() ? dNext : -1e300;
    }

    size_t NumTasks()
    {
        const std::lock_guard<std::mutex> lock(m_Mutex);
        return m_Tasks.size();
    }

    // Runs a task of the queue, or else the earliest timer or delayed task that is due by dNow; false if there is none.
    // uTasks: how many tasks of the queue it may still run.
    bool RunNext(double dNow, size_t& uTasks)
    {
        std::unique_lock<std::mutex> lock(m_Mutex);
        if (!m_Tasks.empty() && uTasks > 0) {
            --uTasks;
            const std::function<void()> task = std::move(m_Tasks.front());
            m_Tasks.pop_front();
            lock.unlock();
            task();
            return true;
        }
        const auto itTimer = std::min_element(m_vTimers.begin(), m_vTimers.end(), [](const auto& a, const auto& b) {
            return a->m_dNext != b->m_dNext ? a->m_dNext < b->m_dNext : a->m_lOrder < b->m_lOrder;
        });
        const auto itDelayed =
            std::min_element(m_vDelayed.begin(), m_vDelayed.end(), [](const TDelayed& a, const TDelayed& b) {
                return a.m_dTime != b.m_dTime ? a.m_dTime < b.m_dTime : a.m_lOrder < b.m_lOrder;
            });
        // At equal times a delayed task goes before a timer, whatever their order of adding.
        if (itDelayed != m_vDelayed.end() && itDelayed->m_dTime <= dNow &&
            (itTimer == m_vTimers.end() || itDelayed->m_dTime <= (*itTimer)->m_dNext)) {
            const std::function<void()> task = std::move(itDelayed->m_Task);
            m_vDelayed.erase(itDelayed);
            lock.unlock();
            task();
            return true;
        }
        if (itTimer == m_vTimers.end() || (*itTimer)->m_dNext > dNow)
            return false;
        // Holds its own reference, because the erase below or the callback may drop the others.
        const KolxRef<__KolxRunLoopTimer> pTimer = *itTimer;
        if (pTimer->m_dInterval > 0.0) {
            // Due times that were missed are skipped, not made up for. Interval 1, due at 10, now
            // 12.5: dMissed is 2.5, the callback runs once and the next time is 13. The 1e-9 keeps
            // a quotient such as 1.9999999999 from being cut to 1, which would leave the timer due
            // again at once.
            const double dMissed = (dNow - pTimer->m_dNext) / pTimer->m_dInterval;
            pTimer->m_dNext += pTimer->m_dInterval * (1.0 + double(long(dMissed + 1e-9)));
        } else {
            m_vTimers.erase(itTimer);
        }
        lock.unlock();
        // KolxTimerInvalidate clears the flag before it takes the lock, so a timer that was
        // already picked can still be stopped here.
        if (pTimer->m_bValid)
            pTimer->m_pCallback(pTimer.Get(), pTimer->m_pInfo);
        return true;
    }

    // The list takes a reference of its own. Adding a timer that is already listed, or was
    // invalidated, does nothing.
    void Add(__KolxRunLoopTimer* pTimer)
    {
        const std::lock_guard<std::mutex> lock(m_Mutex);
        if (pTimer->m_bValid &&
            std::none_of(m_vTimers.begin(), m_vTimers.end(), [=](const auto& p) { return p.Get() == pTimer; })) {
            pTimer->m_lOrder = ++m_lOrder;
            m_vTimers.emplace_back(pTimer);
            m_Wake.notify_all();
        }
    }
    void Remove(__KolxRunLoopTimer* pTimer)
    {
        std::vector<KolxRef<__KolxRunLoopTimer>> vGone; // released after the lock
        const std::lock_guard<std::mutex> lock(m_Mutex);
        const auto it =
            std::find_if(m_vTimers.begin(), m_vTimers.end(), [=](const auto& p) { return p.Get() == pTimer; });
        if (it != m_vTimers.end()) {
            vGone.push_back(*it);
            m_vTimers.erase(it);
        }
    }
};

static TLoop& Loop() { return OfProcess<TLoop>(); }

// The timer stays idle until KolxTimerAdd. dFirstFire is a time of MainLoop::Now(), not a delay;
// an interval of 0 or less makes it fire once. The third argument is ignored.
__KolxRunLoopTimer* KolxTimerCreate(double dFirstFire, double dInterval, double,
                                    __KolxRunLoopTimer::TCallback pCallback, void* pInfo)
{
    __KolxRunLoopTimer* pTimer = new __KolxRunLoopTimer;
    pTimer->m_dNext = dFirstFire;
    pTimer->m_dInterval = dInterval;
    pTimer->m_pCallback = pCallback;
    pTimer->m_pInfo = pInfo;
    return pTimer;
}
void KolxTimerAdd(__KolxRunLoopTimer* pTimer)
{
    if (pTimer)
        Loop().Add(pTimer);
}
// Unlike an invalidated timer, a removed one can be added again.
void KolxTimerRemove(__KolxRunLoopTimer* pTimer) { Loop().Remove(pTimer); }
void KolxTimerInvalidate(__KolxRunLoopTimer* pTimer)
{
    if (!pTimer)
        return;
    // Cleared before removal, so that Add can't put the timer back afterwards.
    pTimer->m_bValid = false;
    Loop().Remove(pTimer);
}

void MainQueue::Async(std::function<void()> task)
{
    TLoop& loop = Loop();
    const std::lock_guard<std::mutex> lock(loop.m_Mutex);
    loop.m_Tasks.push_back(std::move(task));
    loop.m_Wake.notify_all();
}
void MainQueue::AsyncAfter(double dSeconds, std::function<void()> task)
{
    TLoop& loop = Loop();
    const std::lock_guard<std::mutex> lock(loop.m_Mutex);
    loop.m_vDelayed.push_back({ loop.Now() + dSeconds, ++loop.m_lOrder, std::move(task) });
    loop.m_Wake.notify_all();
}

double MainLoop::Now() { return Loop().Now(); }
// Adds the same skipped time as Now(), so that both clocks follow Advance.
double MainLoop::CoarseNow() { return CoarseMonotonicSeconds() + Loop().m_dSkipped; }

void MainLoop::RunOnce()
{
    // The time is fixed for the whole turn. A repeating timer is moved past it when it fires, so
    // it runs at most once in each turn.
    const double dNow = Loop().Now();
    size_t uTasks = Loop().NumTasks(); // tasks that these tasks add wait for the next turn, so that each turn ends
    while (Loop().RunNext(dNow, uTasks)) {
    }
    KolxEmptyRootScope();
}

// Runs at least one turn, even for 0 seconds.
void MainLoop::Run(double dSeconds)
{
    TLoop& loop = Loop();
    const double dEnd = loop.Now() + dSeconds;
    do {
        RunOnce();
        std::unique_lock<std::mutex> lock(loop.m_Mutex);
        // The lock is held from here until the wait begins; otherwise a task added in between
        // would notify nobody and wait for the next wake-up.
        const double dWait = std::min(loop.NextTime(), dEnd) - loop.Now();
        if (dWait > 0.0)
            loop.m_Wake.wait_for(lock, std::chrono::duration<double>(dWait));
    } while (loop.Now() < dEnd);
}

// Performs the work of the next dSeconds in order of time, without sleeping. With a timer due
// every 0.5 s, Advance(1) sets the clock to its due times one after the other and calls it at
// each.
void MainLoop::Advance(double dSeconds)
{
    TLoop& loop = Loop();
    const double dEnd = loop.Now() + dSeconds;
    for (;;) {
        double dNext;
        {
            const std::lock_guard<std::mutex> lock(loop.m_Mutex);
            dNext = std::min(loop.NextTime(), dEnd);
            // Waiting or overdue work adds nothing, so queued tasks run before the clock moves on,
            // and it never goes back.
            loop.m_dSkipped = loop.m_dSkipped + std::max(0.0, dNext - loop.Now());
        }
        size_t uTasks = 1;
        const bool bRan = loop.RunNext(std::min(std::max(dNext, -1e299), dEnd), uTasks);
        KolxEmptyRootScope();
        // Reaching the end isn't enough: work due exactly then, and tasks it queues, still run
        // first.
        if (!bRan && dNext >= dEnd)
            return;
    }
}

void MainLoop::Claim() { Loop().m_Thread = std::this_thread::get_id(); }
bool IsMainThread() { return Loop().m_Thread == std::this_thread::get_id(); }
}
