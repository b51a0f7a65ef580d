/*
 * Loads the global queue with nested waits, tasks at static destruction, mixed priorities and a
 * throwing task. Task groups wait for completion; where the order matters, semaphores hold up the
 * threads until everything is queued.
 */
#include "platform/SystemServices.h"
#include "platform/TaskQueue.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <stdexcept>
#include <thread>

TEST_CASE("Tasks: each runs once, and a task may wait for tasks of its own")
{
    std::atomic<int> iDone{ 0 };
    TaskGroup outer;
    for (int i = 0; i < 100; ++i) // more than there are threads, all waiting at once
        outer.Async(TaskQueue::Global(), [&] {
            TaskGroup inner;
            for (int k = 0; k < 10; ++k)
                inner.Async(TaskQueue::Global(TaskQueue::Priority::Low), [&] { ++iDone; });
            inner.Wait();
            ++iDone;
        });
    outer.Wait();
    // 100 outer tasks count once each and 10 times through their inner tasks: 100 * 10 + 100.
    CHECK(iDone == 1100);
}

// Plug-ins in static objects may need tasks when the threads for them have already ended
static struct TLast
{
    // Runs after main has returned, when no test can report a failure any more, so the exit status
    // has to tell. _Exit is used because exit mustn't be called again during static destruction.
    ~TLast()
    {
        std::atomic<int> iDone{ 0 }; // the threads may only begin now
        TaskGroup group;
        for (int i = 0; i < 1000; ++i)
            group.Async(TaskQueue::Global(), [&] { ++iDone; });
        group.Wait();
        if (iDone != 1000)
            std::_Exit(1);
    }
} s_Last;

TEST_CASE("Tasks: the higher priority comes first, equals in order")
{
    const unsigned uThreads = std::max(std::thread::hardware_concurrency(), 1u);
    Semaphore busy(0), go(0), next(0);
    TaskGroup group;
    for (unsigned i = 0; i < uThreads; ++i) // all threads are held up, then one is let go
        group.Async(TaskQueue::Global(TaskQueue::Priority::High), [&] {
            busy.Post();
            go.Wait();
        });
    // Once every thread has reported, none is free to take a task before all four are queued.
    for (unsigned i = 0; i < uThreads; ++i)
        busy.Wait();
    std::string sOrder;
    for (char c : { 'c', 'a', 'd', 'b' })
        TaskQueue("own", c < 'c' ? TaskQueue::Priority::High : TaskQueue::Priority::Background).Async([&, c] {
            sOrder += c;
            next.Post();
        });
    // Just one thread is let go, so the four tasks run one after another and sOrder needs no lock.
    go.Post();
    for (int i = 0; i < 4; ++i)
        next.Wait();
    CHECK(sOrder == "abcd");
    // The remaining threads would otherwise stay blocked for good.
    for (unsigned i = 1; i < uThreads; ++i)
        go.Post();
}

#ifndef VXDSP_DEBUG
TEST_CASE("Tasks: one that throws is logged and over")
{
    // Drops earlier entries, so that the comparison below sees this task's line alone.
    TakeLog();
    TaskGroup group;
    group.Async(TaskQueue::Global(), [] { throw std::runtime_error("no luck"); });
    group.Wait();
    CHECK(TakeLog() == std::vector<std::string>{ "A task failed: no luck" });
}
#endif
