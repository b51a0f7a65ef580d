/*
 * Runs work on its own thread: Request raises a counter and posts the semaphore, and Run wakes,
 * works and records the count it has served.
 */
#include "platform/Worker.h"
#include "platform/Denormals.h"
#include "platform/MainLoop.h"
#include "platform/RenderThread.h"
#include "platform/SystemServices.h"
#include <chrono>
#include <thread>

inline namespace vxdsp {

// m_Thread is declared last, so the other members exist before the thread can use them.
CWorker::CWorker(std::string sName, std::function<void()> work)
    : m_Work(std::move(work)), m_Thread([this, s = std::move(sName)] { Run(s); })
{}

void CWorker::Request()
{
    m_uRequests.fetch_add(1, std::memory_order_release);
    m_Wake.Post();
}

void CWorker::WaitOffline() const
{
    while (!IsIdle() && (CRenderThread::IsOffline() || IsMainThread()))
        std::this_thread::sleep_for(std::chrono::microseconds(100));
}

void CWorker::Stop()
{
    m_bStop = true;
    m_Wake.Post();
    m_Thread.Join();
}

void CWorker::Run(const std::string& sName)
{
    BeginThread(sName, &m_bStop);
    const CNoFloatExceptions noExceptions;
    for (;;) {
        m_Wake.Wait();
        if (m_bStop)
            return;
        // Read before the work: a request during the run raises the counter past uRequests and so
        // gets another run.
        const unsigned uRequests = m_uRequests.load(std::memory_order_acquire);
        if (uRequests == m_uDone)
            continue; // an earlier run has served this request, too
        m_Work();
        m_uDone.store(uRequests, std::memory_order_release);
    }
}
}
