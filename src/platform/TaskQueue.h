#pragma once
#include <functional>
#include <memory>

// Work on several threads at once: as many as there are processors, shared by everybody. Not for the audio thread.
class TaskQueue
{
public:
    enum class Priority { Background, Low, Default, High }; // decides only which waiting task comes first

    explicit TaskQueue(char const* pLabel, Priority ePriority = Priority::Default); // the label is for people
    static TaskQueue& Global(Priority ePriority = Priority::Default);

    // Runs on some thread, side by side with others; the queue need not live that long
    void Async(std::function<void()> task);
    void Sync(const std::function<void()>& task) { task(); } // on the caller's thread

private:
    friend class TaskGroup;
    Priority m_ePriority;
};

// Tasks that somebody waits for
class TaskGroup
{
public:
    TaskGroup();
    ~TaskGroup(); // waits
    TaskGroup(const TaskGroup&) = delete;
    TaskGroup& operator=(const TaskGroup&) = delete;

    void Async(TaskQueue& queue, std::function<void()> task);
    // Until all have run. Takes on those that wait for a thread, so that a task may wait for a group of its own.
    void Wait();

    struct TCount;

private:
    std::shared_ptr<TCount> m_pCount;
};
