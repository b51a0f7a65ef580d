#pragma once
#include "quasar/audio/sources/additive/PartialOscillators.h"

namespace QuasarAudioLib2 {
class ZoneAdditiveData;

// Reads level, deviation and pan of all partials of a recording at some time, in straight lines between their points.
// The line that was read last is kept for each partial, so that points are rarely searched.
class PartialReader
{
public:
    void reset() { m_uVersion = 0; } // the rest is cleared by read: memory that isn't needed is never touched
    // Deviations: from the harmonics, in multiples of the pitch. Partials that the recording doesn't have are silent
    void read(const ZoneAdditiveData& data, float fTime, int iCount, float* pLevels, float* pDeviations, float* pPans);

private:
    void seek(const ZoneAdditiveData& data, int i, float fTime);

    uint64_t m_uVersion;                   // of the data that the lines come from; 0: none
    int m_iReady;                          // partials that have a line, which may still be empty
    PartialRow m_Starts, m_Ends;           // seconds between which a line holds
    PartialRow m_aValues[3], m_aSlopes[3]; // level, deviation, pan
    int m_aHints[PartialRow::kMost];
};
}
