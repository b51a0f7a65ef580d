#include "platform/TaskQueue.h"
#include "platform/Denormals.h"
#include "platform/KolxObject.h"
#include "platform/OfProcess.h"
#include "platform/SystemServices.h"
#include "platform/Thread.h"
#include <algorithm>
#include <condition_variable>
#include <deque>
#include <exception>
#include <thread>

inline namespace vxdsp {

struct TaskGroup::TCount
{
    size_t m_uOpen = 0; // tasks that have not ended; protected by the pool's lock
};

namespace {
struct TTask
{
    std::function<void()> m_Run;
    std::shared_ptr<TaskGroup::TCount> m_pGroup; // may be null
};

void Run(const std::function<void()>& task)
{
    const KolxReleaseScope scope; // these threads never end, so objects lent to a task are released after it
    const CFlushDenormals flush;
#ifdef VXDSP_DEBUG
    task();
#else
    try {
        task();
    } catch (const std::exception& e) {
        SystemLog(1, "A task failed: %s", e.what());
    } catch (...) {
        SystemLog(1, "A task failed");
    }
#endif
}

class CPool
{
public:
    static CPool& Get()
    {
        static const struct TEnd
        {
            ~TEnd() { OfProcess<CPool>().Stop(); }
        } s_End;
        return OfProcess<CPool>();
    }

    void Add(TaskQueue::Priority ePriority, TTask task)
    {
        {
            const std::lock_guard<std::mutex> lock(m_Mutex);
            if (m_vThreads.empty() && !m_bStop) // not before: a forked child may only start another program
                StartThreads();
            if (task.m_pGroup)
                ++task.m_pGroup->m_uOpen;
            m_aTasks[size_t(ePriority)].push_back(std::move(task));
        }
        m_Changed.notify_all(); // all, because threads that wait for a group may take the task, too
    }

    void Wait(const std::shared_ptr<TaskGroup::TCount>& pGroup)
    {
        std::unique_lock<std::mutex> lock(m_Mutex);
        while (pGroup->m_uOpen > 0)
            if (!RunOne(lock, [&](const TTask& task) { return task.m_pGroup == pGroup; }))
                m_Changed.wait(lock);
    }

private:
    void StartThreads()
    {
        const unsigned uThreads = std::max(std::thread::hardware_concurrency(), 1u);
        for (unsigned i = 0; i < uThreads; ++i)
            m_vThreads.emplace_back([this] { Work(); });
    }

    void Stop() // then tasks that have not begun run only if somebody waits for them
    {
        {
            const std::lock_guard<std::mutex> lock(m_Mutex);
            m_bStop = true;
        }
        m_Changed.notify_all();
        for (CThread& thread : m_vThreads)
            thread.Join();
    }

    void Work()
    {
        BeginThread("Tasks");
        std::unique_lock<std::mutex> lock(m_Mutex);
        while (!m_bStop)
            if (!RunOne(lock, [](const TTask&) { return true; }))
                m_Changed.wait(lock);
    }

    // Runs the first task that suits, without holding the lock meanwhile; false if there is none
    template <class F> bool RunOne(std::unique_lock<std::mutex>& lock, F&& suits)
    {
        for (size_t i = std::size(m_aTasks); i-- > 0;) {
            const auto it = std::find_if(m_aTasks[i].begin(), m_aTasks[i].end(), suits);
            if (it == m_aTasks[i].end())
                continue;
            TTask task = std::move(*it);
            m_aTasks[i].erase(it);
            lock.unlock();
            Run(task.m_Run);
            task.m_Run = nullptr; // releases what the task holds before anybody hears that it has ended
            lock.lock();
            if (task.m_pGroup && --task.m_pGroup->m_uOpen == 0)
                m_Changed.notify_all();
            return true;
        }
        return false;
    }

    std::mutex m_Mutex;
    std::condition_variable m_Changed;
    std::deque<TTask> m_aTasks[4]; // by priority
    std::deque<CThread> m_vThreads;
    bool m_bStop = false;
};
}

TaskQueue::TaskQueue(char const*, Priority ePriority) : m_ePriority(ePriority) {}

TaskQueue& TaskQueue::Global(Priority ePriority)
{
    static TaskQueue s_aQueues[] = { TaskQueue("background", Priority::Background), TaskQueue("low", Priority::Low),
                                     TaskQueue("default", Priority::Default), TaskQueue("high", Priority::High) };
    return s_aQueues[size_t(ePriority)];
}

void TaskQueue::Async(std::function<void()> task) { CPool::Get().Add(m_ePriority, { std::move(task), nullptr }); }

TaskGroup::TaskGroup() : m_pCount(std::make_shared<TCount>()) {}
TaskGroup::~TaskGroup() { Wait(); }
void TaskGroup::Async(TaskQueue& queue, std::function<void()> task)
{
    CPool::Get().Add(queue.m_ePriority, { std::move(task), m_pCount });
}
void TaskGroup::Wait() { CPool::Get().Wait(m_pCount); }
}
