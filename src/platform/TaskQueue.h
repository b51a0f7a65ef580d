#pragma once
#include <functional>
#include <memory>

inline namespace vxdsp {

// Work on several threads at once: as many as there are processors, shared by everybody. Not for the audio thread.
class TaskQueue
{
public:
    enum class Priority { Background, Low, Default, High }; // only decides which waiting task runs first

    explicit TaskQueue(char const* pLabel, Priority ePriority = Priority::Default); // the label has no effect
    static TaskQueue& Global(Priority ePriority = Priority::Default);

    // Runs the task on some thread, in parallel with others; the queue may be deleted before
    void Async(std::function<void()> task);
    void Sync(const std::function<void()>& task) { task(); } // on the caller's thread

private:
    friend class TaskGroup;
    Priority m_ePriority;
};

// Tasks that can be waited for
class TaskGroup
{
public:
    TaskGroup();
    ~TaskGroup(); // waits for all tasks
    TaskGroup(const TaskGroup&) = delete;
    TaskGroup& operator=(const TaskGroup&) = delete;

    void Async(TaskQueue& queue, std::function<void()> task);
    // Waits until all tasks have run. Meanwhile this thread runs those of the group that no other has begun, so that a
    // task may wait for a group of its own.
    void Wait();

    struct TCount;

private:
    std::shared_ptr<TCount> m_pCount;
};
}
