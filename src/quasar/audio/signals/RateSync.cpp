/*
 * Translates between control values, table indices and note lengths in beats. Both lookups get
 * their table and its length from getRateSyncTable, so a new type has to be added there.
 * getMaxModId stands apart and gives the highest number for each type of modulator.
 */
#include "quasar/audio/signals/RateSync.h"
#include <cmath>
#include <iterator>

inline namespace vxdsp {

// Straight values are followed by their triplet, then by the next shorter one, dotted.
static constexpr float s_aRates[] = {
    256, 128, 64, 32, 24, 16, 12, 8, 7, 6, 5, 4, 3, 2, 3 / 2.0f, 1, 2 / 3.0f, 3 / 4.0f, 1 / 2.0f, 1 / 3.0f, 3 / 8.0f,
    1 / 4.0f, 1 / 6.0f, 3 / 16.0f, 1 / 8.0f, 1 / 12.0f, 3 / 32.0f, 1 / 16.0f, 1 / 24.0f, 3 / 64.0f, 1 / 32.0f, 1 / 48.0f,
};
static constexpr float s_aLongRates[] = {
    32, 24, 16, 12, 8, 7, 6, 5, 4, 3, 2, 3 / 2.0f, 1, 2 / 3.0f, 3 / 4.0f, 1 / 2.0f, 1 / 3.0f, 1 / 4.0f, 1 / 8.0f,
    1 / 16.0f, 1 / 32.0f, 1 / 64.0f, 1 / 128.0f,
};
// getRateSyncTable has these lengths as plain numbers, so they must change together.
static_assert(std::size(s_aRates) == 32 && std::size(s_aLongRates) == 23);

float const* getRateSyncTable(RateSyncTableType eType, int& iCount)
{
    iCount = eType == kRateSyncAll ? 32 : 23;
    switch (eType) {
    case kRateSyncAll: return s_aRates;
    // Shares the big table from its fourth entry on: 23 lengths, from 32 down to 1/12 of a beat.
    case kRateSyncDelay: return s_aRates + 3;
    case kRateSyncLong:
    case kRateSyncLongToo: return s_aLongRates;
    default: iCount = 0; return nullptr;
    }
}

float getRateSyncTableEntryForValue(RateSyncTableType eType, float fValue, bool bInterpolate, bool bRound)
{
    int iCount;
    float const* pBeats = getRateSyncTable(eType, iCount);
    const float fX = float(iCount - 1) * fValue;
    const float fIndex = std::trunc(bRound ? fX + 0.5f : fX);
    // Tested before the conversion to int, which is undefined for values out of range. NaN fails
    // the test as well.
    if (!pBeats || !(fIndex >= 0 && fIndex < float(iCount)))
        return 0;
    const int i = int(fIndex);
    if (!bInterpolate || i + 1 >= iCount)
        return pBeats[i];
    // For kRateSyncAll, 0.4 lies at 12.4, which gives 0.6 * 3 + 0.4 * 2 = 2.6 beats.
    const float f = fX - fIndex;
    return (1 - f) * pBeats[i] + f * pBeats[i + 1];
}

int getClosestRateSyncTableIndex(RateSyncTableType eType, float fBeats)
{
    int iCount, iBest = 0;
    float const* pBeats = getRateSyncTable(eType, iCount);
    // Looks at the whole table, since triplets and dotted values break its falling order. In a tie
    // the earlier entry wins: 4.5 finds 5, not 4. An unknown type has no entries and gives 0.
    for (int i = 1; i < iCount; ++i)
        if (std::abs(pBeats[i] - fBeats) < std::abs(pBeats[iBest] - fBeats))
            iBest = i;
    return iBest;
}
}

namespace QuasarAudioLib2 {

int getMaxModId(ModType eType)
{
    static constexpr int kHighest[] = { 0, 15, 15, 15, 15, 34, 16, 15, 15, 3 };
    // A new ModType won't compile until it has an entry here, in the order of the enum.
    static_assert(std::size(kHighest) == kNumModTypes);
    return eType >= 0 && eType < kNumModTypes ? kHighest[eType] : 0;
}
}
