/*
 * Translates the filter types of old presets into today's numbers and keeps the flags and mixes of
 * old filters in order. updateOldFilters walks through the main filters and those of the sources;
 * filters among old effects get their numbers from the same tables while they are read. The two
 * functions for flags share DropWithoutFilter, which can only switch a flag off, so the filters
 * have to be in place before they run.
 */
#include "quasar/FilterInfo.h"
#include "quasar/preset/legacy/OldPresets.h"

namespace QuasarSharedLib2 {

// Reaches filters that are off as well, but not those in effect racks, which callers must handle
// themselves.
template <class F> static void ForEachFilter(QuasarPreset& preset, F&& f)
{
    for (FilterSettings& filter : preset.mainFilters)
        f(filter);
    for (SourceSettings& source : preset.sources)
        for (FilterSettings& filter : source.F)
            f(filter);
}

// Each number from 0 to 32 occurs once, so types only change places: 2 becomes 15, and 8 becomes
// 2. Numbers outside the table count as its first or last entry.
int filterTypeOfVersion6(int iType)
{
    static constexpr int kNew[] = { 0, 1,  15, 16, 17, 18, 19, 20, 2, 3, 21, 22, 23, 24, 25, 26, 4,
                                    5, 27, 28, 29, 30, 31, 32, 6,  7, 8, 9,  10, 11, 12, 13, 14 };
    return kNew[std::clamp(iType, 0, int(std::size(kNew)) - 1)];
}

// Several old types share one new number. Types 0 and 1 both become 4, and only bFat tells them
// apart, so callers must store both results. A negative type turns into a huge unsigned number and
// gives 0, like others beyond the table.
int todaysFilterType(int iType, bool& bFat)
{
    static constexpr int8_t kNew[kNumLegacyFilterTypes] = {
        4,  4,  13, 13, 21, 21, 32, 35, 34, 29, 28, 36, 37, 33, 26, 0,  3,  1,  2,  6,  7,  9,  12, 10, 11, 15, 16,
        17, 20, 18, 19, 23, 24, 0,  3,  1,  2,  6,  7,  9,  12, 10, 11, 15, 16, 17, 20, 18, 19, 23, 24, 0,  3,  1,
        2,  6,  7,  9,  12, 10, 11, 15, 16, 17, 20, 18, 19, 23, 24, 35, 31, 8,  25, 29, 28, 29, 28, 31, 30,
    };
    bFat = iType == 1 || iType == 3 || iType == 5;
    return unsigned(iType) < kNumLegacyFilterTypes ? kNew[iType] : 0;
}

int filterTypeWithoutRemoved(int iType)
{
    // For example, 26 becomes 25, 24 and then 23, while 6 stays. A removed type gets the number
    // before it: 7 becomes 6.
    for (const int iRemoved : { 7, 16, 24 }) // each number is counted after the earlier removals
        iType -= iType >= iRemoved;
    return iType;
}

void updateOldFilters(QuasarPreset& preset, int iVersion)
{
    ForEachFilter(preset, [iVersion](FilterSettings& filter) {
        if (iVersion < 109)
            filter.Ver = 0;
        // A type goes through one of the two translations at most, since the table already gives
        // numbers without the removed types.
        if (iVersion < 129) {
            bool bFat = filter.Fat;
            filter.Type = todaysFilterType(filter.Type, bFat);
            filter.Fat = bFat;
        } else if (iVersion < 148)
            filter.Type = filterTypeWithoutRemoved(filter.Type);
    });
}

// --- Flags that belong to filters of old presets, and go with the last of these

template <class IsMeant> static void DropWithoutFilter(QuasarPreset& preset, TShared<bool>& bFlag, IsMeant&& isMeant)
{
    // A flag that is off stays off, even if a fitting filter is there.
    if (!bFlag)
        return;
    for (int r = 0; r < kQuasarRacks; ++r)
        for (int s = 0; s < kQuasarRackSlots; ++s)
            if (preset.SltOn[r][s] && preset.SltType[r][s] == kEffectFilter &&
                isMeant(getLegacyFilterInfo(filterTypeOf(preset.effectSettings[r][s][kFxFilType]))))
                return;
    // Only reached if no rack has such a filter switched on. Of the other filters just the main
    // ones count, not those of the sources.
    bFlag =
        std::any_of(std::begin(preset.mainFilters), std::end(preset.mainFilters), [&](FilterSettings const& filter) {
            return filter.On && isMeant(getLegacyFilterInfo(filter.Type));
        });
}

void QuasarPreset::updateLegacySVFCutoff()
{
    DropWithoutFilter(*this, LegSVFCu, [](TFilterInfo const& info) { return info.m_model == kModelStateVarOld; });
}

void QuasarPreset::updateLegacyMoogGain()
{
    DropWithoutFilter(*this, LegMgGai, [](TFilterInfo const& info) {
        return info.m_model == kModelLadderOld && (info.m_mode == 0 || info.m_mode == 3);
    });
}

// --- Ring modulators had their mix the other way round, and twice as wide

static void ConvertMix(ControlSignalCSD& signal)
{
    signal.scale(0.5f, false);
    signal.invert(); // and the depths of its modulators
}

// Must run only once for a preset, since a second run would change the mixes again. Filters and
// slots that are off are converted, too, so they are right when switched on later.
void QuasarPreset::convertRingModMixParameters()
{
    ForEachFilter(*this, [](FilterSettings& filter) {
        if (filter.Type == kRingModulator)
            ConvertMix(filter.Res);
    });
    for (int r = 0; r < kQuasarRacks; ++r)
        for (int s = 0; s < kQuasarRackSlots; ++s) {
            // A delay has two filters, each with a type and a mix of its own, so each pair is
            // checked separately.
            const auto convert = [&](int iTypePlace, int iMixPlace) {
                if (filterTypeOf(effectSettings[r][s][iTypePlace]) == kRingModulator)
                    ConvertMix(effectParams[r][s][iMixPlace]);
            };
            if (SltType[r][s] == kEffectFilter)
                convert(kFxFilType, kFxFilRes);
            if (SltType[r][s] == kEffectDelay) {
                convert(kFxDelF1Typ, kFxDelF1Res);
                convert(kFxDelF2Typ, kFxDelF2Res);
            }
        }
}
}
