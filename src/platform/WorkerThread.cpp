/*
 * Runs one job at a time on a std::thread, which is joined before the next start.
 */
#include "platform/WorkerThread.h"
#include "platform/Denormals.h"
#include "platform/SystemServices.h"

inline namespace vxdsp {

bool VXWorkerThread::start(int (*pJob)(void*), void* pContext)
{
    const std::lock_guard<std::mutex> lock(m_Mutex);
    if (m_bRunning)
        return false;
    // A finished job leaves its thread joinable, and assigning over it would call std::terminate.
    if (m_Thread.joinable())
        m_Thread.join();
    m_bStop = false;
    m_bRunning = true;
    try {
        m_Thread = std::thread([this, pJob, pContext] {
            BeginThread(m_sName, &m_bStop);
            const CNoFloatExceptions noExceptions;
            pJob(pContext);
            m_bRunning = false;
        });
    } catch (const std::system_error&) { // the system allows no more threads
        m_bRunning = false;
    }
    // A short job may have ended already; joinable still proves that it started.
    return m_bRunning || m_Thread.joinable();
}

bool VXWorkerThread::joinThread(bool bOnlyIfFinished, bool bRequestStop)
{
    // Set before locking, as another join may hold the mutex until this job ends.
    if (bRequestStop)
        m_bStop = true;
    const std::lock_guard<std::mutex> lock(m_Mutex);
    if (bOnlyIfFinished && m_bRunning)
        return false;
    if (m_Thread.joinable())
        m_Thread.join();
    return true;
}
}
