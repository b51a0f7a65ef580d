#pragma once
#include "quasar/audio/sources/additive/PartialOscillators.h"

namespace QuasarAudioLib2 {
class ZoneAdditiveData;

// Reads what all partials of a recording are at some time. Each of them goes in straight lines between its points; the
// line that was read last is kept, so that hardly any has to be looked for.
class PartialReader
{
public:
    void reset() { m_uVersion = 0; } // memory that isn't read from is never touched
    // Deviations: from the harmonics, in multiples of the pitch. Partials that there aren't are silent
    void read(const ZoneAdditiveData& data, float fTime, int iCount, float* pLevels, float* pDeviations, float* pPans);

private:
    void seek(const ZoneAdditiveData& data, int i, float fTime);

    uint64_t m_uVersion; // of the data that the lines are from
    int m_iReady;        // partials whose lines are there
    PartialRow m_Starts, m_Ends;
    PartialRow m_aValues[3], m_aSlopes[3]; // level, deviation, pan
    int m_aHints[PartialRow::kMost];
};
}
