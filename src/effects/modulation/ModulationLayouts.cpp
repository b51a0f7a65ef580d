#include "effects/modulation/ModulationLayouts.h"
#include <array>

static constexpr TAudioBusFormat kFormats[] = { 3, 4, 5, 6, 9, 8, 7, 10, 11, 12, 13, 14 };
static constexpr long kNumFormats = std::size(kFormats), kNumWithoutHeights = 7;

static constexpr tIOConfig kMono{ 3, 1, { 1 }, 1, { 1 } }, kMonoToStereo{ 7, 1, { 1 }, 1, { 2 } },
    kStereo{ 10, 1, { 2 }, 1, { 2 } };

// The identifiers go up by 6 from format to format
static constexpr std::array<tIOConfig, kNumFormats> Surround(long lFirstID, TAudioBusFormat eInput)
{
    std::array<tIOConfig, kNumFormats> a{};
    for (long i = 0; i < kNumFormats; ++i)
        a[i] = { lFirstID + 6 * i, 1, { eInput ? eInput : kFormats[i] }, 1, { kFormats[i] } };
    return a;
}
static constexpr std::array kFromMono = Surround(14, 1), kFromStereo = Surround(16, 2), kSame = Surround(17, 0);

namespace {
// The simple layouts that are given, then so many of the surround ones
struct TList
{
    std::array<tIOConfig const*, 3 + 3 * kNumFormats + 1> m_ap{};
    size_t m_uCount = 0;
    constexpr TList& Add(tIOConfig const& config)
    {
        m_ap[m_uCount++] = &config;
        return *this;
    }
    constexpr TList& Add(std::array<tIOConfig, kNumFormats> const& a, long lCount = kNumFormats)
    {
        for (long i = 0; i < lCount; ++i)
            Add(a[i]);
        return *this;
    }
    constexpr TList& AddSame() // LCRS comes before quad
    {
        Add(kSame[1]).Add(kSame[0]);
        for (size_t i = 2; i < kNumFormats; ++i)
            Add(kSame[i]);
        return *this;
    }
};
} // namespace
static constexpr TList kLists[] = {
    TList().Add(kMono).Add(kMonoToStereo).Add(kStereo).Add(kFromMono).Add(kFromStereo).AddSame(),
    TList().Add(kMono).Add(kMonoToStereo).Add(kFromMono).Add(kStereo).Add(kFromStereo).AddSame(),
    TList()
        .Add(kMono)
        .Add(kMonoToStereo)
        .Add(kStereo)
        .Add(kFromMono, kNumWithoutHeights)
        .Add(kFromStereo, kNumWithoutHeights),
    TList().Add(kMono).Add(kMonoToStereo).Add(kStereo),
    TList().Add(kMonoToStereo),
};

tIOConfig const* const* const kMonoToSurround = kLists[0].m_ap.data();
tIOConfig const* const* const kPhaserLayouts = kLists[1].m_ap.data();
tIOConfig const* const* const kEnsembleLayouts = kLists[2].m_ap.data();
tIOConfig const* const* const kMonoOrStereo = kLists[3].m_ap.data();
tIOConfig const* const* const kMonoToStereoOnly = kLists[4].m_ap.data();
