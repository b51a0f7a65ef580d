#pragma once
#include <atomic>
#include <functional>
#include <memory>
#include <mutex>

inline namespace vxdsp {

// Work that an engine needs and that takes too long for the audio thread: filters to design, responses to transform.
// Any thread may request it. If the request comes from a thread that plays live, one background thread does the work
// for all engines; otherwise, and in offline renders, it is done when Request returns, so that the next frame has it.
// The work runs on one thread at a time, reads only values that any thread may change, and hands over its result.
class CPreparation
{
public:
    explicit CPreparation(std::function<void()> work);
    ~CPreparation(); // waits for a run in progress
    CPreparation(const CPreparation&) = delete;
    CPreparation& operator=(const CPreparation&) = delete;

    void Request();
    // For engines, before each block: finishes work that was requested live, if the block is rendered offline
    void FinishOffline()
    {
        if (!m_pTask->IsDone())
            Finish();
    }

private:
    friend class CPreparer;
    struct TTask
    {
        bool IsDone() const { return m_uDone == m_uRequests; }
        void Run();

        std::mutex m_Mutex; // held while it works
        std::function<void()> m_Work;
        std::atomic<unsigned> m_uRequests{ 0 }, m_uDone{ 0 };
    };
    void Finish();

    const std::shared_ptr<TTask> m_pTask;
    const std::shared_ptr<class CPreparer> m_pPreparer;
};
}
