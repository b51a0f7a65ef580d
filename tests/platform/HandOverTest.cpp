/*
 * Lets two threads publish pairs made from a shared counter while a third reads, and checks that
 * no pair is torn and the last one holds 40000.
 */
#include "platform/HandOver.h"
#include "platform/Shared.h"
#include <doctest/doctest.h>
#include <thread>

TEST_CASE("Hand-over: the reader only ever sees whole sets, and in the end the newest")
{
    struct TPair
    {
        long m_lA = 0, m_lB = 0;
    };
    THandOver<TPair> handOver;
    TShared<long> lKnob{ 0 };
    TShared<bool> bDone{ false };
    const auto Turn = [&] {
        for (long i = 0; i < 20000; ++i) {
            ++lKnob;
            handOver.Update([&] {
                // Read inside the callback: a value fetched before Update could be older than one
                // already handed over by the other thread.
                const long l = lKnob;
                return TPair{ l, -l };
            });
        }
    };
    bool bWhole = true;
    std::thread reader([&] {
        while (!bDone) {
            const TPair& pair = handOver.Latest();
            bWhole = bWhole && pair.m_lA == -pair.m_lB;
        }
    });
    std::thread first(Turn), second(Turn);
    first.join();
    second.join();
    bDone = true;
    reader.join();
    CHECK(bWhole);
    CHECK(handOver.Latest().m_lA == 40000);
    CHECK(!handOver.HasNew());
}
