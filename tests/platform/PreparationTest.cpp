/*
 * Asks for preparation from threads in different roles and checks on which thread the work runs,
 * then lets two threads change values while the work reads them. The role comes from a
 * CRenderThread that lives on the asking thread during the request. FinishOffline comes before the
 * results are read, so that work done elsewhere has ended.
 */
#include "platform/Preparation.h"
#include "platform/RenderThread.h"
#include <doctest/doctest.h>
#include <thread>

TEST_CASE("Preparation: done on return, except where somebody listens")
{
    static constexpr struct
    {
        char const* m_pWhere;
        bool m_bMain;
        CRenderThread::EWork m_eWork;
        // The first says that the thread has already finished a block before it asks, the second
        // that the work must run on another thread.
        bool m_bBetweenBlocks, m_bAside;
    } kCases[] = {
        { "a block on the main thread", true, CRenderThread::kPlays, false, false },
        { "a loader's thread", false, CRenderThread::kNothing, false, false },
        { "an offline render", false, CRenderThread::kRendersOffline, true, false },
        { "a block on the audio thread", false, CRenderThread::kPlays, false, true },
        { "automation on the audio thread", false, CRenderThread::kNothing, true, true },
        { "a reset on the audio thread", false, CRenderThread::kPrepares, true, false },
    };
    for (auto const& c : kCases) {
        CAPTURE(c.m_pWhere);
        std::thread::id worked;
        CPreparation preparation([&] { worked = std::this_thread::get_id(); });
        std::thread::id asked;
        const auto ask = [&] {
            // The object ends with this statement, leaving a thread that has played but isn't in a
            // block.
            if (c.m_bBetweenBlocks)
                CRenderThread block(CRenderThread::kPlays);
            const CRenderThread thread(c.m_eWork);
            asked = std::this_thread::get_id();
            preparation.Request();
        };
        c.m_bMain ? ask() : std::thread(ask).join();
        preparation.FinishOffline(); // waits for a run in progress
        CHECK((worked == asked) == !c.m_bAside);
        // A default id belongs to no thread, so this fails if the work never ran.
        CHECK(worked != std::thread::id());
    }
}

TEST_CASE("Preparation: knows every change, whoever asks, and ends before what it works on")
{
    constexpr int kChanges = 20000;
    for (int iRound = 0; iRound < 3; ++iRound) {
        std::atomic<int> aiValues[2] = {};
        int aiSeen[2] = {};
        // Declared after both arrays and so destroyed before them: its work still uses them when
        // the last round breaks off.
        CPreparation preparation([&] {
            for (int i = 0; i < 2; ++i)
                aiSeen[i] = aiValues[i];
        });
        const auto change = [&](int i) {
            const CRenderThread thread(CRenderThread::kPlays);
            for (int n = 0; n < kChanges; ++n) {
                // The value changes before the request, so the run that answers the last request
                // must see the final count.
                ++aiValues[i];
                preparation.Request();
            }
        };
        std::thread live(change, 0);
        change(1);
        live.join();
        if (iRound == 2)
            break; // in the middle of its work
        preparation.FinishOffline();
        CHECK(aiSeen[0] == kChanges);
        CHECK(aiSeen[1] == kChanges);
    }
}
