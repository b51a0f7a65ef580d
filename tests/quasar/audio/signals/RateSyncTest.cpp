/*
 * Checks the tables of tempo-synced rates against the names displayed for them, and the lookup by
 * a setting from 0 to 1. BeatsOf works out the beats from a name alone, so a table and its names
 * can't drift apart unnoticed.
 */
#include "quasar/audio/signals/RateSync.h"
#include "quasar/StringTables.h"
#include <doctest/doctest.h>
#include <cstdlib>
#include <cstring>

// "1/8T" in beats
static float BeatsOf(char const* pName)
{
    // atoi stops at the slash, so "1/8T" starts as 4 beats, becomes 0.5 and ends as 1/3 with the
    // T.
    float fBeats = 4 * float(std::atoi(pName));
    if (char const* pSlash = std::strchr(pName, '/'))
        fBeats /= float(std::atoi(pSlash + 1));
    return std::strchr(pName, 'T') ? fBeats * 2 / 3 : std::strchr(pName, '*') ? fBeats * 1.5f : fBeats;
}

TEST_CASE("Quasar rates: each name stands for the beats beside it")
{
    const struct
    {
        RateSyncTableType m_eRates;
        StringTableType m_eNames;
    } aTables[] = { { kRateSyncAll, kStringsRates }, { kRateSyncLong, kStringsLongRates } };
    for (const auto& table : aTables) {
        int iRates, iNames;
        float const* pRates = getRateSyncTable(table.m_eRates, iRates);
        char const* const* ppNames = getStringTable(table.m_eNames, iNames);
        REQUIRE(iRates == iNames);
        for (int i = 0; i < iRates; ++i) {
            CAPTURE(ppNames[i]);
            CHECK(pRates[i] == doctest::Approx(BeatsOf(ppNames[i])));
            // This also demands that no two entries of a table are equal.
            CHECK(getClosestRateSyncTableIndex(table.m_eRates, pRates[i]) == i);
        }
    }
}

TEST_CASE("Quasar rates: settings between and beyond the entries")
{
    CHECK(getRateSyncTableEntryForValue(kRateSyncAll, 0.5f, false, false) == 1.0f);
    CHECK(getRateSyncTableEntryForValue(kRateSyncAll, 0.5f, false, true) == doctest::Approx(2 / 3.0));
    CHECK(getRateSyncTableEntryForValue(kRateSyncAll, 0.5f / 31, true, false) == doctest::Approx(192));
    CHECK(getRateSyncTableEntryForValue(kRateSyncAll, 1.0f, true, false) == doctest::Approx(1 / 48.0));
    // Settings outside 0 to 1 give 0 beats, so callers must be ready for that before dividing. The
    // search for the closest entry stops at the end of the table instead.
    CHECK(getRateSyncTableEntryForValue(kRateSyncAll, 1.1f, false, false) == 0.0f);
    CHECK(getRateSyncTableEntryForValue(kRateSyncAll, -0.1f, false, false) == 0.0f);
    CHECK(getClosestRateSyncTableIndex(kRateSyncLong, 1000.0f) == 0);
}
