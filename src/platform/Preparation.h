#pragma once
#include <atomic>
#include <functional>
#include <memory>
#include <mutex>

// Work that an engine needs and that takes too long for the audio thread: filters to design, responses to transform.
// Any thread may ask for it. While somebody listens, one thread does it for all engines; everywhere else, and in
// offline renders, it is done on return, so that the next frame has it. It runs on one thread at a time, reads what any
// thread may change, and hands over what it makes.
class CPreparation
{
public:
    explicit CPreparation(std::function<void()> work);
    ~CPreparation(); // waits for a run in progress
    CPreparation(const CPreparation&) = delete;
    CPreparation& operator=(const CPreparation&) = delete;

    void Request();
    // For engines, before each block: an offline render does not start without what was asked for live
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
