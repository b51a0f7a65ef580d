// Parameters whose values stand in a list: preferred numbers and tables
#include "params/ScaleControllers.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

namespace {
// One decade of each series of preferred numbers, times 10 (ISO 3)
struct TSeries
{
    int m_iCount;
    // Half a step of the series as a ratio: with 5 numbers per decade it is 10^(1/10) = 1.2589.
    // Series and MapValueToFaderPos use it to decide which number is close enough.
    float m_fTolerance;
    float m_aValues[40];
};
} // namespace
// Indexed by CCTRLRenard::type, so the rows must stay in the order of that enum.
static constexpr TSeries kSeries[] = {
    { 5, 1.2589254f, { 10, 16, 25, 40, 63 } },
    { 10, 1.1220185f, { 10, 12.5f, 16, 20, 25, 31.5f, 40, 50, 63, 80 } },
    { 20, 1.0592537f, { 10, 11.2f, 12.5f, 14, 16, 18, 20, 22.4f, 25, 28, 31.5f, 35.5f, 40, 45, 50, 56, 63, 71, 80, 90 } },
    { 40, 1.0292006f, { 10, 10.6f, 11.2f, 11.8f, 12.5f, 13.2f, 14, 15, 16, 17, 18, 19, 20, 21.2f, 22.4f, 23.6f, 25, 26.5f, 28, 30,
                        31.5f, 33.5f, 35.5f, 37.5f, 40, 42.5f, 45, 47.5f, 50, 53, 56, 60, 63, 67, 71, 75, 80, 85, 90, 95 } },
    { 10, 1.1220185f, { 10, 12.5f, 16, 20, 25, 32, 40, 50, 63, 80 } },
    { 20, 1.0592537f, { 10, 11, 12.5f, 14, 16, 18, 20, 22, 25, 28, 32, 36, 40, 45, 50, 56, 63, 71, 80, 90 } },
    { 40, 1.0292006f, { 10, 10.5f, 11, 12, 12.5f, 13, 14, 15, 16, 17, 18, 19, 20, 21, 22, 24, 25, 26, 28, 30,
                        32, 34, 36, 38, 40, 42, 45, 48, 50, 53, 56, 60, 63, 67, 71, 75, 80, 85, 90, 95 } },
    { 5, 1.2589254f, { 10, 15, 25, 40, 60 } },
    { 10, 1.1220185f, { 10, 12, 15, 20, 25, 30, 40, 50, 60, 80 } },
    { 20, 1.0592537f, { 10, 11, 12, 14, 16, 18, 20, 22, 25, 28, 30, 35, 40, 45, 50, 55, 60, 70, 80, 90 } },
};

// Walks the decades upwards and keeps what lies within half a step of the range, with at most one
// number above fMax. R5 from 20 to 60 gives 16, 25, 40, 63, because 16 passes 20 / 1.2589 = 15.9.
// iStep counts anew in each decade: R10 with step 3 gives 10, 20, 40, 80, 100.
std::vector<float> CCTRLRenard::Series(float fMin, float fMax, type eType, int iStep)
{
    std::vector<float> vValues;
    // The negated tests also catch NaN. A minimum of 0 has no logarithm, and with an infinite
    // maximum or a step of 0 the loops would not end.
    if (!(fMin > 0.0f) || !(fMax >= fMin) || !std::isfinite(fMax) || iStep < 1)
        return vValues;
    const TSeries& series = kSeries[std::clamp(int(eType), 0, 9)];
    // The entries are times 10, hence one decade less: for 20 the exponent is 1 - 1 = 0 and the
    // first candidate is 10.
    for (int iDecade = int(std::floor(std::log10(fMin))) - 1;; ++iDecade)
        for (int i = 0; i < series.m_iCount; i += iStep) {
            const float v = float(std::pow(10.0, iDecade) * double(series.m_aValues[i]));
            if (v > series.m_fTolerance * fMax)
                return vValues;
            if (v >= fMin / series.m_fTolerance)
                vValues.push_back(v);
            if (v > fMax)
                return vValues;
        }
}

// The base class needs the last position before m_vValues exists, so the list is made twice from
// the same arguments. An invalid range gives an empty list and a last position of -1.
CCTRLRenard::CCTRLRenard(char const* pName, char const* pShortName, char const* pUnit, float fMin, float fMax,
                         type eType, int iStep, CCTRLDelegate* pDelegate, bool bPlusSign, char const* pFormat,
                         long lDigits)
    : CCTRLController(pName, pShortName, pUnit, long(Series(fMin, fMax, eType, iStep).size()) - 1, pDelegate, bPlusSign,
                      pFormat, lDigits),
      m_vValues(Series(fMin, fMax, eType, iStep)), m_fTolerance(kSeries[std::clamp(int(eType), 0, 9)].m_fTolerance)
{
    SetPresetValue(fMin);
}

bool CCTRLRenard::MapFaderPosToValue(long p, float& fValue) const
{
    if (p < 0 || size_t(p) >= m_vValues.size())
        return false;
    fValue = m_vValues[p];
    return true;
}

bool CCTRLRenard::MapValueToFaderPos(float fValue, long& p) const
{
    if (m_vValues.empty() || !(fValue >= m_vValues.front() && fValue <= m_vValues.back()))
        return false;
    // Takes the first entry that reaches the value when raised by half a step. Between 16 and 25,
    // the value 20 goes to 16 (16 * 1.2589 = 20.1) and 21 goes to 25. Such an entry exists, as the
    // last one is not below the value.
    p = std::partition_point(m_vValues.begin(), m_vValues.end(), [&](float v) { return m_fTolerance * v < fValue; }) -
        m_vValues.begin();
    return true;
}

