/*
 * Correlates a processor's output with a sine and a cosine at the input frequency, so a phase
 * shift doesn't change the answer. BeginBlock announces each block's length before the processor
 * gets it.
 */
#pragma once
#include "framework/ProcData.h"
#include <cmath>
#include <vector>

// Feeds a sine through `process(in, out, frames)` in blocks of odd lengths and answers the gain at its frequency,
// measured over the second half
template <class F>
double ToneGain(CProcData& procData, double dFreq, F&& process, double dSeconds = 0.4, float fLevel = 0.001f)
{
    const long lFrames = long(dSeconds * procData.m_fFs);
    const double dStep = 2.0 * M_PI * dFreq / procData.m_fFs;
    std::vector<float> vIn(size_t(procData.m_lMaxFrames)), vOut(vIn.size());
    double dSin = 0.0, dCos = 0.0, dNorm = 0.0;
    for (long lDone = 0, lTurn = 0; lDone < lFrames; ++lTurn) {
        // The buffers hold m_lMaxFrames samples, so that must be at least 100.
        const long lBlock = lTurn % 2 ? 100 : procData.m_lMaxFrames;
        for (long i = 0; i < lBlock; ++i)
            vIn[size_t(i)] = fLevel * float(std::sin(dStep * double(lDone + i)));
        procData.BeginBlock(lBlock);
        process(vIn.data(), vOut.data(), lBlock);
        for (long i = 0; i < lBlock; ++i, ++lDone) {
            if (lDone < lFrames / 2)
                continue;
            // A Hann window, zero at both ends of the second half, so the tone needn't fit in
            // whole periods.
            const double dWindow = 0.5 - 0.5 * std::cos(4.0 * M_PI * double(lDone - lFrames / 2) / double(lFrames));
            dSin += dWindow * vOut[size_t(i)] * std::sin(dStep * double(lDone));
            dCos += dWindow * vOut[size_t(i)] * std::cos(dStep * double(lDone));
            // A squared sine averages one half, so a gain of one answers 1.
            dNorm += dWindow * 0.5;
        }
    }
    return std::hypot(dSin, dCos) / dNorm / fLevel;
}
