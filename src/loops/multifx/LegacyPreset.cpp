/*
 * Recognises old presets, unpacks their values and converts them to today's scales and codes.
 * LegacyPresetType handles the property list around a preset, ReadLegacyPreset the binary block of
 * floats; the converters are independent of both and keep no state.
 */
#include "loops/multifx/LegacyPreset.h"
#include "platform/Collections.h"
#include "platform/PropertyLists.h"
#include <algorithm>
#include <cmath>
#include <cstring>
#include <string_view>

inline namespace vxdsp {

long LegacyPresetType(void const* pData, long lSize, long lMostUnknown)
{
    constexpr std::string_view kBegin = "<?xml version=", kEnd = "</plist>";
    if (!pData)
        return 0;
    auto const* const p = static_cast<char const*>(pData);
    // If the length is unknown, the text may be shorter than lMostUnknown: it ends with its 0
    const std::string_view sAll(p, lSize == -1 ? strnlen(p, size_t(lMostUnknown)) : size_t(std::max(lSize, 0L)));
    // The text must begin with the XML header, but may have other bytes after the closing tag: the
    // list is cut off right behind it.
    const size_t uEnd = sAll.starts_with(kBegin) ? sAll.find(kEnd) : sAll.npos;
    if (uEnd == sAll.npos)
        return 0;
    const auto pList = ReadPList(p, long(uEnd + kEnd.size()));
    auto const* const pPreset = KolxCast<__KolxDictionary>(pList.Get());
    constexpr long kManufacturer = 'K' << 24 | 'e' << 16 | 's' << 8 | 'A';
    return pPreset && LongFromKolxNumber(pPreset->Get("manufacturer")) == kManufacturer
               ? LongFromKolxNumber(pPreset->Get("subtype"))
               : 0;
}

long ReadLegacyPreset(void const* pBlob, long lSize, float& fVersion, std::span<float> values)
{
    auto const* p = static_cast<char const*>(pBlob);
    if (!p || lSize < 4)
        return -1;
    std::memcpy(&fVersion, p, 4);
    auto const* const pNameEnd = static_cast<char const*>(std::memchr(p + 4, 0, size_t(lSize - 4)));
    const long lLeft = pNameEnd ? p + lSize - (pNameEnd + 1) : 0;
    int32_t iCount = -1;
    if (lLeft < 4)
        return -1;
    // The name before it has any length, so the count may lie at an odd address: hence memcpy, not
    // a cast.
    std::memcpy(&iCount, pNameEnd + 1, 4);
    // The negative count is ruled out first, as the cast to size_t would make it huge. With 12
    // bytes left, 4 are the count and 8 hold two values at most.
    if (iCount < 0 || size_t(iCount) > values.size() || 4 * long(iCount) > lLeft - 4)
        return -1;
    if (iCount > 0)
        std::memcpy(values.data(), pNameEnd + 5, 4 * size_t(iCount));
    // NaN fails this comparison too, so it is refused like a huge value. By now the values are
    // copied: after -1 the caller's array may have changed.
    return std::all_of(values.begin(), values.begin() + iCount, [](float f) { return std::abs(f) < 1e6f; }) ? iCount
                                                                                                            : -1;
}

float ConvertOldFreqToNew(float f)
{
    // 1 and above are kept from the logarithm, which has no finite value there. For 0.9, y is
    // 0.25, which makes 4060 Hz, and log10(203) / 3 gives about 0.77 on the new scale of three
    // decades.
    float y = f < 1.0f ? -0.25f * std::log10(1.0f - f) : 1.0f;
    y = y > 1.0f ? 1.0f : y < 1e-7f ? 0.0f : y;
    return std::log10((80.0f + 15920.0f * y) / 20.0f) / 3.0f;
}

float ConvertOldFilterType(int iCode)
{
    static constexpr int8_t kTypes[] = { 4, 14, 22, 4, 14, 22, 37, 36, 31, 38, 30, 38, 39, 35, 28, 0,  3,
                                         1, 2,  7,  8, 10, 13, 11, 12, 16, 17, 18, 21, 19, 20, 25, 26, 22 };
    return kTypes[iCode >= 0 && size_t(iCode) < std::size(kTypes) ? iCode : 0];
}

int OldLfoShape(int iCode, bool& bInverted)
{
    bInverted = iCode > 6;
    // Codes from 7 on repeat the shapes inverted: 8 gives 1, 10 gives 3. Code 9 is the exception
    // and gives 4 instead of 2.
    return std::clamp(!bInverted ? iCode : iCode == 9 ? 4 : iCode - 7, 0, 6);
}
float ConvertOldLfoShape(int iCode, bool& bInverted)
{
    static constexpr int8_t kShapes[] = { 7, 0, 2, 1, 4, 5, 12 };
    return kShapes[OldLfoShape(iCode, bInverted)];
}
}
