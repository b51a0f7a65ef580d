/*
 * Converts between parameter positions, note lengths, their names and free times or rates. Index
 * and Position translate between a position and a table entry, while FromFree and ToFree need the
 * tempo that GetTempo reads from the musical context.
 */
#include "params/NoteValues.h"
#include "params/CTRLDelegate.h"
#include "params/NumberText.h"
#include "platform/MusicalContext.h"
#include <algorithm>
#include <cstring>

inline namespace vxdsp {

// Values are shares of a 4/4 bar, so 1/4t is 1/4 * 2/3 = 1/6 and 1/8d is 1/8 * 1.5 = 3/16. They
// must rise steadily, since Position searches by the middle between neighbours.
tSyncEntryData const CNoteValues::s_aDefault[kNumDefault] = {
    { 1.0f / 96, "1/64t" }, { 1.0f / 64, "1/64" },   { 1.0f / 48, "1/32t" }, { 3.0f / 128, "1/64d" }, { 1.0f / 32, "1/32" },  { 1.0f / 24, "1/16t" },
    { 3.0f / 64, "1/32d" }, { 1.0f / 16, "1/16" },   { 1.0f / 12, "1/8t" },  { 3.0f / 32, "1/16d" },  { 1.0f / 8, "1/8" },    { 1.0f / 6, "1/4t" },
    { 3.0f / 16, "1/8d" },  { 1.0f / 4, "1/4" },     { 1.0f / 3, "1/2t" },   { 3.0f / 8, "1/4d" },    { 1.0f / 2, "1/2" },    { 3.0f / 4, "1/2d" },
    { 1.0f, "1 Bar" },      { 1.5f, "1.5 Bars" },    { 2.0f, "2 Bars" },     { 3.0f, "3 Bars" },      { 4.0f, "4 Bars" },     { 5.0f, "5 Bars" },
    { 6.0f, "6 Bars" },     { 8.0f, "8 Bars" },      { 10.0f, "10 Bars" },   { 12.0f, "12 Bars" },    { 16.0f, "16 Bars" },   { 20.0f, "20 Bars" },
    { 24.0f, "24 Bars" },   { 28.0f, "28 Bars" },    { 32.0f, "32 Bars" },
};

CNoteValues::CNoteValues(long lCount, tSyncEntryData const* pTable, float fBarValue, bool bBackwards)
    : m_pTable(pTable ? pTable : s_aDefault), m_lCount(pTable                               ? std::max(lCount, 1L)
                                                       : lCount < 1 || lCount > kNumDefault ? kNumDefault
                                                                                            : lCount),
      m_fBarValue(pTable ? fBarValue : 1.0f), m_bBackwards(bBackwards)
{}

long CNoteValues::Index(long p, long lMax) const
{
    // With 33 entries and lMax 127, position 64 gives 17.13 and so entry 17. Position 127 would
    // give 33, hence the clamp to 32.
    const long k = lMax > 0 ? long(double(m_lCount) * double(p) / double(lMax) + 0.5) : 0;
    return std::clamp(k, 0L, m_lCount - 1);
}

// Values beyond the table take its longest or shortest entry
long CNoteValues::Position(float fValue, long lMax) const
{
    long k = 0;
    for (; k < m_lCount - 1; ++k) {
        const float fMiddle = 0.5f * (Entry(k).value + Entry(k + 1).value);
        if (m_bBackwards ? fValue >= fMiddle : fValue < fMiddle)
            return long(double(k) / double(m_lCount) * double(lMax) + 0.5);
    }
    // The last entry takes lMax - 1 if that position still leads to it, as 126 does with 33
    // entries, and otherwise lMax.
    return Index(lMax - 1, lMax) == k ? std::max(lMax - 1, 0L) : lMax;
}

bool CNoteValues::PositionOfText(char const* pText, long lMax, long& p) const
{
    p = 0;
    if (!pText)
        return false;
    int iBest = kFitsNot;
    // Only a better fit replaces the last one, so the lowest of equally good positions wins.
    for (long i = 0; i <= lMax; ++i)
        if (const int iFit = FitOfText(At(i, lMax).name, pText); iFit > iBest) {
            iBest = iFit;
            p = i;
        }
    return iBest != kFitsNot;
}

bool CNoteValues::GetTempo(CCTRLDelegate& delegate, TTempo& tempo)
{
    const CMusicalContext context(std::max(delegate.GetLastBlockPosition(), 0L), 1, 0.0f, nullptr, false);
    if (context.lTempo <= 0 || context.lNumerator <= 0 || context.lDenominator <= 0)
        return false;
    // The context's tempo is in thousandths: 120000 gives 2000 ms for 4/4, and 1500 ms for a 3/4
    // bar.
    tempo.dFourFourMs = 4.0 * 60000.0 / (double(context.lTempo) * 0.001);
    tempo.dBarMs = tempo.dFourFourMs * double(context.lNumerator) / double(context.lDenominator);
    return true;
}

static double MsPerUnit(char const* pUnit)
{
    // 0 marks a unit that isn't a time; the callers then treat the value as a rate in Hz.
    return std::strcmp(pUnit, "s") == 0 ? 1000.0 : std::strcmp(pUnit, "ms") == 0 ? 1.0 : 0.0;
}

float CNoteValues::FromFree(float fValue, char const* pUnit, TTempo const& tempo) const
{
    constexpr double kVeryLongMs = 1e12; // the period of 0 Hz
    const double dUnit = MsPerUnit(pUnit);
    const double dMs = std::min(dUnit > 0.0     ? dUnit * double(fValue)
                                : fValue > 0.0f ? 1000.0 / double(fValue)
                                                : kVeryLongMs,
                                kVeryLongMs);
    // Lengths below a bar count in 4/4 shares, longer ones in real bars. At 120 bpm in 3/4, 500 ms
    // gives 0.25, and 3000 ms gives two bars.
    return float(dMs < tempo.dBarMs ? dMs / tempo.dFourFourMs : double(m_fBarValue) * dMs / tempo.dBarMs);
}

float CNoteValues::ToFree(float fValue, char const* pUnit, TTempo const& tempo) const
{
    // Not an exact inverse: in 3/4, both 0.75 and one bar last 1500 ms at 120 bpm, which FromFree
    // turns into one bar.
    const double dMs =
        fValue < m_fBarValue ? double(fValue) * tempo.dFourFourMs : tempo.dBarMs * double(fValue) / double(m_fBarValue);
    const double dUnit = MsPerUnit(pUnit);
    return float(dUnit > 0.0 ? dMs / dUnit : 1000.0 / dMs);
}
}