CCTRLTable::CCTRLTable(char const* pName, char const* pShortName, char const* pUnit, long lMaxPosition,
                       CCTRLDelegate* pDelegate, bool bPlusSign, char const* pFormat, std::vector<float>& vTable,
                       float fSampleRate)
    : CCTRLController(pName, pShortName, pUnit, lMaxPosition, pDelegate, bPlusSign, pFormat, 0), m_vTable(vTable),
      m_fLimit(0.5f * fSampleRate)
{}

bool CCTRLTable::MapFaderPosToValue(long p, float& fValue) const
{
    // -1 means no override, so without the first test position -1 would match it.
    if (p >= 0 && p == m_lOverridePosition) {
        fValue = m_fOverride;
        return true;
    }
    if (p < 0 || size_t(p) >= m_vTable.size()) {
        fValue = 1000.0f;
        return false;
    }
    fValue = m_vTable[p];
    return true;
}

bool CCTRLTable::MapValueToFaderPos(float fValue, long& p) const
{
    const auto it = std::lower_bound(m_vTable.begin(), m_vTable.end(), fValue);
    // With entries 20, 21 and 22, the value 20.5 goes to position 1. Past the last entry p is the
    // last position, and the result is true only while the override holds this very value.
    p = std::min(long(it - m_vTable.begin()), long(m_vTable.size()) - 1);
    return it != m_vTable.end() || (m_lOverridePosition >= 0 && fValue == m_fOverride);
}

void CCTRLTable::CheckForSpecialValue(float fValue, long& p)
{
    const float fBefore = GetValue();
    m_lOverridePosition = -1;
    MapValueToFaderPos(fValue, p);
    if (p >= 0 && m_vTable[p] != fValue) {
        m_fOverride = fValue;
        m_lOverridePosition = p;
    }
    InvalidateValue();
    if (GetValue() != fBefore)
        m_bNewValue = true;
}

bool CCTRLTable::SetValue(float fValue, long lMode, CDEPDependency* pSender, long lCause, EventSource eSource)
{
    long p = 0;
    if (std::isfinite(fValue) && !ValueLoadingBlockedByRestriction()) {
        // At 44100 Hz a table that ends at 20000 takes values up to 22050, while one that goes
        // higher keeps all its entries. back() needs a table that is not empty.
        fValue = std::clamp(fValue, 0.0f, std::max(m_fLimit, m_vTable.back())); // settings may contain any number
        CheckForSpecialValue(fValue, p);
    }
    return CCTRLController::SetValue(fValue, lMode, pSender, lCause, eSource);
}

bool CCTRLTable::MapStringToFaderPos(char const* pText, long& p)
{
    float fValue;
    if (!ConvertStringToValue(pText, fValue) || fValue < 0.0f || fValue >= m_fLimit)
        return false;
    // Sets the override before the fader moves; SetFaderPosition keeps it if it gets this same p.
    CheckForSpecialValue(fValue, p);
    return true;
}

void CCTRLTable::SetFaderPosition(long lPosition, long lMode, CDEPDependency* pSender, long lCause, EventSource eSource,
                                  bool bFlag)
{
    if (lPosition != m_lOverridePosition)
        m_lOverridePosition = -1;
    // Exchange clears the flag as it reads it, so a change is announced once.
    if (m_bNewValue.Exchange(false))
        lMode |= kAnnounce; // the value changes even if the fader stays
    CCTRLController::SetFaderPosition(lPosition, lMode, pSender, lCause, eSource, bFlag);
}

namespace {
// Runs of equal steps, in whole units. Each begins where the one before ended and stops before its own end.
struct TRun
{
    int m_iStep, m_iEnd;
};
} // namespace
static std::vector<float> MakeTable(int iFirst, std::initializer_list<TRun> runs, float fUnit)
{
    std::vector<float> vTable;
    // iFirst carries over from one run to the next, and counting in whole units keeps rounding
    // errors from adding up.
    for (const TRun& run : runs)
        for (; iFirst < run.m_iEnd; iFirst += run.m_iStep)
            vTable.push_back(float(iFirst) * fUnit);
    // The runs leave out their ends, so the last one is added here.
    vTable.push_back(float(iFirst) * fUnit);
    return vTable;
}

CCTRLTable* CCTRLTable::CreateTestOscTable(CCTRLDelegate* pDelegate, float fSampleRate)
{
    // From 20 Hz in steps of 1 Hz up to 20000 Hz in steps of 500 Hz.
    std::vector<float> vTable = MakeTable(2000,
                                          { { 100, 5000 },
                                            { 200, 10000 },
                                            { 500, 20000 },
                                            { 1000, 50000 },
                                            { 2000, 100000 },
                                            { 5000, 200000 },
                                            { 10000, 500000 },
                                            { 20000, 1000000 },
                                            { 50000, 2000000 } },
                                          0.01f);
    return new CCTRLTable("Frequency", "Freq", "Hz", long(vTable.size()) - 1, pDelegate, false, "#5.5", vTable,
                          fSampleRate);
}

CCTRLTable* CCTRLTable::CreateAutoFilterTable(CCTRLDelegate* pDelegate, float fSampleRate)
{
    std::vector<float> vTable = MakeTable(1,
                                          { { 1, 10 },
                                            { 2, 50 },
                                            { 5, 100 },
                                            { 10, 1000 },
                                            { 100, 10000 },
                                            { 1000, 100000 },
                                            { 10000, 1000000 },
                                            { 100000, 10000000 } },
                                          0.001f);
    return new CCTRLTable("LFO Rate", "Rate", "Hz", long(vTable.size()) - 1, pDelegate, false, "#5.3", vTable,
                          fSampleRate);
}
}
