/*
 * Runs requested work either at once or on a shared background thread. Request counts the request
 * and asks CRenderThread::IsLive: a live thread only wakes the CPreparer, any other runs the task
 * itself. Both ways end in TTask::Run, whose mutex admits one thread at a time and which skips
 * work that is already done. CPreparer is shared by all CPreparation objects and ends with the
 * last of them.
 */
#include "platform/Preparation.h"
#include "platform/MainLoop.h"
#include "platform/OfProcess.h"
#include "platform/RenderThread.h"
#include "platform/Worker.h"
#include <vector>

inline namespace vxdsp {

thread_local CRenderThread::EWork CRenderThread::s_eWork = kNothing;
thread_local bool CRenderThread::s_bPlayed = false;

bool CRenderThread::IsLive() { return (s_eWork == kNothing ? s_bPlayed : s_eWork == kPlays) && !IsMainThread(); }

// Runs the work of all CPreparation objects on one thread, which exists as long as any of them does
class CPreparer
{
public:
    using TTask = CPreparation::TTask;

    static std::shared_ptr<CPreparer> Get()
    {
        static std::mutex s_Mutex;
        // A fork waits for work in progress, because what it has locked would stay locked in the child
        constexpr auto unlock = [] { s_Working.unlock(); };
        [[maybe_unused]] static const int s_iStatus = pthread_atfork([] { s_Working.lock(); }, unlock, unlock);
        std::weak_ptr<CPreparer>& shared = OfProcess<std::weak_ptr<CPreparer>>();
        const std::lock_guard lock(s_Mutex);
        auto p = shared.lock();
        if (!p)
            shared = p = std::make_shared<CPreparer>();
        return p;
    }

    void Add(std::shared_ptr<TTask> pTask)
    {
        const std::lock_guard lock(m_Mutex);
        m_vpTasks.push_back(std::move(pTask));
    }
    void Remove(std::shared_ptr<TTask> const& pTask)
    {
        const std::lock_guard lock(m_Mutex);
        std::erase(m_vpTasks, pTask);
    }
    void Wake() { m_Worker.Request(); }

private:
    void Run()
    {
        const std::lock_guard working(s_Working);
        // Copied, so that engines can be added or removed during long work; the shared pointers
        // keep the tasks alive.
        std::vector<std::shared_ptr<TTask>> vpWaiting;
        {
            const std::lock_guard lock(m_Mutex);
            for (auto const& pTask : m_vpTasks)
                if (!pTask->IsDone())
                    vpWaiting.push_back(pTask);
        }
        for (auto const& pTask : vpWaiting)
            pTask->Run();
    }

    static inline std::mutex s_Working;
    std::mutex m_Mutex; // protects only the list
    std::vector<std::shared_ptr<TTask>> m_vpTasks;
    CWorker m_Worker{ "Preparations", [this] { Run(); } }; // the last member, so that its thread ends first
};

void CPreparation::TTask::Run()
{
    const std::lock_guard lock(m_Mutex);
    // Read before the work. If request 4 arrives while the work for 3 runs, m_uDone becomes 3 and
    // the task still counts as waiting.
    const unsigned uRequests = m_uRequests;
    if (uRequests == m_uDone || !m_Work)
        return;
    m_Work();
    m_uDone = uRequests;
}

CPreparation::CPreparation(std::function<void()> work)
    : m_pTask(std::make_shared<TTask>()), m_pPreparer(CPreparer::Get())
{
    // Set before Add, after which the background thread can see the task.
    m_pTask->m_Work = std::move(work);
    m_pPreparer->Add(m_pTask);
}

CPreparation::~CPreparation()
{
    m_pPreparer->Remove(m_pTask);
    const std::lock_guard lock(m_pTask->m_Mutex);
    // A copied list in CPreparer::Run may still hold the task; without work, its Run returns at
    // once.
    m_pTask->m_Work = nullptr;
}

void CPreparation::Request()
{
    // Counted before Wake, or the thread could find nothing to do. The work itself must not call
    // this, as Run would lock its mutex twice.
    ++m_pTask->m_uRequests;
    if (CRenderThread::IsLive())
        m_pPreparer->Wake();
    else
        m_pTask->Run();
}

void CPreparation::Finish()
{
    if (!CRenderThread::IsLive())
        m_pTask->Run();
}
}
