#pragma once
#include "platform/SystemServices.h"
#include <atomic>
#include <functional>
#include <string>
#include <thread>

// A thread of one's own for work that takes long. Any thread may ask for it, the audio thread too. What is asked for
// while it works is served by one more run.
class CWorker
{
public:
    CWorker(std::string sName, std::function<void()> work);
    ~CWorker() { Stop(); }
    CWorker(const CWorker&) = delete;
    CWorker& operator=(const CWorker&) = delete;

    void Request();
    bool IsIdle() const { return m_uDone == m_uRequests; } // everything that was asked for is done
    // For engines: a render on the main thread, which no clock drives, must not run ahead of what is being made for it.
    // Returns at once on every other thread, unless that renders offline too.
    void WaitOffline() const;
    void Stop(); // waits for a run in progress; later requests do nothing

private:
    void Run(const std::string& sName);

    std::function<void()> m_Work;
    Semaphore m_Wake{ 0 };
    std::atomic<bool> m_bStop{ false };
    std::atomic<unsigned> m_uRequests{ 0 }, m_uDone{ 0 };
    std::thread m_Thread;
};
