#pragma once
#include "platform/SystemServices.h"
#include "platform/Thread.h"
#include <atomic>
#include <functional>
#include <string>

inline namespace vxdsp {

// A thread of its owner's for work that takes long. Any thread may request a run, the audio thread too. Requests that
// come during a run are served together by one more run.
class CWorker
{
public:
    CWorker(std::string sName, std::function<void()> work);
    ~CWorker() { Stop(); }
    CWorker(const CWorker&) = delete;
    CWorker& operator=(const CWorker&) = delete;

    void Request();
    bool IsIdle() const { return m_uDone == m_uRequests; } // everything that was requested is done
    // For engines. A render offline or on the main thread has no clock, so it waits here for the work instead of
    // running ahead of it. Returns at once on all other threads.
    void WaitOffline() const;
    void Stop(); // waits for a run in progress; later requests do nothing

private:
    void Run(const std::string& sName);

    std::function<void()> m_Work;
    Semaphore m_Wake{ 0 };
    std::atomic<bool> m_bStop{ false };
    std::atomic<unsigned> m_uRequests{ 0 }, m_uDone{ 0 };
    CThread m_Thread;
};
}
