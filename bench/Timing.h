#pragma once
#include "platform/Denormals.h"
#include <algorithm>
#include <chrono>

// Nanoseconds a call: the best of several runs of iCalls, so that interruptions don't count
template <class F> double Nanoseconds(F&& call, int iCalls = 200)
{
    const CFlushDenormals flush; // as hosts do
    double dBest = 1e30;
    for (int iRun = 0; iRun < 30; ++iRun) {
        const auto tStart = std::chrono::steady_clock::now();
        for (int i = 0; i < iCalls; ++i)
            call();
        dBest = std::min(dBest,
                         std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - tStart).count() /
                             iCalls);
    }
    return dBest;
}
