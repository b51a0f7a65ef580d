#pragma once
#include "params/SyncEntry.h"

inline namespace vxdsp {

class CCTRLDelegate;

// The note values of a tempo-synced parameter along its fader
class CNoteValues
{
public:
    static constexpr long kNumDefault = 33;
    static tSyncEntryData const s_aDefault[kNumDefault]; // "1/64t" to "32 Bars"

    // Without a table, the first lCount entries of the default one, 0 for all. fBarValue: the value that stands for one
    // bar. Backwards: the longest comes first.
    CNoteValues(long lCount, tSyncEntryData const* pTable, float fBarValue, bool bBackwards);

    tSyncEntryData const& At(long lPosition, long lMaxPosition) const { return Entry(Index(lPosition, lMaxPosition)); }
    long Position(float fValue, long lMaxPosition) const; // the nearest entry's
    bool PositionOfText(char const* pText, long lMaxPosition, long& lPosition) const;
    float BarValue() const { return m_fBarValue; }

    // Convert between free values (milliseconds, seconds or hertz, as the unit says) and the table's values, at the
    // host's tempo
    struct TTempo
    {
        double dFourFourMs, dBarMs;
    };
    static bool GetTempo(CCTRLDelegate& delegate, TTempo& tempo); // always true; 120 until the host tells one
    float FromFree(float fValue, char const* pUnit, TTempo const& tempo) const;
    float ToFree(float fValue, char const* pUnit, TTempo const& tempo) const;

private:
    tSyncEntryData const& Entry(long k) const { return m_pTable[m_bBackwards ? m_lCount - 1 - k : k]; }
    long Index(long lPosition, long lMaxPosition) const;

    tSyncEntryData const* m_pTable;
    long m_lCount;
    float m_fBarValue;
    bool m_bBackwards;
};
}
