/*
 * Runs real worker threads and checks what their callers rely on: the last request is served,
 * handed-over objects are all destroyed, a given-up job ends early, and an offline renderer waits.
 * The tests synchronise by yielding in loops, mostly until the worker is idle, and read the job's
 * results only after that. The one state outside the tests is the count of living TCounted
 * objects, which has to return to 0.
 */
#include "TempSoundFile.h"
#include "platform/ObjectHandOver.h"
#include "platform/RenderThread.h"
#include "platform/SystemServices.h"
#include "platform/Worker.h"
#include "platform/WorkerThread.h"
#include <doctest/doctest.h>
#include <chrono>
#include <csignal>
#include <thread>

static std::atomic<int> s_iAlive{ 0 };
struct TCounted
{
    explicit TCounted(int i) : m_iValue(i) { ++s_iAlive; }
    ~TCounted() { --s_iAlive; }
    const int m_iValue;
};

TEST_CASE("Worker: serves the last request, objects reach the other side and come back")
{
    constexpr int kLast = 20000;
    {
        // The job uses handOver and iWanted, so both stand before the worker and are destroyed
        // after it.
        TObjectHandOver<TCounted> handOver;
        std::atomic<int> iWanted{ 0 };
        CWorker worker("test", [&] { handOver.Publish(std::make_unique<TCounted>(iWanted)); });
        int iSeen = 0;
        bool bInOrder = true;
        while (iSeen < kLast) {
            if (iWanted < kLast) {
                ++iWanted;
                worker.Request();
            }
            if (const TCounted* const p = handOver.TakeNew()) {
                // The job reads iWanted when it runs, not when it was requested. Values may
                // therefore jump, say from 5 to 9, but may not go back or pass iWanted.
                bInOrder &= p->m_iValue >= iSeen && p->m_iValue <= iWanted;
                iSeen = p->m_iValue;
            }
        }
        CHECK(bInOrder);
        while (!worker.IsIdle())
            std::this_thread::yield();
        handOver.DeleteReturned();
        CHECK(s_iAlive <= 2); // one plays, one may wait
    }
    CHECK(s_iAlive == 0);
}

TEST_CASE("Worker: the host's signals don't reach its thread, except those with which engines stop threads")
{
    sigset_t blocked;
    // With a null set, pthread_sigmask changes nothing and only copies the thread's current mask.
    CWorker worker("signals", [&] { pthread_sigmask(SIG_BLOCK, nullptr, &blocked); });
    worker.Request();
    while (!worker.IsIdle())
        std::this_thread::yield();
    CHECK(sigismember(&blocked, SIGTERM));
    CHECK_FALSE(sigismember(&blocked, SIGUSR1));
    CHECK_FALSE(sigismember(&blocked, SIGRTMAX - 1));
}

TEST_CASE("Worker: once nobody needs its work, it reads no further")
{
    const TTempSoundFile file(std::vector<float>(2000000));
    std::atomic<int> iPieces{ 0 };
    short sStatus = 0;
    CWorker worker("reader", [&] {
        CAudioFileIO io(file.m_Ref, 0);
        sStatus = io.ReadInPieces(0, io.GetNumFrames(), [&](float const*, long, long) {
            ++iPieces;
            // Holds the first piece until Stop gives the job up, so a second piece could only come
            // from reading on.
            while (!IsGivenUp())
                std::this_thread::yield();
        });
    });
    worker.Request();
    while (iPieces == 0)
        std::this_thread::yield();
    worker.Stop();
    CHECK(iPieces == 1);
    CHECK(sStatus == CAudioFileIO::kGivenUp);
}

TEST_CASE("Worker thread: one job at a time, which ends when it is asked to")
{
    VXWorkerThread thread("test");
    const auto untilStopped = [](void* p) {
        while (!static_cast<VXWorkerThread*>(p)->stopRequested())
            std::this_thread::yield();
        return 0;
    };
    CHECK(thread.joinThread(true, false));
    REQUIRE(thread.start(untilStopped, &thread));
    CHECK_FALSE(thread.start(untilStopped, &thread));
    // Asked this way, joinThread leaves the job running and reports false; the next call ends it.
    CHECK_FALSE(thread.joinThread(true, false));
    CHECK(thread.joinThread(false, true));
    CHECK_FALSE(thread.isRunning());
    REQUIRE(thread.start(untilStopped, &thread)); // the old request to stop doesn't reach it
    CHECK(thread.isRunning());
}

TEST_CASE("Worker: whoever renders offline waits for it, on any thread")
{
    std::atomic<bool> bDone{ false };
    CWorker worker("slow", [&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        bDone = true;
    });
    bool bWaited = false;
    worker.Request();
    std::thread([&] {
        const CRenderThread offline(CRenderThread::kRendersOffline);
        // The inner scope must not hide the outer one, or WaitOffline would return during the 50
        // ms sleep and bWaited would stay false.
        const CRenderThread within(CRenderThread::kPlays); // of a plug-in in the plug-in
        worker.WaitOffline();
        bWaited = bDone;
    }).join();
    CHECK(bWaited);
}
