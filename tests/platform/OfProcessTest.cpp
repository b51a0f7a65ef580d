/*
 * Forks while a worker, a preparation and a queued main-loop task exist, then lets the child use
 * its own tasks, preparation and render thread. The child returns its count of main-loop runs as
 * its exit status, and the parent checks that status and its own count.
 */
#include "platform/MainLoop.h"
#include "platform/Preparation.h"
#include "platform/RenderThread.h"
#include "platform/SystemServices.h"
#include "platform/TaskQueue.h"
#include "platform/Worker.h"
#include <doctest/doctest.h>
#include <sys/wait.h>
#include <unistd.h>
#include <cstdlib>
#include <thread>

// A forked child may get the sanitizers' locks as its parent's threads held them, and then no thread begins
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
TEST_CASE("A forked child has threads of its own, leaves its parent's work alone, and ends")
{
    TaskGroup().Async(TaskQueue::Global(), [] {});
    const CPreparation ofParent([] {});
    CWorker worker("parent", [] {});
    int iRuns = 0;
    MainQueue::Async([&] { ++iRuns; });
    const pid_t child = fork();
    if (child == 0) {
        // SIGALRM kills a child that hangs, so the wait below ends with a nonzero status.
        alarm(60);
        worker.Stop(); // its thread is missing here
        MainLoop::RunOnce();
        Semaphore done(0);
        TaskQueue::Global().Async([&] { done.Post(); });
        done.Wait();
        CPreparation preparation([&] { done.Post(); });
        std::thread([&] {
            const CRenderThread live(CRenderThread::kPlays);
            preparation.Request();
            done.Wait();
        }).join();
        // This is the child's copy of the count: 0 means that RunOnce ran none of the parent's
        // tasks.
        std::exit(iRuns);
    }
    int iStatus = -1;
    waitpid(child, &iStatus, 0);
    CHECK(iStatus == 0);
    MainLoop::RunOnce();
    CHECK(iRuns == 1);
}
#endif
