#pragma once
#include <atomic>
#include <mutex>
#include <string>
#include <thread>

inline namespace vxdsp {

// A thread for one long job at a time, which the job's owner can ask to stop. The job itself must not call joinThread.
class VXWorkerThread
{
public:
    explicit VXWorkerThread(char const* pName) : m_sName(pName) {}
    ~VXWorkerThread() { joinThread(false, true); }
    VXWorkerThread(const VXWorkerThread&) = delete;
    VXWorkerThread& operator=(const VXWorkerThread&) = delete;

    bool start(int (*pJob)(void*), void* pContext); // false while another job runs
    // Waits for the end of the job; bOnlyIfFinished: only if it has ended already. True if no thread is left.
    bool joinThread(bool bOnlyIfFinished, bool bRequestStop);
    std::atomic<bool> const& stopRequested() const { return m_bStop; }
    bool isRunning() const { return m_bRunning; }

private:
    const std::string m_sName;
    std::mutex m_Mutex; // protects m_Thread
    std::thread m_Thread;
    std::atomic<bool> m_bStop{ false }, m_bRunning{ false };
};
}
