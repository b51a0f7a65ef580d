/*
 * Posts values from one side and reads them as the screen would, checking how each way of
 * combining treats several posts, the passing of time and infinity. Values belong to an owner's
 * address and disappear with their CSyncValues. The second test posts from another thread while
 * the list of definitions keeps changing.
 */
#include "platform/MainLoop.h"
#include "platform/SyncValues.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <atomic>
#include <cmath>
#include <thread>

TEST_CASE("Sync values show what was posted since the last look, each in its way")
{
    UISyncManager* const p = UISyncManager::SharedInstance(0);
    struct TCase
    {
        UIPostProcessAlg m_eAlg;
        double m_dShown;
    };
    for (const TCase c : { TCase{ kSyncLatest, -3.0 },
                           { UIPostProcessAlg(2), -3.0 },
                           { kSyncMaximum, 4.0 },
                           { kSyncMinimum, -3.0 },
                           { kSyncMean, 1.0 },
                           { kSyncPeak, 4.0 } }) {
        CSyncValues values(&c);
        values.Define(3, "Level", -60.0, 0.0, -60.0, c.m_eAlg, 20.0);
        CHECK(p->GetValueForNextUIScreenUpdate(values.ID(3)) == -60.0);
        // From 2, 4 and -3 the mean is 3 / 3 = 1, the maximum and peak are 4, and the latest and
        // minimum are -3.
        for (double d : { 2.0, 4.0, -3.0 })
            values.Post(3, d, 0);
        CHECK(p->GetValueForNextUIScreenUpdate(values.ID(3)) == c.m_dShown);
        MainLoop::Advance(0.4);
        // A peak falls by 20 per second: 0.4 seconds take 8 from 4.0. The others hold their value
        // this long.
        if (c.m_eAlg == kSyncPeak) // real time adds to it: a little more on a busy machine
            CHECK(std::abs(p->GetValueForNextUIScreenUpdate(values.ID(3)) - (4.0 - 8.0)) < 1.0);
        else
            CHECK(p->GetValueForNextUIScreenUpdate(values.ID(3)) == c.m_dShown);
        MainLoop::Advance(4.0);
        CHECK(p->GetValueForNextUIScreenUpdate(values.ID(3)) == -60.0);
        // The upper bound 0.0 stands in for it, since an infinite peak would never fall.
        values.Post(3, INFINITY, 0); // counts as the most, and doesn't stay
        CHECK(p->GetValueForNextUIScreenUpdate(values.ID(3)) == 0.0);
        MainLoop::Advance(4.0);
        CHECK(p->GetValueForNextUIScreenUpdate(values.ID(3)) == -60.0);
    }
    CHECK(p->List().empty()); // they go with their owner
}

TEST_CASE("Sync values may be posted while others are defined")
{
    int iOwner;
    CSyncValues values(&iOwner);
    values.Define(1, "Level", 0.0, 1.0, 0.0, kSyncMaximum);
    std::atomic<bool> bDone{ false };
    std::thread audio([&] {
        for (int i = 0; i < 100000; ++i)
            values.Post(1, 1.0, i);
        bDone = true;
    });
    double dMost = 0.0;
    while (!bDone) {
        int iOther;
        CSyncValues others(&iOther);
        others.Define(2, "Other", 0.0, 1.0, 0.0, kSyncLatest);
        // A look takes what was posted since the previous one, so the 1.0 may show up in any
        // round; the largest is kept, and a last look follows the join.
        dMost = std::max(dMost, UISyncManager::SharedInstance(0)->GetValueForNextUIScreenUpdate(values.ID(1)));
    }
    audio.join();
    dMost = std::max(dMost, UISyncManager::SharedInstance(0)->GetValueForNextUIScreenUpdate(values.ID(1)));
    CHECK(dMost == 1.0);
}
