#pragma once
#include "Tuning.h"
#include "framework/TestHost.h"
#include <map>

struct TTestNote
{
    double m_dStart, m_dLength; // seconds
    int m_iKey, m_iVelocity = 100;
};

// Plays notes on an instrument. Parameters are set before; others may turn at a time.
inline TSound PlayNotes(CTestPlugIn& plugIn, const std::vector<TTestNote>& vNotes, double dSeconds, long lBlock = 512)
{
    const double dFs = double(plugIn->GetSampleRate());
    TSound out(plugIn.m_vOut.size());
    const long lFrames = long(dSeconds * dFs), lStart = plugIn.m_lPosition;
    for (long lDone = 0; lDone < lFrames; lDone += lBlock) {
        const long n = std::min(lBlock, lFrames - lDone);
        std::multimap<long, std::pair<int, int>> events; // in the order of time
        for (const TTestNote& note : vNotes)
            for (const auto& [dTime, iVelocity] :
                 { std::pair(note.m_dStart, note.m_iVelocity), { note.m_dStart + note.m_dLength, 0 } })
                if (const long l = long(dTime * dFs); l >= lDone && l < lDone + n)
                    events.insert({ l, { note.m_iKey, iVelocity } });
        for (const auto& [lTime, event] : events)
            plugIn.Note(lStart + lTime, event.first, event.second);
        plugIn.Run(n);
        for (size_t c = 0; c < out.size(); ++c)
            out[c].insert(out[c].end(), plugIn.m_vOut[c].begin(), plugIn.m_vOut[c].begin() + n);
    }
    return out;
}

// How far the fundamental lies off a pitch, in cents, within 0.3 seconds
inline double CentsOff(const std::vector<float>& v, double dFrom, double dHz, double dFs)
{
    return CentsOff(v.data() + long(dFrom * dFs), long(0.2 * dFs), long(0.1 * dFs), dHz / dFs);
}
